// The saved records against bytes that were written out by hand.

#include "print/Bytes.h"
#include "print/TestRecords.h"
#include "print/saveddata/SRBatch.h"
#include "print/saveddata/SRBurstingIndex.h"
#include "print/saveddata/SRSavedRecords.h"
#include "reportdef/fieldmgr/RDFieldReferences.h"

using namespace std::string_literals;

namespace {

// Takes 602 bytes with its terminator, more than the 512 of its slot, so it is stored outside the
// record.
const std::u16string longText(300, u'x');

// Holds the stored form against bytes composed by the test. The helpers build expected records,
// write blocks through a pool and read rows back, so a test can check both directions.
class StoredForm : public testing::Test {
protected:
    StoredForm()
    {
        source.fields.recurringFormulas = {&twice};
        source.layOut();
    }

    // Takes the bytes from storeFieldRef itself, so the tests check where a reference stands and
    // not how it is encoded.
    Bytes referenceTo(RDFieldDefinition& field)
    {
        TestArchive archive(source.report);
        EXPECT_OK(storeFieldRef(archive.toWrite(), &field));
        return Bytes().add(archive.getContent());
    }
    // Long values raise the version from 0x800 to 0x801 and set the flag at the end. Without them
    // their offset and length are zero but still take their place. The default map is a count of
    // zero, for records that aren't narrowed.
    static Bytes descriptor(
        int count, int size, SRStoredBlock block, Bytes map = Bytes().u16(0), SRStoredBlock values = {})
    {
        bool hasValues = values.length > 0;
        return Bytes().record(109, hasValues ? 0x801 : 0x800, 4,
            Bytes()
                .u32(count, size, block.offset, block.length)
                .add(map)
                .u32(values.offset, values.length)
                .u16(hasValues));
    }
    static Bytes streamInfo(const SRStreamInfo& info)
    {
        return Bytes().record(
            115, 0x701, 1, Bytes().u32(info.number).name(info.name).u16(0x800).u32(info.start, info.length));
    }

    // Returns the range, and the blocks with their offsets in the stream.
    struct Written {
        SRStreamInfo info;
        std::vector<SRStoredBlock> blocks;
    };
    // Writes each content as a block of its own within one range, and returns the blocks in the
    // order of the contents.
    static Written write(DSReportStreamPool& target, const KTString& name, const std::vector<Bytes>& contents)
    {
        Written written;
        written.info = *target.writeRange(name, 0, [&](SRStreamCompressor& compressor) {
            for (const Bytes& content : contents)
                written.blocks.push_back(TRY(compressor.compress(content)));
            return success;
        });
        // Compressing gives offsets from the start of the range, which is known only after
        // writing. In a range that starts at 40, the block offset 10 becomes 50.
        for (SRStoredBlock& block : written.blocks)
            block.offset += written.info.start;
        return written;
    }

    KTResult<SRSavedRecords::Loaded> load(const Bytes& description, const SRStoredLayout& layout)
    {
        TestArchive archive(source.report, description);
        return SRSavedRecords::load(archive.archive, pool, layout, storage);
    }
    KTResult<std::vector<Row>> readAll(SRSavedRecords& records)
    {
        std::vector<Row> result;
        KTRef<SRRecord> record = SRRecord::create(source);
        for (SRRow row; row.index < records.getRecordCount(); ++row.index) {
            // Asks for the database part only, so that rows without formula values can be read as
            // well.
            TRY(records.readRecord(row, *record, SRSavedRecords::Parts::database));
            result.emplace_back();
            // Fixes the order of the cells as id, name, note, whatever order the stored layout
            // has.
            for (RDFieldDefinition* field : {&id, &name, &note})
                result.back().push_back(toCell(field->getValueType(), TRY(record->getValue(*field))));
        }
        return result;
    }

    TestRecords source;
    RDFieldDefinition& id = source.column(u"id", Type::int16s);
    RDFieldDefinition& name = source.column(u"name", Type::string, 1000);
    RDFieldDefinition& note = source.column(u"note", Type::persistentMemo);
    RDFieldDefinition& twice = source.use(source.report.formula(u"twice", u"{T.id} * 2"));
    TestStreamDocument document;
    DSReportStreamPool pool {document};
    std::shared_ptr<SRTempStorage> storage = std::make_shared<SRTempStorage>();
};

TEST_F(StoredForm, isWhatIsWrittenAndRead)
{
    // Covers a short text, a long text beside a null id, and a row with nothing but its id. The
    // two equal notes are stored once.
    const std::vector<Row> rows = {{7.0, u"ab"s, u"m"s}, {null, longText, u"m"s}, {7.0, null, null}};
    SRSavedRecords records(storage);
    KTRef<SRRecord> record = SRRecord::create(source);
    for (const Row& row : rows) {
        source.fill(*record, row);
        ASSERT_OK(records.addRecord(*record));
    }
    records.finishReading();
    RDFieldDefinition* indexed[] = {&id};
    ASSERT_OK(records.updateBurstingIndexes(indexed, source));
    DSFieldLayout keys;
    keys.addSortField(twice, vxDescendingOrder);
    TestArchive archive(source.report);
    ASSERT_OK(records.store(archive.toWrite(), pool, {*source.getRecordLayout(), keys, true}));

    // A full record has 1 + 2 + 512 + 4 + 4 bytes. The text is narrowed to 16.
    Bytes batch = Bytes().u16(2).u32(3, 523, 1000, 0).zeros(6);
    // The lowest bit stands for the id, the next two for name and note. The record has 1 + 2 + 16
    // + 4 + 4 = 27 bytes. The text ab and its terminator use 6 of the 16, and the last number is
    // that of the memo entry.
    batch.u8(0b111).u16(7).text(u"ab").zeros(10).u32(0, 0);
    // The id is null and its bytes are zero. The text slot holds an empty text, UINT32_MAX, and
    // the offset 0 and length 602 of the spilled text. These 14 bytes fit into the 16.
    batch.u8(0b110).u16(0).u16(0).u32(UINT32_MAX, 0, 602).u16(0).u32(0, 1);
    batch.u8(0b001).u16(7).zeros(16).u32(0, 2);
    // Each entry ends with an offset and a length in the memo stream. Two entries share offset 0,
    // where m has 4 bytes for its length and 4 for its text. The null note points to the zero
    // length at 8.
    Bytes memoBatch = Bytes().u16(3).u32(3, 12, 853, 0).zeros(6).u32(0, 0, 4).u32(0, 0, 4).u32(0, 8, 0);
    // Numbers are stored a hundredfold, so twice 7 is 1400 here and 14 when it is read. A null has
    // a zero in front and zero as its value.
    Bytes formulaBatch = Bytes().u16(5).u32(3, 9, 1000, 0).zeros(6).u8(1).f64(1400).u8(0).f64(0).u8(1).f64(1400);

    // Equal content compresses to equal lengths, so a second document says where the blocks must lie.
    TestStreamDocument otherDocument;
    DSReportStreamPool other(otherDocument);
    // The order matters because the results are picked by position below. In the index stream
    // 0b101 marks rows 0 and 2, which have the id 7.
    const std::pair<const char16_t*, std::vector<Bytes>> streams[] = {
        {u"SavedRecordsStream", {batch, memoBatch}},
        {u"DatabaseSpilledFields", {Bytes().text(longText)}},
        {u"MemoValuesStream", {Bytes().u32(4).text(u"m").u32(0)}},
        {u"FormulaRecordsStream", {formulaBatch}},
        {u"DBBatchIndexStream", {Bytes().u16(0, 1, 1, 1).u16(0, 0).u8(0b101).zeros(124)}},
        {u"DBBurstValueStream", {Bytes().u32(0).u16(1).u32(0).u32(2).u16(7).u16(1).u32(8)}},
    };
    std::vector<Written> written;
    for (const auto& [streamName, contents] : streams) {
        const Written& stream = written.emplace_back(write(other, streamName, contents));
        // Opens the place found in the other document, but in the pool that the records were
        // stored to. Content that lies elsewhere fails here, before the description is compared.
        std::shared_ptr<SRStoredRange> range = pool.openRange(stream.info).take();
        for (std::size_t i = 0; i < contents.size(); ++i) {
            KTMemFile content;
            ASSERT_OK(range->expand(stream.blocks[i], content));
            EXPECT_EQ(content.detach(), contents[i]) << KTString(streamName).toUtf8() << i;
        }
    }

    const Written &database = written[0], &spilled = written[1], &memos = written[2], &formulas = written[3];
    // 523 and 9 are the sizes of a full database record and a formula record, and 3 is the number
    // of rows. Version 0x701 has these sizes in 16 bits, while the foreign form below uses 0x702
    // and 32 bits.
    Bytes content = Bytes().u16(523, 1, 9).u32(3).u16(0, 0, 1, 1, 1, 0);
    content.u32(database.info.number).u16(0x900).u32(memos.info.number).u16(0x900);
    content.u32(formulas.info.number).u16(0x900).u32(0).u16(0x900).u16(0);
    content.u32(0, database.info.length, 0, formulas.info.length, 0, 0, 0, memos.info.length).u32(0, 0);
    // The counts of descriptors come first: two for the database, the second being the memo batch,
    // one for formulas, none for an index of the rows and one for memo values. The map says that
    // the 8 bytes from 515 in a full record lie at 19 in a narrowed one, since the text before
    // them shrank from 512 to 16.
    content.u16(2, 1, 0, 1)
        .add(descriptor(3, 27, database.blocks[0], Bytes().u16(3).u32(515, 8, 19), spilled.blocks[0]));
    content.add(descriptor(3, 12, database.blocks[1])).add(descriptor(3, 9, formulas.blocks[0]));
    content.add(descriptor(0, 0, memos.blocks[0]));
    content.u32(spilled.info.number).u16(0x800).u32(0, spilled.info.length).u32(0).u16(0x800).u32(0, 0);

    Bytes expected = Bytes().record(44, 0x701, 1, Bytes().u16(1)).record(45, 0x701, 2, content);
    expected.record(38, 0x701, 1, Bytes().u32(6, 1).u16(8, 1, 0).u32(1, 0).add(referenceTo(twice)).u16(0));
    expected.record(110, 0x701, 1, Bytes().u16(1, 0)).add(streamInfo(written[4].info)).add(streamInfo(written[5].info));
    // No formula field is indexed, so its two streams are named but have the number 0 and no
    // content.
    expected.add(streamInfo({0, u"FormulaBatchIndexStream"})).add(streamInfo({0, u"FormulaBurstValueStream"}));
    expected.record(112, 0x701, 1, referenceTo(id).u32(0).u16(1, 1)).record(114, 0x701, 4, Bytes().u32(2, 0, 10));
    expected.record(113, 0x701, 0).record(111, 0x701, 0).record(46, 0x701, 0);
    EXPECT_EQ(archive.getContent(), expected);

    const DSRecordLayout& layout = *source.getRecordLayout();
    auto loaded =
        load(expected, {SRStoredPart::of(layout, SRPart::database), SRStoredPart::of(layout, SRPart::formula)});
    ASSERT_OK(loaded.code());
    EXPECT_TRUE(loaded->isSorted);
    EXPECT_EQ(*readAll(*loaded->records), rows);
    // Without a choice of parts, the read also fills in the formula value.
    ASSERT_OK(loaded->records->readRecord({2}, *record));
    EXPECT_EQ(readCell(*record, twice), Cell(14.0));
    EXPECT_EQ(*loaded->records->findBurstingIndex(id)->testRows([](auto value) { return !value.empty(); }),
        (std::vector {true, false, true}));
}

// What we don't write ourselves: other offsets, short batches that were sorted in place, an order inside a batch, an
// index of the rows, ranges that don't begin their streams, and no formula values.
class ForeignForm : public StoredForm {
protected:
    // Builds the description from the members, so a test can change one of them and read again.
    // Each call writes the streams anew and takes the offsets from what it has just written.
    Bytes describe()
    {
        // These 50 bytes come first so that the database range doesn't begin at the start of its
        // stream.
        write(pool, u"SavedRecordsStream", {Bytes().zeros(50)});
        Written database = write(pool, u"SavedRecordsStream", {first, second, memoBatch});
        Written memos = write(pool, u"MemoValuesStream", {Bytes().u32(4).text(u"m").u32(4).text(u"n")});
        // Each entry names a batch and a row within it. Batch 1, row 0 is row 2 of the whole,
        // batch 0, row 1 is row 1, and batch 0, row 0 is row 0.
        Written index = write(pool, u"IndexStream", {Bytes().u16(1).u32(3, 4, 1000, 0).zeros(6).u16(1, 0, 0, 1, 0, 0)});
        Bytes content = Bytes().u32(523).u16(1).u32(9, 3).u16(0, 0, 1, 1, 1, 0);
        content.u32(database.info.number).u16(streamVersion).u32(memos.info.number).u16(0x900);
        content.u32(0).u16(0x900).u32(index.info.number).u16(0x900).u16(1);
        content.u32(database.info.start, database.info.length, 0, 0, index.info.start, index.info.length);
        content.u32(memos.info.start, memos.info.length, 0, 0).u16(3, 0, 1, memoBatchCount);
        // Batches can differ in width: the first has its text narrowed to 4 bytes and takes 15
        // bytes a record, the second keeps the full 523.
        content.add(descriptor(2, 15, database.blocks[0], map)).add(descriptor(1, 523, database.blocks[1]));
        content.add(descriptor(3, 12, database.blocks[2])).add(descriptor(3, 4, index.blocks[0]));
        content.add(descriptor(0, 0, memos.blocks[0]));
        return Bytes().record(44, 0x701, 1, Bytes().u16(0)).record(45, 0x702, 2, content).record(46, 0x701, 0);
    }
    KTResult<std::vector<Row>> read() { return readAll(*TRY(load(describe(), layout)).records); }

    // Note, name and id lie at 1, 5 and 517, another order than in the test's own layout. The
    // presence bits don't follow the offsets either: the name has bit 2 and the id bit 1.
    SRStoredLayout layout {{{{&note, 0, {Type::persistentMemo, 1, 4, 0}}, {&name, 0, {Type::string, 5, 512, 2}},
                               {&id, 0, {Type::int16s, 517, 2, 1}}}},
        {{{&twice, 0, {Type::number, 1, 8, 0}}}}};
    // The pair 1, 0 is the order inside the batch, so the first row is the second record, with the
    // id 1 and memo entry 1, which is n. The other record ends with 0x80000000 but has memo entry
    // 0, so the highest bit isn't part of the number.
    Bytes first = Bytes()
                      .u16(2)
                      .u32(2, 523, 1000, 2)
                      .u16(1, 0) //
                      .u8(0b110)
                      .u32(0)
                      .text(u"b")
                      .u16(2)
                      .u32(0x80000000)
                      .u8(0b010)
                      .u32(0, 0)
                      .u16(1)
                      .u32(1);
    // The 6 bytes from 517, which are the id and the memo number, lie at 1 + 4 + 4 = 9 in the
    // narrowed record.
    Bytes map = Bytes().u16(3).u32(517, 6, 9);
    Bytes second = Bytes().u16(2).u32(1, 523, 1000, 0).u16(0).u8(0b100).u32(0).text(u"c").zeros(508).u16(0).u32(2);
    Bytes memoBatch = Bytes().u16(3).u32(3, 12, 853, 0).zeros(6).u32(0, 0, 4).u32(0, 8, 4).u32(0, 0, 0);
    int streamVersion = 0x900;
    int memoBatchCount = 1;
    const std::vector<Row> rows = {{1.0, null, u"n"s}, {2.0, u"b"s, u"m"s}, {null, u"c"s, null}};
};

TEST_F(ForeignForm, isReadAndConvertedWhenItIsSavedAgain)
{
    SRSavedRecords::Loaded loaded = load(describe(), layout).take();
    EXPECT_EQ(loaded.order, (std::vector<SRRow> {{2}, {1}, {0}}));
    EXPECT_FALSE(loaded.records->hasFormulaRecords());
    EXPECT_EQ(*readAll(*loaded.records), rows);

    const DSRecordLayout& own = *source.getRecordLayout();
    TestArchive archive(source.report);
    // Stores the rows under the test's own layout, which has the fields in another order. The load
    // that follows names no formula part, since there are no formula values.
    ASSERT_OK(loaded.records->store(archive.toWrite(), pool, {own, {}}));
    loaded = load(Bytes().add(archive.getContent()), {SRStoredPart::of(own, SRPart::database), {}}).take();
    EXPECT_EQ(*readAll(*loaded.records), rows);
    EXPECT_EQ(loaded.records->getBatchDivision(own), SRBatchDivision(3, 2));
}

TEST_F(ForeignForm, isRefusedWhenItContradictsItself)
{
    // Swaps the damaged value in and back out, so that each case starts from the valid form. The
    // type of the second parameter isn't deduced, which lets a plain number convert to the type of
    // the member.
    auto expectRefusal = [&](auto& value, std::decay_t<decltype(value)> damaged) {
        std::swap(value, damaged);
        EXPECT_TRUE(read().failed());
        std::swap(value, damaged);
    };
    ASSERT_EQ(*read(), rows);
    expectRefusal(streamVersion, 0x901);
    expectRefusal(memoBatchCount, 4);
    // At 518 the id would reach into the memo number, which begins at 519.
    expectRefusal(layout.database.columns[2].slot.offset, 518);
    // Bit 5000 would be in byte 625, outside a record of 523 bytes.
    expectRefusal(layout.database.columns[2].slot.presenceBit, 5000);
    // There is a single memo column, so 0 is the only index it can have.
    expectRefusal(layout.database.columns[0].slot.memoIndex, 1);
    // Seven bytes from 517 would end at 524, one past the full record.
    expectRefusal(map, Bytes().u16(3).u32(517, 7, 9));
    // These 4 bytes stay within both records, but the id at 517 is left without a place in the
    // narrowed one.
    expectRefusal(map, Bytes().u16(3).u32(519, 4, 11));
    expectRefusal(map, Bytes().u16(2).u32(517, 6));
    // Byte 18 comes right after the 2 + 4 * 4 bytes of the header. With two records, only 0 and 1
    // can stand there.
    expectRefusal(first[18], std::byte {2}); // the order inside the batch
    // The first entry begins at 24 and its length at 32. The memo stream gives the length of this
    // memo as 4.
    expectRefusal(memoBatch[32], std::byte {13}); // the length of a memo

    for (Bytes* image : {&first, &map, &memoBatch}) {
        for (std::byte& byte : *image) {
            // Flips the lowest and then the highest bit of each byte. Some changes only give other
            // values, so the read may succeed and its result is ignored. The second flip restores
            // the byte for the next round.
            for (std::byte change : {std::byte {1}, std::byte {0x80}}) {
                byte ^= change;
                (void)read();
                byte ^= change;
            }
        }
    }
}

TEST_F(StoredForm, hasRoomForMoreBatchesAndBytesThanItsUsualFields)
{
    // A length of 2^33 doesn't fit into 32 bits, so the sum below is right only if the wide number
    // survives storing and loading.
    const SRBatchDescriptor far {1000, 8, {5, 1ull << 33}, {}, SRStoredBlock {7, 9}};
    TestArchive archive(source.report);
    ASSERT_OK(far.store(archive.toWrite(), 1ull << 32));
    SRBatchDescriptor loaded;
    ASSERT_OK(loaded.load(archive.toRead(), 1ull << 32));
    EXPECT_EQ(loaded.block.offset + loaded.block.length + loaded.longValues->length, 14 + (1ull << 33));

    // With so many memo fields, each memo batch has a single record.
    for (int i = 0; i < 900; ++i)
        source.column(KTString::fromUtf8("memo" + std::to_string(i)), Type::persistentMemo);
    source.layOut();
    const DSRecordLayout& layout = *source.getRecordLayout();
    SRSavedRecords records(storage);
    KTRef<SRRecord> record = SRRecord::create(source);
    // Two records give two memo batches, so each note has to be found in the right one. The fields
    // that aren't set stay null.
    for (const char16_t* text : {u"a", u"b"}) {
        record->beginRow();
        record->setValue(*layout.find(note), text);
        ASSERT_OK(records.addRecord(*record));
    }
    TestArchive wide(source.report);
    ASSERT_OK(records.store(wide.toWrite(), pool, {layout, {}}));
    auto again = load(Bytes().add(wide.getContent()), {SRStoredPart::of(layout, SRPart::database), {}});
    EXPECT_EQ(*readAll(*again->records), (std::vector<Row> {{null, null, u"a"s}, {null, null, u"b"s}}));
}

} // namespace

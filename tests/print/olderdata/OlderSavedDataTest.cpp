/*
 * Loads saved data of older layouts into a report and checks that rows, parameters and drill-downs
 * come out as they were saved, in most cases also from a copy saved in today's form. Version 4
 * arrives as a filled structure, version 5 as an archive with its streams, and the later ones as
 * records built by hand whose streams lie in the document. Damaged data has to be refused, after
 * which a run lists the one row of the database. The expected lists and the column tables both
 * rely on the order in which the fixture shows its fields.
 */
#include "ktlib/archive/KTRecordArchive.h"
#include "ktlib/archive/KTZCompressor.h"
#include "older/OldSavedData.h"
#include "platform/com/Exceptions.h"
#include "print/FullDisk.h"
#include "print/TestRun.h"
#include "reportdef/containers/document/RDOldSavedData.h"

namespace {

// The database has other rows than the saved data, so a run shows where its rows come from.
struct OlderSavedData : testing::Test {
    // The order counts: shown[0] to shown[3] are the name, the amount, the note and the formula,
    // and each listed row prints them in this order.
    OlderSavedData()
    {
        for (const char16_t* name : {u"t.name", u"t.amount", u"t.note"})
            run.show(run.report.databaseField(name));
        run.show(u"{t.amount} * 2");
    }

    // Saves the report in today's form, opens it again and runs it.
    std::string listSavedCopy()
    {
        const KTString path = KTString::fromUtf8(data.getPath() + ".rpt");
        require(run.report.document.saveAs(path));
        // The second run ends with this statement, so it no longer uses the file when that is
        // removed.
        std::string rows = TestRun(path).list();
        std::remove(path.toUtf8().c_str());
        return rows;
    }

    // Returns whether the data was accepted. The archive reads from the list, which therefore has
    // to outlive it.
    bool loadVersion5(const OldSampleData& sample = {})
    {
        KTMemFile list(sample.store(document));
        KTArchive archive(list, KTArchive::Mode::load);
        return require(run.getManager().loadV60DataSources(archive, 0x501, RDDataSources::Wanted::yes));
    }
    // Adds a fifth column to every listed row, so expected rows end with the parameter's value.
    RDPromptingVarFieldDefinition& showParameter()
    {
        RDFieldManager& fields = run.report.fieldManager;
        auto& limit = fields.add(
            require(RDPromptingVarFieldDefinition::create(fields, u"limit", {.valueType = RDValueType::number})));
        run.show(limit);
        return limit;
    }
    // The parameter has the value 5.
    OldSampleData withParameter(OldDataSource source)
    {
        // The record names the parameter by the id of the field just created. Numbers are stored
        // times 100, so 500 is the value 5. The parameters have to be set before the source is
        // written below, and the same ones go into the report's own list.
        source.parameters =
            oldParameters({Bytes().u16(0x500, showParameter().getParameterId()).u32(6).u16(8).f64(500)});
        return {.source = source.write(), .parameters = oldReportParameters({source.parameters})};
    }

    // A row takes 19 bytes: the name has 6 at offset 1, the amount 8 at 7 and the note 4 at 15,
    // which ends at 19. The three rows follow a header of 5 bytes. The columns are listed in
    // another order than they are shown, so they must be matched by field.
    RDOldSavedData makeVersion4() const
    {
        Bytes records = Bytes().zeros(5);
        for (const Bytes& row : OldSampleData::makeRows())
            records.add(row); // their numbers stand for the formula values
        const Bytes numbers = Bytes().u8(oldSampleStreams.size(), 5, 19, 3, 3, 6, 1, 8, 7, 4, 15, 12, memos.size());
        keepSeed("OlderSavedData", Bytes(numbers).u16(0, 2, 0, 0, 0, 1).add(memos).add(records));
        return {5, 19, 3, 2450000, 0, {{run.shown[2], 4, 15}, {run.shown[0], 6, 1}, {run.shown[1], 8, 7}},
            std::make_unique<KTMemFile>(records), std::make_unique<KTMemFile>(memos)};
    }

    // The members are built in this order and need it: the run opens the data file, and the
    // document is a reference into the run.
    DataFile data {"create table t (name varchar(5), amount real, note clob); insert into t values ('new', 9, 'n')"};
    TestRun run {data, u"t"};
    RDReportDocument& document = run.report.document;
    const Bytes memos = OldSampleData().memos;
};

TEST_F(OlderSavedData, version4IsReadInItsOwnOrder)
{
    RDOldSavedData old = makeVersion4();
    // Each pair of numbers is one row, counted from 0: rows 2, 0 and 1. So the row stored last is
    // listed first.
    old.order = std::make_unique<KTMemFile>(Bytes().u16(0, 2, 0, 0, 0, 1));
    old.orderCount = 3;
    ASSERT_TRUE(run.getManager().adoptOldSavedData(old));
    const std::string rows = "null 7 x 14|Ann 2 null 4|Böb 1.5 long note 3";
    EXPECT_EQ(run.list(), rows);
    EXPECT_EQ(run.check().getDataDate(), 2450000);
    EXPECT_EQ(listSavedCopy(), rows);
}

TEST_F(OlderSavedData, damagedDataOfVersion4IsDropped)
{
    // Each change breaks one rule. With offset 12 the 8 bytes of the amount would end at 20,
    // beyond the 19 of a row; without its last column the amount has no data; the order names a
    // row 3 where the last one is 2.
    const std::function<void(RDOldSavedData&)> damages[] = {
        [](auto& old) { old.recordSize = 0; },
        [](auto& old) { old.headerSize = 500; },
        [](auto& old) { old.recordCount = UINT32_MAX; },
        [](auto& old) { old.columns[2].offset = 12; },
        [](auto& old) { old.columns.pop_back(); },
        [](auto& old) { old.memos = std::make_unique<KTMemFile>(Bytes().u32(UINT32_MAX)); },
        [](auto& old) { old.order = std::make_unique<KTMemFile>(Bytes().u16(0, 0, 0, 1, 0, 3)), old.orderCount = 3; },
    };
    for (const auto& damage : damages) {
        // Made anew each time, so that one damage doesn't add to the next.
        RDOldSavedData old = makeVersion4();
        damage(old);
        EXPECT_FALSE(run.getManager().adoptOldSavedData(old)) << &damage - damages;
    }
    // Nothing was adopted, so the row comes from the database, with 9 * 2 = 18 calculated.
    EXPECT_EQ(run.list(), "new 9 n 18");
}

// The database may no longer exist, so a report isn't opened without its saved data.
TEST_F(OlderSavedData, isNotDroppedWhenThereIsNoRoomToConvertIt)
{
    // At 19 bytes a row this makes 5.7 million bytes, enough for the conversion to need the disk.
    constexpr std::uint32_t moreThanMemoryTakes = 300'000;
    Bytes records = Bytes().zeros(5);
    for (std::uint32_t i = 0; i < moreThanMemoryTakes; ++i)
        records.add(OldSampleData::makeRows()[0]);
    RDOldSavedData old = makeVersion4();
    old.recordCount = moreThanMemoryTakes;
    old.records = std::make_unique<KTMemFile>(records);
    {
        // The disk is full only within this block. The failure has to arrive as an exception,
        // because false would mean damaged data, which is dropped.
        const FullDisk disk(0);
        EXPECT_THROW(run.getManager().adoptOldSavedData(old), plat::FileException);
    }
    // The same object is adopted now, so the failed attempt must have left its streams usable.
    EXPECT_TRUE(run.getManager().adoptOldSavedData(old));
}

TEST_F(OlderSavedData, version5KeepsItsRowsAndParameters)
{
    ASSERT_TRUE(loadVersion5(withParameter(OldSampleData::makeSource())));
    const std::string rows = "Ann 2 null 4 5|Böb 1.5 long note 3 5|null 7 x 14 5";
    EXPECT_EQ(run.list(), rows);
    EXPECT_EQ(listSavedCopy(), rows);
    // No query ran, neither for the report nor for its copy: all rows came from the saved data.
    EXPECT_TRUE(TestEngine::takeQueries().empty());
}

TEST_F(OlderSavedData, version5IsSortedAgain)
{
    // The rows are stored with the amounts 2, 1.5 and 7, so a descending order has to bring the
    // last one to the front.
    run.report.definition.sorting.addRecordField(*run.shown[1], vxDescendingOrder);
    ASSERT_TRUE(loadVersion5());
    EXPECT_EQ(run.list(), "null 7 x 14|Ann 2 null 4|Böb 1.5 long note 3");
}

TEST_F(OlderSavedData, incompleteRowsOfVersion5AreReadAgainWithTheirParameters)
{
    OldDataSource source = OldSampleData::makeSource();
    // Set before withParameter, which writes the source out. Loading still succeeds, but the rows
    // are given up: the list shows the database's row next to the saved parameter value 5.
    source.isComplete = false;
    ASSERT_TRUE(loadVersion5(withParameter(source)));
    EXPECT_FALSE(document.hasSavedData());
    EXPECT_EQ(run.list(), "new 9 n 18 5");
}

TEST_F(OlderSavedData, version5KeepsItsDrillDowns)
{
    run.report.addGroup(*run.shown[0]);
    run.report.addGroup(*run.shown[1]);
    // A path holds one group index for each level, counted from 0 with null first: 1 is Ann, and
    // 2, 0 is Böb and the first amount within. Three levels are more than the two groups of the
    // report, and there is no group 9, so these two views must come out empty.
    const struct {
        std::vector<int> path;
        const char* rows; // of the saved view
    } cases[] = {
        {{1}, "Ann 2 null 4"},
        {{2, 0}, "Böb 1.5 long note 3"},
        {{0, 0, 0}, ""},
        {{9}, ""},
    };
    for (const auto& [path, rows] : cases) {
        const OldSampleData sample {.drillDown = oldDrillDown(path),
            .parameters = oldReportParameters({oldParameters({}, path), oldParameters()})};
        for (std::size_t i = 0; i < oldSampleStreams.size(); ++i)
            keepSeed("OlderSavedData", Bytes().u8(i).add(sample.*oldSampleStreams[i]));
        // All cases share one report, so the sources and references of the case before must go
        // first, or they would be found beside the new ones.
        run.getManager().deleteAllDataSources();
        run.getManager().getReferences().purgeUnused();
        ASSERT_TRUE(loadVersion5(sample));
        EXPECT_TRUE(run.getManager().allRecordsFlagsSet());
        const KTString copyPath = KTString::fromUtf8(testing::TempDir() + std::to_string(path[0]) + ".rpt");
        // Without this the copy could lack the rows that are listed from it below.
        document.setSaveDataWithReport(true);
        require(document.saveAs(copyPath));

        TestRun copy(copyPath);
        EXPECT_EQ(copy.list(), "null 7 x 14|Ann 2 null 4|Böb 1.5 long note 3");
        std::string shown;
        // Only drill-downs that have saved records are listed, so a view that was given up leaves
        // the text empty.
        for (const auto& reference : copy.getManager().getReferences().getAll()) {
            if (reference->isDrillDownRef() && copy.check(*reference).getNSavedRecords() > 0)
                shown += copy.list(copy.check(*reference));
        }
        EXPECT_EQ(shown, rows);
    }
    EXPECT_TRUE(TestEngine::takeQueries().empty());
}

TEST_F(OlderSavedData, damagedDataOfVersion5IsDropped)
{
    // In the first source the amount starts at 20, where a row of 23 bytes has just 3 left; the
    // second counts 4 rows where the sample has 3; the third lacks the amount.
    const OldDataSource sources[] = {
        {{{0, 1}, {1, 20}, {2, 15}}, 23, 3, 1},
        {{{0, 1}, {1, 7}, {2, 15}}, 23, 4, 1},
        {{{0, 1}, {2, 15}}, 23, 3, 1},
    };
    for (const OldDataSource& source : sources)
        EXPECT_FALSE(loadVersion5({source.write()})) << &source - sources;
    EXPECT_EQ(run.list(), "new 9 n 18");
}

TEST_F(OlderSavedData, anyChangedByteOfVersion5IsSurvived)
{
    run.report.addGroup(*run.shown[0]);
    const OldSampleData intact {.drillDown = oldDrillDown({1})};
    for (Bytes OldSampleData::*stream : {&OldSampleData::source, &OldSampleData::drillDown}) {
        for (std::size_t i = 0; i < (intact.*stream).size(); ++i) {
            // Starts from the intact sample again, so exactly one byte differs. Even positions
            // have their lowest bit flipped and odd ones all bits: 0x10 becomes 0x11 or 0xEF.
            OldSampleData changed = intact;
            (changed.*stream)[i] ^= std::byte(i % 2 ? 0xFF : 1);
            // Either answer is fine, as a changed byte may still give valid data; what counts is
            // that loading and listing come to an end.
            if (loadVersion5(changed))
                run.list();
            run.getManager().deleteAllDataSources();
        }
    }
    // The many failed loads must not have left anything in the report that keeps good data out.
    EXPECT_TRUE(loadVersion5(intact));
}

// Records around streams that are imploded (6), compressed whole (7), or compressed by the batch (8).
struct OlderRecords : OlderSavedData, testing::WithParamInterface<int> { };

// The cipher vector is made of the offset and its negation modulo 2^64, so a block can be read
// only with the offset it was written for. Streams packed whole use 0.
Bytes compressed(const Bytes& content, std::uint64_t offset = 0)
{
    KTMemFile input(content);
    KTMemFile output;
    std::uint32_t length = 0;
    require(KTZCompressor().compress(&input, 0, content.size(), output, length, KTZCompressor::Encipher::yes,
        getEncipheringKey(), std::bit_cast<KTCipherVector>(std::array {offset, 0 - offset})));
    return Bytes().add(output.getContent());
}

TEST_P(OlderRecords, areConverted)
{
    const int version = GetParam();
    constexpr int amountOffset = 513; // as the report state stores it, since a text of SQLite has no limit of its own
    // The amount and the note take the last 16 bytes, so a row has 513 + 16 = 529, just as 7 + 16
    // makes 23 in version 5.
    constexpr int recordSize = amountOffset + 16;
    auto formula = [](double value) { return Bytes().u8(1).f64(value * 100); };
    // The values differ on purpose from what the formula would give: Ann's amount 2 makes 4, but
    // 30 is saved. A list with 30 thus proves that saved values are used.
    const Bytes formulaBatches[] = {oldBatch(5, {formula(30), formula(40)}), oldBatch(5, {formula(140)})};
    const Bytes batches = OldSampleData::makeBatches(amountOffset);
    auto pack = [&](const Bytes& content) { return version == 6 ? imploded(content) : compressed(content); };
    Bytes rowStream = pack(batches);
    Bytes formulaStream = pack(Bytes(formulaBatches[0]).add(formulaBatches[1]));
    const Bytes memoStream = pack(memos);

    Bytes descriptors;
    if (version == 8) {
        auto add = [&](Bytes& stream, std::span<const std::byte> image, int count) {
            // The stream's size before the block is added is the block's offset, both for the
            // cipher and in the descriptor, so the stream may grow only after both are made.
            const Bytes block = compressed(Bytes().add(image), stream.size());
            descriptors.record(109, 0x800, 4, Bytes().u32(count, 0, stream.size(), block.size()).u16(0));
            stream.add(block);
        };
        rowStream = formulaStream = {};
        descriptors.u16(3, 2, 0, 1);
        // The batch of the first two rows takes 22 + 2 * 529 = 1080 bytes. The formula batches
        // below are split in the same way, into two rows and one.
        constexpr std::size_t firstSize = 22 + 2 * recordSize;
        add(rowStream, std::span(batches).first(firstSize), 2);
        add(rowStream, std::span(batches).last(20 + recordSize), 1);
        add(rowStream, std::span(batches).subspan(firstSize, 60), 3);
        add(formulaStream, formulaBatches[0], 2);
        add(formulaStream, formulaBatches[1], 1);
    }
    Bytes content = Bytes().u16(recordSize, 1, 9).u32(3).u16(1, 0, 1, 1, 1, 0);
    content.u32(1).u16(0x700).u32(1).u16(0x700).u32(1).u16(0x700).u32(0).u16(0x700, 0);
    // Version 6 ends without the sizes of its streams. Version 7 has them but no descriptors, so
    // nothing is added after them there.
    if (version > 6)
        content.u32(0, rowStream.size(), 0, formulaStream.size(), 0, 0, 0, memoStream.size(), 0, 0).add(descriptors);
    // The records hold only sizes and offsets; the streams themselves must be in the document
    // before the sources are loaded.
    putStream(document, 1, u"SavedRecordsStream", rowStream);
    putStream(document, 1, u"FormulaRecordsStream", formulaStream);
    putStream(document, 1, u"MemoValuesStream", memoStream);

    run.report.definition.sorting.addRecordField(*run.shown[3], vxAscendingOrder); // so that its values are saved
    // The report state and the parameters stored below come from this source, so the sorting has
    // to be set before it is made.
    DSDataSourceBase& source = run.check();
    auto stored = [&](const auto& object) {
        KTMemFile file;
        KTRecordArchive archive(file, 0x701, 0x701, &document);
        require(object.store(archive));
        // Without the flush, bytes still held by the archive would be missing from the detached
        // content.
        require(archive.flush());
        return file.detach();
    };
    Bytes own = Bytes().record(66, 0x701, 4, Bytes().u16(0)).u16(0, 2, 1, 0, 1, 0, 0, recordSize, 0, 9, 0);
    own.u32(3).u16(0).u32(2450000, 0).u16(1, 1, 1).u32(0, 1).u16(0x501, 1, 0);
    Bytes records = Bytes().record(1, 0x701, 1, Bytes().u16(1)).record(3, 0x701, 1, Bytes().u16(1));
    records.add(stored(*source.getReportState())).record(54, 0x701, 1, Bytes().u32(1)).record(43, 0x701, 4, own);
    records.add(stored(source.getParameters())).record(44, 0x701, 1, Bytes().u16(0)).record(45, 0x701, 2, content);
    KTMemFile file(records.record(46, 0x701, 0).record(47, 0x701, 0).record(4, 0x701, 0).record(2, 0x701, 0));
    // The version is 0x701 for all three parameters, so they differ only in how the streams are
    // packed and described.
    KTRecordArchive archive(file, 0x701, 0x701, &document);
    ASSERT_TRUE(run.getManager().loadDataSources(archive));

    const std::string rows = "Ann 2 null 30|Böb 1.5 long note 40|null 7 x 140"; // the saved formula values
    EXPECT_EQ(run.list(), rows);
    EXPECT_EQ(listSavedCopy(), rows);
}

// The test takes any number but 6 as compressed and adds batch descriptors only for 8, so another
// value here would need a case of its own.
INSTANTIATE_TEST_SUITE_P(Version, OlderRecords, testing::Values(6, 7, 8));

} // namespace

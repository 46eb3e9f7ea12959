/*
 * Adds random rows to saved records, then sorts, saves, reloads or damages them, and compares what
 * is read with the rows kept in memory. Most of the work goes from addRows to save, which runs the
 * store inside the document's save and returns the description, and on to load, which builds new
 * records from that description and the document's streams. The document, the pool and the storage
 * are shared within a test, so a later save also affects records that were loaded before it.
 */
#include "Commands.h"
#include "print/FullDisk.h"
#include "print/TestRecords.h"
#include "print/records/DSReportStreamPool.h"
#include "print/saveddata/SRBurstingIndex.h"
#include "print/saveddata/SRKeySorter.h"
#include "print/saveddata/SRSavedRecords.h"

#include <filesystem>
#include <random>

using namespace std::string_literals;

class SavedRecords : public testing::Test {
protected:
    // The column members are initialized before this body runs, so the layout made here includes
    // them. A column added later needs another layOut before records are created.
    SavedRecords()
    {
        source.fields.recurringFormulas = {&doubled};
        source.layOut();
    }

    KTCode addRows(std::size_t count)
    {
        std::mt19937 random;
        auto makeText = [&](std::size_t longest) {
            std::u16string text(random() % 10 == 0 ? random() % longest : random() % 8, u' ');
            std::ranges::generate(text, [&] { return static_cast<char16_t>(u'a' + random() % 26); });
            return random() % 8 == 0 ? null : Cell(text);
        };
        KTRef<SRRecord> record = SRRecord::create(source);
        for (std::size_t i = 0; i < count; ++i) {
            // Every third row repeats the note before it, so equal memos follow each other. The
            // index is at least 2 in that case, so there is a previous row.
            Cell note = i % 3 == 2 ? rows.back()[3] : makeText(3000);
            rows.push_back({random() % 8 == 0 ? null : Cell(random() % 50 - 0.0), makeText(600), makeText(700), note});
            source.fill(*record, rows.back());
            TRY(records->addRecord(*record));
        }
        records->finishReading();
        return success;
    }

    void expectAllRows(SRSavedRecords& saved)
    {
        ASSERT_EQ(saved.getRecordCount(), rows.size());
        KTRef<SRRecord> record = SRRecord::create(source);
        for (std::uint32_t i = 0; i < rows.size(); ++i) {
            // 7919 is prime and divides none of the row counts used, so the jumps reach each row
            // exactly once. With 2500 rows they go to 0, 419, 838 and so on.
            auto index = static_cast<std::uint32_t>(i * 7919 % rows.size());
            ASSERT_OK(saved.readRecord({index}, *record));
            ASSERT_EQ((Row {readCell(*record, amount), readCell(*record, name), readCell(*record, memo),
                          readCell(*record, note)}),
                rows[index]);
            auto* text = std::get_if<std::u16string>(&rows[index][1]);
            ASSERT_EQ(readCell(*record, doubled), text ? Cell(*text + *text) : null);
        }
    }

    // Returns the records that describe the data, which the report would keep in its own stream.
    KTResult<std::vector<std::byte>> save(SRSavedRecords& saved, const std::string& path, bool isCopy = false)
    {
        KTString file = KTString::fromUtf8(path);
        TestArchive archive(source.report);
        // The callback refers to locals of this call. It is meant for onSaveDocument below and
        // must not run once save has returned. The next save replaces it.
        document.writeContents = [&] { return saved.store(archive.toWrite(), pool, {*source.getRecordLayout(), {}}); };
        document.remember = !isCopy;
        TRY(document.onSaveDocument(file));
        return archive.getContent();
    }
    KTResult<std::unique_ptr<SRSavedRecords>> load(std::span<const std::byte> description)
    {
        TestArchive archive(source.report, description);
        return load(archive.archive);
    }
    KTResult<std::unique_ptr<SRSavedRecords>> load(KTRecordArchive& archive)
    {
        const DSRecordLayout& layout = *source.getRecordLayout();
        SRStoredLayout stored {SRStoredPart::of(layout, SRPart::database), SRStoredPart::of(layout, SRPart::formula)};
        return TRY(SRSavedRecords::load(archive, pool, stored, storage)).records;
    }

    ScratchFolder folder;
    TestRecords source;
    RDFieldDefinition& amount = source.column(u"amount", Type::int32s);
    RDFieldDefinition& name = source.column(u"name", Type::string, 1400);
    RDFieldDefinition& memo = source.column(u"memo", Type::persistentMemo);
    RDFieldDefinition& note = source.column(u"note", Type::persistentMemo);
    RDFieldDefinition& doubled = source.use(source.report.formula(u"doubled", u"{T.name} + {T.name}"));
    TestStreamDocument document;
    DSReportStreamPool pool {document};
    // Without a budget of memory the records go to the file early, which some tests check by its
    // length.
    std::shared_ptr<SRTempStorage> storage = std::make_shared<SRTempStorage>(0);
    std::unique_ptr<SRSavedRecords> records = std::make_unique<SRSavedRecords>(storage);
    std::vector<Row> rows;
};

TEST_F(SavedRecords, comeBackFromTheSpillFile)
{
    ASSERT_OK(addRows(2500));
    EXPECT_GT(storage->getFileLength(), 0u);
    expectAllRows(*records);
    KTRef<SRRecord> record = SRRecord::create(source);
    // One past the last row is not an error: the read succeeds and marks the record as the end of
    // the data.
    ASSERT_OK(records->readRecord({2500}, *record));
    EXPECT_TRUE(record->isEndOfData);
}

TEST_F(SavedRecords, keepPicturesAndKeepARepeatedOneOnce)
{
    RDFieldDefinition& picture = source.column(u"picture", Type::blob);
    source.layOut();
    KTRef<SRRecord> record = SRRecord::create(source);
    std::vector<std::byte> bytes(100001, std::byte {0});
    for (int i = 0; i < 50; ++i) {
        record->beginRow();
        record->setBytes(*record->getLayout().find(picture), bytes);
        ASSERT_OK(records->addRecord(*record));
    }
    // Fifty separate copies would take about 5 million bytes, but the file must stay below 200002,
    // the size of two.
    EXPECT_LT(storage->getFileLength(), 2 * bytes.size());
    ASSERT_OK(records->readRecord({49}, *record));
    EXPECT_TRUE(std::ranges::equal(*record->getBytes(picture), bytes));
}

TEST_F(SavedRecords, areReadByFieldWhenTheLayoutChanges)
{
    ASSERT_OK(addRows(30));
    records = load(*save(*records, folder / "first.rpt")).take();
    RDFieldDefinition& added = source.column(u"added", Type::number);
    // Drops name and memo, adds a field that no saved row has, and changes the order. Values must
    // be found by field and not by position, and the added field reads as null.
    source.fields.database = {&added, &note, &amount};
    source.fields.recurringFormulas = {};
    source.layOut();
    records->setRecordLayout(*source.getRecordLayout());
    EXPECT_FALSE(records->holds(memo));

    // This save writes rows that were stored under the old layout, so it has to convert them.
    std::unique_ptr<SRSavedRecords> loaded = load(*save(*records, folder / "a.rpt")).take();
    KTRef<SRRecord> record = SRRecord::create(source);
    for (std::uint32_t i = 0; i < rows.size(); ++i) {
        ASSERT_OK(loaded->readRecord({i}, *record));
        EXPECT_EQ((Row {readCell(*record, added), readCell(*record, note), readCell(*record, amount)}),
            (Row {null, rows[i][3], rows[i][0]}));
    }
}

TEST_F(SavedRecords, sortStably)
{
    ASSERT_OK(addRows(2500));
    DSFieldLayout keys;
    keys.addSortField(amount, vxDescendingOrder);
    keys.addSortField(doubled, vxAscendingOrder);
    std::vector<SRRow> expected;
    for (std::uint32_t i = 0; i < rows.size(); ++i)
        expected.push_back({i});
    std::ranges::stable_sort(expected, [&](SRRow a, SRRow b) {
        // Doubling changes the order of texts: b comes before ba, but baba comes before bb. The
        // expected order therefore has to compare the doubled texts and not the names.
        auto twice = [](Cell cell) { return cell == null ? cell : Cell(std::get<2>(cell) + std::get<2>(cell)); };
        const Row &x = rows[a.index], &y = rows[b.index];
        return x[0] != y[0] ? x[0] > y[0] : twice(x[1]) < twice(y[1]);
    });
    EXPECT_EQ(*records->sort(keys, source), expected);
    // Pages mostly read one position after the other. With a filter, rows have other positions.
    KTRef<SRRecord> record = SRRecord::create(source);
    for (std::uint32_t i = 0; i < 2 * rows.size(); ++i) {
        const auto position = static_cast<std::uint32_t>((i % 5 == 0 ? i * 7919 : i) % rows.size());
        // The second round gives two neighbours the same position, such as 50 for both 100 and
        // 101, so a read can't tell from the position alone which row is wanted.
        record->moveTo(i < rows.size() ? position : position / 2);
        ASSERT_OK(records->readRecord(expected[position], *record));
        ASSERT_EQ(readCell(*record, name), rows[expected[position].index][1]);
        ASSERT_EQ(readCell(*record, memo), rows[expected[position].index][2]);
    }
    // The callback stops the sort from 2000 on. A stopped sort gives an empty order and not an
    // error.
    EXPECT_TRUE(records->sort(keys, source, [](std::uint32_t done) { return done < 2000; })->empty());
}

TEST(KeySorter, mergesManyRuns)
{
    SRKeySorter sorter(std::make_shared<SRTempStorage>(0), 100000);
    std::mt19937 random;
    std::vector<std::pair<std::string, std::uint32_t>> keys;
    for (std::uint32_t i = 0; i < 30000; ++i) {
        // Only 5000 numbers are possible for 30000 keys, so many keys are equal and must come out
        // in the order they were added. The bytes 0xF0 have to compare as unsigned: 12 then comes
        // after 123, because 0xF0 is greater than the digit 3.
        keys.emplace_back(std::to_string(random() % 5000) + std::string(30, '\xF0'), i);
        ASSERT_OK(sorter.add(keys.back().first, {i}));
    }
    std::ranges::sort(keys);
    EXPECT_TRUE(std::ranges::equal(*sorter.finish(), keys, {}, &SRRow::index, [](auto& key) { return key.second; }));
}

TEST_F(SavedRecords, surviveCopiesFailedSavesAndNewFiles)
{
    ASSERT_OK(addRows(2100));
    std::vector<std::byte> first = *save(*records, folder / "first.rpt");
    records.reset();
    std::unique_ptr<SRSavedRecords> loaded = load(first).take();
    // The document doesn't remember a copy, so the loaded records go on reading from the first
    // file.
    ASSERT_TRUE(save(*loaded, folder / "copy.rpt", true).succeeded());
    // The limits stop the save at different points. After these failures the file must still hold
    // what the first description refers to.
    for (std::size_t size : {0, 3000, 40000, 150000}) {
        FullDisk full(size);
        EXPECT_TRUE(save(*loaded, folder / "first.rpt").failed()) << size;
    }
    expectAllRows(*load(first).take());

    std::vector<std::byte> second = *save(*loaded, folder / "second.rpt");
    EXPECT_EQ(storage->getFileLength(), 0u); // nothing was expanded for all that
    // After the successful save the records read from the second file. Emptying the first one
    // shows that nothing in it is needed any more.
    std::filesystem::resize_file(folder / "first.rpt", 0);
    expectAllRows(*loaded);
    expectAllRows(*load(second).take());
}

TEST_F(SavedRecords, failForGoodWhenTheDiskIsFull)
{
    {
        FullDisk full(3 * SRTempStorage::chunkSize);
        EXPECT_TRUE(addRows(5000).failed());
    }
    // The limit is gone by now, but the earlier failure stays: neither another row nor a save may
    // succeed.
    EXPECT_TRUE(addRows(1).failed());
    EXPECT_TRUE(save(*records, folder / "a.rpt").failed());
}

TEST_F(SavedRecords, withADamagedDescriptionGiveErrorsOrRows)
{
    ASSERT_OK(addRows(12));
    RDFieldDefinition* indexed[] = {&name};
    ASSERT_OK(records->updateBurstingIndexes(indexed, source));
    std::vector<std::byte> description = *save(*records, folder / "a.rpt");
    // Loads the undamaged description first, so that what fails below fails because of the damage.
    expectAllRows(*load(description).take());

    int refused = 0;
    KTRef<SRRecord> record = SRRecord::create(source);
    loadDamaged(source.report, description, [&](KTRecordArchive& archive) {
        auto loaded = load(archive);
        refused += loaded.failed();
        // A damaged description may still load, and then reading a row gives either values or an
        // error. Success is tested first because a failed result has no records to count.
        for (std::uint32_t i = 0; loaded.succeeded() && i < (*loaded)->getRecordCount(); ++i) {
            if ((*loaded)->readRecord({i}, *record).failed())
                break;
            for (RDFieldDefinition* field : {&amount, &name, &memo, &note, &doubled})
                (void)record->getBytes(*field);
        }
    });
    EXPECT_GE(refused, static_cast<int>(description.size()));
}

TEST_F(SavedRecords, keepBurstingIndexesWithTheirRows)
{
    ASSERT_OK(addRows(1500));
    source.convertsNulls = true;
    RDFieldDefinition* indexed[] = {&name, &doubled};
    ASSERT_OK(records->updateBurstingIndexes(indexed, source));
    std::unique_ptr<SRSavedRecords> loaded = load(*save(*records, folder / "a.rpt")).take();

    std::vector<bool> expected;
    for (const Row& row : rows)
        expected.push_back(row[1] == null || std::get<2>(row[1]).size() > 300);
    // A null arrives as an empty span, but an empty text must not, because the expected rows are
    // only those with a null or with more than 300 characters.
    auto isNullOrLong = [](std::span<const std::byte> value) {
        return value.empty() || readText(value).getCharCount() > 300;
    };
    EXPECT_EQ(*loaded->findBurstingIndex(name)->testRows(isNullOrLong), expected);

    EXPECT_NE(loaded->findBurstingIndex(doubled), nullptr);
    // Dropping the formula values also drops the index of the formula field, while the index of a
    // database field stays.
    loaded->resetFormulaRecords();
    EXPECT_EQ(loaded->findBurstingIndex(doubled), nullptr);
    EXPECT_NE(loaded->findBurstingIndex(name), nullptr);
}

TEST_F(SavedRecords, indexEqualTextsAsOneValueUntilTheComparisonChanges)
{
    KTRef<SRRecord> record = SRRecord::create(source);
    for (const char16_t* text : {u"b", u"a", u"A  ", u"a "}) {
        source.fill(*record, {null, text, null, null});
        ASSERT_OK(records->addRecord(*record));
    }
    RDFieldDefinition* indexed[] = {&name};
    records->setLetterCase(KTCase::ignore);
    ASSERT_OK(records->updateBurstingIndexes(indexed, source));
    // Letter case and trailing spaces don't count here, so the last three texts are one value,
    // which is shown as the a that was added first.
    EXPECT_EQ(*records->findBurstingIndex(name)->testRows([](auto value) { return readText(value) == u"a"; }),
        (std::vector {false, true, true, true}));
    // Under exact comparison a and A differ, so an index that holds them as one value can't be
    // kept.
    records->setLetterCase(KTCase::exact);
    EXPECT_EQ(records->findBurstingIndex(name), nullptr);
}

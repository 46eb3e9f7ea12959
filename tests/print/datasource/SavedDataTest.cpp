/*
 * Checks that a report saved together with its records can be opened, listed, filtered, sorted and
 * saved again without its database. The fixture builds a report on the sales table, grouped by
 * region, with a folder of its own for the files. A typical test lists the report, which reads the
 * records, saves it, drops the table and lists a TestRun opened from the file. A listing is one
 * string with a bar between records and a space between fields, and takeQueries tells whether the
 * database was asked. Other tests turn to stored bytes, damaged content, cancelled readings and a
 * lack of disk space or files.
 */
#include "ktlib/documents/KTOleStreamFile.h"
#include "messages/ktlib.h"
#include "platform/files/Access.h"
#include "platform/files/NoMoreFiles.h"
#include "print/Bytes.h"
#include "print/FullDisk.h"
#include "print/datasource/Sales.h"
#include "print/datasource/Subreport.h"
#include "print/status/DSStatusSink.h"
#include "reportdef/containers/definition/RDBurstingField.h"
#include "reportdef/fieldmgr/totals/RDSortField.h"

#include <filesystem>
#include <set>

#include <gmock/gmock.h>

namespace {

using testing::IsSupersetOf;

class SavedData : public testing::Test {
protected:
    SavedData()
    {
        std::filesystem::create_directories(folder);
        TestReport& report = run.report;
        report.document.setSaveDataWithReport(true);
        report.definition.options.useIndexForSpeed = false;
        report.addGroup(run.column(u"region"));
        run.show(run.column(u"id"));
        run.show(run.column(u"note"));
        run.show(u"Sum({sales.amount}, {sales.region})");
        // This counter numbers the records in the order of reading, 1 to 6. The next field prints
        // the same variable once reading is over, so it shows 6 in each record.
        run.show(u"WhileReadingRecords; NumberVar rows := rows + 1");
        run.show(u"WhilePrintingRecords; NumberVar rows");
        report.formula(u"answer", u"BeforeReadingRecords; NumberVar answer := 42");
        run.show(u"{@answer}");
    }
    ~SavedData() override { std::filesystem::remove_all(folder); }

    KTString path(const char* name) const { return KTString::fromUtf8(folder + "/" + name); }
    // Once the table is gone, a listing that still succeeds can only come from records that were
    // read or saved before.
    void dropDatabase() const { run.DataFile::run("drop table sales"); }

    // East comes before West. East sums 5 + 10 + 7 = 22, and West 30 + 40 = 70, since the null
    // amount of record 6 adds nothing. The fourth value equals the id because the rows are read in
    // the order of their insertion.
    static constexpr char records[] = "2 null 22 2 6 42|4 same 22 4 6 42|5 fifth 22 5 6 42|"
                                      "1 first 70 1 6 42|3 same 70 3 6 42|6 last 70 6 6 42";
    // The process id keeps test programs that run side by side out of each other's folder.
    const std::string folder = testing::TempDir() + "saved-data-" + std::to_string(getpid());
    SalesRun run;
};

TEST_F(SavedData, servesWithoutTheDatabaseThroughFurtherSaves)
{
    ASSERT_EQ(run.list(), records);
    require(run.report.document.saveAs(path("first.rpt")));
    dropDatabase();
    EXPECT_EQ(run.list(), records);

    // The second file is written before anything of the first one has been expanded.
    {
        TestRun opened(path("first.rpt"));
        EXPECT_TRUE(opened.report.document.hasSavedData());
        require(opened.report.document.saveCopyAs(path("copy.rpt")));
        // A save that fails must leave the opened report able to save elsewhere and to list its
        // records, which the next lines verify.
        EXPECT_TRUE(opened.report.document.saveAs(path("missing/folder.rpt")).failed());
        require(opened.report.document.saveAs(path("second.rpt")));
        // From here on the listing cannot go back to the path it was opened from.
        std::filesystem::remove(folder + "/first.rpt");
        EXPECT_EQ(opened.list(), records);
    }
    for (const char* name : {"copy.rpt", "second.rpt"}) {
        TestRun opened(path(name));
        EXPECT_EQ(opened.list(), records) << name;
        EXPECT_TRUE(opened.takeQueries().empty());
    }
}

TEST_F(SavedData, tellsWhichPartIsSavedOrLoaded)
{
    std::set<std::string> told;
    // The variable has to exist before the sink is made, because the callback captures it by
    // reference and reads the status through it.
    KTRef<DSSyncStatusSink> sink;
    sink = KTRef(new DSSyncStatusSink([&] { told.insert(sink->getStatus().message.toUtf8()); }));
    LinkedSubreport inner(run, run.report.details(), run, u"sales", u"id", u"customer", run.column(u"customer"));
    run.list();
    run.check().setStatusSink(sink.get());
    require(run.getManager().completeSavedData(RDDataSources::Generate::yes));
    // Six is the number of records in the main report, although they link to just four different
    // customers.
    EXPECT_TRUE(told.contains("Saving data for subreports: 6 of 6"));
    require(run.report.document.saveAs(path("first.rpt")));
    EXPECT_THAT(told, IsSupersetOf({"Saving Data Records", "Saving Formula Records", "Saving Index"}));

    // Messages from saving must not remain, or they would mix with those from loading.
    told.clear();
    TestRun opened(path("first.rpt"));
    require(opened.check().startBackgroundProcessing(sink.get()));
    EXPECT_THAT(told, IsSupersetOf({"Loading Saved Records", "Loading Index", "Loading Summaries"}));
}

TEST_F(SavedData, outlastsAFullDisk)
{
    run.list();
    require(run.report.document.saveAs(path("first.rpt")));
    dropDatabase();

    TestRun opened(path("first.rpt"));
    // The sizes run 512, 2560, 4608 and so on up to the size of the first file, so that the disk
    // fills at many different points of the save. The same opened report is used throughout: no
    // failed attempt may spoil the data that the last, unhindered save needs.
    for (std::size_t size = 512; size < std::filesystem::file_size(folder + "/first.rpt"); size += 2048) {
        FullDisk disk(size);
        EXPECT_TRUE(opened.report.document.saveAs(path("second.rpt")).failed()) << size;
    }
    require(opened.report.document.saveAs(path("second.rpt")));
    EXPECT_EQ(opened.list(), records);
    EXPECT_EQ(TestRun(path("second.rpt")).list(), records);
}

TEST_F(SavedData, isFilteredAndSortedAgain)
{
    require(run.report.select(u"{sales.id} > 1"));
    run.report.definition.sorting.setBurstingField(0, std::make_unique<RDBurstingField>(run.shown[0]));
    run.list();
    require(run.report.document.saveAs(path("first.rpt")));
    dropDatabase();

    TestRun opened(path("first.rpt"));
    // Only the id stays in the listing, which keeps the expected strings short.
    opened.shown.resize(1);
    require(opened.report.select(u"{sales.id} > 1 and {sales.id} <> 4"));
    opened.report.definition.sorting.addRecordField(*opened.shown[0], vxDescendingOrder);
    // The new order applies within the groups: 5 and 2 in East, then 6 and 3 in West.
    EXPECT_EQ(opened.list(), "5|2|6|3");
    require(opened.report.document.saveAs(path("second.rpt")));

    TestRun reopened(path("second.rpt"));
    reopened.shown.resize(1);
    EXPECT_EQ(reopened.list(), "5|2|6|3");
    require(reopened.report.select(u"{sales.id} >= 2"));
    // Record 4 was filtered out when second.rpt was written, yet it returns. Saving keeps the
    // records as they were read under the first selection, id > 1, and not just those that the
    // current selection lets through.
    EXPECT_EQ(reopened.list(), "5|4|2|6|3");

    // The database would have to give the first row, but it has gone. What was saved still serves the rest.
    require(reopened.report.select(u""));
    EXPECT_THROW(reopened.list(), std::exception);
    // The second attempt shows that a failed reading is not taken for an empty but valid result.
    EXPECT_THROW(reopened.list(), std::exception);
    require(reopened.report.select(u"{sales.id} > 3"));
    EXPECT_EQ(reopened.list(), "5|4|6");
}

// Whatever the terms of its selection compute.
TEST_F(SavedData, servesANarrowerSelection)
{
    // Saved records serve a new selection if it keeps the conditions of the former one, or
    // tightens a range, and only adds more with "and". So "id < 4" may replace "id < 6", but not
    // the reverse. An "or", a "not" or a changed local variable calls for the database. So does
    // "mod 4 = 0" after "mod 2 = 0", although it implies the former. Terms with a running variable
    // or Rnd are not reused even when repeated word for word, as their result differs from one
    // evaluation to the next, while CurrentDate does not prevent reuse.
    struct {
        const char16_t* former;
        const char16_t* present;
        const char* records; // null: the database is needed
    } const cases[] = {
        {u"{sales.id} mod 2 = 0", u"{sales.id} < 6 and {sales.id} mod 2 = 0", "2|4"},
        {u"{sales.id} > 4 or {sales.amount} < 20", u"({sales.id} > 4 or {sales.amount} < 20) and {sales.id} <> 6",
            "2|4|5"},
        {u"{sales.id} mod 2 = 0 and {sales.id} < 6", u"{sales.id} < 4 and {sales.id} mod 2 = 0", "2"},
        {u"UpperCase({sales.region}) <> 'X' and {sales.id} * 2 > 4 and {sales.id} < 6",
            u"({sales.id} = 3 and {sales.id} * 2 > 4) and (UpperCase({sales.region}) <> 'X' and True)", "3"},
        {u"{sales.id} mod 2 = 0", u"{sales.id} < 6 or {sales.id} mod 2 = 0", nullptr},
        {u"{sales.id} mod 2 = 0", u"not ({sales.id} mod 2 = 0) and {sales.id} < 6", nullptr},
        {u"{sales.id} mod 2 = 0 and {sales.id} < 4", u"{sales.id} < 6 and {sales.id} mod 2 = 0", nullptr},
        {u"{sales.id} mod 2 = 0", u"{sales.id} mod 4 = 0 and {sales.id} < 6", nullptr},
        {u"numbervar n := n + 1; n mod 2 = 0", u"numbervar n := n + 1; n mod 2 = 0 and {sales.id} < 4", nullptr},
        {u"{sales.id} < Day(CurrentDate) * 0 + 3", u"{sales.id} < Day(CurrentDate) * 0 + 3 and {sales.id} > 1", "2"},
        {u"local numbervar n := {sales.id}; n > 2 and n < 5", u"local numbervar n := 6 - {sales.id}; n > 2 and n < 5",
            nullptr},
        {u"Rnd > 0.999", u"Rnd > 0.999 and {sales.id} < 4", nullptr},
    };
    for (const auto& [former, present, records] : cases) {
        SCOPED_TRACE(KTString(present).toUtf8());
        SalesRun saved;
        saved.show(saved.column(u"id"));
        // These columns have to be among those read, but they stay out of the shown fields, so the
        // listing holds ids alone.
        for (const char16_t* name : {u"amount", u"region"})
            saved.report.addField(saved.report.pageHeader(), saved.column(name));
        require(saved.report.select(former));
        saved.list();
        // Discards the query of the first listing, so that the check below sees only what the
        // second one sent.
        saved.takeQueries();
        require(saved.report.select(present));
        const std::string found = saved.list();
        EXPECT_EQ(saved.takeQueries().empty(), records != nullptr) << found;
        if (records) {
            EXPECT_EQ(found, records);
        }
    }
}

TEST_F(SavedData, isReadAgainWhereLetterCaseBeginsToCount)
{
    for (const char16_t* selection : {u"{sales.region} <> 'WEST'", u"Trim({sales.region}) <> 'WEST'"}) {
        SalesRun saved;
        saved.show(saved.column(u"id"));
        saved.report.addField(saved.report.pageHeader(), saved.column(u"region"));
        require(saved.report.select(selection));
        // Without regard to case 'West' equals 'WEST', so records 1, 3 and 6 are rejected and were
        // never kept.
        EXPECT_EQ(saved.list(), "2|4|5");
        saved.report.definition.options.caseSensitiveSQLData = true;
        // Now 'West' differs from 'WEST' and all six records qualify. The three kept ones cannot
        // supply the others, so the table must still exist here.
        EXPECT_EQ(saved.list(), "1|2|3|4|5|6");
        require(saved.report.select(selection + std::u16string(u" and {sales.id} < 4")));
        EXPECT_EQ(saved.list(), "1|2|3");
    }
}

TEST_F(SavedData, keepsEachMemoWithItsFieldWhenAnotherLeaves)
{
    // The SQL printf yields 300 times x, which gives a long value in the first row and a short one
    // in the second, next to a null in column b.
    DataFile data("create table t (id integer, a text, b text, wide varchar(400));"
                  "insert into t values (1, 'a1', 'b1', printf('%.300c', 'x')), (2, 'a2', null, 'short')");
    TestRun first(data, u"t");
    first.report.document.setSaveDataWithReport(true);
    for (const char16_t* name : {u"t.a", u"t.id", u"t.b", u"t.wide"})
        first.show(first.report.databaseField(name));
    first.show(u"{t.wide} + '!'");
    first.list();
    require(first.report.document.saveAs(path("first.rpt")));
    data.run("drop table t");

    TestRun opened(path("first.rpt"));
    // The field must leave both the definition and the list of shown fields, and the definition
    // first, since its object is looked up through the front entry.
    opened.report.definition.deleteObject(*opened.report.definition.findFieldObject(*opened.shown.front()));
    opened.shown.erase(opened.shown.begin());
    const std::string wide(300, 'x');
    // The column b must still give "b1" and null, and not "a1" and "a2" from the column that was
    // removed before it.
    const std::string expected = "1 b1 " + wide + " " + wide + "!|2 null short short!";
    EXPECT_EQ(opened.list(), expected);
    require(opened.report.document.saveAs(path("second.rpt")));
    EXPECT_EQ(TestRun(path("second.rpt")).list(), expected);
}

TEST_F(SavedData, hasItsConstantFormulasAsAPlainImage)
{
    run.show(u"'ab' + 'c'");
    run.list();
    require(run.report.document.saveAs(path("first.rpt")));
    std::unique_ptr<KTOleStreamFile> stream;
    TestRun opened(path("first.rpt"));
    // The number under which the stream is stored is not known here, so 1 to 99 are tried until
    // one opens.
    for (std::uint32_t number = 1; !stream && number < 100; ++number)
        stream = opened.report.document.openStream(number, plat::access::exclusive, u"ConstantRecordsStream");
    ASSERT_TRUE(stream);
    RDValueBytes image(stream->getLength());
    require(stream->read(image.data(), image.size()));
    // The lowest three bits mark three values as present. Numbers are held times 100, so the
    // answer 42 appears as 4200, and the sum of 'ab' and 'c' is stored as its result.
    EXPECT_EQ(image, Bytes().u8(0b111).f64(4200, 4200).text(u"abc"));
}

TEST_F(SavedData, ofSeveralBatchesIsSelectedByItsIndexAndSortedAgain)
{
    NumbersRun numbers(2500);
    TestReport& report = numbers.report;
    report.document.setSaveDataWithReport(true);
    report.definition.options.useIndexForSpeed = false;
    RDFieldDefinition& rest = report.databaseField(u"numbers.rest");
    RDGroupOptions options(&rest);
    options.setSortDirection(vxDescendingOrder);
    require(report.definition.addGroup(options));
    report.definition.sorting.setBurstingField(0, std::make_unique<RDBurstingField>(&numbers.n));
    numbers.list();
    require(report.document.saveAs(path("first.rpt")));
    numbers.DataFile::run("drop table numbers");

    TestRun opened(path("first.rpt"));
    DSTotaller& totaller = *require(opened.check().getReader().getTotaller());
    // The first group under the root is the highest remainder, 6, because the groups are sorted in
    // descending order.
    EXPECT_EQ(require(require(require(totaller.getNodeForPath({}))->getChild(0)).getGroupName()), u"6.00");
    require(opened.report.select(u"{numbers.n} in [3, 1000, 1001, 2500]"));
    // The remainders by 7 are 6 for 1000, 3 for 3, 1 for 2500 and 0 for 1001, which gives this
    // descending order.
    EXPECT_EQ(opened.list(), "1000|3|2500|1001");
    require(opened.report.document.saveAs(path("second.rpt")));

    TestRun reopened(path("second.rpt"));
    // The copy is made before the reopened report has been listed, so it has to carry over data
    // that no listing has touched yet.
    require(reopened.report.document.saveCopyAs(path("copy.rpt")));
    EXPECT_EQ(TestRun(path("copy.rpt")).list(), "1000|3|2500|1001");
    require(reopened.report.select(u"{numbers.n} > 2497"));
    // None but 2500 was in the selection that second.rpt was saved with, so the file must still
    // hold the other records. The remainders are 6, 1 and 0.
    EXPECT_EQ(reopened.list(), "2498|2500|2499");
}

TEST_F(SavedData, keepsConstantColumns)
{
    SalesRun sales;
    for (const auto& field :
        DBDatabaseDefinition::of(sales.report.definition).getTable(0)->getEngineTable().getFields())
        field->setConstant(field->getName() == u"region" || field->getName() == u"amount");
    sales.report.document.setSaveDataWithReport(true);
    for (const char16_t* name : {u"id", u"region", u"amount"})
        sales.show(sales.column(name));
    require(sales.report.select(u"{sales.id} in 2 to 3"));
    // Record 3 really has West and 40. A constant column takes its value from the first record
    // read, here East and 5 of record 2, and repeats it for the rest.
    ASSERT_EQ(sales.list(), "2 East 5|3 East 5");

    // The values begin two bytes behind their presence bits, and the special fields follow them.
    DSDataSource& source = sales.check().getReader();
    const SRDataSourceRecord& constants = source.getConstantRecord();
    // Both values are present, hence the two bits. "East" with its terminator takes 10 bytes at
    // two bytes a character, and zeros fill the rest of the field's size. The amount 5 is held as
    // 500.
    Bytes expected = Bytes().u8(0b11, 0, 0).text(u"East").zeros(sales.shown[1]->getValueSize() - 10).f64(500);
    EXPECT_EQ(constants.makeColumnImage(source.getReportState()->makeStoredLayout(constants)), expected.zeros(3088));

    require(sales.report.document.saveAs(path("first.rpt")));
    sales.DataFile::run("drop table sales");
    EXPECT_EQ(TestRun(path("first.rpt")).list(), "2 East 5|3 East 5");
}

TEST_F(SavedData, isKeptWhenThereIsNoRoomToExpandIt)
{
    // The records amount to 15000 times 190, or 2850000 characters, so expanding them takes real
    // space. That is also why the listings below are compared inside EXPECT_TRUE, which does not
    // print both strings when they differ.
    DataFile data(("create table t (a varchar(200));" + numbersData(15000)
        + "insert into t select printf('%.190c', 'x') from numbers")
                      .c_str());
    TestRun first(data, u"t");
    first.report.document.setSaveDataWithReport(true);
    first.show(first.report.databaseField(u"t.a"));
    const std::string expected = first.list();
    require(first.report.document.saveAs(path("first.rpt")));
    data.run("drop table t");

    TestRun opened(path("first.rpt"));
    {
        FullDisk disk(0);
        EXPECT_THROW(opened.list(), std::runtime_error);
    }
    // A lack of space says nothing against the saved data, so it must not be discarded: with the
    // table gone, nothing else could supply the records.
    EXPECT_TRUE(opened.list() == expected);

    // A fresh run is needed, since the one above has expanded its records by now.
    TestRun other(path("first.rpt"));
    {
        const NoMoreFiles limit;
        EXPECT_THROW(other.list(), std::runtime_error);
    }
    EXPECT_TRUE(other.list() == expected);
}

// A walk past records that the group selection rejects ends at a cancel, as if they were the last ones.
TEST_F(SavedData, isNotSavedWithoutItsSubreportsAfterACancel)
{
    LinkedSubreport inner(run, run.report.details(), run, u"sales", u"id", u"customer", run.column(u"customer"));
    // East sums to 22 and is rejected, West to 70 and is kept. As East comes first, the walk
    // begins with three rejected records.
    require(run.report.select(u"Sum({sales.amount}, {sales.region}) > 50", FLFormulaKind::groupSelection));
    run.list();
    run.report.document.isJobCancelled = true;
    EXPECT_EQ(run.report.document.completeSavedData(), codes::userCancelled);
    EXPECT_TRUE(run.report.definition.getDatabase()->getQueryCancellation()->isRequested()) << "cubes ask only this";
}

TEST_F(SavedData, includesSubreportsAndDrillDowns)
{
    LinkedSubreport inner(run, run.report.details(), run, u"sales", u"id", u"customer", run.column(u"customer"));
    require(run.check().startBackgroundProcessing());
    // Group paths count from 0, so 1 is West, the second region.
    const std::uint32_t west[] = {1};
    run.getManager().getReferences().addOrReplace(require(run.getReference().createForGroupPath(DSGroupPath(west))));
    // Without leave to generate, the missing subreport data is only reported, with false. The next
    // call reads it and returns true.
    EXPECT_FALSE(require(run.getManager().completeSavedData(RDDataSources::Generate::no)));
    EXPECT_TRUE(require(run.getManager().completeSavedData(RDDataSources::Generate::yes)));
    require(run.report.document.saveAs(path("first.rpt")));
    dropDatabase();

    TestRun opened(path("first.rpt"));
    opened.shown.resize(1);
    EXPECT_EQ(listWithSubreport(opened), "2[2,5]4[4]5[2,5]1[1,6]3[3]6[1,6]");
    auto references = opened.getManager().getReferences().getAll();
    ASSERT_EQ(references.size(), 2U);
    // The first reference is the main report, the second the drill-down into West, which lists
    // that group alone.
    EXPECT_EQ(opened.list(opened.check(*references[1])), "1|3|6");
}

TEST_F(SavedData, leavesOutACancelledReading)
{
    NumbersRun numbers(1000);
    numbers.report.document.setSaveDataWithReport(true);
    DSDataSourceBase& source = numbers.check();
    numbers.start(source);
    // The cancel comes after the reading has started, so the source is left with an incomplete set
    // of records.
    source.setCancelled(true);
    require(source.startBackgroundProcessing());
    numbers.report.document.savedDataChecked = true;
    require(numbers.report.document.saveAs(path("first.rpt")));
    // The table still exists and can be read anew. A thousand records have 999 bars between them,
    // so a smaller count would mean that the cut-off reading had been saved.
    EXPECT_EQ(std::ranges::count(TestRun(path("first.rpt")).list(), '|'), 999);
}

// Changes each byte of the records in the stream "DataSourceManager", and cuts them at each length.
TEST_F(SavedData, neverKeepsADamagedReportFromOpeningOrRunning)
{
    run.list();
    RDReportDocument& document = run.report.document;
    require(document.saveAs(path("first.rpt")));
    TestRun opened(path("first.rpt"), KTOpenMode::readOnly);
    DataSourceManager& manager = opened.getManager();

    using namespace plat::access;
    std::uint32_t number = 0;
    std::unique_ptr<KTOleStreamFile> stream;
    while (!stream && ++number < 100)
        stream = opened.report.document.openStream(number, exclusive, u"DataSourceManager");
    ASSERT_TRUE(stream);
    KTRecordArchive archive(*stream, 0x0701, 0, &opened.report.document);
    require(archive.loadStreamHeader());
    std::vector<std::byte> content(archive.getNBytesLeftInRecord());
    require(archive.loadBlock(content.data(), content.size()));

    // The parameter hides the fixture's expected listing of the same name within this function.
    // Loading may refuse the content, or the first listing may fail on it, but the second listing
    // must succeed, and an exception from it fails the test. The sales table is kept for that
    // reading.
    auto loadAndRun = [&](KTRecordArchive& records) {
        if (!manager.loadDataSources(records))
            return std::string("refused");
        try {
            return opened.list();
        } catch (const std::runtime_error&) {
            return opened.list(); // the data that turned out to be damaged has been discarded
        }
    };
    TestArchive intact(opened.report, content);
    opened.takeQueries();
    // The unchanged content has to load and list without a query. Otherwise the damaged variants
    // might never reach the saved records, and their results would prove nothing.
    ASSERT_EQ(loadAndRun(intact.archive), records);
    ASSERT_TRUE(opened.takeQueries().empty());
    loadDamaged(opened.report, content, loadAndRun);
}

} // namespace

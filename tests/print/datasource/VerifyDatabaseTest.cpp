/*
 * Checks that verifying compares a report's tables with the database as it is now, takes up new
 * columns, and fails for missing tables. A test builds a report, changes the database behind it
 * with SQL, and then verifies, either directly or by way of a run, which also covers the tables of
 * subreports. The last test points a table to another file and another name instead of verifying
 * it.
 */
#include "components/query/FailingDriver.h"
#include "data/connections/DBThreadState.h"
#include "data/tables/DBTableLocation.h"
#include "print/datasource/Sales.h"
#include "print/datasource/Subreport.h"
#include "print/datasource/manager/DSVerifyDatabase.h"

TEST(VerifyDatabase, leavesAReportAloneThatIsUpToDate)
{
    SalesRun run;
    run.show(run.column(u"id"));
    // Clears the flag that building the report may have set, so that it shows what verifying does.
    run.report.document.SetModifiedFlag(false);
    EXPECT_FALSE(require(verifyDatabase(run.report.definition)));
    EXPECT_FALSE(run.report.document.IsModified());
    EXPECT_EQ(run.list(), "1|2|3|4|5|6");
}

TEST(VerifyDatabase, takesUpANewColumnAndReadsAgain)
{
    NumbersRun run(2);
    EXPECT_EQ(run.list(), "1|2");
    run.run("alter table numbers add square integer; insert into numbers values (3, 3, 0);"
            "update numbers set square = n * n");
    require(verifyDatabase(run.report.definition));
    run.show(u"{numbers.square}");
    EXPECT_EQ(run.list(), "1 1|2 4|3 9");
}

TEST(VerifyDatabase, failsForAMissingTable)
{
    NumbersRun run(2);
    run.run("drop table numbers");
    EXPECT_TRUE(verifyDatabase(run.report.definition).code().failed());
    EXPECT_EQ(DBDatabaseDefinition::of(run.report.definition).getNTables(), 1U);
}

// The driver starts with INT_MAX, so that the report can be built, and fails from failAt(0) on.
// The exception must still end the change of structure that verifying has begun, and the report
// must go on listing its records.
TEST(VerifyDatabase, endsItsChangeAlsoWithoutMemory)
{
    FailingDriver driver(INT_MAX, FailingDriver::Failure::noMemory);
    const QEDriver* const drivers[] = {&driver};
    DBThreadState::getCurrent().setRoot(plat::makeObject<QERoot>(drivers));
    NumbersRun run(2);
    DBThreadState::getCurrent().clear();
    driver.failAt(0);
    EXPECT_THROW((void)verifyDatabase(run.report.definition), std::bad_alloc);
    EXPECT_FALSE(run.report.definition.isChangingStructure());
    EXPECT_EQ(run.list(), "1|2");
}

static DBDatabaseTable& getSubreportTable(TestRun& run)
{
    return *DBDatabaseDefinition::of(*run.report.definition.getSubreportDefinitions().front()).getTable(0);
}

TEST(VerifyDatabase, aRunVerifiesTheSubreportsOfAReportWithoutTables)
{
    DataFile data(numbersData(2).c_str());
    TestRun run;
    addUnlinkedSubreport(run, data, u"numbers", u"{numbers.n}");
    data.run("alter table numbers add square integer");
    run.check();
    // The table had the columns n and rest, so the third is the new one.
    EXPECT_EQ(getSubreportTable(run).getEngineTable().getFields().size(), 3U);
}

TEST(VerifyDatabase, aSubreportsCommandGetsTheValueOfTheLinkedParameter)
{
    NumbersRun run(2);
    TestBuilder inner(*require(run.report.document.createSubreport(u"inner")));
    RDSubreportObject& object = run.report.addSubreport(run.report.details(), inner.document);
    // The value 1 lets the command run while the table is added. A later verification has to get
    // its value from the linked parameter instead.
    const DBParameterInfo given[] = {{u"Count", {{1}}}};
    require(DBDatabaseDefinition::of(inner.definition)
                .addTable(u"vxdb_sqlite.dll", run.getConnectionText(),
                    {.kind = QETableKind::command,
                        .alias = u"c",
                        .commandText = u"select * from numbers limit {?Count}"}, // fails for null
                    {given}));
    auto* count = require(run.report.fields().addOrUpdatePromptingVarField(u"n", {.valueType = RDValueType::number}));
    auto* linked = inner.fields().getFields<RDPromptingVarFieldDefinition>().front();
    require(run.report.definition.setSubreportLink(object, *linked, count, nullptr));
    // This is 1 in hundredths, the limit that the link hands to the subreport's command.
    run.setParameter(*count, toValueBytes(100.0));

    run.run("alter table numbers add square integer");
    require(verifyDatabase(run.report.definition));
    EXPECT_EQ(getSubreportTable(run).getEngineTable().getFields().size(), 3U);
}

TEST(VerifyDatabase, aRunFailsForASubreportWhoseColumnHasAnotherType)
{
    DataFile data("create table t (id integer, amount numeric(8,2)); insert into t values (1, 2.5)");
    NumbersRun run(1);
    addUnlinkedSubreport(run, data, u"t", u"{t.amount}");
    EXPECT_EQ(listWithSubreport(run), "1[2.5]");
    data.run("alter table t drop column amount; alter table t add amount varchar(20) default '2.50 EUR'");
    // Makes the run go to the database, where the column now holds a text instead of a number.
    run.report.document.discardSavedData();
    EXPECT_THROW(run.list(), std::exception);
}

TEST(TableLocation, namesAFileOrATable)
{
    NumbersRun run(2);
    DataFile other((numbersData(3) + "create table doubled as select 2 * n as n, rest from numbers").c_str());
    // Fetches the table anew at each use instead of holding a reference across the changes of
    // location.
    auto getTable = [&]() -> DBDatabaseTable& { return *DBDatabaseDefinition::of(run.report.definition).getTable(0); };
    EXPECT_EQ(getTableLocation(getTable()).location, u"numbers");

    require(setTableLocation(getTable(), KTString::fromUtf8(other.getPath()), {}, {}));
    EXPECT_TRUE(getTableLocation(getTable()).connectionText.toUtf8().find(other.getPath()) != std::string::npos);
    EXPECT_EQ(run.list(), "1|2|3");

    // Just the name changes, so the table is looked up in the other file, where doubled holds 2, 4
    // and 6.
    require(setTableLocation(getTable(), u"doubled", {}, {}));
    EXPECT_EQ(getTableLocation(getTable()).tableLocation, u"doubled");
    run.report.document.discardSavedData();
    EXPECT_EQ(run.list(), "2|4|6");
}

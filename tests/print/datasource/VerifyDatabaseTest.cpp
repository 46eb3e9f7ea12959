#include "data/DBTableLocation.h"
#include "print/datasource/DSVerifyDatabase.h"
#include "print/datasource/Sales.h"

TEST(VerifyDatabase, leavesAReportAloneThatIsUpToDate)
{
    SalesRun run;
    run.show(run.column(u"id"));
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

TEST(TableLocation, namesAFileOrATable)
{
    NumbersRun run(2);
    DataFile other((numbersData(3) + "create table doubled as select 2 * n as n, rest from numbers").c_str());
    auto getTable = [&]() -> DBDatabaseTable& { return *DBDatabaseDefinition::of(run.report.definition).getTable(0); };
    EXPECT_EQ(getTableLocation(getTable()).location, u"numbers");

    require(setTableLocation(getTable(), KTString::fromUtf8(other.getPath()), {}, {}));
    EXPECT_TRUE(getTableLocation(getTable()).connectionText.toUtf8().find(other.getPath()) != std::string::npos);
    EXPECT_EQ(run.list(), "1|2|3");

    require(setTableLocation(getTable(), u"doubled", {}, {}));
    EXPECT_EQ(getTableLocation(getTable()).tableLocation, u"doubled");
    run.report.document.discardSavedData();
    EXPECT_EQ(run.list(), "2|4|6");
}

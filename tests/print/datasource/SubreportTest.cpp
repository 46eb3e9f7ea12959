#include "print/datasource/Subreport.h"
#include "print/datasource/Sales.h"

#include <set>

namespace {

TEST(Subreport, hasOneDataSourceForEachLinkedValue)
{
    SalesRun run;
    run.show(run.column(u"id"));
    LinkedSubreport inner(run, run.report.details(), run, u"sales", u"id", u"customer", run.column(u"customer"));
    for (std::size_t queries : {5U, 0U}) {
        EXPECT_EQ(listWithSubreport(run), "1[1,6]2[2,5]3[3]4[4]5[2,5]6[1,6]");
        std::vector<std::string> statements = run.takeQueries();
        EXPECT_EQ(statements.size(), queries);
        // The linked value is bound, so all instances run the one statement that the session keeps prepared.
        EXPECT_LE(std::set(statements.begin(), statements.end()).size(), 2U);
    }

    // Those that a later run no longer reaches are released.
    DataSourceManager& manager = DataSourceManager::of(inner.builder.document);
    EXPECT_EQ(manager.getDataSources().size(), 4U);
    require(run.report.select(u"{sales.id} < 3"));
    run.check().newFormattingRun();
    EXPECT_EQ(listWithSubreport(run), "1[1,6]2[2,5]");
    run.check().releaseSubreportDataSources(DSDataSourceBase::Release::ofEarlierRuns);
    EXPECT_EQ(manager.getDataSources().size(), 2U);

    run.report.definition.deleteObject(inner.object);
    EXPECT_EQ(run.list(), "1|2");
}

TEST(Subreport, sharesVariablesWithTheMainReport)
{
    SalesRun run;
    require(run.report.select(u"{sales.id} <= 3"));
    run.show(u"WhilePrintingRecords; Shared NumberVar total := total + 100");
    LinkedSubreport inner(run, run.report.details(), run, u"sales", u"id", u"id", run.column(u"id"));
    inner.builder.addField(inner.builder.details(),
        inner.builder.formula(u"add", u"WhilePrintingRecords; Shared NumberVar total := total + {sales.id}"));
    EXPECT_EQ(listWithSubreport(run), "100[101]201[203]303[306]");
    EXPECT_EQ(listWithSubreport(run), "100[101]201[203]303[306]");
}

TEST(Subreport, hasOneDataSourceForEachSetOfSharedValues)
{
    SalesRun run;
    run.show(u"WhilePrintingRecords; Shared StringVar who := {sales.customer}");
    run.DataFile::run("create table marks (mark varchar(1)); insert into marks values ('!')");
    addUnlinkedSubreport(run, run, u"marks", u"Shared StringVar who; who[1] + {marks.mark}");
    for (std::size_t queries : {5U, 0U}) {
        EXPECT_EQ(listWithSubreport(run), "Cole[C!]Baker[B!]Dean[D!]Adams[A!]Baker[B!]Cole[C!]");
        EXPECT_EQ(run.takeQueries().size(), queries);
    }
}

} // namespace

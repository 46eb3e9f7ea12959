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

// Most data sources of subreports are packed between the two runs of each case.
TEST(Subreport, isReadOnceHoweverManyThereAre)
{
    struct Case {
        const char16_t* formula;
        const char* inRecord12;
        const char* sorted; // by the engine
        std::size_t queries = 0; // in the first run; a change reads the rows again where formulas count them
    };
    static constexpr Case cases[] = {
        {u"{parts.part}", "12[125,129,120]", "12[129,125,120]", 51},
        {u"{parts.part} + 1", "12[126,130,121]", "12[130,126,121]"},
        {u"{?key} * 2", "12[24,24,24]", "12[24,24,24]"},
        {u"Sum({parts.part})", "12[374,374,374]", "12[374,374,374]"},
        {u"WhileReadingRecords; Global NumberVar x := x + 1", "12[1,2,3]", "12[2,1,3]", 50},
        {u"WhilePrintingRecords; Global NumberVar y := y + {parts.part}", "12[125,254,374]", "12[129,254,374]", 50},
    };
    for (const bool isSorted : {false, true}) {
        NumbersRun run(50);
        run.DataFile::run("create table parts (owner integer, part integer); insert into parts select n, n * 10 + rest "
                          "from numbers union all select n, n * 10 + 9 from numbers union all select n, n * 10 from "
                          "numbers");
        LinkedSubreport inner(run, run.report.details(), run, u"parts", u"part", u"owner", run.n);
        if (isSorted)
            inner.builder.definition.sorting.addRecordField(
                inner.builder.formula(u"order", u"-{parts.part}"), vxAscendingOrder);
        for (int number = 0; const Case& test : cases) {
            const char* const expected = isSorted ? test.sorted : test.inRecord12;
            SCOPED_TRACE(expected);
            inner.builder.addField(
                inner.builder.details(), inner.builder.formula(KTString::fromInteger(++number), test.formula));
            const std::string list = listWithSubreport(run);
            const std::size_t start = list.find("]12[") + 1;
            EXPECT_EQ(list.substr(start, list.find(']', start) - start + 1), expected);
            EXPECT_EQ(run.takeQueries().size(), test.queries);
            EXPECT_EQ(listWithSubreport(run), list);
            EXPECT_EQ(run.takeQueries().size(), 0U);
        }
    }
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

/*
 * Checks when the data sources of a subreport are created, shared, read again and released. The
 * helpers walk the main report, run the subreport for each of its records, and return the values
 * of the subreport's last field in brackets behind the main line. Most tests list the report
 * twice: the second listing must give the same text, and where queries are counted it must need
 * none. The number of queries in the first run shows how many instances were really read.
 */
#include "print/datasource/Subreport.h"
#include "print/datasource/Sales.h"

#include <set>

namespace {

TEST(Subreport, hasOneDataSourceForEachLinkedValue)
{
    SalesRun run;
    run.show(run.column(u"id"));
    LinkedSubreport inner(run, run.report.details(), run, u"sales", u"id", u"customer", run.column(u"customer"));
    require(run.report.select(u"{sales.id} < 9"));
    // The first run takes one query for the main report and one for each of the four customers,
    // not one for each of the six records. Both orders of Baker, 2 and 5, share an instance.
    for (std::size_t queries : {5U, 0U}) {
        EXPECT_EQ(listWithSubreport(run), "1[1,6]2[2,5]3[3]4[4]5[2,5]6[1,6]");
        std::vector<std::string> statements = run.takeQueries();
        EXPECT_EQ(statements.size(), queries);
        // The linked value is bound, so all instances run the one statement that the session keeps prepared.
        EXPECT_LE(std::set(statements.begin(), statements.end()).size(), 2U);
    }

    // When the main report is read again, so are they, and those that it no longer reaches are released.
    DataSourceManager& manager = DataSourceManager::of(inner.builder.document);
    require(run.report.select(u"{sales.id} < 3"));
    EXPECT_EQ(listWithSubreport(run), "1[1,6]2[2,5]");
    // The range id < 3 lies within the former id < 9, so the records already read serve it. The
    // main report is not read again, and all four instances stay, even those of Dean and Adams.
    EXPECT_EQ(run.takeQueries().size(), 0U);
    EXPECT_EQ(manager.getDataSources().size(), 4U);
    run.DataFile::run("update sales set id = 7 where id = 6");
    // This selection is not contained in id < 3, which forces a new reading. It needs three
    // queries, for the main report, Baker and Cole, and the changed id 7 appears in the main line
    // as well as in the subreport.
    require(run.report.select(u"{sales.id} > 4"));
    for (std::size_t queries : {3U, 0U}) {
        EXPECT_EQ(listWithSubreport(run), "5[2,5]7[1,7]");
        EXPECT_EQ(run.takeQueries().size(), queries);
    }
    run.check();
    EXPECT_EQ(manager.getDataSources().size(), 2U);

    run.report.definition.deleteObject(inner.object);
    EXPECT_EQ(run.list(), "5|7");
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
    // Owner 12 has the remainder 5, so its parts are 125, 129 and 120 in the order of reading. The
    // first case reads everything: one query for the main report and 50 for the owners. The
    // counter in the fifth case numbers the rows as they are read, so after sorting 129 shows 2
    // and 125 shows 1. The running sum in the sixth follows the printed order instead: 129, 254,
    // 374.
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
        // Sorting by the negative part in ascending order puts the largest part first.
        if (isSorted)
            inner.builder.definition.sorting.addRecordField(
                inner.builder.formula(u"order", u"-{parts.part}"), vxAscendingOrder);
        for (int number = 0; const Case& test : cases) {
            const char* const expected = isSorted ? test.sorted : test.inRecord12;
            SCOPED_TRACE(expected);
            // Fields of earlier cases remain in the subreport. Since the listing shows its last
            // field, each new formula becomes the one that is tested, and the rising number gives
            // it a name of its own.
            inner.builder.addField(
                inner.builder.details(), inner.builder.formula(KTString::fromInteger(++number), test.formula));
            const std::string list = listWithSubreport(run);
            // The bracket in front closes the entry of owner 11, so the search finds 12 as a whole
            // number. Adding 1 skips that bracket, and the text is cut behind the next closing
            // one.
            const std::size_t start = list.find("]12[") + 1;
            EXPECT_EQ(list.substr(start, list.find(']', start) - start + 1), expected);
            EXPECT_EQ(run.takeQueries().size(), test.queries);
            EXPECT_EQ(listWithSubreport(run), list);
            EXPECT_EQ(run.takeQueries().size(), 0U);
        }
    }
}

// All instances have the query and much of its surroundings in common. A change must reach each of them, whatever the
// values of their links are like.
TEST(Subreport, followsEachChangeBetweenTwoRuns)
{
    const DataFile data(
        "create table people (name varchar(20)); insert into people values ('a'), ('a long name'), "
        "(null), ('b');"
        "create table tags (name varchar(20), tag integer); insert into tags values ('a', 1), ('A', 2), "
        "('a long name', 3), (null, 4), ('a long name', 5), ('b', 6)");
    const DataFile other(
        "create table tags (name varchar(20), tag integer); insert into tags values ('a', 1), ('b', 2), "
        "('b', 3)");
    TestRun run(data, u"people");
    RDFieldDefinition& name = run.show(run.report.databaseField(u"people.name"));
    LinkedSubreport inner(run, run.report.details(), data, u"tags", u"tag", u"name", name);
    auto* wanted =
        require(inner.builder.fields().addOrUpdatePromptingVarField(u"wanted", {.valueType = RDValueType::number}));
    // With several values, "= {?wanted}" accepts a tag that equals one of them.
    wanted->setAllowMultipleValues(true);
    RDFormulaFieldDefinition& least = inner.builder.formula(u"least", u"2");
    auto want = [&](std::initializer_list<double> tags) {
        DSPromptingVarValue& value = run.getReference()
                                         .getParameters()
                                         .findDataSourceParameters(&inner.builder.document)
                                         ->getOrAddPromptingVarValue(*wanted);
        value.clearValues();
        // Numeric values are held times 100, so the tag 3 is passed as 300.
        for (const double tag : tags)
            value.addValue(toValueBytes(100 * tag));
    };
    auto select = [&](const char16_t* text) { require(inner.builder.select(text)); };

    // The steps build on each other: a selection, value or location stays in force until a later
    // step replaces it. After the move to the other table, for example, {2} is still wanted, so
    // only the tag 2 of 'b' remains. The null name lists nothing in any step, not even with "<>",
    // because a comparison with null is never true.
    const struct {
        std::function<void()> change;
        const char* list;
    } steps[] = {
        {[] {}, "a[1,2]a long name[3,5]null[]b[6]"},
        {[&] { inner.builder.definition.setCaseInsensitiveCompare(false); }, "a[1]a long name[3,5]null[]b[6]"},
        {[&] { inner.builder.definition.setCaseInsensitiveCompare(true); }, "a[1,2]a long name[3,5]null[]b[6]"},
        {[&] { select(u"{tags.name} = {?key} and {tags.tag} >= {@least}"); }, "a[2]a long name[3,5]null[]b[6]"},
        {[&] { inner.builder.definition.changeFormulaText(least, u"5", FLSyntax::vortane); },
            "a[]a long name[5]null[]b[6]"},
        {[&] {
             select(u"{tags.name} = {?key} and {tags.tag} = {?wanted}");
             want({1, 3});
         },
            "a[1]a long name[3]null[]b[]"},
        {[&] {
             want({2, 5, 6});
         },
            "a[2]a long name[5]null[]b[6]"},
        {[&] { want({2}); }, "a[2]a long name[]null[]b[]"},
        {[&] {
             require(DBDatabaseDefinition::of(inner.builder.definition)
                         .setTableLocationWithConnectionString(u"tags", u"tags", other.getConnectionText()));
         },
            "a[]a long name[]null[]b[2]"},
        {[&] { select(u"{tags.name} = {?key}"); }, "a[1]a long name[]null[]b[2,3]"},
        {[&] { select(u"{tags.name} <> {?key}"); }, "a[2,3]a long name[1,2,3]null[]b[1]"},
    };
    for (const auto& [change, list] : steps) {
        change();
        EXPECT_EQ(listWithSubreport(run), list);
        // Listing again without a change would reveal an instance that kept its old state or was
        // spoiled by being reused.
        EXPECT_EQ(listWithSubreport(run), list);
    }
}

TEST(Subreport, sharesVariablesWithTheMainReport)
{
    SalesRun run;
    require(run.report.select(u"{sales.id} <= 3"));
    run.show(u"WhilePrintingRecords; Shared NumberVar total := total + 100");
    LinkedSubreport inner(run, run.report.details(), run, u"sales", u"id", u"id", run.column(u"id"));
    // Added after the id, this is the last field of the subreport and therefore the one listed.
    inner.builder.addField(inner.builder.details(),
        inner.builder.formula(u"add", u"WhilePrintingRecords; Shared NumberVar total := total + {sales.id}"));
    // The variable passes back and forth: the main report adds 100, the subreport adds the id, and
    // the next record goes on from there, as in 101 + 100 = 201 and 201 + 2 = 203. The second run
    // has to start from zero again.
    EXPECT_EQ(listWithSubreport(run), "100[101]201[203]303[306]");
    EXPECT_EQ(listWithSubreport(run), "100[101]201[203]303[306]");
}

TEST(Subreport, hasOneDataSourceForEachSetOfSharedValues)
{
    SalesRun run;
    run.show(u"WhilePrintingRecords; Shared StringVar who := {sales.customer}");
    run.DataFile::run("create table marks (mark varchar(1)); insert into marks values ('!')");
    addUnlinkedSubreport(run, run, u"marks", u"Shared StringVar who; who[1] + {marks.mark}");
    // The subreport has no link, but its formula depends on the shared name, so each of the four
    // names needs an instance of its own. With the main report that makes five queries, and the
    // second records of Baker and Cole reuse theirs.
    for (std::size_t queries : {5U, 0U}) {
        EXPECT_EQ(listWithSubreport(run), "Cole[C!]Baker[B!]Dean[D!]Adams[A!]Baker[B!]Cole[C!]");
        EXPECT_EQ(run.takeQueries().size(), queries);
    }
}

} // namespace

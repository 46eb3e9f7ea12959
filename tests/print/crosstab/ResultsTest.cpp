/*
 * Runs cross-tabs over a table of five sales and compares the text of their grids with totals
 * worked out by hand. Each test gets a new table, report and file path from the fixture, adds a
 * cross-tab, then changes its groups, formulas or record selection and asks for the grid again.
 * Some tests save the report with its data and drop the table, so that the reopened report has
 * nothing but the file to read from. The amounts add up to 100, so a total is also its percentage.
 */
#include "messages/grids.h"
#include "print/crosstab/CrossTabRun.h"
#include "print/crosstab/DSCrossTabGridManager.h"
#include "reportdef/fieldmgr/totals/RDRunningTotalFieldDefinition.h"

#include <filesystem>

namespace {

class Results : public testing::Test {
protected:
    Results() { run.report.definition.options.useIndexForSpeed = false; }
    // Removing a file that doesn't exist isn't an error, so tests that save nothing need no
    // special case.
    ~Results() override { std::filesystem::remove(path.toUtf8()); }

    RDFieldDefinition& column(const KTString& name) { return run.report.databaseField(KTString(u"t.") + name); }
    // Sums the amounts, and stands in the report header unless a section is given.
    RDCrossTabObject& add(
        const std::vector<KTString>& rows, const std::vector<KTString>& columns, RDSection* section = nullptr)
    {
        return addCrossTab(run.report, section ? *section : run.report.reportHeader(), rows, columns, {u"t.amount"});
    }
    // The table may go only after the save, which still needs the records.
    void saveWithDataAndDropTable()
    {
        run.report.document.setSaveDataWithReport(true);
        require(run.report.document.saveAs(path));
        data.run("drop table t");
    }

    // Rome comes first and fourth, so grouping in original order must give it two groups. Region N
    // has 55 and S has 45; kind a has 15 and b has 85.
    DataFile data {"create table t (region text, city text, kind text, amount real, day date);"
                   "insert into t values ('S', 'Rome', 'a', 10, '2024-01-05'), ('N', 'Oslo', 'b', 50, '2024-02-01'),"
                   "('N', 'Bodo', 'a', 5, '2024-01-20'), ('S', 'Rome', 'b', 20, '2024-02-02'),"
                   "('S', 'Bari', 'b', 15, '2024-02-03')"};
    TestRun run {data, u"t"};
    // The process id keeps test processes that run at the same time from sharing a file.
    const KTString path = KTString::fromUtf8(testing::TempDir() + "results-" + std::to_string(getpid()) + ".rpt");
};

TEST_F(Results, haveTotalsAfterOrBeforeTheirGroups)
{
    RDCrossTabObject& crossTab = add({u"t.region", u"t.city"}, {u"t.kind"});
    EXPECT_EQ(dumpGrids(run, crossTab),
        "a b Total\nN/Bodo: 5 - 5\nN/Oslo: - 50 50\nN: 5 50 55\nS/Bari: - 15 15\nS/Rome: 10 20 30\nS: 10 35 45\n"
        "Total: 15 85 100");
    auto grid = require(run.start(run.check())->getCrossTabGrid(crossTab));
    // The grid isn't requested again: the one already computed must follow the new style.
    crossTab.style.totalsFirst = {true, true};
    EXPECT_EQ(grid->dump(),
        "Total a b\nTotal: 100 15 85\nN: 55 5 50\nN/Bodo: 5 5 -\nN/Oslo: 50 - 50\nS: 45 10 35\nS/Bari: 15 - 15\n"
        "S/Rome: 30 10 20");

    // With totals first, row 2 is N/Bodo and column 2 is b, which have no record in common. The
    // value of such a cell still reads as 0, though dump() writes "-".
    DSGridCell empty = grid->getCell(2, 2);
    EXPECT_EQ(*static_cast<const double*>(empty.getValue(0)), 0);
    DSGridRowColumnValues values(*grid, &empty.getRowNode(), &empty.getColumnNode());
    // Names are found in any case, and the region comes from the group around the city.
    for (auto [name, expected] : {std::pair(u"T.REGION", u"N"), {u"t.city", u"Bodo"}, {u"t.kind", u"b"}}) {
        const void* bytes = nullptr;
        require(values.findValue(name)->getValueBuffer(bytes));
        EXPECT_EQ(KTString(textOfValue(bytes)), expected);
    }
    // The parent is the row of region N, for which no single city is known.
    EXPECT_EQ(DSGridRowColumnValues(*grid, empty.getRowNode().parent, nullptr).findValue(u"t.city"), nullptr);
}

TEST_F(Results, followTheOptionsOfTheirGroupsWithoutAnotherQuery)
{
    RDCrossTabObject& crossTab = add({u"t.city"}, {});
    RDGroupOptions& options = *crossTab.getRowGroups()[0];
    // The first run must read the day as well, because the last case groups by it and no further
    // query is allowed.
    run.show(column(u"day"));
    run.list();
    run.takeQueries();

    auto specify = [&](RDValueRangeList::Others others) {
        options.setSortDirection(vxSpecifiedOrder);
        options.setValueRanges({{{u"Capitals", u"{t.city} in ['Rome', 'Oslo']"}}, others});
    };
    // Direction 1 puts the largest total first, and 0 the smallest.
    auto rank = [&](std::uint32_t direction, std::int16_t count, double percent, bool discards) {
        options.setSortKeys({{direction, 0}});
        options.setGroupSortLimits(count, discards, false);
        options.setTopPercent(percent);
    };
    using enum RDValueRangeList::Others;
    // The cases build on each other, so their order matters: the one with the formula "1" still
    // has the ascending order and the discarding of the case before it. That case keeps Bodo, Bari
    // and Rome because 5 + 15 + 30 reaches 50 percent of the total. Top N leaves the total at 100,
    // whereas records discarded by a specified order are missing from it, which gives 80.
    const std::pair<std::function<void()>, const char*> cases[] = {
        {[&] { options.setSortDirection(vxDescendingOrder); }, "Rome: 30\nOslo: 50\nBodo: 5\nBari: 15\nTotal: 100"},
        {[&] { options.setSortDirection(vxOriginalOrder); },
            "Rome: 10\nOslo: 50\nBodo: 5\nRome: 20\nBari: 15\nTotal: 100"},
        {[&] { specify(oneGroup); }, "Capitals: 80\nOthers: 20\nTotal: 100"},
        {[&] { specify(ownGroups); }, "Capitals: 80\nBari: 15\nBodo: 5\nTotal: 100"},
        {[&] { specify(discarded); }, "Capitals: 80\nTotal: 80"},
        {[&] { options.setSortDirection(vxAscendingOrder), rank(1, 2, 0, false); },
            "Oslo: 50\nRome: 30\nOthers: 20\nTotal: 100"},
        {[&] { rank(0, 0, 50, true); }, "Bodo: 5\nBari: 15\nRome: 30\nTotal: 100"},
        {[&] { options.setNFormula(&run.report.formula(u"n", u"1"), 0); }, "Bodo: 5\nTotal: 100"},
        {[&] {
             // Lifts the limits of the earlier cases before grouping by month: 10 + 5 in January,
             // 50 + 20 + 15 in February.
             options.setNFormula(nullptr, 0);
             rank(0, 0, 0, true);
             options.setConditionField(&column(u"day"));
             options.setCondition(4);
             options.groupNameMode = 1;
             options.setGroupNameFormula(&run.report.formula(u"month", u"MonthName(Month({t.day}))"));
         },
            "January: 15\nFebruary: 85\nTotal: 100"},
    };
    for (const auto& [change, expected] : cases) {
        change();
        EXPECT_EQ(dumpGrids(run, crossTab), std::string("Total\n") + expected);
    }
    EXPECT_TRUE(run.takeQueries().empty());
}

// The sums are negative but their shares aren't: -50 of -100 is 50 percent. In descending order
// Oslo therefore comes first, while by its sum it would be last.
TEST_F(Results, areSortedByTheSharesOfALossThatTheyShow)
{
    data.run("update t set amount = -amount");
    RDCrossTabObject& crossTab = add({u"t.city"}, {});
    castTo<RDSummaryFieldDefinition>(crossTab.getSummarizedField(0))->setCrossTabAxis(1);
    crossTab.getRowGroups()[0]->setSortKeys({{1, 0}});
    EXPECT_EQ(dumpGrids(run, crossTab), "Total\nOslo: 50\nRome: 30\nBari: 15\nBodo: 5\nTotal: 100");
}

// In table order the kinds are a, b, a, b, b, which makes four columns. The 20 and 15 of region S
// belong to the last run of b, yet their 35 stands under the first b, while the total row has it
// under the last. A column therefore needn't add up to its total here.
TEST_F(Results, putAValueUnderTheFirstOfRepeatedColumns)
{
    RDCrossTabObject& crossTab = add({u"t.region"}, {u"t.kind"});
    crossTab.getColumnGroups()[0]->setSortDirection(vxOriginalOrder);
    EXPECT_EQ(dumpGrids(run, crossTab), "a b a b Total\nN: - 50 5 - 55\nS: 10 35 - - 45\nTotal: 10 50 5 35 100");
}

TEST_F(Results, divideBooleansByTheirCondition)
{
    RDCrossTabObject& crossTab = add({}, {});
    RDGroupOptions& options = addGroup(crossTab, RDGridAxis::rows, run.report.formula(u"b", u"{t.kind} = 'b'")).options;
    using enum DSBooleanCondition;
    // A condition decides where a new group begins. For toYes that is each change from no to yes:
    // 10, then 50 + 5, then 20 + 15. For everyYes it is after each yes: 10 + 50, then 5 + 20, then
    // 15. With anyChange, equal values share a group: 10 + 5 and 50 + 20 + 15.
    const std::pair<DSBooleanCondition, const char*> cases[] = {// The records are no 10, yes 50, no 5, yes 20, yes 15.
        {anyChange, "15 85"}, {toYes, "10 55 35"}, {toNo, "60 40"}, {everyYes, "60 25 15"}, {everyNo, "10 55 35"},
        {nextIsYes, "10 55 20 15"}, {nextIsNo, "60 40"}};
    for (const auto& [condition, expected] : cases) {
        options.setCondition(static_cast<std::uint32_t>(condition));
        auto grid = require(run.start(run.check())->getCrossTabGrid(crossTab));
        std::ostringstream sums;
        // The last row is the total and is left out.
        for (std::size_t row = 0; row + 1 < grid->getNRows(); ++row)
            sums << (row > 0 ? " " : "") << *grid->getCell(row, 0).getNumericValue(0) / 100;
        EXPECT_EQ(sums.str(), expected) << static_cast<int>(condition);
    }
}

TEST_F(Results, areKeptUntilTheirValuesChange)
{
    RDCrossTabObject& crossTab = addCrossTab(run.report, run.report.reportFooter(), {u"t.region"});
    // Without a summarized field there is no grid, which isn't an error.
    EXPECT_EQ(require(run.start(run.check())->getCrossTabGrid(crossTab)), nullptr);
    RDFormulaFieldDefinition& formula = run.report.formula(u"f", u"{t.amount} * 2");
    addSummary(crossTab, formula);
    auto grid = require(run.start(run.check())->getCrossTabGrid(crossTab));
    // An unchanged report must return the very same grid, not an equal one.
    EXPECT_EQ(require(run.start(run.check())->getCrossTabGrid(crossTab)), grid);

    run.report.definition.changeFormulaText(formula, u"{t.amount} * 3", FLSyntax::vortane);
    EXPECT_EQ(dumpGrids(run, crossTab), "Total\nN: 165\nS: 135\nTotal: 300");
    require(crossTab.getDefinition().pivot());
    EXPECT_EQ(dumpGrids(run, crossTab), "N S Total\nTotal: 165 135 300");
    require(run.report.select(u"{t.amount} > 100"));
    // No amount exceeds 100, and a grid without records still has its total row.
    EXPECT_EQ(require(run.start(run.check())->getCrossTabGrid(crossTab))->dump(), "Total\nTotal: -");

    // The context and the returned pointer are gone after this statement, so the grid lives on
    // only where it is kept for the cross-tab. Deleting the cross-tab must release it.
    std::weak_ptr<const DSCrossTabGrid> kept = require(run.start(run.check())->getCrossTabGrid(crossTab));
    run.report.definition.deleteObject(crossTab);
    EXPECT_TRUE(kept.expired());
}

TEST_F(Results, ofAGroupIncludeWhatTopNDoesNotShow)
{
    RDAreaPair& region = run.report.addGroup(column(u"region"));
    RDCrossTabObject& crossTab = add({u"t.city"}, {}, &run.report.header(region));
    const char expected[] = "Total\nBodo: 5\nOslo: 50\nTotal: 55\n\nTotal\nBari: 15\nRome: 30\nTotal: 45";
    EXPECT_EQ(dumpGrids(run, crossTab), expected);

    RDAreaPair& city = run.report.addGroup(column(u"city"));
    run.report.definition.sorting.addGroupField(run.report.summary(column(u"amount"), &city), vxDescendingOrder);
    // The report now shows only the largest city of each region, Oslo and Rome. The cross-tab must
    // still include Bodo and Bari.
    city.getGroupOptions()->setGroupSortLimits(1, true, false);
    EXPECT_EQ(dumpGrids(run, crossTab), expected);
    saveWithDataAndDropTable();

    TestRun opened(path);
    EXPECT_EQ(dumpGrids(opened, getFirstCrossTab(opened)), expected);
    EXPECT_FALSE(opened.check().getReader().getLatestChanges()[DSChange::crossTabGrouping]);
}

TEST_F(Results, ofPrintTimeValuesAreComputedAndSaved)
{
    RDAreaPair& region = run.report.addGroup(column(u"region"));
    RDCrossTabObject& crossTab = addCrossTab(run.report, run.report.footer(region));
    // An amount is large if it exceeds a third of its region's sum. In N, with 55, that is just
    // the 50; in S, with 45, just the 20, as 15 * 3 equals 45 and isn't greater.
    addGroup(crossTab, RDGridAxis::rows,
        run.report.formula(u"size", u"if {t.amount} * 3 > Sum({t.amount}, {t.region}) then 'large' else 'small'"));
    addSummary(crossTab, run.report.formula(u"count", u"WhilePrintingRecords; NumberVar n := n + 1"),
        RDSummaryOperation::maximum);
    addSummary(crossTab,
        run.report.fields().getOrCreateRunningTotalField(u"total", {.summary = {.field = &column(u"amount")}}));
    addSummary(crossTab, column(u"city"), RDSummaryOperation::minimum);
    const char expected[] = "Total\nlarge: 1,50,Oslo\nsmall: 2,55,Bodo\nTotal: 2,105,Bodo\n\n"
                            "Total\nlarge: 2,30,Rome\nsmall: 3,45,Bari\nTotal: 3,75,Bari";
    ASSERT_EQ(dumpGrids(run, crossTab), expected);
    EXPECT_FALSE(crossTab.canComputeWhileReading());
    saveWithDataAndDropTable();

    TestRun opened(path);
    DSCrossTabGridManager& grids = opened.getManager().getCrossTabGridManager();
    const DSDataSourceBase* owners[] = {&opened.check()};
    // Nothing has asked for a grid since the report was opened, so this one comes from the file.
    // Finding the same pointer after the dump shows that it wasn't computed again.
    DSCrossTabGridManager::Grid loaded = grids.findGrid({owners[0], &getFirstCrossTab(opened), 1});
    ASSERT_NE(loaded, nullptr);
    EXPECT_EQ(dumpGrids(opened, getFirstCrossTab(opened)), expected);
    EXPECT_EQ(grids.findGrid({owners[0], &getFirstCrossTab(opened), 1}), loaded);

    loadDamaged(opened.report, require(grids.writeGrids(opened.report, owners)), [&](KTRecordArchive& archive) {
        std::vector<std::byte> content(archive.getNBytesLeftInRecord());
        require(archive.loadBlock(content.data(), content.size()));
        // A separate manager keeps the damaged grids away from the loaded ones. The result is
        // ignored because damaged content may be refused; if a grid does come out, dumping it must
        // still work.
        DSCrossTabGridManager others;
        (void)others.readGrids(content, opened.report, owners);
        if (auto grid = others.findGrid({owners[0], &getFirstCrossTab(opened), 0}))
            grid->dump();
    });
}

// The query adds the amounts 1 to 65535, which include the five already there. With the total that
// makes 65536 rows, one too many. Selecting amounts above 1 removes one group and leaves exactly
// 65535.
TEST_F(Results, haveAtMost65535Rows)
{
    data.run("with recursive n (i) as (select 1 union all select i + 1 from n where i < 65535) "
             "insert into t select 'x', 'x', 'x', i, null from n");
    RDCrossTabObject& crossTab = add({u"t.amount"}, {});
    EXPECT_EQ(run.start(run.check())->getCrossTabGrid(crossTab).code(), codes::gridTooLarge);
    require(run.report.select(u"{t.amount} > 1"));
    EXPECT_EQ(require(run.start(run.check())->getCrossTabGrid(crossTab))->getNRows(), 65535U);
}

} // namespace

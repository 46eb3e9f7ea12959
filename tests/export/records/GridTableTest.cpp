/*
 * Builds a small cross-tab over an in-memory table and checks the grid record that the export
 * makes of it. The fixture owns the data, the report and the table; a test first changes the
 * cross-tab's options and then calls makeTable, which reads the data with those options.
 */
#include "export/records/ExportGridTable.h"
#include "messages/grids.h"
#include "print/TestRun.h"
#include "print/datasource/context/DSDataContext.h"
#include "reportdef/TestCrossTab.h"

namespace {

class GridTable : public testing::Test {
protected:
    KTResult<const QPFGridTableRecord*> makeTable()
    {
        const KTRef<DSDataContext> context = DSDataContext::create(run.check());
        require(context->moveTo({}));
        // The table is kept in the fixture, so that what the record refers to doesn't end with
        // this function.
        return table.emplace(require(PFGridView::fetch(crossTab, *context)), ExportGridTable::SummaryLabels::included)
            .makeTableRecord(*context);
    }

    // The order of the members matters: the run uses the data, and the cross-tab is part of the
    // run's report.
    DataFile data {"create table t (a varchar(9), b int, c varchar(9), n int);"
                   "insert into t values ('p', 1, 'x', 5), ('p', 2, 'y', 0), ('q', 3, 'x', 7)"};
    TestRun run {data, u"t"};
    RDCrossTabObject& crossTab =
        addCrossTab(run.report, run.report.reportHeader(), {u"t.a", u"t.b"}, {u"t.c"}, {u"t.n"});
    std::optional<ExportGridTable> table;
};

TEST_F(GridTable, keepsHiddenRowsAndColumnsWithTheirReasons)
{
    crossTab.style.suppressEmpty = {true, true};
    crossTab.style.suppressColumnGrandTotals = true;
    crossTab.getDefinition().getGroup(RDGridAxis::rows, 1).options.suppressSubtotal = true;
    const QPFGridTableRecord& record = *require(makeTable());
    std::string rows;
    for (const QPFGridRowRecord* row : record.rows)
        rows += std::to_string(row->level) + ":" + std::to_string(static_cast<int>(row->hideReason)) + " ";
    // Each entry is level:reason. In order: the heading, p 1, p 2 (empty, as its sum is 0), the
    // total of p, q 3, the total of q, the grand total. Four reasons aren't 0, hence four hidden
    // rows.
    EXPECT_EQ(rows, "1:0 2:0 2:2 1:1 2:0 1:1 0:3 ");
    EXPECT_EQ(record.hiddenRowCount, 4);
    ASSERT_EQ(record.columnCount, 5);
    for (const QPFGridRowRecord* row : record.rows)
        EXPECT_EQ(row->cells.elements[3]->hideReason, QPFGridHideReason::empty);
}

TEST_F(GridTable, aGroupsNameIsInItsTotalRowAndCoversItsRows)
{
    crossTab.getDefinition().getGroup(RDGridAxis::rows, 1).backgroundColour = 9;
    const QPFGridTableRecord& record = *require(makeTable());
    auto cell = [&](int row, int column) -> auto& { return *record.rows.elements[row]->cells.elements[column]; };
    EXPECT_EQ(cell(1, 0).object, nullptr);
    EXPECT_EQ(textOfValue(cell(3, 0).content), u"p");
    EXPECT_EQ(cell(3, 0).top, cell(1, 2).top);
    EXPECT_EQ(cell(3, 0).top + cell(3, 0).height, cell(3, 2).top + cell(3, 2).height);
    EXPECT_EQ(cell(0, 3).left, cell(1, 3).left);
    EXPECT_EQ(cell(3, 2).object->border->backgroundColour, 9u);
    EXPECT_EQ(cell(1, 2).object->border->backgroundColour, RDGridGroup::noColour);
}

TEST_F(GridTable, isRefusedWhenItsHeadingsMakeOneRowTooMany)
{
    // Makes 65533 inner groups under one outer group. With the total of p, the grand total and the
    // heading row that is 65536 rows, one more than 16 bits can count.
    data.run("delete from t; with recursive i(n) as (select 1 union all select n + 1 from i where n < 65533)"
             "insert into t select 'p', n, 'x', 1 from i");
    EXPECT_EQ(makeTable().code(), codes::gridTooLarge);
}

} // namespace

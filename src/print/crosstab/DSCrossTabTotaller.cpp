/*
 * Turns records into a finished grid. Each accepted record goes into the cell of its innermost row
 * and column. buildGrid then merges these cells into totals, sorts and cuts the row groups by
 * them, and writes out columns and rows, working out percentages on the way. Records have to be
 * added before buildGrid, which works only once, since it renumbers the groups and gives up the
 * cells. Totals and selection share m_sum, and each sum must be ended with take before another
 * begins.
 */
#include "print/crosstab/DSCrossTabTotaller.h"

#include "print/crosstab/DSCrossTabGrid.h"
#include "print/status/DSStatusSink.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"
#include "reportdef/grid/RDCrossTabObject.h"

// m_places leads from a column to its cell in m_cells. The first values of a column are copied and
// later ones merged into that copy. The column must be below the count given to setColumnCount.
void DSCrossTabCellSum::add(std::uint16_t column, const DSSummaryValueArray& values)
{
    if (m_places[column] != none)
        return m_cells[m_places[column]].values.mergeAll(values);
    m_places[column] = static_cast<std::uint16_t>(m_cells.size());
    m_cells.push_back({column, values});
}

void DSCrossTabCellSum::add(std::span<const DSCrossTabCell> cells)
{
    for (const DSCrossTabCell& cell : cells)
        add(cell.column, cell.values);
}

std::vector<DSCrossTabCell> DSCrossTabCellSum::take()
{
    // Only the places in use are reset, which keeps the cost down to the number of cells, however
    // many columns there are.
    for (const DSCrossTabCell& cell : m_cells)
        m_places[cell.column] = none;
    // Others depend on this order: turnIntoPercentage searches cells by column, and the selection
    // takes the last cell for the row's total.
    std::ranges::sort(m_cells, {}, &DSCrossTabCell::column);
    return std::exchange(m_cells, {});
}

// --- Records

DSCrossTabTotaller::DSCrossTabTotaller(const RDCrossTabObject& crossTab, KTCase letterCase)
    : m_crossTab(crossTab)
    , m_rows(RDGridAxis::rows, crossTab.getRowGroups(), letterCase)
    , m_columns(RDGridAxis::columns, crossTab.getColumnGroups(), letterCase)
{
}

KTResult<std::unique_ptr<DSCrossTabTotaller>> DSCrossTabTotaller::create(
    const RDCrossTabObject& crossTab, KTCase letterCase)
{
    constexpr std::int32_t ofColumnTotals = 1;
    std::unique_ptr<DSCrossTabTotaller> totaller(new DSCrossTabTotaller(crossTab, letterCase));
    for (std::size_t i = 0; i < crossTab.getNSummarizedFields(); ++i) {
        // Every field gets an entry, even one without a summary, so that m_fields has the same
        // indexes as the cross-tab. m_summaries has only the real ones, hence the separate index.
        Summary& summary = totaller->m_fields.emplace_back();
        auto* field = castTo<RDSummaryFieldDefinition>(crossTab.getSummarizedField(i));
        if (!field || field->getOperation() == RDSummaryOperation::placeholder)
            continue;
        summary.index = totaller->m_summaries.size();
        TRY(totaller->m_summaries.add(DSSummaryInfo(*field, letterCase)));
        // A percentage of a column total compares a cell with an outer row in the same column, so
        // its whole lies on the rows axis. Values that aren't numeric are left as they are.
        if (field->getCrossTabAxis() != 0 && isNumericType(field->getValueType()))
            summary.percentageAxis =
                field->getCrossTabAxis() == ofColumnTotals ? RDGridAxis::rows : RDGridAxis::columns;
        summary.percentageLevel = field->getPercentageLevel();
    }
    return totaller;
}

KTCode DSCrossTabTotaller::addRecord(const DSCrossTabRecord& record)
{
    // Both axes are asked before either adds a group, so that a record refused by the columns
    // leaves no empty row behind.
    if (!TRY(m_rows.accepts(record)) || !TRY(m_columns.accepts(record)))
        return success;
    DSCrossTabGroup& row = *TRY(m_rows.findOrAddGroup(record));
    const std::uint16_t column = TRY(m_columns.findOrAddGroup(record))->node.index;
    // The key has the row in the upper 16 bits and the column in the lower: row 3 and column 5
    // give 196613. The place offered is the end of the row's cells, and it is used only if the
    // pair is new.
    auto [place, isNew] = m_cellPlaces.try_emplace(
        std::uint32_t {row.node.index} << 16 | column, static_cast<std::uint16_t>(row.cells.size()));
    if (isNew)
        row.cells.push_back({column, DSSummaryValueArray(m_summaries)});

    DSSummaryValueArray& values = row.cells[place->second].values;
    for (std::size_t i = 0; i < m_summaries.size(); ++i) {
        const DSSummaryInfo& info = m_summaries[i];
        const void* value = TRY(record.getValue(info.summarizedField));
        TRY(values.accumulate(i, value, info.secondField ? TRY(record.getValue(info.secondField)) : nullptr));
    }
    return success;
}

// --- Totals

void DSCrossTabTotaller::addWithColumnTotals(const DSCrossTabCell& cell)
{
    // A cell counts for its own column and each column around it, out to the grand total. This
    // needs display indexes, so it can't be used before computeTotals has converted the cell.
    for (const DSCrossTabGroup* column = m_orderedColumns[cell.column]; column; column = column->parent)
        m_sum.add(column->node.index, cell.values);
}

// Columns in the order of arrival may repeat a value. A row takes the first such column that lies beyond its last one.
void DSCrossTabTotaller::alignRepeatedColumns(std::span<DSCrossTabGroup* const> rows)
{
    std::map<std::vector<std::string_view>, std::vector<std::uint16_t>> columnsByPath;
    // By display index, the columns with the same path of keys. The pointers stay good while the
    // map grows, because a std::map does not move its elements.
    std::vector<const std::vector<std::uint16_t>*> equalColumns;
    for (const DSCrossTabGroup* column : m_orderedColumns) {
        std::vector<std::string_view> path;
        for (const DSCrossTabGroup* group = column; group; group = group->parent)
            path.push_back(group->key);
        std::vector<std::uint16_t>& equal = columnsByPath[path];
        equal.push_back(column->node.index);
        equalColumns.push_back(&equal);
    }
    for (DSCrossTabGroup* row : rows) {
        std::ranges::sort(row->cells, {}, &DSCrossTabCell::column);
        std::uint16_t last = 0;
        for (DSCrossTabCell& cell : row->cells)
            last = cell.column = *std::ranges::lower_bound(*equalColumns[cell.column], last);
    }
}

void DSCrossTabTotaller::computeTotals()
{
    // The places go by the numbers that the groups had when they were created, which lose their
    // meaning below. No record can be added from here on.
    m_cellPlaces = {};
    // This list has to be fetched before putInOrder renumbers the groups. Cells still hold numbers
    // of creation, and the loop below uses the list to find each group's new index.
    const std::vector<DSCrossTabGroup*> columnsByCreation = m_columns.getGroups();
    m_orderedColumns = m_columns.putInOrder();
    m_sum.setColumnCount(m_orderedColumns.size());
    const std::vector<DSCrossTabGroup*> rows = m_rows.putInOrder();
    for (DSCrossTabGroup* row : rows) {
        for (DSCrossTabCell& cell : row->cells) {
            cell.column = columnsByCreation[cell.column]->node.index;
            addWithColumnTotals(cell);
        }
    }
    std::vector<DSCrossTabCell> grandTotals = m_sum.take();
    if (m_columns.hasRepeatedGroups())
        alignRepeatedColumns(rows);

    // Relies on inner rows coming before the rows around them, so that the cells of children are
    // complete when they are added up. The last row is the grand total, which has been summed
    // already.
    for (DSCrossTabGroup* row : std::span(rows).first(rows.size() - 1)) {
        for (const DSCrossTabCell& cell : row->cells)
            addWithColumnTotals(cell);
        // The cells of a child already include its column totals. Passing them through
        // addWithColumnTotals would count them again.
        for (const DSCrossTabGroup* child : row->children)
            m_sum.add(child->cells);
        row->cells = m_sum.take();
    }
    m_rows.getRoot().cells = std::move(grandTotals);
}

// --- The grid

// `path` holds the row and the rows around it, from the grand total inwards.
void DSCrossTabTotaller::turnIntoPercentage(
    DSSummaryValue& value, std::size_t field, std::uint16_t columnIndex, std::span<const FinishedRow> path) const
{
    // Percentages are held in hundredths like other numbers: 30 out of 120 becomes 2500, which is
    // 25 percent.
    constexpr double hundredPercent = 10000;
    const Summary& summary = m_fields[field];
    const FinishedRow* row = &path.back();
    const DSCrossTabGroup* column = m_orderedColumns[columnIndex];
    const bool isOnRows = summary.percentageAxis == RDGridAxis::rows;
    // A row or column further out than the percentage level has no whole around it, so it counts
    // as its own.
    if ((isOnRows ? row->group : column)->node.level < summary.percentageLevel) {
        value.number = hundredPercent;
        return;
    }
    // The path starts with the grand total at level 0 and gains one row for each level, so a level
    // serves as an index.
    if (isOnRows)
        row = &path[summary.percentageLevel];
    while (!isOnRows && column->node.level > summary.percentageLevel)
        column = column->parent;

    const std::vector<DSCrossTabCell>& cells = row->group->cells;
    auto cell = std::ranges::lower_bound(cells, column->node.index, {}, &DSCrossTabCell::column);
    double whole = 0;
    // The whole is read from the stored values, which stay unconverted. A missing cell leaves it
    // at 0, and the result is then 0 without a division.
    if (cell != cells.end() && cell->column == column->node.index)
        whole = row->values[static_cast<std::size_t>(cell - cells.begin()) * m_fields.size() + field].number;
    value.number = whole != 0 ? value.number / whole * hundredPercent : 0;
}

void DSCrossTabTotaller::fillRows(DSCrossTabGrid& grid, DSCrossTabGroup& row, std::vector<FinishedRow>& path) const
{
    const std::size_t fieldCount = m_fields.size();
    // The values lie cell by cell, with all fields of a cell together. With three fields, value 7
    // belongs to cell 2 and field 1. A field without a summary keeps its initial value.
    std::vector<DSSummaryValue> values(row.cells.size() * fieldCount);
    for (std::size_t i = 0; i < values.size(); ++i) {
        if (std::optional<std::size_t> index = m_fields[i % fieldCount].index)
            row.cells[i / fieldCount].values.getResult(*index, values[i]);
    }
    // The row joins the path before its children are written, since they may need it as their
    // whole. The children can make the vector reallocate, so the row is reached through
    // path.back() afterwards and not by a kept reference.
    path.push_back({&row, std::move(values)});
    for (DSCrossTabGroup* child : row.children)
        fillRows(grid, *child, path);

    grid.appendNode(row.node);
    DSSummaryValue value;
    RDValueBytes bytes;
    for (std::size_t i = 0; i < row.cells.size(); ++i) {
        grid.appendCell(row.cells[i].column);
        for (std::size_t field = 0; field < fieldCount; ++field) {
            // This has to be a copy. The value in the path must remain a plain total, because it
            // may be the whole for the next percentages.
            value = path.back().values[i * fieldCount + field];
            if (m_fields[field].percentageAxis)
                turnIntoPercentage(value, field, row.cells[i].column, path);
            grid.appendValue(value.toBytes(grid.getValueTypes()[field], bytes));
        }
    }
    path.pop_back();
    // The cells can go only now that all inner rows are done, as these search them for their
    // whole. Assigning a new vector gives the memory back, which clear() would not do.
    row.cells = std::vector<DSCrossTabCell>();
}

std::unique_ptr<DSCrossTabGrid> DSCrossTabTotaller::buildGrid(DSStatusSink* sink)
{
    auto show = [&](void (DSStatusSink::*step)()) {
        if (sink)
            (sink->*step)();
    };
    show(&DSStatusSink::showCrossTabSummaries);
    computeTotals();
    show(&DSStatusSink::showBuildingCrossTab);
    // The selection needs the totals to sort by, and it has to be done before filling, because
    // rows are appended in the order of the children it leaves.
    applyGroupSelection(m_rows.getRoot());

    show(&DSStatusSink::showFillingCrossTab);
    auto grid = std::make_unique<DSCrossTabGrid>(m_crossTab);
    for (const DSCrossTabGroup* column : m_orderedColumns)
        grid->appendNode(column->node);
    std::vector<FinishedRow> path;
    fillRows(*grid, m_rows.getRoot(), path);
    show(&DSStatusSink::showAdjustingCrossTab);
    // Comes last, after all nodes of both axes have been appended.
    grid->buildTrees();
    return grid;
}

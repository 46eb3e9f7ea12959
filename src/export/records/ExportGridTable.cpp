/*
 * Turns a grid that has been calculated into a table of row and cell records. The constructor lays
 * out the rows and columns as strips, and the later steps read these: makeTableRecord makes the
 * heading rows, a row of summary labels if wanted, and a data row for each row strip, and each of
 * these walks the column strips to fill its slots. The address of a cell's content also serves as
 * a key, by which findGroups gets back to the nodes of the cell, so it finds nothing before the
 * table is made.
 */
#include "export/records/ExportGridTable.h"

#include "ktlib/base/KTError.h"
#include "messages/grids.h"
#include "messages/ktlib.h"
#include "print/datasource/context/DSDataContext.h"
#include "print/format/grids/PFGridPiece.h"
#include "reportdef/grid/RDGridObject.h"
#include "reportdef/olapgrid/RDOlapGridObject.h"

using HideReason = QPFGridHideReason;

static HideReason toHideReason(PFGridView::Hiding hiding)
{
    switch (hiding) {
    case PFGridView::Hiding::subtotal:
        return HideReason::subtotal;
    case PFGridView::Hiding::empty:
        return HideReason::empty;
    case PFGridView::Hiding::grandTotal:
        return HideReason::grandTotal;
    case PFGridView::Hiding::none:
        break;
    }
    return HideReason::none;
}

// Rows and cells both have these two members. Setting them together keeps isHidden in step with
// the reason.
template <typename Record>
static void setHidden(Record& record, HideReason reason)
{
    record.isHidden = reason != HideReason::none;
    record.hideReason = reason;
}

// Returns the object's rectangle, moved and sized along the axis.
TwipRect ExportGridTable::placeAlong(
    RDGridAxis axis, const RDReportObject& object, RDGridLength start, RDGridLength end)
{
    // The object keeps its place and size across the axis, while start and end replace those along
    // it. For a column, start and end become left and right, and the object's own top and height
    // stay.
    const RDGridLength side = across(axis, object.getPosition());
    const RDGridLength extent = across(axis, TwipSize {object.getWidth(), object.getHeight()});
    return makeGridRect(axis, {toTwips(start), toTwips(end)}, {toTwips(side), toTwips(side + extent)});
}

// The members build on each other in the order in which the class declares them, so that order
// must stay. The view is kept because m_grid refers to what it returned. The summary count is the
// smaller of two numbers, so that an index below it fits both: with 3 designed summaries and 2
// value types it is 2.
ExportGridTable::ExportGridTable(std::shared_ptr<const PFGridView> view, SummaryLabels labels)
    : m_view(std::move(view))
    , m_grid(m_view->getGrid())
    , m_info(m_grid.getGridObject())
    , m_summaryCount(std::min(m_info.object.getDefinition().getNSummarizedFields(), m_grid.getValueTypes().size()))
    , m_isOlap(isA<RDOlapGridObject>(m_info.object))
{
    for (const RDGridAxis axis : bothAxes) {
        m_hasLabels[axis] = labels == SummaryLabels::included && m_info.object.getDefinition().hasSummaryLabels(axis);
        placeStrips(axis);
    }
}

// Puts the strips of one axis end to end. The first starts at the designed position of its group,
// and each later one where the previous ended: from position 100, lengths 50 and 30 give 100 to
// 150 and 150 to 180.
void ExportGridTable::placeStrips(RDGridAxis axis)
{
    // The spans start inside out, so that the first strip of a group replaces both values.
    m_spans[axis].assign(m_grid.getNNodes(axis), {INT64_MAX, INT64_MIN});
    for (std::size_t position = 0; position < m_grid.getNNodes(axis); ++position) {
        const DSGridHeaderNode& node = m_grid.getNode(axis, position);
        // A suppressed node gets no strip and takes no room. A node that the view hides does get
        // one, with the reason, and is described like the others.
        if (node.isSuppressed)
            continue;
        const PFGridInfo::Level& level = m_info.axes[axis].levels[node.level];
        const RDGridLength start =
            !m_strips[axis].empty() ? m_strips[axis].back().end : along(axis, level.group->position);
        m_strips[axis].push_back(
            {&node, start, start + level.length, m_isOlap ? HideReason::none : toHideReason(m_view->getHiding(node))});
        // The strip widens the span of its own group and of all groups around it. Strips come in
        // ascending order, so the newest end can replace the old one. Strips 100 to 150 and 150 to
        // 180 give their common group 100 to 180.
        for (const DSGridHeaderNode* group = &node; group; group = group->parent) {
            auto& span = m_spans[axis][group->index];
            span = {std::min(span.first, start), start + level.length};
        }
    }
}

// Looks up the address and not the text or value, so the caller must pass the very pointer that
// the cell record holds. A heading has just the node of its own axis entered.
std::optional<DSGridRowColumnValues> ExportGridTable::findGroups(const void* content) const
{
    auto found = m_nodesByContent.find(content);
    if (found == m_nodesByContent.end())
        return std::nullopt;
    return DSGridRowColumnValues(m_grid, found->second.rows, found->second.columns);
}

// --- Rows

KTResult<const QPFGridTableRecord*> ExportGridTable::makeTableRecord(DSDataContext& context)
{
    constexpr std::size_t mostCells = 20'000'000; // They are described all at once.
    const std::size_t headingRows = getHeadingCount(RDGridAxis::columns);
    const std::size_t rowCount = headingRows + m_hasLabels.columns + m_strips.rows.size();
    // This is checked before records are made, as the column count is stored in 16 bits. The
    // product has a limit of its own: 60,000 rows with 400 columns are 24,000,000 cells and are
    // refused, although each number fits.
    if (rowCount > UINT16_MAX || getColumnCount() > UINT16_MAX || rowCount * getColumnCount() > mostCells)
        return KTRStoreError(codes::gridTooLarge);

    auto& table = m_arena.make<QPFGridTableRecord>();
    std::vector<const QPFGridRowRecord*> rows;
    for (std::size_t index = 0; index < headingRows; ++index)
        rows.push_back(makeHeadingRow(index));
    if (m_hasLabels.columns)
        rows.push_back(makeLabelRow());
    for (const Strip& row : m_strips.rows) {
        if (context.checkCancel())
            return KTRStoreError(codes::userCancelled);
        // Hidden rows stay in the table and are also counted, so a plug-in can tell how many there
        // are.
        rows.push_back(makeDataRow(row));
        table.hiddenRowCount += row.hideReason != HideReason::none;
    }
    table.rows = m_arena.makeList(rows, std::identity());
    table.columnCount = static_cast<std::uint16_t>(getColumnCount());
    table.suppressesRowGrandTotals = m_info.object.style.suppressRowGrandTotals;
    table.suppressesColumnGrandTotals = m_info.object.style.suppressColumnGrandTotals;
    // This must follow the rows, because addValues collects the cells in m_olapValues while the
    // rows are made.
    if (m_isOlap)
        TRY(completeOlapTable(table, context));
    return &table;
}

// The row points at the slots and doesn't copy them, so they must come from the arena, as they do
// in the three callers.
QPFGridRowRecord& ExportGridTable::makeRow(Slots slots, RDGridLength height, std::size_t level, HideReason reason)
{
    auto& row = m_arena.make<QPFGridRowRecord>();
    row.height = static_cast<std::uint16_t>(height);
    row.cells = {static_cast<std::uint32_t>(slots.size()), slots.data()};
    row.level = static_cast<std::uint16_t>(level);
    setHidden(row, reason);
    return row;
}

const QPFGridRowRecord* ExportGridTable::makeHeadingRow(std::size_t index)
{
    const Slots slots = m_arena.makeArray<const Cell*>(getColumnCount());
    // Above the row headings, a level whose label is suppressed gets a hidden cell. The other
    // slots there stay without a cell. A heading row has one slot for each table column, while
    // label and data rows have one for each summary in each column.
    for (std::size_t level = 1; level <= getGroupCount(RDGridAxis::rows); ++level) {
        if (getGroup(RDGridAxis::rows, level).suppressesLabel()) {
            Cell& corner = m_arena.make<Cell>();
            setHidden(corner, HideReason::label);
            slots[level - 1] = &corner;
        }
    }
    std::size_t slot = getFirstDataColumn();
    for (const Strip& column : m_strips.columns) {
        Cell& heading = makeHeading(column, index);
        heading.columnLevel = column.node->level;
        setHidden(heading, column.hideReason);
        slots[slot++] = &heading;
    }
    // A cross-tab without column groups still has one heading row. For it the level becomes 0,
    // which getGroup maps to the grand total, and the height is then that of the total's label.
    const RDGridGroup& group = getGroup(RDGridAxis::columns, std::min(index + 1, getGroupCount(RDGridAxis::columns)));
    const bool isGroup = group.getIndex() >= m_firstGroup;
    return &makeRow(slots, isGroup ? group.getHeaderFieldExtent() : group.getTotalLabelExtent(), index + 1,
        isGroup && group.suppressesLabel() ? HideReason::label : HideReason::none);
}

const QPFGridRowRecord* ExportGridTable::makeLabelRow()
{
    // Each table column has m_summaryCount slots in succession. With 2 summaries, column 3 has
    // slots 6 and 7, and subspan hands on the rest of the row from slot 6.
    const Slots slots = m_arena.makeArray<const Cell*>(m_summaryCount * getColumnCount());
    std::size_t tableColumn = getFirstDataColumn();
    for (const Strip& column : m_strips.columns)
        addSummaryLabels(slots.subspan(m_summaryCount * tableColumn++), column);
    const RDGridGroup& innermost = getGroup(RDGridAxis::columns, getGroupCount(RDGridAxis::columns));
    return &makeRow(
        slots, innermost.getHeaderFieldExtent(), getHeadingCount(RDGridAxis::columns) - 1, HideReason::none);
}

const QPFGridRowRecord* ExportGridTable::makeDataRow(const Strip& row)
{
    const Slots slots = m_arena.makeArray<const Cell*>(m_summaryCount * getColumnCount());
    const std::size_t groupCount = getGroupCount(RDGridAxis::rows);
    // Without summaries the row has no slots, so there is no place to put a heading.
    for (std::size_t index = 0; index < getHeadingCount(RDGridAxis::rows) && !slots.empty(); ++index) {
        // Without row groups there is still one heading column, which gets an empty cell. The test
        // also keeps getGroup from being asked for a group that doesn't exist.
        Cell& heading = groupCount > 0 ? makeHeading(row, index) : m_arena.make<Cell>();
        const RDReportObject* own = m_grid.getDefinitionGroup(*row.node).getHeaderFieldObject();
        // A label suppressed for this level counts before the visibility of the row's own heading
        // object.
        if (groupCount > 0 && getGroup(RDGridAxis::rows, index + 1).suppressesLabel())
            setHidden(heading, HideReason::label);
        else if (own && !own->getObjectFormat()->visible)
            setHidden(heading, HideReason::format);
        // A heading takes the first slot of its column, and the slots for further summaries stay
        // without a cell.
        slots[m_summaryCount * index] = &heading;
    }
    if (m_hasLabels.rows)
        addSummaryLabels(slots.subspan(m_summaryCount * getHeadingCount(RDGridAxis::rows)), row);
    std::size_t tableColumn = getFirstDataColumn();
    for (const Strip& column : m_strips.columns)
        addValues(slots.subspan(m_summaryCount * tableColumn++), row, column);
    return &makeRow(slots, row.end - row.start, row.node->level, row.hideReason);
}

// --- Cells

void ExportGridTable::addValues(Slots slots, const Strip& row, const Strip& column)
{
    const std::uint32_t ofRow = m_grid.getDefinitionGroup(*row.node).backgroundColour;
    const std::uint32_t ofColumn = m_grid.getDefinitionGroup(*column.node).backgroundColour;
    // The column's colour normally covers the row's. The row's shows if the column has none, or if
    // a coloured row of level 0 crosses a column of a deeper level. Where both are of level 0, the
    // column's colour wins again.
    const bool rowLiesOnTop = ofRow != RDGridGroup::noColour && row.node->level == 0 && column.node->level > 0;
    const std::uint32_t background = ofColumn == RDGridGroup::noColour || rowLiesOnTop ? ofRow : ofColumn;

    const DSGridCell values = m_grid.getCell(*row.node, *column.node);
    const auto objects = m_info.getCell(row.node->level, column.node->level);
    for (std::size_t k = 0; k < m_summaryCount; ++k) {
        const auto& [info, offset] = objects[k];
        // The value keeps its designed size and moves to its strips. A column that starts at 1000
        // and an offset of 50 put its left edge at 1050.
        const TwipRect rect = TwipRect {0, 0, info.rect.width(), info.rect.height()}.offsetBy(
            toTwips(column.start + offset.x), toTwips(row.start + offset.y));
        Cell& cell = makeCell(info.reportObject, rect, background);
        cell.columnLevel = column.node->level;
        // The cell carries the reason of its column. That of its row is in the row record.
        setHidden(cell, column.hideReason);
        cell.content = values.getValue(k);
        if (cell.content && info.hasConditionFormulas) { // empty cells share their zero, so each gets a copy
            // The division rounds down and the 1 makes up for it: 12 bytes take 2 doubles, which
            // is room for 16. With a shared address, a later cell would replace the nodes of an
            // earlier one in the map.
            const std::size_t length = getValueLength(m_grid.getValueTypes()[k], cell.content);
            cell.content =
                std::memcpy(m_arena.makeArray<double>(length / sizeof(double) + 1).data(), cell.content, length);
            m_nodesByContent[cell.content] = {row.node, column.node};
        }
        if (m_isOlap)
            m_olapValues.push_back({&cell, {row.node, column.node}});
        slots[k] = &cell;
    }
}

void ExportGridTable::addSummaryLabels(Slots slots, const Strip& strip)
{
    const DSGridHeaderNode& node = *strip.node;
    const RDGridGroup& group = m_grid.getDefinitionGroup(node);
    const bool isOfRow = node.axis == RDGridAxis::rows;
    // The offsets are read where the strip crosses level 0 of the other axis.
    const auto objects = isOfRow ? m_info.getCell(node.level, 0) : m_info.getCell(0, node.level);
    // A group may have fewer labels than there are summaries. The slots beyond them stay without a
    // cell.
    for (std::size_t k = 0; k < std::min(m_summaryCount, group.getSummaryLabels().size()); ++k) {
        RDTextObject& label = *group.getSummaryLabels()[k];
        const TwipRect& designed = objects[k].info.rect;
        // The offset and extent are those of the value with the same index, so that the label
        // lines up with it.
        const RDGridLength start = strip.start + along(node.axis, objects[k].offset);
        const RDGridLength end = start + (isOfRow ? designed.height() : designed.width());
        Cell& cell = makeCell(label, placeAlong(node.axis, label, start, end), group.backgroundColour);
        setText(cell, label.getContent().getText(true), node);
        // The labels of columns share one row that isn't hidden, so each cell must say that its
        // column is. Labels of rows are covered by the row record.
        if (!isOfRow) {
            cell.columnLevel = node.level;
            setHidden(cell, strip.hideReason);
        }
        slots[k] = &cell;
    }
}

// Returns what the strip has in the row or column of headings with that index: the name of its group, the label of its
// total, or nothing. The name of a row group covers all its rows.
ExportGridTable::Cell& ExportGridTable::makeHeading(const Strip& strip, std::size_t index)
{
    if (m_isOlap)
        return makeOlapHeading(strip, index);
    const DSGridHeaderNode& node = *strip.node;
    const RDGridGroup& group = m_grid.getDefinitionGroup(node);
    // A strip of level 1 shows its name at index 0 and the label of its total at index 1. One of
    // level 0 shows its total label at index 0. Other combinations give an empty cell.
    const bool isName = node.level == index + 1;
    RDReportObject* shown = group.getHeaderFieldObject();
    if (!isName)
        shown = node.level == index ? group.getTotalLabel() : nullptr;
    if (!shown)
        return m_arena.make<Cell>();

    // The constructor has placed all strips, so the span of the group is complete here.
    const auto [start, end] =
        isName && node.axis == RDGridAxis::rows ? m_spans.rows[node.index] : std::pair(strip.start, strip.end);
    // The margin is taken off at both ends: 100 to 400 with a margin of 20 becomes 120 to 380.
    const RDGridLength margin = group.getCells().empty() ? 0 : along(node.axis, group.getCells().front()->margins);
    Cell& cell = makeCell(*shown, placeAlong(node.axis, *shown, start + margin, end - margin), group.backgroundColour);
    setText(cell, isName ? m_grid.getHeadingText(node) : group.getTotalLabel()->getContent().getText(true), node);
    return cell;
}

ExportGridTable::Cell& ExportGridTable::makeCell(RDReportObject& object, const TwipRect& rect, std::uint32_t background)
{
    Cell& cell = m_arena.make<Cell>();
    // The full position goes to left, and shortLeft keeps its low 16 bits: 70,000 becomes 4,464.
    cell.shortLeft = static_cast<std::uint16_t>(cell.left = rect.left);
    cell.top = static_cast<std::uint16_t>(rect.top);
    cell.width = static_cast<std::uint16_t>(rect.width());
    cell.height = static_cast<std::uint16_t>(rect.height());
    cell.object = getObjectRecord(object, background);
    return cell;
}

void ExportGridTable::setText(Cell& cell, const KTString& text, const DSGridHeaderNode& node)
{
    cell.content = m_arena.copyText(text);
    // The key is the address of the copy in the arena, so the copy has to be made first.
    if (m_info.hasConditionFormulas)
        m_nodesByContent[cell.content][node.axis] = &node;
}

// An object without a background of its own gets that of its place.
const QPFObjectRecord* ExportGridTable::getObjectRecord(RDReportObject& object, std::uint32_t background)
{
    // The reference is to the entry in the map, so assigning to it stores the new record. One
    // object in places of two colours gets two records.
    const QPFObjectRecord*& record = m_objects[{&object, background}];
    if (!record)
        record = m_records.makeObjectRecord(object, background);
    return record;
}

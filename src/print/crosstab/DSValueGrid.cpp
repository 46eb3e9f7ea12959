/*
 * Holds a computed grid in flat arrays and finds its values there. A row has a range in
 * m_cellColumns; the place of a cell in it leads to its entries in m_offsets, one per summarised
 * field, and these lead into m_values. Filling appends a row, then a cell, then its values.
 * buildTrees comes after the last node and sets the parents and the order with totals first.
 * DSGridRowColumnValues follows the parents to find a group by name.
 */
#include "print/crosstab/DSValueGrid.h"

#include "ktlib/base/KTError.h"
#include "messages/grids.h"
#include "reportdef/grid/RDGridObject.h"

#include <numeric>

const DSGridHeaderNode* DSGridHeaderNode::findAncestorAtLevel(std::uint16_t wanted) const
{
    // Starts at the parent, so a node never finds itself. buildTrees gives the outermost groups no
    // parent, so asking for level 0 then gives null.
    const DSGridHeaderNode* node = parent;
    while (node && node->level > wanted)
        node = node->parent;
    return node && node->level == wanted ? node : nullptr;
}

// --- Cells

const void* DSGridCell::getValue(std::size_t index) const
{
    if (index >= m_grid->m_valueTypes.size())
        return nullptr;
    if (isEmpty())
        return m_grid->getValueOfNothing(index);
    return m_offsets[index] == DSValueGrid::noValue ? nullptr : &m_grid->m_values[m_offsets[index]];
}

std::optional<double> DSGridCell::getNumericValue(std::size_t index) const
{
    const void* value = isEmpty() ? nullptr : getValue(index);
    if (!value || !isNumericType(m_grid->m_valueTypes[index]))
        return {};
    return valueToDouble(m_grid->m_valueTypes[index], value);
}

DSGridCell DSValueGrid::getCell(std::size_t row, std::size_t column) const
{
    return getCell(getNode(RDGridAxis::rows, row), getNode(RDGridAxis::columns, column));
}

DSGridCell DSValueGrid::getCell(const DSGridHeaderNode& row, const DSGridHeaderNode& column) const
{
    DSGridCell cell;
    cell.m_grid = this;
    cell.m_row = &row;
    cell.m_column = &column;
    const std::span<const std::uint16_t> columns = getFilledColumns(row);
    // Most rows have a cell in each column.
    const bool isInPlace = column.index < columns.size() && columns[column.index] == column.index;
    // With filled columns 0, 1 and 3, column 1 is in its own place, column 3 is found by
    // searching, at position 2, and the search for column 2 stops at 3, which leaves the cell
    // empty.
    const auto found = isInPlace ? columns.begin() + column.index : std::ranges::lower_bound(columns, column.index);
    if (found != columns.end() && *found == column.index) {
        // If the row's cells start at 10 and there are 3 fields, the cell at position 2 has number
        // 12 and its offsets start at 36.
        const std::size_t number = m_rowCells[row.index].first + static_cast<std::size_t>(found - columns.begin());
        cell.m_offsets = m_offsets.data() + number * m_valueTypes.size();
    }
    return cell;
}

std::span<const std::uint16_t> DSValueGrid::getFilledColumns(const DSGridHeaderNode& row) const
{
    const auto [first, end] = m_rowCells[row.index];
    return {m_cellColumns.data() + first, m_cellColumns.data() + end};
}

// --- Rows and columns

DSValueGrid::DSValueGrid(const RDGridObject& object, std::vector<RDValueType> valueTypes)
    : m_object(object)
    , m_valueTypes(std::move(valueTypes))
{
}

const DSGridHeaderNode& DSValueGrid::getNode(RDGridAxis axis, std::size_t position, Order order) const
{
    // The style is read at each call, so a change of it takes effect without a new grid. Totals
    // first needs the order that buildTrees made.
    const bool isReordered = order == Order::display && m_object.style.totalsFirst[axis];
    return m_nodes[axis][isReordered ? m_totalsFirst[axis][position] : position];
}

const RDGridGroup& DSValueGrid::getDefinitionGroup(const DSGridHeaderNode& node) const
{
    return m_object.getDefinition().getGroup(node.axis, node.level);
}

// --- Filling

KTCode storeGridTooLarge()
{
    const KTString limit = KTString::fromMessage(codes::gridLimitExceeded, {std::int64_t {DSValueGrid::maxNodes}});
    return KTRStoreError(codes::gridTooLarge, {}, limit);
}

void DSValueGrid::appendNode(DSGridHeaderNode node)
{
    assert(m_nodes[node.axis].size() < maxNodes);
    node.index = static_cast<std::uint16_t>(m_nodes[node.axis].size());
    if (node.axis == RDGridAxis::rows) {
        m_rowCells.emplace_back();
        startCellsOf(node.index);
    }
    m_nodes[node.axis].push_back(std::move(node));
}

// The cells of a row lie together, but the rows may follow each other in any order.
void DSValueGrid::startCellsOf(std::size_t row)
{
    // An earlier attempt that threw may have added some.
    m_offsets.resize(m_cellColumns.size() * m_valueTypes.size());
    m_filledRow = row;
    m_rowCells[row] = {m_cellColumns.size(), m_cellColumns.size()};
}

void DSValueGrid::setFormulaName(const DSGridHeaderNode& node, RDValueBytes name)
{
    m_nodes[node.axis][node.index].formulaName = std::move(name);
}

void DSValueGrid::appendCell(std::uint16_t column)
{
    m_cellColumns.push_back(column);
    ++m_rowCells[m_filledRow].end;
}

// Must be called once per summarised field of a cell, with null where there is no value. The type
// follows from the count: with 3 types and 7 values before, this one has the type at index 1. The
// value must not point into this grid, whose storage may move here.
void DSValueGrid::appendValue(const void* value)
{
    const std::size_t length = getValueLength(m_valueTypes[m_offsets.size() % m_valueTypes.size()], value);
    const std::size_t offset = m_values.size();
    m_offsets.push_back(length > 0 ? static_cast<std::uint32_t>(offset) : noValue);
    if (length == 0)
        return;
    // Rounds up to whole doubles, so 10 bytes take two of them and the next value is aligned
    // again.
    m_values.resize(offset + (length + sizeof(double) - 1) / sizeof(double));
    std::memcpy(&m_values[offset], value, length);
}

// A group closes all deeper ones that are still open: they are its children. With totals first, it is placed where its
// first descendant is in build order.
void DSValueGrid::buildTrees()
{
    // No node may be appended after this, since parents are pointers into m_nodes. Levels 2, 2, 1,
    // 2, 1, 0 at indexes 0 to 5 get the starts 0, 1, 0, 3, 3, 0, and sort to 5, 2, 0, 1, 4, 3,
    // with each total before its subgroups.
    for (const RDGridAxis axis : bothAxes) {
        std::vector<DSGridHeaderNode>& nodes = m_nodes[axis];
        std::vector<std::uint16_t> starts(nodes.size());
        std::vector<DSGridHeaderNode*> open;
        for (DSGridHeaderNode& node : nodes) {
            starts[node.index] = node.index;
            for (; !open.empty() && open.back()->level > node.level; open.pop_back()) {
                open.back()->parent = node.level > 0 ? &node : nullptr;
                starts[node.index] = starts[open.back()->index];
            }
            open.push_back(&node);
        }
        std::vector<std::uint16_t>& order = m_totalsFirst[axis];
        order.resize(nodes.size());
        std::iota(order.begin(), order.end(), 0);
        std::ranges::sort(order, {}, [&](std::uint16_t i) { return std::pair(starts[i], nodes[i].level); });
    }
}

// --- Named values

FLDataValue* DSGridRowColumnValues::findValue(std::u16string_view name)
{
    for (const RDGridAxis axis : bothAxes) {
        // Goes outwards from the node itself, so on an axis the innermost group of that name wins.
        // A null node ends the loop at once.
        for (const DSGridHeaderNode* node = m_nodes[axis]; node; node = node->parent) {
            const RDGridGroup& group = m_grid.getDefinitionGroup(*node);
            if (!group.getConditionField() || !group.getName().equalsNoCase(name))
                continue;
            const bool isNamed = group.getGroupNameField() && (group.usesSpecifiedOrder() || node->isOthers);
            m_values.push_back(isNamed ? makeDataValue(*group.getGroupNameField(), m_grid.getGroupName(*node).c_str())
                                       : makeDataValue(*group.getConditionField(), m_grid.getGroupValue(*node)));
            return m_values.back().get();
        }
    }
    return nullptr;
}

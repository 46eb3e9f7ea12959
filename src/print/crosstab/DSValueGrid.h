#pragma once

#include "formulas/base/FLFormulaInterface.h"
#include "reportdef/fieldmgr/values/DSDataValue.h"
#include "reportdef/grid/Forward.h"
#include "reportdef/grid/RDGridAxis.h"

class DSValueGrid;

// One row or column of a computed grid: a group of the innermost level, or the total of an outer group.
struct DSGridHeaderNode {
    RDGridAxis axis = RDGridAxis::rows;
    std::uint16_t level = 0; // see RDGridObjectDefinition::getGroup; 0 is the grand total
    std::uint16_t index = 0; // in build order
    bool isOthers = false; // it holds the groups that top N left over, and has no values
    bool isSuppressed = false; // never in a cross-tab
    enum class Expansion : std::uint8_t { none, collapsed, expanded };
    Expansion expansion = Expansion::none; // of a member that has children; known only when it was read from its cube
    const DSGridHeaderNode* parent = nullptr; // null for the grand total and for the outermost groups

    // These are taken from the group's first record. An empty one is null.
    RDValueBytes groupingValue; // of the condition field; in specified order, of the order formula
    RDValueBytes secondaryValue; // in specified order, of the condition field
    RDValueBytes formulaName; // the text that the group name formula gave

    const DSGridHeaderNode* findAncestorAtLevel(std::uint16_t) const; // null when there is none
};

// The values where a row meets a column. It is a small value, valid as long as its grid.
class DSGridCell {
public:
    const DSGridHeaderNode& getRowNode() const { return *m_row; }
    const DSGridHeaderNode& getColumnNode() const { return *m_column; }
    bool isEmpty() const { return !m_offsets; } // no record belongs to both

    // Returns the bytes of a summarised field's value, in the layout of its type, or null.
    const void* getValue(std::size_t summaryIndex) const;
    std::optional<double> getNumericValue(std::size_t summaryIndex) const; // hundredths; nothing for an empty cell

private:
    friend class DSValueGrid;
    DSGridCell() = default;

    const DSValueGrid* m_grid = nullptr;
    const DSGridHeaderNode* m_row = nullptr;
    const DSGridHeaderNode* m_column = nullptr;
    const std::uint32_t* m_offsets = nullptr;
};

// The computed result of a grid object. It is filled once and then only read.
//
// In build order the subgroups of a group come before its total, and the grand total is last. In display order the
// totals come first if the object's style says so now.
class DSValueGrid {
public:
    static constexpr std::size_t maxNodes = UINT16_MAX; // on each axis
    enum class Order : bool { build, display };

    DSValueGrid(const RDGridObject&, std::vector<RDValueType> valueTypes);
    DSValueGrid(const DSValueGrid&) = delete;
    DSValueGrid& operator=(const DSValueGrid&) = delete;
    virtual ~DSValueGrid() = default;

    const RDGridObject& getGridObject() const { return m_object; }
    std::span<const RDValueType> getValueTypes() const { return m_valueTypes; } // by summarised field

    // --- Rows and columns. The counts include the totals.
    std::size_t getNNodes(RDGridAxis axis) const { return m_nodes[axis].size(); }
    std::size_t getNRows() const { return m_nodes.rows.size(); }
    std::size_t getNColumns() const { return m_nodes.columns.size(); }
    const DSGridHeaderNode& getNode(RDGridAxis, std::size_t position, Order = Order::display) const;
    const RDGridGroup& getDefinitionGroup(const DSGridHeaderNode&) const;

    // What a heading shows. A group that stands for one value of its condition field has that value; a range of a
    // specified order and the others have none. The name is the value as text, unless the group has one of its own.
    virtual const void* getGroupValue(const DSGridHeaderNode&) const = 0;
    virtual bool hasOwnName(const DSGridHeaderNode&) const = 0;
    virtual KTString getGroupName(const DSGridHeaderNode&) const = 0;
    // Returns the name as its heading shows it, with a value in the format of the header object.
    virtual KTString getHeadingText(const DSGridHeaderNode& node) const { return getGroupName(node); }
    // Returns what a cell without records shows for a summarised field.
    virtual const void* getValueOfNothing(std::size_t) const { return nullptr; }

    // --- Cells
    DSGridCell getCell(std::size_t row, std::size_t column) const; // by positions in display order
    DSGridCell getCell(const DSGridHeaderNode& row, const DSGridHeaderNode& column) const;
    // Returns the build-order indexes of the columns in which the row has a cell, in rising order.
    std::span<const std::uint16_t> getFilledColumns(const DSGridHeaderNode& row) const;

    // --- Filling, in build order. Cells go to the last row, from left to right; values go to the last cell.
    void appendNode(DSGridHeaderNode);
    void appendCell(std::uint16_t column);
    void appendValue(const void*);
    void setFormulaName(const DSGridHeaderNode&, RDValueBytes);
    void buildTrees(); // after the last node

private:
    friend class DSGridCell;
    friend class DSOLAPGrid; // whose groups precede their subgroups, and whose rows get their cells in any order
    static constexpr std::uint32_t noValue = UINT32_MAX;

    void startCellsOf(std::size_t row);

    const RDGridObject& m_object;
    std::vector<RDValueType> m_valueTypes;
    RDPerAxis<std::vector<DSGridHeaderNode>> m_nodes;
    RDPerAxis<std::vector<std::uint16_t>> m_totalsFirst;
    struct CellRange {
        std::size_t first = 0;
        std::size_t end = 0;
    };
    std::vector<CellRange> m_rowCells; // by row
    std::size_t m_filledRow = 0; // which takes the next cell
    std::vector<std::uint16_t> m_cellColumns;
    std::vector<std::uint32_t> m_offsets; // by cell and field: the place in m_values, or noValue
    std::vector<double> m_values; // raw storage, aligned for all types
};

KTCode storeGridTooLarge(); // records that an axis has more than DSValueGrid::maxNodes nodes

// The values of the groups around a cell or a heading, by the names of the groups, for the formulas that format it.
// Either node may be null. Making one costs nothing until a value is asked for.
class DSGridRowColumnValues final : public FLGridContext {
public:
    DSGridRowColumnValues(const DSValueGrid& grid, const DSGridHeaderNode* row, const DSGridHeaderNode* column)
        : m_grid(grid)
        , m_nodes {row, column}
    {
    }

    FLDataValue* findValue(std::u16string_view name) override; // null for a null and for a group that isn't around it

private:
    const DSValueGrid& m_grid;
    RDPerAxis<const DSGridHeaderNode*> m_nodes;
    std::vector<KTRef<FLDataValue>> m_values; // those that were handed out
};

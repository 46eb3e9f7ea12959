/*
 * Computes which positions the rows and columns of a view show, then delivers cell values in
 * blocks. compute() creates the cells, lets an axis builder for each axis list, hide and filter
 * its entries, and builds both axes from what remains. If an axis suppresses empty positions,
 * queries first find the cells that have a value, and only their rows or columns are listed. The
 * result keeps the cells object, from which readCells() later gets each value.
 */
#include "cube/OlapResult.h"

#include "cube/OlapAxisBuilder.h"
#include "ktlib/base/KTError.h"
#include "messages/olap.h"

#include <set>

// Cuts the range to what exists: of 10 positions, 5 from the eighth index on give 2, and any from
// index 12 on give none.
std::span<const OlapPosition> OlapResultAxis::getPositions(std::size_t first, std::size_t count) const
{
    first = std::min(first, m_positions.size());
    return std::span(m_positions).subspan(first, std::min(count, m_positions.size() - first));
}

// --- Computing

namespace {

// Finds the cells that have a value by walking the results of the queries. An axis that suppresses empty positions then
// costs only what it shows, however many combinations its members have.
class OccupiedCells {
public:
    static constexpr std::size_t maxQueries = 4096;

    OccupiedCells(OlapCells& cells, const OlapAxisBuilder& rowAxis, const OlapAxisBuilder& columnAxis)
        : m_cells(cells)
        , m_rowAxis(rowAxis)
        , m_columnAxis(columnAxis)
    {
        // Each slot starts with the level of its current member, or 0 without one. The slots that
        // lie on an axis then get the levels shown there instead.
        for (const OlapMember* member : cells.getPage())
            m_levels.push_back({static_cast<char16_t>(member ? member->level : 0)});
        m_measures = {cells.getPage().back()};
        addLevels(OlapAxisNumber::rows, rowAxis);
        addLevels(OlapAxisNumber::columns, columnAxis);
        // This relies on the measures having the last slot.
        m_levels.pop_back(); // all measures are read at once
    }

    KTCode find()
    {
        std::size_t queryCount = 1;
        // The product is the number of level combinations: 3 levels in one slot and 2 in another
        // make 6 queries. Capping it at one above the limit in each turn prevents overflow, and a
        // slot without levels still makes it 0.
        for (const auto& levels : m_levels)
            queryCount = std::min(queryCount * levels.size(), maxQueries + 1);
        if (queryCount > maxQueries)
            return OlapAxisBuilder::refuseSize(maxQueries);
        return m_cells.hasPage() ? findOnLevels({}) : success;
    }

    // The ordinals of the cells' rows and columns
    std::vector<OlapAxisBuilder::Ordinal> rows;
    // Entries with the same index in both lists are one cell, so an ordinal can occur many times
    // in its list.
    std::vector<OlapAxisBuilder::Ordinal> columns;

private:
    void addLevels(OlapAxisNumber number, const OlapAxisBuilder& axis)
    {
        // The axis counts its dimensions from 0, while a slot is the place among those of the
        // whole cube; `i` keeps the two in step.
        for (std::size_t i = 0; const std::size_t slot : m_cells.getSlots(number)) {
            const std::span<const OlapMember* const> shown = axis.getShownMembers(i++);
            m_levels[slot].clear();
            for (const OlapMember* member : shown)
                m_levels[slot].insert(member->level);
            if (slot == m_cells.getMeasuresSlot())
                m_measures.assign(shown.begin(), shown.end());
        }
    }

    // Tries each level of the slots that follow those given.
    KTCode findOnLevels(const std::u16string& levels)
    {
        // One level is now chosen for each slot. With levels 1 and 2 in the first slot and 0 in
        // the second, this is reached for (1, 0) and (2, 0).
        if (levels.size() == m_levels.size()) {
            TRY(m_cells.getAggregates(levels))->forEach([&](const auto& key, auto figures) { add(key, figures); });
            return success;
        }
        for (const char16_t level : m_levels[levels.size()])
            TRY(findOnLevels(levels + level));
        return success;
    }

    void add(const OlapAggregates::Key& key, std::span<const OlapFigure> figures)
    {
        // The aggregates cover all members of a level, so those outside the current page are
        // dropped here. A slot without a current member accepts any.
        for (std::size_t slot = 0; slot < key.size(); ++slot) {
            if (const OlapMember* current = m_cells.getPage()[slot]; current && current->index != key[slot])
                return;
        }
        m_key = key;
        // The key read has no measure. This adds a place for it, which the loop fills anew for
        // each measure, since one row of aggregates holds the figures of all of them.
        m_key += char32_t {0};
        for (const OlapMember* measure : m_measures) {
            m_key.back() = measure ? measure->index : 0;
            auto row = m_rowAxis.findOrdinal(m_key);
            auto column = m_columnAxis.findOrdinal(m_key);
            // A combination that one of the axes doesn't have is no cell, and a cell without a
            // result is empty.
            if (row && column && m_cells.getResult(figures, measure)) {
                rows.push_back(*row);
                columns.push_back(*column);
            }
        }
    }

    OlapCells& m_cells;
    const OlapAxisBuilder& m_rowAxis;
    const OlapAxisBuilder& m_columnAxis;
    std::vector<std::set<char16_t>> m_levels; // for each slot
    std::vector<const OlapMember*> m_measures;
    OlapAggregates::Key m_key;
};

} // namespace

static KTCode choosePositions(const OlapView& view, OlapCells& cells, OlapAxisBuilder& rows, OlapAxisBuilder& columns)
{
    const bool suppressesRows = view.getAxis(OlapAxisNumber::rows).suppressesEmpty;
    const bool suppressesColumns = view.getAxis(OlapAxisNumber::columns).suppressesEmpty;
    TRY(rows.listMembers());
    TRY(columns.listMembers());
    // The constructor asks both axes for their shown members, so these must be listed before.
    OccupiedCells occupied(cells, rows, columns);
    if (suppressesRows || suppressesColumns)
        TRY(occupied.find());

    // Null stands for an axis that doesn't suppress: it lists all entries, with or without values.
    // Visibility and filters apply in both cases.
    auto choose = [](OlapAxisBuilder& axis, const std::vector<OlapAxisBuilder::Ordinal>* only) {
        if (only)
            axis.listEntries(*only);
        else
            TRY(axis.listAllEntries());
        TRY(axis.applyVisibility());
        return axis.applyFilters();
    };
    TRY(choose(rows, suppressesRows ? &occupied.rows : nullptr));
    TRY(choose(columns, suppressesColumns ? &occupied.columns : nullptr));

    // A position is also empty when its values lie only in positions of the other axis that aren't shown.
    std::vector<OlapAxisBuilder::Ordinal> shownRows;
    std::vector<OlapAxisBuilder::Ordinal> shownColumns;
    // If a row has its only value in a column that was filtered out, the row goes too. Both lists
    // are completed before either axis is reduced, so that isKept() answers for the same state
    // throughout.
    for (std::size_t i = 0; i < occupied.rows.size(); ++i) {
        if (rows.isKept(occupied.rows[i]) && columns.isKept(occupied.columns[i])) {
            shownRows.push_back(occupied.rows[i]);
            shownColumns.push_back(occupied.columns[i]);
        }
    }
    if (suppressesRows)
        rows.keepOnly(std::move(shownRows));
    if (suppressesColumns)
        columns.keepOnly(std::move(shownColumns));
    return success;
}

OlapResult::OlapResult() = default;
OlapResult::~OlapResult() = default;

KTResult<std::shared_ptr<OlapResult>> OlapResult::compute(const OlapView& view)
{
    std::shared_ptr<OlapResult> result(new OlapResult);
    result->m_cells = TRY(OlapCells::create(view));
    // The builders work on the cells object that the result owns, and are needed only until both
    // axes are built.
    OlapAxisBuilder rows(view, OlapAxisNumber::rows, *result->m_cells);
    OlapAxisBuilder columns(view, OlapAxisNumber::columns, *result->m_cells);
    TRY(choosePositions(view, *result->m_cells, rows, columns));
    TRY(rows.build(result->m_rows));
    TRY(columns.build(result->m_columns));
    return result;
}

// --- Cells

static std::span<const OlapPosition> getCellPositions(const OlapResultAxis& axis)
{
    // An axis without dimensions counts as one position, so 5 rows and no column dimensions give 5
    // cells. An axis with dimensions but no positions left gives none.
    static constexpr OlapPosition whole[1];
    return axis.getDimensions().empty() ? whole : axis.getPositions();
}

std::uint64_t OlapResult::getNCellColumns() const { return getCellPositions(m_columns).size(); }

std::uint64_t OlapResult::getNCells() const { return getCellPositions(m_rows).size() * getNCellColumns(); }

KTCode OlapResult::readCells(std::uint64_t first, std::span<Cell> block)
{
    // Subtracting, rather than adding the block's size to `first`, can't overflow. An empty block
    // right at the end is accepted.
    if (first > getNCells() || block.size() > getNCells() - first)
        return KTRStoreError(codes::olapCellDataFailed);
    const std::span<const OlapPosition> rows = getCellPositions(m_rows);
    const std::span<const OlapPosition> columns = getCellPositions(m_columns);
    for (std::uint64_t ordinal = first; Cell & cell : block) {
        // Cells are numbered row by row: with 3 columns, ordinal 7 is row 2, column 1. The divisor
        // can't be 0, as a block that passed the test above has no cells then. If a cell fails,
        // those before it are already filled.
        cell = TRY(m_cells->getCell(rows[ordinal / columns.size()], columns[ordinal % columns.size()]));
        ++ordinal;
    }
    return success;
}

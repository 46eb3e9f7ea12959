#pragma once

#include "cube/OlapHierarchy.h"
#include "cube/OlapView.h"

#include <deque>

class OlapCells;

// A row or column of a result.
struct OlapPosition {
    std::span<const OlapMember* const> members; // one for each dimension of the axis; the innermost is first
    std::span<const OlapMember* const> parts; // of a subtotal: the innermost members that it covers
    // The filters and sorts whose target it is, as "> 100; top 3" and "descending". They are empty unless the view has
    // the property that asks for them.
    std::u16string_view filters;
    std::u16string_view sorts;
};

class OlapResultAxis {
public:
    // The dimensions as they were in the view, with their display kinds.
    std::span<const OlapDimension> getDimensions() const { return m_dimensions; }
    std::size_t getNPositions() const { return m_positions.size(); } // 0 for an axis without dimensions
    // Returns a block of positions, counted from 0. It is cut at the end of the axis.
    std::span<const OlapPosition> getPositions(std::size_t first = 0, std::size_t count = SIZE_MAX) const;

private:
    friend class OlapAxisBuilder;

    std::vector<OlapDimension> m_dimensions;
    std::vector<OlapPosition> m_positions;
    // What the positions refer to
    std::vector<const OlapMember*> m_members;
    std::deque<std::vector<const OlapMember*>> m_parts;
    std::deque<OlapMember> m_subtotals;
    std::deque<KTString> m_texts;
};

// What a view shows. Running a view is the costly step, so keep the result while its rows are read.
class OlapResult {
public:
    static constexpr std::size_t maxPositions = 2'000'000; // on one axis; more fail with the error of oversized grids
    using Cell = std::optional<double>; // a plain number, not hundredths; none for an empty cell

    static KTResult<std::shared_ptr<OlapResult>> compute(const OlapView&);
    ~OlapResult();

    const OlapResultAxis& getAxis(OlapAxisNumber axis) const
    {
        return axis == OlapAxisNumber::rows ? m_rows : m_columns;
    }

    // Cells are numbered row by row from 0. An axis without dimensions counts as one row or column.
    std::uint64_t getNCellColumns() const;
    std::uint64_t getNCells() const;
    KTCode readCells(std::uint64_t first, std::span<Cell> block); // fails with olapCellDataFailed, also past the end

private:
    OlapResult();

    std::unique_ptr<OlapCells> m_cells;
    OlapResultAxis m_columns;
    OlapResultAxis m_rows;
};

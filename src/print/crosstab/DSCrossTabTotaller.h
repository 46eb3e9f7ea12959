#pragma once

#include "print/Forward.h"
#include "print/crosstab/DSCrossTabAxis.h"

// Adds up cells by their columns. It can be used again and again, and each time costs only as much as the cells do.
class DSCrossTabCellSum {
public:
    void setColumnCount(std::size_t count) { m_places.assign(count, none); }
    void add(std::uint16_t column, const DSSummaryValueArray&);
    void add(std::span<const DSCrossTabCell>);
    std::vector<DSCrossTabCell> take(); // from left to right

private:
    static constexpr std::uint16_t none = UINT16_MAX;

    std::vector<std::uint16_t> m_places; // by column
    std::vector<DSCrossTabCell> m_cells;
};

// Computes one cross-tab from the records that it is given. Records go only into the cell of their innermost row and
// column. All totals are merged from these, so that medians and distinct counts are right at every level.
class DSCrossTabTotaller {
public:
    static KTResult<std::unique_ptr<DSCrossTabTotaller>> create(const RDCrossTabObject&, KTCase);

    KTCode addRecord(const DSCrossTabRecord&);
    std::unique_ptr<DSCrossTabGrid> buildGrid(DSStatusSink* = nullptr); // ends the totalling

private:
    // How a summarised field gets its value.
    struct Summary {
        std::optional<std::size_t> index; // in m_summaries; none for the placeholder
        std::optional<RDGridAxis> percentageAxis; // on which the total lies that it is a percentage of
        std::uint16_t percentageLevel = 0;
    };
    struct FinishedRow {
        const DSCrossTabGroup* group;
        std::vector<DSSummaryValue> values; // by cell and summarised field
    };

    DSCrossTabTotaller(const RDCrossTabObject&, KTCase);

    // Totals (DSCrossTabTotaller.cpp)
    void computeTotals();
    void addWithColumnTotals(const DSCrossTabCell&);
    void alignRepeatedColumns(std::span<DSCrossTabGroup* const> rows);
    void fillRows(DSCrossTabGrid&, DSCrossTabGroup&, std::vector<FinishedRow>& path) const;
    void turnIntoPercentage(
        DSSummaryValue&, std::size_t field, std::uint16_t column, std::span<const FinishedRow>) const;

    // Sorting by totals and top N (DSCrossTabSelection.cpp)
    static bool isWholeNegative(const Summary&, const DSCrossTabGroup& parent);
    void applyGroupSelection(DSCrossTabGroup& parent);
    void keepFirstGroups(DSCrossTabGroup& parent, std::size_t count, const RDGroupOptions&);

    const RDCrossTabObject& m_crossTab;
    DSSummaryInfoList m_summaries;
    std::vector<Summary> m_fields;
    DSCrossTabAxis m_rows;
    DSCrossTabAxis m_columns;
    std::unordered_map<std::uint32_t, std::uint16_t> m_cellPlaces; // by row and column: the place in the row's cells
    std::vector<DSCrossTabGroup*> m_orderedColumns; // after the last record
    DSCrossTabCellSum m_sum;
};

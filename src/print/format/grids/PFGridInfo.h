#pragma once

#include "print/format/PFAreaInfoCache.h"
#include "reportdef/grid/Forward.h"
#include "reportdef/grid/RDGridLineStyles.h"

// What formatting needs to know about the design of a grid, gathered once.
//
// The label area of an axis is divided into lanes: one for the headings of each level, then one for the labels of the
// summaries. Lanes are measured across the axis, from the outer edge of the grid.
class PFGridInfo {
public:
    struct Lane {
        Twips start = 0;
        Twips end = 0;
        std::int32_t firstNumber = 0; // its place in the table of headings and cells
        std::int32_t lastNumber = 0;
    };
    struct Level {
        const RDGridGroup* group = nullptr;
        Twips length = 0; // of its rows or columns, along the axis
        TwipSize margins; // around the objects of its headings
        std::optional<PFReportObjectInfo> heading; // not set for the grand total, and if the label is suppressed
        std::optional<PFReportObjectInfo> totalLabel; // only for levels of totals
        std::vector<PFReportObjectInfo> summaryLabels;
        Lane headingLane;
        Lane totalLane; // the lanes of all inner levels together
    };
    // The widths of the lines. They are named as they are seen for rows.
    struct Lines {
        Twips start = 0; // above the first row
        Twips between = 0;
        Twips end = 0;
        Twips outer = 0; // left of the labels
        Twips betweenLanes = 0;
        Twips inner = 0; // between the labels and the cells
    };
    struct Axis {
        std::vector<Level> levels;
        Lines lines;
        Twips labelExtent = 0; // with its lines
        std::int32_t laneCount = 0;
        bool isIndented = false;
        Lane labels; // all lanes of headings together
        Lane summaryLabels;
    };
    struct CellObject {
        PFReportObjectInfo info;
        TwipPoint offset; // in the cell
    };

    explicit PFGridInfo(const RDGridObject&);

    std::span<const CellObject> getCell(std::size_t rowLevel, std::size_t columnLevel) const
    {
        return m_cells[rowLevel * axes.columns.levels.size() + columnLevel];
    }

    const RDGridObject& object;
    RDPerAxis<Axis> axes;
    bool hasConditionFormulas = false; // in any object inside
    bool areSummariesSideBySide = false;

private:
    void describeAxis(RDGridAxis);
    Level describeLevel(const RDGridGroup&);
    PFReportObjectInfo describe(RDReportObject&);

    std::vector<std::vector<CellObject>> m_cells;
};

void placeIndentedOlapLanes(PFGridInfo::Axis&, RDGridAxis, const RDGridObject&); // PFGridPieceOlap.cpp

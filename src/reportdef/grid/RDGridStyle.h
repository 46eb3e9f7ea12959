#pragma once

#include "reportdef/grid/RDGridLineStyles.h"

// The options of a grid. After changing one that affects sizes, call RDGridObject::layout.
struct RDGridStyle {
    bool hasLineStyles = true; // otherwise no line is drawn or takes room
    bool showGrid = true;
    std::uint32_t styleWord = 0; // only loaded and stored again
    bool repeatRowLabels = false;
    bool keepColumnsTogether = true;
    bool disableOlapHeaderExtras = false;
    RDPerAxis<bool> suppressEmpty;
    RDPerAxis<bool> totalsFirst; // total rows on top, total columns on the left
    RDPerAxis<bool> indentLabels; // the labels of all levels share one column or row
    RDPerAxis<Twips> labelIndent {720, 180};
    RDGridLineStyles lineStyles;

    // Only cross-tabs have these. The row grand totals stand at the end of each row, in the grand-total column.
    bool suppressRowGrandTotals = false;
    bool suppressColumnGrandTotals = false;
    bool showSummaryLabels = false;
    Twips indentedLabelWidth = -1; // of the grand-total row's label while row labels are indented; below 1: not set
    std::int32_t spareSetting = -1; // these two are only loaded and stored again
    std::array<bool, 4> totalLineFlags {};

    bool operator==(const RDGridStyle&) const = default;

    // Returns whether the grand-total row (column) is left out.
    bool hidesGrandTotal(RDGridAxis axis) const
    {
        return axis == RDGridAxis::rows ? suppressColumnGrandTotals : suppressRowGrandTotals;
    }
    bool isLineVisible(RDGridLine kind) const { return hasLineStyles && lineStyles.getLineStyle(kind).isDrawn; }
    void copyFromTemplate(const RDGridStyle&);
    void transpose();
};

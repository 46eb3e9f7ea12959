#pragma once

#include "charts/valuegrid/DSValueGrids.h"
#include "print/datasource/context/DSDataContext.h"

// What a chart or map keeps from one group of the report for the next.
struct DSValueGridRun {
    using Places = std::unordered_map<std::u16string, DSGridValueBase::Index>; // by name

    KTRef<DSDataContext> lastWalk; // where its last group ended, since running totals go on from there
    std::optional<std::array<Places, 2>> names; // of the whole report, by axis
};

// Returns the key of the object's grid for the group around the context's record.
KTResult<DSGridKey> makeGridKey(DSDataContext&, RDAnalysisObject&);

// Empties the grid and fills it for its key, from groups, records or a cross-tab. The context is in the key's group
// and is not moved.
KTCode fillValueGrid(DSGridValueBase&, DSDataContext&, DSValueGridRun&);
// Finds the places of a chart's names in the whole report, unless the grid has them.
KTCode placeNames(DSGridValueBase&, DSDataContext&, DSValueGridRun&);

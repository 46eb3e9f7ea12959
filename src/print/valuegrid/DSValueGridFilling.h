#pragma once

#include "charts/valuegrid/DSValueGrids.h"
#include "print/datasource/context/DSDataContext.h"

// What a chart or map keeps from one group of the report for the next.
struct DSValueGridRun {
    using Places = std::unordered_map<std::u16string, DSGridValueBase::Index>; // by name

    KTRef<DSDataContext> lastWalk; // where its last group ended, since running totals go on from there
    std::array<Places, 2> names; // of the groups so far, by axis
    std::uint32_t namedGroups = 0; // how many these are
};

// Returns the key of the object's grid for the group around the context's record.
KTResult<DSGridKey> makeGridKey(DSDataContext&, RDAnalysisObject&);

// Empties the grid and fills it for its key, from groups, records or a cross-tab. The context is in the key's group
// and is not moved.
//
// The names of a chart in a group get their places among those of all groups up to this one, in the order in which they
// first appear. So a name has the same place in each group, and no later group needs to be read.
KTCode fillValueGrid(DSGridValueBase&, DSDataContext&, DSValueGridRun&);
KTCode placeNames(DSGridValueBase&, DSDataContext&, DSValueGridRun&); // of a grid that was loaded without places

// Returns the chart in the report header that shows the same names for the whole report, if there is one. Its places
// are the first ones, so that names look alike in both charts.
RDAnalysisObject* findOverview(const RDAnalysisObject& ofGroups);
void beginNames(DSValueGridRun&, const DSGridValueBase& overview);

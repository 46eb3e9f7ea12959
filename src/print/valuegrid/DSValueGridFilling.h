#pragma once

#include "charts/valuegrid/DSValueGrids.h"

// Returns the key of the object's grid for the group around the context's record.
KTResult<DSGridKey> makeGridKey(DSDataContext&, RDAnalysisObject&);

// Empties the grid and fills it for its key, from groups, records or a cross-tab. The context is in the key's group
// and is not moved.
KTCode fillValueGrid(DSGridValueBase&, DSDataContext&);

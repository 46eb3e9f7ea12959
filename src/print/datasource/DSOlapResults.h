#pragma once

#include "ktlib/base/KTResult.h"
#include "print/Forward.h"

// OLAP grids, and the charts and maps on them, ask their cubes when they are shown. A report that is saved with its
// data needs their results for every place. An object that fails doesn't cost the report its saved records: it is
// computed, or reports its error, when it is shown.

// Returns whether the places of such an object of the manager's report are known only while pages are formatted.
bool olapResultsNeedPages(DataSourceManager&);
// Computes the results of all other objects from the records, without pages and therefore without events.
KTCode computeOlapResults(DataSourceManager&);

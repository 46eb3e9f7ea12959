#pragma once

#include "ktlib/base/KTResult.h"
#include "reportdef/Forward.h"

// Draws a chart as an enhanced metafile, or a map as a packed bitmap, with the values of the context's place in the
// report. There are no bytes when it has no data.
KTResult<std::vector<std::byte>> drawAnalysisObject(RDReportObject&, DSDataContext&);

#pragma once

#include "ktlib/base/KTResult.h"
#include "print/Forward.h"

// A subreport has one data source for each distinct set of values that its links and shared variables hand to it.

enum class DSMissingSource { leave, create };

// Returns the data source of the subreport for the context's current record, and attaches it to the context's data
// source. It is null only with DSMissingSource::leave.
KTResult<DSDataSourceBase*> getSubreportDataSource(RDSubreportObject&, DSDataContext& main, DSMissingSource);
// The parameters that identify that data source.
KTResult<DSDataSourceParameters> buildSubreportParameters(RDSubreportObject&, DSDataContext& main);

// Makes sure that the subreports have their data for every place at which they are printed, as saving the report needs.
// Returns false if some is missing and may not be read.
KTResult<bool> readDataForSubreports(DSDataSourceBase& main, DSMissingSource);

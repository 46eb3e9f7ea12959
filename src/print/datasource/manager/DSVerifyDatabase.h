#pragma once

#include "ktlib/base/KTResult.h"
#include "reportdef/containers/Forward.h"

class DSReportParameters;

struct DSVerifyOptions {
    bool isQuiet = true; // no closing message
    bool keepParameters = true; // otherwise the user is asked for the missing values of database parameters
    DSReportParameters* parameters = nullptr; // null: those of the document's own data source
    bool force = false; // stored procedures are asked for their parameters again
    bool isPrinting = false; // only the tables that the report wants verified before each run
    bool isWhole = false; // as in a run, a table that can't be compared leaves the others as they are, too
};

// Brings a report and its subreports into line with their databases: parameters, columns, formulas and saved data. It
// returns whether the user cancelled, which is not an error.
KTResult<bool> verifyDatabase(RDReportDefinition&, const DSVerifyOptions& = {});

// Compares the report's OLAP grids with their cubes. It fails with olapDimensionsMissing or olapPageDimensionRemoved
// only after all grids were brought into line.
KTCode verifyOlapGrids(RDReportDefinition&);

// Offers to verify a report that an old expert generated. It acts at most once for a definition, and fails with
// userCancelled when the user declines.
KTCode checkOnOpen(RDReportDefinition&);

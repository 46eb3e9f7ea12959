#pragma once

#include "query/QESQLWriter.h"
#include "query/QESession.h"
#include "query/drivers/QEDrivers.h"

// One statement of a run.
struct QERunStep {
    QERef<QESession> session; // none: the scratch database
    QEStatementText text;
    std::vector<QEType> types; // as which its columns are read
    // A command runs as its author wrote it, and may have changed since: the columns by their names, with the places
    // where they stood. Otherwise there is a column for each field, in order.
    std::vector<std::pair<KTString, std::size_t>> commandColumns;
    KTString target; // the table of the scratch database that its rows fill; empty for the last step
    std::vector<QEColumnInfo> targetColumns;
};

struct QERunPlan {
    std::unique_ptr<QEScratchDatabase> scratch; // when a step needs one
    std::vector<QERunStep> steps; // The last one gives a column for each result field.
    bool isSorted = true;
    bool isSelected = true; // Else some rows come that nobody wants.
};

// What has to run for a query's rows. A database does all that it does as the engine does. What remains, and joining
// several databases, happens in a scratch database, which first takes in the rows that matter.
QEResult<QERunPlan> QEPlanRun(const QEQuery&, QESQLWriter::Values = QESQLWriter::Values::bound);

#pragma once

#include "query/QEField.h"
#include "query/QESession.h"
#include "query/drivers/QEDrivers.h"
#include "query/sql/QESQLWriter.h"

// One statement of a run.
struct QERunStep {
    QERef<QESession> session; // null for the scratch database
    QEStatementText text;
    std::vector<QEType> types; // the types in which its columns are read
    std::vector<QERef<QEField>> fields; // the report's idea of its columns, in the same order
    // A command runs as written and its result may have changed, so its columns are found by name, with their last
    // known positions. Other statements have one column for each field, in order.
    std::vector<std::pair<KTString, std::size_t>> commandColumns;
    KTString target; // the table of the scratch database that its rows fill; empty for the last step
    std::vector<QEColumnInfo> targetColumns;
    std::vector<KTString> indexes; // statements that index the target once it is filled
};

struct QERunPlan {
    std::unique_ptr<QEScratchDatabase> scratch; // when a step needs one
    std::vector<QERunStep> steps; // The last one gives a column for each result field.
    bool isSorted = true;
    bool isSelected = true; // If false, the result contains extra rows.
};

// Plans the statements of a query. A database does whatever it can do by the engine's rules. The rest, and joins across
// databases, happen in a scratch database into which the needed rows are copied first.
QEResult<QERunPlan> QEPlanRun(const QEQuery&, QESQLWriter::Values = QESQLWriter::Values::bound);

#pragma once

#include "query/QETableLink.h"

// A table and how it joins those before it: by all its links to them. A link may lead either way; the join is told as
// if it led here. The first table of a group has no links.
struct QEJoinStep {
    QERef<QETable> table;
    QEJoin join = QEJoin::inner; // inner, leftOuter, rightOuter or fullOuter
    std::vector<QERef<QETableLink>> links;
};

// Tables that links hold together, in the order in which they are joined.
using QEJoinGroup = std::vector<QEJoinStep>;

// The tables that a query needs: those of its fields, and those that lie on the way between them. What several groups
// give is combined row by row. Tables are told apart by their names in the report.
std::vector<QEJoinGroup> QEPlanJoins(const QEQuery&);

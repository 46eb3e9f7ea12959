#pragma once

#include "query/QETableLink.h"

// A table and its links to the tables joined before it. A link may point either way; `join` is given as if the link
// pointed to this table. The first table of a group has no links.
struct QEJoinStep {
    QERef<QETable> table;
    QEJoin join = QEJoin::inner; // inner, leftOuter, rightOuter or fullOuter
    std::vector<QERef<QETableLink>> links;
    bool hasOtherJoins = false; // Links to other tables ask for another kind, so nobody can say which rows are wanted.
};

// Tables that are connected by links, in join order.
using QEJoinGroup = std::vector<QEJoinStep>;

// Returns the tables that a query needs: those of its fields and those on the link paths between them. Several groups
// are combined as a cross product. Tables are identified by their aliases.
std::vector<QEJoinGroup> QEPlanJoins(const QEQuery&);

#pragma once

#include "query/QEQuery.h"

// SQL with the values for its markers.
struct QEStatementText {
    using Types = std::vector<KTString>; // of the markers, each empty where the database infers it

    KTString sql;
    std::vector<QEBoundValue> values;

    // Of a command, on a database that infers the types of markers:
    std::vector<KTString> parts; // around the markers
    Types types; // in `sql`
    Types lateTypes; // of texts without a value, where the database takes them for whole numbers
    std::vector<Types> otherTypes; // tried in turn where it refuses those, or infers some that don't suit the values
    std::vector<Types> olderTypes; // with ever fewer decimals, as a report may know its columns from before

    KTString writeWith(const Types&) const;
};

// Writes the statement that runs a command or a stored procedure on its own. Parameters in a command's text become
// markers, also between quotes. A parameter without a given value uses its own value, or null.
QEResult<QEStatementText> QEWriteCommand(const QETable&, const QEParameterValues*, const QEDialect&);
// Writes a statement that evaluates the expression over its tables and returns at most one row.
QEResult<QEStatementText> QEWriteExpressionCheck(const QESQLExpression&, const QEDialect&);

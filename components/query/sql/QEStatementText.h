#pragma once

#include "query/QEQuery.h"

// SQL with the values for its markers.
struct QEStatementText {
    KTString sql;
    std::vector<QEBoundValue> values;
    // With the types of the values of a command, for a database that infers them. They are tried in turn where it
    // refuses the text without them, or infers other types.
    std::vector<KTString> otherForms;
    // Those in which fewer numbers are decimals, as saved reports may know their columns.
    std::vector<KTString> olderForms;
};

// Writes the statement that runs a command or a stored procedure on its own. Parameters in a command's text become
// markers, also between quotes. A parameter without a given value uses its own value, or null.
QEResult<QEStatementText> QEWriteCommand(const QETable&, const QEParameterValues*, const QEDialect&);
// Writes a statement that evaluates the expression over its tables and returns at most one row.
QEResult<QEStatementText> QEWriteExpressionCheck(const QESQLExpression&, const QEDialect&);

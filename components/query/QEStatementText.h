#pragma once

#include "query/QEQuery.h"

// SQL with the values for its markers.
struct QEStatementText {
    KTString sql;
    std::vector<QEBoundValue> values;
};

// What runs a command or a stored procedure by itself. Parameters in a command's text become markers, also between
// quotes. Without values for them their own are taken, else null.
QEResult<QEStatementText> QEWriteCommand(const QETable&, const QEParameterValues*, const QEDialect&);
// A statement that gives the expression's value over its tables, in one row at most.
QEResult<QEStatementText> QEWriteExpressionCheck(const QESQLExpression&, const QEDialect&);

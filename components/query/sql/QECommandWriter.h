#pragma once

#include "query/sql/QESQLWriter.h"

// Whether the command's text can be used as a subquery in the FROM clause of another statement.
bool QEIsSubquery(const QETable& command);

// Writes the text of a command, or the call of a procedure, with the values of its parameters.
QECode QEWriteCommand(QESQLWriter&, const QETable&, const QEParameterValues*);

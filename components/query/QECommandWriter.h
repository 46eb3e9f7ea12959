#pragma once

#include "query/QESQLWriter.h"

// Whether the command's text can stand in brackets among the tables of another statement.
bool QEIsSubquery(const QETable& command);

// The text of a command, or the call of a procedure, with the values of its parameters.
QECode QEWriteCommand(QESQLWriter&, const QETable&, const QEParameterValues*);

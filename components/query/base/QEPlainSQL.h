#pragma once

#include "query/base/QECode.h"
#include "query/base/QEDialect.h"

// One statement of a command, as its driver gets it.
struct QEPlainStatement {
    KTString sql;
    std::size_t markerCount = 0;
    bool isOfTransaction = false; // It begins or ends one, or a part of one.
};

// Checks the SQL of a report and writes it anew from the tokens that were checked, each statement by itself. Comments
// go unless they are plain, and what ODBC puts in braces becomes the server's own SQL. Texts in quotes end at the same
// place for the server and its driver, whatever their settings are. So the driver has nothing to rewrite. SQL that they
// may read otherwise is refused. Servers that we don't know get the text as it is.
QEResult<std::vector<QEPlainStatement>> QEWritePlainSQL(std::u16string_view sql, const QEDialect&);

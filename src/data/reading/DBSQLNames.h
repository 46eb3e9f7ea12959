#pragma once

#include "query/base/QEDialect.h"

// A name in an SQL expression that may be a column's.
struct DBSQLName {
    KTString table; // empty if it stands alone
    KTString column;
    bool isQuoted; // and so neither a keyword nor a type
};

// Leaves out functions, the types of casts, and the columns that a subquery reads from its own tables.
std::vector<DBSQLName> findNamesInSQL(std::u16string_view expression, const QEDialect&);

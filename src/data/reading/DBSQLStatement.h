#pragma once

#include "ktlib/base/KTString.h"

// The clauses of a SELECT statement, without their keywords and without surrounding white space and comments.
struct SQLStatementParts {
    KTString selectList;
    KTString fromClause;
    KTString whereClause;
    KTString groupByClause;
    KTString orderByClause;
};

// Keywords in parentheses, quotes and comments don't count. The statement ends at a semicolon.
SQLStatementParts splitSQLStatement(std::u16string_view);

#pragma once

#include "query/base/QEDialect.h"

// The parts of a SELECT statement, without their keywords and without surrounding white space and comments.
struct SQLStatementParts {
    KTString beginning; // before SELECT
    bool isDistinct = false;
    KTString selectList;
    KTString fromClause; // With a UNION, all that follows up to the ORDER BY belongs to it.
    KTString whereClause;
    KTString groupByClause; // with HAVING
    KTString orderByClause; // with LIMIT; if that stands alone, its keyword is there
    KTString rest; // behind a semicolon
};

// Keywords in parentheses, quotes and comments don't count.
SQLStatementParts splitSQLStatement(std::u16string_view, const QEDialect& = {});

// Returns the first part of an edited statement that would have no effect. The report chooses its columns itself, so it
// doesn't matter which ones are listed; what is computed does.
KTString findLostPart(const SQLStatementParts& edited, const SQLStatementParts& generated, const QEDialect&);

// Returns the conditions of an edited clause that the generated one doesn't have.
KTString findAddedConditions(std::u16string_view edited, std::u16string_view generated, const QEDialect&);

// Returns the first condition of the report's selection that an edited clause doesn't have, nor a stricter one with
// another number or day. The generated clause ends with the conditions that the host has added before.
KTString findLooseCondition(
    std::u16string_view edited, std::u16string_view generated, std::u16string_view addedBefore, const QEDialect&);

// A command is shown with the values of its parameters. Returns its text as the host has edited it, with the parameters
// wherever their values are unchanged, or nothing if it isn't clear where they stand.
std::optional<KTString> takeEditOfCommand(
    std::u16string_view command, std::u16string_view shown, std::u16string_view edited, const QEDialect&);

// Returns the expression with a table's new name before its columns, or nothing where only the database could tell what
// the old name means.
std::optional<KTString> renameTableInSQL(
    std::u16string_view, const QEDialect&, const KTString& oldName, const KTString& newName);

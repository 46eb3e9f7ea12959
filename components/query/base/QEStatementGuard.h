#pragma once

#include "query/base/QECode.h"
#include "query/base/QESQLScanner.h"

// Refuses a statement of a report unless it begins like one that reads or changes data. What else a statement may do
// stays with the server: change users, passwords and rights, which each user can do with the own password, run code
// that can't be read here, or make the driver send a file or wait for data without an end.
QECode QERefuseUnlistedStatement(std::span<const QESQLToken>, const QEDialect&);

// Whether a database is one of MariaDB's and MySQL's own. The procedures there run texts that they are given.
bool QEIsOfMySQL(std::u16string_view database);

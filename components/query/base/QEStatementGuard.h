#pragma once

#include "query/base/QECode.h"
#include "query/base/QEDialect.h"

// Refuses a report's SQL unless each of its statements begins like one that reads or changes data. What else a
// statement may do stays with the server: change users, passwords and rights, which each user can do with the own
// password, run code that can't be read here, or make the driver send a file or wait for data without an end.
QECode QERefuseUnlistedStatements(std::u16string_view sql, QEDialect::Syntax);

// For a driver that writes the values of markers into the statement. Where the server sees quotes in other places than
// the driver, a value would be code.
QECode QERefuseMisreadMarkers(std::u16string_view sql, QEDialect::Syntax);

// For a driver that crashes at markers such as "$1", which the server knows but the driver doesn't count.
QECode QERefuseNumberedMarkers(std::u16string_view sql, QEDialect::Syntax);

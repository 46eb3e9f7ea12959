#pragma once

#include "query/base/QECode.h"

// Refuses statements of a report that change users, passwords or rights. Servers let each user change the own password,
// which then only the report's author would know. COPY is refused, too: after another statement, PostgreSQL's driver
// would wait for its data without an end.
QECode QERefuseAccountChange(std::u16string_view sql);

#pragma once

#include "query/drivers/QEODBC.h"

// Runs SQL that a report may not, such as "CREATE ROLE". Returns the first value of its result.
inline QEResult<KTString> askServer(QEDatabase& database, std::string_view sql)
{
    return static_cast<QEODBCDatabase&>(database).ask(KTString::fromUtf8(sql));
}

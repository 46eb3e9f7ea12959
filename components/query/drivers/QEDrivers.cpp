#include "query/drivers/QEDrivers.h"

std::span<const QEDriver* const> QEGetDrivers()
{
    static const QEDriver* const drivers[] = {QEGetSQLiteDriver(), QEGetODBCDriver(), QEGetDataObjectDriver()};
    return drivers;
}

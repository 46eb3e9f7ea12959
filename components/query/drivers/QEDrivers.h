#pragma once

#include "query/base/QEDriver.h"

// The drivers that are built in. No other library is ever loaded because a report names it.
std::span<const QEDriver* const> QEGetDrivers();
const QEDriver* QEGetSQLiteDriver(); // "vxdb_sqlite.dll": a data file, opened for reading
const QEDriver* QEGetODBCDriver(); // "vxdb_odbc.dll"
const QEDriver* QEGetDataObjectDriver(); // "vxdb_ado.dll": the fields and rows of an object of the host

// A database in a temporary file, to join what comes from several others. It understands what the SQLite driver does.
class QEScratchDatabase : public QEDatabase {
public:
    // A new table with all rows of a statement that runs. The columns are the first ones of the statement, in their
    // order. Cancelling the statement ends this, too.
    virtual QECode fill(std::u16string_view table, std::span<const QEColumnInfo> columns, QEStatement& running) = 0;
};
QEResult<std::unique_ptr<QEScratchDatabase>> QEOpenScratchDatabase();

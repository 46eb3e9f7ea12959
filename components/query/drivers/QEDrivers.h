#pragma once

#include "query/base/QEDriver.h"

// The built-in drivers. A report can never cause another library to be loaded.
std::span<const QEDriver* const> QEGetDrivers();
const QEDriver* QEGetSQLiteDriver(); // "vxdb_sqlite.dll": a data file, opened for reading
const QEDriver* QEGetODBCDriver(); // "vxdb_odbc.dll"
const QEDriver* QEGetDataObjectDriver(); // "vxdb_ado.dll": the fields and rows of an object of the host

// A temporary SQLite database in which rows from several other databases are joined.
class QEScratchDatabase : public QEDatabase {
public:
    // Creates a table and fills it with all rows of a running statement. `places` says where the statement has each
    // column; without them they are its first ones, in order. Cancelling the statement also stops this.
    virtual QECode fill(std::u16string_view table, std::span<const QEColumnInfo> columns, QEStatement& running,
        std::span<const std::size_t> places = {}) = 0;
};
QEResult<std::unique_ptr<QEScratchDatabase>> QEOpenScratchDatabase();

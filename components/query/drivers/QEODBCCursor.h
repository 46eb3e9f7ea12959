#pragma once

#include "query/drivers/QEODBC.h"

// Some drivers read a whole result into memory before they return its first row. A cursor leaves the result on the
// server and fetches it in pieces. This class writes the statements for that; its owner runs them.
class QEODBCCursor {
public:
    // Returns null if the database has no cursors, or none of that kind for this statement.
    static std::unique_ptr<QEODBCCursor> create(
        QEODBCDatabase&, const KTString& sql, std::size_t columnCount, QEODBCRows);
    virtual ~QEODBCCursor() = default; // frees the rows on the server

    struct Step {
        KTString sql;
        bool takesParameters = true; // those of the statement
    };
    virtual std::vector<Step> writeOpening() const = 0;
    virtual KTString writeFetch(std::size_t rowsBefore, std::size_t rowCount) const = 0;
};

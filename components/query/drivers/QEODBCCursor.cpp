#include "query/drivers/QEODBCCursor.h"

#include "ktlib/base/KTScope.h"
#include "query/base/QESQLScanner.h"

namespace {

// An SQL cursor, which lives in a transaction.
class DeclaredCursor : public QEODBCCursor {
public:
    DeclaredCursor(QEODBCDatabase& database, KTString name, const KTString& sql)
        : m_database(database)
        , m_name(std::move(name))
        , m_sql(sql)
    {
        m_database.holdTransaction();
    }

    ~DeclaredCursor() override
    {
        KTDoIfPossible([this] {
            if (m_database.releaseTransaction()) // Otherwise the cursor has ended with the transaction.
                (void)m_database.askAtEnd(KTString(u"CLOSE ") + m_name);
        });
    }

    std::vector<Step> writeOpening() const override
    {
        return {{KTString(u"DECLARE ") + m_name + u" NO SCROLL CURSOR FOR " + m_sql}};
    }

    KTString writeFetch(std::size_t, std::size_t rowCount) const override
    {
        return KTString(u"FETCH ") + KTString::fromInteger(rowCount) + u" FROM " + m_name;
    }

protected:
    QEODBCDatabase& m_database;
    KTString m_name;
    KTString m_sql;
};

KTString listColumns(std::size_t count)
{
    KTString columns;
    for (std::size_t i = 0; i < count; ++i)
        columns += KTString(i == 0 ? u"c" : u", c") + KTString::fromInteger(i);
    return columns;
}

// PostgreSQL uses one processor for a cursor, and several to fill a table. Groups are computed before the first of them
// arrives anyway. The table goes with the transaction.
class GroupCursor final : public DeclaredCursor {
public:
    GroupCursor(QEODBCDatabase& database, KTString name, const KTString& sql, std::size_t columnCount)
        : DeclaredCursor(database, std::move(name), sql)
        , m_columns(listColumns(columnCount))
    {
    }

    std::vector<Step> writeOpening() const override
    {
        return {{KTString(u"CREATE TEMPORARY TABLE ") + m_name + u" (" + m_columns + u") ON COMMIT DROP AS " + m_sql},
            {KTString(u"DECLARE ") + m_name + u" NO SCROLL CURSOR FOR SELECT * FROM " + m_name, false}};
    }

private:
    KTString m_columns;
};

// A temporary table with numbered rows, for MariaDB, which has cursors only inside procedures.
class TableCursor final : public QEODBCCursor {
public:
    TableCursor(QEODBCDatabase& database, KTString name, const KTString& sql, std::size_t columnCount)
        : m_database(database)
        , m_name(std::move(name))
        , m_sql(sql)
        , m_columns(listColumns(columnCount))
    {
    }

    ~TableCursor() override
    {
        bool isGone = false;
        KTDoIfPossible([&] {
            const QECode code = m_database.askAtEnd(KTString(u"DROP TEMPORARY TABLE IF EXISTS ") + m_name);
            // Users who may not create temporary tables get a database error.
            isGone = code.succeeded() || code == qe::databaseError;
        });
        if (!isGone)
            m_database.noteLeftovers();
    }

    std::vector<Step> writeOpening() const override
    {
        // At the usual isolation level, copying rows would lock them against writers.
        const Step withoutLocks {u"SET TRANSACTION ISOLATION LEVEL READ COMMITTED", false};
        // The columns of a result may have names that a table doesn't allow. The order of a subquery doesn't count, so
        // the rows are added in a step of their own.
        KTString create = KTString(u"CREATE TEMPORARY TABLE ") + m_name
            + u" (n BIGINT AUTO_INCREMENT PRIMARY KEY) ENGINE=MyISAM WITH kt_result (" + m_columns + u") AS (" + m_sql
            + u"\n) SELECT * FROM kt_result LIMIT 0";
        // The numbers must have no gaps, also where servers share a series.
        KTString insert = KTString(u"SET STATEMENT auto_increment_increment = 1, auto_increment_offset = 1 FOR ")
            + u"INSERT INTO " + m_name + u" (" + m_columns + u") " + m_sql;
        return {withoutLocks, {create}, withoutLocks, {insert}};
    }

    KTString writeFetch(std::size_t rowsBefore, std::size_t rowCount) const override
    {
        return KTString(u"SELECT ") + m_columns + u" FROM " + m_name + u" FORCE INDEX (PRIMARY) WHERE n > "
            + KTString::fromInteger(rowsBefore) + u" ORDER BY n LIMIT " + KTString::fromInteger(rowCount);
    }

private:
    QEODBCDatabase& m_database;
    KTString m_name;
    KTString m_sql;
    KTString m_columns;
};

} // namespace

static bool isPlainGrouping(const KTString& sql)
{
    bool isGrouped = false;
    for (const QESQLToken& token : QEScanSQL(sql)) {
        if (token.depth > 0)
            continue;
        isGrouped |= token.isKeyword("GROUP");
        if (token.text == u";" || token.isKeyword("FOR"))
            return false;
    }
    return isGrouped;
}

std::unique_ptr<QEODBCCursor> QEODBCCursor::create(
    QEODBCDatabase& database, const KTString& sql, std::size_t columnCount, QEODBCRows rows)
{
    // Subreports could fill the server's list of locks with tables in the transaction of their main report.
    const bool canStore = database.getServer().cursors == QEODBCServer::Cursors::declared && !database.isInTransaction()
        && isPlainGrouping(sql);
    if (!QEIsSelect(sql) || (rows == QEODBCRows::stored && !canStore))
        return nullptr;
    KTString name = KTString(u"kt_rows_") + KTString::fromInteger(database.takeCursorNumber());
    switch (database.getServer().cursors) {
    case QEODBCServer::Cursors::none:
        break;
    case QEODBCServer::Cursors::declared:
        if (rows == QEODBCRows::stored)
            return std::make_unique<GroupCursor>(database, std::move(name), sql, columnCount);
        return std::make_unique<DeclaredCursor>(database, std::move(name), sql);
    case QEODBCServer::Cursors::temporaryTable:
        return std::make_unique<TableCursor>(database, std::move(name), sql, columnCount);
    }
    return nullptr;
}

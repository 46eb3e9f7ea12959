#include "query/base/QEStatementGuard.h"
#include "query/drivers/QEODBC.h"

// What MariaDB and MySQL do in their own way.

namespace {

// The ODBC type of a column or parameter.
static KTString writeType()
{
    static constexpr std::pair<std::u16string_view, SQLSMALLINT> types[] = {{u"tinyint", SQL_TINYINT},
        {u"smallint", SQL_SMALLINT}, {u"year", SQL_SMALLINT}, {u"mediumint", SQL_INTEGER}, {u"int", SQL_INTEGER},
        {u"bigint", SQL_BIGINT}, {u"decimal", SQL_DECIMAL}, {u"binary", SQL_BINARY}, {u"varbinary", SQL_VARBINARY},
        {u"char", SQL_WCHAR}, {u"uuid", SQL_GUID}, {u"inet4", SQL_WCHAR}, {u"inet6", SQL_WCHAR}, {u"enum", SQL_WCHAR},
        {u"set", SQL_WCHAR}, {u"varchar", SQL_WVARCHAR}, {u"tinytext", SQL_WLONGVARCHAR}, {u"text", SQL_WLONGVARCHAR},
        {u"mediumtext", SQL_WLONGVARCHAR}, {u"longtext", SQL_WLONGVARCHAR}, {u"date", SQL_TYPE_DATE},
        {u"time", SQL_TYPE_TIME}, {u"datetime", SQL_TYPE_TIMESTAMP}, {u"timestamp", SQL_TYPE_TIMESTAMP}};
    KTString sql = u"CASE DATA_TYPE";
    for (const auto& [name, type] : types)
        sql += KTString(u" WHEN '") + name + u"' THEN " + KTString::fromInteger(type);
    return sql + u" WHEN 'bit' THEN IF(NUMERIC_PRECISION = 1, " + KTString::fromInteger(SQL_BIT) + u", "
        + KTString::fromInteger(SQL_BINARY) + u") WHEN 'float' THEN " + KTString::fromInteger(SQL_REAL)
        + u" WHEN 'double' THEN IF(NUMERIC_SCALE IS NULL, " + KTString::fromInteger(SQL_DOUBLE) + u", "
        + KTString::fromInteger(SQL_DECIMAL) + u") ELSE " + KTString::fromInteger(SQL_LONGVARBINARY) + u" END";
}

// The catalogue functions of MariaDB's driver crash when the connection breaks in the middle of an answer, so
// statements take their place.
class MySQLDatabase final : public QEODBCDatabase {
public:
    MySQLDatabase(QEODBCConnection connection, QEODBCServer server)
        : QEODBCDatabase(std::move(connection), std::move(server))
    {
        m_readsLongValuesInBlocks = false; // The driver loses some there.
    }

private:
    QECode adaptToServer() override
    {
        m_hasWrongCharacterSet = TRY(ask(u"SELECT @@character_set_client")) != u"utf8mb4";
        m_connectionId = TRY(ask(u"SELECT CONNECTION_ID()"));
        m_catalogue = TRY(ask(u"SELECT DATABASE()")); // as the catalogue writes it, which may be in small letters
        const KTString modes = TRY(ask(u"SELECT @@sql_mode"));
        QEDialect& dialect = m_server.dialect;
        dialect.isInDatabaseOfMySQL = QEIsOfMySQL(m_catalogue);
        dialect.hasBackslashEscapes = modes.find(u"NO_BACKSLASH_ESCAPES") == KTString::notFound;
        dialect.hasDoubleQuotedTexts = modes.find(u"ANSI_QUOTES") == KTString::notFound;
        dialect.joinsTextsByPipes = modes.find(u"PIPES_AS_CONCAT") != KTString::notFound;
        return {};
    }

    // The driver's own cancel closes a statement under its reader's hands.
    void stop(SQLHSTMT) const override { askBeside(u"KILL QUERY " + m_connectionId); }

    QEResult<std::vector<KTString>> getSearchPath() override
    {
        return m_catalogue.isEmpty() ? std::vector<KTString>() : std::vector {m_catalogue};
    }

    QEResult<Rows> askForTables(const KTString& name) const override
    {
        const KTString sql = u"SELECT TABLE_SCHEMA, NULL, TABLE_NAME,"
                             u" IF(TABLE_TYPE = 'SYSTEM VERSIONED', 'TABLE', TABLE_TYPE), TABLE_COMMENT"
                             u" FROM information_schema.TABLES";
        if (name.isEmpty())
            return select(5, sql + u" ORDER BY 1, 3", {});
        return select(5, sql + u" WHERE TABLE_NAME = ? ORDER BY 1, 3", {&name, 1});
    }

    QEResult<Rows> askForProcedures(const KTString& name) const override
    {
        const KTString sql = u"SELECT ROUTINE_SCHEMA, NULL, SPECIFIC_NAME FROM information_schema.ROUTINES"
                             u" WHERE ROUTINE_SCHEMA = DATABASE()";
        if (name.isEmpty())
            return select(3, sql + u" ORDER BY 1, 3", {});
        // A name with its database can mean another one than the open.
        return select(3, sql + u" OR SPECIFIC_NAME = ? ORDER BY 1, 3", {&name, 1});
    }

    QEResult<Rows> askForColumns(const QETableInfo& table) const override
    {
        const KTString sql = KTString(u"SELECT TABLE_SCHEMA, NULL, COLUMN_NAME, ") + writeType()
            + u", CASE WHEN DATA_TYPE = 'bit' AND EXISTS (SELECT 1 FROM information_schema.VIEWS v"
              u" WHERE v.TABLE_SCHEMA = COLUMNS.TABLE_SCHEMA AND v.TABLE_NAME = COLUMNS.TABLE_NAME) THEN 'binary'"
              u" ELSE CONCAT(DATA_TYPE, IF(COLUMN_TYPE LIKE '%unsigned%', ' unsigned', '')) END,"
              u" COALESCE(CHARACTER_MAXIMUM_LENGTH, IF(DATA_TYPE IN ('uuid', 'inet4', 'inet6'), 45, 0)), COLUMN_COMMENT"
              u" FROM information_schema.COLUMNS WHERE TABLE_SCHEMA = COALESCE(?, DATABASE()) AND TABLE_NAME = ?"
              u" ORDER BY ORDINAL_POSITION";
        return select(7, sql, placeOf(table));
    }

    QEResult<Rows> askForIndexes(const QETableInfo& table) const override
    {
        const KTString sql = u"SELECT NON_UNIQUE, INDEX_NAME, COLUMN_NAME FROM information_schema.STATISTICS"
                             u" WHERE TABLE_SCHEMA = COALESCE(?, DATABASE()) AND TABLE_NAME = ?"
                             u" ORDER BY NON_UNIQUE, INDEX_NAME, SEQ_IN_INDEX";
        return select(3, sql, placeOf(table));
    }

    QEResult<Rows> askForParameters(const QETableInfo& procedure) const override
    {
        const KTString sql = KTString(u"SELECT PARAMETER_NAME, CASE PARAMETER_MODE WHEN 'IN' THEN ")
            + KTString::fromInteger(SQL_PARAM_INPUT) + u" WHEN 'INOUT' THEN "
            + KTString::fromInteger(SQL_PARAM_INPUT_OUTPUT) + u" WHEN 'OUT' THEN "
            + KTString::fromInteger(SQL_PARAM_OUTPUT) + u" ELSE " + KTString::fromInteger(SQL_RETURN_VALUE) + u" END, "
            + writeType()
            + u", DATA_TYPE, COALESCE(CHARACTER_MAXIMUM_LENGTH, 0) FROM information_schema.PARAMETERS"
              u" WHERE SPECIFIC_SCHEMA = COALESCE(?, DATABASE()) AND SPECIFIC_NAME = ?"
              u" AND ROUTINE_TYPE = (SELECT MAX(ROUTINE_TYPE) FROM information_schema.ROUTINES r" // before a function
              u" WHERE r.ROUTINE_SCHEMA = SPECIFIC_SCHEMA AND r.SPECIFIC_NAME = PARAMETERS.SPECIFIC_NAME)"
              u" ORDER BY ORDINAL_POSITION";
        return select(5, sql, placeOf(procedure));
    }

    KTString m_connectionId; // by which another connection can stop our statement
};

} // namespace

std::unique_ptr<QEODBCDatabase> QEODBCMakeMySQL(QEODBCConnection connection, QEODBCServer server)
{
    return std::make_unique<MySQLDatabase>(std::move(connection), std::move(server));
}

#include "platform/threads/ConnectionHold.h"
#include "query/drivers/QEODBC.h"

// What PostgreSQL does in its own way.

namespace {

// The driver's catalogue function for parameters crashes when the connection breaks in the middle of an answer, so
// statements take the place of such functions. Only the columns of tables still come from one, since the driver and its
// settings decide on their types.
class PostgreSQLDatabase final : public QEODBCDatabase {
public:
    using QEODBCDatabase::QEODBCDatabase;

private:
    QECode adaptToServer() override
    {
        // The driver reads dates in this form alone, but lets a connection text choose another one. Some servers speak
        // PostgreSQL's protocol without having these functions. They only miss these cancels.
        QEResult<KTString> id = ask(u"SELECT pg_backend_pid() FROM set_config('DateStyle', 'ISO', false)");
        if (id.succeeded())
            m_connectionId = id.take();
        QEResult<KTString> standard = ask(u"SHOW standard_conforming_strings");
        m_server.dialect.hasBackslashEscapes = standard.succeeded() && *standard == u"off";
        return {};
    }

    QEResult<std::unique_ptr<QEStatement>> prepare(std::u16string_view sql) override
    {
        m_cancelCount = 0;
        return QEODBCDatabase::prepare(sql);
    }

    // Preparing a statement waits until nobody has locked its tables, and the driver ignores a cancel meanwhile.
    void cancel() override
    {
        if (m_connectionId.isEmpty() || !std::has_single_bit(++m_cancelCount))
            return;
        // If the server is reached through a pool of connections, another client may be using the one that has our id.
        KTString ownPorts = u"0";
        for (const plat::Connection& connection : plat::listConnections())
            ownPorts += u", " + KTString::fromInteger(connection.port);
        askBeside(
            u"SELECT pg_cancel_backend(pid) FROM pg_stat_activity WHERE wait_event_type = 'Lock' AND client_port IN ("
            + ownPorts + u") AND pid = " + m_connectionId);
    }

    // The driver writes names into the queries of catalogue functions. It quotes them for UTF-8, but a report's own SQL
    // may have made the server read texts in another character set, where a part of a letter can hide the quote. So
    // this comes before each of them.
    QECode restoreCharacterSet() const { return ask(u"SET client_encoding TO 'UTF8'").code(); }

    // Users name types of their own, and "_text" is an array.
    bool isNameOfText(const KTString& type) const override
    {
        static constexpr std::u16string_view names[] = {u"text", u"varchar", u"bpchar", u"char", u"name", u"citext"};
        return std::ranges::any_of(names, [&](auto each) { return type.equalsNoCase(each); });
    }

    QEResult<std::vector<KTString>> getSearchPath() override
    {
        std::vector<KTString> path;
        for (auto& row : TRY(select(1, u"SELECT unnest(current_schemas(FALSE))", {})))
            path.push_back(std::move(row[0]));
        return path;
    }

    // The current schema alone is searched for a name.
    QEResult<Rows> askForTables(const KTString& name) const override
    {
        const KTString sql =
            u"SELECT NULL, nspname, relname, CASE WHEN relkind IN ('m', 'v') THEN 'VIEW' ELSE 'TABLE' END,"
            u" NULL FROM pg_catalog.pg_namespace s, pg_catalog.pg_class WHERE s.oid = relnamespace"
            u" AND relkind IN ('f', 'm', 'p', 'r', 'v') AND nspname !~ '^(pg_|information_schema$)'";
        if (name.isEmpty())
            return select(5, sql + u" ORDER BY 2, 3", {});
        const std::u16string_view ofName =
            u" AND nspname = COALESCE(current_schema(), nspname) AND relname = CAST(? AS TEXT) ORDER BY 2, 3";
        return select(5, sql + ofName, {&name, 1});
    }

    QEResult<Rows> askForProcedures(const KTString& name) const override
    {
        const KTString sql = u"SELECT NULL, nspname, proname FROM pg_catalog.pg_namespace s, pg_catalog.pg_proc"
                             u" WHERE s.oid = pronamespace";
        if (name.isEmpty())
            return select(3, sql, {});
        const std::u16string_view ofName =
            u" AND nspname = COALESCE(current_schema(), nspname) AND proname = CAST(? AS TEXT)";
        return select(3, sql + ofName, {&name, 1});
    }

    QEResult<Rows> askForColumns(const QETableInfo& table) const override
    {
        QETableInfo place = table;
        if (place.qualifiers.empty()) { // The driver looks into the first of the path.
            const KTString visible = u"SELECT nspname FROM pg_catalog.pg_namespace s, pg_catalog.pg_class t"
                                     u" WHERE s.oid = relnamespace AND relname = CAST(? AS TEXT)"
                                     u" AND relkind IN ('f', 'm', 'p', 'r', 'v') AND pg_table_is_visible(t.oid)";
            for (auto& row : TRY(select(1, visible, {&table.name, 1})))
                place.qualifiers = std::move(row);
        }
        TRY(restoreCharacterSet());
        return QEODBCDatabase::askForColumns(place);
    }

    QEResult<Rows> askForIndexes(const QETableInfo& table) const override
    {
        const KTString sql =
            u"SELECT CASE WHEN indisunique THEN 0 ELSE 1 END, x.relname,"
            u" COALESCE(a.attname, pg_get_indexdef(indexrelid, part.attnum, TRUE)) FROM pg_catalog.pg_index"
            u" JOIN pg_catalog.pg_class t ON t.oid = indrelid JOIN pg_catalog.pg_namespace s ON s.oid = t.relnamespace"
            u" JOIN pg_catalog.pg_class x ON x.oid = indexrelid"
            u" JOIN pg_catalog.pg_attribute part ON part.attrelid = x.oid"
            u" LEFT JOIN pg_catalog.pg_attribute a ON a.attrelid = t.oid AND a.attnum = indkey[part.attnum - 1]"
            u" WHERE s.nspname = COALESCE(CAST(? AS TEXT), current_schema(), s.nspname) AND t.relname = CAST(? AS TEXT)"
            u" ORDER BY indisprimary DESC, indisunique, x.relname, part.attnum";
        return select(3, sql, placeOf(table));
    }

    // Of several functions with one name, the first is meant. Their types are those that the driver gives to columns.
    QEResult<std::vector<QEParameterInfo>> getParameters(const QETableInfo& procedure) override
    {
        const KTString sql =
            u"WITH f AS (SELECT p.* FROM pg_catalog.pg_proc p JOIN pg_catalog.pg_namespace s ON s.oid = p.pronamespace"
            u" WHERE s.nspname = COALESCE(CAST(? AS TEXT), s.nspname) AND p.proname = CAST(? AS TEXT)"
            u" ORDER BY s.nspname, p.oid LIMIT 1),"
            u" parts AS (SELECT 0 AS place, '' AS name, 'r' AS mode, prorettype AS type FROM f"
            u" WHERE proallargtypes IS NULL UNION ALL"
            u" SELECT place, COALESCE(NULLIF(proargnames[place], ''), '$' || place), COALESCE(proargmodes[place], 'i'),"
            u" a.type FROM f,"
            u" UNNEST(COALESCE(proallargtypes, CAST(proargtypes AS OID[]))) WITH ORDINALITY AS a(type, place))"
            u" SELECT name, mode, CASE typtype WHEN 'p' THEN 'text' ELSE FORMAT_TYPE(t.oid, NULL) END"
            u" FROM parts JOIN pg_catalog.pg_type t ON t.oid = parts.type"
            u" WHERE mode <> 't' AND NOT (mode = 'r' AND typtype IN ('c', 'p')) ORDER BY place";
        std::vector<QEParameterInfo> parameters;
        KTString types;
        for (const auto& row : TRY(select(3, sql, placeOf(procedure)))) {
            const QEDirection direction = row[1] == u"r" ? QEDirection::returned
                : row[1] == u"o"                         ? QEDirection::output
                : row[1] == u"b"                         ? QEDirection::inputOutput
                                                         : QEDirection::input;
            parameters.push_back({.name = row[0], .direction = direction});
            types += (types.isEmpty() ? u"SELECT CAST(NULL AS " : u", CAST(NULL AS ") + row[2] + u")";
        }
        if (parameters.empty())
            return parameters;
        const std::unique_ptr<QEStatement> statement = TRY(prepare(types));
        for (std::size_t i = 0; i < parameters.size(); ++i) {
            parameters[i].type = statement->getColumns()[i].type;
            parameters[i].length = statement->getColumns()[i].length;
        }
        return parameters;
    }

    KTString m_connectionId; // by which another connection can stop what this one prepares
    std::atomic<std::uint32_t> m_cancelCount = 0; // since a statement is being prepared
};

} // namespace

std::unique_ptr<QEODBCDatabase> QEODBCMakePostgreSQL(QEODBCConnection connection, QEODBCServer server)
{
    return std::make_unique<PostgreSQLDatabase>(std::move(connection), std::move(server));
}

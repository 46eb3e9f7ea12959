/*
 * Supplies what prompting needs to read lists of values: numbers that stand for connections, and a
 * picture of the report's tables and links. buildReportObjectSourceContext first collects the
 * usable tables through buildTableItems and then keeps the links between them, so the links depend
 * on where the table list ended. Handles live with the report document, not with a single prompt.
 */
#include "data/parameters/DBPromptingServices.h"

#include "data/DBDatabaseDefinition.h"
#include "ktlib/base/KTError.h"
#include "messages/database.h"
#include "messages/ktlib.h"
#include "query/stored/QEQueryDefinition.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"

// --- Handles

DBHandleTable& DBHandleTable::of(const DBDatabaseDefinition& definition)
{
    return definition.getOwner().getReportDocument().attachments.get<DBHandleTable>();
}

KTResult<std::uint32_t> DBHandleTable::registerHandle(QERef<QEConnectionInfo> connection)
{
    // There are UINT32_MAX usable numbers, as 0 is not one of them. Without this check the loop
    // below would never end once all were taken.
    if (m_connections.size() >= UINT32_MAX)
        return KTRStoreError(codes::memoryFull);
    // After 4294967295 the counter wraps to 0, which is skipped, and numbers still in use are
    // passed over.
    while (m_next == 0 || m_connections.contains(m_next))
        ++m_next;
    m_connections.emplace(m_next, std::move(connection));
    return m_next++;
}

KTResult<QERef<QEConnectionInfo>> DBHandleTable::findHandle(std::uint32_t handle) const
{
    auto found = m_connections.find(handle);
    if (found == m_connections.end() || !found->second)
        return KTRStoreError(codes::noMatchingConnection);
    return found->second;
}

// The number stays valid and leads to the new connection from now on. An unknown number is an
// error; it is not registered.
KTCode DBHandleTable::replaceHandle(std::uint32_t handle, QERef<QEConnectionInfo> connection)
{
    auto found = m_connections.find(handle);
    if (found == m_connections.end())
        return KTRStoreError(codes::noMatchingConnection);
    found->second = std::move(connection);
    return success;
}

// --- Tables

KTCode setServerDescription(const DBConnectionInfo& connection, DBTableItem& item)
{
    const QEQueryDefinition query = TRY(connection.getQueryDefinition());
    // The database is taken from the query's first table, so a query without tables can't be
    // described. The item is still untouched at this point.
    if (query.tables.empty())
        return KTRStoreError(codes::notSupported);
    const QEConnectionInfo& database = query.tables.front()->getConnection();
    item.queryText = query.getSQLText();
    item.serverDescription = plat::makeObject<QEPropertyBag>();
    item.serverDescription->set(u"QE_ServerDescription", connection.getServerAndDatabaseName().server);
    QEPropertyBag& privateData = item.serverDescription->set(u"Private Data", {}).getChildren();
    privateData.set(u"Database DLL", database.getDriverName());
    QEPropertyBag& logon = privateData.set(u"QE_LogonProperties", {}).getChildren();
    logon.set(u"Database DLL", database.getDriverName());
    for (const auto& property : database.getLogonProperties().getProperties()) {
        // The properties are copied, so the item's bag doesn't share them with the query's
        // connection. Passwords and other secrets must not get into it.
        if (!property->isSecret())
            logon.add(property->copy());
    }
    return success;
}

static bool servesListsOfValues(const DBConnectionInfo& connection)
{
    // A stored query serves lists only if it has no repository address; other connections are
    // judged by their driver.
    if (connection.usesDriver(db::queryDriver))
        return connection.getAttributeValue(db::repositoryUri).isEmpty();
    return !connection.usesDriver(u"vxdb_tradelens.dll") && !connection.usesDriver(u"vxdb_zeduzuzu.dll");
}

// Returns the first connection seen that reaches the same database.
static DBConnectionInfo addDistinctConnection(const DBConnectionInfo& connection, std::vector<DBConnectionInfo>& seen)
{
    // If the first and third table reach the same database, the third gets the connection of the
    // first, and the list of seen connections doesn't grow.
    auto equal = std::ranges::find_if(seen, [&](const auto& other) { return connection.isSameConnection(other); });
    return equal == seen.end() ? seen.emplace_back(connection) : *equal;
}

std::vector<DBTableItem> buildTableItems(const DBDatabaseDefinition& definition)
{
    std::vector<DBTableItem> items;
    std::vector<DBConnectionInfo> seen;
    for (const auto& table : definition.getTableList()) {
        const DBConnectionInfo connection = table->getConnectionInfo();
        // The list stops here rather than skipping the table: if the second of three tables can't
        // serve lists, just the first is returned.
        if (!servesListsOfValues(connection))
            break;
        items.push_back({.table = *table, .connection = addDistinctConnection(connection, seen)});
        if (connection.usesDriver(db::queryDriver) && setServerDescription(connection, items.back()).failed())
            KTRIgnoreError(); // the table can be read without it
    }
    return items;
}

DBSourceContext buildReportObjectSourceContext(const DBDatabaseDefinition& definition)
{
    DBSourceContext context {.items = buildTableItems(definition)};
    for (const DBTableLink& link : definition.getLinks()) {
        // Both ends of a link must be among the items. A count of 1 means that the other table was
        // cut off, and the link would lead nowhere.
        if (std::ranges::count_if(context.items, [&](const auto& item) { return link.touches(item.table); }) == 2)
            context.links.push_back(link);
    }
    return context;
}

// The table is found by its name in the report, without regard to case. An unknown table gives
// nullopt, not an error.
std::optional<DBDatabaseField> DBSourceContext::findField(const KTString& table, const KTString& column) const
{
    auto item = std::ranges::find_if(items, [&](const auto& each) { return each.table.getName().equalsNoCase(table); });
    return item == items.end() ? std::nullopt : item->table.findField(column);
}

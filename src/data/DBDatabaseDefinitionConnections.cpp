// The report's connections: logging on, and what they can do.
#include "data/DBDatabaseDefinition.h"
#include "data/DBErrors.h"
#include "data/connections/DBLogOn.h"
#include "data/reading/DBDatabaseQuery.h"
#include "ktlib/base/KTError.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "messages/database.h"
#include "messages/ktlib.h"
#include "query/stored/QEQueryDefinition.h"

static void addOnce(std::vector<DBConnectionInfo>& connections, QEConnectionInfo& connection)
{
    if (std::ranges::none_of(connections, [&](const auto& each) { return &each.getConnection() == &connection; }))
        connections.emplace_back(&connection);
}

DBConnectionInfo DBDatabaseDefinition::makeConnectionInfo() const
{
    QERef<QEConnectionInfo> connection = m_root->makeConnectionInfo();
    connection->setReportFolder(getReportFolder());
    return DBConnectionInfo(std::move(connection));
}

std::vector<DBConnectionInfo> DBDatabaseDefinition::collectConnections() const
{
    std::vector<DBConnectionInfo> connections;
    for (const auto& table : m_tables)
        addOnce(connections, table->getEngineTable().getConnection());
    return connections;
}

std::optional<DBConnectionInfo> DBDatabaseDefinition::getFirstTableConnectionInfo() const
{
    return m_tables.empty() ? std::nullopt : std::optional(m_tables.front()->getConnectionInfo());
}

// --- Logging on and off

KTCode DBDatabaseDefinition::openConnections()
{
    std::vector<DBConnectionInfo> connections;
    for (const auto& table : m_tables) {
        if (table->needsConnection())
            addOnce(connections, table->getEngineTable().getConnection());
    }
    DiagnosticLogger log;
    if (log.isLoggingEnabled()) {
        log.InitDiagnosticLogger(u"Opening database connections");
        log.addInformation(u"Number of tables in report", static_cast<std::int32_t>(m_tables.size()));
        log.addInformation(u"Number of connections in report", static_cast<std::int32_t>(connections.size()));
    }
    for (const DBConnectionInfo& connection : connections)
        TRY(connection.logOn(this));
    return success;
}

// A driver may notice that only when a statement has failed.
bool DBDatabaseDefinition::hasLostConnection() const
{
    return std::ranges::any_of(collectConnections(), [](const DBConnectionInfo& connection) {
        QESession* const session = connection.getConnection().getSession();
        return session && !session->isAlive();
    });
}

void DBDatabaseDefinition::logOffConnections()
{
    for (const DBConnectionInfo& connection : collectConnections())
        connection.logOff();
}

// Returns whether two connections name the same database and user. One of them may lack the password.
static bool isSameLogon(const QEConnectionInfo& a, const QEConnectionInfo& b)
{
    QELogon first = a.getLogon();
    QELogon second = b.getLogon();
    if (first.password.isEmpty() || second.password.isEmpty())
        first.password = second.password = {};
    return a.getDriverName().equalsNoCase(b.getDriverName()) && first.matches(second, true)
        && second.matches(first, true);
}

KTResult<DBConnectionInfo> DBDatabaseDefinition::logOnNewConnection(const DBConnectionInfo& connection)
{
    connection.chooseDriverForProvider();
    TRY(connection.logOn(this));

    // What it took over from a host's logon is recorded, so that the saved report can log on by itself.
    QELogon own = connection.getConnection().getLogon();
    const QELogon& opened = connection.getConnection().getSession()->getLogon();
    if (own.database.isEmpty() && !opened.database.isEmpty())
        connection.setAttributeValue(db::databaseName, opened.database);
    if (own.user.isEmpty() && !opened.user.isEmpty())
        connection.setAttributeValue(db::userId, opened.user);
    for (const auto& [name, value] : opened.options) {
        if (std::ranges::none_of(own.options, [&](const auto& option) { return option.first.equalsNoCase(name); }))
            connection.setAttributeValue(name, value);
    }

    for (const DBConnectionInfo& existing : collectConnections()) {
        if (!isSameLogon(existing.getConnection(), connection.getConnection()))
            continue;
        if (!own.password.isEmpty() && existing.getConnection().getLogon().password.isEmpty())
            existing.setAttributeValue(db::password, own.password);
        TRY(existing.logOn(this));
        return existing;
    }
    return connection;
}

KTResult<DBConnectionInfo> DBDatabaseDefinition::getTableConnection(std::size_t index) const
{
    if (index >= m_tables.size())
        return KTRStoreError(codes::tableNotFound);
    return m_tables[index]->getConnectionInfo();
}

KTResult<DBDatabaseDefinition::LogOnInfo> DBDatabaseDefinition::getTableLogOnInfo(std::size_t index) const
{
    DBConnectionInfo connection = TRY(getTableConnection(index));
    if (!connection.usesDriver(db::queryDriver))
        return LogOnInfo {connection.getDllName(), connection.getServerAndDatabaseName()};

    // A stored query reports the database that it reads, with the values that the host has replaced.
    DBConnectionInfo root(&TRY(connection.getQueryDefinition()).tables.front()->getConnection());
    root.setLogOnInfo({connection.getAttributeValue(db::serverName), connection.getAttributeValue(db::databaseName),
                          connection.getAttributeValue(db::userId)},
        {});
    return LogOnInfo {connection.getDllName(), root.getServerAndDatabaseName()};
}

KTCode DBDatabaseDefinition::setTableLogOnInfo(
    std::size_t index, const DBConnectionInfo::Names& names, const KTString& password)
{
    TRY(getTableConnection(index)).setLogOnInfo(names, password);
    return success;
}

KTResult<KTString> DBDatabaseDefinition::getSessionUserId(std::size_t index) const
{
    return TRY(getTableConnection(index)).getSessionUserId();
}

KTCode DBDatabaseDefinition::setSessionInfo(std::size_t index, const KTString& user, const KTString& password)
{
    TRY(getTableConnection(index)).setSessionInfo(user, password);
    return success;
}

KTCode DBDatabaseDefinition::testConnectivity(std::size_t index)
{
    DBConnectionInfo connection = TRY(getTableConnection(index));
    return m_tables[index]->needsConnection() ? connection.logOn(this) : success;
}

// --- Drivers

KTCode DBDatabaseDefinition::convertDatabaseDriver(const KTString& name, const std::function<KTCode()>& check)
{
    DBConnectionInfo probe = makeConnectionInfo();
    probe.setDllName(mapToQueryEngineDriver(name));
    if (probe.getDllName().isEmpty())
        return KTRStoreError(codes::notSupported);
    if (!m_root->findDriver(probe.getDllName()))
        return KTRStoreErrorAt(probe.getDllName(), codes::dataObjectInaccessible);
    std::vector<std::pair<DBConnectionInfo, KTString>> drivers;
    std::vector<std::pair<QERef<QETable>, QETableInfo>> places;
    for (const DBConnectionInfo& connection : collectConnections())
        drivers.emplace_back(connection, connection.getDllName());
    for (const auto& table : m_tables)
        places.emplace_back(&table->getEngineTable(), table->getEngineTable().getPlace());

    for (const auto& [connection, formerDriver] : drivers)
        setDriver(connection, probe.getDllName());
    KTCode code = check ? check() : success;
    if (code.failed()) {
        for (const auto& [connection, formerDriver] : drivers)
            setDriver(connection, formerDriver);
        for (auto& [table, place] : places)
            table->setPlace(std::move(place));
    }
    return code;
}

void DBDatabaseDefinition::setDriver(const DBConnectionInfo& connection, std::u16string_view name)
{
    connection.setDllName(name);
    const QEDriver* driver = m_root->findDriver(connection.getDllName());
    for (const auto& table : m_tables) {
        if (!table->getConnectionInfo().isSameObject(connection))
            continue;
        QETable& engineTable = table->getEngineTable();
        engineTable.setConnection(&connection.getConnection()); // Another driver may qualify its name differently.
        if (driver && driver->usesFiles())
            engineTable.setLocation(table->getLocation()); // A data file has no catalogues or schemas.
    }
}

bool DBDatabaseDefinition::checkConnectionState() const
{
    return m_tables.empty() || m_tables.front()->getConnectionInfo().isActive();
}

bool DBDatabaseDefinition::usesDataLayer()
{
    if (!m_usesDataLayer) {
        m_usesDataLayer = std::ranges::any_of(
            collectConnections(), [](const DBConnectionInfo& each) { return each.usesDriver(u"vxdb_zeduzuzu.dll"); });
    }
    return *m_usesDataLayer;
}

bool DBDatabaseDefinition::usesRepositoryQueries() const
{
    return std::ranges::any_of(collectConnections(), [](const DBConnectionInfo& each) {
        return each.usesDriver(db::queryDriver) && !each.getAttributeValue(db::repositoryUri).isEmpty();
    });
}

// --- Capabilities

static constexpr std::u16string_view capabilityNames[] = {
    u"Can Push Down Sorting",
    u"Can Push Down Grouping",
    u"Can Push Down Selection",
    u"Can Push Down Or Selections",
    u"Can Push Down Select Is Null",
    u"Can Do Select Distinct",
    u"Expressions Supported",
    u"Can Execute Asynchronously",
    u"Apply Inner Joins First",
    u"Links Are Read Only",
    u"Tables Are Table Joined",
    u"Left Outer Joins Are Supported",
    u"Right Outer Joins Are Supported",
    u"Full Outer Joins Are Supported",
    u"Union Joins Are Supported",
    u"Cross Joins Are Supported",
    u"Can Verify Inexpensively",
    u"Can Handle Parameterized Command",
};

// Returns the one connection whose capabilities count, or nothing if there are none or several.
std::optional<DBConnectionInfo> DBDatabaseDefinition::findAnsweringConnection(const DBCapabilityOptions& options) const
{
    if (!usesSeveralConnections())
        return getFirstTableConnectionInfo();
    if (!options.usedFieldsOnly)
        return std::nullopt;
    std::vector<DBConnectionInfo> connections;
    for (const DBDatabaseField& field : getUsedFields())
        addOnce(connections, field.getEngineTable().getConnection());
    if (connections.empty())
        return getFirstTableConnectionInfo();
    return connections.size() == 1 ? std::optional(connections.front()) : std::nullopt;
}

KTResult<bool> DBDatabaseDefinition::checkCapability(DBCapability capability, const DBCapabilityOptions& options)
{
    std::optional<DBConnectionInfo> connection = findAnsweringConnection(options);
    auto isPlain = [](const auto& table) { return !table->isCommand() && !table->isStoredProcedure(); };
    if (!connection || std::ranges::any_of(m_links, &DBTableLink::isLookup)
        || (capability != DBCapability::executeAsynchronously && !std::ranges::all_of(m_tables, isPlain)))
        return false;
    std::size_t index = static_cast<std::size_t>(capability) - 1;
    if (index >= std::size(capabilityNames))
        return KTRStoreError(codes::notSupported);
    bool hasEditedRows = sqlOverrides.from.isSet || sqlOverrides.where.isSet;
    if ((hasEditedRows && capability <= DBCapability::pushDownSelection)
        || (sqlOverrides.orderBy.isSet && capability == DBCapability::pushDownSorting))
        return false;

    std::u16string_view name = capabilityNames[index];
    if (!connection->getConnection().getCapabilities().find(name))
        TRY(connection->logOn(this));
    const QEQuery* query = options.query ? options.query->getEngineQuery() : nullptr;
    QERef<QEPropertyBag> ofQuery = query ? query->getCapabilities() : nullptr;
    if (ofQuery && ofQuery->find(name))
        return ofQuery->getFlag(name);
    return connection->hasCapability(name);
}

bool DBDatabaseDefinition::fieldsForbidServerSort() const
{
    return std::ranges::any_of(
        getUsedFields(), [](const auto& field) { return !field.getEngineField().isComparable(); });
}

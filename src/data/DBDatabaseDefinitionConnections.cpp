// What the report's connections can do, and their drivers.
#include "data/DBDatabaseDefinition.h"
#include "data/connections/DBLogOn.h"
#include "data/reading/DBDatabaseQuery.h"
#include "ktlib/base/KTError.h"
#include "ktlib/base/KTScope.h"
#include "messages/database.h"
#include "messages/ktlib.h"

// Switches the report to another database driver and answers what its connections are able to do.
// A driver change puts the new name on the connections, reattaches their tables through setDriver
// and restores the former state if the caller's check fails. A capability question first looks for
// the one connection that can answer, then weighs links, tables and edited SQL, and after that
// asks the query or the connection, which may need a logon.
DBConnectionInfo DBDatabaseDefinition::makeConnectionInfo() const
{
    QERef<QEConnectionInfo> connection = m_root->makeConnectionInfo();
    if (!getReportFolder().isEmpty())
        connection->setReportFolder(getReportFolder());
    return DBConnectionInfo(std::move(connection));
}

// --- Drivers

KTCode DBDatabaseDefinition::convertDatabaseDriver(const KTString& name, const std::function<KTCode()>& check)
{
    // Names are mapped and looked up on this separate connection, so an unsupported name or a
    // missing driver is refused before any connection of the report has changed.
    const DBConnectionInfo probe = makeConnectionInfo();
    probe.setDllName(mapToQueryEngineDriver(name));
    if (probe.getDllName().isEmpty())
        return KTRStoreError(codes::notSupported);
    if (!m_root->findDriver(probe.getDllName()))
        return KTRStoreErrorAt(probe.getDllName(), codes::dataObjectInaccessible);
    std::vector<std::pair<DBConnectionInfo, KTString>> drivers;
    std::vector<std::pair<QERef<QETable>, QETableInfo>> places;
    for (const DBConnectionInfo& connection : logon.collectConnections())
        drivers.emplace_back(connection, connection.getDllName());
    for (const auto& table : m_tables)
        places.emplace_back(&table->getEngineTable(), table->getEngineTable().getPlace());

    bool isConverted = false;
    // Runs on every way out of the function. Drivers go back first, because setDriver may set a
    // table's location again; the saved places follow and have the last word. It captures by
    // reference, so it must stay declared below drivers, places and isConverted.
    const KTAtEnd end([&] {
        if (isConverted)
            return;
        for (const auto& [connection, formerDriver] : drivers)
            setDriver(connection, formerDriver);
        for (auto& [table, place] : places)
            table->setPlace(std::move(place));
    });
    for (const auto& [connection, formerDriver] : drivers)
        setDriver(connection, probe.getDllName());
    // The check sees the report with the new driver already in place. Without a check the change
    // simply stands.
    const KTCode code = check ? check() : success;
    isConverted = !code.failed();
    return code;
}

void DBDatabaseDefinition::setDriver(const DBConnectionInfo& connection, std::u16string_view name)
{
    connection.setDllName(name);
    // A driver that is not found gives null here, and the tables then keep their locations.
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

bool DBDatabaseDefinition::usesDataLayer()
{
    // The connections are searched on the first call; while m_usesDataLayer holds a value, that
    // answer is returned again.
    if (!m_usesDataLayer) {
        m_usesDataLayer = std::ranges::any_of(logon.collectConnections(),
            [](const DBConnectionInfo& each) { return each.usesDriver(u"vxdb_zeduzuzu.dll"); });
    }
    return *m_usesDataLayer;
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
    if (!logon.usesSeveralConnections())
        return logon.getFirstTableConnectionInfo();
    // With several connections only the used fields can settle the question: if they share one
    // connection it answers, if they span two there is no answer.
    if (!options.usedFieldsOnly)
        return std::nullopt;
    std::vector<DBConnectionInfo> connections;
    for (const DBDatabaseField& field : getUsedFields())
        addOnce(connections, field.getEngineTable().getConnection());
    if (connections.empty())
        return logon.getFirstTableConnectionInfo();
    return connections.size() == 1 ? std::optional(connections.front()) : std::nullopt;
}

KTResult<bool> DBDatabaseDefinition::checkCapability(DBCapability capability, const DBCapabilityOptions& options)
{
    std::optional<DBConnectionInfo> connection = findAnsweringConnection(options);
    auto isPlain = [](const auto& table) { return !table->isCommand() && !table->isStoredProcedure(); };
    // These conditions mean "no" rather than an error. Asynchronous execution is exempt from the
    // test for commands and procedures, but not from the other two.
    if (!connection || std::ranges::any_of(m_links, &DBTableLink::isLookup)
        || (capability != DBCapability::executeAsynchronously && !std::ranges::all_of(m_tables, isPlain)))
        return false;
    // Capabilities count from 1 and names from 0, so 3 picks "Can Push Down Selection" and 18 the
    // last name. A value of 0 wraps to a huge index and is refused just as 19 is. The names must
    // keep the order of DBCapability.
    const std::size_t index = static_cast<std::size_t>(capability) - 1;
    if (index >= std::size(capabilityNames))
        return KTRStoreError(codes::notSupported);
    const bool hasEditedRows = sqlOverrides.from.isSet || sqlOverrides.where.isSet;
    if ((hasEditedRows && capability <= DBCapability::pushDownSelection)
        || (sqlOverrides.orderBy.isSet && capability == DBCapability::pushDownSorting))
        return false;

    const std::u16string_view name = capabilityNames[index];
    // A connection that does not list the name yet is logged on first; a failed logon is returned
    // as an error, not as "no".
    if (!connection->getConnection().getCapabilities().find(name))
        TRY(connection->logOn(this));
    const QEQuery* query = options.query ? options.query->getEngineQuery() : nullptr;
    const QERef<QEPropertyBag> ofQuery = query ? query->getCapabilities() : nullptr;
    // What the query states about itself outranks its connection, which is asked only if the query
    // lacks the name.
    if (ofQuery && ofQuery->find(name))
        return ofQuery->getFlag(name);
    return connection->hasCapability(name);
}

bool DBDatabaseDefinition::fieldsForbidServerSort() const
{
    return std::ranges::any_of(
        getUsedFields(), [](const auto& field) { return !field.getEngineField().isComparable(); });
}

#include "data/connections/DBLogOn.h"

#include "data/connections/DBConnectionInfo.h"
#include "data/connections/DBThreadState.h"
#include "ktlib/base/KTError.h"
#include "messages/database.h"
#include "messages/ktlib.h"
#include "platform/com/Tokens.h"
#include "platform/threads/ServerWait.h"

#include <ranges>

static std::atomic<bool> matchLogOnInfo = false;

void setMatchLogOnInfo(bool isOn) { matchLogOnInfo = isOn; }
bool getMatchLogOnInfo() { return matchLogOnInfo; }

// --- Driver names

namespace {

struct DriverPrefix {
    std::u16string_view prefix;
    std::u16string_view driver;
};

// The file name of an older driver begins with the mark of its generation.
constexpr std::u16string_view olderGenerations[] = {u"wxs", u"wxd", u"p2s", u"pds", u"p2", u"pd"};
constexpr DriverPrefix olderDrivers[] = {
    {u"odbc", u"odbc"},
    {u"sql", u"odbc"},
    {u"oledb", u"ado"},
    {u"mon", u"ado"},
    {u"ora", u"oracle"},
    {u"dao", u"dao"},
};

constexpr DriverPrefix serverTypes[] = {
    {u"ODBC - ", u"odbc"},
    {u"FDSN - ", u"odbc"},
    {u"Active Data (ADO)", u"ado"},
    {u"Active Data (DAO)", u"dao"},
    {u"Active Data (RDO)", u"odbc"},
    {u"Active Data (Field Definitions Only)", u"fielddef"},
    {u"COM Data", u"com"},
    {u"OLE DB for OLAP", u"OLAP"},
    {u"OLE DB", u"ado"},
    {u"OLEDB - ", u"ado"},
    {u"File System Data", u"filesystem"},
    {u"Microsoft SQL Server", u"odbc"},
};

} // namespace

static std::optional<KTString> findDriver(std::span<const DriverPrefix> rows, const KTString& name)
{
    auto row = std::ranges::find_if(rows, [&](auto& each) { return name.startsWith(each.prefix, KTCase::ignore); });
    return row == rows.end() ? std::nullopt : std::optional<KTString>(row->driver);
}

KTString mapToQueryEngineDriver(const KTString& name)
{
    for (const std::u16string_view generation : olderGenerations) {
        if (name.startsWith(generation, KTCase::ignore))
            return findDriver(olderDrivers, name.view().substr(generation.size())).value_or(KTString());
    }
    return findDriver(serverTypes, name).value_or(name);
}

void setServerTypeOfOlderDriver(const DBConnectionInfo& connection, const KTString& driver)
{
    if (driver.startsWith(u"wxssql", KTCase::exact) || driver.startsWith(u"wxdsql", KTCase::exact))
        connection.setServerType(u"Microsoft SQL Server");
}

// --- Logging on and off

static KTResult<DBConnectionInfo> makeConnection(const DBServerLogon& logon)
{
    KTString driver = mapToQueryEngineDriver(logon.driverName);
    if (driver.isEmpty())
        driver = mapToQueryEngineDriver(logon.serverType);
    if (driver.isEmpty())
        return KTRStoreError(codes::notSupported);

    DBConnectionInfo connection(getQueryEngineRoot().makeConnectionInfo());
    connection.setDllName(driver);
    if (!logon.connectionString.isEmpty())
        connection.setConnectionString(logon.connectionString);
    if (!logon.serverType.isEmpty() && logon.serverType != driver)
        connection.setServerType(logon.serverType);
    else
        setServerTypeOfOlderDriver(connection, logon.driverName);
    connection.setLogOnInfo({logon.serverName, logon.databaseName, logon.userId}, logon.password);
    return connection;
}

KTCode logOnServer(const DBServerLogon& logon)
{
    const DBConnectionInfo connection = TRY(makeConnection(logon));
    const KTCode code = connection.logOn(nullptr, {.keep = true});
    // No data source has this name. A table may have told it, as that of its server.
    if (code != codes::connectionOpenFailed || !logon.connectionString.isEmpty()
        || !getQueryEngineRoot().completeByReports(connection.getConnection()))
        return code;
    KTRIgnoreError();
    return connection.logOn(nullptr, {.keep = true});
}

static constexpr std::u16string_view handleName = u"Connection Handle";

static void setHandle(const DBConnectionInfo& connection, const plat::Variant& handle, plat::Ref<plat::IUnknown> object)
{
    connection.setAttributeValue(handleName, handle, qe::internalProperty | qe::hiddenProperty);
    connection.getConnection().setDataObject(std::move(object));
}

void adoptHandleOfHost(const DBConnectionInfo& connection)
{
    if (!connection.usesDriver(db::adoDriver))
        return;
    if (connection.getConnection().getLogon().dataObject && !connection.getLogonProperties().find(handleName))
        return;
    for (const QERef<QEConnectionInfo>& kept : DBThreadState::getCurrent().getKept() | std::views::reverse) {
        if (const QEProperty* handle = kept->getLogonProperties().find(handleName))
            return setHandle(connection, handle->getValue(), kept->getLogon().dataObject);
    }
}

KTCode logOnServerWithHandle(const KTString& driverName, std::uint32_t handle)
{
    const DBConnectionInfo connection = TRY(makeConnection({.driverName = driverName}));
    auto* object = static_cast<plat::IUnknown*>(plat::tokens::find(handle, plat::tokens::Kind::dataObject));
    if (!object || !connection.usesDriver(db::adoDriver))
        return KTRStoreError(codes::dataObjectInaccessible);
    setHandle(connection, static_cast<std::int32_t>(handle), object);
    return connection.logOn(nullptr, {.keep = true});
}

KTCode logOffServer(const DBServerLogon& logon)
{
    const plat::LazyServerWaitLimit limit(plat::patienceAfterCancel); // Nobody can cancel what closing waits for.
    const DBConnectionInfo wanted = TRY(makeConnection(logon));
    adoptHandleOfHost(wanted);
    QERoot& root = getQueryEngineRoot();
    if (const QERef<QESession> session = root.findNamed(wanted.getConnection(), getMatchLogOnInfo())) {
        DBThreadState::getCurrent().forget(*session);
        root.closeSession(*session);
    }
    return success;
}

#include "data/conversion/DBOlderConnection.h"

#include "data/connections/DBLogOn.h"
#include "main/LogonText.h"
#include "messages/olderdata.h"
#include "query/QERoot.h"

// --- Drivers

static bool startsWithAny(const KTString& text, std::initializer_list<std::u16string_view> prefixes, KTCase letterCase)
{
    return std::ranges::any_of(prefixes, [&](auto prefix) { return text.startsWith(prefix, letterCase); });
}

static bool isOlderDriverName(const KTString& name)
{
    return startsWithAny(name, {u"p2", u"pd", u"wx"}, KTCase::ignore);
}

// These server types had drivers that were given up.
static constexpr std::pair<std::u16string_view, std::u16string_view> retiredDrivers[] = {
    {u"NT Archived Event Log", u"p2sevta"},
    {u"NT Current Event Log", u"p2sevtc"},
    {u"Mailbox Admin", u"p2smbox"},
    {u"Public Folder Admin", u"p2sfolder"},
};

KTString mapLegacyDriverName(const KTString& name)
{
    auto isRetired = [&](const auto& row) { return name.mid(2).startsWith(row.second.substr(2), KTCase::ignore); };
    if (!isOlderDriverName(name) || std::ranges::any_of(retiredDrivers, isRetired))
        return {};
    if (KTString driver = mapToQueryEngineDriver(name); !driver.isEmpty() && driver != name)
        return driver;
    return KTString(u"vxdb_") + (name.startsWith(u"pd", KTCase::ignore) ? u"p2" + name.mid(2) : name);
}

KTString mapLegacyServerType(const KTString& type)
{
    if (isOlderDriverName(type))
        return mapLegacyDriverName(type);
    for (auto [serverType, driver] : retiredDrivers) {
        if (type.startsWith(serverType, KTCase::ignore))
            return driver;
    }
    return mapToQueryEngineDriver(type);
}

KTString getDriverBaseName(const PreQEConnection& connection)
{
    const KTString& type = connection.logon.serverType;
    const KTString mapped = mapLegacyServerType(type);
    return mapped == type && !connection.driver.isEmpty() ? mapLegacyDriverName(connection.driver) : mapped;
}

// --- Connections

// The text of a cube names its database too. It may hold a password, so it is kept enciphered.
static KTString encipherCubeText(const KTString& text, const KTString& database)
{
    const bool addsDatabase = !database.isEmpty() && text.find(u"#") == KTString::notFound;
    return encodeLogonText(scrambleText(text) + (addsDatabase ? u"#" + database : KTString()));
}

static bool hasTextAsServerName(const DBServerLogonRecord& logon)
{
    return logon.serverType == u"Active Data (ADO)" && logon.serverName.find(u"=") != KTString::notFound;
}

static KTString getOlderConnectionText(const PreQEConnection& older)
{
    const KTString& type = older.logon.serverType;
    KTString text;
    if (older.blob && startsWithAny(type, {u"ODBC - ", u"OLE DB", u"Active Data"}, KTCase::ignore))
        text = older.blob->content.getText();
    return text.isEmpty() && hasTextAsServerName(older.logon) ? older.logon.serverName : text;
}

static void takeOlderConnectionText(const DBConnectionInfo& connection, const KTString& text)
{
    connection.setConnectBuffer(text);
    for (const std::u16string_view keyword : {u"PWD", u"PASSWD"}) {
        if (const QEProperty* password = connection.getLogonProperties().find(keyword)) {
            connection.setAttributeValue(db::password, password->getValue());
            (void)connection.getLogonProperties().remove(keyword);
        }
    }
    connection.chooseDriverForProvider();
}

// The names become attributes one by one and never pass through a connection text, to which they could add others.
DBConnectionInfo convertOlderConnection(const PreQEConnection& older, QERoot& root)
{
    DBConnectionInfo connection(root.makeConnectionInfo());
    connection.setDllName(getDriverBaseName(older));
    DBServerLogonRecord logon = older.logon;
    if (older.driver.findIgnoringCase(u"olap.dll") != KTString::notFound) {
        const KTString text = older.blob ? older.blob->content.getText() : std::exchange(logon.serverType, {});
        connection.setAttributeValue(db::cubeText, encipherCubeText(text, logon.databaseName));
    } else if (const KTString text = getOlderConnectionText(older); !text.isEmpty()) {
        takeOlderConnectionText(connection, text);
        if (hasTextAsServerName(logon))
            logon.serverName.clear(); // it isn't a name, and may hold a password
    }

    auto set = [&](std::u16string_view name, KTCode label, plat::Variant value) {
        const KTString localizedName = KTString::fromStringTable(label);
        connection.setAttributeValue(name, std::move(value));
        connection.getLogonProperties().find(name)->setLocalizedName(localizedName);
    };
    set(db::serverType, codes::olderServerTypeLabel, logon.serverType);
    set(db::serverName, codes::olderServerNameLabel, logon.serverName);
    if (!logon.databaseName.isEmpty())
        set(db::databaseName, codes::olderDatabaseLabel, logon.databaseName);
    if (!logon.userId.isEmpty())
        set(db::userId, codes::olderUserIdLabel, logon.userId);
    if (!logon.password.isEmpty())
        set(db::password, codes::olderPasswordLabel, logon.password);
    if (connection.getDllName().findIgnoringCase(u"odbc") != KTString::notFound)
        set(u"UseDSNProperties", codes::useDSNPropertiesLabel, true);
    QEMarkAsOfReport(connection.getLogonProperties());
    return connection;
}

// --- Fields and links

QETableField& addOlderField(QETable& table, const PreQEField& older)
{
    const RDValueType type {older.valueType};
    QETableField& field =
        table.addField(older.name, isMemoType(type) ? QEType::memo : valueTypeToEngineType(type), older.length);
    field.setDescription(older.description);
    return field;
}

DBJoin mapOlderLinkType(std::uint16_t type)
{
    using enum QELinkOperator;
    static constexpr std::pair<std::uint16_t, DBJoin> joins[] = {
        {4, {equal, QEJoin::leftOuter}},
        {5, {equal, QEJoin::rightOuter}},
        {6, {equal, QEJoin::leftOuter}},
        {7, {greater}},
        {8, {less}},
        {9, {greaterOrEqual}},
        {10, {lessOrEqual}},
        {11, {notEqual}},
    };
    auto row = std::ranges::find(joins, type, &std::pair<std::uint16_t, DBJoin>::first);
    return row == std::end(joins) ? DBJoin() : row->second;
}

#pragma once

#include "data/Forward.h"
#include "ktlib/base/KTResult.h"
#include "query/QEConnectionInfo.h"

struct QEQueryDefinition;

// The names of connection attributes and drivers. They are stored in reports and seen by hosts.
namespace db {
inline constexpr std::u16string_view serverType = u"PreQEServerType";
inline constexpr std::u16string_view serverName = u"PreQEServerName";
inline constexpr std::u16string_view databaseName = u"PreQEDatabaseName";
inline constexpr std::u16string_view userId = u"UserId";
inline constexpr std::u16string_view password = u"Password";
inline constexpr std::u16string_view dataFile = u"Data File";
inline constexpr std::u16string_view dictionaryLocation = u"Dictionary Location";
inline constexpr std::u16string_view repositoryUri = u"Repository URI";
inline constexpr std::u16string_view queryFile = u"Vortane SQL Query";
inline constexpr std::u16string_view useSavedProperties = u"Use Saved Properties";
inline constexpr std::u16string_view cubeText = u"Cube Connection"; // enciphered

inline constexpr std::u16string_view adoDriver = u"vxdb_ado.dll";
inline constexpr std::u16string_view sqliteDriver = u"vxdb_sqlite.dll";
inline constexpr std::u16string_view queryDriver = u"vxdb_query.dll";
inline constexpr std::u16string_view xmlDriver = u"vxdb_xml.dll";
inline constexpr std::u16string_view cubeDriver = u"vxdb_olap.dll";
} // namespace db

struct DBLogOnOptions {
    bool keep = false; // the session stays open until the host logs off
};

// A connection of the query engine, as a report uses it. Copies refer to the same connection.
class DBConnectionInfo {
public:
    explicit DBConnectionInfo(QERef<QEConnectionInfo> connection)
        : m_connection(std::move(connection))
    {
    }

    QEConnectionInfo& getConnection() const { return *m_connection; }
    bool isSameObject(const DBConnectionInfo& other) const { return m_connection == other.m_connection; }
    bool isSameConnection(const DBConnectionInfo&) const; // the same object, or one that reaches the same database

    // --- Driver
    const KTString& getDllName() const { return m_connection->getDriverName(); }
    void setDllName(std::u16string_view name) const { m_connection->setDriverName(name); }
    bool usesDriver(std::u16string_view name) const { return getDllName().equalsNoCase(name); }
    // The ADO driver reads only data objects. This hands a connection string for it to the driver that can serve it.
    void chooseDriverForProvider() const;
    KTString getServerType() const { return m_connection->getServerType(); }
    KTString getLocation() const { return m_connection->getLocation(); }
    // Capabilities are known after the first logon and are stored with the report. An unknown one is false.
    bool hasCapability(std::u16string_view name) const { return m_connection->getCapabilities().getFlag(name); }
    bool supportsExpressions() const { return hasCapability(u"Expressions Supported"); }
    bool supportsCustomQueryBuilder() const { return hasCapability(u"Can Support Customized Query Builder"); }

    // --- Attributes, also called logon properties
    QEPropertyBag& getLogonProperties() const { return m_connection->getLogonProperties(); }
    KTString getAttributeValue(std::u16string_view name) const; // empty if it is missing
    // Creates a missing attribute. A password is marked as secret whatever the flags say.
    void setAttributeValue(std::u16string_view name, plat::Variant value, std::uint32_t flags = 0) const;
    // All attributes as "Name=value;…". Secrets are left out. Setting it replaces all attributes.
    KTString getConnectBuffer() const { return m_connection->getConnectionText(); }
    void setConnectBuffer(std::u16string_view text) const { m_connection->setConnectionText(text); }

    struct Names {
        KTString server;
        KTString database;
        KTString user;
    };
    Names getServerAndDatabaseName() const;
    // Empty values leave their attributes unchanged.
    void setLogOnInfo(const Names&, const KTString& password) const;
    void setServerType(const KTString& type) const { setAttributeValue(db::serverType, type); }
    void setConnectionString(const KTString&) const; // kept as one attribute, except for its password
    KTString getSessionUserId() const;
    void setSessionInfo(const KTString& user, const KTString& password) const;

    // --- Stored queries
    // Makes it a connection of the query driver. The path is that of the query file it came from, if any.
    KTCode setUpQueryConnection(const QEQueryDefinition&, const KTString& path = {}) const;
    KTResult<QEQueryDefinition> getQueryDefinition() const; // notSupported for other drivers

    // --- Logging on and off
    bool isConnected() const { return m_connection->isLoggedOn(); }
    // Joins an open session that matches, or opens one. The owner supplies the folder of relative data files.
    KTCode logOn(const DBDatabaseDefinition* owner, DBLogOnOptions = {}) const;
    void logOff() const { m_connection->close(); } // takes effect when the last query that uses it ends

    // --- Tables. They don't belong to a report until they are added to its definition.
    // A table has no fields until it is verified. lookUpTable returns null where findTable fails with tableNotFound.
    KTResult<QERef<QETable>> lookUpTable(const KTString& location, QETableKind) const;
    KTResult<QERef<QETable>> findTable(const KTString& location, QETableKind = QETableKind::table) const;
    // Each {?Name} in the text becomes a string parameter.
    KTResult<QERef<QETable>> makeCommandTextTable(const DBTableAddInfo&) const;
    KTResult<QERef<QETable>> makeCommandObjectTable(const DBTableAddInfo&) const;

    // --- For designers
    KTString getQuotePrefix() const { return m_connection->getCapabilities().getText(u"Quote Prefix"); }

private:
    QERef<QEConnectionInfo> m_connection;
};

// Marks the connections of a definition as in use while it exists, so that logging off leaves them open until then.
class DBConnectionUseGuard {
public:
    explicit DBConnectionUseGuard(const DBDatabaseDefinition&);
    DBConnectionUseGuard(const DBConnectionUseGuard&) = delete;
    DBConnectionUseGuard& operator=(const DBConnectionUseGuard&) = delete;
    ~DBConnectionUseGuard();

private:
    std::vector<DBConnectionInfo> m_connections;
};

#pragma once

#include "data/connections/DBConnectionInfo.h"

// Logs the connections of a report's tables on and off. It keeps nothing: which connections there are follows from the
// tables.
class DBReportLogon {
public:
    explicit DBReportLogon(const DBDatabaseDefinition& owner)
        : m_owner(owner)
    {
    }

    std::vector<DBConnectionInfo> collectConnections() const; // the distinct ones, in table order
    std::optional<DBConnectionInfo> getFirstTableConnectionInfo() const;
    bool usesSeveralConnections() const { return collectConnections().size() > 1; }

    KTCode openConnections() const;
    // Returns the report's own connection if it has an equal one, so that their tables share it.
    KTResult<DBConnectionInfo> openNewConnection(const DBConnectionInfo&) const;
    void logOffConnections() const; // a connection in use is closed when its last use ends

    // --- Of one table. These fail with tableNotFound for an index past the end.
    struct LogOnInfo {
        KTString dllName;
        DBConnectionInfo::Names names;
    };
    KTResult<LogOnInfo> getTableLogOnInfo(std::size_t index) const;
    KTCode setTableLogOnInfo(std::size_t index, const DBConnectionInfo::Names&, const KTString& password) const;
    KTCode setSessionInfo(std::size_t index, const KTString& user, const KTString& password) const;
    KTCode testConnectivity(std::size_t index) const;

    // --- For designers
    bool usesRepositoryQueries() const;

private:
    KTResult<DBConnectionInfo> getTableConnection(std::size_t index) const;

    const DBDatabaseDefinition& m_owner;
};

// Adds a connection to the list unless it is there.
void addOnce(std::vector<DBConnectionInfo>&, QEConnectionInfo&);

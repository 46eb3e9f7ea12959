#pragma once

#include "data/tables/DBTableLink.h"

// Connections that prompting refers to by number, so that it never holds a password. Numbers count from 1.
class DBHandleTable {
public:
    static DBHandleTable& of(const DBDatabaseDefinition&);

    KTResult<std::uint32_t> registerHandle(QERef<QEConnectionInfo>);
    // These fail with noMatchingConnection for an unknown handle; finding also for one whose connection is null.
    KTResult<QERef<QEConnectionInfo>> findHandle(std::uint32_t) const;
    KTCode replaceHandle(std::uint32_t, QERef<QEConnectionInfo>);

private:
    std::map<std::uint32_t, QERef<QEConnectionInfo>> m_connections;
    std::uint32_t m_next = 1;
};

// A table as lists of values see it.
struct DBTableItem {
    DBDatabaseTable table;
    DBConnectionInfo connection; // tables of one database have the same object
    // These two describe a stored query, whose connection doesn't name its database itself.
    KTString queryText;
    QERef<QEPropertyBag> serverDescription;
};

// The tables and links from which lists of values can be read.
struct DBSourceContext {
    std::vector<DBTableItem> items;
    std::vector<DBTableLink> links;

    std::optional<DBDatabaseField> findField(const KTString& table, const KTString& column) const;
};
DBSourceContext buildReportObjectSourceContext(const DBDatabaseDefinition&);
// The items end before the first table of a driver that can't serve lists, or of a query from a repository.
std::vector<DBTableItem> buildTableItems(const DBDatabaseDefinition&);
// Describes the database behind a stored query. The query itself is left as it is, and secrets are left out.
KTCode setServerDescription(const DBConnectionInfo&, DBTableItem&);

/*
 * Connects tests to PostgreSQL and MariaDB through ODBC and fills each server with the same tables
 * and a procedure named above. A test asks for a connection text, and the first call for a server
 * sets up its shop. Later calls return the stored text, so tests share the tables and see each
 * other's changes.
 */
#pragma once

#include "components/query/DatabaseServer.h"
#include "components/query/ServerSQL.h"
#include "data/DataReport.h"

inline std::unique_ptr<QEDatabase> openOn(const KTString& connection)
{
    auto properties = plat::makeObject<QEPropertyBag>();
    QEReadConnectionText(connection, *properties);
    return QEGetODBCDriver()->open(QELogon::read(*properties)).take();
}

inline void runOn(QEDatabase& database, std::initializer_list<const char*> statements)
{
    for (const char* statement : statements)
        EXPECT_TRUE(askServer(database, statement).succeeded()) << statement;
}
// The same on a connection of their own.
inline void runOn(const KTString& connection, std::initializer_list<const char*> statements)
{
    // The connection lasts until this call is over and is then closed.
    runOn(*openOn(connection), statements);
}

// Gives a server the shop's tables and a procedure, and returns its connection text.
inline KTString makeShopOn(const DatabaseServer& server, const char* procedure)
{
    const KTString connection = KTString::fromUtf8(server.getConnectionText());
    for (const char* statement : shop)
        runOn(connection, {statement});
    runOn(connection, {procedure});
    return connection;
}

inline KTString getServerShop()
{
    // Being static, it is set once in the program, so the tables are not created twice.
    static const KTString text = makeShopOn(DatabaseServer::postgreSql(),
        "create function above(least_amount numeric) returns setof orders language sql "
        "as 'select * from orders where amount > least_amount'");
    return text;
}

inline KTString getMariaDbShop()
{
    static const KTString text = makeShopOn(DatabaseServer::mariaDb(),
        "create procedure above(least_amount numeric(9, 2)) select * from orders where amount > least_amount");
    return text;
}

#pragma once

#include "components/query/DatabaseServer.h"
#include "data/DataReport.h"

// Runs the statements on a connection of their own.
inline void runOn(const KTString& connection, std::initializer_list<const char*> statements)
{
    auto properties = plat::makeObject<QEPropertyBag>();
    QEReadConnectionText(connection, *properties);
    auto database = QEGetODBCDriver()->open(QELogon::read(*properties)).take();
    for (const char* statement : statements) {
        auto prepared = database->prepare(KTString::fromUtf8(statement));
        EXPECT_TRUE(prepared.succeeded() && (*prepared)->execute({}).succeeded()) << statement;
    }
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

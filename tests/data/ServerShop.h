#pragma once

#include "components/query/DatabaseServer.h"
#include "data/DataReport.h"

// Gives a server the shop's tables and a procedure, and returns its connection text.
inline KTString makeShopOn(const DatabaseServer& server, const char* procedure)
{
    KTString connection = KTString::fromUtf8(server.getConnectionText());
    auto properties = plat::makeObject<QEPropertyBag>();
    QEReadConnectionText(connection, *properties);
    auto database = QEGetODBCDriver()->open(QELogon::read(*properties)).take();
    auto run = [&database](const char* statement) {
        auto prepared = database->prepare(KTString::fromUtf8(statement));
        EXPECT_TRUE(prepared.succeeded() && (*prepared)->execute({}).succeeded()) << statement;
    };
    std::ranges::for_each(shop, run);
    run(procedure);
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

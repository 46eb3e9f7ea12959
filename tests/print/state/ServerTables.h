#pragma once

#include "components/query/DatabaseServer.h"
#include "print/TestRun.h"
#include "query/QEConnectionInfo.h"

inline KTString getConnectionText(const DatabaseServer& server)
{
    if (!server.isRunning())
        throw std::runtime_error("The server isn't running");
    return KTString::fromUtf8(server.getConnectionText());
}

inline void runOnServer(const DatabaseServer& server, std::initializer_list<std::string> statements)
{
    TestRun run;
    QERef<QEConnectionInfo> connection =
        DBDatabaseDefinition::of(run.report.definition).getEngineRoot().makeConnectionInfo();
    connection->setDriverName(u"odbc");
    connection->setConnectionText(getConnectionText(server));
    ASSERT_TRUE(connection->logOn().succeeded());
    for (const std::string& statement : statements) {
        auto prepared = connection->getSession()->getDatabase().prepare(KTString::fromUtf8(statement));
        ASSERT_TRUE(prepared.succeeded() && (*prepared)->execute({}).succeeded()) << statement;
    }
}

inline void addServerTable(const DatabaseServer& server, RDReportDocument& document, const KTString& table)
{
    require(DBDatabaseDefinition::of(document.getDefinition())
                .addTable(u"odbc", getConnectionText(server), {.location = table}));
}

#include "components/query/PostgreSqlServer.h"
#include "query/QEConnectionInfo.h"
#include "query/QERoot.h"

namespace {

class ServerConnection : public testing::Test {
protected:
    void SetUp() override
    {
        ASSERT_TRUE(PostgreSqlServer::get().isRunning());
        connection = connect(PostgreSqlServer::get().getConnectionText());
        ASSERT_TRUE(connection->logOn().succeeded());
    }

    QERef<QEConnectionInfo> connect(const std::string& text)
    {
        QERef<QEConnectionInfo> made = root->makeConnectionInfo();
        made->setDriverName(u"odbc");
        made->setConnectionText(KTString::fromUtf8(text));
        return made;
    }

    void run(const char16_t* statement)
    {
        auto prepared = connection->getSession()->getDatabase().prepare(statement);
        ASSERT_TRUE(prepared.succeeded());
        EXPECT_TRUE((*prepared)->execute({}).succeeded()) << KTString(plat::takeErrorDescription().view()).toUtf8();
    }

    QERef<QERoot> root = plat::makeObject<QERoot>();
    QERef<QEConnectionInfo> connection;
};

} // namespace

TEST_F(ServerConnection, verifiesProcedures)
{
    run(u"create or replace function sales_of(region integer, since date) returns table(id integer, name varchar(10)) "
        u"language sql as 'select region, ''x''::varchar(10)'");
    auto found = connection->findTable(u"sales_of", true);
    ASSERT_TRUE(found.succeeded()) << KTString(plat::takeErrorDescription().view()).toUtf8();
    QETable& table = **found;
    ASSERT_EQ(table.getFields().size(), 2u);
    EXPECT_EQ(table.findField(u"name")->getType(), QEType::string);
    ASSERT_TRUE(table.findParameter(u"since"));
    EXPECT_EQ(table.findParameter(u"since")->getType(), QEType::date);
    EXPECT_TRUE(table.findParameter(u"since")->isInput());

    run(u"drop function sales_of");
    EXPECT_EQ(table.verify()->table, QETableChanges::tableGone);
    EXPECT_TRUE(table.findParameter(u"since"));
}

TEST_F(ServerConnection, findsTablesWithQualifiers)
{
    run(u"create schema if not exists other");
    run(u"create table if not exists other.\"Things\" (a integer)");
    for (const char16_t* location : {u"Things", u"things", u"other.Things", u"OTHER.things"}) {
        auto table = connection->findTable(location);
        ASSERT_TRUE(table.succeeded()) << KTString(location).toUtf8();
        EXPECT_EQ((*table)->getLocation(), u"Things");
    }
    auto converted = plat::makeObject<QETable>(connection, u"Things", QETableInfo());
    converted->setLocation(u"other.Things");
    EXPECT_EQ(converted->verify()->fields, QETableChanges::fieldsAdded);
}

TEST_F(ServerConnection, comesBackAfterTheServerHasGone)
{
    auto other = connect(PostgreSqlServer::get().getConnectionText());
    ASSERT_TRUE(other->logOn().succeeded());
    ASSERT_EQ(other->getSession(), connection->getSession());
    (void)(*connection->getSession()->getDatabase().prepare(u"select pg_terminate_backend(pg_backend_pid())"))
        ->execute({});

    EXPECT_TRUE(connection->logOn().succeeded());
    EXPECT_EQ(other->getState(), QEConnectionState::closed);
    EXPECT_TRUE(other->getTables().succeeded());
    EXPECT_EQ(other->getSession(), connection->getSession());
}

TEST_F(ServerConnection, keepsLogonsApart)
{
    EXPECT_EQ(connect(PostgreSqlServer::get().getConnectionText("wrong"))->logOn(), qe::logonRefused);
    EXPECT_EQ(connect("Driver=PostgreSQL Unicode;Servername=127.0.0.1;Port=1;Database=x;Uid=a;Pwd=b")->logOn(),
        qe::sourceNotReached);
    auto withoutPassword = connect(PostgreSqlServer::get().getConnectionText(""));
    EXPECT_TRUE(withoutPassword->logOn().succeeded()) << "the open session serves who brings no logon";
}

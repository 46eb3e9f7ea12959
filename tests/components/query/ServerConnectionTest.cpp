#include "components/query/DatabaseServer.h"
#include "query/QEConnectionInfo.h"
#include "query/QEQuery.h"
#include "query/QERoot.h"

namespace {

class ServerConnection : public testing::Test {
protected:
    void SetUp() override
    {
        ASSERT_TRUE(DatabaseServer::postgreSql().isRunning());
        connection = connect(DatabaseServer::postgreSql().getConnectionText());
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

    void useMariaDb()
    {
        connection = connect(DatabaseServer::mariaDb().getConnectionText());
        ASSERT_TRUE(connection->logOn().succeeded());
    }

    // Returns the first column. While it reads, it runs another statement, as a subreport would.
    std::string read(QETable& table)
    {
        auto failure = [] { return KTString(plat::takeErrorDescription().view()).toUtf8(); };
        if (table.verify().failed())
            return failure();
        auto query = plat::makeObject<QEQuery>();
        query->addResultField(table.getFields().front());
        for (QEParameter* parameter : table.getParameters()) {
            if (parameter->isInput())
                query->getParameterValues().set(parameter, std::int32_t {2});
        }
        auto rowset = query->execute();
        std::string rows;
        while (rowset.succeeded() && !(*rowset)->isAtEnd()) {
            rows += (*rowset)->getColumns().front()->getText().toUtf8() + " ";
            run(u"select 1");
            if ((*rowset)->moveNext().failed())
                return failure();
        }
        return rowset.failed() ? failure() : rows;
    }

    void expectRows(QEResult<QERef<QETable>> table, const char* rows)
    {
        ASSERT_TRUE(table.succeeded()) << KTString(plat::takeErrorDescription().view()).toUtf8();
        EXPECT_EQ(read(**table), rows);
        EXPECT_EQ(read(**table), rows) << "with the statement that was kept";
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

TEST_F(ServerConnection, runsFunctionsAndSeveralStatements)
{
    run(u"create function halves(n integer, out a integer, out b integer) language sql as 'select n / 2, n'");
    expectRows(connection->findTable(u"halves", true), "1 ");
    run(u"create function either(n integer) returns setof text language sql as $$select 'number'$$");
    run(u"create function either(t text) returns setof text language sql as $$select 'text'$$");
    run(u"create function either(n integer, m integer) returns setof text language sql as $$select 'two'$$");
    expectRows(connection->findTable(u"either", true), "number ");
    expectRows(connection->makeCommandTable(u"c", u"set timezone = 'UTC'; select generate_series(1, 2) n"), "1 2 ");

    run(u"create table kept as select 1 n");
    EXPECT_TRUE(connection->makeCommandTable(u"c", u"delete from kept;")->verify().failed());
    expectRows(connection->findTable(u"kept"), "1 ");
}

TEST_F(ServerConnection, runsProceduresOfMariaDb)
{
    useMariaDb();
    run(u"create procedure up_to(in n integer, out m integer) begin set m = 1;"
        u" select seq from seq_1_to_9 where seq <= n; select 'more'; end");
    expectRows(connection->findTable(u"up_to", true), "1 2 ");
    expectRows(connection->makeCommandTable(u"c", u"call up_to(3, @m)"), "1 2 3 ");
}

TEST_F(ServerConnection, decidesGroupingByItsKeys)
{
    run(u"create table keyed (n integer, t varchar(9))");
    QERef<QETable> table = connection->findTable(u"keyed").take();
    EXPECT_TRUE(connection->getCapabilities().getFlag(u"Can Do Select Distinct"));
    EXPECT_TRUE(connection->getCapabilities().getFlag(u"Can Push Down Grouping"));
    for (auto [key, isPushed] : {std::pair(u"n", true), std::pair(u"t", false)}) {
        auto query = plat::makeObject<QEQuery>();
        query->getOptions().textCase = KTCase::ignore;
        query->addResultField(table->findField(key));
        query->addGroupField(table->findField(key));
        EXPECT_EQ(query->getCapabilities()->getFlag(u"Can Push Down Grouping"), isPushed);
    }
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
    auto other = connect(DatabaseServer::postgreSql().getConnectionText());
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
    EXPECT_EQ(connect(DatabaseServer::postgreSql().getConnectionText("wrong"))->logOn(), qe::logonRefused);
    EXPECT_EQ(connect("Driver=PostgreSQL Unicode;Servername=127.0.0.1;Port=1;Database=x;Uid=a;Pwd=b")->logOn(),
        qe::sourceNotReached);
    auto withoutPassword = connect(DatabaseServer::postgreSql().getConnectionText(""));
    EXPECT_TRUE(withoutPassword->logOn().succeeded()) << "the open session serves who brings no logon";
}

#include "components/query/DataFile.h"
#include "components/query/FailingDriver.h"
#include "query/QEConnectionInfo.h"
#include "query/QEQuery.h"
#include "query/QERoot.h"

// What a report does that joins tables of two databases.
static QEResult<std::string> readRows(QERoot& root, const DataFile& customers, const DataFile& orders)
{
    std::vector<QERef<QETable>> tables;
    for (const auto& [file, name] : {std::pair(&customers, u"customers"), std::pair(&orders, u"orders")}) {
        auto connection = root.makeConnectionInfo();
        connection->setDriverName(u"vxdb_sqlite.dll");
        connection->setConnectionText(file->getConnectionText());
        TRY(connection->logOn());
        tables.push_back(TRY(connection->findTable(name)));
        TRY(tables.back()->verify());
    }
    auto field = [&](std::size_t table, std::u16string_view name) { return tables[table]->findField(name); };
    auto query = plat::makeObject<QEQuery>();
    query->addResultField(field(0, u"name"));
    query->addResultField(field(1, u"amount"));
    query->addLink(plat::makeObject<QETableLink>(field(0, u"id"), field(1, u"customer")));
    query->addSort(field(1, u"amount"), QESortOrder::ascending);

    char16_t name[20] = u"";
    std::int32_t amount = 0;
    const QEBinding bindings[] = {
        {name, sizeof name, QEType::string, u"customers.name"}, {&amount, 4, QEType::int32, u"orders.amount"}};
    std::string rows;
    for (int run = 0; run < 2; ++run) { // the second one uses what was kept of the first
        QERef<QERowset> rowset = TRY(query->execute(bindings));
        while (!rowset->isAtEnd()) {
            rows += KTString(name).toUtf8() + " " + std::to_string(amount) + ", ";
            TRY(rowset->moveNext());
        }
    }
    return rows;
}

TEST(Query, survivesTheFailureOfAnyCall)
{
    DataFile customers("create table customers (id integer primary key, name varchar(9));"
                       "insert into customers values (1, 'Ann'), (2, 'Bob')");
    DataFile orders("create table orders (customer integer, amount integer);"
                    "insert into orders values (2, 30), (1, 10), (1, 20), (3, 40)");
    int failures = 0;
    for (int failingCall = 0;; ++failingCall) {
        FailingDriver driver(failingCall);
        {
            const QEDriver* const drivers[] = {&driver};
            auto root = plat::makeObject<QERoot>(drivers);
            auto rows = readRows(*root, customers, orders);
            if (rows.succeeded()) {
                // Some questions can go without an answer, but never rows.
                EXPECT_EQ(*rows, "Ann 10, Ann 20, Bob 30, Ann 10, Ann 20, Bob 30, ") << failingCall;
            } else {
                ++failures;
                EXPECT_EQ(rows.code(), qe::cannotRead) << failingCall;
                auto records = plat::query<QEErrorRecords>(plat::getErrorInfo().get());
                ASSERT_TRUE(records) << failingCall;
                EXPECT_EQ(records->getRecords().front().text, u"the call that fails");
                EXPECT_EQ(records->getRecords().front().vendorCode, 77);
            }
        }
        EXPECT_EQ(driver.getLiveObjects(), 0) << failingCall;
        if (!driver.hasFailed())
            break;
    }
    EXPECT_GT(failures, 20);
}

TEST(Query, leavesNothingOpenWhenItsStatementCantBeWritten)
{
    DataFile customers("create table customers (id integer primary key)");
    FailingDriver driver(INT_MAX);
    {
        const QEDriver* const drivers[] = {&driver};
        auto root = plat::makeObject<QERoot>(drivers);
        auto connection = root->makeConnectionInfo();
        connection->setDriverName(u"vxdb_sqlite.dll");
        connection->setConnectionText(customers.getConnectionText());
        ASSERT_TRUE(connection->logOn().succeeded());
        const QERef<QETable> table = *connection->findTable(u"customers");
        ASSERT_TRUE(table->verify().succeeded());
        table->forceName(KTString(std::u16string_view(u"a\0b", 3)));
        auto query = plat::makeObject<QEQuery>();
        query->addResultField(table->findField(u"id"));
        std::int32_t id = 0;
        const QEBinding bindings[] = {{&id, 4, QEType::int32, u"id"}};
        EXPECT_EQ(query->execute(bindings).code(), plat::E_INVALIDARG);
    }
    EXPECT_EQ(driver.getLiveObjects(), 0);
}

// Who cancels afterwards must not wait for that call, and its statement isn't kept for the next run.
TEST(Query, canBeCancelledAfterACallLackedMemory)
{
    DataFile customers("create table customers (id integer primary key); insert into customers values (1), (2)");
    FailingDriver driver(INT_MAX, FailingDriver::Failure::noMemory);
    const QEDriver* const drivers[] = {&driver};
    auto root = plat::makeObject<QERoot>(drivers);
    auto connection = root->makeConnectionInfo();
    connection->setDriverName(u"vxdb_sqlite.dll");
    connection->setConnectionText(customers.getConnectionText());
    const QERef<QETable> table = *connection->findTable(u"customers");
    auto query = plat::makeObject<QEQuery>();
    query->addResultField(table->findField(u"id"));
    const auto cancellation = plat::makeObject<QECancellation>();
    query->getOptions().cancellation = cancellation;
    const QERef<QERowset> rowset = query->execute().take();
    driver.failAt(0);
    EXPECT_THROW((void)rowset->moveNext(), std::bad_alloc);
    EXPECT_EQ(driver.getLiveObjects(), 1) << "only the database";
    cancellation->request();
    cancellation->clear();
    EXPECT_TRUE(query->execute().succeeded());
}

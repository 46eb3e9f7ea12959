/*
 * Connections are tested against real SQLite files that DataFile creates from SQL. A QERoot makes
 * the connections, and those with equal logon properties can share one open session. Tables and
 * their fields are read through the connection, which opens by itself when it needs to, and verify
 * later compares them with what the file has by then. Several tests therefore change the file
 * behind the connection's back with DataFile::run and check what is noticed.
 */
#include "components/query/DataFile.h"
#include "platform/files/NoMoreFiles.h"
#include "query/QEConnectionInfo.h"
#include "query/QERoot.h"
#include "query/drivers/QESQLite.h"

#include <filesystem>
#include <fstream>

// The space in a table's name shows where names and locations differ, and the index over two
// columns is there for the test of verify.
static const char shop[] = "create table Customers (id integer primary key, name varchar(20));"
                           "create table \"Order Details\" (id integer, amount decimal(10, 2), customer integer);"
                           "create unique index details on \"Order Details\" (id, customer);";

// This only sets the text. The connection stays closed until logOn or until something has to be
// read from the file.
static QERef<QEConnectionInfo> connect(QERoot& root, const KTString& text)
{
    QERef<QEConnectionInfo> connection = root.makeConnectionInfo();
    connection->setConnectionText(text);
    return connection;
}

// The name is what reports use, and the text in brackets is the place in the database. The number
// after each field is its QEType.
static std::string describe(const QETable& table)
{
    std::string text = table.getName().toUtf8() + " (" + table.getPlace().getQualifiedName().toUtf8() + ")";
    for (const QETableField* field : table.getFields())
        text += " " + field->getName().toUtf8() + ":" + std::to_string(static_cast<int>(field->getType()));
    return text;
}

TEST(Connection, sharesAnOpenSession)
{
    DataFile file(shop);
    auto root = plat::makeObject<QERoot>();
    auto first = connect(*root, file.getConnectionText());
    auto second = connect(*root, file.getConnectionText());
    // With no open connection to share, the one that was asked about comes back itself.
    EXPECT_EQ(root->findMatching(*second, false), second) << "nothing is open yet";
    EXPECT_EQ(second->getState(), QEConnectionState::closed);

    ASSERT_TRUE(first->logOn().succeeded());
    EXPECT_EQ(first->getDriverName(), u"vxdb_sqlite.dll");
    EXPECT_EQ(root->findMatching(*second, true), first);
    ASSERT_TRUE(second->logOn().succeeded());
    EXPECT_EQ(first->getSession(), second->getSession());

    // The session is shared, so closing one connection must not take it away from the other.
    first->close();
    EXPECT_EQ(second->getState(), QEConnectionState::open);
    DataFile other("create table Elsewhere (id integer)");
    // The open session belongs to the old file, so a changed property closes the connection.
    // Reading the tables then opens the new file without another logOn.
    second->getLogonProperties().set(u"Data File", KTString::fromUtf8(other.getPath()).view());
    EXPECT_EQ(second->getState(), QEConnectionState::closed);
    EXPECT_EQ(second->getTables()->front()->getName(), u"Elsewhere");
}

// Its links lead to all that the process has open.
TEST(Connection, readsNoSystemFolderForAReport)
{
    auto root = plat::makeObject<QERoot>();
    // Each of these properties can name the file, so the refusal has to hold for all four.
    for (const char16_t* name : {u"Data File", u"PreQEDatabaseName", u"PreQEServerName", u"Database"}) {
        auto connection = connect(*root, KTString(name) + u"=/proc/self/maps");
        EXPECT_TRUE(connection->logOn().succeeded()) << "for the host";
        // The same connection is used again with the same path. It is closed first so that the
        // next logOn has to open the file anew, with the mark as the only difference.
        connection->close();
        QEMarkAsOfReport(connection->getLogonProperties());
        EXPECT_EQ(connection->logOn(), qe::cannotOpen) << KTString(name).toUtf8();
    }
}

// Several reports could otherwise use up the files of the process.
TEST(Connection, isRefusedBeforeTheHostLacksFiles)
{
    DataFile file(shop);
    const std::filesystem::path path = file.getPath();
    const NoMoreFiles limited(80);
    auto root = plat::makeObject<QERoot>();
    std::vector<QERef<QEConnectionInfo>> connections;
    QECode code;
    // Each round adds /. to the folder, which leads to the same file but makes a different text,
    // so no connection can share the session of an earlier one. The bound of 100 ends the loop if
    // nothing is ever refused.
    for (std::string folder = path.parent_path(); code.succeeded() && connections.size() < 100; folder += "/.") {
        const std::string spelling = "Data File=" + folder + "/" + path.filename().native();
        connections.push_back(connect(*root, KTString::fromUtf8(spelling)));
        code = connections.back()->logOn();
    }
    EXPECT_EQ(code, qe::cannotOpen);
    // The refusal has to come early enough to leave files for others, here at least five.
    std::vector<std::ifstream> others(5);
    for (std::ifstream& other : others)
        EXPECT_TRUE((other.open(path), other.is_open()));
}

TEST(Connection, saysWhatItCanDo)
{
    DataFile file(shop);
    auto root = plat::makeObject<QERoot>();
    auto connection = connect(*root, file.getConnectionText());
    // The reference is kept over the logon, so the same bag has to be filled in later. What
    // depends on the open database is absent before, not false.
    QEPropertyBag& capabilities = connection->getCapabilities();
    EXPECT_TRUE(capabilities.find(u"Links Are Read Only")) << "also before a logon";
    EXPECT_FALSE(capabilities.find(u"Can Push Down Sorting"));
    ASSERT_TRUE(connection->logOn().succeeded());
    EXPECT_TRUE(capabilities.getFlag(u"Can Push Down Sorting"));
    EXPECT_FALSE(capabilities.find(u"Sort Links By Level"));
}

TEST(Connection, tellsWhyItCantOpen)
{
    DataFile text("create table a (b)");
    // The file exists but its content is replaced, so it is reached and still can't be opened.
    // That gives another code than a missing file or driver.
    std::FILE* file = std::fopen(text.getPath().c_str(), "w");
    std::fputs("This is no database, however long it may be.", file);
    std::fclose(file);
    struct {
        const char16_t* driver;
        KTString text;
        plat::HResult code;
    } const cases[] = {
        {u"", u"Data File=/nowhere/shop.db", qe::sourceNotReached},
        {u"", text.getConnectionText(), qe::cannotOpen},
        {u"oracle", u"Server=x", qe::sourceNotReached},
        {u"vxdb_ado", u"", qe::sourceNotReached},
    };
    auto root = plat::makeObject<QERoot>();
    for (const auto& [driver, text, code] : cases) {
        auto connection = connect(*root, text);
        connection->setDriverName(driver);
        EXPECT_EQ(connection->logOn(), code) << text.toUtf8();
        // The description belongs to the last failure, so it is taken right after the logon.
        EXPECT_FALSE(plat::takeErrorDescription().view().empty()) << text.toUtf8();
        EXPECT_EQ(connection->getState(), QEConnectionState::closed);
    }
    // SQLite by default creates a file that is missing. A failed logon must not leave one behind.
    EXPECT_NE(access("/nowhere/shop.db", F_OK), 0);
}

TEST(Connection, findsTables)
{
    DataFile file(shop);
    auto root = plat::makeObject<QERoot>();
    auto connection = connect(*root, file.getConnectionText());
    EXPECT_EQ(connection->getTables()->size(), 2u);
    // The list of tables was read before this one is created, and findTable still has to find it.
    file.run("create table \"old.items\" (id integer)");
    // The dot is part of the name and doesn't separate an owner, so the second half alone finds
    // nothing.
    EXPECT_EQ(connection->findTable(u"items").code(), plat::DISP_E_BADINDEX);
    EXPECT_EQ(describe(**connection->findTable(u"old.items")), "old_items (old.items) id:17");
    EXPECT_EQ(describe(**connection->findTable(u"order details")),
        "Order_Details (Order Details) id:17 amount:16 customer:17");
    EXPECT_EQ(connection->findTable(u"Nobody").code(), plat::DISP_E_BADINDEX);
    EXPECT_EQ(connection->findTable(u"Customers", true).code(), plat::DISP_E_BADINDEX);

    QERef<QETable> table = *connection->findTable(u"Customers");
    // A space is allowed in a location but not in a table's own name, which is why Order Details
    // is called Order_Details.
    EXPECT_EQ(table->setName(u"Our Customers"), plat::E_INVALIDARG);
    EXPECT_TRUE(table->setName(u"Our_Customers").succeeded());

    // Looking for a missing table is no failure; only isLocated tells. The missing one stands
    // between two that exist, so the flag has to be set anew each time.
    for (const auto& [location, isThere] : {std::pair(u"CUSTOMERS", true), std::pair(u"Nobody", false),
             std::pair(u"sqlite_master", true)}) { // which no list has
        table->setLocation(location);
        EXPECT_TRUE(table->locate().succeeded());
        EXPECT_EQ(table->isLocated(), isThere) << KTString(location).toUtf8();
    }
}

TEST(Connection, unlocksItsFileAfterAnInterrupt)
{
    const DataFile file(shop);
    file.run("insert into Customers values (1, 'Ada'), (2, 'Bob')");
    auto root = plat::makeObject<QERoot>();
    auto connection = connect(*root, file.getConnectionText());
    ASSERT_TRUE(connection->logOn().succeeded());
    QESession& session = *connection->getSession();
    {
        // The mutex is held as long as the database is used directly. The statement is declared
        // after the lock and so is destroyed before the mutex is released.
        const std::scoped_lock lock(session.getMutex());
        const std::unique_ptr<QEStatement> reader = session.getDatabase().prepare(u"select id from Customers").take();
        session.holdReading();
        EXPECT_TRUE(reader->execute({}).succeeded());
        static_cast<QESQLiteDatabase&>(session.getDatabase()).interrupt();
        session.endReading();
    }
    // The insert comes from another connection and needs the file for itself. If the interrupted
    // reading still held its lock, even waiting for 10 seconds wouldn't help.
    file.run("pragma busy_timeout = 10000; insert into Customers values (3, 'Cy')");
}

TEST(Connection, verifiesTables)
{
    DataFile file(shop);
    auto root = plat::makeObject<QERoot>();
    auto connection = connect(*root, file.getConnectionText());
    QERef<QETable> table = *connection->findTable(u"Order Details");
    ASSERT_EQ(table->getIndexes().size(), 1u);
    EXPECT_EQ(table->getIndexes().front().fields.size(), 2u);
    EXPECT_TRUE(table->verify()->isEmpty());

    // These references keep the fields alive and show below which objects verify goes on using.
    QERef<QETableField> id = table->findField(u"id");
    QERef<QETableField> amount = table->findField(u"amount");
    QERef<QETableField> customer = table->findField(u"customer");
    // The field's own name now differs from its column, and verify has to go by the column.
    customer->setName(u"Buyer");
    // Compared with before, amount is gone, note is new and id has become a string with another
    // length. The index went with the old table.
    file.run(
        "drop table \"Order Details\"; create table \"Order Details\" (note text, ID varchar(5), customer integer)");
    QETableChanges changes = *table->verify();
    EXPECT_EQ(changes.fields,
        QETableChanges::fieldsRemoved | QETableChanges::fieldsAdded | QETableChanges::typeChanged
            | QETableChanges::lengthChanged);
    EXPECT_EQ(changes.indexes, 1u);
    EXPECT_EQ(table->getFields().size(), 3u);
    // ID and id are the same column, so the old object is updated and not replaced. Whoever refers
    // to it sees the new type.
    EXPECT_EQ(table->findField(u"id"), id.get());
    EXPECT_EQ(table->findField(u"Buyer"), customer.get());
    EXPECT_EQ(id->getType(), QEType::string);
    EXPECT_FALSE(table->findField(u"amount"));
    EXPECT_EQ(amount->getLongName(), u"Order_Details.amount") << "who still refers to it may do so";

    file.run("drop table \"Order Details\"");
    changes = *table->verify();
    EXPECT_EQ(changes.table, QETableChanges::tableGone);
    // When the table itself is gone, its fields stay as they were last known.
    EXPECT_EQ(table->getFields().size(), 3u);
}

TEST(Connection, noticesOtherColumnsInAFileThatWasReadBefore)
{
    const DataFile plain("create table Goods (id integer)");
    const DataFile logging("pragma journal_mode = wal; create table Goods (id integer)");
    // It keeps the log, in which the change below then stays.
    const std::unique_ptr<sqlite3, QESQLiteDeleter> writer([&] {
        // SQLite opens a file only when it is first used, so the query is what really makes this
        // connection hold the log.
        sqlite3* database = nullptr;
        sqlite3_open(logging.getPath().c_str(), &database);
        sqlite3_exec(database, "select * from Goods", nullptr, nullptr, nullptr);
        return database;
    }());
    std::this_thread::sleep_for(std::chrono::milliseconds(2100)); // Columns of a younger file aren't kept.
    // A new root each time means that no session or table is left from the last call. What is
    // remembered has to be kept outside the root.
    auto describeAnew = [](const DataFile& file) {
        auto root = plat::makeObject<QERoot>();
        return describe(**connect(*root, file.getConnectionText())->findTable(u"Goods"));
    };
    for (const DataFile* file : {&plain, &logging}) {
        EXPECT_EQ(describeAnew(*file), "Goods (Goods) id:17");
        EXPECT_EQ(describeAnew(*file), "Goods (Goods) id:17") << "as it was kept";
    }
    plain.run("alter table Goods add price decimal(10, 2)");
    // This change goes through the connection that stays open and remains in the log, so looking
    // at the main file alone wouldn't show it. The plain file above is changed itself.
    sqlite3_exec(writer.get(), "alter table Goods add price decimal(10, 2)", nullptr, nullptr, nullptr);
    EXPECT_EQ(describeAnew(plain), "Goods (Goods) id:17 price:16");
    EXPECT_EQ(describeAnew(logging), "Goods (Goods) id:17 price:16");
}

TEST(Connection, describesCommands)
{
    DataFile file(shop);
    auto root = plat::makeObject<QERoot>();
    auto connection = connect(*root, file.getConnectionText());
    // Both tables have an id, so the second column is renamed to id_1. The parameter needs its
    // value before verify, which asks the database about the command.
    QERef<QETable> table = connection->makeCommandTable(u"Command",
        u"select a.id, b.id, count(*) as n from Customers a, Customers b where a.name = '{?Name}' group by a.id");
    table->addParameter(u"Name", QEType::string).setValue(u"Ann");
    ASSERT_TRUE(table->verify().succeeded());
    // SQLite has no declared type for count(*), only that of a value. Because of the group by, an
    // empty table gives no row at all, not a row with 0.
    EXPECT_EQ(describe(*table), "Command (Command) id:17 id_1:17 n:11") << "no row tells the type";
    file.run("insert into Customers values (1, 'Ann')");
    // Ann now matches the parameter, so there is a row, and its count shows the type. The columns
    // with a declared type stay the same.
    EXPECT_EQ(table->verify()->fields, QETableChanges::typeChanged | QETableChanges::lengthChanged);
    EXPECT_EQ(describe(*table), "Command (Command) id:17 id_1:17 n:6");

    table->setCommandText(u"select x from nowhere");
    // The message is the database's own, passed on as it is.
    EXPECT_EQ(table->verify().code(), qe::databaseError);
    EXPECT_EQ(KTString(plat::takeErrorDescription().view()).toUtf8(), "no such table: nowhere");
}

TEST(Connection, checksExpressions)
{
    DataFile file(shop);
    auto root = plat::makeObject<QERoot>();
    auto connection = connect(*root, file.getConnectionText());
    QERef<QETable> table = *connection->findTable(u"Customers");
    auto expression = connection->makeExpression(u"Double", u"\"Customers\".\"id\" * 2");
    // An expression is checked against the tables that were added to it, so this has to come
    // before check.
    expression->addTable(table);
    EXPECT_TRUE(expression->check().succeeded());
    auto wrong = connection->makeExpression(u"", u"\"Customers\".\"nothing\"");
    wrong->addTable(table);
    EXPECT_EQ(wrong->check(), qe::columnMissing);
}

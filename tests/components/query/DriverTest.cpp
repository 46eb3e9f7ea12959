/*
 * Checks the drivers of the query engine (SQLite, ODBC and data objects) against real files, a
 * PostgreSQL and a MariaDB server, and automation objects made up here. A connection text becomes
 * properties, then a logon, then a database. The helper read runs a statement and flattens its
 * rows, or its failure, into one string to compare. The two servers live as long as the program
 * and are shared, so a table, role or setting that one test leaves there is met by the next; new
 * names must not collide.
 */
#include "MachineSettings.h"
#include "components/query/DataFile.h"
#include "components/query/DatabaseServer.h"
#include "components/query/HostObject.h"
#include "components/query/ServerSQL.h"
#include "platform/com/Dispatch.h"
#include "platform/com/Object.h"
#include "platform/com/SafeArray.h"
#include "platform/files/File.h"
#include "platform/files/ScratchFolder.h"
#include "platform/files/Settings.h"
#include "query/base/QEProperty.h"
#include "query/drivers/QEDrivers.h"
#include "query/drivers/QESQLite.h"
#include "query/drivers/QEValues.h"

#include <chrono>
#include <fstream>
#include <malloc.h>
#include <sstream>
#include <thread>

using namespace std::chrono_literals;

// "80049003: no such column: x"
static std::string textOf(QECode failure)
{
    // Eight hex digits, the colon, the blank and the closing null take 11 of the 16 characters.
    char number[16];
    std::snprintf(number, sizeof number, "%x: ", static_cast<unsigned>(failure.value()));
    // The code carries no words of its own. The description comes from a separate store, so ask
    // for the text right after the failure that it belongs to.
    return number + KTString(plat::takeErrorDescription().view()).toUtf8();
}

// Takes the whole way from text through a property bag to a logon, so the parsing of connection
// texts is tested along with the driver. The failure stays in the result for tests that expect
// one.
static QEResult<std::unique_ptr<QEDatabase>> tryToOpen(const QEDriver* driver, const std::string& connectionText)
{
    auto properties = plat::makeObject<QEPropertyBag>();
    QEReadConnectionText(KTString::fromUtf8(connectionText), *properties);
    return driver->open(QELogon::read(*properties));
}

// For tests that need a working database. It throws, so a refused connection ends the test with
// the driver's own words instead of going on with no database.
static std::unique_ptr<QEDatabase> open(const QEDriver* driver, const std::string& connectionText)
{
    auto database = tryToOpen(driver, connectionText);
    if (database.failed())
        throw std::runtime_error(textOf(database.code()));
    return database.take();
}

// The database doesn't keep the DataFile alive, so the file object has to outlive what is returned
// here.
static std::unique_ptr<QEDatabase> openFile(const DataFile& file)
{
    return open(QEGetSQLiteDriver(), file.getConnectionText().toUtf8());
}

// Each call makes a new connection to the same running server. Session settings and variables
// therefore don't carry over from one call to the next, but tables and roles do.
static std::unique_ptr<QEDatabase> openServer(const DatabaseServer& server = DatabaseServer::postgreSql())
{
    return open(QEGetODBCDriver(), server.getConnectionText());
}

static std::unique_ptr<QEDatabase> openMariaDb() { return openServer(DatabaseServer::mariaDb()); }

// Goes by the storage of this block's column, not by the type that the statement declares. A null
// becomes the word "null", which can't be told from a text of the same four letters.
static std::string textOf(const QEBlockColumn& column, std::size_t row)
{
    if (column.isNull(row))
        return "null";
    switch (column.storage) {
    case QEStorage::integer:
        return std::to_string(column.at<std::int64_t>(row));
    case QEStorage::real:
        return QEWriteDecimal(*QEDecimalOf(column.at<double>(row)));
    case QEStorage::decimal:
        // Numbers that a Decimal can't hold lie in largeNumbers under the same row. The stream
        // writes them in its short form, so 1e30 becomes "1e+30".
        if (column.isLarge(row))
            return (std::ostringstream() << column.largeNumbers[row]).str();
        return QEWriteDecimal(column.at<plat::Decimal>(row));
    case QEStorage::moment:
        return QEWriteMoment(column.at<QEMoment>(row));
    case QEStorage::text:
        return KTString(column.at<std::u16string_view>(row)).toUtf8();
    case QEStorage::utf8:
        return std::string(column.at<std::string_view>(row));
    // Each byte is written as a decimal number with a blank behind it: x'00ff10' gives "0 255 16 "
    // and an empty value gives an empty text. Expected strings need that last blank.
    case QEStorage::bytes: {
        std::string text;
        for (std::byte byte : column.at<std::span<const std::byte>>(row))
            text += std::to_string(static_cast<int>(byte)) + " ";
        return text;
    }
    }
    // Reached only with a storage that has no case above.
    return "?";
}

// All rows as "a|b, c|d", or "code: what the driver says".
static std::string read(
    QEStatement& statement, std::span<const QEBoundValue> values = {}, std::span<const QEType> types = {})
{
    std::string text;
    bool isFirst = true;
    QECode code = statement.execute(values, types);
    QEBlock block;
    // A failed execute keeps fetch from being called at all. After that, a block without rows is
    // the regular end and a failed code the other one; the code is looked at below.
    while (code.succeeded() && (code = statement.fetch(block)).succeeded() && block.rowCount > 0) {
        for (std::size_t row = 0; row < block.rowCount; ++row) {
            // The separator hangs on a flag and not on whether text is empty, because a first row
            // may be an empty string: '', NULL, '' must give ", null, ".
            text += std::exchange(isFirst, false) ? "" : ", ";
            for (std::size_t i = 0; i < block.columns.size(); ++i)
                text += (i ? "|" : "") + textOf(block.columns[i], row);
        }
    }
    // Rows gathered before a failure are dropped, so a result holds either rows or a failure, not
    // both.
    if (code.failed())
        return textOf(code);
    return text;
}

// A failure to prepare and a failure to run come back in the same form. Tests of refused
// statements thus don't depend on which of the two steps refuses.
static std::string read(QEDatabase& database, std::string_view sql, std::span<const QEBoundValue> values = {},
    std::span<const QEType> types = {})
{
    auto statement = database.prepare(KTString::fromUtf8(sql));
    if (statement.failed())
        return textOf(statement.code());
    return read(**statement, values, types);
}

// --- Values of every type, out and back

struct TypeCase {
    // One SQL type with a value that tries its limits. The literal is pasted into INSERT, text is
    // what textOf must write for it, and value is bound as a parameter that must equal it.
    const char* inFile; // how SQLite declares the column
    // The name that PostgreSQL has for the type.
    const char* onServer;
    const char* literal;
    // Expected both from the catalogue and from the prepared statement.
    QEType type;
    const char* text;
    plat::Variant value;
};

// Some values are exact on purpose: 9007199254740993 is 2^53 + 1, which a double can't hold.
// Currency counts ten-thousandths, so 12345600 is 1234.56. Dates count days from 1899-12-30, so
// 36525.25 is 1999-12-31 at six in the morning, and 1582-10-15 lies 115858 days before the start.
static const TypeCase typeCases[] = {
    {"SMALLINT", "smallint", "-32768", QEType::int16, "-32768", std::int16_t {-32768}},
    {"INT4", "integer", "2147483647", QEType::int32, "2147483647", std::int32_t {2147483647}},
    {"BIGINT", "bigint", "9007199254740993", QEType::int64, "9007199254740993", std::int64_t {9007199254740993}},
    {"DOUBLE", "double precision", "-0.125", QEType::number, "-0.125", -0.125},
    {"DECIMAL(12,2)", "numeric(12,2)", "0.07", QEType::decimal, "0.07", plat::Decimal {.scale = 2, .low = 7}},
    {"MONEY", "money", "1234.56", QEType::currency, "1234.56", plat::Currency {12345600}},
    {"BOOLEAN", "boolean", "true", QEType::boolean, "1", true},
    {"DATE", "date", "'2024-02-29'", QEType::date, "2024-02-29", plat::VariantDate {45351}},
    {"DATE", "date", "'1582-10-15'", QEType::date, "1582-10-15", plat::VariantDate {-115858}},
    {"TIME", "time", "'23:59:59'", QEType::time, "23:59:59", plat::VariantDate {86399.0 / 86400}},
    {"TIMESTAMP", "timestamp", "'1999-12-31 06:00:00'", QEType::dateTime, "1999-12-31 06:00:00",
        plat::VariantDate {36525.25}},
    {"VARCHAR(20)", "varchar(20)", "'Žluťoučký 🐎'", QEType::string, "Žluťoučký 🐎", u"Žluťoučký 🐎"},
    {"TEXT", "text", "'it''s'", QEType::string, "it's", u"it's"},
    {"TEXT", "text", "''", QEType::string, "", u""},
};

// Expects a table with the single column v and the rows literal, NULL, literal. It compares what
// the catalogue says, what the statement says and what the rows hold, then sends the value back as
// a parameter. An ASSERT here leaves just this function; the caller goes on with its next case.
static void expectAllTypes(QEDatabase& database, const TypeCase& each, const std::string& table)
{
    // All cases run through the same lines, so a failure message needs the table and the literal
    // to tell which one it was.
    SCOPED_TRACE(table + " " + each.literal);
    auto columns = database.getColumns({.name = KTString::fromUtf8(table)});
    ASSERT_TRUE(columns.succeeded() && columns->size() == 1);
    EXPECT_EQ(columns->front().type, each.type);
    auto statement = database.prepare(KTString::fromUtf8("SELECT v FROM " + table));
    ASSERT_TRUE(statement.succeeded());
    ASSERT_EQ((*statement)->getColumns().size(), 1u);
    EXPECT_EQ((*statement)->getColumns().front().type, each.type);
    EXPECT_EQ((*statement)->getColumns().front().length, columns->front().length);
    EXPECT_EQ(read(**statement), each.text + std::string(", null, ") + each.text);

    // Two rows come back if the bound value equals the stored one exactly; the NULL row never
    // equals anything.
    QEBoundValue same {each.value, each.type};
    EXPECT_EQ(read(database, "SELECT v FROM " + table + " WHERE v = ?", {&same, 1}),
        each.text + std::string(", ") + each.text);
    // Comparing with a bound null matches no row. The empty result also shows that the driver
    // accepted the null, since a refusal would come back as text.
    QEBoundValue null {{}, each.type};
    EXPECT_EQ(read(database, "SELECT v FROM " + table + " WHERE v = ?", {&null, 1}), "");
}

TEST(Driver, keepsValuesOfEveryType)
{
    // The file gets all its tables in one go from the constructor, while the server gets them one
    // by one below. Both loops count alike, so that table types3, say, belongs to the same case in
    // each.
    std::string statements;
    for (int i = 0; const TypeCase& each : typeCases) {
        std::string table = "types" + std::to_string(i++);
        statements += "CREATE TABLE " + table + " (v " + each.inFile + ");";
        statements += "INSERT INTO " + table + " VALUES (" + each.literal + "), (NULL), (" + each.literal + ");";
    }
    DataFile file(statements.c_str());
    auto fileData = openFile(file);
    auto serverData = openServer();
    for (int i = 0; const TypeCase& each : typeCases) {
        std::string table = "types" + std::to_string(i++);
        expectAllTypes(*fileData, each, table);
        // A statement without rows gives an empty text, so "" stands for success here and in the
        // tests below.
        EXPECT_EQ(read(*serverData, "CREATE TABLE " + table + " (v " + each.onServer + ")"), "");
        std::string values = " VALUES (" + std::string(each.literal) + "), (NULL), (" + each.literal + ")";
        EXPECT_EQ(read(*serverData, "INSERT INTO " + table + values), "");
        expectAllTypes(*serverData, each, table);
    }
}

// Values that the engine's types can't hold: a number beyond a Decimal becomes the nearest double,
// and what is no number, day or time of day becomes null.
TEST(Driver, givesTheNearestValueOrNull)
{
    DataFile file("CREATE TABLE odd (n NUMERIC); INSERT INTO odd VALUES (-1e30), (0.5)");
    EXPECT_EQ(read(*openFile(file), "SELECT n FROM odd"), "-1e+30, 0.5");
    auto postgres = openServer();
    // 1e30 and -1e200 are too large for a Decimal but not for a double. 1e400 is too large for
    // both and ends as infinity, while NaN has no nearest value and becomes null.
    EXPECT_EQ(
        read(*postgres, "VALUES (1e30::numeric), (0.5), (-1e200), ('NaN'), (1e400)"), "1e+30, 0.5, -1e+200, null, inf");
    EXPECT_EQ(read(*postgres, "VALUES (0.5::float8), ('NaN')"), "0.5, null");
    EXPECT_EQ(read(*postgres, "SELECT 'infinity'::date, '-infinity'::date, '24:00'::time"), "null|null|null");
    auto maria = openMariaDb();
    read(*maria, "CREATE TABLE odd (n DECIMAL(40), u BIGINT UNSIGNED, t TIME, d DATE, m DATETIME(3))");
    // 18446744073709551615 is 2^64 - 1, beyond a signed 64-bit integer. MariaDB's TIME is a span,
    // so '30:00' and '-01:00' are no times of day and read as null, as do the zero dates. The half
    // second of the DATETIME(3) is cut off.
    read(*maria,
        "INSERT INTO odd VALUES (1e30, 18446744073709551615, '30:00', '0000-00-00', '0000-00-00'),"
        " (1, 2, '-01:00', '2024-02-29', '2024-02-29 10:00:00.5'), (1, 2, '23:59:59', NULL, NULL)");
    EXPECT_EQ(read(*maria, "SELECT * FROM odd"),
        "1e+30|18446744073709551615|null|null|null, 1|2|null|2024-02-29|2024-02-29 10:00:00, 1|2|23:59:59|null|null");
    read(*maria, "CREATE TABLE switches (b BIT(8), w BIT(64))");
    // Bits are read as one unsigned number and not as bytes; the second value has all 64 of them
    // set.
    read(*maria, "INSERT INTO switches VALUES (200, 18446744073709551615), (NULL, 5)");
    EXPECT_EQ(maria->getColumns({.name = u"switches"}).take().front().type, QEType::uint64);
    EXPECT_EQ(read(*maria, "SELECT * FROM switches"), "200|18446744073709551615, null|5");
    read(*maria, "CREATE VIEW states AS SELECT b, COUNT(*) FROM switches GROUP BY b"); // doesn't say what it holds
    EXPECT_EQ(maria->getColumns({.name = u"states"}).take().front().type, QEType::blob);
    read(*maria, "CREATE TABLE addresses (u UUID, a INET6)");
    EXPECT_EQ(maria->getColumns({.name = u"addresses"}).take().front().type, QEType::string);
    read(*maria, "INSERT INTO addresses VALUES ('a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11', '::1')");
    EXPECT_EQ(read(*maria, "SELECT * FROM addresses"), "a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11|::1");
    // The reader may ask for a type per column, in the order of the columns. The numbers and the
    // untyped NULL then arrive as texts, without losing digits of the 20-digit value.
    const QEType asTexts[] = {QEType::string, QEType::memo, QEType::string};
    EXPECT_EQ(
        read(*maria, "SELECT u, -5, NULL FROM odd", {}, asTexts), "18446744073709551615|-5|null, 2|-5|null, 2|-5|null");
}

// Sends texts of many lengths and alphabets to both servers as parameters and reads them back,
// with and without a cursor. A buffer measured in the wrong unit would cut some of them.
TEST(ODBCDriver, losesNoText)
{
    auto repeat = [](std::string_view text, int count) {
        std::string all;
        while (count-- > 0)
            all += text;
        return all;
    };
    // Characters, UTF-16 units and bytes differ here: 200 horses fill a varchar(200), yet take 400
    // units in UTF-16 and 800 bytes in UTF-8. The longest text, 9000 times "é€", has 18000
    // characters and 45000 bytes.
    const std::pair<const char*, std::vector<std::string>> cases[] = {
        {"text", {repeat("a", 300), repeat("b", 300), repeat("c", 400), "short", "", repeat("é€", 9000)}},
        {"varchar(1000)", {repeat("é", 400), repeat("x", 513), repeat("x", 514), "Último"}},
        {"varchar(200)", {"Último", repeat("🐎", 200)}},
    };
    for (const auto& database : {openServer(), openMariaDb()}) {
        for (const auto& [type, texts] : cases) {
            // The column m behind the text holds 7 in every row and shows that reading a long text
            // doesn't upset the column after it. The name größe does the same service for names
            // outside ASCII.
            read(*database, "CREATE TABLE texts (n integer, größe " + std::string(type) + ", m integer)");
            std::string expected;
            // n counts from 0 and is stored with the text, so ORDER BY n gives the order of
            // insertion. It moves on only when the expected text is extended, after it has been
            // bound.
            for (int n = 0; const std::string& text : texts) {
                QEBoundValue values[] = {{n, QEType::int32}, {KTString::fromUtf8(text).view(), QEType::string}};
                EXPECT_EQ(read(*database, "INSERT INTO texts VALUES (?, ?, 7)", values), "");
                expected += (n++ ? ", " : "") + text + "|7";
            }
            EXPECT_EQ(read(*database, "SELECT größe, m FROM texts ORDER BY n"), expected) << type;
            EXPECT_EQ(read(*database, "(SELECT größe, m FROM texts) ORDER BY m"), expected) << "without a cursor";
            EXPECT_EQ(database->getColumns({.name = u"texts"})->at(1).name, u"größe");
            EXPECT_EQ(database->prepare(u"SELECT größe FROM texts").take()->getColumns()[0].name, u"größe");
            // The next type makes a table of the same name in the same database.
            read(*database, "DROP TABLE texts");
        }
        // The length of this column isn't known when the statement is prepared.
        QEBoundValue value {KTString::fromUtf8(repeat("ä", 100)).view(), QEType::string};
        EXPECT_EQ(read(*database, "SELECT concat('a', lower(?))", {&value, 1}), "a" + repeat("ä", 100));
        EXPECT_EQ(read(*database, "(SELECT concat('a', lower(?)))", {&value, 1}), "a" + repeat("ä", 100));
    }
}

TEST(Driver, readsBytes)
{
    DataFile file("CREATE TABLE b (v BLOB); INSERT INTO b VALUES (x'00ff10'), (x'')");
    // The second value has no bytes, so nothing follows the separator.
    EXPECT_EQ(read(*openFile(file), "SELECT v FROM b"), "0 255 16 , ");
    EXPECT_EQ(read(*openMariaDb(), "SELECT x'00ff10'"), "0 255 16 ");
    auto server = openServer();
    EXPECT_EQ(read(*server, "SELECT '\\x00ff10'::bytea"), "0 255 16 ");
    // Bytes travel to the server as an array of unsigned 8-bit values inside a variant.
    plat::Variant bytes = plat::SafeArray(std::vector<std::uint8_t> {0, 255, 16});
    QEBoundValue value {bytes, QEType::blob};
    // The row with 1 appears only if the server finds the bytes equal; otherwise the result would
    // be empty.
    EXPECT_EQ(read(*server, "SELECT 1 WHERE '\\x00ff10'::bytea = ?", {&value, 1}), "1");
}

// --- Long results

// The rows of PostgreSQL come through a cursor, in several pieces and blocks.
TEST(Driver, givesLongResultsWhole)
{
    // Leaves one result half read, uses the same connection for other statements, and then reads
    // on.
    auto server = openServer();
    auto numbers = server->prepare(u"SELECT n FROM generate_series(1, 12345) n").take();
    ASSERT_TRUE(numbers->execute({}).succeeded());
    QEBlock block;
    ASSERT_TRUE(numbers->fetch(block).succeeded());
    // Neither another cursor nor a failure beside it disturbs the first one.
    EXPECT_EQ(read(*server, "SELECT 1"), "1");
    EXPECT_THAT(read(*server, "SELECT nothing"), ::testing::StartsWith("80049003: ERROR: column \"nothing\""));
    std::int64_t expected = 1;
    // The first block was fetched before the two statements above ran, and its rows are checked
    // only now. Each block is read out before the next fetch fills the same object again.
    while (block.rowCount > 0) {
        for (std::size_t row = 0; row < block.rowCount; ++row)
            ASSERT_EQ(block.columns[0].at<std::int64_t>(row), expected++);
        ASSERT_TRUE(numbers->fetch(block).succeeded());
    }
    // One more than the last number, so no row was left out at the end either.
    EXPECT_EQ(expected, 12346);
}

TEST(ODBCDriver, leavesLongResultsOnAMariaDbServer)
{
    auto server = openMariaDb();
    // Bytes handed out by malloc from its heaps, plus those in blocks mapped directly. Large
    // buffers are often mapped, so the first number alone would overlook them.
    auto allocated = [] { return static_cast<std::int64_t>(mallinfo2().uordblks + mallinfo2().hblkhd); };
    std::int64_t before = allocated();
    // 50000 rows with 200 letters each make 10 MB of text alone. Adding 0e0 turns the first column
    // into a double, which is how it is read below.
    auto rows =
        server->prepare(u"SELECT seq + 0e0, seq, repeat('x', 200), seq FROM seq_1_to_50000 ORDER BY 1 DESC").take();
    ASSERT_TRUE(rows->execute({}).succeeded());
    // Measured after execute and before the first fetch: the rows must not have been copied into
    // this process yet.
    EXPECT_LT(allocated() - before, 3'000'000); // of more than 10 MB
    // The connection has to be free for other statements while the long result is still open.
    EXPECT_EQ(read(*server, "SELECT 1"), "1");
    // Counts down from 50000 to 1 in the order that the statement asks for, so 0 is left after the
    // last row.
    double expected = 50000;
    for (QEBlock block; rows->fetch(block).succeeded() && block.rowCount > 0;) {
        for (std::size_t row = 0; row < block.rowCount; ++row)
            ASSERT_EQ(block.columns[0].at<double>(row), expected--);
    }
    EXPECT_EQ(expected, 0);

    // Without the right to make temporary tables
    EXPECT_TRUE(askServer(*server, "CREATE USER reader IDENTIFIED BY 'secret'").succeeded());
    EXPECT_TRUE(askServer(*server, "GRANT SELECT ON tests.* TO reader").succeeded());
    // The added Uid stands behind the one already in the text, and the last one counts. The
    // password stays the default one, with which the user was created above.
    auto reader = open(QEGetODBCDriver(), DatabaseServer::mariaDb().getConnectionText() + ";Uid=reader");
    // The rows must come for this user too, who may do nothing but SELECT.
    EXPECT_EQ(read(*reader, "SELECT seq FROM seq_1_to_3"), "1, 2, 3");
}

TEST(Driver, givesLongValuesWhole)
{
    // Short ones, long ones, and together more than a block holds.
    auto server = openServer();
    // Row n has a text of 2n³ characters: none at n = 0, 686000 at n = 70, and over 12 million in
    // all. The number stands before and behind the long columns, to show that both ends of a row
    // stay together.
    auto texts = server
                     ->prepare(u"SELECT n, repeat('äb', n * n * n), repeat('x', n)::bytea, n"
                               u" FROM generate_series(0, 70) n")
                     .take();
    // The second run shows that a statement can be executed again and starts from its first row.
    for (int run = 0; run < 2; ++run) {
        ASSERT_TRUE(texts->execute({}).succeeded());
        QEBlock block;
        std::int64_t n = 0;
        std::size_t blocks = 0;
        while (texts->fetch(block).succeeded() && block.rowCount > 0) {
            ++blocks;
            // n goes on from block to block, as the rows of one block follow those of the last.
            for (std::size_t row = 0; row < block.rowCount; ++row, ++n) {
                EXPECT_EQ(block.columns[0].at<std::int64_t>(row), n);
                auto text = block.columns[1].at<std::u16string_view>(row);
                ASSERT_EQ(std::ssize(text), 2 * n * n * n);
                // The length alone wouldn't show a text whose end has been overwritten or filled
                // up.
                EXPECT_TRUE(text.empty() || text.ends_with(u"äb"));
                EXPECT_EQ(std::ssize(block.columns[2].at<std::span<const std::byte>>(row)), n);
                EXPECT_EQ(block.columns[3].at<std::int64_t>(row), n);
            }
        }
        EXPECT_EQ(n, 71);
        // The rows must have been split; with everything in one block the test would say nothing
        // about the seams.
        EXPECT_GT(blocks, 4u);
    }
}

// Runs a statement that wouldn't end in reasonable time on each kind of database and cancels it
// from a second thread.
TEST(Driver, cancelsWhatRuns)
{
    DataFile file("");
    struct {
        std::unique_ptr<QEDatabase> database;
        const char16_t* endless;
    } cases[] = {
        {openFile(file), u"WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT max(i) FROM n"},
        {openServer(), u"SELECT pg_sleep(100)"},
        {openMariaDb(), u"SELECT max(seq * 2) FROM seq_1_to_100000000000"},
    };
    for (auto& [database, endless] : cases) {
        auto statement = database->prepare(endless).take();
        std::atomic<bool> hasEnded = false;
        std::jthread other([&] {
            // Cancels again and again, because a single call could come before the statement has
            // begun to run and then have nothing to stop.
            while (!hasEnded) {
                std::this_thread::sleep_for(20ms);
                statement->cancel();
            }
        });
        std::string result = read(*statement);
        // Must be set before the join, or the thread would go on for ever.
        hasEnded = true;
        EXPECT_TRUE(result.starts_with("80049006")) << result;
        // The thread uses the statement, so it has to be gone before the statement is. Joining
        // here also keeps a late cancel away from the query below.
        other.join();
        EXPECT_EQ(read(*database, "SELECT 1"), "1"); // the database keeps working
    }
}

// Each run has handles of its own, which are freed while somebody may be cancelling them. The driver manager can lose
// its notes about a failure meanwhile.
TEST(ODBCDriver, standsACancelAtAnyMoment)
{
    // The switch for leak checks holds for one thread at a time, so the other thread needs its
    // own.
    IgnoreLeaks ignoreLeaks;
    auto database = openServer();
    auto statement = database->prepare(u"SELECT i FROM generate_series(1, 300) i").take();
    std::atomic<bool> hasEnded = false;
    std::jthread other([&] {
        IgnoreLeaks ignoreLeaksHere;
        // There is no pause, unlike in the test above, so that the calls fall into all stages of a
        // run, also between one run and the next.
        while (!hasEnded)
            statement->cancel();
    });
    // A run may give its rows or the cancellation, depending on chance, so its result isn't
    // compared. What counts is that the process survives and that the connection answers
    // afterwards.
    for (int run = 0; run < 60; ++run)
        read(*statement);
    hasEnded = true;
    other.join();
    EXPECT_EQ(read(*database, "SELECT 1"), "1");
}

// --- Reaching databases

TEST(Driver, saysWhyItCannotOpen)
{
    DataFile file("CREATE TABLE t (a INTEGER)");
    DataFile noDatabase("");
    // Replaces the database by plain text, so the file exists and can be read but isn't SQLite's.
    std::ofstream(noDatabase.getPath()) << "This is a text and no database, however long it goes on.";
    const DatabaseServer& server = DatabaseServer::postgreSql();
    std::string elsewhere = server.getConnectionText();
    // Splits the port in two: "Port=54321" becomes "Port=1;X=54321". The real number turns into
    // the value of a keyword that means nothing, and the test counts on nobody listening at port
    // 1.
    elsewhere.replace(elsewhere.find("Port="), 5, "Port=1;X=");
    // Names a file by its path where the name of an installed driver belongs. The source below
    // does the same inside a file.
    std::string ofReport = "Driver=" + file.getPath() + ";Database=d";
    DataFile source("");
    std::ofstream(source.getPath()) << "[ODBC]\nDRIVER=" << file.getPath();
    struct {
        const QEDriver* driver;
        std::string connectionText;
        plat::HResult code;
    } const cases[] = {
        {QEGetSQLiteDriver(), "Data File=/nowhere/at/all.db", qe::sourceNotReached},
        {QEGetSQLiteDriver(), "Data File=" + noDatabase.getPath(), qe::cannotOpen},
        {QEGetODBCDriver(), server.getConnectionText("wrong"), qe::logonRefused},
        {QEGetODBCDriver(), server.getConnectionText(""), qe::logonRefused},
        {QEGetODBCDriver(), elsewhere, qe::sourceNotReached},
        {QEGetODBCDriver(), DatabaseServer::mariaDb().getConnectionText("wrong"), qe::logonRefused},
        {QEGetODBCDriver(), DatabaseServer::mariaDb().getConnectionText() + ";Port=1", qe::sourceNotReached},
        {QEGetODBCDriver(), "DSN=nowhere", qe::cannotOpen},
        {QEGetODBCDriver(), ofReport, qe::cannotOpen}, // no library that a report names
        {QEGetODBCDriver(), "FILEDSN=" + source.getPath(), qe::cannotOpen},
        {QEGetDataObjectDriver(), "", qe::sourceNotReached},
    };
    for (const auto& [driver, connectionText, code] : cases) {
        auto database = tryToOpen(driver, connectionText);
        // The code may be asked for only after a failure, hence the ASSERT and not an EXPECT.
        ASSERT_TRUE(database.failed()) << connectionText;
        EXPECT_EQ(database.code(), code) << connectionText << textOf(database.code());
    }
    // Trying to open a file mustn't create it.
    EXPECT_FALSE(std::ifstream("/nowhere/at/all.db"));
}

TEST(ODBCDriver, understandsConnectionTexts)
{
    const DatabaseServer& server = DatabaseServer::postgreSql();
    // The password has a blank at both ends, a semicolon, both braces and an equals sign. In a
    // connection text it stands in braces with the closing one doubled: "{ a;b}}c{=d }".
    EXPECT_TRUE(askServer(*openServer(), "CREATE ROLE odd LOGIN PASSWORD ' a;b}c{=d '").succeeded());
    std::string port = std::to_string(server.getPort());
    DataFile source("");
    // Carriage returns at the line ends and blanks around the equals sign belong to the test: the
    // file must be understood with them.
    std::ofstream(source.getPath()) << "[ODBC]\r\nDRIVER = PostgreSQL Unicode\r\nServername=127.0.0.1\r\nPort=" << port
                                    << "\r\nDatabase=template1\r\n";
    // The order matters. The first text asks to save to the source file; the second reads that
    // file and must still find template1 in it. In the third, the text's own Database goes before
    // the file's.
    struct {
        std::string text;
        const char* database;
    } const cases[] = {
        {"Driver={PostgreSQL Unicode};Server=127.0.0.1;Port=" + port
                + ";Database=postgres;Uid=odd;Pwd={ a;b}}c{=d };SaveFile=" + source.getPath(),
            "postgres"},
        {"FILEDSN=" + source.getPath() + ";UID=odd;PWD={ a;b}}c{=d }", "template1"},
        {"FILEDSN=" + source.getPath() + ";Database=postgres;UID=odd;PWD={ a;b}}c{=d }", "postgres"},
    };
    for (const auto& [text, database] : cases)
        EXPECT_EQ(read(*open(QEGetODBCDriver(), text), "SELECT current_database()"), database) << text;
}

TEST(ODBCDriver, takesAnyPassword)
{
    auto postgres = openServer();
    auto maria = openMariaDb();
    // The user is made once per server and then gets one password after another, through
    // connections that stay open as tester.
    EXPECT_TRUE(askServer(*postgres, "CREATE ROLE any_password LOGIN").succeeded());
    EXPECT_TRUE(askServer(*maria, "CREATE USER any_password").succeeded());
    EXPECT_TRUE(askServer(*maria, "GRANT SELECT ON tests.* TO any_password").succeeded());
    // Besides +, %, and braces there are letters whose low byte is a special sign: Ļ is U+013B,
    // ending in the code of a semicolon, and Ž is U+017D, ending in that of a closing brace. The
    // last password has both kinds in Cyrillic. No password may hold a single quote, as they are
    // pasted into SQL.
    for (std::string password : {"a+b", "%41", "a;b}c", "{x}", "Ļ;Ž", "клерк=ѽ"}) {
        EXPECT_TRUE(askServer(*postgres, "ALTER ROLE any_password PASSWORD '" + password + "'").succeeded());
        EXPECT_TRUE(askServer(*maria, "ALTER USER any_password IDENTIFIED BY '" + password + "'").succeeded());
        std::string quoted = QEQuoteConnectionValue(KTString::fromUtf8(password)).toUtf8();
        for (const DatabaseServer* server : {&DatabaseServer::postgreSql(), &DatabaseServer::mariaDb()}) {
            // The later Uid replaces tester, who is already in the text.
            auto database = tryToOpen(QEGetODBCDriver(), server->getConnectionText(quoted) + ";Uid=any_password");
            EXPECT_TRUE(database.succeeded()) << server->getConnectionText(quoted);
        }
    }
}

// A text must not bring in a DRIVER keyword by way of a narrower alphabet. Cut to the low byte, ń
// (U+0144) is D, Ļ is a semicolon, Ľ (U+013D) is an equals sign, and Ż and Ž are the braces.
// "XĽaĻDRIVER=" would then read "X=a;DRIVER=".
TEST(ODBCDriver, letsNoTextNameALibrary)
{
    // The driver manager's complaint about a library that it has tried to load names the file.
    for (std::string text : {"X=aĻDRIVER=/tmp/evil.so", "Database=aĻDRIVER=/tmp/evil.so", "ńRIVER=/tmp/evil.so",
             "XĽaĻDRIVER=/tmp/evil.so", "Database={;ŽĻDRIVER=/tmp/evil.so}", "Database={;}};DRIVER=/tmp/evil.so}",
             "Database=ŻaŽDRIVER=/tmp/evil.so"}) {
        auto database = tryToOpen(QEGetODBCDriver(), text);
        ASSERT_TRUE(database.failed());
        // Failing isn't enough: a complaint that names the file would show that loading it was
        // tried.
        EXPECT_THAT(textOf(database.code()), testing::Not(testing::HasSubstr("evil"))) << text;
    }
    std::string postgres = DatabaseServer::postgreSql().getConnectionText();
    // The option has to be recognised among others, with blanks around its equals sign, and
    // directly behind a quoted value.
    for (const char* options : {"sslkey=/tmp/evil.so:x", "sslmode=disable sslkey = a", "password='a'sslkey=b"})
        EXPECT_EQ(tryToOpen(QEGetODBCDriver(), postgres + ";pqopt={" + options + "}").code(), qe::cannotOpen);
    // Other options still reach the server, so pqopt isn't refused as a whole.
    EXPECT_EQ(read(*open(QEGetODBCDriver(), postgres + ";pqopt={sslmode=disable application_name=bills}"),
                  "SHOW application_name"),
        "bills");
}

TEST(ODBCDriver, isKnownByItsLibraryUnderAnyName)
{
    GTEST_FLAG_SET(death_test_style, "threadsafe"); // The driver manager reads where its files are only once.
    // Port 1 answers nobody, so opening fails in any case and the code tells how far it got:
    // sourceNotReached means that the driver was accepted, cannotOpen that it wasn't.
    auto logOnAsReport = [](const char16_t* driver) {
        auto properties = plat::makeObject<QEPropertyBag>();
        properties->set(u"Driver", driver);
        properties->set(u"Server", u"127.0.0.1");
        properties->set(u"Port", 1);
        // The check of drivers is meant for properties that come from a report, so they have to be
        // marked as such.
        QEMarkAsOfReport(*properties);
        return QEGetODBCDriver()->open(QELogon::read(*properties)).code();
    };
    // Runs in the child process of EXPECT_EXIT alone, so the changed environment doesn't touch the
    // other tests.
    auto run = [&] {
        const ScratchFolder folder;
        // Both names are invented; they differ in the library behind them, which must decide.
        std::ofstream(plat::toUtf8(folder.path) + "/odbcinst.ini")
            << "[Our Server]\nDescription=Ours\nDriver=psqlodbcw.so\n[Other]\nDriver=libother.so\n";
        // ODBCSYSINI names the folder in which unixODBC looks for odbcinst.ini. It has to be set
        // before the first connection of the process.
        setenv("ODBCSYSINI", plat::toUtf8(folder.path).c_str(), 1);
        return logOnAsReport(u"Our Server") == qe::sourceNotReached && logOnAsReport(u"Other") == qe::cannotOpen;
    };
    // The exit code is the one thing that comes back from the child: 0 if both drivers were judged
    // as expected.
    EXPECT_EXIT(std::_Exit(run() ? 0 : 1), testing::ExitedWithCode(0), "");
}

TEST(ODBCDriver, passesOnlyListedKeywords)
{
    // PLUGIN_DIR is left out in the same way.
    std::string text = DatabaseServer::mariaDb().getConnectionText() + ";Interactive=1;InitStmt=SET @listed = 1";
    // An interactive session takes its wait_timeout from interactive_timeout. The odd value makes
    // it visible whether the keyword Interactive has reached the driver.
    ASSERT_TRUE(askServer(*openMariaDb(), "SET GLOBAL interactive_timeout = 12345").succeeded());
    // The second column is 1 if InitStmt was run, which needs no listing.
    const char* question = "SELECT @@wait_timeout = 12345, @listed + 0";
    EXPECT_EQ(read(*open(QEGetODBCDriver(), text), question), "0|1");
    // From here to the end of the test the setting allows the keyword. It is written in other
    // letters than in the text, so case doesn't matter.
    const MachineSettings settings("[QueryEngine]\nODBCKeywords = Other, INTERACTIVE\n");
    EXPECT_EQ(read(*open(QEGetODBCDriver(), text), question), "1|1");
}

TEST(ODBCDriver, sendsNoFileToAServer)
{
    auto maria = openMariaDb();
    for (const char16_t* sql : {u"load data local infile '/etc/passwd' into table t", u" /* x */ (LOAD XML infile 'a'",
             u"select 1; -- more\nload data infile 'a'", u"select 1; /* a; b */ load data infile 'a'",
             u"/*!50000 load data local infile 'a' into table t */",
             // The driver would wait for ever.
             u"select 1; /*!load data local infile 'a' into table t */",
             u"select 1;/*M!100000load data local infile 'a' into table t */"}) {
        EXPECT_EQ(maria->prepare(sql).code(), qe::databaseError) << KTString(sql).toUtf8();
    }
    // Semicolons and the word load inside strings, and names that merely begin with load, are no
    // reason to refuse.
    EXPECT_EQ(read(*maria, "SELECT 'load; it' AS load_list, 5 AS loads, '; ' AS separator_of_loads"), "load; it|5|; ");
    // The first statement of a connection passes the same check, so opening fails.
    const std::string text = DatabaseServer::mariaDb().getConnectionText() + ";InitStmt={load data local infile 'a'}";
    EXPECT_EQ(tryToOpen(QEGetODBCDriver(), text).code(), qe::databaseError);
}

TEST(ODBCDriver, aKnownSourceStaysWhereItIs)
{
    // The password of the source must not reach a server that a report names.
    const DatabaseServer& server = DatabaseServer::postgreSql();
    DataFile source("");
    std::ofstream(source.getPath()) << "[ODBC]\nDRIVER=PostgreSQL Unicode\nServername=127.0.0.1\nPort="
                                    << server.getPort() << "\nDatabase=postgres\n";
    // The server, the port and the options after the logon all contradict the source. If one of
    // the first two were followed, no connection would come about.
    const std::string text =
        "FILEDSN=" + source.getPath() + ";Uid=tester;Pwd=secret;Servername=198.51.100.1;Port=1;pqopt={sslmode=require}";
    EXPECT_EQ(read(*open(QEGetODBCDriver(), text), "SELECT 1"), "1");
}

TEST(ODBCDriver, aPasswordGoesToTheServerThatAHostSees)
{
    // Each driver takes the last of its keywords for a server, and MariaDB's prefers a socket to all of them.
    for (const DatabaseServer* server : {&DatabaseServer::postgreSql(), &DatabaseServer::mariaDb()}) {
        std::string text = server->getConnectionText();
        // Makes "Servername=127" into "Server=127" by cutting out four letters. In MariaDB's text
        // the keyword is Server already, so nothing is found there.
        if (const std::size_t name = text.find("name=127"); name != text.npos)
            text.erase(name, 4); // "Server" is the first choice
        // The added server and socket lead nowhere. An answer means that the connection went to
        // the first server named.
        EXPECT_EQ(read(*open(QEGetODBCDriver(), text + ";Servername=198.51.100.1;Socket=/nowhere"), "SELECT 1"), "1");
    }
}

TEST(SQLiteDriver, findsAFileByAPathOfAnotherSystem)
{
    const DataFile file("CREATE TABLE t (n INTEGER); INSERT INTO t VALUES (7)");
    std::string path = file.getPath();
    // Changes the last separator alone: /tmp/data.db becomes /tmp\data.db, which on this system
    // would be a single odd name in the root folder.
    path[path.rfind('/')] = '\\';
    EXPECT_EQ(read(*open(QEGetSQLiteDriver(), "Data File=" + path), "SELECT n FROM t"), "7");
}

// A report may read and compute, but not change settings, attach files, make temporary tables or
// start a transaction. Refusal must come from prepare, before anything runs.
TEST(SQLiteDriver, readsAndDoesNothingElse)
{
    DataFile file("CREATE TABLE t (a INTEGER); INSERT INTO t VALUES (7)");
    auto database = open(QEGetSQLiteDriver(), "Data File=" + file.getPath());
    for (const char16_t* sql : {u"PRAGMA hard_heap_limit = 1000", u"PRAGMA temp_store_directory = '/tmp'",
             u"ATTACH '/tmp/x' AS x", u"CREATE TEMP TABLE x (a)", u"BEGIN", u"SELECT * FROM pragma_hard_heap_limit(9)"})
        EXPECT_TRUE(database->prepare(sql).failed()) << KTString(sql).toUtf8();
    // Starts at the stored 7 and counts up to 9, so the sum is 7 + 8 + 9 = 24.
    EXPECT_EQ(read(*database,
                  "WITH RECURSIVE n(i) AS (SELECT a FROM t UNION SELECT i + 1 FROM n WHERE i < 9)"
                  " SELECT sum(i) FROM n"),
        "24");
    EXPECT_EQ(read(*database, "PRAGMA table_info(t)").substr(0, 1), "0");
}

TEST(SQLiteDriver, readsVirtualTables)
{
    // Full-text and R*Tree tables keep their data in further tables, which SQLite reads with
    // statements of its own. Rules against unwanted statements must let those pass.
    const DataFile file(
        "CREATE VIRTUAL TABLE four USING fts4(body); INSERT INTO four VALUES ('good morning'), ('night');"
        "CREATE VIRTUAL TABLE five USING fts5(body); INSERT INTO five VALUES ('good morning'), ('night');"
        "CREATE VIRTUAL TABLE boxes USING rtree(id, x, y); INSERT INTO boxes VALUES (1, 0, 2), (2, 5, 9)");
    const auto database = openFile(file);
    struct {
        const char* sql;
        const char* rows;
    } const cases[] = {
        {"SELECT sum(value) FROM json_each('[1, 2]')", "3"},
        {"SELECT snippet(four, '<', '>') FROM four WHERE four MATCH 'good'", "<good> morning"},
        {"SELECT highlight(five, 0, '<', '>') FROM five WHERE five MATCH 'good' ORDER BY rank", "<good> morning"},
        {"SELECT body FROM five('night')", "night"},
        {"SELECT id FROM boxes WHERE x >= 4", "2"},
    };
    for (const auto& [sql, rows] : cases)
        EXPECT_EQ(read(*database, sql), rows) << sql;
    // Writing is refused for these tables too, including FTS5's commands, which look like an
    // INSERT. Failure codes begin with the hex digit 8, and none of these statements gives rows.
    for (const char* sql : {"INSERT INTO four VALUES ('x')", "DELETE FROM boxes",
             "INSERT INTO five(five) VALUES ('rebuild')", "UPDATE sqlite_master SET sql = ''"})
        EXPECT_TRUE(read(*database, sql).starts_with("8")) << sql;
}

// Those that we replace give what SQLite's own give.
TEST(SQLiteDriver, findsAndReplacesAsSQLite)
{
    const DataFile file("");
    const auto database = openFile(file);
    // A second connection, without our functions, works out the expected results.
    sqlite3* plain = nullptr;
    ASSERT_EQ(sqlite3_open(":memory:", &plain), SQLITE_OK);
    // Each value meets each other one, 144 pairs in all: null, empty, texts with letters of two
    // and three bytes, numbers, and bytes. x'C3A961' holds the same bytes as the text 'éa'.
    const char* const values[] = {
        "NULL", "''", "'a'", "'aba'", "'éaé'", "'é'", "'ab€ab'", "x'C3A961'", "x''", "12.5", "2", "'bé'"};
    for (const std::string first : values) {
        for (const std::string second : values) {
            // quote() keeps null, text and bytes apart in the result. It also turns null into the
            // word NULL, so the callback below gets a string in every column.
            std::string sql = "SELECT quote(instr(A, B)), quote(replace(A, B, 'xy')), quote(trim(A, B)),"
                              " quote(ltrim(A, B)), quote(rtrim(A, B))";
            // Puts the values in place of A and B, from the end to the start, so what has been put
            // in isn't searched again and the positions ahead stay valid. An A inside a value such
            // as x'C3A961' is thus left alone.
            for (std::size_t i = sql.size(); i-- > 0;) {
                if ((sql[i] == 'A' || sql[i] == 'B') && (sql[i - 1] == '(' || sql[i - 1] == ' '))
                    sql.replace(i, 1, sql[i] == 'A' ? first : second);
            }
            std::string expected;
            // sqlite3_exec takes a plain function, so the lambda captures nothing and gets the
            // text through the pointer. Returning 0 lets SQLite go on.
            const auto addColumns = [](void* text, int count, char** row, char**) {
                for (int i = 0; i < count; ++i)
                    *static_cast<std::string*>(text) += (i ? "|" : "") + std::string(row[i]);
                return 0;
            };
            ASSERT_EQ(sqlite3_exec(plain, sql.c_str(), addColumns, &expected, nullptr), SQLITE_OK) << sql;
            EXPECT_EQ(read(*database, sql), expected) << sql;
        }
    }
    sqlite3_close(plain);
}

TEST(SQLiteDriver, tellsTheTypesOfCopiedColumnsByTheirValues)
{
    // CREATE TABLE AS keeps no more than the affinity of a column, which is numeric for both of
    // these. The values then have to tell that one is a number and the other a text.
    DataFile file("CREATE TABLE a (price NUMERIC(10, 2), day DATE); INSERT INTO a VALUES (1.5, '2024-02-29');"
                  "CREATE TABLE copy AS SELECT * FROM a");
    auto columns = openFile(file)->getColumns({.name = u"copy"}).take();
    ASSERT_EQ(columns.size(), 2u);
    EXPECT_EQ(columns[0].type, QEType::number);
    EXPECT_EQ(columns[1].type, QEType::string);
}

TEST(SQLiteDriver, readsRowsOfOtherKindsBesideEachOther)
{
    DataFile file("create table t (n integer, s text)");
    std::string expected;
    char letter = 'a';
    // Integers, fractions, nulls and an integer beyond the precision of a double take turns in one
    // column, so no single storage fits all rows without loss.
    for (const char* value : {"1", "2", "3", "0.5", "4", "9007199254740993", "null", "0.25", "null", "5", "6", "7"}) {
        // Each text is twice as long as everything before it: 0, 4 and 20 letters, and over 400000
        // in the twelfth row. The letter changes with the row, so a text in the wrong place shows.
        const std::string text(2 * expected.size(), letter++); // The last ones are longer than what a block keeps.
        file.run(("insert into t values (" + std::string(value) + ", '" + text + "')").c_str());
        expected += (expected.empty() ? "" : ", ") + std::string(value) + "|" + text;
    }
    EXPECT_EQ(read(*openFile(file), "select n, s from t"), expected);
}

// Rows must reach the reader before the driver runs into a failure or an endless search further
// on.
TEST(SQLiteDriver, readsAheadNoFurtherThanItsReader)
{
    // Counts n from 1 up to last and gives value for each n.
    constexpr auto rowsUpTo = [](const char* last, const char* value) {
        return std::string("with recursive s(n) as (select 1 union all select n + 1 from s where n < ") + last
            + ") select " + value + " from s";
    };
    DataFile file("");
    const auto database = openFile(file);
    QEBlock block;
    // Stops at a failure just as at the end, so the caller has to look at the error description to
    // tell the two apart.
    auto countRows = [&](QEStatement& statement) {
        std::size_t count = 0;
        while (statement.fetch(block).succeeded() && block.rowCount > 0)
            count += block.rowCount;
        return count;
    };
    // The smallest 64-bit integer has no positive counterpart, so abs fails in row 30, and 29 rows
    // come before it.
    const std::string overflow = "case n when 30 then abs(-9223372036854775807 - 1) else n end";
    auto failing = database->prepare(KTString::fromUtf8(rowsUpTo("40", overflow.c_str()))).take();
    ASSERT_TRUE(failing->execute({}).succeeded());
    EXPECT_EQ(countRows(*failing), 29u) << "those before the failure are sound";
    EXPECT_EQ(KTString(plat::takeErrorDescription().view()), u"integer overflow");

    // Only 1 and 2 pass the condition, but the counting goes on practically for ever. Each row
    // must therefore be given out as soon as it is found; a third fetch wouldn't come back.
    auto endless = database->prepare(KTString::fromUtf8(rowsUpTo("1e300", "n") + " where n < 3")).take();
    ASSERT_TRUE(endless->execute({}).succeeded());
    for (const std::int64_t expected : {1, 2}) {
        ASSERT_TRUE(endless->fetch(block).succeeded());
        ASSERT_EQ(block.rowCount, 1u);
        EXPECT_EQ(QEWriteNumber(block.columns[0].at<double>(0)), std::to_string(expected));
    }
}

// Beside plain writing, this covers statements that would create a file, load an extension, or
// hide a second statement behind the first.
TEST(SQLiteDriver, touchesNothing)
{
    DataFile file("CREATE TABLE t (a INTEGER)");
    auto database = openFile(file);
    std::string copy = file.getPath() + ".copy";
    for (const std::string& sql :
        {std::string("INSERT INTO t VALUES (1)"), "ATTACH '" + copy + "' AS x", "VACUUM INTO '" + copy + "'",
            std::string("SELECT load_extension('x')"), std::string("SELECT 1; SELECT 2")})
        EXPECT_TRUE(read(*database, sql).starts_with("8")) << sql;
    // A failure reported after the copy was written would still be wrong.
    EXPECT_FALSE(std::ifstream(copy));
}

TEST(SQLiteDriver, saysWhereADiskIsFull)
{
    const std::unique_ptr<QEScratchDatabase> scratch = QEOpenScratchDatabase().take();
    auto& database = static_cast<QESQLiteDatabase&>(*scratch);
    // Page 1 holds the schema and page 2 the empty table, so the limit is reached and the next
    // insert finds no room, as on a full disk.
    EXPECT_TRUE(database.execute("pragma max_page_count = 2; create table t (b blob)").succeeded());
    EXPECT_THAT(textOf(database.execute("insert into t values (zeroblob(100000))")), testing::HasSubstr("TMPDIR"));
}

// --- The catalogue

TEST(Driver, tellsWhatThereIs)
{
    static constexpr char statements[] = "CREATE TABLE \"Order Lines\" (id INTEGER PRIMARY KEY, name VARCHAR(30));"
                                         "CREATE INDEX by_name ON \"Order Lines\" (name, id);"
                                         "CREATE VIEW doubled AS SELECT id * 2 AS twice, name FROM \"Order Lines\"";
    DataFile file(statements);
    std::unique_ptr<QEDatabase> databases[] = {openFile(file), openServer(), openMariaDb()};
    // MariaDB takes double quotes for names only in this mode. The setting belongs to the
    // connection, which is the one used below.
    read(*databases[2], "SET sql_mode = 'ANSI'");
    for (auto& server : std::span(databases).subspan(1)) {
        // The servers get one statement at a time. The last one has no semicolon: find gives npos,
        // which is cut to the length of the rest, and removing that ends the loop.
        for (std::string_view rest = statements; !rest.empty();) {
            std::size_t end = std::min(rest.find(';'), rest.size());
            EXPECT_EQ(read(*server, rest.substr(0, end)), "");
            rest.remove_prefix(std::min(end + 1, rest.size()));
        }
    }
    for (auto& database : databases) {
        auto tables = database->getTables().take();
        // The name has to exist, since the result of the search is dereferenced unchecked.
        auto find = [&](std::u16string_view name) {
            return *std::ranges::find_if(tables, [name](auto& table) { return table.name == KTString(name); });
        };
        QETableInfo table = find(u"Order Lines");
        EXPECT_EQ(table.kind, QETableKind::table);
        EXPECT_EQ(find(u"doubled").kind, QETableKind::view);

        auto columns = database->getColumns(table).take();
        ASSERT_EQ(columns.size(), 2u);
        EXPECT_EQ(columns[1].name, u"name");
        EXPECT_EQ(columns[1].length, 62u);
        EXPECT_EQ(database->getColumns(find(u"doubled"))->size(), 2u);
        EXPECT_TRUE(database->getColumns({.name = u"Order_Lines"})->empty()); // "_" stands for itself

        // by_name and the primary key. SQLite keeps no separate index for an INTEGER PRIMARY KEY,
        // yet the driver has to tell of one.
        auto indexes = database->getIndexes(table).take();
        ASSERT_EQ(indexes.size(), 2u);
        auto byName = std::ranges::find_if(indexes, [](auto& index) { return index.name == u"by_name"; });
        ASSERT_TRUE(byName != indexes.end());
        EXPECT_FALSE(byName->isUnique);
        EXPECT_EQ(byName->columns, (std::vector<KTString> {u"name", u"id"}));
        // by_name isn't unique, so the other one must be.
        EXPECT_NE(indexes[0].isUnique, indexes[1].isUnique);
    }
}

// None of them is a pattern that finds another.
TEST(ODBCDriver, takesNamesAsTheyAre)
{
    // The names hold the signs that catalogue calls take for patterns, and the sign that escapes
    // them. Taken as a pattern, n_x would also find nax and n%x.
    const std::string names[] = {"n\\_x", "n\\ax", "n\\\\x", "nx\\", "n_x", "n%x", "nax", "n'x", "n\"x"};
    for (const DatabaseServer* server : {&DatabaseServer::postgreSql(), &DatabaseServer::mariaDb()}) {
        auto database = openServer(*server);
        // Wraps a name in the quote of the database's dialect and doubles that quote inside, as
        // SQL asks for.
        auto quoted = [quote = database->getDialect().quotePrefix](const std::string& name) {
            KTString text = KTString::fromUtf8(name);
            text.replace(quote, quote + quote);
            return (quote + text + quote).toUtf8();
        };
        for (const std::string& name : names) {
            // Each name is used for a table in the default place, for one in a schema with an s in
            // front, and for the single column of both. The primary key gives each table one
            // index.
            EXPECT_TRUE(askServer(*database, "CREATE SCHEMA " + quoted("s" + name)).succeeded());
            for (const std::string& place : {quoted(name), quoted("s" + name) + "." + quoted(name)})
                EXPECT_EQ(read(*database, "CREATE TABLE " + place + " (" + quoted(name) + " integer PRIMARY KEY)"), "");
        }
        for (const std::string& name : names) {
            const KTString expected = KTString::fromUtf8(name);
            const auto found = database->findTables(expected).take();
            // Two tables may be found, as the name exists in two places, but none with another
            // name.
            EXPECT_TRUE(std::ranges::all_of(found, [&](auto& table) { return table.name == expected; })) << name;
            EXPECT_FALSE(found.empty()) << name;
            // First without a schema, then with one. A second column or index would come from a
            // neighbour whose name fits as a pattern.
            for (const std::vector<KTString>& schema : {std::vector<KTString>(), {u"s" + expected}}) {
                const auto columns = database->getColumns({.qualifiers = schema, .name = expected}).take();
                ASSERT_EQ(columns.size(), 1U) << name;
                EXPECT_EQ(columns[0].name, expected);
                const auto indexes = database->getIndexes({.qualifiers = schema, .name = expected}).take();
                ASSERT_EQ(indexes.size(), 1U) << name;
                EXPECT_EQ(indexes[0].columns, std::vector {expected});
            }
        }
    }
}

TEST(ODBCDriver, tellsParametersOfProcedures)
{
    auto server = openServer();
    auto maria = openMariaDb();
    const std::string function = "CREATE FUNCTION twice(amount numeric(9, 2), times integer) RETURNS numeric(9, 2) ";
    EXPECT_TRUE(askServer(*server, function + "LANGUAGE sql AS 'SELECT $1 * $2'").succeeded());
    EXPECT_TRUE(askServer(*maria, function + "RETURN amount * times").succeeded());
    for (QEDatabase* database : {server.get(), maria.get()}) {
        auto tables = database->getTables().take();
        auto procedure = std::ranges::find_if(tables, [](auto& table) { return table.name == u"twice"; });
        ASSERT_TRUE(procedure != tables.end());
        EXPECT_EQ(procedure->kind, QETableKind::procedure);
        EXPECT_EQ(database->findTables(u"twice")->size(), 1u);
        auto parameters = database->getParameters(*procedure).take();
        // The returned value comes first, then the parameters in their order.
        ASSERT_EQ(parameters.size(), 3u);
        EXPECT_EQ(parameters[0].direction, QEDirection::returned);
        EXPECT_EQ(parameters[1].name, u"amount");
        EXPECT_EQ(parameters[1].type, QEType::decimal);
        EXPECT_EQ(parameters[2].direction, QEDirection::input);
    }
    QEBoundValue values[] = {{21.5, QEType::decimal}, {2, QEType::int32}};
    // 21.5 times 2. PostgreSQL doesn't keep the (9, 2) in the declaration of a function, so the
    // result has the one decimal of its factor.
    EXPECT_EQ(read(*server, "{call twice(?, ?)}", values), "43.0");

    const QETableInfo pair {.kind = QETableKind::procedure, .name = u"pair"};
    EXPECT_TRUE(
        askServer(*server, "CREATE FUNCTION pair(integer, integer) RETURNS integer LANGUAGE sql AS 'SELECT $1 * $2'")
            .succeeded());
    // Parameters without names get the ones by which the body calls them. Place 0 is the returned
    // value.
    EXPECT_EQ(server->getParameters(pair)->at(1).name, u"$1");
    EXPECT_EQ(server->getParameters(pair)->at(2).name, u"$2");
    EXPECT_TRUE(
        askServer(*maria, "CREATE FUNCTION pair(a integer, b integer) RETURNS integer RETURN a * b").succeeded());
    // MariaDB lets a function and a procedure share a name. The procedure is meant, so its one
    // parameter must come without the two of the function.
    EXPECT_TRUE(askServer(*maria, "CREATE PROCEDURE pair(c integer) SELECT c").succeeded());
    ASSERT_EQ(maria->getParameters(pair)->size(), 1u);
    EXPECT_EQ(maria->getParameters(pair)->front().name, u"c");
}

// --- What SQLite does as the engine does

TEST(SQLiteDriver, comparesAsTheEngine)
{
    // The same moment in several forms: 2460314.5 is a Julian day number, whose .5 is midnight,
    // and 1704448800 counts seconds from 1970 and means 10:00 on that day. 'soon' can't be read
    // and becomes null, while '10:00' is a time without a day.
    DataFile file(
        "CREATE TABLE t (s TEXT, d DATE, m DATETIME, f BOOLEAN);"
        "INSERT INTO t VALUES ('b', '2024-01-05', '2024-01-05T10:00:00.75', 'true'), ('B', 2460314.5, 1704448800, 'F'),"
        " ('ä', '2024/1/5 23:00', '2024-01-05 10:00', 'Yes'), ('a ', 'soon', '10:00', 0),"
        " ('a', NULL, 2460314.9166666665, 'soon')");
    auto database = openFile(file);
    // Grouping without case gives 2, 1, 2: 'a' with 'a ', then ä alone, then b with B, so a blank
    // at the end doesn't count. For 2 and 4 the mean is 3 and the null is left out: the deviation
    // is 1, the sample variance 2 / 1 = 2. A single value would need a division by 0 and gives
    // null.
    struct {
        const char* sql;
        const char* rows;
    } const cases[] = {
        {"SELECT s FROM t ORDER BY s COLLATE kt_text, d NULLS FIRST", "a, a , ä, b, B"},
        {"SELECT count(*) FROM t GROUP BY s COLLATE kt_text_nocase", "2, 1, 2"},
        {"SELECT d FROM t", "2024-01-05, 2024-01-05, 2024-01-05, null, null"},
        {"SELECT count(*) FROM t WHERE kt_date(d) = '2024-01-05'", "3"},
        {"SELECT m FROM t", "2024-01-05 10:00:00, 2024-01-05 10:00:00, 2024-01-05 10:00:00, null, 2024-01-05 10:00:00"},
        {"SELECT DISTINCT kt_datetime(m) FROM t", "2024-01-05 10:00:00, null"},
        {"SELECT kt_date(46027), kt_date(1721425.4), kt_date(1721425.5)", "null|null|0001-01-01"},
        {"SELECT kt_date(20240229), kt_date(1704412800), kt_datetime(20240229)",
            "2024-02-29|2024-01-05|2024-02-29 00:00:00"},
        {"SELECT kt_time('1:05 PM'), kt_time('12:05:09 am'), kt_datetime('2024-01-05 12:30 pm')",
            "13:05:00|00:05:09|2024-01-05 12:30:00"},
        {"SELECT kt_time(m) FROM t", "10:00:00, 10:00:00, 10:00:00, 10:00:00, 10:00:00"},
        {"SELECT s FROM t WHERE kt_like(s, 'a*')", "a , a"},
        {"SELECT s FROM t WHERE kt_like_nocase(s, '?') AND kt_like_nocase(s, 'B')", "b, B"},
        {"SELECT f FROM t", "1, 0, 1, 0, null"}, {"SELECT kt_flag(f) FROM t", "1, 0, 1, 0, null"},
        {"SELECT STDDEV_POP(v), VAR_SAMP(v) FROM (SELECT 2 v UNION ALL SELECT 4 UNION ALL SELECT NULL)", "1|2"},
        {"SELECT VAR_SAMP(1)", "null"}, {"SELECT 1 UNION ALL SELECT 2.5", "1, 2.5"}, // no row's type is that of all
    };
    for (const auto& [sql, rows] : cases)
        EXPECT_EQ(read(*database, sql), rows) << sql;
}

// --- Data of the host

TEST(SQLiteDriver, knowsTheTypesOfOtherDatabases)
{
    // SQLite accepts any name as a type without knowing it; the driver has to. BIT is a flag with
    // one bit but not with eight.
    DataFile file("CREATE TABLE t (a BIT, b bit(1), c BIT(8), d DEC(8, 2), e SINGLE, f BIGSERIAL, g YEAR, h UUID);"
                  "INSERT INTO t VALUES (1, 0, 5, 12.5, 0.5, 7, 2027, 'x')");
    auto database = openFile(file);
    const auto columns = database->getColumns({.name = u"t"}).take();
    std::vector<QEType> types;
    std::ranges::transform(columns, std::back_inserter(types), &QEColumnInfo::type);
    using enum QEType;
    EXPECT_EQ(types, (std::vector {boolean, boolean, string, decimal, number, int64, int64, string}));
    EXPECT_EQ(read(*database, "SELECT * FROM t"), "1|0|5|12.5|0.5|7|2027|x");
}

// A bare number may be a Julian day, the digits of a date, or seconds or milliseconds from 1970.
// QESQLiteMoment has to choose by the number itself.
TEST(SQLiteDriver, readsNumbersAsMoments)
{
    // 20260131 has the digits of a day, but there is no 32nd of January, so 20260132 counts
    // seconds: 234 days and 11:48:52. 1767225600 and 1767225600999 give the same second, once from
    // seconds and once from milliseconds. One millisecond outside the years 1 to 9999 gives
    // nothing.
    const std::pair<double, const char*> cases[] = {
        {2461042.25, "2026-01-01 18:00:00"},
        {20260131103005, "2026-01-31 10:30:05"}, // the digits of a text, as the next one
        {20260131, "2026-01-31 00:00:00"},
        {20260132, "1970-08-23 11:48:52"},
        {99991231, "1973-03-03 07:20:31"},
        {1767225600, "2026-01-01 00:00:00"},
        {1767225600999, "2026-01-01 00:00:00"},
        {-8520336000000, "1700-01-01 00:00:00"},
        {-2208988800, "1900-01-01 00:00:00"},
        {-2208988800000, "1900-01-01 00:00:00"},
        {-31536000000, "1969-01-01 00:00:00"},
        {63072000000, "1972-01-01 00:00:00"},
        {63068400000, "1971-12-31 23:00:00"}, // midnight in Berlin
        {32503593600, "2999-12-31 00:00:00"},
        {253402214400, "9999-12-31 00:00:00"},
        {253402300799, "9999-12-31 23:59:59"},
        {253402300799999, "9999-12-31 23:59:59"},
        {253402300800000, nullptr},
        {-62135596800000, "0001-01-01 00:00:00"},
        {-62135596800001, nullptr},
        {std::numeric_limits<double>::infinity(), nullptr},
    };
    for (const auto& [number, text] : cases) {
        const std::optional<QEMoment> moment = QESQLiteMoment(number, QEType::dateTime);
        // No moment and no expected text are both compared as "". With fixed, the message shows
        // the number in full instead of with an exponent.
        EXPECT_EQ(moment ? QEWriteMoment(*moment) : "", text ? text : "") << std::fixed << number;
    }
}

TEST(DataObjectDriver, copiesTheRows)
{
    using Arguments = const plat::DispatchArguments&;
    const std::vector<std::vector<plat::Variant>> rows = {
        {std::int32_t {1}, u"one", plat::VariantDate {45296.5}, plat::Currency {12300}, 1e30},
        {std::int32_t {2}, plat::Variant::null(), {}, u"no number", 0.1},
        {std::int32_t {3}, u"three", plat::VariantDate {1}, std::int32_t {7}, {}},
    };
    // The driver has to call MoveFirst, or the row with Id 1 wouldn't be in the result.
    std::size_t current = 1; // somebody has read a row already
    // Value looks up the current row at the moment of the call, by reference, so rows and current
    // must live as long as the fields.
    auto field = [&](std::u16string_view name, std::int32_t type, std::size_t index) {
        return objectOf({{u"Name", [=](Arguments) { return name; }}, {u"Type", [=](Arguments) { return type; }},
            {u"DefinedSize", [](Arguments) { return std::int32_t {2}; }},
            {u"Value", [&rows, &current, index](Arguments) { return rows[current][index]; }}});
    };
    // Two names differ in case alone, which SQL doesn't tell apart, so the second has to be
    // renamed to text_1.
    const plat::Variant fields[] = {
        field(u"Id", 3, 0), field(u"Text", 202, 1), field(u"Day", 7, 2), field(u"text", 6, 3), field(u"Mass", 14, 4)};
    plat::Variant list = objectOf({{u"Count", [](Arguments) { return std::int32_t {5}; }},
        {u"Item", [&fields](Arguments passed) { return fields[*passed.values[0].getIf<std::int32_t>()]; }}});
    // The moving methods change current through the comma operator and return an empty variant.
    plat::Variant cursor = objectOf(
        {{u"Fields", [&](Arguments) { return list; }}, {u"EOF", [&](Arguments) { return current == rows.size(); }},
            {u"MoveNext", [&](Arguments) { return ++current, plat::Variant(); }},
            {u"MoveFirst", [&](Arguments) { return current = 0, plat::Variant(); }}});
    // A command has no rows itself; the driver must run Execute to get the cursor.
    plat::Variant command = objectOf({{u"Execute", [&](Arguments) { return cursor; }}});

    // The first pass leaves the cursor at its end, so the second one again depends on MoveFirst.
    for (const plat::Variant& object : {cursor, command}) {
        QELogon logon;
        logon.dataObject = object.getIf<plat::Ref<plat::IDispatch>>()->get();
        auto database = QEGetDataObjectDriver()->open(logon);
        ASSERT_TRUE(database.succeeded());
        // The rows are offered as a table named Data that SQL can filter and sort. "no number"
        // doesn't fit its currency column and becomes null, 45296.5 is noon of 2024-01-05, and
        // 12300 ten-thousandths are 1.23.
        EXPECT_EQ(read(**database, "SELECT * FROM \"Data\" WHERE \"Id\" <> 3 ORDER BY \"Id\" DESC"),
            "2|null|null|null|0.1, 1|one|2024-01-05 12:00:00|1.23|1e+30");
        auto columns = (*database)->getColumns({.name = u"Data"}).take();
        ASSERT_EQ(columns.size(), 5u);
        EXPECT_EQ(columns[0].type, QEType::int32);
        EXPECT_EQ(columns[1].length, QELongestText) << "whatever size the object tells";
        EXPECT_EQ(columns[3].name, u"text_1");
        EXPECT_EQ(columns[3].type, QEType::currency);
    }
}

TEST(DataObjectDriver, roundsNoNumberToTheTypeOfItsColumn)
{
    using Arguments = const plat::DispatchArguments&;
    // A value that fits the column's type exactly is converted, a text that is no number becomes
    // null, but a fraction in an integer column refuses the whole source. Currency 75000 is 7.5 as
    // well.
    struct {
        std::int32_t type;
        plat::Variant value;
        const char* read; // null: refused
    } const cases[] = {
        {plat::vt::i4, 7.0, "7"},
        {plat::vt::i4, u"7", "7"},
        {plat::vt::i4, u"seven", "null"},
        {plat::vt::i4, 7.5, nullptr},
        {plat::vt::i4, plat::Currency {75000}, nullptr},
        {plat::vt::empty, 7.5, "7.5"}, // no type, so a text
        {plat::vt::empty, {}, "null"},
    };
    for (const auto& [type, value, expected] : cases) {
        bool isAtEnd = false;
        const plat::Variant field = objectOf(
            {{u"Name", [](Arguments) { return u"hours"; }}, {u"Type", [given = type](Arguments) { return given; }},
                {u"Value", [given = value](Arguments) { return given; }}});
        const plat::Variant list = objectOf(
            {{u"Count", [](Arguments) { return std::int32_t {1}; }}, {u"Item", [&field](Arguments) { return field; }}});
        // A single row that can be read once: MoveNext ends it. There is no MoveFirst here, and
        // the driver has to manage without it.
        const plat::Variant cursor =
            objectOf({{u"Fields", [&](Arguments) { return list; }}, {u"EOF", [&](Arguments) { return isAtEnd; }},
                {u"MoveNext", [&](Arguments) { return isAtEnd = true, plat::Variant(); }}});
        QELogon logon;
        logon.dataObject = cursor.getIf<plat::Ref<plat::IDispatch>>()->get();
        auto database = QEGetDataObjectDriver()->open(logon);
        // The failure shows on opening, before any query.
        ASSERT_EQ(database.succeeded(), expected != nullptr);
        if (expected) {
            EXPECT_EQ(read(**database, "SELECT * FROM \"Data\""), expected);
        }
    }
}

TEST(Decimal, isReadExactly)
{
    // The largest Decimal is 2^96 - 1, the first text; one more is refused, as is 1e29. At most 28
    // decimals are kept: the 29th, a 5, raises the 8 before it to 9. Blanks around the number
    // don't matter, zeros at its end are kept, and a decimal comma isn't understood.
    struct {
        const char* text;
        const char* result; // null: none
    } const cases[] = {
        {"79228162514264337593543950335", "79228162514264337593543950335"},
        {"79228162514264337593543950336", nullptr},
        {"-0.0000000000000000000000000001", "-0.0000000000000000000000000001"},
        {"0.12345678901234567890123456785", "0.1234567890123456789012345679"},
        {"1.5e3", "1500"},
        {"25e-4", "0.0025"},
        {"1e29", nullptr},
        {" 12.50 ", "12.50"},
        {"12,5", nullptr},
        {"", nullptr},
        {"-", nullptr},
    };
    for (const auto& [text, result] : cases) {
        auto decimal = QEReadDecimal(text);
        EXPECT_EQ(decimal ? QEWriteDecimal(*decimal) : "none", result ? result : "none") << text;
    }
    // The double nearest to this sum isn't 0.3, and the digits must show that.
    EXPECT_EQ(QEWriteDecimal(*QEDecimalOf(0.1 + 0.2)), "0.30000000000000004");
    EXPECT_FALSE(QEDecimalOf(std::numeric_limits<double>::quiet_NaN()));
}

// Rows from databases into fixed record buffers, as reports read them, beside the plainest loop over the same interface
// of the database that fills the same record. Times in one run are to be compared, not those of different runs.
#include "../PeakMemory.h"
#include "components/query/DatabaseServer.h"
#include "ktlib/calendar/KTCalendar.h"
#include "query/QEConnectionInfo.h"
#include "query/QEQuery.h"
#include "query/QERoot.h"

#include <benchmark/benchmark.h>
#include <cstring>
#include <sql.h>
#include <sqlext.h>
#include <sqlite3.h>
#include <sqlucode.h>

static constexpr std::int64_t rowCount = 1'000'000;
// PlainODBC fetches this many at once, and the firstBlock benchmarks ask for just as many.
static constexpr std::size_t blockSize = 200; // rows

// The index of a column in the array below is also its number in the name c0, c1 and so on, its
// place in Record and its bit in Record::nulls.
struct Column {
    const char* declaration; // understood by both databases
    const char* value; // for row number n, as SQLite has it
    const char* onServer; // the same for PostgreSQL; null: it is the same
    QEType type;
    // A string takes two bytes per UTF-16 unit and two for the terminator: VARCHAR(40) needs 40 *
    // 2 + 2 = 82.
    std::uint32_t size; // of its place in the record
};

// Columns 0 and 11 are used by number in smallQuery and in the find methods, so moving them means
// changing those too. Column 0 must stay unique for the index big_key. The cast to bigint is
// needed on the server, since n * 10000 reaches 10^10, more than a 32-bit integer holds.
static constexpr Column columns[] = {
    {"INT4", "n", nullptr, QEType::int32, 4},
    {"INT4", "n % 1000", nullptr, QEType::int32, 4},
    {"SMALLINT", "n % 100", nullptr, QEType::int16, 2},
    {"BIGINT", "n * 10000", "n::bigint * 10000", QEType::number, 8},
    {"BOOLEAN", "n % 2", "n % 2 = 1", QEType::boolean, 2},
    {"DECIMAL(12,2)", "n / 100.0", nullptr, QEType::currency, 8},
    {"DECIMAL(12,2)", "(n % 5000) / 100.0", nullptr, QEType::number, 8},
    {"DOUBLE PRECISION", "n * 0.125", nullptr, QEType::number, 8},
    {"DOUBLE PRECISION", "n * 0.3", nullptr, QEType::number, 8},
    {"DATE", "date('2020-01-01', '+' || n % 1000 || ' days')", "date '2020-01-01' + n % 1000", QEType::date, 4},
    {"TIMESTAMP", "datetime('2020-01-01', '+' || n || ' seconds')", "timestamp '2020-01-01' + n * interval '1 second'",
        QEType::dateTime, 8},
    {"VARCHAR(40)", "'Customer number ' || n", nullptr, QEType::string, 82},
    {"VARCHAR(30)", "'City ' || n % 500", nullptr, QEType::string, 62},
    {"VARCHAR(8)", "'EUR'", nullptr, QEType::string, 18},
    {"VARCHAR(100)", "'A note of the usual length about order ' || n", nullptr, QEType::string, 202},
    {"VARCHAR(20)", "CASE WHEN n % 3 = 0 THEN 'third' END", nullptr, QEType::string, 42},
    {"VARCHAR(20)", "'+49 30 ' || n", nullptr, QEType::string, 42},
    {"INT4", "CASE WHEN n % 4 = 0 THEN n END", nullptr, QEType::int32, 4},
    {"DATE", "CASE WHEN n % 5 <> 0 THEN '2024-02-29' END", "CASE WHEN n % 5 <> 0 THEN date '2024-02-29' END",
        QEType::date, 4},
    {"VARCHAR(12)", "'last'", nullptr, QEType::string, 26},
};
static constexpr int columnCount = static_cast<int>(std::size(columns));
// As c0 is unique, this finds at most one row. Its second result column belongs to place 11 of the
// record, not 1.
static constexpr const char* smallQuery = "SELECT c0, c11 FROM big WHERE c0 = ?";

static std::string nameOf(int column) { return "c" + std::to_string(column); }

// Returns three statements in one string, so it must go to a call that accepts several, as
// sqlite3_exec does.
static std::string writeTable(bool isServer)
{
    std::string names;
    std::string values;
    for (int i = 0; i < columnCount; ++i) {
        const Column& column = columns[i];
        names += (i ? ", " : "") + nameOf(i) + " " + column.declaration;
        values += std::string(i ? ", " : "") + (isServer && column.onServer ? column.onServer : column.value);
    }
    // Both sources give n from 1 to rowCount, not from 0, and findThousand picks its keys to suit.
    // In SQLite it is the LIMIT that stops the recursion.
    std::string numbers = isServer ? "generate_series(1, " + std::to_string(rowCount) + ") n"
                                   : "(WITH RECURSIVE s(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM s LIMIT "
            + std::to_string(rowCount) + ") SELECT n FROM s)";
    // The index comes after the rows, so it is built once over the full table instead of being
    // updated with each insert.
    return "CREATE TABLE big (" + names + "); INSERT INTO big SELECT " + values + " FROM " + numbers
        + "; CREATE UNIQUE INDEX big_key ON big (c0);";
}

// The order is that of the array, so result column i can be read by the rules of columns[i].
static std::string columnList()
{
    std::string list;
    for (int i = 0; i < columnCount; ++i)
        list += (i ? ", " : "") + nameOf(i);
    return list;
}

// What a report keeps of a row.
struct Record {
    std::vector<std::byte> image;
    std::vector<std::size_t> offsets;
    // Bit i is set when column i is null, which leaves room for 32 columns. The place of a null
    // column keeps the bytes of an earlier row, so the bit has to be looked at first.
    std::uint32_t nulls = 0;

    Record()
    {
        std::size_t size = 0;
        for (const Column& column : columns) {
            offsets.push_back(size);
            // Each place is rounded up to a multiple of 8, so that every offset suits an 8-byte
            // value: 82 becomes 89 / 8 * 8 = 88, and 2 becomes 8.
            size += (column.size + 7u) / 8 * 8;
        }
        image.resize(size);
    }
    // The image is sized in the constructor and never again, so these addresses stay valid. Engine
    // relies on that when it puts them into its bindings.
    void* at(int column) { return image.data() + offsets[static_cast<std::size_t>(column)]; }
    template <typename T>
    void put(int column, T value)
    {
        // The number of bytes follows from T, so the caller has to pass the type that the column's
        // size stands for, such as a 16-bit integer for 2 bytes.
        std::memcpy(at(column), &value, sizeof value);
    }
};

// A failure ends the whole program, because times taken after it would mean nothing. The error
// description is taken only in that case.
static void check(bool isRight, const char* what)
{
    if (isRight)
        return;
    std::fprintf(stderr, "%s: %s\n", what, KTString(plat::takeErrorDescription().view()).toUtf8().c_str());
    std::exit(1);
}

// --- The plain loops

// A data file with the table, removed at exit.
class DataFile {
public:
    static const std::string& getPath()
    {
        // The first call writes the table, and later ones just return the path. As a static
        // object, the file is removed when the program exits, after the locals of main are gone.
        static const DataFile file;
        return file.m_path;
    }

private:
    DataFile()
    {
        sqlite3* database = nullptr;
        sqlite3_open(m_path.c_str(), &database);
        // sqlite3_exec runs all the statements of the string in turn and stops at the first that
        // fails.
        check(sqlite3_exec(database, writeTable(false).c_str(), nullptr, nullptr, nullptr) == SQLITE_OK, "data file");
        sqlite3_close(database);
    }
    ~DataFile() { std::remove(m_path.c_str()); }

    // The process number keeps two runs at the same time from sharing a file.
    std::string m_path = "/tmp/QueryBench-" + std::to_string(getpid()) + ".db";
};

// Expects text such as 2020-01-31, with the year at 0, the month at 5 and the day at 8. The form
// is not checked, and text must not be null, so callers deal with null values first.
static KTDate readDate(const unsigned char* text)
{
    auto digits = [text](int first, int count) {
        int number = 0;
        for (int i = first; i < first + count; ++i)
            number = number * 10 + (text[i] - '0');
        return number;
    };
    return YearMonthDayToDate(digits(0, 4), digits(5, 2), digits(8, 2));
}

// Reads the time that follows a date and one separator, and returns seconds since midnight:
// 2020-01-01 01:02:03 gives 3600 + 120 + 3 = 3723.
static KTTime readTime(const unsigned char* text)
{
    return ((text[11] - '0') * 10 + text[12] - '0') * 3600 + ((text[14] - '0') * 10 + text[15] - '0') * 60
        + (text[17] - '0') * 10 + text[18] - '0';
}

static void copyRow(sqlite3_stmt* row, int count, Record& record)
{
    record.nulls = 0;
    for (int i = 0; i < count; ++i) {
        // The type has to be asked for before the value, since SQLite leaves it undefined once a
        // value has been converted.
        if (sqlite3_column_type(row, i) == SQLITE_NULL) {
            record.nulls |= 1u << i;
            continue;
        }
        switch (columns[i].type) {
        case QEType::int32:
            record.put(i, sqlite3_column_int(row, i));
            break;
        case QEType::int16:
        case QEType::boolean:
            record.put(i, static_cast<std::int16_t>(sqlite3_column_int(row, i)));
            break;
        case QEType::date:
            // SQLite has no type for dates; the table holds the text that date() returned.
            record.put(i, readDate(sqlite3_column_text(row, i)));
            break;
        case QEType::dateTime: {
            const unsigned char* text = sqlite3_column_text(row, i);
            record.put(i, std::pair(readDate(text), readTime(text)));
            break;
        }
        case QEType::string: {
            // This call must come before sqlite3_column_bytes16, as it brings the value into
            // UTF-16. The size leaves out the terminator, hence the 2 more: 'last' takes 4 * 2 + 2
            // = 10 bytes. The limit keeps a long text out of the next column's place.
            const void* text = sqlite3_column_text16(row, i);
            auto size =
                std::min<std::size_t>(static_cast<std::size_t>(sqlite3_column_bytes16(row, i)) + 2, columns[i].size);
            std::memcpy(record.at(i), text, size);
            break;
        }
        default:
            // Numbers and currency are both kept as a double of hundredths, so 12.34 is stored as
            // 1234.
            record.put(i, sqlite3_column_double(row, i) * 100);
        }
    }
}

class PlainSQLite {
public:
    PlainSQLite() { sqlite3_open_v2(DataFile::getPath().c_str(), &m_database, SQLITE_OPEN_READONLY, nullptr); }
    ~PlainSQLite()
    {
        // SQLite does not close a connection that still has statements, so this one goes first. It
        // is null if find was never called, which sqlite3_finalize accepts.
        sqlite3_finalize(m_small);
        sqlite3_close(m_database);
    }

    // Prepares its statement anew in each call, so that is part of the time. Returns the number of
    // rows read, which is less than most if the table ends earlier.
    std::int64_t read(std::int64_t most)
    {
        sqlite3_stmt* statement = nullptr;
        std::string sql = "SELECT " + columnList() + " FROM big";
        sqlite3_prepare_v2(m_database, sql.c_str(), -1, &statement, nullptr);
        std::int64_t rows = 0;
        // The limit is tested before the step, so no row beyond it is fetched.
        for (; rows < most && sqlite3_step(statement) == SQLITE_ROW; ++rows)
            copyRow(statement, columnCount, m_record);
        sqlite3_finalize(statement);
        return rows;
    }

    void find(int number)
    {
        // The statement is prepared in the first call and kept, so later calls only bind and step.
        if (!m_small)
            sqlite3_prepare_v2(m_database, smallQuery, -1, &m_small, nullptr);
        sqlite3_bind_int(m_small, 1, number);
        while (sqlite3_step(m_small) == SQLITE_ROW) {
            m_record.put(0, sqlite3_column_int(m_small, 0));
            // The text of c11 fits without a limit: the longest, 'Customer number 1000000', has 23
            // characters and takes 48 of 82 bytes.
            std::memcpy(m_record.at(11), sqlite3_column_text16(m_small, 1),
                static_cast<std::size_t>(sqlite3_column_bytes16(m_small, 1)) + 2);
        }
        // Without the reset, SQLite would refuse to bind the next number.
        sqlite3_reset(m_small);
    }

private:
    sqlite3* m_database = nullptr;
    sqlite3_stmt* m_small = nullptr;
    Record m_record;
};

// Fetches blocks of rows into one array per column and then copies them row by row into the
// record. A single statement handle serves execute, read and find, so read and find must each
// leave it closed, and read also tells find to prepare again.
class PlainODBC {
public:
    explicit PlainODBC(const std::string& options = "")
    {
        SQLAllocHandle(SQL_HANDLE_ENV, nullptr, &m_environment);
        // The version has to be set before a connection can be allocated from the environment.
        SQLSetEnvAttr(m_environment, SQL_ATTR_ODBC_VERSION, reinterpret_cast<SQLPOINTER>(SQL_OV_ODBC3), 0);
        SQLAllocHandle(SQL_HANDLE_DBC, m_environment, &m_connection);
        std::string text = DatabaseServer::postgreSql().getConnectionText() + ";BoolsAsChar=0;" + options;
        SQLRETURN result = SQLDriverConnect(m_connection, nullptr, reinterpret_cast<SQLCHAR*>(text.data()), SQL_NTS,
            nullptr, 0, nullptr, SQL_DRIVER_NOPROMPT);
        check(SQL_SUCCEEDED(result), "server");
        SQLAllocHandle(SQL_HANDLE_STMT, m_connection, &m_statement);
        for (int i = 0; i < columnCount; ++i) {
            Block& block = m_blocks[i];
            // The column's size in the record is right for numbers and texts. Dates and times
            // arrive as ODBC structures, which are larger than their places, so they get a width
            // of their own below.
            block.width = columns[i].size;
            switch (columns[i].type) {
            case QEType::int32:
                block.type = SQL_C_SLONG;
                break;
            case QEType::int16:
            case QEType::boolean:
                block.type = SQL_C_SSHORT;
                break;
            case QEType::date:
                block.type = SQL_C_TYPE_DATE;
                block.width = sizeof(SQL_DATE_STRUCT);
                break;
            case QEType::dateTime:
                block.type = SQL_C_TYPE_TIMESTAMP;
                block.width = sizeof(SQL_TIMESTAMP_STRUCT);
                break;
            case QEType::string:
                block.type = SQL_C_WCHAR;
                break;
            default:
                block.type = SQL_C_DOUBLE;
            }
            // The arrays get their full size once, here, so the addresses given to SQLBindCol stay
            // valid. The value of row r starts at r * width.
            block.values.resize(block.width * blockSize);
            block.lengths.resize(blockSize);
        }
    }
    ~PlainODBC()
    {
        SQLFreeHandle(SQL_HANDLE_STMT, m_statement);
        // The order is fixed by ODBC: a connection must be ended before its handle is freed, and
        // the environment goes last.
        SQLDisconnect(m_connection);
        SQLFreeHandle(SQL_HANDLE_DBC, m_connection);
        SQLFreeHandle(SQL_HANDLE_ENV, m_environment);
    }

    // Leaves a cursor open if the statement returns rows; read closes it after its last fetch.
    void execute(const std::string& sql)
    {
        auto* text = reinterpret_cast<SQLCHAR*>(const_cast<char*>(sql.c_str()));
        check(SQL_SUCCEEDED(SQLExecDirect(m_statement, text, SQL_NTS)), sql.c_str());
    }

    // Counts whole blocks, so the result can exceed most: a limit of 250 gives 400 rows if the
    // table has them.
    std::int64_t read(std::int64_t most)
    {
        SQLULEN got = 0;
        SQLSetStmtAttr(m_statement, SQL_ATTR_ROW_ARRAY_SIZE, reinterpret_cast<SQLPOINTER>(blockSize), 0);
        // The driver writes the number of rows of each fetch into this local variable, so the
        // pointer has to be withdrawn before the method returns.
        SQLSetStmtAttr(m_statement, SQL_ATTR_ROWS_FETCHED_PTR, &got, 0);
        execute("SELECT " + columnList() + " FROM big");
        for (int i = 0; i < columnCount; ++i)
            bind(i, static_cast<SQLUSMALLINT>(i + 1));
        std::int64_t rows = 0;
        while (rows < most && SQL_SUCCEEDED(SQLFetch(m_statement))) {
            // The last block may hold fewer rows than the arrays; what lies beyond got is left
            // from an earlier fetch.
            for (std::size_t row = 0; row < got; ++row)
                copyRow(row);
            rows += static_cast<std::int64_t>(got);
        }
        SQLFreeStmt(m_statement, SQL_CLOSE);
        // Without this, a later fetch in find would still fill all the columns bound here.
        SQLFreeStmt(m_statement, SQL_UNBIND);
        // Back to single rows, since find looks only at the first element of each array.
        SQLSetStmtAttr(m_statement, SQL_ATTR_ROW_ARRAY_SIZE, reinterpret_cast<SQLPOINTER>(1), 0);
        SQLSetStmtAttr(m_statement, SQL_ATTR_ROWS_FETCHED_PTR, nullptr, 0);
        // SQLExecDirect has replaced the statement that find prepared, and its columns are
        // unbound.
        m_isPrepared = false;
        return rows;
    }

    void find(int number)
    {
        if (!m_isPrepared) {
            SQLPrepare(m_statement, reinterpret_cast<SQLCHAR*>(const_cast<char*>(smallQuery)), SQL_NTS);
            // The driver keeps the address and reads the number at each SQLExecute. That is why it
            // is a member, set just before the call.
            SQLBindParameter(m_statement, 1, SQL_PARAM_INPUT, SQL_C_SLONG, SQL_INTEGER, 0, 0, &m_number, 0, nullptr);
            // Result columns count from 1. The second one goes to the block of column 11, whose
            // type and width it has.
            bind(0, 1);
            bind(11, 2);
            m_isPrepared = true;
        }
        m_number = number;
        check(SQL_SUCCEEDED(SQLExecute(m_statement)), smallQuery);
        while (SQL_SUCCEEDED(SQLFetch(m_statement))) {
            std::memcpy(m_record.at(0), m_blocks[0].values.data(), 4);
            std::memcpy(
                m_record.at(11), m_blocks[11].values.data(), static_cast<std::size_t>(m_blocks[11].lengths[0]) + 2);
        }
        // Closes the cursor, without which the next SQLExecute would fail. The prepared statement
        // and its bindings remain.
        SQLFreeStmt(m_statement, SQL_CLOSE);
    }

private:
    struct Block {
        SQLSMALLINT type = SQL_C_WCHAR;
        std::size_t width = 0;
        std::vector<std::byte> values;
        // For each row the length in bytes, without a terminator, or SQL_NULL_DATA.
        std::vector<SQLLEN> lengths;
    };

    void bind(int column, SQLUSMALLINT number)
    {
        Block& block = m_blocks[column];
        SQLBindCol(m_statement, number, block.type, block.values.data(), static_cast<SQLLEN>(block.width),
            block.lengths.data());
    }

    void copyRow(std::size_t row)
    {
        m_record.nulls = 0;
        for (int i = 0; i < columnCount; ++i) {
            const Block& block = m_blocks[i];
            const std::byte* value = block.values.data() + row * block.width;
            // This must be tested first: SQL_NULL_DATA is negative and no length to copy by, and
            // the value beside it is not set.
            if (block.lengths[row] == SQL_NULL_DATA) {
                m_record.nulls |= 1u << i;
            } else if (block.type == SQL_C_DOUBLE) {
                // Hundredths, as in the loop for SQLite, so that both fill the same record.
                m_record.put(i, *reinterpret_cast<const double*>(value) * 100);
            } else if (block.type == SQL_C_WCHAR) {
                std::memcpy(m_record.at(i), value, static_cast<std::size_t>(block.lengths[row]) + 2);
            } else if (block.type == SQL_C_TYPE_DATE) {
                const auto& date = *reinterpret_cast<const SQL_DATE_STRUCT*>(value);
                m_record.put(i, YearMonthDayToDate(date.year, date.month, date.day));
            } else if (block.type == SQL_C_TYPE_TIMESTAMP) {
                const auto& time = *reinterpret_cast<const SQL_TIMESTAMP_STRUCT*>(value);
                m_record.put(i,
                    std::pair(YearMonthDayToDate(time.year, time.month, time.day),
                        (time.hour * 60 + time.minute) * 60 + time.second));
            } else {
                // What is left are integers, whose width in the block equals their size in the
                // record, 4 or 2.
                std::memcpy(m_record.at(i), value, block.width);
            }
        }
    }

    SQLHANDLE m_environment = nullptr;
    SQLHANDLE m_connection = nullptr;
    SQLHANDLE m_statement = nullptr;
    std::array<Block, columnCount> m_blocks;
    SQLINTEGER m_number = 0;
    bool m_isPrepared = false;
    Record m_record;
};

// --- The engine

class Engine {
public:
    // The table must exist already, since it is looked up here. Bindings and result fields are
    // added in the same order, so number i of either is column i, and each binding points into
    // m_record.
    Engine(const char16_t* driver, const std::string& connectionText)
        : m_connection(m_root->makeConnectionInfo())
    {
        m_connection->setDriverName(driver);
        m_connection->setConnectionText(KTString::fromUtf8(connectionText));
        check(m_connection->logOn().succeeded(), "logon");
        auto table = m_connection->findTable(u"big");
        check(table.succeeded(), "table");
        m_table = table.take();
        for (int i = 0; i < columnCount; ++i) {
            KTString name = KTString::fromUtf8("big." + nameOf(i));
            m_bindings.push_back({m_record.at(i), columns[i].size, columns[i].type, name});
            m_all->addResultField(m_table->findField(KTString::fromUtf8(nameOf(i))));
        }
    }

    // The rows are not copied here: moveNext fills m_record through the bindings. The end is
    // tested before each move, and a failed move ends the program.
    std::int64_t read(std::int64_t most)
    {
        auto rowset = m_all->execute(m_bindings);
        check(rowset.succeeded(), "query");
        std::int64_t rows = 0;
        for (; rows < most && !(*rowset)->isAtEnd(); ++rows)
            check((*rowset)->moveNext().succeeded(), "row");
        return rows;
    }

    // Builds a new query for every number, as opposed to the plain loops, which prepare theirs
    // once. Its cost is therefore part of the time.
    void find(int number)
    {
        auto query = plat::makeObject<QEQuery>();
        QETableField* key = m_table->findField(u"c0");
        query->addResultField(key);
        query->addResultField(m_table->findField(u"c11"));
        query->setSelection(plat::makeObject<QESelection>(key, QEComparison::equal, std::int32_t {number}));
        // In the order of the two result fields above, and to the same places as in the plain
        // loops.
        const QEBinding bindings[] = {m_bindings[0], m_bindings[11]};
        auto rowset = query->execute(bindings);
        check(rowset.succeeded(), "query");
        while (!(*rowset)->isAtEnd())
            check((*rowset)->moveNext().succeeded(), "row");
    }

private:
    // Must stay ahead of m_connection, which the constructor makes from it; members are
    // initialised in the order in which they are declared.
    QERef<QERoot> m_root = plat::makeObject<QERoot>();
    QERef<QEConnectionInfo> m_connection;
    QERef<QETable> m_table;
    QERef<QEQuery> m_all = plat::makeObject<QEQuery>();
    Record m_record;
    std::vector<QEBinding> m_bindings;
};

// --- What is measured

template <std::int64_t rows, typename Reader>
static void readRows(benchmark::State& state, Reader& reader)
{
    // Done just before the loop, so that the peak reported is not one left by an earlier
    // benchmark.
    resetPeakMemory();
    for (auto _ : state)
        check(reader.read(rows) >= rows, "rows");
    state.counters["peakMiB"] = getPeakMebibytes();
}

template <typename Reader>
static void findThousand(benchmark::State& state, Reader& reader)
{
    for (auto _ : state) {
        // The numbers run from 1 to 1 + 999 * 997 = 996004, so all exist in the table and lie far
        // apart. The time reported is that of a thousand lookups.
        for (int i = 0; i < 1000; ++i)
            reader.find(1 + i * 997);
    }
}

template <typename Reader>
static void addAll(const std::string& name, Reader& reader)
{
    auto add = [&](const char* what, auto measure) {
        // This only registers the function, which keeps a reference to the reader. The reader must
        // therefore live until RunSpecifiedBenchmarks returns.
        benchmark::RegisterBenchmark(
            (what + name).c_str(), [measure, &reader](benchmark::State& state) { measure(state, reader); })
            ->Unit(benchmark::kMillisecond)
            ->UseRealTime();
    };
    add("allRows/", readRows<rowCount, Reader>);
    add("tenthOfRows/", readRows<rowCount / 10, Reader>);
    add("firstBlock/", readRows<blockSize, Reader>);
    add("smallQueries/", findThousand<Reader>);
}

// A full join on texts between two databases.
static void joinAcrossDatabases(benchmark::State& state)
{
    auto root = plat::makeObject<QERoot>();
    auto query = plat::makeObject<QEQuery>();
    std::string limit = std::to_string(state.range(0));
    auto addTable = [&](const char16_t* driver, const std::string& connectionText) {
        QERef<QEConnectionInfo> connection = root->makeConnectionInfo();
        connection->setDriverName(driver);
        connection->setConnectionText(KTString::fromUtf8(connectionText));
        // The texts are k1, k2 and so on. LIMIT without an order leaves it open which rows each
        // database picks, but a full outer join also returns those without a partner.
        QERef<QETable> table =
            connection->makeCommandTable(driver, KTString::fromUtf8("SELECT 'k' || c0 AS k FROM big LIMIT " + limit));
        // The field is looked up only after verify has succeeded.
        check(table->verify().succeeded(), "table");
        query->addResultField(table->findField(u"k"));
        return table->findField(u"k");
    };
    QETableField* from = addTable(u"sqlite", "Data File=" + DataFile::getPath());
    QETableField* to = addTable(u"odbc", DatabaseServer::postgreSql().getConnectionText());
    query->addLink(plat::makeObject<QETableLink>(from, to, QELinkOperator::equal, QEJoin::fullOuter));
    // Logging on and linking are done by now, so the loop times only the execution and the reading
    // of all rows, with no bindings to fill.
    for (auto _ : state) {
        auto rowset = query->execute();
        check(rowset.succeeded(), "query");
        while (!(*rowset)->isAtEnd())
            check((*rowset)->moveNext().succeeded(), "row");
    }
}
BENCHMARK(joinAcrossDatabases)->Arg(10'000)->Arg(100'000)->Unit(benchmark::kMillisecond);

int main(int argc, char** argv)
{
    benchmark::Initialize(&argc, argv);
    // The constructor asks for the path of the data file, which writes the table, so the engine
    // finds it complete.
    PlainSQLite plainSQLite;
    Engine engineSQLite(u"vxdb_sqlite.dll", "Data File=" + DataFile::getPath());
    addAll("sqlite/plain", plainSQLite);
    addAll("sqlite/engine", engineSQLite);

    PlainODBC plainODBC;
    PlainODBC cursorODBC("UseDeclareFetch=1;Fetch=1000"); // memory stays small, as the engine keeps it
    // The table must be written before the engine below looks for it. The other connections see it
    // too, as it is not a temporary one.
    plainODBC.execute(writeTable(true));
    // A call of its own, because PostgreSQL refuses VACUUM inside a transaction, and several
    // statements in one string run as one. It also gives the planner fresh statistics.
    plainODBC.execute("VACUUM ANALYZE big");
    Engine engineODBC(u"vxdb_odbc.dll", DatabaseServer::postgreSql().getConnectionText());
    addAll("odbc/plain", plainODBC);
    addAll("odbc/cursor", cursorODBC);
    addAll("odbc/engine", engineODBC);

    // Everything runs only now, including joinAcrossDatabases, which was registered before main
    // began but needs the server's table. All readers are still alive here.
    benchmark::RunSpecifiedBenchmarks();
}

/*
 * Runs queries through QERunConsole against real databases and compares the rows that come back
 * with an expected text. A test first makes its tables, in a DataFile or with runOn on a
 * DatabaseServer, then hands a connection text, a list of drivers and a list of questions to ask,
 * which runs the console and reads its answer with getRows. The Weak classes wrap the SQLite and
 * ODBC drivers and hide nearly the whole dialect, so that the same questions also test what the
 * engine does itself. Tables must exist before a question names them, so the order of runOn and
 * ask within a test matters.
 */
#include "components/query/DataFile.h"
#include "components/query/DatabaseServer.h"
#include "components/query/ServerSQL.h"
#include "query/base/QEProperty.h"
#include "query/console/QEConsole.h"
#include "query/drivers/QEDrivers.h"

// One table of questions, asked of two databases: each time with everything left to the database and with nothing.

static const char* const shopStatements[] = {
    "create table customers (id integer, name varchar(20), city varchar(20), since date, credit decimal(10, 2))",
    "insert into customers values (1, 'Ann', 'Berlin', '2020-01-05', 100.25), (2, 'bob', 'berlin  ', '2021-06-30', "
    "null),"
    " (3, 'Carl', 'Köln', null, 0.35), (4, 'Ann', null, '2020-01-05', -7.5), (5, 'Ärnst', 'Berlin ', '1899-12-31', 8)",
    "create table orders (id integer, customer integer, region integer, amount double precision, placed timestamp,"
    " paid boolean)",
    "insert into orders values (10, 1, 1, 12.5, '2024-02-29 10:00:00', true), (11, 1, 2, 7.25, '2024-03-01 23:59:59', "
    "false),"
    " (12, 2, 1, 12.5, null, null), (13, 9, 1, 1e15, '1899-12-30 00:00:01', true)",
    "create table places (customer integer, region integer, street varchar(20), area real)",
    "insert into places values (1, 1, 'Upper 100%', 0.1), (1, 2, 'Lower_Road', 0.35), (2, 2, 'Nowhere', null)",
};

// Empty rows mean that the question must succeed and yet find nothing.
struct Question {
    // These are views, not copies: a text made at run time, such as the path of a second file,
    // must outlive the question.
    std::vector<std::string_view> words; // of the console, behind the connection
    const char* rows;
};

// The expected rows fix the rules that must hold wherever the questions are asked. Spaces at the
// end of a text don't count, so "city = Berlin" finds customer 5 with 'Berlin ', while customer 2
// with 'berlin  ' needs --ignore-case. Order goes by other rules than equality: "name < Carl"
// finds bob and Ärnst too. In "*l?n" the question mark stands for exactly one character, so Köln
// doesn't match. Nulls come first when sorted upwards.
static const Question questions[] = {
    // Joins
    {{"customers", "orders", "--link", "customers.id = orders.customer", "--field", "name", "--field", "orders.id",
         "--sort", "orders.id"},
        "Ann 10|Ann 11|bob 12"},
    {{"customers", "orders", "--link", "left customers.id = orders.customer", "--field", "customers.id", "--field",
         "orders.id", "--sort", "customers.id", "--sort", "-orders.id"},
        "1 11|1 10|2 12|3 null|4 null|5 null"},
    {{"customers", "orders", "--link", "right customers.id = orders.customer", "--field", "name", "--field",
         "orders.id", "--sort", "orders.id"},
        "Ann 10|Ann 11|bob 12|null 13"},
    {{"customers", "orders", "--link", "full customers.id = orders.customer", "--field", "customers.id", "--field",
         "orders.id", "--sort", "orders.id", "--sort", "customers.id"},
        "3 null|4 null|5 null|1 10|1 11|2 12|null 13"},
    {{"orders", "places", "--link", "orders.customer = places.customer", "--link", "orders.region = places.region",
         "--field", "id", "--field", "street", "--sort", "id"},
        "10 Upper 100%|11 Lower_Road"},
    {{"customers", "orders", "--link", "customers.id > orders.customer", "--field", "customers.id", "--field",
         "orders.id", "--sort", "customers.id", "--sort", "orders.id", "--where", "customers.id <= 3"},
        "2 10|2 11|3 10|3 11|3 12"},

    {{"customers", "orders", "--link", "left customers.id = orders.customer", "--field", "customers.id", "--field",
         "orders.id", "--sort", "customers.id", "--where", "amount = 12.5"},
        "1 10|2 12"},
    {{"customers", "orders", "--link", "left customers.id = orders.customer", "--field", "customers.id", "--sort",
         "customers.id", "--where", "orders.id is null"},
        "3|4|5"},

    // Selection. Nulls obey no condition but their own.
    {{"customers", "--field", "id", "--sort", "id", "--where", "city = Berlin"}, "1|5"},
    {{"customers", "--field", "id", "--sort", "id", "--where", "city = Berlin", "--ignore-case"}, "1|2|5"},
    {{"customers", "--field", "id", "--sort", "id", "--where", "city <> Berlin"}, "2|3"},
    {{"customers", "--field", "id", "--sort", "id", "--where", "city <> berlin|KÖLN", "--ignore-case"}, ""},
    {{"customers", "--field", "id", "--sort", "id", "--where", "city = Köln|Berlin"}, "1|3|5"},
    {{"customers", "--field", "id", "--sort", "id", "--where", "name < Carl"}, "1|2|4|5"},
    {{"customers", "--field", "id", "--sort", "id", "--where", "name = B..C"}, "2"},
    {{"customers", "--field", "id", "--sort", "id", "--where", "city like *l?n"}, "1|2|5"},
    {{"customers", "--field", "id", "--sort", "id", "--where", "city not like B*"}, "2|3"},
    {{"customers", "--field", "id", "--sort", "id", "--where", "name starts ä", "--ignore-case"}, "5"},
    {{"customers", "--field", "id", "--sort", "id", "--where", "name not starts A"}, "2|3|5"},
    {{"places", "--field", "street", "--where", "street like *0%"}, "Upper 100%"},
    {{"places", "--field", "street", "--where", "street starts Lower_"}, "Lower_Road"},
    {{"places", "--field", "street", "--where", "area = 0.1"}, "Upper 100%"},
    {{"customers", "--field", "id", "--sort", "id", "--where", "city is null"}, "4"},
    {{"customers", "--field", "id", "--sort", "id", "--where", "credit is not null"}, "1|3|4|5"},
    {{"customers", "--field", "id", "--sort", "id", "--where", "credit = 0.35|100.25"}, "1|3"},
    {{"customers", "--field", "id", "--sort", "id", "--where", "credit < 8"}, "3|4"},
    {{"customers", "--field", "id", "--sort", "id", "--where", "credit = 0.35..8"}, "3|5"},
    {{"customers", "--field", "id", "--sort", "id", "--where", "credit <> 8"}, "1|3|4"},
    {{"customers", "--field", "id", "--where", "id = 1e30"}, ""},
    {{"customers", "--field", "id", "--where", "id > 1e30"}, ""},
    {{"customers", "--field", "id", "--sort", "id", "--where", "since = 2020-01-05"}, "1|4"},
    {{"customers", "--field", "id", "--sort", "id", "--where", "since <= 2020-01-05"}, "1|4|5"},
    {{"orders", "--field", "id", "--sort", "id", "--where", "amount >= 12.5"}, "10|12|13"},
    {{"orders", "--field", "id", "--sort", "id", "--where", "amount = 1000000000000000"}, "13"},
    {{"orders", "--field", "id", "--sort", "id", "--where", "placed = 2024-02-29 10:00:00"}, "10"},
    {{"orders", "--field", "id", "--sort", "id", "--where", "placed > 2024-02-29 10:00:00"}, "11"},
    {{"orders", "--field", "id", "--sort", "id", "--where", "paid = True"}, "10|13"},

    // Order, repeated rows, groups
    {{"customers", "--field", "name", "--sort", "name", "--sort", "-credit"}, "Ann|Ann|Ärnst|bob|Carl"},
    {{"customers", "--field", "city", "--sort", "-city", "--distinct"}, "Köln|Berlin|berlin|null"},
    {{"customers", "--field", "city", "--sort", "city", "--distinct", "--ignore-case"}, "null|Berlin|Köln"},
    {{"customers", "--field", "since", "--sort", "since", "--distinct"}, "null|1899-12-31|2020-01-05|2021-06-30"},
    {{"customers", "--field", "id", "--sort", "credit", "--limit", "3"}, "2|4|3"},
    {{"customers", "--field", "name", "--field", "sum(credit)", "--field", "count(city)", "--sort", "name"},
        "Ann 92.75 1|Ärnst 8 1|bob null 1|Carl 0.35 1"},
    {{"orders", "--field", "customer", "--field", "maximum(amount)", "--field", "average(region)", "--sort", "customer",
         "--where", "customer < 5"},
        "1 12.5 1.5|2 12.5 1"},

    // Commands, alone and among others
    {{"select id, name from customers where city = '{?City}' and id in {?Ids} order by id desc", "--value",
         "City=Berlin", "--value", "Ids=1|3"},
        "1 Ann"},
    {{"select customer, amount from orders where amount < 100", "customers", "--link",
         "Command.customer = customers.id", "--field", "name", "--field", "amount", "--sort", "amount", "--sort",
         "name"},
        "Ann 7.25|Ann 12.5|bob 12.5"},
};

// Without the statements, a space between values and "|" between rows.
static std::string getRows(std::string text)
{
    std::string rows;
    bool isFirst = true;
    // A line counts only once its line break is found, so text behind the last break is left out.
    // The loop's header moves start on, which lets the continue below skip a line without further
    // care.
    for (std::size_t start = 0, end = 0; (end = text.find('\n', start)) != std::string::npos; start = end + 1) {
        std::string line = text.substr(start, end - start);
        if (line.starts_with("--"))
            continue;
        // Spaces go before the tabs between the columns are turned into spaces. The other way
        // round, an empty last value would lose its separator and the row would look as if it had
        // fewer columns.
        while (line.ends_with(' '))
            line.pop_back();
        std::ranges::replace(line, '\t', ' ');
        // The first line that isn't a statement holds the names of the columns. An answer "id",
        // "1", "3", one to a line, thus gives "1|3".
        if (!isFirst)
            rows += (rows.empty() ? "" : "|") + line;
        isFirst = false; // the names of the columns
    }
    return rows;
}

// Puts the connection in front of the words of each question and runs them as one call of the
// console. A wrong answer doesn't end the loop, so one run shows all questions that fail.
static void ask(const std::string& connection, std::span<const QEDriver* const> drivers,
    std::span<const Question> asked = questions)
{
    for (const Question& question : asked) {
        // The words only point into connection and question, both of which live until the console
        // has answered.
        std::vector<std::string_view> words {connection};
        words.insert(words.end(), question.words.begin(), question.words.end());
        QEConsoleAnswer answer = QERunConsole(words, drivers);
        // Checked apart from the rows: an answer without any line break gives "" in getRows, which
        // is just what some questions expect, so a failure could otherwise pass for an empty
        // result.
        EXPECT_FALSE(answer.isFailure);
        EXPECT_EQ(getRows(answer.text), question.rows) << answer.text;
    }
}

// --- A database that can do hardly anything

namespace {

// Calls what it computes a text, like an ODBC driver of SQLite.
class WeakStatement final : public QEStatement {
public:
    // The columns are copied from m_statement and not from the parameter, which is empty after the
    // move.
    explicit WeakStatement(std::unique_ptr<QEStatement> statement)
        : m_statement(std::move(statement))
        , m_columns(m_statement->getColumns().begin(), m_statement->getColumns().end())
    {
        for (QEColumnInfo& column : m_columns) {
            // Columns of a known type stay as they are. One of unknown type keeps its name and
            // becomes a text of length 512, and its other properties fall back to their defaults.
            // The engine then has to make numbers of such texts itself.
            if (column.type == QEType::unknown)
                column = {.name = column.name, .type = QEType::string, .length = 512};
        }
    }

    std::span<const QEColumnInfo> getColumns() const override { return m_columns; }
    QECode execute(std::span<const QEBoundValue> values, std::span<const QEType> types) override
    {
        return m_statement->execute(values, types);
    }
    // The block is passed on untouched: only the description of the columns differs from what the
    // wrapped statement says, not the way it fills in the values.
    QECode fetch(QEBlock& block) override { return m_statement->fetch(block); }
    void close() override { m_statement->close(); }
    void cancel() override { m_statement->cancel(); }

private:
    // Must stay in front of m_columns, as members are initialized in the order of their
    // declaration and m_columns is read from this statement.
    std::unique_ptr<QEStatement> m_statement;
    std::vector<QEColumnInfo> m_columns;
};

// Passes on what the real database knows of its tables, columns, indexes and parameters, but shows
// a dialect of its own. As the engine learns from the dialect what it may leave to the database,
// it has to do most of the work here itself.
class WeakDatabase final : public QEDatabase {
public:
    explicit WeakDatabase(std::unique_ptr<QEDatabase> database)
        : m_database(std::move(database))
    {
        // The quotes are the one thing taken over, because names in the statements must still be
        // written the way the real database reads them. The rest of m_dialect keeps the defaults
        // of QEDialect.
        m_dialect.quotePrefix = m_database->getDialect().quotePrefix;
        m_dialect.quoteSuffix = m_database->getDialect().quoteSuffix;
    }

    const QEDialect& getDialect() const override { return m_dialect; }
    bool isAlive() override { return m_database->isAlive(); }
    QEResult<std::vector<QETableInfo>> getTables() override { return m_database->getTables(); }
    QEResult<std::vector<QEColumnInfo>> getColumns(const QETableInfo& table) override
    {
        return m_database->getColumns(table);
    }
    QEResult<std::vector<QEIndexInfo>> getIndexes(const QETableInfo& table) override
    {
        return m_database->getIndexes(table);
    }
    QEResult<std::vector<QEParameterInfo>> getParameters(const QETableInfo& table) override
    {
        return m_database->getParameters(table);
    }
    // Wraps each statement as well, so that columns of unknown type reach the engine as texts.
    QEResult<std::unique_ptr<QEStatement>> prepare(std::u16string_view sql) override
    {
        return std::make_unique<WeakStatement>(TRY(m_database->prepare(sql)));
    }

private:
    std::unique_ptr<QEDatabase> m_database;
    QEDialect m_dialect;
};

// Gives the same name, server type and logon properties as the driver it wraps, so that a
// connection text that suits the one suits the other. Only open differs, which puts a WeakDatabase
// around the real one.
class WeakDriver final : public QEDriver {
public:
    // The pointer is followed at once and must not be null.
    explicit WeakDriver(const QEDriver* driver)
        : m_driver(*driver)
    {
    }

    std::u16string_view getName() const override { return m_driver.getName(); }
    std::u16string_view getServerType() const override { return m_driver.getServerType(); }
    bool usesFiles() const override { return m_driver.usesFiles(); }
    void describeLogon(QEPropertyBag& properties) const override { m_driver.describeLogon(properties); }
    QEResult<std::unique_ptr<QEDatabase>> open(const QELogon& logon) const override
    {
        std::unique_ptr<QEDatabase> database = TRY(m_driver.open(logon));
        return std::unique_ptr<QEDatabase>(std::make_unique<WeakDatabase>(std::move(database)));
    }

private:
    // Not owned: the wrapped driver must live as long as this one.
    const QEDriver& m_driver;
};

} // namespace

static std::vector<const QEDriver*> getWeakDrivers()
{
    // Static, because the list returned holds bare pointers to them. Each call makes a new list,
    // but of the same two drivers.
    static const WeakDriver sqlite(QEGetSQLiteDriver());
    static const WeakDriver odbc(QEGetODBCDriver());
    return {&sqlite, &odbc};
}

// --- The databases

TEST(Query, answersFromADataFile)
{
    // DataFile takes one text, so the statements are joined and each is closed with a semicolon.
    std::string statements;
    for (const char* statement : shopStatements)
        statements += std::string(statement) + ";";
    DataFile file(statements.c_str());
    ask(file.getPath(), QEGetDrivers());
    // The same file can be asked again, since the questions only read.
    ask(file.getPath(), getWeakDrivers());
}

// SQLite keeps any value in any column.
TEST(Query, takesValuesForWhatTheirColumnDeclares)
{
    // In the column n, '' and 'n/a' are no integers, flag holds a -1 beside 0 and 1, and code
    // mixes numbers with a text.
    DataFile file("create table t (id integer, n integer, flag boolean, code string);"
                  "insert into t values (1, '', -1, 9), (2, 5, 0, 10), (3, 'n/a', 1, 'b')");
    // What can't be read as the declared type counts as null: rows 1 and 3 are found by "n is
    // null", "n <> 5" finds nothing, and --distinct leaves one null for both. Any flag but 0 is
    // True. The column code is sorted as text, so 10 comes before 9 and the ids come as 2, 1, 3.
    const Question asked[] = {
        {{"t", "--field", "id", "--sort", "id", "--where", "n > 1"}, "2"},
        {{"t", "--field", "id", "--sort", "id", "--where", "n <> 5"}, ""},
        {{"t", "--field", "id", "--sort", "id", "--where", "n is null"}, "1|3"},
        {{"t", "--field", "id", "--sort", "id", "--where", "flag = True"}, "1|3"},
        {{"t", "--field", "id", "--sort", "n", "--sort", "id"}, "1|3|2"},
        {{"t", "--field", "id", "--sort", "code"}, "2|1|3"},
        {{"t", "--field", "n", "--distinct", "--sort", "n"}, "null|5"},
        {{"t", "--field", "maximum(n)", "--field", "count(n)"}, "5 1"},
    };
    ask(file.getPath(), QEGetDrivers(), asked);
}

TEST(Query, findsNumbersAmongTheTextsOfAColumn)
{
    // In SQLite, code has no declared type and keeps '4711' as a text and 4711 as a number, which
    // are not equal to each other there. A column declared as "string" tends towards numbers
    // instead, so '4711' and '-4.5' are stored in it as numbers. The index on code offers a quick
    // way to search, which must not miss either kind.
    DataFile file("create table t (id integer, code, number string); create index codes on t(code);"
                  "insert into t values (1, '4711', '4711'), (2, 4711, 4711), (3, '47-A', '47-A'), (4, -4.5, '-4.5')");
    // A number has to be found by the text it reads as: "starts 47" finds the text '4711', the
    // number 4711 and '47-A', and "starts -4" finds the number -4.5.
    const Question asked[] = {
        {{"t", "--field", "id", "--sort", "id", "--where", "code = 4711"}, "1|2"},
        {{"t", "--field", "id", "--sort", "id", "--where", "code starts 47"}, "1|2|3"},
        {{"t", "--field", "id", "--sort", "id", "--where", "code starts -4", "--ignore-case"}, "4"},
        {{"t", "--field", "id", "--where", "number starts -4"}, "4"},
    };
    ask(file.getPath(), QEGetDrivers(), asked);
}

TEST(Query, findsTheGreatestNumberWhereTheDriverCallsItAText)
{
    // SQLite declares no type for a computed column, and WeakStatement calls a column of unknown
    // type a text. The greatest values must still come out as 7 and 3. Without a --sort, the
    // expected rows also count on the groups coming in the order of g.
    DataFile file("create table t (g integer, n integer); insert into t values (1, 5), (1, 7), (2, 3)");
    const Question asked[] = {{{"t", "--field", "g", "--field", "maximum(n)"}, "1 7|2 3"}};
    ask(file.getPath(), getWeakDrivers(), asked);
}

// Opens a connection of its own with the ODBC driver and runs the statements in order, stopping at
// the first that fails, as later ones often need the tables of earlier ones. An ASSERT leaves only
// this function: the test that called it is marked as failed but goes on.
static void runOn(const DatabaseServer& server, std::span<const char* const> statements)
{
    ASSERT_TRUE(server.isRunning());
    auto properties = plat::makeObject<QEPropertyBag>();
    // Reads the same connection text that ask gives to the console, so the tables land in the
    // database that is asked later.
    QEReadConnectionText(KTString::fromUtf8(server.getConnectionText()), *properties);
    auto database = QEGetODBCDriver()->open(QELogon::read(*properties));
    ASSERT_TRUE(database.succeeded());
    for (const char* statement : statements)
        ASSERT_TRUE(askServer(**database, statement).succeeded()) << statement;
}

// ß folds to "ss" and the single character ﬃ to "ffi", so the four characters of 'Oﬃce' must match
// the six of "OFFICE".
static const char* const streets[] = {"create table streets (id integer, name varchar(30))",
    "insert into streets values (1, 'Barbarossastraße 19'), (2, 'Oﬃce'), (3, 'Café'), (4, 'İnci Işık')"};

// Needs the tables of shopStatements as well as streets, so both must have been run on the server
// before. In the second half the value goes inside a quoted text that is part of a larger literal:
// with n=3, June 27 plus 3 days is June 30, the day of customer 2.
static const Question serverQuestions[] = {
    // Folding changes the length.
    {{"streets", "--field", "id", "--where", "name = BARBAROSSASTRASSE 19", "--ignore-case"}, "1"},
    {{"streets", "--field", "id", "--where", "name = OFFICE", "--ignore-case"}, "2"},
    {{"streets", "--field", "id", "--where", "name = inci IŞIK", "--ignore-case"}, "4"}, // Turkish has two letters i.

    // Parameters in texts that have a type
    {{"select id from customers where since = date '{?d}'", "--value", "d=2021-06-30"}, "2"},
    {{"select id from customers where since = {d '{?y}-06-30'}", "--value", "y=2021"}, "2"},
    {{"select id from orders where placed = timestamp '{?d} 10:00:00'", "--value", "d=2024-02-29"}, "10"},
    {{"select id from customers where name = N'{?n}'", "--value", "n=Carl"}, "3"},
    {{"select id from customers where since = date '2021-06-27' + interval '{?n}' day", "--value", "n=3"}, "2"},
};

TEST(Query, answersFromMariaDb)
{
    const DatabaseServer& server = DatabaseServer::mariaDb();
    // A copy of each statement, as the names of types are replaced in it. Both words occur only in
    // the statement that creates orders, once each, so replacing the first place found is enough.
    for (std::string statement : shopStatements) {
        if (std::size_t place = statement.find("timestamp"); place != statement.npos)
            statement.replace(place, 9, "datetime"); // Its timestamps begin in 1970.
        if (std::size_t place = statement.find("boolean"); place != statement.npos)
            statement.replace(place, 7, "bit"); // Its booleans are numbers.
        // The array holds a pointer into statement, which lives until runOn has returned.
        runOn(server, std::array {statement.c_str()});
    }
    ask(server.getConnectionText(), QEGetDrivers());
    ask(server.getConnectionText(), getWeakDrivers());

    // Comes before serverQuestions, whose first questions read this table.
    runOn(server, streets);
    ask(server.getConnectionText(), QEGetDrivers(), serverQuestions);
    // By the server's rules for comparing texts, 'a', 'A' and 'á' all equal 'a ', so rows 1 to 3
    // of a find row 6 of b. 'c', 'd' and the null find no partner and show only in the full join.
    runOn(server,
        std::array {"create table a (n integer, k varchar(9))", "create table b (n integer, k varchar(9))",
            "insert into a values (1, 'a'), (2, 'A'), (3, 'á'), (4, 'c'), (5, null)",
            "insert into b values (6, 'a '), (7, 'd')"});
    // The texts and comments here follow MariaDB's own syntax: double quotes can enclose a text, a
    // backslash escapes a quote, and # begins a comment. Two hyphens begin one only before a
    // space, so 5--'3' is 5 minus -3, which is 8. The parameter {?no} stands only in comments and
    // gets no value, so the question must succeed without one.
    const Question asked[] = {
        {{R"(select id from customers where name = "{?n}")", "--value", "n=Carl"}, "3"},
        {{R"(select 'it\'s' a, '\'{?n}\\' b # it's {?no})", "--value", "n=x"}, R"(it's 'x\)"},
        // The server has no full joins, but its rules hold for them too.
        {{"a", "b", "--link", "a.k = b.k", "--field", "a.n", "--field", "b.n", "--sort", "a.n"}, "1 6|2 6|3 6"},
        {{"a", "b", "--link", "full a.k = b.k", "--field", "a.n", "--field", "b.n", "--sort", "a.n"},
            "null 7|1 6|2 6|3 6|4 null|5 null"},
        {{"select 5--'{?n}' a, 1 b -- {?no}", "--value", "n=3"}, "8 1"},
    };
    ask(server.getConnectionText(), QEGetDrivers(), asked);
}

// Numbers that differ by one, at the end of what 64 bits can hold. The engine joins and sorts them itself, too.
TEST(Query, keepsTheGreatestWholeNumbersApart)
{
    const DatabaseServer& server = DatabaseServer::mariaDb();
    // The first two keys are 2^64 - 1 and 2^64 - 2, the next two 2^63 and 2^63 - 1. A double can't
    // tell such neighbours apart, and a signed 64-bit integer ends at the fourth. The table doors
    // lacks the second key, so a join that rounds would show an extra row with n = 2.
    runOn(server,
        std::array {"create table keys_ (id bigint unsigned, n integer)",
            "insert into keys_ values (18446744073709551615, 1), (18446744073709551614, 2), (9223372036854775808, 3),"
            " (9223372036854775807, 4), (7, 5)",
            "create table doors (k bigint unsigned, digits varchar(20), d decimal(20))",
            "insert into doors select id, id, id from keys_ where n <> 2"});
    // The limit 10000000000000000000 lies between 2^63 and 2^64, so comparing with it needs the
    // full unsigned range. The last two questions link the number to the same digits kept as a
    // text and as a decimal; key 7 is enough to show that the types meet.
    const Question asked[] = {
        {{"keys_", "doors", "--link", "keys_.id = doors.k", "--field", "n", "--field", "k", "--sort", "-k"},
            "1 18446744073709551615|3 9223372036854775808|4 9223372036854775807|5 7"},
        {{"keys_", "--field", "id", "--sort", "id", "--where", "id < 10000000000000000000"},
            "7|9223372036854775807|9223372036854775808"},
        {{"keys_", "--field", "n", "--sort", "n", "--where", "id > 10000000000000000000"}, "1|2"},
        {{"keys_", "--field", "maximum(id)", "--field", "minimum(id)", "--field", "count(id)"},
            "18446744073709551615 7 5"},
        {{"keys_", "doors", "--link", "keys_.id = doors.digits", "--field", "n", "--where", "n = 5"}, "5"},
        {{"keys_", "doors", "--link", "keys_.id = doors.d", "--field", "n", "--where", "n = 5"}, "5"},
    };
    ask(server.getConnectionText(), QEGetDrivers(), asked);
    ask(server.getConnectionText(), getWeakDrivers(), asked);
}

TEST(Query, answersFromPostgreSql)
{
    const DatabaseServer& server = DatabaseServer::postgreSql();
    // Makes a span of one from the address of the parameter, which lives until runOn has returned.
    // Each call opens a connection of its own.
    auto run = [&server](const char* statement) { runOn(server, {&statement, 1}); };
    // Unlike for MariaDB, the statements run as they stand.
    runOn(server, shopStatements);
    ask(server.getConnectionText(), QEGetDrivers());
    ask(server.getConnectionText(), getWeakDrivers());
    runOn(server, streets);
    ask(server.getConnectionText(), QEGetDrivers(), serverQuestions);

    // What reads as a text and is none: no function for texts takes it.
    run("create type mood as enum ('sad', 'glad')");
    // Needs the type mood from the statement before. That type lists 'sad' before 'glad', but the
    // sorted question below expects glad first, so the engine must order the values as texts.
    run("create table moods (id uuid, mood mood, more json)");
    run("insert into moods values ('a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11', 'glad', '{}'), (null, 'sad', null)");
    run("create table finds (id integer, made date)");
    // Years before Christ are expected to come back as null. Rows 1, 3 and 4 thus fall into one
    // group with a count of 3, while row 2, the same day without BC, keeps its date.
    run("insert into finds values (1, '0044-03-15 BC'), (2, '0044-03-15'), (3, null), (4, '0300-01-01 BC')");
    run("create table ferries (price money, paid boolean)"); // of which the server computes hardly anything itself
    // The row of nulls must not count: the average of 1.50 and 2.00 is 1.75, not a third of 3.5.
    run("insert into ferries values ('1.50', true), ('2.00', false), (null, null)");
    // Money is kept in cents here, so 1.499 rounded to 1.50 would wrongly be found by "price =
    // 1.499" and missed by "price > 1.499". The last two questions test quoting: a backslash
    // escapes only in an E'' text, a parameter is filled in between $of$ marks too, and quotes
    // inside nested comments open no text.
    const Question asked[] = {
        {{"ferries", "--field", "sum(price)", "--field", "average(price)", "--field", "maximum(paid)", "--field",
             "minimum(paid)"},
            "3.5 1.75 1 0"},
        {{"ferries", "--field", "price", "--sort", "price", "--where", "price > 1.499"}, "1.5|2"},
        {{"ferries", "--field", "price", "--where", "price = 1.499"}, ""},
        {{"finds", "--field", "id", "--field", "made", "--sort", "id"}, "1 null|2 0044-03-15|3 null|4 null"},
        {{"finds", "--field", "made", "--distinct", "--sort", "made"}, "null|0044-03-15"},
        {{"finds", "--field", "made", "--field", "count(id)", "--sort", "made"}, "null 3|0044-03-15 1"},
        {{"moods", "--field", "mood", "--where", "id = a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11"}, "glad"},
        {{"moods", "--field", "more", "--where", "mood <> sad"}, "{}"},
        {{"moods", "--field", "more", "--field", "mood", "--distinct", "--sort", "more"}, "null sad|{} glad"},
        {{"moods", "--field", "mood", "--field", "count(id)", "--sort", "mood"}, "glad 1|sad 0"},
        {{"select id from customers where since = date '2021-06-27' + interval '{?n} days'", "--value", "n=3"}, "2"},
        {{R"(select E'it\'s' a, '\' b, (array['{?n}'])[1] c)", "--value", "n=x"}, R"(it's \ x)"},
        {{"select $$it's$$ a, $of$'$$ {?n}'$of$ b, /* /* ' */ ' */ '{?n}' c", "--value", "n=x"}, "it's '$$ x' x"},
    };
    ask(server.getConnectionText(), QEGetDrivers(), asked);
}

TEST(Query, linksTextsByTheRulesOfTheirDatabaseWhateverElseIsRead)
{
    // Used for the data file and for the server, so that both can be asked the same. OSLO and Oslo
    // differ only in case, Bergen is the same in both tables.
    static const char* const statements[] = {"create table harbours (name varchar(9))",
        "create table ships (id integer, home varchar(9))", "insert into harbours values ('OSLO'), ('Bergen')",
        "insert into ships values (1, 'Oslo'), (2, 'Bergen')"};
    // The table towns exists only in the data file. Its column compares without regard to case,
    // whatever the question says.
    std::string text = "create table towns (name varchar(9) collate nocase); insert into towns values ('OSLO');";
    for (const char* statement : statements)
        text += std::string(statement) + ";";
    DataFile file(text.c_str());
    // A second file, so that a question can bring in a table from another database than the one
    // that holds harbours and ships.
    DataFile crews("create table crews (ship integer, captain varchar(9));"
                   "insert into crews values (1, 'Liv'), (2, 'Kari')");
    const DatabaseServer& server = DatabaseServer::postgreSql();
    runOn(server, statements);

    // The option --ignore-case must not reach the link: a join of OSLO with Oslo would add a row
    // to the expected one.
    const Question alone[] = {{{"harbours", "ships", "--link", "harbours.name = ships.home", "--field", "name",
                                   "--field", "home", "--ignore-case"},
        "Bergen Bergen"}};
    // Kept in a variable because the questions hold only views of it.
    const std::string path = crews.getPath();
    // With a table from elsewhere in the query, harbours and ships must still be linked by the
    // same rules as alone. Only ship 2 is left, whose captain is Kari.
    const Question withOthers[] = {
        {{"harbours", "ships", "--from", path, "crews", "--link", "harbours.name = ships.home", "--link",
             "ships.id = crews.ship", "--field", "name", "--field", "captain", "--ignore-case"},
            "Bergen Kari"},
    };
    for (const std::string& connection : {file.getPath(), server.getConnectionText()}) {
        ask(connection, QEGetDrivers(), alone);
        ask(connection, QEGetDrivers(), withOthers);
    }
    // Here the column's own rule makes OSLO equal to Oslo even without --ignore-case. Ship 1 leads
    // to Liv.
    const Question byTheColumn[] = {
        {{"towns", "ships", "--from", path, "crews", "--link", "towns.name = ships.home", "--link",
             "ships.id = crews.ship", "--field", "name", "--field", "captain"},
            "OSLO Liv"},
    };
    // Asked of the file alone, as the server has no table towns.
    ask(file.getPath(), QEGetDrivers(), byTheColumn);
}

TEST(Query, linksWordsForFlagsToTheFlagsOfAnotherDatabase)
{
    // Texts that may stand for a flag: 'True' and '1' mean yes, 'f' means no, 'x' means neither.
    const DataFile words("create table words (id integer, paid varchar(5));"
                         "insert into words values (1, 'True'), (2, 'f'), (3, '1'), (4, 'x'), (5, null)");
    const DataFile flags(
        "create table flags (paid boolean, name text); insert into flags values (1, 'yes'), (0, 'no')");
    const std::string path = flags.getPath();
    // The left join keeps words 4 and 5 without a partner. The right join drops them, and as both
    // flags have found a word, it adds no row with a null id.
    const Question asked[] = {
        {{"words", "--from", path, "flags", "--link", "left words.paid = flags.paid", "--field", "id", "--field",
             "name", "--sort", "id"},
            "1 yes|2 no|3 yes|4 null|5 null"},
        {{"words", "--from", path, "flags", "--link", "right words.paid = flags.paid", "--field", "id", "--field",
             "name", "--sort", "id"},
            "1 yes|2 no|3 yes"},
    };
    ask(words.getPath(), QEGetDrivers(), asked);
}

TEST(Query, leavesNoConditionOutThatNobodyElseApplies)
{
    const DataFile file("create table orders (id integer, amount decimal(10, 2)); insert into orders values (1, 12.5)");
    // A text that is no number, a pattern on a number, and a list in which only the upper end of
    // the range can't be read. In the last, the good parts must not be applied alone: the whole
    // condition is refused.
    for (const std::string_view condition : {"amount = many", "amount like 1*", "amount <> 1|2..x"}) {
        const QEConsoleAnswer answer =
            QERunConsole(std::array<std::string_view, 4> {file.getPath(), "orders", "--where", condition});
        // An answer with rows would be wrong here, even a plausible one, since it would hide that
        // the condition was never applied.
        EXPECT_TRUE(answer.isFailure) << answer.text;
        EXPECT_THAT(answer.text, testing::HasSubstr("orders.amount can't be compared")) << condition;
    }
}

TEST(Query, averagesWholeNumbersWithAllDigits)
{
    // The average is 1/3, which has no end in decimals and would be 0 if whole numbers were
    // divided as such.
    static const char* const statements[] = {
        "create table thirds (n integer)", "insert into thirds values (0), (0), (1)"};
    // Left to themselves, the two servers give different numbers of decimals, and MariaDB by
    // default just four more than the values have. The same digits are asked of both.
    for (const DatabaseServer* server : {&DatabaseServer::postgreSql(), &DatabaseServer::mariaDb()}) {
        runOn(*server, statements);
        const std::string connection = server->getConnectionText();
        const QEConsoleAnswer answer =
            QERunConsole(std::array<std::string_view, 4> {connection, "thirds", "--field", "average(n)"});
        // The line break in front makes sure that the value begins its line. Comparing only the
        // beginning leaves room for further digits, in which the servers may differ.
        EXPECT_THAT(answer.text, testing::HasSubstr("\n0.33333333333333"));
    }
}

/*
 * Builds a small shop of orders and customers in SQLite, PostgreSQL or MariaDB and connects
 * reports to it. The constructor fills the tables, and each later call of fill drops and rebuilds
 * them, with one column widened if it is named. The kind decides throughout whether m_file or the
 * connection text is used, and the prefix lets several shops share one server.
 */
#include "data/ServerShop.h"
#include "history/Design.h"

// Every kind but mariaDb gives PostgreSQL, so a caller must deal with sqlite first, as the
// constructor does.
static const DatabaseServer& getServer(ShopDatabase::Kind kind)
{
    return kind == ShopDatabase::Kind::mariaDb ? DatabaseServer::mariaDb() : DatabaseServer::postgreSql();
}

ShopDatabase::ShopDatabase(Kind kind, const std::string& prefix)
    : kind(kind)
    , m_prefix(prefix)
    , m_connection(kind == Kind::sqlite ? "" : getServer(kind).getConnectionText())
{
    fill();
}

void ShopDatabase::run(std::initializer_list<const char*> statements) const
{
    if (kind == Kind::sqlite)
        std::ranges::for_each(statements, [this](const char* statement) { m_file.run(statement); });
    else
        runOn(KTString::fromUtf8(m_connection), statements);
}

// Each column has its nulls, and values that databases store or compare in their own ways.
static std::string makeRow(int n, std::string_view widened)
{
    const char* const cities[] = {"Oslo", "oslo", "Rome", "Évry", "Bern"};
    char day[16];
    // The day stays within 1 to 28, so it exists in every month: 5 gives 1 + 65 % 12 = 6 and 1 +
    // 25 % 28 = 26, thus 2024-06-26.
    std::snprintf(day, sizeof day, "2024-%02d-%02d", 1 + n * 13 % 12, 1 + n * 5 % 28);
    auto text = [](const std::string& value) { return "'" + value + "'"; };
    // Each pair tells whether the column has a value, and which; false writes null. Order 4 has no
    // customer, as 4 % 9 is 4, and order 2 has customer 1 + 14 % 5 = 5, whom the customers table
    // lacks.
    const std::pair<bool, std::string> values[] = {
        {true, std::to_string(n)},
        {n % 9 != 4, std::to_string(1 + n * 7 % 5)},
        {n % 9 != 0, std::to_string(n * n * 37 % 2000 - 300) + ".5"},
        {true, std::to_string(n % 4 * 12345 + 9) + ".99"},
        {true, std::to_string(1646275244706508 + n * 7919LL)},
        {n % 10 != 3, std::to_string(n * 3) + (widened == "pieces" ? ".75" : "")},
        {n % 6 != 0, text(cities[n * 11 % 5] + std::string(widened == "city" ? " and its surroundings" : ""))},
        {n % 7 != 0, text(day + std::string(widened == "day" ? " 10:30:00" : ""))},
        {n % 8 != 0, n % 3 == 0 ? "true" : "false"},
        {true, text(day + std::string(" ") + std::to_string(10 + n % 14) + ":15:00")},
        {true, text("Note " + std::to_string(n) + std::string(" about a rather long matter").substr(0, n * 5 % 28))},
    };
    std::string row;
    for (const auto& [hasValue, value] : values)
        row += (row.empty() ? "(" : ", ") + (hasValue ? value : "null");
    return row + ")";
}

void ShopDatabase::fill(std::string_view widened) const
{
    std::string create = "create table " + m_prefix
        + "orders (id integer primary key, customer integer, amount numeric(10, 2), price real, code bigint,"
          " pieces "
        + (widened == "pieces" ? "numeric(10, 2)" : "integer") + ", city varchar(" + (widened == "city" ? "60" : "5")
        + "), day " + (widened == "day" ? "timestamp" : "date") + ", paid boolean, placed timestamp, note varchar(80))";
    if (kind == Kind::mariaDb) {
        // Puts MariaDB's types in place of the others throughout the statement. No new word
        // contains the one that it replaces, so searching on from the same place comes to an end.
        for (const auto& [from, to] : {std::pair("boolean", "bit"), {"timestamp", "datetime"}, {"real", "float"}}) {
            for (std::size_t place = 0; (place = create.find(from, place)) != create.npos;)
                create.replace(place, std::strlen(from), to);
        }
    }
    std::string rows;
    for (int n = 1; n <= 40; ++n)
        rows += (n > 1 ? ", " : "") + makeRow(n, widened);
    const std::string orders = m_prefix + "orders";
    const std::string customers = m_prefix + "customers";
    // The strings behind these pointers are temporaries that live until the whole call is over, so
    // run must not keep the pointers.
    run({("drop table if exists " + orders).c_str(), create.c_str(),
        ("insert into " + orders + " values " + rows).c_str(), ("drop table if exists " + customers).c_str(),
        ("create table " + customers + " (id integer primary key, name varchar(20), country varchar(2))").c_str(),
        ("insert into " + customers
            + " values (1, 'Ames', 'US'), (2, 'Bode', 'DE'), (3, 'Cruz', 'US'), (4, null, null)")
            .c_str()});
}

void ShopDatabase::addTables(const Late& report) const
{
    const Late database = report(u"Database");
    const Late tables = database(u"Tables");
    for (const std::string name : {"orders", "customers"}) {
        if (kind == Kind::sqlite)
            tables(u"Add", text(m_file.getPath()), text(m_prefix + name));
        else
            tables(u"Add", text(m_prefix + name), Variant(), text(m_connection), Variant(), u"vxdb_odbc.dll");
        // The table just added is the last one. It gets its name without the prefix, so that
        // formulas such as {orders.id} fit every shop.
        if (!m_prefix.empty())
            tables[tables(u"Count")].put(u"Name", text(name));
    }
    // Relies on orders having been added first. The outer join keeps orders whose customer is null
    // or unknown.
    database(u"Links")(u"Add", tables[1], tables[2], u"{orders.customer}", u"{customers.id}", vxJTLeftOuter,
        vxLTLookupParallel, false, 0);
}

// The statement follows the prefix directly, so it must begin with a table's name: with the prefix
// new_, "orders where id < 5" reads from new_orders.
void ShopDatabase::addCommand(const Late& report, const std::u16string& statement) const
{
    const std::string source =
        kind == Kind::sqlite ? "Data File=" + m_file.getPath() : "Provider=MSDASQL.1;" + m_connection;
    report(u"Database")(
        u"AddADOCommand", text(source), u"select * from " + KTString::fromUtf8(m_prefix).string() + statement);
}

void ShopDatabase::logOn(const Late& report) const
{
    const Late tables = report(u"Database")(u"Tables");
    for (int index = 1; kind != Kind::sqlite && index <= tables(u"Count").number(); ++index)
        tables[index](u"SetLogOnInfo", u"", u"", u"tester", u"secret");
}

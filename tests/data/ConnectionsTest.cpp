// Where a connection leads: its own text and the host's logon for it decide, whatever else is open.
#include "Commands.h"
#include "data/ServerShop.h"
#include "platform/files/ScratchFolder.h"

#include <fstream>
#include <iostream>
#include <regex>

// Marks a place by a table with a single row that holds its name, so that a report shows where it
// was led. Each place can be marked only once, as the table must not exist yet. The name goes into
// the statement as it is and must hold no quote.
static void addPlace(const std::string& connection, const std::string& name)
{
    runOn(KTString::fromUtf8(connection), {"create table place (name varchar(40))"});
    runOn(KTString::fromUtf8(connection), {("insert into place values ('" + name + "')").c_str()});
}

static std::string withDatabase(const DatabaseServer& server, const std::string& name)
{
    return server.getConnectionText() + ";PreQEDatabaseName=" + name;
}

namespace {

struct Text {
    std::string connection;
    std::string place; // that a report reads there
};

// Two servers of a kind with different data, and texts that differ in one part from the first one.
struct Servers {
    // Tests read from both servers through the texts in groups, so the servers are kept together
    // with them.
    DatabaseServer first;
    DatabaseServer second;
    std::vector<std::vector<Text>> groups;
};

} // namespace

// Cuts from the password to the end of the text, so options must be appended after this call, not
// before. A text without a password comes back whole, because substr accepts npos as a length.
static std::string withoutPassword(const std::string& connection)
{
    return connection.substr(0, connection.find(";Pwd="));
}

// Changes the first occurrence only. If the part is missing, the failure shows the text, and
// replace then throws, so no test goes on with an unchanged text.
static std::string replaced(std::string text, const std::string& part, const std::string& by)
{
    const std::size_t place = text.find(part);
    EXPECT_NE(place, text.npos) << text;
    return text.replace(place, part.size(), by);
}

static std::string portOf(const DatabaseServer& server) { return "Port=" + std::to_string(server.getPort()); }

static Servers preparePostgreSql(std::ostream& sources)
{
    Servers servers {DatabaseServer::makePostgreSql(), DatabaseServer::makePostgreSql(), {}};
    const std::string text = servers.first.getConnectionText();
    // The databases, schemas and role must exist before the addPlace calls below use them. The
    // clerk's password equals the one that addPlaceTable appends, so one password fits both users.
    for (const char* statement : {"create database other", "create database tester", "create schema elsewhere",
             "create role clerk login password 'secret'", "create schema clerk authorization clerk"})
        runOn(KTString::fromUtf8(text), {statement});
    addPlace(text, "first");
    addPlace(servers.second.getConnectionText(), "second");
    addPlace(withDatabase(servers.first, "other"), "first other");
    addPlace(withDatabase(servers.first, "tester"), "first tester");
    addPlace(text + ";ConnSettings=set search_path to elsewhere", "first elsewhere");
    // PostgreSQL's default search path starts with a schema named like the user, so the clerk's
    // table lands in schema clerk and hides the one in public.
    addPlace(replaced(text, "Uid=tester", "Uid=clerk"), "first clerk");
    // Must come after the tables are made, since such a grant covers only those that exist. It
    // lets the clerk read the public table too, so a wrong lookup would show as "first".
    runOn(KTString::fromUtf8(text), {"grant all on all tables in schema public to clerk"});

    const std::string plain = withoutPassword(text);
    sources << "[shop]\nDriver=PostgreSQL Unicode\nServername=127.0.0.1\nDatabase=postgres\n"
            << portOf(servers.first)
            << "\n[branch]\nDriver=PostgreSQL Unicode\nServername=127.0.0.1\nDatabase=postgres\n"
            << portOf(servers.second) << "\n";
    // In each group the first text is the one that checkAll pairs with the others. The second
    // group names data sources, whose port and default database come from the file written above.
    servers.groups = {{
                          {plain, "first"},
                          {replaced(plain, portOf(servers.first), portOf(servers.second)), "second"},
                          {replaced(plain, "Database=postgres", "Database=other"), "first other"},
                          {replaced(plain, ";Database=postgres", ""), "first tester"}, // the user's own
                          {plain + ";ConnSettings=set search_path to elsewhere", "first elsewhere"},
                          {replaced(plain, "Uid=tester", "Uid=clerk"), "first clerk"},
                      },
        {
            {"DSN=shop;Uid=tester", "first"},
            {"DSN=shop;Uid=tester;Database=other", "first other"},
            {"DSN=branch;Uid=tester", "second"},
        }};
    return servers;
}

// ODBC remembers a data source for some seconds, so that each kind of server has names of its own.
static Servers prepareMariaDb(std::ostream& sources)
{
    Servers servers {DatabaseServer::makeMariaDb(), DatabaseServer::makeMariaDb(), {}};
    const std::string text = servers.first.getConnectionText();
    runOn(KTString::fromUtf8(text), {"create database other"});
    addPlace(text, "first");
    addPlace(servers.second.getConnectionText(), "second");
    addPlace(withDatabase(servers.first, "other"), "first other");

    const std::string plain = withoutPassword(text);
    sources << "[stall]\nDriver=MariaDB Unicode\nServer=127.0.0.1\nDatabase=tests\n"
            << portOf(servers.first) << "\n[market]\nDriver=MariaDB Unicode\nServer=127.0.0.1\nDatabase=tests\n"
            << portOf(servers.second) << "\n";
    // The last text still says Database=tests but switches by a statement at connecting, so
    // comparing database names alone would take it for the first one.
    servers.groups = {{
                          {plain, "first"},
                          {replaced(plain, portOf(servers.first), portOf(servers.second)), "second"},
                          {replaced(plain, "Database=tests", "Database=other"), "first other"},
                          {plain + ";InitStmt=use other", "first other"},
                      },
        {
            {"DSN=stall;Uid=tester", "first"},
            {"DSN=stall;Uid=tester;Database=other", "first other"},
            {"DSN=market;Uid=tester", "second"},
        }};
    return servers;
}

// Drops the database part, so DSN=shop;Uid=tester;Database=other becomes DSN=shop;Uid=tester. The
// pattern knows lower-case names only, which all the texts here use.
static std::string withoutDatabase(const std::string& connection)
{
    return std::regex_replace(connection, std::regex(";Database=[a-z]+"), "");
}

static void addPlaceTable(DataBuilder& report, const Text& text)
{
    report.add(KTString::fromUtf8(text.connection + ";Pwd=secret"), {.location = u"place"});
    report.show({u"place.name"});
}

// Gives the table nothing but a password, so the place must follow from the file or from a logon
// the host has made.
static std::string readSaved(const KTString& path)
{
    DataReport<> report(path);
    EXPECT_EQ(report.database.logon.setTableLogOnInfo(0, {}, u"secret"), success);
    return report.rows();
}

// Runs the test below in a process of its own.
static std::string readInNewProcess(const KTString& path)
{
    // On Linux this link leads to the running program, so the same tests are started again. The
    // new process has none of the sessions opened here but inherits ODBCINI.
    const std::string program = std::filesystem::read_symlink("/proc/self/exe");
    const std::string said = outputOf("REPORT_FILE=" + path.toUtf8() + " " + program
        + " --gtest_filter=ConnectionsInAnotherProcess.readTheFileThatAnotherProcessNames");
    // The 7 is the length of the marker: from "reads: first" and a line end, "first" is left.
    // Without the marker the whole output is returned, so that the failed comparison shows what
    // went wrong.
    const std::size_t start = said.find("reads: ");
    return start == said.npos ? said : said.substr(start + 7, said.find('\n', start) - start - 7);
}

// Skipped in an ordinary run, where REPORT_FILE isn't set. Its name and the printed marker must
// match what readInNewProcess uses.
TEST(ConnectionsInAnotherProcess, readTheFileThatAnotherProcessNames)
{
    const char* path = std::getenv("REPORT_FILE");
    if (!path)
        GTEST_SKIP();
    std::cout << "reads: " << readSaved(KTString::fromUtf8(path)) << "\n";
}

static void checkPair(const Text& one, const Text& other, const KTString& path)
{
    SCOPED_TRACE(one.connection + "  and  " + other.connection);
    {
        // Both reports stay open together, and the first is read again after each newcomer, to see
        // that neither takes over the other's session. The scope closes them before the host logs
        // on below.
        DataReport<> open;
        addPlaceTable(open, one);
        EXPECT_EQ(open.rows(), one.place);
        DataReport<> beside;
        addPlaceTable(beside, other);
        EXPECT_EQ(beside.rows(), other.place) << "beside it";
        EXPECT_EQ(open.rows(), one.place) << "still";

        RDReportDocument& child = *open.ownDocument.createSubreport(u"Sub").take();
        open.report.addSubreport(open.report.reportFooter(), child);
        DataBuilder subreport(child);
        addPlaceTable(subreport, other);
        EXPECT_EQ(subreport.rows(), other.place) << "in a subreport";
        EXPECT_EQ(open.rows(), one.place) << "around a subreport";
        ASSERT_EQ(beside.ownDocument.saveAs(path), success);
        EXPECT_EQ(readSaved(path), other.place) << "saved, while another is open";
    }
    const DBServerLogon logon {
        .driverName = u"odbc", .password = u"secret", .connectionString = KTString::fromUtf8(one.connection)};
    ASSERT_EQ(logOnServer(logon), success);
    // What names a server without a database is left to the host's logon there.
    EXPECT_EQ(readSaved(path), withoutDatabase(one.connection) == other.connection ? one.place : other.place)
        << "after the host has logged on";
    ASSERT_EQ(logOffServer(logon), success);
}

// Also if a session may serve only its own user.
static void checkAll(const Servers& servers, bool matchesLogon = false)
{
    const ScratchFolder folder;
    setMatchLogOnInfo(matchesLogon);
    for (const std::vector<Text>& texts : servers.groups) {
        for (const Text& text : texts) {
            // One path serves all texts, and checkPair saves over it, so the new process must read
            // the file before the pairs are checked.
            const KTString path = KTString(folder.path) + u"/own.rpt";
            {
                DataReport<> report;
                addPlaceTable(report, text);
                ASSERT_EQ(report.ownDocument.saveAs(path), success);
            }
            EXPECT_EQ(readInNewProcess(path), text.place) << text.connection;
            if (&text != &texts.front()) {
                // Both orders are tried, because it may matter which text is opened first and
                // which one the host logs on with.
                checkPair(texts.front(), text, path);
                checkPair(text, texts.front(), path);
            }
        }
    }
    // Repeats everything once with matching switched on; that second call has matchesLogon set and
    // ends here.
    if (!matchesLogon)
        checkAll(servers, true);
}

namespace {

// The matching setting and ODBCINI hold for the whole process, so they are reset even after a
// failed test.
struct Connections : testing::Test {
    void TearDown() override
    {
        setMatchLogOnInfo(false);
        unsetenv("ODBCINI");
    }
};

} // namespace

TEST_F(Connections, leadWhereTheirOwnTextSays)
{
    const ScratchFolder folder;
    const std::string path = plat::toUtf8(folder.path) + "/odbc.ini";
    setenv("ODBCINI", path.c_str(), 1);
    {
        std::ofstream sources(path);
        const Servers postgreSql = preparePostgreSql(sources);
        // Closing writes out what is still buffered; the data sources must be in the file before a
        // report connects by their names.
        sources.close();
        checkAll(postgreSql);
    }
    // Opening the same path again empties it, so from here on only the MariaDB sources are listed.
    std::ofstream sources(path);
    const Servers mariaDb = prepareMariaDb(sources);
    sources.close();
    checkAll(mariaDb);
}

// Hosts that give a report other databases, commands, procedures and data objects.
#include "components/query/HostObject.h"
#include "data/ServerShop.h"
#include "ktlib/base/KTScope.h"
#include "lumo/Host.h"
#include "older/OldQueryFile.h"
#include "platform/com/Components.h"
#include "platform/com/ModuleServices.h"
#include "platform/threads/ServerWait.h"
#include "platform/threads/TaskQueue.h"

using namespace plat;
using testing::AllOf;
using testing::HasSubstr;

// Checks, through late-bound calls as a host makes them, that a report reads tables, commands,
// procedures and data objects from an SQLite file, PostgreSQL and MariaDB, and goes on when these
// move or change. A typical test points `report` at a source, places fields in the detail section,
// exports a PDF and compares its words with known rows. The helpers that build and print work on
// whatever `report` holds at that moment. Records once read can stay with a report, hence the many
// calls of DiscardSavedData. The shop file belongs to one test, while changes on a server outlive
// the fixture, so several tests drop leftovers first or undo what they changed.
class Sources : public HostTest {
protected:
    // Asks the current report on each call instead of keeping the object, so that this and
    // tables() follow when a test assigns a new report or reopens the old one. A Late that a test
    // has stored itself doesn't follow.
    Late database() const { return report(u"Database"); }
    Late tables() const { return database()(u"Tables"); }
    static Variant server() { return getServerShop().view(); }

    // Without a connection, the table is that of the file.
    void startReport(std::u16string_view table, const KTString& connection)
    {
        report = application(u"NewReport");
        // The two kinds of source use different arguments of Add: a file's path comes first and
        // the table second, while on a server the table comes first, the connection text third and
        // the driver's name fifth.
        if (connection.isEmpty())
            tables()(u"Add", text(shopFile.getPath()), table);
        else
            tables()(u"Add", table, Variant(), connection.view(), Variant(), u"odbc");
    }

    static Late setting(const Late& table, const char16_t* name)
    {
        return table(u"ConnectionProperties")[name](u"Value");
    }

    void show(std::initializer_list<const char16_t*> names) const
    {
        // std::exchange passes the old position and then advances it, so three names land at 0,
        // 2500 and 5000. The fields stand side by side in the given order, which is the order in
        // which print() finds their words.
        for (std::int32_t left = 0; const char16_t* name : names)
            details()(u"AddFieldObject", name, std::exchange(left, left + 2500), 0);
    }
    // Adds a command that reads from a server or a file, and shows its column x.
    void showCommand(const KTString& place, const char16_t* sql) const
    {
        // A connection text that begins with a driver needs the provider for ODBC in front of it
        // before AddADOCommand can use it. Any other text, such as that of a file, is passed on as
        // it is.
        const KTString provider = place.view().starts_with(u"Driver=") ? u"Provider=MSDASQL.1;" : u"";
        database()(u"AddADOCommand", (provider + place).view(), sql);
        show({u"{ado.x}"});
    }
    void link(std::int32_t fromTable, std::int32_t from, std::int32_t toTable, std::int32_t to) const
    {
        // Both the tables and their columns are given by positions that count from 1. link(1, 1,
        // 2, 2) joins the first column of the first table to the second column of the second.
        database()(u"Links")(
            u"Add", tables()[fromTable], tables()[toTable], from, to, vxJTEqual, vxLTLookupParallel, false, 0);
    }
    // Builds the report of two linked tables that several tests share. They rely on the order of
    // the additions: tables()[1] is customers and tables()[2] is orders. Both come from the same
    // file, so they also share a connection.
    void addShop() const
    {
        for (const char16_t* name : {u"customers", u"orders"})
            tables()(u"Add", text(shopFile.getPath()), name);
        link(1, 1, 2, 2);
        show({u"{customers.name}", u"{orders.amount}", u"{orders.day}"});
        report(u"RecordSortFields")(u"Add", tables()[2](u"Fields")[4], vxDescendingOrder);
    }
    // Has the server end all other connections.
    static void endSessions(const KTString& connection)
    {
        // Both statements spare the session that runs them. The first is limited to client
        // backends, so the server's own processes stay. MariaDB's KILL takes one id, hence the
        // loop, which needs "begin not atomic" to run outside a stored procedure. Sessions of
        // other programs on the server that match end as well, so a test that calls this can't run
        // beside another one there.
        runOn(connection,
            {connection == getServerShop()
                    ? "select pg_terminate_backend(pid) from pg_stat_activity"
                      " where pid <> pg_backend_pid() and backend_type = 'client backend'"
                    : "begin not atomic for own in (select id from information_schema.processlist"
                      " where id <> connection_id() and user = 'tester') do kill own.id; end for; end"});
    }
    // Returns the words of the exported pages.
    // Adds a command to the report, and one with the parameter {?p} to a subreport that is linked by a column.
    Late linkCommands(const char16_t* main, const char16_t* inner, const char16_t* column) const
    {
        const KTString place = KTString(u"Provider=MSDASQL.1;") + getServerShop();
        database()(u"AddADOCommand", place.view(), main);
        // The subreport object lies in the main report's detail section, so the inner command is
        // shown once for each row of the main one. Its field {ado.x} means that the inner
        // statement must name its column x.
        const Late object = details()(u"AddSubreportObject", u"Moved", 0, 0);
        const Late sub = object(u"OpenSubreport");
        sub(u"Database")(u"AddADOCommand", place.view(), inner);
        sub(u"Sections")[u"D"](u"AddFieldObject", u"{ado.x}", 0, 0);
        // The link has to come after the inner command, because it is the mention of {?p} in that
        // statement which gives the subreport its parameter. Nothing here sets the type of p; it
        // has to follow from the linked column.
        object(u"Links")(u"Add", column, u"{?p}");
        return sub;
    }
    std::string print() const
    {
        const std::string file = folder / "report.pdf";
        EXPECT_EQ(exportPdf(report, file), "");
        // The unquoted $( ) makes the shell split the text into words and echo join them with
        // single blanks, so line breaks and column gaps disappear: three rows give "Ada Bob Cy".
        // tr removes the form feeds that pdftotext writes after pages, and -layout keeps the words
        // of a row together.
        return outputOf("echo -n $(pdftotext -layout " + file + " - | tr -d '\\f')");
    }
    // Returns the words of the pages with their places.
    std::string printPlaces() const
    {
        // Called only because it writes report.pdf; the words it returns aren't needed. With
        // -bbox, pdftotext gives each word an element with its coordinates, and grep drops the
        // rest, so a comparison also notices a field that has moved.
        print();
        return outputOf("pdftotext -bbox " + folder / "report.pdf" + " - | grep '<word'");
    }

    // Every ShopFile is a database file of its own, and googletest builds a new fixture for each
    // test. A test may therefore change its rows freely. It is const only as an object; run()
    // still changes the file.
    const ShopFile shopFile;
};

TEST_F(Sources, aReportGivesTheSamePagesOnAServerAndBack)
{
    addShop();
    const std::string pages = printPlaces();
    ASSERT_THAT(pages, HasSubstr("0.57"));
    // Kept for the way back: once the connection text is replaced below, the table no longer tells
    // which file it came from.
    const Variant file = tables()[1](u"ConnectBufferString");

    // The driver changes before the connection text does, so at this moment the tables still name
    // a file that the new driver can't read. The last argument must be false for that: with true,
    // the same call fails, as aDriverThatCannotReadTheTablesIsNotKept checks.
    database()(u"ConvertDatabaseDriver", u"ODBC - Shop", false);
    // Setting the text on the first table is enough. The second one shares the connection and goes
    // along, which the check of its LogOnUserID below confirms.
    tables()[1].put(u"ConnectBufferString", server());
    // Without this, the pages could be made again from the records that were read from the file,
    // and the comparison would say nothing about the server.
    report(u"DiscardSavedData");
    EXPECT_EQ(printPlaces(), pages);
    // Writes each location back as it was read. This must change nothing: the table still has to
    // know its schema "public", its name and its user afterwards.
    for (std::int32_t position : {1, 2})
        tables()[position].put(u"Location", tables()[position](u"Location"));
    EXPECT_EQ(tables()[2](u"Qualifiers")[1].string(), "public");
    EXPECT_EQ(tables()[2](u"SubLocation").string(), "orders");
    EXPECT_EQ(tables()[2](u"LogOnUserID").string(), "tester");

    reopen();
    report(u"DiscardSavedData");
    // The reopened report has no password, so reading fails until the host gives one. User, server
    // and database did survive the saving, since the next call passes the password alone.
    EXPECT_TRUE(failed(report.tryCall(u"ReadRecords")));
    tables()[1](u"SetLogOnInfo", u"", u"", u"", u"secret");
    EXPECT_EQ(printPlaces(), pages);

    tables()[1].put(u"DllName", u"sqlite");
    tables()[1].put(u"ConnectBufferString", file);
    database()(u"Verify");
    report(u"DiscardSavedData");
    EXPECT_EQ(printPlaces(), pages);
}

TEST_F(Sources, aConnectionThatTheServerHasClosedIsOpenedAgain)
{
    for (const KTString& connection : {getServerShop(), getMariaDbShop()}) {
        report = application(u"NewReport");
        tables()(u"Add", u"customers", Variant(), connection.view(), Variant(), u"odbc");
        show({u"{customers.name}"});
        EXPECT_EQ(print(), "Ada Bob Cy");
        // The report's session ends on the server's side without the report being told. The next
        // read has to notice this and log on again with the logon that the report holds.
        // Discarding the records is what makes the second print ask the server at all.
        endSessions(connection);
        report(u"DiscardSavedData");
        EXPECT_EQ(print(), "Ada Bob Cy");
    }
}

// Every host logs on after it has opened a report. Only another user may see other records.
TEST_F(Sources, aReportOpenedWithItsDataKeepsItWhenAHostLogsOn)
{
    // The empty text stands for the shop file, as in startReport. A file has no users, so the last
    // check of the loop expects something else for it than for the two servers.
    for (const KTString& connection : {getServerShop(), getMariaDbShop(), KTString()}) {
        auto rename = [&](const char* statement) {
            connection.isEmpty() ? shopFile.run(statement) : runOn(connection, {statement});
        };
        startReport(u"customers", connection);
        show({u"{customers.name}"});
        EXPECT_EQ(print(), "Ada Bob Cy");
        reopen();
        // Changes a row behind the report's back after it was reopened. The saved records still
        // say "Cy", so "Di" on a page would show that a logon had made the report read again.
        rename("update customers set name = 'Di' where name = 'Cy'");
        // Neither an empty server name nor the table's own one changes who is reading, so the
        // saved records have to stay after both.
        for (const Variant& name : {Variant(u""), Variant(tables()[1](u"LogOnServerName"))}) {
            tables()[1](u"SetLogOnInfo", name, u"", u"tester", u"secret");
            EXPECT_EQ(print(), "Ada Bob Cy");
        }
        tables()[1](u"SetLogOnInfo", u"", u"", u"somebody", u"secret");
        // A logon as another user drops the saved records. On the servers the export must then
        // fail, since "somebody" can't log on there; for the file it succeeds, because the user
        // makes no difference. Both sides of the comparison are therefore either true or false
        // together.
        EXPECT_EQ(exportPdf(report, folder / "x.pdf") == "", connection.isEmpty());
        rename("update customers set name = 'Cy' where name = 'Di'");
    }
}

TEST_F(Sources, aHostsLogonServesTables)
{
    const Variant none;
    auto properties = makeObject<QEPropertyBag>();
    QEReadConnectionText(getServerShop(), *properties);
    // LogOnServerEx takes the server, the database, the user and the password one by one. The port
    // isn't a fixed number, so it is read from the shop's connection text and passed along with
    // the driver.
    const KTString driver = KTString(u"Driver=PostgreSQL Unicode;Port=") + properties->getText(u"Port");
    database()(u"LogOnServerEx", u"odbc", u"127.0.0.1", u"postgres", u"tester", u"secret", u"", driver.view());
    // Gives only the driver and the server's name, without any connection text. The table can be
    // found solely through the logon that the host has just made.
    tables()(u"Add", u"customers", none, none, none, u"odbc", u"127.0.0.1");
    show({u"{customers.name}"});
    EXPECT_EQ(print(), "Ada Bob Cy");

    endSessions(getServerShop()); // The report has no password to open it again.
    report(u"DiscardSavedData");
    EXPECT_EQ(print(), "Ada Bob Cy");

    reopen();
    report(u"DiscardSavedData");
    // While matching is on, a reopened report isn't served by the logon that the host made for the
    // server. The logoff of "somebody" below must then not touch the logon of tester, which is why
    // the report still prints once matching is off again.
    application(u"SetMatchLogOnInfo", true); // It isn't the report's own.
    EXPECT_FALSE(tables()[1](u"TestConnectivity").isTrue());
    database()(u"LogOffServer", u"odbc", u"127.0.0.1", u"postgres", u"somebody");
    application(u"SetMatchLogOnInfo", false);
    EXPECT_EQ(print(), "Ada Bob Cy");
    endSessions(getServerShop());
    // This logoff names no user, so it covers the logon of tester too. The session was ended just
    // before, so the failing test of the connection shows that the password is gone as well and
    // nothing can be opened again.
    database()(u"LogOffServer", u"odbc", u"127.0.0.1");
    EXPECT_FALSE(tables()[1](u"TestConnectivity").isTrue());
    // The table now gets a password of its own and connects without any logon by the host. That
    // the following logoff ends this as well is the point of the next check.
    tables()[1](u"SetLogOnInfo", u"", u"", u"", u"secret");
    EXPECT_TRUE(tables()[1](u"TestConnectivity").isTrue());
    database()(u"LogOffServer", u"odbc", u"127.0.0.1"); // whose password is forgotten, too
    EXPECT_FALSE(tables()[1](u"TestConnectivity").isTrue());

    database()(u"LogOnServerEx", u"odbc", u"127.0.0.1", u"postgres", u"tester", u"secret", u"", driver.view());
    EXPECT_TRUE(tables()[1](u"TestConnectivity").isTrue());
    application(u"SetMatchLogOnInfo", true);
    database()(u"LogOffServer", u"odbc", u"127.0.0.1", u"postgres", u"tester");
    // Matching is switched off before the check, because it alone could make the connection fail,
    // as seen above. The failure then proves that the logoff with all its names has ended the
    // logon.
    application(u"SetMatchLogOnInfo", false);
    EXPECT_FALSE(tables()[1](u"TestConnectivity").isTrue());
}

// Also beside the reports of others, and if the host logs on one table alone, or only the server.
TEST_F(Sources, aReportShowsWhatItsOwnUserMaySee)
{
    // The policy lets the clerk see only the row "open". The table's owner isn't bound by row
    // security in PostgreSQL, so tester sees both rows. The same report thus shows on its pages
    // whose session it was read with.
    runOn(getServerShop(),
        {"create table plans (name varchar(9))", "insert into plans values ('open'), ('secret')",
            "create role clerk login password 'entry'", "grant select on plans to clerk",
            "alter table plans enable row level security",
            "create policy visible on plans for select to clerk using (name = 'open')"});
    auto addTo = [](const Late& to) {
        to(u"Database")(u"Tables")(u"Add", u"plans", Variant(), server(), Variant(), u"odbc");
        to(u"Sections")[u"D"](u"AddFieldObject", u"{plans.name}", 0, 0);
    };
    // The table is read by the main report and again by a subreport in the report footer, so each
    // result appears twice: "open open" for the clerk. A subreport that used another user's
    // session would give a mixed line.
    addTo(report);
    addTo(report(u"Sections")[u"RF"](u"AddSubreportObject", u"s", 0, 0)(u"OpenSubreport"));
    reopen();

    auto properties = makeObject<QEPropertyBag>();
    QEReadConnectionText(getServerShop(), *properties);
    const KTString driver = KTString(u"Driver=PostgreSQL Unicode;Port=") + properties->getText(u"Port");
    const struct {
        const char16_t* user;
        const char16_t* password;
        const char* shown;
    } users[] = {{u"clerk", u"entry", "open open"}, {u"tester", u"secret", "open secret open secret"}};
    // Keeps all opened reports, and with them their connections, alive until the test ends. Each
    // new report thus has to find its own session beside those of the other user.
    std::vector<Late> opened;
    // Each way of logging on comes twice, so that its second round meets the sessions that the
    // first has left open.
    for (const bool isServer : {false, false, true, true}) {
        for (const auto& [user, password, shown] : users) {
            SCOPED_TRACE(testing::Message() << KTString(user).toUtf8() << " " << isServer);
            opened.push_back(report = application(u"OpenReport", text(path)));
            if (isServer)
                database()(u"LogOnServerEx", u"odbc", u"127.0.0.1", u"postgres", user, password, u"", driver.view());
            else
                tables()[1](u"SetLogOnInfo", u"", u"", user, password);
            EXPECT_EQ(print(), shown);
        }
    }
    database()(u"LogOffServer", u"odbc", u"127.0.0.1", u"postgres", u"tester"); // and not the clerk
    report = application(u"OpenReport", text(path));
    // The reopened report gets no logon of its own here. With tester logged off, the clerk's logon
    // is the one that can still serve it, so the hidden row must not appear.
    EXPECT_EQ(print(), "open open");
    for (const auto& [user, password, shown] : users) { // in the same report
        tables()[1](u"SetLogOnInfo", u"", u"", user, password);
        EXPECT_EQ(print(), shown);
        database()(u"LogOffServer", u"odbc", u"127.0.0.1");
    }
}

TEST_F(Sources, aWrongPasswordAndAMissingRightAreToldInTheServersWords)
{
    // The new role may log on but has no right to the shop's tables. Dropping it first lets the
    // test run again on the same server.
    runOn(getServerShop(), {"drop role if exists guest", "create role guest login password 'entry'"});
    // Takes the connection text by value, so the replacement works on a copy. It relies on the
    // shop's text holding "Uid=tester" and "Pwd=secret" literally.
    const auto withLogon = [](KTString connection, std::u16string_view user, std::u16string_view password) {
        connection.replace(u"Uid=tester", u"Uid=" + KTString(user));
        connection.replace(u"Pwd=secret", u"Pwd=" + KTString(password));
        return connection;
    };
    for (const auto& [connection, told] :
        {std::pair {getServerShop(), "password authentication failed"}, {getMariaDbShop(), "Access denied for user"}}) {
        // invoke is used instead of tryCall because its outcome carries the error text. That text
        // has to contain the server's own words but not the password that was tried.
        const Late::Outcome outcome = tables().invoke(u"Add", CallKind::method,
            {u"customers", Variant(), withLogon(connection, u"tester", u"sesame").view(), Variant(), u"odbc"});
        EXPECT_THAT(outcome.error, AllOf(HasSubstr(told), testing::Not(HasSubstr("sesame"))));
    }

    // A guest can add the table, since its columns are read from the catalog, which is open to
    // all. The missing right shows only when the rows themselves are read for the export.
    tables()(
        u"Add", u"customers", Variant(), withLogon(getServerShop(), u"guest", u"entry").view(), Variant(), u"odbc");
    show({u"{customers.name}"});
    EXPECT_THAT(exportPdf(report, folder / "x.pdf"), HasSubstr("permission denied for table customers"));

    // Now the catalog is closed as well, so the failure already comes from Add, and the message
    // has to name the catalog table and not the one the host asked for.
    runOn(getServerShop(), {"revoke select on pg_catalog.pg_index from public"});
    const Late::Outcome outcome = tables().invoke(u"Add", CallKind::method,
        {u"orders", Variant(), withLogon(getServerShop(), u"guest", u"entry").view(), Variant(), u"odbc"});
    EXPECT_THAT(outcome.error, HasSubstr("permission denied for table pg_index"));
    // The right must come back, because it is gone for all ordinary users of the server and not
    // just for this test. The check above is an EXPECT, so this line runs even when that check
    // fails.
    runOn(getServerShop(), {"grant select on pg_catalog.pg_index to public"});
}

TEST_F(Sources, aTableMayHaveAnyName)
{
    // The name is made of the characters that cause trouble in a search of the catalog: an
    // underscore and a percent sign are wildcards, a backslash escapes them, and a quote ends a
    // literal. The schema has a backslash too.
    runOn(getServerShop(),
        {"create schema \"north\\east\"", "create table \"north\\east\".\"sales\\_'%\" (town text)",
            "insert into \"north\\east\".\"sales\\_'%\" values ('Oslo')"});
    // Only the table's name is given. Its schema isn't named anywhere in the report, so it has to
    // be found by the search and then be remembered for the query and for Verify.
    tables()(u"Add", u"sales\\_'%", Variant(), getServerShop().view(), Variant(), u"odbc");
    details()(u"AddFieldObject", tables()[1](u"Fields")[1], 0, 0);
    EXPECT_EQ(print(), "Oslo");
    database()(u"Verify");
    EXPECT_EQ(print(), "Oslo");
}

TEST_F(Sources, aProcedureRunsWithTheGivenAndThenTheCurrentValue)
{
    const auto make = [](const Guid& id) { return Late(createObject<IDispatch>(id)); };
    const Late value = make(classes::ParameterValue), values = make(classes::ParameterValues);
    const Late parameter = make(classes::ParameterValueInfo), parameters = make(classes::ParameterValueInfos);
    // The value is wrapped in four objects: a single value, the list of values, the parameter with
    // its name, and the list of parameters, which is the last argument of AddStoredProcedure. The
    // name has to be that of the procedure's own argument.
    value.put(u"StartValue", 1.0);
    values(u"Add", value);
    parameter.put(u"parameterName", u"least_amount");
    parameter.put(u"ParameterValues", values);
    parameters(u"Add", parameter);
    const Variant none;
    tables()(u"AddStoredProcedure", u"above", none, server(), none, u"odbc", none, none, none, none, none, parameters);
    show({u"{above.id}"});
    // With 1.0 as the least amount, the orders 11 and 12 with 20.00 and 5.00 are above it, while
    // 10 with 0.57 isn't. The current value of 10.0, set below, takes precedence over the one
    // given at the start and leaves only 11.
    EXPECT_EQ(print(), "11 12");

    report(u"ParameterFields")[1](u"SetCurrentValue", 10.0);
    EXPECT_EQ(print(), "11");
    // Tables share a parameter by its name, so this one can't run with another value.
    EXPECT_EQ(tables().tryCall(u"AddStoredProcedure", u"above", none, server(), none, u"odbc", none, none, none, none,
                  none, parameters),
        resultOf(codes::parameterHasOtherValue));

    // With nobody to ask, an empty list of values means none.
    report = application(u"NewReport");
    tables()(u"AddStoredProcedure", u"above", none, getMariaDbShop().view(), none, u"odbc", none, none, none, none,
        none, make(classes::ParameterValueInfos));
    show({u"{above.id}"});
    report(u"ParameterFields")[1](u"SetCurrentValue", 10.0);
    EXPECT_EQ(print(), "11");
}

TEST_F(Sources, aConnectionStringReachesItsDatabase)
{
    const KTString sources[] = {shopFile.getConnectionText(), KTString(u"Provider=MSDASQL.1;") + getServerShop()};
    for (const KTString& source : sources) {
        report = application(u"NewReport");
        report(u"ParameterFields")(u"Add", u"least", vxNumberField);
        database()(u"AddOLEDBSource", source.view(), u"customers");
        database()(u"AddADOCommand", source.view(), u"select customer, amount from orders where amount > {?least}");
        // Joins the customer's id to the command's first column. Of the orders above 1.0, the one
        // of 20.00 belongs to Ada, and the one of 5.00 belongs to a customer number that has no
        // row, so a single line remains.
        link(1, 1, 2, 1);
        show({u"{customers.name}", u"{ado.amount}"});
        report(u"ParameterFields")[1](u"AddCurrentValue", 1.0);
        EXPECT_EQ(print(), "Ada 20.00");
        // A table and a command that were added with the same text must end up on the same
        // connection.
        EXPECT_EQ(tables()[1](u"ConnectBufferString").string(), tables()[2](u"ConnectBufferString").string());
    }

    // A table that moves keeps the logon, unless its new place brings another one.
    report = application(u"NewReport");
    database()(u"AddOLEDBSource", sources[1].view(), u"customers");
    show({u"{customers.name}"});
    auto properties = makeObject<QEPropertyBag>();
    QEReadConnectionText(getServerShop(), *properties);
    // Names the server, the port and, in the call below, the database, but neither a user nor a
    // password. The print after the move can succeed only if both were kept from the former
    // connection text.
    const KTString place =
        KTString(u"PreQEServerName=127.0.0.1;Driver=PostgreSQL Unicode;Port=") + properties->getText(u"Port");
    tables()[1](u"SetTableLocation", u"customers", u"", (place + u";Database=postgres").view());
    EXPECT_EQ(print(), "Ada Bob Cy");
    EXPECT_EQ(database().tryCall(u"AddOLEDBSource", u"Provider=Other;Data Source=x", u"customers"),
        resultOf(codes::dataObjectInaccessible));
}

TEST_F(Sources, aCommandsParameterHasTheTypeOfItsValue)
{
    for (const KTString& source : {shopFile.getConnectionText(), KTString(u"Provider=MSDASQL.1;") + getServerShop(),
             KTString(u"Provider=MSDASQL.1;") + getMariaDbShop()}) {
        report = application(u"NewReport");
        database()(u"AddADOCommand", source.view(), u"select amount from orders where amount + 0 > {?least}");
        show({u"{ado.amount}"});
        // Keeps a verification before the print from settling the matter. The parameter came with
        // the command and has no declared type, so the type given along with its value has to
        // suffice.
        report.put(u"VerifyOnEveryPrint", false);
        report(u"ParameterFields")[1](u"SetCurrentValue", 15.0, vxNumberField);
        EXPECT_EQ(print(), "20.00");
    }
}

TEST_F(Sources, aNewParameterOfACommandGetsItsTypeLater)
{
    const KTString server = KTString(u"Provider=MSDASQL.1;") + getServerShop(), file = shopFile.getConnectionText();
    const struct {
        const KTString& place;
        const char16_t* sql;
        const char* expected;
        // Most cases use 19, for which an integer division would show. For id = 10, 10 * (100 -
        // 19) / 100 must be 8.10 and not 8, and 200 * (1 + 19 / 100) must be 238 and not 200. As a
        // number of days it leads from 13 January to 1 February 2024.
        Variant value = 19.0;
        // The dates are days counted from 30 December 1899: 45292 is 1 January 2024 and 45304 is
        // 13 January. The case with "007" is given as a text, whose zeros would be lost if it were
        // taken for a number.
        VXFieldValueType type = vxNumberField;
    } cases[] = {
        {server, u"select id * (100 - {?p}) / 100 x from orders where id = 10", "8.10"},
        {server, u"select 1.5 x from orders where {?p} + date '2024-01-13' = date '2024-02-01' and id = 10", "1.50"},
        {server, u"select 1.5 x from orders where date '2024-01-13' < {?p} + interval '1 month' and id = 10", "1.50",
            VariantDate {45292}, vxDateField},
        {server,
            u"select 1.5 x from orders where date_trunc('month', {?p}) = date '2024-01-01'"
            u"and extract(year from {?p}) = 2024 and to_char({?p}, 'DD') = '13' and id = 10",
            "1.50", VariantDate {45304}, vxDateField},
        {server, u"select to_char({?p}, 'MM/YYYY') x where date_trunc('month', {?p}) <= {?p}", "01/2024",
            VariantDate {45304}, vxDateField},
        {server, u"select n / 2.0 x from generate_series({?p}, {?p}) n", "9.50"},
        {server, u"with t as (select {?p} n) select 200 * (1 + n / 100) x from t", "238.00"},
        {server, u"select 200 * (1 + n / 100) x from (select {?p} n) t where make_date(2024, 1, {?p}) is not null",
            "238.00"},
        {file, u"select id * (100 - {?p}) / 100 x from orders where id = 10", "8.10"},
        {file, u"select sum(id) / 2.0 x from orders group by id order by id limit {?p}", "5.00 5.50 6.00"},
        {file, u"select {?p} x from orders where id = 10", "007", u"007", vxStringField},
        {file, // Without a value, the recursion may never end.
            u"with recursive d(n) as (select 1 union all select n + 1 from d where n < {?p})"
            u"select sum(id) * 0.5 x from d left join orders on id = n",
            "16.5"},
    };
    for (const auto& [place, sql, expected, value, type] : cases) {
        SCOPED_TRACE(KTString(sql).toUtf8() + " on " + place.toUtf8());
        report = application(u"NewReport");
        // The report has no parameter yet; the command itself brings it. At this point its type is
        // unknown, and it gets one only with the value that is set after the field has been
        // placed.
        database()(u"AddADOCommand", place.view(), sql);
        show({u"{ado.x}"});
        // The plus sign turns the enumerator into a plain integer for the call.
        report(u"ParameterFields")[1](u"SetCurrentValue", value, +type);
        EXPECT_EQ(print(), expected);
    }
}

TEST_F(Sources, aNumberInACommandStaysOneWhileItsParameterHasNoValue)
{
    report = application(u"NewReport");
    const Late parameter = report(u"ParameterFields")(u"Add", u"p", vxNumberField);
    parameter(u"SetCurrentValue", 19.0);
    database()(u"AddADOCommand", shopFile.getConnectionText().view(), u"select {?p} x from orders where id = 10");
    show({u"{ado.x}"});
    // The command is verified while its parameter is empty. The column is nothing but {?p}, so its
    // type can come only from the parameter's own, which must outlast the value: "7.00" is the
    // form of a number.
    parameter(u"ClearCurrentValueAndRange");
    database()(u"Verify");
    parameter(u"SetCurrentValue", 7.0);
    EXPECT_EQ(print(), "7.00");
}

TEST_F(Sources, newParametersOfACommandCanBeATextAndANumberOfDays)
{
    database()(u"AddADOCommand", (KTString(u"Provider=MSDASQL.1;") + getServerShop()).view(),
        u"select name from customers where name = {?who} and date '2024-02-01' - {?days} = date '2024-01-13'");
    show({u"{ado.name}"});
    // Parameters that a command brings are numbered in the order in which the statement mentions
    // them, so 1 is the name and 2 the days. 19 days before 1 February 2024 is 13 January, which
    // makes the condition true.
    report(u"ParameterFields")[1](u"SetCurrentValue", u"Bob");
    report(u"ParameterFields")[2](u"SetCurrentValue", 19.0, vxNumberField);
    EXPECT_EQ(print(), "Bob");
}

TEST_F(Sources, aNewServerTakesThePlaceOfTheOldOne)
{
    tables()(u"Add", u"customers", Variant(), server(), Variant(), u"odbc"); // which names it by "Servername"
    show({u"{customers.name}"});
    EXPECT_EQ(tables()[1](u"LogOnServerName").string(), "127.0.0.1");
    // Names under .example are reserved and lead to no server, so the read below has to fail. That
    // it does shows that the new name really replaced the one under "Servername" instead of
    // standing unused beside it.
    tables()[1](u"SetLogOnInfo", u"127.0.0.2.example", u"", u"tester", u"secret");
    EXPECT_EQ(tables()[1](u"LogOnServerName").string(), "127.0.0.2.example");
    EXPECT_TRUE(failed(report.tryCall(u"ReadRecords")));
    tables()[1](u"ConnectionProperties")[u"Servername"].put(u"Value", u"127.0.0.1");
    EXPECT_EQ(print(), "Ada Bob Cy");

    tables()[1](u"SetLogOnInfo", u"", u"", u"", u"wrong");
    // The wrong password set on the line before must not survive: a connection text that brings
    // its own password replaces the one from the logon.
    tables()[1].put(u"ConnectBufferString", server()); // with its password
    EXPECT_EQ(print(), "Ada Bob Cy");

    // Of several servers in a text, the host sees the one that is asked.
    tables()[1].put(u"ConnectBufferString", u"PreQEConnectionString={Server=there};Servername=here;Database Name=h");
    EXPECT_EQ(tables()[1](u"LogOnServerName").string(), "here");
}

TEST_F(Sources, aTableMovesBetweenServersAndStaysInItsSchema)
{
    // The table starts on PostgreSQL, so the order of the places takes it to MariaDB and then
    // back.
    const Variant places[] = {getMariaDbShop().view(), server()};
    tables()(u"Add", u"customers", Variant(), server(), Variant(), u"odbc");
    show({u"{customers.name}"});
    for (const Variant& place : places) {
        tables()[1].put(u"ConnectBufferString", place);
        report(u"DiscardSavedData");
        EXPECT_EQ(print(), "Ada Bob Cy");
    }

    runOn(getServerShop(),
        {"create schema branch", "create table branch.customers (name varchar(40))",
            "insert into branch.customers values ('Eve')"});
    tables()[1].put(u"Location", u"branch.customers");
    EXPECT_EQ(print(), "Eve");
    // Location gives the name without its schema. Written back like this, it must not send the
    // table to the default schema: "Eve" is only in branch.customers, while the other table would
    // give the three names.
    tables()[1].put(u"Location", tables()[1](u"Location")); // the name alone
    EXPECT_EQ(print(), "Eve");

    runOn(getMariaDbShop(),
        {"create database if not exists branch", "create table branch.customers (name varchar(40))",
            "insert into branch.customers values ('Eve')"});
    report = application(u"NewReport");
    tables()(u"Add", u"customers", Variant(), places[0], Variant(), u"odbc");
    show({u"{customers.name}"});
    // In MariaDB the part before the dot is a database, not a schema. The same property therefore
    // moves the table from one database to the other and back, over a connection that names
    // "tests".
    for (const auto& [place, names] : {std::pair(u"branch.customers", "Eve"), {u"tests.customers", "Ada Bob Cy"}}) {
        tables()[1].put(u"Location", place);
        EXPECT_EQ(print(), names);
    }
    tables()[1].put(u"Location", u"branch.customers");
    tables()[1].put(u"ConnectBufferString", places[0]); // The table's own name tells another database.
    EXPECT_EQ(print(), "Eve");
    // This table stays empty, so a page without words is the sign that the move below arrived
    // there. The call passes the name "customers" without a database, so the one in its connection
    // text must win over the former "branch".
    runOn(getMariaDbShop(), {"create database three", "create table three.customers (name varchar(40))"});
    tables()[1](u"SetTableLocation", u"customers", u"", (getMariaDbShop() + u";PreQEDatabaseName=three").view());
    EXPECT_EQ(print(), "") << "the database that the same call names";
}

// One that was added by its name alone.
TEST_F(Sources, aTableFollowsTheSearchPathOfItsConnection)
{
    runOn(getServerShop(),
        {"create schema north", "create schema south", "create table north.bills (name varchar(9))",
            "create table south.bills (name varchar(9), day date)", "insert into north.bills values ('Ann')",
            "insert into south.bills values ('Ben', null)"});
    // ConnSettings holds a statement that the ODBC driver runs on each new connection. The path
    // set there decides which of the two tables a bare "bills" means.
    auto pathTo = [](const char16_t* schema) {
        return Variant((getServerShop() + u";ConnSettings=set search_path to " + schema).view());
    };
    tables()(u"Add", u"bills", Variant(), pathTo(u"north"), Variant(), u"odbc");
    show({u"{bills.name}"});
    EXPECT_EQ(print(), "Ann");
    reopen();
    tables()[1].put(u"ConnectBufferString", pathTo(u"south"));
    EXPECT_EQ(print(), "Ben");
    database()(u"Verify");
    // Only the table in south has a second column. Two fields after Verify show that the
    // definition was read from there as well, and not just the rows.
    EXPECT_EQ(tables()[1](u"Fields")(u"Count").number(), 2);
    // A schema that the host names outright counts more than the path, which still leads to south.
    tables()[1].put(u"Location", u"north.bills");
    EXPECT_EQ(print(), "Ann");
}

// Without a database in its connection text, a table's name has one, which stands for it.
TEST_F(Sources, aDatabaseThatTheHostNamesTakesThePlaceOfAMissingOne)
{
    runOn(getMariaDbShop(),
        {"create database two", "create table two.customers (name varchar(40))",
            "insert into two.customers values ('Eve')"});
    KTString connection = getMariaDbShop();
    // The connection text no longer names a database, so the "tests" in front of the table's name
    // is the only hint at one.
    connection.replace(u";Database=tests", u"");
    const KTString two = connection + u";Database=two";
    // Four ways for a host to name the other database: through the logon, through the connection
    // text, and through a new location with the table's name given or left empty. All of them must
    // replace the "tests" that came with the name.
    const std::function<void(const Late&)> ways[] = {
        [](const Late& table) { table(u"SetLogOnInfo", u"", u"two", u"", u"secret"); },
        [&](const Late& table) { table.put(u"ConnectBufferString", two.view()); },
        [&](const Late& table) { table(u"SetTableLocation", table(u"Location"), u"", two.view()); },
        [&](const Late& table) { table(u"SetTableLocation", u"", u"", two.view()); },
    };
    for (const auto& move : ways) {
        report = application(u"NewReport");
        tables()(u"Add", u"tests.customers", Variant(), connection.view(), Variant(), u"odbc");
        show({u"{customers.name}"});
        EXPECT_EQ(print(), "Ada Bob Cy");
        reopen();
        move(tables()[1]);
        EXPECT_EQ(tables()[1](u"LogOnDatabaseName").string(), "two");
        report(u"DiscardSavedData");
        EXPECT_EQ(print(), "Eve");
    }

    // Runs once on the same report and once after saving and reopening it. What the table was
    // called before the host's database took over must therefore also survive in the file.
    for (const bool isOpened : {false, true}) { // and removes again
        report = application(u"NewReport");
        tables()(u"Add", u"tests.customers", Variant(), connection.view(), Variant(), u"odbc");
        show({u"{customers.name}"});
        ways[1](tables()[1]);
        EXPECT_EQ(print(), "Eve");
        if (isOpened)
            reopen();
        // Takes the database away again. The table has to return to "tests" from its own name, not
        // stay in "two" and not end up without a database.
        tables()[1].put(u"ConnectBufferString", connection.view());
        EXPECT_EQ(tables()[1](u"Qualifiers")[1].string(), "tests");
        EXPECT_EQ(print(), "Ada Bob Cy");
    }

    report = application(u"NewReport");
    tables()(u"Add", u"tests.customers", Variant(), connection.view(), Variant(), u"odbc");
    show({u"{customers.name}"});
    report.put(u"SQLQueryString", u"SELECT name FROM tests.customers customers JOIN tests.orders o ON customer = name");
    // The statement written by hand names tests.customers and tests.orders itself, and the move to
    // "two" can't change that. The export has to report the conflict rather than read the former
    // database.
    ways[0](tables()[1]);
    EXPECT_THAT(exportPdf(report, folder / "x.pdf"), HasSubstr("SQLQueryString")) << "It still names the former one.";
    // Without a database in the statement, the connection decides, so the row comes from "two".
    report.put(u"SQLQueryString", u"SELECT name FROM customers");
    EXPECT_EQ(print(), "Eve");
}

TEST_F(Sources, aProcedureMayLieInAnotherDatabase)
{
    // The database may be there already, since aTableMovesBetweenServersAndStaysInItsSchema makes
    // one of the same name. The procedure lies in "branch" but reads the orders of "tests", while
    // the connection names "tests".
    runOn(getMariaDbShop(),
        {"create database if not exists branch",
            "create procedure branch.below(most numeric(9, 2)) select * from tests.orders where amount < most"});
    const Variant none;
    // The empty list at the end means that no value is given yet, so the procedure can be added
    // without one. The value set below lets the orders 10 and 12 through, whose amounts of 0.57
    // and 5.00 are below 6.
    tables()(u"AddStoredProcedure", u"branch.below", none, getMariaDbShop().view(), none, u"odbc", none, none, none,
        none, none, Variant(createObject<IDispatch>(classes::ParameterValueInfos)));
    show({u"{below.id}"});
    report(u"ParameterFields")[1](u"SetCurrentValue", 6.0);
    EXPECT_EQ(print(), "10 12");
    database()(u"Verify");
    EXPECT_EQ(print(), "10 12");
}

TEST_F(Sources, identifiersAreWrittenAsTheServerWritesThem)
{
    constexpr const char* id = "a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11";
    const std::string insert = std::string("insert into ids values ('") + id + "')";
    for (const KTString& connection : {getServerShop(), getMariaDbShop()}) {
        runOn(connection, {"create table ids (id uuid)", insert.c_str()});
        report = application(u"NewReport");
        tables()(u"Add", u"ids", Variant(), connection.view(), Variant(), u"odbc");
        // Makes the field wide enough for the 36 characters. On two lines, print() would join the
        // halves with a blank and the comparison would fail.
        details()(u"AddFieldObject", u"{ids.id}", 0, 0).put(u"Width", 6000);
        EXPECT_EQ(print(), id);
    }
}

TEST_F(Sources, datesAndListsAreReadInWhateverFormTheServerWritesThem)
{
    runOn(getServerShop(),
        {"create table visits (day date, moment timestamp, rooms text[])",
            "insert into visits values ('2024-03-05', '2024-03-05 10:00', '{a,b}')"});
    // With this setting the server writes 05.03.2024 for a day that the page shows as 3/5/2024.
    // Reading day and month the wrong way round would give 5/3/2024.
    const KTString connection = getServerShop() + u";ConnSettings=set datestyle to german";
    tables()(u"Add", u"visits", Variant(), connection.view(), Variant(), u"odbc");
    show({u"{visits.day}", u"{visits.moment}", u"{visits.rooms}"});
    // The list is compared as the text in which PostgreSQL writes it, so the selection and the
    // printed field have to agree on that form.
    report.put(u"RecordSelectionFormula", u"{visits.rooms} = '{a,b}'");
    EXPECT_EQ(print(), "3/5/2024 3/5/2024 10:00:00AM {a,b}");
}

TEST_F(Sources, aFunctionWithoutNamesTakesEachValue)
{
    runOn(getServerShop(),
        {"create function spans(int, int) returns setof orders language sql"
         " as 'select * from orders where id between $1 and $2'"});
    const Variant none;
    tables()(u"AddStoredProcedure", u"spans", none, server(), none, u"odbc", none, none, none, none, none,
        Variant(createObject<IDispatch>(classes::ParameterValueInfos)));
    show({u"{spans.id}"});
    // The function's arguments have no names, so they can be told apart only by position. The
    // values become 11 and 12. In the right order they include both orders; swapped, "between 12
    // and 11" would find none.
    for (const int position : {1, 2})
        report(u"ParameterFields")[position](u"SetCurrentValue", 10.0 + position);
    // The second round prints after Verify has read the function's arguments again, which must
    // leave both values where they are.
    for (int run = 0; run < 2; ++run) {
        EXPECT_EQ(print(), "11 12");
        database()(u"Verify");
        report(u"DiscardSavedData");
    }
}

TEST_F(Sources, aParameterMayHaveThousandsOfValues)
{
    // The amounts in the list are multiples of 5, so 5.00 and 20.00 are in it and 0.57 isn't. The
    // order of 5.00 shows in neither of the two cases about the city alone. It also stays out of
    // the one that doubles the amount, although 10 is in the list.
    static constexpr struct {
        const char16_t* selection;
        const char* shown;
    } cases[] = {
        {u"{orders.amount} = {?amounts}", "5.00 20.00"},
        {u"not ({orders.amount} = {?amounts})", "0.57"},
        {u"{orders.city} = {?names}", "0.57"},
        {u"not ({orders.city} = {?names})", "20.00"},
        {u"{orders.city} = {?names} or {orders.amount} * 2 = {?amounts}", "0.57 20.00"}, // which no server knows
        {u"{orders.amount} = {?ids} or {orders.id} = {?ids} or {orders.customer} = {?ids}", "0.57 5.00 20.00"},
    };
    for (const KTString& connection : {KTString(), getServerShop(), getMariaDbShop()}) {
        startReport(u"orders", connection);
        show({u"{orders.amount}"});
        report(u"RecordSortFields")(u"Add", tables()[1](u"Fields")[4], vxAscendingOrder);
        const Late amounts = report(u"ParameterFields")(u"Add", u"amounts", vxNumberField);
        const Late names = report(u"ParameterFields")(u"Add", u"names", vxStringField);
        for (const Late& parameter : {amounts, names})
            parameter.put(u"EnableMultipleValues", true);
        // The file gets more values than the servers, 40,000 against 3,000. Both counts are far
        // above what the comparison needs; the values that match are among the first few or, for
        // the city, the last.
        const int count = connection.isEmpty() ? 40'000 : 3000; // more than a formula can calculate with at once
        for (int i = 1; i <= count; ++i) {
            amounts(u"AddCurrentValue", i * 5.0);
            names(u"AddCurrentValue", text("Long name " + std::to_string(i)));
        }
        // The rows say "Bern", so the lower case letter also tests that texts are compared without
        // regard to case, by the formula as well as by each database.
        names(u"AddCurrentValue", u"bern");
        const Late ids = report(u"ParameterFields")(u"Add", u"ids", vxNumberField);
        ids.put(u"EnableMultipleValues", true);
        // The last case uses this list three times, which makes 75,000 values. It matches all
        // orders: two by their amounts, and that of 0.57 by its id of 10.
        for (int i = 1; i <= 25'000; ++i) // each list fits into a statement, but not all three
            ids(u"AddCurrentValue", i + 0.0);
        for (const auto& [selection, shown] : cases) {
            report.put(u"RecordSelectionFormula", selection);
            EXPECT_EQ(print(), shown) << connection.toUtf8() << KTString(selection).toUtf8();
        }
    }
}

TEST_F(Sources, aCommandInTheMiddleOfALinkPathGetsItsValue)
{
    report(u"ParameterFields")(u"Add", u"most", vxNumberField);
    for (int i = 0; i < 4; ++i)
        addTable(u"customers");
    database()(u"AddADOCommand", data.getConnectionText().view(), u"select id from customers where id <= {?most}");
    // The command was added last, as table 5, but the links run 1, 2, 5, 3, 4 and so lead through
    // it. Its value of 2 has to cut the whole path: of Ames, Bode and Cruz, the first two remain
    // at both ends.
    for (auto [from, to] : {std::pair(1, 2), {2, 5}, {5, 3}, {3, 4}})
        link(from, 1, to, 1);
    show({u"{customers.name}", u"{customers_3.name}"});
    report(u"ParameterFields")[1](u"AddCurrentValue", 2.0);
    EXPECT_EQ(print(), "Ames Ames Bode Bode");
}

// Returns a data object of one row, with the column "name".
static Variant makeCursor(std::u16string_view name)
{
    using Arguments = const DispatchArguments&;
    // Builds only the members that a report needs to walk through a recordset. The functions
    // capture the view and not its characters, so the text passed as the name has to outlive the
    // object; the callers pass literals.
    const Variant field = objectOf({{u"Name", [](Arguments) { return u"name"; }},
        {u"Type", [](Arguments) { return std::int32_t {vt::bstr}; }}, {u"Value", [=](Arguments) { return name; }}});
    const Variant list =
        objectOf({{u"Count", [](Arguments) { return 1; }}, {u"Item", [=](Arguments) { return field; }}});
    // The functions are copied into the object, so they share the flag through a pointer. It
    // begins as false: there is one row until MoveNext sets it, and MoveFirst resets it so that
    // the same object can be read again.
    const auto isAtEnd = std::make_shared<bool>();
    return objectOf({{u"Fields", [=](Arguments) { return list; }}, {u"EOF", [=](Arguments) { return *isAtEnd; }},
        {u"MoveNext", [=](Arguments) { return *isAtEnd = true; }},
        {u"MoveFirst", [=](Arguments) { return *isAtEnd = false; }}});
}

TEST_F(Sources, aHandleOfTheHostServesTablesWithoutADataObject)
{
    addTable(u"customers");
    show({u"{customers.name}"});
    database()(u"SetDataSource", makeCursor(u"Dee"));
    reopen();
    // A data object can't be saved with a report, so after reopening there is none, and the export
    // has to say so.
    EXPECT_THAT(exportPdf(report, folder / "x.pdf"), HasSubstr("There is no data object."));

    Ref<IModuleServices> services;
    ASSERT_EQ(getEngineClassObject(IModuleServices::classId, IModuleServices::iid, services.outUntyped()), S_OK);
    for (const char16_t* name : {u"Eve", u"Fay"}) {
        const Ref<IUnknown> cursor = Late(makeCursor(name)).as<IUnknown>();
        // The host gets a number in place of the object, and the call takes it as a 32-bit
        // integer. The token is made for this kind of object, and the logon works only with the
        // driver that reads data objects, not with "odbc".
        const auto handle = static_cast<std::int32_t>(services->tokenOf(cursor.get(), tokens::Kind::dataObject));
        EXPECT_TRUE(failed(application.tryCall(u"LogOnServerWithPrivateInfo", u"odbc", handle)));
        application(u"LogOnServerWithPrivateInfo", u"ado", handle);
        // Forgetting the token makes the number useless for a further logon, but the logon already
        // made has to hold the object itself: the print below still reads from it.
        services->forgetToken(cursor.get(), tokens::Kind::dataObject);
        EXPECT_TRUE(failed(application.tryCall(u"LogOnServerWithPrivateInfo", u"ado", handle)));
        report(u"DiscardSavedData");
        EXPECT_EQ(print(), KTString(name).toUtf8());
    }
    // A data object that the report is given directly counts more than the one from the host's
    // logon.
    database()(u"SetDataSource", makeCursor(u"Own"));
    EXPECT_EQ(print(), "Own");

    reopen();
    report(u"DiscardSavedData");
    // Two logons were made in the loop above, one for each object, so it takes two logoffs until
    // none is left that could serve the table.
    for (int logon = 0; logon < 2; ++logon)
        application(u"LogOffServer", u"ado", u"");
    EXPECT_TRUE(failed(report.tryCall(u"ReadRecords")));
}

TEST_F(Sources, aNewDataObjectReplacesTheRecordsThatWereRead)
{
    addTable(u"customers");
    show({u"{customers.name}"});
    EXPECT_EQ(print(), "Ames Bode Cruz");
    // No saved data is discarded in this test. Setting the object must itself make the records
    // that were read invalid, first for the whole database and then for one table.
    database()(u"SetDataSource", makeCursor(u"Dee"));
    EXPECT_EQ(print(), "Dee");
    tables()[1](u"SetDataSource", makeCursor(u"Eve"));
    EXPECT_EQ(tables()[1](u"ConnectionProperties")(u"Count").number(), 0);
    // A table on a data object has no connection properties. Writing its connection text back
    // unchanged must not be taken for a move that would lose the object.
    tables()[1].put(u"ConnectBufferString", tables()[1](u"ConnectBufferString"));
    EXPECT_EQ(print(), "Eve");

    tables()[1](u"SetTableLocation", u"customers", u"", server());
    EXPECT_EQ(print(), "Ada Bob Cy");
}

TEST_F(Sources, theNamesThatATableTellsSufficeForALogon)
{
    for (const char16_t* host : {u"127.0.0.1", u"localhost"}) { // where only the host's own password counts
        KTString text = getServerShop();
        text.replace(u"127.0.0.1", host);
        tables()(u"Add", u"customers", Variant(), Variant(text.view()), Variant(), u"odbc");
        show({u"{customers.name}"});
        reopen();
        const Late table = tables()[1];
        // Without a connection, the names read below must come from the report as it was saved. A
        // host uses them to ask its user for a password and passes them back, so the logon has to
        // recognise them.
        ASSERT_FALSE(table(u"TestConnectivity").isTrue());
        const Late name = table(u"LogOnServerName"), database = table(u"LogOnDatabaseName");
        application(u"LogOnServer", u"odbc", name, database, u"tester", u"secret");
        EXPECT_EQ(print(), "Ada Bob Cy");
        application(u"LogOffServer", u"odbc", name);
        EXPECT_FALSE(table(u"TestConnectivity").isTrue());
        // The loop adds a table each time and looks at the first one, so the next round needs an
        // empty report.
        report = application(u"NewReport");
    }
}

TEST_F(Sources, aDeletedPropertyLeavesNoSessionBehind)
{
    tables()(u"Add", u"customers", Variant(), getMariaDbShop().view(), Variant(), u"odbc");
    show({u"{customers.name}"});
    ASSERT_EQ(print(), "Ada Bob Cy");
    // The session of the first print may still be open and would know its database. With the
    // property gone, it must not be used for the next read, which then has to fail.
    tables()[1](u"ConnectionProperties")(u"Delete", u"Database");
    report(u"DiscardSavedData");
    EXPECT_NE(exportPdf(report, folder / "report.pdf"), "") << "No database is named any more.";
}

TEST_F(Sources, aBareNameOfAFileIsAFile)
{
    addShop();
    reopen(); // Its folder is then the one that counts.
    // The file isn't there yet, so the bare name has to be refused. The same call succeeds below,
    // once the copy lies in the report's folder.
    EXPECT_TRUE(failed(tables()[2].tryCall(u"SetTableLocation", u"live.db", u"orders", u"")));
    const ShopFile live;
    // Marks the second file: 7.00 on a page means that the orders came from live.db, and 20.00
    // that they came from the fixture's own file. The change has to be made before the file is
    // copied.
    live.run("update orders set amount = 7");
    std::filesystem::copy(live.getPath(), folder / "live.db");
    tables()[2](u"SetTableLocation", u"live.db", u"orders", u"");
    EXPECT_THAT(print(), HasSubstr("Ada 7.00"));
    // Writing back the values that the table itself tells must leave it on the same file. The same
    // holds for LogOnServerName further down.
    tables()[2](u"SetTableLocation", tables()[2](u"Location"), tables()[2](u"SubLocation"), u"");
    EXPECT_THAT(print(), HasSubstr("Ada 7.00"));
    tables()[2](u"SetLogOnInfo", text(shopFile.getPath()));
    EXPECT_THAT(print(), HasSubstr("Ada 20.00"));
    tables()[2](u"SetLogOnInfo", u"live.db");
    EXPECT_THAT(print(), HasSubstr("Ada 7.00"));
    tables()[2](u"SetLogOnInfo", tables()[2](u"LogOnServerName"));
    EXPECT_THAT(print(), HasSubstr("Ada 7.00"));

    report = application(u"NewReport");
    tables()(u"Add", u"customers", Variant(), server(), Variant(), u"odbc");
    // For a table on a server, the same kind of bare name doesn't turn into a file, and there is
    // no such place to move to.
    EXPECT_TRUE(failed(tables()[1].tryCall(u"SetTableLocation", u"elsewhere", u"customers", u"")));
}

TEST_F(Sources, aTableOnAnOpenFileMovesAloneAndOnlyToAFileThatHasIt)
{
    addShop();
    const ShopFile other;
    other.run("update orders set amount = 7; drop table customers");
    // The other file has no customers, so the move must be refused with the table left where it
    // was.
    EXPECT_EQ(tables()[1].tryPut(u"Location", text(other.getPath())), resultOf(codes::tableNotFound));
    tables()[2].put(u"Location", text(other.getPath()));
    // Both tables come from one file, but a location moves only the table it is set on. This
    // differs from ConnectBufferString, which takes along the tables that share the connection.
    EXPECT_EQ(setting(tables()[1], u"Data File").string(), shopFile.getPath());
    EXPECT_THAT(print(), HasSubstr("Ada 7.00"));
}

TEST_F(Sources, aMovedSubreportReadsAgain)
{
    addTable(u"customers");
    show({u"{customers.name}"});
    const Late object = details()(u"AddSubreportObject", u"Orders", 3200, 0);
    const Late orders = object(u"OpenSubreport");
    orders(u"Database")(u"Tables")(u"Add", text(data.getPath()), u"orders");
    orders(u"Sections")[u"D"](u"AddFieldObject", u"{orders.id}", 0, 0);
    object(u"Links")(u"Add", u"{customers.id}", u"{orders.customer}");
    const Late table = orders(u"Database")(u"Tables")[1];
    // Each of these must drop the subreport's records by itself, since the loop discards nothing.
    // They work on the subreport's table alone, while the customers of the main report stay in the
    // first file.
    const std::function<void(const std::string&)> ways[] = {
        [&](const std::string& file) { table.put(u"Location", text(file)); },
        [&](const std::string& file) { table(u"SetLogOnInfo", u"", text(file)); },
        [&](const std::string& file) { table.put(u"ConnectBufferString", text("Data File=" + file)); },
        [&](const std::string& file) { table(u"ConnectionProperties")[u"Data File"].put(u"Value", text(file)); },
    };
    for (const auto& move : ways) {
        // Goes back to the first file at the start of each round, so every way is tried in both
        // directions. There Ames has the orders 1, 2 and 4; in the shop file, customer 1 has 10
        // and 11, and the others have none.
        move(data.getPath());
        EXPECT_EQ(print(), "Ames 1.00 2.00 4.00 Bode 3.00 Cruz");
        move(shopFile.getPath());
        EXPECT_EQ(print(), "Ames 10.00 11.00 Bode Cruz");
    }
}

TEST_F(Sources, recordsFromTwoDatabasesKeepTheirOrderWhenSomeAreSelected)
{
    // Removes the order whose customer doesn't exist and adds one for Bob and one for Ada, both
    // without a city. The one for Ada has the higher id, so sorting by customer has to bring it
    // before the one for Bob.
    shopFile.run("delete from orders where customer > 3; insert into orders (id, customer) values (13, 2), (14, 1)");
    tables()(u"Add", text(shopFile.getPath()), u"orders");
    tables()(u"Add", u"customers", Variant(), server(), Variant(), u"odbc");
    // The orders are in the file and the customers on the server, so no single statement can join
    // or sort them; the report has to do it. The selection below must then leave the remaining
    // rows in the same order: 10, 11, 14.
    database()(u"Links")(u"Add", tables()[1], tables()[2], 2, 1, vxJTLeftOuter, vxLTLookupParallel, false, 0);
    report(u"RecordSortFields")(u"Add", tables()[2](u"Fields")[2], vxAscendingOrder);
    show({u"{orders.city}", u"{orders.id}"});
    EXPECT_EQ(print(), "Bern 10.00 Rome 11.00 14.00 13.00");
    report.put(u"RecordSelectionFormula", u"{customers.name} = 'Ada'");
    report(u"DiscardSavedData");
    EXPECT_EQ(print(), "Bern 10.00 Rome 11.00 14.00");
}

TEST_F(Sources, editedSQLIsTakenOrLeavesTheReportAsItWas)
{
    addShop();
    const std::string generated = report(u"SQLQueryString").string();
    // Cuts the ordering off, since a condition can't follow it. The rest is the generated
    // statement up to its joins, so the columns still fit the report's fields.
    const std::string select = generated.substr(0, generated.find("ORDER BY"));
    report.put(u"SQLQueryString", text(select + " where amount > 1"));
    EXPECT_EQ(print(), "Ada 20.00");

    report = application(u"NewReport");
    addShop();
    // The orders in this file lack the column day, which the report shows. Adding it lets the
    // table move there without losing a field, so that the report then reads from two databases.
    data.run("alter table orders add day date");
    tables()[2].put(u"Location", text(data.getPath()));
    const std::string twoDatabases = report(u"SQLQueryString").string();
    // With two databases, one statement can't stand for the whole query. The attempt has to fail
    // and leave the generated text as it was.
    EXPECT_TRUE(failed(report.tryPut(u"SQLQueryString", u"select name from customers where id = 1")));
    EXPECT_EQ(report(u"SQLQueryString").string(), twoDatabases);
}

TEST_F(Sources, anEditedOrderKeepsGroupingOnTheServer)
{
    tables()(u"Add", u"orders", Variant(), server(), Variant(), u"odbc");
    const Late customer = tables()[1](u"Fields")[2];
    report(u"AddGroup", 0, customer, vxGCAnyValue, vxAscendingOrder);
    report(u"Sections")[u"GH1"](u"AddFieldObject", u"{orders.customer}", 0, 0);
    report(u"Sections")[u"GF1"](u"AddSummaryFieldObject", u"{orders.amount}", vxSTSum, 0, 0);
    report(u"Sections")[u"D"].put(u"Suppress", true);
    report.put(u"ConvertNullFieldToDefault", false);
    report.put(u"PerformGroupingOnServer", true);
    const std::string query = report(u"SQLQueryString").string();
    ASSERT_THAT(query, HasSubstr("GROUP BY"));
    // The query ends with its ordering, so the added text becomes one more sort term. The server
    // refuses a plain amount there, because the column is neither grouped nor summed up, and the
    // former statement has to stay.
    EXPECT_TRUE(failed(report.tryPut(u"SQLQueryString", text(query + ", amount"))));
    EXPECT_EQ(report(u"SQLQueryString").string(), query);
    // An aggregate is allowed in the ordering of a grouped query. Customer 1 still gets 20.00 +
    // 0.57 = 20.57, and the statement keeps both its grouping and the added term.
    report.put(u"SQLQueryString", text(query + ", max(amount)"));
    EXPECT_EQ(print(), "1 20.57 9 5.00");
    EXPECT_THAT(report(u"SQLQueryString").string(), AllOf(HasSubstr("GROUP BY"), HasSubstr("max(amount)")));
}

TEST_F(Sources, aCommandThatTakesForEverCanBeCancelledWhileItIsAdded)
{
    // The other thread calls the report through its plain interface, which is fetched on this
    // thread before the other one starts.
    const Ref<IReport> direct = report.as<IReport>();
    const std::jthread other([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds {200});
        EXPECT_EQ(direct->CancelPrinting(), S_OK);
    });
    // The recursion has no end condition, so the call returns only if the cancel reaches the
    // database. Afterwards the report has to be usable, which the second command shows.
    const KTString endless =
        u"with recursive n(i) as (select 1 union all select i + 1 from n) select max(i) as most from n";
    EXPECT_EQ(database().tryCall(u"AddADOCommand", shopFile.getConnectionText().view(), endless.view()),
        resultOf(codes::userCancelled));
    database()(u"AddADOCommand", shopFile.getConnectionText().view(), u"select max(amount) as most from orders");
    show({u"{ado.most}"});
    EXPECT_EQ(print(), "20.00");
}

TEST_F(Sources, oneCancelEndsTheVerificationOfAReportAndItsSubreports)
{
    // The view is harmless while both reports add it and is replaced by an endless one afterwards.
    // Otherwise adding the table could already hang.
    shopFile.run("create view busy as select 1 as n");
    const Late subreport = details()(u"AddSubreportObject", u"Busy", 3200, 0)(u"OpenSubreport");
    for (const Late& owner : {report, subreport})
        owner(u"Database")(u"Tables")(u"Add", text(shopFile.getPath()), u"busy");
    shopFile.run("drop view busy; create view busy as with recursive c(i) as (select 1 union all select i + 1 from c)"
                 " select max(i) as n from c");
    const Ref<IReport> direct = report.as<IReport>();
    const std::jthread other([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds {200});
        EXPECT_EQ(direct->CancelPrinting(), S_OK);
    });
    // The thread cancels once, 200 milliseconds in. If that ended only the check of the main
    // report, the check of the subreport would run for ever. Verify itself still returns S_OK.
    EXPECT_EQ(database().tryCall(u"Verify"), S_OK);
}

TEST_F(Sources, anExpressionThatTakesForEverCanBeCancelledWhileItIsChecked)
{
    tables()(u"Add", text(shopFile.getPath()), u"orders");
    report(u"SQLExpressionFields")(
        u"Add", u"Most", u"(with recursive n(i) as (select 1 union all select i + 1 from n) select max(i) from n)");
    const Ref<IReport> direct = report.as<IReport>();
    // Cancels again and again, since it isn't known when the check of the expression begins. The
    // thread takes a stop token: the destructor of std::jthread requests the stop at the end of
    // the test and then waits for the loop to leave.
    const std::jthread other([&](const std::stop_token& stop) {
        while (!stop.stop_requested()) {
            std::this_thread::sleep_for(std::chrono::milliseconds {50});
            EXPECT_EQ(direct->CancelPrinting(), S_OK);
        }
    });
    show({u"{%Most}"});
    report(u"ReadRecords");
    EXPECT_EQ(report(u"PrintingStatus")(u"Progress").number(), vxPrintingCancelled);
}

TEST_F(Sources, aCancelEndsTheWaitForALockedTable)
{
    const struct {
        KTString connection;
        // The two servers hold a lock differently. In PostgreSQL it lasts as long as the
        // transaction, which stays busy with the sleep; in MariaDB the statement returns at once,
        // and the lock lasts until the connection ends.
        const char16_t* lock; // until it is cancelled or the connection ends
    } cases[] = {
        {getServerShop(), u"begin; lock table customers in access exclusive mode; select pg_sleep(600)"},
        {getMariaDbShop(), u"lock tables customers write"},
    };
    // Raises the time allowed after a cancel so far that running out of it can't be what ends the
    // wait. The test requires both cancelled calls together to take less than these two minutes.
    // KTAtEnd puts the old value back however the test is left.
    const plat::Milliseconds usualPatience = std::exchange(patienceAfterCancel, std::chrono::minutes(2));
    const KTAtEnd restore([&] { patienceAfterCancel = usualPatience; });
    for (const auto& [connection, lock] : cases) {
        report = application(u"NewReport");
        tables()(u"Add", u"customers", Variant(), connection.view(), Variant(), u"odbc");
        show({u"{customers.name}"});
        const auto other = openOn(connection);
        const auto locker = other->prepare(lock).take();
        // Declared after the connection and the statement, so that it is destroyed first: the
        // thread is joined before the objects it uses go away. The pause that follows gives the
        // lock time to take hold.
        const std::jthread locking([&] { (void)locker->execute({}); });
        std::this_thread::sleep_for(std::chrono::milliseconds {200});

        // Runs the work on this thread while another one cancels it after 200 milliseconds. The
        // jthread is joined when the lambda returns, so the cancel can't arrive late and hit the
        // next call.
        const auto cancelDuring = [&](const std::function<void()>& work) {
            const Ref<IReport> direct = report.as<IReport>();
            const std::jthread cancelling([&] {
                std::this_thread::sleep_for(std::chrono::milliseconds {200});
                EXPECT_EQ(direct->CancelPrinting(), S_OK);
            });
            work();
        };
        const auto start = std::chrono::steady_clock::now();
        cancelDuring([&] { report(u"ReadRecords"); });
        EXPECT_EQ(report(u"PrintingStatus")(u"Progress").number(), vxPrintingCancelled);
        cancelDuring([&] {
            database().tryCall(
                u"AddADOCommand", text("Provider=MSDASQL.1;" + connection.toUtf8()), u"select name from customers");
        });
        EXPECT_LT(std::chrono::steady_clock::now() - start, patienceAfterCancel) << "and keeps the connection";
        // Ends the sleep that holds PostgreSQL's lock. Without this, the thread would be joined
        // only after the 600 seconds were over.
        locker->cancel();
    }
}

TEST_F(Sources, aDriverThatCannotReadTheTablesIsNotKept)
{
    addShop();
    const std::string pages = print();
    // With true, the conversion needs the tables to be readable by the new driver, but they still
    // lie in a file. The failure must leave the old driver and its connection in use.
    EXPECT_TRUE(failed(database().tryCall(u"ConvertDatabaseDriver", u"ODBC - Shop", true)));
    EXPECT_EQ(tables()[1](u"DllName").string(), "vxdb_sqlite.dll");
    report(u"DiscardSavedData");
    EXPECT_EQ(print(), pages);
}

TEST_F(Sources, aTableMovesToAProcedureAndBack)
{
    tables()(u"Add", u"orders", Variant(), server(), Variant(), u"odbc");
    show({u"{orders.id}"});
    EXPECT_EQ(print(), "10 11 12");
    tables()[1].put(u"Location", u"above");
    // The procedure brings a parameter that the table didn't have, and nobody has given it a
    // value. The export must name it in its message instead of running without one. Moved back to
    // the table, the report shows all three orders again.
    EXPECT_THAT(exportPdf(report, folder / "report.pdf"), HasSubstr("'{?least_amount}' needs a value"));
    report(u"ParameterFields")[1](u"SetCurrentValue", 10.0);
    EXPECT_EQ(print(), "11");
    tables()[1].put(u"Location", u"orders");
    EXPECT_EQ(print(), "10 11 12");
}

TEST_F(Sources, aTableMovesToAQueryFile)
{
    OldQueryFile query {.database = shopFile.getPath(), .linkType = 4};
    query.addItem(2);
    query.addPrompt("Who", "Cy");
    query.addCondition(1, 1, {"{?Who}"});
    const std::string path = folder / "who.qry";
    const Tagged content = query.write();
    std::ofstream(path, std::ios::binary).write(reinterpret_cast<const char*>(content.data()), std::ssize(content));

    tables()(u"Add", text(shopFile.getPath()), u"customers");
    show({u"{customers.name}"});
    EXPECT_EQ(print(), "Ada Bob Cy");
    // The driver has to change before the location does, so that the path is opened as a query
    // file and not as a database.
    tables()[1].put(u"DllName", u"query");
    tables()[1](u"SetTableLocation", text(path), u"", u"");
    // Nobody has set the parameter yet, so the prompt's own value "Cy" is used. A current value
    // replaces it below.
    EXPECT_EQ(print(), "Cy");
    const Late who = report(u"ParameterFields")[1];
    constexpr std::int32_t ofConnection = 3;
    EXPECT_EQ(who(u"ParameterType").number(), ofConnection);
    who(u"SetCurrentValue", u"Bob");
    EXPECT_EQ(print(), "Bob");
}

TEST_F(Sources, aReportThatIsReleasedDuringACallEndsAfterIt)
{
    addOrders();
    report.put(u"EnableAsyncQuery", true);
    // The temporary reference is released at the end of this line, so the plain pointer adds no
    // owner. It is valid only as long as `report` or the running call keeps the object alive, and
    // it must not be used after the call.
    IReport* running = report.as<IReport>().get();
    // The task waits in the queue of this thread and runs while ReadRecords waits for its query,
    // which needs the asynchronous mode set above. It drops the host's references in the middle of
    // the call; the module must still count the report as in use.
    TaskQueue::ofThisThread()->post([this] {
        report = application = {};
        EXPECT_EQ(canUnloadModule(), S_FALSE);
    });
    EXPECT_EQ(running->ReadRecords(), S_OK);
    // Shows that the task really ran during the call. Only after the call has returned may the
    // last object go and the module be unloaded.
    EXPECT_FALSE(report.object());
    EXPECT_EQ(canUnloadModule(), S_OK);
}

TEST_F(Sources, tablesStayWhileTheHostMapsTheirFields)
{
    addOrders();
    // The renamed column no longer fits the report's field, so Verify has to ask the host through
    // the event. Within that event, the handler tries to change a table that Verify is working on,
    // and has to be refused.
    data.run("alter table orders rename column amount to total");
    report.put(u"FieldMappingType", vxEventFieldMapping);
    HResult moved = S_OK;
    const ReportEvent event(report, IReportEvent::FieldMapping,
        [&](std::vector<Variant>&) { moved = tables()[1].tryPut(u"Name", u"sales"); });
    database()(u"Verify");
    EXPECT_EQ(moved, E_ACCESSDENIED);
    EXPECT_EQ(tables()(u"Count").number(), 1);
}

TEST_F(Sources, aFractionInAnIntegerColumnIsKept)
{
    // SQLite stores 12.5 even in a column declared as integer. The report must not trust the
    // declared type and cut the value to 12.
    shopFile.run("create table odd (n integer); insert into odd values (3), (12.5), (4)");
    tables()(u"Add", text(shopFile.getPath()), u"odd");
    show({u"{odd.n}"});
    EXPECT_EQ(print(), "3.00 12.50 4.00");
    report(u"RecordSortFields")(u"Add", tables()[1](u"Fields")[1], vxDescendingOrder);
    // The order also shows that the values are compared as numbers: as texts, 4 and 3 would come
    // before 12.5.
    EXPECT_EQ(print(), "12.50 4.00 3.00");
}

TEST_F(Sources, aColumnThatNoFieldCanShowIsNamed)
{
    runOn(getMariaDbShop(),
        {"create or replace table bits (n bit(12), b binary(2))", "insert into bits values (b'100000000001', 'ab')"});
    tables()(u"Add", u"bits", Variant(), getMariaDbShop().view(), Variant(), u"odbc");
    EXPECT_EQ(details().invoke(u"AddFieldObject", CallKind::method, {u"{bits.b}", 0, 0}).error,
        "Error in File {bits.b}:\nInvalid value type.");
    show({u"{bits.n}"});
    // The twelve bits have their first and last set, which makes 2048 + 1 = 2049. The binary
    // column beside it has no type that a field can show, so placing it is refused with the
    // column's name.
    EXPECT_EQ(print(), "2,049.00");
}

// A command gives the same rows as the statement with the value in place of its parameter.
TEST_F(Sources, aParameterCanStandWhereverItsValueCan)
{
    const char* const setUp[] = {"drop table if exists sales",
        "create table sales (id int, pieces int, price numeric(9, 4), code varchar(20), day date)",
        "insert into sales values (1, 100, 0.1, 'INV-100000', '2024-01-31'), (2, 7, 0.007, 'A', '2024-01-05')"};
    const KTString places[] = {getServerShop(), getMariaDbShop(), data.getConnectionText()};
    for (const char* statement : setUp) {
        runOn(places[0], {statement});
        runOn(places[1], {statement});
        data.run(statement);
    }
    const Variant day = VariantDate {45322}; // 31 January 2024
    const struct {
        const char16_t* sql;
        // The type is part of each case because the same value may come as a number, a currency or
        // a text. The divisions show whether a number stays a decimal: 0.1 * 1000 * (1 + 19 / 100)
        // is 119, but only 100 if 19 / 100 is cut to 0.
        VXFieldValueType type;
        // Whole numbers must also look whole where they meet a text: 100000 has to match
        // 'INV-100000', so neither 100000.0 nor an exponent will do. 9,999,999,999 doesn't fit
        // into 32 bits, although the column beside it is an int.
        Variant value;
        const char* expected;
        // Marks the statements that all three databases understand. The others run only on the
        // first place, PostgreSQL, whose functions and operators they use.
        bool isForAll = false;
    } cases[] = {
        {u"select id x from sales where price = {?p} and code <> 'INV-{?p}'", vxNumberField, 0.007, "2", true},
        {u"select id x from sales where code = 'INV-{?p}'", vxNumberField, 100000.0, "1", true},
        {u"select id x from sales where cast(substr(code, 5) as char(6)) = {?p}", vxNumberField, 100000.0, "1", true},
        {u"select pieces * {?p} x from sales where pieces > {?p}", vxNumberField, 10.5, "1,050"},
        {u"select id x from sales where pieces < {?p} and id = 2", vxNumberField, 9'999'999'999.0, "2", true},
        {u"select price * 1000 * (1 + {?p} / 100) x from sales where {?p} is null or id = 1", vxNumberField, 19.0,
            "119"},
        {u"-- with VAT\nselect concat(price * 1000 * (1 + {?p} / 100), ';') x from sales where id = 1;", vxNumberField,
            19.0, "119"},
        {u"(select price * 1000 * (1 + {?p} / 100) x from sales where id = 1) union all (select 1 where {?p} is null)",
            vxNumberField, 19.0, "119"},
        {u"select price * 1000 * ((100 - coalesce({?p}, 0)) / 100) x from sales where id = 1", vxNumberField, 10.0,
            "90", true},
        {u"select round(price * 5 * {?p}, 2) * 100 x from sales where id = 1", vxNumberField, 0.25, "13", true},
        {u"select round(price * 1000 * (1 + {?p} / 100), {?p}) * 1 x from sales where id = 1", vxNumberField, 1.0,
            "101", true},
        {u"select sum(case when day < current_date - {?p} then 100 end) * (1 + {?p} / 100) x from sales where id = 1",
            vxNumberField, 19.0, "119"},
        {u"select pieces * (1 + {?p} / 100) x from sales where id = 1", vxStringField, u"19", "119", true},
        {u"select id x from sales where cast(substr(code, 5) as char(6)) in ('x', {?p})", vxNumberField, 100000.0, "1",
            true},
        {u"select id x from sales where cast({?p} - 1 as char(4)) = '2023' and id = 4 / 2", vxNumberField, 2024.0, "2",
            true},
        {u"select id x from sales join (select {?p} n) t on cast(n as char(6)) = substr(code, 5)", vxNumberField,
            100000.0, "1", true},
        {u"select id x from sales join (select {?p} - 1 as n) t on cast(t.n as char(6)) = '2023' and id = 4 / 2",
            vxNumberField, 2024.0, "2", true},
        {u"with t(m, n) as (select {?p}, {?p}) select 1 x from t where cast(n as char(4)) = '2024' and m / 5 > 404",
            vxNumberField, 2024.0, "1", true},
        {u"with t as (select {?p} n) select 200 * (1 + t.n / 100) x from t where t.n > 0", vxNumberField, 19.0, "238",
            true},
        {u"select price * 1000 * (case {?p} when '2' then 50 else 100 end) / 100 x from sales where id = 1",
            vxStringField, u"2", "50", true},
        {u"select * from (select id, {?p} x from sales) t where id = 2 / 2", vxStringField, u"019", "019", true},
        {u"select cast({?p} as char(4)) x from sales where id = 4 / 2", vxNumberField, 2024.0, "2024", true},
        {u"select id x from sales where cast(substr(code, 5) as char(6)) = {?p}", vxCurrencyField, 100000.0, "1", true},
        {u"select case when price < 1 then {?p} else 0 end x from sales where id = 1", vxNumberField, 4.9, "4.90",
            true},
        {u"select coalesce(nullif(pieces, 100), {?p}) x from sales where id = 1", vxCurrencyField, 4.9, "4.90", true},
        {u"select {?p} x", vxNumberField, 7.7, "7.70", true},
        {u"select max(case when id = 1 then {?p} else '7' end) x from sales", vxNumberField, 13.0, "13"},
        {u"select greatest({?p}, max(n)) x from (select {?p} n union all select '7') t", vxNumberField, 13.0, "13"},
        {u"select sum(case when substr(code, 5) = {?p} then pieces end) / 4 x from sales", vxNumberField, 100000.0,
            "25"},
        {u"select id x from sales where day = date '2024-01-17' + 7 * {?p}", vxNumberField, 2.0, "1"},
        {u"select 100 * (1 + {?p} / 100) x from sales where day < current_date - 7 * {?p} and id = 1", vxNumberField,
            19.0, "119"},
        {u"(select 200 * (1 + {?p} / 100) x) union (select 238);", vxNumberField, 19.0, "238"},
        {u"select 200 * (1 + n / 100) x from (select {?p} n) t where make_date(2024, 1, {?p}) = date '2024-01-19'",
            vxNumberField, 19.0, "238"},
        {u"select {?p} x", vxDateField, day, "1/31/2024"},
        {u"select id x from sales where numrange(0, price) @> {?p} / 10.0 and id = 1", vxNumberField, 0.5, "1"},
        {u"select id x from sales where numrange(0, 5) @> {?p} and id = 1", vxNumberField, 2.5, "1"},
        {u"select (array[{?p}, pieces])[1] / 2 x from sales where id = 1", vxNumberField, 7.0, "3.50"},
        {u"select count(distinct n / 3) x from generate_series(0, {?p} - 1) n", vxNumberField, 7.0, "3"},
        {u"select count(distinct n / 3) x from generate_series({?p}, {?p} + 1) n", vxNumberField, 7.0, "1"},
        {u"select count(distinct n / 3) x from generate_series(0, least(({?p} - 1), 20)) n", vxNumberField, 7.0, "3"},
        {u"select max(n) x from generate_series(1, 2, {?p}) n", vxNumberField, 0.4, "1.80"},
        {u"select id x from sales where {?p} is null or day = {?p}", vxStringField, u"2024-01-05", "2"},
        {u"select concat({?p}, code) x from sales where id = 2", vxStringField, u"B", "BA"},
        {u"select id x from sales where day between date_trunc('month', {?p}) and {?p} - 7", vxDateField, day, "2"},
        {u"select id x from sales where day = current_date - {?p} or id = 2", vxNumberField, 30.0, "2"},
        {u"select id x from sales where code > {?p} and id = 2", vxDateField, day, "2"}, // a text
        {u"select substring(code, {?p}) x from sales where id = 1", vxNumberField, 5.0, "100000", true},
        {u"select substring(code from {?p} for {?p}) x from sales where id = 1", vxNumberField, 3.0, "V-1"},
        {u"select cast('{\"2024\": {\"sum\": 7}}' as json)->{?p}->>'sum' x", vxNumberField, 2024.0, "7"},
    };
    for (const auto& [sql, type, value, expected, isForAll] : cases) {
        for (const KTString& place : std::span(places, isForAll ? std::size(places) : 1)) {
            SCOPED_TRACE(KTString(sql).toUtf8() + " on " + place.toUtf8());
            report = application(u"NewReport");
            report(u"ParameterFields")(u"Add", u"p", +type)(u"SetCurrentValue", value);
            showCommand(place, sql);
            const std::string shown = print();
            // Cuts the text at the first ".00", so that "119.00" and a text with more decimals
            // both compare as "119". Without such a part, find returns npos and the whole text
            // remains, as with "4.90".
            EXPECT_EQ(shown.substr(0, shown.find(".00")), expected);
        }
    }
}

// PostgreSQL would take it for seconds.
TEST_F(Sources, aNumberIsNoInterval)
{
    for (const char16_t* sql : {u"select now() + {?Days} x", u"select 1 x where now() - current_date > {?Days}"}) {
        report = application(u"NewReport");
        report(u"ParameterFields")(u"Add", u"Days", +vxNumberField)(u"SetCurrentValue", 14.0);
        const KTString place = KTString(u"Provider=MSDASQL.1;") + getServerShop();
        // The parameter has to reach the server as a number, and then there is no operator that
        // adds it to a time. This refusal is the wanted result; a quiet success would be 14
        // seconds where the name speaks of days.
        const auto outcome = database().invoke(u"AddADOCommand", CallKind::method, {place.view(), sql});
        EXPECT_THAT(outcome.error, HasSubstr("operator does not exist"));
    }
}

// The first run reads by a cursor, and the next ones don't.
TEST_F(Sources, aDateTimeBesideADateIsOne)
{
    runOn(getServerShop(),
        {"drop table if exists bills", "create table bills (id int, due date)",
            "insert into bills values (1, '2024-01-31'), (2, '2024-01-05')"});
    const struct {
        const char16_t* sql;
        const char* expected;
    } cases[] = {
        {u"select id x from bills where {?AsOf} - due > {?Days}", "2"},
        {u"select least({?AsOf}, due + 60) - due x from bills where id = 2", "26"},
        {u"select id x from bills where {?AsOf} is null or due >= {?AsOf}", "1"},
        {u"select to_char({?AsOf} + interval '1 month', 'DD.MM.YYYY HH24') x", "29.02.2024 12"},
        {u"select id x from bills where {?AsOf} between '2024-01-31 12:00' and '2024-1-31 12:00' and id = 1", "1"},
        {u"select to_char({?AsOf}, 'DD.MM.: ') || id x from bills where {?AsOf} - due > {?Days}", "31.01.: 2"},
        {u"select 1 x where timestamptz '2024-01-31 11:30+00' > {?AsOf} at time zone 'Europe/Berlin'", "1"},
    };
    for (const auto& [sql, expected] : cases) {
        SCOPED_TRACE(KTString(sql).toUtf8());
        report = application(u"NewReport");
        // 45322.5 is 31 January 2024 at noon. Half a day matters: a month later it must still be
        // 12 o'clock, and from 5 January it is more than 26 days, so with a limit of 14 only the
        // second bill is found.
        report(u"ParameterFields")(u"Add", u"AsOf", +vxDateTimeField)(u"SetCurrentValue", VariantDate {45322.5});
        report(u"ParameterFields")(u"Add", u"Days", +vxNumberField)(u"SetCurrentValue", 14.0);
        showCommand(getServerShop(), sql);
        for (int run = 0; run < 3; ++run) {
            report(u"DiscardSavedData");
            EXPECT_EQ(print(), expected);
        }
    }
}

TEST_F(Sources, aNumberThatComesLaterIsADecimalInAllColumns)
{
    for (const KTString& place : {getServerShop(), getMariaDbShop()}) {
        runOn(place, {"drop table if exists stock", "create table stock (sold int)", "insert into stock values (130)"});
        for (const bool comesWithCommand : {false, true}) {
            if (comesWithCommand && place == getMariaDbShop()) // which takes it for an integer without a value
                continue;
            SCOPED_TRACE(place.toUtf8() + (comesWithCommand ? " with the command" : " before it"));
            report = application(u"NewReport");
            for (const char16_t* name : {u"Vat", u"Least"}) {
                if (!comesWithCommand)
                    report(u"ParameterFields")(u"Add", name, +vxNumberField);
            }
            // 130 * (1 + 19 / 100) must be 154.70 and not 130. In the second column, nullif turns
            // the 130 into null, so the value of 7.5 is shown and must keep its decimal although
            // the column beside it is an int.
            database()(u"AddADOCommand", (KTString(u"Provider=MSDASQL.1;") + place).view(),
                u"select sold * (1 + {?Vat} / 100) x, coalesce(nullif(sold, 130), {?Least}) y from stock");
            show({u"{ado.x}", u"{ado.y}"});
            report(u"ParameterFields")[1](u"SetCurrentValue", 19.0, +vxNumberField);
            report(u"ParameterFields")[2](u"SetCurrentValue", 7.5, +vxNumberField);
            EXPECT_EQ(print(), "154.70 7.50");
        }
    }
}

TEST_F(Sources, aNumberThatComesLaterStandsInTextsAndFactors)
{
    // Vat stands in a text as well as in a calculation. In the text it must read 7.5, without
    // added zeros, and 40 * 7.5 / 100 gives 3.00.
    database()(u"AddADOCommand", (KTString(u"Provider=MSDASQL.1;") + getServerShop()).view(),
        u"select concat({?Vat}, '%: ', round(40 * coalesce({?Vat}, 19) / 100, 2)) x"
        u" where 'Abel' = {?Name} and current_date > {?From}");
    show({u"{ado.x}"});
    const Late parameters = report(u"ParameterFields");
    parameters[1](u"SetCurrentValue", 7.5, +vxNumberField);
    parameters[2](u"SetCurrentValue", u"Abel");
    parameters[3](u"SetCurrentValue", VariantDate {45322}, +vxDateField);
    EXPECT_EQ(print(), "7.5%: 3.00");
}

TEST_F(Sources, numbersAreComparedBesideAFunctionOfWholeNumbers)
{
    // left() needs a whole number, which must not turn the comparison beside it into one of texts:
    // 3 is less than 12, but '3' comes after '12'.
    for (const char16_t* sql : {u"select left('yes', {?Month}) x where {?Month} < {?Until}",
             u"select left('yes', {?Month}) x where {?Month} between {?Month} and {?Until}",
             u"select left('yes', {?Month}) x where greatest({?Month}, {?Until}) = {?Until}",
             u"select 'yes' x where '' || {?Month} <> {?Until}", u"select 'yes' x where {?Month} < '12'"}) {
        report = application(u"NewReport");
        report(u"ParameterFields")(u"Add", u"Month", +vxNumberField)(u"SetCurrentValue", 3.0);
        report(u"ParameterFields")(u"Add", u"Until", +vxNumberField)(u"SetCurrentValue", 12.0);
        showCommand(getServerShop(), sql);
        EXPECT_EQ(print(), "yes") << KTString(sql).toUtf8();
    }
}

TEST_F(Sources, mariaDbCountsWithTheDecimalsOfAParameter)
{
    const std::pair<const char16_t*, const char*> cases[] = {
        {u"select if(3 < {?Fee}, {?Fee}, 0) x", "4.90"},
        {u"select case when 3 < {?Fee} then ({?Fee}) else 0 end x", "4.90"},
        {u"select max(x) x from (select 0 x union all select {?Fee}) fees", "4.90"},
        {u"(select 0 x) union all (select {?Fee});", "4.90"},
        {u"select round(1.005 + {?Fee}, 2) x", "5.91"},
    };
    for (const auto& [sql, expected] : cases) {
        SCOPED_TRACE(KTString(sql).toUtf8());
        report = application(u"NewReport");
        report(u"ParameterFields")(u"Add", u"Fee", +vxNumberField)(u"SetCurrentValue", 4.9);
        showCommand(getMariaDbShop(), sql);
        // The case with the union of rows also prints the 0, so only a part is compared. In the
        // last one, 1.005 + 4.9 is 5.905 and rounds to 5.91; fewer decimals for the parameter
        // would lose this.
        EXPECT_THAT(print(), HasSubstr(expected));
    }
}

// It describes a text as if the parameter in it were empty.
TEST_F(Sources, mariaDbShowsAParameterWhole)
{
    for (const char16_t* sql :
        {u"select concat(title, a.id) x from (select 1 id) a join (select 1 id) b on a.id = b.id,"
         u" (select concat({?Title}, ' ') title) c",
            u"select 'a' x from (select 1 id) a where id = 2 union (select concat({?Title}, ' 1'))"}) {
        report = application(u"NewReport");
        report(u"ParameterFields")(u"Add", u"Title", +vxStringField)(
            u"SetCurrentValue", u"First reminder for all of us");
        // With an empty title, the server would describe a text that holds little more than a
        // blank and a number. Room for only that much would cut the reminder off.
        showCommand(getMariaDbShop(), sql);
        EXPECT_EQ(print(), "First reminder for all of us 1");
    }
}

TEST_F(Sources, theParameterOfACommandBecomesWhatItIsLinkedTo)
{
    for (const KTString& server : {getServerShop(), getMariaDbShop()}) {
        runOn(server,
            {"drop table if exists dues",
                "create table dues (id int, due date, total numeric(9, 2), note text, paid timestamp, late boolean)",
                "insert into dues values (1, '2024-01-31', 7.5, 'paid', '2024-01-31 10:15:00', false),"
                " (2, '2024-01-05', 12, 'late', '2024-01-31 17:00:00', true)"});
        const KTString place = KTString(u"Provider=MSDASQL.1;") + server;
        for (const auto& [column, sql] : {std::pair {u"{ado.id}", u"select concat(id, 0) x from dues where id = {?p}"},
                 {u"{ado.due}", u"select concat(id, 0) x from dues where due = {?p}"},
                 {u"{ado.total}", u"select concat(id, 0) x from dues where total = {?p}"},
                 {u"{ado.paid}", u"select concat(id, 0) x from dues where paid = {?p}"},
                 {u"{ado.note}", u"select concat(id, 0) x from dues where note = {?p}"}}) {
            report = application(u"NewReport");
            database()(u"AddADOCommand", place.view(), u"select * from dues order by id");
            const Late object = details()(u"AddSubreportObject", u"Bill", 0, 0);
            const Late sub = object(u"OpenSubreport");
            sub(u"Database")(u"AddADOCommand", place.view(), sql);
            sub(u"Sections")[u"D"](u"AddFieldObject", u"{ado.x}", 0, 0);
            // Looks the links up on each call, because the test reopens the report in between and
            // the objects fetched before belong to the former one. Position 1 is the subreport,
            // the only object in the detail section.
            auto link = [&](std::initializer_list<const char16_t*> columns) { // each in place of the one before
                const Late links = details()(u"ReportObjects")[1](u"Links");
                for (const char16_t* linked : columns) {
                    if (links(u"Count").number() > 0)
                        links(u"Delete", 1);
                    links(u"Add", linked, u"{?p}");
                }
            };
            // Links the parameter to the column, then to the date, then to the column again, so
            // its type has to change each time and must not stay that of an earlier link.
            // concat(id, 0) turns the ids 1 and 2 into "10" and "20".
            link({column, u"{ado.due}", column});
            EXPECT_EQ(print(), "10 20") << KTString(column).toUtf8();
            sub(u"Database")(u"Verify");
            EXPECT_EQ(print(), "10 20") << KTString(column).toUtf8();
            // Saves the report while the parameter is linked to the boolean column, so that it
            // comes back with that type. The last link has to replace a type that was read from a
            // file.
            link({u"{ado.late}"});
            report(u"DiscardSavedData");
            reopen();
            tables()[1](u"SetLogOnInfo", u"", u"", u"", u"secret");
            link({column});
            EXPECT_EQ(print(), "10 20") << KTString(column).toUtf8();
        }
    }
}

TEST_F(Sources, aStatementTakesTheValuesOfAColumnThatChanged)
{
    const char* const values = "insert into moved values (1, '2026-01-05'), (2, '2026-02-06')";
    const char* const codes = "insert into moved values (1, '0700'), (2, '0800')";
    // Each case changes the column's type while the report is open: a date gets a time of nine
    // o'clock, and the text '0700' becomes the number 700. Both statements read the same table, so
    // the parameter has to follow the new type for the rows to match.
    for (const auto& [type, inserted, change] :
        {std::tuple {"date", values, "alter at type timestamp using at + time '09:00'"},
            {"varchar(10)", codes, "alter at type int using at::int"}}) {
        SCOPED_TRACE(type);
        runOn(getServerShop(),
            {"drop table if exists moved", (std::string("create table moved (id int, at ") + type + ")").c_str(),
                inserted});
        report = application(u"NewReport");
        linkCommands(
            u"select id, at from moved order by id", u"select concat(id, 0) x from moved where at = {?p}", u"{ado.at}");
        EXPECT_EQ(print(), "10 20");
        runOn(getServerShop(), {(std::string("alter table moved ") + change).c_str()});
        report(u"DiscardSavedData");
        database()(u"Verify");
        EXPECT_EQ(print(), "10 20");
    }
}

TEST_F(Sources, aLinkBetweenTablesFollowsTheirColumns)
{
    // Makes both tables anew with the same keys and with names from their first letters: t1 and t2
    // for the tours, j1 and j2 for the jobs. Each tour must find exactly the job with its own
    // number, before the change of type and after it.
    auto fill = [&](const std::string& type, const std::string& first, const std::string& second) {
        for (const std::string table : {"tours", "jobs"}) {
            data.run(("drop table if exists " + table).c_str());
            data.run(("create table " + table + " (name varchar(5), k " + type + ")").c_str());
            const std::string name = "('" + table.substr(0, 1);
            data.run(
                ("insert into " + table + " values " + name + "1', " + first + "), " + name + "2', " + second + ")")
                    .c_str());
        }
    };
    const struct {
        const char *type, *first, *second, *later, *firstLater, *secondLater;
    } cases[] = {
        {"date", "'2026-01-05'", "'2026-01-06'", "timestamp", "'2026-01-05 08:00:00'", "'2026-01-05 14:00:00'"},
        {"int", "7", "8", "varchar(5)", "'A7'", "'A8'"},
        {"varchar(5)", "'7'", "'8'", "int", "7", "8"},
        {"boolean", "1", "0", "smallint", "1", "2"},
    };
    for (const auto& [type, first, second, later, firstLater, secondLater] : cases) {
        SCOPED_TRACE(type);
        fill(type, first, second);
        report = application(u"NewReport");
        tables()(u"Add", text(data.getPath()), u"tours");
        details()(u"AddFieldObject", u"{tours.name}", 0, 0);
        const Late object = details()(u"AddSubreportObject", u"Jobs", 1000, 0);
        const Late sub = object(u"OpenSubreport");
        sub(u"Database")(u"Tables")(u"Add", text(data.getPath()), u"jobs");
        sub(u"Sections")[u"D"](u"AddFieldObject", u"{jobs.name}", 0, 0);
        object(u"Links")(u"Add", u"{tours.k}", u"{jobs.k}");
        EXPECT_EQ(print(), "t1 j1 t2 j2");
        fill(later, firstLater, secondLater);
        report(u"DiscardSavedData");
        database()(u"Verify");
        // The subreport has its own tables and is verified on its own here, so that both ends of
        // the link know the new type before the rows are compared.
        sub(u"Database")(u"Verify");
        EXPECT_EQ(print(), "t1 j1 t2 j2");
    }
}

TEST_F(Sources, aDayThatTheHostGivesSelectsAllItsTimes)
{
    data.run("create table jobs (name varchar(5), at timestamp)");
    data.run("insert into jobs values ('j1', '2024-01-05 08:00:00'), ('j2', '2024-01-05 14:00:00'),"
             "('j3', '2024-01-06 00:00:00')");
    for (const char16_t* linked : {u"{?day}", u"{@Day}"}) {
        report = application(u"NewReport");
        report(u"ParameterFields")(u"Add", u"day", +vxDateField);
        report(u"FormulaFields")(u"Add", u"Day", u"{?day}");
        const Late object = details()(u"AddSubreportObject", u"Jobs", 0, 0);
        const Late sub = object(u"OpenSubreport");
        sub(u"Database")(u"Tables")(u"Add", text(data.getPath()), u"jobs");
        sub(u"Sections")[u"D"](u"AddFieldObject", u"{jobs.name}", 0, 0);
        object(u"Links")(u"Add", linked, u"{jobs.at}");
        // 45296 is 5 January 2024. The day has to cover the jobs at 8:00 and at 14:00 but not the
        // one at midnight of the 6th. This holds also when the parameter has been made a date with
        // time, whose value is then just the first moment of the day.
        constexpr VariantDate fifth {45296};
        for (const VXFieldValueType type : {vxDateField, vxDateTimeField, vxDateField}) {
            report(u"ParameterFields")[1](u"SetCurrentValue", fifth, +type);
            report(u"DiscardSavedData");
            EXPECT_EQ(print(), "j1 j2") << type;
        }
    }
}

TEST_F(Sources, aFormulaGoesOnWithABooleanThatBecameANumber)
{
    for (const auto& [type, formula, change] :
        {std::tuple {"boolean", u"if {?p} then 'late' else 'paid'", "alter late type smallint using late::int"},
            {"int", u"if {?p} = 1 then 'late' else 'paid'", "alter late type boolean using late = 1"}}) {
        SCOPED_TRACE(type);
        runOn(getServerShop(),
            {"drop table if exists moved", (std::string("create table moved (id int, late ") + type + ")").c_str(),
                "insert into moved values (1, '1'), (2, '0')"});
        report = application(u"NewReport");
        const Late sub = linkCommands(u"select id, late from moved order by id",
            u"select concat(id, 0) x from moved where late = {?p}", u"{ado.late}");
        // The formula was written for the type that the column had at first: a boolean used as a
        // condition, or a number compared with 1. It isn't touched after the change and has to
        // give the same words with the other type.
        sub(u"FormulaFields")(u"Add", u"Late", formula);
        sub(u"Sections")[u"D"](u"AddFieldObject", u"{@Late}", 3000, 0);
        EXPECT_EQ(print(), "10 late 20 paid");
        runOn(getServerShop(), {(std::string("alter table moved ") + change).c_str()});
        report(u"DiscardSavedData");
        database()(u"Verify");
        EXPECT_EQ(print(), "10 late 20 paid");
    }
}

TEST_F(Sources, aSubreportThatIsReadAgainKeepsTheTypeOfItsLink)
{
    data.run("create table jobs (id int, name varchar(10))");
    data.run("insert into jobs values (1, 'Ada'), (2, 'Bob')");
    const std::string part = folder / "part.rpt";
    report = application(u"NewReport");
    showCommand(data.getConnectionText(), u"select name x from jobs where id = {?p}");
    // The part is saved while its parameter has neither a value nor a declared type. It gets one
    // only through the link in the main report below.
    report(u"SaveAs", text(part), +vxDefaultFileFormat);

    report = application(u"NewReport");
    database()(u"AddADOCommand", data.getConnectionText().view(), u"select id from jobs order by id");
    const Late object = details()(u"ImportSubreport", text(part), 0, 0);
    object(u"Links")(u"Add", u"{ado.id}", u"{?p}");
    EXPECT_EQ(print(), "Ada Bob");
    // Reads the part from its file again, where the parameter is still without a type. The type
    // that came from the linked id must be kept, or the subreport would no longer find its rows.
    EXPECT_TRUE(object(u"ReimportSubreport").isTrue());
    report(u"DiscardSavedData");
    EXPECT_EQ(print(), "Ada Bob");
}

// It describes texts of a derived table as endless once a parameter may be a part of them.
TEST_F(Sources, mariaDbLinksAGroupedCommandToOneWithAParameter)
{
    runOn(getMariaDbShop(),
        {"create or replace table marks (pupil varchar(10), mark int)",
            "insert into marks values ('Ada', 1), ('Ben', 2), ('Ada', 2)",
            "create or replace table absences (pupil varchar(10), hours int)",
            "insert into absences values ('Ada', 10), ('Ben', 2)"});
    // The second form multiplies and divides by the same 5, so both forms give the same hours.
    // Ada's marks add up to 3 and her 10 hours are above the limit, while Ben's 2 are not.
    for (const char16_t* hours : {u"hours", u"hours * {?Least} / 5"}) {
        report = application(u"NewReport");
        report(u"ParameterFields")(u"Add", u"Least", +vxNumberField)(u"SetCurrentValue", 5.0);
        for (const KTString& sql : {KTString(u"select pupil, sum(mark) x from marks group by pupil"),
                 u"select pupil, " + KTString(hours) + u" y from absences where hours > {?Least}"})
            database()(u"AddADOCommand", (KTString(u"Provider=MSDASQL.1;") + getMariaDbShop()).view(), sql.view());
        database()(u"Links")(u"Add", tables()[1], tables()[2], u"{ado.pupil}", u"{ado_1.pupil}", +vxJTEqual,
            +vxLTLookupParallel, false, 0);
        show({u"{ado.pupil}", u"{ado.x}", u"{ado_1.y}"});
        EXPECT_THAT(print(), HasSubstr("Ada 3.00 10"));
    }
}

TEST_F(Sources, sqliteFormatsWholeNumbersBesideADivision)
{
    // Each statement has a division with decimals, which must not make the year a decimal as well:
    // SQLite would then write it as 2024.0 in the text.
    for (const char16_t* sql :
        {u"select printf('%s: %.2f', {?Year}, 3 / 12.0) x", u"select format('%s: %.2f', {?Year}, 3 / 12.0) x",
            u"select replace('#: 0.25', '#', {?Year}) x where 3 / 12.0"}) {
        report = application(u"NewReport");
        report(u"ParameterFields")(u"Add", u"Year", +vxNumberField)(u"SetCurrentValue", 2024.0);
        showCommand(data.getConnectionText(), sql);
        EXPECT_EQ(print(), "2024: 0.25") << KTString(sql).toUtf8();
    }
}

// PostgreSQL needs the types of some parameters before they have values.
TEST_F(Sources, parametersOfACommandMayBeEmptyAtFirst)
{
    struct Parameter {
        const char16_t* name;
        VXFieldValueType type;
        Variant value;
    };
    const Variant first = VariantDate {45292}, last = VariantDate {45323}; // of January 2024, and of February
    // From 1 January to 1 February are 31 days, so 31 * 24 = 744 hours. The remainder of 7.5 by 4
    // is 3.50, for which both numbers must stay decimals.
    const struct {
        const char16_t* sql;
        std::vector<Parameter> parameters;
        const char* expected;
    } cases[] = {
        {u"select extract(epoch from ({?To} - {?From})) / 3600 x",
            {{u"To", vxDateTimeField, last}, {u"From", vxDateTimeField, first}}, "744.00"},
        {u"select {?Sum} % {?Part} x from orders where day < {?Day} and id = 10",
            {{u"Sum", vxNumberField, 7.5}, {u"Part", vxNumberField, 4.0}, {u"Day", vxDateField, last}}, "3.50"},
        {u"with p as (select {?From} a, {?To} b) select id * 0.5 x from orders, p where day between a and b and id = "
         u"10",
            {{u"From", vxDateField, first}, {u"To", vxDateField, last}}, "5.00"},
    };
    for (const auto& [sql, parameters, expected] : cases) {
        for (const bool comeWithCommand : {false, true}) {
            SCOPED_TRACE(KTString(sql).toUtf8() + (comeWithCommand ? " with it" : " before it"));
            report = application(u"NewReport");
            for (const Parameter& parameter : parameters) {
                if (!comeWithCommand)
                    report(u"ParameterFields")(u"Add", parameter.name, +parameter.type);
            }
            showCommand(getServerShop(), sql);
            // The parameters of each case are listed in the order in which its statement mentions
            // them. The positions therefore fit whether the test has added them itself or the
            // command has brought them.
            for (int i = 0; i < std::ssize(parameters); ++i)
                report(u"ParameterFields")[i + 1](u"SetCurrentValue", parameters[i].value, +parameters[i].type);
            EXPECT_EQ(print(), expected);
        }
    }
}

TEST_F(Sources, anExpressionDividesTheParameterOfACommand)
{
    report(u"ParameterFields")(u"Add", u"Vat", +vxNumberField)(u"SetCurrentValue", 19.0);
    database()(u"AddADOCommand", data.getConnectionText().view(), u"select {?Vat} as vat");
    // The expression divides a column that is nothing but the parameter. If SQLite got 19 as a
    // whole number, 19 / 100 would be 0 and the result 200 instead of 238.
    report(u"SQLExpressionFields")(u"Add", u"x", u"200 * (1 + ado.vat / 100)");
    show({u"{%x}"});
    EXPECT_THAT(print(), HasSubstr("238"));
}

// PostgreSQL needs to be told the type of the date. The rate stays a decimal beside it.
TEST_F(Sources, aCommandAddsDaysToOneParameterAndDividesAnother)
{
    // 45322 is 31 January 2024, so the day after it is later than the date in the condition, and
    // the single row is kept.
    report(u"ParameterFields")(u"Add", u"To", +vxDateField)(u"SetCurrentValue", VariantDate {45322});
    report(u"ParameterFields")(u"Add", u"Vat", +vxNumberField)(u"SetCurrentValue", 19.0);
    showCommand(getServerShop(),
        u"with rates as (select {?Vat} vat) select 200 * (1 + vat / 100) x from rates"
        u" where date '2024-01-31' < {?To} + 1");
    EXPECT_EQ(print(), "238.00");
}

// PostgreSQL itself compares none of these.
TEST_F(Sources, columnsOfAnyTypesCanBeLinked)
{
    runOn(getServerShop(),
        {"create type state as enum ('new', 'paid')",
            "create table kinds (number int, state state, key uuid, total money, isopen boolean)",
            "insert into kinds values (7, 'new', 'a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11', 1.5, true)",
            "create table words (number varchar(9), state varchar(9), key varchar(40), total numeric(9, 2), isopen "
            "int)",
            "insert into words values ('7', 'new', 'a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11', 1.5, 1),"
            " ('8', 'paid', '', 2, 0)"});
    // Links the tables by one pair of columns at a time. The pairs stand at the same positions but
    // differ in type. The second row of words has a key that is no uuid, so the server can't
    // simply turn that column into one.
    for (std::int32_t column = 1; column <= 5; ++column) {
        report = application(u"NewReport");
        for (const char16_t* table : {u"kinds", u"words"})
            tables()(u"Add", table, Variant(), server(), Variant(), u"odbc");
        link(1, column, 2, column);
        show({u"{kinds.state}", u"{words.state}"});
        EXPECT_EQ(print(), "new new") << column;
    }
}

TEST_F(Sources, blanksAtTheEndDontKeepTablesOfTwoDatabasesApart)
{
    runOn(getServerShop(),
        {"create table articles (code char(10), name varchar(9))", "insert into articles values ('A1', 'Pear')"});
    data.run("create table stock (code varchar(10)); insert into stock values ('A1'), ('A2')");
    addTable(u"stock");
    tables()(u"Add", u"articles", Variant(), server(), Variant(), u"odbc");
    // The tables are in two databases and joined only by this formula. char(10) fills the code up
    // with blanks, which the other column doesn't have, and 'A1' has to match all the same.
    report.put(u"RecordSelectionFormula", u"{stock.code} = {articles.code}");
    show({u"{articles.name}"});
    EXPECT_EQ(print(), "Pear");
}

// Two of 40 minutes and two of 110.
TEST_F(Sources, hoursAddUpToWholeOnes)
{
    data.run(
        "create table jobs (hours double); insert into jobs values (40 / 60.), (40 / 60.), (110 / 60.), (110 / 60.)");
    addTable(u"jobs");
    // The four jobs make 300 minutes, which is 5 hours. Their parts, such as 40 / 60, aren't exact
    // in binary, and a sum just below 5 would be cut to 4. The total is printed once for each of
    // the four rows.
    report(u"FormulaFields")(u"Add", u"Whole", u"Int (Sum ({jobs.hours}))");
    show({u"{@Whole}"});
    EXPECT_EQ(print(), "5.00 5.00 5.00 5.00");
}

TEST_F(Sources, mariaDbGroupsByDatesWhateverItsModeIs)
{
    // The global mode holds only for sessions opened after this statement, so it has to come
    // before the table is added. It is set back when the test ends, since it would hold for later
    // sessions of other tests too.
    runOn(getMariaDbShop(), {"set global sql_mode = concat(@@sql_mode, ',ONLY_FULL_GROUP_BY')"});
    const KTAtEnd reset([] { runOn(getMariaDbShop(), {"set global sql_mode = default"}); });
    tables()(u"Add", u"orders", Variant(), getMariaDbShop().view(), Variant(), u"odbc");
    report(u"AddGroup", 0, tables()[1](u"Fields")[5], vxGCAnyValue, vxAscendingOrder);
    report(u"Sections")[u"GF1"](u"AddSummaryFieldObject", u"{orders.amount}", vxSTSum, 0, 0);
    details().put(u"Suppress", true);
    report.put(u"PerformGroupingOnServer", true);
    ASSERT_THAT(report(u"SQLQueryString").string(), HasSubstr("GROUP BY"));
    EXPECT_EQ(print(), "25.00 0.57");
}

// The database groups no column with a time of day, since formulas round such times.
TEST_F(Sources, postgreSqlGroupsByTheDaysOfAnSqlExpression)
{
    runOn(getServerShop(),
        {"create table calls (started timestamp, minutes int)",
            "insert into calls values ('2024-01-31 08:00', 3), ('2024-01-31 23:59', 4), ('2024-02-01 00:00', 5)"});
    tables()(u"Add", u"calls", Variant(), getServerShop().view(), Variant(), u"odbc");
    // Casting the start to a date is what lets the server group by it. The call at 23:59 still
    // belongs to 31 January and makes 3 + 4 = 7, while the one at midnight is alone on the next
    // day.
    const Late day = report(u"SQLExpressionFields")(u"Add", u"Day", uR"(cast("calls"."started" as date))");
    report(u"AddGroup", 0, day, vxGCAnyValue, vxAscendingOrder);
    report(u"Sections")[u"GF1"](u"AddSummaryFieldObject", u"{calls.minutes}", vxSTSum, 0, 0);
    details().put(u"Suppress", true);
    report.put(u"PerformGroupingOnServer", true);
    ASSERT_THAT(report(u"SQLQueryString").string(), HasSubstr("GROUP BY"));
    EXPECT_EQ(print(), "7.00 5.00");
}

TEST_F(Sources, aTransactionOfACommandEndsWithIt)
{
    runOn(getServerShop(), {"create table arrivals as select 1 as id"});
    // At this isolation level, a transaction goes on seeing the data of its first query. If it
    // stayed open after the command, the second read on the same session would count one row again
    // instead of two.
    database()(u"AddADOCommand", (KTString(u"Provider=MSDASQL.1;") + getServerShop()).view(),
        u"begin isolation level repeatable read; select count(*) as n from arrivals");
    show({u"{ado.n}"});
    EXPECT_EQ(print(), "1.00");
    runOn(getServerShop(), {"insert into arrivals values (2)"});
    report(u"DiscardSavedData");
    EXPECT_EQ(print(), "2.00");
}

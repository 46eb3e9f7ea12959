/*
 * Takes the database away from running reports and checks that each ends properly and that the
 * next run is right. Files fail through a read hook. Servers are reached through a Relay, which
 * cuts or silences a connection at a chosen piece of traffic. ServerShop fills a server and writes
 * reports that connect to the relay's port. A Worker first counts the pieces of an undisturbed
 * run, then repeats the work with the fault at chosen pieces, and failInThreads splits those
 * points among eight workers. A watching thread cancels work that waits for a silent server.
 */
#include "components/query/DatabaseServer.h"
#include "faults/Examples.h"
#include "faults/Relay.h"
#include "platform/threads/ServerWait.h"

namespace fs = std::filesystem;

namespace {

using LogOn = void (*)(const OpenReport&);

// The run either fails and writes nothing, or gets over the fault. Afterwards the report works as if nothing had
// happened, and so does a copy that is saved with the records that it has.
void loseDatabase(const std::string& path, const Output& output, int usualPoints, LogOn logOn)
{
    SCOPED_TRACE(output.file);
    // Opens the file afresh each time, so the result owes nothing to records that an earlier run
    // has read.
    auto produceAnew = [&](const std::string& file) {
        const OpenReport opened(file);
        logOn(opened);
        return opened.produce(output);
    };
    const Files right = produceAnew(path);
    int failures = 0;
    auto attempt = [&](const Fault& fault) {
        const OpenReport opened(path);
        logOn(opened);
        HResult result = plat::S_OK;
        fault.during([&] { result = opened.write(output); });
        failures += failed(result);
        EXPECT_EQ(opened.getProgress(), failed(result) ? vxPrintingFailed : vxPrintingCompleted);
        EXPECT_EQ(Files::readComparably(opened.folder.getPath()), failed(result) ? Files() : right);
        if (fault.kind == Fault::Kind::lasting) {
            // Saved straight after the faulty run, before the report is run again, so the copy
            // holds just the records that this run left. If they were incomplete but taken for
            // whole, the copy would give a wrong document.
            EXPECT_EQ(opened.write(asSaved), plat::S_OK);
            EXPECT_EQ(produceAnew(opened.folder / asSaved.file), right) << "from the saved copy";
        }
        EXPECT_EQ(opened.produce(output), right) << "when the database is back";
    };
    for (Fault::Kind kind : {Fault::Kind::once, Fault::Kind::lasting})
        sweep({Seam::databaseRead, kind}, usualPoints, attempt);
    // If no run failed, the faults never struck, and the checks above would have shown nothing.
    EXPECT_GT(failures, 0);
}

// For examples that read a database file, which needs no log-on; the empty logOn just fits the
// signature that loseDatabase expects.
class DyingFile : public ExampleTest {
protected:
    static void logOn(const OpenReport&) { }

private:
    // Returning false makes that read fail. The hook lasts as long as the fixture, but strikes
    // only while a fault is active.
    const EveryRead m_reads {[] { return !Fault::strikes(Seam::databaseRead); }};
};

// The tables of the examples on a server, and reports that read them through a relay.
class ServerShop {
public:
    // Fills the server with the examples' tables and adds a procedure named `dear`, which takes
    // the lowest price. This runs shell commands with paths relative to the working directory, and
    // needs the clients of the databases to be installed.
    explicit ServerShop(const DatabaseServer& server)
        : m_server(server)
        , m_isMariaDb(&server == &DatabaseServer::mariaDb())
    {
        EXPECT_TRUE(server.isRunning());
        const std::string port = std::to_string(server.getPort());
        if (m_isMariaDb) {
            const std::string file = fs::path(getExample("invoice")).parent_path() / "shop.db";
            const std::string client = "mariadb --no-defaults -h 127.0.0.1 -P " + port
                + " -u tester -psecret --default-character-set=utf8mb4 tests";
            outputOf("(echo \"set sql_mode = 'ANSI,NO_BACKSLASH_ESCAPES';\"; sqlite3 " + file
                + " .dump | sed -e 1d -e '2s/.*/START TRANSACTION;/') | " + client);
            // The other delimiter is needed because the procedure's body contains semicolons. The
            // `select 1` gives a second result set, which a reader of the procedure must get past.
            outputOf(client + " --delimiter=// -e 'create procedure dear(in lowest decimal(9, 2))"
                + " begin select id, name from products where price > lowest order by id; select 1; end'");
        } else {
            // Without ON_ERROR_STOP psql would go on after a statement that failed, and the tests
            // would run on half a database.
            const std::string client =
                "PGPASSWORD=secret psql -q -v ON_ERROR_STOP=1 -h 127.0.0.1 -U tester -p " + port + " postgres";
            outputOf(client + " -f ../../examples/reports/shop.sql");
            outputOf(client + " -c 'create function dear(lowest numeric) returns table (id integer, name varchar(40))"
                + " language sql as $$select id, name from products where price > lowest order by id$$'");
        }
    }

    const DatabaseServer& getServer() const { return m_server; }

    std::string getConnection(const Relay& relay) const
    {
        std::string connection = m_server.getConnectionText();
        const std::string ownPort = std::to_string(m_server.getPort());
        // Replaces the first place where the digits of the server's port occur, so they must not
        // occur earlier in the text. With server port 5432 and relay port 40001, 5432 becomes
        // 40001. If the digits were missing, replace would throw.
        return connection.replace(connection.find(ownPort), ownPort.size(), std::to_string(relay.getPort()));
    }

    void writeReports(const std::string& folder, const Relay& relay) const
    {
        const std::string connection = getConnection(relay);
        // The password travels in the environment, so the connection text is cut before it. The
        // single quotes keep the shell from ending the command at the semicolons.
        outputOf("MOBELUX_PASSWORD=secret " EXAMPLE_REPORTS " " + folder + " --odbc '"
            + connection.substr(0, connection.find(";Pwd=")) + "'");
        writeMixedReport(fs::path(folder) / (mixed + ".rpt"), connection);
    }

    static void logOn(const OpenReport& opened)
    {
        // Subreports have tables and parameters of their own, so each report is logged on
        // separately.
        for (const Late& report : opened.getWithSubreports()) {
            for (const Late& table : itemsOf(report(u"Database")(u"Tables")))
                table(u"SetLogOnInfo", u"", Variant::missing(), u"tester", u"secret");
            for (const Late& parameter : itemsOf(report(u"ParameterFields"))) {
                // Gives a value to parameters of any kind but the report's own, such as the one
                // that the procedure takes.
                if (parameter(u"ParameterType").number() != vxReportParameter)
                    parameter(u"SetCurrentValue", lowestPrice, vxNumberField);
            }
        }
    }

    // Builds the parameter from the inside out: a value in a list of values, that list in a named
    // parameter, and the parameter in a list for AddStoredProcedure. The procedure can thus be run
    // while it is being added.
    static Late addProcedure(const Late& database, const std::string& connection)
    {
        const auto make = [](const plat::Guid& id) { return Late(createObject<plat::IDispatch>(id)); };
        const Late value = make(classes::ParameterValue), values = make(classes::ParameterValues);
        const Late parameter = make(classes::ParameterValueInfo), parameters = make(classes::ParameterValueInfos);
        value.put(u"StartValue", lowestPrice);
        values(u"Add", value);
        parameter.put(u"parameterName", u"lowest");
        parameter.put(u"ParameterValues", values);
        parameters(u"Add", parameter);
        const Variant none;
        const Late tables = database(u"Tables");
        tables(u"AddStoredProcedure", u"dear", none, text(connection), none, u"odbc", none, none, none, none, none,
            parameters);
        // The collection counts from 1 and appends, so the item at Count is the one just added.
        return tables[tables(u"Count")];
    }
    static Late addTable(const Late& database, const std::string& connection, const char16_t* name)
    {
        const Late tables = database(u"Tables");
        tables(u"Add", name, Variant(), text(connection), Variant(), u"odbc");
        return tables[tables(u"Count")];
    }
    Late addCommand(const Late& database, const std::string& connection) const
    {
        // On PostgreSQL the command becomes two statements, and its rows come from the second.
        const std::string first = m_isMariaDb ? "" : "set timezone = 'UTC'; ";
        database(u"AddADOCommand", text("Provider=MSDASQL.1;" + connection),
            text(first + "select id, name from customers where opening_balance > {?lowest} order by id"));
        const Late tables = database(u"Tables");
        return tables[tables(u"Count")];
    }

    static inline const std::string mixed = "mixed";

private:
    static constexpr double lowestPrice = 100;

    // What the examples lack: a procedure, a command, many values, and a subreport that runs for each record.
    void writeMixedReport(const std::string& path, const std::string& connection) const
    {
        const Late application(createObject<plat::IDispatch>(classes::Application));
        const Late report = application(u"NewReport");
        addProcedure(report(u"Database"), connection);
        const Late details = report(u"Sections")[u"D"];
        details(u"AddFieldObject", u"{dear.name}", 0, 0);

        const Late sales = details(u"AddSubreportObject", u"sales", 3000, 0);
        const Late inner = sales(u"OpenSubreport");
        addTable(inner(u"Database"), connection, u"items");
        inner(u"Sections")[u"D"](u"AddFieldObject", u"{items.quantity}", 0, 0);
        std::string invoices = "{items.invoice_id} in [1001";
        // The list gets the odd numbers from 1001 to 1143, 72 values in all.
        for (int id = 1003; id < 1145; id += 2)
            invoices += ", " + std::to_string(id);
        inner.put(u"RecordSelectionFormula", text(invoices + "]"));
        // The link makes the subreport depend on the current product, so it asks the server again
        // for each detail record.
        sales(u"Links")(u"Add", u"{dear.id}", u"{items.product_id}");

        const Late end = report(u"Sections")[u"RF"](u"AddSubreportObject", u"debts", 0, 0)(u"OpenSubreport");
        // This subreport stands in the report footer, so its query comes after those of the
        // details.
        addCommand(end(u"Database"), connection);
        end(u"Sections")[u"D"](u"AddFieldObject", u"{ado.name}", 0, 0);
        report(u"SaveAs", text(path), std::int32_t {vxDefaultFileFormat});
    }

    const DatabaseServer& m_server;
    bool m_isMariaDb;
};

const ServerShop& getPostgreSqlShop()
{
    // Made at the first use and kept until the program ends, so the server is filled once, and not
    // at all if no test needs it.
    static const ServerShop shop(DatabaseServer::postgreSql());
    return shop;
}

const ServerShop& getMariaDbShop()
{
    static const ServerShop shop(DatabaseServer::mariaDb());
    return shop;
}

class DyingServer : public testing::TestWithParam<std::string> {
protected:
    // The reports contain the relay's port, so the relay is made first and then serves all tests
    // of the suite. A new relay would need new reports.
    static void SetUpTestSuite()
    {
        s_relay.emplace(getPostgreSqlShop().getServer().getPort());
        getPostgreSqlShop().writeReports(getFolder(), *s_relay);
    }
    static void TearDownTestSuite() { s_relay.reset(); }

    static std::string getFolder() { return testing::TempDir() + "on-server/"; }

    const std::string path = getFolder() + GetParam() + ".rpt";

private:
    static inline std::optional<Relay> s_relay;
};

// Runs reports on one thread of a host, through a relay that closes or stalls its connections at a chosen packet.
class Worker {
public:
    // The relay calls this function for each piece from its own thread. Exactly one piece meets
    // the chosen fate: with m_point 3, the third does, and the fourth passes again. Counting
    // starts at 1, so a point of 0 never matches. The relay must be running before the reports are
    // written, since they contain its port.
    explicit Worker(const ServerShop& shop)
        : m_shop(shop)
        , m_relay(
              shop.getServer().getPort(), [this] { return ++m_pieces == m_point ? m_fate.load() : Relay::Fate::pass; })
    {
        shop.writeReports(m_folder.getPath(), m_relay);
    }

    // Tries the points whose number leaves this remainder.
    void tryPoints(const std::string& name, Relay::Fate fate, int usualPoints, int remainder, int workerCount)
    {
        const std::string path = m_folder / (name + ".rpt");
        // With no point set, this run is undisturbed. It gives both the right files and, in
        // m_pieces, the number of points at which a connection can fail.
        m_point = 0;
        m_pieces = 0;
        const Files right = [&] {
            const OpenReport opened(path);
            ServerShop::logOn(opened);
            return opened.produce();
        }();
        int number = 0;
        for (const int point : choosePoints(m_pieces, usualPoints)) {
            // Deals the chosen points out in turn: with 8 workers, remainder 2 takes the points at
            // positions 2, 10 and 18 in the list, whatever their values are. The workers need no
            // common state for this.
            if (number++ % workerCount == remainder)
                tryPoint(path, fate, point, right);
        }
    }

    // The server stops answering, and then each of the functions below closes or tests its connections. Each returns
    // when the engine's patience is over, although no cancel is sent. With more patience, other threads go on
    // meanwhile.
    void closeInSilence()
    {
        // Optional, so that each way below can release the one or the other at the moment that is
        // measured.
        std::optional<Late> application;
        std::optional<OpenReport> opened;
        auto logOnAsHost = [&] {
            (*application)(u"LogOnServerEx", u"odbc", u"", u"", u"", u"", u"", text(m_shop.getConnection(m_relay)));
        };
        const struct {
            const char* name;
            bool isHostLoggedOn;
            std::function<void()> close;
        } ways[] = {
            {"release the report", false, [&] { opened.reset(); }},
            {"log on again", true,
                [&] {
                    std::this_thread::sleep_for(std::chrono::milliseconds(1100)); // Only idle connections are tested.
                    logOnAsHost();
                }},
            {"log off", true, [&] { (*application)(u"LogOffServer", u"odbc", u""); }},
            {"release the last Application", true, [&] { application.reset(); }},
        };
        for (const auto& [name, isHostLoggedOn, close] : ways) {
            for (const bool isPatient : {true, false}) {
                SCOPED_TRACE(testing::Message() << name << (isPatient ? " patiently" : ""));
                application.emplace(createObject<plat::IDispatch>(classes::Application));
                if (isHostLoggedOn)
                    logOnAsHost();
                opened.emplace(m_folder / (ServerShop::mixed + ".rpt"));
                ServerShop::logOn(*opened);
                EXPECT_EQ(opened->write(asPdf), plat::S_OK);
                // With the host logged on, the report goes before the silence begins. What is
                // measured is then the host's own connection and not the closing of the report.
                if (isHostLoggedOn)
                    opened.reset();
                m_relay.beginSilence();
                // A patience of a minute is longer than the limit of 30 seconds below, so the
                // patient run passes only if the end of the silence releases it. With 100
                // milliseconds the engine has to give up by itself.
                plat::patienceAfterCancel = isPatient ? std::chrono::minutes(1) : std::chrono::milliseconds(100);
                const auto start = std::chrono::steady_clock::now();
                {
                    const std::jthread other([&](const std::stop_token& stop) {
                        waitUntil(stop, [this] { return m_relay.isAskedInVain(); });
                        // Shows that a closing thread doesn't block the others: if making an
                        // Application had to wait for it, the silence wouldn't end and the time
                        // limit below would be broken. In the impatient run, the silence lasts
                        // until a new client comes or close() has returned.
                        if (isPatient)
                            const Late another(createObject<plat::IDispatch>(classes::Application));
                        else
                            waitUntil(stop, [this] { return m_relay.hasNewClient(); });
                        m_relay.endSilence();
                    });
                    // When it returns, the end of this block asks the other thread to stop and
                    // joins it, so its waits can't outlast the work.
                    close();
                }
                EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(30));
                m_relay.endSilence();
            }
        }
    }

    // Exports records to the server several times, each time into a new table. In some of these exports the server
    // stops answering, at a different point in each. Such an export must end soon after a cancel, and the next one must
    // succeed.
    void tryTables(int usualPoints, int remainder, int workerCount)
    {
        const IgnoreLeaks ignoreLeaks; // MariaDB's driver loses a few bytes whenever it is told the number of rows.
        // Each worker has a relay of its own, so the port gives each a data source and table names
        // that don't clash with those of the other workers.
        const std::string source = "port" + std::to_string(m_relay.getPort());
        std::string settings = m_shop.getConnection(m_relay);
        // Turns the connection text into lines of an ini file: "A=1;B=2" becomes two lines. The
        // file is opened for appending, as all workers add their sections to it. ODBCINI must be
        // set by then, which exportToSilence does.
        std::ranges::replace(settings, ';', '\n');
        std::ofstream(std::getenv("ODBCINI"), std::ios::app) << "[" + source + "]\n" + settings + "\n";

        const OpenReport opened(m_folder / "statement.rpt");
        ServerShop::logOn(opened);
        // Reads the records before the pieces are counted, so the points tried below belong to the
        // export and not to the query.
        opened.report(u"ReadRecords");
        const Late options = opened.report(u"ExportOptions");
        options.put(u"FormatType", std::int32_t {vxEFTODBC});
        options.put(u"DestinationType", std::int32_t {vxEDTDiskFile});
        options.put(u"ODBCDataSourceName", text(source));
        options.put(u"ODBCDataSourceUserID", u"tester");
        options.put(u"ODBCDataSourcePassword", u"secret");
        int tableCount = 0;
        auto exportTable = [&] {
            // The number grows with each call, so an export never meets a table that a broken one
            // has left behind.
            options.put(u"ODBCExportTableName", text(source + "_" + std::to_string(++tableCount)));
            opened.report.as<IReport>()->Export(false);
            return opened.getProgress();
        };
        m_pieces = 0;
        EXPECT_EQ(exportTable(), vxPrintingCompleted) << plat::toUtf8(plat::takeErrorDescription().view());
        int number = 0;
        // The number of pieces is taken once, before the first strike sets the counter back to 0.
        for (const int point : choosePoints(m_pieces, usualPoints)) {
            if (number++ % workerCount != remainder)
                continue;
            SCOPED_TRACE(point);
            strike(opened, Relay::Fate::silence, point, [&] { m_failures += exportTable() != vxPrintingCompleted; });
            // A silent server may lead to a cancelled export or to a complete one, but not to an
            // error.
            EXPECT_NE(opened.getProgress(), vxPrintingFailed);
            EXPECT_EQ(exportTable(), vxPrintingCompleted) << "when the server is back";
            ++m_tried;
        }
    }

    int getTried() const { return m_tried; }
    int getFailures() const { return m_failures; }

    // The same with a host's other questions. `ask` returns what it has found, or throws.
    void tryQuestion(const std::function<std::string(const OpenReport&, const std::string& connection)>& ask,
        Relay::Fate fate, int usualPoints, int remainder, int workerCount)
    {
        const std::string connection = m_shop.getConnection(m_relay);
        const std::string path = m_folder / (ServerShop::mixed + ".rpt");
        // Asks once under the fault. With a point other than 0 it then asks the same report again,
        // undisturbed, and returns that second answer; the first must be empty, because it failed,
        // or equal to the second. Point 0 is the counting run, which asks once.
        auto openAndAsk = [&](Relay::Fate itsFate, int point) {
            const OpenReport opened(path);
            ServerShop::logOn(opened);
            std::string found;
            strike(opened, itsFate, point, [&] {
                try {
                    found = ask(opened, connection);
                } catch (const std::runtime_error&) {
                    ++m_failures;
                }
            });
            if (point != 0) {
                // Outside the strike and the try block, so an exception here isn't counted as an
                // expected failure.
                const std::string again = ask(opened, connection);
                EXPECT_TRUE(found.empty() || found == again) << found << " and " << again;
                ++m_tried;
                return again;
            }
            return found;
        };
        const std::string right = openAndAsk(Relay::Fate::pass, 0);
        EXPECT_NE(right, "");
        int number = 0;
        // The counter still holds the pieces of the undisturbed question, because strike resets it
        // only at its beginning.
        for (const int point : choosePoints(m_pieces, usualPoints)) {
            if (number++ % workerCount == remainder) {
                EXPECT_EQ(openAndAsk(fate, point), right) << point;
            }
        }
    }

private:
    // Also returns when the thread is told to stop, so a caller that must know which of the two
    // happened has to look at the token afterwards.
    static void waitUntil(const std::stop_token& stop, const std::function<bool()>& isSo)
    {
        while (!stop.stop_requested() && !isSo())
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }

    // Does the work over a connection that fails at that point. It must end soon after a cancel.
    void strike(const OpenReport& opened, Relay::Fate fate, int point, const std::function<void()>& work)
    {
        // The point is set last, because it arms the relay: by then the count begins at 0 and the
        // fate is the right one.
        m_pieces = 0;
        m_fate = fate;
        m_point = point;
        // If the watch is stopped before it cancels, this value stays, and the time since then
        // comes out negative, which passes the check below.
        std::chrono::steady_clock::time_point cancelled = std::chrono::steady_clock::time_point::max();
        {
            const Ref<IReport> report = opened.report.as<IReport>();
            // Cancels as soon as the engine waits for an answer that doesn't come. The thread is
            // joined at the end of the block, before `cancelled` is read, so that variable needs
            // no lock.
            const std::jthread watch([&](const std::stop_token& stop) {
                waitUntil(stop, [this] { return m_relay.isAskedInVain(); });
                if (stop.stop_requested())
                    return;
                cancelled = std::chrono::steady_clock::now();
                EXPECT_EQ(report->CancelPrinting(), plat::S_OK);
            });
            work();
        }
        if (m_relay.isAskedInVain()) {
            EXPECT_LT(std::chrono::steady_clock::now() - cancelled, std::chrono::seconds(15));
        }
        // Disarms the relay before it lets the traffic flow again, so whatever the caller does
        // next meets no fault.
        m_point = 0;
        m_relay.endSilence();
    }

    // The run gives the right report or an error. The next one is right.
    void tryPoint(const std::string& path, Relay::Fate fate, int point, const Files& right)
    {
        SCOPED_TRACE(testing::Message() << path << (fate == Relay::Fate::cut ? " cut" : " silent") << " at " << point);
        const OpenReport opened(path);
        ServerShop::logOn(opened);
        HResult result = plat::S_OK;
        strike(opened, fate, point, [&] { result = opened.write(asPdf); });
        const bool isWhole = opened.getProgress() == vxPrintingCompleted;
        EXPECT_EQ(Files::readComparably(opened.folder.getPath()), isWhole ? right : Files());
        // The call succeeds exactly when the run was completed or cancelled. An error from a lost
        // connection must show both in the result and in the progress.
        EXPECT_EQ(isWhole || opened.getProgress() == vxPrintingCancelled, !failed(result));
        EXPECT_EQ(opened.produce(), right) << "when the server is back";
        m_failures += !isWhole;
        ++m_tried;
    }

    const ServerShop& m_shop;
    const ScratchFolder m_folder;
    std::atomic<int> m_pieces = 0;
    std::atomic<int> m_point = 0; // 0: nowhere
    std::atomic<Relay::Fate> m_fate = Relay::Fate::pass;
    int m_tried = 0;
    int m_failures = 0;
    Relay m_relay; // uses the members above from its own thread
};

// Has eight threads work over connections that fail at every point of an answer.
void failInThreads(
    const ServerShop& shop, const std::function<void(Worker&, int remainder, int workerCount)>& tryPoints)
{
    constexpr int workerCount = 8;
    std::atomic<int> tried = 0;
    std::atomic<int> failures = 0;
    {
        // The end of this block joins the threads, so the totals are complete when they are
        // printed.
        std::vector<std::jthread> threads;
        for (int i = 0; i < workerCount; ++i) {
            threads.emplace_back([&, i] {
                Worker worker(shop);
                tryPoints(worker, i, workerCount);
                tried += worker.getTried();
                failures += worker.getFailures();
            });
        }
    }
    std::printf("             %d points tried, %d runs failed\n", tried.load(), failures.load());
    EXPECT_GT(failures, 0);
}

void failReports(const ServerShop& shop, Relay::Fate fate)
{
    failInThreads(shop, [&](Worker& worker, int remainder, int workerCount) {
        std::vector<std::string> names(std::begin(exampleNames), std::end(exampleNames));
        names.push_back(ServerShop::mixed);
        // A silent server costs a second each time, so a short run has one such point for each thread.
        if (fate == Relay::Fate::silence && !isThorough())
            names = {ServerShop::mixed};
        for (const std::string& name : names)
            worker.tryPoints(name, fate, 8, remainder, workerCount);
    });
}

void failQuestions(const ServerShop& shop, Relay::Fate fate)
{
    // The place of the table and its number of fields suffice to notice a table whose description
    // was read only in part.
    auto describe = [](const Late& table) {
        return table(u"Location").string() + " " + table(u"Fields")(u"Count").string();
    };
    const std::function<std::string(const OpenReport&, const std::string& connection)> questions[] = {
        [&](const OpenReport& opened, const std::string& connection) {
            return describe(ServerShop::addProcedure(opened.report(u"Database"), connection));
        },
        [&](const OpenReport& opened, const std::string&) {
            opened.report(u"Database")(u"Verify");
            return describe(opened.report(u"Database")(u"Tables")[1]);
        },
        [&](const OpenReport& opened, const std::string& connection) {
            return describe(ServerShop::addTable(opened.report(u"Database"), connection, u"customers"));
        },
        [&](const OpenReport& opened, const std::string& connection) {
            return describe(shop.addCommand(opened.report(u"Database"), connection));
        },
        [&](const OpenReport& opened, const std::string&) {
            const Late table = opened.report(u"Database")(u"Tables")[1];
            // Throwing turns a refused connection into a failed question. Returned as text, it
            // would count as a wrong answer.
            return table(u"TestConnectivity").isTrue() ? "connected" : throw std::runtime_error("not connected");
        },
    };
    failInThreads(shop, [&](Worker& worker, int remainder, int workerCount) {
        // A short run with a silent server asks just the first question, so their order decides
        // which one is tried then.
        const std::size_t count = fate == Relay::Fate::silence && !isThorough() ? 1 : std::size(questions);
        for (const auto& question : std::span(questions).first(count))
            worker.tryQuestion(question, fate, 8, remainder, workerCount);
    });
}

void exportToSilence(const ServerShop& shop)
{
    const ScratchFolder folder;
    // Set before the threads start and unset after they have been joined, since changing the
    // environment while other threads read it is a race.
    setenv("ODBCINI", (folder / "odbc.ini").c_str(), 1);
    failInThreads(
        shop, [](Worker& worker, int remainder, int workerCount) { worker.tryTables(8, remainder, workerCount); });
    unsetenv("ODBCINI");
}

class BusyServer : public testing::Test {
protected:
    // The member below has stored the old value by now, as members are initialised before this
    // body runs. The destructor puts it back, also after closeInSilence, which sets values of its
    // own. With one second, a silent server holds up each point only briefly.
    BusyServer() { plat::patienceAfterCancel = std::chrono::seconds(1); }
    ~BusyServer() override { plat::patienceAfterCancel = m_usualPatience; }

private:
    const plat::Milliseconds m_usualPatience = plat::patienceAfterCancel;
};

} // namespace

TEST_P(DyingFile, underPages) { loseDatabase(path, asPdf, 3, logOn); }
TEST_P(DyingFile, underRecords) { loseDatabase(path, asCsv, 2, logOn); }
TEST_P(DyingFile, underACopyWithData) { loseDatabase(path, asCopy, 2, logOn); }
FOR_EACH_EXAMPLE(DyingFile);

TEST_P(DyingServer, underPages) { loseDatabase(path, asPdf, 3, ServerShop::logOn); }
FOR_EACH_EXAMPLE(DyingServer);

TEST_F(BusyServer, losesConnectionsToPostgreSql) { failReports(getPostgreSqlShop(), Relay::Fate::cut); }
TEST_F(BusyServer, losesConnectionsToMariaDb) { failReports(getMariaDbShop(), Relay::Fate::cut); }
TEST_F(BusyServer, hearsNothingFromPostgreSql) { failReports(getPostgreSqlShop(), Relay::Fate::silence); }
TEST_F(BusyServer, hearsNothingFromMariaDb) { failReports(getMariaDbShop(), Relay::Fate::silence); }
TEST_F(BusyServer, losesQuestionsToPostgreSql) { failQuestions(getPostgreSqlShop(), Relay::Fate::cut); }
TEST_F(BusyServer, losesQuestionsToMariaDb) { failQuestions(getMariaDbShop(), Relay::Fate::cut); }
TEST_F(BusyServer, getsNoAnswerFromPostgreSql) { failQuestions(getPostgreSqlShop(), Relay::Fate::silence); }
TEST_F(BusyServer, getsNoAnswerFromMariaDb) { failQuestions(getMariaDbShop(), Relay::Fate::silence); }
TEST_F(BusyServer, takesNoTableOnPostgreSql) { exportToSilence(getPostgreSqlShop()); }
TEST_F(BusyServer, takesNoTableOnMariaDb) { exportToSilence(getMariaDbShop()); }
// Uses a single worker on the test's own thread, because closeInSilence changes the patience,
// which is one variable for the whole process.
TEST_F(BusyServer, letsReportsOfPostgreSqlClose) { Worker(getPostgreSqlShop()).closeInSilence(); }
TEST_F(BusyServer, letsReportsOfMariaDbClose) { Worker(getMariaDbShop()).closeInSilence(); }

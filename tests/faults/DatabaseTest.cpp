#include "components/query/DatabaseServer.h"
#include "faults/Examples.h"
#include "faults/Relay.h"

namespace fs = std::filesystem;

namespace {

using LogOn = void (*)(const OpenReport&);

// The run either fails and writes nothing, or gets over the fault. Afterwards the report works as if nothing had
// happened, and so does a copy that is saved with the records that it has.
void loseDatabase(const std::string& path, const Output& output, int usualPoints, LogOn logOn)
{
    SCOPED_TRACE(output.file);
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
            EXPECT_EQ(opened.write(asSaved), plat::S_OK);
            EXPECT_EQ(produceAnew(opened.folder / asSaved.file), right) << "from the saved copy";
        }
        EXPECT_EQ(opened.produce(output), right) << "when the database is back";
    };
    for (Fault::Kind kind : {Fault::Kind::once, Fault::Kind::lasting})
        sweep({Seam::databaseRead, kind}, usualPoints, attempt);
    EXPECT_GT(failures, 0);
}

// SQLite lets a program replace the system calls of its file layer.
class DyingFile : public ExampleTest {
protected:
    DyingFile() { EXPECT_EQ(replaceRead(reinterpret_cast<sqlite3_syscall_ptr>(readOrFail)), SQLITE_OK); }
    ~DyingFile() override { replaceRead(nullptr); }

    static void logOn(const OpenReport&) { }

private:
    static int replaceRead(sqlite3_syscall_ptr function)
    {
        sqlite3_vfs* files = sqlite3_vfs_find(nullptr);
        return files->xSetSystemCall(files, "pread64", function);
    }
    static ssize_t readOrFail(int descriptor, void* buffer, std::size_t count, off_t position)
    {
        if (!Fault::strikes(Seam::databaseRead))
            return pread(descriptor, buffer, count, position);
        errno = EIO;
        return -1;
    }
};

// The tables of the examples on a server, and reports that read them through a relay.
class ServerShop {
public:
    explicit ServerShop(const DatabaseServer& server)
        : m_server(server)
        , m_isMariaDb(&server == &DatabaseServer::mariaDb())
    {
        EXPECT_TRUE(server.isRunning());
        const std::string port = std::to_string(server.getPort());
        if (m_isMariaDb) {
            const std::string file = fs::path(getExample("invoice")).parent_path() / "shop.db";
            outputOf("(echo \"set sql_mode = 'ANSI,NO_BACKSLASH_ESCAPES';\"; sqlite3 " + file
                + " .dump | sed -e 1d -e '2s/.*/START TRANSACTION;/') | mariadb --no-defaults -h 127.0.0.1 -P " + port
                + " -u tester -psecret --default-character-set=utf8mb4 tests");
        } else {
            outputOf("PGPASSWORD=secret psql -q -v ON_ERROR_STOP=1 -h 127.0.0.1 -U tester -p " + port
                + " -f ../../examples/reports/shop.sql postgres");
        }
    }

    const DatabaseServer& getServer() const { return m_server; }

    void writeReports(const std::string& folder, const Relay& relay) const
    {
        std::string connection = m_server.getConnectionText();
        connection = connection.substr(0, connection.find(";Pwd=")) + ";Port=" + std::to_string(relay.getPort());
        const std::string ownPort = ";Port=" + std::to_string(m_server.getPort());
        connection.erase(connection.find(ownPort), ownPort.size());
        outputOf("MOBELUX_PASSWORD=secret " EXAMPLE_REPORTS " " + folder + " --odbc '" + connection + "'");
    }

    static void logOn(const OpenReport& opened)
    {
        for (const Late& report : opened.getWithSubreports()) {
            for (const Late& table : itemsOf(report(u"Database")(u"Tables")))
                table(u"SetLogOnInfo", u"", Variant::missing(), u"tester", u"secret");
        }
    }

private:
    const DatabaseServer& m_server;
    bool m_isMariaDb;
};

const ServerShop& getPostgreSqlShop()
{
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
    explicit Worker(const ServerShop& shop)
        : m_relay(
            shop.getServer().getPort(), [this] { return ++m_pieces == m_point ? m_fate.load() : Relay::Fate::pass; })
    {
        shop.writeReports(m_folder.getPath(), m_relay);
    }

    // Tries the points whose number leaves this remainder.
    void tryPoints(const std::string& name, Relay::Fate fate, int usualPoints, int remainder, int workerCount)
    {
        const std::string path = m_folder / (name + ".rpt");
        m_point = 0;
        m_pieces = 0;
        const Files right = [&] {
            const OpenReport opened(path);
            ServerShop::logOn(opened);
            return opened.produce();
        }();
        int number = 0;
        for (const int point : choosePoints(m_pieces, usualPoints)) {
            if (number++ % workerCount == remainder)
                tryPoint(path, fate, point, right);
        }
    }

    int getTried() const { return m_tried; }
    int getFailures() const { return m_failures; }

private:
    // The run gives the right report or an error, and ends soon after a cancel. The next one is right.
    void tryPoint(const std::string& path, Relay::Fate fate, int point, const Files& right)
    {
        SCOPED_TRACE(testing::Message() << path << (fate == Relay::Fate::cut ? " cut" : " silent") << " at " << point);
        const OpenReport opened(path);
        ServerShop::logOn(opened);
        m_pieces = 0;
        m_fate = fate;
        m_point = point;
        HResult result = plat::S_OK;
        std::chrono::steady_clock::time_point cancelled = std::chrono::steady_clock::time_point::max();
        {
            const Ref<IReport> report = opened.report.as<IReport>();
            const std::jthread watch([&](const std::stop_token& stop) {
                while (!stop.stop_requested() && !m_relay.isSilent())
                    std::this_thread::sleep_for(std::chrono::milliseconds(5));
                if (stop.stop_requested())
                    return;
                cancelled = std::chrono::steady_clock::now();
                EXPECT_EQ(report->CancelPrinting(), plat::S_OK);
            });
            result = opened.write(asPdf);
        }
        if (m_relay.isSilent()) {
            EXPECT_LT(std::chrono::steady_clock::now() - cancelled, std::chrono::seconds(15));
        }
        m_point = 0;
        m_relay.endSilence();
        const bool isWhole = opened.getProgress() == vxPrintingCompleted;
        EXPECT_EQ(Files::readComparably(opened.folder.getPath()), isWhole ? right : Files());
        EXPECT_EQ(isWhole || opened.getProgress() == vxPrintingCancelled, !failed(result));
        EXPECT_EQ(opened.produce(), right) << "when the server is back";
        m_failures += !isWhole;
        ++m_tried;
    }

    const ScratchFolder m_folder;
    std::atomic<int> m_pieces = 0;
    std::atomic<int> m_point = 0; // 0: nowhere
    std::atomic<Relay::Fate> m_fate = Relay::Fate::pass;
    int m_tried = 0;
    int m_failures = 0;
    Relay m_relay; // uses the members above from its own thread
};

// Runs the examples in eight threads, over connections that fail at every point of an answer.
void failInThreads(const ServerShop& shop, Relay::Fate fate, int usualPoints, std::span<const std::string> names)
{
    constexpr int workerCount = 8;
    std::atomic<int> tried = 0;
    std::atomic<int> failures = 0;
    {
        std::vector<std::jthread> threads;
        for (int i = 0; i < workerCount; ++i) {
            threads.emplace_back([&, i] {
                Worker worker(shop);
                for (const std::string& name : names)
                    worker.tryPoints(name, fate, usualPoints, i, workerCount);
                tried += worker.getTried();
                failures += worker.getFailures();
            });
        }
    }
    std::printf("             %d points tried, %d runs failed\n", tried.load(), failures.load());
    EXPECT_GT(failures, 0);
}

} // namespace

TEST_P(DyingFile, underPages) { loseDatabase(path, asPdf, 3, logOn); }
TEST_P(DyingFile, underRecords) { loseDatabase(path, asCsv, 2, logOn); }
TEST_P(DyingFile, underACopyWithData) { loseDatabase(path, asCopy, 2, logOn); }
FOR_EACH_EXAMPLE(DyingFile);

TEST_P(DyingServer, underPages) { loseDatabase(path, asPdf, 3, ServerShop::logOn); }
FOR_EACH_EXAMPLE(DyingServer);

// A silent server costs ten seconds each time, so a short run has one such point for each thread.
TEST(BusyServer, losesConnectionsToPostgreSql)
{
    failInThreads(getPostgreSqlShop(), Relay::Fate::cut, 8, exampleNames);
}
TEST(BusyServer, losesConnectionsToMariaDb) { failInThreads(getMariaDbShop(), Relay::Fate::cut, 8, exampleNames); }
TEST(BusyServer, hearsNothingFromPostgreSql)
{
    failInThreads(getPostgreSqlShop(), Relay::Fate::silence, 8, std::span(exampleNames).first(isThorough() ? 5 : 1));
}
TEST(BusyServer, hearsNothingFromMariaDb)
{
    failInThreads(getMariaDbShop(), Relay::Fate::silence, 8, std::span(exampleNames).first(isThorough() ? 5 : 1));
}

#include "components/query/DatabaseServer.h"
#include "faults/Examples.h"
#include "faults/Relay.h"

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

class DyingServer : public testing::TestWithParam<std::string> {
protected:
    static void SetUpTestSuite()
    {
        const DatabaseServer& server = DatabaseServer::postgreSql();
        ASSERT_TRUE(server.isRunning());
        s_relay.emplace(server.getPort());
        const std::string port = std::to_string(s_relay->getPort());
        outputOf("PGPASSWORD=secret psql -q -v ON_ERROR_STOP=1 -h 127.0.0.1 -U tester -p " + port
            + " -f ../../examples/reports/shop.sql postgres");
        outputOf("MOBELUX_PASSWORD=secret " EXAMPLE_REPORTS " " + getFolder()
            + " --odbc 'Driver=PostgreSQL Unicode;Servername=127.0.0.1;Database=postgres;Uid=tester;Port=" + port
            + "'");
    }
    static void TearDownTestSuite() { s_relay.reset(); }

    static std::string getFolder() { return testing::TempDir() + "on-server/"; }
    static void logOn(const OpenReport& opened)
    {
        for (const Late& report : opened.getWithSubreports()) {
            for (const Late& table : itemsOf(report(u"Database")(u"Tables")))
                table(u"SetLogOnInfo", u"", Variant::missing(), u"tester", u"secret");
        }
    }

    const std::string path = getFolder() + GetParam() + ".rpt";

private:
    static inline std::optional<Relay> s_relay;
};

} // namespace

TEST_P(DyingFile, underPages) { loseDatabase(path, asPdf, 3, logOn); }
TEST_P(DyingFile, underRecords) { loseDatabase(path, asCsv, 2, logOn); }
TEST_P(DyingFile, underACopyWithData) { loseDatabase(path, asCopy, 2, logOn); }
FOR_EACH_EXAMPLE(DyingFile);

TEST_P(DyingServer, underPages) { loseDatabase(path, asPdf, 3, logOn); }
FOR_EACH_EXAMPLE(DyingServer);

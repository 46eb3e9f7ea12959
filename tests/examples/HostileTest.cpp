// Reports that a stranger could send to a server. Each is printed by a process of its own, whose memory and time are
// limited from outside.
#include "data/ServerShop.h"
#include "ktlib/archive/ExpandedRecords.h"
#include "ktlib/archive/KTZCompressor.h"
#include "ktlib/documents/KTOleStreamFile.h"
#include "ktlib/files/KTMemFile.h"
#include "lumo/Host.h"
#include "platform/files/Access.h"
#include "platform/storage/Storage.h"
#include "reportdef/TestReport.h"
#include "reportdef/reportobj/pictures/RDOleObject.h"

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

class Hostile : public HostTest {
protected:
    int patience = 60; // seconds until the run is interrupted, as a host would cancel it
    int grace = 60; // seconds from then on until it is killed

    void save() const { report(u"SaveAs", text(path), +vxDefaultFileFormat); }

    // Gives a stream of the saved report other content.
    void changeStream(const char16_t* name, const std::function<void(KTOleStreamFile&)>& change) const
    {
        constexpr std::uint32_t mode = plat::access::readWrite | plat::access::exclusive;
        Ref<plat::IStorage> file;
        KTOleStreamFile stream;
        ASSERT_EQ(plat::openStorage(KTString::fromUtf8(path), mode, file), plat::S_OK);
        ASSERT_EQ(stream.openStream(*file, name, mode), success);
        change(stream);
        ASSERT_EQ(stream.close(), success);
        ASSERT_EQ(file->commit(plat::Commit::always), plat::S_OK);
    }
    // Puts other bytes into the records of the saved report, without compressing them again.
    void changeRecords(const char16_t* name, std::span<const std::byte> from, std::span<const std::byte> to) const
    {
        changeStream(name, [&](KTOleStreamFile& stream) {
            std::vector<std::byte> records = expandRecords(stream);
            const auto found = std::ranges::search(records, from);
            ASSERT_FALSE(found.empty());
            std::ranges::copy(to, found.begin());
            ASSERT_EQ(stream.setLength(0), success);
            ASSERT_EQ(stream.seek(0), success);
            ASSERT_EQ(stream.write(records.data(), records.size()), success);
        });
    }

    std::string render(const std::string& variables = "") const
    {
        save();
        return renderFile(variables);
    }
    // Returns what `render` says, and its result, which is 137 if it had to be killed.
    std::string renderFile(const std::string& variables = "") const
    {
        return runLimited(BUILD_FOLDER "/bin/render " + path + " " + (folder / "out.pdf"), variables);
    }
    std::string runLimited(const std::string& command, const std::string& variables) const
    {
        const std::string limits = std::string(HOST_FLAGS).empty() ? "ulimit -v 4000000; " : ""; // sanitizers map more
        return outputOf("{ " + limits + variables + " timeout -s INT -k " + std::to_string(grace) + " "
            + std::to_string(patience) + " " + command + "; echo ended with $?; } 2>&1");
    }
    // For reports that need another one on the same thread. Returns false after running the test again in a process
    // with limits, where it returns true.
    bool isInLimitedProcess()
    {
        if (std::getenv("IS_LIMITED"))
            return true;
        const std::string test = testing::UnitTest::GetInstance()->current_test_info()->name();
        EXPECT_THAT(runLimited(BUILD_FOLDER "/bin/test-examples --gtest_filter=Hostile." + test, "IS_LIMITED=1"),
            AllOf(HasSubstr("PASSED  ] 1 test"), HasSubstr("ended with 0")));
        return false;
    }
    void useServer(const KTString& driver, const std::string& connection)
    {
        report = application(u"NewReport");
        addOrders();
        const Late table = report(u"Database")(u"Tables")[1];
        table.put(u"DllName", driver.view());
        table.put(u"ConnectBufferString", text(connection));
    }
    std::string renderOn(const KTString& driver, const std::string& connection, const std::string& variables = "")
    {
        useServer(driver, connection);
        return render(variables);
    }
    static auto refusedWith(const char* message) { return AllOf(HasSubstr(message), HasSubstr("ended with 1\n")); }

    static constexpr const char* cancelled = "ended with 124";
};

// Accepts connections and never says anything.
class SilentServer {
public:
    SilentServer()
    {
        sockaddr_in address {
            .sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
        socklen_t length = sizeof address;
        EXPECT_EQ(bind(m_socket, reinterpret_cast<sockaddr*>(&address), length), 0);
        EXPECT_EQ(listen(m_socket, 5), 0);
        getsockname(m_socket, reinterpret_cast<sockaddr*>(&address), &length);
        m_port = std::to_string(ntohs(address.sin_port));
    }
    SilentServer(const SilentServer&) = delete;
    SilentServer& operator=(const SilentServer&) = delete;
    ~SilentServer() { close(m_socket); }

    const std::string& getPort() const { return m_port; }

private:
    int m_socket = socket(AF_INET, SOCK_STREAM, 0);
    std::string m_port;
};

} // namespace

TEST_F(Hostile, connectionsAreRefused)
{
    const std::string maria = DatabaseServer::mariaDb().getConnectionText();
    EXPECT_THAT(renderOn(u"odbc", maria + ";InitStmt={load data local infile '/etc/passwd' into table t}"),
        refusedWith("can't load files"));
    EXPECT_THAT(renderOn(u"odbc", "FILEDSN=/dev/zero"), refusedWith("/dev/zero"));
    EXPECT_THAT(renderOn(u"sqlite", "Data File=/dev/zero"), refusedWith("/dev/zero"));
    EXPECT_THAT(renderOn(u"sqlite", "Data File=/dev/stdin"), refusedWith("/dev/stdin"));

    // The password of the machine's data source stays with its server.
    std::ofstream(folder / "odbc.ini") << "[prod]\nDriver=PostgreSQL Unicode\nServername=localhost\nPort=1\n";
    EXPECT_THAT(renderOn(u"odbc", "DSN=prod;Servername=198.51.100.1", "ODBCINI=" + (folder / "odbc.ini")),
        refusedWith("\"localhost\""));
}

TEST_F(Hostile, logonsOfOtherReportsAreRefusedWhereTheHostWantsThat)
{
    if (!isInLimitedProcess())
        return;
    useServer(u"odbc", getServerShop().toUtf8());
    const std::string amounts = print();
    EXPECT_NE(amounts, "");
    save(); // without the password
    const Late stranger = application(u"OpenReport", text(path));
    stranger(u"DiscardSavedData");
    EXPECT_EQ(print(stranger), amounts);

    application(u"SetMatchLogOnInfo", true);
    stranger(u"DiscardSavedData");
    EXPECT_THAT(exportPdf(stranger, folder / "stolen.pdf"), HasSubstr("Logon failed"));
    application(u"SetMatchLogOnInfo", false);
}

TEST_F(Hostile, usersWhoNeedNoPasswordHaveTheirOwnRights)
{
    if (!isInLimitedProcess())
        return;
    runOn(getServerShop(),
        {"create role guest login",
            "do $$begin execute format('copy (select %L) to %L', 'host all all 127.0.0.1/32 trust',"
            " current_setting('hba_file')); end$$",
            "select pg_reload_conf()", "select pg_sleep(0.5)"});
    KTString connection = getServerShop();
    connection.replace(u";Pwd=secret", u"");
    useServer(u"odbc", connection.toUtf8());
    const Late owner = report;
    EXPECT_NE(print(owner), "");

    connection.replace(u"Uid=tester", u"Uid=guest");
    useServer(u"odbc", connection.toUtf8());
    EXPECT_THAT(exportPdf(report, folder / "stolen.pdf"), HasSubstr("permission denied"));
}

TEST_F(Hostile, commandsReadTheirDatabaseAndDoNothingElse)
{
    const std::u16string harmless = u"select 12345678 as n from orders";
    std::u16string hostile = u"PRAGMA hard_heap_limit = 1000";
    hostile.resize(harmless.size(), u' ');
    report(u"Database")(u"AddADOCommand", text("Data File=" + data.getPath()), harmless);
    addField(u"{ado.n}");
    save();
    changeRecords(u"QESession", std::as_bytes(std::span(harmless)), std::as_bytes(std::span(hostile)));
    EXPECT_THAT(renderFile(), refusedWith("not authorized"));
}

TEST_F(Hostile, serversThatStaySilentAreGivenUp)
{
    patience = 2;
    const SilentServer server;
    grace = 25; // the driver itself waits for half a minute
    EXPECT_THAT(
        renderOn(u"odbc", "Driver=MariaDB Unicode;Server=127.0.0.1;Uid=a;Pwd=b;Database=x;Port=" + server.getPort()),
        HasSubstr(cancelled));
}

TEST_F(Hostile, picturesFromSilentServersEndWhenTheRunIsCancelled)
{
    patience = 2;
    const SilentServer server;
    TestReport design(TestReport::Database::real);
    auto item = std::make_unique<RDOleItem>(design.document);
    ASSERT_EQ(item->createFromImageFile(KTString(u"" SOURCE_FOLDER "/tests/platform/pictures/data/flag.png")), success);
    RDSection& header = design.reportHeader();
    header.setHeightValue(300);
    auto& picture = design.definition.insertObject(
        std::make_unique<RDOleObject>(header, std::move(item)), header, {0, 0, 300, 300});
    constexpr auto kind = RDFormattingKind::graphicLocation;
    const KTString address = KTString::fromUtf8("'http://127.0.0.1:" + server.getPort() + "/'");
    RDReportObjectFormat format = picture.getObjectFormat();
    format.setFormula(&design.condition(kind, RDResultKind::text, address), kind);
    picture.setObjectFormat(format);
    ASSERT_EQ(design.document.saveAs(KTString::fromUtf8(path)), success);
    EXPECT_THAT(renderFile(), HasSubstr(cancelled));
}

TEST_F(Hostile, formulasEndWhenTheRunIsCancelled)
{
    patience = 2;
    addOrders();
    report(u"FormulaFields")(u"Add", u"Endless", u"option loop 2000000000; numberVar n; while true do n := n + 1; n");
    addField(u"{@Endless}");
    EXPECT_THAT(render(), HasSubstr(cancelled));
}

TEST_F(Hostile, chainsOfFormulasNeedLittleStack)
{
    constexpr int length = 2000;
    addOrders();
    std::u16string value = u"1";
    for (int i = 0; i < length; ++i) {
        const std::u16string name = u"F" + plat::fromUtf8(std::to_string(i));
        report(u"FormulaFields")(u"Add", name, value);
        value = u"{@" + name + u"} + 1";
    }
    addField(value.substr(0, value.find(u'}') + 1));
    EXPECT_THAT(render(std::string(HOST_FLAGS).empty() ? "ulimit -s 192; " : ""), HasSubstr("ended with 0"));
}

TEST_F(Hostile, crossTabsEndWhenTheRunIsCancelled)
{
    patience = 2;
    data.run("create table many as with recursive n(i) as (select 1 union all select i + 1 from n where i < 30000)"
             " select i, i + 0 as j from n");
    report = application(u"NewReport");
    addTable(u"many");
    const Late crossTab = report(u"Sections")[u"RF"](u"AddCrossTabObject", 0, 0);
    crossTab(u"RowGroups")(u"Add", u"{many.i}");
    crossTab(u"ColumnGroups")(u"Add", u"{many.j}");
    crossTab(u"SummaryFields")(u"Add", u"{many.i}");
    details().put(u"Suppress", true);
    EXPECT_THAT(render(), HasSubstr(cancelled));
}

TEST_F(Hostile, smallFilesThatGrowAreRefused)
{
    addOrders();
    save();
    changeStream(u"Contents", [](KTOleStreamFile& stream) {
        constexpr std::size_t headerSize = KTRecordArchive::headerSize + sizeof(KTRecordArchive::Vector);
        constexpr std::size_t megabyte = 1 << 20;
        KTMemFile zeros {std::vector<std::byte>(megabyte)};
        KTMemFile piece;
        std::uint32_t length = 0;
        ASSERT_EQ(KTZCompressor().compress(&zeros, 0, megabyte, piece, length), success);
        const std::vector<std::byte> bytes = piece.detach();
        ASSERT_EQ(stream.setLength(headerSize), success);
        ASSERT_EQ(stream.seek(headerSize), success);
        for (int i = 0; i < 20; ++i)
            ASSERT_EQ(stream.write(bytes.data(), bytes.size()), success);
    });
    std::ofstream(folder / "machine.ini") << "[Files]\nMaxExpandedMegabytes = 16\n";
    EXPECT_THAT(renderFile("MOBELUX_SETTINGS=" + folder.getPath()), refusedWith("MaxExpandedMegabytes"));
}

TEST_F(Hostile, objectsFarBelowTheirSectionAreRefused)
{
    constexpr std::array near {std::byte {0x56}, std::byte {0x34}, std::byte {0x12}, std::byte {0}};
    constexpr std::array far {std::byte {0x56}, std::byte {0x34}, std::byte {0x12}, std::byte {0x4D}};
    addOrders();
    addField(u"{orders.id}").put(u"Top", 0x123456);
    save();
    changeRecords(u"Contents", near, near);
    EXPECT_THAT(renderFile(), HasSubstr("ended with 0"));
    save();
    changeRecords(u"Contents", near, far);
    EXPECT_THAT(renderFile(), refusedWith("damaged"));
}

TEST_F(Hostile, smallPicturesMakeSmallDocuments)
{
    const std::string logo = folder / "logo.png";
    outputOf("python3 - " + logo + " <<'END'" + R"(
import struct, sys, zlib
def part(name, data):
    return struct.pack(">I", len(data)) + name + data + struct.pack(">I", zlib.crc32(name + data))
size = 10000  # one bit for each pixel, so that 12 KB are enough; as colours they need 400 MB
with open(sys.argv[1], "wb") as file:
    file.write(b"\x89PNG\r\n\x1a\n" + part(b"IHDR", struct.pack(">IIBBBBB", size, size, 1, 0, 0, 0, 0)))
    file.write(part(b"IDAT", zlib.compress(bytes((size // 8 + 1) * size), 9)) + part(b"IEND", b""))
END
)");
    for (int i = 0; i < 10; ++i)
        report(u"Sections")[u"RH"](u"AddPictureObject", text(logo), 0, i * 1000);
    EXPECT_THAT(render(), HasSubstr("ended with 0"));
    EXPECT_LT(std::filesystem::file_size(folder / "out.pdf"), 1'000'000U);
}

TEST_F(Hostile, databasesLeaveNoLogs)
{
    useServer(u"odbc", getServerShop().toUtf8());
    save();
    // The driver names its log after the program.
    const std::string name = "quiet" + std::to_string(getpid());
    const std::string command = "MOBELUX_PASSWORD=secret " + (folder / name) + " " + path + " " + (folder / "out.pdf");
    std::filesystem::copy_file(BUILD_FOLDER "/bin/render", folder / name);
    outputOf(command + " --user tester");
    EXPECT_EQ(outputOf("ls /tmp | grep -c " + name + " || true"), "0\n");
}

// Reports that a stranger could send to a server. A report may read its databases and pictures, and nothing else. Each
// is printed by a process of its own, whose memory and time are limited from outside. For a new idea, add a row to the
// table of its kind: SQL for a server, SQL for a file, a connection text, a function, a picture.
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

#include <csignal>
#include <future>
#include <poll.h>
#include <thread>

namespace {

using testing::AllOf;
using testing::AnyOf;
using testing::HasSubstr;
using testing::Not;

class Hostile : public HostTest {
protected:
    int patience = 600; // seconds until the run is interrupted, as a host would cancel it
    std::string sign; // When it has opened such a file, it is interrupted at once, for work that ends by itself.
    int grace = 240; // seconds from then on until it is killed; half a minute of an idle processor is enough
    int memory = 4'000'000; // KB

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
    std::string renderFile(const std::string& variables = "", const std::string& document = "out.pdf") const
    {
        return runLimited(BUILD_FOLDER "/bin/render " + path + " " + (folder / document), variables);
    }
    // Does the same with a copy of the saved report while the test goes on.
    std::future<std::string> startRendering() const
    {
        static std::atomic<int> count = 0;
        const std::string file = folder / (std::to_string(++count) + ".rpt");
        std::filesystem::copy_file(path, file);
        return std::async(std::launch::async,
            [file, this] { return runLimited(BUILD_FOLDER "/bin/render " + file + " " + file + ".pdf", ""); });
    }
    std::string runLimited(const std::string& command, const std::string& variables) const
    {
        const std::string limits = // sanitizers map more
            std::string(HOST_FLAGS).empty() ? "ulimit -v " + std::to_string(memory) + "; " : "";
        // The signal waits until the program is ready for it.
        std::string run = limits + variables + " timeout --preserve-status -s INT -k " + std::to_string(grace) + " "
            + std::to_string(patience) + " env --block-signal=INT ";
        if (sign.empty()) {
            run += command;
        } else {
            const std::string id = folder / "id";
            std::ofstream {id}; // without that of an earlier run
            run += "sh -c 'echo $$ >" + id + "; exec " + command + "' & "
                + "while [ -e /proc/$!/exe ] && ! ls -l /proc/$(cat " + id + ")/fd 2>&1 | grep -q '" + sign
                + "'; do sleep 0.01; done; kill -INT $!; wait $!";
        }
        return outputOf("{ " + run + "; echo ended with $?; } 2>&1");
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
    // Makes a report of a harmless statement, and then puts another one into its file, as a stranger would.
    void addCommand(const std::string& connection)
    {
        report = application(u"NewReport");
        report(u"Database")(u"AddADOCommand", text(connection), fillUp(harmless));
        addField(u"{ado.n}");
    }
    void saveCommand(std::u16string_view statement) const
    {
        save();
        const std::u16string from = fillUp(harmless);
        const std::u16string to = fillUp(statement);
        changeRecords(u"QESession", std::as_bytes(std::span(from)), std::as_bytes(std::span(to)));
    }
    std::string renderCommand(std::u16string_view statement) const
    {
        saveCommand(statement);
        return renderFile();
    }
    // A report with a picture whose address a formula gives.
    void savePictureFrom(const std::string& port) const
    {
        TestReport design(TestReport::Database::real);
        auto item = std::make_unique<RDOleItem>(design.document);
        ASSERT_EQ(
            item->createFromImageFile(KTString(u"" SOURCE_FOLDER "/tests/platform/pictures/data/flag.png")), success);
        RDSection& header = design.reportHeader();
        header.setHeightValue(300);
        auto& picture = design.definition.insertObject(
            std::make_unique<RDOleObject>(header, std::move(item)), header, {0, 0, 300, 300});
        constexpr auto kind = RDFormattingKind::graphicLocation;
        const KTString address = KTString::fromUtf8("'http://127.0.0.1:" + port + "/'");
        RDReportObjectFormat format = picture.getObjectFormat();
        format.setFormula(&design.condition(kind, RDResultKind::text, address), kind);
        picture.setObjectFormat(format);
        ASSERT_EQ(design.document.saveAs(KTString::fromUtf8(path)), success);
    }
    static std::u16string fillUp(std::u16string_view statement)
    {
        std::u16string filled(statement);
        filled.resize(4000, u' ');
        return filled;
    }

    static constexpr std::u16string_view harmless = u"select 12345678 as n";
    // By which the fake server knows what to do. Behind the statement, it wouldn't get it.
    static std::u16string withComment(std::u16string_view comment)
    {
        return std::u16string(harmless).insert(std::size("select") - 1, comment);
    }
    static auto refusedWith(const char* message) { return AllOf(HasSubstr(message), HasSubstr("ended with 1\n")); }

    static constexpr const char* cancelled = "cancelled; ";
    static constexpr const char* output = "/#[0-9]* (deleted)"; // The document has no name before it is complete.
    static inline const std::string onMaria = "Driver=MariaDB Unicode;Server=127.0.0.1;Uid=a;Pwd=b;Port=";
    static inline const std::string onPostgres = "Driver=PostgreSQL Unicode;Servername=127.0.0.1;Uid=a;Pwd=b;Port=";
    static constexpr const char* slowPicture = "HTTP/1.1 200 OK\r\n\r\n";
};

// Accepts connections, and never says anything or sends a little every two seconds.
class SilentServer {
public:
    explicit SilentServer(std::string drops = "", std::size_t dropSize = 1)
    {
        sockaddr_in address {
            .sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
        socklen_t length = sizeof address;
        EXPECT_EQ(bind(m_socket, reinterpret_cast<sockaddr*>(&address), length), 0);
        EXPECT_EQ(listen(m_socket, 5), 0);
        getsockname(m_socket, reinterpret_cast<sockaddr*>(&address), &length);
        m_port = std::to_string(ntohs(address.sin_port));
        if (!drops.empty())
            m_drip = std::jthread([this, drops = std::move(drops), dropSize](
                                      const std::stop_token& stop) { drip(stop, drops, dropSize); });
    }
    SilentServer(const SilentServer&) = delete;
    SilentServer& operator=(const SilentServer&) = delete;
    ~SilentServer()
    {
        m_drip.request_stop();
        shutdown(m_socket, SHUT_RDWR);
        if (m_drip.joinable())
            m_drip.join();
        close(m_socket);
    }

    const std::string& getPort() const { return m_port; }

private:
    void drip(const std::stop_token& stop, const std::string& drops, std::size_t dropSize) const
    {
        std::vector<int> clients;
        for (std::size_t i = 0; !stop.stop_requested(); i = (i + dropSize) % drops.size()) {
            pollfd entry {.fd = m_socket, .events = POLLIN, .revents = 0};
            while (poll(&entry, 1, clients.empty() ? -1 : 0) > 0 && !stop.stop_requested())
                clients.push_back(accept(m_socket, nullptr, nullptr));
            for (const int client : clients)
                send(client, &drops[i], std::min(dropSize, drops.size() - i), MSG_NOSIGNAL);
            std::this_thread::sleep_for(std::chrono::seconds {2});
        }
        std::ranges::for_each(clients, close);
    }

    int m_socket = socket(AF_INET, SOCK_STREAM, 0);
    std::string m_port;
    std::jthread m_drip;
};

// A program in this folder that behaves like a database server, and prints its port.
class FakeServer {
public:
    explicit FakeServer(const std::string& command)
        : m_output(popen(("echo $$; exec python3 " SOURCE_FOLDER "/tests/examples/" + command).c_str(), "r"))
    {
        EXPECT_EQ(std::fscanf(m_output, "%d %d", &m_process, &m_port), 2);
    }
    FakeServer(const FakeServer&) = delete;
    FakeServer& operator=(const FakeServer&) = delete;
    ~FakeServer()
    {
        kill(m_process, SIGKILL);
        pclose(m_output);
    }

    int getPort() const { return m_port; }

private:
    FILE* m_output;
    int m_process = 0;
    int m_port = 0;
};

// A server of the kind of MariaDB that asks for passwords and for files, and describes its columns wrongly.
class CuriousServer : public FakeServer {
public:
    explicit CuriousServer(const std::string& wantedFile, std::string log, const std::string& wantedCertificate = "")
        : FakeServer("curious.py " + wantedFile + " " + log + " " + wantedCertificate)
        , m_log(std::move(log))
    {
    }

    std::string getConnectionText() const
    {
        return "Driver=MariaDB Unicode;Uid=clerk;Database=x;Port=" + std::to_string(getPort());
    }
    std::string takeLog() const // what it was given since the last call
    {
        std::string log = contentOf(m_log);
        std::filesystem::remove(m_log);
        return log;
    }

private:
    std::string m_log;
};

} // namespace

TEST_F(Hostile, connectionsAreRefused)
{
    const std::string maria = DatabaseServer::mariaDb().getConnectionText();
    EXPECT_THAT(renderOn(u"odbc", maria + ";InitStmt={load data local infile '/etc/passwd' into table t}"),
        refusedWith("not run this: load data"));
    EXPECT_THAT(renderOn(u"odbc", "FILEDSN=/dev/zero"), refusedWith("/dev/zero"));
    EXPECT_THAT(renderOn(u"sqlite", "Data File=/dev/zero"), refusedWith("/dev/zero"));
    EXPECT_THAT(renderOn(u"sqlite", "Data File=/dev/stdin"), refusedWith("/dev/stdin"));
    outputOf("mkfifo " + (folder / "pipe"));
    const std::string postgres = DatabaseServer::postgreSql().getConnectionText();
    for (const std::string& text : {maria + ";SSLCA=/dev/zero", maria + ";ForceTLS=1;SSLCRL=" + (folder / "pipe"),
             postgres + ";pqopt={sslmode=verify-ca sslrootcert=" + (folder / "pipe") + "}",
             postgres + ";pqopt={sslmode=prefer sslcrl=/dev/stdin}",
             postgres + ";SSLmode=verify-ca;pqopt={sslrootcert=/proc/self/fd/0}"})
        EXPECT_THAT(renderOn(u"odbc", text), refusedWith("Failed to open the connection")) << text;

    // Through a socket, a database may know the process by its account.
    const std::string local = "Driver=PostgreSQL Unicode;Database=x;Uid=postgres";
    for (const std::string& text : {local + ";Servername=/var/run/postgresql", local + ";Servername=@x",
             local + ";Servername=127.0.0.1,/var/run/postgresql", std::string("Driver=MariaDB Unicode;Socket=/x")})
        EXPECT_THAT(renderOn(u"odbc", text), refusedWith("is a socket of this machine")) << text;
    for (const std::string& text : {local, std::string("Driver=MariaDB Unicode;Server=localhost;Uid=root"),
             std::string("Driver=MariaDB Unicode;Server={localhost };Uid=root;Pwd=x")})
        EXPECT_THAT(renderOn(u"odbc", text), refusedWith("by the account of this process")) << text;
    // The drivers themselves know none of these words, and connect to this machine if they are told no server.
    for (const char* word : {"Host", "Hostname", "Address"})
        for (const char* driver : {"PostgreSQL Unicode", "MariaDB Unicode"})
            EXPECT_THAT(renderOn(u"odbc",
                            std::string("Driver=") + driver + ";Database=x;Uid=postgres;Port=1;" + word + "=127.0.0.2"),
                AnyOf(HasSubstr("at \"127.0.0.2\""), HasSubstr("»127.0.0.2«"), HasSubstr("on '127.0.0.2'")));
    std::ofstream(folder / "machine.ini") << "[Reports]\nMayOpen = Drivers, sockets\n";
    EXPECT_THAT(renderOn(u"odbc", local + ";Servername=/nowhere", "MOBELUX_SETTINGS=" + folder.getPath()),
        refusedWith("/nowhere/"));

    // Other drivers do more than ask a server.
    std::ofstream(folder / "odbc.ini") << "[files]\nDriver=/usr/lib/odbc/libsqlite3odbc.so\nDatabase=x.db\n";
    EXPECT_THAT(renderOn(u"odbc", "DSN=files", "ODBCINI=" + (folder / "odbc.ini")), refusedWith("is a driver that"));
    std::ofstream(folder / "source.dsn") << "DSN=prod\nSERVER=198.51.100.1\n";
    EXPECT_THAT(renderOn(u"odbc", "FILEDSN=" + (folder / "source.dsn")), refusedWith("is a file data source"));

    // The password of the machine's data source stays with its server.
    std::ofstream(folder / "odbc.ini") << "[prod]\nDriver=PostgreSQL Unicode\nServername=localhost\nPort=1\n";
    EXPECT_THAT(renderOn(u"odbc", "DSN=prod;Servername=198.51.100.1", "ODBCINI=" + (folder / "odbc.ini")),
        refusedWith("localhost"));
    // MariaDB's driver doesn't read the data source when it is told a driver, and would connect to this machine.
    std::ofstream(folder / "odbc.ini") << "[prod]\nDriver=MariaDB Unicode\nServer=127.0.0.2\nPort=1\n";
    EXPECT_THAT(renderOn(u"odbc", "DSN=prod;Driver=MariaDB Unicode", "ODBCINI=" + (folder / "odbc.ini")),
        refusedWith("127.0.0.2"));

    // A driver manager with a pool has room for 1024 bytes.
    outputOf("cp /etc/odbcinst.ini " + (folder / "odbcinst.ini"));
    std::ofstream(folder / "odbcinst.ini", std::ios::app) << "\n[ODBC]\nPooling = Yes\n";
    EXPECT_THAT(renderOn(u"odbc", postgres + ";ConnSettings=select '" + std::string(2000, 'x') + "'",
                    "ODBCSYSINI=" + folder.getPath()),
        refusedWith("too long"));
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
            "select pg_reload_conf()"});
    outputOf("until psql -w -h 127.0.0.1 -U guest -c 'select 1' -p "
        + std::to_string(DatabaseServer::postgreSql().getPort()) + " postgres; do sleep 0.1; done");
    KTString connection = getServerShop();
    connection.replace(u";Pwd=secret", u"");
    useServer(u"odbc", connection.toUtf8());
    const Late owner = report;
    EXPECT_NE(print(owner), "");

    connection.replace(u"Uid=tester", u"Uid=guest");
    useServer(u"odbc", connection.toUtf8());
    EXPECT_THAT(exportPdf(report, folder / "stolen.pdf"), HasSubstr("permission denied"));
}

TEST_F(Hostile, serversGetNoPasswordOfTheProcess)
{
    KTString connection = getServerShop();
    connection.replace(u";Pwd=secret", u"");
    EXPECT_THAT(renderOn(u"odbc", connection.toUtf8(), "PGPASSWORD=secret"), refusedWith("Logon failed"));
    std::ofstream(folder / "machine.ini") << "[Reports]\nMayOpen = Sockets\n";
    EXPECT_THAT(renderOn(u"odbc", connection.toUtf8(), "PGPASSWORD=secret MOBELUX_SETTINGS=" + folder.getPath()),
        HasSubstr("ended with 0"))
        << "where reports may use what the process has";
}

TEST_F(Hostile, serversGetNeitherFilesNorPasswords)
{
    std::ofstream(folder / "secret") << "the secret";
    std::ofstream(folder / ".my.cnf") << "[client]\npassword=the secret\n[odbc]\npassword=the secret\n";
    const CuriousServer server(folder / "secret", folder / "log");
    const std::string port =
        std::to_string(std::stoi(server.getConnectionText().substr(server.getConnectionText().rfind('=') + 1)));
    for (const std::string& form : std::vector<std::string> {
             "Server=127.0.0.1", // a harmless one
             "Server=127.0.0.1;Option=65536",
             "Server=127.0.0.1;Option=4295032832", // that number and 2 to the power of 32
             "Server=127.0.0.1;Option= 65536",
             "Server=127.0.0.1;Options=65536",
             "Server=127.0.0.1;USE_MYCNF=1",
             "Server=127.0.0.1;InitStmt={load data local infile 'x' into table t}",
             "Server=127.0.0.1;InitStmt={/* x */ LOAD data local infile 'x' into table t}",
             "Server=127.0.0.1;Option=67108864;InitStmt={select 1;load data local infile 'x' into table t}",
             "Server={host=127.0.0.1;port=" + port + ";init-command=load data local infile 'x' into table t}",
             "Servername={host=127.0.0.1;port=" + port + ";init-command=load data local infile 'x' into table t}",
             "Server={host=127.0.0.1;port=" + port + ";plugin-dir=/tmp;default-auth=x}",
             "Server=x://127.0.0.1",
         }) {
        const std::string said = renderOn(u"odbc", server.getConnectionText() + ";" + form,
            "HOME=" + folder.getPath() + " MOBELUX_PASSWORD='the secret'");
        const std::string log = server.takeLog();
        EXPECT_THAT(log, Not(HasSubstr("secret"))) << form;
        const bool isRefused = !form.starts_with("Server=127") || form.find("infile") != form.npos;
        EXPECT_EQ(log.empty(), isRefused) << form << "\n" << said;
        EXPECT_THAT(said, Not(AnyOf(HasSubstr("could not be loaded"), HasSubstr("ended with 139")))) << form;
    }
}

TEST_F(Hostile, serversAreShownCertificatesOfTheMachineOnlyByItsOwnSettings)
{
    const std::string own = folder / "own.pem";
    outputOf("openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=host -keyout " + own + " -out " + own
        + ".crt 2>&1 && " + "cat " + own + ".crt >> " + own);
    const CuriousServer server(own, folder / "log", own);
    const std::string place = server.getConnectionText() + ";Server=127.0.0.1;Pwd=p;ForceTLS=1;";
    const std::string identity = "SSLCert=" + own + ";SSLKey=" + own;
    for (const std::string& text : {place + identity, place + "sslcert=" + own, place + "SSLKEY={" + own + "}",
             "Driver=PostgreSQL Unicode;Servername=127.0.0.1;pqopt={sslmode=require sslcert=" + own + "}"}) {
        EXPECT_THAT(renderOn(u"odbc", text), refusedWith("")) << text;
        EXPECT_EQ(server.takeLog(), "") << text;
    }

    std::string source = place + identity;
    std::ranges::replace(source, ';', '\n');
    std::ofstream(folder / "odbc.ini") << "[prod]\n" << source << "\n";
    renderOn(u"odbc", "DSN=prod", "ODBCINI=" + (folder / "odbc.ini"));
    EXPECT_THAT(server.takeLog(), HasSubstr("certificate")) << "from a data source";
    std::ofstream(folder / "machine.ini") << "[QueryEngine]\nODBCKeywords = SSLCert, SSLKey\n";
    renderOn(u"odbc", place + identity, "MOBELUX_SETTINGS=" + folder.getPath());
    EXPECT_THAT(server.takeLog(), HasSubstr("certificate")) << "from the settings";
}

TEST_F(Hostile, reportsLeaveFilesToOthers)
{
    const std::filesystem::path file = data.getPath();
    std::string spelling = file.parent_path();
    report = application(u"NewReport");
    std::string refusal;
    try {
        for (int i = 0; i < 300; ++i) {
            spelling += "/.";
            report(u"Database")(u"Tables")(u"Add", text(spelling + "/" + file.filename().native()), u"orders");
        }
    } catch (const std::exception& error) {
        refusal = error.what();
    }
    EXPECT_THAT(refusal, HasSubstr("more than 250 databases"));
}

// The driver would ask again and again for what it is to send, and no cancel ends that.
TEST_F(Hostile, commandsOnServersWaitForNoData)
{
    addCommand("Provider=MSDASQL.1;" + getServerShop().toUtf8());
    saveCommand(u"select 12345678 as n; copy orders from stdin");
    EXPECT_THAT(renderFile("MOBELUX_PASSWORD=secret", "out.pdf --user tester"), refusedWith("not run this: copy"));
}

// A value that was written behind an "E" would have a backslash that hides the quote after it.
TEST_F(Hostile, valuesRunNothing)
{
    report = application(u"NewReport");
    const std::u16string from = fillUp(u"select 1 as n; select  {?p} as m");
    const std::u16string to = fillUp(u"select 1 as n; select E{?p} as m");
    report(u"Database")(u"AddADOCommand", (KTString(u"Provider=MSDASQL.1;") + getServerShop()).view(), from);
    addField(u"{ado.n}");
    save();
    changeRecords(u"QESession", std::as_bytes(std::span(from)), std::as_bytes(std::span(to)));
    EXPECT_THAT(
        renderFile("MOBELUX_PASSWORD=secret", "out.pdf --user tester --param p=x"), refusedWith("does not exist"));
}

TEST_F(Hostile, commandsOnServersSendNoFiles)
{
    std::ofstream(folder / "secret") << "the secret";
    const CuriousServer server(folder / "secret", folder / "log");
    addCommand("Provider=MSDASQL.1;" + server.getConnectionText() + ";Server=127.0.0.1;Pwd=p;Option=67108864");
    for (const char16_t* kind :
        {u"", u" /* kind 1 */", u" /* kind 3 */", u" /* kind 5 */", u" /* kind 12 */", u" /* kind 246 */"})
        EXPECT_THAT(renderCommand(withComment(kind)), HasSubstr("ended with 0"))
            << "although the server claims endless digits" << KTString(kind).toUtf8();
    for (const std::u16string_view statement : {
             u"load data local infile 'x' into table t",
             u"{load data local infile 'x' into table t}",
             u" { /* x */ LOAD DATA LOCAL INFILE 'x' into table t }",
             u"{{load data local infile 'x' into table t}}",
             u"-- x\nload xml local infile 'x' into table t",
             u"# x\n/**/ (load data local infile 'x' into table t)",
             u"/*!50000 load data local infile 'x' into table t */",
             u"select 1; load data local infile 'x' into table t",
             u"select 1;{load data local infile 'x' into table t}",
         }) {
        const std::string said = renderCommand(statement);
        EXPECT_THAT(said, refusedWith("")) << KTString(statement).toUtf8();
        EXPECT_THAT(server.takeLog(), Not(HasSubstr("secret"))) << KTString(statement).toUtf8();
    }
}

TEST_F(Hostile, commandsReadTheirFileAndDoNothingElse)
{
    data.run("create virtual table docs using fts4(body); insert into docs values ('hello');"
             "create virtual table texts using fts5(body); insert into texts values ('hello');"
             "create virtual table areas using rtree(id, low, high); insert into areas values (1, 2, 3)");
    addCommand("Data File=" + data.getPath());
    const std::u16string copy = KTString::fromUtf8(folder / "x.db").string();
    EXPECT_THAT(renderCommand(harmless), HasSubstr("ended with 0"));
    for (const std::u16string_view statement : {
             u"select length(body) as n from docs, json_each('[1]') where docs match 'hello'",
             u"select length(highlight(texts, 0, '<', '>')) as n from texts where texts match 'hel*' order by rank",
             u"select areas.id as n from areas, json_tree('{\"a\": [1]}') where low < 3 and high > 2",
             u"select count(*) as n from pragma_table_info('orders')",
         })
        EXPECT_THAT(renderCommand(statement), HasSubstr("ended with 0")) << KTString(statement).toUtf8();
    for (const std::u16string& statement : std::vector<std::u16string> {
             u"select length(fts3_tokenizer('simple', x'4141414141414141')) as n",
             u"select length(FTS3_TOKENIZER('simple')) as n from docs",
             u"select n from (select length(\"fts3_tokenizer\"('porter')) as n) where n > 0",
             u"select load_extension('/tmp/x') as n",
             u"select sqlite_log(1, 'x') as n",
             u"select length(sql) as n from sqlite_stmt",
             u"select hard_heap_limit as n from pragma_hard_heap_limit(1000)",
             u"PRAGMA hard_heap_limit = 1000",
             u"PRAGMA temp_store_directory = '/tmp'",
             u"attach '" + copy + u"' as x",
             u"vacuum into '" + copy + u"'",
             u"insert into orders values (9, 9, 9) returning id as n",
             u"update sqlite_master set sql = '' returning 1 as n",
             u"insert into docs(docs) values ('optimize')",
             u"create temp table x as select 1 as n",
         })
        EXPECT_THAT(renderCommand(statement),
            AllOf(AnyOf(HasSubstr("rror"), HasSubstr("denied"), HasSubstr("not authorized")),
                HasSubstr("ended with 1\n")))
            << KTString(statement).toUtf8();
    EXPECT_FALSE(std::filesystem::exists(folder / "x.db"));
}

TEST_F(Hostile, functionsEndWhenTheRunIsCancelled)
{
    patience = 2;
    addCommand("Data File=" + data.getPath());
    // Texts of 40 million letters
    for (const std::u16string_view function : {
             u"instr(a, substr(a, 1, 20000000) || 'b')",
             u"length(replace(a, substr(a, 1, 20000000) || 'b', ''))",
             u"length(trim(a, substr(hex(randomblob(10000000)), 2) || 'b'))",
             u"a like '%' || substr(a, 1, 200) || 'b'",
             u"a glob '*' || substr(a, 1, 200) || 'b'",
         }) {
        const KTString statement = KTString(u"with t as materialized (select hex(zeroblob(20000000)) as a), many(i) as"
                                            u" (select 1 union all select i + 1 from many) select max(")
            + function + u") as n from t, many";
        EXPECT_THAT(renderCommand(statement), HasSubstr(cancelled)) << statement.toUtf8();
    }
}

// SQLite looks at its interrupt only at jumps between its instructions, and never while it prepares a statement.
TEST_F(Hostile, statementsEndWhereSQLiteDoesNotLook)
{
    constexpr int depth = 25; // Each level names the one below twice.
    std::u16string tables = u"with c0 as (select 1 as id, 1 as customer, 1.0 as amount)";
    std::string views = "create view c0 as select 1 as id, 1 as customer, 1.0 as amount;";
    for (int i = 1; i <= depth; ++i) {
        const std::string below = "c" + std::to_string(i - 1);
        const std::string level = "c" + std::to_string(i);
        const std::string both = "select * from " + below + " union all select * from " + below;
        tables += plat::fromUtf8(", " + level + " as (" + both + ")");
        views += "create view " + level + " as " + both + ";";
    }
    auto addAll = [](std::u16string_view term, int count) {
        std::u16string sum(term);
        for (int i = 1; i < count; ++i)
            sum += u"+" + std::u16string(term);
        return sum;
    };
    auto onText = [](std::u16string_view text, std::u16string_view sum) {
        return u"with t as materialized (select " + std::u16string(text) + u" as a) select " + std::u16string(sum)
            + u" as n from t";
    };
    const std::u16string zeros = u"hex(zeroblob(49000000))";
    std::u16string sums = u"with s0 as (select " + zeros + u" as a limit 1)"; // s12 makes 4096 additions
    for (int i = 1; i <= depth; ++i)
        sums +=
            plat::fromUtf8(", s" + std::to_string(i) + " as (select a + a as a from s" + std::to_string(i - 1) + ")");

    addCommand("Data File=" + data.getPath());
    for (const std::u16string& statement : {
             onText(u"replace(hex(zeroblob(4000000)), '00', '%J')", addAll(u"length(strftime(a, 'now'))", 85)),
             onText(u"'[' || replace(hex(zeroblob(7000000)), '00', '[],')", addAll(u"json_valid(a || random())", 85)),
             onText(zeros, addAll(u"json_valid(a || 0)", 150)),
             onText(zeros, addAll(u"(a like '%00000000000000000000000000000000000001%')", 70)),
             onText(zeros, addAll(u"length(a)", 350)),
             onText(zeros, addAll(u"(a || 'é' < a || 'è' collate kt_text_nocase)", 80)),
             onText(zeros, u"kt_like(a, '*' || substr(a, 1, 1000000) || '1')"),
             sums + u" select a as n from s12",
         })
        EXPECT_THAT(renderCommand(statement), refusedWith("too big")) << KTString(statement).toUtf8();

    const std::u16string branches = tables + u" select max(id) as n from c25";
    sign = data.getPath();
    for (const std::u16string& statement : {branches, sums + u" select a as n from s25"})
        EXPECT_THAT(renderCommand(statement), HasSubstr(cancelled)) << KTString(statement).toUtf8();
    sign.clear();
    if (std::string(HOST_FLAGS).empty()) { // With the address sanitizer, it takes ten minutes to use up the memory.
        EXPECT_THAT(renderCommand(branches), refusedWith("memory"));
    }

    report = application(u"NewReport");
    addOrders();
    save();
    data.run((views + "drop table orders; create view orders as select * from c25").c_str());
    EXPECT_THAT(renderFile(), refusedWith("too many references"));
}

// A file of 45 KB, in which each page of a table names the next one 400 times.
TEST_F(Hostile, tablesWithoutAnEndAreCounted)
{
    patience = 2;
    addOrders();
    report.put(u"VerifyOnEveryPrint", true); // The first row of a view tells the types of its columns.
    save();
    data.run("create table maze(n); insert into maze values (1); drop table orders;"
             "create view orders as select count(*) as id, 1 as customer, 1.0 as amount from maze");
    outputOf("python3 - " + data.getPath() + " <<'END'" + R"(
import sqlite3, struct, sys
database = sqlite3.connect(sys.argv[1])
size, = database.execute("pragma page_size").fetchone()
root, = database.execute("select rootpage from sqlite_master where name = 'maze'").fetchone()
database.close()
with open(sys.argv[1], "r+b") as file:
    pages = file.read()
    next = len(pages) // size
    def write(index, page):
        file.seek(index * size)
        file.write(page)
    def repeat(child, count=400):
        start = size - 5 * count
        places = b"".join(struct.pack(">H", start + 5 * i) for i in range(count))
        return (struct.pack(">BHHHBI", 5, 0, count, start, 0, child) + places).ljust(start, b"\0") + struct.pack(
            ">IB", child, 1) * count
    write(root - 1, repeat(next + 1))
    for i in range(8):
        write(next + i, repeat(next + i + 2))
    write(next + 8, pages[(root - 1) * size:root * size])
    file.seek(28)
    file.write(struct.pack(">I", next + 9))
END
)");
    EXPECT_THAT(renderFile(), HasSubstr(cancelled));
    addCommand("Data File=" + data.getPath());
    for (const std::u16string_view statement : {
             u"select count(*) as n from maze",
             u"select (select count(*) from maze) + 1 as n from json_each('[1]')",
             u"select max(n) as n from maze",
         })
        EXPECT_THAT(renderCommand(statement), HasSubstr(cancelled)) << KTString(statement).toUtf8();
}

TEST_F(Hostile, serversThatStaySilentAreGivenUp)
{
    patience = 2;
    const SilentServer server;
    grace = 25; // the driver itself waits for half a minute
    EXPECT_THAT(renderOn(u"odbc", onMaria + server.getPort() + ";Database=x"), HasSubstr(cancelled));
}

TEST_F(Hostile, serversThatSendWithoutAnEndAreGivenUp)
{
    patience = 2;
    grace = 30;
    const CuriousServer mariaServer("x", folder / "log");
    const FakeServer postgresServer("endless.py");
    const std::string maria = onMaria + std::to_string(mariaServer.getPort());
    const std::string postgres = onPostgres + std::to_string(postgresServer.getPort());
    std::vector<std::future<std::string>> results;
    for (const std::string& connection :
        {maria + ";Database=endless", postgres + ";Database=endless", postgres + ";Database=x"}) {
        useServer(u"odbc", connection);
        save();
        results.push_back(startRendering());
    }
    addCommand("Provider=MSDASQL.1;Database=x;" + maria);
    saveCommand(withComment(u" /* endless */"));
    results.push_back(startRendering());
    for (std::future<std::string>& result : results)
        EXPECT_THAT(result.get(), HasSubstr(cancelled));
}

TEST_F(Hostile, serversThatHoldALogonAreGivenUpWithoutACancel)
{
    const SilentServer silent;
    const SilentServer slow(std::string("@\0\0\0\n5.5.5-10.6.0-MariaDB", 25));
    const SilentServer slowToo(std::string("R\0\0\7\xD0", 5)); // which announces 2000 bytes
    const SilentServer slowest(slowPicture, 4);
    const CuriousServer endless("x", folder / "log");
    const FakeServer endlessToo("endless.py");
    std::vector<std::future<std::string>> results;
    for (const std::string& connection : {onMaria + silent.getPort() + ";Database=x;Conn_Timeout=100000",
             onMaria + slow.getPort() + ";Database=x", onPostgres + slowToo.getPort() + ";Database=x",
             onMaria + std::to_string(endless.getPort()) + ";Database=endless",
             onPostgres + std::to_string(endlessToo.getPort()) + ";Database=endless"}) {
        useServer(u"odbc", connection);
        save();
        results.push_back(startRendering());
    }
    savePictureFrom(slowest.getPort());
    patience = 80;
    EXPECT_THAT(startRendering().get(), HasSubstr("ended with 0")) << "without the picture";
    for (std::future<std::string>& result : results)
        EXPECT_THAT(result.get(), refusedWith("cannot be opened/accessed"));
}

TEST_F(Hostile, picturesFromSilentServersEndWhenTheRunIsCancelled)
{
    patience = 2;
    const SilentServer silent;
    const SilentServer slow(slowPicture);
    for (const SilentServer* server : {&silent, &slow}) {
        savePictureFrom(server->getPort());
        EXPECT_THAT(renderFile(), HasSubstr(cancelled));
    }
}

TEST_F(Hostile, formulasEndWhenTheRunIsCancelled)
{
    patience = 2;
    addOrders();
    report(u"FormulaFields")(u"Add", u"Endless",
        u"option loop 2000000000; stringVar s := ReplicateString('x', 60000); while true do s := StrReverse(s); s");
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
    save();
    EXPECT_THAT(renderFile("", "out.pdf"), HasSubstr(cancelled));
    patience = 600;
    EXPECT_THAT(renderFile("", "out.csv"), refusedWith("too big"));
    sign = output;
    data.run("delete from many where i > 4400");
    memory = 2'000'000;
    for (const char* document : {"out.csv", "out.tsv"})
        EXPECT_THAT(renderFile("", document), HasSubstr(cancelled)) << document;
}

TEST_F(Hostile, longTextsEndWhenTheRunIsCancelled)
{
    sign = output;
    data.run("create table notes (body text); insert into notes values ('x')");
    addTable(u"notes");
    const Late field = addField(u"{notes.body}");
    field.put(u"CanGrow", true);
    for (const auto& [format, piece] : std::initializer_list<std::pair<VXTextFormat, std::string>> {
             {vxStandardText, "\n"},
             {vxHTMLText, "<div>"}, // nested deeper than the stack
             {vxHTMLText, "<table><tr><td>"},
             {vxHTMLText, "<font><p>"},
             {vxHTMLText, "<li>x"},
             {vxRTFText, "\\par x"},
             {vxRTFText, "\\b x\\b0 x"},
         }) {
        field.put(u"TextFormat", +format);
        save();
        data.run(
            ("update notes set body = '{\\rtf1 ' || replace(hex(zeroblob(2000000)), '00', '" + piece + "')").c_str());
        EXPECT_THAT(renderFile(), HasSubstr(cancelled)) << piece;
        data.run("update notes set body = 'x'");
    }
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

TEST_F(Hostile, smallPicturesNeedLittleMemory)
{
    // One bit for each pixel, so that a few KB are enough; as colours they need 470 MB.
    outputOf("cd " + folder.getPath() + " && python3 - <<'END'" + R"(
import struct, zlib
size = 10900
def part(name, data):
    return struct.pack(">I", len(data)) + name + data + struct.pack(">I", zlib.crc32(name + data))
with open("a.png", "wb") as file:
    file.write(b"\x89PNG\r\n\x1a\n" + part(b"IHDR", struct.pack(">IIBBBBB", size, size, 1, 0, 0, 0, 0)))
    file.write(part(b"IDAT", zlib.compress(bytes((size // 8 + 2) * size), 9)) + part(b"IEND", b""))
fax = b"\xff" * (size // 8 + 1) + b"\x00\x10\x01" # each blank row is one bit
tags = [(256, size), (257, size), (258, 1), (259, 4), (262, 0), (273, 8), (277, 1), (278, size), (279, len(fax))]
with open("a.tif", "wb") as file:
    file.write(b"II*\0" + struct.pack("<I", 8 + len(fax) + len(fax) % 2) + fax + b"\0" * (len(fax) % 2))
    file.write(struct.pack("<H", len(tags)) + b"".join(struct.pack("<HHII", tag, 4, 1, value) for tag, value in tags))
    file.write(bytes(4))
END
)");
    memory = 2'500'000;
    for (const auto& [picture, document] : {std::pair("a.png", "out.pdf"), std::pair("a.tif", "out.pdf"),
             std::pair("a.png", "out.html"), std::pair("a.tif", "out.html"), std::pair("a.png", "out.rtf")}) {
        report = application(u"NewReport");
        for (int i = 0; i < 10; ++i) {
            const std::string own = folder / std::to_string(i) + picture;
            std::ofstream(own, std::ios::binary) << contentOf(folder / picture) << i; // no two are the same
            report(u"Sections")[u"RH"](u"AddPictureObject", text(own), 0, i * 1000);
        }
        save();
        patience = 3;
        EXPECT_THAT(renderFile("", document), AnyOf(HasSubstr(cancelled), HasSubstr("ended with 0")))
            << picture << " " << document;
        if (std::filesystem::exists(folder / document)) {
            EXPECT_LT(std::filesystem::file_size(folder / document), 10'000'000U) << picture << " " << document;
        }
    }
    patience = 600;
    std::ofstream(folder / "machine.ini") << "[FormatOptions]\nMaxPictureMegapixels = 100\n";
    EXPECT_THAT(renderFile("MOBELUX_SETTINGS=" + folder.getPath(), "out.rtf"), refusedWith("MaxPictureMegapixels"));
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

TEST_F(Hostile, theViewerServesItsOwnPagesAndKeepsNobodyWaiting)
{
    addOrders();
    save();
    EXPECT_EQ(outputOf("timeout 60 python3 - " BUILD_FOLDER "/bin/viewer " + path + " <<'END'" + R"(
import socket, subprocess, sys, urllib.error, urllib.request
viewer = subprocess.Popen(sys.argv[1:], stdout=subprocess.PIPE, text=True)
url = viewer.stdout.readline().strip()
host, port = url.removeprefix("http://").strip("/").split(":")
slow = [socket.create_connection((host, int(port))) for _ in range(40)]
for connection in slow:
    connection.send(b"G")
for name, site in (("Sec-Fetch-Site", "none"), ("Sec-Fetch-Site", "same-origin"), ("Sec-Fetch-Site", "cross-site"),
                   ("Sec-Fetch-Site", "same-site"), ("Host", "shop.example"), ("Host", "127.0.0.1:1")):
    try:
        request = urllib.request.Request(url + "?refresh=1", headers={name: site})
        print(site, urllib.request.urlopen(request).status)
    except urllib.error.HTTPError as error:
        print(site, error.code)
viewer.kill()
END
)"),
        "none 200\nsame-origin 200\ncross-site 403\nsame-site 403\nshop.example 403\n127.0.0.1:1 403\n");
}

TEST_F(Hostile, theViewersTreeLeadsToHiddenAndToNamelessGroups)
{
    data.run("create table visits (town text, name text, hours real);"
             "insert into visits values ('', 'Ada', 1), ('Rome', 'Bea', 2), ('Rome', 'Cy', 3)");
    report(u"Database")(u"Tables")(u"Add", text(data.getPath()), u"visits");
    const Late columns = report(u"Database")(u"Tables")[1](u"Fields");
    for (std::int16_t group : {0, 1})
        report(u"AddGroup", group, columns[group + 1], +vxGCAnyValue, +vxAscendingOrder);
    addField(u"{visits.hours}");
    for (const char16_t* hidden : {u"GH2", u"D"})
        report(u"Areas")[hidden].put(u"HideForDrillDown", true);
    save();
    EXPECT_EQ(outputOf("timeout 60 python3 - " BUILD_FOLDER "/bin/viewer " + path + " <<'END'" + R"(
import subprocess, sys, urllib.request
viewer = subprocess.Popen(sys.argv[1:], stdout=subprocess.PIPE, text=True)
url = viewer.stdout.readline().strip()
def read(query):
    return urllib.request.urlopen(url + "?part=" + query).read().decode()
print(">&ndash;</a>" in read("tree"), "3.00" in read("page"), "3.00" in read("page&show=1-1"))
viewer.kill()
END
)"),
        "True False True\n");
}

// Reports that a stranger could send to a server. Each is printed by a process of its own, whose memory and time are
// limited from outside.
#include "components/query/DatabaseServer.h"
#include "lumo/Host.h"

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

class Hostile : public HostTest {
protected:
    int patience = 2; // seconds

    // Returns what `render` says, and its result. After that time it is interrupted, as a host would cancel a run, and
    // killed a minute later, which gives 137.
    std::string render(const std::string& variables = "") const
    {
        report(u"SaveAs", text(path), +vxDefaultFileFormat);
        const std::string limits = std::string(HOST_FLAGS).empty() ? "ulimit -v 4000000; " : ""; // sanitizers map more
        return outputOf("{ " + limits + variables + " timeout -s INT -k 60 " + std::to_string(patience) + " "
            + BUILD_FOLDER "/bin/render " + path + " " + (folder / "out.pdf") + "; echo ended with $?; } 2>&1");
    }
    std::string renderOn(const KTString& driver, const std::string& connection, const std::string& variables = "")
    {
        report = application(u"NewReport");
        addOrders();
        const Late table = report(u"Database")(u"Tables")[1];
        table.put(u"DllName", driver.view());
        table.put(u"ConnectBufferString", text(connection));
        return render(variables);
    }
    static auto refusedWith(const char* message) { return AllOf(HasSubstr(message), HasSubstr("ended with 1\n")); }

    static constexpr const char* cancelled = "ended with 124";
};

} // namespace

TEST_F(Hostile, connectionsAreRefused)
{
    patience = 60; // a refusal comes by itself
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

TEST_F(Hostile, serversThatStaySilentAreGivenUp)
{
    const int silent = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address {.sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
    socklen_t length = sizeof address;
    ASSERT_EQ(bind(silent, reinterpret_cast<sockaddr*>(&address), length), 0);
    ASSERT_EQ(listen(silent, 5), 0);
    getsockname(silent, reinterpret_cast<sockaddr*>(&address), &length);
    const std::string port = std::to_string(ntohs(address.sin_port));
    EXPECT_THAT(renderOn(u"odbc", "Driver=MariaDB Unicode;Server=127.0.0.1;Uid=a;Pwd=b;Database=x;Port=" + port),
        HasSubstr(cancelled));
    close(silent);
}

TEST_F(Hostile, formulasEndWhenTheRunIsCancelled)
{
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

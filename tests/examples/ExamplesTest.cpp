/*
 * Runs the example programs as a user would, through shell commands in a folder of their own, and
 * judges them by their output, exit status and files. Before each test, the demo's database,
 * report and document are made there. The tests then read the text of finished documents and
 * compare their totals with what SQL gives for the same conditions. Reports that need parameters
 * or a server are first built through the engine's own interface and saved for the programs to
 * open.
 */
#include "Installed.h"
#include "data/ServerShop.h"
#include "lumo/Host.h"

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// Runs the example programs in a folder that holds the demo's database, report and document.
class Examples : public HostTest {
protected:
    Examples()
    {
        // The SQL comes through standard input and is read as UTF-8 whatever the locale, since the
        // data has names such as Tŷ Gwyn.
        output("python3 -c 'import sqlite3, sys; sqlite3.connect(\"sales.db\").executescript(open(0, "
               "encoding=\"utf8\").read())' "
               "<" SOURCE_FOLDER "/examples/demo/sales.sql");
        output("demo-report sales.db sales.rpt sales.pdf");
    }

    std::string inFolder(const std::string& command) const
    {
        // The parentheses keep the folder and path to this command and hold together one that has
        // pipes or several steps. The built programs come first in the path.
        return "(cd " + folder.getPath() + " && export PATH=" BUILD_FOLDER "/bin:$PATH && " + command + ")";
    }
    std::string output(const std::string& command) const { return outputOf(inFolder(command)); }
    std::string textOf(const std::string& document) const
    {
        // Runs of spaces from the layout become one, so tests can look for a label and its number
        // with a single space between them. Line breaks remain.
        return output("pdftotext -layout " + document + " - | tr -s ' '");
    }
    std::string query(const std::string& database, const std::string& sql) const
    {
        // Gives the first column of the first row, without a line end. The SQL stands inside
        // double quotes for the shell and triple single quotes for Python, so it may hold single
        // quotes but no double ones.
        return output("python3 -c \"import sqlite3; print(sqlite3.connect('" + database + "').execute('''" + sql
            + "''').fetchone()[0], end='')\"");
    }

    void expectFailure(const std::string& command, const std::string& thing, const std::string& message) const
    {
        // An older document lies at the target and must survive the failure. It is written before
        // the files are listed, so that the second listing differs only by what the command left
        // behind.
        std::ofstream(folder / "out.pdf") << "older";
        std::string files = output("ls -A");
        CommandResult result = runCommand(inFolder(command));
        // Exactly 1 is asked for, so a program that crashes doesn't pass as one that reports an
        // error.
        EXPECT_EQ(result.status, 1) << command;
        EXPECT_THAT(result.output, AllOf(HasSubstr(thing), HasSubstr(message))) << command;
        EXPECT_TRUE(contentOf(folder / "out.pdf") == "older") << command;
        EXPECT_EQ(output("ls -A"), files);
    }
};

TEST_F(Examples, theSavedReportGivesTheSamePagesAsTheOneThatWasDesigned)
{
    output("qpdf --check sales.pdf");
    std::string pages = textOf("sales.pdf");
    std::string total = query("sales.db", "select sum(quantity) from sales");
    // The comma goes in after the first digit, as 1234 becomes 1,234, so the total must have four
    // digits.
    EXPECT_THAT(pages,
        AllOf(HasSubstr("Page 2 of 5"), HasSubstr("Tŷ Gwyn"), HasSubstr("By half-year"),
            HasSubstr("Total for all regions " + total.insert(1, ",") + " £")));

    // One run makes a document, the other a report with its data saved in it. Both come before the
    // customers of North are deleted and must still show them.
    output("render sales.rpt fresh.pdf && render sales.rpt kept.rpt");
    output("python3 -c \"import sqlite3; sales = sqlite3.connect('sales.db'); "
           "sales.execute('delete from customers where region = \\'North\\''); sales.commit()\"");
    // With the database at hand, the report reads it anew, so North is missing from later.pdf and
    // no hint is given.
    EXPECT_THAT(output("render sales.rpt later.pdf 2>&1"), Not(HasSubstr("--refresh")));
    // With the database gone, kept.rpt falls back on its saved data, and the output points to
    // --refresh.
    EXPECT_THAT(output("rm sales.db && render kept.rpt saved.pdf 2>&1"), HasSubstr("--refresh"));
    // The pages are compared as pictures, since two documents that look alike needn't have equal
    // bytes.
    for (std::string name : {"fresh", "saved"})
        EXPECT_EQ(output("pdftoppm -r 50 " + name + ".pdf | cksum"), output("pdftoppm -r 50 sales.pdf | cksum"))
            << name;
    EXPECT_THAT(textOf("later.pdf"), AllOf(HasSubstr("Total for South"), Not(HasSubstr("Total for North"))));
}

TEST_F(Examples, renderAndTheViewerTakeParameters)
{
    output("render sales.rpt north.pdf --selection \"{sales.region} = 'North'\"");
    EXPECT_THAT(textOf("north.pdf"), AllOf(HasSubstr("Total for North"), Not(HasSubstr("East"))));

    report = application(u"OpenReport", text(folder / "sales.rpt"));
    report(u"ParameterFields")(u"Add", u"Region", vxStringField).put(u"EnableMultipleValues", true);
    report(u"ParameterFields")(u"Add", u"From", vxDateField);
    report(u"ParameterFields")(u"Add", u"Least", vxNumberField);
    report.put(u"RecordSelectionFormula",
        u"{sales.region} = {?Region} and {sales.ordered_on} >= {?From} and {sales.price} >= {?Least}");
    // Without this, the report would go on with the rows that were saved before the new formula.
    report(u"DiscardSavedData");
    report(u"SaveAs", text(path), vxDefaultFileFormat);

    // Region is named twice because it takes several values, which the formula treats as a choice:
    // South or West.
    output("render report.rpt some.pdf --param Region=South --param Region=West --param From=2026-07-01 --param "
           "Least=19.75");
    std::string expected = query("sales.db",
        "select sum(quantity) from sales where region in ('South', 'West') and ordered_on >= '2026-07-01' and price >= "
        "19.75");
    EXPECT_THAT(textOf("some.pdf"), HasSubstr("Total for all regions " + expected + " £"));
    // The viewer runs in the background and writes its address to a file. The loop waits for a
    // slash in it, but also ends if the viewer has died. Proxy settings are bypassed, as the
    // address is local. The search "%26+vale" means "& vale"; it must find "& Vale" in spite of
    // the case and return it escaped for HTML.
    EXPECT_THAT(
        output(
            "{ viewer report.rpt --param Region=South --param Region=West --param From=2026-07-01 --param Least=19.75 "
            ">address & until grep -q / address || ! kill -0 $!; do sleep 0.05; done; python3 -c '"
            "import urllib.request as u; browser = u.build_opener(u.ProxyHandler({}))\n"
            "for query in \"page=last\", \"page=1&search=%26+vale\":\n"
            "  print(browser.open(open(\"address\").read().strip() + \"?part=page&\" + query).read().decode())'; "
            "kill $!; }"),
        AllOf(HasSubstr(expected), HasSubstr("<mark id=\"found\">&amp; Vale</mark>")));
    expectFailure("render report.rpt out.pdf --param Region=South --param Least=1", "From", "report.rpt");
    expectFailure("render report.rpt out.pdf --param Least=much", "Least", "much");
    expectFailure("render report.rpt out.pdf --param Least=19,75", "Least", "19,75");
    // The message must show a date in the form that is accepted.
    expectFailure("render report.rpt out.pdf --param From=01/07/2026", "From", "2026-12-31");
    expectFailure("render report.rpt out.pdf --param Least=1 --param Least=2", "Least", "a single value");

    // Parameters count from 1 in the order they were added, so this is Least. It now takes a
    // range, and the formula compares with "=" instead of ">=".
    report(u"ParameterFields")[3].put(u"DiscreteOrRangeKind", vxRangeValue);
    report.put(u"RecordSelectionFormula",
        u"{sales.region} = {?Region} and {sales.ordered_on} >= {?From} and {sales.price} = {?Least}");
    report(u"SaveAs", text(path), vxDefaultFileFormat);
    // Each range stands beside the SQL it must equal. Both bounds belong to it, as in "between";
    // one left out is open, and a value without dots is a range of that value alone.
    const std::pair<const char*, const char*> ranges[] = {{"10..19.75", "price between 10 and 19.75"},
        {"19.75..", "price >= 19.75"}, {"..19.75", "price <= 19.75"}, {"19.75", "price = 19.75"}};
    for (const auto& [range, condition] : ranges) {
        output("render report.rpt some.pdf --param Region=South --param From=2026-07-01 --param Least="
            + std::string(range));
        expected = query("sales.db",
            "select sum(quantity) from sales where region = 'South' and ordered_on >= '2026-07-01' and "
                + std::string(condition));
        EXPECT_THAT(textOf("some.pdf"), HasSubstr("Total for all regions " + expected + " £")) << range;
    }
    // Two dots without any bound are refused.
    expectFailure("render report.rpt out.pdf --param Least=..", "Least", "..");

    report = application(u"NewReport");
    // Greeting exists only in the subreport, yet --param must reach it by its name.
    const Late subreport = details()(u"AddSubreportObject", u"sub", 0, 0)(u"OpenSubreport");
    subreport(u"ParameterFields")(u"Add", u"Greeting", vxStringField);
    subreport(u"Sections")[u"RH"](u"AddFieldObject", u"{?Greeting}", 0, 0);
    report(u"SaveAs", text(path), vxDefaultFileFormat);
    output("render report.rpt sub.pdf --param Greeting=Welcome");
    EXPECT_THAT(textOf("sub.pdf"), HasSubstr("Welcome"));
}

TEST_F(Examples, badInputIsNamedAndChangesNothing)
{
    const struct {
        const char* command;
        const char* thing;
        const char* message;
    } cases[] = {
        {"render missing.rpt out.pdf", "missing.rpt", "not found"},
        {"render sales.db out.pdf", "sales.db", "Access denied."},
        {"render sales.rpt out.pdf --selection '{sales.none} = 1'", "{sales.none}", "field name is not known"},
        {"render sales.rpt out.pdf --param Colour=red", "Colour", "no parameter"},
        {"render sales.rpt missing/out.pdf", "missing/out.pdf", "Failed to export the report."},
        {"render sales.rpt out.nothing", "out.nothing", ".pdf"},
        {"sales-report missing.db out.pdf", "missing.db", "cannot read"},
    };
    for (const auto& [command, thing, message] : cases)
        expectFailure(command, thing, message);
    // A font configuration that names no folders leaves the program without fonts.
    std::ofstream(folder / "none.conf") << "<fontconfig></fontconfig>";
    expectFailure("FONTCONFIG_FILE=$PWD/none.conf render sales.rpt out.pdf", "out.pdf", "No fonts are installed");
    // A CSV file needs no fonts, so this export succeeds. The database is removed only afterwards,
    // for the refresh below that must fail.
    output("FONTCONFIG_FILE=$PWD/none.conf render sales.rpt out.csv && rm out.csv sales.db");
    expectFailure("render sales.rpt out.pdf --refresh", "sales.db", "cannot run");
}

TEST_F(Examples, renderLogsOnToAServer)
{
    report(u"Database")(u"Tables")(u"Add", u"orders", Variant(), getServerShop().view(), Variant(), u"vxdb_odbc.dll");
    addField(u"{orders.amount}");
    report(u"SaveAs", text(path), vxDefaultFileFormat);

    EXPECT_THAT(output("MOBELUX_PASSWORD=secret render report.rpt orders.pdf --user tester 2>&1"),
        HasSubstr("log on as tester to Driver=PostgreSQL"));
    EXPECT_THAT(textOf("orders.pdf"), HasSubstr(".00"));
    // The password comes from the environment, and a wrong one must be reported together with the
    // user's name.
    expectFailure("MOBELUX_PASSWORD=wrong render report.rpt out.pdf --user tester", "as tester", "Logon failed");

    report(u"Database")(u"Tables")(u"Item", 1)(u"SetLogOnInfo", u"", Variant(), u"tester"); // the report names the user
    report(u"SaveAs", text(path), vxDefaultFileFormat);
    // The old document is deleted so that it can't pass for the new one. The empty --user leaves
    // the user to the report.
    output("rm orders.pdf && MOBELUX_PASSWORD=secret render report.rpt orders.pdf --user ''");
    EXPECT_THAT(textOf("orders.pdf"), HasSubstr(".00"));
}

// The numbers in the view start at 1 and grow without end, so "i < 0" never holds and the query
// runs on without giving a row. In the command, "set -m" matters: without job control, the shell
// would start the background program with interrupts ignored. The time limit ends the test if the
// signal has no effect.
TEST_F(Examples, renderStopsOnAnInterrupt)
{
    // The column has a declared type, so that adding the view needn't wait for its first row.
    DataFile endless("create table t (id integer); insert into t values (1);"
                     "create view orders as with recursive n(i) as (select 1 union all select i + 1 from n) "
                     "select id from t, n where i < 0");
    report(u"Database")(u"Tables")(u"Add", text(endless.getPath()), u"orders");
    addField(u"{orders.id}");
    report(u"SaveAs", text(path), vxDefaultFileFormat);
    // The signal comes once the program has opened the database.
    expectFailure("timeout 60 bash -c 'set -m; render report.rpt out.pdf & until ls -l /proc/$!/fd | grep -q "
            + endless.getPath() + "; do sleep 0.05; done; kill -INT $!; wait $!'",
        "out.pdf", "cancelled");
}

TEST_F(Examples, renderFindsItsPluginsInAProcessWithoutProc)
{
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "The sanitizer itself needs /proc.";
#endif
    // Gives the command its own mounts and covers /proc with an empty file system. The "--"
    // becomes the inner shell's $0, so "$@" is exactly the command that follows.
    const std::string inCage = "unshare -rm sh -c 'mount -t tmpfs none /proc && exec \"$@\"' -- ";
    // Some machines forbid such namespaces, which says nothing about the program.
    if (runCommand(inCage + "true").status != 0)
        GTEST_SKIP() << "This machine makes no cages.";
    output(inCage + "render sales.rpt caged.pdf");
    EXPECT_EQ(textOf("caged.pdf"), textOf("sales.pdf"));
}

TEST_F(Examples, theLongListingHasEveryRowAndTheRightTotals)
{
    output("python3 " SOURCE_FOLDER "/bench/report/make-data.py long.db 3000");
    output("sales-report long.db long.pdf --page-count");
    std::string count = output("qpdf --show-npages long.pdf");
    // Drops the line end, so that the count can stand inside the expected text. There a line end
    // follows it, so 12 pages wouldn't match 120.
    count.pop_back();
    EXPECT_THAT(textOf("long.pdf"),
        AllOf(HasSubstr("Page 1 of " + count + "\n"),
            HasSubstr(
                query("long.db", "select printf('Grand total %d %.2f', sum(quantity), sum(amount)) from sales"))));
    // Counts the lines with a number and then a date, 20 and eight more characters as in
    // 2026-07-01. Each row must appear once, so 3000 are expected.
    EXPECT_EQ(output("pdftotext -layout long.pdf - | grep -cE '^ +[0-9]+ +20[0-9-]{8} '"), "3000\n");
}

// The program in the README, built outside the tree in both ways that the README names.
TEST_F(Examples, theReadmesHostRunsAgainstAnInstalledEngine)
{
    // The sources are taken from the README itself, so the test fails when its code no longer
    // builds.
    output("mkdir host && " + printCodeOf("README.md", "cpp") + " >host/host.cpp && "
        + printCodeOf("README.md", "cmake") + " >host/CMakeLists.txt");
    output("cmake -S host -B host/build -DCMAKE_CXX_FLAGS='" HOST_FLAGS "' -DCMAKE_PREFIX_PATH=" + getInstallation()
        + " && cmake --build host/build");
    output(compileHost("host/host.cpp", "host/plain"));

    std::string expected = textOf("sales.pdf");
    for (std::string program : {"host/build/host", "host/plain"}) {
        // The document of the round before is deleted, so the comparison sees what this program
        // wrote.
        output("rm sales.pdf && mkdir -p build/demo && cp sales.db sales.rpt build/demo && " + program);
        EXPECT_EQ(textOf("sales.pdf"), expected);
        EXPECT_THAT(output("ldd " + program), Not(HasSubstr("icu")));
    }
    // Each command that uses this text searches anew. The star in the pattern also matches the
    // name with "away", so the folder is found while the library is renamed.
    const std::string library = "$(dirname $(find " + getInstallation() + " -name 'libmobelux.*so'))/libmobelux";
    output("mv " + library + ".so " + library + ".away.so");
    // The program still starts and reports the missing library itself, which shows that it loads
    // the engine at run time.
    EXPECT_THAT(runCommand(inFolder("env -u LD_PRELOAD host/plain")).output, HasSubstr("libmobelux.so: cannot open"));
    // Puts the library back, so the installation is whole again for whoever uses it next.
    output("mv " + library + ".away.so " + library + ".so");
}

} // namespace

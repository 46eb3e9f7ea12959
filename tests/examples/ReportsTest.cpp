/*
 * Builds the example reports against an installed engine and checks that what they show agrees
 * with SQL run on the same data, across databases, saved files, export formats and locales. The
 * suite's setup fills one scratch folder with the build and with the folders sqlite and server,
 * and the tests read from it and add their own files, so file names there are shared. Shell
 * commands go through run, which starts them in that folder, and pages are compared as text
 * through readPdf. Several tests also compile small host programs, written here or taken from the
 * documentation, against the library that the setup built.
 */
#include "Installed.h"
#include "components/query/DatabaseServer.h"
#include "lumo/Host.h"

#include <regex>

namespace {

using testing::HasSubstr;

// The base names of the files in sqlite and server: "invoice" stands for invoice.pdf and
// invoice.rpt in both. goToEveryFormat has its own list of the same names, so a new report needs
// an entry there too.
constexpr const char* reportNames[] = {"invoice", "statement", "labels", "top-ten", "letter"};

// A final newline adds no empty line, so "a\nb\n" gives two lines and empty text gives none. Blank
// lines in between are kept.
std::vector<std::string> splitLines(const std::string& text)
{
    std::vector<std::string> lines;
    std::istringstream stream(text);
    for (std::string line; std::getline(stream, line);)
        lines.push_back(line);
    return lines;
}

// Builds examples/reports against an installed engine, and runs it once on each database.
class ExampleReports : public testing::Test {
protected:
    // Runs once, before the first test of the suite. The order matters: the build must come before
    // both runs, and the database shop must exist before shop.sql can fill it and the server run
    // can read it.
    static void SetUpTestSuite()
    {
        // run dereferences this optional, so it has to be filled before the first command.
        folder.emplace();
        // The call of getInstallation installs the engine while this command is still being put
        // together. The build also leaves build/libexample-common.a, which compileCopied links.
        run("cmake -S " SOURCE_FOLDER "/examples -B build -G Ninja -DCMAKE_CXX_FLAGS='" HOST_FLAGS
            "' -DCMAKE_PREFIX_PATH="
            + getInstallation() + " && cmake --build build --target example-reports");
        // Leaves the pages, the saved reports and shop.db in sqlite, where nearly all the tests
        // look for them.
        run("build/example-reports sqlite");

        // The other tests of this program have their own tables in the server's first database.
        run(psql("postgres") + " -c 'create database shop'");
        run(psql("shop") + " -f " SOURCE_FOLDER "/examples/reports/shop.sql");
        run("MOBELUX_PASSWORD=secret build/example-reports server --odbc 'Driver=PostgreSQL "
            "Unicode;Servername=127.0.0.1;Database=shop;Uid=tester;Port="
            + getPort() + "'");
    }
    // Ends the folder's life after the last test of the suite, where a plain static object would
    // last until the program exits.
    static void TearDownTestSuite() { folder.reset(); }

    static std::string run(const std::string& command)
    {
        // The parentheses make a subshell, and the cd holds for the whole command, even for parts
        // after a semicolon. Relative paths in commands therefore start at the scratch folder.
        return outputOf("(cd " + folder->getPath() + " && " + command + ")");
    }
    // A command that compiles a program with the short calls of the examples.
    static std::string compileCopied(const std::string& name)
    {
        // The include path and the library travel in the argument for the source. The library has
        // to follow the .cpp file, because a linker takes from an archive only what earlier inputs
        // still lack. The paths are relative, so the result must be passed to run.
        return compileHost(name + ".cpp -I" SOURCE_FOLDER "/examples/common build/libexample-common.a", name);
    }
    static std::string getPort() { return std::to_string(DatabaseServer::postgreSql().getPort()); }
    static std::string psql(const std::string& database)
    {
        // The flags -qAt leave bare rows without headings or padding. With ON_ERROR_STOP a script
        // ends with an error at its first failing statement, where psql would otherwise go on and
        // report success.
        return "PGPASSWORD=secret psql -qAt -v ON_ERROR_STOP=1 -h 127.0.0.1 -U tester -p " + getPort() + " " + database;
    }

    // Returns the text without commas, since the expected figures come from SQL and have no thousands separators.
    static std::string readPdf(const std::string& name)
    {
        // With -layout, the columns of a row stay on one line. The commas go from words as well as
        // figures, and runs of spaces become one, so "Hemp rope, 30 metres" reads "Hemp rope 30
        // metres". Expected texts must be written that way.
        return run("pdftotext -layout " + name + ".pdf - | tr -d , | tr -s ' '");
    }

    // Each row of the query is a text that the report must show, in this order.
    static void expectRows(const std::string& name, const std::string& sql)
    {
        // The query goes through a file so that its quotes need no escaping in the shell. The
        // stream is a temporary, closed at the end of this statement, so the file is complete
        // before sqlite3 reads it.
        std::ofstream(*folder / "query") << sql;
        const std::vector<std::string> rows = splitLines(run("sqlite3 -bail sqlite/shop.db <query"));
        const std::string pages = readPdf("sqlite/" + name);
        // A query that finds nothing would pass the loop below without a single check, so at least
        // four rows are required.
        EXPECT_GT(rows.size(), 3U);
        std::size_t position = 0;
        for (std::string row : rows) {
            // The pages have lost their commas in readPdf, so the row must lose its own to match.
            std::erase(row, ',');
            // Each search starts where the last match ended. That enforces the order, and two
            // equal rows need two places on the pages. Other text between the rows is ignored.
            position = pages.find(row, position);
            // A failure here leaves only this helper, and the calling test goes on with its next
            // line. Leaving is needed, since adding to npos below would wrap around to a position
            // near the start.
            ASSERT_NE(position, pages.npos) << row << "\n" << pages;
            position += row.size();
        }
    }

    static inline std::optional<ScratchFolder> folder;
};

// Three more routes must lead to the pages of the SQLite run: the run on the server, and both
// saved reports rendered again by the separate program. The one saved from the server needs the
// user and the password anew.
TEST_F(ExampleReports, bothDatabasesAndTheSavedFilesGiveTheSamePages)
{
    // The copy into a std::string is needed, since a literal and a const char* can't be joined
    // with +.
    for (std::string name : reportNames) {
        const std::string expected = readPdf("sqlite/" + name);
        EXPECT_EQ(readPdf("server/" + name), expected);
        run(BUILD_FOLDER "/bin/render sqlite/" + name + ".rpt again.pdf");
        EXPECT_EQ(readPdf("again"), expected);
        run("MOBELUX_PASSWORD=secret " BUILD_FOLDER "/bin/render server/" + name + ".rpt again.pdf --user tester");
        EXPECT_EQ(readPdf("again"), expected);
    }
}

TEST_F(ExampleReports, aCageWithoutProcGivesTheSamePages)
{
    // unshare -rm gives an unprivileged user a namespace with its own mounts, where an empty file
    // system can cover /proc. The single quote opened here is left for the caller to close after
    // the last argument.
    const std::string cage = "unshare -rm sh -c 'mount -t tmpfs none /proc && ";
    // The probe prints nothing when the cage works and "refused" when it doesn't, so a machine
    // that forbids such namespaces skips the test instead of failing it.
    if (run("(" + cage + "true') 2>/dev/null || echo refused") != "")
        GTEST_SKIP() << "this user can't make one";
    run(cage + BUILD_FOLDER "/bin/render sqlite/invoice.rpt again.pdf'");
    EXPECT_EQ(readPdf("again"), readPdf("sqlite/invoice"));
}

TEST_F(ExampleReports, invoicesAddUp)
{
    // The column part puts the lines of an invoice in page order: items 1, total 2, payments 3 or
    // 4, rest 5. The comparison method <> 'Card' counts as 0 or 1, so card payments come before
    // the others. total() gives 0 where sum() would give null, so an invoice without payments
    // still has a figure left to pay.
    expectRows("invoice", R"(
        with lines(id, part, line) as (
            select invoice_id, 1, printf('%s %d %.2f %.2f', name, quantity, items.price, quantity * items.price)
            from items join products on id = product_id
            union all select id, 2, printf('Total £%.2f', total) from invoice_totals
            union all select invoice_id, 3 + (method <> 'Card'), printf('%s with thanks -%.2f', method, amount)
            from payments
            union all select id, 5, printf('Left to pay £%.2f', total - (
                select total(amount) from payments where invoice_id = id)) from invoice_totals)
        select line from lines where id between 1141 and 1144 order by id, part, line)");
    const std::string pages = readPdf("sqlite/invoice");
    EXPECT_THAT(pages, HasSubstr("Eight hundred nine pounds and seventy-five pence Total £809.75"));
    // pdftotext without -layout and grep -c count lines, so this expects four lines of thanks
    // among the invoices.
    EXPECT_EQ(run("pdftotext sqlite/invoice.pdf - | grep -c 'with thanks'"), "4\n");
    // uniq -c merges equal neighbouring lines. A count of 4 for "Page 1 of 1" means that the page
    // numbers start again with each of the four invoices; a running count would give different
    // lines.
    EXPECT_EQ(run("pdftotext sqlite/invoice.pdf - | grep '^Page' | uniq -c | tr -s ' '"), " 4 Page 1 of 1\n");
    EXPECT_EQ(run("pdfimages -list sqlite/invoice.pdf | grep -c ' image '"), "4\n");
}

TEST_F(ExampleReports, statementsCarryTheirBalances)
{
    // The window sums the ledger of each customer up to the current row, on top of the opening
    // balance. Adding 0 turns a rounded -0.0 into 0.0, which prints without a minus sign.
    expectRows("statement", R"(
        select printf('%d %s %.2f %.2f', invoice_id, description, abs(amount),
            round(opening_balance + sum(amount) over (partition by customer_id order by ledger.id), 2) + 0)
        from ledger join customers on customers.id = customer_id where customer_id <= 3
        order by customer_id, ledger.id)");

    // Group 1 is the kind of line or its date, and groups 2 and 3 are the sign and digits of the
    // last figure, so a line ending in "-£12.50" yields "-12.50". A greedy .* would leave only the
    // final digit for group 3. The pound sign takes two bytes in UTF-8, so it needs its own group
    // for the ? to cover both.
    const std::regex balanceLine(R"(^ ?(Carried|Brought|Opening|Closing|\d\d \w+ 2026) .*?(-?)(?:£)?([\d.]+)$)");
    std::string kinds;
    std::string balance;
    for (const std::string& line : splitLines(readPdf("sqlite/statement"))) {
        std::smatch match;
        if (!std::regex_search(line, match, balanceLine))
            continue;
        // Stores the balance of this line and keeps that of the matching line before it, to be
        // compared below.
        const std::string before = std::exchange(balance, match.str(2) + match.str(3));
        // A line that starts with a date is a transaction. It changes the balance, so it is
        // remembered but not compared.
        if (std::isdigit(match.str(1)[0]))
            continue;
        kinds += match.str(1) + " ";
        // An opening balance belongs to the next customer and owes nothing to the line before. The
        // other kinds must repeat the balance that came just before them, also across a page
        // break.
        if (match[1] != "Opening") {
            EXPECT_EQ(balance, before) << line;
        }
    }
    // Each pair of Carried and Brought is a page break within a statement: the first statement has
    // three, the other two none.
    EXPECT_EQ(
        kinds, "Opening Carried Brought Carried Brought Carried Brought Closing Opening Closing Opening Closing ");
}

TEST_F(ExampleReports, theTopTenAreThoseOfSql)
{
    // The integer division turns months into quarters: 1 to 3 give 3/3, 4/3 and 5/3, all 1, and
    // month 12 gives 14/3, which is 4. The text ends after the closing parenthesis of the with
    // clause, so each query below can go on with its own select.
    const std::string sales = R"(
        with sales as (
            select customer_id, invoice_id, category, (strftime('%m', issued_on) + 2) / 3 as quarter,
                quantity * items.price as amount
            from invoices join items on invoices.id = invoice_id join products on products.id = product_id) )";
    // The join has a row for each item, so invoices must be counted with distinct. The share is
    // taken of all sales, not of those of the ten customers shown.
    expectRows("top-ten", sales + R"(
        select printf('%d £%.2f %.1f%%', count(distinct invoice_id), sum(amount),
            100 * sum(amount) / (select sum(amount) from sales))
        from sales group by customer_id order by sum(amount) desc limit 10)");
    // A comparison is 1 or 0 in SQLite, so each product keeps the amount in its own quarter and
    // adds 0 to the other three.
    expectRows("top-ten", sales + R"(
        select printf('%s %.2f %.2f %.2f %.2f %.2f', category, total(amount * (quarter = 1)),
            total(amount * (quarter = 2)), total(amount * (quarter = 3)), total(amount * (quarter = 4)), sum(amount))
        from sales group by category order by category)");
    EXPECT_EQ(run("pdftotext sqlite/top-ten.pdf - | grep -c '%$'"), "10\n");
}

TEST_F(ExampleReports, eachCustomerHasALabelAndALetter)
{
    // pdfinfo gives the page size in points. The pattern leaves the decimals of the width open and
    // spans the lines between the two entries.
    EXPECT_THAT(run("pdfinfo sqlite/labels.pdf | tr -s ' '"),
        testing::ContainsRegex("Pages: 13\n.*Page size: 286\\.[0-9]+ x 153"));
    // pdftotext reverses the order of Arabic and Hebrew words, so these labels are left out.
    expectRows("labels", "select street from customers where language not in ('ar', 'he') order by id");
    EXPECT_EQ(run("qpdf --show-npages sqlite/letter.pdf"), "13\n");
    // One word or phrase stands for each script in the letters. A "<" on the pages would mean that
    // markup was printed as text.
    EXPECT_THAT(readPdf("sqlite/letter"),
        testing::AllOf(HasSubstr("Dear Tom O'Neill"), HasSubstr("Dear Fellside Cooperative"), HasSubstr("αυθημερόν"),
            HasSubstr("в същия ден"), HasSubstr("ご注文は当日中に"), HasSubstr("धन्यवाद"), HasSubstr("בברכה"),
            HasSubstr("نشكركم"), testing::Not(HasSubstr("<"))));
}

// Exports each report through calls by name, in one format after another, and has read.py turn the
// files into lines of text that must contain the report's words. Formats that need detail rows are
// expected to refuse a report without them. The saved report formats are rendered again instead.
TEST_F(ExampleReports, goToEveryFormat)
{
    const struct {
        std::string extension; // tells read.py how to judge the file
        std::vector<VXExportFormatType> types;
    } formats[] = {
        {"pdf", {vxEFTPortableDocFormat}},
        {"html", {vxEFTHTML32Standard, vxEFTExplorer32Extend, vxEFTNetScape20, vxEFTHTML40}},
        {"rtf", {vxEFTRichText, vxEFTExactRichText, vxEFTEditableRichText, vxEFTWordForWindows}},
        {"xls",
            {vxEFTExcel21, vxEFTExcel30, vxEFTExcel40, vxEFTExcel50, vxEFTExcel50Tabular, vxEFTExcel70,
                vxEFTExcel70Tabular, vxEFTExcel80, vxEFTExcel80Tabular, vxEFTExcel97, vxEFTExcelDataOnly}},
        {"csv", {vxEFTCommaSeparatedValues}},
        {"tsv", {vxEFTTabSeparatedValues}},
        {"ssv", {vxEFTCharSeparatedValues, vxEFTSeparatedValues}},
        {"xml", {vxEFTXML}},
        {"txt", {vxEFTText, vxEFTTabSeparatedText, vxEFTPaginatedText}},
    };
    const struct {
        std::string name;
        std::vector<std::string> words; // that every format shows
        std::string formula; // that the description of its design names
        bool hasDetails = true;
    } reports[] = {
        {"invoice", {"Hemp rope, 30 metres", "19.75"}, "{@In words}"},
        {"statement", {"Payment by bank transfer", "809.75"}, "{@Carried}"},
        {"labels", {"Björk & Daughters", "Θεσσαλονίκη", "山田金物店"}, "{@Address}"},
        {"top-ten", {"Tŷ Gwyn Farm Shop"}, "{@Share}", false},
        {"letter", {"Our prices", "αυθημερόν", "Уважаема", "نشكركم", "בברכה", "当日中", "धन्यवाद"}, "{@Body}"},
    };
    // Describes the data source "shop" that the ODBC export names below. The port is known only at
    // run time, so the file has to be written here.
    std::ofstream(*folder / "odbc.ini")
        << "[shop]\nDriver=PostgreSQL Unicode\nServername=127.0.0.1\nDatabase=shop\nPort=" << getPort() << "\n";
    // The ODBC driver manager looks up data sources in the file that this variable names. The
    // exports run in this process, so it is set here and not in a command.
    setenv("ODBCINI", (*folder / "odbc.ini").c_str(), 1);

    const Late application {createObject<plat::IDispatch>(classes::Application)};
    for (const auto& [name, words, formula, hasDetails] : reports) {
        SCOPED_TRACE(name);
        const Late report = application(u"OpenReport", text(*folder / ("sqlite/" + name + ".rpt")));
        const Late options = report(u"ExportOptions");
        options.put(u"DestinationType", vxEDTDiskFile);
        options.put(u"CharFieldDelimiter", u";");
        options.put(u"CharStringDelimiter", u"\"");
        options.put(u"ODBCDataSourceName", u"shop");
        options.put(u"ODBCDataSourceUserID", u"tester");
        options.put(u"ODBCDataSourcePassword", u"secret");
        options.put(u"ODBCExportTableName", text("from " + name));
        // The number of the type is part of the file name, so formats that share an extension,
        // such as those for xls, don't overwrite each other. The path is put into all three name
        // options, so callers needn't know which one a format reads. The other options stay as set
        // above.
        auto exportAs = [&](VXExportFormatType type, const std::string& extension) {
            const std::string file = *folder / (name + "-" + std::to_string(type) + "." + extension);
            options.put(u"FormatType", std::int32_t {type});
            for (const char16_t* option : {u"DiskFileName", u"HTMLFileName", u"XMLFileName"})
                options.put(option, text(file));
            report(u"Export", false);
            return file;
        };

        // Each name is added with a space before it. The command line needs that, and so does the
        // count of files further down, which would be wrong for a path with a space in it.
        std::string files;
        for (const auto& [extension, types] : formats) {
            for (VXExportFormatType type : types)
                files += " " + exportAs(type, extension);
        }
        if (!hasDetails) { // The formats that hold only details refuse the report.
            for (VXExportFormatType type : {vxEFTRecordStyle, vxEFTDataInterchange, vxEFTODBC}) {
                EXPECT_THAT([&] { exportAs(type, "txt"); },
                    testing::ThrowsMessage<std::runtime_error>(
                        testing::ContainsRegex("not supported in this export format|the report shows none")));
            }
        } else {
            // This export fills a table in the database, not a file, so psql writes the table out
            // for read.py. The table's name, such as "from invoice", contains a space and must
            // stand in double quotes.
            exportAs(vxEFTODBC, "txt");
            run(psql("shop") + " -c 'table \"from " + name + "\"' >table.txt");
            files += " table.txt " + exportAs(vxEFTRecordStyle, "txt") + " " + exportAs(vxEFTDataInterchange, "txt");
        }
        const std::vector<std::string> documents =
            splitLines(run("/usr/bin/python3 " SOURCE_FOLDER "/tests/examples/read.py" + files));
        // read.py is expected to print one line for each file. Two files give two spaces in the
        // list and need two lines, so a file that it passes over can't go unnoticed.
        EXPECT_EQ(std::ssize(documents), std::ranges::count(files, ' '));
        for (const std::string& document : documents) {
            for (const std::string& word : words)
                EXPECT_NE(document.find(word), document.npos) << word << " in " << document.substr(0, 200);
        }

        EXPECT_THAT(contentOf(exportAs(vxEFTReportDefinition, "txt")), HasSubstr(formula));
        // The database is away while the saved report is rendered, so the pages must come from
        // data inside the file. The semicolons see to it that the database returns even if
        // rendering fails, since later steps need it.
        for (VXExportFormatType type : {vxEFTVortaneReport, vxEFTVortaneReport70}) {
            const std::string saved = exportAs(type, "rpt");
            run("mv sqlite/shop.db away.db; " BUILD_FOLDER "/bin/render " + saved
                + " again.pdf; mv away.db sqlite/shop.db");
            EXPECT_EQ(readPdf("again"), readPdf("sqlite/" + name));
            // Without this, a failed rendering in the next round would be compared with the pages
            // of this one.
            run("rm again.pdf");
        }
    }
}

// Without their entry for values, our plug-ins get the bytes that those of others get.
TEST_F(ExampleReports, pagesAsValuesAndAsBytesGiveTheSameDocuments)
{
    // The new name of the entry is as long as the old one, so nothing else in the copied libraries
    // moves, but a search for the old name finds nothing. The settings file then points the engine
    // to the folder with the copies.
    run("mkdir -p values bytes foreign/bin && for name in html rtf wordw xls; do "
        "sed s/QPFProcessPageSections/XPFProcessPageSections/ " BUILD_FOLDER
        "/bin/vxxf_$name.so >foreign/bin/vxxf_$name.so; done; "
        "printf \"[Components]\\nCommonFiles=$PWD/foreign\\n\" >foreign/machine.ini");
    for (const std::string name : reportNames) {
        for (const std::string extension : {".html", ".rtf", ".doc", ".xls"}) {
            const std::string arguments = "/bin/render sqlite/" + name + ".rpt ";
            run(BUILD_FOLDER + arguments + "values/" + name + extension);
            // LD_DEBUG makes the dynamic linker log the libraries it loads, into files whose names
            // start with "loaded".
            run("MOBELUX_SETTINGS=$PWD/foreign LD_DEBUG=files LD_DEBUG_OUTPUT=loaded " BUILD_FOLDER + arguments
                + "bytes/" + name + extension);
        }
    }
    // Shows that the four altered plug-ins really were loaded. Otherwise both runs could have used
    // the same ones, and equal folders would prove nothing.
    EXPECT_EQ(run("grep -oh 'init: .*/foreign/bin/vxxf_[a-z]*' loaded.* | sort -u | wc -l"), "4\n");
    // diff -r also reports a file that exists on one side only, so a missing document counts as a
    // difference.
    EXPECT_EQ(run("diff -r values bytes"), "");
}

TEST_F(ExampleReports, theFirstProgramsOfTheGuideRun)
{
    // csplit starts a new file at each line with #include, giving first0.cpp and first1.cpp, and
    // -z drops an empty piece before the first. A program on that page may therefore have only one
    // such line. In sed's basic expressions a + stands for itself, so "c++" needs no escape.
    run(printCodeOf("docs/hosts.md", "c++") + " | csplit -zs -f first -b %d.cpp - '/^#include/' '{*}'");
    for (const std::string program : {"first0", "first1"}) {
        run(compileCopied(program));
        run("cd sqlite && ../" + program);
    }
    EXPECT_THAT(readPdf("sqlite/orders"),
        testing::AllOf(HasSubstr("Invoices by customer"), HasSubstr("Invoice 1001 "), HasSubstr("62965.36"),
            HasSubstr("Page 1 of 4")));
    EXPECT_THAT(readPdf("sqlite/invoices"), HasSubstr("Invoice number 1003"));
}

TEST_F(ExampleReports, theShortCallsThatHostsCopyLeaveNoTraps)
{
    // The program throws when a short call gives a wrong result, each time with its own message.
    // Its last line is meant to fail as well, because the second link would replace the first.
    std::ofstream(*folder / "copied.cpp") << R"(#include "Designer.h"
#include "Objects.h"
int main()
{
    return runProgram("copied", [] {
        const Engine engine;
        Designer design(engine, engine.newReport());
        design.addTable("shop.db", u"products");
        design.addFormula(u"Loss", u"-14848.04");
        design.startSection(u"RF", points(100));
        design.formatNumber(*design.addField(u"{@Loss}", {0, points(200)}),
            {.decimals = 2, .separatesThousands = true, .currency = u"\u20AC"});
        design.formatNumber(*design.addField(u"{@Loss}", {points(210), points(100)}), {.currency = u" \u20AC"});
        design.style.top = points(20);
        design.addCrossTab({u"{products.category}"}, u"{products.name}", u"{products.price}", {}); // without colours

        const auto text = design.addText(u"Prices", {0, points(200)});
        engine.check(engine.get(*text, &ITextObject::get_Font)->put_Size({200'000}));
        setText(engine, *text, u"Prices of {PrintDate}");
        Ref<IFieldElement> date;
        engine.check(engine.get(*text, &ITextObject::get_FieldElements)->get_Item(1, date));
        if (engine.get(*engine.get(*date, &IFieldElement::get_Font), &IFontDisp::get_Size) != plat::Currency {200'000})
            throw std::runtime_error("the date is smaller than the text around it");

        design.suppress({u"PH", u"PF"});
        design.startSection(u"PH", points(14));
        design.addHiddenField(u"{@Loss}");
        if (!engine.get(*design.getArea(u"PH"), &IArea::get_Suppress))
            throw std::runtime_error("a hidden field shows its area");
        design.appendSection(u"PF", points(14));
        design.addText(u"In a suppressed area", {0, points(200)});

        engine.exportReport(design.getReport(), "copied.html");
        engine.exportReport(design.getReport(), "copied.pdf");
        const Ref<IExportOptions> options = engine.get(design.getReport(), &IReport::get_ExportOptions);
        engine.check(options->put_FormatType(vxEFTHTML40));
        engine.check(options->put_DiskFileName(u"later.html"));
        engine.check(design.getReport().Export(false));

        design.addTable("shop.db", u"items");
        design.link({{u"{products.id}", u"{items.product_id}"}, {u"{products.price}", u"{items.price}"}});
        design.link(u"{products.id}", u"{items.product_id}"); // would take the place of the other link
    });
})";
    run(compileCopied("copied"));
    // The ! turns the expected failure into success, and grep makes sure that it was the refused
    // link and not an earlier step. later.html must not be empty: it comes from an export with the
    // report's own options after the short calls had exported twice.
    run("cd sqlite && ! ../copied 2>refusal && grep 'replaces another link' refusal && test -s later.html");
    EXPECT_THAT(readPdf("sqlite/copied"), AllOf(HasSubstr("-€14848.04 -14848 €"), HasSubstr("In a suppressed area")));
    run("cd sqlite && ! LC_ALL=de_DE.UTF-8 ../copied");
    // Reads the file directly, since readPdf would remove the decimal comma that this line is
    // about.
    EXPECT_THAT(run("pdftotext -layout sqlite/copied.pdf -"), HasSubstr("-€14.848,04"));
}

// The same program runs twice: without an argument it saves local.rpt, with one it opens that file
// under a German locale. The main report and the subreport each show a number as a field and
// inside a text, so all four places are covered.
TEST_F(ExampleReports, savedNumbersTakeTheSeparatorsOfTheReader)
{
    std::ofstream(*folder / "local.cpp") << R"(#include "Designer.h"
#include "Objects.h"
int main(int count, char**)
{
    return runProgram("local", [&] {
        const Engine engine;
        if (count > 1) {
            const Ref<IReport> report = engine.openReport("local.rpt");
            useLocalSeparators(engine, report);
            return engine.exportReport(*report, "local.pdf");
        }
        Designer design(engine, engine.newReport());
        const auto fill = [&](Designer& part, std::u16string_view sum) {
            part.addFormula(u"Sum", sum);
            part.startSection(u"RF", points(40));
            part.formatNumber(*part.addField(u"{@Sum}", {0, points(100)}), {.decimals = 1, .separatesThousands = true});
            part.addText(u"or {@Sum:2}", {points(110), points(100)});
        };
        fill(design, u"4711.25");
        design.appendSection(u"RF", points(40));
        const auto subreport = design.addSubreport(u"Part", {0, points(300)});
        Designer part(engine, engine.get(*subreport, &ISubreportObject::OpenSubreport));
        fill(part, u"1234.75");
        engine.check(design.getReport().SaveAs(u"local.rpt", vxDefaultFileFormat));
    });
})";
    run(compileCopied("local"));
    run("./local && LC_ALL=de_DE.UTF-8 ./local open");
    // With one decimal 4711.25 becomes 4.711,3 and 1234.75 becomes 1.234,8, halves rounding up.
    // The texts ask for two decimals and have no thousands separator. xargs joins the lines with
    // single spaces.
    EXPECT_EQ(run("pdftotext local.pdf - | xargs"), "4.711,3 or 4711,25 1.234,8 or 1234,75\n");
}

TEST_F(ExampleReports, whatTheShortCallsChangeIsShownWhole)
{
    // Changes the saved invoice in ways that need more room: longer words in narrow frames, with
    // space to the right, to the left or nowhere. The program itself checks the widths and edges;
    // the pages below show whether the text is complete.
    std::ofstream(*folder / "changed.cpp") << R"(#include "Designer.h"
#include "Objects.h"
int main()
{
    return runProgram("changed", [] {
        const Engine engine;
        const Ref<IReport> invoice = engine.openReport("invoice.rpt");
        translate(engine, invoice, {{u"[], with thanks", u"[], dankend erhalten auf unser Konto"}});
        Designer design(engine, invoice);
        design.startSection(u"PH", points(14)); // its area is suppressed
        design.addText(u"Erste Fassung", {0, points(200)});
        design.suppress({u"PH"});
        design.appendSection(u"PH", points(14));
        design.addText(u"Zweite Fassung", {0, points(200)});
        design.startSection(u"GH1", points(14));
        design.addText(u"Bitte vergleichen Sie die Lieferung", {0, points(100)}); // takes two lines
        design.appendSection(u"GH1", points(14));
        const auto heading = design.addText(u"Artikel", {0, points(50)});
        design.addText(u"*", {points(150), points(170), vxRightAlign}); // takes little of its frame
        setText(engine, *heading, u"Ware nach Artikelnummer und {PrintDate}"); // finds room to its right
        const auto narrow = design.addText(u"Preis", {points(330), points(50)});
        design.addText(u"Summe", {points(390), points(100)});
        setText(engine, *narrow, u"Einzelpreis ohne Steuer"); // finds none
        if (engine.get(*narrow, &ITextObject::get_Width) > points(60))
            throw std::runtime_error("a heading covers the next one");
        design.appendSection(u"GH1", points(14));
        design.addText(u"*", {0, points(200)});
        const auto caption = design.addText(u"Netto", {points(210), points(60), vxRightAlign});
        setText(engine, *caption, u"Nettobetrag ohne Steuer"); // finds room to its left
        if (engine.get(*caption, &ITextObject::get_Left) + engine.get(*caption, &ITextObject::get_Width) != points(270))
            throw std::runtime_error("a caption has left its column");
        design.appendSection(u"PF", points(12)); // which never grows by itself
        design.addText(u"Es gelten unsere Bedingungen, die wir auf Wunsch gern zusenden", {0, points(100)});
        const auto bank = design.addText(u"Bank", {points(200), points(100)});
        design.addText(u"Sitz", {points(310), points(100)});
        setText(engine, *bank, u"Sparkasse Musterstadt, Konto 4711, Bankleitzahl 12345678, Inhaber Kontor");
        setFont(engine, invoice, u"DejaVu Serif");
        engine.exportReport(*invoice, "changed.pdf");
    });
})";
    run(compileCopied("changed"));
    run("cd sqlite && ../changed");
    // Words such as "Lieferung", "zusenden" and "Kontor" end their texts, so they would be the
    // first to go missing if a frame cut its text off.
    EXPECT_THAT(readPdf("sqlite/changed"),
        testing::AllOf(HasSubstr("Zweite Fassung"), testing::Not(HasSubstr("Erste")), HasSubstr("unser Konto"),
            HasSubstr("Lieferung"), HasSubstr("Ware nach Artikelnummer und "), HasSubstr("Steuer"),
            HasSubstr("Nettobetrag ohne Steuer"), HasSubstr("zusenden"), HasSubstr("Kontor")));
    EXPECT_THAT(run("pdffonts sqlite/changed.pdf"), testing::Not(HasSubstr("Liberation")));
}

TEST_F(ExampleReports, theShortCallsSortAndGroupRecordsOfTheHost)
{
    // The delimiter cpp is needed because the program contains a parenthesis followed by a quote,
    // as in "Left({slips.name}, 1)", which would end a plain raw string.
    std::ofstream(*folder / "own.cpp") << R"cpp(#include "Designer.h"
#include "Records.h"
int main()
{
    return runProgram("own", [] {
        const Engine engine;
        const plat::VariantDate day {46'023}, noon {46'023.5};
        const Records records({u"name", u"hours", u"isPaid", u"day", u"time"},
            {{u"Bea", 20, false, {}, day}, {u"Ada", 38.5, true, day, day}, {u"Ben", {}, true, {}, noon},
                {u"Al", 7.0, true, day, noon}});
        Designer design(engine, engine.newReport());
        records.addTo(engine, design.getReport(), u"slips");
        design.addFormula(u"Letter", u"Left({slips.name}, 1)");
        design.addFormula(u"Missing", u"40 - {slips.hours}");
        design.addGroup(u"{@Letter}");
        design.sortBy(u"{slips.name}");
        design.sortBy({u"{slips.isPaid}", u"{@Missing}"}); // in place of the names
        design.startSection(u"D", points(12));
        design.addText(u"{@Letter}: {slips.name} {slips.hours} {slips.hours:1} on {slips.day}, {slips.time}",
            {0, points(300)});
        engine.exportReport(design.getReport(), "own.pdf");
        engine.check(design.getReport().SaveAs(u"own.rpt", vxDefaultFileFormat));

        design.startSection(u"GF1", points(12));
        design.addSum(u"{@Missing}", {0, points(100)}); // that of A is the least
        const Ref<IFieldObject> hours = design.addSum(u"{slips.hours}", {points(100), points(100)});
        design.sortGroupsBy(*hours, vxAscendingOrder);
        engine.exportReport(design.getReport(), "least.pdf");
        design.sortGroupsBy(*hours);
        engine.exportReport(design.getReport(), "most.pdf");
        design.addText(u"{@Letter} in all", {points(200), points(80)});
        design.addField(u"{@Letter}", {points(300), points(80)});
        const Ref<IArea> group = design.getArea(u"GH1");
        engine.check(group->put_TopOrBottomNGroupSortOrder(vxTopNGroups));
        engine.check(group->put_NumberOfTopOrBottomNGroups(1));
        engine.check(group->put_DiscardOtherGroups(false));
        engine.exportReport(design.getReport(), "first.pdf");

        const Ref<IReport> opened = engine.openReport("own.rpt");
        Records({u"name", u"hours", u"isPaid", u"day", u"time"}, {{u"Zoe", 1.0, true, noon, day}})
            .giveTo(engine, *opened, u"slips");
        engine.exportReport(*opened, "later.pdf");
        Records({u"name", u"hours", u"isPaid", u"day", u"time"}, {}).giveTo(engine, *opened, u"slips"); // still numbers
        engine.exportReport(*opened, "none.pdf");
        Designer months(engine, engine.newReport());
        Records({u"name", u"day"}, {{u"Al", noon}, {u"Bo", plat::VariantDate {46'030.5}}})
            .addTo(engine, months.getReport(), u"slips");
        months.addGroup(u"{slips.day}", vxGCMonthly);
        months.addGroup(u"{slips.day}");
        months.addGroup(u"{slips.name}");
        months.startSection(u"GF1", points(12));
        months.addField(u"{slips.day}", {0, points(100)});
        months.addText(u"in {slips.day}", {points(100), points(100)});
        months.startSection(u"GF2", points(12));
        months.addText(u"on {slips.day}!", {0, points(100)});
        months.startSection(u"GF3", points(12));
        months.addText(u"{slips.name} at {slips.day}", {0, points(200)});
        engine.exportReport(months.getReport(), "months.pdf");
        try {
            months.startSection(u"GF1", points(12));
            months.formatDate(*months.addField(u"{slips.day}", {0, points(100)}), vxDayMonthYear, vxLongMonth, u" ");
            return; // a text would ignore the format
        } catch (const std::runtime_error&) {
        }
        Records({u"mark"}, {{5.0}, {u"4.5"}, {u"ill"}}).addTo(engine, *opened, u"marks"); // would lose the last one
    });
})cpp";
    run(compileCopied("own"));
    // The program must get as far as its last line, where "ill" is the third record of a column
    // that began with a number. If the date format in a text were accepted, it would return early
    // and grep would find no such message.
    run("mkdir records && cd records && ! ../own 2>refusal && grep 'record 3 .* column mark' refusal");
    // In group A, Ada lacks 40 - 38.5 = 1.5 hours and comes before Al, who lacks 33. In B, the
    // unpaid Bea comes before Ben. The column time has a value at noon, so even its midnight shows
    // a clock time, while the column day shows dates alone.
    EXPECT_THAT(readPdf("records/own"),
        testing::ContainsRegex("A: Ada 38.50 38.5 on 1/1/2026 1/1/2026 12:00:00AM.*A: Al 7.00 7.0 on 1/1/2026 "
                               "1/1/2026 12:00:00PM.*B: Bea 20.00.*B: Ben"));
    // The hours of A are 38.5 + 7 = 45.50. B has 20.00, as Ben's are empty. Ascending order puts B
    // first; sortGroupsBy without an order puts the largest sum first.
    EXPECT_THAT(readPdf("records/least"), testing::ContainsRegex("B: Be.* 20.00.*A: A.* 45.50"));
    EXPECT_THAT(readPdf("records/most"), testing::ContainsRegex("A: A.* 45.50.*B: Be.* 20.00"));
    // Only the first group keeps its name: A with 45.50 stays, and B is gathered under "Others".
    EXPECT_THAT(readPdf("records/first"), // the details show each record's letter, the footers the name of their group
        testing::ContainsRegex("A: Al.* A in all A.*B: Ben.* Others in all Others"));
    EXPECT_THAT(readPdf("records/months"), // the name of a period is that of its own group alone
        testing::ContainsRegex("Al at 1/1/2026 12:00:00PM.*on 1/1/2026!.*Bo at 1/8/2026 12:00:00PM.*on 1/8/2026!"
                               ".*1/2026 in 1/2026"));
    // The new record has noon in day and midnight in time, the reverse of the saved data, and the
    // display follows the new values.
    EXPECT_THAT(readPdf("records/later"), HasSubstr("Z: Zoe 1.00 1.0 on 1/1/2026 12:00:00PM 1/1/2026"));
}

TEST_F(ExampleReports, theProgramOfTheGuideRuns)
{
    // All cpp blocks of the page go into one file, so together and in their order they must form
    // one program.
    run(printCodeOf("docs/hosts.md", "cpp") + " >guide.cpp && " + compileCopied("guide"));
    run("cp " SOURCE_FOLDER "/examples/reports/logo.png sqlite");
    EXPECT_THAT(run("cd sqlite && ../guide"),
        testing::AllOf(HasSubstr("Station clock is dear"), HasSubstr("Storm lantern: "), HasSubstr("24.50")));
    EXPECT_THAT(readPdf("sqlite/invoice-1002"), HasSubstr("Invoice number 1002"));
    // The list must be exact, so no other test may leave a file in sqlite whose name starts with
    // "invoice-".
    EXPECT_EQ(run("cd sqlite && ls invoice-*"), "invoice-1001.pdf\ninvoice-1002.pdf\n");
    EXPECT_THAT(readPdf("sqlite/rechnungen"),
        testing::AllOf(HasSubstr("MwSt. 20%"), HasSubstr("Card mit Dank"), HasSubstr("Total")));
}

TEST_F(ExampleReports, theProgramAboutDataRuns)
{
    run(printCodeOf("docs/data.md", "cpp") + " >data.cpp && " + compileCopied("data"));
    run("cd sqlite && ../data");
    EXPECT_THAT(readPdf("sqlite/best"), HasSubstr("Aberlady Hardware 62965.36"));
    EXPECT_THAT(readPdf("sqlite/payslips"), testing::AllOf(HasSubstr("Ada 38.50"), HasSubstr("Bob 20.00")));
    EXPECT_THAT(readPdf("sqlite/february"), testing::AllOf(HasSubstr("Ada 12.00"), testing::Not(HasSubstr("Bob"))));
    EXPECT_EQ(readPdf("sqlite/copy"), readPdf("sqlite/invoice"));
}

// The function needs a program around it.
TEST_F(ExampleReports, theProgramAboutStrangersRuns)
{
    // The added main turns the function's result into an exit status, 0 for success, so that the
    // shell sees a failure.
    run("(" + printCodeOf("docs/strangers.md", "cpp")
        + "; echo 'int main() { return renderApart(\"invoice.rpt\", \"apart.pdf\") ? 0 : 1; }') >apart.cpp && "
        + compileCopied("apart"));
    // Puts the built programs first on the PATH, so that the function can start them by name.
    run("cd sqlite && PATH=" BUILD_FOLDER "/bin:$PATH ../apart");
    EXPECT_EQ(readPdf("sqlite/apart"), readPdf("sqlite/invoice"));
}

TEST_F(ExampleReports, formulasCallTheFunctionsOfTheExample)
{
    run("printf '[Components]\\nCommonFiles=" BUILD_FOLDER "/examples/functions' >machine.ini");
    // The delimiter sh is needed because the formulas contain a parenthesis followed by a quote.
    // The shell sees three quoted arguments.
    const std::string formulas =
        R"sh("Round(MonthlyRate(100000, 0.045, 120), 8)" "infours('DE44500105')" "MonthlyRate(1, 1, 0)")sh";
    // printf repeats its format for each argument, so three formulas become three lines of input.
    // The last one asks for a rate over 0 months and fails; the 0 and 20 after the message span
    // the whole formula, which is 20 characters long.
    EXPECT_EQ(run("printf 'V\\t%s\\n' " + formulas + " | MOBELUX_SETTINGS=$PWD " BUILD_FOLDER "/bin/formula"),
        "1036.38408757\n\"DE44 5001 05\"\nerror: Division by zero.\t0\t20\n");
}

TEST_F(ExampleReports, everyFormatHasTheValuesThatThePagesShow)
{
    // Whatever compare.py prints fails the test and appears in its message.
    EXPECT_EQ(
        run("/usr/bin/python3 " SOURCE_FOLDER "/tests/examples/compare.py " BUILD_FOLDER "/bin/render sqlite"), "");
}

} // namespace

/*
 * Drives the database side of a report through its automation objects and checks what a host sees:
 * tables, links, renames, file locations, connection strings and verification. The fixture looks
 * its objects up from the current report at each call, so a test can reopen or replace the report
 * and carry on. Counting records, counting pages and printing run the report, which can then hold
 * saved rows; a test discards these where it needs a fresh read. Tests about relative paths also
 * move the working folder of the process and move it back.
 */
#include "lumo/Host.h"
#include "platform/com/Persistence.h"
#include "platform/com/SafeArray.h"
#include "platform/storage/Storage.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/reportobj/sections/RDSection.h"

using namespace plat;

class Database : public HostTest {
protected:
    // Looked up again at each call, so after a test assigns another report this, tables() and
    // links() follow the new one. A Late kept in a variable does not.
    Late database() const { return report(u"Database"); }
    Late tables() const { return database()(u"Tables"); }
    Late links() const { return database()(u"Links"); }

    // Joins table 1 to table 2, so the order in which a test adds its tables decides which side is
    // the source. Each field argument may be a number, a name, a field object or an array of
    // numbers. The result is returned, not asserted, so that refusals can be tested too.
    HResult link(const Variant& from, const Variant& to, VXLinkJoinType join = vxJTEqual) const
    {
        return links().tryCall(
            u"Add", tables()[1], tables()[2], from, to, std::int32_t {join}, vxLTLookupParallel, false, 0);
    }
};

TEST_F(Database, describesItsTables)
{
    const Late table = addTable(u"customers");
    EXPECT_EQ(table(u"Name").string(), "customers");
    EXPECT_TRUE(table(u"Parent").is(database()));
    EXPECT_TRUE(table(u"TestConnectivity").isTrue());
    EXPECT_EQ(table(u"Fields")(u"Count").number(), 3);
    EXPECT_TRUE(table(u"Fields")[2].is(table(u"Fields")(u"GetItemByName", u"name")));
    // Items count from 1: with three fields 4 is the first bad index, and 0 is bad as well.
    EXPECT_EQ(table(u"Fields").tryCall(u"Item", 4), DISP_E_BADINDEX);
    EXPECT_EQ(tables().tryCall(u"Item", 0), DISP_E_BADINDEX);

    EXPECT_TRUE(failed(tables().tryCall(u"Add", text(data.getPath()), u"missing")));
    // The refused Add leaves no half-made table behind.
    EXPECT_EQ(tables()(u"Count").number(), 1);
}

TEST_F(Database, renamesATableInFormulasToo)
{
    addOrders();
    report.put(u"RecordSelectionFormula", u"{orders.amount} > 15");
    tables()[1].put(u"Name", u"sales");
    EXPECT_EQ(report(u"RecordSelectionFormula").string(), "{sales.amount} > 15");
    // One of the four orders is not above 15. The count shows that the rewritten formula still
    // filters, beyond merely reading well.
    EXPECT_EQ(countRecords(), 3);
}

TEST_F(Database, renamesATableInSQLWhereItCanBeTold)
{
    addOrders();
    const Late expression = report(u"SQLExpressionFields")(u"Add", u"twice", u"2");
    // The expression has to be on the report, so that the counts below run its SQL after the
    // rename.
    addField(u"{%twice}");
    // A reference qualified by the table is rewritten, whatever its case or quoting, while the
    // same words within a string literal stay. A bare column needs no change. A subquery or a name
    // with a further qualifier gets the rename refused.
    struct {
        const char16_t* text;
        const char* renamed; // empty: it is refused
    } const cases[] = {
        {u"\"orders\".\"amount\" * 2", "\"sales\".\"amount\" * 2"},
        {u"Orders.id + length('orders.id')", "\"sales\".id + length('orders.id')"},
        {u"amount", "amount"},
        {u"(select count(*) from orders where orders.id < 3)", ""},
        {u"main.orders.id", ""},
    };
    for (const auto& [text, renamed] : cases) {
        expression.put(u"Text", text);
        // Uses invoke because the outcome carries the error text, which has to name the expression
        // that stands in the way.
        const Late::Outcome outcome = tables()[1].invoke(u"Name", CallKind::put, {u"sales"});
        if (*renamed) {
            EXPECT_EQ(expression(u"Text").string(), renamed);
            EXPECT_EQ(countRecords(), 4);
            // Neutral text first, so that renaming the table back for the next case does not
            // depend on the expression just tested.
            expression.put(u"Text", u"1");
            tables()[1].put(u"Name", u"orders");
        } else {
            EXPECT_THAT(outcome.error, testing::HasSubstr("{%twice}"));
            EXPECT_EQ(tables()[1](u"Name").string(), "orders");
        }
    }
    // The last case was a refused one and its text is still there; it would block the rename
    // below.
    expression.put(u"Text", u"1");
    report.put(u"SQLQueryString", text(report(u"SQLQueryString").string() + " WHERE \"orders\".\"id\" > 1"));
    EXPECT_EQ(countRecords(), 3);
    tables()[1].put(u"Name", u"sales");
    // Still three of four rows, so the condition in the edited query survived the rename and names
    // the table correctly.
    EXPECT_EQ(countRecords(), 3);
}

TEST_F(Database, deletesOnlyTablesThatTheDesignDoesNotUse)
{
    const Late table = addTable(u"orders");
    const Late field = addField(u"{orders.amount}");
    // Runs the report so that there are saved rows which the refused deletion could lose.
    countRecords();
    EXPECT_TRUE(failed(tables().tryCall(u"Delete", 1)));
    EXPECT_TRUE(report(u"HasSavedData").isTrue());

    details()(u"DeleteObject", field);
    tables()(u"Delete", 1);
    EXPECT_EQ(tables()(u"Count").number(), 0);
    // The variable still refers to the deleted table, and its members have to fail from then on.
    EXPECT_TRUE(failed(table.tryCall(u"Name")));
}

TEST_F(Database, linksFieldsGivenByNumberNameOrObject)
{
    addTable(u"customers");
    const Late orders = addTable(u"orders");
    addField(u"{customers.name}");
    addField(u"{orders.amount}");

    // Three ways to give the same field. The count stays 1 in each pass, so adding a link between
    // two tables that are already linked replaces the old one.
    for (const Variant& customer : std::initializer_list<Variant> {2, u"{orders.customer}", orders(u"Fields")[2]}) {
        ASSERT_EQ(link(1, customer), S_OK);
        EXPECT_EQ(links()(u"Count").number(), 1);
        EXPECT_EQ(links()[1](u"DestinationFields")[1](u"Name").string(), "{orders.customer}");
    }
    EXPECT_EQ(countRecords(), 4);

    ASSERT_EQ(link(1, 2, vxJTLeftOuter), S_OK);
    // There is no field 9. The link made just before must outlive this failure, as the join type
    // read after reopening shows.
    EXPECT_TRUE(failed(link(1, 9)));
    reopen();
    EXPECT_EQ(links()[1](u"JoinType").number(), vxJTLeftOuter);
    EXPECT_EQ(links()[1](u"SourceTable")(u"Name").string(), "customers");
    // One row more than the equal join gave: the outer join keeps a customer without orders.
    EXPECT_EQ(countRecords(), 5);

    // Arrays pair up by position: field 1 of customers must equal both field 1 and field 2 of
    // orders. One row meets both conditions.
    ASSERT_EQ(link(SafeArray(std::vector {1, 1}), SafeArray(std::vector {1, 2})), S_OK);
    EXPECT_EQ(links()[1](u"SourceFields")(u"Count").number(), 2);
    EXPECT_EQ(countRecords(), 1);
    links()(u"Delete", 1);
    EXPECT_EQ(links()(u"Count").number(), 0);
}

TEST_F(Database, readsFromAnotherFile)
{
    // A single row against four in the usual file, so the count alone tells which file was read.
    const DataFile other("create table orders (id integer, customer integer, amount double);"
                         "insert into orders values (7, 7, 7);");
    addOrders();
    EXPECT_EQ(countRecords(), 4);
    tables()[1].put(u"Location", text(other.getPath()));
    EXPECT_EQ(tables()[1](u"ConnectionProperties")[u"Data File"](u"Value").string(), other.getPath());
    // Drops the four rows read before, so that the next count has to come from the new location.
    report(u"DiscardSavedData");
    EXPECT_EQ(countRecords(), 1);
    tables()[1](u"SetLogOnInfo", text(data.getPath())); // as LogOnServerName has it
    // Nothing is discarded by hand here, so the change from 1 to 4 shows that SetLogOnInfo itself
    // leads to a new read.
    EXPECT_EQ(countRecords(), 4);
    tables()[1](u"SetLogOnInfo", text(other.getPath()));
    EXPECT_EQ(countRecords(), 1);

    reopen();
    tables()[1](u"ConnectionProperties")[u"Data File"].put(u"Value", text(data.getPath()));
    report(u"DiscardSavedData");
    EXPECT_EQ(countRecords(), 4);
}

TEST_F(Database, staysTheFileThatARelativePathMeant)
{
    // The working folder belongs to the whole process, so it is noted here and restored in the
    // last line.
    const std::filesystem::path outside = std::filesystem::current_path();
    std::filesystem::current_path(folder.getPath());
    std::filesystem::copy_file(data.getPath(), "shop.db");
    std::filesystem::create_directory("below");
    // This file has the table but no rows. A report in below that took shop.db to be the file
    // beside it would print nothing instead of failing, and the comparison would show it.
    const DataFile other("create table orders (id integer, customer integer, amount double)");
    std::filesystem::copy_file(other.getPath(), "below/shop.db");

    report(u"Database")(u"Tables")(u"Add", u"shop.db", u"orders");
    addField(u"{orders.amount}");
    const std::string right = print();
    // Without saved rows the reopened copies have to go to the database; otherwise they could
    // print the right text from the wrong file.
    report(u"DiscardSavedData");
    for (const char* file : {"beside.rpt", "below/a.rpt"}) {
        report(u"SaveAs", text(file), +vxDefaultFileFormat);
        EXPECT_EQ(print(application(u"OpenReport", text(folder / file))), right) << file;
    }
    // An opened report means the file beside it.
    const Late opened = application(u"OpenReport", text(folder / "beside.rpt"));
    // Saving into another folder must carry the meaning along: the name that meant the file beside
    // the first report must not turn to below/shop.db.
    opened(u"SaveAs", text(folder / "below/b.rpt"), +vxDefaultFileFormat);
    EXPECT_EQ(print(application(u"OpenReport", text(folder / "below/b.rpt"))), right);
    std::filesystem::current_path(outside);
}

// Each of two folders has a file of the same name, and only the first one has rows.
TEST_F(Database, staysThatFileInWhateverFolderAReportIsSavedAndRun)
{
    const std::filesystem::path outside = std::filesystem::current_path();
    const DataFile other("create table orders (id integer, customer integer, amount double)");
    for (const auto& [name, file] : {std::pair("first", data.getPath()), {"second", other.getPath()}}) {
        std::filesystem::create_directory(folder / name);
        std::filesystem::copy_file(file, folder / name + "/shop.db");
    }
    // Each way changes how the table refers to its file after it was added as shop.db. The lambdas
    // call tables() and database() when they run, so they act on the report of that pass and not
    // on the one present when the array was built.
    const struct {
        const char* name;
        std::function<void()> add;
        const char16_t* field = u"{orders.amount}";
    } ways[] = {
        {"path", [] {}},
        {"kept text", [&] { tables()[1].put(u"ConnectBufferString", u"PreQEConnectionString={Data File=shop.db}"); }},
        {"database", [&] { tables()[1].put(u"ConnectBufferString", u"Database=shop.db"); }},
        {"logon", [&] { tables()[1](u"SetLogOnInfo", u"", u"shop.db"); }},
        {"location", [&] { tables()[1].put(u"Location", u"../first/shop.db"); }},
        {"command", [&] { database()(u"AddADOCommand", u"Data File=shop.db", u"select * from orders"); },
            u"{ado.amount}"},
    };
    const std::string right = "10.00 20.00 40.00 80.00";
    for (const auto& [name, add, field] : ways) {
        for (const bool isOpened : {false, true}) {
            SCOPED_TRACE(std::string(name) + (isOpened ? ", opened" : ", new"));
            std::filesystem::current_path(folder / "first");
            report = application(u"NewReport");
            tables()(u"Add", u"shop.db", u"orders");
            add();
            // Only the command leaves two tables. The plain one goes, so that the printed rows can
            // come from the command alone.
            if (tables()(u"Count").number() > 1)
                tables()(u"Delete", 1);
            addField(field);
            report(u"SaveAs", u"own.rpt", +vxDefaultFileFormat);
            if (isOpened)
                report = application(u"OpenReport", u"own.rpt");

            // From here shop.db in the working folder is the file without rows, so a name resolved
            // only at run time would print nothing.
            std::filesystem::current_path(folder / "second");
            EXPECT_EQ(print(), right);
            // The print just made left rows behind; the saved copy must not bring them along.
            report(u"DiscardSavedData");
            report(u"SaveAs", u"copy.rpt", +vxDefaultFileFormat);
            std::filesystem::current_path(outside);
            EXPECT_EQ(print(application(u"OpenReport", text(folder / "second/copy.rpt"))), right);

            report =
                isOpened ? application(u"OpenReport", text(folder / "second/copy.rpt")) : application(u"NewReport");
            // The import is checked in both kinds of main report: one read from a file and one
            // that was never saved.
            report(u"Sections")[u"RF"](u"ImportSubreport", text(folder / "first/own.rpt"), 0, 0);
            // An opened main report has rows of its own. With its details hidden, the expected
            // text can come only from the subreport.
            details().put(u"Suppress", true);
            EXPECT_EQ(print(), right);
        }
    }
}

// Both ways write the report into a place that the engine doesn't know.
TEST_F(Database, staysThatFileInAnExportedReportAndInAHostsStore)
{
    const std::filesystem::path outside = std::filesystem::current_path();
    const std::string temporary = std::getenv("TMPDIR");
    // For code that honours TMPDIR, temporary files now lie beside shop.db, while the exported
    // copy ends up in below, where a bare shop.db leads nowhere.
    setenv("TMPDIR", folder.getPath().c_str(), 1);
    std::filesystem::copy_file(data.getPath(), folder / "shop.db");
    std::filesystem::create_directory(folder / "below");
    std::filesystem::current_path(folder.getPath());
    tables()(u"Add", u"shop.db", u"orders");
    addField(u"{orders.amount}");
    const std::string right = print();
    report(u"DiscardSavedData");
    reopen();

    const Late options = report(u"ExportOptions");
    options.put(u"FormatType", +vxEFTVortaneReport);
    options.put(u"DestinationType", +vxEDTDiskFile);
    options.put(u"DiskFileName", text(folder / "below/copy.rpt"));
    report(u"Export", false);
    Ref<IStorage> storage;
    ASSERT_EQ(createStorage({}, access::create | access::readWrite, storage), S_OK);
    // The false says that this is not the storage the report was loaded from.
    ASSERT_EQ(report.as<IPersistStorage>()->save(storage.get(), false), S_OK);
    // Back before either copy is opened, so that the working folder cannot help in finding
    // shop.db.
    std::filesystem::current_path(outside);
    setenv("TMPDIR", temporary.c_str(), 1);

    const Late stored {createObject<IDispatch>(classes::Report)};
    ASSERT_EQ(stored.as<IPersistStorage>()->load(storage.get()), S_OK);
    for (const Late& copy : {stored, application(u"OpenReport", text(folder / "below/copy.rpt"))}) {
        // Either copy may have brought rows along; the comparison should rest on the database.
        copy(u"DiscardSavedData");
        EXPECT_EQ(print(copy), right);
    }
}

// The drivers of servers would look for them in the working folder of the next process.
TEST_F(Database, storesWholePathsOfFilesThatLeadToAServer)
{
    const std::filesystem::path outside = std::filesystem::current_path();
    addTable(u"orders");
    tables()[1].put(u"DllName", u"vxdb_odbc.dll");
    // Set while the working folder is still the outer one. The expected path lies in the test's
    // folder, so it is completed later, when the report is saved and reopened.
    tables()[1].put(u"ConnectBufferString", u"FILEDSN=shop.dsn;SSLCA=none.pem");
    std::filesystem::current_path(folder.getPath());
    std::ofstream("shop.dsn") << "[ODBC]\n";
    reopen();
    std::filesystem::current_path(outside);
    // Only shop.dsn exists in that folder and gets its whole path; none.pem is not there and stays
    // as it was written.
    EXPECT_EQ(tables()[1](u"ConnectBufferString").string(), "FILEDSN=" + folder / "shop.dsn" + ";SSLCA=none.pem;");
}

TEST_F(Database, neitherShowsNorSavesAPassword)
{
    const Late table = addTable(u"orders");
    const Late properties = table(u"ConnectionProperties");
    EXPECT_EQ(properties.tryCall(u"Item", u"Unknown"), DISP_E_BADINDEX);
    properties[u"Password"].put(u"Value", u"sesame");
    // A name that is already present is refused, not overwritten.
    EXPECT_EQ(properties.tryCall(u"Add", u"Password", u"again"), E_INVALIDARG);
    EXPECT_THAT(table(u"ConnectBufferString").string(), testing::Not(testing::HasSubstr("sesame")));

    const std::int32_t count = properties(u"Count").number();
    // Putting back the text just read must not add properties, although that text leaves out the
    // password.
    table.put(u"ConnectBufferString", table(u"ConnectBufferString"));
    EXPECT_EQ(table(u"ConnectionProperties")(u"Count").number(), count);
    reopen();
    // The property itself survives the reopening, but its value is empty.
    EXPECT_EQ(tables()[1](u"ConnectionProperties")[u"Password"](u"Value").string(), "");
}

TEST_F(Database, letsTheHostMapARenamedColumn)
{
    addOrders();
    data.run("alter table orders rename column amount to total");
    report.put(u"FieldMappingType", vxEventFieldMapping);
    // The first argument holds the report's fields and the second the columns now in the database.
    // The handler has to be in place before Verify, which raises the event.
    const ReportEvent event(report, IReportEvent::FieldMapping, [](std::vector<Variant>& arguments) {
        const auto& columns = *arguments[1].getArray()->getIf<Ref<IDispatch>>();
        const auto total = std::ranges::find(
            columns, "total", [](const Ref<IDispatch>& column) { return Late(column)(u"FieldName").string(); });
        for (const Ref<IDispatch>& field : *arguments[0].getArray()->getIf<Ref<IDispatch>>()) {
            if (Late(field)(u"FieldName").string() == "amount")
                Late(field).put(u"MappingToFieldIndex", static_cast<std::int32_t>(total - columns.begin()));
        }
    });
    database()(u"Verify");
    EXPECT_EQ(details()(u"ReportObjects")[1](u"Field")(u"Name").string(), "{orders.total}");
    EXPECT_EQ(countRecords(), 4);
}

TEST_F(Database, keepsTheSavedDataWhenATableCannotBeDeleted)
{
    // Each entry uses customers in a different way without placing a field of it in the details.
    const std::function<void()> uses[] = {
        [&] { report(u"SummaryFields")(u"Add", 0, u"{customers.id}", +vxSTSum); },
        [&] { report(u"RunningTotalFields")(u"Add", u"total")(u"SetSummarizedField", u"{customers.id}"); },
        [&] { report(u"FormulaFields")(u"Add", u"unused", u"{customers.id}"); },
        [&] { report(u"ReportAlerts")(u"Add", u"alert", u"Look!", true, u"{customers.id} = 1"); },
    };
    for (const auto& use : uses) {
        SCOPED_TRACE(&use - uses);
        // A new report for each pass, so that a use from an earlier pass cannot be what blocks the
        // deletion.
        report = application(u"NewReport");
        addOrders();
        addTable(u"customers");
        ASSERT_EQ(link(2, 1), S_OK);
        use();
        countRecords();
        // Either outcome of the deletion is accepted; what counts is that a refusal leaves the
        // saved rows alone.
        if (failed(tables().tryCall(u"Delete", 2))) {
            EXPECT_TRUE(report(u"HasSavedData").isTrue());
        }
    }
}

TEST_F(Database, tellsANullTextFromAnEmptyOne)
{
    // Called through the typed interface, where {} passes a null text, distinct from the empty
    // u"".
    const Ref<IDatabaseTable> table = addTable(u"orders").as<IDatabaseTable>();
    EXPECT_EQ(table->put_Name({}), E_POINTER);
    EXPECT_EQ(table->put_Location({}), E_POINTER);
    EXPECT_EQ(table->SetTableLocation(u"orders", {}, u""), E_POINTER);
    EXPECT_EQ(database().as<IDatabase>()->put_DictionaryLocation({}), E_POINTER);
    EXPECT_EQ(database().tryPut(u"DictionaryLocation", u""), S_OK);
}

TEST_F(Database, verifiesTheTablesOfSubreportsToo)
{
    addOrders();
    const Late subreport = details()(u"AddSubreportObject", u"Customers", 3000, 0)(u"OpenSubreport");
    const Late inner = subreport(u"Database")(u"Tables");
    inner(u"Add", text(data.getPath()), u"customers");
    const Late shownIn = subreport(u"Sections")[u"D"];
    for (const char16_t* name : {u"{customers.name}", u"{customers.country}"})
        shownIn(u"AddFieldObject", name, 0, 0);
    // Runs the report with its subreport, so that there is saved data for Verify to drop.
    countPages();

    data.run("alter table customers drop column country; alter table customers add column city varchar(9);");
    database()(u"Verify");
    // Dropping country and adding city puts city in third place, which shows that verifying the
    // main report refreshed the inner table.
    EXPECT_EQ(inner[1](u"Fields")[3](u"Name").string(), "{customers.city}");
    // The object for the dropped column stays in its section and is not deleted along with it.
    EXPECT_EQ(shownIn(u"ReportObjects")(u"Count").number(), 2);
    EXPECT_FALSE(report(u"HasSavedData").isTrue());
    // Brings the column back, so that the object left over has something to read when the pages
    // are counted.
    data.run("alter table customers add column country varchar(2);");
    EXPECT_EQ(countPages(), 1);
}

TEST_F(Database, isVerifiedBeforeTheFirstRunOfAReportThatAnOldExpertMade)
{
    addOrders();
    // With this off, the refresh below cannot be put down to the ordinary check at each run.
    report.put(u"VerifyOnEveryPrint", false);
    report(u"FormulaFields")(u"Add", u"Region, Level 1", u"1");
    data.run("alter table orders add column day date;");
    // Goes from the section's automation object to the implementation behind it, and on to the
    // document whose version and creation kind are set directly.
    RDReportDocument& document =
        RDReportDocument::of(*KTProxy::RealObjectFromInterface<RDSection>(details().object())->getDocument());
    document.setVersion({.major = 7});
    document.getDefinition().settings.creationKind = RDCreationKind::levelled;
    EXPECT_EQ(countRecords(), 4);
    // Three fields before and four now, so the first run picked up the new day column.
    EXPECT_EQ(tables()[1](u"Fields")(u"Count").number(), 4);

    data.run("alter table orders add column note text;");
    report(u"DiscardSavedData");
    EXPECT_EQ(countRecords(), 4);
    // The note column stays unknown: the check came with the first run only, and discarding the
    // rows does not bring it back.
    EXPECT_EQ(tables()[1](u"Fields")(u"Count").number(), 4);
}

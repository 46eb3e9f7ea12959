// What a report file holds of the data of its last run: all of it, or nothing.

#include "lumo/DatabaseOption.h"
#include "lumo/Host.h"
#include "messages/ktlib.h"
#include "platform/com/SafeArray.h"
#include "platform/storage/SampleStorage.h"

#include <random>
#include <thread>

namespace {

using testing::HasSubstr;
using testing::Not;

// The tests change the report or its tables, save, reopen and compare the printed text. To learn
// where the rows came from they rename the tables in the database: a print that still succeeds has
// used the saved rows, and a save that needs more rows has to fail.
class DataInFile : public HostTest {
protected:
    // Run for its effect on the report: the records it reads are what a later save can write.
    void exportPage() const { (void)print(); }
    std::string save() const // returns the error
    {
        // Goes through invoke, so that a refusal comes back as text which a test can examine. An
        // empty text means that the save succeeded.
        return report.invoke(u"SaveAs", CallKind::method, {text(path), vxDefaultFileFormat}).error;
    }
    // Gives a second, independent report object. The member report stays as it was unless the
    // caller assigns the result to it.
    Late open() const { return application(u"OpenReport", text(path)); }

    // Saves the report and lists the file's streams with their sizes. Equal designs differ by some bytes, as they are
    // enciphered anew, and in the numbers of the streams.
    std::set<std::string> saveAndListStreams() const
    {
        // An EXPECT doesn't leave the function, so a failed save is reported and the streams of
        // whatever is at the path are still listed.
        EXPECT_EQ(save(), "");
        std::set<std::string> list;
        for (const auto& [name, bytes] : readSample(KTString::fromUtf8(path)))
            list.insert(name.substr(name.find('.') + 1) + " " + std::to_string((bytes.size() + 200) / 400));
        return list;
    }

    // A subreport that lists the orders of the main report's customer.
    Late addOrdersOf(const char16_t* section, const char16_t* customer) const
    {
        const Late object = report(u"Sections")[section](u"AddSubreportObject", u"orders", 0, 0);
        const Late inner = object(u"OpenSubreport");
        inner(u"Database")(u"Tables")(u"Add", text(data.getPath()), u"orders");
        inner(u"Sections")[u"D"](u"AddFieldObject", u"{orders.amount}", 0, 0);
        // The link restricts the subreport to the orders of the customer at hand. Without it every
        // instance would list the whole table.
        object(u"Links")(u"Add", customer, u"{orders.customer}");
        return object;
    }

    // Saves and opens the report twice, hides its tables, deletes the last object of the details, and prints.
    void expectToKeep(const std::string& expected, const char* hideTables)
    {
        // The second round saves a report that was itself opened from a file and hasn't run since,
        // so the data must pass from file to file.
        for (int times = 0; times < 2; ++times) {
            ASSERT_EQ(save(), "");
            report = open();
        }
        data.run(hideTables);
        // Objects are numbered from 1, so the count is also the number of the last one.
        details()(u"DeleteObject", details()(u"ReportObjects")(u"Count"));
        EXPECT_EQ(print(), expected);
    }
};

} // namespace

TEST_F(DataInFile, isGoneWhenItWasDiscarded)
{
    data.run("create table people (name varchar(40), photo blob);");
    data.run(("insert into people values ('Ames', x'" + hexOf(contentOf(PICTURE)) + "')").c_str());
    // Starts from a new report each time, so that the two lists of streams differ by the run
    // between them and not by leftovers of the first report.
    auto design = [&] {
        report = application(u"NewReport");
        addTable(u"people");
        addField(u"{people.name}");
        details()(u"AddBlobFieldObject", u"{people.photo}", 0, 400);
        report.put(u"SavePreviewPicture", true);
    };
    design();
    // The reference for a file without data: this report has been designed but not run.
    const std::set<std::string> withoutData = saveAndListStreams();
    design();
    exportPage();
    const std::set<std::string> withData = saveAndListStreams();
    auto has = [&](const char* name) {
        // Compares from the start of the name, so "BLOB" doesn't match a stream called "zlibBLOB".
        return std::ranges::any_of(withData, [&](const std::string& stream) { return stream.starts_with(name); });
    };
    EXPECT_TRUE(has("zlibBLOB"));
    EXPECT_FALSE(has("BLOB")); // it would hold the picture unenciphered
    // The 0 is the rounded size. A summary of fewer than 200 bytes would have no room for a
    // picture.
    EXPECT_THAT(withData, Not(testing::Contains("\5SummaryInformation 0"))); // it has the picture of page 1

    report(u"DiscardSavedData");
    // Discarding must take away the picture as well as the records, as the list has to equal that
    // of the report which never ran.
    EXPECT_EQ(saveAndListStreams(), withoutData);
    exportPage();
    // Discarding isn't final: the next run brings the preview back into the file.
    EXPECT_THAT(saveAndListStreams(), Not(testing::Contains("\5SummaryInformation 0")));
}

// Whether the host has asked for it before doesn't matter.
TEST_F(DataInFile, isLeftOutAfterTheTablesHaveChanged)
{
    addOrders();
    const std::function<void(bool)> changes[] = {
        [&](bool) { report(u"Database")(u"Tables")[1](u"SetTableLocation", text(data.getPath()), u"orders", u""); },
        [&](bool isAsked) {
            // Both passes alter the same table, so each adds a column of another name. A second
            // column called note would be refused by the database.
            data.run(isAsked ? "alter table orders add more integer" : "alter table orders add note integer");
            report(u"Database")(u"Verify");
        },
    };
    for (const auto& change : changes) {
        for (const bool isAsked : {false, true}) {
            exportPage();
            // The || keeps HasSavedData from being called in the pass that hasn't asked, which is
            // the difference between the two passes.
            EXPECT_TRUE(!isAsked || report(u"HasSavedData").isTrue());
            change(isAsked);
            EXPECT_EQ(save(), "");
            EXPECT_FALSE(open()(u"HasSavedData").isTrue()) << isAsked;
        }
    }
}

// The save has to read the subreport's records itself, and a cancel must reach it both while a
// formula is calculated and while the database works on a query.
TEST_F(DataInFile, isNotWaitedForAfterACancel)
{
    addTable(u"customers");
    addField(u"{customers.name}");
    // A view lets the test exchange a quick query for a slow one under the same name, with the
    // report unchanged.
    data.run("create view busy as select 1 as n");
    const Late inner = details()(u"AddSubreportObject", u"Busy", 3200, 0)(u"OpenSubreport");
    inner(u"Database")(u"Tables")(u"Add", text(data.getPath()), u"busy");
    const Late formula = inner(u"FormulaFields")(u"Add", u"Slow", u"{busy.n}");
    inner(u"Sections")[u"D"](u"AddFieldObject", u"{@Slow}", 0, 0);
    auto cancelSaving = [&](const char* view) {
        // The quick view has to be in place for ReadRecords. The slow one replaces it afterwards,
        // so that the long work falls to the save.
        data.run("drop view busy; create view busy as select 1 as n");
        report(u"DiscardSavedData");
        report(u"ReadRecords"); // those of the subreport are missing
        data.run((std::string("drop view busy; create view busy as ") + view).c_str());
        const Ref<IReport> direct = report.as<IReport>();
        // Declared after direct, which it captures by reference, so it ends first. Its destructor
        // asks it to stop and waits for it once SaveAs has returned.
        const std::jthread canceller([&](const std::stop_token& stop) {
            // Cancels again every 100 milliseconds, as the thread can't know when the save has
            // reached its slow part.
            while (!stop.stop_requested()) {
                std::this_thread::sleep_for(std::chrono::milliseconds {100});
                EXPECT_EQ(direct->CancelPrinting(), plat::S_OK);
            }
        });
        return report.tryCall(u"SaveAs", text(path), vxDefaultFileFormat);
    };
    // The loop has no end of its own, and the high limit of the option keeps it from being broken
    // off early. The view is quick here, so the time goes into the formula.
    formula.put(u"Text",
        u"option loop 2000000000; stringVar s := ReplicateString('a', 60000); numberVar n; while true do n := n + "
        u"Length(Replace(s, 'a', 'b')); n + {busy.n}");
    EXPECT_EQ(cancelSaving("select 1 as n"), resultOf(codes::userCancelled));
    // Now the formula is quick and the query is slow: the recursion has no upper bound, so max
    // never gets its last row.
    formula.put(u"Text", u"{busy.n}");
    EXPECT_EQ(cancelSaving("with recursive c(i) as (select 1 union all select i + 1 from c) select max(i) as n from c"),
        resultOf(codes::userCancelled));
    // The cancels must leave nothing behind that stops a later save of the same report.
    data.run("drop view busy; create view busy as select 1 as n");
    EXPECT_EQ(save(), "");
}

// A run may leave records of subreports unread. The save has to fetch them, so that the opened
// file prints in full without the database.
TEST_F(DataInFile, isCompletedBySaving)
{
    addTable(u"customers");
    addField(u"{customers.name}");
    // An export lays out the pages, whereas ReadRecords reads the main report's records and leaves
    // out those of the subreports.
    enum class Run { exports, reads };
    struct Case {
        const char* what;
        std::function<void()> design;
        Run run;
    };
    const Case cases[] = {
        {"in a page header", [&] { addOrdersOf(u"PH", u"{customers.id}"); }, Run::exports},
        {"linked to a running total",
            [&] {
                // The link's value is a running total, the highest customer number so far, which
                // arises from going through the records rather than from a field of the table.
                const Late total = report(u"RunningTotalFields")(u"Add", u"passed");
                total(u"SetSummarizedField", u"{customers.id}");
                total.put(u"SummaryType", vxSTMaximum);
                addOrdersOf(u"D", u"{#passed}");
            },
            Run::exports},
        {"never shown", [&] { addOrdersOf(u"D", u"{customers.id}"); }, Run::reads},
    };
    for (const Case& tried : cases) {
        SCOPED_TRACE(tried.what);
        tried.design();
        // The expected text comes from a complete run. Its data is then discarded, so that what
        // the save finds is the work of the run under test alone.
        const std::string expected = print();
        report(u"DiscardSavedData");
        if (tried.run == Run::exports)
            exportPage();
        else
            report(u"ReadRecords");
        ASSERT_TRUE(report(u"HasSavedData").isTrue());
        EXPECT_EQ(save(), "");
        // Adding and deleting an object checks that the save has left the report open to changes.
        // Nothing remains of it for the next case.
        const Late added = details()(u"AddTextObject", u"The design can be changed again", 0, 0);
        details()(u"DeleteObject", added);
        // From here the opened file has no tables to read, so it must print from its own records.
        data.run("alter table orders rename to hidden; alter table customers rename to hidden2;");
        const Late opened = open();
        EXPECT_TRUE(opened(u"HasSavedData").isTrue());
        EXPECT_EQ(print(opened), expected);
        data.run("alter table hidden rename to orders; alter table hidden2 rename to customers;");
        for (const char16_t* section : {u"PH", u"D"}) {
            const Late place = report(u"Sections")[section];
            // Deletes from the end, so the numbers still to come stay valid. The details keep
            // their first object, the customer's name: with 2 objects number 2 goes and the loop
            // stops at 1. The page header is emptied.
            for (int count = place(u"ReportObjects")(u"Count").number(); count > (section[0] == u'D' ? 1 : 0); --count)
                place(u"DeleteObject", count);
        }
    }
}

TEST_F(DataInFile, isRefusedWhenAFileCantCountItsSubreports)
{
    // Makes 33000 customers with one order each, so the details hold 33000 instances of the
    // subreport. The index spares the link a search of the whole table for each customer.
    data.run("delete from customers; delete from orders;"
             "with recursive n(id) as (select 1 union all select id + 1 from n where id < 33000)"
             " insert into customers select id, 'c' || id, 'US' from n;"
             "insert into orders select id, id, id from customers; create index byCustomer on orders (customer);");
    addTable(u"customers");
    addField(u"{customers.name}");
    addOrdersOf(u"D", u"{customers.id}");
    report(u"ReadRecords");
    // The message has to name the method that gets the host out of this.
    EXPECT_THAT(save(), HasSubstr("DiscardSavedData saves it without data"));
    // Nothing was saved here before, so a refused save must not leave a partial file either.
    EXPECT_FALSE(std::filesystem::exists(path));
    report(u"DiscardSavedData");
    EXPECT_EQ(save(), "");
    EXPECT_FALSE(open()(u"HasSavedData").isTrue());
}

TEST_F(DataInFile, isNotLostWithoutAWord)
{
    // The first save puts a file without data at the path. Its bytes are what the refused saves
    // below must leave untouched.
    addTable(u"customers");
    addField(u"{customers.name}");
    report(u"DiscardSavedData");
    EXPECT_EQ(save(), "");
    const std::string before = contentOf(path);

    addOrdersOf(u"D", u"{customers.id}");
    // The main report's records are read and those of the subreport are not. With orders renamed
    // the save can't complete them.
    report(u"ReadRecords");
    data.run("alter table orders rename to hidden;");
    EXPECT_THAT(save(), HasSubstr("DiscardSavedData"));
    // The second attempt must fail like the first: a refusal may not drop the data and let the
    // next save pass without it.
    EXPECT_THAT(save(), HasSubstr("orders")); // which is missing
    EXPECT_EQ(contentOf(path), before);
    // Once the host has given up the data itself, the same save succeeds with the table still
    // missing.
    report(u"DiscardSavedData");
    EXPECT_EQ(save(), "");
    EXPECT_FALSE(open()(u"HasSavedData").isTrue());
}

TEST_F(DataInFile, isKeptWhenTheNextRunFails)
{
    addTable(u"customers");
    addField(u"{customers.name}");
    // The formula is in the report from the start but on no page, so the first run succeeds. Its
    // text lacks an operand, so it fails as soon as a field shows it.
    report(u"FormulaFields")(u"Add", u"faulty", u"1 +");
    const std::string expected = print();
    ASSERT_EQ(save(), "");
    data.run("alter table customers rename to hidden;");
    // The first round uses the report that has run, the second one that has its records from the
    // file.
    for (const bool isOpened : {false, true}) {
        if (isOpened)
            report = open();
        // Two kinds of failure: country wasn't among the fields read and its table is now hidden,
        // while the faulty formula needs no further records but can't be calculated.
        for (const char16_t* failing : {u"{customers.country}", u"{@faulty}"}) {
            const std::string before = contentOf(path);
            const Late added = addField(failing);
            EXPECT_NE(exportPdf(report, folder / "out.pdf"), "");
            // The second character tells the two apart: 'c' in {customers.country}, '@' in
            // {@faulty}.
            const bool lacksRecords = failing[1] != u'@';
            for (int times = 0; times < 2; ++times) {
                // Every text contains the empty one, so for the faulty formula this accepts any
                // result. That the save took place shows below, where the file has changed.
                EXPECT_THAT(save(), lacksRecords ? HasSubstr("DiscardSavedData") : HasSubstr(""));
                EXPECT_FALSE(report(u"HasSavedData").isTrue());
            }
            // A save that lacks records must leave the old file. One that merely has a faulty
            // formula writes the new design.
            EXPECT_EQ(contentOf(path) == before, lacksRecords);
            // Without the added field the records of the first run suffice again, so they must
            // have outlived the failed export and both saves.
            details()(u"DeleteObject", added);
            EXPECT_EQ(save(), "");
            EXPECT_EQ(print(open()), expected);
        }
    }
}

// The report can't run, but once the formula is mended it needs no database.
TEST_F(DataInFile, isKeptWhileAFormulaHasAFault)
{
    addTable(u"orders");
    addField(u"{orders.id}");
    report(u"FormulaFields")(u"Add", u"half", u"{orders.amount} / 2");
    addField(u"{@half}").put(u"Left", 3000);
    report(u"FormulaFields")(u"Add", u"faulty", u"1 +");
    report.put(u"RecordSelectionFormula", u"{orders.amount} < 50");
    const std::string all = print();
    // The numbers come first and then the halves. Orders 1 to 3 have the amounts 10, 20 and 40,
    // and order 4 with 80 is shut out by the selection.
    ASSERT_EQ(all, "1.00 2.00 3.00 5.00 10.00 20.00");
    // Each change can be met from the records in the file, because it narrows, reorders or
    // recalculates what is there. For example, a limit of 15 leaves order 1 and its half, 5.
    const struct {
        const char* what;
        std::function<void()> change;
        std::string expected;
    } cases[] = {
        {"nothing", [] {}, all},
        {"a narrower selection", [&] { report.put(u"RecordSelectionFormula", u"{orders.amount} < 15"); }, "1.00 5.00"},
        {"another formula", [&] { report(u"FormulaFields")[1].put(u"Text", u"{orders.amount} * 2"); },
            "1.00 2.00 3.00 20.00 40.00 80.00"},
        {"a formula less",
            [&] {
                // The field goes before the formula it shows. The faulty field was added after it
                // and stays the last object, which the loop deletes later.
                details()(u"DeleteObject", 2);
                report(u"FormulaFields")(u"Delete", 1);
            },
            "1.00 2.00 3.00"},
        {"another order",
            [&] {
                report(u"RecordSortFields")(
                    u"Add", report(u"Database")(u"Tables")[1](u"Fields")[1], +vxDescendingOrder);
            },
            "3.00 2.00 1.00 20.00 10.00 5.00"},
    };
    ASSERT_EQ(save(), "");
    const std::string saved = contentOf(path);
    for (const auto& [what, change, expected] : cases) {
        SCOPED_TRACE(what);
        // Every case starts from the same bytes. The stream is a temporary, so the file is closed
        // at the end of this statement and complete when it is opened.
        std::ofstream(path, std::ios::binary) << saved;
        report = open();
        // Added before the change, so the report can't run at any point between the change and the
        // saves.
        addField(u"{@faulty}");
        change();
        for (int times = 0; times < 2; ++times) {
            ASSERT_EQ(save(), "");
            report = open();
        }
        data.run("alter table orders rename to hidden;");
        details()(u"DeleteObject", details()(u"ReportObjects")(u"Count"));
        EXPECT_TRUE(report(u"HasSavedData").isTrue());
        EXPECT_EQ(print(), expected);
        data.run("alter table hidden rename to orders;");
    }

    // The table is back under its name. The new selection admits order 4, which the file doesn't
    // hold, so its half of 40 can appear only if the records are read anew.
    report.put(u"RecordSelectionFormula", u"{orders.id} > 0"); // for which records are missing
    addField(u"{@faulty}");
    ASSERT_EQ(save(), "");
    report = open();
    details()(u"DeleteObject", details()(u"ReportObjects")(u"Count"));
    EXPECT_THAT(print(), HasSubstr("40.00"));
}

TEST_F(DataInFile, isKeptWithThatOfSubreportsWhileAFormulaHasAFault)
{
    addTable(u"customers");
    addField(u"{customers.name}");
    addOrdersOf(u"D", u"{customers.id}");
    const Late parameter = report(u"ParameterFields")(u"Add", u"most", +vxNumberField);
    // With the value 2 the selection leaves customers 1 and 2, so the value must be kept together
    // with the records it has chosen.
    parameter(u"SetCurrentValue", 2.0);
    report.put(u"RecordSelectionFormula", u"{customers.id} <= {?most}");
    // The group, its sum and the chart rest on the main report's records, and the subreport has
    // records of its own. The print without tables needs both.
    report(u"AddGroup", 0, report(u"Database")(u"Tables")[1](u"Fields")[3], +vxGCAnyValue, +vxDescendingOrder);
    report(u"Sections")[u"GF1"](u"AddSummaryFieldObject", u"{customers.id}", +vxSTSum, 0, 0);
    report(u"Sections")[u"RF"](u"AddGraphObject", +vxGroupGraph, 0, 0);
    const std::string expected = print();
    ASSERT_EQ(save(), "");
    report = open();
    // The fault comes after the first save and the reopening, so the file at the path is sound
    // until the helper saves over it.
    report(u"FormulaFields")(u"Add", u"faulty", u"1 +");
    addField(u"{@faulty}");
    expectToKeep(expected, "alter table orders rename to hidden; alter table customers rename to hidden2;");
}

TEST_F(DataInFile, isKeptWhenTheGroupOfAFormulaIsDeleted)
{
    addTable(u"orders");
    addField(u"{orders.id}");
    const Late columns = report(u"Database")(u"Tables")[1](u"Fields");
    // Fixes the order of the plain list. The group added next rearranges the records by customer,
    // and the sort must bring them back once it is gone.
    report(u"RecordSortFields")(u"Add", columns[1], +vxAscendingOrder);
    const std::string expected = print();
    report(u"AddGroup", 0, columns[2], +vxGCAnyValue, +vxDescendingOrder);
    const Late footer = report(u"Sections")[u"RF"];
    const Late crossTab = footer(u"AddCrossTabObject", 0, 0);
    crossTab(u"RowGroups")(u"Add", u"{orders.customer}");
    crossTab(u"SummaryFields")(u"Add", u"{orders.amount}");
    // The sum refers to the group by customer. When the group is deleted below, the formula has
    // nothing to add up over and becomes the fault that the helper removes.
    report(u"FormulaFields")(u"Add", u"sum", u"Sum ({orders.amount}, {orders.customer})");
    addField(u"{@sum}").put(u"Left", 3000);
    // Makes sure that the group has changed the output. Otherwise the comparison at the end would
    // prove little.
    ASSERT_NE(print(), expected);
    footer(u"DeleteObject", crossTab);
    report(u"DeleteGroup", 1);
    expectToKeep(expected, "alter table orders rename to hidden;");
}

// The saved rows can't answer for the changed report here. A print must notice this and go back to
// the database instead of showing what it has.
TEST_F(DataInFile, isReadAnewWhenItIsThatOfOtherRows)
{
    // Its single order has another number and amount than those of the main file, so rows from the
    // wrong file show in the print.
    const DataFile other("create table orders (id integer primary key, customer integer, amount double);"
                         "insert into orders values (9, 1, 7);"
                         "create table sizes (town varchar(9), size integer); insert into sizes values ('Oslo', 5);");
    // The two names differ only in case, so the setting for case decides whether they are one text
    // or two, and whether both match the 'Oslo' of the other file.
    data.run("create table towns (name varchar(9)); insert into towns values ('oslo'), ('Oslo');");
    // With the details suppressed, the server can return one row of sums per customer. Single
    // orders, or a selection among them, can't be recovered from such rows.
    auto addGroups = [&] { // which the server makes
        const Late columns = addTable(u"orders")(u"Fields");
        report(u"AddGroup", 0, columns[2], +vxGCAnyValue, +vxAscendingOrder);
        for (const char16_t* section : {u"GF1", u"RF"})
            report(u"Sections")[section](u"AddSummaryFieldObject", u"{orders.amount}", +vxSTSum, 0, 0);
        addField(u"{orders.customer}");
        details().put(u"Suppress", true);
        report.put(u"PerformGroupingOnServer", true);
    };
    const struct {
        const char* what;
        std::function<void()> design;
        std::function<void()> change;
    } cases[] = {
        {"details", addGroups, [&] { details().put(u"Suppress", false); }},
        {"no groups", addGroups,
            [&] {
                report(u"DeleteGroup", 1);
                details().put(u"Suppress", false);
            }},
        {"another selection of groups", addGroups, [&] { report.put(u"RecordSelectionFormula", u"{orders.id} < 2"); }},
        {"another file", [&] { addOrders(); },
            [&] {
                report(u"Database")(u"Tables")[1].put(u"ConnectBufferString", text("Data File=" + other.getPath()));
            }},
        {"other distinct texts",
            [&] {
                addTable(u"towns");
                addField(u"{towns.name}");
                report.put(u"EnableSelectDistinctRecords", true);
            },
            [&] { report.put(u"CaseInsensitiveSQLData", !report(u"CaseInsensitiveSQLData").isTrue()); }},
        {"other links between two databases",
            [&] {
                addTable(u"towns");
                const Late tables = report(u"Database")(u"Tables");
                tables(u"Add", text(other.getPath()), u"sizes");
                report(u"Database")(u"Links")(u"Add", tables[1], tables[2], u"{towns.name}", u"{sizes.town}",
                    +vxJTEqual, +vxLTLookupParallel, false, 0);
                addField(u"{towns.name}");
                addField(u"{sizes.size}").put(u"Left", 3000);
            },
            [&] { report.put(u"CaseInsensitiveSQLData", !report(u"CaseInsensitiveSQLData").isTrue()); }},
        {"another file, which only an expression reads",
            [&] {
                addTable(u"orders");
                // No field of the table is shown, just the server's sum: 150 for the main file, 7
                // for the other.
                report(u"SQLExpressionFields")(u"Add", u"sum", u"(select sum(amount) from orders)");
                addField(u"{%sum}");
            },
            [&] {
                report(u"Database")(u"Tables")[1].put(u"ConnectBufferString", text("Data File=" + other.getPath()));
            }},
        {"another order of records of which the first are selected",
            [&] {
                addOrders();
                // The variable counts the records as they are tested, so the first two in reading
                // order pass. Sorting those two afterwards wouldn't give the first two of the new
                // order.
                report.put(u"RecordSelectionFormula", u"numberVar n := n + 1; n <= 2");
            },
            [&] {
                report(u"RecordSortFields")(
                    u"Add", report(u"Database")(u"Tables")[1](u"Fields")[3], +vxDescendingOrder);
            }},
        {"another order of records that are counted",
            [&] {
                addTable(u"orders");
                // The hundreds hold the place at which a record was counted: order 1 counted first
                // gives 101, order 2 counted second gives 202. Saved results would keep the old
                // places after a new sort.
                report(u"FormulaFields")(u"Add", u"line", u"numberVar n := n + 1; n * 100 + {orders.id}");
                addField(u"{@line}");
            },
            [&] {
                report(u"RecordSortFields")(
                    u"Add", report(u"Database")(u"Tables")[1](u"Fields")[3], +vxDescendingOrder);
            }},
    };
    for (const auto& [what, design, change] : cases) {
        for (const bool isOpened : {false, true}) {
            for (const bool hasFault : {false, true}) { // which prevents the check before the save
                SCOPED_TRACE(std::string(what) + (isOpened ? ", opened" : "") + (hasFault ? ", with a fault" : ""));
                // Four fresh reports per case: with the rows from the run or from the file, and
                // with or without a fault at the time of the change.
                report = application(u"NewReport");
                design();
                const std::string before = print();
                if (isOpened)
                    reopen();
                change();
                if (hasFault) {
                    // The page footer is empty in these designs, so the faulty field is object 1
                    // there and can be deleted by that number after reopening.
                    const Late footer = report(u"Sections")[u"PF"];
                    report(u"FormulaFields")(u"Add", u"faulty", u"1 +");
                    footer(u"AddFieldObject", u"{@faulty}", 0, 0);
                    reopen();
                    report(u"Sections")[u"PF"](u"DeleteObject", 1);
                }
                const std::string shown = print();
                // Shows that the change matters for the output. Equal texts would mean that the
                // case tests nothing.
                EXPECT_NE(shown, before);
                report(u"DiscardSavedData");
                // A run without saved data is the measure of what the changed report should have
                // shown.
                EXPECT_EQ(shown, print());
            }
        }
    }
}

// A host may keep a report open, and select one customer after the other.
TEST_F(DataInFile, isThatOfOneReadingWithItsSubreports)
{
    addTable(u"customers");
    addField(u"{customers.name}");
    addOrdersOf(u"D", u"{customers.id}");
    addOrdersOf(u"RF", u"{customers.id}"); // one more to release
    auto select = [&](const char16_t* customer) {
        report.put(u"RecordSelectionFormula", KTString(u"{customers.id} = ") + customer);
        return print();
    };
    // The three amounts come twice, from the subreport in the details and from that in the report
    // footer.
    ASSERT_EQ(select(u"1"), "Ames 10.00 20.00 80.00 10.00 20.00 80.00");
    const std::set<std::string> ofOne = saveAndListStreams();
    // Gives customer 2 another 995 orders, 5 to 999, so that records of this customer left in the
    // file would show in the sizes of the streams.
    data.run("with recursive n(id) as (select 5 union all select id + 1 from n where id < 999)"
             " insert into orders select id, 2, id * 1.234 from n;");
    for (const bool isOpened : {false, true}) {
        if (isOpened)
            report = open();
        select(u"2");
        // Changes the rows between two readings. If anything of the earlier reading of customer 1
        // were reused, in the main report or a subreport, an old name or amount would appear.
        data.run("update orders set amount = amount + 1; update customers set name = name || '!'");
        const char* const expected =
            isOpened ? "Ames!! 12.00 22.00 82.00 12.00 22.00 82.00" : "Ames! 11.00 21.00 81.00 11.00 21.00 81.00";
        EXPECT_EQ(select(u"1"), expected);
        EXPECT_EQ(saveAndListStreams(), ofOne) << "It has what others have ordered.";
        data.run("alter table orders rename to hidden; alter table customers rename to hidden2;");
        // Prints from memory and then from the file, both without tables.
        EXPECT_EQ(print(), expected);
        EXPECT_EQ(print(open()), expected);
        report.put(u"RecordSelectionFormula", u"{customers.id} = 2");
        // Customer 2 isn't in the data and the tables are hidden, so this run has to fail.
        EXPECT_NE(exportPdf(report, folder / "x.pdf"), "");
        EXPECT_EQ(select(u"1"), expected) << "A reading that has failed takes nothing away.";
        data.run("alter table hidden rename to orders; alter table hidden2 rename to customers;");
        select(u"2");
        // The selection is set without a print, so the save finds the records of customer 2 and
        // has to read those of customer 1 itself.
        report.put(u"RecordSelectionFormula", u"{customers.id} = 1");
        EXPECT_EQ(saveAndListStreams(), ofOne) << "A save that reads the database is a reading, too.";
    }
}

// A viewer keeps a view of the group or of the subreport that it has shown.
TEST_F(DataInFile, isThatOfTheLastRunAfterViewsOfAnotherCustomer)
{
    const Late columns = addTable(u"customers")(u"Fields");
    addField(u"{customers.name}");
    addOrdersOf(u"D", u"{customers.id}").put(u"Left", 3000);
    report(u"AddGroup", 0, columns[1], +vxGCAnyValue, +vxAscendingOrder);
    // With the sections above suppressed the details begin at the top of the page, so the
    // subreport lies at the point that is drilled on below.
    for (const char16_t* above : {u"RH", u"PH", u"GH1"})
        report(u"Sections")[above].put(u"Suppress", true);
    report(u"ParameterFields")(u"Add", u"customer", vxNumberField);
    report.put(u"RecordSelectionFormula", u"{customers.id} = {?customer}");
    auto select = [&](double customer) {
        report(u"ParameterFields")[1](u"SetCurrentValue", customer);
        return print();
    };
    ASSERT_EQ(select(1), "Ames 10.00 20.00 80.00");
    ASSERT_EQ(save(), "");
    // The size for customer 1 alone, taken before customer 2 gets another 995 orders.
    const std::size_t sizeForOne = contentOf(path).size();
    data.run("with recursive n(id) as (select 5 union all select id + 1 from n where id < 999)"
             " insert into orders select id, 2, id * 1.234 from n;");
    for (const char* const expected : {"Ames! 11.00 21.00 81.00", "Ames!! 12.00 22.00 82.00"}) {
        // Tells the rounds apart by the sixth character: a space in "Ames! 11.00", so the group is
        // viewed, and '!' in "Ames!! 12.00", so the subreport is.
        const bool isOfGroup = expected[5] == ' ';
        select(2);
        // Within the loop this hides the fixture's open, and its parameter hides the path of the
        // file. Rendering page 1 makes the view show its records and not merely exist.
        auto open = [&](std::vector<std::int32_t> path) {
            const Late view = report(u"PageEngine")(u"CreatePageGenerator", plat::SafeArray(std::move(path)));
            (void)view(u"Pages")[1](u"RenderEPF", +vxUISafeArrayType);
            return view;
        };
        // Held until the end of the round, so the view of customer 2 is still alive while customer
        // 1 is selected and saved.
        const Late view = isOfGroup ? open({0}) : open({})(u"DrillOnSubreport", 1, 3100, 100);
        (void)view(u"Pages")[1](u"RenderEPF", +vxUISafeArrayType);
        data.run("update orders set amount = amount + 1; update customers set name = name || '!'");
        EXPECT_EQ(select(1), expected);
        EXPECT_EQ(save(), "");
        // The margin of 2000 bytes allows for the changed names and amounts.
        EXPECT_LT(contentOf(path).size(), sizeForOne + 2000) << "It has what others have ordered.";
    }
}

TEST_F(DataInFile, hasTheAlertsOfTheSubreportsThatTheLastRunHasShown)
{
    addTable(u"customers");
    addField(u"{customers.name}");
    addOrdersOf(u"D", u"{customers.id}")(u"OpenSubreport")(u"ReportAlerts")(
        u"Add", u"large", u"Large!", true, u"{orders.amount} > 15");
    // Customer 1 has two orders above 15, 20 and 80, and customer 2 has one, 40. The counts 3, 1
    // and 3 show that a run replaces the alerts of the one before: added up, the second would give
    // 4.
    for (auto [selection, count] : {std::pair(u"", 3), {u"{customers.id} = 2", 1}, {u"{customers.id} < 3", 3}}) {
        report.put(u"RecordSelectionFormula", selection);
        (void)print();
        EXPECT_EQ(report(u"ReportAlerts")[1](u"AlertInstances")(u"Count").number(), count);
    }
}

TEST_F(DataInFile, isReadAnewForGroupsInItsOriginalOrder)
{
    const Late columns = addTable(u"orders")(u"Fields");
    addField(u"{orders.id}");
    report(u"AddGroup", 0, columns[2], +vxGCAnyValue, +vxAscendingOrder);
    // Orders 1, 2 and 4 belong to customer 1 and order 3 to customer 2.
    ASSERT_EQ(print(), "1.00 2.00 4.00 3.00");
    for (const bool isOpened : {false, true}) {
        if (isOpened)
            reopen();
        // In original order the rows stay as the table has them, 1 to 4. Rows already arranged by
        // customer don't tell that order any more.
        report(u"Areas")[u"GH1"].put(u"SortDirection", +vxOriginalOrder);
        EXPECT_EQ(print(), "1.00 2.00 3.00 4.00");
        report(u"Areas")[u"GH1"].put(u"SortDirection", +vxAscendingOrder);
        EXPECT_EQ(print(), "1.00 2.00 4.00 3.00");
    }
}

TEST_F(DataInFile, isThatOfTheValuesWithWhichItIsSaved)
{
    addTable(u"orders");
    addField(u"{orders.id}");
    report(u"ParameterFields")(u"Add", u"customer", vxNumberField)(u"SetCurrentValue", 1.0);
    report.put(u"RecordSelectionFormula", u"{orders.customer} = {?customer}");
    ASSERT_EQ(print(), "1.00 2.00 4.00");
    for (const bool isOpened : {false, true}) {
        if (isOpened)
            report = open();
        // Changes the value without a run, so the data at hand belongs to the other customer:
        // first to 2 after a run with 1, then back to 1 with a file for 2.
        report(u"ParameterFields")[1](u"SetCurrentValue", isOpened ? 1.0 : 2.0);
        const std::string before = isOpened ? contentOf(path) : "";
        data.run("alter table orders rename to hidden;");
        // The save may neither write the old customer's records under the new value nor go on
        // without data, and the table that has the right ones is hidden.
        EXPECT_THAT(save(), HasSubstr("DiscardSavedData"));
        // The comparison applies to the second round, as before the first there is no saved file
        // to keep.
        EXPECT_TRUE(!isOpened || contentOf(path) == before);
        data.run("alter table hidden rename to orders;");
        ASSERT_EQ(save(), "");
        data.run("alter table orders rename to hidden;");
        EXPECT_EQ(print(open()), isOpened ? "1.00 2.00 4.00" : "3.00");
        data.run("alter table hidden rename to orders;");
    }
}

// The server's groups don't serve a report that shows its details.
TEST_F(DataInFile, isReadForASaveAfterThatOfGroups)
{
    for (const bool isAsked : {false, true}) {
        report = application(u"NewReport");
        const Late columns = addTable(u"orders")(u"Fields");
        report(u"AddGroup", 0, columns[2], +vxGCAnyValue, +vxAscendingOrder);
        report(u"Sections")[u"GF1"](u"AddSummaryFieldObject", u"{orders.amount}", +vxSTSum, 0, 0);
        addField(u"{orders.id}");
        details().put(u"Suppress", true);
        report.put(u"PerformGroupingOnServer", true);
        // The server's sums: 10, 20 and 80 for customer 1, and 40 for customer 2. The single
        // orders aren't among these rows.
        ASSERT_EQ(print(), "110.00 40.00");
        details().put(u"Suppress", false);
        // Asking discovers that the data no longer fits. The save after it must still refuse, and
        // not take this for a report without data.
        if (isAsked) {
            EXPECT_FALSE(report(u"HasSavedData").isTrue());
        }
        data.run("alter table orders rename to hidden;");
        EXPECT_THAT(save(), HasSubstr("DiscardSavedData"));
        data.run("alter table hidden rename to orders;");
        EXPECT_EQ(save(), "");
        data.run("alter table orders rename to hidden;");
        // Each customer's orders are now followed by their sum, printed without the table, so the
        // second save has read the single orders.
        EXPECT_EQ(print(open()), "1.00 2.00 4.00 110.00 3.00 40.00");
        data.run("alter table hidden rename to orders;");
    }
}

// The file is opened on another day, or the selection is changed for a moment.
TEST_F(DataInFile, isKeptWhenItIsSavedWithoutARun)
{
    data.run("create table plans (id int, day date);"
             "insert into plans values (1, '2024-02-28'), (2, '2024-02-29'), (3, '2024-03-01');");
    report.put(u"PrintDate", plat::VariantDate {45351}); // 29 February 2024
    addTable(u"plans");
    addField(u"{plans.id}");
    // The selection depends on the print date, so the same design needs other records on another
    // day.
    report.put(u"RecordSelectionFormula", u"{plans.day} <= PrintDate");
    ASSERT_EQ(print(), "1.00 2.00");
    const struct {
        const char* what;
        std::function<void()> change;
        const char* expected;
    } cases[] = {
        {"another day", [&] { report.put(u"PrintDate", plat::VariantDate {45352}); }, "1.00 2.00 3.00"},
        {"a wider selection", [&] { report.put(u"RecordSelectionFormula", u"{plans.id} < 9"); }, "1.00 2.00 3.00"},
        {"asked before",
            [&] {
                // Nine days into March, so all three plans qualify. The question that follows must
                // not make the save forget that it has data to keep.
                report.put(u"PrintDate", plat::VariantDate {45360});
                (void)report(u"HasSavedData");
            },
            "1.00 2.00 3.00"},
    };
    ASSERT_EQ(save(), "");
    const std::string saved = contentOf(path);
    for (const auto& [what, change, expected] : cases) {
        SCOPED_TRACE(what);
        std::ofstream(path, std::ios::binary) << saved;
        report = open();
        change();
        data.run("alter table plans rename to hidden;");
        // The third plan isn't in the file and its table is hidden. Saving the two known records
        // under the new selection would be wrong, so the save refuses.
        EXPECT_THAT(save(), HasSubstr("DiscardSavedData"));
        EXPECT_TRUE(contentOf(path) == saved);
        data.run("alter table hidden rename to plans;");
        // With the table back the same save reads what it lacks, and the file then prints three
        // plans without the table.
        EXPECT_EQ(save(), "");
        data.run("alter table plans rename to hidden;");
        EXPECT_EQ(print(open()), expected);
        data.run("alter table hidden rename to plans;");
    }
}

TEST_F(DataInFile, isKeptOverManySaves)
{
    addTable(u"customers");
    const Late object = addOrdersOf(u"D", u"{customers.id}");
    const Late inner = object(u"OpenSubreport");
    // Each order stores its amount under its own number in a shared array and shows it from there,
    // so the output also depends on values made while printing: order 4 gives $80.00.
    inner(u"FormulaFields")(u"Add", u"sum",
        u"WhilePrintingRecords; shared currencyVar array s; redim preserve s[9];"
        u" s[{orders.id}] := {orders.amount}; s[{orders.id}]");
    inner(u"Sections")[u"D"](u"AddFieldObject", u"{@sum}", 3000, 0);
    const std::string expected = print();
    EXPECT_THAT(expected, HasSubstr("$80.00"));
    data.run("create table kept as select * from orders;");
    for (int times = 0; times < 3; ++times) {
        ASSERT_EQ(save(), "");
        // Any reading of the table after this would show -1 in place of the saved amounts.
        data.run("update orders set amount = -1;");
        report = open();
        // Prints a separate copy, so report itself goes into the next save as it was opened,
        // without a run.
        EXPECT_EQ(print(open()), expected) << times;
    }
}

TEST_F(DataInFile, leavesDefaultAnswersToTheNextRun)
{
    addTable(u"orders");
    addField(u"{orders.id}");
    const Late parameters = report(u"ParameterFields");
    const Late parameter = parameters(u"Add", u"p", +vxNumberField);
    parameter.put(u"EnableMultipleValues", true);
    // No current value is set, so the first run answers with the default, 2.
    parameter(u"SetDefaultValue", 2.0);
    report.put(u"RecordSelectionFormula", u"{orders.id} = {?p}");
    ASSERT_EQ(print(), "2.00");
    ASSERT_EQ(save(), "");
    const struct {
        // Pairs of a method of the parameter and the number passed to it, called in this order
        // after the file is opened.
        std::vector<std::pair<const char16_t*, double>> calls;
        const char* expected;
    } cases[] = {
        {{}, "2.00"},
        {{{u"AddCurrentValue", 3.0}, {u"AddCurrentValue", 4.0}}, "3.00 4.00"},
        {{{u"AddCurrentValue", 2.0}}, "2.00"},
        {{{u"SetDefaultValue", 4.0}}, "4.00"},
    };
    // A default used by the earlier run must not have become a current value in the file.
    // Otherwise adding 3 and 4 would also select 2, and a new default of 4 would have no effect.
    for (const auto& [calls, expected] : cases) {
        report = open();
        for (const auto& [member, value] : calls)
            report(u"ParameterFields")[1](member, value);
        EXPECT_EQ(print(), expected);
    }
}

TEST_F(DataInFile, isReadAnewWhenASettingHasCutItOff)
{
    // Two records are read at most, so the saved rows 1 and 2 are a part of the table and can't
    // answer for another selection or order.
    const DatabaseOption limit("MaxRecordsToRead", "2");
    addTable(u"orders");
    addField(u"{orders.id}");
    ASSERT_EQ(print(), "1.00 2.00");
    ASSERT_EQ(save(), "");
    for (const bool isOpened : {false, true}) {
        if (isOpened)
            report = open();
        report.put(u"RecordSelectionFormula", u"{orders.id} > 1");
        // Selecting from the saved rows would leave just order 2. Reading anew gives the first two
        // that match.
        EXPECT_EQ(print(), "2.00 3.00");
        report.put(u"RecordSelectionFormula", u"");
        report(u"RecordSortFields")(u"Add", report(u"Database")(u"Tables")[1](u"Fields")[1], +vxDescendingOrder);
        // Sorting the saved rows would give 2 and 1, while the table's two highest are 4 and 3.
        EXPECT_EQ(print(), "4.00 3.00");
        // Takes the sort away again, so that it doesn't stay in the report beyond this round.
        report(u"RecordSortFields")(u"Delete", 1);
    }
}

TEST_F(DataInFile, isReadAnewWhenItIsDamaged)
{
    addTable(u"customers");
    addField(u"{customers.name}");
    const std::string expected = print();
    EXPECT_EQ(save(), "");
    const std::string sound = contentOf(path);
    int damaged = 0;
    for (const auto& [name, bytes] : readSample(KTString::fromUtf8(path))) {
        // The streams with data have a '~' in their names. Those under 32 bytes are passed over
        // too.
        if (bytes.size() < 32 || name.find('~') == std::string::npos)
            continue; // it holds no data
        std::string changed = sound;
        // Finds the stream in the file by its first 64 bytes, or by the whole of it if it is
        // shorter.
        const std::size_t place = changed.find(bytes.substr(0, 64));
        ASSERT_NE(place, std::string::npos) << name;
        // Flips four bits of a byte in the middle of the stream, so the byte is certain to change.
        changed[place + bytes.size() / 2] ^= 0x55;
        std::ofstream(path, std::ios::binary) << changed;
        // The tables are still there, so the damage must lead to a new reading and not to an error
        // or a wrong text.
        EXPECT_EQ(print(open()), expected) << name;
        ++damaged;
    }
    // Guards against a loop that has passed over every stream and so tested nothing.
    EXPECT_GT(damaged, 1);
}

// DAMAGED_FILES sets the number of files.
TEST_F(DataInFile, givesNoOtherReportWhenItIsDamaged)
{
    addTable(u"customers");
    addField(u"{customers.name}");
    addOrdersOf(u"D", u"{customers.id}");
    const Late country = report(u"Database")(u"Tables")[1](u"Fields")[3];
    report(u"AddGroup", 0, country, vxGCAnyValue, vxAscendingOrder);
    report(u"Sections")[u"GF1"](u"AddSummaryFieldObject", u"{customers.id}", vxSTSum, 0, 0);
    report(u"Sections")[u"RF"](u"AddGraphObject", vxGroupGraph, 0, 0);
    // Returns the error of the export, empty if there was none. The text itself goes to out.txt,
    // where both the sound and the damaged reports write it.
    auto exportText = [&](const Late& opened) {
        const Late options = opened(u"ExportOptions");
        options.put(u"FormatType", vxEFTText);
        options.put(u"DestinationType", vxEDTDiskFile);
        options.put(u"DiskFileName", text(folder / "out.txt"));
        return opened.invoke(u"Export", CallKind::method, {false}).error;
    };
    ASSERT_EQ(exportText(report), "");
    const std::string expected = contentOf(folder / "out.txt");
    ASSERT_THAT(expected, HasSubstr("Ames"));
    ASSERT_EQ(save(), "");
    const std::string sound = contentOf(path);

    const char* given = std::getenv("DAMAGED_FILES");
    const int fileCount = given ? std::atoi(given) : 100;
    // The fixed seed repeats the same damage in every run with the same file, so a failure can be
    // reproduced.
    std::minstd_rand random(1);
    for (int i = 0; i < fileCount; ++i) {
        std::vector<std::byte> changed;
        std::string damaged = "the file";
        // Every fourth round changes a byte anywhere in the file, its structure included. The
        // others change the content of one stream and build a well-formed file around it.
        if (i % 4 == 0) {
            std::string bytes = sound;
            // The mask is between 1 and 255 and never 0, so the byte always differs from the sound
            // one.
            bytes[random() % bytes.size()] ^= static_cast<char>(1 + random() % 255);
            std::ofstream(path, std::ios::binary) << bytes;
        } else {
            Ref<plat::IStorage> storage;
            ASSERT_EQ(plat::storageFromBytes(std::as_bytes(std::span(sound)), storage), plat::S_OK);
            const auto elements = storage->getElements();
            const plat::StorageElement& element = elements[random() % elements.size()];
            // A storage counts as empty, and empty elements are skipped, so somewhat fewer files
            // may be tried than asked for.
            std::string content = element.isStorage ? std::string() : ::readStream(*storage, element.name);
            if (content.empty())
                continue;
            content[random() % content.size()] ^= static_cast<char>(1 + random() % 255);
            damaged = plat::toUtf8(element.name);
            ::writeStream(*storage, element.name, content);
            ASSERT_EQ(plat::storageToBytes(*storage, changed), plat::S_OK);
            std::ofstream(path, std::ios::binary)
                .write(reinterpret_cast<const char*>(changed.data()), std::ssize(changed));
        }
        const auto opened = application.invoke(u"OpenReport", CallKind::method, {text(path)});
        // The export is tried only if the file could be opened, so the error is that of the first
        // step to fail.
        const std::string error = opened.error.empty() ? exportText(Late(opened.value)) : opened.error;
        // A damaged file may be refused, or it may give exactly the sound text. When the opening
        // itself fails, the message has to name the file. An error of the export may have any
        // wording.
        if (error.empty())
            EXPECT_EQ(contentOf(folder / "out.txt"), expected) << damaged;
        else
            EXPECT_FALSE(failed(opened.result) && error.find(path) == std::string::npos) << error;
    }
}

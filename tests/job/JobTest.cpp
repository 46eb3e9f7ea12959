/*
 * Runs exports, printing, views and requests for rows on a small report and checks what they leave
 * behind: the pages of the file, the progress number and the error. The Job fixture prepares the
 * report and its export options, and pdftotext turns the output into digits that name the pages in
 * their order. Many tests cancel a job from an event handler, from the host's pump or from a
 * second thread, and then run another one to show that the cancel doesn't linger. Calls go by name
 * through Late objects, or through IReport where a thread or an output argument needs the typed
 * member.
 */
#include "lumo/Host.h"
#include "main/ScratchSettings.h"
#include "messages/output.h"
#include "platform/com/SafeArray.h"
#include "platform/printing/TestQueues.h"
#include "platform/system/UserInterface.h"
#include "platform/threads/TaskQueue.h"
#include "print/FullDisk.h"

#include <thread>

namespace {

using testing::HasSubstr;

// A report of four pages that show 1, 2, 3 and 4.
class Job : public HostTest {
protected:
    Job()
    {
        addTable(u"orders");
        addField(u"{orders.id}");
        // So tall that one record fills a page, which makes the digit of a record stand for its
        // page.
        details().put(u"Height", 9000);
        options.put(u"FormatType", std::int32_t {vxEFTPortableDocFormat});
        options.put(u"DestinationType", std::int32_t {vxEDTDiskFile});
        options.put(u"DiskFileName", text(output));
    }

    // The digits on all pages of the output.
    std::string shown() const
    {
        std::string digits = outputOf("pdftotext " + output + " -");
        // Zeros are dropped as well, so this suits ids from 1 to 9.
        std::erase_if(digits, [](char c) { return c < '1' || c > '9'; });
        return digits;
    }
    // Cancels the job as soon as it looks for events.
    void cancelReading(const std::function<void()>& job) const
    {
        // Static because the pump is a function without captures and can't reach the fixture
        // otherwise.
        static Ref<IReport> toCancel;
        toCancel = report.as<IReport>();
        plat::setHostPump([]() noexcept {
            // The reference is emptied before the call, so the job is cancelled once, at the first
            // look for events.
            if (toCancel)
                std::exchange(toCancel, nullptr)->CancelPrinting();
            return false;
        });
        job();
        plat::setHostPump(nullptr);
        // Still set would mean that the job never looked for events, and the test would have shown
        // nothing. The exchange also keeps the static from holding the report after a failure.
        ASSERT_FALSE(std::exchange(toCancel, nullptr));
    }
    Late pagesOfView() const
    {
        const Variant wholeReport = plat::SafeArray(std::vector<std::int32_t>());
        // Each call makes a new generator, so a test that wants to stay with one view has to keep
        // the result.
        return report(u"PageEngine")(u"CreatePageGenerator", wholeReport)(u"Pages");
    }
    std::int32_t progress() const { return report(u"PrintingStatus")(u"Progress").number(); }
    // With -A also hidden files are listed, so temporary files that a job leaves behind are
    // noticed.
    std::string filesInFolder() const { return outputOf("ls -A " + folder.getPath()); }

    const std::string output = folder / "out.pdf";
    // Belongs to the report of the constructor. A test that replaces or reopens the report has to
    // fetch the options again.
    Late options = report(u"ExportOptions");
};

TEST_F(Job, exportsThePagesThatWereAskedFor)
{
    // A zero leaves that end of the range open, and a last page beyond the end is cut, so 3 to
    // 70'000 gives "34". The numbers from 65'537 upwards would turn into 1 and 2 if they were cut
    // to 16 bits, and the export would wrongly succeed.
    const struct {
        std::int32_t first;
        std::int32_t last;
        const char* shown; // null: an error
    } cases[] = {
        {2, 3, "23"}, {3, 70'000, "34"}, {0, 0, "1234"}, {0, 1, "1"}, {3, 2, nullptr}, {65'537, 65'538, nullptr}};
    options.put(u"PDFExportAllPages", false);
    for (const auto& [first, last, expected] : cases) {
        options.put(u"PDFFirstPageNumber", first);
        options.put(u"PDFLastPageNumber", last);
        EXPECT_EQ(report.tryCall(u"Export", false), expected ? plat::S_OK : resultOf(codes::exportRangeEmpty)) << first;
        EXPECT_EQ(progress(), expected ? vxPrintingCompleted : vxPrintingFailed);
        // Both failing cases come after {0, 1}, which wrote "1". Changing the order of the cases
        // changes what has to be expected here.
        EXPECT_EQ(shown(), expected ? expected : "1"); // a failure leaves the document before it
    }
}

TEST_F(Job, withoutAScreenTheDialogsAcceptWhatTheHostHasSet)
{
    // Without the argument false the export asks the user first, and here nobody is there to
    // answer.
    report(u"Export");
    EXPECT_EQ(shown(), "1234");
    EXPECT_EQ(report(u"PrintingStatus")(u"NumberOfRecordPrinted").number(), 4);

    // Accepting the dialog changes neither the file written before nor the file name.
    options(u"PromptForExportOptions");
    EXPECT_EQ(shown(), "1234");
    EXPECT_EQ(options(u"DiskFileName").string(), output);

    for (std::int32_t type : {vxEFTCommaSeparatedValues, vxEFTText, vxEFTEditableRichText, vxEFTXML}) {
        options.put(u"FormatType", type);
        EXPECT_EQ(options.tryCall(u"PromptForExportOptions"), plat::S_OK) << type;
        EXPECT_EQ(options(u"FormatType").number(), type);
    }
    options.put(u"FormatType", std::int32_t {vxEFTNetScape20}); // another name of the same format
    options(u"PromptForExportOptions");
    EXPECT_EQ(options(u"FormatType").number(), vxEFTHTML32Standard);

    options.put(u"FormatType", std::int32_t {vxEFTPortableDocFormat});
    options.put(u"DiskFileName", u"");
    EXPECT_THAT(report.invoke(u"Export", CallKind::method, {}).error, HasSubstr("No file name"));
    options(u"Reset");
    EXPECT_EQ(report.tryCall(u"Export"), resultOf(codes::exportPluginMissing));
}

// Page 3 is formatted by the first rendering. The second has to come from what the view has kept,
// so the number of events stays the same although another listener has come and gone meanwhile.
TEST_F(Job, aViewKeepsItsPagesWhileOtherThreadsListenToTheirReports)
{
    int formatted = 0;
    const ReportEvent counter(report, IReportEvent::BeforeFormatPage, [&](std::vector<Variant>&) { ++formatted; });
    const Late pages = pagesOfView();
    // The plus turns the enumerator into a plain integer for the late call.
    pages[3](u"RenderEPF", +vxUISafeArrayType);
    const int before = formatted;
    std::thread([] {
        const Late application {createObject<plat::IDispatch>(classes::Application)};
        // The thread is joined at once, so its report and listener are gone before the page is
        // rendered again.
        const ReportEvent event(application(u"NewReport"), IReportEvent::NoData, [](std::vector<Variant>&) {});
    }).join();
    pages[3](u"RenderEPF", +vxUISafeArrayType);
    EXPECT_EQ(formatted, before);
}

TEST_F(Job, aReadingThatFailsRaisesNoAlerts)
{
    // Records 1 and 2 meet the condition, with 1 / -2 and 1 / -1, before record 3 divides by zero.
    // The two alerts must not remain when the reading fails.
    const Late alert = report(u"ReportAlerts")(u"Add", u"Any", u"", true, u"1 / ({orders.id} - 3) <> 0", u"");
    EXPECT_TRUE(failed(report.tryCall(u"ReadRecords")));
    EXPECT_EQ(alert(u"AlertInstances")(u"Count").number(), 0);
}

TEST_F(Job, aCancelledOrFailedExportLeavesTheOlderDocument)
{
    // The temporary stream closes the file at the end of the statement, before the first export
    // starts.
    std::ofstream(output) << "older";
    {
        // An export from within the handler is refused while the job runs. The handler lives in
        // its own block because the exports further down must run without it.
        ReportEvent cancel(report, IReportEvent::AfterFormatPage, [&](std::vector<Variant>& arguments) {
            EXPECT_EQ(report.tryCall(u"Export", false), plat::E_ACCESSDENIED);
            if (Late(arguments[0]).number() == 2)
                report(u"CancelPrinting");
        });
        // A cancel is no error: the call succeeds, and only the progress tells that it was
        // cancelled.
        EXPECT_EQ(report.tryCall(u"Export", false), plat::S_OK);
        EXPECT_EQ(progress(), vxPrintingCancelled);
    }
    {
        FullDisk full(1000);
        EXPECT_EQ(report.tryCall(u"Export", false), resultOf(codes::exportFailed));
    }
    // Evaluated while printing, so the fault comes with record 3, when two pages have been
    // formatted already.
    report(u"FormulaFields")(u"Add", u"Fault", u"WhilePrintingRecords; 1 / ({orders.id} - 3)");
    addField(u"{@Fault}");
    EXPECT_THAT(report.invoke(u"Export", CallKind::method, {false}).error, HasSubstr("Division by zero"));
    EXPECT_EQ(contentOf(output), "older");
    // The older document is the only file, so the three attempts have left no partial output
    // beside it.
    EXPECT_EQ(filesInFolder(), "out.pdf\n");

    // Object 2 of the section is the field with the fault, added after {orders.id}. Without it the
    // same report exports again.
    details()(u"DeleteObject", 2);
    report(u"Export", false);
    EXPECT_EQ(shown(), "1234");
}

TEST_F(Job, anotherThreadCancelsOnlyTheJobThatIsRunning)
{
    const Ref<IReport> direct = report.as<IReport>();
    // The temporary thread is joined at the end of its statement, so the cancel has been delivered
    // when this returns.
    auto cancel = [&] { std::jthread([&] { EXPECT_EQ(direct->CancelPrinting(), plat::S_OK); }); };
    {
        ReportEvent onPage(report, IReportEvent::AfterFormatPage, [&](std::vector<Variant>&) { cancel(); });
        report(u"PrintOutEx", false, 1, true, 1, -1, text(output));
        EXPECT_EQ(progress(), vxPrintingCancelled);
        EXPECT_EQ(filesInFolder(), "");
    }
    // No job is running now. The cancel must be without effect on the count that follows, which
    // still finds 4 pages.
    cancel();
    EXPECT_TRUE(application(u"CanClose").isTrue());
    EXPECT_EQ(countPages(), 4);
}

TEST_F(Job, aReportAndItsSubreportsCancelTheJobsOfEachOther)
{
    const Late subreport = report(u"Sections")[u"RF"](u"AddSubreportObject", u"sub", 0, 0)(u"OpenSubreport");
    {
        // The main report's job is cancelled through the subreport here. At the end of the test it
        // is the other way round.
        const ReportEvent onPage(
            report, IReportEvent::AfterFormatPage, [&](std::vector<Variant>&) { subreport(u"CancelPrinting"); });
        report(u"Export", false);
        EXPECT_EQ(progress(), vxPrintingCancelled);
    }
    subreport(u"Database")(u"Tables")(u"Add", text(data.getPath()), u"orders");
    subreport(u"Sections")[u"D"](u"AddFieldObject", u"{orders.id}", 0, 0);
    auto read = [&] { subreport(u"ReadRecords"); };
    read();
    EXPECT_EQ(subreport(u"PrintingStatus")(u"Progress").number(), vxPrintingCompleted);
    // Without the saved records the next reading has to go to the database again, which gives the
    // cancel something to interrupt.
    subreport(u"DiscardSavedData");
    // The pump cancels the main report, while the records are read for the subreport.
    cancelReading(read);
    EXPECT_EQ(subreport(u"PrintingStatus")(u"Progress").number(), vxPrintingCancelled);
}

// While the subreport's job runs, the main report refuses to export, to drop its records and to
// delete the object that holds the subreport. The same call succeeds as soon as the job has ended.
TEST_F(Job, aHandlerOfASubreportsJobCanNotChangeTheReport)
{
    const Late footer = report(u"Sections")[u"RF"];
    const Late object = footer(u"AddSubreportObject", u"sub", 0, 0);
    const Late subreport = object(u"OpenSubreport");
    subreport(u"Database")(u"Tables")(u"Add", text(data.getPath()), u"orders");
    subreport(u"Sections")[u"D"](u"AddFieldObject", u"{orders.id}", 0, 0);
    int pages = 0;
    const ReportEvent onPage(subreport, IReportEvent::AfterFormatPage, [&](std::vector<Variant>&) {
        ++pages;
        EXPECT_EQ(report.tryCall(u"Export", false), plat::E_ACCESSDENIED);
        EXPECT_EQ(report.tryCall(u"DiscardSavedData"), plat::E_ACCESSDENIED);
        EXPECT_EQ(footer.tryCall(u"DeleteObject", object), plat::E_ACCESSDENIED);
    });
    subreport(u"PrintOutEx", false, 1, true, 1, -1, text(output));
    // Without this the test would also pass if the handler was never called.
    EXPECT_GT(pages, 0);
    EXPECT_EQ(report.tryCall(u"DiscardSavedData"), plat::S_OK);
}

TEST_F(Job, aCancelReachesAFormulaThatWouldRunForHours)
{
    // The loop option raises the limit that would end the loop with an error. Each round works on
    // 60000 characters, so the cancel has to get through to a formula that is still being
    // evaluated.
    report(u"FormulaFields")(u"Add", u"Busy",
        u"option loop 2000000000; stringVar s := ReplicateString('a', 60000); numberVar n; while true do n := n + "
        u"Length(Replace(s, 'a', 'b')); n");
    addField(u"{@Busy}");
    const Ref<IReport> direct = report.as<IReport>();
    std::atomic<bool> isDone = false;
    std::jthread canceller([&] {
        // Repeats the cancel because one that arrives before the job has started is lost.
        while (!isDone) {
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
            EXPECT_EQ(direct->CancelPrinting(), plat::S_OK);
        }
    });
    EXPECT_EQ(report.invoke(u"Export", CallKind::method, {false}).error, "");
    EXPECT_EQ(progress(), vxPrintingCancelled);
    // Has to be set before the thread's destructor joins it, or the test would wait forever.
    isDone = true;
}

TEST_F(Job, aCancelAlsoEndsCallsThatReadWithoutAJob)
{
    // BeforeReadingRecords makes the formula independent of the records, so it can be evaluated
    // where no job reads them.
    constexpr std::u16string_view endless =
        u"option loop 2000000000; BeforeReadingRecords; stringVar s := ReplicateString('a', 60000); numberVar n; "
        u"while true do n := n + Length(Replace(s, 'a', 'b')); n";
    // Begins as a harmless view with the column n. The first case replaces it by an endless one
    // with the same name and column, so the subreport needs no change.
    data.run("create view busy as select 1 as n");
    const Late subreport = details()(u"AddSubreportObject", u"sub", 0, 0)(u"OpenSubreport");
    subreport(u"Database")(u"Tables")(u"Add", text(data.getPath()), u"busy");
    subreport(u"Sections")[u"D"](u"AddFieldObject", u"{busy.n}", 0, 0);
    const Late formula = report(u"FormulaFields")(u"Add", u"Busy", u"1");
    addField(u"{@Busy}");
    // A save that was cancelled has to report an error, unlike a cancelled export.
    auto save = [&] { EXPECT_NE(report.invoke(u"SaveAs", CallKind::method, {text(folder / "a.rpt"), 0}).error, ""); };
    const struct {
        const char* what;
        std::function<void()> prepare;
        std::function<void()> ask;
    } ways[] = {
        {"a subreport's query while saving",
            [&] {
                // The recursion has no end, and max() can't answer before it has seen all rows, so
                // the query is stuck until it is cancelled.
                data.run("drop view busy; create view busy as with recursive c(i) as (select 1 union all select i + 1"
                         " from c) select max(i) as n from c");
            },
            save},
        {"a formula while saving", [&] { formula.put(u"Text", endless); }, save},
        {"a formula for the query",
            [&] {
                formula.put(u"Text", endless);
                // The selection depends on the formula, so its value is needed to write the text
                // of the query.
                report.put(u"RecordSelectionFormula", u"{orders.id} > {@Busy}");
            },
            [&] { report.tryCall(u"SQLQueryString"); }},
    };
    const Ref<IReport> direct = report.as<IReport>();
    for (const auto& [what, prepare, ask] : ways) {
        SCOPED_TRACE(what);
        // Done while the formula and the view are still harmless, so the endless part is met by
        // the call under test.
        report(u"ReadRecords");
        prepare();
        {
            // At the end of the block the thread is told to stop and joined. Otherwise its cancels
            // could hit the steps that restore the view and the next case.
            const std::jthread canceller([&](const std::stop_token& stop) {
                while (!stop.stop_requested()) {
                    std::this_thread::sleep_for(std::chrono::milliseconds(50));
                    EXPECT_EQ(direct->CancelPrinting(), plat::S_OK);
                }
            });
            ask();
        }
        formula.put(u"Text", u"1");
        data.run("drop view busy; create view busy as select 1 as n");
    }
    // The selection of the last case is still set. With the formula back at 1 it leaves records 2
    // to 4, and the export completes.
    report(u"Export", false);
    EXPECT_EQ(progress(), vxPrintingCompleted);
}

TEST_F(Job, aCancelWithoutAJobDoesNotEndTheNextCall)
{
    const ScratchSettings settings("[DatabaseOptions]\nVerifyStoredProceduresOnFirstRefresh=Yes\n");
    // Both compare the columns with those of the report.
    const std::function<void()> calls[] = {
        [&] { report(u"SQLQueryString"); },
        [&] {
            options = report(u"ExportOptions");
            options.put(u"FormatType", std::int32_t {vxEFTPortableDocFormat});
            options.put(u"DestinationType", std::int32_t {vxEDTDiskFile});
            options.put(u"DiskFileName", text(output));
            options(u"PromptForExportOptions");
        },
    };
    for (const auto& call : calls) {
        // The report gets to know the column with 20 characters, and then the table is replaced by
        // one with 60. The call after the cancel is the one that has to notice the difference.
        data.run("drop table customers; create table customers (name varchar(20));"
                 "insert into customers values ('Short')");
        report = application(u"NewReport");
        report(u"Database")(u"AddADOCommand", data.getConnectionText().view(), u"select name from customers");
        addField(u"{ado.name}");
        data.run("drop table customers; create table customers (name varchar(60));"
                 "insert into customers values ('A name that takes more than twenty characters')");
        report(u"CancelPrinting");
        call();
        // The first 20 characters are "A name that takes mo", so this word appears only if the
        // call has taken over the new width.
        EXPECT_THAT(print(), HasSubstr("characters"));
    }
}

// A reading that is cancelled gives no pages at all instead of a shorter report, and the next view
// reads again and finds all 4.
TEST_F(Job, aViewDoesNotShowAPartOfTheRecordsAfterACancel)
{
    cancelReading([&] { EXPECT_EQ(pagesOfView()(u"Count").number(), 0); });
    EXPECT_EQ(pagesOfView()(u"Count").number(), 4);
}

TEST_F(Job, aHostThatCancelsBeyondALimitGetsThePagesUpToIt)
{
    // Cancels when page 3 is about to be formatted, so pages 1 and 2 are complete. The handler
    // stays for countPages(), which therefore ends at 2 as well.
    const ReportEvent cancel(report, IReportEvent::BeforeFormatPage, [&](std::vector<Variant>& arguments) {
        if (Late(arguments[0]).number() >= 3)
            report(u"CancelPrinting");
    });
    EXPECT_EQ(pagesOfView()(u"Count").number(), 2);
    EXPECT_EQ(progress(), vxPrintingCancelled);
    EXPECT_EQ(countPages(), 2);
}

TEST_F(Job, aPageThatTheHostHasStoppedWithoutDataAsksTheDatabaseAgain)
{
    // The page is taken while there are still records; deleting them and dropping the saved ones
    // forces its rendering to read anew.
    const Late page = pagesOfView()[1];
    data.run("delete from orders");
    report(u"DiscardSavedData");
    int events = 0;
    // The handler answers through its first argument, a boolean passed by reference, and so stops
    // the page.
    const ReportEvent noData(report, IReportEvent::NoData, [&](std::vector<Variant>& arguments) {
        ++events;
        *arguments[0].getIf<plat::VariantBool>() = true;
    });
    page(u"RenderEPF", +vxUISafeArrayType);
    EXPECT_EQ(std::exchange(events, 0), 1);
    // The empty result must not be kept: with a new row the page reads again and raises no NoData
    // event.
    data.run("insert into orders values (5, 1, 10)");
    page(u"RenderEPF", +vxUISafeArrayType);
    EXPECT_EQ(events, 0);
}

TEST_F(Job, showsItsProgressAlsoWhilePagesAreCounted)
{
    // The total is known only after the last page, so the pages are formatted more than once and
    // the event comes more than four times.
    details()(u"AddSpecialVarFieldObject", vxSVTTotalPageCount, 3000, 0);
    std::vector<std::int32_t> printed;
    const ReportEvent onPage(report, IReportEvent::BeforeFormatPage, [&](std::vector<Variant>&) {
        printed.push_back(report(u"PrintingStatus")(u"NumberOfRecordPrinted").number());
    });
    report(u"Export", false);
    printed.resize(4); // of the first time that the pages are formatted
    // The event precedes its page, so the count is that of the pages before: 0 for the first and 3
    // for the fourth.
    EXPECT_EQ(printed, (std::vector {0, 1, 2, 3}));
}

TEST_F(Job, printsRangesAndCopiesIntoOneFile)
{
    // A last page of -1 means up to the end. Two collated copies from page 3 give "3434", three
    // that are not collated repeat each page before the next, "111222".
    const struct {
        std::int16_t copies;
        bool collated;
        std::int32_t first;
        std::int32_t last;
        const char* shown;
    } cases[] = {{1, true, 1, -1, "1234"}, {2, true, 3, -1, "3434"}, {3, false, 1, 2, "111222"}};
    for (const auto& [copies, collated, first, last, expected] : cases) {
        report(u"PrintOutEx", false, copies, collated, first, last, text(output));
        EXPECT_EQ(shown(), expected);
    }
    // Cut to 16 bits, 65'537 would be page 1 and the job would run.
    EXPECT_EQ(
        report.tryCall(u"PrintOutEx", false, 1, true, 65'537, -1, text(output)), resultOf(codes::startPageBeyondEnd));
    EXPECT_TRUE(failed(report.tryCall(u"PrintOutEx", false, 1, true, 1, -1, text(folder / "missing/out.pdf"))));
    EXPECT_EQ(report.tryCall(u"PrintOutEx", false, 1, true, 4, 2, text(output)), plat::E_INVALIDARG);
    EXPECT_EQ(progress(), vxPrintingFailed);
}

// The printer can't print the lower edge of the paper, so a report that leaves its margins to it has fewer rows there.
TEST_F(Job, printingLeavesTheReportAsItWas)
{
    // Adds the ids 5 to 200 to the four that are there, so that many low rows fill several pages.
    data.run("with recursive n(i) as (select 5 union all select i + 1 from n where i < 200)"
             "insert into orders select i, 1, i from n");
    details().put(u"Height", 300);
    const auto drawExport = [&] {
        report(u"Export", false);
        // Hashes the drawn pages and not the file, so only a visible difference counts.
        return outputOf("pdftoppm -r 20 " + output + " | md5sum");
    };
    const char16_t* margins[] = {u"LeftMargin", u"RightMargin", u"TopMargin", u"BottomMargin"};
    for (const std::int32_t margin : {360, INT32_MIN}) { // of a new report, and the printer's
        for (const char16_t* side : margins) {
            if (margin == 360)
                EXPECT_EQ(report(side).number(), 360);
            else
                report.put(side, margin);
        }
        // The options fetched before belong to the report as it was, so they are set again after
        // reopening.
        reopen();
        options = report(u"ExportOptions");
        options.put(u"FormatType", std::int32_t {vxEFTPortableDocFormat});
        options.put(u"DestinationType", std::int32_t {vxEDTDiskFile});
        options.put(u"DiskFileName", text(output));
        const std::string before = drawExport();
        // The queues exist from here to the end of the round, so the second export runs with them
        // present and still has to look like the first.
        const plat::TestQueues queues;
        report(u"PrintOut", false);
        ASSERT_EQ(queues.sent.size(), 1U);
        // With the margins left to the printer this also reads 360, and no printer name has stayed
        // behind: printing must not tie the report to the queue it used.
        EXPECT_EQ(report(u"BottomMargin").number(), 360);
        EXPECT_EQ(report(u"PrinterName").string(), "");
        EXPECT_EQ(drawExport(), before);
        // The comparison of printed and exported text holds for fixed margins only.
        if (margin != 360)
            continue;
        const std::string printed = folder / "printed.pdf";
        // The temporary stream is closed at the end of the statement, so pdftotext reads a
        // complete file.
        std::ofstream(printed, std::ios::binary) << queues.sent[0].document;
        EXPECT_EQ(outputOf("pdftotext -layout " + printed + " -"), outputOf("pdftotext -layout " + output + " -"));
    }
}

TEST_F(Job, aPersonsChoicesReplaceThoseOfTheHost)
{
    struct Person : plat::UserInterface {
        // Registers itself for the life of the test and withdraws in the destructor, so no later
        // test calls an object that is gone.
        Person() { plat::setUserInterface(this); }
        ~Person() override { plat::setUserInterface(nullptr); }
        bool choosePrint(plat::WindowNumber, plat::PrintChoice& choice) override
        {
            // Replaces the range of the call, which asks for all pages. The second range ends
            // beyond the report and is cut, so pages 1 and 4 are printed.
            choice.pages = {{1, 1}, {4, 9}};
            return agrees;
        }
        bool chooseExport(plat::WindowNumber, plat::ExportChoice& choice) override
        {
            EXPECT_EQ(choice.format, 0U); // nobody has chosen one before
            EXPECT_EQ(choice.destination, choice.diskDestination);
            return agrees;
        }
        // As long as this is false both dialogs are declined, and the jobs end as cancelled
        // without writing a file.
        bool agrees = false;
    } person;

    report(u"Export");
    EXPECT_EQ(progress(), vxPrintingCancelled);
    report(u"PrintOutEx", true, 1, true, 1, -1, text(output));
    EXPECT_EQ(filesInFolder(), "");
    person.agrees = true;
    report(u"PrintOutEx", true, 1, true, 1, -1, text(output));
    EXPECT_EQ(shown(), "14");
}

TEST_F(Job, handsOutRowsUntilTheyEnd)
{
    // The count goes in as the number wanted and comes back as the number delivered. Added to the
    // start of 2 it would overflow 32 bits, and still the two remaining rows have to come back.
    std::int32_t count = INT32_MAX;
    Variant rows;
    ASSERT_EQ(report.as<IReport>()->GetNextRows(2, count, rows), plat::S_OK);
    ASSERT_EQ(count, 2);
    Variant value;
    // Elements are addressed by row and column, both from 0: the second row from start 2 is record
    // 4.
    ASSERT_EQ(rows.getArray()->getElement({1, 0}, value), plat::S_OK);
    EXPECT_EQ(Late(value).number(), 4);

    report(u"FormulaFields")(u"Add", u"Fault", u"1 / ({orders.id} - 3)");
    addField(u"{@Fault}");
    count = 4;
    EXPECT_EQ(report.as<IReport>()->GetNextRows(0, count, rows), plat::E_FAIL);
    EXPECT_THAT(plat::toUtf8(plat::takeErrorDescription().view()), testing::HasSubstr("Division by zero."));
    EXPECT_EQ(progress(), vxPrintingFailed);
}

TEST_F(Job, aCancelledRequestForRowsIsNoEndOfThem)
{
    std::int32_t count = 5;
    Variant rows;
    cancelReading([&] { EXPECT_EQ(report.as<IReport>()->GetNextRows(0, count, rows), plat::E_FAIL); });
    // Set again because the failed call may have changed it. Now 4 rows for 5 wanted mean the real
    // end, which the cancelled call must not pretend.
    count = 5;
    EXPECT_EQ(report.as<IReport>()->GetNextRows(0, count, rows), plat::S_OK);
    EXPECT_EQ(count, 4);
}

TEST_F(Job, handsOutTheRowsThatTheReportShows)
{
    // Grouping by customer moves record 4 before record 3: the first customer has 1, 2 and 4, the
    // second has 3.
    report(u"AddGroup", 0, report(u"Database")(u"Tables")[1](u"Fields")[2], +vxGCAnyValue, +vxAscendingOrder);
    const Late total = report(u"RunningTotalFields")(u"Add", u"total");
    total(u"SetSummarizedField", u"{orders.id}");
    const Late formula = report(u"FormulaFields")(u"Add", u"Shown", u"0");
    addField(u"{@Shown}");
    // Returns the ids with the values of the formula, asked for by so many rows at once.
    auto readRows = [&](std::int32_t atOnce) {
        std::string shown;
        // A block with fewer rows than wanted is the last. By one row at a time this takes a fifth
        // call that delivers none.
        for (std::int32_t start = 0, count = atOnce; count == atOnce; start += count) {
            Variant rows;
            EXPECT_EQ(report.as<IReport>()->GetNextRows(start, count, rows), plat::S_OK);
            for (std::int32_t row = 0; row < count; ++row) {
                for (const std::int32_t column : {0, 2}) { // the customer is between them
                    Variant value;
                    EXPECT_EQ(rows.getArray()->getElement({row, column}, value), plat::S_OK);
                    shown += Late(value).string() + (column == 0 ? "=" : " ");
                }
            }
        }
        return shown;
    };
    // The running total adds the ids in the order shown: 1, 3, 7, 10. If the group selection
    // removes the first customer, record 3 is counted as the first of its group and of the report,
    // so GroupNumber * 10 + RecordNumber falls from 24 to 11.
    const struct {
        const char16_t* formula;
        const char* all;
        const char* chosen; // without the first customer
    } cases[] = {
        {u"{orders.id} * 2", "1=2 2=4 4=8 3=6 ", "3=6 "},
        {u"{#total}", "1=1 2=3 4=7 3=10 ", "3=3 "},
        {u"if OnFirstRecord then 0 else Previous({orders.id})", "1=0 2=1 4=2 3=4 ", "3=0 "},
        {u"if OnLastRecord then 0 else Next({orders.id})", "1=2 2=4 4=3 3=0 ", "3=0 "},
        {u"WhilePrintingRecords; numberVar n; n := n + 1", "1=1 2=2 4=3 3=4 ", "3=1 "},
        {u"RecordNumber", "1=1 2=2 4=3 3=4 ", "3=1 "},
        {u"if OnFirstRecord then 1 else 0", "1=1 2=0 4=0 3=0 ", "3=1 "},
        {u"GroupNumber * 10 + RecordNumber", "1=11 2=12 4=13 3=24 ", "3=11 "},
    };
    for (const auto& [text, all, chosen] : cases) {
        formula.put(u"Text", text);
        // One row per call, a block that ends exactly between the customers, and everything at
        // once must give the same values, also for Previous and Next, which look across the
        // borders of a block.
        for (const std::int32_t atOnce : {1, 3, 20}) {
            report.put(u"GroupSelectionFormula", u"");
            EXPECT_EQ(readRows(atOnce), all) << atOnce;
            report.put(u"GroupSelectionFormula", u"Count({orders.id}, {orders.customer}) < 3");
            EXPECT_EQ(readRows(atOnce), chosen) << atOnce;
        }
    }
}

// The host's next call goes on where the one before has ended, unless something has changed.
TEST_F(Job, goesOnWithTheRowsThatAreStillTrue)
{
    const Late factor = report(u"ParameterFields")(u"Add", u"factor", +vxNumberField);
    factor(u"SetCurrentValue", 1.0);
    const Late formula =
        report(u"FormulaFields")(u"Add", u"Shown", u"WhilePrintingRecords; numberVar n; n := n + {?factor}");
    addField(u"{@Shown}");
    // Returns the formula's value in a single row, or 0 if there is no row at this place.
    auto readRow = [&](std::int32_t start) {
        std::int32_t count = 1;
        Variant rows;
        Variant value;
        EXPECT_EQ(report.as<IReport>()->GetNextRows(start, count, rows), plat::S_OK);
        return count == 1 && rows.getArray()->getElement({0, 1}, value) == plat::S_OK ? Late(value).number() : 0;
    };
    EXPECT_EQ(readRow(0), 1);
    EXPECT_EQ(readRow(1), 2);
    report(u"Export"); // counts with the same variable
    // The next row adds 1 to the 2 from before, so the export has counted with a variable of its
    // own.
    EXPECT_EQ(readRow(2), 3);
    factor(u"SetCurrentValue", 10.0);
    // A changed parameter makes the earlier rows untrue, so counting starts over: 4 rows of 10 are
    // 40, where going on would give 13.
    EXPECT_EQ(readRow(3), 40);
    EXPECT_EQ(readRow(4), 0);
    // Going back starts over as well, and three rows give 30.
    EXPECT_EQ(readRow(2), 30);
    formula.put(u"Text", u"WhilePrintingRecords; numberVar n; n := n + 2");
    EXPECT_EQ(readRow(3), 8);
    data.run("delete from orders where id = 1;");
    report(u"DiscardSavedData");
    // Three rows are left after the deletion, each counting 2. The next place is beyond the end.
    EXPECT_EQ(readRow(2), 6);
    EXPECT_EQ(readRow(3), 0);
}

TEST_F(Job, optionsAreCheckedAndSharedByAllObjects)
{
    // `reads` is what the option holds afterwards. A value refused as invalid leaves the old one,
    // while the format that is not implemented is reported and kept all the same.
    const struct {
        const char16_t* name;
        std::int32_t value;
        HResult result;
        std::int32_t reads;
    } cases[] = {
        {u"FormatType", 41, plat::E_INVALIDARG, vxEFTPortableDocFormat},
        {u"FormatType", vxEFTLotus123WK1, plat::E_NOTIMPL, vxEFTLotus123WK1},
        {u"FormatType", 15, plat::S_OK, 15},
        {u"DestinationType", 7, plat::E_INVALIDARG, vxEDTDiskFile},
        {u"ExcelAreaType", 6, plat::E_INVALIDARG, vxDetail},
        {u"ExchangeDestinationType", 1010, plat::E_INVALIDARG, 0},
        {u"ExcelFirstPageNumber", 70'000, plat::S_OK, 70'000},
    };
    for (const auto& [name, value, result, reads] : cases) {
        EXPECT_EQ(options.tryPut(name, value), result);
        // Read through a newly fetched object, so the value must be stored with the report and not
        // in `options`.
        EXPECT_EQ(report(u"ExportOptions")(name).number(), reads);
    }
    EXPECT_TRUE(failed(options.tryPut(u"ExcelAreaGroupNumber", 1)));
    EXPECT_EQ(options(u"FormatDllName").string(), "QPFPDF.DLL");
    EXPECT_EQ(report.tryCall(u"Export", false), resultOf(codes::invalidExportOptions));
}

} // namespace

/*
 * Cancels reports at many points of their work and checks that neither partial output nor damage
 * to later work remains. For exports, the right files come from an undisturbed run; then sweep
 * repeats the export with the cancel at different events, and the same report must export
 * correctly afterwards. For the other requests of a host, one is cancelled and then all are asked
 * of the same report, and their answers are compared with those of fresh reports. The cancel comes
 * from the event handler itself or from OtherThread, which is steered by two flags.
 */
#include "faults/Examples.h"

#include "platform/com/SafeArray.h"

#include <thread>

namespace {

// Cancels from a thread of its own. The flags are relaxed, so that the thread sanitizer sees no order between the two
// threads except what the engine provides.
class OtherThread {
public:
    // If nobody has asked, the destructor's stop request ends the wait, and CancelPrinting is
    // still called, in these tests after the work is over. The report must therefore outlive this
    // object.
    explicit OtherThread(IReport& report)
        : m_thread([this, &report](std::stop_token stop) {
            while (!m_isAsked.load(std::memory_order_relaxed) && !stop.stop_requested())
                std::this_thread::sleep_for(std::chrono::microseconds(500));
            EXPECT_EQ(report.CancelPrinting(), plat::S_OK);
            m_isDone.store(true, std::memory_order_relaxed);
        })
    {
    }

    void ask() { m_isAsked.store(true, std::memory_order_relaxed); }
    // Returns only when CancelPrinting has returned on the other thread. Called from an event
    // handler, it holds up the printing thread meanwhile, so the test would hang if CancelPrinting
    // waited for the printing to end.
    void cancel()
    {
        ask();
        while (!m_isDone.load(std::memory_order_relaxed))
            std::this_thread::yield();
    }

private:
    std::atomic<bool> m_isAsked = false;
    std::atomic<bool> m_isDone = false;
    // Declared last, so that the flags exist before the thread reads them, and the thread is
    // joined before they go.
    std::jthread m_thread;
};

enum class From { handler, otherThread };

void exportAndCancel(const OpenReport& opened, const Output& output, From from, const Fault& fault)
{
    const Ref<IReport> report = opened.report.as<IReport>();
    std::optional<OtherThread> other;
    if (from == From::otherThread)
        other.emplace(*report);
    // Declared after `other`, so the handler is gone before the thread that it uses. The cast
    // gives both branches of the conditional the type void.
    const EveryEvent events(opened, [&] {
        if (Fault::strikes(Seam::event))
            other ? other->cancel() : void(report->CancelPrinting());
    });
    // A cancelled export still returns S_OK; that it was cancelled shows only in the progress.
    fault.during([&] { EXPECT_EQ(opened.write(output), plat::S_OK); });
}

void cancelAtEachEvent(const std::string& path, const Output& output, From from, int usualPoints)
{
    SCOPED_TRACE(output.file);
    const Files right = OpenReport(path).produce(output);
    int cancelled = 0;
    // Each point gets a report of its own, so one cancel can't hide the effect of another. A
    // cancelled export must leave no file at all, and the export after it, from the same open
    // report, must equal the undisturbed one.
    sweep({Seam::event}, usualPoints, [&](const Fault& fault) {
        const OpenReport opened(path);
        exportAndCancel(opened, output, from, fault);
        // A cancel may come too late, and then the document is whole.
        const bool isCancelled = opened.getProgress() == vxPrintingCancelled;
        cancelled += isCancelled;
        EXPECT_EQ(Files::readComparably(opened.folder.getPath()), isCancelled ? Files() : right);
        EXPECT_EQ(opened.produce(output), right) << "in the next run";
    });
    EXPECT_TRUE(cancelled > 0 || output.format == vxEFTReportDefinition); // which runs nothing
}

// --- What a host may ask of a report. Each answer is a text.

struct Request {
    std::string name;
    std::function<std::string(const OpenReport&)> answer;

    // A failure becomes an answer too, with the prefix "failed: ". So a request that fails on a
    // fresh report can be compared like any other, and the test can tell a failure from a wrong
    // answer.
    std::string ask(const OpenReport& opened) const
    try {
        return answer(opened);
    } catch (const std::runtime_error& error) {
        return std::string("failed: ") + error.what();
    }
};

std::string describe(const Late& array)
{
    const auto& bytes = *array.getArray()->getIf<std::uint8_t>();
    std::string text(bytes.begin(), bytes.end());
    // In the page format, one record tells how many pages are known by now, and one when the page was written.
    for (const std::string_view record : {std::string_view("\x09\0\x50\x05\x02\0", 6), {"\x69\0\x50\x05\x02\0", 6}}) {
        // Erases the record, since its content depends on what was read or written before, not on
        // the page. The byte after the six that match is a length to which 10 are added: a 5 there
        // erases 15 bytes. The cast keeps lengths above 127 from turning negative.
        if (const std::size_t found = text.find(record); found != std::string::npos)
            text.erase(found, 10 + static_cast<unsigned char>(text[found + record.size()]));
    }
    // std::hash promises equal results only within one run of the program, which is enough, as the
    // right answers are made in the same run.
    return std::to_string(text.size()) + " bytes, hash " + std::to_string(std::hash<std::string>()(text));
}

Late viewOf(const OpenReport& opened)
{
    return opened.report(u"PageEngine")(u"CreatePageGenerator", Variant(plat::SafeArray::of<std::int32_t>(0)));
}

std::string readRows(const OpenReport& opened)
{
    // Goes in as the number of rows wanted; what it holds after the call begins the answer, so a
    // short read shows even if the texts look right.
    std::int32_t count = 1'000'000;
    Variant rows;
    if (failed(opened.report.as<IReport>()->GetNextRows(0, count, rows)))
        throw std::runtime_error("GetNextRows");
    std::string texts;
    for (const Variant& cell : *rows.getArray()->getIf<Variant>())
        texts += (cell.getArray() ? "-" : Late(cell).string()) + '|';
    return std::to_string(count) + ' ' + texts;
}

std::string writeFile(const OpenReport& opened, const Output& output)
{
    // Whatever an earlier request wrote must not be taken for the output of this one.
    opened.emptyFolder();
    if (failed(opened.write(output)))
        throw std::runtime_error("the file isn't written");
    std::string content = Files::readComparably(opened.folder.getPath()).contents[output.file];
    // Dropping this prefix makes the answer of SaveAs the same whether or not an earlier request
    // has read the records.
    const std::string_view withData = "with data "; // What was read before is saved, too.
    return content.starts_with(withData) ? content.substr(withData.size()) : content;
}

std::vector<Request> listRequests()
{
    // The requests outlive this function, so they capture these two helpers by value.
    auto page = [](const OpenReport& opened) { return viewOf(opened)(u"Pages")[1]; };
    auto group = [](std::int32_t number) { return Variant(plat::SafeArray(std::vector {number})); };
    return {
        {"ReadRecords",
            [](const OpenReport& opened) {
                opened.report(u"ReadRecords");
                return opened.report(u"PrintingStatus")(u"NumberOfRecordSelected").string();
            }},
        {"GetNextRows", readRows},
        {"NumberOfPages",
            [](const OpenReport& opened) { return opened.report(u"PrintingStatus")(u"NumberOfPages").string(); }},
        {"Export of pages", [](const OpenReport& opened) { return writeFile(opened, asPdf); }},
        {"Export of records", [](const OpenReport& opened) { return writeFile(opened, asCsv); }},
        {"SaveAs", [](const OpenReport& opened) { return writeFile(opened, asSaved); }},
        {"SQLQueryString", [](const OpenReport& opened) { return opened.report(u"SQLQueryString").string(); }},
        {"Count", [](const OpenReport& opened) { return viewOf(opened)(u"Pages")(u"Count").string(); }},
        {"Item", [](const OpenReport& opened) { return viewOf(opened)(u"Pages")[2](u"PageNumber").string(); }},
        {"RenderEPF",
            [=](const OpenReport& opened) { return describe(page(opened)(u"RenderEPF", +vxUISafeArrayType)); }},
        {"RenderHTML",
            [=](const OpenReport& opened) {
                return describe(page(opened)(u"RenderHTML", false, +vxPlainPageStyle, 1, u"", +vxUISafeArrayType));
            }},
        {"RenderEPF of a group",
            [=](const OpenReport& opened) {
                const Late view = opened.report(u"PageEngine")(u"CreatePageGenerator", group(0));
                return describe(view(u"Pages")[1](u"RenderEPF", +vxUISafeArrayType));
            }},
        {"Export of a view",
            [](const OpenReport& opened) {
                (void)opened.prepare(asCsv);
                return describe(viewOf(opened)(u"Export", +vxUISafeArrayType));
            }},
        {"IsLastPage", [=](const OpenReport& opened) { return page(opened)(u"IsLastPage").string(); }},
        {"SearchForText",
            [](const OpenReport& opened) {
                Variant found = std::int32_t {1};
                viewOf(opened)(u"SearchForText", u"a", +vxForward, Variant::reference(found));
                return Late(found).string();
            }},
        {"GetPageNumberForGroup",
            [=](const OpenReport& opened) { return viewOf(opened)(u"GetPageNumberForGroup", group(1)).string(); }},
        {"RenderTotallerETF",
            [](const OpenReport& opened) {
                return describe(opened.report(u"PageEngine")(u"RenderTotallerETF",
                    Variant(plat::SafeArray::of<std::int32_t>(0)), 1, 1, Variant(), +vxUISafeArrayType));
            }},
    };
}

// Cancels one request again and again from some point on, or once while the database is read.
std::string askAndCancel(const Request& request, const OpenReport& opened, const Fault& fault)
{
    const Ref<IReport> report = opened.report.as<IReport>();
    std::string answer;
    if (fault.seam == Seam::event) {
        const EveryEvent events(opened, [&] {
            if (Fault::strikes(Seam::event))
                (void)report->CancelPrinting();
        });
        fault.during([&] { answer = request.ask(opened); });
        return answer;
    }
    OtherThread other(*report);
    // Returning true lets the read itself succeed; the cancel is the only disturbance.
    const EveryRead reads([&] {
        if (Fault::strikes(Seam::databaseRead)) { // The call of the other thread may wait for the end of the query.
            // cancel() would spin here until CancelPrinting returns. If that call waits for the
            // query, which can't end before this read does, neither thread would go on. So this
            // only asks.
            other.ask();
            // The other thread looks at its flag every 500 microseconds, so 2 milliseconds give it
            // time for about four looks before the read goes on.
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
        return true;
    });
    fault.during([&] { answer = request.ask(opened); });
    return answer;
}

class Cancel : public ExampleTest { };
class CancelledExport : public ExportTest { };

} // namespace

TEST_P(Cancel, pagesFromAHandler) { cancelAtEachEvent(path, asPdf, From::handler, 8); }
TEST_P(Cancel, pagesFromAnotherThread) { cancelAtEachEvent(path, asPdf, From::otherThread, 3); }
TEST_P(Cancel, recordsFromAHandler) { cancelAtEachEvent(path, asCsv, From::handler, 4); }

// What was read and made until then counts for no other request, and never for a whole answer to this one.
TEST_P(Cancel, ofAnyRequestLeavesTheOthersAsTheyAre)
{
    const std::vector<Request> requests = listRequests();
    std::vector<std::string> right;
    for (const Request& request : requests)
        right.push_back(request.ask(OpenReport(path)));
    std::size_t first = 0; // of the others; it changes, since each that succeeds may put right what was wrong
    for (const Fault& fault : {Fault {Seam::event, Fault::Kind::lasting}, Fault {Seam::databaseRead}}) {
        for (std::size_t cancelled = 0; cancelled < requests.size(); ++cancelled) {
            SCOPED_TRACE(requests[cancelled].name);
            sweep(fault, 1, [&](const Fault& now) {
                const OpenReport opened(path);
                const std::string answer = askAndCancel(requests[cancelled], opened, now);
                // After a cancel or a failure the answer may be anything. If neither is reported,
                // it must be whole, or a cut answer would pass for a good one.
                if (opened.getProgress() != vxPrintingCancelled && !answer.starts_with("failed")) {
                    EXPECT_EQ(answer, right[cancelled]);
                }
                // Turns the order in which the requests follow the cancelled one. With 17 requests
                // the first is number 5, 10, 15, 3 and so on; as 5 and 17 share no factor, 17
                // attempts begin with each request once. A number of requests divisible by 5 would
                // leave some never first.
                first += 5;
                for (std::size_t i = 0; i < requests.size(); ++i) {
                    const std::size_t next = (first + i) % requests.size();
                    EXPECT_EQ(requests[next].ask(opened), right[next]) << requests[next].name;
                }
            });
        }
    }
}

FOR_EACH_EXAMPLE(Cancel);

TEST_P(CancelledExport, leavesNothing)
{
    if (output.file != asPdf.file && output.file != asCsv.file) // They are tried above.
        cancelAtEachEvent(path, output, From::handler, 2);
}
FOR_EACH_EXPORT(CancelledExport);

#include "faults/Examples.h"

#include <thread>

namespace {

// Cancels from a thread of its own. The flags are relaxed, so that the thread sanitizer sees no order between the two
// threads except what the engine provides.
class OtherThread {
public:
    explicit OtherThread(IReport& report)
        : m_thread([this, &report](std::stop_token stop) {
            while (!m_isAsked.load(std::memory_order_relaxed) && !stop.stop_requested())
                std::this_thread::sleep_for(std::chrono::microseconds(500));
            EXPECT_EQ(report.CancelPrinting(), plat::S_OK);
            m_isDone.store(true, std::memory_order_relaxed);
        })
    {
    }

    void cancel()
    {
        m_isAsked.store(true, std::memory_order_relaxed);
        while (!m_isDone.load(std::memory_order_relaxed))
            std::this_thread::yield();
    }

private:
    std::atomic<bool> m_isAsked = false;
    std::atomic<bool> m_isDone = false;
    std::jthread m_thread;
};

enum class From { handler, otherThread };

void exportAndCancel(const OpenReport& opened, const Output& output, From from, const Fault& fault)
{
    const Ref<IReport> report = opened.report.as<IReport>();
    std::optional<OtherThread> other;
    if (from == From::otherThread)
        other.emplace(*report);
    const EveryEvent events(opened, [&] {
        if (Fault::strikes(Seam::event))
            other ? other->cancel() : void(report->CancelPrinting());
    });
    fault.during([&] { EXPECT_EQ(opened.write(output), plat::S_OK); });
}

void cancelAtEachEvent(const std::string& path, const Output& output, From from, int usualPoints)
{
    SCOPED_TRACE(output.file);
    const Files right = OpenReport(path).produce(output);
    int cancelled = 0;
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

class Cancel : public ExampleTest { };
class CancelledExport : public ExportTest { };

} // namespace

TEST_P(Cancel, pagesFromAHandler) { cancelAtEachEvent(path, asPdf, From::handler, 8); }
TEST_P(Cancel, pagesFromAnotherThread) { cancelAtEachEvent(path, asPdf, From::otherThread, 3); }
TEST_P(Cancel, recordsFromAHandler) { cancelAtEachEvent(path, asCsv, From::handler, 4); }

FOR_EACH_EXAMPLE(Cancel);

TEST_P(CancelledExport, leavesNothing)
{
    if (output.file != asPdf.file && output.file != asCsv.file) // They are tried above.
        cancelAtEachEvent(path, output, From::handler, 2);
}
FOR_EACH_EXPORT(CancelledExport);

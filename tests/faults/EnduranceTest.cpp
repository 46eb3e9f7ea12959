/*
 * Writes the example reports many times, on several threads and under cancellation, and checks
 * that nothing piles up and that no document changes. The endurance tests pass a callback to
 * expectNoGrowth(), which plays the rounds that planRound() lays out and compares a Holdings taken
 * before them with one taken after. The thread tests compare whole Files values, so a difference
 * in one byte of a document counts.
 */
#include "faults/Examples.h"

#include <deque>
#include <malloc.h>
#include <thread>

// The sanitizers replace the allocator, so mallinfo2 doesn't work under them. This function exists only there.
extern "C" [[gnu::weak, gnu::visibility("default")]] std::size_t __sanitizer_get_current_allocated_bytes();

namespace {

// The memory, files and threads that the process has when this is constructed.
struct Holdings {
    // Reading /proc/self/fd opens a descriptor that is itself listed. Both snapshots include it,
    // so it cancels out in the comparison.
    static std::int64_t countEntries(const char* folder)
    {
        return std::distance(std::filesystem::directory_iterator(folder), {});
    }
    static std::size_t countBytes()
    {
        // Tests the address of the weak function, which is null unless a sanitizer's runtime
        // defines it.
        if (__sanitizer_get_current_allocated_bytes)
            return __sanitizer_get_current_allocated_bytes();
        // uordblks leaves out the blocks that malloc maps one by one, which are the large ones, so
        // hblkhd adds them.
        return mallinfo2().uordblks + mallinfo2().hblkhd;
    }

    // Signed, so that a process that shrinks gives a negative difference and not a huge one.
    std::int64_t bytes = static_cast<std::int64_t>(countBytes());
    std::int64_t openFiles = countEntries("/proc/self/fd");
    std::int64_t threads = countEntries("/proc/self/task");
    std::int64_t temporaryFiles = countEntries(testing::TempDir().c_str());
};

struct PlannedRun {
    std::size_t example;
    Output output;
};

// A round has each format once, and the examples take turns. A long test adds many runs of the two quickest formats.
std::vector<PlannedRun> planRound(std::size_t runCount)
{
    // Below 200 runs a round is the 19 formats of getExports(). From 200 on it is filled up to 200
    // runs.
    constexpr std::size_t longRound = 200;
    std::vector<PlannedRun> round;
    auto add = [&](const Output& output) { round.push_back({round.size() % std::size(exampleNames), output}); };
    std::ranges::for_each(getExports(), add);
    // Five examples against two alternating formats: place 20 is the first example as PDF and
    // place 25 the same example as CSV, so each example gets both.
    while (runCount >= longRound && round.size() < longRound)
        add(round.size() % 2 == 0 ? asPdf : asCsv);
    return round;
}

// The variable FAULT_RUNS is the number of runs that are measured.
void expectNoGrowth(const std::function<HResult(std::size_t example, const Output&)>& run)
{
    const char* given = std::getenv("FAULT_RUNS");
    // Without the variable, one round is measured. Text that is no number makes std::stoul throw,
    // which fails the test.
    const std::size_t runCount = given ? std::stoul(given) : getExports().size();
    const std::vector<PlannedRun> round = planRound(runCount);
    auto runRound = [&] {
        // A run must give S_OK exactly where canShow() allows the pair, so a refused pair that
        // succeeds is a failure too.
        for (const auto& [example, output] : round)
            EXPECT_EQ(run(example, output) == plat::S_OK, output.canShow(exampleNames[example]));
    };
    runRound(); // fills the caches
    const Holdings before;
    std::size_t done = 0;
    // Only whole rounds are played, so more runs may be done than asked for: 250 gives two rounds
    // of 200. Whole rounds keep the mix of formats the same as in the round before the first
    // snapshot.
    for (; done < runCount; done += round.size())
        runRound();
    const Holdings after;

    // 131072 bytes. Only the memory has this leeway, and only growth counts against it; the other
    // three numbers must match exactly.
    constexpr std::int64_t allocatorsSlack = 128 << 10;
    std::printf("             %zu runs changed the memory by %+lld bytes\n", done,
        static_cast<long long>(after.bytes - before.bytes));
    EXPECT_LT(after.bytes - before.bytes, allocatorsSlack);
    EXPECT_EQ(after.openFiles, before.openFiles);
    EXPECT_EQ(after.threads, before.threads);
    EXPECT_EQ(after.temporaryFiles, before.temporaryFiles);
}

} // namespace

TEST(ManyRuns, ofNewlyOpenedReportsLeaveNothingBehind)
{
    const Late application {createObject<plat::IDispatch>(classes::Application)}; // keeps the engine's caches
    // The temporary report, with its Application and folder, is gone when the callback returns, so
    // each run covers opening and closing as well.
    expectNoGrowth([](std::size_t example, const Output& output) {
        return OpenReport(getExample(exampleNames[example])).write(output);
    });
}

TEST(ManyRuns, ofTheSameReportsLeaveNothingBehind)
{
    // A deque adds elements at its end without moving those it has. The reports outlive both
    // snapshots, so just what further runs add is measured.
    std::deque<OpenReport> reports;
    for (const std::string& name : exampleNames)
        reports.emplace_back(getExample(name));
    expectNoGrowth([&](std::size_t example, const Output& output) {
        reports[example].report(u"DiscardSavedData");
        return reports[example].write(output);
    });
}

// Run alone, this test also has the threads load the engine, its fonts and its plug-ins at the same time.
TEST(SeveralThreads, getTheSameDocumentsAsOneAlone)
{
    // Appends the results in a fixed order, which lets two result lists be compared as a whole.
    // The chosen exports each open the report anew, while the last two results come from one open
    // report.
    auto produceAll = [](const std::string& name, std::vector<Files>& results) {
        const std::string path = getExample(name);
        for (const Output& output : chooseExports(name))
            results.push_back(OpenReport(path).produce(output));
        const OpenReport opened(path);
        opened.report.put(u"EnableAsyncQuery", true);
        results.push_back(opened.produce());
        results.push_back(opened.produce(asSaved));
    };
    const std::size_t count = std::size(exampleNames);
    // A thorough run has ten threads, two for each example. The vector gets its full size first,
    // because the threads hold references to its elements.
    std::vector<std::vector<Files>> results(isThorough() ? 2 * count : count);
    {
        // The threads are joined where this block ends, so the results are complete before they
        // are compared.
        std::vector<std::jthread> threads;
        for (std::size_t i = 0; i < results.size(); ++i)
            threads.emplace_back(produceAll, exampleNames[i % count], std::ref(results[i]));
    }
    for (std::size_t example = 0; example < count; ++example) {
        std::vector<Files> alone;
        produceAll(exampleNames[example], alone);
        // With ten results, example 2 is compared with results 2 and 7.
        for (std::size_t i = example; i < results.size(); i += count)
            EXPECT_EQ(results[i], alone) << exampleNames[example];
    }
}

// Whichever comes first, the end of the run or the cancelling, the write gives S_OK. A cancelled
// run must leave no file at all, any other the right ones, and the report must still give the
// right document afterwards.
TEST(SeveralThreads, mayCancelAtAnyMoment)
{
    for (const std::string& name : exampleNames) {
        SCOPED_TRACE(name);
        const OpenReport opened(getExample(name));
        const Files right = opened.produce();
        for (int run = 0; run < (isThorough() ? 40 : 4); ++run) {
            opened.emptyFolder();
            opened.report(u"DiscardSavedData");
            opened.report.put(u"EnableAsyncQuery", run % 2 == 1);
            {
                // At the end of the block the destructor asks the thread to stop and joins it, so
                // no cancelling reaches the checks below.
                const std::jthread canceller([run, report = opened.report.as<IReport>()](std::stop_token stop) {
                    // The pause comes before each call and grows with the square of the run: 100
                    // microseconds in run 0, 1000 in run 3 and about 152 milliseconds in run 39.
                    // So the cancelling falls on different stages of the work.
                    for (; !stop.stop_requested(); (void)report->CancelPrinting())
                        std::this_thread::sleep_for(std::chrono::microseconds(100 * (run * run + 1)));
                });
                EXPECT_EQ(opened.write(asPdf), plat::S_OK);
            }
            const bool isCancelled = opened.getProgress() == vxPrintingCancelled;
            EXPECT_EQ(Files::readComparably(opened.folder.getPath()), isCancelled ? Files() : right);
            EXPECT_EQ(opened.produce(), right);
        }
    }
}

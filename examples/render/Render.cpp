// Opens a report file, runs it, and exports it in the format that the output's extension names.

#include "Inputs.h"

#include <chrono>
#include <csignal>
#include <cstdio>
#include <thread>
#include <unistd.h>

namespace {

// Both places that throw this text append Inputs::usage straight to it, so it has to end with a
// line break.
constexpr const char* usage = R"(usage: render REPORT OUTPUT [OPTION]...
  --selection FORMULA   selects the records in place of the report's own formula
  --refresh             reads the database again, even if the report was saved with its data
)";

// Without --selection the optional stays empty and the report keeps its own formula. An empty text
// given with --selection still counts as a value and is passed on.
struct Request {
    std::string report;
    std::string output;
    Inputs inputs;
    std::optional<std::string> selection;
    bool refresh = false;
};

// Options and file names may come in any order: "a.rpt --refresh b.pdf" gives the report a.rpt and
// the output b.pdf, because words that no option claims are gathered in the order they appear.
Request parseArguments(std::vector<std::string> words)
{
    Request request;
    std::vector<std::string> files;
    for (auto word = words.begin(); word != words.end(); ++word) {
        // Guards the reads of the following word, which would run past the end at the last one. A
        // trailing "--selection" therefore falls through to the branch that throws the usage.
        const bool hasValue = word + 1 != words.end();
        if (*word == "--refresh") {
            request.refresh = true;
        } else if (*word == "--selection" && hasValue) {
            request.selection = *++word;
        } else if (hasValue && request.inputs.take(*word, word[1])) {
            // Skips the value that take has accepted; the loop's own step then moves past it to
            // the next word.
            ++word;
        } else if (word->starts_with("--")) {
            throw std::runtime_error(std::string(usage) + Inputs::usage);
        } else {
            files.push_back(*word);
        }
    }
    if (files.size() != 2)
        throw std::runtime_error(std::string(usage) + Inputs::usage);
    request.report = files[0];
    request.output = files[1];
    return request;
}

// Reading first tells a fault of the data from a fault of the output.
void readRecords(const Engine& engine, IReport& report, const Request& request)
{
    const plat::HResult result = report.ReadRecords();
    if (!failed(result)) {
        // Success alone does not show that all records were read, since a cancelled job can end
        // that way too. Throwing here keeps render from going on to the export.
        if (engine.get(*engine.get(report, &IReport::get_PrintingStatus), &IPrintingStatus::get_Progress)
            != vxPrintingCompleted)
            throw std::runtime_error("cancelled; " + request.output + " was not written");
        return;
    }
    // The check turns the failed result into an exception, which is caught only to append where
    // each table is read from.
    try {
        engine.check(result, "run " + request.report + (request.inputs.user ? " as " + *request.inputs.user : ""));
    } catch (const std::runtime_error& error) {
        std::string sources;
        for (const Ref<IDatabaseTable>& table : getTables(engine, report)) {
            sources += "\n  table " + plat::toUtf8(engine.get(*table, &IDatabaseTable::get_Name)) + " is read from "
                + plat::toUtf8(engine.get(*table, &IDatabaseTable::get_ConnectBufferString));
        }
        throw std::runtime_error(error.what() + sources);
    }
}

// --- Watching the run

// Receives the report's events, and shows the page number on a terminal.
class ProgressDisplay final : public plat::Implements<plat::Object, plat::IDispatch> {
public:
    // Returns to the start of the line and clears it, so that later messages do not follow a
    // leftover page number.
    ~ProgressDisplay() override { std::fputs("\r\033[K", stderr); }

private:
    plat::HResult getIDsOfNames(std::span<const std::u16string_view>, std::int32_t*) override
    {
        return plat::E_NOTIMPL;
    }

    plat::HResult invoke(std::int32_t event, plat::CallKind, const plat::DispatchArguments& arguments, plat::Variant*,
        plat::ExceptionInfo*, std::uint32_t*) override
    {
        auto now = std::chrono::steady_clock::now();
        // Limits the display to one update in 100 ms: after a page shown at 0 ms, those finished
        // at 40 and 90 ms are skipped and one at 130 ms is shown.
        if (event == IReportEvent::AfterFormatPage && now - m_lastShown > std::chrono::milliseconds(100)) {
            m_lastShown = now;
            std::fprintf(stderr, "\r\033[KPage %d", *arguments.values[0].getIf<std::int32_t>());
        }
        return plat::S_OK;
    }

    std::chrono::steady_clock::time_point m_lastShown;
};

void showProgress(const Engine& engine, IReport& report)
{
    Ref<plat::IConnectionPoint> events;
    engine.check(plat::query<plat::IConnectionPointContainer>(&report)->findConnectionPoint(IReportEvent::iid, events));
    std::uint32_t connection = 0;
    // The temporary reference ends with this statement, so afterwards the display lives only
    // through references taken during advise.
    engine.check(events->advise(plat::makeObject<ProgressDisplay>()->getIdentity().get(), connection));
    // Has no line break, so that the first page number overwrites it.
    std::fputs("Reading records", stderr);
}

// Cancels the report's job on Ctrl-C. CancelPrinting is the one member that any thread may call.
class InterruptWatch {
public:
    // Call this before any thread is started, so that all of them leave the signals to the watch.
    static sigset_t blockSignals()
    {
        sigset_t signals;
        sigemptyset(&signals);
        sigaddset(&signals, SIGINT);
        sigaddset(&signals, SIGTERM);
        // New threads inherit this mask. A blocked signal stays pending instead of ending the
        // process, so one that arrives while the report is being opened is still found by the
        // watch's first wait.
        pthread_sigmask(SIG_BLOCK, &signals, nullptr);
        return signals;
    }

    // The thread keeps a reference to the report, so the report must outlive the watch.
    InterruptWatch(const sigset_t& signals, IReport& report)
        : m_thread([signals, &report](std::stop_token stop) {
            // A cancel reaches only a job that is running, so it is repeated until the program ends.
            constexpr timespec interval {.tv_sec = 0, .tv_nsec = 10'000'000};
            for (bool isInterrupted = false; !stop.stop_requested();) {
                // Waits at most 10 ms, so a stop request is noticed soon even without a signal. A
                // timeout gives -1, and the |= keeps an earlier interrupt from being forgotten.
                isInterrupted |= sigtimedwait(&signals, nullptr, &interval) > 0;
                if (isInterrupted)
                    (void)report.CancelPrinting();
            }
        })
    {
    }

private:
    // Its destructor requests the stop and joins the thread.
    std::jthread m_thread;
};

// The order of the locals matters. Signals are blocked before the engine exists, and the watch is
// declared last so that it is destroyed first, while the report that its thread uses is still
// alive.
void render(const Request& request)
{
    const sigset_t signals = InterruptWatch::blockSignals();
    const Engine engine;
    const Ref<IReport> report = engine.openReport(request.report);
    if (request.refresh)
        engine.check(report->DiscardSavedData());
    else if (engine.get(*report, &IReport::get_HasSavedData))
        std::fputs("The records may be those that the report was saved with; --refresh reads the database.\n", stderr);
    request.inputs.giveTo(engine, report);
    if (request.selection)
        engine.check(
            report->put_RecordSelectionFormula(plat::fromUtf8(*request.selection)), "select " + *request.selection);

    // Keeps the control sequences out of a redirected error stream.
    if (isatty(STDERR_FILENO))
        showProgress(engine, *report);
    const InterruptWatch watch(signals, *report);
    readRecords(engine, *report, request);
    engine.exportReport(*report, request.output);
}

} // namespace

int main(int argumentCount, char** arguments)
{
    // Parsing happens inside the lambda so that its exceptions reach runProgram as well. The range
    // starts at 1 to leave out the program's name.
    return runProgram("render", [&] { render(parseArguments({arguments + 1, arguments + argumentCount})); });
}

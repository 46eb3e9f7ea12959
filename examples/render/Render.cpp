// Opens a report file, runs it, and exports it in the format that the output's extension names.

#include "Engine.h"

#include <algorithm>
#include <charconv>
#include <chrono>
#include <cmath>
#include <csignal>
#include <cstdio>
#include <optional>
#include <set>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

constexpr const char* usage = R"(usage: render REPORT OUTPUT [OPTION]...
  --param NAME=VALUE    gives a parameter a value; repeat it for several values. Write 19.75 and 2026-12-31
  --selection FORMULA   selects the records in place of the report's own formula
  --user NAME           logs on as this user, with the password in the variable MOBELUX_PASSWORD
  --refresh             reads the database again, even if the report was saved with its data)";

struct Request {
    std::string report;
    std::string output;
    std::vector<std::pair<std::string, std::string>> parameters;
    std::optional<std::string> selection;
    std::optional<std::string> user;
    bool refresh = false;
};

Request parseArguments(std::vector<std::string> words)
{
    Request request;
    std::vector<std::string> files;
    for (auto word = words.begin(); word != words.end(); ++word) {
        const bool hasValue = word + 1 != words.end();
        if (*word == "--refresh") {
            request.refresh = true;
        } else if (*word == "--selection" && hasValue) {
            request.selection = *++word;
        } else if (*word == "--user" && hasValue) {
            request.user = *++word;
        } else if (*word == "--param" && hasValue && word[1].find('=') != std::string::npos) {
            const std::size_t sign = (++word)->find('=');
            request.parameters.emplace_back(word->substr(0, sign), word->substr(sign + 1));
        } else if (word->starts_with("--")) {
            throw std::runtime_error(usage);
        } else {
            files.push_back(*word);
        }
    }
    if (files.size() != 2)
        throw std::runtime_error(usage);
    request.report = files[0];
    request.output = files[1];
    return request;
}

// --- Giving the report what it needs

// Calls the function with each item of one of the engine's collections.
template <typename Item, typename Collection, typename Function>
void forEach(const Engine& engine, Collection& collection, Function function)
{
    for (std::int32_t position = 1; position <= engine.get(collection, &Collection::get_Count); ++position) {
        Ref<Item> item;
        engine.check(collection.get_Item(position, item));
        function(*item);
    }
}

template <typename Function>
void forEachTable(const Engine& engine, IReport& report, Function function)
{
    auto tables = engine.get(*engine.get(report, &IReport::get_Database), &IDatabase::get_Tables);
    forEach<IDatabaseTable>(engine, *tables, function);
}

// The report itself and its subreports, which have tables of their own.
std::vector<Ref<IReport>> withSubreports(const Engine& engine, const Ref<IReport>& report)
{
    std::vector<Ref<IReport>> reports {report};
    forEach<ISection>(engine, *engine.get(*report, &IReport::get_Sections), [&](ISection& section) {
        forEach<plat::IDispatch>(
            engine, *engine.get(section, &ISection::get_ReportObjects), [&](plat::IDispatch& object) {
                if (auto subreport = plat::query<ISubreportObject>(&object))
                    reports.push_back(engine.get(*subreport, &ISubreportObject::OpenSubreport));
            });
    });
    return reports;
}

// The report says which server gets the password, so each one is shown first.
void logOn(const Engine& engine, const Ref<IReport>& report, const std::string& user)
{
    const char* password = std::getenv("MOBELUX_PASSWORD");
    std::set<std::string> shown;
    for (const Ref<IReport>& part : withSubreports(engine, report)) {
        forEachTable(engine, *part, [&](IDatabaseTable& table) {
            const std::string server = plat::toUtf8(engine.get(table, &IDatabaseTable::get_ConnectBufferString).view());
            if (shown.insert(server).second)
                std::fprintf(stderr, "log on as %s to %s\n", user.c_str(), server.c_str());
            engine.check(table.SetLogOnInfo(u"", {}, plat::fromUtf8(user), plat::fromUtf8(password ? password : "")),
                "log on as " + user);
        });
    }
}

// Numbers are not left to the engine, which follows the user's locale: in a German one 19.75 would be 1975.
std::optional<plat::Variant> parseValue(const Engine& engine, const std::string& text, VXFieldValueType type)
{
    if (type <= vxCurrencyField) {
        double number = 0;
        auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
        if (error != std::errc() || end != text.data() + text.size() || !std::isfinite(number))
            return std::nullopt;
        return number;
    }
    const bool isDate = type == vxDateField || type == vxTimeField || type == vxDateTimeField;
    const plat::VariantType wanted = isDate ? plat::vt::date
        : type == vxBooleanField            ? plat::vt::boolean
                                            : plat::vt::bstr;
    plat::Variant value = plat::fromUtf8(text);
    if (failed(engine.getServices().changeType(value, wanted)))
        return std::nullopt;
    return value;
}

void setParameters(const Engine& engine, IReport& report, const Request& request)
{
    std::vector<std::string> given;
    for (const auto& [name, text] : request.parameters) {
        Ref<IParameterFieldDefinition> parameter;
        if (failed(
                engine.get(report, &IReport::get_ParameterFields)->GetItemByName(plat::fromUtf8(name), {}, parameter)))
            throw std::runtime_error(request.report + " has no parameter " + name);

        const VXFieldValueType type = engine.get(*parameter, &IParameterFieldDefinition::get_ValueType);
        std::optional<plat::Variant> value = parseValue(engine, text, type);
        if (!value)
            throw std::runtime_error("\"" + text + "\" is not of the type of the parameter " + name);

        const bool isFurtherValue = std::find(given.begin(), given.end(), name) != given.end();
        engine.check(isFurtherValue ? parameter->AddCurrentValue(*value) : parameter->SetCurrentValue(*value, {}),
            "set the parameter " + name + " to " + text);
        given.push_back(name);
    }
}

// Reading first tells a fault of the data from a fault of the output.
void readRecords(const Engine& engine, IReport& report, const Request& request)
{
    const plat::HResult result = report.ReadRecords();
    if (!failed(result)) {
        if (engine.get(*engine.get(report, &IReport::get_PrintingStatus), &IPrintingStatus::get_Progress)
            != vxPrintingCompleted)
            throw std::runtime_error("cancelled; " + request.output + " was not written");
        return;
    }
    try {
        engine.check(result, "run " + request.report + (request.user ? " as " + *request.user : ""));
    } catch (const std::runtime_error& error) {
        std::string sources;
        forEachTable(engine, report, [&](IDatabaseTable& table) {
            sources += "\n  table " + plat::toUtf8(engine.get(table, &IDatabaseTable::get_Name)) + " is read from "
                + plat::toUtf8(engine.get(table, &IDatabaseTable::get_ConnectBufferString));
        });
        throw std::runtime_error(error.what() + sources);
    }
}

// --- Watching the run

// Receives the report's events, and shows the page number on a terminal.
class ProgressDisplay final : public plat::Implements<plat::Object, plat::IDispatch> {
public:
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
    engine.check(events->advise(plat::makeObject<ProgressDisplay>()->getIdentity().get(), connection));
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
        pthread_sigmask(SIG_BLOCK, &signals, nullptr);
        return signals;
    }

    InterruptWatch(const sigset_t& signals, IReport& report)
        : m_thread([signals, &report](std::stop_token stop) {
            // A cancel reaches only a job that is running, so it is repeated until the program ends.
            constexpr timespec interval {.tv_sec = 0, .tv_nsec = 10'000'000};
            for (bool isInterrupted = false; !stop.stop_requested();) {
                isInterrupted |= sigtimedwait(&signals, nullptr, &interval) > 0;
                if (isInterrupted)
                    (void)report.CancelPrinting();
            }
        })
    {
    }

private:
    std::jthread m_thread;
};

void render(const Request& request)
{
    const sigset_t signals = InterruptWatch::blockSignals();
    const Engine engine;
    const Ref<IReport> report = engine.openReport(request.report);
    if (request.refresh)
        engine.check(report->DiscardSavedData());
    if (request.user)
        logOn(engine, report, *request.user);
    if (request.selection)
        engine.check(
            report->put_RecordSelectionFormula(plat::fromUtf8(*request.selection)), "select " + *request.selection);
    setParameters(engine, *report, request);

    if (isatty(STDERR_FILENO))
        showProgress(engine, *report);
    const InterruptWatch watch(signals, *report);
    readRecords(engine, *report, request);
    engine.exportReport(*report, request.output);
}

} // namespace

int main(int argumentCount, char** arguments)
{
    return runProgram("render", [&] { render(parseArguments({arguments + 1, arguments + argumentCount})); });
}

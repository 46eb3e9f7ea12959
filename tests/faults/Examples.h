#pragma once

#include "faults/Fault.h"
#include "lumo/ChangeEvents.h"
#include "lumo/Host.h"

#include <list>
#include <map>

// The reports of examples/reports, and a host that runs them.

inline const std::string exampleNames[] = {"invoice", "statement", "labels", "top-ten", "letter"};

// Returns the file of a report that reads an SQLite database. All five are created by the first call.
std::string getExample(const std::string& name);

// One way to put a report into files.
struct Output {
    bool canShow(const std::string& example) const; // Two formats refuse cross-tabs.

    std::string file;
    VXExportFormatType format; // vxEFTNoFormat saves the report
    const char16_t* option = nullptr; // an export option that is turned from its default
};

inline const Output asPdf {"report.pdf", vxEFTPortableDocFormat};
inline const Output asCsv {"report.csv", vxEFTCommaSeparatedValues};
inline const Output asCopy {"report.rpt", vxEFTVortaneReport};
inline const Output asSaved {"saved.rpt", vxEFTNoFormat};
std::span<const Output> getExports(); // one for each writer of files
// Returns all that can show the example in a thorough run. Otherwise the examples share them out.
std::vector<Output> chooseExports(const std::string& example);
std::vector<std::pair<std::string, Output>> chooseExports(); // the same for all examples
void PrintTo(const Output&, std::ostream*);

// The contents of files by their names.
struct Files {
    // Leaves out the time of writing. A report file counts by the pages that it gives.
    static Files readComparably(const std::string& folder);
    static Files read(const std::string& folder);
    bool operator==(const Files&) const = default;

    std::map<std::string, std::string> contents;
};
void PrintTo(const Files&, std::ostream*);

// An open report with an Application of its own, and a folder for its output.
class OpenReport {
public:
    explicit OpenReport(const std::string& path);

    HResult write(const Output&) const;
    // Returns the call that writes. The host itself does nothing in it.
    std::function<HResult()> prepare(const Output&) const;
    Files produce(const Output& = asPdf) const; // empties the folder, and expects the writing to succeed
    void emptyFolder() const;
    VXPrintingProgress getProgress() const;
    std::vector<Late> getWithSubreports() const;

    ScratchFolder folder;
    Late application {createObject<plat::IDispatch>(classes::Application)};
    Late report;
};

std::vector<Late> itemsOf(const Late& collection);

// Calls a function for each change of a report and its subreports.
class ChangeListener : Connection {
public:
    ChangeListener(const Late& report, std::function<void()>);
};

// Calls a function for each event of a run: those of pages, of sections, and of changes, and whenever the engine lets
// the host handle events of its own. There can be only one of these at a time.
class EveryEvent {
public:
    EveryEvent(const OpenReport&, const std::function<void()>&);
    ~EveryEvent();

private:
    static inline thread_local std::function<void()> s_handler;
    std::vector<Late> m_sections; // Their events end when they are released.
    std::list<ReportEvent> m_events;
    ChangeListener m_changes;
};

// Calls a function before each read of an SQLite file. The read fails where it returns false. There can be only one of
// these at a time.
class EveryRead {
public:
    explicit EveryRead(std::function<bool()>);
    ~EveryRead();

private:
    static inline std::function<bool()> s_handler;
};

std::string makeTestName(std::string); // of letters, digits and "_"

// For tests that run once for each example.
class ExampleTest : public testing::TestWithParam<std::string> {
protected:
    const std::string path = getExample(GetParam());
};

#define FOR_EACH_EXAMPLE(suite)                                                                                        \
    INSTANTIATE_TEST_SUITE_P(                                                                                          \
        , suite, testing::ValuesIn(exampleNames), [](const auto& test) { return makeTestName(test.param); })

// For tests that run once for each format of each example that chooseExports() returns.
class ExportTest : public testing::TestWithParam<std::pair<std::string, Output>> {
protected:
    const std::string path = getExample(GetParam().first);
    const Output& output = GetParam().second;
};

#define FOR_EACH_EXPORT(suite)                                                                                         \
    INSTANTIATE_TEST_SUITE_P(, suite, testing::ValuesIn(chooseExports()),                                              \
        [](const auto& test) { return makeTestName(test.param.first + '_' + test.param.second.file); })

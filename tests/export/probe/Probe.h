#pragma once

#include "export/interface/QPLayoutRecords.h"

#include <functional>
#include <set>
#include <string>
#include <thread>

// What a test shares with the probe plug-in, which is a format and a destination in wide and narrow form. The library's
// entry QPGetProbe returns it.
struct Probe {
    std::string calls; // their names, in order
    std::set<std::thread::id> threads; // on which they ran
    std::string failingCall; // returns `failure`
    QPStatus failure = QPStatus::failed;

    std::uint16_t version = qpVersion::current;
    QPFFormatEntry format {.name = u"Probe", .sortsObjects = 1};
    const QPFReportRecord* report = nullptr;
    std::function<void(const QPFEngineCallbacks&)> onRecord;
    std::function<void(const QPFEngineCallbacks&, const char16_t* path)> onPage;

    bool callerFrees = false;
    std::byte* encoded = nullptr; // the options of the format, until it has freed them

    bool usesStreams = false;
    std::u16string fileName; // that the destination chooses
    std::string streamed;
    std::u16string suggestedName;
    std::u16string deliveredPath;
};

#pragma once

#include "export/interface/ExportArena.h"
#include "export/libraries/ExportPluginLibrary.h"

// A destination plug-in, seen through wide records whichever form it has itself.
class ExportDestinationLibrary : public ExportPluginLibrary {
public:
    enum class Texts : bool { narrow, wide };
    static std::unique_ptr<ExportDestinationLibrary> create(KTString path, Threads, Texts);

    using ExportPluginLibrary::ExportPluginLibrary;

    virtual const QPDDestinationList* getExportDestinations() = 0; // null when the library can't be used
    // Records that must be converted are put into the arena, which must live as long as the job.
    virtual QPStatus initExportDestination(std::uint32_t parentWindow, std::uint32_t index, const QPOptions*,
        const QPDJobRecord&, QPDJob*&, const QPDDestinationJobInfo*&, ExportArena&) = 0;
    virtual QPStatus termExportDestination(QPDJob*, bool abort) = 0;
    virtual QPStatus exportToDestination(QPDJob*, const QPDExportRecord&) = 0;
    virtual KTString getErrorText(QPDJob*) = 0;

    virtual QPStatus encodeDestinationOptions(QPDJob*, const void*& encoded, std::uint16_t& length) = 0;
    // Lets `read` see the options of the job.
    virtual QPStatus decodeDestinationOptions(
        QPDJob*, std::uint32_t index, const std::function<void(const QPOptions*)>& read) = 0;
};

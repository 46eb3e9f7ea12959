#include "plugins/destination/DestinationPlugin.h"

void QPIsThreadSafe() { }
QPStatus QPDInitializeW(std::uint32_t) { return QPStatus::ok; }
QPStatus QPDTerminateW() { return QPStatus::ok; }
std::uint16_t QPDGetVersionW() { return qpVersion::areaRecords; }
const char16_t* QPDGetErrorTextW(QPDJob* job) { return PluginJob::getErrorText(job); }

const QPDDestinationList* QPDGetExportDestinationsW()
{
    static const QPDDestinationEntry* const entry = &getDestination();
    static const QPDDestinationList list {.destinations = {1, &entry}};
    return &list;
}

QPStatus QPDInitExportDestinationW(std::uint32_t, std::uint32_t, const QPOptions* options, const QPDJobRecord* record,
    QPDJob** job, const QPDDestinationJobInfo** info)
{
    return PluginJob::guard(nullptr, [&] {
        *job = createDestinationJob(*record, options).release();
        *info = &(*job)->info;
    });
}

QPStatus QPDTermExportDestinationW(QPDJob* job, std::uint16_t)
{
    const std::unique_ptr<QPDJob> ended(job);
    return QPStatus::ok;
}

QPStatus QPDEncodeDestinationOptionsW(QPDJob* job, const void** encoded, std::uint16_t* length)
{
    return job->encode(encoded, length);
}

QPStatus QPDDecodeDestinationOptionsW(QPDJob* job, const QPOptions** options)
{
    *options = job->getOptions();
    return QPStatus::ok;
}

QPStatus QPDFreeDestinationOptionsW(std::uint32_t, const QPOptions*) { return QPStatus::ok; } // the job owns them

QPStatus QPDExportToDestinationW(QPDJob* job, const QPDExportRecord* record)
{
    return PluginJob::guard(job, [&] { job->deliver(*record); });
}

// The engine requires these of every destination, but converts only the options of narrow ones. Ours have no narrow
// form.
QPStatus QPDA2WDestinationOptions(const QPOptions*, const QPOptions**) { return QPStatus::notImplemented; }
QPStatus QPDDestinationOptionsW2A(const QPOptions*, const QPOptions**) { return QPStatus::notImplemented; }

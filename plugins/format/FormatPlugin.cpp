#include "plugins/format/FormatPlugin.h"

QPFJob::QPFJob(const char16_t* extension)
    : file {.extension = extension}
{
}

void QPFJob::processRecord(std::uint16_t, bool) { throw PluginError {.status = QPStatus::notImplemented}; }

void QPFJob::write(std::span<const std::byte> bytes)
{
    while (!bytes.empty()) {
        auto length = static_cast<std::uint16_t>(std::min<std::size_t>(bytes.size(), UINT16_MAX));
        std::uint16_t written = 0;
        if (const QPStatus status = engine->writeOutputFile(engine->context, 0, length, &written, bytes.data());
            status != QPStatus::ok)
            throw PluginError {u"The file could not be written.", status};
        bytes = bytes.subspan(written);
    }
}

FormatList::FormatList(std::string_view name, std::vector<QPFFormatEntry> entries)
    : m_entries(std::move(entries))
{
    name.copy(identifier, sizeof identifier - 1);
    for (const QPFFormatEntry& entry : m_entries)
        m_pointers.push_back(&entry);
    formats = {static_cast<std::uint16_t>(m_pointers.size()), m_pointers.data()};
}

void QPIsThreadSafe() { }
QPStatus QPFInitializeW(std::uint32_t) { return QPStatus::ok; }
QPStatus QPFTerminateW() { return QPStatus::ok; }
std::uint16_t QPFGetVersionW() { return qpVersion::current; }
const QPFFormatList* QPFGetExportFormatsW() { return &getFormats(); }
const char16_t* QPFGetErrorTextW(QPFJob* job) { return PluginJob::getErrorText(job); }

QPStatus QPFInitExportFormatW(std::uint32_t, const QPFReportRecord* report, std::uint32_t formatIndex,
    const QPOptions* options, QPFJob** job, const QPFOutputFileList** files)
{
    return PluginJob::guard(nullptr, [&] {
        *job = createFormatJob(*report, formatIndex, options).release();
        *files = &(*job)->fileList;
    });
}

QPStatus QPFTermExportFormatW(QPFJob* job, std::uint16_t)
{
    const std::unique_ptr<QPFJob> ended(job);
    return QPStatus::ok;
}

QPStatus QPFEncodeFormatOptionsW(QPFJob* job, const void** encoded, std::uint16_t* length)
{
    return job->encode(encoded, length);
}

QPStatus QPFDecodeFormatOptionsW(QPFJob* job, const QPOptions** options)
{
    *options = job->getOptions();
    return QPStatus::ok;
}

QPStatus QPFFreeFormatOptionsW(std::uint32_t, const QPOptions*) { return QPStatus::ok; } // the job owns them

QPStatus QPFStartJobW(QPFJob* job, const QPFEngineCallbacks* engine)
{
    job->engine = engine;
    return PluginJob::guard(job, [&] { job->start(); });
}

QPStatus QPFProcessRecordW(QPFJob* job, std::uint16_t areaPosition, std::uint16_t isLast)
{
    return PluginJob::guard(job, [&] { job->processRecord(areaPosition, isLast != 0); });
}

std::uint32_t QPFGetPageNW(QPFJob* job) { return job->pageNumber; }

QPStatus QPFEndJobW(QPFJob* job)
{
    return PluginJob::guard(job, [&] { job->end(); });
}

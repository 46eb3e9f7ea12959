#include "platform/files/Text.h"
#include "plugins/destination/DestinationPlugin.h"

namespace {

// Only names the file. The engine writes it beside that name and renames it when the export has succeeded.
class DiskJob final : public QPDJob {
public:
    explicit DiskJob(const QPText& path)
        : m_options {.path = path}
    {
        info.fileNames = {1, &m_name};
    }

    const QPOptions* getOptions() const override { return &m_options; }
    std::string encodeOptions() const override { return plat::toUtf8(m_name); }
    void deliver(const QPDExportRecord&) override { }

private:
    const QPDDiskOptions m_options;
    const char16_t* const m_name = m_options.path;
};

} // namespace

const QPDDestinationEntry& getDestination()
{
    static const QPDDestinationEntry entry {.name = u"Disk file", .description = u"Saves the document in a file."};
    return entry;
}

std::unique_ptr<QPDJob> createDestinationJob(const QPDJobRecord& record, const QPOptions* given)
{
    const auto* options = qpOptionsAs<QPDDiskOptions>(given);
    const QPText path = options && options->path ? options->path : u"";
    const bool needsName =
        std::ranges::any_of(record.files, [](const QPDOutputFileRecord* file) { return !file->isNamed; });
    if (needsName && !*path)
        throw PluginError {u"No file name was given."};
    return std::make_unique<DiskJob>(path);
}

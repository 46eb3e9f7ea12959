#include "platform/files/Text.h"
#include "plugins/destination/DestinationPlugin.h"

namespace {

// Only names the file. The engine writes it beside that name and renames it when the export has succeeded.
class DiskJob final : public QPDJob {
public:
    explicit DiskJob(std::u16string path)
        : m_path(std::move(path))
    {
        m_options.path = m_path.c_str();
        info.fileNames = {1, &m_options.path};
    }

    const QPOptions* getOptions() const override { return &m_options; }
    std::string encodeOptions() const override { return plat::toUtf8(m_path); }
    void deliver(const QPDExportRecord&) override { }

private:
    const std::u16string m_path;
    QPDDiskOptions m_options;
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
    std::u16string path = options && options->path ? options->path : u"";
    const bool needsName =
        std::ranges::any_of(record.files, [](const QPDOutputFileRecord* file) { return !file->isNamed; });
    if (needsName && path.empty())
        throw PluginError {u"No file name was given."};
    return std::make_unique<DiskJob>(std::move(path));
}

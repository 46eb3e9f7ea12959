#include "platform/files/File.h"
#include "platform/files/Path.h"
#include "platform/files/Text.h"
#include "plugins/destination/DestinationPlugin.h"
#include "plugins/destination/Program.h"

#include <unistd.h>

namespace {

// Hands the document to the desktop's opener. The file stays, since the application reads it later.
class ApplicationJob final : public QPDJob {
public:
    ApplicationJob(const QPDJobRecord& record, const QPDDiskOptions& options)
        : m_record(record)
        , m_options(options)
    {
        if (hasName())
            info.fileNames = {1, &m_name};
    }

    const QPOptions* getOptions() const override { return &m_options; }
    std::string encodeOptions() const override { return hasName() ? plat::toUtf8(m_name) : ""; }

    void deliver(const QPDExportRecord& exported) override
    {
        if (exported.paths.count == 0)
            return;
        const QPDOutputFileRecord& file = *m_record.files.elements[0];
        const std::u16string written = exported.paths.elements[0];
        hasName() || file.isNamed ? open(written) : openCopy(written, file.suggestedName);
    }

private:
    bool hasName() const { return m_name && *m_name; }

    // An absolute path can't be mistaken for an option or an address.
    static void open(const std::u16string& path)
    {
        runProgram({"xdg-open", plat::toUtf8(plat::networkPath(path))}, {}, std::chrono::seconds(2));
    }

    // The engine removes its temporary file. The copy lies in a folder that only this user may enter, and stays unless
    // this fails.
    static void openCopy(const std::u16string& path, const char16_t* name)
    {
        std::string folder = plat::toUtf8(plat::tempFolder()) + "export-XXXXXX";
        if (!mkdtemp(folder.data()))
            checkTemporary(plat::FileError::fromSystem(errno));
        std::string copy;
        try {
            copy = folder + '/' + plat::toUtf8(name);
            checkTemporary(plat::copyFile(path, plat::fromUtf8(copy)));
            open(plat::fromUtf8(copy));
        } catch (...) {
            unlink(copy.c_str());
            rmdir(folder.c_str());
            throw;
        }
    }

    const QPDJobRecord& m_record;
    const QPDDiskOptions m_options;
    const char16_t* const m_name = m_options.path;
};

} // namespace

const QPDDestinationEntry& getDestination()
{
    static const QPDDestinationEntry entry {.name = u"Application", .description = u"Opens the document."};
    return entry;
}

std::unique_ptr<QPDJob> createDestinationJob(const QPDJobRecord& record, const QPOptions* options)
{
    return std::make_unique<ApplicationJob>(record, qpOptionsOrDefaults<QPDDiskOptions>(options));
}

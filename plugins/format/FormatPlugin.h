#pragma once

#include "export/interface/QPEntries.h"
#include "plugins/common/PluginJob.h"
#include "plugins/format/StoredOptions.h"

// A format plug-in derives its job from this class and defines the two functions below. This library supplies the
// required entry points; the plug-in adds the optional ones that it wants. Members fail by throwing PluginError.
struct QPFJob : PluginJob {
    explicit QPFJob(const char16_t* extension); // of the one file that the engine writes for it

    virtual void start() { }
    virtual void processRecord([[maybe_unused]] std::uint16_t areaPosition, [[maybe_unused]] bool isLast);
    virtual void end() = 0;

    const QPOptions* getOptions() const final { return chosenOptions.get(); }
    std::string encodeOptions() const final { return encodedOptions; }
    void write(std::span<const std::byte>);

    QPFOutputFile file;
    const QPFOutputFile* files[1] = {&file};
    QPFOutputFileList fileList {.files = {1, files}};
    const QPFEngineCallbacks* engine = nullptr; // from start() to end()
    std::uint32_t pageNumber = 1; // what formulas see while records are exported
    std::shared_ptr<const QPOptions> chosenOptions; // createJob() sets these two
    std::string encodedOptions;
};

// Creates a job from the report, the arguments and its options. When the engine gives none, they are those that the
// report keeps for the format.
template <typename Job, typename Options>
std::unique_ptr<QPFJob> createJob(const QPFReportRecord& report, const QPOptions* given, const auto&... arguments)
{
    const auto options = std::make_shared<const Options>(qpOptionsAs<Options>(given)
            ? *qpOptionsAs<Options>(given)
            : StoredOptions::decode<Options>(report.storedOptions));
    std::unique_ptr<QPFJob> job = std::make_unique<Job>(report, arguments..., *options);
    job->chosenOptions = options;
    job->encodedOptions = StoredOptions::encode(*options);
    return job;
}

// A list of formats that holds its entries.
class FormatList : public QPFFormatList {
public:
    FormatList(std::string_view identifier, std::vector<QPFFormatEntry>);
    FormatList(const FormatList&) = delete;
    FormatList& operator=(const FormatList&) = delete;

private:
    const std::vector<QPFFormatEntry> m_entries;
    std::vector<const QPFFormatEntry*> m_pointers;
};

const QPFFormatList& getFormats();
std::unique_ptr<QPFJob> createFormatJob(const QPFReportRecord&, std::uint32_t formatIndex, const QPOptions*);

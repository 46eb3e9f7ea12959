#pragma once

#include "export/ExportOutputFile.h"
#include "export/libraries/ExportRegistry.h"
#include "platform/system/UserInterface.h"
#include "print/route/PFReportRoute.h"

class ExportJobContext;

// The plug-ins of an export, with their options, which may be null.
struct ExportSelection {
    ExportFormat format;
    std::shared_ptr<const QPOptions> formatOptions;
    ExportDestination destination;
    std::shared_ptr<const QPOptions> destinationOptions;
    KTString fileName; // after which a document is named that the destination doesn't name itself; else the report's
};

// One export: it joins a job of a format plug-in and a job of a destination plug-in to a run of the report. Destroying
// it ends both jobs; unless the export succeeded, they discard their output and no existing file has changed.
class ExportRouter final : public PFReportRoute {
public:
    // Starts both jobs, which may ask the user for their options. It touches no file.
    static KTResult<std::unique_ptr<ExportRouter>> prepareExport(
        DSDataSourceBase&, DSReportParameters&, const ExportSelection&, plat::WindowNumber parent);
    ~ExportRouter() override;

    KTCode runExport(); // call it once; it fails with userCancelled when it is cancelled
    // Whether the report may have changed since its data source was obtained, for example by an event handler.
    bool mayHaveChanges = true;

    // Lets the functions see the options that the two jobs have settled on.
    using ReadOptions = std::function<void(const QPOptions*)>;
    KTCode getDecodedOptions(const ReadOptions& format, const ReadOptions& destination);

    // The same options in the plug-ins' own forms, which hold no passwords.
    struct EncodedOptions {
        std::string format;
        std::string destination;
    };
    KTResult<EncodedOptions> getEncodedOptions();
    KTCode storeFormatOptions(); // in the report, which hands them to the format in later exports

    // --- For the driver
    ExportFormatLibrary& getFormatLibrary() const { return *m_selection.format.library; }
    const QPFFormatEntry& getFormatEntry() const { return *m_selection.format.entry; }
    QPFJob* getFormatJob() const { return m_formatJob; }
    plat::WindowNumber getParentWindow() const { return m_parent; }
    std::uint16_t getInterfaceVersion() const; // of the format
    // Turns a status of the format plug-in into a recorded code. If a file or a service failed meanwhile, that is the
    // cause.
    KTCode checkFormatStatus(QPStatus, QPFJob*);
    KTCode checkFormatStatus(QPStatus status) { return checkFormatStatus(status, m_formatJob); }
    KTCode serviceError; // the last one during the current call of the format
    QPStatus writeOutputFile(std::uint16_t file, std::span<const std::byte>);
    QPStatus seekOutputFile(std::uint16_t file, QPSeekOrigin, std::int32_t offset, std::uint32_t& position);
    void removeEarlierDocument(); // that an earlier export has written
    std::uint32_t progressCount = 0; // the records that have been exported
    // A format that counts its pages may run twice. What it writes the first time is discarded.
    enum class PageCount : std::uint8_t { unknown, counting, known } pageCount = PageCount::unknown;

private:
    ExportRouter(DSDataSourceBase&, DSReportParameters&, const ExportSelection&, plat::WindowNumber parent);

    std::uint32_t getRecordsPrinted() const override { return progressCount; }
    KTCode initFormat();
    KTCode initDestination();
    QPFFormatType findFormatType() const;
    std::string_view getFormatIdentifier() const;
    KTCode exportDocument();
    KTCode createOutputFiles();
    KTResult<std::unique_ptr<ExportOutputFile>> createOutputFile(std::uint16_t number);
    QPStatus useOutputFile(std::uint16_t file, const std::function<KTCode(ExportOutputFile&)>&);
    KTCode writeDocument(QPFFormatType);
    KTCode saveReportCopy();
    KTCode deliver();

    const ExportSelection m_selection;
    const plat::WindowNumber m_parent;
    ExportArena m_records;
    std::unique_ptr<ExportJobContext> m_description; // holds the report record
    const QPFReportRecord* m_report = nullptr;

    bool m_hasFormatJob = false;
    QPFJob* m_formatJob = nullptr;
    const QPFOutputFileList* m_announcedFiles = nullptr;
    bool m_hasDestinationJob = false;
    QPDJob* m_destinationJob = nullptr;
    const QPDDestinationJobInfo* m_destinationInfo = nullptr;

    std::vector<std::unique_ptr<ExportOutputFile>> m_files;
    KTCode m_fileError; // the first one; the plug-in may ignore it, or run on another thread
    bool m_abortsJobs = true;
};

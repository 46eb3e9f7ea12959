#include "export/ExportRouter.h"

#include "export/ExportDriver.h"
#include "export/ExportRecords.h"
#include "export/records/ExportJobContext.h"
#include "ktlib/base/KTError.h"
#include "ktlib/base/KTScope.h"
#include "main/OptionGroups.h"
#include "messages/ktlib.h"
#include "messages/output.h"
#include "platform/drawing/Font.h"
#include "platform/files/File.h"
#include "platform/files/Folder.h"
#include "platform/files/Path.h"
#include "platform/threads/JobLimit.h"
#include "print/datasource/manager/DSSubreportData.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"

#include <ranges>
#include <thread>

ExportRouter::ExportRouter(DSDataSourceBase& source, DSReportParameters& parameters, const ExportSelection& selection,
    plat::WindowNumber parent)
    : PFReportRoute(source, parameters)
    , m_selection(selection)
    , m_parent(parent)
{
}

ExportRouter::~ExportRouter()
{
    m_files.clear(); // streams still call the destination's job
    if (m_hasDestinationJob) {
        KTDoIfPossible(
            [this] { m_selection.destination.library->termExportDestination(m_destinationJob, m_abortsJobs); });
    }
    if (m_hasFormatJob)
        KTDoIfPossible([this] { getFormatLibrary().call(qpf::termExportFormat, m_formatJob, m_abortsJobs); });
}

// --- Preparing

KTResult<std::unique_ptr<ExportRouter>> ExportRouter::prepareExport(DSDataSourceBase& source,
    DSReportParameters& parameters, const ExportSelection& selection, plat::WindowNumber parent)
{
    std::unique_ptr<ExportRouter> router(new ExportRouter(source, parameters, selection, parent));
    TRY(router->initFormat());
    TRY(router->initDestination());
    return router;
}

KTCode ExportRouter::initFormat()
{
    ExportFormatLibrary& library = getFormatLibrary();
    const std::uint32_t index = m_selection.format.entry->index;
    m_description = std::make_unique<ExportJobContext>();
    m_description->interfaceVersion = library.getFormatVersion(index);
    m_description->sortsObjects = m_selection.format.entry->sortsObjects != 0;
    m_description->hasXmlTags = getPluginKey(library.getModuleName()) == u"eqfxml";
    m_description->takesAreas = !library.has(qpf::drawPage);
    if (!m_description->takesAreas && !plat::hasFonts())
        return recordExportError(KTRStoreError(codes::noFontsInstalled));
    if (m_description->hasXmlTags)
        getDocument().prepareXmlTagsForExport();
    QPFReportRecord& report = *TRY(m_description->makeReportRecord(*getDataSource()));
    if (const std::string* stored = getDocument().getMainReport().getDataItem(getFormatIdentifier(), index))
        report.storedOptions = m_records.copyText(*stored);
    m_report = &report;

    const QPStatus status = library.call(qpf::initExportFormat, m_parent, m_report, index,
        m_selection.formatOptions.get(), &m_formatJob, &m_announcedFiles);
    m_hasFormatJob = status == QPStatus::ok;
    if (!m_hasFormatJob)
        m_formatJob = nullptr;
    TRY(checkFormatStatus(status));
    if (const QPFJobConfiguration* configuration = library.call(qpf::getJobConfiguration, m_formatJob))
        getDocument().getDefinition().complexScriptMode = configuration->usesComplexScripts != 0;
    return m_announcedFiles ? success : recordExportError(KTRStoreError(codes::notSupported));
}

std::uint16_t ExportRouter::getInterfaceVersion() const { return m_description->interfaceVersion; }

// Returns an empty text for an identifier without its end.
std::string_view ExportRouter::getFormatIdentifier() const
{
    const auto& identifier = getFormatLibrary().call(qpf::getExportFormats)->identifier;
    return std::end(identifier)[-1] == '\0' ? identifier : "";
}

// A plug-in returns no error text when memory runs out.
static KTCode recordPluginError(KTCode code, QPStatus status, const KTString& text)
{
    if (status == QPStatus::cancelled)
        return codes::userCancelled;
    if (status == QPStatus::outOfMemory)
        return recordExportError(KTRStoreError(codes::memoryFull));
    return KTRStoreError(code, {}, text);
}

KTCode ExportRouter::initDestination()
{
    const auto& [library, entry] = m_selection.destination;
    const QPDJobRecord& record = makeDestinationJobRecord(
        m_records, *m_report, m_selection.format.entry->index, m_formatJob, *m_announcedFiles, m_selection.fileName);
    const QPStatus status = library->initExportDestination(m_parent, entry->index, m_selection.destinationOptions.get(),
        record, m_destinationJob, m_destinationInfo, m_records);
    if (status != QPStatus::ok)
        return recordPluginError(codes::exportFailed, status, library->getErrorText(nullptr));
    m_hasDestinationJob = true;
    if (!m_destinationInfo)
        m_destinationInfo = &m_records.make<QPDDestinationJobInfo>();
    if (const auto& names = m_destinationInfo->fileNames; names.count > 0 && names.elements[0])
        setLastExportFolder(names.elements[0]);
    return success;
}

KTCode ExportRouter::checkFormatStatus(QPStatus status, QPFJob* job)
{
    const KTCode cause = std::exchange(serviceError, success);
    if (m_fileError.failed())
        return recordExportError(m_fileError);
    if (status == QPStatus::ok)
        return success;
    if (status == QPStatus::cancelled)
        return codes::userCancelled;
    if (cause.failed())
        return recordExportError(cause);
    return recordPluginError(codes::exportFailed, status, getFormatLibrary().getErrorText(job));
}

static void freeEncodedOptions(ExportFormatLibrary& library, std::uint32_t formatIndex, const void* encoded)
{
    if (!encoded || !library.has(qpf::callerFreesEncodedOptions))
        return; // It belongs to the job.
    if (library.call(qpf::callerFreesEncodedOptions) != 0)
        delete[] static_cast<const std::byte*>(encoded);
    else
        library.call(qpf::freeFormatOptions, formatIndex, static_cast<const QPOptions*>(encoded));
}

KTResult<ExportRouter::EncodedOptions> ExportRouter::getEncodedOptions()
{
    const void* bytes = nullptr;
    std::uint16_t length = 0;
    auto take = [&] {
        return bytes ? std::string(static_cast<const char*>(std::exchange(bytes, nullptr)), length) : "";
    };
    if (const QPStatus status = getFormatLibrary().call(qpf::encodeFormatOptions, m_formatJob, &bytes, &length);
        status != QPStatus::ok)
        return recordPluginError(codes::formatOptionsNotEncoded, status, getFormatLibrary().getErrorText(m_formatJob));
    const KTAtEnd free(
        [this, encoded = bytes] { freeEncodedOptions(getFormatLibrary(), m_selection.format.entry->index, encoded); });
    std::string format = take();
    ExportDestinationLibrary& library = *m_selection.destination.library;
    if (const QPStatus status = library.encodeDestinationOptions(m_destinationJob, bytes, length);
        status != QPStatus::ok)
        return recordPluginError(codes::destinationOptionsNotEncoded, status, library.getErrorText(m_destinationJob));
    return EncodedOptions {std::move(format), take()};
}

KTCode ExportRouter::storeFormatOptions()
{
    const EncodedOptions options = TRY(getEncodedOptions());
    const std::string_view tag = getFormatIdentifier();
    const std::uint32_t index = m_selection.format.entry->index;
    RDReportDocument& report = getDocument().getMainReport();
    if (tag.empty() || (options.format.empty() && !report.getDataItem(tag, index)))
        return success;
    return report.setDataItem(tag, index, options.format);
}

KTCode ExportRouter::getDecodedOptions(const ReadOptions& format, const ReadOptions& destination)
{
    const QPOptions* options = nullptr;
    if (const QPStatus status = getFormatLibrary().call(qpf::decodeFormatOptions, m_formatJob, &options);
        status != QPStatus::ok)
        return recordPluginError(codes::formatOptionsNotDecoded, status, getFormatLibrary().getErrorText(m_formatJob));
    {
        const KTAtEnd freeOptions([&] {
            if (options)
                getFormatLibrary().call(qpf::freeFormatOptions, m_selection.format.entry->index, options);
        });
        format(options);
    }

    const auto& [library, entry] = m_selection.destination;
    if (const QPStatus status = library->decodeDestinationOptions(m_destinationJob, entry->index, destination);
        status != QPStatus::ok)
        return recordPluginError(codes::destinationOptionsNotDecoded, status, library->getErrorText(m_destinationJob));
    m_abortsJobs = false;
    return success;
}

// --- Output files

KTResult<std::unique_ptr<ExportOutputFile>> ExportRouter::createOutputFile(std::uint16_t number)
{
    const QPFOutputFile& announced = *m_announcedFiles->files.elements[number];
    if (announced.isNamed)
        return ExportOutputFile::createNamed(announced.name);
    if (const QPDStreamFunctions& streams = m_destinationInfo->streams; streams.open)
        return ExportOutputFile::createStream(*m_selection.destination.library, m_destinationJob, streams, number);
    if (const auto& names = m_destinationInfo->fileNames; number < names.count && names.elements[number])
        return ExportOutputFile::createReplacing(names.elements[number]);
    return ExportOutputFile::createTemporary();
}

KTCode ExportRouter::createOutputFiles()
{
    for (std::uint16_t number = 0; number < m_announcedFiles->files.count; ++number)
        m_files.push_back(TRY(createOutputFile(number)));
    return success;
}

QPStatus ExportRouter::useOutputFile(std::uint16_t file, const std::function<KTCode(ExportOutputFile&)>& use)
{
    if (file >= m_files.size() || m_announcedFiles->files.elements[file]->isNamed)
        return QPStatus::badArgument;
    if (m_fileError.succeeded())
        m_fileError = use(*m_files[file]);
    return m_fileError.failed() ? QPStatus::fileError : QPStatus::ok;
}

QPStatus ExportRouter::writeOutputFile(std::uint16_t file, std::span<const std::byte> bytes)
{
    if (pageCount == PageCount::counting)
        return QPStatus::ok;
    return useOutputFile(file, [&](ExportOutputFile& output) { return output.write(bytes); });
}

QPStatus ExportRouter::seekOutputFile(
    std::uint16_t file, QPSeekOrigin origin, std::int32_t offset, std::uint32_t& position)
{
    return useOutputFile(file, [&](ExportOutputFile& output) -> KTCode {
        position = TRY(output.seek(origin, offset));
        return success;
    });
}

void ExportRouter::removeEarlierDocument()
{
    for (const auto& file : m_files) {
        if (const char16_t* path = file->getPath())
            plat::removeEarlierDocument(path);
    }
}

// --- Running

QPFFormatType ExportRouter::findFormatType() const
{
    const auto& [library, entry] = m_selection.format;
    if (library->getFormatVersion(entry->index) >= qpVersion::formatTypes)
        return entry->type;
    const std::u16string key = getPluginKey(library->getModuleName());
    if (entry->index == 0 && key == u"eqfvx")
        return QPFFormatType::reportCopy;
    return entry->index == 0 && key == u"eqfrdef" ? QPFFormatType::definition : QPFFormatType::records;
}

KTCode ExportRouter::runExport()
{
    RDReportDocument& document = getDocument();
    const bool readsAgain = DataSourceManager::of(document).isRefreshRequested(DataSourceManager::Subreports::included);
    if (readsAgain)
        document.notify(RDChange::regeneration);
    const KTAtEnd end([&] {
        if (readsAgain)
            document.notify(RDChange::regeneration);
    });
    mayHaveChanges |= readsAgain;
    return exportDocument();
}

KTCode ExportRouter::exportDocument()
{
    const QPFFormatType type = findFormatType();
    if (type != QPFFormatType::definition && mayHaveChanges) {
        DSDataSourceBase* source = getDataSource();
        TRY(source->getDataSourceManager().checkForChanges(source, &getReportParameters()));
        m_source.set(source);
    }
    TRY(recordExportError(createOutputFiles()));
    TRY(writeDocument(type));
    if (type == QPFFormatType::reportCopy)
        TRY(recordExportError(saveReportCopy()));
    for (const auto& file : m_files)
        TRY(recordExportError(file->commit()));
    TRY(deliver());
    m_abortsJobs = false;
    return success;
}

KTCode ExportRouter::writeDocument(QPFFormatType type)
{
    // Libraries that aren't thread-safe may share state among their jobs, so those jobs run one at a time.
    static std::recursive_mutex exportRunLock;
    std::unique_lock lock(exportRunLock, std::defer_lock);
    while (!getFormatLibrary().isThreadSafe() && !lock.try_lock()) {
        if (pollForCancel())
            return codes::userCancelled;
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    TRY(TRY(ExportDriver::create(*this, type))->process());
    return plat::JobLimit::isReached() ? KTRStoreError(codes::tooManyPixels) : success;
}

// The report is saved to a temporary file first, since the output may be a stream.
KTCode ExportRouter::saveReportCopy()
{
    if (m_files.empty())
        return KTRStoreError(codes::notSupported);
    TRY(readDataForSubreports(*getDataSource(), DSMissingSource::create));
    std::unique_ptr<ExportOutputFile> copy = TRY(ExportOutputFile::createTemporary());
    TRY(copy->commit());

    {
        const KTValueScope unverified(getDocument().getDefinition().options.verifyOnEveryPrint, false);
        TRY(getDocument().saveForExport(copy->getPath()));
    }

    plat::File file;
    std::vector<std::byte> buffer(1 << 16);
    std::size_t count = 0;
    plat::FileError error = file.open(copy->getPath(), 0);
    while (!error.failed() && !(error = file.read(buffer.data(), buffer.size(), count)).failed() && count > 0)
        TRY(m_files[0]->write(std::span(buffer).first(count)));
    return error.failed() ? KTRStoreError(FileErrorFromCause(error.cause)) : success;
}

KTCode ExportRouter::deliver()
{
    // A format may have added to its list the files that it wrote beside the announced ones.
    for (const QPFOutputFile* added : m_announcedFiles->files | std::views::drop(m_files.size())) {
        if (added->isNamed)
            m_files.push_back(ExportOutputFile::createNamed(added->name));
    }
    auto& record = m_records.make<QPDExportRecord>();
    record.paths = m_records.makeList(m_files, [](const auto& file) { return file->getPath(); });
    ExportDestinationLibrary& library = *m_selection.destination.library;
    const QPStatus status = library.exportToDestination(m_destinationJob, record);
    if (status != QPStatus::ok)
        return recordPluginError(codes::exportDeliveryFailed, status, library.getErrorText(m_destinationJob));
    return success;
}

/*
 * Takes an export from the choice of a driver to the end of the plug-in's job. process() fixes the
 * order: read the records, prepare, start the job, run and end it, with prepare() and run() left
 * to the derived drivers. The plug-in calls back through a table whose context is the driver
 * itself, and its output goes on to the router. The router also holds the cancelled state, which
 * is checked between the steps.
 */
#include "export/ExportDriver.h"

#include "export/ExportRouter.h"
#include "export/ExportServices.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "messages/ktlib.h"
#include "messages/output.h"
#include "print/format/PFPageBuilder.h"
#include "print/status/DSStatusSink.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/containers/document/RDReportDocument.h"

KTResult<std::unique_ptr<ExportDriver>> ExportDriver::create(ExportRouter& router, QPFFormatType type)
{
    // These two need nothing beyond the base class, whose run() feeds no data. After the page
    // types, whatever is left counts as an export of records.
    if (type == QPFFormatType::definition || type == QPFFormatType::reportCopy)
        return std::make_unique<ExportDriver>(router, type);
    if (type != QPFFormatType::pages && type != QPFFormatType::pagesInMemory)
        return createRecordExportDriver(router);
    return createPageExportDriver(router, type);
}

ExportDriver::ExportDriver(ExportRouter& router, QPFFormatType type)
    : m_router(router)
    , m_type(type)
{
    // The plug-in gets this address and hands it back with each call, so the driver must stay
    // where it is until the job is over.
    m_callbacks.context = this;
    ExportServices::connect(m_callbacks);
    // The table takes plain functions, so the lambda captures nothing and finds the driver through
    // the context. A 16-bit length limits a call to 65535 bytes. The plug-in is told that either
    // all of them were written or none.
    m_callbacks.writeOutputFile = [](QPContext* context, std::uint16_t file, std::uint16_t length,
                                      std::uint16_t* written, const void* bytes) {
        const QPStatus status = static_cast<ExportDriver*>(context)->m_router.writeOutputFile(
            file, {static_cast<const std::byte*>(bytes), length});
        *written = status == QPStatus::ok ? length : 0;
        return status;
    };
    m_callbacks.seekOutputFile = [](QPContext* context, std::uint16_t file, QPSeekOrigin origin, std::int32_t offset,
                                     std::uint32_t* position) {
        return static_cast<ExportDriver*>(context)->m_router.seekOutputFile(file, origin, offset, *position);
    };
}

ExportDriver::~ExportDriver() = default;

KTCode ExportDriver::process()
{
    DiagnosticLogger log;
    if (log.isLoggingEnabled())
        log.InitDiagnosticLogger(u"Exporting Report");
    if (m_router.showsProgress) {
        m_window = plat::userInterface().showProgress(
            m_router.getParentWindow(), plat::ProgressWindow::Kind::exporting, [this] { m_router.cancel(); });
    }
    // The sink is made even when m_window is null, so the later steps can use it without a test.
    m_sink = KTRef<DSExportProgressStatusSink>(new DSExportProgressStatusSink(m_window));
    if (m_type != QPFFormatType::definition)
        TRY(readRecords());
    // Only here is a failure wrapped as exportFailed. It happens before the plug-in has started
    // its job, so there is none to end.
    TRY(recordExportError(prepare()));

    ExportFormatLibrary& library = m_router.getFormatLibrary();
    TRY(m_router.checkFormatStatus(library.call(qpf::startJob, m_router.getFormatJob(), &m_callbacks)));
    if (m_window)
        m_window->setBusy(true);
    TRY(run());
    if (m_window)
        m_window->setBusy(false);
    m_sink->setPercentComplete(100);
    // Catches a cancel that came after the last progress report, while the job hasn't been ended
    // yet.
    if (m_router.pollForCancel())
        return codes::userCancelled;
    return m_router.checkFormatStatus(library.call(qpf::endJob, m_router.getFormatJob()));
}

void ExportDriver::showStatus(KTCode message)
{
    if (KTString text; m_window && text.loadString(message))
        m_window->setText(plat::ProgressWindow::Line::status, text);
}

KTCode ExportDriver::readRecords()
{
    DSDataSourceBase& source = *m_router.getDataSource();
    // A source that is already complete isn't read again. Reading can also return without an error
    // after a cancel, hence the separate check below.
    if (!source.isComplete()) {
        showStatus(codes::readingRecords);
        TRY(source.startBackgroundProcessing(m_sink.get()));
        if (m_router.isCancelled())
            return codes::userCancelled;
    }
    m_totalRecords = source.getNRecordsTotalled();
    // Pages ask by themselves. A copy of the report is wanted for its design, too.
    const auto setting = static_cast<PFNoDataSetting>(m_type != QPFFormatType::reportCopy);
    // Both outcomes are userCancelled, which recordExportError passes on without storing an error.
    // Only the first can also remove an earlier document.
    if (m_totalRecords == 0 && !exportsPages() && isStoppedByNoData(source, setting))
        return setting == PFNoDataSetting::counts ? stopWithoutRecords() : codes::userCancelled;
    showStatus(codes::exportingRecords);
    m_sink->setTotalRecords(m_totalRecords);
    return success;
}

// The document of the last run would be taken for one of this run.
KTCode ExportDriver::stopWithoutRecords()
{
    if (m_router.getDataSource()->getDefinitionInterface().getDefinition().getSuppressIfNoRecords())
        m_router.removeEarlierDocument();
    return codes::userCancelled;
}

KTCode ExportDriver::reportProgress(std::uint32_t recordsDone)
{
    m_router.progressCount = recordsDone;
    auto now = std::chrono::steady_clock::now();
    // m_lastProgress starts with the driver's creation, so nothing is shown during the first
    // second.
    if (now - m_lastProgress > std::chrono::seconds(1)) {
        m_lastProgress = now;
        recordsDone = std::min(recordsDone, m_totalRecords);
        m_sink->setCurrentRecord(recordsDone);
        // The 64-bit factor prevents an overflow: 50,000,000 of 80,000,000 records gives
        // 5,000,000,000 / 80,000,000 = 62, but the product doesn't fit 32 bits. The limit above
        // keeps the result at 100 or less, and a total of 0 isn't divided by.
        m_sink->setPercentComplete(m_totalRecords == 0 ? 100 : recordsDone * std::uint64_t {100} / m_totalRecords);
        m_router.pollForCancel();
    }
    // Asked on every call, even when the events weren't polled, so a cancel noted elsewhere takes
    // effect at once.
    return m_router.isCancelled() ? codes::userCancelled : success;
}

/*
 * Goes through the records of a data source and calls the format for them, one at a time. The
 * place of the current record is written to the position in the services, where the format's own
 * questions are answered from the same data context. The context and the services have to be
 * prepared before the records are sent, and are prepared again if a first pass was needed to count
 * pages. A subreport takes the same path with its own source and job, but starts and ends that job
 * itself.
 */
#include "export/ExportDriver.h"
#include "export/ExportRouter.h"
#include "export/ExportServices.h"
#include "ktlib/base/KTError.h"
#include "messages/gridpages.h"
#include "messages/output.h"
#include "print/datasource/DSErrors.h"
#include "print/format/PFInfo.h"
#include "print/format/grids/PFGridView.h"
#include "print/state/DSReportState.h"
#include "print/totaller/DSRunningTotalObserver.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"

namespace {

// Hands the records of a report or a subreport to a format, which asks for their values through the services.
class RecordExportDriver final : public ExportDriver {
public:
    RecordExportDriver(ExportRouter& router, DSDataSourceBase& source, QPFJob* job)
        : ExportDriver(router, QPFFormatType::records)
        , m_library(router.getFormatLibrary())
        , m_source(&source)
        , m_job(job)
    {
    }

    KTCode processSubreport(SubreportOutput);
    // Null until prepare() has created the services.
    ExportServices* getServices() override { return m_services.get(); }

private:
    KTCode prepare() override;
    KTCode run() override;
    PFPageStartInfo findStart() const;
    KTCode sendRecords();
    KTCode sendRecord();
    KTCode refuseGridValues() const;
    KTCode check(QPStatus status) { return m_router.checkFormatStatus(status, m_job); }

    ExportFormatLibrary& m_library;
    DSDataSourceUse m_source;
    QPFJob* const m_job;
    bool m_isSubreport = false;
    SubreportOutput m_output = SubreportOutput::written;
    std::uint16_t m_groupCount = 0;
    const RDGridObject* m_unsupportedGrid = nullptr; // formats of the older interface can't ask for its values
    KTRef<DSDataContext> m_context;
    std::unique_ptr<ExportServices> m_services;
};

// Output that is omitted still runs through all records, but without startJob and endJob;
// sendRecord() then calls passAreas() instead of the format's record functions.
KTCode RecordExportDriver::processSubreport(SubreportOutput output)
{
    m_isSubreport = true;
    m_output = output;
    TRY(m_source->startBackgroundProcessing());
    if (m_source->isCancelled())
        return codes::userCancelled;
    TRY(prepare());
    const bool isWritten = m_output == SubreportOutput::written;
    if (isWritten)
        TRY(check(m_library.call(qpf::startJob, m_job, &m_callbacks)));
    TRY(run());
    m_source->endReading();
    return isWritten ? check(m_library.call(qpf::endJob, m_job)) : success;
}

KTCode RecordExportDriver::prepare()
{
    const DSReportDefinitionInterface& definition = m_source->getDefinitionInterface();
    if (m_router.getInterfaceVersion() < qpVersion::areaRecords && m_output == SubreportOutput::written)
        m_unsupportedGrid = findFirstGridObject(definition);
    // Level 0 is the report itself, so 3 levels leave 2 groups.
    m_groupCount = definition.getNGroupLevels() - 1;
    m_context = DSDataContext::create(*m_source.get());
    if (!definition.getFieldManagerInterface().getFields(RDFieldKind::runningTotal).empty()) {
        m_context->setRecordObserver(
            std::make_shared<DSRunningTotalObserver>(TRY(m_source->getReportState()->getRunningTotalInfoList())));
    }
    const PFPageStartInfo start = findStart();
    TRY(m_context->moveTo({}, start.variables.get()));
    // A second prepare() replaces the services, so a pointer that getServices() returned earlier
    // must not be used after it.
    m_services = std::make_unique<ExportServices>(m_router, m_job, *m_context);
    m_context->setPageNumber(1);
    m_context->setTotalPageCount(std::nullopt, 1);
    // Stored totals are copied as they are. Without them the observer is told of the first record,
    // if there is one.
    if (start.runningTotals)
        m_context->getRecordObserver()->copyValues(*start.runningTotals);
    else if (!m_context->isEndOfData())
        TRY(m_context->notifyRecordObserver());
    return success;
}

// A view begins with the values that its first page has.
PFPageStartInfo RecordExportDriver::findStart() const
{
    PFInfoList& pages = PFInfoList::of(m_source->getReportDocument());
    // A subreport looks up no stored pages and so begins with an empty start, as does a report
    // without a matching entry.
    const PFInfo* own = m_isSubreport ? nullptr : pages.findPFInfo(*m_source.get(), &m_router.getReportParameters());
    return own ? *own->findPageStart(1) : PFPageStartInfo();
}

KTCode RecordExportDriver::run()
{
    // If the total page count is needed and the format answers with more than 0, the records are
    // sent twice: once while counting, and again from the start in a new job with the count known.
    if (!m_isSubreport && m_source->getDefinitionInterface().needsTotalPageCount()
        && m_library.call(qpf::getPageCount, m_job) > 0) {
        m_router.pageCount = ExportRouter::PageCount::counting;
        TRY(sendRecords());
        m_router.pageCount = ExportRouter::PageCount::known;
        TRY(prepare());
        TRY(check(m_library.call(qpf::startJob, m_job, &m_callbacks)));
    }
    return sendRecords();
}

// A report without records sends one empty record, so that the format still writes its headers and footers.
KTCode RecordExportDriver::sendRecords()
{
    if (m_context->isEndOfData())
        m_context->markGroupBoundaries();
    // The loop ends through isLast, which sendRecord() sets for the empty record too. It is tested
    // before advancing, so the context never moves past the last record.
    for (std::uint32_t count = 1;; ++count) {
        TRY(sendRecord());
        if (!m_isSubreport)
            TRY(reportProgress(m_services->position.isEmpty ? 0 : count));
        else if (m_router.isCancelled())
            return codes::userCancelled;
        if (m_services->position.isLast)
            return success;
        TRY(recordExportError(m_context->advanceRecord()));
    }
}

// Needs m_unsupportedGrid to be set. The export fails only if the grid yields a view at the
// current record.
KTCode RecordExportDriver::refuseGridValues() const
{
    if (!TRY_AS(codes::exportFailed, PFGridView::fetch(*m_unsupportedGrid, *m_context)))
        return success;
    const KTString reason = KTString::fromStringTable(codes::gridsNotSupportedInFormat);
    return KTRStoreError(codes::exportFailed, {}, reason);
}

KTCode RecordExportDriver::sendRecord()
{
    QPFPositionRecord& position = m_services->position;
    position.recordNumber = m_context->getRecordNumber();
    position.isEmpty = m_context->isEndOfData();
    position.isLast = position.isEmpty || m_context->isOnLastRecord();
    position.collapsedLevel = m_context->getRecordGroupLevel().value_or(QPFPositionRecord::none);

    // The number of shown groups from that level inwards. Level 0, the report, counts as the outermost group.
    const int shownGroups = std::min<int>(m_groupCount, position.collapsedLevel - 1);
    // With 3 groups, level 2 gives 3 - 2 + 1 = 2, and level 0 is raised to 1 and gives 3. If only
    // 1 group is shown, level 3 would give -1, which becomes 0.
    auto countGroupsFrom = [](int level, int groups) {
        return static_cast<std::uint16_t>(std::max(groups - std::max(level, 1) + 1, 0));
    };
    auto countFrom = [&](int level) { return countGroupsFrom(level, shownGroups); };
    const bool isFirst = position.isEmpty || m_context->isOnFirstRecord();
    position.groupsStarting = isFirst ? countFrom(0)
        : m_context->isGroupStart()   ? countFrom(m_context->getGroupStartLevel())
                                      : 0;
    position.groupsEnding = position.isLast ? countFrom(0)
        : m_context->isGroupEnd()           ? countFrom(m_context->getGroupEndLevel())
                                            : 0;

    const bool isCollapsed = position.collapsedLevel != QPFPositionRecord::none;
    // A collapsed record inside its groups changes nothing that is shown, so the format isn't
    // called. The first and last records always go on.
    if (isCollapsed && !isFirst && !position.isLast && position.groupsStarting == 0 && position.groupsEnding == 0)
        return success;
    if (m_unsupportedGrid && (position.groupsEnding > 0 || position.isLast))
        TRY(refuseGridValues());
    m_services->updatePageNumber();
    if (m_output == SubreportOutput::omitted)
        return m_services->passAreas(isFirst);
    if (m_library.has(qpf::processRecordEx))
        return check(m_library.call(qpf::processRecordEx, m_job, &position));
    // The older function gets the count without regard to collapsing. With 3 groups, collapsed
    // level 2 and an end at level 1, groupsEnding is 1 but endingPairs is 3.
    const std::uint16_t endingPairs = position.isLast ? m_groupCount // the hidden ones too
        : m_context->isGroupEnd()                     ? countGroupsFrom(m_context->getGroupEndLevel(), m_groupCount)
                                                      : std::uint16_t {0};
    return check(m_library.call(qpf::processRecord, m_job, endingPairs, position.isLast != 0));
}

} // namespace

std::unique_ptr<ExportDriver> createRecordExportDriver(ExportRouter& router)
{
    return std::make_unique<RecordExportDriver>(router, *router.getDataSource(), router.getFormatJob());
}

// The driver lives only for this call, and its services end with it.
KTCode exportSubreportRecords(ExportRouter& router, DSDataSourceBase& source, QPFJob* job, SubreportOutput output)
{
    return RecordExportDriver(router, source, job).processSubreport(output);
}

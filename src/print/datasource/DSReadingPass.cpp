/*
 * Brings the data of a data source up to date level by level: it loads saved data or reads rows
 * from the database, then makes formula values, filter, order and totals where they are missing.
 * run takes the levels in a fixed order and skips those that m_data.valid marks as complete, so it
 * can return early and be called again. A database row passes from m_rows into m_record, through
 * m_examiner and the totaller, and into m_data.records. While m_rows is open, run goes on with
 * that reading instead of beginning another. Results go straight into the data of the source.
 */
#include "print/datasource/DSReadingPass.h"

#include "data/DBDatabaseDefinition.h"
#include "data/reading/DBDatabaseQuery.h"
#include "ktlib/base/KTScope.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "main/OptionGroups.h"
#include "messages/datasource.h"
#include "messages/ktlib.h"
#include "print/datasource/DSDataSource.h"
#include "print/datasource/DSErrors.h"
#include "print/datasource/DSFormulaContexts.h"
#include "print/datasource/DSRowSource.h"
#include "print/datasource/DSSourceQuery.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "print/graphics/PFObjectInstanceManager.h"
#include "print/parameters/DSDataSourceParameters.h"
#include "print/saveddata/SRSavedRecords.h"
#include "print/state/DSReportState.h"
#include "print/status/DSStatusSink.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/containers/definition/RDReportAlert.h"
#include "reportdef/containers/document/DSPerformanceStatistics.h"
#include "reportdef/fieldmgr/formulas/RDEvaluation.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"

// One record object serves the whole pass, and a row is read into it over the one before. What
// must last has to be stored in m_data.records.
DSReadingPass::DSReadingPass(DSDataSource& source)
    : m_source(source)
    , m_data(source.m_data)
    , m_record(SRRecord::create(source))
{
}

DSReadingPass::~DSReadingPass()
{
    closeRows();
    if (!m_data.valid.totals || m_data.isPartial)
        m_source.clearTriggeredAlerts(); // Those of some records would pass for all.
    // finishReading empties this list, so sets are found here only if the reading didn't get that
    // far. An owner that has been destroyed meanwhile is skipped.
    for (const auto& [owner, pictures] : m_formerPictures) {
        if (const auto present = owner.lock())
            present->swap(*pictures);
    }
}

// Each step depends on those above it: the filter needs records, sorting needs the filter, and
// totals need the final order. A stop isn't an error. It leaves the flag of the unfinished level
// false, and the next call takes up the work there.
KTCode DSReadingPass::run(DSStatusSink* sink, std::uint32_t stopRecord)
{
    const DSRecordVisit visit(m_source.getContexts().getReadingContext(), m_record.get());
    // Changing the source to database keeps a later call from coming here and throwing away the
    // totals made so far. All records are then totalled in one go, whatever stopRecord the caller
    // gave.
    if (m_data.source == DSReadData::Source::packed) { // it was packed without its totals
        m_data.source = DSReadData::Source::database;
        m_data.valid.totals = false;
        m_data.recordsTotalled = 0;
        stopRecord = DSDataSource::allRecords;
    } else if (m_data.isDormant()) {
        TRY(loadSavedData(sink));
    }
    // Open rows mean that an earlier call was interrupted in the middle of the reading. Beginning
    // again would run the query twice and lose the records read so far.
    if (!m_data.valid.records && !m_rows) {
        m_source.checkForInterruption(DSDataSource::Poll::now);
        if (m_source.getParent() && !m_source.isStopped())
            TRY(readParent(sink));
        // An alert view has taken over its parent's records in readParent and runs no query. A
        // drill-down has a parent too, but reads its own rows.
        if (!m_source.isAlertView() && !m_source.isStopped())
            TRY_AS(codes::beginReadingFailed, beginReading(sink));
    }
    // Asked only after beginReading, which calls decideTwoPasses. With two passes no record can be
    // given out before all are read, so the caller's stopRecord is overruled.
    if (m_source.needsTwoPasses() && !m_data.valid.all()) {
        const DiagnosticLogger log(u"Two passes needed, first not finished");
        stopRecord = DSDataSource::allRecords;
    }
    if (m_rows)
        TRY_AS(codes::readLoopFailed, regenerateSavedRecords(sink, stopRecord));
    // The rows aren't all read yet. m_rows stays open for the next call, and the levels below must
    // not start on incomplete records.
    if (!m_data.valid.records)
        return success;

    // A reading that has just finished has set both flags, so this walk is for records that were
    // there before, such as after a changed formula or selection.
    if (!(m_data.valid.formulas && m_data.valid.filter) && !m_source.isStopped()) {
        m_hasRecycled = m_data.source == DSReadData::Source::database && !m_source.isAlertView();
        TRY_AS(codes::recycleFailed, recycleRows(sink));
    }
    if (!m_data.valid.sort && !m_source.isStopped())
        TRY_AS(codes::sortRecordsFailed, sortSavedRecords(sink));
    // If the totaller already took part in the walk above, this only finishes the totals and
    // evaluates the group alerts. Otherwise it goes through the records in view order.
    if (!m_data.valid.totals && !m_source.isStopped())
        TRY_AS(codes::recycleTotalsFailed, totalInViewOrder(sink, stopRecord));
    return success;
}

KTCode DSReadingPass::loadSavedData(DSStatusSink* sink)
{
    DiagnosticLogger log(u"Load saved data");
    if (sink) {
        sink->showLoadingSavedRecords();
        if (m_data.view.hasOrder())
            sink->showLoadingIndex();
    }
    const DSRecordForm& form = m_source.getRecordForm();
    if (const KTCode code = m_data.view.prepareForReading(m_data.records->getBatchDivision(*form.layout));
        code.failed()) {
        log.addInformation(u"Error occurred, invalidating data source");
        // With this flag cleared, a later run reads the database again instead of relying on the
        // saved records.
        m_data.valid.records = false;
        return withCause(codes::savedDataFailed, code);
    }
    if (!m_data.storedTotaller)
        return success;

    // Totals that can't be read are computed again.
    auto totaller = DSTotaller::reloadTotaller(
        *m_data.storedTotaller, form.totallerInfo, m_source, m_source.getDataSourceManager().getTempStorage(), sink);
    if (totaller.failed()) {
        KTRIgnoreError();
        m_source.invalidateTotaller();
        return success;
    }
    m_data.totaller = totaller.take();
    // isDormant stays true as long as this is set, so it is cleared only once the loaded totaller
    // is in place.
    m_data.storedTotaller.reset();
    return success;
}

// --- Reading from the database

// Pictures from files and addresses belong to the records that they were fetched for. A report may stay open for
// months, show others in each run, and be saved in between. If this reading fails, the former records are used again.
void DSReadingPass::setPicturesAside()
{
    for (const DataSourceManager* manager : m_source.getDataSourceManager().getAllManagers()) {
        PFObjectInstanceManager* pictures = PFObjectInstanceManager::find(manager->getDocument());
        if (!pictures)
            continue;
        // Swapping the contents with a new, empty set leaves the manager itself in place, so
        // pointers to it stay valid. The weak pointer doesn't keep a manager alive that goes away
        // during the reading.
        m_formerPictures.emplace_back(
            pictures->weak_from_this(), std::make_unique<PFObjectInstanceManager>(manager->getDocument()));
        m_formerPictures.back().second->swap(*pictures);
    }
}

KTCode DSReadingPass::beginReading(DSStatusSink* sink)
{
    DiagnosticLogger log(u"Begin reading from database");
    RDReportDocument& document = m_source.getReportDocument();
    DataSourceManager& manager = m_source.getDataSourceManager();
    DSReportState& state = *m_source.getReportState();
    DSRunConstants& constants = m_source.getConstants();
    DSPerformanceStatistics::beginQuery(document);
    const DSPerformanceTimer timer(document, DSPhase::query);
    std::vector<RDFieldDefinition*> constantFields = state.getConstantDatabaseFields();
    // With dummy rows the plan stays like this: they count as selected, and the examiner doesn't
    // apply the selection to them.
    DSQueryPlan plan {.isSelected = true};
    m_data.source = DSReadData::Source::database;
    m_data.origin.rows = state.getQueriedRows();
    if (manager.isUsingDummyValues()) {
        m_rows = DSRowSource::makeDummyRows(*m_record, constantFields, constants.values);
    } else {
        if (sink)
            sink->showAccessingDatabase();
        const RDReportDefinition& definition = m_source.getDefinitionInterface().getDefinition();
        DBDatabaseQuery query(DBDatabaseDefinition::of(definition));
        if (m_source.isCancelled()) // The new query has cleared a request that came just before it.
            return KTRStoreError(codes::userCancelled);
        plan = TRY(setUpQuery(m_source, query));
        log.addInformation(u"Push record selection to server", plan.isSelected);
        if (!canApplySelection(m_source, plan))
            return KTRStoreError(codes::notSupported);
        DBRunOptions options {.isCaseInsensitive = !definition.isCaseSensitive()};
        // The query runs asynchronously only if the report asks for it, there is something to
        // read, and the database is able to do it.
        if (definition.options.enableAsyncQuery && !query.hasNothingToRead())
            options.isAsynchronous = TRY(query.getDefinition().checkCapability(DBCapability::executeAsynchronously));
        m_rows = TRY(DSRowSource::openQuery(query, options, *m_record, constantFields, constants.values));
        // The plan says what the database was to do, the query what it really does, and both must
        // hold. If the selection was planned but the query doesn't have selected rows, isSelected
        // becomes false and the examiner tests each row itself.
        plan.isSorted &= query.hasSortedRows;
        plan.isSelected &= query.hasSelectedRows;
        // This covers what the query leaves out. takeRow sets the same flag when the examiner
        // rejects a row here.
        m_data.origin.lacksRejectedRows = plan.restrictsRows || query.nothingToRead;
        m_data.origin.lacksOriginalOrder = plan.hasSortedRows;
        m_data.origin.selection =
            state.getAppliedSelection(constants.describeSpecialValues(DSSurroundings::selections));
    }

    m_source.stampDataDate();
    m_source.numberReading();
    m_data.origin.surroundings = constants.describeSurroundings();
    if (!constantFields.empty())
        TRY(constants.evaluateFormulas());
    DSFormulaContexts& contexts = m_source.getContexts();
    // Variables start from the values that the constants left. recycleRows begins from the same
    // ones, so a second walk doesn't go on from the end of the first.
    TRY(contexts.restoreVariables(contexts.getReadingVariables(), constants.variables.get()));
    m_examiner.emplace(
        m_source, plan.isSelected ? DSRowExaminer::Selection::doneByDatabase : DSRowExaminer::Selection::needed);

    m_data.origin.isPreSorted = plan.isSorted;
    // Without sort keys the order of reading is the final one, so nothing is left to sort. The
    // totaller created below is told the same, as it must know whether the records of a group
    // arrive together.
    m_data.valid.sort = plan.isSorted || m_source.getRecordForm().keys.isEmpty();
    m_source.decideTwoPasses();
    // A new object rather than an emptied one, because alert views may still share the former
    // records.
    m_data.records = std::make_shared<SRSavedRecords>(manager.getTempStorage());
    // A drill-down, or a subreport with other records beside these, doesn't replace everything
    // that is shown. The pictures of the other records are still needed then.
    if (!m_source.isDrillDown() && !(manager.isSubreport() && manager.hasRecordsBesides(m_source)))
        setPicturesAside();
    return createTotaller(m_data.valid.sort ? DSTotaller::Input::sorted : DSTotaller::Input::unsorted);
}

KTCode DSReadingPass::regenerateSavedRecords(DSStatusSink* sink, std::uint32_t stopRecord)
{
    DiagnosticLogger log(u"Regenerating saved records");
    const DSPerformanceTimer timer(m_source.getReportDocument(), DSPhase::reading);
    // Record numbers start at 0, hence "<=": with stopRecord 4 the loop ends when recordsTotalled
    // is 5, after records 0 to 4. Rejected rows don't count, so many more rows may be read.
    while (m_data.recordsTotalled <= stopRecord) {
        if (m_source.checkForInterruption() || m_source.isHalted())
            return success;
        // The user has cancelled but wants the rows read so far. They are finished like a complete
        // reading, with isPartial as the mark.
        if (m_source.usesPartialData()) {
            log.addInformation(u"Cancelled");
            m_data.isPartial = true;
            return finishReading(sink);
        }
        KTResult<bool> hasRow = m_rows->fetchNextRow();
        if (hasRow.failed() && m_source.isCancelled() && !m_source.checkForInterruption()) {
            KTRIgnoreError(); // The cancel has stopped the query, and the rows so far are to be used.
            // Goes back to the checks at the top of the loop, where usesPartialData can end the
            // reading properly.
            continue;
        }
        if (!TRY_AS(codes::readNextRecordFailed, std::move(hasRow)))
            return finishReading(sink);
        // Counted before the row is examined, since finishReading compares the number with the
        // limit on rows read, not on rows kept.
        ++m_data.recordsRead;
        TRY(takeRow());

        if (sink && isProgressDue()) {
            // The row count may be lower than what has been read already. With a count of 0 and
            // 300 rows read, the total shown is 300, so progress doesn't exceed it.
            const std::uint32_t total = std::max(m_rows->getRowCount(), m_data.recordsRead);
            sink->showReadingRecords(m_data.recordsTotalled, m_data.recordsRead, DSRecordSource::database);
            sink->setTotal(total);
            sink->setProgress(m_data.recordsRead, total);
        }
    }
    return success;
}

// Memos and pictures are fetched only for rows that are kept, unless a formula needs them earlier.
KTCode DSReadingPass::takeRow()
{
    const bool readsMemoFirst = m_source.getReportState()->readsMemoFirst();
    if (readsMemoFirst)
        m_rows->fetchLongValues();
    if (!TRY(m_examiner->examine(*m_record))) {
        m_data.origin.lacksRejectedRows = true;
        return success;
    }
    if (!readsMemoFirst)
        m_rows->fetchLongValues();
    // The totaller comes before the storing, because it supplies the keys of groups in original
    // order, which are saved with the formula values.
    TRY(totalRecord());
    return m_data.records->addRecord(*m_record);
}

// What subreports have shown for former records goes with these. The views that a host has opened would keep both, also
// in a file that is saved now. Each finds its data again when it is asked for.
static void releaseFormerViews(DSDataSourceBase& source)
{
    // Only the data source that the main report shows at present may clear up. For a drill-down or
    // subreport the function returns without releasing anything.
    const DSDataSourceRefList& references = source.getDataSourceManager().getReferences();
    const DSDataSourceRef* present = references.findRef(source.getReportDocument().getMainReport());
    if (!present || present->getBoundDataSource() != &source)
        return;
    for (const auto& reference : references.getAll()) {
        // Climbs to the outermost parent, so that a drill-down or alert view made from this source
        // is recognized as belonging to it and stays bound.
        const DSDataSourceBase* shown = reference->getBoundDataSource();
        while (shown && shown->getParent())
            shown = shown->getParent();
        if (shown != &source && !reference->isHeld())
            reference->bindDataSource(nullptr);
    }
    source.releaseSubreportDataSources(DSDataSourceBase::Release::ofEarlierReadings);
}

KTCode DSReadingPass::finishReading(DSStatusSink* sink)
{
    m_examiner->releaseParameterLists();
    const std::int32_t limit = getDatabaseOptionGroup().maxRecordsToRead;
    // With a limit of 500, a reading of 500 rows is marked even if the database holds no more,
    // because that can't be told from here; 499 rows aren't marked. A limit of 0 or less means
    // that there is none.
    m_data.origin.lacksRowsBeyondLimit = limit > 0 && std::cmp_greater_equal(m_data.recordsRead, limit);
    closeRows();
    // The new records are kept from here on, also after a partial reading, so the destructor must
    // find nothing to restore.
    m_formerPictures.clear();
    // A partial reading doesn't release the former data or the views made from it.
    if (!m_data.isPartial) {
        m_source.m_former.reset();
        m_source.releasePredecessor();
        releaseFormerViews(m_source);
    }
    m_data.records->finishReading();
    // takeRow stored only rows that passed the selection, so the filter is valid without a walk.
    m_data.valid.records = m_data.valid.filter = true;
    DiagnosticLogger log(u"Finished running the first pass");
    log.addInformation(u"Have valid saved records", u"Don't eval record selection");
    if (sink) {
        sink->showReadingRecords(m_data.recordsTotalled, m_data.recordsRead, DSRecordSource::database);
        sink->setTotal(m_data.recordsTotalled);
        // One of one shows the work as complete even when no record was read, where the counts
        // would give zero of zero.
        sink->setProgress(1, 1);
    }
    return finishFormulas();
}

void DSReadingPass::closeRows()
{
    // finishReading has normally closed the rows before the destructor calls this again.
    if (!m_rows)
        return;
    KTDoIfPossible([this] { // The destructor calls this.
        DiagnosticLogger log(u"End reading from database");
        log.addInformation(u"Total records read", static_cast<std::int32_t>(m_data.recordsRead));
    });
    m_rows.reset();
}

// --- Totalling

KTCode DSReadingPass::createTotaller(DSTotaller::Input input)
{
    // A drill-down reads one group, and takes the totals of the groups around it from its parent.
    std::vector<DSRestoredGroup> outerGroups;
    if (DSDataSourceBase* parent = m_source.isOwnDrillDownView() ? m_source.getParent() : nullptr) {
        // The parent must have its groups before the path of this drill-down can be looked up in
        // them. If the path isn't found, outerGroups stays empty.
        TRY(parent->startBackgroundProcessing());
        auto group =
            TRY_AS(codes::createTotallerFailed, parent->getGroupIteratorForPath(m_source.getDrillDownGroupPath()));
        if (group)
            outerGroups = TRY_AS(codes::createTotallerFailed, group->collectPathSummaryValues());
    }
    m_data.totaller = DSTotaller::create(m_source.getRecordForm().totallerInfo, input, m_source,
        m_source.getDataSourceManager().getTempStorage(), std::move(outerGroups));
    // The count is also the position in totalInViewOrder, so a new totaller has to start with it
    // at 0. Alerts are raised again during the new walk, and keeping the old ones would list them
    // twice.
    m_data.recordsTotalled = 0;
    m_source.clearTriggeredAlerts();
    return success;
}

KTCode DSReadingPass::totalRecord()
{
    if (m_data.totaller)
        TRY_AS(codes::totalRecordFailed, m_data.totaller->addRecord(*m_record));
    // Counted even without a totaller, since stopRecord and the progress display depend on it.
    ++m_data.recordsTotalled;
    // Once dropped, the totaller is missing for the rest of this walk, and records are only
    // examined, counted and stored. With active record alerts it is kept, and the alerts are
    // evaluated as the records pass.
    if (m_data.totaller && m_data.totaller->prefersSortedRecords() && m_examiner->getAlerts().empty())
        m_data.totaller.reset(); // totalInViewOrder makes another one
    for (RDReportAlert* alert : m_examiner->getAlerts())
        TRY(evaluateAlert(*alert, m_source.getContexts().getReadingContext()));
    return success;
}

KTCode DSReadingPass::finishFormulas()
{
    // Must run right after the last record, while the variables still hold what that record left
    // in them.
    m_data.variables = TRY(m_source.getContexts().captureReadingVariables());
    m_data.valid.formulas = true;
    return success;
}

KTCode DSReadingPass::evaluateAlert(RDReportAlert& alert, DSDataContext& context)
{
    const KTResult<bool> isTriggered = testCondition(*alert.getConditionFormula(), context);
    if (isTriggered.failed()) {
        const KTString place = KTString::fromMessage(codes::alertPlace, {alert.getName()});
        return KTRStoreError(codes::readingFormulasFailed, isTriggered.code(), place);
    }
    if (!*isTriggered)
        return success;
    // The message is only a view of a text, so this string has to live until alertMessage is
    // assigned below.
    const KTString defaultMessage = alert.getDefaultMessage();
    std::u16string_view message = defaultMessage.view();
    if (RDFormulaFieldDefinition* formula = alert.getMessageFormula(); formula && !formula->getText().isEmpty()) {
        if (!formula->hasCode())
            TRY(formula->check());
        // Asked again because check may succeed without producing code. The default message then
        // stays.
        if (formula->hasCode())
            TRY(formula->evaluateText({&context}, message));
    }
    alert.alertMessage = message;
    m_source.addTriggeredAlert(alert, alert.alertMessage);
    return success;
}

KTCode DSReadingPass::evaluateGroupAlerts()
{
    if (m_source.getParameters().hasAlerts())
        return success;
    KTRef<SRRecord> record;
    for (RDReportAlert* alert : getActiveAlerts(m_source.getDefinitionInterface().getDefinition())) {
        auto level = static_cast<std::uint16_t>(alert->getEvaluationLevel());
        // Record alerts were evaluated in totalRecord. A level that the totaller doesn't have has
        // no groups to go through.
        if (alert->isRecordLevel() || level >= m_data.totaller->getTotallerInfo().getNLevels())
            continue;
        if (!record)
            record = SRRecord::create(m_source);
        auto evaluateAt = [&](std::uint32_t recordNumber) -> KTCode {
            m_data.totaller->setRecordGroupFlags(recordNumber, *record);
            DSDataContext& context = m_source.getContexts().getVisitingContext();
            const DSRecordVisit visit(context, record.get());
            // A group that the group selection hides raises no alert. The end of data isn't
            // tested, as there is no record to select.
            const bool isShown = record->isEndOfData || TRY(m_source.testGroupSelection(*record));
            return isShown ? evaluateAlert(*alert, context) : success;
        };
        if (level == 0 && m_data.totaller->getRecordCount() == 0)
            TRY(evaluateAt(0)); // "Count ({orders.id}) = 0" is about the records that are missing
        // The alert is evaluated at the last record of each group of the level. A group that
        // starts at record 10 and has 5 records is visited at 10 + 5 - 1 = 14.
        for (auto group = TRY(m_data.totaller->getNodeForRecord(level, 0)); group; group = group->getNextInLevel())
            TRY(evaluateAt(group->getFirstRecordNumber() + group->getRecordCount() - 1));
    }
    return success;
}

// --- Progress

bool DSReadingPass::isProgressDue()
{
    using namespace std::chrono_literals;
    constexpr auto progressInterval = 500ms;
    constexpr std::uint32_t callsPerClockReading = 16;

    // This is called for each record, so the clock is read only on calls 0, 16, 32 and so on. The
    // others return without that cost.
    if (m_progressPollCount++ % callsPerClockReading != 0)
        return false;
    auto now = std::chrono::steady_clock::now();
    if (now - m_lastProgress <= progressInterval)
        return false;
    m_lastProgress = now;
    return true;
}

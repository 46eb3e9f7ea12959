// The first pass, and the supply of records to data contexts.

#include "data/DBDatabaseDefinition.h"
#include "data/reading/DBDatabaseQuery.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "messages/datasource.h"
#include "messages/ktlib.h"
#include "print/datasource/DSDataSource.h"
#include "print/datasource/DSErrors.h"
#include "print/datasource/DSReadingPass.h"
#include "print/datasource/DSRowSource.h"
#include "print/datasource/context/DSDataContext.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "print/saveddata/SRSavedRecords.h"
#include "print/state/DSReportState.h"
#include "print/status/DSStatusSink.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/containers/document/DSPerformanceStatistics.h"
#include "reportdef/fieldmgr/totals/RDGroupOptions.h"

using namespace std::chrono_literals;

// --- Giving out records

KTCode DSDataSource::getRecord(std::uint32_t& number, SRRecord& record, DSStatusSink* sink, DSRecordWalk& walk)
{
    sink = chooseSink(sink);
    // Tells the caller afterwards whether the walk ended because it reached its limit without
    // finding a shown record.
    walk.leftRange = false;
    // The groups that a rejected record starts are started by the next record that is shown.
    std::optional<std::uint16_t> carriedLevel;
    // Each turn makes one record available and tests it. The number is changed in place, so on
    // return it names the record that was found or the one where the walk ended.
    while (true) {
        if (const KTCode code = makeRecordAvailable(number, sink); code.failed())
            return withCause(codes::getRecordFailed, code);
        record.setDataSource(*this);
        record.clearPosition();
        record.recordNumber = number;
        // With no totaller there are no group flags to set, and after a halt no more records come;
        // both cases are reported as end of data below, with a success code.
        if (!m_totaller || m_isHalted)
            break;
        m_totaller->setRecordGroupFlags(number, record);
        if (record.isEndOfData)
            break;

        if (carriedLevel)
            record.setGroupStartLevel(
                record.isGroupStart ? std::min(*carriedLevel, record.groupStartLevel) : *carriedLevel);
        if (TRY_AS(codes::getRecordFailed, isShown(record, walk)))
            return success;
        // The level stored here already includes what was carried in. If a rejected record starts
        // level 1 and the next starts level 2, the next gets min(1, 2) = 1. Walking backward, the
        // next record visited lies before the rejected one, so nothing is carried.
        if (record.isGroupStart && walk.isForward)
            carriedLevel = record.groupStartLevel;

        // The limit is inclusive and tested after the record was rejected. With limit 20, record
        // 20 is still examined. Going backward, number 0 always meets the test, so the decrement
        // below can't wrap around.
        walk.leftRange = walk.isForward ? number >= walk.limit : number <= walk.limit;
        if (walk.leftRange || checkForInterruption())
            break;
        walk.isForward ? ++number : --number;
    }
    record.clearPosition();
    record.recordNumber = number;
    record.isEndOfData = true;
    return success;
}

// Runs the first pass only as far as this record needs. The comparison with the totalled count is
// made in 64 bits so that adding 1 can't wrap, and the read-ahead is cut to allRecords - number
// for the same reason. With 10 records totalled, asking for number 9 reads on, while number 8
// doesn't.
KTCode DSDataSource::makeRecordAvailable(std::uint32_t number, DSStatusSink* sink)
{
    if (m_valid.all() && !m_needsLoading) [[likely]]
        return success;
    // A failure is kept, so later requests get the same code without a new attempt.
    if (m_failure.failed())
        return m_failure;
    // The record after it is needed too, to know whether a group ends.
    if (m_needsLoading || std::uint64_t {number} + 1 >= m_recordsTotalled || !m_valid.sort)
        TRY(doFirstPass(sink, number + std::min(readAhead, allRecords - number)));
    // Some reports need values of a whole group before its first record is used, so reading goes
    // on until that group is complete.
    const std::uint16_t level = m_state->getLookAheadLevel();
    return level == DSReportState::noLookAhead ? success : readUntilGroupIsComplete(level, number, sink);
}

// Extends the pass by readAhead records at a time, so that a small group doesn't cost a full read.
// The loop also ends when everything is valid, when there is no totaller or when the run is
// stopped, so success doesn't prove that the group is complete.
KTCode DSDataSource::readUntilGroupIsComplete(std::uint16_t level, std::uint32_t number, DSStatusSink* sink)
{
    while (!m_valid.all() && m_totaller && !isStopped() && !m_totaller->isGroupComplete(level, number))
        TRY(doFirstPass(sink, m_recordsTotalled + readAhead));
    return success;
}

KTResult<DSTotaller*> DSDataSource::getTotaller()
{
    // While a pass is running, doFirstPass would refuse the nested call, so the present totaller
    // is returned as it is. The result may be null.
    if (m_needsLoading && !m_isBusy)
        TRY(doFirstPass(getStatusSink(), allRecords));
    return m_totaller.get();
}

KTCode DSDataSource::readStoredParts(SRRecord& record)
{
    // The record holds a position in the view, which order and filter turn into a saved row. A
    // position without a row is handled like an unreadable record.
    std::optional<SRRow> row = m_view.mapPosition(record.getViewPosition());
    if (!row || !m_savedRecords)
        return noteDamage(KTRStoreError(codes::getRecordFailed));
    return noteDamage(m_savedRecords->readRecord(*row, record));
}

// Saved records that can't be read fail this run. The next one reads the database again, unless it was only that
// the disk had no room to expand them.
KTCode DSDataSource::noteDamage(KTCode ofReading)
{
    // Only records whose reading was completed are marked as damaged; the code itself is passed on
    // unchanged in both cases.
    if (ofReading.failed() && ofReading != codes::diskFull && m_valid.records) [[unlikely]]
        m_isDamaged = true;
    return ofReading;
}

KTCode DSDataSource::computeSummaries(SRRecord& record, std::uint16_t level)
{
    // Until a one-pass run has read everything, positions and record numbers are the same.
    if (!m_isBusy)
        TRY(readUntilGroupIsComplete(level, record.getViewPosition(), getStatusSink()));
    // The record that the pass itself is working on is left alone, since its group is still being
    // totalled.
    if (!m_totaller || &record == m_record.get())
        return success;
    std::optional<DSGroupNodeRef> group = TRY(m_totaller->getNodeForViewPosition(level, record.getViewPosition()));
    return group ? group->copySummaryValuesToRecord(record) : success;
}

KTResult<KTString> DSDataSource::getGroupName(SRRecord& record, std::uint16_t level, const RDGroupOptions& options)
{
    const RDFieldDefinition* field = options.getConditionField();
    // Records of one group may give different names here, so the name is taken from the group's
    // node and is the same whichever record asks. Other names are computed from the record.
    const bool mayDiffer = options.groupNameMode != 0 || (field && isTextType(field->getValueType()));
    if (mayDiffer && m_totaller && &record != m_record.get()) {
        if (std::optional<DSGroupNodeRef> group =
                TRY(m_totaller->getNodeForViewPosition(level, record.getViewPosition())))
            return group->getGroupName();
    }
    // Also reached when the totaller has no node for this position.
    KTString name;
    TRY(record.getGroupNameText(options, name));
    return name;
}

// --- The passes

// Works until the record with that number is totalled. A cancel or a halt is no error, but undoes the unfinished work.
KTCode DSDataSource::doFirstPass(DSStatusSink* sink, std::uint32_t stopRecord)
{
    // The first failure is final until it is cleared elsewhere; this function doesn't retry.
    if (m_failure.failed())
        return m_failure;
    // A halted source reports success without doing work, so callers have to check whether their
    // record has been reached.
    if ((m_valid.all() && !m_needsLoading) || m_isHalted)
        return success;
    // A pass can't be started from inside another one, because both would use the same record,
    // totaller and counters.
    if (m_isBusy || !m_totallerInfo)
        return KTRStoreError(codes::notSupported);

    DiagnosticLogger log(u"Do First Pass");
    log.addInformation(u"stopRecord", static_cast<std::int32_t>(stopRecord));
    if (!m_valid.all())
        log.addInformation(u"Marking first pass as NOT finished");
    KTCode code;
    m_isBusy = true;
    // Exceptions become a code, so that m_isBusy is reset and the cleanup below runs on that path
    // too.
    try {
        if (!m_record)
            m_record = SRRecord::create(*this);
        const Visit visit(getReadingContext(), m_record.get());
        code = runPasses(sink, stopRecord);
    } catch (...) {
        code = KTRStoreException();
    }
    m_isBusy = false;

    // A discard requested during the pass is carried out only now, when nothing is using the data
    // any longer. The exchange clears the request so that it is done once.
    if (std::exchange(m_isDiscardPending, false))
        invalidateDataSource();
    // Halting leaves code successful, so it is tested separately. Clearing m_areChangesChecked
    // also keeps canPack from accepting this source.
    if (code.failed() || isStopped()) {
        log.addInformation(code.failed() ? u"Data source doing error cleanup" : u"halt background processing");
        abandonPass();
        m_areChangesChecked = false;
    }
    // When the user has cancelled, that is reported in place of the error that the cancel caused
    // in the query.
    if (code.failed())
        m_failure = isCancelled() ? KTRStoreError(codes::userCancelled) : withCause(codes::firstPassFailed, code);
    else if (m_valid.all())
        log.addInformation(u"Marking first pass as finished");
    releaseWorkspace();
    return m_failure;
}

// A report may hold a data source for each of many subreports, so those that are complete keep only what is read.
void DSDataSource::releaseWorkspace()
{
    // An unfinished pass needs its record, formulas and context again at the next call.
    if (!m_valid.all())
        return;
    m_record = {};
    m_pass.reset();
    // The context is kept if its variables hold anything, because these values can't be recovered
    // from the saved records alone.
    if (m_readingContext && !getReadingVariables().hasValues() && getReadingVariables().libraryStates.empty())
        m_readingContext = {};
}

// Works through the stages in order: load or open, read, formulas and filter, sort, totals. Each
// is skipped when its validity flag is set, which lets a later call continue where the last one
// paused. A stage that is stopped leaves its flag unset and still returns success.
KTCode DSDataSource::runPasses(DSStatusSink* sink, std::uint32_t stopRecord)
{
    if (m_needsLoading && m_isFromFile) {
        TRY(loadSavedData(sink));
    } else if (m_needsLoading) { // it was packed without its totals
        // Clearing the totals flag makes the last stage total the saved records again, from the
        // first to the last.
        m_needsLoading = m_valid.totals = false;
        m_recordsTotalled = 0;
        stopRecord = allRecords;
    }
    // Rows that are already open belong to a reading that paused at its stop record, so the query
    // isn't run a second time.
    if (!m_valid.records && !m_rows) {
        checkForInterruption(Poll::now);
        if (getParent() && !isStopped())
            TRY(readParent(sink));
        // An alert view shows the records of its parent, which readParent has just taken over, so
        // it has no query of its own.
        if (!isAlertView() && !isStopped())
            TRY_AS(codes::beginReadingFailed, beginReading(sink));
    }
    // Formulas of the second pass may need results over all records, so pausing early isn't
    // possible.
    if (m_needsTwoPasses && !m_valid.all()) {
        const DiagnosticLogger log(u"Two passes needed, first not finished");
        stopRecord = allRecords;
    }
    if (m_rows)
        TRY_AS(codes::readLoopFailed, regenerateSavedRecords(sink, stopRecord));
    // Reading has paused or was stopped. The stages below walk over the complete set of saved
    // records and have to wait.
    if (!m_valid.records)
        return success;

    if (!(m_valid.formulas && m_valid.filter) && !isStopped())
        TRY_AS(codes::recycleFailed, recycleRows(sink));
    if (!m_valid.sort && !isStopped())
        TRY_AS(codes::sortRecordsFailed, sortSavedRecords(sink));
    if (!m_valid.totals && !isStopped())
        TRY_AS(codes::recycleTotalsFailed, totalInViewOrder(sink, stopRecord));
    return success;
}

// --- Reading from the database

KTResult<DSQueryPlan> DSDataSource::setUpQuery(DBDatabaseQuery& query)
{
    DSQueryRequest request {*m_parameters, &getReadingContext()};
    // The conditions of the group path restrict the query to the group that was drilled into.
    if (isOwnDrillDownView())
        request.groupConditions = TRY(m_manager.buildGroupPathSelections(*this));
    return m_state->setUpQuery(query, std::move(request));
}

// The selection can be applied if there is no query, if the database does it, or if the fields it
// uses are available here to test each row.
bool DSDataSource::canApplySelection(const DSQueryPlan& plan) const
{
    return !plan.hasQuery || plan.isSelected || m_state->selectionFieldsAvailable();
}

KTResult<bool> DSDataSource::canApplySelection()
{
    // The plan has to be built only when these cheap tests don't settle the question; the query
    // made for it below is not run.
    if (m_state->selectionFieldsAvailable() || m_rows || getParent())
        return true;
    DBDatabaseQuery query(DBDatabaseDefinition::of(m_definition->getDefinition()));
    return canApplySelection(TRY(setUpQuery(query)));
}

KTCode DSDataSource::beginReading(DSStatusSink* sink)
{
    DiagnosticLogger log(u"Begin reading from database");
    DSPerformanceStatistics::beginQuery(getReportDocument());
    const DSPerformanceTimer timer(getReportDocument(), DSPhase::query);
    std::vector<RDFieldDefinition*> constantFields = m_state->getConstantDatabaseFields();
    // Dummy rows keep this default, so the reading pass doesn't test them against the record
    // selection.
    DSQueryPlan plan {.isSelected = true};
    if (m_manager.isUsingDummyValues()) {
        m_rows = DSRowSource::makeDummyRows(*m_record, constantFields, m_constants);
    } else {
        if (sink)
            sink->showAccessingDatabase();
        const RDReportDefinition& definition = m_definition->getDefinition();
        DBDatabaseQuery query(DBDatabaseDefinition::of(definition));
        if (isCancelled()) // The new query has cleared a request that came just before it.
            return KTRStoreError(codes::userCancelled);
        plan = TRY(setUpQuery(query));
        log.addInformation(u"Push record selection to server", plan.isSelected);
        // Going on would save rows that nobody has tested against the selection.
        if (!canApplySelection(plan))
            return KTRStoreError(codes::notSupported);
        DBRunOptions options {.isCaseInsensitive = !definition.isCaseSensitive()};
        if (definition.options.enableAsyncQuery && !query.hasNothingToRead())
            options.isAsynchronous = TRY(query.getDefinition().checkCapability(DBCapability::executeAsynchronously));
        m_rows = TRY(DSRowSource::openQuery(query, options, *m_record, constantFields, m_constants));
        // These two notes tell what can't be made again from the saved records: rows that the
        // database left out, and the order in which it would have given them unsorted.
        m_lacksRejectedRows = plan.restrictsRows || query.nothingToRead;
        m_lacksOriginalOrder = plan.hasSortedRows;
        m_appliedSelection = m_manager.share(PFAppliedSelection::of(definition));
    }

    stampDataDate();
    // The row source was opened with these fields and with m_constants, so formulas that depend on
    // them are evaluated only after that.
    if (!constantFields.empty())
        TRY(evaluateConstantFormulas());
    // Reading starts from the state that the constant formulas have left, not from what an earlier
    // pass had counted.
    TRY(restoreVariables(getReadingVariables(), m_constantVariables.get()));
    m_pass = std::make_unique<DSReadingPass>(
        *this, plan.isSelected ? DSReadingPass::Selection::doneByDatabase : DSReadingPass::Selection::needed);

    m_isPreSorted = plan.isSorted;
    // Without sort keys any order is right. Otherwise the flag stays unset, the totaller has to
    // accept unsorted input, and runPasses sorts after reading.
    m_valid.sort = m_isPreSorted || m_keyLayout.isEmpty();
    decideTwoPasses();
    m_savedRecords = std::make_shared<SRSavedRecords>(m_manager.getTempStorage());
    return createTotaller(m_valid.sort ? DSTotaller::Input::sorted : DSTotaller::Input::unsorted);
}

KTCode DSDataSource::regenerateSavedRecords(DSStatusSink* sink, std::uint32_t stopRecord)
{
    DiagnosticLogger log(u"Regenerating saved records");
    const DSPerformanceTimer timer(getReportDocument(), DSPhase::reading);
    // Record numbers start at 0, so with stopRecord 49 the loop ends when 50 records are totalled.
    // Rejected rows don't bring the end nearer.
    while (m_recordsTotalled <= stopRecord) {
        // The rows stay open here, unlike at the end of the data; for a stopped run, doFirstPass
        // then abandons the pass.
        if (checkForInterruption() || m_isHalted)
            return success;
        // The rows read so far are finished like a complete set, but marked as partial, which also
        // rules out packing.
        if (usesPartialData()) {
            log.addInformation(u"Cancelled");
            m_isPartial = true;
            return finishReading(sink);
        }
        KTResult<bool> hasRow = m_rows->fetchNextRow();
        if (hasRow.failed() && isCancelled() && !checkForInterruption()) {
            KTRIgnoreError(); // The cancel has stopped the query, and the rows so far are to be used.
            continue;
        }
        if (!TRY_AS(codes::readNextRecordFailed, std::move(hasRow)))
            return finishReading(sink);
        ++m_recordsRead;
        TRY(takeRow());

        if (sink && isProgressDue()) {
            // The row count may lag behind what was read: with a count of 0 and 250 rows read, the
            // total shown is 250, so progress never exceeds it.
            const std::uint32_t total = std::max(m_rows->getRowCount(), m_recordsRead);
            sink->showReadingRecords(m_recordsTotalled, m_recordsRead, DSRecordOrigin::database);
            sink->setTotal(total);
            sink->setProgress(m_recordsRead, total);
        }
    }
    return success;
}

// Memos and pictures are fetched only for rows that are kept, unless a formula needs them earlier.
KTCode DSDataSource::takeRow()
{
    const bool readsMemoFirst = m_state->readsMemoFirst();
    if (readsMemoFirst)
        m_rows->fetchLongValues();
    // The examination evaluates formulas and selection, which is why long values have to be
    // fetched before it when one of these uses them.
    if (!TRY(m_pass->examine(*m_record))) {
        m_lacksRejectedRows = true;
        return success;
    }
    if (!readsMemoFirst)
        m_rows->fetchLongValues();
    // Totalling comes before saving, because group keys that only the totaller knows belong to the
    // saved formula values.
    TRY(totalRecord());
    return m_savedRecords->addRecord(*m_record);
}

KTCode DSDataSource::finishReading(DSStatusSink* sink)
{
    // Releasing the rows keeps runPasses from entering the read loop again.
    closeRows();
    m_savedRecords->finishReading();
    // The selection was applied while reading, so the filter is valid without a walk of its own.
    m_valid.records = m_valid.filter = true;
    DiagnosticLogger log(u"Finished running the first pass");
    log.addInformation(u"Have valid saved records", u"Don't eval record selection");
    if (sink) {
        sink->showReadingRecords(m_recordsTotalled, m_recordsRead, DSRecordOrigin::database);
        sink->setTotal(m_recordsTotalled);
        // A full bar is shown even when no record was kept, which a count of 0 out of 0 couldn't
        // express.
        sink->setProgress(1, 1);
    }
    return finishFormulas();
}

void DSDataSource::closeRows()
{
    // Pass and rows are tested separately, so a second call does no harm.
    if (m_pass)
        m_pass->releaseParameterLists();
    if (!m_rows)
        return;
    DiagnosticLogger log(u"End reading from database");
    log.addInformation(u"Total records read", static_cast<std::int32_t>(m_recordsRead));
    m_rows.reset();
}

KTCode DSDataSource::createTotaller(DSTotaller::Input input)
{
    // A drill-down reads one group, and takes the totals of the groups around it from its parent.
    std::vector<DSRestoredGroup> outerGroups;
    if (isOwnDrillDownView() && getParent()) {
        // The parent's groups exist only once its own passes have run. If the path leads to no
        // group there, the list stays empty.
        TRY(getParent()->startBackgroundProcessing());
        auto group = TRY_AS(codes::createTotallerFailed, getParent()->getGroupIteratorForPath(getDrillDownGroupPath()));
        if (group)
            outerGroups = TRY_AS(codes::createTotallerFailed, group->collectPathSummaryValues());
    }
    m_totaller = DSTotaller::create(m_totallerInfo, input, *this, m_manager.getTempStorage(), std::move(outerGroups));
    // The counter and the triggered alerts belong to the totaller that was just replaced, so they
    // start again with the new one.
    m_recordsTotalled = 0;
    clearTriggeredAlerts();
    return success;
}

bool DSDataSource::isProgressDue()
{
    constexpr auto progressInterval = 500ms;
    constexpr std::uint32_t callsPerClockReading = 16;

    // The clock is read on the first call, the 17th, the 33rd and so on, which keeps the cost per
    // record low. An update may therefore come later than the interval.
    if (m_progressPollCount++ % callsPerClockReading != 0)
        return false;
    auto now = std::chrono::steady_clock::now();
    if (now - m_lastProgress <= progressInterval)
        return false;
    m_lastProgress = now;
    return true;
}

// --- The SQL text

KTResult<std::vector<KTString>> DSDataSource::getSQLStatements()
{
    std::vector<KTString> statements;
    // An invalid state and a plan without a query both give an empty list, which is not an error.
    if (!m_state->isValid())
        return statements;
    DBDatabaseQuery query(DBDatabaseDefinition::of(m_definition->getDefinition()));
    if (!TRY(setUpQuery(query)).hasQuery)
        return statements;
    // A query that is known to return nothing gives an explanatory text in place of SQL.
    if (!query.nothingToRead)
        return query.getSQLStatements();
    statements.emplace_back().loadString(codes::noQueryIsUsed);
    return statements;
}

KTCode DSDataSource::checkSQL()
{
    DBDatabaseQuery query(DBDatabaseDefinition::of(m_definition->getDefinition()));
    // The order matters: nothingToRead is known only after the query has been set up. If there is
    // nothing to ask the database, the check succeeds.
    const bool isAsked = m_state->isValid() && TRY(setUpQuery(query)).hasQuery && !query.nothingToRead;
    return isAsked ? query.check() : success;
}

KTResult<KTString> DSDataSource::getSQLQueryText()
{
    KTString text;
    // Each statement, including the last, is followed by an empty line.
    for (const KTString& statement : TRY(getSQLStatements()))
        text += statement + u"\r\n\r\n";
    return text;
}

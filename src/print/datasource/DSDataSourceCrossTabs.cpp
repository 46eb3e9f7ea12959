// Computing cross-tabs. Each is made when it is first asked for, by a walk over the saved records of its group.

#include "messages/datasource.h"
#include "print/crosstab/DSCrossTabGrid.h"
#include "print/crosstab/DSCrossTabGridManager.h"
#include "print/crosstab/DSCrossTabTotaller.h"
#include "print/datasource/DSDataSource.h"
#include "print/datasource/DSErrors.h"
#include "print/datasource/context/DSDataContext.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "print/state/DSReportState.h"
#include "print/state/DSUsedFields.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/grid/RDCrossTabObject.h"

using CrossTabResult = KTResult<std::shared_ptr<const DSCrossTabGrid>>;

// Builds the grid of a cross-tab when it is asked for and keeps it in the grid manager under its
// data source, cross-tab and group. The context turns its record into a record number of the
// reader, and the data source reads on until that record's group is complete, because only then
// can the group be found and the key made. If no grid is known, a totaller is fed from the saved
// records directly, or through a printing walk when the cross-tab needs values that exist only
// then.
CrossTabResult DSDataContext::getCrossTabGrid(const RDCrossTabObject& crossTab)
{
    const SRRecord* record = getValueRecord();
    if (!record || !m_dataSource)
        return std::shared_ptr<const DSCrossTabGrid>();
    // The record's number counts from the start of the context's own data source, while the reader
    // counts all its records. Record 2 of a drill-down that starts at 40 is record 42 there.
    return m_reader->getCrossTabGrid(crossTab, m_dataSource->getFirstRecordNumber() + record->recordNumber);
}

// Success with an empty pointer means that there is no grid: nothing is summarized, there are no
// totals, or the run was stopped. Callers must test the pointer as well as the result.
CrossTabResult DSDataSource::getCrossTabGrid(const RDCrossTabObject& crossTab, std::uint32_t recordNumber)
{
    const DSCrossTabGridManager::Grid none;
    if (crossTab.getNSummarizedFields() == 0 || !m_totallerInfo)
        return none;
    DSStatusSink* sink = getStatusSink();
    // With three levels the highest is 2, so a cross-tab placed at level 5 is computed for level
    // 2.
    auto level = std::min<std::uint16_t>(crossTab.getGroupLevel(), m_totallerInfo->getNLevels() - 1);
    // Level 0 covers the whole report and needs all records. For an inner group it is enough to
    // reach the record and then read to the end of its group.
    TRY(level == 0 ? doFirstPass(sink, allRecords) : makeRecordAvailable(recordNumber, sink));
    TRY(readUntilGroupIsComplete(level, recordNumber, sink));
    if (!m_totaller || isStopped())
        return none;

    // Keeps the lookup inside the totalled records: with 10 of them, record 12 is looked up as 9.
    // The maximum keeps an empty totaller from wrapping below zero.
    const std::uint32_t lastRecord = std::max(m_totaller->getRecordCount(), 1U) - 1;
    std::optional<DSGroupNodeRef> group = TRY(m_totaller->getNodeForRecord(level, std::min(recordNumber, lastRecord)));
    DSCrossTabGridManager& grids = m_manager.getCrossTabGridManager();
    // The key holds the group's index and not the record number, so each record of a group finds
    // the same grid.
    const DSCrossTabGridManager::Key key {this, &crossTab, group ? group->getIndexInLevel() : 0};
    if (DSCrossTabGridManager::Grid known = grids.findGrid(key))
        return known;

    // Needed only when a grid has to be made, and done before the totaller is created from the
    // cross-tab.
    TRY(DSReportState::refreshCrossTabSortValues(crossTab, getReadingContext()));
    auto totaller = TRY(DSCrossTabTotaller::create(crossTab, m_definition->getDefinition().getStringCompare()));
    // Without a group no records are added, and the grid is built from an empty totaller.
    if (group && crossTab.canComputeWhileReading())
        TRY(addSavedRecords(*totaller, *group));
    else if (group)
        TRY(addPrintedRecords(*totaller, crossTab, *group));
    // An interrupted walk ends early but reports success. Without this test a grid of only some
    // records would be stored and found again later.
    if (isStopped())
        return none;
    DSCrossTabGridManager::Grid grid = totaller->buildGrid(sink);
    grids.addGrid(key, grid);
    return grid;
}

// --- Values that are known while records are read

// Returns where the group's records are in the data view, with those of inner groups that top N has discarded. Such
// records lie next to the others, and have the same keys down to the group's level.
KTResult<std::vector<DSRecordRun>> DSDataSource::findTotalledRecords(const DSGroupNodeRef& group)
{
    if (group.getLevel() == 0)
        return std::vector<DSRecordRun> {{0, m_recordsTotalled}};
    std::vector<DSRecordRun> runs = group.getRecordRuns();
    // The order lets the loop below use the next run's start as the limit of the current one.
    std::ranges::sort(runs, {}, &DSRecordRun::viewPosition);
    // Equal counts mean that no record was discarded, so the runs are complete and no keys need
    // comparing.
    if (m_totaller->getRecordCount() == m_recordsTotalled)
        return runs;

    std::vector<DSSortKeyMaker> makers;
    // The keys of the outer levels are included, so an equal value inside another outer group
    // doesn't match. Level 0 has been dealt with above.
    for (std::size_t level = 1; level <= group.getLevel(); ++level)
        makers.emplace_back(m_totallerInfo->getSubtotalInfo(level).key);
    KTRef<SRRecord> record = SRRecord::create(*this);
    auto keyAt = [&](std::uint32_t position) -> KTResult<std::string> {
        std::string key;
        record->moveTo(position);
        for (DSSortKeyMaker& maker : makers)
            TRY(maker.append(key, *record));
        return key;
    };
    std::uint32_t covered = 0;
    // Widens each run over neighbours with the same key. With keys A A A A B B and runs of one
    // record at 1 and 3, the first becomes positions 0 to 2 and the second stays at 3, so each A
    // counts once.
    for (std::size_t i = 0; i < runs.size(); ++i) {
        std::uint32_t first = runs[i].viewPosition;
        std::uint32_t end = first + runs[i].count;
        const std::uint32_t limit = i + 1 < runs.size() ? runs[i + 1].viewPosition : m_recordsTotalled;
        // Stops at the end of the previous run, since two runs of one group have the same key and
        // would otherwise overlap.
        for (const std::string key = TRY(keyAt(first)); first > covered && TRY(keyAt(first - 1)) == key;)
            --first;
        for (const std::string key = TRY(keyAt(end - 1)); end < limit && TRY(keyAt(end)) == key;)
            ++end;
        runs[i] = {first, end - first};
        covered = end;
    }
    return runs;
}

// Like the report's own totals, these include records that the group selection or top N don't show.
KTCode DSDataSource::addSavedRecords(DSCrossTabTotaller& totaller, const DSGroupNodeRef& group)
{
    const KTRef<SRRecord> record = SRRecord::create(*this);
    for (const DSRecordRun run : TRY(findTotalledRecords(group))) {
        for (std::uint32_t i = 0; i < run.count && !checkForInterruption(); ++i) {
            record->moveTo(run.viewPosition + i);
            TRY(totaller.addRecord({*record}));
        }
    }
    return success;
}

// --- Values that are known only while printing

static std::vector<RDFormulaFieldDefinition*> collectPrintTimeFormulas(const RDCrossTabObject& crossTab)
{
    RDFieldVisit visit;
    crossTab.getDefinition().visitDataFields(visit);
    // A formula comes after those it depends on, because walkPrintedRecords stores each result in
    // the context before it evaluates the next.
    return orderByDependency(visit.fields, [](const RDFormulaFieldDefinition& formula) {
        return formula.isPrintTime() && hasStoredValue(formula)
            && formula.getFormulaKind() != FLFormulaKind::runningTotalCondition;
    });
}

KTCode DSDataSource::walkPrintedRecords(
    DSCrossTabTotaller& totaller, const RDCrossTabObject& crossTab, const DSGroupNodeRef& group)
{
    // One past the group's last record: 5 records from 10 on give 15, and the walk's limit is 14.
    const std::uint32_t end = group.getFirstRecordNumber() + group.getRecordCount();
    std::uint32_t first = group.getFirstRecordNumber();
    const KTRef<SRRecord> record = SRRecord::create(*this);
    DSRecordWalk walk {.limit = end - 1};
    // The number may be moved forward past records that are not shown. If none is left up to the
    // limit, the totaller stays empty, which is not an error.
    TRY(getRecord(first, *record, nullptr, walk));
    if (record->isEndOfData)
        return success;

    DSRecordPosition position;
    position.current.recordNumber = position.recordCounter = first;
    position.current.isGroupStart = record->isGroupStart;
    position.current.groupStartLevel = record->groupStartLevel;
    if (first > 0 && group.getLevel() > 0)
        position.previous.recordNumber = first - 1;
    const KTRef<DSDataContext> context = DSDataContext::create(*this);
    TRY(context->moveToKeepingVariables(position));
    context->setRecordObserver(std::make_shared<DSRunningTotalObserver>(TRY(m_state->getRunningTotalInfoList())));
    // The observer is set after the context has moved to the first record, so it has to be told of
    // that one here.
    TRY(context->notifyRecordObserver());

    const std::vector<RDFormulaFieldDefinition*> formulas = collectPrintTimeFormulas(crossTab);
    while (!context->isEndOfData() && context->getRecordNumber() < end && !checkForInterruption()) {
        // The results must be in the context before addRecord, which is handed that context along
        // with the record.
        for (RDFormulaFieldDefinition* formula : formulas)
            context->setFieldValue(*formula, TRY_AS(codes::passFormulasFailed, evaluateIn(*context, *formula)));
        TRY(totaller.addRecord({*context->getCurrentRecord(), context.get()}));
        TRY(context->advanceRecord());
    }
    return success;
}

// The variables are put back afterwards, since a page must be the same whether its grid was computed or found.
KTCode DSDataSource::addPrintedRecords(
    DSCrossTabTotaller& totaller, const RDCrossTabObject& crossTab, const DSGroupNodeRef& group)
{
    auto before = TRY(captureVariables(*m_printingVariables, FLFormulaVariableValueSet::Kind::any));
    // The code is kept and not returned at once, so that the variables are restored even when the
    // walk fails.
    KTCode code = walkPrintedRecords(totaller, crossTab, group);
    TRY(restoreVariables(*m_printingVariables, before.get()));
    return code;
}

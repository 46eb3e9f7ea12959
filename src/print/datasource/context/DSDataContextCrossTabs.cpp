// Computing cross-tabs. Each is made when it is first asked for, by a walk over the saved records of its group.

#include "messages/datasource.h"
#include "print/crosstab/DSCrossTabGrid.h"
#include "print/crosstab/DSCrossTabGridManager.h"
#include "print/crosstab/DSCrossTabTotaller.h"
#include "print/datasource/DSDataSource.h"
#include "print/datasource/DSErrors.h"
#include "print/datasource/DSFormulaContexts.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "print/state/DSReportState.h"
#include "print/state/DSUsedFields.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/grid/RDCrossTabObject.h"

namespace {

// Fills the totaller of one cross-tab with the records of a group.
class CrossTabReader {
public:
    CrossTabReader(DSDataSource& source, const RDCrossTabObject& crossTab, DSCrossTabTotaller& totaller)
        : m_source(source)
        , m_totals(*source.getData().totaller)
        , m_crossTab(crossTab)
        , m_totaller(totaller)
    {
    }

    KTCode addSavedRecords(const DSGroupNodeRef&); // for values that are known while records are read
    KTCode addPrintedRecords(const DSGroupNodeRef&); // for those that are known only while printing

private:
    KTResult<std::vector<DSRecordRun>> findTotalledRecords(const DSGroupNodeRef&);
    std::vector<RDFormulaFieldDefinition*> collectPrintTimeFormulas() const;
    KTCode walkPrintedRecords(const DSGroupNodeRef&);

    DSDataSource& m_source;
    const DSTotaller& m_totals; // of the report
    const RDCrossTabObject& m_crossTab;
    DSCrossTabTotaller& m_totaller;
};

// Returns where the group's records are in the data view, with those of inner groups that top N has discarded. Such
// records lie next to the others, and have the same keys down to the group's level.
KTResult<std::vector<DSRecordRun>> CrossTabReader::findTotalledRecords(const DSGroupNodeRef& group)
{
    const std::uint32_t recordCount = m_source.getData().recordsTotalled;
    if (group.getLevel() == 0)
        return std::vector<DSRecordRun> {{0, recordCount}};
    std::vector<DSRecordRun> runs = group.getRecordRuns();
    std::ranges::sort(runs, {}, &DSRecordRun::viewPosition);
    if (m_totals.getRecordCount() == recordCount)
        return runs;

    std::vector<DSSortKeyMaker> makers;
    for (std::size_t level = 1; level <= group.getLevel(); ++level)
        makers.emplace_back(m_totals.getTotallerInfo().getSubtotalInfo(level).key);
    KTRef<SRRecord> record = SRRecord::create(m_source);
    auto keyAt = [&](std::uint32_t position) -> KTResult<std::string> {
        std::string key;
        record->moveTo(position);
        for (DSSortKeyMaker& maker : makers)
            TRY(maker.append(key, *record));
        return key;
    };
    std::uint32_t covered = 0;
    for (std::size_t i = 0; i < runs.size(); ++i) {
        std::uint32_t first = runs[i].viewPosition;
        std::uint32_t end = first + runs[i].count;
        const std::uint32_t limit = i + 1 < runs.size() ? runs[i + 1].viewPosition : recordCount;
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
KTCode CrossTabReader::addSavedRecords(const DSGroupNodeRef& group)
{
    const KTRef<SRRecord> record = SRRecord::create(m_source);
    for (const DSRecordRun run : TRY(findTotalledRecords(group))) {
        for (std::uint32_t i = 0; i < run.count && !m_source.checkForInterruption(); ++i) {
            record->moveTo(run.viewPosition + i);
            TRY(m_totaller.addRecord({*record}));
        }
    }
    return success;
}

std::vector<RDFormulaFieldDefinition*> CrossTabReader::collectPrintTimeFormulas() const
{
    RDFieldVisit visit;
    m_crossTab.getDefinition().visitDataFields(visit);
    return orderByDependency(visit.fields, [](const RDFormulaFieldDefinition& formula) {
        return formula.isPrintTime() && hasStoredValue(formula)
            && formula.getFormulaKind() != FLFormulaKind::runningTotalCondition;
    });
}

KTCode CrossTabReader::walkPrintedRecords(const DSGroupNodeRef& group)
{
    const std::uint32_t end = group.getFirstRecordNumber() + group.getRecordCount();
    std::uint32_t first = group.getFirstRecordNumber();
    const KTRef<SRRecord> record = SRRecord::create(m_source);
    DSRecordWalk walk {.limit = end - 1};
    TRY(m_source.getRecord(first, *record, nullptr, walk));
    if (record->isEndOfData)
        return success;

    DSRecordPosition position;
    position.current.recordNumber = position.recordCounter = first;
    position.current.isGroupStart = record->isGroupStart;
    position.current.groupStartLevel = record->groupStartLevel;
    if (first > 0 && group.getLevel() > 0)
        position.previous.recordNumber = first - 1;
    const KTRef<DSDataContext> context = DSDataContext::create(m_source);
    TRY(context->moveTo(position));
    context->setRecordObserver(
        std::make_shared<DSRunningTotalObserver>(TRY(m_source.getReportState()->getRunningTotalInfoList())));
    TRY(context->notifyRecordObserver());

    const std::vector<RDFormulaFieldDefinition*> formulas = collectPrintTimeFormulas();
    while (!context->isEndOfData() && context->getRecordNumber() < end && !m_source.checkForInterruption()) {
        for (RDFormulaFieldDefinition* formula : formulas)
            context->setFieldValue(
                *formula, TRY_AS(codes::passFormulasFailed, DSFormulaContexts::evaluateIn(*context, *formula)));
        TRY(m_totaller.addRecord({*context->getCurrentRecord(), context.get()}));
        TRY(context->advanceRecord());
    }
    return success;
}

// The variables are put back afterwards, since a page must be the same whether its grid was computed or found.
KTCode CrossTabReader::addPrintedRecords(const DSGroupNodeRef& group)
{
    DSFormulaContexts& contexts = m_source.getContexts();
    FLFormulaVariableValueSet& variables = *contexts.getPrintingVariables();
    auto before = TRY(contexts.captureVariables(variables, DSFormulaContexts::Kind::any));
    KTCode code = walkPrintedRecords(group);
    TRY(contexts.restoreVariables(variables, before.get()));
    return code;
}

} // namespace

KTResult<std::shared_ptr<const DSCrossTabGrid>> DSDataContext::getCrossTabGrid(const RDCrossTabObject& crossTab)
{
    const DSCrossTabGridManager::Grid none;
    const SRRecord* record = getValueRecord();
    if (!record || !m_dataSource || crossTab.getNSummarizedFields() == 0 || !m_reader->getRecordForm().totallerInfo)
        return none;
    DSDataSource& source = *m_reader;
    const std::uint32_t recordNumber = m_dataSource->getFirstRecordNumber() + record->recordNumber;
    DSStatusSink* sink = source.getStatusSink();
    auto level =
        std::min<std::uint16_t>(crossTab.getGroupLevel(), source.getRecordForm().totallerInfo->getNLevels() - 1);
    TRY(source.makeRecordAvailable(level == 0 ? DSDataSource::allRecords : recordNumber, sink));
    TRY(source.readUntilGroupIsComplete(level, recordNumber, sink));
    DSTotaller* const totals = source.getData().totaller.get();
    if (!totals || source.isHalted() || source.isCancelled())
        return none;

    const std::uint32_t lastRecord = std::max(totals->getRecordCount(), 1U) - 1;
    std::optional<DSGroupNodeRef> group = TRY(totals->getNodeForRecord(level, std::min(recordNumber, lastRecord)));
    DSCrossTabGridManager& grids = source.getDataSourceManager().getCrossTabGridManager();
    const DSCrossTabGridManager::Key key {&source, &crossTab, group ? group->getIndexInLevel() : 0};
    if (DSCrossTabGridManager::Grid known = grids.findGrid(key))
        return known;

    TRY(DSReportState::refreshCrossTabSortValues(crossTab, source.getContexts().getReadingContext()));
    auto totaller =
        TRY(DSCrossTabTotaller::create(crossTab, source.getDefinitionInterface().getDefinition().getStringCompare()));
    if (group) {
        CrossTabReader reader(source, crossTab, *totaller);
        TRY(crossTab.canComputeWhileReading() ? reader.addSavedRecords(*group) : reader.addPrintedRecords(*group));
    }
    if (source.isHalted() || source.isCancelled())
        return none;
    DSCrossTabGridManager::Grid grid = totaller->buildGrid(sink);
    grids.addGrid(key, grid);
    return grid;
}

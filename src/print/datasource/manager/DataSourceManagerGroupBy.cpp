/*
 * Decides how many rounds of reading a report takes: one range of levels that includes the
 * details, or several ranges whose upper ones the database groups itself. The analysis proposes
 * ranges, asks the server whether it can group by the keys involved, and stores the result in
 * m_readingRanges, dropping the data sources that no longer fit. Once the parameter values are
 * known, a later check can override the result; it takes effect only when the analysis runs again.
 * The last part turns the path of a drill-down into one selection for each group level, read from
 * the records of the levels around it.
 */
#include "print/datasource/manager/DataSourceManager.h"

#include "data/DBDatabaseDefinition.h"
#include "data/reading/DBDatabaseQuery.h"
#include "ktlib/base/KTError.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "messages/ktlib.h"
#include "print/datasource/DSDataSource.h"
#include "print/datasource/DSSourceQuery.h"
#include "print/selection/PFSelectionTree.h"
#include "print/state/DSGroupByAnalysis.h"
#include "print/totaller/DSGroupNodeRef.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/containers/definition/RDAreaPairs.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"

// --- Level ranges

static std::vector<DSLevelRange> findRanges(RDReportDefinition& report)
{
    std::vector<DSLevelRange> ranges;
    // The ranges all start at level 0 and differ only in where they end: results 1 and 3 become
    // {0, 1} and {0, 3}.
    for (const std::uint16_t last : DSGroupByAnalysis(report).analyzeGroupBy())
        ranges.push_back({0, last});
    return ranges;
}

// The answer depends on the keys: a server may group numbers as we do, but not texts.
static KTResult<bool> takesGroups(const RDReportDefinition& report, std::uint16_t levelCount)
{
    DBDatabaseDefinition& database = DBDatabaseDefinition::of(report);
    bool groups = TRY(database.checkCapability(DBCapability::pushDownGrouping));
    // A plain no, or a question without any key, is settled here without building a query.
    if (!groups || levelCount == 0)
        return groups;
    // This query is built only to be judged. It has the condition fields of the outermost groups
    // both as results and as grouping keys, so that the answer fits their types.
    DBDatabaseQuery query(database);
    TRY(query.open());
    for (std::size_t i = 0; i < levelCount; ++i) {
        const RDFieldDefinition& key = *report.getGroupAreaPair(i)->getOptions().getConditionField();
        TRY(query.addResultField(key));
        TRY(query.addGroupField(key));
    }
    TRY(query.addTablesAndLinks());
    return database.checkCapability(DBCapability::pushDownGrouping, {&query});
}

// This may log on.
static bool canGroupOnServer(const RDReportDefinition& report, std::uint16_t levelCount)
{
    DBDatabaseDefinition& database = DBDatabaseDefinition::of(report);
    KTResult<bool> canGroup = takesGroups(report, levelCount);
    // A failure counts as a no, and the analysis falls back to the details.
    if (canGroup.failed()) {
        KTRIgnoreError(); // the query will report the same failure
        return false;
    }
    if (!canGroup.take())
        return false;
    if (!database.hasMultipleLinkPaths())
        return true;
    const DiagnosticLogger log(u"Multiple link paths exist in tables in use, turn off group by");
    return false;
}

DSLevelRange DataSourceManager::getAllLevels() const
{
    // With two groups this is {0, 3}, without any group {0, 1}.
    return {0, static_cast<std::uint16_t>(m_document.getDefinition().getNGroups() + 1)};
}

void DataSourceManager::analyzeGroupBy()
{
    RDReportDefinition& report = m_document.getDefinition();
    const std::vector details {getAllLevels()};
    if (isUsingDummyValues())
        return applyLevelRanges(details);
    // An override holds for every later analysis, until the flag is cleared.
    std::vector<DSLevelRange> ranges = m_isGroupByOverridden ? details : findRanges(report);
    if (ranges.size() > 1) {
        // Detail records that were saved with the report serve every level.
        auto atHand = std::ranges::find_if(m_sources, [](const auto& source) {
            return source->hasRecords() && !source->isDrillDown()
                && (source->getReader().getData().source == DSReadData::Source::file
                    || !source->getDefinitionInterface().readsRecords());
        });
        // With {0, 1} and {0, 3} this is 1, so the server is asked about the key of the outermost
        // group alone.
        const std::uint16_t groupedLevels = ranges[ranges.size() - 2].last; // The last range has the details.
        // A data source at hand decides without asking the server: if its definition reads
        // records, they are the details and one range will do; otherwise the ranges stay.
        if (atHand != m_sources.end() ? (*atHand)->getDefinitionInterface().readsRecords()
                                      : !canGroupOnServer(report, groupedLevels))
            ranges = details;
    }
    applyLevelRanges(std::move(ranges));
}

// Whether the database applies a selection exactly can depend on the parameter values, which the analysis doesn't know.
// Returns true if the details must be read after all, so that the check has to run again.
KTResult<bool> DataSourceManager::overrideGroupBy(DSDataSourceBase& source)
{
    RDReportDefinition& report = m_document.getDefinition();
    // The question about the selection comes last because it can fail. With a single range the
    // details are read already, which also ends the repetition after an override.
    if (!report.getPerformGroupingOnServer() || source.hasRecords() || isUsingDummyValues()
        || m_readingRanges.size() == 1 || TRY(canApplySelection(source.getReader())))
        return false;
    const DiagnosticLogger log(u"Override group-by flag is set");
    // Both flags are needed: one makes the next preparation analyze again, the other makes that
    // analysis choose the details.
    m_isGroupByOverridden = m_needsAnalysis = true;
    return true;
}

void DataSourceManager::applyLevelRanges(std::vector<DSLevelRange> ranges)
{
    if (ranges == m_readingRanges)
        return;
    // From one range to another only the number of levels differs, so the data set is adjusted and
    // its data sources stay.
    if (ranges.size() == 1 && m_readingRanges.size() == 1) {
        if (m_dataSets.size() == 1)
            m_dataSets.front()->setLevelRange(ranges.front());
    } else {
        unpackDataSources();
        // Whatever precedes the first difference is kept. From {0, 1}, {0, 2}, {0, 4} to {0, 1},
        // {0, 4} the second range differs, so firstLevel is 1: data sources drilled down to level
        // 1 or deeper go, as do empty data sets that end after level 1.
        auto firstOther = std::ranges::mismatch(m_readingRanges, ranges).in1;
        std::uint16_t firstLevel = firstOther == m_readingRanges.begin() ? 0 : std::prev(firstOther)->last;
        removeDataSources([&](DSDataSourceBase& source) { return source.getDrillDownLevel() >= firstLevel; });
        // A data set depends on the ranges before its own.
        std::erase_if(m_dataSets, [&](const auto& dataSet) {
            return dataSet->getDataSources().empty() && dataSet->getLevelRange().last > firstLevel;
        });
    }
    // Stored last, because the steps above compare with the former ranges.
    m_readingRanges = std::move(ranges);
}

// --- Drilling down

// Returns the selection of the values that the group's records have. Only the group of the others has several.
static KTResult<PFSelectionNode> makeGroupSelection(
    DSDataSource& reader, const DSGroupNodeRef& group, const RDGroupOptions& options)
{
    PFSelectionNode values {PFSelectionNode::Kind::any};
    const KTRef<SRRecord> record = SRRecord::create(reader);
    // One record is enough for an ordinary group, as its records share the value. A group of the
    // others that starts at record 10 and has 3 records reads 10, 11 and 12 and gets three
    // conditions, even if values repeat.
    for (std::uint32_t i = 0; i < (group.isOthersGroup() ? group.getRecordCount() : 1); ++i) {
        std::uint32_t number = group.getFirstRecordNumber() + i;
        DSRecordWalk walk {.testsGroupSelection = false};
        TRY(reader.getRecord(number, *record, nullptr, walk));
        auto condition = makeGroupValueSelection(options, TRY(record->getBytes(*options.getConditionField())));
        // Leaving out a value would make the selection too narrow, so the whole call fails.
        if (!condition)
            return KTRStoreError(codes::notSupported);
        values.children.push_back(PFSelectionNode::of(std::move(*condition)));
    }
    return values;
}

KTResult<std::vector<PFSelectionNode>> DataSourceManager::buildGroupPathSelections(DSDataSourceBase& source)
{
    std::vector<PFSelectionNode> selections;
    DSGroupPath path = source.getDrillDownGroupPath();
    // Goes from the innermost level outwards, since the path is shortened in place. Inserting at
    // the front still leaves the outermost selection first.
    for (std::uint16_t level = path.getNLevels(); level > 0; --level) {
        path.setNLevels(level);
        // A group of level 2 is looked up in the data source for level 1, and its options have
        // index 1.
        DSDataSourceBase* outer = TRY(source.getDataSourceForLevel(level - 1));
        const RDGroupOptions* options = m_document.getDefinition().getGroupOptions(level - 1);
        if (!outer || !options)
            return KTRStoreError(codes::notSupported);
        auto group = TRY(outer->getReader().getGroupIteratorForPath(path));
        if (!group)
            return KTRStoreError(codes::notSupported);
        selections.insert(selections.begin(), TRY(makeGroupSelection(outer->getReader(), *group, *options)));
    }
    return selections;
}

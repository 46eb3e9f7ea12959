/*
 * Gathers figures on a report's definition, saved data, processing and times into titled tables of
 * text rows, and can write them to the diagnostic log. getPerformanceInformation goes through the
 * report's documents, and a describe function fills one Table for each subject. The figures come
 * from the document, its DataSourceManager and its DSPerformanceStatistics. A document whose first
 * data source has no report state gets no tables on processing or changes. Item names, units and
 * remarks are taken from the string table, so the rows are ready to show.
 */
#include "lumo/DSPerformanceCategory.h"
#include "charts/object/RDChartObject.h"

#include "formulas/base/FLFormulaVariable.h"
#include "formulas/base/FLUserFunctionManager.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "messages/host.h"
#include "print/datasource/DSDataSource.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "print/saveddata/SRSavedRecords.h"
#include "print/state/DSReportState.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/DSPerformanceStatistics.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/RDSpecialVarFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDReportFormulaInterface.h"
#include "reportdef/fieldmgr/totals/RDRunningTotalFieldDefinition.h"

namespace {

// Builds one category row by row. It is returned by value and then stored as a plain
// DSPerformanceCategory, which drops `comment`; nothing is lost, as each row already has its own
// copy.
class Table : public DSPerformanceCategory {
public:
    Table(const RDReportDocument& owner, KTCode titleId)
        : DSPerformanceCategory {&owner, KTString::fromStringTable(titleId)}
    {
    }

    void add(KTCode item, const KTString& value, const KTString& units = {})
    {
        rows.push_back({KTString::fromStringTable(item), value, units, comment});
    }
    void addFlag(KTCode item, bool isSet)
    {
        add(item, KTString::fromStringTable(isSet ? codes::perfYes : codes::perfNo));
    }
    void addCount(KTCode item, std::uint64_t count) { add(item, KTString::fromInteger(count)); }
    void addCountIfAny(KTCode item, std::uint64_t count)
    {
        if (count != 0)
            addCount(item, count);
    }
    void addTime(KTCode item, std::chrono::nanoseconds time)
    {
        // Rounds to the nearest millisecond, and a tie goes to the even number: 2.5 ms gives 2 and
        // 3.5 ms gives 4. A time below half a millisecond shows as 0.
        const auto milliseconds = std::chrono::round<std::chrono::milliseconds>(time).count();
        add(item, KTString::fromInteger(static_cast<std::uint64_t>(milliseconds)),
            KTString::fromStringTable(codes::perfMilliseconds));
    }
    void addSize(KTCode item, std::uint64_t bytes)
    {
        constexpr std::uint64_t kilobyte = 1024, megabyte = kilobyte * kilobyte;
        // The limits are exclusive and the division drops the rest. So 1024 bytes stay 1024 bytes,
        // 1025 give 1 kilobyte, 2047 also give 1, and 1048576 give 1024 kilobytes, not 1 megabyte.
        if (bytes > megabyte)
            add(item, KTString::fromInteger(bytes / megabyte), KTString::fromStringTable(codes::perfMegabytes));
        else if (bytes > kilobyte)
            add(item, KTString::fromInteger(bytes / kilobyte), KTString::fromStringTable(codes::perfKilobytes));
        else
            add(item, KTString::fromInteger(bytes),
                KTString::fromStringTable(bytes == 1 ? codes::perfByte : codes::perfBytes));
    }

    // Adds the number of the fields, and says how many are in use unless all are.
    void addFields(KTCode item, std::ranges::range auto&& fields)
    {
        const auto count = static_cast<std::uint64_t>(std::ranges::distance(fields));
        const auto used = static_cast<std::uint64_t>(std::ranges::count_if(fields, &RDFieldDefinition::isUsed));
        addCountIfAny(item, count);
        // Here count is above zero, so addCountIfAny has just added a row and rows.back() is that
        // row. Of 8 fields with 3 used, the row shows 8 and its remark is given the 3. With 0 of 0
        // there is neither row nor remark.
        if (used < count)
            rows.back().comments.loadMessage(
                used == 0 ? codes::perfNoneInUse : codes::perfSomeInUse, {KTString::fromInteger(used).view()});
    }

    void commentOnInstances()
    {
        comment = document->isSubreport() ? KTString::fromStringTable(codes::perfAllInstances) : KTString();
    }

    KTString comment; // for the rows that are added next
};

} // namespace

// --- The definition

static KTCode classify(const RDFormulaFieldDefinition& formula)
{
    // The first test that holds decides, so a formula is counted under one kind only. A formatting
    // formula that is also constant counts as a formatting formula, and print time is looked at
    // only for what none of the earlier tests took.
    if (formula.isFormattingFormula())
        return codes::perfFormattingFormulas;
    if (formula.hasNoSpecialDependencies())
        return codes::perfOnDemandFormulas;
    if (formula.isConstant())
        return codes::perfConstantFormulas;
    return formula.isPrintTime() ? codes::perfPrintTimeFormulas : codes::perfRecurringFormulas;
}

static void describeFields(Table& table, const RDFieldManager& fields)
{
    using std::views::filter;
    const auto columns = fields.getFields(RDFieldKind::database);
    table.addFields(codes::perfDatabaseFields, columns);
    table.addFields(codes::perfMemoFields, filter(columns, [](const RDFieldDefinition* field) {
        return isMemoType(field->getValueType()) || field->getValueType() == RDValueType::blob;
    }));
    table.addFields(codes::perfSummaryFields, fields.getFields(RDFieldKind::summary));

    const auto runningTotals = fields.getFields<RDRunningTotalFieldDefinition>();
    table.addFields(codes::perfRunningTotals, runningTotals);
    if (!runningTotals.empty()) {
        table.addCount(codes::perfDistinctRunningTotals,
            static_cast<std::uint64_t>(std::ranges::count(
                runningTotals, RDSummaryOperation::distinctCount, &RDRunningTotalFieldDefinition::getOperation)));
    }

    // The order here is the order of the rows. Each kind takes its own pass over the formulas, and
    // the list must name every result of classify, or the formulas of a kind left out would appear
    // in no row.
    for (KTCode kind : {codes::perfFormattingFormulas, codes::perfConstantFormulas, codes::perfPrintTimeFormulas,
             codes::perfRecurringFormulas, codes::perfOnDemandFormulas}) {
        table.addFields(kind, filter(fields.getFields<RDFormulaFieldDefinition>(), [&](const auto* formula) {
            return classify(*formula) == kind;
        }));
    }
}

static std::uint64_t countVariables(const FLFormulaVariableManager& variables, FLScope scope)
{
    std::uint64_t count = 0;
    // A null variable ends the loop, so variables after a gap in the indexes would not be counted.
    // The comparison adds 1 for a match and 0 otherwise.
    for (std::uint16_t index = 0; const FLFormulaVariable* variable = variables.getNthVariable(index, true); ++index)
        count += variable->getScope() == scope;
    return count;
}

static KTString listLibraries(const FLUserFunctionManager& functions)
{
    std::vector<FLUsedFunctions> libraries;
    bool spellsNumbers = false;
    // A failed collection reads the same as a report that uses no library. The flag spellsNumbers
    // is only there because the call needs it.
    if (functions.collectUsedFunctions(libraries, spellsNumbers).failed() || libraries.empty())
        return KTString::fromStringTable(codes::perfNone);
    KTString list;
    for (const FLUsedFunctions& used : libraries)
        list += list.isEmpty() ? used.library : u", " + used.library;
    return list;
}

static Table describeDefinition(RDReportDocument& document)
{
    Table table(document, codes::perfReportDefinition);
    RDReportDefinition& definition = document.getDefinition();
    describeFields(table, definition.getFieldManager());

    const RDReportFormulaInterface& formulas = document.getFormulaInterface();
    table.addCountIfAny(codes::perfGlobalVariables, countVariables(formulas.getVariableManager(), FLScope::global));
    table.addCountIfAny(codes::perfSharedVariables, countVariables(formulas.getVariableManager(), FLScope::shared));
    table.add(codes::perfLibraries, listLibraries(formulas.getUserFunctionManager()));

    table.addCountIfAny(codes::perfSubreports, definition.getSubreportObjects().size());
    table.addCountIfAny(codes::perfOlapGrids, definition.olapGrids.size());
    table.addCountIfAny(codes::perfCharts, definition.getObjects<RDChartObject>().size());
    const auto* pageNofM = definition.getFieldManager().findSpecialVarField(RDSpecialVarFieldDefinition::pageNofM);
    // The field may not exist at all, and a field that exists but isn't used also counts as no.
    table.addFlag(codes::perfPageNofM, pageNofM && pageNofM->isUsed());
    const RDFileVersion version = document.getVersion();
    table.add(codes::perfFileFormat,
        KTString::fromInteger(version.major) + u"." + KTString::fromInteger(version.minor) + u"."
            + KTString::fromInteger(version.letter));
    return table;
}

// --- The data

static Table describeSavedData(DataSourceManager& manager, DSDataSource* first)
{
    Table table(manager.getDocument(), codes::perfSavedData);
    table.addCount(codes::perfDataSources, manager.getDataSources().size());
    const SRSavedRecords* records = first ? first->getData().records.get() : nullptr;
    // Without a data source, saved records or a record layout, the table ends after the number of
    // data sources. The lines below rely on all three.
    if (!records || !first->getRecordLayout())
        return table;
    table.addFlag(codes::perfUnicodeSavedData, true);
    table.addCount(codes::perfTotalRecords, records->getRecordCount());
    table.addCount(codes::perfSelectedRecords, first->getNRecordsTotalled());
    table.addSize(codes::perfDatabaseRecordLength, first->getRecordLayout()->getLength(SRPart::database));
    table.addSize(codes::perfFormulaRecordLength, first->getRecordLayout()->getLength(SRPart::formula));
    table.addSize(codes::perfConstantRecordLength, first->getConstantRecord().getSize());
    table.addSize(codes::perfSavedRecordsSize, records->getRowsSize());
    table.addSize(codes::perfSavedMemosSize, records->getLongValuesSize());
    return table;
}

// Adds up the group trees of the given sources. The span must not be empty, as the last row reads
// its first element.
static void describeGroupTrees(Table& table, std::span<const std::unique_ptr<DSDataSourceBase>> sources)
{
    std::uint64_t nodes = 0, values = 0, bytes = 0;
    for (const std::unique_ptr<DSDataSourceBase>& source : sources) {
        // A source with a parent, or whose totaller can't be had or is null, adds nothing. If this
        // holds for all of them, the rows still appear, with zeros.
        const KTResult<DSTotaller*> found = source->getReader().getTotaller();
        if (source->getParent() || found.failed() || !*found)
            continue;
        const DSTotaller& totaller = **found;
        for (std::uint16_t level = 0; level < totaller.getTotallerInfo().getNLevels(); ++level) {
            nodes += totaller.getNodeCount(level);
            // A level counts one value per node and summary: 10 nodes with 3 summaries add 30
            // values. With another level of 2 nodes and 1 summary, the sums are 12 nodes and 32
            // values.
            values += totaller.getNodeCount(level) * totaller.getTotallerInfo().getSubtotalInfo(level).summaries.size();
        }
        bytes += totaller.getSize();
    }
    // Set only now, so that the earlier rows on processing don't get the remark.
    table.commentOnInstances();
    table.addCount(codes::perfGroupNodes, nodes);
    table.addCount(codes::perfSummaryValues, values);
    table.addSize(codes::perfGroupTreeSize, bytes);
    table.addFlag(codes::perfGroupTreeInProgress, !sources.front()->needsTwoPasses());
}

static Table describeProcessing(DataSourceManager& manager, const DSDataSource& first)
{
    const RDReportDocument& document = manager.getDocument();
    Table table(document, codes::perfProcessing);
    const DSQueryPlan& plan = first.getReportState()->getLastPlan();
    table.addFlag(codes::perfServerGrouping, !first.getDefinitionInterface().readsRecords());
    table.addFlag(codes::perfServerSorting, first.getData().origin.isPreSorted);
    // Three answers are possible: no if the plan restricts no rows, partial if it restricts them
    // without taking the whole selection, and yes if it takes the whole.
    if (plan.restrictsRows && !plan.takesWholeSelection)
        table.add(codes::perfServerSelection, KTString::fromStringTable(codes::perfPartial));
    else
        table.addFlag(codes::perfServerSelection, plan.restrictsRows);
    table.addFlag(codes::perfTwoPasses, first.needsTwoPasses());
    table.addFlag(codes::perfTotalPageCount, document.getDefinition().usesTotalPageCount());
    // A main document counts only its first data source, a subreport all of its own, which the
    // remark on instances then tells. The list isn't empty here, because `first` was taken from
    // it.
    describeGroupTrees(
        table, manager.getDataSources().first(document.isSubreport() ? manager.getDataSources().size() : 1));
    return table;
}

static Table describeChanges(const DSDataSource& source)
{
    static constexpr struct {
        DSChange change;
        KTCode item;
    } aspects[] = {
        {DSChange::databaseFields, codes::perfChangedDatabaseFields},
        {DSChange::constantDatabaseFields, codes::perfChangedConstantFields},
        {DSChange::summaryFields, codes::perfChangedSummaries},
        {DSChange::runningTotalFields, codes::perfChangedRunningTotals},
        {DSChange::recordSelection, codes::perfChangedRecordSelection},
        {DSChange::groupSelection, codes::perfChangedGroupSelection},
        {DSChange::grouping, codes::perfChangedGroups},
        {DSChange::crossTabGrouping, codes::perfChangedCrossTabGroups},
        {DSChange::constantFormulas, codes::perfChangedConstantFormulas},
        {DSChange::recurringFormulas, codes::perfChangedRecurringFormulas},
        {DSChange::printTimeFormulas, codes::perfChangedPrintTimeFormulas},
        {DSChange::printTimeFormulaOrder, codes::perfChangedFormulaOrder},
        {DSChange::groupSorting, codes::perfChangedGroupSorting},
        {DSChange::linking, codes::perfChangedLinking},
        {DSChange::sorting, codes::perfChangedSorting},
        {DSChange::topN, codes::perfChangedTopN},
        {DSChange::groupNameFormula, codes::perfChangedGroupNames},
    };
    Table table(source.getReportDocument(), codes::perfLatestChanges);
    // Only the changes that are set get a row, in the order of the list above, so the table may be
    // returned without rows.
    for (const auto& [change, item] : aspects) {
        if (source.getLatestChanges()[change])
            table.add(item, KTString::fromStringTable(codes::perfChanged));
    }
    return table;
}

// --- The times

static void describePageTimes(Table& table, DSPerformanceStatistics& statistics)
{
    const auto &first = statistics[DSPhase::firstPage], &later = statistics[DSPhase::laterPage];
    if (first.count != 0)
        table.addTime(codes::perfFirstPageTime, first.total);
    // First and later pages are averaged together. One first page of 300 ms and four later pages
    // of 200 ms in all give 5 pages at 500 / 5 = 100 ms. The test also keeps the division from a
    // count of zero.
    if (const std::uint32_t pages = first.count + later.count) {
        table.addCount(codes::perfPagesFormatted, pages);
        table.addTime(codes::perfPageTime, (first.total + later.total) / pages);
    }
    if (const auto& starts = statistics[DSPhase::pageStart]; starts.count != 0) {
        // Four timed starts show as 5, but the average below divides by the 4 that were timed: 20
        // ms in all give 5 ms.
        table.addCount(codes::perfPageStarts, starts.count + 1); // that of the first page takes no time
        // The remark on all instances is taken off this row; the time in the next row keeps it.
        table.rows.back().comments.clear();
        table.addTime(codes::perfPageStartTime, starts.total / starts.count);
    }
}

static Table describeTiming(RDReportDocument& document)
{
    Table table(document, codes::perfTiming);
    DSPerformanceStatistics& statistics = DSPerformanceStatistics::of(document);
    // A phase with a count of 0 gets no row, so a missing time differs from one that rounds to 0
    // ms.
    auto addTotal = [&](KTCode item, DSPhase phase) {
        if (statistics[phase].count != 0)
            table.addTime(item, statistics[phase].total);
    };

    if (!document.isSubreport())
        table.addTime(codes::perfOpenTime, document.getLoadTime());
    table.commentOnInstances();
    addTotal(codes::perfQueryTime, DSPhase::query);
    addTotal(codes::perfReadingTime, DSPhase::reading);
    describePageTimes(table, statistics);
    if (document.isSubreport()) {
        // The number of instances and their total time go without the remark, which is then set
        // again for the charts and grids.
        table.comment.clear();
        table.addCount(codes::perfSubreportInstances, statistics[DSPhase::subreport].count);
        addTotal(codes::perfSubreportTime, DSPhase::subreport);
        table.commentOnInstances();
    }
    table.addCountIfAny(codes::perfChartsFormatted, statistics[DSPhase::chart].count);
    addTotal(codes::perfChartTime, DSPhase::chart);
    table.addCountIfAny(codes::perfOlapGridsFormatted, statistics[DSPhase::olapGrid].count);
    addTotal(codes::perfOlapGridTime, DSPhase::olapGrid);
    return table;
}

// --- All of them

std::vector<DSPerformanceCategory> getPerformanceInformation(RDReportDocument& report)
{
    std::vector<DSPerformanceCategory> categories;
    for (RDReportDocument* document : report.getAllDocuments()) {
        DataSourceManager& manager = DataSourceManager::of(*document);
        const std::span sources = manager.getDataSources();
        // Null if the document has no data sources. describeSavedData copes with that, and the
        // next two tables are left out.
        DSDataSource* first = sources.empty() ? nullptr : &sources.front()->getReader();
        categories.push_back(describeDefinition(*document));
        categories.push_back(describeSavedData(manager, first));
        // describeProcessing reads the report state without a test of its own. A document gives
        // five categories with a state and three without, so a category's position in the result
        // isn't fixed.
        if (first && first->getReportState()) {
            categories.push_back(describeProcessing(manager, *first));
            categories.push_back(describeChanges(*first));
        }
        categories.push_back(describeTiming(*document));
    }
    return categories;
}

void logPerformanceInformation(RDReportDocument& report)
{
    if (!DiagnosticLogger::isLoggingEnabled())
        return;
    const DiagnosticLogger outer(u"Performance information");
    for (const auto& [document, title, rows] : getPerformanceInformation(report)) {
        DiagnosticLogger log(document->isSubreport() ? document->getSubreportName() + u": " + title : title);
        for (const auto& [item, value, units, comments] : rows) {
            const KTString amount = units.isEmpty() ? value : value + u" " + units;
            // A value 12 with the unit KB and the remark x gives "12 KB (x)"; without either it is
            // just "12".
            log.addInformation(item, comments.isEmpty() ? amount : amount + u" (" + comments + u")");
        }
    }
}

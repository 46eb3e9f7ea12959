#include "print/state/DSReportState.h"

#include "data/DBDatabaseDefinition.h"
#include "data/reading/DBDatabaseQuery.h"
#include "print/parameters/DSDataSourceParameters.h"
#include "print/selection/PFAppliedSelection.h"
#include "print/selection/PFSelectionBuilder.h"
#include "print/state/DSQuerySelection.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/containers/definition/RDAreaPairs.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDSQLExpressionFieldDefinition.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDSortField.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"

namespace {

// --- Sorting

// The leading keys by which a database can sort as the report does.
struct QuerySort {
    std::vector<std::pair<const RDFieldDefinition*, QESortOrder>> items;
    bool isComplete = true; // they are all of the keys

    // Returns false when no further key may follow.
    bool add(const RDFieldDefinition* field, VXSortDirection direction, bool isLast, const RDReportDefinition& report)
    {
        if (!field || (!isA<RDDatabaseFieldDefinition>(*field) && !isA<RDSQLExpressionFieldDefinition>(*field)))
            return isComplete = false;
        // The database would order the rows of a day by their times, which the report doesn't see.
        const bool mayHideTime =
            field->getValueType() == RDValueType::date && report.options.convertDateTimeType == vxConvertDateTimeToDate;
        if (mayHideTime && !isLast)
            return isComplete = false;
        if (std::ranges::count(items, field, &decltype(items)::value_type::first) == 0)
            items.emplace_back(field, direction == vxAscendingOrder ? QESortOrder::ascending : QESortOrder::descending);
        return true;
    }
};

// Returns whether a group consists of equal values, and not of periods, ranges or runs of records.
bool groupsByPlainValue(const RDGroupOptions& options)
{
    constexpr std::uint32_t everySecond = 8; // the condition of date-times
    const bool isMoment = options.getConditionField()->getValueType() == RDValueType::dateTime;
    const VXSortDirection direction = options.getSortDirection();
    return (direction == vxAscendingOrder || direction == vxDescendingOrder)
        && options.getCondition() == (isMoment ? everySecond : 0);
}

QuerySort collectSortItems(const DSReportDefinitionInterface& run)
{
    const RDReportDefinition& report = run.getDefinition();
    QuerySort sort;
    if (!report.options.useIndexForSpeed)
        return {.items = {}, .isComplete = false};
    std::size_t keysLeft = run.getGroupAreaPairs().size() + run.getRecordSortFields().size();
    for (const RDGroupAreaPair* group : run.getGroupAreaPairs()) {
        const RDGroupOptions& options = group->getOptions();
        const RDFieldDefinition* field = groupsByPlainValue(options) ? options.getConditionField() : nullptr;
        if (!sort.add(field, options.getSortDirection(), --keysLeft == 0, report))
            return sort;
    }
    for (const RDSortField* sortField : run.getRecordSortFields()) {
        if (!sort.add(sortField->getField(), sortField->direction, --keysLeft == 0, report))
            break;
    }
    return sort;
}

bool needsNoSorting(const DSReportDefinitionInterface& run)
{
    auto isInArrivalOrder = [](const RDGroupAreaPair* group) { return keepsArrivalOrder(group->getOptions()); };
    return run.getRecordSortFields().empty() && std::ranges::all_of(run.getGroupAreaPairs(), isInArrivalOrder);
}

KTCode addGroupSorts(DBDatabaseQuery& query, const DSReportDefinitionInterface& run)
{
    for (const RDGroupAreaPair* group : run.getGroupAreaPairs()) {
        const RDGroupOptions& options = group->getOptions();
        if (isA<RDFormulaFieldDefinition>(*options.getConditionField()))
            break;
        DBGroupSort sort {.conditionField = options.getConditionField()};
        for (const RDSortField* sortField : run.getGroupSortFields()) {
            const auto* summary = castTo<RDSummaryFieldDefinition>(sortField->getField());
            if (sort.summaryField || !summary || summary->getGroup() != group)
                continue;
            sort.summaryField = summary;
            sort.isDescending = sortField->direction == vxDescendingOrder;
            // The largest count also stands for any larger one that a formula has given.
            sort.groupCount = options.getTopN() > 0 && options.getTopN() < INT16_MAX ? options.getTopN() : -1;
            sort.includesTies = options.includesTies();
            sort.keepsOthers = !options.discardsOthers();
        }
        TRY(query.addGroupSort(sort));
    }
    return success;
}

// --- Selecting

KTCode addSpecifiedRanges(const RDGroupOptions& options, const PFSelectionOptions& surroundings, PFSelectionTree& tree)
{
    RDFormulaFieldDefinition* formula = TRY(options.createInRangesFormula());
    {
        const RDFieldUse<> keepsItsCode(formula);
        buildSelectionFromFormula(*formula, surroundings, tree);
    }
    formula->getFieldManager()->removeField(*formula);
    return success;
}

KTResult<PFSelectionTree> buildSelectionTree(const DSReportDefinitionInterface& run, DSQueryRequest& request)
{
    RDReportDefinition& report = run.getDefinition();
    const PFSelectionOptions surroundings {
        &request.parameters, request.constants, report.options.convertNullFieldToDefault};
    PFSelectionTree tree;
    buildSelectionFromFormula(report.getRecordSelectionFormula(), surroundings, tree);
    for (const RDGroupAreaPair* group : run.getGroupAreaPairs()) {
        if (group->getOptions().discardsOtherValues())
            TRY(addSpecifiedRanges(group->getOptions(), surroundings, tree));
    }
    buildSelectionFromFormula(report.getExtraSelectionFormula(), surroundings, tree);
    if (!report.options.useIndexForSpeed)
        tree.dropAll();
    TRY(adjustToCapabilities(tree, DBDatabaseDefinition::of(report)));
    for (PFSelectionNode& condition : request.groupConditions)
        tree.addNode(std::move(condition));
    return tree;
}

// --- The rest of the query

KTCode addParameterValues(DBDatabaseQuery& query, const DSDataSourceParameters& parameters)
{
    for (const auto& value : parameters.getPromptingVarValues()) {
        const RDPromptingVarFieldDefinition* field = value->getPromptingVarField();
        if (field && field->isUsed() && field->isAskedByDatabase())
            TRY(query.setParameterValue(*value));
    }
    return success;
}

// The groups must be made of the same joined rows as the details would be.
KTCode addGrouping(DBDatabaseQuery& query, const DSReportDefinitionInterface& run)
{
    for (const RDFieldDefinition* field : run.collectGroupConditionFields(run.getFirstLevel(), run.getLastLevel()))
        TRY(query.addGroupField(*field));
    for (const RDFieldKind kind : {RDFieldKind::database, RDFieldKind::sqlExpression}) {
        for (const RDFieldDefinition* field : run.getDefinition().getFieldManager().getFields(kind)) {
            if (field->isUsed())
                TRY(query.addUsedField(*field));
        }
    }
    return success;
}

} // namespace

KTResult<DSQueryPlan> DSReportState::setUpQuery(DBDatabaseQuery& query, DSQueryRequest request)
{
    const DSReportDefinitionInterface& run = *m_definition;
    RDReportDefinition& report = run.getDefinition();
    DBDatabaseDefinition& database = query.getDefinition();
    std::vector<RDFieldDefinition*> fields = getConstantDatabaseFields();
    for (const DSFieldPlace& place : m_layout->getPlaces(SRPart::database))
        fields.push_back(place.field);
    if (fields.empty())
        return DSQueryPlan {.isSorted = true};

    TRY(query.open());
    for (const RDFieldDefinition* field : fields)
        TRY(query.addResultField(*field));
    const QuerySort sort = collectSortItems(run);
    for (const auto& [field, order] : sort.items)
        TRY(query.addSortField(*field, order));
    if (!run.readsRecords())
        TRY(addGrouping(query, run));

    const PFSelectionTree tree = TRY(buildSelectionTree(run, request));
    query.nothingToRead = tree.isFalse();
    if (QERef<QESelection> selection = TRY(makeQuerySelection(tree, database)))
        TRY(query.setSelectionFilter(std::move(selection)));
    TRY(query.addTablesAndLinks());
    TRY(addParameterValues(query, request.parameters));
    if (report.options.enableSelectDistinctRecords
        && TRY(database.checkCapability(DBCapability::selectDistinct, {&query})))
        TRY(query.setSelectDistinct(true));
    TRY(addGroupSorts(query, run));

    DSQueryPlan plan {.hasQuery = true,
        .isSorted = needsNoSorting(run),
        .hasSortedRows = !sort.items.empty(),
        .restrictsRows = !tree.isEmpty()};
    // Nulls come first in the database, but among the default values when they are converted.
    if (!plan.isSorted && sort.isComplete && !report.options.convertNullFieldToDefault
        && !database.sqlOverrides.orderBy.isSet && !database.fieldsForbidServerSort())
        plan.isSorted = TRY(database.checkCapability(DBCapability::pushDownSorting, {&query}));
    if (tree.isFalse() || (tree.isExact() && tree.isEmpty()))
        plan.isSelected = true;
    else if (tree.isExact() && hasSeveralRanges)
        plan.isSelected = TRY(database.checkCapability(DBCapability::pushDownSelection, {&query}));
    plan.takesWholeSelection = tree.isExact();
    return m_lastPlan = plan;
}

const std::shared_ptr<const PFAppliedSelection>& DSReportState::getAppliedSelection(const KTString& specialValues)
{
    if (!m_appliedSelection || m_appliedSelection->locale != GetLocaleID()
        || m_appliedSelection->specialValues != specialValues) {
        PFAppliedSelection applied = PFAppliedSelection::of(m_definition->getDefinition());
        applied.specialValues = specialValues;
        m_appliedSelection = std::make_shared<const PFAppliedSelection>(std::move(applied));
    }
    return m_appliedSelection;
}

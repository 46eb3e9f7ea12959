#include "print/state/DSReportSnapshot.h"

#include "print/state/DSAnalysisObjectItem.h"
#include "reportdef/containers/definition/RDReportAlert.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/formulas/RDSQLExpressionFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDSortField.h"

DSReportSnapshot::DSReportSnapshot() = default;
DSReportSnapshot::~DSReportSnapshot() = default;

static const RDFormulaFieldDefinitionBase* asFormula(RDFieldDefinition& field)
{
    return static_cast<RDFormulaFieldDefinitionBase*>(field.getFormula());
}

DSFieldItem::DSFieldItem(RDFieldDefinition& definition, FLFieldTime evaluationTime)
    : field(&definition)
    , time(evaluationTime)
    , type(definition.getValueType())
    , size(definition.getValueSize())
{
    if (const auto* formula = asFormula(definition)) {
        text = formula->getText();
        syntax = formula->getSyntax();
        option = formula->getFormulaOption();
        usesVariables = formula->usesNonLocalVariables();
        if (const FLCompiledFormula* compiled = formula->getCompiled())
            code = compiled->code.instructions;
    } else if (const auto* expression = castTo<RDSQLExpressionFieldDefinition>(&definition)) {
        text = expression->getText();
    }
}

bool DSFieldItem::matches(RDFieldDefinition& definition, FLFieldTime evaluationTime) const
{
    if (field.get() != &definition || time != evaluationTime || type != definition.getValueType()
        || size != definition.getValueSize())
        return false;
    if (const auto* formula = asFormula(definition)) {
        const FLCompiledFormula* compiled = formula->getCompiled();
        return text == formula->getText() && syntax == formula->getSyntax() && option == formula->getFormulaOption()
            && (code.empty() || !compiled
                || std::ranges::equal(code, compiled->code.instructions, &FLInstruction::isEquivalentTo));
    }
    const auto* expression = castTo<RDSQLExpressionFieldDefinition>(&definition);
    return !expression || text == expression->getText();
}

DSSummaryItem DSSummaryItem::of(RDSummaryFieldDefinitionBase& total)
{
    const auto* summary = castTo<RDSummaryFieldDefinition>(&total);
    const bool isPercentage = total.isPercentage() || total.getCrossTabAxis() != 0;
    return {
        .field = &total,
        .groupLevel = summary ? summary->getGroupLevel() : std::int16_t {-1},
        .summarizedField = total.getSummarizedField(),
        .operation = total.getOperation(),
        .secondField = total.getSecondField(),
        .parameter = total.getOperationParameter(),
        .hierarchicalType = total.getHierarchicalType(),
        .isPercentage = isPercentage,
        .percentageLevel = isPercentage ? total.getPercentageLevel() : std::uint16_t {0},
        .crossTabAxis = total.getCrossTabAxis(),
    };
}

DSRunningTotalItem DSRunningTotalItem::of(RDRunningTotalFieldDefinition& total)
{
    auto copy = [](const RDRunningTotalCondition& condition) {
        return Condition {
            condition.getKind(), condition.getField(), condition.getGroupNumber(), condition.getFormula()};
    };
    return {DSSummaryItem::of(total), copy(*total.getEvaluateCondition()), copy(*total.getResetCondition())};
}

DSGroupItem DSGroupItem::of(const RDGroupOptions& options)
{
    const RDValueRangeList* ranges = options.getValueRanges();
    const bool hasNFormula = options.getNFormula() != nullptr;
    Grouping grouping {
        .conditionField = options.getConditionField(),
        .condition = options.getCondition(),
        .direction = options.getDirectionFormula() ? vxAscendingOrder : options.getSortDirection(),
        .directionFormula = options.getDirectionFormula(),
        .orderFormula = options.getSpecifiedOrderFormula(),
        .ranges = ranges ? std::optional(*ranges) : std::nullopt,
        .othersName = options.getSpecifiedOrderOthersName(),
        .discardsOtherValues = options.discardsOtherValues(),
        .isHierarchical = options.isHierarchicalGrouping(),
        .parentID = options.getParentIDField(),
        .instanceID = options.getInstanceIDField(),
    };
    TopN topN {
        .formula = options.getNFormula(),
        .formulaOption = options.getNFormulaOption(),
        .count = hasNFormula ? std::int16_t {0} : options.getTopN(),
        .percent = hasNFormula ? 0 : options.getTopPercent(),
        .discardsOthers = options.discardsOthers(),
        .includesTies = options.includesTies(),
        .othersName = options.getGroupSortOthersName(),
        .sortKeys = options.getSortKeys(),
    };
    Name name {
        .field = options.getGroupNameField(),
        .formula = options.groupNameMode != 0 ? options.getGroupNameFormula() : nullptr,
        .usesEndOfPeriod = options.useEndOfPeriod,
    };
    return {std::move(grouping), std::move(topN), std::move(name)};
}

std::vector<DSSortItem> DSSortItem::of(std::span<RDSortField* const> sortFields)
{
    std::vector<DSSortItem> items;
    for (const RDSortField* sortField : sortFields)
        items.push_back({sortField->getField(), sortField->direction});
    return items;
}

std::vector<DSAlertItem> DSAlertItem::of(const RDReportDefinition& report)
{
    auto textOf = [](const RDFormulaFieldDefinition* formula) { return formula ? formula->getText() : KTString(); };
    std::vector<DSAlertItem> items;
    for (const RDReportAlert* alert : report.alerts.getOwn()) {
        if (alert->isEnabled())
            items.push_back({alert->getName(), textOf(alert->getConditionFormula()), textOf(alert->getMessageFormula()),
                alert->getDefaultMessage(), alert->getEvaluationLevel()});
    }
    return items;
}

DSComparisonSettings DSComparisonSettings::of(const RDReportDefinition& report)
{
    const RDReportOptions& options = report.options;
    return {report.isCaseSensitive(), options.convertNullFieldToDefault, options.convertOtherNullsToDefault,
        options.convertDateTimeType == vxConvertDateTimeToDate};
}

DSQueriedRows DSQueriedRows::of(const DSReportSnapshot& snapshot, const RDReportDefinition& report)
{
    return {snapshot.readsRecords, snapshot.comparison.convertsNullFields, snapshot.comparison.convertsOtherNulls,
        report.options.enableSelectDistinctRecords, hasRowsByLetterCase(report) && snapshot.comparison.isCaseSensitive,
        snapshot.columns, snapshot.links, snapshot.origins};
}

bool DSQueriedRows::canReplace(const DSQueriedRows& others) const
{
    auto isHeld = [&](const DSFieldItem& wanted) {
        return std::ranges::any_of(columns, [&](const DSFieldItem& column) {
            return column.field && column.field == wanted.field && column.time == wanted.time
                && column.type == wanted.type && column.size == wanted.size && column.text == wanted.text;
        });
    };
    return readsRecords && others.readsRecords && convertsNulls == others.convertsNulls
        && convertsOtherNulls == others.convertsOtherNulls && links == others.links && origins == others.origins
        && isCaseSensitive == others.isCaseSensitive && isDistinct == others.isDistinct
        && (!isDistinct || columns.size() == others.columns.size()) && std::ranges::all_of(others.columns, isHeld);
}

#include "print/datasource/DSReadingPass.h"

#include "messages/datasource.h"
#include "print/datasource/DSDataSource.h"
#include "print/datasource/DSErrors.h"
#include "print/datasource/context/DSDataContext.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "print/parameters/DSDataSourceParameters.h"
#include "print/state/DSReportState.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/containers/definition/RDReportAlert.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/formulas/RDEvaluation.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDGroupOptions.h"

KTResult<bool> testCondition(
    RDFormulaFieldDefinition& condition, FLRecordContext& context, PFSimplifiedSelection* forRun)
{
    bool isTrue = false;
    TRY(condition.evaluateCondition({&context}, isTrue, forRun));
    return isTrue;
}

RDFormulaFieldDefinition* getAlertCondition(const RDReportAlert& alert)
{
    RDFormulaFieldDefinition* condition = alert.getConditionFormula();
    return condition && condition->hasCode() ? condition : nullptr;
}

std::vector<RDReportAlert*> getActiveAlerts(const RDReportDefinition& definition)
{
    std::vector<RDReportAlert*> alerts = definition.alerts.getOwn();
    std::erase_if(alerts, [](const RDReportAlert* alert) { return !alert->isEnabled() || !getAlertCondition(*alert); });
    return alerts;
}

// Otherwise each record would fetch all values of such a parameter and compare them one by one.
static std::unique_ptr<PFSimplifiedSelection> compileLists(
    RDFormulaFieldDefinition& condition, FLRecordContext& constants)
{
    const auto hasList = [](const RDFieldDefinition& field) {
        const auto* parameter = castTo<RDPromptingVarFieldDefinition>(&field);
        return parameter && parameter->holdsMultipleValues();
    };
    if (!condition.isAnyBehind(hasList))
        return nullptr;
    auto forRun = std::make_unique<PFSimplifiedSelection>(condition);
    return forRun->compile(constants) ? std::move(forRun) : nullptr;
}

// Every group has an order formula, but only that of a specified order depends on the record.
static const void* findConstantResult(const RDFormulaFieldDefinition& formula, const RDReportDefinition& definition)
{
    static constexpr double ownGroup = 100.0 * std::int32_t {RDGroupOptions::groupOfOwnValue};
    for (std::size_t group = 0; const RDGroupOptions* options = definition.getGroupOptions(group); ++group) {
        if (options->getSpecifiedOrderFormula() == &formula && options->hasConstantOrderFormula())
            return &ownGroup;
    }
    return nullptr;
}

DSReadingPass::DSReadingPass(DSDataSource& source, Selection selection)
    : m_source(source)
{
    const RDReportDefinition& definition = source.m_definition->getDefinition();
    for (RDFormulaFieldDefinition* formula : source.m_state->getRecurringFormulas()) {
        if (const DSFieldPlace* place = source.m_layout->find(*formula))
            m_formulas.push_back({formula, place, findConstantResult(*formula, definition)});
    }
    if (!source.m_parameters->hasAlerts() && source.m_definition->readsRecords()) {
        m_alerts = getActiveAlerts(definition);
        std::erase_if(m_alerts, std::not_fn(&RDReportAlert::isRecordLevel));
    }
    if (source.m_manager.isUsingDummyValues())
        return;

    auto addCondition = [&](RDFormulaFieldDefinition* condition) {
        if (condition && condition->hasCode())
            m_conditions.push_back({condition, compileLists(*condition, source.getReadingContext())});
    };
    // Rows that the database has grouped lack the columns of the selection.
    const bool hasColumns = source.m_state->selectionFieldsAvailable();
    if (hasColumns && selection == Selection::needed)
        addCondition(&definition.getRecordSelectionFormula());
    if (hasColumns && !definition.getExtraSelectionFormula().isPrintTime())
        addCondition(&definition.getExtraSelectionFormula());
    for (const KTRef<RDReportAlert>& alert : source.m_parameters->getAlerts()) {
        if (alert->isRecordLevel() && source.m_definition->readsRecords())
            addCondition(alert->getConditionFormula());
    }

    const auto usesVariables = [](const auto* formula) { return formula->usesNonLocalVariables(); };
    const auto usesFormulas = [](const RDFormulaFieldDefinition* condition) {
        return condition->isAnyBehind([](const RDFieldDefinition& field) { return field.isFormulaField(); });
    };
    const bool changesVariables = std::ranges::any_of(m_conditions, usesVariables, &Condition::formula);
    m_selectsFirst = !changesVariables && std::ranges::none_of(m_conditions, usesFormulas, &Condition::formula);
    m_countsSelected = !changesVariables && std::ranges::any_of(m_formulas, usesVariables, &Formula::field);

    const std::span<const DSRecordLayout::Level> levels = source.m_layout->getLevels();
    for (std::size_t level = 1; level < levels.size(); ++level) {
        if (levels[level].orderFormula && definition.getGroupOptions(level - 1)->discardsOtherValues())
            m_discardingOrders.push_back(levels[level].orderFormula);
    }
}

void DSReadingPass::releaseParameterLists()
{
    for (Condition& condition : m_conditions)
        condition.forRun.reset();
}

KTCode DSReadingPass::evaluateFormulas(SRRecord& record)
{
    for (auto [formula, place, constant] : m_formulas) {
        const void* value = constant
            ? constant
            : TRY_AS(codes::readingFormulasFailed, DSDataSource::evaluateIn(m_source.getReadingContext(), *formula));
        if (value)
            record.setValue(*place, value);
    }
    return success;
}

KTResult<KTRef<FLFormulaVariableValueSet>> DSReadingPass::captureCounts()
{
    if (!m_countsSelected)
        return KTRef<FLFormulaVariableValueSet>();
    return m_source.captureVariables(m_source.getReadingVariables(), FLFormulaVariableValueSet::Kind::any);
}

KTResult<bool> DSReadingPass::testConditions()
{
    for (const auto& [condition, forRun] : m_conditions) {
        if (!TRY_AS(
                codes::recordSelectionFailed, testCondition(*condition, m_source.getReadingContext(), forRun.get())))
            return false;
    }
    return true;
}

KTResult<bool> DSReadingPass::testOrders(SRRecord& record)
{
    for (const DSFieldPlace* order : m_discardingOrders) {
        const void* code = TRY_AS(codes::recordFilterFailed, record.getValue(*order));
        if (!code || std::trunc(valueToDouble(order->type, code) / 100) == double {RDGroupOptions::discarded})
            return false;
    }
    return true;
}

KTResult<bool> DSReadingPass::isSelected(SRRecord& record)
{
    return TRY(testConditions()) ? testOrders(record) : KTResult<bool>(false);
}

// A formula that counts must give the same numbers whether the database has left the other records out or not.
KTResult<bool> DSReadingPass::examine(SRRecord& record)
{
    if (m_selectsFirst && !TRY(testConditions()))
        return false;
    const bool isDecided = m_selectsFirst && m_discardingOrders.empty();
    const KTRef<FLFormulaVariableValueSet> before =
        isDecided ? KTRef<FLFormulaVariableValueSet>() : TRY(captureCounts());
    TRY(evaluateFormulas(record));
    const bool isWanted = isDecided || TRY(m_selectsFirst ? testOrders(record) : isSelected(record));
    if (!isWanted && before)
        TRY(m_source.restoreVariables(m_source.getReadingVariables(), before.get()));
    return isWanted;
}

/*
 * Decides for each record of a reading pass whether it is kept, and fills in its recurring
 * formulas on the way. The constructor gathers formulas, alerts, conditions and discarding orders,
 * and arrangeFormulas splits the formulas into three runs. For each record, examine evaluates a
 * run, tests what depends on it and goes on only while the record is still wanted. The variables
 * of the reading context carry over from record to record, so they may have to be put back after a
 * rejected one.
 */
#include "print/datasource/DSRowExaminer.h"

#include "messages/datasource.h"
#include "print/datasource/DSDataSource.h"
#include "print/datasource/DSErrors.h"
#include "print/datasource/DSFormulaContexts.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "print/parameters/DSDataSourceParameters.h"
#include "print/state/DSReportState.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/containers/definition/RDReportAlert.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/formulas/RDEvaluation.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDGroupOptions.h"

RDFormulaFieldDefinition* getAlertCondition(const RDReportAlert& alert)
{
    // A formula without code counts as no condition, so callers have only null to check for.
    RDFormulaFieldDefinition* condition = alert.getConditionFormula();
    return condition && condition->hasCode() ? condition : nullptr;
}

std::vector<RDReportAlert*> getActiveAlerts(const RDReportDefinition& definition)
{
    std::vector<RDReportAlert*> alerts = definition.alerts.getOwn();
    std::erase_if(alerts, [](const RDReportAlert* alert) { return !alert->isEnabled() || !getAlertCondition(*alert); });
    return alerts;
}

static bool isList(const std::unique_ptr<DSPromptingVarValue>& value)
{
    return value->getPromptingVarField() && value->getPromptingVarField()->holdsMultipleValues();
}

DSRowExaminer::Condition::Condition(RDFormulaFieldDefinition& condition, DSDataSource& source)
    : formula(&condition)
{
    // Compiling pays only if some parameter value belongs to a multiple-value parameter and the
    // condition has such a parameter behind it. The values are checked first, so that without a
    // list the fields behind the condition aren't walked.
    const bool hasList = std::ranges::any_of(source.getParameters().getPromptingVarValues(), isList)
        && condition.isAnyBehind([](const RDFieldDefinition& field) {
               const auto* parameter = castTo<RDPromptingVarFieldDefinition>(&field);
               return parameter && parameter->holdsMultipleValues();
           });
    // Otherwise each record would fetch all values of such a parameter and compare them one by one.
    if (hasList) {
        forRun = std::make_unique<PFSimplifiedSelection>(condition);
        // A failure to compile isn't an error. testCondition then gets null, as it does for a
        // condition without lists.
        if (!forRun->compile(source.getContexts().getReadingContext()))
            forRun.reset();
    }
}

// Every group has an order formula, but only that of a specified order depends on the record.
static const void* findConstantResult(const RDFormulaFieldDefinition& formula, const RDReportDefinition& definition)
{
    // testOrders divides a code by 100 to find its group, so the group number has to stand in the
    // hundreds here, too. The value is static because Formula::constant keeps only its address.
    static constexpr double ownGroup = 100.0 * std::int32_t {RDGroupOptions::groupOfOwnValue};
    for (std::size_t group = 0; const RDGroupOptions* options = definition.getGroupOptions(group); ++group) {
        if (options->getSpecifiedOrderFormula() == &formula && options->hasConstantOrderFormula())
            return &ownGroup;
    }
    return nullptr;
}

DSRowExaminer::DSRowExaminer(DSDataSource& source, Selection selection)
    : m_source(source)
{
    const RDReportDefinition& definition = source.getDefinitionInterface().getDefinition();
    for (RDFormulaFieldDefinition* formula : source.getReportState()->getRecurringFormulas()) {
        if (const DSFieldPlace* place = source.getRecordLayout()->find(*formula))
            m_formulas.push_back({formula, place, findConstantResult(*formula, definition)});
    }
    // Alerts given with the parameters become conditions further down, and then none are gathered
    // here. This comes before the return for dummy values, so such a run can have alerts, too.
    if (!source.getParameters().hasAlerts() && source.getDefinitionInterface().readsRecords()) {
        m_alerts = getActiveAlerts(definition);
        std::erase_if(m_alerts, std::not_fn(&RDReportAlert::isRecordLevel));
    }
    // Made-up rows are all kept. Both counts stay 0, so examine evaluates all formulas in its last
    // step.
    if (source.getDataSourceManager().isUsingDummyValues())
        return;

    auto addCondition = [&](RDFormulaFieldDefinition* condition) {
        if (condition && condition->hasCode())
            m_conditions.emplace_back(*condition, source);
    };
    // Rows that the database has grouped lack the columns of the selection.
    const bool hasColumns = source.getReportState()->selectionFieldsAvailable();
    if (hasColumns && selection == Selection::needed)
        addCondition(&definition.getRecordSelectionFormula());
    // Tested even if the database has done the record selection, unless the formula belongs to
    // print time.
    if (hasColumns && !definition.getExtraSelectionFormula().isPrintTime())
        addCondition(&definition.getExtraSelectionFormula());
    for (const KTRef<RDReportAlert>& alert : source.getParameters().getAlerts()) {
        if (alert->isRecordLevel() && source.getDefinitionInterface().readsRecords())
            addCondition(alert->getConditionFormula());
    }

    const std::span<const DSRecordLayout::Level> levels = source.getRecordLayout()->getLevels();
    // Level 0 is skipped, as level n goes with the options of group n - 1.
    for (std::size_t level = 1; level < levels.size(); ++level) {
        if (levels[level].orderFormula && definition.getGroupOptions(level - 1)->discardsOtherValues())
            m_discardingOrders.push_back(levels[level].orderFormula);
    }
    arrangeFormulas();
}

// Puts what the conditions need first, then what the discarding orders add, then the rest. With
// formulas A B C D, a condition that needs C and an order that needs B, the first partition gives
// C A B D and a count of 1, the second C B A D and a count of 2.
void DSRowExaminer::arrangeFormulas()
{
    if (m_formulas.empty())
        return;
    std::unordered_set<const RDFieldDefinition*> needed;
    const auto need = [&](const RDFormulaFieldDefinition& formula) {
        needed.insert(&formula);
        // The callback returns false so that the walk goes on to the last field instead of
        // stopping at the first.
        formula.isAnyBehind([&](const RDFieldDefinition& field) {
            needed.insert(&field);
            return false;
        });
    };
    const auto countNeeded = [&] { // and puts them first
        // The partition is stable, so formulas within a run keep their order. The set only grows,
        // so the second count includes the first.
        const auto others = std::ranges::stable_partition(
            m_formulas, [&](const Formula& formula) { return needed.contains(formula.field); });
        return m_formulas.size() - others.size();
    };
    for (const Condition& condition : m_conditions)
        need(*condition.formula);
    m_countForConditions = countNeeded();
    for (const DSFieldPlace* order : m_discardingOrders)
        need(static_cast<const RDFormulaFieldDefinition&>(*order->field));
    m_countForOrders = countNeeded();

    // Formulas with variables depend on each other in ways that only their order tells.
    const auto usesVariables = [](const auto* formula) { return formula->usesNonLocalVariables(); };
    const bool changesVariables = std::ranges::any_of(m_conditions, usesVariables, &Condition::formula);
    const bool needsVariables =
        std::ranges::any_of(std::span(m_formulas).first(m_countForOrders), usesVariables, &Formula::field);
    // With both counts at the full size, examine evaluates all formulas before the first test, and
    // its later steps have nothing left to do.
    if (changesVariables || needsVariables)
        m_countForConditions = m_countForOrders = m_formulas.size();
    // Once a condition itself changes variables, nothing is undone for a rejected record, not even
    // what the formulas did.
    m_countsSelected = needsVariables && !changesVariables;
}

void DSRowExaminer::releaseParameterLists()
{
    for (Condition& condition : m_conditions)
        condition.forRun.reset();
}

KTCode DSRowExaminer::evaluate(std::span<const Formula> formulas, SRRecord& record)
{
    for (auto [formula, place, constant] : formulas) {
        const void* value = constant
            ? constant
            : TRY_AS(codes::readingFormulasFailed,
                DSFormulaContexts::evaluateIn(m_source.getContexts().getReadingContext(), *formula));
        // A null result isn't stored, so the field stays as it was in the record.
        if (value)
            record.setValue(*place, value);
    }
    return success;
}

KTResult<KTRef<FLFormulaVariableValueSet>> DSRowExaminer::captureCounts()
{
    if (!m_countsSelected)
        return KTRef<FLFormulaVariableValueSet>();
    DSFormulaContexts& contexts = m_source.getContexts();
    return contexts.captureVariables(contexts.getReadingVariables(), DSFormulaContexts::Kind::any);
}

KTCode DSRowExaminer::restoreCounts(const FLFormulaVariableValueSet& before)
{
    DSFormulaContexts& contexts = m_source.getContexts();
    return contexts.restoreVariables(contexts.getReadingVariables(), &before);
}

KTResult<bool> DSRowExaminer::testConditions()
{
    for (const Condition& condition : m_conditions) {
        if (!TRY_AS(codes::recordSelectionFailed,
                testCondition(*condition.formula, m_source.getContexts().getReadingContext(), condition.forRun.get())))
            return false;
    }
    return true;
}

KTResult<bool> DSRowExaminer::testOrders(SRRecord& record)
{
    for (const DSFieldPlace* order : m_discardingOrders) {
        const void* code = TRY_AS(codes::recordFilterFailed, record.getValue(*order));
        // The group of a code is its hundreds: 302 / 100 is 3.02, which trunc makes 3. A null code
        // counts as discarded.
        if (!code || std::trunc(valueToDouble(order->type, code) / 100) == double {RDGroupOptions::discarded})
            return false;
    }
    return true;
}

KTResult<bool> DSRowExaminer::isSelected(SRRecord& record)
{
    return TRY(testConditions()) ? testOrders(record) : KTResult<bool>(false);
}

// A formula that counts must give the same numbers whether the database has left the other records out or not.
KTResult<bool> DSRowExaminer::examine(SRRecord& record)
{
    const std::span<const Formula> formulas = m_formulas;
    const KTRef<FLFormulaVariableValueSet> before = TRY(captureCounts());
    // The order of the steps matters: the conditions read formulas of the first run, the
    // discarding orders those of the first two. Without discarding orders the second run is empty,
    // and the last call starts right after the first.
    TRY(evaluate(formulas.first(m_countForConditions), record));
    bool isWanted = TRY(testConditions());
    if (isWanted && !m_discardingOrders.empty()) {
        TRY(evaluate(formulas.first(m_countForOrders).subspan(m_countForConditions), record));
        isWanted = TRY(testOrders(record));
    }
    // The third run is left out for a rejected record, and captured variables go back to what they
    // were before it.
    if (isWanted)
        TRY(evaluate(formulas.subspan(m_countForOrders), record));
    else if (before)
        TRY(restoreCounts(*before));
    return isWanted;
}

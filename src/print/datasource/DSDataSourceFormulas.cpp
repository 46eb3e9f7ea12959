// The formulas, selections and alerts that a data source evaluates, and the variables that they use.

#include "formulas/base/FLUserFunctionManager.h"
#include "messages/datasource.h"
#include "print/datasource/DSDataSource.h"
#include "print/datasource/DSErrors.h"
#include "print/datasource/context/DSDataContext.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "print/parameters/DSDataSourceParameters.h"
#include "print/state/DSReportState.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/containers/definition/RDAreaPairs.h"
#include "reportdef/containers/definition/RDReportAlert.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/formulas/RDEvaluation.h"
#include "reportdef/fieldmgr/formulas/RDReportFormulaInterface.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDGroupOptions.h"

namespace {

KTResult<bool> test(
    RDFormulaFieldDefinition& condition, FLRecordContext& context, PFSimplifiedSelection* forRun = nullptr)
{
    bool isTrue = false;
    TRY(condition.evaluateCondition({&context}, isTrue, forRun));
    return isTrue;
}

// Returns the alert's condition, or null if it has none.
RDFormulaFieldDefinition* getCondition(const RDReportAlert& alert)
{
    RDFormulaFieldDefinition* condition = alert.getConditionFormula();
    return condition && condition->hasCode() ? condition : nullptr;
}

std::vector<RDReportAlert*> getActiveAlerts(const RDReportDefinition& definition)
{
    std::vector<RDReportAlert*> alerts = definition.alerts.getOwn();
    std::erase_if(alerts, [](const RDReportAlert* alert) { return !alert->isEnabled() || !getCondition(*alert); });
    return alerts;
}

// Otherwise each record would fetch all values of such a parameter and compare them one by one.
std::unique_ptr<PFSimplifiedSelection> compileLists(RDFormulaFieldDefinition& condition, FLRecordContext& constants)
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

} // namespace

DSDataSource::Visit::Visit(DSDataContext& context, SRRecord* current, SRRecord* previous, SRRecord* next)
    : m_context(context)
    , m_previous(previous)
    , m_current(current)
    , m_next(next)
{
    exchange();
}

void DSDataSource::Visit::exchange()
{
    std::swap(m_previous, m_context.m_previous);
    std::swap(m_current, m_context.m_current);
    std::swap(m_next, m_context.m_next);
}

KTResult<const void*> DSDataSource::evaluateFormula(
    SRRecord& record, RDFormulaFieldDefinition& formula, FLRecordContext* context)
{
    if (context)
        return evaluateIn(*context, formula);
    Visit visit(*m_visitingContext, &record);
    return evaluateIn(*m_visitingContext, formula);
}

KTResult<const void*> DSDataSource::evaluateIn(FLRecordContext& context, RDFormulaFieldDefinition& formula)
{
    TRY(formula.evaluate({&context}));
    const FLFormulaResult& result = formula.getResult();
    return result.isPresent ? static_cast<const void*>(result.bytes.data()) : nullptr;
}

KTResult<bool> DSDataSource::evaluateWithNeighbours(
    RDFormulaFieldDefinition& condition, SRRecord& record, SRRecord* previous, SRRecord* next)
{
    Visit visit(*m_visitingContext, &record, previous, next);
    return TRY_AS(codes::groupSelectionFailed, test(condition, *m_visitingContext));
}

// --- While records are read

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

void DSDataSource::prepareRecordSteps(Selection selection)
{
    m_steps = {};
    const RDReportDefinition& definition = m_definition->getDefinition();
    for (RDFormulaFieldDefinition* formula : m_state->getRecurringFormulas()) {
        if (const DSFieldPlace* place = m_layout->find(*formula))
            m_steps.formulas.push_back({formula, place, findConstantResult(*formula, definition)});
    }
    if (!m_parameters->hasAlerts() && m_definition->readsRecords()) {
        m_steps.alerts = getActiveAlerts(definition);
        std::erase_if(m_steps.alerts, std::not_fn(&RDReportAlert::isRecordLevel));
    }
    if (m_manager.isUsingDummyValues())
        return;

    auto addCondition = [&](RDFormulaFieldDefinition* condition) {
        if (condition && condition->hasCode())
            m_steps.conditions.push_back({condition, compileLists(*condition, *m_readingContext)});
    };
    // Rows that the database has grouped lack the columns of the selection.
    bool hasColumns = m_state->selectionFieldsAvailable();
    if (hasColumns && selection == Selection::needed)
        addCondition(&definition.getRecordSelectionFormula());
    if (hasColumns && !definition.getExtraSelectionFormula().isPrintTime())
        addCondition(&definition.getExtraSelectionFormula());
    for (const KTRef<RDReportAlert>& alert : m_parameters->getAlerts()) {
        if (alert->isRecordLevel() && m_definition->readsRecords())
            addCondition(alert->getConditionFormula());
    }

    const auto usesVariables = [](const auto* formula) { return formula->usesNonLocalVariables(); };
    const auto usesFormulas = [](const RDFormulaFieldDefinition* condition) {
        return condition->isAnyBehind([](const RDFieldDefinition& field) { return field.isFormulaField(); });
    };
    const bool changesVariables =
        std::ranges::any_of(m_steps.conditions, usesVariables, &RecordSteps::Condition::formula);
    m_steps.selectsFirst =
        !changesVariables && std::ranges::none_of(m_steps.conditions, usesFormulas, &RecordSteps::Condition::formula);
    m_steps.countsSelected =
        !changesVariables && std::ranges::any_of(m_steps.formulas, usesVariables, &RecordSteps::Formula::field);

    std::span<const DSRecordLayout::Level> levels = m_layout->getLevels();
    for (std::size_t level = 1; level < levels.size(); ++level) {
        if (levels[level].orderFormula && definition.getGroupOptions(level - 1)->discardsOtherValues())
            m_steps.discardingOrders.push_back(levels[level].orderFormula);
    }
}

// The compiled lists count as uses of their parameters, which the host may by now have taken out of the selection.
void DSDataSource::releaseParameterLists()
{
    for (RecordSteps::Condition& condition : m_steps.conditions)
        condition.forRun.reset();
}

KTCode DSDataSource::evaluateRecordFormulas()
{
    for (auto [formula, place, constant] : m_steps.formulas) {
        const void* value =
            constant ? constant : TRY_AS(codes::readingFormulasFailed, evaluateIn(*m_readingContext, *formula));
        if (value)
            m_record->setValue(*place, value);
    }
    return success;
}

KTResult<KTRef<FLFormulaVariableValueSet>> DSDataSource::captureCounts()
{
    if (!m_steps.countsSelected)
        return KTRef<FLFormulaVariableValueSet>();
    return captureVariables(*m_readingVariables, FLFormulaVariableValueSet::Kind::any);
}

KTResult<bool> DSDataSource::testConditions()
{
    for (const auto& [condition, forRun] : m_steps.conditions) {
        if (!TRY_AS(codes::recordSelectionFailed, test(*condition, *m_readingContext, forRun.get())))
            return false;
    }
    return true;
}

KTResult<bool> DSDataSource::testOrders()
{
    for (const DSFieldPlace* order : m_steps.discardingOrders) {
        const void* code = TRY_AS(codes::recordFilterFailed, m_record->getValue(*order));
        if (!code || std::trunc(valueToDouble(order->type, code) / 100) == double {RDGroupOptions::discarded})
            return false;
    }
    return true;
}

KTResult<bool> DSDataSource::testRecordSelection()
{
    return TRY(testConditions()) ? testOrders() : KTResult<bool>(false);
}

KTCode DSDataSource::totalRecord()
{
    TRY_AS(codes::totalRecordFailed, m_totaller->addRecord(*m_record));
    ++m_recordsTotalled;
    for (RDReportAlert* alert : m_steps.alerts)
        TRY(evaluateAlert(*alert, *m_readingContext));
    return success;
}

KTCode DSDataSource::finishFormulas()
{
    m_runVariables = TRY(captureVariables(*m_readingVariables, FLFormulaVariableValueSet::Kind::reading));
    m_valid.formulas = true;
    return success;
}

// --- When records are given out

KTResult<bool> DSDataSource::isShown(SRRecord& record, const DSRecordWalk& walk)
{
    RDFormulaFieldDefinition& extraSelection = *m_extraSelection;
    if (extraSelection.hasCode() && extraSelection.isPrintTime()
        && !TRY(evaluateWithNeighbours(extraSelection, record, nullptr, nullptr)))
        return false;
    return walk.testsGroupSelection ? testGroupSelection(record) : true;
}

KTResult<bool> DSDataSource::testGroupSelection(SRRecord& record)
{
    if (!m_groupSelection->hasCode() && m_parameters->getAlerts().empty()) [[likely]]
        return true;
    if (m_manager.isUsingDummyValues())
        return true;
    if (!TRY(evaluateWithNeighbours(*m_groupSelection, record, nullptr, nullptr)))
        return false;
    for (const KTRef<RDReportAlert>& alert : m_parameters->getAlerts()) {
        RDFormulaFieldDefinition* condition = alert->isRecordLevel() ? nullptr : getCondition(*alert);
        if (condition && !TRY(evaluateWithNeighbours(*condition, record, nullptr, nullptr)))
            return false;
    }
    return true;
}

// --- Alerts

KTCode DSDataSource::evaluateAlert(RDReportAlert& alert, DSDataContext& context)
{
    const KTResult<bool> isTriggered = test(*alert.getConditionFormula(), context);
    if (isTriggered.failed()) {
        const KTString place = KTString::fromMessage(codes::alertPlace, {alert.getName()});
        return KTRStoreError(codes::readingFormulasFailed, isTriggered.code(), place);
    }
    if (!*isTriggered)
        return success;
    KTString defaultMessage = alert.getDefaultMessage();
    std::u16string_view message = defaultMessage.view();
    if (RDFormulaFieldDefinition* formula = alert.getMessageFormula(); formula && !formula->getText().isEmpty()) {
        if (!formula->hasCode())
            TRY(formula->check());
        if (formula->hasCode())
            TRY(formula->evaluateText({&context}, message));
    }
    addTriggeredAlert(alert);
    alert.alertMessage = message;
    return success;
}

KTCode DSDataSource::evaluateGroupAlerts()
{
    if (m_parameters->hasAlerts())
        return success;
    KTRef<SRRecord> record;
    for (RDReportAlert* alert : getActiveAlerts(m_definition->getDefinition())) {
        auto level = static_cast<std::uint16_t>(alert->getEvaluationLevel());
        if (alert->isRecordLevel() || level >= m_totallerInfo->getNLevels() || m_totaller->getRecordCount() == 0)
            continue;
        if (!record)
            record = SRRecord::create(*this);
        for (auto group = TRY(m_totaller->getNodeForRecord(level, 0)); group; group = group->getNextInLevel()) {
            m_totaller->setRecordGroupFlags(group->getFirstRecordNumber() + group->getRecordCount() - 1, *record);
            Visit visit(*m_visitingContext, record.get());
            if (TRY(testGroupSelection(*record)))
                TRY(evaluateAlert(*alert, *m_visitingContext));
        }
    }
    return success;
}

// --- Variables. The state of user-function libraries is saved and restored with them.

KTResult<KTRef<FLFormulaVariableValueSet>> DSDataSource::captureVariables(const FLFormulaVariableValueSet& variables,
    FLFormulaVariableValueSet::Kind kind, const std::vector<FLFormulaVariable*>* only)
{
    KTRef<FLFormulaVariableValueSet> copy = FLFormulaVariableValueSet::create(variables, kind, only);
    FLUserFunctionManager& functions = getReportDocument().getFormulaInterface().getUserFunctions();
    if (kind != FLFormulaVariableValueSet::Kind::shared)
        copy->libraryStates = TRY(functions.captureStates(&m_manager.getMainManager()));
    return copy;
}

KTCode DSDataSource::restoreVariables(FLFormulaVariableValueSet& variables, const FLFormulaVariableValueSet* values)
{
    variables.refreshFrom(values);
    FLUserFunctionManager& functions = getReportDocument().getFormulaInterface().getUserFunctions();
    return functions.restoreStates(&m_manager.getMainManager(), variables.libraryStates);
}

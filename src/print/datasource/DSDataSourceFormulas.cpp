// The formulas, selections and alerts that a data source evaluates, and the variables that they use.

#include "formulas/base/FLUserFunctionManager.h"
#include "messages/datasource.h"
#include "print/datasource/DSDataSource.h"
#include "print/datasource/DSErrors.h"
#include "print/datasource/DSReadingPass.h"
#include "print/datasource/context/DSDataContext.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "print/parameters/DSDataSourceParameters.h"
#include "print/state/DSReportState.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/containers/definition/RDReportAlert.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/formulas/RDEvaluation.h"
#include "reportdef/fieldmgr/formulas/RDReportFormulaInterface.h"

// Evaluates formulas on behalf of a data source and manages the variables they change. There are
// two contexts: one for reading, with variables of its own, and one for visits, which works on the
// printing variables and borrows its records from a Visit for the length of an evaluation. Record
// selections and group alerts go through the visiting context, alerts during reading through the
// other. Captured copies of the variables, with the states of the function libraries, let a later
// step return to an earlier state.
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
    // After a swap the members hold what the context had before, so a second call puts it back.
    // Nested visits must therefore end in the reverse order.
    std::swap(m_previous, m_context.m_previous);
    std::swap(m_current, m_context.m_current);
    std::swap(m_next, m_context.m_next);
}

DSDataContext& DSDataSource::getReadingContext()
{
    // The variables are made with the context, so a context that is created after the old one was
    // released starts without their values. Whatever must outlast it has to be captured before.
    if (!m_readingContext)
        m_readingContext = new DSDataContext(*this, makeVariables());
    return *m_readingContext;
}

DSDataContext& DSDataSource::getVisitingContext()
{
    // Uses the printing variables themselves and no copy, so a condition tested here can change
    // what later printing formulas see.
    if (!m_visitingContext)
        m_visitingContext = new DSDataContext(*this, m_printingVariables);
    return *m_visitingContext;
}

KTResult<const void*> DSDataSource::evaluateFormula(
    SRRecord& record, RDFormulaFieldDefinition& formula, FLRecordContext* context)
{
    // A context that is passed in already has its records, and the record argument is then not
    // used.
    if (context)
        return evaluateIn(*context, formula);
    // Needs a name, because a temporary would end with this statement, before the formula is
    // evaluated.
    const Visit visit(getVisitingContext(), &record);
    return evaluateIn(getVisitingContext(), formula);
}

KTResult<const void*> DSDataSource::evaluateIn(FLRecordContext& context, RDFormulaFieldDefinition& formula)
{
    TRY(formula.evaluate({&context}));
    const FLFormulaResult& result = formula.getResult();
    // The pointer leads into the formula's own result. Use or store it before the same formula is
    // evaluated again.
    return result.isPresent ? static_cast<const void*>(result.bytes.data()) : nullptr;
}

KTResult<bool> DSDataSource::evaluateWithNeighbours(
    RDFormulaFieldDefinition& condition, SRRecord& record, SRRecord* previous, SRRecord* next)
{
    // The neighbours may be null, as they are for plain selections. A failure is reported as one
    // of the group selection, whichever condition was passed.
    const Visit visit(getVisitingContext(), &record, previous, next);
    return TRY_AS(codes::groupSelectionFailed, testCondition(condition, getVisitingContext()));
}

// --- While records are read

KTCode DSDataSource::totalRecord()
{
    TRY_AS(codes::totalRecordFailed, m_totaller->addRecord(*m_record));
    // Counted only after the totaller has taken the record. findTotalledRecords relies on this
    // number as the end of the totalled records in the view.
    ++m_recordsTotalled;
    for (RDReportAlert* alert : m_pass->getAlerts())
        TRY(evaluateAlert(*alert, getReadingContext()));
    return success;
}

KTCode DSDataSource::finishFormulas()
{
    // Comes before the flag, so that the formulas don't count as valid when their variables could
    // not be captured.
    m_runVariables = TRY(captureReadingVariables());
    m_valid.formulas = true;
    return success;
}

// --- When records are given out

KTResult<bool> DSDataSource::isShown(SRRecord& record, const DSRecordWalk& walk)
{
    RDFormulaFieldDefinition& extraSelection = *m_extraSelection;
    // Only a selection that needs print-time values is tested here; one of another kind hides
    // nothing at this point.
    if (extraSelection.hasCode() && extraSelection.isPrintTime()
        && !TRY(evaluateWithNeighbours(extraSelection, record, nullptr, nullptr)))
        return false;
    // A walk can leave out the group selection, but not the extra selection above.
    return walk.testsGroupSelection ? testGroupSelection(record) : true;
}

KTResult<bool> DSDataSource::testGroupSelection(SRRecord& record)
{
    if (!m_groupSelection->hasCode() && m_parameters->getAlerts().empty()) [[likely]]
        return true;
    // With dummy values the conditions are not evaluated and every record passes.
    if (m_manager.isUsingDummyValues())
        return true;
    if (!TRY(evaluateWithNeighbours(*m_groupSelection, record, nullptr, nullptr)))
        return false;
    for (const KTRef<RDReportAlert>& alert : m_parameters->getAlerts()) {
        // Record-level alerts and alerts without a condition don't restrict anything here. The
        // record must meet all the others, so with two such alerts one that meets only the first
        // is hidden.
        RDFormulaFieldDefinition* condition = alert->isRecordLevel() ? nullptr : getAlertCondition(*alert);
        if (condition && !TRY(evaluateWithNeighbours(*condition, record, nullptr, nullptr)))
            return false;
    }
    return true;
}

// --- Alerts

KTCode DSDataSource::evaluateAlert(RDReportAlert& alert, DSDataContext& context)
{
    const KTResult<bool> isTriggered = testCondition(*alert.getConditionFormula(), context);
    if (isTriggered.failed()) {
        const KTString place = KTString::fromMessage(codes::alertPlace, {alert.getName()});
        return KTRStoreError(codes::readingFormulasFailed, isTriggered.code(), place);
    }
    if (!*isTriggered)
        return success;
    const KTString defaultMessage = alert.getDefaultMessage();
    // Only a view, so defaultMessage has to live until the text is assigned to the alert at the
    // end.
    std::u16string_view message = defaultMessage.view();
    if (RDFormulaFieldDefinition* formula = alert.getMessageFormula(); formula && !formula->getText().isEmpty()) {
        // A formula is checked when it has no code yet. If it has none afterwards either, the
        // default message stays.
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
        // A level that the report doesn't have and an empty totaller offer no group to start from,
        // so the alert is passed over.
        if (alert->isRecordLevel() || level >= m_totallerInfo->getNLevels() || m_totaller->getRecordCount() == 0)
            continue;
        // Made for the first alert that needs it and used again for the others.
        if (!record)
            record = SRRecord::create(*this);
        for (auto group = TRY(m_totaller->getNodeForRecord(level, 0)); group; group = group->getNextInLevel()) {
            // The condition is tested on the last record of the group: one that starts at 20 and
            // has 5 records is tested at 24.
            m_totaller->setRecordGroupFlags(group->getFirstRecordNumber() + group->getRecordCount() - 1, *record);
            const Visit visit(getVisitingContext(), record.get());
            // A group whose last record fails the selection triggers no alert.
            if (TRY(testGroupSelection(*record)))
                TRY(evaluateAlert(*alert, getVisitingContext()));
        }
    }
    return success;
}

// --- Variables. The state of user-function libraries is saved and restored with them.

KTRef<FLFormulaVariableValueSet> DSDataSource::makeVariables() const
{
    KTRef<FLFormulaVariableValueSet> variables(new FLFormulaVariableValueSet(FLFormulaVariableValueSet::Kind::any));
    variables->setOwner(&getReportDocument().getFormulaInterface());
    return variables;
}

FLFormulaVariableValueSet& DSDataSource::getReadingVariables() { return *getReadingContext().getVariableValueSet(); }

KTResult<KTRef<FLFormulaVariableValueSet>> DSDataSource::captureReadingVariables()
{
    return m_manager.share(TRY(captureVariables(getReadingVariables(), FLFormulaVariableValueSet::Kind::reading)));
}

KTResult<KTRef<FLFormulaVariableValueSet>> DSDataSource::captureVariables(const FLFormulaVariableValueSet& variables,
    FLFormulaVariableValueSet::Kind kind, const std::vector<FLFormulaVariable*>* only)
{
    KTRef<FLFormulaVariableValueSet> copy = FLFormulaVariableValueSet::create(variables, kind, only);
    FLUserFunctionManager& functions = getReportDocument().getFormulaInterface().getUserFunctions();
    // For shared variables the copy gets no library states. The list in "only" limits the
    // variables, not these states.
    if (kind != FLFormulaVariableValueSet::Kind::shared)
        copy->libraryStates = TRY(functions.captureStates(&m_manager.getMainManager()));
    return copy;
}

KTCode DSDataSource::restoreVariables(FLFormulaVariableValueSet& variables, const FLFormulaVariableValueSet* values)
{
    // Has to come first, because the library states are then taken from the refreshed set and not
    // from the values passed in.
    variables.refreshFrom(values);
    FLUserFunctionManager& functions = getReportDocument().getFormulaInterface().getUserFunctions();
    return functions.restoreStates(&m_manager.getMainManager(), variables.libraryStates);
}

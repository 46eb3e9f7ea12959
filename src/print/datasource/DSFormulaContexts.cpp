/*
 * Evaluates formulas against records through two contexts that are made on demand, one for reading
 * and one for visiting single records. The reading context gets a variable set of its own, while
 * the visiting context works on the printing variables. A visit swaps its records into a context
 * and swaps the former ones back when it ends. Capturing and restoring variables also moves the
 * states of the function libraries, and unpacking puts stored sets in place of the initial ones.
 */
#include "print/datasource/DSFormulaContexts.h"

#include "formulas/base/FLUserFunctionManager.h"
#include "messages/datasource.h"
#include "print/datasource/DSDataSource.h"
#include "print/datasource/DSErrors.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "print/selection/PFSimplifiedSelection.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/formulas/RDEvaluation.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDReportFormulaInterface.h"

DSRecordVisit::DSRecordVisit(DSDataContext& context, SRRecord* current, SRRecord* previous, SRRecord* next)
    : m_context(context)
    , m_previous(previous)
    , m_current(current)
    , m_next(next)
{
    exchange();
}

// The same swap serves both ends of a visit: in between, the members hold the context's former
// records. Nested visits to one context must therefore end in reverse order.
void DSRecordVisit::exchange()
{
    std::swap(m_previous, m_context.m_previous);
    std::swap(m_current, m_context.m_current);
    std::swap(m_next, m_context.m_next);
}

DSFormulaContexts::DSFormulaContexts(DSDataSource& source)
    : m_source(source)
    , m_printingVariables(makeVariables())
{
}

DSFormulaContexts::~DSFormulaContexts()
{
    const RDReportDocument& document = m_source.getReportDocument();
    for (std::size_t i = 0; i < document.getNChildren(); ++i) { // without a list, for which there may be no memory
        RDReportDocument* const subreport = RDReportDocument::of(document.getNthChild(i));
        // A subreport that has meanwhile been given another owner keeps it.
        if (subreport->hasDefinition()
            && subreport->getFormulaInterface().getEvaluationOwner() == m_printingVariables.get())
            subreport->getFormulaInterface().setEvaluationOwner(nullptr);
    }
}

DSDataContext& DSFormulaContexts::getReadingContext()
{
    if (!m_readingContext)
        m_readingContext = new DSDataContext(m_source, makeVariables());
    return *m_readingContext;
}

DSDataContext& DSFormulaContexts::getVisitingContext()
{
    // The context takes the printing variables that are current at its first use, and shares them
    // rather than copying them.
    if (!m_visitingContext)
        m_visitingContext = new DSDataContext(m_source, m_printingVariables);
    return *m_visitingContext;
}

void DSFormulaContexts::releaseReadingContext()
{
    // The context is tested first because getReadingVariables would otherwise make one just to
    // find it empty.
    if (m_readingContext && !getReadingVariables().hasValues() && getReadingVariables().libraryStates.empty())
        m_readingContext = {};
}

std::size_t DSFormulaContexts::getCount() const
{
    return std::size_t {static_cast<bool>(m_readingContext)} + std::size_t {static_cast<bool>(m_visitingContext)};
}

// --- Evaluating

KTResult<bool> testCondition(
    RDFormulaFieldDefinition& condition, FLRecordContext& context, PFSimplifiedSelection* forRun)
{
    bool isTrue = false;
    TRY(condition.evaluateCondition({&context}, isTrue, forRun));
    return isTrue;
}

KTResult<const void*> DSFormulaContexts::evaluateIn(FLRecordContext& context, RDFormulaFieldDefinition& formula)
{
    TRY(formula.evaluate({&context}));
    const FLFormulaResult& result = formula.getResult();
    // The pointer leads into the formula's own result, so it must be used before the formula is
    // evaluated again.
    return result.isPresent ? static_cast<const void*>(result.bytes.data()) : nullptr;
}

KTResult<bool> DSFormulaContexts::evaluateWithNeighbours(
    RDFormulaFieldDefinition& condition, SRRecord& record, SRRecord* previous, SRRecord* next)
{
    // The visit ends on return, so the former records come back even when the condition fails to
    // evaluate.
    const DSRecordVisit visit(getVisitingContext(), &record, previous, next);
    return TRY_AS(codes::groupSelectionFailed, testCondition(condition, getVisitingContext()));
}

// --- Variables

FLFormulaVariableValueSet& DSFormulaContexts::getReadingVariables()
{
    return *getReadingContext().getVariableValueSet();
}

// The constructor calls this while it initializes m_printingVariables, so m_source must stay
// declared before that member.
DSFormulaContexts::Variables DSFormulaContexts::makeVariables() const
{
    Variables variables(new FLFormulaVariableValueSet(Kind::any));
    variables->setOwner(&m_source.getReportDocument().getFormulaInterface());
    return variables;
}

KTResult<DSFormulaContexts::Variables> DSFormulaContexts::captureReadingVariables()
{
    return m_source.getDataSourceManager().share(TRY(captureVariables(getReadingVariables(), Kind::reading)));
}

KTResult<DSFormulaContexts::Variables> DSFormulaContexts::captureVariables(
    const FLFormulaVariableValueSet& variables, Kind kind, const std::vector<FLFormulaVariable*>* only)
{
    Variables copy = FLFormulaVariableValueSet::create(variables, kind, only);
    FLUserFunctionManager& functions = m_source.getReportDocument().getFormulaInterface().getUserFunctions();
    // A set of shared variables carries no library states.
    if (kind != Kind::shared)
        copy->libraryStates = TRY(functions.captureStates(&m_source.getDataSourceManager().getMainManager()));
    return copy;
}

KTCode DSFormulaContexts::restoreVariables(
    FLFormulaVariableValueSet& variables, const FLFormulaVariableValueSet* values)
{
    // The refresh comes first, since the states handed to the libraries below are read from the
    // refreshed set.
    variables.refreshFrom(values);
    FLUserFunctionManager& functions = m_source.getReportDocument().getFormulaInterface().getUserFunctions();
    return functions.restoreStates(&m_source.getDataSourceManager().getMainManager(), variables.libraryStates);
}

// --- Packing

DSFormulaContexts::Variables DSFormulaContexts::findReadingVariables() const
{
    // Unlike getReadingVariables, this makes no context when there is none.
    return m_readingContext ? m_readingContext->getVariableValueSet() : nullptr;
}

void DSFormulaContexts::unpack(Variables printing, Variables reading)
{
    // A visiting context that exists already would keep the former set, so unpacking belongs
    // before the first visit.
    m_printingVariables = std::move(printing);
    if (reading)
        m_readingContext = new DSDataContext(m_source, std::move(reading));
}

#include "print/datasource/context/DSRowCursor.h"

#include "print/datasource/DSDataSource.h"
#include "print/state/DSReportState.h"
#include "print/state/DSUsedFields.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"

static bool isComputedInOrder(const RDFormulaFieldDefinition& formula)
{
    return formula.isPrintTime() && !formula.hasNoSpecialDependencies();
}

static bool hasRunningTotals(const DSDataSourceBase& source)
{
    return !source.getDefinitionInterface().getFieldManagerInterface().getFields(RDFieldKind::runningTotal).empty();
}

DSRowCursor::DSRowCursor(DSDataSourceBase& source, Columns columns)
    : m_columns(std::move(columns))
    , m_formulas(orderByDependency(m_columns, isComputedInOrder))
    , m_context(DSDataContext::create(source))
{
    source.addDependent(*this);
}

void DSRowCursor::dependeeChanged(KTObject&, const KTChange& change)
{
    m_isOutdated |= change.code == KTChange::goingAway || change.code == KTChange::dataInvalidated;
}

bool DSRowCursor::isFor(const DSDataSourceBase& source, const Columns& columns) const
{
    return !m_isOutdated && m_context->getDataSource() == &source && m_columns == columns;
}

KTResult<bool> DSRowCursor::isEachRecordARow() const
{
    DSDataSourceBase& source = *m_context->getDataSource();
    const DSTotaller* totaller = TRY(source.getReader().getTotaller());
    for (std::uint16_t level = 0; totaller && level < totaller->getTotallerInfo().getNLevels(); ++level) {
        if (totaller->getTotallerInfo().getSubtotalInfo(level).marksOthers) // of which only the totals are shown
            return false;
    }
    return !source.mayHideRecords();
}

KTCode DSRowCursor::start()
{
    DSDataSourceBase& source = *m_context->getDataSource();
    if (hasRunningTotals(source)) {
        m_context->setRecordObserver(
            std::make_shared<DSRunningTotalObserver>(TRY(source.getReportState()->getRunningTotalInfoList())));
    }
    m_row = 0;
    TRY(m_context->moveTo({}));
    TRY(m_context->notifyRecordObserver());
    return computeFormulas();
}

// Running totals, and formulas that remember something, are right only when all records before were visited.
KTCode DSRowCursor::moveTo(std::uint32_t row)
{
    if (m_formulas.empty() && !hasRunningTotals(*m_context->getDataSource()) && TRY(isEachRecordARow()))
        return m_context->moveTo({.current = {.recordNumber = row}});
    const KTRef<FLFormulaVariableValueSet> variables = std::exchange(m_variables, nullptr);
    TRY(variables && m_row <= row ? m_context->prepareFormulaVariables(variables.get()) : start());
    while (m_row < row && !isAtEnd())
        TRY(moveToNext());
    return success;
}

KTCode DSRowCursor::moveToNext()
{
    ++m_row;
    TRY(m_context->moveToNextRecord());
    return computeFormulas();
}

KTCode DSRowCursor::pause()
{
    m_variables = TRY(m_context->createFormulaVariable(FLFormulaVariableValueSet::Kind::any));
    return success;
}

KTCode DSRowCursor::computeFormulas()
{
    for (RDFormulaFieldDefinition* formula : m_formulas) {
        if (!isAtEnd())
            m_context->setFieldValue(*formula, TRY(DSFormulaContexts::evaluateIn(*m_context, *formula)));
    }
    return success;
}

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

// Running totals, the numbers of groups, and formulas that remember something, are right only when all records before
// were visited. Others follow from the number of the row, if each record is one.
KTResult<bool> DSRowCursor::canSkipRecords() const
{
    DSDataSourceBase& source = *m_context->getDataSource();
    if (!m_formulas.empty() || hasRunningTotals(source) || source.mayHideRecords()
        || source.getReader().getRecordLayout()->find(FLSpecialField::groupNumber))
        return false;
    const DSTotaller* totaller = TRY(source.getReader().getTotaller());
    for (std::uint16_t level = 0; totaller && level < totaller->getTotallerInfo().getNLevels(); ++level) {
        if (totaller->getTotallerInfo().getSubtotalInfo(level).marksOthers) // of which only the totals are shown
            return false;
    }
    return true;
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

KTCode DSRowCursor::moveTo(std::uint32_t row)
{
    if (TRY(canSkipRecords())) {
        DSRecordPosition place {.current = {.recordNumber = row}, .recordCounter = row};
        if (row > 0)
            place.previous.recordNumber = row - 1;
        return m_context->moveTo(place);
    }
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

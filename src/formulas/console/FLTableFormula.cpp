/*
 * Keeps a formula's compiled state in step with the uses of its variables: storing a state adds a
 * use to each of its variables, and discarding it gives these back.
 */
#include "formulas/console/FLTableFormula.h"

#include "formulas/base/FLFormulaVariable.h"

FLTableFormula::FLTableFormula(
    KTString formulaText, FLSyntax formulaSyntax, FLFormulaKind formulaKind, KTString formulaName)
    : text(std::move(formulaText))
    , syntax(formulaSyntax)
    , kind(formulaKind)
    , name(std::move(formulaName))
{
}

FLTableFormula::~FLTableFormula() { discardCompiledState(); }

void FLTableFormula::setCompiled(FLCompiledFormula compiled)
{
    // Counted before the old state goes, so that a variable in both states doesn't drop to no uses
    // in between.
    for (FLFormulaVariable* variable : compiled.variables)
        variable->addUse();
    discardCompiledState();
    setValueType(compiled.valueType, compiled.valueSize);
    m_compiled = std::move(compiled);
}

void FLTableFormula::discardCompiledState()
{
    if (!m_compiled)
        return;
    // Moved out first, so the formula has no compiled state left while the variables are released.
    const std::vector<FLFormulaVariable*> variables = std::move(m_compiled->variables);
    m_compiled.reset();
    for (FLFormulaVariable* variable : variables)
        variable->releaseUse();
}

void FLTableFormula::setValueType(RDValueType type, std::uint32_t size)
{
    m_valueType = type;
    m_valueSize = size;
}

FLFieldKind FLTableFormula::getFieldKind() const
{
    return isCustomFunction() ? FLFieldKind::customFunction : FLFieldKind::formula;
}

FLFieldTime FLTableFormula::getEvaluationTime() const
{
    return m_compiled ? m_compiled->getEvaluationTime() : FLFieldTime::constant;
}

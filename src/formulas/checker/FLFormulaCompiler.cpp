/*
 * Hands formulas to FLFormulaChecker and, where the use of a formula demands a type, compares the
 * type that came out with it. The wanted type is set before compiling, and an error from compiling
 * is returned ahead of the comparison. A result of the wrong type goes through refuseResult, so
 * the formula loses its compiled state before the error is recorded.
 */
#include "formulas/base/FLFormulaCompiler.h"

#include "formulas/base/FLFormulaErrorInfo.h"
#include "formulas/checker/FLFormulaChecker.h"
#include "messages/formulas.h"

KTResult<FLFieldUse> FLFieldNameParser::parseFieldName(std::u16string_view text) const
{
    return FLFormulaChecker::findField(m_interface, text);
}

KTCode FLFormulaCompiler::compile(FLFormula& formula) { return FLFormulaChecker::compile(m_interface, formula); }

static KTCode refuseResult(FLFormula& formula, KTCode code)
{
    formula.discardCompiledState();
    return recordFormulaError(code, &formula, 0, 0);
}

KTCode FLFormulaCompiler::compileWithResultType(FLFormula& formula, RDValueType type)
{
    const bool isNumeric = type == RDValueType::number || type == RDValueType::currency;
    const bool isBoolean = type == RDValueType::boolean;
    // Whatever is neither numeric nor boolean counts as a string, here and in the message at the
    // end.
    const std::uint32_t size = isNumeric ? 8 : isBoolean ? 2 : 131070;
    formula.setValueType(type, size);
    TRY(compile(formula));
    if (formula.asField().getValueType() == type)
        return success;

    // Users of the formula rely on its type, even while it has no code.
    switch (formula.getFormulaKind()) {
    case FLFormulaKind::formatting:
    case FLFormulaKind::whileReading:
    case FLFormulaKind::alertCondition:
    case FLFormulaKind::alertMessage:
        // Compiling has replaced the wanted type by the one it found, so it is put back for these
        // kinds.
        formula.setValueType(type, size);
        break;
    default:
        break;
    }
    return refuseResult(formula,
        isNumeric       ? codes::resultMustBeNumber
            : isBoolean ? codes::resultMustBeBoolean
                        : codes::resultMustBeString);
}

KTCode FLFormulaCompiler::compileSelection(FLFormula& formula)
{
    formula.setValueType(RDValueType::boolean, 2);
    TRY(compile(formula));
    if (formula.asField().getValueType() == RDValueType::boolean)
        return success;
    return refuseResult(formula, codes::selectionMustBeBoolean);
}

KTCode FLFormulaCompiler::createSummaryFromCall(FLFormula& formula, FLNodePtr& root)
{
    return FLFormulaChecker::createSummary(m_interface, formula, root);
}

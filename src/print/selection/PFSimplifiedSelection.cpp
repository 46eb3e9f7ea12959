/*
 * Compiles the text of a selection formula again while the report's evaluation context is replaced
 * by one that knows the constants. The compiler gets text, syntax and options from the original
 * through the getters and hands its result to setCompiled, so it is kept here and not in the
 * original.
 */
#include "print/selection/PFSimplifiedSelection.h"

#include "formulas/base/FLFormulaCompiler.h"
#include "ktlib/base/KTError.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"

FLField& PFSimplifiedSelection::asField() { return m_original; }

const KTString& PFSimplifiedSelection::getFormulaText() const { return m_original.getText(); }

FLSyntax PFSimplifiedSelection::getSyntax() const { return m_original.getSyntax(); }

FLFormulaKind PFSimplifiedSelection::getFormulaKind() const { return m_original.getFormulaKind(); }

bool PFSimplifiedSelection::convertsNulls() const { return m_original.convertsNulls(); }

const FLCompiledFormula* PFSimplifiedSelection::compile(FLRecordContext& constants)
{
    // Constant columns get their values only with the first row, and variables would be declared a second time.
    auto isConstant = [](RDFieldDefinition& field) { return field.isConstant(); };
    auto isConstantColumn = [](RDFieldDefinition& field) {
        return isA<RDDatabaseFieldDefinition>(field) && field.isConstant();
    };
    // With no constant behind it, the formula would gain nothing. The original must have been
    // compiled already, since its variables are read here.
    if (!m_original.isAnyBehind(isConstant) || m_original.isAnyBehind(isConstantColumn)
        || !m_original.getCompiled()->variables.empty())
        return nullptr;

    FLReportInterface& formulas = m_original.getReport()->getFormulaInterface();
    KTRef<FLRecordContext> outerContext(formulas.getEvaluationContext());
    const KTErrorChain errors = GetKTErrorChain();
    formulas.setEvaluationContext(KTRef<FLRecordContext>(&constants));
    const bool isCompiled = formulas.getCompiler().compileSelection(*this).succeeded();
    // Reached after a failed compilation too, since the outcome is only noted above.
    formulas.setEvaluationContext(std::move(outerContext));
    SetKTErrorChain(errors); // the original reports the same fault when it is evaluated
    // The pointer leads into this object, so it is valid until the next compilation, a discard or
    // the object's end.
    return isCompiled && m_compiled && !m_compiled->code.isEmpty() ? &*m_compiled : nullptr;
}

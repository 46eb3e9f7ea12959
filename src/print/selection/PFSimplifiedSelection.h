#pragma once

#include "formulas/base/FLFormula.h"
#include "reportdef/Forward.h"

class FLRecordContext;

// A selection formula compiled once more for one run, with the values of its parameters and other constants folded into
// the code. The report's own formula serves all runs, so it never contains them.
class PFSimplifiedSelection final : public FLFormula {
public:
    explicit PFSimplifiedSelection(RDFormulaFieldDefinition& original)
        : m_original(original)
    {
    }

    // Returns null when the original must be used as it is.
    const FLCompiledFormula* compile(FLRecordContext& constants);

    FLField& asField() override;
    const KTString& getFormulaText() const override;
    FLSyntax getSyntax() const override;
    FLFormulaKind getFormulaKind() const override;
    bool convertsNulls() const override;
    KTString getName() const override { return u"Simplified Record Selection"; }
    bool isCompiledForEachRun() const override { return true; }
    const FLCompiledFormula* getCompiled() const override { return m_compiled ? &*m_compiled : nullptr; }
    void setCompiled(FLCompiledFormula compiled) override { m_compiled = std::move(compiled); }
    void discardCompiledState() override { m_compiled.reset(); }
    void setValueType(RDValueType, std::uint32_t) override { }
    FLFormulaResult& getResult() override { return m_result; }

private:
    RDFormulaFieldDefinition& m_original;
    std::optional<FLCompiledFormula> m_compiled;
    FLFormulaResult m_result;
};

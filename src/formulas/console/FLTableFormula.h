/*
 * Serves as a formula and as its own field at once, so asField() and getFormula() return the same
 * object. Text, syntax and the other public members can be changed directly; doing so doesn't
 * touch the compiled state, which changes through setCompiled() and discardCompiledState().
 */
#pragma once

#include "formulas/base/FLFormula.h"

// A formula that belongs to no report definition, together with the field that represents it.
class FLTableFormula final : public FLFormula, public FLField {
public:
    explicit FLTableFormula(KTString text, FLSyntax = FLSyntax::vortane, FLFormulaKind = FLFormulaKind::formulaField,
        KTString name = u"Formula");
    ~FLTableFormula();
    // A copy would give back the same uses of variables a second time in its destructor.
    FLTableFormula(const FLTableFormula&) = delete;
    FLTableFormula& operator=(const FLTableFormula&) = delete;

    FLField& asField() override { return *this; }
    const KTString& getFormulaText() const override { return text; }
    FLSyntax getSyntax() const override { return syntax; }
    FLFormulaKind getFormulaKind() const override { return kind; }
    KTString getName() const override { return name; }
    FLField* getFormattedField() const override { return formattedField; }
    bool convertsNulls() const override { return nullsAreDefaults; }
    // Null until compiled; the pointer holds until the state is next set or discarded.
    const FLCompiledFormula* getCompiled() const override { return m_compiled ? &*m_compiled : nullptr; }
    void setCompiled(FLCompiledFormula) override;
    void discardCompiledState() override;
    void setValueType(RDValueType, std::uint32_t size) override;
    FLFormulaResult& getResult() override { return m_result; }

    // A custom function is written as its bare name, a formula named Total as {@Total}.
    KTString getFormulaForm() const override { return isCustomFunction() ? name : u"{@" + name + u"}"; }
    FLFieldKind getFieldKind() const override;
    RDValueType getValueType() const override { return m_valueType; }
    std::uint32_t getValueSize() const override { return m_valueSize; }
    FLFieldTime getEvaluationTime() const override;
    void addUse() override { ++uses; }
    void removeUse() override { --uses; }
    FLFormula* getFormula() override { return this; }

    bool isCustomFunction() const { return kind == FLFormulaKind::customFunction; }

    KTString text;
    FLSyntax syntax;
    FLFormulaKind kind;
    KTString name;
    // Not owned; null if there is no such field.
    FLField* formattedField = nullptr;
    bool nullsAreDefaults = false;
    int uses = 0;

private:
    RDValueType m_valueType = RDValueType::number;
    // The bytes of a number, until setValueType() is called.
    std::uint32_t m_valueSize = 8;
    std::optional<FLCompiledFormula> m_compiled;
    FLFormulaResult m_result;
};

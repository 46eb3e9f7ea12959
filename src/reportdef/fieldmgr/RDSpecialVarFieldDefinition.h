#pragma once

#include "formulas/base/FLSpecialField.h"
#include "reportdef/fieldmgr/RDFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldUse.h"

// A value that the engine provides: page numbers, dates, the report's title and so on. There is one field per kind.
class RDSpecialVarFieldDefinition final : public RDFieldDefinition {
public:
    static constexpr RDFieldKind kindCode = RDFieldKind::specialVar;

    using Kind = FLSpecialField::Kind;
    using enum Kind;

    RDSpecialVarFieldDefinition(RDFieldManager*, std::int32_t kind = 0); // numbers from files may lie beyond the table

    RDFieldKind getFieldKindCode() const override { return kindCode; }
    FLFieldKind getFieldKind() const override { return FLFieldKind::specialVariable; }
    int getSpecialVariableKind() const override { return m_kind; }

    bool isConstant() const override;
    bool isPrintTime() const override;
    bool isEqual(const KTObject&) const override;
    KTString getDisplayName() const override;
    KTString getLookupName() const override { return getFormulaName(); }
    KTString getFormulaForm() const override; // PageNumber, without braces

    void dependeeChanged(KTObject& sender, const KTChange&) override;

    KTRecordLayout getLayout() const override { return layout(); }
    std::optional<KTRecordLayout> getPageLayout() const override;
    static KTRecordLayout layout();

protected:
    // What is made of the page count, such as "Page 3 of 7", uses or holds it and the page number while it is used or
    // held itself.
    void onUse(bool isUsed) override;
    void onHold(bool isHeld) override;

private:
    void setKind(std::int32_t kind);
    template <typename Handle>
    void followPageNumbers(std::vector<Handle>&, bool isOn);

    std::int32_t m_kind;
    std::vector<RDFieldUse<>> m_used; // with this field
    std::vector<RDFieldHold<>> m_held;
};

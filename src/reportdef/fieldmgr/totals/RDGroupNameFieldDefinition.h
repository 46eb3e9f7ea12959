#pragma once

#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"

// What a group belongs to.
enum class RDGroupKind : std::int32_t {
    none = -1,
    report = 0,
    crossTabColumn = 1,
    crossTabRow = 2,
    detailValueGrid = 3
};

// The name of the current group. The field lives as long as it is used or held.
class RDGroupNameFieldDefinition final : public RDFieldDefinition {
public:
    static constexpr RDFieldKind kindCode = RDFieldKind::groupName;

    RDGroupNameFieldDefinition(RDFieldManager*, RDGroupKind = RDGroupKind::none, std::uint16_t groupNumber = 0);

    RDFieldKind getFieldKindCode() const override { return kindCode; }
    FLFieldKind getFieldKind() const override { return FLFieldKind::groupName; }

    RDGroupKind getGroupKind() const { return m_groupKind; }
    // The index of a report group; of a cross-tab its grid id in the high byte and the index of the row or column
    // group.
    std::uint16_t getGroupNumber() const { return m_groupNumber; }
    void setGroup(RDGroupKind, std::uint16_t number);
    RDGroupOptions* getGroupOptions() const; // null once the group is deleted
    RDFieldDefinition* getConditionField() const override;
    KTString getGridGroupName() const override;

    // The formula that gives the name in place of the group's value.
    RDFormulaFieldDefinition* getConditionFormula() const { return m_formula.get(); }
    void setConditionFormula(RDFormulaFieldDefinition* formula) { m_formula.set(formula); }

    bool isPrintTime() const override { return true; }
    bool isEqual(const KTObject&) const override;
    RDValueType getSourceValueType() const override;
    KTString getDisplayName() const override;
    KTString getLookupName() const override { return getFormulaName(); }
    KTString getFormulaForm() const override; // GroupName ({Orders.Date}, "monthly")
    KTString getTypedDescription(RDValueType&) const override;
    void visitFields(RDFieldVisit&) override;
    bool isTemplateField() const override;
    void dependeeChanged(KTObject& sender, const KTChange&) override;

    KTRecordLayout getLayout() const override { return layout(); }
    std::optional<KTRecordLayout> getPageLayout() const override;
    static KTRecordLayout layout();

    // --- For designers
    KTString getLookupFormulaForm() const; // the same with lookup names
    KTString getGroupDescription() const; // Group #1 Name: Orders.City. Empty once the group is deleted

protected:
    bool livesByUsers() const override { return true; }

private:
    RDCrossTabObject* getCrossTab() const;
    KTString makeFormulaForm(KTString (RDFieldDefinition::*getFieldText)() const) const;

    RDGroupKind m_groupKind;
    std::uint16_t m_groupNumber;
    RDFieldUse<RDFormulaFieldDefinition> m_formula {*this};
    KTString m_storedText; // kept as it is
};

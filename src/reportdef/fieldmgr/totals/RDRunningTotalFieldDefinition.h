#pragma once

#include "ktlib/objects/KTObjectWithDependencies.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"

// Decides when a running total takes in a record, or is reset. Running totals and their items in a run share conditions
// by std::shared_ptr. Its field and formula are used while some owner is active, and only held otherwise.
class RDRunningTotalCondition final : public KTObjectWithDependencies {
public:
    enum class Kind : std::int32_t { none = 0, changeOfField = 1, changeOfGroup = 2, formula = 3 };

    Kind getKind() const { return m_kind; }
    RDFieldDefinition* getField() const { return m_field.get(); }
    RDAreaPair* getGroup() const { return m_group.get(); }
    std::uint16_t getGroupNumber() const { return m_groupNumber; } // its level
    RDFormulaFieldDefinition* getFormula() const { return m_formula.get(); }

    // These return false when nothing changes. What the new kind doesn't need is released.
    bool setKind(Kind);
    bool setField(RDFieldDefinition*);
    bool setFormula(RDFormulaFieldDefinition*);
    void setGroup(RDAreaPair*);

    void activate(); // each owner that activates it must deactivate it once
    void deactivate();
    bool isActive() const { return m_activeOwners > 0; }

    void dependeeChanged(KTObject& sender, const KTChange&) override;
    void visitFields(RDFieldVisit&) const;
    KTCode store(KTRecordArchive&) override; // values in the record of the running total
    KTCode load(KTRecordArchive&);
    void finishLoading(RDReportDefinition&); // after all fields and groups are loaded
    KTString dump() const;

private:
    template <typename Use, typename Field>
    bool replace(Use& member, Field*);
    void updateUses();

    Kind m_kind = Kind::none;
    std::uint16_t m_groupNumber = 0;
    RDFollowed<RDAreaPair> m_group {*this};
    std::uint32_t m_activeOwners = 0;
    // Always held; used as well while active.
    RDFieldHold<> m_field {*this};
    RDFieldHold<RDFormulaFieldDefinition> m_formula {*this};
    RDFieldUse<> m_fieldUse;
    RDFieldUse<RDFormulaFieldDefinition> m_formulaUse;
};
using RDRunningTotalConditionPtr = std::shared_ptr<RDRunningTotalCondition>;

struct RDRunningTotalSettings {
    RDSummarySettings summary; // without a place
    RDRunningTotalConditionPtr evaluateCondition;
    RDRunningTotalConditionPtr resetCondition;
};

// A total that grows while records are printed.
class RDRunningTotalFieldDefinition final : public RDSummaryFieldDefinitionBase {
public:
    static constexpr RDFieldKind kindCode = RDFieldKind::runningTotal;

    RDRunningTotalFieldDefinition(RDFieldManager*, const KTString& name, const RDRunningTotalSettings&);
    ~RDRunningTotalFieldDefinition() override;

    RDFieldKind getFieldKindCode() const override { return kindCode; }
    FLFieldKind getFieldKind() const override { return FLFieldKind::runningTotal; }

    // These are never null; "no condition" is a condition of the kind none.
    const RDRunningTotalConditionPtr& getEvaluateCondition() const { return m_evaluateCondition; }
    const RDRunningTotalConditionPtr& getResetCondition() const { return m_resetCondition; }
    void setEvaluateCondition(RDRunningTotalConditionPtr condition) { put(m_evaluateCondition, std::move(condition)); }
    void setResetCondition(RDRunningTotalConditionPtr condition) { put(m_resetCondition, std::move(condition)); }
    KTCode resolveConditions(); // after the groups are loaded

    bool dependsOn(const FLField&) const override;
    KTString getDisplayName() const override;
    KTString getLookupName() const override { return getFormulaName(); }
    KTString getDefaultHeading() const override { return getName(); }
    KTString getFormulaForm() const override; // {#Total}
    KTString getTypedDescription(RDValueType&) const override;
    bool comparesStringValues() const override;
    void visitFields(RDFieldVisit&) override;
    void setSummarizedField(RDFieldDefinition*) override;
    void setOperation(RDSummaryOperation, bool recompute) override;
    void dependeeChanged(KTObject& sender, const KTChange&) override;

    KTRecordLayout getLayout() const override { return layout(); }
    std::optional<KTRecordLayout> getPageLayout() const override;
    static KTRecordLayout layout();

protected:
    void onUse(bool isUsed) override; // its conditions are active only then

private:
    static const KTRecordKind conditionKind;

    bool getStoredPercentageFlag() const override { return false; }
    void put(RDRunningTotalConditionPtr& slot, RDRunningTotalConditionPtr);

    bool m_isActive = false; // counted by its conditions
    RDRunningTotalConditionPtr m_resetCondition;
    RDRunningTotalConditionPtr m_evaluateCondition;
};

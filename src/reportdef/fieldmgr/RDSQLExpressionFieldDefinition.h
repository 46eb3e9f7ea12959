#pragma once

#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldUse.h"

// An expression that the database computes with each record.
class RDSQLExpressionFieldDefinition final : public RDFieldDefinition {
public:
    static const KTRuntimeClass runtimeClass;
    static constexpr RDFieldKind kindCode = RDFieldKind::sqlExpression;

    RDSQLExpressionFieldDefinition(RDFieldManager*, const KTString& name);

    const KTRuntimeClass& GetRuntimeClass() const override { return runtimeClass; }
    RDFieldKind getFieldKindCode() const override { return kindCode; }
    FLFieldKind getFieldKind() const override { return FLFieldKind::sqlExpression; }

    const KTString& getText() const { return m_text; }
    void setText(const KTString&); // tells the dependents
    bool isValidated() const { return m_isValidated; }
    // Finds the columns in the text and asks the database for the type. Success without doing so while that is
    // deferred.
    KTCode check();
    std::span<const RDFieldUse<RDDatabaseFieldDefinition>> getReferencedFields() const { return m_fields; }
    void clearReferences();
    // The expression of the same name in another report takes text and type; null when there is none.
    RDSQLExpressionFieldDefinition* copyToManager(RDFieldManager&) const;

    bool isRecurring() const override { return true; }
    KTString getDisplayName() const override;
    KTString getLookupName() const override { return getFormulaName(); }
    KTString getDefaultHeading() const override { return getName(); }
    void dependeeChanged(KTObject& sender, std::uint16_t code, void* data) override;

    KTCode finishLoading() override;
    const KTRecordLayout& getLayout() const override { return layout(); }
    static const KTRecordLayout& layout();

protected:
    void onUse(bool isUsed) override; // it is checked, and refers to columns, only then

private:
    KTCode findFieldsAndType();

    KTString m_text;
    std::vector<RDFieldUse<RDDatabaseFieldDefinition>> m_fields; // each once; only while the expression is used
    bool m_isValidated = false;
};

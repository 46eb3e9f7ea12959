#pragma once

#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldUse.h"

// An expression that the database computes with each record.
class RDSQLExpressionFieldDefinition final : public RDFieldDefinition {
public:
    static constexpr RDFieldKind kindCode = RDFieldKind::sqlExpression;

    RDSQLExpressionFieldDefinition(RDFieldManager*, const KTString& name);

    RDFieldKind getFieldKindCode() const override { return kindCode; }
    FLFieldKind getFieldKind() const override { return FLFieldKind::sqlExpression; }

    const KTString& getText() const { return m_text; }
    void setText(const KTString&); // notifies the dependents
    bool isValidated() const { return m_isValidated; }
    bool hasType() const { return m_isValidated || m_hasType; } // otherwise it counts as a text until it is checked
    // Finds the columns in the text and asks the database for the type. While checks are deferred it succeeds without
    // doing so.
    KTCode check();
    std::span<const RDFieldUse<RDDatabaseFieldDefinition>> getReferencedFields() const { return m_fields; }
    void clearReferences();

    bool isRecurring() const override { return true; }
    KTString getDisplayName() const override;
    KTString getLookupName() const override { return getFormulaName(); }
    KTString getDefaultHeading() const override { return getName(); }
    void dependeeChanged(KTObject& sender, const KTChange&) override;

    KTCode finishLoading() override;
    KTRecordLayout getLayout() const override { return layout(); }
    static KTRecordLayout layout();

    // --- For designers
    // Copies text and type to the expression of the same name in another report, and returns that one or null.
    RDSQLExpressionFieldDefinition* copyToManager(RDFieldManager&) const;

protected:
    void onUse(bool isUsed) override; // it is checked, and refers to columns, only then

private:
    KTCode findFieldsAndType();

    KTString m_text;
    std::vector<RDFieldUse<RDDatabaseFieldDefinition>> m_fields; // each once; only while the expression is used
    bool m_isValidated = false;
    bool m_hasType = false; // the database has told it for the present text
};

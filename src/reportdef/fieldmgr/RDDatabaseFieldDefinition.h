#pragma once

#include "reportdef/fieldmgr/RDFieldDefinition.h"
#include "reportdef/report/RDColumnSource.h"

// A column of a table of the report. It is read only while the field is used.
class RDDatabaseFieldDefinition final : public RDFieldDefinition {
public:
    static constexpr RDFieldKind kindCode = RDFieldKind::database;

    explicit RDDatabaseFieldDefinition(RDFieldManager*, RDColumnPtr = nullptr); // without a column until it is loaded

    RDFieldKind getFieldKindCode() const override { return kindCode; }
    FLFieldKind getFieldKind() const override { return FLFieldKind::database; }

    const RDColumn* getColumn() const { return m_column.get(); }
    void setColumn(RDColumnPtr); // takes over its name, type and size without notifying dependents
    const KTString& getTableName() const { return m_tableName; }
    void setTableName(const KTString&); // after the table was renamed

    bool isConstant() const override { return m_isConstant; }
    bool isRecurring() const override { return !m_isConstant; }
    void recomputeValueType() override;
    KTString getFormulaName() const override;
    KTString getDisplayName() const override;
    KTString getDescriptiveName() const override { return getDefaultHeading(); }
    KTString getDefaultHeading() const override;
    KTString getQualifiedDisplayName(RDColumnNameForm) const;
    bool isSingleUseField() const override { return getUseCount() < 2; }
    KTCode finishLoading() override;

    KTRecordLayout getLayout() const override { return layout(); }
    std::optional<KTRecordLayout> getPageLayout() const override;
    static KTRecordLayout layout();

protected:
    void onUse(bool isUsed) override; // the manager reads the column only then

private:
    KTCode storeColumn(KTRecordArchive&) const;
    KTCode loadColumn(KTRecordArchive&);

    RDColumnPtr m_column;
    KTString m_tableName;
    bool m_isConstant = false;
    bool m_keepsOwnUse = false; // the field uses itself as soon as it is loaded
    std::int16_t m_extraFlag = 0; // kept as stored
};

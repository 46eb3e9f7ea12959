#pragma once

#include "ktlib/base/KTResult.h"
#include "reportdef/fieldmgr/RDFieldManagerInterface.h"
#include "reportdef/fieldmgr/RDFieldUse.h"
#include "reportdef/fieldmgr/RDFormulaPurpose.h"
#include "reportdef/fieldmgr/RDSummarySettings.h"
#include "reportdef/report/RDColumnSource.h"
#include "reportdef/report/RDReport.h"

#include <memory>
#include <optional>

class FLAlert;
class KTFileBase;
struct RDParameterSettings;
struct RDRunningTotalSettings;

// Owns all fields of a report. Who asks for a field gets the one that is there already, where there can be only one.
// Every result is a field of the manager; null or an error leaves nothing behind.
class RDFieldManager final : public RDFieldManagerInterface {
public:
    static const KTRuntimeClass runtimeClass;

    explicit RDFieldManager(RDReport&);
    ~RDFieldManager() override; // tells all fields, and logs those that are still in use

    const KTRuntimeClass& GetRuntimeClass() const override { return runtimeClass; }
    bool isCheckDeferred() const override;
    bool isClosing() const { return m_isClosing; } // nobody is told of uses, or asked for anything, any more
    RDColumnSource* getColumnSource() const { return m_report.getColumnSource(); } // null without a database

    // --- Making and finding fields
    // By its name in a formula: a character for the kind and the name, or table, "." and column. Null when there is
    // none.
    KTResult<RDFieldDefinition*> findFieldByName(const KTString&);

    KTResult<RDDatabaseFieldDefinition*> getOrCreateDatabaseField(const KTString& table, const KTString& column);
    KTResult<RDDatabaseFieldDefinition*> getOrCreateDatabaseFieldByName(const KTString& formulaName);
    RDDatabaseFieldDefinition& getOrCreateDatabaseField(RDColumnPtr);
    RDDatabaseFieldDefinition* findDatabaseField(const RDColumn&) const;

    // Formulas of the kind formulaField are unique by name; others are always new.
    RDFormulaFieldDefinition& createFormulaField(const KTString& name, const RDFormulaPurpose&);
    // A formatting formula with a text, for generated conditions. It has no use yet.
    RDFormulaFieldDefinition& createFormattingFormula(const KTString& text, const RDFormulaPurpose&);
    RDCustomFunctionFieldDefinition& getOrCreateCustomFunctionField(const KTString& name);
    KTCode checkCustomFunctionName(const KTString&) const;

    RDSpecialVarFieldDefinition& getOrCreateSpecialVarField(std::int32_t kind);
    void createAllSpecialVarFields(); // in the order on which references in report files rely
    RDGroupNameFieldDefinition& getOrCreateGroupNameField(RDGroupKind, std::uint16_t groupNumber);
    RDSummaryFieldDefinition& getOrCreateSummaryField(const RDSummarySettings&);
    RDRunningTotalFieldDefinition& getOrCreateRunningTotalField(const KTString& name, const RDRunningTotalSettings&);
    RDSQLExpressionFieldDefinition& getOrCreateSQLExpressionField(const KTString& name);

    KTResult<RDPromptingVarFieldDefinition*> addOrUpdatePromptingVarField(
        const KTString& name, const RDParameterSettings&);
    KTResult<RDPromptingVarFieldDefinition*> addPromptingVarFieldForKey(const KTString& promptManagerKey);

    // Takes a field that was made elsewhere, such as a loaded one.
    template <typename T>
    T& add(std::unique_ptr<T> field)
    {
        T& result = *field;
        addField(std::move(field));
        return result;
    }

    // --- Removing. The field tells its dependents while it is whole, then it goes.
    void removeField(RDFieldDefinition&);
    void removeUnusedFields(); // what nothing can come back to
    bool purgeUnusedFields(); // before saving; also what is made again when it is needed. Whether anything changed
    bool removeUnusedRecordSelectionFormulas();

    // --- References. See RDFieldReferences.h for records.
    static constexpr std::uint16_t noIndex = 0xFFFF;
    enum class Indexing { stored, inMemory }; // report files hold only the columns that are needed
    // noIndex for a field that isn't there. An error for one whose place is too far back to be written.
    KTResult<std::uint16_t> getFieldIndex(const RDFieldDefinition&, Indexing = Indexing::inMemory) const;
    RDFieldDefinition* getFieldByKindAndIndex(RDFieldKind, std::uint16_t index) const;
    static bool isExtendedSpecialVarField(const RDFieldDefinition&); // unknown to old readers, who get a similar one
    KTCode storeFieldRef(KTRecordArchive&, const RDFieldDefinition*) const;
    // Without a slot the reference must lead somewhere, and that is all.
    KTCode loadFieldRef(KTRecordArchive&, RDFieldSlot*, const KTRuntimeClass& expected);
    // A plain stream of bytes that this run of the program reads back.
    KTCode storeFieldRefToStream(KTFileBase&, const RDFieldDefinition*) const;
    KTResult<RDFieldDefinition*> loadFieldRefFromStream(KTFileBase&) const;

    // --- The field set of the report file
    KTCode storeFieldSet(KTRecordArchive&);
    KTCode loadFieldSet(KTRecordArchive&); // into a manager without fields
    KTCode resolveAfterLoad(); // when the groups and grids of the report are there
    KTString dump() const; // all fields, a paragraph for each

    // Compiles the formulas that are used and have no code: after loading, when the report is no longer built, and when
    // names have changed.
    void checkUsedFormulas();

    // --- Names in formulas. Their texts change at once, the definition's items too; whoever renames checks the
    // formulas as soon as the new name holds.
    KTCode renameInFormulas(const RDRenaming&); // in the report's own formulas, too
    void renameAlertInFormulas(const KTString& newName, FLAlert&);

    // --- Changes of the database
    void databaseFieldUseChanged(RDDatabaseFieldDefinition&, bool used);
    KTCode remapDatabaseField(const RDColumn& from, RDColumnPtr to, bool byFormulaName);
    bool deleteDatabaseField(const RDColumn&); // false when there is none
    KTCode updateDatabaseFields(bool revalidateLinks); // parameters that the database asks for, too
    void clearParameterLinksToField(const RDColumn&);
    void setLinkedDatabaseFieldsUsed(bool used); // those that give parameters their values

private:
    struct PendingReference {
        RDFieldSlot* slot;
        const KTRuntimeClass* expected;
        RDFieldKind kind;
        std::uint16_t index;
        KTString specialVarName; // empty for other kinds
    };

    void addField(std::unique_ptr<RDFieldDefinition>);
    KTResult<RDDatabaseFieldDefinition*> getOrCreateFoundColumn(const KTString& name, KTResult<RDColumnPtr>);
    static bool isInFieldSet(const RDFieldDefinition&); // counted there, and in references of the file
    KTCode storeExtendedSpecialVarFields(KTRecordArchive&) const;
    KTCode loadFields(KTRecordArchive&);
    KTCode putReference(const PendingReference&) const;
    KTCode updateDatabaseParameterFields();
    KTResult<std::vector<RDPromptingVarFieldDefinition*>> updateAskedParameters(
        RDColumnSource&, const std::vector<RDDatabaseParameter>& ofAllTables);
    KTCode takeMadeParameters(RDColumnSource&, std::vector<RDPromptingVarFieldDefinition*>& kept);
    KTResult<RDPromptingVarFieldDefinition*> addMadeParameter(KTResult<std::unique_ptr<RDPromptingVarFieldDefinition>>);
    KTCode addAskedParameter(const RDDatabaseParameter&, std::span<RDPromptingVarFieldDefinition* const> kept);
    void sendParameterChange(RDChange::Code);
    void renameLinkedFields(const RDRenaming&);
    void revalidateLinkedParameters();
    void removeUnneeded(RDFieldKind, const std::function<bool(const RDFieldDefinition&)>& isToGo);
    bool releaseUnneededExpressions(); // whether any referred to a field
    void logFieldsInUse() const;
    RDDatabaseFieldDefinition* findFieldOfColumn(const KTString& formulaName) const;

    std::unordered_map<const RDFieldDefinition*, std::unique_ptr<RDFieldDefinition>> m_owned;
    std::optional<std::vector<PendingReference>> m_pending; // while the field set is loaded
    std::int16_t m_fieldSetOption = 0; // kept as stored
    bool m_isClosing = false;
};

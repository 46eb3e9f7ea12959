#pragma once

#include "ktlib/base/KTResult.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/RDFieldManagerInterface.h"
#include "reportdef/fieldmgr/RDFieldUse.h"
#include "reportdef/fieldmgr/formulas/RDFormulaPurpose.h"
#include "reportdef/fieldmgr/totals/RDSummarySettings.h"
#include "reportdef/report/RDColumnSource.h"

class FLAlert;
class KTFileBase;
struct RDParameterSettings;
struct RDRunningTotalSettings;

// Owns all fields of a report. Where there can be only one field of a sort, a request returns the existing one. A call
// that returns null or an error has created nothing.
class RDFieldManager final : public RDFieldManagerInterface {
public:
    explicit RDFieldManager(RDReportDefinition&);
    ~RDFieldManager() override; // notifies the dependents of all fields, and logs fields that are still in use

    bool isCheckDeferred() const override;
    bool isClosing() const { return m_isClosing; } // during destruction; changes of use are no longer reported
    RDColumnSource* getColumnSource() const { return m_report.getColumnSource(); } // null without a database

    // --- Making and finding fields
    // Finds a field by its name in a formula: a character for the kind and the name, or table, "." and column. Returns
    // null when there is none.
    KTResult<RDFieldDefinition*> findFieldByName(const KTString&);

    KTResult<RDDatabaseFieldDefinition*> getOrCreateDatabaseField(const KTString& table, const KTString& column);
    KTResult<RDDatabaseFieldDefinition*> getOrCreateDatabaseFieldByName(const KTString& formulaName);
    RDDatabaseFieldDefinition& getOrCreateDatabaseField(RDColumnPtr);
    RDDatabaseFieldDefinition* findDatabaseField(const RDColumn&) const;

    // Formulas of the kind formulaField are unique by name; others are always new.
    RDFormulaFieldDefinition& createFormulaField(const KTString& name, const RDFormulaPurpose&);
    // A formatting formula with a text, for generated conditions. It has no use yet.
    RDFormulaFieldDefinition& createFormattingFormula(const KTString& text, const RDFormulaPurpose&);

    RDSpecialVarFieldDefinition& getOrCreateSpecialVarField(std::int32_t kind);
    void createAllSpecialVarFields(); // in the order on which references in report files rely
    RDGroupNameFieldDefinition& getOrCreateGroupNameField(RDGroupKind, std::uint16_t groupNumber);
    RDSummaryFieldDefinition& getOrCreateSummaryField(const RDSummarySettings&);
    RDSummaryFieldDefinition& createSummaryField(const RDSummarySettings&); // also beside an equal one
    RDRunningTotalFieldDefinition& getOrCreateRunningTotalField(const KTString& name, const RDRunningTotalSettings&);
    RDSQLExpressionFieldDefinition& getOrCreateSQLExpressionField(const KTString& name);

    KTResult<RDPromptingVarFieldDefinition*> addOrUpdatePromptingVarField(
        const KTString& name, const RDParameterSettings&);

    // Takes ownership of a field that was created elsewhere, such as a loaded one.
    template <typename T>
    T& add(std::unique_ptr<T> field)
    {
        T& result = *field;
        addField(std::move(field));
        return result;
    }

    // --- Removing. A field notifies its dependents before it is destroyed.
    void removeField(RDFieldDefinition&);
    void removeUnusedFields(); // those that can't be used again
    bool purgeUnusedFields(); // before saving; also removes fields that are created on demand. True if any changed
    bool removeUnusedRecordSelectionFormulas();

    // --- References. See RDFieldReferences.h for records.
    static constexpr std::uint16_t noIndex = 0xFFFF;
    enum class Indexing { stored, inMemory }; // report files hold only the columns that are needed
    // Returns noIndex for an unknown field, and an error when the index is too large to be stored.
    KTResult<std::uint16_t> getFieldIndex(const RDFieldDefinition&, Indexing = Indexing::inMemory) const;
    RDFieldDefinition* getFieldByKindAndIndex(RDFieldKind, std::uint16_t index) const;
    static bool isExtendedSpecialVarField(const RDFieldDefinition&); // unknown to old readers, who get a similar one
    KTCode storeFieldRef(KTRecordArchive&, const RDFieldDefinition*) const;
    // Without a slot, this only checks that the reference is valid.
    KTCode loadFieldRef(KTRecordArchive&, RDFieldSlot*, KTClassTest isExpected);

    // --- The field set of the report file
    KTCode storeFieldSet(KTRecordArchive&);
    KTCode loadFieldSet(KTRecordArchive&); // into a manager without fields
    KTCode resolveAfterLoad(); // after the report's groups and grids are loaded
    KTString dump() const; // all fields, a paragraph for each

    // Compiles the formulas that are used and have no code. Call it after loading, after a change of the report's
    // structure, and after renaming.
    void checkUsedFormulas();

    // --- Names in formulas. Formula texts and the definition's items change at once; the caller checks the formulas
    // when the new name is in effect.
    KTCode renameInFormulas(const RDRenaming&); // in the report's own formulas, too
    void renameAlertInFormulas(const KTString& newName, FLAlert&);

    // --- Changes of the database
    void databaseFieldUseChanged(RDDatabaseFieldDefinition&, bool used);
    KTCode remapDatabaseField(const RDColumn& from, RDColumnPtr to, bool byFormulaName);
    bool deleteDatabaseField(const RDColumn&); // false when there is none
    KTCode updateDatabaseFields(bool revalidateLinks); // parameters that the database asks for, too
    bool isLinkedToParameter(const RDColumn&) const;
    void clearParameterLinksToField(const RDColumn&);

    // --- For designers
    void setLinkedDatabaseFieldsUsed(bool used); // those that give parameters their values
    RDCustomFunctionFieldDefinition& getOrCreateCustomFunctionField(const KTString& name);
    KTCode checkCustomFunctionName(const KTString&) const;
    KTResult<RDPromptingVarFieldDefinition*> addPromptingVarFieldForKey(const KTString& promptManagerKey);
    // References in a temporary stream, which only this process reads back.
    KTCode storeFieldRefToStream(KTFileBase&, const RDFieldDefinition*) const;
    KTResult<RDFieldDefinition*> loadFieldRefFromStream(KTFileBase&) const;

private:
    struct PendingReference {
        RDFieldSlot* slot;
        KTClassTest isExpected;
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
    KTResult<std::vector<RDPromptingVarFieldDefinition*>> updateAskedParameters(RDColumnSource&,
        const std::vector<RDDatabaseParameter>& ofAllTables, const std::vector<RDDatabaseParameter>& ofUsedTables);
    KTCode takeMadeParameters(RDColumnSource&, std::vector<RDPromptingVarFieldDefinition*>& kept);
    KTResult<RDPromptingVarFieldDefinition*> addMadeParameter(KTResult<std::unique_ptr<RDPromptingVarFieldDefinition>>);
    KTCode addAskedParameter(
        const RDDatabaseParameter&, std::span<RDPromptingVarFieldDefinition* const> kept, std::size_t uses);
    void sendParameterChange(RDChange::Code);
    void renameLinkedFields(const RDRenaming&);
    void revalidateLinkedParameters();
    void removeUnneeded(RDFieldKind, const std::function<bool(const RDFieldDefinition&)>& isToGo);
    bool releaseUnneededExpressions(); // returns whether any referred to a field
    void logFieldsInUse() const;
    RDDatabaseFieldDefinition* findFieldOfColumn(const KTString& formulaName) const;

    std::unordered_map<const RDFieldDefinition*, std::unique_ptr<RDFieldDefinition>> m_owned;
    std::optional<std::vector<PendingReference>> m_pending; // while the field set is loaded
    std::int16_t m_fieldSetOption = 0; // kept as stored
    bool m_isClosing = false;
};

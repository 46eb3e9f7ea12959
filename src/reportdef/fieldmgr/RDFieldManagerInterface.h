#pragma once

#include "reportdef/fieldmgr/RDFieldDefinition.h"

#include <ranges>

class FLFormulaVariable;
enum class RDGroupKind : std::int32_t;

// Queries over a set of fields, which are kept in one list per kind in the order of creation. The field manager is the
// set of all fields; DSFieldManagerInterface is the set that a run needs.
class RDFieldManagerInterface : public KTObject {
public:
    explicit RDFieldManagerInterface(RDReportDefinition& report)
        : m_report(report)
    {
    }

    RDReportDefinition& getReport() const { return m_report; }
    virtual bool isCheckDeferred() const { return false; } // the report is built or loaded: nothing is compiled

    // --- By kind. Creating or removing a field invalidates these views.
    std::span<RDFieldDefinition* const> getFields(RDFieldKind kind) const
    {
        return m_fields[static_cast<std::size_t>(kind)];
    }
    template <typename T>
    auto getFields() const // the fields of T's kind, as T*
    {
        return std::views::transform(
            getFields(T::kindCode), [](RDFieldDefinition* field) { return static_cast<T*>(field); });
    }
    RDFieldDefinition* getField(RDFieldKind, std::size_t index) const; // null past the end
    template <typename T>
    T* getField(std::size_t index) const
    {
        return static_cast<T*>(getField(T::kindCode, index));
    }

    // Walks from the last field to the first until the callback returns false. The callback may remove fields.
    enum class Which { all, used };
    bool forEachField(RDFieldKind, Which, const std::function<bool(RDFieldDefinition&)>&) const;

    std::vector<RDFormulaFieldDefinition*> getFormulaFields(bool withReadingFormulas) const; // that users see
    std::vector<RDPromptingVarFieldDefinition*> getParametersInUse(bool withDatabaseParameters) const;
    std::vector<RDSummaryFieldDefinition*> getGroupSummaryFields() const; // those that are in no cross-tab

    // --- By name, without the character that marks the kind. Null when there is none.
    RDDatabaseFieldDefinition* findDatabaseFieldByName(const KTString&) const; // without regard to case
    RDFormulaFieldDefinition* findFormulaFieldByName(const KTString&) const; // likewise
    RDCustomFunctionFieldDefinition* findCustomFunctionField(const KTString&) const; // likewise
    RDPromptingVarFieldDefinition* findPromptingVarFieldByName(const KTString&) const; // likewise
    RDSQLExpressionFieldDefinition* findSQLExpressionFieldByName(const KTString&) const; // likewise
    RDRunningTotalFieldDefinition* findRunningTotalFieldByName(const KTString&) const; // exactly

    // --- By what they represent
    RDSpecialVarFieldDefinition* findSpecialVarField(std::int32_t kind) const;
    RDGroupNameFieldDefinition* findGroupNameField(RDGroupKind, std::uint16_t groupNumber) const;
    RDPromptingVarFieldDefinition* findPromptingVarFieldByParameterID(std::uint16_t) const;
    RDPromptingVarFieldDefinition* findPromptingVarFieldByKey(const KTString& promptManagerKey) const;

    bool usesSharedVariables() const { return !getSharedVariables().empty(); }
    std::vector<FLFormulaVariable*> getSharedVariables() const; // of all formulas in use, each once

    // --- Names as keys. A field calls nameChanged after it was renamed.
    bool getUniqueNamesMode() const { return m_hasUniqueNames; }
    void nameChanged(const RDFieldDefinition& field) { getNames(field.getFieldKindCode()).clear(); }
    void parameterIdChanged(RDPromptingVarFieldDefinition&, std::uint16_t former); // also of one that isn't here yet

    // --- For designers
    bool isNameOfKind(const KTString&, RDFieldKind) const; // without regard to case, running totals too
    void setUniqueNamesMode(bool);

protected:
    void addToList(RDFieldDefinition&);
    void removeFromList(RDFieldDefinition&);
    void removeAllFromLists();
    void setList(RDFieldKind, std::vector<RDFieldDefinition*>);
    RDFieldDefinition* findByName(RDFieldKind, std::u16string_view) const; // as formulas write it

    RDReportDefinition& m_report;

private:
    using Names = std::unordered_map<std::u16string, RDFieldDefinition*>;

    template <typename T>
    T* findWhere(auto condition) const;
    std::vector<RDFieldDefinition*>& getList(RDFieldKind kind) { return m_fields[static_cast<std::size_t>(kind)]; }
    void addToNames(RDFieldDefinition&);
    Names& getNames(RDFieldKind kind) const { return m_names[static_cast<std::size_t>(kind)]; }

    std::array<std::vector<RDFieldDefinition*>, fieldKindCount> m_fields;
    mutable std::array<Names, fieldKindCount> m_names; // keys without case; an empty map is filled when it is needed
    bool m_hasUniqueNames = false;
};

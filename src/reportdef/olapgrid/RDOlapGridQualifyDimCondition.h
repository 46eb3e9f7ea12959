#pragma once

#include "reportdef/fieldmgr/RDOlapFieldDefinitions.h"
#include "reportdef/olapgrid/Forward.h"

// Says for which member of a page dimension a grid or chart shows its cube: the one that a field of the record names,
// else the one that a parameter names, else a fixed one.
class RDOlapGridQualifyDimCondition final : public KTObject {
public:
    RDOlapGridQualifyDimCondition();
    explicit RDOlapGridQualifyDimCondition(RDOlapDimensionFieldDefinition&, KTString memberName = {});
    ~RDOlapGridQualifyDimCondition() override;
    // The condition starts with the member that is current in the view.
    static KTResult<std::unique_ptr<RDOlapGridQualifyDimCondition>> createForProviderDimension(
        const OlapView&, const OlapDimension&, RDFieldManager&, const std::shared_ptr<RDOlapCubeInfo>&);
    static KTResult<std::unique_ptr<RDOlapGridQualifyDimCondition>> createFromArchive(KTRecordArchive&);

    std::unique_ptr<RDOlapGridQualifyDimCondition> copy() const; // the selection is copied only with member fields

    // --- The dimension. The names are empty without its field.
    RDOlapDimensionFieldDefinition* getDimensionField() const { return m_dimensionField.get(); }
    KTString getDimensionName() const { return m_dimensionField ? m_dimensionField->getDimensionName() : KTString(); }
    KTString getLookupName() const; // the unique name, if there is one
    bool isOfDimension(const KTString& name) const { return name == getLookupName() || name == getDimensionName(); }

    // --- The member
    const KTString& getMemberName() const { return m_memberName; }
    void setMember(const KTString& name); // in place of the member fields
    std::span<const RDFieldUse<>> getMemberFields() const { return m_memberFields; }
    bool usesMemberFields() const { return !m_memberFields.empty(); }
    void setMemberFields(std::span<RDFieldDefinition* const>); // in place of the member's name
    std::shared_ptr<RDOlapDimensionSelection> selection; // only in a grid of the older form

    RDPromptingVarFieldDefinition* getParameterField() const;
    const KTString& getParameterName() const { return m_parameterName; } // empty: none
    void setParameterField(RDPromptingVarFieldDefinition*);
    KTString selectedMember; // the text of the member that the parameter named last

    void visitFields(RDFieldVisit&) const; // without the parameter
    void dependeeChanged(KTObject& sender, const KTChange&) override;
    KTCode store(KTRecordArchive&) const;
    KTCode store(KTRecordArchive& archive) override { return std::as_const(*this).store(archive); }

private:
    enum class MemberKind : std::int32_t;
    enum class MemberSource : std::int32_t { name = 0, fields = 1 };

    static KTRecordLayout layout();
    void setParameterName(const KTString&);
    bool hasFixedMember() const { return m_memberFields.empty(); }
    MemberSource getMemberSource() const { return usesMemberFields() ? MemberSource::fields : MemberSource::name; }
    bool hasParameter() const { return !m_parameterName.isEmpty(); }
    bool hasSelection() const { return selection != nullptr; }
    void expectSelection(bool isThere);

    RDFieldUse<RDOlapDimensionFieldDefinition> m_dimensionField {*this};
    std::vector<RDFieldUse<>> m_memberFields;
    KTString m_memberName;
    MemberKind m_memberKind {}; // only loaded and stored again
    KTString m_parameterName;
    RDFieldUse<> m_parameterField {*this};
};

using RDOlapQualifyConditions = std::vector<std::unique_ptr<RDOlapGridQualifyDimCondition>>;
// Returns null when there is none.
RDOlapGridQualifyDimCondition* findQualifyConditionByName(const RDOlapQualifyConditions&, const KTString& dimension);

// Returns whether the field is a column that stands for a level of the condition's dimension, as "Time, Level 1" does.
bool isLevelFieldOfDimension(const RDOlapGridQualifyDimCondition&, const RDFieldDefinition&);
KTResult<RDFieldDefinition*> getLongLevelField(const RDDatabaseFieldDefinition& levelField);

// Lets a parameter say which members of a dimension on the rows or columns are opened.
class RDOlapGridFieldLink final : public KTObject {
public:
    enum class Axis : std::int32_t { rows = 0, columns = 1 };

    KTString dimensionName;
    RDFieldUse<> linkedField {*this};
    Axis axis = Axis::rows;

    bool isOnRows() const { return axis == Axis::rows; }
    void dependeeChanged(KTObject& sender, const KTChange&) override;
    static KTRecordLayout layout();
};

/*
 * A condition ties a page dimension's field to the member to show. Setting member fields clears
 * the fixed name and setting a name clears the fields, so the two never compete, while the
 * parameter is kept beside either. Fields are held as uses that belong to the condition, and
 * dependeeChanged lets go of those whose field disappears. One layout table drives both storing
 * and loading, and a selection follows as a record of its own. The field link at the end treats
 * its single field in the same way.
 */
#include "reportdef/olapgrid/RDOlapGridQualifyDimCondition.h"

#include "cube/OlapHierarchy.h"
#include "cube/OlapView.h"
#include "ktlib/archive/RecordType.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/RDFieldReferences.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/olap/OlapTexts.h"
#include "reportdef/olapgrid/RDOlapDimensionSelection.h"
#include "reportdef/report/RDRecordFields.h"

RDOlapGridQualifyDimCondition::RDOlapGridQualifyDimCondition() = default;

RDOlapGridQualifyDimCondition::RDOlapGridQualifyDimCondition(
    RDOlapDimensionFieldDefinition& dimension, KTString memberName)
    : m_dimensionField(*this, &dimension)
    , m_memberName(std::move(memberName))
{
}

RDOlapGridQualifyDimCondition::~RDOlapGridQualifyDimCondition() = default;

KTResult<std::unique_ptr<RDOlapGridQualifyDimCondition>> RDOlapGridQualifyDimCondition::createForProviderDimension(
    const OlapView& view, const OlapDimension& dimension, RDFieldManager& fields,
    const std::shared_ptr<RDOlapCubeInfo>& cube)
{
    // The view is asked first, so a failure there returns before a dimension field is created in
    // the manager.
    const OlapMember* member = TRY(view.getCurrentMember(dimension.name));
    return std::make_unique<RDOlapGridQualifyDimCondition>(
        getOrCreateOlapDimensionField(fields, cube, dimension), member->uniqueName);
}

std::unique_ptr<RDOlapGridQualifyDimCondition> RDOlapGridQualifyDimCondition::copy() const
{
    auto result = std::make_unique<RDOlapGridQualifyDimCondition>();
    // The uses belong to the copy and not to this condition, so each of the two follows changes of
    // the fields by itself.
    result->m_dimensionField.set(m_dimensionField.get());
    for (const RDFieldUse<>& field : m_memberFields)
        result->m_memberFields.emplace_back(*result, field.get());
    // The selection is duplicated instead of shared, so a later change in one condition does not
    // show in the other.
    if (selection && usesMemberFields())
        result->selection = std::make_shared<RDOlapDimensionSelection>(*selection);
    result->m_memberName = m_memberName;
    result->m_memberKind = m_memberKind;
    result->m_parameterName = m_parameterName;
    result->m_parameterField.set(m_parameterField.get());
    result->selectedMember = selectedMember;
    return result;
}

// --- The dimension

KTString RDOlapGridQualifyDimCondition::getLookupName() const
{
    return m_dimensionField ? m_dimensionField->getKey() : KTString();
}

RDOlapGridQualifyDimCondition* findQualifyConditionByName(
    const RDOlapQualifyConditions& conditions, const KTString& dimension)
{
    // The first match wins. A condition that has lost its dimension field has two empty names, so
    // an empty search name would match it.
    auto found = std::ranges::find_if(conditions, [&](const auto& one) { return one->isOfDimension(dimension); });
    return found == conditions.end() ? nullptr : found->get();
}

bool isLevelFieldOfDimension(const RDOlapGridQualifyDimCondition& condition, const RDFieldDefinition& field)
{
    const auto* column = castTo<RDDatabaseFieldDefinition>(&field);
    if (!column || column->getFormulaForm().search(u", Level ", 0, KTCase::ignore, false) == KTString::notFound)
        return false;
    const KTString name = condition.getDimensionName();
    // The table may carry the dimension's name as it stands or in the form that makeOlapIdentifier
    // gives it, so both are compared.
    return column->getTableName() == name || column->getTableName() == makeOlapIdentifier(name);
}

KTResult<RDFieldDefinition*> getLongLevelField(const RDDatabaseFieldDefinition& field)
{
    // The name is taken apart, marked as long and put together again; table and level stay as they
    // were.
    OlapLevelName name = parseLevelQualifiedName(field.getName());
    name.isLong = true;
    return TRY(field.getFieldManager()->getOrCreateDatabaseField(field.getTableName(), formatLevelQualifiedName(name)));
}

// --- The member

void RDOlapGridQualifyDimCondition::setMember(const KTString& name)
{
    // The kind belonged to the former member, so it is reset with the fields. The parameter stays
    // as it is.
    m_memberFields.clear();
    m_memberName = name;
    m_memberKind = {};
}

void RDOlapGridQualifyDimCondition::setMemberFields(std::span<RDFieldDefinition* const> fields)
{
    std::vector<RDFieldUse<>> uses;
    for (RDFieldDefinition* field : fields)
        uses.emplace_back(*this, field);
    // After the swap the old uses live until the function returns, so a field in both lists stays
    // in use throughout. An empty span leaves a condition with a fixed but empty member name.
    m_memberFields.swap(uses);
    m_memberName.clear();
}

RDPromptingVarFieldDefinition* RDOlapGridQualifyDimCondition::getParameterField() const
{
    return castTo<RDPromptingVarFieldDefinition>(m_parameterField.get());
}

void RDOlapGridQualifyDimCondition::setParameterField(RDPromptingVarFieldDefinition* parameter)
{
    m_parameterField.set(parameter);
    setParameterName(parameter ? parameter->getName() : KTString());
}

void RDOlapGridQualifyDimCondition::setParameterName(const KTString& name)
{
    // The exchange stores the new name and yields the old one for the comparison. Setting "Year"
    // over "Year" keeps the remembered text, while "Region" over "Year" clears it, as it belonged
    // to the other parameter.
    if (std::exchange(m_parameterName, KTString(name)) != name)
        selectedMember.clear();
}

void RDOlapGridQualifyDimCondition::visitFields(RDFieldVisit& visit) const
{
    if (m_dimensionField)
        m_dimensionField->visitFields(visit);
    for (const RDFieldUse<>& field : m_memberFields)
        field->visitFields(visit);
}

void RDOlapGridQualifyDimCondition::dependeeChanged(KTObject& sender, const KTChange& change)
{
    // The name is stored apart from the field, so it has to follow a renaming. This also clears
    // selectedMember.
    if (change.code == KTChange::renamed && &sender == m_parameterField.get())
        setParameterName(m_parameterField->getName());
    if (change.code != KTChange::goingAway)
        return;
    // This empties the parameter's name too, so hasParameter turns false.
    if (&sender == m_parameterField.get())
        setParameterField(nullptr);
    if (&sender == m_dimensionField.get())
        m_dimensionField.set(nullptr);
    // When the last member field goes, the condition counts as having a fixed member again, with
    // the empty name that setMemberFields left.
    std::erase_if(m_memberFields, [&](const RDFieldUse<>& field) { return field.get() == &sender; });
}

// --- Storage

void RDOlapGridQualifyDimCondition::expectSelection(bool isThere)
{
    // The record tells only whether a selection exists. The empty object made here is filled later
    // by createFromArchive.
    selection = isThere ? std::make_shared<RDOlapDimensionSelection>() : nullptr;
}

KTRecordLayout RDOlapGridQualifyDimCondition::layout()
{
    using Condition = RDOlapGridQualifyDimCondition;
    // The order is part of the record, and the conditions rely on it: hasFixedMember looks at the
    // member fields and hasParameter at the parameter's name, so these must be loaded before the
    // entries that depend on them.
    static constexpr KTRecordField fields[] = {
        fieldReference<&Condition::m_dimensionField>("dimension"),
        fieldReferences<&Condition::m_memberFields>("memberFields"),
        onlyIf<&Condition::hasFixedMember>(stored<&Condition::m_memberName>("memberName")),
        onlyIf<&Condition::hasFixedMember>(stored<&Condition::m_memberKind>("memberKind")),
        exchanged<&Condition::hasSelection, &Condition::expectSelection>("hasSelection"),
        written<&Condition::getMemberSource>("memberSource"),
        stored<&Condition::m_parameterName>("parameterName"),
        stored<&Condition::selectedMember>("selectedMember"),
        onlyIf<&Condition::hasParameter>(fieldReference<&Condition::m_parameterField>("parameter")),
    };
    return {RecordType::olapQualification, 0x0700, 2, fields};
}

KTCode RDOlapGridQualifyDimCondition::store(KTRecordArchive& archive) const
{
    // The selection's record must come directly after this one, because createFromArchive reads
    // them in that order.
    TRY(storeRecord(archive, layout(), this));
    return selection ? storeRecord(archive, *selection) : success;
}

KTResult<std::unique_ptr<RDOlapGridQualifyDimCondition>> RDOlapGridQualifyDimCondition::createFromArchive(
    KTRecordArchive& archive)
{
    auto condition = std::make_unique<RDOlapGridQualifyDimCondition>();
    TRY(loadRecord(archive, layout(), condition.get()));
    // A reference that found no field leaves an empty use, which visitFields would dereference.
    std::erase_if(condition->m_memberFields, [](const RDFieldUse<>& field) { return !field; });
    if (condition->hasParameter() && !condition->m_parameterField) { // older records have only its name
        RDFieldManager& fields = RDReportDefinition::of(archive)->getFieldManager();
        // The use is set directly because setParameterField would also replace the loaded name,
        // and with null would clear it together with selectedMember.
        condition->m_parameterField.set(fields.findPromptingVarFieldByName(condition->m_parameterName));
    }
    if (condition->selection)
        TRY(loadRecord(archive, *condition->selection));
    return condition;
}

// --- Field links

void RDOlapGridFieldLink::dependeeChanged(KTObject& sender, const KTChange& change)
{
    // The dimension's name and the axis remain when the field goes.
    if (change.code == KTChange::goingAway && &sender == linkedField.get())
        linkedField.set(nullptr);
}

KTRecordLayout RDOlapGridFieldLink::layout()
{
    static constexpr KTRecordField fields[] = {
        fieldReference<&RDOlapGridFieldLink::linkedField>("field"),
        stored<&RDOlapGridFieldLink::axis>("axis"),
        stored<&RDOlapGridFieldLink::dimensionName>("dimensionName"),
    };
    return {RecordType::olapFieldLink, 0x0700, 4, fields};
}

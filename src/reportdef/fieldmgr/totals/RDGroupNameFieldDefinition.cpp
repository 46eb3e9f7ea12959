#include "reportdef/fieldmgr/totals/RDGroupNameFieldDefinition.h"

#include "ktlib/archive/PageRecordType.h"
#include "ktlib/archive/RecordType.h"
#include "messages/definition.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/totals/RDGroupOptions.h"
#include "reportdef/grid/RDCrossTabObject.h"
#include "reportdef/report/RDRecordFields.h"

RDGroupNameFieldDefinition::RDGroupNameFieldDefinition(
    RDFieldManager* manager, RDGroupKind groupKind, std::uint16_t groupNumber)
    : RDFieldDefinition(manager)
    , m_groupKind(groupKind)
    , m_groupNumber(groupNumber)
{
}

// --- The group

void RDGroupNameFieldDefinition::setGroup(RDGroupKind kind, std::uint16_t number)
{
    forgetFormulaName(); // which supplies the number
    m_groupKind = kind;
    m_groupNumber = number;
}

RDCrossTabObject* RDGroupNameFieldDefinition::getCrossTab() const
{
    const bool isInCrossTab = m_groupKind == RDGroupKind::crossTabColumn || m_groupKind == RDGroupKind::crossTabRow;
    return isInCrossTab && getReport() ? getReport()->findCrossTab(m_groupNumber >> 8) : nullptr;
}

RDGroupOptions* RDGroupNameFieldDefinition::getGroupOptions() const
{
    if (m_groupKind == RDGroupKind::report)
        return getReport() ? getReport()->getGroupOptions(m_groupNumber) : nullptr;
    RDCrossTabObject* crossTab = getCrossTab();
    if (!crossTab)
        return nullptr;
    auto groups = m_groupKind == RDGroupKind::crossTabColumn ? crossTab->getColumnGroups() : crossTab->getRowGroups();
    const std::size_t index = m_groupNumber & 0xFF;
    return index < groups.size() ? groups[index] : nullptr;
}

RDFieldDefinition* RDGroupNameFieldDefinition::getConditionField() const
{
    RDGroupOptions* options = getGroupOptions();
    return options ? options->getConditionField() : nullptr;
}

KTString RDGroupNameFieldDefinition::getGridGroupName() const
{
    RDCrossTabObject* crossTab = getCrossTab();
    return crossTab ? crossTab->getGroupName(m_groupKind == RDGroupKind::crossTabRow, m_groupNumber & 0xFF)
                    : KTString();
}

RDValueType RDGroupNameFieldDefinition::getSourceValueType() const
{
    RDFieldDefinition* field = getConditionField();
    return field ? field->getValueType() : getValueType();
}

bool RDGroupNameFieldDefinition::isTemplateField() const
{
    RDFieldDefinition* field = getConditionField();
    return field && isA<RDFormulaFieldDefinition>(*field) && field->isTemplateField();
}

bool RDGroupNameFieldDefinition::isEqual(const KTObject& other) const
{
    auto* name = castTo<RDGroupNameFieldDefinition>(&other);
    return name && name->m_groupKind == m_groupKind && name->m_groupNumber == m_groupNumber;
}

// --- The formula that gives the name

void RDGroupNameFieldDefinition::dependeeChanged(KTObject& sender, const KTChange& change)
{
    RDFieldDefinition::dependeeChanged(sender, change);
    if (change.code == KTChange::goingAway && &sender == m_formula.get())
        m_formula.set(nullptr);
}

void RDGroupNameFieldDefinition::visitFields(RDFieldVisit& visit)
{
    if (visit.enter(*this) && m_formula)
        m_formula->visitFields(visit);
}

// --- Names

KTString RDGroupNameFieldDefinition::getDisplayName() const
{
    KTString name;
    if (m_groupKind >= RDGroupKind::report && m_groupKind <= RDGroupKind::crossTabRow) {
        const KTCode id(codes::groupName.value() + static_cast<std::uint32_t>(m_groupKind));
        name.loadMessage(id, {std::int64_t {(m_groupNumber & 0xFF) + 1}});
    }
    return name;
}

KTString RDGroupNameFieldDefinition::makeFormulaForm(KTString (RDFieldDefinition::*getFieldText)() const) const
{
    if (m_groupKind != RDGroupKind::report)
        return {};
    KTString condition;
    if (RDGroupOptions* options = getGroupOptions()) {
        condition = options->getConditionForm(getFieldText);
        if (condition.isEmpty())
            return {};
    }
    return u"GroupName (" + condition + u")";
}

KTString RDGroupNameFieldDefinition::getFormulaForm() const
{
    return makeFormulaForm(&RDFieldDefinition::getFormulaForm);
}

KTString RDGroupNameFieldDefinition::getTypedDescription(RDValueType& type) const
{
    RDFieldDefinition* field = getConditionField();
    if (!field)
        return {};
    type = field->getValueType();
    return getFormulaName() + u": " + field->getFormulaName();
}

// --- Storage

KTRecordLayout RDGroupNameFieldDefinition::layout()
{
    using Field = RDGroupNameFieldDefinition;
    static constexpr KTRecordField fields[] = {
        baseRecord<Field, RDFieldDefinition>("field"),
        stored<&Field::m_groupKind>("groupKind"),
        stored<&Field::m_groupNumber>("groupNumber"),
        stored<&Field::m_storedText>("text"),
    };
    return {.type = RecordType::groupNameField, .level = 2, .fields = fields};
}

std::optional<KTRecordLayout> RDGroupNameFieldDefinition::getPageLayout() const
{
    using Field = RDGroupNameFieldDefinition;
    static constexpr KTRecordField fields[] = {
        pageValues(),
        stored<&Field::m_groupKind>("groupKind"),
        compressed<&Field::m_groupNumber>("groupNumber"),
        stored<&Field::m_storedText>("text"),
        flagBits<Field, &Field::isUsed>("flags"),
    };
    return KTRecordLayout {.type = PageRecordType::groupNameField, .version = 0x0550, .level = 2, .fields = fields};
}

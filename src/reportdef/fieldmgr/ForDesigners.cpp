// What waits for a designer of reports: nothing else calls these functions.

#include "reportdef/containers/definition/RDAreaPair.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/RDFieldManagerInterface.h"
#include "reportdef/fieldmgr/formulas/RDSQLExpressionFieldDefinition.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDGroupNameFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDGroupOptions.h"
#include "reportdef/fieldmgr/totals/RDSortField.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"

void RDFieldManager::setLinkedDatabaseFieldsUsed(bool isUsed)
{
    for (auto* parameter : getFields<RDPromptingVarFieldDefinition>()) {
        const KTString name = parameter->getLinkedFieldName();
        RDDatabaseFieldDefinition* field = name.isEmpty() ? nullptr : findDatabaseFieldByName(name);
        if (field && isUsed)
            field->addUse();
        else if (field)
            field->removeUse();
    }
}

void RDFieldManagerInterface::setUniqueNamesMode(bool isOn)
{
    m_hasUniqueNames = isOn;
    if (isOn)
        return;
    for (auto& fields : m_fields) {
        for (RDFieldDefinition* field : fields)
            field->forgetFormulaName();
    }
    for (Names& names : m_names)
        names.clear();
}

RDSQLExpressionFieldDefinition* RDSQLExpressionFieldDefinition::copyToManager(RDFieldManager& manager) const
{
    RDSQLExpressionFieldDefinition* copy = manager.findSQLExpressionFieldByName(getName());
    if (copy) {
        copy->setText(m_text);
        copy->setValueType(getValueType(), getValueSize());
    }
    return copy;
}

KTString RDGroupNameFieldDefinition::getLookupFormulaForm() const
{
    return makeFormulaForm(&RDFieldDefinition::getLookupName);
}

KTString RDGroupNameFieldDefinition::getGroupDescription() const
{
    RDFieldDefinition* field = m_groupKind == RDGroupKind::report ? getConditionField() : nullptr;
    const KTString name = field ? field->getFormulaName() : KTString();
    return name.isEmpty() ? name : getDisplayName() + u": " + name;
}

bool RDGroupOptions::isSortedBySummary(std::uint32_t index) const
{
    return std::ranges::find(m_sortKeys, index, &SortKey::summaryIndex) != m_sortKeys.end();
}

void RDGroupOptions::setDirectionFormula(RDFormulaFieldDefinition* formula) { m_directionFormula.set(formula); }

void RDSortField::setFieldHeld(RDFieldDefinition* field)
{
    m_heldField.set(field);
    m_field.set(nullptr);
}

bool RDSummaryFieldDefinition::isAvailableAt(std::int32_t areaPairKind, std::uint16_t groupIndex, bool always) const
{
    if (always || m_location != Location::group)
        return true;
    if (!m_group || areaPairKind != static_cast<std::int32_t>(RDAreaPairKind::group))
        return false;
    return !hasGroupCondition() || (m_group->isGroup() && groupIndex > m_group->getGroupIndex());
}

KTString RDSummaryFieldDefinition::getSummaryName() const
{
    return getSummarizedField() ? makeName(getSummarizedField()->getLookupName()) : KTString();
}

KTString RDSummaryFieldDefinition::getPercentageNumeratorForm() const
{
    if (!isShownAsPercentage())
        return {};
    auto fields = getConditionFields(false);
    return makeTotalForm(fields.empty() ? nullptr : fields.back());
}

KTString RDSummaryFieldDefinition::getPercentageDenominatorForm() const
{
    auto fields = getConditionFields(true);
    const std::size_t level = getPercentageLevel();
    if (!isShownAsPercentage() || level >= fields.size())
        return {};
    return makeTotalForm(level > 0 ? fields[level - 1] : nullptr);
}

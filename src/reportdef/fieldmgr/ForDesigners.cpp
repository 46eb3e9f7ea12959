// What waits for a designer of reports: nothing else calls these functions.

#include "ktlib/base/KTError.h"
#include "messages/definition.h"
#include "messages/ktlib.h"
#include "prompting/PromptManager.h"
#include "reportdef/containers/definition/RDAreaPair.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/RDFieldManagerInterface.h"
#include "reportdef/fieldmgr/formulas/RDCustomFunctionFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDSQLExpressionFieldDefinition.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDGroupNameFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDGroupOptions.h"
#include "reportdef/fieldmgr/totals/RDSortField.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"

// Adds or takes away one use of the database field linked to each parameter, found by its name at
// the time of the call. Two parameters linked to one field count as two uses. A call with false
// must follow one with true: removeUse ignores a count of zero, but otherwise it would take away a
// use that belongs to somebody else.
void RDFieldManager::setLinkedDatabaseFieldsUsed(bool isUsed)
{
    for (auto* parameter : getFields<RDPromptingVarFieldDefinition>()) {
        const KTString name = parameter->getLinkedFieldName();
        // A parameter without a linked name, or with one that finds no field, is skipped.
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
    // getFormulaName returns a cached name without asking for the mode, so the names cached while
    // it was on must go now. Otherwise fields would keep them after the mode has ended.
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

// Empty unless the group is of kind report and its condition field has a formula name. With the
// display name "Region" and the formula name "Customer.Region" the result is "Region:
// Customer.Region".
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
    // The new hold is taken before the old reference is let go. In the other order, a field that
    // only this object needs could lose its last user and be destroyed in between.
    m_heldField.set(field);
    m_field.set(nullptr);
}

// A summary outside a group location is available everywhere. One in a group location needs its
// group and an area pair of kind group. If it has a group condition, the pair must also lie deeper
// than its own group: with group index 1, a groupIndex of 2 is accepted and 1 is not.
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

// The numerator is the total for the last condition field, or the total without a condition field
// when there is none. Empty when the summary isn't shown as a percentage.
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
    // Level 0 stands for the total without a condition field, level n for the one of fields[n -
    // 1]. With two fields, level 1 gives fields[0], and level 2 is already out of range and gives
    // an empty form. Without fields even level 0 does.
    const std::size_t level = getPercentageLevel();
    if (!isShownAsPercentage() || level >= fields.size())
        return {};
    return makeTotalForm(level > 0 ? fields[level - 1] : nullptr);
}

// Writes the page record of the field, not the one that store writes. Kinds without a page layout
// fail with notSupported.
KTCode RDFieldDefinition::storeEncapsulated(KTRecordArchive& archive) const
{
    const std::optional<KTRecordLayout> layout = getPageLayout();
    return layout ? storeRecord(archive, *layout, this) : KTRStoreError(codes::notSupported);
}

RDCustomFunctionFieldDefinition& RDFieldManager::getOrCreateCustomFunctionField(const KTString& name)
{
    if (RDCustomFunctionFieldDefinition* existing = findCustomFunctionField(name))
        return *existing;
    return add(std::make_unique<RDCustomFunctionFieldDefinition>(this, name));
}

KTCode RDFieldManager::checkCustomFunctionName(const KTString& name) const
{
    return m_report.getFormulaInterface().checkNewCustomFunctionName(name);
}

// Looks for the key first, then for the name that the prompt manager has for it, and makes a
// parameter only if both find nothing. An empty key, or one that the prompt manager doesn't know,
// fails before anything is added.
KTResult<RDPromptingVarFieldDefinition*> RDFieldManager::addPromptingVarFieldForKey(const KTString& key)
{
    if (key.isEmpty())
        return KTRStoreError(codes::notSupported);
    if (RDPromptingVarFieldDefinition* existing =
            findPromptingVarFieldByKey(key)) // whose name may be another one there
        return existing;
    if (RDPromptingVarFieldDefinition* existing =
            findPromptingVarFieldByName(TRY(RDPromptingVarFieldDefinition::getNameOfKey(*this, key))))
        return existing;
    return addMadeParameter(RDPromptingVarFieldDefinition::createFromPromptingParameter(*this, key));
}

// A reference in a stream tells whether there is none, and then kind and place, each in two bytes.
KTCode RDFieldManager::storeFieldRefToStream(KTFileBase& stream, const RDFieldDefinition* field) const
{
    // Without a field only the first value is written, a 1 in two bytes. For the formula at index
    // 3 the values are 0, 1 and 3, six bytes in all. A field without an index in this manager
    // fails before anything reaches the stream.
    std::uint16_t values[] = {!field, 0, 0};
    std::size_t size = sizeof values[0];
    if (field) {
        const std::uint16_t index = TRY(getFieldIndex(*field));
        if (index == noIndex)
            return KTRStoreError(codes::fieldReferenceInvalid);
        values[1] = static_cast<std::uint16_t>(field->getFieldKindCode());
        values[2] = index;
        size = sizeof values;
    }
    const KTCode code = stream.write(values, size);
    return code.failed() ? KTRStoreError(codes::fieldReferenceInvalid, code) : success;
}

KTResult<RDFieldDefinition*> RDFieldManager::loadFieldRefFromStream(KTFileBase& stream) const
{
    std::uint16_t isNone = 0;
    std::uint16_t values[2] = {};
    KTCode code = stream.read(&isNone, sizeof isNone);
    // Nothing more may be read here, because storeFieldRefToStream ends such a reference after two
    // bytes. Reading on would take the data that follows.
    if (code.succeeded() && isNone)
        return nullptr;
    if (code.succeeded())
        code = stream.read(values, sizeof values);
    if (code.failed())
        return KTRStoreError(codes::fieldReferenceInvalid, code);
    RDFieldDefinition* field = getFieldByKindAndIndex(static_cast<RDFieldKind>(values[0]), values[1]);
    // Kind and index that lead to no field are an error, so a successful null result means only
    // that the reference was stored as none.
    return field ? KTResult<RDFieldDefinition*>(field) : KTRStoreError(codes::fieldReferenceInvalid);
}

// Takes over text, syntax, info and arguments. The name stays, as the manager finds the function
// by it.
void RDCustomFunctionFieldDefinition::copyFrom(const RDCustomFunctionFieldDefinition& other)
{
    if (&other == this)
        return;
    setFormulaText(other.getText(), other.getSyntax());
    setInfo(other.m_info);
    m_arguments = other.m_arguments;
}

// Two null pointers count as equal, and one null pointer differs from any formula. Otherwise text,
// syntax and option are compared, but not the names.
bool RDFormulaFieldDefinitionBase::formulasDiffer(
    const RDFormulaFieldDefinitionBase* a, const RDFormulaFieldDefinitionBase* b)
{
    if (a == b || !a || !b)
        return a != b;
    return a->m_text != b->m_text || a->m_syntax != b->m_syntax || a->m_option != b->m_option;
}

// The new parameter knows its manager but isn't added to it here. The caller owns it until it
// hands it over, as addPromptingVarFieldForKey does.
KTResult<std::unique_ptr<RDPromptingVarFieldDefinition>> RDPromptingVarFieldDefinition::createFromPromptingParameter(
    RDFieldManager& manager, const KTString& promptManagerKey)
{
    const KTString name = TRY(getNameOfKey(manager, promptManagerKey));
    return std::make_unique<RDPromptingVarFieldDefinition>(&manager, name, promptManagerKey);
}

KTResult<KTString> RDPromptingVarFieldDefinition::getNameOfKey(RDFieldManager& manager, const KTString& key)
{
    PromptManager* prompts = manager.getReport().getPromptManager();
    const PromptParameter* parameter = prompts ? prompts->find<PromptParameter>(key) : nullptr;
    return parameter ? KTResult<KTString>(parameter->name) : KTRStoreError(codes::notSupported);
}

KTResult<KTRef<DSCachedDataValue>> RDPromptingVarFieldDefinition::getNthDefaultDataValue(std::size_t index)
{
    RDDefaultValue value = TRY(getNthDefaultValue(index));
    return KTRef<DSCachedDataValue>(new DSCachedDataValue(*this, std::move(value.value)));
}

// A null source clears the id of the list source. Otherwise the source found is handed out, and a
// null one is still a success if no id is set. Only an id whose source can't be had is an error.
KTCode RDPromptingVarFieldDefinition::openValueListSource(const PromptValueSource** source)
{
    if (!source) {
        setValueListSourceId({});
        return success;
    }
    *source = getValueListSource();
    return *source || getValueListSourceId().isEmpty() ? success : KTRStoreError(codes::parameterComponentFailed);
}

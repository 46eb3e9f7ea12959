// What is asked for a parameter, its limits and the values to choose from.
#include "ktlib/automation/KTVariant.h"
#include "ktlib/base/KTError.h"
#include "messages/definition.h"
#include "messages/ktlib.h"
#include "prompting/PromptManager.h"
#include "prompting/PromptSet.h"
#include "reportdef/fieldmgr/parameters/RDPromptValues.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"

using plat::Variant;

// The component's object that has the member; null when it isn't there.
template <auto member>
static auto* findObject(const RDPromptingVarFieldDefinition& field)
{
    if constexpr (std::is_same_v<KTMemberClass<member>, Prompt>)
        return field.getPromptObject();
    else
        return field.getParameterObject();
}

template <auto member>
static auto get(const RDPromptingVarFieldDefinition& field)
{
    const auto* object = findObject<member>(field);
    return object ? object->*member : KTMemberType<member>();
}

// Whether the component took the value.
template <auto member>
static bool set(const RDPromptingVarFieldDefinition& field, const KTMemberType<member>& value)
{
    auto* object = findObject<member>(field);
    if (object)
        object->*member = value;
    return object;
}

template <auto member>
static void setAndTell(RDPromptingVarFieldDefinition& field, const KTMemberType<member>& value)
{
    if (get<member>(field) != value && set<member>(field, value))
        field.changed(KTChange::promptingChanged);
}

KTString RDPromptingVarFieldDefinition::getPromptText() const { return get<&Prompt::text>(*this); }
void RDPromptingVarFieldDefinition::setPromptText(const KTString& text) { set<&Prompt::text>(*this, text); }

KTString RDPromptingVarFieldDefinition::getEditMask() const { return get<&Prompt::editMask>(*this); }
bool RDPromptingVarFieldDefinition::setEditMask(const KTString& mask) { return set<&Prompt::editMask>(*this, mask); }
bool isPasswordEditMask(const KTString& mask) { return isSecretMask(mask); }

bool RDPromptingVarFieldDefinition::allowsNullValue() const { return get<&Prompt::allowsNull>(*this); }
void RDPromptingVarFieldDefinition::setAllowNullValue(bool allow) { set<&Prompt::allowsNull>(*this, allow); }

bool RDPromptingVarFieldDefinition::allowsMultipleValues() const { return get<&Prompt::allowsMultipleValues>(*this); }
void RDPromptingVarFieldDefinition::setAllowMultipleValues(bool allow)
{
    setAndTell<&Prompt::allowsMultipleValues>(*this, allow);
}

bool RDPromptingVarFieldDefinition::allowsDiscreteValues() const { return get<&Prompt::allowsDiscreteValues>(*this); }
void RDPromptingVarFieldDefinition::setAllowDiscreteValues(bool allow)
{
    setAndTell<&Prompt::allowsDiscreteValues>(*this, allow);
}

bool RDPromptingVarFieldDefinition::allowsRangeValues() const { return get<&Prompt::allowsRangeValues>(*this); }
void RDPromptingVarFieldDefinition::setAllowRangeValues(bool allow)
{
    setAndTell<&Prompt::allowsRangeValues>(*this, allow);
}

bool RDPromptingVarFieldDefinition::isEditingDisallowed() const
{
    const Prompt* prompt = getPromptObject();
    return prompt && !prompt->allowsCustomValues;
}
void RDPromptingVarFieldDefinition::setDisallowEditing(bool disallow)
{
    set<&Prompt::allowsCustomValues>(*this, !disallow);
}

KTString RDPromptingVarFieldDefinition::getLinkedFieldName() const { return get<&Prompt::linkedFieldName>(*this); }
bool RDPromptingVarFieldDefinition::setLinkedFieldName(const KTString& name)
{
    return set<&Prompt::linkedFieldName>(*this, name);
}

bool RDPromptingVarFieldDefinition::isPlacedInGroup() const { return get<&PromptParameter::isPartOfGroup>(*this); }
void RDPromptingVarFieldDefinition::setPlacedInGroup(bool isPlaced)
{
    setAndTell<&PromptParameter::isPartOfGroup>(*this, isPlaced);
}

std::uint16_t RDPromptingVarFieldDefinition::getBooleanGroupNumber() const
{
    return get<&PromptParameter::groupNumber>(*this);
}
void RDPromptingVarFieldDefinition::setBooleanGroupNumber(std::uint16_t number)
{
    setAndTell<&PromptParameter::groupNumber>(*this, number);
}

bool RDPromptingVarFieldDefinition::isExclusiveGroup() const { return get<&PromptParameter::isExclusiveGroup>(*this); }
void RDPromptingVarFieldDefinition::setExclusiveGroup(bool isExclusive)
{
    setAndTell<&PromptParameter::isExclusiveGroup>(*this, isExclusive);
}

// --- Type

// Values and limits that can't be of the type are removed. Nothing could read or store them.
void RDPromptingVarFieldDefinition::dropUnreadableValues()
{
    Prompt* prompt = getPromptObject();
    if (!prompt)
        return;
    const KTErrorChain errors = GetKTErrorChain();
    auto isUnreadable = [&](const KTString& value) { return promptTextToValue(prompt->kind, value).failed(); };
    std::erase_if(prompt->rows, [&](const PromptRow& row) { return isUnreadable(row.value); });
    std::erase_if(getParameterObject()->initialValues,
        [&](const PromptValue& value) { return isUnreadable(value.start) || isUnreadable(value.end); });
    for (KTString* limit : {&prompt->minimum, &prompt->maximum}) {
        if (promptTextToValue(valueTypeToPromptValueKind(limitTypeOf(getValueType())), *limit).failed())
            limit->clear();
    }
    SetKTErrorChain(errors);
}

KTCode RDPromptingVarFieldDefinition::setTypeByLink(const RDFieldDefinition& linked)
{
    const RDValueType type = linked.getValueType();
    const RDValueType textOrOther = isTextType(type) ? RDValueType::string : type;
    TRY(setValueType(isNumericType(type) ? RDValueType::number : textOrOther));
    isTypedByLink = true;
    return success;
}

KTCode RDPromptingVarFieldDefinition::setValueType(RDValueType type)
{
    isTypedByLink = false;
    const RDValueType oldType = getValueType();
    PromptParameter* parameter = getParameterObject();
    Prompt* prompt = getPromptObject();
    const PromptValueKind kind = valueTypeToPromptValueKind(type);
    if (type == oldType && (!prompt || prompt->kind == kind))
        return success;
    const std::uint32_t size = getParameterValueSize(type);
    if (size == 0)
        return KTRStoreError(codes::fieldWithoutSize);

    storeValueType(type, size);
    if (parameter)
        parameter->kind = kind;
    if (prompt) {
        // The limits of a text are lengths, those of other types are values.
        if ((prompt->kind == PromptValueKind::string) != (kind == PromptValueKind::string)) {
            prompt->minimum.clear();
            prompt->maximum.clear();
        }
        prompt->kind = kind;
    }
    dropUnreadableValues();
    if (type == RDValueType::boolean) {
        setAllowMultipleValues(false);
    } else if (oldType == RDValueType::boolean) {
        setBooleanGroupNumber(0);
        setPlacedInGroup(false);
        setExclusiveGroup(false);
    }
    KTCode code = prompt ? success : KTRStoreError(codes::parameterComponentFailed);
    if (type != oldType) {
        changed(ValueTypeChanged {oldType});
        changed(KTChange::renamed);
    }
    return code;
}

// --- Limits

bool RDPromptingVarFieldDefinition::isRangeLimitEnabled() const { return get<&Prompt::hasRangeLimit>(*this); }
void RDPromptingVarFieldDefinition::setRangeLimitEnabled(bool isEnabled)
{
    set<&Prompt::hasRangeLimit>(*this, isEnabled);
}

static PromptValueKind getLimitKind(const RDPromptingVarFieldDefinition& field)
{
    return valueTypeToPromptValueKind(limitTypeOf(field.getValueType()));
}

template <auto limit>
static Variant getLimit(const RDPromptingVarFieldDefinition& field)
{
    KTResult<Variant> value = promptTextToValue(getLimitKind(field), get<limit>(field));
    return value.failed() ? Variant() : value.take();
}

template <auto limit>
static KTCode setLimit(const RDPromptingVarFieldDefinition& field, const Variant& value)
{
    const KTString text = TRY(promptValueToText(getLimitKind(field), value));
    return set<limit>(field, text) ? success : KTRStoreError(codes::parameterComponentFailed);
}

Variant RDPromptingVarFieldDefinition::getMinimumValue() const { return getLimit<&Prompt::minimum>(*this); }
Variant RDPromptingVarFieldDefinition::getMaximumValue() const { return getLimit<&Prompt::maximum>(*this); }
KTCode RDPromptingVarFieldDefinition::setMinimumValue(const Variant& value)
{
    return setLimit<&Prompt::minimum>(*this, value);
}
KTCode RDPromptingVarFieldDefinition::setMaximumValue(const Variant& value)
{
    return setLimit<&Prompt::maximum>(*this, value);
}

RDParameterLimits RDPromptingVarFieldDefinition::getLimits() const
{
    RDParameterLimits limits;
    if (!getPromptObject())
        return limits;
    const RDValueType type = getValueType();
    Variant minimum = getMinimumValue();
    Variant maximum = getMaximumValue();
    const bool hasMinimum = minimum.getType() != plat::vt::empty;
    const bool hasMaximum = maximum.getType() != plat::vt::empty;

    if (type == RDValueType::string) {
        limits.minimum = variantToDouble(minimum);
        limits.maximum = hasMaximum ? variantToDouble(maximum) : limits.longestText;
    } else if (isNumericType(type)) {
        limits.minimum = hasMinimum ? variantToDouble(minimum) : -limits.greatestNumber;
        limits.maximum = hasMaximum ? variantToDouble(maximum) : limits.greatestNumber;
    } else if (type != RDValueType::boolean && (hasMinimum || hasMaximum)) {
        KTDate firstDate = limits.firstDate;
        KTTime firstTime = 0;
        KTDate lastDate = limits.lastDate;
        KTTime lastTime = limits.lastTime;
        if (hasMinimum)
            COleToDateTime(minimum.getIf<plat::VariantDate>()->days, firstDate, firstTime);
        if (hasMaximum)
            COleToDateTime(maximum.getIf<plat::VariantDate>()->days, lastDate, lastTime);
        if (type != RDValueType::time) {
            limits.minimumDate = firstDate;
            limits.maximumDate = lastDate;
        }
        if (type != RDValueType::date) {
            limits.minimumTime = firstTime;
            limits.maximumTime = lastTime;
        }
    }
    return limits;
}

// --- Values to choose from

std::size_t RDPromptingVarFieldDefinition::getNDefaultValues() const
{
    const Prompt* prompt = getPromptObject();
    return prompt ? prompt->rows.size() : 0;
}

static PromptRow* findRow(const RDPromptingVarFieldDefinition& field, std::size_t index)
{
    Prompt* prompt = field.getPromptObject();
    return prompt && index < prompt->rows.size() ? &prompt->rows[index] : nullptr;
}

KTResult<RDDefaultValue> RDPromptingVarFieldDefinition::getNthDefaultValue(std::size_t index) const
{
    const PromptRow* row = findRow(*this, index);
    if (!row)
        return RDDefaultValue();
    return RDDefaultValue {TRY(promptTextToEngineValue(getValueType(), row->value)), row->description};
}

KTCode RDPromptingVarFieldDefinition::addDefaultValue(const RDDefaultValue& value, bool onlyIfNew)
{
    Prompt* prompt = getPromptObject();
    if (!prompt)
        return KTRStoreError(codes::parameterComponentFailed);
    PromptRow row {TRY(engineValueToPromptText(getValueType(), value.value)), value.description};
    if (onlyIfNew && std::ranges::find(prompt->rows, row.value, &PromptRow::value) != prompt->rows.end())
        return success;
    if (prompt->rows.size() == UINT16_MAX) // what a file can hold
        return KTRStoreError(codes::notSupported);
    prompt->rows.push_back(std::move(row));
    return success;
}

KTCode RDPromptingVarFieldDefinition::setNthDefaultValue(std::size_t index, const RDValueBytes& value)
{
    PromptRow* row = findRow(*this, index);
    if (!row)
        return KTRStoreError(codes::parameterComponentFailed);
    if (value.empty()) {
        std::vector<PromptRow>& rows = getPromptObject()->rows;
        rows.erase(rows.begin() + static_cast<std::ptrdiff_t>(index));
        return success;
    }
    row->value = TRY(engineValueToPromptText(getValueType(), value));
    return success;
}

bool RDPromptingVarFieldDefinition::getNthValueDescription(std::size_t index, KTString& description) const
{
    const PromptRow* row = findRow(*this, index);
    description = row ? row->description : KTString();
    return row;
}

KTCode RDPromptingVarFieldDefinition::setNthValueDescription(std::size_t index, const KTString& description)
{
    PromptRow* row = findRow(*this, index);
    if (!row)
        return KTRStoreError(codes::parameterComponentFailed);
    row->description = description;
    return success;
}

// In place of those that are there, which stay when one of the new ones is refused.
KTCode RDPromptingVarFieldDefinition::setDefaultValueList(const RDPickList& list)
{
    Prompt* prompt = getPromptObject();
    if (!prompt)
        return KTRStoreError(codes::parameterCreationFailed);
    std::vector<PromptRow> former = std::exchange(prompt->rows, {});
    for (const RDDefaultValue& value : list.values) {
        if (const KTCode code = addDefaultValue(value, false); code.failed()) {
            prompt->rows = std::move(former);
            return KTRStoreError(codes::parameterCreationFailed, code);
        }
    }
    setShowDescriptionOnly(list.showsDescriptionOnly);
    setSortMethod(list.sortMethod, list.isSortedByDescription);
    return success;
}

void RDPromptingVarFieldDefinition::clearDefaultValues() { set<&Prompt::rows>(*this, {}); }

VXParameterPicklistSortMethod RDPromptingVarFieldDefinition::getSortMethod() const
{
    const std::int32_t method = get<&Prompt::sortMethod>(*this);
    constexpr int datesDescending = 6;
    return method >= vxNoSort && method <= datesDescending ? static_cast<VXParameterPicklistSortMethod>(method)
                                                           : vxNoSort;
}
bool RDPromptingVarFieldDefinition::isSortBasedOnDescription() const
{
    return get<&Prompt::isSortedByDescription>(*this);
}
void RDPromptingVarFieldDefinition::setSortMethod(VXParameterPicklistSortMethod method, bool onDescription)
{
    set<&Prompt::sortMethod>(*this, method);
    set<&Prompt::isSortedByDescription>(*this, onDescription);
}

bool RDPromptingVarFieldDefinition::isShowDescriptionOnly() const { return get<&Prompt::showsDescriptionOnly>(*this); }
void RDPromptingVarFieldDefinition::setShowDescriptionOnly(bool isOnly)
{
    set<&Prompt::showsDescriptionOnly>(*this, isOnly);
}

// --- Values from elsewhere

bool RDPromptingVarFieldDefinition::usesExternalValueList() const
{
    const PromptParameter* parameter = getParameterObject();
    return parameter && (!isObjectUri(parameter->groupUri) || !getValueListSourceId().isEmpty());
}

PromptValueSource* RDPromptingVarFieldDefinition::getValueListSource() const
{
    const KTString uri = getValueListSourceId();
    return uri.isEmpty() ? nullptr : getPromptingModelOfReport()->find<PromptValueSource>(uri);
}

KTString RDPromptingVarFieldDefinition::getValueListSourceId() const
{
    const PromptGroup* group = getPromptGroupObject();
    return group ? group->sourceUri : KTString();
}

void RDPromptingVarFieldDefinition::setValueListSourceId(const KTString& uri)
{
    if (PromptGroup* group = getPromptGroupObject()) {
        const KTString former = std::exchange(group->sourceUri, KTString(uri));
        getPromptingModelOfReport()->cleanupLOVDataSource(former);
    }
}

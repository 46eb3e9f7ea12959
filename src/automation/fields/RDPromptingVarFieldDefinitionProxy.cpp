#include "automation/fields/ParameterValueRules.h"
#include "automation/fields/RDFieldDefinitionProxy.h"
#include "data/DBDatabaseDefinition.h"
#include "interfaces/IParameterFieldDefinitionFront.h"
#include "messages/automation.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "print/parameters/DSReportParameters.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/parameters/DSPromptingVarValue.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"
#include "reportdef/reportobj/subreports/RDPromptingVarLinks.h"

namespace {

using Parameter = RDPromptingVarFieldDefinition;
using Side = ParameterLimits::Side;

class RDPromptingVarFieldDefinitionProxy : public RDFieldProxyOf<Parameter> {
public:
    using VCOMProxyOf::VCOMProxyOf;

    // --- Flags
    struct Flag {
        bool (Parameter::*get)() const;
        void (Parameter::*set)(bool);
        bool isForReportParameters;
    };
    static constexpr Flag enableRangeLimit {
        &Parameter::isRangeLimitEnabled, &Parameter::setRangeLimitEnabled, /*isForReportParameters*/ true};
    static constexpr Flag disallowEditing {&Parameter::isEditingDisallowed, &Parameter::setDisallowEditing};
    static constexpr Flag enableNullValue {&Parameter::allowsNullValue, &Parameter::setAllowNullValue};
    static constexpr Flag enableMultipleValues {&Parameter::allowsMultipleValues, &Parameter::setAllowMultipleValues};
    static constexpr Flag placeInGroup {&Parameter::isPlacedInGroup, &Parameter::setPlacedInGroup};
    static constexpr Flag enableExclusiveGroup {&Parameter::isExclusiveGroup, &Parameter::setExclusiveGroup};

    bool getRow(const Flag& flag) const { return (getObject().*flag.get)(); }
    KTCode setRow(const Flag&, const VCOMValue&);

    // --- How it is asked for
    KTString getParameterFieldName() const { return getObject().getName(); }
    KTString getReportName() const { return getDefinition().getSubreportName(); }
    VXParameterFieldType getParameterType() const;
    KTString getPrompt() const { return getObject().getPromptText(); }
    KTCode setPrompt(std::u16string_view);
    KTString getEditMask() const { return getObject().getEditMask(); }
    KTCode setEditMask(std::u16string_view);
    VXDiscreteOrRangeKind getDiscreteOrRangeKind() const;
    KTCode setDiscreteOrRangeKind(VXDiscreteOrRangeKind);
    std::uint16_t getGroupNumber() const { return getObject().getBooleanGroupNumber(); }
    KTCode setGroupNumber(std::int16_t);
    Variant getMinimumValue() const { return getObject().getMinimumValue(); }
    KTCode setMinimumValue(const Variant& limit) { return setLimit(Side::lower, limit); }
    Variant getMaximumValue() const { return getObject().getMaximumValue(); }
    KTCode setMaximumValue(const Variant& limit) { return setLimit(Side::upper, limit); }

    // --- Default values
    std::size_t getNumberOfDefaultValues() const { return getObject().getNDefaultValues(); }
    KTResult<bool> getIsDefaultValueSet() const { return !TRY(getObject().getNthDefaultValue(0)).value.empty(); }
    KTResult<Variant> getDefaultValue() const { return toVariant(TRY(getObject().getNthDefaultValue(0)).value); }
    KTResult<Variant> getNthDefaultValue(std::int16_t position) const;
    KTCode setDefaultValue(const Variant& value, const Variant& type) { return storeDefault(0, value, type); }
    KTCode setNthDefaultValue(std::int16_t position, const Variant&);
    KTCode addDefaultValue(const Variant& value) { return storeDefault(getNumberOfDefaultValues(), value, {}); }
    KTCode deleteNthDefaultValue(std::int16_t position);
    KTResult<KTString> getNthValueDescription(std::int16_t position) const;
    KTCode setNthValueDescription(std::int16_t position, std::u16string_view);
    VXParameterPicklistSortMethod getPicklistSortMethod() const { return getObject().getSortMethod(); }
    KTCode setPicklistSortMethod(VXParameterPicklistSortMethod);
    bool getEnableShowDescriptionOnly() const { return false; }
    void setEnableShowDescriptionOnly(bool) { }
    bool getEnableSortBasedOnDesc() const { return false; }
    void setEnableSortBasedOnDesc(bool) { }

    // --- Current values
    KTResult<std::size_t> getNumberOfCurrentValues() const { return TRY(getRuntimeValue())->getNValues(); }
    KTResult<std::size_t> getNumberOfCurrentRanges() const { return TRY(getRuntimeValue())->getNRanges(); }
    KTResult<bool> getIsCurrentValueSet() const;
    KTResult<bool> getNeedsCurrentValue() const;
    KTResult<Variant> getCurrentValue() const { return toVariant(TRY(getRuntimeValue())->getValue(0)); }
    KTResult<Variant> getNthCurrentValue(std::int16_t position) const;
    KTCode getNthCurrentRange(std::int16_t position, Variant& start, Variant& end, VXRangeInfo&) const;
    KTCode setCurrentValue(const Variant& value, const Variant& type);
    KTCode addCurrentValue(const Variant&);
    KTCode addCurrentRange(const Variant& start, const Variant& end, VXRangeInfo);
    KTCode clearCurrentValueAndRange();

private:
    KTCode parameterChanged(RDChange::Code = RDChange::parameterChanged) const;
    KTCode checkReportParameter() const;
    KTCode setLimit(Side, const Variant&);
    Variant toVariant(std::span<const std::byte>) const;
    KTResult<RDValueBytes> convertValue(RDValueType, const Variant&) const;
    KTResult<RDValueBytes> acceptValue(const Variant& value, const Variant& type);
    KTCode storeDefault(std::size_t index, const Variant& value, const Variant& type);
    KTResult<DSPromptingVarValue*> getRuntimeValue() const;
    bool isLinked() const;
};

using Proxy = RDPromptingVarFieldDefinitionProxy;

KTCode Proxy::parameterChanged(RDChange::Code code) const
{
    reportChanged(getReportDocument(), code);
    return success;
}

KTCode Proxy::checkReportParameter() const
{
    return getObject().isAskedByDatabase() ? KTRStoreError(codes::notReportParameter) : success;
}

// --- How it is asked for

KTCode Proxy::setRow(const Flag& flag, const VCOMValue& value)
{
    if (flag.isForReportParameters)
        TRY(checkReportParameter());
    const bool isOn = std::get<std::int64_t>(value) != 0;
    if (isOn == getRow(flag))
        return success;
    (getObject().*flag.set)(isOn);
    return parameterChanged();
}

KTCode Proxy::setPrompt(std::u16string_view text)
{
    TRY(checkReportParameter());
    getObject().setPromptText(text);
    return parameterChanged();
}

KTCode Proxy::setEditMask(std::u16string_view mask)
{
    if (getEditMask().view() == mask)
        return success;
    getObject().setEditMask(mask);
    return parameterChanged();
}

VXDiscreteOrRangeKind Proxy::getDiscreteOrRangeKind() const
{
    if (!getObject().allowsDiscreteValues())
        return vxRangeValue;
    return getObject().allowsRangeValues() ? vxDiscreteAndRangeValue : vxDiscreteValue;
}

KTCode Proxy::setDiscreteOrRangeKind(VXDiscreteOrRangeKind kind)
{
    if (kind < vxDiscreteValue || kind > vxDiscreteAndRangeValue)
        return refusals::invalidArgument;
    if (kind == getDiscreteOrRangeKind())
        return success;
    TRY(clearCurrentValueAndRange());
    getObject().setAllowDiscreteValues(kind != vxRangeValue);
    getObject().setAllowRangeValues(kind != vxDiscreteValue);
    return parameterChanged();
}

KTCode Proxy::setGroupNumber(std::int16_t number)
{
    if (number < 0)
        return refusals::invalidArgument;
    getObject().setBooleanGroupNumber(static_cast<std::uint16_t>(number));
    return success;
}

KTCode Proxy::setLimit(Side side, const Variant& given)
{
    Parameter& parameter = getObject();
    const Variant limit = given.dereferenced();
    TRY(ParameterLimits(parameter).checkNewLimit(side, limit));
    if ((side == Side::lower ? parameter.setMinimumValue(limit) : parameter.setMaximumValue(limit)).failed())
        return refusals::typeMismatch;
    if (!parameter.isAskedByDatabase())
        parameter.setRangeLimitEnabled(true);

    if (const RDValueType type = parameter.getValueType(); type != RDValueType::date && type != RDValueType::time) {
        const ParameterLimits limits(parameter);
        for (std::size_t index = parameter.getNDefaultValues(); index-- > 0;) {
            if (!limits.contains(TRY(parameter.getNthDefaultValue(index)).value))
                TRY(parameter.setNthDefaultValue(index, {}));
        }
    }
    return parameterChanged();
}

// --- Values of both sorts

Variant Proxy::toVariant(std::span<const std::byte> value) const
{
    return value.empty() ? Variant() : fieldValueToVariant(getObject().getValueType(), value.data());
}

KTResult<RDValueBytes> Proxy::convertValue(RDValueType type, const Variant& value) const
{
    KTResult<RDValueBytes> bytes = toParameterValue(type, value);
    if (bytes.code() == refusals::typeMismatch)
        return refuse(refusals::typeMismatch, codes::parameterOfOtherType, getObject().getFormulaForm());
    return bytes;
}

// Converts and checks a value. Only then does the parameter take the new type, if one is given.
KTResult<RDValueBytes> Proxy::acceptValue(const Variant& value, const Variant& givenType)
{
    if (!isIntegerVariant(givenType, KTMissing::allowed))
        return refusals::typeMismatch;
    const RDValueType oldType = getObject().getValueType();
    const RDValueType type = givenType.isMissing()
        ? oldType
        : fromAutomationValueType(static_cast<VXFieldValueType>(variantToLong(givenType)));
    if (getParameterValueSize(type) == 0)
        return refusals::typeMismatch;

    RDValueBytes bytes = TRY(convertValue(type, value));
    if (type == oldType)
        TRY(ParameterLimits(getObject()).checkValue(bytes));
    else
        TRY(getObject().setValueType(type));
    return bytes;
}

// --- Default values

KTResult<Variant> Proxy::getNthDefaultValue(std::int16_t position) const
{
    const std::size_t index = TRY(indexOfPosition(position, getNumberOfDefaultValues()));
    return toVariant(TRY(getObject().getNthDefaultValue(index)).value);
}

KTCode Proxy::storeDefault(std::size_t index, const Variant& value, const Variant& type)
{
    RDValueBytes bytes = TRY(acceptValue(value, type));
    if (index < getNumberOfDefaultValues())
        TRY(getObject().setNthDefaultValue(index, bytes));
    else
        TRY(getObject().addDefaultValue({std::move(bytes)}, /*onlyIfNew*/ false));
    return parameterChanged();
}

KTCode Proxy::setNthDefaultValue(std::int16_t position, const Variant& value)
{
    return storeDefault(TRY(indexOfPosition(position, getNumberOfDefaultValues() + 1)), value, {});
}

KTCode Proxy::deleteNthDefaultValue(std::int16_t position)
{
    return storeDefault(TRY(indexOfPosition(position, getNumberOfDefaultValues())), {}, {});
}

KTResult<KTString> Proxy::getNthValueDescription(std::int16_t position) const
{
    KTString description;
    getObject().getNthValueDescription(TRY(indexOfPosition(position, getNumberOfDefaultValues())), description);
    return description;
}

KTCode Proxy::setNthValueDescription(std::int16_t position, std::u16string_view description)
{
    const std::size_t index = TRY(indexOfPosition(position, getNumberOfDefaultValues()));
    TRY(getObject().setNthValueDescription(index, description));
    return parameterChanged(RDChange::parameterValues);
}

KTCode Proxy::setPicklistSortMethod(VXParameterPicklistSortMethod method)
{
    if (method < vxNoSort || method > vxNumericDescending)
        return refusals::invalidArgument;
    if (method == getPicklistSortMethod())
        return success;
    getObject().setSortMethod(method, getObject().isSortBasedOnDescription());
    return parameterChanged(RDChange::parameterValues);
}

// --- Current values

// They belong to the next run of the main report. That run brings all its parameters up to date, so this needn't.
KTResult<DSPromptingVarValue*> Proxy::getRuntimeValue() const
{
    RDReportDocument& document = getReportDocument();
    DataSourceManager& manager = DataSourceManager::of(document.getMainReport());
    DSDataSourceRef* reference = manager.getReferences().findRef(document.getMainReport());
    if (!reference || !reference->getParameters().findDataSourceParameters(&document))
        reference = TRY(manager.obtainReference(/*mayPrompt*/ false));
    DSDataSourceParameters* parameters = reference->getParameters().findDataSourceParameters(&document);
    if (!parameters)
        return refusals::objectGone;
    DSPromptingVarValue& value = parameters->getOrAddPromptingVarValue(getObject());
    if (!getObject().allowsMultipleValues())
        value.keepLastValue();
    return &value;
}

bool Proxy::isLinked() const
{
    const RDSubreportPromptingVarLinkObject* links = getDefinition().isSubreport()
        ? getDefinition().getMainReport().getSubreportPromptingVarLinks(getReportDocument())
        : nullptr;
    return links && links->findItem(getObject().getParameterId());
}

KTResult<bool> Proxy::getIsCurrentValueSet() const
{
    const DSPromptingVarValue& value = *TRY(getRuntimeValue());
    return !(value.isRangeMode() ? value.getRange(0).start : value.getValue(0)).empty();
}

// The query engine gives the parameters of a stored query to its table, but hosts know them as those of a connection.
VXParameterFieldType Proxy::getParameterType() const
{
    const RDPromptingVarFieldDefinition& field = getObject();
    auto isOfStoredQuery = [](const QEParameter* parameter) {
        return DBConnectionInfo(&parameter->getTable().getConnection()).usesDriver(db::queryDriver);
    };
    const DBDatabaseDefinition& database = DBDatabaseDefinition::of(getDefinition());
    if (field.isAskedByDatabase()
        && std::ranges::any_of(database.findTableParameters(field.getCreationName()), isOfStoredQuery))
        return RDPromptingVarFieldDefinition::connectionParameter;
    return field.parameterType;
}

KTResult<bool> Proxy::getNeedsCurrentValue() const
{
    return getObject().isUsed() && !isLinked() && !TRY(getIsCurrentValueSet());
}

KTResult<Variant> Proxy::getNthCurrentValue(std::int16_t position) const
{
    const DSPromptingVarValue& value = *TRY(getRuntimeValue());
    return toVariant(value.getValue(TRY(indexOfPosition(position, value.getNValues()))));
}

KTCode Proxy::getNthCurrentRange(std::int16_t position, Variant& start, Variant& end, VXRangeInfo& bounds) const
{
    start = end = {};
    const DSPromptingVarValue& value = *TRY(getRuntimeValue());
    const DSPromptingVarValue::Range range = value.getRange(TRY(indexOfPosition(position, value.getNRanges())));
    start = toVariant(range.start);
    end = toVariant(range.end);
    bounds = static_cast<VXRangeInfo>(range.bounds);
    return success;
}

KTCode Proxy::setCurrentValue(const Variant& given, const Variant& type)
{
    RDValueBytes bytes = TRY(acceptValue(given, type));
    TRY(getRuntimeValue())->setValue(bytes);
    return parameterChanged();
}

KTCode Proxy::addCurrentValue(const Variant& given)
{
    if (getDiscreteOrRangeKind() == vxRangeValue)
        return KTRStoreError(codes::parameterNotRange);
    RDValueBytes bytes = TRY(acceptValue(given, {}));
    DSPromptingVarValue& value = *TRY(getRuntimeValue());
    if (!value.isAnsweredByDefault() && value.contains({bytes, bytes}))
        return KTRStoreError(codes::parameterValueExists);
    if (bytes.empty() && getObject().isAskedByDatabase())
        value.setValue(bytes);
    else
        value.addValue(bytes);
    return parameterChanged();
}

KTCode Proxy::addCurrentRange(const Variant& givenStart, const Variant& givenEnd, VXRangeInfo bounds)
{
    if (getDiscreteOrRangeKind() == vxDiscreteValue)
        return KTRStoreError(codes::parameterNotDiscrete);
    if (givenStart.getType() != givenEnd.getType())
        return refusals::typeMismatch;
    constexpr int allBits =
        vxRangeIncludeUpperBound | vxRangeIncludeLowerBound | vxRangeNoUpperBound | vxRangeNoLowerBound;
    const bool hasNoUpper = bounds & vxRangeNoUpperBound;
    const bool hasNoLower = bounds & vxRangeNoLowerBound;
    if ((bounds & ~allBits) || (hasNoUpper && (hasNoLower || (bounds & vxRangeIncludeUpperBound)))
        || (hasNoLower && (bounds & vxRangeIncludeLowerBound)))
        return refusals::invalidArgument;

    // The open side of a range repeats the value of the other side.
    const RDValueType type = getObject().getValueType();
    RDValueBytes start = TRY(convertValue(type, hasNoLower ? givenEnd : givenStart));
    RDValueBytes end = TRY(convertValue(type, hasNoUpper ? givenStart : givenEnd));
    TRY(ParameterLimits(getObject()).checkRange(start, end));
    DSPromptingVarValue& value = *TRY(getRuntimeValue());
    const DSPromptingVarValue::Range range {start, end, static_cast<std::uint8_t>(bounds)};
    if (!value.isAnsweredByDefault() && value.contains(range))
        return KTRStoreError(codes::parameterValueExists);
    TRY(value.addRange(start, end, range.bounds));
    return parameterChanged();
}

KTCode Proxy::clearCurrentValueAndRange()
{
    TRY(getRuntimeValue())->clearValues();
    return success;
}

} // namespace

void registerParameterProxy() { registerFieldProxy<Proxy, IParameterFieldDefinitionFront>(); }

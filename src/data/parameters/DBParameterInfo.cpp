/*
 * Settles the types and values of parameters of commands and stored procedures before a table is
 * verified. describeCommandParameters fills in what a command's text leaves open, and
 * buildParameterValues converts given values to the type it finds on the parameter. For that it
 * asks chooseValue, which goes through the possible sources in a fixed order and may come back
 * with nothing. Descriptions and given values both pass through toParameterType, so a parameter is
 * prompted for and filled with the same type.
 */
#include "data/parameters/DBParameterInfo.h"

#include "data/DBDatabaseDefinition.h"
#include "ktlib/base/KTError.h"
#include "messages/database.h"
#include "platform/com/SafeArray.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/parameters/DSPromptingVarValue.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"

// Integer types are widened to number, and a type for which getParameterValueSize gives 0 is
// treated as string. Other types stay as they are.
static RDValueType toParameterType(QEType engineType)
{
    const RDValueType type = engineTypeToValueType(engineType);
    if (isIntegerType(type))
        return RDValueType::number;
    return getParameterValueSize(type) == 0 ? RDValueType::string : type;
}

RDDatabaseParameter describeParameter(const QEParameter& parameter)
{
    const RDValueType type = toParameterType(parameter.getType());
    // A default that can't be converted doesn't make the description fail: the error is dropped
    // and the default stays empty, as if there were none.
    KTResult<RDValueBytes> defaultValue = variantToValue(parameter.getValue(), type);
    if (defaultValue.failed())
        KTRIgnoreError();
    const QEPrompting& prompting = parameter.getPrompting();
    return {
        .name = parameter.getName(),
        .promptText = prompting.text,
        .valueType = type,
        .valueSize = getParameterValueSize(type),
        .defaultValue = defaultValue.failed() ? RDValueBytes() : defaultValue.take(),
        .allowsNull = prompting.allowsNull,
        .allowsMultipleValues = prompting.allowsMultiple,
        .allowsDiscreteValues = prompting.allowsDiscrete,
        .allowsRangeValues = prompting.allowsRange,
        .allowsEditing = prompting.allowsCustomValues,
        .isInGroup = prompting.isInGroup,
        .groupNumber = prompting.groupNumber,
        .isExclusiveGroup = prompting.isExclusiveInGroup,
    };
}

// An entry without values counts as not given, so the search for a value goes on to the report's
// own sources. With several entries of one name the first decides, even if it is the empty one.
static const DBParameterInfo* findGiven(std::span<const DBParameterInfo> given, const KTString& name)
{
    auto found = std::ranges::find_if(given, [&](const DBParameterInfo& each) { return each.name.equalsNoCase(name); });
    return found == given.end() || found->values.empty() ? nullptr : &*found;
}

void describeCommandParameters(
    const DBDatabaseDefinition& definition, QETable& command, std::span<const DBParameterInfo> given)
{
    for (QEParameter* parameter : command.getParameters()) {
        QEPrompting& prompting = parameter->getPrompting();
        // The report's parameter wins over a given value, since it also knows the prompt text and
        // what the user may enter.
        if (auto* field = definition.getOwner().getFieldManager().findPromptingVarFieldByName(parameter->getName())) {
            parameter->setType(valueTypeToEngineType(field->getValueType()));
            prompting.text = field->getPromptText();
            prompting.allowsNull = field->allowsNullValue();
            prompting.allowsMultiple = field->allowsMultipleValues();
            prompting.allowsDiscrete = field->allowsDiscreteValues();
            prompting.allowsRange = field->allowsRangeValues();
        } else if (const DBParameterInfo* info = findGiven(given, parameter->getName())) {
            // The first value decides the type for all of them. An integer variant thus makes the
            // parameter a number, and two given values make it a multiple-value parameter.
            const QEType type = QETypeOf(info->values.front().start.getType());
            parameter->setType(valueTypeToEngineType(toParameterType(type)));
            prompting.allowsMultiple = info->values.size() > 1;
        }
    }
}

// A value in the document's data sources comes before the one stored in the definition, which is
// used when there are no data sources or their value is unset. The result can be null even if the
// field exists, so callers must test it.
const DSPromptingVarValue* findCurrentParameterValue(const DBDatabaseDefinition& definition, const KTString& name)
{
    const auto* field = definition.getOwner().getFieldManager().findPromptingVarFieldByName(name);
    if (!field)
        return nullptr;
    RDDataSources* dataSources = definition.getOwner().getReportDocument().getDataSources();
    const DSPromptingVarValue* value = dataSources ? dataSources->findCurrentValue(field->getParameterId()) : nullptr;
    return value && value->hasValue() ? value : definition.findParameterValueById(field->getParameterId());
}

// The values take the same way as those of a run, so that the database sees the same types.
static KTResult<plat::Variant> toVariant(const DBParameterInfo& info, RDValueType type)
{
    // Empty bytes are the null value and are passed on as a null pointer.
    auto pointerTo = [](const RDValueBytes& bytes) { return bytes.empty() ? nullptr : bytes.data(); };
    std::vector<plat::Variant> values;
    for (const DBParameterInfo::Value& value : info.values) {
        const RDValueBytes start = TRY(variantToValue(value.start, type));
        const RDValueBytes end = TRY(variantToValue(value.end, type));
        values.push_back(value.rangeBounds
                ? rangeValueToEngineObject(pointerTo(start), pointerTo(end), *value.rangeBounds, type)
                : valueToVariant(pointerTo(start), type));
    }
    // A single value is passed plainly and several as an array: 3 alone stays a number, while 3
    // and 5 become an array of two. The list can't be empty here, because findGiven skips such
    // entries.
    return values.size() == 1 ? values.front() : plat::Variant(plat::SafeArray(std::move(values)));
}

// The order is: given value, current value of the report, value already on the parameter, first
// default of the report's field, and null if the parameter allows it. The first source that has
// something ends the search.
static KTResult<std::optional<plat::Variant>> chooseValue(
    const DBDatabaseDefinition& definition, const QEParameter& parameter, std::span<const DBParameterInfo> given)
{
    const KTString& name = parameter.getName();
    if (const DBParameterInfo* info = findGiven(given, name))
        return TRY(toVariant(*info, toParameterType(parameter.getType())));
    if (const DSPromptingVarValue* current = findCurrentParameterValue(definition, name))
        return parameterValueToVariant(*current);
    if (!parameter.getValue().isMissing())
        return parameter.getValue();
    const auto* field = definition.getOwner().getFieldManager().findPromptingVarFieldByName(name);
    if (field && field->getNDefaultValues() > 0)
        return valueToVariant(TRY(field->getNthDefaultValue(0)).value.data(), field->getValueType());
    // An empty variant is a real answer, namely null. It differs from nullopt below, which tells
    // buildParameterValues that no source had a value.
    if (parameter.getPrompting().allowsNull)
        return plat::Variant();
    return std::nullopt;
}

KTResult<QERef<QEParameterValues>> buildParameterValues(
    const DBDatabaseDefinition& definition, const QETable& table, const DBParameterSource& source)
{
    // Names are checked before any value is converted, so that a misspelt one is reported instead
    // of being silently ignored by the loop below, which goes by the table's parameters.
    for (const DBParameterInfo& info : source.given) {
        if (!table.findParameter(info.name))
            return KTRStoreError(codes::parameterNotFound, {}, info.name);
    }
    auto values = plat::makeObject<QEParameterValues>();
    for (QEParameter* parameter : table.getParameters()) {
        if (!parameter->isInput())
            continue;
        // This has to come before chooseValue, which converts a given value to the type that the
        // parameter has at that moment.
        definition.adoptType(*parameter);
        if (std::optional<plat::Variant> value = TRY(chooseValue(definition, *parameter, source.given)))
            values->set(parameter, std::move(*value));
        else if (source.needsValues)
            return KTRStoreError(codes::tableParameterWithoutValue, {}, parameter->getName());
    }
    return values;
}

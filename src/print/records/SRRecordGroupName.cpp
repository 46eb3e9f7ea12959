#include "print/records/SRRecord.h"

#include "reportdef/fieldmgr/totals/RDGroupOptions.h"
#include "values/PFPeriodValue.h"
#include "values/PFValueText.h"
#include "values/RDDefaultFieldFormats.h"

// Dates and times are named by their period, without the parts that are finer than it.
static KTString makeValueName(RDValueType type, const void* value, std::uint32_t condition, PFPeriodEnd end,
    const RDFieldFormatInstance* given = nullptr)
{
    if (!value)
        return {};
    if (isTextType(type))
        return textOfValue(value);
    if (type != RDValueType::date && type != RDValueType::time && type != RDValueType::dateTime)
        return formatValueText(type, value, given).value_or(KTString());

    RDFieldFormatInstance format =
        given ? *given : *RDDefaultFieldFormats::getInstance().getFieldFormatForValueType(type);
    PFPeriodValue period = makeDateTimeGroupValue(
        value, type, static_cast<std::uint16_t>(condition), format, end, PFPeriodFormat::hideParts);
    return formatValueText(type, period.size > 0 ? period.parts.data() : value, &format).value_or(KTString());
}

KTString makeGroupValueName(
    RDValueType type, const void* value, const RDGroupOptions* options, const RDFieldFormatInstance* format)
{
    return makeValueName(type, value, options ? options->getCondition() : getFinestCondition(type),
        options && options->useEndOfPeriod ? PFPeriodEnd::last : PFPeriodEnd::first, format);
}

static KTResult<KTString> makeOwnName(SRRecord& record, const RDGroupOptions& options)
{
    RDFieldDefinition* formula = options.groupNameMode != 0 ? options.getGroupNameFormula() : nullptr;
    RDFieldDefinition* field = formula ? formula : options.getConditionField();
    if (!field)
        return KTString();
    RDValueType type = field->getValueType();
    return makeValueName(type, TRY(record.getValue(*field)),
        formula ? getFinestCondition(type) : options.getCondition(),
        options.useEndOfPeriod ? PFPeriodEnd::last : PFPeriodEnd::first);
}

KTString getNameOfGroupCode(const RDGroupOptions& options, std::int32_t code)
{
    if (code == RDGroupOptions::othersOfGroupSort)
        return options.getGroupSortOthersName();
    if (code == RDGroupOptions::othersOfSpecifiedOrder)
        return options.getSpecifiedOrderOthersName();
    const RDValueRangeList* list = options.getValueRanges();
    std::int64_t index = list && code < 0 ? std::ssize(list->ranges) + code + 1 : -1;
    return index >= 0 ? list->ranges[static_cast<std::size_t>(index)].name : KTString();
}

KTCode SRRecord::getGroupNameText(const RDGroupOptions& options, KTString& name)
{
    std::int32_t code = RDGroupOptions::groupOfOwnValue;
    auto level = static_cast<std::uint16_t>(options.getGroupNumber() + 1);
    if (options.getGroupKind() == RDGroupKind::report && isMarkedAsOthers(level)) {
        code = RDGroupOptions::othersOfGroupSort;
    } else if (RDFieldDefinition* formula = options.getSpecifiedOrderFormula()) {
        const void* value = TRY(getValue(*formula));
        if (value && isNumericType(formula->getValueType()))
            code = toGroupCode(valueToDouble(formula->getValueType(), value));
    }

    name =
        code == RDGroupOptions::groupOfOwnValue ? TRY(makeOwnName(*this, options)) : getNameOfGroupCode(options, code);
    return success;
}

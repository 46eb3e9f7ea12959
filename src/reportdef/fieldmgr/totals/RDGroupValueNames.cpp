#include "reportdef/fieldmgr/totals/RDGroupValueNames.h"

#include "reportdef/fieldmgr/totals/RDGroupOptions.h"
#include "reportdef/fieldmgr/values/DSDataValue.h"
#include "values/PFValueText.h"
#include "values/RDDefaultFieldFormats.h"

KTString makePeriodName(
    RDValueType type, const void* value, std::uint32_t condition, PFPeriodEnd end, const RDFieldFormatInstance* given)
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
    return makePeriodName(type, value, options ? options->getCondition() : getFinestCondition(type),
        options && options->useEndOfPeriod ? PFPeriodEnd::last : PFPeriodEnd::first, format);
}

KTString getNameOfGroupCode(const RDGroupOptions& options, std::int32_t code)
{
    if (code == RDGroupOptions::othersOfGroupSort)
        return options.getGroupSortOthersName();
    if (code == RDGroupOptions::othersOfSpecifiedOrder)
        return options.getSpecifiedOrderOthersName();
    const RDValueRangeList* list = options.getValueRanges();
    const std::int64_t index = list && code < 0 ? std::ssize(list->ranges) + code + 1 : -1;
    return index >= 0 ? list->ranges[static_cast<std::size_t>(index)].name : KTString();
}

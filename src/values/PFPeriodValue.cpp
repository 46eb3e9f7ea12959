#include "values/PFPeriodValue.h"

static KTDate datePeriodValue(KTDate date, DatePeriodKind kind, PFPeriodEnd end, RDDateFieldFormatInstance* format)
{
    if (date == noDate)
        return noDate;
    if (format && kind >= DatePeriodKind::month && kind <= DatePeriodKind::year) {
        format->dayType = vxNoDay;
        format->dayOfWeekType = vxNoLeadingDay;
        if (kind == DatePeriodKind::year)
            format->monthType = vxNoMonth;
    }
    KTDate first = noDate, last = noDate;
    GetDatePeriod(date, kind, first, last);
    return end == PFPeriodEnd::last ? last : first;
}

static KTTime timePeriodValue(KTTime time, TimePeriodKind kind, PFPeriodEnd end, RDTimeFieldFormatInstance* format)
{
    if (time == noTime)
        return noTime;
    if (format && kind >= TimePeriodKind::minute && kind <= TimePeriodKind::halfDay)
        format->secondType = vxNumericNoSecond;
    KTTime first = noTime, last = noTime;
    GetTimePeriod(time, kind, first, last);
    return end == PFPeriodEnd::last ? last : first;
}

PFPeriodValue makeDateTimeGroupValue(const void* value, RDValueType type, std::uint16_t condition,
    RDFieldFormatInstance& format, PFPeriodEnd end, PFPeriodFormat change)
{
    const bool hidesParts = change == PFPeriodFormat::hideParts;
    RDDateFieldFormatInstance* date = hidesParts ? &format.date : nullptr;
    RDTimeFieldFormatInstance* time = hidesParts ? &format.time : nullptr;
    PFPeriodValue result;
    if (type == RDValueType::date || type == RDValueType::time) {
        result.size = sizeof(std::int32_t);
        std::memcpy(&result.parts, value, result.size);
        std::int32_t& part = result.parts[0];
        part = type == RDValueType::date ? datePeriodValue(part, static_cast<DatePeriodKind>(condition), end, date)
                                         : timePeriodValue(part, static_cast<TimePeriodKind>(condition), end, time);
    } else if (type == RDValueType::dateTime && condition <= static_cast<int>(DateTimePeriodKind::halfDay)) {
        result.size = sizeof result.parts;
        std::memcpy(&result.parts, value, result.size);
        auto kind = static_cast<DateTimePeriodKind>(condition);
        if (isTimePeriod(kind)) {
            result.parts[1] = timePeriodValue(result.parts[1], ConvertToTimePeriodKind(kind), end, time);
        } else {
            result.parts = {datePeriodValue(result.parts[0], ConvertToDatePeriodKind(kind), end, date), noTime};
            format.dateTime.dateTimeOrder = RDDateTimeOrder::dateOnly;
        }
    }
    return result;
}

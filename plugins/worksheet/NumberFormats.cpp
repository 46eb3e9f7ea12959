#include "plugins/worksheet/NumberFormats.h"

namespace worksheet {

namespace {

using Code = std::u16string;

Code literal(std::u16string_view text)
{
    Code code;
    for (const char16_t unit : text) {
        // A quotation mark can't stand between quotation marks.
        if (unit == u'"')
            code += u"\"\\\"\"";
        else
            code += unit;
    }
    return code.empty() ? code : u'"' + code + u'"';
}

// Returns an empty code for a part that isn't shown.
Code choose(std::int32_t type, std::initializer_list<const char16_t*> codes)
{
    return type >= 0 && std::cmp_less(type, codes.size()) ? codes.begin()[type] : u"";
}

Code join(const Code& first, std::u16string_view separator, const Code& second)
{
    return first + (first.empty() || second.empty() ? u"" : literal(separator)) + second;
}

Code getDigits(const pages::NumberFormat& format)
{
    constexpr std::size_t mostDecimals = 15;
    const std::size_t decimals = std::min<std::size_t>(format.decimalPlaces, mostDecimals);
    Code code = format.usesThousandsSeparators ? u"#,##" : u"";
    code += format.usesLeadingZero || decimals == 0 ? u'0' : u'#';
    return decimals == 0 ? code : code + u'.' + Code(decimals, u'0');
}

// Puts the currency symbol and the two parts of a sign around the digits.
Code decorate(const pages::NumberFormat& format, const Code& signBefore, const Code& signBehind)
{
    const Code digits = getDigits(format);
    const Code symbol = format.currencySymbolType == vxCSTNoSymbol ? u"" : literal(format.currencySymbol);
    const Code fill = format.currencySymbolType == vxCSTFixedSymbol && !symbol.empty() ? u"* " : u"";
    switch (format.currencyPosition) { // as on the page, where "outside" is said of the sign
    case vxLeadingCurrencyOutsideNegative:
        return signBefore + symbol + fill + digits + signBehind;
    case vxTrailingCurrencyInsideNegative:
        return signBefore + digits + signBehind + symbol;
    case vxTrailingCurrencyOutsideNegative:
        return signBefore + digits + symbol + signBehind;
    case vxLeadingCurrencyInsideNegative:
        break;
    }
    return symbol + fill + signBefore + digits + signBehind;
}

} // namespace

// The sections of a code are for positive numbers, negative ones and zero. "_" leaves the room of the next character.
Code toFormatCode(const pages::NumberFormat& format)
{
    const Code signBefore = choose(format.negativeType, {u"", u"\\-", u"", u"\\("});
    const Code signBehind = choose(format.negativeType, {u"", u"", u"\\-", u"\\)"});
    const Code room = choose(format.negativeType, {u"", u"", u"_-", u"_)"});
    const Code code = decorate(format, u"", room) + u';' + decorate(format, signBefore, signBehind);
    if (format.suppressesZero)
        return code + u';';
    const bool hasZeroText = !format.zeroValueText.isEmpty() && format.zeroValueText != u"<Default Format>";
    return hasZeroText ? code + u';' + literal(format.zeroValueText) : code;
}

Code toFormatCode(const pages::DateFormat& format)
{
    const Code year = choose(format.yearType, {u"yy", u"yyyy"});
    const Code month = choose(format.monthType, {u"m", u"mm", u"mmm", u"mmmm"});
    const Code day = choose(format.dayType, {u"d", u"dd"});
    const auto [first, second, third] = format.order == vxYearMonthDay ? std::array {year, month, day}
        : format.order == vxDayMonthYear                               ? std::array {day, month, year}
                                                                       : std::array {month, day, year};
    // A worksheet program counts the years as the calendar whose number stands in the code.
    const bool hasOwnYears = format.calendarType >= vxTaiwaneseCalendar && format.calendarType <= vxHebrewCalendar;
    const Code calendar =
        hasOwnYears ? u"[$-10" + Code(1, static_cast<char16_t>(u'0' + format.calendarType)) + u"0000]" : u"";
    const Code date = calendar + literal(format.prefix)
        + join(first, format.firstSeparator, join(second, format.secondSeparator, third)) + literal(format.suffix);
    const Code weekday = choose(format.dayOfWeekType, {u"ddd", u"dddd"});
    return format.dayOfWeekPosition == vxLeadingDayOfWeek ? join(weekday, format.dayOfWeekSeparator, date)
                                                          : join(date, format.dayOfWeekSeparator, weekday);
}

Code toFormatCode(const pages::TimeFormat& format)
{
    const Code rest = join(choose(format.minuteType, {u"mm", u"m"}), format.minuteSecondSeparator,
        choose(format.secondType, {u"ss", u"s"}));
    const Code clock = join(choose(format.hourType, {u"hh", u"h"}), format.hourMinuteSeparator, rest);
    if (format.base != vx12Hour)
        return clock;
    return format.amPmType == vxAmPmBefore ? u"AM/PM " + clock : clock + u" AM/PM";
}

Code toDateTimeFormatCode(const pages::FieldFormat& format)
{
    using enum pages::DateTimeOrder;
    const Code date = format.dateTimeOrder == timeOnly ? u"" : toFormatCode(format.date);
    const Code time = format.dateTimeOrder == dateOnly ? u"" : toFormatCode(format.time);
    return format.dateTimeOrder == timeThenDate ? join(time, format.dateTimeSeparator, date)
                                                : join(date, format.dateTimeSeparator, time);
}

} // namespace worksheet

#include "plugins/worksheet/NumberFormats.h"

#include <charconv>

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

// Without anything between them, "ddd" and "d" would be "dddd", which is another weekday and no day.
Code join(const Code& first, std::u16string_view separator, const Code& second)
{
    if (first.empty() || second.empty())
        return first + second;
    const bool wouldMerge = separator.empty() && first.back() == second.front() && first.back() != u'"';
    return first + literal(wouldMerge ? u" " : separator) + second;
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
Code toFormatCode(const pages::NumberFormat& format, Sign sign)
{
    const Code signBefore = choose(format.negativeType, {u"", u"\\-", u"", u"\\("});
    const Code signBehind = choose(format.negativeType, {u"", u"", u"\\-", u"\\)"});
    const Code room = choose(format.negativeType, {u"", u"", u"_-", u"_)"});
    const Code unsignedCode = decorate(format, u"", room);
    const Code code =
        unsignedCode + u';' + (sign == Sign::shown ? decorate(format, signBefore, signBehind) : unsignedCode);
    if (format.suppressesZero)
        return code + u';';
    const bool hasZeroText = !format.zeroValueText.isEmpty() && format.zeroValueText != u"<Default Format>";
    return hasZeroText ? code + u';' + literal(format.zeroValueText) : code;
}

// A worksheet program counts the years as the calendar whose number stands in the code, and writes names in the
// language whose number follows. Without it they are in the language of the program.
static Code getConventions(const pages::DateFormat& format, std::uint32_t locale, bool hasWords = false)
{
    const bool hasOwnYears = format.calendarType >= vxTaiwaneseCalendar && format.calendarType <= vxHebrewCalendar;
    const bool hasNames = hasWords || format.monthType == vxShortMonth || format.monthType == vxLongMonth
        || format.dayOfWeekType != vxNoLeadingDay;
    if (!hasOwnYears && !hasNames)
        return {};
    constexpr std::uint32_t calendarStep = 0x10000, usualDigits = 0x1000000;
    std::uint32_t conventions = hasNames ? locale : 0;
    if (hasOwnYears)
        conventions += usualDigits + static_cast<std::uint32_t>(format.calendarType) * calendarStep;
    std::array<char, 16> digits;
    const auto end = std::to_chars(digits.begin(), digits.end(), conventions, 16).ptr;
    Code code = u"[$-";
    std::transform(digits.begin(), end, std::back_inserter(code), [](char digit) { return std::toupper(digit); });
    return code + u']';
}

static Code toDateCode(const pages::DateFormat& format)
{
    const Code year = choose(format.yearType, {u"yy", u"yyyy"});
    const Code month = choose(format.monthType, {u"m", u"mm", u"mmm", u"mmmm"});
    const Code day = choose(format.dayType, {u"d", u"dd"});
    const auto [first, second, third] = format.order == vxYearMonthDay ? std::array {year, month, day}
        : format.order == vxDayMonthYear                               ? std::array {day, month, year}
                                                                       : std::array {month, day, year};
    const Code date = literal(format.prefix)
        + join(first, format.firstSeparator, join(second, format.secondSeparator, third)) + literal(format.suffix);
    static constexpr std::u16string_view brackets[][2] = {
        {u"", u""}, {u"(", u")"}, {u"\uFF08", u"\uFF09"}, {u"[", u"]"}, {u"\uFF3B", u"\uFF3D"}};
    const auto [opening, closing] =
        brackets[format.dayOfWeekEnclosure < std::size(brackets) ? format.dayOfWeekEnclosure : 0];
    Code weekday = choose(format.dayOfWeekType, {u"ddd", u"dddd"});
    if (!weekday.empty())
        weekday = literal(opening) + weekday + literal(closing);
    return format.dayOfWeekPosition == vxLeadingDayOfWeek ? join(weekday, format.dayOfWeekSeparator, date)
                                                          : join(date, format.dayOfWeekSeparator, weekday);
}

Code toFormatCode(const pages::DateFormat& format, std::uint32_t locale)
{
    return getConventions(format, locale) + toDateCode(format);
}

static bool hasOwnWords(const pages::TimeFormat& format)
{
    return format.base == vx12Hour && !format.amText.equalsNoCase(u"AM");
}

static Code toTimeCode(const pages::TimeFormat& format)
{
    const Code rest = join(choose(format.minuteType, {u"mm", u"m"}), format.minuteSecondSeparator,
        choose(format.secondType, {u"ss", u"s"}));
    const Code clock = join(choose(format.hourType, {u"hh", u"h"}), format.hourMinuteSeparator, rest);
    if (format.base != vx12Hour)
        return clock;
    return format.amPmType == vxAmPmBefore ? u"AM/PM " + clock : clock + u" AM/PM";
}

Code toFormatCode(const pages::TimeFormat& format, std::uint32_t locale)
{
    return (hasOwnWords(format) ? getConventions({}, locale, true) : Code()) + toTimeCode(format);
}

bool showsMinutesAlone(const pages::TimeFormat& format)
{
    auto isShown = [](std::int32_t type) { return type >= 0 && type < 2; };
    return isShown(format.minuteType) && !isShown(format.hourType) && !isShown(format.secondType);
}

bool namesPersianMonth(const pages::DateFormat& format, std::uint32_t locale)
{
    constexpr std::uint32_t languageBits = 0x3FF, persian = 0x29;
    return (locale & languageBits) == persian && (format.monthType == vxShortMonth || format.monthType == vxLongMonth);
}

Code toDateTimeFormatCode(const pages::FieldFormat& format, std::uint32_t locale)
{
    using enum pages::DateTimeOrder;
    if (format.dateTimeOrder == timeOnly)
        return toFormatCode(format.time, locale);
    const Code date = toDateCode(format.date);
    const bool showsTime = format.dateTimeOrder != dateOnly;
    const Code time = showsTime ? toTimeCode(format.time) : u"";
    return getConventions(format.date, locale, showsTime && hasOwnWords(format.time))
        + (format.dateTimeOrder == timeThenDate ? join(time, format.dateTimeSeparator, date)
                                                : join(date, format.dateTimeSeparator, time));
}

} // namespace worksheet

#include "values/PFValueText.h"

#include "ktlib/base/KTText.h"
#include "values/PFDateParts.h"

static constexpr std::size_t longestString = 65534;

// --- As fields show it

// Null for types that have no text here, memos among them.
static const RDFieldFormatInstance* defaultFormat(RDValueType type)
{
    return isMemoType(type) ? nullptr : RDDefaultFieldFormats::getInstance().getFieldFormatForValueType(type);
}

static KTString dateText(KTDate date, const RDFieldFormatInstance& format, bool usesDateFormat = false)
{
    PFFormattedValue value;
    const KTCode code =
        usesDateFormat ? value.formatDate(date, format.date) : value.formatDateNumeric(date, format.date);
    return code.succeeded() ? value.mainText : KTString();
}

static KTString timeText(KTTime time, const RDFieldFormatInstance& format)
{
    PFFormattedValue value;
    value.formatTime(time, format.time);
    return value.mainText;
}

static std::optional<KTString> numberText(
    RDValueType type, const void* value, const RDFieldFormatInstance& format, bool showsAllDecimals)
{
    PFFormattedValue formatted({.isPlainText = true});
    if (showsAllDecimals && (type == RDValueType::number || type == RDValueType::currency)) {
        const RDNumericFieldFormatInstance& numeric = type == RDValueType::number ? format.number : format.currency;
        const double hundredths = readValue<double>(value);
        PFNumberShape shape(numeric);
        shape.showAllDecimals(hundredths);
        formatted.formatDouble(hundredths, numeric, shape, true);
    } else if (formatted.format(type, value, format).failed()) {
        return std::nullopt;
    }
    formatted.mainText.replace(u"\u00A0", u" ");
    return formatted.mainText.isEmpty() ? std::nullopt : std::optional(std::move(formatted.mainText));
}

static KTString stringText(const void* value)
{
    return KTUTF16SafeLeft(static_cast<const char16_t*>(value), longestString);
}

static KTString missingTime(const RDFieldFormatInstance& format)
{
    return format.time.timeBase == vx24Hour ? KTString(u"0:00:00") : u"12:00:00 " + format.time.amString.string();
}

std::optional<KTString> valueToDisplayText(RDValueType type, const void* value, PFDisplayOptions options)
{
    if (!value)
        return KTString();
    if (type == RDValueType::string)
        return stringText(value);
    const RDFieldFormatInstance* format = defaultFormat(type);
    if (!format)
        return std::nullopt;

    auto showDate = [&](KTDate date) {
        return date == noDate ? KTString(u"0/0/0") : dateText(date, *format, options.usesDateFormat);
    };
    auto showTime = [&](KTTime time) { return time == noTime ? missingTime(*format) : timeText(time, *format); };
    if (type == RDValueType::date)
        return showDate(readValue<KTDate>(value));
    if (type == RDValueType::time)
        return showTime(readValue<KTTime>(value));
    if (type == RDValueType::dateTime) {
        auto [date, time] = readValue<std::array<std::int32_t, 2>>(value);
        return showDate(date) + u" " + showTime(time);
    }
    return numberText(type, value, *format, options.showsAllDecimals);
}

std::optional<KTString> formatValueText(RDValueType type, const void* value, const RDFieldFormatInstance* format)
{
    if (!value)
        return KTString();
    if (type == RDValueType::string)
        return stringText(value);
    const RDFieldFormatInstance* defaults = defaultFormat(type);
    if (!defaults)
        return std::nullopt;
    if (!format)
        format = defaults;

    if (type == RDValueType::date)
        return dateText(readValue<KTDate>(value), *format);
    if (type == RDValueType::time)
        return timeText(readValue<KTTime>(value), *format);
    if (type == RDValueType::dateTime) {
        auto [date, time] = readValue<std::array<std::int32_t, 2>>(value);
        KTString text = date == 0 ? KTString() : dateText(date, *format);
        if (time == noTime || time == 0)
            return text;
        return text.isEmpty() ? timeText(time, *format) : text + u" " + timeText(time, *format);
    }
    return numberText(type, value, *format, false);
}

// --- As formulas write it

static KTString joinParts(int first, int firstDigits, int second, int third)
{
    KTString text;
    appendNumber(text, first, firstDigits);
    for (const int number : {second, third}) {
        text += u", ";
        appendNumber(text, number, 2);
    }
    return text;
}

static KTString dateParts(KTDate date)
{
    if (date == noDate)
        return u"0, 0, 0";
    const PFDateParts parts(date, 0);
    return joinParts(parts.year, 1, parts.month, parts.day);
}

static KTString timeParts(KTTime time, int hourDigits)
{
    if (time == noTime)
        return u"0, 0, 0";
    std::int32_t hour = 0, minute = 0, second = 0;
    TimeToHourMinuteSecond(time, hour, minute, second);
    return joinParts(hour, hourDigits, minute, second);
}

// With the places that new fields show, and more when the number has them. Formulas know no exponents.
static std::optional<KTString> numberLiteral(double hundredths, const RDNumericFieldFormatInstance& format)
{
    PFNumberShape shape(format);
    shape.showAllDecimals(hundredths);
    KTString digits;
    bool isNegative = false;
    if (!digits.formatNumber(hundredths, isNegative, shape.decimalPlaces))
        return std::nullopt;
    const bool isZero = digits.view().find_first_of(u"123456789") == std::u16string_view::npos;
    return isNegative && !isZero ? u"-" + digits : digits;
}

std::optional<KTString> valueToFormulaText(RDValueType type, const void* value, PFLiteralStyle style)
{
    if (!value)
        return KTString();
    const char16_t* prefix = style == PFLiteralStyle::plain ? u"" : u"C";
    switch (type) {
    case RDValueType::int8s:
        return KTString::fromInteger(readValue<std::int8_t>(value));
    case RDValueType::int8u:
        return KTString::fromInteger(readValue<std::uint8_t>(value));
    case RDValueType::int16s:
        return KTString::fromInteger(readValue<std::int16_t>(value));
    case RDValueType::int16u:
        return KTString::fromInteger(readValue<std::uint16_t>(value));
    case RDValueType::int32s:
        return KTString::fromInteger(readValue<std::int32_t>(value));
    case RDValueType::int32u:
        return KTString::fromInteger(readValue<std::uint32_t>(value));
    case RDValueType::number:
        return numberLiteral(readValue<double>(value), defaultFormat(type)->number);
    case RDValueType::currency: {
        std::optional<KTString> number = numberLiteral(readValue<double>(value), defaultFormat(type)->currency);
        if (!number)
            return std::nullopt;
        return style == PFLiteralStyle::basic ? u"CCur (" + *number + u")" : u"$" + *number;
    }
    case RDValueType::boolean:
        return KTString(readValue<std::int16_t>(value) != 0 ? u"True" : u"False");
    case RDValueType::date:
        return prefix + (u"Date (" + dateParts(readValue<KTDate>(value)).string()) + u")";
    case RDValueType::time:
        return prefix + (u"Time (" + timeParts(readValue<KTTime>(value), 1).string()) + u")";
    case RDValueType::dateTime: {
        auto [date, time] = readValue<std::array<std::int32_t, 2>>(value);
        return prefix + (u"DateTime (" + dateParts(date).string()) + u", " + timeParts(time, 2).string() + u")";
    }
    case RDValueType::string:
        return stringText(value);
    default:
        return std::nullopt;
    }
}

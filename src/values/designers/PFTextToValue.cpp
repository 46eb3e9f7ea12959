/*
 * Turns text that a person typed, or a literal such as "Date (2024, 01, 31)", into the bytes of a
 * value of a given type. Numbers are first rewritten with a plain sign and point and then
 * converted. Dates and times are split into texts for the date and the time, which are read
 * separately and joined again. Separators, symbols and markers come from the default formats, with
 * usual or English ones as a fallback. Throughout, an empty optional means that the text couldn't
 * be read, while `noDate` and `noTime` stand for a part that is absent.
 */
#include "values/designers/PFTextToValue.h"

#include "ktlib/base/KTText.h"
#include "ktlib/locale/KTLocale.h"
#include "platform/files/Text.h"
#include "platform/locale/DateText.h"
#include "values/PFDigitGroups.h"
#include "values/PFFormattedValue.h"
#include "values/RDDefaultFieldFormats.h"

using Bytes = std::vector<std::byte>;

// Where a longer value is declared, zeros fill it up.
template <typename T>
static Bytes toBytes(const T& value, std::size_t declaredLength = 0)
{
    // The vector starts out as zeros. A declared length below the value's own size has no effect,
    // so the value is never cut.
    Bytes bytes(std::max(sizeof value, declaredLength));
    std::memcpy(bytes.data(), &value, sizeof value);
    return bytes;
}

// --- Numbers

PFNumberSymbols defaultNumberSymbols(bool ofAmounts)
{
    // Amounts and plain numbers have formats of their own, so the same text may be read
    // differently for the two types.
    const RDDefaultFieldFormats& defaults = RDDefaultFieldFormats::getInstance();
    const RDNumericFieldFormatInstance& format = ofAmounts
        ? defaults.getFieldFormatForValueType(RDValueType::currency)->currency
        : defaults.getFieldFormatForValueType(RDValueType::number)->number;
    return {format.decimalSymbol, format.thousandSymbol, format.currencySymbol};
}

// Digits only, and an exponent with a sign.
static bool areDigits(std::u16string_view text)
{
    // An exponent counts only with its sign: "1e+5" passes and "1e5" doesn't. Empty text passes
    // too, so callers have to check for that themselves.
    for (std::size_t i = 0; i < text.size(); ++i) {
        const bool isExponent =
            (text[i] == u'e' || text[i] == u'E') && i + 1 < text.size() && (text[i + 1] == u'+' || text[i + 1] == u'-');
        if (isExponent)
            ++i;
        else if (text[i] < u'0' || text[i] > u'9')
            return false;
    }
    return true;
}

// "(1,234.50)", "-$5" and "5-" become -1234.50, -5 and -5, with "." as point. False when something else is in it.
static bool normalizeNumberText(KTString& text, PFNumberSymbols symbols)
{
    // The text and the symbols go through the same conversion, or a symbol might not be found in
    // the text.
    for (KTString* one : {&text, &symbols.decimal, &symbols.thousands, &symbols.currency})
        *one = asTyped(*one);
    symbols.currency.trim(); // " €" also stands in "€ 5" and "5€"
    // The currency goes first, since it may stand between the sign and the digits: "-$5" has to
    // become "-5" before the sign is looked for.
    const std::u16string_view currency = currencyIn(text, symbols.currency);
    if (const std::int32_t found = text.find(currency); !currency.empty() && found != KTString::notFound)
        text = text.left(found) + text.mid(found + static_cast<std::int32_t>(currency.size()));
    text.trim();

    std::u16string_view digits = withoutDashesForCents(text);
    bool isNegative = false;
    // One sign is taken, from the front, the end or a pair of brackets. A second one stays in the
    // digits and makes the text unreadable as a number.
    if (digits.starts_with(u'-') || digits.starts_with(u'+')) {
        isNegative = digits.starts_with(u'-');
        digits.remove_prefix(1);
    } else if (digits.ends_with(u'-') || digits.ends_with(u'+')) {
        isNegative = digits.ends_with(u'-');
        digits.remove_suffix(1);
    } else if (digits.size() > 1 && digits.starts_with(u'(') && digits.ends_with(u')')) {
        isNegative = true;
        digits = digits.substr(1, digits.size() - 2);
    }

    std::optional<PFSplitNumber> number = splitNumber(digits, {symbols.thousands, symbols.decimal});
    // Either side of the point may be empty, as in ".5" or "5.", but not both.
    auto isRead = [&] {
        return number && areDigits(number->whole) && areDigits(number->decimals)
            && !(number->whole.empty() && number->decimals.empty());
    };
    // Foreign notation is tried only after the given symbols have failed, so text that fits both
    // is read with the given ones.
    if (!isRead()) {
        if (std::optional<PFSplitNumber> foreign = splitForeignNumber(digits, symbols.decimal))
            number = std::move(foreign);
    }
    const bool isNumber = isRead();
    // The text is rewritten even if it is no number, because a lenient caller still converts it.
    // `digits` may point into the text, so the result is built apart and moved there last.
    KTString result = isNegative ? u"-" : u"";
    result += number ? number->whole : digits;
    result += u'.';
    result += number ? number->decimals : u"";
    text = std::move(result);
    return isNumber;
}

static std::int64_t toInteger(const KTString& text)
{
    // Converting a double outside the range of the integer is undefined, so it is limited first.
    // The cast then drops the decimals: "2.9" gives 2.
    return static_cast<std::int64_t>(std::clamp(StrToFloat(text), -1e18, 1e18));
}

static std::optional<Bytes> readNumber(RDValueType type, std::u16string_view given, const PFTextReading& reading)
{
    const bool isCurrency = type == RDValueType::currency;
    KTString text = given;
    // Symbols passed by the caller take the place of the default ones altogether.
    const bool isNumber =
        normalizeNumberText(text, reading.symbols ? *reading.symbols : defaultNumberSymbols(isCurrency));
    if (!isNumber && !reading.isLenient)
        return std::nullopt;
    switch (type) {
    // Signed and unsigned types share a cast, as the stored bits are the same: 200 becomes the
    // byte C8 for both. Only the low bits are kept, so 300 is stored as 44, unlike in the 32-bit
    // types, which stop at their limits.
    case RDValueType::int8s:
    case RDValueType::int8u:
        return toBytes(static_cast<std::int8_t>(toInteger(text)));
    case RDValueType::int16s:
    case RDValueType::int16u:
        return toBytes(static_cast<std::int16_t>(toInteger(text)));
    case RDValueType::int32s:
        return toBytes(static_cast<std::int32_t>(std::clamp<std::int64_t>(toInteger(text), INT32_MIN, INT32_MAX)));
    case RDValueType::int32u:
        // The lower limit is that of the signed type, so a negative number wraps instead of
        // becoming 0: -1 is stored as 4294967295.
        return toBytes(static_cast<std::uint32_t>(std::clamp<std::int64_t>(toInteger(text), INT32_MIN, UINT32_MAX)));
    default:
        // Numbers and amounts are stored as hundredths in a double, so "12.5" gives 1250.
        return toBytes(StrToFloat(text) * 100);
    }
}

// --- Booleans

static std::optional<Bytes> readBoolean(const KTString& text, bool isLenient)
{
    // A boolean is recognized by comparison: the text must equal, in any case, the English name or
    // what the default format shows for that value.
    const auto& format = RDDefaultFieldFormats::getInstance().getFieldFormatForValueType(RDValueType::boolean)->boolean;
    auto isTextOf = [&](bool value, const char16_t* name) {
        PFFormattedValue shown;
        return text.equalsNoCase(name)
            || (shown.formatBoolean(value, format).succeeded() && text.equalsNoCase(shown.mainText));
    };
    for (const bool value : {true, false}) {
        if (isTextOf(value, value ? u"TRUE" : u"FALSE"))
            return toBytes(std::int16_t {value});
    }
    // Lenient reading marks unknown text with -1, which differs from the stored 1 and 0.
    return isLenient ? std::optional(toBytes(std::int16_t {-1})) : std::nullopt;
}

// --- Dates and times

namespace {

// Copied byte for byte into a date-time value, so the date has to stay in front of the time. The
// pick list reads it back as two 32-bit integers in this order.
struct DateTime {
    KTDate date = noDate;
    KTTime time = noTime;
};

struct DateTimeTexts {
    KTString date;
    KTString time;
};

} // namespace

static const RDDateFieldFormatInstance& localeDate()
{
    return RDDefaultFieldFormats::getInstance().getLocaleFormats().date;
}

// The separator where the text holds it, else the usual one.
static KTString separatorIn(const KTString& text, const KTString& separator, const char16_t* usual, std::int32_t start)
{
    // The search begins at `start`, so that a separator that was already used isn't found again.
    return !separator.isEmpty() && text.find(separator, start) != KTString::notFound ? separator : KTString(usual);
}

// Reads a number in a date or time. Returns nothing when other text precedes it, which StrToInt would read as 0.
static std::optional<std::int16_t> readPart(KTString text)
{
    text.trim();
    // The first character must be a digit, so a sign is refused as well as empty text.
    const bool isNumber = !text.isEmpty() && plat::isAsciiDigit(text.view()[0]);
    return isNumber ? std::optional(StrToInt(text)) : std::nullopt;
}

// Year, month and day from "2024, 01, 31", or in the order of the locale.
static std::optional<std::array<std::int16_t, 3>> readDateParts(const KTString& text, bool isLiteral)
{
    const RDDateFieldFormatInstance& format = localeDate();
    const KTString first = isLiteral ? KTString(u",") : separatorIn(text, format.firstSeparator, u"/", 0);
    const std::int32_t firstEnd = text.find(first);
    if (firstEnd == KTString::notFound)
        return std::nullopt;
    // The second separator is looked for behind the first, which lets both be the same "/".
    const std::int32_t secondStart = firstEnd + first.getCharCount();
    const KTString second = isLiteral ? KTString(u",") : separatorIn(text, format.secondSeparator, u"/", secondStart);
    const std::int32_t secondEnd = text.find(second, secondStart);
    if (secondEnd == KTString::notFound)
        return std::nullopt;

    std::optional<std::int16_t> a = readPart(text.left(firstEnd));
    std::optional<std::int16_t> b = readPart(text.mid(secondStart, secondEnd - secondStart));
    std::optional<std::int16_t> c = readPart(text.mid(secondEnd + second.getCharCount()));
    if (!a || !b || !c)
        return std::nullopt;
    if (isLiteral || format.dateOrder == vxYearMonthDay)
        return std::array {*a, *b, *c};
    // The result is always year, month, day. "31/01/2024" with the day first and "01/31/2024" with
    // the month first both give 2024, 1, 31.
    return format.dateOrder == vxDayMonthYear ? std::array {*c, *b, *a} : std::array {*c, *a, *b};
}

// In the words of the locale. A text without a date would count as 30 December 1899, so that must be in it.
static std::optional<DateTime> readWithLocale(const KTString& text, plat::LocaleId locale, std::uint32_t flags)
{
    std::optional<double> moment = plat::parseDate(text, locale, flags);
    if (!moment)
        return std::nullopt;
    DateTime result;
    COleToDateTime(*moment, result.date, result.time);
    // "10:30" alone comes back with the origin as its date and is refused here, while a text that
    // names the year 1899 may really mean that day.
    const bool hasDate = result.date != oleOrigin || text.find(u"1899") != KTString::notFound;
    return hasDate ? std::optional(result) : std::nullopt;
}

static std::optional<KTDate> readDate(const KTString& text, bool isLiteral)
{
    // Typed dates go to the locale's parser. What it can't read is given up, except for "0/0/0",
    // which goes on to the parts below as the way to write an empty date. Literals skip the
    // parser, since their order doesn't depend on the locale.
    if (!isLiteral) {
        KTString calendar;
        GetLocaleInfoW(plat::LocaleItem::calendar, calendar);
        const std::uint32_t flags = StrToInt(calendar) == vxHijriCalendar ? plat::dateflags::hijri : 0;
        if (std::optional<DateTime> found = readWithLocale(text, GetLocaleID(), flags))
            return IsYearInRange(found->date) ? std::optional(found->date) : std::nullopt;
        if (!text.startsWith(u"0/0/0", KTCase::exact))
            return std::nullopt;
    }
    std::optional<std::array<std::int16_t, 3>> parts = readDateParts(text, isLiteral);
    if (!parts)
        return std::nullopt;
    auto [year, month, day] = *parts;
    // Here `noDate` is a value that was read, not a failure. That is why it is returned before the
    // check below, where it means that there is no such day.
    if (year == 0 && month == 0 && day == 0)
        return noDate;
    // The year must be written in full: "Date (24, 1, 31)" gives nothing.
    KTDate date = year >= 100 && year <= 9999 ? YearMonthDayToDate(year, month, day) : noDate;
    return date != noDate ? std::optional(date) : std::nullopt;
}

static std::optional<KTTime> readTime(KTString text, bool isLiteral, RDValueType type)
{
    const RDTimeFieldFormatInstance& format =
        RDDefaultFieldFormats::getInstance().getFieldFormatForValueType(type)->time;
    // Cuts the marker out wherever it stands, so that only numbers and separators are left for the
    // steps below. An empty marker is never found.
    auto takeMarker = [&](KTString marker) {
        marker.trim();
        const std::int32_t found = marker.isEmpty() ? KTString::notFound : text.findIgnoringCase(marker);
        if (found == KTString::notFound)
            return false;
        text = text.left(found) + text.mid(found + marker.getCharCount());
        text.trim();
        return true;
    };
    // English ones are understood everywhere, as in dates with names of months.
    const bool isMorning = takeMarker(format.amString) || takeMarker(u"AM");
    const bool isAfternoon = takeMarker(format.pmString) || takeMarker(u"PM");

    const KTString first = isLiteral ? KTString(u",") : separatorIn(text, format.hourMinuteSeparator, u":", 0);
    const std::int32_t hourEnd = text.find(first);
    // An hour has to stand before the separator, so "9 PM" without minutes is not read.
    if (hourEnd <= 0)
        return std::nullopt;
    const KTString rest = text.mid(hourEnd + first.getCharCount());
    const KTString second = isLiteral ? KTString(u",") : separatorIn(rest, format.minuteSecondSeparator, u":", 0);
    const std::int32_t minuteEnd = rest.find(second);
    const bool hasSeconds = minuteEnd != KTString::notFound;
    std::optional<std::int16_t> hour = readPart(text.left(hourEnd));
    std::optional<std::int16_t> minutes = readPart(hasSeconds ? rest.left(minuteEnd) : rest);
    // Seconds may be missing: "9:05" is read as 9, 5 and 0.
    std::optional<std::int16_t> seconds = readPart(hasSeconds ? rest.mid(minuteEnd + second.getCharCount()) : u"0");
    if (!hour || !minutes || !seconds)
        return std::nullopt;

    // "9:05 PM" becomes 21:05 and "12:05 AM" becomes 0:05, while "12:05 PM" stays 12:05. An hour
    // that is already past 12 isn't raised again.
    if (isAfternoon && *hour < 12)
        *hour += 12;
    else if (isMorning && !isAfternoon && *hour >= 12)
        *hour -= 12;
    KTTime time = HourMinuteSecondToTime(*hour, *minutes, *seconds);
    return time != noTime ? std::optional(time) : std::nullopt;
}

// At the first blank behind the date's separators. None when it has none of them, as with names of months.
static std::optional<DateTimeTexts> splitDateTime(const KTString& text)
{
    // In "1/31/2024 9:05" the two rounds move this to 2 and then 5, and the first blank from there
    // is at 9. Blanks that belong to the separators are thus passed over. Only the first separator
    // is required.
    std::int32_t position = 0;
    for (int i = 0; i < 2; ++i) {
        const KTString separator = separatorIn(text, localeDate().secondSeparator, u"/", position);
        const std::int32_t found = text.find(separator, position);
        if (found == KTString::notFound && i == 0)
            return std::nullopt;
        if (found != KTString::notFound)
            position = found + separator.getCharCount();
    }
    const std::int32_t blank = text.find(u" ", position);
    // Without a blank the whole text is the date, and the empty time later counts as absent.
    if (blank == KTString::notFound)
        return DateTimeTexts {text, {}};
    return DateTimeTexts {text.left(blank), text.mid(blank + 1)};
}

static bool isLiteralOf(const KTString& text, const char16_t* name)
{
    // Only the beginning is compared, in any case, so "date(" and "CDate (" both count.
    return text.startsWith(name, KTCase::ignore) || text.startsWith(u"C" + std::u16string(name), KTCase::ignore);
}

// Returns the text between the brackets of "CDateTime (2024, 01, 31, 09, 05, 00)".
static std::optional<DateTimeTexts> splitLiteral(const KTString& text, RDValueType type)
{
    const std::size_t start = text.view().find(u'(');
    // A date and time goes up to the last bracket, the other types up to the first one behind the
    // opening.
    const std::size_t end = type == RDValueType::dateTime ? text.view().rfind(u')') : text.view().find(u')', start);
    if (start == text.view().npos || end == text.view().npos || end < start)
        return std::nullopt;
    const KTString inner = text.view().substr(start + 1, end - start - 1);
    if (type == RDValueType::date)
        return DateTimeTexts {inner, {}};
    if (type == RDValueType::time)
        return DateTimeTexts {{}, inner};
    // The third comma parts date and time: "2024, 01, 31, 09, 05, 00" gives "2024, 01, 31" and "
    // 09, 05, 00", whose leading blank is trimmed when the hour is read. With fewer commas there
    // is no time, and the literal is refused.
    std::int32_t comma = -1;
    for (int i = 0; i < 3; ++i) {
        comma = inner.find(u",", comma + 1);
        if (comma == KTString::notFound)
            return std::nullopt;
    }
    return DateTimeTexts {inner.left(comma), inner.mid(comma + 1)};
}

static std::optional<DateTime> readTexts(const DateTimeTexts& texts, bool isLiteral, RDValueType type)
{
    // A part that the type doesn't need is set to `noDate` or `noTime`, which still counts as
    // present. A part that is needed but unreadable makes the whole result empty.
    std::optional<KTDate> date = type == RDValueType::time ? noDate : readDate(texts.date, isLiteral);
    const bool needsTime = type == RDValueType::time || (type == RDValueType::dateTime && !texts.time.isEmpty());
    std::optional<KTTime> time = needsTime ? readTime(texts.time, isLiteral, type) : noTime;
    return date && time ? std::optional(DateTime {*date, *time}) : std::nullopt;
}

static bool hasLetters(const KTString& text)
{
    return std::ranges::any_of(text.view(), [](char16_t unit) { return KTIsAlpha(unit); });
}

// Bulgarian dates end with a word for the year.
static void removeWordBehindDate(KTString& text)
{
    const KTString& word = localeDate().suffixSeparator;
    // A suffix without letters, such as ".", is left alone, as its first match could be a
    // separator inside the date.
    const std::int32_t found = hasLetters(word) ? text.find(word) : KTString::notFound;
    if (found != KTString::notFound)
        text = text.left(found) + text.mid(found + word.getCharCount());
}

static std::optional<DateTime> readDateTime(KTString text, RDValueType type)
{
    text.trim();
    const char16_t* name = type == RDValueType::date ? u"Date" : type == RDValueType::time ? u"Time" : u"DateTime";
    // Text that begins like a literal is read as one or not at all; nothing below is tried after a
    // failure.
    if (isLiteralOf(text, name)) {
        std::optional<DateTimeTexts> texts = splitLiteral(text, type);
        return texts ? readTexts(*texts, true, type) : std::nullopt;
    }

    removeWordBehindDate(text);
    std::optional<DateTime> result;
    // A time is also tried as a date with a time, so that "1/31/2024 9:05" gives 9:05. If that
    // yields no time, the whole text is read as one.
    if (type == RDValueType::date)
        result = readTexts({text, {}}, false, type);
    else if (std::optional<DateTimeTexts> texts = splitDateTime(text))
        result = readTexts(*texts, false, RDValueType::dateTime);
    // Some locales have the same separators in dates and times.
    if (type == RDValueType::time)
        return result && result->time != noTime ? result : readTexts({{}, text}, false, type);
    // Names of months leave no separators to split at, so such texts go to the parser as a whole,
    // this time with the user's own locale.
    if (!result && hasLetters(text))
        result = readWithLocale(text, plat::userDefaultLocale, 0);
    return result;
}

// --- All

std::optional<Bytes> textToValue(RDValueType type, std::u16string_view text, const PFTextReading& reading)
{
    if (isNumericType(type))
        return readNumber(type, text, reading);
    switch (type) {
    case RDValueType::boolean:
        return readBoolean(text, reading.isLenient);
    case RDValueType::date:
    case RDValueType::time:
    case RDValueType::dateTime: {
        std::optional<DateTime> value = readDateTime(text, type);
        if (!value)
            return std::nullopt;
        if (type == RDValueType::dateTime)
            return toBytes(*value, reading.declaredLength);
        // A date or a time alone is stored without the other part, even if the text held both.
        return toBytes(type == RDValueType::date ? value->date : value->time, reading.declaredLength);
    }
    case RDValueType::string: {
        // Counted in UTF-16 units without the terminator. "abc" with a declared length of 5 takes
        // 12 bytes: 6 of text and 6 of zeros, the last 2 of which end the string.
        const std::size_t length = reading.declaredLength ? reading.declaredLength : text.size();
        // Has to come before the copy, which relies on the text being no longer than `length`.
        text = KTUTF16SafeLeft(text, length);
        Bytes bytes((length + 1) * sizeof(char16_t));
        std::memcpy(bytes.data(), text.data(), text.size() * sizeof(char16_t));
        return bytes;
    }
    default:
        // Other types give empty bytes rather than no result, so callers must check for both
        // before they read a value.
        return Bytes();
    }
}

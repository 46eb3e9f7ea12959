/*
 * Converts a variant's value to another type by way of a few common forms. changeType() returns at
 * once when the types agree and otherwise hands a dereferenced copy to convert(), which picks a
 * route by the target: the toText() overloads for text, an interface query for objects, and for
 * numbers, booleans and dates a long double that toNumber() reads and a fromNumber() overload
 * stores. Text bound for a boolean or a date is first tried as a word or a date. Failures come
 * back as HResult codes.
 */
#include "platform/com/VariantConversion.h"
#include "platform/com/VariantVisit.h"

#include "platform/files/Text.h"
#include "platform/locale/Locale.h"

#include <charconv>

// Numbers pass through `long double`, which holds every 64-bit integer and every amount exactly enough to round it.

namespace plat {

namespace {

std::u16string localeText(LocaleItem item, std::u16string_view fallback)
{
    return getLocaleItem(userDefaultLocale, item).value_or(std::u16string(fallback));
}

// The text as the C library would write the number; nothing if it is not one. A sign may be on either side, and
// brackets mean a negative number.
std::optional<std::string> normaliseNumber(std::u16string_view text)
{
    const std::u16string decimalSign = localeText(LocaleItem::decimalSeparator, u".");
    const std::u16string thousandsSign = localeText(LocaleItem::thousandsSeparator, u",");

    std::string digits;
    bool negative = false;
    bool signSeen = false;
    while (!text.empty()) {
        const char16_t unit = text.front();
        if (text.starts_with(decimalSign)) {
            digits += '.';
            text.remove_prefix(decimalSign.size());
            continue;
        }
        // Skipped without a check of the groups: with a comma, "1,2,3" reads as 123. An empty
        // separator would match everywhere without using up text, and the loop would not end.
        if (!thousandsSign.empty() && text.starts_with(thousandsSign) && !digits.empty()) {
            text.remove_prefix(thousandsSign.size());
            continue;
        }
        // Removed before the tests below, so `text.empty()` there means that this was the last
        // character.
        text.remove_prefix(1);
        if (isAsciiDigit(unit)) {
            digits += static_cast<char>(unit);
        } else if ((unit == u'e' || unit == u'E') && !digits.empty() && !text.empty()) {
            // The exponent's own sign is used up here, or it would count as the sign of the
            // number: "1e-5" must not become "-1e5".
            digits += 'e';
            if (text.front() == u'-')
                digits += '-';
            if (text.front() == u'-' || text.front() == u'+')
                text.remove_prefix(1);
        } else if ((unit == u'-' || unit == u'+' || unit == u'(') && !signSeen) {
            // "5-" and "(5)" both give "-5"; a second sign falls through to the last branch and
            // fails.
            signSeen = true;
            negative = unit != u'+';
        } else if (unit != u' ' && unit != u'\t' && unit != noBreakSpace
            && !(unit == u')' && negative && text.empty())) {
            return {};
        }
    }
    if (digits.empty())
        return {};
    return negative ? "-" + digits : digits;
}

// from_chars() stops at the first character that doesn't fit: "1.2.3" yields 1.2 with ".3" left
// over. Comparing `rest` with the end turns that into a type mismatch.
HResult parseNumber(std::u16string_view text, long double& out)
{
    auto normal = normaliseNumber(text);
    if (!normal)
        return DISP_E_TYPEMISMATCH;
    const char* end = normal->data() + normal->size();
    auto [rest, error] = std::from_chars(normal->data(), end, out);
    if (error == std::errc::result_out_of_range)
        return DISP_E_OVERFLOW;
    return error == std::errc() && rest == end ? S_OK : DISP_E_TYPEMISMATCH;
}

HResult toNumber(const Variant& value, long double& out)
{
    if (value.getType() == vt::empty) {
        out = 0;
        return S_OK;
    }
    if (auto decimal = value.getDecimal()) {
        // The digits are high * 2^64 + low, and the scale says how many of them are decimals: low
        // 12345 with scale 2 is 123.45.
        out = std::ldexp(static_cast<long double>(decimal->high), 64) + static_cast<long double>(decimal->low);
        out /= std::pow(10.0L, decimal->scale);
        if (decimal->sign)
            out = -out;
        return S_OK;
    }
    HResult result = DISP_E_TYPEMISMATCH;
    visitVariantType(value.getType(), [&]<typename T>(std::type_identity<T>) {
        const T& held = *value.getIf<T>();
        if constexpr (std::is_same_v<T, float>)
            out = widen(held);
        else if constexpr (std::is_arithmetic_v<T>)
            out = held;
        else if constexpr (std::is_same_v<T, VariantBool>)
            out = held.value;
        else if constexpr (std::is_same_v<T, VariantDate>)
            out = held.days;
        else if constexpr (std::is_same_v<T, Currency>)
            out = held.tenThousandths / 10000.0L;
        else if constexpr (std::is_same_v<T, Bstr>) {
            result = parseNumber(held, out);
            return;
        } else
            return;
        result = S_OK;
    });
    return result;
}

std::u16string fromAscii(std::string_view text) { return std::u16string(text.begin(), text.end()); }

// Inserts the decimal separator into the digits of a whole number and drops trailing zeros after it.
std::u16string placeDecimalSign(std::string digits, std::size_t places, bool negative)
{
    // Zeros in front make sure that one digit is left before the separator: "5" with 4 places
    // becomes "00005" and then 0.0005.
    if (digits.size() <= places)
        digits.insert(0, places + 1 - digits.size(), '0');
    std::u16string whole = fromAscii(std::string_view(digits).substr(0, digits.size() - places));
    std::string fraction = digits.substr(digits.size() - places);
    // For zeros alone find_last_not_of() returns npos, and npos + 1 wraps to 0, so the whole
    // fraction goes and no separator is written.
    fraction.erase(fraction.find_last_not_of('0') + 1);
    if (!fraction.empty())
        whole += localeText(LocaleItem::decimalSeparator, u".") + fromAscii(fraction);
    return negative ? u'-' + whole : whole;
}

std::u16string toText(const Decimal& decimal)
{
    auto rest = static_cast<unsigned __int128>(decimal.high) << 64 | decimal.low;
    std::string digits;
    // Dividing the 128-bit integer keeps every digit, which long double could not. The loop runs
    // at least once, so zero gives "0".
    do {
        digits.insert(digits.begin(), static_cast<char>('0' + static_cast<int>(rest % 10)));
        rest /= 10;
    } while (rest);
    return placeDecimalSign(digits, decimal.scale, decimal.sign != 0);
}

std::u16string toText(Currency amount)
{
    // Negated as unsigned, since the lowest 64-bit amount has no positive counterpart. An amount
    // of -12345 prints as -1.2345.
    auto magnitude = static_cast<std::uint64_t>(amount.tenThousandths);
    const bool negative = amount.tenThousandths < 0;
    return placeDecimalSign(std::to_string(negative ? 0 - magnitude : magnitude), 4, negative);
}

template <std::floating_point T>
std::u16string toText(T number)
{
    char buffer[64];
    auto [end, error] =
        std::to_chars(buffer, std::end(buffer), number, std::chars_format::general, std::numeric_limits<T>::digits10);
    std::u16string text = toUpper(fromAscii({buffer, end}));
    if (auto point = text.find(u'.'); point != std::u16string::npos)
        text.replace(point, 1, localeText(LocaleItem::decimalSeparator, u"."));
    return text;
}

// The time alone on day 0, the date alone at midnight.
std::optional<std::u16string> toText(VariantDate value)
{
    Date date;
    TimeOfDay time;
    if (!toCalendar(value, date, time))
        return {};
    std::optional<std::u16string> text(std::u16string {});
    const bool isMidnight = !time.hour && !time.minute && !time.second;
    const bool isDayZero = date.year == 1899 && date.month == 12 && date.day == 30;
    // With the fallback formats 0 gives "12/30/1899", 0.25 gives "6:00:00 AM" and 1.25 gives both
    // parts, "12/31/1899 6:00:00 AM".
    if (!isDayZero || isMidnight)
        text = formatDate(userDefaultLocale, date, localeText(LocaleItem::shortDate, u"M/d/yyyy"));
    if (text && !isMidnight) {
        if (!text->empty())
            *text += u' ';
        *text += formatTime(userDefaultLocale, time, localeText(LocaleItem::timePicture, u"h:mm:ss tt")).value_or(u"");
    }
    return text;
}

HResult toText(const Variant& value, Bstr& out)
{
    if (value.getType() == vt::empty) {
        out = u"";
        return S_OK;
    }
    if (auto decimal = value.getDecimal()) {
        out = toText(*decimal);
        return S_OK;
    }
    HResult result = DISP_E_TYPEMISMATCH;
    visitVariantType(value.getType(), [&]<typename T>(std::type_identity<T>) {
        const T& held = *value.getIf<T>();
        if constexpr (std::is_integral_v<T>)
            out = fromAscii(std::to_string(held));
        else if constexpr (std::is_floating_point_v<T> || std::is_same_v<T, Currency>)
            out = toText(held);
        else if constexpr (std::is_same_v<T, VariantBool>)
            out = held ? u"-1" : u"0";
        else if constexpr (std::is_same_v<T, VariantDate>) {
            auto text = toText(held);
            if (!text)
                return;
            out = *text;
        } else
            return;
        result = S_OK;
    });
    return result;
}

template <std::integral T>
HResult fromNumber(long double number, T& out)
{
    number = roundevenl(number); // whatever the host has set, halves go to the even neighbour
    // Written as a negated test so that NaN, for which both comparisons are false, fails as well.
    // The check follows the rounding: for 16 bits 32767.4 fits, but 32767.5 rounds to 32768 and
    // overflows.
    if (!(number >= std::numeric_limits<T>::min() && number <= std::numeric_limits<T>::max()))
        return DISP_E_OVERFLOW;
    out = static_cast<T>(number);
    return S_OK;
}

template <std::floating_point T>
HResult fromNumber(long double number, T& out)
{
    out = static_cast<T>(number);
    return std::isinf(out) && !std::isinf(number) ? DISP_E_OVERFLOW : S_OK;
}

HResult fromNumber(long double number, VariantBool& out)
{
    out = number != 0;
    return S_OK;
}

HResult fromNumber(long double number, Currency& out) { return fromNumber(number * 10000, out.tenThousandths); }

HResult fromNumber(long double number, VariantDate& out)
{
    out.days = static_cast<double>(number);
    Date date;
    TimeOfDay time;
    // The calendar fields are thrown away; only the range check counts.
    return toCalendar(out, date, time) ? S_OK : DISP_E_OVERFLOW;
}

// What a text says that is no number.
bool readWord(std::u16string_view text, VariantBool& out)
{
    out = equalsIgnoreCase(text, u"True");
    return out || equalsIgnoreCase(text, u"False");
}

bool readWord(std::u16string_view text, VariantDate& out)
{
    auto days = parseDate(text, userDefaultLocale);
    out.days = days.value_or(0);
    return days.has_value();
}

// Overload resolution prefers the two plain functions above, so this serves the other targets, for
// which no word has a meaning.
template <typename T>
bool readWord(std::u16string_view, T&)
{
    return false;
}

template <typename T>
HResult convert(const Variant& value, T& out)
{
    if constexpr (std::is_same_v<T, Bstr>) {
        return toText(value, out);
    } else if constexpr (std::is_same_v<T, Ref<IDispatch>> || std::is_same_v<T, Ref<IUnknown>>) {
        using Interface = std::remove_reference_t<decltype(*out)>;
        IUnknown* object = nullptr;
        if (auto* dispatch = value.getIf<Ref<IDispatch>>())
            object = dispatch->get();
        else if (auto* unknown = value.getIf<Ref<IUnknown>>())
            object = unknown->get();
        else
            return DISP_E_TYPEMISMATCH;
        out = query<Interface>(object);
        // A null object is no mismatch; only one that is there but lacks the wanted interface
        // fails.
        return object && !out ? DISP_E_TYPEMISMATCH : S_OK;
    } else if constexpr (std::is_same_v<T, HResult>) {
        return DISP_E_TYPEMISMATCH;
    } else {
        // Text that isn't a word falls through to toNumber(), so "12" also makes a true boolean.
        if (auto* text = value.getIf<Bstr>(); text && readWord(*text, out))
            return S_OK;
        long double number = 0;
        const HResult result = toNumber(value, number);
        if (failed(result))
            return result;
        // Must come before the rounding in fromNumber(): 1.75, a day at 18:00, has to give 1 and
        // not 2.
        if (std::is_integral_v<T> && value.getIf<VariantDate>())
            number = std::trunc(number); // the day alone
        return fromNumber(number, out);
    }
}

} // namespace

double widen(float number)
{
    // The detour over text is what drops the binary remainder: a cast would carry it into the
    // double.
    char text[32];
    const char* end = std::to_chars(text, std::end(text), number).ptr;
    double decimal = 0;
    std::from_chars(text, end, decimal);
    return decimal;
}

HResult changeType(Variant& value, VariantType type)
{
    if (value.getType() == type)
        return S_OK;
    Variant source = value.dereferenced();
    if (source.getType() == type) {
        value = std::move(source);
        return S_OK;
    }
    HResult result = DISP_E_TYPEMISMATCH;
    // Decimal isn't among the visited types, so it can be read but not converted to; the mismatch
    // above then stands.
    visitVariantType(type, [&]<typename T>(std::type_identity<T>) {
        T converted {};
        result = convert(source, converted);
        if (!failed(result))
            value = std::move(converted);
    });
    return result;
}

} // namespace plat

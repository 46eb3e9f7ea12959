/*
 * Converts values between texts, doubles, decimals, moments and variants, and tells in which
 * storage each type is kept. The QERead functions for decimals, numbers, flags and moments return
 * nothing for a text that they can't read, so that callers can treat it as null or try another
 * way. Parameters take the path through QEPlainValue::read(), which first lets QEReadText()
 * interpret a text by the wanted type and then converts the variant to the one form that the
 * storage of this type has.
 */
#include "query/drivers/QEValues.h"

#include "platform/com/SafeArray.h"
#include "platform/com/VariantConversion.h"

#include <charconv>

using Mantissa = unsigned __int128;

// A decimal has 96 bits for its digits, so 79228162514264337593543950335 is the greatest mantissa,
// and up to 28 of the digits may be places after the point.
static constexpr int greatestScale = 28;
static constexpr Mantissa greatestMantissa = (Mantissa {1} << 96) - 1;

static constexpr bool isDigit(char c) { return c >= '0' && c <= '9'; }

// --- Decimals

static plat::Decimal makeDecimal(Mantissa mantissa, int scale, bool isNegative)
{
    // The mantissa must not exceed greatestMantissa, as higher bits would be cut off silently.
    // Zero gets no sign, so "-0" and "0" give the same decimal.
    return {.scale = static_cast<std::uint8_t>(scale),
        .sign = static_cast<std::uint8_t>(isNegative && mantissa ? 0x80 : 0),
        .high = static_cast<std::uint32_t>(mantissa >> 64),
        .low = static_cast<std::uint64_t>(mantissa)};
}

// Takes spaces, a sign, digits with at most one point, an exponent and spaces again; anything else
// in the text makes it unreadable. Too many places are rounded, but a number that is too large
// gives nothing.
std::optional<plat::Decimal> QEReadDecimal(std::string_view text)
{
    const char* place = text.data();
    const char* end = place + text.size();
    while (place != end && *place == ' ')
        ++place;
    const bool isNegative = place != end && *place == '-';
    if (place != end && (*place == '-' || *place == '+'))
        ++place;

    Mantissa mantissa = 0;
    int scale = 0;
    bool hasDigits = false;
    bool hasPoint = false;
    bool isFull = false;
    for (; place != end && (isDigit(*place) || (*place == '.' && !hasPoint)); ++place) {
        if (*place == '.') {
            hasPoint = true;
            continue;
        }
        hasDigits = true;
        const unsigned digit = static_cast<unsigned>(*place - '0');
        if (isFull)
            continue;
        // The test comes before the multiplication, so the mantissa never exceeds its limit.
        // Before the point a further digit can't be dropped without changing the size of the
        // number. After it, the first digit that doesn't fit rounds the mantissa, unless that is
        // already the greatest one, and the others are skipped.
        if (mantissa > (greatestMantissa - digit) / 10 || (hasPoint && scale == greatestScale)) {
            if (!hasPoint)
                return {};
            isFull = true;
            mantissa += digit >= 5 && mantissa < greatestMantissa;
            continue;
        }
        mantissa = mantissa * 10 + digit;
        scale += hasPoint;
    }
    if (!hasDigits)
        return {};

    if (place != end && (*place == 'e' || *place == 'E')) {
        ++place;
        // std::from_chars takes a minus but no plus.
        if (place != end && *place == '+')
            ++place;
        int exponent = 0;
        auto [after, error] = std::from_chars(place, end, exponent);
        if (error != std::errc() || std::abs(exponent) > 1000)
            return {};
        place = after;
        scale -= exponent;
        // A negative scale stands for zeros that are still to be appended. "1.5e3" has the
        // mantissa 15 and the scale 1 - 3 = -2, and becomes 1500 with scale 0.
        for (; scale < 0 && mantissa != 0; ++scale) {
            if (mantissa > greatestMantissa / 10)
                return {};
            mantissa *= 10;
        }
        // Only the last division rounds, because rounding at each one could go up twice.
        // "1.49e-28" has the mantissa 149 and the scale 30: it becomes 14 and then 1, whereas 15
        // in between would have led to 2.
        for (; scale > greatestScale && mantissa != 0; --scale)
            mantissa = (mantissa + (scale == greatestScale + 1 ? 5 : 0)) / 10;
        // For zero neither loop runs, so its scale may still be out of range: "0e5" arrives with
        // -5.
        scale = std::clamp(scale, 0, greatestScale);
    }
    while (place != end && *place == ' ')
        ++place;
    if (place != end)
        return {};
    return makeDecimal(mantissa, scale, isNegative);
}

std::optional<plat::Decimal> QEDecimalOf(double number)
{
    // Most have a few places only. A quotient of two numbers that are exact is the nearest one to the decimal.
    static constexpr double powers[] = {1, 10, 100, 1000, 10000};
    for (int scale = 0; scale < std::ssize(powers); ++scale) {
        const double whole = roundeven(number * powers[scale]);
        // Written this way, the test also stops at NaN, for which each comparison is false. NaN
        // and infinity then reach QEReadDecimal() as words and give nothing.
        if (!(std::abs(whole) < 0x1p53))
            break;
        // 12.34 fails with 12 and with 123 / 10, and then matches 1234 / 100, which gives the
        // mantissa 1234 and the scale 2.
        if (whole / powers[scale] == number)
            return makeDecimal(static_cast<std::uint64_t>(std::abs(whole)), scale, whole < 0);
    }
    // This is the shortest text that reads back as the same number, so 0.1 + 0.2 becomes
    // 0.30000000000000004 with all its places.
    char text[32];
    auto [end, error] = std::to_chars(text, std::end(text), number);
    return QEReadDecimal({text, end});
}

std::optional<double> QEReadNumber(std::string_view text)
{
    double number = 0;
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    // The whole text has to be used up, and std::from_chars skips no spaces. It does read "inf"
    // and "nan", which the next line rules out.
    const bool isWhole = error == std::errc() && end == text.data() + text.size();
    return isWhole && std::isfinite(number) ? std::optional(number) : std::nullopt;
}

std::optional<bool> QEReadFlag(std::string_view text)
{
    // The order matters: each word for false stands before its word for true, so an odd index
    // means true. "Yes" is found at 7.
    static constexpr std::string_view words[] = {"f", "t", "false", "true", "n", "y", "no", "yes"};
    auto isSame = [text](std::string_view word) {
        return std::ranges::equal(
            text, word, {}, [](char c) { return c >= 'A' && c <= 'Z' ? char(c - 'A' + 'a') : c; });
    };
    const auto* word = std::ranges::find_if(words, isSame);
    return word == std::end(words) ? std::nullopt : std::optional((word - words) % 2 > 0);
}

std::string QEWriteNumber(double number)
{
    constexpr double least = 1e-6, most = 1e17;
    const double size = std::abs(number);
    // Within these limits the number is written without an exponent: 0.00001 stays so and doesn't
    // become 1e-05. Outside them the shorter form is taken, which also serves NaN and infinity.
    const bool hasFewDigits = size == 0 || (size >= least && size < most);
    char text[48];
    const auto end = hasFewDigits ? std::to_chars(text, std::end(text), number, std::chars_format::fixed)
                                  : std::to_chars(text, std::end(text), number);
    return {text, end.ptr};
}

// Removes the traces of binary arithmetic if 15 digits are enough to describe the number, and
// otherwise returns nothing.
std::optional<double> QEToShortDecimal(double number)
{
    if (number == std::trunc(number) && std::abs(number) < QEFirstInexact)
        return number;
    constexpr int digits = std::numeric_limits<double>::digits10;
    char text[32];
    char* end = std::to_chars(text, std::end(text), number, std::chars_format::scientific, digits - 1).ptr;
    double nearest = 0;
    std::from_chars(text, end, nearest);
    // The tolerance is a few of the smallest steps of a double. 0.30000000000000004 is close
    // enough to 0.3, but a third isn't to 0.333333333333333, as it has more digits than these.
    const bool isNear = std::abs(nearest - number) <= 2 * std::numeric_limits<double>::epsilon() * std::abs(number);
    return isNear ? std::optional(nearest) : std::nullopt;
}

std::string QEWriteDecimal(const plat::Decimal& decimal)
{
    char digits[48];
    char* end = std::end(digits);
    char* place = end;
    auto rest = Mantissa {decimal.high} << 64 | decimal.low;
    // The digits are written from the last to the first. The loop goes on to one digit before the
    // point even when the rest is zero, so the mantissa 5 with scale 2 gives 0.05, and zero gives
    // 0.
    for (int count = 0; rest != 0 || count <= decimal.scale; ++count, rest /= 10) {
        if (count == decimal.scale && count != 0)
            *--place = '.';
        *--place = static_cast<char>('0' + static_cast<int>(rest % 10));
    }
    if (decimal.sign)
        *--place = '-';
    return {place, end};
}

// --- Dates and times

// Exactly so many digits, or as many as there are up to that.
static bool readDigits(std::string_view& text, std::size_t least, std::size_t most, std::int32_t& value)
{
    // The digits are removed from the text even when there are too few, so a caller that wants to
    // try something else has to work on a copy. With at most nine of them the value can't
    // overflow.
    std::size_t count = 0;
    value = 0;
    for (; count < most && count < text.size() && isDigit(text[count]); ++count)
        value = value * 10 + (text[count] - '0');
    text.remove_prefix(count);
    return count >= least;
}

static bool skip(std::string_view& text, std::string_view any)
{
    if (text.empty() || std::ranges::find(any, text.front()) == any.end())
        return false;
    text.remove_prefix(1);
    return true;
}

static KTDate readDate(std::string_view& text)
{
    // The text moves on only after a complete date. Otherwise QEReadMoment() reads it from the
    // same place as a time.
    std::string_view rest = text;
    std::int32_t year = 0;
    std::int32_t month = 0;
    std::int32_t day = 0;
    if (!readDigits(rest, 4, 4, year) || !skip(rest, "-/") || !readDigits(rest, 1, 2, month) || !skip(rest, "-/")
        || !readDigits(rest, 1, 2, day))
        return noDate;
    text = rest;
    return YearMonthDayToDate(year, month, day);
}

static KTTime readTime(std::string_view text, std::uint32_t& nanoseconds)
{
    std::int32_t hour = 0;
    std::int32_t minute = 0;
    std::int32_t second = 0;
    if (!readDigits(text, 1, 2, hour) || !skip(text, ":") || !readDigits(text, 2, 2, minute))
        return noTime;
    // Seconds may be missing, but after a second colon there have to be two digits.
    if (skip(text, ":") && !readDigits(text, 2, 2, second))
        return noTime;
    if (skip(text, ".,")) {
        const std::size_t before = text.size();
        std::int32_t fraction = 0;
        readDigits(text, 0, 9, fraction);
        // The digits read are the first ones of nine: "25" becomes 250000000 nanoseconds. Digits
        // after the ninth are ignored.
        for (std::size_t digits = before - text.size(); digits < 9; ++digits)
            fraction *= 10;
        nanoseconds = static_cast<std::uint32_t>(fraction);
    }
    while (skip(text, " "))
        ;
    const bool isAfternoon = text == "PM" || text == "pm";
    // 12 AM is hour 0 and 12 PM is hour 12, which the remainder takes care of; 1 PM becomes 13. An
    // hour above 12 is already one of 24 and stays.
    if (hour <= 12 && (isAfternoon || text == "AM" || text == "am"))
        hour = hour % 12 + (isAfternoon ? 12 : 0);
    return HourMinuteSecondToTime(hour, minute, second); // what follows is a time zone: times stay as written
}

std::optional<QEMoment> QEReadMoment(std::string_view text, QEType type)
{
    while (skip(text, " "))
        ;
    // readTime() ignores what follows a time, so without this the year would pass for one of our
    // era.
    if (text.ends_with(" BC"))
        return {};
    QEMoment moment;
    moment.date = readDate(text);
    // If there is no date, the whole text has to be a time. After a date, a time counts only
    // behind a T or a space, and a date alone means midnight.
    const bool hasTime = moment.date == noDate || skip(text, "T ");
    moment.time = hasTime && !text.empty() ? readTime(text, moment.nanoseconds) : 0;
    // A time that can't be read spoils the date too, even if only the date is wanted.
    if ((type != QEType::time && moment.date == noDate) || moment.time == noTime)
        return {};
    if (type == QEType::date)
        return QEMoment {.date = moment.date};
    if (type == QEType::time)
        moment.date = noDate;
    return moment;
}

// Writes the number with zeros before it, up to the width. Returns the end.
static char* writePadded(char* out, std::int32_t number, int width)
{
    constexpr int longest = 11;
    if (number < 0) {
        *out++ = '-';
        // The sign takes one place of the width: -5 with width 4 becomes -005.
        return writePadded(out, -number, width - 1);
    }
    // One zero is written for each power of ten below the width that the number doesn't reach. 7
    // with width 4 is less than 10, 100 and 1000, and becomes 0007.
    for (std::int32_t limit = 10; --width > 0; limit *= 10) {
        if (number < limit)
            *out++ = '0';
    }
    return std::to_chars(out, out + longest, number).ptr;
}

// SQLite calls this for each row that is sorted or selected by a date, and snprintf would take most of that time.
std::string QEWriteMoment(const QEMoment& moment)
{
    char text[96];
    char* end = text;
    auto writeParts = [&](const std::array<std::int32_t, 3>& parts, int firstWidth, char separator) {
        end = writePadded(end, parts[0], firstWidth);
        for (const std::int32_t part : {parts[1], parts[2]}) {
            *end++ = separator;
            end = writePadded(end, part, 2);
        }
    };
    std::array<std::int32_t, 3> parts {};
    if (moment.date != noDate) {
        DateToYearMonthDay(moment.date, parts[0], parts[1], parts[2]);
        writeParts(parts, 4, '-');
    }
    // Only noTime leaves the time out; midnight is written as 00:00:00. With a date the text looks
    // like 2024-03-05 07:08:09, so that texts of the same form sort by time.
    if (moment.time != noTime) {
        if (end != text)
            *end++ = ' ';
        TimeToHourMinuteSecond(moment.time, parts[0], parts[1], parts[2]);
        writeParts(parts, 2, ':');
    }
    return {text, end};
}

// --- Columns

QEStorage QEStorageOf(QEType type)
{
    switch (type) {
    case QEType::int8:
    case QEType::uint8:
    case QEType::int16:
    case QEType::uint16:
    case QEType::int32:
    case QEType::uint32:
    case QEType::int64:
    case QEType::boolean:
        return QEStorage::integer;
    case QEType::number:
    case QEType::single:
        return QEStorage::real;
    case QEType::currency:
    case QEType::decimal:
    // The upper half of these numbers doesn't fit into the signed 64 bits of the integer storage,
    // but each fits into a decimal.
    case QEType::uint64:
        return QEStorage::decimal;
    case QEType::date:
    case QEType::time:
    case QEType::dateTime:
        return QEStorage::moment;
    case QEType::blob:
        return QEStorage::bytes;
    case QEType::string:
    case QEType::memo:
    case QEType::pointer:
    case QEType::object:
    case QEType::unknown:
        break;
    }
    return QEStorage::text;
}

// Booleans count as numeric too, since their storage is that of integers.
static bool isNumeric(QEType type)
{
    const QEStorage storage = QEStorageOf(type);
    return storage == QEStorage::integer || storage == QEStorage::real || storage == QEStorage::decimal;
}

QEType QETypeToRead(QEType declared, QEType wanted)
{
    // Among numbers the declared type wins, and the caller gets an int32 column as such even when
    // asking for a double. Otherwise the wanted type decides, so a text column can be read as
    // dates. An unknown declaration isn't numeric and gives way to any wanted type.
    return wanted == QEType::unknown || (isNumeric(wanted) && isNumeric(declared)) ? declared : wanted;
}

// --- Parameters

static QEMoment momentOf(plat::VariantDate value, QEType type)
{
    QEMoment moment;
    // This gives both a date and a time. The part that the type doesn't have is removed below, so
    // that QEWriteMoment() leaves it out.
    COleToDateTime(value.days, moment.date, moment.time);
    if (type == QEType::date)
        moment.time = noTime;
    if (type == QEType::time)
        moment.date = noDate;
    return moment;
}

static std::optional<plat::Decimal> decimalOf(plat::Variant value)
{
    // The exact forms are tried first, as the way through a double at the end can lose digits.
    if (auto decimal = value.getDecimal())
        return decimal;
    if (const auto* currency = value.getIf<plat::Currency>()) {
        const std::int64_t amount = currency->tenThousandths;
        // An amount of 12.5 is held as 125000 and gets the scale 4. The sign is changed only after
        // widening, because the least std::int64_t has no positive counterpart of its own size.
        return makeDecimal(amount < 0 ? -static_cast<Mantissa>(amount) : static_cast<Mantissa>(amount), 4, amount < 0);
    }
    if (const auto* whole = value.getIf<std::uint64_t>())
        return makeDecimal(*whole, 0, false);
    if (plat::failed(plat::changeType(value, plat::vt::r8)))
        return {};
    return QEDecimalOf(*value.getIf<double>());
}

plat::Variant QEReadText(plat::Variant value, QEType type)
{
    const plat::Bstr* text = value.getIf<plat::Bstr>();
    // A text that can't be interpreted is also returned unchanged further down, and
    // QEPlainValue::read() then leaves it to the general conversion.
    if (!text || QEStorageOf(type) == QEStorage::text)
        return value;
    const std::string content = KTString(text->view()).toUtf8();
    if (QEStorageOf(type) == QEStorage::moment) {
        if (auto moment = QEReadMoment(content, type)) {
            // A variant's date always has both parts, so a time alone is placed on the origin day,
            // and a missing time becomes midnight.
            const KTDate date = moment->date == noDate ? oleOrigin : moment->date;
            return plat::VariantDate {DateTimeToCOle(date, std::max(moment->time, 0))};
        }
    } else if (type != QEType::boolean) {
        if (auto number = QEReadDecimal(content))
            return *number;
    }
    return value;
}

QEResult<QEPlainValue> QEPlainValue::read(const QEBoundValue& bound)
{
    QEPlainValue result;
    // The value is converted in place inside the result. For texts and bytes the content is only a
    // view of it, so the value must not change any more once the content has been set.
    plat::Variant& value = result.m_value;
    value = bound.value.dereferenced();
    if (value.getType() == plat::vt::empty || value.getType() == plat::vt::null)
        return result;

    auto convert = [&value](plat::VariantType type) -> QECode {
        const plat::HResult code = plat::changeType(value, type);
        return plat::failed(code) ? QEFail(code) : QECode();
    };
    // Without a given type, that of the variant itself decides.
    const QEType type = bound.type == QEType::unknown ? QETypeOf(value.getType()) : bound.type;
    value = QEReadText(std::move(value), type);
    switch (QEStorageOf(type)) {
    case QEStorage::integer:
        TRY(convert(type == QEType::boolean ? plat::vt::boolean : plat::vt::i8));
        // The conversion has left either a flag or a 64-bit integer here, and both go into the
        // same kind of content.
        if (const auto* flag = value.getIf<plat::VariantBool>())
            result.m_content = std::int64_t {*flag};
        else
            result.m_content = *value.getIf<std::int64_t>();
        break;
    case QEStorage::real:
        TRY(convert(plat::vt::r8));
        result.m_content = *value.getIf<double>();
        break;
    case QEStorage::decimal: {
        // No convert() here, since decimalOf() has to see the original variant to keep currencies
        // and large integers exact.
        auto decimal = decimalOf(value);
        if (!decimal)
            return QEFail(plat::DISP_E_TYPEMISMATCH);
        result.m_content = *decimal;
        break;
    }
    case QEStorage::moment:
        TRY(convert(plat::vt::date));
        result.m_content = momentOf(*value.getIf<plat::VariantDate>(), type);
        break;
    case QEStorage::bytes: {
        const plat::SafeArray* array = value.getArray();
        // Only an array of single bytes is accepted. Anything else, a text included, is a type
        // mismatch.
        const auto* bytes = array ? array->getIf<std::uint8_t>() : nullptr;
        if (!bytes)
            return QEFail(plat::DISP_E_TYPEMISMATCH);
        result.m_content = std::as_bytes(std::span(*bytes));
        break;
    }
    case QEStorage::text:
    case QEStorage::utf8:
        TRY(convert(plat::vt::bstr));
        result.m_content = value.getIf<plat::Bstr>()->view();
        break;
    }
    return result;
}

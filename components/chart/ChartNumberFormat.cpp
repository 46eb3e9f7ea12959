/*
 * Turns chart numbers and dates into label text. A value is scaled, given a number of decimals and
 * written without its sign in the locale's separators; the suffix, the percent or currency sign
 * and the minus are put round it afterwards. Dates take a path of their own, where a pattern is
 * filled in from a day count. To tell the marks of an axis apart, the format is tried on
 * neighbouring marks and its decimals rise within a limit.
 */
#include "chart/ChartNumberFormat.h"

#include "ktlib/calendar/KTCalendar.h"
#include "platform/locale/Locale.h"

#include <charconv>

namespace {

constexpr int maxDecimals = 9;
constexpr double largestPlainNumber = 1e15;
constexpr double smallestPlainNumber = 1e-7;

std::u16string getLocaleItem(plat::LocaleItem item)
{
    return plat::getLocaleItem(plat::userDefaultLocale, item).value_or(u"");
}

// Returns the fewest decimals, up to the limit, with which the number is written exactly.
int countDecimals(double number, int limit)
{
    int decimals = 0;
    for (number = std::abs(number); decimals < limit; number *= 10, ++decimals) {
        if (std::abs(number - std::round(number)) <= 1e-9 * number)
            break;
    }
    return decimals;
}

std::u16string writeMagnitude(double magnitude, int decimals)
{
    std::array<char, 40> buffer {};
    const bool isPlain = magnitude < largestPlainNumber
        && (magnitude == 0 || magnitude >= smallestPlainNumber || decimals < maxDecimals);
    // Halves round away from zero, as they do in the report's fields. 9.915 is a half, though its binary form lies
    // below.
    const double unit = std::pow(10, decimals);
    constexpr double binaryError = 4 * std::numeric_limits<double>::epsilon();
    // The rounding is done here because to_chars would round the exact binary value. The small
    // factor lifts a half that is stored slightly too low, so 9.915 with two decimals gives 992 /
    // 100.
    const double rounded = isPlain ? std::round(magnitude * unit * (1 + binaryError)) / unit : magnitude;
    const char* const end = std::to_chars(buffer.begin(), buffer.end(), rounded,
        isPlain ? std::chars_format::fixed : std::chars_format::general, isPlain ? decimals : 4)
                                .ptr;

    const std::string_view digits(buffer.begin(), end);
    const std::size_t wholeDigits = std::min(digits.find_first_not_of("0123456789"), digits.size());
    std::u16string text;
    for (std::size_t i = 0; i < digits.size(); ++i) {
        if (i > 0 && i < wholeDigits && (wholeDigits - i) % 3 == 0)
            text += getLocaleItem(plat::LocaleItem::thousandsSeparator);
        if (digits[i] == '.')
            text += getLocaleItem(plat::LocaleItem::decimalSeparator);
        else if (digits[i] == 'e')
            text += u'E';
        else
            text += static_cast<char16_t>(digits[i]);
    }
    return text;
}

std::u16string addCurrencySymbol(const std::u16string& amount)
{
    const std::u16string symbol = getLocaleItem(plat::LocaleItem::currencySymbol);
    const std::u16string placement = getLocaleItem(plat::LocaleItem::currencyPlacement);
    const std::u16string blank = placement == u"2" || placement == u"3" ? u" " : u"";
    // Placements 1 and 3 put the symbol behind the amount, and 2 and 3 add a blank. Any other
    // text, also that of an item the locale lacks, puts it directly in front.
    return placement == u"1" || placement == u"3" ? amount + blank + symbol : symbol + blank + amount;
}

// The pattern has y, M, d, H, m and s, each as often as it has digits at least, and other text in single quotes.
KTString formatDate(double days, std::u16string_view pattern)
{
    constexpr double farthestDay = 2'900'000;
    // Rounding to whole seconds comes before the split into day and time, so a value just short of
    // midnight gets the next day's date together with its 0:00:00.
    const double seconds = std::round(std::clamp(days, -farthestDay / 5, farthestDay) * secondsPerDay);
    // Floor keeps the time of day from being negative: -0.25 is day -1 at 18:00.
    const double wholeDays = std::floor(seconds / secondsPerDay);
    constexpr std::u16string_view letters = u"yMdHms";
    std::int32_t parts[letters.size()] = {};
    DateToYearMonthDay(oleOrigin + static_cast<KTDate>(wholeDays), parts[0], parts[1], parts[2]);
    TimeToHourMinuteSecond(static_cast<KTTime>(seconds - wholeDays * secondsPerDay), parts[3], parts[4], parts[5]);

    KTString text;
    bool isQuoted = false;
    for (std::size_t i = 0; i < pattern.size(); ++i) {
        const std::size_t part = isQuoted ? letters.npos : letters.find(pattern[i]);
        if (pattern[i] == u'\'') {
            isQuoted = !isQuoted;
        } else if (part == letters.npos) {
            text += pattern[i];
        } else {
            // The length of a run is only a least width: MM writes 3 as 03, while yy still writes
            // a year in full.
            const std::size_t end = std::min(pattern.find_first_not_of(pattern[i], i), pattern.size());
            const std::string digits = std::to_string(parts[part]);
            text += KTString::fromUtf8(std::string(std::max(end - i, digits.size()) - digits.size(), '0') + digits);
            i = end - 1;
        }
    }
    return text;
}

} // namespace

ChartNumberFormat ChartNumberFormat::from(const ChartValue& value)
{
    return {static_cast<Kind>(value.integer(0)), value.integer(1), value.numbers[2], value.text};
}

// These show three digits of the number, or two decimals if that is more, without trailing zeros.
int ChartNumberFormat::countNeededDecimals(double number)
{
    if (number == 0)
        return 0;
    // For 0.01234 the limit is 2 + 2 = 4, which shows 0.0123. Zero has returned before, as it has
    // no logarithm.
    const int limit = std::clamp(2 - static_cast<int>(std::floor(std::log10(std::abs(number)))), 2, maxDecimals);
    return countDecimals(number, limit);
}

ChartNumberFormat ChartNumberFormat::tellingApart(std::span<const double> marks, double step) const
{
    ChartNumberFormat result = *this;
    if (kind == Kind::general && !marks.empty()) {
        // With a step of 10 and a first mark of 2.5, the mark needs one decimal and the step none,
        // so the format becomes fixed with one.
        const int ofMarks = countNeededDecimals(marks.front() * getFactor());
        if (ofMarks > countNeededDecimals(step * getFactor()))
            result = {Kind::fixed, ofMarks, scale, text};
    }
    const auto hasRepeatedLabel = [&] {
        for (std::size_t i = 1; i < marks.size(); ++i) {
            if (result.format(marks[i - 1], step) == result.format(marks[i], step))
                return true;
        }
        return false;
    };
    if (kind == Kind::date || !hasRepeatedLabel())
        return result;
    // Fixed without decimals, the marks 0, 0.25 and 0.5 read 0, 0 and 1; the two decimals of the
    // step settle that at once.
    result.decimals = std::max(result.decimals, countNeededDecimals(step * getFactor()));
    while (result.decimals < maxDecimals && hasRepeatedLabel())
        ++result.decimals;
    return result;
}

KTString ChartNumberFormat::format(double value, double step) const
{
    if (kind == Kind::date) {
        constexpr double minute = 60.0 / secondsPerDay;
        if (step <= 0 || step >= 1)
            return formatDate(value, text);
        // With steps below a day, marks at midnight show the date and the others the time. Half a
        // second of tolerance absorbs binary error, and values below 1 are times without a date.
        const bool isMidnight = value >= 1 && std::abs(value - std::round(value)) < minute / 120;
        return formatDate(value, isMidnight ? text.view() : step < minute * 0.99 ? u"H:mm:ss" : u"H:mm");
    }

    const double factor = getFactor();
    value *= factor;
    int places = std::clamp(decimals, 0, maxDecimals);
    if (kind == Kind::general || kind == Kind::plain)
        places = countNeededDecimals(step > 0 ? step * factor : value);

    std::u16string number = writeMagnitude(std::abs(value), places);
    // This is decided before the suffix is added, whose digits would count too. With two decimals
    // -0.004 reads 0.00 and gets no minus.
    const bool isNegative = value < 0 && number.find_first_of(u"123456789") != number.npos;
    number += text.view();
    if (kind == Kind::percent)
        number += u'%';
    if (kind == Kind::currency)
        number = addCurrencySymbol(number);
    return isNegative ? u'-' + number : number;
}

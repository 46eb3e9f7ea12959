/*
 * Turns typed text into a serial day number with the time as its fraction. parseDate makes a
 * parser, whose parse() eats m_rest from the front and notes numbers, names, a time and a half of
 * the day in the fields. What the numbers mean stays open until getResult, where findDate picks
 * day, month and year by the locale's DateStyle and makeDate completes short years and converts
 * other calendars. If this reading fails, a second parser first matches the locale's long picture
 * with takeLongDate and then parses the remainder.
 */
#include "platform/files/Settings.h"
#include "platform/files/Text.h"
#include "platform/locale/Clock.h"
#include "platform/locale/DateStyle.h"
#include "platform/locale/DateText.h"
#include "platform/locale/Days.h"
#include "platform/locale/IcuMemory.h"

#include <unicode/calendar.h>
#include <unicode/uchar.h>

namespace plat {

namespace {

struct Number {
    int value = 0;
    // Leading zeros count, so "05" has two. 0 means that no digit was there.
    std::size_t digits = 0;

    // No day or month has three digits or exceeds 31, so "2024" and "45" must be years, while "24"
    // stays open.
    bool isYear() const { return digits > 2 || value > 31; }
};

constexpr int buddhistYears = 543; // more than Gregorian ones

// Reads a text from left to right. The numbers of a date get their meaning at the end, when all of them are known.
class DateParser {
public:
    DateParser(std::u16string_view text, LocaleId locale, std::uint32_t flags, std::optional<Date> today);

    bool takeLongDate();
    bool parse(); // the whole text, or what is left of it
    std::optional<double> getResult() const;

private:
    void skipBlanks();
    static Number takeNumber(std::u16string_view& text);
    const DateWord* takeWord(WordKind);
    std::optional<TimeOfDay> readTime(std::u16string_view& text) const;
    bool takeTime();
    void skipZone(std::size_t timeLength);
    bool takeTimeMark();
    bool takeHalfOfDay();
    bool takeEnding();
    void setMonth(int month);
    bool takeMonthName();
    bool takeDayName();
    bool takeSeparator();

    bool findDate(Date& date) const;
    bool findDateBesideName(Date& date) const;
    bool makeDate(Number year, int month, int day, Date& date) const;
    int getThisYear(YearCount) const;
    int completeYear(int twoDigits, YearCount) const;
    Number getMissingYear() const;

    std::u16string m_text;
    // A view of the unread end of m_text, which therefore has to be declared first. Copying or
    // moving a parser would leave the view on the old text.
    std::u16string_view m_rest;
    LocaleId m_locale;
    std::uint32_t m_flags;
    std::optional<Date> m_today;
    // Keeps the words alive to which takeWord returns pointers.
    std::shared_ptr<const DateStyle> m_style;

    std::vector<Number> m_numbers; // of the date, in the order of the text
    int m_month = 0; // when it was named
    bool m_monthIsEnglish = false;
    bool m_mayBeginWithYear = false; // "24. jan. 5." in Hungary, but not "5-jan.-24"
    bool m_monthMayBeDay = false; // "mar" is March or Tuesday
    bool m_hasDayName = false;
    std::optional<TimeOfDay> m_time;
    std::optional<bool> m_isAfternoon;
};

} // namespace

DateParser::DateParser(std::u16string_view text, LocaleId locale, std::uint32_t flags, std::optional<Date> today)
    : m_text(withPlainSigns(text))
    , m_rest(m_text)
    , m_locale(locale)
    , m_flags(flags)
    , m_today(today)
    , m_style(getDateStyle(locale, (flags & dateflags::noUserOverrides) != 0 ? Overrides::ignore : Overrides::use))
{
}

// Takes what the locale's picture for long dates gives, whatever signs and changed words that has.
bool DateParser::takeLongDate()
{
    std::vector<Number> numbers;
    // The first two numbers may stand anywhere, because the picture can have words before and
    // between them.
    for (std::u16string_view rest = m_rest; !rest.empty() && numbers.size() < 2;) {
        if (isDigit(rest.front()))
            numbers.push_back(takeNumber(rest));
        else
            rest.remove_prefix(1);
    }
    if (numbers.size() < 2)
        return false;
    const int year = std::max(numbers[0].value, numbers[1].value), day = std::min(numbers[0].value, numbers[1].value);
    constexpr int firstLongYear = 100;
    if (year < firstLongYear)
        return false;
    // The words are not analysed. Each month is tried by formatting the date that it would give
    // and comparing that with the front of the text. A day that the month lacks, such as April 31,
    // formats to nothing and is passed over.
    for (int month = 1; month <= 12; ++month) {
        const std::u16string own =
            withPlainSigns(formatDate(m_locale, {year, month, day}, m_style->longDate).value_or(u""));
        if (own.empty() || !m_rest.starts_with(own))
            continue;
        m_rest.remove_prefix(own.size());
        // The numbers keep the order of the text, since findDateBesideName recognises the year by
        // its size. A time behind the date is left to parse().
        m_numbers = std::move(numbers);
        m_month = month;
        return true;
    }
    return false;
}

bool DateParser::parse()
{
    skipBlanks();
    while (!m_rest.empty()) {
        if (isDigit(m_rest.front())) {
            // A time is tried before a number, because "14:30" begins with digits as well.
            if (takeTime()) {
                skipBlanks();
                continue;
            }
            m_numbers.push_back(takeNumber(m_rest));
        } else if (takeTimeMark()) {
            // Like a time and a half of the day, the mark needs no separator behind it and skips
            // the check at the end of the loop.
            continue;
        } else if (!takeMonthName() && !takeDayName()) {
            if (takeHalfOfDay()) {
                skipBlanks();
                continue;
            }
            // takeEnding comes last because it can move m_rest even when it fails, which does no
            // harm only as parsing stops then.
            if (!takeWord(WordKind::filler) && !takeEnding())
                return false;
        }
        if (!takeSeparator())
            return false;
    }

    // A day name does not tell which date is meant, so "Tuesday 14:30" is refused.
    if (m_hasDayName && m_numbers.empty())
        return false;
    if (!m_isAfternoon)
        return m_time || !m_numbers.empty();
    // "14:30 PM" is accepted but "14:30 AM" is not, and neither is a half of the day without an
    // hour.
    if (!m_time || (!*m_isAfternoon && m_time->hour > 12))
        return false;
    // 12 AM becomes 0, 12 PM stays 12, 5 PM becomes 17 and 14 PM stays 14.
    m_time->hour = m_time->hour % 12 + (*m_isAfternoon ? 12 : 0);
    return true;
}

// If only blanks are left, the search returns npos, which the minimum turns into the whole length.
void DateParser::skipBlanks() { m_rest.remove_prefix(std::min(m_rest.find_first_not_of(u' '), m_rest.size())); }

Number DateParser::takeNumber(std::u16string_view& text)
{
    Number number;
    for (; !text.empty() && isDigit(text.front()); text.remove_prefix(1)) {
        // Capping at each digit keeps the product below a million, so a long run of digits cannot
        // overflow.
        number.value = std::min(number.value * 10 + u_charDigitValue(text.front()), 99999);
        ++number.digits;
    }
    return number;
}

// Takes one of the words from the front of the text, with the point that it may have before a separator: 13-janv.-24.
const DateWord* DateParser::takeWord(WordKind kind)
{
    const auto found = std::ranges::find_if(m_style->words, [&](const DateWord& word) {
        const std::size_t size = word.text.size();
        if (word.kind != kind || !equalsIgnoreCase(m_rest.substr(0, size), word.text))
            return false;
        const char16_t next = size < m_rest.size() ? m_rest[size] : u' ';
        // "mar" must not match the front of "march". A digit may follow, as in "mar5", unless the
        // word itself ends in one, or a word ending in 1 would match the front of 12.
        return !isLetter(next) && !(isDigit(next) && isDigit(word.text.back()));
    });
    if (found == m_style->words.end())
        return nullptr;
    m_rest.remove_prefix(found->text.size());
    // Otherwise takeSeparator would use up its one sign on the point, and parse would refuse the
    // hyphen that remains.
    if (m_rest.starts_with(u".-") || m_rest.starts_with(u"./") || m_rest.starts_with(u".)"))
        m_rest.remove_prefix(1);
    return &*found;
}

// Takes a time from the front of the text. Numbers with points are a time only behind a whole date, or alone where a
// time is asked for, because dates are written so, too.
std::optional<TimeOfDay> DateParser::readTime(std::u16string_view& text) const
{
    constexpr std::size_t partsOfDate = 3;
    // A named month is a part too, so "5 March 2024" is whole with two numbers.
    const std::size_t found = m_numbers.size() + (m_month != 0 ? 1 : 0);
    const bool isAlone = found == 0 && (m_flags & dateflags::timeOnly) != 0;
    std::u16string_view rest = text;
    Number parts[3] = {takeNumber(rest)};
    const char16_t separator = (isAlone || found >= partsOfDate) && rest.starts_with(u'.') ? u'.' : u':';
    // Where times are not written with points, "14.5" is too doubtful and only "14.05" counts.
    const std::size_t leastDigits = separator == u'.' && !m_style->hasTimesWithPoints ? 2 : 1;
    if (!rest.starts_with(separator) || parts[0].value > 23)
        return std::nullopt;
    // Minutes are required, but seconds may be absent and then stay 0.
    for (std::size_t i = 1; i < 3 && rest.starts_with(separator); ++i) {
        rest.remove_prefix(1);
        rest.remove_prefix(std::min(rest.find_first_not_of(u' '), rest.size())); // "9: 5: 0"
        parts[i] = takeNumber(rest);
        if (parts[i].digits < leastDigits || parts[i].digits > 2 || parts[i].value > 59)
            return std::nullopt;
    }
    if (separator == u':' && parts[2].digits > 0 && rest.size() > 1 && rest.front() == u'.' && isDigit(rest[1])) {
        rest.remove_prefix(1);
        takeNumber(rest); // parts of a second
    }
    // This refuses "1:2:3:4", and also "05.03 2024", whose first half looks like a time.
    const bool goesOn = rest.starts_with(u':') || rest.starts_with(u'.')
        || (separator == u'.' && isAlone && std::ranges::any_of(rest, isDigit)); // it was a date
    if (goesOn)
        return std::nullopt;
    // The caller's text moves only on success, so a failed attempt can be followed by another
    // reading of the same characters.
    text = rest;
    return TimeOfDay {parts[0].value, parts[1].value, parts[2].value};
}

bool DateParser::takeTime()
{
    const std::size_t before = m_rest.size();
    // Only one time is taken. The hour of a second one becomes a number, and its colon then makes
    // parse fail.
    const std::optional<TimeOfDay> time = m_time ? std::nullopt : readTime(m_rest);
    if (!time)
        return false;
    m_time = time;
    skipZone(before - m_rest.size());
    return true;
}

// Other programs add the time zone to "2024-03-05T14:30:00", as "Z" or "+01:00". The time stays as written, as it does
// in columns. Without seconds, "14:30-15:00" is a span.
void DateParser::skipZone(std::size_t timeLength)
{
    constexpr std::size_t lengthWithSeconds = 8;
    // A zone is looked for only behind a date of three numbers that begins with a four-digit year.
    if (m_numbers.size() != 3 || m_numbers.front().digits != 4)
        return;
    std::u16string_view zone = trim(m_rest);
    bool isZone = zone == u"Z" || zone == u"UTC" || zone == u"GMT";
    if (timeLength >= lengthWithSeconds && (zone.starts_with(u'+') || zone.starts_with(u'-'))) {
        zone.remove_prefix(1);
        std::size_t digits = takeNumber(zone).digits;
        if (digits == 2 && zone.starts_with(u':')) {
            zone.remove_prefix(1);
            digits += takeNumber(zone).digits;
        }
        // "+01", "+0100" and "+01:00" are zones, "+1" is not, and nothing may follow.
        isZone = zone.empty() && (digits == 2 || digits == 4);
    }
    if (isZone)
        m_rest = {};
}

// The T in "2024-03-05T14:30:00".
bool DateParser::takeTimeMark()
{
    // The digit is required so that a day name beginning with T is left for takeDayName.
    const bool isMark = !m_time && m_numbers.size() == 3 && m_numbers.front().digits == 4 && m_rest.size() > 1
        && m_rest.front() == u'T' && isDigit(m_rest[1]);
    m_rest.remove_prefix(isMark ? 1 : 0);
    return isMark;
}

// "PM" may come before or after the time, and makes a preceding number an hour when no time follows: "5 PM".
bool DateParser::takeHalfOfDay()
{
    const DateWord* half = m_isAfternoon ? nullptr : takeWord(WordKind::halfOfDay);
    if (!half)
        return false;
    if (m_rest.starts_with(u'.'))
        m_rest.remove_prefix(1);
    m_isAfternoon = half->value != 0;
    skipBlanks();
    std::u16string_view next = m_rest;
    // "5/3/24 5 PM" has given four numbers, and the last moves into the time so that the date
    // keeps three. readTime works on a copy here: for "PM 5:30" it only reports that a time
    // follows, which parse takes afterwards.
    if (!m_time && !m_numbers.empty() && m_numbers.back().value < 24 && !readTime(next)) {
        m_time = {m_numbers.back().value, 0, 0};
        m_numbers.pop_back();
    }
    return true;
}

bool DateParser::takeEnding() { return takeWord(WordKind::ending) && (trim(m_rest).empty() || trim(m_rest) == u"."); }

void DateParser::setMonth(int month)
{
    m_month = month;
    // A single number before the month can be a day or a year. With none or two there is nothing
    // to decide.
    m_mayBeginWithYear = m_numbers.size() == 1;
}

bool DateParser::takeMonthName()
{
    const std::u16string_view start = m_rest;
    // A second month name is accepted only while the first may have been a day: in "mar 5 mar" the
    // first becomes Tuesday.
    const DateWord* month = m_month == 0 || m_monthMayBeDay ? takeWord(WordKind::month) : nullptr;
    if (!month)
        return false;
    // This reads the old m_month and so has to come before setMonth.
    m_hasDayName = m_hasDayName || m_month != 0; // which the word before was, then
    setMonth(month->value);
    m_monthIsEnglish = month->isEnglish;
    // As m_rest is the end of m_text, the difference in size is the position of the word.
    const std::size_t place = m_text.size() - start.size();
    const bool isBehindHyphen = place > 0 && m_text[place - 1] == u'-';
    m_mayBeginWithYear = m_mayBeginWithYear && !m_monthIsEnglish && !isBehindHyphen;
    // The same word is read again as a day name. If it is both, m_hasDayName is taken back because
    // nothing is decided yet, and then the position behind the month is restored.
    const std::u16string_view rest = std::exchange(m_rest, start);
    m_monthMayBeDay = !m_hasDayName && takeDayName();
    m_hasDayName = m_hasDayName && !m_monthMayBeDay;
    m_rest = rest;
    return true;
}

// It only has to be one, of whatever day. In East Asia it stands in brackets.
bool DateParser::takeDayName()
{
    if (m_hasDayName)
        return false;
    const std::u16string_view start = m_rest;
    const bool isInBrackets = m_rest.starts_with(u'(');
    m_rest.remove_prefix(isInBrackets ? 1 : 0);
    // A bracket that is not closed behind the name makes the whole attempt fail, and the text is
    // put back.
    m_hasDayName = takeWord(WordKind::day) && (!isInBrackets || m_rest.starts_with(u')'));
    if (m_hasDayName)
        m_rest.remove_prefix(isInBrackets ? 1 : 0);
    else
        m_rest = start;
    return m_hasDayName;
}

// One sign between two parts of a date, with blanks or without. Only a point may end the text.
bool DateParser::takeSeparator()
{
    constexpr std::u16string_view eastAsianUnits = u"年月日년월일";
    constexpr std::u16string_view monthUnits = u"月월";
    constexpr std::u16string_view dayMarks = u"曜요"; // which make the unit before them a day of the week
    // In "2024年3月5日" the 3 moves from m_numbers to m_month, leaving 2024 and 5. It is removed
    // before setMonth is called, which counts the numbers in front of the month.
    if (m_month == 0 && !m_numbers.empty() && m_rest.find_first_of(monthUnits) == 0) {
        const Number month = m_numbers.back();
        if (month.value >= 1 && month.value <= 12) {
            m_numbers.pop_back();
            setMonth(month.value);
        }
    }
    skipBlanks();
    // A unit may end the text. That of "月曜日" is left in place, so that takeDayName finds the name
    // whole.
    if (!m_rest.empty() && eastAsianUnits.find(m_rest.front()) != eastAsianUnits.npos
        && m_rest.substr(1).find_first_of(dayMarks) != 0) {
        m_rest.remove_prefix(1);
        skipBlanks();
        return true;
    }
    // A sign is not required, since blanks or a change from digits to letters also divide the
    // parts.
    if (m_rest.empty() || std::u16string_view(u"/-.,،").find(m_rest.front()) == std::u16string_view::npos)
        return true;
    if (m_rest.starts_with(u".,")) // "5., kedd"
        m_rest.remove_prefix(1);
    const bool mayEnd = m_rest.front() == u'.';
    m_rest.remove_prefix(1);
    skipBlanks();
    // "5.3.2024." is complete, but "5/3/" is not. A second sign stays in the text, where parse
    // refuses it.
    return mayEnd || !m_rest.empty();
}

int DateParser::getThisYear(YearCount count) const
{
    const Date today = m_today ? *m_today : getLocalTime().date;
    if (count != YearCount::hijri)
        return count == YearCount::buddhist ? today.year + buddhistYears : today.year;
    constexpr LocaleId arabic = 1025;
    // Formatting today in the alternate calendar yields the Hijri year, or 0 if that fails.
    return settingToInt(formatDate(arabic, today, u"yyyy", CalendarChoice::alternate).value_or(u"")).value_or(0);
}

Number DateParser::getMissingYear() const
{
    const bool isHijri = (m_flags & dateflags::hijri) != 0;
    // The 4 stands for four digits and keeps makeDate from adding a century.
    return {getThisYear(isHijri ? YearCount::hijri : YearCount::gregorian), 4};
}

int DateParser::completeYear(int twoDigits, YearCount count) const
{
    constexpr int yearsAhead = 20;
    const int last = getThisYear(count) + yearsAhead;
    // The result lies in the hundred years that end with `last`. In 2024 that is 2044, so 44 gives
    // 2044, 45 gives 1945 and 24 gives 2024.
    return last - (last - twoDigits) % 100;
}

// False when there is no such day in the calendar of the ICU locale.
static bool readInCalendar(const char* locale, int year, int month, int day, Date& date)
{
    UErrorCode status = U_ZERO_ERROR;
    std::unique_ptr<icu::Calendar> calendar(
        icu::Calendar::createInstance(*icu::TimeZone::getGMT(), icu::Locale(locale), status));
    requireIcuMemory(status);
    if (!calendar)
        return false;
    // A new calendar holds the current time. Without clearing, the hours would remain and the
    // rounding below could reach the next day.
    calendar->clear();
    // When strict, ICU reports day 30 of a month with 29 days as an error instead of moving on to
    // the next month.
    calendar->setLenient(false);
    calendar->set(year, month - 1, day);
    const double time = calendar->getTime(status);
    requireIcuMemory(status);
    if (U_FAILURE(status))
        return false;
    date = toDate(std::chrono::sys_days(std::chrono::days(std::lround(time / U_MILLIS_PER_DAY))));
    return true;
}

// False when there is no such day.
bool DateParser::makeDate(Number year, int month, int day, Date& date) const
{
    // A locale with another calendar also reads Gregorian years, which are far from its own.
    constexpr int firstGregorianYear = 1700;
    constexpr int firstBuddhistYear = 2200;
    const bool isShort = year.digits <= 2;
    const bool isNumeric = m_month == 0;
    const bool isOld = !isShort && year.value < firstGregorianYear;
    // With the flag every year is Hijri. Without it, a Hijri locale reads 45 and 1445 so, but not
    // 2024 and not a date whose month was named.
    if ((m_flags & dateflags::hijri) != 0
        || (m_style->yearCount == YearCount::hijri && isNumeric && (isShort || isOld))) {
        if (isShort)
            year.value = completeYear(year.value, YearCount::hijri);
        return readInCalendar("ar@calendar=islamic-civil", year.value, month, day, date);
    }
    // Two-digit years do not get here and are completed as Gregorian ones.
    if (m_style->yearCount == YearCount::persian && isNumeric && isOld)
        return readInCalendar("fa@calendar=persian", year.value, month, day, date);
    const bool isBuddhist = m_style->yearCount == YearCount::buddhist
        && (isShort ? !m_monthIsEnglish : year.value >= firstBuddhistYear); // other programs write 5-Mar-24
    // The century is added in the same count before the difference is subtracted: in 2024,
    // Buddhist 67 becomes 2567 and then 2024.
    if (isShort)
        year.value = completeYear(year.value, isBuddhist ? YearCount::buddhist : YearCount::gregorian);
    if (isBuddhist)
        year.value -= buddhistYears;
    date = {year.value, month, day};
    // `date` has been overwritten even if this is false, so callers may use it only after true.
    return year.value >= 100 && year.value <= 9999 && toDays(date);
}

bool DateParser::findDateBesideName(Date& date) const
{
    // "March 2024" means its first day, and "5 March" is in the current year.
    if (m_numbers.size() == 1) {
        const Number number = m_numbers[0];
        return number.isYear() ? makeDate(number, m_month, 1, date)
                               : makeDate(getMissingYear(), m_month, number.value, date);
    }
    if (m_numbers.size() != 2)
        return false;
    auto [day, year] = std::pair(m_numbers[0], m_numbers[1]);
    // In "2024 March 5" the size shows the year. In "24. jan. 5." only the style can.
    if (day.isYear()
        || (!year.isYear() && m_mayBeginWithYear && m_style->order == DateOrder::yearMonthDay
            && !m_style->putsDayFirst))
        std::swap(day, year);
    return makeDate(year, m_month, day.value, date);
}

bool DateParser::findDate(Date& date) const
{
    const bool isDayName = m_monthMayBeDay && m_numbers.size() == 3; // "mar 05/03/2024"
    if (m_month != 0 && !isDayName)
        return findDateBesideName(date);

    std::vector<Number> numbers = m_numbers;
    if (numbers.size() == 2) {
        // "12/2000" is a month.
        if (numbers[0].isYear())
            return makeDate(numbers[0], numbers[1].value, 1, date);
        if (numbers[1].isYear())
            return makeDate(numbers[1], numbers[0].value, 1, date);
        // The missing year goes where the style expects it, so the steps below treat it like a
        // written one: "5/3" becomes 5, 3, 2024.
        const bool isYearFirst = m_style->order == DateOrder::yearMonthDay && !m_style->putsDayFirst;
        numbers.insert(isYearFirst ? numbers.begin() : numbers.end(), getMissingYear());
    }
    if (numbers.size() != 3)
        return false;

    // A number that must be a year decides the order, whatever the style says.
    const bool yearFirst = numbers[0].isYear() || (m_style->order == DateOrder::yearMonthDay && !numbers[2].isYear());
    const Number year = yearFirst ? numbers[0] : numbers[2];
    int month = numbers[yearFirst ? 1 : 0].value;
    int day = numbers[yearFirst ? 2 : 1].value;
    if (!yearFirst && m_style->putsDayFirst)
        std::swap(month, day);
    // If the style's order gives no real day, the other is tried: "12/25/2024" is also read where
    // the day comes first.
    return makeDate(year, month, day, date) || makeDate(year, day, month, date);
}

std::optional<double> DateParser::getResult() const
{
    double days = 0;
    if (m_month != 0 || !m_numbers.empty()) {
        using namespace std::chrono_literals;
        Date date;
        // The date has to exist even if only the time is wanted.
        if (!findDate(date))
            return std::nullopt;
        // Day 0 is 30 December 1899, so 1 January 1900 is 2.
        if ((m_flags & dateflags::timeOnly) == 0)
            days = static_cast<double>((*toDays(date) - std::chrono::sys_days(1899y / 12 / 30)).count());
    }
    if (!m_time || (m_flags & dateflags::dateOnly) != 0)
        return days;
    const double time = (m_time->hour * 3600 + m_time->minute * 60 + m_time->second) / 86400.0;
    // The fraction counts away from zero: -1.25 is 6:00 on day -1, not 18:00 on the day before.
    return days < 0 ? days - time : days + time;
}

std::optional<double> parseDate(
    std::u16string_view text, LocaleId locale, std::uint32_t flags, std::optional<Date> today)
{
    for (const bool isLong : {false, true}) {
        // A failed attempt has consumed text and filled fields, so the second one needs a new
        // parser.
        DateParser parser(text, resolveLocale(locale), flags, today);
        if ((!isLong || parser.takeLongDate()) && parser.parse())
            return parser.getResult();
    }
    return std::nullopt;
}

} // namespace plat

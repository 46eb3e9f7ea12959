/*
 * Writes dates and times by filling in pictures such as "dd.MM.yyyy". For a date, tellDay first
 * expresses the day in the Gregorian or the locale's alternate calendar, by shifting the year or
 * through ICU. fillPicture then walks through the picture and asks a function of formatDate or
 * formatTime for the text of each run of letters. Names come from the locale's items, or from ICU
 * symbols in a shared cache where a calendar has its own months or a long month name stands beside
 * a day.
 */
#include "platform/locale/DateText.h"

#include "platform/files/Text.h"
#include "platform/locale/Cache.h"
#include "platform/locale/Days.h"
#include "platform/locale/Icu.h"

#include <unicode/calendar.h>
#include <unicode/dtfmtsym.h>
#include <unicode/smpdtfmt.h>

namespace plat {

// --- Calendars

namespace {

enum class Calendar { gregorian, japanese, taiwan, korean, hijri, thai, hebrew };

// A day, expressed in a particular calendar.
struct CalendarDay {
    int year = 0;
    int month = 0;
    int day = 0;
    std::size_t monthName = 0; // its place among the names
    // The eras are views of literals or of the names that getNames holds, so those must outlive
    // the day.
    std::u16string_view era;
    std::u16string_view longEra;
};

// The lists are empty if ICU failed, and their lengths differ by calendar, so an index has to be
// checked before use.
struct CalendarNames {
    std::vector<std::u16string> months; // in the form that is used with a day number
    std::vector<std::u16string> shortMonths;
    std::vector<std::u16string> eras;
};

} // namespace

static Calendar alternateCalendar(LocaleId locale)
{
    constexpr LocaleId taiwan = 0x0404;
    // This one depends on the whole locale and not just its language, so it is tested before the
    // switch.
    if (locale == taiwan)
        return Calendar::taiwan;
    switch (primaryLanguage(locale)) {
    case 0x01:
        return Calendar::hijri;
    case 0x0D:
        return Calendar::hebrew;
    case 0x11:
        return Calendar::japanese;
    case 0x12:
        return Calendar::korean;
    case 0x1E:
        return Calendar::thai;
    default:
        // For other languages the alternate calendar is thus the usual one.
        return Calendar::gregorian;
    }
}

// The calendars that share the Gregorian months have no name here.
static const char* icuName(Calendar calendar)
{
    return calendar == Calendar::japanese ? "japanese"
        : calendar == Calendar::hijri     ? "islamic-civil"
        : calendar == Calendar::hebrew    ? "hebrew"
                                          : "gregorian";
}

static CalendarNames makeNames(LocaleId id, Calendar calendar)
{
    UErrorCode status = U_ZERO_ERROR;
    // For a locale that ICU lacks, the names are English.
    icu::Locale locale = findIcuLocale(id).value_or(icu::Locale::getUS());
    locale.setKeywordValue("calendar", icuName(calendar), status);
    const icu::SimpleDateFormat format(icu::UnicodeString(), locale, status); // symbols made alone would be Gregorian
    CalendarNames names;
    requireIcuMemory(status);
    if (U_FAILURE(status))
        return names;

    // The symbols belong to `format`, so their texts are copied into the lists before it goes
    // away.
    const icu::DateFormatSymbols& symbols = *format.getDateFormatSymbols();
    std::int32_t count = 0;
    // `count` is captured by reference. Each getter below sets it while the argument is evaluated,
    // before the body of this function reads it.
    auto listOf = [&](const icu::UnicodeString* texts) {
        std::vector<std::u16string> list;
        std::transform(texts, texts + count, std::back_inserter(list), fromIcu);
        return list;
    };
    names.months = listOf(symbols.getMonths(count));
    names.shortMonths = listOf(symbols.getShortMonths(count));
    names.eras = listOf(symbols.getEras(count));
    return names;
}

static const CalendarNames& getNames(LocaleId locale, Calendar calendar)
{
    static Cache<std::pair<LocaleId, Calendar>, CalendarNames> cache;
    return cache.get({locale, calendar}, [&] { return makeNames(locale, calendar); });
}

static bool fillFromIcu(LocaleId locale, Calendar calendar, std::chrono::sys_days date, CalendarDay& day)
{
    // Calendars are costly to make and not to be shared.
    thread_local std::map<Calendar, std::unique_ptr<icu::Calendar>> calendars;
    // The variable may share its name with the namespace, because in front of "::" only namespaces
    // and types are looked up. A new entry is null, and it stays so after a failure, which makes
    // the next call try again.
    std::unique_ptr<icu::Calendar>& icu = calendars[calendar];
    UErrorCode status = U_ZERO_ERROR;
    if (!icu) {
        icu::Locale kind = icu::Locale::getRoot();
        kind.setKeywordValue("calendar", icuName(calendar), status);
        // In GMT the calendar's days begin at the same moment as those of sys_days.
        icu.reset(icu::Calendar::createInstance(*icu::TimeZone::getGMT(), kind, status));
    }
    requireIcuMemory(status);
    if (!icu)
        return false;
    icu->setTime(static_cast<double>(date.time_since_epoch().count()) * U_MILLIS_PER_DAY, status);
    day.year = icu->get(UCAL_YEAR, status);
    day.day = icu->get(UCAL_DATE, status);
    // ICU counts months from 0, which suits the lists of names, while `month` counts from 1.
    day.monthName = static_cast<std::size_t>(icu->get(UCAL_MONTH, status));
    day.month = static_cast<int>(day.monthName) + 1;
    const std::size_t era = static_cast<std::size_t>(icu->get(UCAL_ERA, status));
    requireIcuMemory(status);
    if (U_FAILURE(status) || day.year < 1)
        return false;

    if (calendar == Calendar::japanese) {
        const CalendarNames& names = getNames(locale, calendar);
        // An era beyond the list gets an empty name. ICU's one form serves as both the short and
        // the long one.
        day.era = day.longEra = era < names.eras.size() ? std::u16string_view(names.eras[era]) : u"";
    } else if (calendar == Calendar::hebrew) {
        // The name at index 5 is that of the month that only leap years have. In those years the month after it has
        // another name, which is the last in the list.
        const bool isLeapYear = (7 * day.year + 1) % 19 < 7;
        // In a common year ICU skips index 5, so the month at index 6 is the sixth and not the
        // seventh. Only the number is corrected, since the name is still found by ICU's index.
        if (!isLeapYear && day.monthName > 5)
            --day.month;
        if (isLeapYear && day.monthName == 6)
            day.monthName = 13;
    }
    return true;
}

static bool tellDay(LocaleId locale, Calendar calendar, Date date, CalendarDay& day)
{
    using namespace std::chrono_literals;
    std::optional<std::chrono::sys_days> days = toDays(date);
    if (!days)
        return false;

    // The Gregorian values are the starting point, and calendars with the same months change only
    // the year and the era.
    day.year = date.year;
    day.month = date.month;
    day.day = date.day;
    day.monthName = static_cast<std::size_t>(date.month - 1);
    switch (calendar) {
    case Calendar::gregorian:
        return true;
    case Calendar::taiwan:
        // 2024 becomes 113. 1911 would become 0, and such years are refused.
        day.year -= 1911;
        day.era = u"民國";
        day.longEra = u"中華民國";
        return day.year >= 1;
    case Calendar::korean:
        day.year += 2333;
        day.era = day.longEra = u"단기";
        return day.year >= 1;
    case Calendar::thai:
        day.year += 543;
        day.era = day.longEra = u"พ.ศ.";
        return day.year >= 1;
    case Calendar::japanese:
        // Years were counted by one era for each reign from this day on.
        if (*days < std::chrono::sys_days(1868y / 9 / 8))
            return false;
        return fillFromIcu(locale, calendar, *days, day);
    case Calendar::hijri:
    case Calendar::hebrew:
        return fillFromIcu(locale, calendar, *days, day);
    }
    return false;
}

// --- Pictures

static std::u16string digits(int value, std::size_t width)
{
    const std::u16string text = fromUtf8(std::to_string(value));
    // Numbers are padded but not cut: 5 in width 2 is "05", and 2024 stays whole.
    return text.size() < width ? std::u16string(width - text.size(), u'0') + text : text;
}

// Hebrew dates are written in letters: 24 is 20 and 4. The thousands of the year are omitted.
static std::u16string hebrewNumber(int value)
{
    constexpr std::pair<int, char16_t> letters[] = {{400, u'ת'}, {300, u'ש'}, {200, u'ר'}, {100, u'ק'}, {90, u'צ'},
        {80, u'פ'}, {70, u'ע'}, {60, u'ס'}, {50, u'נ'}, {40, u'מ'}, {30, u'ל'}, {20, u'כ'}, {10, u'י'}, {9, u'ט'},
        {8, u'ח'}, {7, u'ז'}, {6, u'ו'}, {5, u'ה'}, {4, u'ד'}, {3, u'ג'}, {2, u'ב'}, {1, u'א'}};
    std::u16string text;
    // 5784 leaves 784, which is written as 400, 300, 80 and 4. From 800 on, the letter for 400 is
    // used twice.
    value %= 1000;
    for (auto [worth, letter] : letters) {
        // 15 and 16 would begin a holy name, so they are 9 and 6, 9 and 7.
        if (worth == 10 && (value == 15 || value == 16))
            continue;
        for (; value >= worth; value -= worth)
            text += letter;
    }
    // A single letter has its mark behind it, several have a double mark before the last, and a
    // multiple of 1000 gives no text.
    if (text.size() == 1)
        return text += u'\u05F3';
    return text.empty() ? text : text.insert(text.size() - 1, 1, u'\u05F4');
}

// Passes each run of one letter to `field`, which returns false for unknown letters. Those and all other characters are
// literal text.
template <typename Field>
static std::u16string fillPicture(std::u16string_view picture, Field field)
{
    std::u16string result;
    for (std::size_t i = 0; i < picture.size();) {
        const char16_t unit = picture[i];
        if (unit == u'\'') {
            // Two quotes are one, also within a quoted text.
            if (picture.substr(i, 2) == u"''") {
                result += u'\'';
                i += 2;
                continue;
            }
            // A doubled quote is stepped over by one and its second half is added, so 'o''clock'
            // gives o'clock.
            for (++i; i < picture.size(); ++i) {
                if (picture[i] == u'\'' && picture.substr(i, 2) != u"''")
                    break;
                i += picture[i] == u'\'';
                result += picture[i];
            }
            // Steps over the closing quote. If there was none, the text up to the end was literal,
            // and the index beyond the end stops the outer loop.
            ++i;
            continue;
        }
        // A run that reaches the end of the picture gives npos, hence the minimum.
        const std::size_t count = std::min(picture.find_first_not_of(unit, i), picture.size()) - i;
        if (!field(unit, count, result))
            result.append(count, unit);
        i += count;
    }
    return result;
}

std::optional<std::u16string> formatDate(LocaleId locale, Date date, std::u16string_view picture, CalendarChoice choice)
{
    locale = resolveLocale(locale);
    Calendar calendar = choice == CalendarChoice::alternate ? alternateCalendar(locale) : Calendar::gregorian;
    CalendarDay day;
    // Fails for a locale without a name, a date that does not exist and one that the calendar
    // cannot express.
    if (localeName(locale).empty() || !tellDay(locale, calendar, date, day))
        return std::nullopt;

    bool isHebrew = calendar == Calendar::hebrew;
    bool countsEras = calendar == Calendar::japanese || calendar == Calendar::taiwan;
    bool hasOwnMonths = isHebrew || calendar == Calendar::hijri;
    // Hebrew letters cannot be padded, so the width is ignored there.
    auto number = [&](int value, std::size_t width) { return isHebrew ? hebrewNumber(value) : digits(value, width); };
    auto monthName = [&](bool isLong) {
        // The long name may be in another case beside a day: "5 января", but "январь".
        if (!hasOwnMonths && (!isLong || picture.find(u'd') == picture.npos)) {
            const LocaleItem first = isLong ? LocaleItem::monthNames : LocaleItem::shortMonthNames;
            return getLocaleItem(locale, first + (date.month - 1)).value_or(u"");
        }
        // The ICU lists have the form beside a day, and they are the only source for Hijri and
        // Hebrew months.
        const CalendarNames& names = getNames(locale, hasOwnMonths ? calendar : Calendar::gregorian);
        const auto& list = isLong ? names.months : names.shortMonths;
        return day.monthName < list.size() ? list[day.monthName] : std::u16string();
    };
    auto dayName = [&](bool isLong) {
        // ISO counts Monday as 1, so the index runs from 0 for Monday to 6 for Sunday. tellDay has
        // already made sure that the day exists.
        const int index = static_cast<int>(std::chrono::weekday(*toDays(date)).iso_encoding()) - 1;
        return getLocaleItem(locale, (isLong ? LocaleItem::dayNames : LocaleItem::shortDayNames) + index).value_or(u"");
    };

    return fillPicture(picture, [&](char16_t letter, std::size_t count, std::u16string& out) {
        switch (letter) {
        case u'd':
            // 5 March 2024 gives "5", "05", the short and the long name of Tuesday for one to four
            // letters.
            out += count <= 2 ? number(day.day, count) : dayName(count > 3);
            return true;
        case u'M':
            out += count <= 2 ? number(day.month, count) : monthName(count > 3);
            return true;
        // For 2005, "y" gives 5, "yy" gives 05 and longer runs give 2005. With eras, even "yy"
        // keeps all of 113.
        case u'y':
            // Eras begin anew before their years get long.
            out += number(count > 2 || countsEras ? day.year : day.year % 100, count <= 2 ? count : 1);
            return true;
        case u'g':
            // In the Gregorian calendar the era is empty, so the letters vanish instead of being
            // copied.
            out += count <= 2 ? day.era : day.longEra;
            return true;
        default:
            return false;
        }
    });
}

std::u16string getMonthNameBesideDay(LocaleId locale, int month)
{
    // The "d" makes formatDate choose the form beside a day, and the 1 that it writes is cut off
    // again. The fallback "1" leaves an empty name for an impossible month.
    return formatDate(locale, {2000, month, 1}, u"dMMMM").value_or(u"1").substr(1);
}

std::u16string getShortMonthNameBesideDay(LocaleId locale, int month)
{
    const std::vector<std::u16string>& names = getNames(resolveLocale(locale), Calendar::gregorian).shortMonths;
    // Month 0 wraps to a huge index and gets an empty name like any other outside the list.
    const auto index = static_cast<std::size_t>(month - 1);
    return index < names.size() ? names[index] : std::u16string();
}

std::optional<std::u16string> formatTime(LocaleId locale, TimeOfDay time, std::u16string_view picture)
{
    if (time.hour < 0 || time.hour > 23 || time.minute < 0 || time.minute > 59 || time.second < 0 || time.second > 59)
        return std::nullopt;
    // Without this text the call fails, even if the picture does not ask for it.
    std::optional<std::u16string> half = getLocaleItem(locale, time.hour < 12 ? LocaleItem::am : LocaleItem::pm);
    if (!half)
        return std::nullopt;
    return fillPicture(picture, [&](char16_t letter, std::size_t count, std::u16string& out) {
        // Longer runs count as two letters.
        const std::size_t width = std::min<std::size_t>(count, 2);
        switch (letter) {
        case u'h':
            // Hours run from 12 to 11: 0 gives 12, 12 gives 12 and 13 gives 1.
            out += digits((time.hour + 11) % 12 + 1, width);
            return true;
        case u'H':
            out += digits(time.hour, width);
            return true;
        case u'm':
            out += digits(time.minute, width);
            return true;
        case u's':
            out += digits(time.second, width);
            return true;
        case u't':
            // One letter gives just the first character, as "P" for "PM".
            out += half->substr(0, count == 1 ? 1 : half->npos);
            return true;
        default:
            return false;
        }
    });
}

} // namespace plat

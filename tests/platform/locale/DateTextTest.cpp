/*
 * Tests how dates and times are read and written per locale, and how far local time is from UTC.
 * Most tests are tables with a loop behind them: texts go through parseDate and parsed(), which
 * turns the number back into digits, pictures through formatDate and formatTime, and zone texts
 * through utcOffset. One test joins both directions and parses what was formatted. Refused input
 * appears in the tables as "no" or "none", or as a status of the zone.
 */
#include "platform/locale/DateText.h"

#include "platform/files/Text.h"
#include "platform/locale/Clock.h"

#include <chrono>

using namespace plat;

// What the parser found, as year-month-day and time.
static std::string parsed(
    std::u16string_view text, LocaleId locale, std::uint32_t flags = 0, std::optional<Date> today = {})
{
    std::optional<double> value = parseDate(text, locale, flags, today);
    if (!value)
        return "no";
    // Cut towards zero, because the fraction counts forward within the day even for negative
    // numbers. For -1.25 this gives day -1 and 0.25, which is 6:00 on 1899-12-29; rounding down
    // would give day -2.
    double days = std::trunc(*value);
    // Day 0 is 1899-12-30, so a time without a date is shown on that day.
    std::chrono::year_month_day ymd(
        std::chrono::sys_days(std::chrono::year(1899) / 12 / 30) + std::chrono::days(static_cast<int>(days)));
    // A time such as 16:05:09 has no exact fraction, so cutting could show a second less. Rounding
    // also reveals a parser that keeps parts of a second: 16:05:09.997 would come out as 16:05:10,
    // not as the expected 16:05:09.
    long seconds = std::lround(std::abs(*value - days) * 86400);
    char result[64];
    // The year isn't padded, so the year 100 is expected as "100-01-01".
    std::snprintf(result, sizeof result, "%d-%02u-%02u %02ld:%02ld:%02ld", static_cast<int>(ymd.year()),
        static_cast<unsigned>(ymd.month()), static_cast<unsigned>(ymd.day()), seconds / 3600, seconds / 60 % 60,
        seconds % 60);
    return result;
}

// The forms that are read, and those that are not. Formula literals of stored reports rely on the first group.
TEST(DateText, acceptedForms)
{
    constexpr LocaleId american = 1033;
    constexpr LocaleId british = 2057;
    constexpr LocaleId german = 1031;
    constexpr LocaleId austrian = 3079;
    // The order here is year, month, day, so 04/3/2 is 2 March 2004. With the year at the end the
    // month comes first, and 3/4/2004 is 4 March.
    constexpr LocaleId japanese = 1041;
    // "mar" is short for both Tuesday and March. In "mar 5 feb 2024" another word names the month,
    // so it is the weekday; in "5 mar 2024" it has to be the month.
    constexpr LocaleId spanish = 3082;
    // Begins with the year like Japanese, but with the year at the end it takes the day first.
    constexpr LocaleId swedish = 1053;
    // The refused rows mark where the parser must not guess. A bare 5 behind a date is no time,
    // while "4 pm" is one. A time zone is read behind 2004-01-31 but not behind 1/31/2004, and it
    // never shifts the result. A missing day becomes the first of the month, but a month without
    // day and year is refused. Names may come from the locale or from English, not from a third
    // language: "5 Mrz 2024" is read in German and refused in American.
    struct {
        LocaleId locale;
        const char16_t* text;
        // What parsed() must return, "no" for a text that has to be refused.
        const char* result;
    } const cases[] = {
        {american, u"1/31/2004", "2004-01-31 00:00:00"},
        {american, u" 01-31-2004 ", "2004-01-31 00:00:00"},
        {american, u"1.31.2004", "2004-01-31 00:00:00"},
        {american, u"1/31/2004 16:05\r\n", "2004-01-31 16:05:00"},
        {american, u"1 31 2004", "2004-01-31 00:00:00"},
        {american, u"2004-01-31", "2004-01-31 00:00:00"},
        {american, u"January 31, 2004", "2004-01-31 00:00:00"},
        {american, u"31 jan 2004", "2004-01-31 00:00:00"},
        {american, u"Jan. 31 2004", "2004-01-31 00:00:00"},
        {american, u"31-Jan-04", "2004-01-31 00:00:00"},
        {american, u"2004 January 31", "2004-01-31 00:00:00"},
        {american, u"January 2004", "2004-01-01 00:00:00"},
        {american, u"12/2004", "2004-12-01 00:00:00"},
        {american, u"1/31/2004 16:05", "2004-01-31 16:05:00"},
        {american, u"1/31/2004 4:05:09 PM", "2004-01-31 16:05:09"},
        {american, u"4:05:09 PM 1/31/2004", "2004-01-31 16:05:09"},
        {american, u"January 31, 2004 4 pm", "2004-01-31 16:00:00"},
        {american, u"1/31/2004 16.05", "2004-01-31 16:05:00"},
        {1030, u"31.1.2004 16.05.09", "2004-01-31 16:05:09"},
        {1040, u"31 gennaio 2004 16.05.09", "2004-01-31 16:05:09"},
        {german, u"2004-01-31T16:05:09", "2004-01-31 16:05:09"},
        {japanese, u"2004-1-31T16:05", "2004-01-31 16:05:00"},
        {american, u"2004-01-31T16:05Z", "2004-01-31 16:05:00"}, // whatever the time zone
        {german, u"2004-01-31T16:05:09.997Z", "2004-01-31 16:05:09"},
        {german, u"2004-01-31T16:05:09+01:00", "2004-01-31 16:05:09"},
        {american, u"2004-01-31 16:05:09 +0100", "2004-01-31 16:05:09"},
        {american, u"2004-01-31 16:05:09 UTC ", "2004-01-31 16:05:09"},
        {american, u"2004-01-31 16:05:09.997-05", "2004-01-31 16:05:09"},
        {american, u"2004-01-31 16:05:09.997", "2004-01-31 16:05:09"},
        {american, u"16:05", "1899-12-30 16:05:00"},
        {american, u"12:30 am", "1899-12-30 00:30:00"},
        {american, u"12:30 p.m.", "1899-12-30 12:30:00"},
        {american, u"PM 4:05", "1899-12-30 16:05:00"},
        {american, u"12/29/1899 6:00", "1899-12-29 06:00:00"},

        // The order is the locale's; an impossible month and day are tried the other way round.
        {british, u"3/4/2004", "2004-04-03 00:00:00"},
        {american, u"3/4/2004", "2004-03-04 00:00:00"},
        {japanese, u"04/3/2", "2004-03-02 00:00:00"},
        {japanese, u"3/4/2004", "2004-03-04 00:00:00"},
        {swedish, u"04-03-02", "2004-03-02 00:00:00"},
        {swedish, u"3/4 2004", "2004-04-03 00:00:00"}, // who writes "3 april 2004"
        {7177, u"03/04/2004", "2004-04-03 00:00:00"},
        {7177, u"03-APR-04", "2004-04-03 00:00:00"},
        {japanese, u"03-APR-04", "2004-04-03 00:00:00"}, // as other programs write English dates
        {4105, u"3 Apr 04", "2004-04-03 00:00:00"},
        {1038, u"04. ápr. 3.", "2004-04-03 00:00:00"},
        {1038, u"03-ápr.-04", "2004-04-03 00:00:00"},
        {american, u"31/1/2004", "2004-01-31 00:00:00"},
        {british, u"1/31/2004", "2004-01-31 00:00:00"},
        {german, u"31.12.2004", "2004-12-31 00:00:00"},
        {german, u"31. Dezember 2004", "2004-12-31 00:00:00"},
        {german, u"31 December 2004", "2004-12-31 00:00:00"},
        {1049, u"5 января 2004", "2004-01-05 00:00:00"},
        {1049, u"январь 2004", "2004-01-01 00:00:00"},
        {japanese, u"2004年1月31日", "2004-01-31 00:00:00"},
        {japanese, u"2004/1/31 午後4:05", "2004-01-31 16:05:00"},
        {1042, u"2004년 1월 31일 오후 4:05:09", "2004-01-31 16:05:09"},
        {1034, u"31/1/2004 4:05 p. m.", "2004-01-31 16:05:00"},
        {1025, u"٣١/١/٢٠٠٤", "2004-01-31 00:00:00"},

        // Names of weekdays, whatever day it was.
        {american, u"Monday, January 5, 2004", "2004-01-05 00:00:00"},
        {american, u"Sun 1/31/2004 4 pm", "2004-01-31 16:00:00"},
        {german, u"Di., 5. März 2024 14:05", "2024-03-05 14:05:00"},
        {german, u"5 March 2024, Tuesday", "2024-03-05 00:00:00"},
        {german, u"5. Mrz. 2024 14:05", "2024-03-05 14:05:00"},
        {american, u"5 Mrz 2024", "no"},
        {british, u"5 Sept 2024", "2024-09-05 00:00:00"},
        {german, u"15. Sept. 2024", "2024-09-15 00:00:00"},
        {1049, u"17 июн. 2024 г.", "2024-06-17 00:00:00"},
        {1049, u"05-фев-24", "2024-02-05 00:00:00"},
        {3073, u"15\u200F/9\u200F/2024، 2:30 م", "2024-09-15 14:30:00"}, // with marks of direction
        {1036, u"13-janv.-24", "2024-01-13 00:00:00"},
        {1036, u"13/janv./2024", "2024-01-13 00:00:00"},
        {german, u"5.-7.3.", "no"},
        {austrian, u"5. Jänner 2004", "2004-01-05 00:00:00"},
        {austrian, u"5. Januar 2004", "2004-01-05 00:00:00"}, // as in the rest of the language
        {austrian, u"5.1.2004, 16:05 Uhr", "2004-01-05 16:05:00"},
        {german, u"8 Uhr 30", "no"},
        {1045, u"5 marca 2004 r.", "2004-03-05 00:00:00"},
        {1045, u"05.03.2004r.", "2004-03-05 00:00:00"},
        {1036, u"1er mars 2004", "2004-03-01 00:00:00"},
        {1036, u"13-jui-04", "no"}, // June or July
        {2058, u"5 de marzo del 2004", "2004-03-05 00:00:00"},
        {spanish, u"mar 5 feb 2024", "2024-02-05 00:00:00"}, // "mar" is also March
        {spanish, u"mar, 5 mar 2024", "2024-03-05 00:00:00"},
        {spanish, u"5 mar 2024", "2024-03-05 00:00:00"},
        {spanish, u"mar 05/02/2024", "2024-02-05 00:00:00"},
        {japanese, u"2024/3/3 日曜日", "2024-03-03 00:00:00"},
        {japanese, u"2024年3月3日 14時5分", "2024-03-03 14:05:00"},
        {japanese, u"2024/3/3 午後2時", "2024-03-03 14:00:00"},
        {japanese, u"5時間", "no"}, // a duration
        {2052, u"2024年3月3日 下午2时05分09秒", "2024-03-03 14:05:09"},
        {1042, u"오후 2시 30분", "1899-12-30 14:30:00"},
        {japanese, u"2024年3月3日（日） 14:05", "2024-03-03 14:05:00"},
        {american, u"(Sun) 3/3/2024", "2024-03-03 00:00:00"},
        {american, u"3/3/2024 (Sun", "no"},
        {american, u"3/3/2024 (x)", "no"},
        {japanese, u"２０２４／３／５　１４：０５", "2024-03-05 14:05:00"},

        {american, u"1/1/00", "2000-01-01 00:00:00"},
        {american, u"1/1/100", "100-01-01 00:00:00"},
        {american, u"2/29/1900", "no"},
        {american, u"2/29/2000", "2000-02-29 00:00:00"},

        {american, u"", "no"},
        {american, u"5", "no"},
        {american, u"January", "no"},
        {american, u"Monday", "no"},
        {american, u"Monday 5:00", "no"},
        {american, u"Monday, Tuesday, January 5, 2004", "no"},
        {american, u"13/13/2004", "no"},
        {american, u"0/0/0", "no"},
        {american, u"1/1/10000", "no"},
        {american, u"1//31/2004", "no"},
        {american, u"1/31/2004/", "no"},
        {american, u"1/31/2004 5", "no"},
        {american, u"Jan Feb 2004", "no"},
        {american, u"24:00", "no"},
        {american, u"12:60", "no"},
        {american, u"13:00 AM", "no"},
        {american, u"1:2:3:4", "no"},
        {american, u"1:2:3.4.5", "no"},
        {american, u"2004-01-31T16", "no"},
        {american, u"2004-01-31T16:05:09+1", "no"},
        {american, u"2004-01-31 16:05-17:00", "no"},
        {american, u"1/31/2004 16:05:09Z", "no"},
        {american, u"31-01-2004T16:05", "no"},
        {american, u"10:00 11:00", "no"},
        {american, u"PM", "no"},
        {american, u"1/31/2004 x", "no"},
        {american, u"99999999999999999999/1/1", "no"},
    };
    for (const auto& [locale, text, result] : cases)
        EXPECT_EQ(parsed(text, locale), result) << locale << " " << toUtf8(text);
}

// What a locale writes, it also reads.
TEST(DateText, everyLocaleReadsWhatItWrites)
{
    int count = 0;
    // Tries all numbers up to 0x7FFF and skips those without a name.
    for (LocaleId locale = 1; locale < 0x8000; ++locale) {
        // They write signs between words, and months as "1-р сар".
        constexpr std::uint32_t dzongkha = 0x51, mongolian = 0x50;
        if (localeName(locale).empty() || primaryLanguage(locale) == dzongkha || primaryLanguage(locale) == mongolian)
            continue;
        ++count;
        auto itemOf = [&](LocaleItem item) { return getLocaleItem(locale, item).value_or(u""); };
        // An afternoon time, so a locale with a 12-hour clock must also write a marker that the
        // parser knows; without it 4:05:09 would come back.
        const std::u16string time = *formatTime(locale, {16, 5, 9}, itemOf(LocaleItem::timePicture));
        // Where this holds, the short date is written in the Hijri calendar and must still be read
        // as the Gregorian day, without dateflags::hijri. The cast below makes it the
        // CalendarChoice of value 0 or 1, so the test depends on the order of that enum.
        const bool isHijri = itemOf(LocaleItem::calendar) == u"6";
        for (int month = 1; month <= 12; ++month) {
            // The days run from 5 in January to 27 in December, exist in every month and never
            // equal the month's number. Up to April they are below 13, so a mix-up of day and
            // month gives another valid date and shows up as a wrong result.
            const Date date {2024, month, 3 + 2 * month};
            auto write = [&](std::u16string_view picture, CalendarChoice calendar = CalendarChoice::gregorian) {
                return formatDate(locale, date, picture, calendar).value();
            };
            // Adding 100 and dropping the first digit pads to two digits: 3 becomes 103 and then
            // "03".
            const std::string expected =
                "2024-" + std::to_string(100 + month).substr(1) + "-" + std::to_string(100 + date.day).substr(1);
            // The locale's own long and short dates, and three fixed pictures that put its names
            // of days and months into other orders.
            for (const std::u16string& written :
                {write(itemOf(LocaleItem::longDate)), write(u"dddd, d MMMM yyyy"), write(u"ddd d MMM yyyy"),
                    write(itemOf(LocaleItem::shortDate), CalendarChoice(isHijri)), write(u"ddd yyyy/MM/dd")}) {
                EXPECT_EQ(parsed(written + u" " + time, locale), expected + " 16:05:09")
                    << toUtf8(localeName(locale)) << ": " << toUtf8(written);
            }
        }
    }
    // Without this the test would pass even if no number had a name.
    EXPECT_GT(count, 200);
}

TEST(DateText, partsAndCalendarsOnRequest)
{
    // A flag drops the other part instead of refusing the text. If the part asked for is missing,
    // as in the third line, what remains is day 0 at midnight.
    EXPECT_EQ(parsed(u"1/31/2004 16:05", 1033, dateflags::dateOnly), "2004-01-31 00:00:00");
    EXPECT_EQ(parsed(u"1/31/2004 16:05", 1033, dateflags::timeOnly), "1899-12-30 16:05:00");
    EXPECT_EQ(parsed(u"16:05", 1033, dateflags::dateOnly), "1899-12-30 00:00:00");
    // 1 Ramadan 1445 is 11 March 2024. With the flag a year of two digits is completed in the
    // Hijri calendar as well, 45 to 1445, and a 13th month is refused.
    EXPECT_EQ(parsed(u"1/9/1445", 1025, dateflags::hijri), "2024-03-11 00:00:00");
    EXPECT_EQ(parsed(u"1/9/45", 1025, dateflags::hijri), "2024-03-11 00:00:00");
    EXPECT_EQ(parsed(u"30/13/1445", 1025, dateflags::hijri), "no");
    constexpr LocaleId persian = 1065, turkish = 1055;
    // Persian needs no flag, as the year tells the calendar: 1402 is taken as Persian, 2024 as
    // Gregorian.
    EXPECT_EQ(parsed(u"1402/12/15", persian), "2024-03-05 00:00:00");
    EXPECT_EQ(parsed(u"۱۴۰۲/۱۲/۳۰", persian), "no"); // which 1403 has
    EXPECT_EQ(parsed(u"2024/12/15", persian), "2024-12-15 00:00:00");
    // The capital dotted İ must match the small i of the month's name, which plain ASCII folding
    // doesn't do.
    EXPECT_EQ(parsed(u"1 NİSAN 2024", turkish), "2024-04-01 00:00:00");
    EXPECT_EQ(parsed(u"3/4", 1033), std::to_string(getLocalTime().date.year) + "-03-04 00:00:00");

    // A time with points is also a date, where times have colons. Which one it is depends on what is asked for.
    constexpr LocaleId bulgarian = 1026;
    EXPECT_EQ(parsed(u"10.05.07", bulgarian, dateflags::timeOnly), "1899-12-30 10:05:07");
    EXPECT_EQ(parsed(u"10.05", bulgarian, dateflags::timeOnly), "1899-12-30 10:05:00");
    EXPECT_EQ(parsed(u"10.05.07", bulgarian, dateflags::dateOnly), "2007-05-10 00:00:00");
    // Here the colon tells which part is the time, so the text with points is left to be the date
    // even though only the time is wanted.
    EXPECT_EQ(parsed(u"10.05.2007 8:30", bulgarian, dateflags::timeOnly), "1899-12-30 08:30:00");
    // Checks the number itself and not the text of parsed(): 29 December is -1, and the quarter of
    // a day for 6:00 increases the distance from zero.
    EXPECT_DOUBLE_EQ(*parseDate(u"12/29/1899 6:00", 1033), -1.25);
}

// A year of two digits lies 79 years back to 20 ahead, in whichever calendar, and a missing one is this one.
TEST(DateText, yearsFollowTheDay)
{
    // For 2025 the range is 1946 to 2045, so 45 lies ahead and 46 behind; a year later 46 is ahead
    // too. In Thailand 2025 is 2568, so the range ends with 2588, and 89 becomes 2489, which is
    // 1946. An English form such as 31-Jul-24 keeps the Gregorian year even there.
    constexpr LocaleId american = 1033, thai = 1054, arabic = 1025;
    const struct {
        LocaleId locale;
        std::u16string_view text;
        // Passed to the parser as 1 June of this year, so that the results don't change with the
        // clock.
        int thisYear;
        std::string_view result;
        std::uint32_t flags = 0;
    } cases[] = {
        {american, u"7/31/45", 2025, "2045-07-31"}, {american, u"7/31/46", 2025, "1946-07-31"},
        {american, u"7/31/46", 2026, "2046-07-31"}, {american, u"31 Dec 05", 1990, "2005-12-31"},
        {american, u"31 Dec", 1990, "1990-12-31"}, {american, u"2/29", 2028, "2028-02-29"},
        {american, u"2/29", 2027, "no"}, {thai, u"31/7/88", 2025, "2045-07-31"}, // 2588
        {thai, u"31/7/89", 2025, "1946-07-31"}, {thai, u"31-Jul-24", 2025, "2024-07-31"},
        {arabic, u"1/9/65", 2024, "2043-08-07", dateflags::hijri}, // 1465
        {arabic, u"1/9/66", 2024, "1947-07-19", dateflags::hijri}, // 1366
    };
    // Compares only as many characters as the row has, which leaves out the time and also works
    // for "no".
    for (const auto& [locale, text, thisYear, result, flags] : cases)
        EXPECT_EQ(parsed(text, locale, flags, Date {thisYear, 6, 1}).substr(0, result.size()), result) << toUtf8(text);
}

TEST(DateText, pictures)
{
    // Text in single quotes is copied and a doubled quote stands for one, inside or outside of
    // them. Russian months change their form beside a day: "5 января", but "январь 2004".
    struct {
        LocaleId locale;
        Date date;
        const char16_t* picture;
        // The alternate calendar is the locale's other way to count years: 2004 is Heisei 16 in
        // Japan, 4337 in Korea and 2547 in Thailand. American English has none and keeps 2004.
        CalendarChoice calendar;
        // "none" stands for an empty result: a day that doesn't exist, an unknown locale, or a
        // date before the first era, such as the last day of 1911 in Taiwan.
        const char16_t* text;
    } const cases[] = {
        {1033, {2004, 1, 5}, u"dddd, MMMM d, yyyy", CalendarChoice::gregorian, u"Monday, January 5, 2004"},
        {1033, {2004, 1, 5}, u"ddd dd MMM MM yy y 'd''M' ''", CalendarChoice::gregorian, u"Mon 05 Jan 01 04 4 d'M '"},
        {1031, {2004, 3, 5}, u"d. MMM yyyy", CalendarChoice::gregorian, u"5. Mär 2004"},
        {1049, {2004, 1, 5}, u"d MMMM", CalendarChoice::gregorian, u"5 января"},
        {1049, {2004, 1, 5}, u"MMMM yyyy", CalendarChoice::gregorian, u"январь 2004"},
        {17, {2004, 1, 5}, u"gg y", CalendarChoice::alternate, u"平成 16"},
        {17, {2019, 5, 1}, u"gggg yy MMMM dddd", CalendarChoice::alternate, u"令和 01 5月 水曜日"},
        {1028, {2024, 1, 5}, u"gg yy M", CalendarChoice::alternate, u"民國 113 1"},
        {1042, {2004, 1, 5}, u"yyyy", CalendarChoice::alternate, u"4337"},
        {30, {2004, 1, 5}, u"yyyy yy", CalendarChoice::alternate, u"2547 47"},
        {1025, {2024, 3, 11}, u"d M yyyy MMMM", CalendarChoice::alternate, u"1 9 1445 رمضان"},
        {13, {2024, 3, 11}, u"d MMMM yyyy", CalendarChoice::alternate, u"א׳ אדר ב׳ תשפ״ד"},
        {13, {2023, 9, 30}, u"dd MMMM", CalendarChoice::alternate, u"ט״ו תשרי"},
        {1033, {2004, 1, 5}, u"yyyy", CalendarChoice::alternate, u"2004"},
        {17, {1868, 9, 7}, u"y", CalendarChoice::alternate, u"none"},
        {1028, {1911, 12, 31}, u"y", CalendarChoice::alternate, u"none"},
        {1033, {2003, 2, 29}, u"d", CalendarChoice::gregorian, u"none"},
        {0x3FF, {2003, 2, 1}, u"d", CalendarChoice::gregorian, u"none"},
    };
    for (const auto& [locale, date, picture, calendar, text] : cases)
        EXPECT_EQ(formatDate(locale, date, picture, calendar).value_or(u"none"), text) << locale << toUtf8(picture);

    // On the 12-hour clock the hour after midnight is 12, not 0. Below, a single t keeps just the
    // first letter of the marker.
    EXPECT_EQ(formatTime(1033, {0, 5, 9}, u"h:mm:ss tt"), u"12:05:09 AM");
    EXPECT_EQ(formatTime(1033, {16, 5, 9}, u"HH'h'mm t"), u"16h05 P");
    EXPECT_EQ(formatTime(1033, {24, 0, 0}, u"H"), std::nullopt);
}

TEST(Clock, offsetsOnBothSidesOfSummerTime)
{
    // The rules name month, week and weekday: M3.2.0 is the second Sunday of March, and week 5
    // means the last one. The change is at 2:00 unless a time follows the slash.
    constexpr auto newYork = u"EST5EDT,M3.2.0,M11.1.0";
    constexpr auto berlin = u"CET-1CEST,M3.5.0,M10.5.0/3";
    // Summer time runs over the new year here, so its start in October comes after its end in
    // April. 1 January must give 11 hours, 1 July 10.
    constexpr auto sydney = u"AEST-10AEDT,M10.1.0,M4.1.0/3";
    // The times are local, on both sides of a change. An hour that occurs twice in autumn counts
    // as summer time: New York's 1:59 on 3 November gives 240, not 300. J60 doesn't count 29
    // February, so that change falls on 1 March in a leap year too.
    struct {
        const char16_t* zone;
        Date date;
        TimeOfDay time;
        // What has to be added to local time to get UTC, so it is positive west of Greenwich: 5
        // hours for New York are 300, and Berlin has -60.
        int minutes;
    } const cases[] = {
        {newYork, {2024, 1, 15}, {12, 0, 0}, 300}, {newYork, {2024, 3, 10}, {1, 59, 59}, 300},
        {newYork, {2024, 3, 10}, {3, 0, 0}, 240}, {newYork, {2024, 11, 3}, {1, 59, 0}, 240},
        {newYork, {2024, 11, 3}, {2, 0, 0}, 300}, {berlin, {2024, 3, 31}, {1, 59, 0}, -60},
        {berlin, {2024, 3, 31}, {3, 0, 0}, -120}, {berlin, {2024, 10, 27}, {2, 59, 0}, -120},
        {berlin, {2024, 10, 27}, {3, 0, 0}, -60}, {sydney, {2024, 1, 1}, {0, 0, 0}, -660},
        {sydney, {2024, 7, 1}, {0, 0, 0}, -600}, {u"<+0530>-5:30", {2024, 7, 1}, {0, 0, 0}, -330},
        {u"UTC0", {1, 1, 1}, {0, 0, 0}, 0}, {u"AAA3BBB2:30,J60/0,300", {2024, 2, 29}, {23, 59, 0}, 180},
        {u"AAA3BBB2:30,J60/0,300", {2024, 3, 1}, {0, 0, 0}, 150},
        {u"<-02>2<-01>,M3.5.0/-1,M10.5.0/0", {2024, 3, 30}, {23, 0, 0}, 60}, // changes on the evening before
    };
    for (const auto& [zone, date, time, expected] : cases) {
        // No zone has this offset, so a result that was never written can't pass.
        std::int32_t minutes = 9999;
        EXPECT_EQ(utcOffset(zone, date, time, minutes), ZoneStatus::ok) << toUtf8(zone);
        EXPECT_EQ(minutes, expected) << toUtf8(zone) << " " << date.month << "/" << date.day;
    }
}

TEST(Clock, tellsWhatIsWrongWithAZone)
{
    // The rows with a wrong rule use the first value beyond the range: month 13, week 6, weekday
    // 7, hour 168 and minute 60. A single blank at the end already spoils the text.
    struct {
        const char16_t* zone;
        // Years 1 to 9999 are valid; the test above uses year 1.
        int year;
        ZoneStatus status;
    } const cases[] = {
        {u"", 2024, ZoneStatus::badText},
        {u"Europe/Berlin", 2024, ZoneStatus::badText},
        {u"EST", 2024, ZoneStatus::badText},
        {u"EST5EDT", 2024, ZoneStatus::badText}, // the rules are missing
        {u"EST5EDT,M3.2.0,M11.1.0 ", 2024, ZoneStatus::badText},
        {u"EST5", 0, ZoneStatus::badYear},
        {u"EST5", 10000, ZoneStatus::badYear},
        {u"EST5EDT,M13.2.0,M11.1.0", 2024, ZoneStatus::badMonth},
        {u"EST5EDT,M3.6.0,M11.1.0", 2024, ZoneStatus::badWeek},
        {u"EST5EDT,M3.2.7,M11.1.0", 2024, ZoneStatus::badDayOfWeek},
        {u"EST5EDT,M3.2.0/168,M11.1.0", 2024, ZoneStatus::badHour},
        {u"EST5EDT,M3.2.0/2:60,M11.1.0", 2024, ZoneStatus::badMinute},
    };
    for (const auto& [zone, year, status] : cases) {
        std::int32_t minutes = 7;
        EXPECT_EQ(utcOffset(zone, {year, 1, 1}, {}, minutes), status) << toUtf8(zone);
        // A failure must leave the caller's value alone, here the 7 from above.
        EXPECT_EQ(minutes, 7);
    }
}

TEST(Clock, theMachinesZoneIsUnderstood)
{
    std::int32_t minutes = 0;
    // Comes before the changes to TZ, since it checks the zone the machine really has, whichever
    // that is.
    EXPECT_EQ(utcOffset(timeZoneText(), {2024, 1, 1}, {}, minutes), ZoneStatus::ok) << toUtf8(timeZoneText());
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
    EXPECT_EQ(timeZoneText(), u"CET-1CEST,M3.5.0,M10.5.0/3");
    setenv("TZ", "CET-1CEST", 1);
    // A summer time without rules gets the American ones. utcOffset refuses such a text, so the
    // rules must be added before it is passed on.
    EXPECT_EQ(timeZoneText(), u"CET-1CEST,M3.2.0,M11.1.0");
    setenv("TZ", "No/Such", 1);
    // A name that can't be resolved gives UTC and not an empty text, which utcOffset would refuse.
    EXPECT_EQ(timeZoneText(), u"UTC0");
    unsetenv("TZ");
}

#pragma once

#include "platform/locale/Locale.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// Formatting and parsing of dates and times in a locale's conventions.
namespace plat {

struct Date {
    int year = 0; // in the proleptic Gregorian calendar
    int month = 1;
    int day = 1;
};

struct TimeOfDay {
    int hour = 0;
    int minute = 0;
    int second = 0;
};

enum class CalendarChoice {
    gregorian,
    alternate, // the locale's other calendar: Japanese eras, Taiwan, Korea, Thailand, Hijri, Hebrew; else Gregorian
};

// Formats by a pattern of d, dd, ddd, dddd, M to MMMM, y, yy, yyyy, gg and gggg, with literal text in quotes. Returns
// nothing if the calendar can't represent the date.
std::optional<std::u16string> formatDate(
    LocaleId, Date, std::u16string_view picture, CalendarChoice = CalendarChoice::gregorian);
// Beside a day, some languages put the name of a month into another case: "5 января", but "январь".
std::u16string getMonthNameBesideDay(LocaleId, int month);
std::u16string getShortMonthNameBesideDay(LocaleId, int month); // "Sept" in Britain, where the month alone is "Sep"
// Formats by a pattern of h, hh, H, HH, m, mm, s, ss, t and tt.
std::optional<std::u16string> formatTime(LocaleId, TimeOfDay, std::u16string_view picture);

// The flags of parseDate.
namespace dateflags {
inline constexpr std::uint32_t timeOnly = 0x1; // returns only the time; midnight if the text has none
inline constexpr std::uint32_t dateOnly = 0x2; // returns only the date; day 0 if the text has none
inline constexpr std::uint32_t hijri = 0x8; // the numbers are of the Hijri calendar
inline constexpr std::uint32_t noUserOverrides = 0x80000000;
} // namespace dateflags

// Parses a date, a time or both. It accepts numbers in the locale's order separated by "/", "-", ".", "," or blanks,
// names of months and weekdays in the locale's language or in English, and a time with ":" or with AM or PM. It also
// reads what the locale writes: long dates, times with points, and its own calendar (DateStyle.h). The weekday isn't
// checked. A missing year is that of `today`, which is the clock's if it isn't given, and two digits mean one from 79
// years before it to 20 years after. The result counts days from 30 December 1899, with the time as a fraction that
// counts forwards even before that day. A time without a date is on day 0.
std::optional<double> parseDate(
    std::u16string_view text, LocaleId, std::uint32_t flags = 0, std::optional<Date> today = {});

} // namespace plat

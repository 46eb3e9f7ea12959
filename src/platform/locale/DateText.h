#pragma once

#include "platform/locale/Locale.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// Dates and times as people write them.
namespace plat {

struct Date {
    int year = 0; // Gregorian, also before its time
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

// By a picture of d, dd, ddd, dddd, M to MMMM, y, yy, yyyy, gg and gggg with quoted text between. Nothing when the
// date can't be told in that calendar.
std::optional<std::u16string> formatDate(
    LocaleId, Date, std::u16string_view picture, CalendarChoice = CalendarChoice::gregorian);
// By a picture of h, hh, H, HH, m, mm, s, ss, t and tt.
std::optional<std::u16string> formatTime(LocaleId, TimeOfDay, std::u16string_view picture);

// Bits of parseDate.
namespace dateflags {
inline constexpr std::uint32_t timeOnly = 0x1; // the time alone is answered, midnight when the text has none
inline constexpr std::uint32_t dateOnly = 0x2; // the date alone is answered, day 0 when the text has none
inline constexpr std::uint32_t hijri = 0x8; // the numbers are of the Hijri calendar
inline constexpr std::uint32_t noUserOverrides = 0x80000000;
} // namespace dateflags

// Date, time or both: numbers in the locale's order with "/", "-", ".", "," or blanks between, names of months in the
// locale's language or in English, a time with ":" or with AM and PM. Years of two digits are 1930 to 2029; a missing
// year is this one. The result counts days from 30 December 1899, with the time as fraction, which counts forwards
// also before that day. A time alone is of day 0.
std::optional<double> parseDate(std::u16string_view text, LocaleId, std::uint32_t flags = 0);

} // namespace plat

#pragma once

#include "ktlib/calendar/KTCalendar.h"

// The units in which formulas count dates and times.
enum class FLInterval : std::uint8_t { year, quarter, month, dayOfYear, day, weekday, week, hour, minute, second };

// The names are "yyyy", "q", "m", "y", "d", "w", "ww", "h", "n" and "s".
std::optional<FLInterval> findInterval(std::u16string_view name);
constexpr bool isTimeInterval(FLInterval interval) { return interval >= FLInterval::hour; }

enum class FLFirstWeek : std::int32_t { withFirstOfJanuary = 1, withFourDays = 2, full = 3 };

// Moves a date-time, of which either part may be missing; a missing part stays so. The last days of long months become
// the last day of a shorter one. Returns false if the date would leave the years 1 to 9999.
bool addIntervals(FLInterval, std::int64_t count, KTDate&, KTTime&);

// Counts the boundaries of years, months, hours and so on between two date-times; weekdays count whole weeks. Returns 0
// if a needed part is missing.
std::int64_t countIntervals(
    FLInterval, KTDate fromDate, KTTime fromTime, KTDate toDate, KTTime toTime, std::int32_t firstDayOfWeek = 1);

// Returns the year, the week of the year, the minute of the hour and so on. Weekdays count from the first day of the
// week, 1 for Sunday. A missing part gives 0.
std::int32_t getDatePart(
    FLInterval, KTDate, KTTime, std::int32_t firstDayOfWeek = 1, FLFirstWeek = FLFirstWeek::withFirstOfJanuary);

#pragma once

#include "platform/locale/DateText.h"

#include <chrono>

namespace plat {

struct LocalTime {
    Date date;
    TimeOfDay time;
    int millisecond = 0;
};

LocalTime getLocalTime();
LocalTime toLocalTime(std::chrono::sys_time<std::chrono::milliseconds>);

// Returns the machine's time zone with its daylight saving rules, such as "EST5EDT,M3.2.0,M11.1.0". Reports store these
// texts.
std::u16string timeZoneText();

enum class ZoneStatus : std::uint32_t {
    ok = 0,
    badText = 1,
    badYear = 2, // outside 1 to 9999
    badMonth = 3,
    badWeek = 4, // of the month, outside 1 to 5
    badDayOfWeek = 5, // outside 0 to 6
    badHour = 6,
    badMinute = 7,
};

enum class ClockKind : bool { local, utc };

// Computes the minutes to add to local time to get UTC, such as 300 for New York in winter. The moment is told by
// either clock. `minutes` is unchanged on failure.
ZoneStatus utcOffset(
    std::u16string_view zone, Date, TimeOfDay, std::int32_t& minutes, ClockKind toldBy = ClockKind::local);

} // namespace plat

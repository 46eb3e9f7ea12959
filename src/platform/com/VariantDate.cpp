/*
 * Translates between a signed count of days and calendar fields. Both directions count from the
 * same day zero and refuse years outside 100 to 9999.
 */
#include "platform/com/VariantDate.h"

#include <chrono>

namespace plat {

static constexpr std::chrono::sys_days dayZero = std::chrono::year(1899) / 12 / 30;
static constexpr int secondsOfDay = 86400;

static bool isYearInRange(int year) { return year >= 100 && year <= 9999; }

bool toCalendar(VariantDate value, Date& date, TimeOfDay& time)
{
    using namespace std::chrono;
    if (!(std::fabs(value.days) < 4e6)) // not a number fails too
        return false;
    double whole = std::trunc(value.days);
    // The fraction counts forwards on either side of day zero: -2.5 splits into day -2 and 43200
    // seconds, which is 12:00.
    auto seconds = static_cast<int>(std::lround(std::fabs(value.days - whole) * secondsOfDay));
    // Rounding can reach a full day: 1.999999 gives 86400 seconds and becomes midnight of day 2.
    if (seconds == secondsOfDay) {
        seconds = 0;
        whole += 1;
    }
    const year_month_day day = dayZero + days(static_cast<int>(whole));
    if (!isYearInRange(static_cast<int>(day.year())))
        return false;
    date = {static_cast<int>(day.year()), static_cast<int>(static_cast<unsigned>(day.month())),
        static_cast<int>(static_cast<unsigned>(day.day()))};
    time = {seconds / 3600, seconds / 60 % 60, seconds % 60};
    return true;
}

std::optional<VariantDate> fromCalendar(const Date& date, const TimeOfDay& time)
{
    if (!isYearInRange(date.year) || date.month < 1 || date.day < 1 || time.hour < 0 || time.hour > 23
        || time.minute < 0 || time.minute > 59 || time.second < 0 || time.second > 59)
        return {};
    const std::chrono::year_month_day day = std::chrono::year(date.year) / date.month / date.day;
    // Catches days that the month doesn't have, such as 31 April.
    if (!day.ok())
        return {};
    const double whole = (std::chrono::sys_days(day) - dayZero).count();
    const double fraction = static_cast<double>(time.hour * 3600 + time.minute * 60 + time.second) / secondsOfDay;
    // Moves away from zero, as toCalendar() expects: day -2 at 12:00 is -2.5.
    return VariantDate {whole < 0 ? whole - fraction : whole + fraction};
}

} // namespace plat

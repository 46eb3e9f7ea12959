#pragma once

#include "platform/locale/DateText.h"

namespace plat {

// A point in time as hosts get it: days since 30 December 1899 with the time of day as fraction. Before that day
// the fraction still counts forwards: -1.25 is 29 December 1899, 06:00.
struct VariantDate {
    double days = 0;
    auto operator<=>(const VariantDate&) const = default;
};

// These convert for the years 100 to 9999 of the proleptic Gregorian calendar, and fail for other years and for invalid
// days. The time is rounded to the nearest second.
bool toCalendar(VariantDate value, Date& date, TimeOfDay& time);
std::optional<VariantDate> fromCalendar(const Date& date, const TimeOfDay& time = {});

} // namespace plat

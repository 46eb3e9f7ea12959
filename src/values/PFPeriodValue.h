#pragma once

#include "ktlib/calendar/KTPeriods.h"
#include "values/RDFieldFormatInstance.h"
#include "values/RDValueType.h"

// When records are grouped by periods of a date or time, a group's value is the first or last moment of its period.

// The bytes of a date, a time or both, as their type lays them out.
struct PFPeriodValue {
    std::array<std::int32_t, 2> parts {};
    std::size_t size = 0; // 0: values of the type have no periods
};

enum class PFPeriodEnd { first, last };

// Whether the format hides the parts that a period makes meaningless, such as the day for a month.
enum class PFPeriodFormat { keep, hideParts };

// The condition is a DateTimePeriodKind for date-times, otherwise the period kind of the value's type. With hideParts,
// the caller's format is changed to show only the parts that identify the period.
PFPeriodValue makeDateTimeGroupValue(const void* value, RDValueType, std::uint16_t condition, RDFieldFormatInstance&,
    PFPeriodEnd = PFPeriodEnd::first, PFPeriodFormat = PFPeriodFormat::keep);

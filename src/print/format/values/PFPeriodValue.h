#pragma once

#include "formulas/base/FLCodes.h"
#include "ktlib/calendar/KTPeriods.h"
#include "reportdef/format/instances/RDFieldFormatInstance.h"

#include <array>
#include <cstddef>

// Records that are grouped by periods of a date or time have one value for each group: an end of the period.

// The bytes of a date, a time or both, as their type lays them out.
struct PFPeriodValue {
    std::array<std::int32_t, 2> parts {};
    std::size_t size = 0; // 0: values of the type have no periods
};

enum class PFPeriodEnd { first, last };

// What a period makes meaningless: the day of a month, the seconds of a minute.
enum class PFPeriodFormat { keep, hideParts };

// The condition is a DateTimePeriodKind for date-times, else that of the type of the value. The format, which is the
// caller's own, learns to show only what the period says.
PFPeriodValue makeDateTimeGroupValue(const void* value, RDValueType, std::uint16_t condition, RDFieldFormatInstance&,
    PFPeriodEnd = PFPeriodEnd::first, PFPeriodFormat = PFPeriodFormat::keep);

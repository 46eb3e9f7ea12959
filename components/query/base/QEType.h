#pragma once

#include "ktlib/calendar/KTCalendar.h"
#include "platform/com/Variant.h"

// The type of a field, parameter or property. The values are stored in sessions. Up to 15 they equal the report
// engine's value types; it has none above that.
enum class QEType : std::uint32_t {
    int8 = 0,
    uint8 = 1,
    int16 = 2,
    uint16 = 3,
    int32 = 4,
    uint32 = 5,
    number = 6, // a floating-point number
    currency = 7,
    boolean = 8,
    date = 9,
    time = 10,
    string = 11,
    memo = 13, // a text of any length
    blob = 14,
    dateTime = 15,
    decimal = 16, // exact
    int64 = 17,
    uint64 = 18,
    single = 19, // a floating-point number in single precision
    pointer = 100,
    object = 101,
    unknown = 255,
};

namespace qe {
inline constexpr std::uint32_t longestText = 0x1FFFE; // bytes of a string field at most, with its end mark
}

QEType QETypeOf(plat::VariantType); // the by-reference bit doesn't matter

// A date, a time of day or both. The part that a type lacks is "none".
struct QEMoment {
    KTDate date = noDate;
    KTTime time = noTime;
    std::uint32_t nanoseconds = 0;
    bool operator==(const QEMoment&) const = default;
};

#pragma once

#include "ktlib/calendar/KTCalendar.h"
#include "ktlib/objects/KTRef.h"
#include "reportdef/Forward.h"
#include "reportdef/fieldmgr/values/RDTypedValue.h"

// A value is passed around as the address of its bytes, in the layout of its type (see RDValueBytes). A null pointer is
// a null value. Only a value that must outlive its record is copied, into RDValueBytes or a DSCachedDataValue.

inline std::u16string_view textOfValue(const void* value) { return static_cast<const char16_t*>(value); }

// Returns the bytes that a value takes: texts with their terminating 0, and 0 for null values and pictures.
std::size_t getValueLength(RDValueType, const void* value);
RDValueBytes copyValue(RDValueType, const void* value);
// Returns the value as one of another type: numbers, texts, and dates with or without a time. A date gets the given
// one. A null is empty. Returns nothing for types of other kinds.
std::optional<RDValueBytes> convertValue(RDValueType from, const void* value, RDValueType to, KTTime time = 0);
KTRef<FLDataValue> makeDataValue(FLField&, const void* value); // null for a null value

// Returns the constant that replaces a null: zero, "no date" or an empty text. Pictures have none.
const void* getDefaultFieldValue(RDValueType);

// When a Boolean field begins a new group.
enum class DSBooleanCondition : std::uint32_t {
    anyChange = 0,
    toYes = 1,
    toNo = 2,
    everyYes = 3,
    everyNo = 4,
    nextIsYes = 5,
    nextIsNo = 6,
};
// With a condition other than anyChange this is no order: it returns -1 when `b` begins a new group after `a`, else 0.
int compareBooleans(std::int16_t a, std::int16_t b, DSBooleanCondition);

// Returns the condition under which only equal values of the type compare equal.
std::uint32_t getFinestCondition(RDValueType);
// Returns -1, 0 or 1 in ascending order, with nulls first. The condition is that of a group: a period for dates and
// times, a DSBooleanCondition for Booleans.
int compareValues(const void* a, const void* b, RDValueType, std::uint32_t condition, KTCase);
inline int compareValues(const void* a, const void* b, RDValueType type, KTCase letterCase)
{
    return compareValues(a, b, type, getFinestCondition(type), letterCase);
}

// Every value of a fixed size has a double in the same order, from which it can be restored. For numeric types that is
// the value in hundredths.
double toOrderedNumber(RDValueType, const void* value);
void fromOrderedNumber(RDValueType, double, RDValueBytes& value);

// Returns the RDGroupOptions::GroupCode that an order formula means by its result.
std::int32_t toGroupCode(double hundredths);

inline bool isBitSet(const std::byte* bits, std::size_t index)
{
    return (std::to_integer<unsigned>(bits[index / 8]) >> (index % 8) & 1) != 0;
}
inline void setBit(std::byte* bits, std::size_t index) { bits[index / 8] |= std::byte {1} << (index % 8); }
inline void clearBit(std::byte* bits, std::size_t index) { bits[index / 8] &= ~(std::byte {1} << (index % 8)); }

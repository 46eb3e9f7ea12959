/*
 * Turns the stored bytes of a field into the automation value handed to a host, choosing the
 * variant's type by the field's type and, for some integers, by the value itself.
 */
#include "reportdef/fieldmgr/values/RDFieldVariant.h"

#include "ktlib/automation/KTVariant.h"
#include "ktlib/base/KTNumber.h"
#include "values/PFFormattedValue.h"

using plat::Variant;

// Hosts get integers in the narrow type, unless the value doesn't fit.
template <typename Narrow, typename Wide, typename Stored>
static Variant integerToVariant(Stored value)
{
    // in_range compares correctly across signedness, which a plain comparison would not: a
    // negative number is never taken for a large unsigned one.
    return std::in_range<Narrow>(value) ? Variant(static_cast<Narrow>(value)) : Variant(static_cast<Wide>(value));
}

Variant fieldValueToVariant(RDValueType type, const void* value)
{
    if (!value)
        return {};
    switch (type) {
    case RDValueType::int8s:
        // The usual type is unsigned here, so 5 stays in 8 bits while -5 goes out in 16.
        return integerToVariant<std::uint8_t, std::int16_t>(readValue<std::int8_t>(value));
    case RDValueType::int8u:
        return readValue<std::uint8_t>(value);
    case RDValueType::int16s:
        return readValue<std::int16_t>(value);
    case RDValueType::int16u:
        return integerToVariant<std::int16_t, std::int32_t>(readValue<std::uint16_t>(value));
    case RDValueType::int32s:
        return readValue<std::int32_t>(value);
    case RDValueType::int32u:
        // No 32-bit signed integer holds 3000000000, so it goes out as a double, which is exact
        // for any 32-bit value.
        return integerToVariant<std::int32_t, double>(readValue<std::uint32_t>(value));
    case RDValueType::number:
    case RDValueType::currency:
        // Fields keep hundredths: a stored 1250 reaches the host as 12.5.
        return HundredthsToNumber(readValue<double>(value));
    case RDValueType::boolean:
        return readValue<std::int16_t>(value) != 0;
    case RDValueType::date:
        return dateToVariant(readValue<KTDate>(value));
    case RDValueType::time:
        return timeToVariant(readValue<KTTime>(value));
    case RDValueType::dateTime: {
        auto [date, time] = readValue<std::array<std::int32_t, 2>>(value);
        return dateTimeToVariant(date, time);
    }
    case RDValueType::string:
        return std::u16string_view(static_cast<const char16_t*>(value));
    default:
        return {};
    }
}

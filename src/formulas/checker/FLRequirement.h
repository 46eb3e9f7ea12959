#pragma once

#include "formulas/base/FLTypes.h"
#include "messages/formulas.h"

#include <initializer_list>

class FLTypeSet {
public:
    constexpr FLTypeSet() = default;
    constexpr FLTypeSet(std::initializer_list<FLType> types)
    {
        for (const FLType type : types)
            m_bits |= 1U << static_cast<std::uint32_t>(type);
    }

    static constexpr FLTypeSet between(FLType first, FLType last) // both included
    {
        FLTypeSet set;
        for (auto type = static_cast<std::uint32_t>(first); type <= static_cast<std::uint32_t>(last); ++type)
            set.m_bits |= 1U << type;
        return set;
    }

    constexpr bool contains(FLType type) const { return m_bits >> static_cast<std::uint32_t>(type) & 1; }

private:
    std::uint32_t m_bits = 0;
};

// The message for an operand that lacks the required type, indexed by that type.
inline constexpr std::array<KTCode, 30> typeMessages {codes::errorInParseTree, codes::numberRequired,
    codes::currencyRequired, codes::booleanRequired, codes::dateRequired, codes::timeRequired, codes::dateTimeRequired,
    codes::stringRequired, codes::errorInParseTree, codes::numberRangeRequired, codes::currencyRangeRequired,
    codes::dateRangeRequired, codes::timeRangeRequired, codes::dateTimeRangeRequired, codes::stringRangeRequired,
    codes::numberArrayRequired, codes::currencyArrayRequired, codes::booleanArrayRequired, codes::dateArrayRequired,
    codes::timeArrayRequired, codes::dateTimeArrayRequired, codes::stringArrayRequired, codes::numberArrayRequired,
    codes::currencyArrayRequired, codes::dateArrayRequired, codes::timeArrayRequired, codes::dateTimeArrayRequired,
    codes::stringArrayRequired, codes::scalarRequired, codes::scalarRequired};
constexpr KTCode messageFor(FLType type) { return typeMessages[static_cast<std::size_t>(type)]; }

// What an operand or an argument must be, and the message when it is something else.
struct FLRequirement {
    // What happens to an argument that fits.
    enum class Change : std::uint8_t {
        none,
        toInteger, // a literal whole number is handed over as an integer
        toDateTime, // a date becomes the start of its day
    };

    FLTypeSet types;
    KTCode message;
    FLTypeSet elements = types; // an array of these gets the hint that it must be subscripted
    Change change = Change::none;
    bool mustBeLast = false; // fits only as the last argument

    // For one of several kinds that a function takes in the same place: the message speaks of all of them.
    constexpr FLRequirement among(const FLRequirement& all) const
    {
        return {types, all.message, all.elements, change, mustBeLast};
    }

    KTCode getFault(FLType found) const
    {
        return isArrayType(found) && elements.contains(elementTypeOf(found)) ? codes::arrayMustBeSubscripted : message;
    }
};

namespace wanted {
using enum FLType;

inline constexpr FLRequirement aNumber {{number}, codes::numberRequired};
inline constexpr FLRequirement aCurrency {{currency}, codes::currencyRequired};
inline constexpr FLRequirement anAmount {{number, currency}, codes::numberOrCurrencyRequired};
inline constexpr FLRequirement aBoolean {{boolean}, codes::booleanRequired};
inline constexpr FLRequirement aDate {{date}, codes::dateRequired};
inline constexpr FLRequirement aTime {{time}, codes::timeRequired};
inline constexpr FLRequirement aDay {{date, dateTime}, codes::dateRequired};
inline constexpr FLRequirement aText {{string}, codes::stringRequired};
inline constexpr FLRequirement textOrNumber {{string, number}, codes::stringOrNumberRequired};
inline constexpr FLRequirement aScalar {
    {number, currency, boolean, date, time, dateTime, string}, codes::scalarRequired};
// Any type that can be the end of a range.
inline constexpr FLRequirement anOrderedScalar {
    {number, currency, date, time, dateTime, string}, codes::orderedScalarRequired};
} // namespace wanted

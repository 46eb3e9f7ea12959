#pragma once

#include "ktlib/archive/KTRecordLayout.h"

#include <array>
#include <string_view>

// The formula that may decide a property anew for each record.
struct RDConditionFormula {
    std::uint16_t kind = 0; // as getFormattingFormulaName takes it; 0: the property has none
    std::uint32_t bit = 0; // in the mask of a format; 0: the formula takes no part in comparing
    std::int64_t lowest = 0; // of a whole number that it may give
    std::int64_t highest = 0; // the same as the lowest: any number, in hundredths
    std::int64_t (*convert)(std::int64_t) = nullptr; // between the property's number and the formula's, both ways
    bool (*isFinal)(std::int64_t) = nullptr; // a number that leaves nothing for the formulas behind it to decide
};

constexpr RDConditionFormula flagCondition(
    std::uint16_t kind, std::uint32_t bit, std::int64_t (*convert)(std::int64_t) = nullptr)
{
    return {kind, bit, 0, 1, convert};
}
constexpr RDConditionFormula textCondition(std::uint16_t kind, std::uint32_t bit) { return {kind, bit}; }
inline std::int64_t negateFlag(std::int64_t flag) { return 1 - flag; } // for formulas that ask the opposite

// A property of a format, described once for all that walk over properties: storing, comparing, settings and formulas.
struct RDFormatProperty {
    KTRecordField field; // its name, its place in the format and how it is stored
    std::uint32_t bit; // in the mask of the properties that a format has; what shares one is compared together
    RDConditionFormula formula;

    // Flags, enumerations and lengths. Null for texts, which field.find gives.
    std::int64_t (*getNumber)(const void* format) = nullptr;
    void (*setNumber)(void* format, std::int64_t) = nullptr; // by the rules of the format, if it has any
};

template <auto member>
constexpr RDFormatProperty property(const char* name, std::uint32_t bit, RDConditionFormula formula = {})
{
    using Format = KTMemberClass<member>;
    using T = KTMemberType<member>;
    RDFormatProperty result {stored<member>(name), bit, formula};
    if constexpr (KTNumber<T>) {
        result.getNumber = [](const void* format) {
            return static_cast<std::int64_t>(static_cast<const Format*>(format)->*member);
        };
        result.setNumber = [](void* format, std::int64_t number) {
            static_cast<Format*>(format)->*member = static_cast<T>(number);
        };
    }
    return result;
}

// The fields of a record, which are the properties in another order. Names are looked up while compiling.
template <std::size_t count>
consteval std::array<KTRecordField, count> inRecordOrder(
    std::span<const RDFormatProperty> properties, const char* const (&names)[count])
{
    std::array<KTRecordField, count> fields {};
    for (std::size_t i = 0; i < count; ++i) {
        for (const RDFormatProperty& row : properties) {
            if (std::string_view(row.field.name) == names[i])
                fields[i] = row.field;
        }
        if (!fields[i].name)
            throw "There is no such property.";
    }
    return fields;
}

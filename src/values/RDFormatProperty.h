#pragma once

#include "ktlib/archive/KTRecordLayout.h"
#include "values/RDFormattingKind.h"

// Describes the formula that may set a property for each record.
struct RDConditionFormula {
    RDFormattingKind kind = RDFormattingKind::none;
    std::uint32_t bit = 0; // in the mask of a format; 0: the formula takes no part in comparing
    std::int64_t lowest = 0; // the smallest whole number that the formula may return
    std::int64_t highest = 0; // if equal to `lowest`, any number is allowed, in hundredths
    std::int64_t (*convert)(std::int64_t) = nullptr; // between the property's number and the formula's, both ways
    bool (*isFinal)(std::int64_t) = nullptr; // true for a result that makes the later formulas irrelevant
};

constexpr RDConditionFormula flagCondition(
    RDFormattingKind kind, std::uint32_t bit, std::int64_t (*convert)(std::int64_t) = nullptr)
{
    return {kind, bit, 0, 1, convert};
}
constexpr RDConditionFormula textCondition(RDFormattingKind kind, std::uint32_t bit) { return {kind, bit}; }
inline std::int64_t negateFlag(std::int64_t flag) { return 1 - flag; } // for formulas that ask the opposite

// Describes one property of a format for the generic code that stores, compares, reads settings and evaluates formulas.
struct RDFormatProperty {
    KTRecordField field; // its name, its place in the format and how it is stored
    std::uint32_t bit; // in the format's property mask; properties that share a bit are compared together
    RDConditionFormula formula;

    // Accessors for flags, enumerations and lengths. They are null for texts, which are reached through field.find.
    std::int64_t (*getNumber)(const void* format) = nullptr;
    void (*setNumber)(void* format, std::int64_t) = nullptr; // applies the format's own rules, if any

    std::uint32_t change = 0; // tells pages that a formula has changed it
};

template <auto member>
constexpr RDFormatProperty property(
    const char* name, std::uint32_t bit, RDConditionFormula formula = {}, std::uint32_t change = 0)
{
    using Format = KTMemberClass<member>;
    using T = KTMemberType<member>;
    RDFormatProperty result {.field = stored<member>(name), .bit = bit, .formula = formula, .change = change};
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

bool valuesDiffer(const RDFormatProperty&, const void* format, const void* other);
void copyValue(const RDFormatProperty&, void* format, const void* source);
// Returns the changes of all properties that differ.
std::uint32_t findChanges(std::span<const RDFormatProperty>, const void* format, const void* other);

// Returns the properties in the order of their stored record. The names are looked up at compile time.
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

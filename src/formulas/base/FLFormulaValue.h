#pragma once

#include "formulas/base/FLCodes.h"
#include "ktlib/base/KTString.h"

// The most code units of a text that a formula makes. A longer result is an error.
inline constexpr std::size_t longestString = 65534;

// A value while a formula runs: an operand, the end of a range, the element of an array, or the result.
// Numbers and currency amounts are hundredths: 5 is held as 500.0.
//
// Value objects are reused. `text` and `parts` are meaningful only for the kinds that have them.
struct FLFormulaValue {
    // What a range or an array holds besides its kind.
    struct Parts {
        FLValueKind elementKind = FLValueKind::none;
        FLValueKind rangeElementKind = FLValueKind::none; // of an array of ranges
        std::uint8_t flags = rangeFlags::bothIncluded; // of a range
        std::vector<FLFormulaValue> elements; // of a range: low end, high end
        bool operator==(const Parts&) const = default;
    };

    FLValueKind kind = FLValueKind::none;
    std::uint32_t textStart = 0; // the formula text that it was made from
    std::uint32_t textEnd = 0;
    union {
        double number = 0; // number, currency
        std::int32_t integer; // integer
        bool boolean;
        struct {
            std::int32_t date; // date, dateTime; -1: none
            std::int32_t time; // time, dateTime; -1: none
        };
    };
    KTString text; // string
    std::unique_ptr<Parts> parts; // range, array

    FLFormulaValue() = default;
    FLFormulaValue(const FLFormulaValue&); // deep
    FLFormulaValue(FLFormulaValue&&) noexcept = default;
    FLFormulaValue& operator=(const FLFormulaValue&); // keeps the memory of its text
    FLFormulaValue& operator=(FLFormulaValue&&) noexcept = default;
    friend void swap(FLFormulaValue& a, FLFormulaValue& b) noexcept
    {
        std::swap(a.kind, b.kind);
        std::swap(a.textStart, b.textStart);
        std::swap(a.textEnd, b.textEnd);
        std::swap(a.number, b.number); // whichever member it is
        std::ranges::swap(a.text, b.text);
        std::swap(a.parts, b.parts);
    }

    static FLFormulaValue ofNumber(double hundredths, FLValueKind = FLValueKind::number);
    static FLFormulaValue ofInteger(std::int32_t);
    static FLFormulaValue ofBoolean(bool);
    static FLFormulaValue ofDate(std::int32_t);
    static FLFormulaValue ofTime(std::int32_t);
    static FLFormulaValue ofDateTime(std::int32_t date, std::int32_t time);
    static FLFormulaValue ofString(KTString);
    // Both ends are values of the same kind, also where the flags say that there is none.
    static FLFormulaValue ofRange(FLFormulaValue low, FLFormulaValue high, std::uint8_t flags);
    static FLFormulaValue ofArray(std::vector<FLFormulaValue> elements, FLValueKind elementKind,
        FLValueKind rangeElementKind = FLValueKind::none);

    bool operator==(const FLFormulaValue&) const; // wherever in the text they were made

    bool isNumeric() const { return kind >= FLValueKind::number && kind <= FLValueKind::integer; }
    bool isNullDate() const; // a date, time or date-time that is none

    // Of ranges and arrays.
    std::vector<FLFormulaValue>& elements() { return parts->elements; }
    const std::vector<FLFormulaValue>& elements() const { return parts->elements; }
    FLFormulaValue& low() { return parts->elements[0]; }
    const FLFormulaValue& low() const { return parts->elements[0]; }
    FLFormulaValue& high() { return parts->elements[1]; }
    const FLFormulaValue& high() const { return parts->elements[1]; }

    // Returns the value as a formula literal; <null> for a missing date or time.
    KTString toLiteral() const;

    // Computes `a op b`. Returns false if values of these kinds can't be compared in this way. Ordering comparisons
    // strip texts of their trailing blanks.
    static bool compare(FLFormulaValue& a, FLCompareOp, FLFormulaValue& b, bool& result, bool caseSensitive);
    // Puts the ends of a range into order. Returns false if the value is not a range.
    static bool normaliseRange(FLFormulaValue&, bool caseSensitive);
};

// Like FLFormulaValue::compare, but leaves the values unchanged. Returns nullopt if they can't be compared.
std::optional<bool> compareValues(const FLFormulaValue& a, FLCompareOp, const FLFormulaValue& b, bool caseSensitive);

// These compare plain values by the same rules. Numbers are hundredths.
bool compareNumbers(double a, FLCompareOp, double b); // both normalised first
bool compareIntegers(std::int32_t a, FLCompareOp, std::int32_t b); // dates and times, too
bool compareBooleans(bool a, FLCompareOp, bool b);
bool compareDateTimes(std::int32_t dateA, std::int32_t timeA, FLCompareOp, std::int32_t dateB, std::int32_t timeB);
bool compareStrings(std::u16string_view a, FLCompareOp, std::u16string_view b, bool caseSensitive);

// Returns the initial value of a type, such as 0, an empty text or no date. Its kind is none for an unknown type.
FLFormulaValue defaultValueOf(FLType);
// Returns the type of a value, or none for integers and their ranges.
FLType typeOfValue(const FLFormulaValue&);
FLValueKind kindOfType(FLType);

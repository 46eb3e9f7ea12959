#pragma once

#include "formulas/base/FLCodes.h"
#include "ktlib/base/KTString.h"

#include <memory>
#include <vector>

// A value while a formula runs: an operand, the end of a range, the element of an array, or the result.
// Numbers and currency amounts are hundredths: 5 is held as 500.0.
struct FLFormulaValue {
    // What a range or an array holds besides its kind.
    struct Parts {
        FLValueKind elementKind = FLValueKind::none;
        FLValueKind rangeElementKind = FLValueKind::none; // of an array of ranges
        std::uint8_t flags = rangeFlags::bothIncluded; // of a range
        bool endsOrdered = false; // the ends of a range were compared already
        std::vector<FLFormulaValue> elements; // of a range: low end, high end
    };

    FLValueKind kind = FLValueKind::none;
    std::uint32_t textStart = 0; // the formula text that it was made from
    std::uint32_t textEnd = 0;
    bool normalised = false; // the number went through NormalizeNumber already
    union {
        double number = 0; // number, currency
        std::int32_t integer; // integer
        bool boolean;
        struct {
            std::int32_t date; // date, dateTime; -1: none
            std::int32_t time; // time, dateTime; -1: none
        };
    };
    KTString text;
    std::unique_ptr<Parts> parts; // of ranges and arrays

    FLFormulaValue() = default;
    FLFormulaValue(const FLFormulaValue&); // deep
    FLFormulaValue(FLFormulaValue&&) noexcept = default;
    FLFormulaValue& operator=(const FLFormulaValue&);
    FLFormulaValue& operator=(FLFormulaValue&&) noexcept = default;

    static FLFormulaValue ofNumber(double hundredths, FLValueKind = FLValueKind::number);
    static FLFormulaValue ofInteger(std::int32_t);
    static FLFormulaValue ofBoolean(bool);
    static FLFormulaValue ofDate(std::int32_t);
    static FLFormulaValue ofTime(std::int32_t);
    static FLFormulaValue ofDateTime(std::int32_t date, std::int32_t time);
    static FLFormulaValue ofString(KTString);
    static FLFormulaValue ofRange(FLFormulaValue low, FLFormulaValue high, std::uint8_t flags);
    static FLFormulaValue ofArray(std::vector<FLFormulaValue> elements, FLValueKind elementKind,
        FLValueKind rangeElementKind = FLValueKind::none);

    bool isNumeric() const { return kind >= FLValueKind::number && kind <= FLValueKind::integer; }

    // The value as a formula would write it, or <null>.
    KTString toLiteral() const;

    // a op b. False when values of these kinds can't be compared in this way. Values may be changed in ways that
    // don't change what they stand for: numbers are normalised, trailing blanks of texts go.
    static bool compare(FLFormulaValue& a, FLCompareOp, FLFormulaValue& b, bool& result, bool caseSensitive);
    // Puts the ends of a range into order; false for other values.
    static bool normaliseRange(FLFormulaValue&, bool caseSensitive);
};

// The comparisons of single values, for whoever has no formula values. Numbers are hundredths.
bool compareNumbers(double a, FLCompareOp, double b); // both normalised first
bool compareIntegers(std::int32_t a, FLCompareOp, std::int32_t b); // dates and times, too
bool compareBooleans(bool a, FLCompareOp, bool b);
bool compareDateTimes(std::int32_t dateA, std::int32_t timeA, FLCompareOp, std::int32_t dateB, std::int32_t timeB);
bool compareStrings(std::u16string_view a, FLCompareOp, std::u16string_view b, bool caseSensitive);

// The value that stands for "nothing yet", such as 0, an empty text or no date; kind none for an unknown type.
FLFormulaValue defaultValueOf(FLType);
// The type of the same shape; none for integers and their ranges.
FLType typeOfValue(const FLFormulaValue&);

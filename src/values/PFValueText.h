#pragma once

#include "values/PFFormattedValue.h"

// Conversions between single values and text, outside of pages. Values are bytes in the layout of their type; a null
// pointer is a null value and gives an empty text. For types without a text form nothing is returned.

struct PFDisplayOptions {
    bool showsAllDecimals = false; // numbers lose no digit
    bool usesDateFormat = false; // if false, dates have the full year and a numeric month
};

// Uses the default formats of new fields. Missing dates and times are written as zeros.
std::optional<KTString> valueToDisplayText(RDValueType, const void* value, PFDisplayOptions = {});
// Uses the given format, or the default of new fields. Missing dates and times, and midnight after a date, are omitted.
std::optional<KTString> formatValueText(RDValueType, const void* value, const RDFieldFormatInstance* = nullptr);

// Callers store these numbers.
enum class PFLiteralStyle {
    plain = 0, // Date (2024, 01, 31)
    vortane = 1, // CDate (2024, 01, 31), $5.00
    basic = 2, // the same, and CCur (5.00)
};
// Returns the value as a formula literal, except that texts have no quotes.
std::optional<KTString> valueToFormulaText(RDValueType, const void* value, PFLiteralStyle);

// The symbols in a number that a person typed.
struct PFNumberSymbols {
    KTString decimal = u".";
    KTString thousands = u",";
    KTString currency = u"$";
};
PFNumberSymbols defaultNumberSymbols(bool ofAmounts); // returns the symbols of new fields

struct PFTextReading {
    std::uint32_t declaredLength = 0; // characters of a text or bytes of a date or time; 0 means no limit
    // If set, a number is read up to the first bad character, and a text that is no Boolean gives -1.
    bool isLenient = false;
    const PFNumberSymbols* symbols = nullptr; // null selects the symbols of new fields
};
// Parses a value that a person, a file or valueToFormulaText wrote. Returns nothing when the text is not such a value,
// and no bytes for types that can't be parsed. Integers keep their low bytes: 300 becomes 44 as int8u.
std::optional<std::vector<std::byte>> textToValue(RDValueType, std::u16string_view, const PFTextReading& = {});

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

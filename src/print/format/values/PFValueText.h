#pragma once

#include "print/format/values/PFFormattedValue.h"

// Single values made into text, and text into values, outside of pages. Values are bytes in the layout of their type;
// null is no value and gives an empty text. None is answered for types that have no text.

struct PFDisplayOptions {
    bool showsAllDecimals = false; // numbers lose no digit
    bool usesDateFormat = false; // else dates have the whole year, and the month as a number
};

// As new fields would show it. Missing dates and times are written as zeros.
std::optional<KTString> valueToDisplayText(RDValueType, const void* value, PFDisplayOptions = {});
// By the format given, else by that of new fields. Missing dates and times, and midnight behind a date, are left out.
std::optional<KTString> formatValueText(RDValueType, const void* value, const RDFieldFormatInstance* = nullptr);

// The numbers are those that callers keep.
enum class PFLiteralStyle {
    plain = 0, // Date (2024, 01, 31)
    vortane = 1, // CDate (2024, 01, 31), $5.00
    basic = 2, // the same, and CCur (5.00)
};
// As formulas write it, but for texts, which come without quotes.
std::optional<KTString> valueToFormulaText(RDValueType, const void* value, PFLiteralStyle);

// How people write numbers.
struct PFNumberSymbols {
    KTString decimal = u".";
    KTString thousands = u",";
    KTString currency = u"$";
};
PFNumberSymbols defaultNumberSymbols(bool ofAmounts); // those of new fields

struct PFTextReading {
    std::uint32_t declaredLength = 0; // characters of a text, bytes of a date or time; 0: as long as it needs
    // Numbers are read as far as they go, and a text that is no Boolean gives -1.
    bool isLenient = false;
    const PFNumberSymbols* symbols = nullptr; // null: those of new fields
};
// The bytes of the value that people, files or valueToFormulaText wrote. None when the text isn't such a value; no
// bytes for types that aren't read from texts. Whole numbers keep their low bytes: 300 is 44 as int8u.
std::optional<std::vector<std::byte>> textToValue(RDValueType, std::u16string_view, const PFTextReading& = {});

#pragma once

#include "ktlib/base/KTString.h"
#include "values/RDValueType.h"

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

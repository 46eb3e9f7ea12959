#pragma once

#include "values/PFDigitGroups.h"

// How people write numbers and amounts.
struct FLNumberSymbols {
    std::u16string_view currency;
    PFNumberSeparators ofNumbers;
    PFNumberSeparators ofAmounts;
};

// Parses "(1,234.50)", "-$5" or "5 kr-" to hundredths. Returns nullopt if the text holds anything else, and infinity
// when there are too many digits. Amounts with "$" are understood everywhere, also as Americans write them.
std::optional<double> readNumberText(std::u16string_view, const FLNumberSymbols&);

// Parses the number at the beginning, in hundredths and with "." as point in every locale; blanks between digits don't
// count and a minus sign may appear anywhere.
double readLeadingNumber(std::u16string_view);

#pragma once

#include <optional>
#include <string_view>

// How people write numbers and amounts.
struct FLNumberSymbols {
    struct Separators {
        std::u16string_view thousands;
        std::u16string_view decimal;
    };

    std::u16string_view currency;
    Separators ofNumbers;
    Separators ofAmounts;
};

// The text as a number, in hundredths: "(1,234.50)", "-$5", "5 kr-". None when anything else stands in it. Infinite
// when there are too many digits.
std::optional<double> readNumberText(std::u16string_view, const FLNumberSymbols&);

// The number at the beginning, in hundredths and with "." as point in every locale; blanks between digits don't count
// and a minus sign may stand anywhere.
double readLeadingNumber(std::u16string_view);

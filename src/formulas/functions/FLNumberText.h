#pragma once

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

// Parses "(1,234.50)", "-$5" or "5 kr-" to hundredths. Returns nullopt if the text holds anything else, and infinity
// when there are too many digits.
std::optional<double> readNumberText(std::u16string_view, const FLNumberSymbols&);

// Parses the number at the beginning, in hundredths and with "." as point in every locale; blanks between digits don't
// count and a minus sign may appear anywhere.
double readLeadingNumber(std::u16string_view);

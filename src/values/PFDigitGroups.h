#pragma once

struct PFNumberSeparators {
    std::u16string_view thousands;
    std::u16string_view decimal;
};

struct PFSplitNumber {
    std::u16string whole; // without separators
    std::u16string_view decimals;
};

// Splits a number that a person wrote, without checking that the rest is digits. A separator of thousands counts only
// before three digits; elsewhere it must be the decimal sign, as in "7.25", "0.125" and "1234.5" where others write
// 1.234,5. Returns nullopt if it can be neither, as in "1.2.3".
std::optional<PFSplitNumber> splitNumber(std::u16string_view, const PFNumberSeparators&);

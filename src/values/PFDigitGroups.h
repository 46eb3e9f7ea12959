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

// For texts that don't fit the separators of the locale. People also part thousands in other ways, as in "1.234,50"
// where 1 234,50 is usual, and copy "1,234.50" from elsewhere. Returns nullopt for "1.234", which may be either.
std::optional<PFSplitNumber> splitForeignNumber(std::u16string_view, std::u16string_view decimal);

// Puts a blank, an apostrophe and a hyphen, which people type, where a locale has signs of its own, such as U+00A0,
// U+2019 and U+2212. The same goes for the digits and signs of Arabic, and the wide ones of East Asia.
char16_t asTyped(char16_t);
std::u16string asTyped(std::u16string_view); // also leaves out what can't be seen

// The currency as the text has it, such as "Kr" where the locale writes "kr."; empty if there is none.
std::u16string_view currencyIn(std::u16string_view typed, std::u16string_view currency);

// "12,-" and "12.--" are prices without cents, and not negative. This leaves "12".
std::u16string_view withoutDashesForCents(std::u16string_view typed);

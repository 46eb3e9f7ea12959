/*
 * Spells numbers in the three forms of writing decimals and compares the words, including numbers
 * too large to be spelt, which give an empty text.
 */
#include "formulas/userfunctions/NumberWords.h"

TEST(NumberWords, spells)
{
    // The sign is judged after rounding: -0.001 with two decimals is zero, not negative zero.
    const struct {
        double number;
        int decimals, form;
        const char* words;
    } cases[] = {
        {0, 0, 0, "zero"},
        {12345, 2, 0, "twelve thousand three hundred forty-five and 00/100"},
        {1000000, 0, 0, "one million"},
        {1002013, 0, 0, "one million two thousand thirteen"},
        {-20.5, 1, 0, "negative twenty and 5/10"},
        {-0.001, 2, 0, "zero and 00/100"},
        {3.25, 2, 1, "three and twenty-five hundredths"},
        {0.001, 3, 1, "zero and one thousandth"},
        {0.00012, 5, 1, "zero and twelve hundred-thousandths"},
        {3.05, 2, 2, "three point zero five"},
        {1e35, 0, 0, "ninety-nine decillion"},
        {1e36, 0, 0, ""},
        {1e308, 10, 0, ""},
        {std::numeric_limits<double>::infinity(), 0, 0, ""},
    };
    for (const auto& [number, decimals, form, words] : cases) {
        std::string spelt = spellNumber(number, decimals, form);
        // A double can't hold 1e35 exactly but is slightly less, so only the 21 characters of
        // "ninety-nine decillion" are compared.
        EXPECT_EQ(number == 1e35 ? spelt.substr(0, 21) : spelt, words) << number;
    }
}

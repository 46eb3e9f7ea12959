/*
 * Checks how formulas turn text into numbers, and values into text, under the separators, currency
 * signs and minus signs of different countries. Inputs are pasted into formula source and
 * evaluated by an FLTableInterface, whose printed result is compared as text; a failure is a
 * string that begins with "error: ". One test calls readNumberText directly with symbols of its
 * own. Tests that depend on a country create a UserDefaults before their table, and both live for
 * one round of the loop.
 */
#include "formulas/functions/FLNumberText.h"
#include "formulas/functions/FormulaCases.h"
#include "platform/files/Text.h"
#include "platform/locale/Locale.h"
#include "values/UserDefaults.h"

#include <set>

// Val reads as far as it can, while ToNumber wants the whole text to be a number. Val("1 2-3x")
// passes over the blank and the hyphen, but the hyphen makes the number negative, hence -123. In
// "5-6-7" the second hyphen ends the reading, which gives -56. Text that starts with no number
// gives 0, where ToNumber reports an error.
TEST(ConversionFunctions, textsToNumbers)
{
    // 400 nines are far beyond the largest double, about 1.8e308, so they overflow as a whole
    // number.
    const std::string digits(400, '9');
    FLTableInterface table;
    expectResults(table,
        {
            {"Val(\"  -12.5abc\")", "-12.5"},
            {"Val(\"1 2-3x\")", "-123"},
            {"Val(\"1.2.3\")", "1.2"},
            {"Val(\" 12.5- \")", "-12.5"},
            {"Val(\"5-6-7\")", "-56"},
            {"Val(\"1\u00A0234.5\u202Fkg\")", "1234.5"},
            {"Val(\"\u22125\")", "-5"},
            {"Val(\"2010\u20132012\")", "2010"},
            {"Val(\"１２個\")", "12"},
            {"Val(\"\")", "0"},
            {"Val(\"x1\")", "0"},
            {"IsNumeric(\"(1,234.50)\")", "true"},
            {"IsNumeric(\"12a\")", "false"},
            {"IsNumeric(\"\")", "false"},
            {"IsNumeric(\"-\")", "false"},
            {"IsNumeric(\"1.2.3\")", "false"},
            {"ToNumber(\"(1,234.50)\")", "-1234.5"},
            {"ToNumber(\" $ 5 \")", "5"},
            {"ToNumber(\"-$5.25\")", "-5.25"},
            {"ToNumber(\"$(5)\")", "-5"},
            {"ToNumber(\"5-\")", "-5"},
            {"ToNumber(\".5\")", "0.5"},
            {"ToNumber(\"0.29\") * 100 = 29", "true"},
            {"ToNumber(\"12a\")", "error: The string is non-numeric. <ToNumber(\"12a\")>"},
            {"ToNumber(true)", "1"},
            {"ToNumber($5)", "5"},
            {"CDbl(7)", "7"},
            {"CCur(\"$1,000\")", "1000"},
        });
    for (const char* function : {"Val", "ToNumber"}) {
        std::string call = std::string(function) + "(\"" + digits + "\")";
        EXPECT_EQ(table.evaluate(call), "error: Numeric overflow. <" + call + ">");
    }
    // After the point the same digits are harmless: the double nearest to 0.999... with 400 nines
    // is 1.
    EXPECT_EQ(table.evaluate("ToNumber(\"0." + digits + "\")"), "1");
}

// Other countries' formats: 1.234,50 kr for amounts, 1 234,5 for numbers.
TEST(ConversionFunctions, followTheSymbolsOfTheFormats)
{
    // The first pair holds the signs for thousands and decimals of numbers, the second those of
    // amounts. In amounts the point groups thousands, so "-kr1.234" is -1234, or -123400
    // hundredths.
    constexpr FLNumberSymbols symbols {u"kr", {u" ", u","}, {u".", u" "}};
    const struct {
        const char16_t* text;
        std::optional<double> hundredths;
    } cases[] = {
        {u"1 234,5", 123450},
        {u"1.234,5", 123450}, // as in amounts
        {u"1.234", 123400},
        {u"12,5\r", 1250}, // from the last column of an imported list
        {u"1.234,5 kr", 123450}, // a blank can't part decimals, so amounts take the point of numbers
        {u"-kr1.234", -123400},
        {u"$1.234", 123400},
        {u"1 234 kr", 123400},
    };
    for (const auto& [text, hundredths] : cases)
        EXPECT_EQ(readNumberText(text, symbols), hundredths) << KTString(text).toUtf8();
}

// A separator of thousands is one only before three digits. Elsewhere it is the decimal sign of another country.
TEST(ConversionFunctions, noTextIsAnotherNumber)
{
    // "2.048" is 2048 in German and 2.048 in English, since three digits follow the point. "19.99"
    // has only two, so its point marks decimals in both. "0.375" has three, but no group of
    // thousands follows a lone zero. An empty result means that the text is no number there.
    const struct {
        const char* text;
        const char* german;
        const char* english;
    } cases[] = {
        {"19.99", "19.99", "19.99"},
        {"19,99", "19.99", "19.99"},
        {"0.375", "0.375", "0.375"},
        {"-0,375", "-0.375", "-0.375"},
        {"2048.125", "2048.125", "2048.125"},
        {".625", "0.625", "0.625"},
        {"2.048", "2048", "2.048"},
        {"2,048", "2.048", "2048"},
        {"1.234.567,75", "1234567.75", "1234567.75"},
        {"1,234,567.75", "1234567.75", "1234567.75"},
        {"1,234.567.75", "", ""},
        {"12,34,567", "", "1234567"}, // as in India
        {"24.12.2024", "", ""},
        {"1.2.3", "", ""},
        {"$2,048", "2048", "2048"},
        {"$2.048", "2048", "2.048"},
        {"-$2,048.50", "-2048.5", "-2048.5"},
        {"19.99 €", "19.99", ""},
    };
    for (const bool isGerman : {true, false}) {
        // The locale has to be in place before the table is made. The object needs its name: an
        // unnamed temporary would be gone at the end of this line.
        const UserDefaults defaults(isGerman ? "de_DE.UTF-8" : "en_US.UTF-8");
        FLTableInterface table;
        for (const auto& [text, german, english] : cases) {
            const std::string expected = isGerman ? german : english, literal = "(\"" + std::string(text) + "\")";
            EXPECT_EQ(table.evaluate("IsNumeric" + literal), expected.empty() ? "false" : "true") << text;
            // For text that is no number ToNumber gives an error message, which the table doesn't
            // hold, so those rows end with IsNumeric.
            if (!expected.empty()) {
                EXPECT_EQ(table.evaluate("ToNumber" + literal), expected) << text;
            }
        }
    }
}

// Locales have signs that no keyboard has, and people mix the ways of their country.
TEST(ConversionFunctions, readWhatPeopleType)
{
    // One separator before three digits depends on the locale: "1.234" is 1234 in de_AT but
    // refused in fr_FR. Where two different ones occur, as in "1,234.50", the last marks the
    // decimals, so even fr_FR reads 1234.5. Currency names count only where they belong: de_DE
    // takes "EUR" and refuses "USD".
    const struct {
        const char* locale;
        const char* text;
        const char* number; // empty: none
    } cases[] = {
        {"fr_FR.UTF-8", "1 234,50", "1234.5"},
        {"fr_FR.UTF-8", "1.234,50 €", "1234.5"},
        {"fr_FR.UTF-8", "12.50", "12.5"},
        {"fr_FR.UTF-8", "1,234.50", "1234.5"},
        {"fr_FR.UTF-8", "1.234", ""}, // may be either
        {"fr_FR.UTF-8", "24.12.2024", ""},
        {"pl_PL.UTF-8", "1 234 567,5 zł", "1234567.5"},
        {"pt_PT.UTF-8", "-1.234,50", "-1234.5"},
        {"de_AT.UTF-8", "1.234,50", "1234.5"},
        {"de_AT.UTF-8", "1.234", "1234"},
        {"de_CH.UTF-8", "1'234.50", "1234.5"},
        {"de_CH.UTF-8", "CHF 1’234.50", "1234.5"},
        {"de_CH.UTF-8", "1 234.50", "1234.5"},
        {"de_DE.UTF-8", "12,50€", "12.5"},
        {"de_DE.UTF-8", "€ 1 234,50", "1234.5"},
        {"de_DE.UTF-8", "1 234", ""},
        {"de_DE.UTF-8", "12,- €", "12"},
        {"de_DE.UTF-8", "−1.299,–", "-1299"},
        {"de_DE.UTF-8", "12,50-", "-12.5"},
        {"de_CH.UTF-8", "Fr. 12.50", ""},
        {"de_CH.UTF-8", "CHF 12.--", "12"},
        {"de_DE.UTF-8", "1.234,50 EUR", "1234.5"},
        {"de_DE.UTF-8", "12,50 USD", ""},
        {"en_GB.UTF-8", "GBP -12.50", "-12.5"},
        {"nl_NL.UTF-8", "(1.234,50€)", "-1234.5"},
        {"de_DE.UTF-8", "+1.234,50 €", "1234.5"},
        {"en_US.UTF-8", "- $ 12.50", "-12.5"},
        {"en_US.UTF-8", "12.50 -", "-12.5"},
        {"en_US.UTF-8", "1 234,50", "1234.5"},
        {"en_US.UTF-8", "1'234,567", "1234.567"},
        {"da_DK.UTF-8", "1.234,50 kr", "1234.5"},
        {"da_DK.UTF-8", "kr. 12", "12"},
        {"nb_NO.UTF-8", "Kr 1 234,50", "1234.5"},
        {"ar_EG.UTF-8", "1,234.50 ج.م.", "1234.5"},
        {"en_US.UTF-8", "\uFEFF12.5", "12.5"}, // from the start of a file
        {"ja_JP.UTF-8", "￥１，２３４．５０", "1234.5"},
        {"ar_EG.UTF-8", "\u200F١٬٢٣٤٫٥٠ ج.م.\u200F", "1234.5"},
        {"tr_TR.UTF-8", "1.250,00 TL", "1250"},
        {"ja_JP.UTF-8", "1,500円", "1500"},
        {"de_DE.UTF-8", "12 TL", ""},
        {"de_DE.UTF-8", "12,50 Euro", "12.5"},
        {"zh_CN.UTF-8", "RMB 12.50", "12.5"},
        {"zh_CN.UTF-8", "1,250元", "1250"},
        {"ar_MA.UTF-8", "12,50 درهم", "12.5"},
        {"en_US.UTF-8", "65+", ""},
        {"en_US.UTF-8", "555 123 4567", ""},
    };
    for (const auto& [locale, text, number] : cases) {
        const UserDefaults defaults(locale);
        FLTableInterface table;
        const std::string literal = "(\"" + std::string(text) + "\")";
        // *number is the first character, which is the terminating zero, and so false, when the
        // string is empty.
        EXPECT_EQ(table.evaluate("IsNumeric" + literal), *number ? "true" : "false") << locale << " " << text;
        if (*number) {
            EXPECT_EQ(table.evaluate("ToNumber" + literal), number) << locale;
        }
    }
}

TEST(ConversionFunctions, numbersToWords)
{
    expectResults({
        {"ToWords(12.5, 2)", "\"twelve and 50/100\""},
        {"ToWords(12, 0)", "\"twelve\""},
        {"ToWords($12.5)", "\"twelve and 50/100\""},
        {"ToWords(12, 11)", "error: The number of decimal places is too large or not an integer. <ToWords(12, 11)>"},
        {"ToWords(12, 0, 3)",
            "error: The number of form type is out of range.  Valid numbers are 0, 1, 2. "
            "<ToWords(12, 0, 3)>"},
    });
}

// What ToText writes in a country is read there as the same value.
TEST(ConversionFunctions, readWhatIsWrittenInEachLocale)
{
    std::set<std::string> names;
    // The counter must be wider than 16 bits, or it would wrap from 0xFFFF to 0 and the loop would
    // never end.
    for (std::uint32_t number = 1; number <= 0xFFFF; ++number) {
        const std::string name = plat::toUtf8(plat::localeName(number));
        if (name.find('-') != name.npos && name.find("tradnl") == name.npos)
            names.insert(name);
    }
    // With no names the loop below would check nothing and the test would still succeed.
    EXPECT_GT(names.size(), 100u);
    for (const std::string& name : names) {
        const UserDefaults defaults(name.c_str());
        FLTableInterface table;
        // 5 and 12 are valid both as day and as month, so a swapped order gives another date
        // instead of an error. 0:30 is 12:30 on a 12-hour clock and comes back wrong if the text
        // loses its half of the day.
        for (const std::string value : {"CDate(2026, 5, 12)", "CDate(1999, 12, 31)", "CTime(9, 5, 7)",
                 "CTime(12, 5, 0)", "CTime(0, 30, 0)", "CTime(23, 59, 59)", "CDateTime(2026, 5, 12, 14, 30, 0)",
                 "CDateTime(2026, 11, 3, 0, 5, 10)", "-1234567.5", "-$1234567"}) {
            // Picks the function that reads the text back: CDate(2026, 5, 12) gives its own name
            // up to the parenthesis, -$1234567 takes CCur and -1234567.5 takes ToNumber.
            const std::string convert = value[0] == 'C' ? value.substr(0, value.find('('))
                : value.find('$') != value.npos         ? "CCur"
                                                        : "ToNumber";
            // The first formula is CDate(ToText(CDate(2026, 5, 12))) = CDate(2026, 5, 12). The
            // formula itself compares, so no locale's way of writing has to be listed here.
            EXPECT_EQ(table.evaluate(convert + "(ToText(" + value + ")) = " + value), "true")
                << name << ": " << value << " is written " << table.evaluate("ToText(" + value + ")");
        }
    }
}

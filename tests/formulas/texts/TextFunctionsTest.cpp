/*
 * Evaluates formulas that turn values into text and compares the printed results. A text result is
 * printed in quotation marks, and an error is followed by the part of the formula that it
 * concerns, in angle brackets. A UserDefaults object must be in place before a formula is
 * evaluated, because separators, currency, dates and the text for zero follow it. The last test
 * measures how long the text for a picture can get.
 */
#include "formulas/functions/FormulaCases.h"
#include "formulas/texts/FLFormatPictures.h"
#include "values/UserDefaults.h"

TEST(ToText, showsValuesAsFieldsDo)
{
    UserDefaults user("en_US.UTF-8");
    // Without a second argument a number gets two places, and a time has a space before a
    // single-digit hour. Places may be whole numbers up to 10: 11 and 1.5 give the same error.
    // Rounding goes away from zero at a half, so 1234.5 with no places becomes 1,235.
    expectResults({
        {"ToText(1234.5)", "\"1,234.50\""},
        {"ToText(1234.5, 0)", "\"1,235\""},
        {"ToText(1234.5, 1, \"\")", "\"1234.5\""},
        {"ToText(1234.5, 2, \".\", \",\")", "\"1.234,50\""},
        {"ToText(1/3, 10)", "\"0.3333333333\""},
        {"ToText(1234567.89, 10)", "\"1,234,567.8900000000\""},
        {"ToText(12345678901234.56, 5)", "\"12,345,678,901,234.56000\""},
        {"ToText(-5, 0)", "\"-5\""},
        {"ToText($-5)", "\"($5.00)\""},
        {"ToText(5, 11)", "error: The number of decimal places is too large or not an integer. <ToText(5, 11)>"},
        {"ToText(5, 1.5)", "error: The number of decimal places is too large or not an integer. <ToText(5, 1.5)>"},
        {"ToText(1 > 2)", "\"False\""},
        {"ToText(CDate(2024, 1, 5))", "\"1/5/2024\""},
        {"ToText(CTime(9, 5, 0))", "\" 9:05:00AM\""},
        {"ToText(CDateTime(2024, 1, 5, 21, 5, 0))", "\"1/5/2024   9:05:00PM\""},
        {"CStr(\"abc\")", "\"abc\""},
    });
}

// The type of the first argument decides how a picture is read and which error a bad one gives. In
// dates the count of a letter picks the form: d is 5, ddd is Fri, dddd is Friday, while yyy is
// refused. Letters of the other kind stay as they are, such as h in a picture for a date. A
// quotation mark that isn't closed is an error.
TEST(ToText, followsPictures)
{
    UserDefaults user("en_US.UTF-8");
    // An unused # leaves a space: 5 in "#,##0.00" fills one of four digits, so three spaces
    // precede it, and 1234.5 with one place in "####.0##" ends with two. An unused 0 shows a zero,
    // so 12 in "0000" is 0012. A number that is too long keeps all its digits. Places beyond those
    // of the picture aren't shown: 3.14159 in "#.#" is 3.1 even if five are asked for.
    expectResults({
        {"ToText(1234.5, \"#,##0.00\")", "\"1,234.50\""},
        {"ToText(5, \"#,##0.00\")", "\"   5.00\""},
        {"ToText(1234567, \"#,0\")", "\"1,234,567\""}, // as other languages have it
        {"ToText(1234.5, \"#,0.00\")", "\"1,234.50\""},
        {"ToText(12, \"#,0\")", "\"12\""},
        {"ToText(-$1234567, \"#,##0\", 0, \"'\")", "\"($1'234'567)\""},
        {"ToText(1234.5, \"####.0##\", 1, \"\", \",\")", "\"1234,5  \""},
        {"ToText(2/3, \"0.0000\")", "\"0.6667\""},
        {"ToText(1234.96, \"0.0\")", "\"1235.0\""},
        {"ToText(999.5, \"0,000\")", "\"1,000\""},
        {"ToText(0.046, \"#.0\", 3)", "\"0.0\""},
        {"ToText(98765432.1, \"#,##0\")", "\"98,765,432\""},
        {"ToText(98765432.1, \"#,##,##0.00\")", "\"9,87,65,432.10\""}, // as in India
        {"ToText(98765432.1, \"0000\")", "\"98765432\""},
        {"ToText(-7.06, \"#,##0.0\")", "\"   -7.1\""},
        {"ToText(12, \"0000\", 0)", "\"0012\""},
        {"ToText(123456, \"0000\", 0)", "\"123456\""},
        {"ToText(3.14159, \"#.#\", 5)", "\"3.1\""},
        {"ToText(1e0, \"#\")", "error: The ) is missing. <e0>"},
        {"ToText(200000000000000000000, \"#,##0.0##\")", "\"   2.000e+20\""},
        {"ToText(5, \"abc\")", "error: Bad number format string. <ToText(5, \"abc\")>"},
        {"ToText(5, \"##.##,#\")", "error: Bad number format string. <ToText(5, \"##.##,#\")>"},
        {"ToText(CDate(2024, 1, 5), \"dddd, d MMMM yyyy\")", "\"Friday, 5 January 2024\""},
        {"ToText(CDate(2024, 1, 5), \"ddd dd/M/MM/MMM/yy 'of' h\")", "\"Fri 05/1/01/Jan/24 of h\""},
        {"ToText(CDate(2024, 1, 5), \"\")", "error: Bad date format string. <ToText(CDate(2024, 1, 5), \"\")>"},
        {"ToText(CDate(2024, 1, 5), \"yyy\")", "error: Bad date format string. <ToText(CDate(2024, 1, 5), \"yyy\")>"},
        {"ToText(CTime(0, 5, 0), \"h:mm tt\")", "\"12:05 AM\""},
        {"ToText(CTime(12, 30, 7), \"hh-H-m-s t\", \"v\", \"nach\")", "\"12-12-30-7 n\""},
        {"ToText(CTime(0, 5, 0), \"'abc\")", "error: Bad time format string. <ToText(CTime(0, 5, 0), \"'abc\")>"},
        {"ToText(CDateTime(2024, 1, 5, 9, 5, 0), \"yyyy-MM-dd'T'HH:mm:ss\")", "\"2024-01-05T09:05:00\""},
        {"ToText(CDateTime(2024, 1, 5, 9, 5, 0), \"M?MMMMM\")",
            "error: Bad date-time format string. <ToText(CDateTime(2024, 1, 5, 9, 5, 0), \"M?MMMMM\")>"},
    });
}

TEST(ToText, speaksTheUsersLanguage)
{
    // Each row has what -1234.5, the same as an amount, and the evening of 5 March 2024 look like
    // in one locale. The yen has no decimals, so its amount is rounded to 1,235. The Thai year is
    // 2024 + 543 = 2567.
    const struct {
        const char* locale;
        const char* number;
        const char* amount;
        const char* date;
        const char* longDate;
        const char* dateTime;
    } cases[] = {
        {"de_DE.UTF-8", "-1.234,50", "-1.234,50 €", "05.03.2024", "Dienstag, 5. März", "05.03.2024  21:05:00"},
        {"fr_FR.UTF-8", "-1\u00A0234,50", "-1\u00A0234,50 €", "05/03/2024", "mardi, 5. mars", "05/03/2024  21:05:00"},
        {"de_CH.UTF-8", "-1’234.50", "CHF -1’234.50", "05.03.2024", "Dienstag, 5. März", "05.03.2024  21:05:00"},
        {"pl_PL.UTF-8", "-1\u00A0234,50", "-1\u00A0234,50 zł", "05.03.2024", "wtorek, 5. marca",
            "05.03.2024  21:05:00"},
        {"en_IN.UTF-8", "-1234.50", "-₹1234.50", "05-03-2024", "Tuesday, 5. March", "05-03-2024   9:05:00PM"},
        {"ja_JP.UTF-8", "-1,234.50", "-¥1,235", "2024/03/05", "火曜日, 5. 3月", "2024/03/05  21:05:00"},
        {"zh_TW.UTF-8", "-1,234.50", "-NT$1,234.50", "2024/3/5", "星期二, 5. 3月", "2024/3/5  下午09:05:00"},
        {"th_TH.UTF-8", "-1,234.50", "-฿1,234.50", "5/3/2567", "วันอังคาร, 5. มีนาคม", "5/3/2567  21:05:00"},
    };
    for (const auto& [locale, number, amount, date, longDate, dateTime] : cases) {
        // The defaults are replaced in each round, before the table is made and evaluates
        // anything.
        UserDefaults user(locale);
        FLTableInterface table;
        auto evaluate = [&](const char* formula) {
            // Takes the quotation marks off the printed text. The first and last characters are
            // cut whatever they are, so an error would lose two letters as well.
            std::string literal = table.evaluate(formula);
            return literal.substr(1, literal.size() - 2);
        };
        EXPECT_EQ(evaluate("ToText(-1234.5)"), number);
        EXPECT_EQ(evaluate("ToText(-$1234.5)"), amount);
        EXPECT_EQ(evaluate("ToText(CDate(2024, 3, 5))"), date);
        EXPECT_EQ(evaluate("ToText(CDate(2024, 3, 5), \"dddd, d. MMMM\")"), longDate);
        EXPECT_EQ(evaluate("ToText(CDateTime(2024, 3, 5, 21, 5, 0))"), dateTime);
    }
}

TEST(ToText, heedsTheUsersTextForZero)
{
    UserDefaults user("en_US.UTF-8", {{u"NumericUseSystemDefaults", u"No"}, {u"NumericZeroValue", u"none"}});
    // The user's text replaces a zero both where places are given and where a picture is.
    expectResults({{"ToText(0, 0)", "\"none\""}, {"ToText(0, \"0.0\", 0)", "\"none\""}});
}

TEST(ToText, heedsOneSymbolPerPage)
{
    UserDefaults user("en_US.UTF-8", {{u"CurrencyOneSymbolPerPage", u"Yes"}});
    // The symbol is left out only if the formula doesn't give places: with an explicit 2 it is
    // back.
    expectResults({{"ToText($5)", "\"5.00\""}, {"ToText($5, 2)", "\"$5.00\""}});
}

TEST(ConcatText, takesAnyValues)
{
    UserDefaults user("en_US.UTF-8");
    FLTableInterface table;
    // One value of 40,000 characters is within the limit, but two joined make 80,000, more than
    // 65,534. The field None below makes a whole concatenation null.
    table.addField("Long", "string", "null", "\"" + std::string(40000, 'x') + "\"", "null");
    table.addField("None", "date", "null", "null", "null");
    expectResults(table,
        {
            {"\"Total: \" & 5", "\"Total: 5.00\""},
            {"5 & $6 & true", "\"5.00$6.00True\""},
            {"CDate(2024, 1, 5) & \"\" & CTime(21, 5, 0)", "\"1/5/2024 9:05:00PM\""},
            {"\"a\" & {None}", "null"},
            {"{Long} & {Long}", "error: A string can be at most 65534 characters long. <{Long} & {Long}>"},
        });
}

TEST(FormatPictures, areMeasured)
{
    // The sums follow the pictures, separators first. In the first row 4 spaces are followed by 2
    // for yy, 4 for yyyy, 2 for M, 11 for MMM and 25 for MMMM. Quotation marks count nothing, so
    // 'a''b' h has 4 characters. A picture that can't be read gets 65534, the greatest length of a
    // string.
    const struct {
        const char16_t* picture;
        FLPictureParts parts;
        std::uint32_t length;
    } cases[] = {
        {u"yy yyyy M MMM MMMM", FLPictureParts::date, 4 + 2 + 4 + 2 + 11 + 25},
        {u"d dd ddd dddd", FLPictureParts::date, 3 + 2 + 2 + 18 + 14},
        {u"h:mm:ss tt t", FLPictureParts::time, 4 + 6 + 7 + 1},
        {u"'a''b' h", FLPictureParts::date, 4},
        {u"yyyyy", FLPictureParts::date, 65534},
        {u"\"open", FLPictureParts::both, 65534},
    };
    // The 7 is the length assumed for tt, as the third row shows. A longer name in the user's
    // language wins, as the 14 letters in Latvian do over 10.
    for (const auto& [picture, parts, length] : cases)
        EXPECT_EQ(pictureMaximumLength(picture, 7, parts), length) << KTString(picture).toUtf8();

    // Longer names than usual: "çərşənbə axşamı" and "priekšpusdienā".
    EXPECT_EQ((UserDefaults("az_AZ.UTF-8"), pictureMaximumLength(u"dddd", 0, FLPictureParts::date)), 15);
    // The comma sets the locale before measuring, and the temporary object lives until the whole
    // expression has been evaluated.
    EXPECT_EQ((UserDefaults("lv_LV.UTF-8"), pictureMaximumLength(u"tt", 10, FLPictureParts::time)), 14);
}

/*
 * Checks the arithmetic, rounding and random functions of formulas, mainly by comparing printed
 * results from an FLTableInterface. Beyond plain results, the tests require that amounts stay
 * amounts, that tiny binary errors never change a whole number, and that neither floating-point
 * flags nor the rounding mode of the host make trouble. Two tests touch the floating-point state
 * of the thread: one clears its flags before it evaluates, the other changes the rounding mode and
 * has it put back.
 */
#include "formulas/functions/FormulaCases.h"
#include "ktlib/base/KTScope.h"

#include <cfenv>

TEST(MathFunctions, arithmetic)
{
    // Flags stay set until cleared, so one left by earlier code would fail the check at the end.
    std::feclearexcept(FE_ALL_EXCEPT);
    // Int goes down, so -2.5 gives -3, while Remainder keeps the sign of its first argument. RGB
    // has red in the lowest byte: 255 + 128 * 256 + 1 * 65536 = 98559.
    expectResults({
        {"Remainder(7, 3)", "1"},
        {"Remainder(-7, 3)", "-1"},
        {"Remainder(361056436393369, 97)", "41"},
        {"Remainder(0.8, 0.1)", "0"},
        {"Remainder(7, 0)", "error: Division by zero. <Remainder(7, 0)>"},
        {"Abs(-2.5)", "2.5"},
        {"Int(-2.5)", "-3"},
        {"Int(2.5)", "2"},
        {"Sgn(-0.01)", "-1"},
        {"Sgn(0)", "0"},
        {"Sgn(30)", "1"},
        {"Round(Sin(vxPi / 2), 9)", "1"},
        {"Round(Cos(vxPi), 9)", "-1"},
        {"Round(Tan(vxPi / 4), 9)", "1"},
        {"Round(Atn(1) * 4 - vxPi, 9)", "0"},
        {"Exp(0)", "1"},
        {"Exp(1000)", "error: Numeric overflow. <Exp(1000)>"},
        {"Sqr(6.25)", "2.5"},
        {"Sqr(-1)", "error: The argument to 'Sqr' must be nonnegative. <Sqr(-1)>"},
        {"Round(Log(Exp(3)), 9)", "3"},
        {"Log(0)", "error: The argument to 'Log' must be positive. <Log(0)>"},
        {"2 ^ 10", "1024"},
        {"2 ^ (-1)", "0.5"},
        {"(-8) ^ 0.5", "error: Numeric overflow. <(-8) ^ 0.5>"},
        {"0 ^ (-1)", "error: Numeric overflow. <0 ^ (-1)>"},
        {"CBool(0.01)", "true"},
        {"CBool(0)", "false"},
        {"RGB(255, 128, 1)", "98559"},
        {"RGB(0, 256, 0)", "error: Number must be between 0 and 255. <RGB(0, 256, 0)>"},
        {"RGB(0, 0, 1.5)", "error: Number must be between 0 and 255. <RGB(0, 0, 1.5)>"},
    });
    // Cases such as Sqr(-1), Log(0) and Remainder(7, 0) have to be caught before the operation
    // itself, which would raise these flags. Overflow isn't tested for.
    EXPECT_EQ(std::fetestexcept(FE_INVALID | FE_DIVBYZERO), 0); // which can end a host
}

TEST(MathFunctions, keepTheKindOfAmounts)
{
    FLTableInterface table;
    table.addField("T.Amount", "currency", "null", "-12.345", "null");
    for (const char* formula : {"Abs({T.Amount})", "Int({T.Amount})", "Round({T.Amount}, 1)", "Fix({T.Amount})",
             "RoundUp({T.Amount})", "Ceiling({T.Amount}, 5)", "Remainder({T.Amount}, 5)"}) {
        FLTableFormula& kept = table.addFormula("Kept", formula);
        // The type is read only after a successful compile; ASSERT_TRUE leaves the test otherwise.
        ASSERT_TRUE(table.compile(kept).succeeded());
        EXPECT_EQ(kept.getValueType(), RDValueType::currency) << formula;
    }
    expectResults(
        table, {{"Int({T.Amount})", "-13"}, {"Round({T.Amount}, 2)", "-12.35"}, {"Ceiling({T.Amount}, 5)", "-15"}});
}

TEST(MathFunctions, rounding)
{
    // Halves go away from zero, and noise is forgiven: 0.29 * 100 lies just below 29 as a double,
    // yet Truncate gives 29. Ceiling and RoundUp go away from zero and Floor towards it, so
    // Ceiling(-2.5) is -3 and Floor(-2.5) is -2. A multiple of 0 is an error only for Floor with a
    // nonzero number.
    expectResults({
        {"Round(2.5)", "3"},
        {"Round(-2.5)", "-3"},
        {"Round(0.5)", "1"},
        {"Round(1.005, 2)", "1.01"},
        {"Round(1234.5678, -2)", "1200"},
        {"Round(1.23456789, 6)", "1.234568"},
        {"Round(45035996273704.97, 2) - 45035996273704.97", "0"},
        {"Round(1, 11)", "error: The number of decimal places is too large or not an integer. <Round(1, 11)>"},
        {"Round(1, -21)", "error: The number of decimal places is too large or not an integer. <Round(1, -21)>"},
        {"Round(1, 1.5)", "error: The number of decimal places is too large or not an integer. <Round(1, 1.5)>"},
        {"Truncate(-2.7)", "-2"},
        {"Fix(2.789, 2)", "2.78"},
        {"Truncate(0.29 * 100)", "29"},
        {"RoundUp(-2.1)", "-3"},
        {"RoundUp(2.01, 1)", "2.1"},
        {"RoundUp(2.1, 1)", "2.1"},
        {"Ceiling(-2.5)", "-3"},
        {"Ceiling(2.1, 0.5)", "2.5"},
        {"Floor(-2.5)", "-2"},
        {"Floor(0.3, 0.1)", "0.3"},
        {"MRound(-7, 2)", "-8"},
        {"MRound(7, -3)", "6"},
        {"Floor(5, 0)", "error: Division by zero. <Floor(5, 0)>"},
        {"Floor(0, 0)", "0"},
        {"Ceiling(5, 0)", "0"},
        {"MRound(5, 0)", "0"},
    });
}

TEST(MathFunctions, romanNumerals)
{
    // A higher second argument allows shorter forms: 499 goes from CDXCIX down to ID, which is 500
    // less 1. Fractions are dropped, so 1994.9 is 1994.
    expectResults({
        {"Roman(0)", "\"\""},
        {"Roman(1994.9)", "\"MCMXCIV\""},
        {"Roman(3999)", "\"MMMCMXCIX\""},
        {"Roman(499)", "\"CDXCIX\""},
        {"Roman(499, 1)", "\"LDVLIV\""},
        {"Roman(499, 2)", "\"XDIX\""},
        {"Roman(499, 3)", "\"VDIV\""},
        {"Roman(499, 4)", "\"ID\""},
        {"Roman(4000)", "error: Argument #1 of 'Roman' is out of range. <4000>"},
        {"Roman(-1)", "error: Argument #1 of 'Roman' is out of range. <-1>"},
        {"Roman(5, 5)", "error: Argument #2 of 'Roman' is out of range. <5>"},
    });
}

TEST(MathFunctions, randomNumbersFollowTheirSeed)
{
    // A negative argument sets the seed, 0 repeats the last number and no argument draws the next.
    // In the loop Rnd(0) therefore tests the number that Rnd(1) has just drawn, against both
    // limits of 0 <= x < 1.
    expectResults({
        {"Rnd(-1) = Rnd(-1)", "true"},
        {"Rnd(-1) = Rnd(-2)", "false"},
        {"Rnd(-5) = Rnd(0)", "true"},
        {"Rnd(-5) = Rnd()", "false"},
        {"local numbervar i; local numbervar wrong := 0; for i := 1 to 1000 do "
         "(if Rnd(1) < 0 or Rnd(0) >= 1 then wrong := wrong + 1); wrong",
            "0"},
    });
}

// 0.023 * 1000 lies just below 23, and 0.011 * 1000 just above 11. Whatever makes whole numbers takes them for these.
TEST(MathFunctions, noiseMakesNoDifference)
{
    FLTableInterface table;
    table.addField("Low", "number", "null", "0.023", "null");
    table.addField("High", "number", "null", "0.011", "null");
    table.addField("Text", "string", "null", "\"abcdefghijklmnopqrstuvwxyz\"", "null");
    // With ~ for the number, and = for it without noise.
    static constexpr const char* formulas[] = {"Int(~)", "Int(-~)", "Ceiling(~)", "Ceiling(-~)", "Floor(~)",
        "Floor(~ / 10, 0.1)", "MRound(~)", "RoundUp(~)", "Truncate(~)", "Remainder(~, 1)", "Remainder(100, ~)",
        "~ \\ 1", "~ mod 4", "Roman(~)", "Sgn(~ - =)", "Left({Text}, ~)", "Mid({Text}, ~, ~)", "{Text}[~]",
        "{Text}[1 to ~]", "Length(Space(~))", "Chr(~ + 50)", "ChrW(~ + 50)", "ReplicateString(\"a\", ~)",
        "Choose(~ - = + 2, \"a\", \"b\", \"c\")", "ToText(1 / 3, ~ / = * 5)", "MonthName(~ - = + 3)",
        "numberVar array a; redim a[~]; UBound(a)", "Color(~, ~, ~)", "DateAdd(\"h\", ~, #2024-01-01#)",
        "DateSerial(2000 + ~, ~, ~)", "TimeSerial(~, ~, ~)", "CDate(2024, 1, ~)", "CTime(~, ~, ~)",
        "CDate(2024, 1, 1) + ~", "CTime(1, 2, 3) - ~", "CDate(~)", "CUMPRINC(0.01, 24, 1000, 1, ~, 0)",
        "DB(1000, 100, 24, ~)", "VDB(1000, 100, 24, 0, ~)", "DollarDE(~, 16)"};
    auto evaluate = [&](const char* formula, const char* number, const char* whole) {
        std::string text;
        for (const char c : std::string_view(formula))
            text += c == '~' ? std::string(number) : c == '=' ? std::string(whole) : std::string(1, c);
        return table.evaluate(text);
    };
    for (const char* formula : formulas) {
        // The side with noise must match the one with the plain number. Rounding down would
        // otherwise give 22 here, and rounding up would give 12 in the line below.
        EXPECT_EQ(evaluate(formula, "({Low} * 1000)", "23"), evaluate(formula, "23", "23")) << formula;
        EXPECT_EQ(evaluate(formula, "({High} * 1000)", "11"), evaluate(formula, "11", "11")) << formula;
    }
}

// A host may have set any way of rounding.
TEST(MathFunctions, hostsMayRoundAsTheyLike)
{
    static constexpr FormulaCase cases[] = {
        {"Date(2024, 3, 5) + 7", "#2024-03-12#"},
        {"#2024-03-05 6:00# + 0.25", "#2024-03-05 12:00:00#"},
        {"Round(7.25, 1)", "7.3"},
        {"Round(1250, -2)", "1300"},
        {"Int(0.57 * 100)", "57"},
        {"0.1 + 0.2 = 0.3", "true"},
        {"1.2 - 0.704 - 0.496", "0"},
        {"Mid(\"abc\", 2)", "\"bc\""},
        {"[4, 5, 6][3]", "6"},
        {"ToText(1234.565, 2, \"\", \".\")", "\"1234.57\""},
        {"ToNumber(\"1234.5\")", "1234.5"},
    };
    // These are the modes other than FE_TONEAREST, the usual default.
    for (const int mode : {FE_UPWARD, FE_DOWNWARD, FE_TOWARDZERO}) {
        // The capture reads the mode when this object is made, so it must come before fesetround,
        // or the changed mode would be the one put back.
        const KTAtEnd restore([before = std::fegetround()] { std::fesetround(before); });
        std::fesetround(mode);
        FLTableInterface table;
        for (const auto& [formula, result] : cases)
            EXPECT_EQ(table.evaluate(formula), result) << formula << " in mode " << mode;
    }
}

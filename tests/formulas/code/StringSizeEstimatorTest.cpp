/*
 * Checks the size that compiling gives a string formula, a bound on the text it may return. Sizes
 * are in bytes, two for each character and two for the terminating 0, so "abc" takes 8. Tables
 * pair formulas with sizes, and compile() is enough for them. A few formulas are also run, to see
 * that long results come out whole.
 */
#include "formulas/code/CodeFixture.h"

using StringSizeEstimatorTest = CodeTest;

// The size of the longest string allowed, 65534 characters: (65534 + 1) * 2.
static constexpr std::uint32_t unknown = 131070;

TEST_F(StringSizeEstimatorTest, boundsTheResult)
{
    // Ten characters: (10 + 1) * 2.
    table.addField("S10", "string", "null", "null", "null")->valueSize = 22;
    // Joined texts add their characters and alternatives take the longest, so Switch counts "abcd"
    // and gives 10. A piece of n characters cut by Left, Mid or a constant range counts as 2n + 1:
    // Left with 3.5 has n = 3, so 7 characters and 16 bytes, and Mid from 2 leaves 9, so 19
    // characters and 40 bytes. A count known only during the run gives the largest size, except
    // where the source itself is the bound, as in {S10}[{NR}].
    static constexpr std::pair<const char*, std::uint32_t> cases[] = {
        {"\"ab\" + \"c\"", 8},
        {"{S10} + \"c\"", 24},
        {"{S10} & \"c\"", 24},
        {"Previous({S10})", 22},
        {"if {B} then \"abc\" else {S10}", 22},
        {"{S10}[{N}]", 6},
        {"{S10}[{NR}]", 22},
        {"{S10}[2 to 3]", 12},
        {"[\"a\", {S10}][{N}]", 22},

        {"Roman({N})", 32},
        {"Choose({N}, \"abc\", {S10})", 22},
        {"IIf({B}, \"abc\", {S10})", 22},
        {"Switch({B}, \"abc\", {B}, \"abcd\", {B}, \"ab\")", 10},
        {"Maximum({SA})", unknown},
        {"MonthName({N})", 100},
        {"Trim({S10})", 22},
        {"ToWords({N})", 1400},
        {"ReplicateString({S10}, 3)", 62},
        {"ReplicateString({S10}, {N})", unknown},
        {"Mid({S10}, 2, 3)", 16},
        {"Mid({S10}, 2)", 40},
        {"Mid({S10}, 12)", 4},
        {"Mid({S10}, {N})", unknown},
        {"Left({S10}, 3.5)", 16},
        {"Left({S10}, {N})", unknown},
        {"Space(3)", 8},
        {"Space({N})", unknown},
        {"Chr({N})", 6},

        {"ToText({N})", 304},
        {"ToText({C})", 324},
        {"ToText({N}, 2)", 272},
        {"ToText({N}, 2, \"\")", 172},
        {"ToText({N}, \"#,##0.00\")", 140},
        {"ToText({B})", 60},
        {"ToText({S10})", 22},
        {"ToText({D})", 244},
        {"ToText({D}, \"yyyy\")", 20},
        {"ToText({T})", 124},
        {"ToText({T}, \"HH:mm\")", 24},
        {"ToText({DT})", 364},
        {"{N} & {B}", 362},
    };
    for (const auto& [formula, size] : cases)
        EXPECT_EQ(compile(formula).getValueSize(), size) << formula;
}

// Whatever isn't known is taken at its longest.
TEST_F(StringSizeEstimatorTest, isNeverTooSmall)
{
    table.addField("S10", "string", "null", "null", "null")->valueSize = 22;
    // A local variable has the size of its last assignment, but after a branch, a loop or the
    // right side of and/or the longer possibility counts. A loop that appends to its own variable
    // has no bound, nor has a global or shared variable, which other formulas may set. Replace
    // counts the most matches that fit: "ab" fits five times into ten characters, giving 15 and so
    // 32 bytes, while a search text of unknown length may be one character, giving 30 and 62.
    static constexpr std::pair<const char*, std::uint32_t> cases[] = {
        {"local stringVar x := \"abc\"; x", 8},
        {"local stringVar x := \"abc\"; x := \"a\"; x", 4},
        {"local stringVar x := \"abc\"; if {B} then x := \"a\"; x", 8},
        {"local stringVar x := \"abc\"; {B} and (x := \"a\") = \"b\"; x", 8},
        {"local stringVar x := \"abc\"; {B} or (x := \"a\") = \"b\"; x", 8},
        {"local stringVar x := \"abc\"; while {B} do x := \"a\"; x", 8},
        {"local stringVar x := \"abc\"; while {B} do x := x + \"a\"; x", unknown},
        {"stringVar x := \"abc\"; x", unknown},
        {"shared stringVar x := \"abc\"; x", unknown},
        {"local stringVar array x := [\"abc\", \"a\"]; x[1] := \"a\"; x[{N}]", 8},
        {"local stringVar x := \"a\"; x[(x := {S10}; {NR})]", 22},

        {"Replace({S10}, \"ab\", \"xyz\")", 32},
        {"Replace({S10}, {S10}, \"xyz\")", 62},
        {"Replace({S10}, \"abc\", \"xyz\")", 22},
        {"Replace({S10}, \"\", \"xyz\")", 22},
        {"URLEncode({S10})", 182},
        {"ToText({N}, 2, {S10})", 372},
        {"ToText({N}, {S10})", 452},
    };
    for (const auto& [formula, size] : cases)
        EXPECT_EQ(compile(formula).getValueSize(), size) << formula;

    // Two characters, of two and three bytes in UTF-8. Three bytes become nine characters such as
    // %E2%82%AC, hence 10 * 9 characters or 182 bytes for {S10} above.
    table.addField("Text", "string", "null", "\"\xC3\xA4\xE2\x82\xAC\"", "null")->valueSize = 6;
    table.addField("Big", "number", "null", "10000000000000000", "null");
    EXPECT_EQ(table.evaluate("URLEncode({Text})"), "\"%C3%A4%E2%82%AC\"");
    EXPECT_EQ(table.evaluate("ToText({Big}, \"0\", 0, \"\", \"\")"), "\"10000000000000000\"");
    // Seventeen digits need five separators, and with ten characters each these outweigh the
    // digits.
    EXPECT_EQ(table.evaluate("ToText({Big}, \"#,##0.0\", 1, \" thousand \", \" and \")"),
        "\"10 thousand 000 thousand 000 thousand 000 thousand 000 thousand 000 and 0\"");
}

TEST_F(StringSizeEstimatorTest, measuresCustomFunctionsByTheirArguments)
{
    auto add = [&](const std::string& name, const std::string& text, FLSyntax syntax = FLSyntax::vortane) {
        table.addFormula(name, text, syntax, FLFormulaKind::customFunction);
    };
    // Measured anew for each call: "a" gives 1 + 1 and the default "abc", so 5 characters or 12
    // bytes, while "ab" with an empty second argument gives 4 characters or 10 bytes.
    add("twice", "function (stringVar s, optional stringVar t := \"abc\") s + s + t");
    EXPECT_EQ(compile("twice(\"a\")").getValueSize(), 12U);
    EXPECT_EQ(compile("twice(\"ab\", \"\")").getValueSize(), 10U);

    // Left with a result that is longer than the last one
    add("early",
        "Function early (n As Number)\nearly = \"abcd\"\nIf n = 1 Then Exit Function\nearly = \"a\"\nEnd Function",
        FLSyntax::basic);
    EXPECT_EQ(compile("early({N})").getValueSize(), 10U);
    add("inLoop",
        "Function inLoop (n As Number)\nDo While n > 0\nIf n = 1 Then Exit Function\ninLoop = \"abcd\"\nn = n - "
        "1\nLoop\n"
        "inLoop = \"a\"\nEnd Function",
        FLSyntax::basic);
    // The exit stands before the assignment in the text, yet can follow it in time. With n = 2 the
    // first pass stores "abcd" and the second one leaves with it.
    EXPECT_EQ(compile("inLoop({N})").getValueSize(), 10U);

    // Each uses the next two.
    constexpr int count = 40;
    // Followed call by call, this would be 2^40 calls of the last function. The text added differs
    // at each level, so the same function is met with arguments of many lengths. The result would
    // be far longer than a string may be.
    for (int i = 0; i < count; ++i) {
        std::string next = "f" + std::to_string(i + 1);
        add("f" + std::to_string(i),
            "function (stringVar s) " + next + "(s + \"" + std::string(i, 'x') + "\") + " + next + "(s)");
    }
    add("f" + std::to_string(count), "function (stringVar s) s");
    EXPECT_EQ(compile("f0(\"a\")").getValueSize(), unknown);
}

/*
 * Compares the instructions that a formula compiles to with a written listing, to show which parts
 * are worked out while compiling and which stay for the run. Most tests hold a table of formulas
 * and expected listings, and a loop sends each formula through code(). Where the listing can't
 * show the point, table.evaluate() runs the formula and gives its result as text. Both work on the
 * fixture's table, so a print date set there holds for the calls after it.
 */
#include "formulas/code/CodeFixture.h"
#include "ktlib/base/KTError.h"
#include "ktlib/calendar/KTCalendar.h"
#include "messages/formulas.h"

// Adds one helper to the common fixture. The day given must lie in January or December, as the
// expected texts are written for those two months.
class FormulaSimplifierTest : public CodeTest {
protected:
    // Formulas that guard themselves against a day on which their other branch has no value.
    void expectToRunOn(KTDate day)
    {
        // The print date has to be set before the first evaluate(), since CurrentDate is already
        // replaced by its value when a formula is compiled.
        table.setPrintDateTime(static_cast<std::uint32_t>(day), 0);
        std::int32_t year = 0, month = 0, dayOfMonth = 0;
        DateToYearMonthDay(day, year, month, dayOfMonth);
        // For 2024-01-05 this gives "-" and "February.", for 2024-12-31 "November: " and "-".
        const std::string before = month == 1 ? "\"-\"" : "\"November: \"",
                          after = month == 12 ? "\"-\"" : "\"February.\"";
        // In January the else branch would ask for the name of month 0.
        EXPECT_EQ(
            table.evaluate("if Month(CurrentDate) = 1 then \"-\" else MonthName(Month(CurrentDate) - 1) + \": \""),
            before);
        // In December the default branch would ask for the name of month 13.
        EXPECT_EQ(table.evaluate(
                      "select Month(CurrentDate) case 12: \"-\" default: MonthName(Month(CurrentDate) + 1) + \".\""),
            after);
        // Neither month 1 nor month 12 is in 2 to 11, so the left side is false and decides the
        // result. The right side would need a date in month 0 or month 13.
        EXPECT_EQ(table.evaluate("Month(CurrentDate) in 2 to 11 and {N} in Date(2024, Month(CurrentDate) - 1, 1) - "
                                 "Date(2024, 1, 1) to Day(Date(2024, Month(CurrentDate) + 1, 1) - 1)"),
            "false");
    }
};

TEST_F(FormulaSimplifierTest, findsValues)
{
    // Sums are grouped from the left. In 1 + 2 + {N} + 3 + 4 the first two become 3, but 3 and 4
    // stay apart because each is added to something that holds {N}. A constant list is written as
    // its elements and a MakeArray, and a single 2 beside a range becomes 2 to 2. Where a part
    // fails, what encloses it stays too: 5 mod 0 keeps both additions and the call of Abs around
    // it.
    static constexpr std::pair<const char*, const char*> cases[] = {
        {"Abs(-2) + 1", "PushNumber 3"},
        {"{N} + (1 + 2) * 3", "{N}; PushNumber 9; AddNumber"},
        {"1 + 2 + {N} + 3 + 4", "PushNumber 3; {N}; AddNumber; PushNumber 3; AddNumber; PushNumber 4; AddNumber"},
        {"Rnd + Sin(0)", "CallFunction Rnd 0; PushNumber 0; AddNumber"},
        {"$1 + 2", "PushCurrency 3"},
        {"1 < 2", "PushBoolean true"},
        {"Date(2024, 2, 28) + 2", "PushDate #2024-03-01#"},
        {"Time(1, 2, 3) + 1", "PushTime #01:02:04#"},
        {"DateTime(2024, 1, 5, 1, 2, 3) + 1", "PushDateTime #2024-01-06 01:02:03#"},
        {"UpperCase(\"a\") + \"b\"", "PushString \"Ab\""},
        {"{N} in 1 + 1 to_ 2 * 5", "{N}; PushNumberRange 2 to_ 10; InNumberRange"},
        {"{N} in [1 + 1, 4 to 5]",
            "{N}; PushNumberRange 2 to 2; PushNumberRange 4 to 5; MakeArray number range array 2; InNumberRangeArray"},
        {"{S} in Split(\"a b\")", "{S}; PushString \"a\"; PushString \"b\"; MakeArray string array 2; InStringArray"},
        {"Replace({S}, \"a\" + \"b\", Left(\"xyz\", 2))",
            "{S}; PushString \"ab\"; PushString \"xy\"; CallFunction Replace 3"},
        {"if 1 > 2 then {N} else 5", "PushNumber 5"},
        {"1; 2", "PushNumber 2"},

        // Left to the run of the formula, and to others that will read the code
        {"1 / 0", "PushNumber 1; PushNumber 0; DivideNumber"},
        {"{N} + 1 / 0", "{N}; PushNumber 1; PushNumber 0; DivideNumber; AddNumber"},
        {"URLDecode(\"a%00b\")", "PushString \"a%00b\"; CallFunction URLDecode 1"},
        {"\"a\" & Chr(256)", "PushString \"a\"; PushNumber 256; CallFunction Chr 1; ConcatText"},
        {"Abs(1 + 5 mod 0) + 1",
            "PushNumber 1; PushNumber 5; PushNumber 0; ModNumber; AddNumber; CallFunction Abs 1; PushNumber 1; "
            "AddNumber"},
        {"CDate(\"2 May\")", "PushString \"2 May\"; CallFunction CDate 1"}, // in the year of the run
        {"IsDate(\"2/29\")", "PushString \"2/29\"; CallFunction IsDate 1"},
    };
    for (const auto& [formula, expected] : cases)
        EXPECT_EQ(code(formula), expected) << formula;

    // Day 2460314 is 2024-01-05, so one day more gives the date in the next line.
    table.setPrintDateTime(2460314, 0);
    EXPECT_EQ(code("CurrentDate + 1"), "PushDate #2024-01-06#");
    // The error names the division and not the call around it, so the place in the text must
    // survive the attempt to work out Abs.
    EXPECT_EQ(table.evaluate("Abs(1 / 0)"), "error: Division by zero. <1 / 0>");
    EXPECT_EQ(table.evaluate("1 / 0"), "error: Division by zero. <1 / 0>");
    // The decoded text has three characters, the middle one with code 0. A length that stopped
    // there would give 2 instead of 4.
    EXPECT_EQ(table.evaluate("Length(URLDecode(\"a%00b\")) + 1"), "4");

    // What isn't reached may fail, however deep inside a constant.
    expectToRunOn(YearMonthDayToDate(2024, 1, 5));
    // The last day of the year turns the branches round: here the month after is the one that
    // doesn't exist.
    expectToRunOn(YearMonthDayToDate(2024, 12, 31));

    // A value that can't be had yet is no error.
    KTCode earlier = KTRStoreError(codes::numberRequired);
    // The compiler tries the division and fails. That failure must not enter the error chain,
    // where the caller's own error has to remain the first.
    compile("1 / 0");
    EXPECT_EQ(GetKTErrorChain().getFirstCode(), earlier);
}

TEST_F(FormulaSimplifierTest, knowsConditions)
{
    // A constant on the left can decide alone, so false and {B} never reads {B}. In {B} and false
    // the field is still read first, because a null there makes the whole result null; both
    // branches then push false. A chosen branch keeps the type of the whole if, hence
    // NumberToCurrency after {N}. In the last select, case 1 can go, but the next list holds {N}
    // and must be compared during the run.
    static constexpr std::pair<const char*, const char*> cases[] = {
        {"true and {B}", "{B}"},
        {"{B} and true", "{B}"},
        {"false and {B}", "PushBoolean false"},
        {"{B} and false", "{B}; JumpIfFalse L1; PushBoolean false; Jump L2; L1: PushBoolean false; L2: End"},
        {"true or {B}", "PushBoolean true"},
        {"{B} or false", "{B}"},
        {"false or {B}", "{B}"},
        {"false xor {B}", "{B}"},
        {"{B} xor false", "{B}"},
        {"true eqv {B}", "{B}"},
        {"{B} eqv true", "{B}"},
        {"true imp {B}", "{B}"},
        {"false imp {B}", "PushBoolean true"},
        {"if 1 = 1 then {N} else {C}", "{N}; NumberToCurrency"},
        {"if 1 = 2 then {N}", "PushNumber 0"},
        {"if 1 = 2 or {B} then {N} else if true and 2 = 2 then 1 else 2",
            "{B}; JumpIfFalse L1; {N}; Jump L2; L1: PushNumber 1; L2: End"},
        {"while false do {N}", "PushBoolean true"},
        {"numberVar i; for i := 5 to 1 do {N}", "PushBoolean true"},
        {"numberVar i; for i := 1 to 5 step -1 do {N}", "PushBoolean true"},

        {"select 2 case 1: {N} case 2: {N} + 1 default: 0", "{N}; PushNumber 1; AddNumber"},
        {"select 3 case 1: {N} case 2: {N} + 1 default: 0", "PushNumber 0"},
        {"select 3 case 1: {S} case {N}, 3: \"b\" default: \"c\"",
            "PushNumber 3; StoreVariable __selectExprVar1; {N}; PushNumber 3; MakeArray number array 2; InNumberArray; "
            "JumpIfFalse L1; PushString \"b\"; Jump L2; L1: PushString \"c\"; L2: End"},
    };
    for (const auto& [formula, expected] : cases)
        EXPECT_EQ(code(formula), expected) << formula;
    // As a loop that runs compares them: the start is 0.05 and some noise.
    EXPECT_EQ(table.evaluate("numberVar i; local numberVar n; for i := 0.05 / 29 * 29 to 0.05 do n := n + 1; n"), "1");
    // The cases may differ in their types.
    EXPECT_EQ(table.evaluate("select 2 case 1: \"a\" case $2: \"b\" case is > 1: \"c\" default: \"d\""), "\"b\"");
    // The list holds a variable, so it can't be decided while compiling. The number 2 is compared
    // with the currency amounts 3 and 2 and finds the second.
    EXPECT_EQ(table.evaluate("numberVar n := 2; select 2 case 1: \"a\" case $3, $n: \"b\" default: \"d\""), "\"b\"");
}

// During a run the values of parameters and of constant fields are known.
TEST(FormulaSimplifier, readsConstantFields)
{
    // With hasContext true the compiler may read the values of parameters and constant fields. The
    // last check turns it off to show that the same formula then keeps its field.
    struct Report final : FLTableInterface {
        bool hasContextUnlessDocumentFlag(bool) override { return hasContext; }
        bool hasContextAndFlag(bool) override { return hasContext; }
        bool hasContext = true;
    } report;
    // The three values are those of the previous, the current and the next record. The kind is set
    // after adding the field but before anything is compiled.
    report.addField("?Rate", "number", "null", "5", "null")->kind = FLFieldKind::parameter;
    report.addField("?Rates", "number range array", "null", "[1 to 2, upfrom 7]", "null")->kind =
        FLFieldKind::parameter;
    // A parameter without a value.
    report.addField("?Open", "number", "null", "null", "null")->kind = FLFieldKind::parameter;
    report.addField("Fixed", "string", "null", "\"a\"", "null")->time = FLFieldTime::constant;
    // N has a value too, but is neither a parameter nor constant, so it must still be read for
    // each record.
    report.addField("N", "number", "null", "1", "null");

    // Compiles the text as a formula of the report and gives its instructions in the short form
    // that the fixture's code() uses.
    auto code = [&](const char* text) {
        FLTableFormula& formula = report.addFormula("Formula", text);
        EXPECT_TRUE(report.compile(formula).succeeded()) << text;
        return CodeTest::shorten(dump(formula.getCompiled()->code).toUtf8());
    };
    EXPECT_EQ(code("{?Rate} + 1"), "PushNumber 6");
    EXPECT_EQ(code("{N} in {?Rates}"),
        "{N}; PushNumberRange 1 to 2; PushNumberRange upfrom7; MakeArray number range array 2; InNumberRangeArray");
    // A null can't be written as a constant, so the field is read during the run.
    EXPECT_EQ(code("{?Open} + 1"), "{?Open}; PushNumber 1; AddNumber");
    EXPECT_EQ(code("{Fixed} + \"b\""), "PushString \"ab\"");
    EXPECT_EQ(code("IsNull({Fixed})"), "PushBoolean false");
    // When the calculation fails, the field stays as well: the listing shows {?Rate} and not 5.
    EXPECT_EQ(code("{?Rate} / 0"), "{?Rate}; PushNumber 0; DivideNumber");
    report.hasContext = false;
    EXPECT_EQ(code("{?Rate} + 1"), "{?Rate}; PushNumber 1; AddNumber");
}

TEST_F(FormulaSimplifierTest, leavesOutTheResultVariable)
{
    // An assignment to Formula that is the whole text leaves just its value.
    EXPECT_EQ(code("Formula = 1 + 2", FLSyntax::basic), "PushNumber 3");
    // With a statement before it, the variable is stored, popped and read again.
    EXPECT_EQ(code("Dim x\nFormula = {N}", FLSyntax::basic), "{N}; StoreVariable Formula; Pop; Formula");
}

// Each of the calls gives 65000 characters.
TEST_F(FormulaSimplifierTest, doesNotLetFormulasGrowWithoutBounds)
{
    // Written out, the constants would take 1000 * 65000, or 65 million, characters. The {N} added
    // below keeps the formula as a whole from being a constant.
    std::string text;
    for (int i = 0; i < 1000; ++i)
        text += "ReplicateString(\"x\", 65000);";
    EXPECT_LT(dump(compile(text + "{N}").getCompiled()->code).view().size(), 5'000'000U);
}

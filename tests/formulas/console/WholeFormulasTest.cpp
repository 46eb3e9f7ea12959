/*
 * Takes formulas the whole way from text to result, in both syntaxes, with custom functions and
 * for several kinds of formula. A SampleTable stands for the report, and evaluate() or
 * evaluateBasic() compiles a formula, runs it on the current record and gives the result as text.
 * Failures come back the same way, as the message and the piece of the formula it points to, so
 * one comparison covers both.
 */
#include "formulas/console/FLTableInterface.h"
#include "ktlib/calendar/KTCalendar.h"

namespace {

// A small report with one record before and one after the current one.
struct SampleTable : FLTableInterface {
    SampleTable()
    {
        // Noon, in seconds since midnight.
        setPrintDateTime(static_cast<std::uint32_t>(YearMonthDayToDate(2024, 3, 15)), 12 * 3600);
        // The values are those of the previous, the current and the next record, where "null"
        // means that there is none.
        addField("Amount", "currency", "10", "12.5", "null");
        addField("Count", "number", "null", "4", "5");
        addField("Name", "string", "null", "\"Ann\"", "\"Bob\"");
        addField("Day", "date", "null", "#2024-01-05#", "null");
        addField("Paid", "boolean", "null", "true", "null");
        // Null in the current record, though not in the one before.
        addField("None", "number", "1", "null", "null");
        addField("Sizes", "number array", "null", "[3, 5, 8]", "null");
        // The underscore leaves out the end it stands at, so 5 isn't in this range.
        addField("Range", "number range", "null", "3 to_ 5", "null");
        addField("Picture", "blob", "null", "\"\"", "null");
        addFormula("Net", "{Amount} * 2");
        // Doesn't compile. The table takes it all the same, and a formula that uses it gets null.
        addFormula("Broken", "1 +");
        // With y left out, Twice(4) is 4 * 2 + 1 = 9; Twice(4, 2) is 10.
        addFormula("Twice", "Function (numberVar x, optional numberVar y := 1) x * 2 + y", FLSyntax::vortane,
            FLFormulaKind::customFunction);
    }
};

struct Case {
    const char* formula;
    const char* result;
};

} // namespace

TEST(WholeFormulas, vortane)
{
    // Operands are taken from left to right and a null ends the calculation, so IsNull({None}) or
    // {None} > 0 is true but the reverse order gives null. An end given as a date and left out
    // with an underscore leaves out the whole day: nine o'clock on March 15 is not in CurrentDate
    // _to April 1, though it is later than midnight, and is in CurrentDate to April 1. Net is 12.5
    // * 2, so {@Net} + 1 is 26.
    const Case cases[] = {
        {"1 + 2 * 3", "7"},
        {"0.1 + 0.2 = 0.3", "true"},
        {"\"abc\" = \"ABC \"", "true"},
        {"", "null"},
        {"numberVar x := 5; x * 2", "10"},
        {"local numberVar i; local numberVar s; for i := 1 to 100 do s := s + i; s", "5050"},
        {"if {Count} > 3 then \"many\" else \"few\"", "\"many\""},
        {"{Amount} * {Count}", "50"},
        {"{None} + 1", "null"},
        {"IsNull({None}) or {None} > 0", "true"},
        {"{None} > 0 or IsNull({None})", "null"},
        {"Previous({Amount}) + {Amount}", "22.5"},
        {"Next({Amount}) + {Amount}", "null"},
        {"{Day} + 1", "#2024-01-06#"},
        {"5 in {Sizes} and not (5 in {Range})", "true"},
        {"{Sizes}[2]", "5"},
        {"{@Net} + 1", "26"},
        {"Twice(4)", "9"},
        {"Twice(4, 2)", "10"},
        {"CurrentDate", "#2024-03-15#"},
        {"#2024-03-15 9:00# in #2024-03-14 9:00# to_ CurrentDate", "false"},
        {"#2024-03-15 9:00# in CurrentDate _to #2024-04-01 9:00#", "false"},
        {"#2024-03-15 9:00# in CurrentDate to #2024-04-01 9:00#", "true"},
        {"dateVar range r; if {Count} > 9 then r := Last7Days else if {Count} > 3 then r := MonthToDate; Minimum(r)",
            "#2024-03-01#"},

        {"1 - true", "error: A number is required here. <true>"},
        {"{Unknown}", "error: This field name is not known. <{Unknown}>"},
        {"{Picture}", "error: A blob field cannot be used in a formula. <{Picture}>"},
        {"{@Broken} + 1", "null"},
        {"Twice()", "error: Not enough arguments have been given to this function. <Twice()>"},
        {"Twice(1, 2, 3)", "error: Too many arguments have been given to this function. <3>"},
        {"Twice(\"a\")", "error: A number is required here. <\"a\">"},
        {"1 to 5", "error: The result of a formula cannot be a range. <1 to 5>"},
        {"1; [1, 2]", "error: The result of a formula cannot be an array. <[1, 2]>"},
        {"{Count} / ({Count} - 4)", "error: Division by zero. <{Count} / ({Count} - 4)>"},
    };
    SampleTable table;
    for (const auto& [formula, result] : cases)
        EXPECT_EQ(table.evaluate(formula), result) << formula;
}

TEST(WholeFormulas, customFunctions)
{
    SampleTable table;
    // The functions have to be in the table before a formula that calls them is compiled.
    auto add = [&](const char* name, const char* text, FLSyntax syntax = FLSyntax::vortane) {
        table.addFormula(name, text, syntax, FLFormulaKind::customFunction);
    };
    // Exit Function leaves with the value assigned so far: Capped(9) is 3 and Capped(4 - 2) is 2,
    // together 5.
    add("Capped",
        "Function Capped (x As Number)\nIf x > 3 Then\nCapped = 3\nExit Function\nEnd If\nCapped = x\nEnd Function",
        FLSyntax::basic);
    add("Doubled", "Function (stringVar s) s + s");
    // Unlike a formula, a custom function may give an array: [3, 5] for 4, whose sum is 8.
    add("Neighbours", "Function (numberVar n) [n - 1, n + 1]");
    // Its own name is never assigned, so it has no result to give.
    add("Nothing", "Function Nothing (x As Number)\nx = 1\nEnd Function", FLSyntax::basic);
    // Calls itself without an end. This has to become an error of the caller and not an endless
    // run.
    add("Endless", "Function (numberVar n) Endless(n - 1)");
    const Case cases[] = {
        {"Capped(9) + Capped({Count} - 2)", "5"},
        {"Doubled(Doubled({Name}))", "\"AnnAnnAnnAnn\""},
        {"Sum(Neighbours(4))", "8"},
        {"Nothing(1)", "error: There is an error in this custom function. Please edit it for more details. <Nothing>"},
        {"Endless(1)", "error: There is an error in this custom function. Please edit it for more details. <Endless>"},
    };
    for (const auto& [formula, result] : cases)
        EXPECT_EQ(table.evaluate(formula), result) << formula;
}

TEST(WholeFormulas, basic)
{
    // In this syntax the result is what was assigned to Formula, which can also be read: the loop
    // makes it 0 + 1 + 2 + 3 = 6. A missing assignment has no place in the text, so its error ends
    // with an empty <>.
    const Case cases[] = {
        {"Formula = 1 + 2 * 3", "7"},
        {"Dim x\nx = {Amount}\nFormula = x * 2", "25"},
        {"Dim i As Number\nFormula = 0\nFor i = 1 To 3\nFormula = Formula + i\nNext i", "6"},
        {"If {Count} > 3 Then\nFormula = \"many\"\nElse\nFormula = \"few\"\nEnd If", "\"many\""},
        {"Formula = {None}", "null"},
        {"Dim x\nx = 1", "error: The special variable 'Formula' must be assigned a value within the formula. <>"},
        {"Formula = 1 To 2", "error: The result of a formula cannot be a range. <1 To 2>"},
        {"Formula = Array(1, 2)", "error: The result of a formula cannot be an array. <Array(1, 2)>"},
    };
    SampleTable table;
    for (const auto& [formula, result] : cases)
        EXPECT_EQ(table.evaluateBasic(formula), result) << formula;
}

// The kind of a formula demands a type of result, and often a time.
TEST(WholeFormulas, kinds)
{
    // Pairs a kind with a formula, since the same text can be right for one kind and wrong for
    // another: {Count} is a good formatting formula, but no selection and no constant. A wrong
    // type of result concerns the formula as a whole and points to no text, while a wrong time
    // points to the function that demands it. For topNValue, 2 * 5 passes because it can be worked
    // out beforehand.
    const struct {
        FLFormulaKind kind;
        Case row;
    } cases[] = {
        {FLFormulaKind::recordSelection, {"{Count} > 3", "true"}},
        {FLFormulaKind::recordSelection, {"{Count}", "error: The result of selection formula must be a boolean. <>"}},
        {FLFormulaKind::recordSelection,
            {"WhilePrintingRecords; true",
                "error: The formula cannot be evaluated at the time specified. <WhilePrintingRecords>"}},
        {FLFormulaKind::formatting, {"{Count}", "4"}},
        {FLFormulaKind::formatting, {"\"red\"", "error: The formula result must be a number. <>"}},
        {FLFormulaKind::formatting,
            {"WhileReadingRecords; 1",
                "error: Formatting formulas must be print-time formulas. <WhileReadingRecords>"}},
        {FLFormulaKind::topNValue, {"{Count}", "error: A constant expression is required here. <{Count}>"}},
        {FLFormulaKind::topNValue, {"2 * 5", "10"}},
    };
    SampleTable table;
    for (const auto& [kind, row] : cases)
        EXPECT_EQ(table.evaluate(row.formula, FLSyntax::vortane, kind), row.result) << row.formula;
}

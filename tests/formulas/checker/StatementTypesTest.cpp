/*
 * Checks which types formula statements and variables receive. The rows hand a formula text to
 * check() and compare the string it returns, which is either the typed tree, written as
 * kind:type(children), or an error message followed by the text it points at in angle brackets.
 * The first test uses the default syntax, where a declaration names the type. The other two use
 * Basic syntax, where a Dim variable has no type until a value supplies it.
 */
#include "formulas/checker/CheckerFixture.h"

using StatementTypesTest = CheckerTest;

// Conversions are nodes of their own in the tree, so a row fixes their order as well as the final
// type. Assigning {n} to a currencyVar range array wraps the number three times from the inside
// out: ToRange, ToCurrencyRange, ToArray. A conversion that is added, dropped or moved changes the
// expected string.
TEST_F(StatementTypesTest, variablesAndStatements)
{
    // An if without else still needs a second value of the same type: 0 for a number, <null> for a
    // date-time, ToRange(0) for the range variable r. The field {n range} gets an error instead.
    // When the branches differ, they are converted to one common type: 1, $2 and 3 to 4 all end as
    // currencyRange, and the nested If takes that type too. In a select, the first comparison
    // assigns the hidden variable and the later one reads it, so {n} occurs once in the tree.
    struct {
        const char* text;
        const char* tree;
    } const cases[] = {
        {"numberVar x := 5; x + 1",
            "Sequence:number(Assign:number(global x:number, 5), "
            "Add:number(VariableValue:number(global x:number), 1))"},
        {"currencyVar range array x := {n}",
            "Assign:currencyRangeArray(global x:currencyRangeArray, "
            "ToArray:currencyRangeArray(ToCurrencyRange:currencyRange(ToRange:numberRange({n}:number))))"},
        {"local dateTimeVar x := {d}", "Assign:dateTime(local x:dateTime, ToDateTimeAtStart:dateTime({d}:date))"},
        {"numberVar array x; redim x[5]; x[{n}] := 7; x[2]",
            "Sequence:number(VariableValue:numberArray(global x:numberArray), "
            "ReDim:numberArray(global x:numberArray, 5), AssignElement:number(global x:numberArray, {n}:number, 7), "
            "VariableSubscript:number(global x:numberArray, 2))"},
        {"numberVar x; (x; x) * 2",
            "Sequence:number(VariableValue:number(global x:number), Multiply:number("
            "Sequence:number(VariableValue:number(global x:number), VariableValue:number(global x:number)), 2))"},

        {"if {b} then 1", "If:number({b}:boolean, 1, 0)"},
        {"if {b} then {dt}", "If:dateTime({b}:boolean, {dt}:dateTime, <null>)"},
        {"if {b} then 1 else if {b} then $2 else 3 to 4",
            "If:currencyRange({b}:boolean, ToCurrencyRange:currencyRange(ToRange:numberRange(1)), "
            "If:currencyRange({b}:boolean, ToRange:currencyRange($2), "
            "ToCurrencyRange:currencyRange(RangeTo:numberRange(3, 4))))"},
        {"local numberVar range r; if {b} then r := {n range}",
            "Sequence:numberRange(VariableValue:numberRange(local r:numberRange), If:numberRange({b}:boolean, "
            "Assign:numberRange(local r:numberRange, {n range}:numberRange), ToRange:numberRange(0)))"},
        {"if {b} then {n range}", "The word 'else' is missing. <{n range}>"},
        {"if {b} then {n array} else {n}", "This array must be subscripted.  For example: Array [i]. <{n}>"},
        {"if {b} then {n} else {s}", "A number is required here. <{s}>"},
        {"if {n} then 1", "A boolean is required here. <{n}>"},

        {"numberVar x; for x := 1 to 3 do x",
            "Sequence:boolean(VariableValue:number(global x:number), For:boolean(ForStart:number(global x:number, 1), "
            "3, 1, VariableValue:number(global x:number)))"},
        {"stringVar x; for x := 1 to 3 do x", "A number is required here. <x>"},
        {"numberVar x; for x := 1 to 3 step {s} do x", "A number is required here. <{s}>"},
        {"while {n} do 1", "A boolean is required here. <{n}>"},
        {"do exit while while {b}", "DoWhile:boolean(ExitWhile:boolean, {b}:boolean)"},

        // The hidden variable of a select takes the type of what is selected.
        {"select {n} case 1, 2 : \"a\" case upFrom 3 : \"b\"",
            "If:string(In:boolean(Assign:number(local __selectExprVar1:number, {n}:number), "
            "Array:numberArray(1, 2)), \"a\", If:string(In:boolean(VariableValue:number("
            "local __selectExprVar1:number), Array:numberRangeArray(UpFrom:numberRange(3))), \"b\", \"\"))"},

        {"numberVar x := {s}", "A number is required here. <{s}>"},
        {"numberVar x := {n array}", "This array must be subscripted.  For example: Array [i]. <{n array}>"},
        {"stringVar range x := {n}", "A string range is required here. <{n}>"},
        {"numberVar x; x[1] := 5", "An array variable is required here. <x>"},
        {"numberVar x; redim x[5]", "An array is required here. <x>"},
    };
    // EXPECT_EQ carries on after a mismatch, so one run reports all the rows that differ, and the
    // streamed text tells which formula each failure belongs to.
    for (const auto& [text, tree] : cases)
        EXPECT_EQ(check(text), tree) << text;
}

// The settled type also shows at places before the assignment that decides it. In the second row x
// is declared first and printed as numberArray, although it gets that type only from x = a, and a
// got its own from a = 5, where the parentheses of a() turn 5 into an array. A variable that never
// gets a value stays unassigned, as Formula does in the row with the For loop.
TEST_F(StatementTypesTest, variablesWithoutTypeTakeThatOfTheirFirstValue)
{
    // In the rows with Formula = x followed by Formula = 1, the error falls on x whether or not a
    // later line assigns {s} to it. The tree ends with Formula, whose value is the result, and
    // formula in lower case means the same variable.
    struct {
        const char* text;
        const char* tree;
    } const cases[] = {
        {"Formula = {n}", "Sequence:number(Assign:number(local Formula:number, {n}:number), local Formula:number)"},
        {"Dim x, a()\na = 5\nx = a\nformula = x(1)",
            "Sequence:number(VariableValue:numberArray(local x:numberArray), "
            "VariableValue:numberArray(local a:numberArray), "
            "Assign:numberArray(local a:numberArray, ToArray:numberArray(5)), "
            "Assign:numberArray(local x:numberArray, VariableValue:numberArray(local a:numberArray)), "
            "Assign:number(local formula:number, VariableSubscript:number(local x:numberArray, 1)), "
            "local Formula:number)"},
        {"Dim i\nFor i = 1 To 2\nNext",
            "Sequence:unassigned(VariableValue:number(local i:number), "
            "For:boolean(ForStart:number(local i:number, 1), 2, 1, -), local Formula:unassigned)"},
        {"Formula = 1\nFormula = {s}", "A number is required here. <{s}>"},
        {"Formula = {n range}", "The result of a formula cannot be a range. <{n range}>"},
        {"Formula = {n range array}", "The result of a formula cannot be an array. <{n range array}>"},
        {"Dim x, y\ny = x",
            "A number, currency amount, boolean, date, time, date-time, or string is required here. <x>"},
        {"Dim x\nFormula = x\nFormula = 1\nx = {s}", "A number is required here. <x>"},
        {"Dim x\nFormula = x\nFormula = 1", "A number is required here. <x>"},
        {"Dim a()\nReDim a(5)", "An array is required here. <a>"},
    };
    for (const auto& [text, tree] : cases)
        EXPECT_EQ(check(text, FLSyntax::basic), tree) << text;
}

// Each of the variables gets its type by the first value; looking through the formula for each would take minutes.
TEST_F(StatementTypesTest, manyVariablesWithoutType)
{
    // Builds 20000 pairs such as "Dim x0" and "x0 = 1", each with a different name, so that each
    // variable has its own first value to be found.
    std::string text;
    for (int i = 0; i < 20000; ++i)
        text += "Dim x" + std::to_string(i) + "\nx" + std::to_string(i) + " = 1\n";
    // Only the start of the tree is compared. Its type, number, comes from x7 through Formula, so
    // the type has passed from one untyped variable to another. The duration isn't asserted: a
    // slow search shows as a long run, not as a failed comparison.
    EXPECT_TRUE(check(text + "Formula = x7", FLSyntax::basic).starts_with("Sequence:number("));
}

/*
 * Parses formulas in Basic syntax and compares the tree, dumped as nested text, or else the error
 * message with the piece of text that it marks. Formulas go through parseBasic of the fixture,
 * function definitions through parse with the kind customFunction. A formula returns its value
 * through a variable named Formula, so its tree ends by reading that variable; a custom function
 * does the same with the variable of its own name.
 */
#include "formulas/parser/ParserFixture.h"

using BasicParserTest = ParserTest;

// What follows the statements in every tree.
static const std::string result = "local Formula:unassigned";

// Several forms share one node. Until becomes Not around the condition, ElseIf an If in the else
// branch, and an explicit size in Dim a ReDimPreserve after the declaration. A block of If or
// Select ends with true, and an empty block is just true. Select stores its value in
// __selectExprVar1 within the first In and reads it from there in later cases, so that the
// expression is evaluated once.
TEST_F(BasicParserTest, readsLinesAndStatements)
{
    // In these texts a colon separates statements as a line end does, "_" at the end of a line
    // continues it, and an apostrophe inside a string starts no comment. A one-line If ends with
    // its line, which is why the second Rnd stands outside the If. The name after Next is compared
    // without regard to case.
    struct {
        std::string text;
        std::string tree; // without the surrounding Sequence and the result
    } const cases[] = {
        {"Formula = 5", "Assign(" + result + ", 5)"},
        {"formula = 5 ' five\r\n", "Assign(local formula:unassigned, 5)"},
        {"\n: Rem nothing\n\nFormula = 5 : : Rem five", "Assign(" + result + ", 5)"},
        {"Formula = _ \n 5", "Assign(" + result + ", 5)"},
        {"Let Formula = Left(\"a\"\"b'\", 1)(2)", "Assign(" + result + ", Subscript(Left(\"a\"b'\", 1), 2))"},
        {"Formula = Array(1, PreviousValue({A.x}))", "Assign(" + result + ", MakeArray(1, PreviousValue({A.x})))"},
        {"Call Rnd(1) : Rnd", "Rnd(1), Rnd"},
        {"Option Loop 5\nRnd", "OptionLoop(5), Rnd"},

        {"Dim a, b(), c(5) As Number, d As String Range, e() As Date",
            "local a:unassigned, local b:unassignedArray, ReDimPreserve(local c:numberArray, 5), local d:stringRange, "
            "local e:dateArray"},
        {"Global a As Double : Shared b As Currency : Local c As DateTime",
            "global a:number, shared b:currency, local c:dateTime"},
        {"Dim a()\na(1) = 2\nReDim Preserve a(3), a(4) : ReDim a(5)",
            "local a:unassignedArray, AssignElement(local a:unassignedArray, 1, 2), "
            "ReDimPreserve(local a:unassignedArray, 3), ReDimPreserve(local a:unassignedArray, 4), "
            "ReDim(local a:unassignedArray, 5)"},

        {"If 1 Then Rnd : Abs(1) Else Rnd", "If(1, Sequence(Rnd, Abs(1), true), Sequence(Rnd, true))"},
        {"If 1 Then Rnd\nRnd", "If(1, Sequence(Rnd, true)), Rnd"},
        {"If 1 Then\nRnd\nElseIf 2 Then\n\nElseIf 3 Then\nRnd\nElse\nRnd\nEnd If",
            "If(1, Sequence(Rnd, true), If(2, true, If(3, Sequence(Rnd, true), Sequence(Rnd, true))))"},

        {"Do While 1\nExit Do\nLoop", "WhileDo(1, ExitWhile)"},
        {"Do Until 1\nRnd\nLoop", "WhileDo(Not(1), Rnd)"},
        {"Do\nRnd\nLoop While 1", "DoWhile(Rnd, 1)"},
        {"Do\nRnd\nLoop Until 1", "DoWhile(Rnd, Not(1))"},
        {"While 1\nRnd\nWend", "WhileWend(1, Rnd)"},
        {"Dim i\nFor i = 1 To 3 Step 2\nExit For\nNext I",
            "local i:unassigned, For(ForStart(local i:unassigned, 1), 3, 2, ExitFor)"},
        {"Dim i\nFor i = 1 To 3\nNext", "local i:unassigned, For(ForStart(local i:unassigned, 1), 3, -)"},

        {"Select Case 5\n\nCase 1, 2\nRnd\nCase Is > 3\nCase Else\nRnd\nEnd Select",
            "If(In(Assign(local __selectExprVar1:unassigned, 5), Array(1, 2)), Sequence(Rnd, true), "
            "If(In(local __selectExprVar1:unassigned, Array(UpFromExcluding(3))), true, Sequence(Rnd, true)))"},
        {"Select Case 5\nCase Else\nRnd\nEnd Select", "5, Rnd, true"},
        {"Select Case 5\nEnd Select", "5, true"},
    };
    for (const auto& [text, tree] : cases)
        EXPECT_EQ(parseBasic(text), "Sequence(" + tree + ", " + result + ")") << text;
    // A text without statements gives no tree at all, not even the final read of Formula.
    EXPECT_EQ(parseBasic(""), "-");
    EXPECT_EQ(parseBasic("\r\n' nothing\r\n"), "-");
}

TEST_F(BasicParserTest, tellsWhatIsMissing)
{
    // Empty angle brackets mean that the text ended where something was missing. An underscore
    // with nothing on the next line is not a continuation and is left over, and % is no operator
    // here, though it is one in the other syntax. Exit Function is refused in a formula; it needs
    // a custom function around it.
    struct {
        const char* text;
        const char* error;
    } const cases[] = {
        {"5", "A statement is expected here. <5>"},
        {"x = 5", "A statement is expected here. <x>"},
        {"Formula = Red",
            "A number, currency amount, boolean, date, time, date-time, or string is expected here. <Red>"},
        {"Formula = 1_\n", "The remaining text does not appear to be part of the formula. <_>"},
        {"Formula = 1 _\n", "The remaining text does not appear to be part of the formula. <_>"},
        {"Formula 5", "An equals sign is expected here. <5>"},
        {"Let 5", "A variable name is expected here. <5>"},
        {"Call 5", "A function name is expected here. <5>"},
        {"Rnd(1", "The ) is missing. <>"},
        {"Formula = 1 % 2", "The remaining text does not appear to be part of the formula. <% 2>"},
        {"Dim a(5)", "The 'As' clause is required when an explicit array dimension is given. <>"},
        {"Dim a, a", "A variable cannot be redeclared. <a>"},
        {"Dim a As Text", "A variable type (for example, 'String') is missing. <Text>"},
        {"Dim a As Boolean Range", "A boolean range variable is not allowed. <Range>"},
        {"ReDim Formula 5", "A ( is expected here. <5>"},
        {"If 1 Rnd", "The keyword 'Then' is missing. <Rnd>"},
        {"If 1 Then\nRnd", "'End If' is expected here. <>"},
        {"If 1 Then\nEnd Select", "The keyword 'If' is missing. <Select>"},
        {"If 1 Then\nElse Rnd\nEnd If", "The following statement should start on a new line. <Rnd>"},
        {"Do Rnd\nLoop", "The keyword 'While' is missing. <Rnd>"},
        {"Do\nRnd\nLoop", "The keyword 'While' is missing. <>"},
        {"Do While 1\nWend", "The keyword 'Loop' is missing. <Wend>"},
        {"While 1\nLoop", "The keyword 'Wend' is missing. <Loop>"},
        {"Dim i, j\nFor i = 1 To 3\nNext j",
            "Matching 'For' and 'Next' counter variables must have the same name. <j>"},
        {"Dim i\nFor i = 1 To 3\nLoop", "The keyword 'Next' is missing. <Loop>"},
        {"Exit Function", "The keyword 'Do' is missing. <Function>"},
        {"Exit While", "The keyword 'Do' is missing. <While>"},
        {"Select 5", "The keyword 'Case' is missing. <5>"},
        {"Select Case 5 Case 1", "The following statement should start on a new line. <Case>"},
        {"Select Case 5\nRnd", "'End Select' is expected here. <Rnd>"},
        {"Rnd\nEnd If", "The remaining text does not appear to be part of the formula. <End If>"},
    };
    for (const auto& [text, error] : cases)
        EXPECT_EQ(parseBasic(text), error) << text;
}

// The fixture names the formula f, and the name after Function has to match it, ignoring case. The
// declared return type becomes the type of the local variable f, which the body assigns and the
// tree reads last. A missing parameter list is dumped as "-". Parameters need a type, optional
// ones also a default, and none without Optional may follow them.
TEST_F(BasicParserTest, readsCustomFunctions)
{
    struct {
        const char* text;
        const char* tree;
    } const cases[] = {
        {"\nRem f\nFunction F (a() As Number, Optional b As String = \"x\") As Number Range\nf = 1\nExit Function\n"
         "End Function\n' end\n",
            "Sequence(FunctionDefinition(local a:numberArray, OptionalParameter(local b:string, \"x\"), "
            "Sequence(Assign(local f:numberRange, 1), ExitFunction)), local f:numberRange)"},
        {"Function f\nf = 1\nEnd Function",
            "Sequence(FunctionDefinition(-, Assign(local f:unassigned, 1)), local f:unassigned)"},
        {"Function f() As Date\nEnd Function", "Sequence(FunctionDefinition(-, local f:date), local f:date)"},
        {"Function g", "The custom function name 'f' is expected here. <g>"},
        {"Function f(a)", "The keyword 'As' is missing. <)>"},
        {"Function f(a As Number, a As Number)", "A variable cannot be redeclared. <a>"},
        {"Function f(Optional a As Number = 1, b As Number)", "The keyword 'Optional' is missing. <b>"},
        {"Function f(Optional a As Number)", "An equals sign is expected here. <)>"},
        {"Function f\nGlobal x\nEnd Function", "Only local variables can be used within a custom function. <Global>"},
        {"Function f\nf = 1", "'End Function' is expected here. <>"},
    };
    // The kind makes the parser expect a function definition, so errors are about Function and End
    // Function rather than about statements.
    for (const auto& [text, tree] : cases)
        EXPECT_EQ(parse(text, FLSyntax::basic, FLFormulaKind::customFunction), tree) << text;
}

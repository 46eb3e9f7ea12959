/*
 * Parses formulas in the Vortane syntax and compares the dumped tree, or the error message with
 * the text that it marks. Most tests are tables of rows that go through parse of the fixture,
 * which offers the fields {A.x} and {A.y} and the custom function Twice. Others look at the nodes
 * directly to check their text ranges, use parseCall for fields written as text, or feed in very
 * long and deeply nested formulas. Since a successful parse is dumped, those formulas also put the
 * walk through the finished tree to the test.
 */
#include "formulas/parser/ParserFixture.h"

#include "formulas/base/FLUserFunctionManager.h"

using VortaneParserTest = ParserTest;

TEST_F(VortaneParserTest, operatorsBindInTheirOwnOrder)
{
    // There are no nodes for <>, <= and >=; they are written as Not around Equal, Greater and
    // Less. Less and greater bind tighter than =, so the two kinds can be mixed, but neither kind
    // can be chained with itself: 1 = 2 = 3 stops at the second =. An exponent can't begin with a
    // sign.
    struct {
        const char* text;
        const char* tree;
    } const cases[] = {
        {"1 + 2 * 3", "Add(1, Multiply(2, 3))"},
        {"1 - 2 - 3", "Subtract(Subtract(1, 2), 3)"},
        {"8 \\ 2 * 3", "IntegerDivide(8, Multiply(2, 3))"},
        {"8 mod 5 \\ 2", "Modulo(8, IntegerDivide(5, 2))"},
        {"10 % 5 / 2", "Divide(Percent(10, 5), 2)"},
        {"1 + 8 mod 5", "Add(1, Modulo(8, 5))"},
        {"2 ^ 3 ^ 2", "Power(Power(2, 3), 2)"},
        {"-2 ^ 2", "Negate(Power(2, 2))"},
        {"- - $ + 2 * 3", "Multiply(Negate(Negate(CurrencyOf(UnaryPlus(2)))), 3)"},
        {"\"a\" & 1 + 2", "Concatenate(\"a\", Add(1, 2))"},
        {"\"a\" & 1 to 2 + 3", "Concatenate(\"a\", RangeTo(1, Add(2, 3)))"},
        {"not {A.x} = {A.y}", "Equal(Not({A.x}), {A.y})"},
        {"1 < 2 = 3 >= 4", "Equal(Less(1, 2), Not(Less(3, 4)))"},
        {"1 <> 2", "Not(Equal(1, 2))"},
        {"1 <= 2", "Not(Greater(1, 2))"},
        {"1 in 2 to_ 3 and 4 in is >= 5 or yes", "Or(And(In(1, RangeToExcludingHigh(2, 3)), In(4, UpFrom(5))), true)"},
        {"1 _to 2", "RangeToExcludingLow(1, 2)"},
        {"1 _to_ 2", "RangeToExcludingBoth(1, 2)"},
        {"upTo_ 1 in is < 1", "In(UpToExcluding(1), UpToExcluding(1))"},
        {"upTo 1 in is <= 1", "In(UpTo(1), UpTo(1))"},
        {"upFrom_ 1 in is > 1", "In(UpFromExcluding(1), UpFromExcluding(1))"},
        {"\"a\" like \"b\" imp \"a\" startsWith \"b\" eqv no xor no",
            "Imp(Like(\"a\", \"b\"), Eqv(StartsWith(\"a\", \"b\"), Xor(false, false)))"},
        {"(1 + 2) * 3", "Multiply(Add(1, 2), 3)"},
        {"{A.x}[1][2 to 3] ^ 2", "Power(Subscript(Subscript({A.x}, 1), RangeTo(2, 3)), 2)"},

        {"1 = 2 = 3", "The remaining text does not appear to be part of the formula. <= 3>"},
        {"1 < 2 > 3", "The remaining text does not appear to be part of the formula. <> 3>"},
        {"1 to 2 to 3", "The remaining text does not appear to be part of the formula. <to 3>"},
        {"2 ^ -2", "A number, currency amount, boolean, date, time, date-time, or string is expected here. <->"},
        {"is = 5", "One of the comparison operators <, <=, > or >= is expected here. <=>"},
        {"1 +", "A number, currency amount, boolean, date, time, date-time, or string is expected here. <>"},
        {"{A.x}[1", "The ] is missing. <>"},
        {"(1", "The ) is missing. <>"},
    };
    for (const auto& [text, tree] : cases)
        EXPECT_EQ(parse(text), tree) << text;
}

TEST_F(VortaneParserTest, readsLiteralsAndNames)
{
    // The limits are tested on both sides where that matters: 65534 characters in a string, 254 in
    // a name. Digits are judged by value, not by count: 400 zeros before a 7 are harmless, while
    // 309 nines exceed the largest double, about 1.8e308. A date without a year is moved to the
    // current one from 2024, a leap year in which 2/29 exists; in 2026 two years are added.
    struct {
        std::string text;
        std::string tree;
    } const cases[] = {
        {"1.5", "1.5"},
        {".5", "0.5"},
        {"1.", "1"},
        {"0.123456789", "0.123456789"},
        {"0." + std::string(400, '0') + "1", "0"},
        {std::string(400, '0') + "7", "7"},
        {std::string(309, '9'), "There are too many digits in this number. <" + std::string(309, '9') + ">"},
        {"1e5", "The remaining text does not appear to be part of the formula. <e5>"},
        {"[1,1e5]", "The ] is missing. <e5>"},

        {"'it''s \"new\"'", "\"it's \"new\"\""},
        {"\"say \"\"yes\"\"\"", "\"say \"yes\"\""},
        {"'open\n'", "The matching ' for this string is missing. <'open>"},
        {"\"open", "The matching \" for this string is missing. <\"open>"},
        {"'" + std::string(65534, 'x') + "'", "\"" + std::string(65534, 'x') + "\""},
        {"'" + std::string(65535, 'x') + "'",
            "There are too many characters in this string. <'" + std::string(65535, 'x') + ">"},

        {"{a.X}", "{A.x}"},
        {"{A.z}", "This field name is not known. <{A.z}>"},
        {"{A.x\n}", "The matching } for this field name is missing. <{A.x>"},
        {"{" + std::string(257, 'x') + "}",
            "There are too many characters in this field name. <{" + std::string(257, 'x') + ">"},

        {"#1/2/2003 10:30#", "#2003-01-02 10:30:00#"},
        {"#10:30#", "#10:30:00#"},
        {"#2/29 10:30#", "DateAdd(\"yyyy\", Subtract(Year(CurrentDate), 2024), #2024-02-29 10:30:00#)"},
        {"#December 30, 1899#", "#1899-12-30 00:00:00#"},
        {"#nonsense#", "This date time literal was not understood. <#nonsense#>"},
        {"#1/2/2003", "The matching # for this date time literal is missing. <#1/2/2003>"},
        {"#" + std::string(255, ' ') + "#",
            "There are too many characters in this date time literal. <#" + std::string(255, ' ') + ">"},

        {"TODAY", "CurrentDate"},
        {"RED", "vxRed"},
        {"previous({A.x})", "PreviousValue({A.x})"},
        {"twice(1, 2)", "Twice(1, 2)"},
        {"Now()", "The remaining text does not appear to be part of the formula. <Now()>"},
        {"1 + Now", "A number, currency amount, boolean, date, time, date-time, or string is expected here. <Now>"},
        {"numberVar " + std::string(254, 'x'), "global " + std::string(254, 'x') + ":number"},
        {"numberVar " + std::string(255, 'x'),
            "There are too many letters and digits in this name. <" + std::string(255, 'x') + ">"},
        {"stringVar größe_2", "global größe_2:string"},

        {"", "-"},
        {" // nothing\r\n;;\t", "-"},
        {"1 // one\n// more\n", "1"},
        {"1 ? 2", "The remaining text does not appear to be part of the formula. <? 2>"},
        {std::string("1\0 nonsense", 11), "1"},
    };
    // The rows are std::string because some are built to a length and one contains a null
    // character. That row passes its size of 11, as the text would otherwise be cut at the null
    // before the parser sees it; the parser itself stops there and returns 1.
    for (const auto& [text, tree] : cases)
        EXPECT_EQ(parse(text), tree) << text;
}

// Extra semicolons vanish, and a sequence in parentheses melts into the one around it, but as an
// argument it stays a node of its own. An else belongs to the nearest if and takes the whole
// expression after it, so the 4 + 5 is all in the else branch. A declared variable hides a
// constant such as red.
TEST_F(VortaneParserTest, readsStatements)
{
    // Variables are global unless declared otherwise, and may be declared again with the same
    // type. They have to be declared before for or redim can use them. The start value of for ends
    // before a comparison, hence the missing 'to' at "<". As in Basic, select assigns its value to
    // a hidden variable in the first In, and without a default it ends in true.
    struct {
        const char* text;
        const char* tree;
    } const cases[] = {
        {"1;", "1"},
        {";;1;;2", "Sequence(1, 2)"},
        {"(1; 2); 3", "Sequence(1, 2, 3)"},
        {"Left((1; 2), 3)", "Left(Sequence(1, 2), 3)"},
        {"PageNumber()", "PageNumber"},

        {"if 1 then 2", "If(1, 2)"},
        {"if 1 then 2 else if 3 then 4 else if 5 then 6 else 7", "If(1, 2, If(3, 4, If(5, 6, 7)))"},
        {"if 1 then if 2 then 3 else 4", "If(1, If(2, 3, 4))"},
        {"1 + if 2 then 3 else 4 + 5", "Add(1, If(2, 3, Add(4, 5)))"},
        {"if 1 2", "The keyword 'then' is missing. <2>"},
        {"if 1 then 2 else if 3 else", "The keyword 'Then' is missing. <else>"},

        {"numberVar n; N := n := 2 + 3",
            "Sequence(global n:number, Assign(global N:number, Assign(global n:number, Add(2, 3))))"},
        {"shared currencyVar range array c", "shared c:currencyRangeArray"},
        {"local stringVar red := 'r'; red", "Sequence(Assign(local red:string, \"r\"), local red:string)"},
        {"numberVar array a; a[1] := 2; a[1]",
            "Sequence(global a:numberArray, AssignElement(global a:numberArray, 1, 2), "
            "VariableSubscript(global a:numberArray, 1))"},
        {"numberVar array a; redim a[3]; redim preserve a[4]",
            "Sequence(global a:numberArray, ReDim(global a:numberArray, 3), ReDimPreserve(global a:numberArray, 4))"},
        {"numberVar n; numberVar n", "Sequence(global n:number, global n:number)"},
        {"numberVar n; stringVar n", "A variable cannot be redeclared with a different type. <n>"},
        {"booleanVar range n", "A boolean range variable is not allowed. <range>"},
        {"local n", "A variable type (for example, 'numberVar') is missing. <n>"},
        {"numberVar 5", "A variable name is expected here. <5>"},
        {"redim x[1]", "A variable name is expected here. <x>"},
        {"numberVar array a; redim a 1", "A [ is expected here. <1>"},

        {"numberVar i; for i := 1 to 5 + 5 step 2 do exit for",
            "Sequence(global i:number, For(ForStart(global i:number, 1), Add(5, 5), 2, ExitFor))"},
        {"for i := 1 to 2 do 3", "A variable name is expected here. <i>"},
        {"numberVar i; for i := 1 < 2 to 3 do 4", "The keyword 'to' is missing. <<>"},
        {"while 1 do exit while", "WhileDo(1, ExitWhile)"},
        {"do (1; 2) while 3", "DoWhile(Sequence(1, 2), 3)"},
        {"do 1", "The keyword 'while' is missing. <>"},
        {"exit 1", "The keyword 'while' is missing. <1>"},

        {"select 5 case 1, 2: 'a' case 3 to 4: 'b' default: 'c'",
            "If(In(Assign(local __selectExprVar1:unassigned, 5), Array(1, 2)), \"a\", "
            "If(In(local __selectExprVar1:unassigned, Array(RangeTo(3, 4))), \"b\", \"c\"))"},
        {"select 5 default: 6", "Sequence(5, 6)"},
        {"select 5", "Sequence(5, true)"},
        {"select 5 case 1 2", "A colon is expected here. <2>"},

        {"option loop 0", "OptionLoop(0)"},
        {"option loop 5; 1; 2", "Sequence(OptionLoop(5), 1, 2)"},
        {"option loop 2.5", "A positive integer is expected here. <2.5>"},
        {"option loop -1", "A positive integer is expected here. <->"},
        {"option 1", "The keyword 'loop' is missing. <1>"},
        {"option loop 5 6", "The remaining text does not appear to be part of the formula. <6>"},
    };
    for (const auto& [text, tree] : cases)
        EXPECT_EQ(parse(text), tree) << text;
}

// The function is parsed as the table's own formula Twice, not as a temporary one, so that the
// last row can show that its name is unknown inside its own body. Elsewhere a call to twice is
// accepted. The parameters come first in the node, with "-" for none, and the body last.
TEST_F(VortaneParserTest, readsCustomFunctions)
{
    struct {
        const char* text;
        const char* tree;
    } const cases[] = {
        {"function () 1", "FunctionDefinition(-, 1)"},
        {"function (numberVar a, optional stringVar array b := ['x']) numberVar c := a; c",
            "FunctionDefinition(local a:number, OptionalParameter(local b:stringArray, Array(\"x\")), "
            "Sequence(Assign(local c:number, local a:number), local c:number))"},
        {"function (optional numberVar a := 1, numberVar b) 1", "The keyword 'optional' is missing. <numberVar>"},
        {"function (optional numberVar a) 1", "An assignment is expected here. <)>"},
        {"function () global numberVar a", "Only local variables can be used within a custom function. <global>"},
        {"function ()", "A number, currency amount, boolean, date, time, date-time, or string is expected here. <>"},
        {"1", "The keyword 'function' is missing. <1>"},
        {"function 1", "A ( is expected here. <1>"},
        // It doesn't see itself.
        {"function () twice(1)",
            "A number, currency amount, boolean, date, time, date-time, or string is expected here. <twice>"},
    };
    for (const auto& [text, tree] : cases) {
        // The formula belongs to the fixture, so its text is replaced for each row before parsing
        // it.
        twice.text = KTString::fromUtf8(text);
        EXPECT_EQ(parse(twice), tree) << text;
    }
}

// The report file names the libraries of the functions that its formulas use.
TEST_F(VortaneParserTest, namesTheLibraryOfAMissingFunction)
{
    // Neither function exists; the table only knows which library each came from. That is enough
    // to name the library in the message instead of reporting an unknown word, and EqlCom has a
    // message of its own.
    table.getUserFunctionManager().setUsedFunctions({{u"Tools", {u"Lost"}}, {u"EqlCom", {u"Lost2"}}});
    EXPECT_EQ(parse("1 + lost(2)"), "UFL 'Tools' that implements this function is missing. <lost>");
    EXPECT_EQ(parse("lost2"),
        "The Visual Basic UFL that implements this function is missing (or EQlcom.dll is missing). <lost2>");
    // A declared variable takes precedence over a missing function of the same name.
    EXPECT_EQ(parse("numberVar lost; lost"), "Sequence(global lost:number, global lost:number)");
}

TEST_F(VortaneParserTest, marksTheTextOfEachNode)
{
    FLTableFormula formula(u"1 + ( 2 * Left ( 3 ) ) ; if 4 then 5");
    FLNodePtr root = parseFormula(table, formula).take();
    // A node's range is half open, from textStart up to but not including textEnd, and counts from
    // the start of the formula's text.
    auto textOf = [&](const FLNode& node) {
        return KTString(formula.text.view().substr(node.textStart, node.textEnd - node.textStart)).toUtf8();
    };
    // The root is the sequence, its first child the sum and its second the if. Ranges leave out
    // the blanks around an expression and the semicolon after it.
    const FLNode& sum = *root->first;
    EXPECT_EQ(textOf(*root), formula.text.toUtf8());
    EXPECT_EQ(textOf(sum), "1 + ( 2 * Left ( 3 ) )");
    // The parentheses have no node of their own, so they count towards the multiplication inside
    // them.
    EXPECT_EQ(textOf(*sum.second), "( 2 * Left ( 3 ) )");
    EXPECT_EQ(textOf(*sum.second->second), "Left ( 3 )");
    EXPECT_EQ(textOf(*root->second), "if 4 then 5");
    // The second child of an if starts at the word then, not at its value.
    EXPECT_EQ(textOf(*root->second->second), "then 5");
}

// parseCall takes a field or one function call, whose arguments here are fields and strings.
// Operators and constants are refused, and so is an empty text, for which parseFormula would
// return no tree without an error.
TEST_F(VortaneParserTest, readsFieldsWrittenAsText)
{
    struct {
        const char16_t* text;
        const char* tree;
    } const cases[] = {
        {u"{A.x}", "{A.x}"},
        {u"Sum ({A.x}, {A.y}, \"monthly\")", "Sum({A.x}, {A.y}, \"monthly\")"},
        {u"PageNumber", "PageNumber"},
        {u"{A.x} + 1", "The remaining text does not appear to be part of the formula. <+ 1>"},
        {u"Sum ({A.x} + 1)", "The ) is missing. <+>"},
        {u"true", "A number, currency amount, boolean, date, time, date-time, or string is expected here. <true>"},
        {u"", "A number, currency amount, boolean, date, time, date-time, or string is expected here. <>"},
    };
    for (const auto& [text, tree] : cases)
        EXPECT_EQ(describe(parseCall(table, text), text), tree) << KTString(text).toUtf8();
}

// Nothing that is written takes the process down: chains may be long, nesting has a limit.
TEST_F(VortaneParserTest, survivesAnyLengthAndDepth)
{
    // Builds a text from copies of one piece, which makes a chain or a nesting depending on
    // whether the piece leaves something open.
    auto repeat = [](std::string_view text, int count) {
        std::string result;
        for (int i = 0; i < count; ++i)
            result += text;
        return result;
    };
    auto isTooLong = [&](const std::string& text, FLSyntax syntax = FLSyntax::vortane) {
        // Just the beginning of the message is compared, because the fixture appends the marked
        // text.
        return parse(text, syntax).starts_with("The formula is too long.");
    };
    constexpr int many = 30'000;

    // These chains have 30000 links and must parse, which rules out a parser that goes one call
    // deeper for each link.
    EXPECT_FALSE(isTooLong(repeat("1 + ", many) + "1"));
    EXPECT_FALSE(isTooLong(repeat("1; ", many)));
    EXPECT_FALSE(isTooLong("[" + repeat("1, ", many) + "1]"));
    // The else branches nest in the tree, but in the text they are a chain and don't count as
    // nesting.
    EXPECT_FALSE(isTooLong(repeat("if 1 then 2 else ", many) + "3"));
    EXPECT_FALSE(isTooLong("Formula = 1\n" + repeat("If 1 Then\nElse\nEnd If\n", many / 2), FLSyntax::basic));
    // The limit on nesting has to leave room for formulas like this one, with 300 levels of
    // parentheses.
    EXPECT_FALSE(isTooLong(repeat("(", 300) + "1" + repeat(")", 300)));

    // Chains have a limit as well: 20 * 30000 = 600000 additions are refused.
    EXPECT_TRUE(isTooLong(repeat("1 + ", 20 * many) + "1"));
    // Nothing that these pieces open is ever closed. The limit has to be reported on the way down,
    // before the parser gets to the end of the text and finds a bracket or value missing.
    for (const char* text :
        {"(", "- ", "not ", "[", "Abs(", "do ", "while 1 do ", "if 1 then ", "if ", "1 ^ (", "1 = ("})
        EXPECT_TRUE(isTooLong(repeat(text, many))) << text;
    // Repeated subscripts read like a chain, but each wraps the one before it, so they are limited
    // too. The same goes for assignments, where each is the value of the one before.
    EXPECT_TRUE(isTooLong("{A.x}" + repeat("[1]", many)));
    EXPECT_TRUE(isTooLong("numberVar x; " + repeat("x := ", many) + "1"));
    // Basic blocks and one-line forms nest through statements rather than expressions, and must
    // run into the same limit.
    for (const char* text : {"If 1 Then ", "Do\n", "While 1\n", "Formula = (", "Select Case 1\nCase 2\n"})
        EXPECT_TRUE(isTooLong(repeat(text, many), FLSyntax::basic)) << text;
}

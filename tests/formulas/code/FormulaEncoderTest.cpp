/*
 * Compares the instructions made from formulas with expected listings, and evaluates some formulas
 * to show that those instructions run. The code is for a stack: operands are pushed in order,
 * conversions follow the operand they change, and an operator takes its operands and leaves one
 * result. Most tests compare the shortened line that code() returns, in which a bare {N} or x is
 * the instruction that pushes it. The later tests cover exits from loops, custom functions, text
 * positions, refused input and very long formulas.
 */
#include "formulas/base/FLFormulaErrorInfo.h"
#include "formulas/checker/GroupedTable.h"
#include "formulas/code/CodeFixture.h"
#include "formulas/code/FLFormulaEncoder.h"
#include "messages/formulas.h"

using FormulaEncoderTest = CodeTest;

// The operand types choose the instruction, so one operator has several: + gives AddNumber,
// AddCurrency, AddDateNumber, AddDateTime or ConcatString among others. Where no instruction fits
// the pair, an operand is converted first, as in {C} + {N}, while {C} * {N} takes the number as it
// is.
TEST_F(FormulaEncoderTest, choosesOperatorsByTheirOperands)
{
    // Some operators have no instruction of their own: <> is an equality followed by Not, and eqv
    // is EqualBoolean. Comparing a date-time with a date turns the date into a date-time range
    // first, so {DT} < {D} ends in LessDateTimeRange.
    static constexpr std::pair<const char*, const char*> cases[] = {
        {"-{N}", "{N}; NegateNumber"},
        {"-{C}", "{C}; NegateCurrency"},
        {"not {B}", "{B}; Not"},
        {"{N} + {N}", "{N}; {N}; AddNumber"},
        {"{C} + {N}", "{C}; {N}; NumberToCurrency; AddCurrency"},
        {"{D} + {N}", "{D}; {N}; AddDateNumber"},
        {"{D} + {T}", "{D}; {T}; AddDateTime"},
        {"{T} + 5", "{T}; PushInteger 5; AddTimeNumber"},
        {"{DT} + {N}", "{DT}; {N}; AddDateTimeNumber"},
        {"{S} + {S}", "{S}; {S}; ConcatString"},
        {"({SA} + {SA})[1]", "{SA}; {SA}; ConcatArray; PushInteger 1; SubscriptArray"},
        {"{N} - {N}", "{N}; {N}; SubtractNumber"},
        {"{C} - {C}", "{C}; {C}; SubtractCurrency"},
        {"{D} - {D}", "{D}; {D}; SubtractDates"},
        {"{T} - {T}", "{T}; {T}; SubtractTimes"},
        {"{DT} - {DT}", "{DT}; {DT}; SubtractDateTimes"},
        {"{D} - {N}", "{D}; {N}; SubtractDateNumber"},
        {"{T} - {N}", "{T}; {N}; SubtractTimeNumber"},
        {"{DT} - {N}", "{DT}; {N}; SubtractDateTimeNumber"},
        {"{N} * {N}", "{N}; {N}; MultiplyNumber"},
        {"{C} * {N}", "{C}; {N}; MultiplyCurrency"},
        {"{N} / {N}", "{N}; {N}; DivideNumber"},
        {"{C} / {C}", "{C}; {C}; DivideCurrencyByCurrency"},
        {"{C} / {N}", "{C}; {N}; DivideCurrencyByNumber"},
        {"{N} \\ {N}", "{N}; {N}; IntDivideNumber"},
        {"{C} \\ {C}", "{C}; {C}; IntDivideCurrencyByCurrency"},
        {"{C} \\ {N}", "{C}; {N}; IntDivideCurrencyByNumber"},
        {"{N} mod {N}", "{N}; {N}; ModNumber"},
        {"{C} mod {C}", "{C}; {C}; ModCurrencyByCurrency"},
        {"{C} mod {N}", "{C}; {N}; ModCurrencyByNumber"},
        {"{N} ^ {N}", "{N}; {N}; Power"},
        {"{N} % {N}", "{N}; {N}; PercentNumber"},
        {"{C} % {C}", "{C}; {C}; PercentCurrency"},
        {"{D} & {N}", "{D}; {N}; ConcatText"},

        {"{N} = {N}", "{N}; {N}; EqualNumber"},
        {"{C} = {C}", "{C}; {C}; EqualCurrency"},
        {"{B} = {B}", "{B}; {B}; EqualBoolean"},
        {"{D} = {D}", "{D}; {D}; EqualDate"},
        {"{T} = {T}", "{T}; {T}; EqualTime"},
        {"{DT} = {DT}", "{DT}; {DT}; EqualDateTime"},
        {"{S} <> {S}", "{S}; {S}; EqualString; Not"},
        {"{B} eqv {B}", "{B}; {B}; EqualBoolean"},
        {"{S} like {S}", "{S}; {S}; LikeString"},
        {"{S} like {SA}", "{S}; {SA}; LikeStringArray"},
        {"{S} startsWith {S}", "{S}; {S}; StartsWithString"},
        {"{S} startsWith {SA}", "{S}; {SA}; StartsWithStringArray"},
        {"{N} < {N}", "{N}; {N}; LessNumber"},
        {"{N} < {NR}", "{N}; {NR}; LessNumberRange"},
        {"{C} < {C}", "{C}; {C}; LessCurrency"},
        {"{C} < {CR}", "{C}; {CR}; LessCurrencyRange"},
        {"{D} < {D}", "{D}; {D}; LessDate"},
        {"{D} < {DR}", "{D}; {DR}; LessDateRange"},
        {"{T} < {T}", "{T}; {T}; LessTime"},
        {"{T} < {TR}", "{T}; {TR}; LessTimeRange"},
        {"{DT} < {DT}", "{DT}; {DT}; LessDateTime"},
        {"{DT} < {D}", "{DT}; {D}; ValueToRange; DateRangeToDateTimeRange; LessDateTimeRange"},
        {"{S} < {S}", "{S}; {S}; LessString"},
        {"{S} < {SR}", "{S}; {SR}; LessStringRange"},
        {"{N} > {N}", "{N}; {N}; GreaterNumber"},
        {"{N} > {NR}", "{N}; {NR}; GreaterNumberRange"},
        {"{C} > {C}", "{C}; {C}; GreaterCurrency"},
        {"{C} > {CR}", "{C}; {CR}; GreaterCurrencyRange"},
        {"{D} > {D}", "{D}; {D}; GreaterDate"},
        {"{D} > {DR}", "{D}; {DR}; GreaterDateRange"},
        {"{T} > {T}", "{T}; {T}; GreaterTime"},
        {"{T} > {TR}", "{T}; {TR}; GreaterTimeRange"},
        {"{DT} > {DT}", "{DT}; {DT}; GreaterDateTime"},
        {"{DT} > {DTR}", "{DT}; {DTR}; GreaterDateTimeRange"},
        {"{S} > {S}", "{S}; {S}; GreaterString"},
        {"{S} > {SR}", "{S}; {SR}; GreaterStringRange"},

        {"{S} in {S}", "{S}; {S}; InString"},
        {"{N} in {NR}", "{N}; {NR}; InNumberRange"},
        {"{C} in {CR}", "{C}; {CR}; InCurrencyRange"},
        {"{D} in {DR}", "{D}; {DR}; InDateRange"},
        {"{T} in {TR}", "{T}; {TR}; InTimeRange"},
        {"{DT} in {DTR}", "{DT}; {DTR}; InDateTimeRange"},
        {"{S} in {SR}", "{S}; {SR}; InStringRange"},
        {"{N} in {NA}", "{N}; {NA}; InNumberArray"},
        {"{C} in {CA}", "{C}; {CA}; InCurrencyArray"},
        {"{B} in {BA}", "{B}; {BA}; InBooleanArray"},
        {"{D} in {DA}", "{D}; {DA}; InDateArray"},
        {"{T} in {TA}", "{T}; {TA}; InTimeArray"},
        {"{DT} in {DTA}", "{DT}; {DTA}; InDateTimeArray"},
        {"{S} in {SA}", "{S}; {SA}; InStringArray"},
        {"{N} in {NRA}", "{N}; {NRA}; InNumberRangeArray"},
        {"{C} in {CRA}", "{C}; {CRA}; InCurrencyRangeArray"},
        {"{D} in {DRA}", "{D}; {DRA}; InDateRangeArray"},
        {"{T} in {TRA}", "{T}; {TRA}; InTimeRangeArray"},
        {"{DT} in {DTRA}", "{DT}; {DTRA}; InDateTimeRangeArray"},
        {"{S} in {SRA}", "{S}; {SRA}; InStringRangeArray"},

        {"{S}[{N}]", "{S}; {N}; SubscriptString"},
        {"{S}[{NR}]", "{S}; {NR}; SubscriptStringRange"},
        {"{DA}[{N}]", "{DA}; {N}; SubscriptArray"},
        {"{D} in {DRA}[{NR}]", "{D}; {DRA}; {NR}; SubscriptArrayRange; InDateRangeArray"},
    };
    for (const auto& [formula, expected] : cases)
        EXPECT_EQ(code(formula), expected) << formula;
}

// A conversion stands directly behind the value it applies to, before the next operand is pushed,
// because it works on the top of the stack. In [{D}, {DT}] both elements become date-time ranges
// before MakeArray joins them, since the array has one element type.
TEST_F(FormulaEncoderTest, convertsOperands)
{
    // A date used as a bound depends on its side: the lower one becomes the start of the day, the
    // upper one its end. The operand of MakeRange encodes the form of the range. Compared with 3
    // for a plain to, an underscore on the left takes away 2 and one on the right takes away 1,
    // giving 1, 2 and 0. The open ranges follow suit: upTo_ is 11 - 1 = 10, and upFrom_ is 7 - 2 =
    // 5.
    static constexpr std::pair<const char*, const char*> cases[] = {
        {"${N}", "{N}; NumberToCurrency"},
        {"{C} in {NR}", "{C}; {NR}; NumberRangeToCurrencyRange; InCurrencyRange"},
        {"{C} in {NA}", "{C}; {NA}; NumberArrayToCurrencyArray; InCurrencyArray"},
        {"{C} in {NRA}", "{C}; {NRA}; NumberRangeArrayToCurrencyRangeArray; InCurrencyRangeArray"},
        {"{DT} = {D}", "{DT}; {D}; ValueToRange; DateRangeToDateTimeRange; InDateTimeRange"},
        {"{DT} in {DA}", "{DT}; {DA}; ArrayToRangeArray; DateRangeArrayToDateTimeRangeArray; InDateTimeRangeArray"},
        {"{DT} in [{D}, {DT}]",
            "{DT}; {D}; ValueToRange; DateRangeToDateTimeRange; {DT}; ValueToRange; "
            "MakeArray dateTime range array 2; InDateTimeRangeArray"},
        {"{DT} in {D} to {DT}", "{DT}; {D}; DateToDateTimeStart; {DT}; MakeRange 3; InDateTimeRange"},
        {"{DT} in {DT} to {D}", "{DT}; {DT}; {D}; DateToDateTimeEnd; MakeRange 3; InDateTimeRange"},
        {"{N} in {N} _to {N}", "{N}; {N}; {N}; MakeRange 1; InNumberRange"},
        {"{N} in {N} to_ {N}", "{N}; {N}; {N}; MakeRange 2; InNumberRange"},
        {"{N} in {N} _to_ {N}", "{N}; {N}; {N}; MakeRange 0; InNumberRange"},
        {"{N} in upTo {N}", "{N}; {N}; MakeRange 11; InNumberRange"},
        {"{N} in upTo_ {N}", "{N}; {N}; MakeRange 10; InNumberRange"},
        {"{N} in upFrom {N}", "{N}; {N}; MakeRange 7; InNumberRange"},
        {"{N} in upFrom_ {N}", "{N}; {N}; MakeRange 5; InNumberRange"},
        {"local dateTimeVar array x := {DA}; x[1]",
            "{DA}; DateArrayToDateTimeArray; StoreVariable x; Pop; PushInteger 1; SubscriptArrayVariable x"},
        {"local dateVar array x := {D}; x[1]",
            "{D}; MakeArray date array 1; StoreVariable x; Pop; PushInteger 1; SubscriptArrayVariable x"},
    };
    for (const auto& [formula, expected] : cases)
        EXPECT_EQ(code(formula), expected) << formula;
}

// A range with constant bounds becomes a single push, without MakeRange, and its kind depends on
// the use: 1 to 5 is a number range after in, but an integer range as a subscript.
TEST_F(FormulaEncoderTest, pushesValues)
{
    // StoreVariable and ReDim leave a value on the stack, so a Pop follows when another statement
    // comes after. For x[{N}] := 5 the subscript is pushed before the value. Subscripts of a
    // variable use instructions that name it, so the whole array or string is never pushed.
    static constexpr std::pair<const char*, const char*> cases[] = {
        {"1.5", "PushNumber 1.5"},
        {"$2", "PushCurrency 2"},
        {"true", "PushBoolean true"},
        {"\"text\"", "PushString \"text\""},
        {"\"\"", "PushString \"\""},
        {"Date(2024, 1, 5)", "PushDate #2024-01-05#"},
        {"{N} in 1 to 5", "{N}; PushNumberRange 1 to 5; InNumberRange"},
        {"{C} in $1 to 5", "{C}; PushCurrencyRange 1 to 5; InCurrencyRange"},
        {"{S}[1 to 5]", "{S}; PushIntegerRange 1 to 5; SubscriptStringRange"},
        {"{D} in Date(2024, 1, 5) to Date(2024, 2, 1)", "{D}; PushDateRange #2024-01-05# to #2024-02-01#; InDateRange"},
        {"{T} in Time(1, 0, 0) to Time(2, 0, 0)", "{T}; PushTimeRange #01:00:00# to #02:00:00#; InTimeRange"},
        {"{DT} in upFrom DateTime(2024, 1, 5, 1, 0, 0)",
            "{DT}; PushDateTimeRange upfrom#2024-01-05 01:00:00#; InDateTimeRange"},
        {"{S} in \"a\" to \"c\"", "{S}; PushStringRange \"a\" to \"c\"; InStringRange"},
        {"Previous({N})", "PushPreviousFieldValue {N}"},
        {"Next({N})", "PushNextFieldValue {N}"},
        {"PreviousIsNull({N})", "PushPreviousIsNull {N}"},
        {"IsNull({N})", "PushIsNull {N}"},
        {"NextIsNull({N})", "PushNextIsNull {N}"},
        {"Left({S}, {N})", "{S}; {N}; CallFunction Left 2"},
        {"Rnd", "CallFunction Rnd 0"},
        {"local numberVar x", "x"},
        {"local numberVar x := {N}", "{N}; StoreVariable x"},
        {"local stringVar x; x[{N}]", "{N}; SubscriptStringVariable x"},
        {"local stringVar x; x[{NR}]", "{NR}; SubscriptStringVariableRange x"},
        {"local numberVar array x; x[{N}]", "{N}; SubscriptArrayVariable x"},
        {"local numberVar array x; {N} in x[{NR}]", "{N}; {NR}; SubscriptArrayVariableRange x; InNumberArray"},
        {"local numberVar array x; x[{N}] := 5", "{N}; PushNumber 5; StoreArrayElement x"},
        {"local numberVar array x; redim x[5]; 1", "PushNumber 5; ReDim x; Pop; PushNumber 1"},
        {"local numberVar array x; redim preserve x[{N}]; 1", "{N}; ReDimPreserve x; Pop; PushNumber 1"},
        {"option loop 50; {N}", "SetLoopLimit 50; Pop; {N}"},
    };
    for (const auto& [formula, expected] : cases)
        EXPECT_EQ(code(formula), expected) << formula;
}

// The names of alerts and formulas are part of the instructions and aren't pushed as strings. This
// test needs the alert and the group table of GroupedTable, so it doesn't use the fixture and
// calls shorten() by its class.
TEST(FormulaEncoder, namesAlertsAndFormulas)
{
    GroupedTable table;
    table.addFormula("Other", "{Amount}");
    FLTableFormula& formula = table.addFormula("Formula",
        "EvaluateAfter({@Other}); IsAlertEnabled(\"Late\"); IsAlertTriggered(\"Late\"); AlertMessage(\"Late\")");
    // Stops here on failure, because the compiled code is dereferenced next.
    ASSERT_TRUE(table.compile(formula).succeeded());
    EXPECT_EQ(CodeTest::shorten(dump(formula.getCompiled()->code).toUtf8()),
        "EvaluateAfter {@Other}; Pop; PushIsAlertEnabled Late; Pop; PushIsAlertTriggered Late; Pop; "
        "PushAlertMessage Late");
    formula.discardCompiledState(); // the alert is destroyed before the formulas
}

// Whichever way the jumps go, a formula must leave exactly one value. JumpIfFalse removes the
// value it tests, which is why and has to push false again at L1 and or has to push true. For xor
// the first operand stays below: if the second is true, the first is negated, so true xor true
// gives false; if it is false, the first is the result as it stands.
TEST_F(FormulaEncoderTest, jumps)
{
    // LoopTest jumps when its value is false. A while loop therefore tests {B} directly to leave,
    // and a do loop tests its negation to go back to L1: {B} true becomes false, and the jump is
    // taken. A for loop keeps three values on the stack, the start value left by StoreVariable,
    // the limit and the step, and drops them with PopValues 3 at its end. A loop itself yields
    // true. A variable whose value nobody uses, like x in (x; {N}), produces no code.
    static constexpr std::pair<const char*, const char*> cases[] = {
        {"{B} and {BA}[1]",
            "{B}; JumpIfFalse L1; {BA}; PushInteger 1; SubscriptArray; Jump L2; L1: PushBoolean false; L2: End"},
        {"{B} or {B}", "{B}; JumpIfFalse L1; PushBoolean true; Jump L2; L1: {B}; L2: End"},
        {"{B} xor {B}", "{B}; {B}; JumpIfFalse L1; Not; L1: End"},
        {"{B} imp {B}", "{B}; JumpIfFalse L1; {B}; Jump L2; L1: PushBoolean true; L2: End"},
        {"if {B} then {N} else {C}", "{B}; JumpIfFalse L1; {N}; NumberToCurrency; Jump L2; L1: {C}; L2: End"},
        {"if {B} then {S} else if {N} = 1 then {S} else \"\"",
            "{B}; JumpIfFalse L1; {S}; Jump L3; L1: {N}; PushNumber 1; EqualNumber; JumpIfFalse L2; {S}; Jump L3; "
            "L2: PushString \"\"; L3: End"},
        {"select {N} case 1, 2: \"a\" default: \"b\"",
            "{N}; StoreVariable __selectExprVar1; PushNumber 1; PushNumber 2; MakeArray number array 2; InNumberArray; "
            "JumpIfFalse L1; PushString \"a\"; Jump L2; L1: PushString \"b\"; L2: End"},

        // Statements
        {"{N}; {S}; {B}", "{N}; Pop; {S}; Pop; {B}"},
        {"({N}; {S}); ({B}; {C})", "{N}; Pop; {S}; Pop; {B}; Pop; {C}"},
        {"local numberVar x; (x; {N}); x; 5", "{N}; Pop; PushNumber 5"},
        {"while {B} do {N}", "L1: {B}; LoopTest L2; {N}; Pop; LoopJump L1; L2: PushBoolean true"},
        {"local numberVar x; while {B} do x", "L1: {B}; LoopTest L2; LoopJump L1; L2: PushBoolean true"},
        {"do {N} while {B}", "L1: {N}; Pop; {B}; Not; LoopTest L1; PushBoolean true"},
        {"local numberVar i; for i := {N} to 5 do {S}",
            "{N}; StoreVariable i; PushNumber 5; PushNumber 1; L1: ForTest L2; {S}; Pop; ForStep i; LoopJump L1; "
            "L2: PopValues 3; PushBoolean true"},
        {"local numberVar i; for i := {N} to 5 step 2 do i",
            "{N}; StoreVariable i; PushNumber 5; PushNumber 2; L1: ForTest L2; ForStep i; LoopJump L1; "
            "L2: PopValues 3; PushBoolean true"},

        // Exits
        {"while {B} do exit while",
            "L1: {B}; LoopTest L2; PopValues 0; LoopJump L2; Pop; LoopJump L1; L2: PushBoolean true"},
        {"do exit while while {B}", "L1: PopValues 0; LoopJump L2; Pop; {B}; Not; LoopTest L1; L2: PushBoolean true"},
        {"local numberVar i; for i := {N} to 5 do exit for",
            "{N}; StoreVariable i; PushNumber 5; PushNumber 1; L1: ForTest L2; LoopJump L2; Pop; ForStep i; "
            "LoopJump L1; L2: PopValues 3; PushBoolean true"},
        {"local numberVar i; for i := {N} to 5 do while {B} do exit for",
            "{N}; StoreVariable i; PushNumber 5; PushNumber 1; L1: ForTest L4; L2: {B}; LoopTest L3; LoopJump L4; Pop; "
            "LoopJump L2; L3: PushBoolean true; Pop; ForStep i; LoopJump L1; L4: PopValues 3; PushBoolean true"},
        {"local numberVar i; numberVar j; while {B} do for i := {N} to 5 do for j := {N} to 5 do exit while",
            "L1: {B}; LoopTest L6; {N}; StoreVariable i; PushNumber 5; PushNumber 1; L2: ForTest L5; {N}; "
            "StoreVariable j; PushNumber 5; PushNumber 1; L3: ForTest L4; PopValues 6; LoopJump L6; Pop; ForStep j; "
            "LoopJump L3; L4: PopValues 3; PushBoolean true; Pop; ForStep i; LoopJump L2; L5: PopValues 3; "
            "PushBoolean true; Pop; LoopJump L1; L6: PushBoolean true"},
        // Out of an expression, whose first operand is on the stack, and out of the head of another loop
        {"local numberVar i; for i := {N} to 5 do {S} & (exit for)",
            "{N}; StoreVariable i; PushNumber 5; PushNumber 1; L1: ForTest L2; {S}; PopValues 1; LoopJump L2; "
            "ConcatText; Pop; ForStep i; LoopJump L1; L2: PopValues 3; PushBoolean true"},
        {"local numberVar i; while {B} do for i := {N} to (exit while; 5) do {S}",
            "L1: {B}; LoopTest L4; {N}; StoreVariable i; PopValues 1; LoopJump L4; Pop; PushNumber 5; PushNumber 1; "
            "L2: ForTest L3; {S}; Pop; ForStep i; LoopJump L2; L3: PopValues 3; PushBoolean true; Pop; LoopJump L1; "
            "L4: PushBoolean true"},
    };
    // An exit first discards what was pushed since the loop it leaves began. Leaving a while from
    // inside two for loops drops 2 * 3 = 6 values. In {S} & (exit for) it is 1, the text waiting
    // for its second operand; in the head of a for it is also 1, as only the start value is there
    // yet. An exit for leaves the three values of its own loop alone, because its target L2 or L4
    // pops them. The Pop after the jump belongs to the normal end of the body and isn't reached by
    // the exit.
    for (const auto& [formula, expected] : cases)
        EXPECT_EQ(code(formula), expected) << formula;

    // In Basic the result is the variable Formula, so the value of the loop and that of the
    // assignment are both popped, and Formula is pushed last.
    EXPECT_EQ(code("While {B}\nRnd\nWend\nFormula = 1", FLSyntax::basic),
        "L1: {B}; LoopTest L2; CallFunction Rnd 0; Pop; LoopJump L1; L2: PushBoolean true; Pop; PushNumber 1; "
        "StoreVariable Formula; Pop; Formula");
}

// The evaluator ends a formula that leaves a wrong number of values behind.
TEST_F(FormulaEncoderTest, exitsRun)
{
    // The exits happen while operands are waiting. In the first row i = 4 leaves the loop with n
    // already pushed, so n stays at 1 + 2 + 3 = 6. In the second the inner loop adds 1, 2 and 3
    // for the three values of i, again 6. In the last row n grows by 3 in each round and is 0, 3,
    // 6 and so on when the head of the for is evaluated. It is never 2 there, so that exit isn't
    // taken and the loop limit ends the formula.
    static constexpr std::pair<const char*, const char*> cases[] = {
        {"local numberVar i; numberVar n; for i := 1 to 9 do n := n + (if i = 4 then (exit for; 0) else i); n", "6"},
        {"local numberVar i; numberVar j; numberVar n; "
         "for i := 1 to 3 do for j := 1 to 9 do (if j > i then exit for else true; n := n + 1); n",
            "6"},
        {"local numberVar n; while true do (n := n + 1; \"a\" & Left(\"b\", if n = 5 then (exit while; 1) else 1)); n",
            "5"},
        {"local numberVar n; do n := n + (if n = 3 then (exit while; 1) else 1) while true; n", "3"},
        {"local numberVar i; numberVar n; while true do for i := 1 to (if n = 2 then (exit while; 1) else 3) do n := n "
         "+ 1; n",
            "error: A loop was evaluated more than the maximum number of times allowed."},
    };
    // Only the beginning is compared, so the error row need not repeat the whole message.
    for (const auto& [formula, expected] : cases)
        EXPECT_THAT(table.evaluate(formula), testing::StartsWith(expected)) << formula;
}

// Covers how arguments reach a custom function, and an exit from so many loops that one
// instruction can't discard all their values.
TEST_F(FormulaEncoderTest, encodesCustomFunctions)
{
    FLTableFormula& native =
        table.addFormula("f", "function (numberVar a, numberVar b, optional numberVar c := 5) a + b + c",
            FLSyntax::vortane, FLFormulaKind::customFunction);
    ASSERT_TRUE(table.compile(native).succeeded());
    // The function itself pushes the default for c before its prologue; the caller doesn't supply
    // it, and f({N}, 1) is a call with 2 arguments. The prologue names the parameters from last to
    // first, as the last argument pushed lies on top of the stack.
    EXPECT_EQ(shorten(dump(native.getCompiled()->code).toUtf8()),
        "PushNumber 5; FunctionPrologue 3 1 c b a; a; b; AddNumber; c; AddNumber");
    EXPECT_EQ(code("f({N}, 1)"), "{N}; PushNumber 1; CallFunction f 2");

    // Each loop holds three values, and an instruction discards 255 at most.
    constexpr int depth = 90;
    std::string text = "Function g (n As Number)\n";
    // The loops are nested, each with its own variable, because the Next lines are added only
    // after the innermost body.
    for (int i = 0; i < depth; ++i)
        text += "Dim i" + std::to_string(i) + "\nFor i" + std::to_string(i) + " = 1 To 2\n";
    // Sets the result and then leaves from the innermost loop, where the values of all 90 loops
    // are on the stack.
    text += "g = n\nExit Function\n";
    for (int i = 0; i < depth; ++i)
        text += "Next\n";
    FLTableFormula& basic =
        table.addFormula("g", text + "End Function", FLSyntax::basic, FLFormulaKind::customFunction);
    ASSERT_TRUE(table.compile(basic).succeeded());
    // 90 loops with 3 values each hold 270, so the discard is split into 255 and 15. A change of
    // depth changes these numbers, and at 85 or less a single PopValues would do.
    EXPECT_THAT(dump(basic.getCompiled()->code).toUtf8(),
        testing::HasSubstr("PopValues 255\nPopValues 15\nPushBoolean true\nLoopJump"));
    // Running it shows that the stack is right after the exit: g returns 7 and the caller can
    // still add 1.
    EXPECT_EQ(table.evaluate("g(7) + 1"), "8");
}

// Each instruction carries the part of the text it came from, as a start and an end just behind
// the last character.
TEST_F(FormulaEncoderTest, writesTheSpansOfTheText)
{
    const FLCode& code = compile("{N} + Length({S})").getCompiled()->code;
    std::vector<std::pair<std::uint32_t, std::uint32_t>> spans;
    for (const FLInstruction& instruction : code.instructions)
        spans.emplace_back(instruction.textStart, instruction.textEnd);
    // The spans follow the order of the code, not that of the text: {N}, {S}, Length, the
    // addition, End. Length starts at 6 and ends at 17, behind its closing parenthesis. The
    // addition covers the whole formula, and End has the empty span 0 to 0.
    EXPECT_THAT(spans,
        testing::ElementsAre(std::pair(0, 3), std::pair(13, 16), std::pair(6, 17), std::pair(0, 17), std::pair(0, 0)));
}

// An exit needs an enclosing loop of its own kind: a for around exit while isn't enough, nor is a
// loop that has already ended before the exit. The message uses the keywords of the syntax the
// formula is written in.
TEST_F(FormulaEncoderTest, refusesWhatHasNoCode)
{
    EXPECT_EQ(table.evaluate("1; exit while"), "error: 'exit while' without an enclosing 'while' loop. <exit while>");
    EXPECT_EQ(table.evaluate("numberVar i; for i := {N} to 5 do exit while"),
        "error: 'exit while' without an enclosing 'while' loop. <exit while>");
    EXPECT_EQ(
        table.evaluate("while {B} do 1; exit for"), "error: 'exit for' without an enclosing 'for' loop. <exit for>");
    EXPECT_EQ(
        table.evaluateBasic("Formula = 1\nExit Do"), "error: 'Exit Do' without an enclosing 'Do' loop. <Exit Do>");

    // The instruction has one byte for the index of a user function.
    FLTableFormula formula(u"f");
    // The call is built by hand and given straight to the encoder, so the index can be set without
    // a library of that many functions. The numbers 3 and 4 are its place in the text.
    FLNode call(FLNodeKind::functionCall, 3, 4);
    call.first = std::make_unique<FLNode>(FLNodeKind::functionName, 3, 4);
    call.first->function = FLFunctionId::UserFunction;
    // 255 is the largest index that fits into one byte, and 256 is the first that is refused.
    call.first->userFunction = 255;
    FLCode code;
    EXPECT_TRUE(FLFormulaEncoder(table).encode(formula, &call, code).succeeded());
    call.first->userFunction = 256;
    EXPECT_EQ(FLFormulaEncoder(table).encode(formula, &call, code), codes::errorInParseTree);
    // code still held the instructions of the successful call before, so this shows that a refused
    // formula leaves none of them behind.
    EXPECT_TRUE(code.isEmpty());
    // The error takes its position from the node, which starts at 3.
    EXPECT_EQ(findFormulaErrorInfo(GetKTErrorChain(), &formula)->getTextStart(), 3U);
}

// Generated formulas are long. Only parentheses and their like count as depth.
TEST_F(FormulaEncoderTest, followsLongChains)
{
    // Long enough that a recursion with one level for each link would go 20000 levels deep. The
    // rows build chains of operators, statements, else branches and cases.
    constexpr int length = 20000;
    // Takes begin by value and appends to that copy, so it returns the start followed by 20000
    // repetitions of part.
    auto repeat = [](std::string begin, std::string_view part) {
        for (int i = 0; i < length; ++i)
            begin += part;
        return begin;
    };
    EXPECT_EQ(table.evaluate(repeat("numberVar x := 0; x", "+1")), "20000");
    EXPECT_EQ(table.evaluate(repeat("numberVar x := 0;", "x := x + 1;") + "x"), "20000");
    // x is 0, so no condition holds and evaluation passes through all the else branches to reach
    // 3.
    EXPECT_EQ(table.evaluate(repeat("numberVar x := 0;", "if x = 1 then 2 else ") + "3"), "3");
    EXPECT_EQ(table.evaluate(repeat("numberVar x := 0; select x ", "case 1: 2 ") + "default: 3"), "3");
    // The same chain of cases with a constant selected instead of a variable; no case equals 0, so
    // the default is the result.
    EXPECT_EQ(table.evaluate(repeat("select 0 ", "case 1: 2 ") + "default: 3"), "3");
    // The result is true whatever x holds, as the last operand is true. The row is about the
    // length of the chain, not about the value.
    EXPECT_EQ(table.evaluate(repeat("booleanVar x; x", " or x") + " or true"), "true");
}

// What formulas give: operators, subscripts, loops, the functions of the running report. And what they leave behind.
#include "formulas/base/FLFormulaCompiler.h"
#include "formulas/base/FLFormulaErrorInfo.h"
#include "formulas/base/FLFormulaEvaluator.h"
#include "formulas/base/FLFormulaVariable.h"
#include "formulas/console/FLTableInterface.h"
#include "ktlib/calendar/KTCalendar.h"

#include <cstring>
#include <thread>

namespace {

struct Case {
    const char* formula;
    const char* result;
};

// One record with its neighbours: in each addField() the previous value comes first, then the
// current and the next. The print time is noon on 2024-03-15, on which the expected dates and
// times below are based.
struct Table : FLTableInterface {
    Table()
    {
        setPrintDateTime(static_cast<std::uint32_t>(YearMonthDayToDate(2024, 3, 15)), 12 * 3600);
        addField("Amount", "currency", "10", "12.5", "null");
        addField("Count", "number", "null", "4", "5");
        addField("Name", "string", "null", "\"Ann Baker\"", "null");
        addField("None", "string", "null", "null", "null");
        addField("Day", "date", "null", "null", "null");
        addField("Sizes", "number array", "null", "[3, 5, 8]", "null");
        addField("Spans", "date range array", "null", "[#2024-01-01# to #2024-01-31#]", "null");
    }
};

} // namespace

// All rows of a call share one table. An error counts as a result and is compared with its message
// and the text it points to.
static void check(std::span<const Case> cases)
{
    Table table;
    for (const auto& [formula, result] : cases)
        EXPECT_EQ(table.evaluate(formula), result) << formula;
}

static constexpr const char* overflow = "error: Numeric overflow. <";

TEST(Evaluation, arithmetic)
{
    check(std::array {
        Case {"{Count} \\ 2.4", "2"},
        Case {"7.5 \\ {Count}", "2"},
        Case {"-7 \\ ({Count} / 2)", "-3"},
        Case {"{Count} \\ 0.4", "error: Division by zero. <{Count} \\ 0.4>"},
        Case {"-7 mod ({Count} - 1)", "-1"},
        Case {"7.6 mod ({Count} - 1)", "2"},
        Case {"361056436393369 mod (93 + {Count})", "41"},
        Case {"-361056436393369 mod 97", "-41"},
        Case {"50 % ({Count} * 50)", "25"},
        Case {"{Amount} / {Amount}", "1"},
        Case {"{Amount} * 2 - {Count}", "21"},
        Case {"-{Count} ^ 2", "-16"},
        Case {"{Count} / 0", "error: Division by zero. <{Count} / 0>"},
        Case {"0.1 * {Count} - 0.4 = 0", "true"},
    });
}

// To a date only whole days can be added and to a time only whole seconds, while a date with a
// time takes fractions of a day.
TEST(Evaluation, datesAndTimes)
{
    // Noon plus 0.75 days, or 18 hours, is six o'clock on the next day. Times stay within one day:
    // 12:00 less 13:00 is -3600 seconds, and with 86400 added 82800. From two o'clock on March 14
    // to noon on March 15 are 34 hours, which must equal 34 / 24 although that fraction isn't
    // exact. LastFullMonth is February here, so its 29th is inside and the print date isn't.
    check(std::array {
        Case {"CurrentDate - 15", "#2024-02-29#"},
        Case {"Date(9999, 12, 31) + {Count}",
            "error: Dates must be between year 1 and year 9999. <Date(9999, 12, 31) + {Count}>"},
        Case {"CurrentDate + 0.5",
            "error: The number of days must be whole. Use Int to round it down. <CurrentDate + 0.5>"},
        Case {"CurrentDate + 1e", "error: The remaining text does not appear to be part of the formula. <e>"},
        Case {"CurrentTime + 1.5",
            "error: The number of seconds must be whole. Use Int to round it down. <CurrentTime + 1.5>"},
        Case {"CurrentDate + 99999999999", "error: The number of days is out of range. <CurrentDate + 99999999999>"},
        Case {"CurrentDateTime + 0.75", "#2024-03-16 06:00:00#"},
        Case {"CurrentDateTime - 99999999999",
            "error: The number of days is out of range. <CurrentDateTime - 99999999999>"},
        Case {"CurrentTime + 43200", "#00:00:00#"},
        Case {"CurrentTime - Time(13, 0, 0)", "82800"}, // wraps into one day
        Case {"CurrentDateTime - DateTime(2024, 3, 14, 0, 0, 0)", "1.5"},
        Case {"CurrentDateTime - DateTime(2024, 3, 14, 2, 0, 0) = 34 / 24", "true"},
        Case {"CurrentDate - Date(2024, 2, 1)", "43"},
        Case {"IsNull({Day})", "true"},
        Case {"{Day} + 5", "null"},
        Case {"CurrentDate in LastFullMonth", "false"},
        Case {"Date(2024, 2, 29) in LastFullMonth", "true"},
        Case {"Timer", "43200"},
    });
}

// Strings and arrays differ in what lies beyond their end: a string gives an empty text for a
// moderate position, an array always gives an error.
TEST(Evaluation, textsAndSubscripts)
{
    // {Name} has nine characters, so -1 is the last and -10 lies before the first. A range works
    // in both directions, 7 to 5 giving the same as 5 to 7, and an underscore leaves out its end.
    // Two texts of 32767 characters make 65534, just the longest allowed, and one character more
    // is an error. There {Name}[1] keeps the texts from being joined while compiling.
    check(std::array {
        Case {"{Name}[-1]", "\"r\""},
        Case {"{Name}[20]", "\"\""},
        Case {"{Name}[0]", "error: A subscript must be between 1 and the length of the string. <{Name}[0]>"},
        Case {"{Name}[-10]", "error: A subscript must be between 1 and the length of the string. <{Name}[-10]>"},
        Case {"{Name}[99999999999]",
            "error: A subscript must be between 1 and the length of the string. <{Name}[99999999999]>"},
        Case {"{Name}[5 to 7]", "\"Bak\""},
        Case {"{Name}[7 to 5]", "\"Bak\""},
        Case {"{Name}[5 _to 7]", "\"ak\""},
        Case {"{Name}[-2 to -1]", "\"er\""},
        Case {"{Name}[upto 3]", "\"Ann\""},
        Case {"{Sizes}[2]", "5"},
        Case {"{Sizes}[4]", "error: A subscript must be between 1 and the size of the array. <{Sizes}[4]>"},
        Case {"Sum({Sizes}[2 to 9])",
            "error: A subscript must be between 1 and the size of the array. <{Sizes}[2 to 9]>"},
        Case {"Sum({Sizes}[2 to 3])", "13"},
        Case {"UBound({Sizes} + [1])", "4"},
        Case {"Length(ReplicateString(\"a\", 32767) + ReplicateString({Name}[1], 32767))", "65534"},
        Case {"Length(ReplicateString(\"a\", 32768) + ReplicateString({Name}[1], 32767))",
            "error: A string can be at most 65534 characters long. <ReplicateString(\"a\", 32768) + "
            "ReplicateString({Name}[1], 32767)>"},
    });
}

// The same comparison is asked of single values, lists, ranges and lists that mix both, since each
// form must follow the same rules.
TEST(Evaluation, comparisons)
{
    // Texts are equal regardless of case and of blanks at the end, but not of accents. A date in a
    // list of dates with times matches any time on that day, so noon is found in PrintDate; this
    // must hold with or without a range in the list and on either side of it. Comparing a null
    // gives null, even with an empty text.
    check(std::array {
        Case {"{Name} = \"ann baker  \"", "true"},
        Case {"{Name} in [\"x\", \"Ann Baker\"]", "true"},
        Case {"{Name} in [\"x\", \"Ann Bäker\"]", "false"},
        Case {"{Name}[1 to 3] in [\"ann\"]", "true"},
        Case {"{Name} in \"a\" to \"b\"", "true"},
        Case {"\"baker\" in {Name}", "true"},
        Case {"{Name} like [\"x*\", \"*ker\"]", "true"},
        Case {"{Name} startswith \"AN\"", "true"},
        Case {"{Count} in [1 to 3, 4 to_ 5]", "true"},
        Case {"{Count} in {Sizes}", "false"},
        Case {"CurrentDateTime in [DateTime(2024, 1, 1, 0, 0, 0), PrintDate]", "true"},
        Case {"CurrentDateTime in [DateTime(2024, 1, 1, 0, 0, 0) to DateTime(2024, 1, 2, 0, 0, 0), PrintDate]", "true"},
        Case {"CurrentDateTime in [PrintDate, DateTime(2024, 1, 1, 0, 0, 0) to DateTime(2024, 1, 2, 0, 0, 0)]", "true"},
        Case {"{Amount} > 12 and {Amount} <= 12.5", "true"},
        Case {"Date(2024, 1, 5) in {Spans}", "true"},
        Case {"{None} = \"\"", "null"},
    });
}

// The results often join several values in one number, so that a row also shows the state of the
// loop variable or the array after the statement.
TEST(Evaluation, variablesAndLoops)
{
    // The left operand is taken before an assignment to its right: 2 + 5 + 5 is 12. A finished
    // loop leaves its variable one step beyond the end, hence 5050 * 1000 + 101, and for 10, 7, 4,
    // 1 the product 280 with i at -2, so 28000 - 2. Steps of 0.001 up to 0.01 must give 11 rounds
    // despite the noise in binary fractions. With i := 7, 5, 3, 1 the value of x goes 0.5, 6.5,
    // -1.5, 4.5, -3.5. A step of 0 never gets to the end and meets the limit on rounds.
    check(std::array {
        Case {"stringvar s; numbervar array a; s & UBound(a)", "\"0.00\""},
        Case {"local numbervar x := 2; x + (x := 5) + x", "12"},
        Case {"local currencyvar x := 2; x", "2"},
        Case {
            "local numbervar array x := [1, 2, 3]; redim preserve x[5]; x[2] := 9; x[2] * 10 + x[5] + UBound(x)", "95"},
        Case {"local numberVar array x := [7]; if UBound(x) < 3 then redim preserve x[3]; UBound(x) + x[1]", "10"},
        Case {"local numbervar array x; redim x[1001]; 1",
            "error: An array's dimension must be an integer between 1 and 1000. <redim x[1001]>"},
        Case {"local numbervar array x; redim x[2]; x[3] := 1",
            "error: A subscript must be between 1 and the size of the array. <x[3] := 1>"},
        // Loops of which the machine knows a short form, and others
        Case {"local numbervar i; local numbervar x; for i := 1 to 100 do x := x + i; x * 1000 + i", "5050101"},
        Case {"numbervar i; numbervar x := 1; for i := 10 to 1 step -3 do x := i * x; x * 100 + i", "27998"},
        Case {"local numbervar i; local numbervar x := 5; for i := 1 to 0 do x := x - 1; x", "5"},
        Case {"local numbervar i; local numbervar x; for i := 0 to 0.01 step 0.001 do x := x + 1; x", "11"},
        Case {"local numbervar i; local numbervar x; for i := 1 to 3 do x := i + x; for i := 1 to 3 do x := x - 2; x",
            "0"},
        Case {"local numbervar i; local numbervar x; for i := 1 to 9 do x := i + i; x", "18"},
        Case {"local numbervar i; local numbervar x; for i := 1 to 10 do x := x + 0.1; x = 1", "true"},
        Case {"local numbervar i; local numbervar x := 1; for i := 1 to 10 do x := x - 0.1; x = 0", "true"},
        Case {"local numbervar i; local numbervar x; for i := 0.1 to 0.7 step 0.1 do x := x + i; x = 2.8", "true"},
        Case {"local numbervar i; local numbervar x; for i := 1 to 1000 do x := x + 21000000; x", "21000000000"},
        Case {"local numbervar i; local numbervar x := 1; for i := 1 to 70 do x := x + x; x / 2 ^ 70", "1"},
        Case {"local numbervar i; local numbervar x := 0.5; for i := 7 to 1 step -2 do x := i - x; x", "-3.5"},
        Case {"local numbervar i; for i := 1 to 9 do i := i + 1; i", "11"},
        Case {"local numbervar i; local numbervar x := 1; for i := 0 to 2 do x := 1 / i; x",
            "error: Division by zero. <1 / i>"},
        Case {"local numbervar i; local numbervar x; for i := 1 to 9 do (if i = 4 then exit for; x := x + i); x", "6"},
        Case {"local numbervar x; while x < {Count} do x := x + 1; x", "4"},
        // The count belongs to the run.
        Case {"local numbervar i; local numbervar x; for i := 1 to 99999 do x := x + 1; x", "99999"},
        Case {"local numbervar i; local numbervar x; for i := 1 to 100000 do x := x + 1; x",
            "error: A loop was evaluated more than the maximum number of times allowed. <for i := 1 to 100000 do x := "
            "x + 1>"},
        Case {"local numbervar i; local numbervar x; for i := 1 to 2 step 0 do x := x + 1; x",
            "error: A loop was evaluated more than the maximum number of times allowed. <for i := 1 to 2 step 0 do x "
            ":= x + 1>"},
        Case {"option loop 10; local numbervar x; while x < 11 do x := x + 1; x",
            "error: A loop was evaluated more than the maximum number of times allowed. <while x < 11 do x := x + 1>"},
    });
}

TEST(Evaluation, selectionAndReportFunctions)
{
    // Choose cuts its index: 4 - 1.1 is 2.9 and picks the second, where rounding would pick none.
    // An index outside the list, or a Switch without a true condition, gives the default of the
    // type, an empty text or 0.
    check(std::array {
        Case {"Choose(0, \"a\", \"b\")", "\"\""},
        Case {"Choose({Count} - 1.1, \"a\", \"b\")", "\"b\""},
        Case {"Choose({Count}, 1, 2)", "0"},
        Case {"Switch({Count} = 1, 1, {Count} = 4, 2)", "2"},
        Case {"Switch(false, \"x\", {Count} = 1, \"y\")", "\"\""},
        Case {"IIf({Count} = 4, {Name}, \"no\")", "\"Ann Baker\""},
        Case {"HierarchyLevel(1.5)", "error: Bad number format string. <HierarchyLevel(1.5)>"},
        Case {"OnFirstRecord", "false"},
        Case {"UBound(NextNBusinessDays(0))",
            "error: There is no business calendar set for the report. <NextNBusinessDays(0)>"},
    });
}

namespace {

// An alert whose parts the test can change between runs. It isn't counted, because the table holds
// it as a member.
struct Alert final : FLAlert {
    void addRef() override { }
    void release() override { }
    KTString getName() const override { return u"Late"; }
    bool isEnabled() const override { return enabled; }
    KTString getDefaultMessage() const override { return u"It is late."; }
    FLField* getConditionFormula() const override { return condition; }
    FLField* getMessageFormula() const override { return message; }

    bool enabled = true;
    FLField* condition = nullptr;
    FLField* message = nullptr;
};

// Gives the same alert for whatever name is asked.
struct TableWithAlert : Table {
    FLAlert* findAlert(std::u16string_view) override { return &alert; }
    Alert alert;
};

} // namespace

TEST(Evaluation, alerts)
{
    TableWithAlert table;
    // Joins the three answers in one text: the message, whether the alert is triggered and whether
    // it is enabled.
    auto run = [&] {
        return table.evaluate("AlertMessage(\"Late\") & IsAlertTriggered(\"Late\") & IsAlertEnabled(\"Late\")");
    };
    // Without a condition the alert isn't triggered and has no message, though it is enabled.
    EXPECT_EQ(run(), "\"FalseTrue\"");
    FLTableFormula condition(u"CurrentDate = Date(2024, 3, 15)", FLSyntax::vortane, FLFormulaKind::alertCondition);
    // The type and size of the result are declared before compiling.
    condition.setValueType(RDValueType::boolean, 2);
    ASSERT_TRUE(table.compile(condition).succeeded());
    table.alert.condition = &condition;
    EXPECT_EQ(run(), "\"It is late.TrueTrue\"");
    FLTableFormula message(u"UpperCase(DefaultAttribute)", FLSyntax::vortane, FLFormulaKind::alertMessage);
    // A hundred bytes are room for 49 characters and the terminating 0.
    message.setValueType(RDValueType::string, 100);
    ASSERT_TRUE(table.compile(message).succeeded());
    table.alert.message = &message;
    // In the message formula DefaultAttribute is the default message, here turned to capitals.
    EXPECT_EQ(run(), "\"IT IS LATE.TrueTrue\"");
    // A disabled alert is not triggered even though its condition still holds, and gives no
    // message.
    table.alert.enabled = false;
    EXPECT_EQ(run(), "\"FalseFalse\"");
}

namespace {

// A calendar that knows just five days from any start, to show what happens at its end.
struct TableWithCalendar : Table {
    KTResult<FLField*> getSpecialVarField(int) override { return nullptr; } // today
    bool hasBusinessCalendar() override { return true; }
    KTCode getNextBusinessDays(std::int32_t start, std::int32_t count, std::vector<std::int32_t>& out) override
    {
        // Gives fewer days than asked for instead of failing; the evaluator has to notice this and
        // report the range.
        for (std::int32_t day = start; day < start + std::min(count, 5); ++day)
            out.push_back(day);
        return success;
    }
    // Day 1 of the week is Sunday. The print date is a Friday, so two days later is none.
    KTResult<bool> isBusinessDay(std::int32_t date) override { return DayOfWeek(date) != 1; }
};

} // namespace

TEST(Evaluation, businessCalendar)
{
    // Five days are what the calendar can give, and six are one too many. A count of two billion
    // must end in the same error. With a calendar present, 0 is refused for itself, where a table
    // without one complains of the missing calendar.
    const Case cases[] = {
        {"UBound(NextNBusinessDays(5))", "5"},
        {"UBound(NextNBusinessDays(6))",
            "error: The date is out of the business calendar's range. <NextNBusinessDays(6)>"},
        {"UBound(NextNBusinessDays(2000000000))",
            "error: The date is out of the business calendar's range. <NextNBusinessDays(2000000000)>"},
        {"UBound(NextNBusinessDays(0))", "error: The number of days is out of range. <NextNBusinessDays(0)>"},
        {"IsBusinessDay(CurrentDate)", "true"},
        {"IsBusinessDay(CurrentDate + 2)", "false"},
    };
    TableWithCalendar table;
    for (const auto& [formula, result] : cases)
        EXPECT_EQ(table.evaluate(formula), result) << formula;
}

namespace {

// A null is told by an empty buffer together with success, not by an error code.
struct NullValue final : FLDataValue {
    void addRef() override { }
    void release() override { }
    KTCode getValueBuffer(const void*& buffer) override
    {
        buffer = nullptr;
        return success;
    }
    FLField* getFieldDefinition() const override { return nullptr; }
};

// Reads the fields as usual, then puts a null in place of the last value. There must be at least
// one value to replace.
struct TableWithGaps : Table {
    KTCode getFieldValues(FLRecord record, FLField& field, FLFieldValues& out) override
    {
        TRY(Table::getFieldValues(record, field, out));
        // The reference may point to a member because addRef() and release() do nothing, so the
        // last release doesn't delete it.
        out.values.back() = KTRef<FLDataValue>(&gap);
        return success;
    }
    NullValue gap;
};

} // namespace

TEST(Evaluation, listWithANullIsNull)
{
    TableWithGaps table;
    // A list of plain values and a list of ranges.
    for (const char* text : {"UBound({Sizes})", "UBound({Spans})"}) {
        FLTableFormula& formula = table.addFormula("Count", text);
        EXPECT_EQ(table.run(formula).text.toUtf8(), "null") << text;
        // Now the null no longer spreads to the result. The list counts as empty, so 0 comes out
        // and not the number of values that remain.
        formula.nullsAreDefaults = true;
        EXPECT_EQ(table.run(formula).text.toUtf8(), "0") << text;
    }
}

TEST(Evaluation, errorTellsWhatWasKnown)
{
    Table table;
    // Writes down the values that were recorded with the error of this formula. It reads the
    // current error chain, so it is called after a run that failed.
    auto knownTo = [](const FLFormula& formula) {
        std::string known;
        for (const FLErrorContextItem& item : findFormulaErrorInfo(GetKTErrorChain(), &formula)->context)
            known += item.name.toUtf8() + "=" + item.value.toUtf8() + "; ";
        return known;
    };
    FLTableFormula& function = table.addFormula(
        "Fail", "function () 1 / (CurrentDate - CurrentDate)", FLSyntax::vortane, FLFormulaKind::customFunction);
    // The divisor is 0 because x is 3, so the error should show both.
    FLTableFormula& quotient = table.addFormula("Quotient", "local numbervar x := 3; {Count} / (x - 3)");
    FLTableFormula& caller = table.addFormula("Caller", "local numbervar x := 3; Fail() + x");
    EXPECT_TRUE(table.run(quotient).isError);
    // The field, the variable and the value of the divisor, in the order in which the evaluator
    // came to them.
    EXPECT_EQ(knownTo(quotient), "{Count}=4; x=3; (x - 3)=0; ");
    EXPECT_TRUE(table.run(caller).isError);
    // The caller knows just its own variable. The divisor belongs to the custom function, whose
    // error is a separate link in the same chain.
    EXPECT_EQ(knownTo(caller), "x=3; ");
    EXPECT_EQ(knownTo(function), "(CurrentDate - CurrentDate)=0; ");
}

TEST(Evaluation, leavesNoOldResultBehind)
{
    Table table;
    // Three ways to end without a result once {Count} isn't 4: a division by zero, a null, and a
    // default attribute that isn't there.
    for (const char16_t* text : {u"if {Count} = 4 then 1 else 1 / ({Count} - 5)",
             u"if {Count} = 4 then 1 else Length({None})", u"if {Count} = 4 then 1 else DefaultAttribute"}) {
        FLTableFormula formula(text, FLSyntax::vortane, FLFormulaKind::formatting);
        ASSERT_TRUE(table.compile(formula).succeeded()) << KTString(text).toUtf8();
        ASSERT_TRUE(table.getEvaluator().evaluate(formula, false).succeeded());
        EXPECT_TRUE(formula.getResult().isPresent);
        auto& count = static_cast<FLTableField&>(**table.findFieldByName(u"Count"));
        // Fields hold numbers in hundredths, so this is 5.
        count.setNumber(500);
        std::ignore = table.getEvaluator().evaluate(formula, false);
        // The 1 from the first run must be gone, or a caller would take it for the result of this
        // record.
        EXPECT_FALSE(formula.getResult().isPresent) << KTString(text).toUtf8();
        // Back to 4, as the next formula must first succeed.
        count.setNumber(400);
    }
}

// From the second record on, a plain calculation takes a shorter way.
TEST(Evaluation, calculationsGiveTheSameForLaterRecords)
{
    constexpr std::nullopt_t none = std::nullopt;
    // The expected results for a {Count} of 4 and of 5, where none means that there is no result.
    // The third row divides by 4 - 5 and then by 5 - 5. In the fourth the previous count is null,
    // and in the last the next one stays 5, giving 20 and 25.
    const struct {
        const char16_t* text;
        std::optional<double> ofFour, ofFive;
    } cases[] = {
        {u"{Amount} * 2 - {Count}", 21, 20},
        {u"-{Count} / 8 + 0.1 * {Amount}", 0.75, 0.625},
        {u"{Amount} / ({Count} - 5)", -12.5, none},
        {u"{Count} * Previous({Count})", none, none},
        {u"{Count} * Next({Count})", 20, 25},
    };
    Table table;
    auto& count = static_cast<FLTableField&>(**table.findFieldByName(u"Count"));
    for (const auto& [text, ofFour, ofFive] : cases) {
        // One formula object for all four records, compiled once. A new one for each would always
        // be at its first record.
        FLTableFormula formula(text);
        ASSERT_TRUE(table.compile(formula).succeeded()) << KTString(text).toUtf8();
        // Both numbers come twice, so each is also calculated in the shorter way, and a success
        // has to follow a failure without traces of it.
        for (const int number : {4, 5, 4, 5}) {
            count.setNumber(number * 100);
            // The code is ignored because some rows fail on purpose. What counts is whether a
            // result is present.
            std::ignore = table.getEvaluator().evaluate(formula, false);
            const FLFormulaResult& result = formula.getResult();
            // Copied, since the bytes of a result needn't be aligned for a double.
            double hundredths = 0;
            if (result.isPresent)
                std::memcpy(&hundredths, result.bytes.data(), sizeof hundredths);
            EXPECT_EQ(result.isPresent ? std::optional(hundredths / 100) : none, number == 4 ? ofFour : ofFive)
                << KTString(text).toUtf8() << " for " << number;
        }
        count.setNumber(400);
    }
}

// A formula that another one needs meanwhile has its own stack, variables and loop count.
TEST(Evaluation, formulasEvaluateOthersWhileTheyRun)
{
    Table table;
    // Changes g, a global variable, which the outer formula also uses; i and x are local and must
    // not touch those of the outer one.
    table.addFormula(
        "Inner", "local numbervar i; local numbervar x; for i := 1 to 60000 do x := x + 1; numbervar g := 7; x");
    // At the time {@Inner} is called the stack already holds the 2 from the array. The sum is 2 +
    // 60000 + 60000 + 7 = 120009, with the 7 that Inner has left in g. Together the loops make
    // 120000 rounds, above the limit of 99999 for one run, so a common count would end in an
    // error.
    table.addFormula("Outer",
        "local numbervar i; local numbervar x; numbervar g := 1; for i := 1 to 60000 do x := x + 1; "
        "[1, 2][2] + {@Inner} + x + g");
    EXPECT_EQ(table.evaluate("{@Outer} + 1"), "120010");

    // A long chain ends with an error, not with the stack of the thread.
    table.addFormula("F0", "{Count}");
    // Each formula adds 1 to the one before, so {@F100} is 4 + 100.
    for (int i = 1; i <= 3000; ++i)
        table.addFormula("F" + std::to_string(i), "{@F" + std::to_string(i - 1) + "} + 1");
    EXPECT_EQ(table.evaluate("{@F100}"), "104");
    // Compares the beginning of the message alone, its first 31 characters.
    EXPECT_EQ(table.evaluate("{@F3000}").substr(0, 31), "error: The formula is too compl");
}

// Reports with the same formula text, but fields of other types, don't influence each other.
TEST(Evaluation, reportsWithTheSameTextAndOtherFieldsRunSideBySide)
{
    // The same text {X} + {X} is an addition, a joining of texts or an error, depending on the
    // type of the field.
    static constexpr struct {
        const char* type;
        const char* value;
        const char* sum;
    } fields[] = {
        {"number", "4", "8"},
        {"string", "\"a longer text\"", "\"a longer texta longer text\""},
        {"currency", "2.5", "5"},
        {"date", "#2024-03-15#", "error: A number is required here. <{X}>"},
    };
    // A list of 301 elements of which the last is taken, so the result is {X} itself, whatever its
    // type.
    std::string manyValues = "[{X}";
    for (int i = 0; i < 300; ++i)
        manyValues += ", {X}";
    manyValues += "][301]";

    // Declared after the texts it uses: the threads are joined when this vector is destroyed,
    // which happens before those texts go.
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < 8; ++thread) {
        threads.emplace_back([&] {
            for (int round = 0; round < 20; ++round) {
                for (const auto& [type, value, sum] : fields) {
                    // A new table for each type and round. What the runs could still share lies
                    // outside the tables, and eight threads go through the types at the same time.
                    FLTableInterface table;
                    table.addField("X", type, "null", value, "null");
                    EXPECT_EQ(table.evaluate("{X} + {X}"), sum);
                    EXPECT_EQ(table.evaluate(manyValues), value);
                }
            }
        });
    }
}

TEST(Evaluation, globalVariablesLiveAsLongAsTheirSet)
{
    Table table;
    // Adds 1 to a global variable each time, so its result shows whether the value lived on from
    // the run before.
    FLTableFormula count(u"numbervar n; n := n + 1");
    ASSERT_TRUE(table.compile(count).succeeded());
    auto run = [&] {
        double result = 0;
        EXPECT_TRUE(table.getEvaluator().evaluate(count, false).succeeded());
        std::memcpy(&result, count.getResult().bytes.data(), sizeof result);
        return result / 100;
    };
    FLFormulaVariableValueSet* set = table.getVariableValueSet();
    ASSERT_TRUE(set);
    EXPECT_EQ(run(), 1);
    EXPECT_EQ(run(), 2);
    // A copy of the values as they are now, with n at 2. The next run must not change it.
    KTRef<FLFormulaVariableValueSet> snapshot =
        FLFormulaVariableValueSet::create(*set, FLFormulaVariableValueSet::Kind::any);
    EXPECT_EQ(run(), 3);
    // Puts n back to 2, so the run that follows gives 3 again and not 4.
    set->refreshFrom(snapshot.get());
    EXPECT_EQ(run(), 3);
}

TEST(Evaluation, textResultsKeepTheDeclaredSize)
{
    Table table;
    FLTableFormula formula(u"{Name}");
    ASSERT_TRUE(table.compile(formula).succeeded());
    FLCompiledFormula compiled;
    // The compiled code is kept and just the declared size is replaced by a smaller one.
    compiled.code = formula.getCompiled()->code;
    compiled.valueType = RDValueType::string;
    compiled.valueSize = 8; // three characters and the terminating 0
    formula.setCompiled(std::move(compiled));
    ASSERT_TRUE(table.getEvaluator().evaluate(formula, false).succeeded());
    // The nine characters of the name are cut to three. The result fills exactly the declared
    // bytes, and the terminating 0 must be among them, as the next line reads up to it.
    EXPECT_EQ(formula.getResult().bytes.size(), 8);
    EXPECT_EQ(KTString(reinterpret_cast<const char16_t*>(formula.getResult().bytes.data())), u"Ann");
}

// Functions see all of a long text, and nothing is cut without a word.
TEST(Evaluation, longTextsAreReadWhole)
{
    Table table;
    // 70000 characters, more than the 65534 that a string result may have. The ending differs from
    // the rest, so that a text cut short would be noticed.
    const std::u16string text = std::u16string(69997, u'x') + u"end";
    FLTableField* field = table.addField("Long", "string", "null", "null", "null");
    field->setValue(FLRecord::current, FLFormulaValue::ofString(text));
    // Functions and variables take the whole text: "e" is found at 69998, and 70000 + 4 gives
    // 70004. As the result of the formula, or of Replace or +, it is an error; Replace takes away
    // one character and leaves 69999, still too many.
    for (const auto& [formula, result] : std::array {
             Case {"Right({Long}, 4)", "\"xend\""},
             Case {"InStr({Long}, \"e\")", "69998"},
             Case {"Length({Long}) + {Count}", "70004"},
             Case {"stringVar s := {Long}; Length(s)", "70000"},
             Case {"{Long}", "error: A string can be at most 65534 characters long."},
             Case {"Replace({Long}, \"e\", \"\")", "error: A string can be at most 65534 characters long."},
             Case {"{Long} + \"!\"", "error: A string can be at most 65534 characters long."},
         })
        EXPECT_TRUE(table.evaluate(formula).starts_with(result)) << formula << ": " << table.evaluate(formula);
}

namespace {

// A value of a parameter that counts how often it is read. It belongs to its references: the count
// starts at 0, the first reference makes it 1, and the last release deletes the object, so it must
// be created with new.
class ChosenNumber final : public FLDataValue {
public:
    ChosenNumber(FLField& field, double number, int& reads)
        : m_field(field)
        , m_hundredths(number * 100)
        , m_reads(reads)
    {
    }
    void addRef() override { ++m_uses; }
    void release() override
    {
        if (--m_uses == 0)
            delete this;
    }
    KTCode getValueBuffer(const void*& buffer) override
    {
        // The counter is shared by all values of the table, so it adds up over the whole list.
        ++m_reads;
        buffer = &m_hundredths;
        return success;
    }
    FLField* getFieldDefinition() const override { return &m_field; }

private:
    FLField& m_field;
    double m_hundredths;
    int& m_reads;
    int m_uses = 0;
};

// A table with one more field, a parameter whose list of values a test can exchange between runs.
struct ParameterTable : Table {
    ParameterTable()
        : field(*addField("?Chosen", "number array", "null", "null", "null"))
    {
        field.kind = FLFieldKind::parameter;
    }
    void choose(std::initializer_list<double> numbers)
    {
        // Starts from a new list with new value objects, also where a number was in the old one.
        chosen = {};
        for (const double number : numbers)
            chosen.values.push_back(new ChosenNumber(field, number, reads));
    }
    // Gives the list itself and no copy, so a later choose() changes what this pointer leads to.
    const FLFieldValues* findParameterValues(FLField&) override { return &chosen; }
    KTCode getFieldValues(FLRecord, FLField&, FLFieldValues& out) override
    {
        out = chosen;
        return success;
    }

    int reads = 0;
    FLTableField& field;
    FLFieldValues chosen;
};

} // namespace

TEST(Evaluation, parametersWithManyValuesAreReadOnce)
{
    ParameterTable table;
    // Names the parameter in two places. The comparison is true if one of the values equals
    // {Count}, which is 4; the second condition also asks for more than one value.
    FLTableFormula formula(u"({Count} = {?Chosen}) and UBound({?Chosen}) > 1");
    ASSERT_TRUE(table.compile(formula).succeeded());
    // A boolean result is true if its first byte isn't 0. A missing result counts as false.
    auto isChosen = [&] {
        EXPECT_TRUE(table.getEvaluator().evaluate(formula, false).succeeded());
        return formula.getResult().isPresent && formula.getResult().bytes[0] != std::byte {0};
    };
    // Nothing has been chosen yet.
    EXPECT_FALSE(isChosen());
    table.choose({3, 4, 5});
    for (int record = 0; record < 10; ++record)
        EXPECT_TRUE(isChosen());
    // Ten records were evaluated, yet the three values were read six times and not sixty.
    EXPECT_EQ(table.reads, 2 * 3); // for each of the two places
    // What was kept from the old list must not be used for the new one, which has no 4.
    table.choose({3, 5, 6});
    EXPECT_FALSE(isChosen());
    // The 4 is there, but as the only value, so UBound is 1 and the second condition fails.
    table.choose({4});
    EXPECT_FALSE(isChosen());
    table.choose({});
    EXPECT_FALSE(isChosen());
}

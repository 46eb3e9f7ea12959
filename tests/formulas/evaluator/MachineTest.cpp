// Code that no formula gives, or that is easier to write than its formula.
#include "formulas/base/FLFormulaErrorInfo.h"
#include "formulas/base/FLFormulaEvaluator.h"
#include "formulas/base/FLFormulaInterface.h"
#include "formulas/evaluator/CodeBuilder.h"

using enum FLOpcode;

namespace {

// Runs hand-built code on a real evaluator and turns every outcome into text, so that one table
// can hold values, null and messages alike. The constructor drops the result of initialize, so a
// failure there would show in the runs that follow.
struct Machine : FLFormulaInterface {
    Machine() { std::ignore = initialize(false); }

    // The literals of all results, null, or the message.
    std::string run(const FLCode& code, int expectedResults = 1)
    {
        std::vector<FLFormulaValue> results;
        // The expected count is part of the check: code that leaves two values when one is
        // expected fails instead of giving both.
        KTCode error = getEvaluator().run(formula, code, false, static_cast<std::uint16_t>(expectedResults), results);
        // The string is that of the newest error. When a custom function fails, this is the
        // message about the call, and the cause is one getPrevious() further back in the chain.
        if (error.failed())
            return GetKTErrorChain(error).getFirstErrorString().toUtf8();
        std::string text;
        for (const FLFormulaValue& value : results)
            text += (text.empty() ? "" : " ") + value.toLiteral().toUtf8();
        return results.empty() ? "null" : text;
    }

    FLTableFormula formula {u""};
};

} // namespace

TEST(Machine, refusesCodeThatMakesNoSense)
{
    // Typed, so that with() gets a null FLFormulaVariable* as the operand of PushVariable.
    FLFormulaVariable* const noVariable = nullptr;
    // The rows break the rules on stack depth, operand types, operands and jump targets. The row
    // with JumpIfFalse is refused although its condition is true and that way leaves one value:
    // the way not taken would leave none. Two integers do not make a range here, while the next
    // test shows that they do make an array.
    const std::pair<FLCode, const char*> cases[] = {
        {CodeBuilder().op(AddNumber).end(), badCode},
        {CodeBuilder().number(1).number(2).end(), badCode}, // two results
        {CodeBuilder().op(Pop).end(), badCode},
        {CodeBuilder().text(u"a").number(2).op(AddNumber).end(), badCode},
        {CodeBuilder().text(u"a").op(Not).end(), badCode},
        {CodeBuilder().text(u"a").number(2).op(EqualString).end(), badCode},
        {CodeBuilder().number(1).boolean(true).array(FLType::numberArray, 2).end(), badCode},
        {CodeBuilder().integer(1).integer(2).range(rangeFlags::bothIncluded).end(), badCode},
        {CodeBuilder().call(FLFunctionId::vxPi, 0).end(), badCode},
        {CodeBuilder().call(FLFunctionId::UserFunction, 0, std::uint32_t {200}).end(), badCode},
        {CodeBuilder().op(Jump, 0, 9).end(), badCode}, // beyond the end
        {CodeBuilder().boolean(true).op(JumpIfFalse, 0, 3).number(1).end(), badCode}, // two ways, one result
        {CodeBuilder().number(1).op(FLOpcode {59}).end(), badCode},
        {CodeBuilder().with(PushVariable, noVariable).end(), badCode},
        {CodeBuilder().op(PushNumber).end(), badCode},
    };
    Machine machine;
    for (const auto& [code, result] : cases)
        EXPECT_EQ(machine.run(code), result) << &code - &cases[0].first;
}

TEST(Machine, mixesWholeNumberLiteralsWithNumbers)
{
    // An integer operand counts as the number it spells: 7 / 2 gives 3.5 and not 3, and 3 equals
    // 3.0. Division by an integer zero gives the same kind of message as a failed formula, not a
    // crash.
    const std::pair<FLCode, const char*> cases[] = {
        {CodeBuilder().integer(2).number(1.5).op(AddNumber).end(), "3.5"},
        {CodeBuilder().integer(7).integer(2).op(DivideNumber).end(), "3.5"},
        {CodeBuilder().integer(7).op(NegateNumber).end(), "-7"},
        {CodeBuilder().integer(3).number(3).op(EqualNumber).end(), "true"},
        {CodeBuilder().integer(1).integer(2).array(FLType::numberArray, 2).end(), "[1, 2]"},
        {CodeBuilder().integer(1).integer(0).op(DivideNumber).end(), "Division by zero."},
    };
    Machine machine;
    for (const auto& [code, result] : cases)
        EXPECT_EQ(machine.run(code), result);
}

TEST(Machine, convertsRangesOfDates)
{
    const std::int32_t day = 2460000; // 25 February 2023
    auto days = [=](std::uint8_t flags) {
        return CodeBuilder().date(day).date(day + 1).range(flags).op(DateRangeToDateTimeRange).end();
    };
    auto single = [](std::int32_t date, FLOpcode conversion) { return CodeBuilder().date(date).op(conversion).end(); };
    // An excluded date keeps its whole day out, so the flags decide which end of the day is taken:
    // an excluded low end becomes 23:59:59 of the 25th, an excluded high end 00:00:00 of the 26th.
    // Date -1 is null; it stays null when converted, and as the low end of a range it leaves that
    // side open.
    const std::pair<FLCode, const char*> cases[] = {
        {days(rangeFlags::bothIncluded), "#2023-02-25 00:00:00# to #2023-02-26 23:59:59#"},
        {days(0), "#2023-02-25 23:59:59# _to_ #2023-02-26 00:00:00#"},
        {single(day, DateToDateTimeEnd), "#2023-02-25 23:59:59#"},
        {single(-1, DateToDateTimeStart), "<null>"},
        {single(day, ValueToRange), "#2023-02-25# to #2023-02-25#"},
        {CodeBuilder().date(-1).date(day).range(3).end(), "upto#2023-02-25#"},
    };
    Machine machine;
    for (const auto& [code, result] : cases)
        EXPECT_EQ(machine.run(code), result);
}

TEST(Machine, hasRoomForManyValuesButNotForAll)
{
    // Nothing takes the values off the stack again, so count is both the depth reached and the
    // number of results.
    auto push = [](int count) {
        CodeBuilder code;
        for (int i = 0; i < count; ++i)
            code.boolean(true);
        return code.end();
    };
    Machine machine;
    std::string all = machine.run(push(32320), 32320);
    // Each "true" has 4 characters and all but the last are followed by a space: 32320 * 5 - 1.
    EXPECT_EQ(all.size(), 32320 * 5 - 1);
    EXPECT_EQ(machine.run(push(32321), 32321), "The formula is too complex. Try simplifying it.");
    // The same machine must still work after the overflow.
    EXPECT_EQ(machine.run(push(1)), "true");
}

// Parameters a and b, and c that is 5 when it is left out.
TEST(Machine, callsCustomFunctions)
{
    Machine machine;
    FLTableFormula function(u"", FLSyntax::vortane, FLFormulaKind::customFunction, u"Sum3");
    FLCompiledFormula compiled;
    for (const char16_t* name : {u"a", u"b", u"c"})
        compiled.variables.push_back(
            machine.getVariableManager().addVariable(name, FLType::number, FLScope::local, &function));
    std::vector<FLFormulaVariable*> p = compiled.variables;
    // Computes a / b + c. The default 5 lies above the arguments, and the parameters are named
    // from the top of the stack down, hence c, b, a. With 6 and 2 this is 6 / 2 + 5 = 8; with a
    // third argument 1 the default does not count and it is 4.
    compiled.code = CodeBuilder()
                        .number(5)
                        .parameters(1, {p[2], p[1], p[0]})
                        .with(PushVariable, p[0])
                        .with(PushVariable, p[1])
                        .op(DivideNumber)
                        .with(PushVariable, p[2])
                        .op(AddNumber)
                        .end();
    function.setCompiled(std::move(compiled));
    auto call = [&](std::initializer_list<double> arguments) {
        CodeBuilder code;
        // Lies below the arguments during the call and is added afterwards, which shows that the
        // call takes no more than its own values: 100 + 8 = 108.
        code.number(100);
        for (double argument : arguments)
            code.number(argument);
        int count = static_cast<int>(arguments.size());
        return machine.run(code.call(FLFunctionId::CustomFunction, count, &function).op(AddNumber).end());
    };
    EXPECT_EQ(call({6, 2}), "108");
    EXPECT_EQ(call({6, 2, 1}), "104");
    // Only c has a default, so one argument is too few.
    EXPECT_EQ(call({6}), "An error occurred when calling the custom function 'Sum3'.");
    EXPECT_EQ(call({6, 0}), "An error occurred when calling the custom function 'Sum3'.");
    EXPECT_EQ(GetKTErrorChain().getNewest()->getPrevious()->getText(), u"Division by zero.");
}

TEST(Machine, endsChainsOfFormulasThatNeverEnd)
{
    Machine machine;
    FLTableFormula function(u"", FLSyntax::vortane, FLFormulaKind::customFunction, u"Again");
    FLCompiledFormula compiled;
    // The body holds the address of the function it belongs to, so the function has to exist
    // before its code is built.
    compiled.code = CodeBuilder().call(FLFunctionId::CustomFunction, 0, &function).end();
    function.setCompiled(std::move(compiled));
    // Drops errors left by earlier tests, so that the text checked next cannot come from them.
    SetKTErrorChain({});
    // What matters is that the run comes back; the exact message is left open.
    EXPECT_NE(machine.run(CodeBuilder().call(FLFunctionId::CustomFunction, 0, &function).end()), "null");
    EXPECT_EQ(machine.run(CodeBuilder().number(1).end()), "1");
}

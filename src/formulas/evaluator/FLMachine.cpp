/*
 * Runs decoded formulas on the evaluator's value stack. A program is decoded if need be, gets its
 * stack space and fresh local variables, and is then executed instruction by instruction. The main
 * loop handles the common cases itself with a local copy of the stack top, and hands anything
 * unexpected to the evaluator, which works on its own top; the two must be brought into line at
 * each handover. Pure calculations can bypass the stack through calculate(), and simple counting
 * loops run their rounds in registers. Numbers are held in hundredths throughout.
 */
#include "formulas/evaluator/FLMachine.h"

#include "formulas/base/FLFormulaInterface.h"
#include "formulas/base/FLFormulaVariable.h"
#include "ktlib/base/KTError.h"
#include "messages/formulas.h"
#include "values/FLNumbers.h"

FLMachine::Outcome FLMachine::fail(KTCode code)
{
    m_evaluator.raiseError(code);
    return Outcome::failed;
}

// The local pointer keeps the program alive during the run, even if the code lets go of its own
// meanwhile. A code that already has a program keeps that one.
FLMachine::Outcome FLMachine::runAnew(const FLCode& code, int expectedResults)
{
    const std::shared_ptr<FLProgram> program = decode(code, m_evaluator);
    if (!program)
        return fail(codes::errorInFormulaCode);
    if (!code.program)
        code.program = program;
    return runProgram(*program, expectedResults);
}

FLMachine::Outcome FLMachine::runProgram(FLProgram& program, int expectedResults)
{
    // Formulas that need each other in a long chain use the stack of the thread.
    constexpr int maxNesting = 1000;
    // The whole depth is reserved here because execute() pushes without looking at the limit.
    if (m_evaluator.m_nesting > maxNesting || !reserveStack(program.depth))
        return fail(codes::formulaTooComplex);

    // Marks the program as busy on every way out of the run. One that was discarded while it ran
    // is deleted only here, after its last instruction, and the run's variables are emptied before
    // that.
    const struct Running {
        Running(FLProgram& which, FLFormulaEvaluator::Run& itsRun)
            : program(which)
            , run(itsRun)
        {
            program.isRunning = true;
        }
        ~Running()
        {
            program.isRunning = false;
            if (!program.isDiscarded)
                return;
            run.variables = {};
            delete &program;
        }
        FLProgram& program;
        FLFormulaEvaluator::Run& run;
    } running(program, m_run);
    if (!program.variables.empty())
        resetVariables(program);
    return execute(program, expectedResults);
}

bool FLMachine::reserveStack(int depth)
{
    // One extension may not be enough for a deep program, so it goes on until the depth fits or
    // the stack can't grow.
    while (m_evaluator.m_limit - m_evaluator.m_top < depth) {
        if (!m_evaluator.extendStack())
            return false;
    }
    return true;
}

// Copies the bytes but not the kind. Both values must be of a kind below string, and the caller
// sets the kind unless it is the same already.
static void copySingle(FLFormulaValue& target, const FLFormulaValue& source)
{
    std::memcpy(&target.number, &source.number, sizeof source.number); // whichever member it is
}

// Local variables begin with their defaults.
void FLMachine::resetVariables(FLProgram& program)
{
    // Simple values get only their bytes back; their kind still holds, since the quick stores in
    // execute() refuse a value of another kind. Texts and the kinds behind them are assigned as a
    // whole.
    for (std::size_t i = 0; i < program.variables.size(); ++i) {
        if (program.defaults[i].kind < FLValueKind::string)
            copySingle(program.locals[i], program.defaults[i]);
        else
            program.locals[i] = program.defaults[i];
    }
    if (program.hasSharedVariables)
        findSharedVariables(program);
    // Comes after the shared variables were found, so that the places handed to the run are
    // current.
    m_run.variables = program.variables;
    m_run.variableValues = program.places.data();
}

// Keeps pointers to the values of variables that aren't local. They are looked up again only when
// the evaluator uses another set or the change count has moved, which makes the call cheap enough
// to follow each instruction that may run other code.
void FLMachine::findSharedVariables(FLProgram& program)
{
    FLFormulaVariableValueSet& set = m_evaluator.getVariableValues();
    if (program.variableSet == &set && program.changeCount == FLFormulaVariableValueSet::getChangeCount())
        return;
    program.variableSet = &set;
    for (std::size_t i = 0; i < program.variables.size(); ++i) {
        if (program.variables[i]->getScope() != FLScope::local)
            program.places[i] = &set.getWritableValue(*program.variables[i]);
    }
    // Read after the lookups, so that a change they cause themselves doesn't make the next call
    // search again.
    program.changeCount = FLFormulaVariableValueSet::getChangeCount();
    // Instructions hold copies of these pointers and would go on using the old places. The opcode
    // is asked, not the operation, because joining changes the latter.
    for (FLProgram::Instruction& instruction : program.instructions) {
        if (rowOf(instruction.opcode).operands == FLOperands::variable)
            instruction.value = program.places[instruction.index];
    }
}

// Arithmetic in hundredths.
static constexpr auto sum = [](double a, double b) { return AddNumbers(a, b); };
static constexpr auto difference = [](double a, double b) { return AddNumbers(a, -b); };
// 2 * 3 is 200 * 300 = 60000, which is brought back to 600.
static constexpr auto product = [](double a, double b) { return flFromHundredths(a * b); };
// 6 / 3 is 600 * 100 / 300 = 200. Callers rule out a divisor of 0 first.
static constexpr auto quotient = [](double a, double b) { return flTimes100(a) / b; };

// Evaluates a program of fields, constants and arithmetic without touching the evaluator's stack.
// It gives up with no value on a null, a field that is no number or a divisor of 0. Nothing has
// been raised or stored by then, so the caller can start over with the machine.
std::optional<double> FLMachine::calculate(const FLProgram& program, FLFormulaInterface& interface)
{
    std::array<double, FLProgram::mostNumbers + 1> numbers; // the first one lies below the stack
    // Points at the unused first place, so the first push lands in numbers[1]; at the end, exactly
    // one value means that top is there again. The array has room only for programs that need at
    // most mostNumbers places.
    double* top = numbers.data();
    for (const Instruction* next = program.instructions.data();; ++next) {
        switch (next->operation) {
        case FLOperation::pushField: {
            const void* bytes = nullptr;
            KTRef<FLDataValue> holder;
            if (interface.getFieldBytes(static_cast<FLRecord>(next->parameter), *next->field, bytes, holder).failed())
                KTRIgnoreError();
            const RDValueType type = bytes ? next->field->getValueType() : RDValueType::none;
            if (type != RDValueType::number && type != RDValueType::currency)
                return {};
            std::memcpy(++top, bytes, sizeof *top);
            break;
        }
        case FLOperation::negate:
            *top = -*top;
            break;
        case FLOperation::add:
            --top;
            *top = sum(top[0], top[1]);
            break;
        case FLOperation::subtract:
            --top;
            *top = difference(top[0], top[1]);
            break;
        case FLOperation::multiply:
            --top;
            *top = product(top[0], top[1]);
            break;
        case FLOperation::divide:
            if (*top == 0)
                return {};
            --top;
            *top = quotient(top[0], top[1]);
            break;
        case FLOperation::end:
            return top == &numbers[1] ? std::optional(*top) : std::nullopt;
        // For a field plus 2, the constant may have become addOperand. Here it is still just
        // pushed, and the add behind it, which joining left in place, does the sum.
        default: // a constant, which may have been joined with the instruction behind it
            *++top = next->value->number;
            break;
        }
    }
}

static bool isDouble(const FLFormulaValue& value)
{
    return value.kind == FLValueKind::number || value.kind == FLValueKind::currency;
}

// The counter, the end and the step of a loop. Whole number literals become numbers in the first round.
static bool areNumbers(std::span<FLFormulaValue, 3> loop)
{
    // A literal 5 becomes 500. The converted values stay on the stack, so later rounds find
    // numbers and change nothing.
    for (FLFormulaValue& value : loop) {
        if (value.kind == FLValueKind::integer) {
            value.number = flTimes100(value.integer);
            value.kind = FLValueKind::number;
        }
        if (!isDouble(value))
            return false;
    }
    return true;
}

static bool hasAnotherRound(double counter, double end, double step)
{
    // From 3 down to 1 by -1, the counters 300, 200 and 100 pass and 0 doesn't. A step of 0 is
    // treated like one upwards.
    const bool isWithin = step < 0 ? counter >= end : counter <= end;
    // Steps such as 0.001 add up to a little more than the end.
    return isWithin || compareNumbers(counter, FLCompareOp::equal, end);
}

// What a comparison with a constant says of a text; none when the instruction is something else.
std::optional<bool> FLMachine::compareText(
    const FLProgram& program, const Instruction& comparison, std::u16string_view text) const
{
    auto op = static_cast<FLCompareOp>(comparison.parameter);
    // The set may give no answer either; the caller then pushes the text and lets the comparison
    // run as usual.
    if (comparison.operation == FLOperation::findInTexts)
        return program.textSets[comparison.index].contains(text, m_run.caseSensitive);
    if (comparison.operation == FLOperation::compareWithConstant && comparison.value->kind == FLValueKind::string
        && op != FLCompareOp::in)
        return compareStrings(text, op, comparison.value->text, m_run.caseSensitive);
    return {};
}

std::optional<bool> FLMachine::compareWithParameter(
    const FLFormulaValue& value, const Instruction& comparison, const FLProgram::ParameterValue& parameter) const
{
    // The sets prepared for a parameter answer only for a value of their own kind. A currency, or
    // a text on which the set gives no answer, goes through the general comparison.
    if (comparison.opcode == FLOpcode::InNumberArray && parameter.numbers && value.kind == FLValueKind::number)
        return parameter.numbers->contains(value.number);
    std::optional<bool> isThere;
    if (comparison.opcode == FLOpcode::InStringArray && parameter.texts && value.kind == FLValueKind::string)
        isThere = parameter.texts->contains(value.text, m_run.caseSensitive);
    const auto op = static_cast<FLCompareOp>(comparison.parameter);
    return isThere ? isThere : compareValues(value, op, parameter.value, m_run.caseSensitive);
}

namespace {

// The three values of a loop that lie on the stack, and its variable.
struct Loop {
    // The counter on the stack and the variable are two separate numbers that must agree after the
    // rounds, hence the references. End and step don't change within the loop.
    double& counter;
    double end;
    double step;
    double& variable;
};

} // namespace

// Runs the rounds of a loop whose body is nothing but `target = a op b`, up to the last one or the limit, with all
// numbers in registers.
template <typename Number, typename Operation>
static void repeat(const Loop& loop, std::uint32_t& count, std::uint32_t limit, const FLProgram::Instruction* body,
    Operation operation)
{
    const double* a = &body[0].value->number;
    const double* b = &body[1].value->number;
    double* target = &body[3].value->number;
    // Each operand is either the target, the loop's variable or a number that stays the same.
    // Comparing the addresses once tells which, so the rounds needn't access memory.
    const bool aIsTarget = a == target, aCounts = a == &loop.variable;
    const bool bIsTarget = b == target, bCounts = b == &loop.variable;
    const auto firstA = static_cast<Number>(*a), firstB = static_cast<Number>(*b);
    const auto step = static_cast<Number>(loop.step), end = static_cast<Number>(loop.end);
    auto result = static_cast<Number>(*target), counter = static_cast<Number>(loop.variable);
    std::uint32_t rounds = count;
    // Begins behind a round that has already run. For i = 1 to 5 with s = s + i, counter and s
    // start at 100; the rounds 200 to 500 take s to 300, 600, 1000 and 1500, and 600 ends the
    // loop. The end is compared exactly here; the more lenient test is left to nextRound.
    for (Number next = counter + step; rounds < limit && (step < 0 ? next >= end : next <= end);
         next = counter + step, ++rounds) {
        counter = next;
        const Number left = aIsTarget ? result : aCounts ? counter : firstA;
        const Number right = bIsTarget ? result : bCounts ? counter : firstB;
        result = operation(left, right);
    }
    count = rounds;
    *target = static_cast<double>(result);
    // The counter stays at the last round that ran, not one step further, because nextRound adds
    // the step itself.
    loop.counter = loop.variable = static_cast<double>(counter);
}

// Kept apart, so that the machine's own loop has the registers for itself.
[[gnu::noinline]] static void repeatCalculation(
    const Loop& loop, std::uint32_t& count, std::uint32_t limit, const FLProgram::Instruction* body)
{
    // The range is tested first, since converting a double that doesn't fit into the integer is
    // undefined. A NaN fails that test, too.
    auto isSmallInteger = [](double number) {
        return std::fabs(number) <= INT32_MAX && number == static_cast<std::int32_t>(number);
    };
    const std::array numbers {
        loop.variable, loop.step, loop.end, body[0].value->number, body[1].value->number, body[3].value->number};
    const bool isDoubled = body[0].value == body[1].value; // which soon leaves every range
    // All six start within 32 bits, so a round moves the target by about 2^31 at most. The million
    // rounds that execute() allows in one go add up to some 2.1e15, which int64_t holds and a
    // double still represents exactly.
    const bool areIntegers = !isDoubled && std::ranges::all_of(numbers, isSmallInteger);
    // Products stay with doubles even for whole numbers, as bringing them back to hundredths may
    // leave a fraction.
    if (body->operation == FLOperation::assignProduct)
        repeat<double>(loop, count, limit, body, product);
    else if (areIntegers && body->operation == FLOperation::assignSum) // Their sums need no rounding.
        repeat<std::int64_t>(loop, count, limit, body, std::plus());
    else if (areIntegers)
        repeat<std::int64_t>(loop, count, limit, body, std::minus());
    else if (body->operation == FLOperation::assignSum)
        repeat<double>(loop, count, limit, body, sum);
    else
        repeat<double>(loop, count, limit, body, difference);
}

// Called when the count passes m_loopCheck, so that asking for a cancellation doesn't slow down
// each round. Once cancelled, the run stays so.
bool FLMachine::mayLoopOn()
{
    constexpr std::uint32_t roundsBetweenChecks = 64; // each may search long texts
    m_isCancelled = m_isCancelled || m_evaluator.m_interface.isCancelled();
    if (m_isCancelled || m_loopCount > m_loopLimit)
        return false;
    // With 1000 rounds done and a limit of 1030, the next check is due after 1030, not 1064, so
    // the limit is never overrun. The subtraction can't wrap, as a count above the limit has
    // returned already.
    m_loopCheck = std::min(m_loopLimit - m_loopCount, roundsBetweenChecks) + m_loopCount;
    return true;
}

// A record doesn't belong to a named group whose condition meets a null. Returns where the condition of the next group
// begins. Behind each condition, the formula ends with the group's code; an `if` within a condition goes on.
static const FLProgram::Instruction* findNextGroup(const FLProgram& program, const FLProgram::Instruction& at)
{
    using Instruction = FLProgram::Instruction;
    const std::span<const Instruction> all = program.instructions;
    // A group looks like this: condition, jumpIfFalse to 6, its code at 4, a jump to the end at 5,
    // next condition at 6. So the test sought is the one whose target has a jump to the end right
    // before it. If there is none, the search stops at the last instruction, which is no
    // jumpIfFalse, and null is returned.
    const auto test = std::find_if(&at, &all.back(), [&](const Instruction& instruction) {
        const Instruction* beforeNext =
            instruction.operation == FLOperation::jumpIfFalse ? &all[instruction.index - 1] : nullptr;
        return beforeNext && beforeNext->operation == FLOperation::jump
            && all[beforeNext->index].operation == FLOperation::end;
    });
    return test->operation == FLOperation::jumpIfFalse ? &all[test->index] : nullptr;
}

// A cell without the row or column that a highlighting condition tests doesn't fulfil that condition. Returns where the
// next one begins, or null if the value belongs to no condition.
static const FLProgram::Instruction* findNextCondition(const FLProgram& program, const FLProgram::Instruction& call)
{
    const auto function = static_cast<FLFunctionId>(call.index);
    // A null from any other instruction isn't tied to a condition, and the run ends without a
    // value.
    if (call.operation != FLOperation::callFunction
        || (function != FLFunctionId::GridRowColumnValue && function != FLFunctionId::CurrentFieldValue))
        return nullptr;
    const FLProgram::Instruction* test = &call;
    while (test->operation != FLOperation::jumpIfFalse)
        ++test;
    return program.instructions.data() + test->index;
}

// The first switch does the quick cases and continues; a case that finds other kinds than it needs
// breaks out before it has pushed or popped anything. The second switch then does the same
// instruction in full on the evaluator. A new quick case has to keep to this, or the operands
// would be wrong there.
FLMachine::Outcome FLMachine::execute(FLProgram& program, int expectedResults)
{
    const Instruction* const instructions = program.instructions.data();
    FLFormulaValue* top = m_evaluator.m_top; // the evaluator's own is set when others need it

    auto mark = [](FLFormulaValue& value, const Instruction& instruction, FLValueKind kind) {
        value.kind = kind;
        value.textStart = instruction.textStart;
        value.textEnd = instruction.textEnd;
    };
    auto kindOf = [](const Instruction& instruction) { return static_cast<FLValueKind>(instruction.parameter); };
    auto goOnWithoutValue = [&](const Instruction& at) {
        const Instruction* rest = m_run.formula->getFormulaKind() == FLFormulaKind::groupOrder
            ? findNextGroup(program, at)
            : m_run.formula->isHighlighting() ? findNextCondition(program, at)
                                              : nullptr;
        // Drops whatever the abandoned condition had pushed, so that the next one begins with an
        // empty frame.
        if (rest) {
            m_hasNoValue = false;
            m_evaluator.m_top = m_run.frame - 1;
        }
        return rest;
    };

    for (const Instruction* next = instructions;;) {
        const Instruction& instruction = *next++;
        // Kind and comparison are two readings of the same parameter; the operation decides which
        // of them means something.
        FLValueKind kind = kindOf(instruction);
        auto comparison = static_cast<FLCompareOp>(instruction.parameter);

        // Of the two values on top; of that on top and of the constant or variable here; of two of the latter.
        auto calculate = [&](auto operation) {
            // Tested before top moves, so that a refusal leaves both operands for the evaluator.
            if (!isDouble(top[-1]) || !isDouble(top[0]))
                return false;
            --top;
            top->number = operation(top->number, top[1].number);
            mark(*top, instruction, kind);
            return true;
        };
        auto calculateWithOperand = [&](auto operation) {
            if (!isDouble(*top))
                return false;
            top->number = operation(top->number, instruction.value->number);
            // The result gets the kind and text position of the arithmetic instruction, which is
            // then skipped because its work is done.
            mark(*top, *next, kindOf(*next));
            ++next;
            return true;
        };
        auto calculateAtOnce = [&] {
            const FLOperation operation = next->operation;
            // Relies on add, subtract and multiply being neighbours in FLOperation; anything else
            // between them would be taken for a subtraction. A division is left to its own case,
            // which looks for a divisor of 0.
            if (operation < FLOperation::add || operation > FLOperation::multiply || !isDouble(top[-1]))
                return false;
            const double a = top[-1].number, b = top->number;
            --top;
            top->number = operation == FLOperation::multiply ? product(a, b)
                : operation == FLOperation::add              ? sum(a, b)
                                                             : difference(a, b);
            mark(*top, *next, kindOf(*next));
            ++next;
            return true;
        };
        auto assignResult = [&](auto operation) {
            // next is the second push, next[1] the operation, next[2] the store and next[3] the
            // pop, so adding 4 leads behind the pop. Nothing passes over the stack.
            next[2].value->number = operation(instruction.value->number, next->value->number);
            next += 4;
        };

        switch (instruction.operation) {
        case FLOperation::pushSingle:
        pushSingle:
            ++top;
            mark(*top, instruction, instruction.value->kind);
            copySingle(*top, *instruction.value);
            continue;
        case FLOperation::push:
            *++top = *instruction.value;
            mark(*top, instruction, top->kind);
            continue;
        case FLOperation::storeSingle:
            // Another kind may need a conversion or an error, which is up to the evaluator.
            if (top->kind != instruction.value->kind)
                break;
            mark(*top, instruction, top->kind);
            copySingle(*instruction.value, *top);
            continue;
        case FLOperation::assign:
            if (top->kind != instruction.value->kind)
                break;
            copySingle(*instruction.value, *top--);
            // Skips the pop that belongs to the joined pair; the value has already been taken off.
            ++next;
            continue;
        case FLOperation::pushField: {
            m_evaluator.m_top = top; // the field may be a formula
            const void* bytes = nullptr;
            KTRef<FLDataValue> holder;
            const KTCode code = m_evaluator.m_interface.getFieldBytes(
                static_cast<FLRecord>(instruction.parameter), *instruction.field, bytes, holder);
            const RDValueType type = code.succeeded() && bytes ? instruction.field->getValueType() : RDValueType::none;
            // A field that is a formula may have changed shared variables, and the next
            // instructions read through these pointers.
            if (program.hasSharedVariables)
                findSharedVariables(program);
            ++top;
            if (type == RDValueType::number) {
                std::memcpy(&top->number, bytes, sizeof top->number);
                top->kind = FLValueKind::number;
                // Mostly something is calculated with it at once.
                if (calculateAtOnce())
                    continue;
                mark(*top, instruction, FLValueKind::number);
                continue;
            }
            if (type == RDValueType::string) {
                // Most texts are only compared; those needn't be copied.
                std::optional<bool> answer = compareText(program, *next, static_cast<const char16_t*>(bytes));
                // The answer takes the place of the field's value, and the comparison behind it is
                // skipped.
                if (answer) {
                    top->boolean = *answer;
                    mark(*top, *next++, FLValueKind::boolean);
                    continue;
                }
            }
            m_run.textStart = instruction.textStart;
            m_run.textEnd = instruction.textEnd;
            // The evaluator's top is still the one from before the increment, so pushValueOf()
            // puts the value into the place meant for it. The local top is read anew below.
            if (code.failed() ? !m_evaluator.raiseReceivedError(code)
                              : !m_evaluator.pushValueOf(*instruction.field, bytes, m_hasNoValue))
                return Outcome::failed;
            if (m_hasNoValue) {
                next = goOnWithoutValue(instruction);
                if (!next)
                    return Outcome::noValue;
            }
            top = m_evaluator.m_top;
            continue;
        }
        case FLOperation::pushParameter: {
            m_evaluator.m_top = top;
            m_run.textStart = instruction.textStart;
            m_run.textEnd = instruction.textEnd;
            const FLProgram::ParameterValue* parameter = findParameterValue(program, instruction);
            if (!parameter)
                break;
            const bool isCompared = next->operation == FLOperation::compare;
            // The left operand is on top already, so the parameter's value, perhaps a long array,
            // needn't be pushed for the comparison. Without an answer it is pushed after all.
            if (const auto result = isCompared ? compareWithParameter(*top, *next, *parameter) : std::nullopt) {
                top->boolean = *result;
                mark(*top, *next++, FLValueKind::boolean);
                continue;
            }
            *++top = parameter->value;
            mark(*top, instruction, top->kind);
            continue;
        }
        case FLOperation::pop:
            top -= instruction.index;
            continue;
        case FLOperation::jump:
            next = instructions + instruction.index;
            continue;
        case FLOperation::loopTest:
            // The count is raised in any case; the costlier check runs only when it is due.
            if (++m_loopCount > m_loopCheck && !mayLoopOn())
                break;
            [[fallthrough]];
        case FLOperation::jumpIfFalse:
            if (top->kind != FLValueKind::boolean)
                break;
            // The condition leaves the stack on both ways.
            if (!(top--)->boolean)
                next = instructions + instruction.index;
            continue;
        case FLOperation::forTest:
            // Counter, end and step are the three topmost values, in this order, and stay there
            // while the loop runs.
            if ((++m_loopCount > m_loopCheck && !mayLoopOn()) || !areNumbers(std::span<FLFormulaValue, 3>(top - 2, 3)))
                break;
            if (!hasAnotherRound(top[-2].number, top[-1].number, top[0].number))
                next = instructions + instruction.index;
            continue;
        case FLOperation::forStep: {
            FLFormulaValue& variable = *instruction.value;
            if (!isDouble(variable) || !isDouble(top[0]))
                break;
            // The step is added to the variable, not to the counter on the stack, so a body that
            // changes the variable changes the course of the loop.
            top[-2].number = variable.number += top->number;
            continue;
        }
        case FLOperation::repeatCalculation: {
            // The instruction behind this one jumps back to the forTest, and the body begins right
            // after that.
            const Instruction* body = instructions + next->index + 1;
            const Loop loop {top[-2].number, top[-1].number, top->number, instruction.value->number};
            constexpr std::uint32_t quickRounds = 1'000'000;
            // With 64 rounds counted and a high limit, this stops at 1,000,064. That is past
            // m_loopCheck, so nextRound below asks whether the user has cancelled before the loop
            // goes on. With less than a million left, the limit itself is the stop.
            const std::uint32_t stop = m_loopLimit - std::min(m_loopCount, m_loopLimit) > quickRounds
                ? m_loopCount + quickRounds
                : m_loopLimit;
            repeatCalculation(loop, m_loopCount, stop, body);
            [[fallthrough]];
        }
        case FLOperation::nextRound: {
            const Instruction& test = instructions[next->index];
            FLFormulaValue& variable = *instruction.value;
            top[-2].number = variable.number += top->number;
            if (++m_loopCount > m_loopCheck && !mayLoopOn()) {
                // Sends the loop to its forTest, which meets the same refusal again and passes it
                // on to the evaluator.
                next = &test;
                continue;
            }
            // The kinds needn't be tested again: the forTest before the first round has made sure
            // of the three values, and joining of the variable.
            const bool goesOn = hasAnotherRound(variable.number, top[-1].number, top->number);
            next = goesOn ? &test + 1 : instructions + test.index;
            continue;
        }
        case FLOperation::negate:
            if (!isDouble(*top))
                break;
            top->number = -top->number;
            mark(*top, instruction, kind);
            continue;
        case FLOperation::add:
            if (!calculate(sum))
                break;
            continue;
        case FLOperation::subtract:
            if (!calculate(difference))
                break;
            continue;
        case FLOperation::multiply:
            if (!calculate(product))
                break;
            continue;
        case FLOperation::divide:
            // Zero is left to the evaluator, as is any value that is no number.
            if (top->number == 0 || !calculate(quotient))
                break;
            continue;
        case FLOperation::addOperand:
            if (!calculateWithOperand(sum))
                goto pushSingle;
            continue;
        case FLOperation::subtractOperand:
            if (!calculateWithOperand(difference))
                goto pushSingle;
            continue;
        case FLOperation::multiplyOperand:
            if (!calculateWithOperand(product))
                goto pushSingle;
            continue;
        case FLOperation::divideOperand:
            // A constant 0 is pushed as usual, so that the divide behind it meets the zero and
            // treats it in its own way.
            if (instruction.value->number == 0 || !calculateWithOperand(quotient))
                goto pushSingle;
            continue;
        case FLOperation::assignSum:
            assignResult(sum);
            continue;
        case FLOperation::assignDifference:
            assignResult(difference);
            continue;
        case FLOperation::assignProduct:
            assignResult(product);
            continue;
        case FLOperation::assignQuotient:
            // Goes back to the single steps: this push, then that of the divisor as divideOperand,
            // which pushes its 0 as well, and at last the divide, which hands over to the
            // evaluator.
            if (next->value->number == 0)
                goto pushSingle;
            assignResult(quotient);
            continue;
        case FLOperation::compareNumbers:
            if (!isDouble(top[-1]) || !isDouble(top[0]))
                break;
            --top;
            top->boolean = compareNumbers(top->number, comparison, top[1].number);
            mark(*top, instruction, FLValueKind::boolean);
            continue;
        case FLOperation::invert:
            if (top->kind != FLValueKind::boolean)
                break;
            top->boolean = !top->boolean;
            mark(*top, instruction, FLValueKind::boolean);
            continue;
        case FLOperation::compare: {
            std::optional<bool> result = compareValues(top[-1], comparison, top[0], m_run.caseSensitive);
            if (!result)
                break;
            --top;
            top->boolean = *result;
            mark(*top, instruction, FLValueKind::boolean);
            continue;
        }
        case FLOperation::findInNumbers:
            if (top->kind != FLValueKind::number)
                break;
            top->boolean = program.numberSets[instruction.index].contains(top->number);
            mark(*top, instruction, FLValueKind::boolean);
            continue;
        case FLOperation::findInTexts:
            if (top->kind == FLValueKind::string) {
                // Without an answer from the set, the text is compared with the constant itself in
                // the next case.
                if (auto isThere = program.textSets[instruction.index].contains(top->text, m_run.caseSensitive)) {
                    top->boolean = *isThere;
                    mark(*top, instruction, FLValueKind::boolean);
                    continue;
                }
            }
            [[fallthrough]];
        case FLOperation::compareWithConstant: {
            std::optional<bool> result = compareValues(*top, comparison, *instruction.value, m_run.caseSensitive);
            if (!result)
                break;
            top->boolean = *result;
            mark(*top, instruction, FLValueKind::boolean);
            continue;
        }
        default:
            break;
        }

        // The rest works on the evaluator, and so does what wasn't as expected above.
        m_evaluator.m_top = top;
        m_run.textStart = instruction.textStart;
        m_run.textEnd = instruction.textEnd;
        bool isDone = false;
        switch (instruction.operation) {
        case FLOperation::callFunction: {
            FLFunctionCall call {static_cast<FLFunctionId>(instruction.index), instruction.parameter};
            isDone = instruction.handler(m_evaluator, call);
            m_hasNoValue = call.hasNoValue;
            break;
        }
        case FLOperation::end:
            // The frame is the place of the run's first value, so top - frame + 1 is the number of
            // values left.
            if (m_evaluator.m_top - m_run.frame + 1 != expectedResults)
                m_evaluator.raiseWrongKind();
            return m_run.error.failed() ? Outcome::failed : Outcome::value;
        default:
            isDone = executeOther(program, instruction);
            break;
        }
        // A handler may report that it is done although an error was raised on the way, so both
        // are asked.
        if (!isDone || m_run.error.failed())
            return Outcome::failed;
        if (m_hasNoValue) {
            next = goOnWithoutValue(instruction);
            if (!next)
                return Outcome::noValue;
        }
        // Handlers take their arguments off and push their result through the evaluator's top,
        // which makes the local copy out of date.
        top = m_evaluator.m_top;
        if (program.hasSharedVariables)
            findSharedVariables(program);
    }
}

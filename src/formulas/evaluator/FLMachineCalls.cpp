// Instructions that ask others: fields, alerts, custom functions.
#include "formulas/base/FLFormulaInterface.h"
#include "formulas/base/FLFormulaVariable.h"
#include "formulas/base/FLFunctionTables.h"
#include "formulas/evaluator/FLMachine.h"
#include "ktlib/base/KTScope.h"
#include "messages/formulas.h"
#include "messages/ktlib.h"

// Dispatches the less common instructions and carries out those that ask something outside the
// formula. The dispatcher picks a handler by opcode, then by operation, and hands what is left to
// convert or calculate; handlers exchange operands and results through the evaluator's stack and
// return false after an error. Alert formulas are run through the evaluator, and their stored
// results are read afterwards. Custom functions run on this same machine instead: m_run is saved,
// set up for the function and put back. Folding sends constant operands through the same dispatch
// on a temporary machine.
bool FLMachine::executeOther(const FLProgram& program, const Instruction& instruction)
{
    using enum FLOpcode;
    // The parameter has a different meaning for each group of opcodes. Only the reading that suits
    // the opcode at hand may be used.
    auto record = static_cast<FLRecord>(instruction.parameter);
    auto comparison = static_cast<FLCompareOp>(instruction.parameter);
    auto type = static_cast<FLType>(instruction.parameter);
    FLFormulaValue* variable = instruction.value; // of those instructions that have one
    FLFormulaEvaluator& evaluator = m_evaluator;
    // The result arrives as an argument, so both operands have been read before they are popped
    // here.
    auto replaceOperands = [&](bool result) {
        evaluator.popValues(2);
        evaluator.pushBoolean(result);
        return true;
    };

    switch (instruction.opcode) {
    case PushPreviousFieldValue:
    case PushFieldValue:
    case PushNextFieldValue:
        // The three opcodes differ only in the record that their parameter names.
        return evaluator.pushFieldValues(record, *instruction.field, m_hasNoValue);
    case PushPreviousIsNull:
    case PushIsNull:
    case PushNextIsNull:
        return pushIsNull(record, *instruction.field);
    case EvaluateAfter:
        // There is nothing to compute; the zero gives the instruction a value on the stack.
        evaluator.pushNumber(0);
        return true;

    case PushIsAlertEnabled:
        evaluator.pushBoolean(instruction.alert->isEnabled());
        return true;
    case PushIsAlertTriggered: {
        bool isTriggered = false;
        if (!getAlertCondition(*instruction.alert, isTriggered))
            return false;
        evaluator.pushBoolean(isTriggered);
        return true;
    }
    case PushAlertMessage:
        return pushAlertMessage(*instruction.alert);

    case StoreVariable:
        // The value is not popped after the assignment, so it remains as the result of the
        // instruction.
        evaluator.keepArgument(1);
        return assign(*variable, evaluator.peekValue(0), type);
    case StoreArrayElement:
        return storeElement(*variable, type);
    case ReDim:
        return redimension(*variable, type, false);
    case ReDimPreserve:
        return redimension(*variable, type, true);
    case FunctionPrologue:
        return takeParameters(program, instruction);

    case SubscriptString:
        // The text lies below the subscript. Its slot stays in use while the subscript is replaced
        // by the result, so the reference remains valid until keepTop drops the text.
        return subscriptString(evaluator.peekValue(1).text) && keepTop(1);
    case SubscriptStringRange:
        return subscriptStringByRange(evaluator.peekValue(1).text) && keepTop(1);
    case SubscriptArray:
        return subscriptArray(evaluator.peekValue(1)) && keepTop(1);
    case SubscriptArrayRange:
        return subscriptArrayByRange(evaluator.peekValue(1)) && keepTop(1);
    case SubscriptStringVariable:
        // The text belongs to a variable here and not to the stack, so no operand is left below
        // the result and keepTop is not needed.
        return subscriptString(variable->text);
    case SubscriptStringVariableRange:
        return subscriptStringByRange(variable->text);
    case SubscriptArrayVariable:
        return subscriptArray(*variable);
    case SubscriptArrayVariableRange:
        return subscriptArrayByRange(*variable);

    case AddDateNumber:
        return addDays(1);
    case SubtractDateNumber:
        return addDays(-1);
    case AddDateTime: {
        // Both parts must be read before the pop, which gives up their slots.
        const std::int32_t date = evaluator.getDate(1);
        const std::int32_t time = evaluator.getTime(0);
        evaluator.popValues(2);
        evaluator.pushDateTime(date, time);
        return true;
    }
    case AddTimeNumber:
        return addSeconds(1);
    case SubtractTimeNumber:
        return addSeconds(-1);
    case AddDateTimeNumber:
        return addFractionalDays(1);
    case SubtractDateTimeNumber:
        return addFractionalDays(-1);
    case SubtractDates:
        return subtractDates();
    case SubtractTimes:
        return subtractTimes();
    case SubtractDateTimes:
        return subtractDateTimes();
    case ConcatString:
        return concatenateStrings();
    case ConcatArray:
        return concatenateArrays();
    case Power:
    case ConcatText: {
        // Both operators are carried out by functions that expect a call record; the 2 is the
        // number of operands.
        FLFunctionCall call {FLFunctionId::BeforeReadingRecords, 2};
        return instruction.opcode == Power ? power(evaluator, call) : concatenateTexts(evaluator, call);
    }

    case EqualDate:
    case LessDate:
    case GreaterDate:
        return replaceOperands(compareIntegers(evaluator.getDate(1), comparison, evaluator.getDate(0)));
    case EqualTime:
    case LessTime:
    case GreaterTime:
        return replaceOperands(compareIntegers(evaluator.getTime(1), comparison, evaluator.getTime(0)));

    case MakeRange:
        return evaluator.makeRange(static_cast<std::uint8_t>(instruction.parameter));
    case MakeArray:
        return evaluator.makeArray(type, static_cast<int>(instruction.index));
    case SetLoopLimit:
        // The limit is a member of the machine and is compared with one count for all loops
        // together, so it does not start afresh with each loop.
        m_loopLimit = instruction.index;
        evaluator.pushBoolean(true);
        return true;
    case LoopTest:
    case ForTest:
        // All three outcomes are errors, since a loop test that gets here cannot go on.
        // Cancellation is looked at first, so it is reported even if the limit has been passed as
        // well. With a limit of 100000, the count 100001 is the first to fail.
        return m_isCancelled            ? evaluator.raiseError(codes::userCancelled)
            : m_loopCount > m_loopLimit ? evaluator.raiseError(codes::loopLimitReached)
                                        : evaluator.raiseWrongKind();
    case CallFunction:
        // An instruction with a field calls a formula that is stored as a custom function; without
        // one it calls a user function.
        return instruction.field ? callCustomFunction(instruction) : callUserFunction(instruction);
    default:
        break;
    }

    // Opcodes without a case above are sorted by their operation. Number comparisons are done
    // here, while the other operations listed end in an error.
    switch (instruction.operation) {
    case FLOperation::compareNumbers:
        return replaceOperands(compareNumbers(evaluator.getNumber(1), comparison, evaluator.getNumber(0)));
    case FLOperation::compare:
    case FLOperation::compareWithConstant:
    case FLOperation::findInTexts:
    case FLOperation::findInNumbers:
    case FLOperation::jumpIfFalse:
    case FLOperation::forStep:
    case FLOperation::invert:
        return evaluator.raiseWrongKind();
    default:
        break;
    }
    // This relies on the order of FLOpcode: the conversions must stay together between these two.
    // A new one also needs a case in convert, which refuses opcodes it does not list.
    if (ValueToRange <= instruction.opcode && instruction.opcode <= DateRangeArrayToDateTimeRangeArray)
        return convert(instruction.opcode);
    return calculate(instruction);
}

std::optional<FLFormulaValue> FLMachine::fold(
    FLFormulaEvaluator& evaluator, std::span<const FLFormulaValue> operands, const Instruction& instruction)
{
    // A failure shows when the code runs.
    const KTValueScope reporting(evaluator.m_isReporting, true);
    // The machine notes the top of the stack and restores it when destroyed, so nothing pushed
    // below outlasts this call. A run must already be active, because its formula and case
    // sensitivity are taken over.
    FLMachine machine(evaluator, *evaluator.m_run->formula, evaluator.m_run->caseSensitive);
    bool isDone = false;
    if (instruction.opcode == FLOpcode::MakeArray) { // perhaps of more elements than the stack holds
        std::vector<FLFormulaValue> elements(operands.begin(), operands.end());
        auto parts = evaluator.collectElements(static_cast<FLType>(instruction.parameter), elements);
        isDone = parts != nullptr;
        // After a failure the parts are null. That does no harm, because the pushed array is then
        // never read.
        evaluator.push(FLValueKind::array).parts = std::move(parts);
    } else {
        for (const FLFormulaValue& operand : operands)
            evaluator.push(FLFormulaValue(operand));
        // The empty program suffices, as only FunctionPrologue looks into it and that is never
        // folded.
        isDone = machine.executeOther({}, instruction);
    }
    // The result is moved off the stack before the machine's destructor resets the top.
    return isDone ? std::optional(std::move(evaluator.peekValue(0))) : std::nullopt;
}

// --- Fields

bool FLMachine::pushIsNull(FLRecord record, FLField& field)
{
    FLFormulaInterface& interface = m_evaluator.getInterface();
    // A field with several values or with ranges is null when its list is empty. Other fields are
    // null when they deliver no bytes.
    if (field.holdsMultipleValues() || field.holdsRanges()) {
        FLFieldValues list;
        if (const KTCode code = interface.getFieldValues(record, field, list); code.failed())
            return m_evaluator.raiseReceivedError(code);
        m_evaluator.pushBoolean(list.values.empty());
        return true;
    }
    const void* bytes = nullptr;
    KTRef<FLDataValue> holder;
    if (const KTCode code = interface.getFieldBytes(record, field, bytes, holder); code.failed())
        return m_evaluator.raiseReceivedError(code);
    m_evaluator.pushBoolean(!bytes);
    return true;
}

// Making a list of a thousand values takes longer than the rest of a formula.
const FLProgram::ParameterValue* FLMachine::findParameterValue(FLProgram& program, const Instruction& instruction)
{
    const FLFieldValues* values = m_evaluator.getInterface().findParameterValues(*instruction.field);
    if (!values || values->values.empty())
        return nullptr;
    FLProgram::ParameterValue& known = program.parameterValues[instruction.index];
    // The remembered value is used again when the number of entries and the first entry are the
    // same as before.
    if (known.source.values.size() == values->values.size()
        && known.source.values.front() == values->values.front()) // which lives as long as it is known
        return &known;

    // Emptying the entry first means that a failure below leaves a source of size 0, which cannot
    // match a later list, since empty lists have returned already.
    known = {};
    // A local flag is used so that a parameter without a value does not mark the whole run through
    // m_hasNoValue.
    bool hasNoValue = false;
    if (!m_evaluator.pushFieldValues(FLRecord::current, *instruction.field, hasNoValue) || hasNoValue)
        return nullptr;
    known.value = std::move(m_evaluator.peekValue(0));
    m_evaluator.popValues(1);
    // Both sets are built from the value in its final place, after it has been moved off the
    // stack.
    known.texts = FLTextSet::create(known.value);
    known.numbers = FLNumberSet::create(known.value);
    known.source = *values;
    return &known;
}

// --- Alerts

static FLFormula* formulaOf(FLField* field)
{
    FLFormula* formula = field ? field->getFormula() : nullptr;
    // A formula without compiled code counts as no formula, so callers need to test only for null.
    return formula && formula->getCompiled() && !formula->getCompiled()->code.isEmpty() ? formula : nullptr;
}

// The return value tells only whether the evaluation went well; the answer is in isTriggered. An
// alert that is disabled or has no condition is not triggered, which is no error. The condition is
// evaluated anew at each call.
bool FLMachine::getAlertCondition(FLAlert& alert, bool& isTriggered)
{
    FLField* condition = alert.getConditionFormula();
    FLFormula* formula = condition && alert.isEnabled() ? condition->getFormula() : nullptr;
    isTriggered = false;
    if (!formula)
        return true;
    if (const KTCode code = m_evaluator.evaluate(*formula, m_run.caseSensitive); code.failed())
        return m_evaluator.raiseReceivedError(code);
    const FLFormulaResult& result = formula->getResult();
    std::int16_t value = 0;
    // The boolean is stored in two bytes, which are copied because the buffer need not be aligned
    // for a 16-bit integer. An absent or shorter result counts as false.
    if (result.isPresent && result.bytes.size() >= sizeof value)
        std::memcpy(&value, result.bytes.data(), sizeof value);
    isTriggered = value != 0;
    return true;
}

namespace {

// The default message of an alert as its message formula sees it.
class DefaultMessage final : public FLDataValue {
public:
    DefaultMessage(const KTString& text, FLField& field)
        : m_text(text)
        , m_field(field)
    {
    }
    void addRef() override { } // lives as long as the evaluation
    void release() override { }
    KTCode getValueBuffer(const void*& buffer) override
    {
        buffer = m_text.c_str();
        return success;
    }
    FLField* getFieldDefinition() const override { return &m_field; }

private:
    // Only references are kept, so the text and the field must outlive this object. In
    // pushAlertMessage the text is a local declared before it and is therefore destroyed after it.
    const KTString& m_text;
    FLField& m_field;
};

} // namespace

// An alert that is not triggered gives an empty string. Otherwise the message formula decides, and
// the default message stands in when there is no such formula or its result is absent.
bool FLMachine::pushAlertMessage(FLAlert& alert)
{
    bool isTriggered = false;
    if (!getAlertCondition(alert, isTriggered))
        return false;
    if (!isTriggered) {
        m_evaluator.pushString({});
        return true;
    }
    const KTString message = alert.getDefaultMessage();
    FLFormula* formula = formulaOf(alert.getMessageFormula());
    if (!formula) {
        m_evaluator.pushString(message);
        return true;
    }
    DefaultMessage defaultMessage(message, formula->asField());
    // Through the context the message formula can refer to the default message while it runs.
    const FLEvaluationContext context {.defaultAttribute = &defaultMessage};
    const KTCode code = m_evaluator.evaluate(*formula, m_run.caseSensitive, context);
    if (code.failed())
        return m_evaluator.raiseReceivedError(code);
    const FLFormulaResult& result = formula->getResult();
    // No length is passed along, so the result must be UTF-16 text that ends with a zero.
    if (result.isPresent)
        m_evaluator.pushString(reinterpret_cast<const char16_t*>(result.bytes.data()));
    else
        m_evaluator.pushString(message);
    return true;
}

// --- Custom functions

bool FLMachine::callCustomFunction(const Instruction& instruction)
{
    FLFormula* function = formulaOf(instruction.field->getFormula() ? instruction.field : nullptr);
    if (!function)
        return m_evaluator.raiseWrongKind();

    // The function borrows this machine, so the caller's run is copied here and m_run is reused.
    // The evaluator's pointer to m_run thus stays correct throughout.
    FLFormulaEvaluator::Run caller = m_run;
    const int callerArgumentCount = std::exchange(m_argumentCount, instruction.parameter);
    m_run.formula = function;
    m_run.variables = {};
    // The frame starts at the first argument: with the top at slot 12 and 3 arguments it is slot
    // 10. Without arguments it is the slot above the top.
    m_run.frame = m_evaluator.m_top - instruction.parameter + 1;
    // Building a machine would count the nesting; here no new one is built, so it is counted by
    // hand.
    ++m_evaluator.m_nesting;
    const Outcome outcome = run(function->getCompiled()->code);
    --m_evaluator.m_nesting;

    FLFormulaValue* result = m_run.frame;
    // The error must be carried over before the caller's run is restored, or it would be lost.
    caller.error = m_run.error;
    m_run = caller;
    m_argumentCount = callerArgumentCount;
    if (outcome == Outcome::value) {
        // The result lies where the first argument was, so the call replaces all its arguments by
        // one value.
        m_evaluator.m_top = result;
        m_evaluator.keepArgument(1);
        return true;
    }
    // After a failure the arguments go too, along with whatever lies above them.
    m_evaluator.m_top = result - 1;
    // The flag described the function; left set, it would make the caller seem to have no value.
    m_hasNoValue = false;
    if (outcome == Outcome::noValue)
        return m_evaluator.raiseWrongKind();
    return m_evaluator.raiseError(codes::errorCallingCustomFunction, function->getName());
}

/*
 * Holds a table with one row for each opcode value, giving an instruction's operand kind, its
 * effect on the value stack and the comparison it makes, and turns formula code into readable
 * text. The functions here reach the table through rowOf, which also answers for values without a
 * row. dump goes through the code twice, first to collect the jump targets and then to write the
 * lines; for each line, one describe overload handles the instruction and calls others for its
 * operand and numbers. Nothing here changes the code or keeps state between calls.
 */
#include "formulas/base/FLCode.h"

#include "formulas/base/FLCustomFunctionPrototype.h"
#include "formulas/base/FLFormulaVariable.h"
#include "formulas/base/FLFunctionNames.h"

// In an array, a value is looked for by comparing it with each element.
static constexpr auto rows = [] {
    using enum FLOperands;
    // This is -1, which can't be a real number of values. FLInstruction::takes() sees it and
    // returns the instruction's own count instead, so a MakeArray with a count of 3 takes 3
    // values.
    constexpr std::int8_t byCount = FLOpcodeRow::byCount;
    // A row's position is its opcode, so rows must stay in the order of FLOpcode and a free value
    // needs an empty row: without the one at 59, MultiplyNumber would no longer be at 60. The two
    // numbers are the values taken and given: StoreArrayElement takes 2 and gives 1, so the stack
    // shrinks by one. A variable named by the operand isn't on the stack, which is why
    // SubscriptArray takes 2 values but SubscriptArrayVariable only 1. to_array derives the size
    // from the list, so that a missing row shows up in the size instead of being filled in.
    return std::to_array<FLOpcodeRow>({
        {"End"},
        {"PushVariable", variable, 0, 1},
        {"PushNumber", constant, 0, 1},
        {"PushCurrency", constant, 0, 1},
        {"PushInteger", constant, 0, 1},
        {"PushBoolean", constant, 0, 1},
        {"PushDate", constant, 0, 1},
        {"PushTime", constant, 0, 1},
        {"PushDateTime", constant, 0, 1},
        {"PushString", constant, 0, 1},
        {"PushNumberRange", constant, 0, 1},
        {"PushCurrencyRange", constant, 0, 1},
        {"PushIntegerRange", constant, 0, 1},
        {"PushDateRange", constant, 0, 1},
        {"PushTimeRange", constant, 0, 1},
        {"PushDateTimeRange", constant, 0, 1},
        {"PushStringRange", constant, 0, 1},
        {"PushPreviousFieldValue", field, 0, 1},
        {"PushFieldValue", field, 0, 1},
        {"PushNextFieldValue", field, 0, 1},
        {"Pop", none, 1, 0},
        {"StoreVariable", variable, 1, 1},
        {"StoreArrayElement", variable, 2, 1},
        {"EvaluateAfter", field, 0, 1},
        {"PushPreviousIsNull", field, 0, 1},
        {"PushIsNull", field, 0, 1},
        {"PushNextIsNull", field, 0, 1},
        {"PushIsAlertEnabled", alert, 0, 1},
        {"PushIsAlertTriggered", alert, 0, 1},
        {"PushAlertMessage", alert, 0, 1},
        {"ValueToRange", none, 1, 1},
        {"ArrayToRangeArray", none, 1, 1},
        {"NumberToCurrency", none, 1, 1},
        {"NumberRangeToCurrencyRange", none, 1, 1},
        {"NumberArrayToCurrencyArray", none, 1, 1},
        {"NumberRangeArrayToCurrencyRangeArray", none, 1, 1},
        {"DateToDateTimeStart", none, 1, 1},
        {"DateToDateTimeEnd", none, 1, 1},
        {"DateRangeToDateTimeRange", none, 1, 1},
        {"DateArrayToDateTimeArray", none, 1, 1},
        {"DateRangeArrayToDateTimeRangeArray", none, 1, 1},
        {"NegateNumber", none, 1, 1},
        {"NegateCurrency", none, 1, 1},
        {"AddNumber", none, 2, 1},
        {"AddCurrency", none, 2, 1},
        {"AddDateNumber", none, 2, 1},
        {"AddDateTime", none, 2, 1},
        {"AddTimeNumber", none, 2, 1},
        {"AddDateTimeNumber", none, 2, 1},
        {"ConcatString", none, 2, 1},
        {"ConcatArray", none, 2, 1},
        {"SubtractNumber", none, 2, 1},
        {"SubtractCurrency", none, 2, 1},
        {"SubtractDates", none, 2, 1},
        {"SubtractTimes", none, 2, 1},
        {"SubtractDateTimes", none, 2, 1},
        {"SubtractDateNumber", none, 2, 1},
        {"SubtractTimeNumber", none, 2, 1},
        {"SubtractDateTimeNumber", none, 2, 1},
        {}, // 59 is free
        {"MultiplyNumber", none, 2, 1},
        {"MultiplyCurrency", none, 2, 1},
        {"DivideNumber", none, 2, 1},
        {"DivideCurrencyByCurrency", none, 2, 1},
        {"DivideCurrencyByNumber", none, 2, 1},
        {"Power", none, 2, 1},
        {"IntDivideNumber", none, 2, 1},
        {"IntDivideCurrencyByCurrency", none, 2, 1},
        {"IntDivideCurrencyByNumber", none, 2, 1},
        {"ModNumber", none, 2, 1},
        {"ModCurrencyByCurrency", none, 2, 1},
        {"ModCurrencyByNumber", none, 2, 1},
        {"ConcatText", none, 2, 1},
        {"PercentNumber", none, 2, 1},
        {"PercentCurrency", none, 2, 1},
        {"EqualNumber", none, 2, 1, FLCompareOp::equal},
        {"EqualCurrency", none, 2, 1, FLCompareOp::equal},
        {"EqualBoolean", none, 2, 1, FLCompareOp::equal},
        {"EqualDate", none, 2, 1, FLCompareOp::equal},
        {"EqualTime", none, 2, 1, FLCompareOp::equal},
        {"EqualDateTime", none, 2, 1, FLCompareOp::equal},
        {"LikeString", none, 2, 1, FLCompareOp::like},
        {"LikeStringArray", none, 2, 1, FLCompareOp::like},
        {"StartsWithString", none, 2, 1, FLCompareOp::startsWith},
        {"StartsWithStringArray", none, 2, 1, FLCompareOp::startsWith},
        {"EqualString", none, 2, 1, FLCompareOp::equal},
        {"LessNumber", none, 2, 1, FLCompareOp::less},
        {"LessNumberRange", none, 2, 1, FLCompareOp::less},
        {"LessCurrency", none, 2, 1, FLCompareOp::less},
        {"LessCurrencyRange", none, 2, 1, FLCompareOp::less},
        {"LessDate", none, 2, 1, FLCompareOp::less},
        {"LessTime", none, 2, 1, FLCompareOp::less},
        {"LessDateTime", none, 2, 1, FLCompareOp::less},
        {"LessDateRange", none, 2, 1, FLCompareOp::less},
        {"LessTimeRange", none, 2, 1, FLCompareOp::less},
        {"LessDateTimeRange", none, 2, 1, FLCompareOp::less},
        {"LessString", none, 2, 1, FLCompareOp::less},
        {"LessStringRange", none, 2, 1, FLCompareOp::less},
        {"GreaterNumber", none, 2, 1, FLCompareOp::greater},
        {"GreaterNumberRange", none, 2, 1, FLCompareOp::greater},
        {"GreaterCurrency", none, 2, 1, FLCompareOp::greater},
        {"GreaterCurrencyRange", none, 2, 1, FLCompareOp::greater},
        {"GreaterDate", none, 2, 1, FLCompareOp::greater},
        {"GreaterTime", none, 2, 1, FLCompareOp::greater},
        {"GreaterDateTime", none, 2, 1, FLCompareOp::greater},
        {"GreaterDateRange", none, 2, 1, FLCompareOp::greater},
        {"GreaterTimeRange", none, 2, 1, FLCompareOp::greater},
        {"GreaterDateTimeRange", none, 2, 1, FLCompareOp::greater},
        {"GreaterString", none, 2, 1, FLCompareOp::greater},
        {"GreaterStringRange", none, 2, 1, FLCompareOp::greater},
        {"InString", none, 2, 1, FLCompareOp::in},
        {"InNumberRange", none, 2, 1, FLCompareOp::in},
        {"InCurrencyRange", none, 2, 1, FLCompareOp::in},
        {"InDateRange", none, 2, 1, FLCompareOp::in},
        {"InTimeRange", none, 2, 1, FLCompareOp::in},
        {"InDateTimeRange", none, 2, 1, FLCompareOp::in},
        {"InStringRange", none, 2, 1, FLCompareOp::in},
        {"InNumberArray", none, 2, 1, FLCompareOp::equal},
        {"InCurrencyArray", none, 2, 1, FLCompareOp::equal},
        {"InBooleanArray", none, 2, 1, FLCompareOp::equal},
        {"InDateArray", none, 2, 1, FLCompareOp::equal},
        {"InTimeArray", none, 2, 1, FLCompareOp::equal},
        {"InDateTimeArray", none, 2, 1, FLCompareOp::equal},
        {"InStringArray", none, 2, 1, FLCompareOp::equal},
        {"InNumberRangeArray", none, 2, 1, FLCompareOp::in},
        {"InCurrencyRangeArray", none, 2, 1, FLCompareOp::in},
        {"InDateRangeArray", none, 2, 1, FLCompareOp::in},
        {"InTimeRangeArray", none, 2, 1, FLCompareOp::in},
        {"InDateTimeRangeArray", none, 2, 1, FLCompareOp::in},
        {"InStringRangeArray", none, 2, 1, FLCompareOp::in},
        {"MakeRange", flags, byCount, 1},
        {"Not", none, 1, 1},
        {"CallFunction", call, byCount, 1},
        {"FunctionPrologue", parameters, 0, 0},
        {"SubscriptString", none, 2, 1},
        {"SubscriptStringRange", none, 2, 1},
        {"SubscriptArray", none, 2, 1},
        {"SubscriptArrayRange", none, 2, 1},
        {"SubscriptStringVariable", variable, 1, 1},
        {"SubscriptStringVariableRange", variable, 1, 1},
        {"SubscriptArrayVariable", variable, 1, 1},
        {"SubscriptArrayVariableRange", variable, 1, 1},
        {"MakeArray", array, byCount, 1},
        {"JumpIfFalse", target, 1, 0},
        {"Jump", target, 0, 0},
        {"LoopTest", target, 1, 0},
        {"ForTest", target, 3, 3},
        {"ForStep", variable, 3, 3},
        {"PopValues", count, byCount, 0},
        {"LoopJump", target, 0, 0},
        {"ReDim", variable, 1, 1},
        {"ReDimPreserve", variable, 1, 1},
        {"SetLoopLimit", limit, 0, 1},
    });
}();
// This finds a missing or surplus row at compile time, but not two rows that have changed places.
// A new opcode needs its enumerator, its row and a higher opcodeCount together.
static_assert(rows.size() == opcodeCount);

const FLOpcodeRow& rowOf(FLOpcode opcode)
{
    // It is static because a reference to it is returned. Its name is empty, it has no operand and
    // it takes and gives nothing, just like the row of the free value 59.
    static constexpr FLOpcodeRow unused;
    auto index = static_cast<std::size_t>(opcode);
    // The opcode's type has room for values up to 255 while the table ends at 152, so the index is
    // checked first.
    return index < rows.size() ? rows[index] : unused;
}

// The text positions are left out, so the same step compiled from another place in a formula still
// matches.
bool FLInstruction::isEquivalentTo(const FLInstruction& other) const
{
    const auto* value = std::get_if<FLFormulaValue>(&operand);
    // The operands must be of the same kind before std::get runs, as it throws if the other
    // operand holds no value; the order of these tests ensures that. Only constants are compared
    // by content. For other operands the same kind is enough, so pushing one variable matches
    // pushing another.
    return opcode == other.opcode && count == other.count && number == other.number
        && operand.index() == other.operand.index() && (!value || *value == std::get<FLFormulaValue>(other.operand));
}

// --- Text

static KTString describe(std::uint32_t number)
{
    KTString digits;
    digits.formatInt32u(number);
    return digits;
}

// Each text that isn't empty starts with a space, so callers can append it directly to the
// opcode's name. Pointers in the operand are followed without a test and must not be null.
static KTString describe(const FLOperand& operand)
{
    // std::visit needs an overload for each alternative of FLOperand, so a new alternative doesn't
    // compile until it gets its text here.
    struct {
        // This has to stay empty: calls of built-in functions are recognized by it below.
        KTString operator()(std::monostate) { return {}; }
        KTString operator()(const FLFormulaValue& value) { return u" " + value.toLiteral(); }
        KTString operator()(const FLFormulaVariable* variable) { return u" " + variable->getName(); }
        KTString operator()(const FLField* field) { return u" " + field->getFormulaForm(); }
        KTString operator()(const FLAlert* alert) { return u" " + alert->getName(); }
        KTString operator()(std::uint32_t userFunction) { return u" UserFunction" + describe(userFunction); }
        KTString operator()(const std::vector<FLFormulaVariable*>& parameters)
        {
            // The names keep the order of the operand, which is the last parameter first.
            KTString names;
            for (const FLFormulaVariable* parameter : parameters)
                names += u" " + parameter->getName();
            return names;
        }
    } describer;
    return std::visit(describer, operand);
}

static KTString describe(const FLInstruction& instruction)
{
    // The names must follow the order of the members in FLOpcodeRow, as a structured binding goes
    // by position. Only the first two are used here.
    const auto& [name, operands, takes, gives, comparison] = rowOf(instruction.opcode);
    const KTString start = KTString::fromUtf8(name);
    const KTString operand = describe(instruction.operand);
    // The 16-bit count goes to the overload for numbers, since a conversion between integers is
    // preferred to the making of an FLOperand.
    const KTString count = u" " + describe(instruction.count);
    const KTString number = u" " + describe(instruction.number);
    // The meaning of number and count depends on the kind of operand, so each kind chooses what to
    // show. A MakeRange whose number is 3, both ends included, becomes "MakeRange 3".
    switch (operands) {
    case FLOperands::limit:
    case FLOperands::flags:
        return start + number;
    case FLOperands::call:
        // A custom or user function is in the operand; without one, number is the id of a built-in
        // function. A call of user function 3 with two arguments becomes "CallFunction
        // UserFunction3 2".
        return start
            + (operand.isEmpty() ? u" " + KTString(functionNameOf(static_cast<FLFunctionId>(instruction.number)))
                                 : operand)
            + count;
    case FLOperands::parameters:
        return start + count + number + operand;
    case FLOperands::array:
        return start + u" " + formatValueTypeName(static_cast<FLType>(instruction.number)) + count;
    case FLOperands::count:
        return start + count;
    // Kinds with an object or a constant show it, and those without an operand add nothing. Jumps
    // come here too, but their target is left to dump, since one instruction alone doesn't know
    // the labels.
    default:
        return start + operand;
    }
}

KTString dump(const FLCode& code)
{
    // The map is sorted by target, so labels are numbered from top to bottom in the text, and
    // several jumps to one instruction share a label.
    std::map<std::uint32_t, std::uint32_t> labels; // by target
    for (const FLInstruction& instruction : code.instructions) {
        // Only for this kind is number an index of an instruction. Elsewhere it can be a function,
        // a type or flags and would make false labels.
        if (rowOf(instruction.opcode).operands == FLOperands::target)
            labels[instruction.number] = 0;
    }
    // Numbers can be given only when all targets are known, because a later jump may lead further
    // back. If LoopTest leads to 7 and a later LoopJump to 2, instruction 2 gets L1 and
    // instruction 7 gets L2.
    std::uint32_t count = 0;
    for (auto& [target, label] : labels)
        label = ++count;

    KTString text;
    for (std::uint32_t index = 0; const FLInstruction& instruction : code.instructions) {
        // The index advances here, once for each instruction whether it has a label or not, and so
        // stays in step with the targets.
        if (auto label = labels.find(index++); label != labels.end())
            text += u"L" + describe(label->second) + u": ";
        text += describe(instruction);
        // The first pass has entered each target, so this lookup adds no new label with the number
        // 0.
        if (rowOf(instruction.opcode).operands == FLOperands::target)
            text += u" L" + describe(labels[instruction.number]);
        text += u"\n";
    }
    return text;
}

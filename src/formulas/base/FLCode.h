#pragma once

#include "formulas/base/FLFormulaValue.h"

class FLAlert;
class FLField;
class FLFormulaVariable;
struct FLProgram;

// The steps of formula code, which works on a stack of values. Page formatting reads it, too.
enum class FLOpcode : std::uint8_t {
    End = 0,
    PushVariable = 1,
    PushNumber = 2,
    PushCurrency = 3,
    PushInteger = 4,
    PushBoolean = 5,
    PushDate = 6,
    PushTime = 7,
    PushDateTime = 8,
    PushString = 9,
    PushNumberRange = 10,
    PushCurrencyRange = 11,
    PushIntegerRange = 12,
    PushDateRange = 13,
    PushTimeRange = 14,
    PushDateTimeRange = 15,
    PushStringRange = 16,
    PushPreviousFieldValue = 17,
    PushFieldValue = 18,
    PushNextFieldValue = 19,
    Pop = 20,
    StoreVariable = 21,
    StoreArrayElement = 22,
    EvaluateAfter = 23,
    PushPreviousIsNull = 24,
    PushIsNull = 25,
    PushNextIsNull = 26,
    PushIsAlertEnabled = 27,
    PushIsAlertTriggered = 28,
    PushAlertMessage = 29,
    ValueToRange = 30,
    ArrayToRangeArray = 31,
    NumberToCurrency = 32,
    NumberRangeToCurrencyRange = 33,
    NumberArrayToCurrencyArray = 34,
    NumberRangeArrayToCurrencyRangeArray = 35,
    DateToDateTimeStart = 36,
    DateToDateTimeEnd = 37,
    DateRangeToDateTimeRange = 38,
    DateArrayToDateTimeArray = 39,
    DateRangeArrayToDateTimeRangeArray = 40,
    NegateNumber = 41,
    NegateCurrency = 42,
    AddNumber = 43,
    AddCurrency = 44,
    AddDateNumber = 45,
    AddDateTime = 46,
    AddTimeNumber = 47,
    AddDateTimeNumber = 48,
    ConcatString = 49,
    ConcatArray = 50,
    SubtractNumber = 51,
    SubtractCurrency = 52,
    SubtractDates = 53,
    SubtractTimes = 54,
    SubtractDateTimes = 55,
    SubtractDateNumber = 56,
    SubtractTimeNumber = 57,
    SubtractDateTimeNumber = 58,
    MultiplyNumber = 60,
    MultiplyCurrency = 61,
    DivideNumber = 62,
    DivideCurrencyByCurrency = 63,
    DivideCurrencyByNumber = 64,
    Power = 65,
    IntDivideNumber = 66,
    IntDivideCurrencyByCurrency = 67,
    IntDivideCurrencyByNumber = 68,
    ModNumber = 69,
    ModCurrencyByCurrency = 70,
    ModCurrencyByNumber = 71,
    ConcatText = 72,
    PercentNumber = 73,
    PercentCurrency = 74,
    EqualNumber = 75,
    EqualCurrency = 76,
    EqualBoolean = 77,
    EqualDate = 78,
    EqualTime = 79,
    EqualDateTime = 80,
    LikeString = 81,
    LikeStringArray = 82,
    StartsWithString = 83,
    StartsWithStringArray = 84,
    EqualString = 85,
    LessNumber = 86,
    LessNumberRange = 87,
    LessCurrency = 88,
    LessCurrencyRange = 89,
    LessDate = 90,
    LessTime = 91,
    LessDateTime = 92,
    LessDateRange = 93,
    LessTimeRange = 94,
    LessDateTimeRange = 95,
    LessString = 96,
    LessStringRange = 97,
    GreaterNumber = 98,
    GreaterNumberRange = 99,
    GreaterCurrency = 100,
    GreaterCurrencyRange = 101,
    GreaterDate = 102,
    GreaterTime = 103,
    GreaterDateTime = 104,
    GreaterDateRange = 105,
    GreaterTimeRange = 106,
    GreaterDateTimeRange = 107,
    GreaterString = 108,
    GreaterStringRange = 109,
    InString = 110,
    InNumberRange = 111,
    InCurrencyRange = 112,
    InDateRange = 113,
    InTimeRange = 114,
    InDateTimeRange = 115,
    InStringRange = 116,
    InNumberArray = 117,
    InCurrencyArray = 118,
    InBooleanArray = 119,
    InDateArray = 120,
    InTimeArray = 121,
    InDateTimeArray = 122,
    InStringArray = 123,
    InNumberRangeArray = 124,
    InCurrencyRangeArray = 125,
    InDateRangeArray = 126,
    InTimeRangeArray = 127,
    InDateTimeRangeArray = 128,
    InStringRangeArray = 129,
    MakeRange = 130,
    Not = 131,
    CallFunction = 132,
    FunctionPrologue = 133,
    SubscriptString = 134,
    SubscriptStringRange = 135,
    SubscriptArray = 136,
    SubscriptArrayRange = 137,
    SubscriptStringVariable = 138,
    SubscriptStringVariableRange = 139,
    SubscriptArrayVariable = 140,
    SubscriptArrayVariableRange = 141,
    MakeArray = 142,
    JumpIfFalse = 143,
    Jump = 144,
    LoopTest = 145,
    ForTest = 146,
    ForStep = 147,
    PopValues = 148,
    LoopJump = 149,
    ReDim = 150,
    ReDimPreserve = 151,
    SetLoopLimit = 152,
};
inline constexpr int opcodeCount = 153;

// What an instruction has besides its opcode.
enum class FLOperands : std::uint8_t {
    none,
    constant, // the value that it pushes
    variable,
    field,
    alert,
    limit, // `number`: of the rounds of loops
    flags, // `number`: of a range; `count`: its ends
    call, // `number`: the function; `count`: arguments. A custom function is a field, a user function an index
    parameters, // their variables, the last one first; `number`: how many of them are optional
    array, // `number`: its type; `count`: elements
    target, // `number`: the index of the instruction that follows if it jumps
    count, // of values
};

struct FLOpcodeRow {
    std::string_view name; // empty for unused opcodes
    FLOperands operands = FLOperands::none;
    std::int8_t takes = 0; // values from the stack, or `byCount`
    std::int8_t gives = 0;
    std::optional<FLCompareOp> comparison = {};

    static constexpr std::int8_t byCount = -1;
};
const FLOpcodeRow& rowOf(FLOpcode);

using FLOperand = std::variant<std::monostate, FLFormulaValue, FLFormulaVariable*, FLField*, FLAlert*, std::uint32_t,
    std::vector<FLFormulaVariable*>>;

struct FLInstruction {
    FLOpcode opcode = FLOpcode::End;
    std::uint16_t count = 0;
    std::uint32_t number = 0;
    std::uint32_t textStart = 0; // the formula text that it was made from
    std::uint32_t textEnd = 0;
    FLOperand operand = {};

    // Whether it does the same, perhaps with other objects.
    bool isEquivalentTo(const FLInstruction&) const;
    int takes() const
    {
        const int takes = rowOf(opcode).takes;
        return takes == FLOpcodeRow::byCount ? count : takes;
    }
    // Returns null unless the operand is such an object.
    template <typename T>
    T* getObject() const
    {
        T* const* object = std::get_if<T*>(&operand);
        return object ? *object : nullptr;
    }
};

// The code of a formula. It refers to live objects, so it is never stored but compiled from the text.
struct FLCode {
    std::vector<FLInstruction> instructions; // the last one is End
    mutable std::shared_ptr<FLProgram> program; // made ready to run by the first evaluation

    bool isEmpty() const { return instructions.empty(); }
};

// Returns the code as text, one instruction per line. Jump targets get a label: "L1: PushBoolean true".
KTString dump(const FLCode&);

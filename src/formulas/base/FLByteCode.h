#pragma once

#include "formulas/base/FLCodes.h"
#include "ktlib/base/KTString.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string_view>
#include <variant>
#include <vector>

class FLAlert;
class FLField;
class FLFormulaVariable;
struct FLFormulaValue;

// Byte code. Each instruction is its opcode (u8), the span of formula text it was made from (two u32) and its
// operands, all little-endian and without gaps. Page formatting reads it, too.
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

// What follows the header of an instruction.
enum class FLOperands : std::uint8_t {
    none,
    number, // f64 in hundredths
    integer, // i32: integers, dates, times, the loop limit
    twoIntegers, // date and time
    boolean, // u8
    string, // UTF-16 with a terminating 0
    numberRange, // two f64, flags
    integerRange, // two i32, flags
    dateTimeRange, // date and time of the low and of the high end, flags
    stringRange, // two strings, flags
    variable, // u32, an index into the handles of the code
    field, // u32 likewise
    alert, // u32 likewise
    flags, // u8
    call, // u16 function, u16 argument count, u8 user function, u32 handle of a custom function
    parameters, // u16 count, u16 optional ones, then a u32 handle for each, last parameter first
    array, // u16 type, u16 element count
    target, // u32, counted from the first instruction
    count, // u8
};

struct FLInstruction {
    std::string_view name;
    FLOperands operands;
};

// Returns the name and operands of an opcode. The name is empty for unused opcodes.
const FLInstruction& getInstruction(FLOpcode);

// A live object that an instruction works with.
using FLHandle = std::variant<FLFormulaVariable*, FLField*, FLAlert*>;

struct FLProgram;

// The code of a formula. It refers to live objects, so it is never stored but compiled from the text.
struct FLCode {
    std::vector<std::byte> bytes; // the last instruction is End
    std::vector<FLHandle> handles;
    mutable std::shared_ptr<FLProgram> program; // the decoded form, created by the first evaluation

    bool isEmpty() const { return bytes.empty(); }
};

// Reads instructions one after the other. Reading beyond the end returns zeros and leaves isAtEnd() true.
class FLCodeReader {
public:
    explicit FLCodeReader(const FLCode& code, std::uint32_t position = 0)
        : m_bytes(code.bytes)
        , m_position(position)
    {
    }

    bool isAtEnd() const { return m_position >= m_bytes.size(); }
    std::uint32_t getPosition() const { return m_position; }
    void setPosition(std::uint32_t position) { m_position = position; }

    FLOpcode readHeader(std::uint32_t& textStart, std::uint32_t& textEnd);
    std::uint8_t readU8();
    std::uint16_t readU16();
    std::uint32_t readU32();
    std::int32_t readI32() { return static_cast<std::int32_t>(readU32()); }
    double readNumber();
    std::u16string readString();
    FLFormulaValue readConstant(FLOpcode); // what PushNumber to PushStringRange push
    void skipOperands(FLOpcode);

private:
    void read(void* out, std::size_t size);

    std::span<const std::byte> m_bytes;
    std::uint32_t m_position;
};

class FLCodeWriter {
public:
    explicit FLCodeWriter(FLCode& code)
        : m_code(code)
    {
        m_code.program.reset();
    }

    std::uint32_t getPosition() const { return static_cast<std::uint32_t>(m_code.bytes.size()); }
    void writeHeader(FLOpcode, std::uint32_t textStart, std::uint32_t textEnd);
    void writeU8(std::uint8_t);
    void writeU16(std::uint16_t);
    void writeU32(std::uint32_t);
    void writeI32(std::int32_t value) { writeU32(static_cast<std::uint32_t>(value)); }
    void writeNumber(double);
    void writeString(std::u16string_view); // holds no 0
    void writeHandle(FLHandle); // the same object gets the same handle
    void patchTarget(std::uint32_t operandPosition); // to the current position

private:
    FLCode& m_code;
};

// Returns the code as text, one instruction per line. Jump targets get a label: "L1: PushBoolean true".
KTString dump(const FLCode&);

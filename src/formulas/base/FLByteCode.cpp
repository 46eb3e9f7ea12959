#include "formulas/base/FLByteCode.h"

#include "formulas/base/FLCustomFunctionPrototype.h"
#include "formulas/base/FLFormulaValue.h"
#include "formulas/base/FLFormulaVariable.h"
#include "formulas/base/FLFunctionNames.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <map>

static_assert(std::endian::native == std::endian::little, "operands are copied as they stand in memory");

static constexpr FLInstruction instructions[opcodeCount] = {
    {"End", FLOperands::none},
    {"PushVariable", FLOperands::variable},
    {"PushNumber", FLOperands::number},
    {"PushCurrency", FLOperands::number},
    {"PushInteger", FLOperands::integer},
    {"PushBoolean", FLOperands::boolean},
    {"PushDate", FLOperands::integer},
    {"PushTime", FLOperands::integer},
    {"PushDateTime", FLOperands::twoIntegers},
    {"PushString", FLOperands::string},
    {"PushNumberRange", FLOperands::numberRange},
    {"PushCurrencyRange", FLOperands::numberRange},
    {"PushIntegerRange", FLOperands::integerRange},
    {"PushDateRange", FLOperands::integerRange},
    {"PushTimeRange", FLOperands::integerRange},
    {"PushDateTimeRange", FLOperands::dateTimeRange},
    {"PushStringRange", FLOperands::stringRange},
    {"PushPreviousFieldValue", FLOperands::field},
    {"PushFieldValue", FLOperands::field},
    {"PushNextFieldValue", FLOperands::field},
    {"Pop", FLOperands::none},
    {"StoreVariable", FLOperands::variable},
    {"StoreArrayElement", FLOperands::variable},
    {"EvaluateAfter", FLOperands::field},
    {"PushPreviousIsNull", FLOperands::field},
    {"PushIsNull", FLOperands::field},
    {"PushNextIsNull", FLOperands::field},
    {"PushIsAlertEnabled", FLOperands::alert},
    {"PushIsAlertTriggered", FLOperands::alert},
    {"PushAlertMessage", FLOperands::alert},
    {"ValueToRange", FLOperands::none},
    {"ArrayToRangeArray", FLOperands::none},
    {"NumberToCurrency", FLOperands::none},
    {"NumberRangeToCurrencyRange", FLOperands::none},
    {"NumberArrayToCurrencyArray", FLOperands::none},
    {"NumberRangeArrayToCurrencyRangeArray", FLOperands::none},
    {"DateToDateTimeStart", FLOperands::none},
    {"DateToDateTimeEnd", FLOperands::none},
    {"DateRangeToDateTimeRange", FLOperands::none},
    {"DateArrayToDateTimeArray", FLOperands::none},
    {"DateRangeArrayToDateTimeRangeArray", FLOperands::none},
    {"NegateNumber", FLOperands::none},
    {"NegateCurrency", FLOperands::none},
    {"AddNumber", FLOperands::none},
    {"AddCurrency", FLOperands::none},
    {"AddDateNumber", FLOperands::none},
    {"AddDateTime", FLOperands::none},
    {"AddTimeNumber", FLOperands::none},
    {"AddDateTimeNumber", FLOperands::none},
    {"ConcatString", FLOperands::none},
    {"ConcatArray", FLOperands::none},
    {"SubtractNumber", FLOperands::none},
    {"SubtractCurrency", FLOperands::none},
    {"SubtractDates", FLOperands::none},
    {"SubtractTimes", FLOperands::none},
    {"SubtractDateTimes", FLOperands::none},
    {"SubtractDateNumber", FLOperands::none},
    {"SubtractTimeNumber", FLOperands::none},
    {"SubtractDateTimeNumber", FLOperands::none},
    {"", FLOperands::none}, // 59 is free
    {"MultiplyNumber", FLOperands::none},
    {"MultiplyCurrency", FLOperands::none},
    {"DivideNumber", FLOperands::none},
    {"DivideCurrencyByCurrency", FLOperands::none},
    {"DivideCurrencyByNumber", FLOperands::none},
    {"Power", FLOperands::none},
    {"IntDivideNumber", FLOperands::none},
    {"IntDivideCurrencyByCurrency", FLOperands::none},
    {"IntDivideCurrencyByNumber", FLOperands::none},
    {"ModNumber", FLOperands::none},
    {"ModCurrencyByCurrency", FLOperands::none},
    {"ModCurrencyByNumber", FLOperands::none},
    {"ConcatText", FLOperands::none},
    {"PercentNumber", FLOperands::none},
    {"PercentCurrency", FLOperands::none},
    {"EqualNumber", FLOperands::none},
    {"EqualCurrency", FLOperands::none},
    {"EqualBoolean", FLOperands::none},
    {"EqualDate", FLOperands::none},
    {"EqualTime", FLOperands::none},
    {"EqualDateTime", FLOperands::none},
    {"LikeString", FLOperands::none},
    {"LikeStringArray", FLOperands::none},
    {"StartsWithString", FLOperands::none},
    {"StartsWithStringArray", FLOperands::none},
    {"EqualString", FLOperands::none},
    {"LessNumber", FLOperands::none},
    {"LessNumberRange", FLOperands::none},
    {"LessCurrency", FLOperands::none},
    {"LessCurrencyRange", FLOperands::none},
    {"LessDate", FLOperands::none},
    {"LessTime", FLOperands::none},
    {"LessDateTime", FLOperands::none},
    {"LessDateRange", FLOperands::none},
    {"LessTimeRange", FLOperands::none},
    {"LessDateTimeRange", FLOperands::none},
    {"LessString", FLOperands::none},
    {"LessStringRange", FLOperands::none},
    {"GreaterNumber", FLOperands::none},
    {"GreaterNumberRange", FLOperands::none},
    {"GreaterCurrency", FLOperands::none},
    {"GreaterCurrencyRange", FLOperands::none},
    {"GreaterDate", FLOperands::none},
    {"GreaterTime", FLOperands::none},
    {"GreaterDateTime", FLOperands::none},
    {"GreaterDateRange", FLOperands::none},
    {"GreaterTimeRange", FLOperands::none},
    {"GreaterDateTimeRange", FLOperands::none},
    {"GreaterString", FLOperands::none},
    {"GreaterStringRange", FLOperands::none},
    {"InString", FLOperands::none},
    {"InNumberRange", FLOperands::none},
    {"InCurrencyRange", FLOperands::none},
    {"InDateRange", FLOperands::none},
    {"InTimeRange", FLOperands::none},
    {"InDateTimeRange", FLOperands::none},
    {"InStringRange", FLOperands::none},
    {"InNumberArray", FLOperands::none},
    {"InCurrencyArray", FLOperands::none},
    {"InBooleanArray", FLOperands::none},
    {"InDateArray", FLOperands::none},
    {"InTimeArray", FLOperands::none},
    {"InDateTimeArray", FLOperands::none},
    {"InStringArray", FLOperands::none},
    {"InNumberRangeArray", FLOperands::none},
    {"InCurrencyRangeArray", FLOperands::none},
    {"InDateRangeArray", FLOperands::none},
    {"InTimeRangeArray", FLOperands::none},
    {"InDateTimeRangeArray", FLOperands::none},
    {"InStringRangeArray", FLOperands::none},
    {"MakeRange", FLOperands::flags},
    {"Not", FLOperands::none},
    {"CallFunction", FLOperands::call},
    {"FunctionPrologue", FLOperands::parameters},
    {"SubscriptString", FLOperands::none},
    {"SubscriptStringRange", FLOperands::none},
    {"SubscriptArray", FLOperands::none},
    {"SubscriptArrayRange", FLOperands::none},
    {"SubscriptStringVariable", FLOperands::variable},
    {"SubscriptStringVariableRange", FLOperands::variable},
    {"SubscriptArrayVariable", FLOperands::variable},
    {"SubscriptArrayVariableRange", FLOperands::variable},
    {"MakeArray", FLOperands::array},
    {"JumpIfFalse", FLOperands::target},
    {"Jump", FLOperands::target},
    {"LoopTest", FLOperands::target},
    {"ForTest", FLOperands::target},
    {"ForStep", FLOperands::variable},
    {"PopValues", FLOperands::count},
    {"LoopJump", FLOperands::target},
    {"ReDim", FLOperands::variable},
    {"ReDimPreserve", FLOperands::variable},
    {"SetLoopLimit", FLOperands::integer},
};

const FLInstruction& getInstruction(FLOpcode opcode)
{
    constexpr std::size_t unused = 59;
    auto index = static_cast<std::size_t>(opcode);
    return instructions[index < opcodeCount ? index : unused];
}

void FLCodeReader::read(void* out, std::size_t size)
{
    std::memset(out, 0, size);
    std::size_t left = m_bytes.size() - std::min<std::size_t>(m_position, m_bytes.size());
    if (left >= size)
        std::memcpy(out, m_bytes.data() + m_position, size);
    m_position += static_cast<std::uint32_t>(std::min(size, left));
}

FLOpcode FLCodeReader::readHeader(std::uint32_t& textStart, std::uint32_t& textEnd)
{
    auto opcode = static_cast<FLOpcode>(readU8());
    textStart = readU32();
    textEnd = readU32();
    return opcode;
}

std::uint8_t FLCodeReader::readU8()
{
    std::uint8_t value;
    read(&value, sizeof value);
    return value;
}

std::uint16_t FLCodeReader::readU16()
{
    std::uint16_t value;
    read(&value, sizeof value);
    return value;
}

std::uint32_t FLCodeReader::readU32()
{
    std::uint32_t value;
    read(&value, sizeof value);
    return value;
}

double FLCodeReader::readNumber()
{
    double value;
    read(&value, sizeof value);
    return value;
}

std::u16string FLCodeReader::readString()
{
    std::u16string text;
    while (char16_t unit = readU16())
        text += unit;
    return text;
}

FLFormulaValue FLCodeReader::readConstant(FLOpcode opcode)
{
    using enum FLOpcode;
    auto readEnd = [&] {
        switch (opcode) {
        case PushCurrency:
        case PushCurrencyRange:
            return FLFormulaValue::ofNumber(readNumber(), FLValueKind::currency);
        case PushInteger:
        case PushIntegerRange:
            return FLFormulaValue::ofInteger(readI32());
        case PushBoolean:
            return FLFormulaValue::ofBoolean(readU8() != 0);
        case PushDate:
        case PushDateRange:
            return FLFormulaValue::ofDate(readI32());
        case PushTime:
        case PushTimeRange:
            return FLFormulaValue::ofTime(readI32());
        case PushDateTime:
        case PushDateTimeRange: {
            std::int32_t date = readI32();
            return FLFormulaValue::ofDateTime(date, readI32());
        }
        case PushString:
        case PushStringRange:
            return FLFormulaValue::ofString(readString());
        default:
            return FLFormulaValue::ofNumber(readNumber());
        }
    };
    FLFormulaValue low = readEnd();
    if (opcode < PushNumberRange)
        return low;
    FLFormulaValue high = readEnd();
    return FLFormulaValue::ofRange(std::move(low), std::move(high), readU8());
}

void FLCodeReader::skipOperands(FLOpcode opcode)
{
    auto skip = [this](std::uint32_t count) {
        m_position = std::min<std::uint32_t>(m_position + count, static_cast<std::uint32_t>(m_bytes.size()));
    };
    switch (getInstruction(opcode).operands) {
    case FLOperands::none:
        return;
    case FLOperands::boolean:
    case FLOperands::flags:
    case FLOperands::count:
        return skip(1);
    case FLOperands::integer:
    case FLOperands::variable:
    case FLOperands::field:
    case FLOperands::alert:
    case FLOperands::array:
    case FLOperands::target:
        return skip(4);
    case FLOperands::number:
    case FLOperands::twoIntegers:
        return skip(8);
    case FLOperands::call:
    case FLOperands::integerRange:
        return skip(9);
    case FLOperands::numberRange:
    case FLOperands::dateTimeRange:
        return skip(17);
    case FLOperands::string:
        readString();
        return;
    case FLOperands::stringRange:
        readString();
        readString();
        return skip(1);
    case FLOperands::parameters: {
        std::uint32_t count = readU16();
        return skip(2 + 4 * count);
    }
    }
}

template <typename T>
static void append(std::vector<std::byte>& bytes, T value)
{
    auto begin = reinterpret_cast<const std::byte*>(&value);
    bytes.insert(bytes.end(), begin, begin + sizeof value);
}

void FLCodeWriter::writeHeader(FLOpcode opcode, std::uint32_t textStart, std::uint32_t textEnd)
{
    writeU8(static_cast<std::uint8_t>(opcode));
    writeU32(textStart);
    writeU32(textEnd);
}

void FLCodeWriter::writeU8(std::uint8_t value) { append(m_code.bytes, value); }

void FLCodeWriter::writeU16(std::uint16_t value) { append(m_code.bytes, value); }

void FLCodeWriter::writeU32(std::uint32_t value) { append(m_code.bytes, value); }

void FLCodeWriter::writeNumber(double value) { append(m_code.bytes, value); }

void FLCodeWriter::writeString(std::u16string_view text)
{
    assert(text.find(u'\0') == text.npos);
    for (char16_t unit : text)
        writeU16(unit);
    writeU16(0);
}

void FLCodeWriter::writeHandle(FLHandle object)
{
    auto found = std::find(m_code.handles.begin(), m_code.handles.end(), object);
    writeU32(static_cast<std::uint32_t>(found - m_code.handles.begin()));
    if (found == m_code.handles.end())
        m_code.handles.push_back(object);
}

void FLCodeWriter::patchTarget(std::uint32_t operandPosition)
{
    std::uint32_t target = getPosition();
    std::memcpy(m_code.bytes.data() + operandPosition, &target, sizeof target);
}

// --- Text

static KTString describe(const FLHandle& handle)
{
    struct {
        KTString operator()(const FLFormulaVariable* variable) { return variable->getName(); }
        KTString operator()(const FLField* field) { return field->getFormulaForm(); }
        KTString operator()(const FLAlert* alert) { return alert->getName(); }
    } describer;
    return std::visit(describer, handle);
}

static KTString describe(std::uint32_t number)
{
    KTString digits;
    digits.formatInt32u(number);
    return digits;
}

KTString dump(const FLCode& code)
{
    struct Instruction {
        std::uint32_t position;
        KTString text;
        std::optional<std::uint32_t> target;
    };
    std::vector<Instruction> instructions;
    std::map<std::uint32_t, std::uint32_t> labels; // by position

    FLCodeReader reader(code);
    while (!reader.isAtEnd()) {
        Instruction instruction {.position = reader.getPosition(), .text = {}, .target = {}};
        std::uint32_t textStart;
        std::uint32_t textEnd;
        FLOpcode opcode = reader.readHeader(textStart, textEnd);
        const auto& [name, operands] = getInstruction(opcode);
        instruction.text = KTString::fromUtf8(name);
        auto add = [&](const KTString& word) { instruction.text += u" " + word; };
        auto addHandle = [&] {
            std::uint32_t index = reader.readU32();
            add(index < code.handles.size() ? describe(code.handles[index]) : KTString(u"?"));
        };

        switch (operands) {
        case FLOperands::none:
            break;
        case FLOperands::number:
        case FLOperands::twoIntegers:
        case FLOperands::boolean:
        case FLOperands::string:
        case FLOperands::numberRange:
        case FLOperands::integerRange:
        case FLOperands::dateTimeRange:
        case FLOperands::stringRange:
            add(reader.readConstant(opcode).toLiteral());
            break;
        case FLOperands::integer:
            add(opcode == FLOpcode::SetLoopLimit ? describe(reader.readU32())
                                                 : reader.readConstant(opcode).toLiteral());
            break;
        case FLOperands::variable:
        case FLOperands::field:
        case FLOperands::alert:
            addHandle();
            break;
        case FLOperands::flags:
        case FLOperands::count:
            add(describe(reader.readU8()));
            break;
        case FLOperands::call: {
            auto function = static_cast<FLFunctionId>(reader.readU16());
            std::uint16_t argumentCount = reader.readU16();
            std::uint8_t userFunction = reader.readU8();
            if (function == FLFunctionId::CustomFunction) {
                addHandle();
            } else {
                reader.readU32();
                add(function == FLFunctionId::UserFunction ? u"UserFunction" + describe(userFunction)
                                                           : KTString(functionNameOf(function)));
            }
            add(describe(argumentCount));
            break;
        }
        case FLOperands::parameters: {
            std::uint16_t count = reader.readU16();
            add(describe(count));
            add(describe(reader.readU16()));
            for (int i = 0; i < count; ++i)
                addHandle();
            break;
        }
        case FLOperands::array:
            add(formatValueTypeName(static_cast<FLType>(reader.readU16())));
            add(describe(reader.readU16()));
            break;
        case FLOperands::target:
            instruction.target = reader.readU32();
            labels[*instruction.target] = 0;
            break;
        }
        instructions.push_back(std::move(instruction));
    }

    std::uint32_t count = 0;
    for (auto& [position, label] : labels)
        label = ++count;
    KTString text;
    for (const Instruction& instruction : instructions) {
        if (auto label = labels.find(instruction.position); label != labels.end())
            text += u"L" + describe(label->second) + u": ";
        text += instruction.text;
        if (instruction.target)
            text += u" L" + describe(labels[*instruction.target]);
        text += u"\n";
    }
    return text;
}

// Calls of functions that user-function libraries add: the arguments are copied into the records of the host, the
// result comes back the same way.
#include "formulas/base/FLFormulaInterface.h"
#include "formulas/base/FLTypes.h"
#include "formulas/base/FLUserFunctionManager.h"
#include "formulas/evaluator/FLMachine.h"
#include "formulas/userfunctions/UdfHost.h"
#include "ktlib/base/KTError.h"
#include "ktlib/base/KTText.h"
#include "ktlib/calendar/KTCalendar.h"
#include "messages/formulas.h"
#include "messages/ktlib.h"

#include <deque>

// --- Promotion of an argument to the type of its parameter

static bool promoteSingle(FLFormulaValue& value, FLType type)
{
    // A number may become a currency and a date a date-time; any other pair must agree in kind
    // already, or the argument is refused. A missing date gets noTime instead of 0, so that it
    // stays missing.
    const FLValueKind kind = kindOfType(type);
    if (value.kind == FLValueKind::number && kind == FLValueKind::currency) {
        value.kind = kind;
    } else if (value.kind == FLValueKind::date && kind == FLValueKind::dateTime) {
        value.kind = kind;
        value.time = value.date == noDate ? noTime : 0;
    }
    return value.kind == kind;
}

// A single value is a range from itself to itself, and an array of one.
static bool promote(FLFormulaValue& value, FLType type)
{
    const FLType base = baseTypeOf(type);
    if (isArrayType(type)) {
        const FLType elementType = elementTypeOf(type);
        if (value.kind != FLValueKind::array) {
            // Promoted as an element first, so that the array is built from a value of the right
            // kind. A date for an array of date-time ranges becomes a date-time, then a range,
            // then an array of one.
            if (!promote(value, elementType))
                return false;
            std::vector<FLFormulaValue> elements;
            elements.push_back(std::move(value));
            value = FLFormulaValue::ofArray(std::move(elements), kindOfType(elementType));
        }
        return std::ranges::all_of(
            value.elements(), [=](FLFormulaValue& element) { return promote(element, elementType); });
    }
    if (!isRangeType(type))
        return promoteSingle(value, type);
    if (value.kind == FLValueKind::range)
        return promoteSingle(value.low(), base) && promoteSingle(value.high(), base);
    if (!promoteSingle(value, base))
        return false;
    // A missing date has no ends to give, so the range made from it is open on both sides.
    const std::uint8_t open = value.isNullDate() ? rangeFlags::noLow | rangeFlags::noHigh : 0;
    FLFormulaValue end = value;
    value = FLFormulaValue::ofRange(std::move(value), std::move(end), rangeFlags::bothIncluded | open);
    return true;
}

// --- Values in the records. Both ends of a range lie side by side, and so do the elements of an array.

static std::size_t sizeOfSingle(FLType type)
{
    switch (baseTypeOf(type)) {
    case FLType::boolean:
        return sizeof(std::int16_t);
    case FLType::date:
    case FLType::time:
        return sizeof(std::int32_t);
    case FLType::string:
        return sizeof(char*);
    default:
        return 8; // doubles and date-times
    }
}

// The distance from one element to the next; addArgument, prepareResult and pushResult must all
// step by it. A range of dates takes 2 * 4 = 8 bytes, one of booleans 2 * 2 = 4.
static std::size_t sizeOfElement(FLType type)
{
    return isRangeType(type) ? 2 * sizeOfSingle(type) : sizeOfSingle(type);
}

namespace {

// Owns the records of a call and the memory made for them. The order is fixed: addArgument for the
// arguments from left to right, then prepareResult, as its size request carries the finished list,
// then the call of the host, then pushResult. As m_result may point into m_record, an object must
// not be copied or moved.
class Call {
public:
    Call() { m_record = {.size = sizeof m_record}; }

    void addArgument(const FLFormulaValue& value, FLType type)
    {
        UdfArgument& argument = m_arguments.emplace_back();
        argument = {.size = sizeof argument, .type = udfTypeOf(type)};
        std::span<const FLFormulaValue> elements(&value, 1);
        auto* target = reinterpret_cast<std::byte*>(&argument.value);
        if (value.kind == FLValueKind::array) {
            elements = value.elements();
            // Fits into 16 bits because callUserFunction refuses arrays of more than 1000
            // elements.
            argument.elementCount = static_cast<std::uint16_t>(elements.size());
            argument.value.elements = target = addBlock(elements.size() * sizeOfElement(type));
        }
        if (isRangeType(type))
            argument.flags = reinterpret_cast<std::uint8_t*>(addBlock(elements.size()));
        for (std::size_t i = 0; i < elements.size(); ++i) {
            write(target + i * sizeOfElement(type), elements[i]);
            // The record has the bits for included ends the other way round, so they are flipped:
            // a range with both ends present and included gets 0. pushResult flips them back.
            if (isRangeType(type))
                argument.flags[i] = elements[i].parts->flags ^ rangeFlags::bothIncluded;
        }
        if (m_arguments.size() > 1)
            m_arguments[m_arguments.size() - 2].next = &argument;
        m_record.arguments = &m_arguments.front();
        m_record.argumentCount = static_cast<std::uint16_t>(m_arguments.size());
    }

    void prepareResult(const UdfHost& host, std::uint16_t function, const FLUserFunctionInfo& info, FLType type)
    {
        UdfArraySizeRequest request = {
            .size = sizeof request, .kind = 1, .elementCount = 1000, .textSize = 255, .arguments = m_record.arguments};
        // Kept because a size function that fails may have changed the request already; 1000
        // elements and texts of 255 then apply again.
        const UdfArraySizeRequest usual = request;
        m_elementCount = 1;
        m_result = reinterpret_cast<std::byte*>(&m_record.result);
        if (isArrayType(type)) {
            if (info.reportsSize && host.UdfHostCallUFMemCalc(function, &request) != udfResult::success)
                request = usual;
            // The record tells the function how much room there is. The function may overwrite
            // that with the count it has filled, so m_elementCount keeps the capacity for the
            // comparison in pushResult.
            m_elementCount = m_record.elementCount = request.elementCount;
            m_record.result.elements = m_result = addBlock(m_elementCount * sizeOfElement(type));
        }
        if (isRangeType(type))
            m_record.resultFlags = reinterpret_cast<std::uint8_t*>(addBlock(m_elementCount));
        m_textSize = request.textSize;
        const std::size_t singleCount = isRangeType(type) ? 2 * m_elementCount : m_elementCount;
        // Each text needs a buffer of its own, and a range needs two: 10 ranges make 20 buffers,
        // with their pointers side by side in the result. Blocks start filled with zeros, so a
        // buffer the function leaves alone reads as an empty text.
        if (baseTypeOf(type) == FLType::string) {
            for (std::size_t i = 0; i < singleCount; ++i) {
                char* text = reinterpret_cast<char*>(addBlock(m_textSize));
                std::memcpy(m_result + i * sizeof text, &text, sizeof text);
            }
        } else if (baseTypeOf(type) == FLType::dateTime) {
            std::memset(m_result, 0xFF, singleCount * sizeOfSingle(type)); // neither date nor time
        }
    }

    // Returns false if the function wrote more elements than fit, or a range without ends.
    bool pushResult(FLFormulaEvaluator& evaluator, FLType type) const
    {
        // The count of an array comes from the function. One above the capacity is refused before
        // any element is read from beyond the block.
        const std::size_t count = isArrayType(type) ? m_record.elementCount : 1;
        if (count > m_elementCount)
            return evaluator.raiseError(codes::errorInFormulaCode);
        for (std::size_t i = 0; i < count; ++i) {
            const std::byte* element = m_result + i * sizeOfElement(type);
            if (!isRangeType(type)) {
                pushSingle(evaluator, element, baseTypeOf(type));
                continue;
            }
            // The low end is pushed before the high one, and an end that the flags call missing
            // isn't pushed at all. The flags given to makeRange must match what was pushed.
            const std::uint8_t flags = m_record.resultFlags[i] ^ rangeFlags::bothIncluded;
            if (!(flags & rangeFlags::noLow))
                pushSingle(evaluator, element, baseTypeOf(type));
            if (!(flags & rangeFlags::noHigh))
                pushSingle(evaluator, element + sizeOfSingle(type), baseTypeOf(type));
            if (!evaluator.makeRange(flags))
                return false;
        }
        return !isArrayType(type) || evaluator.makeArray(type, static_cast<int>(count));
    }

    UdfCall& record() { return m_record; }

private:
    std::byte* addBlock(std::size_t size) { return m_blocks.emplace_back(size).data(); }

    void write(std::byte* target, const FLFormulaValue& value)
    {
        switch (value.kind) {
        case FLValueKind::range: {
            const std::size_t size = sizeOfSingle(typeOfValue(value.low()));
            write(target, value.low());
            write(target + size, value.high());
            break;
        }
        case FLValueKind::boolean: {
            std::int16_t flag = value.boolean;
            std::memcpy(target, &flag, sizeof flag);
            break;
        }
        case FLValueKind::date:
            std::memcpy(target, &value.date, sizeof value.date);
            break;
        case FLValueKind::time:
            std::memcpy(target, &value.time, sizeof value.time);
            break;
        case FLValueKind::string: {
            // The record holds a pointer, not the letters. The converted text ends with this case,
            // so a copy with its closing zero is kept in m_blocks.
            const std::string text = MakeMBCSFromANSI(value.text);
            auto* copy = addBlock(text.size() + 1);
            std::memcpy(copy, text.c_str(), text.size() + 1);
            std::memcpy(target, &copy, sizeof copy);
            break;
        }
        default:
            std::memcpy(target, &value.number, sizeof value.number); // date-times, too
            break;
        }
    }

    // Copies the bytes instead of casting the pointer, since the place in the block needn't be
    // aligned for T.
    template <typename T>
    static T read(const std::byte* source)
    {
        T value;
        std::memcpy(&value, source, sizeof value);
        return value;
    }

    void pushSingle(FLFormulaEvaluator& evaluator, const std::byte* source, FLType type) const
    {
        switch (type) {
        case FLType::boolean:
            return evaluator.pushBoolean(read<std::int16_t>(source) != 0);
        case FLType::date:
            return evaluator.pushDate(read<std::int32_t>(source));
        case FLType::time:
            return evaluator.pushTime(read<std::int32_t>(source));
        // The date is in the first four bytes, the time in the next four. write copies a date-time
        // as one number of eight bytes and relies on the same layout.
        case FLType::dateTime:
            return evaluator.pushDateTime(
                read<std::int32_t>(source), read<std::int32_t>(source + sizeof(std::int32_t)));
        case FLType::string: {
            // Reading stops at the size of the buffer, so a text that fills it without a closing
            // zero doesn't run on.
            const char* text = read<const char*>(source);
            return evaluator.pushString(MakeStringFromMBCS({text, strnlen(text, m_textSize)}));
        }
        default:
            return evaluator.pushNumber(read<double>(source), kindOfType(type));
        }
    }

    UdfCall m_record;
    // A deque leaves its elements in place when it grows at the end; in a vector, the links
    // between the records would dangle.
    std::deque<UdfArgument> m_arguments;
    std::deque<std::vector<std::byte>> m_blocks; // texts, elements and flags
    std::byte* m_result = nullptr;
    std::size_t m_elementCount = 0; // the capacity of the result
    std::size_t m_textSize = 0;
};

} // namespace

static bool raiseHostError(FLFormulaEvaluator& evaluator, const UdfHost& host, const UdfCall& record,
    std::int32_t result, const KTString& function)
{
    switch (result) {
    case udfResult::ownError: {
        // Set by the host, so it goes to UdfText together with the host's own free function.
        // Without a message, the error names the function instead.
        char16_t* text = nullptr;
        host.UdfHostErrorHandler(&record, result, &text);
        const KTString message = UdfText(text, host.UdfHostFreeString).get();
        return message.isEmpty() ? evaluator.raiseError(codes::errorCallingCustomFunction, function)
                                 : evaluator.raiseError(codes::userFunctionMessage, message);
    }
    case udfResult::memoryFull:
        evaluator.raiseReceivedError(KTRStoreError(codes::memoryFull));
        return evaluator.raiseError(codes::userFunctionMessage);
    case udfResult::textTooLong:
        return evaluator.raiseError(codes::stringResultTooLong);
    case udfResult::divisionByZero:
        return evaluator.raiseError(codes::divisionByZero);
    case udfResult::arraySubscript:
        return evaluator.raiseError(codes::arraySubscriptOutOfRange);
    case udfResult::stringSubscript:
        return evaluator.raiseError(codes::stringSubscriptOutOfRange);
    default:
        return evaluator.raiseError(codes::errorInFormulaCode);
    }
}

bool FLMachine::callUserFunction(const Instruction& instruction)
{
    constexpr std::size_t mostElements = 1000;
    FLFormulaInterface& interface = m_evaluator.getInterface();
    FLUserFunctionManager& manager = interface.getUserFunctions();
    auto index = static_cast<std::uint16_t>(instruction.index);
    const FLUserFunctionInfo* info = manager.getFunctionInfo(index);
    const FLType resultType = info ? typeOfUdfResult(info->resultType) : FLType::none;
    // A null info has led to the type none, so the right side of the test is reached with a valid
    // pointer. The function must have as many parameters as the instruction has arguments.
    if (resultType == FLType::none || info->parameterTypes.size() != instruction.parameter)
        return m_evaluator.raiseWrongKind();

    Call call;
    for (int i = 0; i < instruction.parameter; ++i) {
        const FLType type = typeOfUdfParameter(info->parameterTypes[static_cast<std::size_t>(i)]);
        // The last argument lies on top: of three, the first is at depth 2 and the last at depth
        // 0. They stay on the stack until the call has succeeded.
        FLFormulaValue value = m_evaluator.peekValue(instruction.parameter - 1 - i);
        const bool isTooLarge = value.kind == FLValueKind::array && value.elements().size() > mostElements;
        if (type == FLType::none || isTooLarge || !promote(value, type))
            return m_evaluator.raiseWrongKind();
        call.addArgument(value, type);
    }
    call.record().job = info->library.isEmpty() ? interface.getCurrentValueHolder() : nullptr;
    const UdfHost& host = manager.getHost();
    call.prepareResult(host, index, *info, resultType);
    if (const std::int32_t result = host.UdfHostCallUFEntry(index, &call.record()); result != udfResult::success)
        return raiseHostError(m_evaluator, host, call.record(), result, info->name);
    // The arguments must go before the result is pushed onto the same stack, or the result would
    // be popped in their place.
    m_evaluator.popValues(instruction.parameter);
    return call.pushResult(m_evaluator, resultType);
}

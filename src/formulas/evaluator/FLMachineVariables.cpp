// Variables, and what lies between [ and ].
#include "formulas/base/FLFormulaVariable.h"
#include "formulas/base/FLTypes.h"
#include "formulas/evaluator/FLMachine.h"
#include "ktlib/base/KTText.h"
#include "messages/formulas.h"
#include "values/FLNumbers.h"

// --- Assigning

static bool isNumeric(FLValueKind kind) { return kind >= FLValueKind::number && kind <= FLValueKind::integer; }

// Numbers of all kinds are interchangeable; everything else must be of the variable's type already.
static bool fits(FLValueKind kind, FLType type)
{
    // A variable of type number or currency takes numbers, currencies and integers alike; adapt
    // then converts what was let through.
    return kind == kindOfType(type) || (isNumeric(kind) && (type == FLType::number || type == FLType::currency));
}

static bool fits(const FLFormulaValue& value, FLType type)
{
    if (isArrayType(type)) {
        // The first element speaks for the others, as elements of an array share one kind. An
        // empty array fits every array type.
        return value.kind == FLValueKind::array
            && (value.elements().empty() || fits(value.elements().front(), elementTypeOf(type)));
    }
    if (isRangeType(type))
        return value.kind == FLValueKind::range && fits(value.parts->elementKind, baseTypeOf(type));
    return fits(value.kind, type);
}

// Makes a value that fits into one of just that type.
static void adapt(FLFormulaValue& value, FLType type)
{
    const FLValueKind kind = kindOfType(type);
    // Integers are held as units but numbers as hundredths, so 7 becomes 700. This must happen
    // before the kind changes, which tells the two apart.
    if (value.kind == FLValueKind::integer)
        value.number = flTimes100(value.integer);
    value.kind = kind;
    if (kind != FLValueKind::range && kind != FLValueKind::array)
        return;

    const FLType elementType = kind == FLValueKind::array ? elementTypeOf(type) : baseTypeOf(type);
    const FLValueKind rangeElementKind = isRangeArrayType(type) ? kindOfType(baseTypeOf(type)) : FLValueKind::none;
    FLFormulaValue::Parts& parts = *value.parts;
    // If the recorded kinds match already, the elements do too, and the walk through them is
    // saved.
    if (parts.elementKind == kindOfType(elementType) && parts.rangeElementKind == rangeElementKind)
        return;
    parts.elementKind = kindOfType(elementType);
    parts.rangeElementKind = rangeElementKind;
    // The recursion goes as deep as the type: from an array to its ranges and on to their bounds.
    for (FLFormulaValue& element : parts.elements)
        adapt(element, elementType);
}

bool FLMachine::assign(FLFormulaValue& variable, const FLFormulaValue& value, FLType type)
{
    // The check comes before the copy, so a refused value leaves the variable as it was. The value
    // is not popped; that is up to the caller.
    if (!fits(value, type))
        return m_evaluator.raiseWrongKind();
    variable = value;
    adapt(variable, type);
    return true;
}

// The arguments of a custom function lie at the bottom of its frame, the defaults of its optional parameters above.
bool FLMachine::takeParameters(const FLProgram& program, const Instruction& instruction)
{
    const int parameterCount = instruction.parameter;
    const int optionalCount = static_cast<int>(instruction.index);
    // Too many arguments make this negative, and too few make it larger than the number of
    // optional parameters.
    const int missingCount = parameterCount - m_argumentCount;
    if (missingCount < 0 || missingCount > optionalCount)
        return m_evaluator.raiseWrongKind();
    // Values are taken from the top down, so the program lists its parameters from last to first.
    // Take three parameters, the last two optional, and two arguments: the stack is a1, a2, d2,
    // d3. The third parameter gets d3, then the unneeded d2 is popped, and a2 and a1 go to the
    // second and first.
    for (int i = 0; i < parameterCount; ++i) {
        if (i == missingCount)
            m_evaluator.popValues(optionalCount - missingCount);
        const std::uint32_t variable = program.parameters[static_cast<std::size_t>(i)];
        if (!assign(*program.places[variable], m_evaluator.peekValue(0), program.variables[variable]->getType()))
            return false;
        m_evaluator.popValues(1);
    }
    // Without any arguments the loop ends before it reaches missingCount, so defaults left over
    // are dropped here.
    if (missingCount == parameterCount)
        m_evaluator.popValues(optionalCount - missingCount);
    return true;
}

// --- Single subscripts. They count from 1, negative ones from the end.

static std::optional<int> placeOf(std::optional<std::int32_t> subscript, int count, int limit)
{
    if (!subscript)
        return {};
    // With a count of 5, -1 is place 5 and -5 is place 1, while -6 gives 0 and is refused, as is 0
    // itself. The sum is formed in 64 bits so that no subscript can overflow it.
    std::int64_t place = *subscript < 0 ? std::int64_t {*subscript} + count + 1 : *subscript;
    if (place < 1 || place > limit)
        return {};
    return static_cast<int>(place);
}

static int countOf(const FLFormulaValue& array) { return static_cast<int>(array.elements().size()); }

bool FLMachine::subscriptString(const KTString& text)
{
    std::optional<std::int32_t> subscript = m_evaluator.getRoundedInteger(0);
    // Code points are counted only for a negative subscript, which needs the end of the text;
    // counting has to walk through the text.
    const int count = subscript && *subscript < 0 ? CSGetCodePointCount(text) : 0;
    // The limit is the longest string and not this text's length, so a place behind the end of the
    // text is no error.
    std::optional<int> place = placeOf(subscript, count, int {longestString});
    if (!place)
        return m_evaluator.raiseError(codes::stringSubscriptOutOfRange);
    m_evaluator.popValues(1);
    m_evaluator.pushString(CSCodePointMid(text, *place - 1, 1));
    return true;
}

bool FLMachine::subscriptArray(const FLFormulaValue& array)
{
    if (array.kind != FLValueKind::array)
        return m_evaluator.raiseWrongKind();
    // For arrays the count is also the limit, so a place behind the last element is an error.
    std::optional<int> place = placeOf(m_evaluator.getRoundedInteger(0), countOf(array), countOf(array));
    if (!place)
        return m_evaluator.raiseError(codes::arraySubscriptOutOfRange);
    m_evaluator.popValues(1);
    // A copy is pushed, so later changes to the stack value do not reach the array.
    m_evaluator.push(FLFormulaValue(array.elements()[static_cast<std::size_t>(*place - 1)]));
    return true;
}

bool FLMachine::storeElement(FLFormulaValue& array, FLType type)
{
    if (array.kind != FLValueKind::array)
        return m_evaluator.raiseWrongKind();
    // The new value lies on top and the subscript below it.
    std::optional<int> place = placeOf(m_evaluator.getRoundedInteger(1), countOf(array), countOf(array));
    if (!place)
        return m_evaluator.raiseError(codes::arraySubscriptOutOfRange);
    FLFormulaValue& element = array.elements()[static_cast<std::size_t>(*place - 1)];
    // keepTop removes the subscript and leaves the value as the result of the assignment.
    return assign(element, m_evaluator.peekValue(0), elementTypeOf(type)) && keepTop(1);
}

// --- Ranges of subscripts

namespace {

struct Selection {
    int start = 0; // counted from 0
    int end = 0; // behind the last

    bool isEmpty() const { return start >= end; }
    int count() const { return end - start; }
};

} // namespace

static std::optional<std::int32_t> roundedInteger(const FLFormulaValue& value)
{
    // Numbers are in hundredths and must be scaled before rounding, whereas integers are used as
    // they are.
    return value.kind == FLValueKind::integer ? value.integer
                                              : flToInt32(flRoundToWhole(flFromHundredths(value.number)));
}

static std::optional<Selection> selectionOf(const FLFormulaValue& range, int count, int limit)
{
    const std::uint8_t flags = range.parts->flags;
    const bool hasLow = !(flags & rangeFlags::noLow);
    const bool hasHigh = !(flags & rangeFlags::noHigh);
    bool lowIncluded = flags & rangeFlags::lowIncluded;
    bool highIncluded = flags & rangeFlags::highIncluded;
    // An open end stands for the first or last place.
    std::optional<int> low = hasLow ? placeOf(roundedInteger(range.low()), count, limit) : 1;
    std::optional<int> high = hasHigh ? placeOf(roundedInteger(range.high()), count, limit) : count;
    // A place is at least 1, so a high end below 1 occurs only when the range is open above and
    // the text or array is empty.
    if (!low || !high || *high < 1)
        return {};
    // Bounds given in reverse are exchanged along with their inclusion, so 4 to 2 selects the same
    // as 2 to 4.
    if (*low > *high && hasLow && hasHigh) {
        std::swap(low, high);
        std::swap(lowIncluded, highIncluded);
    }
    // An open range may start behind the last place. From 7 on with a count of 5, high becomes 7,
    // end 5 and start 5, which is an empty selection.
    high = std::max(*low, *high);
    const int end = std::min(hasHigh && !highIncluded ? *high - 1 : *high, count);
    // From 2 to 4 gives start 1 and end 4, thus three places; with both bounds excluded it is
    // start 2 and end 3. Taking the smaller value keeps the count from becoming negative.
    return Selection {std::min(end, hasLow && !lowIncluded ? *low : *low - 1), end};
}

static bool isNumericRange(const FLFormulaValue& value)
{
    return value.kind == FLValueKind::range && isNumeric(value.parts->elementKind);
}

bool FLMachine::subscriptStringByRange(const KTString& text)
{
    const FLFormulaValue& range = m_evaluator.peekValue(0);
    if (!isNumericRange(range))
        return m_evaluator.raiseWrongKind();
    std::optional<Selection> selection = selectionOf(range, CSGetCodePointCount(text), int {longestString});
    // An empty selection is no error for a text; it yields an empty string.
    if (!selection)
        return m_evaluator.raiseError(codes::stringSubscriptOutOfRange);
    m_evaluator.popValues(1);
    m_evaluator.pushString(CSCodePointMid(text, selection->start, selection->count()));
    return true;
}

bool FLMachine::subscriptArrayByRange(const FLFormulaValue& array)
{
    const FLFormulaValue& range = m_evaluator.peekValue(0);
    if (array.kind != FLValueKind::array || !isNumericRange(range))
        return m_evaluator.raiseWrongKind();
    std::optional<Selection> selection = selectionOf(range, countOf(array), countOf(array));
    // Unlike a text, an array may not be selected empty.
    if (!selection || selection->isEmpty())
        return m_evaluator.raiseError(codes::arraySubscriptOutOfRange);
    auto first = array.elements().begin() + selection->start;
    // The part is copied together with the kinds of its elements, and before the pop, while the
    // array is untouched.
    FLFormulaValue part = FLFormulaValue::ofArray(
        {first, first + selection->count()}, array.parts->elementKind, array.parts->rangeElementKind);
    m_evaluator.popValues(1);
    m_evaluator.push(std::move(part));
    return true;
}

// --- Dimensions

bool FLMachine::redimension(FLFormulaValue& array, FLType type, bool keepsElements)
{
    constexpr int most = 1000;
    if (array.kind != FLValueKind::array)
        return m_evaluator.raiseWrongKind();
    std::optional<std::int32_t> size = m_evaluator.getInteger(0);
    if (!size || *size < 1 || *size > most)
        return m_evaluator.raiseError(codes::arrayDimensionInvalid);
    // Clearing first makes the resize fill every place with the default. With the elements kept,
    // growing from 3 to 5 adds two defaults, and shrinking to 2 drops the last element.
    if (!keepsElements)
        array.elements().clear();
    array.elements().resize(static_cast<std::size_t>(*size), defaultValueOf(elementTypeOf(type)));
    m_evaluator.popValues(1);
    // A copy of the array takes the place of the size as the result of the instruction.
    m_evaluator.push(FLFormulaValue(array));
    return true;
}

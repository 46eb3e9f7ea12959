// Arrays and ranges: their ends, extremes, sums and sizes.
#include "formulas/base/FLFunctionTables.h"
#include "formulas/functions/FLArguments.h"
#include "ktlib/calendar/KTCalendar.h"
#include "messages/formulas.h"
#include "values/FLNumbers.h"

#include <set>

static bool raiseTooSmall(FLFormulaEvaluator& evaluator, const char16_t* size)
{
    return evaluator.raiseError(codes::arrayTooSmall, size);
}

// The first of the elements that no other one exceeds, by "less" or "greater"; null when they can't be compared.
static FLFormulaValue* findExtreme(std::vector<FLFormulaValue>& elements, FLCompareOp op, bool caseSensitive)
{
    FLFormulaValue* extreme = &elements.front();
    for (FLFormulaValue& element : std::span(elements).subspan(1)) {
        bool isFurther = false;
        if (!FLFormulaValue::compare(element, op, *extreme, isFurther, caseSensitive))
            return nullptr;
        if (isFurther)
            extreme = &element;
    }
    return extreme;
}

// --- The ends of ranges

// HasLowerBound and HasUpperBound. An array has an end when all its ranges have it.
static bool hasBound(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    const FLFormulaValue& value = evaluator.peekValue(0);
    std::span<const FLFormulaValue> ranges(&value, 1);
    if (value.kind == FLValueKind::array)
        ranges = value.elements();
    const std::uint8_t missing = call.id == FLFunctionId::HasLowerBound ? rangeFlags::noLow : rangeFlags::noHigh;
    bool result = true;
    for (const FLFormulaValue& range : ranges) {
        if (range.kind != FLValueKind::range)
            return evaluator.raiseError(codes::errorInFormulaCode);
        result = result && !(range.parts->flags & missing);
    }
    return returnBoolean(evaluator, call, result);
}

// IncludesLowerBound and IncludesUpperBound. Of an array the range decides that reaches furthest.
static bool includesBound(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    const bool isLow = call.id == FLFunctionId::IncludesLowerBound;
    const bool caseSensitive = evaluator.isCaseSensitive();
    FLFormulaValue* range = &evaluator.peekValue(0);
    if (range->kind == FLValueKind::array) {
        if (range->elements().empty())
            return returnBoolean(evaluator, call, true);
        range = findExtreme(range->elements(), isLow ? FLCompareOp::less : FLCompareOp::greater, caseSensitive);
    }
    if (!range || !FLFormulaValue::normaliseRange(*range, caseSensitive))
        return evaluator.raiseError(codes::errorInFormulaCode);
    const std::uint8_t missing = isLow ? rangeFlags::noLow : rangeFlags::noHigh;
    const std::uint8_t included = isLow ? rangeFlags::lowIncluded : rangeFlags::highIncluded;
    return returnBoolean(evaluator, call, (range->parts->flags & (missing | included)) == included);
}

// Maximum and Minimum: the furthest element; of a range, and of the furthest range, its end. An open end is no number.
static bool extreme(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    const bool isHighest = call.id == FLFunctionId::Maximum;
    const bool caseSensitive = evaluator.isCaseSensitive();
    FLFormulaValue* value = &evaluator.peekValue(0);
    if (value->kind == FLValueKind::array) {
        if (value->elements().empty())
            return raiseTooSmall(evaluator, u"0");
        value = findExtreme(value->elements(), isHighest ? FLCompareOp::greater : FLCompareOp::less, caseSensitive);
    }
    if (value && value->kind == FLValueKind::range) {
        const bool isInOrder = FLFormulaValue::normaliseRange(*value, caseSensitive);
        const bool isOpen = value->parts->flags & (isHighest ? rangeFlags::noHigh : rangeFlags::noLow);
        value = isInOrder ? &(isHighest ? value->high() : value->low()) : nullptr;
        if (value && isOpen && value->isNumeric()) {
            if (evaluator.isFindingConstant()) // The call is left to the run.
                return evaluator.raiseError(codes::errorInFormulaCode);
            call.hasNoValue = true;
            evaluator.popValues(1);
            return true;
        }
    }
    if (!value)
        return evaluator.raiseError(codes::errorInFormulaCode);
    return returnValue(evaluator, call, std::move(*value));
}

// --- Sums of numbers and amounts

static bool isNumberArray(const FLFormulaValue& value)
{
    return value.kind == FLValueKind::array
        && (value.parts->elementKind == FLValueKind::number || value.parts->elementKind == FLValueKind::currency);
}

// Sum and Average
static bool sum(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    const FLFormulaValue& array = evaluator.peekValue(0);
    if (!isNumberArray(array))
        return evaluator.raiseError(codes::errorInFormulaCode);
    double result = 0;
    for (const FLFormulaValue& element : array.elements())
        result = AddNumbers(result, element.number);
    if (call.id == FLFunctionId::Average) {
        if (array.elements().empty())
            return raiseTooSmall(evaluator, u"0");
        result /= static_cast<double>(array.elements().size());
    }
    return returnValue(evaluator, call, FLFormulaValue::ofNumber(result, array.parts->elementKind));
}

// The sum of the squared distances from the mean. Distances from the first element come first, as they are exact where
// large numbers lie close together; equal numbers give 0.
static double sumSquaredDeviations(std::span<const FLFormulaValue> numbers)
{
    double mean = 0;
    for (const FLFormulaValue& element : numbers)
        mean += element.number - numbers.front().number;
    mean /= static_cast<double>(numbers.size());
    double sum = 0;
    for (const FLFormulaValue& element : numbers) {
        const double deviation = element.number - numbers.front().number - mean;
        sum += deviation * deviation;
    }
    return sum;
}

// StdDev and Variance, of a sample or of the whole population
static bool deviation(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    using enum FLFunctionId;
    const FLFormulaValue& array = evaluator.peekValue(0);
    if (!isNumberArray(array))
        return evaluator.raiseError(codes::errorInFormulaCode);
    const bool isSample = call.id == StdDev || call.id == Variance;
    const std::size_t size = array.elements().size();
    if (size < (isSample ? 2 : 1))
        return raiseTooSmall(evaluator, isSample ? u"1" : u"0");
    const double variance = sumSquaredDeviations(array.elements()) / static_cast<double>(isSample ? size - 1 : size);
    if (call.id == Variance || call.id == PopulationVariance) // hundredths times hundredths
        return returnValue(evaluator, call, FLFormulaValue::ofNumber(flFromHundredths(variance)));
    return returnValue(evaluator, call, FLFormulaValue::ofNumber(std::sqrt(variance), array.parts->elementKind));
}

// --- Sizes

// Days or seconds; a range of times may cross midnight. An open range holds none.
static std::int32_t countRange(const FLFormulaValue& range)
{
    const std::uint8_t flags = range.parts->flags;
    if (flags & (rangeFlags::noLow | rangeFlags::noHigh))
        return 0;
    const FLFormulaValue& low = range.low();
    const FLFormulaValue& high = range.high();
    std::int32_t steps = high.date - low.date;
    if (low.kind == FLValueKind::time)
        steps = high.time - low.time + (high.time < low.time ? secondsPerDay : 0);
    return std::max(steps + 1 - !(flags & rangeFlags::lowIncluded) - !(flags & rangeFlags::highIncluded), 0);
}

// Elements that are equal count once. Ranges are in order by their low ends and then by their high ends.
static std::size_t countDistinct(std::span<const FLFormulaValue> elements, bool caseSensitive)
{
    auto holds = [=](const FLFormulaValue* a, FLCompareOp op, const FLFormulaValue* b) {
        return compareValues(*a, op, *b, caseSensitive).value_or(false);
    };
    auto comesBefore = [&](const FLFormulaValue* a, const FLFormulaValue* b) {
        return holds(a, FLCompareOp::less, b) || (!holds(b, FLCompareOp::less, a) && holds(b, FLCompareOp::greater, a));
    };
    std::set<const FLFormulaValue*, decltype(comesBefore)> distinct(comesBefore);
    for (const FLFormulaValue& element : elements)
        distinct.insert(&element);
    return distinct.size();
}

// Count, DistinctCount and UBound
static bool count(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    const FLFormulaValue& value = evaluator.peekValue(0);
    if (value.kind == FLValueKind::array) {
        const std::size_t count = call.id == FLFunctionId::DistinctCount
            ? countDistinct(value.elements(), evaluator.isCaseSensitive())
            : value.elements().size();
        return returnNumber(evaluator, call, static_cast<double>(count));
    }
    const bool isCountable = value.kind == FLValueKind::range
        && (value.parts->elementKind == FLValueKind::date || value.parts->elementKind == FLValueKind::time);
    return isCountable ? returnNumber(evaluator, call, countRange(value))
                       : evaluator.raiseError(codes::errorInFormulaCode);
}

std::span<const FLFunctionRow> getArrayFunctions()
{
    using enum FLFunctionId;
    static constexpr FLFunctionRow functions[] = {
        {HasLowerBound, hasBound},
        {HasUpperBound, hasBound},
        {IncludesLowerBound, includesBound},
        {IncludesUpperBound, includesBound},
        {Sum, sum},
        {Average, sum},
        {StdDev, deviation},
        {PopulationStdDev, deviation},
        {Variance, deviation},
        {PopulationVariance, deviation},
        {Maximum, extreme},
        {Minimum, extreme},
        {Count, count},
        {DistinctCount, count},
        {UBound, count},
    };
    return functions;
}

// Operators and conversions on the evaluator's stack: b lies on top, a below it.
#include "formulas/base/FLTypes.h"
#include "formulas/evaluator/FLMachine.h"
#include "ktlib/calendar/KTCalendar.h"
#include "messages/formulas.h"
#include "values/FLNumbers.h"

// Computes with operands on the stack and converts values from one type to another in place.
// Numbers are held in hundredths, so 1.50 is 150, and operators scale their results to match. An
// operator reads and checks its operands first and then replaces them with one result; after an
// error it returns false. Those that push the result above the operands finish with keepTop, which
// swaps it down and pops the rest: a, b, r becomes r, b, a and then r. Conversions go through
// convert, whose helpers return false for a kind they cannot take.
bool FLMachine::keepTop(int below)
{
    FLFormulaValue* top = m_evaluator.m_top;
    std::swap(*top, top[-below]);
    m_evaluator.popValues(below);
    return true;
}

// The instruction's parameter decides whether the result is a number or a currency; the arithmetic
// is the same for both.
bool FLMachine::calculate(const Instruction& instruction)
{
    using enum FLOpcode;
    auto kind = static_cast<FLValueKind>(instruction.parameter);
    double b = m_evaluator.getNumber(0);
    // Negation has one operand, so it must be done before a second one is read.
    if (instruction.operation == FLOperation::negate) {
        m_evaluator.popValues(1);
        m_evaluator.pushNumber(-b, kind);
        return true;
    }
    double a = m_evaluator.getNumber(1);
    // This depends on the order of FLOpcode: whole division and the Mod opcodes lie together, with
    // the Mod opcodes last.
    const bool isWhole = IntDivideNumber <= instruction.opcode && instruction.opcode <= ModCurrencyByNumber;
    if (isWhole) {
        // Both operands are rounded to whole numbers before the division, so a divisor of 0.40
        // becomes 0 and is reported as a division by zero below.
        a = flRoundAt(a, 0);
        b = flRoundAt(b, 0);
    }
    double result = 0;
    switch (instruction.opcode) {
    case AddNumber:
    case AddCurrency:
        result = AddNumbers(a, b);
        break;
    case SubtractNumber:
    case SubtractCurrency:
        // Subtraction adds the negated operand, so that it gets the same treatment from AddNumbers
        // as a sum.
        result = AddNumbers(a, -b);
        break;
    case MultiplyNumber:
    case MultiplyCurrency:
        // The product of two hundredths is too large by a factor of 100: 1.50 times 2.00 is 150 *
        // 200 = 30000, which becomes 300.
        result = flFromHundredths(a * b);
        break;
    default: // the divisions
        if (b == 0)
            return m_evaluator.raiseError(codes::divisionByZero);
        // Scaling a first keeps the quotient in hundredths: 3.00 by 2.00 is 30000 / 200 = 150. A
        // percentage is scaled once more, so 50 of 200 gives 25 and then 2500, which is 25.00. The
        // remainder has the sign of a, as fmod defines it: -7 Mod 3 is -1.
        result = flTimes100(a) / b;
        if (instruction.opcode == PercentNumber || instruction.opcode == PercentCurrency)
            result = flTimes100(result);
        else if (ModNumber <= instruction.opcode && isWhole) // in units, since hundredths are inexact from 2^53 on
            result = flTimes100(std::fmod(std::round(a / 100), std::round(b / 100)));
        else if (isWhole)
            result = flTruncateAt(result, 0);
        break;
    }
    m_evaluator.popValues(2);
    m_evaluator.pushNumber(result, kind);
    return true;
}

// --- Dates and times. Where one is missing the result has none either.

bool FLMachine::addDays(int sign)
{
    constexpr std::int32_t most = 3659634;
    // The count is in hundredths, hence the factor. A fraction is reported only within the
    // permitted range; anything beyond it goes on to the range error below.
    if (const double days = m_evaluator.getNumber(0); std::fabs(days) <= most * 100.0 && !flWholeNumber(days))
        return m_evaluator.raiseError(codes::dayCountNotWhole);
    std::optional<std::int32_t> days = m_evaluator.getInteger(0);
    // With the count limited here, changing its sign cannot overflow, and the sum is then formed
    // in 64 bits.
    if (!days || *days < -most || *days > most)
        return m_evaluator.raiseError(codes::dayCountOutOfRange);
    const std::int32_t date = m_evaluator.getDate(1);
    if (date == noDate)
        m_evaluator.pushDate(noDate);
    else if (!m_evaluator.pushCheckedDate(std::int64_t {date} + sign * *days))
        return false;
    // The operands are still on the stack, since the date is pushed above them.
    return keepTop(2);
}

bool FLMachine::addSeconds(int sign)
{
    // The result is empty for a fraction, such as 1.50 seconds, but also for a count that is not
    // finite; the two get different errors.
    std::optional<double> seconds = flWholeNumber(m_evaluator.getNumber(0));
    constexpr double exact = 9007199254740992; // 2^53
    if (!seconds && std::isfinite(m_evaluator.getNumber(0)))
        return m_evaluator.raiseError(codes::secondCountNotWhole);
    // Below 2^53 a double holds each whole number exactly, so the conversion to 64 bits loses
    // nothing. The negated comparison also refuses a NaN.
    if (!seconds || !(std::fabs(*seconds) < exact))
        return m_evaluator.raiseError(codes::numericOverflow);
    const std::int32_t time = m_evaluator.getTime(1);
    m_evaluator.popValues(2);
    m_evaluator.pushTime(time == noTime ? noTime : NormalizeTime(time + sign * static_cast<std::int64_t>(*seconds)));
    return true;
}

bool FLMachine::addFractionalDays(int sign)
{
    // The sign is applied to the day count, so one method serves both operators: subtracting 0.50
    // adds -0.5 days.
    const double days = sign * flFromHundredths(m_evaluator.getNumber(0));
    return m_evaluator.pushDateTimePlusDays(m_evaluator.getDate(1), m_evaluator.getTime(1), days) && keepTop(2);
}

bool FLMachine::subtractDates()
{
    const std::int32_t a = m_evaluator.getDate(1);
    const std::int32_t b = m_evaluator.getDate(0);
    m_evaluator.popValues(2);
    // The result is a number, which cannot be missing, so a missing date gives 0. The subtraction
    // is done in double because the difference of two 32-bit dates may not fit into 32 bits.
    m_evaluator.pushNumber(a == noDate || b == noDate ? 0 : flTimes100(static_cast<double>(a) - b));
    return true;
}

bool FLMachine::subtractTimes()
{
    const std::int32_t a = m_evaluator.getTime(1);
    const std::int32_t b = m_evaluator.getTime(0);
    m_evaluator.popValues(2);
    // As with dates, a missing time gives 0. The 64-bit difference may be negative before
    // NormalizeTime gets it.
    m_evaluator.pushNumber(a == noTime || b == noTime ? 0 : flTimes100(NormalizeTime(std::int64_t {a} - b)));
    return true;
}

bool FLMachine::subtractDateTimes()
{
    const FLFormulaValue a = m_evaluator.peekValue(1);
    const FLFormulaValue b = m_evaluator.peekValue(0);
    if (a.kind != FLValueKind::dateTime || b.kind != FLValueKind::dateTime)
        return m_evaluator.raiseWrongKind();
    double days = 0;
    // The difference counts only if both values have a date or both lack one, and likewise for the
    // time; otherwise it is 0. Where both lack a part, the two equal markers cancel out. One day
    // and half a day's seconds make 1.5, pushed as 150.
    if ((a.date == noDate) == (b.date == noDate) && (a.time == noTime) == (b.time == noTime))
        days = static_cast<double>(a.time - b.time) / secondsPerDay + (static_cast<double>(a.date) - b.date);
    m_evaluator.popValues(2);
    m_evaluator.pushNumber(flTimes100(days));
    return true;
}

// --- Texts and arrays

bool FLMachine::concatenateStrings()
{
    const std::u16string_view b = m_evaluator.getString(0);
    // Lengths are counted in UTF-16 units, and the check comes before the text grows.
    if (m_evaluator.getString(1).size() + b.size() > longestString)
        return m_evaluator.raiseError(codes::stringResultTooLong);
    // Reading an operand has no return value for failure, so a failed read is noticed here through
    // the run's error.
    if (m_run.error.failed())
        return false;
    m_evaluator.keepArgument(2).text += b;
    return true;
}

bool FLMachine::concatenateArrays()
{
    constexpr std::size_t most = 1000;
    FLFormulaValue& a = m_evaluator.peekValue(1);
    FLFormulaValue& b = m_evaluator.peekValue(0);
    if (a.kind != FLValueKind::array || b.kind != FLValueKind::array)
        return m_evaluator.raiseWrongKind();
    if (a.elements().size() + b.elements().size() > most)
        return m_evaluator.raiseError(codes::arrayDimensionInvalid);
    // An empty array must not impose its element kind on the result. After the swap a holds the
    // elements, if there are any, and b is the empty one, so the kinds need no comparison.
    if (a.elements().empty())
        std::swap(a.parts, b.parts);
    if (!b.elements().empty()
        && (a.parts->elementKind != b.parts->elementKind || a.parts->rangeElementKind != b.parts->rangeElementKind))
        return m_evaluator.raiseWrongKind();
    // The elements of b can be moved, since b is dropped right after.
    std::ranges::move(b.elements(), std::back_inserter(a.elements()));
    m_evaluator.keepArgument(2);
    return true;
}

// --- Conversions

// The range from a value to itself.
static bool makeRange(FLFormulaValue& value)
{
    // Only a type that has a range type can be converted; others are refused before anything
    // changes.
    if (typeOfValue(value) == FLType::none || rangeTypeOf(typeOfValue(value)) == FLType::none)
        return false;
    std::uint8_t flags = rangeFlags::bothIncluded;
    // A missing date has no position, so its range is open at both ends.
    if (value.isNullDate())
        flags |= rangeFlags::noLow | rangeFlags::noHigh;
    const FLFormulaValue end = value;
    value = FLFormulaValue::ofRange(end, end, flags);
    return true;
}

static bool makeCurrency(FLFormulaValue& value)
{
    if (value.kind != FLValueKind::number)
        return false;
    // Both kinds hold hundredths, so the number itself stays as it is.
    value.kind = FLValueKind::currency;
    return true;
}

static bool makeDateTime(FLFormulaValue& value, std::int32_t time)
{
    if (value.kind != FLValueKind::date)
        return false;
    value.kind = FLValueKind::dateTime;
    // A missing date must not gain a time, or the value would be only partly missing.
    value.time = value.date == noDate ? noTime : time;
    return true;
}

static bool makeDateTimeAtStart(FLFormulaValue& value) { return makeDateTime(value, 0); }

static bool makeDateTimeAtEnd(FLFormulaValue& value) { return makeDateTime(value, secondsPerDay - 1); }

static bool makeCurrencyRange(FLFormulaValue& range)
{
    if (range.kind != FLValueKind::range || !makeCurrency(range.low()) || !makeCurrency(range.high()))
        return false;
    // The range records the kind of its bounds separately, so it must change along with them.
    range.parts->elementKind = FLValueKind::currency;
    return true;
}

// A day that belongs to the range does so from its first second to its last.
static bool makeDateTimeRange(FLFormulaValue& range)
{
    if (range.kind != FLValueKind::range)
        return false;
    const std::uint8_t flags = range.parts->flags;
    // An excluded low day starts from its last second, so that the entire day stays outside; an
    // excluded high day ends at its first second for the same reason.
    bool isDone = flags & rangeFlags::lowIncluded ? makeDateTimeAtStart(range.low()) : makeDateTimeAtEnd(range.low());
    isDone &= flags & rangeFlags::highIncluded ? makeDateTimeAtEnd(range.high()) : makeDateTimeAtStart(range.high());
    // An open end has no bound, so the time just given to it is taken away again.
    if (flags & rangeFlags::noLow)
        range.low().time = noTime;
    if (flags & rangeFlags::noHigh)
        range.high().time = noTime;
    range.parts->elementKind = FLValueKind::dateTime;
    return isDone;
}

static bool makeElements(FLFormulaValue& array, FLValueKind from, FLValueKind to, bool (*make)(FLFormulaValue&))
{
    if (array.kind != FLValueKind::array)
        return false;
    // For an array of ranges the kind that matters is that of the bounds, not that of the
    // elements.
    FLValueKind& kind =
        array.parts->elementKind == FLValueKind::range ? array.parts->rangeElementKind : array.parts->elementKind;
    if (kind != from)
        return false;
    kind = to;
    // The predicate converts each element as it goes and stops at the first failure. An empty
    // array succeeds with its kind changed.
    return std::ranges::all_of(array.elements(), make);
}

static bool makeRangeArray(FLFormulaValue& array)
{
    if (array.kind != FLValueKind::array || array.parts->elementKind == FLValueKind::integer
        || array.parts->elementKind == FLValueKind::boolean || array.parts->elementKind == FLValueKind::range)
        return false;
    // The former element kind becomes the kind of the bounds, and the elements become ranges.
    array.parts->rangeElementKind = std::exchange(array.parts->elementKind, FLValueKind::range);
    return std::ranges::all_of(array.elements(), makeRange);
}

bool FLMachine::convert(FLOpcode opcode)
{
    // The value is changed in place, so a successful conversion has nothing to push.
    FLFormulaValue& value = m_evaluator.keepArgument(1);
    auto convertValue = [&] {
        using enum FLOpcode;
        using enum FLValueKind;
        switch (opcode) {
        case ValueToRange:
            return makeRange(value);
        case ArrayToRangeArray:
            return makeRangeArray(value);
        case NumberToCurrency:
            return makeCurrency(value);
        case NumberRangeToCurrencyRange:
            return makeCurrencyRange(value);
        case NumberArrayToCurrencyArray:
            return makeElements(value, number, currency, makeCurrency);
        case NumberRangeArrayToCurrencyRangeArray:
            return makeElements(value, number, currency, makeCurrencyRange);
        case DateToDateTimeStart:
            return makeDateTimeAtStart(value);
        case DateToDateTimeEnd:
            return makeDateTimeAtEnd(value);
        case DateRangeToDateTimeRange:
            return makeDateTimeRange(value);
        case DateArrayToDateTimeArray:
            return makeElements(value, date, dateTime, makeDateTimeAtStart);
        case DateRangeArrayToDateTimeRangeArray:
            return makeElements(value, date, dateTime, makeDateTimeRange);
        default:
            return false;
        }
    };
    return convertValue() || m_evaluator.raiseWrongKind();
}

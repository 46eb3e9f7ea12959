/*
 * Reads the arguments of a financial function from the evaluator's stack, checks them and hands
 * over the result. An argument's number is turned into its depth on the stack with depthOf. A
 * check that fails raises an error and passes on what raising it returned, so a chain of && ends
 * there. requireFrequency and requireBasis also store the value they accepted, so they have to run
 * before getFrequency, getBasis and take.
 */
#include "formulas/finance/FLFinancialCall.h"

#include "formulas/base/FLFunctionNames.h"
#include "formulas/finance/FLCashFlows.h"
#include "formulas/functions/FLArguments.h"
#include "messages/formulas.h"
#include "values/FLNumbers.h"

std::u16string_view flFinancialFunctionName(FLFunctionId id)
{
    if (id == FLFunctionId::CUMIPMT)
        return u"CumIPMT";
    if (id == FLFunctionId::CUMPRINC)
        return u"CumPRINC";
    return functionNameOf(id);
}

// --- Arguments

double FLFinancialCall::getNumber(int argument, double omitted) const
{
    // The evaluator holds numbers in hundredths, so 0.05 is held as 5. The omitted value is given
    // in plain units and isn't converted.
    return has(argument) ? flFromHundredths(m_evaluator.getNumber(depthOf(m_call, argument))) : omitted;
}

bool FLFinancialCall::isBoolean(int argument) const
{
    return has(argument) && m_evaluator.peekValue(depthOf(m_call, argument)).kind == FLValueKind::boolean;
}

bool FLFinancialCall::getBoolean(int argument) const
{
    return has(argument) && m_evaluator.getBoolean(depthOf(m_call, argument));
}

// Unlike getNumber this has no value for an omitted argument, whose depth would be negative. Use
// has first if the date is optional.
KTDate FLFinancialCall::getDate(int argument) const { return m_evaluator.getDate(depthOf(m_call, argument)); }

bool FLFinancialCall::readValues(int argument, std::span<const double>& values)
{
    // Each call overwrites what the last one read, so a function can't hold two arrays of numbers
    // at once. Dates have their own vector in readDates, which lets one array of each kind be used
    // together.
    static thread_local std::vector<double> read; // kept, as records follow each other
    read.clear();
    const FLFormulaValue& array = m_evaluator.peekValue(depthOf(m_call, argument));
    if (array.kind != FLValueKind::array)
        return raiseError(codes::errorInFormulaCode);
    for (const FLFormulaValue& element : array.elements()) {
        if (element.kind != FLValueKind::number && element.kind != FLValueKind::currency)
            return raiseError(codes::errorInFormulaCode);
        read.push_back(flFromHundredths(element.number));
    }
    // Set after the loop, as the vector may move its memory while it grows.
    values = read;
    return true;
}

bool FLFinancialCall::readDates(int argument, std::span<const KTDate>& dates)
{
    static thread_local std::vector<KTDate> read;
    read.clear();
    const FLFormulaValue& array = m_evaluator.peekValue(depthOf(m_call, argument));
    if (array.kind != FLValueKind::array)
        return raiseError(codes::errorInFormulaCode);
    for (const FLFormulaValue& element : array.elements()) {
        if (element.kind != FLValueKind::dateTime)
            return raiseError(codes::errorInFormulaCode);
        read.push_back(element.date);
    }
    dates = read;
    return true;
}

// --- Checks

bool FLFinancialCall::require(int argument, bool isInRange)
{
    return isInRange
        || m_evaluator.raiseArgumentError(flFinancialFunctionName(m_call.id), argument, m_call.argumentCount);
}

bool FLFinancialCall::requireTogether(bool areInRange)
{
    return areInRange || m_evaluator.raiseError(codes::argumentsOutOfRange, flFinancialFunctionName(m_call.id));
}

bool FLFinancialCall::requireBothSigns(std::span<const double> values)
{
    return flHasBothSigns(values)
        || m_evaluator.raiseError(codes::valuesNeedBothSigns, flFinancialFunctionName(m_call.id));
}

bool FLFinancialCall::requireWhole(int argument, double lowest, double highest)
{
    // An omitted argument is read as the lowest value and so passes. The limits apply to the
    // truncated number: 4.9 passes a highest of 4.
    const double whole = getWhole(argument, lowest);
    // The cap matters where the highest value is computed, such as an asset's life plus 1, which
    // may exceed 32 bits.
    return require(argument, whole >= lowest && whole <= std::min<double>(highest, INT32_MAX));
}

bool FLFinancialCall::requireInOrder(int lower, int higher)
{
    return getNumber(lower) <= getNumber(higher)
        || m_evaluator.raiseArgumentSizeError(flFinancialFunctionName(m_call.id), lower, higher, m_call.argumentCount);
}

bool FLFinancialCall::requireEarlier(int first, int second)
{
    // Equal dates fail as well. The order is tested before noDate, so a pair in the wrong order
    // gets the order error.
    if (getDate(first) >= getDate(second))
        return m_evaluator.raiseArgumentOrderError(
            flFinancialFunctionName(m_call.id), first, second, m_call.argumentCount);
    return require(first, getDate(first) != noDate);
}

bool FLFinancialCall::requireFrequency(int argument)
{
    // An omitted frequency is read as 0 and fails.
    const double frequency = getWhole(argument);
    if (!require(argument, frequency == 1 || frequency == 2 || frequency == 4))
        return false;
    m_frequency = static_cast<std::int32_t>(frequency);
    // Remembered for raiseNoCoupon, which has to name this argument long after the check.
    m_frequencyArgument = argument;
    return true;
}

bool FLFinancialCall::requireBasis(int argument)
{
    if (!requireWhole(argument, 0, 4))
        return false;
    // The range was checked, so the cast yields one of the values 0 to 4. An omitted basis becomes
    // 0.
    m_basis = static_cast<FLBasis>(getWhole(argument));
    return true;
}

bool FLFinancialCall::raiseNoCoupon()
{
    // Raises two errors, first for the year and then for the frequency argument. Without an
    // earlier requireFrequency that argument would be 0, which is no valid number of an argument.
    raiseError(codes::yearOutOfRange);
    return require(m_frequencyArgument, false);
}

// --- The end of the call

bool FLFinancialCall::returnNumber(double number) { return ::returnNumber(m_evaluator, m_call, number); }

bool FLFinancialCall::returnNumber(std::optional<double> number, KTCode errorWithout)
{
    // A number that was found can still fail, as the other overload refuses results that aren't
    // finite.
    return number ? returnNumber(*number) : raiseError(errorWithout);
}

bool FLFinancialCall::returnDate(KTDate date) { return ::returnDate(m_evaluator, m_call, date); }

#pragma once

#include "formulas/base/FLFunctionTables.h"
#include "formulas/finance/FLDayCounts.h"
#include "ktlib/base/KTNumber.h"

// Returns the name of a function as error messages show it.
std::u16string_view flFinancialFunctionName(FLFunctionId);

// A call of a financial function: its arguments, which count from 1, and its result. Functions check in order and stop
// at the first check that fails, which has raised the error then:
//
//     return call.requireEarlier(1, 2) && call.requirePositive(3) && call.returnNumber(call.getNumber(3) * 2);
class FLFinancialCall {
public:
    FLFinancialCall(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
        : m_evaluator(evaluator)
        , m_call(call)
    {
    }

    // --- Arguments
    FLFunctionId getId() const { return m_call.id; }
    bool has(int argument) const { return argument <= m_call.argumentCount; }
    bool isBoolean(int argument) const;
    double getNumber(int argument, double omitted = 0) const;
    double getWhole(int argument, double omitted = 0) const
    {
        return std::floor(NormalizeNumber(getNumber(argument, omitted)));
    }
    bool getBoolean(int argument) const; // false when omitted
    KTDate getDate(int argument) const;
    std::int32_t getFrequency() const { return m_frequency; } // once it was required
    FLBasis getBasis() const { return m_basis; } // likewise

    // They stay valid until the next call of a financial function.
    bool readValues(int argument, std::span<const double>&);
    bool readDates(int argument, std::span<const KTDate>&);

    // --- Checks
    bool require(int argument, bool isInRange);
    bool requireTogether(bool areInRange); // several arguments
    bool requireBothSigns(std::span<const double> values);
    bool requirePositive(int argument) { return require(argument, getNumber(argument) > 0); }
    bool requireNotNegative(int argument) { return require(argument, getNumber(argument) >= 0); }
    // For numbers that are truncated to whole ones. Omitted arguments pass.
    bool requireWhole(int argument, double lowest = INT32_MIN, double highest = INT32_MAX);
    bool requireInOrder(int lower, int higher); // numbers; equal ones pass
    bool requireEarlier(int first, int second); // dates
    bool requireFrequency(int argument); // of coupons
    bool requireBasis(int argument);

    // Unwraps the result of a coupon calculation. Raises an error if the coupons would leave the calendar.
    template <typename T>
    bool take(const std::optional<T>& found, T& result)
    {
        result = found.value_or(T());
        return found || raiseNoCoupon();
    }

    // --- The end of the call
    bool returnNumber(double); // an error when it isn't finite
    bool returnNumber(std::optional<double>, KTCode errorWithout);
    bool returnDate(KTDate);
    bool raiseError(KTCode code) { return m_evaluator.raiseError(code); }

private:
    bool raiseNoCoupon();

    FLFormulaEvaluator& m_evaluator;
    FLFunctionCall& m_call;
    int m_frequencyArgument = 0;
    std::int32_t m_frequency = 1;
    FLBasis m_basis = FLBasis::american30;
};

// Adapts a function that takes an FLFinancialCall to the evaluator's handler type.
template <bool function(FLFinancialCall&)>
bool callFinancial(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    FLFinancialCall financialCall(evaluator, call);
    return function(financialCall);
}

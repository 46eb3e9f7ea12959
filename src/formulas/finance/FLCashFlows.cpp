/*
 * Values a series of amounts at a trial rate, as functions for a root search, and computes the
 * modified internal rate directly.
 */
#include "formulas/finance/FLCashFlows.h"

bool flHasBothSigns(std::span<const double> values)
{
    return std::ranges::any_of(values, [](double value) { return value > 0; })
        && std::ranges::any_of(values, [](double value) { return value < 0; });
}

double FLCashFlowFunction::valueAt(double rate) const
{
    double sum = 0;
    // Going backwards, each step discounts all later amounts once more, so even the first amount
    // is discounted by one period.
    for (std::size_t i = m_values.size(); i-- > 0;)
        sum = (sum + m_values[i]) / (1 + rate);
    return sum;
}

double FLXirrFunction::valueAt(double rate) const
{
    double sum = 0;
    for (std::size_t i = 0; i < m_values.size(); ++i)
        sum += m_values[i] / std::pow(1 + rate, (m_dates[i] - m_dates[0]) / 365.0);
    return sum;
}

double flModifiedInternalRate(std::span<const double> values, double financeRate, double reinvestRate)
{
    double received = 0; // at the end
    for (const double value : values)
        received = received * (1 + reinvestRate) + std::max(value, 0.0);
    double paid = 0; // at the start
    for (std::size_t i = 0; i < values.size(); ++i) {
        if (values[i] < 0)
            paid -= values[i] / std::pow(1 + financeRate, i);
    }
    // Needs at least two values and one below 0, or it divides by 0. For -100, 60, 60 at 10 %,
    // received is 126 and paid 100: 1.26^(1/2) - 1 is about 0.1225.
    return std::pow(received / paid, 1 / (static_cast<double>(values.size()) - 1)) - 1;
}

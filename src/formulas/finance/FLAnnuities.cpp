#include "formulas/finance/FLAnnuities.h"

// What 1 for each period has grown to at the end of the last one.
static double accumulate(double rate, double periods)
{
    if (rate == 0)
        return periods;
    const double exponent = periods * std::log1p(rate);
    if (std::fabs(exponent) < 1)
        return std::expm1(exponent) / rate; // exact for the smallest rates, too
    return (std::pow(1 + rate, periods) - 1) / rate;
}

// The same at the time of the payments.
static double accumulatePayments(const FLAnnuity& annuity)
{
    return (1 + annuity.rate * annuity.type) * accumulate(annuity.rate, annuity.periods);
}

static double growth(const FLAnnuity& annuity) { return std::pow(1 + annuity.rate, annuity.periods); }

double flFutureValue(const FLAnnuity& annuity)
{
    return -annuity.presentValue * growth(annuity) - accumulatePayments(annuity) * annuity.payment;
}

double flPresentValue(const FLAnnuity& annuity)
{
    return (-accumulatePayments(annuity) * annuity.payment - annuity.futureValue) / growth(annuity);
}

double flPayment(const FLAnnuity& annuity)
{
    return -(annuity.presentValue * growth(annuity) + annuity.futureValue) / accumulatePayments(annuity);
}

// What bears interest after some of the payments. Growth less payments would lose all digits at high rates.
static double owedAfter(const FLAnnuity& annuity, double periods)
{
    const double growth = std::pow(1 + annuity.rate, periods);
    return (annuity.presentValue * growth * accumulate(annuity.rate, annuity.periods - periods)
               - annuity.futureValue * accumulate(annuity.rate, periods))
        / accumulatePayments(annuity);
}

double flInterest(const FLAnnuity& annuity, double period)
{
    if (annuity.isPaidInAdvance() && period == 1)
        return 0;
    return -annuity.rate * owedAfter(annuity, period - 1);
}

double flPeriods(const FLAnnuity& annuity)
{
    const double owed = annuity.presentValue + annuity.futureValue;
    if (annuity.rate == 0)
        return -owed / annuity.payment;
    const double payment = (1 + annuity.rate * annuity.type) * annuity.payment;
    return std::log1p(-owed * annuity.rate / (annuity.presentValue * annuity.rate + payment))
        / std::log1p(annuity.rate);
}

double flInterestUntil(const FLAnnuity& loan, double period)
{
    if (loan.isPaidInAdvance() && period == 0)
        return 0;
    return owedAfter(loan, period) - loan.payment * period - loan.presentValue;
}

double FLRateFunction::valueAt(double rate) const
{
    FLAnnuity annuity = m_annuity;
    annuity.rate = rate;
    if (const double factor = growth(annuity); std::isinf(factor)) // only the sign is left
        return (annuity.presentValue + (1 / rate + annuity.type) * annuity.payment) * factor;
    return annuity.futureValue - flFutureValue(annuity);
}

#include "formulas/finance/FLAnnuities.h"

#include <cmath>

// What 1 for each period has grown to at the end of the last one.
static double accumulate(double rate, double periods)
{
    if (rate == 0)
        return periods;
    if (rate < -1)
        return (std::pow(1 + rate, periods) - 1) / rate;
    return std::expm1(periods * std::log1p(rate)) / rate; // exact for the smallest rates, too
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

double flInterest(const FLAnnuity& annuity, double period)
{
    if (annuity.type == 1 && period == 1)
        return 0;
    double owed = annuity.presentValue * std::pow(1 + annuity.rate, period - 1) / (1 + annuity.rate * annuity.type)
        + flPayment(annuity) * accumulate(annuity.rate, period - 1);
    return -annuity.rate * owed;
}

double flPeriods(const FLAnnuity& annuity)
{
    double owed = annuity.presentValue + annuity.futureValue;
    if (annuity.rate == 0)
        return -owed / annuity.payment;
    double payment = (1 + annuity.rate * annuity.type) * annuity.payment;
    return std::log1p(-owed * annuity.rate / (annuity.presentValue * annuity.rate + payment))
        / std::log1p(annuity.rate);
}

double flInterestUntil(const FLAnnuity& loan, double period)
{
    if (loan.type == 1 && period == 0)
        return 0;
    double owed = loan.presentValue * std::pow(1 + loan.rate, period) / (1 + loan.rate * loan.type)
        + loan.payment * accumulate(loan.rate, period);
    return owed - loan.payment * period - loan.presentValue;
}

double FLRateFunction::valueAt(double rate) const
{
    FLAnnuity annuity = m_annuity;
    annuity.rate = rate;
    if (double factor = growth(annuity); std::isinf(factor)) // only the sign is left
        return (annuity.presentValue + (1 / rate + annuity.type) * annuity.payment) * factor;
    return annuity.futureValue - flFutureValue(annuity);
}

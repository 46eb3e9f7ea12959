#pragma once

#include "formulas/finance/FLRootFinder.h"

// A loan or a savings plan with equal payments. What is paid out is negative, what is received positive. The functions
// below, and FLRateFunction for the rate, find one of the amounts from the others, which must be set.
struct FLAnnuity {
    static constexpr double paidAtEnd = 0;
    static constexpr double paidAtBeginning = 1;

    double rate = 0; // for one period
    double periods = 0; // may have a fraction
    double payment = 0; // in each period
    double presentValue = 0;
    double futureValue = 0;
    double type = paidAtEnd; // when in each period the payment is made

    bool isPaidInAdvance() const { return type == paidAtBeginning; }
};

double flFutureValue(const FLAnnuity&);
double flPresentValue(const FLAnnuity&);
double flPayment(const FLAnnuity&);
double flInterest(const FLAnnuity&, double period); // the part of the payment in that period
double flPeriods(const FLAnnuity&);

// The interest that a loan takes in its first periods, as a positive amount. The payment must be set as well.
double flInterestUntil(const FLAnnuity&, double period);

// The balance that remains at the end of the plan at a given rate.
class FLRateFunction final : public FLRootFinder {
public:
    explicit FLRateFunction(const FLAnnuity& annuity)
        : m_annuity(annuity)
    {
    }
    double valueAt(double rate) const override;

private:
    const FLAnnuity& m_annuity;
};

#pragma once

#include "formulas/finance/FLRootFinder.h"

// The price of a bond, for 100 of its face value, that gives a yield.
class FLPriceFunction {
public:
    virtual ~FLPriceFunction() = default;
    virtual double valueAt(double yield) const = 0;
};

// A bond with equal coupon periods.
class FLBondPriceFunction final : public FLPriceFunction {
public:
    double valueAt(double yield) const override;
    double duration(double yield) const; // the mean time until its payments, in years; redeemed at 100
    // Simple interest, for when a single coupon is left. `remaining` is the part of the period until maturity.
    double yieldOfLastPeriod(double price, double remaining) const;

    double elapsed = 0; // the part of the current coupon period
    double redemption = 100;
    double rate = 0; // of the coupons, for a year
    std::int32_t frequency = 1;
    std::int32_t couponCount = 1;
};

// A bond whose first coupon period is longer or shorter. Times are in ordinary coupon periods.
class FLOddFirstPriceFunction final : public FLPriceFunction {
public:
    double valueAt(double yield) const override;

    double firstLength = 0; // of the first period
    double untilFirst = 0; // from the settlement to the first coupon
    std::int32_t laterCoupons = 0;
    double redemption = 100;
    double rate = 0; // of the coupons, for a year
    std::int32_t frequency = 1;
};

// The difference between a target price and a price function.
class FLTargetFunction final : public FLRootFinder {
public:
    FLTargetFunction(double price, const FLPriceFunction& function)
        : m_price(price)
        , m_function(function)
    {
    }
    double valueAt(double yield) const override { return m_price - m_function.valueAt(yield); }

private:
    double m_price;
    const FLPriceFunction& m_function;
};

// A bond whose last coupon period is longer or shorter and runs already. Times are in ordinary coupon periods.
struct FLOddLastBond {
    double priceAt(double yield) const;
    double yieldAt(double price) const;

    double length = 0; // of the last period
    double elapsed = 0; // of it, at the settlement
    double redemption = 100;
    double rate = 0; // of the coupons, for a year
    std::int32_t frequency = 1;
};

// A security that pays its interest at maturity. Times are in years.
struct FLMaturitySecurity {
    double priceAt(double yield) const;
    double yieldAt(double price) const;

    double rate = 0;
    double fromIssue = 0; // to the settlement
    double untilMaturity = 0; // from the settlement
    double length = 0; // from the issue to the maturity
};

// The yield of a bond that compares with a Treasury bill bought at a discount.
double flBondEquivalentYield(double discount, std::int32_t days);

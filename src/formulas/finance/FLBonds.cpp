/*
 * Prices securities for 100 of face value and, where a single payment is left, solves the same
 * formula for the yield. The prices leave out the interest earned since the last coupon or the
 * issue, so the yield formulas first add it back to get what is really paid. With more coupons to
 * come, FLTargetFunction makes a price function's valueAt the subject of a root search.
 */
#include "formulas/finance/FLBonds.h"

// The value, one period before the first of them, of so many payments of 1.
static double discountPayments(double rate, double count)
{
    // The quotient would be 0 / 0 at a rate of 0. Near 0, expm1 and log1p keep the digits that 1 -
    // (1 + rate)^-count would lose.
    return rate == 0 ? count : -std::expm1(-count * std::log1p(rate)) / rate;
}

double FLBondPriceFunction::valueAt(double yield) const
{
    const double periodYield = yield / frequency;
    const double coupon = 100 * rate / frequency;
    // The last period earns simple interest; yieldOfLastPeriod inverts this branch when
    // `remaining` is 1 - elapsed.
    if (couponCount == 1)
        return (redemption + coupon) / (1 + (1 - elapsed) * periodYield) - elapsed * coupon;
    const double growth = 1 + periodYield;
    // discountPayments gives the value at the start of the current period, and growth^elapsed
    // carries it on to the settlement.
    return redemption * std::pow(growth, elapsed - couponCount)
        + coupon * (std::pow(growth, elapsed) * discountPayments(periodYield, couponCount) - elapsed);
}

double FLBondPriceFunction::yieldOfLastPeriod(double price, double remaining) const
{
    const double coupon = 100 * rate / frequency;
    const double paid = price + elapsed * coupon;
    return (redemption + coupon - paid) / paid * frequency / remaining;
}

double FLBondPriceFunction::duration(double yield) const
{
    const double discount = 1 / (1 + yield / frequency);
    const double coupon = 100 * rate / frequency;
    // Starts at growth^elapsed, so after i steps the factor discounts over i - elapsed periods.
    double factor = std::pow(discount, -elapsed);
    double value = 0, weighted = 0;
    for (std::int32_t i = 1; i <= couponCount; ++i) {
        factor *= discount;
        const double payment = (i == couponCount ? coupon + 100 : coupon) * factor;
        value += payment;
        weighted += payment * (i - elapsed);
    }
    return weighted / value / frequency;
}

double FLOddFirstPriceFunction::valueAt(double yield) const
{
    const double periodYield = yield / frequency;
    const double growth = 1 + periodYield;
    const double coupon = 100 * rate / frequency;
    const double coupons = firstLength + discountPayments(periodYield, laterCoupons); // at the time of the first one
    return redemption * std::pow(growth, -untilFirst - laterCoupons)
        + coupon * (coupons * std::pow(growth, -untilFirst) - (firstLength - untilFirst));
}

double FLOddLastBond::priceAt(double yield) const
{
    const double coupon = 100 * rate / frequency;
    return (redemption + length * coupon) / (1 + (length - elapsed) * yield / frequency) - elapsed * coupon;
}

double FLOddLastBond::yieldAt(double price) const
{
    const double coupon = 100 * rate / frequency;
    const double paid = price + elapsed * coupon;
    return (redemption + length * coupon - paid) / paid / (length - elapsed) * frequency;
}

double FLMaturitySecurity::priceAt(double yield) const
{
    return 100 * ((1 + length * rate) / (1 + untilMaturity * yield) - fromIssue * rate);
}

double FLMaturitySecurity::yieldAt(double price) const
{
    const double paid = price / 100 + fromIssue * rate;
    return (1 + length * rate - paid) / paid / untilMaturity;
}

double flBondEquivalentYield(double discount, std::int32_t days)
{
    if (days <= 182)
        return 365 * discount / (360 - discount * days);
    // A bond would pay a coupon after half a year.
    const double years = days / 365.0;
    // The root of price * (1 + y / 2) * (1 + y * (years - 0.5)) = 1, where price is 1 - discount *
    // days / 360. From 183 days on, 2 * years - 1 is above 0 and can divide.
    const double root = std::sqrt(years * years - (2 * years - 1) * discount * days / (discount * days - 360));
    return 2 * (root - years) / (2 * years - 1);
}

// Days between dates, coupons, the prices and yields of securities.
#include "formulas/finance/FLBonds.h"
#include "formulas/finance/FLFinancialCall.h"
#include "messages/formulas.h"

static FLDayCount countDays(const FLFinancialCall& call, int start, int end)
{
    return flDayCount(call.getDate(start), call.getDate(end), call.getBasis());
}

// --- Days

// DAYS360 and YearFrac. Nothing lies between dates of which one is missing.
static bool hasDates(const FLFinancialCall& call) { return call.getDate(1) != noDate && call.getDate(2) != noDate; }

static bool days360(FLFinancialCall& call)
{
    const FLBasis basis = call.getBoolean(3) ? FLBasis::european30 : FLBasis::american30;
    return call.returnNumber(hasDates(call) ? flDayCount(call.getDate(1), call.getDate(2), basis).days : 0);
}

static bool yearFraction(FLFinancialCall& call)
{
    if (!call.requireBasis(3))
        return false;
    // The braces make minmax return the two dates by value; with two plain arguments it would
    // return references, which dangle if they refer to temporaries. Sorting gives swapped dates
    // the same fraction, unlike in days360.
    auto [start, end] = std::minmax({call.getDate(1), call.getDate(2)});
    return call.returnNumber(hasDates(call) ? flDayCount(start, end, call.getBasis()).years() : 0);
}

// --- Coupons

// The coupon period of the settlement, as far as the function asks for it.
static bool coupon(FLFinancialCall& call)
{
    using enum FLFunctionId;
    const KTDate settlement = call.getDate(1), maturity = call.getDate(2);
    FLCouponPeriod period;
    if (!call.requireEarlier(1, 2) || !call.requireFrequency(3) || !call.requireBasis(4)
        || !call.take(flCouponPeriod(settlement, maturity, call.getFrequency()), period))
        return false;
    if (call.getId() == CoupNCD || call.getId() == CoupPCD)
        return call.returnDate(call.getId() == CoupNCD ? period.end : period.start);
    if (call.getId() == CoupNum)
        return call.returnNumber(period.couponCount);

    const FLBasis basis = call.getBasis();
    const std::int32_t elapsed = flDayCount(period.start, settlement, basis).days;
    if (call.getId() == CoupDayBS)
        return call.returnNumber(elapsed);
    // The actual basis takes the days of this very period, such as 184. The others take an equal
    // part of their year: 360 days and two coupons give 180, however long the period is.
    const FLDayCount whole = flDayCount(period.start, period.end, basis);
    const double days = basis == FLBasis::actual ? whole.days : whole.yearBasis / call.getFrequency();
    if (call.getId() == CoupDays)
        return call.returnNumber(days);
    // CoupDaysNC. Counted by itself, the rest might not complete the period of 30-day months.
    return call.returnNumber(
        basis == FLBasis::american30 ? days - elapsed : flDayCount(settlement, period.end, basis).days);
}

// --- Securities without coupons

// DISC, IntRate and YieldDisc: what is gained in a year, as a part of the redemption or of the price.
static bool gainInYear(FLFinancialCall& call)
{
    // With a price of 95, a redemption of 100 and half a year between the dates, DISC gives 5 /
    // 100 / 0.5 = 0.1, the other two 5 / 95 / 0.5 = 0.105.
    const double price = call.getNumber(3), redemption = call.getNumber(4);
    const double whole = call.getId() == FLFunctionId::DISC ? redemption : price;
    return call.requireEarlier(1, 2) && call.requirePositive(3) && call.requirePositive(4) && call.requireBasis(5)
        && call.returnNumber((redemption - price) / whole / countDays(call, 1, 2).years());
}

static bool discountedPrice(FLFinancialCall& call)
{
    const double discount = call.getNumber(3), redemption = call.getNumber(4);
    return call.requireEarlier(1, 2) && call.requirePositive(3) && call.requirePositive(4) && call.requireBasis(5)
        && call.returnNumber(redemption - countDays(call, 1, 2).years() * redemption * discount);
}

static bool received(FLFinancialCall& call)
{
    if (!call.requireEarlier(1, 2) || !call.requirePositive(3) || !call.requirePositive(4) || !call.requireBasis(5))
        return false;
    // What is left of each unit of the redemption after the discount: 0.95 for half a year at 0.1,
    // so 95 invested bring 100. At 0.6 for two years it is -0.2, and a division by it would give a
    // negative amount.
    const double part = 1 - countDays(call, 1, 2).years() * call.getNumber(4);
    return part > 0 ? call.returnNumber(call.getNumber(3) / part) : call.raiseError(codes::numericOverflow);
}

static bool interestAtMaturity(FLFinancialCall& call)
{
    return (call.getDate(1) == call.getDate(2) || call.requireEarlier(1, 2)) && call.requirePositive(3)
        && call.requirePositive(4) && call.requireBasis(5)
        && call.returnNumber(countDays(call, 1, 2).years() * call.getNumber(3) * call.getNumber(4));
}

// PriceMat and YieldMat
static bool maturitySecurity(FLFinancialCall& call)
{
    const bool isPrice = call.getId() == FLFunctionId::PriceMat;
    const double given = call.getNumber(5);
    if (!call.requireEarlier(1, 2) || !call.requireEarlier(3, 1) || !call.requireNotNegative(4)
        || !call.require(5, isPrice ? given >= 0 : given > 0) || !call.requireBasis(6))
        return false;
    // The year of the span from issue to settlement divides the other two spans as well, so that
    // all three are in the same unit. Taking years() of each span instead could mix years of
    // different lengths.
    const FLDayCount fromIssue = countDays(call, 3, 1);
    const FLMaturitySecurity security {.rate = call.getNumber(4),
        .fromIssue = fromIssue.years(),
        .untilMaturity = countDays(call, 1, 2).days / fromIssue.yearBasis,
        .length = countDays(call, 3, 2).days / fromIssue.yearBasis};
    return call.returnNumber(isPrice ? security.priceAt(given) : security.yieldAt(given));
}

// TBillEq, TBillPrice and TBillYield. A bill runs for a year at most.
static bool treasuryBill(FLFinancialCall& call)
{
    const KTDate settlement = call.getDate(1), maturity = call.getDate(2);
    if (!call.requireEarlier(1, 2) || !call.requirePositive(3))
        return false;
    std::int32_t year = 0, month = 0, day = 0;
    DateToYearMonthDay(settlement, year, month, day);
    // The same day a year later, cut to the length of the month: a bill settled on 29 February may
    // run until 28 February of the next year.
    const KTDate limit = YearMonthDayToDate(year + 1, month, std::min(day, NDaysInMonth(year + 1, month)));
    if (!call.require(2, maturity <= limit))
        return false;

    // At least 1, as the settlement is earlier, so the yield can be divided by it. A discount of
    // 0.05 for 90 days gives a price of 100 * (1 - 0.05 * 90 / 360) = 98.75, and that price a
    // yield of 1.25 / 98.75 * 360 / 90 = 0.0506.
    const std::int32_t days = maturity - settlement;
    const double given = call.getNumber(3);
    if (call.getId() == FLFunctionId::TBillEq)
        return call.returnNumber(flBondEquivalentYield(given, days));
    if (call.getId() == FLFunctionId::TBillPrice)
        return call.returnNumber(100 * (1 - given * days / 360));
    return call.returnNumber((100 - given) / given * 360 / days);
}

// --- Bonds

static bool accruedInterest(FLFinancialCall& call)
{
    const KTDate issue = call.getDate(1), first = call.getDate(2), settlement = call.getDate(3);
    if (!call.requireEarlier(1, 3) || !call.require(2, first != noDate) || !call.requirePositive(4)
        || !call.requirePositive(5) || !call.requireFrequency(6) || !call.requireBasis(7))
        return false;
    const std::int32_t frequency = call.getFrequency();
    FLCouponPosition atIssue, atSettlement;
    if (!call.take(flCouponPosition(issue, first, frequency, call.getBasis(), FLCouponPart::remaining), atIssue)
        || !call.take(
            flCouponPosition(settlement, first, frequency, call.getBasis(), FLCouponPart::elapsed), atSettlement))
        return false;

    // Coupons are counted towards the first one. With a count of 3 and half a period remaining at
    // issue, and a count of 1 and a quarter elapsed at settlement, this is 3 - 1 - 1 + 0.5 + 0.25
    // = 1.75 periods. If both dates lie in one period and the basis isn't actual, the days between
    // them are counted directly, as two fractions counted apart needn't add up to them.
    const double periods = atIssue.couponCount == atSettlement.couponCount && call.getBasis() != FLBasis::actual
        ? countDays(call, 1, 3).years() * frequency
        : atIssue.couponCount - atSettlement.couponCount - 1 + atIssue.fraction + atSettlement.fraction;
    return call.returnNumber(call.getNumber(5) * call.getNumber(4) / frequency * periods);
}

// The bond from the settlement on, once all arguments are checked.
static bool readBond(FLFinancialCall& call, FLBondPriceFunction& bond)
{
    // price, yield and duration all have settlement, maturity and rate at positions 1 to 3, so one
    // function can read them. Frequency and basis stand at different positions, and the caller
    // must have checked them. The redemption isn't set here.
    FLCouponPosition position;
    bond.rate = call.getNumber(3);
    bond.frequency = call.getFrequency();
    const bool isRead = call.take(
        flCouponPosition(call.getDate(1), call.getDate(2), bond.frequency, call.getBasis(), FLCouponPart::elapsed),
        position);
    bond.elapsed = position.fraction;
    bond.couponCount = position.couponCount;
    return isRead;
}

static bool price(FLFinancialCall& call)
{
    FLBondPriceFunction bond;
    bond.redemption = call.getNumber(5);
    return call.requireEarlier(1, 2) && call.requireNotNegative(3) && call.requireNotNegative(4)
        && call.requirePositive(5) && call.requireFrequency(6) && call.requireBasis(7) && readBond(call, bond)
        && call.returnNumber(bond.valueAt(call.getNumber(4)));
}

// A yield from which the search may start: coupons and gain in a year, for the mean of what is invested.
static double guessYield(double years, double rate, double price, double redemption)
{
    // For 10 years, a rate of 0.05, a price of 95 and a redemption of 100 the guess is (50 + 5) /
    // (1000 - 5.25 * 5) = 0.0565. Without a gain it is the rate itself.
    const double gain = redemption - price;
    return (100 * rate * years + gain) / (100 * years - (years * 0.5 + 0.25) * gain);
}

// Where a year counts 360 or 365 days, a whole period can seem to have elapsed shortly before maturity. The days to
// maturity are then counted: by the basis, or by the calendar if the basis finds none, as from the 30th to the 31st.
static double getRestOfLastPeriod(const FLFinancialCall& call, const FLBondPriceFunction& bond)
{
    if (bond.elapsed < 1)
        return 1 - bond.elapsed;
    FLDayCount rest = countDays(call, 1, 2);
    // From the 30th to the 31st, 30-day months make 0 days and the calendar makes 1. Just the days
    // are replaced, the year of the basis stays: 1 / 360 * 2 = 0.0056 periods with two coupons a
    // year. A rest of 0 would leave no time in which to earn the yield.
    if (rest.days <= 0)
        rest.days = call.getDate(2) - call.getDate(1);
    return rest.years() * bond.frequency;
}

static bool yield(FLFinancialCall& call)
{
    FLBondPriceFunction bond;
    bond.redemption = call.getNumber(5);
    const double price = call.getNumber(4);
    if (!call.requireEarlier(1, 2) || !call.requireNotNegative(3) || !call.requirePositive(4)
        || !call.requireFrequency(6) || !call.requireBasis(7) || !readBond(call, bond))
        return false;
    if (bond.couponCount == 1)
        return call.returnNumber(bond.yieldOfLastPeriod(price, getRestOfLastPeriod(call, bond)));
    // The start of the search needn't be exact, so calendar days over 365 do for any basis.
    // findRoot then looks for the yield at which the value of the bond equals the price.
    const double guess = guessYield((call.getDate(2) - call.getDate(1)) / 365.0, bond.rate, price, bond.redemption);
    return call.returnNumber(FLTargetFunction(price, bond).findRoot(guess), codes::numericMethodFailed);
}

static bool duration(FLFinancialCall& call)
{
    FLBondPriceFunction bond;
    const double yield = call.getNumber(4);
    // Negative, too, with a negative frequency; no number for 0 / 0.
    const double periodYield = yield / call.getWhole(5);
    // Not the same as periodYield >= 0: a yield of 0 with a frequency of 0 gives no number, which
    // passes this test, so that requireFrequency turns down the frequency and not the yield.
    if (!call.requireEarlier(1, 2) || !call.requireNotNegative(3) || !call.require(4, !(periodYield < 0))
        || !call.requireFrequency(5) || !call.requireBasis(6) || !readBond(call, bond))
        return false;
    const double duration = bond.duration(yield);
    const bool isModified = call.getId() == FLFunctionId::MDuration;
    return call.returnNumber(isModified ? duration / (1 + periodYield) : duration);
}

// OddFPrice and OddFYield
static bool oddFirstPeriod(FLFinancialCall& call)
{
    const KTDate settlement = call.getDate(1), maturity = call.getDate(2), issue = call.getDate(3),
                 first = call.getDate(4);
    const double given = call.getNumber(6);
    if (!call.requireEarlier(3, 1) || !call.requireEarlier(1, 4) || !call.requireEarlier(4, 2)
        || !call.requireNotNegative(5) || !call.requireNotNegative(6) || !call.requirePositive(7)
        || !call.requireFrequency(8) || !call.requireBasis(9))
        return false;

    const std::int32_t frequency = call.getFrequency();
    FLCouponPosition atFirst, atIssue, atSettlement;
    if (!call.take(flCouponPosition(first, maturity, frequency, call.getBasis(), FLCouponPart::elapsed), atFirst)
        // The first coupon is one of the ordinary ones, or as good as one: 30 August for 31 August.
        || !call.require(4, atFirst.fraction == 0 || atFirst.fraction == 1)
        || !call.take(flCouponPosition(issue, first, frequency, call.getBasis(), FLCouponPart::remaining), atIssue)
        || !call.take(
            flCouponPosition(settlement, first, frequency, call.getBasis(), FLCouponPart::remaining), atSettlement))
        return false;

    FLOddFirstPriceFunction bond;
    // In coupon periods: an issue with the count 2 and the remaining fraction 0.5 gives 2 - 1 +
    // 0.5 = 1.5, a long first period; the count 1 gives 0.5, a short one.
    bond.firstLength = atIssue.couponCount - 1 + atIssue.fraction;
    bond.untilFirst = atSettlement.couponCount - 1 + atSettlement.fraction;
    // With a fraction of 1 the period has elapsed as a whole, yet its coupon is still in the
    // count. That is the first coupon itself, so a count of 11 leaves 10 later ones.
    bond.laterCoupons = atFirst.couponCount - (atFirst.fraction == 1 ? 1 : 0);
    bond.redemption = call.getNumber(7);
    bond.rate = call.getNumber(5);
    bond.frequency = frequency;
    if (call.getId() == FLFunctionId::OddFPrice)
        return call.returnNumber(bond.valueAt(given));
    const double guess = guessYield((maturity - settlement) / 365.25, bond.rate, given, bond.redemption);
    return call.returnNumber(FLTargetFunction(given, bond).findRoot(guess), codes::numericMethodFailed);
}

// OddLPrice and OddLYield
static bool oddLastPeriod(FLFinancialCall& call)
{
    const KTDate settlement = call.getDate(1), maturity = call.getDate(2), last = call.getDate(3);
    const double given = call.getNumber(5);
    if (!call.requireEarlier(3, 1) || !call.requireEarlier(1, 2) || !call.requireNotNegative(4)
        || !call.requireNotNegative(5) || !call.requirePositive(6) || !call.requireFrequency(7)
        || !call.requireBasis(8))
        return false;

    const std::int32_t frequency = call.getFrequency();
    const bool has30Days = call.getBasis() == FLBasis::american30 || call.getBasis() == FLBasis::european30;
    const FLBasis basis = has30Days ? call.getBasis() : FLBasis::actual;
    FLCouponPosition atSettlement, atMaturity;
    if (!call.take(flCouponPosition(settlement, last, frequency, basis, FLCouponPart::elapsed), atSettlement)
        || !call.take(flCouponPosition(maturity, last, frequency, basis,
                          has30Days ? FLCouponPart::remaining : FLCouponPart::elapsed),
            atMaturity))
        return false;

    // Both dates lie after the last coupon, so the counts are subtracted: a count of -1 with 0.5
    // elapsed gives 0.5 + 1 = 1.5 periods. With 30-day months the remaining part is asked for at
    // maturity and taken from 1 instead.
    const FLOddLastBond bond {
        .length = (has30Days ? 1 - atMaturity.fraction : atMaturity.fraction) - atMaturity.couponCount,
        .elapsed = atSettlement.fraction - atSettlement.couponCount,
        .redemption = call.getNumber(6),
        .rate = call.getNumber(4),
        .frequency = frequency};
    return call.returnNumber(call.getId() == FLFunctionId::OddLPrice ? bond.priceAt(given) : bond.yieldAt(given));
}

std::span<const FLFunctionRow> getBondFunctions()
{
    using enum FLFunctionId;
    // Where several ids share a function, it tells them apart by getId and takes an id it doesn't
    // test for as the remaining case, so a new row for such a function needs a branch there as
    // well. The table is static because the returned span points into it.
    static constexpr FLFunctionRow functions[] = {
        {DAYS360, callFinancial<days360>},
        {YearFrac, callFinancial<yearFraction>},

        {CoupDayBS, callFinancial<coupon>},
        {CoupDaysNC, callFinancial<coupon>},
        {CoupDays, callFinancial<coupon>},
        {CoupNCD, callFinancial<coupon>},
        {CoupPCD, callFinancial<coupon>},
        {CoupNum, callFinancial<coupon>},

        {DISC, callFinancial<gainInYear>},
        {IntRate, callFinancial<gainInYear>},
        {YieldDisc, callFinancial<gainInYear>},
        {PriceDisc, callFinancial<discountedPrice>},
        {Received, callFinancial<received>},
        {ACCRINTM, callFinancial<interestAtMaturity>},
        {PriceMat, callFinancial<maturitySecurity>},
        {YieldMat, callFinancial<maturitySecurity>},
        {TBillEq, callFinancial<treasuryBill>},
        {TBillPrice, callFinancial<treasuryBill>},
        {TBillYield, callFinancial<treasuryBill>},

        {ACCRINT, callFinancial<accruedInterest>},
        {Price, callFinancial<price>},
        {Yield, callFinancial<yield>},
        {Duration, callFinancial<duration>},
        {MDuration, callFinancial<duration>},
        {OddFPrice, callFinancial<oddFirstPeriod>},
        {OddFYield, callFinancial<oddFirstPeriod>},
        {OddLPrice, callFinancial<oddLastPeriod>},
        {OddLYield, callFinancial<oddLastPeriod>},
    };
    return functions;
}

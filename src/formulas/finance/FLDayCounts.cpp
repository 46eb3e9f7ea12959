/*
 * Measures the time between dates by the conventions of securities, and places a settlement within
 * its coupon period. Coupon dates are counted in whole periods from the maturity, and after each
 * move the day is taken from the maturity again, so a short month does not shift the later
 * coupons. flCouponPosition joins both halves: it finds the period around the settlement and
 * expresses one side of it as a fraction by the chosen basis.
 */
#include "formulas/finance/FLDayCounts.h"

#include "formulas/functions/FLDateIntervals.h"

namespace {

struct Day {
    explicit Day(KTDate date) { DateToYearMonthDay(date, year, month, day); }
    bool isLastOfMonth() const { return day == NDaysInMonth(year, month); }
    // Consecutive months differ by 1 across a new year too: December 2023 is 24288, January 2024
    // is 24289.
    std::int32_t monthNumber() const { return year * 12 + month; }

    std::int32_t year = 0;
    std::int32_t month = 0;
    std::int32_t day = 0;
};

} // namespace

// --- Day counts

static FLDayCount countMonthsOf30(const Day& start, const Day& end)
{
    return {(end.monthNumber() - start.monthNumber()) * 30 + end.day - start.day, 360};
}

static FLDayCount countAmerican30(KTDate startDate, KTDate endDate)
{
    // Without this, 28 February 2023 to itself would count -2 days, because only the start moves
    // to day 30.
    if (startDate == endDate)
        return {0, 360};
    Day start(startDate), end(endDate);
    // An end on the 31st stays when the start is earlier in its month: 15 to 31 January is 16
    // days, but 30 January to 31 March is 60.
    if (end.day == 31 && (start.day >= 30 || start.isLastOfMonth()))
        end.day = 30;
    if (start.isLastOfMonth())
        start.day = 30;
    return countMonthsOf30(start, end);
}

static FLDayCount countEuropean30(KTDate startDate, KTDate endDate)
{
    Day start(startDate), end(endDate);
    // The end of February stays as it is here, so 28 February to 31 March 2023 is 33 - 1 = 32
    // days, against 30 in countAmerican30.
    start.day = std::min(start.day, 30);
    end.day = std::min(end.day, 30);
    return countMonthsOf30(start, end);
}

// The days of the year in which a span lies. Of more than a year it is the average of all years that it touches.
static double actualYearBasis(KTDate startDate, KTDate endDate)
{
    const Day start(startDate), end(endDate);
    if (start.year == end.year)
        return NDaysInYear(start.year);

    // The distance itself is the basis, so that the span is exactly one year, be it 365 or 366
    // days.
    if (end.year == start.year + 1 && end.month == start.month && end.day == start.day)
        return endDate - startDate;
    const KTDate anniversary = flKeepCouponDay(startDate, YearMonthDayToDate(end.year, start.month, 1));
    if (end.year == start.year + 1 && endDate < anniversary) {
        const KTDate march = YearMonthDayToDate(end.year, 3, 1);
        // The span reaches the last day of February in the end year, so that year decides: 1
        // October 2023 to 1 March 2024 gives 366.
        if (endDate >= march - 1)
            return NDaysInYear(end.year);
        // The end lies before that day. A start in June 2020 is past its own 29 February and gives
        // 365; 10 January 2020 to 5 January 2021 contains it and gives 366.
        return march < anniversary ? 365 : NDaysInYear(start.year);
    }
    const double days = YearMonthDayToDate(end.year + 1, 1, 1) - YearMonthDayToDate(start.year, 1, 1);
    return days / (end.year - start.year + 1);
}

FLDayCount flDayCount(KTDate start, KTDate end, FLBasis basis)
{
    switch (basis) {
    case FLBasis::american30:
        return countAmerican30(start, end);
    case FLBasis::actual:
        return {end - start, actualYearBasis(start, end)};
    case FLBasis::actualBy360:
        return {end - start, 360};
    case FLBasis::actualBy365:
        return {end - start, 365};
    case FLBasis::european30:
        return countEuropean30(start, end);
    }
    return {};
}

// --- Coupons

std::int32_t flMonthsPerPeriod(std::int32_t frequency) { return frequency == 1 ? 12 : frequency == 2 ? 6 : 3; }

KTDate flKeepCouponDay(KTDate reference, KTDate date)
{
    const Day kept(reference), moved(date);
    const std::int32_t last = NDaysInMonth(moved.year, moved.month);
    // Subtracting the day gives the last day of the month before. A reference of 30 April, the end
    // of its month, moves a date in May to the 31st; one of 30 January moves a date in February
    // 2023 to the 28th.
    return date - moved.day + (kept.isLastOfMonth() ? last : std::min(kept.day, last));
}

static std::optional<KTDate> moveCoupon(KTDate date, std::int32_t months, KTDate maturity)
{
    KTTime time = noTime;
    if (!addIntervals(FLInterval::month, months, date, time))
        return {};
    return flKeepCouponDay(maturity, date);
}

std::optional<KTDate> flNextCouponDate(KTDate settlement, KTDate maturity, std::int32_t monthsPerPeriod)
{
    // The coupon in the month of the settlement or in the first later one that has one.
    std::int32_t months = Day(settlement).monthNumber() - Day(maturity).monthNumber();
    // The remainder has the sign of months, so both cases round up to a multiple of the period.
    // From a maturity in December 2026 to a settlement in March 2024 it is -33 months; with
    // periods of 6, behind is -3 and months becomes -30: June 2024.
    const std::int32_t behind = months % monthsPerPeriod;
    months += behind > 0 ? monthsPerPeriod - behind : -behind;
    std::optional<KTDate> date = moveCoupon(maturity, months, maturity);
    // A coupon on the settlement day itself counts as past. One more period is enough, as it leads
    // to a later month.
    return date && *date <= settlement ? moveCoupon(*date, monthsPerPeriod, maturity) : date;
}

std::optional<FLCouponPeriod> flCouponPeriod(KTDate settlement, KTDate maturity, std::int32_t frequency)
{
    const std::int32_t months = flMonthsPerPeriod(frequency);
    std::optional<KTDate> next = flNextCouponDate(settlement, maturity, months);
    std::optional<KTDate> previous = next ? moveCoupon(*next, -months, maturity) : next;
    if (!previous)
        return {};
    // The months divide evenly, since both dates lie whole periods apart: 30 / 6 + 1 = 6 coupons.
    return FLCouponPeriod {*previous, *next, (Day(maturity).monthNumber() - Day(*next).monthNumber()) / months + 1};
}

std::optional<FLCouponPosition> flCouponPosition(
    KTDate settlement, KTDate maturity, std::int32_t frequency, FLBasis basis, FLCouponPart part)
{
    std::optional<FLCouponPeriod> period = flCouponPeriod(settlement, maturity, frequency);
    if (!period)
        return {};
    const bool isRemaining = part == FLCouponPart::remaining;
    // Exact at a coupon date, where the count may not give a whole period: 184 days by
    // actualBy360, twice a year, would be 184 / 360 * 2 = 1.02.
    if (period->start == settlement)
        return FLCouponPosition {isRemaining ? 1.0 : 0.0, period->couponCount};
    const FLDayCount count =
        isRemaining ? flDayCount(settlement, period->end, basis) : flDayCount(period->start, settlement, basis);
    const double fraction = basis == FLBasis::actual ? static_cast<double>(count.days) / (period->end - period->start)
                                                     : count.years() * frequency;
    return FLCouponPosition {fraction, period->couponCount};
}

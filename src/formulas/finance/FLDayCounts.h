#pragma once

#include "ktlib/calendar/KTCalendar.h"

// How securities count the days between two dates, and the days of a year.
enum class FLBasis : std::int32_t {
    american30 = 0, // months of 30 days in a year of 360
    actual = 1,
    actualBy360 = 2,
    actualBy365 = 3,
    european30 = 4, // months of 30 days in a year of 360
};

struct FLDayCount {
    std::int32_t days = 0;
    double yearBasis = 0; // days of a year

    double years() const { return days / yearBasis; }
};

FLDayCount flDayCount(KTDate start, KTDate end, FLBasis);

// --- Coupons. They are paid once, twice or four times a year, so that the last one falls on the maturity, all on its
// day of the month or, where a month is too short, on the last day. A maturity on the last day of its month puts all
// coupons there.
std::int32_t flMonthsPerPeriod(std::int32_t frequency);

// Moves a date within its month to the day on which the reference has its coupons.
KTDate flKeepCouponDay(KTDate reference, KTDate);

// Returns the first coupon date after a day, or nullopt outside of the years 1 to 9999.
std::optional<KTDate> flNextCouponDate(KTDate settlement, KTDate maturity, std::int32_t monthsPerPeriod);

struct FLCouponPeriod {
    KTDate start = noDate; // the last coupon until the settlement
    KTDate end = noDate; // the next one after it
    std::int32_t couponCount = 0; // from the next one to the maturity; below 1 when that lies before the settlement
};

std::optional<FLCouponPeriod> flCouponPeriod(KTDate settlement, KTDate maturity, std::int32_t frequency);

enum class FLCouponPart { elapsed, remaining };

struct FLCouponPosition {
    double fraction = 0; // the part of the period before or after the settlement
    std::int32_t couponCount = 0;
};

std::optional<FLCouponPosition> flCouponPosition(
    KTDate settlement, KTDate maturity, std::int32_t frequency, FLBasis, FLCouponPart);

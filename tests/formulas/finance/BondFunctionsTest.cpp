/*
 * Checks the functions for day counts, coupon dates, prices and yields of securities. Formula
 * texts mostly go through a table to expected strings or, with expectNumbers, to numbers within a
 * margin; only the coupon periods are tested by calling flCouponPeriod directly. Fixed cases pin
 * single values and refusals, while two tests sweep many inputs for a rule instead: the periods
 * must join without gaps, and Yield must undo Price. The tests share no state and can run in any
 * order.
 */
#include "formulas/finance/FLDayCounts.h"
#include "formulas/finance/NumberCases.h"

TEST(BondFunctions, dayCounts)
{
    // By default an end on the 31st becomes the 30th only if the start counts as a 30th, as the
    // last of February does: 15 January to 31 March is 76 days, to 1 April in effect. With true it
    // always becomes the 30th, so 28 February to 31 March is 32. Basis 1 of YearFrac can average
    // year lengths: 2020 to 2023 gives (366 + 3 * 365) / 4 = 365.25. The 337 days from 1 March
    // 2020 are divided by 366, though no 29 February is among them.
    expectResults({
        {"DAYS360(#2011-01-31#, #2011-03-31#)", "60"},
        {"DAYS360(#2011-02-28#, #2011-03-31#)", "30"},
        {"DAYS360(#2011-01-15#, #2011-03-31#)", "76"},
        {"DAYS360(#2011-02-28#, #2011-03-31#, true)", "32"},
        {"DAYS360(#2011-02-01#, #2011-01-30#)", "-1"},
        {"DAYS360(CDate(0, 0, 0), #2011-01-30#)", "0"},
        {"Round(YearFrac(#2012-01-01#, #2012-07-30#), 8)", "0.58055556"},
        {"Round(YearFrac(#2012-07-30#, #2012-01-01#, 1), 8)", "0.57650273"}, // 211 of 366 days
        {"YearFrac(#2011-03-01#, #2012-03-01#, 1)", "1"},
        {"Round(YearFrac(#2020-02-29#, #2021-02-28#, 1) * 365.5, 8)", "365"}, // another day of the month
        {"YearFrac(#2001-03-01#, #2002-02-01#, 1) * 365", "337"},
        {"Round(YearFrac(#2020-03-01#, #2021-02-01#, 1) * 366, 8)", "337"},
        {"Round(YearFrac(#2020-03-01#, #2023-02-01#, 1) * 365.25, 8)", "1067"},
        {"Round(YearFrac(#2012-01-01#, #2012-07-30#, 3) * 365, 8)", "211"},
        {"YearFrac(#2012-01-01#, #2012-07-30#, 5)", "error: Argument #3 of 'YearFrac' is out of range. <5>"},
    });
}

TEST(BondFunctions, coupons)
{
    // The days add up: 71 since the last coupon and 110 to the next make the period of 181,
    // whereas basis 3 takes 365 / 2 = 182.5. A settlement on a coupon date already belongs to the
    // period that begins there. A maturity on the last day of its month puts the coupons on last
    // days too, so 29 February leads to 31 August. A frequency of 4.5 counts as 4.
    expectResults({
        {"CoupNCD(#2011-01-25#, #2011-11-15#, 2)", "#2011-05-15#"},
        {"CoupPCD(#2011-01-25#, #2011-11-15#, 2)", "#2010-11-15#"}, {"CoupNum(#2007-01-25#, #2008-11-15#, 2)", "4"},
        {"CoupDayBS(#2011-01-25#, #2011-11-15#, 2, 1)", "71"}, {"CoupDaysNC(#2011-01-25#, #2011-11-15#, 2, 1)", "110"},
        {"CoupDays(#2011-01-25#, #2011-11-15#, 2, 1)", "181"}, {"CoupDays(#2011-01-25#, #2011-11-15#, 2, 3)", "182.5"},
        {"CoupNCD(#2011-05-15#, #2011-11-15#, 2)", "#2011-11-15#"}, {"CoupDayBS(#2011-05-15#, #2011-11-15#, 2)", "0"},
        {"CoupNCD(#2020-08-30#, #2024-02-29#, 2)", "#2020-08-31#"},
        {"CoupPCD(#2021-05-01#, #2024-08-31#, 2)", "#2021-02-28#"}, {"CoupNum(#2020-01-01#, #2021-03-31#, 4.5)", "5"},
        {"CoupNum(#2020-01-01#, #2021-03-31#, 3)", "error: Argument #3 of 'CoupNum' is out of range. <3>"},
        {"CoupNum(#2020-01-01#, #2020-01-01#, 1)",
            "error: In 'CoupNum', argument #1 must be earlier than argument #2. <#2020-01-01#>"},
        {"CoupPCD(DateSerial(1, 1, 5), DateSerial(1, 3, 31), 2)",
            "error: Argument #3 of 'CoupPCD' is out of range. <2>"}, // it would lie before the calendar
    });
}

// Every day lies in one period, which begins with a coupon.
TEST(BondFunctions, couponPeriodOfAnyDay)
{
    // Lies more than two years past the latest maturity, so periods must also continue beyond the
    // last coupon.
    KTDate lastDay = YearMonthDayToDate(2027, 1, 1);
    for (KTDate maturity : {YearMonthDayToDate(2024, 2, 29), YearMonthDayToDate(2023, 2, 28),
             YearMonthDayToDate(2024, 8, 31), YearMonthDayToDate(2024, 8, 30), YearMonthDayToDate(2024, 11, 15)}) {
        for (std::int32_t frequency : {1, 2, 4}) {
            // There is no period before the first day, and noDate lets that day pass the check of
            // neighbours.
            KTDate next = noDate;
            for (KTDate day = YearMonthDayToDate(2019, 1, 1); day < lastDay; ++day) {
                FLCouponPeriod period = flCouponPeriod(day, maturity, frequency).value();
                ASSERT_TRUE(period.start <= day && day < period.end) << day;
                // Either the day is still in yesterday's period, with the same end, or a new
                // period starts exactly where that one ended. A gap or an overlap fails.
                ASSERT_TRUE(period.end == next || period.start == next || next == noDate) << day;
                next = period.end;
            }
        }
    }
}

TEST(BondFunctions, securities)
{
    // TBillPrice shows the pattern: 62 days at 0.09 take 100 * 0.09 * 62 / 360 = 1.55 off 100,
    // which leaves 98.45. TBillYield relates the same 1.55 to the price paid and so comes out
    // higher, at 0.091417.
    expectNumbers({
        {"DISC(#2007-01-25#, #2007-06-15#, 97.975, 100, 1)", 0.052420},
        {"IntRate(#2008-02-15#, #2008-05-15#, 1000000, 1014420, 2)", 0.05768},
        {"Received(#2008-02-15#, #2008-05-15#, 1000000, 0.0575, 2)", 1014584.654407},
        {"PriceDisc(#2008-02-16#, #2008-03-01#, 0.0525, 100, 2)", 99.795833},
        {"YieldDisc(#2008-02-16#, #2008-03-01#, 99.795, 100, 2)", 0.052823},
        {"PriceMat(#2008-02-15#, #2008-04-13#, #2007-11-11#, 0.061, 0.061, 0)", 99.984499},
        {"YieldMat(#2008-03-15#, #2008-11-03#, #2007-11-08#, 0.0625, 100.0123, 0)", 0.060954},
        {"TBillEq(#2008-03-31#, #2008-06-01#, 0.0914)", 0.094151},
        {"TBillPrice(#2008-03-31#, #2008-06-01#, 0.09)", 98.45},
        {"TBillYield(#2008-03-31#, #2008-06-01#, 98.45)", 0.091417},
        {"ACCRINT(#2008-03-01#, #2008-08-31#, #2008-05-01#, 0.1, 1000, 2, 0)", 16.666667},
        {"ACCRINTM(#2008-04-01#, #2008-06-15#, 0.1, 1000, 3)", 20.547945},
        {"ACCRINTM(#2008-04-01#, #2008-04-01#, 0.1, 1000)", 0},
    });
    // The bill runs 366 days, which is too long. In Received, ten years at 0.1 discount the whole
    // amount, so the divisor 1 - 0.1 * 10 is zero. DISC refuses the zero date that DAYS360
    // accepts.
    expectResults({
        {"TBillPrice(#2008-03-31#, #2009-04-01#, 0.09)",
            "error: Argument #2 of 'TBillPrice' is out of range. <#2009-04-01#>"},
        {"Received(#2008-02-15#, #2018-02-15#, 100, 0.1)",
            "error: Numeric overflow. <Received(#2008-02-15#, #2018-02-15#, 100, 0.1)>"},
        {"DISC(CDate(0, 0, 0), #2020-01-01#, 90, 100)",
            "error: Argument #1 of 'DISC' is out of range. <CDate(0, 0, 0)>"},
    });
}

// A bond that is bought for the equivalent yield brings what the bill brings: over half a year a coupon comes between.
TEST(BondFunctions, treasuryBillsOfMoreThanHalfAYear)
{
    // The first bill runs 182 days and still follows the simple formula. The second runs 304: its
    // price grows by half the yield at the coupon, then by simple interest for the remaining 304 /
    // 365 - 0.5 of a year, and must reach 100.
    expectNumbers({
        {"TBillEq(#2007-01-01#, #2007-07-02#, 0.09)", 365 * 0.09 / (360 - 0.09 * 182)},
        {"numbervar y := TBillEq(#2007-01-01#, #2007-11-01#, 0.09); "
         "TBillPrice(#2007-01-01#, #2007-11-01#, 0.09) * (1 + y / 2) * (1 + y * (304 / 365 - 0.5))",
            100},
    });
}

TEST(BondFunctions, bonds)
{
    // MDuration is Duration divided by one plus the yield per period: 5.993775 / 1.045 = 5.735670.
    // With no coupons everything is paid at maturity, so the duration is the full 3 years. In the
    // case without a yield, 117.5 is 100 + 2.5 + 3 * 5.
    expectNumbers({
        {"Price(#2008-02-15#, #2017-11-15#, 0.0575, 0.065, 100, 2, 0)", 94.634362},
        {"Yield(#2008-02-15#, #2016-11-15#, 0.0575, 95.04287, 100, 2, 0)", 0.065},
        // By these bases the whole period has elapsed, or more.
        {"Yield(#2021-08-29#, #2021-08-31#, 0.05, 99.9, 100, 2, 4)", 0.302693},
        {"Yield(#2021-08-30#, #2021-08-31#, 0.05, 99.9, 100, 2, 4)", 0.253837},
        {"Yield(#2021-08-27#, #2021-08-31#, 0.05, 99.9, 100, 2, 2)", 0.087891},
        {"Duration(#2008-01-01#, #2016-01-01#, 0.08, 0.09, 2, 1)", 5.993775},
        {"MDuration(#2008-01-01#, #2016-01-01#, 0.08, 0.09, 2, 1)", 5.735670},
        {"Duration(#2010-01-01#, #2013-01-01#, 0, 0, 1)", 3},
        {"OddFPrice(#2008-11-11#, #2021-03-01#, #2008-10-15#, #2009-03-01#, 0.0785, 0.0625, 100, 2, 1)", 113.597717},
        {"OddFYield(#2008-11-11#, #2021-03-01#, #2008-10-15#, #2009-03-01#, 0.0575, 84.5, 100, 2, 0)", 0.077246},
        {"OddLPrice(#2008-02-07#, #2008-06-15#, #2007-10-15#, 0.0375, 0.0405, 100, 2, 0)", 99.878286},
        {"OddLYield(#2008-04-20#, #2008-06-15#, #2007-12-24#, 0.0375, 99.875, 100, 2, 0)", 0.045192},
        // Without a yield it costs all that is still paid, half a coupon and three whole ones, less one day's interest.
        {"OddFPrice(#2010-04-02#, #2012-01-01#, #2010-04-01#, #2010-07-01#, 0.1, 0, 100, 2)", 117.5 - 5.0 / 180},
        // In months of 30 days, 30 August is the day on which the coupons of a maturity on 31 August fall.
        {"OddFPrice(#2010-05-03#, #2021-08-31#, #2010-04-01#, #2010-08-30#, 0.1, 0.06, 100, 2, 0)", 132.535535},
    });
    // A first coupon on 1 April does not fit the half-yearly dates that a maturity on 1 March
    // fixes. The negative redemption of Yield is reported as a failed search, not as an argument
    // out of range.
    expectResults({
        {"OddFPrice(#2008-11-11#, #2021-03-01#, #2008-10-15#, #2009-04-01#, 0.08, 0.06, 100, 2)",
            "error: Argument #4 of 'OddFPrice' is out of range. <#2009-04-01#>"},
        {"Duration(#2010-01-01#, #2013-01-01#, 0, 0, 0)", "error: Argument #5 of 'Duration' is out of range. <0>"},
        {"Price(#2008-02-15#, #2017-11-15#, 0.0575, 0.065, 0, 2)",
            "error: Argument #5 of 'Price' is out of range. <0>"},
        {"Yield(#2008-02-15#, #2016-11-15#, 0.0575, 95, -100, 2)",
            "error: The numeric method failed.  Try different parameter values. "
            "<Yield(#2008-02-15#, #2016-11-15#, 0.0575, 95, -100, 2)>"},
    });
}

TEST(BondFunctions, pricesGiveBackTheirYields)
{
    FLTableInterface table;
    // The first pair has one coupon left at frequencies 1 and 2 but two at 4, so both short and
    // longer plans occur. The last pair settles one day before a coupon on 31 August at
    // frequencies 2 and 4.
    for (std::string dates :
        {"#2010-05-20#, #2010-08-31#", "#2010-05-20#, #2011-01-31#", "#2010-08-30#, #2040-02-29#"}) {
        for (std::string yield : {"0", "0.0001", "0.07", "1.5"}) {
            for (std::string frequency : {"1", "2", "4"}) {
                for (std::string basis : {"0", "1", "2", "3", "4"}) {
                    // Both calls need the same redemption, frequency and basis, or the yield could
                    // not come back.
                    std::string end = ", 105, " + frequency + ", " + basis + ")";
                    std::string price = "Price(" + dates + ", 0.05, " + yield + end;
                    std::string back = "Yield(" + dates + ", 0.05, " + price + end;
                    // The comparison happens inside the formula, so an error from either function
                    // gives a text other than "true" and fails as well.
                    EXPECT_EQ(table.evaluate("Abs(" + back + " - " + yield + ") < 0.000001"), "true") << back;
                }
            }
        }
    }
}

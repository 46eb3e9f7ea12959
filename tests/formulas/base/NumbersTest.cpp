/*
 * Checks the arithmetic beneath formulas: rounding, sums that cancel out, conversion to integers
 * and dates, and random numbers. Numbers are held in hundredths, so the tests scale by 100 or use
 * values such as 700 for 7. Several cases have no exact binary form and show how much noise the
 * functions must even out without losing real small differences.
 */
#include "formulas/base/FLRandomGenerator.h"
#include "values/FLNumbers.h"

#include <limits>

TEST(Numbers, roundAtDecimals)
{
    // Rounding takes a half away from zero, so -2.5 gives -3. Truncating goes towards zero, and
    // away goes to the next step outwards: -2.1 becomes -3. Negative decimals round before the
    // point, so -2 makes 1200 of 1234.5678. Numbers with no digits left to drop must come back
    // unchanged.
    const struct {
        double number;
        int decimals;
        double rounded, truncated, away;
    } cases[] = {
        {2.5, 0, 3, 2, 3},
        {-2.5, 0, -3, -2, -3},
        {0.5, 0, 1, 0, 1},
        {1234.5678, -2, 1200, 1200, 1300},
        {1234.5678, 3, 1234.568, 1234.567, 1234.568},
        {1.005, 2, 1.01, 1, 1.01}, // stored just below the half
        {-2.1, 0, -2, -2, -3},
        {2.01, 1, 2, 2, 2.1},
        {45035996273704.97, 2, 45035996273704.97, 45035996273704.97, 45035996273704.97},
        {334.92395, 4, 334.924, 334.9239, 334.924},
        {338.4655, 4, 338.4655, 338.4655, 338.4655},
        {12345678901234.56, 2, 12345678901234.56, 12345678901234.56, 12345678901234.56},
        {1e300, 10, 1e300, 1e300, 1e300},
    };
    for (const auto& [number, decimals, rounded, truncated, away] : cases) {
        // The number is passed in hundredths, but decimals refers to the real number: 1234.5678
        // with -2 goes in as 123456.78 and comes out as 120000.
        EXPECT_DOUBLE_EQ(flRoundAt(number * 100, decimals), rounded * 100) << number;
        EXPECT_DOUBLE_EQ(flTruncateAt(number * 100, decimals), truncated * 100) << number;
        EXPECT_DOUBLE_EQ(flRoundAwayAt(number * 100, decimals), away * 100) << number;
    }
}

// Stocks that are used up, with up to six decimals. Nothing is left of them, and a little is a little.
TEST(Numbers, cancelOut)
{
    for (const int decimals : {3, 4, 6}) {
        // Turns whole units of the last decimal into hundredths: with 3 decimals one unit is
        // 0.001, or 0.1 in stored form, so the scale is 10.
        const double scale = std::pow(10, decimals - 2);
        // Keeps the exact sum in integers, against which the floating sum is compared.
        std::int64_t whole = 0;
        double sum = 0;
        auto add = [&](std::int64_t part) {
            whole += part;
            sum = AddNumbers(sum, static_cast<double>(part) / scale);
        };
        for (std::int64_t i = 1; i <= 500; ++i)
            add(i * 7919 % 100003);
        for (std::int64_t i = 1; i < 300; ++i) {
            add(-(i * 104729 % 50021));
            // Demands the very same double, not a close one, so errors cannot build up from step
            // to step.
            EXPECT_EQ(sum, static_cast<double>(whole) / scale);
        }
        // Takes away exactly what is left, which must give 0 and not a tiny rest.
        add(-whole);
        EXPECT_EQ(sum, 0) << decimals;
    }
    EXPECT_EQ(AddNumbers(1e13 + 1, -1e13), 1);
    // A real difference this small has to survive and not be taken for noise.
    EXPECT_EQ(AddNumbers(1 + 0x1p-40, -1), 0x1p-40);
    EXPECT_EQ(AddNumbers(100.0 / 3, 100.0 / 3), 200.0 / 3);
    EXPECT_TRUE(std::isinf(AddNumbers(1e308, 1e308)));
    EXPECT_TRUE(std::isnan(AddNumbers(std::numeric_limits<double>::quiet_NaN(), 1)));
}

TEST(Numbers, becomeIntegersOnlyWhenTheyFit)
{
    EXPECT_EQ(flWholeInt32(700), 7);
    // Noise just below 2300 still counts as 23.
    EXPECT_EQ(flWholeInt32(2299.9999999999995), 23);
    EXPECT_EQ(flWholeInt32(-214748364800), INT32_MIN);
    // 750 is 7.5 and not whole. The next two are 2147483648 and -2147483649, each one past the
    // range of an int32.
    for (double number : {750.0, 214748364800.0, -214748364900.0, 1e300, std::numeric_limits<double>::infinity(),
             std::numeric_limits<double>::quiet_NaN()})
        EXPECT_EQ(flWholeInt32(number), std::nullopt) << number;
    EXPECT_EQ(flToInt32(-2147483648.9), INT32_MIN);
}

TEST(Numbers, automationDatesBeforeTheirOriginCountForwards)
{
    // In an OLE date the sign belongs to the day alone and the fraction counts forwards from
    // midnight: -2.25 is a quarter of a day after day -2, so -1.75 on a linear scale.
    EXPECT_EQ(flOleDateToLinear(-2.25), -1.75);
    EXPECT_EQ(flLinearToOleDate(-1.75), -2.25);
    EXPECT_EQ(flOleDateToLinear(2.25), 2.25);
    EXPECT_FALSE(flCheckDayRange(std::numeric_limits<double>::quiet_NaN()));
}

TEST(RandomGenerator, repeatsItsSequenceForASeed)
{
    FLRandomGenerator a, b;
    a.seed(0); // as 1
    // Both seeds, 0 and -0.4, start the same sequence as 1.
    b.seed(-0.4);
    for (int i = 0; i < 1000; ++i) {
        double number = a.next();
        EXPECT_EQ(number, b.next());
        // value repeats the last number without moving on. If it did move on, a and b would drift
        // apart in the next round.
        EXPECT_EQ(number, a.value());
        EXPECT_TRUE(number >= 0 && number < 1);
    }
    FLRandomGenerator unseeded;
    EXPECT_GT(unseeded.next(), 0);
}

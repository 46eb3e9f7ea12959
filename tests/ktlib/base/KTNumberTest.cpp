/*
 * Checks the arithmetic that gives binary doubles the decimal values people expect, and the units
 * and rectangles of page layout. Fixed cases pin down the edges, while random ones are compared
 * with a round trip through printed digits. Sizes that do not fit their type are expected to stop
 * at its limit.
 */
#include "ktlib/base/KTNumber.h"

#include <random>

TEST(NormalizeNumber, makesDecimalFractionsEqual)
{
    EXPECT_EQ(NormalizeNumber(0.1 + 0.2), NormalizeNumber(0.3));
    // This is the largest double below 3; without rounding first, trunc would give 2.
    EXPECT_EQ(std::trunc(NormalizeNumber(2.9999999999999996)), 3);
    EXPECT_EQ(NormalizeNumber(123456789012.3456), 123456789012.346); // 15 digits
    EXPECT_EQ(NormalizeNumber(1234567890123456), 1234567890123456); // an id or a large amount
    // Negative zero equals zero, so only the sign bit tells them apart.
    EXPECT_FALSE(std::signbit(NormalizeNumber(-0.0)));
    EXPECT_EQ(NormalizeNumber(-std::numeric_limits<double>::infinity()), -std::numeric_limits<double>::infinity());
    EXPECT_TRUE(std::isnan(NormalizeNumber(std::numeric_limits<double>::quiet_NaN())));
}

TEST(NormalizeNumber, roundsTo15DigitsAndChangesNothingTheSecondTime)
{
    std::mt19937_64 random(7);
    for (int i = 0; i < 200000; ++i) {
        // Random bits reach every magnitude, but also infinities and NaN, and NaN would fail the
        // check since it does not equal itself.
        auto number = std::bit_cast<double>(random());
        if (std::isfinite(number)) {
            double once = NormalizeNumber(number);
            ASSERT_EQ(NormalizeNumber(once), once) << number;
        }
    }
    for (int i = 0; i < 200000; ++i) {
        double number = static_cast<double>(static_cast<std::int64_t>(random())) / std::pow(10, random() % 26);
        char digits[40];
        // One digit before the point and 14 after it make 15. From 1e15 up the number is expected
        // back unchanged, as whole numbers there have more digits than that.
        std::snprintf(digits, sizeof digits, "%.14e", number);
        double once = NormalizeNumber(number);
        ASSERT_EQ(once, std::fabs(number) < 1e15 ? std::strtod(digits, nullptr) : number) << number;
        ASSERT_EQ(NormalizeNumber(once), once) << number;
    }
    // Rounded to 15 digits this would be 1.79769313486232e308, which is more than a double can
    // hold.
    double largest = std::numeric_limits<double>::max();
    EXPECT_EQ(NormalizeNumber(NormalizeNumber(largest)), NormalizeNumber(largest));
}

TEST(HundredthsToNumber, givesWholeNumbersOf16DigitsBack)
{
    // The products are beyond 2^53 and already rounded: near 4.1e17 doubles lie 64 apart.
    for (const double number : {4111111111111111.0, 4111111111111113.0, 1000000000000001.0, 5764607523034229.0, -7.0})
        EXPECT_EQ(HundredthsToNumber(number * 100), number);
    EXPECT_EQ(HundredthsToNumber(1234567890123456), 12345678901234.56);
}

TEST(Currency, convertsFontSizes)
{
    // A point is 10000 units or 20 twips, so one twip is 500 units. Halves round away from zero on
    // both sides.
    EXPECT_EQ(CyToTwips(105000), 210); // 10.5 points
    EXPECT_EQ(CyToTwips(250), 1); // half a twip
    EXPECT_EQ(CyToTwips(-250), -1);
    EXPECT_EQ(CyToTwips(249), 0);
    EXPECT_EQ(CyToTwips(INT64_MAX), INT32_MAX);
    EXPECT_EQ(TwipsToCy(210), 105000);
}

TEST(TwipRect, staysWithinItsLimits)
{
    TwipRect page {0, 0, 100, 200};
    // The right and bottom edges lie outside: 199 is the last row of 200, and column 100 is no
    // longer in.
    EXPECT_TRUE(page.contains({0, 199}));
    EXPECT_FALSE(page.contains({100, 0}));
    EXPECT_EQ(page.unionWith({}), page);
    EXPECT_EQ(page.intersectionWith({50, 50, 300, 300}), (TwipRect {50, 50, 100, 200}));
    EXPECT_TRUE(page.intersectionWith({100, 0, 300, 300}).isEmpty());
    EXPECT_EQ(page.offsetBy(INT32_MAX, 0).right, INT32_MAX);
    // The true width, 2^32 - 1, does not fit.
    EXPECT_EQ((TwipRect {INT32_MIN, 0, INT32_MAX, 1}).width(), INT32_MAX);
}

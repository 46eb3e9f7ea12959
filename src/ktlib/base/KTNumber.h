#pragma once

#include "ktlib/base/Geometry.h"

// The number rounded to 15 significant digits, so that 0.1 + 0.2 equals 0.3 and 2.9999999999999996 truncates to 3.
// Callers normalise once and then compare exactly, truncate or round. -0 becomes 0. Numbers with 16 digits before the
// point stay as they are: those are ids or large amounts, not noise.
double NormalizeNumber(double);

double RoundSum(double sum, double largest); // for AddNumbers

// The sum of two decimals, which are rarely exact as doubles: adding -0.704 and -0.496 to 1.2 gives 0 and not -1e-16. A
// sum that lies beside a decimal of 14 digits, no further away than such inexact numbers lead, is that decimal.
// Fractions such as 1/3 are added as they are.
inline double AddNumbers(double a, double b)
{
    const double sum = a + b;
    constexpr double removesFraction = 0x1.8p52;
    const bool isWhole = sum + removesFraction - removesFraction == sum;
    return isWhole ? sum : RoundSum(sum, std::max({std::fabs(a), std::fabs(b), std::fabs(sum)}));
}

// The number that a value in hundredths stands for. Hundredths of a whole number with 16 digits are only near it, so a
// division alone could give its neighbour.
double HundredthsToNumber(double);

// Font sizes as currency values hold them: points times 10000.
Twips CyToTwips(std::int64_t currency);
std::int64_t TwipsToCy(Twips);

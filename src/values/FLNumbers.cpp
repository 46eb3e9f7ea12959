#include "values/FLNumbers.h"

// Powers of ten are exact as doubles up to the 22nd, those of a tenth are not; so decimals behind the second are
// reached by multiplying and left by dividing.
template <typename Rounding>
static double atDecimals(double hundredths, int decimals, Rounding round)
{
    const double number = HundredthsToNumber(hundredths);
    if (decimals >= 0 && number == std::trunc(number))
        return hundredths;
    double power = 1;
    for (int i = std::abs(decimals - 2); i > 0; --i)
        power *= 10;
    const double scaled = decimals > 2 ? hundredths * power : hundredths / power;
    constexpr double whole = 4503599627370496; // from 2^52 on there are no fractions
    if (!(std::fabs(scaled) < whole))
        return hundredths;
    return decimals > 2 ? round(scaled) / power : round(scaled) * power;
}

// Scaling leaves noise after the 15th digit: 338.4655 becomes 3384655.0000000005. Longer numbers use those digits.
static double withoutNoise(double number, double limit = 1e15)
{
    return std::fabs(number) < limit ? NormalizeNumber(number) : number;
}

double flRoundAt(double hundredths, int decimals)
{
    constexpr double firstWithoutHalves = 1e14; // in 15 digits
    return atDecimals(
        hundredths, decimals, [](double number) { return flRoundToWhole(withoutNoise(number, firstWithoutHalves)); });
}

double flTruncateAt(double hundredths, int decimals)
{
    return atDecimals(hundredths, decimals, [](double number) { return std::trunc(withoutNoise(number)); });
}

double flRoundAwayAt(double hundredths, int decimals)
{
    return atDecimals(hundredths, decimals, [](double number) {
        number = withoutNoise(number);
        return number < 0 ? std::floor(number) : std::ceil(number);
    });
}

double flOleDateToLinear(double date) { return date < 0 ? 2 * std::ceil(date) - date : date; }

double flLinearToOleDate(double days) { return days < 0 ? 2 * std::floor(days) - days : days; }

bool flCheckDayRange(double days) { return std::fabs(days) <= 3615897; }

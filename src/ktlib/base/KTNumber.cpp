#include "ktlib/base/KTNumber.h"

#include <charconv>

// Exact as doubles, so that a whole number of 15 digits divided by one of them is the decimal fraction itself.
static constexpr double powersOfTen[] = {1e0, 1e1, 1e2, 1e3, 1e4, 1e5, 1e6, 1e7, 1e8, 1e9, 1e10, 1e11, 1e12, 1e13, 1e14,
    1e15, 1e16, 1e17, 1e18, 1e19, 1e20, 1e21, 1e22};

static double roundByText(double number)
{
    char digits[32];
    auto end = std::to_chars(digits, digits + sizeof digits, number, std::chars_format::scientific, 14).ptr;
    double rounded = 0;
    // The very largest numbers would round beyond what a double holds.
    return std::from_chars(digits, end, rounded).ec == std::errc() ? rounded : number;
}

double NormalizeNumber(double number)
{
    if (number == 0 || !std::isfinite(number))
        return number + 0.0; // turns -0 into 0
    const double magnitude = std::fabs(number);
    if (magnitude >= 1e15 || number == std::trunc(number))
        return number;
    if (magnitude < 1e-7)
        return roundByText(number);

    // Moves the point behind the 15th digit.
    auto power = std::ranges::partition_point(powersOfTen, [=](double one) { return magnitude * one < 1e14; });
    const double moved = magnitude * *power;
    const double rounded = std::round(moved); // whatever way of rounding the host has set
    // The product itself was rounded, so it can't decide on halves.
    const bool isClear = std::fabs(moved - rounded) < 0.4;
    return isClear ? std::copysign(rounded / *power, number) : roundByText(number);
}

double RoundSum(double sum, double largest)
{
    auto power = std::ranges::partition_point(powersOfTen, [=](double one) { return largest * one < 1e13; });
    if (power == std::end(powersOfTen) || !std::isfinite(sum))
        return sum;
    const double rounded = std::round(sum * *power) / *power;
    constexpr double mostNoise = 2 * std::numeric_limits<double>::epsilon(); // half of one each from a, b and the sum
    return std::fabs(rounded - sum) <= mostNoise * largest ? rounded : sum;
}

// Divides to the nearest, halves away from zero.
static std::int64_t divide(std::int64_t number, std::int64_t by)
{
    const std::int64_t half = number < 0 ? -by / 2 : by / 2;
    return number / by + (number % by + half) / by;
}

double HundredthsToNumber(double hundredths)
{
    constexpr double exactBelow = 9007199254740992; // 2^53
    constexpr double limit = 9e18; // what the division below can hold
    const double magnitude = std::fabs(hundredths);
    if (magnitude >= exactBelow && magnitude < limit) {
        const auto whole = static_cast<double>(divide(static_cast<std::int64_t>(magnitude), 100));
        if (whole * 100 == magnitude)
            return std::copysign(whole, hundredths);
    }
    return hundredths / 100;
}

static constexpr std::int64_t currencyPerTwip = 10000 / 20;

Twips CyToTwips(std::int64_t currency)
{
    return static_cast<Twips>(std::clamp<std::int64_t>(divide(currency, currencyPerTwip), INT32_MIN, INT32_MAX));
}

std::int64_t TwipsToCy(Twips twips) { return twips * currencyPerTwip; }

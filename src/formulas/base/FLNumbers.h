#pragma once

#include <cmath>
#include <cstdint>
#include <optional>

// The arithmetic that operators and functions share. "Hundredths" are numbers as formulas hold them: 5 is 500.0.

// --- Whole numbers of any kind of double

// Halves go away from zero, and so does what lies below one half by no more than the noise of earlier steps.
inline double flRoundToWhole(double number)
{
    constexpr double half = 0.5000000001;
    if (number == std::trunc(number)) // all from 2^52 on, where adding a half would change the number
        return number;
    return std::trunc(number > 0 ? number + half : number - half);
}

// The whole part, none when it doesn't fit (or isn't a number).
inline std::optional<std::int32_t> flToInt32(double number)
{
    if (number > -2147483649.0 && number < 2147483648.0)
        return static_cast<std::int32_t>(number);
    return {};
}

// --- Hundredths

inline double flFromHundredths(double hundredths) { return hundredths * 0.01; }

inline double flTimes100(double number) { return number * 100; }

// The number itself when it is whole.
inline std::optional<double> flWholeNumber(double hundredths)
{
    double number = flFromHundredths(hundredths);
    return number == std::trunc(number) ? std::optional(number) : std::nullopt;
}

// The number itself when it is whole and fits.
inline std::optional<std::int32_t> flWholeInt32(double hundredths)
{
    std::optional<double> number = flWholeNumber(hundredths);
    return number ? flToInt32(*number) : std::nullopt;
}

// At a number of decimals, which may be negative: -2 keeps whole hundreds.
double flRoundAt(double hundredths, int decimals); // as flRoundToWhole
double flTruncateAt(double hundredths, int decimals); // towards zero
double flRoundAwayAt(double hundredths, int decimals); // away from zero

// --- Days with a fraction

// An automation date before its origin has a fraction that counts forwards: -2.25 is two days before it, at 06:00.
// The linear count of that moment is -1.75.
double flOleDateToLinear(double);
double flLinearToOleDate(double);
// Whether days can be added to a date at all without leaving the calendar.
bool flCheckDayRange(double days);

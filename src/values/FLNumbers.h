#pragma once

#include "ktlib/base/KTNumber.h"

// Arithmetic that operators and functions share. Formulas hold numbers in hundredths: 5 is stored as 500.0.

// --- Rounding to whole numbers

// Rounds halves away from zero, including values that miss one half only by floating-point noise.
inline double flRoundToWhole(double number)
{
    constexpr double half = 0.5000000001;
    if (number == std::trunc(number)) // includes everything from 2^52 on, where adding a half changes the number
        return number;
    return std::trunc(number > 0 ? number + half : number - half);
}

// Returns the whole part, or nothing when it is out of range or NaN.
inline std::optional<std::int32_t> flToInt32(double number)
{
    if (number > -2147483649.0 && number < 2147483648.0)
        return static_cast<std::int32_t>(number);
    return {};
}

// --- Hundredths

// Dividing is exact for whole numbers, whatever way of rounding the host has set; multiplying by 0.01 isn't.
inline double flFromHundredths(double hundredths) { return hundredths / 100; }

// The number for everything that makes whole ones of fractions. Calculations leave noise behind the 15th digit, and 8
// hours must not become 7 because they are 7.999999999999999.
inline double flWithoutNoise(double hundredths) { return NormalizeNumber(flFromHundredths(hundredths)); }

inline double flTimes100(double number) { return number * 100; }

// Returns the number if it has no fraction.
inline std::optional<double> flWholeNumber(double hundredths)
{
    const double number = flWithoutNoise(hundredths);
    return number == std::trunc(number) ? std::optional(number) : std::nullopt;
}

// Returns the number if it has no fraction and fits 32 bits.
inline std::optional<std::int32_t> flWholeInt32(double hundredths)
{
    if (std::fabs(hundredths) < 100.0 * INT32_MAX) { // nearly all are whole, and integers are divided in less time
        const auto units = static_cast<std::int64_t>(hundredths);
        if (units == hundredths && units % 100 == 0)
            return static_cast<std::int32_t>(units / 100);
    }
    std::optional<double> number = flWholeNumber(hundredths);
    return number ? flToInt32(*number) : std::nullopt;
}

// These round to a number of decimals, which may be negative: -2 keeps whole hundreds.
double flRoundAt(double hundredths, int decimals); // as flRoundToWhole
double flTruncateAt(double hundredths, int decimals); // towards zero
double flRoundAwayAt(double hundredths, int decimals); // away from zero

// --- Days with a fraction

// An automation date before its origin has a fraction that counts forwards: -2.25 is two days before it, at 06:00.
// The linear count of that moment is -1.75.
double flOleDateToLinear(double);
// Returns whether this many days can be added to any date without leaving the calendar.
bool flCheckDayRange(double days);

// --- For designers
double flLinearToOleDate(double); // the reverse of flOleDateToLinear

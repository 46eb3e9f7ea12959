#pragma once

#include "ktlib/base/Geometry.h"

// The number rounded to 15 significant digits, so that 0.1 + 0.2 equals 0.3 and 2.9999999999999996 truncates to 3.
// Callers normalise once and then compare exactly, truncate or round. -0 becomes 0. Numbers with 16 digits before the
// point stay as they are: those are ids or large amounts, not noise.
double NormalizeNumber(double);

// The number that a value in hundredths stands for. Hundredths of a whole number with 16 digits are only near it, so a
// division alone could give its neighbour.
double HundredthsToNumber(double);

// Font sizes as currency values hold them: points times 10000.
Twips CyToTwips(std::int64_t currency);
std::int64_t TwipsToCy(Twips);

#pragma once

#include "ktlib/base/Geometry.h"

#include <algorithm>

// The farthest place in a section that a file may name: a thousand pages down. An object farther away would only cost
// time and space.
constexpr Twips farthestStoredPlace = 1000 * 11 * 1440;
constexpr bool isPlausible(Twips place) { return place >= -farthestStoredPlace && place <= farthestStoredPlace; }

// Sums and differences of stored lengths are made in 64 bits; a result that doesn't fit is clamped.
constexpr Twips toTwips(std::int64_t length)
{
    return static_cast<Twips>(std::clamp<std::int64_t>(length, INT32_MIN, INT32_MAX));
}

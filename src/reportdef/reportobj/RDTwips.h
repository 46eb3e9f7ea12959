#pragma once

#include "ktlib/base/Geometry.h"

// Sums and differences of stored lengths are made in 64 bits; a result that doesn't fit is clamped.
constexpr Twips toTwips(std::int64_t length)
{
    return static_cast<Twips>(std::clamp<std::int64_t>(length, INT32_MIN, INT32_MAX));
}

// The greatest height of a section, and the greatest extent of an object and distance from its section's corner: 296
// metres. Sums of a few such lengths fit, and no report asks for millions of pages with one object.
inline constexpr Twips farthestReach = 1 << 24;

constexpr Twips limitReach(Twips length) { return std::clamp(length, -farthestReach, farthestReach); }

#pragma once

#include "ktlib/base/Geometry.h"

#include <algorithm>

// Sums and differences of stored lengths are made in 64 bits; a result that doesn't fit is clamped.
constexpr Twips toTwips(std::int64_t length)
{
    return static_cast<Twips>(std::clamp<std::int64_t>(length, INT32_MIN, INT32_MAX));
}

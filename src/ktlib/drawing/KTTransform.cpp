/*
 * Works out the device units per twip for each axis, as a reduced fraction whose parts are
 * positive and fit into 32 bits.
 */
#include "ktlib/drawing/KTTransform.h"

#include <numeric>

namespace {

// Magnifications come from outside; one that makes no sense counts as 1:1.
KTRatio ratioOf(std::int64_t dpi, KTRatio magnification)
{
    if (magnification.numerator <= 0 || magnification.denominator <= 0)
        magnification = {};
    // For 96 dpi at 3:2 this gives 288/2880, reduced to 1/10.
    std::int64_t units = std::max<std::int64_t>(dpi, 1) * magnification.numerator;
    std::int64_t twips = std::int64_t {1440} * magnification.denominator;
    const std::int64_t divisor = std::gcd(units, twips);
    units /= divisor;
    twips /= divisor;
    // Halving both parts roughly keeps the ratio, and the minimum of 1 keeps either from becoming
    // 0.
    while (units > INT32_MAX || twips > INT32_MAX) {
        units = std::max<std::int64_t>(units / 2, 1);
        twips = std::max<std::int64_t>(twips / 2, 1);
    }
    return {static_cast<std::int32_t>(units), static_cast<std::int32_t>(twips)};
}

} // namespace

KTTransform::KTTransform(std::int32_t horizontalDpi, std::int32_t verticalDpi, KTRatio magnification)
    : m_horizontal(ratioOf(horizontalDpi, magnification))
    , m_vertical(ratioOf(verticalDpi, magnification))
{
}

#pragma once

#include "ktlib/base/Geometry.h"
#include "platform/drawing/Geometry.h"

// numerator / denominator
struct KTRatio {
    std::int32_t numerator = 1;
    std::int32_t denominator = 1;
    bool operator==(const KTRatio&) const = default;

    std::int32_t apply(std::int32_t value) const
    {
        // Pages are drawn at 720 units for 1440 twips. With constants, the compiler does without a division.
        constexpr KTRatio usual {1, 2};
        if (*this == usual)
            return plat::mulDiv(value, usual.numerator, usual.denominator);
        return plat::mulDiv(value, numerator, denominator);
    }
    std::int32_t invert(std::int32_t value) const { return plat::mulDiv(value, denominator, numerator); }
};

// Maps twips to device units. Results are rounded to the nearest unit, halves away from zero.
class KTTransform {
public:
    KTTransform() = default;
    KTTransform(std::int32_t horizontalDpi, std::int32_t verticalDpi, KTRatio magnification);

    void setOffset(TwipPoint offset) { m_offset = offset; } // added to every position
    TwipPoint getOffset() const { return m_offset; }

    std::int32_t mapX(Twips x) const { return m_horizontal.apply(sum(x, m_offset.x)); }
    std::int32_t mapY(Twips y) const { return m_vertical.apply(sum(y, m_offset.y)); }
    std::int32_t mapXNoOffset(Twips x) const { return m_horizontal.apply(x); }
    std::int32_t mapYNoOffset(Twips y) const { return m_vertical.apply(y); }

    Twips unmapX(std::int32_t x) const { return sum(m_horizontal.invert(x), -std::int64_t {m_offset.x}); }
    Twips unmapY(std::int32_t y) const { return sum(m_vertical.invert(y), -std::int64_t {m_offset.y}); }
    Twips unmapXNoOffset(std::int32_t x) const { return m_horizontal.invert(x); }
    Twips unmapYNoOffset(std::int32_t y) const { return m_vertical.invert(y); }

    // Device units per twip.
    KTRatio getHorizontalRatio() const { return m_horizontal; }

private:
    // Adds with saturation.
    static Twips sum(Twips a, std::int64_t b)
    {
        return static_cast<Twips>(std::clamp<std::int64_t>(a + b, INT32_MIN, INT32_MAX));
    }

    KTRatio m_horizontal;
    KTRatio m_vertical;
    TwipPoint m_offset;
};

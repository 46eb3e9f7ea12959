#include "ktlib/base/Geometry.h"

static Twips saturate(std::int64_t value)
{
    return static_cast<Twips>(std::clamp<std::int64_t>(value, INT32_MIN, INT32_MAX));
}

Twips TwipRect::width() const { return saturate(std::int64_t {right} - left); }

Twips TwipRect::height() const { return saturate(std::int64_t {bottom} - top); }

bool TwipRect::contains(TwipPoint point) const
{
    return point.x >= left && point.x < right && point.y >= top && point.y < bottom;
}

TwipRect TwipRect::unionWith(const TwipRect& other) const
{
    if (isEmpty())
        return other;
    if (other.isEmpty())
        return *this;
    return {std::min(left, other.left), std::min(top, other.top), std::max(right, other.right),
        std::max(bottom, other.bottom)};
}

TwipRect TwipRect::intersectionWith(const TwipRect& other) const
{
    const TwipRect common {std::max(left, other.left), std::max(top, other.top), std::min(right, other.right),
        std::min(bottom, other.bottom)};
    return common.isEmpty() ? TwipRect() : common;
}

TwipRect TwipRect::offsetBy(Twips x, Twips y) const
{
    return {saturate(std::int64_t {left} + x), saturate(std::int64_t {top} + y), saturate(std::int64_t {right} + x),
        saturate(std::int64_t {bottom} + y)};
}

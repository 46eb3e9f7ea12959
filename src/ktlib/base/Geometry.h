#pragma once

// A length of 1/1440 inch.
using Twips = std::int32_t;

inline constexpr Twips notSet = INT32_MIN; // 0x80000000

struct TwipPoint {
    Twips x = 0;
    Twips y = 0;
    bool operator==(const TwipPoint&) const = default;
};

struct TwipSize {
    Twips width = 0;
    Twips height = 0;
    bool operator==(const TwipSize&) const = default;
};

// The right and the bottom edge lie outside.
struct TwipRect {
    Twips left = 0;
    Twips top = 0;
    Twips right = 0;
    Twips bottom = 0;
    bool operator==(const TwipRect&) const = default;

    // Lengths and places that don't fit stay at the limit.
    Twips width() const { return saturate(std::int64_t {right} - left); }
    Twips height() const { return saturate(std::int64_t {bottom} - top); }
    TwipRect offsetBy(Twips x, Twips y) const
    {
        return {saturate(std::int64_t {left} + x), saturate(std::int64_t {top} + y), saturate(std::int64_t {right} + x),
            saturate(std::int64_t {bottom} + y)};
    }

    bool isEmpty() const { return right <= left || bottom <= top; }
    bool contains(TwipPoint point) const
    {
        return point.x >= left && point.x < right && point.y >= top && point.y < bottom;
    }
    TwipRect intersectionWith(const TwipRect& other) const
    {
        const TwipRect common {std::max(left, other.left), std::max(top, other.top), std::min(right, other.right),
            std::min(bottom, other.bottom)};
        return common.isEmpty() ? TwipRect() : common;
    }
    // An empty rectangle adds nothing.
    TwipRect unionWith(const TwipRect& other) const
    {
        if (isEmpty())
            return other;
        if (other.isEmpty())
            return *this;
        return {std::min(left, other.left), std::min(top, other.top), std::max(right, other.right),
            std::max(bottom, other.bottom)};
    }

private:
    static Twips saturate(std::int64_t value)
    {
        return static_cast<Twips>(std::clamp<std::int64_t>(value, INT32_MIN, INT32_MAX));
    }
};

#pragma once

#include <cstdint>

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

    Twips width() const;
    Twips height() const;
    bool isEmpty() const { return right <= left || bottom <= top; }
    bool contains(TwipPoint) const;

    TwipRect unionWith(const TwipRect&) const; // an empty rectangle adds nothing
    TwipRect intersectionWith(const TwipRect&) const;
    TwipRect offsetBy(Twips x, Twips y) const; // sums that don't fit stay at the limit
};

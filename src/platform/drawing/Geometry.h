#pragma once

// Points, sizes and rectangles in device units.
namespace plat {

// All pages are measured and drawn at this resolution. Half a point is 5 units, so the usual sizes of fonts are exact.
inline constexpr std::int32_t pageUnitsPerInch = 720;

struct Point {
    std::int32_t x = 0;
    std::int32_t y = 0;
    bool operator==(const Point&) const = default;
};

struct Size {
    std::int32_t width = 0;
    std::int32_t height = 0;
    bool operator==(const Size&) const = default;
};

// The right and the bottom edge lie outside.
struct Rect {
    std::int32_t left = 0;
    std::int32_t top = 0;
    std::int32_t right = 0;
    std::int32_t bottom = 0;

    std::int32_t width() const { return right - left; }
    std::int32_t height() const { return bottom - top; }
    bool isEmpty() const { return right <= left || bottom <= top; }
    bool operator==(const Rect&) const = default;
};

// 0x00BBGGRR
using Colour = std::uint32_t;

// From 0 to 255.
constexpr double getBrightness(Colour colour)
{
    return 0.3 * (colour & 0xFF) + 0.59 * (colour >> 8 & 0xFF) + 0.11 * (colour >> 16 & 0xFF);
}

constexpr Colour colourOf(std::uint8_t red, std::uint8_t green, std::uint8_t blue)
{
    return static_cast<Colour>(red) | static_cast<Colour>(green) << 8 | static_cast<Colour>(blue) << 16;
}

// a * b / c through 64 bits, rounded to nearest with halves away from zero. Returns -1 for a divisor of 0 and for a
// result that doesn't fit.
constexpr std::int32_t mulDiv(std::int32_t a, std::int32_t b, std::int32_t c)
{
    if (c == 0)
        return -1;
    std::int64_t product = static_cast<std::int64_t>(a) * b;
    std::int64_t divisor = c;
    if (divisor < 0) {
        product = -product;
        divisor = -divisor;
    }
    const std::int64_t result = (product + (product < 0 ? -divisor : divisor) / 2) / divisor;
    return result < INT32_MIN || result > INT32_MAX ? -1 : static_cast<std::int32_t>(result);
}

} // namespace plat

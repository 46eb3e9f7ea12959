#include "platform/pictures/MetafileValues.h"

#include "platform/locale/CodePages.h"
#include "platform/pictures/PackedBitmap.h"

namespace plat {

Pen makePen(std::uint32_t style, std::int32_t width, Colour colour)
{
    constexpr std::uint32_t styleMask = 0xF, none = 5, insideFrame = 6;
    constexpr std::uint32_t squareEnd = 0x100, flatEnd = 0x200, bevelled = 0x1000, sharp = 0x2000;
    Pen pen {.width = std::abs(std::max(width, -INT32_MAX)), .colour = colour & 0xFFFFFF};
    const std::uint32_t line = style & styleMask;
    if (line == none)
        pen.style = PenStyle::none;
    else if (line < none)
        pen.style = static_cast<PenStyle>(line); // solid, dash, dot, dashDot, dashDotDot
    else if (line != insideFrame)
        pen.style = PenStyle::dot; // patterns of its own
    if (style & squareEnd)
        pen.end = PenEnd::square;
    else if (style & flatEnd)
        pen.end = PenEnd::flat;
    if (style & bevelled)
        pen.corner = PenCorner::bevelled;
    else if (style & sharp)
        pen.corner = PenCorner::sharp;
    return pen;
}

Brush makeBrush(std::uint32_t style, Colour colour, std::uint32_t hatch)
{
    constexpr std::uint32_t hollow = 1, hatched = 2;
    constexpr std::uint32_t hatches = 6;
    Brush brush {.colour = colour & 0xFFFFFF};
    if (style == hollow)
        brush.style = BrushStyle::hollow;
    if (style == hatched && hatch < hatches) {
        brush.style = BrushStyle::hatched;
        brush.hatch = static_cast<Hatch>(hatch);
    }
    return brush;
}

Brush makePatternBrush(const PackedBitmap& packed)
{
    auto pattern = std::make_shared<Bitmap>(packed.toBitmap());
    if (pattern->isEmpty())
        return {.style = BrushStyle::hollow};
    return {.style = BrushStyle::pattern, .pattern = std::move(pattern)};
}

std::u16string decodeNarrow(std::string_view text, std::uint8_t characterSet)
{
    struct Entry {
        std::uint8_t characterSet;
        CodePage page;
    };
    static constexpr Entry pages[] = {{0, 1252}, {128, 932}, {129, 949}, {134, 936}, {136, 950}, {161, 1253},
        {162, 1254}, {163, 1258}, {177, 1255}, {178, 1256}, {186, 1257}, {204, 1251}, {222, 874}, {238, 1250}};

    if (characterSet == symbolCharacterSet) {
        std::u16string places; // in the font, not characters
        for (const char place : text)
            places += static_cast<char16_t>(static_cast<std::uint8_t>(place));
        return places;
    }
    const Entry* entry = std::ranges::find(pages, characterSet, &Entry::characterSet);
    return fromNarrow(text, entry == std::end(pages) ? ansiPage : entry->page);
}

Rect toSource(PathPoint corner, PathPoint size)
{
    auto pixel = [](double value) { return static_cast<std::int32_t>(std::clamp(value, -1e8, 1e8)); };
    const double right = corner.x + size.x;
    const double bottom = corner.y + size.y;
    return {pixel(std::min(corner.x, right)), pixel(std::min(corner.y, bottom)), pixel(std::max(corner.x, right)),
        pixel(std::max(corner.y, bottom))};
}

void makeTransparent(Bitmap& bitmap, Colour colour)
{
    const std::uint32_t hidden = (colour & 0xFF) << 16 | (colour & 0xFF00) | (colour >> 16 & 0xFF);
    bitmap.hasOpacity = true;
    for (std::uint32_t& pixel : bitmap.pixels) {
        if ((pixel & 0xFFFFFF) == hidden)
            pixel = 0;
    }
}

void applyMask(Bitmap& bitmap, const Bitmap& mask, double left, double top)
{
    bitmap.hasOpacity = true;
    for (std::int32_t y = 0; y < bitmap.height; ++y) {
        const double maskY = y + top;
        for (std::int32_t x = 0; x < bitmap.width; ++x) {
            const double maskX = x + left;
            const bool inside = maskX >= 0 && maskY >= 0 && maskX < mask.width && maskY < mask.height;
            if (!inside || !(mask.row(static_cast<std::int32_t>(maskY))[static_cast<std::size_t>(maskX)] & 0xFFFFFF))
                bitmap.row(y)[static_cast<std::size_t>(x)] = 0;
        }
    }
}

void applyOpacity(Bitmap& bitmap, std::uint32_t opacity, const PackedBitmap* ofPixels)
{
    bitmap.hasOpacity = true;
    const bool hasOwn = ofPixels && ofPixels->bitsPerPixel == 32;
    const std::size_t width = static_cast<std::size_t>(bitmap.width);
    for (std::size_t i = 0; i < bitmap.pixels.size(); ++i) {
        std::uint32_t& pixel = bitmap.pixels[i];
        std::uint32_t own = 255;
        if (hasOwn) {
            std::size_t row = i / width;
            if (!ofPixels->topRowFirst)
                row = static_cast<std::size_t>(bitmap.height) - 1 - row;
            own = std::to_integer<std::uint32_t>(ofPixels->bits[4 * (row * width + i % width) + 3]);
        }
        // The stored colours were multiplied by it.
        auto plain = [own](std::uint32_t colour) { return own ? std::min(colour * 255 / own, 255U) : 0; };
        pixel = own * opacity / 255 << 24 | plain(pixel >> 16 & 255) << 16 | plain(pixel >> 8 & 255) << 8
            | plain(pixel & 255);
    }
}

} // namespace plat

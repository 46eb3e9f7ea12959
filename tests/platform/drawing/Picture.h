/*
 * Makes white bitmaps to draw on and turns the result into lines of text, which tests can compare
 * as strings and print.
 */
#pragma once

#include "platform/drawing/Surface.h"

#include <string>

namespace plat {

inline Bitmap whiteBitmap(std::int32_t width, std::int32_t height)
{
    Bitmap bitmap;
    bitmap.width = width;
    bitmap.height = height;
    // The cast comes before the multiplication, so the product is computed in size_t and not in 32
    // bits.
    bitmap.pixels.assign(static_cast<std::size_t>(width) * height, 0x00FFFFFF);
    return bitmap;
}

// A small picture as text: "#" black, "+" in between, "." white.
inline std::string toText(const Bitmap& bitmap)
{
    std::string text;
    for (std::int32_t y = 0; y < bitmap.height; ++y) {
        for (std::uint32_t pixel : bitmap.row(y)) {
            std::uint32_t light = (pixel & 0xFF) + (pixel >> 8 & 0xFF) + (pixel >> 16 & 0xFF);
            // The sum of three channels runs from 0 to 765. Grey 0x808080 gives 384 and so "+", as
            // do the bounds 150 and 615 themselves.
            text += light < 150 ? '#' : light > 615 ? '.' : '+';
        }
        text += '\n';
    }
    return text;
}

} // namespace plat

#pragma once

#include "platform/drawing/Surface.h"

#include <cstdint>
#include <string>
#include <string_view>

// What the numbers in records of metafiles stand for.
namespace plat {

struct PackedBitmap;

Pen makePen(std::uint32_t style, std::int32_t width, Colour);
Brush makeBrush(std::uint32_t style, Colour, std::uint32_t hatch);
Brush makePatternBrush(const PackedBitmap&);

// Text of one byte a character, in the code page that belongs to the font's character set.
std::u16string decodeNarrow(std::string_view, std::uint8_t characterSet);

Rect toSource(PathPoint corner, PathPoint size); // a part of a bitmap

// These give a bitmap opacity: none to one colour, where a mask is black, and as much as is told for all pixels
// and, in each pixel's fourth byte, for itself.
void makeTransparent(Bitmap&, Colour);
void applyMask(Bitmap&, const Bitmap& mask, double left, double top);
void applyOpacity(Bitmap&, std::uint32_t opacity, const PackedBitmap* ofPixels);

} // namespace plat

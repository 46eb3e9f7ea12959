#pragma once

#include "platform/drawing/Surface.h"

// Converts the values in metafile records to drawing objects.
namespace plat {

struct PackedBitmap;

Pen makePen(std::uint32_t style, std::int32_t width, Colour);
Brush makeBrush(std::uint32_t style, Colour, std::uint32_t hatch);
Brush makePatternBrush(const PackedBitmap&);

// Decodes 8-bit text in the code page of the font's character set.
std::u16string decodeNarrow(std::string_view, std::uint8_t characterSet);

Rect toSource(PathPoint corner, PathPoint size); // a part of a bitmap

// These set a bitmap's opacity: one colour becomes transparent; pixels become transparent where a mask is black; or a
// constant opacity is combined with the one in each pixel's fourth byte.
void makeTransparent(Bitmap&, Colour);
void applyMask(Bitmap&, const Bitmap& mask, double left, double top);
void applyOpacity(Bitmap&, std::uint32_t opacity, const PackedBitmap* ofPixels);

} // namespace plat

#pragma once

#include "ktlib/base/Geometry.h"
#include "platform/drawing/ScriptText.h"
#include "reportdef/paragraphs/RDParagraph.h"

// Helpers for the sources of this folder. A measuring unit is 1/720 inch.

// Lengths from files and data are limited to this, so that sums of a few of them can't overflow.
inline constexpr Twips longestTextLength = 1 << 28;

inline Twips limitLength(std::int64_t length)
{
    return static_cast<Twips>(std::clamp<std::int64_t>(length, -longestTextLength, longestTextLength));
}

inline Twips measuredToTwips(std::int64_t measured) { return limitLength(measured * 2); }

// Limits a font size from marked-up text to the range from 1 to 1638 points.
inline Twips limitFontSize(double twips) { return static_cast<Twips>(twips >= 20 ? std::min(twips, 1638.0 * 20) : 20); }

std::int32_t countOf(const auto& list) { return static_cast<std::int32_t>(list.size()); }

bool isWhiteSpace(char16_t); // where a line may break, so not a no-break space

// Returns the height of a line whose fonts have the given height.
Twips getLineHeight(const RDLineSpacing&, Twips fontHeight);

// Returns the indents on both sides of one line together.
Twips getIndentSum(const RDIndents&, bool isFirstLine);

// Gives each cluster of glyphs a cell of the same width and centres it there.
void placeInCells(plat::ShapedText&, Twips cell, bool rightToLeft);

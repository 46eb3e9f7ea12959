#include "reportdef/text/RDTextMeasures.h"

#include "ktlib/drawing/LogicalFont.h"

#include <unicode/uchar.h>

bool isWhiteSpace(char16_t unit) { return unit == u' ' || u_isWhitespace(unit); }

Twips getLineHeight(const RDLineSpacing& spacing, Twips fontHeight)
{
    return limitLength(
        spacing.type == vxExactSpacing ? spacing.value : std::int64_t {fontHeight} * spacing.value >> 16);
}

Twips getIndentSum(const RDIndents& indents, bool isFirstLine)
{
    return limitLength(std::int64_t {indents.left} + indents.right + (isFirstLine ? indents.firstLine : 0));
}

void placeInCells(plat::ShapedText& text, Twips cell, bool rightToLeft)
{
    std::int64_t cells = 0;
    text.width = 0;
    for (std::size_t first = 0, end = 0; first < text.glyphs.size(); first = end) {
        std::int32_t ownWidth = text.advances[end++];
        while (end < text.glyphs.size() && !text.attributes[end].clusterStart)
            ownWidth += text.advances[end++];

        const std::int32_t cellEnd = LogicalFont::toMeasured(limitLength(++cells * cell));
        const std::int32_t extra = cellEnd - text.width - ownWidth;
        text.width = cellEnd;
        text.advances[rightToLeft ? first : end - 1] += extra; // that is the rightmost glyph
        for (std::size_t glyph = first; glyph < end; ++glyph)
            text.offsets[glyph].x += extra / 2;
    }
}

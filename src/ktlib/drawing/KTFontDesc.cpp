/*
 * Converts descriptions to and from the platform's form, and compares and combines partial ones.
 * The mask tells which attributes count: differences ignores it, and its callers apply it to the
 * result.
 */
#include "ktlib/drawing/KTFontDesc.h"

KTFontDesc::KTFontDesc(std::uint32_t its, KTString name, std::uint8_t pitch, std::uint32_t number)
    : mask(its)
    , face(std::move(name))
    , pitchAndFamily(pitch)
    , value(number)
{
}

KTFontDesc KTFontDesc::fromLogFont(const plat::FontDescription& font, std::int32_t dpi)
{
    KTFontDesc result(everything, font.face, font.pitchAndFamily, 0);
    result.characterSet = font.characterSet;
    result.weight = font.weight;
    result.style = (font.weight > normalWeight ? bold : 0) | (font.italic ? italic : 0)
        | (font.underline ? underline : 0) | (font.strikeOut ? strikeOut : 0);

    // The sign is dropped. The lower limit is needed because the absolute value of INT32_MIN
    // doesn't fit into 32 bits.
    const std::int32_t height = std::abs(std::max(font.height, -INT32_MAX));
    result.size = plat::mulDiv(height, 1440, dpi);
    // Heights are rough. People choose whole points, so one that gives the same height was meant.
    const Twips wholePoints = plat::mulDiv(result.size, 1, 20) * 20;
    // At 96 dpi, height 13 gives 195 twips. The nearest whole point size is 10 points, or 200
    // twips, which maps back to 13, so the size becomes 200.
    if (plat::mulDiv(wholePoints, dpi, 1440) == height)
        result.size = wholePoints;
    return result;
}

plat::FontDescription KTFontDesc::toLogFont(std::int32_t dpi) const
{
    plat::FontDescription result;
    // As in a LOGFONT, a negative height is that of the characters without internal leading, and 0
    // would ask for a default size.
    result.height = -std::max(1, plat::mulDiv(size, dpi, 1440));
    result.weight = weight;
    result.italic = (style & italic) != 0;
    result.underline = (style & underline) != 0;
    result.strikeOut = (style & strikeOut) != 0;
    result.characterSet = characterSet;
    result.pitchAndFamily = pitchAndFamily;
    result.face = face.string();
    return result;
}

std::uint32_t KTFontDesc::differences(const KTFontDesc& other) const
{
    // The bold bit of the style isn't compared, since the weight stands for it.
    std::uint32_t result = (style ^ other.style) & (italic | underline | strikeOut);
    if (weight != other.weight)
        result |= bold;
    if (characterSet != other.characterSet || pitchAndFamily != other.pitchAndFamily)
        result |= characters;
    if (!(face == other.face))
        result |= faceName;
    if (size != other.size)
        result |= fontSize;
    return result;
}

void KTFontDesc::merge(const KTFontDesc& other, std::uint32_t which)
{
    which &= other.mask;
    mask |= which;
    if (which & faceName)
        face = other.face;
    if (which & characters) {
        characterSet = other.characterSet;
        pitchAndFamily = other.pitchAndFamily;
    }
    if (which & fontSize)
        size = other.size;
    if (which & bold)
        weight = other.weight;
    // Bits outside the selection stay. With style 2, a selection of 5 and the other style 4, the
    // result is 6. The last mask keeps bits such as fontSize out of the style.
    style = (style & ~which) | (other.style & which & styles);
}

void KTFontDesc::intersectWith(const KTFontDesc& other) { mask &= other.mask & ~differences(other); }

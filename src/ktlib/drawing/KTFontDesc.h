#pragma once

#include "ktlib/base/Geometry.h"
#include "ktlib/base/KTString.h"
#include "platform/drawing/Font.h"

// A complete or partial description of a font. Only the attributes named by the mask are meaningful.
struct KTFontDesc {
    // Bits of the mask. The first four are bits of the style too.
    static constexpr std::uint32_t bold = 1; // selects the weight
    static constexpr std::uint32_t italic = 2;
    static constexpr std::uint32_t underline = 4;
    static constexpr std::uint32_t strikeOut = 8;
    static constexpr std::uint32_t styles = bold | italic | underline | strikeOut;
    static constexpr std::uint32_t characters = 0x08000000; // character set and pitch-and-family byte
    static constexpr std::uint32_t faceName = 0x20000000;
    static constexpr std::uint32_t fontSize = 0x80000000;
    static constexpr std::uint32_t everything = styles | characters | faceName | fontSize;

    static constexpr std::int32_t normalWeight = 400;
    static constexpr std::int32_t boldWeight = 700;

    std::uint32_t mask = 0;
    KTString face;
    std::uint8_t characterSet = plat::defaultCharacterSet;
    std::uint8_t pitchAndFamily = 0;
    std::uint32_t value = 0; // not part of the description; font lists keep the font's type here
    Twips size = 0;
    std::uint32_t style = 0;
    std::int32_t weight = normalWeight;

    KTFontDesc() = default;
    KTFontDesc(std::uint32_t mask, KTString face, std::uint8_t pitchAndFamily, std::uint32_t value);

    // These convert complete descriptions. `dpi` is the resolution in which the height is counted.
    static constexpr std::int32_t screenDpi = 96;
    static KTFontDesc fromLogFont(const plat::FontDescription&, std::int32_t dpi = screenDpi);
    plat::FontDescription toLogFont(std::int32_t dpi = screenDpi) const;

    bool isBold() const { return weight > normalWeight; }
    bool isVertical() const { return face.startsWith(u"@", KTCase::exact); }

    // Descriptions are equal when they give the same attributes with the same values.
    bool operator==(const KTFontDesc& other) const { return mask == other.mask && (differences(other) & mask) == 0; }

    void merge(const KTFontDesc& other, std::uint32_t which = everything); // copies the attributes that `other` gives
    void intersectWith(const KTFontDesc& other); // drops the attributes that differ

private:
    std::uint32_t differences(const KTFontDesc& other) const; // bits of the mask
};

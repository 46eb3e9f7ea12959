#pragma once

#include "ktlib/base/Geometry.h"
#include "ktlib/base/KTString.h"
#include "platform/drawing/Font.h"

#include <cstdint>

// A font that may be described only in part. What the mask doesn't name has no meaning.
struct KTFontDesc {
    // Bits of the mask. The first four are bits of the style too.
    static constexpr std::uint32_t bold = 1; // stands for the weight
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
    std::uint32_t value = 0; // carried along: a font list keeps the font's type here. No part of the description
    Twips size = 0;
    std::uint32_t style = 0;
    std::int32_t weight = normalWeight;

    KTFontDesc() = default;
    KTFontDesc(std::uint32_t mask, KTString face, std::uint8_t pitchAndFamily, std::uint32_t value);

    // Everything is given, at a resolution that heights are counted in.
    static constexpr std::int32_t screenDpi = 96;
    static KTFontDesc fromLogFont(const plat::FontDescription&, std::int32_t dpi = screenDpi);
    plat::FontDescription toLogFont(std::int32_t dpi = screenDpi) const;

    bool isBold() const { return weight > normalWeight; }
    bool isVertical() const { return face.startsWith(u"@", KTCase::exact); }

    // The same attributes are given, with the same values.
    bool operator==(const KTFontDesc& other) const;

    void merge(const KTFontDesc& other, std::uint32_t which = everything); // takes what is given there
    void intersectWith(const KTFontDesc& other); // drops what differs

private:
    std::uint32_t differences(const KTFontDesc& other) const; // bits of the mask
};

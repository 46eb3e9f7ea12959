#pragma once

#include "platform/drawing/Geometry.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

namespace plat {

// What a font is asked for by. In stored form it has 92 bytes.
struct FontDescription {
    std::int32_t height = 0; // device units; negative: of the characters, positive: of the cell
    std::int32_t width = 0; // average character; 0 is the natural one
    std::int32_t escapement = 0; // rotation in tenths of a degree, counter-clockwise
    std::int32_t orientation = 0;
    std::int32_t weight = 400;
    std::uint8_t italic = 0;
    std::uint8_t underline = 0;
    std::uint8_t strikeOut = 0;
    std::uint8_t characterSet = 1;
    std::uint8_t outPrecision = 0;
    std::uint8_t clipPrecision = 0;
    std::uint8_t quality = 0;
    std::uint8_t pitchAndFamily = 0;
    std::u16string face; // up to 31 units are stored

    bool operator==(const FontDescription&) const = default;

    static constexpr std::size_t storedSize = 92;
    std::array<std::byte, storedSize> toBytes() const;
    static FontDescription fromBytes(const std::array<std::byte, storedSize>& bytes);
};

struct FontMetrics {
    std::int32_t ascent = 0;
    std::int32_t descent = 0;
    std::int32_t externalLeading = 0;
    std::int32_t height = 0; // ascent + descent
    std::int32_t averageWidth = 0;
    std::int32_t overhang = 0;
};

// A font at one size in device units. Advances are whole device units, in measuring and in drawing alike.
// The same description gives the same object; it may be used by one thread at a time.
class Font;

std::shared_ptr<Font> findFont(const FontDescription& description);

} // namespace plat

#pragma once

#include "platform/drawing/Geometry.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

namespace plat {

// Pixels in memory: 32 bits each (blue, green, red, unused or opacity), top row first, no gaps between rows.
// Packed forms with fewer bits exist only in files and records; see PackedBitmap.
struct Bitmap {
    std::int32_t width = 0;
    std::int32_t height = 0;
    double horizontalDpi = 96;
    double verticalDpi = 96;
    bool hasOpacity = false; // colours are not multiplied by it
    std::vector<std::uint32_t> pixels; // 0xAARRGGBB
    // The file that the pixels came from, for documents that can embed it unchanged. Code that changes the pixels must
    // reset it.
    std::shared_ptr<const std::vector<std::byte>> jpeg;

    bool isEmpty() const { return pixels.empty(); }
    std::span<std::uint32_t> row(std::int32_t y)
    {
        return std::span(pixels).subspan(static_cast<std::size_t>(y) * width, width);
    }
    std::span<const std::uint32_t> row(std::int32_t y) const
    {
        return std::span(pixels).subspan(static_cast<std::size_t>(y) * width, width);
    }
};

} // namespace plat

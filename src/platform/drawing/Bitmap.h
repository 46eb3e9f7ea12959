#pragma once

#include "platform/drawing/Geometry.h"

namespace plat {

// Pixels in memory: 32 bits each (blue, green, red, unused or opacity), top row first, no gaps between rows.
// Packed forms with fewer bits exist only in files and records; see PackedBitmap.
struct Bitmap {
    std::int32_t width = 0;
    std::int32_t height = 0;
    double horizontalDpi = 96;
    double verticalDpi = 96;
    bool hasOpacity = false; // colours are not multiplied by it
    bool isPhoto = false; // from a JPEG, so that documents may store parts of it as one
    bool isIndexed = false; // from a picture with a short list of colours; see Picture::getIndexed
    std::vector<std::uint32_t> pixels; // 0xAARRGGBB

    // Code that changes the pixels of a bitmap that it didn't create must call pixelsChanged(), which resets these two.
    std::shared_ptr<const std::vector<std::byte>> jpeg; // the source file, for documents that can embed it unchanged
    std::uint64_t identity = 0; // bitmaps with the same identity, other than 0, have the same pixels

    void giveIdentity() // for a bitmap that is finished, so that documents recognise it without reading its pixels
    {
        static std::atomic<std::uint64_t> last;
        identity = ++last;
    }
    void pixelsChanged()
    {
        jpeg = nullptr;
        identity = 0;
    }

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

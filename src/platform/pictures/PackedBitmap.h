#pragma once

#include "platform/drawing/Bitmap.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace plat {

// A bitmap in its packed form, as it stands in files, records and memory blocks that objects exchange: a header of
// 40 bytes, the colour table, and rows that are a multiple of 4 bytes long, the bottom one first.
struct PackedBitmap {
    enum class Compression : std::uint32_t { none = 0, runs8 = 1, runs4 = 2, masks = 3 };
    static constexpr std::size_t headerSize = 40;

    std::int32_t width = 0;
    std::int32_t height = 0;
    bool topRowFirst = false; // stored as a negative height
    std::uint16_t bitsPerPixel = 24;
    Compression compression = Compression::none;
    std::int32_t horizontalPixelsPerMetre = 0; // 0: unknown
    std::int32_t verticalPixelsPerMetre = 0;
    std::uint32_t importantColours = 0;
    std::vector<std::uint32_t> colours; // 0x00RRGGBB
    std::array<std::uint32_t, 3> masks {}; // red, green and blue of a pixel of 16 or 32 bits
    std::vector<std::byte> bits;

    std::size_t getRowSize() const;

    // Takes older and newer headers too. Nothing when the sizes don't fit each other and the bytes.
    static std::optional<PackedBitmap> fromBytes(std::span<const std::byte>);
    static std::optional<PackedBitmap> fromFile(std::span<const std::byte>); // begins with a file header
    std::vector<std::byte> toBytes() const;
    std::vector<std::byte> toFile() const;

    // With 24 bits; or with 8 when colours are given, each pixel taking the nearest one.
    static PackedBitmap fromBitmap(const Bitmap&, std::vector<std::uint32_t> colours = {});
    // With 32 bits: the fourth byte tells the opacity, and the colours are multiplied by it.
    static PackedBitmap withOpacity(const Bitmap&);
    Bitmap toBitmap() const; // empty when its runs are damaged
    Bitmap getSizeAndResolution() const; // the same without pixels

    // Turns the rows of an 8-bit image into runs and back. False when the image has another form or is damaged.
    bool encodeRuns();
    bool decodeRuns();
};

} // namespace plat

#pragma once

#include "platform/drawing/Bitmap.h"

namespace plat {

// A bitmap in the packed form of files, records and exchanged memory blocks: a 40-byte header, the colour table, and
// rows padded to a multiple of 4 bytes, bottom row first.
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
    const std::uint8_t* getRow(std::int32_t y) const; // counted from the top; the bitmap has no runs

    // Also accepts older and newer headers. Returns nothing when the sizes contradict each other or the data.
    // The bits follow the colours, unless their place is given.
    static std::optional<PackedBitmap> fromBytes(
        std::span<const std::byte>, std::optional<std::size_t> placeOfBits = {});
    static std::optional<PackedBitmap> fromFile(std::span<const std::byte>); // begins with a file header
    std::vector<std::byte> toBytes() const;

    // Returns a 24-bit bitmap, or an 8-bit one if colours are given; each pixel then takes the nearest colour.
    static PackedBitmap fromBitmap(const Bitmap&, std::vector<std::uint32_t> colours = {});
    // Returns a 32-bit bitmap with the opacity in the fourth byte and premultiplied colours.
    static PackedBitmap withOpacity(const Bitmap&);
    Bitmap toBitmap() const; // empty when its runs are damaged
    Bitmap rowsToBitmap(std::int32_t top, std::int32_t bottom) const; // of a bitmap without runs
    // Returns the places of a row's pixels among the colours. The bitmap has at most 8 bits a pixel and no runs.
    void readPlaces(std::int32_t y, std::span<std::uint8_t>) const;
    Bitmap getSizeAndResolution() const; // the same without pixels

    // These run-length encode and decode an 8-bit image. They return false for other forms and for damaged data.
    bool encodeRuns();
    bool decodeRuns();
};

} // namespace plat

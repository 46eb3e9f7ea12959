#pragma once

#include "platform/drawing/Bitmap.h"
#include "platform/drawing/Surface.h"

// Decoders of the compressed formats. Each returns nothing for a damaged picture and contains the errors, long jumps
// and messages of its library. With sizeOnly it leaves the pixels empty and reads only enough to check that the picture
// is complete. Without memory they throw, as such a picture isn't damaged.
namespace plat {

struct PackedBitmap;

enum class Decode : bool { sizeOnly, pixels };

std::optional<Bitmap> decodeJpeg(std::span<const std::byte>, Decode);
std::optional<Bitmap> decodePng(std::span<const std::byte>, Decode);
std::optional<Bitmap> decodeTiff(std::span<const std::byte>, Decode);
std::optional<Bitmap> decodeGif(std::span<const std::byte>, Decode); // the first frame

// These take a picture whose Bitmap::isIndexed is set, and keep its list of colours.
std::optional<PackedBitmap> decodeIndexedPng(std::span<const std::byte>);
std::optional<PackedBitmap> decodeIndexedTiff(std::span<const std::byte>);

// A JPEG file as other programs decode it, which know no orientation.
struct StoredJpeg {
    Size size;
    Transform upright; // maps the unit square of the stored picture to that of the shown one, downwards
};
// Returns nothing for one with inks, as programs differ on whether these are inverted.
std::optional<StoredJpeg> describeJpeg(std::span<const std::byte>);

std::vector<std::byte> encodePng(const Bitmap&); // empty when the bitmap is
std::vector<std::byte> encodePng(const PackedBitmap&); // the same file; for at most 8 bits a pixel and no runs
std::vector<std::byte> encodeJpeg(const Bitmap&, const Rect& part); // without its opacity

} // namespace plat

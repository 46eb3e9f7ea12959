#pragma once

#include "platform/drawing/Bitmap.h"

// Decoders of the compressed formats. Each returns nothing for a damaged picture and contains the errors, long jumps
// and messages of its library. With sizeOnly it leaves the pixels empty and reads only enough to check that the picture
// is complete. Without memory they throw, as such a picture isn't damaged.
namespace plat {

enum class Decode : bool { sizeOnly, pixels };

std::optional<Bitmap> decodeJpeg(std::span<const std::byte>, Decode);
std::optional<Bitmap> decodePng(std::span<const std::byte>, Decode);
std::optional<Bitmap> decodeTiff(std::span<const std::byte>, Decode);
std::optional<Bitmap> decodeGif(std::span<const std::byte>, Decode); // the first frame

// Returns whether readers of documents show the file as this engine does: they differ on whether stored inks are
// inverted, and know no orientation.
bool isPlainJpeg(std::span<const std::byte>);

std::vector<std::byte> encodePng(const Bitmap&); // empty when the bitmap is

} // namespace plat

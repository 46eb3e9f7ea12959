#pragma once

#include "platform/drawing/Bitmap.h"

#include <cstddef>
#include <optional>
#include <span>
#include <vector>

// The compressed formats. Each reader answers nothing for a damaged picture and keeps the errors, jumps and messages
// of its package to itself. Asked for the size only, it leaves the pixels empty and looks no further than it must to
// find that the picture is whole.
namespace plat {

enum class Decode : bool { sizeOnly, pixels };

std::optional<Bitmap> decodeJpeg(std::span<const std::byte>, Decode);
std::optional<Bitmap> decodePng(std::span<const std::byte>, Decode);
std::optional<Bitmap> decodeTiff(std::span<const std::byte>, Decode);
std::optional<Bitmap> decodeGif(std::span<const std::byte>, Decode); // the first frame

} // namespace plat

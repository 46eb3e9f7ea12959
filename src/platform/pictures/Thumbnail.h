#pragma once

#include <cstddef>
#include <vector>

namespace plat {

struct PackedBitmap;

// The preview of a document as its summary information keeps it: a metafile of 16-bit records that holds the bitmap,
// behind a mark and its size in pixels.
std::vector<std::byte> makeThumbnail(const PackedBitmap&);

} // namespace plat

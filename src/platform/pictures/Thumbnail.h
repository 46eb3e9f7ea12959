#pragma once

namespace plat {

struct PackedBitmap;

// Returns a document's preview as its summary information stores it: a mark, the size in pixels, and a plain metafile
// that holds the bitmap.
std::vector<std::byte> makeThumbnail(const PackedBitmap&);

} // namespace plat

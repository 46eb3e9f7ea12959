#pragma once

#include "platform/drawing/Bitmap.h"
#include "platform/drawing/Geometry.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

namespace plat {

class Metafile;
class Surface;

enum class PictureFormat : std::uint8_t {
    none,
    bitmap, // with a file header or packed
    jpeg,
    png,
    tiff,
    gif,
    metafile, // 16-bit records, with or without a header that tells the size
    enhancedMetafile,
};

// A picture from a file, a database or another object. Its bytes are of unknown origin: what is damaged so that its
// size or parts can't be told is no picture. Pixels are decoded when they are first asked for, so that laying out
// many pictures costs little.
class Picture {
public:
    static std::shared_ptr<const Picture> load(std::span<const std::byte>); // null: no picture
    static std::shared_ptr<const Picture> fromBitmap(Bitmap);
    static std::shared_ptr<const Picture> fromMetafile(Metafile);
    ~Picture();

    PictureFormat getFormat() const;
    std::span<const std::byte> getBytes() const; // as it was loaded, else a packed bitmap or the metafile
    Size getSizeInTwips() const; // from its resolution, 96 dots an inch when it has none
    Size getSizeInMetric() const; // hundredths of a millimetre

    const Metafile* getMetafile() const; // null: made of pixels
    // The pixels; a metafile is drawn at 96 dots an inch. Null when they turn out to be damaged.
    const Bitmap* getBitmap() const;
    // The same in packed form, a bitmap with its own depth and colours. Empty when damaged.
    std::vector<std::byte> toPackedBitmap() const;

    // False when there is nothing to draw.
    bool draw(Surface&, const Rect& target) const;

private:
    struct Content;
    explicit Picture(std::unique_ptr<Content>);
    std::unique_ptr<Content> m_content;
};

std::vector<std::byte> saveAsBitmapFile(const Bitmap&);
std::vector<std::byte> saveAsJpeg(const Bitmap&, int quality = 90); // empty when it can't be written

} // namespace plat

#pragma once

#include "platform/drawing/Bitmap.h"
#include "platform/drawing/Geometry.h"

namespace plat {

class Metafile;
class Surface;
struct PackedBitmap;

enum class PictureFormat : std::uint8_t {
    none,
    bitmap, // with a file header or packed
    jpeg,
    png,
    tiff,
    gif,
    metafile, // 16-bit records, with or without a size header
    enhancedMetafile,
};

// A picture from a file, a database or another object. Its bytes are untrusted: data whose size or structure can't be
// determined is rejected. Pixels are decoded on first use, so that laying out many pictures is cheap. A few bytes can
// become half a gigabyte of pixels, so only those that were decoded last are kept, and the others are decoded again.
class Picture {
public:
    static std::shared_ptr<const Picture> load(std::span<const std::byte>); // null: no picture
    ~Picture();

    PictureFormat getFormat() const;
    std::span<const std::byte> getBytes() const; // the loaded bytes, or else a packed bitmap or the metafile
    bool isPlainFile() const; // a PNG or JPEG that documents can hold as it is
    Size getSizeInTwips() const; // from its resolution, 96 dots an inch when it has none
    Size getSizeInMetric() const; // hundredths of a millimetre
    Size getSizeInPixels() const; // of a metafile, as it is rendered

    const Metafile* getMetafile() const; // null: made of pixels
    // Returns the pixels, or null when they are damaged. A metafile is rendered at 96 dots per inch.
    std::shared_ptr<const Bitmap> getBitmap() const;
    // Returns the pixels of a file with a short list of colours, such as a scan, as it packs them. Null for other
    // pictures and damaged ones.
    std::shared_ptr<const PackedBitmap> getIndexed() const;
    // Returns the pixels in packed form, or no bytes when they are damaged. A bitmap keeps its depth and colours.
    std::vector<std::byte> toPackedBitmap() const;

    // Returns false when there is nothing to draw.
    bool draw(Surface&, const Rect& target) const;
    // Draws some of the pixels where they lie in the whole picture, so that documents don't get the others. A metafile
    // has none and is drawn whole, which leaves it to the surface's clip.
    bool drawPart(Surface&, const Rect& pixels, const Rect& wholeTarget) const;

private:
    bool drawFile(Surface&, const Rect& target) const;
    bool drawPixels(Surface&, const Rect& pixels, const Rect& target) const;

    struct Content;
    class KeptPixels;
    explicit Picture(std::unique_ptr<Content>);
    static std::shared_ptr<const Picture> loadAnew(std::span<const std::byte>);
    std::unique_ptr<Content> m_content;
};

} // namespace plat

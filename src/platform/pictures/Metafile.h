#pragma once

#include "platform/drawing/Surface.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

namespace plat {

struct MetafileRect {
    double left = 0;
    double top = 0;
    double right = 0;
    double bottom = 0;
};

// What stands at the start of an enhanced metafile. Callers change fields of it and make a metafile again.
struct MetafileHeader {
    Rect bounds; // device units; the right and the bottom edge lie inside
    Rect frame; // hundredths of a millimetre
    Size deviceSize; // of the reference surface, in device units
    Size deviceMillimetres;

    static std::optional<MetafileHeader> fromBytes(std::span<const std::byte> metafile);
    void writeTo(std::span<std::byte> metafile) const;
};

// A drawing kept as records. What is in memory is its stored form.
class Metafile {
public:
    // An enhanced metafile, or one of 16-bit records with or without a header that tells its size. Nothing when the
    // records don't follow each other to the end.
    static std::optional<Metafile> fromBytes(std::span<const std::byte>);

    std::span<const std::byte> getBytes() const { return m_bytes; }
    bool isEnhanced() const { return m_isEnhanced; }
    Size getSizeInMetric() const { return m_size; } // hundredths of a millimetre

    void play(Surface&, const Rect& target) const;

private:
    Metafile() = default;

    std::vector<std::byte> m_bytes;
    Size m_size;
    bool m_isEnhanced = false;
    MetafileRect m_window; // of a plain one, in its logical units
};

// Records what is drawn on it. Sizes and resolution are those of the reference surface, else of the screen.
class MetafileSurface : public Surface {
public:
    // The frame is in hundredths of a millimetre; an empty one becomes the bounds of what is drawn.
    static std::unique_ptr<MetafileSurface> create(
        const Surface* reference, const Rect& frame = {}, std::u16string_view description = {});

    virtual Metafile close() = 0; // ends the recording

protected:
    using Surface::Surface;
};

} // namespace plat

#pragma once

#include "platform/drawing/Surface.h"

namespace plat {

struct MetafileRect {
    double left = 0;
    double top = 0;
    double right = 0;
    double bottom = 0;
};

// The header of an enhanced metafile. Callers can change its fields and write it back.
struct MetafileHeader {
    Rect bounds; // device units; the right and the bottom edge lie inside
    Rect frame; // hundredths of a millimetre
    Size deviceSize; // of the reference surface, in device units
    Size deviceMillimetres;

    static std::optional<MetafileHeader> fromBytes(std::span<const std::byte> metafile);
    void writeTo(std::span<std::byte> metafile) const;
};

// A drawing stored as records. The bytes in memory are its stored form.
class Metafile {
public:
    // Accepts an enhanced metafile, or a plain one (16-bit records) with or without a size header. Returns nothing when
    // the chain of records is broken.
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
    MetafileRect m_window; // of a plain metafile, in its logical units
};

// Records what is drawn on it. Sizes and resolution come from the reference surface, or else from the screen.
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

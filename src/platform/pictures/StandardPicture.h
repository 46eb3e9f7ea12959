#pragma once

#include "platform/com/Unknown.h"
#include "platform/drawing/Geometry.h"

namespace plat {

class Picture;
class Surface;

enum class PictureType : std::int16_t { none = 0, bitmap = 1, metafile = 2, enhancedMetafile = 4 };

// The engine's side of a picture object; hosts see it through IPictureDisp. Lengths are hundredths of a millimetre.
struct IPicture : IUnknown {
    static constexpr Guid iid {"{7BF80980-BF32-101A-8BBB-00AA00300CAB}"};

    virtual HResult getType(PictureType& out) = 0;
    virtual HResult getSize(Size& out) = 0;
    // Shows the part that begins at `source`, counted from the lower left corner. The whole picture, upright, is the
    // part at (0, height - 1) with the size (width, -height).
    virtual HResult render(Surface& surface, const Rect& target, Point source, Size sourceSize) = 0;
    virtual std::shared_ptr<const Picture> getPicture() = 0; // null when the object has another origin

protected:
    ~IPicture() = default;
};

Ref<IPicture> createStandardPicture(std::shared_ptr<const Picture>);

} // namespace plat

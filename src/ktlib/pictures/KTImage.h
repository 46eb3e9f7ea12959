#pragma once

#include "ktlib/base/Geometry.h"
#include "ktlib/pictures/KTDIB.h"

#include <cstddef>
#include <memory>
#include <optional>
#include <span>

class KTPort;

namespace plat {
class Picture;
}

// A picture whose format is detected from its content, never from a name. Formatted pages share it.
class KTImage {
public:
    // Returns false for a damaged picture.
    static bool IsImage(std::span<const std::byte>);
    static std::shared_ptr<const KTImage> CreateImage(std::span<const std::byte>); // null: no image

    explicit KTImage(std::shared_ptr<const plat::Picture>);

    TwipSize getSize() const;
    bool canProvideMetafile() const;
    std::optional<KTDIB> getDIB() const;
    const plat::Picture& getPicture() const { return *m_picture; }

    // Draws the picture scaled to the rectangle. Returns false when its pixels are damaged.
    bool draw(KTPort&, const TwipRect&) const;

private:
    std::shared_ptr<const plat::Picture> m_picture;
};

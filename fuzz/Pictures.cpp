#include "Target.h"

#include "platform/pictures/Codecs.h"
#include "platform/pictures/OleObject.h"
#include "platform/pictures/PackedBitmap.h"
#include "platform/pictures/Picture.h"

#include "platform/drawing/Surface.h"

// Pictures of all formats, metafiles among them, and objects in their own stored form.
void readInput(std::span<const std::byte> input)
{
    plat::Bitmap page {.width = 200, .height = 200};
    page.pixels.resize(200 * 200);
    std::unique_ptr<plat::Surface> surface = plat::createBitmapSurface(page);
    if (std::shared_ptr<const plat::Picture> picture = plat::Picture::load(input)) {
        picture->getSizeInTwips();
        picture->draw(*surface, {10, 10, 190, 150});
        // What comes after it on the page is drawn whatever the picture did.
        surface->fillRectangle({0, 0, 200, 200}, {.colour = 0x0000FF});
        if ((page.row(100)[100] & 0xFFFFFF) != 0xFF0000)
            __builtin_trap();
        picture->toPackedBitmap();
        if (const auto indexed = picture->getIndexed())
            plat::encodePng(*indexed);
    }
    if (std::optional<plat::OleObject> object = plat::OleObject::fromBytes(input))
        object->toBytes();
}

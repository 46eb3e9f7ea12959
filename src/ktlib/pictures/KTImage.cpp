#include "ktlib/pictures/KTImage.h"

#include "ktlib/drawing/KTPort.h"
#include "platform/pictures/Picture.h"

KTImage::KTImage(std::shared_ptr<const plat::Picture> picture)
    : m_picture(std::move(picture))
{
}

bool KTImage::IsImage(std::span<const std::byte> bytes) { return plat::Picture::load(bytes) != nullptr; }

std::shared_ptr<const KTImage> KTImage::CreateImage(std::span<const std::byte> bytes)
{
    std::shared_ptr<const plat::Picture> picture = plat::Picture::load(bytes);
    return picture ? std::make_shared<KTImage>(std::move(picture)) : nullptr;
}

TwipSize KTImage::getSize() const
{
    const plat::Size size = m_picture->getSizeInTwips();
    return {size.width, size.height};
}

bool KTImage::canProvideMetafile() const { return m_picture->getMetafile() != nullptr; }

std::optional<KTDIB> KTImage::getDIB() const { return KTDIB::fromBytes(m_picture->toPackedBitmap()); }

bool KTImage::draw(KTPort& port, const TwipRect& rect) const
{
    port.save();
    const bool drawn = m_picture->draw(port.getSurface(), port.docRectToViewRect(rect));
    port.restore();
    return drawn;
}

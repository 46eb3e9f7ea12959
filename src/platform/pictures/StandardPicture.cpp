/*
 * Wraps a shared, read-only picture in an object that answers both the host's property calls and
 * the engine's own. Both sets of methods ask the same picture on each call, so nothing is cached
 * and the two sides agree. Drawing works out where the whole picture would lie and lets the clip
 * cut off what wasn't asked for.
 */
#include "platform/pictures/StandardPicture.h"

#include "interfaces/IPictureDisp.h"
#include "platform/com/Dual.h"
#include "platform/drawing/Surface.h"
#include "platform/pictures/Picture.h"

namespace plat {

namespace {

class StandardPicture final : public Dual<Object, IPictureDisp, IPicture> {
public:
    explicit StandardPicture(std::shared_ptr<const Picture> picture)
        : m_picture(std::move(picture))
    {
    }

    HResult get_Type(std::int16_t& result) override
    {
        PictureType type {};
        const HResult answer = getType(type);
        result = static_cast<std::int16_t>(type);
        return answer;
    }
    HResult get_Width(std::int32_t& result) override
    {
        result = m_picture->getSizeInMetric().width;
        return S_OK;
    }
    HResult get_Height(std::int32_t& result) override
    {
        result = m_picture->getSizeInMetric().height;
        return S_OK;
    }

    HResult getType(PictureType& out) override
    {
        out = m_picture->getFormat() == PictureFormat::enhancedMetafile ? PictureType::enhancedMetafile
            : m_picture->getFormat() == PictureFormat::metafile         ? PictureType::metafile
                                                                        : PictureType::bitmap;
        return S_OK;
    }
    HResult getSize(Size& out) override
    {
        out = m_picture->getSizeInMetric();
        return S_OK;
    }
    HResult render(Surface&, const Rect& target, Point source, Size sourceSize) override;
    std::shared_ptr<const Picture> getPicture() override { return m_picture; }

private:
    std::shared_ptr<const Picture> m_picture;
};

// The part is never cut out; the whole picture is scaled until the part covers the target. With a
// picture of 2000 x 1000, source (1000, 499), size (1000, -500) and a target of 200 x 100 at (0,
// 0), it is drawn at (-200, -100, 200, 100), which leaves the lower right quarter in view.
HResult StandardPicture::render(Surface& surface, const Rect& target, Point source, Size sourceSize)
{
    if (sourceSize.width == 0 || sourceSize.height == 0)
        return E_INVALIDARG;
    // Where the whole picture comes to lie when the part fills the target.
    const Size size = m_picture->getSizeInMetric();
    auto scaledX = [&](std::int32_t length) { return mulDiv(length, target.width(), sourceSize.width); };
    // An upright part has a negative height, so the sign makes the divisor positive. A positive
    // height turns the picture upside down.
    auto scaledY = [&](std::int32_t length) { return mulDiv(length, target.height(), -sourceSize.height); };
    const std::int32_t left = target.left - scaledX(source.x);
    const std::int32_t top = target.top - scaledY(size.height - 1 - source.y);
    surface.save();
    surface.intersectClip(target);
    const bool drawn = m_picture->draw(surface, {left, top, left + scaledX(size.width), top + scaledY(size.height)});
    // The clip has to be undone after a failure too, so the result waits until then.
    surface.restore();
    return drawn ? S_OK : E_FAIL;
}

} // namespace

Ref<IPicture> createStandardPicture(std::shared_ptr<const Picture> picture)
{
    // The methods use the picture unchecked, so an object must not exist without one.
    if (!picture)
        return nullptr;
    return Ref<IPicture>(makeObject<StandardPicture>(std::move(picture)).get());
}

} // namespace plat

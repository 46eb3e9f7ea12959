#include "print/format/objects/PFFormattedMapObject.h"

#include "maps/DSMapJobServer.h"
#include "platform/threads/JobLimit.h"
#include "print/analysis/DSMapInstance.h"
#include "reportdef/map/RDMapStyle.h"

namespace {

// The map control, while it works for one instance alone.
class BoundMapControl {
public:
    explicit BoundMapControl(DSMapInstance& instance)
    {
        if (m_server->setMapInstance(&instance).failed())
            m_server = nullptr;
    }

    explicit operator bool() const { return m_server != nullptr; } // false when it has refused the instance
    DSMapJobServer* operator->() const { return m_server.get(); }

private:
    std::unique_lock<std::recursive_timed_mutex> m_lock = plat::JobLimit::lock(getMapLock());
    std::shared_ptr<DSMapJobServer> m_server = DSMapJobServer::getMapJobServer();
};

TwipSize getMapSize(const TwipRect& rect) { return {rect.width(), rect.height()}; }

TwipPoint toMapCorner(TwipPoint point, const TwipRect& rect) { return {point.x - rect.left, point.y - rect.top}; }

} // namespace

DSMapInstance& PFFormattedMapObject::getMapInstance() const { return static_cast<DSMapInstance&>(getInstance()); }

KTString PFFormattedMapObject::getTitle() const { return getMapInstance().getStyle()->title; }

// The view is saved with the data. The pictures are built when they are first drawn.
KTCode PFFormattedMapObject::prepare(DSDataContext&)
{
    DSMapInstance& instance = getMapInstance();
    if (instance.picture || BoundMapControl(instance))
        instance.storable = true;
    else
        m_hasContent = false;
    return success;
}

void PFFormattedMapObject::drawAnalysis(KTPort& port, const TwipRect& rect) const
{
    constexpr plat::Colour white = 0xFFFFFF;
    const std::uint32_t behind = getLook().adornment->backgroundColour;
    getMapInstance().setBackColour(behind == RDAdornmentTypeInstance::noColour ? white : behind);
    if (const BoundMapControl control {getMapInstance()}) {
        control->createImage(getMapSize(rect));
        control->draw(port, rect, &getMapInstance());
    }
}

KTString PFFormattedMapObject::findRegionName(TwipPoint point, const TwipRect& rect) const
{
    const BoundMapControl control(getMapInstance());
    return control ? control->hitTest(toMapCorner(point, rect), getMapSize(rect)).value_or(KTString()) : KTString();
}

PFFormattedMapObject::Group PFFormattedMapObject::findGroup(
    const DSGroupNodeRef& shown, TwipPoint point, const TwipRect& rect) const
{
    std::optional<KTString> name;
    if (const BoundMapControl control {getMapInstance()})
        name = control->getRegionNameAt(toMapCorner(point, rect), getMapSize(rect));
    if (name)
        name = getMapInstance().findGroupNameOfRegion(*name);
    return name ? shown.findChildGroupByName(*name) : std::nullopt;
}

/*
 * Keeps what a map needs between drawings, and drops the pictures when the background colour
 * changes. The destructor makes the shared control forget the instance, which it knows only by
 * pointer. getMapWidthShare divides the object between map and legend, and findGroupNameOfRegion
 * leads from a region back to the name in the data.
 */
#include "maps/DSMapState.h"

#include "charts/valuegrid/DSValueGrids.h"
#include "maps/DSMapJobServer.h"
#include "reportdef/map/RDMapObject.h"

DSMapState::~DSMapState()
{
    if (!m_server)
        return;
    const std::lock_guard guard(getMapLock());
    m_server->forgetMapInstance(*this);
}

RDMapStyle* DSMapState::getStyle() const
{
    if (mapStyle)
        return mapStyle.get();
    return getMapDefinition() ? &getMapDefinition()->getStyle() : nullptr;
}

double DSMapState::getMapWidthShare() const
{
    constexpr double widestLegend = 0.9;
    const bool hasLegend = (!getStyle() || getStyle()->isLegendShown) && legendFraction > 0;
    // A fraction of 0.25 leaves 0.75 to the map; 0.95 counts as 0.9 and leaves about 0.1.
    return hasLegend ? 1 - std::min(legendFraction, widestLegend) : 1;
}

std::optional<KTString> DSMapState::findGroupNameOfRegion(const KTString& region) const
{
    std::size_t matches = 0;
    KTString candidate;
    bool isSuppressed = false; // the value of that very name matches no region
    for (std::size_t i = 0; i < std::min(valueNames.size(), substituteNames.size()); ++i) {
        if (substituteNames[i] != region)
            continue;
        ++matches;
        if (valueNames[i] == region)
            isSuppressed = true;
        else
            candidate = valueNames[i];
    }
    if (matches == 0)
        return region;
    if (!getMapGrid() || !getMapGrid()->findColumn(region))
        return matches == 1 ? std::optional(candidate) : std::nullopt;
    // The data has a column of this very name. If it is suppressed and exactly one other value has
    // the region as its substitute, that value is the answer.
    if (!isSuppressed || matches > 2)
        return region;
    return matches == 2 ? std::optional(candidate) : std::nullopt;
}

std::size_t DSMapState::getPictureBytes() const
{
    return (picture ? picture->getBytes().size() : 0) + (legendPicture ? legendPicture->getBytes().size() : 0);
}

void DSMapState::setBackColour(plat::Colour colour)
{
    if (std::exchange(m_backColour, colour) != colour)
        discardPictures();
}

void DSMapState::discardPictures()
{
    picture.reset();
    legendPicture.reset();
    drawMap = drawLegend = true;
}

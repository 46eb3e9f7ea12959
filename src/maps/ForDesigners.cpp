// What waits for a designer of reports: nothing else calls these functions.

#include "maps/DSMapJobServer.h"

void DSMapControl::applySavedCoordSys()
{
    if (!m_instance)
        return;
    m_control.displayTransform = m_instance->viewState.coordinateSystem.affine;
    m_instance->drawMap = true;
}

void DSMapControl::reloadLayers()
{
    if (!m_instance || !m_instance->getMapGrid())
        return;
    loadLayers(DSMapBinding::full);
    (void)buildMap(); // a failure leaves the instance without data, which shows
    // Both flags are set whether or not the build succeeded, so that old pictures aren't kept.
    m_instance->drawMap = m_instance->drawLegend = true;
}

void DSMapControl::pan(TwipPoint displacement, TwipSize size)
{
    if (!m_instance || !m_instance->isDataBound)
        return;
    // Two points are converted and subtracted because a displacement has no place of its own. If
    // they give x = 12 and x = 10, the centre moves by -2: it goes against the displacement, so
    // the content goes with it.
    const MapPoint to = pictureToMap(displacement, size);
    const MapPoint from = pictureToMap({}, size);
    m_control.centre = {m_control.centre.x - (to.x - from.x), m_control.centre.y - (to.y - from.y)};
    takeView();
}

void DSMapControl::zoom(TwipPoint point, TwipSize size, double factor)
{
    // The negated comparison also turns away NaN, and 0 is refused before the division below.
    if (!m_instance || !m_instance->isDataBound || !m_control.theme || !(factor > 0))
        return;
    m_control.centre = pictureToMap(point, size);
    m_control.zoom /= factor;
    takeView();
    const MapTheme& theme = *m_control.theme;
    // Works the factor back out of the size that the theme has now, which is scale * normalSize *
    // factor. A size of 3 * normalSize with a scale of 2 gives 1.5.
    if (std::optional<double> scale = getChartSizeScale(*m_instance->getStyle(), theme.type)) {
        m_instance->chartSizeFactor = theme.size / (*scale * MapTheme::normalSize);
        if (theme.type == MapThemeType::bar)
            m_instance->chartWidthFactor = theme.width / MapTheme::normalSize;
    }
}

void DSMapJobServer::buildMapPicture(TwipSize size)
{
    run([&](DSMapControl& control) { control.buildMapPicture(size); });
}

void DSMapJobServer::buildLegendPicture(TwipSize size)
{
    run([&](DSMapControl& control) { control.buildLegendPicture(size); });
}

void DSMapJobServer::pan(TwipPoint displacement, TwipSize size)
{
    run([&](DSMapControl& control) { control.pan(displacement, size); });
}

void DSMapJobServer::zoom(TwipPoint point, TwipSize size, double factor)
{
    run([&](DSMapControl& control) { control.zoom(point, size, factor); });
}

DSMapState::Selection DSMapState::zoomToRectangle(const TwipRect& map, const TwipRect& selection) const
{
    constexpr double strongest = 0.05;
    // At least 1 each, so that an empty map doesn't lead to a division by zero.
    const double width = std::max(static_cast<Twips>(map.width() * getMapWidthShare()), 1);
    const double height = std::max(map.height(), 1);
    // The larger share wins, so that the whole rectangle fits. On a map of 3000 by 2000 without
    // its legend, a selection of 600 by 500 gives max(0.2, 0.25) = 0.25; a tiny one gives 0.05.
    return {std::max({selection.width() / width, selection.height() / height, strongest}),
        {selection.left + selection.width() / 2 - map.left, selection.top + selection.height() / 2 - map.top}};
}

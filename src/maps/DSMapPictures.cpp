// Builds the pictures of a map and its legend, plays them on a page, and traces points of the page back to the map.

#include "charts/valuegrid/DSValueGrids.h"
#include "ktlib/drawing/KTPort.h"
#include "ktlib/locale/KTLocale.h"
#include "maps/DSMapControl.h"
#include "reportdef/map/RDMapStyle.h"

static constexpr double twipsPerPoint = 20;

// The recording is finer than any printer.
template <typename Print>
static plat::Metafile recordPicture(MapSize points, Print print)
{
    constexpr double enlargement = 2;
    constexpr double largest = 1 << 21; // device units
    std::unique_ptr<plat::Surface> reference = plat::createPrinterInformation();
    const double dotsPerInch = reference->getInfo().horizontalDpi;
    // Points become device units at twice the printer's resolution: at 600 dpi, 198 points are
    // 2.75 inches, or 3300 units. The lower limit keeps a length of zero from giving an empty
    // picture, and the upper one keeps the result within 32 bits.
    auto toDevice = [&](double length) {
        return std::clamp(std::round(length / 72 * dotsPerInch * enlargement), 1.0, largest);
    };
    // The frame is in hundredths of a millimetre and comes from the rounded device length, so that
    // it agrees with the target: 3300 units at 600 dpi give 13970.
    auto toMetric = [&](double length) {
        return static_cast<std::int32_t>(std::lround(toDevice(length) * 2540 / dotsPerInch));
    };
    auto surface =
        plat::MetafileSurface::create(reference.get(), {0, 0, toMetric(points.width), toMetric(points.height)});
    print(*surface,
        plat::Rect {0, 0, static_cast<std::int32_t>(toDevice(points.width)),
            static_cast<std::int32_t>(toDevice(points.height))});
    return surface->close();
}

static Twips getLegendWidth(const DSMapState& instance, Twips width)
{
    // The fraction is cut off and the map takes the rest, so the two parts add up: of 10001 twips
    // with a map share of 0.75, the legend gets 2500 and the map 7501.
    return static_cast<Twips>(width * (1 - instance.getMapWidthShare()));
}

// The map's picture covers its part of the object and is cut off on two sides. The control keeps to what remains.
void DSMapControl::setVisibleArea(TwipSize size)
{
    m_control.visibleArea = {std::max(size.width - getLegendWidth(*m_instance, size.width), 1) / twipsPerPoint,
        std::max(size.height, 1) / twipsPerPoint};
}

// --- Building

// Pictures may be shrunk, but in other proportions they would lose regions at their edges.
static bool canServe(const DSMapState& instance, TwipSize size)
{
    constexpr double tolerance = 0.02;
    const TwipSize built = instance.pictureSize;
    // With 8000 by 6000 built, 4000 by 3000 gives 1 and is served, while 4000 by 3100 gives about
    // 0.968 and isn't. The conversion to double comes before the products, which could overflow as
    // integers.
    const double distortion =
        static_cast<double>(size.width) * built.height / (static_cast<double>(size.height) * built.width);
    return size.width <= built.width && size.height <= built.height && std::abs(distortion - 1) < tolerance;
}

void DSMapControl::createImage(TwipSize size)
{
    constexpr plat::LocaleId primaryLanguageMask = 0x3FF;
    constexpr plat::LocaleId japanese = 0x11;
    if (!m_instance || !m_instance->getMapGrid())
        return;
    // The low ten bits of a locale hold the primary language: 0x411 gives 0x11.
    if ((plat::getUserLocale() & primaryLanguageMask) == japanese)
        m_control.fontFace = u"ＭＳ Ｐゴシック";
    m_control.backColour = m_instance->getBackColour();
    // Must be asked before the builds, since buildMapPicture clears drawMap.
    const bool buildsAnew = m_instance->drawMap || !canServe(*m_instance, size);
    buildMapPicture(size);
    buildLegendPicture(size);
    // Set only after both builds, because canServe compares with the size of the old pictures.
    // When those serve a smaller size, the larger one stays on record.
    if (buildsAnew)
        m_instance->pictureSize = size;
}

void DSMapControl::buildMapPicture(TwipSize size)
{
    if (!m_instance || (m_instance->picture && !m_instance->drawMap && canServe(*m_instance, size)))
        return;
    setVisibleArea(size);
    const double pixels = m_control.getPixelsPerPoint();
    m_instance->picture = recordPicture({m_control.window.width / pixels, m_control.window.height / pixels},
        [&](plat::Surface& surface, const plat::Rect& target) { m_control.printMap(surface, target); });
    // Cleared last, so that a recording that throws is tried again.
    m_instance->drawMap = false;
}

void DSMapControl::buildLegendPicture(TwipSize size)
{
    if (!m_instance || (m_instance->legendPicture && !m_instance->drawLegend && canServe(*m_instance, size)))
        return;
    // The old legend goes first, so that a style without a legend, or a missing theme, leaves none
    // to draw.
    m_instance->legendPicture.reset();
    m_instance->drawLegend = false;
    const RDMapStyle* style = m_instance->getStyle();
    if (!style || !style->isLegendShown || !m_control.theme)
        return;

    MapLegend& legend = m_control.legend = {};
    legend.isCompact = style->legendLayout == RDMapLegendLayout::compact;
    if (style->usesLegendTitles) {
        legend.title = style->legendTitle;
        legend.subtitle = style->legendSubtitle;
    }
    if (m_control.theme->type == MapThemeType::bar) {
        legend.titleFontSize = 12;
        legend.bodyFontSize = 10.2;
    }
    GetLocaleInfoW(plat::LocaleItem::decimalSeparator, legend.decimalSeparator);
    GetLocaleInfoW(plat::LocaleItem::thousandsSeparator, legend.thousandsSeparator);

    setVisibleArea(size);
    double offered = getLegendWidth(*m_instance, size.width) / twipsPerPoint;
    const MapSize points = m_control.getLegendSize(offered);
    // draw gives the legend room only if the aspect is above 0, so a legend without height gets 1,
    // which also avoids a division by zero.
    m_instance->legendAspect = points.height > 0 ? points.width / points.height : 1;
    m_instance->legendPicture = recordPicture(points, [&](plat::Surface& surface, const plat::Rect& target) {
        // A hidden legend still gets an empty picture. It keeps its room, which draw fills with
        // the background colour.
        if (style->legendLayout != RDMapLegendLayout::hidden)
            m_control.printLegend(surface, target, offered);
    });
}

plat::Metafile DSMapControl::makeSamplePicture()
{
    constexpr MapSize size {198, 170}; // 7 by 6 cm
    // The sample has a control of its own, so its layer and bounds never get into m_control.
    MapControl sample;
    sample.layers.push_back({MapLayer::makeSample(), {}});
    sample.window = sample.visibleArea = size;
    sample.setBounds(sample.layers.front().data->getBounds());
    return recordPicture(
        size, [&](plat::Surface& surface, const plat::Rect& target) { sample.printMap(surface, target); });
}

// --- Drawing

static TwipRect fitTopLeft(TwipRect rect, double aspect)
{
    // A rectangle of 3000 by 1000 becomes 2000 by 1000 with an aspect of 2, and 3000 by 750 with
    // an aspect of 4.
    if (rect.height() * aspect <= rect.width())
        rect.right = rect.left + static_cast<Twips>(rect.height() * aspect);
    else
        rect.bottom = rect.top + static_cast<Twips>(rect.width() / aspect);
    return rect;
}

static TwipRect coverCentred(const TwipRect& rect, double aspect)
{
    // The cap keeps an extreme aspect from overflowing the size.
    auto toTwips = [](double length) { return static_cast<Twips>(std::min<double>(length, INT32_MAX / 2)); };
    TwipSize size {rect.width(), rect.height()};
    // The result overhangs instead of leaving a gap: 3000 by 1000 with an aspect of 2 becomes 3000
    // by 1500, and 250 stick out above and below.
    if (size.height * aspect < size.width)
        size.height = toTwips(size.width / aspect);
    else
        size.width = toTwips(size.height * aspect);
    return TwipRect {0, 0, size.width, size.height}.offsetBy(
        rect.left - (size.width - rect.width()) / 2, rect.top - (size.height - rect.height()) / 2);
}

static void playClipped(KTPort& port, const plat::Metafile& picture, const plat::Rect& target, const TwipRect& clip)
{
    port.save();
    // Keeps the overhang from coverCentred off the legend and the rest of the page.
    port.intersectClipRect(clip);
    picture.play(port.getSurface(), target);
    port.restore();
}

void DSMapControl::drawSamplePicture(KTPort& port, const TwipRect& rect) const
{
    constexpr std::int32_t inset = 3;
    const plat::Rect target = port.docRectToViewRect(rect);
    playClipped(port, m_samplePicture,
        {target.left + inset, target.top + inset, target.right - inset, target.bottom - inset}, rect);
}

void DSMapControl::draw(KTPort& port, const TwipRect& rect, const DSMapState* instance, DSMapParts parts) const
{
    instance = instance ? instance : m_instance;
    // Without an instance, only a request for both parts leads to the sample, so separate requests
    // for map and legend don't draw it twice.
    if (rect.isEmpty() || (!instance && parts != DSMapParts::both))
        return;
    if (!instance || !instance->isDataBound)
        return drawSamplePicture(port, rect);

    TwipRect mapPart = rect;
    TwipRect legendPart = rect;
    mapPart.right = legendPart.left =
        rect.right - (instance->legendAspect > 0 ? getLegendWidth(*instance, rect.width()) : 0);
    if (instance->legendPicture && parts != DSMapParts::map && !legendPart.isEmpty()) {
        // The fitted picture may leave part of this space free.
        port.fillRect(legendPart, {.colour = instance->getBackColour()});
        playClipped(port, *instance->legendPicture,
            port.docRectToViewRect(fitTopLeft(legendPart, instance->legendAspect)), legendPart);
    }
    if (instance->picture && parts != DSMapParts::legend) {
        playClipped(
            port, *instance->picture, port.docRectToViewRect(coverCentred(mapPart, instance->mapAspect)), mapPart);
    }
}

// --- Points

MapPoint DSMapControl::pictureToMap(TwipPoint point, TwipSize size)
{
    setVisibleArea(size);
    const double pixels = m_control.getPixelsPerPoint();
    // Undoes the placing in draw: the centre of the visible area lies at the centre of the window.
    // With a visible width of 375 points at 2 pixels each, 5000 twips are 250 points, so a window
    // 900 wide gives 450 + (250 - 187.5) * 2 = 575.
    return m_control.windowToMap(
        {m_control.window.width / 2 + (point.x / twipsPerPoint - m_control.visibleArea.width / 2) * pixels,
            m_control.window.height / 2 + (point.y / twipsPerPoint - m_control.visibleArea.height / 2) * pixels});
}

// The legend and the title cover what lies behind them.
std::optional<std::size_t> DSMapControl::findFeatureAt(TwipPoint point, TwipSize size)
{
    if (!m_instance || !m_instance->isDataBound)
        return std::nullopt;
    // Comes before the test below, as it also sets the visible area for this size.
    const MapPoint place = pictureToMap(point, size);
    if (point.x / twipsPerPoint >= m_control.visibleArea.width || point.y / twipsPerPoint < m_control.getTitleHeight())
        return std::nullopt;
    return m_control.searchAtPoint(place);
}

std::optional<KTString> DSMapControl::hitTest(TwipPoint point, TwipSize size)
{
    if (!m_control.theme || m_control.theme->type == MapThemeType::bar || m_control.theme->type == MapThemeType::pie)
        return std::nullopt;
    std::optional<std::size_t> feature = findFeatureAt(point, size);
    if (!feature)
        return std::nullopt;
    const KTString& key = m_control.getBoundLayer()->getFeatures()[*feature].key;
    const MapControl::FeatureData* data = m_control.getFeatureData(*feature);
    // A region without data or with several values shows just its key.
    return data && data->values.size() == 1 ? makeValueToolTip(key, data->values.front()) : key;
}

std::optional<KTString> DSMapControl::getRegionNameAt(TwipPoint point, TwipSize size)
{
    std::optional<std::size_t> feature = findFeatureAt(point, size);
    if (!feature)
        return std::nullopt;
    const MapControl::FeatureData* data = m_control.getFeatureData(*feature);
    // Unlike hitTest, this doesn't depend on the theme, and a region without data gets the key
    // from the map.
    return data ? data->rowName : m_control.getBoundLayer()->getFeatures()[*feature].key;
}

// The control keeps to the whole numbers that are stored, so that a restored view is the same.
void DSMapControl::takeView()
{
    m_instance->viewState.zoom = m_control.zoom;
    m_instance->viewState.centre = DSMapPoint::truncate(m_control.centre);
    m_instance->drawMap = true;
    restoreView();
}

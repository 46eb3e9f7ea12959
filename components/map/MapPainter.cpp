// Prints the layers, the theme and the labels of a map.

#include "map/MapCanvas.h"

#include <climits>
#include <random>
#include <unordered_set>

namespace {

using Point = MapCanvas::Point;
using Layer = MapControl::Layer;

constexpr MapCanvas::Line border {mapBorderColour, 0.45};
constexpr double colouredLineWidth = 2;

// Red sits in the lowest byte, and the three weights add up to 1, so the result runs from 0 to
// 255. Pure green gives 0.587 * 255, about 150, and counts as light; pure red gives about 76 and
// counts as dark.
bool isDark(plat::Colour colour)
{
    return 0.299 * (colour & 0xFF) + 0.587 * (colour >> 8 & 0xFF) + 0.114 * (colour >> 16 & 0xFF) < 135;
}

// The comparisons are strict, so boxes that merely share an edge do not overlap.
bool overlap(const MapBounds& a, const MapBounds& b)
{
    return a.xMin < b.xMax && b.xMin < a.xMax && a.yMin < b.yMax && b.yMin < a.yMax;
}

class MapPainter {
public:
    // Members are initialised in the order of their declaration, so m_page has to stay above
    // m_canvas, which takes its width. A scale exists only together with a theme and a bound
    // layer; the methods that use m_scale rely on this and do not check the layer again.
    MapPainter(const MapControl& control, plat::Surface& surface, const plat::Rect& target)
        : m_control(control)
        , m_page {control.window.width / control.getPixelsPerPoint(),
              control.window.height / control.getPixelsPerPoint()}
        , m_canvas(surface, target, m_page.width)
        , m_toPoints(control.getMapToPoints())
    {
        // The visible area is centred in the window, so the corner is half of what is left over on
        // each axis. The title takes its height from the top of the frame only.
        const Point corner {
            (m_page.width - control.visibleArea.width) / 2, (m_page.height - control.visibleArea.height) / 2};
        m_frame = {corner.x, corner.y + control.getTitleHeight(), m_page.width - corner.x, m_page.height - corner.y};
        if (control.theme && control.getBoundLayer())
            m_scale.emplace(control);
    }

    void paint();

private:
    Point toPoints(MapPoint point) const { return m_toPoints.apply({point.x, point.y}); }
    bool isShown(const Layer&) const;
    const MapControl::FeatureData* getData(const Layer&, std::size_t feature) const;
    plat::Colour getFill(const Layer&, std::size_t feature) const;
    plat::Path makePath(const MapFeature&) const;
    void paintLayer(const Layer&);
    void paintDots(const MapFeature&, double value);
    void paintSymbols();
    void paintLabels(const Layer&);
    void paintTitle();

    const MapControl& m_control;
    MapSize m_page; // the window, in points
    MapCanvas m_canvas;
    plat::Transform m_toPoints;
    MapBounds m_frame; // the visible area below the title; like the other boxes here, it is in points
    std::optional<MapThemeScale> m_scale;
    // Stays empty for ranged and dot density themes, which paint() uses to tell whether a hidden
    // layer has symbols that need labels.
    std::unordered_map<std::size_t, MapBounds> m_symbolBoxes; // by feature of the bound layer
    // Symbols enter first and labels follow in the order they are painted, so whatever comes
    // earlier keeps its place and later labels give way.
    std::vector<MapBounds> m_taken; // by symbols and labels
    // Shared by all layers, so a text that one layer has shown counts as a duplicate in the next.
    std::unordered_set<KTString> m_labels;
};

bool MapPainter::isShown(const Layer& layer) const
{
    const MapLayerSettings& settings = layer.settings;
    return settings.visible
        && (!settings.hasZoomRange || (m_control.zoom >= settings.zoomMin && m_control.zoom <= settings.zoomMax));
}

const MapControl::FeatureData* MapPainter::getData(const Layer& layer, std::size_t feature) const
{
    // Layers are matched by the address of their data. Features of other layers get null, as does
    // everything when there is no scale, and callers take null to mean that there is no value to
    // show.
    return m_scale && layer.data.get() == m_control.getBoundLayer() ? m_control.getFeatureData(feature) : nullptr;
}

plat::Colour MapPainter::getFill(const Layer& layer, std::size_t feature) const
{
    if (const MapControl::FeatureData* data = getData(layer, feature)) {
        // findRange returns null when the scale has no ranges, and the feature then gets the same
        // colour as one without a value.
        if (const MapRange* range = findRange(m_scale->ranges, m_scale->getMeasure(data->values)))
            return range->colour;
    }
    return layer.settings.overrideStyle ? layer.regionColour : MapControl::plainRegionColour;
}

// Corners that are too close to be told apart are left out, which keeps detailed layers small in documents.
plat::Path MapPainter::makePath(const MapFeature& feature) const
{
    constexpr double finest = 0.25;
    constexpr double pointSize = 3;
    plat::Path path;
    for (const MapFigure& figure : feature.figures) {
        // A figure must have at least one point. For point features the first one is all that is
        // drawn.
        Point last = toPoints(figure.points.front());
        if (feature.type == MapFeatureType::point) {
            addCircle(path, last, pointSize);
            continue;
        }
        // The path starts only when a second corner is far enough away, so a figure that shrinks
        // to less than the limit adds nothing at all.
        bool isStarted = false;
        for (const MapPoint corner : figure.points) {
            const Point next = toPoints(corner);
            // The distance is taken from the last corner that was kept, not from the one before,
            // so small steps add up. With corners 0.1 apart along x, those at 0.1 and 0.2 are
            // skipped and the one at 0.3 is drawn.
            if (std::abs(next.x - last.x) + std::abs(next.y - last.y) < finest)
                continue;
            if (!std::exchange(isStarted, true))
                path.moveTo(last);
            path.lineTo(last = next);
        }
        if (isStarted && feature.type == MapFeatureType::region)
            path.close();
    }
    return path;
}

void MapPainter::paintLayer(const Layer& layer)
{
    for (std::size_t index = 0; const MapFeature& feature : layer.data->getFeatures()) {
        // This has to come before the next line, which moves index on to the following feature.
        const bool isColoured = getData(layer, index) && m_scale->theme.type == MapThemeType::ranged;
        plat::Colour fill = getFill(layer, index++);
        if (feature.type != MapFeatureType::line) {
            m_canvas.drawPath(makePath(feature), fill, border);
        } else if (isColoured) { // the edges let a pale line show
            // The wider line goes first: 2 + 2 * 0.45 = 2.9 points, of which the coloured line
            // then leaves 0.45 visible on either side.
            m_canvas.drawPath(
                makePath(feature), {}, MapCanvas::Line {mapBorderColour, colouredLineWidth + 2 * border.width});
            m_canvas.drawPath(makePath(feature), {}, MapCanvas::Line {fill, colouredLineWidth});
        } else {
            m_canvas.drawPath(makePath(feature), {}, border);
        }
    }
}

// The dots follow a sequence that covers an area evenly, shaken a little. They are the same in every run.
void MapPainter::paintDots(const MapFeature& feature, double value)
{
    constexpr MapPoint step {0.7548776662466927, 0.5698402909980532};
    constexpr int triesPerDot = 100;
    // A figure is picked in proportion to the area of its box. Boxes of 3 and 1 give the totals 3
    // and 4; a draw of 0.5 looks for 2 and finds the first, a draw of 0.8 looks for 3.2 and finds
    // the second.
    std::vector<double> areas; // running totals, by figure
    for (const MapFigure& figure : feature.figures)
        areas.push_back((areas.empty() ? 0 : areas.back()) + figure.bounds.width() * figure.bounds.height());
    // Each feature starts a new generator with the default seed, which is what makes the dots
    // repeatable. Its numbers run from 1 to modulus - 1, so a draw is never 0 or 1 and the search
    // in the totals cannot run past the end.
    std::minstd_rand random;
    auto draw = [&] { return static_cast<double>(random()) / std::minstd_rand::modulus; };

    plat::Path dots;
    // Dots may overlap within this single path; filling by winding keeps the shared parts solid.
    dots.winding = true;
    auto count = static_cast<int>(std::lround(value / m_scale->dotValue));
    // In a unit square, count dots are about 1 / sqrt(count) apart, so a dot is shaken by at most
    // half that distance: 0.05 for 100 dots. The maximum keeps the root valid when a value rounds
    // to zero or is negative, in which case the loop draws nothing.
    const double shake = 0.5 / std::sqrt(std::max(count, 1));
    // The counter is also the position in the sequence. The limit ends the search in features that
    // fill little of their boxes, which may then get fewer dots than their value asks for.
    for (int tries = count * triesPerDot; count > 0 && tries > 0; --tries) {
        auto part = std::ranges::lower_bound(areas, draw() * areas.back()) - areas.begin();
        const MapBounds& box = feature.figures[static_cast<std::size_t>(part)].bounds;
        const MapPoint dot {box.xMin + box.width() * std::fmod(tries * step.x + shake * draw(), 1),
            box.yMin + box.height() * std::fmod(tries * step.y + shake * draw(), 1)};
        if (feature.contains(dot)) {
            addCircle(dots, toPoints(dot), m_scale->dotSize);
            --count;
        }
    }
    m_canvas.drawPath(std::move(dots), MapThemeScale::dotColour, {});
}

// Small symbols lie on top of large ones. Each is drawn a little above its anchor, which leaves room for the label.
void MapPainter::paintSymbols()
{
    const std::span<const MapFeature> features = m_control.getBoundLayer()->getFeatures();
    std::vector<std::pair<double, std::size_t>> bySize;
    for (std::size_t index = 0; index < features.size(); ++index) {
        // The negated size makes an ascending sort put the largest first: measures of 4, -9 and 1
        // become -9, -4 and -1. Equal sizes keep the order of the features.
        if (const MapControl::FeatureData* data = m_control.getFeatureData(index))
            bySize.emplace_back(-std::abs(m_scale->getMeasure(data->values)), index);
    }
    std::ranges::sort(bySize);

    for (auto [order, index] : bySize) {
        std::vector<double> values = m_control.getFeatureData(index)->values;
        const double measure = m_scale->getMeasure(values);
        Point at = toPoints(features[index].anchor);
        if (features[index].type == MapFeatureType::region)
            at.y -= m_control.labelFontSize * mapFontScale / 2;
        MapSize size {m_scale->getDiameter(measure), m_scale->getDiameter(measure)};
        switch (m_scale->theme.type) {
        case MapThemeType::ranged:
            // Leaves the whole method, since paintLayer has already shown these values as colours.
            return;
        case MapThemeType::dotDensity:
            paintDots(features[index], measure);
            // Skips the recording of a box below, so dots never keep a label away.
            continue;
        case MapThemeType::graduatedSymbol:
            // The diameter carries the sign of the measure, so that drawSymbol can tell negative
            // values apart.
            m_canvas.drawSymbol(at, std::copysign(size.width, measure), m_scale->theme.symbol);
            break;
        case MapThemeType::pie:
            m_canvas.drawPie(at, size.width, values);
            break;
        case MapThemeType::bar:
            // Zero joins the values so that the extent takes in the base line even when all bars
            // point the same way. With heights of 10 and -4, and 0 for zero, the extent is 14 and
            // the base line lies at 7 - 4 = 3 below the anchor, which centres the bars on it.
            values.push_back(0);
            std::ranges::transform(values, values.begin(), [&](double value) { return m_scale->getBarHeight(value); });
            auto [lowest, highest] = std::ranges::minmax(values);
            values.pop_back();
            size = {m_scale->barsWidth, highest - lowest};
            m_canvas.drawBars({at.x, at.y + size.height / 2 + lowest}, size.width, values);
            break;
        }
        // The box is kept twice: by feature, to place its own label below it, and in m_taken, to
        // hold other labels off.
        m_symbolBoxes[index] = m_taken.emplace_back(
            MapBounds {at.x - size.width / 2, at.y - size.height / 2, at.x + size.width / 2, at.y + size.height / 2});
    }
}

// A label is left out when it is much wider than its region, or would touch another label or a symbol. Where there are
// values, only their features are labelled.
void MapPainter::paintLabels(const Layer& layer)
{
    const MapLabelSettings& settings = layer.settings.labels;
    const bool isInRange = m_control.zoom >= settings.zoomMin && m_control.zoom <= settings.zoomMax;
    if (!layer.settings.autoLabel || (settings.hasZoomRange && !isInRange))
        return;
    // The limit counts the labels painted for this layer, not those that were left out.
    int remaining = settings.maximum > 0 ? settings.maximum : INT_MAX;
    const std::span<const MapFeature> features = layer.data->getFeatures();
    for (std::size_t index = 0; index < features.size() && remaining > 0; ++index) {
        const MapFeature& feature = features[index];
        if (m_scale && !getData(layer, index))
            continue;
        MapTextStyle style {m_control.fontFace, m_control.labelFontSize * mapFontScale};
        if (feature.type == MapFeatureType::region) {
            // The hypotenuse is the scale from map units to points, and it stays right when the
            // map is turned.
            const double room = feature.widthAtAnchor * std::hypot(m_toPoints.xx, m_toPoints.xy);
            const double fitting = room / std::max(style.measure(feature.key), 1.0);
            if (fitting < 0.65)
                continue;
            // Text shrinks to three quarters at most, so a label may stick out a little. For a
            // room of 40 and a text of 50, fitting is 0.8, and 0.8 * 0.92 = 0.736 is raised to
            // 0.75. From about 1.09 on, the text keeps its full size.
            style.size *= std::clamp(fitting * 0.92, 0.75, 1.0);
        }
        Point at = toPoints(feature.anchor);
        // The index alone is enough here: boxes exist only with a scale, and then other layers
        // were skipped above.
        if (auto symbol = m_symbolBoxes.find(index); symbol != m_symbolBoxes.end())
            at.y = symbol->second.yMax + style.size * 0.7;
        else if (feature.type == MapFeatureType::line)
            at.y -= style.size * 0.7 + colouredLineWidth;
        // Measured again, because the size may have changed since.
        const double width = style.measure(feature.key);
        MapBounds box {at.x - width / 2, at.y - style.size / 2, at.x + width / 2, at.y + style.size / 2};
        auto isInTheWay = [&](const MapBounds& other) { return overlap(box, other); };
        // Two opposite corners settle whether an upright box is inside. The text is recorded last,
        // so a label that found no room does not stop a later one with the same text.
        if (!m_frame.contains({box.xMin, box.yMin}) || !m_frame.contains({box.xMax, box.yMax})
            || (!settings.allowsOverlap && std::ranges::any_of(m_taken, isInTheWay))
            || (!m_labels.insert(feature.key).second && !settings.allowsDuplicates))
            continue;

        const plat::Colour fill = getFill(layer, index);
        // Clears the dots behind the text with the colour of the region.
        if (m_scale && m_scale->theme.type == MapThemeType::dotDensity)
            m_canvas.drawRectangle({box.xMin - 1, box.yMin}, {width + 2, style.size}, fill);
        const bool isOnDark = feature.type == MapFeatureType::region && isDark(fill);
        m_canvas.drawText({box.xMin, at.y}, feature.key, style, isOnDark ? mapPaperColour : mapTextColour);
        m_taken.push_back(box);
        --remaining;
    }
}

void MapPainter::paintTitle()
{
    const double height = m_control.getTitleHeight();
    if (height <= 0)
        return;
    // Covers whatever the layers have drawn above the frame, so the title must be painted after
    // them.
    m_canvas.drawRectangle({}, {m_page.width, m_frame.yMin}, m_control.backColour);
    MapTextStyle style {m_control.fontFace, height / 1.7, true};
    const double room = m_frame.width() * 0.96;
    // A long title first shrinks, to 0.6 at the least, and is then cut. With a room of 300, a
    // width of 399 gives 0.75 and fits, while 999 would need 0.3 and is shortened at 0.6. Adding 1
    // keeps the divisor above zero for an empty title.
    style.size *= std::clamp(room / (style.measure(m_control.title) + 1), 0.6, 1.0);
    const KTString text = style.shorten(m_control.title, room);
    m_canvas.drawText(
        {(m_page.width - style.measure(text)) / 2, m_frame.yMin - height / 2}, text, style, mapTextColour);
}

// The symbols of a theme, and their labels, are shown even when their layer is hidden.
void MapPainter::paint()
{
    m_canvas.drawRectangle({}, m_page, m_control.backColour);
    // The first layer in the list is the topmost, so painting runs backwards. Labels run forwards,
    // which lets the upper layers claim room first; they need the symbol boxes and therefore
    // follow paintSymbols.
    for (auto layer = m_control.layers.rbegin(); layer != m_control.layers.rend(); ++layer) {
        if (isShown(*layer))
            paintLayer(*layer);
    }
    if (m_scale)
        paintSymbols();
    for (const Layer& layer : m_control.layers) {
        if (isShown(layer) || (layer.data.get() == m_control.getBoundLayer() && !m_symbolBoxes.empty()))
            paintLabels(layer);
    }
    paintTitle();
}

} // namespace

void MapControl::printMap(plat::Surface& surface, const plat::Rect& target) const
{
    if (!target.isEmpty())
        MapPainter(*this, surface, target).paint();
}

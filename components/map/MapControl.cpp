/*
 * Keeps the layers of a map, ties the rows of a dataset to the features of one of them, and
 * converts between window and map. Callers can rank layers with findMatches and then bind one,
 * which fills the data that getFeatureData hands out by the index of a feature. Everything about
 * the view goes through getMapToPoints, which is computed anew from the public fields at each
 * call, so changes to them need no update.
 */
#include "map/MapControl.h"

#include "map/MapCanvas.h"

MapControl::Layer* MapControl::findLayer(const KTString& name)
{
    auto found = std::ranges::find_if(layers, [&](const Layer& layer) { return layer.data->getName() == name; });
    return found == layers.end() ? nullptr : &*found;
}

// --- Data

std::vector<KTString> MapDataset::getNames() const
{
    std::vector<KTString> names;
    std::ranges::transform(rows, std::back_inserter(names), &Row::name);
    return names;
}

std::vector<MapMatch> MapControl::findMatches(
    const MapDataset& dataset, std::span<const std::shared_ptr<const MapLayer>> installed, int threshold) const
{
    std::vector<MapMatch> matches;
    const std::vector<KTString> groups = dataset.getNames();
    auto test = [&](const std::shared_ptr<const MapLayer>& layer) {
        // A layer that is both loaded and installed is listed once.
        if (std::ranges::count(matches, layer, &MapMatch::layer) > 0)
            return;
        // Rows and features are counted apart: two rows with the same name are two matches, but
        // name one feature.
        std::vector<bool> isNamed(layer->getFeatures().size());
        std::size_t rows = 0;
        const MapNames& names = layer->chooseNames(groups);
        for (const KTString& group : groups) {
            if (std::optional<std::size_t> feature = names.find(group)) {
                isNamed[*feature] = true;
                ++rows;
            }
        }
        // Multiplying avoids rounding: 7 of 10 rows at a threshold of 70 compare as 700 >= 700 and
        // pass. The test for rows > 0 refuses a layer without matches even at threshold 0, and so
        // also keeps the division below from having no features.
        if (rows > 0 && rows * 100 >= dataset.rows.size() * static_cast<std::size_t>(threshold)) {
            auto named = static_cast<double>(std::count(isNamed.begin(), isNamed.end(), true));
            matches.push_back({layer, rows, named / static_cast<double>(isNamed.size())});
        }
    };
    for (const Layer& layer : layers)
        test(layer.data);
    std::ranges::for_each(installed, test);
    return matches;
}

std::vector<std::size_t> MapControl::bind(const MapDataset& dataset, std::shared_ptr<const MapLayer> layer)
{
    // A loaded layer of the same name gets the new data but keeps its place, settings and colour.
    if (Layer* loaded = findLayer(layer->getName()))
        loaded->data = layer;
    else
        layers.insert(layers.begin(), Layer {.data = layer, .settings = {}});
    m_boundLayer = std::move(layer);
    m_fields = dataset.fields;
    m_data.assign(m_boundLayer->getFeatures().size(), std::nullopt);

    const MapNames& names = m_boundLayer->chooseNames(dataset.getNames());
    std::vector<std::size_t> unmatched;
    std::vector<double> rowCounts(m_data.size());
    for (std::size_t index = 0; index < dataset.rows.size(); ++index) {
        const MapDataset::Row& row = dataset.rows[index];
        std::optional<std::size_t> feature = names.find(row.name);
        if (!feature) {
            unmatched.push_back(index);
            continue;
        }
        if (!m_data[*feature])
            m_data[*feature] = {row.name, std::vector<double>(m_fields.size())};
        const double count = ++rowCounts[*feature];
        for (std::size_t field = 0; field < std::min(m_fields.size(), row.values.size()); ++field) {
            double& total = m_data[*feature]->values[field];
            const double value = std::isfinite(row.values[field]) ? row.values[field] : 0;
            // The average is kept up to date row by row, without a second pass: 4 and then 10 give
            // 4, then 4 + (10 - 4) / 2 = 7. A value that isn't finite enters as 0.
            total += dataset.aggregation == MapDataset::Aggregation::sum ? value : (value - total) / count;
        }
    }
    return unmatched;
}

// The layer itself stays loaded. The theme goes too, because it can't be scaled without a bound
// layer.
void MapControl::unbind()
{
    m_boundLayer = nullptr;
    m_fields.clear();
    m_data.clear();
    theme.reset();
}

const MapControl::FeatureData* MapControl::getFeatureData(std::size_t feature) const
{
    return feature < m_data.size() && m_data[feature] ? &*m_data[feature] : nullptr;
}

// --- The view

void MapControl::setBounds(const MapBounds& bounds)
{
    constexpr double aroundOnePoint = 100'000;
    centre = bounds.centre();
    // The zoom is the width of the view in map units. In a window of 600 by 300, bounds of 10 by 8
    // need max(10, 8 * 2) = 16.
    zoom = std::max(bounds.width(), bounds.height() * window.width / window.height);
    // Written this way, the test also catches a NaN, besides the zero extent of a single point.
    if (!(zoom > 0))
        zoom = aroundOnePoint;
}

double MapControl::getPixelsPerPoint() const
{
    return std::min(window.width / visibleArea.width, window.height / visibleArea.height);
}

double MapControl::getTitleHeight() const
{
    return title.isEmpty() ? 0 : std::min(titleFontSize * mapFontScale * 1.7, visibleArea.height / 4);
}

// Symbols at the edge of a layer of points need more room than outlines do.
plat::Transform MapControl::getMapToPoints() const
{
    const bool showsPoints = m_boundLayer && m_boundLayer->getFeatureType() == MapFeatureType::point;
    const double margin = std::min(visibleArea.width, visibleArea.height) * (showsPoints ? 0.1 : 0.03);
    const double stretch = getTrueStretch(m_boundLayer ? m_boundLayer->getBounds().centre() : MapPoint());
    // The smaller scale wins, so that the view fits both ways. A visible area of 200 by 200 with
    // margins of 6, no title, no stretch and a zoom of 94 gives 188 / 94 = 2 points per unit.
    const double scale = std::min((visibleArea.width - 2 * margin) / zoom,
        (visibleArea.height - getTitleHeight() - 2 * margin) / (zoom * window.height / window.width * stretch));

    MapAffineTransform turn = displayTransform;
    // A determinant that is zero or not finite has no usable inverse, which windowToMap needs.
    if (!std::isnormal(turn.a * turn.e - turn.b * turn.d))
        turn = {};
    const double pixels = getPixelsPerPoint();
    // The order matters: the centre must lie at the origin before the turn, so that the view turns
    // around it. The scale then flips y, which grows upwards on the map, and the last shift moves
    // the middle down by half the title's height.
    return plat::Transform {.dx = -centre.x, .dy = -centre.y}
        .then({.xx = turn.a, .xy = turn.d, .yx = turn.b, .yy = turn.e})
        .then({.xx = scale,
            .yy = -scale * stretch,
            .dx = window.width / pixels / 2,
            .dy = (window.height / pixels + getTitleHeight()) / 2});
}

MapPoint MapControl::windowToMap(plat::PathPoint point) const
{
    const double pixels = getPixelsPerPoint();
    const plat::PathPoint found = getMapToPoints().inverse().apply({point.x / pixels, point.y / pixels});
    return {found.x, found.y};
}

plat::PathPoint MapControl::mapToWindow(MapPoint point) const
{
    const plat::PathPoint found = getMapToPoints().apply({point.x, point.y});
    return {found.x * getPixelsPerPoint(), found.y * getPixelsPerPoint()};
}

std::optional<std::size_t> MapControl::searchAtPoint(MapPoint point) const
{
    constexpr double reach = 0.03; // of lines and points, as a share of the view
    std::optional<std::size_t> nearest;
    // The limit shrinks to each nearer feature found, and of equally near ones the first stays. A
    // feature that contains the point ends the search at once, even if a near one came before.
    double distance = zoom * reach;
    for (std::size_t i = 0; m_boundLayer && i < m_boundLayer->getFeatures().size(); ++i) {
        const MapFeature& feature = m_boundLayer->getFeatures()[i];
        if (feature.contains(point))
            return i;
        if (feature.type != MapFeatureType::region && feature.getDistance(point) < distance) {
            distance = feature.getDistance(point);
            nearest = i;
        }
    }
    return nearest;
}

/*
 * Projects degrees to a flat map and does the geometry that features need there. The constructors
 * compute bounds once, and later tests use them to reject far points before walking any edges.
 * Counting where an outline crosses a horizontal line is the shared basis of the inside test and
 * of the label anchor. Combining regions works on their edges alone, then builds a new feature,
 * whose constructor derives bounds and anchor afresh.
 */
#include "map/MapFeature.h"

#include <numbers>
#include <set>

static constexpr double earthRadius = 6378137;
static constexpr double radiansPerDegree = std::numbers::pi / 180;
// Latitude is scaled down before the Mercator formula and the result scaled up again, which keeps
// even the poles finite: 90° is treated as 72°, giving a y of about 2.3 earth radii.
static constexpr double millerFactor = 0.8;

MapPoint projectToMap(double longitude, double latitude)
{
    return {earthRadius * longitude * radiansPerDegree,
        earthRadius * std::asinh(std::tan(millerFactor * latitude * radiansPerDegree)) / millerFactor};
}

double getTrueStretch(MapPoint point)
{
    constexpr double highest = 70 * radiansPerDegree;
    // Inverts the y of projectToMap. The projection stretches x by 1 / cos(latitude) but y only by
    // 1 / cos(0.8 * latitude), and the quotient is the missing factor: about 1.34 at 60°.
    double latitude = std::atan(std::sinh(millerFactor * point.y / earthRadius)) / millerFactor;
    // Towards a pole the cosine below goes to zero and the factor would grow without limit. The
    // clamp holds it at about 1.64.
    latitude = std::clamp(latitude, -highest, highest);
    return std::cos(millerFactor * latitude) / std::cos(latitude);
}

void MapBounds::include(MapPoint point) { include(MapBounds {point.x, point.y, point.x, point.y}); }

// Unset bounds have infinite limits the wrong way round, so they change nothing when included and
// take on the first box that is included in them.
void MapBounds::include(const MapBounds& other)
{
    *this = {
        std::min(xMin, other.xMin), std::min(yMin, other.yMin), std::max(xMax, other.xMax), std::max(yMax, other.yMax)};
}

// --- Figures

template <typename Visit>
static void forEachEdge(const MapFigure& outline, Visit visit)
{
    // The last point is joined to the first. Where the data already repeats the first point at the
    // end, this only adds an edge without length, which has no crossing and no area.
    for (std::size_t i = 0; i < outline.points.size(); ++i)
        visit(outline.points[i], outline.points[i + 1 < outline.points.size() ? i + 1 : 0]);
}

// Visits the x of each place where the outline crosses a horizontal line.
template <typename Visit>
static void forEachCrossing(const MapFigure& outline, double y, Visit visit)
{
    if (y < outline.bounds.yMin || y > outline.bounds.yMax)
        return;
    forEachEdge(outline, [&](MapPoint a, MapPoint b) {
        // A corner exactly on the line counts as below it. So a line through a corner isn't
        // counted twice, a level edge isn't counted at all, the divisor is never zero, and a
        // closed outline has an even number of crossings.
        if ((a.y > y) != (b.y > y))
            visit(a.x + (y - a.y) / (b.y - a.y) * (b.x - a.x));
    });
}

MapFigure::MapFigure(std::vector<MapPoint> figurePoints)
    : points(std::move(figurePoints))
{
    for (const MapPoint point : points)
        bounds.include(point);
}

double MapFigure::getArea() const
{
    double twice = 0;
    // Sums the signed trapezoids under the edges. The sign depends on the direction of the
    // outline, hence the absolute value at the end.
    forEachEdge(*this, [&](MapPoint a, MapPoint b) { twice += (b.x - a.x) * (a.y + b.y); });
    return std::abs(twice) / 2;
}

bool MapFigure::surrounds(MapPoint point) const
{
    bool isInside = false;
    if (bounds.contains(point))
        forEachCrossing(*this, point.y, [&](double x) { isInside ^= x > point.x; });
    return isInside;
}

// --- Features

// The anchor is the middle of a wide horizontal stretch of the region, near the middle of its largest part.
static void placeAnchor(MapFeature& region)
{
    const MapBounds& part = std::ranges::max_element(region.figures, {}, &MapFigure::getArea)->bounds;
    double best = 0;
    for (const double offset : {0.0, 0.08, -0.08, 0.16, -0.16, 0.26, -0.26}) {
        const double y = part.centre().y + offset * part.height();
        std::vector<double> crossings;
        // Crossings of all outlines are needed, since holes interrupt the region. With an outline
        // from 0 to 10 and a hole from 4 to 6, the sorted pairs are 0 to 4 and 6 to 10.
        for (const MapFigure& outline : region.figures)
            forEachCrossing(outline, y, [&](double x) { crossings.push_back(x); });
        std::ranges::sort(crossings);
        for (std::size_t i = 0; i + 1 < crossings.size(); i += 2) {
            const MapPoint middle {(crossings[i] + crossings[i + 1]) / 2, y};
            const double width = crossings[i + 1] - crossings[i];
            // A stretch away from the middle must be clearly wider to win: at offset 0.26 its
            // width counts only 0.48. Equal scores keep the earlier one. If none qualifies, the
            // anchor stays at the centre of the bounds.
            if (const double score = width * (1 - 2 * std::abs(offset)); score > best && part.contains(middle)) {
                best = score;
                region.anchor = middle;
                region.widthAtAnchor = width;
            }
        }
    }
}

static double getLength(const MapFigure& line)
{
    double length = 0;
    for (std::size_t i = 1; i < line.points.size(); ++i)
        length += std::hypot(line.points[i].x - line.points[i - 1].x, line.points[i].y - line.points[i - 1].y);
    return length;
}

static MapPoint findMiddle(const MapFigure& line)
{
    double remaining = getLength(line) / 2;
    for (std::size_t i = 1; i < line.points.size(); ++i) {
        const MapPoint from = line.points[i - 1];
        const MapPoint way {line.points[i].x - from.x, line.points[i].y - from.y};
        const double length = std::hypot(way.x, way.y);
        // Being strict, this skips segments without length, so the division is never by zero. A
        // line of no length at all falls through to its first point.
        if (remaining < length)
            return {from.x + way.x * remaining / length, from.y + way.y * remaining / length};
        remaining -= length;
    }
    return line.points.front();
}

MapFeature::MapFeature(KTString name, MapFeatureType featureType, std::vector<MapFigure> parts)
    : key(std::move(name))
    , type(featureType)
    , figures(std::move(parts))
{
    // This comes first because the code below and getDistance take the first point of a figure
    // without a check.
    std::erase_if(figures, [](const MapFigure& figure) { return figure.points.empty(); });
    for (const MapFigure& figure : figures)
        bounds.include(figure.bounds);
    anchor = bounds.centre();
    if (type == MapFeatureType::region && !figures.empty())
        placeAnchor(*this);
    else if (type == MapFeatureType::line && !figures.empty())
        anchor = findMiddle(*std::ranges::max_element(figures, {}, getLength));
}

bool MapFeature::contains(MapPoint point) const
{
    // A point in a hole lies in the outer outline and in that of the hole, which makes two and so
    // outside. An island in the hole makes three, inside again.
    return type == MapFeatureType::region && bounds.contains(point)
        && std::ranges::count_if(figures, [&](const MapFigure& outline) { return outline.surrounds(point); }) % 2 == 1;
}

double MapFeature::getDistance(MapPoint point) const
{
    double nearest = std::hypot(point.x - anchor.x, point.y - anchor.y);
    for (const MapFigure& figure : figures) {
        // The first step goes from the first point to itself, so a figure of a single point is
        // measured too.
        MapPoint a = figure.points.front();
        for (const MapPoint b : figure.points) {
            const MapPoint way {b.x - a.x, b.y - a.y};
            const double square = way.x * way.x + way.y * way.y;
            double along = square > 0 ? ((point.x - a.x) * way.x + (point.y - a.y) * way.y) / square : 0;
            along = std::clamp(along, 0.0, 1.0);
            nearest = std::min(nearest, std::hypot(a.x + along * way.x - point.x, a.y + along * way.y - point.y));
            a = b;
        }
    }
    return nearest;
}

// An edge that occurs twice lies between two of the regions. The remaining ones meet in even numbers at each corner,
// so following them always leads back to the start.
static std::vector<MapFigure> dissolveBorders(const std::vector<MapFigure>& outlines)
{
    std::set<std::pair<MapPoint, MapPoint>> edges; // each in both directions
    auto toggle = [&](MapPoint a, MapPoint b) {
        // A second occurrence removes what the first one added. Shared borders vanish only if both
        // regions use exactly equal points. An edge from a point to itself is added and removed at
        // once.
        for (const auto& edge : {std::pair(a, b), std::pair(b, a)}) {
            if (edges.erase(edge) == 0)
                edges.insert(edge);
        }
    };
    for (const MapFigure& outline : outlines)
        forEachEdge(outline, toggle);

    std::vector<MapFigure> result;
    while (!edges.empty()) {
        std::vector<MapPoint> points;
        MapPoint at = edges.begin()->first;
        // The lower bound finds any edge that still leaves this corner. Each edge is removed in
        // both directions as it is followed, so the walk can't turn back and ends when its corner
        // has none left.
        for (auto next = edges.begin(); next != edges.end() && next->first == at;
             next = edges.lower_bound({at, {-MapBounds::far, -MapBounds::far}})) {
            points.push_back(at);
            at = next->second;
            toggle(points.back(), at);
        }
        result.emplace_back(std::move(points));
    }
    return result;
}

MapFeature combineFeatures(KTString key, std::span<const MapFeature* const> features)
{
    // The first feature decides the type, and features of another type are left out, as lines and
    // regions can't form one feature.
    const MapFeatureType type = features.empty() ? MapFeatureType::region : features.front()->type;
    std::vector<MapFigure> figures;
    for (const MapFeature* feature : features) {
        if (feature->type == type)
            figures.insert(figures.end(), feature->figures.begin(), feature->figures.end());
    }
    return {std::move(key), type, type == MapFeatureType::region ? dissolveBorders(figures) : std::move(figures)};
}

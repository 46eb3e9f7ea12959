#pragma once

#include "ktlib/base/KTString.h"

// Map coordinates are metres at the equator in the Miller projection. x runs to the east and y to the north.
struct MapPoint {
    double x = 0;
    double y = 0;
    auto operator<=>(const MapPoint&) const = default;
};

MapPoint projectToMap(double longitude, double latitude); // from degrees
// Returns the factor for y that gives the shapes around that point their true proportions.
double getTrueStretch(MapPoint);

struct MapBounds {
    static constexpr double far = std::numeric_limits<double>::infinity();

    double xMin = far;
    double yMin = far;
    double xMax = -far;
    double yMax = -far;

    bool isSet() const { return xMin <= xMax; }
    double width() const { return isSet() ? xMax - xMin : 0; }
    double height() const { return isSet() ? yMax - yMin : 0; }
    MapPoint centre() const { return isSet() ? MapPoint {(xMin + xMax) / 2, (yMin + yMax) / 2} : MapPoint(); }
    bool contains(MapPoint p) const { return p.x >= xMin && p.x <= xMax && p.y >= yMin && p.y <= yMax; }
    void include(MapPoint);
    void include(const MapBounds&);
};

// A closed outline, an open line or a single point, depending on its feature.
struct MapFigure {
    explicit MapFigure(std::vector<MapPoint>);

    double getArea() const;
    bool surrounds(MapPoint) const;

    std::vector<MapPoint> points;
    MapBounds bounds;
};

// The numbers are stored in report files.
enum class MapFeatureType : std::int32_t { region = 0, line = 1, point = 2 };

// One named thing on a map. A region is what lies inside an odd number of its outlines.
struct MapFeature {
    MapFeature(KTString key, MapFeatureType, std::vector<MapFigure>);

    bool contains(MapPoint) const;
    double getDistance(MapPoint) const; // to its nearest line or point

    KTString key;
    struct Name {
        KTString property;
        KTString text;
    };
    std::vector<Name> otherNames; // such as codes and translations
    MapFeatureType type;
    std::vector<MapFigure> figures;
    MapBounds bounds;
    MapPoint anchor; // where its label and its symbol go; inside a region
    double widthAtAnchor = 0; // of a region
};

// Returns one feature that covers them all. Borders that two regions share are removed.
MapFeature combineFeatures(KTString key, std::span<const MapFeature* const>);

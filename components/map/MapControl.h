#pragma once

#include "map/MapLayer.h"
#include "map/MapTheme.h"
#include "platform/drawing/Surface.h"

struct MapSize {
    double width = 0;
    double height = 0;
};

// Values by the names of features.
struct MapDataset {
    enum class Aggregation { sum, average }; // of the rows that name the same feature
    struct Row {
        KTString name;
        std::vector<double> values; // by field
    };

    std::vector<KTString> fields;
    std::vector<Row> rows;
    Aggregation aggregation = Aggregation::sum;

    std::vector<KTString> getNames() const; // of the rows
};

// How well the rows of a dataset fit a layer.
struct MapMatch {
    std::shared_ptr<const MapLayer> layer;
    std::size_t sourceMatches; // the rows that name a feature
    double tableMatches; // the share of the features that are named
};

// Font sizes are nominal points. They are printed smaller, at the scale of a report's page.
struct MapLegend {
    bool isCompact = false; // without titles and counts
    std::optional<KTString> title; // without one, the name of the field
    KTString subtitle;
    double titleFontSize = 13.2;
    double bodyFontSize = 12.2;
    KTString decimalSeparator = u".";
    KTString thousandsSeparator = u",";
};

// Draws layers, and on one of them the values of a dataset. It shows them in a window, which has no screen behind it.
class MapControl {
public:
    static constexpr plat::Colour plainRegionColour = 0xE4EEF2;
    struct Layer {
        std::shared_ptr<const MapLayer> data;
        MapLayerSettings settings;
        plat::Colour regionColour = plainRegionColour; // see MapLayerSettings::overrideStyle
    };
    // What the dataset says about a feature of the bound layer.
    struct FeatureData {
        KTString rowName; // of its first row
        std::vector<double> values;
    };

    // --- Layers. The first one lies on top.
    std::vector<Layer> layers;
    Layer* findLayer(const KTString& name); // null when there is none

    // --- Data
    // Returns the layers, loaded ones first, in which at least `threshold` percent of the rows name a feature.
    std::vector<MapMatch> findMatches(
        const MapDataset&, std::span<const std::shared_ptr<const MapLayer>> installed, int threshold) const;
    // Loads the layer if it isn't loaded. Returns the indexes of the rows that name no feature.
    std::vector<std::size_t> bind(const MapDataset&, std::shared_ptr<const MapLayer>);
    void unbind();
    const MapLayer* getBoundLayer() const { return m_boundLayer.get(); }
    const std::vector<KTString>& getFields() const { return m_fields; }
    const FeatureData* getFeatureData(std::size_t feature) const; // null when no row names it

    // --- Appearance
    std::optional<MapTheme> theme;
    MapLegend legend;
    KTString title;
    KTString fontFace = u"Arial";
    double titleFontSize = 27;
    double labelFontSize = 16;
    plat::Colour backColour = 0xFFFFFF;

    // --- The view. It is a box of the window's proportions, which is fitted into the visible area below the title.
    MapSize window {600, 600}; // pixels
    // The part in the middle of the window that reaches the page, with its size there in points. It is as wide or as
    // high as the window.
    MapSize visibleArea {200, 200};
    MapAffineTransform displayTransform; // it turns and stretches the view around its centre
    MapPoint centre;
    double zoom = 1;

    void setBounds(const MapBounds&); // shows all of them
    MapPoint windowToMap(plat::PathPoint) const;
    plat::PathPoint mapToWindow(MapPoint) const;
    std::optional<std::size_t> searchAtPoint(MapPoint) const; // a feature of the bound layer

    // --- Printing
    void printMap(plat::Surface&, const plat::Rect&) const; // the whole window
    // Returns the size in points. The legend is padded to the width that is offered, and is wider if it must be.
    MapSize getLegendSize(double offeredWidth) const;
    void printLegend(plat::Surface&, const plat::Rect&, double offeredWidth) const;

    // For the painters. Points count from the window's corner.
    double getPixelsPerPoint() const;
    plat::Transform getMapToPoints() const;
    double getTitleHeight() const; // points

private:
    std::shared_ptr<const MapLayer> m_boundLayer;
    std::vector<KTString> m_fields;
    std::vector<std::optional<FeatureData>> m_data; // by feature
};

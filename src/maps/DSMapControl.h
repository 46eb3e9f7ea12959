#pragma once

#include "map/MapControl.h"
#include "maps/DSMapState.h"

class KTPort;

enum class DSMapBinding : bool { full, layoutOnly };
enum class DSMapParts { both, map, legend };

// Drives the map control for one instance at a time: it loads the layers, binds the value grid, makes the theme from
// the style, and prints the pictures. It runs on the thread of the job server and takes no locks.
class DSMapControl {
public:
    DSMapControl();

    // --- Instances and their layers (DSMapControl.cpp)
    KTCode setMapInstance(DSMapState*, DSMapBinding); // fails when no layer has the regions of its data
    DSMapState* getMapInstance() const { return m_instance; }
    void restoreView();

    // --- Pictures (DSMapPictures.cpp). Sizes are those of the whole object.
    void createImage(TwipSize);
    void buildMapPicture(TwipSize);
    void buildLegendPicture(TwipSize);
    void draw(KTPort&, const TwipRect&, const DSMapState*, DSMapParts) const; // null: the bound instance
    // Points count from the corner of the object.
    std::optional<KTString> hitTest(TwipPoint, TwipSize); // the region and its value
    std::optional<KTString> getRegionNameAt(TwipPoint, TwipSize); // as the report's data names it

    // --- For designers
    void applySavedCoordSys();
    void reloadLayers();
    void pan(TwipPoint displacement, TwipSize);
    void zoom(TwipPoint, TwipSize, double factor);

private:
    using Layers = std::vector<std::shared_ptr<const MapLayer>>;
    static constexpr double windowHeight = 600;

    // DSMapControl.cpp
    void loadLayers(DSMapBinding);
    void captureState();
    void resizeWindow() { m_control.window = {std::trunc(m_instance->mapAspect * windowHeight), windowHeight}; }
    static Layers getInstalledLayers();

    // DSMapBinding.cpp
    KTCode buildMap();
    KTResult<MapDataset> makeDataset() const;
    KTCode bindData(const MapDataset&, const Layers& candidates);
    std::shared_ptr<const MapLayer> resolveBinding(std::span<const MapMatch>);
    void addBackground(const Layers&);
    void createTheme();
    void centreOnMatchedRegions();

    // DSMapCombinedRegions.cpp
    KTString getCombinedLayerName() const;
    std::vector<KTString> getNamedGroupMembers(const KTString& group) const;
    using FindMembers = std::function<KTResult<std::vector<KTString>>(const KTString& group)>;
    KTCode bindCombinedRegions(const MapDataset& groups, const Layers&, const FindMembers&);
    KTCode bindOlapMembers(const MapDataset& groups, const Layers&);

    // DSMapPictures.cpp
    void setVisibleArea(TwipSize);
    MapPoint pictureToMap(TwipPoint, TwipSize);
    std::optional<std::size_t> findFeatureAt(TwipPoint, TwipSize);
    void takeView();
    void drawSamplePicture(KTPort&, const TwipRect&) const;
    static plat::Metafile makeSamplePicture();

    MapControl m_control;
    DSMapState* m_instance = nullptr;
    std::uint64_t m_gridRevision = 0; // of the grid that the instance had when it was bound
    bool m_hasLayoutOnlyLayers = false;
    plat::Metafile m_samplePicture;
};

std::optional<double> getChartSizeScale(const RDMapStyle&, MapThemeType); // nothing unless it has pies or bars

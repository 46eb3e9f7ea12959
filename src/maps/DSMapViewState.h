#pragma once

#include "ktlib/archive/KTRecordLayout.h"
#include "map/MapFeature.h"
#include "map/MapSettings.h"

// Map coordinates are stored as whole numbers.
struct DSMapPoint {
    std::int32_t x = 0;
    std::int32_t y = 0;
    bool operator==(const DSMapPoint&) const = default;

    static DSMapPoint truncate(MapPoint);
};

// One layer that was loaded into the map control.
struct DSMapLayerState : MapLayerSettings {
    KTString name;
    KTString file; // empty for the layer of combined regions, which is always built anew
    DSMapPoint min; // its bounds
    DSMapPoint max;
    MapFeatureType featureType = MapFeatureType::region;
    std::int32_t layerType = 0;

    static KTRecordLayout layout();
};

// A display coordinate system. The map control takes its affine transform; the rest is only loaded and stored again.
struct DSMapCoordSysState {
    static constexpr std::int16_t metres = 7;

    std::int16_t type = 0;
    std::int16_t units = metres;
    MapAffineTransform affine;
    std::int16_t affineUnits = metres;
    DSMapPoint min;
    DSMapPoint max;
    double originLongitude = 0;
    double originLatitude = 0;
    double standardParallelOne = 0;
    double standardParallelTwo = 0;
    double azimuth = 0;
    double scaleFactor = 0;
    double falseEasting = 0;
    double falseNorthing = 0;
    double range = 0;

    // The datum
    std::int16_t ellipsoid = 0;
    double shiftX = 0;
    double shiftY = 0;
    double shiftZ = 0;
    double rotateX = 0;
    double rotateY = 0;
    double rotateZ = 0;
    double scaleAdjust = 0;
    double primeMeridian = 0;

    static KTRecordLayout layout();
};

// How a map was last laid out, so that it looks the same when saved data is opened.
struct DSMapViewState {
    double zoom = 0;
    DSMapPoint centre;
    std::vector<DSMapLayerState> layers; // from the top; none until the map is first built
    std::uint16_t currentLayer = 0; // the one that the data is bound to
    DSMapCoordSysState coordinateSystem;
    KTString firstText; // these two are only loaded and stored again
    KTString secondText;

    const DSMapLayerState* getCurrentLayer() const; // null when there is none
    // Both keep the current layer by its name. A layer replaces one of the same name.
    void addLayer(DSMapLayerState);
    bool removeLayer(const KTString& name);

    KTCode store(KTRecordArchive&) const;
    KTCode load(KTRecordArchive&);
    static KTRecordLayout layout();
};

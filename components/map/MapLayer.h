#pragma once

#include "map/MapFeature.h"

// Finds features by one of their properties. Letter case, outer blanks and the format of whole numbers don't count.
class MapNames {
public:
    explicit MapNames(KTString property)
        : m_property(std::move(property))
    {
    }

    const KTString& getProperty() const { return m_property; }
    enum class IfTaken : bool { keepFirst, dropBoth };
    void add(const KTString& name, std::size_t feature, IfTaken);
    std::optional<std::size_t> find(const KTString& name) const;

private:
    KTString m_property;
    std::unordered_map<KTString, std::optional<std::size_t>> m_features; // empty for an ambiguous name
};

// The features of one layer. It never changes, so reports and threads share it.
class MapLayer {
public:
    MapLayer(KTString name, KTString file, std::vector<MapFeature>);

    // Reads GeoJSON. Returns null when the text is damaged or holds no feature.
    static std::shared_ptr<const MapLayer> fromGeoJson(const KTString& file, std::string_view text);
    static std::shared_ptr<const MapLayer> makeSample(); // a made-up country

    const KTString& getName() const { return m_name; }
    const KTString& getFile() const { return m_file; } // without a folder; empty for a layer that has no file
    std::span<const MapFeature> getFeatures() const { return m_features; }
    const MapBounds& getBounds() const { return m_bounds; }
    MapFeatureType getFeatureType() const { return m_type; } // that of most features

    // Returns the property that names most of the groups. Use it for all of them, since one code may mean a country in
    // one property and another country in the next.
    const MapNames& chooseNames(std::span<const KTString> groups) const;

private:
    KTString m_name;
    KTString m_file;
    std::vector<MapFeature> m_features;
    std::vector<MapNames> m_names; // the keys, then the other properties
    MapBounds m_bounds;
    MapFeatureType m_type = MapFeatureType::region;
};

// Returns the layers of the folder's files that end in .geojson or .json, in the order of their names. A file is read
// again only when it has changed; one that can't be read is left out.
std::vector<std::shared_ptr<const MapLayer>> loadMapLayers(const KTString& folder);

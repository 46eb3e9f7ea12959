#include "map/MapLayer.h"

#include "platform/files/File.h"

#include <filesystem>
#include <nlohmann/json.hpp>
#include <numbers>

static KTString toLookupName(KTString name)
{
    name.trim();
    name.makeLower();
    return name;
}

MapLayer::MapLayer(KTString name, KTString file, std::vector<MapFeature> features)
    : m_name(std::move(name))
    , m_file(std::move(file))
    , m_features(std::move(features))
{
    std::map<MapFeatureType, std::size_t> counts;
    for (std::size_t i = 0; i < m_features.size(); ++i) {
        m_bounds.include(m_features[i].bounds);
        if (++counts[m_features[i].type] > counts[m_type])
            m_type = m_features[i].type;
        for (const KTString& otherName : m_features[i].otherNames) {
            if (auto [found, isNew] = m_byName.try_emplace(toLookupName(otherName), i); found->second != i)
                found->second.reset();
        }
    }
    for (std::size_t i = m_features.size(); i-- > 0;)
        m_byName[toLookupName(m_features[i].key)] = i;
    m_byName.erase(KTString());
}

std::optional<std::size_t> MapLayer::findFeature(const KTString& name) const
{
    auto found = m_byName.find(toLookupName(name));
    return found == m_byName.end() ? std::nullopt : found->second;
}

std::shared_ptr<const MapLayer> MapLayer::makeSample()
{
    constexpr double radius = 100'000;
    std::vector<MapFeature> cells;
    for (int row = -2; row <= 2; ++row) {
        for (int column = std::abs(row) - 4; column <= 4 - std::abs(row); column += 2) {
            std::vector<MapPoint> corners;
            for (int corner = 0; corner < 6; ++corner) {
                const double angle = corner * std::numbers::pi / 3;
                corners.push_back({radius * (column * std::numbers::sqrt3 / 2 + std::sin(angle)),
                    radius * (row * 1.5 + std::cos(angle))});
            }
            cells.emplace_back(KTString(), MapFeatureType::region, std::vector {MapFigure(std::move(corners))});
        }
    }
    return std::make_shared<MapLayer>(u"Sample", KTString(), std::move(cells));
}

// --- GeoJSON

namespace {

using Json = nlohmann::json;

struct GeometryKind {
    std::string_view name;
    MapFeatureType type;
    int depth; // of the arrays around a position
};
constexpr GeometryKind geometryKinds[] = {
    {"Point", MapFeatureType::point, 0},
    {"MultiPoint", MapFeatureType::point, 1},
    {"LineString", MapFeatureType::line, 1},
    {"MultiLineString", MapFeatureType::line, 2},
    {"Polygon", MapFeatureType::region, 2},
    {"MultiPolygon", MapFeatureType::region, 3},
};

const Json& getMember(const Json& object, const char* name)
{
    static const Json none;
    auto found = object.find(name);
    return found == object.end() ? none : *found;
}

std::optional<MapPoint> readPosition(const Json& position)
{
    if (!position.is_array() || position.size() < 2 || !position[0].is_number() || !position[1].is_number())
        return std::nullopt;
    auto longitude = position[0].get<double>();
    auto latitude = position[1].get<double>();
    if (std::abs(longitude) > 360 || std::abs(latitude) > 91)
        return std::nullopt;
    return projectToMap(longitude, latitude);
}

void readFigures(const Json& coordinates, MapFeatureType type, int depth, std::vector<MapFigure>& figures)
{
    if (!coordinates.is_array())
        return;
    std::vector<MapPoint> points;
    auto addPoint = [&](const Json& position) {
        if (std::optional<MapPoint> point = readPosition(position))
            points.push_back(*point);
    };
    if (depth == 0)
        addPoint(coordinates);
    for (std::size_t i = 0; depth > 0 && i < coordinates.size(); ++i) {
        if (depth > 1 || type == MapFeatureType::point)
            readFigures(coordinates[i], type, depth - 1, figures);
        else
            addPoint(coordinates[i]);
    }
    if (!points.empty())
        figures.emplace_back(std::move(points));
}

// Of a collection, the parts of the first one's type are taken.
MapFeatureType readGeometry(const Json& geometry, std::vector<MapFigure>& figures)
{
    MapFeatureType type = MapFeatureType::region;
    auto read = [&](const Json& part) {
        for (const GeometryKind& kind : geometryKinds) {
            if (getMember(part, "type") == kind.name && (figures.empty() || kind.type == type))
                readFigures(getMember(part, "coordinates"), type = kind.type, kind.depth, figures);
        }
    };
    read(geometry);
    for (const Json& part : getMember(geometry, "geometries"))
        read(part);
    return type;
}

// The key is the property "name". All other texts are further names, such as codes and translations.
MapFeature readFeature(const Json& source)
{
    std::vector<MapFigure> figures;
    const MapFeatureType type = readGeometry(getMember(source, "geometry"), figures);
    MapFeature feature({}, type, std::move(figures));
    for (const auto& [property, value] : getMember(source, "properties").items()) {
        if (!value.is_string())
            continue;
        KTString text = KTString::fromUtf8(value.get_ref<const std::string&>());
        if (KTString::fromUtf8(property).equalsNoCase(u"name"))
            feature.key = std::move(text);
        else
            feature.otherNames.push_back(std::move(text));
    }
    if (const Json& id = getMember(source, "id"); id.is_string() || id.is_number_integer())
        feature.otherNames.push_back(KTString::fromUtf8(id.is_string() ? id.get<std::string>() : id.dump()));
    if (feature.key.isEmpty() && !feature.otherNames.empty())
        feature.key = feature.otherNames.front();
    return feature;
}

} // namespace

std::shared_ptr<const MapLayer> MapLayer::fromGeoJson(const KTString& file, std::string_view text)
{
    const Json document = Json::parse(text, nullptr, /*allow_exceptions=*/false);
    std::vector<MapFeature> features;
    if (getMember(document, "type") == "Feature")
        features.push_back(readFeature(document));
    for (const Json& feature : getMember(document, "features"))
        features.push_back(readFeature(feature));
    std::erase_if(features, [](const MapFeature& feature) { return feature.figures.empty(); });
    if (features.empty())
        return nullptr;
    return std::make_shared<MapLayer>(file.view().substr(0, file.view().rfind(u'.')), file, std::move(features));
}

// --- The folder

static std::shared_ptr<const MapLayer> loadLayer(const std::filesystem::directory_entry& entry)
{
    struct Known {
        std::pair<std::filesystem::file_time_type, std::uintmax_t> stamp;
        std::shared_ptr<const MapLayer> layer;
    };
    static std::mutex lock; // guards the next
    static std::map<std::string, Known> knownFiles;

    std::error_code ignored;
    const std::pair stamp(entry.last_write_time(ignored), entry.file_size(ignored));
    const std::lock_guard guard(lock);
    auto [known, isNew] = knownFiles.try_emplace(entry.path().string());
    if (isNew || known->second.stamp != stamp) {
        std::string text;
        (void)plat::readFile(KTString::fromUtf8(known->first), text); // an empty text gives no layer
        known->second = {stamp, MapLayer::fromGeoJson(KTString::fromUtf8(entry.path().filename().string()), text)};
    }
    return known->second.layer;
}

std::vector<std::shared_ptr<const MapLayer>> loadMapLayers(const KTString& folder)
{
    std::vector<std::shared_ptr<const MapLayer>> layers;
    std::error_code error;
    for (std::filesystem::directory_iterator entry(folder.toUtf8(), error); !error && entry != end(entry);
         entry.increment(error)) {
        const KTString extension = KTString::fromUtf8(entry->path().extension().string());
        if (!extension.equalsNoCase(u".geojson") && !extension.equalsNoCase(u".json"))
            continue;
        if (std::shared_ptr<const MapLayer> layer = loadLayer(*entry))
            layers.push_back(std::move(layer));
    }
    std::ranges::sort(layers, {}, [](const auto& layer) { return layer->getFile().view(); });
    return layers;
}

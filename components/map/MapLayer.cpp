/*
 * Reads GeoJSON files into layers that don't change afterwards and looks up their features by
 * name. Loading a folder goes through a cache of known files; a new or changed file is parsed, its
 * geometry is projected and flattened into figures, and its properties become names. The layer's
 * constructor then builds one lookup table for each property, which holds positions in the feature
 * list. Names are normalised in the same way when they are stored and when they are searched.
 */
#include "map/MapLayer.h"

#include "platform/files/File.h"
#include "platform/files/Folder.h"

#include <filesystem>
#include <nlohmann/json.hpp>
#include <numbers>

// --- Names

// Returns the digits of a whole number, which a report may show as "10,115.00", or else nothing.
static std::u16string toPlainDigits(std::u16string_view text)
{
    constexpr std::u16string_view separators = u".,' \u00A0\u2019\u202F";
    auto isDigit = [](char16_t c) { return c >= u'0' && c <= u'9'; };
    // A digit is required at both ends, which rules out signs, units and empty text and guarantees
    // that at least one digit remains below.
    if (text.empty() || !isDigit(text.front()) || !isDigit(text.back()))
        return {};
    constexpr std::size_t groupLength = 3;
    // A last group that hasn't three digits is taken for decimals and must be all zeros. So
    // "10,115.00" loses ".00" and gives 10115, "1.5" is no whole number, and "1.500" is read as
    // 1500.
    if (const std::size_t last = text.find_last_of(separators);
        last != text.npos && text.size() - last - 1 != groupLength) {
        if (text.find_first_not_of(u'0', last + 1) != text.npos)
            return {};
        text = text.substr(0, last);
    }
    std::u16string digits;
    for (const char16_t c : text) {
        if (isDigit(c))
            digits += c;
        else if (separators.find(c) == separators.npos)
            return {};
    }
    // Leading zeros go, so "01067" and 1067 match. The limit keeps the last digit, and "000"
    // becomes "0".
    return digits.substr(std::min(digits.find_first_not_of(u'0'), digits.size() - 1));
}

static KTString toLookupName(KTString name)
{
    name.trim();
    if (std::u16string digits = toPlainDigits(name); !digits.empty())
        return digits;
    name.makeLower();
    return name;
}

void MapNames::add(const KTString& name, std::size_t feature, IfTaken ifTaken)
{
    const KTString lookupName = toLookupName(name);
    if (lookupName.isEmpty())
        return;
    // An entry that is already there stays as it is. A dropped name remains in the table without a
    // feature, so that a third feature with this name can't claim it. The same feature may give a
    // name twice without losing it.
    auto [found, isNew] = m_features.try_emplace(lookupName, feature);
    if (found->second != feature && ifTaken == IfTaken::dropBoth)
        found->second.reset();
}

std::optional<std::size_t> MapNames::find(const KTString& name) const
{
    auto found = m_features.find(toLookupName(name));
    // An unknown name and an ambiguous one give the same empty result.
    return found == m_features.end() ? std::nullopt : found->second;
}

MapLayer::MapLayer(KTString name, KTString file, std::vector<MapFeature> features)
    : m_name(std::move(name))
    , m_file(std::move(file))
    , m_features(std::move(features))
{
    std::map<MapFeatureType, std::size_t> counts;
    std::unordered_map<KTString, std::size_t> places; // of the other properties in m_names
    m_names.emplace_back(u"name");
    for (std::size_t i = 0; i < m_features.size(); ++i) {
        m_bounds.include(m_features[i].bounds);
        if (++counts[m_features[i].type] > counts[m_type])
            m_type = m_features[i].type;
        // Two features with the same key leave the first one reachable, whereas a code that two
        // features share would be a guess and finds neither.
        m_names.front().add(m_features[i].key, i, MapNames::IfTaken::keepFirst);
        for (const auto& [property, text] : m_features[i].otherNames) {
            // The place is an index and not a pointer, because m_names may move its elements when
            // it grows.
            const auto [place, isNew] = places.try_emplace(property, m_names.size());
            if (isNew)
                m_names.emplace_back(property);
            m_names[place->second].add(text, i, MapNames::IfTaken::dropBoth);
        }
    }
    // If two properties name as many groups, ISO codes are preferred to other codes, which use the same letters.
    std::stable_partition(m_names.begin() + 1, m_names.end(),
        [](const MapNames& names) { return names.getProperty().left(3).equalsNoCase(u"iso"); });
}

const MapNames& MapLayer::chooseNames(std::span<const KTString> groups) const
{
    // Of equal counts the first one wins, so the order that the constructor gave to m_names
    // decides ties, and without any match the keys are used. The list always holds the keys, so
    // there is something to return.
    return *std::ranges::max_element(m_names, {}, [&](const MapNames& names) {
        return std::ranges::count_if(groups, [&](const KTString& group) { return names.find(group).has_value(); });
    });
}

std::shared_ptr<const MapLayer> MapLayer::makeSample()
{
    constexpr double radius = 100'000;
    std::vector<MapFeature> cells;
    for (int row = -2; row <= 2; ++row) {
        // Columns count in half widths of a hexagon, hence the step of 2. The rows hold 3, 4, 5, 4
        // and 3 cells, 19 in all, and neighbours touch because rows lie 1.5 radii apart.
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
// A polygon is an array of rings, each an array of positions, which makes 2. For several polygons
// all rings end up side by side in one list, and the odd-even rule of MapFeature still tells holes
// from land.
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
    // A missing member, or an object that is none, yields a null value. It can be searched and
    // looped over like an empty one, so callers chain calls without checks.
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
    // Coordinates beyond these limits can't be degrees; a file in projected metres would fail
    // here. The small excess over a pole still projects to a finite y.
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
        // Each call collects the points of at most one figure. Lines and rings gather theirs at
        // depth 1, while points go down to depth 0, so that each becomes a figure of its own.
        // Unreadable positions are skipped and the others kept.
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
            // The type stays open until a part has delivered a figure, so an empty first part
            // doesn't fix it. A collection inside a collection has no entry in the table and is
            // passed over.
            if (getMember(part, "type") == kind.name && (figures.empty() || kind.type == type))
                readFigures(getMember(part, "coordinates"), type = kind.type, kind.depth, figures);
        }
    };
    read(geometry);
    for (const Json& part : getMember(geometry, "geometries"))
        read(part);
    return type;
}

bool isName(const Json& value)
{
    // Some files write codes as 10115.0, which counts as whole. The lookup later removes the ".0"
    // again.
    return value.is_string() || value.is_number_integer()
        || (value.is_number_float() && std::trunc(value.get<double>()) == value.get<double>());
}

KTString readName(const Json& value)
{
    return KTString::fromUtf8(value.is_string() ? value.get<std::string>() : value.dump());
}

// The key is the property "name". All other texts and whole numbers are further names.
MapFeature readFeature(const Json& source)
{
    std::vector<MapFigure> figures;
    const MapFeatureType type = readGeometry(getMember(source, "geometry"), figures);
    MapFeature feature({}, type, std::move(figures));
    for (const auto& [property, value] : getMember(source, "properties").items()) {
        const KTString name = KTString::fromUtf8(property);
        if (value.is_string() && name.equalsNoCase(u"name"))
            feature.key = readName(value);
        else if (isName(value))
            feature.otherNames.push_back({name, readName(value)});
    }
    if (const Json& id = getMember(source, "id"); isName(id))
        feature.otherNames.push_back({u"id of the feature", readName(id)});
    // The members of a Json object are sorted by name, so this takes the alphabetically first
    // usable property, and the id only when there is no other.
    if (feature.key.isEmpty() && !feature.otherNames.empty())
        feature.key = feature.otherNames.front().text;
    return feature;
}

} // namespace

std::shared_ptr<const MapLayer> MapLayer::fromGeoJson(const KTString& file, std::string_view text)
{
    // Damaged text gives a discarded value, in which no member is found, so it ends in the null
    // below like a file without features.
    const Json document = Json::parse(text, nullptr, /*allow_exceptions=*/false);
    std::vector<MapFeature> features;
    if (getMember(document, "type") == "Feature")
        features.push_back(readFeature(document));
    for (const Json& feature : getMember(document, "features"))
        features.push_back(readFeature(feature));
    // This must happen before the layer is built, as its name tables refer to features by
    // position.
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
    // The lock is held while reading, so two threads never load the same file at once; others wait
    // even for a different file.
    const std::lock_guard guard(lock);
    auto [known, isNew] = knownFiles.try_emplace(entry.path().string());
    if (isNew || known->second.stamp != stamp) {
        std::string text;
        const plat::FileError error = plat::readFile(KTString::fromUtf8(known->first), text);
        error.throwIfTooManyOpenFiles(entry.path().u16string()); // The map would seem to have no regions.
        // The stamp isn't updated on this path. The caller gets the layer from the last successful
        // read, or null if there was none.
        if (error.failed())
            return known->second.layer; // It is tried again the next time.
        // A file that was read but is damaged is stored as null along with its stamp, so it isn't
        // parsed again until its time or size changes.
        known->second = {stamp, MapLayer::fromGeoJson(KTString::fromUtf8(entry.path().filename().string()), text)};
    }
    return known->second.layer;
}

std::vector<std::shared_ptr<const MapLayer>> loadMapLayers(const KTString& folder)
{
    std::vector<std::shared_ptr<const MapLayer>> layers;
    std::vector<std::string> names;
    plat::listFolder(folder.toUtf8(), names).throwIfTooManyOpenFiles(folder);
    for (const std::string& name : names) {
        const std::filesystem::directory_entry entry(folder.toUtf8() + '/' + name);
        const KTString extension = KTString::fromUtf8(entry.path().extension().string());
        if (!extension.equalsNoCase(u".geojson") && !extension.equalsNoCase(u".json"))
            continue;
        if (std::shared_ptr<const MapLayer> layer = loadLayer(entry))
            layers.push_back(std::move(layer));
    }
    // Sorting makes the result independent of the order in which the folder lists its files.
    std::ranges::sort(layers, {}, [](const auto& layer) { return layer->getFile().view(); });
    return layers;
}

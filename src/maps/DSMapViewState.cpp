/*
 * Keeps a map's list of layers free of double names and its index of the current layer in step,
 * and describes how the view is written to and read from records. The view's own record holds the
 * zoom, the centre, the layer count and the current index; its parts, the layers and the
 * coordinate system, are records of their own. Loading passes the layers that were read through
 * addLayer once more, so a loaded view obeys the same rule of unique names as one built step by
 * step.
 */
#include "maps/DSMapViewState.h"

#include "reportdef/report/RDRecordFields.h"

namespace {

// These numbers identify the records in stored reports, so changing one makes views that were
// stored before unreadable.
enum class MapViewRecordType : std::uint16_t { view = 72, endOfView = 73, layer = 74, coordinateSystem = 75 };

// The fields are passed as a span, which doesn't own them: the arrays handed in must be static.
// Both parts of a view stop at the view's end record.
constexpr KTRecordLayout makeViewLayout(MapViewRecordType type, std::span<const KTRecordField> fields)
{
    return {.type = type, .version = 0x0701, .level = 4, .fields = fields, .stopType = MapViewRecordType::endOfView};
}

} // namespace

DSMapPoint DSMapPoint::truncate(MapPoint point)
{
    // The cast drops the fraction, so -2.7 becomes -2. Values outside the range are clamped first,
    // as 3e9 to 2147483647, because casting them would be undefined. NaN passes through a clamp
    // and so needs its own test.
    auto toWhole = [](double value) {
        return std::isnan(value) ? 0 : static_cast<std::int32_t>(std::clamp<double>(value, INT32_MIN, INT32_MAX));
    };
    return {toWhole(point.x), toWhole(point.y)};
}

const DSMapLayerState* DSMapViewState::getCurrentLayer() const
{
    // The index may lie behind the last layer: 0 in an empty list, or after the last layer was
    // removed while it was current.
    return currentLayer < layers.size() ? &layers[currentLayer] : nullptr;
}

void DSMapViewState::addLayer(DSMapLayerState layer)
{
    // This must be known before the removal shifts the entries. With A, B, C and B current, adding
    // a new B leaves A, C, sets the index to 2 and appends B there.
    const bool replacesCurrent = getCurrentLayer() && getCurrentLayer()->name == layer.name;
    removeLayer(layer.name);
    if (replacesCurrent)
        currentLayer = static_cast<std::uint16_t>(layers.size());
    layers.push_back(std::move(layer));
}

bool DSMapViewState::removeLayer(const KTString& name)
{
    auto found = std::ranges::find(layers, name, &DSMapLayerState::name);
    if (found == layers.end())
        return false;
    // The layers behind the removed one move up: with index 2 and layer 0 removed, the same layer
    // is now at 1. When the current layer itself goes, the index stays and denotes its successor,
    // if there is one.
    if (found - layers.begin() < currentLayer)
        --currentLayer;
    layers.erase(found);
    return true;
}

// --- Records

KTRecordLayout DSMapLayerState::layout()
{
    using Layer = DSMapLayerState;
    using Labels = MapLabelSettings;
    static constexpr KTRecordField fields[] = {
        stored<&Layer::autoLabel>("autoLabel"),
        storedInside<&Layer::min, &DSMapPoint::x>("xMin"),
        storedInside<&Layer::max, &DSMapPoint::x>("xMax"),
        storedInside<&Layer::min, &DSMapPoint::y>("yMin"),
        storedInside<&Layer::max, &DSMapPoint::y>("yMax"),
        stored<&Layer::selectable>("selectable"),
        stored<&Layer::featureType>("featureType"),
        stored<&Layer::hasZoomRange>("zoomLayer"),
        stored<&Layer::layerType>("layerType"),
        stored<&Layer::zoomMax>("zoomMax"),
        stored<&Layer::zoomMin>("zoomMin"),
        stored<&Layer::name>("name"),
        stored<&Layer::overrideStyle>("overrideStyle"),
        stored<&Layer::file>("file"),
        stored<&Layer::visible>("visible"),
        storedInside<&Layer::labels, &Labels::allowsDuplicates>("duplicateLabels"),
        storedInside<&Layer::labels, &Labels::allowsOverlap>("overlappingLabels"),
        storedInside<&Layer::labels, &Labels::hasZoomRange>("labelZoom"),
        storedInside<&Layer::labels, &Labels::maximum>("labelMaximum"),
        storedInside<&Layer::labels, &Labels::zoomMax>("labelZoomMax"),
        storedInside<&Layer::labels, &Labels::zoomMin>("labelZoomMin"),
    };
    return makeViewLayout(MapViewRecordType::layer, fields);
}

KTRecordLayout DSMapCoordSysState::layout()
{
    using System = DSMapCoordSysState;
    using Affine = MapAffineTransform;
    static constexpr KTRecordField fields[] = {
        storedInside<&System::affine, &Affine::a>("a"),
        storedInside<&System::affine, &Affine::b>("b"),
        storedInside<&System::affine, &Affine::c>("c"),
        storedInside<&System::affine, &Affine::d>("d"),
        storedInside<&System::affine, &Affine::e>("e"),
        storedInside<&System::affine, &Affine::f>("f"),
        stored<&System::affineUnits>("affineUnits"),
        stored<&System::azimuth>("azimuth"),
        storedInside<&System::min, &DSMapPoint::x>("xMin"),
        storedInside<&System::max, &DSMapPoint::x>("xMax"),
        storedInside<&System::min, &DSMapPoint::y>("yMin"),
        storedInside<&System::max, &DSMapPoint::y>("yMax"),
        stored<&System::ellipsoid>("ellipsoid"),
        stored<&System::primeMeridian>("primeMeridian"),
        stored<&System::rotateX>("rotateX"),
        stored<&System::rotateY>("rotateY"),
        stored<&System::rotateZ>("rotateZ"),
        stored<&System::scaleAdjust>("scaleAdjust"),
        stored<&System::shiftX>("shiftX"),
        stored<&System::shiftY>("shiftY"),
        stored<&System::shiftZ>("shiftZ"),
        stored<&System::falseEasting>("falseEasting"),
        stored<&System::falseNorthing>("falseNorthing"),
        stored<&System::originLatitude>("originLatitude"),
        stored<&System::originLongitude>("originLongitude"),
        stored<&System::range>("range"),
        stored<&System::scaleFactor>("scaleFactor"),
        stored<&System::standardParallelOne>("standardParallelOne"),
        stored<&System::standardParallelTwo>("standardParallelTwo"),
        stored<&System::type>("type"),
        stored<&System::units>("units"),
    };
    return makeViewLayout(MapViewRecordType::coordinateSystem, fields);
}

KTRecordLayout DSMapViewState::layout()
{
    using View = DSMapViewState;
    static constexpr KTRecordField fields[] = {
        stored<&View::zoom>("zoom"),
        storedInside<&View::centre, &DSMapPoint::x>("centreX"),
        storedInside<&View::centre, &DSMapPoint::y>("centreY"),
        stored<&View::firstText>("firstText"),
        stored<&View::secondText>("secondText"),
        countOf<&View::layers>("layerCount"),
        stored<&View::currentLayer>("currentLayer"),
    };
    static constexpr KTRecordField parts[] = {
        elementsOf<&View::layers>("layers"), stored<&View::coordinateSystem>("coordinateSystem")};
    return {.type = MapViewRecordType::view,
        .version = 0x0701,
        .level = 4,
        .fields = fields,
        .parts = parts,
        .end = MapViewRecordType::endOfView};
}

KTCode DSMapViewState::store(KTRecordArchive& archive) const { return storeRecord(archive, *this); }

// Of layers with the same name, the last one counts.
KTCode DSMapViewState::load(KTRecordArchive& archive)
{
    TRY(loadRecord(archive, *this));
    // The name is copied before the list is taken apart, since the stored index loses its meaning
    // once double names are dropped.
    const KTString current = getCurrentLayer() ? getCurrentLayer()->name : KTString();
    for (DSMapLayerState& layer : std::exchange(layers, {}))
        addLayer(std::move(layer));
    // Stored layers A, B, A become B, A; a current index of 0 or 2, both A, ends up as 1. If the
    // name isn't found, as in an empty list, the index is 0.
    auto found = std::ranges::find(layers, current, &DSMapLayerState::name);
    currentLayer = static_cast<std::uint16_t>(found == layers.end() ? 0 : found - layers.begin());
    return success;
}

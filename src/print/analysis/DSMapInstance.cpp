/*
 * Keeps the state of a map at one place of the report and decides when its printed pictures are
 * out of date. New values, a new style or copied texts discard them. The state is stored as one
 * record, followed by the view, the style if there is one, the key and a closing record, and load
 * reads them in the same order.
 */
#include "print/analysis/DSMapInstance.h"

#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "print/analysis/DSAnalysisRecordType.h"
#include "reportdef/map/RDMapObject.h"

DSMapInstance::DSMapInstance(DSObjectInstanceKey key)
    : DSObjectInstance(std::move(key))
{
}

// Gives null if the definition isn't that of a map, which load uses to reject a wrong key.
RDMapDefinition* DSMapInstance::getMapDefinition() const { return castTo<RDMapDefinition>(getDefinition()); }

void DSMapInstance::setValueGrid(DSGridValueBase* grid)
{
    DSObjectInstance::setValueGrid(grid);
    const std::uint64_t revision = grid ? grid->getRevision() : 0;
    // Revisions are compared, not pointers, so a grid that changed in place also discards the
    // pictures, and binding the same values again keeps them. No grid counts as revision 0.
    if (std::exchange(m_gridRevision, revision) != revision)
        discardPictures();
}

// --- The style

void DSMapInstance::setMapStyle(std::shared_ptr<RDMapStyle> style)
{
    // This comes before the branch because the shown style changes in both cases, whether the
    // definition or the instance receives it.
    discardPictures();
    if (!keepsOwnStyle())
        return getMapDefinition()->setStyle(std::move(style));
    mapStyle = std::move(style);
    storable = true;
}

// The texts that its own style leaves empty are taken over.
void DSMapInstance::copyStyleFrom(const RDAnalysisObjectDefinition& definition)
{
    const auto* map = castTo<RDMapDefinition>(&definition);
    if (!map || !mapStyle)
        return;
    // The loop goes through pointers to members, so a further text to be taken over needs only
    // another entry in this list.
    for (auto text : {&RDMapStyle::title, &RDMapStyle::legendTitle, &RDMapStyle::legendSubtitle}) {
        if ((*mapStyle.*text).isEmpty())
            *mapStyle.*text = map->getStyle().*text;
    }
    discardPictures();
}

// --- Storage

namespace {

// A flat copy of the stored part of the state. makeStoredMapInstance fills it by position, so the
// members here and the values there must keep the same order.
struct StoredMapInstance {
    double legendFraction;
    DSMapPoint initialCentre;
    bool hasStyle;
    std::vector<KTString> valueNames;
    std::vector<KTString> substituteNames;
    double chartSizeFactor;
    double chartWidthFactor;

    static KTRecordLayout layout()
    {
        using Stored = StoredMapInstance;
        static constexpr KTRecordField fields[] = {
            stored<&Stored::legendFraction>("legendFraction"),
            storedInside<&Stored::initialCentre, &DSMapPoint::x>("initialCentreX"),
            storedInside<&Stored::initialCentre, &DSMapPoint::y>("initialCentreY"),
            stored<&Stored::hasStyle>("hasStyle"),
            stored<&Stored::valueNames>("valueNames"),
            stored<&Stored::substituteNames>("substituteNames"),
            stored<&Stored::chartSizeFactor>("chartSizeFactor"),
            stored<&Stored::chartWidthFactor>("chartWidthFactor"),
        };
        return {DSAnalysisRecordType::mapInstance, analysisRecordVersion, 4, fields};
    }
};

constexpr KTRecordLayout endOfMapInstance {DSAnalysisRecordType::endOfMapInstance, analysisRecordVersion, 0};

StoredMapInstance makeStoredMapInstance(const DSMapState& map)
{
    // The third value tells load whether style records follow.
    return {map.legendFraction, map.initialCentre, map.mapStyle != nullptr, map.valueNames, map.substituteNames,
        map.chartSizeFactor, map.chartWidthFactor};
}

} // namespace

KTCode DSMapInstance::store(KTRecordArchive& archive)
{
    TRY(storeRecord(archive, makeStoredMapInstance(*this)));
    TRY(viewState.store(archive));
    if (mapStyle)
        TRY(mapStyle->store(archive));
    // The key comes after the style, so load has to read the style before it knows the object.
    TRY(storeKey(archive));
    return storeRecord(archive, endOfMapInstance, nullptr);
}

KTCode DSMapInstance::load(KTRecordArchive& archive)
{
    // The struct has no default values, so it starts as a copy of the present state and no member
    // is left uninitialised.
    StoredMapInstance record = makeStoredMapInstance(*this);
    TRY(loadRecord(archive, record));
    legendFraction = record.legendFraction;
    initialCentre = record.initialCentre;
    valueNames = std::move(record.valueNames);
    substituteNames = std::move(record.substituteNames);
    chartSizeFactor = record.chartSizeFactor;
    chartWidthFactor = record.chartWidthFactor;

    TRY(viewState.load(archive));
    if (record.hasStyle) {
        // The style is created only if the record announces one; otherwise mapStyle is left as it
        // was.
        mapStyle = std::make_shared<RDMapStyle>();
        TRY(mapStyle->load(archive));
    }
    TRY(loadKey(archive));
    // The object is known only once the key is loaded, so a key that belongs to something other
    // than a map is refused here, after the state has been taken over.
    if (!getMapDefinition())
        return KTRStoreError(codes::notSupported);
    return loadRecord(archive, endOfMapInstance, nullptr);
}

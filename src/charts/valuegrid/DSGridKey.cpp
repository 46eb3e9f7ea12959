/*
 * Saves and restores the key that ties a value grid to its chart or map, and tells whether the
 * grid can be computed while records are being read. Pointers mean nothing in a file, so the
 * object is stored as its location in the report and the data source as its position in the given
 * list. Loading turns both back into pointers, which needs the sources in the same order as when
 * storing.
 */
#include "charts/valuegrid/DSGridKey.h"

#include "charts/valuegrid/DSValueGridRecordType.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "reportdef/grid/RDCrossTabObject.h"
#include "reportdef/report/RDObjectPath.h"
#include "reportdef/report/RDRecordFields.h"
#include "reportdef/reportobj/analysis/RDAnalysisObject.h"

namespace {

struct StoredKey {
    RDObjectPath location;
    std::int16_t dataSource = -1;
    std::uint32_t id = 0;
    std::uint16_t index = 0;

    KTCode storeInner(KTRecordArchive& archive) const
    {
        // The bytes go out as they lie in memory, so the size and element type of inner are part
        // of the stored form.
        return archive.storeBlock(location.inner.data(), sizeof location.inner);
    }
    KTCode loadInner(KTRecordArchive& archive)
    {
        return archive.loadBlock(location.inner.data(), sizeof location.inner);
    }

    static KTRecordLayout layout()
    {
        static constexpr KTRecordField fields[] = {
            storedInside<&StoredKey::location, &RDObjectPath::section>("section"),
            storedInside<&StoredKey::location, &RDObjectPath::object>("object"),
            byHand<&StoredKey::storeInner, &StoredKey::loadInner>("inner"),
            stored<&StoredKey::dataSource>("dataSource"),
            stored<&StoredKey::id>("id"),
            stored<&StoredKey::index>("index"),
        };
        return {.type = DSValueGridRecordType::key,
            .version = valueGridVersion,
            .level = 4,
            .fields = fields,
            .stopType = DSValueGridRecordType::endOfGrid};
    }
};

} // namespace

bool DSGridKey::isComputableWhileReadingRecords() const
{
    const RDAnalysisObjectDefinition* definition = reportObject ? reportObject->getDefinition().get() : nullptr;
    if (!definition || definition->canComputeWhileReading())
        return true;
    // A definition that can't may still take its values from a cross-tab, whose grid object then
    // decides. For other definitions the cast gives null and the answer is false.
    const auto* values = castTo<RDCrossTabValueGridDefinition>(definition->getValueGridDefinition());
    return values && values->getGridObject() && values->getGridObject()->canComputeWhileReading();
}

KTCode DSGridKey::store(KTRecordArchive& archive, DataSources sources) const
{
    RDReportDefinition* report = reportObject ? reportObject->getReport() : nullptr;
    auto source = std::ranges::find(sources, dataSource);
    // The position has 16 bits with a sign, so one above 32767 would come back as a different
    // number.
    if (!report || source == sources.end() || source - sources.begin() > INT16_MAX)
        return KTRStoreError(codes::notSupported);
    auto position = static_cast<std::int16_t>(source - sources.begin());
    return storeRecord(archive, StoredKey {getObjectLocation(*report, *reportObject), position, id, index});
}

KTResult<DSGridKey> DSGridKey::createGridKeyFromArchive(
    KTRecordArchive& archive, RDReportDefinition& report, DataSources sources)
{
    StoredKey key;
    TRY(loadRecord(archive, key));
    auto* object = castTo<RDAnalysisObject>(getObjectAtLocation(report, key.location));
    // The position is checked against the list before it serves as an index below. The cast also
    // gives null for an object that is no chart or map.
    if (!object || key.dataSource < 0 || key.dataSource >= std::ssize(sources))
        return KTRStoreError(codes::notSupported);
    return DSGridKey {key.id, key.index, object, sources[static_cast<std::size_t>(key.dataSource)]};
}

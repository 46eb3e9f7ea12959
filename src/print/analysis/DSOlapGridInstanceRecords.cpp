/*
 * Writes and reads the view of an OLAP grid for one place, as three records: the view's XML text,
 * a key and an end record. The key has the same layout as that of charts and maps, but its group
 * path stays empty. Loading must read the records in the order in which they were stored.
 */
#include "print/analysis/DSOlapGridInstanceRecords.h"

#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "print/analysis/DSAnalysisRecordType.h"
#include "print/analysis/DSObjectInstanceKey.h"
#include "print/olap/DSOlapGridManager.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/olapgrid/RDOlapGridObject.h"
#include "reportdef/report/RDObjectPath.h"

namespace {

struct StoredOlapView {
    KTString text;

    static KTRecordLayout layout()
    {
        static constexpr KTRecordField fields[] = {stored<&StoredOlapView::text>("view")};
        return {DSAnalysisRecordType::olapGridInstance, analysisRecordVersion, 4, fields};
    }
};
constexpr KTRecordLayout olapGridInstanceEnd {DSAnalysisRecordType::endOfOlapGridInstance, analysisRecordVersion, 0};

} // namespace

// The stored key must name a data source. Grids are shared by all of them, so it always names the first.
KTCode storeOlapGridInstance(KTRecordArchive& archive, const DSOlapGridInstance& instance)
{
    const RDObjectPath path = getObjectLocation(*instance.object->getReport(), *instance.object);
    TRY(storeRecord(archive, StoredOlapView {instance.view.toXml()}));
    TRY(storeRecord(archive, DSStoredInstanceKey {path.section, path.object, {}, instance.memberNames, 0}));
    return storeRecord(archive, olapGridInstanceEnd, &instance);
}

KTResult<DSOlapGridInstance> loadOlapGridInstance(KTRecordArchive& archive)
{
    DSOlapGridInstance instance;
    StoredOlapView view;
    DSStoredInstanceKey key;
    TRY(loadRecord(archive, view));
    TRY(instance.view.readXml(view.text));
    TRY(loadRecord(archive, key));
    TRY(loadRecord(archive, olapGridInstanceEnd, &instance));

    // The object is looked up only after the end record, so all records of the instance are
    // consumed even if the lookup fails.
    const RDObjectPath path {.section = key.section, .object = key.object};
    instance.object = castTo<RDOlapGridObject>(getObjectAtLocation(*RDReportDefinition::of(archive), path));
    // The key's data source index is not used here, as it says nothing about the grid.
    instance.memberNames = std::move(key.memberNames);
    // The cast also gives null when the location holds another kind of object.
    if (!instance.object)
        return KTRStoreError(codes::notSupported);
    return instance;
}

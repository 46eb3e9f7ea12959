/*
 * Finds or creates the instance for a place, and bounds both the number of instances and the size
 * of their pictures. Instances are owned by one map for each data source, while a list of weak
 * pointers, latest last, decides whose pictures go first. Each lookup updates that list, and
 * creating an instance now and then triggers a walk that drops unused ones. Storable instances are
 * saved together with those of OLAP grids in a separate stream, and a small record tells whether
 * that stream exists.
 */
#include "print/analysis/DSObjectInstanceManager.h"
#include "charts/object/RDChartObject.h"

#include "messages/chartdefinition.h"
#include "print/analysis/DSAnalysisStream.h"
#include "print/analysis/DSOlapGridInstanceRecords.h"
#include "print/datasource/DSErrors.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "print/olap/DSOlapGridManager.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/reportobj/analysis/RDAnalysisObject.h"

KTResult<DSObjectInstanceManager::Instance> DSObjectInstanceManager::findInstance(
    DSDataContext& context, RDAnalysisObject& object)
{
    const DSObjectInstanceKey key = TRY(DSObjectInstanceKey::create(context, object));
    Instances& instances = m_instances[key.dataSource];
    auto found = instances.find(key);
    if (found == instances.end()) {
        // Dropping comes before the new instance is added, as nobody but the map would hold that
        // one yet and it would be dropped at once. The walk erases entries within the inner maps
        // but never an inner map, so the reference to instances stays valid.
        if (--m_untilDropping == 0)
            dropUnusedInstances();
        found = instances.emplace(key, TRY(DSObjectInstance::create(key))).first;
    }
    const Instance& instance = found->second;
    // An earlier entry is removed so that the instance is listed once and its pictures are counted
    // once.
    std::erase_if(m_recentlyUsed, [&](const auto& used) { return used.lock() == instance; });
    // The limit is applied before this instance joins the list. Its pictures are thus spared in
    // this call, and a new instance without pictures is not taken off the list before it could
    // draw any.
    limitCaches();
    m_recentlyUsed.push_back(instance);
    return instance;
}

void DSObjectInstanceManager::addInstance(Instance instance)
{
    // If the key is already present, emplace keeps the existing instance and ignores this one.
    if (const DSObjectInstanceKey& key = instance->getKey(); key.dataSource)
        m_instances[key.dataSource].emplace(key, instance);
}

// The latest pictures stay. Instances without any leave the list, which therefore stays short.
void DSObjectInstanceManager::limitCaches()
{
    std::size_t total = 0;
    // The sum runs from the latest to the oldest and is not reduced by a discard, so everything
    // with pictures beyond the limit loses them. With sizes of 600000, 300000 and 300000 bytes,
    // the third brings the total to 1200000, above 1048576, and is discarded.
    for (auto used = m_recentlyUsed.rbegin(); used != m_recentlyUsed.rend(); ++used) {
        const Instance instance = used->lock();
        total += instance ? instance->getCacheSize() : 0;
        if (instance && total > cacheLimit)
            instance->discardCache();
        // The reset makes the entry count as expired, so the erase below removes it along with
        // those of destroyed instances.
        if (instance && instance->getCacheSize() == 0)
            used->reset();
    }
    std::erase_if(m_recentlyUsed, [](const auto& used) { return used.expired(); });
}

// The more instances stay, the later they are walked again, so that the time for each new one is constant.
void DSObjectInstanceManager::dropUnusedInstances()
{
    // The next walk waits for 1000 new instances plus one for each that survived: if 500 stay, it
    // comes after 1500.
    m_untilDropping = instanceLimit;
    for (auto& [source, instances] : m_instances) {
        // A use count of 1 means that only the map holds the instance. The weak pointers of the
        // recently used list don't count.
        std::erase_if(
            instances, [](const auto& entry) { return !entry.second->storable && entry.second.use_count() == 1; });
        m_untilDropping += instances.size();
    }
}

// --- Changes

std::vector<DSObjectInstance*> DSObjectInstanceManager::getInstancesOf(const RDAnalysisObject& object) const
{
    // The pointers are borrowed from the maps, so no instance may be removed while a caller goes
    // through them.
    std::vector<DSObjectInstance*> found;
    for (const auto& [source, instances] : m_instances) {
        for (const auto& [key, instance] : instances) {
            if (key.reportObject == &object)
                found.push_back(instance.get());
        }
    }
    return found;
}

void DSObjectInstanceManager::removeInstancesOfObject(const RDAnalysisObject& object)
{
    for (auto& [source, instances] : m_instances)
        std::erase_if(instances, [&](const auto& entry) { return entry.first.reportObject == &object; });
}

void DSObjectInstanceManager::removeDataSource(const DSDataSourceBase& source) { m_instances.erase(&source); }

void DSObjectInstanceManager::discardInstanceCaches(const RDAnalysisObject& object, KeepStyled keepStyled)
{
    for (DSObjectInstance* instance : getInstancesOf(object)) {
        if (keepStyled == KeepStyled::no || !instance->hasStyle())
            instance->discardCache();
    }
}

void DSObjectInstanceManager::propagateStyle(const RDAnalysisObject& object)
{
    for (DSObjectInstance* instance : getInstancesOf(object)) {
        // Charts are left out here, whatever their instances hold. An instance that is not
        // storable is skipped too.
        if (instance->storable && !isA<RDChartObject>(object))
            instance->copyStyleFrom(*object.getDefinition());
    }
}

// --- Storage

namespace {

constexpr DSAnalysisStream instanceStream {
    u"ObjectInstancesStream", DSAnalysisRecordType::instances, DSAnalysisRecordType::endOfInstances};
constexpr std::uint32_t instanceStreamNumber = 1;

struct InstancesRecord {
    bool hasStream = false;

    static KTRecordLayout layout()
    {
        static constexpr KTRecordField fields[] = {stored<&InstancesRecord::hasStream>("hasStream")};
        return {.type = DSAnalysisRecordType::instancesStream,
            .version = analysisRecordVersion,
            .level = 1,
            .fields = fields,
            .end = DSAnalysisRecordType::endOfInstancesStream};
    }
};

DSOlapGridManager& getOlapGridManagerOf(const KTRecordArchive& archive)
{
    return DataSourceManager::of(RDReportDocument::of(*archive.getDocument())).getOlapGridManager();
}

} // namespace

KTCode DSObjectInstanceManager::store(KTRecordArchive& archive, DSGridKey::DataSources sources) const
{
    std::vector<DSObjectInstance*> marked;
    for (const DSDataSourceBase* source : sources) {
        const auto found = m_instances.find(source);
        if (found == m_instances.end())
            continue;
        for (const auto& [key, instance] : found->second) {
            if (instance->storable)
                marked.push_back(instance.get());
        }
    }
    const std::span<const DSOlapGridInstance> ofGrids = getOlapGridManagerOf(archive).getInstances();
    const std::size_t count = marked.size() + ofGrids.size();
    // The indexes run through the marked instances first, then the grids: with 3 marked, index 3
    // is the first grid.
    auto storeOne = [&](KTRecordArchive& stream, std::size_t index) {
        return index < marked.size() ? marked[index]->store(stream)
                                     : storeOlapGridInstance(stream, ofGrids[index - marked.size()]);
    };
    if (count > 0) {
        TRY_AS(codes::storeInstancesFailed,
            instanceStream.write(*archive.getDocument(), instanceStreamNumber, count, storeOne));
    }
    // The record is written even without instances, because load expects it before it decides
    // whether to open the stream.
    return storeRecord(archive, InstancesRecord {count > 0});
}

KTCode DSObjectInstanceManager::load(KTRecordArchive& archive)
{
    InstancesRecord record;
    TRY(loadRecord(archive, record));
    if (!record.hasStream)
        return success;
    auto loadOne = [&](KTRecordArchive& stream) {
        // Both kinds lie in one stream, so the type of the next record decides who reads it.
        if (stream.isTSLVRecordOfType(DSAnalysisRecordType::olapGridInstance))
            getOlapGridManagerOf(stream).addInstance(TRY(loadOlapGridInstance(stream)));
        else
            addInstance(TRY(DSObjectInstance::loadInstance(stream)));
        return success;
    };
    TRY_AS(codes::loadInstancesFailed, instanceStream.read(archive, instanceStreamNumber, loadOne));
    return success;
}

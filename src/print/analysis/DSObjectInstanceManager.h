#pragma once

#include "print/analysis/DSObjectInstance.h"

// Keeps the instances of a document's charts and maps, and limits the memory that their pictures take.
// Instances without state of their own are dropped when there are many and no page shows them.
class DSObjectInstanceManager {
public:
    using Instance = std::shared_ptr<DSObjectInstance>;
    static constexpr std::size_t cacheLimit = 0x100000; // bytes
    static constexpr std::size_t instanceLimit = 1000;

    // Returns the object's instance for the context's place in the report. It is created if there is none.
    KTResult<Instance> findInstance(DSDataContext&, RDAnalysisObject&);
    void addInstance(Instance); // one without a data source is dropped

    void removeInstancesOfObject(const RDAnalysisObject&);
    void removeDataSource(const DSDataSourceBase&);
    enum class KeepStyled : bool { no, yes };
    void discardInstanceCaches(const RDAnalysisObject&, KeepStyled);
    void propagateStyle(const RDAnalysisObject&); // from its definition to its storable instances

    // The archive is that of the document's own records. The instances have a stream of their own.
    KTCode store(KTRecordArchive&, DSGridKey::DataSources) const;
    KTCode load(KTRecordArchive&);

private:
    using Instances = std::unordered_map<DSObjectInstanceKey, Instance, DSObjectInstanceKey::Hash>;

    std::vector<DSObjectInstance*> getInstancesOf(const RDAnalysisObject&) const;
    void limitCaches();
    void dropUnusedInstances();

    std::unordered_map<const DSDataSourceBase*, Instances> m_instances;
    std::vector<std::weak_ptr<DSObjectInstance>> m_recentlyUsed; // which may have pictures; the latest is last
    std::size_t m_untilDropping = instanceLimit; // counts down with each new instance
};

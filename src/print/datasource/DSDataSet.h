#pragma once

#include "ktlib/base/KTResult.h"
#include "ktlib/objects/KTRef.h"
#include "print/Forward.h"

// The group levels that one query reads. Level 0 is the report, and the number of groups plus 1 the details.
struct DSLevelRange {
    std::uint16_t first = 0;
    std::uint16_t last = 0;

    bool contains(std::uint32_t level) const { return first <= level && level <= last; }
    bool operator==(const DSLevelRange&) const = default;
};

// What the data sources of one level range share: the fields that they need, and the report state that their data was
// made for.
class DSDataSet {
public:
    DSDataSet(DataSourceManager&, DSLevelRange, bool hasEarlierSets);
    DSDataSet(const DSDataSet&) = delete;
    DSDataSet& operator=(const DSDataSet&) = delete;
    ~DSDataSet();

    DSLevelRange getLevelRange() const { return m_range; }
    void setLevelRange(DSLevelRange);
    std::span<DSDataSourceBase* const> getDataSources() const { return m_sources; }

    KTCode prepare(); // creates the two below, or collects the used fields again after markStale
    DSReportDefinitionInterface* getDefinitionInterface() const { return m_definition.get(); } // null until prepared
    DSReportState* getReportState() const { return m_state.get(); } // likewise
    void markStale(); // the report has changed, so the next check compares the state with it
    KTCode dropLostFields(); // of the state, for a report that can't be checked
    void reset(); // forgets what the saved data was made for

    // Compares the report state with the report, and lets the data sources discard what is out of date. If nothing has
    // changed, only `current` is visited.
    KTCode checkForChanges(DSDataSourceBase* current);

private:
    friend class DataSourceManager;

    DataSourceManager& m_manager;
    DSLevelRange m_range;
    bool m_hasEarlierSets;
    bool m_isPrepared = false;
    bool m_isStateCheckPending = true;
    std::vector<DSDataSourceBase*> m_sources;
    KTRef<DSReportDefinitionInterface> m_definition;
    KTRef<DSReportState> m_state;
};

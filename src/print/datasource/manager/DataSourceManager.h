#pragma once

#include "print/Forward.h"
#include "print/datasource/DSDataSet.h"
#include "print/datasource/DSObjectInstances.h"
#include "print/datasource/manager/DSDataSourceRef.h"
#include "print/records/DSReportStreamPool.h"
#include "reportdef/containers/RDUpperLayers.h"

class DSOlapGridManager;
struct DSOlderData;
struct DSPackedDataSource;
struct DSPackedForm;
struct PFAppliedSelection;
struct PFSelectionNode;

// The options of DataSourceManager::checkForChanges.
struct DSCheckOptions {
    bool mayPrompt = false; // for missing parameter values
    bool forceParameterUpdate = false;
};

// Owns the data sources of one report document, and finds or creates the one for a set of parameters.
class DataSourceManager final : public RDDataSources {
public:
    using Subreports = DSDataSourceBase::Subreports;

    static DataSourceManager& of(const RDReportDocument&);
    static std::unique_ptr<RDDataSources> create(RDReportDocument&); // for RDUpperLayers

    explicit DataSourceManager(RDReportDocument&);
    ~DataSourceManager() override;

    RDReportDocument& getDocument() const { return m_document; }
    DataSourceManager& getMainManager() const { return m_mainManager; }
    bool isSubreport() const { return &m_mainManager != this; }
    std::vector<DataSourceManager*> getSubreportManagers() const;
    std::vector<DataSourceManager*> getAllManagers(); // this one, then those of its subreports
    const std::shared_ptr<SRTempStorage>& getTempStorage(); // shared with the main report
    DSReportStreamPool& getStreamPool() { return m_streamPool; }
    DSCrossTabGridManager& getCrossTabGridManager() { return *m_crossTabGrids; }
    DSOlapGridManager& getOlapGridManager() { return *m_olapGrids; }

    // --- The references of the main report and its subreports
    DSDataSourceRefList& getReferences() { return m_mainManager.m_references; }
    // Returns the document's plain reference with up-to-date parameters, and creates it if there is none.
    KTResult<DSDataSourceRef*> obtainReference(bool mayPrompt);

    // --- Data sources
    std::span<const std::unique_ptr<DSDataSourceBase>> getDataSources();
    bool hasRecordsBesides(const DSDataSourceBase&) const; // and besides those that it is about to replace
    DSDataSourceBase* findDataSource(const DSDataSourceParameters&); // null when there is none
    KTResult<DSDataSourceBase*> findOrCreateDataSource(DSDataSourceParameters);
    void removeDataSource(DSDataSourceBase&); // destroys it, even if it is in use
    void removeDataSources(const std::function<bool(DSDataSourceBase&)>&);
    void removeUnusedDataSources();
    void removeAllDataSources(); // of this document
    void deleteAllDataSources();
    void discardSavedData(Subreports);

    // --- Packed data sources (DataSourceManagerPacking.cpp). Each belongs to the one of the main report that it was
    // attached to.
    // Destroys the data source, and keeps what it has read. Returns false if it can't, or if something else uses it.
    bool pack(DSDataSourceBase&, DSDataSourceBase& owner, std::uint32_t reading);
    void unpackDataSources();
    void dropPackedDataSources(const std::function<bool(const DSPackedDataSource&)>&);

    // --- What the data sources of many subreports have in common is kept once. Nobody may change the results.
    std::shared_ptr<const PFAppliedSelection> share(PFAppliedSelection);
    KTRef<FLFormulaVariableValueSet> share(KTRef<FLFormulaVariableValueSet>); // only if it is empty

    // --- Data sets
    DSDataSet& findOrCreateDataSet(DSLevelRange);
    KTResult<DSReportDefinitionInterface*> getDefinitionInterface(); // of the first data set
    void markDataSetsStale();
    std::span<const DSLevelRange> getReadingRanges() const { return m_readingRanges; }

    // --- Flags
    void requestRefresh(Subreports);
    void clearRefreshRequest() { m_isRefreshRequested = false; }
    bool isRefreshRequested(Subreports) const;
    bool isUsingDummyValues() const;
    bool hasDamagedData(); // saved data of the report or a subreport has turned out to be unreadable

    // --- The change check (DataSourceManagerCheck.cpp). It runs before every job, and may replace the data source.
    KTCode checkForChanges(DSDataSourceBase*&, DSReportParameters*, const DSCheckOptions& = {});
    KTCode checkForSavedDataChanges(); // of all data sets of the report, without a run
    KTCode prepareDataSources(); // compiles the formulas and decides on the level ranges
    // Returns, for each level of a drill-down's path, the condition that selects the rows of its group.
    KTResult<std::vector<PFSelectionNode>> buildGroupPathSelections(DSDataSourceBase&);

    // --- RDDataSources
    bool hasDataSources() const override { return !m_sources.empty() || !m_index.empty(); }
    bool hasSavedData() const override;
    void notifyReportChanged() override;
    void refresh() override { requestRefresh(Subreports::included); }
    void discardSavedData() override { discardSavedData(Subreports::included); }
    KTCode updateReportParameters() override;
    const DSPromptingVarValue* findCurrentValue(std::uint16_t parameterID) override;
    DSObjectInstances* getObjectInstances() override { return m_objectInstances.get(); }
    void takeParameterValues(const RDReportDocument& former, RDReportDocument& replacement) override;
    void forgetSubreport(RDReportDocument&) override;
    void fileNameChanged() override;

    // --- RDDataSources: saving and loading (DataSourceManagerStorage.cpp)
    KTResult<bool> loadSavedData(KTRecordArchive&, std::uint32_t streamID, std::uint16_t format) override;
    KTCode finishLoading(bool) override; // the first change check brings the data up to date
    KTResult<bool> loadV60DataSources(KTArchive&, std::uint16_t schema, Wanted) override; // DataSourceManagerOlder.cpp
    bool adoptOldSavedData(RDOldSavedData&) override; // likewise
    KTResult<bool> isSavedDataOutdated() override;
    KTResult<bool> completeSavedData(Generate) override;
    bool keepRecordsAlone() override;
    KTCode storeSavedData(KTRecordArchive&, std::uint32_t streamID) override;
    KTCode storeWithoutSavedData() override;
    // Replaces all data sources by those of the records. Returns false, and leaves none, if these can't be used.
    bool loadDataSources(KTRecordArchive&);
    std::vector<DSDataSourceBase*> getDataSourcesInStoredOrder();

    // --- For designers
    bool allRecordsFlagsSet() const; // no saved data of an older report waits to be taken over
    std::size_t countAlertUses(const RDReportAlert&); // the data sources that have triggered it

private:
    friend class DSDataSourceBase;
    friend class DSDataSource;

    struct Indexed { // one of the two
        DSDataSourceBase* source = nullptr;
        std::unique_ptr<DSPackedDataSource> packed;
    };
    using Index = std::map<DSDataSourceBase::IndexKey, Indexed>;
    using IndexEntry = Index::value_type;

    DSDataSourceBase* findRoot(const DSDataSourceParameters&);
    DSDataSourceBase* findNearestDataSource(const DSDataSourceParameters&);
    static DSDataSourceBase* findChild(const DSDataSourceBase&, const DSGroupPath&); // null when there is none
    DSDataSourceBase* findOutdatedDrillDown(const DSDataSourceParameters&);
    KTResult<DSDataSourceBase*> createNewDataSource(DSDataSourceParameters&&);
    KTResult<DSDataSourceBase*> createRoot(DSDataSourceParameters);
    KTResult<DSDataSourceBase*> createDrillDown(DSDataSourceBase& parent, DSDataSourceParameters);
    KTResult<DSDataSet*> prepareDataSetOfLevel(std::uint32_t level);
    DSDataSourceBase& addDataSource(std::unique_ptr<DSDataSourceBase>, DSDataSet&, DSDataSourceBase* parent);
    void makeRoom(DSDataSet&); // so that the next enlist can't fail
    DSDataSourceBase& enlist(std::unique_ptr<DSDataSourceBase>, DSDataSet&);
    std::unique_ptr<DSDataSourceBase> withdraw(DSDataSourceBase&); // from all lists but the index
    void addToIndex(DSDataSourceBase&);
    void updateIndex();
    DSDataSourceBase& unpack(IndexEntry&);
    void restartUserFunctions();
    // DataSourceManagerStorage.cpp
    KTCode store(KTRecordArchive&);
    KTCode load(KTRecordArchive&);
    void deleteDataSets();
    KTCode loadDataSet(KTRecordArchive&);
    KTCode storeReportParameters(KTRecordArchive&);
    KTCode loadReportParameters(KTRecordArchive&);
    KTResult<bool> completeDataOf(DSDataSourceRef&, Generate);
    KTCode completeFromPages(DSDataSourceBase&);
    void cleanUpBeforeSaving();
    // DataSourceManagerOlder.cpp
    KTResult<DSDataSourceBase*> adoptOlderData(DSOlderData&);
    DSDataSourceBase* adoptOlderDrillDown(const DSDataSourceParameters&);
    KTCode adoptPendingData();
    void dropOlderData();
    bool endConversion(KTCode result);
    // DataSourceManagerCheck.cpp
    KTCode updateParameters(DSDataSourceBase*&, DSReportParameters&, DSCheckOptions);
    KTCode prepareDocuments();
    KTCode checkFormulas();
    KTCode checkSQLExpressions();
    bool wantsVerification(const DSDataSourceBase&) const;
    // DataSourceManagerGroupBy.cpp
    void analyzeGroupBy();
    KTResult<bool> overrideGroupBy(DSDataSourceBase&);
    DSLevelRange getAllLevels() const;
    void applyLevelRanges(std::vector<DSLevelRange>);

    // The groups, with their conditions, that the formulas were last checked for.
    std::vector<std::pair<const RDFieldDefinition*, std::uint32_t>> m_checkedGroups;
    RDReportDocument& m_document;
    DataSourceManager& m_mainManager;
    DSReportStreamPool m_streamPool;
    std::unique_ptr<DSCrossTabGridManager> m_crossTabGrids;
    std::unique_ptr<DSOlapGridManager> m_olapGrids;
    std::unique_ptr<DSObjectInstances> m_objectInstances; // null where no library for charts is linked
    std::shared_ptr<SRTempStorage> m_tempStorage; // of a main report; made on first use
    std::shared_ptr<const PFAppliedSelection> m_sharedSelection;
    KTRef<FLFormulaVariableValueSet> m_emptyVariables;
    Index m_index; // of those that are no drill-downs
    std::shared_ptr<const DSPackedForm> m_packedForm; // of the latest that was packed
    bool m_isIndexStale = false;
    std::uint32_t m_lastSerialNumber = 0; // of a main report
    std::atomic<bool> m_areSubreportsCancelled = false; // likewise
    bool m_hasUserFunctionJob = false; // likewise
    std::vector<std::unique_ptr<DSDataSourceBase>> m_sources; // in the order of creation
    std::vector<std::unique_ptr<DSDataSet>> m_dataSets;
    std::vector<DSLevelRange> m_readingRanges;
    DSDataSourceRefList m_references; // of a main report
    bool m_isRefreshRequested = false;
    bool m_needsAnalysis = true;
    bool m_isGroupByOverridden = false; // details are read until the data is discarded
    bool m_isDatabaseVerified = false;
};

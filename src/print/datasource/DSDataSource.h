#pragma once

#include "print/datasource/DSDataSourceBase.h"
#include "print/records/SRDataSourceRecord.h"
#include "print/records/SRRecord.h"
#include "print/selection/PFAppliedSelection.h"
#include "print/selection/PFSimplifiedSelection.h"
#include "print/state/DSDataView.h"
#include "print/state/DSReportChanges.h"
#include "print/totaller/DSTotaller.h"

class DBDatabaseQuery;
class DSCrossTabTotaller;
class DSReadingPass;
class DSRowSource;
struct DSOlderData;
struct DSPackedDataSource;
struct DSPackedForm;
struct DSQueryPlan;

// Reads the rows of a report, keeps them, and gives them out as records in the order of the report.
//
// Its work has five levels: the saved records, the values of their formulas, the filter of the record selection, the
// sort order, and the totals. The first pass makes all five from the rows of the database. A change of the report
// invalidates only the levels that it affects, and recycling makes those again from the saved records.
//
// If the rows arrive in the right order and no record needs a total that lies ahead, records are given out while the
// first pass is still running. Otherwise the data source "needs two passes": all work is done before the first record.
//
// A data source whose parameters name alerts is an "alert view". It reads nothing, but filters its parent's records.
class DSDataSource final : public DSDataSourceBase, public SRRecordSource {
public:
    static constexpr std::uint32_t readAhead = 100; // records

    DSDataSource(DataSourceManager&, const DSDataSet&, const DSDataSourceParameters&);
    DSDataSource(DataSourceManager&, DSPackedDataSource&); // whose content it takes
    ~DSDataSource() override;

    DSDataSource& getReader() override { return *this; }
    std::uint32_t getNSavedRecords() override;
    std::uint32_t getNRecordsTotalled() override { return m_recordsTotalled; }
    std::uint32_t getRecordsRead() const { return m_recordsRead; } // from the database, rejected ones included
    bool isPreSorted() const { return m_isPreSorted; } // the database did the sorting
    bool isAlertView() const;
    bool hasNarrowSavedTexts() const { return m_hasNarrowSavedTexts; }
    const SRSavedRecords* getSavedRecords() const { return m_savedRecords.get(); } // null until reading has begun
    KTResult<DSTotaller*> getTotaller(); // null until reading has begun

    // --- Changes of the report (DSDataSourceChanges.cpp)
    KTCode handleReportChanges(DSReportState&, const DSReportChanges&) override;
    void reportWasChanged(); // halts a reading during which the host changed the report
    bool isPartial() const { return m_isPartial; } // the reading was ended by a cancel
    bool isDamaged() const; // the next check reads the database again
    // Takes the rows of an older report, after a first check. Fails if they lack a column (DataSourceManagerOlder.cpp).
    KTCode adoptOlderData(DSOlderData&);
    const DSReportChanges& getLatestChanges() const { return m_latestChanges; } // of the last check that found any

    // --- Packing (DSDataSourcePacking.cpp). Only what is finished can be packed. The data source is then destroyed.
    bool canPack() const;
    std::unique_ptr<DSPackedDataSource> pack(std::shared_ptr<const DSPackedForm>& latestForm); // null if it can't
    std::size_t getOwnContextCount() const; // they are among its dependents

    // --- Reading (DSDataSourceReading.cpp)
    KTCode getRecord(std::uint32_t& number, SRRecord&, DSStatusSink*, DSRecordWalk&) override;
    // Returns false if the database would group rows that the selection rejects. This may log on.
    KTResult<bool> canApplySelection();
    KTResult<std::vector<KTString>> getSQLStatements();
    KTResult<KTString> getSQLQueryText();
    KTCode checkSQL(); // Returns what the database refuses in the query.
    bool isFromFile() const { return m_isFromFile; }

    // --- Formulas (DSDataSourceFormulas.cpp)
    KTResult<bool> testGroupSelection(SRRecord&);
    // Evaluates a condition, such as a search formula, for any record. The neighbours may be null.
    KTResult<bool> evaluateWithNeighbours(RDFormulaFieldDefinition&, SRRecord&, SRRecord* previous, SRRecord* next);

    // --- Cross-tabs (DSDataSourceCrossTabs.cpp). See DSDataContext::getCrossTabGrid.
    KTResult<std::shared_ptr<const DSCrossTabGrid>> getCrossTabGrid(
        const RDCrossTabObject&, std::uint32_t recordNumber);

    // --- Constants (DSDataSourceConstants.cpp)
    const SRDataSourceRecord& getConstantRecord() const { return m_constants; }
    void forgetSpecialValues(); // they are computed again when they are read

    // --- SRRecordSource
    const std::shared_ptr<const DSRecordLayout>& getRecordLayout() override { return m_layout; }
    KTCode readStoredParts(SRRecord&) override;
    KTCode computeSummaries(SRRecord&, std::uint16_t level) override;
    KTResult<KTString> getGroupName(SRRecord&, std::uint16_t level, const RDGroupOptions&) override;
    KTResult<const void*> evaluateFormula(SRRecord&, RDFormulaFieldDefinition&, FLRecordContext*) override;
    KTResult<const void*> getConstantValue(RDFieldDefinition&) override;
    bool convertsNullFieldsToDefault() const override;
    bool convertsOtherNullsToDefault() const override;

    // --- For designers
    KTCode continueFirstPass(std::uint32_t recordCount); // reads that many more, or all if two passes are needed

private:
    friend class DSDataSourceBase;
    friend class DSDataContext;
    friend class DSReadingPass;

    static constexpr std::uint32_t allRecords = UINT32_MAX;

    // Which levels of the work are complete.
    struct Validity {
        bool records = false;
        bool formulas = false;
        bool filter = false;
        bool sort = false;
        bool totals = false;

        bool all() const { return records && formulas && filter && sort && totals; }
    };
    class Visit;
    struct StoredRecord;

    // Changes
    void takeLayout();
    bool needsOtherRows(const DSReportChanges&) const;
    bool isSelectionCovered() const;
    void invalidateLevels(const DSReportChanges&);
    KTCode refreshGroupSortValues();
    KTCode followParent();
    bool needsNewConstants(const DSReportChanges&) const;
    void decideTwoPasses();
    void invalidateSavedRecords();
    void invalidateFormulas();
    void invalidateFilter();
    void invalidateSort();
    void invalidateTotaller();
    void abandonPass();

    // The first pass
    bool isStopped() const { return m_isHalted || isCancelled(); }
    KTCode doFirstPass(DSStatusSink*, std::uint32_t stopRecord);
    KTCode runPasses(DSStatusSink*, std::uint32_t stopRecord);
    KTResult<DSQueryPlan> setUpQuery(DBDatabaseQuery&);
    bool canApplySelection(const DSQueryPlan&) const;
    KTCode beginReading(DSStatusSink*);
    KTCode regenerateSavedRecords(DSStatusSink*, std::uint32_t stopRecord);
    KTCode takeRow();
    KTCode finishReading(DSStatusSink*);
    void closeRows();
    void releaseWorkspace();
    KTCode createTotaller(DSTotaller::Input);
    KTCode makeRecordAvailable(std::uint32_t number, DSStatusSink*);
    KTCode readUntilGroupIsComplete(std::uint16_t level, std::uint32_t number, DSStatusSink*);
    KTResult<bool> isShown(SRRecord&, const DSRecordWalk&);
    KTCode noteDamage(KTCode);
    bool isProgressDue();

    // Recycling (DSDataSourceRecycling.cpp)
    KTCode readParent(DSStatusSink*);
    KTCode recycleRows(DSStatusSink*);
    KTResult<std::vector<bool>> applyBurstingFilter();
    enum class Formulas : bool { saved, evaluated };
    KTCode recycleRow(SRRow, Formulas);
    KTCode sortSavedRecords(DSStatusSink*);
    KTCode totalInViewOrder(DSStatusSink*, std::uint32_t stopRecord);
    void showRecyclingProgress(DSStatusSink*, std::uint32_t position, std::uint32_t total);

    // Formulas
    DSDataContext& getReadingContext(); // knows the constants and the parameters
    FLFormulaVariableValueSet& getReadingVariables();
    KTRef<FLFormulaVariableValueSet> makeVariables() const;
    KTResult<KTRef<FLFormulaVariableValueSet>> captureReadingVariables();
    DSDataContext& getVisitingContext(); // for formulas on records that no data context holds
    static KTResult<const void*> evaluateIn(FLRecordContext&, RDFormulaFieldDefinition&);
    KTCode totalRecord();
    KTCode evaluateAlert(RDReportAlert&, DSDataContext&);
    KTCode evaluateGroupAlerts();
    KTResult<KTRef<FLFormulaVariableValueSet>> captureVariables(const FLFormulaVariableValueSet&,
        FLFormulaVariableValueSet::Kind, const std::vector<FLFormulaVariable*>* only = nullptr);
    KTCode restoreVariables(FLFormulaVariableValueSet&, const FLFormulaVariableValueSet* values);
    KTCode finishFormulas();

    // Cross-tabs
    KTResult<std::vector<DSRecordRun>> findTotalledRecords(const DSGroupNodeRef&);
    KTCode addSavedRecords(DSCrossTabTotaller&, const DSGroupNodeRef&);
    KTCode addPrintedRecords(DSCrossTabTotaller&, const RDCrossTabObject&, const DSGroupNodeRef&);
    KTCode walkPrintedRecords(DSCrossTabTotaller&, const RDCrossTabObject&, const DSGroupNodeRef&);

    // Constants
    void stampDataDate();
    const KTString& getDataTimeZone();
    KTCode evaluateConstantFormulas();
    RDValueBytes computeSpecialValue(int kind);
    const void* getParameterValue(RDPromptingVarFieldDefinition&);

    // Packing
    std::shared_ptr<const DSPackedForm> makePackedForm() const;
    bool hasForm(const DSPackedForm&) const;

    // Storage (DSDataSourceStorage.cpp)
    Kind getKind() const override { return Kind::reading; }
    KTCode storeRecords(KTRecordArchive&) override;
    KTCode loadRecords(KTRecordArchive&) override;
    bool takeLoadedParent(DSDataSourceBase*) override;
    StoredRecord makeStoredRecord();
    KTCode updateBurstingIndexes();
    KTCode storeTotallerStream(StoredRecord&);
    KTCode storeConstants(StoredRecord&);
    KTCode storeData(KTRecordArchive&, const StoredRecord&);
    KTCode loadData(KTRecordArchive&, const StoredRecord&);
    KTResult<bool> loadView(KTRecordArchive&);
    KTCode loadConstants(const StoredRecord&);
    KTCode loadSavedData(DSStatusSink*);

    std::shared_ptr<const DSRecordLayout> m_layout;
    DSFieldLayout m_keyLayout;
    std::shared_ptr<const DSTotallerInfo> m_totallerInfo;
    RDFormulaFieldDefinition* m_groupSelection = nullptr; // these two are set by each change check
    RDFormulaFieldDefinition* m_extraSelection = nullptr;
    DSReportChanges m_latestChanges;
    Validity m_valid;
    std::shared_ptr<SRSavedRecords> m_savedRecords; // shared with alert views
    DSDataView m_view;
    std::unique_ptr<DSTotaller> m_totaller;
    std::shared_ptr<SRStoredRange> m_storedTotaller; // in the report file, until it is needed
    SRDataSourceRecord m_constants;
    KTDate m_dataDate = noDate;
    KTTime m_dataTime = noTime;
    KTString m_dataTimeZone;

    // Reading, in its context, and printing have variables of their own, because a one-pass run does both by turns.
    KTRef<FLFormulaVariableValueSet> m_printingVariables;
    KTRef<FLFormulaVariableValueSet> m_constantVariables; // as the constant formulas left them
    KTRef<FLFormulaVariableValueSet> m_runVariables; // as the last record left them

    // The pass in progress
    KTRef<DSDataContext> m_readingContext; // made on first use
    KTRef<DSDataContext> m_visitingContext; // made on first use
    KTRef<SRRecord> m_record; // the one that is being read
    std::unique_ptr<DSRowSource> m_rows;
    std::unique_ptr<DSReadingPass> m_pass;
    std::uint32_t m_recordsRead = 0;
    std::uint32_t m_recordsTotalled = 0;
    std::chrono::steady_clock::time_point m_lastProgress;
    std::uint32_t m_progressPollCount = 0;
    bool m_isBusy = false; // inside doFirstPass
    std::atomic<bool> m_isHalted = false;
    bool m_isDiscardPending = false; // the data source was invalidated during the pass
    KTCode m_failure; // of the last pass; kept until the next change check

    bool m_needsTwoPasses = false;
    bool m_isPreSorted = false;
    bool m_lacksOriginalOrder = false; // the rows were saved in an order that the report asked for
    bool m_isPartial = false;
    bool m_isDamaged = false;
    bool m_areChangesChecked = false;
    bool m_isFromFile = false; // the saved records were loaded with the report
    bool m_hasNarrowSavedTexts = false; // from a file of an older version
    bool m_needsLoading = false; // their data view and totaller are still in the file, or it was packed
    bool m_lacksRejectedRows = false; // a selection was applied before the records were saved
    std::shared_ptr<const PFAppliedSelection> m_appliedSelection; // with which they were read; null before that
    bool m_isSelectionWider = false; // the present selection accepts records that it has rejected
    // Rises whenever the totals are discarded. A data source with a parent remembers the one that it was made from.
    std::uint32_t m_dataVersion = 0;
    std::uint32_t m_parentsDataVersion = 0;
};

// Makes a record the current one of a context, and puts the former records back afterwards.
class DSDataSource::Visit {
public:
    Visit(DSDataContext&, SRRecord* current, SRRecord* previous = nullptr, SRRecord* next = nullptr);
    Visit(const Visit&) = delete;
    Visit& operator=(const Visit&) = delete;
    ~Visit() { exchange(); }

private:
    void exchange();

    DSDataContext& m_context;
    KTRef<SRRecord> m_previous;
    KTRef<SRRecord> m_current;
    KTRef<SRRecord> m_next;
};

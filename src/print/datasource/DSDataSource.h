#pragma once

#include "print/datasource/DSDataSourceBase.h"
#include "print/datasource/DSFormulaContexts.h"
#include "print/datasource/DSReadData.h"
#include "print/datasource/DSRunConstants.h"
#include "print/records/SRRecord.h"
#include "print/state/DSReportChanges.h"

class DSReadingPass;
struct DSOlderData;
struct DSPackedDataSource;
struct DSPackedForm;

// Reads the rows of a report, keeps them, and gives them out as records in the order of the report.
//
// Its work has five levels: the saved records, the values of their formulas, the filter of the record selection, the
// sort order, and the totals. A DSReadingPass makes all five from the rows of the database. A change of the report
// invalidates only the levels that it affects, and the next pass makes those again from the saved records.
//
// If the rows arrive in the right order and no record needs a total that lies ahead, records are given out while the
// first pass is still running. Otherwise the data source "needs two passes": all work is done before the first record.
//
// A data source whose parameters name alerts is an "alert view". It reads nothing, but filters its parent's records.
class DSDataSource final : public DSDataSourceBase, public SRRecordSource {
public:
    static constexpr std::uint32_t readAhead = 100; // records
    static constexpr std::uint32_t allRecords = UINT32_MAX;

    DSDataSource(DataSourceManager&, const DSDataSet&, DSDataSourceParameters);
    DSDataSource(DataSourceManager&, DSPackedDataSource&); // whose content it takes
    ~DSDataSource() override;

    DSDataSource& getReader() override { return *this; }
    std::uint32_t getNSavedRecords() override;
    std::uint32_t getNRecordsTotalled() override { return m_data.recordsTotalled; }
    bool isAlertView() const;

    // --- What it has read and computed
    const DSReadData& getData() const { return m_data; }
    const DSRecordForm& getRecordForm() const { return m_form; }
    DSRunConstants& getConstants() { return m_constants; }
    const SRDataSourceRecord& getConstantRecord() const { return m_constants.values; }
    DSFormulaContexts& getContexts() { return m_contexts; }
    KTResult<DSTotaller*> getTotaller(); // null until reading has begun

    // --- Giving out records (DSDataSource.cpp)
    KTCode getRecord(std::uint32_t& number, SRRecord&, DSStatusSink*, DSRecordWalk&) override;
    KTCode makeRecordAvailable(std::uint32_t number, DSStatusSink*);
    KTCode readUntilGroupIsComplete(std::uint16_t level, std::uint32_t number, DSStatusSink*);
    bool isReadingRows() const; // a query is open
    KTCode continueFirstPass(std::uint32_t recordCount); // for designers: reads so many more, or all in two passes
    // Whether Chinese characters are drawn as Japan writes them. Kana anywhere in the report's texts and formulas or in
    // the first records decides that, since many names have none.
    KTResult<bool> isJapanese();
    KTResult<bool> hasKana(); // in the records that are read before any page, whichever page is asked for

    // --- Changes of the report (DSDataSourceChanges.cpp)
    KTCode handleReportChanges(DSReportState&, const DSReportChanges&) override;
    // Of a subreport. Records that belong to another reading of the main report are read again after the next check.
    void followMainReport(const DSDataSourceBase& main) { m_mainReading = main.getReading(); }
    bool isOfMainReading() const { return m_data.origin.reading == m_mainReading; }
    const DSReportChanges& getLatestChanges() const { return m_latestChanges; } // of the last check that found any
    void reportWasChanged(); // halts a reading during which the host changed the report
    // Takes the rows of an older report, after a first check. Fails if they lack a column (DataSourceManagerOlder.cpp).
    KTCode adoptOlderData(DSOlderData&);
    bool keepRecordsAlone(); // drops what was computed from them; false if they aren't all there

    // --- Packing (DSDataSourcePacking.cpp). Only what is finished can be packed. The data source is then destroyed.
    bool canPack() const;
    std::unique_ptr<DSPackedDataSource> pack(std::shared_ptr<const DSPackedForm>& latestForm); // null if it can't

    // --- SRRecordSource
    const std::shared_ptr<const DSRecordLayout>& getRecordLayout() override { return m_form.layout; }
    KTCode readStoredParts(SRRecord&) override;
    KTCode computeSummaries(SRRecord&, std::uint16_t level) override;
    KTResult<KTString> getGroupName(SRRecord&, std::uint16_t level, const RDGroupOptions&) override;
    KTResult<const void*> evaluateFormula(SRRecord&, RDFormulaFieldDefinition&, FLRecordContext*) override;
    KTResult<const void*> getConstantValue(RDFieldDefinition& field) override { return m_constants.getValue(field); }
    bool convertsNullFieldsToDefault() const override;
    bool convertsOtherNullsToDefault() const override;

private:
    friend class DSDataSourceBase;
    friend class DSDataSourceArchive;
    friend class DSReadingPass;

    struct FormerRecords {
        DSReadData data;
        DSReportChanges changes; // since they were read
    };

    // Giving out records
    KTCode doFirstPass(DSStatusSink*, std::uint32_t stopRecord);
    void releaseWorkspace();
    bool isStopped() const { return m_isHalted || isCancelled(); }
    KTResult<bool> isShown(SRRecord&, const DSRecordWalk&);
    KTResult<bool> testGroupSelection(SRRecord&);
    KTCode noteDamage(KTCode);

    // Changes
    void followSurroundings();
    KTCode replaceOutdatedRecords();
    void setRecordsAside(const DSReportChanges& sinceThen);
    void takeFormerRecords(); // unless there are others
    void takeLayout();
    void invalidateLevels(const DSReportChanges&);
    bool needsNewConstants(const DSReportChanges&) const;
    KTCode refreshGroupSortValues();
    void stampDataDate();
    void numberReading();
    void decideTwoPasses();
    void invalidateSavedRecords();
    void invalidateFormulas();
    void invalidateFilter();
    void invalidateSort();
    void invalidateTotaller();
    void abandonPass();

    // Storage (DSDataSourceStorage.cpp)
    Kind getKind() const override { return Kind::reading; }
    KTCode storeRecords(KTRecordArchive&) override;
    KTCode loadRecords(KTRecordArchive&) override;
    bool takeLoadedParent(DSDataSourceBase*) override;

    // A change of the report may leave older records behind: m_former has those of this data source, and its
    // predecessor those for other values of parameters. Both are kept only until there are new ones.
    DSRecordForm m_form;
    DSReadData m_data;
    std::unique_ptr<FormerRecords> m_former; // those that the present reading replaces, until it has succeeded
    DSRunConstants m_constants;
    DSFormulaContexts m_contexts;
    std::unique_ptr<DSReadingPass> m_pass; // null unless work is half done

    DSReportChanges m_latestChanges;
    DSReportChanges m_openChanges; // those that no check has dealt with to its end
    bool m_areChangesChecked = false;
    bool m_needsTwoPasses = false;
    bool m_isBusy = false; // inside doFirstPass
    std::atomic<bool> m_isHalted = false;
    bool m_isDiscardPending = false; // the data source was invalidated during the pass
    KTCode m_failure; // of the last pass; kept until the next change check
    std::uint32_t m_mainReading = DSRecordOrigin::savedReading;
    // Rises whenever the totals are discarded. A data source with a parent remembers the one that it was made from.
    std::uint32_t m_dataVersion = 0;
    std::uint32_t m_parentsDataVersion = 0;
};

#pragma once

#include "ktlib/objects/KTRef.h"
#include "print/records/SRDataSourceRecord.h"
#include "print/selection/PFSelectionTree.h"
#include "print/state/DSReportChanges.h"

class DBDatabaseQuery;
class DSDataSourceParameters;
class DSReportDefinitionInterface;
class DSRunningTotalInfoList;
class DSTotallerInfo;
class FLRecordContext;
struct PFAppliedSelection;
enum class FLFieldTime : std::uint8_t;
struct DSQueriedRows;
struct DSReportSnapshot;

// What a query is built for.
struct DSQueryRequest {
    const DSDataSourceParameters& parameters;
    FLRecordContext* constants = nullptr; // a context that knows the values of parameters and constant formulas
    std::vector<PFSelectionNode> groupConditions = {}; // of a drill-down; see buildGroupPathSelections
};

// What the database will do for a query, and so what is left to the data source.
struct DSQueryPlan {
    bool hasQuery = false; // false: the report reads no column
    bool isSorted = false; // the rows arrive in the order of the key layout
    bool hasSortedRows = false; // the rows arrive in an order that was asked for, if only in a part of that
    bool restrictsRows = false; // the database applies some of the selection, so a wider one needs another query
    bool isSelected = false; // the record selection need not be tested again
    bool takesWholeSelection = false; // the database was given all of the selection
};

// What some formulas see beside the records of a run. Their values hold only for as long as that stays the same.
struct DSSurroundings {
    enum Of : std::uint8_t { constantFormulas, recurringFormulas, selections };
    static constexpr std::size_t count = 3;

    bool hasFormulas = false;
    bool hasDate = false;
    bool hasTime = false;
    std::vector<RDFieldDefinition*> specialFields; // that are constant

    bool hasMoreThanLocale() const { return hasDate || hasTime || !specialFields.empty(); }
};

// What the records of one data set were read for. checkForChanges compares it with the report, says what differs, and
// brings it up to date. Everything else describes the report as of the last check or load.
class DSReportState final : public KTCounted<DSReportState> {
public:
    static constexpr std::uint16_t noLookAhead = 0xFFFF;
    using Formulas = std::span<RDFormulaFieldDefinition* const>;

    // The level range is that of the interface, whose fields must be collected before each check.
    static KTRef<DSReportState> create(DSReportDefinitionInterface&);

    // The data set sets these two before a check.
    std::uint16_t firstTotalledLevel = 0; // one past the last level of the preceding range
    bool hasSeveralRanges = false; // the report is read by several queries

    // --- The change check
    KTResult<DSReportChanges> checkForChanges(); // reports a change each time until noteReported() is called
    void noteReported() { m_unreportedChanges = {}; }
    bool selectionFieldsAvailable() const; // the selection can be applied to the rows that this data set reads
    bool isValid() const { return m_layout != nullptr; } // it has been checked or loaded
    // Forgets the fields and groups that the report has lost since the last check, so that the state can be stored
    // without another one. The interface must have collected the present ones.
    KTCode dropLostFields();
    // Whether the records, too, can be stored without a check: they are no groups of the server, and the report reads
    // its tables from where they came.
    bool hasRecordsOfReport() const;
    // Whether a data source has followed all checks if it has this layout.
    bool isLatestLayout(const std::shared_ptr<const DSRecordLayout>& layout) const
    {
        return layout && (layout == m_layout || layout == m_layoutBeforeLoss);
    }

    // Evaluates the groups' formulas for N and for the direction. Call it before records are sorted or totalled.
    struct GroupSortChanges {
        bool sortOrder = false; // the key layout is another one
        bool layout = false; // and so is the formula part of the record
        bool totals = false; // the totaller information is another one
    };
    KTResult<GroupSortChanges> refreshGroupSortValues(FLRecordContext&);
    static KTCode refreshCrossTabSortValues(const RDCrossTabObject&, FLRecordContext&); // before its grid is computed

    // --- Records
    const std::shared_ptr<const DSQueriedRows>& getQueriedRows() const { return m_queriedRows; }
    const std::shared_ptr<const DSRecordLayout>& getRecordLayout() const { return m_layout; }
    const DSFieldLayout& getKeyLayout() const { return m_keyLayout; }
    std::vector<RDFieldDefinition*> getConstantDatabaseFields() const; // they have no place in the layout
    // A formula that nothing needs while records are read counts as a print-time formula.
    FLFieldTime getEvaluationTime(const RDFieldDefinition&) const;
    // Each formula of these lists comes after those that it refers to.
    Formulas getConstantFormulas() const { return m_constantFormulas; }
    Formulas getRecurringFormulas() const { return m_recurringFormulas; }
    const DSSurroundings& getSurroundings(DSSurroundings::Of of) const { return m_surroundings[of]; }
    Formulas getSectionFormulas(const RDSection&) const; // to be evaluated each time that the section is formatted
    Formulas getPreEvaluatedFormulas() const { return m_preEvaluatedFormulas; } // of objects that suppress duplicates

    bool readsMemoFirst() const { return m_readsMemoFirst; } // the selection or a recurring formula reads a memo
    bool constantFormulasUseSelectionText() const; // the special fields of the record or group selection
    bool constantFormulasUseSharedVariables() const; // or global ones

    // --- Totals
    bool needsTwoPasses() const { return m_needsTwoPasses; }
    // The outermost level whose groups must be complete before a record can be printed.
    std::uint16_t getLookAheadLevel() const { return m_lookAheadLevel; }
    std::uint16_t getLookAheadLevelWithPlaceholders() const { return m_lookAheadLevelWithPlaceholders; }
    KTResult<std::shared_ptr<const DSTotallerInfo>> getTotallerInfo(); // the same one until the totals are affected
    KTResult<std::shared_ptr<const DSRunningTotalInfoList>> getRunningTotalInfoList();

    // --- The query. It is opened, which may log on, and gets the fields of the layout's database part and the constant
    // ones. Its `nothingToRead` is set when the selection can never be true.
    KTResult<DSQueryPlan> setUpQuery(DBDatabaseQuery&, DSQueryRequest);
    const DSQueryPlan& getLastPlan() const { return m_lastPlan; }
    // The selections for which records are read now, with the values of the special fields in them. It is the same
    // object until something of that changes.
    const std::shared_ptr<const PFAppliedSelection>& getAppliedSelection(const KTString& specialValues);

    // --- Storage. The state must be up to date when it is stored.
    // The values are those of one of its data sources; they decide where the constant formulas lie.
    KTCode store(KTRecordArchive&, const SRDataSourceRecord& constants = {}) const;
    KTCode load(KTRecordArchive&);
    SRStoredLayout makeStoredLayout(const SRDataSourceRecord& constants) const;
    const SRStoredLayout& getLoadedLayout() const { return m_loadedLayout; } // until the next check

private:
    struct SectionFormulas {
        const RDSection* section;
        std::vector<RDFormulaFieldDefinition*> formulas;
        bool operator==(const SectionFormulas&) const = default;
    };

    friend KTCounted;
    explicit DSReportState(DSReportDefinitionInterface&);
    ~DSReportState();

    KTCode checkSupported() const;
    void takeQueriedRows();
    KTCode rebuildLayout();
    void buildKeyLayout();
    std::vector<SectionFormulas> collectSectionFormulas() const;
    void deriveSettings();
    void deriveSurroundings();
    void takeComparedFields();
    void orderFormulas();

    KTRef<DSReportDefinitionInterface> m_definition;
    std::unique_ptr<DSReportSnapshot> m_snapshot;
    DSReportChanges m_unreportedChanges; // that the snapshot has, but not all data sources
    DSQueryPlan m_lastPlan;
    std::shared_ptr<const PFAppliedSelection> m_appliedSelection; // made when it is asked for after a check
    SRStoredLayout m_loadedLayout;
    bool m_isFreshlyLoaded = false; // formulas may have had no code yet

    // Derived from the snapshot, whose items hold the fields.
    std::shared_ptr<const DSQueriedRows> m_queriedRows; // the same one until they are others
    std::shared_ptr<const DSRecordLayout> m_layout;
    std::shared_ptr<const DSRecordLayout> m_layoutBeforeLoss; // which dropLostFields() has replaced
    DSFieldLayout m_keyLayout;
    std::vector<RDFormulaFieldDefinition*> m_constantFormulas;
    std::vector<RDFormulaFieldDefinition*> m_recurringFormulas;
    std::vector<RDFormulaFieldDefinition*> m_preEvaluatedFormulas;
    std::vector<SectionFormulas> m_sectionFormulas; // of the sections that have any
    std::shared_ptr<const DSTotallerInfo> m_totallerInfo;
    std::shared_ptr<const DSRunningTotalInfoList> m_runningTotals;
    std::vector<std::uint32_t> m_largeTopNs; // see DSTotallerDefinition
    std::array<DSSurroundings, DSSurroundings::count> m_surroundings;
    bool m_readsMemoFirst = false;
    bool m_needsTwoPasses = false;
    std::uint16_t m_lookAheadLevel = noLookAhead;
    std::uint16_t m_lookAheadLevelWithPlaceholders = noLookAhead;
};

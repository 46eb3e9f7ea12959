#pragma once

#include "print/records/DSRecordLayout.h"
#include "reportdef/containers/Forward.h"
#include "reportdef/fieldmgr/totals/RDGroupOptions.h"
#include "reportdef/fieldmgr/totals/RDRunningTotalFieldDefinition.h"

// Copies of everything in a report that its records and totals depend on. Items hold their fields, and an item whose
// field was removed is equal to no item of the present report.

// A column, an SQL expression, a formula or a custom function.
struct DSFieldItem {
    DSBoundField field;
    FLFieldTime time = FLFieldTime::constant;
    RDValueType type = RDValueType::none;
    std::uint32_t size = 0;
    KTString text;
    FLSyntax syntax = FLSyntax::vortane;
    std::int32_t option = 0;
    // It differs for the same text when values such as the current date were folded in. Empty: not known.
    std::vector<FLInstruction> code;
    bool usesVariables = false;

    DSFieldItem() = default;
    DSFieldItem(RDFieldDefinition&, FLFieldTime);
    bool matches(RDFieldDefinition&, FLFieldTime) const; // without making a copy
    // Memos and pictures are read with each record, even when they are constant.
    bool isConstantColumn() const { return time == FLFieldTime::constant && !isMemoType(type) && !isBinaryType(type); }
};

struct DSSummaryItem {
    DSBoundField field;
    std::int16_t groupLevel = -1;
    DSBoundField summarizedField;
    RDSummaryOperation operation = RDSummaryOperation::sum;
    DSBoundField secondField;
    std::uint16_t parameter = 0;
    std::int32_t hierarchicalType = 0;
    bool isPercentage = false;
    std::uint16_t percentageLevel = 0;
    std::int32_t crossTabAxis = 0; // of a percentage in a cross-tab

    static DSSummaryItem of(RDSummaryFieldDefinitionBase&);
    bool operator==(const DSSummaryItem&) const = default;
};

struct DSRunningTotalItem {
    struct Condition {
        RDRunningTotalCondition::Kind kind;
        DSBoundField field;
        std::uint16_t groupLevel;
        DSBoundField formula;
        bool operator==(const Condition&) const = default;
    };

    DSSummaryItem summary;
    Condition evaluate;
    Condition reset;

    static DSRunningTotalItem of(RDRunningTotalFieldDefinition&);
    bool operator==(const DSRunningTotalItem&) const = default;
};

// The options of one group, divided by what a change to them costs. A value that a formula supplies isn't part of it.
struct DSGroupItem {
    struct Grouping {
        DSBoundField conditionField;
        std::uint32_t condition;
        VXSortDirection direction;
        DSBoundField directionFormula;
        DSBoundField orderFormula;
        std::optional<RDValueRangeList> ranges;
        KTString othersName;
        bool discardsOtherValues;
        bool isHierarchical;
        DSBoundField parentID;
        DSBoundField instanceID;
        bool operator==(const Grouping&) const = default;
    };
    struct TopN {
        DSBoundField formula;
        std::uint16_t formulaOption;
        std::int16_t count;
        double percent;
        bool discardsOthers;
        bool includesTies;
        KTString othersName;
        std::vector<RDGroupOptions::SortKey> sortKeys;
        bool operator==(const TopN&) const = default;
    };
    struct Name {
        DSBoundField field;
        DSBoundField formula;
        bool usesEndOfPeriod;
        bool operator==(const Name&) const = default;
    };

    Grouping grouping;
    TopN topN;
    Name name;

    static DSGroupItem of(const RDGroupOptions&);
    bool operator==(const DSGroupItem&) const = default;
};

// What the results of one cross-tab depend on.
struct DSCrossTabItem {
    std::uint8_t gridId = 0;
    std::int16_t areaPairIndex = -1;
    bool isComputedWhileReading = false;
    std::vector<DSGroupItem> rows;
    std::vector<DSGroupItem> columns;
    std::vector<DSSummaryItem> summaries;

    static DSCrossTabItem of(RDCrossTabObject&);
    bool operator==(const DSCrossTabItem&) const = default;

    // Stores the cross-tab as it is now (DSCrossTabItem.cpp). The summaries are stored with those of the report.
    static KTCode store(KTRecordArchive&, RDCrossTabObject&);
    KTCode load(KTRecordArchive&);
};

struct DSSortItem {
    DSBoundField field;
    VXSortDirection direction;

    static std::vector<DSSortItem> of(std::span<RDSortField* const>);
    bool operator==(const DSSortItem&) const = default;
};

struct DSAlertItem {
    KTString name;
    KTString condition;
    KTString message; // the text of the formula
    KTString defaultMessage;
    std::int16_t level;

    static std::vector<DSAlertItem> of(const RDReportDefinition&); // of the enabled alerts
    bool operator==(const DSAlertItem&) const = default;
};

// The report's options that decide how values compare.
struct DSComparisonSettings {
    bool isCaseSensitive = false;
    bool convertsNullFields = false;
    bool convertsOtherNulls = false;
    bool hidesTimes = false; // date-times are read as dates, so the database may sort by fewer keys

    static DSComparisonSettings of(const RDReportDefinition&);
};

struct DSAnalysisObjectItem;

struct DSReportSnapshot {
    DSReportSnapshot();
    ~DSReportSnapshot();

    bool readsRecords = true;
    DSComparisonSettings comparison;
    std::vector<DSFieldItem> columns; // and SQL expressions
    std::vector<DSFieldItem> formulas; // and custom functions
    DSFieldItem recordSelection;
    DSFieldItem groupSelection;
    DSFieldItem viewTimeSelection;
    std::vector<DSSummaryItem> summaries;
    std::vector<DSRunningTotalItem> runningTotals;
    std::vector<DSGroupItem> groups;
    std::vector<DSCrossTabItem> crossTabs;
    std::vector<DSAnalysisObjectItem> analysisObjects;
    std::vector<DSSortItem> recordSort;
    std::vector<DSSortItem> groupSort;
    std::vector<DSAlertItem> alerts;
    std::vector<KTString> links; // everything that decides which rows the tables yield, as sorted lines
    std::vector<KTString> origins; // the databases and users from which the tables in use are read, likewise
};

// What the rows of a query hold and where they come from, apart from the record selection.
struct DSQueriedRows {
    bool readsRecords = true;
    bool convertsNulls = false;
    bool convertsOtherNulls = false;
    bool isDistinct = false;
    bool isCaseSensitive = false; // where letter case decides which rows there are
    std::vector<DSFieldItem> columns;
    std::vector<KTString> links;
    std::vector<KTString> origins;

    static DSQueriedRows of(const DSReportSnapshot&, const RDReportDefinition&);
    // Returns whether these rows can be used in place of the others. Those that the server has grouped never can.
    bool canReplace(const DSQueriedRows& others) const;
};

#pragma once

#include "print/state/DSReportSnapshot.h"
#include "reportdef/format/HighlightingItem.h"
#include "reportdef/reportobj/analysis/RDValueGridDefinition.h"

// A copy of everything that the values of a chart or map depend on. Summaries are described by their settings, since
// holding one that the chart owns would keep it in the chart.
struct DSAnalysisObjectItem {
    // A change of these makes the object's instances useless too.
    struct Structure {
        std::uint16_t groupLevel = 0;
        RDValueGridKind kind = RDValueGridKind::detail;
        DSBoundField firstCondition;
        bool operator==(const Structure&) const = default;
    };
    struct Condition {
        DSGroupItem::Grouping grouping;
        DSGroupItem::TopN topN;
        DSGroupItem::Name name;
        std::vector<std::pair<std::optional<std::size_t>, VXSortDirection>> sorting; // by the values at these positions
        bool operator==(const Condition&) const = default;
    };
    struct Highlighting {
        DSSummaryItem tested; // of a plain field, it has only the field
        HighlightingOperator compareOperator;
        KTString value1;
        KTString value2;
        std::uint32_t colour;
        bool isActive;
        bool operator==(const Highlighting&) const = default;
    };

    const RDAnalysisObject* object = nullptr; // only compared, since it may have been destroyed
    Structure structure;
    std::vector<Condition> conditions;
    std::vector<DSSummaryItem> values;
    std::vector<Highlighting> highlighting;

    // Of charts on detail records
    bool isForEachRecord = false;
    bool showsTotals = false;
    std::vector<std::uint32_t> summariseFlags;
    DSBoundField extraField;

    // Of charts on a cross-tab, whose own item covers its groups
    const RDCrossTabObject* crossTab = nullptr;
    std::int32_t layout = 0;

    // Of charts on an OLAP grid
    KTString olapSettings;
    std::uint32_t olapGridChanges = 0;

    static DSAnalysisObjectItem of(const RDAnalysisObject&);
    static std::vector<DSAnalysisObjectItem> allOf(const DSReportDefinitionInterface&);
    bool operator==(const DSAnalysisObjectItem&) const = default;
};

// Returns the charts and maps that take part in a run and have data.
std::vector<RDAnalysisObject*> collectAnalysisObjects(const DSReportDefinitionInterface&);

// Writes the item of an object. Items are never read back: a state is stored only when it is up to date, so they are
// made from the loaded report. The two functions write the items that the state has for itself too.
struct DSSharedItemWriters {
    std::function<KTCode(const DSSummaryItem&)> storeSummary;
    std::function<KTCode(RDCrossTabObject&)> storeCrossTab;
};
KTCode storeAnalysisObjectItem(KTRecordArchive&, const RDAnalysisObject&, const DSSharedItemWriters&);

#pragma once

#include "charts/DSChartInterface.h"
#include "reportdef/format/HighlightingItem.h"

class RDValueGridDefinitionBase;

// The appearance of a chart. It is held twice: as the options, and as the attributes of the engine's graph. Whoever
// changes the options calls applyToGraph afterwards.
class RDChartStyle final {
public:
    explicit RDChartStyle(RDReportDefinition&);
    ~RDChartStyle();

    RDChartOptions options;

    ChartGraph& getGraph() { return m_graph; }
    DSChartInterface* getChartInterface() const; // null for a report without a document

    // --- From the options to the graph
    void applyToGraph();
    void applyTitles(); // for generated titles, which are no change by the author
    void applyChartType(); // replaces the whole look by the template of the type
    void applyDataArrangement(const RDValueGridDefinitionBase&);
    void followDataArrangement(const RDValueGridDefinitionBase&); // applies it only if the data has another shape now
    void assignFrom(const RDChartStyle&); // keeps the type, and the titles that were typed or are generated

    // --- Data. A graph shows the data of one source at a time.
    void applyChartChanges(DSChartSource&, std::uint32_t changes);
    void applyPendingChanges(DSChartSource& source) { applyChartChanges(source, std::exchange(m_pendingChanges, 0)); }
    // Binds the source, and feeds the graph unless it holds that data already. It needs a chart interface.
    [[nodiscard]] DSChartBinding bindWithData(DSChartSource&);

    // --- Highlighting. Items that don't fit the chart's fields are kept inactive, since those may change back.
    const ChartHighlightingList* getHighlightingItems() const; // null without items
    void copyHighlightingItems(const ChartHighlightingList*); // null removes them
    void refreshHighlighting(const RDValueGridDefinitionBase&);
    void resolveHighlightingFields(const RDValueGridDefinitionBase&);
    void releaseSummariesOfChart(); // before the value grid that owns them is destroyed

    // --- Storage (RDChartStyleRecord.cpp). The graph lies beside the record, in a stream of the archive's document.
    KTCode store(KTRecordArchive&) const;
    static KTResult<std::shared_ptr<RDChartStyle>> loadNew(KTRecordArchive&, RDReportDefinition&);
    KTString dump() const;

    // --- For designers
    bool hasActiveHighlighting() const;

private:
    struct Record;
    enum class Arrangement : std::uint8_t { none, asLoaded, singleSeries, severalSeries };
    // What the graph was last fed from.
    struct Feed {
        std::optional<std::uint64_t> gridRevision;
        KTString subtitle;
        KTString notice;
        DSChartWindow window;
        bool operator==(const Feed&) const = default;
    };
    // A stored graph that couldn't be loaded. It is saved again in place of ours, until the style is changed.
    struct UnreadGraph {
        std::vector<std::byte> bytes;
        bool isUnpacked;
    };

    template <typename Change>
    void changeGraph(Change);
    void fitItemsToSummaries(const RDValueGridDefinitionBase&);

    RDReportDefinition& m_report;
    ChartGraph m_graph;
    ChartHighlightingList m_highlighting;
    Arrangement m_arrangement = Arrangement::none;
    std::uint32_t m_pendingChanges = 0;
    std::optional<Feed> m_feed;
    bool m_isGraphBehind = false; // It lacks changes of the options, since memory ran out.
    std::optional<UnreadGraph> m_unreadGraph;
};

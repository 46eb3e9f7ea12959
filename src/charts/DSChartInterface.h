#pragma once

#include "chart/ChartGraph.h"
#include "chart/ChartNumberFormat.h"
#include "charts/options/DSChartSource.h"
#include "charts/options/RDChartOptions.h"
#include "ktlib/archive/KTCipher.h"
#include "ktlib/base/KTResult.h"

class DSChartBinding;
class KTDoc;
class KTPort;
class RDReportDocument;
class TLVDescriptor;

struct DSChartType {
    RDChartKind kind = RDChartKind::fromGraph;
    RDChartSubtype subtype = RDChartSubtype::none;

    bool operator==(const DSChartType&) const = default;
};

// A cell of a value grid. A negative index stands for the whole column or row.
struct DSChartCell {
    std::int32_t row = -1;
    std::int32_t column = -1;

    bool operator==(const DSChartCell&) const = default;
};

// The one way from a report to the chart engine. Its operations work on the graph that is bound, which lasts as long as
// the binding:
//
//     DSChartInterface::of(document).setGraph(graph)->applyStyle(options);
//
// Those that feed, hit-test or edit need a source; the others only a graph.
class DSChartInterface {
public:
    static DSChartInterface& of(RDReportDocument&); // it is created on the first request

    DSChartInterface() = default;
    DSChartInterface(const DSChartInterface&) = delete;
    DSChartInterface& operator=(const DSChartInterface&) = delete;

    static std::unique_ptr<ChartGraph> newGraph();
    [[nodiscard]] DSChartBinding setGraph(ChartGraph&);
    [[nodiscard]] DSChartBinding setChartSource(DSChartSource&); // and its graph
    ChartGraph& getGraph() const;
    DSChartSource* getChartSource() const { return m_source; }

    // Feeds the source's graph and lays out again what the flags name. It binds the source itself.
    enum Change : std::uint32_t {
        legendChanged = 1,
        dataChanged = 2,
        axisTitlesChanged = 4,
        axesChanged = 8,
        layoutChanged = 0x1000,
    };
    void applyChartChanges(DSChartSource&, std::uint32_t changes);

    // --- Types and templates
    bool setChartType(RDChartKind, RDChartSubtype); // false when there is no such type
    DSChartType getChartType() const;
    bool applyTemplate(RDChartKind, RDChartSubtype, VXGraphColor); // replaces the whole look
    void setDefaultPalette();
    void readPaletteIntoStyle(RDChartOptions&) const;
    // Decides what the series of the graph are, and whether series or groups have the colours.
    void applyDefaultOrientation(bool isSingleSeries);

    // --- Styles
    void applyStyle(const RDChartOptions&);
    void readStyle(RDChartOptions&) const;
    void applyFont(ChartObject, const plat::FontDescription&);
    plat::FontDescription readFont(ChartObject) const;
    void applyStyleFonts(const RDChartOptions&);
    void readStyleFonts(RDChartOptions&) const;
    void setStyleTitles(const RDChartOptions&);
    void setMarkerSize(std::int16_t markerSizeValue);
    void setMarkerShape(VXMarkerShape);
    void setLegendShown(bool);
    void adjustLegendLayout();
    struct DataLabels {
        RDDataLabels shown;
        VXNumberFormat format;
    };
    DataLabels readDataLabels() const;
    void readUnchosenFormats(RDChartOptions&) const; // which files don't tell from vxNoDecimal
    std::int16_t getEngineValue() const;
    void colourByGroup();
    void setElementColour(ChartElement, plat::Colour, ChartGraph::Layer = ChartGraph::Layer::look);
    static bool isTextElement(ChartElement);

    // --- Data
    // Feeds the graph from the source. Without a value grid it returns false, and the graph shows no data.
    bool loadChartData();
    DSChartCell mapElementToGrid(ChartElement) const;

    // --- Drawing. A graph keeps its last layout, so drawing and hit tests at one size lay it out once.
    void drawChart(KTPort&, const TwipRect&) const; // or the notice in its place
    // These undo what an editor has moved. Texts are the titles and labels, but not the legend.
    enum class Placing : bool { texts, all };
    void placeDefaultElements(Placing);
    void fixAxisTitles();

    // --- Hit tests. The rectangle is the chart's, in the coordinates of the point.
    ChartElement findElement(TwipPoint, const TwipRect&) const; // the whole chart when nothing else is there
    struct Tooltip {
        KTString text;
        bool isOfData = false; // otherwise the text is "Chart", or empty without data
    };
    Tooltip getTooltipText(TwipPoint, const TwipRect&) const;
    std::optional<DSChartCell> hitTestDataPoint(TwipPoint, const TwipRect&) const; // the cell to drill down on
    TwipRect findBounds(ChartElement, const TwipRect&) const; // all zero when it isn't in the chart
    TwipRect getAreaBounds(const TwipRect&) const;
    TwipRect getGroupLabelBounds(const TwipRect&) const;

    // --- Storing. The graph lies in the document's stream "CHART" of that number.
    std::vector<std::byte> saveGraphToBytes() const;
    KTCode storeGraph(KTDoc&, std::uint32_t streamNumber, const KTCipherVector&) const;
    enum class Compression : bool { implode, zlib };
    // Returns false, records no error and leaves the graph as it was when the stream is missing or unreadable.
    bool loadGraph(KTDoc&, std::uint32_t streamNumber, Compression, const KTCipherVector&);
    KTCode loadGraphFromOldRecord(std::uint32_t length, TLVDescriptor&);

    // --- For designers
    plat::Colour getElementColour(ChartElement) const;
    enum class Region : std::int32_t { none = 0, area = 1, groupLabels = 2 };
    Region hitTestRegions(TwipPoint, const TwipRect&) const;
    KTCode loadGraphFromBytes(std::span<const std::byte>); // notSupported when they are no graph
    static std::unique_ptr<ChartGraph> cloneGraph(const ChartGraph&);

private:
    friend class DSChartBinding;

    void setRunTimeTitles(const RDChartOptions&);

    ChartGraph* m_graph = nullptr;
    DSChartSource* m_source = nullptr;
};

// Binds a graph, and perhaps a source, to the chart interface. Its end restores what was bound before.
class DSChartBinding {
public:
    DSChartBinding(DSChartInterface&, ChartGraph&, DSChartSource*);
    DSChartBinding(const DSChartBinding&) = delete;
    DSChartBinding& operator=(const DSChartBinding&) = delete;
    ~DSChartBinding();

    DSChartInterface* operator->() const { return &m_interface; }

private:
    DSChartInterface& m_interface;
    ChartGraph* m_previousGraph;
    DSChartSource* m_previousSource;
};

// Returns nothing for the custom format, which leaves the graph's own.
std::optional<ChartNumberFormat> makeChartNumberFormat(VXNumberFormat);
VXNumberFormat chartNumberFormatCode(const ChartNumberFormat&);
ChartNumberFormat makeDefaultDateAxisFormat();
KTString tooManyPointsText(std::int64_t limit, std::int64_t requested);

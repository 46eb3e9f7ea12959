#pragma once

#include "charts/DSChartInterface.h"
#include "ktlib/drawing/KTTransform.h"

namespace plat {
class Surface;
}

// An effect of an element. A graph keeps effects for its editors; they don't change the picture.
struct ChartEffectRecord {
    std::int32_t kind = 0;
    std::int32_t pathMode = 1; // this and `path`: of kind 4
    std::int32_t count = 1; // of kind 15
    std::int32_t strength = 100; // of kind 3, and from kind 5 on
    std::int32_t start = 0; // these two: from kind 5 on
    std::int32_t end = 0;
    std::int32_t order = 1;
    std::int32_t path = 1;

    bool operator==(const ChartEffectRecord&) const = default;
};

// Lets a designer or viewer select, move and inspect the elements of one chart. The chart is bound to the chart
// interface for as long as the editor lives. Points and rectangles are in the device units of the port.
class DSChartEditor {
public:
    DSChartEditor(DSChartInterface&, DSChartSource&, const KTPort&, const TwipRect&);

    DSChartInterface* operator->() const { return m_chart.operator->(); } // feeds, draws and gives tool tips
    void setPortAndRect(const KTPort&, const TwipRect&);
    bool isSimpleChart() const { return m_graph.getType().isSimple(); }
    int getGroupCount() const { return m_graph.getData().getColumnCount(); }
    void placeAllDefaultElements() { m_chart->placeDefaultElements(DSChartInterface::Placing::all); }

    // --- Selection. Selecting returns the whole chart, and adds nothing, if the chart has no such element.
    ChartElement elementAtPoint(plat::Point) const; // what is selected comes first
    ChartElement selectElement(ChartElement);
    ChartElement addToSelection(ChartElement);
    void clearSelection() { m_selection.clear(); }
    std::span<const ChartElement> getSelection() const { return m_selection; }
    void drawSelection(plat::Surface&) const; // drawing it again removes it
    std::unique_ptr<ChartGraph> copyWithoutSelection() const; // null unless all that is selected can be removed

    // --- Moving and resizing
    enum class Cursor : std::uint8_t { none, falling, rising, vertical, horizontal };
    Cursor getCursorForPoint(plat::Point) const;
    bool beginDrag(plat::Point); // false when nothing can be moved
    void dragTo(plat::Point, plat::Surface&);
    bool endDragFeedback(plat::Surface&); // returns whether anything has moved
    void finishDrag(); // moves the elements
    std::span<const plat::Rect> getDragRectangles() const { return m_drag.rectangles; }

    // --- Data
    std::optional<KTString> getElementLabel(ChartElement) const;
    // Returns the part of the data whose elements lie in the rectangle, counted from the start of the data window. If
    // that is all of it, nothing is returned and the elements stay selected.
    std::optional<DSChartWindow> zoomToRectangle(const plat::Rect&);
    void drawScrolled(KTPort&, std::int32_t columns);

    // --- Effects
    std::vector<ChartEffectRecord> getElementEffects(ChartElement) const;
    void setElementEffects(ChartElement, std::span<const ChartEffectRecord>);

private:
    struct Edges {
        bool left = true;
        bool top = true;
        bool right = true;
        bool bottom = true;
    };
    struct Handle {
        ChartElement element;
        Edges edges; // that it moves
    };
    struct Drag {
        bool isActive = false;
        bool hasMoved = false;
        plat::Point from;
        Edges edges;
        plat::Rect firstBounds;
        std::vector<ChartElement> elements;
        std::vector<plat::Rect> rectangles; // one for each element
    };

    plat::Rect toDevice(const TwipRect&) const;
    TwipPoint toTwips(plat::Point point) const { return {m_transform.unmapX(point.x), m_transform.unmapY(point.y)}; }
    plat::Rect getBounds(ChartElement element) const { return toDevice(m_chart->findBounds(element, m_rect)); }
    static std::array<std::pair<plat::Rect, Edges>, 8> getHandles(const plat::Rect&);
    std::optional<Handle> findHandle(plat::Point) const;
    void moveElement(ChartElement, const plat::Rect&);

    const DSChartBinding m_chart;
    DSChartSource& m_source;
    ChartGraph& m_graph;
    KTTransform m_transform;
    TwipRect m_rect;
    std::vector<ChartElement> m_selection;
    Drag m_drag;
};

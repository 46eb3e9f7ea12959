#pragma once

#include "chart/ChartCanvas.h"
#include "chart/ChartScale.h"

// What a plot asks of one axis: either the groups, each at its index, or a scale of numbers.
struct ChartAxis {
    // The groups lie in the middle of equal slots, or the first and last of them on the ends of the axis.
    enum class Groups : std::uint8_t { none, inSlots, endToEnd };

    Groups groups = Groups::none;
    ChartExtent extent {};
    ChartScaleRules rules {};
    ChartNumberFormat format {};
    std::optional<ChartScale> scale {}; // is chosen when it isn't given
    ChartObject label = ChartObject::groupLabel;
    ChartObject title = ChartObject::groupTitle; // the element, and its font
    KTString titleText {};
    bool showsLabels = true;
    bool hasMajorLines = false;
    bool hasMinorLines = false;

    // These take their settings from the graph. The caller adds the extent.
    static ChartAxis ofGroups(const ChartCanvas&, Groups = Groups::inSlots);
    static ChartAxis ofPositions(const ChartCanvas&); // a numeric group axis
    static ChartAxis ofValues(const ChartCanvas&);
    static ChartAxis ofSecondValues(const ChartCanvas&);

    void leaveMargin(double share); // widens the extent, except where it ends at 0
};

// The axes of a flat chart, with their labels, titles and grid lines. They are added to the canvas on construction.
//
// A chart is worked out as if it were vertical, with x for the groups and y for the values. Only `at` knows better.
class ChartAxes {
public:
    enum class Direction : bool { horizontal, vertical };
    static Direction getDirection(const ChartCanvas& canvas) { return Direction {canvas.isVertical}; }

    ChartAxes(ChartCanvas&, ChartBox room, Direction, ChartAxis x, ChartAxis y, std::optional<ChartAxis> y2 = {});

    const ChartScale& x() const { return *m_x.scale; }
    const ChartScale& y() const { return *m_y.scale; }
    const ChartScale& y2() const { return m_y2 ? *m_y2->scale : y(); }
    ChartPoint at(double x, double y, const ChartScale& yScale) const;
    ChartPoint at(double x, double y) const { return at(x, y, this->y()); }
    double getUnitWidth() const; // the length of one unit of x
    ChartPoint getDepth() const { return m_depth; } // from the front to the back wall
    // Returns how a label is aligned that lies beyond the end of a bar.
    ChartPoint alignBeyond(double value) const;

    void addBaseLine(); // the line of 0, over the data

private:
    // How the labels of an axis that runs across the chart are written.
    struct Across {
        int stride = 1; // every that many has a label
        std::size_t lines = 1;
        bool isSlanted = false;
        double width = 0; // that a label may have
        double height = 0; // of all of them
        ChartTextStyle::LongWords longWords = ChartTextStyle::LongWords::shortened;
    };

    ChartPoint atFractions(double x, double y) const;
    int countLabels(const ChartAxis&) const;
    KTString getLabel(const ChartAxis&, int index) const;
    double getLabelFraction(const ChartAxis&, int index) const;
    ChartElement getLabelElement(const ChartAxis&, int index) const;
    double measureWidest(const ChartAxis&) const;
    ChartTextStyle::Cut chooseCut(
        const ChartAxis&, double width, std::size_t maxLines, ChartTextStyle::LongWords) const;

    void chooseScale(ChartAxis&, const ChartBox& room, bool runsAcross);
    ChartBox takeLabelRoom(ChartBox room);
    Across planAcross(const ChartAxis&, double length, double maxHeight) const;
    void addLabelsAcross(const ChartAxis&, const Across&, ChartSide);
    void addLabelsBeside(const ChartAxis&, double maxWidth, ChartSide);
    void addWalls();
    void addGridLines(const ChartAxis&);

    ChartCanvas& m_canvas;
    const bool m_isVertical;
    ChartAxis m_x;
    ChartAxis m_y;
    std::optional<ChartAxis> m_y2;
    ChartAxis& m_left = m_isVertical ? m_y : m_x;
    ChartAxis& m_bottom = m_isVertical ? m_x : m_y;
    ChartBox m_plot; // its front
    ChartPoint m_depth;
};

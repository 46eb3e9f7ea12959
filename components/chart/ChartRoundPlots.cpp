// Radar charts and dials.

#include "chart/ChartAxes.h"
#include "chart/ChartPlots.h"

#include <numbers>

namespace {

using std::numbers::pi;

// Adds both titles and leaves in room what remains for the plot. A placement found for the plot
// replaces that remainder, so callers must take their measures from room only after this call.
void addAxisTitles(ChartCanvas& canvas, ChartBox& room, const ChartAxis& groups, const ChartAxis& values)
{
    canvas.addTitle(groups.title, canvas.getTextStyle(groups.title), groups.titleText, room, ChartSide::bottom);
    canvas.addTitle(values.title, canvas.getTextStyle(values.title), values.titleText, room, ChartSide::left);
    room = canvas.findPlacement(ChartObject::plot).value_or(room);
    canvas.addHitArea(ChartObject::plot, room.corners());
}

// Each group is a spoke, and each series a ring through its values.
class Radar {
public:
    // The order of the steps matters: the titles shrink the room, the radius depends on the room,
    // the label lines on the radius, and the scale needs the extent that measureDistances
    // collects.
    Radar(ChartCanvas& canvas, ChartBox room)
        : m_canvas(canvas)
        , m_data(canvas.data)
        , m_isStacked(canvas.type.is(ChartType::stackedRadar) || canvas.type.is(ChartType::dualStackedRadar))
        , m_groups(ChartAxis::ofGroups(canvas))
        , m_values(ChartAxis::ofValues(canvas))
        , m_groupStyle(canvas.getTextStyle(m_groups.label))
        , m_valueStyle(canvas.getTextStyle(m_values.label))
    {
        addAxisTitles(canvas, room, m_groups, m_values);
        double labelWidth = 0;
        // Only the names that addLabels will draw are measured.
        for (int group = 0; group < m_data.groupCount; group += m_stride)
            labelWidth = std::max(labelWidth, m_groupStyle.widthOf(m_data.getGroupName(group)));
        m_room = room;
        m_centre = room.centre();
        // The widest name may claim at most a quarter of the room on each side, so long names
        // can't squeeze the web to nothing. In a room of 4000 by 3000 with names 1500 wide and
        // text 200 high, the smaller of 2000 - 1000 and 1500 - 200 gives 1000, less the gap.
        m_radius = std::min(room.width() / 2 - std::min(labelWidth, room.width() / 4),
                       room.height() / 2 - m_groupStyle.height())
            - textGap;
        // A web this small has no space for labels, so both axes lose theirs and it fills the
        // shorter side. This also replaces a radius that came out negative.
        if (m_radius < 2 * m_groupStyle.height()) {
            m_groups.showsLabels = m_values.showsLabels = false;
            m_radius = std::min(room.width(), room.height()) / 2;
        }
        countLabelLines();
        measureDistances();
        // Each division gets about 1.4 text heights: a radius of 1400 and a height of 200 ask for
        // 5.
        m_scale = ChartScale::fit(m_values.extent, m_values.rules, m_radius / m_valueStyle.height() / 1.4);
        m_values.format = m_values.format.tellingApart(m_scale.ticks, m_scale.step);
        m_hasValueLabels = m_canvas.showsDataLabels() && hasRoomForValues();
    }

    void add()
    {
        // Stacked series are filled, and the outer ones lie behind.
        for (int series = m_data.seriesCount - 1; series >= 0 && m_isStacked; --series) {
            // Each outline is filled right to the centre. Going from the last sum down to the
            // first therefore leaves a visible band of each series, as long as no value is
            // negative.
            if (m_data.groupCount > 0)
                m_canvas.addArea(ChartElement {ChartObject::area, series}, trace(series),
                    m_canvas.getPaletteFill(series), ChartCanvas::Edge::white);
        }
        // The web comes after the areas, which would hide it, and before the lines and markers,
        // which it would cross.
        addWeb();
        for (int series = 0; series < m_data.seriesCount; ++series)
            addSeries(series);
        addLabels();
    }

private:
    // Up to this many groups have a spoke each. With more, m_stride skips groups so that at most
    // twelve spokes remain: 100 groups give 1 + 100 / 12 = 9, thus the spokes 0, 9, 18 and so on
    // up to 99.
    static constexpr int mostSpokes = 36;

    // Labels that fill the chart would stand far from their points.
    bool hasRoomForValues() const
    {
        // The label boxes together must stay below this share of the room. 40 labels of 300 by 150
        // take 1.8 million, and a room of 3000 by 3000 allows 3.15 million, so they are shown.
        constexpr double largestShare = 0.35;
        const ChartTextStyle style = m_canvas.getTextStyle(ChartObject::dataLabel);
        const ChartNumberFormat format = m_canvas.getLabelFormat(ChartAttribute::dataLabelFormat);
        double taken = 0;
        for (int series = 0; series < m_data.seriesCount; ++series) {
            for (int group = 0; group < m_data.groupCount; ++group) {
                if (const std::optional<double> value = m_data.getValue(series, group))
                    taken += style.widthOf(format.format(*value)) * style.height();
            }
        }
        return taken < largestShare * m_room.width() * m_room.height();
    }

    // Long names take the room above the web and between the spokes.
    void countLabelLines()
    {
        constexpr int mostLines = 3;
        // Where the height limits the radius, just one text height is left here and names get one
        // line. More lines are possible where wide names made the web smaller.
        const double above = m_room.height() / 2 - m_radius - textGap;
        // Seven tenths of the arc between two drawn spokes, so that neighbouring names keep apart.
        // Without groups, max avoids a division by 0.
        const double between = 0.7 * 2 * pi * m_radius * m_stride / std::max(1, m_data.groupCount);
        m_labelLines = std::clamp(static_cast<int>(std::min(above, between) / m_groupStyle.height()), 1, mostLines);
    }

    // Fills m_distances and widens the extent of the value axis to hold them. In a stacked chart a
    // distance is the sum up to this series, and a missing value counts as 0: 3, none and 2 become
    // 3, 3 and 5. Otherwise a missing value stays empty.
    void measureDistances()
    {
        m_distances.resize(m_data.seriesCount);
        for (int group = 0; group < m_data.groupCount; ++group) {
            double sum = 0;
            for (int series = 0; series < m_data.seriesCount; ++series) {
                std::optional<double> distance = m_data.getValue(series, group);
                if (m_isStacked)
                    distance = sum += distance.value_or(0);
                if (distance)
                    m_values.extent.include(*distance);
                // Empty distances are stored too, so that the index remains the group.
                m_distances[series].push_back(distance);
            }
        }
    }

    double getAngle(int group) const
    {
        // Spoke 0 is at angle 0, or a quarter turn further when the chart isn't vertical. With 8
        // groups, group 2 adds 2 * pi * 2 / 8, again a quarter turn.
        return 2 * pi * group / std::max(1, m_data.groupCount) + (m_canvas.isVertical ? 0 : pi / 2);
    }
    // A value beyond a fixed range ends at the rim or at the centre. On a scale from 0 to 50 with
    // a radius of 1000, the value 20 lies at 400.
    double getRadius(double value) const { return m_radius * m_scale.getFraction(m_scale.limit(value)); }
    ChartPoint at(int group, double value) const
    {
        return onEllipse(m_centre, ChartPoint {1, 1} * getRadius(value), getAngle(group));
    }

    // A group without a distance is skipped, so the outline runs straight from the point before it
    // to the one after.
    ChartOutline trace(int series) const
    {
        ChartOutline points;
        for (int group = 0; group < m_data.groupCount; ++group) {
            if (const std::optional<double> distance = m_distances[series][group])
                points.push_back(at(group, *distance));
        }
        return points;
    }

    void addRing(double value, ChartStroke stroke)
    {
        ChartOutline ring = makeCircle(m_centre, getRadius(value));
        // The ring has its corners on the spokes if each group has one. With fewer than three
        // groups such a polygon would collapse into a line, so it stays a circle.
        if (m_data.groupCount >= 3 && m_stride == 1) {
            ring.clear();
            // The last step is a full turn and repeats the first point, which closes the ring.
            for (int group = 0; group <= m_data.groupCount; ++group)
                ring.push_back(at(group, value));
        }
        m_canvas.addLine(std::move(ring), stroke);
    }

    void addWeb()
    {
        for (const double value : m_values.hasMinorLines ? m_scale.getMinorTicks() : std::vector<double>())
            addRing(value, ChartCanvas::minorLine);
        for (const double value : m_values.hasMajorLines ? m_scale.ticks : std::vector<double>())
            addRing(value, ChartCanvas::majorLine);
        for (int group = 0; group < m_data.groupCount; group += m_stride)
            m_canvas.addLine({m_centre, at(group, m_scale.high)}, ChartCanvas::majorLine);
        // The rim is drawn even if the axis has no grid lines.
        addRing(m_scale.high, {0xA0A0A0, 8});
    }

    void addSeries(int series)
    {
        ChartOutline points = trace(series);
        // Stacked series already have their areas. For the others the first point is repeated to
        // close the line, and a single point gets none.
        if (!m_isStacked && points.size() > 1) {
            points.push_back(points.front());
            m_canvas.addLine(points, m_canvas.getLine(series), ChartElement {ChartObject::line, series});
        }
        // Markers would run together where there are too many groups for a spoke each. Filled
        // series need them only with one or two groups, whose area has no extent.
        const bool hasMarkers = m_stride == 1 && (!m_isStacked || m_data.groupCount < 3);
        for (int group = 0; group < m_data.groupCount; ++group) {
            const std::optional<double> value = m_data.getValue(series, group);
            if (!value)
                continue;
            const ChartElement element {ChartObject::marker, series, group};
            // Each value that is present was given a distance by measureDistances. In a stacked
            // chart this is a sum, while the label below shows the value itself.
            const ChartPoint point = at(group, *m_distances[series][group]);
            if (hasMarkers)
                m_canvas.addMarker(element, point, m_canvas.getFill(series, group));
            else
                m_canvas.addHitArea(element, moved(ChartBox {}.inset(-textGap).corners(), point));
            if (m_hasValueLabels)
                m_canvas.addDataLabel({series, group, *value, onEllipse(point, {textGap, textGap}, getAngle(group)),
                    alignOutside(getAngle(group))});
        }
    }

    void addLabels()
    {
        for (int group = 0; group < m_data.groupCount && m_groups.showsLabels; group += m_stride) {
            const ChartPoint align = alignOutside(getAngle(group));
            ChartPoint anchor = onEllipse(m_centre, {m_radius + textGap, m_radius + textGap}, getAngle(group));
            // align.x is the share of the text to the left of the anchor, so the side with less
            // room for its share sets the width. With the anchor at 3000 in a room from 0 to 4000
            // and a share of 0.5, the right side allows 1000 / 0.5 = 2000.
            const double width =
                std::min((anchor.x - m_room.left) / align.x, (m_room.right - anchor.x) / (1 - align.x));
            const auto lines = m_groupStyle.wrapped(
                m_data.getGroupName(group), width, m_labelLines, ChartTextStyle::LongWords::broken);
            // Moves the first line up so that the whole block, not one line, is aligned to the
            // anchor. Three lines of 200 with align.y 1 start 400 higher, and with 0 they don't
            // move.
            anchor.y -= align.y * m_groupStyle.height() * static_cast<double>(lines.size() - 1);
            for (const KTString& line : lines) {
                m_canvas.addText({m_groups.label, ChartElement::all, group}, m_groupStyle, line, anchor, align);
                anchor.y += m_groupStyle.height();
            }
        }
        // The first tick gets no label. Without a fixed range it lies at the centre, where all
        // spokes meet.
        for (std::size_t i = 1; i < m_scale.ticks.size() && m_values.showsLabels; ++i) {
            const double tick = m_scale.ticks[i];
            if (m_canvas.addText(m_values.label, m_valueStyle, m_values.format.format(tick, m_scale.step),
                    at(0, tick) + ChartPoint {-textGap, 0}, {1, m_canvas.isVertical ? 0.2 : 0}))
                m_canvas.addBacking();
        }
    }

    ChartCanvas& m_canvas;
    // Must stay declared before m_stride, whose initializer reads it. In the same way the two axes
    // must precede the text styles that are made from their labels.
    const ChartSeries& m_data;
    const bool m_isStacked;
    // The distance between spokes.
    const int m_stride = 1 + (m_data.groupCount > mostSpokes ? m_data.groupCount / (mostSpokes / 3) : 0);
    ChartAxis m_groups;
    ChartAxis m_values;
    const ChartTextStyle m_groupStyle;
    const ChartTextStyle m_valueStyle;
    std::vector<std::vector<std::optional<double>>> m_distances; // by series and group
    ChartScale m_scale;
    ChartBox m_room; // for the web and its labels
    ChartPoint m_centre;
    double m_radius = 0;
    int m_labelLines = 1;
    bool m_hasValueLabels = false;
};

// A scale round two thirds of a circle, with a needle for each value.
class Dial {
public:
    // The extent of the axis must be complete and not empty, because its high end is formatted
    // here to estimate the width of the labels.
    Dial(ChartCanvas& canvas, const ChartBox& cell, const ChartAxis& axis)
        : m_canvas(canvas)
        , m_axis(axis)
        , m_style(canvas.getTextStyle(axis.label))
    {
        const double labelWidth =
            std::max(m_style.widthOf(axis.format.format(axis.extent.high, 1)), m_style.height()) + textGap;
        const double sweptHeight = 1 - std::cos(halfSweep);
        const double margin = m_style.height() + textGap;
        // The arc reaches one radius above the centre and half a radius below it, so sweptHeight
        // is 1.5. A cell 3000 high with a margin of 200 allows (3000 - 300) / 1.5 = 1800.
        m_radius = std::min(cell.width() / 2 - labelWidth - textGap, (cell.height() - 1.5 * margin) / sweptHeight);
        m_showsLabels = axis.showsLabels && m_radius > 2 * m_style.height();
        if (!m_showsLabels)
            m_radius = std::min(cell.width() / 2, cell.height() / sweptHeight) * 0.9;
        // Centres the swept part and not the full circle, which puts the centre of the circle a
        // quarter of the radius below that of the cell.
        m_centre = cell.centre() + ChartPoint {0, m_radius * (1 - sweptHeight / 2) + (m_showsLabels ? margin / 4 : 0)};
        // The length of the arc divided by one and a half label widths, so that neighbouring
        // labels don't touch.
        m_scale = ChartScale::fit(axis.extent, axis.rules, 2 * halfSweep * m_radius / (1.5 * labelWidth));
        m_format = axis.format.tellingApart(m_scale.ticks, m_scale.step);
    }

    void addFace()
    {
        const auto arc = [&](double share) {
            return makeArc(m_centre, ChartPoint {m_radius, m_radius} * share, -halfSweep, halfSweep);
        };
        // The band goes first, since the ticks are drawn across it.
        m_canvas.addArea(ChartObject::wall, joinBackwards(arc(1), arc(0.84)), ChartCanvas::wallFill.shaded(0.93));
        for (const double tick : m_scale.getMinorTicks())
            m_canvas.addLine({at(tick, m_axis.hasMinorLines ? 0.3 : 0.93), at(tick, 1)}, {0xB0B0B0, 6});
        for (const double tick : m_scale.ticks) {
            if (m_axis.hasMajorLines)
                m_canvas.addLine({at(tick, 0.2), at(tick, 0.84)}, ChartCanvas::majorLine);
            m_canvas.addLine({at(tick, 0.84), at(tick, 1)}, ChartCanvas::axisLine);
            // The gap is turned into a share of the radius because at() takes shares. Labels are
            // shown only with a radius above two text heights, so the divisor isn't 0.
            if (m_showsLabels)
                m_canvas.addText(m_axis.label, m_style, m_format.format(tick, m_scale.step),
                    at(tick, 1 + textGap / m_radius), alignOutside(getAngle(tick)));
        }
    }

    // A needle is a triangle with its tip near the rim and a narrow base across the centre. A
    // value beyond the scale leaves it at the end of the arc, but the label still gives the true
    // value.
    void addNeedle(int series, int group)
    {
        const std::optional<double> value = m_canvas.data.getValue(series, group);
        if (!value)
            return;
        const ChartPoint half = ChartPoint {m_radius, m_radius} * 0.045;
        const double angle = getAngle(*value);
        m_canvas.addArea(ChartElement {ChartObject::riser, series, group},
            {at(*value, 0.92), onEllipse(m_centre, half, angle + pi / 2), onEllipse(m_centre, half, angle - pi / 2)},
            m_canvas.getFill(series, group));
        m_canvas.addDataLabel({series, group, *value, at(*value, 0.62), chartAlign::centre});
    }

    // Covers the bases of the needles, which are narrower than the hub, and so must be added after
    // them.
    void addHub() { m_canvas.addArea({}, makeCircle(m_centre, m_radius * 0.07), {0x404040}); }

private:
    static constexpr double halfSweep = pi * 2 / 3;

    // Maps the scale to angles from -halfSweep to halfSweep, with 0 in the middle. On a scale from
    // 0 to 200, 150 has the fraction 0.75 and stands at half of halfSweep, or 60 degrees.
    double getAngle(double value) const { return (2 * m_scale.getFraction(m_scale.limit(value)) - 1) * halfSweep; }
    ChartPoint at(double value, double share) const
    {
        return onEllipse(m_centre, ChartPoint {m_radius, m_radius} * share, getAngle(value));
    }

    ChartCanvas& m_canvas;
    // Only a reference, so the axis must outlive the dial.
    const ChartAxis& m_axis;
    const ChartTextStyle m_style;
    ChartScale m_scale;
    ChartNumberFormat m_format;
    ChartPoint m_centre;
    double m_radius;
    bool m_showsLabels;
};

} // namespace

void plotRadar(ChartCanvas& canvas, ChartBox room) { Radar(canvas, room).add(); }

// The needles of one dial have different colours: either all groups share a dial, or each has its own.
void plotDials(ChartCanvas& canvas, ChartBox room)
{
    const ChartSeries& data = canvas.data;
    // All dials share this axis and its extent, which must cover every value before the first dial
    // is built.
    ChartAxis values = ChartAxis::ofValues(canvas);
    addAxisTitles(canvas, room, ChartAxis::ofGroups(canvas), values);
    for (int series = 0; series < data.seriesCount; ++series) {
        for (int group = 0; group < data.groupCount; ++group) {
            if (const std::optional<double> value = data.getValue(series, group))
                values.extent.include(*value);
        }
    }
    // Without values the extent would still have infinite ends, and Dial formats the high one.
    // With 0 in it, the scale becomes 0 to 1.
    if (values.extent.isEmpty())
        values.extent.include(0);

    const int dialCount = canvas.coloursGroups ? data.seriesCount : data.groupCount;
    const int needleCount = canvas.coloursGroups ? data.groupCount : data.seriesCount;
    std::vector<ChartBox> cells = divideIntoCells(room, dialCount);
    for (int index = 0; index < dialCount; ++index) {
        ChartBox& cell = cells[index];
        // A cell that is higher than wide is cut to a square, so that the title stays near its
        // dial. One of 2000 by 3000 loses 500 at the top and at the bottom.
        const double excess = std::max(0.0, cell.height() - cell.width()) / 2;
        cell = {cell.left, cell.top + excess, cell.right, cell.bottom - excess};
        const ChartTextStyle style = canvas.getTextStyle(ChartObject::groupLabel);
        // The title takes its room from the cell, so it must come before the dial is measured. A
        // single dial for one series goes without a title.
        if (!canvas.coloursGroups)
            canvas.addTitle({ChartObject::groupLabel, ChartElement::all, index}, style, data.getGroupName(index), cell,
                ChartSide::bottom);
        else if (dialCount > 1)
            canvas.addTitle(
                {ChartObject::seriesLabel, index}, style, data.getSeriesName(index), cell, ChartSide::bottom);

        Dial dial(canvas, cell, values);
        dial.addFace();
        for (int needle = 0; needle < needleCount; ++needle)
            dial.addNeedle(canvas.coloursGroups ? index : needle, canvas.coloursGroups ? needle : index);
        dial.addHub();
    }
}

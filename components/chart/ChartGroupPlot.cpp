// Bars, lines and areas: side by side, stacked or as percentages, over groups or over numbers.

#include "chart/ChartAxes.h"
#include "chart/ChartPlots.h"

#include <numeric>

namespace {

// One value, from its base to its end.
struct Riser {
    int group;
    double position;
    double value;
    // Both ends are on the value axis: percentages in a percent chart, otherwise values or their
    // running sums.
    double from;
    double to;
    // Bars leave out missing values altogether. Lines and areas keep them, with equal ends, so
    // that an index means the same group in each series.
    bool isMissing;
};
using Risers = std::vector<Riser>;

// Inserts a point wherever the line leaves or enters the range of the scale.
ChartOutline insertCrossings(const ChartOutline& line, const ChartScale& scale)
{
    ChartOutline result;
    for (const ChartPoint to : line) {
        const ChartPoint from = result.empty() ? to : result.back();
        // The end that the line meets first comes first, so the points stay in the order of
        // travel. Rising from (0, 0) to (1, 20) on a scale of 5 to 10, the line gets points at x
        // 0.25 and 0.5.
        for (const double end :
            from.y < to.y ? std::array {scale.low, scale.high} : std::array {scale.high, scale.low}) {
            // Strict comparisons keep a point on the end itself from being doubled, and a level
            // line from dividing by zero. The new point takes the end as its y exactly, so
            // rounding can't move it off.
            if (std::min(from.y, to.y) < end && end < std::max(from.y, to.y))
                result.push_back({from.x + (to.x - from.x) * ((end - from.y) / (to.y - from.y)), end});
        }
        result.push_back(to);
    }
    return result;
}

// Lays out the risers and axes in the constructor and draws them in add. The member initialisers
// depend on the order of declaration: the bar counts need the stacking and the split between the
// axes, and the free share needs the counts and the longest label.
class GroupPlot {
public:
    GroupPlot(ChartCanvas& canvas, const ChartBox& room)
        : m_canvas(canvas)
        , m_data(canvas.data)
        , m_hasBars(canvas.type.family != ChartFamily::line && canvas.type.family != ChartFamily::area)
        , m_isPercent(canvas.type.minor == ChartType::percent)
        , m_isStacked(m_isPercent || (canvas.type.minor & ChartType::stacked))
        , m_hasFixedRange(canvas.graph.get(ChartAttribute::yRange).integer(chartRange::isFixed) != 0)
        , m_bridgesGaps(m_isStacked && m_data.isMissingZero && m_data.seriesCount > 1)
        , m_firstOnSecondAxis(canvas.type.hasSecondAxis() ? (m_data.seriesCount + 1) / 2 : m_data.seriesCount)
        , m_barCounts(countBars())
        , m_longestLabel(measureLongestLabel())
        , m_freeShare(computeFreeShare(room))
    {
        // Stacking goes through the ordered groups, and the axes need the slot and the finished
        // risers, so this order can't change. Each value axis has stacks of its own that begin at
        // 0. With 5 series and a second axis, series 0 to 2 belong to the first and 3 and 4 to the
        // second.
        orderGroups();
        stack(0, m_firstOnSecondAxis);
        stack(m_firstOnSecondAxis, m_data.seriesCount);
        std::optional<ChartAxis> second;
        if (m_firstOnSecondAxis < m_data.seriesCount)
            second = fit(ChartAxis::ofSecondValues(canvas), m_firstOnSecondAxis, m_data.seriesCount);
        m_axes.emplace(canvas, room, ChartAxes::getDirection(canvas), makeGroupAxis(),
            fit(ChartAxis::ofValues(canvas), 0, m_firstOnSecondAxis), second);
    }

    void add()
    {
        if (m_hasBars)
            addBars();
        for (int series = 0; series < m_data.seriesCount && m_canvas.type.family == ChartFamily::line; ++series)
            addLine(series);
        if (m_canvas.type.family == ChartFamily::area)
            addAreas();
        for (int series = 0; series < m_data.seriesCount && !m_hasBars; ++series)
            addPoints(series);
        m_axes->addBaseLine();
    }

private:
    double getPosition(int group) const { return m_data.getPosition(group).value_or(0); }
    const ChartScale& getScale(int series) const { return series < m_firstOnSecondAxis ? m_axes->y() : m_axes->y2(); }
    ChartPoint at(int series, double x, double y) const
    {
        // The scale depends on the series, so the same y can lie at different heights for series
        // on different axes.
        return m_axes->at(x, getScale(series).limit(y), getScale(series));
    }

    double measureLongestLabel() const
    {
        const ChartTextStyle style = m_canvas.getTextStyle(ChartObject::dataLabel);
        const ChartNumberFormat format = m_canvas.getLabelFormat(ChartAttribute::dataLabelFormat);
        double longest = 0;
        for (int series = 0; series < m_data.seriesCount && m_canvas.showsDataLabels(); ++series) {
            for (int group = 0; group < m_data.groupCount; ++group)
                longest = std::max(longest, style.widthOf(format.format(m_data.getValue(series, group).value_or(0))));
        }
        return longest;
    }

    // Returns how much longer than the values their axis must be, so that the longest label fits behind its value.
    double computeFreeShare(const ChartBox& room) const
    {
        // The labels of stacked bars lie inside them and need no room beyond.
        if (!m_canvas.showsDataLabels() || (m_isStacked && m_hasBars))
            return 0.02;
        const ChartTextStyle style = m_canvas.getTextStyle(ChartObject::dataLabel);
        const double longest = m_longestLabel;
        constexpr double shareOfAxis = 0.75; // the rest of the room goes to its title and to the names of the groups
        // A slot is the width for one bar: in a room 10000 wide, 4 groups of 3 bars have 7500 / 12
        // = 625 each. A label longer than that is taken to run along its bar, so its length counts
        // instead of its height. The lower bound of 1 keeps a chart without groups from dividing
        // by zero.
        const double slot = room.width() * shareOfAxis / std::max(getMostBars() * m_data.groupCount, 1);
        const bool isAlong = !m_canvas.isVertical || (m_hasBars && longest > slot);
        const double length = (isAlong ? longest : style.height()) + 2 * textGap;
        const double axis = (m_canvas.isVertical ? room.height() : room.width()) * shareOfAxis;
        // The values get what the label leaves, so the extra is measured against that: an axis of
        // 6000 and a length of 1000 give 1000 / 5000 = 0.2. The bounds also cover a label that
        // takes the whole axis or more.
        return std::clamp(length / std::max(axis - length, 1.0), 0.1, 1.0);
    }

    // Returns how many bars stand in each group. Each has its own place, so that a gap shows which one is missing. But
    // where most are, such as quarters that belong to a single year, the others close up.
    std::vector<int> countBars() const
    {
        std::vector<int> counts(m_data.groupCount);
        for (int series = 0; series < m_data.seriesCount && !m_isStacked; ++series) {
            for (int group = 0; group < m_data.groupCount; ++group)
                counts[group] += m_data.getValue(series, group).has_value();
        }
        // Of 4 series with 4 groups, 9 values are more than half, so each group keeps 4 places;
        // with 8, a group has only as many as it has values. A stack counts as one bar, and a
        // second axis adds another stack.
        const std::int64_t all = std::accumulate(counts.begin(), counts.end(), std::int64_t {0});
        if (m_isStacked)
            std::ranges::fill(counts, m_firstOnSecondAxis < m_data.seriesCount ? 2 : 1);
        else if (2 * all > std::int64_t {m_data.seriesCount} * m_data.groupCount)
            std::ranges::fill(counts, m_data.seriesCount);
        return counts;
    }
    int getMostBars() const { return m_barCounts.empty() ? 1 : std::max(std::ranges::max(m_barCounts), 1); }

    void orderGroups()
    {
        m_groups.resize(m_data.groupCount);
        std::iota(m_groups.begin(), m_groups.end(), 0);
        if (!m_data.isNumeric)
            return;
        // Risers are made in this order, so lines run along the axis whatever the order of the
        // columns. Groups at the same position keep theirs.
        std::ranges::stable_sort(m_groups, {}, [&](int group) { return getPosition(group); });
        double closest = INFINITY;
        for (std::size_t i = 1; i < m_groups.size(); ++i) {
            // Equal positions are passed over, or the slot would be 0. Positions 1, 3, 3 and 10
            // give a slot of 2; a single position leaves it at 1.
            if (const double distance = getPosition(m_groups[i]) - getPosition(m_groups[i - 1]); distance > 0)
                closest = std::min(closest, distance);
        }
        m_slot = std::isinf(closest) ? 1 : closest;
    }

    // In a percent chart, a percentage is the share of the value.
    double getLabelledNumber(const Riser& riser) const
    {
        const ChartNumberFormat format = m_canvas.getFormat(ChartAttribute::dataLabelFormat);
        const bool showsShare = m_isPercent && format.kind == ChartNumberFormat::Kind::percent;
        // The height of the riser is a percentage already, 25 for a quarter, so the format's
        // factor is divided out. In other cases the label shows the value itself.
        return showsShare ? (riser.to - riser.from) / format.getFactor() : riser.value;
    }

    // Bars stack their negative values downwards; lines and areas follow the running sum.
    void stack(int firstSeries, int endSeries)
    {
        m_risers.resize(endSeries);
        for (const int group : m_groups) {
            double total = 0;
            // Absolute values keep opposite signs from cancelling: -30 and 70 become -30 and 70
            // percent. If the total is 0, so is each size.
            for (int series = firstSeries; series < endSeries && m_isPercent; ++series)
                total += std::abs(m_data.getValue(series, group).value_or(0));
            double above = 0;
            double below = 0;
            for (int series = firstSeries; series < endSeries; ++series) {
                const std::optional<double> value = m_data.getValue(series, group);
                if (!value && m_hasBars)
                    continue;
                const double size = !m_isPercent ? value.value_or(0) : total > 0 ? value.value_or(0) / total * 100 : 0;
                // As stacked bars, 3, -2 and 4 reach from 0 to 3, from 0 to -2 and from 3 to 7. As
                // stacked lines they end at 3, 1 and 5.
                double& sum = size < 0 && m_hasBars ? below : above;
                m_risers[series].push_back({group, getPosition(group), value.value_or(0), sum, sum + size, !value});
                // Without stacking the sum stays 0, so each riser starts there.
                sum += m_isStacked ? size : 0;
            }
        }
    }

    ChartAxis makeGroupAxis() const
    {
        using enum ChartAxis::Groups;
        if (!m_data.isNumeric)
            return ChartAxis::ofGroups(m_canvas, m_canvas.type.family == ChartFamily::area ? endToEnd : inSlots);
        ChartAxis axis = ChartAxis::ofPositions(m_canvas);
        for (const int group : m_groups)
            axis.extent.include(getPosition(group));
        // Bars reach to both sides of their position, so the axis goes on for 0.6 of a slot beyond
        // the outermost ones: positions 10 to 30 with a slot of 10 give 4 to 36. Zero must be
        // included before that, as the range is fixed here.
        if (m_hasBars && !axis.extent.isEmpty()) {
            if (axis.rules.includesZeroFor(axis.extent))
                axis.extent.include(0);
            axis.rules.fixedRange = {axis.extent.low - m_slot * 0.6, axis.extent.high + m_slot * 0.6};
        }
        return axis;
    }

    ChartAxis fit(ChartAxis axis, int firstSeries, int endSeries) const
    {
        for (int series = firstSeries; series < endSeries; ++series) {
            // Only the ends count, because a base that isn't 0 is the end of another riser. A
            // missing value is left out, since its end isn't in the data.
            for (const Riser& riser : m_risers[series]) {
                if (!riser.isMissing)
                    axis.extent.include(riser.to);
            }
        }
        if (!m_isPercent) {
            axis.leaveMargin(m_freeShare);
        } else if (axis.format.kind == ChartNumberFormat::Kind::percent) {
            axis.format.scale = 100;
        } else if (axis.format.kind != ChartNumberFormat::Kind::currency && axis.format.text.isEmpty()) {
            axis.format.text = u"%";
        }
        return axis;
    }

    // Bodies are drawn from the lower left, so that each covers the hidden sides of those before it.
    void addBars()
    {
        struct Bar {
            int series;
            const Riser* riser;
            ChartBox box;
        };
        // Widths are in units of the group axis, and the fullest group decides for all bars. The
        // limit of a third keeps a few bars from filling the chart; the lower one keeps bars
        // visible where numeric positions lie close together.
        const double widest = (m_axes->x().high - m_axes->x().low) / 3;
        const double narrowest = m_data.isNumeric ? 15 / m_axes->getUnitWidth() : 0;
        const double width = std::max(std::min(m_slot / getMostBars(), widest) * m_canvas.getBarShare(), narrowest);

        std::vector<Bar> bars;
        std::vector<int> next(m_data.groupCount); // place in a group that has closed up
        for (int series = 0; series < m_data.seriesCount; ++series) {
            for (const Riser& riser : m_risers[series]) {
                const int count = m_barCounts[riser.group];
                // Stacked bars use place 0, or 1 on the second axis. In a full group the series is
                // the place; in one that has closed up, each series that has a value takes the
                // next.
                const int place = m_isStacked     ? series >= m_firstOnSecondAxis
                    : count == m_data.seriesCount ? series
                                                  : next[riser.group]++;
                // The bars are centred on the position: 3 of width 0.2 at position 5 begin at 4.7,
                // 4.9 and 5.1.
                const double left = riser.position + width * (place - count / 2.0);
                const ChartPoint corners[] = {at(series, left, riser.from), at(series, left + width, riser.to)};
                bars.push_back({series, &riser, ChartBox::around(corners)});
            }
        }
        if (m_axes->getDepth().x > 0) {
            // The bars of a stack share the first key, so they stay together and the second key
            // orders them along its length.
            std::ranges::stable_sort(bars, {}, [&](const Bar& bar) {
                const ChartPoint centre = bar.box.centre();
                return m_canvas.isVertical ? std::pair(centre.x, -centre.y) : std::pair(-centre.y, centre.x);
            });
        }
        const double thickness = width * m_axes->getUnitWidth();
        for (const auto& [series, riser, box] : bars)
            addBar(series, *riser, box, thickness);
    }

    // A fixed range may end at the end of a bar or before it. Other ranges leave room for the labels.
    bool lacksRoomBeyond(int series, const Riser& riser) const
    {
        const ChartScale& scale = getScale(series);
        // Both points have the same position on the group axis, so one of the differences is 0 and
        // the sum below is the distance between them.
        const ChartPoint rest =
            at(series, riser.position, riser.value < 0 ? scale.low : scale.high) - at(series, riser.position, riser.to);
        const double needed =
            m_canvas.isVertical ? m_canvas.getTextStyle(ChartObject::dataLabel).height() / 2 : m_longestLabel;
        return m_hasFixedRange && std::abs(rest.x) + std::abs(rest.y) < needed;
    }

    void addBar(int series, const Riser& riser, ChartBox box, double thickness)
    {
        using enum ChartCanvas::Edge;
        // Bars that are thinner than a line would fade away, and their edges would hide their colour.
        constexpr double thinnest = 6;
        // A bar that is 2 thick is widened by 4, to the right or to the bottom. Below 24 it is
        // drawn without edges.
        const double widening = std::max(0.0, thinnest - thickness);
        (m_canvas.isVertical ? box.right : box.bottom) += widening;
        const bool isThin = thickness < 4 * thinnest;
        const ChartPoint depth = m_axes->getDepth();
        m_canvas.addSolid({ChartObject::riser, series, riser.group}, box.corners(), depth,
            m_canvas.getFill(series, riser.group), isThin ? none : usual);

        const ChartPoint middle = box.centre();
        const ChartPoint end = at(series, riser.position, riser.to);
        // The end point has been limited to the scale, so the value itself must tell whether the
        // bar goes on.
        if (!getScale(series).contains(riser.to))
            addGap(box, end);
        if (m_isStacked || lacksRoomBeyond(series, riser)) {
            m_canvas.addDataLabel({series, riser.group, getLabelledNumber(riser), middle, chartAlign::centre, box});
        } else if (m_canvas.isVertical) {
            // Above an upright bar the label must clear the top of the body, so it moves by the
            // depth. That of a negative bar stays at the front.
            const ChartPoint anchor =
                ChartPoint {middle.x, end.y} + (riser.value < 0 ? ChartPoint() : ChartPoint {depth.x / 2, depth.y});
            const double width = m_data.seriesCount > 1 ? thickness : m_slot * m_axes->getUnitWidth() - 1;
            m_canvas.addDataLabel(
                {series, riser.group, riser.value, anchor, m_axes->alignBeyond(riser.value), {}, box, width});
        } else {
            const ChartPoint anchor =
                ChartPoint {end.x, middle.y} + (riser.value < 0 ? ChartPoint() : ChartPoint {depth.x, depth.y / 2});
            m_canvas.addDataLabel({series, riser.group, riser.value, anchor, m_axes->alignBeyond(riser.value), {}, box,
                INFINITY, thickness});
        }
    }

    // A gap near its end shows that a bar goes on beyond a fixed range.
    void addGap(const ChartBox& bar, ChartPoint end)
    {
        constexpr double distance = 90, slope = 30, width = 40;
        // This is half the length of the bar, so one shorter than 360 has no gap. Its sign tells
        // which way leads into the bar.
        const ChartPoint inwards = bar.centre() - end;
        if (std::abs(m_canvas.isVertical ? inwards.y : inwards.x) < 2 * distance)
            return;
        const double x = end.x + std::copysign(distance, inwards.x);
        const double y = end.y + std::copysign(distance, inwards.y);
        m_canvas.addLine(m_canvas.isVertical ? ChartOutline {{bar.left, y + slope}, {bar.right, y - slope}}
                                             : ChartOutline {{x + slope, bar.top}, {x - slope, bar.bottom}},
            {ChartCanvas::white, width});
    }

    // A missing value interrupts the line, and so does the end of a fixed range.
    void addLine(int series)
    {
        const ChartScale& scale = getScale(series);
        ChartOutline values;
        ChartOutline piece;
        // A single point makes no line; addPoints marks one that stands between missing values.
        const auto endPiece = [&] {
            if (piece.size() > 1)
                addLinePiece(series, piece);
            piece.clear();
        };
        const auto endValues = [&] {
            // The crossings are inserted first, so that a piece ends at the edge of the range and
            // not at the last value within it.
            for (const ChartPoint point : insertCrossings(values, scale)) {
                if (scale.contains(point.y))
                    piece.push_back(at(series, point.x, point.y));
                else
                    endPiece();
            }
            endPiece();
            values.clear();
        };
        for (const Riser& riser : m_risers[series]) {
            // With bridged gaps a missing value counts as 0, so the line follows the sum of the
            // series before it.
            if (riser.isMissing && !m_bridgesGaps)
                endValues();
            else
                values.push_back({riser.position, riser.to});
        }
        endValues();
    }

    void addLinePiece(int series, const ChartOutline& points)
    {
        const ChartElement element {ChartObject::line, series};
        const ChartPoint depth = m_axes->getDepth();
        // The ribbon behind the line is drawn first, a parallelogram for each segment, so that the
        // line lies over its front edge.
        for (std::size_t i = 1; i < points.size() && depth.x > 0; ++i) {
            m_canvas.addArea(element, {points[i - 1], points[i], points[i] + depth, points[i - 1] + depth},
                m_canvas.getPaletteFill(series).shaded(1.3));
        }
        m_canvas.addLine(points, m_canvas.getLine(series), element);
    }

    // Areas that aren't stacked cover each other, so the largest lies at the back.
    void addAreas()
    {
        std::vector<std::pair<double, int>> order;
        for (int series = 0; series < m_data.seriesCount; ++series) {
            double size = 0;
            // Sizes are shares of each series' own axis, so that series on different axes can be
            // compared. They are negated to sort the largest first. Stacked areas all tie and keep
            // the order of their series.
            for (const Riser& riser : m_risers[series])
                size += m_isStacked
                    ? 0
                    : std::abs(getScale(series).getFraction(riser.to) - getScale(series).getFraction(0));
            order.emplace_back(-size, series);
        }
        std::ranges::sort(order);
        for (const auto& [size, series] : order)
            addArea(series);
    }

    // A missing value interrupts the area as it does a line.
    void addArea(int series)
    {
        const Risers& all = m_risers[series];
        // With 5 risers and number 2 missing, the pieces are 0 to 1 and 3 to 4. A lone value has
        // no area unless there is just one group.
        for (std::size_t first = 0, end = 0; first < all.size(); first = end + 1) {
            end = first;
            while (end < all.size() && (m_bridgesGaps || !all[end].isMissing))
                ++end;
            if (end > first + 1 || (end > first && all.size() == 1))
                addAreaPiece(series, std::span(all).subspan(first, end - first));
        }
    }

    void addAreaPiece(int series, std::span<const Riser> risers)
    {
        const auto trace = [&](double Riser::*height) {
            ChartOutline values;
            for (const Riser& riser : risers)
                values.push_back({riser.position, riser.*height});
            // A single group has no width of its own.
            if (values.size() == 1) {
                const double half = (m_axes->x().high - m_axes->x().low) / 4;
                values = {values[0] - ChartPoint {half, 0}, values[0] + ChartPoint {half, 0}};
            }
            ChartOutline points;
            // Without the crossings, limiting a value beyond the range would tilt the whole edge
            // that leads to it instead of cutting it off.
            for (const ChartPoint point : insertCrossings(values, getScale(series)))
                points.push_back(at(series, point.x, point.y));
            return points;
        };
        m_canvas.addSolid({ChartObject::area, series}, joinBackwards(trace(&Riser::to), trace(&Riser::from)),
            m_axes->getDepth(), m_canvas.getPaletteFill(series));
    }

    // Every point can be hit. It is marked if the chart has markers and room for them, or if nothing else shows it.
    void addPoints(int series)
    {
        const bool isLine = m_canvas.type.family == ChartFamily::line;
        const double size = m_canvas.getMarkerSize();
        const double length = m_axes->getUnitWidth() * (m_axes->x().high - m_axes->x().low);
        const bool hasMarkers = isLine
            && m_canvas.graph.getAs<ChartMarkers>(ChartAttribute::markers) == ChartMarkers::lineAndMarkers
            && m_data.groupCount * size < 2 * length;
        constexpr double mostLabels = 1.8; // of the axis' length
        const ChartTextStyle style = m_canvas.getTextStyle(ChartObject::dataLabel);
        const double labelLength = m_canvas.isVertical ? m_longestLabel : style.height();
        // Tells how many groups apart the labels should be: 50 groups with labels 300 long on an
        // axis of 5000 give 15000 / 9000, which rounds up to 2.
        const std::size_t stride = isLine
            ? std::max(1, static_cast<int>(std::ceil(m_data.groupCount * labelLength / (mostLabels * length))))
            : 1;
        const Risers& risers = m_risers[series];
        const auto isMissing = [&](std::size_t index) {
            // For the first riser, i - 1 wraps round to the largest index, which counts as missing
            // like the one after the last.
            return index >= risers.size() || (risers[index].isMissing && !m_bridgesGaps);
        };
        for (std::size_t i = 0; i < risers.size(); ++i) {
            const Riser& riser = risers[i];
            if (riser.isMissing || !getScale(series).contains(riser.to))
                continue;
            const ChartElement element {ChartObject::marker, series, riser.group};
            const ChartPoint point = at(series, riser.position, riser.to);
            if (hasMarkers || ((isLine || risers.size() > 1) && isMissing(i - 1) && isMissing(i + 1))
                || m_canvas.graph.isOn(ChartAttribute::hasOwnColour, {ChartObject::riser, series, riser.group}))
                m_canvas.addMarker(element, point, m_canvas.getFill(series, riser.group));
            else
                m_canvas.addHitArea(element, moved(ChartBox {}.inset(-size).corners(), point));
        }
        for (const std::size_t i : chooseLabelled(risers, stride)) {
            // In a dip the line rises to both sides, so the label goes below the point.
            const bool isLow = isLine && i > 0 && i + 1 < risers.size() && risers[i].to < risers[i - 1].to
                && risers[i].to < risers[i + 1].to;
            if (getScale(series).contains(risers[i].to))
                addPointLabel(series, risers[i], m_axes->alignBeyond(isLow ? -1 : 1));
        }
    }

    // Labels that follow each other too closely would cover the line. So the highest and the lowest point have one, and
    // of the others those that are far enough from these and from each other.
    static std::vector<std::size_t> chooseLabelled(const Risers& risers, std::size_t stride)
    {
        std::vector<std::size_t> points;
        for (std::size_t i = 0; i < risers.size(); ++i) {
            if (!risers[i].isMissing)
                points.push_back(i);
        }
        if (stride == 1 || points.empty())
            return points;
        const auto [low, high] = std::ranges::minmax(points, {}, [&](std::size_t i) { return risers[i].to; });
        // After the reversal the highest point comes first, then the lowest, then all from the
        // last to the first. So these two occur twice, but at their second turn they are already
        // taken.
        points.insert(points.end(), {low, high});
        std::ranges::reverse(points); // the last point is wanted more often than the first
        std::vector<bool> isTaken(risers.size());
        std::erase_if(points, [&](std::size_t point) {
            if (isTaken[point])
                return true;
            // With stride 3, point 5 takes 3 to 7, so 2 and 8 are the nearest that can still have
            // a label. The inner minimum keeps the index from going below 0.
            for (std::size_t i = point - std::min(point, stride - 1); i < std::min(point + stride, risers.size()); ++i)
                isTaken[i] = true;
            return false;
        });
        return points;
    }

    // The label of a stacked area lies in its band, and those at the ends of the axis lean inwards.
    void addPointLabel(int series, const Riser& riser, ChartPoint align)
    {
        const bool isInBand = m_isStacked && m_canvas.type.family == ChartFamily::area;
        align = isInBand ? chartAlign::centre : align;
        // The label moves away from its point by the size of a marker, against its alignment. A
        // centred one doesn't move.
        const ChartPoint anchor = at(series, riser.position, isInBand ? (riser.from + riser.to) / 2 : riser.to)
            + (chartAlign::centre - align) * m_canvas.getMarkerSize();
        // The share is 0 at the start of the axis and 1 at its end, and serves directly as the
        // alignment. The anchor is computed before this, so leaning doesn't change it.
        if (const double along = m_axes->x().getFraction(riser.position); along == 0 || along == 1)
            (m_canvas.isVertical ? align.x : align.y) = m_canvas.isVertical || !m_data.isNumeric ? along : 1 - along;
        m_canvas.addDataLabel(
            {series, riser.group, getLabelledNumber(riser), anchor, align, {}, {}, m_slot * m_axes->getUnitWidth()});
    }

    ChartCanvas& m_canvas;
    const ChartSeries& m_data;
    const bool m_hasBars;
    const bool m_isPercent;
    const bool m_isStacked;
    const bool m_hasFixedRange;
    const bool m_bridgesGaps; // lines and areas go on where a value is missing
    const int m_firstOnSecondAxis;
    const std::vector<int> m_barCounts; // by group
    const double m_longestLabel; // of a value
    const double m_freeShare;
    std::vector<int> m_groups; // along the axis
    double m_slot = 1; // the width that a group may take, in the units of its axis
    // For lines and areas, an index within a series is also one into m_groups. Bars may have fewer
    // risers, so they go by the group of each.
    std::vector<Risers> m_risers; // by series
    // Filled at the end of the constructor, because the axes need the finished risers.
    std::optional<ChartAxes> m_axes;
};

} // namespace

void plotGroups(ChartCanvas& canvas, ChartBox room) { GroupPlot(canvas, room).add(); }

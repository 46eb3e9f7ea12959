// The charts with two axes whose marks take several values, or none that is in the data.

#include "chart/ChartAxes.h"
#include "chart/ChartPlots.h"

// With more series than the palette has colours, colours would repeat and tell nothing apart.
bool tellsPointsApart(const ChartCanvas& canvas)
{
    return canvas.data.isExchanged && !canvas.coloursGroups && canvas.data.seriesCount <= ChartGraph::paletteSize;
}

namespace {

// A column of the data is a point. Its rows are x, y and the size of a bubble.
struct Point {
    ChartSeries::Place place;
    double x;
    double y;
    double size;
};

// Reads the table itself, because the rows have fixed meanings here whichever way the series run.
// A column without x or y is left out, and a bubble without a size gets 0.
std::vector<Point> collectPoints(const ChartCanvas& canvas)
{
    const ChartData& data = canvas.graph.getData();
    std::vector<Point> points;
    for (int column = 0; column < data.getColumnCount(); ++column) {
        const std::optional<double> x = data.get(0, column), y = data.get(1, column);
        if (x && y)
            points.push_back({canvas.data.toPlace({0, column}), *x, *y,
                canvas.type.isBubble() ? data.get(2, column).value_or(0) : 0});
    }
    // Small bubbles lie on the large ones.
    std::ranges::stable_sort(points, std::greater(), [](const Point& point) { return std::abs(point.size); });
    // plotPoints relies on the first point having the largest absolute size. In a scatter chart
    // all sizes are 0, and the stable sort keeps the order of the columns.
    return points;
}

} // namespace

void plotPoints(ChartCanvas& canvas, ChartBox room)
{
    const std::vector<Point> points = collectPoints(canvas);
    const bool hasBubbles = canvas.type.isBubble();
    ChartAxis x = ChartAxis::ofPositions(canvas);
    ChartAxis y = ChartAxis::ofValues(canvas);
    for (const Point& point : points) {
        x.extent.include(point.x);
        y.extent.include(point.y);
    }
    // Bubbles reach further beyond their centres than markers do, so they need wider margins.
    x.leaveMargin(hasBubbles ? 0.15 : 0.04);
    y.leaveMargin(hasBubbles ? 0.18 : 0.08);
    ChartAxes axes(canvas, room, ChartAxes::getDirection(canvas), x, y);
    axes.addBaseLine();

    // Bubbles shrink as their number grows: up to 29 points keep the full size, 119 have sqrt(30 /
    // 120) = 0.5 of it, and from 749 on it stays at 0.2.
    const double crowding = std::clamp(std::sqrt(30.0 / static_cast<double>(points.size() + 1)), 0.2, 1.0);
    const double largestRadius = std::min(room.width(), room.height()) / 10 * crowding;
    for (const Point& point : points) {
        // A fixed range can exclude points. They are left out, since moving them to the edge would
        // show a wrong value.
        if (!axes.y().contains(point.y))
            continue;
        const auto [series, group] = point.place;
        const ChartElement element {ChartObject::marker, series, group};
        const bool hasColour = tellsPointsApart(canvas)
            || canvas.graph.isOn(ChartAttribute::hasOwnColour, {ChartObject::riser, series, group});
        const ChartFill fill = hasColour ? canvas.getFill(series, group) : canvas.getPaletteFill(0);
        const ChartPoint centre = axes.at(point.x, point.y);
        // For a scatter chart this serves only to put the label above the marker.
        double radius = canvas.getMarkerSize() / 2;
        if (!hasBubbles) {
            canvas.addMarker(element, centre, fill);
        } else {
            // The area of a bubble is its size. A negative one is hollow.
            const double largest = std::abs(points.front().size);
            // The radius grows with the square root: with a largest size of 100, a bubble of 25
            // has half the largest radius. The minimum keeps tiny bubbles visible and also applies
            // when all sizes are 0.
            radius = std::max(15.0, largest > 0 ? largestRadius * std::sqrt(std::abs(point.size) / largest) : 0);
            if (point.size < 0)
                canvas.add({.element = element,
                    .outline = makeCircle(centre, radius),
                    .stroke = ChartStroke {fill.colour, 20}});
            else
                canvas.addArea(element, makeCircle(centre, radius), fill, ChartCanvas::Edge::white);
        }
        canvas.addDataLabel(
            {series, group, hasBubbles ? point.size : point.y, centre - ChartPoint {0, radius}, chartAlign::bottom});
    }
}

// The series are high, low, open and close. A line spans them, and each is a stroke on it: the opening value to the
// left and the closing value to the right.
void plotStock(ChartCanvas& canvas, ChartBox room)
{
    const ChartSeries& data = canvas.data;
    // The ends of the stroke of each series, from the centre of the group and in units of reach.
    constexpr std::pair<double, double> strokes[] = {{-0.5, 0.5}, {-0.5, 0.5}, {-1, 0}, {0, 1}};
    // Further series are ignored, and with fewer the strokes of the missing ones are absent.
    const int seriesCount = std::min<int>(data.seriesCount, std::size(strokes));
    std::vector<ChartExtent> spans(data.groupCount);
    ChartAxis y = ChartAxis::ofValues(canvas);
    for (int group = 0; group < data.groupCount; ++group) {
        for (int series = 0; series < seriesCount; ++series) {
            if (const std::optional<double> value = data.getValue(series, group)) {
                // The span takes in all the values used here, so the line also reaches an opening
                // or closing value when the high or low is missing.
                spans[group].include(*value);
                y.extent.include(*value);
            }
        }
    }
    y.leaveMargin(0.08);
    ChartAxes axes(canvas, room, ChartAxes::getDirection(canvas), ChartAxis::ofGroups(canvas), y);
    axes.addBaseLine();

    // A stroke reaches at most 0.4 of the way to the next group, and no further than 160 in the
    // canvas's units. With groups 800 apart that is 0.2, and with 200 it is 0.4.
    const double reach = std::min(0.4, 160 / axes.getUnitWidth());
    const double width = std::clamp(axes.getUnitWidth() / 8, 6.0, 30.0);
    for (int group = 0; group < data.groupCount; ++group) {
        const ChartExtent span = spans[group];
        if (span.isEmpty())
            continue;
        // The line is cut off at the ends of the scale, whereas a stroke outside the scale is left
        // out below.
        canvas.addLine({axes.at(group, axes.y().limit(span.low)), axes.at(group, axes.y().limit(span.high))},
            {0x404040, width * 0.7}, ChartElement {ChartObject::riser, 0, group});
        for (int series = 0; series < seriesCount; ++series) {
            const std::optional<double> value = data.getValue(series, group);
            if (!value || !axes.y().contains(*value))
                continue;
            const ChartPoint ends[] = {axes.at(group + strokes[series].first * reach, *value),
                axes.at(group + strokes[series].second * reach, *value)};
            // Both ends have the same value, so the box around them is flat. The negative inset
            // gives it its thickness.
            canvas.addArea(ChartElement {ChartObject::marker, series, group},
                ChartBox::around(ends).inset(-width * 0.6).corners(), canvas.getFill(series, group));
            // Only the ends of the span are labelled, the high one beyond the top of the line and
            // the low one beyond its bottom, where the strokes don't get in the way.
            if (*value == span.low || *value == span.high)
                canvas.addDataLabel(
                    {series, group, *value, axes.at(group, *value), axes.alignBeyond(*value == span.high ? 1 : -1)});
        }
    }
}

// The first series holds the beginnings and the second the ends. Time runs across unless the direction is changed.
void plotDateBars(ChartCanvas& canvas, ChartBox room)
{
    const ChartSeries& data = canvas.data;
    ChartAxis y = ChartAxis::ofValues(canvas);
    // Must be set before the axes are built, because they choose the steps. Days get calendar
    // steps, and day 0 isn't forced into view.
    y.rules.isDate = true;
    y.rules.zero = ChartScaleRules::Zero::ignored;
    std::vector<std::tuple<int, double, double>> bars;
    // With a single series there are no ends, so no bars are collected.
    for (int group = 0; group < data.groupCount && data.seriesCount > 1; ++group) {
        const std::optional<double> begin = data.getValue(0, group), end = data.getValue(1, group);
        if (begin && end) {
            bars.emplace_back(group, *begin, *end);
            y.extent.include(*begin);
            y.extent.include(*end);
        }
    }
    // Without bars the scale falls back to 0 to 1, and labels for those days would mean nothing.
    y.showsLabels = y.showsLabels && !bars.empty();
    // Makes room for the labels past the ends of the bars: a range of 40 days gets 4 more. An
    // empty extent has infinite ends and must not be used in this sum.
    if (canvas.showsDataLabels() && !bars.empty())
        y.extent.high += (y.extent.high - y.extent.low) / 10;
    const ChartAxes axes(canvas, room, ChartAxes::Direction {!canvas.isVertical}, ChartAxis::ofGroups(canvas), y);

    // The bar extends this far to both sides of the group's position, so a share of 1 fills 0.8 of
    // the distance between groups.
    const double half = canvas.getBarShare() * 0.4;
    for (const auto& [group, begin, end] : bars) {
        const ChartPoint corners[] = {
            axes.at(group - half, axes.y().limit(begin)), axes.at(group + half, axes.y().limit(end))};
        constexpr double shortest = 8; // so that a single moment shows
        canvas.addSolid({ChartObject::riser, 0, group}, ChartBox::around(corners).inset(-shortest).corners(),
            axes.getDepth(), canvas.getFill(0, group));
        // The label gives the duration in days and stands at the later end, even if the two dates
        // are swapped.
        canvas.addDataLabel(
            {0, group, end - begin, axes.at(group, axes.y().limit(std::max(begin, end))), axes.alignBeyond(1)});
    }
}

// Counts how many of all values fall into each of some equal ranges. A value on a boundary belongs to the upper one.
void plotHistogram(ChartCanvas& canvas, ChartBox room)
{
    std::vector<double> values;
    ChartAxis x = ChartAxis::ofPositions(canvas);
    for (int series = 0; series < canvas.data.seriesCount; ++series) {
        for (int group = 0; group < canvas.data.groupCount; ++group) {
            if (const std::optional<double> value = canvas.data.getValue(series, group))
                x.extent.include(values.emplace_back(*value));
        }
    }
    // The number of ranges grows slowly with the number of values: 31 values ask for 2 + 5 = 7
    // divisions, and fit allows at most 8.
    ChartScale bins = ChartScale::fit(
        x.extent, {.zero = ChartScaleRules::Zero::ignored}, 2 + std::log2(static_cast<double>(values.size() + 1)));
    // The axis takes its copy before the step is halved. With many values the bars get finer,
    // then, while the labels stay at the full steps: ticks 10 apart have two bars of 5 between
    // them.
    x.scale = bins;
    constexpr std::size_t manyValues = 100;
    if (values.size() >= manyValues)
        bins.step /= 2;
    std::vector<int> counts(static_cast<std::size_t>(std::max(1L, std::lround((bins.high - bins.low) / bins.step))));
    // The small addend lifts a value on a boundary that rounding has put just below it. The
    // largest value can lie on the upper end, where no range begins, and goes into the last one:
    // from 0 to 50 by 10, the value 50 gives index 5 and is counted in 4.
    for (const double value : values)
        ++counts[std::min(
            counts.size() - 1, static_cast<std::size_t>(std::max(0.0, (value - bins.low) / bins.step + 1e-9)))];

    ChartAxis y = ChartAxis::ofValues(canvas);
    // Keeps the ticks at whole numbers, as there are no half counts.
    y.rules.isWhole = true;
    for (const int count : counts)
        y.extent.include(count);
    y.leaveMargin(canvas.showsDataLabels() ? 0.1 : 0.02);
    ChartAxes axes(canvas, room, ChartAxes::getDirection(canvas), x, y);
    for (int bin = 0; bin < std::ssize(counts); ++bin) {
        // An empty range gets neither a bar nor a label with 0.
        if (counts[bin] == 0)
            continue;
        const double low = bins.low + bin * bins.step;
        const double top = axes.y().limit(counts[bin]);
        const ChartPoint corners[] = {axes.at(low, axes.y().limit(0)), axes.at(low + bins.step, top)};
        // A bar stands for no single value, so it has neither series nor group.
        canvas.addSolid(ChartObject::riser, ChartBox::around(corners).corners(), axes.getDepth(),
            canvas.getPaletteFill(0), ChartCanvas::Edge::white);
        canvas.addDataLabel({ChartElement::all, ChartElement::all, static_cast<double>(counts[bin]),
            axes.at(low + bins.step / 2, top), axes.alignBeyond(1)});
    }
    // Comes last so that the bars standing on the line don't cover it.
    axes.addBaseLine();
}

// Pies, doughnuts and funnels. A series is a slice and a group is a pie. Only positive values have a slice.

#include "chart/ChartPlots.h"

#include <numbers>

namespace {

using std::numbers::pi;

constexpr double leaderLength = 70;
constexpr double ringHole = 0.55; // of the radius
// Of the radius, for a slice that is pulled out by 100 percent.
constexpr double farthestOffset = 0.3;
constexpr double smallestLabelledShare = 0.004;

// Shares run once round the pie: 0 and 1 are at the back and 0.5 is at the front, nearest the
// viewer. A share times 2 pi is its angle.
struct Slice {
    int series;
    double value;
    double from; // shares of the whole
    double to;
    KTString label;

    double getShare() const { return to - from; }
};

double sumUp(const ChartSeries& data, int group)
{
    double total = 0;
    for (int series = 0; series < data.seriesCount; ++series)
        total += std::max(0.0, data.getValue(series, group).value_or(0));
    return total;
}

std::vector<Slice> cutSlices(const ChartCanvas& canvas, int group)
{
    const int parts = canvas.graph.getAs(ChartAttribute::sliceLabelParts, ChartObject::sliceLabel)
        | (canvas.namesSlices ? chartLabelPart::name : 0);
    const ChartNumberFormat format = canvas.getLabelFormat(ChartAttribute::sliceLabelFormat);
    // The total is 0 only if no value is positive, and then no slice is made that would divide by
    // it. The values 30, -5 and 10 have the total 40 and give slices from 0 to 0.75 and from 0.75
    // to 1, which keep the series numbers 0 and 2.
    const double total = sumUp(canvas.data, group);
    std::vector<Slice> slices;
    double sum = 0;
    for (int series = 0; series < canvas.data.seriesCount; ++series) {
        const double value = canvas.data.getValue(series, group).value_or(0);
        if (value <= 0)
            continue;
        Slice& slice = slices.emplace_back(series, value, sum / total, (sum + value) / total, KTString());
        // The sum moves on before small slices are skipped, as a slice without a label still takes
        // up its place.
        sum += value;
        if (slice.getShare() < smallestLabelledShare)
            continue;
        if (parts & chartLabelPart::name)
            slice.label = canvas.data.getSeriesName(series);
        if (parts & chartLabelPart::value) {
            slice.label += slice.label.isEmpty() ? u"" : u": ";
            // A share is passed as a fraction such as 0.25; a percent format multiplies it by 100
            // itself.
            slice.label += format.format(parts & chartLabelPart::asShare ? slice.getShare() : value);
        }
    }
    return slices;
}

double measureLabels(const std::vector<Slice>& slices, const ChartTextStyle& style)
{
    // Stays 0 when no slice has a label, which callers take to mean that no room is needed.
    double widest = 0;
    for (const Slice& slice : slices)
        widest = std::max(widest, style.widthOf(slice.label));
    return widest;
}

// Where labels compete for room, the larger slice wins.
std::vector<Slice> largestFirst(std::vector<Slice> slices)
{
    std::erase_if(slices, [](const Slice& slice) { return slice.label.isEmpty(); });
    // The sort is stable, so equal slices keep the order of their series.
    std::ranges::stable_sort(slices, std::greater(), &Slice::value);
    return slices;
}

void addGroupTitle(ChartCanvas& canvas, ChartBox& room)
{
    if (canvas.graph.isOn(ChartAttribute::showGroupTitle)) {
        canvas.addTitle(ChartObject::groupTitle, canvas.getTextStyle(ChartObject::pieLabel),
            canvas.graph.getText(ChartObject::groupTitle), room, ChartSide::bottom);
    }
    room = canvas.findPlacement(ChartObject::plot).value_or(room);
    // The hit area is added before the slices, so that a search from the front finds a slice
    // first.
    canvas.addHitArea(ChartObject::plot, room.corners());
}

// Lays out and draws one pie or ring. The constructor cuts the slices, findRadius then tells how
// large the pie could be, and add draws it with a radius that the caller chooses, as several pies
// may have to share one. The centre, radius and depth are set at the start of add, and the private
// methods that draw or place something rely on them.
class Pie {
    using enum ChartAttribute;

public:
    Pie(ChartCanvas& canvas, int group)
        : m_canvas(canvas)
        , m_group(group)
        , m_slices(cutSlices(canvas, group))
        , m_labelStyle(canvas.getTextStyle(ChartObject::sliceLabel))
        , m_isRing(canvas.type.minor == ChartType::ring || canvas.type.minor >= ChartType::rings)
    {
    }

    // Returns the largest radius with which the pie and its labels fit into the cell.
    double findRadius(const ChartBox& cell) const
    {
        // Labels claim at most a quarter of the width on each side and a sixth of the height above
        // and below, so long names are shortened before the pie shrinks to nothing.
        const double labelWidth = std::min(measureLabels(m_slices, m_labelStyle), cell.width() / 4);
        const ChartPoint labels = labelWidth > 0 ? ChartPoint {labelWidth + leaderLength + textGap,
                                      std::min(m_labelStyle.height() + leaderLength, cell.height() / 6)}
                                                 : ChartPoint();
        double offset = 0;
        for (const Slice& slice : m_slices)
            offset = std::max(offset, getOffset(slice));
        // Half the height of the whole body is the squashed radius plus half the wall, both
        // proportional to the radius, hence the division by their sum.
        const double radius =
            std::min(cell.width() / 2 - labels.x, (cell.height() / 2 - labels.y) / (getSquash() + getThickness() / 2));
        const double margin = std::clamp(m_canvas.graph.getAs(pieMargins), 0, 60) / 100.0;
        // The pie keeps at least a fifth of the cell's shorter side before the margin and the
        // offset are taken off. A flat pie without labels in a cell of 3000 by 2000 starts at
        // 1000; a margin of 20 makes that 800, and a slice pulled out by 0.3 leaves 800 / 1.3 =
        // 615.
        return std::max(radius, std::min(cell.width(), cell.height()) / 5) * (1 - margin) / (1 + offset);
    }

    void add(const ChartBox& cell, double radius)
    {
        m_radius = {radius, radius * getSquash()};
        m_down = {0, radius * getThickness()};
        // The top moves up by half the wall, so that top and wall together are centred in the
        // cell.
        m_centre = cell.centre() - m_down * 0.5;
        if (m_slices.empty())
            return m_canvas.add({.outline = makeArc(m_centre, m_radius, 0, 2 * pi), .stroke = ChartCanvas::majorLine});
        // The walls come first, since the tops have to cover their upper parts. The total and the
        // labels follow once all slices are drawn.
        if (m_down.y > 0)
            addSides();
        for (const Slice& slice : m_slices) {
            const ChartPoint centre = getCentre(slice);
            const ChartOutline inner = m_isRing
                ? makeArc(centre, m_radius * ringHole, slice.from * 2 * pi, slice.to * 2 * pi)
                : ChartOutline {centre};
            // This is the length of the slice's arc in twips. With a radius of 1000, slices below
            // a share of about 0.0064 go without the white edge, which would hide much of them. A
            // single slice has no neighbour to be set off from, and an edge would show as a seam.
            const bool isNarrow = slice.getShare() * 2 * pi * radius < 40;
            m_canvas.addArea(getElement(slice),
                joinBackwards(makeArc(centre, m_radius, slice.from * 2 * pi, slice.to * 2 * pi), inner), getFill(slice),
                isNarrow || m_slices.size() == 1 ? ChartCanvas::Edge::none : ChartCanvas::Edge::white);
        }
        if (m_isRing)
            addTotal();
        for (const Slice& slice : largestFirst(m_slices))
            addLabel(slice, cell);
    }

private:
    double getSquash() const
    {
        // Only a pie with a wall is tilted. A tilt of 30 gives 1 - 30 / 75 = 0.6 of the full
        // height, and the limit of 60 still leaves 0.2.
        return 1 - std::clamp(m_canvas.graph.getAs(pieTilt), 0, 60) / 75.0 * (getThickness() > 0);
    }
    double getThickness() const { return std::clamp(m_canvas.graph.getAs(pieThickness), 0, 100) / 170.0; }
    double getOffset(const Slice& slice) const
    {
        // A single slice stays in place, as there is nothing to pull it away from.
        const int percent = m_slices.size() > 1 ? m_canvas.graph.getAs(sliceOffset, getElement(slice)) : 0;
        return std::clamp(percent, 0, 100) / 100.0 * farthestOffset;
    }
    ChartElement getElement(const Slice& slice) const { return {ChartObject::slice, slice.series, m_group}; }
    ChartFill getFill(const Slice& slice) const { return m_canvas.getFill(slice.series, m_group); }
    ChartPoint getCentre(const Slice& slice) const
    {
        // The sum of both shares times pi is the middle angle of the slice. Scaling m_radius,
        // which is already squashed, moves the slice within the tilted plane.
        return onEllipse(m_centre, m_radius * getOffset(slice), (slice.from + slice.to) * pi);
    }

    void addWall(const Slice& slice, const ChartOutline& upperEdge, double light)
    {
        m_canvas.addArea(
            getElement(slice), joinBackwards(upperEdge, moved(upperEdge, m_down)), getFill(slice).shaded(light));
    }

    void addCurvedWall(const Slice& slice, ChartPoint radius, double from, double to)
    {
        // Only the part of the slice within the visible range gets a wall. For the near wall from
        // 0.25 to 0.75, a slice from 0.1 to 0.4 is cut down to 0.25 to 0.4.
        from = std::max(from, slice.from);
        to = std::min(to, slice.to);
        if (from < to)
            addWall(slice, makeArc(getCentre(slice), radius, from * 2 * pi, to * 2 * pi), 0.72);
    }

    // The hole shows its far wall and the pie its near wall. Cut faces show where a slice is pulled out.
    void addSides()
    {
        for (std::size_t i = 0; i < m_slices.size(); ++i) {
            const Slice& slice = m_slices[i];
            const auto addCut = [&](double share, const Slice& neighbour) {
                const ChartPoint centre = getCentre(slice);
                // A face between two slices that both stay in place is hidden, so one of them has
                // to be pulled out.
                if (getOffset(slice) > 0 || getOffset(neighbour) > 0)
                    addWall(slice,
                        {onEllipse(centre, m_radius * (m_isRing ? ringHole : 0), share * 2 * pi),
                            onEllipse(centre, m_radius, share * 2 * pi)},
                        0.6);
            };
            // In the second half the face at the start of a slice is turned to the viewer, and in
            // the first half the face at its end. The neighbours wrap round, as the first and the
            // last slice touch at the back.
            if (slice.from > 0.5)
                addCut(slice.from, m_slices[(i + m_slices.size() - 1) % m_slices.size()]);
            if (slice.to < 0.5)
                addCut(slice.to, m_slices[(i + 1) % m_slices.size()]);
            if (m_isRing) {
                // The far wall spans the point where the shares start again, so it takes two
                // ranges.
                addCurvedWall(slice, m_radius * ringHole, 0, 0.25);
                addCurvedWall(slice, m_radius * ringHole, 0.75, 1);
            }
        }
        // The near walls need a loop of their own: they lie in front of the cut faces and hole
        // walls of all slices.
        for (const Slice& slice : m_slices)
            addCurvedWall(slice, m_radius, 0.25, 0.75);
    }

    void addTotal()
    {
        const ChartTextStyle style = m_canvas.getTextStyle(ChartObject::ringTotal);
        ChartNumberFormat format = m_canvas.getLabelFormat(sliceLabelFormat);
        // A percent format suits shares but not a sum, which it would multiply by 100.
        if (format.kind == ChartNumberFormat::Kind::percent)
            format = {};
        // It is the total of the report, so negative values count although they have no slice.
        double total = 0;
        for (int series = 0; series < m_canvas.data.seriesCount; ++series)
            total += m_canvas.data.getValue(series, m_group).value_or(0);
        const KTString words = format.format(total);
        // The total is left out if it doesn't fit into the hole, whose visible height is less by
        // the wall. In a flat ring with a radius of 1000 it may be 1.7 * 550 = 935 wide.
        if (style.widthOf(words) < 1.7 * ringHole * m_radius.x
            && style.height() < 1.6 * ringHole * m_radius.y - m_down.y)
            m_canvas.addText({ChartObject::ringTotal, ChartElement::all, m_group}, style, words,
                m_centre + m_down * 0.5, chartAlign::centre);
    }

    // A label that finds its place taken tries a little further round the pie.
    void addLabel(const Slice& slice, const ChartBox& cell)
    {
        const double middle = (slice.from + slice.to) * pi;
        const ChartPoint centre = getCentre(slice) + m_down * (std::cos(middle) < 0 ? 0.7 : 0);
        const ChartPoint reach = m_radius + ChartPoint {leaderLength, leaderLength};
        // Half the height of a line as an angle at the outer end of the leader. The tries
        // alternate between both sides and go at most three strides away; if all of them fail, the
        // slice has no label.
        const double stride = m_labelStyle.height() / reach.x / 2;
        for (const int steps : {0, 1, -1, 2, -2, 3, -3}) {
            const double angle = middle + steps * stride;
            const ChartPoint align = alignOutside(angle);
            const ChartPoint anchor = onEllipse(centre, reach + ChartPoint {textGap / 2, textGap / 4}, angle);
            // The share align.x of the text lies left of the anchor and the rest right of it, so
            // each side's room is divided by its part. At 0.5, with 300 free on the right and 200
            // on the left, the text may be 400 wide. The lower bound avoids a division by 0.
            const double width = std::min((cell.right - anchor.x) / std::max(1 - align.x, 0.01),
                (anchor.x - cell.left) / std::max(align.x, 0.01));
            // A number that is cut short would be misread.
            const KTString words = m_labelStyle.shortened(slice.label, width + textGap);
            const bool hasValue =
                m_canvas.graph.getAs(sliceLabelParts, ChartObject::sliceLabel) & chartLabelPart::value;
            // A leader is drawn only for a label that found a place. It starts at the middle of
            // the slice even when the label has moved on.
            if (m_canvas.addText({ChartObject::sliceLabel, slice.series, m_group}, m_labelStyle,
                    hasValue ? slice.label : words, anchor, align))
                return m_canvas.addLine({onEllipse(centre, m_radius, middle), onEllipse(centre, reach, angle)},
                    {ChartCanvas::axisLine.colour, 6});
        }
    }

    ChartCanvas& m_canvas;
    const int m_group;
    const std::vector<Slice> m_slices;
    const ChartTextStyle m_labelStyle;
    const bool m_isRing;
    ChartPoint m_centre; // of the top
    ChartPoint m_radius;
    ChartPoint m_down; // from the top to the bottom
};

} // namespace

int countPies(const ChartCanvas& canvas)
{
    const bool hasSeveral = canvas.type.isPie() && canvas.type.minor > ChartType::ring;
    // Types with a single pie show the first group only, and without groups there is no pie at
    // all.
    return std::min(canvas.data.groupCount, hasSeveral ? INT_MAX : 1);
}

void plotPies(ChartCanvas& canvas, ChartBox room)
{
    addGroupTitle(canvas, room);
    const int minor = canvas.type.minor;
    const bool isProportional = minor == ChartType::proportionalPies || minor >= ChartType::proportionalRings;
    std::vector<ChartBox> cells =
        divideIntoCells(room, countPies(canvas), canvas.graph.getAs(ChartAttribute::piesPerRow));
    const ChartTextStyle nameStyle = canvas.getTextStyle(ChartObject::pieLabel);

    std::vector<Pie> pies;
    double radius = INFINITY;
    double largestTotal = 0;
    for (int group = 0; group < std::ssize(cells); ++group) {
        ChartBox& cell = cells[group];
        // The name of a pie is placed close below it, also in a cell that is much higher than wide.
        const double excess = std::max(0.0, cell.height() - cell.width() - 2 * nameStyle.height()) / 2;
        cell = {cell.left, cell.top + excess, cell.right, cell.bottom - excess};
        if (minor > ChartType::ring && canvas.graph.isOn(ChartAttribute::showPieLabels))
            canvas.addTitle({ChartObject::pieLabel, ChartElement::all, group}, nameStyle,
                canvas.data.getGroupName(group), cell, ChartSide::bottom);
        // The pies share the smallest radius that any cell allows, so none can be drawn before all
        // are measured.
        radius = std::min(radius, pies.emplace_back(canvas, group).findRadius(cell));
        largestTotal = std::max(largestTotal, sumUp(canvas.data, group));
    }
    for (int group = 0; group < std::ssize(cells); ++group) {
        // The area of a proportional pie is its total.
        const double size =
            isProportional && largestTotal > 0 ? std::sqrt(sumUp(canvas.data, group) / largestTotal) : 1;
        // A total of 25 beside a largest one of 100 gives half the radius and so a quarter of the
        // area. The factor is at most 1, so the pie still fits.
        pies[group].add(cells[group], radius * size);
    }
}

// The height of each band is its share.
void plotFunnel(ChartCanvas& canvas, ChartBox room)
{
    addGroupTitle(canvas, room);
    if (countPies(canvas) == 0)
        return;
    constexpr double neckWidth = 0.22, neckStart = 0.8; // of the funnel's width and length
    const std::vector<Slice> slices = cutSlices(canvas, 0);
    const ChartTextStyle style = canvas.getTextStyle(ChartObject::sliceLabel);
    const double labelWidth = std::min(measureLabels(slices, style), room.width() * 0.4);
    const double thickness = std::clamp(canvas.graph.getAs(ChartAttribute::pieThickness), 0, 100) / 500.0
        * std::min(room.width(), room.height());
    // The solid reaches back to the right and upwards, and the body leaves that much free at both
    // sides.
    const ChartPoint depth {thickness, -thickness * 0.75};
    ChartBox body {room.left, room.top - depth.y, room.right - depth.x, room.bottom};
    if (canvas.isVertical) {
        body.right -= labelWidth > 0 ? labelWidth + leaderLength + textGap : 0;
        // An upright body is at most 1.3 times as wide as high; the rest is split between both
        // sides.
        const double excess = std::max(0.0, body.width() - body.height() * 1.3) / 2;
        body = {body.left + excess, body.top, body.right - excess, body.bottom};
    } else if (labelWidth > 0) {
        body.bottom -= std::min(style.height() + leaderLength, body.height() / 2);
    }

    // `side` is -1 or 1 on the funnel's edges.
    const auto at = [&](double along, double side) {
        // The width shrinks evenly up to the neck and then stays. Halfway to it, at 0.4, it is 1 -
        // 0.78 / 2 = 0.61, so the edges lie at 0.195 and 0.805.
        const double across = 0.5 + side / 2 * (1 - (1 - neckWidth) * std::min(along / neckStart, 1.0));
        const ChartPoint share = canvas.isVertical ? ChartPoint {across, along} : ChartPoint {along, across};
        return ChartPoint {body.left + share.x * body.width(), body.top + share.y * body.height()};
    };
    for (std::size_t i = 0; i < slices.size(); ++i) {
        // Upright bands are drawn from the bottom up and lying ones from left to right, so each
        // band covers the depth of the one before it.
        const Slice& slice = slices[canvas.isVertical ? slices.size() - 1 - i : i];
        const auto edge = [&](double side) {
            return ChartOutline {
                at(slice.from, side), at(std::clamp(neckStart, slice.from, slice.to), side), at(slice.to, side)};
        };
        canvas.addSolid({ChartObject::slice, slice.series, 0}, joinBackwards(edge(1), edge(-1)), depth,
            canvas.getFill(slice.series, 0), ChartCanvas::Edge::white);
    }
    for (const Slice& slice : largestFirst(slices)) {
        const ChartPoint start = at((slice.from + slice.to) / 2, 1) + (canvas.isVertical ? depth : ChartPoint());
        // The leaders of an upright funnel all end at the same x, so the labels form a column;
        // those of a lying one end at the same height below the body.
        const ChartPoint end = canvas.isVertical ? ChartPoint {body.right + depth.x + leaderLength, start.y}
                                                 : ChartPoint {start.x, body.bottom + leaderLength};
        const ChartPoint anchor = end + (canvas.isVertical ? ChartPoint {textGap / 2, 0} : ChartPoint());
        if (canvas.addText({ChartObject::sliceLabel, slice.series, 0}, style, style.shortened(slice.label, labelWidth),
                anchor, canvas.isVertical ? chartAlign::left : chartAlign::top))
            canvas.addLine({start, end}, {ChartCanvas::axisLine.colour, 6});
    }
}

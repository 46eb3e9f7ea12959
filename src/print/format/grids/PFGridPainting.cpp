// The lines and backgrounds of a piece of a grid. Kinds of lines are named as they are seen for rows.
#include "ktlib/drawing/KTPort.h"
#include "print/format/grids/PFGridPiece.h"
#include "reportdef/grid/RDGridObject.h"

#include <ranges>

// --- Where the lines are

TwipRect PFGridLine::getRect() const
{
    const Twips end = length + (coversEnd ? after : 0);
    const TwipRect rect =
        isHorizontal(kind) ? TwipRect {-before, -thickness, end, 0} : TwipRect {-thickness, -before, 0, end};
    return rect.offsetBy(position.x, position.y);
}

// Returns the width of the line that follows a strip or heading which ends there.
Twips PFGridPiece::getGapAfter(RDGridAxis axis, Twips placeAlong) const
{
    const PFGridInfo::Lines& lines = m_info.axes[axis].lines;
    return placeAlong == getBody(axis).end ? lines.end : lines.between;
}

// Returns the width of the line on the inner side of a lane.
Twips PFGridPiece::getGapBeside(RDGridAxis axis, const PFGridInfo::Lane& lane) const
{
    const PFGridInfo::Axis& info = m_info.axes[axis];
    return lane.end + info.lines.inner == info.labelExtent ? info.lines.inner : info.lines.betweenLanes;
}

class PFGridLineCollector {
public:
    PFGridLineCollector(const PFGridPiece& piece, RDGridAxis axis, std::vector<PFGridLine>& result)
        : m_piece(piece)
        , m_axis(axis)
        , m_info(piece.m_info.axes[axis])
        , m_widths(m_info.lines)
        , m_crossing(piece.m_info.axes[otherAxis(axis)].lines)
        , m_body(piece.getBody(axis))
        , m_cells(piece.getBody(otherAxis(axis)))
        , m_labels {toTwips(across(axis, piece.m_origin)), m_cells.start}
        , m_result(result)
    {
    }

    void addGrandTotalLines();
    void addSeparators();
    void addHeadingLines();
    void addOutline();

private:
    using enum RDGridLine;
    struct Ends {
        Twips before = 0;
        Twips after = 0;
        bool coversEnd = false;
    };

    const RDGridObject& getObject() const { return m_piece.m_info.object; }
    void addIfVisible(RDGridLine ofRows, Twips place, PFGridExtent extent, Ends ends)
    {
        if (getObject().style.isLineVisible(forAxis(m_axis, ofRows)))
            add(ofRows, place, extent, ends);
    }
    void add(RDGridLine ofRows, Twips place, PFGridExtent, Ends);

    const PFGridPiece& m_piece;
    const RDGridAxis m_axis;
    const PFGridInfo::Axis& m_info;
    const PFGridInfo::Lines& m_widths;
    const PFGridInfo::Lines& m_crossing; // of the other axis
    const PFGridExtent m_body; // along the axis
    const PFGridExtent m_cells; // these two across it
    const PFGridExtent m_labels;
    std::vector<PFGridLine>& m_result;
};

void PFGridLineCollector::add(RDGridLine ofRows, Twips place, PFGridExtent extent, Ends ends)
{
    const RDGridLine kind = forAxis(m_axis, ofRows);
    const TwipPoint position = isHorizontal(kind) ? TwipPoint {extent.start, place} : TwipPoint {place, extent.start};
    m_result.push_back(
        {kind, position, getObject().getLineWidth(kind), extent.getLength(), ends.before, ends.after, ends.coversEnd});
}

void PFGridLineCollector::addGrandTotalLines()
{
    const std::span<const PFGridStrip> strips = m_piece.getStrips(m_axis);
    const bool isFirst = getObject().style.totalsFirst[m_axis];
    if (strips.size() < 2 || (isFirst ? strips.front() : strips.back()).level->group->getConditionField())
        return;
    const Twips place = (isFirst ? strips[1] : strips.back()).along.start;
    if (m_piece.showsLabels(m_axis)) {
        addIfVisible(totalRowInLabels, place, {m_labels.start + m_widths.outer, m_labels.end - m_widths.inner},
            {.after = m_widths.inner});
    }
    addIfVisible(totalRowInCells, place, m_cells, {m_widths.inner, m_crossing.end});
}

void PFGridLineCollector::addSeparators()
{
    for (const PFGridStrip& strip : m_piece.getStrips(m_axis).subspan(1))
        addIfVisible(cellsHorizontal, strip.along.start, m_cells, {.after = m_crossing.end});
}

// Horizontal lines cover the places where the lines of a label area cross.
void PFGridLineCollector::addHeadingLines()
{
    const RDGridStyle& style = getObject().style;
    if (!style.showGrid || !style.lineStyles.getLineStyle(forAxis(m_axis, rowLabelsVertical)).isDrawn)
        return;
    const bool isOfRows = m_axis == RDGridAxis::rows;
    for (const PFGridHeading& heading : m_piece.getHeadings(m_axis)) {
        const PFGridExtent lane = m_piece.getAcross(m_axis, heading.lane);
        const bool isOutermost = heading.lane.start == m_widths.outer;
        const bool isFirst = heading.along.start == m_body.start;
        if (heading.hasOuterLine() && !isOutermost) {
            add(rowLabelsVertical, lane.start, heading.along,
                {isOfRows || isFirst ? 0 : m_widths.between, m_piece.getGapAfter(m_axis, heading.along.end),
                    !isOfRows && heading.along.end != m_body.end});
        }
        if (heading.hasStartLine() && !isFirst) {
            add(rowLabelsHorizontal, heading.along.start, lane,
                {isOutermost ? 0 : m_widths.betweenLanes, m_piece.getGapBeside(m_axis, heading.lane),
                    isOfRows && lane.end + m_widths.inner != m_cells.start});
        }
    }
}

void PFGridLineCollector::addOutline()
{
    const Ends alongBody {m_widths.start, m_widths.end, true};
    if (m_piece.showsLabels(m_axis)) {
        addIfVisible(rowLabelsTop, m_body.start, m_labels, {});
        addIfVisible(rowLabelsBottom, m_body.end + m_widths.end, m_labels, {});
        addIfVisible(rowLabelsLeft, m_labels.start + m_widths.outer, m_body, alongBody);
    }
    addIfVisible(rowLabelsRight, m_cells.start, m_body, alongBody);
    addIfVisible(cellsBottom, m_body.end + m_widths.end, m_cells, {m_crossing.start, m_crossing.end, true});
    // Indented labels have one line for all levels of their dimension.
    if (m_piece.showsLabels(m_axis) && m_info.isIndented && m_info.levels.size() > 1)
        addIfVisible(rowLabelsVertical, m_labels.start + m_widths.outer, m_body, {.after = m_widths.end});
}

std::vector<PFGridLine> PFGridPiece::collectLines() const
{
    using Collector = PFGridLineCollector;
    std::vector<PFGridLine> lines;
    for (auto step : {&Collector::addGrandTotalLines, &Collector::addSeparators, &Collector::addHeadingLines,
             &Collector::addOutline}) {
        for (const RDGridAxis axis : bothAxes)
            (Collector(*this, axis, lines).*step)();
    }
    return lines;
}

// --- Drawing

// Moves a point back by a size that is rounded by itself, so that lines of one width look alike at any magnification
// and what meets them leaves no gap.
static TwipPoint pullBackInDeviceUnits(const KTPort& port, TwipPoint point, TwipSize size)
{
    if (size == TwipSize())
        return point;
    const plat::Point place = port.docPtToViewPt(port.limitPoint(point));
    const plat::Size step = port.docSizeToViewSize(size);
    return port.viewPtToDocPt({place.x - step.width, place.y - step.height});
}

// Returns the corner at which lines of that size begin, when they follow the corner.
static TwipPoint findCornerBefore(const KTPort& port, TwipPoint corner, TwipSize lines)
{
    return pullBackInDeviceUnits(port, {corner.x + lines.width, corner.y + lines.height}, lines);
}

static void fill(KTPort& port, TwipPoint from, TwipPoint to, std::uint32_t colour)
{
    plat::Brush brush;
    brush.colour = colour;
    port.fillRect({from.x, from.y, to.x, to.y}, brush);
}

static void fillUpToLines(KTPort& port, const TwipRect& rect, TwipSize lines, const RDGridGroup& group)
{
    if (group.backgroundColour != RDGridGroup::noColour)
        fill(port, {rect.left, rect.top}, findCornerBefore(port, {rect.right, rect.bottom}, lines),
            group.backgroundColour);
}

static void drawPenLine(KTPort& port, VXLineStyle style, std::uint32_t colour, TwipPoint from, TwipPoint to)
{
    using enum plat::PenStyle;
    const plat::Pen before = port.selectPen({.style = style == vxLSDashLine ? dash
            : style == vxLSDotLine                                          ? dot
                                                                            : solid,
        .colour = colour});
    port.moveTo(port.limitPoint(from));
    port.lineTo(port.limitPoint(to));
    port.selectPen(before);
}

static void drawLine(KTPort& port, const PFGridLine& line, const RDGridLineStyle& style, TwipPoint offset)
{
    constexpr std::uint32_t white = 0xFFFFFF;
    const RDGridAxis runs = isHorizontal(line.kind) ? RDGridAxis::columns : RDGridAxis::rows;
    const TwipRect rect = line.getRect().offsetBy(offset.x, offset.y);
    const TwipPoint from = pullBackInDeviceUnits(port, {line.position.x + offset.x, line.position.y + offset.y},
        makeOnAxis<TwipSize>(runs, line.before, line.thickness));
    const TwipPoint to = findCornerBefore(
        port, {rect.right, rect.bottom}, makeOnAxis<TwipSize>(runs, line.coversEnd ? 0 : line.after, 0));
    if (line.thickness > 0)
        return fill(port, from, to, style.colour);
    if (line.kind >= RDGridLine::totalColumnInCells) // so that the gaps of its pattern show on a coloured cell
        drawPenLine(port, vxLSSingleLine, white, from, to);
    drawPenLine(port, style.lineStyle, style.colour, from, to);
}

void PFGridPiece::fillStrip(KTPort& port, RDGridAxis axis, const PFGridStrip& strip, TwipPoint offset) const
{
    const auto lines =
        makeOnAxis<TwipSize>(axis, getGapAfter(axis, strip.along.end), m_info.axes[otherAxis(axis)].lines.end);
    fillUpToLines(port, getRect(axis, strip).offsetBy(offset.x, offset.y), lines, *strip.level->group);
}

void PFGridPiece::fillHeading(KTPort& port, RDGridAxis axis, const PFGridHeading& heading, TwipPoint offset) const
{
    const bool endsStrip = heading.along.end == m_strips[axis][heading.lastStrip].along.end;
    const auto lines = makeOnAxis<TwipSize>(
        axis, endsStrip ? getGapAfter(axis, heading.along.end) : 0, getGapBeside(axis, heading.lane));
    fillUpToLines(port, getRect(axis, heading).offsetBy(offset.x, offset.y), lines, *heading.level->group);
}

// Returns the objects to draw row by row, each row with its headings, since a PDF document is read and copied in the
// order in which it was drawn.
std::vector<const PFFormattedReportObject*> PFGridPiece::collectInReadingOrder() const
{
    std::vector<const PFFormattedReportObject*> headings;
    for (const RDGridAxis axis : bothAxes) {
        for (const PFGridHeading& heading : m_headings[axis]) {
            if (heading.object)
                headings.push_back(heading.object.get());
        }
    }
    const auto isBefore = [](const auto* a, const auto* b) { return a->isBefore(*b); };
    std::ranges::stable_sort(headings, isBefore);
    const auto getObject = [](const CellObject& cell) -> const PFFormattedReportObject* { return cell.object.get(); };
    std::vector<const PFFormattedReportObject*> objects;
    objects.reserve(headings.size() + m_cellObjects.size());
    std::ranges::merge(
        headings, m_cellObjects | std::views::transform(getObject), std::back_inserter(objects), isBefore);
    return objects;
}

// Columns lie over rows, and the grand totals over both.
void PFGridPiece::draw(KTPort& port, TwipPoint offset, const TwipRect& visible) const
{
    auto isVisible = [&](const TwipRect& rect) {
        return rect.left <= visible.right && rect.right >= visible.left && rect.top <= visible.bottom
            && rect.bottom >= visible.top;
    };
    if (!isVisible(getRect()))
        return;
    for (const bool ofGrandTotals : {false, true}) {
        for (const RDGridAxis axis : bothAxes) {
            for (const PFGridStrip& strip : m_strips[axis]) {
                if (!strip.level->group->getConditionField() == ofGrandTotals && isVisible(getRect(axis, strip)))
                    fillStrip(port, axis, strip, offset);
            }
        }
    }
    for (const RDGridAxis axis : bothAxes) {
        for (const PFGridHeading& heading : m_headings[axis]) {
            if (heading.role != PFGridHeading::Role::indented && isVisible(getRect(axis, heading)))
                fillHeading(port, axis, heading, offset);
        }
    }
    for (const PFFormattedReportObject* object : collectInReadingOrder()) {
        if (isVisible(object->getBorderRect()))
            object->drawWithOffset(port, offset);
    }
    for (const PFGridLine& line : collectLines()) {
        if (isVisible(line.getRect()))
            drawLine(port, line, m_info.object.style.lineStyles.getLineStyle(line.kind), offset);
    }
}

/*
 * Turns pointer positions in device units into selections, drags, zooms and effect changes on one
 * chart. The selection is a list of elements, not of rectangles: bounds are looked up again
 * through the chart interface each time and mapped with the stored transform. A drag runs through
 * beginDrag, dragTo, endDragFeedback and finishDrag, which share m_drag; the graph changes only in
 * the last. Selection handles and drag frames are drawn by inversion, so they must be drawn again
 * unchanged before the selection or the rectangles change. Edits go straight into the source's
 * graph, which is held by reference.
 */
#include "charts/designers/DSChartEditor.h"

#include "chart/ChartPicture.h"
#include "charts/valuegrid/DSValueGrids.h"
#include "ktlib/drawing/KTPort.h"

#include <set>

namespace {

constexpr std::int32_t handleReach = 3; // device units
// The first step of a drag must exceed this in x or y: 4 units are ignored, 5 start the move.
constexpr std::int32_t deadZone = 4;

bool isAmong(ChartElement element, std::initializer_list<ChartObject> objects)
{
    // Only the kind of object is compared; group and series play no part.
    return std::ranges::count(objects, element.object) > 0;
}

// The engine lays these out in any rectangle that they are given.
bool isResizable(ChartElement element)
{
    using enum ChartObject;
    return isAmong(element,
        {footnote, subtitle, title, plot, legend, groupTitle, xTitle, yTitle, y2Title, groupTitle3D, yTitle3D,
            seriesTitle3D});
}

bool isMovable(ChartElement element)
{
    using enum ChartObject;
    // The labels in this second list can be dragged but not resized, so their handles start no
    // drag.
    return isResizable(element)
        || isAmong(element,
            {dataLabel, groupLabel, seriesLabel, xLabel, yLabel, y2Label, sliceLabel, pieLabel, ringTotal, dataLabel3D,
                groupLabel3D, yLabel3D, seriesLabel3D});
}

bool containsPoint(const plat::Rect& rect, plat::Point point)
{
    // The right and bottom edges are excluded, so a rectangle from 7 to 14 holds 7 to 13.
    return point.x >= rect.left && point.x < rect.right && point.y >= rect.top && point.y < rect.bottom;
}

// Drawing the same frames a second time removes them.
void invertFrames(plat::Surface& surface, std::span<const plat::Rect> frames, plat::PenStyle style)
{
    // The surface is shared with the caller, so its settings are put back at the end.
    surface.save();
    // Difference with white gives 255 minus the old value: 200 becomes 55, and a second pass gives
    // 200 again. The pen must therefore stay white and the frames the same in both passes.
    surface.setMix(plat::Mix::difference);
    surface.setBackground(false, 0);
    surface.setPen({.style = style, .colour = plat::colourOf(255, 255, 255)});
    // Without a fill only the outlines are inverted.
    surface.setBrush({.style = plat::BrushStyle::hollow, .pattern = {}});
    for (const plat::Rect& frame : frames)
        surface.drawRectangle(frame);
    surface.restore();
}

// The attribute that marks a kind of effect, and its value. The rows are in the order in which effects are listed.
struct EffectMark {
    std::int32_t kind;
    ChartAttribute attribute;
    // The number that the attribute must equal for the effect to be present. Kinds 9 to 14 share
    // one attribute and differ only in this number, so an element has at most one of them.
    std::int32_t value = 1;
};
constexpr EffectMark effectMarks[] = {{0, ChartAttribute::effect0}, {1, ChartAttribute::effect1},
    {4, ChartAttribute::effect4}, {2, ChartAttribute::effect2}, {3, ChartAttribute::effect3},
    {5, ChartAttribute::effect5}, {6, ChartAttribute::effect6}, {7, ChartAttribute::effect7},
    {8, ChartAttribute::effect8}, {9, ChartAttribute::effectDirection, 32}, {10, ChartAttribute::effectDirection, 16},
    {11, ChartAttribute::effectDirection, 2}, {12, ChartAttribute::effectDirection, 1},
    {13, ChartAttribute::effectDirection, 8}, {14, ChartAttribute::effectDirection, 4}, {15, ChartAttribute::effect15}};

// A value of an effect, and the kinds that have it.
struct EffectValue {
    // A pointer to a member lets one loop read or write whichever field the row names.
    std::int32_t ChartEffectRecord::*member;
    ChartAttribute attribute;
    std::int32_t firstKind;
    std::int32_t lastKind;

    bool belongsTo(std::int32_t kind) const { return kind >= firstKind && kind <= lastKind; }
};
// Strength has two rows because kind 4 lies between the kinds that use it and has none itself.
constexpr EffectValue effectValues[] = {
    {&ChartEffectRecord::order, ChartAttribute::effectOrder, 0, 15},
    {&ChartEffectRecord::strength, ChartAttribute::effectStrength, 3, 3},
    {&ChartEffectRecord::path, ChartAttribute::effectPath, 4, 4},
    {&ChartEffectRecord::pathMode, ChartAttribute::effectPathMode, 4, 4},
    {&ChartEffectRecord::strength, ChartAttribute::effectStrength, 5, 15},
    {&ChartEffectRecord::start, ChartAttribute::effectStart, 5, 15},
    {&ChartEffectRecord::end, ChartAttribute::effectEnd, 5, 15},
    {&ChartEffectRecord::count, ChartAttribute::effectCount, 15, 15},
};

} // namespace

// The source is bound to the chart interface first, and m_chart keeps that binding until the
// editor is destroyed. The source must outlive the editor, as both it and its graph are held by
// reference.
DSChartEditor::DSChartEditor(DSChartInterface& charts, DSChartSource& source, const KTPort& port, const TwipRect& rect)
    : m_chart(charts.setChartSource(source))
    , m_source(source)
    , m_graph(source.getGraph())
{
    setPortAndRect(port, rect);
}

void DSChartEditor::setPortAndRect(const KTPort& port, const TwipRect& rect)
{
    // The transform is stored here, so this has to be called again when the port's mapping or the
    // chart's rectangle changes. The selection survives that, but the rectangles of a running drag
    // are still in the old device units.
    m_transform = port.getTransform();
    m_rect = rect;
}

plat::Rect DSChartEditor::toDevice(const TwipRect& rect) const
{
    return {m_transform.mapX(rect.left), m_transform.mapY(rect.top), m_transform.mapX(rect.right),
        m_transform.mapY(rect.bottom)};
}

// --- Selection

std::array<std::pair<plat::Rect, DSChartEditor::Edges>, 8> DSChartEditor::getHandles(const plat::Rect& bounds)
{
    // -1 is the left or top edge, 1 the opposite one and 0 the middle.
    const auto at = [&](int column, int row) {
        // For a left edge of 10 and a width of 100, columns -1, 0 and 1 give centres at 10, 60 and
        // 110.
        const plat::Point centre {
            bounds.left + bounds.width() * (column + 1) / 2, bounds.top + bounds.height() * (row + 1) / 2};
        // The extra 1 makes up for the excluded right and bottom edges, so a handle is 7 units
        // wide with its centre in the middle.
        return std::pair(plat::Rect {centre.x - handleReach, centre.y - handleReach, centre.x + handleReach + 1,
                             centre.y + handleReach + 1},
            Edges {column == -1, row == -1, column == 1, row == 1});
    };
    // Corners come first: where the handles of a small element overlap, findHandle takes the first
    // hit and so prefers a corner to a side.
    return {at(-1, -1), at(1, -1), at(-1, 1), at(1, 1), at(0, -1), at(1, 0), at(-1, 0), at(0, 1)};
}

std::optional<DSChartEditor::Handle> DSChartEditor::findHandle(plat::Point point) const
{
    // Elements selected earlier win where handles of several elements overlap.
    for (const ChartElement element : m_selection) {
        for (const auto& [handle, edges] : getHandles(getBounds(element))) {
            if (containsPoint(handle, point))
                return Handle {element, edges};
        }
    }
    return {};
}

ChartElement DSChartEditor::elementAtPoint(plat::Point point) const
{
    // Handles stick out beyond the bounds of their element, so they are tested before the bounds
    // are.
    if (const std::optional<Handle> handle = findHandle(point))
        return handle->element;
    // The whole chart is passed over here; otherwise, once selected, it would hide the elements
    // inside it from the search below.
    const auto selected = std::ranges::find_if(m_selection,
        [&](ChartElement element) { return element != ChartElement() && containsPoint(getBounds(element), point); });
    return selected != m_selection.end() ? *selected : m_chart->findElement(toTwips(point), m_rect);
}

ChartElement DSChartEditor::selectElement(ChartElement element)
{
    // The value `any` leaves the selection as it is. For other elements the old selection is gone
    // even if the new one isn't found.
    if (element != ChartElement(ChartObject::any))
        clearSelection();
    return addToSelection(element);
}

ChartElement DSChartEditor::addToSelection(ChartElement element)
{
    if (element == ChartElement(ChartObject::any))
        return element;
    // Empty bounds mean that the chart has no such element, and the default element, the whole
    // chart, is returned instead.
    if (m_chart->findBounds(element, m_rect) == TwipRect())
        return {};
    // A duplicate would have its handles inverted twice, which would make them vanish.
    if (std::ranges::count(m_selection, element) == 0)
        m_selection.push_back(element);
    return element;
}

void DSChartEditor::drawSelection(plat::Surface& surface) const
{
    // The whole chart gets no handles when it is the first element selected.
    if (m_selection.empty() || m_selection.front().object == ChartObject::chart)
        return;
    std::vector<plat::Rect> frames;
    for (const ChartElement element : m_selection) {
        for (const auto& [handle, edges] : getHandles(getBounds(element)))
            frames.push_back(handle);
    }
    invertFrames(surface, frames, plat::PenStyle::solid);
}

std::unique_ptr<ChartGraph> DSChartEditor::copyWithoutSelection() const
{
    const auto isEssential = [](ChartElement element) {
        return isAmong(element, {ChartObject::chart, ChartObject::plot});
    };
    // One chart or plot among the selected elements is enough to refuse the whole copy.
    if (std::ranges::any_of(m_selection, isEssential))
        return nullptr;
    std::unique_ptr<ChartGraph> copy = DSChartInterface::cloneGraph(m_graph);
    // The elements are only marked as removed, and only in the copy. With an empty selection the
    // copy is a plain one.
    for (const ChartElement element : m_selection)
        copy->set(ChartAttribute::isRemoved, true, element);
    return copy;
}

// --- Moving and resizing

DSChartEditor::Cursor DSChartEditor::getCursorForPoint(plat::Point point) const
{
    const std::optional<Handle> handle = findHandle(point);
    // A handle can only be found if something is selected, so front() has an element here. Handles
    // of the other selected elements show no cursor.
    if (!handle || handle->element != m_selection.front() || !isResizable(handle->element))
        return Cursor::none;
    const auto [left, top, right, bottom] = handle->edges;
    if (!left && !right)
        return Cursor::vertical;
    if (!top && !bottom)
        return Cursor::horizontal;
    // Only corners are left. At the top left both flags are true and at the bottom right both are
    // false, so these two fall; at the other two corners the flags differ.
    return left == top ? Cursor::falling : Cursor::rising;
}

bool DSChartEditor::beginDrag(plat::Point point)
{
    // Starting anew drops whatever remains of a drag that was never finished.
    m_drag = Drag();
    m_drag.from = point;
    if (const std::optional<Handle> handle = findHandle(point); !handle) {
        // Away from the handles all movable elements go together. The edges keep their defaults,
        // all true, which shifts a rectangle without changing its size.
        std::ranges::copy_if(m_selection, std::back_inserter(m_drag.elements), isMovable);
    } else if (isResizable(handle->element)) {
        // A handle resizes its own element only, however many are selected. If that element can't
        // be resized, the list stays empty and the drag doesn't start.
        m_drag.elements = {handle->element};
        m_drag.edges = handle->edges;
    }
    for (const ChartElement element : m_drag.elements)
        m_drag.rectangles.push_back(getBounds(element));
    m_drag.isActive = !m_drag.elements.empty();
    if (m_drag.isActive)
        m_drag.firstBounds = m_drag.rectangles.front();
    return m_drag.isActive;
}

void DSChartEditor::dragTo(plat::Point point, plat::Surface& surface)
{
    // The step counts from the previous accepted point, not from the start of the drag.
    const plat::Point step {point.x - m_drag.from.x, point.y - m_drag.from.y};
    if (!m_drag.isActive || std::max(std::abs(step.x), std::abs(step.y)) <= (m_drag.hasMoved ? 0 : deadZone))
        return;
    // The old frames must be inverted away before the rectangles change. On the first move there
    // are none yet.
    if (m_drag.hasMoved)
        invertFrames(surface, m_drag.rectangles, plat::PenStyle::dot);

    // A step that would take any rectangle out of the chart is left out, in that direction only.
    const plat::Rect frame = toDevice(m_rect);
    // Works on a copy and stores it only if every rectangle stays inside, so elements dragged
    // together keep their distances. With a frame from 0 to 200 and a right edge at 195, a step of
    // 10 gives 205 and x stays as it was, while y may still move.
    const auto move = [&](auto low, bool movesLow, auto high, bool movesHigh, std::int32_t distance) {
        std::vector<plat::Rect> rectangles = m_drag.rectangles;
        for (plat::Rect& rect : rectangles) {
            rect.*low += movesLow ? distance : 0;
            rect.*high += movesHigh ? distance : 0;
            // An edge can be pulled past the opposite one, so either may be the lower.
            if (std::min(rect.*low, rect.*high) < frame.*low || std::max(rect.*low, rect.*high) > frame.*high)
                return;
        }
        m_drag.rectangles = std::move(rectangles);
    };
    move(&plat::Rect::left, m_drag.edges.left, &plat::Rect::right, m_drag.edges.right, step.x);
    move(&plat::Rect::top, m_drag.edges.top, &plat::Rect::bottom, m_drag.edges.bottom, step.y);
    m_drag.from = point;
    m_drag.hasMoved = true;
    invertFrames(surface, m_drag.rectangles, plat::PenStyle::dot);
}

bool DSChartEditor::endDragFeedback(plat::Surface& surface)
{
    // Clearing the flag in the same step keeps a second call from drawing the frames again.
    if (std::exchange(m_drag.isActive, false) && m_drag.hasMoved)
        invertFrames(surface, m_drag.rectangles, plat::PenStyle::dot);
    // A drag back to the starting place counts as no move. The test of hasMoved comes first
    // because the list of rectangles is empty if no drag took place.
    return m_drag.hasMoved && m_drag.rectangles.front() != m_drag.firstBounds;
}

void DSChartEditor::moveElement(ChartElement element, const plat::Rect& rect)
{
    // Placement is stored relative to the chart's rectangle, so it doesn't depend on the port.
    // With a left edge of 1000 and a width of 4000, a position of 2000 becomes a quarter of
    // placementUnits.
    const TwipPoint a = toTwips({rect.left, rect.top}), b = toTwips({rect.right, rect.bottom});
    const auto x = [&](Twips at) {
        return std::round((at - m_rect.left) * ChartGraph::placementUnits / m_rect.width());
    };
    const auto y = [&](Twips at) {
        return std::round((at - m_rect.top) * ChartGraph::placementUnits / m_rect.height());
    };
    // Sorting the corners undoes a resize that pulled one edge past the other.
    m_graph.setNumbers(ChartAttribute::placement,
        {x(std::min(a.x, b.x)), y(std::min(a.y, b.y)), x(std::max(a.x, b.x)), y(std::max(a.y, b.y))}, element);
    // A legend placed by hand no longer belongs to a side, and both the graph and the source's
    // options have to say so.
    if (element.object == ChartObject::legend) {
        m_graph.set(ChartAttribute::legendSide, ChartLegendSide::custom);
        m_source.getOptions().legendPosition = RDLegendPosition::custom;
    }
}

void DSChartEditor::finishDrag()
{
    // Uses the last rectangles of the drag, so it must run before another beginDrag. If the
    // pointer never left the dead zone, the graph is untouched.
    for (std::size_t i = 0; i < m_drag.elements.size() && m_drag.hasMoved; ++i)
        moveElement(m_drag.elements[i], m_drag.rectangles[i]);
    m_drag = Drag();
}

// --- Data

std::optional<KTString> DSChartEditor::getElementLabel(ChartElement element) const
{
    using enum ChartObject;
    const DSChartValueGrid* grid = m_source.getValueGrid();
    if (!grid
        || !isAmong(element, {legendText, groupLabel, seriesLabel, sliceLabel, pieLabel, groupLabel3D, seriesLabel3D}))
        return {};
    // The label of a slice names its series, whichever pie it is in.
    const auto [row, column] =
        m_chart->mapElementToGrid(element.object == sliceLabel ? ChartElement(sliceLabel, element.series) : element);
    // A row takes precedence over a column. A negative index means that the element doesn't map to
    // one, and an index past the grid gives no label.
    if (row >= 0)
        return row < grid->getNRows() ? std::optional(grid->getRowLabel(row)) : std::nullopt;
    return column >= 0 && column < grid->getNColumns() ? std::optional(grid->getColumnLabel(column)) : std::nullopt;
}

std::optional<DSChartWindow> DSChartEditor::zoomToRectangle(const plat::Rect& rect)
{
    using enum ChartObject;
    clearSelection();
    // The picture is laid out from its own corner, so the offset of the chart's rectangle is taken
    // off.
    const auto inPicture = [&](plat::Point point) {
        const TwipPoint twips = toTwips(point);
        return ChartPoint {1.0 * twips.x - m_rect.left, 1.0 * twips.y - m_rect.top};
    };
    const ChartBox box =
        ChartBox::around(std::array {inPicture({rect.left, rect.top}), inPicture({rect.right, rect.bottom})});
    std::set<ChartElement> seen;
    std::vector<ChartElement> inside;
    for (const ChartItem& item : m_graph.getPicture({m_rect.width(), m_rect.height()}).items) {
        // An element may consist of several items. It counts once, as soon as one of them lies
        // wholly inside.
        if (item.element && box.contains(ChartBox::around(item.outline)) && seen.insert(*item.element).second)
            inside.push_back(*item.element);
    }

    const ChartSeries data(m_graph);
    // Reversed limits: the first element found replaces them, and a last group still at -1 means
    // that none was.
    ChartSeries::Place first {INT_MAX, INT_MAX}, last {-1, -1};
    for (const ChartElement element : inside) {
        if (element.group < 0 || !isAmong(element, {area, marker, groupLabel, seriesLabel, riser, slice}))
            continue;
        first.group = std::min<int>(first.group, element.group);
        last.group = std::max<int>(last.group, element.group);
        if (element.series >= 0) {
            first.series = std::min<int>(first.series, element.series);
            // An element without a series, such as a group label, stands for all series, unless an
            // earlier element has already set the range.
            last.series = std::max<int>(last.series, element.series);
        } else if (last.series < 0) {
            first.series = 0;
            last.series = data.seriesCount - 1;
        }
    }
    if (last.group < 0)
        return {};
    if (first.series == 0 && first.group == 0 && last.series == data.seriesCount - 1
        && last.group == data.groupCount - 1) {
        m_selection = std::move(inside);
        return {};
    }
    // Groups and series may map to rows or columns in either order, hence the sorting below. If
    // groups are columns, groups 2 to 4 of series 0 and 1 give rows 0 to 1 and columns 2 to 4.
    const ChartSeries::Cell a = data.toCell(first), b = data.toCell(last);
    return DSChartWindow {
        std::min(a.row, b.row), std::min(a.column, b.column), std::max(a.row, b.row), std::max(a.column, b.column)};
}

void DSChartEditor::drawScrolled(KTPort& port, std::int32_t columns)
{
    const DSChartWindow window = m_source.getDataWindow();
    // Both ends shift alike, so the number of columns stays: 3 to 7 scrolled by 2 becomes 5 to 9.
    // The graph holds the new data only after loadChartData.
    m_source.setDataWindow(
        {window.firstRow, window.firstColumn + columns, window.lastRow, window.lastColumn + columns});
    m_chart->loadChartData();
    m_chart->drawChart(port, m_rect);
    // Later hit tests go by the source's window, so the graph must match it again.
    m_source.setDataWindow(window);
    m_chart->loadChartData();
}

// --- Effects

std::vector<ChartEffectRecord> DSChartEditor::getElementEffects(ChartElement element) const
{
    std::vector<ChartEffectRecord> effects;
    for (const EffectMark& mark : effectMarks) {
        // The result follows the order of the table, not the order in which the effects were set.
        if (m_graph.getAs(mark.attribute, element) != mark.value)
            continue;
        ChartEffectRecord& effect = effects.emplace_back(ChartEffectRecord {mark.kind});
        for (const EffectValue& value : effectValues) {
            // Fields that the kind doesn't use keep the defaults of the record.
            if (value.belongsTo(mark.kind))
                effect.*value.member = m_graph.getAs(value.attribute, element);
        }
    }
    return effects;
}

void DSChartEditor::setElementEffects(ChartElement element, std::span<const ChartEffectRecord> effects)
{
    // Walls and lines can be addressed only through the selection.
    if (isAmong(element, {ChartObject::wall, ChartObject::line})
        && (m_selection.empty() || m_selection.front() != element))
        return;
    // The new list replaces the old one, so an empty list removes all effects. Only the marks are
    // cleared; other values may remain, but aren't read for a kind without its mark.
    for (const EffectMark& mark : effectMarks)
        m_graph.set(mark.attribute, 0, element);
    for (const ChartEffectRecord& effect : effects) {
        // A kind that isn't in the table sets nothing. Values are stored once for each element, so
        // if several effects share an attribute, such as the order, the last one decides it.
        if (const auto mark = std::ranges::find(effectMarks, effect.kind, &EffectMark::kind);
            mark != std::end(effectMarks))
            m_graph.set(mark->attribute, mark->value, element);
        for (const EffectValue& value : effectValues) {
            if (value.belongsTo(effect.kind))
                m_graph.set(value.attribute, effect.*value.member, element);
        }
    }
}

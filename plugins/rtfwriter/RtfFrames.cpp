#include "plugins/rtfwriter/RtfFrames.h"
#include "plugins/rtfwriter/RtfHighCells.h"

#include <numeric>
#include <ranges>

namespace rtf {
namespace {

bool reachesInto(const TwipRect& rect, const TwipRect& area)
{
    return rect.top < area.bottom - overlap && rect.bottom > area.top + overlap;
}

bool goThrough(std::span<const pages::Box> frames, const pages::Section& upper, const pages::Section& lower)
{
    return std::ranges::any_of(frames, [&](const pages::Box& frame) {
        return isSeen(frame) && reachesInto(frame.rect, upper.rect) && reachesInto(frame.rect, lower.rect);
    });
}

// A line across the page may have a section of its own, below or above the vertical lines that it meets.
bool meetInLine(std::span<const pages::Box> uprights, const pages::Section& upper, const pages::Section& lower)
{
    auto holdsLine = [](const pages::Section& section) {
        return section.rect.height() <= overlapOfNeighbours && section.objects.empty()
            && section.background == pages::noColour;
    };
    auto ends = [&](const pages::Box& upright) {
        return reachesInto(upright.rect, upper.rect) && lower.rect.top - upright.rect.bottom < overlapOfNeighbours;
    };
    auto begins = [&](const pages::Box& upright) {
        return reachesInto(upright.rect, lower.rect) && upright.rect.top - upper.rect.bottom < overlapOfNeighbours;
    };
    return (holdsLine(lower) && std::ranges::any_of(uprights, ends))
        || (holdsLine(upper) && std::ranges::any_of(uprights, begins));
}

// Whether a section may be a part of a cell, which has no other colours than its own.
bool canShareCell(const pages::Section* section)
{
    using enum pages::Section::Kind;
    return section->kind != pageHeader && section->kind != pageFooter && section->background == pages::noColour;
}

// The boxes and vertical lines that are drawn as borders of many cells. Other boxes are one cell.
std::vector<pages::Box> findFrames(Sections sections, const TwipRect& area, const Frames& all)
{
    std::vector<pages::Box> frames;
    for (const pages::Box& box : all.boxes | std::views::reverse) {
        auto isReached = [&](const pages::Section* section) { return reachesInto(box.rect, section->rect); };
        const auto reached = std::ranges::count_if(sections, isReached);
        auto meets = [&](const pages::Box& upright) { return !box.rect.intersectionWith(upright.rect).isEmpty(); };
        const bool isLong = reached > 1 || box.rect.bottom > area.bottom + overlapOfNeighbours;
        if (isSeen(box) && reached > 0 && (isLong || std::ranges::any_of(all.uprights, meets)))
            frames.push_back(box);
    }
    auto isHere = [&](const pages::Box& frame) { return reachesInto(frame.rect, area); };
    std::ranges::copy_if(all.uprights, std::back_inserter(frames), isHere);
    if (!frames.empty())
        std::ranges::copy_if(all.shades, std::back_inserter(frames), isHere);
    std::ranges::stable_sort(frames, std::greater(), getSize);
    return frames;
}

bool isCrossed(const Item& item, Twips edge, Twips TwipRect::*start, Twips TwipRect::*end, Twips mostOverlap)
{
    const TwipRect place = getSeenPlace(item);
    return place.*start + mostOverlap < edge && place.*end - mostOverlap > edge;
}

// Returns the items whose middle lies between an edge and the next one. What lies outside of all edges belongs to the
// nearest.
Items findBetween(
    const Items& items, std::span<const Twips> edges, std::size_t index, Twips TwipRect::*start, Twips TwipRect::*end)
{
    Items found(items.get_allocator());
    std::ranges::copy_if(items, std::back_inserter(found), [&](const Item& item) {
        const TwipRect place = getSeenPlace(item);
        const Twips middle = std::midpoint(place.*start, place.*end);
        return (middle >= edges[index] || index == 0) && (middle < edges[index + 1] || index + 2 == edges.size());
    });
    return found;
}

using HighCells = std::vector<HighCell*>;

// Cuts a row at vertical lines, but not through a text.
std::vector<Flow::Part> cutAtFrames(const Items& items, const TwipRect& row, const TwipRect& area,
    std::span<const pages::Box> frames, const HighCells& highCells)
{
    std::vector<Twips> edges {area.left, area.right};
    for (const HighCell* high : highCells) {
        for (const Twips edge : {high->rect.left, high->rect.right}) {
            if (std::ranges::find(edges, edge) == edges.end())
                edges.push_back(edge);
        }
    }
    auto addEdge = [&](Twips edge) {
        auto isNear = [&](Twips other) { return std::abs(edge - other) < narrowestCell; };
        auto isInWay = [&](const Item& item) {
            return isCrossed(item, edge, &TwipRect::left, &TwipRect::right, overlapOfNeighbours);
        };
        auto cutsCell = [&](const HighCell* high) { return edge > high->rect.left && edge < high->rect.right; };
        if (edges.size() < mostCells && edge > area.left && edge < area.right && std::ranges::none_of(edges, isNear)
            && std::ranges::none_of(items, isInWay) && std::ranges::none_of(highCells, cutsCell))
            edges.push_back(edge);
    };
    for (const pages::Box& frame : frames) {
        const TwipRect& rect = frame.rect;
        const bool isAcross = rect.top == rect.bottom;
        if (!isAcross && (rect.top >= row.bottom || rect.bottom <= row.top)) // It only touches the row.
            continue;
        addEdge(rect.left);
        addEdge(rect.right);
    }
    std::ranges::sort(edges);

    std::vector<Flow::Part> parts;
    for (std::size_t i = 0; i + 1 < edges.size(); ++i)
        parts.push_back({edges[i], findBetween(items, edges, i, &TwipRect::left, &TwipRect::right)});
    for (HighCell* high : highCells)
        std::ranges::find(parts, high->rect.left, &Flow::Part::left)->high = high;
    // High cells have all their items. What reaches into them here, such as a box, stands in the cell beside them.
    auto beside = std::ranges::find(parts, nullptr, &Flow::Part::high);
    for (auto part = parts.begin(); part != parts.end() && beside != parts.end(); ++part) {
        if (part->high)
            std::ranges::move(std::exchange(part->items, {}), std::back_inserter(beside->items));
        else
            beside = part;
    }
    return parts;
}

// Writes a table row whose cells have the frames as their borders. Where texts side by side need cells of their own,
// each line of texts is a row.
void addFramedRows(Flow& flow, const Items& items, const TwipRect& band, pages::Colour colour,
    std::span<const pages::Box> frames, const HighCells& highCells)
{
    using Part = Flow::Part;
    std::vector<Part> parts = cutAtFrames(items, band, flow.getArea(), frames, highCells);
    if (std::ranges::all_of(parts, fitOneCell, &Part::items))
        return flow.addFramedRow(std::move(parts), band, colour, frames);

    const Bands rows = cutIntoRows(Items(items, items.get_allocator()));
    if (rows.size() > 1) {
        TwipRect place = band;
        for (std::size_t i = 0; i < rows.size(); ++i, place.top = place.bottom) {
            if (i + 1 < rows.size())
                place.bottom = std::clamp(getBounds(rows[i + 1]).top, place.top, band.bottom);
            else
                place.bottom = band.bottom;
            addFramedRows(flow, rows[i], place, colour, frames, highCells);
        }
        return;
    }
    if (!rows.empty()) // Lines that cross a text were dropped.
        parts = cutAtFrames(rows[0], band, flow.getArea(), frames, highCells);
    std::vector<Part> cells;
    for (Part& part : parts) {
        if (part.high) {
            cells.push_back(std::move(part));
            continue;
        }
        // Lines without texts have no columns. They become a table within the cell.
        const bool isOneCell = fitOneCell(part.items) || std::ranges::all_of(part.items, &Item::isLine);
        Bands columns(items.get_allocator());
        if (isOneCell)
            columns.push_back(std::move(part.items));
        else
            columns = cutIntoColumns(std::move(part.items));
        bool isTable = false;
        for (Items& column : columns) {
            const bool isFirst = &column == &columns.front();
            const bool wasTable = std::exchange(isTable, !isOneCell && !fitOneCell(column));
            if (wasTable && isTable && doTouch(cells.back().items, column)) { // Two tables would show two lines there.
                cells.back().items.insert(cells.back().items.end(), column.begin(), column.end());
                continue;
            }
            const Twips left =
                isFirst ? part.left : std::max(getBounds(column).left, cells.back().left + narrowestCell);
            cells.push_back({left, std::move(column)});
        }
    }
    flow.addFramedRow(std::move(cells), band, colour, frames);
}

// Moves an edge to where it crosses no text, unless that is far away.
bool avoidTexts(Twips& edge, const Items& items, Twips TwipRect::*start, Twips TwipRect::*end)
{
    constexpr Twips farthest = 400;
    Twips moved = edge;
    auto isInWay = [&](const Item& item) {
        return item.object && !isStrip(item) && isCrossed(item, moved, start, end, overlap);
    };
    if (const auto crossed = std::ranges::find_if(items, isInWay); crossed != items.end()) {
        const TwipRect place = getSeenPlace(*crossed);
        moved = moved - place.*start < place.*end - moved ? place.*start : place.*end;
        if (std::abs(moved - edge) > farthest || std::ranges::any_of(items, isInWay))
            return false;
    }
    edge = moved;
    return true;
}

// A line through a text would cut it into two cells. One that can't avoid that at its ends is dropped.
void avoidTexts(std::vector<pages::Box>& frames, const Items& items)
{
    std::erase_if(frames, [&](pages::Box& frame) {
        TwipRect& rect = frame.rect;
        if (!avoidTexts(rect.top, items, &TwipRect::top, &TwipRect::bottom)
            || !avoidTexts(rect.bottom, items, &TwipRect::top, &TwipRect::bottom) || rect.top >= rect.bottom)
            return true;
        const bool isUpright = frame.border.left != vxLSNoLine && frame.border.right == vxLSNoLine;
        if (isUpright) // It ends above a text that it crosses, and goes on below it.
            return false;
        Items beside(items.get_allocator());
        std::ranges::copy_if(
            items, std::back_inserter(beside), [&](const Item& item) { return reachesInto(item.rect, rect); });
        avoidTexts(rect.left, beside, &TwipRect::left, &TwipRect::right);
        avoidTexts(rect.right, beside, &TwipRect::left, &TwipRect::right);
        return false;
    });
}

// Whether a line across the page can be a border as well. One to sign on has texts around it, and meets no frame.
bool meetsFrame(const Item& line, std::span<const pages::Box> frames)
{
    const TwipRect& rect = line.rect;
    return std::ranges::any_of(frames, [&](const pages::Box& frame) {
        auto isReached = [&](Twips edge) { return edge >= rect.left - overlap && edge <= rect.right + overlap; };
        return frame.rect.top <= rect.top + overlapOfNeighbours && frame.rect.bottom >= rect.top - overlapOfNeighbours
            && (isReached(frame.rect.left) || isReached(frame.rect.right));
    });
}

// Takes those lines across the page that can be borders as well, since they meet the frames.
std::vector<pages::Box> takeLinesAcross(Items& items, std::span<const pages::Box> frames)
{
    const Items all(items);
    const auto lines = std::ranges::stable_partition(items, [&](const Item& item) {
        Twips top = item.rect.top;
        return !item.isLine() || !meetsFrame(item, frames) || !avoidTexts(top, all, &TwipRect::top, &TwipRect::bottom)
            || item.rect.top - top > overlap || top - item.rect.top > overlapOfNeighbours;
    });
    std::vector<pages::Box> across;
    std::ranges::transform(lines, std::back_inserter(across), &Item::box);
    items.erase(lines.begin(), lines.end());
    return across;
}

// Returns the lines between rows, as far as they go. The sides of frames may end there, too.
std::vector<TwipRect> findRowEnds(const Items& items, std::span<const pages::Box> frames)
{
    std::vector<TwipRect> ends;
    for (const auto& [left, top, right, bottom] : frames | std::views::transform(&pages::Box::rect)) {
        ends.push_back({left, top, right, top});
        ends.push_back({left, bottom, right, bottom});
    }
    for (const Item& line : items | std::views::filter(&Item::isLine)) {
        if (meetsFrame(line, frames))
            ends.push_back(line.rect);
    }
    return ends;
}

bool isFramed(Twips top, std::span<const pages::Box> frames)
{
    return std::ranges::any_of(
        frames, [&](const pages::Box& frame) { return frame.rect.top <= top && frame.rect.bottom > top; });
}

// Where a line lies a little below a coloured row, the colour goes on to it. Otherwise the line would move up.
void extendColours(std::vector<pages::Box>& frames, std::span<const pages::Box> across)
{
    for (pages::Box& frame : frames) {
        const TwipRect rect = frame.rect;
        for (const pages::Box& line : across) {
            const Twips distance = line.rect.top - rect.bottom;
            if (!frame.hasLines() && distance > 0 && distance <= overlapOfNeighbours && line.rect.left < rect.right
                && line.rect.right > rect.left)
                frame.rect.bottom = line.rect.top;
        }
    }
}

// A frame that ends a little above the next one, or above the end of its section, keeps that distance.
void addGaps(Edges& edges, std::span<const pages::Box> frames, Twips end)
{
    constexpr Twips least = 60;
    for (const pages::Box& upper : frames) {
        const TwipRect& rect = upper.rect;
        auto isNear = [&](Twips below) {
            return below - rect.bottom >= least && below - rect.bottom <= overlapOfNeighbours;
        };
        if (upper.border.bottom == vxLSNoLine)
            continue;
        if (isNear(end))
            edges.add(end);
        for (const pages::Box& lower : frames) {
            if (lower.border.top != vxLSNoLine && isNear(lower.rect.top) && lower.rect.left < rect.right
                && lower.rect.right > rect.left)
                edges.add(lower.rect.top);
        }
    }
}

// Returns where the rows begin and end, and moves all lines there. Those across the page are added to the frames.
std::vector<Twips> alignToRows(Sections sections, std::vector<pages::Box>& frames, std::vector<pages::Box> across)
{
    extendColours(frames, across);
    std::vector<TwipRect> places;
    std::ranges::transform(sections, std::back_inserter(places), &pages::Section::rect);
    std::ranges::transform(frames, std::back_inserter(places), &pages::Box::rect);
    std::ranges::transform(across, std::back_inserter(places), &pages::Box::rect);
    Edges edges(places, &TwipRect::top, &TwipRect::bottom);
    const Twips end = std::ranges::max(places, {}, &TwipRect::bottom).bottom;
    addGaps(edges, frames, end);
    std::vector<Twips> ends;
    for (std::size_t i = 0; i < edges.getCount(); ++i)
        ends.push_back(edges[i]);
    ends.back() = end; // so that the next table can touch this one
    for (pages::Box& frame : frames) {
        frame.rect.top = ends[edges.findNearest(frame.rect.top)];
        frame.rect.bottom = ends[edges.findNearest(frame.rect.bottom)];
    }
    const auto drawn = std::span(places).last(across.size());
    for (pages::Box& line : across) {
        const std::size_t edge = edges.findNearest(line.rect.top);
        auto isSecondLine = [&](const TwipRect& other) { // such as below a total
            return (other.top > line.rect.bottom || other.bottom < line.rect.top)
                && std::abs(other.left - line.rect.left) < narrowestCell
                && std::abs(other.right - line.rect.right) < narrowestCell && edges.findNearest(other.top) == edge;
        };
        if (line.border.top == vxLSSingleLine && std::ranges::any_of(drawn, isSecondLine))
            line.border.top = vxLSDoubleLine;
        line.rect.top = line.rect.bottom = ends[edge];
        if (!isFramed(line.rect.top, frames)) // It ends the row above.
            line.border.bottom = std::exchange(line.border.top, vxLSNoLine);
    }
    frames.insert(frames.end(), across.begin(), across.end());
    return ends;
}

// Returns where lists begin that stand side by side with uneven lines: a frame of one would cut a text of another.
std::vector<Twips> findUnevenLists(
    const Items& items, std::span<const pages::Box> frames, std::span<const pages::Box> cells)
{
    std::vector<TwipRect> places;
    std::ranges::transform(items, std::back_inserter(places), getSeenPlace);
    for (const std::span<const pages::Box> boxes : {frames, cells})
        std::ranges::transform(boxes, std::back_inserter(places), &pages::Box::rect);
    std::ranges::sort(places, {}, &TwipRect::left);
    std::vector<Twips> lists;
    Twips reach = 0;
    for (const TwipRect& place : places) {
        if (lists.empty() || place.left - reach >= narrowestCell)
            lists.push_back(place.left);
        reach = std::max(reach, place.right);
    }
    auto findList = [&](const TwipRect& place) { return std::ranges::upper_bound(lists, place.left) - lists.begin(); };
    std::vector<bool> haveTexts(lists.size() + 1);
    for (const Item& item : items)
        haveTexts[static_cast<std::size_t>(findList(getSeenPlace(item)))] = true;
    auto cutsOtherList = [&](const TwipRect& place) {
        auto isCut = [&](const TwipRect& other) {
            auto isAcross = [&](Twips edge) { return other.top + overlap < edge && other.bottom - overlap > edge; };
            return (isAcross(place.top) || isAcross(place.bottom)) && findList(other) != findList(place);
        };
        auto isTextCut = [&](const Item& item) { return item.object && isCut(getSeenPlace(item)); };
        return haveTexts[static_cast<std::size_t>(findList(place))]
            && (std::ranges::any_of(items, isTextCut) || std::ranges::any_of(cells, isCut, &pages::Box::rect));
    };
    auto cutsAsRow = [&](const Item& item) { // A line between the rows of one table may go through those of another.
        return item.isLine() && meetsFrame(item, frames) && cutsOtherList(item.rect);
    };
    const bool areUneven = lists.size() <= mostCells
        && (std::ranges::any_of(frames, cutsOtherList, &pages::Box::rect) || std::ranges::any_of(items, cutsAsRow));
    return areUneven ? lists : std::vector<Twips>();
}

// Returns the section that fills most of a row. Lines that aren't quite at its edge make it reach into another one.
const pages::Section* findSection(Sections sections, const TwipRect& row)
{
    const pages::Section* found = nullptr;
    Twips most = 0;
    for (const pages::Section* section : sections) {
        const Twips common = std::min(section->rect.bottom, row.bottom) - std::max(section->rect.top, row.top);
        if (reachesInto(section->rect, row) && common > most) {
            found = section;
            most = common;
        }
    }
    return found;
}

// What lies in a section whose lists have uneven lines. Each list gets a cell; in common rows, it would move the lines
// of the others.
struct UnevenLists {
    const pages::Section* section;
    std::vector<Twips> starts;
    Items items;
    Frames frames;
};

// Takes them out of the items and the frames if their section is a row of its own.
std::vector<UnevenLists> takeUnevenLists(Sections sections, Items& items, std::vector<pages::Box>& frames,
    std::span<const pages::Box> inRows, const Frames& around)
{
    std::vector<UnevenLists> found;
    for (const pages::Section* section : sections) {
        const TwipRect& area = section->rect;
        auto isInside = [&](const TwipRect& place) {
            return place.top >= area.top - overlap && place.bottom <= area.bottom + overlap;
        };
        auto isFrameInside = [&](const pages::Box& frame) { return isInside(frame.rect); };
        auto isItemInside = [&](const Item& item) { return isInside(getSeenPlace(item)); };
        auto endsHere = [&](const pages::Box& frame) {
            return !isFrameInside(frame) && reachesInto(frame.rect, area)
                && (frame.rect.top > area.top + overlap || frame.rect.bottom < area.bottom - overlap);
        };
        UnevenLists lists {section, {}, {}, {}};
        std::ranges::copy_if(items, std::back_inserter(lists.items), isItemInside);
        std::vector<pages::Box> inner, cells;
        std::ranges::copy_if(frames, std::back_inserter(inner), isFrameInside);
        std::ranges::copy_if(inRows, std::back_inserter(cells),
            [&](const pages::Box& box) { return box.hasLines() && isFrameInside(box); });
        lists.starts = findUnevenLists(lists.items, inner, cells);
        for (std::size_t i = 1; i < lists.starts.size(); ++i) { // The colour behind a heading begins before its text.
            for (const pages::Box& box : around.boxes) {
                if (isFrameInside(box) && box.rect.left > lists.starts[i - 1] && box.rect.right > lists.starts[i])
                    lists.starts[i] = std::min(lists.starts[i], box.rect.left);
            }
        }
        auto liesOver = [&](const pages::Section* other) { return other != section && reachesInto(other->rect, area); };
        const bool isRow = area.height() > 2 * overlapOfNeighbours && std::ranges::none_of(frames, endsHere);
        if (lists.starts.empty() || !isRow || std::ranges::any_of(sections, liesOver))
            continue;
        lists.frames = around;
        for (auto* boxes : {&lists.frames.boxes, &lists.frames.uprights, &lists.frames.shades})
            std::erase_if(*boxes, std::not_fn(isFrameInside));
        std::erase_if(items, isItemInside);
        std::erase_if(frames, isFrameInside);
        found.push_back(std::move(lists));
    }
    return found;
}

void addLists(
    Flow& flow, const UnevenLists& lists, const TwipRect& band, std::span<const pages::Box> frames, PageEnd end)
{
    const std::vector<Twips>& starts = lists.starts;
    std::vector<Flow::Part> cells;
    for (std::size_t i = 0; i < starts.size(); ++i) {
        auto isOutside = [&starts, i](const TwipRect& place) {
            return place.left < starts[i] || (i + 1 < starts.size() && place.left >= starts[i + 1]);
        };
        auto fill = [&lists, end, isOutside](Flow& cell) {
            Items items(lists.items);
            std::erase_if(items, [&](const Item& item) { return isOutside(getSeenPlace(item)); });
            Frames inList(lists.frames);
            for (auto* boxes : {&inList.boxes, &inList.uprights, &inList.shades})
                std::erase_if(*boxes, [&](const pages::Box& box) { return isOutside(box.rect); });
            const TwipRect& rows = lists.section->rect;
            const TwipRect area {cell.getArea().left, rows.top, cell.getArea().right, rows.bottom};
            addSections(cell, std::array {lists.section}, area, std::move(items), inList, end);
        };
        cells.push_back({i == 0 ? flow.getArea().left : starts[i], {}, fill});
    }
    flow.addFramedRow(std::move(cells), band, lists.section->background, frames);
}

} // namespace

bool areJoined(const Frames& frames, Sections sections, const pages::Section& next)
{
    const pages::Section& last = *sections.back();
    auto standsBeside = [&](const pages::Section* section) { // such as a photo, or the heading of a group
        return section->underlays && section->rect.bottom - next.rect.top > overlapOfNeighbours
            && section->background == pages::noColour && next.background == pages::noColour;
    };
    return std::ranges::any_of(sections, standsBeside) || goThrough(frames.uprights, last, next)
        || goThrough(frames.boxes, last, next) || (sections.size() == 1 && meetInLine(frames.uprights, last, next));
}

// The lines of a table are the borders of its cells. So the page is cut into rows wherever one of them begins or ends.
static bool addFramedSections(
    Flow& flow, Sections sections, const TwipRect& area, const Items& all, const Frames& around, PageEnd end)
{
    std::vector<pages::Box> frames = findFrames(sections, area, around);
    if (frames.empty())
        return false;
    constexpr std::size_t mostSteps = 2'000'000; // a damaged report may draw thousands of lines beside as many texts
    const auto lineCount = static_cast<std::size_t>(std::ranges::count_if(all, &Item::isLine));
    if ((frames.size() + sections.size() + lineCount) * (around.boxes.size() + frames.size() + all.size()) > mostSteps)
        return false;
    std::vector<pages::Box> inRows;
    std::ranges::copy_if(around.boxes, std::back_inserter(inRows),
        [&](const pages::Box& box) { return std::ranges::find(frames, box.rect, &pages::Box::rect) == frames.end(); });
    Items items(all);
    const std::vector<UnevenLists> uneven = takeUnevenLists(sections, items, frames, inRows, around);
    std::vector<HighCell> high;
    if (uneven.empty())
        high = takeHighItems(items, inRows, findRowEnds(items, frames));
    avoidTexts(frames, items);
    if (frames.empty() && uneven.empty() && std::ranges::all_of(sections, canShareCell))
        return false;
    const std::vector<Twips> ends = alignToRows(sections, frames, takeLinesAcross(items, frames));
    if (ends.size() < 2)
        return false;
    high = makeHighCells(std::move(high), items, flow.getArea(), ends, frames);
    for (std::size_t row = 0; row + 1 < ends.size(); ++row) {
        TwipRect band {0, ends[row], flow.getArea().right, ends[row + 1]};
        Items texts = findBetween(items, ends, row, &TwipRect::top, &TwipRect::bottom);
        const pages::Section* const section = findSection(sections, band);
        const pages::Colour colour = section ? section->background : pages::noColour;
        if (!section && end == PageEnd::open) // The next page follows at once.
            flow.skipTo(band.top = band.bottom - overlap);
        HighCells highHere;
        TwipRect reached = band;
        for (HighCell& cell : high) {
            if (cell.rect.top < band.bottom && cell.rect.bottom > band.top) {
                highHere.push_back(&cell);
                reached = reached.unionWith(cell.rect);
            }
        }
        std::vector<pages::Box> here;
        std::ranges::copy_if(frames, std::back_inserter(here), [&](const pages::Box& frame) {
            return frame.rect.top <= reached.bottom && frame.rect.bottom >= reached.top;
        });
        std::vector<pages::Box> boxes(inRows);
        auto isShade = [&](const pages::Box& frame) {
            return !frame.hasLines() && frame.rect.top <= band.top && frame.rect.bottom > band.top;
        };
        if (std::ranges::any_of(here, isShade)) // Then the cells have the colours of the subreport.
            std::erase_if(texts, isStrip);
        if (isFramed(band.top, here)) // A subreport's frame that isn't seen would cross the lines.
            std::erase_if(boxes, std::not_fn(&pages::Box::isVisible));
        std::deque<Items> joined;
        joinItemsInBoxes(boxes, around, band, colour, texts, joined);
        for (HighCell* cell : highHere) {
            if (!cell->isBegun)
                joinItemsInBoxes(boxes, around, cell->rect, colour, cell->items, joined);
        }
        const auto lists = std::ranges::find(uneven, section, &UnevenLists::section);
        if (lists != uneven.end())
            addLists(flow, *lists, band, here, end);
        else if (isFramed(band.top, here) || !highHere.empty() || (texts.empty() && colour != pages::noColour))
            addFramedRows(flow, texts, band, colour, here, highHere);
        else
            flow.addRows(std::move(texts), band, colour);
    }
    return true;
}

void addSections(Flow& flow, Sections sections, const TwipRect& area, Items items, const Frames& frames, PageEnd end)
{
    if (addFramedSections(flow, sections, area, items, frames, end))
        return;
    const pages::Section& first = *sections.front();
    std::deque<Items> joined;
    joinItemsInBoxes(frames.boxes, frames, area, first.background, items, joined);
    if (!items.empty())
        return flow.addRows(std::move(items), area, first.background);
    for (const pages::Section* strip : sections)
        flow.addStrip(strip->rect, strip->background);
}

} // namespace rtf

#include "plugins/rtfwriter/RtfHighCells.h"

#include <numeric>
#include <ranges>

namespace rtf {

std::vector<HighCell> takeHighItems(Items& items, std::span<const pages::Box> boxes, std::span<const TwipRect> ends)
{
    constexpr std::size_t most = 200; // of a page; a damaged report may pile up many more
    auto isHigh = [&](const TwipRect& place) {
        auto isBeside = [&](const TwipRect& end) {
            return end.top > place.top + overlapOfNeighbours && end.top < place.bottom - overlapOfNeighbours;
        };
        auto goesThrough = [&](const TwipRect& end) {
            return isBeside(end) && end.left < place.right - overlap && end.right > place.left + overlap;
        };
        return std::ranges::any_of(ends, isBeside) && std::ranges::none_of(ends, goesThrough);
    };
    std::vector<HighCell> taken;
    for (const pages::Box& box : boxes | std::views::reverse) {
        if (taken.size() == most || !box.isVisible() || !isHigh(box.rect) || isCrossed(box.rect, items))
            continue;
        const auto inside = std::ranges::stable_partition(items,
            [&](const Item& item) { return !item.object || getSeenPlace(item).intersectionWith(box.rect).isEmpty(); });
        taken.push_back({box.rect, Items(inside.begin(), inside.end())});
        items.erase(inside.begin(), inside.end());
    }
    std::erase_if(items, [&](const Item& item) {
        if (taken.size() == most || !item.object || isStrip(item) || !isHigh(getSeenPlace(item)))
            return false;
        taken.push_back({getSeenPlace(item), {item}});
        return true;
    });
    return taken;
}

// Returns the cell around something high. It reaches to the next lines that are as high, unless there are lower ones
// between them.
static TwipRect findCell(
    const TwipRect& place, const TwipRect& area, std::span<const Twips> rows, std::span<const pages::Box> frames)
{
    TwipRect cell {area.left, rows.front(), area.right, rows.back()};
    for (const Twips end : rows) {
        if (end <= place.top + overlap)
            cell.top = std::max(cell.top, end);
        else if (end >= place.bottom - overlap)
            cell.bottom = std::min(cell.bottom, end);
    }
    auto isBeside = [&](const TwipRect& rect) { return rect.top < cell.bottom && rect.bottom > cell.top; };
    auto isLower = [&](const TwipRect& rect) {
        return rect.top < rect.bottom && (rect.top > cell.top || rect.bottom < cell.bottom);
    };
    for (const bool areLower : {false, true}) {
        const TwipRect widest = cell;
        for (const pages::Box& frame : frames) {
            const TwipRect& rect = frame.rect;
            if (!isBeside(rect) || isLower(rect) != areLower)
                continue;
            const bool isUpright = rect.width() < narrowestCell; // The cells at both its sides meet at its left edge.
            for (const Twips edge : {rect.left, isUpright ? rect.left : rect.right}) {
                if (edge <= place.left + overlap && edge >= widest.left)
                    cell.left = std::max(cell.left, areLower ? place.left : edge);
                else if (edge >= place.right - overlap && edge <= widest.right)
                    cell.right = std::min(cell.right, areLower ? place.right : edge);
            }
        }
    }
    return cell;
}

// Rows have no narrow cells.
static void alignSides(TwipRect& cell, const TwipRect& area, std::span<const HighCell> others)
{
    for (Twips* side : {&cell.left, &cell.right}) {
        auto alignTo = [&](const TwipRect& other) {
            for (const Twips edge : {other.left, other.right})
                *side = std::abs(*side - edge) < narrowestCell ? edge : *side;
        };
        alignTo(area);
        std::ranges::for_each(others, alignTo, &HighCell::rect);
    }
}

std::vector<HighCell> makeHighCells(std::vector<HighCell> high, Items& items, const TwipRect& area,
    std::span<const Twips> rows, std::span<const pages::Box> frames)
{
    constexpr std::ptrdiff_t mostBeside = mostCells / 4;
    std::vector<HighCell> cells;
    for (HighCell& cell : high) {
        TwipRect& rect = cell.rect;
        rect = findCell(rect, area, rows, frames);
        alignSides(rect, area, cells);
        auto isInside = [&](Twips end) { return end > rect.top && end < rect.bottom; };
        auto isBeside = [&](const HighCell& other) {
            return other.rect.top < rect.bottom && other.rect.bottom > rect.top;
        };
        if (rect.isEmpty() || std::ranges::none_of(rows, isInside)
            || std::ranges::count_if(cells, isBeside) >= mostBeside) {
            items.insert(items.end(), cell.items.begin(), cell.items.end());
            continue;
        }
        for (std::size_t i = 0; i < cells.size();) {
            if (cells[i].rect.intersectionWith(rect).isEmpty()) {
                ++i;
                continue;
            }
            rect = rect.unionWith(cells[i].rect);
            cell.items.insert(cell.items.end(), cells[i].items.begin(), cells[i].items.end());
            cells.erase(cells.begin() + static_cast<std::ptrdiff_t>(i));
            i = 0;
        }
        cells.push_back(std::move(cell));
    }
    for (HighCell& cell : cells) {
        const TwipRect& rect = cell.rect;
        const auto inside = std::ranges::stable_partition(items, [&](const Item& item) {
            const TwipRect place = getSeenPlace(item);
            const Twips x = std::midpoint(place.left, place.right), y = std::midpoint(place.top, place.bottom);
            return x < rect.left || x >= rect.right || y < rect.top || y >= rect.bottom;
        });
        cell.items.insert(cell.items.end(), inside.begin(), inside.end());
        items.erase(inside.begin(), inside.end());
    }
    return cells;
}

} // namespace rtf

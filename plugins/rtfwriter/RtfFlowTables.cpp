// The tables of a flow. A grid becomes one, and a box a cell around what lies in it.

#include "plugins/rtfwriter/RtfFlow.h"

#include <ranges>

namespace rtf {

static std::string startRow(Twips left, Twips height)
{
    return "\\trowd\\ltrrow\\trgaph0" + word("trleft", left) + word("trrh", height);
}

// A cell shows the border and the background of an object that has it to itself.
static pages::Box getCellBox(const Items& column)
{
    const Item& item = column[0];
    pages::Box box = column.size() == 1 && !item.isLine() ? item.box : pages::Box();
    if (box.border.background == pages::noColour)
        box.border.background = item.shading;
    return box;
}

std::string Flow::writeCellFormat(const Items& column)
{
    const Item& item = column[0];
    const pages::Box box = getCellBox(column);
    const pages::Border& border = box.border;
    const pages::Colour shading = border.background;
    const std::uint16_t rotation = column.size() == 1 && item.object ? item.object->rotation : 0;
    const char* direction = rotation == 90 ? "\\cltxbtlr" : rotation == 270 ? "\\cltxtbrl" : "";
    return direction + writeBorder(box, "\\clbrdrt", border.top) + writeBorder(box, "\\clbrdrl", border.left)
        + writeBorder(box, "\\clbrdrb", border.bottom) + writeBorder(box, "\\clbrdrr", border.right)
        + (shading == pages::noColour ? "" : word("clcbpat", m_tables.numberOf(shading)));
}

// Adds the format of the cell, whose edges all get the look of the grid's first line, and its text to the others.
void Flow::addGridCell(
    const pages::Grid& grid, const pages::Grid::Cell& cell, std::string& definition, std::string& texts)
{
    pages::Box box;
    if (!grid.lines.empty()) {
        box = getBox(grid.lines.front());
        pages::Border& lines = box.border;
        lines.left = lines.right = lines.top = lines.bottom = std::max(lines.top, lines.left);
    }
    definition += writeCellFormat({{.box = box, .shading = cell.background}});
    Items items;
    for (const pages::Object& object : cell.objects) {
        if (object.isVisible)
            items.push_back({object.contentRect, &object, getBox(object)});
    }
    Flow flow(m_tables, Place::cell, m_depth + 1, cell.rect, texts, cell.background);
    flow.addRows(std::move(items));
    flow.endCell();
}

// A row of the table begins wherever a cell does. Cells that reach further down are merged.
void Flow::addGrid(const pages::Grid& grid)
{
    std::map<Twips, std::vector<const pages::Grid::Cell*>> rows;
    for (const pages::Grid::Cell& cell : grid.cells)
        rows[cell.rect.top];
    for (const pages::Grid::Cell& cell : grid.cells) {
        for (auto row = rows.find(cell.rect.top); row != rows.end() && row->first < cell.rect.bottom; ++row)
            row->second.push_back(&cell);
    }
    std::erase_if(rows, [](const auto& row) { return row.second.empty(); });
    if (rows.empty())
        return;
    beginTableAt(std::max(rows.begin()->first, m_top + 1)); // or it would join a table before it
    closeParagraph();
    const Twips left = std::ranges::min(grid.cells | std::views::transform([](auto& cell) { return cell.rect.left; }));
    for (auto row = rows.begin(); row != rows.end(); ++row) {
        auto& [top, cells] = *row;
        std::ranges::sort(cells, {}, [](const pages::Grid::Cell* cell) { return cell->rect.left; });
        const Twips bottom = std::next(row) != rows.end() ? std::next(row)->first : cells.back()->rect.bottom;
        addGridRow(grid, cells, {left, top, cells.back()->rect.right, bottom});
    }
    --m_top; // or a table behind it would join this one
}

void Flow::addGridRow(const pages::Grid& grid, const std::vector<const pages::Grid::Cell*>& cells, const TwipRect& row)
{
    std::string definition = startRow(row.left - m_area.left, row.height());
    std::string texts;
    if (const Twips first = cells.front()->rect.left; first > row.left) { // the empty corner
        definition += word("cellx", first - m_area.left);
        texts = writeEmptyCell();
    }
    for (std::size_t i = 0; i < cells.size(); ++i) {
        const pages::Grid::Cell& cell = *cells[i];
        const pages::Grid::Cell rest {.background = cell.background};
        definition += cell.rect.top < row.top ? "\\clvmrg" : cell.rect.bottom > row.bottom ? "\\clvmgf" : "";
        addGridCell(grid, cell.rect.top < row.top ? rest : cell, definition, texts);
        definition += word("cellx", (i + 1 < cells.size() ? cells[i + 1]->rect.left : row.right) - m_area.left);
    }
    addRow(definition, texts);
    moveOn(row.top, row.height());
}

// Beside something high, such as an upright heading, framed texts may stand below each other. They get rows of their
// own, and what is high goes through several of them.
void Flow::addTable(const Bands& columns, const TwipRect& bounds)
{
    constexpr std::size_t mostParts = 10'000; // a damaged report may have thousands of rows beside thousands of columns
    std::vector<Cell> cells;
    auto hasFrame = [](const Items& column) { return std::ranges::any_of(column, &Item::needsCell); };
    if (std::ranges::none_of(columns, hasFrame)) {
        for (const Items& column : columns)
            cells.push_back({getBounds(column), &column});
        return addTableRow(cells, bounds);
    }

    Bands parts(columns.get_allocator());
    cutIntoCells(columns, parts);
    std::vector<TwipRect> places;
    std::ranges::transform(parts, std::back_inserter(places), getBounds);
    const Edges edges(places, &TwipRect::left, &TwipRect::right);
    for (TwipRect& place : places) {
        place.left = edges[edges.findNearest(place.left)];
        place.right = edges[edges.findNearest(place.right)];
    }
    const Edges rows(places, &TwipRect::top, &TwipRect::bottom);
    const bool hasLowFrame = std::ranges::any_of(parts, [&](const Items& part) {
        return part[0].needsCell() && bounds.height() - part[0].rect.height() > overlapOfNeighbours;
    });
    const bool isTooWide = bounds.right - m_area.right > overlapOfNeighbours; // its rows would have different ends
    if (isTooWide || rows.getCount() < 3 || (parts.size() == columns.size() && !hasLowFrame)
        || parts.size() * rows.getCount() > mostParts) {
        for (std::size_t i = 0; i < columns.size(); ++i)
            cells.push_back({parts.size() == columns.size() ? places[i] : getBounds(columns[i]), &columns[i]});
        return addTableRow(cells, bounds);
    }

    for (std::size_t row = 0; row + 1 < rows.getCount(); ++row) {
        cells.clear();
        for (std::size_t i = 0; i < parts.size(); ++i) {
            const std::size_t first = std::min(rows.findNearest(places[i].top), rows.getCount() - 2);
            const std::size_t end = std::max(rows.findNearest(places[i].bottom), first + 1);
            if (row < first || row >= end)
                continue;
            cells.push_back({places[i], &parts[i],
                end - first == 1   ? Merge::none
                    : row == first ? Merge::starts
                                   : Merge::goesOn});
        }
        std::ranges::sort(cells, {}, [](const Cell& cell) { return cell.rect.left; });
        if (!cells.empty())
            addTableRow(cells,
                {bounds.left, row == 0 ? bounds.top : rows[row], bounds.right,
                    row + 2 == rows.getCount() ? bounds.bottom : rows[row + 1]});
    }
}

// All rows begin at the left edge, since some word processors put a whole table where its first row begins.
void Flow::addTableRow(std::span<const Cell> row, const TwipRect& bounds)
{
    constexpr int deepest = 3; // of tables in tables
    beginTableAt(bounds.top, &row[0].items->front());
    const Twips top = std::clamp(m_top, bounds.top, bounds.top + overlapOfNeighbours); // below the frame above it

    std::string definition = startRow(0, std::max(bounds.bottom - top, 1));
    std::string cells;
    pages::Colour colourBefore = pages::noColour;
    auto addFormat = [&](const Items& column, Twips right) {
        const pages::Box box = getCellBox(column);
        const pages::Colour colour = box.hasLines() ? pages::noColour : box.border.background;
        // Some word processors leave a white hairline between cells of one colour, unless a border covers it.
        if (std::exchange(colourBefore, colour) == colour && colour != pages::noColour)
            definition += "\\clbrdrl\\brdrs\\brdrw5" + word("brdrcf", m_tables.numberOf(colour));
        definition += writeCellFormat(column) + word("cellx", right - m_area.left);
    };
    Twips left = m_area.left;
    Twips bottom = bounds.bottom;
    for (const auto& [place, items, merge] : row) {
        const Item& first = items->front();
        if (place.left - left >= narrowestCell) {
            addFormat({{.shading = first.shading}}, place.left);
            cells += writeEmptyCell();
            left = place.left;
        }
        Twips right = std::max(place.right, left + narrowestCell);
        if (items == row.back().items && std::abs(m_area.right - right) < narrowestCell)
            right = m_area.right;
        definition += merge == Merge::starts ? "\\clvmgf" : merge == Merge::goesOn ? "\\clvmrg" : "";
        addFormat(*items, right);
        if (merge == Merge::goesOn) {
            cells += writeEmptyCell();
        } else {
            const Items* const onBox = items->size() == 1 ? first.onBox : nullptr;
            const bool holdsTables = onBox && m_depth < deepest && !fitOneCell(*onBox);
            const pages::Colour background = getCellBox(*items).border.background;
            Flow cell(m_tables, holdsTables ? Place::cellWithTables : Place::cell, m_depth + 1,
                {left, top, right, bounds.bottom}, cells, background);
            Items content = onBox ? *onBox : *items;
            if (items->size() == 1 && !onBox)
                content[0].shading = background;
            for (Item& item : content) {
                if (item.object && !item.onBox && item.box.hasLines() && !holdsTables)
                    item.rect = item.object->contentRect;
            }
            // The space above lines that run up would lie beside them. A picture needs it, or it hides its frame.
            if (items->size() == 1 && first.needsCell() && !first.object->picture)
                cell.skipTo(onBox ? first.rect.top : content[0].rect.top);
            cell.addRows(std::move(content));
            cell.endCell();
            if (merge == Merge::none)
                bottom = std::max(bottom, cell.m_top);
        }
        left = right;
    }
    // All rows end exactly at the right edge. Some word processors stretch the last cell of a shorter one to the end of
    // its neighbours, and cut the text of cells that go through both.
    if (m_area.right - left >= narrowestCell) {
        addFormat({{.shading = row.back().items->front().shading}}, m_area.right);
        cells += writeEmptyCell();
    }
    addRow(definition, cells);
    moveOn(top, std::max(bottom - top, 0));
}

// A table row of one cell. The shading of a paragraph would be only as high as its letters.
void Flow::addBand(const Items& items, const TwipRect& band)
{
    const auto first = std::ranges::find_if(items, [](const Item& item) { return item.object; });
    const pages::Colour shading = first == items.end() ? pages::noColour : first->shading;
    beginTableAt(band.top);
    const TwipRect area {m_area.left, band.top, std::min(band.right, m_area.right), band.bottom};
    std::string text;
    Flow cell(m_tables, Place::cell, m_depth + 1, area, text, shading);
    cell.addRows(items);
    cell.endCell();
    addRow(startRow(0, area.height()) + writeCellFormat({{.shading = shading}}) + word("cellx", area.width()), text);
    moveOn(area.top, std::max(area.height(), cell.m_top - area.top));
}

// The lines that meet this cell. One between two cells belongs to that at its right.
std::string Flow::writeFrames(const TwipRect& cell, std::span<const pages::Box> frames)
{
    std::string left, top, right, bottom;
    for (const pages::Box& frame : frames) {
        const TwipRect& rect = frame.rect;
        auto isAt = [](Twips one, Twips other) { return std::abs(one - other) < narrowestCell; };
        auto write = [&](std::string& side, const char* name, VXLineStyle style, bool isHere) {
            if (isHere && frame.getThickness(style) > 0)
                side = writeBorder(frame, name, style);
        };
        const bool isBeside = rect.top <= cell.top && rect.bottom >= cell.bottom;
        const bool isAcross = std::min(rect.right, cell.right) - std::max(rect.left, cell.left) > cell.width() / 2;
        const bool isLast = cell.right == m_area.right;
        write(left, "\\clbrdrl", frame.border.left, isBeside && isAt(rect.left, cell.left));
        write(right, "\\clbrdrr", frame.border.left, isBeside && isLast && isAt(rect.left, cell.right));
        write(right, "\\clbrdrr", frame.border.right, isBeside && isAt(rect.right, cell.right));
        write(top, "\\clbrdrt", frame.border.top, isAcross && rect.top == cell.top);
        write(bottom, "\\clbrdrb", frame.border.bottom, isAcross && rect.bottom == cell.bottom);
    }
    return top + left + bottom + right;
}

// How much lower a line must be, so that its row doesn't grow: over a whole page, that would add up. Letters keep their
// size.
static Twips findSurplus(const Items& items, Twips top, Twips bottom)
{
    Twips surplus = 0;
    for (const Item& item : items) {
        if (!item.isOneLine() || item.needsCell() || item.rect.top - items[0].rect.top > overlapOfNeighbours)
            return 0;
        const Twips height = getHeight(item.object->text);
        const Twips most = std::max(height - getLargestFont(item.object->text.paragraphs[0].lines[0]).size, 0);
        surplus = std::max(surplus, std::min(std::max(item.rect.top, top) + height - bottom, most));
    }
    return surplus;
}

void Flow::addFramedRow(
    std::vector<Part> parts, const TwipRect& band, pages::Colour colour, std::span<const pages::Box> frames)
{
    beginTableAt(band.top);
    const Twips top = std::clamp(m_top, band.top, band.top + overlapOfNeighbours);
    std::string definition = startRow(0, std::max(band.bottom - top, 1));
    std::string cells;
    Twips bottom = band.bottom;
    Twips above = 0, below = 0; // the lines, for which word processors make room within the row
    for (const pages::Box& frame : frames) {
        if (frame.rect.top == band.top)
            above = std::max(above, frame.getThickness(frame.border.top));
        if (frame.rect.bottom == band.bottom)
            below = std::max(below, frame.getThickness(frame.border.bottom));
    }
    Twips left = m_area.left;
    for (std::size_t i = 0; i < parts.size(); ++i) {
        const Twips right = std::max(i + 1 < parts.size() ? parts[i + 1].left : m_area.right, left + narrowestCell);
        const TwipRect place {left, band.top, right, band.bottom};
        pages::Colour background = colour;
        for (const pages::Box& frame : frames) {
            const TwipRect& rect = frame.rect;
            if (frame.border.background != pages::noColour && rect.top <= place.top && rect.bottom >= place.bottom
                && rect.left < place.left + narrowestCell && rect.right > place.right - narrowestCell)
                background = frame.border.background;
        }
        for (Item& item : parts[i].items) {
            if (item.shading == colour)
                item.shading = background;
        }
        definition += writeFrames(place, frames)
            + (background == pages::noColour ? "" : word("clcbpat", m_tables.numberOf(background)))
            + word("cellx", right - m_area.left);
        Flow cell(m_tables, fitOneCell(parts[i].items) ? Place::cell : Place::cellWithTables, m_depth + 1,
            {left, top + above, right, band.bottom}, cells, background);
        cell.m_taken = findSurplus(parts[i].items, top + above, band.bottom - below);
        cell.addRows(std::move(parts[i].items));
        cell.endCell();
        bottom = std::max(bottom, cell.m_top);
        left = right;
    }
    addRow(definition, cells);
    moveOn(top, bottom - top);
}

} // namespace rtf

// The tables of a flow. A grid becomes one, and a box a cell around what lies in it.

#include "plugins/rtfwriter/RtfFlow.h"

#include <numeric>
#include <ranges>

namespace rtf {

static std::string startRow(Twips left, Twips height)
{
    return "\\trowd\\ltrrow\\trgaph0" + word("trleft", left) + word("trrh", height);
}

static pages::Colour findCommonShading(const Items& items)
{
    return areOn(items.front().shading, items) ? items.front().shading : pages::noColour;
}

// A cell shows the border and the background of an object that has it to itself.
static pages::Box getCellBox(const Items& column)
{
    const Item& item = column[0];
    pages::Box box = column.size() == 1 && !item.isLine() ? item.box : pages::Box();
    if (box.border.background == pages::noColour)
        box.border.background = findCommonShading(column);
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

// Returns the place of a cross-tab's corner that has no cells, if there is one.
static TwipRect findCorner(const pages::Grid& grid)
{
    TwipRect table, corner {INT32_MAX, INT32_MAX, INT32_MAX, INT32_MAX};
    for (const pages::Grid::Cell& cell : grid.cells)
        table = table.unionWith(cell.rect);
    for (const pages::Grid::Cell& cell : grid.cells) {
        if (cell.rect.top == table.top)
            corner.right = std::min(corner.right, cell.rect.left);
        if (cell.rect.left == table.left)
            corner.bottom = std::min(corner.bottom, cell.rect.top);
    }
    return {table.left, table.top, corner.right, corner.bottom};
}

// A title may stand in the empty corner of a grid. What else lies on it stands above or below it.
void Flow::addGrids(Items row)
{
    std::ranges::stable_sort(row, {}, [](const Item& item) {
        return item.isGrid() ? std::midpoint(item.rect.top, item.rect.bottom) : item.rect.top;
    });
    for (auto next = row.begin(); next != row.end();) {
        const auto grid = std::ranges::find_if(next, row.end(), &Item::isGrid);
        auto inCorner = grid;
        if (grid != row.end()) {
            const TwipRect corner = findCorner(*grid->object->grid);
            inCorner = std::stable_partition(next, grid, [&](const Item& item) {
                const TwipRect place = getSeenPlace(item);
                const Twips middle = std::midpoint(place.top, place.bottom);
                return !isPlainText(item) || place.right > corner.right || middle < corner.top
                    || middle >= corner.bottom;
            });
        }
        if (inCorner != next)
            addRows({next, inCorner});
        if (grid == row.end())
            return;
        addGrid(*grid->object->grid, {inCorner, grid});
        next = grid + 1;
    }
}

// The edges of all cells get the look of the grid's first line.
void Flow::addGrid(const pages::Grid& grid, const Items& inCorner)
{
    pages::Box look;
    if (!grid.lines.empty()) {
        look = getBox(grid.lines.front());
        pages::Border& lines = look.border;
        lines.left = lines.right = lines.top = lines.bottom = std::max(lines.top, lines.left);
    }
    std::vector<Cell> cells;
    if (!inCorner.empty())
        cells.push_back({findCorner(grid), {}, inCorner});
    for (const pages::Grid::Cell& cell : grid.cells) {
        look.border.background = cell.background;
        Items items;
        for (const pages::Object& object : cell.objects) {
            if (object.isVisible)
                items.push_back({object.contentRect, &object, getBox(object)});
        }
        cells.push_back({cell.rect, look, std::move(items)});
    }
    if (cells.empty())
        return;
    const Twips top = std::ranges::min(cells | std::views::transform([](auto& cell) { return cell.rect.top; }));
    beginTableAt(std::max(top, m_top + 1)); // or it would join a table before it
    addCells(cells);
    --m_top; // or a table behind it would join this one
}

// Its rows reach from edge to edge, as those of other tables, which it may join.
void Flow::addTiles(const Items& boxes, std::span<const TwipRect> places)
{
    std::vector<Cell> cells;
    TwipRect bounds;
    for (std::size_t i = 0; i < boxes.size(); ++i) {
        TwipRect place = places[i];
        if (place.left - m_area.left < narrowestCell)
            place.left = m_area.left;
        if (m_area.right - place.right < narrowestCell)
            place.right = m_area.right;
        bounds = bounds.unionWith(place);
        const pages::Box look = getCellBox({boxes[i]});
        Item text = boxes[i];
        text.rect = text.object->contentRect;
        text.shading = look.border.background;
        cells.push_back({place, look, text.onBox ? *text.onBox : Items {text}});
    }
    if (bounds.left > m_area.left)
        cells.push_back({{m_area.left, bounds.top, bounds.left, bounds.bottom}, {}, {}});
    if (bounds.right < m_area.right)
        cells.push_back({{bounds.right, bounds.top, m_area.right, bounds.bottom}, {}, {}});
    beginTableAt(bounds.top);
    addCells(cells);
}

// A row of the table begins wherever a cell does. Cells that reach further down are merged.
void Flow::addCells(std::span<const Cell> all)
{
    std::map<Twips, std::vector<const Cell*>> rows;
    for (const Cell& cell : all)
        rows[cell.rect.top];
    for (const Cell& cell : all) {
        for (auto row = rows.find(cell.rect.top); row != rows.end() && row->first < cell.rect.bottom; ++row)
            row->second.push_back(&cell);
    }
    std::erase_if(rows, [](const auto& row) { return row.second.empty(); });
    if (rows.empty())
        return;
    const Twips left = std::ranges::min(all | std::views::transform([](auto& cell) { return cell.rect.left; }));
    for (auto row = rows.begin(); row != rows.end(); ++row) {
        auto& [top, cells] = *row;
        std::ranges::sort(cells, {}, [](const Cell* cell) { return cell->rect.left; });
        const Twips bottom = std::next(row) != rows.end() ? std::next(row)->first : cells.back()->rect.bottom;
        addRowOfCells(cells, {left, top, cells.back()->rect.right, bottom});
    }
}

void Flow::addRowOfCells(std::span<const Cell* const> cells, const TwipRect& row)
{
    std::string definition = startRow(row.left - m_area.left, row.height());
    std::string texts;
    if (const Twips first = cells.front()->rect.left; first > row.left) { // the empty corner
        definition += word("cellx", first - m_area.left);
        texts = writeEmptyCell();
    }
    Twips lineBelow = 0;
    for (std::size_t i = 0; i < cells.size(); ++i) {
        const auto& [rect, look, items] = *cells[i];
        const bool isBegun = rect.top < row.top;
        definition += isBegun ? "\\clvmrg" : rect.bottom > row.bottom ? "\\clvmgf" : "";
        definition += writeCellFormat({{.box = look, .shading = look.border.background}});
        Flow cell(m_tables, Place::cell, m_depth + 1, rect, texts, look.border.background);
        if (!isBegun)
            cell.addRows(items);
        cell.endCell();
        definition += word("cellx", (i + 1 < cells.size() ? cells[i + 1]->rect.left : row.right) - m_area.left);
        lineBelow = std::max(lineBelow, look.getThickness(look.border.bottom));
    }
    addRow(definition, texts, lineBelow);
    moveOn(row.top, row.height());
}

constexpr int deepestTable = 4; // of tables in tables

// A cell has only one frame, which is as high as its row. Whatever needs more gets a table of its own in the cell.
bool Flow::needsTable(const Items& column, const TwipRect& bounds) const
{
    const Item& first = column.front();
    if (m_depth >= deepestTable)
        return false;
    if (column.size() > 1 || first.isGrid())
        return !fitOneCell(column);
    const bool isEmpty = first.onBox ? first.onBox->empty() : first.object && isBlank(first.object->text);
    constexpr Twips seen = 20; // A picture doesn't fill a higher frame, and boxes to tick are alike, also with an "X".
    constexpr Twips largestToTick = 300;
    const bool isToTick = std::max(first.rect.width(), first.rect.height()) <= largestToTick;
    const Twips tolerance = isEmpty || isToTick ? seen : overlapOfNeighbours;
    return first.hasOwnLook() && bounds.height() - first.rect.height() > tolerance;
}

// Columns of frames that touch are one table, unless that is the whole row.
void Flow::joinTables(Bands& columns, const TwipRect& bounds) const
{
    auto areJoined = [&](const Items& left, const Items& right) {
        return doTouch(left, right) && needsTable(left, bounds) && needsTable(right, bounds);
    };
    if (std::ranges::adjacent_find(columns, std::not_fn(areJoined)) == columns.end())
        return;
    for (auto right = columns.end() - 1; right != columns.begin(); --right) {
        if (Items& left = right[-1]; areJoined(left, *right)) {
            left.insert(left.end(), right->begin(), right->end());
            right = columns.erase(right);
        }
    }
}

// Returns how much higher a row is best begun, so that a text with a line spacing is level with those beside it.
Twips Flow::findRoomAbove(const Bands& columns, Twips top) const
{
    Twips needed = 0;
    for (const Items& column : columns) {
        const Item& first = column.front();
        const bool isSpaced = isPlainText(first) && first.object->text.paragraphs[0].hasOwnLineSpacing();
        if (isSpaced && !hasOwnColour(first))
            needed = std::max(needed, getSpaceAbove(first.object->text.paragraphs[0]) - (first.rect.top - top));
    }
    return columns.size() > 1 ? std::clamp(top - m_top, 0, needed) : 0;
}

// All rows begin at the left edge, since some word processors put a whole table where its first row begins.
void Flow::addTable(Bands columns, const TwipRect& bounds)
{
    joinTables(columns, bounds);
    const Item& leftmost = columns.front().front();
    const bool haveOneColour = std::ranges::all_of(columns, std::bind_front(areOn, leftmost.shading));
    const Twips top =
        beginTableAt(bounds.top - findRoomAbove(columns, bounds.top), haveOneColour ? &leftmost : nullptr);
    std::string definition = startRow(0, std::max(bounds.bottom - top, 1));
    std::string cells;
    Twips highestLine = 0; // at the bottom of a cell
    // Word processors make room for the highest line at the top in all cells. The others have less space above their
    // texts instead, as far as all of them have any.
    Twips lineAtTop = 0;
    Twips leastSpace = bounds.height();
    for (const Items& column : columns) {
        const pages::Box box = needsTable(column, bounds) ? pages::Box() : getCellBox(column);
        highestLine = std::max(highestLine, box.getThickness(box.border.bottom));
        lineAtTop = std::max(lineAtTop, box.getThickness(box.border.top));
        if (box.border.top == vxLSNoLine)
            leastSpace = std::min(leastSpace, std::max(getBounds(column).top - top, 0));
    }
    const Twips highest =
        std::ranges::min(columns | std::views::transform([](auto& column) { return getBounds(column).top; }));
    const Twips spaceAbove = std::max(highest - top, 0);
    pages::Colour colourBefore = pages::noColour;
    auto addFormat = [&](const Items& column, Twips right) {
        const pages::Box box = getCellBox(column);
        const pages::Colour colour = box.hasLines() ? pages::noColour : box.border.background;
        // Some word processors leave a white hairline between cells of one colour, unless a border covers it.
        if (std::exchange(colourBefore, colour) == colour && colour != pages::noColour)
            definition += "\\clbrdrl\\brdrs\\brdrw5" + word("brdrcf", m_tables.numberOf(colour));
        // They leave a strip without colour below the others if one cell has a line there.
        if (colour != pages::noColour && colour != m_background && highestLine > 0)
            definition += writeBorder({{}, {.colour = colour, .lineWidth = highestLine}}, "\\clbrdrb", vxLSSingleLine);
        definition += writeCellFormat(column) + word("cellx", right - m_area.left);
    };
    const Items empty {{.shading = haveOneColour ? leftmost.shading : pages::noColour}};
    Twips left = m_area.left;
    Twips bottom = bounds.bottom;
    Twips lineBelow = 0;
    for (const Items& column : columns) {
        const Item& first = column.front();
        const TwipRect place = getBounds(column);
        if (place.left - left >= narrowestCell) {
            addFormat(empty, place.left);
            cells += writeEmptyCell();
            left = place.left;
        }
        Twips right = std::max(place.right, left + narrowestCell);
        if (&column == &columns.back() && std::abs(m_area.right - right) < narrowestCell)
            right = m_area.right;
        const bool isAlone = columns.size() == 1 && column.size() > 1; // and would be alone in the inner table
        const bool needsOwnTable = !isAlone && needsTable(column, bounds);
        Items behindTable;
        if (needsOwnTable)
            behindTable.push_back({.shading = findCommonShading(column)});
        const Items& look = needsOwnTable ? behindTable : column;
        // Some word processors leave a gap at the edge of a cell, while a line goes on in the next one.
        if (std::ranges::any_of(column, &Item::isLine))
            definition += "\\clpadt0\\clpadft3\\clpadr0\\clpadfr3";
        addFormat(look, right);
        const pages::Box box = getCellBox(look);
        lineBelow = std::max(lineBelow, box.getThickness(box.border.bottom));
        const Items* const onBox = column.size() == 1 && !needsOwnTable ? first.onBox : nullptr;
        const bool holdsTables = needsOwnTable || (onBox && m_depth < deepestTable && !fitOneCell(*onBox));
        const pages::Colour background = box.border.background;
        Flow cell(m_tables, holdsTables ? Place::cellWithTables : Place::cell, m_depth + 1,
            {left, top, right, bounds.bottom}, cells, background);
        Items content = onBox ? *onBox : column;
        if (column.size() == 1 && !onBox && !needsOwnTable)
            content[0].shading = background;
        for (Item& item : content) {
            if (item.object && !item.onBox && item.box.hasLines() && !holdsTables) {
                item.rect = item.object->contentRect;
                if (item.object->picture) { // Paragraphs begin behind the lines, so a picture would show a gap there.
                    constexpr Twips thinLine = 20; // A wider one would make the row higher.
                    TwipRect& rect = item.rect;
                    const int hidden = item.box.border.left == vxLSDoubleLine ? 2 : 1; // the outer line of a double one
                    const Twips line = item.box.getThickness(item.box.border.left) / hidden;
                    const Twips lineAbove = item.box.getThickness(item.box.border.top);
                    rect = {rect.left - line, rect.top - lineAbove,
                        std::clamp(right - (rect.left - left), rect.right - line, rect.right),
                        rect.bottom - std::max(lineAbove - thinLine, 0)};
                }
            }
        }
        // The space above lines that run up would lie beside them. A picture needs it, or it hides its frame. Texts
        // without a line above them stay level with the others where the whole row begins higher.
        if (column.size() == 1 && !needsOwnTable && first.hasOwnLook() && !first.object->picture) {
            const bool isFramed = first.box.border.top != vxLSNoLine || isTurned(*first.object);
            cell.skipTo((onBox ? first.rect.top : content[0].rect.top) - (isFramed ? 0 : spaceAbove));
        } else if (box.border.top == vxLSNoLine) {
            cell.skipTo(top + std::min(lineAtTop, leastSpace));
        }
        cell.addRows(std::move(content));
        cell.endCell();
        bottom = std::max(bottom, cell.m_top + cell.m_lineBelow);
        left = right;
    }
    // All rows end exactly at the right edge. Some word processors stretch the last cell of a shorter one to the end of
    // its neighbours, and cut the text of cells that go through both.
    if (m_area.right - left >= narrowestCell) {
        addFormat(empty, m_area.right);
        cells += writeEmptyCell();
    }
    addRow(definition, cells, lineBelow);
    moveOn(top, std::max(bottom - top, 0));
}

// A table row of one cell. The shading of a paragraph would be only as high as its letters.
void Flow::addBand(const Items& items, const TwipRect& band, pages::Colour colour)
{
    const Twips top = beginTableAt(band.top);
    const TwipRect area {m_area.left, top, std::min(band.right, m_area.right), std::max(band.bottom, top + 1)};
    std::string text;
    Flow cell(m_tables, Place::cell, m_depth + 1, area, text, colour);
    cell.addRows(items);
    cell.endCell();
    addRow(startRow(0, area.height()) + writeCellFormat({{.shading = colour}}) + word("cellx", area.width()), text);
    moveOn(area.top, std::max(area.height(), cell.m_top - area.top));
}

// The lines that meet this cell, which may go through other rows as well. One between two cells belongs to that at its
// right.
std::string Flow::writeFrames(const TwipRect& cell, const TwipRect& row, std::span<const pages::Box> frames)
{
    std::string left, top, right, bottom;
    for (const pages::Box& frame : frames) {
        const TwipRect& rect = frame.rect;
        auto isAt = [](Twips one, Twips other) { return std::abs(one - other) < narrowestCell; };
        auto write = [&](std::string& side, const char* name, VXLineStyle style, bool isHere) {
            if (isHere && frame.getThickness(style) > 0)
                side = writeBorder(frame, name, style);
        };
        const bool isBeside = rect.top <= row.top && rect.bottom >= row.bottom;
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
    const Twips top = beginTableAt(band.top);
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
        HighCell* const high = parts[i].high;
        const bool goesOn = high && std::exchange(high->isBegun, true);
        Items& items = high ? high->items : parts[i].items;
        for (Item& item : items) {
            if (item.shading == colour)
                item.shading = background;
        }
        // Word processors take the lines of a high cell from any of its rows.
        const TwipRect whole = high ? TwipRect {left, high->rect.top, right, high->rect.bottom} : place;
        const char* const merging = !high ? "" : goesOn ? "\\clvmrg" : "\\clvmgf";
        definition += merging + writeFrames(whole, place, frames)
            + (background == pages::noColour ? "" : word("clcbpat", m_tables.numberOf(background)))
            + word("cellx", right - m_area.left);
        left = right;
        if (goesOn) {
            cells += writeEmptyCell();
            continue;
        }
        const Twips end = high ? high->rect.bottom : band.bottom;
        const bool holdsTables = parts[i].fill || !fitOneCell(items);
        Flow cell(m_tables, holdsTables ? Place::cellWithTables : Place::cell, m_depth + 1,
            {place.left, top + above, right, end}, cells, background);
        cell.m_taken = findSurplus(items, top + above, end - below);
        if (parts[i].fill)
            parts[i].fill(cell);
        else
            cell.addRows(std::move(items));
        cell.endCell();
        if (!high)
            bottom = std::max(bottom, cell.m_top + cell.m_lineBelow);
    }
    addRow(definition, cells, below);
    moveOn(top, bottom - top);
}

} // namespace rtf

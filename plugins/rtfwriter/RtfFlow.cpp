// A row of one object becomes its paragraphs; a row of single lines becomes one paragraph with tab stops; any other row
// becomes a table row.

#include "plugins/rtfwriter/RtfFlow.h"

namespace rtf {

// Begins a paragraph on the page or in a cell. That may belong to a table within a cell of another one, and so on.
static std::string startAtDepth(int depth)
{
    return depth == 0 ? "\\pard\\plain" : "\\pard\\plain\\intbl" + (depth == 1 ? "" : word("itap", depth));
}
// An empty cell. Letters of the smallest size are still higher than a thin row, or the rest of one behind a table.
static std::string startEmptyCell(int depth) { return startAtDepth(depth) + "\\sl-1\\fs2"; }
static const char* getCellEnd(int depth) { return depth == 1 ? "\\cell\n" : "\\nestcell{\\nonesttables\\par}\n"; }

Flow::Flow(Tables& tables, Place place, int depth, const TwipRect& area, std::string& out, pages::Colour background)
    : m_tables(tables)
    , m_place(place)
    , m_depth(depth)
    , m_area(area)
    , m_top(area.top)
    , m_text(out)
    , m_background(background)
{
}

// The colour of a paragraph ends at its indents, which centred lines and those at the right need. A tab keeps it whole.
bool Flow::needsTab(const Item& item) const
{
    if (!item.isOneLine() || item.needsCell() || !hasOwnColour(item))
        return false;
    const VXAlignment alignment = item.object->text.paragraphs[0].getShownAlignment();
    return alignment == vxRightAlign || alignment == vxHorCenterAlign;
}

void Flow::addRows(Items items, const TwipRect& section, pages::Colour colour)
{
    const bool isColoured = colour != pages::noColour;
    if (m_place == Place::cell) {
        for (std::size_t i = 0; i < items.size(); ++i) {
            if (const Items* texts = std::exchange(items[i].onBox, nullptr)) {
                items.insert(items.end(), texts->begin(), texts->end());
                items.erase(items.begin() + static_cast<std::ptrdiff_t>(i--));
            }
        }
    }
    const Items all(isColoured ? items : Items());
    Bands rows = cutIntoRows(std::move(items));
    if (rows.size() > 1 && isColoured && fitOneCell(all))
        return addBand(all, section, colour);
    const bool mayHaveTiles = !isColoured && m_place != Place::cell;
    if (mayHaveTiles)
        joinRowsOfTiles(rows);
    auto findBand = [&](const Items& row) -> std::optional<TwipRect> {
        if (!isColoured)
            return {};
        TwipRect band = section;
        if (&row != &rows.front())
            band.top = std::clamp(m_top, band.top, std::max(getBounds(row).top, band.top));
        if (&row != &rows.back())
            band.bottom = std::max(getBounds(*(&row + 1)).top, band.top);
        return band;
    };
    for (Items& row : rows) {
        const std::optional<TwipRect> band = findBand(row);
        if (!row[0].object && (!band || row.size() > 1)) {
            const TwipRect bounds = getBounds(row);
            if (band) {
                for (Item& line : row)
                    line.shading = colour;
            }
            addLevelLines(std::move(row), band ? band->unionWith(bounds) : bounds);
            continue;
        }
        if (const std::vector<TwipRect> tiles = findTiles(row); mayHaveTiles && !tiles.empty()) {
            addTiles(row, tiles);
            continue;
        }
        Bands columns = cutIntoColumns(Items(row, row.get_allocator()));
        const bool holdsGrid = std::ranges::any_of(row, &Item::isGrid);
        if (holdsGrid && ((columns.size() == 1 && !band) || m_place == Place::cell)) {
            addGrids(std::move(row));
            continue;
        }
        const bool areLines = (row.size() > 1 || needsTab(row[0])) && columns.size() == row.size() && areOneLine(row)
            && (m_place == Place::cell || haveRoomForTabs(columns));
        const bool haveCells = std::ranges::any_of(row, &Item::needsCell);
        const bool needsTable = band || haveCells || (columns.size() > 1 && !areLines);
        if (band && !haveCells && (areLines || row.size() == 1)) {
            addBand(row, *band, colour);
        } else if (needsTable && m_place != Place::cell) {
            addTable(std::move(columns), band ? band->unionWith(getBounds(row)) : getBounds(row));
        } else if (areLines) {
            addTabbedLine(columns);
        } else {
            for (const Item& item : row)
                (this->*(item.object ? &Flow::addObject : &Flow::addLine))(item);
        }
    }
}

void Flow::addStrip(const TwipRect& section, pages::Colour colour)
{
    shadeUpTo(section.top);
    addShade(colour, section, section.bottom);
}

void Flow::skipTo(Twips top)
{
    shadeUpTo(top);
    m_top = std::max(m_top, top);
}

void Flow::endPage()
{
    shadeUpTo(m_area.bottom);
    closeParagraph();
}

void Flow::closeParagraph()
{
    if (!std::exchange(m_isParagraphOpen, false))
        return;
    m_text += "\\par\n";
    m_rowsOfTable = 0;
}

void Flow::endCell()
{
    shadeUpTo(m_area.bottom);
    if (m_place == Place::cellWithTables && m_isLineAbove) // Some word processors hide a last line behind a table.
        closeParagraph();
    if (!m_isParagraphOpen)
        m_text += startEmptyCell(m_depth);
    m_text += getCellEnd(m_depth);
}

std::string Flow::writeEmptyCell() const { return startEmptyCell(m_depth + 1) + getCellEnd(m_depth + 1); }

// The definition of a row stands before it, or behind it if the row is part of a cell.
void Flow::addRow(std::string_view definition, std::string_view cells, Twips lineBelow)
{
    // Some word processors move the last rows of a long table to the next page, though they have room. So it is cut
    // into shorter ones, but not through merged cells.
    constexpr int mostRows = 40;
    closeParagraph();
    m_lineBelow = lineBelow;
    if (m_depth == 0 && ++m_rowsOfTable > mostRows && definition.find("\\clvmrg") == std::string_view::npos) {
        m_text += startAtDepth(m_depth) + "\\fs2\\sl-1\\par\n";
        m_rowsOfTable = 1;
    }
    if (m_depth == 0)
        m_text.append(definition).append("\n").append(cells).append("\\row\n");
    else
        m_text.append(cells)
            .append("{\\*\\nesttableprops")
            .append(definition)
            .append("\\nestrow}{\\nonesttables\\par}\n");
}

// Paragraphs and rows are only as high as their texts. Empty paragraphs give the rest of a section its colour.
void Flow::shadeUpTo(Twips top, const Item* next)
{
    endLine(top);
    addShade(m_shading, m_shaded, top);
    if (next && !next->object && top < m_shaded.bottom) // a line on the section
        return;
    m_shaded = next ? next->shaded : TwipRect();
    if (next)
        addShade(next->shading, m_shaded, top);
}

void Flow::addShade(pages::Colour colour, const TwipRect& section, Twips end)
{
    if (colour == pages::noColour || colour == m_background || section.bottom <= m_top)
        return;
    addSpace(std::min(section.top, end));
    addSpace(std::min(section.bottom, end), colour);
}

// Returns how much space there is up to here. A table's last line takes some of it.
Twips Flow::takeSpace(Twips end)
{
    const Twips space = end - m_top;
    const Twips taken = std::clamp(m_lineBelow, 0, std::max(space - 1, 0));
    m_lineBelow -= taken;
    return space - taken;
}

// The space before a paragraph would get the colour that it shares with the one above.
void Flow::addSpace(Twips end, pages::Colour colour)
{
    if (end <= m_top)
        return;
    closeParagraph();
    m_text += startAtDepth(m_depth) + "\\fs2"
        + (colour == pages::noColour ? "" : word("cbpat", m_tables.numberOf(colour))) + word("sl", -takeSpace(end))
        + " ";
    m_isParagraphOpen = true;
    m_top = end;
}

void Flow::startParagraph(const Item& item, Twips height)
{
    shadeUpTo(item.rect.top, &item);
    closeParagraph();
    m_text += startAtDepth(m_depth);
    m_isParagraphOpen = true;
    m_isLineAbove = false;
    if (hasOwnColour(item))
        m_text += word("cbpat", m_tables.numberOf(item.shading));
    if (item.object || m_shaded.isEmpty())
        m_shading = item.shading;
    if (item.rect.top > m_top)
        m_text += word("sb", takeSpace(item.rect.top));
    if (m_taken > 0)
        m_text += word("sl", m_taken - height);
    moveOn(item.rect.top, height - m_taken);
}

std::string Flow::writeBorder(const pages::Box& box, std::string_view side, VXLineStyle style)
{
    constexpr Twips widest = 75; // that RTF allows
    if (box.getThickness(style) == 0)
        return {};
    const char* name = style == vxLSDoubleLine ? "\\brdrdb"
        : style == vxLSDashLine                ? "\\brdrdash"
        : style == vxLSDotLine                 ? "\\brdrdot"
                                               : "\\brdrs";
    return std::string(side) + name + word("brdrw", std::min(box.getThickness(vxLSSingleLine), widest))
        + word("brdrcf", m_tables.numberOf(box.border.colour));
}

void Flow::addLine(const Item& item)
{
    // Word processors draw one frame around neighbours with equal borders, so that the second line would be lost.
    const bool isBelow = m_isParagraphOpen && m_isLineAbove;
    startParagraph(item, item.rect.height());
    m_isLineAbove = !isBelow;
    m_text += word("li", item.rect.left - m_area.left) + word("ri", std::max(m_area.right - item.rect.right, 0))
        + writeBorder(item.box, isBelow ? "\\brdrb" : "\\brdrt", item.box.border.top);
    m_openLine = item.rect.height();
}

// The paragraph of a line is empty, and no higher than the space up to what follows, which it would move down. Some
// word processors hide one that is too low together with its line.
void Flow::endLine(Twips next)
{
    constexpr Twips highest = 20, seen = 10, least = 5;
    const Twips thickness = std::exchange(m_openLine, 0);
    if (thickness == 0)
        return;
    const Twips height = std::clamp(next - m_top, std::max(seen - thickness, least), highest);
    m_text += word("sl", -height) + "\\fs2 ";
    moveOn(m_top, height);
}

void Flow::addLevelLines(Items lines, const TwipRect& bounds)
{
    // The colour of a paragraph ends with its line, so one on a coloured section is in a cell.
    for (Item& line : lines) {
        if (line.shading == pages::noColour && line.rect.top < m_shaded.bottom)
            line.shading = m_shading;
    }
    if (m_place == Place::cell || (lines.size() == 1 && !hasOwnColour(lines[0]))) {
        std::ranges::for_each(lines, std::bind_front(&Flow::addLine, this));
        return;
    }
    std::ranges::sort(lines, {}, [](const Item& line) { return line.rect.left; });
    Bands columns(lines.get_allocator());
    for (const Item& line : lines)
        columns.push_back(Items {line});
    addTable(std::move(columns), bounds);
}

void Flow::addObject(const Item& item)
{
    const pages::Object& object = *item.object;
    const bool isInCell = m_depth > 0;
    const Twips left = std::max(item.rect.left - m_area.left, 0);
    const Twips right = std::max(m_area.right - item.rect.right, 0);
    const Twips lineAtRight = isInCell ? item.box.getThickness(item.box.border.right) : 0;
    if (object.picture) {
        startParagraph(item, item.rect.height());
        m_text +=
            word("li", left) + "\\fs2 " + linkTo(object, writePicture(object, {item.rect.width(), item.rect.height()}));
    }
    if (isBlank(object.text)) // Its paragraph might be higher than its frame.
        return;
    for (const pages::Paragraph& original : object.text.paragraphs) {
        const std::optional split = splitAtGap(object, original, item.rect.width() - lineAtRight);
        const pages::Paragraph& paragraph = split ? *split : original;
        // A single line is limited only at the side to which it is aligned, so that it has room to grow. In a cell it
        // may reach over the edge, or a word processor that measures it a little wider would break it.
        const bool isOpenAtLeft = item.isOneLine() && paragraph.getShownAlignment() == vxRightAlign;
        const bool isOpenAtRight = item.isOneLine() && paragraph.getShownAlignment() == vxLeftAlign;
        const Twips size = getLargestFont(paragraph.lines[0]).size;
        const Twips end = isInCell ? -size : 0;
        // The lines of a cell have a little more room, since its border takes some. Before that, they only get what
        // programs measure differently.
        constexpr Twips forBorder = 30;
        constexpr Twips leastRoom = 8;
        const Twips moreRoom = std::max({forBorder - right, item.rect.width() / 200, leastRoom});
        const bool hasMoreRoom =
            paragraph.getShownAlignment() != vxRightAlign && paragraph.alignment != vxHorCenterAlign;
        // The line at the edge of a cell would lie over a last digit.
        const bool touchesLine = isInCell && paragraph.getShownAlignment() == vxRightAlign;
        const bool keepsWidth = hasSpacedLines(paragraph);
        // A centred line may need all of its frame, so it gets room at both sides.
        const bool isCentredLine = item.isOneLine() && paragraph.alignment == vxHorCenterAlign && !hasOwnColour(item);
        // Lines that fill their frame would be broken again by programs that measure them a little wider.
        const bool mayBreak = isInCell && !item.isOneLine() && !hasOwnColour(item)
            && (paragraph.alignment == vxHorCenterAlign || paragraph.getShownAlignment() == vxRightAlign);
        // In a wider frame, a word of the next line would have room, and run up to what stands beside it.
        const Twips forWords = paragraph.lines.size() > 1 && !isTurned(object)
            ? getRoomForSameLines(object, paragraph) + object.contentRect.width() - item.rect.width()
            : forBorder;
        const bool mayBeNarrower = paragraph.getShownAlignment() == vxLeftAlign && !hasOwnColour(item);
        const Twips beside = std::min(hasMoreRoom ? moreRoom : 0, mayBeNarrower ? forWords : std::max(forWords, 0));
        const Twips spare = isCentredLine ? (isInCell ? size : std::min({size, left, right}))
            : mayBreak                    ? std::min(forBorder, forWords)
                                          : 0;
        const Twips inset = keepsWidth || isCentredLine || (mayBreak && paragraph.alignment == vxHorCenterAlign)
            ? right - spare
            : std::max(right - beside, touchesLine ? lineAtRight : -forBorder);
        const Twips spaced = pages::limit(std::int64_t {getLineDistance(paragraph)} * std::ssize(paragraph.lines));
        Item placed = item;
        if (paragraph.hasOwnLineSpacing() && !hasOwnColour(item))
            placed.rect.top -= std::clamp(item.rect.top - m_top, 0, std::max(getSpaceAbove(paragraph), 0));
        startParagraph(placed, paragraph.hasOwnLineSpacing() ? spaced : getHeight(paragraph));
        m_text += writeAlignment(paragraph)
            + (hasHighLines(paragraph) || paragraph.hasOwnLineSpacing() ? writeLineHeight(paragraph) : "")
            + writeIndents(
                paragraph, getRoomForLines(object), isOpenAtLeft ? end : left - spare, isOpenAtRight ? end : inset);
        // Its own colour begins at the indentation, and is a band through the cell or the page.
        const bool isBand = isInCell || (!item.shaded.isEmpty() && item.shaded.left <= m_area.left);
        if (isBand && isOpenAtRight && hasOwnColour(item))
            m_text += word("li", 0) + word("fi", left + getSpaceBesideText(paragraph) + paragraph.leftIndent);
        m_text += " ";
        m_tables.appendRuns(m_text, object, paragraph, Tables::LineBreaks::dropped);
    }
}

void Flow::addTabbedLine(const Bands& columns)
{
    m_stops.clear();
    m_line.clear();
    const Item* highest = &columns[0][0]; // decides where the line stands
    Twips height = 0;
    Twips distance = 0;
    bool isHigh = false;
    for (const Items& column : columns) {
        const Item& item = column[0];
        const std::optional split = splitAtGap(*item.object, item.object->text.paragraphs[0], 0);
        const pages::Paragraph& paragraph = split ? *split : item.object->text.paragraphs[0];
        const Twips space = getSpaceBesideText(paragraph);
        const Twips left = item.rect.left - m_area.left + space + paragraph.leftIndent + paragraph.firstLineIndent;
        const Twips right = std::min(item.rect.right, m_area.right) - m_area.left - space - paragraph.rightIndent;
        // Shading begins at the indentation, and a tab must lead somewhere.
        const bool isIndented = m_line.empty() && (item.shading == pages::noColour || left <= 0);
        const std::string stop = paragraph.getShownAlignment() == vxRightAlign ? "\\tqr" + word("tx", right)
            : paragraph.alignment == vxHorCenterAlign ? "\\tqc" + word("tx", (left + right) / 2)
            : isIndented                              ? word("li", left)
                                                      : word("tx", left);
        m_stops += stop + (split ? "\\tqr" + word("tx", right) : "");
        m_line += stop.starts_with("\\li") ? "" : "\\tab ";
        // In a line from left to right. The outer marks keep a number between two such texts as it is.
        m_line += paragraph.isRightToLeft ? "\\u8206?\\u8235?" : "";
        m_tables.appendRuns(m_line, *item.object, paragraph, Tables::LineBreaks::kept);
        m_line += paragraph.isRightToLeft ? "\\u8236?\\u8206?" : "";
        if (getHeight(paragraph) > height)
            highest = &item;
        height = std::max(height, getHeight(paragraph));
        distance = std::max(distance, getLineDistance(paragraph));
        isHigh |= hasHighLines(paragraph);
    }
    // A last text that fills its cell may reach over the edge, or word processors that measure it wider would break it.
    const pages::Object& last = *columns.back()[0].object;
    if (m_depth > 0 && last.text.paragraphs[0].getShownAlignment() == vxLeftAlign
        && m_area.right - getTextExtent(last).right < overlapOfNeighbours)
        m_stops += word("ri", -getLargestFont(last.text.paragraphs[0].lines[0]).size);
    startParagraph(*highest, height);
    m_text += isHigh ? writeLineHeight(distance) : "";
    m_text += m_stops;
    m_text += m_tables.writeFont(columns[0][0].object->text.paragraphs[0].lines[0]);
    m_text += m_line;
}

// A row has no space before it, so an empty paragraph makes that.
Twips Flow::beginTableAt(Twips top, const Item* first)
{
    shadeUpTo(top, first);
    m_shading = first ? first->shading : pages::noColour;
    addSpace(top);
    return std::clamp(m_top, top, top + overlapOfNeighbours); // below the frame above it
}

} // namespace rtf

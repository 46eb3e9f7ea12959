#pragma once

#include "plugins/rtfwriter/RtfRows.h"
#include "plugins/rtfwriter/RtfText.h"

#include <functional>

namespace rtf {

inline constexpr Twips narrowestCell = 60;
inline bool doTouch(const Items& left, const Items& right) // no cell fits between these columns
{
    return getBounds(right).left - getBounds(left).right < narrowestCell;
}

struct HighCell { // goes through several rows
    TwipRect rect;
    Items items;
    bool isBegun = false;
};

// Fills the page, or a cell, from top to bottom with paragraphs and tables. The text is appended to `out`.
class Flow {
public:
    enum class Place { page, cellWithTables, cell };

    Flow(Tables&, Place, int depth, const TwipRect& area, std::string& out, pages::Colour background = pages::noColour);

    // The texts of a coloured section share a cell of its height. Otherwise each row reaches to the next one.
    void addRows(Items, const TwipRect& section = {}, pages::Colour = pages::noColour);
    struct Part { // of a row, up to the next one
        Twips left;
        Items items;
        std::function<void(Flow& cell)> fill = {}; // in place of the items
        HighCell* high = nullptr; // has the items if the part belongs to it
    };
    // Adds a table row whose cells have the frames as their borders.
    void addFramedRow(std::vector<Part>, const TwipRect& band, pages::Colour, std::span<const pages::Box> frames);
    void addStrip(const TwipRect& section, pages::Colour); // of nothing but its colour
    void skipTo(Twips top); // leaves no space for what lies above
    void endPage();
    const TwipRect& getArea() const { return m_area; }

private:
    void moveOn(Twips top, Twips height) { m_top = pages::limit(std::int64_t {std::max(m_top, top)} + height); }
    bool hasOwnColour(const Item& item) const
    {
        return item.shading != pages::noColour && item.shading != m_background;
    }
    bool needsTab(const Item&) const;
    void startParagraph(const Item&, Twips height);
    void closeParagraph(); // The last one of a cell stays open, since the cell's end ends it.
    void shadeUpTo(Twips top, const Item* next = nullptr);
    void addShade(pages::Colour, const TwipRect& section, Twips end);
    void addSpace(Twips end, pages::Colour = pages::noColour);
    Twips takeSpace(Twips end);
    void addLine(const Item&);
    void endLine(Twips next);
    void addLevelLines(Items, const TwipRect& bounds);
    void addObject(const Item&);
    void addTabbedLine(const Bands& columns);
    void endCell();
    std::string writeBorder(const pages::Box&, std::string_view side, VXLineStyle);

    Twips beginTableAt(Twips top, const Item* first = nullptr); // returns where its first row begins
    void addRow(std::string_view definition, std::string_view cells, Twips lineBelow = 0);
    std::string writeCellFormat(const Items&);
    std::string writeEmptyCell() const;
    void addGrids(Items row);
    struct Cell { // of a table where it may reach over several rows
        TwipRect rect;
        pages::Box look;
        Items items;
    };
    void addGrid(const pages::Grid&, const Items& inCorner);
    void addTiles(const Items& boxes, std::span<const TwipRect> places);
    void addCells(std::span<const Cell>);
    void addRowOfCells(std::span<const Cell* const>, const TwipRect& row);
    void addTable(Bands columns, const TwipRect& bounds);
    void joinTables(Bands& columns, const TwipRect& bounds) const;
    Twips findRoomAbove(const Bands& columns, Twips top) const;
    bool needsTable(const Items& column, const TwipRect& bounds) const;
    void addBand(const Items&, const TwipRect&, pages::Colour);
    std::string writeFrames(const TwipRect& cell, const TwipRect& row, std::span<const pages::Box> frames);

    Tables& m_tables;
    const Place m_place;
    const int m_depth; // the number of tables around it
    const TwipRect m_area;
    Twips m_top; // how far the text has come
    Twips m_lineBelow = 0; // of the last table row; it lies between this row and the next, or takes room of its own
    int m_rowsOfTable = 0; // of the one at the end of the text
    Twips m_taken = 0; // from the height of each paragraph, which has only one line
    std::string& m_text;
    const pages::Colour m_background; // of the cell
    std::string m_stops; // of the current line
    std::string m_line;
    pages::Colour m_shading = pages::noColour; // of the last row or paragraph
    TwipRect m_shaded; // the section that has it
    bool m_isParagraphOpen = false;
    bool m_isLineAbove = false; // the open paragraph is a line, which is drawn as its upper border
    Twips m_openLine = 0; // its thickness if the open paragraph is a line, and has no height yet
};

} // namespace rtf

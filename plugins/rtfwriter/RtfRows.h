#pragma once

#include "plugins/rtfwriter/RtfItems.h"

#include <deque>

// Finds the rows and columns in which items lie.
namespace rtf {

using Bands = std::pmr::vector<Items>; // rows or columns

inline constexpr Twips aboveLetters = 30; // A line that touches the upper edge of a text lies above it.
bool crosses(const Item& line, const Item&); // if that begins above the line

Bands cutIntoRows(Items);
Bands cutIntoColumns(Items row); // A line across several columns is cut into pieces.
bool areOn(pages::Colour, const Items&); // Lines don't count.
bool areOneLine(const Items& row); // as far as a paragraph with tab stops can show it, which has only one colour

bool haveRoomForTabs(const Bands& columns);
// Whether a cell can show these items as they stand. It has no columns but those of tab stops.
bool fitOneCell(const Items&);

bool isCrossed(const TwipRect& box, const Items&); // Neighbours may overlap its edges a little.
// A box becomes one item with all that lies in it, unless something crosses its edge. So does a subreport whose colours
// end at its edge. The smallest box comes first. What lies in boxes moves to `joined`, which must outlive the items.
void joinItemsInBoxes(std::span<const pages::Box>, const Frames& all, const TwipRect& area, pages::Colour shading,
    Items&, std::deque<Items>& joined);

// Returns the places of boxes that fill a rectangle without gaps, where some begin beside the middle of others, as in a
// pedigree. They are cells of one table. Returns nothing for other items.
std::vector<TwipRect> findTiles(const Items&);
void joinRowsOfTiles(Bands& rows);

// The edges between the rows of a table. Neighbours may overlap a little.
class Edges {
public:
    Edges(std::span<const TwipRect> cells, Twips TwipRect::*start, Twips TwipRect::*end);

    void add(Twips place); // although there may be another one close to it
    std::size_t findNearest(Twips place) const;
    std::size_t getCount() const { return m_places.size(); }
    Twips operator[](std::size_t index) const { return m_places[index]; }

private:
    std::vector<Twips> m_places;
};

} // namespace rtf

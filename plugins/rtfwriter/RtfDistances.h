#pragma once

#include "ktlib/base/Geometry.h"

// All tolerances and least sizes of editable RTF.
namespace rtf {

// Edges
inline constexpr Twips overlapOfNeighbours = 90; // at most, of texts and frames that stand side by side
inline constexpr Twips near = overlapOfNeighbours / 2; // A text that reaches less over an edge ends there.
inline constexpr Twips hair = 15; // Frames and colours that are further apart keep the gap between them.
inline constexpr Twips widestEdge = 150; // of frames that touch. They may overlap as much where one was moved inwards.
inline constexpr Twips narrowestCell = 45;

// Lines of text
inline constexpr Twips aboveLetters = 30; // A line that touches the upper edge of a text lies above it.
inline constexpr Twips unevenness = 60; // of texts on one line
inline constexpr Twips belowLetters = 4; // a part of the font's size, in which a line underlines a text
inline constexpr Twips unevenHeight = 16; // a part of the height of lines that have the same one
inline constexpr double usualHeight = 1.3; // of a line, in parts of its font's size
inline constexpr Twips gapForTab = 90; // A text that comes closer to the next one would push it to a later tab stop.

// Room for texts that other programs measure a little wider
inline constexpr Twips roomForBorder = 30; // in a cell
inline constexpr Twips leastRoom = 8;
inline constexpr Twips moreWidth = 200; // a part of a text's width
inline constexpr Twips betweenScripts = 4, atBlank = 16; // parts of the font's size, a little more than they take
inline constexpr Twips besideSpacedLines = 10; // and this part of their width, for a border or signs of another font
inline constexpr Twips partBesideSpacedLines = 100;
inline constexpr Twips widestSpacing = 50; // a part of the font's size. More would be seen where a line ends early.
inline constexpr Twips mostAtBottom = 360; // of the page; printers need no more

// Drawn lines
inline constexpr Twips thickestBorder = 75; // that RTF allows
inline constexpr Twips leastLine = 5; // The paragraph of a line is at least as high, and with the line as the next one.
inline constexpr Twips leastLineWithBorder = 10;
inline constexpr Twips lowestLine = 25; // of the smallest letters, which a lower picture needs no room for
inline constexpr Twips highestLine = 20;
inline constexpr Twips leastBrokenLine = 200; // whose dashes are the border of a paragraph
inline constexpr Twips largestDot = 300; // on a vertical line, such as that of the years

// A damaged report may pile up many more things.
inline constexpr std::ptrdiff_t mostCompared = 500; // each with each other
inline constexpr std::size_t mostInTable = 5000; // things, or marks of a page

} // namespace rtf

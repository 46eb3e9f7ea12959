#pragma once

#include "ktlib/base/Geometry.h"

// How near two things are that a worksheet takes for one, and how far apart those that it shows apart. Each of them was
// chosen by looking at many documents, so look at many when you change one.
namespace worksheet {

inline constexpr Twips usualColumnWidth = 1440;
inline constexpr Twips usualRowHeight = 240;
inline constexpr Twips halfRow = usualRowHeight / 2; // Texts that begin within it share a line.

// --- Columns

inline constexpr Twips closeToEdge = 90; // so close that an object begins there
inline constexpr Twips exactly = closeToEdge / 3; // where a frame would be seen to move
inline constexpr Twips hair = 15; // that needs no further column or row
inline constexpr Twips widestShift = 144; // of an object on the page
inline constexpr Twips narrowestGap = 360; // that gets a column
inline constexpr Twips besideFrame = 30; // from an object to the middle of the line around it
inline constexpr Twips narrowestSeenGap = 60; // between two frames
inline constexpr Twips aroundTotal = 2 * closeToEdge; // A frame may lie around a total, and end with its column.
inline constexpr Twips slightlyWider = 720; // what a total may be than the figures above it
inline constexpr Twips narrowestColumn = 120;
inline constexpr Twips widestColumn = 25000;
inline constexpr double widestRecord = 1.5; // of several lines, in widths of the paper, on which the sheet is printed
inline constexpr Twips inwards = 4; // a part of a text's width, by which the edge at which it isn't aligned may move
inline constexpr Twips besideLine = 10; // a part of a line's length, by which it may end beside an edge
inline constexpr double acrossPage = 0.9; // a part of the page's width

// --- Rows

inline constexpr Twips visibly = 50; // between edges that get rows of their own
inline constexpr Twips slightly = 30; // between heights that look the same
inline constexpr Twips roughly = 90; // between the lower ends of texts
inline constexpr Twips lowestEnd = 150; // of a cell below its text
inline constexpr Twips lowestEndOfMiddle =
    120; // likewise, for one that stands in the middle, and so moves by half of it
inline constexpr Twips nearBottom = 100; // of a baseline
inline constexpr Twips widestPageGap = 2 * usualRowHeight; // that is left of the empty part of a page
inline constexpr double usualLine = 1.15, lineOfHighLetters = 1.5; // in parts of the font's size
inline constexpr double mostHighLines = 0.92,
                        mostEastAsianLines = 0.97; // parts of that, which most lines of a text need
inline constexpr double partOfLine = 0.1; // that a frame may lack, since the height of a line is an estimate
inline constexpr Twips aroundLine = 30, aroundLines = 40; // above and below a text
inline constexpr Twips plainLine = 255, plainHighLine = 300; // without formats, where programs round up to whole pixels

// --- Cells

inline constexpr Twips besideText = 80; // the inner margins of a cell
inline constexpr Twips usualPadding = 60; // a part of these that a page has, too
inline constexpr Twips reserve = 32; // a part of a text's width, for programs that measure a little wider
inline constexpr Twips mostShrinking = 3; // a part of a cell's width, by which a text may exceed it
inline constexpr Twips usualTabWidth = 360; // as on the pages
inline constexpr Twips widestInTabs = 3; // a part of its frame that a text in a column between tabs has at most
inline constexpr std::size_t shortText = 50; // letters, which reach over no paper
inline constexpr Twips usualPixel = 10; // of a picture with texts
inline constexpr Twips widestThinLine = 25;
inline constexpr Twips widestMediumLine = 45;
inline constexpr Twips widestLine = closeToEdge; // A thinner box gets no cells of its own.

// --- Damaged reports, which may pile up many more things

inline constexpr std::ptrdiff_t mostCompared = 1000; // each with each other
inline constexpr std::ptrdiff_t mostLinesCompared = 100;
inline constexpr std::size_t mostUnknownFrames = 100; // or the sheet could get too many columns

} // namespace worksheet

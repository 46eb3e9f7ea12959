#pragma once

#include "plugins/rtfwriter/RtfFlow.h"

// Cells that go through several rows of a table, such as that of a photo beside the lines of a form.
namespace rtf {

inline constexpr Twips overlap = overlapOfNeighbours / 2; // of a text and a line
inline constexpr std::size_t mostCells = 60; // Word processors allow 63 in a row.

// Takes what stands beside the end of a row. The cells are only as large as that yet.
std::vector<HighCell> takeHighItems(Items&, std::span<const pages::Box>, std::span<const TwipRect> ends);
// Returns the cells as they are in a table with these rows and lines. They hold all items that lie there.
std::vector<HighCell> makeHighCells(std::vector<HighCell>, Items&, const TwipRect& area, std::span<const Twips> rows,
    std::span<const pages::Box> frames);

} // namespace rtf

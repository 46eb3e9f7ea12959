#pragma once

#include "plugins/rtfwriter/RtfFlow.h"
#include "plugins/rtfwriter/RtfPages.h"

// Boxes and vertical lines that go through several rows. They are borders of all cells there.
namespace rtf {

using Sections = std::span<const pages::Section* const>;

// Whether a frame joins the next section to these.
bool areJoined(const Frames&, Sections, const pages::Section& next);
// Adds what lies in the area, which belongs to the sections that were joined.
void addSections(Flow&, Sections, const TwipRect& area, Items, const Frames&, PageEnd);

} // namespace rtf

#pragma once

#include "plugins/rtfwriter/RtfFlow.h"
#include "plugins/rtfwriter/RtfPages.h"

// Boxes and vertical lines that go through several rows. They are borders of all cells there.
namespace rtf {

using Sections = std::span<const pages::Section* const>;

// Whether a frame joins the next section to these.
bool areJoined(const Frames&, Sections, const pages::Section& next);
// Returns false if the sections have no such frames, or are better shown in another way.
bool addFramedSections(Flow&, Sections, const TwipRect& area, const Items&, const Frames&, PageEnd);

} // namespace rtf

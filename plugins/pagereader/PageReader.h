#pragma once

#include "ktlib/base/KTResult.h"
#include "plugins/pagereader/Page.h"

struct PageSections;

// These read what the engine hands to page formats and viewers. Damaged or incomplete bytes give an error code.
namespace pages {

// Whether the reader gets a wide page in parts. Each part leaves what begins at its right edge to the next one.
enum class PageWidth : bool { inParts, whole };

// A text or picture that reaches over the edge of a wide page's part belongs to the part where it begins, whose margin
// shows its end. Only what is longer comes again.
bool isOnNeighbour(const Page&, Twips left, Twips right);

KTResult<Page> readPage(std::span<const std::byte>, PageWidth = PageWidth::inParts);

// Reads a page whose sections are values. A page that emptyPage() returned gives its memory for the new one.
KTResult<Page> readPage(std::span<const std::byte>, PageSections&, Page emptied, PageWidth = PageWidth::inParts);
Page emptyPage(Page); // keeps only the memory of sections and plain values
KTResult<GroupTree> readGroupTree(std::span<const std::byte>);

} // namespace pages

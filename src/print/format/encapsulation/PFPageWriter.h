#pragma once

#include "ktlib/base/KTResult.h"
#include "print/format/Forward.h"
#include "print/format/encapsulation/PFEncapsulationProperties.h"
#include "print/totaller/DSGroupNodeRef.h"

struct PFPageViewContext;
struct PageSections;

// Returns the group of that level which the section's record belongs to, or nothing in a report without records.
KTResult<std::optional<DSGroupNodeRef>> findGroupOfSection(const PFFormattedSection&, std::uint16_t level);

// Returns in how many parts a page is written: one, unless the properties ask for horizontal pages.
std::uint32_t getHorizontalPageCount(const PFFormattedPage&, const PFEncapsulationProperties&);

// Returns one of these parts, counted from 1, in the page format. The page must belong to the PFInfo. A view is
// written along for the viewer that asked for it. Sections go to the last argument if there is one; it must be empty.
KTResult<std::vector<std::byte>> storeToPageArchive(const PFFormattedPage&, std::uint32_t horizontalPage, const PFInfo&,
    const PFEncapsulationProperties&, const PFPageViewContext* = nullptr, PageSections* = nullptr);

#pragma once

#include "print/pageformat/PageRecords.h"

// What every request of a viewer carries.
struct PFViewRequest {
    PFPageViewContext view = {};
    KTString selectionFormula = {}; // replaces the report's record selection, unless it is empty
};

// Where a search begins, or where it has found something.
struct PFPagePlace {
    std::uint32_t pageNumber = 1;
    std::int32_t section = 0; // its index on the page
};

#pragma once

#include "ktlib/base/KTCode.h"
#include "reportdef/Forward.h"

// The alignment of the columns, and of single objects in the page header and footer.
enum class RDArrangement : std::uint32_t { asTheyAre = 0, left = 1, centred = 2, right = 3 };

// Lays the objects of a report out in columns across the page, after a format style was applied. The objects must
// already be attached to guidelines. Returns false when there was nothing to arrange.
bool arrangeObjects(RDReportDefinition&, RDArrangement pageHeader, RDArrangement pageFooter, RDArrangement columns);

#pragma once

#include "ktlib/base/KTCode.h"
#include "reportdef/Forward.h"

// Where single objects of the page header and footer go, and the columns.
enum class RDArrangement : std::uint32_t { asTheyAre = 0, left = 1, centred = 2, right = 3 };

// Lays the objects of a report out in columns across the page, after a format style was applied. Objects have been
// attached to guidelines by their positions before. False when there was nothing to arrange.
bool arrangeObjects(RDReport&, RDArrangement pageHeader, RDArrangement pageFooter, RDArrangement columns);

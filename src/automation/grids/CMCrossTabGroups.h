#pragma once

#include "automation/base/VCOMFront.h"
#include "reportdef/grid/RDCrossTabObject.h"

Ref<KTDualObject> createCrossTabGroups(RDCrossTabObject&, RDGridAxis);

// Returns whether a cross-tab can group or summarise the field's values.

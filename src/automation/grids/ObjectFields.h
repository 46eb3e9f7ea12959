#pragma once

#include "automation/base/VCOMFront.h"
#include "reportdef/Forward.h"

// Each call returns a new view of a list of the object.
Ref<KTDualObject> createObjectSummaryFields(RDReportObject& chartOrCrossTab);
Ref<KTDualObject> createConditionFields(RDReportObject& chart);

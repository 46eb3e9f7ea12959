#pragma once

#include "automation/base/VCOMFront.h"
#include "reportdef/containers/Forward.h"

KTResult<RDReportDocument*> findSubreport(const RDSubreportObject&); // fails when its document was removed
Ref<KTDualObject> createSubreportLinks(RDSubreportObject&);

#pragma once

#include "automation/base/VCOMFront.h"
#include "reportdef/containers/Forward.h"

// The automation objects of areas, sections, report objects and alerts, as the Report object and the module reach them.

void registerLayoutProxies(); // once, when the engine starts

// Each call returns a new view of the report's list.
Ref<KTDualObject> createAreas(RDReportDocument&);
Ref<KTDualObject> createSections(RDReportDocument&);
Ref<KTDualObject> createReportAlerts(RDReportDocument&);

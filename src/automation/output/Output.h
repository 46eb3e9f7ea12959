#pragma once

#include "ktlib/automation/KTDualObject.h"
#include "reportdef/containers/Forward.h"

// The objects through which a host steers and watches the jobs of a report. Each call creates a new one.
Ref<KTDualObject> createExportOptions(RDReportDocument&);
Ref<KTDualObject> createPrintingStatus(RDReportDocument&);
Ref<KTDualObject> createPageEngine(RDReportDocument&);

Variant bytesToVariant(std::span<const std::byte>); // an array, which is how hosts get pages and documents

#pragma once

#include "reportdef/containers/Forward.h"

// Restyles and rearranges a report by its settings.reportFormatStyle. All lines and boxes are replaced by those of the
// style. The objects keep their new formats like any others.
void applyFormatStyle(RDReportDefinition&);

#pragma once

#include "charts/options/RDChartOptions.h"
#include "reportdef/Forward.h"

// Generates a title from the fields of a chart: "Sum of Amount / Country". A cross-tab without groups leaves the titles
// that would name them as they are.
KTString makeDefaultTitle(
    RDChartTitle, const RDChartOptions&, const RDValueGridDefinitionBase&, const RDReportDefinition&);

KTString makeSubtitleFor(const KTString& group); // "For Canada"

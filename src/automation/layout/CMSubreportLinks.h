#pragma once

#include "automation/base/VCOMFront.h"
#include "reportdef/containers/Forward.h"

KTResult<RDReportDocument*> findSubreport(const RDSubreportObject&); // fails when its document was removed
Ref<KTDualObject> createSubreportLinks(RDSubreportObject&);
// Adds the conditions of a subreport's links that its selection formula lacks, after a host has put another text.
void restoreLinkConditions(RDReportDocument& subreport, const RDFormulaFieldDefinition& selection);

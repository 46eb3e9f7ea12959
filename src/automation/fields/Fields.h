#pragma once

#include "automation/base/VCOMFront.h"
#include "reportdef/containers/Forward.h"

// The automation objects of fields, parameters and sorting, as the Report object and the module reach them.

void registerFieldProxies(); // once, when the engine starts

// Each call returns a new view of the report's list.
Ref<KTDualObject> createFormulaFields(RDReportDocument&);
Ref<KTDualObject> createParameterFields(RDReportDocument&);
Ref<KTDualObject> createGroupNameFields(RDReportDocument&);
Ref<KTDualObject> createSummaryFields(RDReportDocument&);
Ref<KTDualObject> createRunningTotalFields(RDReportDocument&);
Ref<KTDualObject> createSQLExpressionFields(RDReportDocument&);
Ref<KTDualObject> createRecordSortFields(RDReportDocument&);
Ref<KTDualObject> createGroupSortFields(RDReportDocument&);

// The classes that hosts create themselves.
Ref<KTDualObject> createParameterValue();
Ref<KTDualObject> createParameterValues();
Ref<KTDualObject> createParameterValueInfo();
Ref<KTDualObject> createParameterValueInfos();

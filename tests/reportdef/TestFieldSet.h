#pragma once

#include "reportdef/TestReport.h"

// Loads a stored field set into a new report, as the definition does. Nothing is compiled until the change is ended.
inline KTCode loadFieldSet(TestReport& report, KTRecordArchive& archive)
{
    report.definition.beginChangingReportStructure();
    while (RDFieldDefinition* field = report.fields().getField(RDFieldKind::specialVar, 0))
        report.fields().removeField(*field);
    TRY(report.fields().loadFieldSet(archive));
    return report.fields().resolveAfterLoad();
}

inline void endChange(TestReport& report)
{
    (void)report.definition.endChangingReportStructure(RDReportDefinition::KeepPrinter::yes);
}

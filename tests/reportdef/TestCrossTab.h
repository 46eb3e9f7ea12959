#pragma once

#include "reportdef/TestReport.h"
#include "reportdef/grid/RDCrossTabObject.h"

// Adds a cross-tab with sums to a section.
//
//   RDCrossTabObject& crossTab = addCrossTab(report, report.reportHeader(), {u"t.region", u"t.city"}, {u"t.year"},
//       {u"t.amount"});
//   addSummary(crossTab, report.databaseField(u"t.amount"), RDSummaryOperation::median);
//
// Call RDCrossTabObject::registerMaker() before opening a report that has one, unless the engine was started.

inline RDSummaryFieldDefinition& addSummary(
    RDCrossTabObject& crossTab, RDFieldDefinition& field, RDSummaryOperation operation = RDSummaryOperation::sum)
{
    return *crossTab.getDefinition().addSummarizedField({.field = &field, .operation = operation}).take();
}

inline RDCrossTabGroup& addGroup(RDCrossTabObject& crossTab, RDGridAxis axis, RDFieldDefinition& field)
{
    return *crossTab.getDefinition().addGroup(axis, RDGroupOptions(&field)).take();
}

inline RDCrossTabObject& addCrossTab(TestBuilder& report, RDSection& section, const std::vector<KTString>& rows = {},
    const std::vector<KTString>& columns = {}, const std::vector<KTString>& sums = {})
{
    RDCrossTabObject::registerMaker();
    RDCrossTabObject& crossTab = report.definition.insertObject(RDCrossTabObject::create(section).take(), section, {});
    for (const KTString& name : rows)
        addGroup(crossTab, RDGridAxis::rows, report.databaseField(name));
    for (const KTString& name : columns)
        addGroup(crossTab, RDGridAxis::columns, report.databaseField(name));
    for (const KTString& name : sums)
        addSummary(crossTab, report.databaseField(name));
    section.growToObjects();
    return crossTab;
}

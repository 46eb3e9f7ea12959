/*
 * Adds a cross-tab to the items report and suppresses section D. The member crossTab is created
 * before the constructor body runs, which then fills in its groups and its summary.
 */
#pragma once

#include "ktlib/automation/KTProxy.h"
#include "plugins/records/ItemsReport.h"
#include "reportdef/grid/RDCrossTabObject.h"

// A cross-tab of the prices by kind and id, and by whether an item is dear.
class CrossTabReport : public ItemsReport {
protected:
    CrossTabReport()
    {
        section(u"D").put(u"Suppress", true);
        // A price of exactly 100 counts as cheap.
        report(u"FormulaFields")(u"Add", u"class", u"if {items.price} > 100 then 'dear' else 'cheap'");
        report(u"FormulaFields")(u"Add", u"id", u"'#' + ToText({items.id}, 0)");
        crossTab(u"RowGroups")(u"Add", u"{items.kind}");
        crossTab(u"RowGroups")(u"Add", u"{@id}");
        crossTab(u"ColumnGroups")(u"Add", u"{@class}");
        crossTab(u"SummaryFields")(u"Add", u"{items.price}");
    }

    RDCrossTabObject& engineObject() const
    {
        // Gets from the automation interface to the engine's own object, which the report keeps.
        return *KTProxy::RealObjectFromInterface<RDCrossTabObject>(crossTab.object());
    }

    Late crossTab = section(u"RF")(u"AddCrossTabObject", 0, 0);
};

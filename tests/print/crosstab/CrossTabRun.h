#pragma once

#include "print/TestRun.h"
#include "print/crosstab/DSCrossTabGrid.h"
#include "reportdef/TestCrossTab.h"

// Returns the cross-tab's grid for each group of its level, as pages would ask for them.
inline std::string dumpGrids(TestRun& run, const RDCrossTabObject& crossTab)
{
    std::string text;
    for (auto context = run.start(run.check()); !context->isEndOfData(); require(context->advanceRecord())) {
        if (context->isOnFirstRecord()
            || (context->isGroupStart() && context->getGroupStartLevel() <= crossTab.getGroupLevel()))
            text += (text.empty() ? "" : "\n\n") + require(context->getCrossTabGrid(crossTab))->dump();
    }
    return text;
}

inline RDCrossTabObject& getFirstCrossTab(TestRun& run)
{
    return static_cast<RDCrossTabObject&>(*run.report.definition.crossTabs.front());
}

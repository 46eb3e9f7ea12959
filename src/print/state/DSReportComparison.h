#pragma once

#include "print/state/DSReportChanges.h"
#include "print/state/DSReportSnapshot.h"
#include "print/state/DSUsedFields.h"

// Compares a snapshot with the present report, and brings it up to date on the way.
class DSReportComparison {
public:
    DSReportComparison(DSReportSnapshot&, const DSReportDefinitionInterface&);

    DSReportChanges run();
    bool hasOtherFields() const { return m_hasOtherFields; } // the lists of columns or formulas differ in any way
    // Whether an exception that has left run() takes changes with it that the snapshot already has.
    bool hasFoundChanges() const
    {
        return m_hasOtherFields || m_isCaseChanged || m_areNullsChanged || m_areTimesChanged || m_changes.anyChange();
    }

private:
    void checkColumns();
    void checkFormulas();
    void addFormulasWithVariables(std::span<const DSTimedField>);
    void checkSelection(DSFieldItem&, RDFormulaFieldDefinition&, DSChange);
    void checkSummaries();
    void checkRunningTotals();
    void checkAlerts();
    void checkGrouping();
    void checkCrossTabs();
    void checkDiscardingGroups(std::span<const DSGroupItem>);
    void checkAnalysisObjects(); // in DSAnalysisObjectItem.cpp
    void checkSorting(std::vector<DSSortItem>&, std::span<RDSortField* const>, DSChange);

    bool hasOtherValues(RDFieldDefinition*) const;
    bool hasOtherOrder(const DSBoundField&) const;
    bool hasOtherValues(const DSSummaryItem&) const;
    bool hasOtherValues(const DSAnalysisObjectItem&) const;
    bool hasOtherValues(const DSCrossTabItem&) const;
    bool hasOtherGroups(const DSGroupItem::Grouping&) const;

    DSReportSnapshot& m_snapshot;
    const DSReportDefinitionInterface& m_run;
    RDReportDefinition& m_report;
    DSReportChanges m_changes;
    std::unordered_set<const RDFieldDefinition*> m_changedFormulas;
    bool m_isCaseChanged;
    bool m_areNullsChanged;
    bool m_areTimesChanged;
    bool m_areVariablesChanged = false;
    bool m_hasOtherFields = false;
};

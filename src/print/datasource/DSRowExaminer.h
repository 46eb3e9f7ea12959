#pragma once

#include "formulas/base/FLFormulaVariable.h"
#include "ktlib/base/KTResult.h"
#include "print/selection/PFSimplifiedSelection.h"

class DSDataSource;
class RDFormulaFieldDefinition;
class RDReportAlert;
class RDReportDefinition;
class SRRecord;
struct DSFieldPlace;

// What each record of a pass goes through: its formulas, conditions and alerts, looked up once.
class DSRowExaminer {
public:
    enum class Selection : bool { doneByDatabase, needed };
    DSRowExaminer(DSDataSource&, Selection);

    std::span<RDReportAlert* const> getAlerts() const { return m_alerts; }
    bool isSelecting() const { return !m_conditions.empty() || !m_discardingOrders.empty(); }
    KTResult<bool> examine(SRRecord&); // evaluates the formulas, and returns whether the record is selected
    KTCode evaluateFormulas(SRRecord& record) { return evaluate(m_formulas, record); }
    KTResult<bool> isSelected(SRRecord&); // after its formulas were evaluated
    // The compiled lists count as uses of their parameters, which the host may by now have taken out of the selection.
    void releaseParameterLists();

private:
    struct Formula {
        RDFormulaFieldDefinition* field;
        const DSFieldPlace* place;
        const void* constant; // its result, if it needn't be evaluated
    };
    struct Condition {
        Condition(RDFormulaFieldDefinition&, DSDataSource&);

        RDFormulaFieldDefinition* formula;
        std::unique_ptr<PFSimplifiedSelection> forRun; // with long lists of parameter values compiled in, or null
    };

    void arrangeFormulas();
    KTCode evaluate(std::span<const Formula>, SRRecord&);
    KTResult<KTRef<FLFormulaVariableValueSet>> captureCounts(); // null if there is nothing to restore
    KTCode restoreCounts(const FLFormulaVariableValueSet&);
    KTResult<bool> testConditions();
    KTResult<bool> testOrders(SRRecord&);

    DSDataSource& m_source;
    // First those that the conditions need, then those of the discarding orders. The others may fail on a record that
    // isn't selected.
    std::vector<Formula> m_formulas;
    std::size_t m_countForConditions = 0;
    std::size_t m_countForOrders = 0; // with those before
    std::vector<Condition> m_conditions; // all must be true
    bool m_countsSelected = false; // the first have variables, in which records that aren't selected don't count
    std::vector<const DSFieldPlace*> m_discardingOrders; // of specified orders that drop their other values
    std::vector<RDReportAlert*> m_alerts;
};

RDFormulaFieldDefinition* getAlertCondition(const RDReportAlert&); // null when it has none
std::vector<RDReportAlert*> getActiveAlerts(const RDReportDefinition&);

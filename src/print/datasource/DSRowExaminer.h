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
    KTCode evaluateFormulas(SRRecord&);
    KTResult<bool> isSelected(SRRecord&); // after its formulas were evaluated
    // Returns the variables' values if the record may have to be taken out of them again, else null.
    KTResult<KTRef<FLFormulaVariableValueSet>> captureCounts();
    KTCode restoreCounts(const FLFormulaVariableValueSet*); // as captured; null changes nothing
    // The compiled lists count as uses of their parameters, which the host may by now have taken out of the selection.
    void releaseParameterLists();

private:
    struct Formula {
        RDFormulaFieldDefinition* field;
        const DSFieldPlace* place;
        const void* constant; // its result, if it needn't be evaluated
    };
    struct Condition {
        Condition(RDFormulaFieldDefinition&, FLRecordContext& constants);

        RDFormulaFieldDefinition* formula;
        std::unique_ptr<PFSimplifiedSelection> forRun; // with long lists of parameter values compiled in, or null
        bool usesFormulas = false; // directly or through others
    };

    KTResult<bool> testConditions();
    KTResult<bool> testOrders(SRRecord&);

    DSDataSource& m_source;
    std::vector<Formula> m_formulas;
    std::vector<Condition> m_conditions; // all must be true
    bool m_selectsFirst = false; // the conditions need none of the formulas
    bool m_countsSelected = false; // the formulas have variables, in which records that aren't selected don't count
    std::vector<const DSFieldPlace*> m_discardingOrders; // of specified orders that drop their other values
    std::vector<RDReportAlert*> m_alerts;
};

RDFormulaFieldDefinition* getAlertCondition(const RDReportAlert&); // null when it has none
std::vector<RDReportAlert*> getActiveAlerts(const RDReportDefinition&);

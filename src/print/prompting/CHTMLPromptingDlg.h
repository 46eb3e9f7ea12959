#pragma once

#include "print/prompting/CPromptingModelBuilder.h"

// The ways in which a report asks its user for parameter values. All of them need somebody to ask
// (UserInterface::isAttended), and fail with userCancelled when the user gives no answer.
class CHTMLPromptingDlg {
public:
    using Values = CPromptingModelBuilder::Values;

    // See CPromptingModelBuilder for `held`. The values must outlive this object.
    explicit CHTMLPromptingDlg(Values held)
        : m_held(held)
    {
    }

    // Asks for the missing values of a run of this document. Those that the lists of others depend on get a page first.
    // A failure outside a page, such as a refused logon, is shown to the user and also returned.
    KTCode runPrompting(RDReportDocument&);
    KTCode runPrompting(Values listed); // for exactly these

    // --- For designers
    KTCode showCurrentValues();
    // Returns the groups with the answers in their prompts. A group named "Parameter:…" also sets that parameter.
    KTResult<std::vector<PromptGroup>> runPromptingForGroups(RDReportDocument&, std::span<const PromptGroup>);

private:
    KTCode promptForReport(RDReportDocument&);
    KTCode promptForValues(Values listed);

    Values m_held;
};

// With nobody to ask, each missing value becomes its parameter's default. The error names one that has none.
KTCode answerPromptsUnattended(std::span<DSPromptingVarValue* const>);

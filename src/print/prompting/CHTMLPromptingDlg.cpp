#include "print/prompting/CHTMLPromptingDlg.h"

#include "data/DBDatabaseDefinition.h"
#include "ktlib/base/KTError.h"
#include "messages/database.h"
#include "messages/ktlib.h"
#include "prompting/CHTMLPromptingHost.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/parameters/DSPromptingVarValue.h"
#include "reportdef/fieldmgr/parameters/RDPromptAnswers.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"

using PromptOutcome = CHTMLPromptingHost::Outcome;

static KTResult<PromptOutcome> showQuestions(
    CPromptingModelBuilder& builder, CHTMLPromptingHost::Mode mode = CHTMLPromptingHost::Mode::asking)
{
    PromptingContext context = TRY(builder.buildPromptingContext());
    return CHTMLPromptingHost(builder.getQuestions(), std::move(context), mode).run();
}

static KTCode requireAnswer(PromptOutcome outcome)
{
    return outcome == PromptOutcome::answered ? success : KTRStoreError(codes::userCancelled);
}

static KTCode logOnToDatabases(RDReportDocument& run)
{
    for (RDReportDocument* document : run.getAllDocuments())
        TRY(DBDatabaseDefinition::of(document->getDefinition()).logon.openConnections());
    return success;
}

static KTCode showIfFailed(KTCode code)
{
    if (code.failed()) {
        const KTErrorChain errors = GetKTErrorChain(code);
        CHTMLPromptingHost::showFailure(errors);
        SetKTErrorChain(errors); // the host's own code may have run while the box was open
    }
    return code;
}

KTCode CHTMLPromptingDlg::runPrompting(RDReportDocument& document) { return showIfFailed(promptForReport(document)); }

KTCode CHTMLPromptingDlg::runPrompting(Values listed) { return showIfFailed(promptForValues(listed)); }

KTCode CHTMLPromptingDlg::promptForReport(RDReportDocument& document)
{
    CPromptingModelBuilder builder(m_held);
    if (const auto missing = builder.selectPromptedValues(); builder.needsListOfValues(missing)) {
        TRY(logOnToDatabases(document));
        TRY(promptForValues(builder.selectValuesNeededByLists(missing)));
    }
    TRY(builder.addParameterPrompts(builder.selectPromptedValues()));
    const PromptOutcome outcome = TRY(showQuestions(builder));
    if (outcome == PromptOutcome::cancelled)
        builder.markUnansweredParameters(document);
    TRY(requireAnswer(outcome));
    return builder.applyAnswers();
}

KTCode CHTMLPromptingDlg::promptForValues(Values listed)
{
    CPromptingModelBuilder builder(m_held);
    TRY(builder.addParameterPrompts(listed));
    TRY(requireAnswer(TRY(showQuestions(builder))));
    return builder.applyAnswers();
}

KTCode CHTMLPromptingDlg::showCurrentValues()
{
    CPromptingModelBuilder builder(m_held);
    TRY(builder.addViewOnlyPrompts());
    return showQuestions(builder, CHTMLPromptingHost::Mode::viewOnly).code();
}

KTResult<std::vector<PromptGroup>> CHTMLPromptingDlg::runPromptingForGroups(
    RDReportDocument& document, std::span<const PromptGroup> groups)
{
    CPromptingModelBuilder builder(m_held);
    builder.addGroupPrompts(groups, document);
    TRY(requireAnswer(TRY(showQuestions(builder))));
    return builder.buildAnsweredGroupList(groups);
}

KTCode answerPromptsUnattended(std::span<DSPromptingVarValue* const> values)
{
    std::vector<std::pair<DSPromptingVarValue*, DSPromptingVarValue>> answers;
    for (DSPromptingVarValue* value : values) {
        if (value->hasValue())
            continue;
        RDPromptingVarFieldDefinition& field = *value->getPromptingVarField();
        const std::vector<PromptValue> defaults = getDefaultPromptValues(field);
        if (defaults.empty())
            return KTRStoreError(codes::tableParameterWithoutValue, {}, field.getFormulaForm());
        answers.emplace_back(value, TRY(readValueList(defaults, field)));
    }
    for (const auto& [value, answer] : answers)
        value->answerByDefault(answer);
    return success;
}

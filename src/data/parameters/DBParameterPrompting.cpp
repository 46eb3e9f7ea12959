/*
 * Turns a table's input parameters into prompt questions, lets the user answer them in the
 * prompting host, and turns the answers into the form that buildParameterValues takes as given
 * values. The question set carries the data both ways: it goes in with proposed values and is read
 * again once the host has run.
 */
#include "data/parameters/DBParameterPrompting.h"

#include "data/DBDatabaseDefinition.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "prompting/CHTMLPromptingHost.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/parameters/DSPromptingVarValue.h"
#include "reportdef/fieldmgr/parameters/RDPromptAnswers.h"
#include "reportdef/fieldmgr/parameters/RDPromptValues.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"

// A parameter of the report with the same name and type contributes its list, limits and value.
static KTResult<PromptQuestion> makeTableQuestion(
    const DBDatabaseDefinition& database, const RDDatabaseParameter& asked)
{
    PromptQuestion question {.name = asked.name};
    Prompt& prompt = question.prompt;
    const auto* field = database.getOwner().getFieldManager().findPromptingVarFieldByName(asked.name);
    // The type must match too, or the list and limits would not fit the parameter. As
    // describeParameter turns integers into number, an integer parameter can match a number field
    // of the report.
    if (field && field->getValueType() == asked.valueType && field->getPromptObject()) {
        prompt = *field->getPromptObject();
        const DSPromptingVarValue* current = findCurrentParameterValue(database, asked.name);
        prompt.values = current ? TRY(fillValueList(*current)) : getDefaultPromptValues(*field);
    } else {
        prompt.text = asked.promptText;
        prompt.kind = valueTypeToPromptValueKind(asked.valueType);
    }
    // These follow the copy of the report's prompt on purpose: what the table's parameter permits
    // overrides what the report's field permits.
    prompt.allowsNull = asked.allowsNull;
    prompt.allowsMultipleValues = asked.allowsMultipleValues;
    prompt.allowsDiscreteValues = asked.allowsDiscreteValues;
    prompt.allowsRangeValues = asked.allowsRangeValues;
    // The proposals are tried in order: values from the report, then the parameter's own default,
    // then null. Each step applies only while the list is still empty.
    if (prompt.values.empty() && !asked.defaultValue.empty())
        prompt.values.push_back({.start = TRY(engineValueToPromptText(asked.valueType, asked.defaultValue))});
    if (prompt.values.empty() && asked.allowsNull)
        prompt.values.push_back({.isNull = true});
    return question;
}

// A null answer becomes a value with an empty start. Bounds are set for a range alone, and
// toVariant later tells a range from a single value by them.
static KTResult<DBParameterInfo::Value> toTableValue(RDValueType type, const PromptValue& answer)
{
    if (answer.isNull)
        return DBParameterInfo::Value();
    if (!answer.isRange)
        return DBParameterInfo::Value {valueToVariant(TRY(promptTextToEngineValue(type, answer.start)).data(), type)};
    RDPromptRange range = TRY(promptRangeToEngine(type, answer));
    return DBParameterInfo::Value {
        valueToVariant(range.start.data(), type), valueToVariant(range.end.data(), type), range.bounds};
}

KTResult<std::vector<DBParameterInfo>> promptForTableParameters(
    const DBDatabaseDefinition& database, const QETable& table)
{
    PromptSet questions;
    for (const QEParameter* parameter : table.getParameters()) {
        if (parameter->isInput())
            questions.push_back(TRY(makeTableQuestion(database, describeParameter(*parameter))));
    }
    CHTMLPromptingHost host(questions, {.toDisplayText = promptTextToDisplayText});
    // Any outcome other than an answer ends here, so no half-filled list reaches the caller.
    if (TRY(host.run()) != CHTMLPromptingHost::Outcome::answered)
        return KTRStoreError(codes::userCancelled);

    std::vector<DBParameterInfo> answers;
    for (const PromptQuestion& question : questions) {
        DBParameterInfo& info = answers.emplace_back(DBParameterInfo {.name = question.name});
        // The values get the type of the prompt's kind here; toVariant converts them to the
        // parameter's type later. A question left without values yields an entry that findGiven
        // treats as not given.
        for (const PromptValue& value : question.prompt.values)
            info.values.push_back(TRY(toTableValue(promptValueKindToValueType(question.prompt.kind), value)));
    }
    return answers;
}

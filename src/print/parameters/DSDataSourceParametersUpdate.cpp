/*
 * Decides which parameters of a document need a value of their own and brings the stored values in
 * line with them. Checking and collecting both start from getWantedFields, so they agree on what
 * counts. Collecting first drops entries that no longer fit, then adds and fills missing ones, and
 * finally picks those to ask for. The pointers it returns lead into m_values and end with the next
 * collecting or assignment. Links come from the main report's definition and matter for subreports
 * only.
 */
#include "print/parameters/DSDataSourceParameters.h"

#include "data/DBDatabaseDefinition.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/reportobj/subreports/RDPromptingVarLinks.h"

#include <set>

namespace {

using Strictness = DSPromptingVarValue::Strictness;

// Ties a subreport's parameter to the main report's field that feeds it. That field need not be a
// parameter itself, which is why findMainValue casts it.
struct Link {
    RDPromptingVarFieldDefinition* parameter;
    RDFieldDefinition* mainReportField;
};

// The result is empty for a main report and for a subreport without links. Incomplete links are
// left out, so their parameters still need a value of their own.
std::vector<Link> getLinks(const RDReportDocument& document)
{
    std::vector<Link> result;
    if (!document.isSubreport())
        return result;
    const auto* links = document.getMainReport().getDefinition().getSubreportPromptingVarLinks(document);
    if (!links)
        return result;
    for (const auto& item : links->getItems()) {
        if (item->isComplete())
            result.push_back({item->getParameterField(), item->getMainReportField()});
    }
    return result;
}

bool isLinked(const std::vector<Link>& links, const RDPromptingVarFieldDefinition* field)
{
    return std::ranges::count(links, field, &Link::parameter) > 0;
}

// Returns the parameters that need a value of their own.
std::vector<RDPromptingVarFieldDefinition*> getWantedFields(const RDReportDocument& document, DSParameterRules rules)
{
    auto fields = document.getDefinition().getFieldManager().getParametersInUse(rules.withDatabaseParameters);
    // The links are fetched once, when the lambda is created, and not again for each field.
    if (rules.usesLinks)
        std::erase_if(fields, [links = getLinks(document)](const auto* field) { return isLinked(links, field); });
    return fields;
}

// Gives null if the link starts from a field that is not a parameter, or if the main report's
// parameters hold no entry for it.
const DSPromptingVarValue* findMainValue(const Link& link, const DSDataSourceParameters& main)
{
    auto* field = castTo<RDPromptingVarFieldDefinition>(link.mainReportField);
    return field ? main.findPromptingVarValue(field->getParameterId()) : nullptr;
}

// A host may set a value before anything uses the parameter.
bool waitsForUse(const DSPromptingVarValue& value)
{
    // An entry without a field never waits, so collecting keeps it only if it is complete by
    // itself.
    const RDPromptingVarFieldDefinition* field = value.getPromptingVarField();
    return field && value.hasValue() && !field->isUsed() && !field->isAskedByDatabase();
}

Strictness strictnessOf(DSParameterRules rules) { return rules.isStrict ? Strictness::strict : Strictness::lenient; }

// Returns the value with which the parameter's table was added, if the database still has it.
const DSPromptingVarValue* findDatabaseValue(
    const RDReportDefinition& report, const RDPromptingVarFieldDefinition& field)
{
    if (field.parameterType != vxStoreProcedureParameter || !report.getDatabase())
        return nullptr;
    return DBDatabaseDefinition::of(report).findParameterValueById(field.getParameterId());
}

} // namespace

// Besides a complete value for each wanted field, the number of entries must match. With two
// wanted fields and three entries, one of them waiting for use, 3 - 1 = 2 fits. If the third were
// a leftover instead, the result would be false although both fields have their values.
bool DSDataSourceParameters::isComplete(DSParameterRules rules) const
{
    if (!m_document)
        return false;
    std::vector<RDPromptingVarFieldDefinition*> fields = getWantedFields(*m_document, rules);
    auto hasCompleteValue = [&](const RDPromptingVarFieldDefinition* field) {
        const DSPromptingVarValue* value = findPromptingVarValue(field->getParameterId());
        return value && value->isComplete(strictnessOf(rules));
    };
    auto count = std::ranges::count_if(m_values, [](const auto& value) { return !waitsForUse(*value); });
    return std::cmp_equal(fields.size(), count) && std::ranges::all_of(fields, hasCompleteValue);
}

// Copies each value, so the two objects share none. The own list is emptied first, hence the
// source must be another object.
void DSDataSourceParameters::takeValuesFrom(const DSDataSourceParameters& other)
{
    m_values.clear();
    for (const auto& value : other.m_values)
        m_values.push_back(std::make_unique<DSPromptingVarValue>(*value));
}

void DSDataSourceParameters::forgetDefaultAnswers()
{
    std::erase_if(m_values, [](const auto& value) { return value->isAnsweredByDefault(); });
}

std::vector<DSPromptingVarValue*> DSDataSourceParameters::collectPromptingValues(DSParameterRules rules)
{
    std::vector<Link> links = rules.usesLinks ? getLinks(*m_document) : std::vector<Link>();
    // Values of linked parameters go even if they are complete, because the main report supplies
    // them. Kept, they would also upset the count in isComplete.
    std::erase_if(m_values, [&](const auto& value) {
        const bool isKept = value->isComplete(Strictness::lenient) || waitsForUse(*value);
        return !isKept || isLinked(links, value->getPromptingVarField());
    });

    const std::vector<RDPromptingVarFieldDefinition*> fields = getWantedFields(*m_document, rules);
    // Holding addresses is fine while m_values grows, since each value lives in its own
    // allocation.
    std::set<const DSPromptingVarValue*> missing;
    std::set<std::uint16_t> incompleteGroups; // the Boolean parameters of a group are asked for together
    for (RDPromptingVarFieldDefinition* field : fields) {
        // Must be asked before the next line, which adds the entry.
        const bool isNew = !findPromptingVarValue(field->getParameterId());
        DSPromptingVarValue& value = getOrAddPromptingVarValue(*field);
        if (!field->allowsMultipleValues())
            value.keepLastValue();
        // The database's value only fills a gap and never replaces one that was given. It has to
        // come before the check below, or the parameter would be reported as missing.
        if (const auto* given = value.hasValue() ? nullptr : findDatabaseValue(m_document->getDefinition(), *field))
            value.copyValuesFrom(*given);
        // An entry without a value passes only if it was there before and is complete under the
        // rules. One that was just added is reported even under lenient rules.
        if (value.hasValue() || (!isNew && value.isComplete(strictnessOf(rules))))
            continue;
        missing.insert(&value);
        if (field->isInBooleanGroup())
            incompleteGroups.insert(field->getBooleanGroupNumber());
    }

    std::vector<DSPromptingVarValue*> toAskFor;
    // A second pass is needed because a group may prove incomplete only at a later field. If A and
    // B share group 3 and only B lacks a value, the first pass notes 3 at B, and this one returns
    // both A and B.
    for (RDPromptingVarFieldDefinition* field : fields) {
        DSPromptingVarValue* value = findPromptingVarValue(field->getParameterId());
        if (missing.contains(value)
            || (field->isInBooleanGroup() && incompleteGroups.contains(field->getBooleanGroupNumber())))
            toAskFor.push_back(value);
    }
    return toAskFor;
}

std::vector<DSPromptingVarValue> DSDataSourceParameters::collectLinkedPromptingValues(
    const DSDataSourceParameters& main) const
{
    std::vector<DSPromptingVarValue> values;
    for (const Link& link : getLinks(*m_document)) {
        const DSPromptingVarValue* value = findMainValue(link, main);
        // The entry is added only after the other two conditions hold, so pop_back removes just
        // the one that could not take the main report's values.
        if (value && link.parameter->parameterType == vxStoreProcedureParameter
            && !values.emplace_back(link.parameter).takeLinkedValues(*value))
            values.pop_back();
    }
    return values;
}

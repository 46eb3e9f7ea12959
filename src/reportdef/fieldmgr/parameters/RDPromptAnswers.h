#pragma once

#include "prompting/PromptSet.h"
#include "reportdef/fieldmgr/values/RDTypedValue.h"

class DSPromptingVarValue;
class RDPromptingVarFieldDefinition;

// Between the values of parameters and those that a prompting page shows and returns.

// The ends of a range in the layout of its type. An open end repeats the other one.
struct RDPromptRange {
    RDValueBytes start;
    RDValueBytes end;
    std::uint8_t bounds = 0; // rangeFlags
};
KTResult<RDPromptRange> promptRangeToEngine(RDValueType, const PromptValue& range);

KTResult<std::vector<PromptValue>> fillValueList(const DSPromptingVarValue&); // it must have a field
// Returns the answer as a value of the field. Fails for a null value or a range that the field doesn't allow.
KTResult<DSPromptingVarValue> readValueList(std::span<const PromptValue>, RDPromptingVarFieldDefinition&);

// Returns the values that a parameter has until somebody gives it others: its initial values, else the first of those
// that it offers. The result is empty if it has neither.
std::vector<PromptValue> getDefaultPromptValues(const RDPromptingVarFieldDefinition&);

// Returns a stored text in the form of new fields, for PromptingContext::toDisplayText.
KTString promptTextToDisplayText(PromptValueKind, const KTString&);

/*
 * Turns a parameter's answer into the items of a prompting page and back. fillValueList goes from
 * the engine's value to PromptValue items, readValueList from the items to a new value of the
 * field, and both convert one text at a time by the field's value type. promptRangeToEngine does
 * the part for ranges, where rangeFlags stand for the two bounds of a PromptValue. A conversion
 * that fails ends the whole list with its error. The remaining functions supply the values to
 * begin with and the texts to show.
 */
#include "reportdef/fieldmgr/parameters/RDPromptAnswers.h"

#include "ktlib/base/KTError.h"
#include "messages/promptpage.h"
#include "reportdef/fieldmgr/parameters/DSPromptingVarValue.h"
#include "reportdef/fieldmgr/parameters/RDPromptValues.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "values/PFValueText.h"

static std::uint8_t promptBoundToFlags(PromptValue::Bound bound, std::uint8_t included, std::uint8_t open)
{
    // An excluded end has no flag of its own: it is the absence of both.
    return bound == PromptValue::Bound::none ? open : bound == PromptValue::Bound::included ? included : 0;
}

static PromptValue::Bound flagsToPromptBound(std::uint8_t flags, std::uint8_t included, std::uint8_t open)
{
    using Bound = PromptValue::Bound;
    // The open flag is tested first, so it wins where both are set.
    return flags & open ? Bound::none : flags & included ? Bound::included : Bound::excluded;
}

KTResult<RDPromptRange> promptRangeToEngine(RDValueType type, const PromptValue& range)
{
    const std::uint8_t bounds = promptBoundToFlags(range.startBound, rangeFlags::lowIncluded, rangeFlags::noLow)
        | promptBoundToFlags(range.endBound, rangeFlags::highIncluded, rangeFlags::noHigh);
    // An open end takes the text of the other one. "Above 5" has the start 5 and the flag noHigh,
    // and becomes 5 to 5 with that flag, so readers must look at the bounds before they compare.
    RDValueBytes start = TRY(promptTextToEngineValue(type, bounds & rangeFlags::noLow ? range.end : range.start));
    RDValueBytes end = TRY(promptTextToEngineValue(type, bounds & rangeFlags::noHigh ? range.start : range.end));
    return RDPromptRange {std::move(start), std::move(end), bounds};
}

KTResult<std::vector<PromptValue>> fillValueList(const DSPromptingVarValue& value)
{
    const RDPromptingVarFieldDefinition& field = *value.getPromptingVarField();
    std::vector<PromptValue> list;
    if (value.holdsNullValue())
        list.push_back({.isNull = true});
    for (std::size_t i = 0; i < value.getNValues(); ++i)
        list.push_back({.start = TRY(engineValueToPromptText(field.getValueType(), value.getValue(i)))});
    // Both ends are filled in even for an item that turns out to be a discrete value.
    // readValueList then uses the start alone.
    for (std::size_t i = 0; i < value.getNRanges(); ++i) {
        const DSPromptingVarValue::Range range = value.getRange(i);
        PromptValue& item = list.emplace_back();
        item.start = TRY(engineValueToPromptText(field.getValueType(), range.start));
        item.end = TRY(engineValueToPromptText(field.getValueType(), range.end));
        item.startBound = flagsToPromptBound(range.bounds, rangeFlags::lowIncluded, rangeFlags::noLow);
        item.endBound = flagsToPromptBound(range.bounds, rangeFlags::highIncluded, rangeFlags::noHigh);
        // A parameter that takes both kinds keeps a discrete value as the range from it to itself.
        item.isRange =
            !field.allowsDiscreteValues() || range.bounds != rangeFlags::bothIncluded || item.start != item.end;
    }
    return list;
}

KTResult<DSPromptingVarValue> readValueList(std::span<const PromptValue> list, RDPromptingVarFieldDefinition& field)
{
    DSPromptingVarValue value(&field);
    value.setValue({});
    for (const PromptValue& item : list) {
        if (item.isNull) {
            // An allowed null adds nothing: a list with just a null leaves the value as
            // setValue({}) made it.
            if (!field.allowsNullValue())
                return KTRStoreError(codes::promptNullRefused);
        } else if (item.isRange) {
            RDPromptRange range = TRY(promptRangeToEngine(field.getValueType(), item));
            TRY(value.addRange(range.start, range.end, range.bounds));
        } else {
            value.addValue(TRY(promptTextToEngineValue(field.getValueType(), item.start)));
        }
    }
    return value;
}

std::vector<PromptValue> getDefaultPromptValues(const RDPromptingVarFieldDefinition& field)
{
    const Prompt* prompt = field.getPromptObject();
    if (!prompt)
        return {};
    const std::vector<PromptValue>& initial = field.getParameterObject()->initialValues;
    // With several prompts in the group the initial values are passed over, and the first row
    // offered is used instead.
    if (!initial.empty() && field.getPromptGroupObject()->prompts.size() == 1)
        return initial;
    if (prompt->rows.empty())
        return {};
    const KTString& first = prompt->rows.front().value;
    // Both ends are set, so that a parameter which takes ranges only begins with the range from
    // the first value to itself.
    return {{.start = first, .end = first, .isRange = prompt->allowsRangeValues && !prompt->allowsDiscreteValues}};
}

KTString promptTextToDisplayText(PromptValueKind kind, const KTString& text)
{
    // Whole numbers are mostly keys and years, which read badly with separators and decimals.
    if (kind == PromptValueKind::number && text.view().find_first_of(u".e") == std::u16string::npos)
        return text;
    // A number that gets here has a point or an exponent: 2024 has already been returned, 2024.5
    // is read and formatted.
    const RDValueType type = promptValueKindToValueType(kind);
    KTResult<RDValueBytes> value = promptTextToEngineValue(type, text);
    // The caller gets the stored text instead, so the failure goes no further.
    if (value.failed())
        KTRIgnoreError();
    if (value.failed() || value->empty())
        return text;
    return valueToDisplayText(type, value->data(), {.showsAllDecimals = true}).value_or(text);
}

/*
 * Translates group conditions between the engine's codes and the hosts' enumeration, and named
 * groups between value ranges and two-dimensional arrays. A code is simply a position in the list
 * that getConditions returns for the field's type, so both directions share those lists. Reading
 * an array stops at the first element that is not acceptable, and then returns no groups at all.
 */
#include "automation/layout/GroupConditions.h"

#include "ktlib/automation/KTVariant.h"
#include "messages/automation.h"
#include "platform/com/SafeArray.h"
#include "reportdef/fieldmgr/totals/RDGroupOptions.h"

// Returns the conditions of the type, in the order of their codes.
static std::span<const VXGroupCondition> getConditions(RDValueType type)
{
    // The order is the numbering: inserting or moving an entry changes the meaning of codes. Types
    // without a list of their own use just the first entry.
    static constexpr VXGroupCondition ofFlags[] = {
        vxGCAnyValue, vxGCToYes, vxGCToNo, vxGCEveryYes, vxGCEveryNo, vxGCNextIsYes, vxGCNextIsNo};
    static constexpr VXGroupCondition ofMoments[] = {vxGCDaily, vxGCWeekly, vxGCBiweekly, vxGCSemimonthly, vxGCMonthly,
        vxGCQuarterly, vxGCSemiAnnually, vxGCAnnually, vxGCBySecond, vxGCByMinute, vxGCByHour, vxGCByAMPM};
    // Needs vxGCAnnually to equal its position in ofMoments, 7. The first 8 entries then serve
    // dates and the remaining 4 serve times.
    constexpr std::size_t periodsOfDates = vxGCAnnually + 1;
    switch (type) {
    case RDValueType::boolean:
        return ofFlags;
    case RDValueType::date:
        return std::span(ofMoments).first(periodsOfDates);
    case RDValueType::time:
        // Codes restart at 0 for times: vxGCBySecond is 0 here but 8 for a dateTime.
        return std::span(ofMoments).subspan(periodsOfDates);
    case RDValueType::dateTime:
        return ofMoments;
    default:
        return std::span(ofFlags).first(1);
    }
}

std::optional<VXGroupCondition> groupConditionFromCode(RDValueType type, std::uint32_t code)
{
    const std::span<const VXGroupCondition> conditions = getConditions(type);
    // Code 8 gives nothing for a date, whose last code is 7.
    return code < conditions.size() ? std::optional(conditions[code]) : std::nullopt;
}

KTResult<std::uint32_t> groupConditionToCode(RDValueType type, VXGroupCondition condition)
{
    // Must come first, because getConditions would offer these types vxGCAnyValue.
    if (isMemoType(type) || isBinaryType(type))
        return refusals::invalidArgument;
    const std::span<const VXGroupCondition> conditions = getConditions(type);
    auto found = std::ranges::find(conditions, condition);
    if (found == conditions.end())
        return KTRStoreError(codes::invalidGroupCondition);
    return static_cast<std::uint32_t>(found - conditions.begin());
}

Variant namedGroupsToVariant(std::span<const RDValueRange> groups)
{
    auto array = plat::SafeArray::of<Bstr>(2, static_cast<std::uint32_t>(groups.size()));
    // The first index runs fastest in a SAFEARRAY, so each name is directly followed by its
    // condition.
    auto text = array.getIf<Bstr>()->begin();
    for (const RDValueRange& group : groups) {
        *text++ = group.name;
        *text++ = group.condition;
    }
    return array;
}

static KTResult<KTString> readElement(const plat::SafeArray& array, std::int32_t first, std::int32_t second)
{
    Variant element;
    // An empty element is accepted beside text; numbers and other types are refused.
    if (failed(array.getElement({first, second}, element))
        || (!isStringVariant(element) && element.getType() != plat::vt::empty))
        return refusals::invalidArgument;
    return variantToString(element);
}

KTResult<std::vector<RDValueRange>> namedGroupsFromVariant(const Variant& value, KTString RDValueRange::*required)
{
    const plat::SafeArray* array = value.getArray();
    if (!array || array->getDimensions().size() != 2 || array->getDimensions()[1].count == 0)
        return refusals::invalidArgument;
    // Arrays may start at any index, so positions count from the lower bounds. With a lower bound
    // of 1, names are at 1 and conditions at 2.
    const std::int32_t names = array->getDimensions()[0].lower;
    const plat::SafeArray::Dimension rows = array->getDimensions()[1];

    std::vector<RDValueRange> groups;
    for (std::uint32_t i = 0; i < rows.count; ++i) {
        // The sum is unsigned and the cast restores the sign, so a lower bound of -1 gives rows
        // -1, 0, 1.
        auto row = static_cast<std::int32_t>(rows.lower + i);
        const KTString name = TRY(readElement(*array, names, row));
        const KTString condition = TRY(readElement(*array, names + 1, row));
        if (RDValueRange group {name, condition}; !(group.*required).isEmpty())
            groups.push_back(std::move(group));
    }
    return groups;
}

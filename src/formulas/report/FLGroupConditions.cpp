/*
 * Translates between the names of group conditions and their numbers, which are positions in one
 * table per value type. All three functions take the table from getConditions(), and number 0 is
 * accepted even for types whose table is empty. Inserting or reordering names would change the
 * numbers that reports keep.
 */
#include "formulas/report/FLGroupConditions.h"

static std::span<const std::u16string_view> getConditions(RDValueType type)
{
    static constexpr std::u16string_view moments[] = {u"daily", u"weekly", u"biweekly", u"semimonthly", u"monthly",
        u"quarterly", u"semiannually", u"annually", u"by second", u"by minute", u"by hour", u"by AMPM"};
    static constexpr std::u16string_view booleans[] = {
        u"any change", u"change to Yes", u"change to No", u"every Yes", u"every No", u"next is Yes", u"next is No"};
    constexpr std::size_t dateConditionCount = 8;

    const std::span all(moments);
    if (type == RDValueType::boolean)
        return booleans;
    if (type == RDValueType::date)
        return all.first(dateConditionCount);
    // Times are numbered from 0 again: "by hour" is 2 for a time but 10 for a dateTime.
    if (type == RDValueType::time)
        return all.subspan(dateConditionCount);
    return type == RDValueType::dateTime ? all : all.first(0);
}

bool hasGroupCondition(RDValueType type, std::uint32_t condition)
{
    return condition == 0 || condition < getConditions(type).size();
}

std::u16string_view getGroupConditionName(RDValueType type, std::uint32_t condition)
{
    auto names = getConditions(type);
    // "any change" means groups of equal values, so its name is empty here, though
    // findGroupCondition() accepts it as 0.
    const bool isAnyChange = type == RDValueType::boolean && condition == 0;
    return condition < names.size() && !isAnyChange ? names[condition] : std::u16string_view();
}

std::optional<std::uint32_t> findGroupCondition(RDValueType type, const KTString& name)
{
    if (name.isEmpty())
        return 0;
    auto names = getConditions(type);
    auto found = std::ranges::find_if(names, [&](std::u16string_view known) { return name.equalsNoCase(known); });
    return found == names.end() ? std::nullopt : std::optional(static_cast<std::uint32_t>(found - names.begin()));
}

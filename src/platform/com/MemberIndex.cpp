/*
 * Groups function descriptions by name, ignoring letter case, so that a lookup hands findMemberIds
 * only the functions of one name, not the whole interface.
 */
#include "platform/com/MemberIndex.h"

#include "platform/files/Text.h"

namespace plat {

MemberIndex::MemberIndex(std::span<const FunctionDescription> functions)
{
    for (const FunctionDescription& function : functions)
        m_byName[function.name].push_back(function);
}

HResult MemberIndex::findIds(std::span<const std::u16string_view> names, std::int32_t* ids) const
{
    // Without names or with an unknown first name, findMemberIds gets no functions, so those
    // results come from there too.
    auto found = names.empty() ? m_byName.end() : m_byName.find(names.front());
    if (found == m_byName.end())
        return findMemberIds({}, names, ids);
    return findMemberIds(found->second, names, ids);
}

std::size_t MemberIndex::Hash::operator()(std::u16string_view name) const
{
    // Names that Equal matches must hash alike, hence the upper case: "ab" and "AB" both give 65 *
    // 31 + 66 = 2081.
    std::size_t hash = 0;
    for (const char16_t unit : name)
        hash = hash * 31 + toUpper(unit);
    return hash;
}

bool MemberIndex::Equal::operator()(std::u16string_view a, std::u16string_view b) const
{
    return equalsIgnoreCase(a, b);
}

} // namespace plat

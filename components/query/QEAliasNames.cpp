#include "query/QEAliasNames.h"

#include "platform/files/Settings.h"

bool isValidAliasChar(char16_t unit)
{
    if (unit == u'\t' || unit == u'\n' || unit == u'\r')
        return false;
    constexpr std::size_t longestList = 200;
    std::optional<std::u16string> list = plat::readUserThenMachine(u"Database", u"InvalidAliasCharList", longestList);
    if (list && !list->empty())
        return list->find(unit) == list->npos;
    return std::u16string_view(u" !\"#$%&()*+,-./:<>@\\^`{|}~").find(unit) == std::u16string_view::npos;
}

bool isValidAliasName(std::u16string_view name) { return !name.empty() && std::ranges::all_of(name, isValidAliasChar); }

KTString makeValidAliasName(std::u16string_view name)
{
    std::u16string valid(name);
    std::ranges::replace_if(
        valid, [](char16_t unit) { return !isValidAliasChar(unit); }, u'_');
    return valid;
}

#include "query/QEAliasNames.h"

#include "platform/files/Settings.h"

static std::u16string getForbiddenCharacters()
{
    constexpr std::size_t longestList = 200;
    const std::u16string list =
        plat::readUserThenMachine(u"Database", u"InvalidAliasCharList", longestList).value_or(u"");
    return (list.empty() ? u" !\"#$%&()*+,-./:<>@\\^`{|}~" : list) + u"\t\n\r";
}

bool isValidAliasName(std::u16string_view name)
{
    // "{?a.b}" would be a parameter.
    return !name.empty() && !name.starts_with(u'?') && name.find_first_of(getForbiddenCharacters()) == name.npos;
}

KTString makeValidAliasName(std::u16string_view name)
{
    std::u16string forbidden = getForbiddenCharacters();
    std::u16string valid(name);
    std::ranges::replace_if(
        valid, [&](char16_t unit) { return forbidden.find(unit) != forbidden.npos; }, u'_');
    if (valid.starts_with(u'?'))
        valid[0] = u'_';
    return valid;
}

KTString makeFreeName(const KTString& name, const std::function<bool(const KTString&)>& isTaken)
{
    KTString free = name;
    for (std::uint32_t number = 1; isTaken(free); ++number) {
        KTString digits;
        digits.formatInt32u(number);
        free = name + u"_" + digits;
    }
    return free;
}

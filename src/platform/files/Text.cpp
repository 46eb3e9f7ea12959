#include "platform/files/Text.h"

#include <unicode/uchar.h>

#include <ranges>

namespace plat {

// A mapping that would leave the 16-bit units keeps the unit.
static char16_t mapped(char16_t unit, UChar32 (*map)(UChar32))
{
    const UChar32 result = map(unit);
    return result <= 0xFFFF ? static_cast<char16_t>(result) : unit;
}

char16_t toUpper(char16_t unit)
{
    if (unit < 0x80)
        return unit >= u'a' && unit <= u'z' ? static_cast<char16_t>(unit - 0x20) : unit;
    return mapped(unit, u_toupper);
}

char16_t toLower(char16_t unit)
{
    if (unit < 0x80)
        return unit >= u'A' && unit <= u'Z' ? static_cast<char16_t>(unit + 0x20) : unit;
    return mapped(unit, u_tolower);
}

static std::u16string mapped(std::u16string_view text, char16_t (*map)(char16_t))
{
    std::u16string result(text);
    std::ranges::transform(result, result.begin(), map);
    return result;
}

std::u16string toUpper(std::u16string_view text) { return mapped(text, toUpper); }

std::u16string toLower(std::u16string_view text) { return mapped(text, toLower); }

std::strong_ordering compareOrdinalIgnoreCase(std::u16string_view a, std::u16string_view b)
{
    return std::lexicographical_compare_three_way(a.begin(), a.end(), b.begin(), b.end(),
        [](char16_t x, char16_t y) { return x == y ? std::strong_ordering::equal : toUpper(x) <=> toUpper(y); });
}

bool equalsIgnoreCase(std::u16string_view a, std::u16string_view b)
{
    return a.size() == b.size() && compareOrdinalIgnoreCase(a, b) == 0;
}

bool isLetter(char16_t unit) { return u_isalpha(unit); }

bool isDigit(char16_t unit) { return u_isdigit(unit); }

bool isControl(char16_t unit) { return u_iscntrl(unit); }

std::u16string_view trim(std::u16string_view text, std::u16string_view blanks)
{
    text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
    return text.substr(0, text.find_last_not_of(blanks) + 1);
}

std::vector<std::u16string> splitAt(std::u16string_view text, char16_t separator)
{
    std::vector<std::u16string> parts;
    for (const auto& part : std::views::split(text, separator))
        parts.emplace_back(part.begin(), part.end());
    return parts;
}

std::vector<std::u16string> splitIntoWords(std::u16string_view text, std::u16string_view separators)
{
    std::vector<std::u16string> words;
    for (std::size_t start = 0; (start = text.find_first_not_of(separators, start)) != text.npos;) {
        words.emplace_back(text.substr(start, text.find_first_of(separators, start) - start));
        start += words.back().size();
    }
    return words;
}

} // namespace plat

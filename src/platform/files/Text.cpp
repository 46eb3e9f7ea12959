#include "platform/files/Text.h"

#include <unicode/uchar.h>
#include <unicode/ustring.h>

namespace plat {

std::string toUtf8(std::u16string_view text)
{
    std::string bytes(text.size() * 3, '\0'); // a surrogate pair needs four bytes, any other unit at most three
    std::int32_t length = 0;
    UErrorCode status = U_ZERO_ERROR;
    u_strToUTF8WithSub(bytes.data(), static_cast<std::int32_t>(bytes.size()), &length, text.data(),
        static_cast<std::int32_t>(text.size()), 0xFFFD, nullptr, &status);
    bytes.resize(static_cast<std::size_t>(length));
    return bytes;
}

std::u16string fromUtf8(std::string_view bytes)
{
    std::u16string text(bytes.size(), u'\0'); // never more units than bytes
    std::int32_t length = 0;
    UErrorCode status = U_ZERO_ERROR;
    u_strFromUTF8WithSub(text.data(), static_cast<std::int32_t>(text.size()), &length, bytes.data(),
        static_cast<std::int32_t>(bytes.size()), 0xFFFD, nullptr, &status);
    text.resize(static_cast<std::size_t>(length));
    return text;
}

// A mapping that would leave the 16-bit units keeps the unit.
static char16_t mapped(char16_t unit, UChar32 (*map)(UChar32))
{
    UChar32 result = map(unit);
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

std::strong_ordering compareOrdinal(std::u16string_view a, std::u16string_view b) { return a <=> b; }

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

bool isUpper(char16_t unit) { return u_isupper(unit); }

bool isLower(char16_t unit) { return u_islower(unit); }

int hexDigit(char16_t unit)
{
    if (unit >= u'0' && unit <= u'9')
        return unit - u'0';
    char16_t small = unit | 0x20;
    return small >= u'a' && small <= u'f' ? small - u'a' + 10 : -1;
}

void appendHex(std::u16string& text, std::uint64_t value, int digits)
{
    while (digits-- > 0)
        text += u"0123456789ABCDEF"[value >> 4 * digits & 15];
}

} // namespace plat

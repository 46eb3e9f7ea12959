/*
 * Edits, searches, compares and formats one owned UTF-16 string, with positions and counts as
 * signed 32-bit code units. Comparing without case and changing case first try a loop for plain
 * ASCII and turn to ICU only when another character appears. The searching and cutting functions
 * bring their arguments into range before they become unsigned, so negative or too large values
 * don't throw. Functions that may lengthen the text build a new string and move it in at the end.
 */
#include "ktlib/base/KTString.h"

#include "ktlib/base/KTNumber.h"
#include "ktlib/base/KTText.h"
#include "platform/files/Text.h"

#include <unicode/uchar.h>
#include <unicode/ustring.h>

#include <charconv>
#include <cstdio>

KTString KTString::fromUtf8(std::string_view bytes) { return plat::fromUtf8(bytes); }

std::string KTString::toUtf8() const { return plat::toUtf8(m_text); }

bool KTString::equalsNoCase(std::u16string_view other) const
{
    // Nearly all names are ASCII, and differ early. Beyond it, one character may equal two.
    auto toLower = [](char16_t unit) { return unit >= u'A' && unit <= u'Z' ? unit + (u'a' - u'A') : unit; };
    // The loop stops at the first unit beyond ASCII in either text. ICU then compares both texts
    // from their beginning, since "ß" equals "ss" and lengths or positions needn't agree.
    const std::size_t shorter = std::min(m_text.size(), other.size());
    std::size_t same = 0;
    for (; same < shorter && m_text[same] <= 0x7F && other[same] <= 0x7F; ++same) {
        if (toLower(m_text[same]) != toLower(other[same]))
            return false;
    }
    // The shorter text is used up without a difference, so whatever the longer one has left makes
    // them unequal.
    if (same == shorter)
        return m_text.size() == other.size();
    UErrorCode status = U_ZERO_ERROR;
    return u_strCaseCompare(m_text.data(), getCharCount(), other.data(), static_cast<std::int32_t>(other.size()),
               U_FOLD_CASE_DEFAULT, &status)
        == 0;
}

int KTString::Compare(std::u16string_view other) const { return StrCmp(m_text, other); }

int KTString::CompareNoCase(std::u16string_view other) const { return StrCmpI(m_text, other); }

std::int32_t KTString::find(std::u16string_view text, std::int32_t start) const
{
    // A start behind the end finds nothing, not even an empty text.
    const std::size_t position = m_text.find(text, static_cast<std::size_t>(std::max(start, 0)));
    return position == std::u16string::npos ? notFound : static_cast<std::int32_t>(position);
}

std::int32_t KTString::findIgnoringCase(std::u16string_view text, std::int32_t start) const
{
    return search(text, start, KTCase::ignore, false);
}

static bool isWordUnit(char16_t unit) { return u_isalnum(unit) || unit == u'_'; }

std::int32_t KTString::search(std::u16string_view text, std::int32_t start, KTCase letterCase, bool wholeWord) const
{
    // Unit by unit, so that positions in the folded text are positions in the text.
    auto same = [letterCase](char16_t a, char16_t b) {
        // Half a surrogate pair has no case of its own, so letters stored as pairs match only
        // exactly here.
        return a == b || (letterCase == KTCase::ignore && KTFoldCase(a) == KTFoldCase(b));
    };
    auto from = m_text.begin() + std::clamp(start, 0, getCharCount());
    // std::search would return `from` for an empty text, which at the end of the string looks like
    // a failure. The unclamped start decides: -3 gives 0, but a start behind the end gives
    // notFound.
    if (text.empty())
        return start <= getCharCount() ? static_cast<std::int32_t>(from - m_text.begin()) : notFound;

    while (true) {
        auto found = std::search(from, m_text.end(), text.begin(), text.end(), same);
        if (found == m_text.end())
            return notFound;
        auto end = found + static_cast<std::ptrdiff_t>(text.size());
        // An edge also counts as a word's edge if the sought text itself has no word character
        // there: "(a" is found in "x(a". The test against begin() must come first, as found[-1]
        // would otherwise read before the text.
        const bool startsWord = found == m_text.begin() || !isWordUnit(found[-1]) || !isWordUnit(*found);
        const bool endsWord = end == m_text.end() || !isWordUnit(*end) || !isWordUnit(end[-1]);
        if (!wholeWord || (startsWord && endsWord))
            return static_cast<std::int32_t>(found - m_text.begin());
        // One unit further, not behind the match, because a rejected match may overlap a good one:
        // "a a" as whole words in "ba a a" fails at 1 and is found at 3.
        from = found + 1;
    }
}

bool KTString::startsWith(std::u16string_view prefix, KTCase letterCase) const
{
    return StringStartsWith(m_text, prefix, letterCase);
}

KTString KTString::left(std::int32_t count) const { return mid(0, count); }

KTString KTString::mid(std::int32_t start, std::int32_t count) const
{
    // substr throws if the start is behind the end, but cuts a count that is too large by itself.
    start = std::clamp(start, 0, getCharCount());
    return m_text.substr(static_cast<std::size_t>(start), static_cast<std::size_t>(std::max(count, 0)));
}

void KTString::replace(std::u16string_view from, std::u16string_view to)
{
    if (from.empty())
        return;
    // m_text stays unchanged until the end, so both arguments may be views of it. Inserted text
    // isn't searched again, so replacing "a" by "aa" ends.
    std::u16string result;
    std::size_t position = 0;
    for (std::size_t found; (found = m_text.find(from, position)) != std::u16string::npos;
         position = found + from.size()) {
        result.append(m_text, position, found - position);
        result += to;
    }
    // Each match moves the position by at least one unit, so 0 means that nothing was found.
    if (position == 0)
        return;
    result.append(m_text, position);
    m_text = std::move(result);
}

static constexpr std::u16string_view trimmed = u" \t";

void KTString::trim()
{
    trimRight();
    trimLeft();
}

// In a text of blanks alone the search gives npos, and erase then removes everything.
void KTString::trimLeft() { m_text.erase(0, m_text.find_first_not_of(trimmed)); }

// For blanks alone npos + 1 wraps around to 0, which erases the whole text.
void KTString::trimRight() { m_text.erase(m_text.find_last_not_of(trimmed) + 1); }

// By the rules of no language in particular.
static void mapCase(std::u16string& text, decltype(u_strToLower)* map)
{
    std::u16string mapped(text.size(), u'\0');
    auto run = [&] {
        UErrorCode status = U_ZERO_ERROR;
        return map(mapped.data(), static_cast<std::int32_t>(mapped.size()), text.data(),
            static_cast<std::int32_t>(text.size()), "", &status);
    };
    // ICU returns the full length even if the target is too small, so a second run is enough:
    // "Straße" has 6 units, "STRASSE" 7. Each run needs a fresh status, since ICU does nothing
    // when given a failed one.
    auto length = static_cast<std::size_t>(run());
    const bool hasGrown = length > mapped.size(); // as "ß" does in capitals
    mapped.resize(length);
    if (hasGrown)
        run();
    text = std::move(mapped);
}

// Nearly all names are plain ASCII.
static bool mapAsciiCase(std::u16string& text, char16_t first, char16_t last)
{
    // The bits of all units together exceed 0x7F exactly if one unit does. This must be known
    // before the first change, as a refusal leaves the text as it was.
    char16_t units = 0;
    for (const char16_t unit : text)
        units |= unit;
    if (units > 0x7F)
        return false;
    // The two letters differ in one bit, so the same step works in both directions: 0x41 becomes
    // 0x61 and the reverse.
    for (char16_t& unit : text)
        unit = unit >= first && unit <= last ? unit ^ u'a' ^ u'A' : unit;
    return true;
}

bool KTString::makeAsciiLower() { return mapAsciiCase(m_text, u'A', u'Z'); }

bool KTString::makeAsciiUpper() { return mapAsciiCase(m_text, u'a', u'z'); }

void KTString::makeLower()
{
    if (!makeAsciiLower())
        mapCase(m_text, u_strToLower);
}

void KTString::makeUpper()
{
    if (!makeAsciiUpper())
        mapCase(m_text, u_strToUpper);
}

// 64 bits hold the signed and the unsigned 32-bit range alike. A minus sign counts towards the
// width: -5 with width 3 gives "-05".
static std::u16string decimal(std::int64_t value, bool pad, int width)
{
    char buffer[80];
    const int length = std::snprintf(
        buffer, sizeof buffer, "%0*lld", pad ? std::clamp(width, 0, 64) : 0, static_cast<long long>(value));
    return std::u16string(buffer, buffer + length);
}

void KTString::formatInt32s(std::int32_t value, bool pad, int width) { m_text = decimal(value, pad, width); }

void KTString::formatInt32u(std::uint32_t value, bool pad, int width) { m_text = decimal(value, pad, width); }

static std::u16string formatDouble(double value, std::chars_format format, int decimals)
{
    if (std::isinf(value))
        return value < 0 ? u"-Infinity" : u"Infinity";
    char buffer[512]; // 309 digits before the point and up to 100 behind it
    auto end = std::to_chars(buffer, buffer + sizeof buffer, value, format, std::clamp(decimals, 0, 100)).ptr;
    return std::u16string(buffer, end);
}

// Behind the 15th digit of a fraction there is only noise, so zeros stand there. Hundredths are always shown.
bool KTString::formatNumber(double hundredths, bool& negative, int decimals)
{
    negative = hundredths < 0;
    const double number = HundredthsToNumber(std::fabs(hundredths));
    int exactDecimals = decimals;
    // Example: 1234.5 with 14 decimals has a logarithm of 3.09, so 14 - 3 = 11 decimals are real
    // and three zeros follow. Numbers below 1 keep all decimals, and infinity must stay out so
    // that no zeros are put behind its name. More than 2 decimals are required because the clamp's
    // limits would otherwise cross.
    if (decimals > 2 && number >= 1 && std::isfinite(number))
        exactDecimals = std::clamp(14 - static_cast<int>(std::log10(number)), 2, decimals);
    m_text = formatDouble(number, std::chars_format::fixed, exactDecimals);
    m_text.append(static_cast<std::size_t>(decimals - exactDecimals), u'0');
    return std::isfinite(hundredths);
}

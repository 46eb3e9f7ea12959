#include "ktlib/base/KTString.h"

#include "ktlib/base/KTText.h"

#include <unicode/locid.h>
#include <unicode/uchar.h>
#include <unicode/unistr.h>
#include <unicode/ustring.h>

#include <algorithm>
#include <cmath>
#include <cstdio>

KTString KTString::fromUtf8(std::string_view bytes)
{
    std::u16string text(bytes.size(), u'\0'); // never more units than bytes
    std::int32_t length = 0;
    UErrorCode status = U_ZERO_ERROR;
    u_strFromUTF8WithSub(text.data(), static_cast<std::int32_t>(text.size()), &length, bytes.data(),
        static_cast<std::int32_t>(bytes.size()), 0xFFFD, nullptr, &status);
    text.resize(static_cast<std::size_t>(length));
    return text;
}

std::string KTString::toUtf8() const
{
    std::string bytes;
    icu::UnicodeString(false, m_text.data(), getNCHARCount()).toUTF8String(bytes);
    return bytes;
}

bool KTString::equalsNoCase(std::u16string_view other) const
{
    return u_strCaseCompare(m_text.data(), getNCHARCount(), other.data(), static_cast<std::int32_t>(other.size()),
               U_FOLD_CASE_DEFAULT, nullptr)
        == 0;
}

int KTString::Compare(std::u16string_view other) const { return StrCmp(m_text, other); }

int KTString::CompareNoCase(std::u16string_view other) const { return StrCmpI(m_text, other); }

std::int32_t KTString::find(std::u16string_view text, std::int32_t start) const
{
    std::size_t position = m_text.find(text, static_cast<std::size_t>(std::max(start, 0)));
    return position == std::u16string::npos ? notFound : static_cast<std::int32_t>(position);
}

std::int32_t KTString::findIgnoringCase(std::u16string_view text, std::int32_t start) const
{
    return search(text, start, KTCase::ignore, false);
}

static char16_t foldUnit(char16_t unit)
{
    // One unit stays one unit, so that positions in the folded text are positions in the text.
    return static_cast<char16_t>(u_foldCase(unit, U_FOLD_CASE_DEFAULT));
}

static bool isWordUnit(char16_t unit) { return u_isalnum(unit) || unit == u'_'; }

std::int32_t KTString::search(std::u16string_view text, std::int32_t start, KTCase letterCase, bool wholeWord) const
{
    auto same = [letterCase](char16_t a, char16_t b) {
        return a == b || (letterCase == KTCase::ignore && foldUnit(a) == foldUnit(b));
    };
    auto from = m_text.begin() + std::clamp(start, 0, getNCHARCount());
    if (text.empty())
        return start <= getNCHARCount() ? static_cast<std::int32_t>(from - m_text.begin()) : notFound;

    while (true) {
        auto found = std::search(from, m_text.end(), text.begin(), text.end(), same);
        if (found == m_text.end())
            return notFound;
        auto end = found + static_cast<std::ptrdiff_t>(text.size());
        bool startsWord = found == m_text.begin() || !isWordUnit(found[-1]) || !isWordUnit(*found);
        bool endsWord = end == m_text.end() || !isWordUnit(*end) || !isWordUnit(end[-1]);
        if (!wholeWord || (startsWord && endsWord))
            return static_cast<std::int32_t>(found - m_text.begin());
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
    start = std::clamp(start, 0, getNCHARCount());
    return m_text.substr(static_cast<std::size_t>(start), static_cast<std::size_t>(std::max(count, 0)));
}

KTString KTString::right(std::int32_t count) const
{
    return mid(getNCHARCount() - std::clamp(count, 0, getNCHARCount()));
}

void KTString::replace(std::u16string_view from, std::u16string_view to)
{
    if (from.empty())
        return;
    std::u16string result;
    std::size_t position = 0;
    for (std::size_t found; (found = m_text.find(from, position)) != std::u16string::npos;
         position = found + from.size()) {
        result.append(m_text, position, found - position);
        result += to;
    }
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

void KTString::trimLeft() { m_text.erase(0, m_text.find_first_not_of(trimmed)); }

void KTString::trimRight() { m_text.erase(m_text.find_last_not_of(trimmed) + 1); }

static void mapCase(std::u16string& text, icu::UnicodeString& (icu::UnicodeString::*map)(const icu::Locale&))
{
    icu::UnicodeString mapped(text.data(), static_cast<std::int32_t>(text.size()));
    (mapped.*map)(icu::Locale::getRoot());
    text.assign(mapped.getBuffer(), static_cast<std::size_t>(mapped.length()));
}

void KTString::makeLower() { mapCase(m_text, &icu::UnicodeString::toLower); }

void KTString::makeUpper() { mapCase(m_text, &icu::UnicodeString::toUpper); }

static std::u16string fromAscii(std::string_view text) { return std::u16string(text.begin(), text.end()); }

static std::u16string decimal(std::int64_t value, bool pad, int width)
{
    char buffer[80];
    int length = std::snprintf(buffer, sizeof buffer, "%0*lld", pad ? std::clamp(width, 0, 64) : 0,
        static_cast<long long>(value));
    return fromAscii({buffer, static_cast<std::size_t>(length)});
}

void KTString::formatInt32s(std::int32_t value, bool pad, int width) { m_text = decimal(value, pad, width); }

void KTString::formatInt32u(std::uint32_t value, bool pad, int width) { m_text = decimal(value, pad, width); }

// The C library writes the user's decimal sign; "." is wanted whatever the host has set.
static std::u16string formatDouble(const char* picture, int decimals, double value)
{
    char buffer[512]; // 309 digits before the point and up to 100 behind it
    int length = std::snprintf(buffer, sizeof buffer, picture, std::clamp(decimals, 0, 100), value);
    std::string_view text(buffer, static_cast<std::size_t>(length));
    std::u16string result;
    for (std::size_t i = 0; i < text.size(); ++i) {
        char c = text[i];
        bool isSign = c == '-' || c == '+' || c == 'e' || (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z');
        if (isSign)
            result += static_cast<char16_t>(c);
        else if (result.empty() || result.back() != u'.')
            result += u'.'; // a decimal sign may have several bytes
    }
    return result;
}

bool KTString::formatNumber(double hundredths, bool& negative, int decimals)
{
    negative = hundredths < 0;
    m_text = formatDouble("%.*f", decimals, std::fabs(hundredths) / 100);
    return std::isfinite(hundredths);
}

bool KTString::formatScientificNumber(double hundredths, bool& negative, int decimals)
{
    negative = hundredths < 0;
    m_text = formatDouble("%.*e", decimals, std::fabs(hundredths) / 100);
    return std::isfinite(hundredths);
}

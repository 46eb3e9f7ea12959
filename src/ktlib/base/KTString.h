#pragma once

#include "ktlib/base/KTCode.h"

#include <concepts>
#include <initializer_list>

// Whether letter case counts. Callers store and pass these numbers.
enum class KTCase : std::int16_t { ignore = 0, exact = 1 };

class KTString;

// An argument of a message: %1s takes text, %1d and %1l take numbers.
using KTMessageArgument = std::variant<std::u16string_view, std::int64_t>;

// Text in UTF-16, counted in code units. Functions for code points are in KTText.h.
class KTString {
public:
    static constexpr std::int32_t notFound = -1;

    KTString() = default;
    KTString(std::u16string text)
        : m_text(std::move(text))
    {
    }
    KTString(std::u16string_view text)
        : m_text(text)
    {
    }
    KTString(const char16_t* text) // null is the empty text
        : m_text(text ? text : u"")
    {
    }
    KTString(const char16_t* text, std::size_t length)
        : m_text(text, length)
    {
    }
    explicit KTString(char16_t unit)
        : m_text(1, unit)
    {
    }
    static KTString fromUtf8(std::string_view);
    static KTString fromInteger(std::integral auto number) { return fromUtf8(std::to_string(number)); }
    std::string toUtf8() const;

    operator std::u16string_view() const { return m_text; }
    std::u16string_view view() const { return m_text; }
    const std::u16string& string() const { return m_text; }
    const char16_t* c_str() const { return m_text.c_str(); }

    bool isEmpty() const { return m_text.empty(); }
    std::int32_t getCharCount() const { return static_cast<std::int32_t>(m_text.size()); }
    char16_t operator[](std::size_t index) const { return m_text[index]; }
    void clear() { m_text.clear(); }
    friend void swap(KTString& a, KTString& b) noexcept { a.m_text.swap(b.m_text); }
    // Reuses the allocated memory, for values that are set repeatedly. The new text may be a part of the old one.
    void assign(std::u16string_view text) { m_text.assign(text); }

    KTString& operator+=(std::u16string_view text)
    {
        m_text += text;
        return *this;
    }
    KTString& operator+=(char16_t unit)
    {
        m_text += unit;
        return *this;
    }

    // By code unit. Sorting and searching in sorted texts use Compare.
    friend bool operator==(const KTString& a, const KTString& b) { return a.m_text == b.m_text; }
    friend bool operator==(const KTString& a, const char16_t* b) { return a.m_text == b; }
    bool equalsNoCase(std::u16string_view other) const;

    // Exactly -1, 0 or 1, in the engine's text order; see StrCmp.
    int Compare(std::u16string_view other) const;
    int CompareNoCase(std::u16string_view other) const;

    // Positions are code units, notFound when absent. An empty text is found where the search starts.
    std::int32_t find(std::u16string_view text, std::int32_t start = 0) const;
    std::int32_t findIgnoringCase(std::u16string_view text, std::int32_t start = 0) const;
    std::int32_t search(std::u16string_view text, std::int32_t start, KTCase, bool wholeWord) const;
    bool startsWith(std::u16string_view prefix, KTCase) const;

    // Clamped to the text.
    KTString left(std::int32_t count) const;
    KTString mid(std::int32_t start, std::int32_t count = INT32_MAX) const;
    KTString right(std::int32_t count) const { return mid(getCharCount() - std::clamp(count, 0, getCharCount())); }

    void replace(std::u16string_view from, std::u16string_view to); // an empty `from` changes nothing
    void trim(); // blanks and tabs, never line breaks
    void trimLeft();
    void trimRight();
    void makeLower(); // by the root locale, so that the result is a stable key
    void makeUpper();
    bool makeAsciiLower(); // These return false, and change nothing, if a character isn't ASCII.
    bool makeAsciiUpper();

    // With pad and width 2 the number gets a leading zero.
    void formatInt16s(std::int16_t value, bool pad = false, int width = 0) { formatInt32s(value, pad, width); }
    void formatInt16u(std::uint16_t value, bool pad = false, int width = 0) { formatInt32u(value, pad, width); }
    void formatInt32s(std::int32_t value, bool pad = false, int width = 0);
    void formatInt32u(std::uint32_t value, bool pad = false, int width = 0);

    // The magnitude of a stored number (hundredths) with that many decimals, "." as point and no grouping.
    // False when the value is not finite.
    bool formatNumber(double hundredths, bool& negative, int decimals);

    // The text of the string table, or an empty one and false. Locale 0 is that of KTMessages.h.
    bool loadString(KTCode id, std::uint32_t localeId = 0);
    // The same with its inserts filled in, which may appear in any order, repeatedly or not at all.
    bool loadMessage(KTCode id, std::initializer_list<KTMessageArgument> arguments, std::uint32_t localeId = 0);
    // These two return such a text, or an empty one.
    static KTString fromStringTable(KTCode id);
    static KTString fromMessage(KTCode id, std::initializer_list<KTMessageArgument> arguments = {});

private:
    std::u16string m_text;
};

inline KTString operator+(KTString a, std::u16string_view b)
{
    a += b;
    return a;
}

template <>
struct std::hash<KTString> {
    std::size_t operator()(const KTString& text) const noexcept { return std::hash<std::u16string_view>()(text); }
};

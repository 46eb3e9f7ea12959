#pragma once

#include "ktlib/base/KTString.h"

// --- The engine's text order

// Sorted lists, group trees and stored indexes use binary search in this order. Both functions return exactly -1, 0 or
// 1 and are strict total orders. StrCmp gives 0 only for identical texts, StrCmpI only for texts that are equal after
// case folding.
std::int16_t StrCmp(std::u16string_view a, std::u16string_view b, std::uint32_t options = 0);
std::int16_t StrCmpI(std::u16string_view a, std::u16string_view b, std::uint32_t options = 0);

// Appends bytes whose order (std::string's, or memcmp and then the shorter first) is that of StrCmp for KTCase::exact
// and of StrCmpI for KTCase::ignore. To sort many texts, make each one's key once.
void AppendSortKey(std::string& key, std::u16string_view text, KTCase);

// Names the order. Keys and indexes that were stored under another version count as unsorted.
KTString GetCollationVersion();

// --- Matching
bool StringStartsWith(std::u16string_view text, std::u16string_view prefix, KTCase);
// Matches the whole text against a pattern in which * is any run of characters and ? is one character.
bool MatchStringPattern(std::u16string_view text, std::u16string_view pattern, KTCase);
bool IsWhiteString(std::u16string_view); // also true for an empty text
char32_t KTFoldCase(char32_t); // the same for all cases of a letter
// In Turkish, "I" belongs to "ı" and "İ" to "i". Since "I" and "i" are one letter elsewhere, all four are the same
// where letter case doesn't count.
constexpr bool isTurkishI(char32_t character) { return character == U'\u0130' || character == U'\u0131'; }
bool KTIsDigit(char32_t); // by Unicode category
bool KTIsAlpha(char32_t);
bool KTIsAlphaDigit(char32_t);

// --- Buffers of plug-ins and drivers

// --- Numbers: "." as point in every locale, leading blanks skipped, up to the first character that doesn't fit
std::int16_t StrToInt(std::u16string_view);
double StrToFloat(std::u16string_view);

// --- Code points. A surrogate pair counts once, and so does half a one.
std::int32_t CSGetCodePointCount(std::u16string_view);
std::int32_t CSNCHARIndexToCodePointIndex(std::u16string_view, std::int32_t unitIndex);
std::u16string_view CSCodePointLeft(std::u16string_view, std::int32_t count);
std::u16string_view CSCodePointRight(std::u16string_view, std::int32_t count);
std::u16string_view CSCodePointMid(std::u16string_view, std::int32_t start, std::int32_t count = INT32_MAX);
KTString CSCodePointMakeReverse(std::u16string_view);
char32_t CSGetNthCodePoint(std::u16string_view, std::int32_t index); // 0 outside
// The first `index` units, one less when that would split a surrogate pair.
std::u16string_view KTUTF16SafeLeft(std::u16string_view, std::size_t index);

// --- The ANSI code page, in which old files and narrow plug-in records hold text. It follows the user's language and
// is never UTF-8. A character without a counterpart becomes "?".
std::string MakeMBCS(std::u16string_view);
inline std::string MakeMBCSFromANSI(std::u16string_view text) { return MakeMBCS(text); }
KTString MakeStringFromMBCS(std::string_view);
bool IsMBCSLeadByte(std::uint8_t);

// --- Quoted parameters: name=value pairs separated by ";", in which a quoted value may hold ";" and doubled quotes
struct KTQuoteStringConverter {
    static KTString addQuotes(std::u16string_view text, char16_t quote = u'"');
};

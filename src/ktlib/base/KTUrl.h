#pragma once

#include "ktlib/base/KTString.h"

// How texts are written in URLs. The numbers are those of the formula functions.
enum class KTUrlScheme : std::int32_t {
    path = 0, // a blank becomes %20
    query = 1, // a blank becomes +
    everything = 2, // all but letters and digits
};
enum class KTUrlCharacterSet : std::int32_t {
    utf8 = 0,
    ansi = 1,
    utf16 = 2, // characters from 128 on as %uXXXX
};
enum class KTUrlStatus : std::int32_t { ok = 0, noMemory = 1, invalidEscape = 2, incompleteEscape = 3 };

// The two rule texts hold characters below 128 that are never or always written as escapes.
KTString URLEncode(std::u16string_view text, KTUrlScheme, KTUrlCharacterSet, std::u16string_view neverEncode,
    std::u16string_view alwaysEncode, KTUrlStatus&);
KTString URLDecode(std::u16string_view text, KTUrlScheme, KTUrlCharacterSet, KTUrlStatus&);

bool IsURLPathName(std::u16string_view); // scheme://…, and never a drive
bool IsSafeURI(std::u16string_view); // false for schemes that run code
KTString toMailURI(std::u16string_view address); // "mailto:" goes before an address that has no scheme

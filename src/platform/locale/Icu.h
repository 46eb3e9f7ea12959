#pragma once

#include "platform/locale/IcuMemory.h"
#include "platform/locale/Locale.h"

#include <unicode/locid.h>
#include <unicode/unistr.h>

// This header is private to its folder.
namespace plat {

// Returns the ICU locale that supplies the data for a locale number. It uses the language's main country if the number
// has none, and English names if ICU doesn't know the language. Returns nothing for unknown numbers.
std::optional<icu::Locale> findIcuLocale(LocaleId);

inline std::u16string fromIcu(const icu::UnicodeString& text)
{
    return std::u16string(text.getBuffer(), static_cast<std::size_t>(text.length()));
}

} // namespace plat

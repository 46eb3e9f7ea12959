#pragma once

#include "platform/locale/Locale.h"

#include <unicode/locid.h>
#include <unicode/unistr.h>

#include <optional>
#include <string>

// For the sources of this folder only.
namespace plat {

// The locale whose data serve for a number: with its main country where the number has none, and with English names
// where ICU doesn't know the language. Nothing for unknown numbers.
std::optional<icu::Locale> findIcuLocale(LocaleId);

inline icu::UnicodeString toIcu(std::u16string_view text) // no copy: the text must stay
{
    return icu::UnicodeString(false, text.data(), static_cast<std::int32_t>(text.size()));
}

inline std::u16string fromIcu(const icu::UnicodeString& text)
{
    return std::u16string(text.getBuffer(), static_cast<std::size_t>(text.length()));
}

} // namespace plat

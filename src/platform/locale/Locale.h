#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// The conventions of languages and countries. Reports store locales as numbers: 1033 is English in the United States,
// and 9 is English without a country, for which the language's main country is used.
namespace plat {

using LocaleId = std::uint32_t;

inline constexpr LocaleId userDefaultLocale = 0x400;
inline constexpr LocaleId systemDefaultLocale = 0x800;

// Returns the locale from LC_ALL, LC_TIME or LANG, always with a country. "C" and unknown languages give 1033. The
// system's default locale is the same.
LocaleId getUserLocale();
LocaleId resolveLocale(LocaleId); // replaces 0, 0x400 and 0x800 by the user's locale

constexpr std::uint32_t primaryLanguage(LocaleId locale) { return locale & 0x3FF; }

std::u16string localeName(LocaleId); // "de-DE"; empty when unknown
LocaleId localeFromName(std::u16string_view name); // also "de_DE.UTF-8"; 0 when unknown

// Callers pass these values as numbers, so they must not change.
enum class LocaleItem : std::uint32_t {
    listSeparator = 0x0C,
    measure = 0x0D, // 0 metric, 1 U.S.
    decimalSeparator = 0x0E,
    thousandsSeparator = 0x0F,
    grouping = 0x10, // "3;0" is by three all the way, "3;2;0" by three and then by two
    digits = 0x11, // decimal places
    leadingZero = 0x12,
    currencySymbol = 0x14,
    currencyCode = 0x15, // "EUR"
    currencyDecimalSeparator = 0x16,
    currencyThousandsSeparator = 0x17,
    currencyGrouping = 0x18,
    currencyDigits = 0x19,
    currencyPlacement = 0x1B, // $1 1$ $ 1 1 $
    // ($1) -$1 $-1 $1- (1$) -1$ 1-$ 1$-, with a blank: -1 $ -$ 1 1 $- $ 1- $ -1 1- $ ($ 1) (1 $)
    negativeCurrency = 0x1C,
    shortDate = 0x1F, // "M/d/yyyy"
    longDate = 0x20,
    am = 0x28,
    pm = 0x29,
    dayNames = 0x2A, // seven, Monday first
    shortDayNames = 0x31,
    monthNames = 0x38, // twelve
    shortMonthNames = 0x44,
    timePicture = 0x1003, // "h:mm:ss tt"
    calendar = 0x1009, // 1 to 12
    firstDayOfWeek = 0x100C, // 0 Monday to 6 Sunday
    firstWeekOfYear = 0x100D, // 0 holds 1 January, 1 first full week, 2 first with four days
    negativeNumber = 0x1010, // (1) -1 - 1 1- 1 -
};

// Returns the item of the name with this index, counted from 0.
constexpr LocaleItem operator+(LocaleItem first, int index)
{
    return static_cast<LocaleItem>(static_cast<std::uint32_t>(first) + static_cast<std::uint32_t>(index));
}

enum class Overrides { use, ignore };

// Returns nothing for unknown items and locales. The settings section "Locale" overrides items of the user's locale
// (ShortDate = yyyy-MM-dd); Locale.cpp lists the names. The function is cheap enough to call for every record.
std::optional<std::u16string> getLocaleItem(LocaleId, LocaleItem, Overrides = Overrides::use);

// The environment and the settings are cached. This discards the cache, and is called after the last client is
// released.
void reloadLocales();

} // namespace plat

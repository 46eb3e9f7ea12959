#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// What languages and countries write differently. Reports store locales as numbers: 1033 is English in the United
// States; 9 is English alone and stands for its main country.
namespace plat {

using LocaleId = std::uint32_t;

inline constexpr LocaleId userDefaultLocale = 0x400;
inline constexpr LocaleId systemDefaultLocale = 0x800;

// From LC_ALL, LC_TIME or LANG, always with a country; "C" and unknown languages count as 1033. The system's default
// is the same.
LocaleId getUserLocale();
LocaleId resolveLocale(LocaleId); // 0, 0x400 and 0x800 become the number that they stand for

constexpr std::uint32_t primaryLanguage(LocaleId locale) { return locale & 0x3FF; }

std::u16string localeName(LocaleId); // "de-DE"; empty when unknown
LocaleId localeFromName(std::u16string_view name); // also "de_DE.UTF-8"; 0 when unknown

// The numbers are those that callers pass.
enum class LocaleItem : std::uint32_t {
    listSeparator = 0x0C,
    measure = 0x0D, // 0 metric, 1 U.S.
    decimalSeparator = 0x0E,
    thousandsSeparator = 0x0F,
    grouping = 0x10, // "3;0" is by three all the way, "3;2;0" by three and then by two
    digits = 0x11, // decimal places
    leadingZero = 0x12,
    currencySymbol = 0x14,
    currencyDecimalSeparator = 0x16,
    currencyThousandsSeparator = 0x17,
    currencyGrouping = 0x18,
    currencyDigits = 0x19,
    currencyPlacement = 0x1B, // $1 1$ $ 1 1 $
    negativeCurrency =
        0x1C, // ($1) -$1 $-1 $1- (1$) -1$ 1-$ 1$-, with a blank: -1 $ -$ 1 1 $- $ 1- $ -1 1- $ ($ 1) (1 $)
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

// The n-th of the names, from 0.
constexpr LocaleItem operator+(LocaleItem first, int index)
{
    return static_cast<LocaleItem>(static_cast<std::uint32_t>(first) + static_cast<std::uint32_t>(index));
}

enum class Overrides { use, ignore };

// Nothing for unknown items and locales. The settings section "Locale" overrides items of the user's locale
// (ShortDate = yyyy-MM-dd); the names stand in Locale.cpp. Cheap enough to be asked for every record.
std::optional<std::u16string> getLocaleItem(LocaleId, LocaleItem, Overrides = Overrides::use);

// Environment and settings are read once. This has them read again, when the last client has gone.
void reloadLocales();

} // namespace plat

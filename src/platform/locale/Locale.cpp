/*
 * Answers questions about a locale: its name and number, separators, forms of amounts, pictures of
 * dates and times. getLocaleItem is the centre. It takes the user's locale and settings from one
 * snapshot, which getUser makes on demand from the environment and the settings, and returns a
 * setting if it applies. Otherwise it picks the item from a cached array, which makeItems fills
 * from ICU's data, translated into the notation of pictures and numbered forms, and then corrects
 * with the rows of ownTexts. reloadLocales discards the snapshot and the date styles that were
 * built from it.
 */
#include "platform/locale/Locale.h"

#include "platform/files/Settings.h"
#include "platform/files/Text.h"
#include "platform/locale/Cache.h"
#include "platform/locale/DateStyle.h"
#include "platform/locale/Icu.h"
#include "platform/locale/LanguageNumbers.h"

#include <unicode/calendar.h>
#include <unicode/dcfmtsym.h>
#include <unicode/decimfmt.h>
#include <unicode/dtfmtsym.h>
#include <unicode/smpdtfmt.h>
#include <unicode/ulocdata.h>

#include <cstdlib>

namespace plat {

// --- Numbers and names

// The bits above the low 16 select a collation and don't change the name.
static std::string findName(LocaleId locale) { return getLanguageTag(static_cast<std::uint16_t>(locale)); }

// Each subreport asks for it, and ICU takes its time.
std::u16string localeName(LocaleId locale)
{
    // One entry per thread needs no lock. It is compared with the resolved number, so a change of
    // the user's locale is noticed. Unknown numbers have an empty name and are looked up each
    // time.
    static thread_local std::pair<LocaleId, std::u16string> last;
    const LocaleId resolved = resolveLocale(locale);
    if (last.second.empty() || last.first != resolved)
        last = {resolved, fromUtf8(findName(resolved))};
    return last.second;
}

// Cuts off encoding and modifier, so "de_DE.UTF-8" becomes "de-DE" and gives 1031. Unknown names
// give 0, which resolveLocale takes for the user's locale, so a caller has to tell the two apart.
LocaleId localeFromName(std::u16string_view name)
{
    std::u16string tag(name.substr(0, name.find_first_of(u".@")));
    std::ranges::replace(tag, u'_', u'-');
    return findLanguageNumber(toUtf8(tag));
}

// Adds only the country that ICU finds likely and leaves out the script it also finds: "zh"
// becomes "zh_CN", though the likely form is "zh_Hans_CN".
static icu::Locale withCountry(icu::Locale locale)
{
    if (*locale.getCountry())
        return locale;
    UErrorCode status = U_ZERO_ERROR;
    icu::Locale likely = locale;
    likely.addLikelySubtags(status);
    requireIcuMemory(status);
    return icu::Locale((std::string(locale.getBaseName()) + '_' + likely.getCountry()).c_str());
}

// Returns whether ICU has names of days and months for a language such as "de" or "zh_Hans".
static bool hasTexts(std::string_view language)
{
    for (std::int32_t i = 0, count = uloc_countAvailable(); i < count; ++i) {
        const std::string_view name = uloc_getAvailable(i);
        // A mere prefix isn't enough, or "fi" would be satisfied by "fil".
        if (name.starts_with(language) && (name.size() == language.size() || name[language.size()] == '_'))
            return true;
    }
    return false;
}

std::optional<icu::Locale> findIcuLocale(LocaleId id)
{
    const std::string tag = findName(resolveLocale(id));
    if (tag.empty())
        return std::nullopt;

    UErrorCode status = U_ZERO_ERROR;
    // ICU is asked without the suffix of the traditional collation, as "es-ES". In other tags find
    // gives npos, and substr keeps them whole.
    icu::Locale locale = withCountry(icu::Locale::forLanguageTag(tag.substr(0, tag.find("-tradnl")), status));
    requireIcuMemory(status);
    // The country survives the change to English, so currency and measure can still follow it.
    if (!hasTexts(locale.getLanguage()))
        return icu::Locale("en", locale.getCountry());
    // Without names in this script, script and country are both given up, and the language's main
    // country is taken.
    if (*locale.getScript() && !hasTexts(std::string(locale.getLanguage()) + '_' + locale.getScript()))
        return withCountry(icu::Locale(locale.getLanguage()));
    return locale;
}

// --- Pictures

// Blanks that don't break a line would change the width of columns, so only one kind of them is left.
static std::u16string withOrdinaryBlanks(const icu::UnicodeString& text)
{
    std::u16string result = fromIcu(text);
    std::ranges::replace(result, u'\u202F', u'\u00A0');
    return result;
}

// "EEEE, d. MMMM y" becomes "dddd, d. MMMM yyyy". Years are always written in full.
static std::u16string toPicture(const icu::UnicodeString& pattern)
{
    std::u16string picture;
    bool quoted = false;
    // Each round takes one unit or a whole run of letters. The index is already behind the first
    // unit when the run is counted, so start is needed for its length.
    for (std::int32_t i = 0; i < pattern.length();) {
        const char16_t unit = pattern[i];
        const std::int32_t start = i++;
        if (unit == u'\'')
            quoted = !quoted;
        if (quoted || unit == u'\'') {
            picture += unit;
            continue;
        }
        // Letters beyond ASCII are text that ICU leaves unquoted. They get quotes here: "y年M月d日"
        // becomes "yyyy'年'M'月'd'日'".
        if (unit >= 0x80 && isLetter(unit)) {
            while (i < pattern.length() && pattern[i] >= 0x80 && isLetter(pattern[i]))
                ++i;
            picture += u'\'' + fromIcu(pattern.tempSubStringBetween(start, i)) + u'\'';
            continue;
        }
        if (!isLetter(unit)) {
            if (!isInvisibleMark(unit))
                picture += unit == noBreakSpace || unit == narrowNoBreakSpace ? u' ' : unit;
            continue;
        }
        while (i < pattern.length() && pattern[i] == unit)
            ++i;
        const std::size_t count = static_cast<std::size_t>(i - start);
        switch (unit) {
        case u'E':
        case u'c':
            picture += count <= 3 ? u"ddd" : u"dddd";
            break;
        case u'L':
            picture.append(count, u'M');
            break;
        case u'y':
            picture += u"yyyy";
            break;
        case u'a':
        case u'B':
            picture += u"tt";
            // In ICU's pattern the half of the day may touch the hour; "ah:mm" becomes "tt h:mm".
            if (i < pattern.length() && isLetter(pattern[i]))
                picture += u' ';
            break;
        case u'G':
            break;
        default:
            picture.append(count, unit);
        }
    }
    return picture;
}

// The form of an amount as callers number it: "$ -1". Blanks, marks and digits are brought to one shape.
static std::u16string formOf(const icu::UnicodeString& pattern)
{
    // For "¤#,##0.00;(¤#,##0.00)" the result is "$1;($1)". All signs of a number melt into a
    // single 1, as one is added only if the form doesn't end with it already. The semicolon stays,
    // for addNumberItems to split at.
    std::u16string form;
    for (std::int32_t i = 0; i < pattern.length(); ++i) {
        const char16_t unit = pattern[i];
        if (unit == u'#' || unit == u'0' || unit == u',' || unit == u'.') {
            if (!form.ends_with(u'1'))
                form += u'1';
        } else if (unit == u'¤') {
            form += u'$';
        } else if (u_isblank(unit) || unit == narrowNoBreakSpace) {
            form += u' ';
        } else if (!isInvisibleMark(unit)) {
            form += unit;
        }
    }
    return form;
}

// The place in the list is the answer, so the lists mustn't be reordered: among the amount forms
// "$ 1" is at 2 and gives "2". A form that isn't listed gives the fallback.
static std::u16string numberOf(
    std::span<const std::u16string_view> forms, std::u16string_view form, const char16_t* fallback)
{
    auto found = std::ranges::find(forms, form);
    return found == forms.end() ? fallback : fromUtf8(std::to_string(found - forms.begin()));
}

// --- Items

static constexpr std::uint32_t firstItem = 0x0C;
static constexpr std::uint32_t lastItem = 0x4F;
static constexpr std::uint32_t firstLateItem = 0x1003;
static constexpr std::uint32_t lastLateItem = 0x1010;

// The array puts both ranges behind each other: 68 places for 0x0C to 0x4F and 14 for 0x1003 to
// 0x1010, 82 in all. So 0x1003 has the index 68.
static constexpr std::size_t itemCount = lastItem - firstItem + 1 + lastLateItem - firstLateItem + 1;

using LocaleItems = std::array<std::optional<std::u16string>, itemCount>;

// The place of an item in the array; itemCount for unknown ones.
static std::size_t indexOf(LocaleItem item)
{
    const std::uint32_t number = static_cast<std::uint32_t>(item) & ~0x40000000u; // a caller's wish for narrow text
    if (number >= firstItem && number <= lastItem)
        return number - firstItem;
    if (number >= firstLateItem && number <= lastLateItem)
        return number - firstLateItem + lastItem - firstItem + 1;
    return itemCount;
}

namespace {

struct ItemText {
    std::string_view locale; // "en" holds for all countries where English is spoken
    LocaleItem item;
    const char16_t* text;
};

} // namespace

// What reports expect and ICU has in another form. The later row wins.
static constexpr ItemText ownTexts[] = {
    {"ar", LocaleItem::listSeparator, u";"},
    {"ar", LocaleItem::shortDate, u"dd/MM/yyyy"},
    {"ar-SA", LocaleItem::shortDate, u"dd/MM/yy"},
    {"bg", LocaleItem::currencyCode, u"EUR"}, // since 2026, which Debian's ICU doesn't know yet
    {"bg", LocaleItem::currencySymbol, u"€"},
    {"bg", LocaleItem::timePicture, u"HH:mm:ss"},
    {"da", LocaleItem::longDate, u"d. MMMM yyyy"},
    {"da", LocaleItem::shortDate, u"dd-MM-yyyy"},
    {"da", LocaleItem::timePicture, u"HH:mm:ss"},
    {"de-CH", LocaleItem::listSeparator, u";"},
    {"de-LI", LocaleItem::listSeparator, u";"},
    {"en", LocaleItem::am, u"AM"},
    {"en", LocaleItem::pm, u"PM"},
    {"en", LocaleItem::shortMonthNames + 8, u"Sep"},
    {"en-AU", LocaleItem::shortDate, u"d/MM/yyyy"},
    {"en-CA", LocaleItem::longDate, u"MMMM d, yyyy"},
    {"en-CA", LocaleItem::shortDate, u"yyyy-MM-dd"},
    {"en-GB", LocaleItem::longDate, u"dd MMMM yyyy"},
    {"en-IN", LocaleItem::shortDate, u"dd-MM-yyyy"},
    {"en-NZ", LocaleItem::shortDate, u"d/MM/yyyy"},
    {"en-US", LocaleItem::negativeCurrency, u"0"},
    {"es-ES", LocaleItem::shortDate, u"dd/MM/yyyy"},
    {"fa", LocaleItem::listSeparator, u";"},
    {"fr-CA", LocaleItem::timePicture, u"HH:mm:ss"},
    {"fr-CH", LocaleItem::listSeparator, u";"},
    {"he", LocaleItem::shortDate, u"dd/MM/yyyy"},
    {"it-CH", LocaleItem::listSeparator, u";"},
    {"ja", LocaleItem::currencySymbol, u"¥"},
    {"ja", LocaleItem::longDate, u"yyyy'年'M'月'd'日'"},
    {"ko", LocaleItem::longDate, u"yyyy'년' M'월' d'일' dddd"},
    {"ko", LocaleItem::shortDate, u"yyyy-MM-dd"},
    {"nl-NL", LocaleItem::shortDate, u"d-M-yyyy"},
    {"pl", LocaleItem::shortDate, u"dd.MM.yyyy"},
    {"sq", LocaleItem::currencyDigits, u"2"}, // which cash there no longer has, but invoices do
    {"sr", LocaleItem::currencyDigits, u"2"},
    {"sv", LocaleItem::longDate, u"'den 'd MMMM yyyy"},
    {"th", LocaleItem::longDate, u"d MMMM yyyy"},
    {"ur", LocaleItem::listSeparator, u";"},
    {"vi", LocaleItem::listSeparator, u","},
    {"zh", LocaleItem::longDate, u"yyyy'年'M'月'd'日'"},
    {"zh-CN", LocaleItem::negativeCurrency, u"2"},
    {"zh-TW", LocaleItem::currencySymbol, u"NT$"},
    {"zh-TW", LocaleItem::timePicture, u"tt hh:mm:ss"},
};

// "#,##0" gives "3;0". India's "#,##,##0" has a second size for the groups further left and gives
// "3;2;0".
static std::u16string groupingOf(const icu::DecimalFormat& format)
{
    if (!format.isGroupingUsed())
        return u"0";
    std::string text = std::to_string(format.getGroupingSize());
    if (format.getSecondaryGroupingSize() > 0 && format.getSecondaryGroupingSize() != format.getGroupingSize())
        text += ';' + std::to_string(format.getSecondaryGroupingSize());
    return fromUtf8(text + ";0");
}

static std::u16string calendarNumber(std::string_view type)
{
    constexpr std::pair<std::string_view, const char16_t*> numbers[] = {
        {"japanese", u"3"}, {"roc", u"4"}, {"islamic", u"6"}, {"buddhist", u"7"}, {"hebrew", u"8"}};
    // Only the beginning is compared, as ICU has several Hijri calendars, such as "islamic-civil".
    // Anything else, the Persian calendar included, is 1 like the Gregorian.
    for (auto [name, number] : numbers) {
        if (type.starts_with(name))
            return number;
    }
    return u"1";
}

static void addNumberItems(const icu::Locale& locale, LocaleItems& items)
{
    using Symbols = icu::DecimalFormatSymbols;
    UErrorCode status = U_ZERO_ERROR;
    const std::unique_ptr<icu::NumberFormat> number(icu::NumberFormat::createInstance(locale, UNUM_DECIMAL, status));
    const std::unique_ptr<icu::NumberFormat> currency(icu::NumberFormat::createInstance(locale, UNUM_CURRENCY, status));
    requireIcuMemory(status);
    auto* numbers = dynamic_cast<icu::DecimalFormat*>(number.get());
    auto* amounts = dynamic_cast<icu::DecimalFormat*>(currency.get());
    // Only a DecimalFormat reveals its symbols and pattern. Unless both are there, the items of
    // this function stay empty rather than half filled.
    if (!numbers || !amounts)
        return;

    // The result of indexOf isn't checked here, so only items within the two known ranges may be
    // set.
    auto set = [&](LocaleItem item, std::u16string text) { items[indexOf(item)] = std::move(text); };
    const Symbols& symbols = *amounts->getDecimalFormatSymbols();
    auto symbol = [&](Symbols::ENumberFormatSymbol which) { return withOrdinaryBlanks(symbols.getSymbol(which)); };
    // The list separator depends on it: beside a decimal comma it is a semicolon, so that the two
    // numbers in "1,5;2,5" can be told apart.
    const std::u16string decimal = symbol(Symbols::kDecimalSeparatorSymbol);
    set(LocaleItem::decimalSeparator, decimal);
    set(LocaleItem::listSeparator, decimal == u"," ? u";" : u",");
    set(LocaleItem::thousandsSeparator, symbol(Symbols::kGroupingSeparatorSymbol));
    set(LocaleItem::grouping, groupingOf(*numbers));
    set(LocaleItem::digits, u"2");
    set(LocaleItem::leadingZero, u"1");
    set(LocaleItem::currencySymbol, symbol(Symbols::kCurrencySymbol));
    set(LocaleItem::currencyCode, symbol(Symbols::kIntlCurrencySymbol));
    set(LocaleItem::currencyDecimalSeparator, symbol(Symbols::kMonetarySeparatorSymbol));
    set(LocaleItem::currencyThousandsSeparator, symbol(Symbols::kMonetaryGroupingSeparatorSymbol));
    set(LocaleItem::currencyGrouping, groupingOf(*amounts));
    set(LocaleItem::currencyDigits,
        fromUtf8(std::to_string(ucurr_getDefaultFractionDigits(amounts->getCurrency(), &status))));

    static constexpr std::u16string_view amountForms[] = {u"$1", u"1$", u"$ 1", u"1 $"};
    static constexpr std::u16string_view negativeAmountForms[] = {u"($1)", u"-$1", u"$-1", u"$1-", u"(1$)", u"-1$",
        u"1-$", u"1$-", u"-1 $", u"-$ 1", u"1 $-", u"$ 1-", u"$ -1", u"1- $", u"($ 1)", u"(1 $)"};
    static constexpr std::u16string_view negativeForms[] = {u"(1)", u"-1", u"- 1", u"1-", u"1 -"};
    icu::UnicodeString pattern;
    amounts->toPattern(pattern);
    std::u16string form = formOf(pattern); // "$1", or "$1;$-1" when the negative one has a form of its own
    const std::u16string positive = form.substr(0, form.find(u';'));
    // "$1" has no part of its own for negative amounts, so a minus goes in front, and "-$1" is at
    // 1 in the list. In "$1;($1)" the negative part begins at 3 and is "($1)", which is at 0.
    const std::u16string negative = positive == form ? u'-' + form : form.substr(positive.size() + 1);
    set(LocaleItem::currencyPlacement, numberOf(amountForms, positive, u"0"));
    set(LocaleItem::negativeCurrency, numberOf(negativeAmountForms, negative, u"1"));
    numbers->toPattern(pattern);
    form = formOf(pattern);
    const std::size_t semicolon = form.find(u';');
    set(LocaleItem::negativeNumber,
        numberOf(
            negativeForms, semicolon == form.npos ? u"-1" : std::u16string_view(form).substr(semicolon + 1), u"1"));

    const bool us = ulocdata_getMeasurementSystem(locale.getName(), &status) == UMS_US;
    set(LocaleItem::measure, us ? u"1" : u"0");
}

static void addDateItems(const icu::Locale& locale, LocaleItems& items)
{
    using Names = icu::DateFormatSymbols;
    using Format = icu::DateFormat;
    UErrorCode status = U_ZERO_ERROR;
    auto set = [&](LocaleItem item, std::u16string text) { items[indexOf(item)] = std::move(text); };

    // Takes ownership of the format. These creators report no status, so a null pointer is treated
    // as lack of memory.
    auto setPicture = [&](LocaleItem item, Format* format) {
        const std::unique_ptr<Format> owner(format);
        if (!format)
            throw std::bad_alloc();
        icu::UnicodeString pattern;
        if (auto* simple = dynamic_cast<icu::SimpleDateFormat*>(format))
            simple->toPattern(pattern);
        set(item, toPicture(pattern));
    };
    setPicture(LocaleItem::shortDate, Format::createDateInstance(Format::kShort, locale));
    setPicture(LocaleItem::longDate, Format::createDateInstance(Format::kFull, locale));
    setPicture(LocaleItem::timePicture, Format::createTimeInstance(Format::kMedium, locale));

    Names names(locale, status);
    requireIcuMemory(status);
    std::int32_t count = 0;
    const icu::UnicodeString* halves = names.getAmPmStrings(count);
    set(LocaleItem::am, withOrdinaryBlanks(halves[0]));
    set(LocaleItem::pm, withOrdinaryBlanks(halves[1]));
    auto setNames = [&](LocaleItem dayItem, LocaleItem monthItem, Names::DtWidthType width) {
        const icu::UnicodeString* days = names.getWeekdays(count, Names::STANDALONE, width);
        // Item 0 is Monday, so day 0 reads days[2], and day 6 wraps round to days[1].
        for (int day = 0; day < 7; ++day)
            set(dayItem + day, fromIcu(days[(day + 1) % 7 + 1])); // [1] is Sunday
        const icu::UnicodeString* months = names.getMonths(count, Names::STANDALONE, width);
        for (int month = 0; month < 12; ++month)
            set(monthItem + month, fromIcu(months[month]));
    };
    setNames(LocaleItem::dayNames, LocaleItem::monthNames, Names::WIDE);
    setNames(LocaleItem::shortDayNames, LocaleItem::shortMonthNames, Names::ABBREVIATED);
}

static void addCalendarItems(const icu::Locale& locale, LocaleItems& items)
{
    UErrorCode status = U_ZERO_ERROR;
    std::unique_ptr<icu::Calendar> calendar(icu::Calendar::createInstance(locale, status));
    requireIcuMemory(status);
    if (!calendar)
        return;
    items[indexOf(LocaleItem::calendar)] = calendarNumber(calendar->getType());
    // Monday is 2 in ICU and becomes 0; Sunday, 1, becomes 6.
    const int firstDay = (calendar->getFirstDayOfWeek(status) + 5) % 7; // ICU begins with Sunday as 1
    items[indexOf(LocaleItem::firstDayOfWeek)] = fromUtf8(std::to_string(firstDay));
    const int days = calendar->getMinimalDaysInFirstWeek();
    // A first week that needs only 1 day gives "0", a full one of 7 gives "1", and anything
    // between, such as the 4 of ISO 8601, gives "2".
    items[indexOf(LocaleItem::firstWeekOfYear)] = days <= 1 ? u"0" : days >= 7 ? u"1" : u"2";
}

// The order matters: the calendar is read while the locale still has its own one, then the
// keywords are set for numbers and pictures, and the own texts come last to replace what ICU gave.
// The number must already be resolved, because findName doesn't do that. An unknown one leaves all
// items empty.
static LocaleItems makeItems(LocaleId id)
{
    LocaleItems items;
    std::optional<icu::Locale> locale = findIcuLocale(id);
    if (!locale)
        return items;
    addCalendarItems(*locale, items);
    // Numbers and pictures above are of Western digits and the Gregorian calendar; other calendars have their own.
    UErrorCode status = U_ZERO_ERROR;
    locale->setKeywordValue("numbers", "latn", status);
    locale->setKeywordValue("calendar", "gregorian", status);
    requireIcuMemory(status);
    addNumberItems(*locale, items);
    addDateItems(*locale, items);

    const std::string name = findName(id);
    // For "ar-SA" the row "ar" first sets "dd/MM/yyyy", and the later row "ar-SA" replaces it with
    // "dd/MM/yy". The hyphen keeps a row from applying to a longer language code. The tag of the
    // requested locale counts, even where ICU's data are those of English.
    for (const ItemText& own : ownTexts) {
        if (name == own.locale || (name.starts_with(own.locale) && name[own.locale.size()] == '-'))
            items[indexOf(own.item)] = own.text;
    }
    return items;
}

// The names of items in the settings section "Locale". Rows of several items have their number behind: MonthName12.
static constexpr struct {
    const char16_t* name;
    LocaleItem item;
    int count;
} settingNames[] = {
    {u"ListSeparator", LocaleItem::listSeparator, 1},
    {u"Measure", LocaleItem::measure, 1},
    {u"DecimalSeparator", LocaleItem::decimalSeparator, 1},
    {u"ThousandsSeparator", LocaleItem::thousandsSeparator, 1},
    {u"Grouping", LocaleItem::grouping, 1},
    {u"Digits", LocaleItem::digits, 1},
    {u"LeadingZero", LocaleItem::leadingZero, 1},
    {u"CurrencySymbol", LocaleItem::currencySymbol, 1},
    {u"CurrencyDecimalSeparator", LocaleItem::currencyDecimalSeparator, 1},
    {u"CurrencyThousandsSeparator", LocaleItem::currencyThousandsSeparator, 1},
    {u"CurrencyGrouping", LocaleItem::currencyGrouping, 1},
    {u"CurrencyDigits", LocaleItem::currencyDigits, 1},
    {u"CurrencyPlacement", LocaleItem::currencyPlacement, 1},
    {u"NegativeCurrency", LocaleItem::negativeCurrency, 1},
    {u"NegativeNumber", LocaleItem::negativeNumber, 1},
    {u"ShortDate", LocaleItem::shortDate, 1},
    {u"LongDate", LocaleItem::longDate, 1},
    {u"TimePicture", LocaleItem::timePicture, 1},
    {u"AM", LocaleItem::am, 1},
    {u"PM", LocaleItem::pm, 1},
    {u"DayName", LocaleItem::dayNames, 7},
    {u"ShortDayName", LocaleItem::shortDayNames, 7},
    {u"MonthName", LocaleItem::monthNames, 12},
    {u"ShortMonthName", LocaleItem::shortMonthNames, 12},
    {u"Calendar", LocaleItem::calendar, 1},
    {u"FirstDayOfWeek", LocaleItem::firstDayOfWeek, 1},
    {u"FirstWeekOfYear", LocaleItem::firstWeekOfYear, 1},
};

static LocaleItems readOverrides()
{
    LocaleItems items;
    for (const auto& [name, item, count] : settingNames) {
        // Keys count from 1 and items from 0, so "MonthName12" is monthNames + 11. This needs the
        // items of a row to have consecutive numbers.
        for (int i = 0; i < count; ++i) {
            const std::u16string key = count == 1 ? name : name + fromUtf8(std::to_string(i + 1));
            items[indexOf(item + i)] = readUserThenMachine(u"Locale", key);
        }
    }
    return items;
}

// --- The user

namespace {

// Locale and settings are replaced together, so that a reader of one snapshot doesn't mix old and
// new.
struct User {
    LocaleId locale;
    LocaleItems overrides;
};

} // namespace

// A number with a country for a name of the environment: "de_DE.UTF-8". When the country is an unusual one for the
// language, the main country takes its place.
static LocaleId findSpecificLocale(std::string_view name)
{
    const icu::Locale asked(std::string(name.substr(0, name.find_first_of(".@"))).c_str());
    // The second round has only the language, for which ICU adds the main country. Each round
    // tries the tag without the script and then with it: for "sr_RS" these are "sr-RS" and
    // "sr-Cyrl-RS".
    for (icu::Locale locale : {asked, icu::Locale(asked.getLanguage())}) {
        UErrorCode status = U_ZERO_ERROR;
        locale.addLikelySubtags(status);
        requireIcuMemory(status);
        const std::string country = std::string("-") + locale.getCountry();
        for (const std::string& tag :
            {locale.getLanguage() + country, std::string(locale.getLanguage()) + '-' + locale.getScript() + country}) {
            if (const LocaleId number = localeFromName(fromUtf8(tag)); number != 0)
                return number;
        }
    }
    return 0;
}

static LocaleId findUserLocale()
{
    constexpr LocaleId english = 1033;
    // The order is that of POSIX, and an empty variable counts as unset. The first one with a
    // value decides: if its name is unknown, the result is English, and the next variable isn't
    // tried.
    for (const char* variable : {"LC_ALL", "LC_TIME", "LANG"}) {
        const char* value = std::getenv(variable);
        if (value && *value) {
            const LocaleId locale = findSpecificLocale(value);
            return locale != 0 ? locale : english;
        }
    }
    return english;
}

static std::mutex userLock;
static std::shared_ptr<const User> currentUser; // guarded by userLock; empty until it is asked for
static std::atomic<LocaleId> currentLocale = 0; // of that user, or 0. Formulas ask for it with each text.

static std::shared_ptr<const User> getUser()
{
    // The snapshot is made under the lock, so that threads don't make it twice. The mutex isn't
    // recursive: nothing that is called from here may ask for the user's locale, as localeName and
    // resolveLocale can.
    const std::scoped_lock lock(userLock);
    if (!currentUser)
        currentUser = std::make_shared<User>(User {findUserLocale(), readOverrides()});
    // Set under the same lock as the user, so that reloadLocales can't come between the two.
    currentLocale = currentUser->locale;
    return currentUser;
}

void reloadLocales()
{
    {
        const std::scoped_lock lock(userLock);
        currentUser.reset();
        currentLocale = 0;
    }
    // Only after the user is reset, or a style could be made again from the old settings and kept.
    // And only after userLock is released: getDateStyle takes stylesLock first and userLock
    // second, and the opposite order here could block both threads forever.
    forgetDateStyles();
}

LocaleId getUserLocale()
{
    // Read once, because a reload in another thread may set it to 0 between the test and the
    // return.
    const LocaleId known = currentLocale;
    return known != 0 ? known : getUser()->locale;
}

static bool isDefault(LocaleId locale)
{
    return locale == 0 || locale == userDefaultLocale || locale == systemDefaultLocale;
}

LocaleId resolveLocale(LocaleId locale) { return isDefault(locale) ? getUserLocale() : locale; }

std::optional<std::u16string> getLocaleItem(LocaleId locale, LocaleItem item, Overrides overrides)
{
    // Holds only what makeItems gives, without the user's settings, so a reload needn't empty it.
    static Cache<LocaleId, LocaleItems> cache;
    const std::size_t index = indexOf(item);
    if (index == itemCount)
        return std::nullopt;
    const std::shared_ptr<const User> user = getUser();
    // The locale comes from the same snapshot as the settings, not from resolveLocale, which could
    // already see a newer user.
    if (isDefault(locale))
        locale = user->locale;
    // The settings describe the user's own locale, so a request for another one gets its plain
    // data. An item without a setting falls through to them as well.
    if (overrides == Overrides::use && locale == user->locale && user->overrides[index])
        return user->overrides[index];
    return cache.get(locale, [&] { return makeItems(locale); })[index];
}

} // namespace plat

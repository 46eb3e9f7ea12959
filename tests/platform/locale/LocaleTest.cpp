/*
 * Tests what is known about locales: single items such as separators, date pictures and names, the
 * way from number to name and back, the user's locale from the environment, and overrides from the
 * settings. The helper item() turns a missing item into "none", so that tables and comparisons can
 * treat it like a text. The last test reads items in several threads while some of them reload the
 * data.
 */
#include "platform/locale/Locale.h"

#include "UserLocale.h"
#include "platform/files/ScratchFolder.h"
#include "platform/files/Settings.h"
#include "platform/locale/DateText.h"
#include "platform/locale/LanguageNumbers.h"

#include <thread>

using namespace plat;

static std::u16string item(LocaleId locale, LocaleItem item) { return getLocaleItem(locale, item).value_or(u"none"); }

TEST(Locale, itemsOfManyCountries)
{
    // Names are consecutive items, so dayNames + 6 is Sunday and shortMonthNames + 2 is March. The
    // first day of the week also counts from Monday: 0 in Germany, 6 for Sunday in the United
    // States. The added bit 0x40000000 doesn't change which item is found, while an unknown item
    // or locale gives none.
    struct {
        LocaleId locale;
        LocaleItem item;
        const char16_t* text;
    } const cases[] = {
        {1031, LocaleItem::decimalSeparator, u","},
        {1031, LocaleItem::thousandsSeparator, u"."},
        {1031, LocaleItem::shortDate, u"dd.MM.yyyy"},
        {1031, LocaleItem::longDate, u"dddd, d. MMMM yyyy"},
        {1031, LocaleItem::grouping, u"3;0"},
        {1031, LocaleItem::listSeparator, u";"},
        {1031, LocaleItem::negativeCurrency, u"8"},
        {1031, LocaleItem::currencyPlacement, u"3"},
        {1031, LocaleItem::dayNames, u"Montag"},
        {1031, LocaleItem::dayNames + 6, u"Sonntag"},
        {1031, LocaleItem::shortMonthNames + 2, u"Mär"},
        {1031, LocaleItem::firstDayOfWeek, u"0"},
        {1031, LocaleItem::firstWeekOfYear, u"2"},
        {1033, LocaleItem::shortDate, u"M/d/yyyy"},
        {1033, LocaleItem::longDate, u"dddd, MMMM d, yyyy"},
        {1033, LocaleItem::timePicture, u"h:mm:ss tt"},
        {1033, LocaleItem::negativeCurrency, u"0"},
        {1033, LocaleItem::negativeNumber, u"1"},
        {1033, LocaleItem::measure, u"1"},
        {1033, LocaleItem::firstDayOfWeek, u"6"},
        {1033, LocaleItem::listSeparator, u","},
        {1033, LocaleItem::currencyDigits, u"2"},
        {1036, LocaleItem::thousandsSeparator, u"\u00A0"}, // one kind of blank, as wide as a digit's column needs
        {1043, LocaleItem::negativeCurrency, u"12"},
        {2055, LocaleItem::negativeCurrency, u"2"},
        {1081, LocaleItem::grouping, u"3;2;0"},
        {1041, LocaleItem::longDate, u"yyyy'年'M'月'd'日'"},
        {1041, LocaleItem::currencyDigits, u"0"},
        {10266, LocaleItem::currencyDigits, u"2"},
        {1026, LocaleItem::longDate, u"dddd, d MMMM yyyy 'г'."},
        {1054, LocaleItem::calendar, u"7"},
        {9, LocaleItem::currencySymbol, u"$"}, // a language alone stands for its main country
        {30, LocaleItem::currencySymbol, u"฿"},
        {2, LocaleItem::currencySymbol, u"€"}, // the lev has gone
        {13, LocaleItem::currencySymbol, u"₪"},
        {1033, static_cast<LocaleItem>(0x40000000 + 0x0F), u","},
        {1033, static_cast<LocaleItem>(0x50), u"none"},
        {0x3FF, LocaleItem::digits, u"none"},
    };
    for (const auto& [locale, which, text] : cases)
        EXPECT_EQ(item(locale, which), text) << locale << " " << std::hex << static_cast<int>(which);
}

TEST(Locale, everyNumberHasAllItems)
{
    for (std::uint16_t number = 1; number < 0x8000; ++number) {
        const std::string tag = getLanguageTag(number);
        if (tag.empty())
            continue;
        // Compares names and not numbers, so a name may lead back to another number as long as
        // that has the same name.
        EXPECT_EQ(localeName(localeFromName(localeName(number))), localeName(number)) << tag;
        for (LocaleItem which : {LocaleItem::decimalSeparator, LocaleItem::currencySymbol, LocaleItem::shortDate,
                 LocaleItem::timePicture, LocaleItem::monthNames + 11, LocaleItem::calendar})
            EXPECT_THAT(item(number, which), testing::AllOf(testing::Ne(u"none"), testing::Ne(u""))) << tag;
        // M01 is what the root of the locale data holds in place of a month's name, so it would
        // mean that the language has none.
        EXPECT_FALSE(item(number, LocaleItem::monthNames).starts_with(u"M0")) << tag;
        std::u16string picture = item(number, LocaleItem::shortDate);
        // A short date without one of the three parts couldn't be read back as a full date.
        for (char16_t letter : {u'd', u'M', u'y'})
            EXPECT_NE(picture.find(letter), picture.npos) << tag;
    }
}

TEST(Locale, userIsFoundInTheEnvironment)
{
    // The encoding behind the point makes no difference. C, POSIX and an unknown language give
    // American English, and so does en_DK, an English without a number of its own here.
    struct {
        const char* name;
        LocaleId locale;
    } const cases[] = {{"de_DE.UTF-8", 1031}, {"de_CH", 2055}, {"C", 1033}, {"C.UTF-8", 1033}, {"POSIX", 1033},
        {"en_DK.UTF-8", 1033}, {"ja", 1041}, {"zh_CN.GB18030", 2052}, {"zh_TW", 1028}, {"xx_YY", 1033},
        {"nb_NO.UTF-8", 1044}, {"sr_RS", 10266}};
    for (auto [name, locale] : cases) {
        // Made anew for each name and alive during the three checks, which all depend on it.
        UserLocale user(name);
        EXPECT_EQ(getUserLocale(), locale) << name;
        EXPECT_EQ(resolveLocale(userDefaultLocale), locale);
        EXPECT_EQ(resolveLocale(systemDefaultLocale), locale);
    }
}

TEST(Locale, settingsOverrideItemsOfTheUser)
{
    ScratchFolder folder;
    // The settings go to a scratch folder, so those of the person running the test are neither
    // used nor changed.
    setenv("MOBELUX_SETTINGS", toUtf8(folder.path).c_str(), 1);
    setSettingsLocation(u"", u"");
    ASSERT_FALSE(putProfileText(u"Locale", u"ShortDate", u"yyyy-MM-dd").failed());
    ASSERT_FALSE(putProfileText(u"Locale", u"MonthName12", u"Weihnachtsmonat").failed());
    const std::u16string_view ownDate = u"5. Weihnachtsmonat 2024";
    // The same text is tried three times: the month's name from the settings counts only once
    // German is the user's locale, and even then not with noUserOverrides.
    EXPECT_FALSE(parseDate(ownDate, 1031));
    UserLocale user("de_DE");
    EXPECT_TRUE(parseDate(ownDate, 1031));
    EXPECT_FALSE(parseDate(ownDate, 1031, dateflags::noUserOverrides));
    EXPECT_EQ(item(userDefaultLocale, LocaleItem::shortDate), u"yyyy-MM-dd");
    EXPECT_EQ(item(1031, LocaleItem::monthNames + 11), u"Weihnachtsmonat");
    // Only the twelfth name was set, so its neighbour still comes from the locale's data.
    EXPECT_EQ(item(1031, LocaleItem::monthNames + 10), u"November");
    EXPECT_EQ(getLocaleItem(1031, LocaleItem::shortDate, Overrides::ignore), u"dd.MM.yyyy");
    // Overrides belong to the user's locale; another one keeps its own picture.
    EXPECT_EQ(item(1033, LocaleItem::shortDate), u"M/d/yyyy");
}

TEST(Locale, threadsShareTheItems)
{
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 8; ++thread) {
        // The number is captured by value, because the loop changes its variable while the threads
        // run. It also selects a different month for each thread.
        threads.emplace_back([thread] {
            for (LocaleId locale = 1025; locale < 1060; ++locale)
                EXPECT_NE(item(locale, LocaleItem::monthNames + thread), u"none");
            // Threads 0 and 4 reload after their own loop, when others may still be reading, so an
            // item must not vanish in between.
            if (thread % 4 == 0)
                reloadLocales();
        });
    }
    for (std::thread& thread : threads)
        thread.join();
}

/*
 * Checks that message texts are found by code and language and that values are put into them. A
 * locale id of 0 leaves the choice to the user's locale, which the first test sets through
 * UserLocale; another id picks the language itself.
 */
#include "UserLocale.h"
#include "ktlib/base/KTString.h"
#include "messages/datasource.h"
#include "messages/definition.h"
#include "messages/ktlib.h"

static KTString text(KTCode id, std::uint32_t localeId = 0)
{
    KTString result;
    result.loadString(id, localeId);
    return result;
}

TEST(KTMessages, comeInTheLanguageOfTheLocaleElseInEnglish)
{
    struct {
        const char* locale;
        const char16_t* pageNumber;
    } const cases[] = {
        {"C", u"Page %1l"},
        {"en_GB.UTF-8", u"Page %1l"},
        {"fi_FI.UTF-8", u"Page %1l"},
        {"de_DE.UTF-8", u"Seite %1l"},
        {"de_AT.UTF-8", u"Seite %1l"},
        {"zh_CN.UTF-8", u"第 %1l 页"},
        {"zh_TW.UTF-8", u"第 %1l 頁"},
        {"zh_HK.UTF-8", u"第 %1l 頁"},
    };
    for (const auto& [locale, pageNumber] : cases) {
        const UserLocale user(locale);
        EXPECT_EQ(text(codes::pageNumberAlone), pageNumber) << locale;
        // The fallback works for one message at a time: German has its own page text, yet this one
        // comes in English there too.
        EXPECT_EQ(text(codes::fileNotFound), u"File not found.") << locale;
    }
    constexpr std::uint32_t german = 1031;
    EXPECT_EQ(text(codes::pageNumberAlone, german), u"Seite %1l");
    EXPECT_FALSE(KTString().loadString(codes::pluginStartFailed)); // a code without a text
}

TEST(KTMessages, fillInsertsInAnyOrder)
{
    constexpr std::uint32_t japanese = 1041;
    KTString message;
    message.loadMessage(codes::percentileOf, {std::int64_t {95}, u"100%1s"}, japanese);
    // Japanese puts the second insert first. The inserted text holds %1s itself, which must stay
    // as it is and not be filled again.
    EXPECT_EQ(message, u"100%1sの95パーセンタイル");
    // This value is beyond 2147483647, so it must not pass through a signed 32-bit integer.
    message.loadMessage(codes::statusReadingOlapCells, {std::int64_t {4000000000}});
    EXPECT_EQ(message, u"Reading OLAP grid cells: 4000000000%");
}

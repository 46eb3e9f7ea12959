/*
 * Checks lookups of locale texts by language number, and the offset of a local date and time from
 * UTC in a given time zone.
 */
#include "ktlib/locale/KTLocale.h"

TEST(KTLocale, unknownItemsLeaveAnEmptyText)
{
    KTString text = u"old";
    // The months count from 0, so 2 is March.
    EXPECT_TRUE(GetLocaleInfoW(plat::LocaleItem::monthNames + 2, text, 1031));
    EXPECT_EQ(text, u"März");
    EXPECT_FALSE(GetLocaleInfoW(static_cast<plat::LocaleItem>(7), text, 1031));
    EXPECT_EQ(text, u"");
    EXPECT_EQ(GetLangName(1031), u"de");
    EXPECT_EQ(GetLangName(0x3FF), u"");
    EXPECT_TRUE(GetLocaleString(1031).startsWith(u"de-DE ", KTCase::exact));
}

TEST(KTLocale, offsetOfADateTime)
{
    std::int32_t minutes = 0;
    KTString zone = u"EST5EDT,M3.2.0,M11.1.0";
    EXPECT_EQ(GetOffsetToUTC(zone, YearMonthDayToDate(2024, 1, 31), noTime, minutes), 0);
    // Offsets are minutes to add to local time, so west of Greenwich they are positive.
    EXPECT_EQ(minutes, 300);
    // Two o'clock is the moment of the change, and already counts as summer time.
    EXPECT_EQ(GetOffsetToUTC(zone, YearMonthDayToDate(2024, 3, 10), 2 * 3600, minutes), 0);
    EXPECT_EQ(minutes, 240);
    // The result tells a date out of range, 2, from a zone that cannot be read, 1.
    EXPECT_EQ(GetOffsetToUTC(zone, YearMonthDayToDate(9999, 12, 31) + 1, 0, minutes), 2);
    EXPECT_EQ(GetOffsetToUTC(u"now", YearMonthDayToDate(2024, 1, 1), 0, minutes), 1);
    EXPECT_EQ(GetOffsetToUTC(GetMachineTimeZoneString(), YearMonthDayToDate(2024, 1, 1), 0, minutes), 0);
}

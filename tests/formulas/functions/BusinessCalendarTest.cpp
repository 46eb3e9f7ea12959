/*
 * Checks a calendar of business days, both its lookups and its way through an archive. The
 * calendar is a first date with one flag per day, and dates outside it have no answer. Tests build
 * the same two weeks with twoWeeks and name days as offsets from monday. The helpers store and
 * load turn a calendar into bytes and back.
 */
#include "formulas/functions/RDBusinessCalendar.h"

#include "ktlib/archive/KTArchive.h"
#include "ktlib/files/KTMemFile.h"
#include "messages/ktlib.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

// Fourteen days from Monday, 1 January 2024; weekends are off.
static RDBusinessCalendar twoWeeks()
{
    std::vector<bool> days(14);
    for (std::size_t day : {0, 1, 2, 3, 4, 7, 8, 9, 10, 11})
        days[day] = true;
    return {YearMonthDayToDate(2024, 1, 1), days};
}

static const KTDate monday = YearMonthDayToDate(2024, 1, 1);

TEST(BusinessCalendar, findsBusinessDays)
{
    RDBusinessCalendar calendar = twoWeeks();
    EXPECT_EQ(calendar.isBusinessDay(monday), true);
    EXPECT_EQ(calendar.isBusinessDay(monday + 5), false);
    EXPECT_EQ(calendar.isBusinessDay(monday - 1), std::nullopt);
    EXPECT_EQ(calendar.isBusinessDay(monday + 14), std::nullopt);

    // The start day is counted if it is a business day, and a negative count goes backwards. From
    // Saturday, monday + 12, one day back is Friday. A count beyond the calendar returns what
    // there is, but a start outside it returns nothing.
    EXPECT_THAT(calendar.getBusinessDays(monday + 3, 3), ElementsAre(monday + 3, monday + 4, monday + 7));
    EXPECT_THAT(calendar.getBusinessDays(monday + 7, -2), ElementsAre(monday + 7, monday + 4));
    EXPECT_THAT(calendar.getBusinessDays(monday + 12, -1), ElementsAre(monday + 11));
    EXPECT_THAT(calendar.getBusinessDays(monday + 10, INT32_MAX), ElementsAre(monday + 10, monday + 11));
    EXPECT_THAT(calendar.getBusinessDays(monday - 1, 3), IsEmpty());
    EXPECT_THAT(RDBusinessCalendar().getBusinessDays(monday, 3), IsEmpty());
}

// Takes a copy because serializeToArchive also loads and so needs an object it may change.
static std::vector<std::byte> store(RDBusinessCalendar calendar)
{
    KTMemFile file;
    KTArchive archive(file, KTArchive::Mode::store);
    EXPECT_TRUE(calendar.serializeToArchive(archive).succeeded());
    // Flushed before detach takes the bytes, so that nothing is left behind in the archive.
    EXPECT_TRUE(archive.flush().succeeded());
    return file.detach();
}

static KTCode load(std::vector<std::byte> bytes, RDBusinessCalendar& calendar)
{
    KTMemFile file(std::move(bytes));
    KTArchive archive(file, KTArchive::Mode::load);
    return calendar.serializeToArchive(archive);
}

TEST(BusinessCalendar, loadsWhatWasStored)
{
    std::vector<std::byte> bytes = store(twoWeeks());
    RDBusinessCalendar calendar;
    ASSERT_TRUE(load(bytes, calendar).succeeded());
    EXPECT_EQ(calendar.getBusinessDays(monday, 100), twoWeeks().getBusinessDays(monday, 100));
    EXPECT_EQ(store(calendar), bytes);

    // Cuts the bytes at each shorter length, down to none. The same calendar is used throughout,
    // so a partial load would show in the next check.
    for (std::size_t length = 0; length < bytes.size(); ++length)
        EXPECT_TRUE(load({bytes.begin(), bytes.begin() + static_cast<std::ptrdiff_t>(length)}, calendar).failed());
    EXPECT_EQ(store(calendar), bytes); // a failed load changes nothing

    // Comes last because it spoils the bytes that the earlier checks compare with.
    bytes[1] = std::byte {0x05};
    EXPECT_EQ(load(bytes, calendar), codes::versionMismatch);
}

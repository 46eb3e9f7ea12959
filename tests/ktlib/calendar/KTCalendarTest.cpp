/*
 * Checks day numbers, times of day, the periods that hold a date and the ranges built around one.
 * A date is a count of days and a time the seconds since midnight, with noDate and noTime where
 * there is none. Dates are turned into readable text, so that the tables can be compared with a
 * calendar. Conversions are checked there and back, periods against their neighbours, and ranges
 * all from one leap day.
 */
#include "ktlib/calendar/KTDateRanges.h"
#include "ktlib/calendar/KTPeriods.h"

static std::string text(KTDate date)
{
    // The tables of ranges use this word for an end that is open.
    if (date == noDate)
        return "none";
    std::int32_t year;
    std::int32_t month;
    std::int32_t day;
    DateToYearMonthDay(date, year, month, day);
    return std::to_string(year) + "-" + std::to_string(month) + "-" + std::to_string(day);
}

TEST(KTCalendar, countsDaysFromTheSameOriginForEver)
{
    // Days of the week run from 1 for Sunday to 7 for Saturday, also for dates long before the
    // origin of OLE dates.
    struct {
        std::int32_t year, month, day;
        KTDate date;
        int dayOfWeek;
    } const cases[] = {
        {1899, 12, 30, 2415018, 7},
        {1753, 1, 1, 2361330, 2},
        {2000, 1, 1, 2451544, 7},
        {2000, 2, 29, 2451603, 3},
        {9999, 12, 31, 5373483, 6},
        {1, 1, 1, 1721425, 2},
        {-4713, 11, 25, 0, 3},
    };
    for (const auto& one : cases) {
        EXPECT_EQ(YearMonthDayToDate(one.year, one.month, one.day), one.date) << one.year;
        EXPECT_EQ(text(one.date), text(YearMonthDayToDate(one.year, one.month, one.day)));
        EXPECT_EQ(DayOfWeek(one.date), one.dayOfWeek) << one.year;
    }
    // The range begins well before day 0, so negative day numbers are covered too. The step of 97
    // shares no factor with 7 and so meets every day of the week.
    for (KTDate date = -800000; date < 5500000; date += 97) {
        std::int32_t year;
        std::int32_t month;
        std::int32_t day;
        DateToYearMonthDay(date, year, month, day);
        // Year 0 takes up its days in the count, but YearMonthDayToDate refuses it, so there is no
        // way back from those days.
        if (year != 0 && date != noDate) {
            ASSERT_EQ(YearMonthDayToDate(year, month, day), date);
        }
    }
}

TEST(KTCalendar, refusesImpossibleDates)
{
    EXPECT_EQ(YearMonthDayToDate(0, 1, 1), noDate);
    // 1900 is no leap year, since a century must divide by 400; 29 February 2000 is accepted
    // above.
    EXPECT_EQ(YearMonthDayToDate(1900, 2, 29), noDate);
    EXPECT_EQ(YearMonthDayToDate(2024, 13, 1), noDate);
    EXPECT_EQ(YearMonthDayToDate(2024, 4, 31), noDate);
    // The days of so many years do not fit 32 bits, so the year must be refused and not wrap into
    // some valid date.
    EXPECT_EQ(YearMonthDayToDate(INT32_MAX, 4, 1), noDate);
    EXPECT_EQ(HourMinuteSecondToTime(24, 0, 0), noTime);
}

TEST(KTCalendar, normalisesTimes)
{
    EXPECT_EQ(NormalizeTime(-60), 86340);
    // A full day wraps to midnight, whereas hour 24 is refused as an input above.
    EXPECT_EQ(NormalizeTime(86400), 0);

    KTDate date = oleOrigin;
    KTTime time = -60;
    // Unlike NormalizeTime, this carries into the date: a minute before midnight belongs to the
    // day before.
    DateTime_normalize(date, time);
    EXPECT_EQ(date, oleOrigin - 1);
    EXPECT_EQ(time, 86340);

    // Both parts carry the sign: -1.25 is one day and 21600 seconds back. Seconds are rounded, and
    // a rounded full day is carried: 2.9999999999 gives 3 days and 0 seconds, not 2 days and
    // 86400.
    struct {
        double number;
        std::int32_t days, seconds;
    } const cases[] = {
        {1.25, 1, 21600}, {-1.25, -1, -21600}, {2.9999999999, 3, 0}, {-0.5, 0, -43200}, {0.000011574074, 0, 1}};
    for (const auto& one : cases) {
        std::int32_t days;
        std::int32_t seconds;
        DateTime_NumberToNDaysNSeconds(one.number, days, seconds);
        EXPECT_EQ(days, one.days) << one.number;
        EXPECT_EQ(seconds, one.seconds) << one.number;
    }
}

TEST(KTCalendar, convertsOleDates)
{
    // The whole part counts days from the origin and may be negative, but the fraction is a time
    // of day in either case: -2.25 is six in the morning two days before. NaN and numbers far out
    // of range must be caught before they are converted to an integer.
    struct {
        double ole;
        KTDate date;
        KTTime time;
    } const cases[] = {
        {0, oleOrigin, 0},
        {-2.25, oleOrigin - 2, 21600}, // the fraction counts forwards
        {36526.5, 2451544, 43200},
        {1.99999999, oleOrigin + 2, 0}, // less than a second before midnight
        {noOleDate, noDate, noTime},
        {std::numeric_limits<double>::quiet_NaN(), noDate, noTime},
        {1e300, noDate, noTime},
    };
    for (const auto& one : cases) {
        KTDate date;
        KTTime time;
        COleToDateTime(one.ole, date, time);
        EXPECT_EQ(date, one.date) << one.ole;
        EXPECT_EQ(time, one.time) << one.ole;
    }
    EXPECT_EQ(DateTimeToCOle(oleOrigin - 2, 21600), -2.25);
    // The same moment on a continuous scale: -2 days plus a quarter is -1.75.
    EXPECT_EQ(DateTimeTo1900Format(oleOrigin - 2, 21600), -1.75);
    EXPECT_EQ(DateTimeToCOle(noDate, noTime), noOleDate);
}

TEST(KTPeriods, holdTheirDays)
{
    // Weeks start on Sunday, so this one begins on the 25th and ends in March. The second half of
    // the month runs from the 16th to its last day, here the 29th.
    KTDate date = YearMonthDayToDate(2024, 2, 29); // a Thursday
    struct {
        DatePeriodKind kind;
        const char *first, *last;
    } const cases[] = {
        {DatePeriodKind::day, "2024-2-29", "2024-2-29"},
        {DatePeriodKind::week, "2024-2-25", "2024-3-2"},
        {DatePeriodKind::twoWeeks, "2024-2-25", "2024-3-9"},
        {DatePeriodKind::halfMonth, "2024-2-16", "2024-2-29"},
        {DatePeriodKind::month, "2024-2-1", "2024-2-29"},
        {DatePeriodKind::quarter, "2024-1-1", "2024-3-31"},
        {DatePeriodKind::halfYear, "2024-1-1", "2024-6-30"},
        {DatePeriodKind::year, "2024-1-1", "2024-12-31"},
    };
    for (const auto& one : cases) {
        KTDate first;
        KTDate last;
        GetDatePeriod(date, one.kind, first, last);
        EXPECT_EQ(text(first), one.first);
        EXPECT_EQ(text(last), one.last);

        // Periods follow one another without a gap, whatever day one asks for.
        for (KTDate day = oleOrigin - 1000; day < oleOrigin + 1000; day = last + 1) {
            GetDatePeriod(day, one.kind, first, last);
            // The walk starts on an arbitrary day, which may lie inside a period; from then on
            // each day asked for is the one after an end and must be a start.
            ASSERT_TRUE(first == day || day == oleOrigin - 1000);
            KTDate again;
            // Asking for the last day must give the same period. It also writes last again, from
            // which the loop takes its next step.
            GetDatePeriod(last, one.kind, again, last);
            ASSERT_EQ(again, first);
        }
    }
    KTTime first;
    KTTime last;
    GetTimePeriod(43200, TimePeriodKind::halfDay, first, last);
    EXPECT_EQ(first, 43200);
    EXPECT_EQ(last, 86399);
}

TEST(KTPeriods, compareByTheirStart)
{
    KTDate monday = YearMonthDayToDate(2024, 2, 26);
    EXPECT_EQ(CompareDatePeriods(monday, monday + 3, DatePeriodKind::week), 0);
    // Two days before Monday is Saturday, which belongs to the week before.
    EXPECT_EQ(CompareDatePeriods(monday, monday - 2, DatePeriodKind::week), 1);
    // A missing date comes before every real one and equals only another missing one.
    EXPECT_EQ(CompareDatePeriods(noDate, monday, DatePeriodKind::year), -1);
    EXPECT_EQ(CompareDatePeriods(noDate, noDate, DatePeriodKind::year), 0);
    // Seconds 61 and 119 both lie in the minute from 60 to 119.
    EXPECT_EQ(CompareDateTimePeriods(monday, 61, monday, 119, DateTimePeriodKind::minute), 0);
    EXPECT_EQ(CompareDateTimePeriods(monday, 61, monday, 119, DateTimePeriodKind::second), -1);
    // Both times fall in the first half of their day, so the date has to decide.
    EXPECT_EQ(CompareDateTimePeriods(monday, 61, monday + 1, 0, DateTimePeriodKind::halfDay), -1);
    EXPECT_EQ(CompareDateTimePeriods(monday, 61, monday, 0, DateTimePeriodKind::day), 0);
}

TEST(KTDateRanges, areRelativeToTheDate)
{
    // The rows go by position in the list of functions, so a range that is added or moved there
    // needs its row at the same place here.
    static constexpr const char* expected[] = {
        "2024-2-25 2024-2-29",
        "2024-2-1 2024-2-29",
        "2024-1-1 2024-2-29",
        "2024-2-23 2024-2-29",
        "2024-1-29 2024-2-25",
        "2024-2-18 2024-2-24",
        "2024-1-1 2024-1-31",
        "none 2024-2-29",
        "none 2024-2-28",
        "2024-2-29 none",
        "2024-3-1 none",
        "2024-1-30 2024-2-29",
        "2023-12-31 2024-1-29",
        "2023-12-1 2023-12-30",
        "none 2023-11-30",
        "2024-2-29 2024-3-30",
        "2024-3-31 2024-4-29",
        "2024-4-30 2024-5-29",
        "2024-5-30 2025-2-28",
        "2024-1-1 2024-3-31",
        "2024-4-1 2024-6-30",
        "2024-7-1 2024-9-30",
        "2024-10-1 2024-12-31",
        "2024-1-1 2024-6-30",
        "2024-7-1 2024-12-31",
        "2023-2-1 2023-2-28",
        "2023-1-1 2023-2-28",
    };
    auto functions = getDateRangeFunctions();
    // This must stop the test, since a longer list would read past the end of the table.
    ASSERT_EQ(functions.size(), std::size(expected));
    for (std::size_t i = 0; i < functions.size(); ++i) {
        // Set anew in each pass, so that an open end cannot show a date left by the range before.
        KTDate low = noDate;
        KTDate high = noDate;
        EXPECT_TRUE(functions[i](YearMonthDayToDate(2024, 2, 29), low, high)) << i;
        EXPECT_EQ(text(low) + " " + text(high), expected[i]) << i;
    }
}

TEST(KTDateRanges, failWhereAnEndLeavesTheCalendar)
{
    KTDate low = noDate;
    KTDate high = noDate;
    // A year back from year 1 is year 0, which does not exist; the month before January of year 1
    // fails for the same reason. The two calls after it would pass the end of 9999.
    EXPECT_FALSE(LastYearYTD(YearMonthDayToDate(1, 5, 1), low, high));
    EXPECT_FALSE(LastFullMonth(YearMonthDayToDate(1, 1, 31), low, high));
    EXPECT_FALSE(Next30Days(YearMonthDayToDate(9999, 12, 31), low, high));
    EXPECT_FALSE(AllDatesFromTomorrow(YearMonthDayToDate(9999, 12, 31), low, high));
    // A range that fails leaves no half result: after four failures both ends are still noDate.
    EXPECT_EQ(low, noDate);
    EXPECT_EQ(high, noDate);
}

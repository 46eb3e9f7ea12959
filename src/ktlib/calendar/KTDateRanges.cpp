/*
 * Works out ranges of days around a given date, such as the month so far or the quarters of its
 * year. Each range function computes its two ends by day arithmetic or from a calendar period and
 * hands them to setRange, which checks them and stores them. The table at the top offers the same
 * functions by position.
 */
#include "ktlib/calendar/KTDateRanges.h"

#include "ktlib/calendar/KTPeriods.h"

// The position is the key, so inserting or reordering entries changes what an existing number
// means. The array is static, so the span stays valid after the return.
std::span<const KTDateRangeFunction> getDateRangeFunctions()
{
    static constexpr KTDateRangeFunction functions[] = {
        WeekToDateFromSun,
        MonthToDate,
        YearToDate,
        Last7Days,
        Last4WeeksToSun,
        LastFullWeek,
        LastFullMonth,
        AllDatesToToday,
        AllDatesToYesterday,
        AllDatesFromToday,
        AllDatesFromTomorrow,
        Aged0To30Days,
        Aged31To60Days,
        Aged61To90Days,
        Over90Days,
        Next30Days,
        Next31To60Days,
        Next61To90Days,
        Next91To365Days,
        Calendar1stQtr,
        Calendar2ndQtr,
        Calendar3rdQtr,
        Calendar4thQtr,
        Calendar1stHalf,
        Calendar2ndHalf,
        LastYearMTD,
        LastYearYTD,
    };
    return functions;
}

// Leaves low and high untouched on false. noDate passes as an open end, so a caller whose own date
// calculation may fail has to rule out noDate first, or the failure would look like an open range.
static bool setRange(KTDate first, KTDate last, KTDate& low, KTDate& high)
{
    auto isPossible = [](KTDate date) { return date == noDate || IsYearInRange(date); };
    if (!isPossible(first) || !isPossible(last))
        return false;
    low = first;
    high = last;
    return true;
}

// GetDatePeriod delivers both ends of the period; only the first day is kept.
static KTDate startOf(DatePeriodKind kind, KTDate date)
{
    KTDate first;
    KTDate last;
    GetDatePeriod(date, kind, first, last);
    return first;
}

static KTDate lastSunday(KTDate date) { return startOf(DatePeriodKind::week, date); }

// The quarter or half-year that begins with the month.
static bool setPartOfYear(KTDate today, DatePeriodKind kind, std::int32_t firstMonth, KTDate& low, KTDate& high)
{
    std::int32_t year;
    std::int32_t month;
    std::int32_t day;
    DateToYearMonthDay(today, year, month, day);
    // Of today only the year matters, so the period may lie wholly before or after it.
    KTDate first = YearMonthDayToDate(year, firstMonth, 1);
    KTDate last;
    GetDatePeriod(first, kind, first, last);
    // In year 0 YearMonthDayToDate gives noDate, which setRange would take for an open start.
    return first != noDate && setRange(first, last, low, high);
}

// From the start of the month or year to the same day, one year before. 29 February becomes the 28th.
static bool setLastYear(KTDate today, DatePeriodKind kind, KTDate& low, KTDate& high)
{
    std::int32_t year;
    std::int32_t month;
    std::int32_t day;
    DateToYearMonthDay(today, year, month, day);
    // For 29 February 2024 the month before had 28 days in 2023, so min(29, 28) gives the 28th;
    // without it the date would be impossible.
    const KTDate last = YearMonthDayToDate(year - 1, month, std::min(day, NDaysInMonth(year - 1, month)));
    // The start is taken from last, not from today, so it falls in the earlier year. 15 March 2024
    // gives 1 to 15 March 2023 for the month and 1 January to 15 March 2023 for the year.
    return last != noDate && setRange(startOf(kind, last), last, low, high);
}

bool WeekToDateFromSun(KTDate today, KTDate& low, KTDate& high)
{
    return setRange(lastSunday(today), today, low, high);
}

bool MonthToDate(KTDate today, KTDate& low, KTDate& high)
{
    // On the first of a month both ends are today, a range of one day.
    return setRange(startOf(DatePeriodKind::month, today), today, low, high);
}

bool YearToDate(KTDate today, KTDate& low, KTDate& high)
{
    return setRange(startOf(DatePeriodKind::year, today), today, low, high);
}

// Today is one of the seven days, hence 6 and not 7.
bool Last7Days(KTDate today, KTDate& low, KTDate& high) { return setRange(today - 6, today, low, high); }

bool Last4WeeksToSun(KTDate today, KTDate& low, KTDate& high)
{
    // Both ends count, so 27 days back makes 28 days: if lastSunday is day 100, the range is 73 to
    // 100.
    return setRange(lastSunday(today) - 27, lastSunday(today), low, high);
}

bool LastFullWeek(KTDate today, KTDate& low, KTDate& high)
{
    // Ends the day before the current week begins: if that begins on day 100, the range is 93 to
    // 99.
    return setRange(lastSunday(today) - 7, lastSunday(today) - 1, low, high);
}

bool LastFullMonth(KTDate today, KTDate& low, KTDate& high)
{
    // The day before the first of this month is the last of the previous one, whatever its length.
    // From 10 March 2024 this is 29 February, and its own month starts on 1 February.
    const KTDate last = startOf(DatePeriodKind::month, today) - 1;
    return setRange(startOf(DatePeriodKind::month, last), last, low, high);
}

bool AllDatesToToday(KTDate today, KTDate& low, KTDate& high) { return setRange(noDate, today, low, high); }

// Only the given end is tested against the permitted years; the open one passes as noDate.
bool AllDatesToYesterday(KTDate today, KTDate& low, KTDate& high) { return setRange(noDate, today - 1, low, high); }

bool AllDatesFromToday(KTDate today, KTDate& low, KTDate& high) { return setRange(today, noDate, low, high); }

bool AllDatesFromTomorrow(KTDate today, KTDate& low, KTDate& high) { return setRange(today + 1, noDate, low, high); }

// The four aged ranges join without gap or overlap, so a date up to today falls into just one.
// This one holds 31 days because today is day 0; the next two hold 30 each. Changing one limit
// means changing its neighbour.
bool Aged0To30Days(KTDate today, KTDate& low, KTDate& high) { return setRange(today - 30, today, low, high); }

bool Aged31To60Days(KTDate today, KTDate& low, KTDate& high) { return setRange(today - 60, today - 31, low, high); }

bool Aged61To90Days(KTDate today, KTDate& low, KTDate& high) { return setRange(today - 90, today - 61, low, high); }

bool Over90Days(KTDate today, KTDate& low, KTDate& high) { return setRange(noDate, today - 91, low, high); }

// Today belongs to this range and to Aged0To30Days alike, so adding up both counts it twice.
bool Next30Days(KTDate today, KTDate& low, KTDate& high) { return setRange(today, today + 30, low, high); }

bool Next31To60Days(KTDate today, KTDate& low, KTDate& high) { return setRange(today + 31, today + 60, low, high); }

bool Next61To90Days(KTDate today, KTDate& low, KTDate& high) { return setRange(today + 61, today + 90, low, high); }

// Continues at the day after Next61To90Days and holds 275 days. Late in the year 9999 the end
// passes the last permitted day and the result is false.
bool Next91To365Days(KTDate today, KTDate& low, KTDate& high) { return setRange(today + 91, today + 365, low, high); }

// Covers the whole quarter, including days after today. The number handed on is its first month,
// and the period kind sets the length.
bool Calendar1stQtr(KTDate today, KTDate& low, KTDate& high)
{
    return setPartOfYear(today, DatePeriodKind::quarter, 1, low, high);
}

bool Calendar2ndQtr(KTDate today, KTDate& low, KTDate& high)
{
    return setPartOfYear(today, DatePeriodKind::quarter, 4, low, high);
}

bool Calendar3rdQtr(KTDate today, KTDate& low, KTDate& high)
{
    return setPartOfYear(today, DatePeriodKind::quarter, 7, low, high);
}

bool Calendar4thQtr(KTDate today, KTDate& low, KTDate& high)
{
    return setPartOfYear(today, DatePeriodKind::quarter, 10, low, high);
}

bool Calendar1stHalf(KTDate today, KTDate& low, KTDate& high)
{
    return setPartOfYear(today, DatePeriodKind::halfYear, 1, low, high);
}

// The same path with a longer period: July as first month and halfYear give 1 July to 31 December.
bool Calendar2ndHalf(KTDate today, KTDate& low, KTDate& high)
{
    return setPartOfYear(today, DatePeriodKind::halfYear, 7, low, high);
}

bool LastYearMTD(KTDate today, KTDate& low, KTDate& high)
{
    return setLastYear(today, DatePeriodKind::month, low, high);
}

// Shares its last day with LastYearMTD; only the period kind, and with it the start, differs.
bool LastYearYTD(KTDate today, KTDate& low, KTDate& high)
{
    return setLastYear(today, DatePeriodKind::year, low, high);
}

/*
 * Finds the first and last day or second of the period around a value, and orders two values by
 * the periods that hold them. The comparisons replace each value by the start of its period, so
 * two values in one period come out equal. A combined kind is split into a date kind and a time
 * kind, and times count only when the days agree.
 */
#include "ktlib/calendar/KTPeriods.h"

static constexpr KTDate firstTwoWeeks = oleOrigin + 1; // Sunday, 31 December 1899

bool isTimePeriod(DateTimePeriodKind kind) { return kind >= DateTimePeriodKind::second; }

DatePeriodKind ConvertToDatePeriodKind(DateTimePeriodKind kind)
{
    // The date kinds have the same numbers in both enums, so a cast is enough; any time kind
    // becomes whole days.
    return isTimePeriod(kind) ? DatePeriodKind::day : static_cast<DatePeriodKind>(kind);
}

TimePeriodKind ConvertToTimePeriodKind(DateTimePeriodKind kind)
{
    if (!isTimePeriod(kind))
        return TimePeriodKind::second;
    return static_cast<TimePeriodKind>(static_cast<int>(kind) - static_cast<int>(DateTimePeriodKind::second));
}

// The months from the first to the last, which belong to one year.
static void setMonths(std::int32_t year, std::int32_t firstMonth, std::int32_t count, KTDate& first, KTDate& last)
{
    const std::int32_t lastMonth = firstMonth + count - 1;
    first = YearMonthDayToDate(year, firstMonth, 1);
    last = YearMonthDayToDate(year, lastMonth, NDaysInMonth(year, lastMonth));
}

void GetDatePeriod(KTDate date, DatePeriodKind kind, KTDate& first, KTDate& last)
{
    first = last = date;
    if (date == noDate)
        return;
    std::int32_t year = 0;
    std::int32_t month = 0;
    std::int32_t day = 0;
    DateToYearMonthDay(date, year, month, day);
    auto setMonthsOfYear = [&](std::int32_t count) {
        // Integer division finds the group of months: August with a count of 3 gives 7 / 3 * 3 + 1
        // = 7, so July to September.
        setMonths(year, (month - 1) / count * count + 1, count, first, last);
    };

    switch (kind) {
    case DatePeriodKind::day:
        return;
    case DatePeriodKind::week:
        first = date - DayOfWeek(date) + 1;
        last = first + 6;
        return;
    case DatePeriodKind::twoWeeks: {
        first = date - DayOfWeek(date) + 1;
        // Both are Sundays, so the remainder is 0, 7 or -7; the test against 0 also holds for
        // dates before the origin. For oleOrigin + 10, a Tuesday, the Sunday is oleOrigin + 8 and
        // the period starts at oleOrigin + 1.
        const bool isSecondWeek = (first - firstTwoWeeks) % 14 != 0;
        if (isSecondWeek)
            first -= 7;
        last = first + 13;
        return;
    }
    case DatePeriodKind::halfMonth:
        setMonthsOfYear(1);
        if (day <= 15)
            last = first + 14;
        else
            first += 15;
        return;
    case DatePeriodKind::month:
        return setMonthsOfYear(1);
    case DatePeriodKind::quarter:
        return setMonthsOfYear(3);
    case DatePeriodKind::halfYear:
        return setMonthsOfYear(6);
    case DatePeriodKind::year:
        return setMonthsOfYear(12);
    }
}

void GetTimePeriod(KTTime time, TimePeriodKind kind, KTTime& first, KTTime& last)
{
    static constexpr KTTime lengths[] = {1, 60, 3600, secondsPerDay / 2};
    first = last = time;
    if (time == noTime || static_cast<std::size_t>(kind) >= std::size(lengths))
        return;
    const KTTime length = lengths[static_cast<std::size_t>(kind)];
    // With hours, 3725 gives 3600 to 7199.
    first = time / length * length;
    last = first + length - 1;
}

static std::int16_t order(std::int32_t a, std::int32_t b) { return static_cast<std::int16_t>((a > b) - (a < b)); }

std::int16_t CompareDatePeriods(KTDate a, KTDate b, DatePeriodKind kind)
{
    KTDate last;
    // The date goes in by value, so `a` can also receive the start of its own period.
    GetDatePeriod(a, kind, a, last);
    GetDatePeriod(b, kind, b, last);
    return order(a, b);
}

std::int16_t CompareTimePeriods(KTTime a, KTTime b, TimePeriodKind kind)
{
    KTTime last;
    GetTimePeriod(a, kind, a, last);
    GetTimePeriod(b, kind, b, last);
    return order(a, b);
}

std::int16_t CompareDateTimePeriods(KTDate dateA, KTTime timeA, KTDate dateB, KTTime timeB, DateTimePeriodKind kind)
{
    const std::int16_t dates = CompareDatePeriods(dateA, dateB, ConvertToDatePeriodKind(kind));
    if (dates != 0 || !isTimePeriod(kind))
        return dates;
    return CompareTimePeriods(timeA, timeB, ConvertToTimePeriodKind(kind));
}

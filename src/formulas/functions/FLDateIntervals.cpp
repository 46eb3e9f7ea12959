#include "formulas/functions/FLDateIntervals.h"

#include "ktlib/base/KTText.h"

static constexpr std::u16string_view intervalNames[] = {u"yyyy", u"q", u"m", u"y", u"d", u"w", u"ww", u"h", u"n", u"s"};

std::optional<FLInterval> findInterval(std::u16string_view name)
{
    auto found = std::ranges::find_if(intervalNames, [=](std::u16string_view interval) {
        return interval.size() == name.size() && StringStartsWith(name, interval, KTCase::ignore);
    });
    if (found == std::end(intervalNames))
        return {};
    return static_cast<FLInterval>(found - std::begin(intervalNames));
}

// How long the unit of a time is, in seconds.
static std::int32_t secondsOf(FLInterval interval)
{
    return interval == FLInterval::hour ? 3600 : interval == FLInterval::minute ? 60 : 1;
}

static std::int32_t monthsOf(FLInterval interval)
{
    return interval == FLInterval::year ? 12 : interval == FLInterval::quarter ? 3 : 1;
}

// Months since the year 0.
static std::int64_t monthNumber(KTDate date)
{
    std::int32_t year = 0, month = 0, day = 0;
    DateToYearMonthDay(date, year, month, day);
    return std::int64_t {year} * 12 + month - 1;
}

static std::int32_t daysIntoWeek(KTDate date, std::int32_t firstDayOfWeek)
{
    return (DayOfWeek(date) - firstDayOfWeek + 7) % 7;
}

// --- Adding

static bool addMonths(std::int64_t count, KTDate& date)
{
    const std::int64_t months = monthNumber(date) + count;
    if (months < 12 || months >= 10000 * 12)
        return false;
    std::int32_t year = 0, month = 0, day = 0;
    DateToYearMonthDay(date, year, month, day);
    year = static_cast<std::int32_t>(months / 12);
    month = static_cast<std::int32_t>(months % 12) + 1;
    date = YearMonthDayToDate(year, month, std::min(day, NDaysInMonth(year, month)));
    return true;
}

static bool addDays(std::int64_t count, KTDate& date)
{
    const std::int64_t moved = date + count;
    date = static_cast<KTDate>(moved);
    return date == moved && IsYearInRange(date);
}

bool addIntervals(FLInterval interval, std::int64_t count, KTDate& date, KTTime& time)
{
    if (isTimeInterval(interval)) {
        std::int64_t seconds = count * secondsOf(interval);
        std::int64_t days = seconds / secondsPerDay;
        if (time != noTime) {
            seconds += time;
            time = NormalizeTime(seconds);
            days = (seconds - time) / secondsPerDay;
        }
        return date == noDate || addDays(days, date);
    }
    if (date == noDate)
        return true;
    switch (interval) {
    case FLInterval::year:
    case FLInterval::quarter:
    case FLInterval::month:
        return addMonths(count * monthsOf(interval), date);
    case FLInterval::week:
        return addDays(count * 7, date);
    default:
        return addDays(count, date);
    }
}

// --- Counting

std::int64_t countIntervals(
    FLInterval interval, KTDate fromDate, KTTime fromTime, KTDate toDate, KTTime toTime, std::int32_t firstDayOfWeek)
{
    const std::int64_t days = std::int64_t {toDate} - fromDate;
    if (isTimeInterval(interval)) {
        const bool isComparable =
            (fromDate == noDate) == (toDate == noDate) && (fromTime == noTime) == (toTime == noTime);
        const std::int32_t seconds = secondsOf(interval);
        return isComparable ? days * (secondsPerDay / seconds) + toTime / seconds - fromTime / seconds : 0;
    }
    if (fromDate == noDate || toDate == noDate)
        return 0;
    switch (interval) {
    case FLInterval::year:
    case FLInterval::quarter:
    case FLInterval::month:
        return monthNumber(toDate) / monthsOf(interval) - monthNumber(fromDate) / monthsOf(interval);
    case FLInterval::weekday:
        return days / 7;
    case FLInterval::week:
        return (days - daysIntoWeek(toDate, firstDayOfWeek) + daysIntoWeek(fromDate, firstDayOfWeek)) / 7;
    default:
        return days;
    }
}

// --- Parts

static std::int32_t getWeekOfYear(KTDate date, std::int32_t firstDayOfWeek, FLFirstWeek firstWeek)
{
    std::int32_t year = 0, month = 0, day = 0;
    DateToYearMonthDay(date, year, month, day);
    KTDate january = YearMonthDayToDate(year, 1, 1);
    while (true) {
        const std::int32_t daysInFirstWeek = 7 - daysIntoWeek(january, firstDayOfWeek);
        const bool belongsToYear = daysInFirstWeek == 7 || firstWeek == FLFirstWeek::withFirstOfJanuary
            || (firstWeek == FLFirstWeek::withFourDays && daysInFirstWeek >= 4);
        const KTDate start = january + daysInFirstWeek - (belongsToYear ? 7 : 0);
        if (date >= start)
            return (date - start) / 7 + 1;
        january -= NDaysInYear(--year); // the days before the first week belong to the last one of the year before
    }
}

std::int32_t getDatePart(
    FLInterval interval, KTDate date, KTTime time, std::int32_t firstDayOfWeek, FLFirstWeek firstWeek)
{
    if (isTimeInterval(interval) ? time == noTime : date == noDate)
        return 0;
    std::int32_t year = 0, month = 0, day = 0;
    DateToYearMonthDay(date, year, month, day);
    switch (interval) {
    case FLInterval::year:
        return year;
    case FLInterval::quarter:
        return (month - 1) / 3 + 1;
    case FLInterval::month:
        return month;
    case FLInterval::dayOfYear:
        return date - YearMonthDayToDate(year, 1, 1) + 1;
    case FLInterval::day:
        return day;
    case FLInterval::weekday:
        return daysIntoWeek(date, firstDayOfWeek) + 1;
    case FLInterval::week:
        return getWeekOfYear(date, firstDayOfWeek, firstWeek);
    case FLInterval::hour:
        return TimeToHours(time);
    case FLInterval::minute:
        return TimeToMinutes(time);
    case FLInterval::second:
        return time % 60;
    }
    return 0;
}

/*
 * Converts between calendar dates, clock times, day numbers and OLE dates by integer arithmetic.
 * Dates go through a calendar whose years begin in March, in both directions, and the OLE
 * functions add or remove the origin and turn the fraction into seconds. Impossible input to the
 * building functions gives noDate, noTime or noOleDate, which callers have to test for. Apart from
 * reading the clock, the functions keep no state.
 */
#include "ktlib/calendar/KTCalendar.h"

#include "platform/locale/Clock.h"

// Divides with the remainder never negative.
static constexpr std::int64_t floorDivide(std::int64_t number, std::int64_t by)
{
    // C++ division rounds towards zero, so a negative remainder needs one step down: -1 by 400
    // gives 0 with remainder -1, and so -1. The divisor must be positive.
    return number / by - (number % by < 0 ? 1 : 0);
}

static constexpr std::int64_t floorRemainder(std::int64_t number, std::int64_t by)
{
    return number - floorDivide(number, by) * by;
}

// Both directions count in eras of 400 years from 1 March of year 0, so that the leap day is a year's last.
static constexpr std::int64_t daysPerEra = 146097;
static constexpr std::int64_t firstEraDay = 1721119; // 1 March of year 0

// For 30 December 1899, monthFromMarch is 9, era 4 and yearOfEra 299; dayOfYear is 275 + 29 = 304.
// The sum 1721119 + 584388 + 109135 + 74 - 2 + 304 is 2415018. Month and day must be checked
// beforehand.
static constexpr std::int64_t dayNumber(std::int64_t year, std::int64_t month, std::int64_t day)
{
    // January and February count to the year before, which puts 29 February at the end and keeps
    // it from shifting any other month.
    const std::int64_t yearFromMarch = month > 2 ? year : year - 1;
    const std::int64_t monthFromMarch = (month + 9) % 12;
    const std::int64_t era = floorDivide(yearFromMarch, 400);
    const std::int64_t yearOfEra = yearFromMarch - era * 400;
    // From March on, five months in a row have 153 days. The rounded division gives the days
    // before each month: 0 for March, 31 for April, 61 for May.
    const std::int64_t dayOfYear = (153 * monthFromMarch + 2) / 5 + day - 1;
    return firstEraDay + era * daysPerEra + yearOfEra * 365 + yearOfEra / 4 - yearOfEra / 100 + dayOfYear;
}
static_assert(dayNumber(1899, 12, 30) == oleOrigin);

bool IsLeapYear(std::int32_t year) { return year % 4 == 0 && (year % 100 != 0 || year % 400 == 0); }

std::int32_t NDaysInYear(std::int32_t year) { return IsLeapYear(year) ? 366 : 365; }

std::int32_t NDaysInMonth(std::int32_t year, std::int32_t month)
{
    static constexpr std::int32_t days[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
    if (month < 1 || month > 12)
        return 0;
    return month == 2 && IsLeapYear(year) ? 29 : days[month - 1];
}

KTDate YearMonthDayToDate(std::int32_t year, std::int32_t month, std::int32_t day)
{
    // An impossible month has 0 days, so every day is too large for it and the month needs no test
    // of its own.
    if (year == 0 || day < 1 || day > NDaysInMonth(year, month))
        return noDate;
    const std::int64_t date = dayNumber(year, month, day);
    // dayNumber works in 64 bits, so a far year is caught here before the cast could cut it off.
    return date >= INT32_MIN && date <= INT32_MAX ? static_cast<KTDate>(date) : noDate;
}

void DateToYearMonthDay(KTDate date, std::int32_t& year, std::int32_t& month, std::int32_t& day)
{
    const std::int64_t days = date - firstEraDay;
    const std::int64_t era = floorDivide(days, daysPerEra);
    const std::int64_t dayOfEra = days - era * daysPerEra;
    // Takes out the leap days passed so far, so that dividing by 365 gives whole years. On the
    // era's last day, 146096 - 100 + 4 - 1 = 145999 gives year 399; without the last term it would
    // be 400.
    const std::int64_t yearOfEra = (dayOfEra - dayOfEra / 1460 + dayOfEra / 36524 - dayOfEra / 146096) / 365;
    const std::int64_t dayOfYear = dayOfEra - (365 * yearOfEra + yearOfEra / 4 - yearOfEra / 100);
    // Reverses the month formula of dayNumber: day 304 gives 1522 / 153 = 9, which is December,
    // and 304 - 275 + 1 is the 30th.
    const std::int64_t monthFromMarch = (5 * dayOfYear + 2) / 153;
    day = static_cast<std::int32_t>(dayOfYear - (153 * monthFromMarch + 2) / 5 + 1);
    month = static_cast<std::int32_t>(monthFromMarch < 10 ? monthFromMarch + 3 : monthFromMarch - 9);
    year = static_cast<std::int32_t>(era * 400 + yearOfEra + (month <= 2 ? 1 : 0));
}

bool IsYearInRange(KTDate date) { return date >= dayNumber(1, 1, 1) && date <= dayNumber(9999, 12, 31); }

std::int32_t DayOfWeek(KTDate date)
{
    // The 2 aligns the weeks: 2415018 + 2 leaves 6 when divided by 7, so 30 December 1899 is 7, a
    // Saturday.
    return static_cast<std::int32_t>(floorRemainder(std::int64_t {date} + 2, 7)) + 1;
}

KTTime HourMinuteSecondToTime(std::int32_t hour, std::int32_t minute, std::int32_t second)
{
    const bool valid = hour >= 0 && hour < 24 && minute >= 0 && minute < 60 && second >= 0 && second < 60;
    return valid ? hour * 3600 + minute * 60 + second : noTime;
}

void TimeToHourMinuteSecond(KTTime time, std::int32_t& hour, std::int32_t& minute, std::int32_t& second)
{
    hour = TimeToHours(time);
    minute = TimeToMinutes(time);
    second = time % 60;
}

std::int32_t TimeToHours(KTTime time) { return time / 3600; }

std::int32_t TimeToMinutes(KTTime time) { return time / 60 % 60; }

KTTime NormalizeTime(std::int64_t seconds) { return static_cast<KTTime>(floorRemainder(seconds, secondsPerDay)); }

void DateTime_normalize(KTDate& date, KTTime& time)
{
    // The date must be changed first, as the next line overwrites the time it's derived from. A
    // time of -60 takes one day off and becomes 86340.
    date += static_cast<KTDate>(floorDivide(time, secondsPerDay));
    time = NormalizeTime(time);
}

void DateTime_NumberToNDaysNSeconds(double days, std::int32_t& wholeDays, std::int32_t& seconds)
{
    // The limits also keep the product below within 64 bits.
    const double inRange = std::isnan(days) ? 0 : std::clamp<double>(days, INT32_MIN, INT32_MAX);
    // Rounds the total before splitting it, so the seconds can't reach 86400: 1.999999 days are
    // 172800 seconds, which is 2 days and 0.
    const std::int64_t allSeconds = std::llround(inRange * secondsPerDay);
    wholeDays = static_cast<std::int32_t>(allSeconds / secondsPerDay);
    seconds = static_cast<std::int32_t>(allSeconds % secondsPerDay);
}

void GetToday(KTDate& date, KTTime& time)
{
    // One reading serves both parts. Calling GetTodayDate and GetThisTime in turn reads the clock
    // twice and may mix two days around midnight.
    const plat::LocalTime now = plat::getLocalTime();
    date = YearMonthDayToDate(now.date.year, now.date.month, now.date.day);
    time = HourMinuteSecondToTime(now.time.hour, now.time.minute, now.time.second);
}

KTDate GetTodayDate()
{
    KTDate date;
    KTTime time;
    GetToday(date, time);
    return date;
}

KTTime GetThisTime()
{
    KTDate date;
    KTTime time;
    GetToday(date, time);
    return time;
}

void COleToDateTime(double oleDate, KTDate& date, KTTime& time)
{
    date = noDate;
    time = noTime;
    const double days = std::trunc(oleDate);
    // The upper bound is strict, which leaves room for the one day that rounding may still add.
    const bool isDate = oleDate != noOleDate && days > INT32_MIN && days < INT32_MAX - oleOrigin; // false for NaN too
    if (!isDate)
        return;
    date = static_cast<KTDate>(days) + oleOrigin;
    // The distance from the whole day is taken without its sign: -2.25 gives 0.25, so 21600
    // seconds.
    time = static_cast<KTTime>(std::lround(std::fabs(oleDate - days) * secondsPerDay));
    DateTime_normalize(date, time); // what rounds up to midnight is the next day
}

KTDate COleToDate(double oleDate)
{
    KTDate date;
    KTTime time;
    COleToDateTime(oleDate, date, time);
    return date;
}

KTTime COleToTime(double oleDate)
{
    KTDate date;
    KTTime time;
    COleToDateTime(oleDate, date, time);
    return time;
}

double DateToCOle(KTDate date) { return DateTimeToCOle(date, 0); }

double TimeToCOle(KTTime time) { return DateTimeToCOle(oleOrigin, time); }

double DateTimeToCOle(KTDate date, KTTime time)
{
    if (date == noDate || time == noTime)
        return noOleDate;
    const double days = DateTo1900Format(date);
    const double fraction = TimeTo1900Format(time);
    // Before the origin the fraction is taken off, which mirrors COleToDateTime: two days before
    // at 06:00 is -2 - 0.25 = -2.25.
    return days < 0 ? days - fraction : days + fraction;
}

// Becomes a double before the subtraction, which could overflow in 32 bits for very early dates.
double DateTo1900Format(KTDate date) { return static_cast<double>(date) - oleOrigin; }

double TimeTo1900Format(KTTime time) { return static_cast<double>(time) / secondsPerDay; }

// Differs from DateTimeToCOle before the origin: two days before at 06:00 is -1.75 here. noDate
// and noTime aren't singled out but counted like other numbers.
double DateTimeTo1900Format(KTDate date, KTTime time) { return DateTo1900Format(date) + TimeTo1900Format(time); }

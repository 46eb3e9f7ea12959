#pragma once

// Days and times as numbers.
//
// A date is a day number, OLE date + 2415018: 30 December 1899 is 2415018, 1 January 2000 is 2451544. The Gregorian
// rules hold throughout, also for years before 1. A time counts seconds since midnight, 0 to 86399.
// Noon of a date-time is the pair (date, 43200). -1 is "none" in each part.
using KTDate = std::int32_t;
using KTTime = std::int32_t;

inline constexpr KTDate noDate = -1;
inline constexpr KTTime noTime = -1;
inline constexpr KTDate oleOrigin = 2415018; // 30 December 1899
inline constexpr KTTime secondsPerDay = 86400;

// --- Dates
bool IsLeapYear(std::int32_t year);
std::int32_t NDaysInYear(std::int32_t year);
std::int32_t NDaysInMonth(std::int32_t year, std::int32_t month); // 0 for an impossible month
KTDate YearMonthDayToDate(std::int32_t year, std::int32_t month, std::int32_t day); // noDate when impossible
void DateToYearMonthDay(KTDate, std::int32_t& year, std::int32_t& month, std::int32_t& day);
bool IsYearInRange(KTDate); // from 1 January 1 to 31 December 9999, the dates that reports may hold
std::int32_t DayOfWeek(KTDate); // Sunday 1 to Saturday 7
inline std::int32_t DateToWeek(KTDate date) { return DayOfWeek(date); }

// --- Times
KTTime HourMinuteSecondToTime(std::int32_t hour, std::int32_t minute, std::int32_t second); // noTime when impossible
void TimeToHourMinuteSecond(KTTime, std::int32_t& hour, std::int32_t& minute, std::int32_t& second);
std::int32_t TimeToHours(KTTime);
std::int32_t TimeToMinutes(KTTime); // minutes of the hour
KTTime NormalizeTime(std::int64_t seconds); // into one day: -60 gives 86340
void DateTime_normalize(KTDate&, KTTime&); // carries whole days into the date
// Whole days towards zero; the rest to the nearest second, with the sign of the number.
void DateTime_NumberToNDaysNSeconds(double days, std::int32_t& wholeDays, std::int32_t& seconds);

// --- The clock, in local time
KTDate GetTodayDate();
KTTime GetThisTime();
void GetToday(KTDate&, KTTime&); // both of one moment

// --- OLE dates: days since the origin. Before it the fraction still counts forwards: -2.25 is two days before, 06:00.
inline constexpr double noOleDate = -656600.0;
KTDate COleToDate(double);
KTTime COleToTime(double);
void COleToDateTime(double, KTDate&, KTTime&);
double DateToCOle(KTDate);
double TimeToCOle(KTTime);
double DateTimeToCOle(KTDate, KTTime);

// --- Plain numbers since the origin, whose fraction always counts forwards
double DateTo1900Format(KTDate);
double TimeTo1900Format(KTTime);
double DateTimeTo1900Format(KTDate, KTTime);

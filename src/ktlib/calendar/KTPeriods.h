#pragma once

#include "ktlib/calendar/KTCalendar.h"

// The periods by which records are grouped. The numbers are stored in reports.
enum class DatePeriodKind : std::uint16_t {
    day = 0,
    week = 1, // Sunday to Saturday
    twoWeeks = 2, // counted from Sunday 31 December 1899
    halfMonth = 3, // 1st to 15th, 16th to the end
    month = 4,
    quarter = 5,
    halfYear = 6,
    year = 7,
};

enum class TimePeriodKind : std::uint16_t { second = 0, minute = 1, hour = 2, halfDay = 3 };

// 0 to 7 are the periods of dates, 8 to 11 those of times.
enum class DateTimePeriodKind : std::uint16_t { day = 0, year = 7, second = 8, minute = 9, hour = 10, halfDay = 11 };

bool isTimePeriod(DateTimePeriodKind);
DatePeriodKind ConvertToDatePeriodKind(DateTimePeriodKind);
TimePeriodKind ConvertToTimePeriodKind(DateTimePeriodKind);

// Both ends belong to the period. "None" gives none.
void GetDatePeriod(KTDate, DatePeriodKind, KTDate& first, KTDate& last);
void GetTimePeriod(KTTime, TimePeriodKind, KTTime& first, KTTime& last);

// -1, 0 or 1 by the periods that hold the values. "None" comes before every value.
std::int16_t CompareDatePeriods(KTDate, KTDate, DatePeriodKind);
std::int16_t CompareTimePeriods(KTTime, KTTime, TimePeriodKind);
// Periods of times compare the dates first.
std::int16_t CompareDateTimePeriods(KTDate dateA, KTTime timeA, KTDate dateB, KTTime timeB, DateTimePeriodKind);

#pragma once

#include "ktlib/calendar/KTCalendar.h"

// Ranges of days relative to a date. Both ends belong to the range; noDate is an open end.
// False when an end leaves the years 1 to 9999.
using KTDateRangeFunction = bool (*)(KTDate date, KTDate& low, KTDate& high);

// The functions below, in their order. Formulas know them by their place here.
std::span<const KTDateRangeFunction> getDateRangeFunctions();

bool WeekToDateFromSun(KTDate, KTDate& low, KTDate& high);
bool MonthToDate(KTDate, KTDate& low, KTDate& high);
bool YearToDate(KTDate, KTDate& low, KTDate& high);
bool Last7Days(KTDate, KTDate& low, KTDate& high);
bool Last4WeeksToSun(KTDate, KTDate& low, KTDate& high);
bool LastFullWeek(KTDate, KTDate& low, KTDate& high);
bool LastFullMonth(KTDate, KTDate& low, KTDate& high);
bool AllDatesToToday(KTDate, KTDate& low, KTDate& high);
bool AllDatesToYesterday(KTDate, KTDate& low, KTDate& high);
bool AllDatesFromToday(KTDate, KTDate& low, KTDate& high);
bool AllDatesFromTomorrow(KTDate, KTDate& low, KTDate& high);
bool Aged0To30Days(KTDate, KTDate& low, KTDate& high);
bool Aged31To60Days(KTDate, KTDate& low, KTDate& high);
bool Aged61To90Days(KTDate, KTDate& low, KTDate& high);
bool Over90Days(KTDate, KTDate& low, KTDate& high);
bool Next30Days(KTDate, KTDate& low, KTDate& high);
bool Next31To60Days(KTDate, KTDate& low, KTDate& high);
bool Next61To90Days(KTDate, KTDate& low, KTDate& high);
bool Next91To365Days(KTDate, KTDate& low, KTDate& high);
bool Calendar1stQtr(KTDate, KTDate& low, KTDate& high);
bool Calendar2ndQtr(KTDate, KTDate& low, KTDate& high);
bool Calendar3rdQtr(KTDate, KTDate& low, KTDate& high);
bool Calendar4thQtr(KTDate, KTDate& low, KTDate& high);
bool Calendar1stHalf(KTDate, KTDate& low, KTDate& high);
bool Calendar2ndHalf(KTDate, KTDate& low, KTDate& high);
bool LastYearMTD(KTDate, KTDate& low, KTDate& high);
bool LastYearYTD(KTDate, KTDate& low, KTDate& high);

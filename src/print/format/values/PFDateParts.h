#pragma once

#include "ktlib/calendar/KTCalendar.h"
#include "reportdef/format/instances/RDDefaultFieldFormats.h"

// A number with at least that many digits.
void appendNumber(KTString&, int number, int digits = 1, char16_t filler = u'0');

// The parts of a date, each written as its type says. The names are of the locale. False for types that aren't known.
struct PFDateParts {
    int year = 0;
    int month = 0;
    int day = 0;
    int dayOfWeek = 0; // Monday is 0
    plat::LocaleId locale;

    PFDateParts(KTDate, plat::LocaleId);
    bool appendYear(KTString&, VXYearType) const;
    bool appendMonth(KTString&, VXMonthType) const;
    bool appendDay(KTString&, VXDayType) const;
    bool appendDayOfWeek(KTString&, VXLeadingDayType) const;
};

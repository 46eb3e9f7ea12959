#pragma once

#include "ktlib/calendar/KTCalendar.h"
#include "values/RDDefaultFieldFormats.h"

// Appends a number, padded to at least `digits` digits.
void appendNumber(KTString&, int number, int digits = 1, char16_t filler = u'0');

// Writes the parts of a date with the names of a locale. The functions return false for an unknown type.
struct PFDateParts {
    int year = 0;
    int month = 0;
    int day = 0;
    int dayOfWeek = 0; // Monday is 0
    plat::LocaleId locale;
    bool isMonthBesideDay = false; // which decides the case of its long name

    PFDateParts(KTDate, plat::LocaleId);
    bool appendYear(KTString&, VXYearType) const;
    bool appendMonth(KTString&, VXMonthType) const;
    bool appendDay(KTString&, VXDayType) const;
    bool appendDayOfWeek(KTString&, VXLeadingDayType) const;
};

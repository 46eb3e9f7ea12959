/*
 * Splits a date into numbers once, on construction, and then appends single parts to a text that
 * the caller builds up. Numbers go through appendNumber, while names come from the tables of the
 * stored locale. A part that isn't wanted counts as success and adds nothing; an unknown type
 * returns false and leaves the text as it was.
 */
#include "values/PFDateParts.h"

#include <charconv>

void appendNumber(KTString& text, int number, int digits, char16_t filler)
{
    char written[16];
    char* end = std::to_chars(written, std::end(written), number).ptr;
    // A minus sign counts towards the length and the filler goes before it: -5 in three digits
    // gives "0-5".
    for (auto length = end - written; length < digits; ++length)
        text += filler;
    for (char* digit = written; digit != end; ++digit)
        text += static_cast<char16_t>(*digit);
}

// With Sunday as 1, Monday gives (2 + 5) % 7 = 0 and Sunday gives 6.
PFDateParts::PFDateParts(KTDate date, plat::LocaleId locale)
    : dayOfWeek((DayOfWeek(date) + 5) % 7)
    , locale(locale)
{
    DateToYearMonthDay(date, year, month, day);
}

static const RDDateNames& namesOf(plat::LocaleId locale)
{
    return RDDefaultFieldFormats::getInstance().getDateNames(locale);
}

bool PFDateParts::appendYear(KTString& text, VXYearType type) const
{
    switch (type) {
    case vxShortYear:
        appendNumber(text, year % 100, 2);
        return true;
    case vxLongYear:
        appendNumber(text, year);
        return true;
    case vxNoYear:
        return true;
    }
    return false;
}

bool PFDateParts::appendMonth(KTString& text, VXMonthType type) const
{
    // Only the names use this index, and they need a month from 1 to 12; zero would wrap round to
    // a huge index.
    auto index = static_cast<std::size_t>(month - 1);
    switch (type) {
    case vxNumericMonth:
        appendNumber(text, month);
        return true;
    case vxLeadingZeroNumericMonth:
        appendNumber(text, month, 2);
        return true;
    case vxShortMonth:
        text += namesOf(locale).shortMonths[index];
        return true;
    case vxLongMonth:
        // Some languages inflect the name beside a day, as Polish does with "maj" and "3 maja".
        text += (isMonthBesideDay ? namesOf(locale).monthsBesideDay : namesOf(locale).months)[index];
        return true;
    case vxNoMonth:
        return true;
    }
    return false;
}

bool PFDateParts::appendDay(KTString& text, VXDayType type) const
{
    switch (type) {
    case vxNumericDay:
        appendNumber(text, day);
        return true;
    case vxLeadingZeroNumericDay:
        appendNumber(text, day, 2);
        return true;
    case vxNoDay:
        return true;
    }
    return false;
}

bool PFDateParts::appendDayOfWeek(KTString& text, VXLeadingDayType type) const
{
    auto index = static_cast<std::size_t>(dayOfWeek);
    switch (type) {
    case vxShortLeadingDay:
        text += namesOf(locale).shortDays[index];
        return true;
    case vxLongLeadingDay:
        text += namesOf(locale).days[index];
        return true;
    case vxNoLeadingDay:
        return true;
    }
    return false;
}

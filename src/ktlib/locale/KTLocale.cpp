/*
 * Answers questions about locales, calendars and time zones by handing them to the platform layer
 * and converting between its types and the engine's.
 */
#include "ktlib/locale/KTLocale.h"

#include "ktlib/base/KTText.h"

plat::LocaleId GetLocaleID() { return plat::getUserLocale(); }

KTString GetLocaleString(plat::LocaleId locale)
{
    return plat::localeName(locale) + u' ' + GetCollationVersion().string();
}

static std::atomic<plat::LocaleId> globalLanguage = 0;

plat::LocaleId GetGlobalLangID() { return globalLanguage; }

KTString GetLangName(plat::LocaleId locale)
{
    const std::u16string name = plat::localeName(locale);
    // "de-DE" gives "de". Without a hyphen, find returns npos and substr keeps the whole name.
    return name.substr(0, name.find(u'-'));
}

bool GetLocaleInfoW(plat::LocaleItem item, KTString& text, plat::LocaleId locale)
{
    const std::optional<std::u16string> found = plat::getLocaleItem(locale, item);
    text = found.value_or(u"");
    return found.has_value();
}

bool KTIsCalendarTypeAvailable(KTCalendarType type)
{
    // A range test is enough because the enumerators run from 1 to 12 without a gap; a new
    // calendar must extend the end.
    return type >= KTCalendarType::gregorian && type <= KTCalendarType::gregorianTransliteratedFrench;
}

bool KTIsEraCalendar(KTCalendarType type)
{
    return type == KTCalendarType::japanese || type == KTCalendarType::taiwanese;
}

KTString GetMachineTimeZoneString() { return plat::timeZoneText(); }

std::uint32_t GetOffsetToUTC(
    const KTString& timeZone, KTDate day, KTTime time, std::int32_t& minutes, plat::ClockKind toldBy)
{
    plat::Date date;
    DateToYearMonthDay(day, date.year, date.month, date.day);
    plat::TimeOfDay timeOfDay;
    // noTime can't be split into hours and minutes, so timeOfDay keeps its initial value, which
    // stands for midnight.
    if (time != noTime)
        TimeToHourMinuteSecond(time, timeOfDay.hour, timeOfDay.minute, timeOfDay.second);
    return static_cast<std::uint32_t>(plat::utcOffset(timeZone, date, timeOfDay, minutes, toldBy));
}

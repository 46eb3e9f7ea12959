#pragma once

#include "ktlib/base/KTCode.h"
#include "ktlib/base/KTString.h"
#include "ktlib/calendar/KTCalendar.h"
#include "platform/locale/Locale.h"

#include <cstdint>

// The locale that the engine works in, with the items that formats are made of.

plat::LocaleId GetLocaleID();
KTString GetLocaleString(plat::LocaleId); // name and version of its order of texts, kept with saved data
plat::LocaleId GetGlobalLangID(); // 0 when nobody has set one
void SetGlobalLangID(plat::LocaleId);
KTString GetLangName(plat::LocaleId); // "de"; empty when unknown

// False, and an empty text, for unknown items and locales.
bool GetLocaleInfoW(plat::LocaleItem, KTString& text, plat::LocaleId = plat::userDefaultLocale);

// The calendars that dates are shown in. The numbers are stored in reports.
enum class KTCalendarType : std::int32_t {
    gregorian = 1,
    gregorianUS = 2,
    japanese = 3,
    taiwanese = 4,
    korean = 5,
    hijri = 6,
    thai = 7,
    hebrew = 8,
    gregorianMiddleEastFrench = 9,
    gregorianArabic = 10,
    gregorianTransliteratedEnglish = 11,
    gregorianTransliteratedFrench = 12,
};
bool KTIsCalendarTypeAvailable(KTCalendarType);
bool KTIsEraCalendar(KTCalendarType);

KTString GetMachineTimeZoneString();
// The minutes to add to local time to get UTC. 0 when all went well; else what is wrong, by plat::ZoneStatus: 1 the
// text, 2 the year, 3 month, 4 week of the month, 5 weekday, 6 hour, 7 minute. A missing time is midnight.
std::uint32_t GetOffsetToUTC(const KTString& timeZone, KTDate, KTTime, std::int32_t& minutes);

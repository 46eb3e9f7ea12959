#pragma once

#include "ktlib/base/KTCode.h"
#include "ktlib/base/KTString.h"
#include "ktlib/calendar/KTCalendar.h"
#include "platform/locale/Clock.h"
#include "platform/locale/Locale.h"

// Access to the locale that the engine works in, and to the locale items from which formats are built.

plat::LocaleId GetLocaleID();
KTString GetLocaleString(plat::LocaleId); // the name and version of its collation, stored with saved data
plat::LocaleId GetGlobalLangID(); // 0 if it was never set
KTString GetLangName(plat::LocaleId); // "de"; empty when unknown

// Returns false and an empty text if the item or the locale is unknown.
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
// Computes the minutes to add to local time to get UTC, at a moment that either clock tells. A null time means
// midnight. Returns the number of a plat::ZoneStatus, which is 0 on success.
std::uint32_t GetOffsetToUTC(
    const KTString& timeZone, KTDate, KTTime, std::int32_t& minutes, plat::ClockKind toldBy = plat::ClockKind::local);

/*
 * Finds the width that a field needs for its values by formatting samples and measuring their
 * texts. Booleans, dates and times try several samples and keep the greatest width. Other types
 * rely on formatSampleValue, and strings also compare its result with a few wide letters. One
 * sample object is reused, so each text is measured before the next one replaces it.
 */
#include "ktlib/drawing/LogicalFont.h"
#include "values/PFFormattedValue.h"

// The names of months and weekdays differ in length, so each combination is tried once.
static std::vector<KTDate> getWideDates(const RDDateFieldFormatInstance& format)
{
    const bool hasMonthName = format.monthType == vxShortMonth || format.monthType == vxLongMonth;
    const bool hasDayName = format.dayOfWeekType != vxNoLeadingDay;
    std::vector<KTDate> dates;
    for (int month = hasMonthName ? 1 : 12; month <= 12; ++month) {
        // Seven consecutive days cover each weekday once, and all have two digits, as has month
        // 12. Names of both kinds give 12 * 7 = 84 dates, no names just one.
        for (int day = hasDayName ? 20 : 26; day <= 26; ++day)
            dates.push_back(YearMonthDayToDate(2024, month, day));
    }
    return dates;
}

Twips measureWidestValue(
    RDValueType type, std::uint32_t valueSize, const RDFieldFormatInstance& format, const LogicalFont& font)
{
    PFFormattedValue sample(PFValueLayout {.isPlainText = true});
    Twips widest = 0;
    auto measure = [&](KTCode code) {
        // A sample that can't be formatted doesn't count.
        if (code.succeeded())
            widest = std::max(widest, font.getWidth(sample.getText()));
    };
    // One time before noon and one after, as their markers may differ in width. The hour has two
    // digits even on a 12-hour clock, where 22 becomes 10.
    const KTTime times[] = {HourMinuteSecondToTime(10, 58, 58), HourMinuteSecondToTime(22, 58, 58)};
    switch (type) {
    case RDValueType::boolean:
        measure(sample.formatBoolean(true, format.boolean));
        measure(sample.formatBoolean(false, format.boolean));
        break;
    case RDValueType::date:
        for (const KTDate date : getWideDates(format.date))
            measure(sample.formatDate(date, format.date));
        break;
    case RDValueType::time:
        for (KTTime time : times)
            measure(sample.format(type, &time, format));
        break;
    case RDValueType::dateTime:
        for (const KTDate date : getWideDates(format.date)) {
            for (const KTTime time : times)
                measure(sample.formatDateTime(date, time, format));
        }
        break;
    case RDValueType::string: {
        // The letters of a long text make up for each other. Those of a short one, such as a currency, may all be wide.
        constexpr std::size_t longestCode = 4;
        measure(sample.formatSampleValue(type, valueSize, format));
        const std::size_t length = std::min<std::size_t>(sample.getText().getCharCount(), longestCode);
        // A sample of 3 characters is compared with "WWW", and one of 20 with only "WWWW", so
        // there the sample itself usually decides.
        widest = std::max(widest, font.getWidth(std::u16string(length, u'W')));
        break;
    }
    default:
        measure(sample.formatSampleValue(type, valueSize, format));
    }
    return widest;
}

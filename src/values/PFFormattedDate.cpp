// Dates, times and both together as text.
#include "ktlib/base/KTError.h"
#include "ktlib/locale/KTLocale.h"
#include "messages/ktlib.h"
#include "platform/locale/DateText.h"
#include "values/PFDateParts.h"
#include "values/PFFormattedValue.h"

// Keeps the first units of the text; a length beyond its end changes nothing.
static void cutTo(KTString& text, std::int32_t length)
{
    text.assign(text.view().substr(0, static_cast<std::size_t>(length)));
}

// --- Dates

static bool isGregorian(VXDateCalendarType calendar)
{
    // Relies on the other calendars standing in one row in the enumeration. Values outside that
    // row, unknown ones included, count as Gregorian.
    return calendar < vxJapaneseCalendar || calendar > vxHebrewCalendar;
}

// The locale decides the language of the names and goes to plat::formatDate with the picture. The
// plain Gregorian calendar and unknown values take the locale of the default formats.
static plat::LocaleId localeOf(VXDateCalendarType calendar)
{
    switch (calendar) {
    case vxGregorianUSCalendar:
    case vxGregorianXlitEnglishCalendar:
        return 1033;
    case vxJapaneseCalendar:
        return 17;
    case vxTaiwaneseCalendar:
        return 1028;
    case vxKoreanCalendar:
        return 1042;
    case vxHijriCalendar:
    case vxGregorianArabicCalendar:
        return 1025;
    case vxThaiCalendar:
        return 30;
    case vxHebrewCalendar:
        return 13;
    case vxGregorianMEFrenchCalendar:
    case vxGregorianXlitFrenchCalendar:
        return 1036;
    case vxGregorianCalendar:
        break;
    }
    return RDDefaultFieldFormats::getInstance().getLocaleId();
}

namespace {

// The parts of one date in the calendar of the format. False for forms that aren't known.
class DateWriter {
public:
    DateWriter(KTString& text, KTDate date, const RDDateFieldFormatInstance& format, VXDateCalendarType calendar)
        : m_text(text)
        , m_format(format)
        , m_calendar(calendar)
        , m_hasEras(KTIsEraCalendar(static_cast<KTCalendarType>(calendar)))
        , m_parts(date, localeOf(calendar))
    {
        // Here day is the Part, not a number. The long name of a month takes its form beside a day
        // only if the format shows the day too.
        m_parts.isMonthBesideDay = isShown(day);
    }

    bool appendParts();
    bool appendDayOfWeek();

private:
    enum Part { year, month, day };

    bool isShown(Part) const;
    bool append(Part);
    bool appendYear();
    bool appendInCalendar(std::u16string_view picture);

    // The text and the format are held by reference and must outlive the writer.
    KTString& m_text;
    const RDDateFieldFormatInstance& m_format;
    // This can differ from the calendar in m_format when that one isn't available, so the methods
    // must ask this member.
    VXDateCalendarType m_calendar;
    bool m_hasEras;
    PFDateParts m_parts;
};

// Empty for parts that aren't shown and for types that aren't known.
std::u16string_view pictureOf(std::initializer_list<std::u16string_view> pictures, std::int32_t type)
{
    // The value of the type is the index, so the pictures must stand in the order of the
    // enumeration. The "no" types lie behind the last picture and give an empty one.
    return type >= 0 && static_cast<std::size_t>(type) < pictures.size() ? pictures.begin()[type]
                                                                         : std::u16string_view();
}

// False when the date can't be told in the calendar, or when it is the Gregorian one, which needs no pictures.
bool DateWriter::appendInCalendar(std::u16string_view picture)
{
    // The callers then fall back to PFDateParts, which tells a part that isn't wanted from an
    // unknown type.
    if (isGregorian(m_calendar) || picture.empty())
        return false;
    std::optional<std::u16string> text = plat::formatDate(
        m_parts.locale, {m_parts.year, m_parts.month, m_parts.day}, picture, plat::CalendarChoice::alternate);
    if (text)
        m_text += *text;
    return text.has_value();
}

bool DateWriter::appendYear()
{
    if (isGregorian(m_calendar))
        return m_parts.appendYear(m_text, m_format.yearType);
    // In a calendar without eras the format's era is ignored, even if one is set.
    const VXDateEraType era = m_hasEras ? m_format.eraType : vxNoEra;
    const bool isKnown =
        era >= vxShortEra && era <= vxNoEra && m_format.yearType >= vxShortYear && m_format.yearType <= vxNoYear;
    KTString picture(pictureOf({u"gg ", u"gggg "}, era));
    // A short era with a long year gives "gg yy", and an era without a year gives only "gg ".
    // Years of an era are short, so they get at most two letters, while other calendars can show
    // four digits.
    picture += m_hasEras ? pictureOf({u"y", u"yy"}, m_format.yearType) : pictureOf({u"yy", u"yyyy"}, m_format.yearType);
    const std::int32_t start = m_text.getCharCount();
    // An unknown era or a date the calendar can't tell ends in the plain year without an era.
    // Nothing has been appended by then, so no remains are left before it.
    if (!isKnown || !appendInCalendar(picture))
        return m_parts.appendYear(m_text, m_format.yearType);
    if (m_calendar == vxJapaneseCalendar && era == vxShortEra) {
        // The copy must be taken before the cut. From "令和 6" the cut keeps "令", and what stands
        // behind the second letter, " 6", is put back.
        const KTString written = m_text.mid(start); // the first letter of the era's name is its short form
        cutTo(m_text, start + 1);
        m_text += written.mid(2);
    }
    return true;
}

bool DateWriter::append(Part part)
{
    switch (part) {
    case year:
        return appendYear();
    case month:
        // Each part falls back on its own: if the calendar gives no text, the month is written
        // from the numbers and names of PFDateParts.
        return appendInCalendar(pictureOf({u"M", u"MM", u"MMM", u"MMMM"}, m_format.monthType))
            || m_parts.appendMonth(m_text, m_format.monthType);
    case day:
        return appendInCalendar(pictureOf({u"d", u"dd"}, m_format.dayType))
            || m_parts.appendDay(m_text, m_format.dayType);
    }
    return false;
}

bool DateWriter::appendDayOfWeek()
{
    return appendInCalendar(pictureOf({u"ddd", u"dddd"}, m_format.dayOfWeekType))
        || m_parts.appendDayOfWeek(m_text, m_format.dayOfWeekType);
}

bool DateWriter::isShown(Part part) const
{
    switch (part) {
    case year:
        // An era alone is enough to show this part, since appendYear writes both.
        return m_format.yearType != vxNoYear || (m_hasEras && m_format.eraType != vxNoEra);
    case month:
        return m_format.monthType != vxNoMonth;
    case day:
        return m_format.dayType != vxNoDay;
    }
    return false;
}

// One separator between each two that are shown: the first one behind the first part, else the second one.
bool DateWriter::appendParts()
{
    // Indexed by the date order, so the rows must follow its enumeration.
    static constexpr Part orders[][3] = {{year, month, day}, {day, month, year}, {month, day, year}};
    // An order outside the three writes no parts but still counts as known, so the day of the week
    // and the outer separators remain.
    if (m_format.dateOrder < vxYearMonthDay || m_format.dateOrder > vxMonthDayYear)
        return true;
    const KTString* separator = nullptr;
    for (const Part part : orders[m_format.dateOrder]) {
        // A hidden part leaves the pending separator alone. With day, month, year and no month,
        // the first separator joins day and year; with no day, the second one joins month and
        // year.
        if (!isShown(part))
            continue;
        if (separator)
            m_text += *separator;
        // Parts written so far stay in the text on failure; formatDate and formatDateTime clear
        // it.
        if (!append(part))
            return false;
        separator = part == orders[m_format.dateOrder][0] ? &m_format.firstSeparator : &m_format.secondSeparator;
    }
    return true;
}

} // namespace

static bool appendDate(KTString& text, KTDate date, const RDDateFieldFormatInstance& format)
{
    static constexpr std::u16string_view brackets[][2] = {
        {u"", u""}, {u"(", u")"}, {u"\uFF08", u"\uFF09"}, {u"[", u"]"}, {u"\uFF3B", u"\uFF3D"}};
    auto enclosure = static_cast<std::size_t>(format.dayOfWeekEnclosure);
    // An unknown enclosure, also a negative one that became huge in the cast, gets no brackets.
    auto [opening, closing] = brackets[enclosure < std::size(brackets) ? enclosure : 0];

    const bool isAvailable = KTIsCalendarTypeAvailable(static_cast<KTCalendarType>(format.calendarType));
    // The writer falls back to the Gregorian calendar if the one of the format isn't available
    // here.
    DateWriter writer(text, date, format, isAvailable ? format.calendarType : vxGregorianCalendar);
    auto appendDayOfWeek = [&] {
        text += opening;
        const bool isKnown = writer.appendDayOfWeek();
        text += closing;
        return isKnown;
    };

    const bool hasDayOfWeek = format.dayOfWeekType != vxNoLeadingDay;
    // The full order is day of the week, its separator, prefix, date, suffix, or the mirrored one
    // with the day of the week last. A position that is neither leaves the day of the week out.
    if (hasDayOfWeek && format.dayOfWeekPosition == vxLeadingDayOfWeek) {
        if (!appendDayOfWeek())
            return false;
        text += format.dayOfWeekSeparator;
    }
    text += format.prefixSeparator;
    if (!writer.appendParts())
        return false;
    text += format.suffixSeparator;
    if (hasDayOfWeek && format.dayOfWeekPosition == vxTrailingDayOfWeek) {
        text += format.dayOfWeekSeparator;
        return appendDayOfWeek();
    }
    return true;
}

KTCode PFFormattedValue::formatDate(KTDate date, const RDDateFieldFormatInstance& format)
{
    mainText.clear();
    // No date is a success with an empty text; an unknown form clears what was half written and
    // reports an error.
    if (date == noDate || appendDate(mainText, date, format))
        return success;
    mainText.clear();
    return KTRStoreError(codes::notSupported);
}

KTCode PFFormattedValue::formatDateNumeric(KTDate date, const RDDateFieldFormatInstance& given)
{
    // Works on a copy of the locale's format, so its order, separators and calendar apply. The
    // given format only decides whether month and day are hidden; the year is shown in any case.
    RDDateFieldFormatInstance format = RDDefaultFieldFormats::getInstance().getLocaleFormats().date;
    format.yearType = vxLongYear;
    // A numeric month without a zero stays as the locale has it; names become numbers with two
    // digits.
    if (format.monthType != vxNumericMonth)
        format.monthType = vxLeadingZeroNumericMonth;
    format.dayOfWeekType = vxNoLeadingDay;
    if (given.monthType == vxNoMonth)
        format.monthType = vxNoMonth;
    if (given.dayType == vxNoDay)
        format.dayType = vxNoDay;
    return formatDate(date, format);
}

// --- Times

// The types of hours, minutes and seconds have the same values: with a zero or a blank before one digit, or none.
static bool isShown(std::int32_t type) { return type == vxNumericHour || type == vxNumericHourNoLeadingZero; }

static void appendClockPart(KTString& text, int number, std::int32_t type)
{
    // Both types fill two places: 7 becomes "07" or " 7".
    if (isShown(type))
        appendNumber(text, number, 2, type == vxNumericHour ? u'0' : u' ');
}

static void appendTime(KTString& text, KTTime time, const RDTimeFieldFormatInstance& format)
{
    std::int32_t hour = 0, minute = 0, second = 0;
    TimeToHourMinuteSecond(NormalizeTime(time), hour, minute, second);
    const bool is12Hour = format.timeBase == vx12Hour;
    // Must be chosen before the hour is turned into one of twelve, which loses the half of the
    // day.
    const KTString& marker = hour < 12 ? format.amString : format.pmString;
    if (is12Hour) {
        // Maps 0 to 12, 12 to 12 and 13 to 1.
        hour = (hour + 11) % 12 + 1;
        if (format.amPmType == vxAmPmBefore)
            text += marker;
    }
    appendClockPart(text, hour, format.hourType);
    // If only the minutes are hidden, this separator stands between hours and seconds, as the next
    // one needs both of its neighbours.
    if (isShown(format.hourType) && (isShown(format.minuteType) || isShown(format.secondType)))
        text += format.hourMinuteSeparator;
    appendClockPart(text, minute, format.minuteType);
    if (isShown(format.minuteType) && isShown(format.secondType))
        text += format.minuteSecondSeparator;
    appendClockPart(text, second, format.secondType);
    // Any type other than vxAmPmBefore puts the marker behind. No blank is added, so one must be
    // part of the marker.
    if (is12Hour && format.amPmType != vxAmPmBefore)
        text += marker;
}

void PFFormattedValue::formatTime(KTTime time, const RDTimeFieldFormatInstance& format)
{
    mainText.clear();
    if (time != noTime)
        appendTime(mainText, time, format);
}

// --- Both

KTCode PFFormattedValue::formatDateTime(KTDate date, KTTime time, const RDFieldFormatInstance& format)
{
    using enum RDDateTimeOrder;
    RDDateTimeOrder order = format.dateTime.dateTimeOrder;
    bool hasBoth = order == dateThenTime || order == timeThenDate;
    mainText.clear();
    bool isKnown = true;
    auto append = [&](bool isWanted, auto appendPart) {
        // Taken before the separator, so that a part that writes nothing can take the separator
        // away again.
        const std::int32_t start = mainText.getCharCount();
        if (!isWanted)
            return;
        // Only a text already there calls for a separator, so the same steps serve both orders and
        // a single part.
        if (start > 0)
            mainText += format.dateTime.dateTimeSeparator;
        const std::int32_t partStart = mainText.getCharCount();
        appendPart();
        if (mainText.getCharCount() == partStart)
            cutTo(mainText, start);
    };
    auto addDate = [&] {
        // isKnown changes only if the date is really written; an unknown form doesn't matter when
        // the date is missing or not wanted.
        append(date != noDate && (hasBoth || order == dateOnly),
            [&] { isKnown = appendDate(mainText, date, format.date); });
    };
    auto addTime = [&] {
        append(time != noTime && (hasBoth || order == timeOnly), [&] { appendTime(mainText, time, format.time); });
    };
    // The date has one place, and the time goes before or behind it. For a single part the other
    // call does nothing.
    if (order == timeThenDate)
        addTime();
    addDate();
    if (order != timeThenDate)
        addTime();
    if (isKnown)
        return success;
    // An unknown form of the date discards the time as well, so no half value is shown.
    mainText.clear();
    return KTRStoreError(codes::notSupported);
}

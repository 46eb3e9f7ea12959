// Dates and times: their parts, arithmetic with intervals, and how they are made from numbers and texts.
#include "formulas/base/FLFormulaInterface.h"
#include "formulas/base/FLFunctionTables.h"
#include "formulas/functions/FLArguments.h"
#include "formulas/functions/FLDateIntervals.h"
#include "ktlib/base/KTText.h"
#include "ktlib/locale/KTLocale.h"
#include "messages/formulas.h"
#include "messages/ktlib.h"
#include "platform/locale/DateText.h"
#include "values/FLNumbers.h"

// Computes the date and time functions of formulas. Arguments lie on the evaluator's stack with
// the last one at depth 0, so handlers with optional arguments find theirs through depthOf. A
// handler reads and checks what it needs, computes with local dates and times, and only then lets
// a return function pop the arguments and push the result. Arithmetic goes through addIntervals,
// numbers through convertDays and texts through parse, which fills in missing parts from the day
// of the run. A date and its time are kept apart, and noDate and noTime stand for missing halves.
static bool returnTime(FLFormulaEvaluator& evaluator, const FLFunctionCall& call, KTTime time)
{
    evaluator.popValues(call.argumentCount);
    evaluator.pushTime(time);
    return true;
}

// Date and time come by value, so popping the arguments they were read from can't affect them.
static bool returnDateTime(FLFormulaEvaluator& evaluator, const FLFunctionCall& call, KTDate date, KTTime time)
{
    evaluator.popValues(call.argumentCount);
    evaluator.pushDateTime(date, time);
    return true;
}

// --- The rules of weeks

static std::int32_t getLocaleNumber(plat::LocaleItem item)
{
    KTString text;
    GetLocaleInfoW(item, text);
    return StrToInt(text);
}

// Sunday when it isn't given; 0 asks for the user's own.
static bool readFirstDayOfWeek(
    FLFormulaEvaluator& evaluator, const FLFunctionCall& call, int argument, std::int32_t& firstDay)
{
    firstDay = 1;
    if (!readInteger(evaluator, call, argument, firstDay, 0, 7))
        return false;
    // Formulas count from Sunday as 1, the locale from Monday as 0. Monday gives (0 + 1) % 7 + 1 =
    // 2, and Sunday (6 + 1) % 7 + 1 = 1.
    if (firstDay == 0)
        firstDay = (getLocaleNumber(plat::LocaleItem::firstDayOfWeek) + 1) % 7 + 1; // counts from Monday, 0
    return true;
}

static bool readFirstWeek(FLFormulaEvaluator& evaluator, const FLFunctionCall& call, int argument, FLFirstWeek& result)
{
    auto number = static_cast<std::int32_t>(FLFirstWeek::withFirstOfJanuary);
    if (!readInteger(evaluator, call, argument, number, 0, 3))
        return false;
    // Arguments 1 to 3 are cast directly, so the values of FLFirstWeek must keep matching the
    // numbers used in formulas. The 0 is replaced below by the user's own rule.
    result = static_cast<FLFirstWeek>(number);
    if (number == 0) {
        const std::int32_t own = getLocaleNumber(plat::LocaleItem::firstWeekOfYear);
        result = own == 1 ? FLFirstWeek::full : own == 2 ? FLFirstWeek::withFourDays : FLFirstWeek::withFirstOfJanuary;
    }
    return true;
}

// --- Parts

template <FLInterval interval>
static bool part(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    // The interval decides at compile time which half is read: hours, minutes and seconds take
    // only the time, the other parts only the date.
    const KTDate date = isTimeInterval(interval) ? noDate : evaluator.getDate(0);
    const KTTime time = isTimeInterval(interval) ? evaluator.getTime(0) : noTime;
    return returnNumber(evaluator, call, getDatePart(interval, date, time));
}

static bool dayOfWeek(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    std::int32_t firstDay = 1;
    if (!readFirstDayOfWeek(evaluator, call, 2, firstDay))
        return evaluator.raiseArgumentError(u"Weekday/DayOfWeek", 2, call.argumentCount);
    // The date is at depth 0 or 1, depending on whether a first day was given.
    const KTDate date = evaluator.getDate(depthOf(call, 1));
    return returnNumber(evaluator, call, getDatePart(FLInterval::weekday, date, noTime, firstDay));
}

// One of the user's names of months and weekdays. The second argument asks for the short ones.
static bool returnName(FLFormulaEvaluator& evaluator, const FLFunctionCall& call, plat::LocaleItem longNames,
    plat::LocaleItem shortNames, std::int32_t index)
{
    // Whether there is a second argument is tested first, because a call with one argument has no
    // such value to read.
    const bool isShort = hasArgument(call, 2) && evaluator.getBoolean(depthOf(call, 2));
    KTString name;
    // The index starts at 0 and is added to the item of the first name, so this relies on the
    // names having consecutive items. March is the first month's item plus 2.
    if (!GetLocaleInfoW((isShort ? shortNames : longNames) + index, name))
        return evaluator.raiseError(codes::memoryFull);
    return returnString(evaluator, call, name);
}

static bool monthName(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    std::int32_t month = 1;
    if (!readInteger(evaluator, call, 1, month, 1, 12))
        return evaluator.raiseError(codes::monthOutOfRange);
    return returnName(evaluator, call, plat::LocaleItem::monthNames, plat::LocaleItem::shortMonthNames, month - 1);
}

static bool weekdayName(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    std::int32_t weekday = 1;
    if (!readInteger(evaluator, call, 1, weekday, 1, 7))
        return evaluator.raiseArgumentError(u"WeekdayName", 1, call.argumentCount);
    std::int32_t firstDay = 1;
    if (!readFirstDayOfWeek(evaluator, call, 3, firstDay))
        return evaluator.raiseArgumentError(u"WeekdayName", 3, call.argumentCount);
    // With Sunday as first day, weekday 1 gives (1 + 1 + 4) % 7 = 6, the last name, Sunday. With
    // Monday as first day it gives (2 + 1 + 4) % 7 = 0.
    const std::int32_t index = (firstDay + weekday + 4) % 7; // the names begin with Monday
    return returnName(evaluator, call, plat::LocaleItem::dayNames, plat::LocaleItem::shortDayNames, index);
}

// --- Intervals

static bool datePart(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    std::optional<FLInterval> interval = findInterval(getText(evaluator, call, 1));
    std::int32_t firstDay = 1;
    if (!readFirstDayOfWeek(evaluator, call, 3, firstDay))
        return evaluator.raiseArgumentError(u"DatePart", 3, call.argumentCount);
    FLFirstWeek firstWeek {};
    if (!readFirstWeek(evaluator, call, 4, firstWeek))
        return evaluator.raiseArgumentError(u"DatePart", 4, call.argumentCount);
    // An unknown interval is reported only after the week arguments have been checked, so a bad
    // third or fourth argument is reported first.
    if (!interval)
        return evaluator.raiseArgumentError(u"DatePart", 1, call.argumentCount);
    const int depth = depthOf(call, 2);
    return returnNumber(evaluator, call,
        getDatePart(*interval, evaluator.getDate(depth), evaluator.getTime(depth), firstDay, firstWeek));
}

static bool dateDiff(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    std::optional<FLInterval> interval = findInterval(getText(evaluator, call, 1));
    std::int32_t firstDay = 1;
    if (!readFirstDayOfWeek(evaluator, call, 4, firstDay))
        return evaluator.raiseArgumentError(u"DateDiff", 4, call.argumentCount);
    if (!interval)
        return evaluator.raiseArgumentError(u"DateDiff", 1, call.argumentCount);
    const int from = depthOf(call, 2), to = depthOf(call, 3);
    const std::int64_t count = countIntervals(*interval, evaluator.getDate(from), evaluator.getTime(from),
        evaluator.getDate(to), evaluator.getTime(to), firstDay);
    // The conversion to double is exact: even the seconds of 9999 years, about 3.2e11, are far
    // below 2^53.
    return returnNumber(evaluator, call, static_cast<double>(count));
}

// Adds the whole part of an argument less an offset. Errors are reported at that argument.
static bool addArgument(FLFormulaEvaluator& evaluator, const FLFunctionCall& call, std::u16string_view function,
    int argument, int offset, FLInterval interval, KTDate& date, KTTime& time)
{
    // A number that doesn't fit 32 bits yields no count and ends in the argument error alone. The
    // offset is subtracted in 64 bits, as INT32_MIN less 1 would overflow in 32.
    std::optional<std::int32_t> count = flToInt32(flWithoutNoise(evaluator.getNumber(depthOf(call, argument))));
    if (count && addIntervals(interval, std::int64_t {*count} - offset, date, time))
        return true;
    if (count)
        evaluator.raiseError(codes::yearOutOfRange);
    return evaluator.raiseArgumentError(function, argument, call.argumentCount);
}

static bool dateAdd(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    std::optional<FLInterval> interval = findInterval(getText(evaluator, call, 1));
    if (!interval)
        return evaluator.raiseArgumentError(u"DateAdd", 1, call.argumentCount);
    // The start is the last argument, hence depth 0. Both halves are read, since the interval may
    // be one of time or of days.
    KTDate date = evaluator.getDate(0);
    KTTime time = evaluator.getTime(0);
    return addArgument(evaluator, call, u"DateAdd", 2, 0, *interval, date, time)
        && returnDateTime(evaluator, call, date, time);
}

// Months and days may lie outside their year and month: month 14 is the second one of the next year.
static bool dateSerial(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    // The fraction is cut off before the test, so 9999.5 passes as 9999 and 0.9 fails as 0.
    // Written as a negated range, the test also refuses NaN.
    const double year = std::trunc(flWithoutNoise(evaluator.getNumber(2)));
    if (!(year >= 1 && year <= 9999))
        return evaluator.raiseError(codes::yearOutOfRange);
    // Counting starts at 1 January, hence the offsets of 1 below. Months must be added before
    // days: for 2024, 2, 30 one month leads to 1 February, and 29 days more to 1 March.
    KTDate date = YearMonthDayToDate(static_cast<std::int32_t>(year), 1, 1);
    KTTime time = noTime;
    return addArgument(evaluator, call, u"DateSerial", 2, 1, FLInterval::month, date, time)
        && addArgument(evaluator, call, u"DateSerial", 3, 1, FLInterval::day, date, time)
        && returnDate(evaluator, call, date);
}

static bool timeSerial(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    KTDate date = noDate;
    // The sum starts at midnight, which is 0 and differs from noTime. Each step adds to the result
    // of the one before, so 1 hour and 90 minutes make 2:30.
    KTTime time = 0;
    return addArgument(evaluator, call, u"TimeSerial", 1, 0, FLInterval::hour, date, time)
        && addArgument(evaluator, call, u"TimeSerial", 2, 0, FLInterval::minute, date, time)
        && addArgument(evaluator, call, u"TimeSerial", 3, 0, FLInterval::second, date, time)
        && returnTime(evaluator, call, time);
}

// --- Time zones

static bool shiftDateTime(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    // The entry at status - 1 is raised, so the order here must follow the status numbers of
    // GetOffsetToUTC. A status of 0 or beyond the table counts as success.
    static constexpr KTCode errors[] = {codes::timeZoneInvalid, codes::yearOutOfRange, codes::monthOutOfRange,
        codes::weekOfMonthInvalid, codes::dayOfWeekInvalid, codes::hourOutOfRange, codes::minuteOutOfRange};
    KTDate date = evaluator.getDate(2);
    KTTime time = evaluator.getTime(2);
    // An empty value is returned as it is before the zones are looked at, so a bad zone isn't
    // reported for it.
    if (date == noDate && time == noTime)
        return returnDateTime(evaluator, call, date, time);

    // The other zone may change its clocks while those of the first one show the same time, so it is asked in UTC.
    auto findOffset = [&](int argument, KTDate day, KTTime clock, plat::ClockKind toldBy, std::int32_t& offset) {
        const std::uint32_t status = GetOffsetToUTC(getText(evaluator, call, argument), day, clock, offset, toldBy);
        return status < 1 || status > std::size(errors) || evaluator.raiseError(errors[status - 1]);
    };
    // Both offsets are the minutes to add to a zone's clock to get UTC. From a zone five hours
    // behind UTC to one an hour ahead they are 300 and -60; the shift is 360 minutes, and 12:00
    // becomes 18:00.
    std::int32_t offset = 0, otherOffset = 0;
    if (!findOffset(2, date, time, plat::ClockKind::local, offset))
        return false;
    KTDate utcDate = date;
    KTTime utcTime = time;
    // When UTC would leave the calendar, the second zone is asked with the unshifted values
    // instead of failing. The result may still fit, since the offsets can cancel each other out.
    if (!addIntervals(FLInterval::minute, offset, utcDate, utcTime)) // on the first or the last day of all
        std::tie(utcDate, utcTime) = std::tuple(date, time);
    if (!findOffset(3, utcDate, utcTime, plat::ClockKind::utc, otherOffset))
        return false;
    // The original value is shifted once by the difference, so the step through UTC needn't lie
    // within the calendar.
    if (!addIntervals(FLInterval::minute, offset - otherOffset, date, time))
        return evaluator.raiseError(codes::yearOutOfRange);
    return returnDateTime(evaluator, call, date, time);
}

// --- Conversions

// All arguments from the first one on, as whole numbers.
static bool readNumbers(
    FLFormulaEvaluator& evaluator, const FLFunctionCall& call, std::span<std::int32_t> numbers, KTCode error)
{
    // The span must have room for as many numbers as the call has arguments; elements beyond those
    // keep their values. Limits of years, hours and the like are left to makeDate and makeTime.
    for (int i = 0; i < call.argumentCount; ++i) {
        if (!readInteger(evaluator, call, i + 1, numbers[static_cast<std::size_t>(i)], INT32_MIN))
            return evaluator.raiseError(error);
    }
    return true;
}

// Year, month and day; three zeros are no date.
static bool makeDate(FLFormulaEvaluator& evaluator, const std::int32_t* parts, KTDate& date)
{
    auto [year, month, day] = std::tuple(parts[0], parts[1], parts[2]);
    date = noDate;
    if (year == 0 && month == 0 && day == 0)
        return true;
    if (year < 1 || year > 9999)
        return evaluator.raiseError(codes::yearOutOfRange);
    if (month < 1 || month > 12)
        return evaluator.raiseError(codes::monthOutOfRange);
    // The day isn't tested beforehand: noDate from here means that the month has no such day, as
    // with 30 February. Unlike in dateSerial, nothing carries over into the next month.
    date = YearMonthDayToDate(year, month, day);
    return date != noDate || evaluator.raiseError(codes::dayOutOfRange);
}

static bool makeTime(FLFormulaEvaluator& evaluator, const std::int32_t* parts, KTTime& time)
{
    // Each part has its own error, and nothing carries over: hour 24 and second 60 are refused.
    if (parts[0] < 0 || parts[0] > 23)
        return evaluator.raiseError(codes::hourOutOfRange);
    if (parts[1] < 0 || parts[1] > 59)
        return evaluator.raiseError(codes::minuteOutOfRange);
    if (parts[2] < 0 || parts[2] > 59)
        return evaluator.raiseError(codes::secondOutOfRange);
    time = HourMinuteSecondToTime(parts[0], parts[1], parts[2]);
    return true;
}

// A number counts days from 30 December 1899. False when it leaves the years 1 to 9999.
static bool convertDays(double days, KTDate& date, KTTime& time)
{
    if (!flCheckDayRange(days))
        return false;
    // Days and seconds are split first and then moved to the origin: 1.5 becomes 31 December 1899,
    // 12:00. The year can be tested only after normalising, when date and time have already been
    // overwritten, so they mustn't be used after a false.
    DateTime_NumberToNDaysNSeconds(days, date, time);
    date += oleOrigin;
    DateTime_normalize(date, time);
    return IsYearInRange(date);
}

static bool parseInLocale(
    std::u16string_view text, std::uint32_t flags, plat::LocaleId locale, KTDate today, KTDate& date, KTTime& time)
{
    plat::Date day;
    DateToYearMonthDay(today, day.year, day.month, day.day);
    std::optional<double> days = plat::parseDate(text, locale, flags | plat::dateflags::noUserOverrides, day);
    // OLE dates before the origin carry their time as a positive fraction: -1.25 is 6:00 on 29
    // December 1899. As a plain count of days, which convertDays expects, that is -0.75.
    if (!days || !convertDays(flOleDateToLinear(*days), date, time))
        return false;
    // A text with only a time lands on day 0, the origin itself. Looking for "1899" keeps the date
    // when the text really names that day.
    if (date == oleOrigin && text.find(u"1899") == text.npos) // there is only a time
        date = noDate;
    return true;
}

// In the engine's locale, else in the user's, if that is allowed. False when the text isn't such a value, or no
// constant where one is sought: "5 March" lies in the year of the run.
static bool parse(FLFormulaEvaluator& evaluator, std::uint32_t flags, bool triesUsersLocale, KTDate& date, KTTime& time)
{
    const std::u16string_view text = evaluator.getString(0);
    // The user's locale gets its turn only after the engine's own has failed, and only if it is a
    // different one.
    auto parseOn = [&](KTDate today) {
        const plat::LocaleId own = GetLocaleID(), users = plat::getUserLocale();
        return parseInLocale(text, flags, own, today, date, time)
            || (triesUsersLocale && own != users && parseInLocale(text, flags, users, today, date, time));
    };
    // While a constant is sought, the text is read as if in two different years. If the results
    // differ, it depends on the day of the run and can't be a constant. Unreadable texts give the
    // same empty pair twice and fail below. Texts read as times only skip this.
    if (evaluator.isFindingConstant() && (flags & plat::dateflags::timeOnly) == 0) {
        auto readIn = [&](std::int32_t year) {
            return parseOn(YearMonthDayToDate(year, 1, 1)) ? std::pair(date, time) : std::pair(noDate, noTime);
        };
        std::int32_t year = 0, month = 0, day = 0;
        DateToYearMonthDay(evaluator.getInterface().getDayOfRun(), year, month, day);
        // For 2026 the years are 2024 and 2028. In 2026 itself "29 February" couldn't be read, and
        // its dependence on the year would go unnoticed.
        const std::int32_t leapYear = year / 4 * 4; // "29 February" is found in it and in the next one
        if (readIn(leapYear) != readIn(leapYear + 4))
            return evaluator.raiseError(codes::notSupported);
    }
    // The trial readings above have overwritten date and time, so the text must be read once more
    // with the real day.
    return parseOn(evaluator.getInterface().getDayOfRun());
}

// The only argument of CDate and CDateTime.
static bool convertArgument(
    FLFormulaEvaluator& evaluator, std::uint32_t parseFlags, KTCode badText, KTDate& date, KTTime& time)
{
    const FLFormulaValue& value = evaluator.peekValue(0);
    // Numbers count days and may have a fraction, which becomes the time: 1.5 is noon of the day
    // after the origin.
    if (value.isNumeric()) {
        return convertDays(flFromHundredths(evaluator.getNumber(0)), date, time)
            || evaluator.raiseError(codes::yearOutOfRange);
    }
    if (value.kind == FLValueKind::string)
        return parse(evaluator, parseFlags, true, date, time) || evaluator.raiseError(badText);
    date = evaluator.getDate(0);
    // A plain date gets midnight, but an empty date gets no time either, so that an empty value
    // stays wholly empty.
    time = value.kind == FLValueKind::dateTime ? evaluator.getTime(0) : date == noDate ? noTime : 0;
    return true;
}

static bool toDate(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    KTDate date = noDate;
    KTTime time = noTime;
    std::int32_t parts[3];
    // The parts have no initial values; they are read only after readNumbers has filled all three.
    // In the other branch a time may be found too, but it is dropped.
    const bool isMade = call.argumentCount == 3
        ? readNumbers(evaluator, call, parts, codes::yearOutOfRange) && makeDate(evaluator, parts, date)
        : convertArgument(evaluator, plat::dateflags::dateOnly, codes::badDatePicture, date, time);
    return isMade && returnDate(evaluator, call, date);
}

static bool toTime(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    KTDate date = noDate;
    KTTime time = noTime;
    if (call.argumentCount == 3) {
        std::int32_t parts[3];
        return readNumbers(evaluator, call, parts, codes::numericOverflow) && makeTime(evaluator, parts, time)
            && returnTime(evaluator, call, time);
    }
    const FLFormulaValue& value = evaluator.peekValue(0);
    if (value.isNumeric()) {
        const double days = flFromHundredths(evaluator.getNumber(0));
        // Only the fraction counts: 2.75 gives 0.75, which is 18:00. Rounding down also makes
        // -0.25 into 0.75. The date that comes with it is ignored.
        convertDays(days - std::floor(days), date, time);
    } else if (value.kind == FLValueKind::string) {
        if (!parse(evaluator, plat::dateflags::timeOnly, false, date, time))
            return evaluator.raiseError(codes::badTimePicture);
    } else {
        time = evaluator.getTime(0);
    }
    return returnTime(evaluator, call, time);
}

static bool toDateTime(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    KTDate date = noDate;
    KTTime time = noTime;
    if (call.argumentCount >= 3) {
        // Parts that aren't given stay 0, so three arguments mean midnight.
        std::int32_t parts[6] = {};
        // The time is checked before the date, so when both are wrong the error of the time is
        // raised.
        if (!readNumbers(evaluator, call, parts, codes::yearOutOfRange) || !makeTime(evaluator, parts + 3, time)
            || !makeDate(evaluator, parts, date))
            return false;
        // Three zeros for the date are allowed only with a zero time, and the result then has
        // neither half. 0, 0, 0, 10, 0, 0 is refused.
        if (date == noDate && time != 0)
            return evaluator.raiseError(codes::yearOutOfRange);
        return returnDateTime(evaluator, call, date, date == noDate ? noTime : time);
    }
    if (call.argumentCount == 2)
        return returnDateTime(evaluator, call, evaluator.getDate(1), evaluator.getTime(0));

    // Flags of 0 restrict the text to neither a date nor a time.
    return convertArgument(evaluator, 0, codes::badDateTimePicture, date, time)
        && returnDateTime(evaluator, call, date, time);
}

// IsDate, IsTime and IsDateTime: whether the conversion would succeed.
template <std::uint32_t flags>
static bool isConvertible(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    const FLFormulaValue& value = evaluator.peekValue(0);
    KTDate date = noDate;
    KTTime time = noTime;
    // Kinds that are neither text nor number keep this true. So do numbers for IsTime, since
    // toTime uses just their fraction and has no range to check.
    bool result = true;
    if (value.kind == FLValueKind::string)
        result = parse(evaluator, flags, false, date, time);
    else if (value.isNumeric() && call.id != FLFunctionId::IsTime)
        result = convertDays(flFromHundredths(evaluator.getNumber(0)), date, time);
    return returnBoolean(evaluator, call, result);
}

std::span<const FLFunctionRow> getDateFunctions()
{
    using enum FLFunctionId;
    // Handlers that serve several functions get the interval or the parse flags as template
    // arguments, so each row has its own instance.
    static constexpr FLFunctionRow functions[] = {
        {Year, part<FLInterval::year>},
        {Month, part<FLInterval::month>},
        {Day, part<FLInterval::day>},
        {Hour, part<FLInterval::hour>},
        {Minute, part<FLInterval::minute>},
        {Second, part<FLInterval::second>},
        {DayOfWeek, dayOfWeek},
        {MonthName, monthName},
        {WeekdayName, weekdayName},
        {DatePart, datePart},
        {DateDiff, dateDiff},
        {DateAdd, dateAdd},
        {DateSerial, dateSerial},
        {TimeSerial, timeSerial},
        {ShiftDateTime, shiftDateTime},
        {CDate, toDate},
        {CTime, toTime},
        {CDateTime, toDateTime},
        {IsDate, isConvertible<plat::dateflags::dateOnly>},
        {IsTime, isConvertible<plat::dateflags::timeOnly>},
        {IsDateTime, isConvertible<0>},
    };
    return functions;
}

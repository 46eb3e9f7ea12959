#include "platform/locale/Clock.h"

#include "platform/files/File.h"
#include "platform/files/Text.h"
#include "platform/locale/Days.h"

#include <cstdlib>
#include <ctime>

namespace plat {

static std::tm breakDown(std::time_t seconds)
{
    std::tm local {};
    localtime_r(&seconds, &local);
    return local;
}

LocalTime toLocalTime(std::chrono::sys_time<std::chrono::milliseconds> time)
{
    auto seconds = std::chrono::floor<std::chrono::seconds>(time);
    std::tm local = breakDown(seconds.time_since_epoch().count());
    return {.date = {local.tm_year + 1900, local.tm_mon + 1, local.tm_mday},
        .time = {local.tm_hour, local.tm_min, std::min(local.tm_sec, 59)}, // a leap second is the one before again
        .millisecond = static_cast<int>((time - seconds).count())};
}

// Each subreport asks for it, so the last conversion serves for its whole second, unless the host has changed the zone.
LocalTime getLocalTime()
{
    struct Conversion {
        std::chrono::sys_seconds second;
        long zone = 0;
        LocalTime time;
    };
    static thread_local Conversion ofThread;
    Conversion& last = ofThread; // Each access to the former is a call.
    const auto now = std::chrono::floor<std::chrono::milliseconds>(std::chrono::system_clock::now());
    const auto second = std::chrono::floor<std::chrono::seconds>(now);
    if (last.second != second || last.zone != timezone)
        last = {.second = second, .zone = timezone, .time = toLocalTime(second)};
    LocalTime local = last.time;
    local.millisecond = static_cast<int>((now - second).count());
    return local;
}

// --- The machine's zone

static bool isZoneText(std::string_view text)
{
    std::int32_t minutes = 0;
    return utcOffset(fromUtf8(text), {2000, 1, 1}, {}, minutes) == ZoneStatus::ok;
}

// The zone is a text of that form itself, or names a file below the folder of zones.
static std::u16string readZoneText(std::string zone)
{
    if (zone.starts_with(':'))
        zone.erase(0, 1);
    if (isZoneText(zone))
        return fromUtf8(zone);

    // The last line of a zone file holds the rules from now on.
    const std::string file = zone.starts_with('/') ? zone : "/usr/share/zoneinfo/" + zone;
    std::string content;
    if (!readFile(fromUtf8(file), content).failed() && content.starts_with("TZif") && content.ends_with('\n')) {
        content.pop_back();
        const std::string rules = content.substr(content.rfind('\n') + 1);
        if (isZoneText(rules))
            return fromUtf8(rules);
    }
    zone += ",M3.2.0,M11.1.0"; // what the C library adds to a summer time without rules
    return isZoneText(zone) ? fromUtf8(zone) : u"UTC0";
}

// Local times, too, keep the rules that the process found first.
std::u16string timeZoneText()
{
    struct Known {
        std::string zone;
        std::u16string text;
    };
    static thread_local Known known;
    const char* variable = std::getenv("TZ");
    const std::string zone = variable ? variable : "/etc/localtime";
    if (known.text.empty() || known.zone != zone)
        known = {zone, readZoneText(zone)};
    return known.text;
}

// --- Zone texts

namespace {

// The day and the time when the clocks change, in the time that holds until then.
struct Change {
    enum Kind { weekdayOfMonth, dayWithoutLeap, dayOfYear } kind = weekdayOfMonth;
    int month = 0;
    int week = 0; // 5 is the last
    int day = 0; // of the week from Sunday, or of the year
    int minutes = 120; // since midnight; may reach into other days
};

struct Zone {
    int offset = 0; // minutes to add to get UTC
    int summerOffset = 0;
    bool hasSummer = false;
    Change start;
    Change end;
};

class ZoneParser {
public:
    explicit ZoneParser(std::u16string_view text)
        : m_rest(text)
    {
    }

    ZoneStatus parse(Zone& zone);

private:
    bool take(char16_t unit);
    bool takeName();
    bool takeNumber(int& number);
    ZoneStatus takeTime(int& minutes);
    ZoneStatus takeChange(Change& change);

    std::u16string_view m_rest;
};

} // namespace

bool ZoneParser::take(char16_t unit)
{
    if (!m_rest.starts_with(unit))
        return false;
    m_rest.remove_prefix(1);
    return true;
}

// "EST", or "<+03>" when there is more than letters in it.
bool ZoneParser::takeName()
{
    std::size_t length = 0;
    if (take(u'<')) {
        length = m_rest.find(u'>');
        if (length == m_rest.npos)
            return false;
        m_rest.remove_prefix(length + 1);
    } else {
        while (length < m_rest.size() && isLetter(m_rest[length]))
            ++length;
        m_rest.remove_prefix(length);
    }
    return length >= 3;
}

bool ZoneParser::takeNumber(int& number)
{
    std::size_t length = 0;
    for (number = 0; length < m_rest.size() && isAsciiDigit(m_rest[length]) && length < 4; ++length)
        number = number * 10 + (m_rest[length] - u'0');
    m_rest.remove_prefix(length);
    return length > 0;
}

// [+-]h[:m[:s]]. Seconds are left out of account.
ZoneStatus ZoneParser::takeTime(int& minutes)
{
    const bool negative = take(u'-');
    if (!negative)
        take(u'+');
    int hour = 0;
    int minute = 0;
    int second = 0;
    if (!takeNumber(hour) || (take(u':') && (!takeNumber(minute) || (take(u':') && !takeNumber(second)))))
        return ZoneStatus::badText;
    if (hour > 167) // changes may be told from another day of the week
        return ZoneStatus::badHour;
    if (minute > 59 || second > 59)
        return ZoneStatus::badMinute;
    minutes = (hour * 60 + minute) * (negative ? -1 : 1);
    return ZoneStatus::ok;
}

ZoneStatus ZoneParser::takeChange(Change& change)
{
    if (!take(u','))
        return ZoneStatus::badText;
    if (take(u'M')) {
        if (!takeNumber(change.month) || !take(u'.') || !takeNumber(change.week) || !take(u'.')
            || !takeNumber(change.day))
            return ZoneStatus::badText;
        if (change.month < 1 || change.month > 12)
            return ZoneStatus::badMonth;
        if (change.week < 1 || change.week > 5)
            return ZoneStatus::badWeek;
        if (change.day > 6)
            return ZoneStatus::badDayOfWeek;
    } else {
        change.kind = take(u'J') ? Change::dayWithoutLeap : Change::dayOfYear;
        if (!takeNumber(change.day) || change.day > 365 || (change.kind == Change::dayWithoutLeap && change.day < 1))
            return ZoneStatus::badText;
    }
    return take(u'/') ? takeTime(change.minutes) : ZoneStatus::ok;
}

ZoneStatus ZoneParser::parse(Zone& zone)
{
    if (!takeName())
        return ZoneStatus::badText;
    if (const ZoneStatus status = takeTime(zone.offset); status != ZoneStatus::ok)
        return status;
    if (m_rest.empty())
        return ZoneStatus::ok;

    zone.hasSummer = true;
    zone.summerOffset = zone.offset - 60;
    if (!takeName())
        return ZoneStatus::badText;
    if (!m_rest.starts_with(u',')) {
        if (const ZoneStatus status = takeTime(zone.summerOffset); status != ZoneStatus::ok)
            return status;
    }
    for (Change* change : {&zone.start, &zone.end}) {
        if (const ZoneStatus status = takeChange(*change); status != ZoneStatus::ok)
            return status;
    }
    return m_rest.empty() ? ZoneStatus::ok : ZoneStatus::badText;
}

// In local time.
static std::chrono::sys_time<std::chrono::minutes> momentOf(const Change& change, int yearNumber)
{
    using namespace std::chrono;
    const year inYear(yearNumber);
    sys_days date;
    switch (change.kind) {
    case Change::weekdayOfMonth: {
        auto inMonth = inYear / change.month;
        const weekday wanted(static_cast<unsigned>(change.day));
        date = change.week == 5 ? sys_days(inMonth / wanted[last])
                                : sys_days(inMonth / wanted[static_cast<unsigned>(change.week)]);
        break;
    }
    case Change::dayWithoutLeap: // 60 is always 1 March
        date = sys_days(inYear / 1 / 1) + days(change.day - 1 + (inYear.is_leap() && change.day >= 60));
        break;
    case Change::dayOfYear:
        date = sys_days(inYear / 1 / 1) + days(change.day);
        break;
    }
    return date + minutes(change.minutes);
}

ZoneStatus utcOffset(std::u16string_view text, Date date, TimeOfDay time, std::int32_t& minutes, ClockKind toldBy)
{
    Zone zone;
    if (const ZoneStatus status = ZoneParser(text).parse(zone); status != ZoneStatus::ok)
        return status;
    std::optional<std::chrono::sys_days> day = toDays(date);
    if (date.year < 1 || date.year > 9999)
        return ZoneStatus::badYear;
    if (!day)
        return ZoneStatus::badMonth;

    bool isSummer = false;
    if (zone.hasSummer) {
        // The hour that is left out in spring counts as summer, and so does the first of the two equal ones in autumn.
        auto now = *day + std::chrono::hours(time.hour) + std::chrono::minutes(time.minute);
        auto start = momentOf(zone.start, date.year);
        auto end = momentOf(zone.end, date.year);
        if (toldBy == ClockKind::utc) {
            start += std::chrono::minutes(zone.offset);
            end += std::chrono::minutes(zone.summerOffset);
        }
        isSummer = start < end ? now >= start && now < end : now >= start || now < end; // south of the equator
    }
    minutes = isSummer ? zone.summerOffset : zone.offset;
    return ZoneStatus::ok;
}

} // namespace plat

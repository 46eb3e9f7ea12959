#include "query/drivers/QESQLite.h"

#include "ktlib/base/KTPlainOrder.h"
#include "ktlib/base/KTText.h"
#include "platform/files/Text.h"
#include "query/drivers/QEValues.h"

#include <unordered_set>

// --- Texts

static std::string_view bytesOf(sqlite3_value* value, bool isText = true)
{
    const void* bytes = isText ? sqlite3_value_text(value) : sqlite3_value_blob(value);
    if (isText && !bytes) // No caller gives a null.
        throw std::bad_alloc();
    return {static_cast<const char*>(bytes), static_cast<std::size_t>(sqlite3_value_bytes(value))};
}

// SQLite's text in UTF-16, without allocation when it is short and plain.
class WideText {
public:
    explicit WideText(std::string_view text)
    {
        if (text.size() <= m_short.size()) {
            unsigned char all = 0;
            for (std::size_t i = 0; i < text.size(); ++i) {
                all |= static_cast<unsigned char>(text[i]);
                m_short[i] = static_cast<unsigned char>(text[i]);
            }
            if (all < 0x80) {
                m_text = {m_short.data(), text.size()};
                return;
            }
        }
        m_long = plat::fromUtf8(text);
        m_text = m_long;
    }
    WideText(const WideText&) = delete;
    WideText& operator=(const WideText&) = delete;

    std::u16string_view view() const { return m_text; }

private:
    std::array<char16_t, 128> m_short;
    std::u16string m_long;
    std::u16string_view m_text;
};

// The engine removes blanks from the end of each text that it reads.
static std::string_view withoutEndBlanks(std::string_view text)
{
    while (text.ends_with(' '))
        text.remove_suffix(1);
    return text;
}

[[gnu::noinline]] static int compareConverted(std::string_view a, std::string_view b, KTCase letterCase)
{
    if (QESQLiteCall::isThisThreadCancelled())
        return 0;
    return (letterCase == KTCase::exact ? StrCmp : StrCmpI)(WideText(a).view(), WideText(b).view(), 0);
}

// A sort mostly compares texts that are the same, or that ASCII characters tell apart. Only others are converted.
template <KTCase letterCase>
static int collate(void*, int sizeA, const void* bytesA, int sizeB, const void* bytesB)
try {
    std::string_view a(static_cast<const char*>(bytesA), static_cast<std::size_t>(sizeA));
    std::string_view b(static_cast<const char*>(bytesB), static_cast<std::size_t>(sizeB));
    if (a == b)
        return 0;
    a = withoutEndBlanks(a);
    b = withoutEndBlanks(b);
    const std::optional<std::int16_t> order = ComparePlainUtf8(a, b, letterCase);
    return order ? *order : compareConverted(a, b, letterCase);
} catch (const std::bad_alloc&) { // No exception may pass through SQLite.
    QESQLiteCall::noteMissingMemory();
    return 0;
}

// Texts that differ only in case have the same order in UTF-8 and UTF-16.
template <int sign>
static int collateExtremes(void* data, int sizeA, const void* bytesA, int sizeB, const void* bytesB)
{
    if (const int order = collate<KTCase::ignore>(data, sizeA, bytesA, sizeB, bytesB); order != 0)
        return order;
    const std::string_view a(static_cast<const char*>(bytesA), static_cast<std::size_t>(sizeA));
    const std::string_view b(static_cast<const char*>(bytesB), static_cast<std::size_t>(sizeB));
    return sign * withoutEndBlanks(a).compare(withoutEndBlanks(b));
}

// --- Dates and times

// A number such as 20270301, which a column of days or moments makes of that text. The seconds since 1970 at which a
// quarter of an hour begins end in 00, so they can't be meant. Other moments must lie within two centuries, whose
// digits are seconds of a single month.
static KTDate readDigitsOfDay(double number, QEType type)
{
    const double first = type == QEType::date ? 1000'01'01 : 1900'01'01;
    const double last = type == QEType::date ? 9999'12'31 : 2100'12'31;
    if (!(number >= first && number <= last) || number != std::trunc(number))
        return noDate;
    const auto digits = static_cast<std::int32_t>(number);
    return YearMonthDayToDate(digits / 10000, digits / 100 % 100, digits % 100);
}

// 20270301143000, which a column of date-times makes of such a text. As milliseconds it would lie centuries ahead.
static std::optional<QEMoment> readDigitsOfMoment(double number)
{
    constexpr double first = 1900'01'01'00'00'00, last = 2100'12'31'23'59'59;
    if (!(number >= first && number <= last) || number != std::trunc(number))
        return {};
    const auto digits = static_cast<std::int64_t>(number);
    const std::int64_t day = digits / 1'000'000;
    const auto time = static_cast<std::int32_t>(digits % 1'000'000);
    const QEMoment moment {.date = readDigitsOfDay(static_cast<double>(day), QEType::dateTime),
        .time = HourMinuteSecondToTime(time / 10000, time / 100 % 100, time % 100)};
    return moment.date != noDate && moment.time != noTime ? std::optional(moment) : std::nullopt;
}

static constexpr double earliestSecond = -62135596800, latestSecond = 253402300800; // of the years 1 to 9999

// JavaScript counts milliseconds since 1970, others seconds. Where a number can mean both, days near 1970, such as
// birthdays, are whole quarter-hours as milliseconds. Those of the far future, such as 9999-12-31, aren't.
static bool countsMilliseconds(double number)
{
    constexpr double latestPlainSecond = 1e10; // in the year 2286
    constexpr double quarterHour = 15 * 60 * 1000;
    return number < earliestSecond || number >= latestSecond
        || (std::abs(number) >= latestPlainSecond && std::fmod(number, quarterHour) == 0);
}

std::optional<QEMoment> QESQLiteMoment(double number, QEType type)
{
    if (const KTDate day = type == QEType::time ? noDate : readDigitsOfDay(number, type); day != noDate)
        return QEMoment {.date = day, .time = type == QEType::date ? noTime : 0};
    if (std::optional<QEMoment> moment = readDigitsOfMoment(number)) {
        if (type == QEType::date)
            return QEMoment {.date = moment->date};
        if (type == QEType::time)
            moment->date = noDate;
        return moment;
    }

    static constexpr double lastJulianDay = 5373484.5; // as SQLite's own functions tell it from seconds
    static constexpr KTDate firstOf1970 = oleOrigin + 25569;
    static constexpr KTDate firstOfYear1 = firstOf1970 - 719162;

    double days = 0; // since the beginning of day number 0
    if (number >= 0 && number < lastJulianDay) {
        days = number - 0.5; // Julian days begin at noon
    } else {
        const double seconds = countsMilliseconds(number) ? number / 1000 : number;
        if (!(seconds >= earliestSecond && seconds < latestSecond))
            return {};
        days = firstOf1970 + seconds / secondsPerDay;
    }

    QEMoment moment;
    moment.date = static_cast<KTDate>(std::floor(days));
    // A day number is precise to milliseconds only.
    const double milliseconds = std::round((days - std::floor(days)) * secondsPerDay * 1000);
    moment.time = static_cast<KTTime>(milliseconds / 1000);
    moment.nanoseconds = static_cast<std::uint32_t>(std::fmod(milliseconds, 1000)) * 1'000'000;
    DateTime_normalize(moment.date, moment.time);
    if (type == QEType::time)
        moment.date = noDate;
    else if (moment.date < firstOfYear1)
        return {};
    if (type == QEType::date)
        return QEMoment {.date = moment.date};
    return moment;
}

template <QEType type>
static void normalizeMoment(sqlite3_context* context, int, sqlite3_value** arguments)
{
    sqlite3_value* value = arguments[0];
    std::optional<QEMoment> moment;
    switch (sqlite3_value_type(value)) {
    case SQLITE_TEXT:
        moment = QEReadMoment(bytesOf(value), type);
        break;
    case SQLITE_INTEGER:
    case SQLITE_FLOAT:
        moment = QESQLiteMoment(sqlite3_value_double(value), type);
        break;
    }
    if (!moment)
        return; // which gives null
    std::string text = QEWriteMoment(*moment);
    sqlite3_result_text(context, text.data(), static_cast<int>(text.size()), SQLITE_TRANSIENT);
}

// --- Numbers and flags

static bool isNumber(sqlite3_value* value)
{
    const int type = sqlite3_value_numeric_type(value);
    return type == SQLITE_INTEGER || type == SQLITE_FLOAT;
}

// No result means null.
static void normalizeNumber(sqlite3_context* context, int, sqlite3_value** arguments)
{
    if (isNumber(arguments[0]))
        sqlite3_result_value(context, arguments[0]);
}

static void normalizeFlag(sqlite3_context* context, int, sqlite3_value** arguments)
{
    std::optional<bool> flag;
    if (isNumber(arguments[0]))
        flag = sqlite3_value_double(arguments[0]) != 0;
    else if (sqlite3_value_type(arguments[0]) == SQLITE_TEXT)
        flag = QEReadFlag(bytesOf(arguments[0]));
    if (flag)
        sqlite3_result_int(context, *flag);
}

// A text in the form in which numbers of 64 bits without a sign are kept.
static void normalizeUnsigned(sqlite3_context* context, int count, sqlite3_value** arguments)
{
    if (sqlite3_value_type(arguments[0]) == SQLITE_TEXT) {
        const std::optional<plat::Decimal> number = QEReadDecimal(bytesOf(arguments[0]));
        const bool isWhole = number && number->high == 0 && number->scale == 0 && !number->sign;
        if (isWhole && !std::in_range<std::int64_t>(number->low)) {
            const std::string digits = QESQLiteWholeDigits(number->low);
            return sqlite3_result_text(context, digits.data(), static_cast<int>(digits.size()), SQLITE_TRANSIENT);
        }
    }
    normalizeNumber(context, count, arguments);
}

// --- SQLite's own functions of texts take quadratic time, and no cancel ends them before they are done. These take
// linear time.

static std::size_t findBytes(std::string_view text, std::string_view wanted, std::size_t start)
{
    if (wanted.empty())
        return start;
    if (text.size() - start < wanted.size())
        return text.npos; // an empty text has no bytes to point to
    const void* found = memmem(text.data() + start, text.size() - start, wanted.data(), wanted.size());
    return found ? static_cast<const char*>(found) - text.data() : text.npos;
}

static bool continuesCharacter(char byte) { return (byte & 0xC0) == 0x80; }

// Returns true if there is nothing to compute: a null gives null, and a cancelled statement ends.
static bool isSettled(sqlite3_context* context, std::span<sqlite3_value*> arguments)
{
    if (QESQLiteCall::isThisThreadCancelled()) {
        sqlite3_result_error_code(context, SQLITE_INTERRUPT);
        return true;
    }
    return std::ranges::any_of(
        arguments, [](sqlite3_value* value) { return sqlite3_value_type(value) == SQLITE_NULL; });
}

// Counts characters of a text and bytes of a blob, from 1.
static void findPlace(sqlite3_context* context, int, sqlite3_value** arguments)
{
    if (isSettled(context, {arguments, 2}))
        return;
    const bool isText =
        sqlite3_value_type(arguments[0]) != SQLITE_BLOB || sqlite3_value_type(arguments[1]) != SQLITE_BLOB;
    const std::string_view text = bytesOf(arguments[0], isText);
    const std::size_t place = findBytes(text, bytesOf(arguments[1], isText), 0);
    if (place == text.npos)
        return sqlite3_result_int(context, 0);
    const std::ptrdiff_t skipped = isText ? std::ranges::count_if(text.substr(0, place), continuesCharacter) : 0;
    sqlite3_result_int64(context, static_cast<std::int64_t>(place) - skipped + 1);
}

static void replaceAll(sqlite3_context* context, int, sqlite3_value** arguments)
{
    if (isSettled(context, {arguments, 3}))
        return;
    const std::string_view text = bytesOf(arguments[0]);
    const std::string_view wanted = bytesOf(arguments[1]);
    const std::string_view other = bytesOf(arguments[2]);
    if (wanted.empty())
        return sqlite3_result_value(context, arguments[0]);
    const auto longest =
        static_cast<std::size_t>(sqlite3_limit(sqlite3_context_db_handle(context), SQLITE_LIMIT_LENGTH, -1));
    std::string result;
    std::size_t start = 0;
    for (std::size_t place; (place = findBytes(text, wanted, start)) != text.npos; start = place + wanted.size()) {
        result.append(text, start, place - start).append(other);
        if (result.size() > longest)
            return sqlite3_result_error_toobig(context);
    }
    result.append(text, start);
    sqlite3_result_text64(context, result.data(), result.size(), SQLITE_TRANSIENT, SQLITE_UTF8);
}

// Removes all characters of the second text from the ends of the first.
template <bool atStart, bool atEnd>
static void trimCharacters(sqlite3_context* context, int, sqlite3_value** arguments)
{
    if (isSettled(context, {arguments, 2}))
        return;
    std::string_view text = bytesOf(arguments[0]);
    const std::string_view list = bytesOf(arguments[1]);
    auto lengthOfFirst = [](std::string_view from) {
        return std::find_if_not(from.begin() + 1, from.end(), continuesCharacter) - from.begin();
    };
    std::unordered_set<std::string_view> characters;
    for (std::size_t place = 0; place < list.size(); place += lengthOfFirst(list.substr(place)))
        characters.insert(list.substr(place, lengthOfFirst(list.substr(place))));
    while (atStart && !text.empty() && characters.contains(text.substr(0, lengthOfFirst(text))))
        text.remove_prefix(lengthOfFirst(text));
    while (atEnd && !text.empty()) {
        std::size_t last = text.size() - 1;
        while (last > 0 && continuesCharacter(text[last]))
            --last;
        if (!characters.contains(text.substr(last)))
            break;
        text.remove_suffix(text.size() - last);
    }
    sqlite3_result_text64(context, text.data(), text.size(), SQLITE_TRANSIENT, SQLITE_UTF8);
}

// --- Patterns and beginnings

// The time grows with the product of both lengths.
template <bool (*matches)(std::u16string_view, std::u16string_view, KTCase), KTCase letterCase>
static void matchText(sqlite3_context* context, int, sqlite3_value** arguments)
{
    constexpr std::size_t greatestProduct = 10'000'000'000;
    if (isSettled(context, {arguments, 2}))
        return;
    const std::string_view text = withoutEndBlanks(bytesOf(arguments[0]));
    const std::string_view wanted = bytesOf(arguments[1]);
    if (text.size() * wanted.size() > greatestProduct)
        return sqlite3_result_error_toobig(context);
    const WideText wideText(text);
    const WideText wideWanted(wanted);
    sqlite3_result_int(context, matches(wideText.view(), wideWanted.view(), letterCase));
}

// --- Deviations and variances

// The mean and the sum of squared distances from it, brought up to date with each value.
struct Spread {
    std::int64_t count;
    double mean;
    double squares;
};

static void addToSpread(sqlite3_context* context, int, sqlite3_value** arguments)
{
    auto* spread = static_cast<Spread*>(sqlite3_aggregate_context(context, sizeof(Spread)));
    if (!spread || sqlite3_value_numeric_type(arguments[0]) == SQLITE_NULL)
        return;
    const double value = sqlite3_value_double(arguments[0]);
    const double distance = value - spread->mean;
    spread->mean += distance / static_cast<double>(++spread->count);
    spread->squares += distance * (value - spread->mean);
}

template <bool isSample, bool isDeviation>
static void finishSpread(sqlite3_context* context)
{
    const auto* spread = static_cast<const Spread*>(sqlite3_aggregate_context(context, 0));
    const std::int64_t divisor = spread ? spread->count - isSample : 0;
    if (divisor <= 0)
        return; // which gives null
    const double variance = spread->squares / static_cast<double>(divisor);
    sqlite3_result_double(context, isDeviation ? std::sqrt(variance) : variance);
}

// --- The first row of a group

// A plain column has the value of any row: with MIN or MAX, that of the row with this value.
static void keepFirst(sqlite3_context* context, int, sqlite3_value** arguments)
{
    auto** first = static_cast<sqlite3_value**>(sqlite3_aggregate_context(context, sizeof(sqlite3_value*)));
    if (first && !*first && !(*first = sqlite3_value_dup(arguments[0])))
        sqlite3_result_error_nomem(context);
}

static void finishFirst(sqlite3_context* context)
{
    auto* const* first = static_cast<sqlite3_value**>(sqlite3_aggregate_context(context, 0));
    if (!first || !*first)
        return;
    sqlite3_result_value(context, *first);
    sqlite3_value_free(*first);
}

// --- All of them

namespace {

struct Function {
    const char* name;
    int argumentCount;
    void (*call)(sqlite3_context*, int, sqlite3_value**);
};

} // namespace

// No exception may pass through SQLite.
static void callFunction(sqlite3_context* context, int count, sqlite3_value** arguments)
{
    try {
        static_cast<const Function*>(sqlite3_user_data(context))->call(context, count, arguments);
    } catch (const std::bad_alloc&) {
        sqlite3_result_error_nomem(context);
    }
}

int QESQLiteAddFunctions(sqlite3* database)
{
    static constexpr int flags = SQLITE_UTF8 | SQLITE_DETERMINISTIC | SQLITE_INNOCUOUS;
    static constexpr struct {
        const char* name;
        int (*compare)(void*, int, const void*, int, const void*);
    } collations[] = {
        {QESQLiteExactCollation, collate<KTCase::exact>},
        {QESQLiteCaselessCollation, collate<KTCase::ignore>},
        {QESQLiteMinimumCollation, collateExtremes<1>},
        {QESQLiteMaximumCollation, collateExtremes<-1>},
    };
    static constexpr Function functions[] = {
        {"kt_date", 1, normalizeMoment<QEType::date>},
        {"kt_time", 1, normalizeMoment<QEType::time>},
        {"kt_datetime", 1, normalizeMoment<QEType::dateTime>},
        {"kt_number", 1, normalizeNumber},
        {"kt_flag", 1, normalizeFlag},
        {"kt_unsigned", 1, normalizeUnsigned},
        {"kt_like", 2, matchText<MatchStringPattern, KTCase::exact>},
        {"kt_like_nocase", 2, matchText<MatchStringPattern, KTCase::ignore>},
        {"kt_starts", 2, matchText<StringStartsWith, KTCase::exact>},
        {"kt_starts_nocase", 2, matchText<StringStartsWith, KTCase::ignore>},
        {"instr", 2, findPlace},
        {"replace", 3, replaceAll},
        {"trim", 2, trimCharacters<true, true>},
        {"ltrim", 2, trimCharacters<true, false>},
        {"rtrim", 2, trimCharacters<false, true>},
    };
    static constexpr struct {
        const char* name;
        void (*add)(sqlite3_context*, int, sqlite3_value**);
        void (*finish)(sqlite3_context*);
    } aggregates[] = {
        {"STDDEV_SAMP", addToSpread, finishSpread<true, true>},
        {"STDDEV_POP", addToSpread, finishSpread<false, true>},
        {"VAR_SAMP", addToSpread, finishSpread<true, false>},
        {"VAR_POP", addToSpread, finishSpread<false, false>},
        {"kt_first", keepFirst, finishFirst},
    };

    int result = SQLITE_OK;
    for (const auto& [name, compare] : collations)
        result |= sqlite3_create_collation_v2(database, name, SQLITE_UTF8, nullptr, compare, nullptr);
    for (const Function& function : functions)
        result |= sqlite3_create_function_v2(database, function.name, function.argumentCount, flags,
            const_cast<Function*>(&function), callFunction, nullptr, nullptr, nullptr);
    for (const auto& [name, add, finish] : aggregates)
        result |= sqlite3_create_function_v2(database, name, 1, flags, nullptr, nullptr, add, finish, nullptr);
    return result;
}

// Formats from the pictures in which locales give their dates and times.
#include "ktlib/locale/KTLocale.h"
#include "values/RDFieldFormatInstance.h"

static bool isQuote(char16_t unit) { return unit == u'\'' || unit == u'"'; }

// --- Times

// Returns the text before the next letter of a time pattern, without the quotes around literals. Either quote closes
// one.
static KTString takeSeparator(std::u16string_view& picture)
{
    KTString separator;
    bool isQuoted = false;
    for (; !picture.empty(); picture.remove_prefix(1)) {
        if (isQuote(picture[0]))
            isQuoted = !isQuoted;
        else if (!isQuoted && std::u16string_view(u"smthH").find(picture[0]) != picture.npos)
            break;
        else
            separator += picture[0];
    }
    return separator;
}

// Steps over a letter; true when it was doubled, which asks for a leading zero.
static bool takeLetter(std::u16string_view& picture, std::u16string_view letters)
{
    picture.remove_prefix(1);
    const bool isDoubled = !picture.empty() && letters.find(picture[0]) != letters.npos;
    picture.remove_prefix(isDoubled ? 1 : 0);
    return isDoubled;
}

bool RDTimeFieldFormatInstance::setFromTimePicture(std::u16string_view picture)
{
    secondType = vxNumericNoSecond;
    if (picture.empty() || std::u16string_view(u"hHmst").find(picture[0]) == picture.npos)
        return false;
    const bool hasMarker = picture[0] == u't';
    if (hasMarker) {
        amPmType = vxAmPmBefore;
        takeLetter(picture, u"t");
    }
    while (!picture.empty()) {
        switch (picture[0]) {
        case u'h':
        case u'H':
            timeBase = picture[0] == u'h' ? vx12Hour : vx24Hour;
            hourType = takeLetter(picture, u"hH") ? vxNumericHour : vxNumericHourNoLeadingZero;
            hourMinuteSeparator = takeSeparator(picture);
            break;
        case u'm':
            minuteType = takeLetter(picture, u"m") ? vxNumericMinute : vxNumericMinuteNoLeadingZero;
            minuteSecondSeparator = takeSeparator(picture);
            break;
        case u's':
            secondType = takeLetter(picture, u"s") ? vxNumericSecond : vxNumericSecondNoLeadingZero;
            break;
        case u't':
            if (hasMarker)
                return false;
            amPmType = vxAmPmAfter;
            takeLetter(picture, u"t");
            return picture.empty();
        case u' ':
            picture.remove_prefix(1);
            break;
        default:
            return false;
        }
    }
    return true;
}

// --- Dates

namespace {

enum class Part { literal, dayOfWeek, era, day, month, year };

struct Token {
    Part part;
    int type = 0; // the value of the property that says how the part is written
    std::u16string text; // of a literal
};

bool isElement(const Token& token) { return token.part >= Part::day; }

} // namespace

static Token makeToken(char16_t letter, int count, bool hasEras)
{
    switch (letter) {
    case u'd':
        return count <= 2 ? Token {Part::day, count - 1} : Token {Part::dayOfWeek, count == 3 ? 0 : 1};
    case u'M':
        return {Part::month, std::min(count, 4) - 1};
    case u'y':
        return {Part::year, count > 2 || (count == 2 && hasEras) ? vxLongYear : vxShortYear};
    default:
        return {Part::era, count <= 2 ? vxShortEra : vxLongEra};
    }
}

static std::vector<Token> splitPattern(std::u16string_view pattern, bool hasEras)
{
    constexpr std::u16string_view letters = u"dMyg";
    std::vector<Token> tokens;
    std::u16string literal;
    auto endLiteral = [&] {
        if (!literal.empty())
            tokens.push_back({Part::literal, 0, std::exchange(literal, {})});
    };
    while (!pattern.empty()) {
        const char16_t unit = pattern[0];
        if (isQuote(unit)) {
            const std::size_t end = std::min(pattern.find(unit, 1), pattern.size());
            literal += pattern.substr(1, end - 1);
            pattern.remove_prefix(std::min(end + 1, pattern.size()));
        } else if (letters.find(unit) == letters.npos) {
            literal += unit;
            pattern.remove_prefix(1);
        } else {
            endLiteral();
            const std::size_t count = std::min(pattern.find_first_not_of(unit), pattern.size());
            tokens.push_back(makeToken(unit, static_cast<int>(count), hasEras));
            pattern.remove_prefix(count);
            if (unit == u'g' && pattern.starts_with(u" y"))
                pattern.remove_prefix(1);
        }
    }
    endLiteral();
    return tokens;
}

// Removes a pair of brackets directly around the token.
static RDDayEnclosure takeEnclosure(std::vector<Token>& tokens, std::size_t index)
{
    constexpr std::pair<char16_t, char16_t> brackets[] = {
        {u'(', u')'}, {0xFF08, 0xFF09}, {u'[', u']'}, {0xFF3B, 0xFF3D}};
    if (index == 0 || index + 1 == tokens.size())
        return RDDayEnclosure::none;
    std::u16string& before = tokens[index - 1].text; // empty for other tokens than literals
    std::u16string& after = tokens[index + 1].text;
    if (before.empty() || after.empty())
        return RDDayEnclosure::none;
    auto found = std::ranges::find(brackets, std::pair(before.back(), after.front()));
    if (found == std::end(brackets))
        return RDDayEnclosure::none;
    before.pop_back();
    after.erase(0, 1);
    return static_cast<RDDayEnclosure>(found - brackets + 1);
}

// The day of the week leaves the pattern with all that is on its far side.
static void takeDayOfWeek(RDDateFieldFormatInstance& format, std::vector<Token>& tokens)
{
    auto day = std::ranges::find(tokens, Part::dayOfWeek, &Token::part);
    if (day == tokens.end())
        return;
    format.dayOfWeekType = static_cast<VXLeadingDayType>(day->type);
    format.dayOfWeekEnclosure = takeEnclosure(tokens, static_cast<std::size_t>(day - tokens.begin()));
    if (std::any_of(tokens.begin(), day, isElement)) {
        format.dayOfWeekPosition = vxTrailingDayOfWeek;
        tokens.erase(day, tokens.end());
        if (tokens.back().part == Part::literal) {
            format.dayOfWeekSeparator = tokens.back().text;
            tokens.pop_back();
        }
    } else {
        tokens.erase(tokens.begin(), day + 1);
        if (!tokens.empty() && tokens.front().part == Part::literal) {
            format.dayOfWeekSeparator = tokens.front().text;
            tokens.erase(tokens.begin());
        }
    }
}

void RDDateFieldFormatInstance::initialiseFromLocalePattern(std::u16string_view pattern, VXDateCalendarType calendar)
{
    auto type = static_cast<KTCalendarType>(calendar);
    *this = {
        .windowsDefaultType = windowsDefaultType,
        .yearType = vxNoYear,
        .monthType = vxNoMonth,
        .dayType = vxNoDay,
        .firstSeparator = {},
        .secondSeparator = {},
        .calendarType = KTIsCalendarTypeAvailable(type) ? calendar : vxGregorianCalendar,
    };
    std::vector<Token> tokens = splitPattern(pattern, KTIsEraCalendar(type));
    takeDayOfWeek(*this, tokens);
    if (auto era = std::ranges::find(tokens, Part::era, &Token::part); era != tokens.end()) {
        eraType = static_cast<VXDateEraType>(era->type);
        tokens.erase(era);
    }

    auto next = tokens.begin();
    auto takeLiteral = [&](KTString& separator) {
        if (next != tokens.end() && next->part == Part::literal)
            separator = (next++)->text;
    };
    auto takeElement = [&](bool isFirst) {
        if (next == tokens.end() || !isElement(*next))
            return;
        if (next->part == Part::day)
            dayType = static_cast<VXDayType>(next->type);
        else if (next->part == Part::month)
            monthType = static_cast<VXMonthType>(next->type);
        else
            yearType = static_cast<VXYearType>(next->type);
        if (isFirst)
            dateOrder = next->part == Part::day ? vxDayMonthYear
                : next->part == Part::month     ? vxMonthDayYear
                                                : vxYearMonthDay;
        ++next;
    };
    takeLiteral(prefixSeparator);
    takeElement(true);
    takeLiteral(firstSeparator);
    takeElement(false);
    takeLiteral(secondSeparator);
    takeElement(false);
    takeLiteral(suffixSeparator);
}

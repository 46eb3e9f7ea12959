/*
 * Writes numbers, dates and times the way a picture asks, and works out how long texts from date
 * and time pictures can get. A number picture is checked as a whole before anything is appended;
 * surplus digits are then put in front, and the rest fill its places from the left. Date and time
 * pictures are cut up by takeToken(), which formatting, the search for a day and the length share,
 * so they agree on what is valid.
 */
#include "formulas/texts/FLFormatPictures.h"

#include "values/PFDateParts.h"

// --- Numbers

static bool isValidNumberPicture(std::u16string_view picture)
{
    // A comma needs a place before it and no point yet, so "#,##0.00" passes while ",0" and
    // "0.0,0" don't. A second point fails too, and so does a picture without a place.
    bool hasPlace = false, hasPoint = false;
    for (const char16_t unit : picture) {
        if (unit == u'#' || unit == u'0')
            hasPlace = true;
        else if (unit == u'.' && !hasPoint)
            hasPoint = true;
        else if (unit != u',' || !hasPlace || hasPoint)
            return false;
    }
    return hasPlace;
}

static char16_t digitFor(char16_t place, char16_t digit) { return place == u'0' && digit == u' ' ? u'0' : digit; }

// How many digits stand between the first two separators, or behind the only one.
static std::size_t sizeOfGroups(std::u16string_view wholePicture)
{
    // Without a comma, npos + 1 wraps to 0. For "#,##0" start is 2 and the result 5 - 2 = 3.
    const std::size_t start = wholePicture.find(u',') + 1;
    return start == 0 ? 0 : std::min(wholePicture.find(u',', start), wholePicture.size()) - start;
}

// In "#,0", which other languages have, the separator only asks for groups of thousands. Returns such a picture with
// the separators at their places, for that many digits.
static std::u16string placeSeparators(std::u16string_view wholePicture, std::size_t digitCount)
{
    constexpr std::size_t thousand = 3;
    std::u16string picture(wholePicture);
    const std::size_t groupSize = sizeOfGroups(wholePicture);
    if (std::ranges::count(wholePicture, u',') != 1 || groupSize == 0 || groupSize >= thousand)
        return picture;
    std::erase(picture, u',');
    picture.insert(0, std::max(digitCount, picture.size()) - picture.size(), u'#');
    // Going from the right keeps the places still to come valid. "#,0" with 7 digits first grows
    // to "######0" and ends as "#,###,##0".
    for (std::size_t place = picture.size(); place > thousand;)
        picture.insert(place -= thousand, 1, u',');
    return picture;
}

bool formatNumberPicture(
    KTString& text, std::u16string_view picture, std::u16string_view digits, const FLPictureSymbols& symbols)
{
    if (!isValidNumberPicture(picture))
        return false;
    if (digits.find_first_of(u"0123456789.") != 0) { // a text that represents zero
        text += symbols.leading;
        text += digits;
        return true;
    }
    // "1.5e+10" is split into whole "1", decimals "5" and exponent "e+10". The calls of min() turn
    // a missing point or exponent into an empty part, where substr() would throw.
    const std::u16string_view exponent = digits.substr(std::min(digits.find(u'e'), digits.size()));
    digits.remove_suffix(exponent.size());
    std::u16string_view whole = digits.substr(0, digits.find(u'.'));
    const std::u16string_view decimals = digits.substr(std::min(whole.size() + 1, digits.size()));
    const std::size_t point = std::min(picture.find(u'.'), picture.size());
    const std::u16string_view decimalPicture = picture.substr(std::min(point + 1, picture.size()));
    const std::u16string separated = placeSeparators(picture.substr(0, point), whole.size());
    std::u16string_view wholePicture = separated;

    bool hasBegun = false;
    // The leading symbol waits for the first character that isn't a blank, so -5 in "###" becomes
    // two blanks and "-5".
    auto addDigit = [&](char16_t digit) {
        if (!hasBegun && digit != u' ') {
            text += symbols.leading;
            hasBegun = true;
        }
        text += digit;
    };
    auto takeDigit = [&] {
        const char16_t digit = whole[0];
        whole.remove_prefix(1);
        return digit;
    };

    // Digits without a place are put in front; places without a digit hold blanks.
    auto places = wholePicture.size() - static_cast<std::size_t>(std::ranges::count(wholePicture, u','));
    const std::size_t groupSize = sizeOfGroups(wholePicture);
    // For 1234567 in "#,##0" there are 4 places. Taking 1 leaves 6 - 4 + 1 = 3 digits before the
    // picture's comma, a multiple of the group size, so a separator follows; after 2 and 3 there
    // are 2 and 1 left. The picture then takes 4567, which gives "1,234,567".
    while (whole.size() > places) {
        addDigit(takeDigit());
        const std::size_t left = whole.size() - places + wholePicture.find(u','); // digits before the first separator
        if (groupSize > 0 && left % groupSize == 0)
            text += symbols.thousands;
    }
    for (; !wholePicture.empty(); wholePicture.remove_prefix(1)) {
        if (wholePicture.front() != u',') {
            // 42 in "0,000" becomes "0,042". In "#,##0" it gets two blanks in front, and the comma
            // between them is dropped without a blank of its own.
            addDigit(digitFor(wholePicture.front(), places > whole.size() ? u' ' : takeDigit()));
            --places;
        } else if (hasBegun && exponent.empty()) {
            text += symbols.thousands;
        }
    }
    // No whole digit was written, as for ".5" in "#.00", but the leading symbol must still come
    // before the point.
    if (!hasBegun)
        text += symbols.leading;

    if (!decimalPicture.empty())
        text += symbols.decimal;
    // Surplus decimals are cut, not rounded, so callers must have rounded the digits to the places
    // of the picture.
    for (std::size_t i = 0; i < decimalPicture.size(); ++i)
        text += digitFor(decimalPicture[i], i < decimals.size() ? decimals[i] : u' ');
    if (!exponent.empty()) {
        // Blanks from "#" places would separate the digits from the exponent.
        text.trimRight();
        text += exponent;
    }
    return true;
}

// --- Dates and times

namespace {

struct Token {
    char16_t letter; // 0: literal text
    int count = 0; // of the letter
    std::u16string_view text;
};

struct Letter {
    char16_t letter;
    FLPictureParts part;
    int most; // the maximum number of repetitions
};

} // namespace

static constexpr Letter letters[] = {
    {u'y', FLPictureParts::date, 4}, // two or four
    {u'M', FLPictureParts::date, 4},
    {u'd', FLPictureParts::date, 4},
    {u'h', FLPictureParts::time, 2},
    {u'H', FLPictureParts::time, 2},
    {u'm', FLPictureParts::time, 2},
    {u's', FLPictureParts::time, 2},
    {u't', FLPictureParts::time, 2},
};

static const Letter* findLetter(char16_t unit, FLPictureParts parts)
{
    auto found = std::ranges::find(letters, unit, &Letter::letter);
    const bool isAsked = found != std::end(letters) && (parts == FLPictureParts::both || parts == found->part);
    return isAsked ? found : nullptr;
}

static bool isQuote(char16_t unit) { return unit == u'"' || unit == u'\''; }

// Takes the next part off a picture that isn't empty. None when it isn't valid.
static std::optional<Token> takeToken(std::u16string_view& picture, FLPictureParts parts)
{
    const char16_t first = picture[0];
    if (isQuote(first)) {
        const std::size_t end = picture.find(first, 1);
        if (end == picture.npos)
            return std::nullopt;
        // The token's text is a view into the picture and lives no longer than the picture's
        // characters.
        Token token {0, 0, picture.substr(1, end - 1)};
        picture.remove_prefix(end + 1);
        return token;
    }
    std::size_t size = 1;
    if (const Letter* letter = findLetter(first, parts)) {
        size = std::min(picture.find_first_not_of(first), picture.size());
        picture.remove_prefix(size);
        // "yyy" and "ddddd" make the whole picture invalid instead of being split into shorter
        // runs.
        if (size > static_cast<std::size_t>(letter->most) || (first == u'y' && size % 2 != 0))
            return std::nullopt;
        return Token {first, static_cast<int>(size)};
    }
    // The first character is taken without a test, so a literal token is never empty and the loops
    // of the callers come to an end.
    while (size < picture.size() && !isQuote(picture[size]) && !findLetter(picture[size], parts))
        ++size;
    Token token {0, 0, picture.substr(0, size)};
    picture.remove_prefix(size);
    return token;
}

// The casts number M to MMMM from 0 to 3, d and dd as 0 and 1, and ddd and dddd as 0 and 1 again,
// so the enumerators must keep this order.
static void appendDatePart(KTString& text, const PFDateParts& date, const Token& token)
{
    if (token.letter == u'y')
        date.appendYear(text, token.count == 2 ? vxShortYear : vxLongYear);
    else if (token.letter == u'M')
        date.appendMonth(text, static_cast<VXMonthType>(token.count - 1));
    else if (token.count <= 2)
        date.appendDay(text, static_cast<VXDayType>(token.count - 1));
    else
        date.appendDayOfWeek(text, static_cast<VXLeadingDayType>(token.count - 3));
}

static void appendTimePart(KTString& text, KTTime time, const Token& token, const FLPictureDesignators& designators)
{
    std::int32_t hour = 0, minute = 0, second = 0;
    TimeToHourMinuteSecond(time, hour, minute, second);
    const std::u16string_view designator = hour < 12 ? designators.am : designators.pm;
    switch (token.letter) {
    case u'h':
        // Hour 0 gives 11 % 12 + 1 = 12, and hour 13 gives 24 % 12 + 1 = 1.
        return appendNumber(text, (hour + 11) % 12 + 1, token.count);
    case u'H':
        return appendNumber(text, hour, token.count);
    case u'm':
        return appendNumber(text, minute, token.count);
    case u's':
        return appendNumber(text, second, token.count);
    default:
        text += token.count == 1 ? designator.substr(0, 1) : designator;
    }
}

static bool showsDay(std::u16string_view picture, FLPictureParts parts)
{
    while (!picture.empty()) {
        const std::optional<Token> token = takeToken(picture, parts);
        if (!token || (token->letter == u'd' && token->count <= 2))
            return token.has_value();
    }
    return false;
}

bool formatDateTimePicture(KTString& text, std::u16string_view picture, FLPictureParts parts, KTDate date, KTTime time,
    const FLPictureDesignators& designators)
{
    const bool isMissing = date == noDate && time == noTime;
    PFDateParts dateParts(date, RDDefaultFieldFormats::getInstance().getLocaleId());
    // Must be known before the first month is written, since in "MMMM d" the day comes after it.
    dateParts.isMonthBesideDay = showsDay(picture, parts);
    while (!picture.empty()) {
        std::optional<Token> token = takeToken(picture, parts);
        // Tokens before the bad one may already be in the text, so callers must not use it after a
        // failure.
        if (!token)
            return false;
        // The loop goes on for a missing value so that a bad picture is still reported.
        if (isMissing)
            continue;
        const Letter* letter = findLetter(token->letter, parts);
        if (!letter)
            text += token->text;
        else if (letter->part == FLPictureParts::date && date != noDate)
            appendDatePart(text, dateParts, *token);
        else if (letter->part == FLPictureParts::time && time != noTime)
            appendTimePart(text, time, *token, designators);
    }
    return true;
}

// Few languages have names that are longer than usual. A result is cut to what is found here.
static std::size_t longestName(std::span<const std::u16string> names, std::size_t usual)
{
    // The names must not be empty, as max() needs an element. The usual length is a lower limit
    // that longer names raise.
    return std::max(usual, std::ranges::max(names, {}, &std::u16string::size).size());
}

static std::size_t longestText(const Token& token, int designatorLength)
{
    const RDDefaultFieldFormats& defaults = RDDefaultFieldFormats::getInstance();
    auto count = static_cast<std::size_t>(token.count);
    switch (token.letter) {
    case u'\0': // literal text
        return token.text.size();
    case u'y':
        return count;
    case u'M':
    case u'd': {
        // A single letter can still need two digits, as for day 31.
        if (count <= 2)
            return 2;
        const RDDateNames& names = defaults.getDateNames(defaults.getLocaleId());
        if (token.letter == u'M')
            return count == 3 ? longestName(names.shortMonths, 11) : longestName(names.months, 25);
        return count == 3 ? longestName(names.shortDays, 18) : longestName(names.days, 14);
    }
    case u't': {
        if (count == 1)
            return 1;
        const RDTimeFieldFormatInstance& time = defaults.getFieldFormatForValueType(RDValueType::time)->time;
        return std::max(
            {static_cast<std::size_t>(designatorLength), time.amString.view().size(), time.pmString.view().size()});
    }
    default:
        return 2;
    }
}

std::uint32_t pictureMaximumLength(std::u16string_view picture, int designatorLength, FLPictureParts parts)
{
    constexpr std::size_t longest = 65534;
    std::size_t length = 0;
    while (!picture.empty()) {
        std::optional<Token> token = takeToken(picture, parts);
        if (!token)
            return longest;
        // "d MMMM yyyy" adds up to 2 + 1 + 25 + 1 + 4 = 33 when no month name is longer than 25.
        length += longestText(*token, designatorLength);
    }
    return static_cast<std::uint32_t>(std::min(length, longest));
}

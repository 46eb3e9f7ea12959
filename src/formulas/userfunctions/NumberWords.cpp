/*
 * Turns a number into English words by way of its decimal text. std::to_chars rounds the number to
 * the wanted places, the digits before the point are spelled in groups of three, and those after
 * it go through one of three forms. Since both parts come from one rounded text, a carry reaches
 * the whole part: 1.999 at two places reads as two. An empty string means no result, as for
 * infinity or NaN.
 */
#include "formulas/userfunctions/NumberWords.h"

#include <charconv>
#include <cstdlib>

static constexpr const char* smallNumbers[] = {"zero", "one", "two", "three", "four", "five", "six", "seven", "eight",
    "nine", "ten", "eleven", "twelve", "thirteen", "fourteen", "fifteen", "sixteen", "seventeen", "eighteen",
    "nineteen"};
static constexpr const char* tens[] = {
    "", "", "twenty", "thirty", "forty", "fifty", "sixty", "seventy", "eighty", "ninety"};
static constexpr const char* groups[] = {"", "thousand", "million", "billion", "trillion", "quadrillion", "quintillion",
    "sextillion", "septillion", "octillion", "nonillion", "decillion"};

static void addWord(std::string& words, std::string_view word)
{
    if (!words.empty())
        words += ' ';
    words += word;
}

// Expects 0 to 999 and adds nothing for 0, so the caller decides what zero means. 345 gives "three
// hundred", then 45 gives "forty-five".
static void spellBelowThousand(std::string& words, int number)
{
    if (number >= 100) {
        addWord(words, smallNumbers[number / 100]);
        addWord(words, "hundred");
        number %= 100;
    }
    if (number >= 20) {
        addWord(words, tens[number / 10]);
        number %= 10;
        // The hyphen goes on directly because addWord would put a space before it.
        if (number > 0)
            words.append("-").append(smallNumbers[number]);
    } else if (number > 0) {
        addWord(words, smallNumbers[number]);
    }
}

// Empty when there are more digits than names.
static std::string spellWhole(std::string_view digits)
{
    // Zeros in front fill the first group: "12345" becomes "012345", read as 12 and 345. A length
    // that divides by three gets none.
    const std::string padded = std::string((3 - digits.size() % 3) % 3, '0').append(digits);
    const std::size_t groupCount = padded.size() / 3;
    if (groupCount > std::size(groups))
        return {};
    std::string words;
    for (std::size_t i = 0; i < groupCount; ++i) {
        const int group = std::atoi(padded.substr(3 * i, 3).c_str());
        // A group of zeros drops its name as well, so 1000005 has no "thousand".
        if (group == 0)
            continue;
        spellBelowThousand(words, group);
        if (const std::size_t name = groupCount - 1 - i; name > 0)
            addWord(words, groups[name]);
    }
    return words.empty() ? smallNumbers[0] : words;
}

// "tenths", "ten-thousandths", "hundred-millionths"
static std::string fractionName(std::size_t digitCount)
{
    static constexpr const char* prefixes[] = {"", "ten", "hundred"};
    std::string name = prefixes[digitCount % 3];
    if (digitCount >= 3) {
        if (!name.empty())
            name += '-';
        name += groups[digitCount / 3];
    }
    return name + "ths";
}

static std::string spellDecimals(std::string_view digits, int form)
{
    if (form == 0)
        return std::string("and ").append(digits).append("/1").append(digits.size(), '0');
    if (form == 1) {
        // True for "1", "01" or "001": the last digit is the sole one that isn't zero. The plural
        // s then goes, as in "and one hundredth".
        const bool isOne = digits.find_first_not_of('0') == digits.size() - 1 && digits.back() == '1';
        std::string words = "and " + spellWhole(digits) + " " + fractionName(digits.size());
        if (isOne)
            words.pop_back();
        return words;
    }
    std::string words = "point";
    for (const char digit : digits)
        addWord(words, smallNumbers[digit - '0']);
    return words;
}

std::string spellNumber(double number, int decimals, int form)
{
    if (!std::isfinite(number))
        return {};
    // The largest double has 309 whole digits, which leaves room for the point and 90 places.
    char buffer[400];
    char* end = std::to_chars(
        buffer, std::end(buffer), std::fabs(number), std::chars_format::fixed, decimals > 0 ? decimals : 0)
                    .ptr;
    const std::string_view text(buffer, end);
    const std::size_t point = std::min(text.find('.'), text.size());
    std::string words = spellWhole(text.substr(0, point));
    if (words.empty())
        return {};
    if (point < text.size())
        addWord(words, spellDecimals(text.substr(point + 1), form));
    // Checked on the rounded text, so -0.001 at two places is "zero" and not "negative zero".
    const bool isZero = text.find_first_not_of("0.") == text.npos;
    return number < 0 && !isZero ? "negative " + words : words;
}

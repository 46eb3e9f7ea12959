/*
 * Matches texts against prefixes and patterns, folds and classifies characters, reads numbers from
 * the beginning of a text, and counts and cuts by code points. Prefixes and patterns share one
 * folding rule, KTFoldCase, applied to single units in the one and to code points in the other.
 * The cutting functions build on each other, and those that return views point into the caller's
 * text, which must outlive them. Conversions to and from the ANSI code page go to the platform
 * layer.
 */
#include "ktlib/base/KTText.h"

#include "platform/locale/CodePages.h"

#include <unicode/uchar.h>
#include <unicode/ustring.h>
#include <unicode/utf16.h>

#include <charconv>
#include <memory_resource>

static std::int32_t lengthOf(std::u16string_view text) { return static_cast<std::int32_t>(text.size()); }

// Moves the position on by one unit, or by two for a surrogate pair; half a pair is returned as it
// is. The position must be inside the text.
static char32_t takeCodePoint(std::u16string_view text, std::int32_t& position)
{
    UChar32 character;
    U16_NEXT(text.data(), position, lengthOf(text), character);
    return static_cast<char32_t>(character);
}

// --- Matching

bool StringStartsWith(std::u16string_view text, std::u16string_view prefix, KTCase letterCase)
{
    if (letterCase == KTCase::exact)
        return text.starts_with(prefix);
    // The sizes must be compared first, since std::equal reads as many units of the text as the
    // prefix has.
    return text.size() >= prefix.size()
        && std::equal(prefix.begin(), prefix.end(), text.begin(),
            [](char16_t a, char16_t b) { return a == b || KTFoldCase(a) == KTFoldCase(b); });
}

// Follows all ways through the pattern at once: bit n stands for "what was read matches the first n characters of the
// pattern, stars not counted". A star lets its bit stay. The time is that of the text, times one word operation for
// every 64 characters of the pattern.
bool MatchStringPattern(std::u16string_view text, std::u16string_view pattern, KTCase letterCase)
{
    // The bit sets of usual patterns fit on the stack; the resource takes heap memory only when
    // this is used up.
    std::byte stack[2048];
    std::pmr::monotonic_buffer_resource memory(stack, sizeof stack);
    using Bits = std::pmr::vector<std::uint64_t>;

    // There is one more state than characters, as bit 0 means that nothing has matched yet: 64
    // characters need 65 bits and so two words.
    const std::size_t words = pattern.size() / 64 + 1;
    auto set = [](Bits& bits, std::size_t index) { bits[index / 64] |= std::uint64_t {1} << index % 64; };

    Bits stays(words, 0, &memory);
    Bits takesAny(words, 0, &memory);
    struct Literal {
        char32_t character;
        Bits takes; // the states that this character leads to
    };
    std::pmr::vector<Literal> literals(&memory);
    auto find = [&](char32_t character) { return std::ranges::find(literals, character, &Literal::character); };
    // Pattern and text must be folded in the same way, or the literals wouldn't be found again.
    auto next = [letterCase](std::u16string_view from, std::int32_t& position) {
        const char32_t character = takeCodePoint(from, position);
        return letterCase == KTCase::exact ? character : KTFoldCase(character);
    };

    std::size_t length = 0;
    // For "a*b?" the length becomes 3: "a" leads to bit 1, which stays because of the star, "b"
    // leads to bit 2 and any character to bit 3. There is no escape, so a star or question mark
    // can't be asked for literally.
    for (std::int32_t i = 0; i < lengthOf(pattern);) {
        const char32_t character = next(pattern, i);
        if (character == U'*') {
            set(stays, length);
        } else if (++length; character == U'?') {
            set(takesAny, length);
        } else {
            if (find(character) == literals.end())
                literals.push_back({character, Bits(words, 0, &memory)});
            set(find(character)->takes, length);
        }
    }

    Bits reached(words, 0, &memory);
    set(reached, 0);
    // With "a*b?" the text "axbc" gives the states {1}, {1}, {1, 2} and {1, 3}. Bit 3 is set at
    // the end, so it matches.
    for (std::int32_t i = 0; i < lengthOf(text);) {
        auto literal = find(next(text, i));
        std::uint64_t carry = 0;
        std::uint64_t alive = 0;
        for (std::size_t word = 0; word < words; ++word) {
            const std::uint64_t takes = takesAny[word] | (literal == literals.end() ? 0 : literal->takes[word]);
            const std::uint64_t before = reached[word];
            reached[word] = ((before << 1 | carry) & takes) | (before & stays[word]);
            // The top bit moves into the next word. It must come from the old value, as
            // reached[word] is already overwritten.
            carry = before >> 63;
            alive |= reached[word];
        }
        // New states arise only from old ones, so once none is left the rest of the text can't
        // match.
        if (alive == 0)
            return false;
    }
    // Only the last state means that the whole pattern is used up. For an empty text it is set if
    // the pattern is empty or has nothing but stars.
    return (reached[length / 64] >> length % 64 & 1) != 0;
}

bool IsWhiteString(std::u16string_view text)
{
    return std::ranges::all_of(text, [](char16_t unit) { return u_isUWhiteSpace(unit); });
}

char32_t KTFoldCase(char32_t character)
{
    if (character < 0x80)
        return character >= U'A' && character <= U'Z' ? character + 32 : character;
    // ICU's folding of single characters leaves both letters as they are, which would keep them
    // apart from the "i" that "I" gives.
    if (isTurkishI(character))
        return U'i';
    // One character always gives one here, so "ß" doesn't become "ss" as it does in
    // KTString::equalsNoCase.
    return static_cast<char32_t>(u_foldCase(static_cast<UChar32>(character), U_FOLD_CASE_DEFAULT));
}

// This includes the digits of other scripts, which StrToInt and StrToFloat don't read.
bool KTIsDigit(char32_t character) { return u_isdigit(static_cast<UChar32>(character)); }

bool KTIsAlpha(char32_t character) { return u_isalpha(static_cast<UChar32>(character)); }

bool KTIsAlphaDigit(char32_t character) { return u_isalnum(static_cast<UChar32>(character)); }

// --- Buffers

// --- Numbers

// The number at the beginning as the C++ library reads it, which takes no blanks, "+" or characters above ASCII.
static std::string numberPart(std::u16string_view text, std::u16string_view allowed)
{
    while (!text.empty() && u_isUWhiteSpace(text.front()))
        text.remove_prefix(1);
    // In "+-5" the plus stays, so that the number is refused and gives 0 instead of -5.
    if (text.starts_with(u'+') && !text.starts_with(u"+-"))
        text.remove_prefix(1);
    // Only ASCII characters are allowed through, so the narrowing below loses nothing. It also
    // keeps out words such as "inf", which from_chars would accept.
    text = text.substr(0, text.find_first_not_of(allowed));
    return std::string(text.begin(), text.end());
}

std::int16_t StrToInt(std::u16string_view text)
{
    std::string digits = numberPart(text, u"-0123456789");
    std::int64_t value = 0;
    auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value);
    // On overflow from_chars leaves the value at 0, so the sign has to choose the limit. Numbers
    // that fit 64 bits are limited below: "40000" gives 32767. Without a number the result is 0.
    if (error == std::errc::result_out_of_range)
        value = digits[0] == '-' ? INT16_MIN : INT16_MAX;
    return static_cast<std::int16_t>(std::clamp<std::int64_t>(value, INT16_MIN, INT16_MAX));
}

double StrToFloat(std::u16string_view text)
{
    std::string digits = numberPart(text, u"-+.0123456789eE");
    double value = 0;
    auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value);
    // Text that isn't a number also ends here, with 0. The range error is the same for too large
    // and too small numbers and leaves the value unset.
    if (error != std::errc::result_out_of_range)
        return value;
    long double wide = 0;
    std::from_chars(digits.data(), end, wide);
    return static_cast<double>(wide); // infinite or 0
}

// --- Code points

std::int32_t CSGetCodePointCount(std::u16string_view text) { return u_countChar32(text.data(), lengthOf(text)); }

std::u16string_view KTUTF16SafeLeft(std::u16string_view text, std::size_t index)
{
    if (index >= text.size())
        return text;
    // With "a" and a surrogate pair, index 2 falls between the halves and gives only the "a";
    // index 3 gives everything.
    const bool splits = index > 0 && U16_IS_LEAD(text[index - 1]) && U16_IS_TRAIL(text[index]);
    return text.substr(0, splits ? index - 1 : index);
}

std::int32_t CSNCHARIndexToCodePointIndex(std::u16string_view text, std::int32_t unitIndex)
{
    // An index inside a surrogate pair gives the position of that pair's character.
    return CSGetCodePointCount(KTUTF16SafeLeft(text, static_cast<std::size_t>(std::max(unitIndex, 0))));
}

std::u16string_view CSCodePointLeft(std::u16string_view text, std::int32_t count)
{
    std::int32_t end = 0;
    // The macro stops at the end of the text and does nothing for a count of 0 or less.
    U16_FWD_N(text.data(), end, lengthOf(text), count);
    return text.substr(0, static_cast<std::size_t>(end));
}

std::u16string_view CSCodePointRight(std::u16string_view text, std::int32_t count)
{
    std::int32_t start = lengthOf(text);
    U16_BACK_N(text.data(), 0, start, count);
    return text.substr(static_cast<std::size_t>(start));
}

std::u16string_view CSCodePointMid(std::u16string_view text, std::int32_t start, std::int32_t count)
{
    // A start behind the end skips the whole text and leaves an empty view; a negative one skips
    // nothing.
    return CSCodePointLeft(text.substr(CSCodePointLeft(text, start).size()), count);
}

KTString CSCodePointMakeReverse(std::u16string_view text)
{
    std::u16string reversed;
    reversed.reserve(text.size());
    // Goes from the end by whole code points and copies each with its units in order, since a pair
    // with its halves exchanged would be invalid. Combining marks are code points too, and so come
    // to stand before their letter.
    for (std::int32_t end = lengthOf(text); end > 0;) {
        std::int32_t start = end;
        U16_BACK_1(text.data(), 0, start);
        reversed += text.substr(static_cast<std::size_t>(start), static_cast<std::size_t>(end - start));
        end = start;
    }
    return reversed;
}

char32_t CSGetNthCodePoint(std::u16string_view text, std::int32_t index)
{
    // CSCodePointMid would treat a negative index as 0 and return the first character.
    const std::u16string_view found = index < 0 ? std::u16string_view() : CSCodePointMid(text, index, 1);
    std::int32_t position = 0;
    return found.empty() ? 0 : takeCodePoint(found, position);
}

// --- ANSI code page

std::string MakeMBCS(std::u16string_view text) { return plat::toNarrow(text); }

KTString MakeStringFromMBCS(std::string_view bytes) { return plat::fromNarrow(bytes); }

bool IsMBCSLeadByte(std::uint8_t byte) { return plat::isLeadByte(byte); }

// --- Quoted parameters

KTString KTQuoteStringConverter::addQuotes(std::u16string_view text, char16_t quote)
{
    // A quote inside is doubled so that it can be told from the closing one: say "hi" becomes "say
    // ""hi""".
    std::u16string quoted(1, quote);
    for (const char16_t unit : text)
        quoted.append(unit == quote ? 2 : 1, unit);
    return quoted + quote;
}

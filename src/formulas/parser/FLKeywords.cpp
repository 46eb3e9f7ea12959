/*
 * Decides what a word of formula text can be: a keyword, a boolean, a well-formed name or a word
 * that is already taken. Keywords are found in one map per syntax, filled from the shared table
 * and the syntax's own. measureName() holds the rule for the form of a name and isValidName()
 * builds on it, while isReservedName() combines the lookups for both syntaxes.
 */
#include "formulas/parser/FLKeywords.h"

#include "formulas/base/FLFunctionNames.h"
#include "formulas/base/FLUserFunctionManager.h"
#include "ktlib/base/KTText.h"
#include "platform/files/Text.h"

#include <unicode/uchar.h>

namespace {

// One row of a keyword table. Several words can have the same kind, as number and double do in
// Basic.
struct Word {
    std::u16string_view name;
    FLTokenKind kind;
};

constexpr Word sharedWords[] = {
    {u"shared", FLTokenKind::shared},
    {u"global", FLTokenKind::global},
    {u"local", FLTokenKind::local},
    {u"range", FLTokenKind::range},
    {u"not", FLTokenKind::notOperator},
    {u"to", FLTokenKind::to},
    {u"_to", FLTokenKind::toExcludingLow},
    {u"to_", FLTokenKind::toExcludingHigh},
    {u"_to_", FLTokenKind::toExcludingBoth},
    {u"upto", FLTokenKind::upTo},
    {u"upto_", FLTokenKind::upToExcluding},
    {u"upfrom", FLTokenKind::upFrom},
    {u"upfrom_", FLTokenKind::upFromExcluding},
    {u"is", FLTokenKind::is},
    {u"in", FLTokenKind::in},
    {u"and", FLTokenKind::andOperator},
    {u"or", FLTokenKind::orOperator},
    {u"xor", FLTokenKind::xorOperator},
    {u"eqv", FLTokenKind::eqv},
    {u"imp", FLTokenKind::imp},
    {u"mod", FLTokenKind::modulo},
    {u"if", FLTokenKind::ifWord},
    {u"then", FLTokenKind::then},
    {u"else", FLTokenKind::elseWord},
    {u"do", FLTokenKind::doWord},
    {u"for", FLTokenKind::forWord},
    {u"while", FLTokenKind::whileWord},
    {u"exit", FLTokenKind::exit},
    {u"step", FLTokenKind::step},
    {u"select", FLTokenKind::select},
    {u"case", FLTokenKind::caseWord},
    {u"startswith", FLTokenKind::startsWith},
    {u"like", FLTokenKind::like},
    {u"redim", FLTokenKind::reDim},
    {u"preserve", FLTokenKind::preserve},
    {u"function", FLTokenKind::function},
    {u"optional", FLTokenKind::optional},
    {u"option", FLTokenKind::option},
    {u"loop", FLTokenKind::loop},
};

constexpr Word vortaneWords[] = {
    {u"numbervar", FLTokenKind::numberType},
    {u"currencyvar", FLTokenKind::currencyType},
    {u"booleanvar", FLTokenKind::booleanType},
    {u"datevar", FLTokenKind::dateType},
    {u"timevar", FLTokenKind::timeType},
    {u"datetimevar", FLTokenKind::dateTimeType},
    {u"stringvar", FLTokenKind::stringType},
    {u"array", FLTokenKind::array},
    {u"default", FLTokenKind::defaultWord},
};

constexpr Word basicWords[] = {
    {u"dim", FLTokenKind::dim},
    {u"as", FLTokenKind::as},
    {u"number", FLTokenKind::numberType},
    {u"double", FLTokenKind::numberType},
    {u"currency", FLTokenKind::currencyType},
    {u"boolean", FLTokenKind::booleanType},
    {u"date", FLTokenKind::dateType},
    {u"time", FLTokenKind::timeType},
    {u"datetime", FLTokenKind::dateTimeType},
    {u"string", FLTokenKind::stringType},
    {u"elseif", FLTokenKind::elseIf},
    {u"end", FLTokenKind::endWord},
    {u"until", FLTokenKind::until},
    {u"wend", FLTokenKind::wend},
    {u"next", FLTokenKind::next},
    {u"rem", FLTokenKind::rem},
    {u"let", FLTokenKind::let},
    {u"call", FLTokenKind::call},
};

} // namespace

std::optional<FLTokenKind> lookUpKeyword(std::u16string_view word, FLSyntax syntax)
{
    using Words = FLNameMap<FLTokenKind>;
    auto makeWords = [](std::span<const Word> ownWords) {
        Words words;
        // The shared rows go in first and emplace() keeps an entry that is already there, so a
        // word repeated in a syntax's own table would keep its shared kind.
        for (const std::span<const Word> part : {std::span<const Word>(sharedWords), ownWords}) {
            for (const Word& row : part)
                words.emplace(row.name, row.kind);
        }
        return words;
    };
    // Both maps are built once, when the first lookup gets here, and are only read afterwards.
    static const Words wordsOfVortane = makeWords(vortaneWords);
    static const Words wordsOfBasic = makeWords(basicWords);

    const Words& words = syntax == FLSyntax::basic ? wordsOfBasic : wordsOfVortane;
    auto found = words.find(word);
    return found == words.end() ? std::nullopt : std::optional(found->second);
}

// An empty result means that the word is no boolean, which differs from a result holding false.
// For "no" the optional has a value, and that value is false.
std::optional<bool> lookUpBoolean(std::u16string_view word)
{
    constexpr FLNameEquality isSame;
    if (isSame(word, u"true") || isSame(word, u"yes"))
        return true;
    if (isSame(word, u"false") || isSame(word, u"no"))
        return false;
    return {};
}

// Digits, and the vowel signs and accents that many languages write behind a letter.
static bool isWithinWord(char32_t character)
{
    // The mask covers all Unicode mark categories. An e followed by the combining accent U+0301
    // thus stays within one name, of length 2.
    return KTIsDigit(character) || (U_GET_GC_MASK(static_cast<UChar32>(character)) & U_GC_M_MASK) != 0;
}

// Counts UTF-16 units up to the first character that can't belong to the name. "Net2 sum" gives 4;
// "2net" gives 0, because digits and marks count only behind another character.
std::size_t measureName(std::u16string_view text)
{
    std::size_t length = 0;
    while (length < text.size()) {
        if (const char16_t unit = text[length]; unit < 0x80) {
            // Sets the bit in which ASCII capitals and small letters differ, so A (0x41) becomes
            // 0x61. The neighbours of the capitals stay outside the range: @ becomes 0x60 and [
            // becomes 0x7B.
            const char16_t small = unit | (u'a' ^ u'A');
            const bool isLetter = small >= u'a' && small <= u'z';
            if (!isLetter && unit != u'_' && !(length > 0 && plat::isAsciiDigit(unit)))
                break;
            ++length;
            continue;
        }
        const char32_t character = CSGetNthCodePoint(text.substr(length), 0);
        if (!KTIsAlpha(character) && !(length > 0 && isWithinWord(character)))
            break;
        // A character above 0xFFFF takes a surrogate pair, which has to be passed as a whole.
        length += character > 0xFFFF ? 2 : 1;
    }
    return length;
}

bool isValidName(std::u16string_view name)
{
    // A lone underscore has to be excluded here, since measureName() accepts it with length 1.
    // Keywords pass this test; isReservedName() is the one that finds them.
    return !name.empty() && name != u"_" && name.size() <= maxNameLength && measureName(name) == name.size();
}

bool isReservedName(std::u16string_view name, const FLUserFunctionManager& userFunctions)
{
    auto isWordOf = [&](FLSyntax syntax) { return lookUpKeyword(name, syntax) || lookUpFunctionName(name, syntax); };
    // A name is tested against both syntaxes whatever the formula uses, so "dim" is reserved for
    // Vortane too. lookUpBoolean() counts by having a value, which makes "no" reserved as well as
    // "yes".
    return isWordOf(FLSyntax::vortane) || isWordOf(FLSyntax::basic) || lookUpBoolean(name)
        || userFunctions.lookUpFunction(name);
}

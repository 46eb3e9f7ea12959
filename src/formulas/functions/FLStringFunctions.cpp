// Texts. Positions and lengths that formulas see count code points from 1.
#include "formulas/base/FLFunctionTables.h"
#include "formulas/functions/FLArguments.h"
#include "ktlib/base/KTText.h"
#include "ktlib/base/KTUrl.h"
#include "messages/formulas.h"
#include "messages/ktlib.h"
#include "platform/locale/Locale.h"

#include <unicode/uchar.h>
#include <unicode/utf16.h>

static void appendCharacter(KTString& text, UChar32 character)
{
    if (U_IS_BMP(character)) {
        text += static_cast<char16_t>(character);
    } else {
        text += static_cast<char16_t>(U16_LEAD(character));
        text += static_cast<char16_t>(U16_TRAIL(character));
    }
}

// --- One text

static bool length(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    return returnNumber(evaluator, call, CSGetCodePointCount(getText(evaluator, call, 1)));
}

template <void (KTString::*trimText)()>
static bool trim(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    (getText(evaluator, call, 1).*trimText)();
    return returnFirstArgument(evaluator, call);
}

// The Turkish alphabet has two letters i, with and without a dot.
static bool hasDottedCapital()
{
    enum : std::uint32_t { turkish = 0x1F, azerbaijani = 0x2C };
    const std::uint32_t language = plat::primaryLanguage(plat::getUserLocale());
    return language == turkish || language == azerbaijani;
}

static UChar32 toUpper(UChar32 character, bool isTurkish)
{
    if (isTurkish && character == 'i')
        return U'\u0130';
    if (character < 128)
        return character >= 'a' && character <= 'z' ? character - 32 : character;
    return u_toupper(character);
}

// The first letter of a word. Georgian has capitals only for whole words.
static UChar32 toTitle(UChar32 character, bool isTurkish)
{
    return character < 128 ? toUpper(character, isTurkish) : u_totitle(character);
}

static UChar32 toLower(UChar32 character, bool isTurkish)
{
    if (isTurkish && (character == 'I' || character == U'\u0130'))
        return character == 'I' ? U'\u0131' : U'i';
    if (character < 128)
        return character >= 'A' && character <= 'Z' ? character + 32 : character;
    return u_tolower(character);
}

// Greek has a small sigma of its own for the end of words: Γιώργος.
static bool isLastInWord(std::u16string_view text, std::size_t next)
{
    auto isLetterAt = [=](std::size_t place) { return place < text.size() && KTIsAlpha(text[place]); };
    return isLetterAt(next - 2) && !isLetterAt(next);
}

// UpperCase, LowerCase and ProperCase. Each character stays one character, so that the text doesn't grow. Words begin
// after anything that is no letter: O'Neil 3Rd.
static bool changeCase(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    KTString& argument = getText(evaluator, call, 1);
    const std::u16string_view text = argument;
    const bool isTurkish = hasDottedCapital();
    const bool isProper = call.id == FLFunctionId::ProperCase;
    bool isUpper = call.id != FLFunctionId::LowerCase;
    if (!isTurkish && !isProper && text.size() <= longestString
        && (isUpper ? argument.makeAsciiUpper() : argument.makeAsciiLower()))
        return returnFirstArgument(evaluator, call);
    KTString& result = startResult(evaluator);
    for (std::size_t i = 0; i < text.size();) {
        UChar32 character;
        U16_NEXT(text.data(), i, text.size(), character);
        if (isUpper)
            character = isProper ? toTitle(character, isTurkish) : toUpper(character, isTurkish);
        else if (character == U'Σ' && isLastInWord(text, i))
            character = U'ς';
        else
            character = toLower(character, isTurkish);
        appendCharacter(result, character);
        auto isMark = [=] { return (U_GET_GC_MASK(character) & U_GC_M_MASK) != 0; }; // on the letter before it
        if (isProper && !isMark())
            isUpper = !KTIsAlpha(static_cast<char32_t>(character));
    }
    return returnResult(evaluator, call);
}

static bool reverse(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    return returnString(evaluator, call, CSCodePointMakeReverse(getText(evaluator, call, 1)));
}

// --- Parts of a text

template <std::u16string_view part(std::u16string_view, std::int32_t)>
static bool takeEnd(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    KTString& text = getText(evaluator, call, 1);
    std::int32_t length = 0;
    if (!readInteger(evaluator, call, 2, length, 0))
        return evaluator.raiseError(codes::stringLengthInvalid);
    text.assign(part(text, length));
    return returnFirstArgument(evaluator, call);
}

static bool mid(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    KTString& text = getText(evaluator, call, 1);
    std::int32_t start = 1;
    std::int32_t length = INT32_MAX;
    if (!readInteger(evaluator, call, 2, start, 1))
        return evaluator.raiseError(codes::startPositionInvalid);
    if (!readInteger(evaluator, call, 3, length, 1))
        return evaluator.raiseError(codes::stringLengthInvalid);
    text.assign(CSCodePointMid(text, start - 1, length));
    return returnFirstArgument(evaluator, call);
}

// --- Searching

// The argument that says whether letter case counts: 0 when it does, 1 when not.
static bool readCase(FLFormulaEvaluator& evaluator, const FLFunctionCall& call, int argument, KTCase& letterCase)
{
    std::int32_t ignoresCase = 0;
    if (!readInteger(evaluator, call, argument, ignoresCase, 0, 1))
        return evaluator.raiseError(codes::compareConditionInvalid);
    letterCase = ignoresCase ? KTCase::ignore : KTCase::exact;
    return true;
}

enum class Occurrence : bool { first, last };

// Takes linear time, even where a long part nearly occurs at each place (Knuth, Morris and Pratt).
static std::int32_t findLongPart(
    std::u16string_view text, std::u16string_view part, std::size_t start, KTCase letterCase, Occurrence wanted)
{
    auto unit = [&](char16_t given) { return letterCase == KTCase::exact ? given : KTFoldCase(given); };
    // For each beginning of the part: how much of its end begins it too.
    std::vector<std::size_t> borders(part.size() + 1);
    auto extend = [&](std::size_t matched, char16_t next) {
        while (matched > 0 && unit(part[matched]) != unit(next))
            matched = borders[matched];
        return matched + (unit(part[matched]) == unit(next));
    };
    for (std::size_t i = 1; i < part.size(); ++i)
        borders[i + 1] = extend(borders[i], part[i]);

    std::int32_t found = KTString::notFound;
    for (std::size_t i = start, matched = 0; i < text.size(); ++i) {
        matched = extend(matched, text[i]);
        if (matched < part.size())
            continue;
        found = static_cast<std::int32_t>(i + 1 - matched);
        if (wanted == Occurrence::first)
            break;
        matched = borders[matched];
    }
    return found;
}

constexpr std::size_t longPart = 16; // which is worth the preparation

static std::int32_t find(const KTString& text, std::u16string_view part, std::int32_t start, KTCase letterCase)
{
    if (part.size() > longPart)
        return findLongPart(text, part, static_cast<std::size_t>(std::max(start, 0)), letterCase, Occurrence::first);
    return letterCase == KTCase::exact ? text.find(part, start) : text.findIgnoringCase(part, start);
}

static bool inStr(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    const bool hasStart = evaluator.peekValue(depthOf(call, 1)).isNumeric();
    const int first = hasStart ? 2 : 1;
    std::int32_t start = 1;
    if (hasStart && !readInteger(evaluator, call, 1, start, 1))
        return evaluator.raiseError(codes::startPositionInvalid);
    const bool ignoresCase = hasArgument(call, first + 2) && evaluator.getRoundedInteger(0) == 1;

    const KTString& text = getText(evaluator, call, first);
    const KTString& part = getText(evaluator, call, first + 1);
    const std::size_t from = CSCodePointLeft(text, start - 1).size();
    std::int32_t found = KTString::notFound;
    if (from < text.view().size())
        found = find(text, part, static_cast<std::int32_t>(from), ignoresCase ? KTCase::ignore : KTCase::exact);
    return returnNumber(
        evaluator, call, found == KTString::notFound ? 0 : CSNCHARIndexToCodePointIndex(text, found) + 1);
}

// The last place that ends at or before a position; -1 is the end of the text.
static bool inStrRev(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    std::u16string_view text = getText(evaluator, call, 1);
    const std::u16string_view part = getText(evaluator, call, 2);
    std::int32_t end = -1;
    if (!readInteger(evaluator, call, 3, end, -1) || end == 0)
        return evaluator.raiseArgumentError(u"InStrRev", 3, call.argumentCount);
    KTCase letterCase = KTCase::exact;
    if (!readCase(evaluator, call, 4, letterCase))
        return false;

    if (end > CSGetCodePointCount(text))
        return returnNumber(evaluator, call, 0);
    if (end > 0)
        text = CSCodePointLeft(text, end);
    if (part.empty())
        return returnNumber(evaluator, call, CSGetCodePointCount(text));
    if (part.size() > longPart) {
        const std::int32_t place = findLongPart(text, part, 0, letterCase, Occurrence::last);
        return returnNumber(
            evaluator, call, place == KTString::notFound ? 0 : CSNCHARIndexToCodePointIndex(text, place) + 1);
    }
    auto found = std::find_end(text.begin(), text.end(), part.begin(), part.end(), [=](char16_t a, char16_t b) {
        return a == b || (letterCase == KTCase::ignore && KTFoldCase(a) == KTFoldCase(b));
    });
    auto index = static_cast<std::int32_t>(found - text.begin());
    return returnNumber(evaluator, call, found == text.end() ? 0 : CSNCHARIndexToCodePointIndex(text, index) + 1);
}

static bool strCmp(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    KTCase letterCase = KTCase::exact;
    if (!readCase(evaluator, call, 3, letterCase))
        return false;
    const KTString& a = getText(evaluator, call, 1);
    const KTString& b = getText(evaluator, call, 2);
    return returnNumber(evaluator, call, letterCase == KTCase::exact ? StrCmp(a, b) : StrCmpI(a, b));
}

// --- Building

static bool answerCopies(
    FLFormulaEvaluator& evaluator, const FLFunctionCall& call, std::u16string_view text, std::int32_t copies)
{
    KTString& result = startResult(evaluator);
    while (!text.empty() && copies-- > 0)
        result += text;
    return returnResult(evaluator, call);
}

static bool space(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    std::int32_t count = 0;
    if (!readInteger(evaluator, call, 1, count, 0, longestString))
        return evaluator.raiseError(codes::copyCountInvalid);
    return answerCopies(evaluator, call, u" ", count);
}

static bool replicateString(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    const std::u16string_view text = getText(evaluator, call, 1);
    std::int32_t copies = 0;
    if (!readInteger(evaluator, call, 2, copies, 0) || text.size() * static_cast<std::size_t>(copies) > longestString)
        return evaluator.raiseError(codes::copyCountInvalid);
    return answerCopies(evaluator, call, text, copies);
}

static std::u16string_view getDelimiter(FLFormulaEvaluator& evaluator, const FLFunctionCall& call)
{
    return hasArgument(call, 2) ? getText(evaluator, call, 2).view() : u" ";
}

static bool join(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    const FLFormulaValue& list = evaluator.peekValue(depthOf(call, 1));
    if (list.kind != FLValueKind::array || list.parts->elementKind != FLValueKind::string)
        return evaluator.raiseError(codes::errorInFormulaCode);
    const std::u16string_view delimiter = getDelimiter(evaluator, call);
    KTString& result = startResult(evaluator);
    for (const FLFormulaValue& element : list.elements()) {
        if (&element != &list.elements().front())
            result += delimiter;
        result += element.text;
        if (result.view().size() > longestString)
            break;
    }
    return returnResult(evaluator, call);
}

static constexpr std::int32_t noLimit = -1;

static bool split(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    constexpr std::size_t mostPieces = 1000;
    const KTString& text = getText(evaluator, call, 1);
    const std::u16string_view delimiter = getDelimiter(evaluator, call);
    std::int32_t limit = noLimit;
    if (!readInteger(evaluator, call, 3, limit, noLimit))
        return evaluator.raiseArgumentError(u"Split", 3, call.argumentCount);
    KTCase letterCase = KTCase::exact;
    if (!readCase(evaluator, call, 4, letterCase))
        return false;

    std::vector<FLFormulaValue> pieces;
    auto add = [&](std::int32_t start, std::int32_t end) {
        pieces.push_back(FLFormulaValue::ofString(text.mid(start, end - start)));
    };
    std::int32_t start = 0;
    while (!delimiter.empty() && (limit == noLimit || static_cast<std::int32_t>(pieces.size()) + 1 < limit)) {
        const std::int32_t end = find(text, delimiter, start, letterCase);
        if (end == KTString::notFound)
            break;
        if (pieces.size() + 1 == mostPieces)
            return evaluator.raiseError(codes::arrayDimensionInvalid);
        add(start, end);
        start = end + static_cast<std::int32_t>(delimiter.size());
    }
    if (!text.isEmpty())
        add(start, text.getCharCount());
    return returnValue(evaluator, call, FLFormulaValue::ofArray(std::move(pieces), FLValueKind::string));
}

static bool filter(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    FLFormulaValue& list = evaluator.peekValue(depthOf(call, 1));
    if (list.kind != FLValueKind::array || list.parts->elementKind != FLValueKind::string)
        return evaluator.raiseError(codes::errorInFormulaCode);
    const KTString& part = getText(evaluator, call, 2);
    bool keepsMatches = !hasArgument(call, 3) || evaluator.getBoolean(depthOf(call, 3));
    KTCase letterCase = KTCase::exact;
    if (!readCase(evaluator, call, 4, letterCase))
        return false;
    std::erase_if(list.elements(), [&](const FLFormulaValue& element) {
        return (find(element.text, part, 0, letterCase) != KTString::notFound) != keepsMatches;
    });
    return returnFirstArgument(evaluator, call);
}

static bool replace(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    const KTString& text = getText(evaluator, call, 1);
    const std::u16string_view part = getText(evaluator, call, 2);
    const std::u16string_view replacement = getText(evaluator, call, 3);
    std::int32_t start = 1;
    if (!readInteger(evaluator, call, 4, start, 1))
        return evaluator.raiseArgumentError(u"Replace", 4, call.argumentCount);
    std::int32_t limit = noLimit;
    if (!readInteger(evaluator, call, 5, limit, noLimit))
        return evaluator.raiseArgumentError(u"Replace", 5, call.argumentCount);
    KTCase letterCase = KTCase::exact;
    if (!readCase(evaluator, call, 6, letterCase))
        return false;

    KTString& result = startResult(evaluator);
    std::size_t position = CSCodePointLeft(text, start - 1).size();
    for (; !part.empty() && limit != 0; limit -= limit != noLimit) {
        const std::int32_t found = find(text, part, static_cast<std::int32_t>(position), letterCase);
        if (found == KTString::notFound || result.view().size() > longestString)
            break;
        result += text.view().substr(position, static_cast<std::size_t>(found) - position);
        result += replacement;
        position = static_cast<std::size_t>(found) + part.size();
    }
    result += text.view().substr(position);
    return returnResult(evaluator, call);
}

// --- Character codes

// In the ANSI code page, where a character of two bytes has the first one in the low byte.
static bool chr(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    std::int32_t code = 0;
    if (!readInteger(evaluator, call, 1, code, 0, 65535))
        return evaluator.raiseError(codes::numericOverflow);
    const char bytes[] = {static_cast<char>(code % 256), static_cast<char>(code / 256)};
    const std::size_t size = IsMBCSLeadByte(static_cast<std::uint8_t>(bytes[0])) ? 2 : 1;
    return returnString(evaluator, call, code == 0 ? KTString() : MakeStringFromMBCS({bytes, size}));
}

static bool asc(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    std::string bytes = MakeMBCS(CSCodePointLeft(getText(evaluator, call, 1), 1));
    int code = bytes.empty() ? 0 : static_cast<std::uint8_t>(bytes[0]);
    if (bytes.size() > 1)
        code += 256 * static_cast<std::uint8_t>(bytes[1]);
    return returnNumber(evaluator, call, code);
}

static bool chrW(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    std::int32_t code = 0;
    if (!readInteger(evaluator, call, 1, code, 0, 0x10FFFF))
        return evaluator.raiseError(codes::numericOverflow);
    KTString& result = startResult(evaluator);
    if (code != 0)
        appendCharacter(result, code);
    return returnResult(evaluator, call);
}

static bool ascW(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    return returnNumber(evaluator, call, CSGetNthCodePoint(getText(evaluator, call, 1), 0));
}

// --- URLs

static bool isAscii(std::u16string_view text)
{
    return std::ranges::all_of(text, [](char16_t unit) { return unit < 128; });
}

// The way of escaping and the characters, as arguments 2 and 3. Both must be whole numbers before the limits count.
using UrlForm = std::array<std::int32_t, 2>;

static bool readUrlForm(FLFormulaEvaluator& evaluator, const FLFunctionCall& call, std::u16string_view function,
    int lastArgument, UrlForm& form, std::int32_t lowest, std::int32_t highest)
{
    for (int argument = 2; argument <= lastArgument; ++argument) {
        if (!readInteger(evaluator, call, argument, form[static_cast<std::size_t>(argument) - 2], lowest, highest))
            return evaluator.raiseArgumentError(function, argument, call.argumentCount);
    }
    return true;
}

static bool urlEncode(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    UrlForm form {};
    const bool hasCharacterSet = hasArgument(call, 3) && evaluator.peekValue(depthOf(call, 3)).isNumeric();
    const int firstRule = hasCharacterSet ? 4 : 3;
    if (!readUrlForm(evaluator, call, u"URLEncode", firstRule - 1, form, INT32_MIN, INT32_MAX)
        || !readUrlForm(evaluator, call, u"URLEncode", firstRule - 1, form, 0, 2))
        return false;

    std::u16string_view rules[2]; // what is never and what is always encoded
    for (int argument = firstRule; hasArgument(call, argument); ++argument) {
        const std::u16string_view rule = getText(evaluator, call, argument);
        if (!isAscii(rule))
            return raiseErrorAtArgument(evaluator, call, argument, codes::encodingRuleNotAscii);
        rules[argument - firstRule] = rule;
    }
    KTUrlStatus status = KTUrlStatus::ok;
    const KTString result = URLEncode(getText(evaluator, call, 1), static_cast<KTUrlScheme>(form[0]),
        static_cast<KTUrlCharacterSet>(form[1]), rules[0], rules[1], status);
    return status == KTUrlStatus::ok ? returnString(evaluator, call, result) : evaluator.raiseError(codes::memoryFull);
}

static bool urlDecode(FLFormulaEvaluator& evaluator, FLFunctionCall& call)
{
    UrlForm form {};
    if (!readUrlForm(evaluator, call, u"URLDecode", 3, form, INT32_MIN, INT32_MAX))
        return false;
    const KTString& text = getText(evaluator, call, 1);
    if (!isAscii(text))
        return evaluator.raiseError(codes::encodedStringNotAscii);
    if (!readUrlForm(evaluator, call, u"URLDecode", 3, form, 0, 2))
        return false;

    KTUrlStatus status = KTUrlStatus::ok;
    const KTString result =
        URLDecode(text, static_cast<KTUrlScheme>(form[0]), static_cast<KTUrlCharacterSet>(form[1]), status);
    switch (status) {
    case KTUrlStatus::ok:
        return returnString(evaluator, call, result);
    case KTUrlStatus::noMemory:
        return evaluator.raiseError(codes::memoryFull);
    case KTUrlStatus::invalidEscape:
        return raiseErrorAtArgument(evaluator, call, 1, codes::escapeInvalid);
    case KTUrlStatus::incompleteEscape:
        return raiseErrorAtArgument(evaluator, call, 1, codes::escapeIncomplete);
    }
    return evaluator.raiseError(codes::errorInFormulaCode);
}

std::span<const FLFunctionRow> getStringFunctions()
{
    using enum FLFunctionId;
    static constexpr FLFunctionRow functions[] = {
        {Length, length},
        {TrimLeft, trim<&KTString::trimLeft>},
        {TrimRight, trim<&KTString::trimRight>},
        {Trim, trim<&KTString::trim>},
        {UpperCase, changeCase},
        {LowerCase, changeCase},
        {ProperCase, changeCase},
        {StrReverse, reverse},
        {Left, takeEnd<CSCodePointLeft>},
        {Right, takeEnd<CSCodePointRight>},
        {Mid, mid},
        {InStr, inStr},
        {InStrRev, inStrRev},
        {StrCmp, strCmp},
        {Space, space},
        {ReplicateString, replicateString},
        {Join, join},
        {Split, split},
        {Filter, filter},
        {Replace, replace},
        {Chr, chr},
        {Asc, asc},
        {ChrW, chrW},
        {AscW, ascW},
        {URLEncode, urlEncode},
        {URLDecode, urlDecode},
    };
    return functions;
}

/*
 * Turns a paragraph into glyphs that can be measured, justified and drawn. Text is first cut into
 * items of one script and one level by itemise, then shape gives each item its glyphs, advances
 * and clusters, justify widens the advances, and drawScriptText hands the result to a surface.
 * Glyphs stay in reading order until drawing, where runs from right to left are turned round.
 * Clusters tie both sides together: they give for each code unit the first glyph of its cluster,
 * and appendClusterStarts turns that relation round. ICU objects and work buffers are kept per
 * thread, as is the switch for Japanese forms that shape reads.
 */
#include "platform/drawing/ScriptText.h"

#include "platform/drawing/Typeface.h"
#include "platform/files/Text.h"
#include "platform/locale/IcuMemory.h"
#include "platform/locale/Locale.h"

#include <numeric>

#include <unicode/ubidi.h>
#include <unicode/ubrk.h>
#include <unicode/uchar.h>
#include <unicode/uloc.h>
#include <unicode/unumsys.h>
#include <unicode/uscript.h>
#include <unicode/utf16.h>

namespace plat {

namespace {

// An item of nothing but digits. No script has this number.
constexpr std::uint16_t digitsScript = 0x7FFF;
// The Arabic stroke that lengthens the join between letters; justified text may widen it.
constexpr char16_t kashida = 0x0640;

using Paragraph = std::unique_ptr<UBiDi, decltype([](UBiDi* paragraph) { ubidi_close(paragraph); })>;
using BreakIterator = std::unique_ptr<UBreakIterator, decltype([](UBreakIterator* breaks) { ubrk_close(breaks); })>;
using NumberingSystem =
    std::unique_ptr<UNumberingSystem, decltype([](UNumberingSystem* system) { unumsys_close(system); })>;

// The East Asian scripts of one text are shaped together.
UScriptCode scriptOf(UChar32 c)
{
    UErrorCode error = U_ZERO_ERROR;
    const UScriptCode script = uscript_getScript(c, &error);
    switch (script) {
    case USCRIPT_HIRAGANA:
    case USCRIPT_KATAKANA:
    case USCRIPT_BOPOMOFO:
        return USCRIPT_HAN;
    case USCRIPT_INHERITED:
    case USCRIPT_UNKNOWN:
        // Marks that inherit their script count as common, so itemise leaves them in the item of
        // the letter they stand on.
        return USCRIPT_COMMON;
    default:
        return script;
    }
}

// Memory may be there the next time, so a thread keeps only what could be made.
template <typename Made>
Made requireMade(Made made)
{
    if (!made)
        throw std::bad_alloc();
    return made;
}

// Returns the level of each code unit. They are valid until the thread's next call.
std::span<const UBiDiLevel> findLevels(std::u16string_view text, std::uint8_t baseLevel)
{
    thread_local std::vector<UBiDiLevel> levels;
    // With this special value the text decides its own base level, and the blanks at its ends are
    // treated apart below.
    const bool isLine = baseLevel == levelOfFirstLetter;
    if (isLine)
        baseLevel = isRightToLeft(text);
    // These levels stand if ICU fails for a reason other than memory.
    levels.assign(text.size(), baseLevel);
    // No character below 0x0590 runs from right to left, so with base level 0 the whole text stays
    // at level 0 and ICU is not needed.
    if (baseLevel == 0 && std::ranges::all_of(text, [](char16_t c) { return c < 0x0590; }))
        return levels;

    thread_local const Paragraph bidi = requireMade(Paragraph(ubidi_open()));
    UErrorCode error = U_ZERO_ERROR;
    ubidi_setPara(bidi.get(), text.data(), static_cast<std::int32_t>(text.size()), baseLevel, nullptr, &error);
    const UBiDiLevel* found = ubidi_getLevels(bidi.get(), &error);
    requireIcuMemory(error);
    if (U_SUCCESS(error))
        std::copy_n(found, text.size(), levels.begin());
    // Blanks at the ends of such a line go back to level 0. A blank, two Hebrew letters and a
    // blank change from 1 1 1 1 to 0 1 1 0.
    if (isLine && baseLevel != 0) {
        const std::size_t start = std::min(text.find_first_not_of(u' '), text.size());
        std::fill_n(levels.begin(), start, UBiDiLevel {0});
        std::fill(levels.begin() + static_cast<std::ptrdiff_t>(text.find_last_not_of(u' ') + 1), levels.end(),
            UBiDiLevel {0});
    }
    return levels;
}

// These decide about the forms of the letters beside them.
constexpr char16_t nonJoiner = 0x200C, joiner = 0x200D;
constexpr bool isJoiner(UChar32 c) { return c == nonJoiner || c == joiner; }

// Decides for a single digit; scriptBefore is the script of the last letter before it, or the
// common script if there was none.
bool usesDigitsOf(const DigitSubstitution& digits, std::uint16_t scriptBefore, std::uint8_t baseLevel)
{
    switch (digits.mode) {
    case DigitSubstitution::Mode::none:
        return false;
    case DigitSubstitution::Mode::always:
        return true;
    case DigitSubstitution::Mode::afterTextOfTheScript:
        // With no letter before the digit the direction of the paragraph decides: an odd base
        // level means right to left.
        return scriptBefore == USCRIPT_COMMON ? (baseLevel & 1) != 0 : scriptBefore == scriptOf(digits.zero);
    }
    return false;
}

// The iterator is opened without a text. forEachBreak sets one for each use, so a thread can keep
// a single iterator of each type.
BreakIterator openBreaks(UBreakIteratorType type)
{
    UErrorCode error = U_ZERO_ERROR;
    return requireMade(BreakIterator(ubrk_open(type, "", nullptr, 0, &error)));
}

// Calls mark with each boundary that has a code unit behind it. Position 0 is among them; the
// boundary at the end of the text is left out, since callers use the place as an index. If ICU
// fails other than for memory, nothing is marked.
template <typename Mark>
void forEachBreak(UBreakIterator* breaks, std::u16string_view text, Mark mark)
{
    UErrorCode error = U_ZERO_ERROR;
    ubrk_setText(breaks, text.data(), static_cast<std::int32_t>(text.size()), &error);
    requireIcuMemory(error);
    if (U_FAILURE(error))
        return;
    for (std::int32_t at = ubrk_first(breaks); at != UBRK_DONE; at = ubrk_next(breaks)) {
        if (static_cast<std::size_t>(at) < text.size())
            mark(static_cast<std::size_t>(at));
    }
}

// Whether the unit begins a Chinese or Japanese character, with which no words are parted by blanks.
constexpr bool startsIdeograph(char16_t unit)
{
    // The fourth range holds high surrogates: 0xD840 to 0xD88F begin the characters from U+20000
    // to U+33FFF. The gap after 0x312F leaves out Korean letters.
    constexpr std::pair<char16_t, char16_t> ranges[] = {
        {0x2E80, 0x312F}, {0x3190, 0x9FFF}, {0xD840, 0xD88F}, {0xF900, 0xFAFF}, {0xFF01, 0xFF60}};
    return unit >= ranges[0].first
        && std::ranges::any_of(ranges, [=](auto range) { return unit >= range.first && unit <= range.second; });
}

// Whether the letter is of a script such as Thai, which writes words without blanks between them.
bool isOfUnspacedScript(char16_t c)
{
    constexpr char16_t firstThai = 0x0E00;
    // The comparison comes first to spare the property lookup for the many letters below Thai.
    return c >= firstThai && u_getIntPropertyValue(c, UCHAR_LINE_BREAK) == U_LB_COMPLEX_CONTEXT;
}

// Tells how a glyph may take part when a line is widened. Blanks and kashidas count wherever they
// stand, but ideographs and letters of unspaced scripts only at the start of a cluster, so that no
// space is put down for a mark or the second half of a pair.
Justification justificationOf(char16_t c, const ScriptAnalysis& analysis, bool clusterStart)
{
    if (c == u' ' || c == noBreakSpace)
        return analysis.script == USCRIPT_ARABIC ? Justification::arabicBlank : Justification::blank;
    if (c == kashida)
        return Justification::kashida;
    if (clusterStart && startsIdeograph(c))
        return Justification::ideograph;
    return clusterStart && isOfUnspacedScript(c) ? Justification::character : Justification::none;
}

// Characters in place of glyphs: one for each code unit; the second of a pair has no width.
void shapeCharacters(const Font& font, std::u16string_view text, const ScriptAnalysis& analysis, ShapedText& out)
{
    for (std::size_t i = 0; i < text.size(); ++i) {
        char16_t unit = text[i];
        // No shaping follows that would turn brackets round, so it is done here. Halves of a
        // surrogate pair have no mirror image of their own.
        if (analysis.rightToLeft && !U16_IS_SURROGATE(unit))
            unit = static_cast<char16_t>(u_charMirror(unit));
        // Both halves of a pair get the place of the first: a pair at units 3 and 4 has clusters 3
        // and 3.
        const bool second = i > 0 && U16_IS_TRAIL(unit) && U16_IS_LEAD(text[i - 1]);
        out.glyphs.push_back(unit);
        out.clusters.push_back(static_cast<std::uint16_t>(second ? i - 1 : i));
        out.attributes.push_back(
            {.clusterStart = !second, .zeroWidth = second, .justification = justificationOf(unit, analysis, !second)});
    }
    out.offsets.resize(text.size());
    out.advances.resize(text.size());
    // Measured in a second pass, because getCharacter is given the whole list with an index and
    // the unit after i must already be in it.
    for (std::size_t i = 0; i < text.size(); ++i)
        out.advances[i] = font.toDeviceWidth(font.getTypeface().getCharacter(out.glyphs, i).advance);
}

} // namespace

const DigitSubstitution& getDigitSubstitution()
{
    // Worked out once for the process, at the first call. If memory runs out, the exception leaves
    // the value unset and the next call tries again.
    static const DigitSubstitution substitution = [] {
        DigitSubstitution result;
        UErrorCode error = U_ZERO_ERROR;
        const std::string locale = toUtf8(localeName(getUserLocale()));
        const NumberingSystem system(unumsys_open(locale.c_str(), &error));
        requireIcuMemory(error);
        // Room for ten digits of two code units each. Such digits give a length of 20 and are
        // turned down by the test for 10, because a single char16_t could not hold their zero.
        char16_t digits[20] = {};
        // The error is tested first, since system may be null after a failure. Systems that are
        // not ten plain digits in a row, or that use the ASCII digits anyway, leave the result as
        // constructed.
        if (U_FAILURE(error) || unumsys_isAlgorithmic(system.get()) || unumsys_getRadix(system.get()) != 10
            || unumsys_getDescription(system.get(), digits, 20, &error) != 10 || digits[0] == u'0')
            return result;
        result.zero = digits[0];
        // Arabic digits depend on the text around them; those of other scripts replace the ASCII
        // digits everywhere.
        result.mode = scriptOf(result.zero) == USCRIPT_ARABIC || u_charDirection(result.zero) == U_ARABIC_NUMBER
            ? DigitSubstitution::Mode::afterTextOfTheScript
            : DigitSubstitution::Mode::always;
        return result;
    }();
    return substitution;
}

// Keeps the length, so that places and clusters found for the run still hold. With a zero of
// 0x0660 the digit 3 becomes 0x0663.
std::u16string withDigitsFrom(char16_t zero, std::u16string_view run)
{
    std::u16string result(run);
    std::ranges::transform(run, result.begin(),
        [=](char16_t unit) { return isAsciiDigit(unit) ? static_cast<char16_t>(zero + (unit - u'0')) : unit; });
    return result;
}

// Whether the run would be ordered the same if its ASCII digits were replaced. Only zeros with the
// direction of Arabic numbers can change the order, because the bidirectional algorithm treats
// signs beside those differently.
bool keepsOrderWithDigitsFrom(char16_t zero, std::u16string_view run)
{
    if (u_charDirection(zero) != U_ARABIC_NUMBER)
        return true;
    auto isDigitAt = [&](std::size_t i) { return i < run.size() && isAsciiDigit(run[i]); };
    for (std::size_t i = 0; i < run.size(); ++i) {
        const UCharDirection direction = u_charDirection(run[i]);
        // A single comma or full stop between two digits belongs to the number in both cases, so
        // 1,5 passes while 1+5 does not. At i = 0 the subtraction wraps to a huge index, which
        // isDigitAt rejects.
        const bool joinsDigits = direction == U_COMMON_NUMBER_SEPARATOR && isDigitAt(i - 1) && isDigitAt(i + 1);
        if (!joinsDigits && direction >= U_EUROPEAN_NUMBER_SEPARATOR && direction <= U_OTHER_NEUTRAL
            && direction != U_ARABIC_NUMBER)
            return false;
    }
    return true;
}

// Whether the letters on the two sides of place are written joined, so that a run cut there still
// needs the joined forms at its edge.
bool joinsAt(std::u16string_view text, std::size_t place)
{
    if (place == 0 || place >= text.size()) // as for most runs
        return false;
    auto getType = [&](std::size_t i) { return u_getIntPropertyValue(text[i], UCHAR_JOINING_TYPE); };
    auto isAmong = [](std::int32_t type, std::initializer_list<UJoiningType> types) {
        return std::ranges::count(types, type) > 0;
    };
    constexpr std::size_t mostMarks = 8; // on a letter; a damaged text may pile up thousands
    std::size_t before = place, after = place;
    // Marks do not interrupt a join, so the search steps over them to the letters. If more than
    // mostMarks lie on one side, it ends on a mark and the answer is false.
    while (before > 0 && place - before < mostMarks && getType(before - 1) == U_JT_TRANSPARENT)
        --before;
    while (after < text.size() && after - place < mostMarks && getType(after) == U_JT_TRANSPARENT)
        ++after;
    // The earlier letter has to join forwards and the later one backwards. Beh before alef joins;
    // alef before beh does not, as alef joins only to the letter before it.
    return before > 0 && after < text.size()
        && isAmong(getType(before - 1), {U_JT_DUAL_JOINING, U_JT_LEFT_JOINING, U_JT_JOIN_CAUSING})
        && isAmong(getType(after), {U_JT_DUAL_JOINING, U_JT_RIGHT_JOINING, U_JT_JOIN_CAUSING});
}

bool isRightToLeft(std::u16string_view paragraph)
{
    constexpr char16_t firstHebrew = 0x0590; // no character before it is written from right to left
    if (std::ranges::all_of(paragraph, [](char16_t unit) { return unit < firstHebrew; }))
        return false;
    // The first character with a strong direction decides; a text without one counts as left to
    // right.
    return ubidi_getBaseDirection(paragraph.data(), static_cast<std::int32_t>(paragraph.size())) == UBIDI_RTL;
}

// Read by shape at its end, so a change affects later calls on the same thread but not glyphs
// already shaped.
static thread_local bool hasJapaneseForms = false;

void drawJapaneseForms(bool isOn) { hasJapaneseForms = isOn; }
bool drawsJapaneseForms() { return hasJapaneseForms; }

static std::string withLikelyScript(const std::string& tag)
{
    std::array<char, ULOC_FULLNAME_CAPACITY> full {};
    UErrorCode error = U_ZERO_ERROR;
    // One char less than the array has is offered, so a zero is left at the end even if the tag
    // fills the rest.
    uloc_addLikelySubtags(tag.c_str(), full.data(), full.size() - 1, &error);
    requireIcuMemory(error);
    return full.data();
}

// Guesses the language from the script that has the most weight among the letters, and prefers the
// user's own language where it is written in that script.
std::string findLanguage(std::u16string_view text, bool isJapanese)
{
    std::map<UScriptCode, std::size_t> letters;
    for (const char16_t unit : text) {
        constexpr char16_t firstKana = 0x3041, lastKana = 0x30FF;
        isJapanese = isJapanese || (unit >= firstKana && unit <= lastKana);
        // Latin letters weigh half: five of them count 5 and lose to three Cyrillic letters, which
        // count 6.
        if (u_isalpha(unit)) // Latin names and codes are common in all languages
            letters[scriptOf(unit)] += scriptOf(unit) == USCRIPT_LATIN ? 1 : 2;
    }
    const std::string user = toUtf8(localeName(getUserLocale()));
    const auto most = std::ranges::max_element(letters, {}, &std::pair<const UScriptCode, std::size_t>::second);
    // Digits, blanks and signs alone say nothing about the language.
    if (most == letters.end())
        return user;
    // Kana count as Han here, so the flag set in the loop is what tells Japanese from Chinese.
    if (most->first == USCRIPT_HAN)
        return isJapanese ? "ja" : user.starts_with("zh") || user.starts_with("ja") ? user : "zh";
    const std::string script = uscript_getShortName(most->first);
    // A user with ru_RU gets ru_Cyrl_RU, which contains _Cyrl, and keeps that locale for Cyrillic
    // text. For others und_Cyrl is completed in the same way and cut to ru.
    const bool isUsers = withLikelyScript(user).find('_' + script) != std::string::npos;
    const std::string usual = withLikelyScript("und_" + script);
    return isUsers ? user : usual.substr(0, usual.find('_'));
}

std::vector<ScriptItem> itemise(std::u16string_view paragraph, std::uint8_t baseLevel, const DigitSubstitution& digits)
{
    std::vector<ScriptItem> items;
    itemise(paragraph, baseLevel, digits, items);
    return items;
}

// Refills the caller's list, so its memory can serve many paragraphs. The items cover the
// paragraph without gaps: each one ends where the next starts.
void itemise(std::u16string_view paragraph, std::uint8_t baseLevel, const DigitSubstitution& digits,
    std::vector<ScriptItem>& items)
{
    // A view of the thread's buffer; findLevels must not be called again before the loop is done.
    const std::span<const UBiDiLevel> levels = findLevels(paragraph, baseLevel);
    items.clear();
    bool afterControl = false;
    bool onlyDigits = false;
    std::uint16_t scriptBefore = USCRIPT_COMMON; // of the last letter

    // An item can be marked as digits only once it is complete. Until then it keeps the common
    // script, so that a letter which follows can still join it.
    auto finishItem = [&] {
        if (!items.empty() && onlyDigits)
            items.back().analysis.script = digitsScript;
    };
    for (std::size_t start = 0, next = 0; start < paragraph.size(); start = next) {
        UChar32 c = 0;
        // Moves next by one or two units, so a surrogate pair is not split between items.
        U16_NEXT(paragraph.data(), next, paragraph.size(), c);
        const std::uint16_t script = static_cast<std::uint16_t>(scriptOf(c));
        // ICU counts the two joiners as control characters, but they must stay in the item of the
        // letters whose forms they decide.
        const bool control = u_iscntrl(c) && !isJoiner(c);
        const bool digit = isAsciiDigit(c);
        if (script != USCRIPT_COMMON)
            scriptBefore = script;
        const char16_t zero = digit && usesDigitsOf(digits, scriptBefore, baseLevel) ? digits.zero : u'\0';

        ScriptAnalysis* current = items.empty() ? nullptr : &items.back().analysis;
        const bool sameScript =
            current && (script == USCRIPT_COMMON || current->script == USCRIPT_COMMON || script == current->script);
        // A control character gets an item of its own, hence the look at both sides. The text 12,
        // tab, abc makes three items: digits, common and Latin.
        if (!current || !sameScript || control || afterControl || levels[start] != current->level) {
            finishItem();
            items.push_back({start,
                {.script = script,
                    .level = levels[start],
                    .rightToLeft = (levels[start] & 1) != 0,
                    .zeroDigit = zero}});
            onlyDigits = true;
        } else if (current->script == USCRIPT_COMMON) {
            // An item that began with blanks, signs or digits takes the script of its first
            // letter.
            current->script = script;
        }
        // Holds for the whole item, because shape replaces every ASCII digit in it.
        if (zero != 0)
            items.back().analysis.zeroDigit = zero;
        onlyDigits = onlyDigits && digit;
        afterControl = control;
    }
    finishItem();
}

// Scripts that are not listed count as complex.
ScriptProperties getScriptProperties(std::uint16_t script)
{
    switch (script) {
    case digitsScript:
        return {.complex = false, .numeric = true};
    case USCRIPT_COMMON:
    case USCRIPT_INHERITED:
    case USCRIPT_LATIN:
    case USCRIPT_GREEK:
    case USCRIPT_CYRILLIC:
    case USCRIPT_ARMENIAN:
    case USCRIPT_GEORGIAN:
    case USCRIPT_HAN:
    case USCRIPT_HANGUL:
    case USCRIPT_YI:
        return {};
    default:
        return {.complex = true, .numeric = false};
    }
}

std::vector<CharacterBreak> findBreaks(std::u16string_view paragraph)
{
    std::vector<CharacterBreak> result(paragraph.size());
    thread_local const BreakIterator lines = openBreaks(UBRK_LINE);
    // The start of the text is reported as a boundary too, but there is no line before it to
    // break.
    forEachBreak(lines.get(), paragraph, [&](std::size_t at) { result[at].softBreak = at > 0; });

    // A line feed alone is a stop, after a carriage return it is not; other letters that stand alone always are.
    if (std::ranges::all_of(paragraph, standsAlone) && paragraph.find(u'\n') == std::u16string_view::npos) {
        // Each unit is a character of its own here, which saves the slower search by ICU.
        for (CharacterBreak& character : result)
            character.characterStop = true;
    } else {
        thread_local const BreakIterator characters = openBreaks(UBRK_CHARACTER);
        forEachBreak(characters.get(), paragraph, [&](std::size_t at) { result[at].characterStop = true; });
    }
    for (std::size_t i = 0; i < paragraph.size(); ++i)
        result[i].whiteSpace = u_isWhitespace(paragraph[i]);
    return result;
}

HResult shape(const Font& font, std::u16string_view text, const ScriptAnalysis& analysis, ShapedText& out)
{
    // Emptied before the length is tested, so a refused call leaves no glyphs of an earlier one.
    // The vectors keep their memory for the next run.
    out.glyphs.clear();
    out.attributes.clear();
    out.advances.clear();
    out.offsets.clear();
    out.clusters.clear();
    out.width = 0;
    // Glyph numbers are stored in clusters with 16 bits, so the length must have a limit.
    if (text.size() > longestRun)
        return E_INVALIDARG;

    std::u16string substituted;
    // If the font has no glyph for the other zero, the ASCII digits stay.
    const bool hasDigits = analysis.zeroDigit != 0 && font.getTypeface().getCharacter(analysis.zeroDigit).glyph != 0;
    // From here text is a view of substituted, which therefore has to live until the end of the
    // call.
    if (hasDigits)
        text = substituted = withDigitsFrom(analysis.zeroDigit, text);

    if (analysis.noGlyphIndices) {
        shapeCharacters(font, text, analysis, out);
        out.width = std::accumulate(out.advances.begin(), out.advances.end(), 0);
        return S_OK;
    }

    Typeface& typeface = font.getTypeface();
    bool anyFound = false;
    bool anyMissing = false;
    // Appends one glyph and expects clusters in rising order. Units skipped since the last cluster
    // belong to that cluster: glyphs for units 0 and 2 give the clusters 0 0 1.
    auto add = [&](const ShapedGlyph& glyph, std::size_t cluster) {
        const bool clusterStart = out.clusters.size() <= cluster;
        if (clusterStart) {
            out.clusters.resize(cluster, out.clusters.empty() ? std::uint16_t {0} : out.clusters.back());
            out.clusters.push_back(static_cast<std::uint16_t>(out.glyphs.size()));
        }
        const std::int32_t advance = font.toDeviceWidth(glyph.advance);
        out.glyphs.push_back(glyph.glyph);
        out.advances.push_back(advance);
        out.offsets.push_back({font.toDeviceWidth(glyph.x), font.toDeviceHeight(glyph.y)});
        out.attributes.push_back({.clusterStart = clusterStart,
            .diacritic = !clusterStart && glyph.advance == 0,
            .zeroWidth = glyph.advance == 0,
            .justification = justificationOf(text[cluster], analysis, clusterStart)});
        out.width += advance;
        anyMissing = anyMissing || glyph.glyph == 0;
        // Blanks do not count as found, since a font may have them without having the script.
        anyFound = anyFound || (glyph.glyph != 0 && !u_isWhitespace(text[cluster]));
    };

    // Word by word, since the same words come again and again.
    const std::uint16_t script = analysis.script == digitsScript ? std::uint16_t {USCRIPT_COMMON} : analysis.script;
    for (std::size_t start = 0, end = 0; start < text.size(); start = end) {
        // A blank is a piece by itself; ab cd is shaped as ab, blank, cd.
        end = text[start] == u' ' ? start + 1 : std::min(text.find(u' ', start), text.size());
        const std::u16string_view word = text.substr(start, end - start);
        // Such words need no shaping, and each code unit gives exactly one glyph.
        if (word == u" " || (!analysis.rightToLeft && typeface.drawsAlone(word))) {
            for (std::size_t i = start; i < end; ++i) {
                const Typeface::Character character = typeface.getCharacter(text[i]);
                add({.glyph = character.glyph, .advance = character.advance}, i);
            }
        } else {
            // A joiner at the edge of the run makes the outer letter take its joined form although
            // its neighbour lies in another run. Only the first and the last piece touch an edge.
            const std::u16string_view joinerBefore(&joiner, analysis.joinsBefore && start == 0);
            const std::u16string_view joinerAfter(&joiner, analysis.joinsAfter && end == text.size());
            std::u16string joined;
            if (!joinerBefore.empty() || !joinerAfter.empty())
                joined.append(joinerBefore).append(word).append(joinerAfter);
            const std::shared_ptr<const ShapedWord> shaped =
                typeface.shapeWord({joined.empty() ? word : joined, script, analysis.rightToLeft});
            for (const ShapedGlyph& glyph : shaped->glyphs) {
                // Leaves out the glyphs of the added joiners. With both around three letters,
                // clusters 0 to 4 become a wrapped huge number, 0, 1, 2 and 3; the first and the
                // last fail the test.
                if (const std::size_t at = glyph.cluster - joinerBefore.size(); at < word.size())
                    add(glyph, start + at);
            }
        }
    }
    // Units after the last cluster start belong to that cluster; without any glyph they all get 0.
    out.clusters.resize(text.size(), out.clusters.empty() ? std::uint16_t {0} : out.clusters.back());
    // Only glyph numbers are passed on, so advances, offsets and clusters remain those of the
    // glyphs found before.
    if (hasJapaneseForms)
        typeface.takeJapaneseForms(out.glyphs);
    // Reported only if not a single visible character was found; a run covered in part succeeds.
    // The glyphs are filled in either way.
    return analysis.script != 0 && anyMissing && !anyFound ? scriptNotInFont : S_OK;
}

// Shares the width of each cluster among its code units. Clusters 0 0 1 with advances 10 and 6
// give the widths 5, 5 and 6.
std::vector<std::int32_t> getLogicalWidths(
    std::span<const std::uint16_t> clusters, std::span<const std::int32_t> advances)
{
    std::vector<std::int32_t> widths(clusters.size());
    for (std::size_t start = 0, end = 0; start < clusters.size(); start = end) {
        end = start + 1;
        while (end < clusters.size() && clusters[end] == clusters[start])
            ++end;
        const std::size_t lastGlyph = end < clusters.size() ? clusters[end] : advances.size();
        std::int32_t width = 0;
        for (std::size_t glyph = clusters[start]; glyph < lastGlyph; ++glyph)
            width += advances[glyph];
        auto count = static_cast<std::int32_t>(end - start);
        // Differences between running shares add up to exactly the width, which shares rounded one
        // by one might not.
        for (std::int32_t i = 0; i < count; ++i)
            widths[start + static_cast<std::size_t>(i)] = mulDiv(width, i + 1, count) - mulDiv(width, i, count);
    }
    return widths;
}

VisualOrder layoutRuns(std::span<const std::uint8_t> levels)
{
    VisualOrder order;
    layoutRuns(levels, order);
    return order;
}

// The two maps are inverse to each other. Levels 1 2 2 give visualToLogical 1 2 0, the runs from
// left to right, and logicalToVisual 2 0 1.
void layoutRuns(std::span<const std::uint8_t> levels, VisualOrder& order)
{
    auto count = static_cast<std::int32_t>(levels.size());
    order.visualToLogical.resize(levels.size());
    order.logicalToVisual.resize(levels.size());
    ubidi_reorderVisual(levels.data(), count, order.visualToLogical.data());
    ubidi_reorderLogical(levels.data(), count, order.logicalToVisual.data());
}

// Adds extra to the advances at the places that may be widened. If there are none, the advances
// come back unchanged.
std::vector<std::int32_t> justify(
    std::span<const GlyphAttributes> glyphs, std::span<const std::int32_t> advances, std::int32_t extra)
{
    std::vector<std::int32_t> result(advances.begin(), advances.end());
    std::vector<std::size_t> places;
    auto isIdeograph = [&](std::size_t i) { return glyphs[i].justification == Justification::ideograph; };
    for (std::size_t i = 0; i < glyphs.size(); ++i) {
        // Space may go on either side of an ideograph, but not inside a cluster and not after the
        // last glyph.
        const bool isBesideIdeograph =
            i + 1 < glyphs.size() && glyphs[i + 1].clusterStart && (isIdeograph(i) || isIdeograph(i + 1));
        // Depends on the order of the enumerators: those after ideograph take space wherever they
        // stand.
        if (glyphs[i].justification > Justification::ideograph || isBesideIdeograph)
            places.push_back(i);
    }
    if (places.empty()) {
        // Space after the last character would only move the text from its edge.
        for (std::size_t i = 0; i + 1 < glyphs.size(); ++i) {
            // Letters of unspaced scripts are moved apart only when the line offers no better
            // place.
            if (glyphs[i].justification == Justification::character && glyphs[i + 1].clusterStart)
                places.push_back(i);
        }
    }
    auto count = static_cast<std::int32_t>(places.size());
    // The shares add up to exactly extra: 12 over four places gives 3 to each.
    for (std::int32_t i = 0; i < count; ++i)
        result[places[static_cast<std::size_t>(i)]] += mulDiv(extra, i + 1, count) - mulDiv(extra, i, count);
    return result;
}

// Appends for each glyph the place in the text where its cluster starts. Clusters 0 0 1 3 with
// four glyphs and a textStart of 10 append 10 12 12 13.
void appendClusterStarts(std::span<const std::uint16_t> clusters, std::size_t glyphCount, std::size_t textStart,
    std::vector<std::uint32_t>& out)
{
    const std::size_t first = out.size();
    std::size_t start = 0;
    for (std::size_t end = 1; end < clusters.size(); ++end) {
        if (clusters[end] <= clusters[start])
            continue;
        // The clusters may be a slice of a longer run and so need not begin at 0. The limit keeps
        // the list from growing past the glyphs given.
        const std::size_t glyphEnd = std::min<std::size_t>(clusters[end] - clusters[0], glyphCount);
        out.resize(first + glyphEnd, static_cast<std::uint32_t>(textStart + start));
        start = end;
    }
    out.resize(first + glyphCount, static_cast<std::uint32_t>(textStart + start));
}

void drawScriptText(
    Surface& surface, Point position, const Rect* clip, const ScriptAnalysis& analysis, const ScriptRun& run)
{
    const Font* font = surface.getState().font.get();
    if (!font)
        return;
    // Kept between calls to save allocations, and therefore emptied first.
    thread_local std::vector<std::uint32_t> starts;
    thread_local GlyphLine shown;
    starts.clear();
    shown.clear();
    appendClusterStarts(run.clusters, run.glyphs.size(), 0, starts);
    auto show = [&](std::size_t i, std::int32_t width, GlyphOffset offset) {
        shown.glyphs.push_back(run.glyphs[i]);
        shown.advances.push_back(width);
        shown.offsets.push_back(offset);
        shown.clusters.push_back(starts[i]);
    };

    std::int32_t shift = 0; // of a letter and its marks
    for (std::size_t i = 0; i < run.glyphs.size(); ++i) {
        const std::int32_t advance = run.advances[i];
        const std::int32_t width = run.justified.empty() ? advance : run.justified[i];
        GlyphOffset offset = run.offsets.empty() ? GlyphOffset() : run.offsets[i];
        // Only a real kashida glyph that was widened is repeated; the advance is a divisor below
        // and must be above 0.
        if (width > advance && advance > 0 && !analysis.noGlyphIndices
            && font->getCharacter(run.glyphs[i]) == kashida) {
            // Strokes beside each other make one long stroke.
            const std::int32_t count = (width + advance - 1) / advance;
            // The count is rounded up, so the strokes overlap rather than leave gaps: 12 units
            // with a stroke of 5 make three steps of 4.
            for (std::int32_t k = 0; k < count; ++k)
                show(i, mulDiv(width, k + 1, count) - mulDiv(width, k, count), offset);
            continue;
        }
        // A glyph with an advance starts anew, while a mark without one keeps the shift of its
        // letter. A letter widened from 10 to 14 moves by 4, and its marks move with it.
        if (advance != 0)
            shift = 0;
        shift += width - advance;
        if (analysis.rightToLeft)
            offset.x += shift; // the added space follows the letter in reading order
        show(i, width, offset);
    }
    if (analysis.rightToLeft) {
        // Glyphs are handed to the surface from left to right, so the reading order is turned
        // round only now, after the shifts are known.
        shown.reverseFrom(0);
        // Turning the run round also put the halves of surrogate pairs in the wrong order; they
        // are exchanged again, each with its width.
        for (std::size_t i = 0; analysis.noGlyphIndices && i + 1 < shown.glyphs.size(); ++i) {
            if (U16_IS_TRAIL(shown.glyphs[i]) && U16_IS_LEAD(shown.glyphs[i + 1])) {
                std::swap(shown.glyphs[i], shown.glyphs[i + 1]);
                std::swap(shown.advances[i], shown.advances[i + 1]);
            }
        }
    }
    GlyphRun glyphs = shown.asRun(run.text);
    glyphs.glyphsAreCharacters = analysis.noGlyphIndices;
    surface.drawGlyphs(position, glyphs, clip);
}

} // namespace plat

/*
 * Checks the steps that bring a text of mixed scripts to a line. itemise cuts it into runs of one
 * script and direction, shape makes glyphs, clusters and advances of a run, layoutRuns puts the
 * runs into their visual order, and drawScriptText draws them. Further tests cover line breaks,
 * justification, digits, languages and joined letters. Small helpers turn the results into
 * strings, so that the tables of cases stay readable.
 */
#include "platform/drawing/ScriptText.h"
#include "Picture.h"
#include "UserLocale.h"
#include "platform/files/Text.h"

#include <numeric>

namespace plat {
namespace {

// At this size a character that fills a square is 100 wide, which is where that number in the
// tests below comes from.
std::shared_ptr<Font> arial() { return findFont({.height = -100, .face = u"Arial"}); }

// The items of a paragraph: each text, and whether it runs from right to left.
std::string itemsOf(std::u16string_view text, std::uint8_t baseLevel = 0)
{
    std::string result;
    std::vector<ScriptItem> items = itemise(text, baseLevel, {});
    for (std::size_t i = 0; i < items.size(); ++i) {
        // An item knows only its start, so it ends where the next one starts, or with the text.
        std::size_t end = i + 1 < items.size() ? items[i + 1].start : text.size();
        result += std::to_string(end - items[i].start) + (items[i].analysis.rightToLeft ? "< " : "> ");
    }
    return result;
}

TEST(ScriptText, itemisesByScriptAndDirection)
{
    // The numbers are lengths in UTF-16 units, so the single character U+20B9F counts as 2. A
    // blank stays with the run before it in "abc אבג" (4 and 3). Digits run from left to right
    // even between Hebrew words, and a tab and each half of a line end are items of their own.
    struct {
        std::u16string_view text;
        std::uint8_t baseLevel;
        const char* items;
    } const cases[] = {
        {u"", 0, ""},
        {u"Total: 12", 0, "9> "},
        {u"a\tb\r\nc", 0, "1> 1> 1> 1> 1> 1> "},
        {u"abc אבג", 0, "4> 3< "},
        {u"אבג 123 דה", 1, "4< 3> 3< "},
        {u"漢字とカナ", 0, "5> "},
        {u"x\U00020B9F", 0, "1> 2> "},
    };
    for (const auto& [text, baseLevel, items] : cases)
        EXPECT_EQ(itemsOf(text, baseLevel), items) << toUtf8(text);

    EXPECT_TRUE(getScriptProperties(itemise(u"אבג 123", 1, {})[1].analysis.script).numeric);
    EXPECT_TRUE(getScriptProperties(itemise(u"ไทย", 0, {})[0].analysis.script).complex);
}

// Returns the characters of a line from left to right.
std::string shownFromLeft(std::u16string_view text)
{
    // The base level is left to the text here, so its first letter decides the direction of the
    // whole line.
    const std::vector<ScriptItem> items = itemise(text, levelOfFirstLetter, {});
    std::vector<std::uint8_t> levels;
    for (const ScriptItem& item : items)
        levels.push_back(item.analysis.level);
    std::u16string shown;
    // layoutRuns takes one level for each item and returns the numbers of the items as they stand
    // from left to right.
    for (const std::int32_t index : layoutRuns(levels).visualToLogical) {
        const std::size_t item = static_cast<std::size_t>(index), start = items[item].start;
        std::u16string run(text.substr(start, item + 1 < items.size() ? items[item + 1].start - start : text.npos));
        if (items[item].analysis.rightToLeft)
            std::ranges::reverse(run);
        shown += run;
    }
    return toUtf8(shown);
}

TEST(ScriptText, aLineRunsLikeItsFirstLetter)
{
    // Digits and punctuation don't decide: "12: אבג 3.5" runs from right to left because its first
    // letter is Hebrew. The invisible mark U+200E counts as a letter from left to right, so the
    // full stop behind it stays on the right.
    const std::pair<std::u16string_view, const char*> cases[] = {
        {u"A2 אבג.", "A2 גבא."},
        {u"אבג A2.", ".A2 גבא"},
        {u"12: אבג 3.5", "3.5 גבא :12"},
        {u" אבג.", " .גבא"}, // a currency symbol behind its number
        {u"אבג. ", ".גבא "},
        {u"\u200Eאבג.", "\u200Eגבא."},
    };
    for (const auto& [text, shown] : cases)
        EXPECT_EQ(shownFromLeft(text), shown) << toUtf8(text);
}

TEST(ScriptText, findsTheLanguage)
{
    // The script of the text outweighs the locale unless the locale's language is written in it:
    // Arabic letters are "ar" for an Austrian but "fa-IR" for a Persian. Without letters the
    // locale decides. Chinese characters alone are Japanese only if the caller says so, while kana
    // settle it by themselves.
    struct {
        const char* locale;
        std::u16string_view text;
        bool isJapanese;
        const char* language;
    } const cases[] = {
        {"de_AT.UTF-8", u"Preisliste", false, "de-AT"},
        {"de_AT.UTF-8", u"12.50", false, "de-AT"},
        {"de_AT.UTF-8", u"قائمة الأسعار A2", false, "ar"},
        {"fa_IR.UTF-8", u"قائمة", false, "fa-IR"},
        {"C", u"ราคา", false, "th"},
        {"C", u"価格", false, "zh"},
        {"C", u"価格", true, "ja"},
        {"C", u"価格の一覧", false, "ja"},
        {"zh_TW.UTF-8", u"價格", false, "zh-TW"},
        {"ja_JP.UTF-8", u"Prices", false, "en"},
    };
    for (const auto& [locale, text, isJapanese, language] : cases) {
        const UserLocale user(locale);
        EXPECT_EQ(findLanguage(text, isJapanese), language) << locale << " " << toUtf8(text);
    }
}

TEST(ScriptText, drawsJapaneseForms)
{
    // Returns the points of the outline, so that forms are compared by their shape and not by
    // glyph numbers.
    auto outline = [](std::uint8_t characterSet, std::u16string_view text = u"直") {
        const std::shared_ptr<Font> font = findFont({.height = -100, .characterSet = characterSet, .face = u"Arial"});
        GlyphLine line;
        font->shapeLine(text, line);
        return font->getOutline(line.glyphs.at(0)).points;
    };
    constexpr std::uint8_t chinese = 134;
    const auto usual = outline(defaultCharacterSet), japanese = outline(japaneseCharacterSet);
    // Shows that the fonts really have two forms of this character; if not, the comparisons below
    // would prove nothing.
    EXPECT_NE(usual, japanese);
    constexpr std::u16string_view middleDot = u"・"; // Fonts may use its glyph for the dot of Latin letters, too.
    const auto dot = outline(defaultCharacterSet, middleDot);
    drawJapaneseForms(true);
    EXPECT_EQ(outline(defaultCharacterSet, middleDot), dot);
    // The switch changes only the default character set. A font that asks for the Chinese one
    // keeps its usual form.
    EXPECT_EQ(outline(defaultCharacterSet), japanese);
    EXPECT_EQ(outline(chinese), usual);
    // The setting outlasts the call, so it has to be taken back for the tests that follow.
    drawJapaneseForms(false);
    EXPECT_EQ(outline(defaultCharacterSet), usual);
}

TEST(ScriptText, digitsFollowTheirLocale)
{
    DigitSubstitution arabic {DigitSubstitution::Mode::afterTextOfTheScript, u'\u0660'};
    // The digits change only behind Arabic text; behind "price" the zero digit stays 0, which
    // means no substitution.
    EXPECT_EQ(itemise(u"سعر 12", 1, arabic).back().analysis.zeroDigit, u'\u0660');
    EXPECT_EQ(itemise(u"price 12", 0, arabic)[0].analysis.zeroDigit, 0);

    ShapedText shaped;
    ShapedText expected;
    // Each digit is added to the zero digit, so "1" becomes U+FF10 + 1 = U+FF11.
    ASSERT_EQ(shape(*arial(), u"12", {.zeroDigit = u'\uFF10'}, shaped), S_OK);
    ASSERT_EQ(shape(*arial(), u"\uFF11\uFF12", {}, expected), S_OK);
    EXPECT_EQ(shaped.glyphs, expected.glyphs);
    // Digits that no font has stay as they are.
    ASSERT_EQ(shape(*arial(), u"12", {.zeroDigit = u'\u0378'}, shaped), S_OK);
    ASSERT_EQ(shape(*arial(), u"12", {}, expected), S_OK);
    EXPECT_EQ(shaped.glyphs, expected.glyphs);
}

// "|" before each character where a line may end.
std::u16string breaksOf(std::u16string_view text)
{
    std::u16string result;
    std::vector<CharacterBreak> breaks = findBreaks(text);
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (breaks[i].softBreak)
            result += u'|';
        result += text[i];
    }
    return result;
}

TEST(ScriptText, findsBreaks)
{
    // A blank or hyphen stays at the end of its line, so the break comes behind it. The separators
    // within a number allow none.
    EXPECT_EQ(breaksOf(u"two words, well-known"), u"two |words, |well-|known");
    EXPECT_EQ(breaksOf(u"1,234.50 \u20AC"), u"1,234.50 |\u20AC");
    EXPECT_EQ(breaksOf(u"日本語。"), u"日|本|語。");
    EXPECT_EQ(breaksOf(u"ภาษาไทย"), u"ภาษา|ไทย"); // from the dictionary

    // The units are: 0 the "e", 1 its accent, 2 the blank, 3 and 4 the two halves of the emoji, 5
    // the no-break space. The cursor can't stop at an accent or between the halves.
    std::vector<CharacterBreak> breaks = findBreaks(u"e\u0301 \U0001F600\u00A0");
    EXPECT_TRUE(breaks[0].characterStop);
    EXPECT_FALSE(breaks[1].characterStop);
    EXPECT_TRUE(breaks[2].whiteSpace);
    EXPECT_FALSE(breaks[4].characterStop);
    EXPECT_FALSE(breaks[5].whiteSpace); // holds its neighbours together
}

// Shapes the text's first item as a line layout does: when no face has the script, without it.
ShapedText shapeFirst(std::u16string_view text, HResult* first = nullptr)
{
    // The analysis of the first item serves for the whole text, so a letter of another script
    // further on is shaped with it as well.
    ScriptAnalysis analysis = itemise(text, 0, {})[0].analysis;
    ShapedText shaped;
    HResult result = shape(*arial(), text, analysis, shaped);
    // Tells the caller how the first attempt went, since the result is overwritten when the second
    // one is made.
    if (first)
        *first = result;
    if (result == scriptNotInFont) {
        analysis.script = 0;
        result = shape(*arial(), text, analysis, shaped);
    }
    EXPECT_EQ(result, S_OK);
    // Clusters have one entry for each unit of the text, while attributes and advances have one
    // for each glyph. The numbers differ as soon as an accent or a surrogate pair occurs.
    EXPECT_EQ(shaped.clusters.size(), text.size());
    EXPECT_EQ(shaped.attributes.size(), shaped.glyphs.size());
    EXPECT_EQ(shaped.advances.size(), shaped.glyphs.size());
    EXPECT_EQ(shaped.width, std::accumulate(shaped.advances.begin(), shaped.advances.end(), 0));
    return shaped;
}

TEST(ScriptText, clustersStandInTheOrderOfTheText)
{
    using Clusters = std::vector<std::uint16_t>;
    // Each entry is the number of the glyph that the unit's cluster starts with. The numbers rise
    // for Hebrew, too, because glyphs are kept in the order of the text and not from left to
    // right.
    EXPECT_EQ(shapeFirst(u"ab c").clusters, (Clusters {0, 1, 2, 3}));
    EXPECT_EQ(shapeFirst(u"שלום").clusters, (Clusters {0, 1, 2, 3}));
    EXPECT_EQ(shapeFirst(u"x\u030A\u0323y").clusters.front(), 0);
    EXPECT_EQ(shapeFirst(u"x\u030A\u0323y").clusters[2], 0);

    ShapedText pair = shapeFirst(u"\U00020B9F字");
    // Both halves of the pair point to glyph 0, so the next character has glyph 1 although it is
    // the third unit.
    EXPECT_EQ(pair.clusters, (Clusters {0, 0, 1}));
    EXPECT_EQ(pair.advances, (std::vector<std::int32_t> {100, 100}));
}

TEST(ScriptText, aScriptWithoutAFontIsShownAsBoxes)
{
    HResult first = S_OK;
    ShapedText shaped = shapeFirst(u"\U00011900\U00011901", &first); // Dives Akuru
    EXPECT_EQ(first, scriptNotInFont);
    // Four units make two characters, and each gets glyph 0, the box for what is missing.
    EXPECT_EQ(shaped.glyphs, (std::vector<GlyphNumber> {0, 0}));
    EXPECT_GT(shaped.width, 0);

    // One letter that is missing doesn't spoil the others.
    shapeFirst(u"ab\u0E01", &first);
    EXPECT_EQ(first, S_OK);

    ShapedText tooLong;
    // Clusters are numbers of 16 bits, so the length of a text has a limit, and 32769 units must
    // be refused with an error.
    EXPECT_EQ(shape(*arial(), std::u16string(32769, u'x'), {}, tooLong), E_INVALIDARG);
}

TEST(ScriptText, charactersCanStandForGlyphs)
{
    ShapedText shaped;
    // Without glyph indices the UTF-16 units themselves stand in the place of glyphs. The bracket
    // is mirrored because the run goes from right to left. A pair takes two places, 1 and 2, so
    // the bracket is at 3, and only the first half has a width.
    ASSERT_EQ(shape(*arial(), u"a\U00020B9F(", {.rightToLeft = true, .noGlyphIndices = true}, shaped), S_OK);
    EXPECT_EQ(shaped.glyphs, (std::vector<GlyphNumber> {u'a', 0xD842, 0xDF9F, u')'}));
    EXPECT_EQ(shaped.clusters, (std::vector<std::uint16_t> {0, 1, 1, 3}));
    EXPECT_EQ(shaped.advances[1], 100);
    EXPECT_EQ(shaped.advances[2], 0);
}

TEST(ScriptText, logicalWidthsShareOutClusters)
{
    // The first three units share glyphs 0 and 1, which are 10 + 1 = 11 wide. Rounding the
    // positions 3.67, 7.33 and 11 gives the widths 4, 3 and 4, so nothing is lost. The last unit
    // has glyph 2 to itself.
    EXPECT_EQ(getLogicalWidths(std::vector<std::uint16_t> {0, 0, 0, 2}, std::vector<std::int32_t> {10, 1, 5}),
        (std::vector<std::int32_t> {4, 3, 4, 5}));
}

TEST(ScriptText, justifiesBlanksBeforeCharacters)
{
    std::vector<GlyphAttributes> letters(3, {.clusterStart = true, .justification = Justification::character});
    std::vector<std::int32_t> advances {10, 10, 10};
    // The 5 extra units are shared by the letters that have another behind them, as 3 and 2. The
    // last one gets nothing, because space behind it wouldn't be seen.
    EXPECT_EQ(justify(letters, advances, 5), (std::vector<std::int32_t> {13, 12, 10})); // as in Thai
    letters[1].justification = Justification::blank;
    // As soon as there is a blank, it takes all 5, and ordinary letters keep their widths.
    EXPECT_EQ(justify(letters, advances, 5), (std::vector<std::int32_t> {10, 15, 10}));
    letters[0].justification = Justification::ideograph; // as in a Chinese line with one blank
    EXPECT_EQ(justify(letters, advances, 5), (std::vector<std::int32_t> {13, 12, 10}));
}

TEST(ScriptText, lettersJoinAcrossJoinersAndFormats)
{
    EXPECT_EQ(itemise(u"\u0DC1\u0DCA\u200D\u0DBB\u0DD3", 0, {}).size(), 1U); // a Sinhala syllable
    const std::u16string_view word = u"\u0645\u0645\u0645";
    ShapedText whole, part;
    ASSERT_EQ(shape(*arial(), word, {.script = 2, .rightToLeft = true}, whole), S_OK);
    for (std::size_t i = 0; i < word.size(); ++i) {
        // Each letter is shaped alone and told only whether it joins on either side. That must
        // give the same initial, middle and final form as in the whole word, or a word cut into
        // several runs would fall apart.
        const ScriptAnalysis analysis {
            .script = 2, .rightToLeft = true, .joinsBefore = i > 0, .joinsAfter = i + 1 < word.size()};
        ASSERT_EQ(shape(*arial(), word.substr(i, 1), analysis, part), S_OK);
        EXPECT_EQ(part.glyphs[0], whole.glyphs[i]) << i;
        EXPECT_EQ(part.width, whole.advances[i]) << i;
    }
    // The number is the position in the text at which the two sides would join.
    EXPECT_TRUE(joinsAt(u"\u0645\u064E\u0627", 2)); // behind a vowel mark
    EXPECT_FALSE(joinsAt(u"\u0627\u0645", 1)); // which never joins to the next letter
    // Position 1 is the end of this text, so there is nothing to join with.
    EXPECT_FALSE(joinsAt(u"\u0645", 1));
}

// They may come from another system. Only the letter with its accent is in the font.
TEST(ScriptText, accentsThatAreStoredApartAreThoseOfTheFont)
{
    ShapedText apart, together;
    // The eight units here must become the same glyphs as the six below, so a letter and its
    // accent are put together before glyphs are chosen.
    ASSERT_EQ(shape(*arial(), u"Dvor\u030Ca\u0301k", {}, apart), S_OK);
    ASSERT_EQ(shape(*arial(), u"Dvo\u0159\u00E1k", {}, together), S_OK);
    EXPECT_EQ(apart.glyphs, together.glyphs);
    EXPECT_EQ(apart.width, together.width);
}

TEST(ScriptText, ordersRuns)
{
    // Runs of the highest level are reversed first: level 2 is a single run and stays, then the
    // runs 1 to 3 are turned round together. This order is its own inverse, so both lists are the
    // same.
    VisualOrder order = layoutRuns(std::vector<std::uint8_t> {0, 1, 2, 1});
    EXPECT_EQ(order.visualToLogical, (std::vector<std::int32_t> {0, 3, 2, 1}));
    EXPECT_EQ(order.logicalToVisual, (std::vector<std::int32_t> {0, 3, 2, 1}));
}

// What plain text shows must be what a layout shows that takes all the steps itself.
TEST(ScriptText, drawsRightToLeftRuns)
{
    // The bracket is there because it must be mirrored, which would show in only one of the
    // pictures if one way of drawing forgot it.
    std::u16string_view text = u"שלו(ם";
    std::shared_ptr<Font> font = findFont({.height = -24, .face = u"Arial"});
    ScriptAnalysis analysis = itemise(text, 1, {})[0].analysis;
    ShapedText shaped;
    ASSERT_EQ(shape(*font, text, analysis, shaped), S_OK);

    Bitmap steps = whiteBitmap(90, 30);
    std::unique_ptr<Surface> surface = createBitmapSurface(steps);
    surface->setFont(font);
    // The point given is the right end of the text now, so drawing at shaped.width fills the same
    // columns as the plain text that starts at 0.
    surface->setTextAlign(TextAlign::right);
    drawScriptText(*surface, {shaped.width, 0}, nullptr, analysis,
        {text, shaped.clusters, shaped.glyphs, shaped.advances, {}, shaped.offsets});

    Bitmap plain = whiteBitmap(90, 30);
    surface = createBitmapSurface(plain);
    surface->setFont(font);
    surface->drawText({0, 0}, text);
    EXPECT_EQ(toText(steps), toText(plain));
    // Two empty pictures would be equal as well, so this makes sure that something was drawn.
    EXPECT_NE(toText(steps), toText(whiteBitmap(90, 30)));
}

} // namespace
} // namespace plat

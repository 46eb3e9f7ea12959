/*
 * Checks how fonts are found and replaced, how text is measured and broken, and that drawing
 * agrees with measuring. Most tests ask for a font by its description and compare numbers, which
 * rest on the fonts that the machine has. Others draw to a Cairo surface or a bitmap and look at
 * the ink. The death tests change environment variables in a child process, which reports its
 * result by its exit code.
 */
#include "platform/drawing/Font.h"
#include "Picture.h"
#include "UserLocale.h"
#include "platform/drawing/CairoSurface.h"
#include "platform/drawing/ScriptText.h"
#include "platform/drawing/Typeface.h"
#include "platform/files/Text.h"
#include "platform/locale/CodePages.h"
#include "platform/locale/SymbolFonts.h"

#include <filesystem>
#include <fstream>
#include <thread>

#include <cairo.h>

namespace plat {
namespace {

// Ten points are 10 / 72 of an inch, so 600 x 10 / 72 = 83. The minus sign asks for the size of
// the letters instead of the height of the cell.
constexpr std::int32_t tenPoints = -83; // at 600 units an inch

std::shared_ptr<Font> makeFont(std::u16string face, std::int32_t height = tenPoints)
{
    return findFont({.height = height, .face = std::move(face)});
}

// Samples with pairs that invite kerning or ligatures, scripts from right to left, wide
// characters, accents, a surrogate pair and Thai. None may be empty, because a test reads the last
// of their extents.
constexpr std::u16string_view texts[] = {
    u"Total amount 1,234.50",
    u"Ta ta fi AV 1111",
    u"שלום 123 עולם",
    u"السلام عليكم",
    u"日本語の文字",
    u"O\u2019Neill 好\u2019",
    u"e\u0301 o\u0308 \U00020B9Fx",
    u"ภาษาไทย",
};

TEST(Font, sameDescriptionGivesSameObject)
{
    FontDescription description {.height = tenPoints, .weight = 700, .face = u"Arial"};
    std::shared_ptr<Font> font = findFont(description);
    // Shared pointers compare by address, so this asks for the same object and not just for an
    // equal one. One differing field, italic, is enough for another.
    EXPECT_EQ(findFont(description), font);
    EXPECT_EQ(font->getDescription().face, u"Arial");
    description.italic = 1;
    EXPECT_NE(findFont(description), font);
}

// The metrics that reports with these faces were laid out with, in thousandths of the size.
TEST(Font, substitutesHaveTheMetricsOfTheFaceAskedFor)
{
    // Names are matched without regard to case, and a face that nobody knows gets the metrics of
    // Arial. In the fixed pitch of 600, the five characters of "Tax 1" are 3000 wide.
    struct {
        const char16_t* face;
        std::int32_t ascent, descent, leading, averageWidth, width;
    } const cases[] = {
        {u"Arial", 905, 212, 33, 442, 2501},
        {u"ARIAL", 905, 212, 33, 442, 2501},
        {u"Times New Roman", 891, 216, 42, 401, 2305},
        {u"Courier New", 833, 300, 0, 600, 3000},
        {u"Lucida Sans Typewriter", 833, 300, 0, 600, 3000},
        {u"Monotype Corsiva", 891, 216, 42, 401, 2305},
        {u"No Such Face", 905, 212, 33, 442, 2501},
    };
    for (const auto& [face, ascent, descent, leading, averageWidth, width] : cases) {
        std::shared_ptr<Font> font = makeFont(face, -1000);
        const FontMetrics& metrics = font->getMetrics();
        EXPECT_EQ(metrics.ascent, ascent) << toUtf8(face);
        EXPECT_EQ(metrics.descent, descent);
        EXPECT_EQ(metrics.height, ascent + descent);
        EXPECT_EQ(metrics.externalLeading, leading);
        EXPECT_EQ(metrics.averageWidth, averageWidth);
        EXPECT_EQ(font->getWidth(u"Tax 1"), width);
    }
}

TEST(Font, outlastsItsFile)
{
    const std::string path = std::string(std::getenv("TMPDIR")) + "/house.ttf";
    // Works on a copy, because the file is cut off below and the installed font must stay whole.
    std::filesystem::copy_file(FontDirectory::get().find(u"Arial", {})->getFile(), path);
    int count = 0;
    const std::unique_ptr<FcPattern, void (*)(FcPattern*)> pattern(
        FcFreeTypeQuery(reinterpret_cast<const FcChar8*>(path.c_str()), 0, nullptr, &count), FcPatternDestroy);
    static const InstalledFace face(pattern.get()); // which keeps what it has read for the whole process
    EXPECT_FALSE(face.getOutline(40).isEmpty());
    std::filesystem::resize_file(path, 10); // as cp does before it writes another version
    // Glyph 50 is asked for here for the first time, so its outline can't have been kept from the
    // call above. It has to come from font data that no longer depends on the file.
    EXPECT_FALSE(face.getOutline(50).isEmpty());
    EXPECT_TRUE(face.getDrawingFace(false, false));
}

TEST(Font, heightAndWidthAreTakenAsAskedFor)
{
    EXPECT_EQ(makeFont(u"Arial", 117)->getMetrics().height, 117); // positive: of the whole cell
    // Arial's average width at this size is 44 (442 thousandths), so 88 stretches the letters to
    // double width. The tolerance of 4 allows each of the four letters to be rounded by itself.
    FontDescription wide {.height = -100, .width = 88, .face = u"Arial"};
    EXPECT_EQ(findFont(wide)->getMetrics().averageWidth, 88);
    EXPECT_NEAR(findFont(wide)->getWidth(u"mmmm"), 2 * makeFont(u"Arial", -100)->getWidth(u"mmmm"), 4);
}

TEST(Font, extentsAndFittingCountAgreeWithTheWidth)
{
    std::shared_ptr<Font> font = makeFont(u"Arial");
    for (std::u16string_view text : texts) {
        // One entry for each UTF-16 unit tells how far the text reaches up to and including it.
        // The entries follow the order of the text, so they never fall, even from right to left.
        std::vector<std::int32_t> ends(text.size());
        font->getExtents(text, ends);
        EXPECT_EQ(ends.back(), font->getWidth(text));
        EXPECT_TRUE(std::ranges::is_sorted(ends));
        EXPECT_EQ(font->getFittingCount(text, ends.back()), text.size());
        // One unit less than the full width has to cost at least the last character.
        EXPECT_LT(font->getFittingCount(text, ends.back() - 1), text.size());
        EXPECT_EQ(font->getFittingCount(text, 0), 0U);
    }
    // Neither a letter and its accent nor the halves of a pair are torn apart.
    std::u16string_view clusters = u"e\u0301\U00020B9F";
    // The accent adds no width, so the cluster of two units is as wide as the "e" alone. One unit
    // less fits nothing, and one more still leaves out both halves of the pair.
    std::int32_t letter = font->getWidth(u"e\u0301");
    EXPECT_EQ(letter, font->getWidth(u"e"));
    EXPECT_EQ(font->getFittingCount(clusters, letter - 1), 0U);
    EXPECT_EQ(font->getFittingCount(clusters, letter + 1), 2U);
}

// Draws a bar after the text and measures its position.
TEST(Font, textIsDrawnAsWideAsItWasMeasured)
{
    auto rightEdge = [](const std::shared_ptr<Font>& font, std::u16string_view text) {
        // Without given extents the recording surface is unbounded, so no ink is clipped and its
        // extents tell where the drawing really ends.
        cairo_surface_t* page = cairo_recording_surface_create(CAIRO_CONTENT_COLOR_ALPHA, nullptr);
        std::unique_ptr<Surface> surface = createCairoSurface(page, {.horizontalDpi = 600, .verticalDpi = 600});
        surface->setFont(font);
        surface->drawText({0, 0}, text);
        double x = 0;
        double y = 0;
        double width = 0;
        double height = 0;
        cairo_recording_surface_ink_extents(page, &x, &y, &width, &height);
        cairo_surface_destroy(page);
        return x + width;
    };
    for (const char16_t* face : {u"Arial", u"Times New Roman", u"MS Gothic", u"SimSun"}) {
        std::shared_ptr<Font> font = makeFont(face);
        // The right edge of a lone bar is taken off again below, which leaves only how far the
        // text has pushed the bar. If the bar alone ends at 12 and behind a text at 212, the text
        // has moved it by 200.
        double bar = rightEdge(font, u"|");
        for (std::u16string_view text : texts) {
            const char16_t* leftToRightMark = isRightToLeft(text) ? u"\u200E" : u""; // or the bar would come first
            std::u16string barred = leftToRightMark + std::u16string(text) + u"|";
            EXPECT_EQ(rightEdge(font, barred) - bar, font->getWidth(text)) << toUtf8(text);
        }
    }
}

TEST(Font, missingSymbolFontsShowTheirUnicodeEquivalents)
{
    if (FontDirectory::get().hasFamily(u"Symbol") || FontDirectory::get().hasFamily(u"Wingdings"))
        GTEST_SKIP() << "the real fonts are installed";
    // A code may come as a plain character, in the private range from U+F000 on, or as the
    // character that a code page has for the byte: U+0178 and U+009F both mean 0x9F. What isn't a
    // code, like the Cyrillic letter, is shown as it is.
    struct {
        const char16_t* face;
        std::u16string_view text;
        std::u32string_view shown;
    } const cases[] = {
        {u"Symbol", u"s1 \u00B7\u00A3", U"σ1 •≤"},
        {u"SYMBOL", u"\uF073\uF0B7Ж", U"σ•Ж"},
        {u"Wingdings", u"J\u00FE\uF0FC\u0178\u009F", U"☺☑✓••"},
        {u"Wingdings", u"\u00E0a\U0001F5C0l", U"\U0001F86A♋\U0001F5C0●"},
        {u"Times New Roman", u"s", U"s"},
    };
    for (const auto& [face, text, expected] : cases) {
        std::shared_ptr<Font> font = makeFont(face);
        GlyphLine line;
        font->shapeLine(text, line);
        std::u32string shown;
        // Goes back from glyphs to characters, so the test sees what is shown and needs no glyph
        // numbers.
        for (const GlyphNumber glyph : line.glyphs)
            shown += font->getCharacter(glyph);
        EXPECT_EQ(shown, expected);
    }
    for (const char16_t* face : {u"Symbol", u"Wingdings"}) {
        // Glyph 0 is the one for missing characters, so each code from the blank to 0xFF must have
        // a picture.
        for (char16_t code = u' '; code <= 0xFF; ++code)
            EXPECT_NE(makeFont(face)->getTypeface().getCharacter(code).glyph, 0) << toUtf8(face) << int {code};
    }
}

// Formulas make codes into characters of the user's code page.
TEST(Font, symbolsAreFoundByTheUsersCharacters)
{
    const SymbolFont& wingdings = *SymbolFont::find(u"Wingdings");
    for (const char* locale :
        {"en_US.UTF-8", "pl_PL.UTF-8", "ru_RU.UTF-8", "tr_TR.UTF-8", "el_GR.UTF-8", "vi_VN.UTF-8"}) {
        // Has to exist before the bytes are converted, because they are read in the code page of
        // the user. 0xFD, for example, is a Cyrillic letter in Windows-1251 and the dotless i in
        // Windows-1254, and both must lead to the same sign.
        const UserLocale user(locale);
        const std::u16string crossed = fromNarrow("\xFD"), checked = fromNarrow("\xFE");
        EXPECT_EQ(wingdings.toUnicode(crossed[0]), u"☒") << locale;
        EXPECT_EQ(wingdings.toUnicode(checked[0]), u"☑") << locale;
    }
    const UserLocale japanese("ja_JP.UTF-8");
    EXPECT_EQ(wingdings.toUnicode(u'\u65E5'), u""); // a character of two bytes is no code
}

TEST(Font, lettersThatAFontLacksUseThePlainFamilies)
{
    // One typeface can draw on several faces, so this follows the character to its glyph and the
    // glyph to the face that supplied it.
    auto familyOf = [&](char16_t unit, const char16_t* font) {
        Typeface& typeface = makeFont(font)->getTypeface();
        return toUtf8(typeface.getGlyph(typeface.getCharacter(unit).glyph).face->getFamilies()[0]);
    };
    EXPECT_EQ(familyOf(u'ก', u"Arial"), "Noto Sans Thai");
    EXPECT_EQ(familyOf(u'क', u"Arial"), "Noto Sans Devanagari");
    EXPECT_EQ(familyOf(u'ư', u"Arial"), "Noto Sans"); // of Vietnamese
    EXPECT_EQ(familyOf(u'қ', u"Times New Roman"), "Noto Serif"); // of Kazakh
    EXPECT_EQ(familyOf(u'\u0300', u"Calibri"), "Noto Sans"); // an accent
}

TEST(Font, underlinesLeaveRoomBelowTheLetters)
{
    for (const char16_t* face : {u"Arial", u"Times New Roman"}) {
        const Typeface::Metrics& metrics = findFont({.weight = 700, .face = face})->getTypeface().getMetrics();
        // The offset is negative below the baseline: a stroke of 10 needs -5 or less.
        EXPECT_LE(metrics.underlineOffset, -metrics.strokeHeight / 2) << toUtf8(face);
    }
}

TEST(Font, signsFillASquareOnlyInEastAsianFonts)
{
    const std::shared_ptr<Font> western = makeFont(u"Times New Roman");
    // -tenPoints is 83, the side of the square that an East Asian character fills. The same signs
    // must reach it here and stay below it in the western font.
    const std::shared_ptr<Font> japanese = findFont({.height = tenPoints, .characterSet = 128, .face = u"MS Gothic"});
    for (const char16_t sign : std::u16string_view(u"♭♯♮★Ⅲ")) {
        EXPECT_LT(western->getWidth({&sign, 1}), -tenPoints) << int {sign};
        EXPECT_EQ(japanese->getWidth({&sign, 1}), -tenPoints) << int {sign};
    }
}

TEST(Font, apostrophesAreNarrowInChineseFonts)
{
    const std::shared_ptr<Font> chinese = makeFont(u"SimSun");
    // Between Latin letters the mark has to take less than half a square, 41 units. Around a
    // Chinese character the same kind of mark fills a whole one, so three squares are expected
    // below.
    EXPECT_LT(chinese->getWidth(u"don\u2019t") - chinese->getWidth(u"dont"), -tenPoints / 2);
    EXPECT_EQ(chinese->getWidth(u"\u2018好\u2019"), -3 * tenPoints); // quotation marks
    EXPECT_LT(chinese->getWidth(u"\u201CLender\u201D") - chinese->getWidth(u"Lender"), -tenPoints * 3 / 2);
}

// One report may show more characters than 16 bits count, and later ones need their letters, too.
TEST(Font, hasANumberForEachGlyph)
{
    Typeface& typeface = makeFont(u"Arial")->getTypeface();
    GlyphNumber greatest = 0;
    for (char32_t character = U'!'; character < 0x40000; ++character) {
        // Leaves out the surrogates, which are no characters by themselves, and the private range
        // up to U+F8FF.
        if (character >= 0xD800 && character < 0xF900)
            continue;
        GlyphNumber units[] = {character, 0};
        if (character >= 0x10000) {
            // 0xD7C0 is 0xD800 less 0x10000 >> 10, which saves a subtraction. U+20B9F gives 0xD7C0
            // + 0x82 = 0xD842 and 0xDC00 | 0x39F = 0xDF9F.
            units[0] = 0xD7C0 + (character >> 10);
            units[1] = 0xDC00 | (character & 0x3FF);
        }
        greatest = std::max(greatest, typeface.getCharacter(units, 0).glyph);
    }
    // With fewer glyphs the masked number below would be the number itself, and the comparison
    // would say nothing about 16 bits.
    ASSERT_GT(greatest, 0xFFFF) << "The machine has too few fonts for this test.";
    EXPECT_TRUE(typeface.getGlyph(greatest).face);
    EXPECT_NE(typeface.getGlyph(greatest), typeface.getGlyph(greatest & 0xFFFF));
}

TEST(Font, storedFormKeepsTheDescription)
{
    FontDescription font {.height = -13,
        .escapement = 900,
        .weight = 700,
        .italic = 1,
        .strikeOut = 1,
        .characterSet = 161,
        .pitchAndFamily = 0x22,
        .face = u"Arial"};
    // Five numbers of 4 bytes, eight single bytes and 32 UTF-16 units make 20 + 8 + 64 = 92, so
    // the name starts at byte 28. -13 is 0xFFFFFFF3, stored with the low byte first.
    std::array<std::byte, 92> bytes = font.toBytes();
    EXPECT_EQ(FontDescription::fromBytes(bytes), font);
    EXPECT_EQ(std::to_integer<int>(bytes[0]), 0xF3);
    EXPECT_EQ(std::to_integer<int>(bytes[28]), 'A');

    // Of the 32 units one is kept for the closing zero, so a name of 40 is cut to 31. Reading must
    // do without that zero and stop at the end of the field.
    font.face.assign(40, u'x');
    EXPECT_EQ(FontDescription::fromBytes(font.toBytes()).face.size(), 31U);
    bytes.fill(std::byte {0x41}); // no end of the name
    EXPECT_EQ(FontDescription::fromBytes(bytes).face.size(), 32U);
}

TEST(Font, listNamesEachFaceThatCanBeAskedForOnce)
{
    std::vector<FontFace> faces = listFonts();
    auto count = [&](std::u16string_view name) { return std::ranges::count(faces, name, &FontFace::name); };
    EXPECT_EQ(count(u"Arial"), 1);
    EXPECT_EQ(count(u"Liberation Sans"), 1);
    // The two lowest bits hold the pitch, and 1 means fixed.
    EXPECT_EQ(std::ranges::find(faces, u"Courier New", &FontFace::name)->pitchAndFamily & 3, 1);
}

// Fonts are looked up once in a program, so these run in one of their own.
TEST(FontDeathTest, needsNoHomeFolder)
{
    // In this style the child starts the program anew instead of going on from a fork, so it
    // inherits no fonts that earlier tests have looked up.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    auto measure = [] {
        unsetenv("HOME");
        unsetenv("DISPLAY");
        setenv("XDG_CACHE_HOME", "/nowhere", 1);
        // 2501 is the width from the table of metrics above, so exit code 0 means that the usual
        // substitute was found.
        std::exit(makeFont(u"Arial", -1000)->getWidth(u"Tax 1") == 2501 ? 0 : 1);
    };
    EXPECT_EXIT(measure(), testing::ExitedWithCode(0), "");
}

TEST(FontDeathTest, withoutFontsShowsBoxes)
{
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    auto draw = [] {
        std::string settings = testing::TempDir() + "no-fonts.conf";
        // The temporary stream is closed at the end of the statement, so the file is complete
        // before the settings are read.
        std::ofstream(settings) << "<fontconfig></fontconfig>";
        setenv("FONTCONFIG_FILE", settings.c_str(), 1);
        std::shared_ptr<Font> font = makeFont(u"Arial", -10);
        Bitmap bitmap = whiteBitmap(13, 12);
        std::unique_ptr<Surface> surface = createBitmapSurface(bitmap);
        surface->setFont(font);
        surface->drawText({0, 0}, u"a\u0301 \u05D0");
        // EXPECT_EXIT matches its pattern against the error stream, so the picture goes there. The
        // pattern asks for two grey pixels side by side.
        std::fputs(toText(bitmap).c_str(), stderr);
        std::exit(font->getWidth(u"ab") == 12 && listFonts().empty() ? 0 : 1);
    };
    EXPECT_EXIT(draw(), testing::ExitedWithCode(0), "[+][+]");
}

TEST(Font, threadsMeasureAtOnce)
{
    std::vector<std::int32_t> expected;
    // Measured before the threads start, so that these widths don't depend on their race.
    for (std::u16string_view text : texts)
        expected.push_back(makeFont(u"Georgia", -61)->getWidth(text));
    std::atomic<int> wrong = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i) {
        // The number is captured by value, because the loop changes it while the thread runs. The
        // rest can be captured by reference, since the threads are joined before it goes away.
        threads.emplace_back([&, i] {
            for (int round = 0; round < 50; ++round) {
                // Weights 400 and 401 are different descriptions, so the threads compete for two
                // fonts, and both have to measure like the one above.
                std::shared_ptr<Font> font = findFont({.height = -61, .weight = 400 + i % 2, .face = u"Georgia"});
                for (std::size_t k = 0; k < std::size(texts); ++k)
                    wrong += font->getWidth(texts[k]) != expected[k];
            }
        });
    }
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(wrong, 0);
}

} // namespace
} // namespace plat

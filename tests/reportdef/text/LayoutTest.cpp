#include "ktlib/archive/KTRecordArchive.h"
#include "ktlib/drawing/FontManager.h"
#include "ktlib/drawing/KTPort.h"
#include "ktlib/files/KTMemFile.h"
#include "platform/drawing/Picture.h"
#include "reportdef/text/RDScriptTextLayout.h"

#include <random>

using Fit = RDScriptTextLayout::Fit;

// Every character of the font is 120 twips wide, and lines are 200 high.
class Layout : public testing::Test {
protected:
    Layout()
    {
        KTFontDesc font(KTFontDesc::faceName | KTFontDesc::fontSize, u"Courier New", 0, 0);
        font.size = 199;
        style.fontColour.font = fonts.findFont(font);
        format.lineSpacing = {vxExactSpacing, 200};
    }

    std::string layOut(std::u16string_view text, Twips width, RDTextWrap wrap = RDTextWrap::words)
    {
        layout.format(text, style, format, width, wrap);
        return layout.dump().toUtf8();
    }

    // Draws into the box and returns the bounds of the ink, in twips.
    TwipRect findInk(const TwipRect& box, std::int32_t firstLine = 0, std::int32_t count = 0, std::int32_t angle = 0)
    {
        plat::Bitmap bitmap = plat::whiteBitmap(200, 200);
        {
            std::unique_ptr<plat::Surface> surface = plat::createBitmapSurface(bitmap);
            KTPort port(*surface);
            layout.drawLines(port, box, firstLine, count, angle);
        }
        TwipRect ink;
        for (std::int32_t y = 0; y < bitmap.height; ++y) {
            for (std::int32_t x = 0; x < bitmap.width; ++x) {
                if ((bitmap.row(y)[x] & 0xFF) < 0xC0)
                    ink = ink.unionWith({x * 15, y * 15, (x + 1) * 15, (y + 1) * 15});
            }
        }
        return ink;
    }

    FontManager fonts;
    RDTextStyle style;
    RDParagraphFormat format;
    RDScriptTextLayout layout;
};

TEST_F(Layout, breaksLines)
{
    const std::pair<const char16_t*, const char*> cases[] = {
        {u"", "0:\n"},
        {u"abcde", "0: 0 \"abcde\"\n"},
        {u"ab cde f", "0: 0 \"ab \"\n200: 0 \"cde f\"\n"},
        {u"abcde    f", "0: 0 \"abcde    \"\n200: 0 \"f\"\n"},
        {u"a bcdefgh", "0: 0 \"a \"\n200: 0 \"bcdef\"\n400: 0 \"gh\"\n"},
        {u"ab-cde", "0: 0 \"ab-\"\n200: 0 \"cde\"\n"},
        {u"a b\u00A0cd", "0: 0 \"a \"\n200: 0 \"b\u00A0cd\"\n"},
        {u"a\r\n\nb", "0: 0 \"a\"\n200:\n400: 0 \"b\"\n"},
        {u"a\u2028\u0085b", "0: 0 \"a\"\n200:\n400: 0 \"b\"\n"},
        {u"abcd\u00ADefgh", "0: 0 \"abcd-\"\n200: 0 \"efgh\"\n"},
        {u"a bcd\u00ADef", "0: 0 \"a \"\n200: 0 \"bcd\u00ADef\"\n"}, // no room for a hyphen
        {u"a\tb", "0: 0 \"a\" 360 \"b\"\n"},
        {u"a\tbcd", "0: 0 \"a\"\n200: 360 \"bc\"\n400: 0 \"d\"\n"},
        {u"abcd\te", "0: 0 \"abcd\"\n200: 360 \"e\"\n"},
    };
    for (const auto& [text, lines] : cases)
        EXPECT_EQ(layOut(text, 600), lines);
    EXPECT_EQ(layOut(u"ab cdefgh", 600, RDTextWrap::characters), "0: 0 \"ab cde\"\n200: 0 \"fgh\"\n");
    EXPECT_EQ(layOut(u"😀e\u0301", 1), "0: 0 \"😀\"\n200: 0 \"e\u0301\"\n");

    format.indents = {.left = 120, .right = 120, .firstLine = 120};
    EXPECT_EQ(layOut(u"abcdef", 600), "0: 240 \"ab\"\n200: 120 \"cde\"\n400: 120 \"f\"\n");
    format.indents = {};
    style.characterSpacing = 300;
    EXPECT_EQ(layOut(u"abc", 600), "0: 0 \"ab\"\n200: 0 \"c\"\n");
}

TEST_F(Layout, takesHyphensBackWhereALineGoesOn)
{
    layOut(u"ab\u00ADcd\u00ADef gh\u00ADij", 600);
    EXPECT_EQ(layout.dump(), u"0: 0 \"ab\u00ADcd-\"\n200: 0 \"ef \"\n400: 0 \"gh\u00ADij\"\n");
    EXPECT_EQ(layout.getPlainText(), u"ab\u00ADcd\u00ADef gh\u00ADij");
    EXPECT_EQ(layout.getLongestWordWidth(), 360);
    layout.reformat(2000, RDTextWrap::words);
    EXPECT_EQ(layout.dump(), u"0: 0 \"ab\u00ADcd\u00ADef gh\u00ADij\"\n");
}

TEST_F(Layout, alignsAtTabs)
{
    using enum KTTextAlignment;
    struct {
        KTTextAlignment alignment;
        Twips stop;
        const char16_t* text;
        Twips start;
    } const cases[] = {
        {right, 1200, u"abc  ", 840},
        {right, 360, u"abc", 120},
        {centre, 1200, u"abcd", 960},
        {centre, 240, u"abcd", 120},
        {centre, 1900, u"abcd", 1520},
        {decimal, 1200, u"1,234.5", 600},
        {decimal, 1200, u"$12 each", 840},
        {decimal, 1200, u"abc", 840},
        {decimal, 1900, u"1.25", 1520},
    };
    for (const auto& [alignment, stop, text, start] : cases) {
        format.tabStops = {{stop, static_cast<std::int32_t>(alignment)}};
        EXPECT_EQ(layOut(KTString(u"x\t") + text, 2000),
            "0: 0 \"x\" " + std::to_string(start) + " \"" + KTString(text).toUtf8() + "\"\n");
    }
}

TEST_F(Layout, fitsLinesIntoAHeight)
{
    layOut(u"aaaa bbbb cccc\ndddd", 600);
    struct {
        Twips height;
        Fit fit;
        std::int32_t first, maxLines, count;
        Twips used;
        bool showsOneOfSeveral = false;
    } const cases[] = {
        {0, Fit::anyHeight, 0, 0, 4, 800},
        {0, Fit::anyHeight, 1, 3, 2, 400},
        {900, Fit::fixedHeight, 0, 0, 4, 800},
        {300, Fit::fixedHeight, 0, 0, 2, 300},
        {240, Fit::fixedHeight, 0, 0, 1, 240, true},
        {100, Fit::fixedHeight, 0, 0, 1, 0, true},
        {599, Fit::wholeLines, 1, 0, 2, 400},
        {100, Fit::wholeLines, 1, 0, 0, 0},
        {100, Fit::wholeLines, 0, 1, 0, 0},
    };
    for (const auto& row : cases) {
        const auto fitting = layout.fitLines(row.height, row.fit, row.first, row.maxLines);
        EXPECT_EQ(std::tuple(fitting.count, fitting.height, fitting.showsOneOfSeveral),
            std::tuple(row.count, row.used, row.showsOneOfSeveral))
            << &row - cases;
    }
}

TEST_F(Layout, drawsWhereItsBoundsAre)
{
    const TwipRect box {300, 300, 1500, 1500};
    struct {
        const char16_t* text;
        VXAlignment alignment;
        bool rightToLeft;
        std::int32_t angle;
        TwipRect bounds;
    } const cases[] = {
        {u"HHH", vxLeftAlign, false, 0, {300, 300, 660, 500}},
        {u"HHH  ", vxRightAlign, false, 0, {1140, 300, 1500, 500}},
        {u"HHH", vxHorCenterAlign, false, 0, {720, 300, 1080, 500}},
        {u"HH HH HHHHHHH", vxJustified, false, 0, {300, 300, 1500, 700}},
        {u"\u202EHHH ", vxLeftAlign, true, 0, {1140, 300, 1500, 500}},
        {u"\u202EHHH ", vxLeftAlign, false, 0, {300, 300, 660, 500}},
        {u"\u200FHHH", vxLeftAlign, false, 0, {300, 300, 660, 500}}, // which begins like Hebrew
        {u"\u200FHHH ", vxRightAlign, false, 0, {1140, 300, 1500, 500}},
        {u"HHH", vxLeftAlign, false, 90, {300, 1140, 500, 1500}},
        {u"HHH", vxLeftAlign, false, 270, {1300, 300, 1500, 660}},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        format.alignment = row.alignment;
        format.readingOrder = row.rightToLeft;
        layOut(row.text, 1200);
        EXPECT_EQ(layout.layoutBounds(box, {.horizontal = true, .vertical = true}, row.angle), row.bounds);
        const TwipRect ink = findInk(box, 0, 0, row.angle);
        for (auto edge : {&TwipRect::left, &TwipRect::top, &TwipRect::right, &TwipRect::bottom})
            EXPECT_NEAR(ink.*edge, row.bounds.*edge, 75);
    }
}

TEST_F(Layout, keepsTheLettersOfASingleWordTogether)
{
    format.alignment = vxJustified;
    layOut(u"HHH HHHHHHHHHH", 1200);
    EXPECT_NEAR(findInk({0, 0, 1200, 1200}, 0, 1).right, 360, 30);
}

TEST_F(Layout, cutsNoMarksAboveItsLetters)
{
    layOut(u"\u1EA4", 1200);
    EXPECT_LT(findInk({300, 300, 380, 500}).top, 300); // where the letter itself is cut
}

// The letter before the cut gets its final form, which has another width.
TEST_F(Layout, cutsArabicWordsWithoutMovingTheirBeginning)
{
    format.alignment = vxRightAlign;
    const std::u16string_view words = u"\u0628\u062A\u0642\u062F\u064A\u0631\u0628\u062A\u0642\u062F\u064A\u0631";
    layOut(words, 2000);
    const Twips whole = findInk({300, 300, 2300, 500}, 0, 1).right - 2300;
    for (Twips width = 150; width < 500; width += 30) {
        layOut(words, width, RDTextWrap::characters);
        EXPECT_NEAR(findInk({300, 300, 300 + width, 500}, 0, 1).right - 300 - width, whole, 15) << width;
    }
}

TEST_F(Layout, drawsARangeOfLinesFromTheTop)
{
    layOut(u"H\nHHHH\nHHHHHHHH", 1200);
    const TwipRect ink = findInk({0, 0, 1200, 1200}, 1, 1);
    EXPECT_NEAR(ink.right, 480, 30);
    EXPECT_LE(ink.bottom, 200);
}

// As a line to sign on.
TEST_F(Layout, drawsUnderlinedTabs)
{
    const RDFontColour plain(style.fontColour.font, 0);
    KTFontDesc font = style.fontColour.font->getFontDesc();
    font.style |= KTFontDesc::underline;
    style.fontColour.font = fonts.findFont(font);
    for (const char16_t* text : {u"\t", u"i\t", u"i\ti"}) {
        layOut(text, 1200);
        const TwipRect ink = findInk({0, 0, 1200, 1200});
        EXPECT_LE(ink.left, 15);
        EXPECT_NEAR(ink.right, std::u16string_view(text).size() == 3 ? 480 : 360, 30);
    }
    RDTextContent content; // whose second tab isn't underlined
    content.insertParagraph(std::make_unique<RDParagraph>());
    ASSERT_EQ(content.appendText(u"\t", RDFontColour(style.fontColour.font, 0)), success);
    ASSERT_EQ(content.appendText(u"\t", plain), success);
    layout.format(content, 1200);
    EXPECT_NEAR(findInk({0, 0, 1200, 1200}).right, 360, 30);
}

TEST_F(Layout, storesARangeOfLines)
{
    format.tabStops = {{240}};
    layOut(u"aaaa a\tb\n\nc", 600);
    KTMemFile file;
    KTRecordArchive archive(file);
    ASSERT_EQ(layout.storeLines(archive, 1, 2), success);
    ASSERT_EQ(archive.rewind(), success);

    std::vector<std::uint16_t> types;
    KTRecordType type;
    std::uint16_t version = 0;
    for (std::uint32_t length = 0; archive.loadTSLVHeader(type, version, length).succeeded();) {
        enum class Number : std::uint16_t {};
        types.push_back(static_cast<std::uint16_t>(type.as<Number>()));
        ASSERT_EQ(archive.skipRestOfRecord(), success);
    }
    EXPECT_THAT(types, testing::ElementsAre(30, 34, 32, 95, 35, 95, 36, 35, 33, 31, 30, 34, 32, 37, 33, 31));
}

TEST_F(Layout, everyCharacterIsOnExactlyOneLine)
{
    const std::u16string_view pieces[] = {u"a", u"word", u" ", u"\t", u"-", u"1.5", u"שלום", u"سلام", u"語", u"😀",
        u"\u0301", u"\xD800", u"\x01", u"\n", u"हिन्दी"};
    const Twips lengths[] = {0, 0, 1, 200, 700, 3000, -300, INT32_MAX, INT32_MIN};
    std::mt19937 random(1);
    auto pick = [&](const auto& list) { return list[random() % std::size(list)]; };
    for (int round = 0; round < 1500; ++round) {
        std::u16string text;
        for (auto count = random() % 14; count > 0; --count)
            text += pick(pieces);
        format = {.indents = {pick(lengths), pick(lengths), pick(lengths)},
            .alignment = static_cast<VXAlignment>(random() % 5),
            .lineSpacing = {static_cast<VXLineSpacingType>(random() % 2), static_cast<std::uint32_t>(pick(lengths))},
            .readingOrder = static_cast<std::int32_t>(random() % 2),
            .tabStops = {{pick(lengths), static_cast<std::int32_t>(random() % 6)}}};
        style.characterSpacing = random() % 4 ? 0 : pick(lengths);
        layOut(text, pick(lengths), random() % 4 ? RDTextWrap::words : RDTextWrap::characters);

        std::u16string joined;
        for (std::int32_t line = 0; line < layout.getLineCount(); ++line)
            joined += layout.getLineText(line);
        std::erase(text, u'\n');
        ASSERT_EQ(joined, text) << round;

        KTPort nowhere;
        KTMemFile file;
        KTRecordArchive archive(file);
        layout.drawLines(nowhere, {0, 0, 2000, 2000});
        ASSERT_EQ(layout.storeLines(archive), success);
    }
}

TEST_F(Layout, takesVeryLongParagraphs)
{
    layOut(std::u16string(70000, u'\t'), 720);
    EXPECT_EQ(layout.getLineCount(), 35000);
    layOut(u"\u202E" + std::u16string(70000, u'H'), 1200);
    EXPECT_EQ(layout.getLineCount(), 7000);
}

#include "ktlib/drawing/FontManager.h"
#include "ktlib/drawing/KTPort.h"
#include "values/PFFormattedValue.h"

// All characters have the same width, so that sizes can be given in characters and lines.
class ValueInField : public testing::Test {
protected:
    ValueInField()
    {
        KTFontDesc description(KTFontDesc::everything, u"Liberation Mono", 0, 0);
        description.size = 200;
        font = fonts.findFont(description);
        character = font->getWidth(u"0000000000") / 10;
        line = font->getHeight() + font->getLineSpacing();
    }

    // "one two|three/": | where a line was wrapped, / where a paragraph ends. > when the text continues.
    std::string breakText(const char16_t* text, TwipSize& size, Twips available = 1'000'000)
    {
        value.breakText(text, format, font, available, size);
        std::string result;
        for (const PFTextRun& run : value.runs)
            result += run.text.toUtf8() + (run.endsParagraph ? "/" : "|");
        return result + (value.layout.hasOverflow ? ">" : "");
    }

    FontManager fonts;
    LogicalFont* font;
    Twips character;
    Twips line;
    RDStringFieldFormatInstance format;
    PFFormattedValue value;
};

TEST_F(ValueInField, breaksTexts)
{
    const struct {
        const char16_t* text;
        bool mayGrow;
        double lines; // of the field, and then of the space on the page
        double availableLines;
        const char* result; // with lines of 8 characters
        double resultingLines;
    } cases[] = {
        {u"one two three", true, 1, 99, "one two|three/", 2},
        {u"one two   three", true, 1, 99, "one two|three/", 2}, // no line begins with the blanks at a wrap
        {u"one\ttwo\r\n\r\n  four", true, 1, 99, "one two//  four/", 3},
        {u"a\nb\n", true, 9, 99, "a/b/", 9},
        {u"", true, 1, 99, "", 1},
        {u"abcdefghijkl mn", true, 1, 99, "abcdefgh|ijkl mn/", 2}, // longer than a line
        {u"ab abcdefghijkl", true, 1, 99, "ab|abcdefgh|ijkl/", 3},
        {u"one\ttwo three\nfour", false, 1, 99, "one two three|", 1}, // one line, cut when it is drawn
        {u"aaaa bbbb cccc dddd", false, 2, 99, "aaaa|bbbb ccc|", 2},
        {u"aaaa bbbb cccc dddd", false, 2, 2.4, "aaaa|bbbb ccc|", 2}, // the field itself fits at the end of the page
        {u"aaaa bbbb cccc dddd", false, 2.5, 99, "aaaa|bbbb|cccc ddd|", 2.5}, // the last line is seen in part
        {u"aaaa bbbb cccc dddd", true, 1, 2, "aaaa|bbbb|>", 2},
        {u"aaaa bbbb cccc dddd", false, 3, 2, "aaaa|bbbb|>", 2},
        {u"aaaa bbbb ", true, 1, 2, "aaaa|bbbb /", 2},
        {u"aaaa bbbb", true, 1, 0, "aaaa|>", 1}, // there is always progress
        {u"\U0001F600", true, 1, 99, "\U0001F600/", 1},
    };
    for (const auto& test : cases) {
        value = {};
        value.layout.mayGrow = test.mayGrow;
        TwipSize size {8 * character + 5, static_cast<Twips>(test.lines * line)};
        std::string name = KTString(test.text).toUtf8();
        EXPECT_EQ(breakText(test.text, size, static_cast<Twips>(test.availableLines * line)), test.result) << name;
        EXPECT_EQ(size.height, static_cast<Twips>(test.resultingLines * line)) << name;
    }
}

// Some columns hold whole files as text.
TEST_F(ValueInField, breaksEndlessWords)
{
    TwipSize size {8 * character + 5, line};
    value.breakText(std::u16string(400'000, u'x'), format, font, INT32_MAX, size);
    EXPECT_EQ(value.runs.size(), 50'000u);
    EXPECT_TRUE(std::ranges::all_of(value.runs, [](const PFTextRun& run) { return run.text.getCharCount() == 8; }));
}

TEST_F(ValueInField, goesOnFromPageToPage)
{
    const char16_t* text = u"aaaa bbbb cccc dddd eeee";
    TwipSize size {5 * character, line};
    format.maxNumberOfLines = 4;
    format.firstLineIndent = character;
    EXPECT_EQ(breakText(text, size, 3 * line), "aaaa|bbbb|cccc|>");
    value.layout.linesBefore = 3;
    value.layout.heightBefore = size.height;
    size.height = line;
    EXPECT_EQ(breakText(text, size), "dddd|"); // the fourth line is the last that the format allows
    EXPECT_EQ(value.runs[0].start, 15u);
}

TEST_F(ValueInField, indentsTakeRoom)
{
    format.firstLineIndent = 4 * character;
    format.leftIndent = character;
    format.rightIndent = character;
    TwipSize size {8 * character + 5, line};
    EXPECT_EQ(breakText(u"abc abcdef abcdefg", size), "abc|abcdef|abcdef|g/");
    format.leftIndent = INT32_MAX; // as a file may have it
    value = {};
    size = {8 * character, line};
    EXPECT_EQ(breakText(u"abc de f", size), "abc|d|e|f/");
}

TEST_F(ValueInField, clipsOneLine)
{
    value.layout.mayGrow = false;
    value.mainText = u"123456789";
    value.clipToWidth(*font, 4 * character + character / 2);
    EXPECT_EQ(value.mainText, u"12345"); // the last one is seen in part
    EXPECT_EQ(value.fittingCount, 4u);
}

// --- Drawing

namespace {

// Keeps what is drawn as text: where it begins or ends, and the text.
class TextRecorder final : public plat::Surface {
public:
    explicit TextRecorder(const plat::Surface& like)
        : Surface(like.getInfo())
    {
    }
    void drawPath(const plat::Path&, const plat::Pen*, const plat::Brush*) override { }
    void drawBitmap(const plat::Bitmap&, const plat::Rect&, const plat::Rect&, plat::Smooth) override { }
    void drawGlyphs(plat::Point point, const plat::GlyphRun& run, const plat::Rect* clip) override
    {
        KTString text;
        for (const plat::GlyphNumber glyph : run.glyphs)
            text += static_cast<char16_t>(m_state.font->getCharacter(glyph));
        drawn.push_back(
            {point, text.toUtf8(), m_state.textAlign == plat::TextAlign::right, clip ? *clip : plat::Rect()});
    }

    struct Text {
        plat::Point point;
        std::string text;
        bool isEnd;
        plat::Rect clip;
    };
    std::vector<Text> drawn;
};

} // namespace

class DrawnValue : public ValueInField {
protected:
    // "-@0 123<4": texts with their places in characters from the left edge, where they begin or end.
    std::string draw(std::int32_t characters, std::int32_t lines = 1)
    {
        TextRecorder recorder(*plat::createPrinterInformation());
        KTPort port(recorder);
        const TwipRect rect {1000, 2000, 1000 + characters * character, 2000 + lines * line};
        used = value.draw(port, *font, 0, rect);
        std::ostringstream out;
        for (const TextRecorder::Text& text : recorder.drawn) {
            double place = (port.viewPtToDocPt(text.point).x - 1000.0) / character;
            out << (out.tellp() > 0 ? " " : "") << (text.text.size() > 30 ? "####" : text.text)
                << (text.isEnd ? "<" : "@") << std::round(place * 2) / 2;
        }
        return out.str();
    }

    TwipRect used;
};

TEST_F(DrawnValue, partsOfNumbers)
{
    value.floatingLeading = {u"-", u"-"};
    value.mainText = u"123";
    value.floatingTrailing = {u"%", u"%"};
    value.layout.alignment = vxRightAlign;
    EXPECT_EQ(draw(10), "-@5 123@6 %@9");
    EXPECT_EQ(used.left, 1000 + 5 * character);
    EXPECT_EQ(value.getUsedRect(*font, {1000, 0, 1000 + 10 * character, line}).left, used.left);
    value.layout.alignment = vxLeftAlign;
    EXPECT_EQ(draw(10), "-@0 123@1 %@4");
    value.layout.alignment = vxHorCenterAlign;
    EXPECT_EQ(draw(11), "-@3 123@4 %@7");

    // The symbol is at the edge, whatever the digits do; a positive value keeps the space of the sign.
    value.fixedLeading = {u"-$", u"$"};
    value.fixedLeadingIsInsideSign = false;
    value.floatingLeading = {};
    value.layout.alignment = vxRightAlign;
    EXPECT_EQ(draw(10), "$<2 123@6 %@9");
    EXPECT_EQ(used.left, 1000);

    value.layout.isVisible = false;
    EXPECT_EQ(draw(10), "");
}

TEST_F(DrawnValue, numbersWithoutRoomAreNotCut)
{
    value.floatingLeading = {u"-", u"-"};
    value.mainText = u"1234";
    value.layout.alignment = vxRightAlign;
    value.layout.allowsClipping = false;
    EXPECT_EQ(draw(5), "-@0 1234@1");
    EXPECT_EQ(draw(4), "####<4"); // without its sign it would be another number
    value.layout.allowsClipping = true;
    EXPECT_EQ(draw(4), "-@-1 1234@0");
}

TEST_F(DrawnValue, textsFromRightToLeftAreCutAtTheirEnd)
{
    value.mainText = u"\u05D0\u05D1\u05D2 \u05D3\u05D4\u05D5";
    value.layout.alignment = vxRightAlign;
    const std::string shown = draw(3);
    value.layout.alignment = vxLeftAlign;
    EXPECT_EQ(draw(3), shown);
    EXPECT_NE(draw(30), shown); // where it has room, it keeps its side
}

// As in a text, and so as HTML has it.
TEST_F(DrawnValue, numbersWithAnArabicSymbolRunFromRightToLeft)
{
    value.floatingLeading = {u"-", u"-"};
    value.mainText = u"123";
    value.floatingTrailing = {u" \u05D0", u" \u05D0"};
    value.layout.alignment = vxRightAlign;
    EXPECT_EQ(draw(10), "\u05D0 123-@4");
    value.floatingLeading.shown.clear(); // the digits stay in their column
    EXPECT_EQ(draw(10), "\u05D0 123@4");
    value.floatingLeading.shown = u"-";
    value.fixedTrailing = std::exchange(value.floatingTrailing, {});
    EXPECT_EQ(draw(10), " \u05D0  @0 123- @6"); // the outer blanks are marks without width
    EXPECT_EQ(used.left, 1000);
}

TEST_F(DrawnValue, linesByAlignment)
{
    TwipSize size {9 * character, line};
    breakText(u"a b c defgh ij", size);
    value.layout.leftIndent = character;
    const struct {
        VXAlignment alignment;
        const char* result;
    } cases[] = {
        {vxLeftAlign, "a b c@0 defgh ij@1"}, {vxRightAlign, "a b c<9 defgh ij<9"},
        {vxHorCenterAlign, "a b c@2 defgh ij@0.5"},
        {vxJustified, "a@0 b@4 c@8 defgh ij@1"}, // but for the last line of a paragraph
    };
    for (const auto& test : cases) {
        value.layout.alignment = test.alignment;
        EXPECT_EQ(draw(9, 2), test.result);
    }
}

TEST_F(DrawnValue, turnsAboutItsCorner)
{
    const TwipRect rect {1000, 2000, 1000 + line, 2000 + 10 * character};
    value.mainText = u"123";
    value.layout.alignment = vxLeftAlign;
    const struct {
        std::int32_t rotation;
        TwipPoint start;
        TwipRect used;
    } cases[] = {
        {90, {rect.left, rect.bottom}, {rect.left, rect.bottom - 3 * character, rect.right, rect.bottom}},
        {270, {rect.right, rect.top}, {rect.left, rect.top, rect.right, rect.top + 3 * character}},
    };
    for (const auto& test : cases) {
        value.layout.rotation = test.rotation;
        TextRecorder recorder(*plat::createPrinterInformation());
        KTPort port(recorder);
        EXPECT_EQ(value.draw(port, *font, 0, rect), test.used) << test.rotation;
        ASSERT_EQ(recorder.drawn.size(), 1u);
        EXPECT_EQ(recorder.drawn[0].point, port.docPtToViewPt(test.start)) << test.rotation;
    }
}

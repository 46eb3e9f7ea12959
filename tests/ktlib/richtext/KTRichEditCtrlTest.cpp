/*
 * Checks a rich text control by turning its whole content into one line of text per paragraph and
 * comparing that with what is expected. The reading tests feed it RTF, well formed and damaged; a
 * round trip writes RTF and reads it into a second control; the editing test changes text step by
 * step and looks at the result in between. The dump names just what differs from left-aligned
 * Arial 12, which keeps the expected strings short.
 */
#include "ktlib/richtext/KTRichEditCtrl.h"

#include "messages/ktlib.h"

#include <sstream>

// The whole content as text: a line for each paragraph with what differs from a plain one, and its runs.
static std::string dump(const KTRichEditCtrl& text)
{
    // Has to match what a body gets without formatting of its own, which is font 0 of the head at
    // 12 points. Otherwise its face or size would show up in the expected text of nearly every
    // case.
    static const KTCharFormat plain {.face = u"Arial", .size = 12};
    std::ostringstream out;
    for (std::size_t i = 0; i < text.getParagraphCount(); ++i) {
        const auto [range, format] = text.getParagraph(i);
        out << "P";
        if (format.alignment != KTTextAlignment::left)
            out << " align " << static_cast<int>(format.alignment);
        if (format.rightToLeft)
            out << " rtl";
        if (format.firstLineIndent != 0 || format.leftIndent != 0 || format.rightIndent != 0)
            out << " indent " << format.firstLineIndent << ',' << format.leftIndent << ',' << format.rightIndent;
        // The number of the rule picks one character of the string: 0 gives *, 1 gives > and 2
        // gives =. So \sl360\slmult1 shows as *1.5 (360 / 240 lines) and \sl-300 as =15 (300 / 20
        // points).
        if (format.lineSpacing != KTLineSpacing())
            out << " lines "
                << "*>="[static_cast<int>(format.lineSpacing.rule)] << format.lineSpacing.value;
        for (const KTRichTabStop& tab : format.tabStops)
            out << " tab " << tab.position << ':' << static_cast<int>(tab.alignment);
        for (const auto& run : text.getRuns(range)) {
            const KTCharFormat& f = run.format;
            out << " [";
            if (f.face != plain.face)
                out << f.face.toUtf8() << ' ';
            if (f.size != plain.size)
                out << f.size << ' ';
            if (f.weight != plain.weight)
                out << 'b' << f.weight << ' ';
            // The stream stays in hex until std::dec, without which later sizes and spacings would
            // be printed in hex too. Red is the lowest byte, so red 255, green 128, blue 0 gives
            // 80ff.
            if (f.colour)
                out << '#' << std::hex << *f.colour << std::dec << ' ';
            out << (f.italic ? "i " : "") << (f.underline ? "u " : "") << (f.strikeout ? "s " : "")
                << (f.hidden ? "v " : "");
            if (f.spacing)
                out << '+' << f.spacing << ' ';
            out << '"' << KTString(text.getText(run.range)).toUtf8() << "\"]";
        }
        out << '\n';
    }
    return out.str();
}

// The outermost group stays open here, so each body brings the brace that closes it. Font 1 has a
// group in the middle of its name, which must be left out of "Times New". The colour table begins
// with an empty entry, which makes \cf1 the first real colour.
static const std::string head =
    "{\\rtf1\\ansi\\ansicpg1252\\deff0{\\fonttbl{\\f0\\fswiss Arial;}{\\f1\\froman\\fcharset204 "
    "Times{\\*\\falt Georgia} New;}{\\f2\\fnil\\fcharset128 \\'82\\'6c\\'82\\'72;}{\\f3\\fcharset2 Signs;}}"
    "{\\colortbl ;\\red255\\green128\\blue0;}";

TEST(KTRichEditCtrl, readsRtf)
{
    struct {
        const char* body;
        const char* dump;
    } const cases[] = {
        {"one\\par two\\par}", "P [\"one\"]\nP [\"two\"]\n"}, // the last mark ends the text
        {"one\\par\\par}", "P [\"one\"]\nP [\"\"]\n"}, {"}", "P [\"\"]\n"},
        {"a{\\b b{\\i c}\\b0 d}e}", "P [\"a\"] [b700 \"b\"] [b700 i \"c\"] [\"de\"]\n"},
        {"\\fs20\\cf1\\ul x\\plain\\strike y\\plain\\v z\\v0\\expndtw20 w}",
            "P [10 #80ff u \"x\"] [s \"y\"] [v \"z\"] [+20 \"w\"]\n"},
        {"\\pard\\qc\\fi-360\\li720\\ri20 a\\par\\pard\\qj\\sl360\\slmult1 b\\par\\pard\\sl-300 "
         "c\\par\\sl300\\slmult0\\rtlpar d}",
            "P align 2 indent -18,36,1 [\"a\"]\nP align 4 lines *1.5 [\"b\"]\nP lines =15 [\"c\"]\nP rtl lines >15 "
            "[\"d\"]\n"},
        {"\\tx720\\tqr\\tx1440\\tqdec\\tx2000 a\\tab b}", "P tab 36:1 tab 72:3 tab 100:5 [\"a\tb\"]\n"},
        // Bytes follow the font's code page, also where a second byte looks like a brace.
        {"\\'e4{\\f1\\'e4}{\\f2\\'82\\'a0\\'83\\}\\'83A}}", "P [\"ä\"] [Times New \"д\"] [ＭＳ \"あマア\"]\n"},
        {"{\\f3\\'80\\'fc}{\\*}{\\unknown a}}", "P [Signs \"\xC2\x80ü\"] [\"a\"]\n"},
        {"\\u1076?\\u8364\\'80!{\\uc2\\u8364 ab!}\\uc0\\u-10179\\u-8704.}", "P [\"д€!€!😀.\"]\n"},
        {"{\\upr{old}{\\*\\ud{new}}}\\'93\\ldblquote\\~\\_\\{\\\\\\}\\endash}", "P [\"new““\xC2\xA0‑{\\}–\"]\n"},
        {"a{\\*\\unknown{b}c}{\\header d}{\\pict 0102}{\\field{\\*\\fldinst HYPERLINK \"x\"}{\\fldrslt link}}\\bin3 "
         "}}{b}",
            "P [\"alinkb\"]\n"},
        {"{\\b0\\*\\cs7 Hello}}", "P [\"Hello\"]\n"},
        {"{\\pntext\\f3\\'b7\\tab}{\\*\\pn\\pnlvlblt{\\pntxtb\\'b7}}a\\par{\\pn{\\pntxta .}}\\qr{\\listtext\\pard "
         "2.\\tab}b}",
            "P [Signs \"·\t\"] [\"a\"]\nP align 3 [\"2.\tb\"]\n"},
        {"{\\fs40\\par}a}", "P [20 \"\"]\nP [\"a\"]\n"}, // an empty line keeps its height
    };
    for (const auto& [body, expected] : cases) {
        KTRichEditCtrl text;
        EXPECT_EQ(text.readRtf(head + body), success);
        EXPECT_EQ(dump(text), expected) << body;
    }
}

TEST(KTRichEditCtrl, unicodeTextNeedsNoEscapes)
{
    KTRichEditCtrl text;
    EXPECT_EQ(text.readRtf(std::u16string_view(u" {\\rtf1{\\fonttbl{\\f0 Ärial;}}дa\\'e4\\u8364€.}")), success);
    EXPECT_EQ(dump(text), "P [Ärial \"дaä€.\"]\n");
}

TEST(KTRichEditCtrl, damagedRtfKeepsWhatCanBeRead)
{
    KTRichEditCtrl text;
    for (const char* other : {"", "plain text", "{\\html}", "}{\\rtf1 a}"})
        EXPECT_EQ(text.readRtf(std::string_view(other)), codes::versionMismatch) << other;

    // The four bytes after \bin4 are data, so their braces neither open nor close a group. The tab
    // position is too large for a 32-bit number.
    const std::string whole =
        head + "{\\b one}\\'e4\\u8364?\\par{\\f2\\'82\\'a0\\bin4 {}{}}\\tx99999999999999\\sl-0 two}";
    // Starts with the six characters of {\rtf1, the shortest text accepted as RTF here, and cuts
    // the text at each later place, also within escapes, double-byte characters and binary data.
    // The last round lacks just the closing brace, and the text checked below comes from it.
    for (std::size_t length = 6; length < whole.size(); ++length)
        EXPECT_EQ(text.readRtf(std::string_view(whole).substr(0, length)), success);
    EXPECT_EQ(text.getText(), u"oneä€\rあtwo");

    // A reader that called itself for each group would run out of stack here.
    EXPECT_EQ(text.readRtf("{\\rtf1 deep" + std::string(1'000'000, '{')), success);
    EXPECT_EQ(text.getText(), u"deep");
    // A paragraph takes 32 tab stops at most. Further ones are dropped without an error, and stops
    // at the same position still count one by one.
    std::string tabs = "{\\rtf1";
    for (int i = 0; i < 1000; ++i)
        tabs += "\\tx1";
    EXPECT_EQ(text.readRtf(tabs + "\\par}"), success);
    EXPECT_EQ(text.getParagraph(0).format.tabStops.size(), 32u);
    EXPECT_EQ(text.readRtf(std::string_view("{\\rtf1\\f99\\cf-5\\fs-1\\ud\\bin-7\\uc-1 a\\'zz\\'4\\b999999999999 b")),
        success);
    // An escape without two hex digits loses only its backslash and quote: \'zz leaves zz, and \'4
    // leaves 4, after which \b is read as a control word again.
    EXPECT_EQ(text.getText(), u"azz4b");
}

TEST(KTRichEditCtrl, readsWhatItWrites)
{
    KTRichEditCtrl text;
    text.append(u"Sum: {1}\t", {.face = u"Arial", .size = 12});
    // Has characters that RTF must escape: a backslash, one outside the 16-bit range and a line
    // break within the paragraph. The size of 9.5 is a whole number of half points, so it survives
    // the round trip exactly.
    text.append(u"€ \\ 😀\vnext",
        {.face = u"ＭＳ ゴシック", .size = 9.5, .weight = 700, .underline = true, .colour = 0x80FF, .spacing = -10});
    text.append(u"\rsecond\r", {.face = u"Arial", .size = 12, .italic = true, .strikeout = true, .hidden = true});
    // The text ends with a mark, so its last paragraph is empty and has no character to carry a
    // format. The end format stands in for it.
    text.setEndFormat({.face = u"Arial", .size = 12});
    text.changeParagraphFormat({0, 1}, [](KTParagraphFormat& format) {
        format = {KTTextAlignment::right, true, -18, 36, 0.5, {KTLineSpacing::Rule::exactly, 14.5},
            {{72, KTTextAlignment::left}, {100.25, KTTextAlignment::decimal}}};
    });
    // An empty range at the end of the text selects the empty last paragraph.
    text.changeParagraphFormat({text.getText().size(), text.getText().size()},
        [](KTParagraphFormat& format) { format.lineSpacing.value = 2; });

    KTRichEditCtrl copy;
    ASSERT_EQ(copy.readRtf(text.writeRtf()), success);
    EXPECT_EQ(dump(copy), dump(text));
    EXPECT_EQ(copy.getText(), text.getText());
}

TEST(KTRichEditCtrl, formatsFollowTheirTextWhenItIsEdited)
{
    const KTCharFormat plain {.face = u"Arial", .size = 12};
    KTCharFormat bold = plain;
    bold.weight = 700;
    KTRichEditCtrl text;
    text.append(u"one\rtwo\rthree", plain);
    text.changeParagraphFormat({4, 4}, [](KTParagraphFormat& format) { format.alignment = KTTextAlignment::centre; });
    // Ranges exclude their end. Positions 2 to 5 are the e, the mark and "tw", so the bold run
    // crosses a paragraph boundary.
    text.changeCharFormat({2, 6}, [](KTCharFormat& format) { format.weight = 700; });
    EXPECT_EQ(dump(text), "P [\"on\"] [b700 \"e\"]\nP align 2 [b700 \"tw\"] [\"o\"]\nP [\"three\"]\n");

    KTRichEditCtrl copy;
    copy.append(u"<>", plain);
    // Copies "e", a mark, "two", a mark and "t". The middle paragraph arrives whole and brings its
    // alignment, while the outer pieces join the paragraph of < and that of >.
    copy.replaceWith({1, 1}, text, {2, 9});
    EXPECT_EQ(dump(copy), "P [\"<\"] [b700 \"e\"]\nP align 2 [b700 \"tw\"] [\"o\"]\nP [\"t>\"]\n");

    // Splits the centred paragraph after its t, and both halves stay centred.
    text.replace({5, 5}, u"\r", bold);
    EXPECT_EQ(
        dump(text), "P [\"on\"] [b700 \"e\"]\nP align 2 [b700 \"t\"]\nP align 2 [b700 \"w\"] [\"o\"]\nP [\"three\"]\n");
    // Removes "e", a mark, "t" and a mark. What is left of the centred paragraph joins the first
    // one and takes over its left alignment.
    text.replace({2, 6}, u"", plain); // takes two marks with it
    EXPECT_EQ(dump(text), "P [\"on\"] [b700 \"w\"] [\"o\"]\nP [\"three\"]\n");
    // The range may reach past the end of the text. Once their formats are equal, neighbouring
    // runs become one, even across a paragraph mark.
    text.changeCharFormat({0, 99}, [&](KTCharFormat& format) { format = plain; });
    EXPECT_EQ(text.getRuns({0, 99}).size(), 1u);
    text.replace({0, 99}, u"", plain);
    // Even without any text there is one paragraph.
    EXPECT_EQ(dump(text).substr(0, 2), "P ");
    EXPECT_EQ(text.getParagraphCount(), 1u);
}

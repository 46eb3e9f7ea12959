#include "MemoryLimit.h"
#include "UserLocale.h"
#include "ktlib/drawing/FontManager.h"
#include "platform/files/Text.h"
#include "platform/threads/JobLimit.h"
#include "reportdef/paragraphs/RDParagraph.h"
#include "reportdef/paragraphs/RDTextContent.h"
#include "reportdef/text/RDTextInterpretation.h"

#include <clocale>
#include <sstream>
#include <thread>

// Paragraphs are separated by "|". What differs from left-aligned black Arial of 10 points is written in brackets.
static std::string describe(const RDTextContent& content)
{
    std::ostringstream out;
    for (const std::unique_ptr<RDParagraph>& paragraph : content.getParagraphs()) {
        const char* const alignments[] = {"", "", "(centre)", "(right)", "(justified)"};
        out << (paragraph == content.getParagraphs().front() ? "" : "|") << alignments[paragraph->format.alignment]
            << (paragraph->format.readingOrder ? "(rtl)" : "");
        for (const std::unique_ptr<RDParagraphElement>& element : paragraph->getElements()) {
            const KTFontDesc& font = element->fontColour.getFont()->getFontDesc();
            std::ostringstream look;
            look << (font.face == u"Arial" ? "" : font.face.toUtf8()) << (font.isBold() ? "b" : "")
                 << (font.style & KTFontDesc::italic ? "i" : "") << (font.style & KTFontDesc::underline ? "u" : "")
                 << (font.style & KTFontDesc::strikeOut ? "s" : "");
            if (font.size != 200)
                look << font.size;
            if (element->fontColour.getColour() != 0)
                look << '#' << std::hex << element->fontColour.getColour();
            out << (look.str().empty() ? "" : '[' + look.str() + ']') << element->getText().toUtf8();
        }
    }
    return out.str();
}

static std::string fromHtml(std::u16string_view html)
{
    FontManager fonts;
    RDTextContent content;
    return interpretHtmlText(fonts, content, html, nullptr).failed() ? "failed" : describe(content);
}

TEST(Html, becomesParagraphsAndRuns)
{
    const std::pair<const char16_t*, const char*> cases[] = {
        {u"", ""},
        {u"a &amp; &lt;é&#x8A9E;", "a & <é語"},
        {u"<p align=center>A<br>B</p>C", "(centre)A|(centre)B|C"},
        {u"A<br><br>B", "A|B"},
        {u"<table><tr><td>a<td>b<tr><td>c</table><ul><li>d<li>e</ul>", "ab|c|d|e"},
        {u"<div dir=RTL align=justify>a</div>", "(justified)(rtl)a"},
        {u"a <b>b <i>c</i></b> <u><s>d</s></u>", "a [b]b [bi]c [us]d"},
        {u"<strong>a</strong><em style='color:red'>b</em><custom>c</custom><my-tag>d</my-tag>", "abcd"},
        {u"a<script>x</script><object>y</object><!-- z -->b", "ab"},
        {u"<h1>a</h1><h4>b</h4>", "[b400]a|[b]b"},
        {u"<font size=+2>a<font size=5>b</font></font><big>c</big>", "[240]a[300]b[240]c"},
        {u"<font size=1><small>a</small></font>", "[125]a"},
        {u"<font color=#f00 face='\"Courier New\",x'>a</font>", "[Courier New#f00]a"},
        {u"<span style='color:RED;font-weight:bold;font-size:12.5px'>a</span>", "[b250#ff]a"},
        {u"<span style='color: red'>a</span><span style='color:blue;;font-weight:bold'>b</span>", "a[#ff0000]b"},
        {u"<span style='font-size:1e12;font-family:\"'>a</span><font size=-99>b</font>", "[32760]a[20]b"},
    };
    for (const auto& [html, expected] : cases)
        EXPECT_EQ(fromHtml(html), expected);
}

TEST(Html, leavesTheLocaleOfTheProcess)
{
    const UserLocale user("C.UTF-8");
    std::setlocale(LC_ALL, "C");
    EXPECT_EQ(fromHtml(u"a"), "a");
    EXPECT_STREQ(std::setlocale(LC_ALL, nullptr), "C");
}

TEST(Html, takesDeepNesting)
{
    std::u16string html;
    while (html.size() < 65000)
        html += u"<q>";
    EXPECT_EQ(fromHtml(html + u"a"), "a");
    while (html.size() < 10'000'000)
        html += html;
    EXPECT_EQ(fromHtml(html), "failed") << "as the stack has an end";
}

// The parser compares each attribute with all others, which would take minutes.
TEST(Html, leavesOutEndlessAttributes)
{
    auto check = [](std::u16string_view first, std::u16string_view attribute) {
        std::u16string html = std::u16string(u"<p align=center ").append(first);
        for (int i = 0; i < 200'000; ++i)
            html += attribute;
        EXPECT_EQ(fromHtml(u"1 < 2" + html + u">all</p> of it").substr(0, 100), "1 < 2|(centre)all|of it")
            << KTString(first).toUtf8() << KTString(attribute).toUtf8();
    };
    for (const std::u16string_view attribute : {u" a=b", u" a", u" a='b c'", u"a=\"b\""})
        check(u"title='x > y'", attribute);
    for (const std::u16string_view first : {u"title = '>'", u"a=b'c", u"' =", u"a=b/"})
        check(first, u" a=b");

    std::string words;
    for (int i = 0; i < 2000; ++i)
        words += " a=b";
    EXPECT_EQ(fromHtml(u"<p title '>" + plat::fromUtf8(words) + u"</p>"), words.substr(1)) << "beside the tag";
}

// The parser would repeat the first for ever, and the open tags of the second in each of its paragraphs.
TEST(Html, givesUpWhatTakesTooLong)
{
    std::u16string open;
    for (int i = 0; i < 2000; ++i)
        open += u"<font size=1>";
    for (int i = 0; i < 20000; ++i)
        open += u"<p>a";
    for (const std::u16string& html : {std::u16string(u"<tr><dl><i></table>a"), open})
        EXPECT_EQ(fromHtml(html), "failed");
    EXPECT_EQ(fromHtml(u"<b><i>a<p>b<p>c"), "[bi]a|[bi]b|[bi]c");

    std::u16string careless;
    for (int i = 0; i < 200; ++i)
        careless += u"<p><font size=3>a";
    EXPECT_NE(fromHtml(careless), "failed");
}

TEST(Html, isReadInSeveralThreadsAtOnce)
{
    // Tags nest by other rules in old documents. Those of other threads must not notice.
    constexpr char16_t old[] = u"<!DOCTYPE HTML PUBLIC \"-//W3C//DTD HTML 4.01//EN\"><a><p>a</p></a>";
    std::string other;
    const plat::JobLimit limit(0, [&] {
        if (other.empty())
            std::thread([&] { other = fromHtml(old); }).join();
        return false;
    });
    EXPECT_EQ(fromHtml(old), "a");
    EXPECT_EQ(other, "a");
}

// By itself, the parser would end the process.
TEST(Html, failsWithoutMemory)
{
    std::u16string html;
    for (int i = 0; i < 1'000'000; ++i)
        html += u"<b>a</b> ";
    expectLackOfMemory(200 << 20, [&] { (void)fromHtml(html); });
}

TEST(Rtf, becomesParagraphsAndRuns)
{
    const std::pair<const char16_t*, const char*> cases[] = {
        {u"a {\\b b}\\par\\par\\qr{\\i\\fs24 語}", "a [b]b||(right)[i240]語"},
        {u"{\\colortbl;\\red255\\green0\\blue0;}\\cf1 a\\cf0 b", "[#ff]ab"},
        {u"\\qc a\\line b", "(centre)a|(centre)b"},
        {u"\\tb500\\tx900 a\\tab b", "a\tb"},
        {u"a{\\v  b}c\\par d{\\v e\\par f}g", "ac|dg"},
        {u"a\\{{\\v 1}b", "a{b"},
        {u"a\\{{\\v 1}b\\}", "failed"},
    };
    for (const auto& [rtf, expected] : cases) {
        FontManager fonts;
        RDTextContent content;
        const KTString document = KTString(u"{\\rtf1{\\fonttbl{\\f0 Arial;}}\\f0\\fs20 ") + rtf + u"}";
        EXPECT_EQ(interpretRtfText(fonts, content, document).failed() ? "failed" : describe(content), expected);
    }
}

TEST(Rtf, keepsParagraphFormats)
{
    FontManager fonts;
    RDTextContent content;
    ASSERT_EQ(
        interpretRtfText(fonts, content, u"{\\rtf1\\li200\\ri100\\fi-50\\sl360\\slmult1\\tqdec\\tx900 a}"), success);
    const RDParagraphFormat expected {
        .indents = {200, 100, -50}, .lineSpacing = {vxMultipleSpacing, 0x18000}, .tabStops = {{900, 5}}};
    EXPECT_TRUE(content.getParagraphs().front()->format == expected);
    EXPECT_NE(interpretRtfText(fonts, content, u"plain"), success);
}

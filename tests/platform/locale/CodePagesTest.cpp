/*
 * Tests conversion between the bytes of code pages and UTF-16: exact pairs in both directions,
 * substitutes for what a page can't hold, and the bytes that begin a two-byte character.
 */
#include "platform/locale/CodePages.h"

#include "platform/files/Text.h"

using namespace plat;

TEST(CodePages, convertsBothWays)
{
    struct {
        CodePage page;
        const char* bytes;
        const char16_t* text;
    } const cases[] = {
        {932, "\x82\xA0", u"\u3042"}, {932, "a\xB1\x8F\xC3", u"a\uFF71\u6E58"}, {1252, "\x80\xE4\x9F", u"€äŸ"},
        {1250, "\xB3\xF3\x64\x9F", u"łódź"}, {1251, "\xCF\xF0\xE8", u"При"}, {936, "\xC4\xE3", u"你"},
        {949, "\xB0\xA1", u"가"}, {950, "\xA7\x41", u"你"}, {874, "\xA1", u"ก"}, {utf8Page, "\xE3\x81\x82", u"\u3042"},
        {99999, "\x80", u"€"}, // unknown pages count as the ANSI page
    };
    for (const auto& [page, bytes, text] : cases) {
        EXPECT_EQ(fromNarrow(bytes, page), text) << page;
        EXPECT_EQ(toNarrow(text, page), bytes) << page;
    }
    std::string all;
    for (int byte = 0; byte < 256; ++byte)
        all += static_cast<char>(byte);
    // Windows-1252 assigns no character to a few bytes, such as 0x81, yet these and the null must
    // come back too.
    EXPECT_EQ(toNarrow(fromNarrow(all, 1252), 1252), all);
}

TEST(CodePages, bestFitElseQuestionMark)
{
    // A hex escape takes in all hex digits that follow, so the literal ends before the d.
    EXPECT_EQ(toNarrow(u"Łódź – “x” ≠ Ａ", 1252),
        "L\xF3"
        "dz \x96 \x93x\x94 = A");
    EXPECT_EQ(toNarrow(u"Ā\u2212", 1252), "A-");
    // The emoji is two UTF-16 units but gives one question mark, as does the letter before it.
    EXPECT_EQ(toNarrow(u"你😀.", 1252), "??.");
    EXPECT_EQ(toNarrow(std::u16string(u"a\0b", 3), 1252), std::string("a\0b", 3));
    EXPECT_EQ(fromNarrow("a\x82", 932), u"a\uFFFD"); // cut within a character
}

TEST(CodePages, leadBytes)
{
    EXPECT_TRUE(isLeadByte(0x82, 932));
    EXPECT_FALSE(isLeadByte(0xB1, 932)); // a half-width letter
    EXPECT_FALSE(isLeadByte('a', 932));
    EXPECT_TRUE(isLeadByte(0xB0, 949));
    EXPECT_FALSE(isLeadByte(0x82, 1252));
    EXPECT_FALSE(isLeadByte(0xE3, utf8Page));
    EXPECT_NE(getAnsiPage(), utf8Page);
}

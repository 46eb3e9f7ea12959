/*
 * Checks the text helpers: matching patterns, searching and changing a KTString, reading numbers,
 * counting code points, quoting, and encoding URLs. Most tests run through a table of inputs with
 * their results, among them empty, malformed and oversized ones. Encoding and decoding share one
 * table, so a row must hold in both directions.
 */
#include "ktlib/base/KTText.h"

#include "ktlib/base/KTUrl.h"

TEST(MatchStringPattern, matchesTheWholeText)
{
    // A star takes any run, also an empty one, and a question mark exactly one character. In
    // "abcabd" the pattern *ab? fits at the first ab but leaves text over, so the star has to take
    // "abc" instead. Three X in a pattern need three in the text, so "aXbXc" fails.
    struct {
        std::u16string text, pattern;
        bool exact, ignoringCase;
    } const cases[] = {
        {u"", u"", true, true},
        {u"", u"*", true, true},
        {u"", u"?", false, false},
        {u"Order 12", u"order*", false, true},
        {u"Order 12", u"Order", false, false},
        {u"Order 12", u"*r 1?", true, true},
        {u"Order 12", u"**12", true, true},
        {u"abcabd", u"*ab?", true, true},
        {u"aXbXc", u"a*X*X*X*c", false, false},
        {u"\xD83D\xDE00", u"?", true, true}, // one character of two units
        {u"100%", u"100%", true, true},
        {std::u16string(200, u'a') + u"b", u"*" + std::u16string(130, u'a') + u"?", true, true},
        {std::u16string(200, u'a') + u"b", u"*" + std::u16string(130, u'?') + u"a", false, false},
    };
    for (const auto& one : cases) {
        EXPECT_EQ(MatchStringPattern(one.text, one.pattern, KTCase::exact), one.exact)
            << KTString(one.pattern).toUtf8();
        EXPECT_EQ(MatchStringPattern(one.text, one.pattern, KTCase::ignore), one.ignoringCase)
            << KTString(one.pattern).toUtf8();
    }
}

// What takes hours when every star tries all places.
TEST(MatchStringPattern, takesNoLongerForManyStars)
{
    std::u16string pattern;
    for (int i = 0; i < 300; ++i)
        pattern += u"*a?a";
    // The stars find their 900 places among the 65534 letters easily; only the final b is missing,
    // so the failure shows at the very end.
    EXPECT_FALSE(MatchStringPattern(std::u16string(65534, u'a'), pattern + u"*b", KTCase::exact));
}

TEST(KTString, findsWholeWordsAndIgnoresCase)
{
    KTString text = u"Reorder the ORDER";
    EXPECT_EQ(text.find(u"order"), 2);
    // From 3 on only the capitals at 12 are left, which an exact search does not take.
    EXPECT_EQ(text.find(u"order", 3), KTString::notFound);
    EXPECT_EQ(text.findIgnoringCase(u"order", 3), 12);
    // The place at 2 is passed over because it lies inside "Reorder".
    EXPECT_EQ(text.search(u"order", 0, KTCase::ignore, true), 12);
    EXPECT_EQ(text.search(u"order", 0, KTCase::exact, true), KTString::notFound);
    EXPECT_EQ(text.find(u""), 0);
    EXPECT_TRUE(KTString(u"Stra\x00DF"
                         u"e")
                    .equalsNoCase(u"STRASSE"));
    EXPECT_FALSE(text.equalsNoCase(u"Reorder"));
    EXPECT_FALSE(text.equalsNoCase({}));
}

TEST(KTString, formatsStoredNumbers)
{
    struct {
        double hundredths;
        int decimals;
        const char16_t* plain;
    } const cases[] = {
        {123456, 2, u"1234.56"},
        {-50, 1, u"0.5"},
        {0, 0, u"0"},
        {1e22, 0, u"100000000000000000000"},
    };
    KTString text;
    // The sign comes back here and not in the text: -50 gives "0.5" and true. Zero is not
    // negative.
    bool negative = false;
    // The last row stands for 1e20, which is more than a 64-bit integer holds.
    for (const auto& one : cases) {
        EXPECT_TRUE(text.formatNumber(one.hundredths, negative, one.decimals));
        EXPECT_EQ(text, one.plain);
        EXPECT_EQ(negative, one.hundredths < 0);
    }
    text.formatInt16u(7, true, 2);
    EXPECT_EQ(text, u"07");
}

TEST(KTString, changesCaseAndTrims)
{
    KTString text = u"\t Stra\x00DF"
                    u"e \n ";
    // Blanks go from both ends until something else is met. The space after the line break goes,
    // the one before it is shielded and stays.
    text.trim();
    EXPECT_EQ(text,
        u"Stra\x00DF"
        u"e \n"); // a line break stays
    // The text grows by a letter, since U+00DF has no single capital here and becomes SS.
    text.makeUpper();
    EXPECT_EQ(text, u"STRASSE \n");
    text = u"\x0130I"; // no language's own rules for i
    text.makeLower();
    EXPECT_EQ(text, u"i\x0307i");
}

TEST(Text, readsNumbersAsFarAsTheyGo)
{
    // Reading stops at the first character that cannot continue a number and keeps what came
    // before: "1,5" gives 1 and "1e" gives 1. With nothing read the result is 0, also for the word
    // inf. Too large a number becomes infinity.
    struct {
        const char16_t* text;
        double number;
    } const cases[] = {{u" 12.50x", 12.5}, {u"-1e3", -1000}, {u"+.5", 0.5}, {u"+-5", 0}, {u"1,5", 1}, {u"inf", 0},
        {u"", 0}, {u"1e400", std::numeric_limits<double>::infinity()}, {u"1e-400", 0}, {u"1e", 1}};
    for (const auto& one : cases)
        EXPECT_EQ(StrToFloat(one.text), one.number) << KTString(one.text).toUtf8();
    EXPECT_EQ(StrToInt(u" -42 pages"), -42);
    EXPECT_EQ(StrToInt(u"99999"), 32767);
    // This does not fit 64 bits either, so the limit must hold while the digits are being read and
    // not only at the end.
    EXPECT_EQ(StrToInt(u"99999999999999999999"), 32767);
    EXPECT_EQ(StrToInt(u"x"), 0);
}

TEST(Text, countsCodePoints)
{
    KTString text = u"a\xD83D\xDE00"
                    u"b\xDE00"; // a pair and a lone half
    // Five units make four code points: the pair counts once, and so does the lone half.
    EXPECT_EQ(CSGetCodePointCount(text), 4);
    // Here a position in units becomes one in code points; both halves of the pair give 1.
    EXPECT_EQ(CSNCHARIndexToCodePointIndex(text, 2), 1); // inside the pair
    EXPECT_EQ(CSNCHARIndexToCodePointIndex(text, 3), 2);
    EXPECT_EQ(CSCodePointLeft(text, 2), u"a\xD83D\xDE00");
    EXPECT_EQ(CSCodePointRight(text, 3),
        u"\xD83D\xDE00"
        u"b\xDE00");
    // A count that runs past the end is cut there, and a start beyond the end gives an empty text.
    EXPECT_EQ(CSCodePointMid(text, 2, 99), u"b\xDE00");
    EXPECT_EQ(CSCodePointMid(text, 9), u"");
    // The pair keeps its inner order; turning the units round one by one would leave two lone
    // halves.
    EXPECT_EQ(CSCodePointMakeReverse(text),
        u"\xDE00"
        u"b\xD83D\xDE00"
        u"a");
    EXPECT_EQ(CSGetNthCodePoint(text, 1), U'\x1F600');
    EXPECT_EQ(CSGetNthCodePoint(text, 4), U'\0');
    // One unit would cut the pair, so nothing is taken.
    EXPECT_EQ(KTUTF16SafeLeft(u"\xD83D\xDE00", 1), u"");
}

TEST(KTQuoteStringConverter, doublesQuotesInside)
{
    EXPECT_EQ(KTQuoteStringConverter::addQuotes(u"a;b=\"c\" "), u"\"a;b=\"\"c\"\" \"");
    // Only the quote character in use is doubled.
    EXPECT_EQ(KTQuoteStringConverter::addQuotes(u"it's", u'\''), u"'it''s'");
}

TEST(URL, encodesByRules)
{
    // The scheme decides what is escaped: path keeps the colon and slashes, query writes a space
    // as a plus, and everything escapes even the hyphen. The character set decides the form:
    // U+00E9 is %C3%A9 in UTF-8, %E9 in ansi and %u00E9 in UTF-16.
    struct {
        const char16_t* text;
        KTUrlScheme scheme;
        KTUrlCharacterSet characterSet;
        const char16_t* encoded;
    } const cases[] = {
        {u"http://a.b/c d?e", KTUrlScheme::path, KTUrlCharacterSet::utf8, u"http://a.b/c%20d%3Fe"},
        {u"a b+c&d", KTUrlScheme::query, KTUrlCharacterSet::utf8, u"a+b%2Bc%26d"},
        {u"a-b \x00E9", KTUrlScheme::everything, KTUrlCharacterSet::utf8, u"a%2Db%20%C3%A9"},
        {u"\x00E9", KTUrlScheme::path, KTUrlCharacterSet::ansi, u"%E9"},
        {u"\x00E9\x4E00%", KTUrlScheme::path, KTUrlCharacterSet::utf16, u"%u00E9%u4E00%25"},
    };
    KTUrlStatus status;
    for (const auto& one : cases) {
        EXPECT_EQ(URLEncode(one.text, one.scheme, one.characterSet, {}, {}, status), one.encoded);
        EXPECT_EQ(URLDecode(one.encoded, one.scheme, one.characterSet, status), one.text);
        EXPECT_EQ(status, KTUrlStatus::ok);
    }
    // The fourth argument names characters to leave alone, the fifth ones to escape although the
    // scheme would not, here the digit 1.
    EXPECT_EQ(URLEncode(u"?a=1", KTUrlScheme::query, KTUrlCharacterSet::utf8, u"?&=", u"1", status), u"?a=%31");
}

TEST(URL, tellsWhatIsWrongWithEscapes)
{
    // Incomplete means that the text ends before the escape does; invalid means wrong digits or
    // bytes that are not UTF-8. The last row is the encoded U+FFFD itself, so finding that
    // character in the result must not be taken for a failure.
    struct {
        const char16_t* text;
        KTUrlStatus status;
    } const cases[] = {
        {u"%zz", KTUrlStatus::invalidEscape},
        {u"%FF", KTUrlStatus::invalidEscape}, // no UTF-8
        {u"ab%4", KTUrlStatus::incompleteEscape},
        {u"ab%", KTUrlStatus::incompleteEscape},
        {u"%u12", KTUrlStatus::incompleteEscape},
        {u"%EF%BF%BD", KTUrlStatus::ok},
    };
    for (const auto& one : cases) {
        KTUrlStatus status;
        (void)URLDecode(one.text, KTUrlScheme::path, KTUrlCharacterSet::utf8, status);
        EXPECT_EQ(status, one.status) << KTString(one.text).toUtf8();
    }
}

TEST(URL, isToldFromFilesAndFromCode)
{
    EXPECT_TRUE(IsURLPathName(u"http://a/b.png"));
    // A single letter before the colon is a drive, even with two slashes after it, and the scheme
    // must stand at the very start.
    for (const char16_t* file : {u"C:\\a", u"C://a", u"/http://a", u"a", u""})
        EXPECT_FALSE(IsURLPathName(file));

    // The word javascript within a path, or data: after other text, is not a scheme.
    for (const char16_t* safe : {u"https://a/javascript:1", u"mailto:a@b", u"report.pdf", u"a data: b", u""})
        EXPECT_TRUE(IsSafeURI(safe)) << KTString(safe).toUtf8();
    // Case, leading spaces, tabs, line breaks and control characters do not hide the scheme: "
    // Java\tScript\n:x" still counts as javascript.
    for (const char16_t* unsafe :
        {u"javascript:alert(1)", u" Java\tScript\n:x", u"\x0001vbscript:x", u"DATA:text/html,x"})
        EXPECT_FALSE(IsSafeURI(unsafe)) << KTString(unsafe).toUtf8();
}

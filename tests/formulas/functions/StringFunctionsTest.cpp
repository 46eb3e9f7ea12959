/*
 * Evaluates string formulas and compares what they print. Each row pairs a formula with its
 * expected text: a string value in double quotes, a number or boolean as it is, or "error: " with
 * the message and, in angle brackets, the call or value that it blames. The tests share no state,
 * and a row depends on no other row. Two rules run through the tests: positions and lengths count
 * whole characters, even those that take two UTF-16 units, and a string holds at most 65534
 * characters.
 */
#include "UserLocale.h"
#include "formulas/functions/FormulaCases.h"

// ChrW(128512) lies outside the 16-bit range and takes two UTF-16 units, yet it counts as one
// character: Len gives 2 with "a" after it, Left cuts behind the pair and StrReverse keeps its
// halves in order. Lengths past the end are clipped, while negative, fractional and 32-bit
// overflowing ones are errors. A length of 0 gives Left an empty string but is an error for Mid.
TEST(StringFunctions, parts)
{
    expectResults({
        {"Length(\"abc\")", "3"},
        {"Len(ChrW(128512) & \"a\")", "2"},
        {"Left(\"abc\", 2)", "\"ab\""},
        {"Left(\"abc\", 0)", "\"\""},
        {"Left(\"abc\", 5)", "\"abc\""},
        {"Left(ChrW(128512) & \"a\", 1) = ChrW(128512)", "true"},
        {"Left(\"abc\", -1)", "error: String length is less than 0 or not an integer. <Left(\"abc\", -1)>"},
        {"Left(\"abc\", 3000000000)",
            "error: String length is less than 0 or not an integer. <Left(\"abc\", 3000000000)>"},
        {"Right(\"abc\", 2)", "\"bc\""},
        {"Right(\"abc\", 1.5)", "error: String length is less than 0 or not an integer. <Right(\"abc\", 1.5)>"},
        {"Mid(\"abc\", 2)", "\"bc\""},
        {"Mid(\"abc\", 2, 1)", "\"b\""},
        {"Mid(\"abc\", 2, 10)", "\"bc\""},
        {"Mid(\"abc\", 4)", "\"\""},
        {"Mid(\"abc\", 0)", "error: Start position is less than 1 or not an integer. <Mid(\"abc\", 0)>"},
        {"Mid(\"abc\", 1, 0)", "error: String length is less than 0 or not an integer. <Mid(\"abc\", 1, 0)>"},
        {"StrReverse(\"ab\" & ChrW(128512)) = ChrW(128512) & \"ba\"", "true"},
    });
}

// ß stays ß in capitals instead of becoming SS. In ProperCase a letter after an apostrophe, a
// blank or a digit starts a word ("3rd" becomes "3Rd"), but one after a combining accent does not.
// A capital sigma that ends a word becomes ς, one that stands alone σ. Georgian letters stay as
// they are, because their Unicode title case is the letter itself.
TEST(StringFunctions, caseAndBlanks)
{
    expectResults({
        {"Trim(\"  a b \")", "\"a b\""},
        {"TrimLeft(\"  a \")", "\"a \""},
        {"RTrim(\"  a \")", "\"  a\""},
        {"UpperCase(\"straße é1\")", "\"STRAßE É1\""},
        {"LCase(\"ABCÉ\")", "\"abcé\""},
        {"ProperCase(\"hELLO wORLD\")", "\"Hello World\""},
        {"ProperCase(\"marti\u0301nez\")", "\"Marti\u0301nez\""},
        {"ProperCase(\"o'neil 3rd\")", "\"O'Neil 3Rd\""},
        {"ProperCase(\"ΓΙΩΡΓΟΣ ΣΑΣΣΑΣ, Σ.\")", "\"Γιωργος Σασσας, Σ.\""},
        {"LowerCase(\"ΟΔΟΣ 5 Σ\")", "\"οδος 5 σ\""},
        {"ProperCase(\"თბილისი\")", "\"თბილისი\""},
    });
}

TEST(StringFunctions, searching)
{
    // The long rows check repetitive text. 59 times "a" and a "B" make 60 characters, so a match
    // of 20 begins at 60 - 20 + 1 = 41; likewise the last match of 19 characters in 54 begins at
    // 36. Comparing from every start in the row of 60000 would take about 30000 * 30000 = 900
    // million steps. For InStrRev, -1 means from the end, a start past the end finds nothing and 0
    // is an error.
    expectResults({
        {"InStr(\"abcabc\", \"c\")", "3"},
        {"InStr(4, \"abcabc\", \"c\")", "6"},
        {"InStr(\"aBc\", \"b\")", "0"},
        {"InStr(\"aBc\", \"b\", 1)", "2"},
        {"InStr(9, \"abc\", \"c\")", "0"},
        {"InStr(ReplicateString(\"a\", 40) + ReplicateString(\"a\", 19) + \"B\", ReplicateString(\"a\", 19) + \"B\")",
            "41"},
        {"InStr(5, ReplicateString(\"abcabcabcabcabcabc\", 3), \"CABCABCABCABCABCABC\", 1)", "6"},
        {"InStrRev(ReplicateString(\"abcabcabcabcabcabc\", 3), \"cabcabcabcabcabcabc\")", "36"},
        {"InStr(ReplicateString(\"a\", 60000), ReplicateString(\"a\", 30000) + \"b\")", "0"},
        {"InStr(\"abc\", \"\")", "1"},
        {"InStr(\"\", \"\")", "0"},
        {"InStr(ChrW(128512) & \"abc\", \"c\")", "4"},
        {"InStr(2, ChrW(128512) & \"abc\", \"c\")", "4"},
        {"InStr(0, \"abc\", \"c\")",
            "error: Start position is less than 1 or not an integer. <InStr(0, \"abc\", \"c\")>"},
        {"InStrRev(\"abcabc\", \"bc\")", "5"},
        {"InStrRev(\"abcabc\", \"bc\", 4)", "2"},
        {"InStrRev(\"abcABC\", \"bc\", -1, 1)", "5"},
        {"InStrRev(\"abc\", \"x\")", "0"},
        {"InStrRev(\"abc\", \"a\", 4)", "0"},
        {"InStrRev(\"abc\", \"\")", "3"},
        {"InStrRev(ChrW(128512) & \"abc\", \"c\")", "4"},
        {"InStrRev(\"abc\", \"b\", 0)", "error: Argument #3 of 'InStrRev' is out of range. <0>"},
        {"InStrRev(\"abc\", \"b\", -1, 2)",
            "error: Compare condition must be 0 or 1. <InStrRev(\"abc\", \"b\", -1, 2)>"},
        {"StrCmp(\"a\", \"a\")", "0"},
        {"StrCmp(\"a\", \"b\") < 0", "true"},
        {"StrCmp(\"b\", \"a\") > 0", "true"},
        {"StrCmp(\"a\", \"A\") = 0", "false"},
        {"StrCmp(\"a\", \"A\", 1)", "0"},
        {"StrCmp(\"a\", \"A\", 5)", "error: Compare condition must be 0 or 1. <StrCmp(\"a\", \"A\", 5)>"},
    });
}

TEST(StringFunctions, building)
{
    // Limits apply to the length of the result, not to the number of copies: two billion copies of
    // "" are fine, but 32768 copies of "ab" make 65536 characters. Four characters times
    // 1073741824 is 2^32, which would wrap to 0 in 32 bits and slip past the limit. Join counts
    // its separator too and writes one before an empty last element.
    expectResults({
        {"Space(3)", "\"   \""},
        {"Length(Space(65534))", "65534"},
        {"Space(65535)",
            "error: The number of copies of the string is too large or not an integer. "
            "<Space(65535)>"},
        {"ReplicateString(\"ab\", 3)", "\"ababab\""},
        {"ReplicateString(\"\", 2000000000)", "\"\""},
        {"ReplicateString(\"ab\", 32768)",
            "error: The number of copies of the string is too large or not an integer. "
            "<ReplicateString(\"ab\", 32768)>"},
        {"ReplicateString(\"abcd\", 1073741824)",
            "error: The number of copies of the string is too large or not an integer. "
            "<ReplicateString(\"abcd\", 1073741824)>"},
        {"Join([\"a\", \"b\"])", "\"a b\""},
        {"Join([\"a\", \"b\", \"\"], \", \")", "\"a, b, \""},
        {"Join([Space(40000), Space(40000)])",
            "error: A string can be at most 65534 characters long. <Join([Space(40000), Space(40000)])>"},
    });
}

TEST(StringFunctions, splitting)
{
    // A limit of 2 leaves the rest unsplit in the last element, 0 returns the whole text as one
    // element, -1 sets no limit and anything lower is an error. 999 blanks separate 1000 empty
    // parts, the largest array; one more blank is refused. Filter with false keeps the elements
    // that lack the text.
    expectResults({
        {"Join(Split(\"a,b,c\", \",\"), \"|\")", "\"a|b|c\""},
        {"Join(Split(\"a,b,c\", \",\", 2), \"|\")", "\"a|b,c\""},
        {"Join(Split(\"a,b,c\", \",\", 0), \"|\")", "\"a,b,c\""},
        {"Join(Split(\"a,b,c\", \",\", -1), \"|\")", "\"a|b|c\""},
        {"Join(Split(\"1x2X3\", \"x\", -1, 1), \"|\")", "\"1|2|3\""},
        {"Join(Split(\"a b\"), \"|\")", "\"a|b\""},
        {"Join(Split(\",a,\", \",\"), \"|\")", "\"|a|\""},
        {"UBound(Split(\"\", \",\"))", "0"},
        {"Join(Split(\"a\", \"\"), \"|\")", "\"a\""},
        {"Join(Split(\"a\", \",\", -2))", "error: Argument #3 of 'Split' is out of range. <-2>"},
        {"UBound(Split(Space(999)))", "1000"},
        {"UBound(Split(Space(1000)))",
            "error: An array's dimension must be an integer between 1 and 1000. <Split(Space(1000))>"},
        {"Join(Filter([\"ab\", \"Bc\", \"cd\"], \"b\"), \"|\")", "\"ab\""},
        {"Join(Filter([\"ab\", \"Bc\", \"cd\"], \"b\", true, 1), \"|\")", "\"ab|Bc\""},
        {"Join(Filter([\"ab\", \"Bc\", \"cd\"], \"b\", false), \"|\")", "\"Bc|cd\""},
        {"UBound(Filter([\"ab\"], \"x\"))", "0"},
    });
}

TEST(StringFunctions, replacing)
{
    // The result begins at the start position, so starting at 3 drops "aX", and starting past the
    // end gives an empty string. In full Unicode lower case İ becomes two characters, so a search
    // that ignores case must still map its matches back to positions in the original text. The
    // last row would need 60000 * 60000 characters, 3.6 billion.
    expectResults({
        {"Replace(\"aXbXc\", \"X\", \"-\")", "\"a-b-c\""},
        {"Replace(\"aXbXc\", \"X\", \"-\", 3)", "\"b-c\""},
        {"Replace(\"aXbXc\", \"X\", \"-\", 1, 1)", "\"a-bXc\""},
        {"Replace(\"aXbXc\", \"X\", \"-\", 1, 0)", "\"aXbXc\""},
        {"Replace(\"aXbx\", \"x\", \"-\", 1, -1, 1)", "\"a-b-\""},
        {"Replace(\"abc\", \"\", \"-\")", "\"abc\""},
        {"Replace(\"abc\", \"b\", \"\", 9)", "\"\""},
        {"Replace(\"abc\", \"b\", \"\", 0)", "error: Argument #4 of 'Replace' is out of range. <0>"},
        {"Replace(\"abc\", \"b\", \"\", 1, -2)", "error: Argument #5 of 'Replace' is out of range. <-2>"},
        {"Replace(\"İx\", \"x\", \"y\", 1, -1, 1)", "\"İy\""},
        {"Length(Replace(Space(60000), \" \", Space(60000)))",
            "error: A string can be at most 65534 characters long. <Replace(Space(60000), \" \", Space(60000))>"},
    });
}

TEST(StringFunctions, characterCodes)
{
    // Chr takes the low byte of its number: 65 + 256 * 3 = 833 is "A" again, up to 65535. Chr and
    // Asc use the Windows code page, where € is 128, while ChrW and AscW use Unicode, where it is
    // 8364. 1114112 is one more than the last Unicode code point.
    expectResults({
        {"Chr(65)", "\"A\""},
        {"Chr(0)", "\"\""},
        {"Chr(228)", "\"ä\""},
        {"Chr(65 + 256 * 3)", "\"A\""},
        {"Chr(65536)", "error: Numeric overflow. <Chr(65536)>"},
        {"Length(Chr(256))", "1"},
        {"Asc(\"A\")", "65"},
        {"Asc(\"€\")", "128"},
        {"Asc(\"\")", "0"},
        {"ChrW(8364)", "\"€\""},
        {"ChrW(0)", "\"\""},
        {"ChrW(128512)", "\"😀\""},
        {"ChrW(1114112)", "error: Numeric overflow. <ChrW(1114112)>"},
        {"AscW(\"😀\")", "128512"},
        {"AscW(\"\")", "0"},
    });
}

TEST(StringFunctions, urls)
{
    // By default ä is written as its two UTF-8 bytes, and with 1 as third argument as the single
    // byte E4. 20000 times é would become 120000 characters. The order of the checks shows in the
    // messages: a bad third argument of URLEncode is reported before a bad second one, and
    // URLDecode looks at the text before its second argument.
    expectResults({
        {"URLEncode(\"a b/ä\")", "\"a%20b/%C3%A4\""},
        {"URLEncode(\"a b/ä\", 1, 1)", "\"a+b%2F%E4\""},
        {"URLEncode(\"a b/\", 2, \"/\")", "\"a%20b/\""},
        {"URLEncode(\"a b/\", 0, 0, \"\", \"a\")", "\"%61%20b/\""},
        {"URLEncode(\"a\", 3)", "error: Argument #2 of 'URLEncode' is out of range. <3>"},
        {"URLEncode(\"a\", 3, 1.5)", "error: Argument #3 of 'URLEncode' is out of range. <1.5>"},
        {"URLEncode(\"a\", 0, \"é\")",
            "error: The encoding rule strings must only contain characters with ascii values "
            "less than 128. <\"é\">"},
        {"Length(URLEncode(ReplicateString(\"é\", 20000)))",
            "error: A string can be at most 65534 characters long. <URLEncode(ReplicateString(\"é\", 20000))>"},
        {"URLDecode(\"a+b%2F%C3%A4\", 1)", "\"a b/ä\""},
        {"URLDecode(\"%\", 0)", "error: The string to be decoded ended with an incomplete escape sequence. <\"%\">"},
        {"URLDecode(\"%zz\")", "error: The string to be decoded contained an invalid escape sequence. <\"%zz\">"},
        {"URLDecode(\"é\", 5)",
            "error: The string to be decoded must only contain characters with ascii values less than "
            "128. <URLDecode(\"é\", 5)>"},
        {"URLDecode(\"a\", 5)", "error: Argument #2 of 'URLDecode' is out of range. <5>"},
        {"URLDecode(\"a\", 0, -1)", "error: Argument #3 of 'URLDecode' is out of range. <-1>"},
    });
}

TEST(StringFunctions, writeTurkishLettersAsTheirLanguageDoes)
{
    // The locale has to be set before the formulas run, since the letters that they write depend
    // on it. UpperCase("shipped") gives "SHİPPED" here, which =, in, like and select still match
    // with "SHIPPED". InStr does so only when told to ignore case; its exact search finds no
    // "BILL" in "A BİLL".
    const UserLocale turkish("tr_TR.UTF-8");
    expectResults({
        {"UpperCase(\"Cihan Ilgaz\")", "\"CİHAN ILGAZ\""},
        {"LowerCase(\"İBRAHİM ILGAZ\")", "\"ibrahim ılgaz\""},
        {"ProperCase(\"inci IŞIK\")", "\"İnci Işık\""},
        // So a text is the same in capitals, in any language.
        {"UpperCase(\"shipped\") = \"SHIPPED\"", "true"},
        {"LowerCase(\"PAID\") in [\"open\", \"paid\"]", "true"},
        {"UpperCase(\"in transit\") like \"IN*\"", "true"},
        {"select UpperCase(\"paid\") case \"PAID\": 1 default: 2", "1"},
        {"InStr(UpperCase(\"a bill\"), \"BILL\", 1)", "3"},
        {"InStr(UpperCase(\"a bill\"), \"BILL\")", "0"},
    });
}

TEST(StringFunctions, leaveVariablesAlone)
{
    // A function that changed its argument in place would show up in the later uses of s or a. The
    // second row joins "b" from Filter, "b" from Maximum and the untouched "a b".
    expectResults({
        {"local stringvar s := \"  aB \"; Trim(s) & Left(s, 3) & UpperCase(s) & s", "\"aB  a  AB   aB \""},
        {"local stringvar array a := [\"a\", \"b\"]; Join(Filter(a, \"b\")) & Maximum(a) & Join(a)", "\"bba b\""},
    });
}

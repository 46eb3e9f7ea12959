#include "RtfPage.h"
#include "UserLocale.h"

namespace {

using testing::AllOf;
using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

using RtfLetters = RtfReport;

TEST_F(RtfLetters, otherScriptsKeepTheirSideAndTheirFont)
{
    report(u"FormulaFields")(u"Add", u"Greeting", u"'<p dir=rtl><b>שלום</b></p><p>नमस्ते</p>'");
    const Late greeting = section(u"GF1")(u"AddFieldObject", u"{@Greeting}", 0, 0);
    greeting.put(u"TextFormat", +vxHTMLText);
    greeting.put(u"CanGrow", true);
    for (VXExportFormatType type : {vxEFTExactRichText, vxEFTEditableRichText}) {
        EXPECT_THAT(exportAs(type, "out.rtf"),
            AllOf(HasSubstr("\\rtlpar\\qr"), ContainsRegex("rtlch.ab .u1513"),
                ContainsRegex("afs20.ltrch.f[0-9].fs20 ..cf1 .u2344")));
    }

    addText(u"RH", u"פלדה A2.", {100, 400, 3100, 700});
    addText(u"RH", u"価格の", {100, 700, 3100, 1000});
    EXPECT_THAT(exportAs(vxEFTExactRichText, "out.rtf"),
        AllOf(ContainsRegex("rtlpar.ql.*u1508"), ContainsRegex("dbch.af[0-9].langfe1041 .u20385")));
}

// Word processors place "，" and "。" as the language has them.
TEST_F(RtfLetters, lettersOfEastAsiaHaveTheirLanguage)
{
    addText(u"GF2", u"光點，한빛", {0, 0, 3000, 300});
    addText(u"GF2", u"한빛", {4000, 0, 6000, 300});
    addText(u"GF2", u"光點，", {0, 400, 3000, 700});
    const std::pair<const char*, const char*> cases[] = {
        {"zh_TW.UTF-8", "1028"}, {"ko_KR.UTF-8", "1042"}, {"de_DE.UTF-8", "2052"}};
    for (const auto& [locale, language] : cases) {
        const UserLocale user(locale);
        for (VXExportFormatType type : {vxEFTExactRichText, vxEFTEditableRichText, vxEFTWordForWindows}) {
            EXPECT_THAT(exportAs(type, "out.rtf"),
                AllOf(ContainsRegex("langfe1042 .u-10916"),
                    ContainsRegex("langfe" + std::string(language) + " .u20809[^}]*u-244.}")))
                << locale;
        }
    }
}

// Some word processors have wide blanks there, and would break a line that is full.
TEST_F(RtfLetters, linesOfKoreanWordsAreNotBrokenAgain)
{
    addText(u"GF2", u"현장 실측 후 금액이 달라질 수 있습니다", {0, 0, 1910, 900}).put(u"HorAlignment", +vxJustified);
    EXPECT_THAT(exportAs(vxEFTExactRichText, "out.rtf"), ContainsRegex("expndtw-[0-9]+ .dbch[^}]*u-10748"));
}

// Word processors have one exact height for a whole paragraph.
TEST_F(RtfLetters, aLineWithLargerLettersIsHigherThanTheOthers)
{
    report(u"FormulaFields")(u"Add", u"Offer",
        u"'{\\rtf1\\pard\\qj\\sl360\\slmult1 Goods remain our property until {\\fs60 all} of them have been paid "
        u"for.}'");
    const Late offer = section(u"GF2")(u"AddFieldObject", u"{@Offer}", 0, 0);
    offer.put(u"Width", 2600);
    offer.put(u"CanGrow", true);
    offer.put(u"TextFormat", +vxRTFText);
    EXPECT_THAT(exportAs(vxEFTExactRichText, "out.rtf"),
        ContainsRegex(
            "qd[^\n]*sl-4[0-9][0-9].slmult0 [^\n]*Goods[^\n]*par\n[^\n]*qd[^\n]*sl-1[0-9]+.slmult0 [^\n]*all"));
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex("sl360.slmult1[^\n]*Goods"));
}

TEST_F(RtfLetters, lettersBetweenTwoSizesOfRtfKeepTheirWidth)
{
    report(u"FormulaFields")(u"Add", u"Terms", u"'<span style=\"font-size: 6.25pt\">Paid</span>'");
    section(u"GF2")(u"AddFieldObject", u"{@Terms}", 0, 0).put(u"TextFormat", +vxHTMLText);
    EXPECT_THAT(exportAs(vxEFTExactRichText, "out.rtf"), ContainsRegex("fs13 [^\n]*charscalex96 Paid"));
}

// Word processors count their own stops from the edge of the page or cell, and have one at a hanging indent.
TEST_F(RtfLetters, tabsLeadWhereTheyDoOnThePage)
{
    report(u"FormulaFields")(u"Add", u"Rule", u"'1' + Chr (9) + 'No smoking'");
    const Late rule = section(u"GF2")(u"AddFieldObject", u"{@Rule}", 100, 0);
    rule.put(u"Width", 1500);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), HasSubstr("\\fi0\\tx460\\tx820\\tx1180\\tx1540 "));
    rule.put(u"LeftIndent", 800);
    rule.put(u"FirstLineIndent", -800);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), HasSubstr("\\fi-800\\tx460\\tx820\\tx1180\\tx1540 "));
    EXPECT_THAT(exportAs(vxEFTExactRichText, "out.rtf"), HasSubstr("\\fi-800\\tx360\\tx720\\tx1080\\tx1440\\"));
}

// Otherwise some word processors would break a line only before the whole word.
// They fill the room that they get, so a full line has less space between its letters, and one that a short word would
// still fit has more.
TEST_F(RtfLetters, justifiedLinesBreakWhereTheyDoOnThePage)
{
    const Late notice = addText(u"GF2", u"WWWWWWWWWWWWWWWiir WWWWWWWWWW WWWWWiii", {0, 0, 3000, 900});
    notice.put(u"HorAlignment", +vxJustified);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex("expndtw-[1-9] W.*expndtw[1-9] W"));
    EXPECT_THAT(exportAs(vxEFTExactRichText, "out.rtf"), ContainsRegex("expndtw-[1-9] W"));
}

TEST_F(RtfLetters, koreanWordsBreakWhereTheyDoOnThePage)
{
    const Late notice = addText(u"GF2", u"\uAC00\uB098 \uB2E4\uB77C\uB9C8\uBC14\uC0AC\uC544", {0, 0, 1000, 700});
    EXPECT_THAT(withoutSubstitutes(exportAs(vxEFTEditableRichText, "out.rtf")), ContainsRegex("[}].u8203[?]?[{]"));
    notice.put(u"Width", 5000);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), Not(HasSubstr("u8203")));
}

// Some word processors print Chinese letters over others of the same run.
TEST_F(RtfLetters, lettersOfTwoKindsAreApartInLinesThatRunDown)
{
    addText(u"GF2", u"\u9818\u53CE No. 12", {0, 0, 300, 1300}).put(u"TextRotationAngle", +vxRotate270);
    for (VXExportFormatType type : {vxEFTExactRichText, vxEFTEditableRichText})
        EXPECT_THAT(exportAs(type, "out.rtf"), ContainsRegex("u21454[?][}][{][^}]* No. 12[}]")) << type;
}

using RtfLines = RtfPage;

// With more room, its last word would reach the line or the text at its right.
TEST_F(RtfLines, aTextOfACellEndsWithItsFrame)
{
    const Late name = addText(u"Maëlys Le Goff\nsails", {0, 0, 1500, 600});
    name.put(u"RightLineStyle", +vxLSSingleLine);
    addText(u"beside it\nand below", {2000, 0, 4000, 600});
    EXPECT_EQ(findMissing("line 1540 x 0..640; 'Maëlys Le Goff' 0..1500 x 0; 'beside it' 2000.. x 0"), "");
}

// Or it would slide away from its label, whose letters have lines of another height.
TEST_F(RtfLines, aFigureInAJapaneseFontHasTheHeightOfItsLine)
{
    addText(u"1,234", {4000, 1300, 6000, 1600})(u"Font").put(u"Name", u"Noto Sans CJK JP");
    EXPECT_EQ(findMissing("'1,234' 4000.. x 1360 high 290"), "");
}

// The label may have a script for which other programs make their lines higher.
TEST_F(RtfLines, aFigureOfTheExactFormIsLevelWithItsLabel)
{
    addText(u"รวม", {0, 1300, 2000, 1600});
    addText(u"1,234", {4000, 1300, 6000, 1600});
    EXPECT_EQ(findMissing("'รวม' 0.. x 1300 high 230; '1,234' 4000.. x 1300 high 230", vxEFTExactRichText), "");
}

TEST_F(RtfLines, textsSideBySideStayInOneLineWhenTheirFramesOverlap)
{
    const struct {
        TwipRect left, right;
        VXAlignment alignment;
        const char* place;
    } cases[] = {
        {{0, 0, 2100, 240}, {2000, 0, 4000, 240}, vxRightAlign, "..4000"},
        {{0, 0, 9000, 240}, {7000, 0, 8000, 240}, vxLeftAlign, "7000.."}, // within the other one
        {{0, 0, 4000, 240}, {0, 0, 4000, 240}, vxRightAlign, "..4000"},
        {{0, 0, 3000, 240}, {1000, 0, 5000, 240}, vxHorCenterAlign, "~3000"},
    };
    for (const auto& [left, right, alignment, place] : cases) {
        const Late first = addText(u"Services", left);
        const Late second = addText(u"214,000.00", right);
        second.put(u"HorAlignment", +alignment);
        EXPECT_EQ(findMissing("'Services' 0.. x 0; '214,000.00' " + std::string(place) + " x 0"), "");
        page(u"DeleteObject", first);
        page(u"DeleteObject", second);
    }
}

TEST_F(RtfLines, aLineStandsWhereItsLargestLettersDo)
{
    addText(u"To pay", {0, 1340, 2000, 1580});
    addText(u"99.00", {3000, 1000, 6000, 1700})(u"Font").put(u"Size", 28);
    EXPECT_EQ(findMissing("'To pay' 0.. x 1340; '99.00' 3000.. x 1000"), "");
}

TEST_F(RtfLines, aLineIsAsHighAsItsLargestLetters)
{
    addText(u"\u05D0", {0, 0, 2000, 240});
    addText(u"\u05D1", {3000, 0, 6000, 700})(u"Font").put(u"Size", 28);
    EXPECT_EQ(findMissing("'\u05D1' 3000.. x 0 high 640"), "");
}

// Another program may measure it a little wider than its frame.
TEST_F(RtfLines, aCentredLineHasRoomAtBothSides)
{
    addText(u"Title", {2000, 0, 2400, 240}).put(u"HorAlignment", +vxHorCenterAlign);
    EXPECT_EQ(findMissing("'Title' 1800..2600 x 0; 'Title' ~2200"), "");
}

TEST_F(RtfLines, centredLinesOfACellHaveRoomAtBothSides)
{
    const Late text = addText(u"one\ntwo", {0, 0, 2000, 600});
    text.put(u"HorAlignment", +vxHorCenterAlign);
    putFrame(text);
    EXPECT_EQ(findMissing("'one' 40..2040 x 40; 'one' ~1040; 'two' ~1040 x 270"), "");
}

TEST_F(RtfLines, theEditableFormKeepsWhatLiesBehindThePageAndTheSpaceBetweenLines)
{
    section(u"PH").put(u"Suppress", false);
    section(u"PH").put(u"UnderlaySection", true);
    addText(u"PH", u"DRAFT", {2000, 3000, 6000, 4000});
    addText(longText, {0, 300, 3000, 1200}).invoke(u"SetLineSpacing", CallKind::method, {400, +vxExactSpacing});
    EXPECT_EQ(findMissing("'DRAFT' 2000.. x 3000; 'Goods remain' 0.. x 470 high 400"), "");
}

// Word processors add the space above the lines, also above the first.
TEST_F(RtfLines, aNumberIsLevelWithAParagraphOfWiderLines)
{
    addText(u"IV.", {0, 300, 600, 520});
    const Late paragraph = addText(longText, {1000, 300, 6000, 1600});
    paragraph.put(u"CanGrow", true);
    paragraph.invoke(u"SetLineSpacing", CallKind::method, {1.5, +vxMultipleSpacing});
    EXPECT_EQ(findMissing("'IV.' 0.. x 300; 'Goods remain' 1000.. x 300"), "");
}

// With a little more room, a word of the next line would run up to the next column.
TEST_F(RtfLines, wordsBreakWhereTheyDoOnThePage)
{
    addText(u"Paid", {3080, 0, 4000, 240});
    for (const auto& [alignment, place] : {std::pair {vxLeftAlign, "0..2400"}, {vxRightAlign, "600..3000"}}) {
        const Late notice = addText(u"Goods remain our WWWWWWWW", {0, 0, 3000, 500});
        notice.put(u"HorAlignment", +alignment);
        EXPECT_EQ(findMissing("'Goods remain our WWWWWWWW' " + std::string(place) + " x 0"), "");
        page(u"DeleteObject", notice);
    }
}

TEST_F(RtfLines, linesOfTwoColumnsPushNoneDown)
{
    addText(u"Kent", {0, 300, 2000, 530});
    addText(u"York", {5000, 460, 7000, 690});
    addText(u"Bath", {0, 620, 2000, 850});
    EXPECT_EQ(findMissing("'Kent' 0.. x 300; 'York' 5000.. x 460; 'Bath' 0.. x 620"), "");
}

TEST_F(RtfLines, aLineBelowATitleStaysOneLineWhenTheTitlesFrameIsHigh)
{
    addText(u"Title", {0, 0, 9000, 700});
    addText(u"Services", {0, 300, 2000, 540});
    addText(u"Rent", {3000, 300, 5000, 540});
    EXPECT_EQ(findMissing("'Title' 0.. x 0; 'Services' 0.. x 300; 'Rent' 3000.. x 300"), "");
}

// Indents count from the side where lines begin, but cells from the left.
TEST_F(RtfLines, aTextThatRunsFromRightToLeftKeepsItsPlace)
{
    report(u"FormulaFields")(u"Add", u"Greeting", u"'<p dir=rtl>שלום</p>'");
    const Late greeting = page(u"AddFieldObject", u"{@Greeting}", 3000, 0);
    greeting.put(u"TextFormat", +vxHTMLText);
    greeting.put(u"CanGrow", true);
    greeting.put(u"Width", 2000);
    EXPECT_EQ(findMissing("'שלום' ..5000 x 0"), "");
}

} // namespace

#include "SampleReport.h"
#include "UserLocale.h"
#include "ktlib/automation/KTProxy.h"
#include "ktlib/drawing/FontManager.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/paragraphs/RDParagraph.h"
#include "reportdef/paragraphs/RDTextContent.h"
#include "reportdef/reportobj/sections/RDSection.h"
#include "reportdef/text/RDTextInterpretation.h"

#include <regex>

namespace {

using testing::AllOf;
using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

using Rtf = SampleReport;

// The text as the engine's own reader of RTF sees it, with a line for each paragraph.
std::string readText(const std::string& rtf)
{
    FontManager fonts;
    RDTextContent content;
    EXPECT_EQ(interpretRtfText(fonts, content, KTString::fromUtf8(rtf)), success);
    KTString text;
    for (const auto& paragraph : content.getParagraphs()) {
        for (const auto& element : paragraph->getElements())
            text += element->getText();
        text += u'\n';
    }
    return text.toUtf8();
}

// The exact form has each text a second time, for programs that know no shapes.
std::string withoutSubstitutes(std::string rtf)
{
    constexpr std::string_view end = "\\par\n}";
    for (std::size_t start = 0; (start = rtf.find("{\\shprslt", start)) != rtf.npos;)
        rtf.erase(start, rtf.find(end, start) + end.size() - start);
    return rtf;
}

void putFrame(const Late& object, VXLineStyle style = vxLSSingleLine)
{
    for (const char16_t* side : {u"LeftLineStyle", u"TopLineStyle", u"RightLineStyle", u"BottomLineStyle"})
        object.put(side, std::int32_t {style});
}

// Hosts can't ask for columns, but run files that have them.
void printInColumns(const Late& details)
{
    KTDoc& document = *KTProxy::RealObjectFromInterface<RDSection>(details.object())->getDocument();
    RDReportDefinition& definition = RDReportDocument::of(document).getDefinition();
    definition.settings.reportKind = RDReportKind::multiColumn;
    definition.reportInformation.detailWidth = 3000;
    definition.reportInformation.direction = RDReportInformation::Direction::acrossThenDown;
}

// Returns the section of a new subreport, whose frame isn't seen.
Late addWideSubreport(const Late& section)
{
    const Late frame = section(u"AddSubreportObject", u"Parcels", 0, 0);
    putFrame(frame, vxLSNoLine);
    frame.put(u"Width", 6000);
    return frame(u"OpenSubreport")(u"Sections")[u"RH"];
}

// What stands behind a text that has a frame within its cell, and so is a table there
constexpr const char* inOwnFrame =
    "[}].nestcell[^\n]*\n([^\n]*fs2.nestcell[^\n]*\n)?[^\n]*nesttableprops[^\n]*clbrdrt.brdrs[^\n]*clbrdrr.brdrs";

TEST_F(Rtf, everyFormHasTheTextsPicturesAndLinks)
{
    for (VXExportFormatType type : {vxEFTRichText, vxEFTExactRichText, vxEFTEditableRichText, vxEFTWordForWindows}) {
        SCOPED_TRACE(type);
        std::string rtf = exportAs(type, "out.rtf");
        EXPECT_TRUE(std::ranges::all_of(rtf, isascii));
        EXPECT_THAT(readText(rtf),
            AllOf(HasSubstr(KTString(awkwardText).toUtf8()), HasSubstr("Inner note"), HasSubstr("1,600.00")));
        EXPECT_EQ(countOf(rtf, "\\pagebb"), 2U);
        EXPECT_EQ(countOf(rtf, "\\pngblip\\picw8\\pich4\\picwgoal900\\pichgoal450\n89504e47"), 3U);
        EXPECT_THAT(rtf,
            AllOf(HasSubstr("{\\title Sales </title>\\{}"),
                HasSubstr("HYPERLINK \"https://example.org/?a=1&b=%222%22\""), Not(HasSubstr("javascript"))));
    }
}

TEST_F(Rtf, aPictureWithDamagedPixelsIsWrittenAsItIs)
{
    // Its check sums are right, but its pixels can't be inflated.
    constexpr std::string_view damaged("\x89PNG\r\n\x1A\n"
                                       "\0\0\0\x0DIHDR\0\0\0\2\0\0\0\1\x08\2\0\0\0\x7B\x40\xE8\xDD"
                                       "\0\0\0\7IDATdamaged\x08\xF2\xAB\xB1"
                                       "\0\0\0\0IEND\xAE\x42\x60\x82",
        64);
    std::ofstream(folder / "damaged.png") << damaged;
    section(u"RH")(u"AddPictureObject", text(folder / "damaged.png"), 0, 0);
    EXPECT_THAT(exportAs(vxEFTExactRichText, "out.rtf"), HasSubstr("\\pngblip\\picw2\\pich1\\"));
}

TEST_F(Rtf, theExactFormPlacesTextBoxesAndShapes)
{
    report.put(u"LeftMargin", 1000);
    report.put(u"TopMargin", 500);
    addText(u"RH", u"Spaced", {7000, 0, 9000, 600}).invoke(u"SetLineSpacing", CallKind::method, {400, +vxExactSpacing});
    std::string rtf = exportAs(vxEFTExactRichText, "out.rtf");
    EXPECT_THAT(rtf,
        AllOf(ContainsRegex("shpleft2440.shptop500.shpright7000[^\n]*.b <b>R&D"),
            ContainsRegex("shpleft8000.shptop500[^\n]*sl-400[^\n]*Spaced"), ContainsRegex("txflTextFlow[^\n]*Upright"),
            ContainsRegex("Goods remain[^\n]*.line "),
            HasSubstr("{\\sn fillColor}{\\sv " + std::to_string(0xF0E0D0) + "}"),
            ContainsRegex("shpleft1000.shptop[0-9]+.shpright10000")));
}

TEST_F(Rtf, theExactFormKeepsTheShadowAtTheEdgeOfASubreport)
{
    const Late inner = section(u"GF2")(u"AddSubreportObject", u"Inner", 0, 0);
    inner.put(u"Width", 3000);
    const Late framed = inner(u"OpenSubreport")(u"Sections")[u"RH"](u"AddTextObject", u"framed", 0, 0);
    framed.put(u"Width", 3000);
    framed.put(u"HasDropShadow", true);
    EXPECT_THAT(exportAs(vxEFTExactRichText, "out.rtf"), ContainsRegex("shpleft3360.shptop[0-9]+.shpright3420"));
}

TEST_F(Rtf, theExactFormKeepsLinesCornersAndSpacing)
{
    const struct {
        const char16_t* member;
        std::int32_t value;
        const char* written;
    } cases[] = {
        {u"TopLineStyle", vxLSDashLine, "brdrt.brdrdash"}, {u"LeftLineStyle", vxLSDotLine, "brdrl.brdrdot"},
        {u"BottomLineStyle", vxLSDoubleLine, "shptop1130.*shptop1090"}, // two lines of 20 with a gap
        {u"CharacterSpacing", 300, "li94[^\n]*expndtw189 on.expndtw0 e"}, // in the middle of cells
    };
    for (const auto& [member, value, written] : cases) {
        const Late object = addText(u"PH", u"one\ntwo", {100, 100, 3100, 700});
        object.put(member, value);
        EXPECT_THAT(exportAs(vxEFTExactRichText, "out.rtf"), ContainsRegex(written));
        section(u"PH")(u"DeleteObject", object);
    }
}

TEST_F(Rtf, theExactFormBreaksTheSidesBetweenRoundCorners)
{
    const Late box = section(u"PH")(u"AddBoxObject", 100, 100, 3100, 700);
    box.put(u"LineStyle", +vxLSDashLine);
    box.put(u"CornerEllipseWidth", 200);
    box.put(u"CornerEllipseHeight", 200);
    const std::string rtf = exportAs(vxEFTExactRichText, "out.rtf");
    for (const char* side : {"brdrt", "brdrl", "brdrb", "brdrr"})
        EXPECT_THAT(rtf, HasSubstr(std::string(side) + "\\brdrdash"));
}

// With more room, its last word would reach the line or the text at its right.
TEST_F(Rtf, aTextOfACellEndsWithItsFrame)
{
    const Late name = addText(u"GF2", u"Maëlys Le Goff\nsails", {0, 0, 1500, 600});
    name.put(u"RightLineStyle", +vxLSSingleLine);
    addText(u"GF2", u"beside it\nand below", {2000, 0, 4000, 600});
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex("ri[1-9][0-9][^0-9][^\n]*Ma"));
}

// Or it would slide away from its label, whose letters have lines of another height.
TEST_F(Rtf, aFigureInAJapaneseFontHasTheHeightOfItsLine)
{
    addText(u"RH", u"1,234", {4000, 1300, 6000, 1600})(u"Font").put(u"Name", u"Noto Sans CJK JP");
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex("sl-[0-9]+.slmult0[^\n]*1,234"));
}

// The label may have a script for which other programs make their lines higher.
TEST_F(Rtf, aFigureOfTheExactFormIsLevelWithItsLabel)
{
    addText(u"RH", u"รวม", {0, 1300, 2000, 1600});
    addText(u"RH", u"1,234", {4000, 1300, 6000, 1600});
    EXPECT_THAT(exportAs(vxEFTExactRichText, "out.rtf"),
        AllOf(ContainsRegex("sl-[0-9]+.slmult0[^\n]*u3619"), ContainsRegex("sl-[0-9]+.slmult0[^\n]*1,234")));
}

TEST_F(Rtf, theExactFormKeepsTheLineAtTheEndOfASubreport)
{
    const Late frame = section(u"GF2")(u"AddSubreportObject", u"Inner", 0, 0);
    const Late inner = frame(u"OpenSubreport")(u"Sections")[u"RH"];
    inner(u"AddTextObject", u"Sum", 0, 0);
    frame.put(u"Height", inner(u"Height").number());
    const std::size_t before = countOf(exportAs(vxEFTExactRichText, "out.rtf"), "{\\shp{");
    inner(u"AddLineObject", 0, inner(u"Height"), 2000, inner(u"Height"));
    EXPECT_GT(countOf(exportAs(vxEFTExactRichText, "out.rtf"), "{\\shp{"), before);
}

TEST_F(Rtf, theEditableFormFlows)
{
    std::string rtf = exportAs(vxEFTEditableRichText, "out.rtf");
    EXPECT_THAT(rtf,
        AllOf(
            Not(HasSubstr("\\pvpg")), Not(HasSubstr("\\shp")), HasSubstr("\\clbrdrt\\brdrs"), HasSubstr("\\cltxbtlr")));
    EXPECT_THAT(readText(rtf), AllOf(HasSubstr(KTString(longText).toUtf8()), ContainsRegex("Sieve\t *40.00")));

    options.put(u"ExportPageBreaks", false);
    rtf = exportAs(vxEFTEditableRichText, "out.rtf");
    EXPECT_THAT(rtf, AllOf(Not(HasSubstr("\\pagebb")), HasSubstr("Whisk")));
}

TEST_F(Rtf, theEditableFormJoinsLinesWithTheirBlank)
{
    // At some of these widths, the blank after a line's last word lies beyond the edge.
    Late terms = addText(u"GH1", u"One two three four five six seven eight nine ten", {0, 400, 3000, 2000});
    for (Twips width = 1500; width < 2100; width += 20) {
        terms.put(u"Width", width);
        EXPECT_THAT(readText(exportAs(vxEFTEditableRichText, "out.rtf")), HasSubstr(" three four five six seven "))
            << width;
    }
}

TEST_F(Rtf, whatIsTooWideStaysInItsColumn)
{
    Late product = report(u"Sections")[u"D"](u"ReportObjects")[1];
    Late amount = report(u"Sections")[u"D"](u"ReportObjects")[2];
    product.put(u"CanGrow", false);
    product.put(u"Width", 450);
    amount.put(u"Left", 1050);
    amount.put(u"Width", 600);
    for (VXExportFormatType type : {vxEFTEditableRichText, vxEFTExactRichText, vxEFTWordForWindows, vxEFTHTML40}) {
        const std::string document = exportAs(type, "out");
        EXPECT_THAT(
            document, AllOf(HasSubstr("Kett"), HasSubstr("80.00"), HasSubstr("###"), Not(HasSubstr("1,600.00"))));
        EXPECT_THAT(document, Not(ContainsRegex("Kett[^\n]*.tab"))) << type; // which may lead to a later column
    }
}

TEST_F(Rtf, otherScriptsKeepTheirSideAndTheirFont)
{
    report(u"FormulaFields")(u"Add", u"Greeting", u"'<p dir=rtl><b>שלום</b></p><p>नमस्ते</p>'");
    const Late greeting = section(u"GF1")(u"AddFieldObject", u"{@Greeting}", 0, 0);
    greeting.put(u"TextFormat", std::int32_t {vxHTMLText});
    greeting.put(u"CanGrow", true);
    for (VXExportFormatType type : {vxEFTExactRichText, vxEFTEditableRichText}) {
        EXPECT_THAT(exportAs(type, "out.rtf"),
            AllOf(HasSubstr("\\rtlpar\\qr"), ContainsRegex("rtlch.af[0-9].afs20.ab .u1513"),
                ContainsRegex("afs20.ltrch.f[0-9].fs20 .u2344")));
    }

    addText(u"RH", u"פלדה A2.", {100, 400, 3100, 700});
    addText(u"RH", u"価格の", {100, 700, 3100, 1000});
    EXPECT_THAT(exportAs(vxEFTExactRichText, "out.rtf"),
        AllOf(ContainsRegex("rtlpar.ql.*u1508"), ContainsRegex("dbch.af[0-9].langfe1041 .u20385")));
}

// Word processors place "，" and "。" as the language has them.
TEST_F(Rtf, lettersOfEastAsiaHaveTheirLanguage)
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
TEST_F(Rtf, linesOfKoreanWordsAreNotBrokenAgain)
{
    addText(u"GF2", u"현장 실측 후 금액이 달라질 수 있습니다", {0, 0, 1910, 900}).put(u"HorAlignment", +vxJustified);
    EXPECT_THAT(exportAs(vxEFTExactRichText, "out.rtf"), ContainsRegex("expndtw-[0-9]+ .dbch[^}]*u-10748"));
}

// A line of the editable form is a paragraph with tabs, or a table row.
TEST_F(Rtf, textsSideBySideStayInOneLineWhenTheirFramesOverlap)
{
    const struct {
        TwipRect left, right;
        VXAlignment alignment;
    } cases[] = {
        {{0, 0, 2100, 240}, {2000, 0, 4000, 240}, vxRightAlign},
        {{0, 0, 9000, 240}, {7000, 0, 8000, 240}, vxLeftAlign}, // within the other one
        {{0, 0, 4000, 240}, {0, 0, 4000, 240}, vxRightAlign},
        {{0, 0, 3000, 240}, {1000, 0, 5000, 240}, vxHorCenterAlign},
    };
    for (const auto& [left, right, alignment] : cases) {
        const Late first = addText(u"GF2", u"Services", left);
        const Late second = addText(u"GF2", u"214,000.00", right);
        second.put(u"HorAlignment", std::int32_t {alignment});
        const std::string rtf = exportAs(vxEFTEditableRichText, "out.rtf");
        EXPECT_THAT(readText(rtf), ContainsRegex("Services\t214,000.00")) << right.left;
        section(u"GF2")(u"DeleteObject", first);
        section(u"GF2")(u"DeleteObject", second);
    }
}

TEST_F(Rtf, aLineStandsWhereItsLargestLettersDo)
{
    addText(u"GF2", u"To pay", {0, 1340, 2000, 1580});
    addText(u"GF2", u"99.00", {3000, 1000, 6000, 1700})(u"Font").put(u"Size", 28);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex("sb1000[^\n]*To pay"));
}

TEST_F(Rtf, aLineIsAsHighAsItsLargestLetters)
{
    addText(u"GF2", u"\u05D0", {0, 0, 2000, 240});
    addText(u"GF2", u"\u05D1", {3000, 0, 6000, 700})(u"Font").put(u"Size", 28);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex("sl-[6-9][0-9][0-9].slmult0"));
}

// Another program may measure it a little wider than its frame.
TEST_F(Rtf, aCentredLineHasRoomAtBothSides)
{
    addText(u"GF2", u"Title", {2000, 0, 2400, 240}).put(u"HorAlignment", std::int32_t {vxHorCenterAlign});
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex("qc.li1[78][0-9][0-9].ri"));
}

TEST_F(Rtf, theEditableFormKeepsColouredBandsAndBoxesToTick)
{
    section(u"GF2").put(u"Height", 500);
    section(u"GF2").put(u"BackColor", 0x704020);
    addText(u"GF2", u"We are coming", {400, 100, 3000, 340});
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex("trrh500.clcbpat[0-9].cellx[0-9]+\n"));

    const Late box = addText(u"GF2", u"", {0, 100, 240, 340});
    putFrame(box);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex("trrh320.clbrdrt.brdrs"));
}

TEST_F(Rtf, fieldsWithoutLettersKeepTheirColour)
{
    report(u"FormulaFields")(u"Add", u"Blank", u"' '");
    auto countColours = [&] { return countOf(exportAs(vxEFTEditableRichText, "out.rtf"), "\\clcbpat"); };
    const std::size_t before = countColours();
    const Late bar = section(u"GF2")(u"AddFieldObject", u"{@Blank}", 3000, 100);
    bar.put(u"CanGrow", false);
    bar.put(u"Width", 2000);
    bar.put(u"Height", 240);
    bar.put(u"BackColor", 0xFFFFFF); // as the paper
    EXPECT_EQ(countColours(), before);
    bar.put(u"BackColor", 0x00A0E0);
    EXPECT_GT(countColours(), before);
    addText(u"GF2", u"5 %", {3100, 100, 3700, 340});
    EXPECT_GT(countColours(), before);
}

// A cell is as high as its row, while the box may be a little lower than the text beside it.
TEST_F(Rtf, lowBoxesSideBySideAreOneRow)
{
    for (const std::int32_t height : {80, 120}) {
        std::vector<Late> boxes;
        std::vector<std::size_t> rows;
        for (const std::int32_t left : {0, 1000, 2000}) {
            boxes.push_back(section(u"GF2")(u"AddBoxObject", left, 1300, left + 1000, 1300 + height));
            rows.push_back(countOf(exportAs(vxEFTEditableRichText, "out.rtf"), "trowd"));
        }
        EXPECT_EQ(rows.front(), rows.back()) << height;
        for (const Late& box : boxes)
            section(u"GF2")(u"DeleteObject", box);
    }
}

TEST_F(Rtf, boxesToTickAreAsHighAsOnThePage)
{
    addText(u"GF2", u"We are coming", {400, 1300, 3000, 1580});
    for (const char16_t* mark : {u"", u"X"}) {
        std::size_t tables[2] = {};
        for (const Twips lower : {0, 40}) {
            const Late box = section(u"GF2")(u"AddBoxObject", 0, 1300 + lower, 240, 1580 - lower / 2);
            const Late tick = addText(u"GF2", mark, {20, 1320 + lower, 220, 1560 - lower / 2});
            tables[lower / 40] = countOf(exportAs(vxEFTEditableRichText, "out.rtf"), "nesttableprops");
            section(u"GF2")(u"DeleteObject", box);
            section(u"GF2")(u"DeleteObject", tick);
        }
        EXPECT_GT(tables[1], tables[0]) << KTString(mark).toUtf8();
    }
}

TEST_F(Rtf, aTitleOnTheLineOfAFrameHidesThatPartOfIt)
{
    section(u"GF2")(u"AddBoxObject", 0, 200, 9000, 1000);
    addText(u"GF2", u"Customer", {300, 80, 1500, 320}).put(u"BackColor", 0xFFFFFF);
    const std::string rtf = exportAs(vxEFTEditableRichText, "out.rtf");
    for (const char* part :
        {"shpleft360.shptop[0-9]+.shpright6[0-9][0-9].", "shpleft18[0-9][0-9].shptop[0-9]+.shpright9360."})
        EXPECT_THAT(rtf, ContainsRegex(part));
}

TEST_F(Rtf, aSquareOnAVerticalLineIsNoHigherThanOnThePage)
{
    section(u"GF2")(u"AddLineObject", 1000, 0, 1000, 800);
    section(u"GF2")(u"AddBoxObject", 940, 160, 1060, 280).put(u"FillColor", 0x404040);
    addText(u"GF2", u"1987", {200, 100, 800, 340});
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        ContainsRegex(
            "header[^\n]*\n[^\n]*shpleft[0-9]+.shptop[0-9]+[^\n]*fillColor...sv " + std::to_string(0x404040)));
}

TEST_F(Rtf, theEditableFormKeepsWhatLiesBehindThePageAndTheSpaceBetweenLines)
{
    addText(u"GF2", longText, {0, 300, 3000, 1200}).invoke(u"SetLineSpacing", CallKind::method, {400, +vxExactSpacing});
    const Late mark = addText(u"PH", u"DRAFT", {2000, 3000, 6000, 4000});
    section(u"PH").put(u"UnderlaySection", true);
    const std::string rtf = exportAs(vxEFTEditableRichText, "out.rtf");
    EXPECT_THAT(rtf,
        AllOf(ContainsRegex("sb1[0-9][0-9][^0-9][^\n]*sl-400"), ContainsRegex("[{].header.*fBehindDocument.*DRAFT")));
    EXPECT_THAT(withoutSubstitutes(rtf), Not(ContainsRegex("\n[^\n]*sb[0-9]{4}[^\n]*DRAFT")));
}

// Word processors add the space above the lines, also above the first.
TEST_F(Rtf, aNumberIsLevelWithAParagraphOfWiderLines)
{
    addText(u"GF2", u"IV.", {0, 300, 600, 520});
    const Late paragraph = addText(u"GF2", longText, {1000, 300, 6000, 1600});
    paragraph.put(u"CanGrow", true);
    paragraph.invoke(u"SetLineSpacing", CallKind::method, {1.5, +vxMultipleSpacing});
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex("intbl.sb1[01][0-9][^0-9][^\n]*IV"));
}

TEST_F(Rtf, aMarkBehindAFramedPageIsWrittenOnce)
{
    const Late behind = report(u"Areas")[u"PH"](u"Sections")(u"Add");
    behind(u"AddTextObject", u"DRAFT", 2000, 1000);
    behind.put(u"UnderlaySection", true);
    section(u"PHa")(u"AddBoxObject", 0, 0, 9000, 200, section(u"PF"));
    section(u"RH").put(u"Suppress", true); // or the mark of the first page has another place
    EXPECT_EQ(countOf(withoutSubstitutes(exportAs(vxEFTEditableRichText, "out.rtf")), "DRAFT"), 1U);
}

// A box is a cell, which holds paragraphs or, for texts side by side, a table. One that something crosses lies behind
// the page, whose breaks keep it in its place.
TEST_F(Rtf, theEditableFormKeepsBoxes)
{
    section(u"GF2").put(u"Height", 2400);
    section(u"GF2")(u"AddBoxObject", 0, 100, 240, 340);
    addText(u"GF2", u"We are coming", {400, 100, 3000, 340});
    section(u"GF2")(u"AddBoxObject", 0, 500, 9000, 2000);
    section(u"GF2")(u"AddBoxObject", 200, 600, 440, 840);
    addText(u"GF2", u"by train", {600, 600, 3000, 840});
    section(u"GF2")(u"AddBoxObject", 4000, 600, 8000, 1900);
    addText(u"GF2", u"Guests", {4100, 700, 7000, 940});
    addText(u"GF2", u"Children", {4100, 1000, 7000, 1240});
    const std::string frame = "clbrdrt.brdrs[^\n]*clbrdrr.brdrs[^\n]*";
    const std::string nested =
        ".itap2[^\n]*by train[^\n]*nestcell[^\n]*\n[^\n]*nestcell[^\n]*\n[^\n]*.itap2[^\n]*Guests"
        "[^\n]*\n[^\n]*Children[^\n]*nestcell[^\n]*\n[^\n]*nestcell[^\n]*\n[^\n]*nesttableprops[^\n]*";
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        AllOf(ContainsRegex(frame + "\n[^\n]*cell\n[^\n]*cell\n[^\n]*We are coming"),
            ContainsRegex(nested + frame + "nestrow"),
            ContainsRegex(
                ".itap3.sl-1.fs2.nestcell[^\n]*\n[^\n]*" + frame + "nestrow"))); // the lower box beside the other

    addText(u"GF2", u"Legend", {1000, 400, 3000, 640});
    const std::string behindPage = "[{].header[^}]*\n[^\n]*shpright9350[^\n]*fBehindDocument[^\n]*fLine.[{].sv 1";
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        AllOf(HasSubstr("Legend"), Not(HasSubstr("itap3")), ContainsRegex(behindPage)));
    options.put(u"ExportPageBreaks", false);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), Not(HasSubstr("fBehindDocument")));
}

TEST_F(Rtf, aStampInTwoFramesIsNoHigherThanOnThePage)
{
    section(u"GF2").put(u"Height", 2400);
    section(u"GF2")(u"AddBoxObject", 0, 0, 9000, 2300);
    section(u"GF2")(u"AddBoxObject", 100, 100, 8900, 2200);
    addText(u"GF2", u"1\n2\n3\n4\n5\n6\n7\n8", {150, 150, 400, 2100});
    addText(u"GF2", u"Certificate of the origin of this globe", {600, 150, 6000, 390});
    addText(u"GF2", u"1\n2\n3\n4\n5", {600, 500, 2000, 1800});
    putFrame(addText(u"GF2", u"GENUINE", {3000, 500, 5000, 800}));
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex(std::string("GENUINE") + inOwnFrame));
}

TEST_F(Rtf, framesALittleApartStayApart)
{
    for (const char16_t* code : {u"GF2", u"GF1"}) {
        section(code).put(u"Height", 1000);
        section(code)(u"AddBoxObject", 0, 0, 9000, 920);
        section(code)(u"AddLineObject", 4000, 0, 4000, 920);
        addText(code, u"Framed", {100, 100, 3000, 340});
    }
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        ContainsRegex("Framed[^\n]*\n[^\n]*cell\n[^\n]*cell\n.row\n.pard.plain.fs2.sl-60 .par\n.trowd[^\n]*trrh920"));
}

// As in a pedigree. In tables of their own, neighbours would have two lines between them.
TEST_F(Rtf, boxesThatTouchAreOneTable)
{
    section(u"GF2").put(u"Height", 2400);
    const struct {
        const char16_t* name;
        TwipRect place;
    } boxes[] = {{u"foal", {0, 0, 3000, 1600}}, {u"sire", {3000, 0, 6000, 800}}, {u"dam", {3000, 800, 6000, 1600}},
        {u"breeder", {0, 1600, 6000, 2000}}};
    for (const auto& [name, place] : boxes) {
        section(u"GF2")(u"AddBoxObject", place.left, place.top, place.right, place.bottom);
        addText(u"GF2", name, {place.left + 100, place.top + 100, place.right - 100, place.top + 340});
    }
    const std::string nextRow = "[^\n]*cell\n[^\n]*fs2.cell\n.row\n.trowd[^\n]*"; // behind the cell beside them
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        ContainsRegex("clvmgf[^\n]*\n[^\n]*foal[^\n]*cell\n[^\n]*sire" + nextRow + "clvmrg[^\n]*\n[^\n]*cell\n[^\n]*dam"
            + nextRow + "\n[^\n]*breeder"));
}

// A title on a colour, or in a frame, that an empty text draws
TEST_F(Rtf, aBoxInTheCornerOfAnotherOneSharesItsLines)
{
    for (const std::int32_t right : {9000, 3000})
        section(u"GF2")(u"AddBoxObject", 0, 100, right, 1100);
    addText(u"GF2", u"Left", {200, 300, 2000, 600});
    addText(u"GF2", u"Right", {3200, 300, 6000, 600});
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        ContainsRegex("nesttableprops.trowd.ltrrow.trgaph0.trleft0.trrh[0-9]+.clbrdrr[^\n]*cellx"));
}

TEST_F(Rtf, anEmptyTextMayBeABox)
{
    const Late frame = addText(u"GF2", u"", {0, 0, 9000, 700});
    addText(u"GF2", u"Title", {200, 200, 3000, 500});
    putFrame(frame);
    const std::string inCell = "[^\n]*\n[^\n]*Title[^\n]*cell\n";
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex("clbrdrt.brdrs[^\n]*clbrdrr.brdrs" + inCell));
    putFrame(frame, vxLSNoLine);
    frame.put(u"BackColor", 0x800000);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex("clcbpat[0-9]+" + inCell));
}

TEST_F(Rtf, theFrameOfABlankIsABox)
{
    putFrame(addText(u"GF2", u" ", {0, 0, 9000, 700}));
    addText(u"GF2", u"Title", {200, 200, 3000, 500});
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        ContainsRegex("clbrdrt.brdrs[^\n]*clbrdrr.brdrs[^\n]*\n[^\n]*Title[^\n]*cell\n"));
}

TEST_F(Rtf, justifiedLinesEndWithTheirColour)
{
    const Late notice = addText(u"GF2", longText, {0, 0, 3000, 700});
    notice.put(u"HorAlignment", +vxJustified);
    notice.put(u"BackColor", 0xD0F0FF);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex("qj.li0.ri0[^0-9][^\n]*Goods remain"));
}

// White letters on a white cell would be lost.
TEST_F(Rtf, theColouredHeadingInAFrameKeepsItsColour)
{
    const Late subreport = section(u"GF2")(u"AddSubreportObject", u"Recipient", 0, 0);
    const Late heading = subreport(u"OpenSubreport")(u"Sections")[u"RH"];
    heading(u"AddTextObject", u"Ship to", 100, 60).put(u"TextColor", 0xFFFFFF);
    heading.put(u"BackColor", 0x332211);
    subreport(u"OpenSubreport")(u"Sections")[u"RF"](u"AddTextObject", u"Bristol", 100, 60);
    const std::string rtf = exportAs(vxEFTEditableRichText, "out.rtf");
    EXPECT_THAT(rtf, AllOf(ContainsRegex("intbl.cbpat[0-9]+[^\n]*Ship to"), Not(ContainsRegex("cbpat[^\n]*Bristol"))));
}

// A line or a table row would have the colour of its first text.
TEST_F(Rtf, textsBesideAColouredSubreportHaveNoneOfItsColours)
{
    const Late subreport = section(u"GF2")(u"AddSubreportObject", u"Recipient", 0, 0);
    putFrame(subreport, vxLSNoLine);
    subreport.put(u"Width", 3000);
    const Late heading = subreport(u"OpenSubreport")(u"Sections")[u"RH"];
    heading(u"AddTextObject", u"Ship to", 100, 60).put(u"TextColor", 0xFFFFFF);
    heading.put(u"BackColor", 0x332211);
    subreport(u"OpenSubreport")(u"Sections")[u"RF"](u"AddTextObject", u"Bristol", 100, 60);
    const struct {
        const char16_t* text;
        Twips left, top;
        Twips leftOfSubreport;
    } cases[] = {
        {u"Harbour", 0, 0, 4000}, {u"Harbour", 0, 60, 4000}, {u"Harbour", 5000, 60, 1000},
        {u"Harbour\nQuay 3\nHull\nUK", 0, 0, 4000}, {u"Harbour\nQuay 3\nHull\nUK", 5000, 0, 1000},
        {u"", 0, 0, 4000}, // The colour ends at the subreport's edges.
    };
    for (const auto& [text, left, top, leftOfSubreport] : cases) {
        SCOPED_TRACE(KTString(text).toUtf8() + " at " + std::to_string(left) + ", " + std::to_string(top));
        const Late beside = addText(u"GF2", text, {left, top, left + 2000, top + 1000});
        subreport.put(u"Left", leftOfSubreport);
        const std::string rtf = exportAs(vxEFTEditableRichText, "out.rtf");
        const std::size_t row = rtf.rfind("\\trowd", rtf.find("Ship to"));
        const std::string shown = rtf.substr(row, rtf.find("\\row", row) - row);
        EXPECT_THAT(shown,
            AllOf(ContainsRegex("cellx" + std::to_string(leftOfSubreport) + "[^\n]*cellx"),
                ContainsRegex("intbl.cbpat[0-9]+[^\n]*Ship to"), HasSubstr("Bristol"),
                HasSubstr(*text ? "Harbour" : ""), Not(ContainsRegex("clcbpat|cbpat[^\n]*(Bristol|Harbour)"))));
        section(u"GF2")(u"DeleteObject", beside);
    }
}

// Paragraphs and rows are only as high as their texts.
TEST_F(Rtf, colouredSectionsAreAsHighAsOnThePage)
{
    const Late subreport = section(u"GF2")(u"AddSubreportObject", u"Recipient", 0, 0);
    const Late heading = subreport(u"OpenSubreport")(u"Sections")[u"RH"];
    const Late text = heading(u"AddTextObject", u"Ship to", 100, 60);
    text.put(u"Width", 3000);
    text.put(u"HorAlignment", +vxHorCenterAlign);
    heading.put(u"Height", 500);
    heading.put(u"BackColor", 0xF0E0D0);
    heading(u"AddLineObject", 100, 400, 3000, 400);
    const Late end = subreport(u"OpenSubreport")(u"Sections")[u"RF"];
    end(u"AddTextObject", u"Bristol", 100, 60);
    const std::string colour = "intbl.fs2.cbpat[0-9]+.sl-[0-9]+ .par\n";
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        ContainsRegex(colour + "[^\n]*cbpat[0-9]+.tqc[^\n]*Ship to[^\n]*\n[^\n]*" + colour + "[^\n]*brdrt[^\n]*\n[^\n]*"
            + colour + "[^\n]*Bristol"));

    heading(u"AddLineObject", 4000, 0, 4000, 300, end); // between two cells
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        ContainsRegex("clcbpat[^\n]*clcbpat[^\n]*\n([^\n]*fs2.cell\n)?[^\n]*Ship to"));

    subreport.put(u"Suppress", true);
    section(u"GF2").put(u"Height", 900);
    section(u"GF2").put(u"BackColor", 0xF0E0D0);
    const Late stamp = addText(u"GF2", u"Paid", {100, 200, 3000, 440});
    putFrame(stamp);
    stamp.put(u"BackColor", 0xC0C0FF);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        ContainsRegex(
            std::string("trrh900.clcbpat[^\n]*\n([^\n]*fs2.cell\n)?[^\n]*sl-[0-9]+ .par\n[^\n]*Paid") + inOwnFrame));
}

static Late addFramedPicture(const Late& section, const std::string& path);

TEST_F(Rtf, aColouredStripWithALogoIsAsHighAsOnThePage)
{
    const Late strip = section(u"GF2")(u"AddBoxObject", 0, 0, section(u"GF2")(u"Width").number(), 1080);
    strip.put(u"FillColor", 0xF0E0D0);
    strip.put(u"LineStyle", std::int32_t {vxLSNoLine});
    addFramedPicture(section(u"GF2"), folder / "logo.png").put(u"Top", 140);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex("cbpat[0-9]+.sl-1[0-9][0-9] "));
}

// Word processors measure texts a little wider, and would break these lines again.
TEST_F(Rtf, centredLinesOfACellHaveRoomAtBothSides)
{
    const Late text = addText(u"GF2", u"one\ntwo", {0, 0, 2000, 600});
    text.put(u"HorAlignment", +vxHorCenterAlign);
    putFrame(text);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex("qc.li10.ri10[^\n]*one"));
}

TEST_F(Rtf, aStripMayBeAHairWiderThanThePage)
{
    const Late strip = section(u"GF2")(u"AddBoxObject", 0, 0, section(u"GF2")(u"Width").number() + 2, 700);
    strip.put(u"FillColor", 0xF0E0D0);
    strip.put(u"LineStyle", std::int32_t {vxLSNoLine});
    addText(u"GF2", u"Title", {200, 200, 3000, 500});
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex("clcbpat[0-9]+[^\n]*\n[^\n]*Title"));
}

TEST_F(Rtf, aColouredSectionWithoutObjectsIsAStrip)
{
    section(u"GF2").put(u"Height", 90);
    section(u"GF2").put(u"BackColor", 0x0090F0);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex("cbpat[0-9]+.sl-90 "));
}

TEST_F(Rtf, aColouredStripInASubreportIsDrawn)
{
    const Late frame = section(u"GF2")(u"AddSubreportObject", u"Inner", 0, 1300);
    const Late strip = frame(u"OpenSubreport")(u"Sections")[u"RH"];
    frame.put(u"Height", 300);
    strip.put(u"Height", 100);
    strip.put(u"BackColor", 0x0000FF);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex("trrh100.clcbpat"));
}

TEST_F(Rtf, aColouredSectionWithNothingButLinesKeepsThemAndItsColour)
{
    const Late frame = section(u"RH")(u"AddSubreportObject", u"Inner", 0, 2200);
    putFrame(frame, vxLSNoLine);
    for (const Late& strip : {section(u"GF2"), frame(u"OpenSubreport")(u"Sections")[u"RH"]}) {
        strip.put(u"Height", 900);
        strip.put(u"BackColor", 0x0090F0);
        frame.put(u"Height", 900);
        const std::string line = "[^\n]*\n([^\n]*fs2[^\n]*\n)?[^\n]*brdrt.brdrs[^\n]*";
        strip(u"AddLineObject", 100, 500, 3000, 500);
        EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex("trrh900.clcbpat" + line + "cell"));
        strip(u"AddLineObject", 4000, 500, 7000, 500); // beside it
        EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex("clcbpat[^\n]*clcbpat" + line + "cell"));
        strip.put(u"BackColor", 0xFFFFFF);
    }
}

TEST_F(Rtf, theColourOfASectionInASubreportGoesOnBesideALine)
{
    const Late frame = section(u"GF2")(u"AddSubreportObject", u"Inner", 0, 0);
    putFrame(frame, vxLSNoLine);
    frame.put(u"Left", 0);
    frame.put(u"Width", section(u"GF2")(u"Width"));
    const Late heading = frame(u"OpenSubreport")(u"Sections")[u"RH"];
    heading.put(u"BackColor", 0x0090F0);
    heading(u"AddTextObject", u"Harbour", 0, 0);
    heading(u"AddLineObject", 0, 400, 3000, 400);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        ContainsRegex("Harbour[^~]*cellx3000[^\n]*clcbpat[0-9]+.cellx[^\n]*\n[^\n]*brdrt"));
}

// Some word processors draw tables in cells a little further right.
TEST_F(Rtf, allRowsOfTablesSideBySideAreDrawnInTheSameWay)
{
    std::vector<Late> right;
    for (std::int32_t row = 0; row < 5; ++row) {
        putFrame(addText(u"GF2", u"x", {0, row * 440, 2000, row * 440 + 440}));
        putFrame(right.emplace_back(addText(u"GF2", u"y", {6000, row * 440, 8000, row * 440 + 440})));
    }
    std::set<std::size_t> tables;
    for (const std::int32_t higher : {0, 2}) {
        for (std::int32_t row = 0; row < 4; ++row) {
            right[row].put(u"Top", row * 440 + (row > higher ? 200 : 0));
            right[row].put(u"Height", row == higher ? 640 : 440);
        }
        right[4].put(u"Top", 1960);
        tables.insert(countOf(exportAs(vxEFTEditableRichText, "out.rtf"), "\\row\n"));
    }
    EXPECT_EQ(tables.size(), 1U);
}

TEST_F(Rtf, listsSideBySideKeepTheirSpacingWhenTheirLinesArentLevel)
{
    auto addRow = [&](const char16_t* text, Twips left, Twips top, Twips height) {
        addText(u"GF2", text, {left, top, left + 1400, top + height - 20});
        addText(u"GF2", u"5", {left + 1500, top, left + 2000, top + 240});
        section(u"GF2")(u"AddLineObject", left, top + height, left + 2000, top + height);
    };
    for (Twips top = 0; top < 1200; top += 400) {
        addRow(u"egg", 0, top, 300);
        addRow(u"ham", 3000, top > 0 ? top + 130 : 0, top > 0 ? 300 : 430);
    }
    addRow(u"egg\nwhite", 0, 1200, 500);
    addText(u"GF2", u"below", {0, 2000, 8000, 2240});
    const std::string rtf = exportAs(vxEFTEditableRichText, "out.rtf");
    for (const std::string text : {"egg", "ham"}) {
        const std::string row = text + "}.tab [^\n]*5}.par\n", lineAndSpace = "[^\n]*brdrt[^\n]*\n[^\n]*sb60[^\n]*";
        EXPECT_THAT(rtf, ContainsRegex(row + lineAndSpace + row + lineAndSpace + text));
    }
    // Some word processors hide what ends a cell behind a table, unless it has letters.
    EXPECT_THAT(rtf, ContainsRegex("nestrow[^\n]*\n[^\n]*brdrt[^\n]*par\n[^\n]*sl-1.fs2.cell"));
}

// Common rows would add up how far each line reaches into the next one.
TEST_F(Rtf, blocksSideBySideKeepTheirSpacingWhenTheirLinesArentLevel)
{
    for (std::int32_t line = 0; line < 6; ++line) {
        addText(u"GF2", u"egg", {0, line * 290, 1000, line * 290 + 240});
        addText(u"GF2", u"5", {1400, line * 290, 2000, line * 290 + 240});
        addText(u"GF2", u"ham", {3000, line * 290 + 145, 5000, line * 290 + 385});
    }
    addText(u"GF2", u"Sale", {6000, 145, 8000, 600})(u"Font").put(
        u"Size", 18); // It is no part of the first line of ham.
    const std::string rtf = exportAs(vxEFTEditableRichText, "out.rtf");
    EXPECT_THAT(rtf,
        ContainsRegex("(egg}.tab [^\n]*5}.par\n[^\n]*){5}egg}.tab "
                      "[^\n]*5}.cell\n[^\n]*cell\n[^\n]*(ham}.par\n[^\n]*){5}ham}.cell"));
}

TEST_F(Rtf, listsSideBySideKeepTheirSpacingWhenTheirRowsDifferInHeight)
{
    for (std::int32_t line = 0; line < 12; ++line) {
        addText(u"GF2", u"egg", {0, line * 260, 1000, line * 260 + 240});
        addText(u"GF2", u"ham", {3000, line * 290, 5000, line * 290 + 240});
    }
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        ContainsRegex("(egg}.par\n[^\n]*){11}egg}.cell\n[^\n]*cell\n[^\n]*(ham}.par\n[^\n]*){11}ham}.cell"));
}

TEST_F(Rtf, aHeadingStandsBesideTheRowsThatItUnderlays)
{
    section(u"GH2").put(u"UnderlaySection", true);
    for (const char16_t* code : {u"GH1", u"GH2"}) {
        while (section(code)(u"ReportObjects")(u"Count").number() > 0)
            section(code)(u"DeleteObject", section(code)(u"ReportObjects")[1]);
    }
    addText(u"GH2", u"Basics", {6000, 0, 7000, 240});
    const std::string rtf = exportAs(vxEFTEditableRichText, "out.rtf");
    EXPECT_THAT(rtf, ContainsRegex("10.00}.cell\n[^\n]*Basics}.cell"));
}

TEST_F(Rtf, columnsStandSideBySide)
{
    shop.run("delete from sales; insert into sales values ('Ames', 'Bath', 'one', 1), ('Ames', 'Bath', 'two', 2), "
             "('Ames', 'Bath', 'three', 3), ('Ames', 'Bath', 'four', 4), ('Ames', 'Bath', 'five', 5)");
    section(u"D")(u"ReportObjects")[2].put(u"Left", 1500);
    printInColumns(section(u"D"));
    const std::string rtf = exportAs(vxEFTEditableRichText, "out.rtf");
    EXPECT_THAT(rtf, ContainsRegex("one}[^\n]*1.00}.cell\n[^\n]*two}[^\n]*2.00}.cell\n[^\n]*three}[^\n]*3.00}.cell"));
}

// The frames of a letterhead reach over each other, and the lines at its left stand elsewhere than those at its right.
TEST_F(Rtf, bothSidesOfALetterheadKeepTheirLines)
{
    addText(u"GF2", u"Bakery", {1200, 60, 6900, 500})(u"Font").put(u"Size", 19);
    addText(u"GF2", u"cakes for weddings", {1200, 580, 6900, 800});
    addText(u"GF2", u"Monday", {6300, 160, 9900, 380}).put(u"HorAlignment", +vxRightAlign);
    addText(u"GF2", u"Offer 83", {6900, 440, 9900, 660}).put(u"HorAlignment", +vxRightAlign);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        ContainsRegex("Bakery[^\n]*par\n[^\n]*cakes for weddings[^\n]*cell\n[^\n]*Monday[^\n]*par\n[^\n]*Offer 83"));
}

TEST_F(Rtf, theHeadingOfTheSecondListKeepsItsColouredBar)
{
    section(u"RF").put(u"Suppress", false);
    for (Twips top = 400; top < 1300; top += 300) { // A frame of the first list cuts a text of the second one.
        section(u"RF")(u"AddBoxObject", 0, top, 2000, top + 300);
        section(u"RF")(u"AddLineObject", 1400, top, 1400, top + 300);
        addText(u"RF", u"egg", {80, top + 40, 1300, top + 280});
        addText(u"RF", u"ham\nand", {3080, top + top / 4, 6000, top + top / 4 + 460});
    }
    const Late bar = section(u"RF")(u"AddBoxObject", 3000, 0, 6000, 380);
    bar.put(u"FillColor", 0x800000);
    bar.put(u"LineStyle", +vxLSNoLine);
    addText(u"RF", u"Heading", {3080, 60, 5900, 300}).put(u"TextColor", 0xFFFFFF);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), Not(ContainsRegex("cbpat[^\n]*Heading")));
}

TEST_F(Rtf, theColourOfABoxBeginsLeftOfATextThatStandsAlone)
{
    section(u"RF").put(u"Suppress", false);
    const Late box = section(u"RF")(u"AddBoxObject", 0, 0, 11520, 1200);
    box.put(u"FillColor", 0xF0E0D0);
    box.put(u"LineStyle", +vxLSNoLine);
    addText(u"RF", u"one line", {240, 160, 5840, 400});
    addText(u"RF", u"right\ntwo", {6000, 160, 9600, 640}).put(u"HorAlignment", +vxRightAlign);
    addText(u"RF", u"below", {240, 800, 9660, 1040});
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex("cbpat[^\n]*li0.fi240[^\n]*below"));
}

// Some word processors leave a strip as high as the line white below the other cells.
TEST_F(Rtf, theColourOfABoxGoesOnBesideTheLineBelowAFrame)
{
    section(u"RF").put(u"Suppress", false);
    const Late box = section(u"RF")(u"AddBoxObject", 0, 0, 11520, 1200);
    box.put(u"FillColor", 0xF0E0D0);
    box.put(u"LineStyle", +vxLSNoLine);
    putFrame(addText(u"RF", u"framed", {240, 160, 3000, 900}));
    addText(u"RF", u"beside it", {4000, 160, 9600, 400});
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        ContainsRegex(
            "brdrb.brdrs.brdrw20.brdrcf([0-9]+).clcbpat[0-9]+.cellx[0-9]+(.clbrdr[^\n]*)?\n[^\n]*\n[^\n]*framed"));
}

// Its strip would lie over the outer frame.
TEST_F(Rtf, theLineBelowAFrameInAColouredBoxLeavesTheBoxWhole)
{
    section(u"RF").put(u"Suppress", false);
    section(u"RF")(u"AddBoxObject", 0, 0, 9000, 1200).put(u"FillColor", 0xF0E0D0);
    section(u"RF")(u"AddBoxObject", 200, 200, 8800, 1000);
    addText(u"RF", u"framed", {240, 240, 3000, 500});
    EXPECT_FALSE(std::regex_search(
        exportAs(vxEFTEditableRichText, "out.rtf"), std::regex("brdrcf(\\d+)\\\\clcbpat\\1\\\\cellx")));
}

TEST_F(Rtf, aFrameIsDrawnAroundItsTextAndWhatLiesBesideThat)
{
    section(u"RF").put(u"Suppress", false);
    putFrame(addText(u"RF", u"Smoked trout", {0, 40, 5000, 680}));
    addText(u"RF", u"No. 1", {4000, 300, 4900, 560});
    EXPECT_THAT(
        exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex("clbrdrb[^\n]*\n([^\n]*\n)?[^\n]*Smoked trout"));
}

TEST_F(Rtf, aTextStandsDirectlyUnderTheOneAboveItWhateverIsBesideThem)
{
    addText(u"GF2", u"Steps\nof\nthe recipe", {3000, 0, 6000, 640});
    for (std::int32_t row = 0; row < 3; ++row)
        addText(u"GF2", u"egg", {0, row * 280, 2000, row * 280 + 240});
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        ContainsRegex("egg}.par\n[^\n]*sb50[^\n]*egg}.par\n[^\n]*sb50[^\n]*egg}.cell"));
}

// Its frame ends a little below the top of the third line, or begins well above the first one. Then its upper line
// takes some of the space there.
TEST_F(Rtf, linesBesideAFramedStampAreSpacedEvenly)
{
    for (std::int32_t row = 0; row < 4; ++row)
        addText(u"GF2", u"fact", {0, 100 + row * 300, 2000, 340 + row * 300});
    const Late stamp = addText(u"GF2", u"PASSED", {6000, 140, 9000, 680});
    putFrame(stamp, vxLSDoubleLine);
    const std::string fact = "fact}.par\n[^\n]*sb70[^\n]*";
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex(fact + fact + "fact}.cell"));

    stamp.put(u"Top", 0);
    stamp.put(u"Height", 480);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex("sb5.ql[^\n]*" + fact + "fact}.cell"));
}

TEST_F(Rtf, aTableUnderALineIsThereBesideAText)
{
    section(u"GF2")(u"AddLineObject", 5300, 40, 10100, 40);
    for (const std::int32_t top : {40, 460}) {
        const Late cell = addText(u"GF2", u"cell", {5300, top, 10040, top + 380});
        putFrame(cell);
        cell.put(u"TopLineStyle", +vxLSNoLine);
    }
    addText(u"GF2", u"Terms\nof\ndelivery", {0, 40, 4900, 760});
    // In a row with them, the line would take their width.
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), Not(ContainsRegex("intbl[^\n]*brdrt")));
}

TEST_F(Rtf, aLineAboveATableBesideAPhotoIsThere)
{
    addFramedPicture(section(u"GF2"), folder / "photo.png").put(u"Height", 900);
    for (const std::int32_t top : {100, 400}) {
        const Late cell = addText(u"GF2", u"cell", {3000, top, 6000, top + 300});
        putFrame(cell);
        cell.put(u"TopLineStyle", +vxLSNoLine);
    }
    const std::size_t before = countOf(exportAs(vxEFTEditableRichText, "out.rtf"), "brdrt\\brdrs");
    for (const std::int32_t place : {100, 60}) { // It is a border of the cells, or lies above them.
        const Late line = section(u"GF2")(u"AddLineObject", 3000, place, 6000, place);
        EXPECT_GT(countOf(exportAs(vxEFTEditableRichText, "out.rtf"), "brdrt\\brdrs"), before);
        section(u"GF2")(u"DeleteObject", line);
    }
}

TEST_F(Rtf, aLineUnderALabelAndItsValueHasNoGap)
{
    addFramedPicture(section(u"GF2"), folder / "photo.png").put(u"Height", 900);
    addText(u"GF2", u"Label", {3000, 100, 4000, 400});
    addText(u"GF2", u"Value", {4100, 100, 6000, 400});
    section(u"GF2")(u"AddLineObject", 3000, 420, 6000, 420);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex("clpadr0.clpadfr3.cellx4100.clpad"));
}

TEST_F(Rtf, aTableIsWholeWhereThePhotoBesideItEnds)
{
    for (std::int32_t row = 0; row < 6; ++row)
        putFrame(addText(u"GF2", u"x", {6000, row * 440, 8000, row * 440 + 440}));
    const Late photo = addFramedPicture(section(u"GF2"), folder / "photo.png");
    photo.put(u"Width", 3000);
    std::set<std::size_t> tables;
    for (const std::int32_t height : {1820, 2000}) {
        photo.put(u"Height", height);
        tables.insert(countOf(exportAs(vxEFTEditableRichText, "out.rtf"), "\\row\n"));
    }
    EXPECT_EQ(tables.size(), 1U);
}

// It begins a little above the section.
TEST_F(Rtf, theFrameOfASubreportAtTheTopOfItsSectionIsKept)
{
    section(u"D").put(u"BackColor", 0xF0E0D0);
    const Late subreport = section(u"GF2")(u"AddSubreportObject", u"Parcels", 500, 0);
    subreport(u"OpenSubreport")(u"Sections")[u"RH"](u"AddTextObject", u"By train", 0, 0);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        ContainsRegex("clbrdrt.brdrs[^\n]*clbrdrr.brdrs[^\n]*\n([^\n]*fs2.cell\n)?[^\n]*By train"));
}

// The rows of tables that have a border at each of these sides.
std::size_t countFramedRows(const std::string& rtf, const std::string& sides)
{
    std::string borders;
    for (const char side : sides)
        borders.append("clbrdr").append(1, side).append(".brdrs[^\n]*");
    const std::regex row("\\\\trowd[^\n]*" + borders + "\n");
    return static_cast<std::size_t>(
        std::distance(std::sregex_iterator(rtf.begin(), rtf.end(), row), std::sregex_iterator()));
}

// Its rows show the sides together, whatever colours their sections have, and wherever pages end.
TEST_F(Rtf, aBoxThroughSeveralSectionsIsWhole)
{
    section(u"RH").put(u"Suppress", true); // It has frames of its own.
    section(u"PH")(u"DeleteObject", section(u"PH")(u"ReportObjects")[2]); // a line
    const struct {
        const char16_t* first;
        const char16_t* last;
        bool breaksPages;
        std::size_t boxes; // with an upper and a lower line each
        std::size_t rows;
    } cases[] = {
        {u"GH2", u"GF2", false, 5, 15},
        {u"GH1", u"GF1", false, 3, 21},
        {u"GH1", u"GF1", true, 8, 26}, // with the space below each of the five records
        {u"PH", u"PF", false, 3, 30},
    };
    for (const auto& [first, last, breaksPages, boxes, rows] : cases) {
        SCOPED_TRACE(KTString(first).toUtf8() + (breaksPages ? " over several pages" : ""));
        section(u"D").put(u"NewPageAfter", breaksPages);
        const Late box = section(first)(u"AddBoxObject", 0, 0, 9000, 200, section(last));
        const std::string rtf = exportAs(vxEFTEditableRichText, "out.rtf");
        EXPECT_EQ(countFramedRows(rtf, "lr"), rows);
        EXPECT_EQ(countFramedRows(rtf, "tlr"), boxes);
        EXPECT_EQ(countFramedRows(rtf, "lbr"), boxes);
        section(first)(u"DeleteObject", box);
    }
}

// The cell of the upright text goes through the row above the box and that in it.
TEST_F(Rtf, aBoxThatBeginsBesideSomethingHighIsWhole)
{
    addText(u"GH2", u"Upright", {9200, 0, 9500, 1000}).put(u"TextRotationAngle", +vxRotate90);
    section(u"GH2")(u"AddBoxObject", 0, 500, 9000, 200, section(u"GF2"));
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        ContainsRegex(
            "clvmgf.cellx11520\n([^\n]*\n)+[^\n]*Upright([^\n]*\n)+.trowd[^\n]*clbrdrt.brdrs[^\n]*clbrdrl.brdrs"
            "[^\n]*clbrdrr.brdrs[^\n]*cellx9000.cellx9200.clvmrg.cellx11520\n"));
}

TEST_F(Rtf, rowsEndAtBothSidesOfSomethingHigh)
{
    section(u"GF2").put(u"Height", 1500);
    section(u"GF2")(u"AddBoxObject", 0, 0, 9000, 1400);
    for (const Twips left : {3000, 6000})
        section(u"GF2")(u"AddLineObject", left, 0, left, 1400);
    for (const Twips left : {0, 6000})
        section(u"GF2")(u"AddLineObject", left, 700, left + 3000, 700);
    addText(u"GF2", u"one\ntwo", {3100, 450, 5900, 950});
    addText(u"GF2", u"below", {6100, 750, 8900, 1000});
    const std::string line = "clbrdrt.brdrs[^\n]*";
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        ContainsRegex("cellx3000.clvmgf[^\n]*cellx6000[^\n]*\n([^\n]*\n)+[^\n]*two([^\n]*\n)+.trowd[^\n]*" + line
            + "cellx3000.clvmrg[^\n]*cellx6000." + line + "cellx9000[^\n]*\n[^\n]*\n[^\n]*\n[^\n]*below"));
}

// The line cuts the page into rows, and ends beside the box and beside the second text.
TEST_F(Rtf, aShortLineAtTheLeftLeavesTheRestOfItsRowWhole)
{
    section(u"GF2").put(u"Height", 1000);
    section(u"GF2")(u"AddLineObject", 0, 0, 0, 400);
    addText(u"GF2", u"centred", {100, 20, 2100, 260}).put(u"HorAlignment", +vxHorCenterAlign);
    addText(u"GF2", u"one\ntwo\nthree", {3000, 20, 5000, 800});
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        ContainsRegex("clbrdrl.brdrs[^\n]*cellx3000.clvmgf[^\n]*\n[^\n]*(tqc.tx1100|qc)[^\n]*centred"));

    section(u"GF2")(u"AddBoxObject", 2900, 0, 9000, 900);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex(std::string("three") + inOwnFrame));
}

TEST_F(Rtf, aValueThatFillsItsCellStaysBesideItsLabel)
{
    section(u"GF2")(u"AddLineObject", 2000, 0, 2000, 300);
    addText(u"GF2", u"label", {0, 20, 800, 260});
    addText(u"GF2", u"12 December 2026", {900, 20, 1990, 260});
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex("tx900.ri-200[^\n]*label[^\n]*12 Dec"));
}

TEST_F(Rtf, aHeadingAboveSeveralColumnsHasTheirWidth)
{
    section(u"GF2").put(u"Height", 800);
    section(u"GF2")(u"AddBoxObject", 0, 0, 9000, 800);
    section(u"GF2")(u"AddLineObject", 0, 400, 9000, 400);
    section(u"GF2")(u"AddLineObject", 7000, 400, 7000, 800);
    addText(u"GF2", u"Price", {0, 50, 9000, 300}).put(u"HorAlignment", +vxHorCenterAlign);
    addText(u"GF2", u"net", {7100, 450, 8900, 700});
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        AllOf(ContainsRegex("cellx7000[^\n]*cellx9000[^\n]*\n[^\n]*\n[^\n]*net"),
            Not(ContainsRegex("cellx7000[^\n]*\n[^\n]*Price"))));
}

// The line isn't quite at the lower edge, so the next row begins a little above its section.
TEST_F(Rtf, aRowBelowAThinSectionHasItsOwnColour)
{
    for (const Twips left : {4000, 9000})
        section(u"GH2")(u"AddLineObject", left, 0, left, 200, section(u"GF2"));
    const Late thin = report(u"Areas")[u"D"](u"Sections")(u"Add");
    thin(u"AddLineObject", 0, 10, 9000, 10);
    thin.put(u"Height", 80);
    addText(u"GF2", u"Total", {0, 20, 3000, 260});
    const std::string coloured = "clcbpat[^\n]*\n[^\n]*Total";
    const struct {
        Late section;
        bool isColoured;
    } cases[] = {{thin, false}, {section(u"GF2"), true}};
    for (const auto& [behind, isColoured] : cases) {
        behind.put(u"BackColor", 0xF0E0D0);
        EXPECT_EQ(std::regex_search(exportAs(vxEFTEditableRichText, "out.rtf"), std::regex(coloured)), isColoured);
    }
}

TEST_F(Rtf, linesBetweenColumnsAreBordersOfTheirCells)
{
    for (const Twips left : {4000, 9000})
        section(u"GH2")(u"AddLineObject", left, 0, left, 200, section(u"GF2"));
    section(u"D")(u"AddLineObject", 0, 0, 9000, 0);
    section(u"D").put(u"Height", 240); // Its letters make room for the line, or the row would grow.
    const std::string cells = "[^\n]*cellx4000.clbrdrt.brdrs[^\n]*clbrdrl.brdrs[^\n]*cellx9000.clbrdrl.brdrs[^\n]*\n";
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        ContainsRegex(
            "trowd[^\n]*clbrdrt.brdrs" + cells + "[^\n]*.sl-220[^\n]*Whisk[^\n]*cell\n[^\n]*80.00[^\n]*cell\n"));
}

TEST_F(Rtf, aTableWithLinesBetweenColumnsKeepsTheOthers)
{
    section(u"GF2").put(u"Height", 1500);
    section(u"GF2")(u"AddBoxObject", 0, 0, 9000, 1500);
    section(u"GF2")(u"AddLineObject", 3100, 0, 3100, 1500);
    const std::string columns = "clbrdrl.brdrs[^\n]*cellx3100[^\n]*clbrdrl.brdrs[^\n]*cellx9000[^\n]*\n[^\n]*";
    const std::string line = "[^\n]*brdrt.brdrs[^\n]*nestcell[^\n]*\n";

    const Late address = addText(u"GF2", u"Harbour Ltd; Quay 3; Bristol; UK", {100, 50, 1000, 1450});
    for (const Twips left : {3300, 6000}) // to sign on
        section(u"GF2")(u"AddLineObject", left, 700, left + 2500, 700);
    std::string rtf = exportAs(vxEFTEditableRichText, "out.rtf");
    EXPECT_THAT(rtf, AllOf(ContainsRegex(columns + "Harbour"), ContainsRegex(line + "[^\n]*nestcell[^\n]*\n" + line)));

    address.put(u"Height", 240);
    for (const Twips top : {220, 260}) // close to the letters, and to each other
        section(u"GF2")(u"AddLineObject", 0, top, 9000, top);
    rtf = exportAs(vxEFTEditableRichText, "out.rtf");
    EXPECT_THAT(rtf, AllOf(ContainsRegex(columns + "Harbour"), HasSubstr("clbrdrt\\brdrdb")));
}

TEST_F(Rtf, framedRowsKeepTheirHeightBesideAListWithOthers)
{
    section(u"GF2").put(u"Height", 1500);
    section(u"GF2")(u"AddLineObject", 1500, 0, 1500, 1260);
    for (const Twips top : {0, 420, 840}) {
        section(u"GF2")(u"AddBoxObject", 0, top, 3000, top + 420);
        addText(u"GF2", u"left", {100, top + 50, 1400, top + 300});
    }
    for (const Twips top : {0, 340, 680, 1020})
        addText(u"GF2", u"right", {5000, top, 7000, top + 240});
    const std::string row = "left[^\n]*\n[^\n]*\n[^\n]*\n[^\n]*trrh420[^\n]*nestrow[^\n]*\n[^\n]*";
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex(row + row + row));

    section(u"PH")(u"AddBoxObject", 0, 0, 9000, 200, section(u"PF"));
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex(row + row + row));
}

// The cells have lines between them, or are boxes.
TEST_F(Rtf, tablesSideBySideKeepTheirOwnRows)
{
    const struct {
        const char16_t* area;
        Twips left;
        int height;
        const char* text;
        bool haveBoxes;
    } tables[] = {
        {u"GF2", 0, 300, "Bolts", false},
        {u"GF2", 5000, 420, "Nuts", false},
        {u"GF1", 0, 300, "Rope", false},
        {u"GF1", 5000, 350, "Wire", true},
    };
    for (const auto& [area, left, height, text, haveBoxes] : tables) {
        section(area).put(u"Height", 1500);
        if (!haveBoxes) {
            section(area)(u"AddBoxObject", left, 0, left + 3000, 3 * height);
            section(area)(u"AddLineObject", left + 1500, 0, left + 1500, 3 * height);
        }
        for (const Twips top : {0, height, 2 * height}) {
            if (!haveBoxes)
                section(area)(u"AddLineObject", left, top, left + 3000, top);
            for (const Twips column : {left, left + 1500}) {
                if (haveBoxes)
                    section(area)(u"AddBoxObject", column, top, column + 1500, top + height);
                addText(area, KTString::fromUtf8(text), {column + 100, top + 20, column + 1400, top + 260});
            }
        }
    }
    const std::string rtf = exportAs(vxEFTEditableRichText, "out.rtf");
    for (const auto& table : tables) {
        const std::string cell = table.text + std::string("[^\n]*nestcell[^\n]*\n([^\n]*fs2.nestcell[^\n]*\n)?[^\n]*");
        const std::string row = cell + cell + "trrh" + std::to_string(table.height)
            + "[^\n]*clbrdrl.brdrs[^\n]*clbrdrl.brdrs[^\n]*clbrdrr.brdrs[^\n]*nestrow[^\n]*\n[^\n]*";
        EXPECT_THAT(rtf, ContainsRegex(row + row + row));
    }
}

TEST_F(Rtf, aFrameKeepsItsLineAroundTheColourOfAColumn)
{
    constexpr std::int32_t pale = 0xE2F0FA;
    section(u"GF2").put(u"Height", 1500);
    section(u"GF2")(u"AddBoxObject", 0, 0, 9000, 1400);
    for (const Twips top : {0, 700}) {
        const Late colour = section(u"GF2")(u"AddBoxObject", 6000, top, 9000, top + 700);
        colour.put(u"LineColor", pale);
        colour.put(u"FillColor", pale);
        addText(u"GF2", u"Sunday", {6100, top + 20, 8900, top + 260});
        addText(u"GF2", u"Monday", {100, top + 20, 2900, top + 260});
    }
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        ContainsRegex("Sunday[^\n]*\n[^\n]*cellx6000.clcbpat[0-9]+.cellx9000.nestrow"));
}

TEST_F(Rtf, aLongTableIsCutUnlessACellGoesThroughIt)
{
    constexpr Twips height = 200, end = 45 * height;
    section(u"GF2").put(u"Height", end);
    section(u"GF2")(u"AddBoxObject", 0, 0, 9000, end);
    section(u"GF2")(u"AddLineObject", 4000, 0, 4000, end);
    for (Twips top = height; top < end; top += height)
        section(u"GF2")(u"AddLineObject", 0, top, 4000, top);
    const std::string cut = "\\row\n\\pard\\plain\\fs2\\sl-1\\par\n\\trowd";
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), HasSubstr(cut));

    addText(u"GF2", u"Upright", {5000, 0, 5300, end}).put(u"TextRotationAngle", +vxRotate90);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), Not(HasSubstr(cut)));
}

// Its colour may go on in a thin section, where the lines end.
TEST_F(Rtf, aColouredRowInASubreportKeepsTheLinesBetweenItsColumns)
{
    const Late frame = section(u"GF2")(u"AddSubreportObject", u"Parcels", 0, 0);
    putFrame(frame, vxLSNoLine);
    frame.put(u"Width", 3000);
    const Late subreport = frame(u"OpenSubreport");
    for (const char16_t* code : {u"RH", u"RF"}) {
        const Late row = subreport(u"Sections")[code];
        const Late end = subreport(u"Areas")[code](u"Sections")(u"Add");
        row.put(u"Height", 330);
        end.put(u"Height", 80);
        row(u"AddTextObject", code, 100, 50).put(u"Width", 1000);
        row(u"AddTextObject", u"by train", 1600, 50).put(u"Width", 1000);
        row(u"AddBoxObject", 0, 0, 3000, 80, end);
        row(u"AddLineObject", 1500, 0, 1500, 80, end);
        for (const Late& part : {row, end})
            part.put(u"BackColor", 0xF0E0D0);
    }
    const std::string cell = "[^\n]*clbrdrl.brdrs[^\n]*clcbpat[0-9]+.cellx";
    const std::string row = "trrh4[15]0" + cell + "1500" + cell + "3000[^\n]*\n[^\n]*";
    EXPECT_THAT(
        exportAs(vxEFTEditableRichText, "out.rtf"), AllOf(ContainsRegex(row + "RH"), ContainsRegex(row + "RF")));
}

TEST_F(Rtf, aBoxOnAColouredRowInASubreportLeavesTheRowWhole)
{
    const Late row = addWideSubreport(section(u"GF2"));
    row.put(u"Height", 500);
    row.put(u"BackColor", 0xF0E0D0);
    row(u"AddTextObject", u"by train", 100, 100).put(u"Width", 1000);
    row(u"AddBoxObject", 4000, 50, 4800, 450);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        ContainsRegex("clcbpat[0-9]+.cellx4000[^\n]*clcbpat[0-9]+.cellx4800[^\n]*clcbpat[0-9]+.cellx6000"));
}

// The frame of the subreport isn't seen, and reaches beyond the table at both sides.
TEST_F(Rtf, aColouredTableInAWiderSubreportIsWhole)
{
    const Late row = addWideSubreport(section(u"GF2"));
    row.put(u"Height", 800);
    for (const Twips top : {0, 400}) {
        row(u"AddBoxObject", 1000, top, 4000, top + 400).put(u"FillColor", 0x402010);
        row(u"AddTextObject", u"by train", 2600, top + 100).put(u"TextColor", 0xFFFFFF);
    }
    row(u"AddLineObject", 2500, 0, 2500, 800);
    const std::string cell = "[^\n]*clbrdrl.brdrs[^\n]*clcbpat[0-9]+.cellx";
    const std::string line =
        "trrh400[^\n]*cellx1000" + cell + "2500" + cell + "4000[^\n]*\n[^\n]*\n[^\n]*\n[^\n]*by train";
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex(line + "[^\n]*\n([^\n]*\n)*[^\n]*" + line));
}

TEST_F(Rtf, aLineALittleBelowAColouredRowOfASubreportKeepsItsPlace)
{
    const Late frame = section(u"GF2")(u"AddSubreportObject", u"Parcels", 0, 0);
    putFrame(frame, vxLSNoLine);
    const Late row = frame(u"OpenSubreport")(u"Sections")[u"RH"];
    const Late end = frame(u"OpenSubreport")(u"Areas")[u"RH"](u"Sections")(u"Add");
    row.put(u"Height", 330);
    row.put(u"BackColor", 0xF0E0D0);
    end.put(u"Height", 80);
    row(u"AddTextObject", u"by train", 1600, 50).put(u"Width", 1000);
    row(u"AddLineObject", 1500, 0, 1500, 60, end);
    end(u"AddLineObject", 0, 60, 3000, 60);
    EXPECT_THAT(
        exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex("trrh430.clbrdrb[^\n]*\n[^\n]*\n[^\n]*by train"));
}

// A paragraph with a border would cut the table in two.
TEST_F(Rtf, aLineInASectionOfItsOwnEndsTheRowAbove)
{
    section(u"D")(u"AddLineObject", 4000, 0, 4000, 200).put(u"ExtendToBottomOfSection", true);
    const Late below = report(u"Areas")[u"D"](u"Sections")(u"Add");
    below(u"AddLineObject", 0, 0, 9000, 0);
    below.put(u"Height", 20);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        ContainsRegex("clbrdrl.brdrs[^\n]*clbrdrb.brdrs[^\n]*\n[^\n]*Whisk[^\n]*\n[^\n]*80.00[^\n]*\n"));
}

static void addCrossTab(const Late& section, Twips left, Twips top)
{
    const Late crossTab = section(u"AddCrossTabObject", left, top);
    crossTab(u"RowGroups")(u"Add", u"{sales.town}");
    crossTab(u"SummaryFields")(u"Add", u"{sales.amount}");
}

TEST_F(Rtf, aBoxAroundACrossTabIsKept)
{
    section(u"GF1").put(u"Height", 3000);
    addCrossTab(section(u"GF1"), 100, 100);
    section(u"GF1")(u"AddBoxObject", 0, 0, 9000, 2900);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        ContainsRegex("Quito[^\n]*nestcell[^\n]*\n[^\n]*nestcell[^\n]*\n[^\n]*nestrow"));
}

TEST_F(Rtf, aCrossTabStandsBesideTextsAndOnTheColourOfItsSection)
{
    section(u"GF1").put(u"Height", 3000);
    addCrossTab(section(u"GF1"), 4000, 0);
    const std::string lines = "([^\n]*\n)+[^\n]*";
    const std::string crossTab = lines + "Quito[^\n]*nestcell" + lines;
    const Late before = addText(u"GF1", u"before", {0, 600, 2000, 900});
    const Late behind = addText(u"GF1", u"behind", {8000, 300, 9000, 600});
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        ContainsRegex("cellx4000[^\n]*\n[^\n]*sb600[^\n]*before[^\n]*cell\n" + crossTab + "sb300[^\n]*behind"));

    section(u"GF1")(u"DeleteObject", before);
    section(u"GF1")(u"DeleteObject", behind);
    section(u"GF1").put(u"BackColor", 0xF0E0D0);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex("trrh3000.clcbpat[^\n]*\n" + crossTab));
}

// A cross-tab may grow over the text below it.
TEST_F(Rtf, textsOnACrossTabStandAboveOrBelowIt)
{
    section(u"GF1").put(u"Height", 3000);
    addCrossTab(section(u"GF1"), 0, 0);
    addText(u"GF1", u"corner", {0, 100, 1000, 300});
    addText(u"GF1", u"below", {0, 1500, 1000, 1700});
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        ContainsRegex("corner[^\n]*\n([^\n]*\n)+[^\n]*Quito[^\n]*cell\n([^\n]*\n)+[^\n]*below"));
}

TEST_F(Rtf, aTitleStandsInTheEmptyCornerOfACrossTab)
{
    addWideCrossTab();
    addText(u"RH", u"sold", {0, 1950, 500, 2190});
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        ContainsRegex("trowd[^\n]*\n[^\n]*sb50[^\n]*sold}.cell\n[^\n]*cell\n"));
}

TEST_F(Rtf, fixedCurrencySymbolsStandAtTheOtherEdge)
{
    const Late amount = report(u"Sections")[u"D"](u"ReportObjects")[2];
    amount.put(u"Width", 2000);
    amount.put(u"UseSystemDefaults", false);
    amount.put(u"CurrencySymbol", u"EUR");
    amount.put(u"CurrencySymbolType", +vxCSTFixedSymbol);
    for (const bool isFramed : {false, true}) {
        if (isFramed)
            putFrame(amount);
        for (VXExportFormatType type : {vxEFTEditableRichText, vxEFTExactRichText})
            EXPECT_THAT(exportAs(type, "out.rtf"), ContainsRegex("tqr.tx[0-9]+[^\n]*EUR.tab 80.00")) << type;
    }
    // An Arabic one is on the other side of the number, right beside it.
    amount.put(u"CurrencySymbol", u"د.إ");
    for (VXExportFormatType type : {vxEFTEditableRichText, vxEFTExactRichText})
        EXPECT_THAT(exportAs(type, "out.rtf"), Not(HasSubstr("\\tab 80.00"))) << type;
}

TEST_F(Rtf, lightTextsKeepTheColourOfTheBoxBehindThem)
{
    section(u"GF2")(u"AddBoxObject", 0, 0, 5000, 600).put(u"FillColor", 0x800000);
    addText(u"GF2", u"Heading", {100, 100, 4000, 400}).put(u"TextColor", 0xFFFFFF);
    section(u"GF2")(u"AddBoxObject", 6000, 0, 9000, 600).put(u"FillColor", 0x008000);
    addText(u"GF2", u"Total", {6100, 100, 8000, 400}).put(u"TextColor", 0xFFFFFF);
    const std::string rtf = exportAs(vxEFTEditableRichText, "out.rtf");
    EXPECT_THAT(rtf, AllOf(HasSubstr("\\green0\\blue128;"), HasSubstr("\\green128\\blue0;")));
    std::smatch colours;
    ASSERT_TRUE(
        std::regex_search(rtf, colours, std::regex("clcbpat([0-9]+)[^\n]*clcbpat([0-9]+)[^\n]*\n[^\n]*Heading")));
    EXPECT_NE(colours[1], colours[2]);
}

// Or some word processors stretch the last cell of the shorter row, and its text stands in another column.
TEST_F(Rtf, theRowsOfATableEndAtTheSameEdge)
{
    addText(u"GF2", u"north\neast", {0, 0, 1000, 480});
    addText(u"GF2", u"1,000", {7000, 0, 9000, 240});
    addText(u"GF2", u"south\nwest", {0, 480, 1000, 960});
    addText(u"GF2", u"2,000", {2000, 480, 4000, 720});
    const std::string rtf = exportAs(vxEFTEditableRichText, "out.rtf");
    std::smatch first, second;
    ASSERT_TRUE(std::regex_search(rtf, first, std::regex("cellx([0-9]+)\n[^\n]*north")));
    ASSERT_TRUE(std::regex_search(rtf, second, std::regex("cellx([0-9]+)\n[^\n]*south")));
    EXPECT_EQ(first[1], second[1]);
}

// The space above an upright text would lie beside its letters, and push them out of their cell.
TEST_F(Rtf, uprightTextsStayInTheirCells)
{
    addText(u"GF2", longText, {1000, 0, 4000, 900});
    addText(u"GF2", u"Upright", {0, 500, 300, 900}).put(u"TextRotationAngle", +vxRotate90);
    const std::string rtf = exportAs(vxEFTEditableRichText, "out.rtf");
    EXPECT_THAT(rtf, AllOf(HasSubstr("Upright"), Not(ContainsRegex("sb[0-9]+[^\n]*Upright"))));
}

// A cell has only one frame. Where cells of several rows are merged beside them, some word processors draw the lines of
// a frame in other columns.
TEST_F(Rtf, framesBesideAnUprightTextAreKept)
{
    addText(u"GF2", u"Upright", {0, 0, 300, 1300}).put(u"TextRotationAngle", +vxRotate90);
    putFrame(addText(u"GF2", u"first", {500, 0, 2000, 500}));
    const Late subreport = section(u"GF2")(u"AddSubreportObject", u"Parcels", 500, 640);
    putFrame(subreport, vxLSNoLine);
    putFrame(subreport(u"OpenSubreport")(u"Sections")[u"RH"](u"AddTextObject", u"second", 0, 0));
    const std::string row = "cltxbtlr[^\n]*\n[^\n]*Upright[^\n]*\n[^\n]*\n[^\n]*first";
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        AllOf(ContainsRegex(row + inOwnFrame), ContainsRegex(std::string("second") + inOwnFrame),
            Not(HasSubstr("clvm"))));
}

TEST_F(Rtf, framesThatTouchAreOneTable)
{
    putFrame(addText(u"GF2", u"upper", {0, 0, 9000, 260}));
    putFrame(addText(u"GF2", u"lower", {0, 340, 9000, 600}));
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex("upper[^\n]*\n([^\n]*cell\n)?.row\n.trowd"));

    addText(u"GF1", u"1\n2\n3\n4\n5", {0, 0, 500, 1200}); // beside which they need a table of their own
    for (const Twips top : {0, 300}) {
        putFrame(addText(u"GF1", u"left", {1000, top, 2940, top + 240}));
        putFrame(addText(u"GF1", u"right", {3000, top, 4940, top + 240}));
    }
    const std::string joined = "left[}].nestcell[^\n]*\n[^\n]*right[}].nestcell[^\n]*\n([^\n]*nestcell[^\n]*\n)?"
                               "[^\n]*clbrdrt[^\n]*clbrdrt[^\n]*nestrow";
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex(joined));

    section(u"PH")(u"AddBoxObject", 0, 0, 9000, 200, section(u"PF"));
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex(joined));
}

// The first one is moved inwards, and so overlaps the second.
TEST_F(Rtf, framesAtTheEdgeOfTheirSectionHaveCellsOfTheirOwn)
{
    putFrame(addText(u"GF2", u"Time", {0, 100, 900, 380}));
    putFrame(addText(u"GF2", u"Watch", {900, 100, 3000, 380}));
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        ContainsRegex("clbrdrt[^\n]*cellx[^\n]*clbrdrt[^\n]*\n[^\n]*Time[^\n]*cell\n[^\n]*Watch"));
}

// The texts of the upper line are too close for tabs.
TEST_F(Rtf, everyLineOfAColouredSectionIsColouredToItsEnds)
{
    section(u"GF2").put(u"BackColor", 0xF8F0E0);
    addText(u"GF2", u"Direct debit", {0, 0, 1000, 240});
    addText(u"GF2", u"Severn", {1020, 0, 3000, 240});
    addText(u"GF2", longText, {1020, 240, 5000, 900});
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        AllOf(ContainsRegex("clcbpat[0-9]+.cellx[0-9]+\n[^\n]*Goods remain[^\n]*cell\n.row"),
            ContainsRegex("cellx[0-9]+.clbrdrl.brdrs.brdrw5.brdrcf[0-9]+.clcbpat"))); // no hairline between cells
}

TEST_F(Rtf, aColouredTextInAColouredSectionKeepsItsColour)
{
    section(u"GF2").put(u"BackColor", 0xF8F0E0);
    const Late stamp = addText(u"GF2", u"Paid", {0, 0, 1000, 240});
    stamp.put(u"BackColor", 0x800000);
    const Late date = addText(u"GF2", u"May 5", {3000, 0, 5000, 240});
    for (const bool isAlone : {false, true}) {
        date.put(u"Suppress", isAlone);
        const std::string rtf = exportAs(vxEFTEditableRichText, "out.rtf");
        std::smatch colours;
        ASSERT_TRUE(
            std::regex_search(rtf, colours, std::regex("clcbpat([0-9]+)[^\n]*clcbpat([0-9]+)[^\n]*\n[^\n]*Paid")));
        EXPECT_NE(colours[1], colours[2]);
    }
}

TEST_F(Rtf, aColouredTextIsLevelWithTheOthersOfItsSection)
{
    section(u"GF2").put(u"BackColor", 0xF8F0E0);
    addText(u"GF2", u"Paid", {0, 60, 1000, 300});
    const Late late = addText(u"GF2", u"late", {3000, 60, 5000, 300});
    late.put(u"BackColor", 0x800000);
    const std::string areLevel = "sb60[^\n]*Paid[^~]*sb60[^\n]*late";
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex(areLevel));
    late.put(u"BottomLineStyle", +vxLSSingleLine);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex(areLevel));
}

// With a little more room, a word of the next line would run up to the next column.
TEST_F(Rtf, wordsBreakWhereTheyDoOnThePage)
{
    addText(u"GF2", u"Paid", {3080, 0, 4000, 240});
    for (const VXAlignment alignment : {vxLeftAlign, vxRightAlign}) {
        const Late notice = addText(u"GF2", u"Goods remain our WWWWWWWW", {0, 0, 3000, 500});
        notice.put(u"HorAlignment", +alignment);
        const std::string indent = alignment == vxLeftAlign ? "ql.li0.ri[1-9]" : "qr.li[1-9]";
        EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex(indent + "[^\n]*Goods")) << alignment;
        section(u"GF2")(u"DeleteObject", notice);
    }
}

// Word processors have one exact height for a whole paragraph.
TEST_F(Rtf, aLineWithLargerLettersIsHigherThanTheOthers)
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

TEST_F(Rtf, lettersBetweenTwoSizesOfRtfKeepTheirWidth)
{
    report(u"FormulaFields")(u"Add", u"Terms", u"'<span style=\"font-size: 6.25pt\">Paid</span>'");
    section(u"GF2")(u"AddFieldObject", u"{@Terms}", 0, 0).put(u"TextFormat", +vxHTMLText);
    EXPECT_THAT(exportAs(vxEFTExactRichText, "out.rtf"), ContainsRegex("charscalex96[^\n]*fs13 Paid"));
}

// Word processors count their own stops from the edge of the page or cell, and have one at a hanging indent.
TEST_F(Rtf, tabsLeadWhereTheyDoOnThePage)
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
TEST_F(Rtf, justifiedLinesBreakWhereTheyDoOnThePage)
{
    const Late notice = addText(u"GF2", u"WWWWWWWWWWWWWWWiir WWWWWWWWWW WWWWWiii", {0, 0, 3000, 900});
    notice.put(u"HorAlignment", +vxJustified);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex("expndtw-[1-9] W.*expndtw[1-9] W"));
    EXPECT_THAT(exportAs(vxEFTExactRichText, "out.rtf"), ContainsRegex("expndtw-[1-9] W"));
}

TEST_F(Rtf, koreanWordsBreakWhereTheyDoOnThePage)
{
    const Late notice = addText(u"GF2", u"\uAC00\uB098 \uB2E4\uB77C\uB9C8\uBC14\uC0AC\uC544", {0, 0, 1000, 700});
    EXPECT_THAT(withoutSubstitutes(exportAs(vxEFTEditableRichText, "out.rtf")), ContainsRegex("[}].u8203[?]?[{]"));
    notice.put(u"Width", 5000);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), Not(HasSubstr("u8203")));
}

// Rows of a list would be uneven where they have a colour.
TEST_F(Rtf, aLineLeavesTheNextRowWhereItIs)
{
    for (const char16_t* code : {u"GF2", u"GF1"}) {
        section(code).put(u"Height", 300);
        section(code)(u"AddLineObject", 0, 280, 9000, 280);
    }
    section(u"GF1").put(u"BackColor", 0xF8F0E0);
    const std::string line = "[^\n]*brdrt.brdrs[^\n]*sl-[5-9].fs2 .";
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        ContainsRegex(line + "par\n.trowd[^\n]*trrh29[0-9].clcbpat[^\n]*\n" + line + "cell\n"));
}

// Some word processors print Chinese letters over others of the same run.
TEST_F(Rtf, lettersOfTwoKindsAreApartInLinesThatRunDown)
{
    addText(u"GF2", u"\u9818\u53CE No. 12", {0, 0, 300, 1300}).put(u"TextRotationAngle", +vxRotate270);
    for (VXExportFormatType type : {vxEFTExactRichText, vxEFTEditableRichText})
        EXPECT_THAT(exportAs(type, "out.rtf"), ContainsRegex("u21454[?][}][{][^}]* No. 12[}]")) << type;
}

TEST_F(Rtf, theLastLineOfAJustifiedTextIsFullWhereTheFrameCutsIt)
{
    const Late notice = addText(u"GF2", longText, {0, 0, 3000, 460});
    notice.put(u"HorAlignment", +vxJustified);
    EXPECT_THAT(exportAs(vxEFTExactRichText, "out.rtf"), HasSubstr("\\line\\par"));
    notice.put(u"Height", 3000);
    EXPECT_THAT(exportAs(vxEFTExactRichText, "out.rtf"), Not(HasSubstr("\\line\\par")));
}

TEST_F(Rtf, aLineBelowATitleStaysOneLineWhenTheTitlesFrameIsHigh)
{
    addText(u"GF2", u"Title", {0, 0, 9000, 700});
    addText(u"GF2", u"Services", {0, 300, 2000, 540});
    addText(u"GF2", u"Rent", {3000, 300, 5000, 540});
    EXPECT_THAT(readText(exportAs(vxEFTEditableRichText, "out.rtf")), HasSubstr("Title\nServices\tRent\n"));
}

TEST_F(Rtf, theEditableFormDrawsEachLine)
{
    addText(u"GF2", u"Sender", {0, 0, 3000, 160});
    addText(u"GF2", u"Invoice", {5000, 0, 7000, 400})(u"Font").put(u"Size", 16);
    section(u"GF2")(u"AddLineObject", 0, 250, 3000, 250); // beside the other text
    for (const Twips top : {600, 700})
        section(u"GF2")(u"AddLineObject", 0, top, 9000, top);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        AllOf(ContainsRegex("Sender[^\n]*\n[^\n]*brdrt.brdrs[^\n]*cell"),
            ContainsRegex("brdrt.brdrs[^\n]*\n[^\n]*brdrb.brdrs"))); // neighbours with equal borders share a frame

    // A line above a total goes through two cells, and one to sign on has no text above it.
    section(u"GF2").put(u"Suppress", true);
    addText(u"GF1", u"We thank you\nfor your order\nand remain\nyours", {0, 0, 3000, 1000});
    addText(u"GF1", u"Sum", {4000, 300, 6000, 540});
    addText(u"GF1", u"4,321.00", {7000, 300, 9000, 540});
    section(u"GF1")(u"AddLineObject", 4000, 300, 9000, 300);
    section(u"GF1")(u"AddLineObject", 7000, 800, 9000, 800);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        AllOf(ContainsRegex("brdrt.brdrs[^\n]*\n[^\n]*Sum"),
            ContainsRegex("brdrt.brdrs[^\n]*\n[^\n]*4,321.00[^\n]*\n[^\n]*brdrt.brdrs[^\n]*cell\n")));
}

// Such as two to sign on, also in a box.
// Some word processors hide it if the paragraph is lower than half a point together with it.
TEST_F(Rtf, aThinLineHasAParagraphThatIsHighEnough)
{
    for (const Twips left : {0, 5000})
        section(u"GF2")(u"AddLineObject", left, 100, left + 3000, 100).put(u"LineStyle", +vxLSDotLine);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex("brdrdot.brdrw5[^\n]*sl-[5-9]"));
}

TEST_F(Rtf, aColouredBlankIsAsHighAsOnThePage)
{
    addText(u"GF2", u"label", {0, 0, 3000, 260});
    addText(u"GF2", u" ", {5000, 20, 5200, 220}).put(u"BackColor", 0xF0E0D0);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex("trrh200.clcbpat[^\n]*nestrow"));
}

TEST_F(Rtf, linesSideBySideAreLevel)
{
    section(u"GF2").put(u"Height", 1500);
    section(u"GF2")(u"AddLineObject", 500, 600, 3000, 600);
    section(u"GF2")(u"AddLineObject", 5000, 600, 8000, 600);
    addText(u"GF2", u"Supplier", {500, 650, 3000, 890});
    addText(u"GF2", u"Customer", {5000, 650, 8000, 890});
    const std::string line = "[^\n]*brdrt.brdrs[^\n]*cell[^\n]*\n";
    const std::string isLevel = line + "[^\n]*fs2.(nest)?cell[^\n]*\n" + line;
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex(isLevel));
    section(u"GF2")(u"AddBoxObject", 200, 200, 8500, 1200);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), AllOf(HasSubstr("itap2"), ContainsRegex(isLevel)));
}

// At the feet of the texts, it would look like a blank to fill in.
TEST_F(Rtf, aLineBesideATextStandsAtHalfItsHeight)
{
    const std::string line = "[^\n]*sb1[0-9][0-9].li[^\n]*brdrt.brdrs[^\n]*cell\n";
    const std::string gap = "([^\n]*fs2.cell\n)?";
    addText(u"GF2", u"Hamburg", {0, 0, 2000, 300});
    addText(u"GF2", u"Harwich", {4000, 0, 6000, 300});
    section(u"GF2")(u"AddLineObject", 2600, 130, 3600, 130);
    // The frame of a title reaches over the lines at its sides.
    addText(u"GF1", u"Menu", {0, 0, 9000, 300}).put(u"HorAlignment", +vxHorCenterAlign);
    for (const Twips left : {1000, 5200})
        section(u"GF1")(u"AddLineObject", left, 130, left + 2800, 130);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        AllOf(ContainsRegex("Hamburg[^\n]*cell\n" + gap + line + gap + "[^\n]*Harwich"),
            ContainsRegex(line + gap + "[^\n]*Menu[^\n]*cell\n" + gap + line)));
}

TEST_F(Rtf, aLineIsDrawnCloseToLargeLettersAndBesideAFrame)
{
    addText(u"GF2", u"Invoice", {0, 0, 9000, 900})(u"Font").put(u"Size", 36);
    section(u"GF2")(u"AddLineObject", 0, 690, 9000, 690);
    const Late frame = addText(u"GF1", u"Remarks", {0, 0, 3000, 1000});
    putFrame(frame);
    section(u"GF1")(u"AddLineObject", 5000, 800, 9000, 800);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        AllOf(ContainsRegex("Invoice[^\n]*\n[^\n]*brdrt.brdrs"),
            ContainsRegex("Remarks[^\n]*cell\n[^\n]*fs2.cell\n[^\n]*brdrt.brdrs[^\n]*cell\n")));
}

// Such as one to cut along. A coloured text hides a part of it.
TEST_F(Rtf, aLineThroughATextLiesBehindIt)
{
    const Late text = addText(u"GF2", u"Cut here", {6000, 0, 8000, 300});
    section(u"GF2")(u"AddLineObject", 0, 130, 9000, 130);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex("shpleft360.shptop[0-9]+.shpright9360"));
    text.put(u"BackColor", 0xFFFFFF);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        AllOf(ContainsRegex("shpleft360.shptop[0-9]+.shpright6360"),
            ContainsRegex("shpleft8360.shptop[0-9]+.shpright9360")));
}

TEST_F(Rtf, aLineAboveOrBelowAFrameIsThereBesideAHighText)
{
    addText(u"GF2", u"We thank you\nfor your order\nand remain\nyours", {5000, 0, 9000, 1100});
    const Late frame = addText(u"GF2", u"Remarks", {0, 100, 3000, 400});
    putFrame(frame);
    section(u"GF2")(u"AddLineObject", 0, 700, 3000, 700);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        ContainsRegex("Remarks" + std::string(inOwnFrame) + "[^\n]*\n[^\n]*intbl.sb[^\n]*brdrt.brdrs"));
    frame.put(u"Top", 800);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        ContainsRegex("intbl.sb[^\n]*brdrt.brdrs[^\n]*\n[^\n]*\n[^\n]*Remarks" + std::string(inOwnFrame)));
}

TEST_F(Rtf, manyLinesThroughManyColumnsDontMultiply)
{
    section(u"RF").put(u"Suppress", false);
    addText(u"RF", u"1\n2\n3\n4\n5\n6\n7\n8\n9", {9500, 0, 9900, 2000});
    for (Twips left = 0; left < 8500; left += 85) // 100 overlapping texts
        addText(u"RF", u"m", {left, 0, left + 170, 200});
    for (Twips top = 300; top < 1700; top += 7) // 200 lines
        section(u"RF")(u"AddLineObject", 0, top, 9000, top);
    const std::size_t drawn = countOf(exportAs(vxEFTEditableRichText, "out.rtf"), "\\sl-20\\fs2");
    EXPECT_GT(drawn, 200U);
    EXPECT_LT(drawn, 15'000U);
}

TEST_F(Rtf, aFrameIsNoHigherThanItsTextBesideSomethingHigh)
{
    const Late address = addText(u"GF2", u"Harbour Ltd\nBristol", {0, 600, 3000, 1100});
    putFrame(address);
    const Late terms = addText(u"GF2", u"1\n2\n3\n4\n5\n6\n7\n8", {5000, 0, 7000, 1900});
    const auto hasOwnHeight = ContainsRegex("Bristol[}].nestcell[^\n]*\n[^\n]*trrh5[0-9][0-9].clbrdrt.brdrs");
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), hasOwnHeight);
    terms.put(u"Suppress", true);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), Not(hasOwnHeight));
}

TEST_F(Rtf, anAddressStaysBesideTheTextBelowAWideTitle)
{
    addText(u"GF2", u"1\n2\n3\n4", {0, 0, 500, 950}); // as high as a logo
    addText(u"GF2", u"Harbour Ltd", {700, 0, 6000, 300});
    addText(u"GF2", u"Price list", {700, 400, 6000, 640});
    addText(u"GF2", u"Quay Street\nBristol", {5600, 400, 8000, 900}).put(u"HorAlignment", std::int32_t {vxRightAlign});
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex("Price list}.cell"));
}

static Late addFramedPicture(const Late& section, const std::string& path)
{
    const std::vector<std::byte> file = plat::encodePng({.width = 1, .height = 1, .pixels = {0xFF0000FF}});
    std::ofstream(path).write(reinterpret_cast<const char*>(file.data()), std::ssize(file));
    const Late picture = section(u"AddPictureObject", text(path), 0, 0);
    putFrame(picture);
    return picture;
}

// Word processors draw the last line of a table below its rows, where it takes room.
TEST_F(Rtf, whatFollowsATableStandsWhereThePageHasIt)
{
    putFrame(addText(u"GF2", u"cell", {0, 1300, 3000, 1600})); // The frame ends at 1640, and 20 are for its line.
    addText(u"GF2", u"below", {0, 2000, 3000, 2300});
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex("row\n[^\n]*sb340[^\n]*below"));
}

// Word processors draw pictures over the lines of their cells, and make these a line wider inside than the page does.
TEST_F(Rtf, aPictureLeavesItsFrameFree)
{
    const Late photo = addFramedPicture(section(u"GF2"), folder / "photo.png");
    photo.put(u"Top", 200);
    photo.put(u"Width", 400);
    photo.put(u"Height", 240);
    addText(u"GF2", u"Sieve", {3000, 200, 5000, 440});
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        ContainsRegex("clbrdrt.brdrs[^\n]*\n[^\n]*sb20.li20[^\n]*pict[^\n]*picwgoal420.pichgoal260"));
}

// Where the stamp can't lie behind the page
TEST_F(Rtf, aLineToSignOnGoesOnBelowAStamp)
{
    options.put(u"ExportPageBreaks", false);
    const Late stamp = addFramedPicture(section(u"GF2"), folder / "stamp.png");
    for (const char16_t* side : {u"LeftLineStyle", u"TopLineStyle", u"RightLineStyle", u"BottomLineStyle"})
        stamp.put(side, +vxLSNoLine);
    stamp.put(u"Left", 600);
    stamp.put(u"Width", 1000);
    stamp.put(u"Height", 1000);
    section(u"GF2")(u"AddLineObject", 0, 500, 4000, 500);
    addText(u"GF2", u"Signature", {0, 560, 4000, 800});
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        ContainsRegex("pict[^}]*}.par\n[^\n]*brdrt.brdrs[^\n]*\n[^\n]*Signature"));
    section(u"GF2")(u"AddLineObject", 5000, 500, 9000, 500);
    addText(u"GF2", u"Customer", {5000, 560, 9000, 800});
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex("Signature[^\n]*Customer")); // still level
}

// A white title would be lost below its banner, and a stamp may lie on a part of a text. Without page breaks, nobody
// knows where the picture must be.
TEST_F(Rtf, aTitleStaysOnItsBanner)
{
    const Late banner = addFramedPicture(section(u"PH"), folder / "banner.png");
    for (const char16_t* side : {u"LeftLineStyle", u"TopLineStyle", u"RightLineStyle", u"BottomLineStyle"})
        banner.put(side, +vxLSNoLine);
    banner.put(u"Width", 9000);
    banner.put(u"Height", 1000);
    const Late title = addText(u"PH", u"Summer fair", {200, 300, 2000, 600});
    constexpr const char* behindPage = "[{].header[^}]*\n[^\n]*fBehindDocument[^\n]*pict";
    for (const Twips left : {200, 8600}) {
        title.put(u"Left", left);
        EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex(behindPage)) << left;
    }
    options.put(u"ExportPageBreaks", false);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), Not(HasSubstr("fBehindDocument")));
}

// A cell would hide a part of the picture or of the box, and is often higher than the colour of the text.
TEST_F(Rtf, aColouredTextOnAPictureOrOnTheEdgeOfABoxHasItsColourThere)
{
    section(u"GF2").put(u"Height", 2400);
    const Late photo = addFramedPicture(section(u"GF2"), folder / "photo.png");
    photo.put(u"Width", 2000);
    photo.put(u"Height", 1500);
    addText(u"GF2", u"Sold", {1500, 1000, 2500, 1300}).put(u"BackColor", 0x10A010);
    section(u"GF2")(u"AddBoxObject", 4000, 300, 8000, 2000).put(u"FillColor", 0xE0F0E0);
    addText(u"GF2", u"New", {7500, 100, 8500, 400}).put(u"BackColor", 0x20B020);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        AllOf(ContainsRegex("[{].header.*fillColor...sv 14741728.*pict.*fillColor...sv 1089552.*fillColor...sv 2142240"
                            ".*Sold"),
            Not(HasSubstr("\\green160")), Not(HasSubstr("\\green176")))); // No cell has these colours.
}

TEST_F(Rtf, aPriceStaysOnItsPhotoInEachColumn)
{
    shop.run("delete from sales; insert into sales values ('Ames', 'Bath', 'one', 1), ('Ames', 'Bath', 'two', 2)");
    section(u"D").put(u"Height", 2000);
    section(u"D")(u"ReportObjects")[2].put(u"Left", 1500);
    section(u"D")(u"AddBoxObject", 2200, 300, 2270, 800).put(u"FillColor", 0x20B020);
    section(u"D")(u"AddBoxObject", 2100, 400, 2370, 670).put(u"FillColor", 0x30C030);
    const Late photo = addFramedPicture(section(u"D"), folder / "photo.png");
    photo.put(u"Top", 400);
    photo.put(u"Width", 1500);
    photo.put(u"Height", 1200);
    addText(u"D", u"Sold", {1000, 1000, 2000, 1300}).put(u"BackColor", 0x10A010);
    printInColumns(section(u"D"));
    const std::string rtf = exportAs(vxEFTEditableRichText, "out.rtf");
    EXPECT_THAT(rtf,
        AllOf(ContainsRegex(
                  "[{].header.*fillColor...sv 2142240.*fillColor...sv 3194928.*pict.*fillColor...sv 1089552.*Sold"),
            Not(HasSubstr("\\green160"))));
}

TEST_F(Rtf, aBoxBehindTheTextsColoursNoCell)
{
    section(u"GF2")(u"AddBoxObject", 0, 0, 5000, 600).put(u"FillColor", 0x10A010);
    addText(u"GF2", u"Heading", {100, 100, 2000, 400}).put(u"TextColor", 0xFFFFFF);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), HasSubstr("\\green160"));
    addText(u"GF2", u"A text across the edge of the box", {4000, 100, 8000, 400});
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        AllOf(HasSubstr("{\\sn fillColor}{\\sv 1089552}"), Not(HasSubstr("\\green160"))));
}

// Also if the bar is the smaller of both
TEST_F(Rtf, aDotOnAThinBarLiesOverIt)
{
    section(u"GF2")(u"AddBoxObject", 3000, 0, 3070, 600).put(u"FillColor", 0x10A010);
    section(u"GF2")(u"AddBoxObject", 2900, 100, 3170, 370).put(u"FillColor", 0x20B020);
    addText(u"GF2", u"Departure", {3400, 100, 6000, 400});
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        ContainsRegex("[{].header.*fillColor...sv 1089552.*fillColor...sv 2142240.*Departure"));
}

// A reader may add lines to a full page. "DRAFT" belongs behind them, too, but the banner of another page doesn't.
TEST_F(Rtf, aBannerIsNotRepeatedWhenItsPageRunsOver)
{
    section(u"RH").put(u"Suppress", true); // or the mark of the first page has another place
    const Late banner = addFramedPicture(section(u"PH"), folder / "banner.png");
    putFrame(banner, vxLSNoLine);
    banner.put(u"Width", 7000);
    banner.put(u"Height", 600);
    addText(u"PH", u"Summer fair", {100, 100, 2000, 400});
    const Late behind = report(u"Areas")[u"PH"](u"Sections")(u"Add");
    behind(u"AddTextObject", u"DRAFT", 2000, 1000);
    behind.put(u"UnderlaySection", true);
    const std::string rtf = withoutSubstitutes(exportAs(vxEFTEditableRichText, "out.rtf"));
    std::vector<std::string> headers;
    for (std::size_t at = rtf.find("{\\header"); at != rtf.npos; at = rtf.find("{\\header", at + 1))
        headers.push_back(rtf.substr(at, rtf.find("}}}\\par\n}", at) - at));
    // Of each page, which begins a section, and of those that it runs over to
    ASSERT_EQ(headers.size(), 2U);
    EXPECT_THAT(headers[0], AllOf(HasSubstr("\\headerf"), HasSubstr("\\pict"), HasSubstr("DRAFT")));
    EXPECT_THAT(headers[1], AllOf(Not(HasSubstr("\\pict")), HasSubstr("DRAFT")));
    EXPECT_EQ(countOf(rtf, "\\titlepg"), 3U);
}

// The frame of a title is often as wide as the page.
TEST_F(Rtf, aTitleStandsBesideALogo)
{
    const Late logo = addFramedPicture(section(u"GF2"), folder / "logo.png");
    logo.put(u"Width", 1000);
    logo.put(u"Height", 1000);
    const Late title = addText(u"GF2", u"Summer fair", {0, 200, 9000, 500});
    for (auto [left, alignment] : {std::pair {100, vxHorCenterAlign}, {100, vxRightAlign}, {7900, vxLeftAlign}}) {
        logo.put(u"Left", left);
        title.put(u"HorAlignment", std::int32_t {alignment});
        const std::string rtf = exportAs(vxEFTEditableRichText, "out.rtf");
        const std::size_t place = rtf.find("Summer fair");
        const std::size_t row = std::min(rtf.rfind("\\trowd", place), place);
        EXPECT_THAT(
            rtf.substr(row, rtf.find("\\row", place) - row), AllOf(HasSubstr("\\clbrdrt\\brdrs"), HasSubstr("\\pict")))
            << alignment;
    }
}

// Or the columns would leave the text no room.
TEST_F(Rtf, aLineIsNoColumnOfItsOwn)
{
    const Late title = addText(u"GF2", u"Annual report", {0, 0, 9000, 240});
    title.put(u"HorAlignment", std::int32_t {vxHorCenterAlign});
    addText(u"GF2", u"Quay Street\nBristol\nEurope", {7000, 0, 9000, 700});
    section(u"GF2")(u"AddLineObject", 0, 300, 6900, 300);
    const std::string rtf = exportAs(vxEFTEditableRichText, "out.rtf");
    std::smatch cells;
    ASSERT_TRUE(std::regex_search(rtf, cells, std::regex("cellx([0-9]+)[^\n]*cellx([0-9]+)\n[^\n]*Annual")));
    EXPECT_GT(std::stoi(cells[1]), 6000);
}

// An estimated width would end within them.
TEST_F(Rtf, aTitleOfWideLettersIsWholeAboveANumber)
{
    addText(u"GF2", u"1\n2\n3\n4", {0, 0, 500, 950}); // as high as a strip
    const Late photo = addFramedPicture(section(u"GF2"), folder / "photo.png");
    photo.put(u"Left", 700);
    photo.put(u"Height", 400);
    report(u"FormulaFields")(u"Add", u"Title", u"'MMMMMMMMMMMM'");
    section(u"GF2")(u"AddFieldObject", u"{@Title}", 2000, 0).put(u"Width", 4000);
    addText(u"GF2", u"Keep cool", {700, 460, 8000, 700});
    addText(u"GF2", u"7", {3500, 710, 8000, 950}).put(u"HorAlignment", std::int32_t {vxRightAlign});
    EXPECT_THAT(
        exportAs(vxEFTEditableRichText, "out.rtf"), ContainsRegex("cellx2000.cellx(4|5|6)[0-9][0-9][0-9].cellx"));
}

TEST_F(Rtf, aTextThatRunsFromRightToLeftKeepsItsPlace)
{
    report(u"FormulaFields")(u"Add", u"Greeting", u"'<p dir=rtl>שלום</p>'");
    const Late greeting = section(u"GF2")(u"AddFieldObject", u"{@Greeting}", 3000, 0);
    greeting.put(u"TextFormat", std::int32_t {vxHTMLText});
    greeting.put(u"CanGrow", true);
    greeting.put(u"Width", 2000);
    // Indents count from the side where lines begin, but cells from the left.
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"),
        AllOf(HasSubstr("\\trowd\\ltrrow"), ContainsRegex("rtlpar.qr[^ ]*.li[1-9][0-9]+.ri0.*u1513")));
}

TEST_F(Rtf, aTitleOnTheEdgeOfAWidePageIsWrittenOnce)
{
    addWideCrossTab();
    std::smatch paper;
    const std::string rtf = exportAs(vxEFTExactRichText, "out.rtf");
    ASSERT_TRUE(std::regex_search(rtf, paper, std::regex("paperw([0-9]+).*margr([0-9]+)")));
    const Twips edge = std::stoi(paper[1]) - 8000 - std::stoi(paper[2]);
    addText(u"RH", u"Ends there", {edge - 2000, 0, edge + 2, 240});
    addText(u"RH", u"Begins there", {edge - 2, 300, edge + 1500, 540});
    addText(u"RH", u"Has no room there", {edge - 500, 900, edge + 2000, 1140});
    for (VXExportFormatType type : {vxEFTExactRichText, vxEFTEditableRichText, vxEFTHTML40}) {
        const std::string document = withoutSubstitutes(exportAs(type, "out"));
        EXPECT_EQ(countOf(document, "Ends there"), 1U) << type;
        EXPECT_EQ(countOf(document, "Begins there"), 1U) << type;
        EXPECT_EQ(countOf(document, "Has no room there"), 2U) << type;
    }
    exportAs(vxEFTPortableDocFormat, "out.pdf");
    EXPECT_EQ(countOf(outputOf("pdftotext " + folder / "out.pdf" + " -"), "Ends there"), 1U);
}

TEST_F(Rtf, eachFormatFollowsItsOwnPageRange)
{
    for (auto [prefix, page] : {std::pair {KTString(u"RTF"), 2}, {KTString(u"WORDW"), 3}}) {
        options.put(prefix + u"ExportAllPages", false);
        options.put(prefix + u"FirstPageNumber", page);
        options.put(prefix + u"LastPageNumber", page);
    }
    for (auto [type, customer] :
        {std::pair {vxEFTExactRichText, "Bode"}, {vxEFTEditableRichText, "Bode"}, {vxEFTWordForWindows, "Cruz"}}) {
        const std::string rtf = withoutSubstitutes(exportAs(type, "out.rtf"));
        EXPECT_THAT(rtf, HasSubstr(customer)) << type;
        EXPECT_EQ(countOf(rtf, "Ames") + countOf(rtf, "Bode") + countOf(rtf, "Cruz"), 1U) << type;
    }
}

} // namespace

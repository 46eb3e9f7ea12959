/*
 * Checks what an export to RTF writes, both by patterns in the file's text and by the places of
 * things on the page, which findMissing takes in a short notation. Each test changes a report
 * through its object model, exports it, often in several forms one after another, and looks at the
 * result. The exact form puts things at fixed places while the editable form lets them flow, so
 * many tests run over both. Changes to the report and its options pile up within a test, so the
 * order of its steps matters. In the regular expressions, a dot often stands for a backslash.
 */
#include "RtfPage.h"
#include "ktlib/drawing/FontManager.h"
#include "reportdef/paragraphs/RDParagraph.h"
#include "reportdef/paragraphs/RDTextContent.h"
#include "reportdef/text/RDTextInterpretation.h"

namespace {

using testing::AllOf;
using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

using Rtf = RtfReport;

// The text as the engine's own reader of RTF sees it, with a line for each paragraph.
std::string readText(const std::string& rtf)
{
    // A failed reading is only noted here, and the test goes on with whatever paragraphs there
    // are.
    FontManager fonts;
    RDTextContent content;
    EXPECT_EQ(interpretRtfText(fonts, content, KTString::fromUtf8(rtf)), success);
    KTString text;
    for (const auto& paragraph : content.getParagraphs()) {
        for (const auto& element : paragraph->getElements())
            text += element->getText();
        // The last paragraph gets its line end, too. A text that is found without one in it was
        // therefore in a single paragraph.
        text += u'\n';
    }
    return text.toUtf8();
}

TEST_F(Rtf, everyFormHasTheTextsPicturesAndLinks)
{
    for (VXExportFormatType type : {vxEFTRichText, vxEFTExactRichText, vxEFTEditableRichText, vxEFTWordForWindows}) {
        SCOPED_TRACE(type);
        std::string rtf = exportAs(type, "out.rtf");
        // Letters outside ASCII must be written as escapes, whatever the form.
        EXPECT_TRUE(std::ranges::all_of(rtf, isascii));
        EXPECT_THAT(readText(rtf),
            AllOf(HasSubstr(KTString(awkwardText).toUtf8()), HasSubstr("Inner note"), HasSubstr("1,600.00")));
        // Three pages need two breaks, as the first one begins without.
        EXPECT_EQ(countOf(rtf, "\\pagebb"), 2U);
        // The logo is in the page header, so it comes once for each of the three pages. Its 8 by 4
        // pixels are shown 900 by 450 twips large, and the digits at the end are the start of a
        // PNG file in hex, though the logo was loaded from a bitmap file.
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
    // The stream is a temporary, so the file is closed and complete before the next line names it.
    // The length of 64 above is needed because the data has zero bytes: 8 for the signature, 25
    // for the header, 19 for the pixels and 12 for the end.
    std::ofstream(folder / "damaged.png") << damaged;
    section(u"RH")(u"AddPictureObject", text(folder / "damaged.png"), 0, 0);
    // The size of 2 by 1 stands in the header of the picture, so it is known without the pixels.
    EXPECT_THAT(exportAs(vxEFTExactRichText, "out.rtf"), HasSubstr("\\pngblip\\picw2\\pich1\\"));
}

TEST_F(Rtf, theExactFormPlacesTextBoxesAndShapes)
{
    // The margins don't show in the places below: the text added at 1440 is still expected at
    // 1440.
    report.put(u"LeftMargin", 1000);
    report.put(u"TopMargin", 500);
    // Exact spacing of 400 puts the second line at 170 + 400 = 570.
    addText(u"RH", u"Spaced\nout", {7000, 0, 9000, 900})
        .invoke(u"SetLineSpacing", CallKind::method, {400, +vxExactSpacing});
    // The frame of a text lies 40 outside its rectangle: 100..3100 x 400..1500 gives 60..3140 x
    // 360..1540. The page header begins at 3160, so the colour of the group below it begins at
    // 3160 + 700 = 3860.
    EXPECT_EQ(
        findMissing("'<b>R&D</b>' 1440.. x 0; 'Spaced' 7000.. x 170; 'out' 7000.. x 570; 'Upright' up 7000..; "
                    "frame 60..3140 x 360..1540; 'Goods remain' 100..3100 x 400; 'they have been' 100..3100 x 630; "
                    "picture 8000..8900 x 3160..3610; line 0..9000 x 3770; colour F0E0D0 0..10880 x 3860..4090",
            vxEFTExactRichText),
        "");
}

// Word processors take long for hundreds of text boxes on a page.
TEST_F(Rtf, textsOnOneLineOfTheExactFormShareATextBox)
{
    // One sale is left, so that the patterns can only meet the line of "Whisk".
    report.put(u"RecordSelectionFormula", u"{sales.town} = 'Lima'");
    const char* const line = "'Whisk' 600.. x 4320; '80.00' ..5960 x 4320";
    EXPECT_EQ(findMissing(line, vxEFTExactRichText), "");
    // findMissing leaves its export in out.rtf, so the file may be read only after it. The pattern
    // stays within one line of the file, where both texts are joined by a tab.
    EXPECT_THAT(contentOf(folder / "out.rtf"), ContainsRegex("Whisk[^\n]*tab[^\n]*80.00"));
    // A field between the two texts must not part them.
    report(u"FormulaFields")(u"Add", u"None", u"''");
    section(u"D")(u"AddFieldObject", u"{@None}", 2500, 0);
    EXPECT_EQ(findMissing(line, vxEFTExactRichText), "");
    EXPECT_THAT(contentOf(folder / "out.rtf"), ContainsRegex("Whisk[^\n]*tab[^\n]*80.00"));
    // A text with a colour does part them, though both must keep their places.
    addText(u"D", u"on a colour", {2500, 0, 4000, 240}).put(u"BackColor", 0x20B020); // which might lie over others
    EXPECT_EQ(findMissing(line, vxEFTExactRichText), "");
    EXPECT_THAT(contentOf(folder / "out.rtf"), Not(ContainsRegex("Whisk[^\n]*tab")));
}

TEST_F(Rtf, theEditableFormFlows)
{
    EXPECT_EQ(findMissing("frame 60..3140 x 360..1540; 'Upright' up 7000..; 'Kettle' 600..; '10.00' ..5960"), "");
    std::string rtf = exportAs(vxEFTEditableRichText, "out.rtf");
    // Neither paragraphs placed from the top of the page nor shapes may occur, as they wouldn't
    // move with the text.
    EXPECT_THAT(rtf, AllOf(Not(HasSubstr("\\pvpg")), Not(HasSubstr("\\shp"))));
    // The text takes several lines on the page, but is found here only if they were joined to one
    // paragraph.
    EXPECT_THAT(readText(rtf), HasSubstr(KTString(longText).toUtf8()));

    // Without page breaks, the rows of later pages must still follow. "Whisk" belongs to the last
    // customer.
    options.put(u"ExportPageBreaks", false);
    rtf = exportAs(vxEFTEditableRichText, "out.rtf");
    EXPECT_THAT(rtf, AllOf(Not(HasSubstr("\\pagebb")), HasSubstr("Whisk")));
}

TEST_F(Rtf, theEditableFormJoinsLinesWithTheirBlank)
{
    // At some of these widths, the blank after a line's last word lies beyond the edge.
    Late terms = addText(u"GH1", u"One two three four five six seven eight nine ten", {0, 400, 3000, 2000});
    // Thirty widths from 1500 to 2080 move the line ends to different words. A lost blank would
    // give "fourfive", a doubled one would fail as well.
    for (Twips width = 1500; width < 2100; width += 20) {
        terms.put(u"Width", width);
        EXPECT_THAT(readText(exportAs(vxEFTEditableRichText, "out.rtf")), HasSubstr(" three four five six seven "))
            << width;
    }
}

TEST_F(Rtf, whatIsTooWideStaysInItsColumn)
{
    // Objects count from 1 in the order in which the sample report adds them, so these are the
    // product and the amount.
    Late product = report(u"Sections")[u"D"](u"ReportObjects")[1];
    Late amount = report(u"Sections")[u"D"](u"ReportObjects")[2];
    // The product now takes 600..1050 and the amount begins right there, at 1050. As the product
    // can't grow, "Kettle" is cut to "Kett". In 600 twips there is room for "80.00", but
    // "1,600.00" must become "###" rather than a part of the number, which would be a wrong
    // figure.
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

TEST_F(Rtf, fixedCurrencySymbolsStandAtTheOtherEdge)
{
    const Late amount = report(u"Sections")[u"D"](u"ReportObjects")[2];
    amount.put(u"Width", 2000);
    amount.put(u"UseSystemDefaults", false);
    amount.put(u"CurrencySymbol", u"EUR");
    amount.put(u"CurrencySymbolType", +vxCSTFixedSymbol);
    // Nothing takes the frame off again, so the plain amount has to come first, and the Arabic
    // symbol below is tried with the frame.
    for (const bool isFramed : {false, true}) {
        if (isFramed)
            putFrame(amount);
        // The symbol comes first and a tab leads to a stop that aligns the number at the right.
        for (VXExportFormatType type : {vxEFTEditableRichText, vxEFTExactRichText})
            EXPECT_THAT(exportAs(type, "out.rtf"), ContainsRegex("tqr.tx[0-9]+[^\n]*EUR.tab 80.00")) << type;
    }
    // An Arabic one is on the other side of the number, right beside it.
    amount.put(u"CurrencySymbol", u"د.إ");
    for (VXExportFormatType type : {vxEFTEditableRichText, vxEFTExactRichText})
        EXPECT_THAT(exportAs(type, "out.rtf"), Not(HasSubstr("\\tab 80.00"))) << type;
}

TEST_F(Rtf, theLastLineOfAJustifiedTextIsFullWhereTheFrameCutsIt)
{
    // Lines are 230 high, so a height of 460 shows two of them and cuts the rest.
    const Late notice = addText(u"GF2", longText, {0, 0, 3000, 460});
    notice.put(u"HorAlignment", +vxJustified);
    // The last line shown isn't the last of the text, so it must be as wide as the others. Word
    // processors leave the last line of a justified paragraph short, unless a line break comes
    // before its end.
    EXPECT_THAT(exportAs(vxEFTExactRichText, "out.rtf"), HasSubstr("\\line\\par"));
    // Now the text is complete, and its last line must stay short.
    notice.put(u"Height", 3000);
    EXPECT_THAT(exportAs(vxEFTExactRichText, "out.rtf"), Not(HasSubstr("\\line\\par")));
}

TEST_F(Rtf, aMarkBehindAFramedPageIsWrittenOnce)
{
    const Late behind = report(u"Areas")[u"PH"](u"Sections")(u"Add");
    behind(u"AddTextObject", u"DRAFT", 2000, 1000);
    behind.put(u"UnderlaySection", true);
    // The box begins in the first section of the page header and ends in the page footer, so it
    // frames the page.
    section(u"PHa")(u"AddBoxObject", 0, 0, 9000, 200, section(u"PF"));
    section(u"RH").put(u"Suppress", true); // or the mark of the first page has another place
    // All three pages show the mark, but one header serves them all.
    EXPECT_EQ(countOf(withoutSubstitutes(exportAs(vxEFTEditableRichText, "out.rtf")), "DRAFT"), 1U);
}

TEST_F(Rtf, aTitleOnTheEdgeOfAWidePageIsWrittenOnce)
{
    addWideCrossTab();
    std::smatch paper;
    // The matches point into this string, so it must live as long as they are used.
    const std::string rtf = exportAs(vxEFTExactRichText, "out.rtf");
    ASSERT_TRUE(std::regex_search(rtf, paper, std::regex("paperw([0-9]+).*margr([0-9]+)")));
    // What is left of the paper's width between the left margin of 8000 and the right margin.
    // Places of objects count from the left margin, so this is where the first sheet ends for
    // them.
    const Twips edge = std::stoi(paper[1]) - 8000 - std::stoi(paper[2]);
    // The frame reaches only 2 twips over the edge, which must not repeat the text on the next
    // sheet.
    addText(u"RH", u"Ends there", {edge - 2000, 0, edge + 2, 240});
    // Here only 2 twips lie before the edge.
    addText(u"RH", u"Begins there", {edge - 2, 300, edge + 1500, 540});
    // The frame goes far over the edge, but its letters end before it.
    addText(u"RH", u"Stands before", {edge - 3000, 600, edge + 2000, 840});
    // The letters themselves cross the edge, so both sheets need them.
    addText(u"RH", u"Has no room there", {edge - 500, 900, edge + 2000, 1140});
    for (VXExportFormatType type : {vxEFTExactRichText, vxEFTEditableRichText, vxEFTHTML40}) {
        const std::string document = withoutSubstitutes(exportAs(type, "out"));
        EXPECT_EQ(countOf(document, "Ends there"), 1U) << type;
        EXPECT_EQ(countOf(document, "Begins there"), 1U) << type;
        EXPECT_EQ(countOf(document, "Stands before"), 1U) << type;
        EXPECT_EQ(countOf(document, "Has no room there"), 2U) << type;
    }
    exportAs(vxEFTPortableDocFormat, "out.pdf");
    EXPECT_EQ(countOf(outputOf("pdftotext " + folder / "out.pdf" + " -"), "Ends there"), 1U);
}

TEST_F(Rtf, eachFormatFollowsItsOwnPageRange)
{
    // The first range holds for the exact and the editable form alike, the second for the form for
    // Word. Each page has one customer, so page 2 is that of "Bode" and page 3 that of "Cruz".
    for (auto [prefix, page] : {std::pair {KTString(u"RTF"), 2}, {KTString(u"WORDW"), 3}}) {
        options.put(prefix + u"ExportAllPages", false);
        options.put(prefix + u"FirstPageNumber", page);
        options.put(prefix + u"LastPageNumber", page);
    }
    for (auto [type, customer] :
        {std::pair {vxEFTExactRichText, "Bode"}, {vxEFTEditableRichText, "Bode"}, {vxEFTWordForWindows, "Cruz"}}) {
        const std::string rtf = withoutSubstitutes(exportAs(type, "out.rtf"));
        EXPECT_THAT(rtf, HasSubstr(customer)) << type;
        // The sum shows that no other customer's page came along.
        EXPECT_EQ(countOf(rtf, "Ames") + countOf(rtf, "Bode") + countOf(rtf, "Cruz"), 1U) << type;
    }
}

// A reader may add lines to a full page. "DRAFT" belongs behind them, too, but the banner of another page doesn't.
TEST_F(Rtf, aBannerIsNotRepeatedWhenItsPageRunsOver)
{
    section(u"RH").put(u"Suppress", true); // or the mark of the first page has another place
    addPicture(u"PH", {0, 0, 7000, 600});
    addText(u"PH", u"Summer fair", {100, 100, 2000, 400});
    const Late behind = report(u"Areas")[u"PH"](u"Sections")(u"Add");
    behind(u"AddTextObject", u"DRAFT", 2000, 1000);
    behind.put(u"UnderlaySection", true);
    const std::string rtf = withoutSubstitutes(exportAs(vxEFTEditableRichText, "out.rtf"));
    std::vector<std::string> headers;
    // Collects the text of each header, from its opening brace to the closing ones.
    for (std::size_t at = rtf.find("{\\header"); at != rtf.npos; at = rtf.find("{\\header", at + 1))
        headers.push_back(rtf.substr(at, rtf.find("}}}\\par\n}", at) - at));
    // Of each page, which begins a section, and of those that it runs over to
    ASSERT_EQ(headers.size(), 2U);
    EXPECT_THAT(headers[0], AllOf(HasSubstr("\\headerf"), HasSubstr("\\pict"), HasSubstr("DRAFT")));
    EXPECT_THAT(headers[1], AllOf(Not(HasSubstr("\\pict")), HasSubstr("DRAFT")));
    // Each page is a section with a first page of its own. Sections without headers take over
    // those of the section before, so two are enough for three pages.
    EXPECT_EQ(countOf(rtf, "\\titlepg"), 3U);
}

using RtfExact = RtfPage;

TEST_F(RtfExact, theExactFormKeepsTheShadowAtTheEdgeOfASubreport)
{
    const Late framed =
        addSubreport(page, 0, 0, 3000)(u"OpenSubreport")(u"Sections")[u"RH"](u"AddTextObject", u"framed", 0, 0);
    // The text is as wide as the subreport, so the right part of its shadow, 3000..3060, lies
    // wholly outside.
    framed.put(u"Width", 3000);
    framed.put(u"HasDropShadow", true);
    EXPECT_EQ(
        findMissing("colour 000000 3000..3060 x 100..320; colour 000000 60..3060 x 260..320", vxEFTExactRichText), "");
}

TEST_F(RtfExact, theExactFormKeepsLinesCornersAndSpacing)
{
    const struct {
        const char16_t* side;
        VXLineStyle style;
        const char* shown;
    } cases[] = {
        {u"TopLineStyle", vxLSDashLine, "line 100..3100 x 60 dashed"},
        {u"LeftLineStyle", vxLSDotLine, "line 60 x 100..700 dotted"},
        {u"BottomLineStyle", vxLSDoubleLine, "line 100..3100 x 730 double"},
    };
    for (const auto& [side, style, shown] : cases) {
        const Late object = addText(u"one\ntwo", {100, 100, 3100, 700});
        object.put(side, +style);
        EXPECT_EQ(findMissing(shown, vxEFTExactRichText), "");
        // Otherwise the next text would lie over this one.
        page(u"DeleteObject", object);
    }
    addText(u"one\ntwo", {100, 100, 3100, 700}).put(u"CharacterSpacing", 300); // in the middle of cells
    // Each letter has a cell of 300. The "o" leaves 189 of it free, and half of that, 94, goes
    // before the first letter as an indent. The last letter gets no space after it.
    EXPECT_THAT(exportAs(vxEFTExactRichText, "out.rtf"), ContainsRegex("li94[^\n]*expndtw189 on.expndtw0 e"));
}

TEST_F(RtfExact, theExactFormBreaksTheSidesBetweenRoundCorners)
{
    const Late box = addBox({100, 100, 3100, 700});
    box.put(u"LineStyle", +vxLSDashLine);
    // An ellipse 200 wide and high takes 100 from each end of a side: 100 + 100 = 200 and 3100 -
    // 100 = 3000 across, 200 and 600 down.
    box.put(u"CornerEllipseWidth", 200);
    box.put(u"CornerEllipseHeight", 200);
    EXPECT_EQ(findMissing("line 200..3000 x 100 dashed; line 200..3000 x 700 dashed; line 100 x 200..600 dashed; line "
                          "3100 x 200..600 dashed",
                  vxEFTExactRichText),
        "");
}

TEST_F(RtfExact, theExactFormDrawsEllipses)
{
    const Late box = addBox({100, 100, 3100, 700});
    // The corners are as large as the box, 3000 by 600, so no straight side is left between them.
    box.put(u"CornerEllipseWidth", 3000);
    box.put(u"CornerEllipseHeight", 600);
    EXPECT_THAT(exportAs(vxEFTExactRichText, "out.rtf"), HasSubstr("(1490,0);"));
}

TEST_F(RtfExact, theExactFormKeepsTheLineAtTheEndOfASubreport)
{
    const Late frame = addSubreport(page, 0, 0, 3000);
    const Late inner = frame(u"OpenSubreport")(u"Sections")[u"RH"];
    inner.put(u"Height", 600);
    frame.put(u"Height", 600);
    // The line lies just on the lower edge of the section, where 600 is also the height, and must
    // not be cut off with what lies beyond.
    inner(u"AddLineObject", 0, 600, 2000, 600);
    EXPECT_EQ(findMissing("line 0..2000 x 640", vxEFTExactRichText), "");
}

} // namespace

/*
 * Checks the backgrounds of the editable RTF export: whether coloured sections, boxes and texts
 * keep their colour, their extent and their neighbours. The tests add objects to section GF2
 * through page, to a subreport in it, or to other sections that they switch on. Then findMissing
 * exports the report anew and names the expected things that the first page lacks, so an empty
 * string means success. Objects stay in the report between calls, which lets a test change one
 * property or add one object and ask again. Places are in twips from the upper left corner of the
 * page, so the heights of sections printed above GF2 count too.
 */
#include "RtfPage.h"

namespace {

using RtfColours = RtfPage;

TEST_F(RtfColours, theEditableFormKeepsColouredBandsAndBoxesToTick)
{
    page.put(u"Height", 500);
    page.put(u"BackColor", 0x704020);
    addText(u"We are coming", {400, 100, 3000, 340});
    EXPECT_EQ(findMissing("colour 704020 0..11520 x 0..500; 'We are coming' 400.. x 100"), "");
    // The frame lies 40 twips outside the text, from 100 - 40 = 60 to 340 + 40 = 380. At the left
    // edge there is no room for that, so it begins at 0 and is still 240 + 2 * 40 = 320 wide.
    putFrame(addText(u"", {0, 100, 240, 340}));
    EXPECT_EQ(findMissing("colour 704020 0..11520 x 0..500; frame 0..320 x 60..380; 'We are coming' 400.. x 100"), "");
}

TEST_F(RtfColours, fieldsWithoutLettersKeepTheirColour)
{
    // The formula prints a single blank, so the field has a place and a colour but no letters that
    // could carry them.
    report(u"FormulaFields")(u"Add", u"Blank", u"' '");
    const Late bar = page(u"AddFieldObject", u"{@Blank}", 3000, 100);
    bar.put(u"CanGrow", false);
    bar.put(u"Width", 2000);
    bar.put(u"Height", 240);
    bar.put(u"BackColor", 0xFFFFFF); // as the paper
    EXPECT_EQ(findMissing("no colour"), "");
    bar.put(u"BackColor", 0x00A0E0);
    EXPECT_EQ(findMissing("colour 00A0E0 3000..5000 x 100..340"), "");
    // The text lies wholly on the coloured field. The colour must still reach from 3000 to 3000 +
    // 2000, and neither shrink to the letters nor stop beside them.
    addText(u"5 %", {3100, 100, 3700, 340});
    EXPECT_EQ(findMissing("colour 00A0E0 3000..5000 x 100..340; '5 %' 3100.. x 100"), "");
}

TEST_F(RtfColours, justifiedLinesEndWithTheirColour)
{
    const Late notice = addText(longText, {0, 0, 3000, 700});
    // A justified line is stretched to both edges, so its words are expected at 0..3000, with both
    // ends. The colour has to fill the same width and the whole height of 700.
    notice.put(u"HorAlignment", +vxJustified);
    notice.put(u"BackColor", 0xD0F0FF);
    EXPECT_EQ(findMissing("colour D0F0FF 0..3000 x 0..700; 'Goods remain' 0..3000 x 0"), "");
}

// White letters on a white cell would be lost.
TEST_F(RtfColours, theColouredHeadingInAFrameKeepsItsColour)
{
    const Late subreport = page(u"AddSubreportObject", u"Recipient", 0, 0);
    const Late heading = subreport(u"OpenSubreport")(u"Sections")[u"RH"];
    heading(u"AddTextObject", u"Ship to", 100, 60).put(u"TextColor", 0xFFFFFF);
    heading.put(u"BackColor", 0x332211);
    // The footer gets no colour, so 'on white' shows that the colour of the heading ends with its
    // section.
    subreport(u"OpenSubreport")(u"Sections")[u"RF"](u"AddTextObject", u"Bristol", 100, 60);
    EXPECT_EQ(findMissing("'Ship to' on 332211 100.. x 60; 'Bristol' on white 100.."), "");
}

TEST_F(RtfColours, textsBesideAColouredSubreportHaveNoneOfItsColours)
{
    const Late subreport = addSubreport(page, 0, 0, 3000);
    const Late heading = subreport(u"OpenSubreport")(u"Sections")[u"RH"];
    heading(u"AddTextObject", u"Ship to", 100, 60).put(u"TextColor", 0xFFFFFF);
    heading.put(u"BackColor", 0x332211);
    subreport(u"OpenSubreport")(u"Sections")[u"RF"](u"AddTextObject", u"Bristol", 100, 60);
    // The text is 2000 wide and never overlaps the subreport: it is either at 0..2000 beside
    // 4000..7000, or at 5000..7000 beside 1000..4000. It begins at the top or level with 'Ship
    // to', and has one line, four or none.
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
        const Late beside = addText(text, {left, top, left + 2000, top + 1000});
        subreport.put(u"Left", leftOfSubreport);
        // The coloured rectangle keeps its width of 3000 and its height of 600, although the text
        // beside it is 1000 high.
        const std::string colour = "colour 332211 " + at({leftOfSubreport, 40, leftOfSubreport + 3000, 640});
        // An empty text has no letters to look for, so that case asks for the things of the
        // subreport alone.
        const std::string harbour = *text ? "; 'Harbour' on white " + at(left, top) : "";
        EXPECT_EQ(findMissing(colour + "; 'Ship to' on 332211; 'Bristol' on white" + harbour), "");
        page(u"DeleteObject", beside);
    }
}

// Paragraphs and rows are only as high as their texts.
TEST_F(RtfColours, colouredSectionsAreAsHighAsOnThePage)
{
    const Late subreport = page(u"AddSubreportObject", u"Recipient", 0, 0);
    const Late heading = subreport(u"OpenSubreport")(u"Sections")[u"RH"];
    const Late text = heading(u"AddTextObject", u"Ship to", 100, 60);
    text.put(u"Width", 3000);
    // The middle of the centred text is 100 + 3000 / 2 = 1600, the place that ~1600 names.
    text.put(u"HorAlignment", +vxHorCenterAlign);
    heading.put(u"Height", 500);
    heading.put(u"BackColor", 0xF0E0D0);
    heading(u"AddLineObject", 100, 300, 3000, 300);
    const Late end = subreport(u"OpenSubreport")(u"Sections")[u"RF"];
    end(u"AddTextObject", u"Bristol", 100, 60);
    const std::string shown =
        "colour F0E0D0 0..8660 x 0..500; 'Ship to' ~1600 x 60; line 100..3000 x 300; 'Bristol' 100.. x 780";
    EXPECT_EQ(findMissing(shown), "");
    // 'Bristol' is at 780, 60 below the top of the footer, which therefore begins at 720. A line
    // that reaches 300 into the footer ends at 1020.
    heading(u"AddLineObject", 4000, 0, 4000, 300, end); // between two cells
    EXPECT_EQ(findMissing(shown + "; line 4000 x 0..1020"), "");

    // Now the section itself has the colour, and the stamp on it has another one. The frame stands
    // 40 outside the stamp: 200 - 40 = 160 and 3000 + 40 = 3040 across, 160 and 440 + 40 = 480
    // down.
    subreport.put(u"Suppress", true);
    page.put(u"Height", 900);
    page.put(u"BackColor", 0xF0E0D0);
    const Late stamp = addText(u"Paid", {200, 200, 3000, 440});
    putFrame(stamp);
    stamp.put(u"BackColor", 0xC0C0FF);
    EXPECT_EQ(
        findMissing("colour F0E0D0 0..11520 x 0..900; 'Paid' on C0C0FF 200.. x 200; frame 160..3040 x 160..480"), "");
}

TEST_F(RtfColours, aColouredStripWithALogoIsAsHighAsOnThePage)
{
    const Late strip = addBox({0, 0, page(u"Width").number(), 1080});
    strip.put(u"FillColor", 0xF0E0D0);
    strip.put(u"LineStyle", +vxLSNoLine);
    // The picture begins at the edge of the section, where its frame has no room, so it moves 40
    // to the right: the frame is 0..780 and the picture 40..740. The strip goes on below both,
    // down to 1080.
    putFrame(addPicture({0, 140, 700, 800}));
    EXPECT_EQ(findMissing("colour F0E0D0 0..11520 x 0..1080; picture 40..740 x 140..800; frame 0..780 x 100..840"), "");
}

TEST_F(RtfColours, aStripMayBeAHairWiderThanThePage)
{
    const Late strip = addBox({0, 0, page(u"Width").number() + 2, 700});
    strip.put(u"FillColor", 0xF0E0D0);
    strip.put(u"LineStyle", +vxLSNoLine);
    addText(u"Title", {200, 200, 3000, 500});
    EXPECT_EQ(findMissing("colour F0E0D0 0..11520 x 0..700; 'Title' 200.. x 200"), "");
}

TEST_F(RtfColours, aColouredSectionWithoutObjectsIsAStrip)
{
    page.put(u"Height", 90);
    page.put(u"BackColor", 0x0090F0);
    EXPECT_EQ(findMissing("colour 0090F0 0..11520 x 0..90"), "");
}

TEST_F(RtfColours, aColouredStripInASubreportIsDrawn)
{
    const Late frame = page(u"AddSubreportObject", u"Inner", 0, 1300);
    const Late strip = frame(u"OpenSubreport")(u"Sections")[u"RH"];
    // The frame begins at 1300 and is 300 high, but only the strip of 100 in it has a colour,
    // which therefore has to end at 1400.
    frame.put(u"Height", 300);
    strip.put(u"Height", 100);
    strip.put(u"BackColor", 0x0000FF);
    EXPECT_EQ(findMissing("colour 0000FF 0..8660 x 1300..1400"), "");
}

TEST_F(RtfColours, aColouredSectionWithNothingButLinesKeepsThemAndItsColour)
{
    const Late frame = addSubreport(page, 0, 0, 9000);
    // The same steps run in the heading of a subreport and then in GF2 itself. The heading begins
    // 40 below the top of the page, so its line at 500 shows at 540 and its colour ends at 940.
    const struct {
        Late strip;
        const char *colour, *line, *beside;
    } cases[] = {
        {frame(u"OpenSubreport")(u"Sections")[u"RH"], "colour 0090F0 0..9000 x 40..940", "; line 100..3000 x 540",
            "; line 4000..7000 x 540"},
        {page, "colour 0090F0 0..11520 x 0..900", "; line 100..3000 x 500", "; line 4000..7000 x 500"},
    };
    for (const auto& [strip, colour, line, beside] : cases) {
        strip.put(u"Height", 900);
        strip.put(u"BackColor", 0x0090F0);
        strip(u"AddLineObject", 100, 500, 3000, 500);
        EXPECT_EQ(findMissing(std::string(colour) + line), "");
        strip(u"AddLineObject", 4000, 500, 7000, 500);
        EXPECT_EQ(findMissing(std::string(colour) + line + beside), "");
        // The first case is done with the subreport, and the second one needs GF2 without it.
        frame.put(u"Suppress", true);
    }
}

TEST_F(RtfColours, theColourOfASectionInASubreportGoesOnBesideALine)
{
    const Late heading = addSubreport(page, 0, 0, page(u"Width").number())(u"OpenSubreport")(u"Sections")[u"RH"];
    heading.put(u"Height", 500);
    heading.put(u"BackColor", 0x0090F0);
    heading(u"AddTextObject", u"Harbour", 0, 0);
    // The line ends at 3000, but the colour must go on beside it up to 11520 and below it down to
    // 40 + 500 = 540.
    heading(u"AddLineObject", 0, 400, 3000, 400);
    EXPECT_EQ(findMissing("colour 0090F0 0..11520 x 40..540; 'Harbour' 0.. x 40; line 0..3000 x 440"), "");
}

TEST_F(RtfColours, theHeadingOfTheSecondListKeepsItsColouredBar)
{
    for (Twips top = 400; top < 1300; top += 300) { // A frame of the first list cuts a text of the second one.
        addBox({0, top, 2000, top + 300});
        addLine({1400, top, 1400, top + 300});
        addText(u"egg", {80, top + 40, 1300, top + 280});
        // The lists drift apart: for the tops 400, 700 and 1000, the second one has its texts at
        // 500, 875 and 1250. The text at 500 reaches down to 960, across the edge of the first
        // list's boxes at 700.
        addText(u"ham\nand", {3080, top + top / 4, 6000, top + top / 4 + 460});
    }
    const Late bar = addBox({3000, 0, 6000, 380});
    bar.put(u"FillColor", 0x800000);
    bar.put(u"LineStyle", +vxLSNoLine);
    addText(u"Heading", {3080, 60, 5900, 300}).put(u"TextColor", 0xFFFFFF);
    EXPECT_EQ(
        findMissing("colour 800000 3000..6000 x 0..380; 'Heading' 3080.. x 60; 'ham' 3080.. x 500; 'egg' 80.. x 440"),
        "");
}

TEST_F(RtfColours, theColourOfABoxBeginsLeftOfATextThatStandsAlone)
{
    const Late box = addBox({0, 0, 11520, 1200});
    box.put(u"FillColor", 0xF0E0D0);
    box.put(u"LineStyle", +vxLSNoLine);
    // The box begins 240 to the left of this text, and the text at its right ends 240 lower. The
    // colour is needed in both spaces, and below the last text down to 1200.
    addText(u"one line", {240, 160, 5840, 400});
    addText(u"right\ntwo", {6000, 160, 9600, 640}).put(u"HorAlignment", +vxRightAlign);
    addText(u"below", {240, 800, 9660, 1040});
    EXPECT_EQ(
        findMissing(
            "colour F0E0D0 0..11520 x 0..1200; 'one line' 240.. x 160; 'right' ..9600 x 160; 'below' 240.. x 800"),
        "");
}

TEST_F(RtfColours, theColourOfABoxGoesOnBesideTheLineBelowAFrame)
{
    const Late box = addBox({0, 0, 11520, 1200});
    box.put(u"FillColor", 0xF0E0D0);
    box.put(u"LineStyle", +vxLSNoLine);
    // The frame ends at 900 + 40 = 940 and the text beside it at 400, so the box has uneven space
    // left under them, all of which needs its colour.
    putFrame(addText(u"framed", {240, 160, 3000, 900}));
    addText(u"beside it", {4000, 160, 9600, 400});
    EXPECT_EQ(findMissing("colour F0E0D0 0..11520 x 0..1200; frame 200..3040 x 120..940; 'framed' 240.. x 160; 'beside "
                          "it' 4000.. x 160"),
        "");
}

// Its strip would lie over the outer frame.
TEST_F(RtfColours, theLineBelowAFrameInAColouredBoxLeavesTheBoxWhole)
{
    addBox({0, 0, 9000, 1200}).put(u"FillColor", 0xF0E0D0);
    addBox({200, 200, 8800, 1000});
    addText(u"framed", {240, 240, 3000, 500});
    EXPECT_EQ(findMissing("colour F0E0D0 0..9000 x 0..1200; frame 0..9000 x 0..1200; frame 200..8800 x 200..1000; "
                          "'framed' 240.. x 240"),
        "");
}

// The line isn't quite at the lower edge, so the next row begins a little above its section.
TEST_F(RtfColours, aRowBelowAThinSectionHasItsOwnColour)
{
    for (const char16_t* code : {u"GH2", u"D"})
        section(code).put(u"Suppress", false);
    // These lines run from GH2 into GF2, across the thin section that is put between them below.
    for (const Twips left : {4000, 9000})
        section(u"GH2")(u"AddLineObject", left, 0, left, 200, page);
    const Late thin = report(u"Areas")[u"D"](u"Sections")(u"Add");
    thin(u"AddLineObject", 0, 10, 9000, 10);
    thin.put(u"Height", 80);
    addText(u"Total", {0, 20, 3000, 260});
    // At first only the thin section has a colour, and 'Total' right below it must stay on white.
    // Later GF2 gets a colour of its own, which the text must show instead of its neighbour's.
    thin.put(u"BackColor", 0xF0E0D0);
    EXPECT_EQ(findMissing("'Total' on white"), "");
    page.put(u"BackColor", 0xA0E0D0);
    EXPECT_EQ(findMissing("'Total' on A0E0D0"), "");
}

// Its colour may go on in a thin section, where the lines end.
TEST_F(RtfColours, aColouredRowInASubreportKeepsTheLinesBetweenItsColumns)
{
    const Late subreport = addSubreport(page, 0, 0, 3000)(u"OpenSubreport");
    for (const char16_t* code : {u"RH", u"RF"}) {
        const Late row = subreport(u"Sections")[code];
        const Late end = subreport(u"Areas")[code](u"Sections")(u"Add");
        row.put(u"Height", 330);
        end.put(u"Height", 80);
        row(u"AddTextObject", code, 100, 50).put(u"Width", 1000);
        row(u"AddTextObject", u"by train", 1600, 50).put(u"Width", 1000);
        // The box and the line begin in the row and end 80 into the section below it, so they are
        // 330 + 80 = 410 high: 40..450 in the header and 670..1080 in the footer.
        row(u"AddBoxObject", 0, 0, 3000, 80, end);
        row(u"AddLineObject", 1500, 0, 1500, 80, end);
        for (const Late& part : {row, end})
            part.put(u"BackColor", 0xF0E0D0);
    }
    EXPECT_EQ(findMissing("colour F0E0D0 0..3000 x 40..450; frame 0..3000 x 40..450; line 1500 x 40..450; 'RH' 100.. x "
                          "90; 'by train' 1600.. x 90; colour F0E0D0 0..3000 x 670..1080; frame 0..3000 x 670..1080; "
                          "line 1500 x 670..1080; 'RF' 100.. x 720; 'by train' 1600.. x 720"),
        "");
}

TEST_F(RtfColours, aBoxOnAColouredRowInASubreportLeavesTheRowWhole)
{
    const Late row = addSubreport(page, 0, 0, 6000)(u"OpenSubreport")(u"Sections")[u"RH"];
    row.put(u"Height", 500);
    row.put(u"BackColor", 0xF0E0D0);
    row(u"AddTextObject", u"by train", 100, 100).put(u"Width", 1000);
    row(u"AddBoxObject", 4000, 50, 4800, 450);
    EXPECT_EQ(findMissing("colour F0E0D0 0..6000 x 40..540; 'by train' 100.. x 140; frame 4000..4800 x 90..490"), "");
}

// The frame of the subreport reaches beyond the table at both sides.
TEST_F(RtfColours, aColouredTableInAWiderSubreportIsWhole)
{
    const Late row = addSubreport(page, 0, 0, 6000)(u"OpenSubreport")(u"Sections")[u"RH"];
    row.put(u"Height", 800);
    // Two boxes of one colour touch at 400, and a line at 2500 divides them. The colour must keep
    // to 1000..4000, though the subreport reaches from 0 to 6000.
    for (const Twips top : {0, 400}) {
        row(u"AddBoxObject", 1000, top, 4000, top + 400).put(u"FillColor", 0x402010);
        row(u"AddTextObject", u"by train", 2600, top + 100).put(u"TextColor", 0xFFFFFF);
    }
    row(u"AddLineObject", 2500, 0, 2500, 800);
    EXPECT_EQ(findMissing("colour 402010 1000..4000 x 40..840; line 2500 x 40..840; line 1000..4000 x 440; 'by train' "
                          "2600.. x 140; 'by train' 2600.. x 540"),
        "");
}

TEST_F(RtfColours, aLineALittleBelowAColouredRowOfASubreportKeepsItsPlace)
{
    const Late subreport = addSubreport(page, 0, 0, 3000)(u"OpenSubreport");
    const Late row = subreport(u"Sections")[u"RH"];
    const Late end = subreport(u"Areas")[u"RH"](u"Sections")(u"Add");
    row.put(u"Height", 330);
    row.put(u"BackColor", 0xF0E0D0);
    end.put(u"Height", 80);
    row(u"AddTextObject", u"by train", 1600, 50).put(u"Width", 1000);
    // Both this line and the next one reach 60 into the section below the row, which is 40 + 330 +
    // 60 = 430 on the page.
    row(u"AddLineObject", 1500, 0, 1500, 60, end);
    end(u"AddLineObject", 0, 60, 3000, 60);
    EXPECT_EQ(
        findMissing("colour F0E0D0 0..3000 x 40..400; line 1500 x 40..430; line 0..3000 x 430; 'by train' 1600.. x 90"),
        "");
}

// The line is a hair above the lower edge of its section, whose colour may differ.
TEST_F(RtfColours, lightTextsKeepTheColourOfTheBoxBehindThem)
{
    addBox({0, 0, 5000, 600}).put(u"FillColor", 0x800000);
    addText(u"Heading", {100, 100, 4000, 400}).put(u"TextColor", 0xFFFFFF);
    addBox({6000, 0, 9000, 600}).put(u"FillColor", 0x008000);
    addText(u"Total", {6100, 100, 8000, 400}).put(u"TextColor", 0xFFFFFF);
    EXPECT_EQ(findMissing("colour 800000 0..5000 x 0..600; colour 008000 6000..9000 x 0..600; 'Heading' 100.. x 100; "
                          "'Total' 6100.. x 100"),
        "");
}

// The texts of the upper line are too close for tabs.
TEST_F(RtfColours, everyLineOfAColouredSectionIsColouredToItsEnds)
{
    page.put(u"Height", 900);
    page.put(u"BackColor", 0xF8F0E0);
    addText(u"Direct debit", {0, 0, 1000, 240});
    addText(u"Severn", {1020, 0, 3000, 240});
    // Nothing stands to the left of this text below 'Direct debit', yet the colour has to begin at
    // 0 there too.
    addText(longText, {1020, 240, 5000, 900});
    EXPECT_EQ(findMissing("colour F8F0E0 0..11520 x 0..900; 'Severn' 1020.. x 0; 'Goods remain' 1020.. x 240"), "");
}

TEST_F(RtfColours, aColouredTextInAColouredSectionKeepsItsColour)
{
    page.put(u"Height", 280);
    page.put(u"BackColor", 0xF8F0E0);
    const Late stamp = addText(u"Paid", {0, 0, 1000, 240});
    stamp.put(u"BackColor", 0x800000);
    const Late date = addText(u"May 5", {3000, 0, 5000, 240});
    EXPECT_EQ(findMissing("colour 800000 0..1000 x 0..240; 'Paid' on 800000; 'May 5' on F8F0E0 3000.. x 0"), "");
    // Without the date, the stamp is alone in its row. Its own colour must still end at 1000,
    // where that of the section takes over.
    date.put(u"Suppress", true);
    EXPECT_EQ(findMissing("colour 800000 0..1000 x 0..240; 'Paid' on 800000; colour F8F0E0 1000..11520 x 0..280"), "");
}

TEST_F(RtfColours, aColouredTextIsLevelWithTheOthersOfItsSection)
{
    page.put(u"BackColor", 0xF8F0E0);
    addText(u"Paid", {0, 60, 1000, 300});
    const Late late = addText(u"late", {3000, 60, 5000, 300});
    late.put(u"BackColor", 0x800000);
    EXPECT_EQ(findMissing("'Paid' 0.. x 60; 'late' on 800000 3000.. x 60"), "");
    // The border lies 40 below the text, at 300 + 40 = 340, and must not move 'late' off the level
    // of 'Paid'.
    late.put(u"BottomLineStyle", +vxLSSingleLine);
    EXPECT_EQ(findMissing("'Paid' 0.. x 60; 'late' on 800000 3000.. x 60; line 3000..5000 x 340"), "");
}

TEST_F(RtfColours, aColouredBlankIsAsHighAsOnThePage)
{
    addText(u"label", {0, 0, 3000, 260});
    // 'label' begins 20 higher and ends 40 lower than the blank, whose colour must not take the
    // height of the row.
    addText(u" ", {5000, 20, 5200, 220}).put(u"BackColor", 0xF0E0D0);
    EXPECT_EQ(findMissing("'label' 0.. x 0; colour F0E0D0 5000..5200 x 20..220"), "");
}

// A cell would hide a part of the picture or of the box, and is often higher than the colour of the text.
TEST_F(RtfColours, aColouredTextOnAPictureOrOnTheEdgeOfABoxHasItsColourThere)
{
    page.put(u"Height", 2400);
    addPicture({0, 0, 2000, 1500});
    addText(u"Sold", {1500, 1000, 2500, 1300}).put(u"BackColor", 0x10A010);
    addBox({4000, 300, 8000, 2000}).put(u"FillColor", 0xE0F0E0);
    // This text covers the upper right corner of the box, so the upper line of the box is expected
    // only up to 7500.
    addText(u"New", {7500, 100, 8500, 400}).put(u"BackColor", 0x20B020);
    EXPECT_EQ(findMissing("picture 0..2000 x 0..1500; colour 10A010 1500..2500 x 1000..1300; 'Sold' 1500.. x 1000; "
                          "colour 20B020 7500..8500 x 100..400; 'New' 7500.. x 100; line 4000 x 300..2000; line "
                          "4000..7500 x 300; line 4000..8000 x 2000"),
        "");
}

TEST_F(RtfColours, aBoxBehindTheTextsColoursNoCell)
{
    addBox({0, 0, 5000, 600}).put(u"FillColor", 0x10A010);
    addText(u"Heading", {100, 100, 2000, 400}).put(u"TextColor", 0xFFFFFF);
    EXPECT_EQ(findMissing("colour 10A010 0..5000 x 0..600; 'Heading' 100.. x 100"), "");
    addText(u"A text across the edge of the box", {4000, 100, 8000, 400});
    EXPECT_EQ(findMissing("colour 10A010 0..5000 x 0..600; 'Heading' 100.. x 100; 'A text' 4000.. x 100"), "");
}

// Also if the bar is the smaller of both
TEST_F(RtfColours, aDotOnAThinBarLiesOverIt)
{
    // The bar covers 70 * 600 = 42,000 square twips and the dot 270 * 270 = 72,900. Drawing the
    // larger shape first would therefore put the bar over the dot.
    addBox({3000, 0, 3070, 600}).put(u"FillColor", 0x10A010);
    addBox({2900, 100, 3170, 370}).put(u"FillColor", 0x20B020);
    addText(u"Departure", {3400, 100, 6000, 400});
    EXPECT_EQ(findMissing("colour 20B020 2900..3170 x 100..370; 'Departure' 3400.. x 100"), "");
}

TEST_F(RtfColours, aPriceStaysOnItsPhotoInEachColumn)
{
    // The new sale is in Lima too, the town that the fixture selects, so it prints and fills the
    // second column.
    shop.run("insert into sales values ('Cruz', 'Lima', 'two', 2)");
    const Late details = section(u"D");
    details.put(u"Suppress", false);
    details.put(u"Height", 2000);
    details(u"ReportObjects")[2].put(u"Left", 1500);
    details(u"AddBoxObject", 2200, 300, 2270, 800).put(u"FillColor", 0x20B020);
    details(u"AddBoxObject", 2100, 400, 2370, 670).put(u"FillColor", 0x30C030);
    addPicture(u"D", {0, 400, 1500, 1600});
    addText(u"D", u"Sold", {1000, 1000, 2000, 1300}).put(u"BackColor", 0x10A010);
    printInColumns(details);
    for (const Twips left : {0, 3000}) {
        EXPECT_EQ(findMissing("picture " + at({left, 400, left + 1500, 1600}) + "; colour 10A010 "
                      + at({left + 1000, 1000, left + 2000, 1300}) + "; colour 30C030 "
                      + at({left + 2100, 400, left + 2370, 670})),
            "");
    }
}

} // namespace

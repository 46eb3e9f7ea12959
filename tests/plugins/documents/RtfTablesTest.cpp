/*
 * Checks that the editable RTF form keeps the layout of the page when freely placed texts, boxes,
 * lines, pictures and cross-tabs become table rows, cells and paragraphs. The tests put objects
 * into GF2 through page, or into other sections that they switch on, and compare the result of
 * findMissing with an empty string. Where objects come from a loop, the expected places are often
 * put together in the same loop from the same numbers. Two tests judge the file itself instead:
 * one looks for the place where a long table is cut, the other limits the size of the output.
 * Later steps of a test build on the objects of earlier ones unless it deletes them.
 */
#include "RtfPage.h"

namespace {

using RtfTables = RtfPage;

// A cell is as high as its row, while the box may be a little lower than the text beside it.
TEST_F(RtfTables, lowBoxesSideBySideAreOneRow)
{
    // The boxes touch at 1000 and 2000 and hold no text, so nothing but their own height of 80 or
    // 120 may decide how high the row is. They are deleted after each round, because the next one
    // uses the same places.
    for (const Twips height : {80, 120}) {
        std::vector<Late> boxes;
        std::string shown;
        for (const Twips left : {0, 1000, 2000}) {
            boxes.push_back(addBox({left, 1300, left + 1000, 1300 + height}));
            shown += "frame " + at({left, 1300, left + 1000, 1300 + height}) + "; ";
        }
        EXPECT_EQ(findMissing(shown), "") << height;
        for (const Late& box : boxes)
            page(u"DeleteObject", box);
    }
}

TEST_F(RtfTables, boxesToTickAreAsHighAsOnThePage)
{
    addText(u"We are coming", {400, 1300, 3000, 1580});
    for (const char16_t* mark : {u"", u"X"}) {
        for (const Twips lower : {0, 120}) {
            // With lower = 120 the box begins at 1420, within the height of the label, and ends at
            // 1700, below the label's end at 1580. It has to keep its height of 280 either way,
            // ticked or not.
            const Late box = addBox({0, 1300 + lower, 240, 1580 + lower});
            const Late tick = addText(mark, {20, 1320 + lower, 220, 1560 + lower});
            EXPECT_EQ(
                findMissing("'We are coming' 400.. x 1300; frame " + at({0, 1300 + lower, 240, 1580 + lower})), "");
            page(u"DeleteObject", box);
            page(u"DeleteObject", tick);
        }
    }
}

TEST_F(RtfTables, aBoxIsSeenWhenTheTextsOnItAndBesideItBeginALittleHigher)
{
    addText(u"I would like to", {0, 300, 4000, 530});
    addBox({0, 700, 200, 900});
    // The X isn't inside the box: it begins 40 above it and reaches 20 beyond its right edge and
    // 10 below it. Nevertheless the box must keep its own edges.
    addText(u"X", {0, 660, 220, 910});
    addText(u"row on Tuesdays", {360, 680, 5000, 910});
    EXPECT_EQ(findMissing("frame 0..200 x 700..900; 'row on Tuesdays' 360.. x 680"), "");
}

TEST_F(RtfTables, aTitleOnTheLineOfAFrameHidesThatPartOfIt)
{
    addBox({0, 200, 9000, 1000});
    // The title reaches from 80 to 320 and so lies across the upper line at 200. Its white
    // background hides the line from 300 to 1500, which leaves the two pieces at its sides.
    addText(u"Customer", {300, 80, 1500, 320}).put(u"BackColor", 0xFFFFFF);
    EXPECT_EQ(findMissing("line 0..300 x 200; line 1500..9000 x 200; 'Customer' 300.. x 80"), "");
}

TEST_F(RtfTables, aSquareOnAVerticalLineIsNoHigherThanOnThePage)
{
    addLine({1000, 0, 1000, 800});
    // The square is centred on the line, as (940 + 1060) / 2 = 1000, and is 120 high, half as high
    // as the text beside it. The height of that text must not stretch it.
    addBox({940, 160, 1060, 280}).put(u"FillColor", 0x404040);
    addText(u"1987", {200, 100, 800, 340});
    EXPECT_EQ(findMissing("colour 404040 940..1060 x 160..280; line 1000 x 0..800; '1987' 200.. x 100"), "");
}

// A box is a cell or a table within one. One that something crosses lies behind the page, whose breaks keep it there.
TEST_F(RtfTables, theEditableFormKeepsBoxes)
{
    page.put(u"Height", 2400);
    addBox({0, 100, 240, 340});
    addText(u"We are coming", {400, 100, 3000, 340});
    addBox({0, 500, 9000, 2000});
    addBox({200, 600, 440, 840});
    addText(u"by train", {600, 600, 3000, 840});
    addBox({4000, 600, 8000, 1900});
    addText(u"Guests", {4100, 700, 7000, 940});
    addText(u"Children", {4100, 1000, 7000, 1240});
    // 'by train' is expected at 610, 10 below its place in the section, and so is the upper edge
    // of the small box beside it. The lower edge of that box stays at 840.
    const std::string texts =
        "; 'We are coming' 400.. x 100; 'by train' 600.. x 610; 'Guests' 4100.. x 700; 'Children' 4100.. x 1000";
    const std::string frames =
        "frame 0..240 x 100..340; frame 0..9000 x 500..2000; frame 200..440 x 610..840; frame 4000..8000 x 600..1900";
    EXPECT_EQ(findMissing(frames + texts), "");
    // The legend reaches from 400 to 640, across the upper edge of the large box at 500. All the
    // frames and texts must stay where they were before it was added.
    addText(u"Legend", {1000, 400, 3000, 640});
    EXPECT_EQ(findMissing(frames + texts + "; 'Legend' 1000.. x 400"), "");
    // Without page breaks, the test asks only for the legend and its left edge.
    options.put(u"ExportPageBreaks", false);
    EXPECT_EQ(findMissing("'Legend' 1000.."), "");
}

TEST_F(RtfTables, aStampInTwoFramesIsNoHigherThanOnThePage)
{
    page.put(u"Height", 2400);
    addBox({0, 0, 9000, 2300});
    addBox({100, 100, 8900, 2200});
    addText(u"1\n2\n3\n4\n5\n6\n7\n8", {150, 150, 400, 2100});
    addText(u"Certificate of the origin of this globe", {600, 150, 6000, 390});
    addText(u"1\n2\n3\n4\n5", {600, 500, 2000, 1800});
    // The stamp stands among texts that are 1950 and 1300 high. Its frame must be only as high as
    // its own text and the 40 on each side: 300 + 2 * 40 = 380, from 460 to 840.
    putFrame(addText(u"GENUINE", {3000, 500, 5000, 800}));
    EXPECT_EQ(findMissing("frame 2960..5040 x 460..840; 'GENUINE' 3000.. x 500; frame 0..9000 x 0..2300"), "");
}

TEST_F(RtfTables, framesALittleApartStayApart)
{
    section(u"GF1").put(u"Suppress", false);
    for (const char16_t* code : {u"GF2", u"GF1"}) {
        section(code).put(u"Height", 1000);
        // The box ends 80 above the end of its section, so there is white space from 920 to 1000
        // between the two frames. Rows that filled the whole section would close it.
        section(code)(u"AddBoxObject", 0, 0, 9000, 920);
        section(code)(u"AddLineObject", 4000, 0, 4000, 920);
        addText(code, u"Framed", {100, 100, 3000, 340});
    }
    EXPECT_EQ(findMissing("line 0 x 0..920; line 4000 x 0..920; line 0..9000 x 920; "
                          "line 0 x 1000..1920; line 4000 x 1000..1920; line 0..9000 x 1000; 'Framed' 100.. x 1100"),
        "");
}

// As between the articles of a catalogue.
TEST_F(RtfTables, aLineALittleBelowAnUprightOneIsKept)
{
    page.put(u"Height", 1200);
    addText(u"Kettle", {100, 100, 3000, 340});
    addLine({4000, 0, 4000, 900});
    // The upright line ends at 900, and 80 twips of white space follow. It must not be drawn on to
    // this line, nor this line be moved up to its end.
    addLine({0, 980, 9000, 980});
    EXPECT_EQ(findMissing("line 4000 x 0..900; line 0..9000 x 980; 'Kettle' 100.. x 100"), "");
}

// As in a pedigree. In tables of their own, neighbours would have two lines between them.
TEST_F(RtfTables, boxesThatTouchAreOneTable)
{
    page.put(u"Height", 2400);
    // The foal's box is as high as those of the sire and the dam together, 800 + 800, and the
    // breeder's is as wide as both columns. One table for all of them needs cells that go through
    // several rows and several columns.
    const struct {
        const char* name;
        TwipRect place;
    } boxes[] = {{"foal", {0, 0, 3000, 1600}}, {"sire", {3000, 0, 6000, 800}}, {"dam", {3000, 800, 6000, 1600}},
        {"breeder", {0, 1600, 6000, 2000}}};
    std::string shown;
    for (const auto& [name, place] : boxes) {
        addBox(place);
        addText(KTString::fromUtf8(name), {place.left + 100, place.top + 100, place.right - 100, place.top + 340});
        shown += "frame " + at(place) + "; '" + name + "' " + at(place.left + 100, place.top + 100) + "; ";
    }
    EXPECT_EQ(findMissing(shown), "");
}

// A title on a colour, or in a frame, that an empty text draws
TEST_F(RtfTables, aBoxInTheCornerOfAnotherOneSharesItsLines)
{
    // Both boxes have the same upper left corner and the same height, so only the right edge of
    // the smaller one, at 3000, is a line of its own.
    for (const Twips right : {9000, 3000})
        addBox({0, 100, right, 1100});
    addText(u"Left", {200, 300, 2000, 600});
    addText(u"Right", {3200, 300, 6000, 600});
    EXPECT_EQ(
        findMissing("frame 0..9000 x 100..1100; line 3000 x 100..1100; 'Left' 200.. x 300; 'Right' 3200.. x 300"), "");
}

TEST_F(RtfTables, anEmptyTextMayBeABox)
{
    const Late frame = addText(u"", {0, 0, 9000, 700});
    addText(u"Title", {200, 200, 3000, 500});
    // The text begins in the corner of the section, so its frame can't reach 40 beyond it and
    // moves inwards: it is 9000 + 80 wide and 700 + 80 high, from 0.
    putFrame(frame);
    EXPECT_EQ(findMissing("frame 0..9080 x 0..780; 'Title' 200.. x 200"), "");
    // Now only the colour shows where the empty text is. It is expected 9000 wide and 700 high, 40
    // inside the place of the former frame.
    putFrame(frame, vxLSNoLine);
    frame.put(u"BackColor", 0x800000);
    EXPECT_EQ(findMissing("colour 800000 40..9040 x 40..740; 'Title' 200.. x 200"), "");
}

TEST_F(RtfTables, theFrameOfABlankIsABox)
{
    // A blank has no more to show than an empty text, but its frame has to enclose the title that
    // lies on it.
    putFrame(addText(u" ", {0, 0, 9000, 700}));
    addText(u"Title", {200, 200, 3000, 500});
    EXPECT_EQ(findMissing("frame 0..9080 x 0..780; 'Title' 200.. x 200"), "");
}

// Some word processors draw tables in cells a little further right.
TEST_F(RtfTables, allRowsOfTablesSideBySideAreDrawnInTheSameWay)
{
    std::vector<Late> right;
    // The rows are 440 apart, 360 for the text and 40 for the frame above and below it, so the
    // frames of neighbours touch.
    for (Twips top = 40; top < 5 * 440; top += 440) {
        putFrame(addText(u"x", {100, top, 2000, top + 360}));
        putFrame(right.emplace_back(addText(u"y", {6000, top, 8000, top + 360})));
    }
    for (const Twips higher : {0, 2}) {
        std::string shown;
        for (Twips row = 0; row < 5; ++row) {
            // One row at the right is 200 higher than the others, and those after it move down by
            // as much. With higher = 2, row 2 begins at 880 and is 640 high, and row 3 begins at 3
            // * 440 + 200 = 1520, exactly where row 2 ends.
            const Twips top = row * 440 + (row > higher ? 200 : 0), height = row == higher ? 640 : 440;
            // The text lies 40 inside its frame, so the place of the frame is turned back into
            // that of the text: 640 becomes 560.
            right[row].put(u"Top", top + 40);
            right[row].put(u"Height", height - 80);
            shown += "frame " + at({60, row * 440, 2040, row * 440 + 440}) + "; frame "
                + at({5960, top, 8040, top + height}) + "; 'x' " + at(100, row * 440 + 40) + "; 'y' "
                + at(6000, top + 40) + "; ";
        }
        EXPECT_EQ(findMissing(shown), "");
    }
}

TEST_F(RtfTables, listsSideBySideKeepTheirSpacingWhenTheirLinesArentLevel)
{
    std::string shown;
    auto addRow = [&](const char* text, Twips left, Twips top, Twips height) {
        addText(KTString::fromUtf8(text), {left, top, left + 1400, top + height - 20});
        addText(u"5", {left + 1500, top, left + 2000, top + 240});
        addLine({left, top + height, left + 2000, top + height});
        // Three letters are enough to find the text, and keep the line break of "egg\nwhite" out
        // of what is asked for.
        shown += "'" + std::string(text, 3) + "' " + at(left, top) + "; line "
            + at({left, top + height, left + 2000, top + height}) + "; ";
    };
    for (Twips top = 0; top < 1200; top += 400) {
        addRow("egg", 0, top, 300);
        // The first row at the right is 130 higher, which moves the later ones: its lines are at
        // 430, 830 and 1230, those at the left at 300, 700 and 1100. No line of one list is level
        // with one of the other, so rows common to both can't give their spacing.
        addRow("ham", 3000, top > 0 ? top + 130 : 0, top > 0 ? 300 : 430);
    }
    addRow("egg\nwhite", 0, 1200, 500);
    addText(u"below", {0, 2000, 8000, 2240});
    EXPECT_EQ(findMissing(shown + "'below' 0.. x 2000"), "");
}

// Common rows would add up how far each line reaches into the next one.
TEST_F(RtfTables, blocksSideBySideKeepTheirSpacingWhenTheirLinesArentLevel)
{
    std::string shown;
    for (Twips top = 0; top < 6 * 290; top += 290) {
        addText(u"egg", {0, top, 1000, top + 240});
        addText(u"5", {1400, top, 2000, top + 240});
        // Each ham stands half a row lower than the egg beside it, 145 of 290, and is 240 high. So
        // it overlaps two rows of the other block, such as 0..240 and 290..530 for the first one.
        addText(u"ham", {3000, top + 145, 5000, top + 385});
        shown += "'egg' " + at(0, top) + "; '5' " + at(1400, top) + "; 'ham' " + at(3000, top + 145) + "; ";
    }
    addText(u"Sale", {6000, 145, 8000, 600})(u"Font").put(u"Size", 18); // It is no part of the first line of ham.
    EXPECT_EQ(findMissing(shown + "'Sale' 6000.. x 145"), "");
}

TEST_F(RtfTables, listsSideBySideKeepTheirSpacingWhenTheirRowsDifferInHeight)
{
    std::string shown;
    // The rows are 260 apart at the left and 290 at the right. The difference adds up to 30 for
    // each line and is 11 * 30 = 330 at the last one, more than a whole row.
    for (Twips line = 0; line < 12; ++line) {
        addText(u"egg", {0, line * 260, 1000, line * 260 + 240});
        addText(u"ham", {3000, line * 290, 5000, line * 290 + 240});
        shown += "'egg' " + at(0, line * 260) + "; 'ham' " + at(3000, line * 290) + "; ";
    }
    EXPECT_EQ(findMissing(shown), "");
}

TEST_F(RtfTables, aHeadingStandsBesideTheRowsThatItUnderlays)
{
    for (const char16_t* code : {u"GH2", u"D"})
        section(code).put(u"Suppress", false);
    section(u"GH2").put(u"UnderlaySection", true);
    // Its own object goes away, so 'Basics' alone stands beside the details. As the section
    // underlays them, the details begin at 0 like the heading does.
    section(u"GH2")(u"DeleteObject", section(u"GH2")(u"ReportObjects")[1]);
    addText(u"GH2", u"Basics", {6000, 0, 7000, 240});
    EXPECT_EQ(findMissing("'Basics' 6000.. x 0; 'Whisk' 600.. x 0; '80.00' ..5960 x 0"), "");
}

TEST_F(RtfTables, columnsStandSideBySide)
{
    shop.run("delete from sales; insert into sales values ('Ames', 'Lima', 'one', 1), ('Ames', 'Lima', 'two', 2), "
             "('Ames', 'Lima', 'three', 3), ('Ames', 'Lima', 'four', 4), ('Ames', 'Lima', 'five', 5)");
    section(u"D").put(u"Suppress", false);
    section(u"D")(u"ReportObjects")[2].put(u"Left", 1500);
    // Three columns of 3000 fit into the width of 11520. Going across first, 'four' begins the
    // second row, at 230, and 'five' stands beside it in the second column.
    printInColumns(section(u"D"));
    EXPECT_EQ(findMissing("'one' 600.. x 0; '1.00' ..2460 x 0; 'two' 3600.. x 0; '2.00' ..5460 x 0; 'three' 6600.. x "
                          "0; '3.00' ..8460 x 0; "
                          "'four' 600.. x 230; 'five' 3600.. x 230"),
        "");
}

TEST_F(RtfTables, columnsOfUnevenRowsKeepTheirPlaces)
{
    shop.run("delete from sales; insert into sales values ('Ames', 'Lima', 'one and many more', 1), "
             "('Ames', 'Lima', 'two', 2), ('Ames', 'Lima', 'three', 3), ('Ames', 'Lima', 'four', 4)");
    page.put(u"Suppress", true);
    const Late details = section(u"D");
    details.put(u"Suppress", false);
    const Late product = details(u"ReportObjects")[1];
    product.put(u"Width", 900);
    product.put(u"CanGrow", true);
    details(u"ReportObjects")[2].put(u"Left", 1500);
    // A text this far down makes each row of the details 6230 high. Two of them fill a column of
    // the page, so 'three' begins the next one at 3600, at the top again.
    details(u"AddTextObject", u"left", 0, 6000);
    printInColumns(details, Direction::downThenAcross);
    EXPECT_EQ(findMissing("'one' 600.. x 0; 'two' 600.. x 6230; 'three' 3600.. x 0; 'four' 3600.. x 6230"), "");
}

// The frames of a letterhead reach over each other, and the lines at its left stand elsewhere than those at its right.
TEST_F(RtfTables, bothSidesOfALetterheadKeepTheirLines)
{
    // This frame ends at 6900, while that of 'Monday' begins at 6300 and lies within its height.
    // The left side has texts at 60 and 580 and the right side at 160 and 440, so they share no
    // row.
    addText(u"Bakery", {1200, 60, 6900, 500})(u"Font").put(u"Size", 19);
    addText(u"cakes for weddings", {1200, 580, 6900, 800});
    addText(u"Monday", {6300, 160, 9900, 380}).put(u"HorAlignment", +vxRightAlign);
    addText(u"Offer 83", {6900, 440, 9900, 660}).put(u"HorAlignment", +vxRightAlign);
    EXPECT_EQ(
        findMissing(
            "'Bakery' 1200.. x 60; 'cakes for weddings' 1200.. x 580; 'Monday' ..9900 x 160; 'Offer 83' ..9900 x 440"),
        "");
}

TEST_F(RtfTables, aFrameIsDrawnAroundItsTextAndWhatLiesBesideThat)
{
    putFrame(addText(u"Smoked trout", {0, 40, 5000, 680}));
    // This text lies wholly within the framed one, so the frame has to enclose both, though each
    // needs a place of its own.
    addText(u"No. 1", {4000, 300, 4900, 560});
    EXPECT_EQ(findMissing("frame 0..5040 x 0..720; 'Smoked trout' 0.. x 40; 'No. 1' 4000.. x 300"), "");
}

TEST_F(RtfTables, aTextStandsDirectlyUnderTheOneAboveItWhateverIsBesideThem)
{
    // Three lines in one text stand beside three separate texts that are 280 apart. The high one
    // must not push the small ones away from their spacing.
    addText(u"Steps\nof\nthe recipe", {3000, 0, 6000, 640});
    for (Twips top = 0; top < 3 * 280; top += 280)
        addText(u"egg", {0, top, 2000, top + 240});
    EXPECT_EQ(findMissing("'egg' 0.. x 0; 'egg' 0.. x 280; 'egg' 0.. x 560; 'Steps' 3000.. x 0"), "");
}

// Its frame ends a little below the top of the third line, or begins well above the first one. Then its upper line
// takes some of the space there.
TEST_F(RtfTables, linesBesideAFramedStampAreSpacedEvenly)
{
    for (Twips top = 100; top < 1300; top += 300)
        addText(u"fact", {0, top, 2000, top + 240});
    const std::string facts = "'fact' 0.. x 100; 'fact' 0.. x 400; 'fact' 0.. x 700; 'fact' 0.. x 1000; ";
    const Late stamp = addText(u"PASSED", {6000, 140, 9000, 680});
    putFrame(stamp, vxLSDoubleLine);
    EXPECT_EQ(findMissing(facts + "frame 5960..9040 x 100..720; 'PASSED' 6000.. x 140"), "");

    // At the top of the section there is no room above the text for the double line, so everything
    // moves down. The frame takes 80 on each side here: 480 + 2 * 80 = 640 high, and 6000 - 80 =
    // 5920 at the left.
    stamp.put(u"Top", 0);
    stamp.put(u"Height", 480);
    EXPECT_EQ(findMissing(facts + "frame 5920..9080 x 0..640"), "");
}

TEST_F(RtfTables, aTableUnderALineIsThereBesideAText)
{
    addLine({5300, 40, 10100, 40});
    for (const Twips top : {40, 460}) {
        const Late cell = addText(u"cell", {5300, top, 10040, top + 380});
        putFrame(cell);
        // The cells have no upper line of their own. The one at 40 is an object of the section,
        // and the one at 460 is the lower line of the first cell: 40 + 380 + 40.
        cell.put(u"TopLineStyle", +vxLSNoLine);
    }
    addText(u"Terms\nof\ndelivery", {0, 40, 4900, 760});
    EXPECT_EQ(findMissing("frame 5260..10080 x 40..460; line 5260..10080 x 880; 'cell' 5300.. x 40; 'cell' 5300.. x "
                          "460; 'Terms' 0.. x 40"),
        "");
}

TEST_F(RtfTables, aLineAboveATableBesideAPhotoIsThere)
{
    putFrame(addPicture({0, 0, 700, 900}));
    // Neither cell has an upper line, so none may appear at 100. The line at 440 is the lower one
    // of the first cell, 100 + 300 + 40.
    for (const Twips top : {100, 400}) {
        const Late cell = addText(u"cell", {3000, top, 6000, top + 300});
        putFrame(cell);
        cell.put(u"TopLineStyle", +vxLSNoLine);
    }
    EXPECT_EQ(findMissing("no line 3000..6000 x 100; 'cell' 3000.. x 100; line 2960..6040 x 440"), "");
    for (const Twips place : {100, 60}) { // It is a border of the cells, or lies above them.
        const Late line = addLine({3000, place, 6000, place});
        EXPECT_EQ(findMissing("line " + at({3000, place, 6000, place})), "");
        page(u"DeleteObject", line);
    }
}

TEST_F(RtfTables, aLineUnderALabelAndItsValueHasNoGap)
{
    putFrame(addPicture({0, 0, 700, 900}));
    addText(u"Label", {3000, 100, 4000, 400});
    addText(u"Value", {4100, 100, 6000, 400});
    // The line also goes through the 100 twips between the label and its value, where no text has
    // a cell.
    addLine({3000, 420, 6000, 420});
    EXPECT_EQ(findMissing("'Label' 3000.. x 100; 'Value' 4100.. x 100; line 3000..6000 x 420"), "");
}

TEST_F(RtfTables, aTableIsWholeWhereThePhotoBesideItEnds)
{
    for (Twips top = 40; top < 6 * 440; top += 440)
        putFrame(addText(u"x", {6000, top, 8000, top + 360}));
    const Late photo = addPicture({100, 100, 3100, 1920});
    putFrame(photo);
    // The photo ends at 100 + 1820 = 1920 or at 2100, both times within the fifth row of the
    // table, which reaches from 1760 to 2200. That row must not break there, nor lose its lines.
    for (const Twips height : {1820, 2000}) {
        photo.put(u"Height", height);
        EXPECT_EQ(findMissing("line 5960 x 0..2640; line 8040 x 0..2640; line 5960..8040 x 440; line 5960..8040 x "
                              "1760; line 5960..8040 x 2200; "
                              "'x' 6000.. x 2240; picture "
                      + at({100, 100, 3100, 100 + height})),
            "");
    }
}

// It begins a little above the section.
TEST_F(RtfTables, theFrameOfASubreportAtTheTopOfItsSectionIsKept)
{
    section(u"D").put(u"Suppress", false);
    section(u"D").put(u"BackColor", 0xF0E0D0);
    // GF2 begins at 230, below the details, and the text stands right there. The frame is expected
    // from 200, so its upper line lies on the coloured section above.
    const Late subreport = page(u"AddSubreportObject", u"Parcels", 500, 0);
    subreport(u"OpenSubreport")(u"Sections")[u"RH"](u"AddTextObject", u"By train", 0, 0);
    EXPECT_EQ(findMissing("frame 460..9180 x 200..1680; 'By train' 500.. x 230"), "");
}

// Whatever colours their sections have, and wherever pages end
TEST_F(RtfTables, aBoxThroughSeveralSectionsIsWhole)
{
    for (const char16_t* code : {u"GH1", u"GH2", u"D", u"GF1", u"PF", u"PH"})
        section(code).put(u"Suppress", false);
    const struct {
        const char16_t* first;
        const char16_t* last;
        const char* shown;
    } cases[] = {
        {u"GH2", u"GF2", "frame 0..9000 x 930..1620"},
        {u"GH1", u"GF1", "frame 0..9000 x 700..1810"},
        {u"PH", u"PF", "frame 0..9000 x 0..14710"},
    };
    for (const auto& [first, last, shown] : cases) {
        // The box begins at the top of the first section and ends 200 into the last one. For GH2
        // to GF2 it ends at 1620, so GF2 begins at 1420. It is deleted afterwards, because the
        // next case must not show two boxes.
        const Late box = section(first)(u"AddBoxObject", 0, 0, 9000, 200, section(last));
        EXPECT_EQ(findMissing(shown), "");
        section(first)(u"DeleteObject", box);
    }
}

TEST_F(RtfTables, aBoxThatBeginsBesideSomethingHighIsWhole)
{
    section(u"GH2").put(u"Suppress", false);
    addText(u"GH2", u"Upright", {9200, 0, 9500, 1000}).put(u"TextRotationAngle", +vxRotate90);
    // The upright text makes GH2 1000 high, so the box, which ends 200 into GF2, reaches down to
    // 1200. It begins in the middle of the height of that text, where no row would begin
    // otherwise.
    section(u"GH2")(u"AddBoxObject", 0, 500, 9000, 200, page);
    EXPECT_EQ(findMissing("'Upright' up; frame 0..9000 x 500..1200"), "");
}

TEST_F(RtfTables, rowsEndAtBothSidesOfSomethingHigh)
{
    page.put(u"Height", 1500);
    addBox({0, 0, 9000, 1400});
    for (const Twips left : {3000, 6000})
        addLine({left, 0, left, 1400});
    for (const Twips left : {0, 6000})
        addLine({left, 700, left + 3000, 700});
    // The middle column has no line at 700, and its text goes from 450 to 950, across that height.
    // So its cell belongs to the rows above and below, and the lines at both sides must end at its
    // edges, 3000 and 6000.
    addText(u"one\ntwo", {3100, 450, 5900, 950});
    addText(u"below", {6100, 750, 8900, 1000});
    EXPECT_EQ(findMissing("frame 0..9000 x 0..1400; line 3000 x 0..1400; line 6000 x 0..1400; line 0..3000 x 700; line "
                          "6000..9000 x 700; "
                          "'one' 3100.. x 450; 'below' 6100.. x 750"),
        "");
}

// The line cuts the page into rows, and ends beside the box and beside the second text.
TEST_F(RtfTables, aShortLineAtTheLeftLeavesTheRestOfItsRowWhole)
{
    page.put(u"Height", 1000);
    addLine({0, 0, 0, 400});
    addText(u"centred", {100, 20, 2100, 260}).put(u"HorAlignment", +vxHorCenterAlign);
    addText(u"one\ntwo\nthree", {3000, 20, 5000, 800});
    const std::string shown = "line 0 x 0..400; 'centred' ~1100 x 20; 'one' 3000.. x 20; 'three' 3000.. x 480";
    EXPECT_EQ(findMissing(shown), "");
    // The box begins above the second text and ends below it, and reaches 500 further down than
    // the short line at the left. All that was there before must keep its place.
    addBox({2900, 0, 9000, 900});
    EXPECT_EQ(findMissing(shown + "; frame 2900..9000 x 0..900"), "");
}

TEST_F(RtfTables, aValueThatFillsItsCellStaysBesideItsLabel)
{
    addLine({2000, 0, 2000, 300});
    addText(u"label", {0, 20, 800, 260});
    // Only 10 twips remain between the value and the line, and 100 between it and the label, so
    // there is hardly room for the margins of a cell. Both texts must stay on one line all the
    // same.
    addText(u"12 December 2026", {900, 20, 1990, 260});
    EXPECT_EQ(findMissing("line 2000 x 0..300; 'label' 0.. x 20; '12 Decemb' 900.. x 20"), "");
}

TEST_F(RtfTables, aHeadingAboveSeveralColumnsHasTheirWidth)
{
    page.put(u"Height", 800);
    addBox({0, 0, 9000, 800});
    addLine({0, 400, 9000, 400});
    // This line begins at 400, so there is one cell above it and two at its sides. The heading is
    // centred in the whole width, at 9000 / 2 = 4500. In the first column alone it would stand at
    // 3500.
    addLine({7000, 400, 7000, 800});
    addText(u"Price", {0, 50, 9000, 300}).put(u"HorAlignment", +vxHorCenterAlign);
    addText(u"net", {7100, 450, 8900, 700});
    EXPECT_EQ(
        findMissing(
            "frame 0..9000 x 0..800; line 0..9000 x 400; line 7000 x 400..800; 'Price' ~4500 x 50; 'net' 7100.. x 450"),
        "");
}

TEST_F(RtfTables, linesBetweenColumnsAreBordersOfTheirCells)
{
    for (const char16_t* code : {u"GH2", u"D"})
        section(code).put(u"Suppress", false);
    // GH2 is 230 high and the details 240, so GF2 begins at 470. These lines end 200 into it, at
    // 670, after passing through the details without a gap.
    for (const Twips left : {4000, 9000})
        section(u"GH2")(u"AddLineObject", left, 0, left, 200, page);
    section(u"D")(u"AddLineObject", 0, 0, 9000, 0);
    section(u"D").put(u"Height", 240); // Its letters make room for the line, or the row would grow.
    EXPECT_EQ(
        findMissing(
            "line 4000 x 0..670; line 9000 x 0..670; line 0..9000 x 230; 'Whisk' 600.. x 230; '80.00' ..5960 x 230"),
        "");
}

TEST_F(RtfTables, aTableWithLinesBetweenColumnsKeepsTheOthers)
{
    page.put(u"Height", 1500);
    addBox({0, 0, 9000, 1500});
    addLine({3100, 0, 3100, 1500});
    const Late address = addText(u"Harbour Ltd; Quay 3; Bristol; UK", {100, 50, 1000, 1450});
    // These lines lie in the large cell at the right of the address and touch none of its edges,
    // so they can't be borders of the cell.
    for (const Twips left : {3300, 6000}) // to sign on
        addLine({left, 700, left + 2500, 700});
    const std::string shown = "frame 0..9000 x 0..1500; line 3100 x 0..1500; 'Harbour' 100.. x 50; line 3300..5800 x "
                              "700; line 6000..8500 x 700";
    EXPECT_EQ(findMissing(shown), "");
    // The address becomes low enough to leave room for the lines below it. They are only 40 apart
    // and appear as one double line, whose middle is at 240.
    address.put(u"Height", 240);
    for (const Twips top : {220, 260}) // close to the letters, and to each other
        addLine({0, top, 9000, top});
    EXPECT_EQ(findMissing(shown + "; line 0..9000 x 240 double"), "");
}

TEST_F(RtfTables, framedRowsKeepTheirHeightBesideAListWithOthers)
{
    page.put(u"Height", 1500);
    addLine({1500, 0, 1500, 1260});
    std::string shown = "line 0 x 0..1260; line 1500 x 0..1260; line 3000 x 0..1260; line 0..3000 x 1260";
    for (const Twips top : {0, 420, 840}) {
        addBox({0, top, 3000, top + 420});
        addText(u"left", {100, top + 50, 1400, top + 300});
        shown += "; line " + at({0, top, 3000, top}) + "; 'left' " + at(100, top + 50);
    }
    // The rows at the left are 420 high and these are 340 apart, so they share no height but the
    // first. Still both lists end at 1260: 3 * 420 at the left, 1020 + 240 here.
    for (const Twips top : {0, 340, 680, 1020}) {
        addText(u"right", {5000, top, 7000, top + 240});
        shown += "; 'right' " + at(5000, top);
    }
    EXPECT_EQ(findMissing(shown), "");
}

// The cells have lines between them, or are boxes.
TEST_F(RtfTables, tablesSideBySideKeepTheirOwnRows)
{
    section(u"GF1").put(u"Suppress", false);
    // Each section holds two tables whose rows differ in height, 300 beside 420 and 300 beside
    // 350. The tables in GF1 start at 1500, because GF2 above it is made that high.
    const struct {
        const char16_t* area;
        Twips start; // of the area
        Twips left;
        Twips height;
        const char* text;
        bool haveBoxes;
    } tables[] = {
        {u"GF2", 0, 0, 300, "Bolts", false},
        {u"GF2", 0, 5000, 420, "Nuts", false},
        {u"GF1", 1500, 0, 300, "Rope", false},
        {u"GF1", 1500, 5000, 350, "Wire", true},
    };
    std::string shown;
    for (const auto& [area, start, left, height, text, haveBoxes] : tables) {
        section(area).put(u"Height", 1500);
        // A table is drawn either as one box with lines through it or as a box for each cell. What
        // is expected is the same in both cases: a frame around each cell.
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
                shown += "frame " + at({column, start + top, column + 1500, start + top + height}) + "; '" + text + "' "
                    + at(column + 100, start + top + 20) + "; ";
            }
        }
    }
    EXPECT_EQ(findMissing(shown), "");
}

TEST_F(RtfTables, aFrameKeepsItsLineAroundTheColourOfAColumn)
{
    constexpr std::int32_t pale = 0xE2F0FA;
    page.put(u"Height", 1500);
    addBox({0, 0, 9000, 1400});
    for (const Twips top : {0, 700}) {
        const Late colour = addBox({6000, top, 9000, top + 700});
        // The lines of these boxes have the pale colour too, and lie on those of the outer box at
        // its right, upper and lower edges. There the frame has to win, while the two boxes look
        // like one colour from 0 to 1400.
        colour.put(u"LineColor", pale);
        colour.put(u"FillColor", pale);
        addText(u"Sunday", {6100, top + 20, 8900, top + 260});
        addText(u"Monday", {100, top + 20, 2900, top + 260});
    }
    EXPECT_EQ(
        findMissing(
            "frame 0..9000 x 0..1400; colour E2F0FA 6000..9000 x 0..1400; 'Sunday' 6100.. x 720; 'Monday' 100.. x 720"),
        "");
}

// Word processors take long for a table of many rows with merged cells.
TEST_F(RtfTables, aLongTableIsCutUnlessACellGoesThroughIt)
{
    constexpr Twips height = 200, end = 45 * height;
    page.put(u"Height", end);
    addBox({0, 0, 9000, end});
    addLine({4000, 0, 4000, end});
    for (Twips top = height; top < end; top += height)
        addLine({0, top, 4000, top});
    // In RTF, \row ends a row and \trowd begins the definition of the next one. The tiny paragraph
    // between them, with letters of one point, is what makes two tables of one.
    const std::string cut = "\\row\n\\pard\\plain\\fs2\\sl-1\\par\n\\trowd";
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), testing::HasSubstr(cut));

    // The text goes through all 45 rows in the column that has no lines across it. A cut would
    // divide its cell, so now the file must not contain any.
    addText(u"Upright", {5000, 0, 5300, end}).put(u"TextRotationAngle", +vxRotate90);
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), testing::Not(testing::HasSubstr(cut)));
}

// A paragraph with a border would cut the table in two.
TEST_F(RtfTables, aLineInASectionOfItsOwnEndsTheRowAbove)
{
    section(u"D").put(u"Suppress", false);
    // The line is given an end at 200 but extends to the bottom of its section, at 230. There it
    // has to meet the line of the thin section below.
    section(u"D")(u"AddLineObject", 4000, 0, 4000, 200).put(u"ExtendToBottomOfSection", true);
    const Late below = report(u"Areas")[u"D"](u"Sections")(u"Add");
    below(u"AddLineObject", 0, 0, 9000, 0);
    below.put(u"Height", 20);
    EXPECT_EQ(findMissing("line 4000 x 0..230; line 0..9000 x 230; 'Whisk' 600.. x 0; '80.00' ..5960 x 0"), "");
}

TEST_F(RtfTables, aBoxAroundACrossTabIsKept)
{
    page.put(u"Height", 3000);
    addCrossTab(100, 100);
    addBox({0, 0, 9000, 2900});
    EXPECT_EQ(findMissing("frame 0..9000 x 0..2900; 'Lima'; '80.00'"), "");
}

TEST_F(RtfTables, aCrossTabStandsBesideTextsAndOnTheColourOfItsSection)
{
    page.put(u"Height", 3000);
    addCrossTab(4000, 0);
    const Late before = addText(u"before", {0, 600, 2000, 900});
    const Late behind = addText(u"behind", {8000, 300, 9000, 600});
    EXPECT_EQ(findMissing("'before' 0.. x 600; 'Lima' 4100.. x 520; line 4000..6900 x 850; 'behind' 8000.. x 300"), "");
    // Without texts at its sides, the cross-tab needs no row in common with others, but must keep
    // its place on the colour of the section, which is also expected right of it and below it.
    page(u"DeleteObject", before);
    page(u"DeleteObject", behind);
    page.put(u"BackColor", 0xF0E0D0);
    EXPECT_EQ(findMissing("colour F0E0D0 0..11520 x 0..3000; 'Lima' 4100.. x 520; line 4000..6900 x 850"), "");
}

// A cross-tab may grow over the text below it.
TEST_F(RtfTables, textsOnACrossTabStandAboveOrBelowIt)
{
    page.put(u"Height", 3000);
    addCrossTab(0, 0);
    addText(u"corner", {0, 100, 1000, 300});
    addText(u"below", {0, 1500, 1000, 1700});
    EXPECT_EQ(findMissing("'corner' 0.. x 100; 'Lima' 100.. x 520; 'below' 0.. x 1500"), "");
}

TEST_F(RtfTables, aTitleStandsInTheEmptyCornerOfACrossTab)
{
    section(u"RH").put(u"Suppress", false);
    addWideCrossTab();
    addText(u"RH", u"sold", {0, 1950, 500, 2190});
    EXPECT_EQ(findMissing("'sold' 0.. x 1950; 'Kettle' ..2800 x 2000"), "");
}

// Or some word processors stretch the last cell of the shorter row, and its text stands in another column.
TEST_F(RtfTables, theRowsOfATableEndAtTheSameEdge)
{
    addText(u"north\neast", {0, 0, 1000, 480});
    addText(u"1,000", {7000, 0, 9000, 240});
    addText(u"south\nwest", {0, 480, 1000, 960});
    // This row ends at 4000 and the first one at 9000, and each has its number where the other one
    // has nothing.
    addText(u"2,000", {2000, 480, 4000, 720});
    EXPECT_EQ(findMissing("'north' 0.. x 0; '1,000' 7000.. x 0; 'south' 0.. x 480; '2,000' 2000.. x 480"), "");
}

// The space above an upright text would lie beside its letters, and push them out of their cell.
TEST_F(RtfTables, uprightTextsStayInTheirCells)
{
    addText(longText, {1000, 0, 4000, 900});
    addText(u"Upright", {0, 500, 300, 900}).put(u"TextRotationAngle", +vxRotate90);
    EXPECT_EQ(findMissing("'Upright' up 0..; 'Goods remain' 1000.. x 0"), "");
}

// A cell has only one frame. Where cells of several rows are merged beside them, some word processors draw the lines of
// a frame in other columns.
TEST_F(RtfTables, framesBesideAnUprightTextAreKept)
{
    addText(u"Upright", {0, 0, 300, 1300}).put(u"TextRotationAngle", +vxRotate90);
    // The text begins at the top, so its frame moves down and is 500 + 2 * 40 = 580 high, with the
    // text at 40. That of the second text, at 640, begins close below it.
    putFrame(addText(u"first", {500, 0, 2000, 500}));
    putFrame(
        addSubreport(page, 500, 640, 3000)(u"OpenSubreport")(u"Sections")[u"RH"](u"AddTextObject", u"second", 0, 0));
    EXPECT_EQ(findMissing("'Upright' up 0..; frame 460..2040 x 0..580; 'first' 500.. x 40; 'second' 500.. x 640"), "");
}

TEST_F(RtfTables, framesThatTouchAreOneTable)
{
    section(u"GF1").put(u"Suppress", false);
    page.put(u"Height", 1000);
    putFrame(addText(u"upper", {0, 0, 9000, 260}));
    // The upper frame moves inwards and would end at 260 + 80 = 340, while this one would begin at
    // 340 - 40 = 300. Instead of overlapping, they share one line, expected at 310.
    putFrame(addText(u"lower", {0, 340, 9000, 600}));
    addText(u"GF1", u"1\n2\n3\n4\n5", {0, 0, 500, 1200}); // beside which they need a table of their own
    for (const Twips top : {0, 300}) {
        putFrame(addText(u"GF1", u"left", {1000, top, 2940, top + 240}));
        // The left frame would end at 2940 + 40 = 2980 and this one begin at 3000 - 40 = 2960.
        // Their common line is expected in the middle, at 2970.
        putFrame(addText(u"GF1", u"right", {3000, top, 4940, top + 240}));
    }
    EXPECT_EQ(
        findMissing("frame 0..9080 x 0..310; frame 0..9080 x 310..640; 'lower' 0.. x 340; "
                    "line 960..4980 x 1000; line 960..4980 x 1280; line 960..4980 x 1570; line 2970 x 1000..1570"),
        "");
}

// The first one is moved inwards, and so overlaps the second.
TEST_F(RtfTables, framesAtTheEdgeOfTheirSectionHaveCellsOfTheirOwn)
{
    putFrame(addText(u"Time", {0, 100, 900, 380}));
    // This frame would begin at 900 - 40 = 860, and the one moved inwards would end at 900 + 80 =
    // 980. The test expects a common edge at 930 and the text right of it, at 940.
    putFrame(addText(u"Watch", {900, 100, 3000, 380}));
    EXPECT_EQ(
        findMissing("frame 0..930 x 60..420; frame 930..3040 x 60..420; 'Time' 40.. x 100; 'Watch' 940.. x 100"), "");
}

TEST_F(RtfTables, aLineLeavesTheNextRowWhereItIs)
{
    section(u"GF1").put(u"Suppress", false);
    for (const char16_t* code : {u"GF2", u"GF1"}) {
        section(code).put(u"Height", 300);
        section(code)(u"AddLineObject", 0, 280, 9000, 280);
    }
    // The colour shows where the second section begins. It must be at 300, 20 below the first
    // line, so the line may not add to the height of its section, and the second line stays at 300
    // + 280 = 580.
    section(u"GF1").put(u"BackColor", 0xF8F0E0);
    EXPECT_EQ(findMissing("line 0..9000 x 280; colour F8F0E0 0..11520 x 300..600; line 0..9000 x 580"), "");
}

TEST_F(RtfTables, theEditableFormDrawsEachLine)
{
    addText(u"Sender", {0, 0, 3000, 160});
    addText(u"Invoice", {5000, 0, 7000, 400})(u"Font").put(u"Size", 16);
    addLine({0, 250, 3000, 250}); // beside the other text
    for (const Twips top : {600, 700})
        addLine({0, top, 9000, top});
    EXPECT_EQ(findMissing(
                  "'Sender' 0.. x 0; 'Invoice' 5000.. x 0; line 0..3000 x 250; line 0..9000 x 600; line 0..9000 x 700"),
        "");
}

// A line above a total goes through two cells, and one to sign on has no text above it.
TEST_F(RtfTables, linesAboveATotalAndToSignOnAreThereBesideAHighText)
{
    addText(u"We thank you\nfor your order\nand remain\nyours", {0, 0, 3000, 1000});
    addText(u"Sum", {4000, 300, 6000, 540});
    addText(u"4,321.00", {7000, 300, 9000, 540});
    // This line runs along the upper edges of both texts and through the gap from 6000 to 7000
    // between them. The high text at the left passes it and the line at 800, and must move
    // neither.
    addLine({4000, 300, 9000, 300});
    addLine({7000, 800, 9000, 800});
    EXPECT_EQ(findMissing("'We thank you' 0.. x 0; line 4000..9000 x 300; 'Sum' 4000.. x 300; '4,321.00' 7000.. x 300; "
                          "line 7000..9000 x 800"),
        "");
}

// Some word processors hide it if the paragraph is lower than half a point together with it.
TEST_F(RtfTables, aThinLineHasAParagraphThatIsHighEnough)
{
    for (const Twips left : {0, 5000})
        addLine({left, 100, left + 3000, 100}).put(u"LineStyle", +vxLSDotLine);
    EXPECT_EQ(findMissing("line 0..3000 x 100 dotted; line 5000..8000 x 100 dotted"), "");
}

TEST_F(RtfTables, linesSideBySideAreLevel)
{
    page.put(u"Height", 1500);
    addLine({500, 600, 3000, 600});
    addLine({5000, 600, 8000, 600});
    addText(u"Supplier", {500, 650, 3000, 890});
    addText(u"Customer", {5000, 650, 8000, 890});
    const std::string shown =
        "line 500..3000 x 600; line 5000..8000 x 600; 'Supplier' 500.. x 650; 'Customer' 5000.. x 650";
    EXPECT_EQ(findMissing(shown), "");
    // Inside a box, the lines become part of a cell or of a table within it. They must keep their
    // ends, 300 from the left edge and 500 from the right one, and not stretch to the sides of the
    // box.
    addBox({200, 200, 8500, 1200});
    EXPECT_EQ(findMissing(shown + "; frame 200..8500 x 200..1200"), "");
}

// At the feet of the texts, it would look like a blank to fill in.
TEST_F(RtfTables, aLineBesideATextStandsAtHalfItsHeight)
{
    section(u"GF1").put(u"Suppress", false);
    page.put(u"Height", 500);
    addText(u"Hamburg", {0, 0, 2000, 300});
    addText(u"Harwich", {4000, 0, 6000, 300});
    addLine({2600, 130, 3600, 130});
    // The frame of a title reaches over the lines at its sides.
    addText(u"GF1", u"Menu", {0, 0, 9000, 300}).put(u"HorAlignment", +vxHorCenterAlign);
    // The lines leave 3800 to 5200 free for the centred title, whose own frame is 9000 wide. GF1
    // begins at 500, so they are expected at 500 + 130 = 630.
    for (const Twips left : {1000, 5200})
        section(u"GF1")(u"AddLineObject", left, 130, left + 2800, 130);
    EXPECT_EQ(findMissing("'Hamburg' 0.. x 0; line 2600..3600 x 130; 'Harwich' 4000.. x 0; line 1000..3800 x 630; "
                          "'Menu' ~4500 x 500; line 5200..8000 x 630"),
        "");
}

TEST_F(RtfTables, aLineIsDrawnCloseToLargeLettersAndBesideAFrame)
{
    section(u"GF1").put(u"Suppress", false);
    page.put(u"Height", 900);
    addText(u"Invoice", {0, 0, 9000, 900})(u"Font").put(u"Size", 36);
    // The line lies 210 above the lower edge of the text. Only its width is asked for, because the
    // large letters may move it a little.
    addLine({0, 690, 9000, 690});
    putFrame(addText(u"GF1", u"Remarks", {0, 0, 3000, 1000}));
    // GF1 begins at 900, so this line is at 1700, while the frame beside it goes on to 900 + 1000
    // + 80 = 1980.
    section(u"GF1")(u"AddLineObject", 5000, 800, 9000, 800);
    EXPECT_EQ(
        findMissing(
            "'Invoice' 0.. x 0; line 0..9000; frame 0..3080 x 900..1980; 'Remarks' 40.. x 940; line 5000..9000 x 1700"),
        "");
}

// Such as one to cut along. A coloured text hides a part of it.
TEST_F(RtfTables, aLineThroughATextLiesBehindIt)
{
    const Late text = addText(u"Cut here", {6000, 0, 8000, 300});
    addLine({0, 130, 9000, 130});
    EXPECT_EQ(findMissing("line 0..9000 x 130; 'Cut here' 6000.. x 0"), "");
    options.put(u"ExportPageBreaks", false); // Then nothing can lie behind a text.
    EXPECT_EQ(findMissing("'Cut here' 6000.. x 0; line 0..9000"), "");
    options.put(u"ExportPageBreaks", true);
    // The white background now covers the line from 6000 to 8000, which leaves the pieces at both
    // sides.
    text.put(u"BackColor", 0xFFFFFF);
    EXPECT_EQ(findMissing("line 0..6000 x 130; line 8000..9000 x 130; 'Cut here' 6000.. x 0"), "");
}

TEST_F(RtfTables, aLineAboveOrBelowAFrameIsThereBesideAHighText)
{
    addText(u"We thank you\nfor your order\nand remain\nyours", {5000, 0, 9000, 1100});
    const Late frame = addText(u"Remarks", {0, 100, 3000, 400});
    putFrame(frame);
    addLine({0, 700, 3000, 700});
    EXPECT_EQ(
        findMissing("frame 0..3080 x 60..440; 'Remarks' 0.. x 100; line 0..3000 x 700; 'We thank you' 5000.. x 0"), "");
    // The frame now follows the line instead of preceding it. It is expected at 800, the top of
    // the text, and 300 + 2 * 40 = 380 high, which puts the letters at 840.
    frame.put(u"Top", 800);
    EXPECT_EQ(
        findMissing("frame 0..3080 x 800..1180; 'Remarks' 40.. x 840; line 0..3000 x 700; 'We thank you' 5000.. x 0"),
        "");
}

TEST_F(RtfTables, manyLinesThroughManyColumnsDontMultiply)
{
    addText(u"1\n2\n3\n4\n5\n6\n7\n8\n9", {9500, 0, 9900, 2000});
    for (Twips left = 0; left < 8500; left += 85) // 100 overlapping texts
        addText(u"m", {left, 0, left + 170, 200});
    for (Twips top = 300; top < 1700; top += 7) // 200 lines
        addLine({0, top, 9000, top});
    // A cell for each text in each strip between the lines would make about 100 * 200 = 20,000
    // cells. The limit leaves only 150 characters for each of them, so repeating a full
    // description everywhere would exceed it.
    EXPECT_LT(exportAs(vxEFTEditableRichText, "out.rtf").size(), 3'000'000U);
}

TEST_F(RtfTables, aFrameIsNoHigherThanItsTextBesideSomethingHigh)
{
    putFrame(addText(u"Harbour Ltd\nBristol", {0, 600, 3000, 1100}));
    const Late terms = addText(u"1\n2\n3\n4\n5\n6\n7\n8", {5000, 0, 7000, 1900});
    EXPECT_EQ(findMissing("frame 0..3080 x 560..1140; 'Harbour Ltd' 0.. x 600; '1' 5000.. x 0"), "");
    // With nothing high beside it, the frame must have the same place and height as before: 600 -
    // 40 = 560 to 1100 + 40 = 1140.
    terms.put(u"Suppress", true);
    EXPECT_EQ(findMissing("frame 0..3080 x 560..1140; 'Harbour Ltd' 0.. x 600"), "");
}

TEST_F(RtfTables, anAddressStaysBesideTheTextBelowAWideTitle)
{
    addText(u"1\n2\n3\n4", {0, 0, 500, 950}); // as high as a logo
    addText(u"Harbour Ltd", {700, 0, 6000, 300});
    addText(u"Price list", {700, 400, 6000, 640});
    // The frame of this text begins at 5600, 400 before that of 'Price list' ends, though their
    // letters are far apart. Both must begin at 400, and the second line of the address follows at
    // 630.
    addText(u"Quay Street\nBristol", {5600, 400, 8000, 900}).put(u"HorAlignment", +vxRightAlign);
    EXPECT_EQ(findMissing("'1' 0.. x 0; 'Harbour Ltd' 700.. x 0; 'Price list' 700.. x 400; 'Quay Street' ..8000 x 400; "
                          "'Bristol' ..8000 x 630"),
        "");
}

// Word processors draw the last line of a table below its rows, where it takes room.
TEST_F(RtfTables, whatFollowsATableStandsWhereThePageHasIt)
{
    putFrame(addText(u"cell", {0, 1300, 3000, 1600}));
    addText(u"below", {0, 2000, 3000, 2300});
    EXPECT_EQ(findMissing("frame 0..3080 x 1260..1640; 'cell' 0.. x 1300; 'below' 0.. x 2000"), "");
}

// The text of a cell beside two rows grows with a note that is printed on it.
TEST_F(RtfTables, whatFollowsATextThatIsHigherThanItsRowsStaysInPlace)
{
    putFrame(addText(u"Goods remain our\nproperty until they\nhave been paid\nfor in full", {0, 300, 3000, 1260}));
    // The note lies within the framed text, so the cell has to take up both and may become higher
    // than on the page. The space after it must shrink by as much, or 'below' would leave 1700.
    addText(u"a\nnote", {1000, 700, 2000, 1170});
    putFrame(addText(u"beside", {4000, 300, 6000, 600}));
    addText(u"below", {0, 1700, 3000, 1930});
    EXPECT_EQ(findMissing("frame 0..3080 x 260; 'beside' 4000.. x 300; 'below' 0.. x 1700"), "");
}

// Or the columns would leave the text no room.
TEST_F(RtfTables, aLineIsNoColumnOfItsOwn)
{
    addText(u"Annual report", {0, 0, 9000, 240}).put(u"HorAlignment", +vxHorCenterAlign);
    addText(u"Quay Street\nBristol\nEurope", {7000, 0, 9000, 700});
    // The line ends 100 before the address begins. A column edge at 6900 would leave a sliver
    // between them, and cut through the title, which is centred in the whole 9000.
    addLine({0, 300, 6900, 300});
    EXPECT_EQ(findMissing("'Annual report' ~4500 x 0; 'Quay Street' 7000.. x 0; line 0..6900 x 300"), "");
}

TEST_F(RtfTables, textsInOnePlaceMoveNothingBelowThem)
{
    addText(u"One", {0, 0, 3000, 240});
    // Both texts fill the same rectangle, which two paragraphs can't do. So only their left edges
    // are asked for, while the framed text below must still be at 390.
    addText(u"Two", {0, 0, 3000, 240});
    putFrame(addText(u"Below", {0, 390, 3000, 700}));
    EXPECT_EQ(findMissing("'One' 0..; 'Two' 0..; 'Below' 0.. x 390"), "");
}

TEST_F(RtfTables, aLineThatTouchesTheTextsAboveItLeavesThemOnOneLine)
{
    addText(u"Left", {0, 0, 2000, 240});
    addText(u"Right", {4000, 0, 6000, 240});
    // The line is 60 above the lower edges of the texts and passes through the gap between them.
    // Both must stay on the line of text at 0, one beside the other.
    addLine({0, 180, 8000, 180});
    EXPECT_EQ(findMissing("'Left' 0.. x 0; 'Right' 4000.. x 0; line 0..8000 x 180"), "");
}

} // namespace

/*
 * Exports a sample report to HTML and checks the text of the documents, the pictures beside them
 * and the files left in the folder. Most tests change the report or its options, export it and
 * search the result. Layout tests read pixel positions back with regular expressions, which depend
 * on the order and spelling of the markup and on where its lines break. exportNamed sets the HTML
 * file name, which puts pictures and further pages into files of their own; without that name,
 * pictures are embedded in the one document. Options and added objects stay for later exports
 * within a test, so the order of its steps matters.
 */
#include "SampleReport.h"
#include "platform/pictures/Codecs.h"

#include <regex>

namespace {

using testing::AllOf;
using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

class Html : public SampleReport {
protected:
    std::string exportNamed(const std::string& name) const
    {
        options.put(u"HTMLFileName", text(folder / name));
        return exportAs(vxEFTHTML40, name);
    }
    // Sorting by bytes makes the order independent of the user's locale, and -A also shows hidden
    // leftovers such as a temporary folder. Each name is followed by a space, the last one too.
    std::string listFiles() const { return outputOf("cd " + folder.getPath() + " && LC_ALL=C ls -A | tr '\\n' ' '"); }
};

TEST_F(Html, oneFileShowsEverythingEscapedWithItsPictureBeside)
{
    std::string html = exportNamed("a#b.html");
    expectTidy(html);
    EXPECT_EQ(countOf(html, "class=\"report-page\""), 3U);
    EXPECT_THAT(html,
        AllOf(HasSubstr("<title>Sales &lt;/title&gt;{</title>"), HasSubstr(">Bode &lt;i&gt;<"),
            ContainsRegex("font:bold [^>]*>&lt;b&gt;R&amp;D&lt;/b&gt; &quot;\\{\\\\x\\}&quot; Tŷ €𝄞<"),
            ContainsRegex("text-align:right[^>]*> *1,600.00<"), HasSubstr("background:#d0e0f0"),
            HasSubstr("Inner note"), HasSubstr("text-align-last:justify"), Not(HasSubstr("<nav")),
            // Marks above Thai letters reach out of the frame.
            ContainsRegex("clip-path:inset.0 0 0 -8px.\">[^\n]*rotate.-90deg.[^\n]*Upright")));
    EXPECT_THAT(
        html, AllOf(HasSubstr("href=\"https://example.org/?a=1&amp;b=%222%22\""), Not(HasSubstr("javascript"))));

    EXPECT_EQ(listFiles(), "a#b.html a#b.picture1.png ");
    // The three pages share one picture file. Its # has to be written as %23, or a browser would
    // take the rest of the name for a fragment.
    EXPECT_EQ(countOf(html, "src=\"a%23b.picture1.png\""), 3U);
    std::string png = contentOf(folder / "a#b.picture1.png");
    auto picture = plat::Picture::load(std::as_bytes(std::span(png)));
    ASSERT_TRUE(picture);
    EXPECT_EQ(picture->getBitmap()->pixels[0], 0xFFFF0000);
}

TEST_F(Html, aWebAddressMayLackItsScheme)
{
    const Late link = addText(u"RH", u"Shop", {4000, 1300, 6000, 1600});
    for (const auto& [address, expected] : {std::pair {u"www.example.org/a b", "http://www.example.org/a%20b"},
             {u"WWW.example.org:8080", "http://WWW.example.org:8080"}, {u"lists/www.html", "lists/www.html"}}) {
        link.put(u"HyperlinkText", address);
        EXPECT_THAT(exportNamed("shop.html"), HasSubstr("href=\"" + std::string(expected) + "\""));
    }
}

TEST_F(Html, aMissingFontIsReplacedByOneWithAllLetters)
{
    for (const auto& [face, others] :
        {std::pair {u"MS PGothic", "Arial,sans-serif"}, {u"MS PMincho", "'Times New Roman',serif"},
            {u"바탕", "'Times New Roman',serif"}, {u"Courier", "'Courier New',monospace"}}) {
        // Each round adds one more text at the same place. The search names the face of this
        // round, so the earlier texts cannot satisfy it.
        addText(u"RH", u"Škoda 東京", {4000, 1300, 6000, 1600})(u"Font").put(u"Name", face);
        EXPECT_THAT(exportNamed("out.html"), HasSubstr(KTString(face).toUtf8() + "'," + others));
    }
}

// The line of the row above lies along the upper edge.
TEST_F(Html, aFrameCutsNoLettersAndItsColourNoLineAboveIt)
{
    const Late title = section(u"RH")(u"AddTextObject", u"Lehrgang", 0, 0);
    title.put(u"BottomLineStyle", std::int32_t {vxLSSingleLine});
    // Colours of the report have red in the lowest byte: 0xE0F0D0 becomes #d0f0e0 in HTML.
    title.put(u"BackColor", 0xE0F0D0);
    // The coloured frame and the text have to be two elements on successive lines, so that the
    // frame's box does not clip the letters. The dots in the pattern stand for quotation marks.
    EXPECT_THAT(exportNamed("out.html"),
        ContainsRegex("report-border. style=.left:0px;top:0px;[^\n]*background:#d0f0e0[^\n]*\n"
                      "<div class=.report-object. [^\n]*Lehrgang"));
}

TEST_F(Html, picturesKeepTheirTransparency)
{
    plat::Bitmap half {.width = 2, .height = 1, .hasOpacity = true, .pixels = {0xFF00AA00, 0x00000000}};
    const std::vector<std::byte> png = plat::encodePng(half);
    std::ofstream(folder / "half.png").write(reinterpret_cast<const char*>(png.data()), std::ssize(png));
    Late picture = section(u"RH")(u"AddPictureObject", text(folder / "half.png"), 0, 0);
    exportNamed("out.html");
    // A picture that needs no change is passed on byte for byte. The cropped one below has to be
    // encoded anew and must still end in a fully transparent pixel, whose top byte is 0.
    EXPECT_EQ(contentOf(folder / "out.picture1.png"), contentOf(folder / "half.png"));

    picture.put(u"LeftCropping", 8); // of 30 twips
    exportNamed("out.html");
    const std::string cropped = contentOf(folder / "out.picture1.png");
    EXPECT_EQ(plat::Picture::load(std::as_bytes(std::span(cropped)))->getBitmap()->pixels.back() >> 24, 0U);
}

// They are flushed together.
TEST_F(Html, manyPicturesStandBesideTheirDocument)
{
    constexpr std::uint32_t count = 20;
    for (std::uint32_t i = 0; i < count; ++i) {
        // Each dot has a colour of its own, so that no two of them are the same picture.
        const std::vector<std::byte> png = plat::encodePng({.width = 1, .height = 1, .pixels = {0xFF000000 + i}});
        std::ofstream(folder / "dot.png").write(reinterpret_cast<const char*>(png.data()), std::ssize(png));
        section(u"RH")(u"AddPictureObject", text(folder / "dot.png"), 0, 0);
    }
    EXPECT_EQ(countOf(exportNamed("out.html"), "src=\"out.picture"), count + 3); // and a logo on each page
    // Here are 20 dots, one logo shared by the three pages, and the document itself, which makes
    // 22. The references above are 23, as the logo is named on each page.
    EXPECT_EQ(countOf(listFiles(), "out."), count + 2);
    EXPECT_THAT(listFiles(), Not(HasSubstr(".parts")));
}

TEST_F(Html, aPhotoThatIsTurnedOrCroppedStaysOne)
{
    const plat::Bitmap white {.width = 64, .height = 32, .pixels = std::vector<std::uint32_t>(64 * 32, 0xFFFFFFFF)};
    const std::vector<std::byte> photo = addCameraData(saveAsJpeg(white), 6);
    std::ofstream(folder / "photo.jpg").write(reinterpret_cast<const char*>(photo.data()), std::ssize(photo));
    const Late picture = section(u"RH")(u"AddPictureObject", text(folder / "photo.jpg"), 0, 0);
    // Reads the picture under the name with .jpg, so it also fails if the photo was turned into a
    // PNG.
    auto getHeight = [&] {
        exportNamed("out.html");
        const std::string shown = contentOf(folder / "out.picture1.jpg");
        return plat::Picture::load(std::as_bytes(std::span(shown)))->getSizeInPixels().height;
    };
    // The photo is 64 wide and 32 high, and its camera data turns it on its side. Cropping 480
    // twips at 15 to the pixel takes 32 off the height of 64, which leaves 32.
    EXPECT_EQ(getHeight(), 64);
    picture.put(u"TopCropping", 480);
    EXPECT_EQ(getHeight(), 32);
}

TEST_F(Html, aWideCrossTabComesInPartsThatFitThePaper)
{
    const Late crossTab = addWideCrossTab();
    crossTab.put(u"CssClass", u"towns");
    section(u"RH")(u"AddLineObject", 0, 10, 900, 10).put(u"CssClass", u"rule");
    const std::string html = exportAs(vxEFTHTML40, "out.html");
    expectTidy(html);
    EXPECT_GT(countOf(html, "class=\"report-page\""), 1U);
    // An id may occur only once in a document, even where a page comes in several parts.
    EXPECT_EQ(countOf(html, "id=\"page-1\""), 1U);
    EXPECT_THAT(html, AllOf(HasSubstr("class=\"towns\""), HasSubstr("class=\"report-drawing rule\"")));
}

// Other digits may be wider than those that the line was measured with. But Arabic ones would turn round the groups of
// a number that is marked as running from left to right.
TEST_F(Html, anArabicTextHasTheDigitsOfThePage)
{
    addText(u"RH", u"المبلغ 30", {0, 0, 4000, 300});
    addText(u"RH", u"هاتف \u200E06 000 0082", {0, 300, 4000, 600});
    const std::string file = folder / "digits.rpt", html = folder / "digits.html";
    report(u"SaveAs", text(file), std::int32_t {vxDefaultFileFormat});
    // The report is saved and rendered by another process, so that the Arabic locale applies to
    // that one alone. The plain number gets Arabic digits, while the one behind the left-to-right
    // mark keeps its own.
    outputOf("LC_ALL=ar_EG.UTF-8 " RENDER_PROGRAM " " + file + " " + html);
    EXPECT_THAT(contentOf(html), AllOf(HasSubstr(">٣٠<"), HasSubstr("06 000 0082<")));
}

TEST_F(Html, amountsLeaveRoomForTheBracketOfNegativeOnes)
{
    const Late amount = addField(u"{sales.amount}");
    amount.put(u"Left", 7000);
    amount.put(u"NegativeType", std::int32_t {vxBracketed});
    amount.put(u"HorAlignment", std::int32_t {vxRightAlign});
    const std::string html = exportAs(vxEFTHTML40, "out.html");
    // Captures the width of the frame and that of the right-aligned paragraph in it. Their
    // difference is the room left at the right edge.
    const std::regex line(
        "width:([0-9]+)px;height:[0-9]+px\"><p style=\"[^\"]*;width:([0-9.]+)px;text-align:right[^>]*>1,600");
    std::vector<double> rooms;
    for (auto found = std::sregex_iterator(html.begin(), html.end(), line); found != std::sregex_iterator(); ++found)
        rooms.push_back(std::stod((*found)[1]) - std::stod((*found)[2]));
    // The sample's own field has next to no room. The bracketed one keeps more than 3 pixels free
    // although this amount is positive, so that its digits stand in line with those of negative
    // amounts.
    EXPECT_THAT(rooms, testing::ElementsAre(testing::Lt(1), testing::Gt(3)));
}

TEST_F(Html, linesLieOverWhatUnderlaysThem)
{
    section(u"PH").put(u"UnderlaySection", true);
    addText(u"PH", u"Mark", {0, 0, 9000, 1400});
    section(u"D")(u"AddLineObject", 0, 0, 4000, 0).put(u"LineColor", 0x665544);
    const std::string html = exportAs(vxEFTHTML40, "out.html");
    EXPECT_THAT(html, AllOf(HasSubstr("class=\"report-under\""), ContainsRegex("report-over[^\n]*445566")));
    const std::string rtf = exportAs(vxEFTExactRichText, "out.rtf"); // in the order of drawing
    // What is drawn later lies on top, so the line has to follow the last Mark. RTF keeps the
    // colour as a decimal number of the same byte order, here 6706500, where HTML shows 445566.
    EXPECT_THAT(rtf.substr(rtf.rfind("Mark")), HasSubstr("{\\sn lineColor}{\\sv " + std::to_string(0x665544) + "}"));
}

// As a screen reader and the clipboard take them.
TEST_F(Html, crossTabsAreReadRowByRowAndChartsHaveADescription)
{
    const Late crossTab = section(u"RH")(u"AddCrossTabObject", 0, 2300);
    crossTab(u"RowGroups")(u"Add", u"{sales.customer}");
    crossTab(u"ColumnGroups")(u"Add", u"{sales.product}");
    crossTab(u"SummaryFields")(u"Add", u"{sales.amount}");
    const Late chart = section(u"RH")(u"AddGraphObject", std::int32_t {vxDetailGraph}, 0, 4300);
    chart(u"ConditionFields")(u"Add", u"{sales.product}");
    chart(u"SummaryFields")(u"Add", u"{sales.amount}");
    chart.put(u"Title", u"Sales & more");
    const Late link = addText(u"RH", u"Write to us", {4000, 0, 6000, 300});
    link.put(u"HyperlinkType", std::int32_t {vxHyperlinkEmail});
    link.put(u"HyperlinkText", u"sales@example.org");

    const std::string html = exportAs(vxEFTHTML40, "out.html");
    EXPECT_THAT(html, AllOf(HasSubstr("alt=\"Sales &amp; more\""), HasSubstr("href=\"mailto:sales@example.org\"")));
    std::string words;
    // Collects the text between each > and the next <, in the order of the source, and skips
    // blanks: cells with Ames and 10.00 give Ames|10.00|. If Kettle is missing, the loop does not
    // run and the comparison below fails on an empty string.
    for (std::size_t at = html.find(">Kettle<"); at < html.size(); at = html.find('>', at + 1)) {
        const std::string word = html.substr(at + 1, html.find('<', at) - at - 1);
        words += word.find_first_not_of(" \n") == word.npos ? "" : word + "|";
    }
    EXPECT_THAT(words,
        testing::StartsWith("Kettle|Ladle|Sieve|Whisk|Total|Ames|10.00|20.00|0.00|0.00|30.00|"
                            "Bode &lt;i&gt;|0.00|0.00|40.00|0.00|40.00|Cruz|"));
}

TEST_F(Html, withoutAFileNameTheDestinationGetsOneWholeDocument)
{
    for (VXExportFormatType type : {vxEFTHTML32Standard, vxEFTExplorer32Extend, vxEFTNetScape20, vxEFTHTML40}) {
        std::string html = exportAs(type, "out.html");
        // The text after the comma is the start of a PNG file in base64. No HTML file name is set
        // in this test, so the logo has to be within the document.
        EXPECT_THAT(html, AllOf(HasSubstr("src=\"data:image/png;base64,iVBORw0KGgo"), HasSubstr("Whisk"))) << type;
        EXPECT_EQ(listFiles(), "out.html ");
    }
    // Further pages need names derived from that of the document, so without one the export is
    // refused.
    options.put(u"HTMLEnableSeparatedPages", true);
    EXPECT_THAT([&] { report(u"Export", false); },
        testing::ThrowsMessage<std::runtime_error>(HasSubstr("need an HTML file name")));
}

TEST_F(Html, textsHaveTheDirectionAndTheFormsOfTheirLanguage)
{
    report(u"FormulaFields")(u"Add", u"Plain", u"'פלדה A2.'"); // a value that is drawn without line breaking
    section(u"GF1")(u"AddFieldObject", u"{@Plain}", 0, 0).put(u"CanGrow", false);
    addText(u"RH", u"צבע.", {1440, 0, 6000, 300});
    addText(u"RH", u"海直商事", {1440, 300, 6000, 600});
    EXPECT_THAT(exportAs(vxEFTHTML40, "out.html"),
        AllOf(HasSubstr("<html lang=\"en-US\">"), HasSubstr("\" dir=\"rtl\">פלדה A2.<"),
            HasSubstr("\" dir=\"rtl\">צבע.<"), HasSubstr("\" lang=\"zh-CN\">海直商事<")));

    // The characters of 海直商事 alone are taken for Chinese. Kana in another text of the report makes
    // them Japanese, even though that text is never printed.
    addText(u"RF", u"またのご利用を", {1440, 0, 6000, 300}); // on no page, as the section is suppressed
    EXPECT_THAT(exportAs(vxEFTHTML40, "out.html"), HasSubstr("\" lang=\"ja-JP\">海直商事<"));
}

TEST_F(Html, framesThatTouchHaveOneLineBetweenThem)
{
    Twips left = 100;
    // The pitches grow by 67 twips, about 4.5 pixels, so the edges fall on different fractions of
    // a pixel and rounding errors would show.
    for (const Twips pitch : {600, 667, 734, 801, 868}) {
        const Late cell = addText(u"GF2", u"cell", {left, 100, left + pitch - 60, 300}); // with the lines around it
        for (const char16_t* side : {u"LeftLineStyle", u"TopLineStyle", u"RightLineStyle", u"BottomLineStyle"})
            cell.put(side, +vxLSSingleLine);
        left += pitch;
    }
    const std::string html = exportNamed("cells.html");
    const std::regex frame(
        "report-border\" style=\"left:([0-9]+)px;top:[0-9]+px;width:([0-9]+)px[^>]*></div>\n[^\n]*cell<");
    std::vector<int> starts, ends;
    // The footer is repeated for each group, so only its first five cells are taken.
    for (std::sregex_iterator found(html.begin(), html.end(), frame), end; found != end && starts.size() < 5; ++found) {
        starts.push_back(std::stoi((*found)[1]));
        // The last column of pixels within the frame. A frame at 10 with a width of 41 ends in
        // column 50, and the next has to start in 50 too, so that both draw the same line.
        ends.push_back(starts.back() + std::stoi((*found)[2]) - 1);
    }
    ASSERT_EQ(starts.size(), 5U);
    EXPECT_TRUE(std::equal(starts.begin() + 1, starts.end(), ends.begin()))
        << testing::PrintToString(starts) << testing::PrintToString(ends);
}

// A table whose cells have no upper lines, so that each line is drawn once.
TEST_F(Html, uprightLinesGoOnFromRowToRow)
{
    Twips top = 0;
    for (const Twips pitch : {400, 680, 360, 1000, 400, 420}) {
        const Late cell = addText(u"GF2", u"cell", {100, top, 2000, top + pitch - 40}); // with the line below it
        for (const char16_t* side : {u"LeftLineStyle", u"RightLineStyle", u"BottomLineStyle"})
            cell.put(side, +vxLSSingleLine);
        top += pitch;
    }
    const std::string html = exportNamed("cells.html");
    const std::regex frame("top:([0-9]+)px;width:[0-9]+px;height:([0-9]+)px[^>]*></div>\n[^\n]*cell<");
    std::size_t count = 0;
    int end = 0;
    for (std::sregex_iterator found(html.begin(), html.end(), frame), last; found != last; ++found, ++count) {
        const int start = std::stoi((*found)[1]);
        // Six rows make one footer, and the first of each has no row above it. Here end is the
        // first pixel below a row: with a top of 20 and a height of 27 it is 47, and a next row at
        // 48 would leave a gap in the upright lines.
        EXPECT_TRUE(count % 6 == 0 || start <= end) << start << " after " << end;
        end = start + std::stoi((*found)[2]);
    }
    EXPECT_GE(count, 6U);
}

TEST_F(Html, aColouredCellCoversNoThinnerLineAboveIt)
{
    section(u"RF").put(u"Suppress", false);
    // Runs nine times, with tops from 0 to 5624, which is the number of cells expected below.
    for (Twips top = 0; top < 6000; top += 703) { // so that the edges fall on other parts of a pixel
        section(u"RF")(u"AddBoxObject", 1500, top, 4500, top + 300).put(u"LineThickness", 15);
        const Late cell = addText(u"RF", u"total", {1500, top + 300, 4500, top + 560});
        cell.put(u"BackColor", 0xF0E0D0);
        cell.put(u"BottomLineStyle", +vxLSSingleLine);
    }
    std::istringstream html(exportNamed("cells.html"));
    std::vector<int> lineEnds, cellStarts;
    // The tops of cells count from their section and those of drawings from the page, so only the
    // cells need this added before the two can be compared.
    int sectionTop = 0;
    std::smatch found;
    for (std::string line; std::getline(html, line);) {
        if (std::regex_search(line, found, std::regex("^<div style=[^>]*top:([0-9]+)px")))
            sectionTop = std::stoi(found[1]);
        else if (std::regex_search(line, found, std::regex("report-border. style=.left:100px;top:([0-9]+)px")))
            cellStarts.push_back(sectionTop + std::stoi(found[1]));
        else if (std::regex_search(line, found,
                     std::regex(
                         "report-drawing. style=.left:[0-9]+px;top:([0-9]+)px;width:2[0-9]+px;height:(2[0-9]+)px")))
            lineEnds.push_back(std::stoi(found[1]) + std::stoi(found[2]));
    }
    EXPECT_EQ(cellStarts.size(), 9U);
    // Pairs each box with the cell below it: the box may end where the cell starts, but not
    // further down. Lists of different length are unequal, so a box that was not found fails as
    // well.
    EXPECT_TRUE(std::ranges::equal(lineEnds, cellStarts, std::less_equal()))
        << testing::PrintToString(lineEnds) << testing::PrintToString(cellStarts);
}

TEST_F(Html, isPrintedOnThePaperOfTheReport)
{
    report.put(u"PaperSize", std::int32_t {vxPaperLegal});
    // Legal paper measures 8.5 by 14 inches, which at 96 pixels to the inch is 816 by 1344.
    EXPECT_THAT(exportAs(vxEFTHTML40, "out.html"), HasSubstr("@page{margin:0;size:816px 1344px}"));
}

TEST_F(Html, theNavigatorOfOneFileLinksToItsPages)
{
    options.put(u"HTMLHasPageNavigator", true);
    std::string html = exportNamed("out.html");
    expectTidy(html);
    EXPECT_EQ(countOf(html, "<nav"), 3U);
    // The report has three pages, so a link to a fourth would lead nowhere.
    EXPECT_THAT(html,
        AllOf(HasSubstr("<a href=\"#page-2\">Next"), HasSubstr("id=\"page-2\""), HasSubstr("<a href=\"#last-page\">"),
            HasSubstr("id=\"last-page\""), Not(HasSubstr("#page-4"))));
}

TEST_F(Html, separatePagesLinkToEachOtherAndReplaceEarlierOnes)
{
    options.put(u"HTMLEnableSeparatedPages", true);
    EXPECT_THAT(exportNamed("out.html"), AllOf(HasSubstr("Ames"), Not(HasSubstr("Bode")), Not(HasSubstr("<nav"))));

    options.put(u"HTMLHasPageNavigator", true);
    // On the first page Previous is plain text, as there is nothing to link to.
    EXPECT_THAT(exportNamed("out.html"), AllOf(HasSubstr("<span>Previous"), HasSubstr("\"out.page3.html\">Last")));
    EXPECT_EQ(listFiles(), "out.html out.page2.html out.page3.html out.picture1.png ");
    std::string second = contentOf(folder / "out.page2.html");
    expectTidy(second);
    EXPECT_THAT(second,
        AllOf(HasSubstr("Bode"), HasSubstr("Page 2 of 3"), HasSubstr("\"out.html\">Previous"),
            HasSubstr("\"out.page3.html\">Next")));

    // One customer leaves a single page. The pages 2 and 3 of the export before, and the empty
    // files made here under names of earlier pictures, have to be gone after the next export.
    report.put(u"RecordSelectionFormula", u"{sales.customer} = 'Cruz'");
    for (const char* earlier : {"out.picture1.jpg", "out.picture2.png", "out.picture2.jpg", "out.picture3.jpg"})
        std::ofstream(folder / earlier).flush();
    exportNamed("out.html");
    EXPECT_EQ(listFiles(), "out.html out.picture1.png ");
}

TEST_F(Html, aFailedExportLeavesTheEarlierDocumentAndTidiesUpAfterAKilledOne)
{
    options.put(u"HTMLEnableSeparatedPages", true);
    exportNamed("out.html");
    std::string sums = "cd " + folder.getPath() + " && ls -A && cksum *";
    // Taken before the folder of a killed export is imitated. As ls -A lists hidden names, the
    // comparison after the failed export holds only if that folder was removed and each earlier
    // file kept its checksum.
    std::string earlier = outputOf(sums);
    outputOf("cd " + folder.getPath() + " && mkdir .~out.html.parts && echo half >.~out.html.parts/out.html");

    // Gives 1/2 on page 1 and 1 on page 2, and divides by zero on page 3, so the export fails
    // after it has got through the first pages.
    report(u"FormulaFields")(u"Add", u"Late", u"WhilePrintingRecords; 1 / (3 - PageNumber)");
    addField(u"{@Late}");
    EXPECT_THROW(exportNamed("out.html"), std::runtime_error);
    EXPECT_EQ(outputOf(sums), earlier);
    EXPECT_THROW(exportNamed("missing/out.html"), std::runtime_error);
}

} // namespace

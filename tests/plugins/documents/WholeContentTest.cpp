// What a page shows is whole, or is seen to be missing. These tests compare the pixels of pages.
#include "lumo/Host.h"

namespace {

constexpr const char16_t* table = u"lines";

class WholeContent : public HostTest {
protected:
    // The member lines is initialised before this body runs, so the data file exists when its
    // table is added.
    WholeContent() { report(u"Database")(u"Tables")(u"Add", text(lines.getPath()), table); }

    // Returns the pixels of the first page at 72 dots an inch, without the header of the picture.
    std::string draw(const Late& which) const
    {
        EXPECT_EQ(exportPdf(which, folder / "page.pdf"), "");
        // With -singlefile the picture is named page.pgm, without a page number. Both files stay
        // in the folder until the next call, and some tests read them after draw.
        outputOf("pdftoppm -r 72 -gray -singlefile " + folder / "page.pdf" + " " + folder / "page");
        const std::string picture = contentOf(folder / "page.pgm");
        // The result still begins with the four characters "255\n", the end of the header, which
        // hasInk and rowOf skip. If they aren't found, the result is empty.
        return picture.substr(std::min<std::size_t>(picture.find("255\n"), picture.size()));
    }
    std::string draw() const { return draw(report); }
    // Tells whether a pixel is darker than the given grey, which itself doesn't count. The cast
    // matters where char is signed, as white would be negative there. Pixels must have the four
    // leading characters of draw, since substr throws on a shorter string.
    static bool hasInk(const std::string& pixels, int lightest = 0x80)
    {
        return std::ranges::any_of(
            pixels.substr(4), [=](char grey) { return static_cast<unsigned char>(grey) < lightest; });
    }
    Late section(std::u16string_view code) const { return report(u"Sections")[code]; }
    // The name is that of a new subreport, or of the file of an imported one. The frame has no border.
    Late addSubreport(std::u16string_view member, const Variant& name) const
    {
        // Without its lines the frame leaves no ink of its own, so what a test sees comes from the
        // content.
        const Late frame = section(u"RH")(member, name, 0, 0);
        for (const char16_t* side : {u"LeftLineStyle", u"TopLineStyle", u"RightLineStyle", u"BottomLineStyle"})
            frame.put(side, std::int32_t {vxLSNoLine});
        return frame;
    }
    static void widen(const Late& object)
    {
        // At 20 twips a pixel this is 450 by 150 pixels, meant to be ample for the texts that are
        // compared.
        object.put(u"Width", 9000);
        object.put(u"Height", 3000);
    }

    // The single row makes the details appear once. Its values are long, so that narrow frames
    // can't hold them.
    DataFile lines {"create table lines (day date, at time, moment datetime, done boolean, n double, name varchar(60));"
                    "insert into lines values ('2024-12-25', '22:35:10', '2024-12-25 22:35:10', 1, 1234567.5,"
                    "  'Wilhelmina Wagenknecht-Westermann, Wuppertal')"};
};

TEST_F(WholeContent, framesThatNobodyHasSizedFollowTheirContent)
{
    using Change = void (*)(const Late&);
    struct {
        const char* name;
        const char16_t* text;
        Change change;
    } const cases[] = {
        {"another text", u"No.", [](const Late& object) { object(u"SetText", u"Rechnungsempfänger"); }},
        {"a larger font", u"Stock list", [](const Late& object) { object(u"Font").put(u"Size", 23.5); }},
        {"two lines", u"Stock", [](const Late& object) { object(u"SetText", u"Stock\nof the year"); }},
        {"an address", u"Harbour Ltd\nQuay 3\n\nBristol\nUK", [](const Late&) {}},
        {"a longer address", u"Harbour",
            [](const Late& object) {
                // Seven lines need more height and the smaller font needs less, so the frame has
                // to follow two changes in turn.
                object(u"SetText", u"Harbour\nQuay\nSouth\nBristol\nAvon\nUK\nat 3");
                object(u"Font").put(u"Size", 8);
            }},
        {"wide characters", u"Stock", [](const Late& object) { object.put(u"CharacterSpacing", 300); }},
        {"a date", u"Printed on ", [](const Late& object) { object(u"FieldElements")(u"Add", 12, u"PrintDate"); }},
        {"a long name", u"Dear ", [](const Late& object) { object(u"FieldElements")(u"Add", 6, u"{lines.name}"); }},
        {"a large date", u"On ",
            [](const Late& object) {
                // Positions count from 1: "On " has three characters, so the field goes to 4, just
                // as 12 follows the eleven of "Printed on ".
                object(u"FieldElements")(u"Add", 4, u"{lines.moment}");
                object(u"FieldElements")[1](u"Font").put(u"Size", 20);
            }},
    };
    // Each text is drawn in the frame that resulted from the change, and again in a much larger
    // one. Equal pixels mean that the first frame cut off nothing and broke no line. The object is
    // deleted at the end, so that the next case starts on an empty page.
    for (const auto& [name, words, change] : cases) {
        SCOPED_TRACE(name);
        const Late object = details()(u"AddTextObject", words, 200, 100);
        change(object);
        const std::string followed = draw();
        widen(object);
        // Two blank pages would be equal as well, so the first must show something.
        EXPECT_TRUE(hasInk(followed));
        // Comparing the strings outside the macro keeps a failure from printing whole pictures.
        EXPECT_EQ(followed == draw(), true);
        details()(u"DeleteObject", object);
    }
}

TEST_F(WholeContent, aFrameThatWasSizedStays)
{
    const Late object = details()(u"AddTextObject", u"Stock", 200, 100);
    object.put(u"Width", 400);
    // The longer text would widen a frame that follows its content, but setting the width has
    // ended that.
    object(u"SetText", u"Stock of the year");
    EXPECT_EQ(object(u"Width").number(), 400);
}

// A page that lacks a digit says so, with the signs that a number has in its place.
TEST_F(WholeContent, valuesThatDoNotFitAreSeenToBeMissing)
{
    // Draws one field alone in a frame of 330 by 240 twips, which is 16.5 by 12 points, and
    // removes it again. As the frame can't grow, a long value has to be replaced by signs.
    const auto drawNarrow = [&](const char16_t* field, VXAlignment alignment) {
        const Late object = addField(field);
        object.put(u"CanGrow", false);
        object.put(u"Width", 330);
        object.put(u"Height", 240);
        object.put(u"HorAlignment", std::int32_t {alignment});
        object(u"Font").put(u"Bold", false); // names of groups are bold
        const std::string pixels = draw();
        details()(u"DeleteObject", object);
        return pixels;
    };
    // GroupName needs a group by day to refer to. The header and footer of that group are
    // suppressed below, so that only the field in the details is drawn.
    report(u"AddGroup", 0, report(u"Database")(u"Tables")[1](u"Fields")[1], std::int32_t {vxGCDaily},
        std::int32_t {vxAscendingOrder});
    section(u"GH1").put(u"Suppress", true);
    section(u"GF1").put(u"Suppress", true);
    for (const VXAlignment alignment : {vxLeftAlign, vxRightAlign, vxHorCenterAlign}) {
        // The number serves as the pattern: every other kind of value must leave exactly the same
        // pixels at the same alignment, so all of them show the same signs.
        const std::string ofNumber = drawNarrow(u"{lines.n}", alignment);
        EXPECT_TRUE(hasInk(ofNumber));
        for (const char16_t* field :
            {u"{lines.day}", u"{lines.at}", u"{lines.moment}", u"GroupName ({lines.day}, \"daily\")"})
            EXPECT_TRUE(drawNarrow(field, alignment) == ofNumber) << KTString(field).toUtf8() << " " << alignment;
    }
}

TEST_F(WholeContent, valuesInTextsAreSeenToBeMissing)
{
    // A value within a text gets one sign for each of its characters: ten for 12/25/2024, twelve
    // for 1,234,567.50. A name isn't replaced but wrapped, so its first word remains.
    const struct {
        const char16_t* field;
        const char16_t* shown;
    } cases[] = {
        {u"{lines.day}", u"On ##########"}, {u"{lines.n}", u"On ############"}, {u"{lines.name}", u"On Wilhelmina"}};
    for (const VXAlignment alignment : {vxLeftAlign, vxRightAlign, vxHorCenterAlign}) {
        for (const auto& [field, shown] : cases) {
            const Late object = details()(u"AddTextObject", u"On ", 0, 0);
            object(u"FieldElements")(u"Add", 4, field);
            object.put(u"HorAlignment", std::int32_t {alignment});
            object.put(u"Width", 800);
            object.put(u"Height", 240);
            const std::string pixels = draw();
            // SetText replaces the field along with the text, so the same frame now draws the
            // expected characters literally. The picture of the field must therefore be taken
            // before.
            object(u"SetText", shown);
            EXPECT_TRUE(pixels == draw()) << KTString(shown).toUtf8() << " " << alignment;
            details()(u"DeleteObject", object);
        }
    }
}

// A character that is seen in part stands in all formats, which cut it at the frame as the page does.
TEST_F(WholeContent, aDateBelowAHebrewLineIsShown)
{
    const std::u16string hebrew = u"הזמנה מספר ארוכה\n";
    const Late object = details()(u"AddTextObject", hebrew, 0, 0);
    object.put(u"Width", 2200);
    object.put(u"Height", 600);
    // The line has 17 UTF-16 units with its newline, so the date goes to position 18, the start of
    // the second line.
    object(u"FieldElements")(u"Add", static_cast<std::int32_t>(hebrew.size() + 1), u"{lines.day}");
    const std::string pixels = draw();
    object(u"SetText", hebrew + u"12/25/2024");
    EXPECT_TRUE(pixels == draw());
}

TEST_F(WholeContent, allFormatsHaveTheSameCharacters)
{
    const Late object = details()(u"AddTextObject", u"Voucher 77812", 0, 0);
    // The width that fits the text is kept, so that each step narrows the frame from there and the
    // steps don't add up.
    const std::int32_t whole = object(u"Width").number();
    const Late options = report(u"ExportOptions");
    for (const std::int32_t missing : {10, 40, 70, 130, 300}) {
        object.put(u"Width", whole - missing);
        std::string shown = print();
        // Even with 300 twips missing, which is 15 points, only the last three digits may go.
        EXPECT_EQ(shown.starts_with("Voucher 77"), true);
        for (const VXExportFormatType type : {vxEFTExactRichText, vxEFTHTML40}) {
            options.put(u"FormatType", std::int32_t {type});
            options.put(u"DiskFileName", text(folder / "out"));
            report(u"Export", false);
            const std::string document = contentOf(folder / "out");
            const std::size_t start = document.find("Voucher");
            ASSERT_NE(start, document.npos);
            // The text ends at the next tag in HTML, or at the next closing brace in RTF. What
            // lies before that must be what print shows at this width.
            EXPECT_EQ(document.substr(start, document.find_first_of("<}", start) - start), shown) << missing;
        }
    }
}

TEST_F(WholeContent, marksKeepTheColourOfTheirField)
{
    lines.run("update lines set name = 'A <b>bold</b> word'");
    const Late field = addField(u"{lines.name}");
    // The plus turns the enumerator into a plain integer, as std::int32_t {...} does elsewhere.
    field.put(u"TextFormat", +vxHTMLText);
    const Late text = details()(u"AddTextObject", u"Dear ", 0, 600);
    text(u"FieldElements")(u"Add", 6, u"{lines.name}");
    text(u"FieldElements")[1].put(u"TextFormat", +vxHTMLText);
    EXPECT_TRUE(hasInk(draw()));
    // White text on white paper leaves no ink. A bold part that kept another colour, in the field
    // or within the text, would still be seen below.
    for (const Late& object : {field, text})
        object.put(u"TextColor", 0xFFFFFF);
    EXPECT_FALSE(hasInk(draw()));
}

TEST_F(WholeContent, underlinesEndWithTheLastWordOfALine)
{
    const Late object = details()(u"AddTextObject", u"Voucher", 0, 0);
    object(u"Font").put(u"Underline", true);
    object.put(u"Width", 1000);
    object.put(u"Height", 900);
    for (const char16_t* text : {u"Voucher 77812", u"קבלה קבלה"}) {
        object(u"SetText", text);
        const std::string pixels = draw();
        std::u16string broken = text;
        // The first picture has the words broken by the width of the frame, the second by a
        // newline in place of the space. They are equal only if the space at the end of the line
        // has no underline.
        broken[broken.find(u' ')] = u'\n';
        object(u"SetText", broken);
        EXPECT_TRUE(pixels == draw()) << KTString(text).toUtf8();
    }
}

TEST_F(WholeContent, onlyTheFirstPageHasTheIndentOfAParagraph)
{
    // 4000 times ten characters make 40,000, enough for several pages.
    std::u16string words;
    for (int i = 0; i < 4000; ++i)
        words += u"and so on ";
    const Late object = details()(u"AddTextObject", words, 0, 0);
    object.put(u"Width", 8000);
    object.put(u"CanGrow", true);
    // The paragraph must be allowed to split, or there would be no later page on which the indent
    // could wrongly return.
    object.put(u"KeepTogether", false);
    object.put(u"FirstLineIndent", 333);
    const Late options = report(u"ExportOptions");
    options.put(u"DestinationType", +vxEDTDiskFile);
    options.put(u"DiskFileName", text(folder / "out"));
    for (const VXExportFormatType type : {vxEFTExactRichText, vxEFTEditableRichText}) {
        options.put(u"FormatType", +type);
        report(u"Export", false);
        const std::string document = contentOf(folder / "out");
        // The last indent has to be in the first half of the document. If there is none at all,
        // rfind returns npos, the largest value, and the check fails as well.
        EXPECT_LT(document.rfind("\\fi333"), document.size() / 2) << type;
    }
}

TEST_F(WholeContent, turnedNumbersThatDoNotFitAreMissingInAllFormats)
{
    const Late number = addField(u"{lines.n}");
    number.put(u"TextRotationAngle", +vxRotate90);
    number.put(u"CanGrow", false);
    number.put(u"Width", 1500);
    // A turned number runs along the height, so 600 twips are what it has to fit into, and the
    // width of 1500 doesn't help.
    number.put(u"Height", 600);
    const Late options = report(u"ExportOptions");
    options.put(u"DestinationType", +vxEDTDiskFile);
    for (const VXExportFormatType type : {vxEFTExactRichText, vxEFTHTML40}) {
        options.put(u"FormatType", std::int32_t {type});
        options.put(u"DiskFileName", text(folder / "out"));
        report(u"Export", false);
        const std::string document = contentOf(folder / "out");
        // Signs must be there, and the leading digits of 1,234,567.5 must not.
        EXPECT_TRUE(document.find("####") != document.npos && document.find("1,234") == document.npos) << type;
    }
}

// A font has a style for letters that it lacks itself, which mustn't depend on how it was chosen.
TEST_F(WholeContent, chineseHasOneStyle)
{
    const Late object = details()(u"AddTextObject", u"价格", 0, 0);
    const std::string asMade = draw();
    object(u"Font").put(u"Name", u"Times New Roman");
    // This shows that the name of the font does change the Chinese letters. Without it, the
    // equality below would prove nothing.
    EXPECT_FALSE(draw() == asMade);
    object(u"Font").put(u"Name", u"Arial");
    EXPECT_TRUE(draw() == asMade);
}

TEST_F(WholeContent, subreportsGrowWithWhatIsPutIntoThem)
{
    const Late frame = addSubreport(u"AddSubreportObject", u"Inner");
    const Late inner = frame(u"OpenSubreport");
    // The subreport has its own database, so the table must be added there too before a field can
    // use it.
    inner(u"Database")(u"Tables")(u"Add", text(lines.getPath()), table);
    // The field starts far to the right, so the frame has to grow for it to be seen.
    const Late amount = inner(u"Sections")[u"D"](u"AddFieldObject", u"{lines.n}", 9300, 0);
    const std::string grown = draw();
    frame.put(u"Width", 11000);
    EXPECT_TRUE(hasInk(grown));
    EXPECT_TRUE(grown == draw());
    // The frame is 11000 wide by now. This makes sure that the field ends within it, so that the
    // picture compared above had the whole number.
    EXPECT_GE(frame(u"Width").number(), 9300 + amount(u"Width").number());
}

TEST_F(WholeContent, importedSubreportsGrowWithTheirFiles)
{
    const std::string source = folder / "source.rpt";
    const Late original = application(u"NewReport");
    original(u"Database")(u"Tables")(u"Add", text(lines.getPath()), table);
    // Saves after each column, so that the file always has the state that an import should find.
    const auto addColumn = [&](const char16_t* field, int left) {
        original(u"Sections")[u"D"](u"AddFieldObject", field, left, 0);
        original(u"SaveAs", text(source), std::int32_t {vxDefaultFileFormat});
    };
    addColumn(u"{lines.day}", 0);
    const Late frame = addSubreport(u"ImportSubreport", text(source));
    // The import has seen only the first column. The second reaches the file afterwards, so only
    // reading it again can bring it into the frame.
    addColumn(u"{lines.n}", 8000);
    EXPECT_TRUE(frame(u"ReimportSubreport").isTrue());
    const std::string grown = draw();
    frame.put(u"Width", 11000);
    EXPECT_TRUE(grown == draw());
}

TEST_F(WholeContent, framesAsWideAsThePageHaveTheirRightBorders)
{
    const Late frame = addSubreport(u"AddSubreportObject", u"Inner");
    const Late inner = frame(u"OpenSubreport")(u"Sections")[u"RH"];
    const std::int32_t whole = details()(u"Width").number();
    // The places are the page itself, a subreport narrower than the page and one as wide. The
    // subreport frame is resized in each round, though the first doesn't use it.
    for (const auto& [place, width] : {std::pair {details(), whole}, {inner, 5000}, {inner, whole}}) {
        frame.put(u"Width", width);
        // An empty text leaves only the borders to be seen, which the check for a blank page
        // confirms before any is set.
        const Late object = place(u"AddTextObject", u"", 0, 0);
        object.put(u"Width", width);
        object.put(u"Height", 300);
        EXPECT_FALSE(hasInk(draw())) << width;
        for (const VXLineStyle style : {vxLSSingleLine, vxLSDashLine, vxLSDotLine}) {
            object.put(u"RightLineStyle", +style);
            // Dashes and dots may come out as pale pixels at 72 dots an inch, so for them anything
            // darker than 0xF0 counts.
            EXPECT_TRUE(hasInk(draw(), style == vxLSSingleLine ? 0x80 : 0xF0)) << width << " " << style;
        }

        object.put(u"LeftLineStyle", std::int32_t {vxLSDoubleLine}); // It moves the others to the right.
        object.put(u"RightLineStyle", std::int32_t {vxLSNoLine});
        // The left line already gives ink, so only a comparison with the picture without the right
        // line can show that the latter is there.
        const std::string open = draw();
        object.put(u"RightLineStyle", std::int32_t {vxLSDoubleLine});
        EXPECT_FALSE(draw() == open) << width;
        place(u"DeleteObject", 1);
    }
}

TEST_F(WholeContent, framesKeepTheirRightBordersWhereACrossTabGoesOnToTheRight)
{
    const Late frame = section(u"PH")(u"AddTextObject", u"", 0, 0);
    frame.put(u"Width", details()(u"Width").number());
    frame.put(u"RightLineStyle", std::int32_t {vxLSSingleLine});
    const std::string onOneSheet = draw();
    EXPECT_TRUE(hasInk(onOneSheet));
    const Late crossTab = section(u"RF")(u"AddCrossTabObject", 0, 0);
    crossTab(u"SummaryFields")(u"Add", u"{lines.n}");
    // Five fields in both directions make the table too wide for one sheet.
    for (const char16_t* field : {u"{lines.day}", u"{lines.at}", u"{lines.moment}", u"{lines.name}", u"{lines.n}"}) {
        crossTab(u"RowGroups")(u"Add", field);
        crossTab(u"ColumnGroups")(u"Add", field);
    }
    // Only the top tenth of the picture is compared, as the cross-tab further down differs in any
    // case.
    const std::size_t header = onOneSheet.size() / 10;
    EXPECT_TRUE(draw().substr(0, header) == onOneSheet.substr(0, header));
    // page.pdf is still the one from the last draw. A second page proves that the table really
    // went on to the right.
    EXPECT_THAT(outputOf("pdfinfo " + folder / "page.pdf"), testing::ContainsRegex("Pages: +2"));
}

// A table that is drawn with lines has its last ones there.
TEST_F(WholeContent, linesLieOverWhatUnderlaysThem)
{
    const Late mark = section(u"PH")(u"AddTextObject", u" ", 0, 0);
    widen(mark);
    // This grey is lighter than the limit of hasInk, and the text is a mere space, so the mark
    // alone doesn't count as ink.
    mark.put(u"BackColor", 0xE0E0E0);
    section(u"PH").put(u"UnderlaySection", true);
    EXPECT_FALSE(hasInk(draw()));
    details()(u"AddLineObject", 500, 50, 5000, 50);
    // Ink can come only from the line, and only if the mark, which underlays the details, doesn't
    // cover it.
    EXPECT_TRUE(hasInk(draw()));
}

TEST_F(WholeContent, linesAlongTheEdgesOfThePageAreShown)
{
    const Late frame = addSubreport(u"AddSubreportObject", u"Inner");
    frame.put(u"Width", 5000);
    const std::pair<Late, int> places[] = {
        {section(u"PF"), details()(u"Width").number()}, {frame(u"OpenSubreport")(u"Sections")[u"RF"], 5000}};
    for (const auto& [place, width] : places) {
        const std::int32_t height = place(u"Height").number();
        // Both lines end in the lower right corner: the first runs down the right edge, from
        // (width, 0), the second along the bottom, from (0, height).
        for (const TwipPoint start : {TwipPoint {width, 0}, TwipPoint {0, height}}) {
            EXPECT_FALSE(hasInk(draw()));
            const Late line = place(u"AddLineObject", start.x, start.y, width, height);
            line.put(u"LineThickness", 60);
            // A line of 60 twips, or 3 points, on the very edge must not make the section higher,
            // or it would no longer be at the edge.
            EXPECT_EQ(place(u"Height").number(), height);
            EXPECT_TRUE(hasInk(draw())) << width << " from " << start.x << "," << start.y;
            place(u"DeleteObject", line);
        }
    }
}

TEST_F(WholeContent, thinFramesAsWideAsThePageHaveTheirRightSide)
{
    const std::int32_t width = details()(u"Width").number();
    const Late box = details()(u"AddBoxObject", 0, 0, width, 9000);
    box.put(u"LineStyle", std::int32_t {vxLSDashLine});
    const std::string pixels = draw();
    // The second line of the header has the width and the height, as in "612 792", and stoul stops
    // at the space, so it gives the width.
    const std::size_t columns = std::stoul(outputOf("head -c 15 " + folder / "page.pgm" + " | sed -n 2p"));
    const auto rowOf = [&](std::size_t row) { return pixels.substr(4 + row * columns, columns); };
    // A single row may fall into a gap of the dashed line. So the darkest value of each column is
    // collected over 100 rows, starting from white. The box is 9000 twips or 450 pixels high,
    // which leaves these rows between its upper and lower lines.
    std::string darkest(columns, '\xFF');
    for (std::size_t row = 200; row < 300; ++row) { // between the upper and the lower line
        const std::string line = rowOf(row);
        std::ranges::transform(darkest, line, darkest.begin(),
            [](unsigned char a, unsigned char b) { return static_cast<char>(std::min(a, b)); });
    }
    // One dark column for the left side and one for the right.
    EXPECT_EQ(std::ranges::count_if(darkest, [](unsigned char grey) { return grey < 0x80; }), 2);
}

TEST_F(WholeContent, amountsThatReachIntoTheMarginKeepTheirLastDigits)
{
    report.put(u"RightMargin", 1440);
    // The field starts 800 twips before the margin and is 1800 wide, so it reaches 1000 into the
    // margin of 1440. Right alignment puts its last digits there.
    const Late amount = details()(u"AddFieldObject", u"{lines.n}", details()(u"Width").number() - 800, 0);
    amount.put(u"Width", 1800);
    amount.put(u"HorAlignment", std::int32_t {vxRightAlign});
    const std::string reaching = draw();
    EXPECT_TRUE(hasInk(reaching));
    // Without a margin the same place belongs to the body of the page, where the number is drawn
    // in full.
    report.put(u"RightMargin", 0);
    EXPECT_TRUE(reaching == draw());

    // Beyond the edge of the paper there is no room.
    const std::int32_t left = amount(u"Left").number();
    const auto drawWith = [&](std::int32_t width) {
        // Counts from the stored position, so that a second call doesn't move the field further.
        amount.put(u"Left", left + 400);
        amount.put(u"Width", width);
        return draw();
    };
    // The field now starts 400 twips before the former margin, and 1840 - 400 = 1440 is just the
    // width of that margin. The 3000 below would end 1160 beyond the paper and must give the same
    // picture.
    const std::string narrow = drawWith(1840); // ends with the paper
    EXPECT_TRUE(hasInk(narrow));
    EXPECT_TRUE(drawWith(3000) == narrow);
}

} // namespace

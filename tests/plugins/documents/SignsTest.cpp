/*
 * Checks signs that need care on their way into a document: those of symbol fonts, letters in
 * fonts that aren't there, blanks without width, soft hyphens and the clear parts of a chart. Each
 * test puts them into the sample report and exports it to several formats. Text formats are
 * searched directly, while PDF files go through pdftotext or pdffonts first, and the chart is
 * checked by the pixels of its picture.
 */
#include "SampleReport.h"
#include "platform/pictures/Codecs.h"

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

using Signs = SampleReport;

constexpr VXExportFormatType documents[] = {vxEFTHTML40, vxEFTExactRichText, vxEFTEditableRichText};

// A reader may not have such a font, and a browser knows none of them.
TEST_F(Signs, symbolFontsGiveTheSignsOfThePage)
{
    // RTF has the sign's number in decimal, with a question mark for readers that don't know it:
    // 2713 in hex is 10003.
    const struct {
        const char16_t* face;
        const char16_t* text;
        const char* sign;
        const char* inRtf;
    } cases[] = {
        {u"Wingdings 2", u"P", "\u2713", "\\u10003?"},
        {u"Webdings", u"a", "\u2714", "\\u10004?"},
        {u"ZapfDingbats", u"8", "\u2718", "\\u10008?"},
        {u"Wingdings", u"\u00FD", "\u2612", "\\u9746?"},
        {u"Symbol", u"S", "\u03A3", "\\u931?"},
    };
    Twips top = 0;
    for (const auto& row : cases)
        addText(u"RH", row.text, {1440, top, 2000, top += 300})(u"Font").put(u"Name", row.face);
    // Gives 111 for any amount, but the sign now comes from a formula's value instead of a fixed
    // text.
    report(u"FormulaFields")(u"Add", u"box", u"Chr(111 + {sales.amount} - {sales.amount})");
    section(u"RH")(u"AddFieldObject", u"{@box}", 3000, 0)(u"Font").put(u"Name", u"Wingdings");
    for (const VXExportFormatType type : documents) {
        const std::string document = exportAs(type, "out");
        for (const auto& [face, text, sign, inRtf] : cases)
            EXPECT_THAT(document, HasSubstr(type == vxEFTHTML40 ? sign : inRtf)) << type << KTString(face).toUtf8();
        // No name such as "Wingdings" or "Webdings" may be left, or a reader would apply that font
        // to the new sign.
        EXPECT_THAT(document, AllOf(HasSubstr(type == vxEFTHTML40 ? "\u25A1" : "\\u9633?"), Not(HasSubstr("dings"))));
    }
    exportAs(vxEFTPortableDocFormat, "out.pdf");
    const std::string page = outputOf("pdftotext " + folder / "out.pdf" + " -");
    const std::string lines = exportAs(vxEFTText, "out.txt");
    const std::string values = exportAs(vxEFTCommaSeparatedValues, "out.csv");
    for (const auto& row : cases) {
        for (const std::string& shown : {page, lines, values})
            EXPECT_THAT(shown, HasSubstr(row.sign));
    }
}

// A reader may have it, and its letters may be wider than those that the page has room for.
TEST_F(Signs, aMissingFontIsReplacedInAllFormats)
{
    // The first name leads to a font with serifs, Times New Roman, and the second to Arial.
    addText(u"RH", u"Letter", {1440, 0, 4000, 600})(u"Font").put(u"Name", u"Absent Garamond");
    addText(u"RH", u"Note", {1440, 600, 4000, 900})(u"Font").put(u"Name", u"Absent");
    for (const VXExportFormatType type : documents) {
        EXPECT_THAT(
            exportAs(type, "out"), AllOf(HasSubstr("Times New Roman"), HasSubstr("Arial"), Not(HasSubstr("Absent"))))
            << type;
    }
    exportAs(vxEFTPortableDocFormat, "out.pdf");
    EXPECT_THAT(outputOf("pdffonts " + folder / "out.pdf"), HasSubstr("LiberationSerif"));
}

TEST_F(Signs, valuesHaveNoBlankWithoutWidth)
{
    addText(u"RH", u"Ann\n\u200BSmith", {1440, 0, 4000, 600});
    for (const VXExportFormatType type : {vxEFTText, vxEFTCommaSeparatedValues})
        EXPECT_THAT(exportAs(type, "out"), AllOf(HasSubstr("Smith"), Not(HasSubstr("\u200B")))) << type;
}

TEST_F(Signs, aWordHasAHyphenWhereItsLineBreaks)
{
    // 173 is the soft hyphen, which shows only where a line breaks. The word has two of them.
    report(u"FormulaFields")(u"Add", u"word", u"'Kinder' & ChrW(173) & 'garten' & ChrW(173) & 'tasche'");
    const Late word = section(u"RH")(u"AddFieldObject", u"{@word}", 5000, 0);
    word.put(u"Width", 1250); // two parts
    word.put(u"CanGrow", true);
    exportAs(vxEFTPortableDocFormat, "out.pdf");
    // Without the option, the program joins the word.
    EXPECT_THAT(outputOf("pdftotext -raw " + folder / "out.pdf" + " -"), HasSubstr("garten-\ntasche"));
    EXPECT_THAT(exportAs(vxEFTHTML40, "out.html"), AllOf(HasSubstr("garten-<"), HasSubstr(">tasche<")));
    // Lines are fixed in this form, so the hyphen is a plain one at the end of its run.
    EXPECT_THAT(exportAs(vxEFTExactRichText, "out.rtf"), HasSubstr("garten-}"));
    // Here the word processor breaks the lines, so both places stay as optional hyphens.
    EXPECT_THAT(exportAs(vxEFTEditableRichText, "out.rtf"), HasSubstr("Kinder\\-garten\\-"));

    // A soft hyphen at the end of the text has no break after it, so it must not appear.
    report(u"FormulaFields")[1].put(u"Text", u"'Garten' & ChrW(173)"); // where nothing follows
    EXPECT_THAT(exportAs(vxEFTHTML40, "out.html"), HasSubstr(">Garten<"));
    EXPECT_THAT(exportAs(vxEFTExactRichText, "out.rtf"), Not(HasSubstr("Garten-")));
}

TEST_F(Signs, aChartLetsItsSectionShineThrough)
{
    section(u"RH").put(u"BackColor", 0x80FFFF);
    const Late chart = section(u"RH")(u"AddGraphObject", std::int32_t {vxDetailGraph}, 0, 100);
    chart(u"ConditionFields")(u"Add", u"{sales.product}");
    chart(u"SummaryFields")(u"Add", u"{sales.amount}");
    // The HTML export gets its file name here as well as from exportAs.
    options.put(u"HTMLFileName", text(folder / "out.html"));
    exportAs(vxEFTHTML40, "out.html");
    bool hasChart = false;
    // The pictures are files beside the page, so they are found by their ending.
    for (const auto& file : std::filesystem::directory_iterator(folder.getPath())) {
        if (file.path().extension() != ".png")
            continue;
        const std::string png = contentOf(file.path().string());
        const auto bitmap = plat::Picture::load(std::as_bytes(std::span(png)))->getBitmap();
        // Passes over small pictures such as the logo, which is 8 pixels wide.
        if (bitmap->width < 100)
            continue;
        hasChart = true;
        // The fourth pixel of the fourth row lies outside the drawing and must be fully clear.
        EXPECT_EQ(bitmap->pixels[3 * bitmap->width + 3] >> 24, 0U);
        // The chart itself must be there, not just a clear picture.
        EXPECT_GT(std::ranges::count_if(bitmap->pixels, [](std::uint32_t pixel) { return pixel >> 24 == 255; }), 1000);
    }
    // Without this, the test would pass if no chart had been written.
    EXPECT_TRUE(hasChart);
}

} // namespace

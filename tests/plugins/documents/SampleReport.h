/*
 * Builds a report with groups, pictures, links, a subreport and awkward letters, for tests of the
 * document formats. The constructor loads a small table and lays out the sections through the
 * report's object model. A test then changes what it needs by section and addText, and exportAs
 * sets the format and the file, runs the export and gives back the file's content. Report and
 * options are shared by all these calls, so each change stays for the exports that follow in the
 * same test.
 */
#pragma once

#include "ktlib/base/Geometry.h"
#include "lumo/Host.h"
#include "platform/com/SafeArray.h"
#include "platform/pictures/Picture.h"
#include "platform/pictures/PictureFiles.h"

// A report of three pages, one for each customer, with every kind of thing that a document must show.
class SampleReport : public HostTest {
protected:
    // Has the special signs of HTML and of RTF, letters outside Latin-1, and a last sign that
    // takes two units in UTF-16.
    static constexpr std::u16string_view awkwardText = u"<b>R&D</b> \"{\\x}\" Tŷ €𝄞";
    static constexpr std::u16string_view longText =
        u"Goods remain our property until they have been paid for in full, and may be taken back at any time.";

    // The members below are ready before this runs, so the table's file exists when it is added.
    // The table must come before the groups, which take its fields.
    SampleReport()
    {
        report(u"Database")(u"Tables")(u"Add", text(shop.getPath()), u"sales");
        report.put(u"ReportTitle", u"Sales </title>{");
        for (std::int16_t level : {0, 1}) {
            // Levels count from 0 but fields from 1, so level 0 groups by the customer and level 1
            // by the town.
            report(u"AddGroup", level, report(u"Database")(u"Tables")[1](u"Fields")[level + 1],
                std::int32_t {vxGCAnyValue}, std::int32_t {vxAscendingOrder});
        }
        section(u"GH1")(u"AddFieldObject", u"{sales.customer}", 0, 0);
        section(u"GH1").put(u"BackColor", 0xF0E0D0);
        section(u"GH2")(u"AddFieldObject", u"{sales.town}", 300, 0);
        // Gives each customer a page of its own.
        report(u"Areas")[u"GF1"].put(u"NewPageAfter", true);
        section(u"RF").put(u"Suppress", true);
        addField(u"{sales.product}").put(u"Left", 600);
        addField(u"{sales.amount}").put(u"Left", 5000);
        designHeaders();
        options.put(u"DestinationType", std::int32_t {vxEDTDiskFile});
    }

    Late section(std::u16string_view code) const { return report(u"Sections")[code]; }

    Late addText(std::u16string_view code, std::u16string_view content, const TwipRect& rect) const
    {
        Late object = section(code)(u"AddTextObject", content, rect.left, rect.top);
        object.put(u"Width", rect.width());
        object.put(u"Height", rect.height());
        return object;
    }

    // Makes the first page wider than the paper.
    Late addWideCrossTab() const
    {
        // Leaves two sales, with two towns for the rows and two products for the columns.
        report.put(u"RecordSelectionFormula", u"{sales.customer} = 'Cruz'");
        // Most of the paper goes to the margin, so that even this small table passes its right
        // edge.
        report.put(u"LeftMargin", 8000);
        const Late crossTab = section(u"RH")(u"AddCrossTabObject", 0, 1900);
        crossTab(u"RowGroups")(u"Add", u"{sales.town}");
        crossTab(u"ColumnGroups")(u"Add", u"{sales.product}");
        crossTab(u"SummaryFields")(u"Add", u"{sales.amount}");
        return crossTab;
    }

    // The file stays in the folder, where a test can give it to other programs. A later export
    // with the same name replaces it.
    std::string exportAs(VXExportFormatType type, const std::string& name) const
    {
        options.put(u"FormatType", std::int32_t {type});
        options.put(u"DiskFileName", text(folder / name));
        report(u"Export", false);
        return contentOf(folder / name);
    }

    static void expectTidy(const std::string& html)
    {
        ScratchFolder scratch;
        // The stream closes at the end of this line, so tidy reads the whole page.
        std::ofstream(scratch / "page.html") << html;
        EXPECT_EQ(outputOf("tidy -quiet -errors " + scratch / "page.html"), "");
    }

    // One customer has markup in his name, and one amount is large enough for a thousands
    // separator.
    DataFile shop {R"(
        create table sales (customer varchar(20), town varchar(20), product varchar(20), amount double);
        insert into sales values ('Ames', 'Bath', 'Kettle', 10), ('Ames', 'York', 'Ladle', 20),
            ('Bode <i>', 'Kiel', 'Sieve', 40), ('Cruz', 'Lima', 'Whisk', 80), ('Cruz', 'Quito', 'Kettle', 1600);)"};
    const Late options = report(u"ExportOptions");

private:
    void designHeaders() const
    {
        // One value for each of the 8 x 4 = 32 pixels, opaque red with the alpha in the highest
        // byte.
        plat::Bitmap red {.width = 8, .height = 4, .pixels = std::vector<std::uint32_t>(32, 0xFFFF0000)};
        std::vector<std::byte> file = saveAsBitmapFile(red);
        ScratchFolder scratch;
        std::ofstream(scratch / "logo.bmp").write(reinterpret_cast<const char*>(file.data()), std::ssize(file));
        // Has room for the line at 600 below.
        section(u"PH").put(u"Height", 700);
        Late logo = section(u"PH")(u"AddPictureObject", text(scratch / "logo.bmp"), 8000, 0);
        logo.put(u"Width", 900);
        logo.put(u"Height", 450);
        section(u"PH")(u"AddLineObject", 0, 600, 9000, 600);

        section(u"RH").put(u"Height", 2200);
        addText(u"RH", awkwardText, {1440, 0, 6000, 300})(u"Font").put(u"Bold", true);
        Late terms = addText(u"RH", longText, {100, 400, 3100, 1500});
        terms.put(u"HorAlignment", std::int32_t {vxJustified});
        for (const char16_t* side : {u"LeftLineStyle", u"TopLineStyle", u"RightLineStyle", u"BottomLineStyle"})
            terms.put(side, std::int32_t {vxLSSingleLine});
        addText(u"RH", u"Upright", {7000, 400, 7300, 1500}).put(u"TextRotationAngle", std::int32_t {vxRotate90});
        // Surrounds both links, which take 4000..6000 x 400..1100.
        section(u"RH")(u"AddBoxObject", 3900, 350, 6100, 1200);

        // The quotes of the first address need escapes in a document. The second is a script,
        // which the tests don't want to find in one.
        for (auto [top, address] : {std::pair {400, u"https://example.org/?a=1&b=\"2\""}, {800, u"javascript:go()"}}) {
            Late link = addText(u"RH", u"Link", {4000, top, 6000, top + 300});
            link.put(u"HyperlinkType", std::int32_t {vxHyperlinkWebsite});
            link.put(u"HyperlinkText", address);
        }
        Late subreport = section(u"RH")(u"AddSubreportObject", u"Notes", 200, 1700);
        subreport(u"OpenSubreport")(u"Sections")[u"RH"](u"AddTextObject", u"Inner note", 0, 0);
    }
};

inline std::size_t countOf(std::string_view text, std::string_view part)
{
    std::size_t count = 0;
    // Goes on one letter after each find, so parts that overlap count, too: "aa" is twice in
    // "aaa".
    for (std::size_t at = text.find(part); at != text.npos; at = text.find(part, at + 1))
        ++count;
    return count;
}

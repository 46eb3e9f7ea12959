/*
 * Writes a page with a cross-tab in the page format, reads it back and compares cells, spans,
 * colours and lines with what was formatted. The fixture fills the table, builds the run on it and
 * puts the cross-tab into the report header, in this order, since each needs the one before. The
 * tests then delete records or change the style before they read page 1, so that the page is
 * formatted with these changes.
 */
#include "print/format/encapsulation/ReadPage.h"
#include "reportdef/TestCrossTab.h"

#include <gmock/gmock.h>

namespace {

// 300 rows in two levels by 300 columns, of which few cells are filled.
class GridRecords : public testing::Test {
protected:
    pages::Page read(const PFEncapsulationProperties& properties = {}, std::uint32_t part = 1)
    {
        // The page must be asked for first, because run.info is null until then.
        const PFPagePtr page = run.page(1);
        return readBothWays(*page, *run.info, properties, part);
    }
    static const pages::Grid& findGrid(const pages::Page& page, std::size_t index = 0)
    {
        return *page.sections.at(0).objects.at(index).grid;
    }
    // Keeps only the lines that show a text and sorts them, so two dumps can be compared although
    // they list the cells in different orders.
    static std::vector<std::string> sortedLines(const KTString& dump)
    {
        std::vector<std::string> lines;
        std::istringstream text(dump.toUtf8());
        for (std::string line; std::getline(text, line);) {
            if (line.find('"') != line.npos)
                lines.push_back(line);
        }
        std::ranges::sort(lines);
        return lines;
    }
    void keepOnly(int count) { data.run(("delete from t where n > " + std::to_string(count)).c_str()); }

    // n / 3 is an integer division: a0 holds the records 1 and 2, a1 holds 3 to 5, and a100 only
    // 300.
    DataFile data {"create table t (a varchar(9), b varchar(9), n int);"
                   "with recursive i(n) as (select 1 union all select n + 1 from i where n < 300)"
                   "insert into t select 'a' || (n / 3), 'b' || n, n from i"};
    TestPages run {data, {9000, 3000}};
    RDCrossTabObject& crossTab =
        addCrossTab(run.report, run.use(run.report.reportHeader()), {u"t.a", u"t.b"}, {u"t.n"}, {u"t.n"});
};

TEST_F(GridRecords, everyObjectIsReadBackInItsCell)
{
    for (bool isIndented : {false, true}) {
        crossTab.style.keepColumnsTogether = isIndented;
        crossTab.style.indentLabels = {isIndented, isIndented};
        require(crossTab.getDefinition().showSummaryLabels(isIndented));
        // Without this the second round would go on with the page information of the first style.
        run.startAnew();
        const pages::Page page = read();
        EXPECT_EQ(sortedLines(page.dump()), sortedLines(run.page(1)->dump()));
        for (const pages::Grid::Cell& cell : findGrid(page).cells) {
            ASSERT_EQ(cell.objects.size(), 1u);
            // The intersection equals the object's own rectangle only if the object lies wholly
            // inside its cell.
            ASSERT_EQ(cell.objects[0].rect.intersectionWith(cell.rect), cell.objects[0].rect);
        }
    }
}

TEST_F(GridRecords, headingsSpanTheirRowsAndColumns)
{
    keepOnly(2);
    crossTab.getDefinition().getGroup(RDGridAxis::rows, 0).backgroundColour = 7;
    crossTab.getDefinition().getGroup(RDGridAxis::columns, 1).backgroundColour = 9;
    const pages::Page page = read();
    std::string spans;
    std::string colours;
    for (const pages::Grid::Cell& cell : findGrid(page).cells) {
        using std::to_string;
        if (!cell.isHeading)
            colours += cell.background == pages::noColour ? "-" : to_string(cell.background);
        else
            spans += to_string(cell.firstRow) + to_string(cell.lastRow) + "x" + to_string(cell.firstColumn)
                + to_string(cell.lastColumn) + " ";
    }
    // Each entry gives the first and last row, then the first and last column: 13x00 is a heading
    // in column 0 beside rows 1 to 3, and 44x01 covers both heading columns in row 4.
    EXPECT_EQ(spans, "11x11 13x00 22x11 33x11 44x01 00x22 00x33 00x44 ");
    // One character for each of the twelve cells in rows 1 to 4 and columns 2 to 4. In the last
    // row the colour 7 of the row group also replaces the 9 of the columns.
    EXPECT_EQ(colours, "99-99-99-777");
    // Ten borders, three lines between rows and two between columns, and the lines between the headings.
    EXPECT_EQ(findGrid(page).lines.size(), 10u + 3 + 2 + 6 + 2);
}

TEST_F(GridRecords, aHorizontalPageHasOnlyItsPiece)
{
    PFEncapsulationProperties properties;
    properties.valueFormat = PFEncapsulationProperties::horizontalPages;
    const pages::Page page = read(properties, 2);
    ASSERT_EQ(page.sections[0].objects.size(), 1u);
    for (const pages::Grid::Cell& cell : findGrid(page).cells)
        EXPECT_TRUE(cell.rect.left >= 60 && cell.rect.right < page.size.width);
}

TEST_F(GridRecords, damagedPagesGiveACodeOrAPage)
{
    // Every byte costs two more reads of the page, so one record keeps the loop short.
    keepOnly(1);
    const PFPagePtr page = run.page(1);
    const std::vector<std::byte> intact = require(storeToPageArchive(*page, 1, *run.info, {}));
    ASSERT_FALSE(pages::readPage(intact).failed());
    for (std::size_t at = 0; at < intact.size(); ++at) {
        std::vector<std::byte> bytes = intact;
        // The exclusive or always changes the byte. The result is ignored, as the page may still
        // be readable; the call only has to return. A page that is cut short must fail, even at
        // length zero.
        bytes[at] ^= std::byte {0x83};
        (void)pages::readPage(bytes);
        EXPECT_TRUE(pages::readPage(std::span(intact).first(at)).failed());
    }
}

} // namespace

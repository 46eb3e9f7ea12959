/*
 * Tests the line styles of a grid apart from any grid: how related lines share a width, how the
 * kinds swap when the grid is turned, and how styles are read from records that hold fewer lines.
 * The first two tests work on a plain RDGridLineStyles, while the last writes records to an
 * archive and loads them.
 */
#include "ktlib/archive/RecordType.h"
#include "reportdef/TestCrossTab.h"

using enum RDGridLine;

TEST(GridLines, shareTheirWidthWithRelatedKinds)
{
    RDGridLineStyles lines;
    lines.setWidth(cellsHorizontal, 500);
    for (RDGridLine kind : {rowLabelsHorizontal, cellsHorizontal, totalRowInCells, totalRowInLabels})
        EXPECT_EQ(lines.getEffectiveWidth(kind), 360);
    EXPECT_EQ(lines.getEffectiveWidth(cellsVertical), 0);

    lines.setDrawn(cellsHorizontal, false);
    // A line that is not drawn still takes up its width as long as a related one is drawn.
    EXPECT_EQ(lines.getEffectiveWidth(cellsHorizontal), 360);
    lines.setDrawn(rowLabelsVertical, false); // and with it the horizontal lines of the labels
    EXPECT_EQ(lines.getEffectiveWidth(cellsHorizontal), 0);

    lines.setLineStyle(totalRowInCells, vxLSDashLine);
    // A dashed line has no width of its own, so choosing the style resets the width of its
    // relatives too. Conversely, setting a width turns the style back to a single line.
    EXPECT_EQ(lines.getLineStyle(rowLabelsHorizontal).width, 0);
    lines.setWidth(cellsHorizontal, 20);
    EXPECT_EQ(lines.getLineStyle(totalRowInCells).lineStyle, vxLSSingleLine);
}

TEST(GridLines, turnWithTheGrid)
{
    RDGridLineStyles lines;
    // Each line gets its own number as its colour, which shows where it went after the turn.
    for (std::uint32_t i = 0; i < gridLineCount; ++i)
        lines.setColour(static_cast<RDGridLine>(i), i);
    RDGridLineStyles turned = lines;
    turned.transpose();
    const std::uint32_t partners[] = {7, 6, 10, 11, 8, 9, 1, 0, 4, 5, 2, 3, 13, 12, 15, 14, 18, 19, 16, 17};
    for (std::size_t i = 0; i < gridLineCount; ++i) {
        auto kind = static_cast<RDGridLine>(i);
        EXPECT_EQ(turned.getLineStyle(kind).colour, partners[i]);
        EXPECT_NE(isHorizontal(kind), isHorizontal(forAxis(RDGridAxis::columns, kind)));
    }
}

TEST(GridLines, ofOlderFilesLendTheirWidthsToTheTotalLines)
{
    TestReport report;
    TestArchive old(report);
    ASSERT_TRUE(storeRecord(old.archive, {RecordType::gridLineStyles, 0x0700, 1}, &old).succeeded());
    // Just 16 lines are written. Only records 6 and 12 have a width of 30, so the widths checked
    // below tell which records they came from.
    for (Twips kind = 0; kind < 16; ++kind)
        ASSERT_TRUE(storeRecord(old.archive, RDGridLineStyle {.width = kind == 6 || kind == 12 ? 30 : 45}).succeeded());
    ASSERT_TRUE(storeRecord(old.archive, {RecordType::endOfGridLineStyles, 0x0700, 0}, &old).succeeded());

    RDGridLineStyles lines;
    ASSERT_TRUE(lines.load(old.toRead(), RecordType::crossTabColumn).succeeded());
    EXPECT_EQ(lines.getLineStyle(totalColumnInLabels), (RDGridLineStyle {.width = 30, .isDrawn = false}));
    EXPECT_EQ(lines.getLineStyle(totalRowInCells).width, 45);
    // Reading goes on where the first load stopped, behind the end record, because toRead() is not
    // called again.
    EXPECT_TRUE(lines.load(old.archive, RecordType::crossTabColumn).succeeded()); // there are no more
}

/*
 * Draws small figures on white bitmaps and compares them with pictures in text, one character for
 * a pixel: '#' is black, '.' is white and '+' lies between. The helper makes a bitmap with a
 * surface on it, passes the surface to a lambda and then converts the bitmap. Brush, clip, origins
 * and mix last as long as that surface, so steps within one lambda build on each other while
 * separate pictures start anew. The last test has no bitmap and compares heights of wrapped text.
 */
#include "Picture.h"

namespace plat {
namespace {

template <typename Draw>
std::string drawn(std::int32_t width, std::int32_t height, Draw draw)
{
    Bitmap bitmap = whiteBitmap(width, height);
    std::unique_ptr<Surface> surface = createBitmapSurface(bitmap);
    draw(*surface);
    // The surface still exists here, so its drawing must have reached the bitmap without waiting
    // for its destruction.
    return toText(bitmap);
}

const Brush hollow {.style = BrushStyle::hollow};
const Brush black {.colour = 0};

TEST(Surface, rectanglesLeaveOutTheirRightAndBottomEdges)
{
    EXPECT_EQ(drawn(12, 6,
                  [](Surface& surface) {
                      surface.setBrush(hollow);
                      // Right and bottom are exclusive: 1 to 5 gives an outline in columns and
                      // rows 1 to 4.
                      surface.drawRectangle({1, 1, 5, 5});
                      surface.fillRectangle({6, 1, 8, 5}, black);
                      surface.setPen({PenStyle::none});
                      surface.setBrush(black);
                      // Going without a pen doesn't shrink the figure: 9 to 11 still fills columns
                      // 9 and 10.
                      surface.drawRectangle({9, 1, 11, 5});
                  }),
        "............\n"
        ".####.##.##.\n"
        ".#..#.##.##.\n"
        ".#..#.##.##.\n"
        ".####.##.##.\n"
        "............\n");
}

TEST(Surface, linesLeaveOutTheirLastPixel)
{
    EXPECT_EQ(drawn(9, 6,
                  [](Surface& surface) {
                      surface.moveTo({1, 1});
                      surface.lineTo({4, 1});
                      // The first line paints columns 1 to 3. Pixel (4, 1) comes from this one as
                      // its start, and (4, 4) stays white as its end.
                      surface.lineTo({4, 4}); // continues where the last one ended
                      surface.moveTo({8, 5});
                      // Drawn leftwards, the line leaves out its left end: columns 8, 7 and 6 are
                      // black, 5 is not.
                      surface.lineTo({5, 5});
                  }),
        ".........\n"
        ".####....\n"
        "....#....\n"
        "....#....\n"
        ".........\n"
        "......###\n");
}

TEST(Surface, drawsRoundCorners)
{
    EXPECT_EQ(drawn(12, 8,
                  [](Surface& surface) {
                      surface.setBrush(hollow);
                      // The size {6, 6} is that of the whole corner ellipse, so a corner takes 3
                      // pixels each way and the straight upper edge runs from column 3 to 8.
                      surface.drawRoundedRectangle({0, 0, 12, 8}, {6, 6});
                  }),
        ".++######++.\n"
        "+#+......+#+\n"
        "++........++\n"
        "#..........#\n"
        "#..........#\n"
        "++........++\n"
        "+#+......+#+\n"
        ".++######++.\n");
}

TEST(Surface, fillsOnlyInsideTheClipRegion)
{
    Region before;
    Region after;
    EXPECT_EQ(drawn(8, 5,
                  [&](Surface& surface) {
                      surface.setClip({.unlimited = false, .rectangles = {{0, 0, 3, 3}, {5, 2, 8, 5}}});
                      before = surface.getClip();
                      surface.save();
                      // Cuts both rectangles of the clip, which leaves {1, 1, 3, 3} and {5, 2, 7,
                      // 4}.
                      surface.intersectClip({1, 1, 7, 4});
                      surface.save();
                      // Nothing is left of the clip now. An empty region must stop the next fill
                      // altogether; taken for an unlimited one, it would blacken the whole
                      // picture.
                      surface.intersectClip({100, 100, 101, 101});
                      surface.fillRectangle({0, 0, 8, 5}, black);
                      surface.restore();
                      surface.fillRectangle({0, 0, 8, 5}, black);
                      surface.restore();
                      after = surface.getClip();
                      // Shows that the first clip is in force again: the column is filled in rows
                      // 0 to 2 and stops where the rectangle {0, 0, 3, 3} ends.
                      surface.fillRectangle({0, 0, 1, 5}, black);
                  }),
        "#.......\n"
        "###.....\n"
        "###..##.\n"
        ".....##.\n"
        "........\n");
    EXPECT_EQ(before, after);
}

TEST(Surface, mapsLogicalUnits)
{
    // Upwards from the lower left corner, two pixels for a unit.
    EXPECT_EQ(drawn(8, 6,
                  [](Surface& surface) {
                      surface.setExtents({1, 1}, {2, -2});
                      surface.setViewportOrigin({0, 6});
                      // With these extents and this origin, x becomes 2 * x and y becomes 6 - 2 *
                      // y, so (1, 1) lands on (2, 4).
                      EXPECT_EQ(surface.toDevice({1, 1}), (Point {2, 4}));
                      // The negative extent turns the rectangle over: its top maps to 6 and its
                      // bottom to 2, and rows 2 to 5 must be filled all the same.
                      surface.fillRectangle({0, 0, 1, 2}, black);
                      surface.setWindowOrigin({-2, 0});
                      // The window origin is subtracted before scaling, so x from 0 to 2 becomes 4
                      // to 8 on the device.
                      surface.fillRectangle({0, 0, 2, 1}, black);
                  }),
        "........\n"
        "........\n"
        "##......\n"
        "##......\n"
        "##..####\n"
        "##..####\n");
}

TEST(Surface, drawsBitmapsTurnedOverAndStretched)
{
    Bitmap source = whiteBitmap(3, 2);
    // Three black pixels in a corner look different after a turn in either direction, so a wrong
    // or missing turn shows.
    source.row(0)[0] = 0;
    source.row(0)[1] = 0;
    source.row(1)[0] = 0;
    EXPECT_EQ(drawn(12, 4,
                  [&](Surface& surface) {
                      surface.drawBitmap(source, {0, 0, 2, 2}, {0, 0, 4, 4}, Smooth::no);
                      // Top 2 and bottom 0 ask for a picture upside down: the lower source row
                      // "#.." comes out above "##.".
                      surface.drawBitmap(source, {0, 0, 3, 2}, {5, 2, 8, 0}, Smooth::no);
                      // Left 12 and right 9 mirror the picture. As its size doesn't change,
                      // smoothing must leave the pixels sharp.
                      surface.drawBitmap(source, {0, 0, 3, 2}, {12, 0, 9, 2}, Smooth::yes);
                  }),
        "####.#....##\n"
        "####.##....#\n"
        "##..........\n"
        "##..........\n");

    source.hasOpacity = true;
    // The high byte now counts as opacity: half opaque black over white gives '+', and black with
    // opacity 0 leaves the white below.
    source.row(0)[0] = 0x80000000;
    source.row(0)[1] = 0x00000000;
    source.row(1)[0] = 0xFF000000;
    EXPECT_EQ(drawn(2, 2,
                  [&](Surface& surface) {
                      surface.drawBitmap(source, {0, 0, 2, 2}, {0, 0, 2, 2}, Smooth::no);
                  }),
        "+.\n"
        "#.\n");
}

TEST(Surface, fillsPathsWithHolesAndMixes)
{
    EXPECT_EQ(drawn(10, 5,
                  [](Surface& surface) {
                      Path path;
                      // Whole numbers are pixel centres in a path, so -0.5 to 4.5 covers pixels 0
                      // to 4 without half covered edges.
                      path.addRectangle(-0.5, -0.5, 4.5, 4.5);
                      path.addRectangle(0.5, 0.5, 3.5, 3.5);
                      // Both rectangles belong to one path, which makes the inner one a hole;
                      // filled one after the other, they would give a solid square.
                      surface.drawPath(path, nullptr, &black);
                      surface.setMix(Mix::difference);
                      // The difference with white inverts what is there: in row 2, columns 2 and 3
                      // turn black while column 4, part of the frame, turns white.
                      surface.fillRectangle({2, 2, 8, 5}, {.colour = 0xFFFFFF});
                  }),
        "#####.....\n"
        "#...#.....\n"
        "#.##.###..\n"
        "#.##.###..\n"
        "##...###..\n");
}

TEST(Surface, drawsTextFromItsUpperEdge)
{
    auto letter = [](TextAlign align, Point position, std::int32_t escapement) {
        return drawn(14, 14, [&](Surface& surface) {
            // The escapement counts tenths of a degree counterclockwise, so 900 runs upwards and
            // 2700 downwards.
            surface.setFont(findFont({.height = -12, .escapement = escapement, .weight = 700, .face = u"Arial"}));
            surface.setTextAlign(align);
            surface.drawText(position, u"L");
        });
    };
    std::string upright = letter(TextAlign::left, {2, 0}, 0);
    EXPECT_EQ(upright,
        "..............\n"
        "..............\n"
        "...+..........\n"
        "..+#+.........\n"
        "..+#+.........\n"
        "..+#+.........\n"
        "..+#+.........\n"
        "..+#+.........\n"
        "..+#+.........\n"
        "..+#+++++.....\n"
        "..+######.....\n"
        "..............\n"
        "..............\n"
        "..............\n");
    // The text ends at 9 here and starts at 2 above; the pictures agree because the letter
    // advances 7 pixels.
    EXPECT_EQ(letter(TextAlign::right, {9, 0}, 0), upright);
    // The position stays on the upper edge of the turned text. For text that runs upwards that
    // edge is on the left, hence x = 0; in the next case it is on the right, hence x = 13.
    EXPECT_EQ(letter(TextAlign::left, {0, 12}, 900),
        "..............\n"
        "..............\n"
        "..............\n"
        "..............\n"
        "..............\n"
        ".........+#...\n"
        ".........+#...\n"
        ".........+#...\n"
        ".........+#...\n"
        "...+++++++#...\n"
        "..+########...\n"
        "...++++++++...\n"
        "..............\n"
        "..............\n");
    EXPECT_EQ(letter(TextAlign::left, {13, 2}, 2700),
        "..............\n"
        "..............\n"
        "..++++++++....\n"
        "..########+...\n"
        "..#+++++++....\n"
        "..#+..........\n"
        "..#+..........\n"
        "..#+..........\n"
        "..#+..........\n"
        "..............\n"
        "..............\n"
        "..............\n"
        "..............\n"
        "..............\n");
}

TEST(Surface, verticalFacesStandUprightInTextThatRunsDown)
{
    EXPECT_EQ(drawn(16, 16,
                  [](Surface& surface) {
                      // The '@' face lays its characters on their side, a quarter turn
                      // counterclockwise, and the escapement of 2700 turns them back.
                      surface.setFont(findFont({.height = -12, .escapement = 2700, .face = u"@MS Gothic"}));
                      surface.drawText({16, 1}, u"日");
                  }),
        "................\n"
        "................\n"
        "...++++++++.....\n"
        "...#++++++#.....\n"
        "...#......#.....\n"
        "...#......#.....\n"
        "...#......#.....\n"
        "...#++++++#.....\n"
        "...#......#.....\n"
        "...#......#.....\n"
        "...#......#.....\n"
        "...########.....\n"
        "...+......+.....\n"
        "................\n"
        "................\n"
        "................\n");
}

TEST(Surface, wrapsNotices)
{
    std::unique_ptr<Surface> surface = createInformation({});
    std::shared_ptr<Font> font = findFont({.height = -12, .face = u"Arial"});
    surface->setFont(font);
    std::int32_t line = font->getMetrics().height;
    // The result is the height the text takes, not the 10 of the rectangle.
    EXPECT_EQ(drawWrappedText(*surface, {0, 0, 500, 10}, u"one line"), line);
    EXPECT_EQ(drawWrappedText(*surface, {0, 0, 30, 10}, u"two lines"), 2 * line);
    EXPECT_EQ(drawWrappedText(*surface, {0, 0, 500, 10}, u"two\nlines"), 2 * line);
    // Even without any width, a line takes one character, so the wrapping moves on and "abc" gives
    // three lines.
    EXPECT_EQ(drawWrappedText(*surface, {0, 0, 0, 10}, u"abc"), 3 * line);
}

} // namespace
} // namespace plat

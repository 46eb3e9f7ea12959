/*
 * Plays metafiles into white bitmaps and compares the pixels. The first tests record with
 * MetafileSurface and measure the result against the same drawing made directly on a bitmap.
 * Others feed Metafile::fromBytes() with records put together by hand, enhanced ones through
 * EnhancedWriter and 16-bit ones in plainMetafile(), and look at single pixels. Record types are
 * plain numbers there, and header fields that a test can do without stay zero.
 */
#include "Scene.h"

#include "platform/files/Bytes.h"
#include "platform/pictures/Metafile.h"
#include "platform/pictures/PackedBitmap.h"
#include "platform/pictures/Thumbnail.h"

namespace plat {
namespace {

// As in the pixels of a Bitmap, with red in the high byte. Records have it in the low byte, hence
// redColour and blueColour.
constexpr std::uint32_t red = 0xFF0000;
constexpr std::uint32_t blue = 0x0000FF;
constexpr std::uint32_t white = 0xFFFFFF;

Bitmap play(const Metafile& metafile, std::int32_t width, std::int32_t height)
{
    Bitmap bitmap = whiteBitmap(width, height);
    metafile.play(*createBitmapSurface(bitmap), {0, 0, width, height});
    return bitmap;
}

struct Pixel {
    std::int32_t x;
    std::int32_t y;
    std::uint32_t colour;
};

void expectPixels(const Bitmap& bitmap, std::initializer_list<Pixel> pixels)
{
    for (Pixel pixel : pixels) {
        EXPECT_EQ(bitmap.row(pixel.y)[static_cast<std::size_t>(pixel.x)] & 0xFFFFFF, pixel.colour)
            << pixel.x << "," << pixel.y;
    }
}

Metafile recordScene(const Surface* reference, const Rect& frame = {})
{
    std::unique_ptr<MetafileSurface> surface = MetafileSurface::create(reference, frame, u"Mobelux\0Scene");
    drawScene(*surface);
    return surface->close();
}

TEST(Metafile, showsWhatWasDrawn)
{
    Bitmap direct = whiteBitmap(200, 150);
    drawScene(*createBitmapSurface(direct));
    Metafile metafile = recordScene(nullptr);
    EXPECT_LT(difference(play(metafile, 200, 150), direct), 0.1);
    // In hundredths of a millimetre at 96 pixels an inch: 200 / 96 * 2540 gives 5292.
    EXPECT_EQ(metafile.getSizeInMetric(), (Size {5292, 3969}));

    Bitmap large = whiteBitmap(400, 300);
    std::unique_ptr<Surface> surface = createBitmapSurface(large);
    // Doubled by the transform, a target of 200 by 150 fills the whole bitmap of 400 by 300.
    surface->setTransform({.xx = 2, .yy = 2});
    metafile.play(*surface, {0, 0, 200, 150});
    EXPECT_EQ(surface->getState().world, (Transform {.xx = 2, .yy = 2})); // left as it was
    EXPECT_LT(difference(large, play(metafile, 400, 300)), 0.1);
}

TEST(Metafile, keepsItsLookWhenItsHeaderIsChanged)
{
    // Exporters convert some of the header's lengths to other units.
    std::unique_ptr<Surface> printer = createPrinterInformation();
    Metafile metafile = recordScene(printer.get(), {0, 0, 706, 529});
    Bitmap before = play(metafile, 200, 150);

    std::vector<std::byte> bytes(metafile.getBytes().begin(), metafile.getBytes().end());
    std::optional<MetafileHeader> header = MetafileHeader::fromBytes(bytes);
    ASSERT_TRUE(header);
    EXPECT_EQ(header->frame, (Rect {0, 0, 706, 529}));
    // Bounds and device size double, while the millimetres are worked out anew at 56.7 units each,
    // or 1440 to the inch. The frame stays, and the picture must not change by a single pixel.
    header->bounds.right *= 2;
    header->bounds.bottom *= 2;
    header->deviceSize = {header->deviceSize.width * 2, header->deviceSize.height * 2};
    header->deviceMillimetres = {header->deviceSize.width * 10 / 567, header->deviceSize.height * 10 / 567};
    header->writeTo(bytes);

    std::optional<Metafile> changed = Metafile::fromBytes(bytes);
    ASSERT_TRUE(changed);
    EXPECT_EQ(difference(play(*changed, 200, 150), before), 0);
    EXPECT_LT(difference(before, play(recordScene(nullptr), 200, 150)), 3);
}

TEST(Metafile, keepsTextAsCharactersOrOutlines)
{
    Bitmap direct = whiteBitmap(200, 120);
    std::unique_ptr<MetafileSurface> recorder = MetafileSurface::create(nullptr);
    recorder->fillRectangle({0, 0, 200, 120}, {});
    // A plain pointer lets both surfaces stand in one list. The bitmap's is deleted at the end of
    // its round, the recorder stays with its unique_ptr.
    for (Surface* surface : {createBitmapSurface(direct).release(), static_cast<Surface*>(recorder.get())}) {
        surface->setBackground(true, colourOf(255, 255, 0));
        surface->setFont(findFont({.height = -20, .underline = 1, .face = u"Arial"}));
        surface->drawText({5, 5}, u"Größe");
        surface->drawText({5, 40}, u"شكرا"); // joined letters, from the right
        Rect clip {5, 80, 40, 90};
        surface->drawText({5, 80}, u"clipped", &clip);
        surface->setTextAlign(TextAlign::right);
        surface->drawText({195, 5}, u"right");
        if (surface != recorder.get())
            delete surface;
    }
    Metafile metafile = recorder->close();
    EXPECT_LT(difference(play(metafile, 200, 120), direct), 1);
    std::u16string_view text = u"Größe";
    std::span<const std::byte> units = std::as_bytes(std::span(text));
    // The word must be in the bytes as UTF-16 characters; glyph numbers wouldn't match.
    EXPECT_FALSE(std::ranges::search(metafile.getBytes(), units).empty());
}

// --- Metafiles of others, written by hand

class EnhancedWriter {
public:
    explicit EnhancedWriter(Size pixels)
    {
        // The bounds are in pixels with both edges included, the frame in hundredths of a
        // millimetre: 100 pixels give bounds up to 99 and a frame of 1000, which is 10 mm.
        m_out.write<std::uint32_t>(1);
        m_out.write<std::uint32_t>(88);
        for (std::int32_t value :
            {0, 0, pixels.width - 1, pixels.height - 1, 0, 0, pixels.width * 10, pixels.height * 10})
            m_out.write(value);
        m_out.write<std::uint32_t>(0x464D4520);
        // Among these are the size of the file and the number of records, so the reader has to do
        // without them.
        m_out.writeZeros(28);
        for (std::int32_t value : {1000, 1000, 100, 100}) // ten pixels a millimetre
            m_out.write(value);
    }
    template <typename... Values>
    EnhancedWriter& add(std::uint32_t type, Values... values)
    {
        // The size counts bytes and includes these first 8. Each value takes the size of its C++
        // type, so pass 32-bit ones: add(37, 1) makes 12 bytes.
        m_out.write(type);
        m_out.write(static_cast<std::uint32_t>(8 + (0 + ... + sizeof values)));
        (m_out.write(values), ...);
        return *this;
    }
    std::vector<std::byte> finish()
    {
        // The end record repeats its own size of 20 bytes as its last value. Finish a writer only
        // once.
        add(14, 0, 0, 20);
        return m_out.take();
    }

private:
    ByteWriter m_out;
};

Bitmap playWritten(EnhancedWriter& writer, std::int32_t width = 100, std::int32_t height = 100)
{
    std::optional<Metafile> metafile = Metafile::fromBytes(writer.finish());
    // ASSERT can't be used in a function that returns a value, so a metafile that isn't read gives
    // a white bitmap.
    EXPECT_TRUE(metafile);
    return metafile ? play(*metafile, width, height) : whiteBitmap(width, height);
}

// The high bit marks objects that are always there. Others are created under a small number, such
// as 1, before record 37 selects them.
constexpr std::uint32_t noPen = 0x80000008;
constexpr std::uint32_t noBrush = 0x80000005;
constexpr std::uint32_t blackBrush = 0x80000004;
constexpr std::uint32_t redColour = 0x0000FF;
constexpr std::uint32_t blueColour = 0xFF0000;

TEST(EnhancedMetafile, drawsPolygonsWithHoles)
{
    EnhancedWriter writer({100, 100});
    writer.add(37, noPen).add(39, 1, 0, redColour, 0).add(37, 1);
    // Squares from 10 to 90 and from 30 to 70. Both turn the same way, so the hole comes from
    // counting crossings and not from the direction.
    writer.add(8, 0, 0, 0, 0, 2, 8, 4, 4, 10, 10, 90, 10, 90, 90, 10, 90, 30, 30, 70, 30, 70, 70, 30, 70);
    expectPixels(playWritten(writer), {{20, 20, red}, {50, 50, white}, {5, 5, white}});
}

TEST(EnhancedMetafile, mapsByWindowLengthAndTransform)
{
    // Each time a square that covers the lower right quarter.
    EnhancedWriter window({100, 100});
    window.add(17, 8).add(9, 1000, 1000).add(11, 100, 100).add(37, noPen).add(37, blackBrush);
    window.add(43, 500, 500, 999, 999);
    EnhancedWriter lengths({100, 100}); // tenths of a millimetre, upwards
    // At ten pixels a millimetre a unit is one pixel, and y is negative below the top edge.
    lengths.add(17, 2).add(37, noPen).add(37, blackBrush).add(43, 50, -50, 100, -100);
    EnhancedWriter turned({100, 100}); // by a quarter, then moved
    turned.add(35, 0.F, 1.F, -1.F, 0.F, 100.F, 0.F).add(37, noPen).add(37, blackBrush);
    // The transform makes (x, y) into (100 - y, x), which takes the upper right quarter to the
    // lower right: (50, 0) goes to (100, 50).
    turned.add(3, 0, 0, 0, 0, 4, 50, 0, 100, 0, 100, 50, 50, 50);
    for (EnhancedWriter* writer : {&window, &lengths, &turned})
        expectPixels(playWritten(*writer), {{75, 75, 0}, {52, 52, 0}, {98, 98, 0}, {47, 75, white}, {75, 47, white}});
}

TEST(EnhancedMetafile, fillsAndClipsPaths)
{
    EnhancedWriter writer({100, 100});
    writer.add(37, noPen).add(39, 1, 0, blueColour, 0).add(37, 1);
    writer.add(33); // keep the state
    writer.add(59).add(42, 20, 20, 80, 80).add(60).add(67, 1); // see through a circle only
    // Only the upper half of the circle is filled: (22, 22) lies in the rectangle but outside the
    // circle.
    writer.add(43, 0, 0, 100, 50);
    writer.add(34, -1);
    // A triangle outside the circle, seen only because the record before brought back the state
    // without the clip. At x = 15 it reaches down to 96.75, so (15, 93) is inside.
    writer.add(59).add(27, 0, 90).add(54, 20, 90).add(54, 20, 99).add(61).add(60).add(62, 0, 0, 0, 0);
    expectPixels(
        playWritten(writer), {{50, 40, blue}, {22, 22, white}, {50, 60, white}, {15, 93, blue}, {3, 98, white}});
}

TEST(EnhancedMetafile, drawsArcsCounterClockwise)
{
    EnhancedWriter writer({100, 100});
    writer.add(37, noPen).add(37, blackBrush);
    writer.add(47, 0, 0, 100, 100, 100, 50, 50, 0); // a pie from the right to the top
    expectPixels(playWritten(writer), {{70, 30, 0}, {30, 30, white}, {70, 70, white}});
}

TEST(EnhancedMetafile, combinesBitmapsWithWhatIsThere)
{
    EnhancedWriter writer({100, 100});
    // Black, white and the opposite without a bitmap.
    writer.add(76, 0, 0, 0, 0, 0, 0, 50, 50, 0x42, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0);
    // Inverts x from 25 to 75: the half over the black square turns white, the other half black.
    writer.add(76, 0, 0, 0, 0, 25, 0, 50, 50, 0x550009, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0);
    expectPixels(playWritten(writer), {{10, 10, 0}, {30, 10, white}, {60, 10, 0}, {90, 10, white}});

    // A blue pixel for the whole picture. Its header of 40 bytes has room for 48.
    EnhancedWriter stretched({100, 100});
    // Offsets count from the start of the record: 80 for the header and 80 + 48 = 128 for the
    // pixel. The two -1 fill the gap, so a pixel read right behind the 40 bytes would be white.
    stretched.add(81, 0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 80, 48, 128, 4, 0, 0xCC0020, 100, 100, //
        40, 1, 1, 1 | 24 << 16, 0, 0, 0, 0, 0, 0, -1, -1, 0xFF);
    expectPixels(playWritten(stretched), {{50, 50, blue}});
}

// A picture of 16-bit records that begins with its place in the window.
std::vector<std::byte> plainMetafile(bool withPlace)
{
    ByteWriter out;
    if (withPlace) {
        // The box has 1000 by 500 units at 1000 to the inch, hence the 2540 by 1270 expected
        // later. The checksum at the end stays zero.
        out.write<std::uint32_t>(0x9AC6CDD7);
        for (int value : {0, 0, 0, 1000, 500, 1000, 0, 0, 0})
            out.write(static_cast<std::int16_t>(value));
    }
    for (int value : {1, 9, 0x300, 0, 0, 2, 0, 0, 0})
        out.write(static_cast<std::int16_t>(value));
    auto add = [&](std::uint16_t type, std::initializer_list<int> values) {
        // Sizes count 16-bit words: two for the size itself, one for the type, and the values.
        out.write(static_cast<std::uint32_t>(3 + values.size()));
        out.write(type);
        for (int value : values)
            out.write(static_cast<std::int16_t>(value));
    };
    add(0x020B, {0, 0});
    // Values come in reverse, y before x: a window 1000 wide and 500 high.
    add(0x020C, {500, 1000});
    add(0x02FA, {5, 0, 0, 0, 0}); // no pen
    add(0x02FC, {0, 0xFF, 0, 0}); // a red brush
    // Objects are numbered in the order in which they are made: 0 is the pen, 1 the brush.
    add(0x012D, {0});
    add(0x012D, {1});
    add(0x041B, {500, 500, 0, 0}); // the left half
    // Points have x first, unlike the rectangle above. The triangle leaves out the lower left of
    // this half, where (60, 40) stays white.
    add(0x0324, {3, 500, 0, 1000, 0, 1000, 500});
    add(0x0000, {});
    return out.take();
}

TEST(PlainMetafile, fillsItsTarget)
{
    std::optional<Metafile> placed = Metafile::fromBytes(plainMetafile(true));
    ASSERT_TRUE(placed);
    EXPECT_FALSE(placed->isEnhanced());
    EXPECT_EQ(placed->getSizeInMetric(), (Size {2540, 1270}));
    std::optional<Metafile> bare = Metafile::fromBytes(plainMetafile(false));
    ASSERT_TRUE(bare);
    for (const Metafile& metafile : {*placed, *bare})
        expectPixels(play(metafile, 100, 50), {{10, 40, red}, {45, 5, red}, {90, 10, red}, {60, 40, white}});
}

TEST(Thumbnail, holdsTheBitmap)
{
    std::vector<std::byte> block = makeThumbnail(PackedBitmap::fromBitmap(flag(), {0xFF0000, 0x0000FF}));
    ByteReader reader(block);
    EXPECT_EQ(reader.read<std::uint32_t>(), block.size() - 4);
    reader.skip(10);
    EXPECT_EQ(reader.read<std::uint16_t>(), 30);
    EXPECT_EQ(reader.read<std::uint16_t>(), 20);
    // The metafile begins at byte 20: after the length (4), the 10 skipped, width and height (2
    // each) and 2 more.
    std::optional<Metafile> metafile = Metafile::fromBytes(std::span(block).subspan(20));
    ASSERT_TRUE(metafile);
    EXPECT_EQ(difference(play(*metafile, 30, 20), flag()), 0);
}

} // namespace
} // namespace plat

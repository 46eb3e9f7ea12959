/*
 * Loads pictures from bytes in memory and checks their size, their pixels and what they draw on a
 * small page. The helpers produce the input: the same flag in seven kinds of file, TIFFs written
 * tag by tag, and samples from the data directory. A picture that loads can still have no bitmap,
 * so many tests check both steps. Other tests limit memory or work, to see that large scans are
 * neither lost nor decoded for each page. Random input has fixed seeds, which makes a failure
 * repeatable.
 */
#include "Scene.h"

#include "MemoryLimit.h"
#include "platform/com/Dispatch.h"
#include "platform/com/Variant.h"
#include "platform/files/Bytes.h"
#include "platform/files/File.h"
#include "platform/pictures/Codecs.h"
#include "platform/pictures/Metafile.h"
#include "platform/pictures/PackedBitmap.h"
#include "platform/pictures/Picture.h"
#include "platform/pictures/PictureFiles.h"
#include "platform/pictures/StandardPicture.h"
#include "platform/threads/JobLimit.h"

#include <fstream>
#include <random>

#include <unistd.h>

namespace plat {
namespace {

// A file that can't be read fails the test but doesn't stop it here. The name is widened letter by
// letter, which suits ASCII names only.
std::vector<std::byte> readSample(const char* name)
{
    std::string content;
    std::u16string path = u"data/";
    path.append(name, name + std::strlen(name));
    EXPECT_FALSE(readFile(path, content).failed()) << name;
    std::span<const std::byte> bytes = std::as_bytes(std::span(content));
    return {bytes.begin(), bytes.end()};
}

// At 300 dots per inch the 30 by 20 pixels measure 30 * 1440 / 300 = 144 by 96 twips. The gif and
// the metafile among the samples come out at 96 dots per inch instead, as 450 by 300.
Bitmap fineFlag()
{
    Bitmap bitmap = flag();
    bitmap.horizontalDpi = bitmap.verticalDpi = 300;
    return bitmap;
}

// One file with what Picture must find in it. The tolerance is the greatest difference from the
// flag that is allowed: 0 where the pixels are kept exactly, 12 for the JPEG, which changes them.
struct Sample {
    const char* name;
    std::vector<std::byte> bytes;
    PictureFormat format;
    Size twips;
    double tolerance;
};

// The same flag of 30 by 20 pixels in every format.
std::vector<Sample> makeSamples()
{
    Bitmap bitmap = fineFlag();
    std::unique_ptr<MetafileSurface> drawing = MetafileSurface::create(nullptr);
    drawing->drawBitmap(bitmap, {0, 0, 30, 20}, {0, 0, 30, 20}, Smooth::no);
    Metafile metafile = drawing->close();
    std::vector<std::byte> metafileBytes(metafile.getBytes().begin(), metafile.getBytes().end());
    PackedBitmap runs = PackedBitmap::fromBitmap(bitmap, {0xFF0000, 0x0000FF});
    runs.encodeRuns();
    return {
        {"bitmap file", saveAsBitmapFile(bitmap), PictureFormat::bitmap, {144, 96}, 0},
        {"packed bitmap", runs.toBytes(), PictureFormat::bitmap, {144, 96}, 0},
        {"jpeg", saveAsJpeg(bitmap), PictureFormat::jpeg, {144, 96}, 12},
        {"png", readSample("flag.png"), PictureFormat::png, {144, 96}, 0},
        {"tiff", readSample("flag.tif"), PictureFormat::tiff, {144, 96}, 0},
        {"gif", readSample("flag.gif"), PictureFormat::gif, {450, 300}, 0},
        {"metafile", metafileBytes, PictureFormat::enhancedMetafile, {450, 300}, 0},
    };
}

TEST(Picture, isKnownByItsContent)
{
    for (const Sample& sample : makeSamples()) {
        SCOPED_TRACE(sample.name);
        std::shared_ptr<const Picture> picture = Picture::load(sample.bytes);
        ASSERT_TRUE(picture);
        EXPECT_EQ(picture->getFormat(), sample.format);
        EXPECT_EQ(picture->getSizeInTwips(), sample.twips);
        ASSERT_TRUE(picture->getBitmap());
        EXPECT_LE(difference(*picture->getBitmap(), flag()), sample.tolerance);
        EXPECT_EQ(picture->getMetafile() != nullptr, sample.format == PictureFormat::enhancedMetafile);
        Bitmap page = whiteBitmap(30, 20);
        EXPECT_TRUE(picture->draw(*createBitmapSurface(page), {0, 0, 30, 20}));
        EXPECT_LE(difference(page, flag()), sample.tolerance);
        // drawPart takes the part to paint and the place of the whole picture. A half lands on the
        // same pixels as before only if it is scaled by the whole and not stretched to fill the
        // half.
        for (const Rect half : {Rect {0, 0, 15, 20}, Rect {15, 0, 30, 20}}) { // over the whole, which doesn't change
            const std::unique_ptr<Surface> surface = createBitmapSurface(page);
            surface->intersectClip(half);
            EXPECT_TRUE(picture->drawPart(*surface, half, {0, 0, 30, 20}));
        }
        EXPECT_LE(difference(page, flag()), sample.tolerance);
        std::optional<PackedBitmap> packed = PackedBitmap::fromBytes(picture->toPackedBitmap());
        ASSERT_TRUE(packed);
        EXPECT_EQ(packed->width, 30);
    }
    for (std::string_view text : {"", "B", "text that is no picture", "\xFF\xD8\xFF\xE0"})
        EXPECT_FALSE(Picture::load(std::as_bytes(std::span(text)))) << text;
}

TEST(Picture, readsFaxes)
{
    std::shared_ptr<const Picture> picture = Picture::load(readSample("fax.tif"));
    ASSERT_TRUE(picture && picture->getBitmap());
    EXPECT_EQ(picture->getBitmap()->row(3)[5] & 0xFFFFFF, 0U);
    EXPECT_EQ(picture->getBitmap()->row(3)[20] & 0xFFFFFF, 0xFFFFFFU);
}

TEST(Picture, readsSixteenBitPngs)
{
    for (const char* name : {"ramp-16.png", "ramp-16-interlaced.png"}) {
        std::shared_ptr<const Picture> picture = Picture::load(readSample(name));
        ASSERT_TRUE(picture && picture->getBitmap()) << name;
        // The pixels follow row by row, five to a row. Number 7 is column 2 of row 1, so it must
        // have red 100, green 100 and blue 0x80.
        for (std::uint32_t i = 0; i < 5 * 3; ++i)
            EXPECT_EQ(picture->getBitmap()->pixels[i], 0xFF000080 | i % 5 * 50 << 16 | i / 5 * 100 << 8) << name << i;
    }
}

// A grey picture whose stored rows are the bytes "abc" and "def", unless others are given as PackBits.
std::vector<std::byte> makeTiff(std::uint32_t orientation, Size size = {3, 2}, const std::string& packed = "")
{
    // The names count on from the last number given, so bits is 258 and compression 259. TIFF
    // wants its tags in rising order, and the list below keeps to that.
    enum : std::uint16_t { width = 256, height, bits, compression, photometric = 262, start = 273, orientationTag };
    constexpr std::uint16_t length = 279;
    constexpr std::uint32_t packBits = 32773;
    constexpr std::uint16_t longType = 4;
    const std::string content = packed.empty() ? "abcdef" : packed;
    const auto contentSize = static_cast<std::uint32_t>(content.size());
    const std::pair<std::uint16_t, std::uint32_t> tags[] = {{width, size.width}, {height, size.height}, {bits, 8},
        {compression, packed.empty() ? 1 : packBits}, {photometric, 1}, {start, 8}, {orientationTag, orientation},
        {length, contentSize}};
    ByteWriter file;
    // The closing zero of the literal is the fourth byte. II means that the low byte comes first,
    // and the star with the zero is the number 42.
    file.writeBytes(std::as_bytes(std::span("II*", 4)));
    file.write(8 + contentSize);
    file.writeBytes(std::as_bytes(std::span(content)));
    file.write(static_cast<std::uint16_t>(std::size(tags)));
    for (auto [tag, value] : tags) {
        file.write(tag);
        file.write(longType);
        file.write(std::uint32_t {1});
        file.write(value);
    }
    file.writeZeros(4);
    return {file.getBytes().begin(), file.getBytes().end()};
}

TEST(Picture, turnsTiffsUpright)
{
    // Entry n - 1 has the rows as orientation n shows them. For 6 the stored rows are turned a
    // quarter clockwise: the left column read from below, d and a, becomes the top row.
    const char* const shown[] = {
        "abc def ", "cba fed ", "fed cba ", "def abc ", "ad be cf ", "da eb fc ", "fc eb da ", "cf be ad "};
    for (std::uint32_t orientation = 1; orientation <= 8; ++orientation) {
        std::shared_ptr<const Picture> picture = Picture::load(makeTiff(orientation));
        ASSERT_TRUE(picture && picture->getBitmap());
        std::string rows;
        for (std::int32_t y = 0; y < picture->getBitmap()->height; ++y) {
            // Grey has the same value in all three channels, so the low byte is the stored letter.
            for (std::uint32_t pixel : picture->getBitmap()->row(y))
                rows += static_cast<char>(pixel);
            rows += ' ';
        }
        EXPECT_EQ(rows, shown[orientation - 1]);
        // At 96 dots per inch 3 pixels are 45 twips and 2 are 30. From orientation 5 on the sides
        // are swapped.
        EXPECT_EQ(picture->getSizeInTwips(), (orientation < 5 ? Size {45, 30} : Size {30, 45}));
    }
}

// Has two strips, and the colours in a list or, for two of them, white as the first one.
std::vector<std::byte> saveAsTiff(const PackedBitmap& bitmap)
{
    // TIFF rows end at the next whole byte, packed rows at the next multiple of four. With 61
    // pixels of 4 bits that is 31 bytes against 32, so only the first rowSize bytes of a row are
    // written.
    const std::size_t rowSize = (static_cast<std::size_t>(bitmap.width) * bitmap.bitsPerPixel + 7) / 8;
    // More than half of the rows, so that the rest fits into a second strip: 49 and 48 of 97.
    const auto firstRows = static_cast<std::uint32_t>(bitmap.height / 2 + 1);
    ByteWriter file;
    file.writeBytes(std::as_bytes(std::span("II*", 4)));
    file.write<std::uint32_t>(0); // the place of the tags
    for (std::int32_t y = 0; y < bitmap.height; ++y) {
        // TIFF begins with the top row here; a packed bitmap ends with it unless topRowFirst is
        // set.
        const std::int32_t stored = bitmap.topRowFirst ? y : bitmap.height - 1 - y;
        file.writeBytes(
            std::span(bitmap.bits).subspan(bitmap.getRowSize() * static_cast<std::size_t>(stored), rowSize));
    }
    // Returns where the list begins. Values of more than four bytes don't fit into their tag,
    // which holds their place instead, so the lists must be written before the tags.
    auto addList = [&file](const auto& values) {
        const auto start = static_cast<std::uint32_t>(file.getPosition());
        for (const auto value : values)
            file.write(value);
        return start;
    };
    const auto firstSize = static_cast<std::uint32_t>(rowSize * firstRows);
    const std::uint32_t places = addList(std::array {8U, 8 + firstSize});
    const std::uint32_t sizes =
        addList(std::array {firstSize, static_cast<std::uint32_t>(rowSize) * bitmap.height - firstSize});
    std::vector<std::uint16_t> channels;
    for (const int shift : {16, 8, 0}) {
        // All reds come first, then all greens, then all blues, with an entry for each possible
        // pixel value; missing colours become black. Times 257 widens 8 bits to 16: 255 becomes
        // 65535.
        for (std::size_t i = 0; i < std::size_t {1} << bitmap.bitsPerPixel; ++i)
            channels.push_back(i < bitmap.colours.size() ? (bitmap.colours[i] >> shift & 255) * 257 : 0);
    }
    const std::uint32_t colours = addList(channels);
    const bool isScan = bitmap.bitsPerPixel == 1;
    constexpr std::uint16_t isShort = 3, isLong = 4;
    const struct {
        std::uint16_t tag, type;
        std::uint32_t count, value;
    } tags[] = {{256, isLong, 1, static_cast<std::uint32_t>(bitmap.width)},
        {257, isLong, 1, static_cast<std::uint32_t>(bitmap.height)}, {258, isShort, 1, bitmap.bitsPerPixel},
        {259, isShort, 1, 1}, {262, isShort, 1, isScan ? 0U : 3U}, {273, isLong, 2, places},
        {278, isLong, 1, firstRows}, {279, isLong, 2, sizes},
        {320, isShort, static_cast<std::uint32_t>(channels.size()), colours}};
    const auto start = static_cast<std::uint32_t>(file.getPosition());
    file.write(static_cast<std::uint16_t>(std::size(tags)));
    for (const auto& [tag, type, count, value] : tags) {
        file.write(tag);
        file.write(type);
        file.write(count);
        // A single short also takes four bytes here: with the low byte first its own two bytes
        // lead, and zeros fill the rest.
        file.write(value);
    }
    file.writeZeros(4);
    file.writeAt(4, start);
    return {file.getBytes().begin(), file.getBytes().end()};
}

TEST(Picture, scansAndPalettesStayPacked)
{
    std::mt19937 random(5);
    for (const std::uint16_t bits : {1, 4, 8}) {
        PackedBitmap packed {.width = 61, .height = 97, .bitsPerPixel = bits};
        packed.colours = {0xFFFFFF, 0x000000};
        // With only 30 different values, the 254 further colours of 8 bits must repeat. The
        // factors 5, 3 and 7 stay below 256 even times 29, so no channel runs into the next.
        for (int colour = 2; colour < 1 << bits; ++colour) // some of them twice
            packed.colours.push_back(random() % 30 * 0x050307);
        packed.bits.resize(packed.getRowSize() * 97);
        std::ranges::generate(packed.bits, [&random] { return static_cast<std::byte>(random()); });
        PackedBitmap runs = packed;
        const Bitmap expected = packed.toBitmap();
        EXPECT_FALSE(Picture::load(saveAsBitmapFile(expected))->getIndexed());
        for (const std::vector<std::byte>& file : {saveAsBitmapFile(packed), saveAsTiff(packed), encodePng(packed),
                 runs.encodeRuns() ? runs.toBytes() : packed.toBytes()}) {
            const std::shared_ptr<const Picture> picture = Picture::load(file);
            ASSERT_TRUE(picture && picture->getIndexed() && picture->getBitmap()) << bits;
            EXPECT_EQ(picture->getBitmap()->pixels, expected.pixels) << bits;
            EXPECT_EQ(encodePng(*picture->getIndexed()), encodePng(expected)) << bits;
        }
    }
}

// libtiff would go on behind the strip and return whatever stands there.
TEST(Picture, aTiffWithFewerRowsThanItClaimsIsDamaged)
{
    PackedBitmap packed {.width = 15, .height = 13, .bitsPerPixel = 8};
    packed.bits.resize(packed.getRowSize() * 13);
    std::vector<std::byte> file = saveAsTiff(packed);
    EXPECT_TRUE(Picture::load(file)->getBitmap());
    const std::uint32_t height = 10'000;
    std::uint32_t tags = 0;
    std::memcpy(&tags, &file[4], sizeof tags);
    // The number of tags takes 2 bytes and the first tag 12. In the second one the value follows
    // its number, type and count, which take 8.
    std::memcpy(&file[tags + 2 + 12 + 8], &height, sizeof height); // the value of the second one
    const std::shared_ptr<const Picture> picture = Picture::load(file);
    // Loading still succeeds. The missing rows show when the pixels are asked for, and then
    // neither form may be returned.
    ASSERT_TRUE(picture);
    EXPECT_FALSE(picture->getIndexed());
    EXPECT_FALSE(picture->getBitmap());
}

// A page shows a few of its rows. They must look as if the whole had been drawn, as a small one is.
TEST(Picture, aLargeScanIsDrawnByItsRows)
{
    constexpr std::int32_t width = 4200;
    constexpr std::int32_t period = 200; // of the rows, which repeat
    std::mt19937 random(5);
    PackedBitmap scan {.width = width, .height = period, .bitsPerPixel = 1, .colours = {0xFFFFFF, 0x000000}};
    scan.bits.resize(scan.getRowSize() * period);
    // Sets scattered bytes, each of them eight black pixels, in steps of 1 to 40 bytes, so that
    // the rows differ from each other.
    for (std::size_t i = 0; i < scan.bits.size(); i += 1 + random() % 40)
        scan.bits[i] = std::byte {0xFF};
    // The rows are whole copies of one period, so any two periods show the same, whichever end is
    // stored first.
    auto makeScan = [scan](std::int32_t periods) {
        PackedBitmap repeated = scan;
        repeated.height *= periods;
        while (--periods > 0)
            repeated.bits.insert(repeated.bits.end(), scan.bits.begin(), scan.bits.end());
        return Picture::load(saveAsBitmapFile(repeated));
    };
    auto draw = [](const Picture& picture, std::int32_t firstPeriod, double scale) {
        auto scaled = [scale](std::int32_t length) { return static_cast<std::int32_t>(length * scale); };
        Bitmap page = whiteBitmap(200, 100);
        const std::unique_ptr<Surface> surface = createBitmapSurface(page);
        surface->intersectClip(Rect {10, 10, 190, 90});
        const std::int32_t top = -firstPeriod * period;
        EXPECT_TRUE(
            picture.draw(*surface, {0, scaled(top), scaled(width), scaled(top + picture.getSizeInPixels().height)}));
        return page;
    };
    const auto large = makeScan(20);
    const auto small = makeScan(5);
    for (const double scale : {1.0, 1.7, 0.3}) {
        const double rounding = scale == 1.0 ? 0 : 1; // of 255, where pixels are mixed
        // Compares 4200 by 4000 pixels with 4200 by 1000. Period 10 of one and period 1 of the
        // other have the same rows, with enough of them below: at 0.3 the page covers 100 / 0.3 =
        // 333.
        EXPECT_LE(difference(draw(*large, 10, scale), draw(*small, 1, scale)), rounding) << scale;
        // Two empty pages would be equal too, so the page must also differ from a white one.
        EXPECT_GT(difference(draw(*large, 10, scale), whiteBitmap(200, 100)), 2 * rounding) << scale;
    }
}

// Each page would decode both of them again.
TEST(Picture, largeScansDontPushEachOtherOut)
{
    constexpr Size size {8000, 8000};
    std::vector<std::shared_ptr<const Picture>> pictures;
    for (const std::uint32_t colour : {0x000000U, 0x0000FFU}) {
        PackedBitmap scan {.width = size.width, .height = size.height, .bitsPerPixel = 1};
        scan.colours = {0xFFFFFF, colour};
        scan.bits.resize(scan.getRowSize() * size.height);
        pictures.push_back(Picture::load(saveAsBitmapFile(scan)));
    }
    // 128 million, the pixels of both pictures once. The 8 steps below draw both each time, and
    // decoding them anew would come to 1024 million.
    const JobLimit limit(2 * std::int64_t {size.width} * size.height, [] { return false; });
    Bitmap page = whiteBitmap(100, 100);
    const std::unique_ptr<Surface> surface = createBitmapSurface(page);
    surface->intersectClip(Rect {0, 0, page.width, page.height});
    for (std::int32_t top = 0; top < size.height; top += 1000) {
        for (const auto& picture : pictures)
            EXPECT_TRUE(picture->draw(*surface, {0, -top, size.width, size.height - top})) << top;
    }
}

// Otherwise the page would lack the picture, and nobody would know.
TEST(Picture, isntDamagedWhenThereIsNoMemoryForIt)
{
    constexpr Size size {4096, 2048};
    std::string packed;
    // In PackBits 0x81 repeats the next byte 257 - 129 = 128 times, so 65536 pairs make up the 8
    // million pixels. The length is passed because the second character is zero and would
    // otherwise end the string.
    for (int i = 0; i < size.width * size.height / 128; ++i)
        packed += std::string("\x81\0", 2); // 128 zeros
    const std::shared_ptr<const Picture> picture = Picture::load(makeTiff(1, size, packed));
    ASSERT_TRUE(picture);
    rlim_t pages = 0;
    std::ifstream statistics("/proc/self/statm");
    // Six reads into the same variable leave the sixth column: the data and stack of the process,
    // in pages.
    for (int column = 0; column < 6; ++column) // the last one is what the limit is about
        statistics >> pages;
    constexpr rlim_t bitmap = 4 * size.width * size.height;
    constexpr rlim_t room = bitmap + bitmap / 8; // too little for libtiff
    // The limit is what the process has plus 72 MiB. The 36 set aside are given back after
    // takeAllMemory, so there is room for the 32 of the bitmap but not for what libtiff needs
    // besides.
    expectLackOfMemory(pages * static_cast<rlim_t>(getpagesize()) + 2 * room, [&] {
        // volatile keeps the compiler from dropping the pair of malloc and free, whose result is
        // never used.
        void* volatile kept = std::malloc(room);
        takeAllMemory();
        std::free(kept);
        (void)picture->getBitmap();
    });
}

// Documents recognise a bitmap by its identity. They would read all pixels of a cropped letterhead for each page.
TEST(Picture, theSameRowsOfALargeScanAreOneBitmap)
{
    // Takes the place of a document: it notes the identity of each bitmap it is given and draws
    // nothing.
    class Identities final : public Surface {
    public:
        Identities()
            : Surface({.size = {5000, 5000}})
        {
        }
        void drawPath(const Path&, const Pen*, const Brush*) override { }
        void drawBitmap(const Bitmap& bitmap, const Rect&, const Rect&, Smooth) override
        {
            drawn.push_back(bitmap.identity);
        }
        void drawGlyphs(Point, const GlyphRun&, const Rect*) override { }

        std::vector<std::uint64_t> drawn;
    };
    PackedBitmap scan {.width = 5000, .height = 5000, .bitsPerPixel = 1, .colours = {0xFFFFFF, 0x000000}};
    scan.bits.resize(scan.getRowSize() * 5000);
    const auto picture = Picture::load(saveAsBitmapFile(scan));
    Identities surface;
    // Rows 1000 to 1050 twice, then 2000 to 2050: the first two must share an identity, the third
    // must have its own.
    for (const std::int32_t top : {1000, 1000, 2000})
        EXPECT_TRUE(picture->drawPart(surface, {0, top, 5000, top + 50}, {0, 0, 5000, 5000}));
    ASSERT_EQ(surface.drawn.size(), 3U);
    EXPECT_NE(surface.drawn[0], 0U);
    EXPECT_EQ(surface.drawn[1], surface.drawn[0]);
    EXPECT_NE(surface.drawn[2], surface.drawn[0]);
}

TEST(Picture, survivesDamage)
{
    std::mt19937 random(11);
    Bitmap page = whiteBitmap(100, 100);
    std::unique_ptr<Surface> surface = createBitmapSurface(page);
    // A refusal is fine, and so is a failed drawing, whose result is ignored. What counts is that
    // the surface still works afterwards: a clip left behind, for example, could keep the fill
    // from the middle pixel.
    auto use = [&](std::span<const std::byte> bytes) {
        std::shared_ptr<const Picture> picture = Picture::load(bytes);
        if (!picture)
            return;
        picture->draw(*surface, {0, 0, 100, 100});
        // The rest of the page is still drawn.
        std::uint32_t green = random() & 255;
        surface->fillRectangle({0, 0, 100, 100}, {.colour = green << 8});
        ASSERT_EQ(page.row(50)[50] & 0xFFFFFF, green << 8);
    };
    for (const Sample& sample : makeSamples()) {
        // Cuts at every length up to 200 and then in growing steps; from a length of 1000 the next
        // is 6 bytes on.
        for (std::size_t size = 0; size < sample.bytes.size(); size += 1 + size / 200)
            use(std::span(sample.bytes).first(size));
        for (int i = 0; i < 300; ++i) {
            std::vector<std::byte> changed = sample.bytes;
            // One to four bytes change, all among the first 600, so that the damage often meets
            // headers and not just pixels.
            for (int changes = 1 + i % 4; changes > 0; --changes)
                changed[random() % std::min<std::size_t>(changed.size(), 600)] = static_cast<std::byte>(random());
            use(changed);
        }
    }
}

TEST(Picture, believesNoSizeThatItsBytesCannotHold)
{
    // The width is stored at 6 in a gif, at 4 in a packed bitmap and 14 further on behind a file
    // header. The low byte comes first, so 0 0 1 0 is 65536, and width times height is over 4
    // billion pixels.
    struct {
        const char* sample;
        std::size_t place; // of the width, then the height
        std::vector<int> size;
    } const cases[] = {
        {"flag.gif", 6, {0xFF, 0xFF, 0xFF, 0xFF}},
        {"bitmap", 18, {0, 0, 1, 0, 0, 0, 1, 0}},
        {"runs", 4, {0, 0, 1, 0, 0, 0, 1, 0}},
    };
    PackedBitmap runs = PackedBitmap::fromBitmap(flag(), {0xFF0000, 0x0000FF});
    runs.encodeRuns();
    for (const auto& [sample, place, size] : cases) {
        std::vector<std::byte> bytes = std::string_view(sample) == "bitmap" ? saveAsBitmapFile(flag())
            : std::string_view(sample) == "runs"                            ? runs.toBytes()
                                                                            : readSample(sample);
        std::ranges::transform(size, bytes.begin() + static_cast<std::ptrdiff_t>(place),
            [](int value) { return static_cast<std::byte>(value); });
        EXPECT_FALSE(Picture::load(bytes)) << sample;
    }
}

TEST(StandardPicture, tellsItsSizeAndShowsParts)
{
    Ref<IPicture> picture = createStandardPicture(Picture::load(saveAsBitmapFile(fineFlag())));
    Size size;
    EXPECT_EQ(picture->getSize(size), S_OK);
    // In hundredths of a millimetre: 144 twips are 144 * 2540 / 1440 = 254, and 96 are 169.33,
    // rounded to 169.
    EXPECT_EQ(size, (Size {254, 169}));
    Ref<IDispatch> dispatch = query<IDispatch>(picture.get());
    ASSERT_TRUE(dispatch);
    Variant width;
    EXPECT_EQ(callByName(*dispatch, u"Width", CallKind::get, {}, &width), S_OK);
    EXPECT_TRUE(equal(width, std::int32_t {254}));

    Bitmap page = whiteBitmap(60, 20);
    std::unique_ptr<Surface> surface = createBitmapSurface(page);
    // The source counts from the bottom upwards, so it starts at the top, height - 1, and runs
    // down with a negative height.
    EXPECT_EQ(picture->render(*surface, {0, 0, 30, 20}, {0, size.height - 1}, {size.width, -size.height}), S_OK);
    // Starts at 127, half of 254, so only the right half appears. Columns 30 to 39 of the page
    // stay white.
    EXPECT_EQ(picture->render(*surface, {40, 0, 60, 20}, {127, size.height - 1}, {127, -size.height}), S_OK);
    surface = nullptr;
    EXPECT_EQ(page.row(10)[5] & 0xFFFFFF, 0xFF0000U);
    EXPECT_EQ(page.row(10)[25] & 0xFFFFFF, 0x0000FFU);
    EXPECT_EQ(page.row(10)[35] & 0xFFFFFF, 0xFFFFFFU);
    EXPECT_EQ(page.row(10)[42] & 0xFFFFFF, 0x0000FFU); // the right half alone
}

} // namespace

TEST(Picture, hasTheSizeThatItsCameraOrScannerSays)
{
    Bitmap photo = whiteBitmap(600, 300);
    // 600 pixels at 300 dots per inch are 2880 twips. The file's own 150 goes before the camera's
    // 300 and gives 5760. With neither, or with 72, the picture is measured at 96, which gives
    // 9000.
    const struct {
        double inFile;
        int byCamera;
        std::int32_t width;
    } cases[] = {{0, 300, 2880}, {150, 300, 5760}, {0, 0, 9000}, {0, 72, 9000}}; // 72 means unknown
    for (const auto& [inFile, byCamera, width] : cases) {
        photo.horizontalDpi = photo.verticalDpi = inFile;
        EXPECT_EQ(Picture::load(addCameraData(saveAsJpeg(photo), 1, byCamera))->getSizeInTwips().width, width)
            << inFile << " " << byCamera;
    }
}

TEST(Picture, isShownAsTheCameraWasHeld)
{
    constexpr std::uint32_t red = 0xFF0000;
    constexpr std::uint32_t green = 0x00FF00;
    constexpr std::uint32_t blue = 0x0000FF;
    constexpr std::uint32_t white = 0xFFFFFF;
    Bitmap stored = whiteBitmap(64, 32); // red and green above blue and white
    for (std::int32_t y = 0; y < 32; ++y) {
        for (std::int32_t x = 0; x < 64; ++x)
            stored.row(y)[x] = 0xFF000000 | (y < 16 ? x < 32 ? red : green : x < 32 ? blue : white);
    }
    const std::vector<std::byte> file = saveAsJpeg(stored);
    // The two upper corners of the upright picture, for orientation 1 to 8. For 6 the lower left
    // corner, blue, comes to the upper left, and red moves to the upper right.
    const struct {
        std::uint32_t upperLeft, upperRight;
        Size size;
    } shown[] = {{red, green, {64, 32}}, {green, red, {64, 32}}, {white, blue, {64, 32}}, {blue, white, {64, 32}},
        {red, blue, {32, 64}}, {blue, red, {32, 64}}, {white, green, {32, 64}}, {green, white, {32, 64}}};
    for (int orientation = 1; const auto& [upperLeft, upperRight, size] : shown) {
        const auto picture = Picture::load(addCameraData(file, orientation));
        ASSERT_TRUE(picture && picture->getBitmap());
        const Bitmap& bitmap = *picture->getBitmap();
        EXPECT_EQ((Size {bitmap.width, bitmap.height}), size) << orientation;
        // JPEG changes colours a little, so each channel may be off by less than 40.
        auto isLike = [](std::uint32_t a, std::uint32_t b) {
            return std::abs(int(a >> 16 & 255) - int(b >> 16 & 255)) < 40
                && std::abs(int(a >> 8 & 255) - int(b >> 8 & 255)) < 40 && std::abs(int(a & 255) - int(b & 255)) < 40;
        };
        EXPECT_TRUE(isLike(bitmap.row(4)[4], upperLeft)) << orientation;
        EXPECT_TRUE(isLike(bitmap.row(4)[bitmap.width - 5], upperRight)) << orientation;
        ++orientation;
    }
}

} // namespace plat

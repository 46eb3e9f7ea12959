/*
 * Checks PackedBitmap from three sides: its run coding, the pixel layouts from 1 to 32 bits, and
 * the choice of palette colours. Small inputs are written out byte by byte next to the result they
 * must give. Larger ones come from generators with a fixed seed, so a failure can be repeated.
 */
#include "Scene.h"

#include "platform/files/Bytes.h"
#include "platform/pictures/PackedBitmap.h"

#include <random>

namespace plat {
namespace {

template <typename... Values>
std::vector<std::byte> bytesOf(Values... values)
{
    return {static_cast<std::byte>(values)...};
}

PackedBitmap withRuns(
    std::int32_t width, std::int32_t height, PackedBitmap::Compression kind, std::vector<std::byte> bits)
{
    PackedBitmap bitmap {.width = width, .height = height, .compression = kind, .bits = std::move(bits)};
    bitmap.bitsPerPixel = kind == PackedBitmap::Compression::runs4 ? 4 : 8;
    return bitmap;
}

TEST(PackedBitmap, readsRuns)
{
    // Three 4s, plain 5 6 7, then two columns right and one row up, a 9 to the end.
    PackedBitmap bitmap =
        withRuns(8, 2, PackedBitmap::Compression::runs8, bytesOf(3, 4, 0, 3, 5, 6, 7, 0, 0, 2, 0, 1, 2, 9, 0, 1));
    ASSERT_TRUE(bitmap.decodeRuns());
    // The 0 after the 7 only pads the three plain bytes to an even number. The jump of 0 columns
    // and 1 row then keeps column 6, so the two 9s fill columns 6 and 7 of the second stored row.
    EXPECT_EQ(bitmap.bits, bytesOf(4, 4, 4, 5, 6, 7, 0, 0, 0, 0, 0, 0, 0, 0, 9, 9));

    // With 4 bits a run alternates between the halves of its byte, so 3 and 0x12 give 1 2 1. The
    // plain 4 5 6 follow, and the row is filled up to four bytes.
    bitmap = withRuns(6, 1, PackedBitmap::Compression::runs4, bytesOf(3, 0x12, 0, 3, 0x45, 0x60, 0, 1));
    ASSERT_TRUE(bitmap.decodeRuns());
    EXPECT_EQ(bitmap.bits, bytesOf(0x12, 0x14, 0x56, 0));

    // A run of 9 in a row of 8, 200 plain bytes of which two follow, a row without an end mark,
    // and nothing at all.
    const std::vector<std::byte> damaged[] = {bytesOf(9, 1, 0, 1), bytesOf(0, 200, 1, 2), bytesOf(8, 1), {}};
    for (const std::vector<std::byte>& bits : damaged)
        EXPECT_FALSE(withRuns(8, 2, PackedBitmap::Compression::runs8, bits).decodeRuns()) << bits.size();
}

TEST(PackedBitmap, writesRunsThatReadBackTheSame)
{
    std::mt19937 random(7);
    // A count is one byte, so the widths around 255 decide whether a run has to be split.
    for (std::int32_t width : {1, 2, 3, 254, 255, 256, 257, 1000}) {
        PackedBitmap bitmap {.width = width, .height = 20, .bitsPerPixel = 8};
        bitmap.colours.resize(256);
        bitmap.bits.resize(bitmap.getRowSize() * 20);
        for (std::int32_t y = 0; y < 20; ++y) {
            std::byte value {};
            for (std::int32_t x = 0; x < width; ++x) {
                // Row 0 never changes its value, while in row 19 a pixel draws a new one in 57 of
                // 64 cases. So the rows go from one long run to noise.
                if (random() % 64 < static_cast<unsigned>(y) * 3)
                    value = static_cast<std::byte>(random());
                bitmap.bits[static_cast<std::size_t>(y) * bitmap.getRowSize() + static_cast<std::size_t>(x)] = value;
            }
        }
        PackedBitmap encoded = bitmap;
        ASSERT_TRUE(encoded.encodeRuns());
        std::optional<PackedBitmap> stored = PackedBitmap::fromBytes(encoded.toBytes());
        ASSERT_TRUE(stored && stored->decodeRuns()) << width;
        EXPECT_EQ(stored->bits, bitmap.bits) << width;
    }
}

TEST(PackedBitmap, readsEveryDepth)
{
    // One red and one blue pixel each.
    ByteWriter old; // a header of 12 bytes and colours of three
    old.write<std::uint32_t>(12);
    for (int value : {2, 1, 1, 1})
        old.write(static_cast<std::uint16_t>(value));
    // Colours of three bytes have blue first: 0 0 255 is red, 255 0 0 is blue. The bits 0x40 begin
    // with 01, which picks the first colour and then the second.
    old.writeBytes(bytesOf(0, 0, 255, 255, 0, 0, 0x40, 0, 0, 0));

    auto packed = [](std::uint16_t depth, std::vector<std::uint32_t> colours, std::vector<std::byte> bits) {
        PackedBitmap bitmap {.width = 2, .height = 1, .bitsPerPixel = depth, .colours = std::move(colours)};
        bitmap.bits = std::move(bits);
        return bitmap.toBytes();
    };
    PackedBitmap masked {.width = 2, .height = 1, .bitsPerPixel = 16, .compression = PackedBitmap::Compression::masks};
    // Six bits for green move red up: full red is 0xF800 here, but 0x7C00 in the 16-bit case
    // without masks.
    masked.masks = {0xF800, 0x07E0, 0x001F};
    masked.bits = bytesOf(0, 0xF8, 0x1F, 0);

    const std::vector<std::byte> cases[] = {
        old.take(),
        packed(1, {0xFF0000, 0x0000FF}, bytesOf(0x40, 0, 0, 0)),
        packed(4, {0, 0xFF0000, 0x0000FF}, bytesOf(0x12, 0, 0, 0)),
        packed(8, {0, 0xFF0000, 0x0000FF}, bytesOf(1, 2, 0, 0)),
        packed(16, {}, bytesOf(0, 0x7C, 0x1F, 0)),
        masked.toBytes(),
        packed(24, {}, bytesOf(0, 0, 255, 255, 0, 0, 0, 0)),
        packed(32, {}, bytesOf(0, 0, 255, 0, 255, 0, 0, 0)),
    };
    for (const std::vector<std::byte>& bytes : cases) {
        std::optional<PackedBitmap> bitmap = PackedBitmap::fromBytes(bytes);
        ASSERT_TRUE(bitmap) << bytes.size();
        EXPECT_EQ(bitmap->toBitmap().pixels, (std::vector<std::uint32_t> {0xFFFF0000, 0xFF0000FF})) << bytes.size();
        // One missing byte is enough to refuse the data, even where, as with 24 bits, it would
        // only be padding.
        EXPECT_FALSE(PackedBitmap::fromBytes(std::span(bytes).first(bytes.size() - 1)));
    }
}

TEST(PackedBitmap, takesTheNearestColours)
{
    std::mt19937 random(3);
    std::vector<std::uint32_t> colours(200);
    std::ranges::generate(colours, [&] { return random() & 0xFFFFFF; });
    auto distance = [](std::uint32_t a, std::uint32_t b) {
        int sum = 0;
        for (int shift : {0, 8, 16}) {
            int difference = static_cast<int>(a >> shift & 255) - static_cast<int>(b >> shift & 255);
            sum += difference * difference;
        }
        return sum;
    };
    Bitmap bitmap = whiteBitmap(500, 20);
    std::ranges::generate(bitmap.pixels, [&] { return static_cast<std::uint32_t>(random()) | 0xFF000000; });
    Bitmap reduced = PackedBitmap::fromBitmap(bitmap, colours).toBitmap();
    for (std::size_t i = 0; i < bitmap.pixels.size(); ++i) {
        int shortest = INT32_MAX;
        for (std::uint32_t colour : colours)
            shortest = std::min(shortest, distance(colour, bitmap.pixels[i]));
        // Compares distances and not colours, because two entries of the palette can be equally
        // near.
        ASSERT_EQ(distance(reduced.pixels[i], bitmap.pixels[i]), shortest) << i;
    }
}

} // namespace
} // namespace plat

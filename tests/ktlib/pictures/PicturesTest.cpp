/*
 * Reduces pictures to a palette and measures how far the colours move. A picture with few colours
 * must give exactly those, without alpha and without duplicates; one with too many must fill the
 * palette and still look alike after KTDIB has mapped it there and back.
 */
#include "ktlib/pictures/KTDIB.h"
#include "ktlib/pictures/KTQuantizer.h"
#include "platform/pictures/Picture.h"

namespace {

plat::Bitmap page(std::int32_t width, std::int32_t height, std::uint32_t colour = 0xFFFFFFFF)
{
    plat::Bitmap bitmap {.width = width, .height = height};
    bitmap.pixels.assign(static_cast<std::size_t>(width) * static_cast<std::size_t>(height), colour);
    return bitmap;
}

TEST(KTQuantizer, findsTheColoursOfAPicture)
{
    plat::Bitmap few = page(3, 1);
    few.pixels = {0xFF102030, 0xFFFFFFFF, 0xFF102030};
    EXPECT_THAT(KTQuantizer().findColours(few), testing::UnorderedElementsAre(0x102030U, 0xFFFFFFU));
    EXPECT_TRUE(KTQuantizer().findColours({}).empty());

    // A smooth run of colours stays close to itself.
    plat::Bitmap many = page(256, 64);
    for (std::size_t i = 0; i < many.pixels.size(); ++i)
        many.pixels[i] = static_cast<std::uint32_t>(0xFF000000 | (i % 256) << 16 | (i / 256 * 4) << 8 | 0x80);
    std::vector<std::uint32_t> colours = KTQuantizer().findColours(many);
    EXPECT_EQ(colours.size(), 236U);
    plat::Bitmap reduced = KTDIB::fromBitmap(many, colours).toBitmap();
    int farthest = 0;
    for (std::size_t i = 0; i < many.pixels.size(); ++i) {
        for (int shift : {0, 8, 16}) {
            // Keeps the worst difference of a single channel over all pixels.
            farthest = std::max(farthest,
                std::abs(static_cast<int>(many.pixels[i] >> shift & 255)
                    - static_cast<int>(reduced.pixels[i] >> shift & 255)));
        }
    }
    EXPECT_LE(farthest, 16);
}

} // namespace

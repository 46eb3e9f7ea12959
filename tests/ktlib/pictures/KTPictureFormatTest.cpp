/*
 * Computes how a picture is cropped and scaled to a target size, with lengths in twips and scales
 * in thousandths. calcScaling derives the scales from what cropping leaves, apply uses both to get
 * the final size, and correctCropping pulls crops back into range. Extreme values are tried since
 * they can come out of damaged files.
 */
#include "ktlib/pictures/KTPictureFormat.h"
#include "ktlib/archive/KTRecordArchive.h"
#include "ktlib/files/KTMemFile.h"

namespace {

TEST(KTPictureFormat, cropsAndScales)
{
    KTPictureFormat format {.cropLeft = 100, .cropTop = 50, .cropRight = 300, .cropBottom = 0};
    format.calcScaling({1000, 500}, {900, 900});
    // Cropping leaves 1000 - 100 - 300 = 600 of the width, and 900 / 600 gives 1500. The height
    // keeps 450, which gives 2000.
    EXPECT_EQ(format.scaleX, 1500);
    EXPECT_EQ(format.scaleY, 2000);
    TwipSize size {1000, 500};
    format.apply(size);
    EXPECT_EQ(size, (TwipSize {900, 900}));
}

TEST(KTPictureFormat, keepsSomethingOfThePicture)
{
    struct {
        Twips left, right, width;
        Twips newLeft, newRight;
    } const cases[] = {
        {100, 200, 1000, 100, 200},
        {900, 900, 1000, 900, 90},
        {5000, 10, 1000, 990, 0},
        {-100, 1200, 1000, -100, 990}, // white on the left
        {INT32_MIN, 0, 1000, -(1 << 24), 0}, // in a damaged file
        {5, 5, 0, 0, 0},
    };
    for (const auto& [left, right, width, newLeft, newRight] : cases) {
        KTPictureFormat format {.cropLeft = left, .cropRight = right};
        format.correctCropping({width, 100});
        EXPECT_EQ(format.cropLeft, newLeft) << left << " " << right;
        EXPECT_EQ(format.cropRight, newRight) << left << " " << right;
    }
}

TEST(KTPictureFormat, neverDividesByNothing)
{
    constexpr Twips lengths[] = {INT32_MIN, -1, 0, 1, 100, INT32_MAX};
    for (Twips natural : lengths) {
        for (Twips target : lengths) {
            for (Twips crop : lengths) {
                KTPictureFormat format {.cropLeft = crop, .cropRight = crop};
                format.calcScaling({natural, natural}, {target, target});
                EXPECT_GT(format.scaleX, 0);
                TwipSize size {natural, natural};
                format.apply(size);
                EXPECT_GE(size.width, 0);
                format.correctCropping({natural, natural});
            }
        }
    }
}

TEST(KTPictureFormat, isStoredAsARecord)
{
    KTMemFile file;
    KTRecordArchive archive(file);
    // Six different values, so a field that is skipped or swapped shows up in the comparison.
    KTPictureFormat format {1, 2, 3, 4, 500, 2000};
    EXPECT_EQ(format.store(archive), success);
    EXPECT_EQ(archive.flush(), success);
    // Writing left the file at its end.
    EXPECT_EQ(file.seek(0), success);
    KTRecordArchive reader(file);
    KTPictureFormat loaded;
    EXPECT_EQ(loaded.load(reader), success);
    EXPECT_EQ(loaded, format);
}

} // namespace

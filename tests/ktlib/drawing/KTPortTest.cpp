/*
 * Checks the conversion between document twips and device pixels in a drawing port, with its
 * magnification, offset and limits, and that text is drawn as wide as it was measured. Short tests
 * of line breaks, rotation by quarter turns and page margins follow.
 */
#include "ktlib/drawing/KTPort.h"
#include "ktlib/base/KTLineBreaks.h"
#include "ktlib/drawing/FontManager.h"
#include "ktlib/drawing/KTRotation.h"
#include "ktlib/drawing/PageMargins.h"

namespace {

TEST(KTPort, sizesLoseAtMostHalfAUnit)
{
    for (std::int32_t dpi : {72, 96, 600, 1200}) {
        for (KTRatio magnification : {KTRatio {1, 1}, KTRatio {20, 100}, KTRatio {3, 2}}) {
            std::unique_ptr<plat::Surface> surface =
                plat::createInformation({.horizontalDpi = dpi, .verticalDpi = dpi});
            KTPort port(*surface, magnification);
            // Twips that one pixel covers. At 96 dpi and 20 to 100 this is 1440 * 100 / (96 * 20)
            // = 75.
            double unit = 1440.0 * magnification.denominator / (dpi * magnification.numerator);
            for (Twips size : {0, 1, -1, 7, 100, 15840, -12345, 1000003}) {
                TwipSize back = port.viewSizeToDocSize(port.docSizeToViewSize({size, size}));
                // Rounding to pixels loses up to half a pixel, and rounding back to whole twips up
                // to another half twip.
                EXPECT_LE(std::abs(back.width - size), unit / 2 + 0.5) << dpi << " " << size;
            }
        }
    }
}

TEST(KTPort, onlyPositionsKnowTheOffset)
{
    std::unique_ptr<plat::Surface> screen = plat::createInformation({});
    KTPort port(*screen, {1, 2});
    port.setOffset({-1440, 0});
    // At half size a pixel is 30 twips. The offset makes 2880 into 1440, which is 48 pixels; as a
    // size, 2880 ignores the offset and gives 96.
    EXPECT_EQ(port.docPtToViewPt({2880, 1440}), (plat::Point {48, 48}));
    EXPECT_EQ(port.docSizeToViewSize({2880, 1440}), (plat::Size {96, 48}));
    EXPECT_EQ(port.viewPtToDocPt({48, 48}), (TwipPoint {2880, 1440}));
    EXPECT_EQ(port.getTwipsPerPixel(), (TwipSize {30, 30}));
}

// A surface that only keeps where the glyphs went.
class GlyphRecorder final : public plat::Surface {
public:
    using Surface::Surface;
    void drawPath(const plat::Path&, const plat::Pen*, const plat::Brush*) override { }
    void drawBitmap(const plat::Bitmap&, const plat::Rect&, const plat::Rect&, plat::Smooth) override { }
    void drawGlyphs(plat::Point, const plat::GlyphRun& run, const plat::Rect*) override
    {
        // Added up over the runs that arrive, so the sum is the width of the whole text even if it
        // is drawn in pieces.
        for (std::int32_t advance : run.advances)
            width += advance;
    }
    std::int32_t width = 0;
};

TEST(KTPort, drawsTextWhereItWasMeasured)
{
    FontManager fonts;
    LogicalFont* font = fonts.findFont(KTFontDesc());
    std::u16string text(200, u'i'); // rounding each letter to pixels would shift the end by far
    GlyphRecorder screen({.horizontalDpi = 96, .verticalDpi = 96});
    KTPort port(screen);
    EXPECT_EQ(port.selectFont(nullptr), 0);
    port.selectFont(font);
    port.drawText({0, 0}, text);
    // 1440 / 96 = 15 twips to a pixel. One pixel of tolerance for 200 letters leaves no room for
    // rounding each advance on its own.
    EXPECT_NEAR(screen.width, font->getWidth(text) / 15.0, 1);
}

TEST(KTPort, farPointsStayDrawable)
{
    std::unique_ptr<plat::Surface> surface = plat::createPrinterInformation();
    KTPort port(*surface);
    // An ordinary rectangle must come back unchanged; just the extreme one below is cut, to edges
    // that still lie beyond 8 million twips.
    EXPECT_EQ(port.limitRect({0, -5, 1440, 20}), (TwipRect {0, -5, 1440, 20}));
    TwipRect limited = port.limitRect({INT32_MIN, 0, INT32_MAX, 1});
    EXPECT_LT(limited.left, -8'000'000);
    EXPECT_GT(limited.right, 8'000'000);
    EXPECT_LT(port.docPtToViewPt({limited.right, 0}).x, 5'000'000);
    // Adding this offset to INT32_MAX in 32 bits would wrap round to -2, so the large positive
    // result shows that the sum is formed in a wider type.
    port.setOffset({INT32_MAX, INT32_MIN});
    EXPECT_GT(port.docPtToViewPt({INT32_MAX, 0}).x, 800'000'000);
}

TEST(LineBreaks, haveOneOrTwoCharacters)
{
    EXPECT_EQ(getLineBreakLength(u"\r\nx"), 2U);
    // Just a return followed by a line feed counts as a pair; the other order is two breaks, of
    // which the first is measured.
    EXPECT_EQ(getLineBreakLength(u"\n\r"), 1U);
    EXPECT_EQ(getLineBreakLength(u"\u2028\n"), 1U);
    EXPECT_EQ(getLineBreakLength(u"x\n"), 0U);
}

TEST(KTRotation, quarterTurnsAreExact)
{
    TwipRect rect {100, 200, 1100, 500};
    // -90 and 450 lie outside one turn and must act as 270 and 90.
    for (std::int32_t angle : {0, 90, 180, 270, -90, 450}) {
        KTRotation rotation({100, 500}, angle);
        EXPECT_EQ(rotation.invert(rotation.apply(rect)), rect) << angle;
    }
    // The point lies 1000 to the right of the centre and ends 1000 above it: 500 - 1000 = -500, as
    // y grows downwards.
    EXPECT_EQ(KTRotation({100, 500}, 90).apply(TwipPoint {1100, 500}), (TwipPoint {100, -500})); // upwards
}

TEST(PageMargins, setMarginsReplaceTheOthers)
{
    PageMargins margins {360, 360, 360, 360};
    margins.deferTo({.left = 0, .top = 720});
    // The left margin of 0 is taken over, so zero counts as a given value; the two margins not
    // named keep their 360.
    EXPECT_EQ(margins, (PageMargins {0, 360, 720, 360}));
}

} // namespace

#include "ktlib/drawing/KTPort.h"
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
            double unit = 1440.0 * magnification.denominator / (dpi * magnification.numerator);
            for (Twips size : {0, 1, -1, 7, 100, 15840, -12345, 1000003}) {
                TwipSize back = port.viewSizeToDocSize(port.docSizeToViewSize({size, size}));
                EXPECT_LE(std::abs(back.width - size), unit / 2 + 0.5) << dpi << " " << size;
            }
        }
    }
}

TEST(KTPort, onlyPositionsKnowTheOffset)
{
    std::unique_ptr<plat::Surface> screen = KTPort::CreateDisplayIC();
    KTPort port(*screen, {1, 2});
    port.setOffset({-1440, 0});
    EXPECT_EQ(port.docPtToViewPt({2880, 1440}), (plat::Point {48, 48}));
    EXPECT_EQ(port.docSizeToViewSize({2880, 1440}), (plat::Size {96, 48}));
    EXPECT_EQ(port.viewPtToDocPt({48, 48}), (TwipPoint {2880, 1440}));
    EXPECT_EQ(port.getTwipsPerPixel(), (TwipSize {30, 30}));
}

// Lines must break at the same places wherever a report is shown.
TEST(KTPort, textIsAsWideOnEveryDevice)
{
    std::unique_ptr<plat::Surface> devices[] = {plat::createPrinterInformation(),
        plat::createInformation({.horizontalDpi = 300, .verticalDpi = 300, .isPrinter = true}),
        plat::createScreenInformation()};
    FontManager fonts;
    KTPort noDevice;
    KTFontDesc small;
    small.mask = KTFontDesc::fontSize;
    small.size = 160;
    LogicalFont* font = fonts.findFont(small);
    noDevice.selectFont(font);
    std::u16string_view text = u"The quick brown fox jumps over 123 lazy dogs";
    TwipSize extent = noDevice.getTextExtent(text);
    EXPECT_GT(extent.width, 0);
    EXPECT_EQ(extent.height, font->getAscent() + font->getDescent());
    for (const auto& device : devices) {
        KTPort port(*device, {3, 4});
        EXPECT_EQ(port.selectFont(font), 1);
        EXPECT_EQ(port.getTextExtent(text), extent);
        EXPECT_EQ(port.getNumFittingCharacters(text, 1000), noDevice.getNumFittingCharacters(text, 1000));
    }
    EXPECT_TRUE(noDevice.isMeasuringDevice());
    EXPECT_FALSE(KTPort(*devices[2]).isMeasuringDevice());
}

// A surface that only keeps where the glyphs went.
class GlyphRecorder final : public plat::Surface {
public:
    using Surface::Surface;
    void drawPath(const plat::Path&, const plat::Pen*, const plat::Brush*) override { }
    void drawBitmap(const plat::Bitmap&, const plat::Rect&, const plat::Rect&, plat::Smooth) override { }
    void drawGlyphs(plat::Point, const plat::GlyphRun& run, const plat::Rect*) override
    {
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
    EXPECT_NEAR(screen.width, port.getTextExtent(text).width / 15.0, 1);
}

TEST(KTPort, clipRegionComesBackExactly)
{
    std::unique_ptr<plat::Surface> surface =
        plat::createInformation({.horizontalDpi = 600, .verticalDpi = 600, .size = {5000, 6000}});
    KTPort port(*surface);
    port.intersectClipRect(0, 0, 7001, 7003);
    plat::Region before = port.getClipRgn();
    port.intersectClipRect(100, 100, 333, 777);
    EXPECT_NE(port.getClipRgn(), before);
    port.setClipRgn(before);
    EXPECT_EQ(port.getClipRgn(), before);
    EXPECT_EQ(port.getVisibleRect(), (TwipRect {0, 0, 7001, 7003}));
}

TEST(KTPort, farPointsStayDrawable)
{
    std::unique_ptr<plat::Surface> surface = plat::createPrinterInformation();
    KTPort port(*surface);
    EXPECT_EQ(port.limitRect({0, -5, 1440, 20}), (TwipRect {0, -5, 1440, 20}));
    TwipRect limited = port.limitRect({INT32_MIN, 0, INT32_MAX, 1});
    EXPECT_LT(limited.left, -10'000'000);
    EXPECT_GT(limited.right, 10'000'000);
    EXPECT_LT(port.docPtToViewPt({limited.right, 0}).x, 5'000'000);
    port.setOffset({INT32_MAX, INT32_MIN});
    EXPECT_GT(port.docPtToViewPt({INT32_MAX, 0}).x, 800'000'000);
}

TEST(KTPort, lineBreaksHaveOneOrTwoCharacters)
{
    EXPECT_EQ(KTPort::getLineBreakLength(u"\r\nx"), 2U);
    EXPECT_EQ(KTPort::getLineBreakLength(u"\n\r"), 1U);
    EXPECT_EQ(KTPort::getLineBreakLength(u"x\n"), 0U);
}

TEST(KTRotation, quarterTurnsAreExact)
{
    TwipRect rect {100, 200, 1100, 500};
    for (std::int32_t angle : {0, 90, 180, 270, -90, 450}) {
        KTRotation rotation({100, 500}, angle);
        EXPECT_EQ(rotation.invert(rotation.apply(rect)), rect) << angle;
    }
    EXPECT_EQ(KTRotation({100, 500}, 90).apply(TwipPoint {1100, 500}), (TwipPoint {100, -500})); // upwards
}

TEST(PageMargins, setMarginsReplaceTheOthers)
{
    PageMargins margins {360, 360, 360, 360};
    margins.deferTo({.left = 0, .top = 720});
    EXPECT_EQ(margins, (PageMargins {0, 360, 720, 360}));
}

} // namespace

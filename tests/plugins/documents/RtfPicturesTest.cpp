#include "RtfPage.h"

namespace {

using RtfPictures = RtfPage;

// Word processors draw pictures over the lines of their cells, and make these a line wider inside than the page does.
TEST_F(RtfPictures, aPictureLeavesItsFrameFree)
{
    putFrame(addPicture({0, 200, 400, 440}));
    addText(u"Sieve", {3000, 200, 5000, 440});
    EXPECT_EQ(findMissing("picture 20..440 x 200..460; frame 0..440 x 160..480; 'Sieve' 3000.. x 200"), "");
}

// Where the stamp can't lie behind the page
TEST_F(RtfPictures, aLineToSignOnGoesOnBelowAStamp)
{
    options.put(u"ExportPageBreaks", false);
    addPicture({600, 0, 1600, 1000});
    addLine({0, 500, 4000, 500});
    addText(u"Signature", {0, 560, 4000, 800});
    EXPECT_EQ(findMissing("picture 600..1600 x 0..1000; line 0..4000 x 1000; 'Signature' 0.. x 1060"), "");
    addLine({5000, 500, 9000, 500});
    addText(u"Customer", {5000, 560, 9000, 800});
    EXPECT_EQ(findMissing("'Signature' 0.. x 1060; 'Customer' 5000.. x 560"), "");
}

// A white title would be lost below its banner, and a stamp may lie on a part of a text. Without page breaks, nobody
// knows where the picture must be.
TEST_F(RtfPictures, aTitleStaysOnItsBanner)
{
    addPicture({0, 0, 9000, 1000});
    const Late title = addText(u"Summer fair", {200, 300, 2000, 600});
    for (const Twips left : {200, 8600}) {
        title.put(u"Left", left);
        EXPECT_EQ(findMissing("picture 0..9000 x 0..1000; 'Summer fair' " + at(left, 300)), "");
    }
    options.put(u"ExportPageBreaks", false);
    EXPECT_EQ(findMissing("picture 0..9000 x 0..1000; 'Summer fair' 8600.. x 1000"), "");
}

TEST_F(RtfPictures, aLogoStandsOnTheLineOfALetterhead)
{
    addText(u"Hospital", {0, 0, 4000, 400});
    addText(u"Priory Road", {0, 420, 4000, 640});
    addLine({0, 700, 9000, 700});
    addPicture({7000, 0, 9000, 1400});
    addText(u"Dear Ada", {0, 1600, 4000, 1900});
    EXPECT_EQ(findMissing("picture 7000..9000 x 0..1400; line 0..9000 x 700; 'Priory Road' 0.. x 420; "
                          "'Dear Ada' 0.. x 1600"),
        "");
}

// The frame of a title is often as wide as the page.
TEST_F(RtfPictures, aTitleStandsBesideALogo)
{
    const Late logo = addPicture({100, 100, 1100, 1100});
    putFrame(logo);
    const Late title = addText(u"Summer fair", {0, 200, 9000, 500});
    const struct {
        Twips left;
        VXAlignment alignment;
        const char* place;
    } cases[] = {{100, vxHorCenterAlign, "~4500"}, {100, vxRightAlign, "..9000"}, {7900, vxLeftAlign, "0.."}};
    for (const auto& [left, alignment, place] : cases) {
        logo.put(u"Left", left);
        title.put(u"HorAlignment", +alignment);
        EXPECT_EQ(
            findMissing("picture " + at({left, 100, left + 1000, 1100}) + "; 'Summer fair' " + place + " x 200"), "");
    }
}

// An estimated width would end within them.
TEST_F(RtfPictures, aTitleOfWideLettersIsWholeAboveANumber)
{
    addText(u"1\n2\n3\n4", {0, 0, 500, 950}); // as high as a strip
    putFrame(addPicture({700, 0, 1400, 400}));
    report(u"FormulaFields")(u"Add", u"Title", u"'MMMMMMMMMMMM'");
    page(u"AddFieldObject", u"{@Title}", 2000, 0).put(u"Width", 4000);
    addText(u"Keep cool", {700, 460, 8000, 700});
    addText(u"7", {3500, 710, 8000, 950}).put(u"HorAlignment", +vxRightAlign);
    EXPECT_EQ(findMissing("'MMMMMMMMMMMM' 2000.. x 0; 'Keep cool' 700.. x 460; '7' ..8000 x 710"), "");
}

} // namespace

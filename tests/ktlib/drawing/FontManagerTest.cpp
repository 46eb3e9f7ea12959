/*
 * Checks that a font manager gives one shared pointer for equal font descriptions, however they
 * are passed in, and that this holds through storing and loading. The other tests cover the
 * descriptions themselves: how a mask decides which parts count, how missing parts are filled in,
 * and how sizes survive the way through pixels. Sizes are in twips, 20 to a point.
 */
#include "ktlib/drawing/FontManager.h"
#include "ktlib/files/KTMemFile.h"

namespace {

// The full mask marks each part as given, so findFont has nothing to fill in from a current or
// default font.
KTFontDesc describe(const char16_t* face, Twips size, std::int32_t weight = 400)
{
    KTFontDesc font(KTFontDesc::everything, face, 0, 0);
    font.size = size;
    font.weight = weight;
    return font;
}

TEST(FontManager, equalDescriptionsGiveOnePointer)
{
    FontManager fonts;
    LogicalFont* font = fonts.findFont(describe(u"Times New Roman", 240, 700));
    EXPECT_EQ(fonts.findFont(describe(u"Times New Roman", 240, 700)), font);
    EXPECT_EQ(fonts.findFont(u"Times New Roman", 0, 0, 240, 0, 700), font);
    EXPECT_EQ(fonts.findFont(font->getLogFont(0)), font); // 12 points are 16 pixels, without a rest
    EXPECT_EQ(fonts.findFont(*font->getIFont()), font);
    EXPECT_NE(fonts.findFont(describe(u"Times New Roman", 240, 400)), font);
    EXPECT_EQ(font->getFontDesc().face, u"Times New Roman"); // though another one stands in for it
    // describe gave a weight of 700 but named no bold style, so the style bit follows from the
    // weight.
    EXPECT_EQ(font->getFontDesc().style, KTFontDesc::bold);
}

TEST(FontManager, whatIsNotGivenComesFromTheCurrentFont)
{
    FontManager fonts;
    LogicalFont* current = fonts.findFont(describe(u"Courier New", 300, 700));
    KTFontDesc change;
    // Underline is set in the style but not in the mask, so it must not get through. Bold is not
    // in the mask either and stays as the current font has it.
    change.mask = KTFontDesc::italic | KTFontDesc::fontSize;
    change.style = KTFontDesc::italic | KTFontDesc::underline;
    change.size = 200;
    const KTFontDesc& changed = fonts.findFont(change, current)->getFontDesc();
    EXPECT_EQ(changed.face, u"Courier New");
    EXPECT_EQ(changed.size, 200);
    EXPECT_EQ(changed.style, KTFontDesc::bold | KTFontDesc::italic);
    EXPECT_EQ(changed.mask, KTFontDesc::everything);

    EXPECT_EQ(fonts.findFont(change)->getFontDesc().face, u"Arial");
}

TEST(FontManager, pixelHeightsBecomeWholePoints)
{
    for (Twips points = 6; points <= 72; ++points)
        EXPECT_EQ(KTFontDesc::fromLogFont(describe(u"Arial", points * 20).toLogFont()).size, points * 20);
    // 14 pixels are 10.5 points, or 210 twips. No whole point size in the loop may come out at
    // this height, so the half point is kept.
    EXPECT_EQ(KTFontDesc::fromLogFont({.height = -14}).size, 210);
}

TEST(FontManager, descriptionsMergeAndIntersect)
{
    KTFontDesc a = describe(u"Arial", 200);
    KTFontDesc b = describe(u"Arial", 240, 700);
    KTFontDesc common = a;
    common.intersectWith(b);
    // The sizes 200 and 240 differ, and so do the weights 400 and 700. Both bits leave the mask,
    // the one for bold standing for the weight.
    EXPECT_EQ(common.mask, KTFontDesc::everything & ~(KTFontDesc::fontSize | KTFontDesc::bold));
    a.merge(b, KTFontDesc::fontSize);
    EXPECT_EQ(a.size, 240);
    EXPECT_EQ(a.weight, 400);
    a.merge(b);
    EXPECT_EQ(a, b);
}

TEST(FontManager, storedFontsComeBack)
{
    FontManager fonts;
    LogicalFont* font = fonts.findFont(describe(u"@MS Mincho", 210, 700));
    KTMemFile file;
    {
        KTRecordArchive archive(file);
        EXPECT_EQ(fonts.storeFont(archive, font), success);
        EXPECT_EQ(fonts.storeFont(archive, nullptr), success);
        EXPECT_EQ(archive.flush(), success);
    }
    ASSERT_EQ(file.seek(0), success);
    KTRecordArchive archive(file);
    LogicalFont* loaded = nullptr;
    EXPECT_EQ(fonts.loadFont(archive, loaded), success);
    EXPECT_EQ(loaded, font);
    EXPECT_EQ(fonts.loadFont(archive, loaded), success);
    EXPECT_EQ(loaded, nullptr);
    // Two entries were stored, one of them for no font, so a third load runs past the end and must
    // fail.
    EXPECT_TRUE(fonts.loadFont(archive, loaded).failed());
}

} // namespace

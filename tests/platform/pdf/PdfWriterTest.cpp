/*
 * Draws pages through the Surface interface into PDF files and lets other programs judge them. The
 * fixture's write() runs a drawing function on each page and leaves the document in a scratch
 * folder, from which tests read it back with tools such as pdftoppm or pdftotext. Since a drawing
 * is a function of a Surface, it can also run on a bitmap, which is then the expected picture for
 * difference(). Each write() replaces the file, so its results must be read before the next one.
 */
#include "platform/pdf/PdfWriter.h"

#include "Allocations.h"
#include "Commands.h"
#include "platform/drawing/Picture.h"
#include "platform/files/Text.h"
#include "platform/pictures/Codecs.h"
#include "platform/pictures/Picture.h"
#include "platform/pictures/PictureFiles.h"

#include <random>

namespace plat {
namespace {

using testing::HasSubstr;

// That is 200 by 100 points. Rendered at 144 dots an inch, the page has 400 by 200 pixels again
// and lines up with a bitmap of that size.
constexpr SurfaceInfo smallPage {
    .horizontalDpi = 144, .verticalDpi = 144, .size = {400, 200}, .physicalSize = {400, 200}};
// An A4 page: 4960 / 600 inches are 210 mm. A font height of -83 is about 10 points here (83 * 72
// / 600).
constexpr SurfaceInfo printedPage {
    .horizontalDpi = 600, .verticalDpi = 600, .size = {4960, 7016}, .physicalSize = {4960, 7016}};

class Pdf : public testing::Test {
protected:
    // The folder has a font whose outlines are in a CFF2 table, with a bold instance. Fonts are read once.
    static void SetUpTestSuite() { setenv("XDG_DATA_HOME", std::filesystem::absolute("data").c_str(), 1); }

    // Writes a document whose pages are all drawn by the function, and has it checked.
    void write(const SurfaceInfo& info, const std::function<void(Surface&)>& draw, int pages = 1)
    {
        std::ofstream file(path, std::ios::binary);
        auto writer = PdfWriter::create(info, [&](std::span<const std::byte> bytes) {
            return file.write(reinterpret_cast<const char*>(bytes.data()), std::ssize(bytes)).good();
        });
        for (int page = 0; page < pages; ++page) {
            writer->startPage();
            draw(writer->getSurface());
            // An ASSERT that fails leaves only write(); the test that called it goes on.
            ASSERT_TRUE(writer->endPage());
        }
        ASSERT_TRUE(writer->finish({.title = u"Umsätze (Q1)", .author = u"山田"}));
        file.close();
        outputOf("qpdf --check " + path);
    }

    std::string sizesOfPictures() const
    {
        // pdfimages prints two lines of headings, then a line for each picture with its width and
        // height in columns 4 and 5.
        return outputOf("pdfimages -list " + path + " | awk 'NR > 2 { print $4, $5 }'");
    }

    ScratchFolder folder;
    // Initialized from folder, so it has to stay declared after it.
    std::string path = folder / "out.pdf";
};

Bitmap gradient(bool hasOpacity)
{
    Bitmap bitmap = whiteBitmap(64, 64);
    bitmap.hasOpacity = hasOpacity;
    // Red grows by 4 with each row, green with each column. Opacity grows like green, so the left
    // column is fully transparent and still has a colour.
    for (std::uint32_t i = 0; i < bitmap.pixels.size(); ++i)
        bitmap.pixels[i] = (hasOpacity ? i % 64 * 4 : 255) << 24 | i / 64 * 4 << 16 | i % 64 * 4 << 8 | 60;
    return bitmap;
}

Bitmap stripes(std::int32_t width, std::int32_t height)
{
    Bitmap bitmap = whiteBitmap(width, height);
    for (std::int32_t i = 0; i < width * height; ++i) {
        // Diagonal stripes 7 pixels wide: (0, 0) gives 0 and stays white, (7, 0) gives 1 and is
        // coloured.
        if ((i % width + i / width) / 7 % 2)
            bitmap.pixels[i] = 0xFF802010;
    }
    return bitmap;
}

std::function<void(Surface&)> text(FontDescription font, std::u16string_view words, std::optional<Rect> clip = {})
{
    // Font and clip are copied, but words is only a view, so its characters must live until the
    // drawing is done. A temporary string in the same expression as write() lives long enough.
    return [=](Surface& surface) {
        surface.setFont(findFont(font));
        surface.setTextColour(0x802000);
        // Text that runs upwards (900 tenths of a degree) starts near the lower edge at y = 190,
        // any other near the top, so that it stays on a page 200 pixels high.
        surface.drawText(
            {font.escapement ? 150 : 20, font.escapement == 900 ? 190 : 10}, words, clip ? &*clip : nullptr);
    };
}

// The share of the ink that is clearly elsewhere or of another colour. Blocks of pixels are compared, since two
// renderers never smooth edges alike.
double difference(const Bitmap& a, const Bitmap& b)
{
    // Only whole blocks count, which is all of a 400 by 200 page: 50 by 25 blocks. The second
    // bitmap must be at least as large as the first.
    constexpr int block = 8;
    double ink = 0;
    double differing = 0;
    for (int top = 0; top + block <= a.height; top += block) {
        for (int left = 0; left + block <= a.width; left += block) {
            for (int shift : {0, 8, 16}) {
                auto inkOf = [&](const Bitmap& bitmap) {
                    int sum = 0;
                    for (int i = 0; i < block * block; ++i)
                        sum += 255 - (bitmap.row(top + i / block)[left + i % block] >> shift & 0xFF);
                    return sum;
                };
                ink += inkOf(a);
                differing += std::abs(inkOf(a) - inkOf(b));
            }
        }
    }
    // The ink of the first bitmap is the measure, so pass the expected one first. Ink that moved
    // to other blocks counts twice. A blank expectation gives 1, so that two empty pages don't
    // pass as alike.
    return ink == 0 ? 1 : differing / ink;
}

TEST_F(Pdf, looksLikeTheSameDrawingOnABitmap)
{
    const std::pair<const char*, std::function<void(Surface&)>> drawings[] = {
        {"TrueType", text({.height = -90, .face = u"Arial"}, u"Ag(1) é\\")},
        {"decorated", text({.height = -90, .weight = 700, .underline = 1, .strikeOut = 1, .face = u"Times"}, u"Total")},
        {"CFF2", text({.height = -90, .face = u"Stripes VF"}, u"HOTEL")},
        {"an instance", text({.height = -90, .weight = 700, .face = u"Stripes VF"}, u"HOTEL")},
        {"narrow", text({.height = -90, .width = 20, .face = u"Arial"}, u"Narrow text")},
        {"CFF", text({.height = -90, .face = u"MS Gothic"}, u"日本語 a")},
        {"synthetic italic", text({.height = -90, .italic = 1, .face = u"MS Gothic"}, u"日本語")},
        {"synthetic bold", text({.height = -90, .weight = 700, .face = u"Noto Sans Runic"}, u"ᚠᚢᚦᚨᚱ")},
        {"upwards", text({.height = -70, .escapement = 900, .face = u"Arial"}, u"Turn")},
        {"vertical", text({.height = -70, .escapement = 2700, .face = u"@MS Gothic"}, u"日本a")},
        {"marks", text({.height = -80, .face = u"Arial"}, u"किताब น้ำ لا")},
        {"cut off", text({.height = -90, .face = u"Arial"}, u"Cut off here", Rect {40, 30, 200, 80})},
        {"shapes",
            [](Surface& surface) {
                surface.setPen({.width = 8, .colour = 0x0000FF});
                surface.setBrush({.colour = 0x00C000});
                surface.drawEllipse({20, 20, 180, 120});
                surface.setPen({.style = PenStyle::dashDot, .width = 6});
                surface.setBackground(true, 0x00FFFF);
                surface.drawPolyline(std::array<Point, 3> {{{200, 20}, {380, 100}, {200, 180}}});
            }},
        {"hatch and pattern",
            [](Surface& surface) {
                surface.setBackground(true, 0xC0C040);
                surface.fillRectangle({16, 16, 176, 176}, {BrushStyle::hatched, 0x000080, Hatch::diagonalCross});
                surface.fillRectangle({200, 16, 384, 176},
                    {.style = BrushStyle::pattern, .pattern = std::make_shared<Bitmap>(gradient(false))});
            }},
        {"clips",
            [](Surface& surface) {
                Path round;
                round.addRoundedRectangle(20, 20, 180, 180, {60, 60});
                surface.save();
                surface.intersectClip(round);
                // Both clips apply together: of the fill, only x from 20 to 180 and y from 20 to
                // 120 are left, with round corners at the top.
                surface.intersectClip(Rect {0, 0, 400, 120});
                surface.fillRectangle({0, 0, 400, 200}, {.colour = 0x0000FF});
                surface.restore();
                surface.fillRectangle({240, 40, 320, 160}, {.colour = 0x0000FF});
            }},
        {"pictures",
            [](Surface& surface) {
                surface.fillRectangle({0, 80, 400, 120}, {.colour = 0});
                surface.drawBitmap(gradient(true), {0, 0, 64, 64}, {16, 16, 176, 176}, Smooth::yes);
                // Left and right as well as top and bottom are swapped in the target, which covers
                // mirroring both ways.
                surface.drawBitmap(gradient(false), {16, 0, 64, 32}, {384, 176, 200, 16}, Smooth::no);
            }},
        {"picture files",
            [](Surface& surface) {
                std::int32_t left = 16;
                for (const Bitmap& bitmap : {gradient(false), stripes(60, 60), gradient(true)}) {
                    Picture::load(encodePng(bitmap))->draw(surface, {left, 16, left + 100, 176});
                    left += 120;
                }
            }},
        {"photos",
            [](Surface& surface) {
                for (int orientation = 1; orientation <= 8; ++orientation) {
                    // Eight strips of 44 pixels with gaps of 4: the first starts at 8, the last
                    // ends at 388, within the page.
                    const std::int32_t left = orientation * 48 - 40;
                    Picture::load(addCameraData(saveAsJpeg(gradient(false)), orientation))
                        ->draw(surface, {left, 16, left + 44, 176});
                }
            }},
        {"a part of a photo",
            [](Surface& surface) {
                Picture::load(saveAsJpeg(gradient(false)))->drawPart(surface, {16, 8, 64, 40}, {16, 16, 380, 180});
            }},
        {"a picture of two colours",
            [](Surface& surface) {
                surface.drawBitmap(stripes(100, 50), {3, 1, 97, 49}, {16, 16, 380, 180}, Smooth::no);
            }},
        {"blending",
            [](Surface& surface) {
                surface.fillRectangle({0, 80, 400, 120}, {.colour = 0x4080C0});
                // Each rectangle crosses the bar, so every mode is mixed both with white and with
                // a colour.
                for (int i = 0; Mix mix : {Mix::darken, Mix::lighten, Mix::difference}) {
                    surface.setMix(mix);
                    surface.fillRectangle({i * 128, 16, i * 128 + 96, 176}, {.colour = 0xC06020});
                    ++i;
                }
            }},
    };
    for (const auto& [name, draw] : drawings) {
        write(smallPage, draw);
        // With -singlefile the name gets no page number, so each drawing overwrites the same
        // page.png.
        EXPECT_EQ(outputOf("pdftoppm -r 144 -png -singlefile " + path + " " + folder / "page"), "") << name;
        std::string file = contentOf(folder / "page.png");
        auto page = Picture::load(std::as_bytes(std::span(file)));
        ASSERT_TRUE(page);

        Bitmap expected = whiteBitmap(400, 200);
        expected.horizontalDpi = expected.verticalDpi = 144;
        draw(*createBitmapSurface(expected));
        EXPECT_LT(difference(expected, *page->getBitmap()), 0.2) << name;
    }
}

// Ghostscript is stricter than others, and stands behind many print queues.
TEST_F(Pdf, isDrawnByGhostscript)
{
    for (const char16_t* face : {u"MS Gothic", u"Stripes VF"}) {
        const auto draw = text({.height = -90, .face = face}, face[0] == u'M' ? u"日本語" : u"HOTEL");
        write(smallPage, draw);
        ASSERT_EQ(outputOf("gs -q -r144 -sDEVICE=png16m -dTextAlphaBits=4 -o " + folder / "page.png" + " " + path), "");
        const std::string file = contentOf(folder / "page.png");
        Bitmap expected = whiteBitmap(400, 200);
        draw(*createBitmapSurface(expected));
        EXPECT_LT(difference(expected, *Picture::load(std::as_bytes(std::span(file)))->getBitmap()), 0.2);
    }
}

TEST_F(Pdf, usesTheBoldInstanceOfAVariableFont)
{
    // A page and its bitmap would look alike even if both used the regular weight, so comparing
    // them can't show that the bold instance is missing. The ink of both weights can.
    auto countDark = [](std::int32_t weight) {
        Bitmap page = whiteBitmap(400, 200);
        text({.height = -90, .weight = weight, .face = u"Stripes VF"}, u"HOTEL")(*createBitmapSurface(page));
        return std::ranges::count_if(page.pixels, [](std::uint32_t pixel) { return (pixel >> 8 & 0xFF) < 128; });
    };
    EXPECT_GT(countDark(700), 2 * countDark(400));
}

TEST_F(Pdf, givesBackTheTextOfEveryScript)
{
    // U+20B9F takes two UTF-16 units, and the last line has its accents as separate characters,
    // which must not come back joined to the e.
    const std::u16string_view lines[] = {u"Größe (1,234.50) \\ fix Ω Ж", u"日本語の請求書 \U00020B9F", u"السلام عليكم",
        u"محمّد كِتَاب", u"שלום עולם", u"בְּרֵאשִׁית", u"น้ำแข็งที่นี่", u"हिन्दी किताब क्षमा", u"e\u0301te\u0301"};
    for (std::u16string_view line : lines) {
        write(printedPage, text({.height = -83, .face = u"Arial"}, line));
        std::u16string found = fromUtf8(outputOf("pdftotext " + path + " -"));
        // pdftotext ends lines and pages with control characters. They are removed from its output
        // alone, so the lines above must not contain any.
        std::erase_if(found, [](char16_t c) { return c < u' ' || (c >= 0x202A && c <= 0x202E); }); // direction marks
        EXPECT_EQ(toUtf8(found), toUtf8(line));
    }
    write(printedPage, text({.height = -83, .face = u"Arial"}, u"line\u200Bbreak"));
    EXPECT_THAT(outputOf("pdftotext " + path + " -"), HasSubstr("linebreak"));
    EXPECT_THAT(outputOf("pdfinfo " + path), testing::AllOf(HasSubstr("Umsätze (Q1)"), HasSubstr("山田")));
}

TEST_F(Pdf, keepsWordsWhereTheyWereMeasured)
{
    std::u16string words;
    // Seven times 15 characters: an error of 0.001 pixels in each would add up to 0.105 and break
    // the limit of 0.1.
    for (int i = 0; i < 7; ++i)
        words += u"Total 1,234.50 ";
    FontDescription font {.height = -83, .face = u"Arial"};
    write(printedPage, text(font, words + u"end"));
    std::string boxes = outputOf("pdftotext -bbox " + path + " - | grep '>end<'");
    double points = std::stod(boxes.substr(boxes.find('"') + 1));
    // Points become pixels at 600 / 72, and 20 is the x at which text() starts.
    EXPECT_NEAR(points * 600 / 72, 20 + findFont(font)->getWidth(words), 0.1);
}

TEST_F(Pdf, storesAPictureOnceAndPassesPhotosThrough)
{
    std::vector<std::byte> photo = saveAsJpeg(gradient(false));
    auto logo = Picture::load(photo);
    write(
        smallPage,
        [&](Surface& surface) {
            logo->draw(surface, {0, 0, 64, 64});
            // A new bitmap each time.
            surface.drawBitmap(gradient(false), {0, 0, 64, 64}, {100, 0, 164, 64}, Smooth::no);
        },
        300);
    // 600 drawings, but only two pictures in the file, so the bitmap has to be recognized by its
    // contents. Neither has opacity, whose mask would count as a further image.
    EXPECT_EQ(outputOf("grep -ac /Subtype/Image " + path), "2\n");
    EXPECT_THAT(contentOf(path), HasSubstr(std::string(reinterpret_cast<const char*>(photo.data()), photo.size())));
    EXPECT_EQ(outputOf("qpdf --show-npages " + path), "300\n");
}

TEST_F(Pdf, takesAPhotoAsItsCameraStoredIt)
{
    const std::vector<std::byte> photo = addCameraData(saveAsJpeg(gradient(false)), 6);
    write(smallPage, [&](Surface& surface) { Picture::load(photo)->draw(surface, {0, 0, 64, 64}); });
    // Even the orientation in the camera data stays as it was, so turning the picture is left to
    // the page.
    EXPECT_THAT(contentOf(path), HasSubstr(std::string(reinterpret_cast<const char*>(photo.data()), photo.size())));
}

TEST_F(Pdf, hasNoPixelsThatWereCutOff)
{
    Bitmap picture = stripes(300, 200);
    picture.row(0)[0] = 0xFF00FF00; // a third colour
    for (const std::vector<std::byte>& file : {saveAsJpeg(picture), encodePng(picture)}) {
        write(smallPage, [&](Surface& surface) {
            // Columns 200 to 300 are shown, so only 100 by 200 pixels may be stored. This goes for
            // the photo too, which can't be passed through whole here.
            Picture::load(file)->drawPart(surface, {200, 0, 300, 200}, {0, 0, 64, 64});
        });
        EXPECT_EQ(sizesOfPictures(), "100 200\n");
    }
    write(smallPage, [&](Surface& surface) { // such as one that lies inside a cropped metafile
        surface.intersectClip(Rect {100, 0, 400, 50});
        surface.drawBitmap(picture, {0, 0, 300, 200}, {0, 0, 300, 200}, Smooth::yes);
    });
    // 200 by 50 pixels are visible. One more column and row remain at the cut edges, where
    // smoothing can reach for a neighbour.
    EXPECT_EQ(sizesOfPictures(), "201 51\n");
}

// A picture without noise, as of a screen or a drawing program
// Viewers mix the colours of pixels that aren't seen into the edges.
TEST_F(Pdf, aLightLogoHasNoDarkEdges)
{
    Bitmap disc = whiteBitmap(90, 90);
    disc.hasOpacity = true;
    for (int i = 0; i < 90 * 90; ++i) {
        // A light, opaque disc with a radius of 40. The transparent pixels around it are black,
        // and would darken its rim if they were stored like that and then mixed when the page is
        // rendered at 96 instead of 144 dots an inch.
        if (std::hypot(i / 90 - 45, i % 90 - 45) < 40)
            disc.pixels[i] = 0xFFFFE066;
        else
            disc.pixels[i] = i / 90 < 3 ? 0xFFFFFFFF
                : i % 90 == 0           ? 0x01000000
                                        : 0; // a barely visible line at the left
    }
    write(smallPage, [&](Surface& surface) {
        surface.drawBitmap(disc, {0, 0, 90, 90}, {20, 20, 157, 157}, Smooth::yes);
    });
    outputOf("pdftoppm -gray -singlefile -r 96 " + path + " " + folder / "logo");
    const std::string grey = contentOf(folder / "logo.pgm");
    // A char may be signed, and white would then be -1 and pass for dark. The disc is a grey of
    // about 219, above the limit of 192.
    const auto isDark = [](char pixel) { return static_cast<unsigned char>(pixel) < 0xC0; };
    EXPECT_TRUE(std::ranges::none_of(grey.substr(grey.find("255\n") + 4), isDark));
}

TEST_F(Pdf, storesSmoothColoursAsSmallAsAPngFile)
{
    Bitmap sky = whiteBitmap(1000, 800);
    // The colours change slowly and reach at most 199, 249 and 224, so none spills into the next.
    for (std::int32_t i = 0; i < 800'000; ++i)
        sky.pixels[i] = 0xFF000000 | (i / 4000) << 16 | (i % 1000 / 4) << 8 | ((i / 1000 + i % 1000) / 8);
    write(smallPage, [&](Surface& surface) {
        surface.drawBitmap(sky, {0, 0, 1000, 800}, {0, 0, 300, 200}, Smooth::yes);
    });
    EXPECT_LT(std::filesystem::file_size(path), encodePng(sky).size() + 4000);
}

TEST_F(Pdf, storesAScannedPageWithABitForEachPixel)
{
    Bitmap noise = stripes(2400, 3300);
    // Noise can't be compressed, so a bit for each pixel is the least there can be: 990,000 bytes.
    // The limit adds a tenth. The fixed seed gives the same noise each time.
    std::minstd_rand random(1);
    for (std::uint32_t& pixel : noise.pixels)
        pixel = random() % 2 ? 0xFF102030 : 0xFFFFFFFF;
    write(smallPage, [&](Surface& surface) {
        surface.drawBitmap(noise, {0, 0, 2400, 3300}, {0, 0, 300, 200}, Smooth::yes);
    });
    EXPECT_LT(std::filesystem::file_size(path), 2400 * 3300 / 8 * 1.1);
}

TEST_F(Pdf, givesBackTheCharactersOfSymbolFonts)
{
    // In this font the codes of s, £ and 2 show σ, ≤ and 2. The text must give what is seen, not
    // the codes.
    write(printedPage, text({.height = -83, .face = u"Symbol"}, u"s\u00A32"));
    EXPECT_THAT(outputOf("pdftotext " + path + " -"), HasSubstr("σ≤2"));
}

TEST(PdfWriter, allocatesNothingForAValue)
{
    auto writer = PdfWriter::create(printedPage, [](std::span<const std::byte>) { return true; });
    Surface& surface = writer->getSurface();
    std::shared_ptr<Font> font = findFont({.height = -83, .underline = 1, .face = u"Arial"});
    // Starting and ending the page stay outside the count. One surface serves both pages.
    auto drawPage = [&] {
        writer->startPage();
        surface.intersectClip(Rect {0, 0, 4000, 7000});
        std::size_t before = allocations;
        for (std::u16string_view value : {u"1,234.50", u"A name that is cut off", u"日本語", u"السلام 12", u"हिन्दी"}) {
            const Rect field {100, 100, 600, 200};
            surface.save();
            surface.setFont(font);
            surface.fillRectangle(field, {.colour = 0xE0E0E0});
            surface.drawText({field.right - font->getWidth(value), field.top}, value, &field);
            surface.drawRectangle(field);
            surface.lineTo({field.right, field.bottom});
            surface.restore();
        }
        std::size_t count = allocations - before;
        writer->endPage();
        return count;
    };
    EXPECT_GT(drawPage(), 0U); // buffers grow and glyphs get their codes
    // Holds only because the page before had the same values, so the order of these two calls
    // matters.
    EXPECT_EQ(drawPage(), 0U);
}

TEST(PdfWriter, reportsBytesThatWereNotWritten)
{
    auto writer = PdfWriter::create(smallPage, [](std::span<const std::byte>) { return false; });
    // No page was started, yet finish() must report that the sink refused its bytes. The fixture's
    // write() relies on this result.
    EXPECT_FALSE(writer->finish({}));
}

} // namespace
} // namespace plat

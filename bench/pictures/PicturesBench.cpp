// What a page of pictures costs: telling their sizes, decoding them, storing them for exports, playing drawings.

#include "ktlib/pictures/KTQuantizer.h"
#include "platform/pictures/Metafile.h"
#include "platform/pictures/PackedBitmap.h"
#include "platform/pictures/Picture.h"
#include "platform/pictures/PictureFiles.h"

#include <benchmark/benchmark.h>

#include <cmath>

using namespace plat;

// A photo of a megapixel: smooth, with some grain.
static Bitmap photo()
{
    Bitmap bitmap {.width = 1200, .height = 800};
    // The fixed seed gives the same pixels in every run and every benchmark, so their times
    // concern the same picture.
    std::uint32_t grain = 1;
    for (std::int32_t y = 0; y < bitmap.height; ++y) {
        for (std::int32_t x = 0; x < bitmap.width; ++x) {
            // The unsigned product wraps around at 32 bits, as intended for such a generator. It
            // advances once per pixel, so the three channels share their grain.
            grain = grain * 1664525 + 1013904223;
            auto shade = [&](double phase) {
                // The wave lies between -2 and 2, so the shade is between 10 and 230, plus 0 to 7
                // from the top three bits of the grain. At most 237 fits into a byte, and no
                // channel spills into the next.
                double wave = std::sin(x / 170.0 + phase) + std::cos(y / 130.0 - phase);
                return static_cast<std::uint32_t>(120 + 55 * wave + (grain >> 29));
            };
            bitmap.pixels.push_back(0xFF000000 | shade(0) << 16 | shade(1) << 8 | shade(2));
        }
    }
    return bitmap;
}

static void tellSizeOfJpeg(benchmark::State& state)
{
    // Making and encoding the photo stays outside the loop, which times only loading the picture
    // and asking for its size.
    std::vector<std::byte> bytes = saveAsJpeg(photo());
    for (auto _ : state)
        benchmark::DoNotOptimize(Picture::load(bytes)->getSizeInTwips());
}
BENCHMARK(tellSizeOfJpeg)->Unit(benchmark::kMicrosecond);

static void decodeJpeg(benchmark::State& state)
{
    std::vector<std::byte> bytes = saveAsJpeg(photo());
    // Each pass loads the picture anew, so a bitmap decoded in an earlier pass cannot be reused.
    for (auto _ : state)
        benchmark::DoNotOptimize(Picture::load(bytes)->getBitmap());
}
BENCHMARK(decodeJpeg)->Unit(benchmark::kMillisecond);

static void decodeBitmapFile(benchmark::State& state)
{
    std::vector<std::byte> bytes = saveAsBitmapFile(photo());
    for (auto _ : state)
        benchmark::DoNotOptimize(Picture::load(bytes)->getBitmap());
}
BENCHMARK(decodeBitmapFile)->Unit(benchmark::kMillisecond);

static void findColours(benchmark::State& state)
{
    Bitmap bitmap = photo();
    for (auto _ : state)
        benchmark::DoNotOptimize(KTQuantizer().findColours(bitmap));
}
BENCHMARK(findColours)->Unit(benchmark::kMillisecond);

static void reduceToColours(benchmark::State& state)
{
    Bitmap bitmap = photo();
    // The colours are found once beforehand, so the loop times only the mapping of pixels to them.
    std::vector<std::uint32_t> colours = KTQuantizer().findColours(bitmap);
    for (auto _ : state)
        benchmark::DoNotOptimize(PackedBitmap::fromBitmap(bitmap, colours));
}
BENCHMARK(reduceToColours)->Unit(benchmark::kMillisecond);

static void encodeRuns(benchmark::State& state)
{
    Bitmap bitmap = photo();
    PackedBitmap packed = PackedBitmap::fromBitmap(bitmap, KTQuantizer().findColours(bitmap));
    for (auto _ : state) {
        // Each pass encodes a fresh copy, so that it starts from the same unencoded bitmap. The
        // copying is part of the time.
        PackedBitmap copy = packed;
        benchmark::DoNotOptimize(copy.encodeRuns());
    }
}
BENCHMARK(encodeRuns)->Unit(benchmark::kMillisecond);

// A chart of a thousand bars with their labels.
static void drawChart(Surface& surface)
{
    surface.setFont(findFont({.height = -20, .face = u"Arial"}));
    for (std::int32_t i = 0; i < 1000; ++i) {
        // The largest value, 999 * 7919 = 7911081, is below 2^24, so the top byte of the colour
        // stays zero.
        surface.setBrush({.colour = static_cast<Colour>(i * 7919)});
        // Bars are 3 wide in steps of 4, and bar i is i high. The chart therefore spans about 4000
        // by 1000.
        surface.drawRectangle({i * 4, 1000 - i, i * 4 + 3, 1000});
        surface.drawText({i * 4, 1000}, u"Bar 12");
    }
}

static void recordChart(benchmark::State& state)
{
    for (auto _ : state) {
        // A recording ends with close(), so each pass needs a surface of its own.
        std::unique_ptr<MetafileSurface> surface = MetafileSurface::create(nullptr);
        drawChart(*surface);
        benchmark::DoNotOptimize(surface->close());
    }
}
BENCHMARK(recordChart)->Unit(benchmark::kMillisecond);

static void playChart(benchmark::State& state)
{
    std::unique_ptr<MetafileSurface> recorder = MetafileSurface::create(nullptr);
    drawChart(*recorder);
    Metafile metafile = recorder->close();
    Bitmap page {.width = 1000, .height = 300};
    // The surface draws into these pixels, so there must be 1000 * 300 of them before it is
    // created.
    page.pixels.resize(300'000);
    std::unique_ptr<Surface> surface = createBitmapSurface(page);
    // The page is not cleared between passes; each one paints over the last.
    for (auto _ : state)
        metafile.play(*surface, {0, 0, 1000, 300});
}
BENCHMARK(playChart)->Unit(benchmark::kMillisecond);

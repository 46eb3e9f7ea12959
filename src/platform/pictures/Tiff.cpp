#include "platform/files/Bytes.h"
#include "platform/pictures/Codecs.h"
#include "platform/pictures/PictureLimits.h"

#include <tiffio.h>

namespace plat {

namespace {

struct CloseTiff {
    void operator()(TIFF* file) const { TIFFClose(file); }
};
using TiffFile = std::unique_ptr<TIFF, CloseTiff>;

// libtiff reads through these functions, as if the bytes were a file.
struct TiffSource {
    std::span<const std::byte> bytes;
    std::size_t position = 0;

    static TiffSource& of(thandle_t handle) { return *static_cast<TiffSource*>(handle); }

    static tmsize_t read(thandle_t handle, void* target, tmsize_t count)
    {
        TiffSource& source = of(handle);
        const std::size_t start = std::min(source.position, source.bytes.size());
        const std::size_t done = std::min(static_cast<std::size_t>(count), source.bytes.size() - start);
        std::memcpy(target, source.bytes.data() + start, done);
        source.position = start + done;
        return static_cast<tmsize_t>(done);
    }
    static tmsize_t write(thandle_t, void*, tmsize_t) { return 0; }
    static toff_t seek(thandle_t handle, toff_t offset, int from)
    {
        TiffSource& source = of(handle);
        source.position = static_cast<std::size_t>(offset
            + (from == SEEK_CUR        ? source.position
                    : from == SEEK_END ? source.bytes.size()
                                       : 0));
        return source.position;
    }
    static int close(thandle_t) { return 0; }
    static toff_t size(thandle_t handle) { return of(handle).bytes.size(); }
};

} // namespace

static TiffFile openTiff(TiffSource& source)
{
    auto dropMessage = [](TIFF*, void*, const char*, const char*, va_list) { return 1; };
    constexpr tmsize_t largestBlock = 1 << 29;
    TIFFOpenOptions* options = TIFFOpenOptionsAlloc();
    if (!options)
        return nullptr;
    TIFFOpenOptionsSetErrorHandlerExtR(options, dropMessage, nullptr);
    TIFFOpenOptionsSetWarningHandlerExtR(options, dropMessage, nullptr);
    TIFFOpenOptionsSetMaxSingleMemAlloc(options, largestBlock);
    TiffFile file(TIFFClientOpenExt("picture", "rm", &source, TiffSource::read, TiffSource::write, TiffSource::seek,
        TiffSource::close, TiffSource::size, nullptr, nullptr, options));
    TIFFOpenOptionsFree(options);
    return file;
}

static bool holdsAllParts(TIFF* file, std::uint64_t size)
{
    const std::uint32_t count = TIFFIsTiled(file) ? TIFFNumberOfTiles(file) : TIFFNumberOfStrips(file);
    for (std::uint32_t i = 0; i < count; ++i) {
        const std::uint64_t start = TIFFGetStrileOffset(file, i);
        if (start > size || TIFFGetStrileByteCount(file, i) > size - start)
            return false;
    }
    return true;
}

static bool isFax(TIFF* file)
{
    std::uint16_t compression = COMPRESSION_NONE;
    TIFFGetFieldDefaulted(file, TIFFTAG_COMPRESSION, &compression);
    return compression >= COMPRESSION_CCITTRLE && compression <= COMPRESSION_CCITTFAX4;
}

// libtiff returns red in the lowest byte, and colours multiplied by their opacity.
static std::uint32_t convert(std::uint32_t pixel)
{
    const std::uint32_t opacity = TIFFGetA(pixel);
    auto plain = [opacity](std::uint32_t value) { return opacity ? std::min(value * 255 / opacity, 255U) : 0; };
    return opacity << 24 | plain(TIFFGetR(pixel)) << 16 | plain(TIFFGetG(pixel)) << 8 | plain(TIFFGetB(pixel));
}

// In these orientations each stored row is a column of the picture. libtiff mirrors, but can't transpose.
static bool isTransposed(std::uint16_t orientation) { return orientation >= ORIENTATION_LEFTTOP; }

// Takes the pixels in the order of the file and places them in the bitmap, which has the picture's size.
static void transpose(Bitmap& bitmap, std::uint16_t orientation)
{
    const bool startsAtRight = orientation == ORIENTATION_RIGHTTOP || orientation == ORIENTATION_RIGHTBOT;
    const bool startsAtBottom = orientation == ORIENTATION_LEFTBOT || orientation == ORIENTATION_RIGHTBOT;
    const std::vector<std::uint32_t> stored = bitmap.pixels;
    auto next = stored.begin();
    for (std::int32_t x = 0; x < bitmap.width; ++x) {
        for (std::int32_t y = 0; y < bitmap.height; ++y)
            bitmap.row(startsAtBottom ? bitmap.height - 1 - y : y)[startsAtRight ? bitmap.width - 1 - x : x] = *next++;
    }
}

std::optional<Bitmap> decodeTiff(std::span<const std::byte> bytes, Decode mode)
{
    TiffSource source {bytes};
    const TiffFile file = openTiff(source);
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    if (!file || !TIFFGetField(file.get(), TIFFTAG_IMAGEWIDTH, &width)
        || !TIFFGetField(file.get(), TIFFTAG_IMAGELENGTH, &height))
        return std::nullopt;
    // A blank row of a fax takes one bit.
    if (!canHoldPicture(bytes.size(), width, height, isFax(file.get()) ? 8 * std::size_t {width} : 8 * 1032)
        || !holdsAllParts(file.get(), bytes.size()))
        return std::nullopt;

    Bitmap result {.width = static_cast<std::int32_t>(width), .height = static_cast<std::int32_t>(height)};
    std::uint16_t unit = RESUNIT_INCH;
    float horizontal = 0;
    float vertical = 0;
    TIFFGetFieldDefaulted(file.get(), TIFFTAG_RESOLUTIONUNIT, &unit);
    if (unit != RESUNIT_NONE && TIFFGetField(file.get(), TIFFTAG_XRESOLUTION, &horizontal)
        && TIFFGetField(file.get(), TIFFTAG_YRESOLUTION, &vertical) && horizontal > 0 && vertical > 0) {
        const double perInch = unit == RESUNIT_CENTIMETER ? 2.54 : 1;
        result.horizontalDpi = horizontal * perInch;
        result.verticalDpi = vertical * perInch;
    }
    std::uint16_t orientation = ORIENTATION_TOPLEFT;
    TIFFGetFieldDefaulted(file.get(), TIFFTAG_ORIENTATION, &orientation);
    if (isTransposed(orientation)) {
        std::swap(result.width, result.height);
        std::swap(result.horizontalDpi, result.verticalDpi);
    }
    if (mode == Decode::sizeOnly)
        return result;

    result.pixels.resize(static_cast<std::size_t>(width) * height);
    const int wanted = isTransposed(orientation) ? orientation : ORIENTATION_TOPLEFT;
    if (!TIFFReadRGBAImageOriented(file.get(), width, height, result.pixels.data(), wanted, 1))
        return std::nullopt;
    if (isTransposed(orientation))
        transpose(result, orientation);
    for (std::uint32_t& pixel : result.pixels) {
        pixel = convert(pixel);
        result.hasOpacity |= pixel >> 24 != 255;
    }
    return result;
}

} // namespace plat

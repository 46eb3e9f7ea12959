/*
 * Decodes TIFF pictures from memory with libtiff, which is loaded at the first need and then
 * shared by all callers. One reader serves both entry points: it opens the bytes through
 * callbacks, checks the claimed sizes, and then takes one of two paths. Pictures with a short list
 * of colours keep their indexes and palette; the others become 32-bit pixels, turned upright and
 * with plain colours. Failures give nothing, except that a lack of memory is thrown.
 */
#include "platform/files/Access.h"
#include "platform/files/File.h"
#include "platform/pictures/Codecs.h"
#include "platform/pictures/PackedBitmap.h"
#include "platform/pictures/PictureLimits.h"
#include "platform/system/Library.h"

#include <cerrno>

#include <tiffio.h>

namespace plat {

namespace {

// What is used of libtiff. It brings six more libraries along, and few reports show such a picture, so it is loaded
// when one does.
struct TiffLibrary {
    Library library;
    decltype(TIFFOpenOptionsAlloc)* newOptions = nullptr;
    decltype(TIFFOpenOptionsFree)* freeOptions = nullptr;
    decltype(TIFFOpenOptionsSetErrorHandlerExtR)* setErrorHandler = nullptr;
    decltype(TIFFOpenOptionsSetWarningHandlerExtR)* setWarningHandler = nullptr;
    decltype(TIFFOpenOptionsSetMaxSingleMemAlloc)* setLargestBlock = nullptr;
    decltype(TIFFClientOpenExt)* open = nullptr;
    decltype(TIFFClose)* close = nullptr;
    decltype(TIFFGetField)* getField = nullptr;
    decltype(TIFFGetFieldDefaulted)* getFieldOrDefault = nullptr;
    decltype(TIFFIsTiled)* isTiled = nullptr;
    decltype(TIFFNumberOfTiles)* countTiles = nullptr;
    decltype(TIFFNumberOfStrips)* countStrips = nullptr;
    decltype(TIFFGetStrileOffset)* getPartStart = nullptr;
    decltype(TIFFGetStrileByteCount)* getPartSize = nullptr;
    decltype(TIFFReadRGBAImageOriented)* readPixels = nullptr;
    decltype(TIFFScanlineSize)* getRowSize = nullptr;
    decltype(TIFFReadEncodedStrip)* readStrip = nullptr;

    // Stops at the first function that is missing, so the pointers may be used only after this has
    // returned true.
    bool load()
    {
        return library.loadFromSystem("libtiff.so.6") && library.bind(newOptions, "TIFFOpenOptionsAlloc")
            && library.bind(freeOptions, "TIFFOpenOptionsFree")
            && library.bind(setErrorHandler, "TIFFOpenOptionsSetErrorHandlerExtR")
            && library.bind(setWarningHandler, "TIFFOpenOptionsSetWarningHandlerExtR")
            && library.bind(setLargestBlock, "TIFFOpenOptionsSetMaxSingleMemAlloc")
            && library.bind(open, "TIFFClientOpenExt") && library.bind(close, "TIFFClose")
            && library.bind(getField, "TIFFGetField") && library.bind(getFieldOrDefault, "TIFFGetFieldDefaulted")
            && library.bind(isTiled, "TIFFIsTiled") && library.bind(countTiles, "TIFFNumberOfTiles")
            && library.bind(countStrips, "TIFFNumberOfStrips") && library.bind(getPartStart, "TIFFGetStrileOffset")
            && library.bind(getPartSize, "TIFFGetStrileByteCount")
            && library.bind(readPixels, "TIFFReadRGBAImageOriented") && library.bind(getRowSize, "TIFFScanlineSize")
            && library.bind(readStrip, "TIFFReadEncodedStrip");
    }
};

using TiffFile = std::unique_ptr<TIFF, decltype(TIFFClose)*>;

// libtiff reads through these functions, as if the bytes were a file.
struct TiffSource {
    std::span<const std::byte> bytes;
    std::size_t position = 0;

    // The handle is the address given to libtiff at opening, so the source must stay in place for
    // as long as the file is open.
    static TiffSource& of(thandle_t handle) { return *static_cast<TiffSource*>(handle); }

    // Gives what is left when less remains than was asked for: with 10 bytes and the position at
    // 8, a request for 5 yields 2. A position behind the end yields 0 instead of reaching outside
    // the bytes.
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
        // The offset is unsigned, so a step backwards arrives as a huge number and comes out right
        // by wrapping around. The result isn't limited here, because reading does that.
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

// Returns null when it can't be loaded. That may be for lack of memory, so the next call tries again.
static const TiffLibrary* findTiff()
{
    static std::mutex lock;
    static const TiffLibrary* loaded = nullptr; // never unloaded
    // Held during loading as well, so that two threads can't both load the library.
    const std::scoped_lock guard(lock);
    if (!loaded) {
        auto tiff = std::make_unique<TiffLibrary>();
        // Only a complete set of functions is published; a partial one is destroyed at the end of
        // this block.
        if (tiff->load())
            loaded = tiff.release();
        else // The system doesn't say whether it lacked a descriptor.
            File().open(u"/dev/null", access::read | access::denyNone).throwIfTooManyOpenFiles({});
    }
    return loaded;
}

// The result is null when libtiff rejects the header. It keeps a pointer to the source, which
// therefore has to outlive it.
static TiffFile openTiff(const TiffLibrary& tiff, TiffSource& source)
{
    // Returning 1 tells libtiff that the message is dealt with; after 0 it would go on to the
    // global handler, which prints.
    auto dropMessage = [](TIFF*, void*, const char*, const char*, va_list) { return 1; };
    // Limits a single allocation inside libtiff to 512 MiB, whatever sizes the file claims.
    constexpr tmsize_t largestBlock = 1 << 29;
    TIFFOpenOptions* options = tiff.newOptions();
    if (!options)
        throw std::bad_alloc();
    tiff.setErrorHandler(options, dropMessage, nullptr);
    tiff.setWarningHandler(options, dropMessage, nullptr);
    tiff.setLargestBlock(options, largestBlock);
    // The "m" turns off memory mapping, which is why the two mapping functions can be null. The
    // name serves only for messages.
    TiffFile file(tiff.open("picture", "rm", &source, TiffSource::read, TiffSource::write, TiffSource::seek,
                      TiffSource::close, TiffSource::size, nullptr, nullptr, options),
        tiff.close);
    // libtiff has copied the options by now, so they can go whether or not opening succeeded.
    tiff.freeOptions(options);
    return file;
}

// Checks that each strip or tile lies within the file. The start is compared first, so the
// subtraction can't wrap: with a size of 100 and a start of 90, a part of 20 bytes fails because
// only 10 remain.
static bool holdsAllParts(const TiffLibrary& tiff, TIFF* file, std::uint64_t size)
{
    const std::uint32_t count = tiff.isTiled(file) ? tiff.countTiles(file) : tiff.countStrips(file);
    for (std::uint32_t i = 0; i < count; ++i) {
        const std::uint64_t start = tiff.getPartStart(file, i);
        if (start > size || tiff.getPartSize(file, i) > size - start)
            return false;
    }
    return true;
}

// The variable has to be 16 bits wide, since libtiff writes through an untyped argument list and
// can't check it.
static std::uint16_t getCompression(const TiffLibrary& tiff, TIFF* file)
{
    std::uint16_t compression = COMPRESSION_NONE;
    tiff.getFieldOrDefault(file, TIFFTAG_COMPRESSION, &compression);
    return compression;
}

// Relies on the fax methods having neighbouring numbers, 2 to 4.
static bool isFax(const TiffLibrary& tiff, TIFF* file)
{
    const std::uint16_t compression = getCompression(tiff, file);
    return compression >= COMPRESSION_CCITTRLE && compression <= COMPRESSION_CCITTFAX4;
}

// libtiff returns red in the lowest byte, and colours multiplied by their opacity.
static std::uint32_t convert(std::uint32_t pixel)
{
    const std::uint32_t opacity = TIFFGetA(pixel);
    // Undoes the multiplication: a red of 64 at opacity 128 becomes 64 * 255 / 128 = 127. The
    // limit catches a colour greater than its opacity, which would spill into the next channel.
    // Full transparency gives 0 and avoids the division.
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
    // A copy is needed because the pixels are written back into the vector they come from.
    const std::vector<std::uint32_t> stored = bitmap.pixels;
    auto next = stored.begin();
    // Columns are the outer loop, since each stored row fills one. In a picture 2 wide and 3 high
    // that starts at the top right, the first three pixels go down column 1 and the next three
    // down column 0.
    for (std::int32_t x = 0; x < bitmap.width; ++x) {
        for (std::int32_t y = 0; y < bitmap.height; ++y)
            bitmap.row(startsAtBottom ? bitmap.height - 1 - y : y)[startsAtRight ? bitmap.width - 1 - x : x] = *next++;
    }
}

// libtiff doesn't tell a lack of memory from damage, but leaves the system's error as it was.
static std::nullopt_t refuseTiff()
{
    if (errno == ENOMEM)
        throw std::bad_alloc();
    return std::nullopt;
}

// What the pixels of a picture with a short list of colours are, or nothing for another one.
static std::optional<PackedBitmap> describeIndexed(const TiffLibrary& tiff, TIFF* file, const Bitmap& size)
{
    // A tag that libtiff can't supply leaves the variable alone, so the caller's value stands.
    auto get = [&](std::uint32_t tag, std::uint16_t otherwise) {
        std::uint16_t value = otherwise;
        tiff.getFieldOrDefault(file, tag, &value);
        return value;
    };
    PackedBitmap result {.width = size.width, .height = size.height, .topRowFirst = true};
    result.bitsPerPixel = get(TIFFTAG_BITSPERSAMPLE, 1);
    const int bits = result.bitsPerPixel;
    // Only plain rows from the top left qualify; everything else is left to the general path. The
    // row size must match the one computed here, for instance (10 * 4 + 7) / 8 = 5 bytes for 10
    // pixels of 4 bits, as the rows are later copied unchanged.
    if ((bits != 1 && bits != 4 && bits != 8) || get(TIFFTAG_SAMPLESPERPIXEL, 1) != 1 || tiff.isTiled(file)
        || get(TIFFTAG_ORIENTATION, ORIENTATION_TOPLEFT) != ORIENTATION_TOPLEFT
        || tiff.getRowSize(file) != (std::int64_t {size.width} * bits + 7) / 8)
        return std::nullopt;

    const std::uint32_t last = (1U << bits) - 1;
    // The fallback is neither a grey nor a palette type, so a file that doesn't state its meaning
    // isn't treated as indexed.
    const std::uint16_t meaning = get(TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_SEPARATED);
    if (meaning == PHOTOMETRIC_MINISWHITE || meaning == PHOTOMETRIC_MINISBLACK) {
        // Spreads the greys evenly and repeats the value in all three channels. With 4 bits, index
        // 3 gives 3 * 255 / 15 = 51, or 0x333333; where 0 is white, it gives 12 * 255 / 15 = 204.
        for (std::uint32_t i = 0; i <= last; ++i)
            result.colours.push_back((meaning == PHOTOMETRIC_MINISBLACK ? i : last - i) * 255 / last * 0x010101);
        return result;
    }
    // These will point into libtiff's own memory, with one entry per possible index in each list.
    // The colours are copied out while the file is open.
    std::array<const std::uint16_t*, 3> channels {};
    if (meaning != PHOTOMETRIC_PALETTE
        || !tiff.getField(file, TIFFTAG_COLORMAP, &channels[0], &channels[1], &channels[2]))
        return std::nullopt;
    // Some programs write 8 bits where there should be 16.
    const bool isWide = std::ranges::any_of(
        channels, [last](const auto* values) { return std::ranges::max(std::span(values, last + 1)) > 255; });
    for (std::uint32_t i = 0; i <= last; ++i) {
        auto part = [&](std::size_t channel) { return std::uint32_t {channels[channel][i]} >> (isWide ? 8 : 0); };
        result.colours.push_back(part(0) << 16 | part(1) << 8 | part(2));
    }
    return result;
}

// Fills in the bits of a picture that describeIndexed has accepted; its checks on tiles and row
// size are what make the copying here valid. The height must be at least 1.
static bool readIndexed(const TiffLibrary& tiff, TIFF* file, PackedBitmap& result)
{
    const auto height = static_cast<std::uint32_t>(result.height);
    const auto rowSize = static_cast<std::size_t>(tiff.getRowSize(file));
    std::uint32_t rowsPerStrip = height;
    tiff.getFieldOrDefault(file, TIFFTAG_ROWSPERSTRIP, &rowsPerStrip);
    // Without the tag libtiff reports the largest number, meaning a single strip, which becomes
    // the height. A 0 becomes 1, as it would otherwise divide by zero and never advance.
    rowsPerStrip = std::clamp(rowsPerStrip, 1U, height);
    // The file claims rows that it doesn't have. Where they aren't compressed, libtiff would read on behind the strip.
    if (getCompression(tiff, file) == COMPRESSION_NONE && tiff.getPartSize(file, 0) < rowSize * rowsPerStrip)
        return false;
    result.bits.resize(result.getRowSize() * height);
    std::byte* target = result.bits.data();
    std::vector<std::byte> strip;
    for (std::uint32_t first = 0; first < height; first += rowsPerStrip) {
        // The last strip may be shorter: 10 rows in strips of 4 leave 2 for it. Clearing the
        // buffer makes rows that libtiff doesn't fill come out as index 0 instead of repeating the
        // strip before.
        strip.assign(rowSize * std::min(rowsPerStrip, height - first), {});
        if (tiff.readStrip(file, first / rowsPerStrip, strip.data(), static_cast<tmsize_t>(strip.size())) < 0)
            return false;
        // The rows go one by one because the two row sizes can differ.
        for (std::size_t row = 0; row < strip.size(); row += rowSize, target += result.getRowSize())
            std::memcpy(target, &strip[row], rowSize);
    }
    return true;
}

struct TiffPicture {
    Bitmap bitmap; // without pixels if there is the other one
    std::optional<PackedBitmap> indexed;
};

// Does the work for both entry points. With Decode::sizeOnly the measurements and the palette are
// filled in, but no pixels or bits.
static std::optional<TiffPicture> readTiff(std::span<const std::byte> bytes, Decode mode)
{
    const TiffLibrary* const library = findTiff();
    if (!library)
        return std::nullopt;
    const TiffLibrary& tiff = *library;
    TiffSource source {bytes};
    // Clears what earlier calls left behind; an old ENOMEM would make refuseTiff report damage as
    // a lack of memory.
    errno = 0;
    // Declared after the source, so it is closed first, while the source still exists.
    const TiffFile file = openTiff(tiff, source);
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    if (!file || !tiff.getField(file.get(), TIFFTAG_IMAGEWIDTH, &width)
        || !tiff.getField(file.get(), TIFFTAG_IMAGELENGTH, &height))
        return refuseTiff();
    // A blank row of a fax takes one bit.
    if (!canHoldPicture(bytes.size(), width, height, isFax(tiff, file.get()) ? 8 * std::size_t {width} : 8 * 1032)
        || !holdsAllParts(tiff, file.get(), bytes.size()))
        return refuseTiff();

    Bitmap result {.width = static_cast<std::int32_t>(width), .height = static_cast<std::int32_t>(height)};
    std::uint16_t unit = RESUNIT_INCH;
    float horizontal = 0;
    float vertical = 0;
    tiff.getFieldOrDefault(file.get(), TIFFTAG_RESOLUTIONUNIT, &unit);
    // The resolution is read without defaults, so that a file lacking it leaves the bitmap's own
    // values in place. Both directions are needed, and a value of 0 or less counts as missing.
    if (unit != RESUNIT_NONE && tiff.getField(file.get(), TIFFTAG_XRESOLUTION, &horizontal)
        && tiff.getField(file.get(), TIFFTAG_YRESOLUTION, &vertical) && horizontal > 0 && vertical > 0) {
        // 100 pixels per centimetre become 254 per inch.
        const double perInch = unit == RESUNIT_CENTIMETER ? 2.54 : 1;
        result.horizontalDpi = horizontal * perInch;
        result.verticalDpi = vertical * perInch;
    }
    std::uint16_t orientation = ORIENTATION_TOPLEFT;
    tiff.getFieldOrDefault(file.get(), TIFFTAG_ORIENTATION, &orientation);
    // From here the result has the upright picture's size, while the local width and height keep
    // the stored one, which libtiff needs below.
    if (isTransposed(orientation)) {
        std::swap(result.width, result.height);
        std::swap(result.horizontalDpi, result.verticalDpi);
    }
    std::optional<PackedBitmap> indexed = describeIndexed(tiff, file.get(), result);
    result.isIndexed = indexed.has_value();
    if (indexed && mode == Decode::pixels && !readIndexed(tiff, file.get(), *indexed))
        return refuseTiff();
    if (indexed || mode == Decode::sizeOnly)
        return TiffPicture {std::move(result), std::move(indexed)};

    result.pixels.resize(static_cast<std::size_t>(width) * height);
    // Asking for the orientation that the file already has keeps libtiff from mirroring, so the
    // pixels arrive in stored order for transpose. Otherwise libtiff itself puts the top left
    // first. The final 1 makes it stop at the first error.
    const int wanted = isTransposed(orientation) ? orientation : ORIENTATION_TOPLEFT;
    if (!tiff.readPixels(file.get(), width, height, result.pixels.data(), wanted, 1))
        return refuseTiff();
    if (isTransposed(orientation))
        transpose(result, orientation);
    // A single pixel that isn't fully opaque marks the whole picture as having opacity.
    for (std::uint32_t& pixel : result.pixels) {
        pixel = convert(pixel);
        result.hasOpacity |= pixel >> 24 != 255;
    }
    return TiffPicture {.bitmap = std::move(result)};
}

// Indexed pictures come back without pixels, so their colours are looked up here, unless only the
// size was wanted.
std::optional<Bitmap> decodeTiff(std::span<const std::byte> bytes, Decode mode)
{
    std::optional<TiffPicture> picture = readTiff(bytes, mode);
    if (!picture)
        return std::nullopt;
    if (picture->indexed && mode == Decode::pixels)
        picture->bitmap.pixels = picture->indexed->toBitmap().pixels;
    return std::move(picture->bitmap);
}

// Gives nothing both for a picture that can't be read and for one that isn't indexed.
std::optional<PackedBitmap> decodeIndexedTiff(std::span<const std::byte> bytes)
{
    std::optional<TiffPicture> picture = readTiff(bytes, Decode::pixels);
    return picture ? std::move(picture->indexed) : std::nullopt;
}

} // namespace plat

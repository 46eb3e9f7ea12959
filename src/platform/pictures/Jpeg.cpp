/*
 * Reads and writes JPEG through libjpeg. decodeJpeg and describeJpeg both run tryToDecode by way
 * of decode, then take the orientation from the EXIF markers that the reader still holds.
 * decodeJpeg applies it to the pixels, whereas describeJpeg leaves them as stored and expresses it
 * as a Transform. encodeJpeg compresses a part of a bitmap. Library errors jump back into
 * tryToDecode or tryToEncode, which then return false, and their callers turn that into an empty
 * result or an exception.
 */
#include "platform/pictures/Codecs.h"
#include "platform/pictures/PictureLimits.h"
#include "platform/threads/JobLimit.h"

#include <csetjmp>
#include <cstdio>

#include <jpeglib.h>

#include <jerror.h>

namespace plat {

static constexpr double centimetresPerInch = 2.54;

// Errors of the package end in a jump. Between the mark and the jump no object with a destructor is made.
struct JpegErrors : jpeg_error_mgr {
    // Valid only while the function that called setjmp is still running, so library calls that can
    // fail belong inside tryToDecode and tryToEncode.
    std::jmp_buf mark;

    JpegErrors()
    {
        jpeg_std_error(this);
        // libjpeg requires that error_exit doesn't return, and its default ends the whole process.
        error_exit = [](j_common_ptr info) { std::longjmp(static_cast<JpegErrors*>(info->err)->mark, 1); };
        emit_message = [](j_common_ptr, int) {};
        output_message = [](j_common_ptr) {};
    }
};

struct JpegReader : jpeg_decompress_struct {
    JpegErrors errors;
    jpeg_progress_mgr monitor {};

    // Zeroing the base lets the destructor run even if creation failed early:
    // jpeg_destroy_decompress does nothing while the memory manager is null.
    JpegReader()
        : jpeg_decompress_struct {}
    {
        err = &errors;
        // A small file can ask for thousands of passes over a large picture.
        monitor.progress_monitor = [](j_common_ptr info) {
            constexpr int mostScans = 200;
            // Leaving this way sets no msg_code, so decode reports a cancelled job or an excess of
            // scans as false, not as a lack of memory.
            if (reinterpret_cast<j_decompress_ptr>(info)->input_scan_number > mostScans || JobLimit::isCancelled())
                info->err->error_exit(info);
        };
    }
    ~JpegReader() { jpeg_destroy_decompress(this); }
};

// Inks as they are mostly stored: inverted, full ink as 0.
static std::uint32_t colourOfInks(const std::uint8_t* inks)
{
    // Black scales the other inks. With inks[0] at 255 and inks[3] at 128, red becomes 255 * 128 /
    // 255 = 128; with inks[3] at 0 everything is black.
    auto light = [&](int i) { return static_cast<std::uint32_t>(inks[i] * inks[3] / 255); };
    return 0xFF000000 | light(0) << 16 | light(1) << 8 | light(2);
}

// How a camera was held, as the file's EXIF data has it: which corner of the stored pixels is shown at the upper left.
enum class Orientation : std::uint16_t {
    // The numbers are those stored in EXIF, 1 to 8. readExif casts to them and Flips compares with
    // transposed, so the order must stay.
    upright = 1,
    mirrored,
    upsideDown,
    mirroredUpsideDown,
    transposed, // from here on, rows are shown as columns
    turnedRight,
    mirroredTurned,
    turnedLeft,
};

// What the file's EXIF data says of the picture.
struct ExifData {
    Orientation orientation = Orientation::upright;
    double horizontalDpi = 0; // 0: not said
    double verticalDpi = 0;
};

static ExifData readExif(std::span<const std::uint8_t> exif)
{
    constexpr std::size_t markSize = 6; // "Exif", 0, 0
    constexpr std::size_t directoryPlace = 4;
    constexpr std::size_t entrySize = 12;
    constexpr std::size_t valuePlace = 8;
    enum : std::uint32_t { orientation = 0x0112, horizontal = 0x011A, vertical = 0x011B, unit = 0x0128 };
    ExifData data;
    // The literal's explicit zero and its terminating one together make up the two zeros of the
    // mark.
    if (exif.size() < markSize || std::memcmp(exif.data(), "Exif\0", markSize) != 0)
        return data;
    // Places inside EXIF data count from behind the mark, so every later offset is relative to
    // content.
    const std::span<const std::uint8_t> content = exif.subspan(markSize);
    const bool isLittle = !content.empty() && content[0] == 'I';
    // Bytes 01 12 give 0x0112 in big-endian order, and 12 01 give the same in little-endian order.
    // A read that would pass the end yields 0, so damaged offsets lead to "not said" or an unknown
    // tag instead of an access outside the data.
    auto read = [&](std::size_t at, std::size_t count) {
        std::uint32_t value = 0;
        for (std::size_t i = 0; i < count && at + count <= content.size(); ++i)
            value |= std::uint32_t {content[at + i]} << 8 * (isLittle ? i : count - 1 - i);
        return value;
    };
    // The entry holds only the place of the fraction: four bytes of numerator, then four of
    // divisor. A divisor of 0 counts as not said.
    auto readFraction = [&](std::size_t at) {
        const std::size_t place = read(at, 4);
        const std::uint32_t divisor = read(place + 4, 4);
        return divisor == 0 ? 0 : static_cast<double>(read(place, 4)) / divisor;
    };
    // Applied after the loop, because the unit may come later than the resolutions. 118 dots per
    // centimetre become 118 * 2.54 = 299.72 per inch.
    double unitsPerInch = 1;
    const std::size_t directory = read(directoryPlace, 4);
    for (std::size_t i = 0, count = read(directory, 2); i < count; ++i) {
        // The directory starts with a two-byte count. With the directory at 8, entry 2 lies at 8 +
        // 2 + 24 = 34 and its value at 42.
        const std::size_t entry = directory + 2 + i * entrySize;
        const std::size_t valueAt = entry + valuePlace;
        switch (read(entry, 2)) {
        case orientation:
            if (const std::uint32_t value = read(valueAt, 2); value >= 1 && value <= 8)
                data.orientation = Orientation(value);
            break;
        case horizontal:
            data.horizontalDpi = readFraction(valueAt);
            break;
        case vertical:
            data.verticalDpi = readFraction(valueAt);
            break;
        case unit:
            unitsPerInch = read(valueAt, 2) == 3 ? centimetresPerInch : 1;
            break;
        default:
            break;
        }
    }
    constexpr double meansUnknown = 72; // Cameras have to say this if they know no resolution.
    // Compared before the conversion, since it is the number as written that carries this meaning.
    if (data.horizontalDpi == meansUnknown && data.verticalDpi == meansUnknown)
        data.horizontalDpi = data.verticalDpi = 0;
    data.horizontalDpi *= unitsPerInch;
    data.verticalDpi *= unitsPerInch;
    return data;
}

static ExifData readExif(const JpegReader& reader)
{
    // Other data can share this marker type; it fails the mark test, yields defaults, and the
    // search goes on. The list is filled only because tryToDecode asked for markers to be saved.
    for (jpeg_saved_marker_ptr marker = reader.marker_list; marker; marker = marker->next) {
        const ExifData data = readExif({marker->data, marker->data_length});
        if (data.orientation != Orientation::upright || data.horizontalDpi > 0)
            return data;
    }
    return {};
}

// Which sides of the stored pixels are on the other side of what is shown.
struct Flips {
    explicit Flips(Orientation orientation)
    {
        using enum Orientation;
        swapsAxes = orientation >= transposed;
        fromRight = orientation == mirrored || orientation == upsideDown || orientation == mirroredTurned
            || orientation == turnedLeft;
        fromBelow = orientation == upsideDown || orientation == mirroredUpsideDown || orientation == turnedRight
            || orientation == mirroredTurned;
    }
    bool swapsAxes;
    bool fromRight;
    bool fromBelow;
};

static void turn(Bitmap& bitmap, Orientation orientation)
{
    const Flips flips(orientation);
    const std::int32_t width = bitmap.width;
    const std::int32_t height = bitmap.height;
    if (flips.swapsAxes) {
        std::swap(bitmap.width, bitmap.height);
        std::swap(bitmap.horizontalDpi, bitmap.verticalDpi);
    }
    // After a size-only decode there are no pixels, and swapping the dimensions is all that's
    // needed.
    if (bitmap.pixels.empty())
        return;
    // A copy is needed because writing in place would overwrite pixels that are still to be read.
    const std::vector<std::uint32_t> stored = bitmap.pixels;
    for (std::int32_t y = 0; y < bitmap.height; ++y) {
        const std::span<std::uint32_t> row = bitmap.row(y);
        for (std::int32_t x = 0; x < bitmap.width; ++x) {
            const std::int32_t column = flips.swapsAxes ? y : x;
            const std::int32_t line = flips.swapsAxes ? x : y;
            row[x] = stored[std::size_t(flips.fromBelow ? height - 1 - line : line) * width
                + (flips.fromRight ? width - 1 - column : column)];
        }
    }
}

static bool tryToDecode(JpegReader& reader, std::span<const std::byte> bytes, Decode mode, Bitmap& result)
{
    // After a jump, execution resumes here with a nonzero value. The reader and the result belong
    // to the callers, which destroy them normally.
    if (setjmp(reader.errors.mark))
        return false;
    jpeg_create_decompress(&reader);
    // Must follow creation, which zeroes the structure except for err and client_data.
    reader.progress = &reader.monitor;
    jpeg_mem_src(&reader, reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size());
    // EXIF data sits in APP1. Unless requested before the header is read, these markers are
    // skipped.
    jpeg_save_markers(&reader, JPEG_APP0 + 1, 0xFFFF);
    jpeg_read_header(&reader, TRUE);

    // A block of 64 pixels takes a bit at least.
    if (!canHoldPicture(bytes.size(), reader.image_width, reader.image_height, 512))
        return false;
    result.width = static_cast<std::int32_t>(reader.image_width);
    result.height = static_cast<std::int32_t>(reader.image_height);
    // A unit of 0 gives only the ratio of the sides, so EXIF is asked instead.
    if (reader.density_unit != 0 && reader.X_density > 0 && reader.Y_density > 0) {
        const double unit = reader.density_unit == 2 ? centimetresPerInch : 1;
        result.horizontalDpi = reader.X_density * unit;
        result.verticalDpi = reader.Y_density * unit;
    } else if (const ExifData exif = readExif(reader); exif.horizontalDpi > 0 && exif.verticalDpi > 0) {
        result.horizontalDpi = exif.horizontalDpi;
        result.verticalDpi = exif.verticalDpi;
    }
    if (mode == Decode::sizeOnly)
        return true;

    // libjpeg doesn't convert four-component pictures to RGB, so they come out as CMYK and are
    // converted below. Either format takes four bytes per pixel, so a line is unpacked straight
    // into its row.
    const bool hasInks = reader.num_components == 4;
    reader.out_color_space = hasInks ? JCS_CMYK : JCS_EXT_BGRA;
    jpeg_start_decompress(&reader);
    result.pixels.resize(static_cast<std::size_t>(result.width) * static_cast<std::size_t>(result.height));
    while (reader.output_scanline < reader.output_height) {
        std::uint32_t* row = result.row(static_cast<std::int32_t>(reader.output_scanline)).data();
        auto* target = reinterpret_cast<JSAMPROW>(row);
        jpeg_read_scanlines(&reader, &target, 1);
        for (std::int32_t x = 0; hasInks && x < result.width; ++x)
            row[x] = colourOfInks(reinterpret_cast<const std::uint8_t*>(row + x));
    }
    return true;
}

// Returns false for a damaged picture.
static bool decode(JpegReader& reader, std::span<const std::byte> bytes, Decode mode, Bitmap& result)
{
    const bool isDecoded = tryToDecode(reader, bytes, mode, result);
    if (!isDecoded && reader.errors.msg_code == JERR_OUT_OF_MEMORY)
        throw std::bad_alloc();
    return isDecoded;
}

std::optional<StoredJpeg> describeJpeg(std::span<const std::byte> bytes)
{
    JpegReader reader;
    Bitmap stored;
    if (!decode(reader, bytes, Decode::sizeOnly, stored) || reader.num_components == 4)
        return std::nullopt;
    const Flips flips(readExif(reader).orientation);
    // A flipped side runs backwards from 1: for mirrored, across is -1 and left is 1, so 0 goes to
    // 1 and 1 to 0. With swapped axes a stored column decides the shown row, hence the changed
    // places of across, down and both offsets.
    const double across = flips.fromRight ? -1 : 1;
    const double down = flips.fromBelow ? -1 : 1;
    const double left = flips.fromRight ? 1 : 0;
    const double top = flips.fromBelow ? 1 : 0;
    return StoredJpeg {{stored.width, stored.height},
        flips.swapsAxes ? Transform {0, across, down, 0, top, left} : Transform {across, 0, 0, down, left, top}};
}

std::optional<Bitmap> decodeJpeg(std::span<const std::byte> bytes, Decode mode)
{
    JpegReader reader;
    Bitmap result;
    if (!decode(reader, bytes, mode, result))
        return std::nullopt;
    const Orientation orientation = readExif(reader).orientation;
    if (orientation != Orientation::upright)
        turn(result, orientation);
    result.isPhoto = true;
    // The stored bytes are kept only where decoding them again gives the same picture: not if it
    // was turned or converted from inks.
    if (mode == Decode::pixels && reader.num_components != 4 && orientation == Orientation::upright)
        result.jpeg = std::make_shared<std::vector<std::byte>>(bytes.begin(), bytes.end());
    return result;
}

// --- Writing

struct JpegWriter : jpeg_compress_struct {
    JpegErrors errors;
    // Starting with null and 0 makes jpeg_mem_dest allocate the buffer itself, with malloc, hence
    // std::free. The final address and length are set by jpeg_finish_compress, so they count only
    // after tryToEncode returned true.
    unsigned char* bytes = nullptr;
    unsigned long size = 0;

    JpegWriter()
        : jpeg_compress_struct {}
    {
        err = &errors;
    }
    ~JpegWriter()
    {
        jpeg_destroy_compress(this);
        std::free(bytes);
    }
    // A copy would share the buffer and keep err pointing into the other object.
    JpegWriter(const JpegWriter&) = delete;
};

static bool tryToEncode(JpegWriter& writer, const Bitmap& bitmap, const Rect& part)
{
    constexpr int quality = 92; // the loss can't be seen
    if (setjmp(writer.errors.mark))
        return false;
    jpeg_create_compress(&writer);
    jpeg_mem_dest(&writer, &writer.bytes, &writer.size);
    // The part must lie inside the bitmap and not be empty, as libjpeg refuses a picture without
    // width or height.
    writer.image_width = static_cast<JDIMENSION>(part.width());
    writer.image_height = static_cast<JDIMENSION>(part.height());
    writer.input_components = 4;
    writer.in_color_space = JCS_EXT_BGRX;
    // The defaults depend on in_color_space, which must be set before, and they reset the quality,
    // which must be set after.
    jpeg_set_defaults(&writer);
    jpeg_set_quality(&writer, quality, TRUE);
    jpeg_start_compress(&writer, TRUE);
    for (std::int32_t y = part.top; y < part.bottom; ++y) {
        const std::uint32_t* row = bitmap.row(y).data() + part.left;
        auto* source = reinterpret_cast<JSAMPROW>(const_cast<std::uint32_t*>(row)); // which is only read
        jpeg_write_scanlines(&writer, &source, 1);
    }
    jpeg_finish_compress(&writer);
    return true;
}

std::vector<std::byte> encodeJpeg(const Bitmap& bitmap, const Rect& part)
{
    JpegWriter writer;
    if (!tryToEncode(writer, bitmap, part))
        throw std::bad_alloc(); // Nothing else can be wrong.
    const auto* bytes = reinterpret_cast<const std::byte*>(writer.bytes);
    return {bytes, bytes + writer.size};
}

} // namespace plat

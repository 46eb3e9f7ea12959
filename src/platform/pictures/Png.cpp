/*
 * Turns PNG data into full-colour bitmaps or packed rows with a list of colours, and writes both
 * kinds back. Either way of decoding starts with readChunks, which checks the structure and the
 * claimed size before memory for pixels is taken; then PngReader has libpng fill that memory.
 * libpng reports errors by a long jump, which the reader and the writer catch in a small function
 * of their own and turn into a result or std::bad_alloc. A full-colour bitmap is written with a
 * colour list when 256 colours are enough, while a packed one goes out row by row.
 */
#include "platform/pictures/Codecs.h"
#include "platform/pictures/PackedBitmap.h"
#include "platform/pictures/PictureLimits.h"
#include "platform/threads/JobLimit.h"

#include <png.h>
#include <zlib.h>

namespace plat {

// The caller must make sure that four bytes are there. They are copied because the position
// needn't be aligned, and swapped for a little-endian processor: 00 00 01 00 gives 256.
static std::uint32_t readBigEndian(std::span<const std::byte> bytes, std::size_t position)
{
    std::uint32_t value = 0;
    std::memcpy(&value, bytes.data() + position, sizeof value);
    return __builtin_bswap32(value);
}

// Walks over the chunks to the end mark and compares their check sums, which is far quicker than decoding.
static bool readChunks(std::span<const std::byte> bytes, Bitmap& result)
{
    constexpr std::size_t signatureSize = 8;
    constexpr std::size_t chunkOverhead = 12; // length and name before the content, checksum after it
    // About 39.37, so 2835 dots per metre become 72 dots per inch.
    constexpr double inchesPerMetre = 1 / 0.0254;

    for (std::size_t start = signatureSize; bytes.size() >= start + chunkOverhead;) {
        const std::size_t length = readBigEndian(bytes, start);
        // The loop's condition guarantees that the subtraction can't wrap round.
        if (length > bytes.size() - start - chunkOverhead)
            return false;
        const auto* named = reinterpret_cast<const Bytef*>(bytes.data()) + start + 4;
        // The checksum covers the name and the content but not the length, hence the 4 more bytes.
        if (crc32(0, named, static_cast<uInt>(length + 4)) != readBigEndian(bytes, start + 8 + length))
            return false;

        const std::string_view name(reinterpret_cast<const char*>(named), 4);
        const std::span<const std::byte> content = bytes.subspan(start + 8, length);
        if (name == "IHDR" && length >= 13) {
            // A side of 2^31 or more turns negative here, and canHoldPicture refuses it at the
            // end.
            result.width = static_cast<std::int32_t>(readBigEndian(content, 0));
            result.height = static_cast<std::int32_t>(readBigEndian(content, 4));
            const auto bits = std::to_integer<int>(content[8]);
            const auto kind = std::to_integer<int>(content[9]);
            const bool isInterlaced = content[12] != std::byte {};
            // Rows of these kinds can be taken over as they are packed. Interlaced files are left
            // out because their rows arrive in several passes.
            result.isIndexed = (bits == 1 || bits == 4 || bits == 8) && !isInterlaced
                && (kind == PNG_COLOR_TYPE_GRAY || kind == PNG_COLOR_TYPE_PALETTE);
        } else if (name == "tRNS" || name == "gAMA" || name == "iCCP") {
            result.isIndexed = false; // libpng adapts the colours
        } else if (name == "pHYs" && length >= 9 && content[8] == std::byte {1}) {
            // The ninth byte tells the unit, and 1 is the metre. Otherwise the numbers give just
            // the shape of a pixel and no resolution.
            const std::uint32_t horizontal = readBigEndian(content, 0);
            const std::uint32_t vertical = readBigEndian(content, 4);
            // With a zero in either direction the bitmap keeps the resolution it had.
            if (horizontal && vertical) {
                result.horizontalDpi = horizontal / inchesPerMetre;
                result.verticalDpi = vertical / inchesPerMetre;
            }
        } else if (name == "IEND") {
            // Deflating makes at most 1032 bytes of one, and a byte holds up to 8 pixels.
            return canHoldPicture(bytes.size(), result.width, result.height, 8 * 1032);
        }
        // Chunks of other kinds are passed over once their checksum is right. The 13 bytes of a
        // usual header chunk move the start from 8 to 33.
        start += chunkOverhead + length;
    }
    // The data ended before the end mark, so it was cut off.
    return false;
}

namespace {

// libpng's simplified interface isn't used, since it takes 16-bit samples as linear and garbles them when interlaced.
class PngReader {
public:
    explicit PngReader(std::span<const std::byte> bytes)
        : m_remaining(bytes)
    {
    }
    // libpng holds a pointer to this object and the destructor frees its structures, so a copy
    // would break both.
    PngReader(const PngReader&) = delete;
    ~PngReader() { png_destroy_read_struct(&m_png, &m_info, nullptr); }

    // The bitmap already has its size and its pixels, or the space for them.
    template <typename Target>
    bool read(Target& bitmap)
    {
        // m_info is null when either of libpng's structures couldn't be made, so this one test
        // covers both.
        const bool isRead = m_info && tryToRead(bitmap);
        // Thrown only here, after libpng has been left, since an exception mustn't pass through
        // its C functions.
        if (m_lacksMemory) // which says nothing about the picture
            throw std::bad_alloc();
        return isRead;
    }

private:
    template <typename Target>
    bool tryToRead(Target& bitmap)
    {
        // A failing libpng call returns here a second time with a value other than 0. The jump
        // needs this function to be still running, so all reading happens in the call below.
        if (setjmp(png_jmpbuf(m_png)))
            return false;
        return readRows(bitmap);
    }

    // Notes a failed allocation, which would otherwise look the same as a damaged picture by the
    // time read() gets its result.
    static png_voidp allocate(png_structp png, png_alloc_size_t size)
    {
        void* const memory = std::malloc(size);
        static_cast<PngReader*>(png_get_mem_ptr(png))->m_lacksMemory |= !memory;
        return memory;
    }
    static void release(png_structp, png_voidp memory) { std::free(memory); }
    // libpng requires that this function doesn't return.
    static void fail(png_structp png, png_const_charp) { png_longjmp(png, 1); }
    static void ignoreWarning(png_structp, png_const_charp) { }
    // libpng expects exactly the number of bytes it asks for, so too few are an error rather than
    // a short read.
    static void readBytes(png_structp png, png_bytep target, std::size_t count)
    {
        // A reference, so that the next call goes on where this one stopped.
        std::span<const std::byte>& remaining = static_cast<PngReader*>(png_get_io_ptr(png))->m_remaining;
        if (count > remaining.size())
            png_error(png, "truncated");
        std::memcpy(target, remaining.data(), count);
        remaining = remaining.subspan(count);
    }

    // These are left by a long jump on errors, so they hold nothing that has a destructor.
    bool readRows(Bitmap&);
    bool readRows(PackedBitmap&);
    // Asks at rows 0, 256, 512 and so on whether to stop. Stopping goes through libpng's error
    // path, so a cancelled picture comes back like an unreadable one.
    void readRow(std::int32_t y, void* target)
    {
        constexpr std::int32_t rowsBetweenChecks = 256;
        if (y % rowsBetweenChecks == 0 && JobLimit::isCancelled())
            png_error(m_png, "cancelled");
        png_read_row(m_png, static_cast<png_bytep>(target), nullptr);
    }

    // Is used up by reading, so a reader serves for one picture.
    std::span<const std::byte> m_remaining;
    // Must be declared before m_png: creating that already calls allocate, which may set this
    // flag, and a later initialisation would clear it.
    bool m_lacksMemory = false;
    png_structp m_png =
        png_create_read_struct_2(PNG_LIBPNG_VER_STRING, nullptr, fail, ignoreWarning, this, allocate, release);
    // libpng returns null here when it is given null.
    png_infop m_info = png_create_info_struct(m_png);
};

// Whatever the file holds is converted to four bytes a pixel: blue, green, red and opacity. The
// conversions must be requested after the header is read and before png_read_update_info, which
// works out the resulting row size.
bool PngReader::readRows(Bitmap& bitmap)
{
    png_set_read_fn(m_png, this, readBytes);
    png_set_benign_errors(m_png, true);
    png_read_info(m_png, m_info);
    // Taken from the file's own format, because after the conversions every row has an opacity
    // byte.
    bitmap.hasOpacity =
        (png_get_color_type(m_png, m_info) & PNG_COLOR_MASK_ALPHA) != 0 || png_get_valid(m_png, m_info, PNG_INFO_tRNS);

    png_set_alpha_mode(m_png, PNG_ALPHA_PNG, PNG_DEFAULT_sRGB); // also the gamma of files that state none
    // Unpacks colour lists and small grey samples to whole bytes, and turns a transparent colour
    // into opacity.
    png_set_expand(m_png);
    png_set_scale_16(m_png);
    png_set_gray_to_rgb(m_png);
    png_set_bgr(m_png);
    // Fills in full opacity for files that have none, so that their pixels also take four bytes.
    png_set_add_alpha(m_png, 0xFF, PNG_FILLER_AFTER);
    const int passes = png_set_interlace_handling(m_png);
    png_read_update_info(m_png, m_info);
    // libpng writes rows of the length it has worked out, so this must agree with the space that
    // was reserved from the size in readChunks.
    if (png_get_rowbytes(m_png, m_info) != bitmap.row(0).size_bytes()
        || png_get_image_height(m_png, m_info) != static_cast<std::uint32_t>(bitmap.height))
        return false;

    // An interlaced file takes several passes, and each adds pixels to the rows left by the one
    // before, so the same rows are handed over again. Other files have one pass.
    for (int pass = 0; pass < passes; ++pass) {
        for (std::int32_t y = 0; y < bitmap.height; ++y)
            readRow(y, bitmap.row(y).data());
    }
    return true;
}

// The colours of a grey picture are there already.
bool PngReader::readRows(PackedBitmap& bitmap)
{
    // No conversions are requested here, so the rows keep the packing of the file.
    png_set_read_fn(m_png, this, readBytes);
    png_set_benign_errors(m_png, true);
    png_read_info(m_png, m_info);
    png_colorp colours = nullptr;
    int count = 0;
    if (png_get_PLTE(m_png, m_info, &colours, &count) && png_get_color_type(m_png, m_info) == PNG_COLOR_TYPE_PALETTE) {
        // Places beyond the file's list become black instead of keeping their shade of grey: with
        // 10 colours at 4 bits, these are places 10 to 15.
        std::ranges::fill(bitmap.colours, 0);
        for (std::size_t i = 0; i < std::min(static_cast<std::size_t>(count), bitmap.colours.size()); ++i)
            bitmap.colours[i] = std::uint32_t {colours[i].red} << 16 | colours[i].green << 8 | colours[i].blue;
    }
    // The bitmap's rows may be longer than the file's because of padding, but never shorter.
    if (png_get_rowbytes(m_png, m_info) > bitmap.getRowSize()
        || png_get_image_height(m_png, m_info) != static_cast<std::uint32_t>(bitmap.height))
        return false;
    // One pass is enough, as readChunks doesn't call interlaced files indexed.
    for (std::int32_t y = 0; y < bitmap.height; ++y)
        readRow(y, &bitmap.bits[bitmap.getRowSize() * static_cast<std::size_t>(y)]);
    return true;
}

} // namespace

std::optional<Bitmap> decodePng(std::span<const std::byte> bytes, Decode mode)
{
    Bitmap result;
    if (!readChunks(bytes, result))
        return std::nullopt;
    // The pixels stay empty, but size and resolution are set and the check sums were compared.
    if (mode == Decode::sizeOnly)
        return result;

    // Reserved only after the size was accepted; with at most 120 million pixels of four bytes
    // this is 480 million bytes.
    result.pixels.resize(static_cast<std::size_t>(result.width) * static_cast<std::size_t>(result.height));
    if (!PngReader(bytes).read(result))
        return std::nullopt;
    return result;
}

std::optional<PackedBitmap> decodeIndexedPng(std::span<const std::byte> bytes)
{
    // After the signature of 8 bytes, the chunk's length and name of 4 each, and the width and
    // height of 4 each.
    constexpr std::size_t placeOfBits = 24;
    Bitmap size;
    if (!readChunks(bytes, size) || !size.isIndexed)
        return std::nullopt;
    PackedBitmap result {.width = size.width, .height = size.height, .topRowFirst = true};
    result.bitsPerPixel = std::to_integer<std::uint16_t>(bytes[placeOfBits]);
    if (result.bitsPerPixel == 0 || result.bitsPerPixel > 8) // The header isn't the first chunk, as it must be.
        return std::nullopt;
    const std::uint32_t last = (1U << result.bitsPerPixel) - 1;
    // Spreads the shades evenly from black to white. At 4 bits the last is 15, so shade 5 gives
    // 85, or 0x555555. A file with its own list replaces them later.
    for (std::uint32_t shade = 0; shade <= last; ++shade)
        result.colours.push_back(shade * 255 / last * 0x010101);
    // The row size follows from the width and the depth, so both have to be set by now.
    result.bits.resize(result.getRowSize() * static_cast<std::size_t>(size.height));
    if (!PngReader(bytes).read(result))
        return std::nullopt;
    return result;
}

namespace {

// The pixels as places in a list of at most 256 colours.
struct IndexedPixels {
    std::vector<std::uint32_t> colours;
    std::vector<std::uint8_t> places;
};

// Looks up each pixel in a small hash table and gives up at the 257th colour. Colours are numbered
// in the order in which they appear.
std::optional<IndexedPixels> indexPixels(std::span<const std::uint32_t> pixels)
{
    constexpr std::size_t mostColours = 256;
    // With at most 256 of 1024 slots taken there is always a free one, so the search below ends.
    constexpr std::size_t slotCount = 4 * mostColours;
    // Places run from 0 to 255, so 256 can mark a free slot; that is why slots have 16 bits.
    constexpr std::uint16_t isFree = mostColours;
    std::array<std::uint16_t, slotCount> slots;
    slots.fill(isFree);
    IndexedPixels result;
    result.places.reserve(pixels.size());
    for (const std::uint32_t pixel : pixels) {
        // The product wraps at 32 bits, and the shift leaves its upper 10, a number from 0 to
        // 1023.
        std::size_t slot = pixel * 0x9E3779B1U >> 22;
        // Another colour in the slot sends the search to the next one, and from the last back to
        // the first.
        while (slots[slot] != isFree && result.colours[slots[slot]] != pixel)
            slot = (slot + 1) % slotCount;
        if (slots[slot] == isFree) {
            if (result.colours.size() == mostColours)
                return std::nullopt;
            slots[slot] = static_cast<std::uint16_t>(result.colours.size());
            result.colours.push_back(pixel);
        }
        result.places.push_back(static_cast<std::uint8_t>(slots[slot]));
    }
    return result;
}

} // namespace

std::vector<std::byte> encodePng(const Bitmap& bitmap)
{
    constexpr std::uint32_t opaque = 0xFF000000;
    if (bitmap.isEmpty())
        return {};
    std::vector<std::uint32_t> pixels = bitmap.pixels;
    // The format written has opacity, so the unused byte must say opaque. It also makes pixels
    // that differ just in that byte count as one colour.
    if (!bitmap.hasOpacity) {
        for (std::uint32_t& pixel : pixels)
            pixel |= opaque;
    }
    png_image image {};
    image.version = PNG_IMAGE_VERSION;
    image.width = static_cast<png_uint_32>(bitmap.width);
    image.height = static_cast<png_uint_32>(bitmap.height);
    image.format = PNG_FORMAT_BGRA;
    const void* content = pixels.data();
    std::optional<IndexedPixels> indexed = indexPixels(pixels);
    if (indexed) {
        image.format = PNG_FORMAT_BGRA_COLORMAP;
        image.colormap_entries = static_cast<png_uint_32>(indexed->colours.size());
        content = indexed->places.data();
    }
    // An upper bound for any content, so one call is enough. The call then sets the size to what
    // was really written.
    png_alloc_size_t size = PNG_IMAGE_PNG_SIZE_MAX(image);
    std::vector<std::byte> bytes(size);
    if (!png_image_write_to_memory(
            &image, bytes.data(), &size, 0, content, 0, indexed ? indexed->colours.data() : nullptr))
        throw std::bad_alloc(); // Nothing else can be wrong.
    bytes.resize(size);
    return bytes;
}

namespace {

// A list without the colours that aren't used, each of them once, in the order in which they appear.
struct UsedColours {
    std::vector<png_color> colours;
    std::array<std::uint8_t, 256> places {}; // by the place in the bitmap's list

    explicit UsedColours(const PackedBitmap&);
    // PNG allows 1, 2, 4 or 8 bits for a place: 3 colours need 2 bits, 5 need 4 and 17 need 8.
    int getBits() const { return colours.size() > 16 ? 8 : colours.size() > 4 ? 4 : colours.size() > 2 ? 2 : 1; }
};

UsedColours::UsedColours(const PackedBitmap& bitmap)
{
    std::array<bool, 256> isSeen {};
    // Counts the places not met yet, so the search can end early. A scan with two colours is done
    // after the first row by which both have appeared.
    std::size_t unseen = std::size_t {1} << bitmap.bitsPerPixel;
    std::vector<std::uint8_t> row(static_cast<std::size_t>(bitmap.width));
    for (std::int32_t y = 0; y < bitmap.height && unseen > 0; ++y) {
        bitmap.readPlaces(y, row);
        for (const std::uint8_t place : row) {
            if (std::exchange(isSeen[place], true))
                continue;
            --unseen;
            // A place beyond the list counts as black.
            const std::uint32_t colour = place < bitmap.colours.size() ? bitmap.colours[place] : 0;
            auto isSame = [colour](const png_color& c) {
                return (std::uint32_t {c.red} << 16 | c.green << 8 | c.blue) == (colour & 0xFFFFFF);
            };
            const auto known = std::ranges::find_if(colours, isSame);
            // For a new colour this is the size of the list, the place it gets below. It must be
            // worked out before the colour is added, which can invalidate the iterator. Two places
            // with the same colour share one entry.
            places[place] = static_cast<std::uint8_t>(known - colours.begin());
            if (known == colours.end())
                colours.push_back({static_cast<png_byte>(colour >> 16), static_cast<png_byte>(colour >> 8),
                    static_cast<png_byte>(colour)});
        }
    }
}

// Writes a bitmap row by row, so that its pixels needn't be unpacked all at once.
class IndexedPngWriter {
public:
    // Keeps a reference, so the bitmap must outlive the writer.
    explicit IndexedPngWriter(const PackedBitmap& bitmap)
        : m_bitmap(bitmap)
        , m_used(bitmap)
        , m_row(static_cast<std::size_t>(bitmap.width))
    {
    }
    IndexedPngWriter(const IndexedPngWriter&) = delete;
    ~IndexedPngWriter() { png_destroy_write_struct(&m_png, &m_info); }

    std::vector<std::byte> write()
    {
        if (!m_info || !tryToWrite())
            throw std::bad_alloc(); // Nothing else can be wrong.
        // Gives the file away, so a writer serves for one call.
        return std::move(m_file);
    }

private:
    bool tryToWrite()
    {
        if (setjmp(png_jmpbuf(m_png)))
            return false;
        writeAll();
        return true;
    }

    static void fail(png_structp png, png_const_charp) { png_longjmp(png, 1); }
    static void ignoreWarning(png_structp, png_const_charp) { }
    static void append(png_structp png, png_bytep bytes, std::size_t count)
    {
        auto& file = static_cast<IndexedPngWriter*>(png_get_io_ptr(png))->m_file;
        try {
            file.insert(file.end(), reinterpret_cast<std::byte*>(bytes), reinterpret_cast<std::byte*>(bytes) + count);
        } catch (const std::bad_alloc&) {
            // Only noted here: the exception mustn't reach libpng, and a long jump out of the
            // handler would skip its clean-up. The error is raised after it.
            count = 0;
        }
        if (count == 0)
            png_error(png, "no memory");
    }
    // There is nothing to flush, but without a function libpng would use its own, which expects a
    // C file.
    static void flush(png_structp) { }

    void writeAll(); // is left by a long jump on errors, so it holds nothing that has a destructor

    const PackedBitmap& m_bitmap;
    const UsedColours m_used;
    // Has one byte for each pixel, which is more than enough when a row stays packed.
    std::vector<std::uint8_t> m_row;
    // A member rather than a local variable, so that a long jump can't skip its destructor.
    std::vector<std::byte> m_file;
    png_structp m_png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, fail, ignoreWarning);
    png_infop m_info = m_png ? png_create_info_struct(m_png) : nullptr;
};

void IndexedPngWriter::writeAll()
{
    const int bits = m_used.getBits();
    png_set_write_fn(m_png, this, append, flush);
    png_set_IHDR(m_png, m_info, static_cast<png_uint_32>(m_bitmap.width), static_cast<png_uint_32>(m_bitmap.height),
        bits, PNG_COLOR_TYPE_PALETTE, PNG_INTERLACE_NONE, PNG_COMPRESSION_TYPE_BASE, PNG_FILTER_TYPE_BASE);
    png_set_PLTE(m_png, m_info, m_used.colours.data(), static_cast<int>(m_used.colours.size()));
    png_set_sRGB(m_png, m_info, PNG_sRGB_INTENT_PERCEPTUAL);
    png_write_info(m_png, m_info);

    // A scan has two colours before and after, so its rows stay packed.
    const bool isScan = m_bitmap.bitsPerPixel == 1 && m_used.colours.size() == 2;
    // Tells libpng that rows come with one byte for each pixel and that it must pack them to the
    // chosen depth.
    if (!isScan)
        png_set_packing(m_png);
    // The colours are numbered as they appear. If the first pixel was a 1, the two have changed
    // places and each bit must be flipped: 0xF0 becomes 0x0F.
    const auto isInverted = static_cast<std::uint8_t>(m_used.places[0] == 0 ? 0 : 0xFF);
    const std::size_t scanSize = (m_row.size() + 7) / 8;
    // With 13 pixels the last byte holds 5, and the mask is 0xF8; with 16 it is 0xFF. Flipping
    // would otherwise set the unused bits.
    const auto lastByte = static_cast<std::uint8_t>(0xFF00 >> ((m_row.size() - 1) % 8 + 1)); // without the padding
    for (std::int32_t y = 0; y < m_bitmap.height; ++y) {
        if (isScan) {
            const std::uint8_t* packed = m_bitmap.getRow(y);
            for (std::size_t i = 0; i < scanSize; ++i)
                m_row[i] = packed[i] ^ isInverted;
            m_row[scanSize - 1] &= lastByte;
        } else {
            m_bitmap.readPlaces(y, m_row);
            // Translates places in the bitmap's list to those in the shorter one.
            for (std::uint8_t& place : m_row)
                place = m_used.places[place];
        }
        png_write_row(m_png, m_row.data());
    }
    png_write_end(m_png, m_info);
}

} // namespace

// The temporary writer frees libpng's structures even when write() throws.
std::vector<std::byte> encodePng(const PackedBitmap& bitmap) { return IndexedPngWriter(bitmap).write(); }

} // namespace plat

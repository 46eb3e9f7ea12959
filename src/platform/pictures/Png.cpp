#include "platform/pictures/Codecs.h"
#include "platform/pictures/PictureLimits.h"
#include "platform/threads/JobLimit.h"

#include <png.h>
#include <zlib.h>

namespace plat {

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
    constexpr double inchesPerMetre = 1 / 0.0254;

    for (std::size_t start = signatureSize; bytes.size() >= start + chunkOverhead;) {
        const std::size_t length = readBigEndian(bytes, start);
        if (length > bytes.size() - start - chunkOverhead)
            return false;
        const auto* named = reinterpret_cast<const Bytef*>(bytes.data()) + start + 4;
        if (crc32(0, named, static_cast<uInt>(length + 4)) != readBigEndian(bytes, start + 8 + length))
            return false;

        const std::string_view name(reinterpret_cast<const char*>(named), 4);
        const std::span<const std::byte> content = bytes.subspan(start + 8, length);
        if (name == "IHDR" && length >= 8) {
            result.width = static_cast<std::int32_t>(readBigEndian(content, 0));
            result.height = static_cast<std::int32_t>(readBigEndian(content, 4));
        } else if (name == "pHYs" && length >= 9 && content[8] == std::byte {1}) {
            const std::uint32_t horizontal = readBigEndian(content, 0);
            const std::uint32_t vertical = readBigEndian(content, 4);
            if (horizontal && vertical) {
                result.horizontalDpi = horizontal / inchesPerMetre;
                result.verticalDpi = vertical / inchesPerMetre;
            }
        } else if (name == "IEND") {
            // Deflating makes at most 1032 bytes of one, and a byte holds up to 8 pixels.
            return canHoldPicture(bytes.size(), result.width, result.height, 8 * 1032);
        }
        start += chunkOverhead + length;
    }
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
    PngReader(const PngReader&) = delete;
    ~PngReader() { png_destroy_read_struct(&m_png, &m_info, nullptr); }

    // The bitmap already has its size and its pixels.
    bool read(Bitmap& bitmap)
    {
        const bool isRead = m_info && tryToRead(bitmap);
        if (m_lacksMemory) // which says nothing about the picture
            throw std::bad_alloc();
        return isRead;
    }

private:
    bool tryToRead(Bitmap& bitmap)
    {
        if (setjmp(png_jmpbuf(m_png)))
            return false;
        return readRows(bitmap);
    }

    static png_voidp allocate(png_structp png, png_alloc_size_t size)
    {
        void* const memory = std::malloc(size);
        static_cast<PngReader*>(png_get_mem_ptr(png))->m_lacksMemory |= !memory;
        return memory;
    }
    static void release(png_structp, png_voidp memory) { std::free(memory); }
    static void fail(png_structp png, png_const_charp) { png_longjmp(png, 1); }
    static void ignoreWarning(png_structp, png_const_charp) { }
    static void readBytes(png_structp png, png_bytep target, std::size_t count)
    {
        std::span<const std::byte>& remaining = static_cast<PngReader*>(png_get_io_ptr(png))->m_remaining;
        if (count > remaining.size())
            png_error(png, "truncated");
        std::memcpy(target, remaining.data(), count);
        remaining = remaining.subspan(count);
    }

    bool readRows(Bitmap&); // is left by a long jump on errors, so it holds nothing that has a destructor

    std::span<const std::byte> m_remaining;
    bool m_lacksMemory = false;
    png_structp m_png =
        png_create_read_struct_2(PNG_LIBPNG_VER_STRING, nullptr, fail, ignoreWarning, this, allocate, release);
    png_infop m_info = png_create_info_struct(m_png);
};

bool PngReader::readRows(Bitmap& bitmap)
{
    png_set_read_fn(m_png, this, readBytes);
    png_set_benign_errors(m_png, true);
    png_read_info(m_png, m_info);
    bitmap.hasOpacity =
        (png_get_color_type(m_png, m_info) & PNG_COLOR_MASK_ALPHA) != 0 || png_get_valid(m_png, m_info, PNG_INFO_tRNS);

    png_set_alpha_mode(m_png, PNG_ALPHA_PNG, PNG_DEFAULT_sRGB); // also the gamma of files that state none
    png_set_expand(m_png);
    png_set_scale_16(m_png);
    png_set_gray_to_rgb(m_png);
    png_set_bgr(m_png);
    png_set_add_alpha(m_png, 0xFF, PNG_FILLER_AFTER);
    const int passes = png_set_interlace_handling(m_png);
    png_read_update_info(m_png, m_info);
    if (png_get_rowbytes(m_png, m_info) != bitmap.row(0).size_bytes()
        || png_get_image_height(m_png, m_info) != static_cast<std::uint32_t>(bitmap.height))
        return false;

    constexpr std::int32_t rowsBetweenChecks = 256;
    for (int pass = 0; pass < passes; ++pass) {
        for (std::int32_t y = 0; y < bitmap.height; ++y) {
            if (y % rowsBetweenChecks == 0 && JobLimit::isCancelled())
                return false;
            png_read_row(m_png, reinterpret_cast<png_bytep>(bitmap.row(y).data()), nullptr);
        }
    }
    return true;
}

} // namespace

std::optional<Bitmap> decodePng(std::span<const std::byte> bytes, Decode mode)
{
    Bitmap result;
    if (!readChunks(bytes, result))
        return std::nullopt;
    if (mode == Decode::sizeOnly)
        return result;

    result.pixels.resize(static_cast<std::size_t>(result.width) * static_cast<std::size_t>(result.height));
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

std::optional<IndexedPixels> indexPixels(std::span<const std::uint32_t> pixels)
{
    constexpr std::size_t mostColours = 256;
    constexpr std::size_t slotCount = 4 * mostColours;
    constexpr std::uint16_t isFree = mostColours;
    std::array<std::uint16_t, slotCount> slots;
    slots.fill(isFree);
    IndexedPixels result;
    result.places.reserve(pixels.size());
    for (const std::uint32_t pixel : pixels) {
        std::size_t slot = pixel * 0x9E3779B1U >> 22;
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
    png_alloc_size_t size = PNG_IMAGE_PNG_SIZE_MAX(image);
    std::vector<std::byte> bytes(size);
    if (!png_image_write_to_memory(
            &image, bytes.data(), &size, 0, content, 0, indexed ? indexed->colours.data() : nullptr))
        throw std::bad_alloc(); // Nothing else can be wrong.
    bytes.resize(size);
    return bytes;
}

} // namespace plat

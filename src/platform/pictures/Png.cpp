#include "platform/pictures/Codecs.h"
#include "platform/pictures/PictureLimits.h"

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
    constexpr std::size_t chunkOverhead = 12; // length and name before the content, check sum behind
    constexpr double inchesPerMetre = 1 / 0.0254;

    for (std::size_t start = signatureSize; bytes.size() >= start + chunkOverhead;) {
        std::size_t length = readBigEndian(bytes, start);
        if (length > bytes.size() - start - chunkOverhead)
            return false;
        const auto* named = reinterpret_cast<const Bytef*>(bytes.data()) + start + 4;
        if (crc32(0, named, static_cast<uInt>(length + 4)) != readBigEndian(bytes, start + 8 + length))
            return false;

        std::string_view name(reinterpret_cast<const char*>(named), 4);
        std::span<const std::byte> content = bytes.subspan(start + 8, length);
        if (name == "IHDR" && length >= 8) {
            result.width = static_cast<std::int32_t>(readBigEndian(content, 0));
            result.height = static_cast<std::int32_t>(readBigEndian(content, 4));
        } else if (name == "pHYs" && length >= 9 && content[8] == std::byte {1}) {
            std::uint32_t horizontal = readBigEndian(content, 0);
            std::uint32_t vertical = readBigEndian(content, 4);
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

std::optional<Bitmap> decodePng(std::span<const std::byte> bytes, Decode mode)
{
    Bitmap result;
    if (!readChunks(bytes, result))
        return std::nullopt;
    if (mode == Decode::sizeOnly)
        return result;

    png_image image {};
    image.version = PNG_IMAGE_VERSION;
    if (!png_image_begin_read_from_memory(&image, bytes.data(), bytes.size()))
        return std::nullopt;
    result.hasOpacity = (image.format & PNG_FORMAT_FLAG_ALPHA) != 0;
    image.format = PNG_FORMAT_BGRA;
    result.pixels.resize(static_cast<std::size_t>(result.width) * static_cast<std::size_t>(result.height));
    if (!png_image_finish_read(&image, nullptr, result.pixels.data(), 0, nullptr)) {
        png_image_free(&image);
        return std::nullopt;
    }
    return result;
}

} // namespace plat

/*
 * Builds a preview by wrapping a bitmap in a minimal metafile and putting a short header before
 * it. The metafile sets up a window, stretches the bitmap over it and ends. Its sizes count 16-bit
 * words, while the length at the start of the preview counts bytes.
 */
#include "platform/pictures/Thumbnail.h"

#include "platform/files/Bytes.h"
#include "platform/pictures/MetafilePlayer.h"
#include "platform/pictures/MetafileRecords.h"
#include "platform/pictures/PackedBitmap.h"

namespace plat {

// Writes the length in words, the type, the values as 16-bit words and the raw bytes, filled up to
// a whole word. Two values alone give 3 + 2 = 5 words; 11 values and 41 bytes give 3 + 11 + 21 =
// 35.
static void writeRecord(ByteWriter& out, PlainRecord type, std::initializer_list<std::int32_t> values,
    std::span<const std::byte> bytes = {})
{
    constexpr std::size_t headerWords = 3;
    out.write(static_cast<std::uint32_t>(headerWords + values.size() + (bytes.size() + 1) / 2));
    out.write(type);
    for (const std::int32_t value : values)
        out.write(static_cast<std::int16_t>(value));
    out.writeBytes(bytes);
    out.writeZeros(bytes.size() % 2);
}

static std::vector<std::byte> makeMetafile(const PackedBitmap& bitmap, std::int32_t width, std::int32_t height)
{
    constexpr std::uint16_t inMemory = 1, headerWords = 9, version = 0x300;
    constexpr auto copy = static_cast<std::uint32_t>(RasterOperation::copy);
    std::vector<std::byte> packed = bitmap.toBytes();
    ByteWriter out;
    for (const std::uint16_t value : {inMemory, headerWords, version})
        out.write(value);
    // Completes the 18-byte header. The total and the largest record are known only later and are
    // written over these zeros, at 6 and 12.
    out.writeZeros(12);
    writeRecord(out, PlainRecord::setWindowOrigin, {0, 0});
    writeRecord(out, PlainRecord::setWindowExtent, {height, width});
    std::size_t largest = out.getPosition();
    // Metafile records hold the parameters of a call in reverse, so each height precedes its width
    // and each y its x. With at least 14 words this is also the largest record.
    writeRecord(out, PlainRecord::stretchBitmap,
        {copy & 0xFFFF, copy >> 16, 0, bitmap.height, bitmap.width, 0, 0, height, width, 0, 0}, packed);
    largest = out.getPosition() - largest;
    writeRecord(out, PlainRecord::end, {});
    out.writeAt(6, static_cast<std::uint32_t>(out.getPosition() / 2));
    out.writeAt(12, static_cast<std::uint32_t>(largest / 2));
    return out.take();
}

std::vector<std::byte> makeThumbnail(const PackedBitmap& bitmap)
{
    constexpr std::uint32_t standardFormat = 0xFFFFFFFF, metafileFormat = 3;
    constexpr std::int32_t longestSide = 32767;
    // The window's extent is stored as signed 16-bit numbers, which limits each side on its own.
    const std::int32_t width = std::min(bitmap.width, longestSide);
    const std::int32_t height = std::min(bitmap.height, longestSide);
    std::vector<std::byte> metafile = makeMetafile(bitmap, width, height);
    ByteWriter out;
    // The length leaves out its own 4 bytes but counts the rest of the header: two numbers of 4
    // bytes and four of 2 make 16.
    out.write(static_cast<std::uint32_t>(metafile.size() + 16));
    out.write(standardFormat);
    out.write(metafileFormat);
    out.write(static_cast<std::uint16_t>(MapMode::anisotropic));
    out.write(static_cast<std::uint16_t>(width));
    out.write(static_cast<std::uint16_t>(height));
    out.writeZeros(2);
    out.writeBytes(metafile);
    return out.take();
}

} // namespace plat

#include "platform/pdf/PdfImages.h"

#include <libdeflate.h>

namespace plat {

namespace {

template <typename T>
std::string_view asCharacters(std::span<const T> values)
{
    return {reinterpret_cast<const char*>(values.data()), values.size_bytes()};
}

// Returns the colour space of a JPEG file that readers can decode themselves, else an empty text.
std::string_view findJpegColourSpace(std::string_view file)
{
    enum : std::uint8_t { baseline = 0xC0, progressive = 0xC2, startOfScan = 0xDA, marker = 0xFF };
    constexpr std::size_t precisionOffset = 4;
    constexpr std::size_t componentsOffset = 9;
    auto byte = [&](std::size_t at) { return static_cast<std::uint8_t>(file[at]); };
    for (std::size_t at = 2; at + componentsOffset < file.size() && byte(at) == marker && byte(at + 1) != startOfScan;
         at += 2 + (byte(at + 2) << 8 | byte(at + 3))) {
        if (byte(at + 1) < baseline || byte(at + 1) > progressive || byte(at + precisionOffset) != 8)
            continue;
        std::uint8_t components = byte(at + componentsOffset);
        return components == 1 ? "/DeviceGray" : components == 3 ? "/DeviceRGB" : "";
    }
    return {};
}

// One byte for each of the given channels of each pixel. A channel is named by its shift within the pixel.
std::string extractChannels(const Bitmap& bitmap, const Rect& part, std::initializer_list<int> shifts)
{
    std::string bytes(static_cast<std::size_t>(part.width()) * part.height() * shifts.size(), '\0');
    char* next = bytes.data();
    for (std::int32_t y = part.top; y < part.bottom; ++y) {
        for (std::uint32_t pixel : bitmap.row(y).subspan(part.left, part.width())) {
            for (int shift : shifts)
                *next++ = static_cast<char>(pixel >> shift);
        }
    }
    return bytes;
}

constexpr std::uint32_t colourBits = 0xFFFFFF;

// Returns the colours of a picture that has at most two, as a scanned page does.
std::optional<std::array<std::uint32_t, 2>> findTwoColours(const Bitmap& bitmap, const Rect& part)
{
    const std::uint32_t first = bitmap.row(part.top)[part.left] & colourBits;
    std::uint32_t second = first;
    for (std::int32_t y = part.top; y < part.bottom; ++y) {
        for (std::uint32_t pixel : bitmap.row(y).subspan(part.left, part.width())) {
            const std::uint32_t colour = pixel & colourBits;
            if (colour == first || colour == second)
                continue;
            if (second != first)
                return {};
            second = colour;
        }
    }
    return std::array {first, second};
}

// One bit for each pixel, which is set for the second colour. Each row begins with a new byte.
std::string packBits(const Bitmap& bitmap, const Rect& part, std::uint32_t second)
{
    const std::size_t rowLength = (static_cast<std::size_t>(part.width()) + 7) / 8;
    std::string bytes(rowLength * part.height(), '\0');
    for (std::int32_t y = part.top; y < part.bottom; ++y) {
        char* row = bytes.data() + rowLength * (y - part.top);
        const auto pixels = bitmap.row(y).subspan(part.left, part.width());
        for (std::size_t x = 0; x < pixels.size(); ++x) {
            if ((pixels[x] & colourBits) == second)
                row[x / 8] |= static_cast<char>(0x80 >> x % 8);
        }
    }
    return bytes;
}

} // namespace

PdfObject PdfImages::find(const Bitmap& bitmap, const Rect& part, Smooth smooth)
{
    auto keyOf = [&](std::uint64_t first, std::uint64_t second) {
        auto pair = [](std::uint32_t a, std::uint32_t b) { return std::uint64_t {a} << 32 | b; };
        return Key {first, second, pair(bitmap.width, bitmap.height), pair(part.left, part.top),
            pair(part.right, part.bottom), bitmap.hasOpacity, smooth == Smooth::yes};
    };
    if (auto known = m_byIdentity.find(keyOf(bitmap.identity, 0)); known != m_byIdentity.end())
        return known->second;

    // The same picture may arrive in many bitmaps, for instance from a column. Two checksums tell them apart.
    std::string_view pixels = asCharacters(std::span(bitmap.pixels));
    PdfObject& object =
        m_byContent[keyOf(std::hash<std::string_view>()(pixels), libdeflate_crc32(0, pixels.data(), pixels.size()))];
    if (object == PdfObject::none)
        object = write(bitmap, part, smooth);
    if (bitmap.identity != 0) {
        constexpr std::size_t mostIdentities = 1024;
        if (m_byIdentity.size() == mostIdentities)
            m_byIdentity.clear();
        m_byIdentity.emplace(keyOf(bitmap.identity, 0), object);
    }
    return object;
}

PdfObject PdfImages::write(const Bitmap& bitmap, const Rect& part, Smooth smooth)
{
    enum { opacity = 24, red = 16, green = 8, blue = 0 };
    auto describe = [&](std::string_view colourSpace, int bits = 8) {
        PdfText entries;
        entries << "/Subtype/Image/Width " << part.width() << "/Height " << part.height() << "/BitsPerComponent "
                << bits << "/ColorSpace" << colourSpace << (smooth == Smooth::yes ? "/Interpolate true" : "");
        return entries;
    };

    if (bitmap.jpeg && !bitmap.hasOpacity && part == Rect {0, 0, bitmap.width, bitmap.height}) {
        std::string_view file = asCharacters(std::span(*bitmap.jpeg));
        if (std::string_view space = findJpegColourSpace(file); !space.empty())
            return m_file.addStream((describe(space) << "/Filter/DCTDecode").view(), file, PdfFile::Compression::none);
    }
    const auto twoColours = findTwoColours(bitmap, part);
    PdfText entries;
    if (twoColours) {
        char palette[64];
        std::snprintf(palette, sizeof palette, "[/Indexed/DeviceRGB 1<%06X%06X>]", (*twoColours)[0], (*twoColours)[1]);
        entries = describe(palette, 1);
    } else {
        entries = describe("/DeviceRGB");
    }
    if (bitmap.hasOpacity) {
        entries << "/SMask "
                << m_file.addStream(describe("/DeviceGray").view(), extractChannels(bitmap, part, {opacity}),
                       PdfFile::Compression::small);
    }
    const std::string pixels =
        twoColours ? packBits(bitmap, part, (*twoColours)[1]) : extractChannels(bitmap, part, {red, green, blue});
    return m_file.addStream(entries.view(), pixels, PdfFile::Compression::small);
}

} // namespace plat

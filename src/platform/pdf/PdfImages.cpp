/*
 * Turns pictures into image objects of a PDF and returns the object by which a page refers to
 * them. A bitmap is looked up by its identity, then by checksums of its pixels, and is written
 * when neither knows it; a picture file goes by its checksums alone. Writing tries several forms
 * in turn: a JPEG or plain PNG file passes through without being decoded, a photo is encoded as
 * JPEG, two colours take one bit for each pixel, and the rest becomes filtered and compressed
 * channels, with opacity as an image of its own. Compressed channels of small bitmaps are also
 * shared between documents.
 */
#include "platform/pdf/PdfImages.h"

#include "platform/pictures/Codecs.h"
#include "platform/pictures/ConvertedPictures.h"

#include <libdeflate.h>

namespace plat {

namespace {

template <typename T>
std::string_view asCharacters(std::span<const T> values)
{
    // The view shares the memory of the values, which must outlive it. Its length is in bytes, so
    // three 32-bit pixels give twelve characters.
    return {reinterpret_cast<const char*>(values.data()), values.size_bytes()};
}

// Returns the colour space of a JPEG file that readers can decode themselves, else an empty text.
std::string_view findJpegColourSpace(std::string_view file)
{
    // A JPEG file is a chain of segments: 0xFF, a kind, then a big-endian length that counts its
    // own two bytes. The search begins behind the two bytes of the start marker and ends at the
    // scan, because the frame header stands before it.
    enum : std::uint8_t { baseline = 0xC0, progressive = 0xC2, startOfScan = 0xDA, marker = 0xFF };
    constexpr std::size_t precisionOffset = 4;
    constexpr std::size_t componentsOffset = 9;
    auto byte = [&](std::size_t at) { return static_cast<std::uint8_t>(file[at]); };
    // The body reads up to at + 9, which the first condition keeps inside the file. A segment of
    // length 17 puts the next one 2 + 17 = 19 bytes further on. Even a length of 0 moves ahead by
    // 2, so the loop ends.
    for (std::size_t at = 2; at + componentsOffset < file.size() && byte(at) == marker && byte(at + 1) != startOfScan;
         at += 2 + (byte(at + 2) << 8 | byte(at + 3))) {
        if (byte(at + 1) < baseline || byte(at + 1) > progressive || byte(at + precisionOffset) != 8)
            continue;
        // Four components, as in CMYK files, give the empty text, and the caller goes on as if
        // this were no JPEG file.
        const std::uint8_t components = byte(at + componentsOffset);
        return components == 1 ? "/DeviceGray" : components == 3 ? "/DeviceRGB" : "";
    }
    return {};
}

// One byte for each of the given channels of each pixel. A channel is named by its shift within the pixel.
std::string extractChannels(const Bitmap& bitmap, const Rect& part, std::initializer_list<int> shifts)
{
    // The width is widened first, so the product isn't computed in 32 bits. The size is exact,
    // which is why the loop needs no check: 2 x 2 pixels with three shifts take 12 bytes.
    std::string bytes(static_cast<std::size_t>(part.width()) * part.height() * shifts.size(), '\0');
    char* next = bytes.data();
    for (std::int32_t y = part.top; y < part.bottom; ++y) {
        for (const std::uint32_t pixel : bitmap.row(y).subspan(part.left, part.width())) {
            // The cast keeps the lowest eight bits. Of the pixel 0x80FF4020, shift 16 gives 0xFF
            // and shift 24 gives 0x80.
            for (const int shift : shifts)
                *next++ = static_cast<char>(pixel >> shift);
        }
    }
    return bytes;
}

// Writes each byte as its difference from a neighbour, as PNG files do, which compresses much better. `pixelSize` is in
// bytes. Each row begins with the filter that leaves the smallest differences.
std::string filterRows(std::string_view bytes, std::size_t rowLength, std::size_t pixelSize)
{
    using Byte = std::uint8_t;
    // These are the numbers of PNG's own filter types, since the chosen one is written as it is
    // before its row. Type 3, the average, isn't tried.
    enum Filter : char { none = 0, left = 1, above = 2, nearest = 4 };
    // `rowLength` must not be zero and must divide the size of `bytes`, or the loop below would
    // run past their end. The row above the first one counts as zeros.
    const std::vector<Byte> empty(rowLength);
    std::vector<Byte> tried(rowLength);
    std::vector<Byte> best(rowLength);
    std::string filtered;
    filtered.reserve(bytes.size() + bytes.size() / rowLength);
    const auto* row = reinterpret_cast<const Byte*>(bytes.data());
    const Byte* before = empty.data();
    // The exchange leaves `before` at the row just done. It points to the original bytes, not the
    // differences, because a decoder has already restored that row when it needs it.
    for (std::size_t rest = bytes.size(); rest > 0; rest -= rowLength, before = std::exchange(row, row + rowLength)) {
        std::uint64_t smallest = UINT64_MAX;
        Filter chosen = none;
        auto tryFilter = [&](Filter filter, auto predict) {
            std::uint64_t sum = 0;
            for (std::size_t i = 0; i < rowLength; ++i) {
                const bool isFirst = i < pixelSize;
                const int toLeft = isFirst ? 0 : row[i - pixelSize];
                // Differences wrap around at 256, and a decoder's addition wraps back. For example
                // 5 - 10 is stored as 251, which the sum counts as -5 and so as a distance of 5.
                tried[i] = static_cast<Byte>(row[i] - predict(toLeft, before[i], isFirst ? 0 : before[i - pixelSize]));
                sum += static_cast<std::uint64_t>(std::abs(static_cast<std::int8_t>(tried[i])));
            }
            // The first filter is below UINT64_MAX, so `best` is filled anew for each row. On a
            // tie the earlier filter stays. The swap saves a copy, as the next filter overwrites
            // `tried` anyway.
            if (sum < smallest) {
                smallest = sum;
                chosen = filter;
                tried.swap(best);
            }
        };
        tryFilter(none, [](int, int, int) { return 0; });
        tryFilter(left, [](int a, int, int) { return a; });
        tryFilter(above, [](int, int b, int) { return b; });
        // Takes the neighbour that is closest to a + b - c, where a is to the left, b above and c
        // above a. With a = 10, b = 20 and c = 12 the estimate is 18, the distances are 8, 2 and
        // 6, and b is taken. Ties must go to a, then to b, because decoders choose in that order.
        tryFilter(nearest, [](int a, int b, int c) {
            const int fromLeft = std::abs(b - c);
            const int fromAbove = std::abs(a - c);
            const int fromCorner = std::abs(a + b - 2 * c);
            return fromLeft <= fromAbove && fromLeft <= fromCorner ? a : fromAbove <= fromCorner ? b : c;
        });
        filtered += chosen;
        filtered.append(best.begin(), best.end());
    }
    return filtered;
}

// Leaves out the top byte, the opacity, so that comparisons see the red, green and blue alone.
constexpr std::uint32_t colourBits = 0xFFFFFF;

// Viewers that scale a picture mix neighbouring pixels, also with those that aren't seen. So these get the colour of
// the nearest visible one in the same part.
Bitmap withColoursBesideEdges(const Bitmap& bitmap, const Rect& part)
{
    using Pixels = std::vector<std::pair<std::int32_t, std::int32_t>>;
    constexpr std::uint32_t opacity = 0xFF000000;
    Bitmap result = bitmap;
    result.pixelsChanged();
    // Filled pixels keep an opacity of zero, so they need a mark. Without it they would be filled
    // again and again, and the rings below would never run out.
    std::vector<bool> isFilled(result.pixels.size());
    auto indexOf = [&](std::int32_t x, std::int32_t y) {
        return static_cast<std::size_t>(y) * static_cast<std::size_t>(bitmap.width) + static_cast<std::size_t>(x);
    };
    auto spread = [&](std::int32_t fromX, std::int32_t fromY, Pixels& filled) {
        for (const auto& [x, y] :
            {std::pair(fromX - 1, fromY), {fromX + 1, fromY}, {fromX, fromY - 1}, {fromX, fromY + 1}}) {
            // This also keeps the index valid at the bitmap's edges, where fromX - 1 may be -1.
            if (x < part.left || x >= part.right || y < part.top || y >= part.bottom)
                continue;
            std::uint32_t& pixel = result.pixels[indexOf(x, y)];
            if ((pixel & opacity) != 0 || isFilled[indexOf(x, y)])
                continue;
            pixel = result.pixels[indexOf(fromX, fromY)] & ~opacity;
            isFilled[indexOf(x, y)] = true;
            filled.emplace_back(x, y);
        }
    };
    Pixels ring;
    // The first ring holds the unseen pixels that touch a visible one. Filling them during the
    // scan doesn't disturb it: their opacity stays zero, so the scan doesn't start from them.
    for (std::int32_t y = part.top; y < part.bottom; ++y) {
        for (std::int32_t x = part.left; x < part.right; ++x) {
            if ((result.pixels[indexOf(x, y)] & opacity) != 0)
                spread(x, y, ring);
        }
    }
    // A round goes one step further out, so a pixel gets its colour by the shortest way from a
    // visible one. If the part has no visible pixel, the ring is empty and the colours stay as
    // they were.
    for (Pixels next; !ring.empty(); ring = std::exchange(next, {})) {
        for (const auto& [x, y] : ring)
            spread(x, y, next);
    }
    return result;
}

// Returns the colours of a picture that has at most two, as a scanned page does.
std::optional<std::array<std::uint32_t, 2>> findTwoColours(const Bitmap& bitmap, const Rect& part)
{
    // The part must not be empty, because its first pixel is read here.
    const std::uint32_t first = bitmap.row(part.top)[part.left] & colourBits;
    std::uint32_t second = first;
    for (std::int32_t y = part.top; y < part.bottom; ++y) {
        for (const std::uint32_t pixel : bitmap.row(y).subspan(part.left, part.width())) {
            const std::uint32_t colour = pixel & colourBits;
            if (colour == first || colour == second)
                continue;
            if (second != first)
                return {};
            second = colour;
        }
    }
    // A picture of a single colour gives that colour twice.
    return std::array {first, second};
}

// One bit for each pixel, which is set for the second colour. Each row begins with a new byte.
std::string packBits(const Bitmap& bitmap, const Rect& part, std::uint32_t second)
{
    // Rounds up to whole bytes, so a width of 10 takes 2. The bits left over at the end of a row
    // stay zero.
    const std::size_t rowLength = (static_cast<std::size_t>(part.width()) + 7) / 8;
    std::string bytes(rowLength * part.height(), '\0');
    for (std::int32_t y = part.top; y < part.bottom; ++y) {
        char* row = bytes.data() + rowLength * (y - part.top);
        const auto pixels = bitmap.row(y).subspan(part.left, part.width());
        for (std::size_t x = 0; x < pixels.size(); ++x) {
            // The leftmost pixel has the highest bit: pixel 9 sets 0x80 >> 1 = 0x40 in byte 1. In
            // a picture of one colour this sets the bit of each pixel, which is right, as both
            // palette entries are equal.
            if ((pixels[x] & colourBits) == second)
                row[x / 8] |= static_cast<char>(0x80 >> x % 8);
        }
    }
    return bytes;
}

} // namespace

// The part of a PNG file that a PDF reader can decode itself.
struct PngParts {
    std::string entries; // of the stream's dictionary
    std::string pixels; // compressed
};

// Returns nothing for a file whose colours are to be adapted, or whose pixels come in several passes.
static std::optional<PngParts> readPlainPng(std::string_view file)
{
    // Behind the signature, a PNG file is a row of chunks: four bytes of length, four of name, the
    // content and four of checksum. That makes 12 bytes beside the content.
    constexpr std::size_t signature = 8, overhead = 12, headerLength = 13;
    auto number = [&](std::size_t at) {
        std::uint32_t value = 0;
        for (std::size_t i = at; i < at + 4; ++i)
            value = value << 8 | static_cast<std::uint8_t>(file[i]);
        return value;
    };
    if (!file.starts_with("\x89PNG\r\n\x1A\n"))
        return {};
    PngParts parts;
    std::string_view header;
    std::string_view palette;
    // The order of the conditions matters: the first keeps number() inside the file and the
    // subtraction from wrapping below zero. A chunk that claims more than is left ends the loop.
    for (std::size_t at = signature; at + overhead <= file.size() && number(at) <= file.size() - at - overhead;) {
        // The IDAT chunks are pieces of one compressed stream, so they are joined in the order of
        // the file.
        const std::string_view name = file.substr(at + 4, 4);
        const std::string_view content = file.substr(at + 8, number(at));
        if (name == "IHDR")
            header = content;
        else if (name == "PLTE")
            palette = content;
        else if (name == "IDAT")
            parts.pixels += content;
        else if (name == "tRNS" || name == "gAMA" || name == "iCCP" || name == "cHRM")
            return {};
        at += overhead + content.size();
    }

    enum : char { grey = 0, colours = 2, indexed = 3 };
    // The size is tested first so that the other bytes exist. Byte 8 has the bits of a channel, of
    // which 16 are refused, and byte 12 is 0 when the pixels come in a single pass.
    if (header.size() != headerLength || header[8] > 8 || header[12] != 0)
        return {};
    const char kind = header[9];
    PdfText entries;
    // Kinds 4 and 6 mix opacity with the colours, which a PDF wants as a separate image. They end
    // in the last branch, as does an indexed picture without a usable palette.
    if (kind == indexed && !palette.empty() && palette.size() % 3 == 0) {
        // A PDF names the highest index and not the count: a palette of 6 bytes has two colours
        // and gives 1.
        entries << "/ColorSpace[/Indexed/DeviceRGB " << palette.size() / 3 - 1 << "<";
        for (const char c : palette) {
            constexpr std::string_view digits = "0123456789ABCDEF";
            const auto byte = static_cast<std::uint8_t>(c);
            entries << digits.substr(byte >> 4, 1) << digits.substr(byte & 15, 1);
        }
        entries << ">]";
    } else if (kind == grey || kind == colours) {
        entries << "/ColorSpace" << (kind == grey ? "/DeviceGray" : "/DeviceRGB");
    } else {
        return {};
    }
    const int bits = header[8];
    // The rows already begin with the filter bytes that predictor 15 expects, so the pixels
    // needn't be unpacked. The header is the first chunk and the width its first field, after 8
    // bytes of signature, 4 of length and 4 of name.
    entries << "/BitsPerComponent " << bits << "/DecodeParms<</Predictor 15/Colors " << (kind == colours ? 3 : 1)
            << "/BitsPerComponent " << bits << "/Columns " << number(signature + 8) << ">>";
    parts.entries = entries.view();
    return parts;
}

PdfObject PdfImages::findFile(std::span<const std::byte> file, Size pixels)
{
    const std::string_view bytes = asCharacters(file);
    constexpr std::uint64_t asFile = 2; // where the keys of bitmaps say whether they have an opacity
    const Key key {std::hash<std::string_view>()(bytes), libdeflate_crc32(0, bytes.data(), bytes.size()), bytes.size(),
        0, 0, asFile};
    // A file that can't be used is remembered as well, with none, and so isn't parsed again. The
    // size in pixels isn't in the key: for the same bytes, the first one counts.
    const auto [known, isNew] = m_byContent.try_emplace(key);
    if (isNew)
        known->second = writeFile(bytes, pixels);
    return known->second;
}

PdfObject PdfImages::writeFile(std::string_view file, Size pixels)
{
    PdfText entries;
    entries << "/Subtype/Image/Width " << pixels.width << "/Height " << pixels.height << "/Interpolate true";
    if (const std::optional<PngParts> png = readPlainPng(file))
        return m_file.addCompressedStream((entries << png->entries).view(), png->pixels);
    if (const std::string_view space = findJpegColourSpace(file); !space.empty()) {
        entries << "/BitsPerComponent 8/ColorSpace" << space << "/Filter/DCTDecode";
        return m_file.addStream(entries.view(), file, PdfFile::Compression::none);
    }
    return PdfObject::none;
}

// `first` and `second` are either an identity and 0 or two checksums. The size has to be in the
// key because 2 x 8 and 4 x 4 pixels may have the same bytes, and the smoothing because it is
// written into the image object itself.
PdfImages::Key PdfImages::makeKey(
    const Bitmap& bitmap, const Rect& part, Smooth smooth, std::uint64_t first, std::uint64_t second)
{
    // Two 32-bit values share an element: 2 and 8 give 0x0000000200000008.
    auto pair = [](std::uint32_t a, std::uint32_t b) { return std::uint64_t {a} << 32 | b; };
    return {first, second, pair(bitmap.width, bitmap.height), pair(part.left, part.top), pair(part.right, part.bottom),
        bitmap.hasOpacity, smooth == Smooth::yes};
}

PdfObject PdfImages::findKnown(const Bitmap& bitmap, const Rect& part, Smooth smooth) const
{
    // Looks at no pixels. A bitmap with identity 0 isn't found, since find() doesn't enter such
    // ones.
    const auto known = m_byIdentity.find(makeKey(bitmap, part, smooth, bitmap.identity, 0));
    return known == m_byIdentity.end() ? PdfObject::none : known->second;
}

PdfObject PdfImages::find(const Bitmap& bitmap, const Rect& part, Smooth smooth)
{
    if (const PdfObject known = findKnown(bitmap, part, smooth); known != PdfObject::none)
        return known;

    // The same picture may arrive in many bitmaps, for instance from a column. Two checksums tell them apart.
    const std::string_view pixels = asCharacters(std::span(bitmap.pixels));
    // The checksums cover the whole bitmap, even if a part is wanted. The reference stays valid
    // during write(), which doesn't touch this map, and a new entry must equal none for the test
    // below to work.
    PdfObject& object = m_byContent[makeKey(bitmap, part, smooth, std::hash<std::string_view>()(pixels),
        libdeflate_crc32(0, pixels.data(), pixels.size()))];
    if (object == PdfObject::none)
        object = write(bitmap, part, smooth);
    // Bitmaps with identity 0 would be taken for one another, so they go by their content each
    // time.
    if (bitmap.identity != 0) {
        constexpr std::size_t mostIdentities = 1024;
        // Emptying the map loses no image: find() still knows it by its content and enters the
        // identity again. Until then findKnown() misses it.
        if (m_byIdentity.size() == mostIdentities)
            m_byIdentity.clear();
        m_byIdentity.emplace(makeKey(bitmap, part, smooth, bitmap.identity, 0), object);
    }
    return object;
}

// The same logo stands on all invoices of a day, and compressing it takes longer than drawing the rest of a page.
PdfObject PdfImages::writePixels(
    std::string_view description, const Bitmap& bitmap, const Rect& part, std::initializer_list<int> shifts)
{
    PdfText all;
    all << description << "/DecodeParms<</Predictor 15/Colors " << shifts.size() << "/Columns " << part.width() << ">>";
    // A view into `all`, which must therefore live until the stream is added.
    const std::string_view entries = all.view();
    // Outlives the document, so that the next one finds the same picture already compressed.
    static ConvertedPictures recent;
    constexpr std::size_t largestLogo = 1 << 20;
    const auto source = std::as_bytes(std::span(bitmap.pixels));
    // The limit is in bytes, four for each pixel, so 512 x 512 pixels just fit. An empty span
    // stands for a bitmap that is too large to keep.
    const auto kept = source.size() <= largestLogo ? source : std::span<const std::byte>();
    // The last number joins the width with the count of channels: at a width of 100, three
    // channels give 403 and one gives 401. This works while the count is below 4. The count also
    // stands for the channels themselves, so two calls with equally many but different shifts
    // would get each other's bytes.
    const ConvertedPictures::Options options {
        part.left, part.top, part.right, part.bottom, static_cast<std::int32_t>(bitmap.width * 4 + shifts.size())};
    auto compressed = kept.empty() ? nullptr : recent.find(kept, options);
    if (!compressed) {
        // The row length and pixel size must agree with /Columns and /Colors above, or a reader
        // would undo the filters wrongly.
        const std::string filtered = filterRows(extractChannels(bitmap, part, shifts),
            static_cast<std::size_t>(part.width()) * shifts.size(), shifts.size());
        const std::string_view made = m_file.compress(filtered, PdfFile::Compression::small);
        if (kept.empty())
            return m_file.addCompressedStream(entries, made);
        const auto bytes = std::as_bytes(std::span(made));
        compressed = recent.add(kept, options, {bytes.begin(), bytes.end()});
    }
    return m_file.addCompressedStream(entries, asCharacters(std::span(*compressed)));
}

PdfObject PdfImages::write(const Bitmap& source, const Rect& part, Smooth smooth)
{
    enum { opacity = 24, red = 16, green = 8, blue = 0 };
    // A bitmap without opacity isn't copied; the reference below then leads to the source itself.
    const Bitmap coloured = source.hasOpacity ? withColoursBesideEdges(source, part) : Bitmap();
    const Bitmap& bitmap = source.hasOpacity ? coloured : source;
    auto describe = [&](std::string_view colourSpace, int bits = 8) {
        PdfText entries;
        entries << "/Subtype/Image/Width " << part.width() << "/Height " << part.height() << "/BitsPerComponent "
                << bits << "/ColorSpace" << colourSpace << (smooth == Smooth::yes ? "/Interpolate true" : "");
        return entries;
    };

    // A JPEG file can't be cut without decoding it, and as a whole it would bring back what was
    // cropped away. So it serves for the full picture alone.
    if (bitmap.jpeg && !bitmap.hasOpacity && part == Rect {0, 0, bitmap.width, bitmap.height}) {
        const std::string_view file = asCharacters(std::span(*bitmap.jpeg));
        if (const std::string_view space = findJpegColourSpace(file); !space.empty())
            return m_file.addStream((describe(space) << "/Filter/DCTDecode").view(), file, PdfFile::Compression::none);
    }
    // JPEG has no opacity, so a photo that has one is stored as channels.
    if (bitmap.isPhoto && !bitmap.hasOpacity) {
        const std::vector<std::byte> file = encodeJpeg(bitmap, part);
        return m_file.addStream((describe("/DeviceRGB") << "/Filter/DCTDecode").view(), asCharacters(std::span(file)),
            PdfFile::Compression::none);
    }
    // Runs after the colours were spread. Unseen pixels then repeat those of visible ones and add
    // no third colour, so a logo in one colour on a transparent ground still takes one bit for
    // each pixel.
    const auto twoColours = findTwoColours(bitmap, part);
    PdfText entries;
    if (twoColours) {
        char palette[64];
        // findTwoColours() has masked the colours to 24 bits, so each takes exactly six digits and
        // the text has 36 characters.
        std::snprintf(palette, sizeof palette, "[/Indexed/DeviceRGB 1<%06X%06X>]", (*twoColours)[0], (*twoColours)[1]);
        entries = describe(palette, 1);
    } else {
        entries = describe("/DeviceRGB");
    }
    // The mask is an image object of its own and gets the same size and smoothing as the picture.
    if (bitmap.hasOpacity)
        entries << "/SMask " << writePixels(describe("/DeviceGray").view(), bitmap, part, {opacity});
    if (!twoColours)
        return writePixels(entries.view(), bitmap, part, {red, green, blue});
    // A set bit selects entry 1 of the palette, so packBits() must get the second colour.
    return m_file.addStream(entries.view(), packBits(bitmap, part, (*twoColours)[1]), PdfFile::Compression::small);
}

} // namespace plat

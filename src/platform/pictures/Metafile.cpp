/*
 * Recognises enhanced and plain Windows metafiles, works out their size in hundredths of a
 * millimetre and plays them on a Surface. Metafile::fromBytes tries the enhanced header first and
 * falls back to the plain one; the outcome, kept in m_isEnhanced, later selects the player in
 * play. MetafileHeader reads the fixed fields of an enhanced header and can write them back in
 * place.
 */
#include "platform/pictures/Metafile.h"

#include "platform/files/Bytes.h"
#include "platform/pictures/MetafileRecords.h"

namespace plat {

static constexpr std::uint32_t enhancedMark = 0x464D4520; // " EMF"
static constexpr std::size_t smallestHeader = 88;

static void write(ByteWriter& writer, const Rect& rect)
{
    for (const std::int32_t edge : {rect.left, rect.top, rect.right, rect.bottom})
        writer.write(edge);
}

static Rect readRect(ByteReader& reader)
{
    Rect rect;
    for (std::int32_t* edge : {&rect.left, &rect.top, &rect.right, &rect.bottom})
        *edge = reader.read<std::int32_t>();
    return rect;
}

static Size readSize(ByteReader& reader)
{
    auto width = reader.read<std::int32_t>();
    return {width, reader.read<std::int32_t>()};
}

std::optional<MetafileHeader> MetafileHeader::fromBytes(std::span<const std::byte> metafile)
{
    ByteReader reader(metafile);
    auto type = reader.read<EnhancedRecord>();
    auto size = reader.read<std::uint32_t>();
    MetafileHeader header;
    header.bounds = readRect(reader);
    header.frame = readRect(reader);
    auto mark = reader.read<std::uint32_t>();
    // 44 bytes are read so far, so this leads to offset 72, where writeTo puts the same sizes.
    reader.skip(28);
    header.deviceSize = readSize(reader);
    header.deviceMillimetres = readSize(reader);
    // The fields are read first and judged together, so data that is too short is caught here as
    // well.
    if (type != EnhancedRecord::header || mark != enhancedMark || size < smallestHeader || reader.hasFailed())
        return std::nullopt;
    return header;
}

void MetafileHeader::writeTo(std::span<std::byte> metafile) const
{
    if (metafile.size() < smallestHeader)
        return;
    ByteWriter rectangles;
    write(rectangles, bounds);
    write(rectangles, frame);
    // Only the rectangles, from 8 on, and the sizes, from 72 on, are replaced; the other header
    // fields stay.
    std::ranges::copy(rectangles.getBytes(), metafile.begin() + 8);
    ByteWriter sizes;
    for (const Size size : {deviceSize, deviceMillimetres}) {
        sizes.write(size.width);
        sizes.write(size.height);
    }
    std::ranges::copy(sizes.getBytes(), metafile.begin() + 72);
}

static bool hasAllRecords(std::span<const std::byte> metafile)
{
    ByteReader reader(metafile);
    for (;;) {
        auto type = reader.read<EnhancedRecord>();
        auto size = reader.read<std::uint32_t>();
        // A record's size includes its type and size fields, so less than 8 would make the
        // subtraction below wrap around. Each turn thus moves forward, and the loop ends at the
        // end record or when the data runs out.
        if (reader.hasFailed() || size < 8 || size % 4 != 0)
            return false;
        if (type == EnhancedRecord::end)
            return true;
        reader.skip(size - 8);
    }
}

// Hundredths of a millimetre, and no more than ten metres: what claims to be larger is damaged.
static std::int32_t toMetric(double length)
{
    // Edges may be given in reverse, so -2500 becomes 2500, and 0 becomes 1 to keep the size from
    // being empty.
    return static_cast<std::int32_t>(std::clamp(std::abs(length), 1.0, 1'000'000.0));
}

// Some old pictures don't tell their size. Then what they draw does.
static MetafileRect findDrawnPart(std::span<const std::byte> metafile)
{
    constexpr std::int32_t side = 0x8000;
    std::unique_ptr<MetafileSurface> surface = MetafileSurface::create(nullptr);
    // Window and target are equal, so the recorded bounds are in the picture's own units.
    playPlain(*surface, metafile, {0, 0, side, side}, {0, 0, side, side});
    const Rect bounds = MetafileHeader::fromBytes(surface->close().getBytes())->bounds;
    // Recorded bounds include their last pixel: 10 to 109 means 100 units, hence the 1.
    return {bounds.left + 0.0, bounds.top + 0.0, bounds.right + 1.0, bounds.bottom + 1.0};
}

std::optional<Metafile> Metafile::fromBytes(std::span<const std::byte> bytes)
{
    Metafile result;
    if (std::optional<MetafileHeader> header = MetafileHeader::fromBytes(bytes)) {
        if (!hasAllRecords(bytes))
            return std::nullopt;
        result.m_isEnhanced = true;
        const Rect& frame = header->frame;
        // The frame is already in hundredths of a millimetre. Starting with 0.0 makes the
        // subtraction one of doubles, which can't overflow.
        result.m_size = {toMetric(0.0 + frame.right - frame.left), toMetric(0.0 + frame.bottom - frame.top)};
    } else if (std::optional<PlainMetafileInfo> info = readPlainHeader(bytes)) {
        result.m_window = info->window;
        if (info->window.left == info->window.right || info->window.top == info->window.bottom)
            result.m_window = findDrawnPart(bytes);
        // An inch is 2540 hundredths of a millimetre. At 1270 units per inch the scale is 2, and a
        // window 500 wide becomes 1000.
        const double scale = 2540 / info->unitsPerInch;
        result.m_size = {toMetric((result.m_window.right - result.m_window.left) * scale),
            toMetric((result.m_window.bottom - result.m_window.top) * scale)};
    } else {
        return std::nullopt;
    }
    result.m_bytes.assign(bytes.begin(), bytes.end());
    return result;
}

void Metafile::play(Surface& surface, const Rect& target) const
{
    if (m_isEnhanced)
        playEnhanced(surface, m_bytes, target);
    else
        playPlain(surface, m_bytes, m_window, target);
}

} // namespace plat

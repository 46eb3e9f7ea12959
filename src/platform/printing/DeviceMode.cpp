/*
 * Converts printer settings between their stored bytes and a DeviceMode, and derives the paper and
 * page size from them. One list of values fixes the stored order for the wide reader, the writer
 * and the narrow reader, so the three can't drift apart. The wide form is kept so that it can be
 * written back with its original length, including what follows the known values. The narrow form
 * is reduced to the values it marks as set. The last part reads a block of printer names that are
 * found through offsets.
 */
#include "platform/printing/DeviceMode.h"

#include "platform/drawing/PaperSize.h"
#include "platform/files/Bytes.h"
#include "platform/locale/CodePages.h"

namespace plat {

// A name of 32 UTF-16 units takes 64 bytes, four 16-bit numbers take 8 and the field bits 4, which
// makes 76.
static constexpr std::size_t smallestMode = 76; // up to the field bits

// Calls `visit` with each value in its stored order: reading and writing use this one list.
static void visitValues(auto& mode, auto& driverDataSize, auto visit)
{
    visit(mode.deviceName);
    visit(mode.specificationVersion);
    visit(mode.driverVersion);
    visit(mode.size);
    visit(driverDataSize);
    visit(mode.fields);
    visit(mode.orientation);
    visit(mode.paperSize);
    visit(mode.paperLength);
    visit(mode.paperWidth);
    visit(mode.scale);
    visit(mode.copies);
    visit(mode.source);
    visit(mode.quality);
    visit(mode.colour);
    visit(mode.duplex);
    visit(mode.verticalResolution);
    visit(mode.fontOption);
    visit(mode.collate);
    visit(mode.formName);
    visit(mode.pixelsPerInch);
    visit(mode.bitsPerPixel);
    visit(mode.pixelWidth);
    visit(mode.pixelHeight);
    visit(mode.displayFlags);
    visit(mode.displayFrequency);
    visit(mode.colourMethod);
    visit(mode.colourIntent);
    visit(mode.mediaType);
    visit(mode.dithering);
    visit(mode.reserved);
}

std::optional<DeviceMode> DeviceMode::fromBytes(std::span<const std::byte> bytes)
{
    DeviceMode mode;
    std::uint16_t driverDataSize = 0;
    ByteReader sizes(bytes);
    // The mode's own size stands behind the name and two versions, 64 + 2 + 2 bytes in. It is
    // needed first, to know where the values end.
    sizes.skip(68);
    auto size = sizes.read<std::uint16_t>();
    if (size < smallestMode || size > bytes.size())
        return std::nullopt;

    // What an older mode lacks reads as 0.
    ByteReader reader(bytes.first(std::min<std::size_t>(size, storedSize)));
    visitValues(mode, driverDataSize, [&](auto& value) {
        // Arrays are read unit by unit, anything else as one number of its own type.
        if constexpr (requires { value.size(); }) {
            for (auto& unit : value)
                unit = reader.read<std::remove_reference_t<decltype(unit)>>();
        } else {
            value = reader.read<std::remove_reference_t<decltype(value)>>();
        }
    });
    // Values that a newer system added precede the driver's own; both are kept unchanged.
    std::span<const std::byte> rest = bytes.subspan(std::min<std::size_t>(size, storedSize));
    // With 8 bytes of newer values and 100 of the driver's, 108 are kept. A block that ends
    // earlier gives what it has.
    const std::size_t newer = size > storedSize ? size - storedSize : 0;
    rest = rest.first(std::min(rest.size(), newer + driverDataSize));
    mode.driverData.assign(rest.begin(), rest.end());
    return mode;
}

std::vector<std::byte> DeviceMode::toBytes() const
{
    ByteWriter writer;
    const std::size_t newer = size > storedSize ? size - storedSize : 0;
    // The inverse of reading: 108 kept bytes with 8 newer ones give 100 for the driver. Data
    // shorter than the newer part gives 0 instead of wrapping.
    auto driverDataSize = static_cast<std::uint16_t>(driverData.size() - std::min(driverData.size(), newer));
    visitValues(*this, driverDataSize, [&](const auto& value) {
        if constexpr (requires { value.size(); })
            writer.writeBytes(std::as_bytes(std::span(value)));
        else
            writer.write(value);
    });
    std::vector<std::byte> bytes = writer.take();
    // Cuts an older mode back to its own length, so the driver's data follows where its size field
    // says.
    bytes.resize(std::min<std::size_t>(size, storedSize));
    bytes.insert(bytes.end(), driverData.begin(), driverData.end());
    return bytes;
}

// Consumes the full field but converts only up to the first zero; without one, all of it is text.
static std::u16string readNarrow(ByteReader& reader, std::size_t size)
{
    const std::span<const std::byte> bytes = reader.readBytes(size);
    const std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    return fromNarrow(text.substr(0, text.find('\0')));
}

std::optional<DeviceMode> DeviceMode::fromNarrowBytes(std::span<const std::byte> bytes)
{
    constexpr std::size_t nameSize = 32;
    // The same values as in the wide form, but the name takes 32 bytes instead of 64: 76 - 32 =
    // 44.
    constexpr std::size_t smallestNarrowMode = 44;
    if (bytes.size() < smallestNarrowMode)
        return std::nullopt;

    DeviceMode stored;
    std::uint16_t driverDataSize = 0;
    ByteReader reader(bytes);
    visitValues(stored, driverDataSize, [&](auto& value) {
        // Matches the arrays of 32 UTF-16 units, which are stored here as 32 narrow bytes. If
        // fewer remain, the text is empty. Other arrays are passed over without moving the reader.
        if constexpr (std::is_same_v<decltype(value), std::array<char16_t, nameSize>&>) {
            const std::u16string text =
                reader.getRemaining() >= nameSize ? readNarrow(reader, nameSize) : std::u16string();
            std::ranges::copy(text.substr(0, nameSize), value.begin());
        } else if constexpr (!requires { value.size(); }) {
            value = reader.read<std::remove_reference_t<decltype(value)>>();
        }
    });

    // Starts afresh instead of returning what was read: the stored size describes the narrow
    // layout, and the driver's data isn't taken over. Values whose bit is clear keep their
    // defaults.
    DeviceMode mode;
    mode.deviceName = stored.deviceName;
    mode.specificationVersion = stored.specificationVersion;
    mode.driverVersion = stored.driverVersion;
    mode.fields = stored.fields;
    auto take = [&](std::uint32_t bit, auto DeviceMode::*value) {
        if (stored.fields & bit)
            mode.*value = stored.*value;
    };
    take(modeField::orientation, &DeviceMode::orientation);
    take(modeField::paperSize, &DeviceMode::paperSize);
    take(modeField::paperLength, &DeviceMode::paperLength);
    take(modeField::paperWidth, &DeviceMode::paperWidth);
    take(modeField::scale, &DeviceMode::scale);
    take(modeField::copies, &DeviceMode::copies);
    take(modeField::source, &DeviceMode::source);
    take(modeField::quality, &DeviceMode::quality);
    take(modeField::colour, &DeviceMode::colour);
    take(modeField::duplex, &DeviceMode::duplex);
    take(modeField::verticalResolution, &DeviceMode::verticalResolution);
    take(modeField::fontOption, &DeviceMode::fontOption);
    take(modeField::collate, &DeviceMode::collate);
    take(modeField::formName, &DeviceMode::formName);
    take(modeField::colourMethod, &DeviceMode::colourMethod);
    take(modeField::colourIntent, &DeviceMode::colourIntent);
    take(modeField::mediaType, &DeviceMode::mediaType);
    take(modeField::dithering, &DeviceMode::dithering);
    return mode;
}

// A known number decides: hosts that change it leave an earlier length and width behind.
Size DeviceMode::getSheetSize() const
{
    if (std::optional<Size> known = findPaperSize(paperSize))
        return *known;
    // A twip is 1/1440 inch and an inch has 254 tenths of a millimetre, so 2540 becomes 14400.
    auto toTwips = [](std::int16_t tenthsOfMillimetre) { return mulDiv(tenthsOfMillimetre, 1440, 254); };
    // One side alone is not enough; without both, the sheet is letter paper.
    if (paperWidth > 0 && paperLength > 0)
        return {toTwips(paperWidth), toTwips(paperLength)};
    return *findPaperSize(letterPaper);
}

// The sheet is measured upright, so landscape only swaps its sides.
Size DeviceMode::getPageSize() const
{
    const Size sheet = getSheetSize();
    return isLandscape() ? Size {sheet.height, sheet.width} : sheet;
}

// --- Names

static constexpr std::size_t namesHeaderSize = 8;

// The offsets count from the block's start, in units of its text.
template <typename Unit>
static std::optional<std::u16string> readName(std::span<const std::byte> bytes, std::size_t offset)
{
    // An offset into the header is refused, as is one at or behind the end. For 16-bit text the
    // smallest valid offset is 4, since 4 * 2 = 8 bytes.
    if (offset * sizeof(Unit) < namesHeaderSize || offset * sizeof(Unit) >= bytes.size())
        return std::nullopt;
    std::basic_string<Unit> text;
    ByteReader reader(bytes.subspan(offset * sizeof(Unit)));
    // Text without a closing zero ends with the block, and an incomplete last unit is dropped.
    while (reader.getRemaining() >= sizeof(Unit)) {
        auto unit = reader.read<Unit>();
        if (!unit)
            break;
        text += unit;
    }
    if constexpr (sizeof(Unit) == 1)
        return fromNarrow(text);
    else
        return text;
}

// The header is four 16-bit numbers: three offsets and a word whose lowest bit marks the default
// printer. One bad offset rejects the whole block.
template <typename Unit>
static std::optional<PrinterNames> readNames(std::span<const std::byte> bytes)
{
    ByteReader reader(bytes);
    std::array<std::optional<std::u16string>, 3> names;
    for (std::optional<std::u16string>& name : names) {
        name = readName<Unit>(bytes, reader.read<std::uint16_t>());
        if (!name)
            return std::nullopt;
    }
    const bool isDefault = reader.read<std::uint16_t>() & 1;
    return PrinterNames {*names[0], *names[1], *names[2], isDefault};
}

} // namespace plat

/*
 * Checks how DeviceMode reads and writes its stored wide and narrow forms, and how page sizes and
 * paper numbers belong together. The byte tests build their input by hand, so they fix the places
 * of fields independently of the writing code. Sheets are measured in twentieths of a point, 1440
 * to the inch.
 */
#include "platform/printing/DeviceMode.h"
#include "platform/drawing/PaperSize.h"
#include "platform/files/Bytes.h"

namespace plat {
namespace {

// A stored mode with a value in every byte, and data that only its driver knows.
std::vector<std::byte> storedMode(std::uint16_t size, std::uint16_t driverDataSize)
{
    // The pattern changes from byte to byte and repeats only after 256, so a byte that is lost or
    // moved shows up in the comparison.
    std::vector<std::byte> bytes(std::size_t {size} + driverDataSize);
    for (std::size_t i = 0; i < bytes.size(); ++i)
        bytes[i] = static_cast<std::byte>(i * 7 + 1);
    // Both lengths go in after the pattern, which would otherwise claim a size of 0xE4DD at offset
    // 68.
    std::memcpy(bytes.data() + 68, &size, sizeof size);
    std::memcpy(bytes.data() + 70, &driverDataSize, sizeof driverDataSize);
    return bytes;
}

TEST(DeviceMode, isWrittenBackUnchanged)
{
    for (std::uint16_t size : {220, 212, 148, 300}) {
        for (std::uint16_t driverDataSize : {0, 5, 1000}) {
            std::vector<std::byte> bytes = storedMode(size, driverDataSize);
            std::optional<DeviceMode> mode = DeviceMode::fromBytes(bytes);
            ASSERT_TRUE(mode);
            EXPECT_EQ(mode->toBytes(), bytes) << size << " " << driverDataSize;
        }
    }
    EXPECT_EQ(DeviceMode().toBytes().size(), DeviceMode::storedSize);
}

TEST(DeviceMode, survivesDamage)
{
    std::vector<std::byte> bytes = storedMode(220, 40);
    // The whole is 260 bytes long. From 220 on the mode itself is complete, and missing driver
    // data must not make it unreadable.
    for (std::size_t size = 0; size < bytes.size(); ++size) {
        std::optional<DeviceMode> mode = DeviceMode::fromBytes(std::span(bytes).first(size));
        EXPECT_EQ(mode.has_value(), size >= 220) << size;
        (void)DeviceMode::fromNarrowBytes(std::span(bytes).first(size));
    }
}

TEST(DeviceMode, readsTheNarrowForm)
{
    ByteWriter writer;
    auto writeName = [&](std::string text) {
        // Names have a fixed 32 bytes in this form, one for each character; resizing fills the
        // rest with zeros.
        text.resize(32);
        writer.writeBytes(std::as_bytes(std::span(text)));
    };
    writeName("B\xFCro"); // "Büro" in the western code page
    // The 148 is the size of the mode and the 3 that of the driver data behind it, which the zeros
    // at the end fill up to.
    for (int value : {0x30A, 7, 148, 3})
        writer.write(static_cast<std::uint16_t>(value));
    writer.write(modeField::orientation | modeField::paperSize | modeField::formName);
    for (int value : {2, 9, 0, 0, 100, 5, 1, 0, 0, 0, 0, 0, 0})
        writer.write(static_cast<std::int16_t>(value));
    writeName("A4");
    writer.writeZeros(148 - writer.getPosition() + 3);

    std::optional<DeviceMode> mode = DeviceMode::fromNarrowBytes(writer.getBytes());
    ASSERT_TRUE(mode);
    EXPECT_EQ(mode->deviceName[1], u'ü');
    EXPECT_EQ(mode->driverVersion, 7);
    EXPECT_EQ(mode->orientation, DeviceMode::landscape);
    EXPECT_EQ(mode->paperSize, a4Paper);
    EXPECT_EQ(mode->formName[0], u'A');
    EXPECT_EQ(mode->copies, 0); // its bit isn't set
    EXPECT_EQ(mode->toBytes().size(), DeviceMode::storedSize);
}

// Lengths and widths of paper count tenths of a millimetre: 508 is 50.8 mm or 2 inches, hence
// 2880, and 1000 gives 5669. They matter only if the paper number isn't a known sheet; without
// them the page falls back to 12240 by 15840.
TEST(DeviceMode, tellsTheSizeOfItsPage)
{
    struct {
        DeviceMode mode;
        Size size;
    } const cases[] = {
        {{}, {12240, 15840}},
        {{.paperSize = a4Paper}, {11906, 16838}},
        {{.orientation = DeviceMode::landscape, .paperSize = a4Paper}, {16838, 11906}},
        {{.paperSize = userPaper, .paperLength = 1000, .paperWidth = 508}, {2880, 5669}},
        {{.paperSize = 119, .paperLength = 1000, .paperWidth = 508}, {2880, 5669}}, // a driver's own number
        {{.paperSize = a4Paper, .paperLength = 1000, .paperWidth = 508}, {11906, 16838}}, // left from before
        {{.paperSize = userPaper}, {12240, 15840}},
    };
    for (const auto& [mode, size] : cases)
        EXPECT_EQ(mode.getPageSize(), size) << mode.paperSize;
}

TEST(PaperSize, findsSheetsBySize)
{
    // Turned back, the second size is 11850 by 16900, which is 56 and 62 units away from A4. A
    // size near no known sheet gives userPaper.
    EXPECT_EQ(findPaperNumber({11906, 16838}), a4Paper);
    EXPECT_EQ(findPaperNumber({16900, 11850}), a4Paper); // turned, and 2 millimetres off
    EXPECT_EQ(findPaperNumber({12240, 15840}), letterPaper);
    EXPECT_EQ(findPaperNumber({5000, 5000}), userPaper);
}

} // namespace
} // namespace plat

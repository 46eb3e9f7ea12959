#pragma once

#include "platform/drawing/Geometry.h"

namespace plat {

// The bits of DeviceMode::fields. Each marks one value as valid.
namespace modeField {
inline constexpr std::uint32_t orientation = 0x1;
inline constexpr std::uint32_t paperSize = 0x2;
inline constexpr std::uint32_t paperLength = 0x4;
inline constexpr std::uint32_t paperWidth = 0x8;
inline constexpr std::uint32_t scale = 0x10;
inline constexpr std::uint32_t copies = 0x100;
inline constexpr std::uint32_t source = 0x200;
inline constexpr std::uint32_t quality = 0x400;
inline constexpr std::uint32_t colour = 0x800;
inline constexpr std::uint32_t duplex = 0x1000;
inline constexpr std::uint32_t verticalResolution = 0x2000;
inline constexpr std::uint32_t fontOption = 0x4000;
inline constexpr std::uint32_t collate = 0x8000;
inline constexpr std::uint32_t formName = 0x10000;
inline constexpr std::uint32_t colourMethod = 0x800000;
inline constexpr std::uint32_t colourIntent = 0x1000000;
inline constexpr std::uint32_t mediaType = 0x2000000;
inline constexpr std::uint32_t dithering = 0x4000000;
} // namespace modeField

// The settings of a printer: paper, orientation, source, copies. Reports store these values and hosts set them. Hosts
// may change a value without setting its bit, so paper and orientation also count without their bits.
struct DeviceMode {
    static constexpr std::size_t storedSize = 220;
    static constexpr std::int16_t portrait = 1;
    static constexpr std::int16_t landscape = 2;

    std::array<char16_t, 32> deviceName {}; // ends at the first zero, if any
    std::uint16_t specificationVersion = 0x0401;
    std::uint16_t driverVersion = 0;
    std::uint16_t size = storedSize;
    std::uint32_t fields = 0;
    std::int16_t orientation = 0;
    std::int16_t paperSize = 0; // see PaperSize.h
    std::int16_t paperLength = 0; // tenths of a millimetre, as the width
    std::int16_t paperWidth = 0;
    std::int16_t scale = 0; // per cent
    std::int16_t copies = 0;
    std::int16_t source = 0;
    std::int16_t quality = 0;
    std::int16_t colour = 0; // 1 black and white, 2 colour
    std::int16_t duplex = 0; // 1 one side, 2 turned over the long edge, 3 over the short one
    std::int16_t verticalResolution = 0;
    std::int16_t fontOption = 0;
    std::int16_t collate = 0;
    std::array<char16_t, 32> formName {};
    std::uint16_t pixelsPerInch = 0; // this and the next five apply to displays
    std::uint32_t bitsPerPixel = 0;
    std::uint32_t pixelWidth = 0;
    std::uint32_t pixelHeight = 0;
    std::uint32_t displayFlags = 0;
    std::uint32_t displayFrequency = 0;
    std::uint32_t colourMethod = 0;
    std::uint32_t colourIntent = 0;
    std::uint32_t mediaType = 0;
    std::uint32_t dithering = 0;
    std::array<std::uint32_t, 4> reserved {};
    std::vector<std::byte> driverData; // private to the driver, and preserved

    bool operator==(const DeviceMode&) const = default;

    // Also accepts the shorter forms of older systems, and writes them back unchanged.
    static std::optional<DeviceMode> fromBytes(std::span<const std::byte>);
    std::vector<std::byte> toBytes() const;
    // Reads the form with 8-bit text. Only values whose bit is set are taken, and no driver data.
    static std::optional<DeviceMode> fromNarrowBytes(std::span<const std::byte>);

    bool isLandscape() const { return orientation == landscape; }
    Size getSheetSize() const; // in twips, upright; Letter if the mode names no paper
    Size getPageSize() const; // the sheet size with the orientation applied
};

// The three names by which reports store a printer. The device name identifies it.
struct PrinterNames {
    std::u16string driver;
    std::u16string device;
    std::u16string port;
    bool isDefault = false;

    bool operator==(const PrinterNames&) const = default;
};

} // namespace plat

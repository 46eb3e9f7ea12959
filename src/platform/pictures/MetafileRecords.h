#pragma once

#include "platform/drawing/Surface.h"
#include "platform/pictures/MetafilePlayer.h"

// The published record numbers of enhanced metafiles, and what their writer and their player share.
namespace plat {

enum class EnhancedRecord : std::uint32_t {
    header = 1,
    polyBezier = 2,
    polygon = 3,
    polyline = 4,
    polyBezierTo = 5,
    polylineTo = 6,
    polyPolyline = 7,
    polyPolygon = 8,
    setWindowExtent = 9,
    setWindowOrigin = 10,
    setViewportExtent = 11,
    setViewportOrigin = 12,
    end = 14,
    setPixel = 15,
    setMapMode = 17,
    setBackgroundMode = 18,
    setPolygonFillMode = 19,
    setMix = 20,
    setStretchMode = 21,
    setTextAlign = 22,
    setTextColour = 24,
    setBackgroundColour = 25,
    offsetClip = 26,
    moveTo = 27,
    keepClip = 28,
    excludeClip = 29,
    intersectClip = 30,
    scaleViewportExtent = 31,
    scaleWindowExtent = 32,
    save = 33,
    restore = 34,
    setWorldTransform = 35,
    modifyWorldTransform = 36,
    selectObject = 37,
    createPen = 38,
    createBrush = 39,
    deleteObject = 40,
    angleArc = 41,
    ellipse = 42,
    rectangle = 43,
    roundedRectangle = 44,
    arc = 45,
    chord = 46,
    pie = 47,
    lineTo = 54,
    arcTo = 55,
    polyDraw = 56,
    setArcDirection = 57,
    beginPath = 59,
    endPath = 60,
    closeFigure = 61,
    fillPath = 62,
    strokeAndFillPath = 63,
    strokePath = 64,
    selectClipPath = 67,
    abortPath = 68,
    comment = 70,
    fillRegion = 71,
    frameRegion = 72,
    invertRegion = 73,
    paintRegion = 74,
    selectClipRegion = 75,
    bitBlt = 76,
    stretchBlt = 77,
    maskBlt = 78,
    setBitmapToDevice = 80,
    stretchBitmap = 81,
    createFont = 82,
    textNarrow = 83,
    text = 84,
    polyBezier16 = 85,
    polygon16 = 86,
    polyline16 = 87,
    polyBezierTo16 = 88,
    polylineTo16 = 89,
    polyPolyline16 = 90,
    polyPolygon16 = 91,
    polyDraw16 = 92,
    createMonochromeBrush = 93,
    createPatternBrush = 94,
    createExtendedPen = 95,
    polyTextNarrow = 96,
    polyText = 97,
    smallText = 108,
    alphaBlend = 114,
    transparentBlt = 116,
    gradientFill = 118,
};

// Handles with this bit refer to predefined objects.
inline constexpr std::uint32_t stockObject = 0x80000000;

// Recorded coordinates have this resolution, because figures can have corners between pixels.
inline constexpr std::int32_t unitsPerPixel = 16;

// Our own metafiles store their frame in a comment record, as four coordinates after this mark, so that they keep their
// look when a caller changes the header.
inline constexpr std::uint32_t frameComment = 0x4D52464B;

void playEnhanced(Surface&, std::span<const std::byte> metafile, const Rect& target);

// The function numbers of plain metafiles (16-bit records). A record stores the call's arguments in reverse order.
enum class PlainRecord : std::uint16_t {
    end = 0x0000,
    save = 0x001E,
    createPalette = 0x00F7,
    setBackgroundMode = 0x0102,
    setMapMode = 0x0103,
    setMix = 0x0104,
    setPolygonFillMode = 0x0106,
    setStretchMode = 0x0107,
    restore = 0x0127,
    invertRegion = 0x012A,
    paintRegion = 0x012B,
    selectClipRegion = 0x012C,
    selectObject = 0x012D,
    setTextAlign = 0x012E,
    createPatternBrush = 0x0142,
    deleteObject = 0x01F0,
    createOldPatternBrush = 0x01F9,
    setBackgroundColour = 0x0201,
    setTextColour = 0x0209,
    setWindowOrigin = 0x020B,
    setWindowExtent = 0x020C,
    offsetWindowOrigin = 0x020F,
    lineTo = 0x0213,
    moveTo = 0x0214,
    offsetClip = 0x0220,
    fillRegion = 0x0228,
    createPen = 0x02FA,
    createFont = 0x02FB,
    createBrush = 0x02FC,
    polygon = 0x0324,
    polyline = 0x0325,
    scaleWindowExtent = 0x0410,
    excludeClip = 0x0415,
    intersectClip = 0x0416,
    ellipse = 0x0418,
    rectangle = 0x041B,
    setPixel = 0x041F,
    text = 0x0521,
    polyPolygon = 0x0538,
    roundedRectangle = 0x061C,
    fillPattern = 0x061D,
    createRegion = 0x06FF,
    arc = 0x0817,
    pie = 0x081A,
    chord = 0x0830,
    bitBlt = 0x0940,
    extendedText = 0x0A32,
    stretchBlt = 0x0B41,
    setBitmapToDevice = 0x0D33,
    stretchBitmap = 0x0F43,
};

// Describes a plain metafile. A rectangle and a resolution may precede its header.
struct PlainMetafileInfo {
    std::size_t headerSize = 0; // number of bytes before the first record
    MetafileRect window; // in logical units; empty when it can only be found by drawing
    double unitsPerInch = 96;
};
std::optional<PlainMetafileInfo> readPlainHeader(std::span<const std::byte>);
void playPlain(Surface&, std::span<const std::byte> metafile, const MetafileRect& window, const Rect& target);

// The mode of `setStretchMode` in which pixels are averaged.
inline constexpr int halftoneStretching = 4;

} // namespace plat

#pragma once

#include "platform/drawing/Bitmap.h"
#include "platform/drawing/Font.h"
#include "platform/drawing/Geometry.h"

#include <cstdint>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

namespace plat {

enum class PenStyle : std::uint8_t { solid, dash, dot, none };

struct Pen {
    PenStyle style = PenStyle::solid;
    std::int32_t width = 0; // logical units; 0 is one device pixel
    Colour colour = 0;
};

enum class BrushStyle : std::uint8_t { solid, hollow, hatched };
enum class Hatch : std::uint8_t { horizontal, vertical, falling, rising, cross, diagonalCross };

struct Brush {
    BrushStyle style = BrushStyle::solid;
    Colour colour = 0x00FFFFFF;
    Hatch hatch = Hatch::horizontal;
};

enum class TextAlign : std::uint8_t { left, right }; // where the text lies from its reference point
enum class Smooth : bool { no, yes };

struct GlyphOffset {
    std::int32_t x = 0;
    std::int32_t y = 0; // upwards
};

// Glyphs of one font in the order in which they stand on the page, each with its advance.
struct GlyphRun {
    std::span<const std::uint16_t> glyphs;
    std::span<const std::int32_t> advances;
    std::span<const GlyphOffset> offsets; // empty: none
    bool glyphsAreCharacters = false; // for symbol fonts and when nothing was shaped
    std::uint32_t script = 0; // as the shaping told it: drawing then finds the same substitute face
};

// A set of device pixels. Empty rectangles mean: nothing is visible.
struct Region {
    bool unlimited = true;
    std::vector<Rect> rectangles;
};

struct SurfaceInfo {
    std::int32_t horizontalDpi = 96;
    std::int32_t verticalDpi = 96;
    std::int32_t bitsPerPixel = 24;
    std::int32_t planes = 1;
    Size size; // device units; printed pages: the printable area
    Size physicalSize; // the whole sheet
    Point printableOffset; // of the printable area on the sheet
    bool isMetafile = false;
    bool isPrinter = false;
};

// What is drawn on: a page, a picture in memory, a metafile, or nothing when only measuring.
// Coordinates are logical units, which the origins and extents map to device units.
class Surface {
public:
    virtual ~Surface() = default;

    virtual const SurfaceInfo& getInfo() const = 0;

    // Everything below up to the clip region is saved and restored, nested to any depth.
    virtual void save() = 0;
    virtual void restore() = 0;

    virtual void setViewportOrigin(Point) = 0;
    virtual void setWindowOrigin(Point) = 0;
    virtual void setExtents(Size window, Size viewport) = 0;
    virtual Point toDevice(Point) const = 0;

    virtual void setPen(const Pen&) = 0;
    virtual void setBrush(const Brush&) = 0;
    virtual void setFont(std::shared_ptr<Font>) = 0;
    virtual void setTextColour(Colour) = 0;
    virtual void setTextAlign(TextAlign) = 0;
    virtual void setBackground(bool opaque, Colour) = 0; // behind text, hatches and gaps of lines

    virtual Region getClip() const = 0;
    virtual void setClip(const Region&) = 0;
    virtual void intersectClip(const Rect&) = 0; // logical units
    virtual Rect getClipBounds() const = 0;

    virtual void moveTo(Point) = 0;
    virtual void lineTo(Point) = 0; // without its last pixel
    virtual void drawPolyline(std::span<const Point>) = 0;
    virtual void drawPolygon(std::span<const Point>) = 0;
    virtual void drawRectangle(const Rect&) = 0;
    virtual void drawRoundedRectangle(const Rect&, Size corner) = 0;
    virtual void drawEllipse(const Rect&) = 0;
    virtual void fillRectangle(const Rect&, const Brush&) = 0;

    // The target may be turned over by a negative width or height.
    virtual void drawBitmap(const Bitmap&, const Rect& source, const Rect& target, Smooth) = 0;

    // The reference point is on the upper edge of the text's cell.
    virtual void drawGlyphs(Point, const GlyphRun&, const Rect* clip) = 0;
    virtual void drawText(Point, std::u16string_view) = 0;
};

// Measures at 600 units an inch, as every printed page does, whatever printer is there or none.
std::unique_ptr<Surface> createPrinterInformation();
// Measures at 96 units an inch.
std::unique_ptr<Surface> createScreenInformation();
// Draws into the bitmap, which must outlive the surface.
std::unique_ptr<Surface> createBitmapSurface(Bitmap&);

} // namespace plat

#pragma once

#include "platform/drawing/Bitmap.h"
#include "platform/drawing/Font.h"
#include "platform/drawing/Geometry.h"
#include "platform/drawing/Path.h"

namespace plat {

enum class PenStyle : std::uint8_t { solid, dash, dot, dashDot, dashDotDot, none };
enum class PenEnd : std::uint8_t { round, square, flat };
enum class PenCorner : std::uint8_t { round, bevelled, sharp };

struct Pen {
    PenStyle style = PenStyle::solid;
    std::int32_t width = 0; // logical units; 0 is one device pixel
    Colour colour = 0;
    PenEnd end = PenEnd::round; // ends and corners show only on pens wider than a pixel
    PenCorner corner = PenCorner::round;
};

enum class BrushStyle : std::uint8_t { solid, hollow, hatched, pattern };
enum class Hatch : std::uint8_t { horizontal, vertical, falling, rising, cross, diagonalCross };

struct Brush {
    BrushStyle style = BrushStyle::solid;
    Colour colour = 0x00FFFFFF;
    Hatch hatch = Hatch::horizontal;
    std::shared_ptr<const Bitmap> pattern; // repeated from the surface's corner, a pixel for a device pixel
};

enum class TextAlign : std::uint8_t { left, right }; // where the text lies from its reference point
enum class Smooth : bool { no, yes };

// How new drawing combines with what is already on the surface. Black-and-white masks use darken and lighten.
enum class Mix : std::uint8_t { replace, darken, lighten, difference };

// A set of device pixels. Without rectangles nothing is visible.
struct Region {
    bool unlimited = true;
    std::vector<Rect> rectangles;
    std::vector<std::shared_ptr<const Path>> outlines; // device units; visible is only what lies inside all of them

    void intersect(const Rect&);
    bool operator==(const Region&) const = default;
};

struct SurfaceInfo {
    std::int32_t horizontalDpi = 96;
    std::int32_t verticalDpi = 96;
    std::int32_t bitsPerPixel = 24;
    std::int32_t planes = 1;
    Size size = {}; // device units; printed pages: the printable area
    Size physicalSize = {}; // the whole sheet
    Point printableOffset = {}; // of the printable area on the sheet
    bool isMetafile = false;
    bool isPrinter = false;
};

// x' = x * xx + y * yx + dx, y' = x * xy + y * yy + dy
struct Transform {
    double xx = 1;
    double xy = 0;
    double yx = 0;
    double yy = 1;
    double dx = 0;
    double dy = 0;

    PathPoint apply(PathPoint p) const { return {p.x * xx + p.y * yx + dx, p.x * xy + p.y * yy + dy}; }
    Transform then(const Transform& next) const;
    Transform inverse() const; // of a transform that can't be undone: the identity
    bool operator==(const Transform&) const = default;
};

// The complete state that drawing operations depend on.
struct DrawingState {
    Transform world; // applied before the window is mapped
    Point windowOrigin;
    Size windowExtent {1, 1};
    Point viewportOrigin;
    Size viewportExtent {1, 1};
    Region clip;

    Pen pen;
    Brush brush;
    std::shared_ptr<Font> font;
    Colour textColour = 0;
    TextAlign textAlign = TextAlign::left;
    bool opaque = false;
    Colour background = 0x00FFFFFF;
    Mix mix = Mix::replace;
    PathPoint position;
};

// A drawing target: a page, a picture in memory, a metafile, or nothing when only measuring.
// Coordinates are logical units, which the origins and extents map to device units.
//
// A subclass must draw paths, bitmaps and glyphs; all other drawing is built on these three. If it overrides a setter,
// it calls the base version to keep the state up to date.
class Surface {
public:
    explicit Surface(const SurfaceInfo&);
    virtual ~Surface();

    const SurfaceInfo& getInfo() const { return m_info; }
    const DrawingState& getState() const { return m_state; }

    // These push and pop the whole state, to any depth. restore() does nothing when no state was saved.
    virtual void save();
    virtual void restore();

    virtual void setTransform(const Transform&);
    virtual void setViewportOrigin(Point);
    virtual void setWindowOrigin(Point);
    virtual void setExtents(Size window, Size viewport); // an extent of 0 changes nothing
    Point toDevice(Point) const;
    Transform getDeviceTransform() const; // from logical to device units

    virtual void setPen(const Pen&);
    virtual void setBrush(const Brush&);
    virtual void setFont(std::shared_ptr<Font>);
    virtual void setTextColour(Colour);
    virtual void setTextAlign(TextAlign);
    virtual void setBackground(bool opaque, Colour); // behind text, hatches and gaps of lines
    virtual void setMix(Mix);

    const Region& getClip() const { return m_state.clip; }
    virtual void setClip(const Region&);
    virtual void intersectClip(const Rect&); // logical units
    virtual void intersectClip(const Path&); // logical units
    Rect getClipBounds() const; // device units; the whole surface when nothing limits it

    virtual void moveTo(Point);
    virtual void lineTo(Point); // without its last pixel
    virtual void drawPolyline(std::span<const Point>);
    virtual void drawRectangle(const Rect&);
    virtual void drawRoundedRectangle(const Rect&, Size corner); // the corner's ellipse has this width and height
    virtual void drawEllipse(const Rect&);
    virtual void fillRectangle(const Rect&, const Brush&);

    // Fills, then draws the outline; a null pen or brush leaves that out.
    virtual void drawPath(const Path&, const Pen*, const Brush*) = 0;

    // The target is mirrored by a negative width or height.
    virtual void drawBitmap(const Bitmap&, const Rect& source, const Rect& target, Smooth) = 0;
    // Draws a whole bitmap again, of which it gets everything but the pixels. Returns false if it needs them.
    virtual bool drawKnownBitmap(const Bitmap&, const Rect& /*target*/, Smooth) { return false; }
    // Draws a picture file with so many pixels if the document can hold it as it is. Otherwise it returns false. The
    // transform maps the unit square of the stored picture to that of the shown one, downwards.
    virtual bool drawFile(
        std::span<const std::byte> /*file*/, Size, const Transform& /*upright*/, const Rect& /*target*/)
    {
        return false;
    }

    // The reference point is on the upper edge of the text's cell. The clip rectangle has logical units.
    virtual void drawGlyphs(Point, const GlyphRun&, const Rect* clip) = 0;
    // Draws one line in visual order, shaped the same way as Font measures it.
    virtual void drawText(Point, std::u16string_view, const Rect* clip = nullptr);

protected:
    Path& startPath(); // returns an empty path that is valid until the next call; it keeps its capacity

    DrawingState m_state;

private:
    struct Edges {
        double left;
        double top;
        double right;
        double bottom;
    };
    Edges findEdges(const Rect&, bool outlined) const;
    void drawLine(std::span<const PathPoint>);

    SurfaceInfo m_info;
    std::vector<DrawingState> m_saved; // entries beyond the count are kept for the capacity of their clips
    std::size_t m_savedCount = 0;
    Path m_path;
};

// Draws a short notice in the selected font, centred in a rectangle and wrapped between words. Returns its height.
std::int32_t drawWrappedText(Surface&, const Rect&, std::u16string_view);

// Returns a surface that only measures text and draws nothing.
std::unique_ptr<Surface> createInformation(const SurfaceInfo&);
// Measures as every printed page does, regardless of the installed printers.
std::unique_ptr<Surface> createPrinterInformation();
// Draws into the bitmap, which must outlive the surface and loses its opacity.
std::unique_ptr<Surface> createBitmapSurface(Bitmap&);

} // namespace plat

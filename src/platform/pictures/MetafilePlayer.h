#pragma once

#include "platform/drawing/Surface.h"
#include "platform/pictures/Metafile.h"

namespace plat {

enum class MapMode : std::uint32_t {
    pixels = 1,
    tenthsOfMillimetre = 2,
    hundredthsOfMillimetre = 3,
    hundredthsOfInch = 4,
    thousandthsOfInch = 5,
    twips = 6,
    isotropic = 7,
    anisotropic = 8,
};

// Bits of a text alignment.
namespace align {
inline constexpr std::uint32_t updatePosition = 1;
inline constexpr std::uint32_t right = 2;
inline constexpr std::uint32_t centre = 6;
inline constexpr std::uint32_t bottom = 8;
inline constexpr std::uint32_t baseline = 24;
} // namespace align

// Bits of the options of a text record.
namespace textOption {
inline constexpr std::uint32_t opaque = 0x2;
inline constexpr std::uint32_t clipped = 0x4;
inline constexpr std::uint32_t glyphNumbers = 0x10;
inline constexpr std::uint32_t noRectangle = 0x100;
inline constexpr std::uint32_t narrow = 0x200; // only in the short text record
inline constexpr std::uint32_t verticalSteps = 0x2000;
} // namespace textOption

// How a bitmap or brush is combined with the background. Other numbers count as `copy`.
enum class RasterOperation : std::uint32_t {
    copy = 0x00CC0020,
    copyInverted = 0x00330008,
    bitsAnd = 0x008800C6,
    bitsOr = 0x00EE0086,
    bitsXor = 0x00660046,
    brush = 0x00F00021,
    brushAnd = 0x00A000C9,
    brushOr = 0x00FA0089,
    brushXor = 0x005A0049,
    black = 0x00000042,
    white = 0x00FF0062,
    invert = 0x00550009,
    leave = 0x00AA0029,
};

enum class Paint : std::uint8_t { outline, fill, both };
enum class ArcKind : std::uint8_t { open, chord, pie };
enum class RegionMode : std::uint32_t { both = 1, either = 2, one = 3, without = 4, replace = 5 };

struct MetafileText {
    PathPoint position;
    std::uint32_t options = 0;
    MetafileRect rectangle;
    std::u16string_view text;
    std::span<const double> advances; // of each code unit; empty: the font's own
    std::span<const double> rises; // upwards; empty: none
};

using MetafileRegion = std::vector<MetafileRect>;
using MetafileObject = std::variant<std::monostate, Pen, Brush, FontDescription, MetafileRegion>;

// The state that records can change, save and restore.
struct MetafileState {
    Transform world;
    MapMode mapMode = MapMode::pixels;
    PathPoint windowOrigin;
    PathPoint windowExtent {1, 1};
    PathPoint viewportOrigin;
    PathPoint viewportExtent {1, 1};

    Pen pen;
    Brush brush;
    FontDescription font;
    std::uint32_t textAlign = 0;
    Colour textColour = 0;
    bool opaque = true;
    Colour background = 0x00FFFFFF;
    std::uint32_t mix = 13; // 1 to 16; 13 overwrites the background
    bool winding = false;
    bool clockwiseArcs = false;
    Smooth smooth = Smooth::no;
    PathPoint position;
    Region baseClip; // the visible area when the metafile sets no clip
};

// Draws the records of both kinds of metafiles, which use logical units. The player maps the points itself, so the
// surface works in device units during playback and is restored afterwards.
class MetafilePlayer {
public:
    // `frame` is the part of the metafile, in its device units, that fills the target. `unitsPerInch` matters only for
    // map modes with physical units.
    MetafilePlayer(Surface&, const MetafileRect& frame, const Rect& target, PathPoint unitsPerInch = {96, 96});
    ~MetafilePlayer();
    MetafilePlayer(const MetafilePlayer&) = delete;
    MetafilePlayer& operator=(const MetafilePlayer&) = delete;

    MetafileState state;
    void save();
    void restore(std::int32_t which); // counted from the start, or backwards when negative

    void setObject(std::size_t index, MetafileObject); // `monostate` deletes
    const MetafileObject* getObject(std::size_t index) const;
    std::size_t findFreeObject() const;
    void select(const MetafileObject&);

    // Figures are added to the path while one is being collected; otherwise they are drawn at once.
    void draw(const Path&, Paint);
    void drawRectangle(const MetafileRect&, PathPoint corner = {}); // the corner's ellipse has this width and height
    void drawEllipse(const MetafileRect& box) { drawRectangle(box, {box.right - box.left, box.bottom - box.top}); }
    void drawArc(const MetafileRect& ellipse, PathPoint from, PathPoint to, ArcKind); // on the rays to the points

    // These continue from the current position and update it.
    void moveTo(PathPoint);
    void lineTo(std::span<const PathPoint>);
    void curveTo(std::span<const PathPoint>); // two controls and an end each
    void arcTo(const MetafileRect& ellipse, PathPoint from, PathPoint to);
    void arcTo(PathPoint centre, double radius, double start, double sweep); // degrees, counter-clockwise

    void beginPath();
    void closeFigure();
    void endPath() { m_collecting = false; }
    void drawCollectedPath(Paint);
    void clipToCollectedPath(RegionMode);

    void fill(const MetafileRect&, const Brush&);
    void fill(const MetafileRegion&, const Brush&);
    void blend(const MetafileRect&, RasterOperation); // fills with the brush, black or white, or inverts
    void drawBitmap(const Bitmap&, const Rect& source, const MetafileRect& target, RasterOperation);
    void drawText(const MetafileText&);

    void clip(const MetafileRegion&, RegionMode);
    void moveClip(PathPoint by);
    void keepClip() { state.baseClip = m_surface.getClip(); } // later changes of the region can't widen it

private:
    Transform getEdgeTransform() const; // maps the edges between pixels
    Transform getPointTransform() const; // maps the centres of pixels
    Transform getBoxTransform(const MetafileRect&) const; // maps the unit square to the figure in the box
    Rect toDevice(const MetafileRect&) const;
    Pen getDevicePen() const;
    std::shared_ptr<Font> findDeviceFont() const;
    PathPoint alignText(PathPoint position, const FontMetrics&, double width, const Transform& turn);

    void drawDevicePath(const Path&, Paint);
    void addFigure(const Path& devicePath, Paint);
    void continueFigure(const Path& devicePath, PathPoint end);
    void continueWithArc(const Path& devicePath);
    Path arcOf(const MetafileRect& ellipse, PathPoint from, PathPoint to) const;
    double getArcDirection() const; // of counter-clockwise arcs: 1 or -1
    void clip(const Path& devicePath);
    Path outlineOf(const MetafileRegion&) const;
    bool setMix(Colour&);

    Surface& m_surface;
    Transform m_toDevice;
    PathPoint m_unitsPerInch;
    std::vector<MetafileState> m_saved;
    std::vector<MetafileObject> m_objects;
    Path m_path; // in device units, because the mapping may change while it is collected
    bool m_collecting = false;
    bool m_figureIsOpen = false;
};

// Returns true for letters that join, stack or run from right to left; recorded advances would tear them apart.
bool needsShaping(std::u16string_view text);
// Adds a glyph's outline. `baseline` is its origin before the line is rotated.
void addGlyph(Path&, const Font&, GlyphNumber, PathPoint baseline, const Transform& turn);

} // namespace plat

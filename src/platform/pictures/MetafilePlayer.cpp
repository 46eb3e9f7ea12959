/*
 * Plays the drawing calls of a metafile onto a Surface. Calls arrive in the picture's logical
 * units; each figure becomes a path or rectangle in device units, going through the world
 * transform, the page mapping and the fit to the target, and the surface's own mapping stays at
 * identity meanwhile. Between beginPath and the call that uses the path up, figures gather in
 * m_path instead of being drawn. The pen, brush, font, mapping and current position live in state,
 * whose saved copies must stay in step with the surface's own stack of saves. Drawing that changes
 * the surface's mix puts it back to replace, because the next call relies on that.
 */
#include "platform/pictures/MetafilePlayer.h"

#include "platform/drawing/ScriptText.h"
#include "platform/files/Text.h"

#include <numbers>
#include <numeric>

namespace plat {

static constexpr double pi = std::numbers::pi;
static constexpr Colour white = 0x00FFFFFF;

// Far outside every page, and still a number that drawing can take.
static double limit(double coordinate)
{
    constexpr double farthest = 2'000'000;
    // NaN is tested first because std::clamp would hand it through unchanged.
    return std::isnan(coordinate) ? 0 : std::clamp(coordinate, -farthest, farthest);
}

// The limit comes before the rounding: lround and the cast have no dependable result for NaN or
// for numbers outside the integer's range.
static std::int32_t roundToUnit(double coordinate) { return static_cast<std::int32_t>(std::lround(limit(coordinate))); }

static PathPoint limit(PathPoint point) { return {limit(point.x), limit(point.y)}; }

// Works on its own copy, so callers such as curveTo can still read the logical points of the path
// they passed.
static Path transformed(Path path, const Transform& transform)
{
    for (PathPoint& point : path.points)
        point = limit(transform.apply(point));
    return path;
}

enum class Join : bool { no, yes };

// Joined, the other path's first point ends a line.
static void append(Path& path, const Path& other, Join join)
{
    const std::size_t first = path.steps.size();
    path.steps.insert(path.steps.end(), other.steps.begin(), other.steps.end());
    path.points.insert(path.points.end(), other.points.begin(), other.points.end());
    // Only the first step is changed; later moves in the other path still begin figures of their
    // own. A move and a line both own one point, so the points need no change. The size test
    // covers an empty other path.
    if (join == Join::yes && first < path.steps.size() && path.steps[first] == Path::Step::move)
        path.steps[first] = Path::Step::line;
}

static bool isUpright(const Transform& transform)
{
    constexpr double nothing = 1e-9;
    return std::abs(transform.xy) < nothing && std::abs(transform.yx) < nothing;
}

// Whether a square of 1 stays at least a pixel thick and within reach.
static bool keepsShapes(const Transform& transform)
{
    // The area divided by the longer side is the thickness across that side, so the area must be
    // at least the longest side. A box of 100 by 0.5 has the area 50 and fails; 100 by 2 has 200
    // and passes.
    const double longest = std::max(std::hypot(transform.xx, transform.xy), std::hypot(transform.yx, transform.yy));
    const double area = std::abs(transform.xx * transform.yy - transform.xy * transform.yx);
    auto isNear = [&](PathPoint corner) {
        const PathPoint place = transform.apply(corner);
        // A corner that limit would move is out of reach. NaN fails here too, since it equals
        // nothing.
        return place == limit(place);
    };
    return area > 0 && area >= longest && isNear({0, 0}) && isNear({1, 0}) && isNear({0, 1}) && isNear({1, 1});
}

// Takes the surface over until the destructor runs; the surface must outlive the player.
MetafilePlayer::MetafilePlayer(Surface& surface, const MetafileRect& frame, const Rect& target, PathPoint unitsPerInch)
    : m_surface(surface)
    , m_unitsPerInch(unitsPerInch)
{
    // A frame without width or height keeps the scale 1 in that direction, which avoids a division
    // by zero. For a frame from 100 to 300 and a target from 50 to 150 the scale is 0.5 and the
    // shift 50 - 100 * 0.5 = 0, so 100 lands on 50.
    const double width = frame.right - frame.left;
    const double height = frame.bottom - frame.top;
    Transform fit;
    fit.xx = width != 0 ? target.width() / width : 1;
    fit.yy = height != 0 ? target.height() / height : 1;
    fit.dx = target.left - frame.left * fit.xx;
    fit.dy = target.top - frame.top * fit.yy;
    // The caller's mapping is folded in here, before the lines below reset it on the surface. From
    // then on the player hands over finished device coordinates, and a mapping left in place would
    // be applied twice.
    m_toDevice = fit.then(surface.getDeviceTransform());

    surface.save();
    surface.setTransform({});
    surface.setWindowOrigin({});
    surface.setViewportOrigin({});
    surface.setExtents({1, 1}, {1, 1});
    // The clip the caller had set. Replacing the clip during playing goes back to this one, so a
    // picture can't draw beyond it.
    state.baseClip = surface.getClip();
}

// Undoes whatever saves the picture left open and then the constructor's own, in that order,
// because the surface's saves are nested.
MetafilePlayer::~MetafilePlayer()
{
    restore(1);
    m_surface.restore();
}

void MetafilePlayer::save()
{
    constexpr std::size_t deepest = 1000;
    // Beyond the limit neither stack grows, so the two keep the same depth.
    if (m_saved.size() == deepest)
        return;
    m_saved.push_back(state);
    m_surface.save();
}

// A positive number names a saved level counted from 1 at the oldest; a negative one counts back
// from the newest. With three levels, -1 gives index 2, the latest, and 1 gives index 0, which
// unwinds everything. Zero and levels that don't exist are ignored.
void MetafilePlayer::restore(std::int32_t which)
{
    auto depth = static_cast<std::int64_t>(m_saved.size());
    const std::int64_t wanted = which < 0 ? depth + which : which - 1;
    if (wanted < 0 || wanted >= depth)
        return;
    state = std::move(m_saved[static_cast<std::size_t>(wanted)]);
    m_saved.resize(static_cast<std::size_t>(wanted));
    // The surface has no jump to a level, so it is restored once for each level dropped: from
    // depth 3 to index 0 that is three times.
    for (; depth > wanted; --depth)
        m_surface.restore();
}

// --- Objects

void MetafilePlayer::setObject(std::size_t index, MetafileObject object)
{
    // Keeps a wild index in a record from growing the table without end; the highest index taken
    // is 0xFFFF.
    constexpr std::size_t most = 0x10000;
    if (index >= most)
        return;
    if (index >= m_objects.size())
        m_objects.resize(index + 1);
    m_objects[index] = std::move(object);
}

// Null for an index past the table. Don't hold the pointer across setObject, which may move the
// objects when the table grows.
const MetafileObject* MetafilePlayer::getObject(std::size_t index) const
{
    return index < m_objects.size() ? &m_objects[index] : nullptr;
}

std::size_t MetafilePlayer::findFreeObject() const
{
    auto isFree = [](const MetafileObject& object) { return std::holds_alternative<std::monostate>(object); };
    // When no slot is free this is the size of the table, an index at which setObject adds a new
    // slot.
    return static_cast<std::size_t>(std::ranges::find_if(m_objects, isFree) - m_objects.begin());
}

// The state gets a copy, so a later change to the object's slot doesn't affect what is selected. A
// region isn't kept in the state but becomes the surface's clip at once, under the mapping of this
// moment. An empty slot changes nothing.
void MetafilePlayer::select(const MetafileObject& object)
{
    if (const Pen* pen = std::get_if<Pen>(&object))
        state.pen = *pen;
    else if (const Brush* brush = std::get_if<Brush>(&object))
        state.brush = *brush;
    else if (const FontDescription* font = std::get_if<FontDescription>(&object))
        state.font = *font;
    else if (const MetafileRegion* region = std::get_if<MetafileRegion>(&object))
        clip(*region, RegionMode::replace);
}

// --- Mapping

Transform MetafilePlayer::getEdgeTransform() const
{
    PathPoint scale {1, 1};
    auto byLength = [&](double unitsPerInch) {
        // The modes of fixed length count upwards while device units count downwards, hence the
        // minus. At 96 units per inch, 2540 hundredths of a millimetre become 96 units across, or
        // 96 units up.
        scale = {m_unitsPerInch.x / unitsPerInch, -m_unitsPerInch.y / unitsPerInch}; // upwards
    };
    switch (state.mapMode) {
    case MapMode::pixels:
        break;
    case MapMode::tenthsOfMillimetre:
        byLength(254);
        break;
    case MapMode::hundredthsOfMillimetre:
        byLength(2540);
        break;
    case MapMode::hundredthsOfInch:
        byLength(100);
        break;
    case MapMode::thousandthsOfInch:
        byLength(1000);
        break;
    case MapMode::twips:
        byLength(1440);
        break;
    case MapMode::isotropic:
    case MapMode::anisotropic:
        scale = {state.viewportExtent.x / state.windowExtent.x, state.viewportExtent.y / state.windowExtent.y};
        // Both directions take the smaller scale but keep their own signs, so 2 and -3 become 2
        // and -2: the shape is preserved and so is any mirroring.
        if (state.mapMode == MapMode::isotropic) {
            const double smaller = std::min(std::abs(scale.x), std::abs(scale.y));
            scale = {std::copysign(smaller, scale.x), std::copysign(smaller, scale.y)};
        }
        break;
    }
    // The window origin lands on the viewport origin: the origin is scaled first and then
    // subtracted. This holds in every mode, the pixel mode included.
    const Transform page {.xx = scale.x,
        .yy = scale.y,
        .dx = state.viewportOrigin.x - state.windowOrigin.x * scale.x,
        .dy = state.viewportOrigin.y - state.windowOrigin.y * scale.y};
    // The order matters: world units to page units, page units to the picture's pixels, and those
    // to the target.
    return state.world.then(page).then(m_toDevice);
}

// Points name pixels, and a pixel's middle stays its middle however much the picture grows or shrinks.
Transform MetafilePlayer::getPointTransform() const
{
    Transform result = getEdgeTransform();
    // Enlarged three times, the picture's pixel 0 covers device pixels 0 to 2, and (3 - 1) / 2
    // moves the point to 1, the middle one. At the scale 1 nothing moves.
    result.dx += (m_toDevice.xx + m_toDevice.yx - 1) / 2;
    result.dy += (m_toDevice.xy + m_toDevice.yy - 1) / 2;
    return result;
}

// Sorts the edges, so the result tells nothing about mirroring; drawBitmap puts that back by
// itself. Meant for upright mappings: under a turned one the two corners don't enclose the figure.
Rect MetafilePlayer::toDevice(const MetafileRect& rect) const
{
    const Transform edges = getEdgeTransform();
    const PathPoint first = edges.apply({rect.left, rect.top});
    const PathPoint second = edges.apply({rect.right, rect.bottom});
    Rect result {roundToUnit(std::min(first.x, second.x)), roundToUnit(std::min(first.y, second.y)),
        roundToUnit(std::max(first.x, second.x)), roundToUnit(std::max(first.y, second.y))};
    // What is thin stays visible.
    if (first.x != second.x)
        result.right = std::max(result.right, result.left + 1);
    // Edges at 2.2 and 2.4 both round to 2; the far one is moved to 3. Only a rectangle with no
    // extent at all stays empty.
    if (first.y != second.y)
        result.bottom = std::max(result.bottom, result.top + 1);
    return result;
}

// Maps the unit square onto the box, so that rectangles, ellipses and arcs share the same rounding
// to pixels.
Transform MetafilePlayer::getBoxTransform(const MetafileRect& box) const
{
    const Transform unit {.xx = box.right - box.left, .yy = box.bottom - box.top, .dx = box.left, .dy = box.top};
    Transform result = unit.then(getEdgeTransform());
    // A turned box can't be fitted to whole pixels. The half pixel takes edge coordinates to path
    // coordinates, where whole numbers are the middles of pixels.
    if (!isUpright(result)) {
        result.dx -= 0.5;
        result.dy -= 0.5;
        return result;
    }
    // An outline runs through the middles of the box's last pixels; without one the figure fills the box.
    const Rect device = toDevice(box);
    // For device edges 10 and 20, an outline runs from 10 to 19, the middles of the first and last
    // pixel. Without a pen the path runs from 9.5 to 19.5, the outer edges of the same pixels.
    const bool hasOutline = state.pen.style != PenStyle::none;
    const double width = std::max(device.width() - hasOutline, 0);
    const double height = std::max(device.height() - hasOutline, 0);
    const double before = hasOutline ? 0 : 0.5;
    // A mirrored box gets a negative scale and begins at its far side, so it covers the same
    // pixels while arcs inside it are still mirrored.
    return {.xx = std::copysign(width, result.xx),
        .yy = std::copysign(height, result.yy),
        .dx = device.left - before + (std::signbit(result.xx) ? width : 0),
        .dy = device.top - before + (std::signbit(result.yy) ? height : 0)};
}

Pen MetafilePlayer::getDevicePen() const
{
    const Transform edges = getEdgeTransform();
    // A pen has one width for both directions, so it gets the geometric mean of the scales: with 2
    // across and 8 down the factor is 4, and a width of 3 becomes 12.
    const double scale = std::sqrt(std::abs(edges.xx * edges.yy - edges.xy * edges.yx));
    Pen pen = state.pen;
    pen.width = roundToUnit(pen.width * scale);
    return pen;
}

// --- Figures

// False when nothing is to be drawn. Some ways of mixing are a colour of their own.
bool MetafilePlayer::setMix(Colour& colour)
{
    constexpr std::uint32_t black = 1, invertedCopy = 4, invert = 6, exclusive = 7, both = 9, leave = 11, either = 15,
                            whiteAlways = 16;
    switch (state.mix) {
    case black:
        colour = 0;
        break;
    case invertedCopy:
        colour ^= white;
        break;
    case invert:
        // The difference from white is the inverse of what is there, whatever colour the pen or
        // brush had.
        colour = white;
        m_surface.setMix(Mix::difference);
        return true;
    case exclusive:
        m_surface.setMix(Mix::difference);
        return true;
    case both:
        m_surface.setMix(Mix::darken);
        return true;
    case leave:
        // The surface's mix hasn't been touched at this point, so the caller can return without
        // resetting it.
        return false;
    case either:
        m_surface.setMix(Mix::lighten);
        return true;
    case whiteAlways:
        colour = white;
        break;
    default:
        break;
    }
    m_surface.setMix(Mix::replace);
    return true;
}

// Expects device coordinates and draws at once, even while a path is being collected. Pen and
// brush are copies because setMix may change their colours. Both calls choose the same mix, since
// it depends on the state alone.
void MetafilePlayer::drawDevicePath(const Path& path, Paint paint)
{
    Pen pen = getDevicePen();
    Brush brush = state.brush;
    if (!setMix(pen.colour) || !setMix(brush.colour))
        return;
    m_surface.setBackground(state.opaque, state.background);
    m_surface.drawPath(path, paint != Paint::fill && pen.style != PenStyle::none ? &pen : nullptr,
        paint != Paint::outline && brush.style != BrushStyle::hollow ? &brush : nullptr);
    m_surface.setMix(Mix::replace);
}

// Collected figures are stored in device units, so a later change of the mapping doesn't move
// them. The paint is dropped then; the call that draws the whole path decides it.
void MetafilePlayer::addFigure(const Path& path, Paint paint)
{
    if (!m_collecting)
        return drawDevicePath(path, paint);
    append(m_path, path, Join::no);
    // A complete figure isn't extended: the next line starts with a move of its own.
    m_figureIsOpen = false;
}

void MetafilePlayer::draw(const Path& path, Paint paint)
{
    Path device = transformed(path, getPointTransform());
    device.winding = state.winding;
    addFigure(device, paint);
}

void MetafilePlayer::drawRectangle(const MetafileRect& box, PathPoint corner)
{
    Path path;
    const PathPoint size {std::abs(box.right - box.left), std::abs(box.bottom - box.top)};
    if (corner.x != 0 && corner.y != 0 && size.x > 0 && size.y > 0) {
        // The corner is the full size of the rounding ellipse, in logical units, while the path
        // lives in the unit square. A corner of 20 in a box of 100 gives the radius 0.1; the cap
        // at 1 limits it to 0.5, where opposite curves meet.
        const PathPoint radius {
            std::min(std::abs(corner.x) / size.x, 1.0) / 2, std::min(std::abs(corner.y) / size.y, 1.0) / 2};
        path.addRoundedRectangle(0, 0, 1, 1, radius);
    } else {
        path.addRectangle(0, 0, 1, 1);
    }
    addFigure(transformed(path, getBoxTransform(box)), Paint::both);
}

// The sign that makes angles run anticlockwise on the surface. With y pointing down, growing
// angles turn clockwise, hence -1; a mapping that mirrors the picture reverses this.
double MetafilePlayer::getArcDirection() const
{
    const Transform edges = getEdgeTransform();
    const bool turnedOver = edges.xx * edges.yy - edges.xy * edges.yx < 0;
    return turnedOver ? 1 : -1;
}

// The arc is in the unit square that represents the box.
Path MetafilePlayer::arcOf(const MetafileRect& box, PathPoint from, PathPoint to) const
{
    auto angleOf = [&](PathPoint point) {
        // Weighting x by the height and y by the width turns the ellipse into a circle. In a box
        // of 200 by 100, the corner (200, 100) gives 20000 for both and so 45 degrees. The signs
        // below account for a box given backwards, since the unit square is mirrored with it.
        const double x = (2 * point.x - box.left - box.right) * std::abs(box.bottom - box.top);
        const double y = (2 * point.y - box.top - box.bottom) * std::abs(box.right - box.left);
        return std::atan2(std::copysign(1, box.bottom - box.top) * y, std::copysign(1, box.right - box.left) * x);
    };
    const double start = angleOf(from);
    double end = angleOf(to);
    const double direction = state.clockwiseArcs ? -getArcDirection() : getArcDirection();
    // The end must lie ahead of the start in the drawing direction. From 0 to a quarter turn with
    // direction -1, the end becomes minus three quarters. Equal angles give the whole ellipse.
    if ((end - start) * direction <= 0)
        end += 2 * pi * direction;
    Path path;
    path.addArc({0.5, 0.5}, {0.5, 0.5}, start, end);
    return path;
}

void MetafilePlayer::drawArc(const MetafileRect& box, PathPoint from, PathPoint to, ArcKind kind)
{
    Path path = arcOf(box, from, to);
    if (kind == ArcKind::pie)
        path.lineTo({0.5, 0.5});
    // Closing joins the ends directly, which makes a chord; a pie has already gone through the
    // centre.
    if (kind != ArcKind::open)
        path.close();
    addFigure(transformed(path, getBoxTransform(box)), kind == ArcKind::open ? Paint::outline : Paint::both);
}

// The path is in device units but the end is in logical ones, because the current position must
// follow later changes of the mapping.
void MetafilePlayer::continueFigure(const Path& path, PathPoint end)
{
    // Read before the position is overwritten on the next line.
    const PathPoint start = limit(getPointTransform().apply(state.position));
    state.position = end;
    if (!m_collecting) {
        Path figure;
        figure.moveTo(start);
        append(figure, path, Join::yes);
        return drawDevicePath(figure, Paint::outline);
    }
    // Only the first piece writes a move. Later pieces join it, so that closing or filling sees
    // one figure instead of loose segments.
    if (!m_figureIsOpen)
        m_path.moveTo(start);
    append(m_path, path, Join::yes);
    m_figureIsOpen = true;
}

void MetafilePlayer::moveTo(PathPoint position)
{
    state.position = position;
    m_figureIsOpen = false;
}

void MetafilePlayer::lineTo(std::span<const PathPoint> points)
{
    if (points.empty())
        return;
    Path path;
    for (const PathPoint point : points)
        path.lineTo(point);
    continueFigure(transformed(path, getPointTransform()), points.back());
}

void MetafilePlayer::curveTo(std::span<const PathPoint> points)
{
    Path path;
    // Each curve takes two control points and an end; leftover points are ignored, so 7 points
    // give two curves. Adding to i avoids the wrap of an unsigned size minus 3.
    for (std::size_t i = 0; i + 3 <= points.size(); i += 3)
        path.curveTo(points[i], points[i + 1], points[i + 2]);
    if (!path.isEmpty())
        continueFigure(transformed(path, getPointTransform()), path.points.back());
}

void MetafilePlayer::continueWithArc(const Path& path)
{
    // An arc's end is known only after its mapping to the device, so it is taken back to logical
    // units for the current position.
    if (!path.isEmpty())
        continueFigure(path, getPointTransform().inverse().apply(path.points.back()));
}

void MetafilePlayer::arcTo(const MetafileRect& box, PathPoint from, PathPoint to)
{
    continueWithArc(transformed(arcOf(box, from, to), getBoxTransform(box)));
}

void MetafilePlayer::arcTo(PathPoint centre, double radius, double start, double sweep)
{
    // Angles come in degrees and count anticlockwise.
    const double direction = getArcDirection() * pi / 180;
    start = std::fmod(start, 360);
    sweep = std::clamp(sweep, -360.0, 360.0);
    // Tested after the lines above because fmod turns an infinite start into NaN, and clamp lets
    // NaN through.
    if (std::isnan(start) || std::isnan(sweep))
        return;
    Path path;
    path.addArc(centre, {radius, radius}, start * direction, (start + sweep) * direction);
    continueWithArc(transformed(path, getPointTransform()));
}

// --- Paths

void MetafilePlayer::beginPath()
{
    // Whatever was collected before and not used is dropped.
    m_path = {};
    m_collecting = true;
    m_figureIsOpen = false;
}

void MetafilePlayer::closeFigure()
{
    if (m_collecting && m_figureIsOpen)
        m_path.close();
    m_figureIsOpen = false;
}

void MetafilePlayer::drawCollectedPath(Paint paint)
{
    endPath();
    // The path is used up, so a second call finds it empty. The winding rule is the one in force
    // now, not the one in force while the figures were added.
    Path path = std::exchange(m_path, {});
    path.winding = state.winding;
    drawDevicePath(path, paint);
}

// --- Clipping

// Each path that limits what is visible costs time with everything drawn after it; no real picture has many.
void MetafilePlayer::clip(const Path& path)
{
    constexpr std::size_t mostOutlines = 50;
    // At the limit a further path is passed over and the clip stays as it is. Single upright
    // rectangles don't come through here.
    if (m_surface.getClip().outlines.size() < mostOutlines)
        m_surface.intersectClip(path);
}

Path MetafilePlayer::outlineOf(const MetafileRegion& region) const
{
    Path path;
    for (const MetafileRect& rect : region)
        path.addRectangle(rect.left, rect.top, rect.right, rect.bottom);
    Transform edges = getEdgeTransform();
    edges.dx -= 0.5; // An edge lies half a pixel before the pixel's middle.
    edges.dy -= 0.5;
    return transformed(path, edges);
}

// A path around everything that is visible, so that another one can be cut out of it.
static Path surroundings(const Surface& surface)
{
    const Rect bounds = surface.getClipBounds();
    Path path;
    // The margin of 1 keeps the outer border clear of the visible pixels.
    path.addRectangle(bounds.left - 1.0, bounds.top - 1.0, bounds.right + 1.0, bounds.bottom + 1.0);
    return path;
}

void MetafilePlayer::clip(const MetafileRegion& region, RegionMode mode)
{
    switch (mode) {
    case RegionMode::replace:
        // Going back to the base comes first, because the surface can only narrow its clip. An
        // empty region therefore removes the picture's own clip.
        m_surface.setClip(state.baseClip);
        if (region.empty())
            return;
        [[fallthrough]];
    case RegionMode::both:
        // One upright rectangle stays a rectangle with whole pixels, rounded just as fill rounds
        // it, so a clip and an area of the same size match.
        if (region.size() == 1 && isUpright(getEdgeTransform()))
            return m_surface.intersectClip(toDevice(region[0]));
        {
            Path path = outlineOf(region);
            // With winding, a spot covered by two rectangles of the region still counts as inside.
            path.winding = true;
            return clip(path);
        }
    case RegionMode::without:
        // Each rectangle is cut out in a step of its own, so overlapping ones can't influence each
        // other.
        for (const MetafileRect& rect : region) {
            Path path = surroundings(m_surface);
            append(path, outlineOf({rect}), Join::no);
            clip(path);
        }
        return;
    case RegionMode::either: // These would show more than before; leaving it is the safer half.
    case RegionMode::one:
        return;
    }
}

void MetafilePlayer::moveClip(PathPoint by)
{
    // The argument is a distance, so only the scaling and turning parts apply, never the shift. At
    // a scale of 2, a move by 10 becomes 20.
    const Transform edges = getEdgeTransform();
    const PathPoint moved {limit(by.x * edges.xx + by.y * edges.yx), limit(by.x * edges.xy + by.y * edges.yy)};
    Region region = m_surface.getClip();
    for (Rect& rect : region.rectangles) {
        rect = {rect.left + roundToUnit(moved.x), rect.top + roundToUnit(moved.y), rect.right + roundToUnit(moved.x),
            rect.bottom + roundToUnit(moved.y)};
    }
    // Outlines are shared and constant, and a saved clip may hold the same ones; moved copies
    // replace them.
    for (std::shared_ptr<const Path>& outline : region.outlines)
        outline = std::make_shared<Path>(transformed(*outline, {.dx = moved.x, .dy = moved.y}));
    m_surface.setClip(region);
}

void MetafilePlayer::clipToCollectedPath(RegionMode mode)
{
    endPath();
    // Taken out whatever the mode, so the modes that change nothing still use the path up.
    Path path = std::exchange(m_path, {});
    path.winding = state.winding;
    if (mode == RegionMode::replace)
        m_surface.setClip(state.baseClip);
    if (mode == RegionMode::without) {
        Path outside = surroundings(m_surface);
        // Only steps and points are appended; the winding rule set on the collected path doesn't
        // carry over to the outer one.
        append(outside, path, Join::no);
        clip(outside);
    } else if (mode == RegionMode::both || mode == RegionMode::replace) {
        clip(path);
    }
}

// --- Areas and bitmaps

void MetafilePlayer::fill(const MetafileRect& rect, const Brush& brush)
{
    m_surface.setBackground(state.opaque, state.background);
    if (isUpright(getEdgeTransform()))
        m_surface.fillRectangle(toDevice(rect), brush);
    else
        m_surface.drawPath(outlineOf({rect}), nullptr, &brush);
}

void MetafilePlayer::fill(const MetafileRegion& region, const Brush& brush)
{
    for (const MetafileRect& rect : region)
        fill(rect, brush);
}

void MetafilePlayer::blend(const MetafileRect& rect, RasterOperation operation)
{
    Brush brush = state.brush;
    switch (operation) {
    case RasterOperation::leave:
        return;
    case RasterOperation::black:
        brush = {.colour = 0};
        break;
    case RasterOperation::white:
        brush = {.colour = white};
        break;
    case RasterOperation::invert:
        brush = {.colour = white};
        m_surface.setMix(Mix::difference);
        break;
    case RasterOperation::brushXor:
        m_surface.setMix(Mix::difference);
        break;
    case RasterOperation::brushAnd:
        m_surface.setMix(Mix::darken);
        break;
    case RasterOperation::brushOr:
        m_surface.setMix(Mix::lighten);
        break;
    default:
        break;
    }
    // Tested after the switch, so black, white and inversion are painted even when the selected
    // brush is hollow.
    if (brush.style != BrushStyle::hollow)
        fill(rect, brush);
    m_surface.setMix(Mix::replace);
}

static Bitmap inverted(Bitmap bitmap)
{
    bitmap.pixelsChanged();
    // The highest byte of white is zero, so only the colour bits flip: 0x00102030 becomes
    // 0x00EFDFCF.
    for (std::uint32_t& pixel : bitmap.pixels)
        pixel ^= white;
    return bitmap;
}

void MetafilePlayer::drawBitmap(
    const Bitmap& bitmap, const Rect& source, const MetafileRect& target, RasterOperation operation)
{
    const Rect part {std::max(source.left, 0), std::max(source.top, 0), std::min(source.right, bitmap.width),
        std::min(source.bottom, bitmap.height)};
    if (part.isEmpty() || operation == RasterOperation::leave)
        return;
    // Copying with inverted colours needs no mix of its own: the pixels are inverted and then
    // copied plainly, so this calls itself just once.
    if (operation == RasterOperation::copyInverted)
        return drawBitmap(inverted(bitmap), source, target, RasterOperation::copy);

    switch (operation) {
    case RasterOperation::bitsAnd:
        m_surface.setMix(Mix::darken);
        break;
    case RasterOperation::bitsOr:
        m_surface.setMix(Mix::lighten);
        break;
    case RasterOperation::bitsXor:
        m_surface.setMix(Mix::difference);
        break;
    default:
        break;
    }

    const Transform edges = getEdgeTransform();
    if (isUpright(edges)) {
        Rect device = toDevice(target);
        // toDevice has sorted the edges. Swapping them again where the target or the mapping is
        // reversed gives a negative extent, which tells the surface to mirror the bitmap.
        if ((target.right - target.left) * edges.xx < 0)
            std::swap(device.left, device.right);
        if ((target.bottom - target.top) * edges.yy < 0)
            std::swap(device.top, device.bottom);
        // Shrinking asks for smoothing whatever the state says. The extents may be negative after
        // the swaps, hence abs.
        const bool shrinks = std::abs(device.width()) < part.width() || std::abs(device.height()) < part.height();
        m_surface.drawBitmap(bitmap, part, device, shrinks ? Smooth::yes : state.smooth);
    } else {
        Transform toTarget {
            .xx = target.right - target.left, .yy = target.bottom - target.top, .dx = target.left, .dy = target.top};
        toTarget = toTarget.then(edges);
        if (keepsShapes(toTarget)) {
            // The surface maps the unit square itself, since a turned target can't be given as a
            // rectangle. The identity must be back afterwards, as every other call passes device
            // coordinates.
            m_surface.setTransform(toTarget);
            m_surface.drawBitmap(bitmap, part, {0, 0, 1, 1}, Smooth::yes);
            m_surface.setTransform({});
        }
    }
    m_surface.setMix(Mix::replace);
}

// --- Text

std::shared_ptr<Font> MetafilePlayer::findDeviceFont() const
{
    const Transform edges = getEdgeTransform();
    const double horizontal = std::hypot(edges.xx, edges.xy);
    const double vertical = std::hypot(edges.yx, edges.yy);
    auto scaled = [](std::int32_t length, double scale) {
        constexpr std::int32_t largest = 20'000; // a yard in print
        const std::int32_t result = std::clamp(roundToUnit(length * scale), -largest, largest);
        // A length that isn't zero never becomes zero, because a width of 0 has a meaning of its
        // own below.
        return result == 0 && length != 0 ? (length < 0 ? -1 : 1) : result;
    };

    FontDescription description = state.font;
    description.height = scaled(description.height, vertical);
    description.width = scaled(description.width, horizontal);
    // Tenths of a degree, anticlockwise, while the mapping's angle grows clockwise on the surface;
    // hence the subtraction. A mapping turned by 30 degrees takes 300 away, and the line below
    // brings -300 to 3300.
    if (!isUpright(edges))
        description.escapement -= static_cast<std::int32_t>(std::lround(std::atan2(edges.xy, edges.xx) * 1800 / pi));
    else if (edges.xx < 0 && edges.yy < 0)
        description.escapement += 1800;
    description.escapement = (description.escapement % 3600 + 3600) % 3600;

    std::shared_ptr<Font> font = findFont(description);
    // A picture that was stretched one way has its letters stretched too.
    constexpr double noticeable = 0.02;
    // Needs the font found above for its natural width. Stretched to double width, an average of
    // 10 becomes 20, and the font is looked up again with that.
    if (description.width == 0 && vertical > 0 && std::abs(horizontal / vertical - 1) > noticeable) {
        description.width = scaled(font->getMetrics().averageWidth, horizontal / vertical);
        font = findFont(description);
    }
    return font;
}

bool needsShaping(std::u16string_view text)
{
    constexpr char16_t firstComplex = 0x0300;
    // A quick way out for plain text, which saves splitting it into scripts.
    if (std::ranges::none_of(text, [](char16_t unit) { return unit >= firstComplex; }))
        return false;
    auto isComplex = [](const ScriptItem& item) { return getScriptProperties(item.analysis.script).complex; };
    // A surrogate is half a character and can't stand for a glyph by itself, as the recorded steps
    // would require.
    return std::ranges::any_of(text, isSurrogate) || std::ranges::any_of(itemise(text, 0, {}), isComplex);
}

void addGlyph(Path& path, const Font& font, GlyphNumber glyph, PathPoint baseline, const Transform& turn)
{
    Path outline = font.getOutline(glyph);
    // The baseline is given before the turn, so a glyph's place and its shape turn together around
    // the origin.
    for (PathPoint& point : outline.points)
        point = turn.apply({point.x + baseline.x, point.y + baseline.y});
    append(path, outline, Join::no);
}

// Characters at their recorded steps. These are rounded where they end, so that the line keeps its length.
static GlyphLine scaleSteps(const MetafileText& text, double horizontal, double vertical)
{
    GlyphLine line;
    double end = 0;
    double rise = 0;
    std::int32_t width = 0;
    for (std::size_t i = 0; i < text.text.size(); ++i) {
        line.glyphs.push_back(text.text[i]);
        if (!text.rises.empty()) {
            // The offset is stored before the rise is added: a character's rise moves the ones
            // after it, not itself.
            line.offsets.push_back({0, roundToUnit(rise * vertical)});
            rise += text.rises[i];
        }
        end += text.advances[i] * horizontal;
        // Steps of 3, 3, 3 at a scale of 1.5 end at 4.5, 9 and 13.5, rounded to 5, 9 and 14, so
        // the advances are 5, 4, 5. Rounding each step alone would give 15 instead of 14.
        line.advances.push_back(roundToUnit(end) - width);
        width = roundToUnit(end);
    }
    return line;
}

// The upper corner where a line of this width begins, by the text's alignment. Moves the position when that says so.
PathPoint MetafilePlayer::alignText(PathPoint position, const FontMetrics& metrics, double width, const Transform& turn)
{
    const Transform edges = getEdgeTransform();
    const bool usesPosition = state.textAlign & align::updatePosition;
    PathPoint start = edges.apply(usesPosition ? state.position : position);
    auto from = [&](double along, double down) {
        return PathPoint {start.x + along * turn.xx + down * turn.yx, start.y + along * turn.xy + down * turn.yy};
    };
    // The bits of centre include the one for right, so the masked value is compared as a whole;
    // baseline and bottom work the same way below.
    const std::uint32_t side = state.textAlign & align::centre;
    // Left-aligned text moves the position to its end, right-aligned text back to its beginning,
    // and centred text leaves it alone.
    if (usesPosition && side != align::centre)
        state.position = edges.inverse().apply(from(side == align::right ? -width : width, 0));

    const double before = side == align::centre ? width / 2 : side == align::right ? width : 0;
    const std::uint32_t line = state.textAlign & align::baseline;
    const double above = line == align::baseline ? metrics.ascent : line == align::bottom ? metrics.height : 0;
    // Steps back along the line and up across it. Right-aligned at (200, 50) on the baseline, with
    // a width of 80, an ascent of 12 and no turn, the corner is (120, 38).
    return from(-before, -above);
}

void MetafilePlayer::drawText(const MetafileText& text)
{
    // Comes before the test for empty text, so a record without characters can still fill its
    // rectangle.
    if (text.options & textOption::opaque)
        fill(text.rectangle, {.colour = state.background});
    if (text.text.empty())
        return;

    const std::shared_ptr<Font> font = findDeviceFont();
    // Recorded steps count only when there is one for each code unit and each unit is a glyph by
    // itself; otherwise the font shapes the line and sets the advances.
    const bool hasSteps = text.advances.size() == text.text.size() && !needsShaping(text.text);
    const Transform edges = getEdgeTransform();
    GlyphLine line;
    if (hasSteps)
        line = scaleSteps(text, std::hypot(edges.xx, edges.xy), std::hypot(edges.yx, edges.yy));
    else
        font->shapeLine(text.text, line);
    GlyphRun run = line.asRun(text.text);
    run.glyphsAreCharacters = hasSteps;

    const double angle = font->getDescription().escapement * pi / 1800;
    // The sine is negative in the y direction because y points down: an escapement of 900 runs the
    // line straight up.
    const Transform turn {std::cos(angle), -std::sin(angle), std::sin(angle), std::cos(angle)};
    const double width = std::accumulate(line.advances.begin(), line.advances.end(), 0.0);
    const PathPoint corner = alignText(text.position, font->getMetrics(), width, turn);

    // The clip, font, colour and alignment set below end with the restore and don't reach later
    // figures.
    m_surface.save();
    if (text.options & textOption::clipped)
        m_surface.intersectClip(toDevice(text.rectangle));
    m_surface.setFont(font);
    m_surface.setTextColour(state.textColour);
    // The corner already includes the alignment, so the surface must not apply one again.
    m_surface.setTextAlign(TextAlign::left);
    m_surface.setBackground(state.opaque, state.background);
    m_surface.drawGlyphs({roundToUnit(corner.x), roundToUnit(corner.y)}, run, nullptr);
    m_surface.restore();
}

} // namespace plat

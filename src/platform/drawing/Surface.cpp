/*
 * Keeps the drawing state and reduces lines, shapes and text to the calls drawPath and drawGlyphs,
 * which subclasses implement. Shapes are adjusted by fractions of a device pixel but stay in
 * logical units; getDeviceTransform() joins the world transform with the window and viewport
 * mapping and is the basis for these adjustments and for clipping. Clips are stored in device
 * units, so a later change of transform doesn't move them. The shape methods share one path
 * buffer, so each must finish drawing before the next starts a path. Wrapped text is built on top
 * from the font's measurements and the breaks of the text.
 */
#include "platform/drawing/Surface.h"

#include "platform/drawing/ScriptText.h"

namespace plat {

namespace {

// Small enough that the distance from -farAway to farAway, 2^29, still fits into 32 bits.
constexpr std::int32_t farAway = 1 << 28; // where a surface without a size ends

// Rectangles that don't meet give edges in the wrong order, such as left 20 and right 10 for 0 to
// 10 and 20 to 30. Callers therefore test isEmpty() on the result.
Rect intersection(const Rect& a, const Rect& b)
{
    return {std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right), std::min(a.bottom, b.bottom)};
}

std::int32_t toPixel(double value) { return static_cast<std::int32_t>(std::clamp(std::round(value), -1e9, 1e9)); }

PathPoint toPathPoint(Point point) { return {static_cast<double>(point.x), static_cast<double>(point.y)}; }

// A surface that only measures text and draws nothing.
class Information final : public Surface {
public:
    using Surface::Surface;

    void drawPath(const Path&, const Pen*, const Brush*) override { }
    void drawBitmap(const Bitmap&, const Rect&, const Rect&, Smooth) override { }
    void drawGlyphs(Point, const GlyphRun&, const Rect*) override { }
};

} // namespace

// This transform is applied first, then `next`; the order matters. Doubling and then moving by 5
// gives dx = 5, while moving by 5 and then doubling gives dx = 10.
Transform Transform::then(const Transform& next) const
{
    return {xx * next.xx + xy * next.yx, xx * next.xy + xy * next.yy, yx * next.xx + yy * next.yx,
        yx * next.xy + yy * next.yy, dx * next.xx + dy * next.yx + next.dx, dx * next.xy + dy * next.yy + next.dy};
}

Transform Transform::inverse() const
{
    // For xx = 2, yy = 4 and dx = 6 the determinant is 8, which gives xx = 0.5 and dx = -24 / 8 =
    // -3. So 1 goes to 8 and 8 comes back to 1.
    const double determinant = xx * yy - xy * yx;
    if (determinant == 0 || !std::isfinite(determinant))
        return {};
    return {yy / determinant, -xy / determinant, -yx / determinant, xx / determinant, (yx * dy - yy * dx) / determinant,
        (xy * dx - xx * dy) / determinant};
}

void Region::intersect(const Rect& limit)
{
    // The first limit turns "everything" into one rectangle. From then on an empty list means that
    // nothing is visible, so the flag must not be set again when all rectangles vanish below.
    if (std::exchange(unlimited, false))
        rectangles = {limit};
    for (Rect& rectangle : rectangles)
        rectangle = intersection(rectangle, limit);
    std::erase_if(rectangles, [](const Rect& rectangle) { return rectangle.isEmpty(); });
}

Surface::Surface(const SurfaceInfo& info)
    : m_info(info)
{
}
Surface::~Surface() = default;

void Surface::save()
{
    if (m_savedCount == m_saved.size())
        m_saved.emplace_back();
    // Assigning to an entry left from an earlier save reuses the memory of its vectors.
    m_saved[m_savedCount] = m_state;
    ++m_savedCount;
}

void Surface::restore()
{
    // The discarded state stays in the entry until the next save() overwrites it.
    if (m_savedCount > 0)
        std::swap(m_state, m_saved[--m_savedCount]); // needs no memory, as destructors call this
}

Path& Surface::startPath()
{
    m_path.steps.clear();
    m_path.points.clear();
    return m_path;
}

void Surface::setTransform(const Transform& world) { m_state.world = world; }
void Surface::setViewportOrigin(Point origin) { m_state.viewportOrigin = origin; }
void Surface::setWindowOrigin(Point origin) { m_state.windowOrigin = origin; }
void Surface::setExtents(Size window, Size viewport)
{
    // getDeviceTransform() divides by the window's extent, and a viewport extent of 0 would make
    // the mapping impossible to invert.
    if (window.width == 0 || window.height == 0 || viewport.width == 0 || viewport.height == 0)
        return;
    m_state.windowExtent = window;
    m_state.viewportExtent = viewport;
}

Transform Surface::getDeviceTransform() const
{
    if (m_state.windowExtent == m_state.viewportExtent) { // the usual case, which needs no scaling
        Transform moved = m_state.world;
        // Converted before subtracting, so that distant origins can't overflow an integer.
        moved.dx += static_cast<double>(m_state.viewportOrigin.x) - m_state.windowOrigin.x;
        moved.dy += static_cast<double>(m_state.viewportOrigin.y) - m_state.windowOrigin.y;
        return moved;
    }
    const double x = static_cast<double>(m_state.viewportExtent.width) / m_state.windowExtent.width;
    const double y = static_cast<double>(m_state.viewportExtent.height) / m_state.windowExtent.height;
    // The window's origin lands on the viewport's. With extents 100 and 200, window origin 10 and
    // viewport origin 5, the scale is 2 and the offset 5 - 10 * 2 = -15, so 30 goes to 45.
    return m_state.world.then({x, 0, 0, y, m_state.viewportOrigin.x - m_state.windowOrigin.x * x,
        m_state.viewportOrigin.y - m_state.windowOrigin.y * y});
}

Point Surface::toDevice(Point point) const
{
    const PathPoint result = getDeviceTransform().apply(toPathPoint(point));
    return {toPixel(result.x), toPixel(result.y)};
}

void Surface::setPen(const Pen& pen) { m_state.pen = pen; }
void Surface::setBrush(const Brush& brush) { m_state.brush = brush; }
void Surface::setFont(std::shared_ptr<Font> font) { m_state.font = std::move(font); }
void Surface::setTextColour(Colour colour) { m_state.textColour = colour; }
void Surface::setTextAlign(TextAlign align) { m_state.textAlign = align; }
void Surface::setBackground(bool opaque, Colour colour)
{
    m_state.opaque = opaque;
    m_state.background = colour;
}
void Surface::setMix(Mix mix) { m_state.mix = mix; }

// Takes device units and replaces the outlines too, whereas both forms of intersectClip() take
// logical units and only narrow the clip.
void Surface::setClip(const Region& region) { m_state.clip = region; }

void Surface::intersectClip(const Rect& rect)
{
    Region& clip = m_state.clip;
    const Transform transform = getDeviceTransform();
    // A turned or slanted rectangle can't be kept as a device rectangle, so it becomes an outline.
    if (transform.xy != 0 || transform.yx != 0) {
        auto outline = std::make_shared<Path>();
        outline->addRectangle(rect.left, rect.top, rect.right, rect.bottom);
        for (PathPoint& point : outline->points) {
            point = transform.apply(point);
            point = {point.x - 0.5, point.y - 0.5}; // corners of pixels, not their middles
        }
        clip.outlines.push_back(std::move(outline));
        return;
    }
    const Point a = toDevice({rect.left, rect.top});
    const Point b = toDevice({rect.right, rect.bottom});
    // A mirroring transform swaps the corners, so they are put in order again.
    clip.intersect({std::min(a.x, b.x), std::min(a.y, b.y), std::max(a.x, b.x), std::max(a.y, b.y)});
}

void Surface::intersectClip(const Path& path)
{
    // A copy in device units, so the caller may go on to change its path.
    auto outline = std::make_shared<Path>(path);
    const Transform transform = getDeviceTransform();
    for (PathPoint& point : outline->points)
        point = transform.apply(point);
    m_state.clip.outlines.push_back(std::move(outline));
}

Rect Surface::getClipBounds() const
{
    Rect bounds {0, 0, m_info.size.width, m_info.size.height};
    if (bounds.isEmpty())
        bounds = {-farAway, -farAway, farAway, farAway};
    const Region& clip = m_state.clip;
    if (!clip.unlimited) {
        // Starts from a real rectangle, because an empty one at 0, 0 would pull the union towards
        // the origin.
        bounds = clip.rectangles.empty() ? Rect() : clip.rectangles[0];
        for (const Rect& rectangle : clip.rectangles) {
            bounds = {std::min(bounds.left, rectangle.left), std::min(bounds.top, rectangle.top),
                std::max(bounds.right, rectangle.right), std::max(bounds.bottom, rectangle.bottom)};
        }
    }
    for (const auto& outline : clip.outlines) {
        // An outline without points encloses nothing, and minmax needs at least one element.
        if (outline->points.empty())
            return {};
        auto [left, right] = std::ranges::minmax(outline->points, {}, &PathPoint::x);
        auto [top, bottom] = std::ranges::minmax(outline->points, {}, &PathPoint::y);
        // Right and bottom edges are exclusive, hence the 1: points from 2 to 10 give the edges 2
        // and 11.
        bounds = intersection(bounds, {toPixel(left.x), toPixel(top.y), toPixel(right.x) + 1, toPixel(bottom.y) + 1});
    }
    return bounds.isEmpty() ? Rect() : bounds;
}

void Surface::moveTo(Point point) { m_state.position = toPathPoint(point); }

void Surface::lineTo(Point point)
{
    const PathPoint line[] = {m_state.position, toPathPoint(point)};
    drawLine(line);
    // Kept in logical units, so a transform set before the next lineTo() moves this end as well.
    m_state.position = line[1];
}

void Surface::drawPolyline(std::span<const Point> points)
{
    std::vector<PathPoint> line(points.size());
    std::ranges::transform(points, line.begin(), toPathPoint);
    drawLine(line);
}

void Surface::drawLine(std::span<const PathPoint> points)
{
    if (points.size() < 2)
        return;
    // Half a pixel backwards at both ends covers the first pixel whole and leaves the last one out.
    Transform transform = getDeviceTransform();
    // The shift is half a pixel on the device, whatever the scale, so it is made there and mapped
    // back for drawPath. With no scaling, a line from 0 to 10 runs from -0.5 to 9.5 and covers
    // pixels 0 to 9.
    auto moveBack = [&](PathPoint from, PathPoint to, PathPoint end) {
        const PathPoint a = transform.apply(from);
        const PathPoint b = transform.apply(to);
        const PathPoint moved = transform.apply(end);
        // Two equal points would divide by zero; with this minimum the shift is simply 0.
        const double length = std::max(std::hypot(b.x - a.x, b.y - a.y), 1e-9);
        return transform.inverse().apply({moved.x - (b.x - a.x) / length / 2, moved.y - (b.y - a.y) / length / 2});
    };
    Path& path = startPath();
    path.moveTo(moveBack(points[0], points[1], points[0]));
    // Only the two ends move. With two points this range is empty.
    for (const PathPoint point : points.subspan(1, points.size() - 2))
        path.lineTo(point);
    path.lineTo(moveBack(points[points.size() - 2], points.back(), points.back()));
    drawPath(path, &m_state.pen, nullptr);
}

// Corners so that the rectangle's right and bottom edges stay outside, with or without an outline around it.
Surface::Edges Surface::findEdges(const Rect& rect, bool outlined) const
{
    const Transform transform = getDeviceTransform();
    // The size of a device pixel in logical units: 0.5 at a scale of 2. Without rotation it keeps
    // its sign, so a mirrored axis gives a negative size; an axis that collapses gives 0.
    auto pixel = [](double along, double across) {
        const double length = across == 0 ? along : std::hypot(along, across);
        return length == 0 ? 0 : 1 / length;
    };
    const double width = pixel(transform.xx, transform.xy);
    const double height = pixel(transform.yy, transform.yx);
    Edges edges {static_cast<double>(std::min(rect.left, rect.right)),
        static_cast<double>(std::min(rect.top, rect.bottom)), static_cast<double>(std::max(rect.left, rect.right)),
        static_cast<double>(std::max(rect.top, rect.bottom))};
    // Pixel middles lie on whole numbers, so a fill of 0 to 10 moves to -0.5 to 9.5 and covers
    // pixels 0 to 9. With an outline the path runs through pixel middles instead, from 0 to 9, and
    // a pen one pixel wide covers the same pixels. On a mirrored axis the size is negative and the
    // lower edge moves instead: 1 to 10, which is -1 to -10 on the device.
    if (!outlined)
        return {edges.left - width / 2, edges.top - height / 2, edges.right - width / 2, edges.bottom - height / 2};
    (width > 0 ? edges.right : edges.left) -= width;
    (height > 0 ? edges.bottom : edges.top) -= height;
    return edges;
}

void Surface::drawRectangle(const Rect& rect)
{
    const Edges edges = findEdges(rect, m_state.pen.style != PenStyle::none);
    Path& path = startPath();
    path.addRectangle(edges.left, edges.top, edges.right, edges.bottom);
    drawPath(path, &m_state.pen, &m_state.brush);
}

void Surface::drawRoundedRectangle(const Rect& rect, Size corner)
{
    const Edges edges = findEdges(rect, m_state.pen.style != PenStyle::none);
    Path& path = startPath();
    // The corner's ellipse comes with its full size and the path takes half of it: 8 by 6 becomes
    // 4 and 3.
    path.addRoundedRectangle(
        edges.left, edges.top, edges.right, edges.bottom, {corner.width / 2.0, corner.height / 2.0});
    drawPath(path, &m_state.pen, &m_state.brush);
}

void Surface::drawEllipse(const Rect& rect)
{
    // The corners' ellipse is as large as the rectangle, so no straight edges remain between them.
    // The size may be negative, hence abs.
    drawRoundedRectangle(rect, {std::abs(rect.width()), std::abs(rect.height())});
}

void Surface::fillRectangle(const Rect& rect, const Brush& brush)
{
    const Edges edges = findEdges(rect, false);
    Path& path = startPath();
    path.addRectangle(edges.left, edges.top, edges.right, edges.bottom);
    drawPath(path, nullptr, &brush);
}

void Surface::drawText(Point position, std::u16string_view text, const Rect* clip)
{
    if (!m_state.font)
        return;
    // Kept for each thread, so that its buffers can be used again for the next line.
    thread_local GlyphLine line;
    m_state.font->shapeLine(text, line);
    drawGlyphs(position, line.asRun(text), clip);
}

std::int32_t drawWrappedText(Surface& surface, const Rect& rect, std::u16string_view text)
{
    if (!surface.getState().font)
        return 0;
    const Font& font = *surface.getState().font;
    // Found once for the whole text, so its indices are positions in `text`, not in a paragraph or
    // line.
    std::vector<CharacterBreak> breaks = findBreaks(text);
    std::int32_t top = rect.top;
    for (std::size_t start = 0, next = 0; start < text.size(); start = next) {
        const std::size_t lineFeed = std::min(text.find(u'\n', start), text.size());
        const std::u16string_view paragraph = text.substr(start, lineFeed - start);
        next = start + font.getFittingCount(paragraph, rect.width());
        if (next == lineFeed) {
            // The rest of the paragraph fits; its line feed is stepped over. An empty paragraph
            // comes here too and still takes up a line's height.
            next = std::min(lineFeed + 1, text.size());
        } else {
            std::size_t wrap = next;
            // Goes back to the last place to wrap. If 5 characters of "one two" fit, it goes from
            // 5 to 4, before the "t". Without such a place it reaches `start`, and the word is
            // split where the width ends.
            while (wrap > start && !breaks[wrap].softBreak && !breaks[wrap].whiteSpace)
                --wrap;
            if (wrap > start)
                next = wrap;
            // Too narrow for a single character: it sticks out.
            while (next == start || (next < text.size() && !breaks[next].characterStop))
                ++next;
        }
        // Blanks at the end would shift the centred line, so it is drawn without them: "one "
        // becomes "one".
        std::size_t end = next;
        while (end > start && breaks[end - 1].whiteSpace)
            --end;
        // Blanks at the wrap don't begin the next line. After a line feed `next` is already past
        // `lineFeed`, so the indent of a new paragraph stays.
        while (next < lineFeed && breaks[next].whiteSpace)
            ++next;
        const std::u16string_view line = text.substr(start, end - start);
        // A line of 60 in a width of 100 starts 20 from the left. A wider one starts left of the
        // rectangle, and the clip cuts both sides.
        surface.drawText({rect.left + (rect.width() - font.getWidth(line)) / 2, top}, line, &rect);
        top += font.getMetrics().height;
    }
    return top - rect.top;
}

std::unique_ptr<Surface> createInformation(const SurfaceInfo& info) { return std::make_unique<Information>(info); }

std::unique_ptr<Surface> createPrinterInformation()
{
    // The size stays empty, so getClipBounds() falls back to the far limits.
    return createInformation({.horizontalDpi = pageUnitsPerInch, .verticalDpi = pageUnitsPerInch, .isPrinter = true});
}

} // namespace plat

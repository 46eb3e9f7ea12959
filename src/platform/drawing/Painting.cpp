#include "platform/drawing/Painting.h"

#include "platform/drawing/Typeface.h"

#include <numbers>

namespace plat {

// Lengths of strokes and gaps in parts of 1/96 inch, or of the pen's width when that is more.
static std::span<const double> dashesOf(PenStyle style)
{
    static constexpr double dash[] = {6, 3};
    static constexpr double dot[] = {2, 2};
    static constexpr double dashDot[] = {6, 2, 2, 2};
    static constexpr double dashDotDot[] = {6, 2, 2, 2, 2, 2};
    switch (style) {
    case PenStyle::dash:
        return dash;
    case PenStyle::dot:
        return dot;
    case PenStyle::dashDot:
        return dashDot;
    case PenStyle::dashDotDot:
        return dashDotDot;
    case PenStyle::solid:
    case PenStyle::none:
        break;
    }
    return {};
}

Stroke describeStroke(const Pen& pen, const Transform& transform, const SurfaceInfo& info)
{
    const double scale = std::sqrt(std::abs(transform.xx * transform.yy - transform.xy * transform.yx));
    Stroke stroke {.width = std::max(1.0, pen.width * scale)};
    const double dashUnit = std::max(stroke.width, info.horizontalDpi / 96.0);
    for (const double length : dashesOf(pen.style))
        stroke.dashes[stroke.dashCount++] = length * dashUnit;
    if (stroke.dashCount > 0) // Their pens have no width, and a dot of a printer would hardly be seen.
        stroke.width = std::max(stroke.width, info.horizontalDpi / 144.0);
    if (stroke.width > 1) {
        stroke.corner = pen.corner;
        stroke.end = stroke.dashCount == 0 ? pen.end : PenEnd::flat;
    }
    return stroke;
}

HatchLines describeHatch(Hatch hatch, Bounds bounds, const SurfaceInfo& info)
{
    const double unit = std::max(info.horizontalDpi / 96.0, 1.0);
    double distance = 8 * unit;
    auto firstFrom = [&](double place) { return std::floor(place / distance) * distance; };
    // The slanting ends of the lines stay out of sight.
    auto [left, top, right, bottom] =
        Bounds {bounds.left - unit, bounds.top - unit, bounds.right + unit, bounds.bottom + unit};

    HatchLines result {.stroke = {.width = unit}};
    auto addLine = [&](PathPoint from, PathPoint to) {
        result.lines.moveTo(from);
        result.lines.lineTo(to);
    };
    if (hatch == Hatch::horizontal || hatch == Hatch::cross) {
        for (double y = firstFrom(top) + unit / 2; y < bottom; y += distance)
            addLine({left, y}, {right, y});
    }
    if (hatch == Hatch::vertical || hatch == Hatch::cross) {
        for (double x = firstFrom(left) + unit / 2; x < right; x += distance)
            addLine({x, top}, {x, bottom});
    }
    if (hatch == Hatch::falling || hatch == Hatch::diagonalCross) {
        for (double shift = firstFrom(left - bottom); shift < right - top; shift += distance)
            addLine({shift + top, top}, {shift + bottom, bottom});
    }
    if (hatch == Hatch::rising || hatch == Hatch::diagonalCross) {
        for (double shift = firstFrom(left + top); shift < right + bottom; shift += distance)
            addLine({shift - top, top}, {shift - bottom, bottom});
    }
    return result;
}

Bounds boundsOf(std::span<const PathPoint> points, const Transform& transform)
{
    Bounds bounds {HUGE_VAL, HUGE_VAL, -HUGE_VAL, -HUGE_VAL};
    for (const PathPoint point : points) {
        auto [x, y] = transform.apply(point);
        bounds = {
            std::min(bounds.left, x), std::min(bounds.top, y), std::max(bounds.right, x), std::max(bounds.bottom, y)};
    }
    return bounds;
}

Bounds boundsOf(const Bounds& box, const Transform& t)
{
    if (t.xy == 0 && t.yx == 0 && t.xx > 0 && t.yy > 0)
        return {box.left * t.xx + t.dx, box.top * t.yy + t.dy, box.right * t.xx + t.dx, box.bottom * t.yy + t.dy};
    const PathPoint corners[] = {
        {box.left, box.top}, {box.right, box.top}, {box.left, box.bottom}, {box.right, box.bottom}};
    return boundsOf(corners, t);
}

std::optional<BitmapPlace> placeBitmap(
    const Bitmap& bitmap, const Rect& source, const Rect& target, const Transform& transform)
{
    const Rect part {std::max(source.left, 0), std::max(source.top, 0), std::min(source.right, bitmap.width),
        std::min(source.bottom, bitmap.height)};
    const double area = transform.xx * transform.yy - transform.xy * transform.yx;
    if (part.isEmpty() || target.width() == 0 || target.height() == 0 || area == 0 || !std::isfinite(area))
        return std::nullopt;
    const double x = static_cast<double>(target.width()) / source.width();
    const double y = static_cast<double>(target.height()) / source.height();
    const Transform toLogical {
        x, 0, 0, y, target.left + (part.left - source.left) * x, target.top + (part.top - source.top) * y};
    return BitmapPlace {part, toLogical.then(transform)};
}

void narrowToClip(BitmapPlace& place, const Region& clip, int margin)
{
    if (clip.unlimited || clip.rectangles.empty())
        return;
    Rect visible = clip.rectangles.front();
    for (const Rect& rect : clip.rectangles) {
        visible = {std::min(visible.left, rect.left), std::min(visible.top, rect.top),
            std::max(visible.right, rect.right), std::max(visible.bottom, rect.bottom)};
    }
    const Bounds seen =
        boundsOf(Bounds {0.0 + visible.left, 0.0 + visible.top, 0.0 + visible.right, 0.0 + visible.bottom},
            place.toDevice.inverse());
    auto before = [margin](double at, std::int32_t length) {
        return static_cast<std::int32_t>(std::clamp(std::floor(at) - margin, 0.0, length - 1.0));
    };
    auto behind = [margin](double at, std::int32_t length) {
        return static_cast<std::int32_t>(std::clamp(std::ceil(at) + margin, 1.0, 0.0 + length));
    };
    const Rect whole = place.part;
    const std::int32_t left = before(seen.left, whole.width());
    const std::int32_t top = before(seen.top, whole.height());
    place.part = {whole.left + left, whole.top + top,
        whole.left + std::max(behind(seen.right, whole.width()), left + 1),
        whole.top + std::max(behind(seen.bottom, whole.height()), top + 1)};
    place.toDevice = Transform {.dx = 0.0 + left, .dy = 0.0 + top}.then(place.toDevice);
}

Transform getTextFrame(const Surface& surface, Point position, double width)
{
    const DrawingState& state = surface.getState();
    Transform frame = state.world;
    if (state.windowExtent != state.viewportExtent) {
        // A flipped axis moves text but doesn't mirror it.
        const double x = std::abs(static_cast<double>(state.viewportExtent.width) / state.windowExtent.width);
        const double y = std::abs(static_cast<double>(state.viewportExtent.height) / state.windowExtent.height);
        frame = frame.then({x, 0, 0, y});
    }
    const PathPoint start =
        surface.getDeviceTransform().apply({static_cast<double>(position.x), static_cast<double>(position.y)});
    frame.dx = start.x;
    frame.dy = start.y;
    if (const std::int32_t tenths = state.font->getDescription().escapement; tenths != 0) {
        const double angle = -tenths * std::numbers::pi / 1800;
        frame = Transform {std::cos(angle), std::sin(angle), -std::sin(angle), std::cos(angle)}.then(frame);
    }
    const PathPoint origin = frame.apply(
        {state.textAlign == TextAlign::right ? -width : 0, static_cast<double>(state.font->getMetrics().ascent)});
    frame.dx = origin.x;
    frame.dy = origin.y;
    return frame;
}

TextBars getTextBars(const Font& font, double width)
{
    TextBars result;
    const Typeface::Metrics& design = font.getTypeface().getMetrics();
    auto add = [&](std::int32_t offset) {
        const double top = -font.toDeviceHeight(offset);
        result.bars[result.count++] = {0, top, width, top + std::max(1, font.toDeviceHeight(design.strokeHeight))};
    };
    if (font.getDescription().underline)
        add(design.underlineOffset);
    if (font.getDescription().strikeOut)
        add(design.strikeOutOffset);
    return result;
}

} // namespace plat

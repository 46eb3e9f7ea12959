#include "platform/drawing/CairoSurface.h"

#include "platform/drawing/Typeface.h"

#include <numbers>
#include <numeric>

namespace plat {

namespace {

using Image = std::unique_ptr<cairo_surface_t, decltype([](cairo_surface_t* image) {
    cairo_surface_finish(image); // a page that shows the picture copies it now
    cairo_surface_destroy(image);
})>;

// Everything between is undone at the end of the scope.
class Kept {
public:
    explicit Kept(cairo_t* cairo)
        : m_cairo(cairo)
    {
        cairo_save(cairo);
    }
    ~Kept() { cairo_restore(m_cairo); }
    Kept(const Kept&) = delete;
    Kept& operator=(const Kept&) = delete;

private:
    cairo_t* m_cairo;
};

cairo_matrix_t matrixOf(const Transform& t) { return {t.xx, t.xy, t.yx, t.yy, t.dx, t.dy}; }

void setColour(cairo_t* cairo, Colour colour)
{
    cairo_set_source_rgb(cairo, (colour & 0xFF) / 255.0, (colour >> 8 & 0xFF) / 255.0, (colour >> 16 & 0xFF) / 255.0);
}

cairo_operator_t operatorOf(Mix mix)
{
    switch (mix) {
    case Mix::replace:
        return CAIRO_OPERATOR_OVER;
    case Mix::darken:
        return CAIRO_OPERATOR_DARKEN;
    case Mix::lighten:
        return CAIRO_OPERATOR_LIGHTEN;
    case Mix::difference:
        return CAIRO_OPERATOR_DIFFERENCE;
    }
    return CAIRO_OPERATOR_OVER;
}

// Lengths of strokes and gaps in parts of 1/96 inch, or of the pen's width when that is more.
std::span<const double> dashesOf(PenStyle style)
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

// A part of the bitmap as a source for drawing. Cairo's pixels are multiplied by their opacity; when that is needed
// they are kept in `multiplied`, which must live as long as the image.
Image imageOf(const Bitmap& bitmap, const Rect& part, std::vector<std::uint32_t>& multiplied)
{
    const std::vector<std::uint32_t>* pixels = &bitmap.pixels;
    if (bitmap.hasOpacity) {
        multiplied.resize(bitmap.pixels.size());
        std::ranges::transform(bitmap.pixels, multiplied.begin(), [](std::uint32_t pixel) {
            std::uint32_t opacity = pixel >> 24;
            auto part = [&](int shift) { return ((pixel >> shift & 0xFF) * opacity + 127) / 255 << shift; };
            return opacity << 24 | part(16) | part(8) | part(0);
        });
        pixels = &multiplied;
    }
    // The image is only read.
    auto* first = const_cast<std::uint32_t*>(&(*pixels)[static_cast<std::size_t>(part.top) * bitmap.width + part.left]);
    Image image(cairo_image_surface_create_for_data(reinterpret_cast<unsigned char*>(first),
        bitmap.hasOpacity ? CAIRO_FORMAT_ARGB32 : CAIRO_FORMAT_RGB24, part.width(), part.height(), bitmap.width * 4));

    if (bitmap.jpeg && !bitmap.hasOpacity && part == Rect {0, 0, bitmap.width, bitmap.height}) {
        using File = std::shared_ptr<const std::vector<std::byte>>;
        auto kept = std::make_unique<File>(bitmap.jpeg);
        cairo_status_t status = cairo_surface_set_mime_data(
            image.get(), CAIRO_MIME_TYPE_JPEG, reinterpret_cast<const unsigned char*>(bitmap.jpeg->data()),
            bitmap.jpeg->size(), [](void* file) { delete static_cast<File*>(file); }, kept.get());
        if (status == CAIRO_STATUS_SUCCESS)
            static_cast<void>(kept.release());
    }
    return image;
}

class CairoSurface final : public Surface {
public:
    CairoSurface(cairo_surface_t* target, const SurfaceInfo& info, double unit)
        : Surface(info)
        , m_cairo(cairo_create(target))
    {
        cairo_scale(m_cairo, unit, unit);
        cairo_translate(m_cairo, info.printableOffset.x, info.printableOffset.y);

        cairo_font_options_t* options = cairo_font_options_create();
        cairo_font_options_set_hint_style(options, CAIRO_HINT_STYLE_NONE);
        cairo_font_options_set_hint_metrics(options, CAIRO_HINT_METRICS_OFF);
        cairo_font_options_set_antialias(options, CAIRO_ANTIALIAS_GRAY);
        cairo_set_font_options(m_cairo, options);
        cairo_font_options_destroy(options);
    }
    ~CairoSurface() override { cairo_destroy(m_cairo); }

    void drawPath(const Path&, const Pen*, const Brush*) override;
    void drawBitmap(const Bitmap&, const Rect& source, const Rect& target, Smooth) override;
    void drawGlyphs(Point, const GlyphRun&, const Rect* clip) override;

private:
    void prepare();
    void addPath(const Path&, const Transform&);
    void fill(const Path&, const Transform&, const Brush&);
    void fillWithHatch(Hatch, Colour);
    void stroke(const Pen&, const Transform&);
    void showGlyphs(const Font&, std::span<const std::uint16_t> glyphs, std::span<const cairo_glyph_t> places);

    cairo_t* m_cairo;
    Region m_clip; // as cairo has it
};

// Brings cairo's clip and operator in line with the state.
void CairoSurface::prepare()
{
    cairo_set_operator(m_cairo, operatorOf(m_state.mix));
    const Region& clip = m_state.clip;
    if (clip == m_clip)
        return;
    m_clip = clip;
    cairo_reset_clip(m_cairo);
    if (!clip.unlimited) {
        cairo_new_path(m_cairo);
        for (const Rect& rect : clip.rectangles)
            cairo_rectangle(m_cairo, rect.left, rect.top, rect.width(), rect.height());
        cairo_set_fill_rule(m_cairo, CAIRO_FILL_RULE_WINDING);
        cairo_clip(m_cairo);
    }
    for (const auto& outline : clip.outlines) {
        addPath(*outline, {});
        cairo_clip(m_cairo);
    }
}

void CairoSurface::addPath(const Path& path, const Transform& transform)
{
    cairo_new_path(m_cairo);
    cairo_set_fill_rule(m_cairo, path.winding ? CAIRO_FILL_RULE_WINDING : CAIRO_FILL_RULE_EVEN_ODD);
    const PathPoint* next = path.points.data();
    auto take = [&] {
        PathPoint point = transform.apply(*next++);
        return PathPoint {point.x + 0.5, point.y + 0.5};
    };
    for (Path::Step step : path.steps) {
        switch (step) {
        case Path::Step::move: {
            PathPoint point = take();
            cairo_move_to(m_cairo, point.x, point.y);
            break;
        }
        case Path::Step::line: {
            PathPoint point = take();
            cairo_line_to(m_cairo, point.x, point.y);
            break;
        }
        case Path::Step::curve: {
            PathPoint first = take();
            PathPoint second = take();
            PathPoint end = take();
            cairo_curve_to(m_cairo, first.x, first.y, second.x, second.y, end.x, end.y);
            break;
        }
        case Path::Step::close:
            cairo_close_path(m_cairo);
            break;
        }
    }
}

void CairoSurface::drawPath(const Path& path, const Pen* pen, const Brush* brush)
{
    prepare();
    Transform transform = getDeviceTransform();
    if (brush && brush->style != BrushStyle::hollow)
        fill(path, transform, *brush);
    if (pen && pen->style != PenStyle::none) {
        addPath(path, transform);
        stroke(*pen, transform);
    }
}

void CairoSurface::fill(const Path& path, const Transform& transform, const Brush& brush)
{
    Kept kept(m_cairo);
    addPath(path, transform);
    if (brush.style == BrushStyle::solid) {
        setColour(m_cairo, brush.colour);
        cairo_fill(m_cairo);
    } else if (brush.style == BrushStyle::hatched) {
        cairo_clip(m_cairo);
        fillWithHatch(brush.hatch, brush.colour);
    } else if (brush.pattern && !brush.pattern->isEmpty()) {
        cairo_clip(m_cairo);
        const Bitmap& pattern = *brush.pattern;
        std::vector<std::uint32_t> multiplied;
        Image image = imageOf(pattern, {0, 0, pattern.width, pattern.height}, multiplied);
        cairo_set_source_surface(m_cairo, image.get(), 0, 0);
        cairo_pattern_set_extend(cairo_get_source(m_cairo), CAIRO_EXTEND_REPEAT);
        cairo_pattern_set_filter(cairo_get_source(m_cairo), CAIRO_FILTER_NEAREST);
        cairo_paint(m_cairo);
    }
}

// Lines at fixed places of the surface, so that hatches of neighbours meet.
void CairoSurface::fillWithHatch(Hatch hatch, Colour colour)
{
    if (m_state.opaque) {
        setColour(m_cairo, m_state.background);
        cairo_paint(m_cairo);
    }
    double left = 0;
    double top = 0;
    double right = 0;
    double bottom = 0;
    cairo_clip_extents(m_cairo, &left, &top, &right, &bottom);
    double unit = std::max(getInfo().horizontalDpi / 96.0, 1.0);
    double distance = 8 * unit;
    auto firstFrom = [&](double place) { return std::floor(place / distance) * distance; };
    left -= unit; // slanting ends stay out of sight
    top -= unit;
    right += unit;
    bottom += unit;

    cairo_new_path(m_cairo);
    if (hatch == Hatch::horizontal || hatch == Hatch::cross) {
        for (double y = firstFrom(top) + unit / 2; y < bottom; y += distance) {
            cairo_move_to(m_cairo, left, y);
            cairo_line_to(m_cairo, right, y);
        }
    }
    if (hatch == Hatch::vertical || hatch == Hatch::cross) {
        for (double x = firstFrom(left) + unit / 2; x < right; x += distance) {
            cairo_move_to(m_cairo, x, top);
            cairo_line_to(m_cairo, x, bottom);
        }
    }
    if (hatch == Hatch::falling || hatch == Hatch::diagonalCross) {
        for (double shift = firstFrom(left - bottom); shift < right - top; shift += distance) {
            cairo_move_to(m_cairo, shift + top, top);
            cairo_line_to(m_cairo, shift + bottom, bottom);
        }
    }
    if (hatch == Hatch::rising || hatch == Hatch::diagonalCross) {
        for (double shift = firstFrom(left + top); shift < right + bottom; shift += distance) {
            cairo_move_to(m_cairo, shift - top, top);
            cairo_line_to(m_cairo, shift - bottom, bottom);
        }
    }
    setColour(m_cairo, colour);
    cairo_set_line_width(m_cairo, unit);
    cairo_stroke(m_cairo);
}

void CairoSurface::stroke(const Pen& pen, const Transform& transform)
{
    double scale = std::sqrt(std::abs(transform.xx * transform.yy - transform.xy * transform.yx));
    double width = std::max(1.0, pen.width * scale);
    cairo_set_line_width(m_cairo, width);
    bool thin = width <= 1;
    static constexpr cairo_line_cap_t caps[] = {CAIRO_LINE_CAP_ROUND, CAIRO_LINE_CAP_SQUARE, CAIRO_LINE_CAP_BUTT};
    static constexpr cairo_line_join_t joins[] = {CAIRO_LINE_JOIN_ROUND, CAIRO_LINE_JOIN_BEVEL, CAIRO_LINE_JOIN_MITER};
    bool dashed = pen.style != PenStyle::solid;
    cairo_set_line_cap(m_cairo, thin || dashed ? CAIRO_LINE_CAP_BUTT : caps[static_cast<int>(pen.end)]);
    cairo_set_line_join(m_cairo, thin ? CAIRO_LINE_JOIN_MITER : joins[static_cast<int>(pen.corner)]);

    if (dashed) {
        if (m_state.opaque) {
            setColour(m_cairo, m_state.background);
            cairo_stroke_preserve(m_cairo);
        }
        double part = std::max(width, getInfo().horizontalDpi / 96.0);
        double dashes[6] = {};
        std::span<const double> parts = dashesOf(pen.style);
        std::ranges::transform(parts, dashes, [&](double length) { return length * part; });
        cairo_set_dash(m_cairo, dashes, static_cast<int>(parts.size()), 0);
    }
    setColour(m_cairo, pen.colour);
    cairo_stroke(m_cairo);
    cairo_set_dash(m_cairo, nullptr, 0, 0);
}

void CairoSurface::drawBitmap(const Bitmap& bitmap, const Rect& source, const Rect& target, Smooth smooth)
{
    Rect part {std::max(source.left, 0), std::max(source.top, 0), std::min(source.right, bitmap.width),
        std::min(source.bottom, bitmap.height)};
    Transform transform = getDeviceTransform();
    double area = transform.xx * transform.yy - transform.xy * transform.yx;
    if (part.isEmpty() || target.width() == 0 || target.height() == 0 || area == 0 || !std::isfinite(area))
        return;
    // Images end at this many pixels a side.
    constexpr std::int32_t longestSide = 32'000;
    if (part.width() > longestSide) {
        std::int32_t middle = source.left + source.width() / 2;
        std::int32_t targetMiddle = target.left + target.width() / 2;
        drawBitmap(bitmap, {source.left, source.top, middle, source.bottom},
            {target.left, target.top, targetMiddle, target.bottom}, smooth);
        return drawBitmap(bitmap, {middle, source.top, source.right, source.bottom},
            {targetMiddle, target.top, target.right, target.bottom}, smooth);
    }
    if (part.height() > longestSide) {
        std::int32_t middle = source.top + source.height() / 2;
        std::int32_t targetMiddle = target.top + target.height() / 2;
        drawBitmap(bitmap, {source.left, source.top, source.right, middle},
            {target.left, target.top, target.right, targetMiddle}, smooth);
        return drawBitmap(bitmap, {source.left, middle, source.right, source.bottom},
            {target.left, targetMiddle, target.right, target.bottom}, smooth);
    }

    prepare();
    Kept kept(m_cairo);
    cairo_matrix_t matrix = matrixOf(transform);
    cairo_transform(m_cairo, &matrix);
    cairo_translate(m_cairo, target.left, target.top);
    cairo_scale(m_cairo, static_cast<double>(target.width()) / source.width(),
        static_cast<double>(target.height()) / source.height());
    cairo_translate(m_cairo, part.left - source.left, part.top - source.top);

    // Only the part that is shown, so that its surroundings don't shine through at the edges.
    std::vector<std::uint32_t> multiplied;
    Image image = imageOf(bitmap, part, multiplied);
    cairo_set_source_surface(m_cairo, image.get(), 0, 0);
    cairo_pattern_set_filter(
        cairo_get_source(m_cairo), smooth == Smooth::yes ? CAIRO_FILTER_GOOD : CAIRO_FILTER_NEAREST);
    // Pixels at the edges must not fade. Documents keep the edges themselves, and only then the file of a photo.
    bool isDocument = cairo_surface_get_type(cairo_get_target(m_cairo)) == CAIRO_SURFACE_TYPE_PDF;
    cairo_pattern_set_extend(cairo_get_source(m_cairo), isDocument ? CAIRO_EXTEND_NONE : CAIRO_EXTEND_PAD);
    cairo_rectangle(m_cairo, 0, 0, part.width(), part.height());
    cairo_fill(m_cairo);
}

void CairoSurface::drawGlyphs(Point position, const GlyphRun& run, const Rect* clip)
{
    if (!m_state.font || run.glyphs.empty())
        return;
    const Font& font = *m_state.font;
    const FontMetrics& metrics = font.getMetrics();
    prepare();
    Kept kept(m_cairo);
    if (clip) {
        Path outline;
        outline.addRectangle(clip->left, clip->top, clip->right, clip->bottom);
        Transform corners = getDeviceTransform();
        corners.dx -= 0.5;
        corners.dy -= 0.5;
        addPath(outline, corners);
        cairo_clip(m_cairo);
    }

    // From here on the text runs along the x axis and the baseline is at 0. An axis that is turned over moves text
    // but doesn't mirror it.
    Transform scale =
        m_state.world.then({std::abs(static_cast<double>(m_state.viewportExtent.width) / m_state.windowExtent.width), 0,
            0, std::abs(static_cast<double>(m_state.viewportExtent.height) / m_state.windowExtent.height), 0, 0});
    PathPoint start = getDeviceTransform().apply({static_cast<double>(position.x), static_cast<double>(position.y)});
    scale.dx = start.x;
    scale.dy = start.y;
    cairo_matrix_t matrix = matrixOf(scale);
    cairo_transform(m_cairo, &matrix);
    cairo_rotate(m_cairo, -font.getDescription().escapement * std::numbers::pi / 1800);
    double width = std::accumulate(run.advances.begin(), run.advances.end(), 0.0);
    cairo_translate(m_cairo, m_state.textAlign == TextAlign::right ? -width : 0, metrics.ascent);

    auto fillStroke = [&](double top, double height) {
        cairo_rectangle(m_cairo, 0, top, width, height);
        cairo_fill(m_cairo);
    };
    if (m_state.opaque) {
        setColour(m_cairo, m_state.background);
        fillStroke(-metrics.ascent, metrics.height);
    }

    std::vector<std::uint16_t> glyphs(run.glyphs.begin(), run.glyphs.end());
    std::vector<cairo_glyph_t> places(glyphs.size());
    double x = 0;
    for (std::size_t i = 0; i < glyphs.size(); ++i) {
        if (run.glyphsAreCharacters)
            glyphs[i] = font.getTypeface().getCharacter(run.glyphs, i).glyph;
        GlyphOffset offset = run.offsets.empty() ? GlyphOffset() : run.offsets[i];
        places[i] = {0, x + offset.x, static_cast<double>(-offset.y)};
        x += run.advances[i];
    }
    setColour(m_cairo, m_state.textColour);
    showGlyphs(font, glyphs, places);

    const Typeface::Metrics& design = font.getTypeface().getMetrics();
    double thickness = std::max(1, font.toDeviceHeight(design.strokeHeight));
    if (font.getDescription().underline)
        fillStroke(-font.toDeviceHeight(design.underlineOffset), thickness);
    if (font.getDescription().strikeOut)
        fillStroke(-font.toDeviceHeight(design.strikeOutOffset), thickness);
}

void CairoSurface::showGlyphs(
    const Font& font, std::span<const std::uint16_t> glyphs, std::span<const cairo_glyph_t> places)
{
    const Typeface& typeface = font.getTypeface();
    const FontStyle& style = typeface.getStyle();
    // Documents state the widths of glyphs in rounded numbers, which add up along a line. A word that stands a hair
    // higher or lower than the one before it is placed anew.
    bool isDocument = cairo_surface_get_type(cairo_get_target(m_cairo)) == CAIRO_SURFACE_TYPE_PDF;
    std::uint16_t blank = font.getTypeface().getCharacter(u' ').glyph;
    double hair = font.getEmHeight() * 0.002;
    double lift = 0;
    // Very large or long drawn letters can't be had as pixels, and the attempt would end all drawing.
    auto [smaller, larger] = std::minmax({font.getEmWidth(), font.getEmHeight()});
    bool areShapes = !isDocument && (larger > 2000 || larger > 50 * smaller);

    std::vector<cairo_glyph_t> shown;
    for (std::size_t start = 0, end = 0; start < glyphs.size(); start = end) {
        Typeface::Glyph first = typeface.getGlyph(glyphs[start]);
        shown.clear();
        for (end = start; end < glyphs.size(); ++end) {
            Typeface::Glyph glyph = typeface.getGlyph(glyphs[end]);
            if (glyph.face != first.face || glyph.turned != first.turned)
                break;
            if (isDocument && end > 0 && glyphs[end - 1] == blank)
                lift = hair - lift;
            cairo_glyph_t place = places[end];
            place.y -= lift;
            place.index = glyph.index;
            if (glyph.turned) {
                PathPoint turned = font.getTurnedPlace(glyphs[end]);
                place.x += turned.x;
                place.y += turned.y;
            }
            shown.push_back(place);
        }

        cairo_font_face_t* face = first.face ? first.face->getDrawingFace(style.bold && first.face->getWeight() <= 550,
                                      style.italic && !first.face->isItalic())
                                             : nullptr;
        if (!face || areShapes) {
            for (std::size_t i = start; i < end; ++i) {
                Transform place {1, 0, 0, 1, places[i].x - 0.5, places[i].y - 0.5};
                addPath(font.getOutline(glyphs[i]), place);
                cairo_fill(m_cairo);
            }
            continue;
        }
        cairo_matrix_t size {font.getEmWidth(), 0, 0, font.getEmHeight(), 0, 0};
        if (first.turned)
            size = {0, -font.getEmHeight(), font.getEmWidth(), 0, 0, 0};
        cairo_set_font_face(m_cairo, face);
        cairo_set_font_matrix(m_cairo, &size);
        cairo_show_glyphs(m_cairo, shown.data(), static_cast<int>(shown.size()));
    }
}

} // namespace

std::unique_ptr<Surface> createCairoSurface(cairo_surface_t* target, const SurfaceInfo& info, double unit)
{
    return std::make_unique<CairoSurface>(target, info, unit);
}

std::unique_ptr<Surface> createBitmapSurface(Bitmap& bitmap)
{
    bitmap.hasOpacity = false;
    bitmap.jpeg = nullptr;
    cairo_surface_t* target =
        cairo_image_surface_create_for_data(reinterpret_cast<unsigned char*>(bitmap.pixels.data()), CAIRO_FORMAT_RGB24,
            bitmap.width, bitmap.height, bitmap.width * 4);
    SurfaceInfo info {.horizontalDpi = static_cast<std::int32_t>(std::lround(bitmap.horizontalDpi)),
        .verticalDpi = static_cast<std::int32_t>(std::lround(bitmap.verticalDpi)),
        .size = {bitmap.width, bitmap.height},
        .physicalSize = {bitmap.width, bitmap.height}};
    std::unique_ptr<Surface> surface = createCairoSurface(target, info, 1);
    cairo_surface_destroy(target);
    return surface;
}

} // namespace plat

/*
 * Draws paths, bitmaps and runs of glyphs with cairo. Before it draws, each drawing method calls
 * prepare(), which brings cairo's clip and operator in line with the surface's state; further
 * changes to the clip or matrix are made inside a Kept scope, and a check for lack of memory comes
 * last. addPath() moves its points by half a pixel, so callers whose coordinates already are
 * cairo's own take that half off beforehand. The two functions at the end make a surface for a
 * cairo target or for the memory of a Bitmap.
 */
#include "platform/drawing/CairoSurface.h"

#include "platform/drawing/Painting.h"
#include "platform/drawing/Typeface.h"

#include <numeric>

namespace plat {

namespace {

using Image = std::unique_ptr<cairo_surface_t, decltype([](cairo_surface_t* image) { cairo_surface_destroy(image); })>;

// Everything between is undone at the end of the scope.
class Kept {
public:
    // prepare() must have run before this: a clip set inside the scope would be undone at its end,
    // while `m_clip` would still claim that cairo has it. The current path isn't among the things
    // that cairo saves.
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

// Filled by position: cairo's fields run xx, yx, xy, yy, x0, y0, so `xy` lands in cairo's `yx`,
// the share of x in the new y.
cairo_matrix_t matrixOf(const Transform& t) { return {t.xx, t.xy, t.yx, t.yy, t.dx, t.dy}; }

// Red is in the lowest byte here, while a Bitmap's pixels have blue there: 0x0000FF is pure red.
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

// A part of the bitmap as a source for drawing. Cairo's pixels are multiplied by their opacity; when that is needed
// they are kept in `multiplied`, which must live as long as the image.
Image imageOf(const Bitmap& bitmap, const Rect& part, std::vector<std::uint32_t>& multiplied)
{
    const std::vector<std::uint32_t>* pixels = &bitmap.pixels;
    if (bitmap.hasOpacity) {
        multiplied.resize(bitmap.pixels.size());
        std::ranges::transform(bitmap.pixels, multiplied.begin(), [](std::uint32_t pixel) {
            std::uint32_t opacity = pixel >> 24;
            // Adding 127 rounds to the nearest: 200 at opacity 128 is 25727 / 255 = 100. The shift
            // comes after the division.
            auto part = [&](int shift) { return ((pixel >> shift & 0xFF) * opacity + 127) / 255 << shift; };
            return opacity << 24 | part(16) | part(8) | part(0);
        });
        pixels = &multiplied;
    }
    // The image is only read.
    auto* first = const_cast<std::uint32_t*>(&(*pixels)[static_cast<std::size_t>(part.top) * bitmap.width + part.left]);
    // `first` is the part's top left pixel, while the step from row to row stays that of the whole
    // bitmap: at a width of 100, a part at left 10, top 2 starts at pixel 210. Cairo doesn't copy
    // the pixels, so they must outlive the image.
    return Image(cairo_image_surface_create_for_data(reinterpret_cast<unsigned char*>(first),
        bitmap.hasOpacity ? CAIRO_FORMAT_ARGB32 : CAIRO_FORMAT_RGB24, part.width(), part.height(), bitmap.width * 4));
}

// Once memory has run out, cairo draws nothing more, and doesn't say so.
void requireMemory(cairo_t* cairo)
{
    if (cairo_status(cairo) == CAIRO_STATUS_NO_MEMORY)
        throw std::bad_alloc();
}

class CairoSurface final : public Surface {
public:
    CairoSurface(cairo_surface_t* target, const SurfaceInfo& info)
        : Surface(info)
        , m_cairo(cairo_create(target))
    {
        // Without hinting, shapes and widths aren't snapped to pixels. Gray smoothing avoids the
        // coloured edges of subpixel smoothing.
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
    void stroke(const Stroke&, Colour);
    void showGlyphs(const Font&, std::span<const GlyphNumber> glyphs, std::span<const cairo_glyph_t> places);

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
    // cairo_clip() can only narrow the clip, so a changed one has to be built from nothing.
    cairo_reset_clip(m_cairo);
    if (!clip.unlimited) {
        cairo_new_path(m_cairo);
        for (const Rect& rect : clip.rectangles)
            cairo_rectangle(m_cairo, rect.left, rect.top, rect.width(), rect.height());
        // With the winding rule rectangles that overlap add up, where the even-odd rule would cut
        // holes. An empty list clips everything away.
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
    // Whole coordinates mean pixel centres, which cairo has at .5: a line one pixel wide at x = 3
    // runs along 3.5 and covers exactly 3 to 4. A move or a line takes one point, a curve three
    // and a close none, so the points must match the steps.
    auto take = [&] {
        const PathPoint point = transform.apply(*next++);
        return PathPoint {point.x + 0.5, point.y + 0.5};
    };
    for (const Path::Step step : path.steps) {
        switch (step) {
        case Path::Step::move: {
            const PathPoint point = take();
            cairo_move_to(m_cairo, point.x, point.y);
            break;
        }
        case Path::Step::line: {
            const PathPoint point = take();
            cairo_line_to(m_cairo, point.x, point.y);
            break;
        }
        case Path::Step::curve: {
            const PathPoint first = take();
            const PathPoint second = take();
            const PathPoint end = take();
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
    const Transform transform = getDeviceTransform();
    if (brush && brush->style != BrushStyle::hollow)
        fill(path, transform, *brush);
    if (pen && pen->style != PenStyle::none) {
        // Built anew, because fill() uses up the path. The points are already in device
        // coordinates, so cairo doesn't scale the pen's width.
        addPath(path, transform);
        stroke(describeStroke(*pen, transform, getInfo()), pen->colour);
    }
    requireMemory(m_cairo);
}

void CairoSurface::fill(const Path& path, const Transform& transform, const Brush& brush)
{
    const Kept kept(m_cairo);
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
        const Image image = imageOf(pattern, {0, 0, pattern.width, pattern.height}, multiplied);
        // Starts at the surface's origin and not at the shape's, so neighbouring shapes continue
        // one pattern.
        cairo_set_source_surface(m_cairo, image.get(), 0, 0);
        cairo_pattern_set_extend(cairo_get_source(m_cairo), CAIRO_EXTEND_REPEAT);
        cairo_pattern_set_filter(cairo_get_source(m_cairo), CAIRO_FILTER_NEAREST);
        cairo_paint(m_cairo);
    }
}

void CairoSurface::fillWithHatch(Hatch hatch, Colour colour)
{
    if (m_state.opaque) {
        setColour(m_cairo, m_state.background);
        cairo_paint(m_cairo);
    }
    Bounds bounds;
    cairo_clip_extents(m_cairo, &bounds.left, &bounds.top, &bounds.right, &bounds.bottom);
    const HatchLines hatched = describeHatch(hatch, bounds, getInfo());
    // The bounds came from cairo, so the lines are in its coordinates, and this cancels the half
    // pixel that addPath() adds.
    addPath(hatched.lines, {.dx = -0.5, .dy = -0.5});
    stroke(hatched.stroke, colour);
}

void CairoSurface::stroke(const Stroke& stroke, Colour colour)
{
    // Indexed by the numeric values of `end` and `corner`, so the order must follow those enums.
    static constexpr cairo_line_cap_t caps[] = {CAIRO_LINE_CAP_ROUND, CAIRO_LINE_CAP_SQUARE, CAIRO_LINE_CAP_BUTT};
    static constexpr cairo_line_join_t joins[] = {CAIRO_LINE_JOIN_ROUND, CAIRO_LINE_JOIN_BEVEL, CAIRO_LINE_JOIN_MITER};
    cairo_set_line_width(m_cairo, stroke.width);
    cairo_set_line_cap(m_cairo, caps[static_cast<int>(stroke.end)]);
    cairo_set_line_join(m_cairo, joins[static_cast<int>(stroke.corner)]);
    // The gaps of a dashed line get the background colour: first an unbroken line, which keeps the
    // path, then the dashes over it.
    if (stroke.dashCount > 0 && m_state.opaque) {
        setColour(m_cairo, m_state.background);
        cairo_stroke_preserve(m_cairo);
    }
    cairo_set_dash(m_cairo, stroke.dashes.data(), static_cast<int>(stroke.dashCount), 0);
    setColour(m_cairo, colour);
    cairo_stroke(m_cairo);
    // The background line above is drawn before any dashes are set, so none may be left from the
    // last call.
    cairo_set_dash(m_cairo, nullptr, 0, 0);
}

void CairoSurface::drawBitmap(const Bitmap& bitmap, const Rect& source, const Rect& target, Smooth smooth)
{
    std::optional<BitmapPlace> place = placeBitmap(bitmap, source, target, getDeviceTransform());
    if (!place)
        return;
    const Rect& part = place->part;
    // Images end at this many pixels a side.
    constexpr std::int32_t longestSide = 32'000;
    // Source and target are halved alike, so that the halves meet: source 0 to 40000 onto 0 to
    // 1000 becomes 0 to 20000 onto 0 to 500 and the rest onto 500 to 1000. Each half may be split
    // again.
    if (part.width() > longestSide) {
        const std::int32_t middle = source.left + source.width() / 2;
        const std::int32_t targetMiddle = target.left + target.width() / 2;
        drawBitmap(bitmap, {source.left, source.top, middle, source.bottom},
            {target.left, target.top, targetMiddle, target.bottom}, smooth);
        return drawBitmap(bitmap, {middle, source.top, source.right, source.bottom},
            {targetMiddle, target.top, target.right, target.bottom}, smooth);
    }
    if (part.height() > longestSide) {
        const std::int32_t middle = source.top + source.height() / 2;
        const std::int32_t targetMiddle = target.top + target.height() / 2;
        drawBitmap(bitmap, {source.left, source.top, source.right, middle},
            {target.left, target.top, target.right, targetMiddle}, smooth);
        return drawBitmap(bitmap, {source.left, middle, source.right, source.bottom},
            {target.left, targetMiddle, target.right, target.bottom}, smooth);
    }

    prepare();
    const Kept kept(m_cairo);
    const cairo_matrix_t matrix = matrixOf(place->toDevice);
    // From here on a unit is one bitmap pixel, and 0, 0 is the corner of `part`, not of the whole
    // bitmap.
    cairo_transform(m_cairo, &matrix);

    // Only the part that is shown, so that its surroundings don't shine through at the edges.
    std::vector<std::uint32_t> multiplied;
    const Image image = imageOf(bitmap, part, multiplied);
    cairo_set_source_surface(m_cairo, image.get(), 0, 0);
    cairo_pattern_set_filter(
        cairo_get_source(m_cairo), smooth == Smooth::yes ? CAIRO_FILTER_GOOD : CAIRO_FILTER_NEAREST);
    cairo_pattern_set_extend(cairo_get_source(m_cairo), CAIRO_EXTEND_PAD); // pixels at the edges must not fade
    cairo_rectangle(m_cairo, 0, 0, part.width(), part.height());
    cairo_fill(m_cairo);
    requireMemory(m_cairo);
}

void CairoSurface::drawGlyphs(Point position, const GlyphRun& run, const Rect* clip)
{
    if (!m_state.font || run.glyphs.empty())
        return;
    const Font& font = *m_state.font;
    const FontMetrics& metrics = font.getMetrics();
    prepare();
    const Kept kept(m_cairo);
    // The rectangle goes through the transform as a path, since it may be turned. Its corners are
    // edges and not pixel centres, so the half that addPath() adds is taken off first.
    if (clip) {
        Path outline;
        outline.addRectangle(clip->left, clip->top, clip->right, clip->bottom);
        Transform corners = getDeviceTransform();
        corners.dx -= 0.5;
        corners.dy -= 0.5;
        addPath(outline, corners);
        cairo_clip(m_cairo);
    }

    const double width = std::accumulate(run.advances.begin(), run.advances.end(), 0.0);
    const cairo_matrix_t frame = matrixOf(getTextFrame(*this, position, width));
    cairo_transform(m_cairo, &frame);

    if (m_state.opaque) {
        setColour(m_cairo, m_state.background);
        cairo_rectangle(m_cairo, 0, -metrics.ascent, width, metrics.height);
        cairo_fill(m_cairo);
    }

    std::vector<GlyphNumber> glyphs(run.glyphs.begin(), run.glyphs.end());
    std::vector<cairo_glyph_t> places(glyphs.size());
    double x = 0;
    for (std::size_t i = 0; i < glyphs.size(); ++i) {
        if (run.glyphsAreCharacters)
            glyphs[i] = font.getTypeface().getCharacter(run.glyphs, i).glyph;
        const GlyphOffset offset = run.offsets.empty() ? GlyphOffset() : run.offsets[i];
        // The index is filled in by showGlyphs(). Offsets count upwards, cairo's y downwards. An
        // offset moves its own glyph only: advances 10 and 12 with an offset of 2 on the second
        // glyph give 0 and 12, and a third starts at 22.
        places[i] = {0, x + offset.x, static_cast<double>(-offset.y)};
        x += run.advances[i];
    }
    setColour(m_cairo, m_state.textColour);
    showGlyphs(font, glyphs, places);

    TextBars bars = getTextBars(font, width);
    for (const Bounds& bar : std::span(bars.bars).first(bars.count)) {
        cairo_rectangle(m_cairo, bar.left, bar.top, bar.right - bar.left, bar.bottom - bar.top);
        cairo_fill(m_cairo);
    }
    requireMemory(m_cairo);
}

void CairoSurface::showGlyphs(
    const Font& font, std::span<const GlyphNumber> glyphs, std::span<const cairo_glyph_t> places)
{
    const Typeface& typeface = font.getTypeface();
    const FontStyle& style = typeface.getStyle();
    // Very large or long drawn letters can't be had as pixels, and the attempt would end all drawing.
    auto [smaller, larger] = std::minmax({font.getEmWidth(), font.getEmHeight()});
    const bool areShapes = larger > 2000 || larger > 50 * smaller;

    std::vector<cairo_glyph_t> shown;
    // One cairo call can show only one face at one angle, so the run is cut into stretches that
    // share both. The first glyph matches itself, so each round moves on by at least one.
    for (std::size_t start = 0, end = 0; start < glyphs.size(); start = end) {
        const Typeface::Glyph first = typeface.getGlyph(glyphs[start]);
        shown.clear();
        for (end = start; end < glyphs.size(); ++end) {
            const Typeface::Glyph glyph = typeface.getGlyph(glyphs[end]);
            if (glyph.face != first.face || glyph.turned != first.turned)
                break;
            cairo_glyph_t place = places[end];
            place.index = glyph.index;
            if (glyph.turned) {
                const PathPoint turned = font.getTurnedPlace(glyphs[end]);
                place.x += turned.x;
                place.y += turned.y;
            }
            shown.push_back(place);
        }

        cairo_font_face_t* face = first.face
            ? first.face->getDrawingFace(first.face->needsEmboldening(style), first.face->needsSlanting(style))
            : nullptr;
        // Outlines also serve stretches without a drawing face. The places are cairo's own
        // coordinates, hence the half pixel taken off.
        if (!face || areShapes) {
            for (std::size_t i = start; i < end; ++i) {
                const Transform place {1, 0, 0, 1, places[i].x - 0.5, places[i].y - 0.5};
                addPath(font.getOutline(glyphs[i]), place);
                cairo_fill(m_cairo);
            }
            continue;
        }
        cairo_matrix_t size {font.getEmWidth(), 0, 0, font.getEmHeight(), 0, 0};
        // A quarter turn to the left: the letter's x axis points up in the text's frame and is
        // scaled by the em height, its y axis points right.
        if (first.turned)
            size = {0, -font.getEmHeight(), font.getEmWidth(), 0, 0, 0};
        cairo_set_font_face(m_cairo, face);
        cairo_set_font_matrix(m_cairo, &size);
        cairo_show_glyphs(m_cairo, shown.data(), static_cast<int>(shown.size()));
    }
}

} // namespace

std::unique_ptr<Surface> createCairoSurface(cairo_surface_t* target, const SurfaceInfo& info)
{
    return std::make_unique<CairoSurface>(target, info);
}

std::unique_ptr<Surface> createBitmapSurface(Bitmap& bitmap)
{
    // Drawing doesn't keep the opacity byte, and the saved source file and identity would describe
    // the old pixels.
    bitmap.hasOpacity = false;
    bitmap.pixelsChanged();
    // Cairo draws straight into the bitmap's memory, so the bitmap must outlive the surface and
    // its pixels must not be reallocated meanwhile. The image lives on after this scope by the
    // reference that the new surface's context holds.
    const Image target(cairo_image_surface_create_for_data(reinterpret_cast<unsigned char*>(bitmap.pixels.data()),
        CAIRO_FORMAT_RGB24, bitmap.width, bitmap.height, bitmap.width * 4));
    const SurfaceInfo info {.horizontalDpi = static_cast<std::int32_t>(std::lround(bitmap.horizontalDpi)),
        .verticalDpi = static_cast<std::int32_t>(std::lround(bitmap.verticalDpi)),
        .size = {bitmap.width, bitmap.height},
        .physicalSize = {bitmap.width, bitmap.height}};
    return createCairoSurface(target.get(), info);
}

} // namespace plat

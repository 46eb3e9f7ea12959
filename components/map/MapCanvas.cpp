/*
 * Draws the shapes of a map on a surface and works out how large the symbols of a theme are.
 * Positions and sizes arrive in points and are turned into units of the surface just before
 * drawing. Rectangles, symbols, pies and bars all end in drawPath, while texts go to the surface
 * with a font of scaled height. MapThemeScale reads the values of a control once, in its
 * constructor, and its methods then answer from the largest measure and the full size kept there.
 */
#include "map/MapCanvas.h"

#include <numbers>

using Point = MapCanvas::Point;

static constexpr double fullTurn = 2 * std::numbers::pi;
static constexpr double measuringSize = 1000; // of the fonts that only measure

static std::shared_ptr<plat::Font> findFont(const MapTextStyle& style, double height)
{
    plat::FontDescription font;
    font.height = -std::max(static_cast<std::int32_t>(std::lround(height)), 1);
    font.weight = style.isBold ? 700 : 400;
    font.face = style.face.string();
    return plat::findFont(font);
}

// Widths are taken from a font of height 1000 and scaled down, so they don't depend on the surface
// and lose little to rounding. A width of 5200 there is 52 points at size 10.
double MapTextStyle::measure(const KTString& text) const
{
    return findFont(*this, measuringSize)->getWidth(text) * size / measuringSize;
}

KTString MapTextStyle::shorten(const KTString& text, double width) const
{
    if (measure(text) <= width)
        return text;
    // The room left beside the ellipsis, in units of the measuring font: at size 10, a width of 60
    // and an ellipsis of 10 points leave 50 / 10 * 1000 = 5000. The ellipsis is added even where
    // it is wider than the width itself.
    const double room = std::max(width - measure(u"…"), 0.0) / size * measuringSize;
    const std::size_t count = findFont(*this, measuringSize)->getFittingCount(text, static_cast<std::int32_t>(room));
    return KTString(text.view().substr(0, count)) + u"…";
}

void addCircle(plat::Path& path, Point centre, double diameter)
{
    // The path starts at the right of the circle, where the arc has its angle 0.
    path.moveTo({centre.x + diameter / 2, centre.y});
    path.addArc(centre, {diameter / 2, diameter / 2}, 0, fullTurn);
    path.close();
}

// Neighbours differ in brightness too.
plat::Colour getFieldColour(std::size_t field)
{
    static constexpr plat::Colour colours[] = {0x8C5A2B, 0x3CA8F2, 0x5A8C2E, 0xE6C49A, 0x3A3AB8, 0x9CD6B0, 0x8A4C74,
        0x8CDCF5, 0x505050, 0xC0B4EE, 0x8C8C1E, 0xD0D0D0};
    return colours[field % std::size(colours)];
}

// --- The canvas

MapCanvas::MapCanvas(plat::Surface& surface, const plat::Rect& target, double widthInPoints)
    : m_surface(surface)
    , m_origin {static_cast<double>(target.left), static_cast<double>(target.top)}
    , m_scale(target.width() / widthInPoints)
{
    // The destructor restores this state, with its clip, colours and font. Each canvas must
    // restore exactly once, which is why it can't be copied.
    m_surface.save();
    m_surface.intersectClip(target);
    m_surface.setBackground(false, mapPaperColour);
    m_surface.setTextAlign(plat::TextAlign::left);
}

Point MapCanvas::toSurface(Point point) const
{
    // Each coordinate is limited by itself to 4194304 either way, which also keeps the casts to 32
    // bits in drawText within range.
    constexpr double far = 1 << 22; // a strong zoom takes most of a layer beyond what a surface can address
    return {
        std::clamp(m_origin.x + point.x * m_scale, -far, far), std::clamp(m_origin.y + point.y * m_scale, -far, far)};
}

// The path is taken by value because its points are converted in place. Without a fill or a line,
// the surface gets a null brush or pen, and the colour 0 set here stays unused.
void MapCanvas::drawPath(plat::Path path, std::optional<plat::Colour> fill, std::optional<Line> line)
{
    if (path.isEmpty())
        return;
    for (Point& point : path.points)
        point = toSurface(point);
    plat::Brush brush;
    brush.colour = fill.value_or(0);
    plat::Pen pen {.width = line ? toUnits(line->width) : 0, .colour = line ? line->colour : 0};
    m_surface.drawPath(path, line ? &pen : nullptr, fill ? &brush : nullptr);
}

void MapCanvas::drawRectangle(Point corner, MapSize size, plat::Colour fill, std::optional<Line> line)
{
    plat::Path path;
    path.addRectangle(corner.x, corner.y, corner.x + size.width, corner.y + size.height);
    drawPath(std::move(path), fill, line);
}

void MapCanvas::drawText(Point leftMiddle, const KTString& text, const MapTextStyle& style, plat::Colour colour)
{
    std::shared_ptr<plat::Font> font = findFont(style, style.size * m_scale);
    const Point at = toSurface(leftMiddle);
    // The surface wants the upper corner, so the text moves up by half its height: with a height
    // of 20, it starts 10 units above the middle.
    const plat::Point corner {
        static_cast<std::int32_t>(at.x), static_cast<std::int32_t>(at.y) - font->getMetrics().height / 2};
    m_surface.setFont(std::move(font));
    m_surface.setTextColour(colour);
    m_surface.drawText(corner, text);
}

// --- Symbols. Their shapes are made around the origin, with a size of 1.

static plat::Path makeBuiltInShape(std::int16_t character)
{
    struct Shape {
        std::int16_t character;
        int corners;
        double firstAngle; // in turns, clockwise from the top
        double radius;
        double innerRadius; // of every second corner
    };
    // Equal radii make a regular polygon. Ten corners that alternate between 0.65 and 0.27 make a
    // star of five points, and a first angle of 0.125 gives a square with upright sides.
    static constexpr Shape shapes[] = {
        {33, 4, 0.125, 0.62, 0.62},
        {34, 4, 0, 0.6, 0.6},
        {36, 10, 0, 0.65, 0.27},
        {37, 3, 0, 0.65, 0.65},
        {38, 3, 0.5, 0.65, 0.65},
    };
    plat::Path path;
    const Shape* shape = std::ranges::find(shapes, character, &Shape::character);
    // A character that isn't in the table is drawn as a circle.
    if (shape == std::end(shapes)) {
        addCircle(path, {}, 1);
        return path;
    }
    for (int corner = 0; corner < shape->corners; ++corner) {
        const double angle = (shape->firstAngle + static_cast<double>(corner) / shape->corners) * fullTurn;
        const double radius = corner % 2 == 0 ? shape->radius : shape->innerRadius;
        // The y axis points down, so angle 0 lies at the top and growing angles run clockwise.
        // Three corners from 0 stand at 0, 120 and 240 degrees.
        const Point point {radius * std::sin(angle), -radius * std::cos(angle)};
        corner == 0 ? path.moveTo(point) : path.lineTo(point);
    }
    path.close();
    return path;
}

static plat::Path makeCharacterShape(const MapSymbolStyle& symbol)
{
    plat::FontDescription description;
    description.height = -static_cast<std::int32_t>(measuringSize);
    // Bold raises a lighter weight to 700 and leaves a heavier one as it is.
    description.weight = symbol.font.bold ? std::max<std::int32_t>(symbol.font.weight, 700) : symbol.font.weight;
    description.italic = symbol.font.italic;
    description.characterSet = static_cast<std::uint8_t>(symbol.font.charset);
    description.face = symbol.font.name.string();
    const std::shared_ptr<plat::Font> font = plat::findFont(description);
    plat::GlyphLine line;
    font->shapeLine(KTString(static_cast<char16_t>(symbol.character)), line);
    plat::Path path = line.glyphs.empty() ? plat::Path() : font->getOutline(line.glyphs.front());

    MapBounds bounds;
    for (const Point point : path.points)
        bounds.include(MapPoint {point.x, point.y});
    // The longer side becomes 1 and the proportions stay: an outline of 700 by 500 becomes 1 by
    // 0.71. The lower limit of 1 prevents a division by 0 when the outline has no extent.
    const double extent = std::max({bounds.width(), bounds.height(), 1.0});
    for (Point& point : path.points)
        point = {(point.x - bounds.centre().x) / extent, (point.y - bounds.centre().y) / extent};
    return path;
}

// A negative size gives a hollow symbol.
void MapCanvas::drawSymbol(Point centre, double size, const MapSymbolStyle& symbol)
{
    // The parts are painted from back to front: the opaque square, the shadow, the rim and the
    // symbol itself. Another order would hide the symbol.
    const plat::Path shape = symbol.font.name.equalsNoCase(MapSymbolFont::builtInFace)
        ? makeBuiltInShape(symbol.character)
        : makeCharacterShape(symbol);
    const double extent = std::abs(size);
    double cosine = extent * std::cos(symbol.rotation * fullTurn / 360);
    double sine = extent * std::sin(symbol.rotation * fullTurn / 360);
    auto placed = [&](double offset) {
        plat::Path path = shape;
        for (Point& point : path.points)
            point = plat::Transform {cosine, -sine, sine, cosine, centre.x + offset, centre.y + offset}.apply(point);
        return path;
    };
    // The square reaches 0.65 of the size from the centre, as far as the outermost corners of the
    // built-in shapes, so it holds them at any rotation.
    if (symbol.opaque)
        drawRectangle(
            {centre.x - extent * 0.65, centre.y - extent * 0.65}, {extent * 1.3, extent * 1.3}, symbol.fontBackColour);
    if (symbol.shadow)
        drawPath(placed(extent / 12), mapBorderColour, {});
    // This line comes first, so that the fill of the symbol covers the part of it that lies inside
    // the shape.
    drawPath(placed(0), {}, Line {symbol.fontBackColour, symbol.halo ? 3 : 0.8});
    drawPath(placed(0), size < 0 ? symbol.fontBackColour : symbol.fontColour,
        Line {symbol.fontColour, size < 0 ? 0.8 : 0.1});
}

// Only positive values count. Of 3, -1 and 1 the total is 4, so the first slice takes three
// quarters and the last one quarter. Each keeps the colour of its own field, even after a skipped
// one.
void MapCanvas::drawPie(Point centre, double diameter, std::span<const double> values)
{
    double total = 0;
    for (const double value : values)
        total += std::max(value, 0.0);
    double angle = -fullTurn / 4;
    for (std::size_t field = 0; field < values.size(); ++field) {
        // When no value is positive, this also keeps the division by a total of 0 from being
        // reached.
        if (values[field] <= 0)
            continue;
        plat::Path slice;
        // A slice that fills the whole circle leaves out the centre, or a radius would be drawn
        // across it.
        if (values[field] < total)
            slice.moveTo(centre);
        const double end = angle + values[field] / total * fullTurn;
        slice.addArc(centre, {diameter / 2, diameter / 2}, std::exchange(angle, end), end);
        slice.close();
        drawPath(std::move(slice), getFieldColour(field), Line {mapPaperColour, 0.5});
    }
}

void MapCanvas::drawBars(Point base, double width, std::span<const double> heights)
{
    const double barWidth = width / static_cast<double>(heights.size());
    for (std::size_t field = 0; field < heights.size(); ++field) {
        // A positive bar stands on the base and a negative one hangs from it: 8 starts 8 points
        // above the base, and -5 starts at the base and reaches 5 below.
        const Point corner {
            base.x - width / 2 + barWidth * static_cast<double>(field), base.y - std::max(heights[field], 0.0)};
        drawRectangle(corner, {barWidth, std::abs(heights[field])}, getFieldColour(field), Line {mapPaperColour, 0.3});
    }
    // Drawn last, so that the bars don't cover it.
    plat::Path line;
    line.moveTo({base.x - width / 2 - 1, base.y});
    line.lineTo({base.x + width / 2 + 1, base.y});
    drawPath(std::move(line), {}, Line {mapTextColour, 0.5});
}

// --- The scale of a theme

MapThemeScale::MapThemeScale(const MapControl& control)
    : theme(*control.theme)
{
    // The theme is a reference into the control, so a scale must not be used after the control is
    // gone or unbind has reset its theme.
    constexpr double normalShare = 0.125; // of the shorter side of the map
    constexpr double normalSymbolSize = 180000;
    constexpr double mostDotsInRegion = 200;
    constexpr double mostDots = 4000;

    std::vector<double> measures;
    double total = 0;
    for (std::size_t feature = 0; feature < control.getBoundLayer()->getFeatures().size(); ++feature) {
        if (const MapControl::FeatureData* data = control.getFeatureData(feature)) {
            measures.push_back(getMeasure(data->values));
            largest = std::max(largest, std::abs(measures.back()));
            total += std::abs(measures.back());
        }
    }
    // Diameters and bar heights are divided by this.
    largest = largest > 0 ? largest : 1;

    // Many symbols must be smaller than a few.
    double side = std::min(control.visibleArea.width, control.visibleArea.height);
    // Up to 15 features get the full share, 63 get sqrt(16 / 64) = half of it, and from 99 on it
    // stays at 0.4. On a side of 200 points these are 25, 12.5 and 10.
    double normal =
        side * normalShare * std::clamp(std::sqrt(16.0 / static_cast<double>(measures.size() + 1)), 0.4, 1.0);
    // A factor that isn't finite counts as 1. The upper limit is side + 1 because clamp needs
    // limits in order, even for a side of 0.
    auto limit = [&](double factor) {
        return std::isfinite(factor) ? std::clamp(normal * factor, 1.0, side + 1) : normal;
    };
    fullSize = limit(theme.type == MapThemeType::graduatedSymbol
            ? 0.85 * static_cast<double>(theme.symbol.font.size) / normalSymbolSize
            : theme.size / MapTheme::normalSize);
    // Each field adds 0.24 until the cap of 1.2, which five fields reach.
    barsWidth = limit(
        theme.width / MapTheme::normalSize * std::min(0.24 * static_cast<double>(control.getFields().size()), 1.2));
    // The larger quotient meets both limits on the number of dots. A largest value of 1000 and a
    // total of 30000 give 5 and 7.5, so 7.5 is rounded.
    dotValue = roundUpToStep(std::max(largest / mostDotsInRegion, total / mostDots));
    dotSize = theme.hasLargeDots ? 2.6 : 1.5;
    if (theme.type == MapThemeType::ranged)
        ranges = makeRanges(theme, std::move(measures));
}

// For the values 3, -4 and 2, a pie has the measure 5, bars have 4, and other themes have 3, the
// first value.
double MapThemeScale::getMeasure(std::span<const double> values) const
{
    if (theme.type != MapThemeType::pie && theme.type != MapThemeType::bar)
        return values.empty() ? 0 : values.front();
    double measure = 0;
    for (const double value : values)
        measure = theme.type == MapThemeType::pie ? measure + std::max(value, 0.0) : std::max(measure, std::abs(value));
    return measure;
}

// The area is in proportion to the value, but no symbol vanishes.
double MapThemeScale::getDiameter(double measure) const
{
    if (theme.type == MapThemeType::pie && !theme.isGraduated)
        return fullSize * 0.8;
    // A quarter of the largest measure gives half the diameter. Measures below a hundredth of the
    // largest all get a tenth of it.
    return fullSize * std::max(std::sqrt(std::abs(measure) / largest), 0.1);
}

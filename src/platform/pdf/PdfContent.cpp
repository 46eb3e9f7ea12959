/*
 * Appends the operators of a page to one text buffer, from start() to finish(). The clip has to be
 * settled with clipFor() before the mix is set and anything is drawn, because a change of clip
 * makes setClip() go back to the saved state and forget the remembered settings. Strings leave
 * their BT block open for the next string, and calls that can't stand inside one end it first.
 * Settings written between q and Q must stay out of m_state, since the reader drops them at the Q.
 */
#include "platform/pdf/PdfContent.h"

namespace plat {

namespace {

bool contains(const Rect& rect, const Bounds& bounds)
{
    return bounds.left >= rect.left && bounds.top >= rect.top && bounds.right <= rect.right
        && bounds.bottom <= rect.bottom;
}

bool overlaps(const Rect& rect, const Bounds& bounds)
{
    return bounds.left <= rect.right && bounds.top <= rect.bottom && bounds.right >= rect.left
        && bounds.bottom >= rect.top;
}

// May return false although the region contains the bounds; that only costs a clip.
bool contains(const Region& region, const Bounds& bounds)
{
    // Rectangles are tested one at a time, so bounds that spread over two neighbours count as not
    // contained.
    return region.outlines.empty()
        && (region.unlimited
            || std::ranges::any_of(region.rectangles, [&](const Rect& rect) { return contains(rect, bounds); }));
}

} // namespace

// On a sheet 3300 units high with an offset of 50, a device y of 100 becomes 3300 - 50 - 100 =
// 3150. At 600 dpi a unit is 72 / 600 = 0.12 points.
PdfContent::PdfContent(const SurfaceInfo& info)
    : m_flip {1, 0, 0, -1, static_cast<double>(info.printableOffset.x),
        static_cast<double>(info.physicalSize.height - info.printableOffset.y)}
    , m_scale(72.0 / info.horizontalDpi)
{
}

void PdfContent::start()
{
    m_text.clear();
    // The scale stands before the q, so the Q in setClip() doesn't undo it.
    m_text << Transform {m_scale, 0, 0, m_scale} << "cm q\n";
    m_state = {};
    const Region unlimited;
    m_clip = unlimited; // copied, which keeps the capacity
    m_isInText = false;
    m_usesBlending = false;
}

std::string_view PdfContent::finish()
{
    endText();
    return (m_text << "Q").view();
}

void PdfContent::endText()
{
    if (std::exchange(m_isInText, false))
        m_text << "ET\n";
}

bool PdfContent::clipFor(const Bounds& bounds, const Region& region, const Rect* limit)
{
    if (contains(region, bounds) && (!limit || contains(*limit, bounds))) {
        if (!contains(m_clip, bounds))
            setClip({});
        return true;
    }
    m_limited = region;
    if (limit)
        m_limited.intersect(*limit);
    // This returns before anything is written, so m_clip still agrees with the reader's clip.
    // Outlines aren't tested here.
    if (!m_limited.unlimited
        && std::ranges::none_of(m_limited.rectangles, [&](const Rect& rect) { return overlaps(rect, bounds); }))
        return false;
    if (m_limited != m_clip)
        setClip(m_limited);
    return true;
}

// A clip can only be widened by going back to the state that was saved at the start of the page.
void PdfContent::setClip(const Region& clip)
{
    endText();
    m_text << "Q q\n";
    m_state = {};
    m_clip = clip;
    if (!clip.unlimited) {
        // The rectangles form one path, so the clip is their union. The operator re starts at the
        // lower left corner: with a flip of 50 and 3250, the edges 10, 20, 110, 70 give 60 3180
        // 100 50.
        for (const Rect& rect : clip.rectangles)
            m_text << rect.left + m_flip.dx << m_flip.dy - rect.bottom << rect.width() << rect.height() << "re ";
        m_text << "W n\n";
    }
    for (const auto& outline : clip.outlines) {
        addPath(*outline, {.dx = 0.5, .dy = 0.5});
        // An empty outline must hide everything, so a rectangle without area gives W a path to
        // clip to.
        m_text << (outline->isEmpty() ? "0 0 0 0 re " : "") << (outline->winding ? "W n\n" : "W* n\n");
    }
}

void PdfContent::setMix(Mix mix)
{
    static constexpr std::string_view names[] = {"/Normal", "/Darken", "/Lighten", "/Difference"};
    if (std::exchange(m_state.mix, mix) == mix)
        return;
    m_text << names[static_cast<int>(mix)] << " gs\n";
    m_usesBlending = true;
}

void PdfContent::setColour(Colour& current, Colour colour, std::string_view operation)
{
    if (std::exchange(current, colour) == colour)
        return;
    // The lowest byte is red: 0x0080FF is written as 1 0.50196 0.
    m_text << (colour & 0xFF) / 255.0 << (colour >> 8 & 0xFF) / 255.0 << (colour >> 16 & 0xFF) / 255.0 << operation;
}

void PdfContent::setStroke(const Stroke& stroke, Colour colour)
{
    // PDF counts line ends as 0 butt, 1 round, 2 square, and corners as 0 mitred, 1 round, 2
    // bevelled.
    static constexpr int caps[] = {1, 2, 0}; // by PenEnd
    static constexpr int joins[] = {1, 2, 0}; // by PenCorner
    setColour(m_state.strokeColour, colour, "RG\n");
    if (std::exchange(m_state.stroke, stroke) == stroke)
        return;
    m_text << stroke.width << "w " << caps[static_cast<int>(stroke.end)] << "J "
           << joins[static_cast<int>(stroke.corner)] << "j[";
    for (const double length : std::span(stroke.dashes).first(stroke.dashCount))
        m_text << length;
    m_text << "]0 d\n";
}

void PdfContent::addPath(const Path& path, const Transform& toDevice)
{
    static constexpr struct {
        int points;
        std::string_view name;
    } operations[] = {{1, "m "}, {1, "l "}, {3, "c "}, {0, "h "}}; // by Path::Step
    const Transform transform = toDevice.then(m_flip);
    // The steps consume the points in order, so the path must hold as many as they need: three for
    // a curve, none for closing.
    auto next = path.points.begin();
    for (const Path::Step step : path.steps) {
        const auto& operation = operations[static_cast<int>(step)];
        for (int i = 0; i < operation.points; ++i) {
            const PathPoint point = transform.apply(*next++);
            m_text << point.x << point.y;
        }
        m_text << operation.name;
    }
}

void PdfContent::fill(const Path& path, const Transform& transform, Colour colour)
{
    if (path.isEmpty())
        return;
    endText();
    // The colour has to come first, as no colour operator may stand between building a path and
    // painting it.
    setColour(m_state.fillColour, colour, "rg\n");
    addPath(path, transform);
    m_text << (path.winding ? "f\n" : "f*\n");
}

void PdfContent::fillWithPattern(const Path& path, const Transform& transform, PdfObject pattern)
{
    // The pattern replaces the fill colour only up to the Q, so m_state.fillColour remains right.
    endText();
    (m_text << "q/Pattern cs").addName(pattern) << "scn ";
    addPath(path, transform);
    m_text << (path.winding ? "f Q\n" : "f* Q\n");
}

void PdfContent::stroke(const Path& path, const Transform& transform, const Stroke& stroke, Colour colour)
{
    if (path.isEmpty())
        return;
    endText();
    setStroke(stroke, colour);
    addPath(path, transform);
    m_text << "S\n";
}

void PdfContent::strokeInside(const Path& outline, const Transform& transform, const HatchLines& hatch, Colour colour)
{
    endText();
    // Set before the q, so that the pen outlasts the Q as m_state says. The call of stroke() below
    // then finds no setting to change.
    setStroke(hatch.stroke, colour);
    m_text << "q ";
    addPath(outline, transform);
    m_text << (outline.winding ? "W n\n" : "W* n\n");
    stroke(hatch.lines, {}, hatch.stroke, colour);
    m_text << "Q\n";
}

void PdfContent::drawImage(PdfObject image, const Transform& fromUnitSquare)
{
    endText();
    (m_text << "q " << fromUnitSquare.then(m_flip) << "cm").addName(image) << "Do Q\n";
}

// Leaves the literal string open for addCodes(); endString() or startNextString() closes it.
void PdfContent::startString(const TextStyle& style, const Transform& toDevice)
{
    setColour(m_state.fillColour, style.colour, "rg\n");
    const bool isOutlined = style.outlineWidth > 0;
    if (isOutlined)
        setStroke({.width = style.outlineWidth, .corner = PenCorner::round}, style.colour);
    if (!std::exchange(m_isInText, true)) {
        m_text << "BT\n";
        m_lineStart = PathPoint();
    }
    if (std::exchange(m_state.outlinesText, isOutlined) != isOutlined)
        m_text << (isOutlined ? "2 Tr\n" : "0 Tr\n");
    if (m_state.font != style.font || m_state.fontSize != style.size) {
        m_text.addName(style.font->object) << style.size << "Tf\n";
        m_state.font = style.font;
        m_state.fontSize = style.size;
    }

    // Relative moves are shorter and compress better. They add up exactly only in whole units.
    PathPoint start {toDevice.dx + m_flip.dx, m_flip.dy - toDevice.dy};
    const bool isPlain = toDevice.xx == 1 && toDevice.xy == 0 && toDevice.yx == 0 && toDevice.yy == -1
        && start.x == std::trunc(start.x) && start.y == std::trunc(start.y);
    // Td counts from the start of the last string: from 100 3000 to 100 2950 it gets 0 -50. After
    // a scaled or turned string it would move along that string's axes, so the next one needs a
    // Tm.
    if (isPlain && m_lineStart)
        m_text << start.x - m_lineStart->x << start.y - m_lineStart->y << "Td(";
    else
        m_text << toDevice.then(m_flip) << "Tm(";
    m_lineStart = isPlain ? std::optional(start) : std::nullopt;
}

} // namespace plat

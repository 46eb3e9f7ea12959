// Drawing borders.
#include "ktlib/drawing/KTPort.h"
#include "reportdef/format/RDAdornmentType.h"

using Border = RDAdornmentTypeInstance;

namespace {

// Paints one border onto a port's surface. The constructor turns twips into view pixels and works
// out nested rectangles for the gap, the inner line and the outermost line. draw() then works with
// those pixels alone, in the order background, lines, shadow. The border and the surface are held
// by reference, so both must outlive the drawing.
class BorderDrawing {
public:
    BorderDrawing(const Border&, const TwipRect& object, KTPort&);
    void draw();

private:
    enum class Edge : std::uint8_t { top, right, bottom, left };

    plat::Size getThickness(VXLineStyle) const;
    std::optional<plat::Brush> getBackground() const;
    void fill(const plat::Rect&, plat::Colour);
    void drawRounded();
    void drawEdge(Edge, VXLineStyle);
    plat::Rect getBand(const plat::Rect&, Edge) const;
    void drawThinLine(Edge, plat::PenStyle);
    void drawShadow();

    const Border& m_border;
    plat::Surface& m_surface;
    plat::Size m_width; // of a line
    plat::Size m_single; // what lines take from the object outwards
    plat::Size m_double;
    plat::Size m_corner;
    plat::Size m_shadow;
    plat::Rect m_content; // without the gap
    plat::Rect m_object; // with the gap
    plat::Rect m_inner; // around which the inner one of two lines runs
    plat::Rect m_outer; // around the outermost lines
};

bool isInside(const Border& border) { return border.placement == Border::Placement::inside; }

// Moves the four edges outwards by separate amounts. Negative amounts move them inwards, which
// inside placement and drawRounded() rely on.
plat::Rect grown(const plat::Rect& rect, std::int32_t left, std::int32_t top, std::int32_t right, std::int32_t bottom)
{
    return {rect.left - left, rect.top - top, rect.right + right, rect.bottom + bottom};
}

BorderDrawing::BorderDrawing(const Border& border, const TwipRect& object, KTPort& port)
    : m_border(border)
    , m_surface(port.getSurface())
{
    // The length is limited before it is converted, and the result is at least one pixel in both
    // directions, so a hairline stays visible at small scales and a width of 0 still draws. Width
    // and height are kept apart because the two axes may scale differently.
    auto toPixels = [&](Twips length) {
        const TwipPoint limited = port.limitPoint({length, length});
        const plat::Size size = port.docSizeToViewSize({limited.x, limited.y});
        return plat::Size {std::max(size.width, 1), std::max(size.height, 1)};
    };
    m_width = m_single = toPixels(border.getSingleThickness());
    m_double = toPixels(border.getDoubleThickness());
    // Unlike line widths, the corner and the shadow have no minimum here, so at small scales they
    // may shrink to nothing.
    m_corner = port.docSizeToViewSize(border.cornerSize);
    m_shadow = port.docSizeToViewSize({Border::shadowWidth, Border::shadowWidth});
    m_content = port.docRectToViewRect(port.limitRect(object));
    m_object = port.docRectToViewRect(port.limitRect(border.adjustRectForGap(object)));

    // getThickness() reads m_single and m_double, so both have to be set before this point.
    const plat::Size left = getThickness(border.leftLineStyle);
    const plat::Size top = getThickness(border.topLineStyle);
    const plat::Size right = getThickness(border.rightLineStyle);
    const plat::Size bottom = getThickness(border.bottomLineStyle);
    m_inner = m_object;
    // Here the left side grows by the right line's thickness and the top by the bottom line's, and
    // the other way round. RDAdornmentTypeInstance::getOuterBounds() exchanges them in the same
    // way.
    if (border.placement == Border::Placement::outsideExchanged) {
        m_outer = grown(m_object, right.width, bottom.height, left.width, top.height);
        return;
    }
    auto single = [&](const plat::Size& thickness) { return thickness.width > 0 ? m_single : plat::Size(); };
    // Single lines leave the outer rectangle on the object, while double lines pull it inwards to
    // where the second line lies. With a single thickness of 1 and a double one of 3, the left
    // edge grows by 1 - 3 = -2, so the lines cover pixels 0 and 2 counted from the object's edge.
    if (isInside(border)) {
        m_outer = grown(m_object, single(left).width - left.width, single(top).height - top.height,
            single(right).width - right.width, single(bottom).height - bottom.height);
    } else {
        // Outside, the first line touches the object and the second ends at the full thickness.
        // With thicknesses of 1 and 3, the inner rectangle grows by 1 and the outer one by 3,
        // which leaves one free pixel between the lines.
        m_inner = grown(m_object, single(left).width, single(top).height, single(right).width, single(bottom).height);
        m_outer = grown(m_object, left.width, top.height, right.width, bottom.height);
    }
}

// Returns nothing for an edge without a line.
plat::Size BorderDrawing::getThickness(VXLineStyle style) const
{
    // The default also covers noLine, neverRounded and unlisted numbers from files, none of which
    // take up room.
    switch (style) {
    case vxLSSingleLine:
    case vxLSDashLine:
    case vxLSDotLine:
        return m_single;
    case vxLSDoubleLine:
        return m_double;
    default:
        return {};
    }
}

std::optional<plat::Brush> BorderDrawing::getBackground() const
{
    // Without a colour the fill style doesn't matter, and callers take the empty result to mean
    // that nothing is painted.
    if (m_border.backgroundColour == Border::noColour)
        return std::nullopt;
    auto hatched = [&](plat::Hatch hatch) {
        return plat::Brush {.style = plat::BrushStyle::hatched, .colour = m_border.backgroundColour, .hatch = hatch};
    };
    switch (m_border.fillStyle) {
    case Border::FillStyle::solid:
        return plat::Brush {.colour = m_border.backgroundColour};
    case Border::FillStyle::horizontal:
        return hatched(plat::Hatch::horizontal);
    case Border::FillStyle::vertical:
        return hatched(plat::Hatch::vertical);
    case Border::FillStyle::cross:
        return hatched(plat::Hatch::cross);
    case Border::FillStyle::rising:
        return hatched(plat::Hatch::rising);
    case Border::FillStyle::falling:
        return hatched(plat::Hatch::falling);
    case Border::FillStyle::diagonalCross:
        return hatched(plat::Hatch::diagonalCross);
    case Border::FillStyle::none:
        break;
    }
    return std::nullopt; // also for numbers that aren't listed
}

void BorderDrawing::draw()
{
    // Pen, brush and background settings are changed below. The matching restore() at the end
    // gives the port back as it was, so no path may return between the two.
    m_surface.save();
    m_surface.setBackground(false, m_surface.getState().background);
    // Any drawn line is at least one pixel thick, so a width above 0 is a sure sign of a line.
    const bool hasLine = getThickness(m_border.leftLineStyle).width > 0 || getThickness(m_border.topLineStyle).width > 0
        || getThickness(m_border.rightLineStyle).width > 0 || getThickness(m_border.bottomLineStyle).width > 0;
    const bool isThin = m_object.width() < m_width.width || m_object.height() < m_width.height;

    // A rounded border gets its background from drawRounded() instead, since a plain rectangle
    // would show beyond the rounded corners.
    if (std::optional<plat::Brush> background = getBackground(); background && !m_border.isRounded())
        m_surface.fillRectangle(m_object, *background);
    if (isInside(m_border) && isThin && hasLine) { // the object has no room for more than its line
        fill(m_object, m_border.borderColour);
    } else if (m_border.isRounded()) {
        drawRounded();
    } else {
        drawEdge(Edge::top, m_border.topLineStyle);
        drawEdge(Edge::right, m_border.rightLineStyle);
        drawEdge(Edge::bottom, m_border.bottomLineStyle);
        drawEdge(Edge::left, m_border.leftLineStyle);
    }
    if (m_border.hasDropShadow)
        drawShadow();
    m_surface.restore();
}

void BorderDrawing::fill(const plat::Rect& rect, plat::Colour colour)
{
    // Bands and shadow strips can come out empty, for instance when the shadow shrinks to 0
    // pixels.
    if (!rect.isEmpty())
        m_surface.fillRectangle(rect, plat::Brush {.colour = colour});
}

void BorderDrawing::drawRounded()
{
    const std::optional<plat::Brush> background = getBackground();
    const VXLineStyle style = m_border.topLineStyle; // all four are alike
    // Without a line the outline takes the background's colour, so a rounded background can be
    // drawn alone.
    plat::Pen pen {.width = 0, .colour = m_border.backgroundColour};
    if (Border::hasLine(style)) {
        // Styles other than dash and dot, the double line included, keep the pen's default style
        // and give one outline.
        pen = {.width = m_width.height, .colour = m_border.borderColour};
        if (style == vxLSDashLine || style == vxLSDotLine)
            pen.style = style == vxLSDashLine ? plat::PenStyle::dash : plat::PenStyle::dot;
    } else if (!background) {
        return;
    }
    m_surface.setPen(pen);
    m_surface.setBrush(background.value_or(plat::Brush {.style = plat::BrushStyle::hollow}));
    // The outline is pulled in by half the pen's width, rounded up, to keep the stroke within
    // m_outer. Pen widths of 1, 2 and 3 give -1, -1 and -2, and a width of 0 gives 0.
    const std::int32_t inset = -(pen.width + 1) / 2;
    m_surface.drawRoundedRectangle(grown(m_outer, inset, inset, inset, inset), m_corner);
}

// --- Single edges

// Along the inside of the rectangle's edge.
plat::Rect BorderDrawing::getBand(const plat::Rect& rect, Edge edge) const
{
    // Bands run the full length of their edge, so neighbouring ones overlap in the corners and
    // leave no notch there.
    switch (edge) {
    case Edge::top:
        return {rect.left, rect.top, rect.right, rect.top + m_width.height};
    case Edge::right:
        return {rect.right - m_width.width, rect.top, rect.right, rect.bottom};
    case Edge::bottom:
        return {rect.left, rect.bottom - m_width.height, rect.right, rect.bottom};
    case Edge::left:
        break;
    }
    return {rect.left, rect.top, rect.left + m_width.width, rect.bottom};
}

void BorderDrawing::drawEdge(Edge edge, VXLineStyle style)
{
    constexpr Twips widestPattern = 20; // wider lines are drawn without gaps
    const bool isPattern = style == vxLSDashLine || style == vxLSDotLine;
    // The limit is compared in twips, before scaling, so the zoom doesn't change whether a pattern
    // appears. A dashed line of 30 twips goes on to the code below and becomes a solid band.
    if (isPattern && m_border.lineWidth <= widestPattern)
        return drawThinLine(edge, style == vxLSDashLine ? plat::PenStyle::dash : plat::PenStyle::dot);
    // This is one of the two lines. The other comes from the next test, which a double line also
    // passes.
    if (style == vxLSDoubleLine)
        fill(getBand(m_inner, edge), m_border.borderColour);
    if (getThickness(style).width > 0)
        fill(getBand(m_outer, edge), m_border.borderColour);
}

void BorderDrawing::drawThinLine(Edge edge, plat::PenStyle style)
{
    m_surface.setPen({.style = style, .width = 0, .colour = m_border.borderColour});
    const plat::Point topLeft {m_outer.left, m_outer.top};
    // The rectangle's right and bottom lie one past its last pixel: edges at 0 and 100 cover
    // pixels 0 to 99.
    const plat::Point bottomRight {m_outer.right - 1, m_outer.bottom - 1};
    switch (edge) {
    case Edge::top:
        m_surface.moveTo(topLeft);
        return m_surface.lineTo({m_outer.right, topLeft.y});
    case Edge::right:
        m_surface.moveTo({bottomRight.x, topLeft.y});
        return m_surface.lineTo({bottomRight.x, m_outer.bottom});
    case Edge::bottom:
        m_surface.moveTo(bottomRight);
        return m_surface.lineTo({topLeft.x, bottomRight.y});
    case Edge::left:
        m_surface.moveTo({topLeft.x, bottomRight.y});
        return m_surface.lineTo(topLeft);
    }
}

void BorderDrawing::drawShadow()
{
    // The rectangles are also equal for inside placement with single lines, not just for a border
    // without lines.
    const bool isBare = m_outer == m_object && !getBackground(); // so that nothing fills the gap
    const plat::Rect& casting = isBare ? m_content : isInside(m_border) ? m_object : m_outer;
    // The test is for noLine alone, so an edge with vxLSNoLine still gets its normal shadow. At a
    // noLine edge the shadow runs straight on: for a height of 100 and a shadow of 4, the right
    // strip goes from 4 to 104, but from 0 to 100 when both top and bottom are noLine.
    const bool hasBottom = m_border.bottomLineStyle != Border::noLine;
    const std::int32_t top = m_border.topLineStyle == Border::noLine ? casting.top : casting.top + m_shadow.height;
    const std::int32_t bottom = hasBottom ? casting.bottom + m_shadow.height : casting.bottom;
    fill({casting.right, top, casting.right + m_shadow.width, bottom}, m_border.borderColour);
    // The strip starts one shadow width in from the left and reaches under the right strip, which
    // closes the corner.
    if (hasBottom)
        fill({casting.left + m_shadow.width, casting.bottom, casting.right + m_shadow.width, bottom},
            m_border.borderColour);
}

} // namespace

void RDAdornmentType::draw(const Border& border, const TwipRect& object, KTPort& port, const OverrideColours* colours)
{
    // A border colour of noColour switches off the whole override, the background colour included.
    if (!colours || colours->border == Border::noColour)
        return BorderDrawing(border, object, port).draw();
    // The caller's border stays unchanged. The copy must live until draw() returns because
    // BorderDrawing refers to it.
    Border recoloured = border;
    recoloured.borderColour = colours->border;
    recoloured.backgroundColour = colours->background;
    BorderDrawing(recoloured, object, port).draw();
}

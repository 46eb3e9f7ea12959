/*
 * Paints a laid out chart and answers which element lies at a point and where an element is. The
 * items form one list from back to front: painting walks it forwards, and the search for a hit
 * walks it backwards. Positions stay in twips until the painter maps them to the device with a
 * transform that it derives once per drawing. Hatching and hit tests share the same search for
 * crossings of an outline with a line, and hatching and the overlap test share the projection onto
 * a direction.
 */
#include "chart/ChartPicture.h"

#include "ktlib/drawing/KTPort.h"

namespace {

constexpr double hitTolerance = 45; // of lines
constexpr double hatchSpacing = 55;
constexpr double hatchWidth = 7;

double dot(ChartPoint a, ChartPoint b) { return a.x * b.x + a.y * b.y; }

// Returns where the edges of the outline cross the line of all points p with dot(p, normal) == distance, in order.
ChartOutline findCrossings(const ChartOutline& outline, ChartPoint normal, double distance)
{
    ChartOutline crossings;
    for (std::size_t i = 0; i < outline.size(); ++i) {
        const ChartPoint from = outline[i];
        const ChartPoint to = outline[(i + 1) % outline.size()];
        const double before = dot(from, normal) - distance;
        const double after = dot(to, normal) - distance;
        // A corner that lies on the line counts as being after it, so a line through a corner
        // isn't counted twice and a closed outline has an even number of crossings. Differing
        // signs also keep the divisor from being 0. An edge from y = 0 to y = 100 meets the line
        // at 25 with before = -25 and after = 75, a quarter of the way along.
        if ((before < 0) != (after < 0))
            crossings.push_back(from + (to - from) * (before / (before - after)));
    }
    std::ranges::sort(crossings, {}, [&](ChartPoint point) { return dot(point, {normal.y, -normal.x}); });
    return crossings;
}

std::pair<double, double> project(const ChartOutline& outline, ChartPoint direction)
{
    // Without points the range stays inverted, so a loop from low to high doesn't run.
    std::pair<double, double> range {INFINITY, -INFINITY};
    for (const ChartPoint point : outline)
        range = {std::min(range.first, dot(point, direction)), std::max(range.second, dot(point, direction))};
    return range;
}

bool hasSeparatingEdge(const ChartOutline& a, const ChartOutline& b)
{
    // Two convex outlines are apart exactly when their projections onto the normal of some edge
    // are apart. Only the edges of the first outline are tried here, so a caller needs both
    // orders.
    for (std::size_t i = 0; i < a.size(); ++i) {
        const ChartPoint edge = a[(i + 1) % a.size()] - a[i];
        const auto [aLow, aHigh] = project(a, {edge.y, -edge.x});
        const auto [bLow, bHigh] = project(b, {edge.y, -edge.x});
        // The normal is as long as the edge and stretches the projections by that length, so the
        // tolerance is stretched alike and stays 0.01 twips.
        const double tolerance = std::hypot(edge.x, edge.y) * 0.01; // texts that only touch don't overlap
        if (aHigh <= bLow + tolerance || bHigh <= aLow + tolerance)
            return true;
    }
    return false;
}

// Draws items through a port. Outlines keep their fractions, so that curves are smooth on every device. Hatches and
// dashes are drawn as lines, so that they have the same size on every device.
class Painter {
public:
    Painter(KTPort& port, TwipPoint origin)
        : m_port(port)
        , m_origin(origin)
    {
        // Measuring a long stretch keeps the rounding to whole pixels small in the scale. At 96
        // pixels per inch, 144000 twips are 9600 pixels, or 1/15 pixel per twip.
        constexpr Twips probe = 144000;
        const plat::Size size = port.docSizeToViewSize({probe, probe});
        const plat::Point corner = port.docPtToViewPt(origin);
        // Whole coordinates of a path lie in the middle of a pixel.
        m_toDevice = {.xx = 1.0 * size.width / probe,
            .yy = 1.0 * size.height / probe,
            .dx = corner.x - 0.5,
            .dy = corner.y - 0.5};
    }

    void draw(const ChartItem& item)
    {
        if (item.text)
            return drawText(*item.text, item.outline.front());
        // The fill and its hatch come before the stroke, so that the outline isn't covered by
        // them.
        if (item.fill) {
            const plat::Brush brush {.colour = item.fill->colour, .pattern = {}};
            m_port.getSurface().drawPath(makePath(item), nullptr, &brush);
            drawHatch(item.outline, item.fill->hatch);
        }
        if (item.stroke)
            drawLines(item.stroke->dash > 0 ? makeDashes(item) : makePath(item), *item.stroke);
    }

private:
    plat::PathPoint toDevice(ChartPoint point) const { return m_toDevice.apply({point.x, point.y}); }

    void addLine(plat::Path& path, ChartPoint from, ChartPoint to) const
    {
        path.moveTo(toDevice(from));
        path.lineTo(toDevice(to));
    }

    plat::Path makePath(const ChartItem& item) const
    {
        plat::Path path;
        for (const ChartPoint point : item.outline) {
            if (path.isEmpty())
                path.moveTo(toDevice(point));
            else
                path.lineTo(toDevice(point));
        }
        if (item.isClosed)
            path.close();
        return path;
    }

    plat::Path makeDashes(const ChartItem& item) const
    {
        // The lengths of a dash, a gap, a dash and a gap.
        static constexpr std::array<double, 4> patterns[] = {
            {110, 70, 110, 70}, {5, 55, 5, 55}, {140, 60, 5, 60}, {45, 60, 45, 60}, {240, 80, 240, 80}};
        const auto& pattern = patterns[(item.stroke->dash - 1) % std::size(patterns)];
        plat::Path path;
        std::size_t step = 0;
        double left = pattern[0];
        // A closed outline also has the edge from its last point to its first. Adding 1 to the
        // index, rather than taking 1 from the size, keeps an empty open outline from wrapping
        // round.
        for (std::size_t i = 0; i + (item.isClosed ? 0 : 1) < item.outline.size(); ++i) {
            const ChartPoint from = item.outline[i];
            const ChartPoint edge = item.outline[(i + 1) % item.outline.size()] - from;
            const double length = std::hypot(edge.x, edge.y);
            for (double done = 0; done < length;) {
                const double end = std::min(length, done + left);
                if (step % 2 == 0)
                    addLine(path, from + edge * (done / length), from + edge * (end / length));
                // What is left of a dash or gap runs on round the corner. On an edge of 150 the
                // first pattern draws 110, spends 40 on the gap and takes the other 30 of it to
                // the next edge.
                left = end < length ? pattern[++step % pattern.size()] : left - (end - done);
                done = end;
            }
        }
        return path;
    }

    void drawLines(const plat::Path& path, const ChartStroke& stroke)
    {
        const double width = stroke.width * m_toDevice.xx;
        // A device can't draw lines thinner than its pixels, so these are drawn paler instead.
        const ChartFill colour = ChartFill {stroke.colour}.shaded(width < 1 ? 1 + (1 - width) / 2 : 1);
        const plat::Pen pen {.width = static_cast<std::int32_t>(std::lround(width)), .colour = colour.colour};
        if (!path.isEmpty())
            m_port.getSurface().drawPath(path, &pen, nullptr);
    }

    void drawHatch(const ChartOutline& outline, ChartHatch hatch)
    {
        using enum ChartHatch;
        const double slant = std::sqrt(0.5);
        plat::Path path;
        const auto addLines = [&](ChartPoint normal) {
            // The lines lie at multiples of the spacing from the picture's corner, not the
            // outline's, so hatches of neighbouring areas line up. A range of 100 to 200 gets
            // lines at 110 and 165. Crossings are joined in pairs of entry and exit, which leaves
            // the hollow of a bent outline free.
            const auto [low, high] = project(outline, normal);
            for (double line = std::ceil(low / hatchSpacing); line * hatchSpacing < high; ++line) {
                const ChartOutline crossings = findCrossings(outline, normal, line * hatchSpacing);
                for (std::size_t i = 1; i < crossings.size(); i += 2)
                    addLine(path, crossings[i - 1], crossings[i]);
            }
        };
        if (hatch == rising || hatch == diagonalCross)
            addLines({slant, slant});
        if (hatch == falling || hatch == diagonalCross)
            addLines({slant, -slant});
        if (hatch == horizontal || hatch == cross)
            addLines({0, 1});
        if (hatch == vertical || hatch == cross)
            addLines({1, 0});
        drawLines(path, {.width = hatchWidth});
    }

    void drawText(const ChartItem::Text& text, ChartPoint corner)
    {
        m_port.selectFont(text.font, text.angle);
        m_port.setTextColor(text.colour);
        // Text goes through the port in whole twips and not through m_toDevice, so the origin has
        // to be added here.
        m_port.drawText({m_origin.x + static_cast<Twips>(std::lround(corner.x)),
                            m_origin.y + static_cast<Twips>(std::lround(corner.y))},
            text.text);
    }

    KTPort& m_port;
    TwipPoint m_origin;
    plat::Transform m_toDevice;
};

} // namespace

ChartBox ChartBox::around(std::span<const ChartPoint> points)
{
    // The inverted box is neutral in a union. Without points it is returned as it is, and contains
    // nothing.
    ChartBox box {INFINITY, INFINITY, -INFINITY, -INFINITY};
    for (const auto [x, y] : points)
        box = box.unionWith({x, y, x, y});
    return box;
}

ChartBox ChartBox::unionWith(const ChartBox& other) const
{
    return {std::min(left, other.left), std::min(top, other.top), std::max(right, other.right),
        std::max(bottom, other.bottom)};
}

bool ChartBox::contains(const ChartBox& other) const
{
    return other.left >= left && other.top >= top && other.right <= right && other.bottom <= bottom;
}

bool ChartBox::intersects(const ChartBox& other) const
{
    return other.left <= right && other.right >= left && other.top <= bottom && other.bottom >= top;
}

ChartFill ChartFill::shaded(double light) const
{
    const auto channel = [&](int shift) {
        const double value = colour >> shift & 0xFF;
        // The light runs from 0 to 2; beyond that a channel would leave its byte. A channel of 200
        // becomes 100 at 0.5 and 227 at 1.5.
        return static_cast<std::uint8_t>(light < 1 ? value * light : value + (255 - value) * (light - 1));
    };
    return {plat::colourOf(channel(0), channel(8), channel(16)), hatch};
}

ChartOutline getInk(const ChartOutline& line, std::u16string_view text)
{
    if (text.find_first_not_of(u"0123456789.,-+% ") != text.npos)
        return line;
    // From the top left to the bottom left corner as the text is read, so this also holds for
    // turned text.
    const ChartPoint free = (line[3] - line[0]) * 0.1;
    return {line[0] + free, line[1] + free, line[2] - free, line[3] - free};
}

bool overlap(const ChartOutline& a, const ChartOutline& b)
{
    return !hasSeparatingEdge(a, b) && !hasSeparatingEdge(b, a);
}

bool ChartItem::isHit(ChartPoint point) const
{
    if (!ChartBox::around(outline).inset(-hitTolerance).contains({point.x, point.y, point.x, point.y}))
        return false;
    if (isClosed) {
        // A point is inside when an odd number of crossings lies at or left of it. With crossings
        // at 100 and 400, x = 250 has one and is a hit, while 500 has two and is not.
        const ChartOutline crossings = findCrossings(outline, {0, 1}, point.y);
        return std::ranges::count_if(crossings, [&](ChartPoint crossing) { return crossing.x <= point.x; }) % 2;
    }
    for (std::size_t i = 1; i < outline.size(); ++i) {
        const ChartPoint edge = outline[i] - outline[i - 1];
        // The nearest point of the edge is found by projection and held between its ends. The
        // lower bound avoids a division by 0 where two points coincide.
        const double along = dot(point - outline[i - 1], edge) / std::max(dot(edge, edge), 1e-9);
        const ChartPoint away = point - (outline[i - 1] + edge * std::clamp(along, 0.0, 1.0));
        if (dot(away, away) <= hitTolerance * hitTolerance)
            return true;
    }
    return false;
}

void ChartPicture::draw(KTPort& target, TwipPoint origin) const
{
    // A port remembers its font, and the caller's may outlive the fonts of this picture.
    KTPort port(target.getSurface(), target.getMagnification());
    port.setOffset(target.getTransform().getOffset());
    port.save();
    port.intersectClipRect(TwipRect {0, 0, size.width, size.height}.offsetBy(origin.x, origin.y));
    port.getSurface().setBackground(false, port.getSurface().getState().background);
    // The painter reads the port's mapping when it is made, so the offset must be set before.
    Painter painter(port, origin);
    for (const ChartItem& item : items)
        painter.draw(item);
    port.restore();
}

ChartElement ChartPicture::findElement(ChartPoint point) const
{
    const auto found = std::find_if(
        items.rbegin(), items.rend(), [&](const ChartItem& item) { return item.element && item.isHit(point); });
    return found == items.rend() ? ChartElement() : *found->element;
}

std::optional<ChartBox> ChartPicture::findBounds(ChartElement wanted) const
{
    if (wanted.object == ChartObject::chart)
        return ChartBox {0, 0, static_cast<double>(size.width), static_cast<double>(size.height)};
    std::optional<ChartBox> bounds;
    for (const ChartItem& item : items) {
        if (item.element && wanted.includes(*item.element)) {
            const ChartBox box = ChartBox::around(item.outline);
            // The first box is united with itself. Without a matching item the result stays empty.
            bounds = box.unionWith(bounds.value_or(box));
        }
    }
    return bounds;
}

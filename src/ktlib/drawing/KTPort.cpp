/*
 * Maps twips to device units and hands the drawing on to a surface, with coordinates clamped
 * before they get there. The constructors all go through attach, which sets surface and transform
 * together, so there is a surface at any time. Text needs a font from selectFont first; drawText
 * then shapes it with the measuring font and scales the result to the device. Documents and pages
 * work only while the port still belongs to the Pages object it was made from.
 */
#include "ktlib/drawing/KTPort.h"

namespace {

// Further out, sums of coordinates might not fit where pictures are made.
constexpr std::int32_t farthestUnit = 1 << 22;

// The limit is 4,194,304 units either way, so even the full width of 8,388,608 leaves plenty of
// room in 32 bits.
std::int32_t limited(std::int32_t unit) { return std::clamp(unit, -farthestUnit, farthestUnit); }
plat::Point limited(plat::Point point) { return {limited(point.x), limited(point.y)}; }
plat::Rect limited(const plat::Rect& rect)
{
    return {limited(rect.left), limited(rect.top), limited(rect.right), limited(rect.bottom)};
}

// The same as std::lround, which is a call for each glyph.
std::int32_t roundToUnit(double value)
{
    // The cast cuts towards zero and the rest keeps its sign, so halves go away from zero: 2.5
    // becomes 3 and -2.5 becomes -3. The value has to fit into 64 bits for the cast to be defined.
    const auto whole = static_cast<std::int64_t>(value);
    const double rest = value - static_cast<double>(whole);
    return static_cast<std::int32_t>(whole + (rest >= 0.5) - (rest <= -0.5));
}

} // namespace

KTPort::KTPort()
    : m_none(plat::createPrinterInformation())
{
    detach();
}

KTPort::KTPort(plat::Surface& surface, KTRatio magnification)
    : KTPort()
{
    attach(surface, magnification);
}

KTPort::KTPort(plat::Pages& pages)
    : KTPort(pages.getSurface())
{
    // This has to follow the delegated constructor, whose attach clears the pages.
    m_pages = &pages;
}

void KTPort::attach(plat::Surface& surface, KTRatio magnification)
{
    m_surface = &surface;
    m_pages = nullptr;
    m_magnification = magnification;
    // A new transform would lose the offset, so it is carried over. The font is kept too, but its
    // device font depends on the scale: call selectFont again after attaching.
    const TwipPoint offset = m_transform.getOffset();
    m_transform = KTTransform(surface.getInfo().horizontalDpi, surface.getInfo().verticalDpi, magnification);
    m_transform.setOffset(offset);
}

void KTPort::detach() { attach(*m_none); }

bool KTPort::isMeasuringDevice() const
{
    // Ratios are reduced, so 720 dpi at 1:1 and 360 dpi at 2:1 both give 1/2 and match. Only the
    // horizontal ratio matters, since advances run along the line.
    static const KTRatio measuring = KTTransform(LogicalFont::measuringDpi, 1, {}).getHorizontalRatio();
    return m_transform.getHorizontalRatio() == measuring;
}

plat::Rect KTPort::docRectToViewRect(const TwipRect& rect) const
{
    // The edges are mapped one by one, not as a corner and a size, so rectangles that share an
    // edge in twips share it on the device too.
    return {m_transform.mapX(rect.left), m_transform.mapY(rect.top), m_transform.mapX(rect.right),
        m_transform.mapY(rect.bottom)};
}

plat::Size KTPort::docSizeToViewSize(TwipSize size) const
{
    return {m_transform.mapXNoOffset(size.width), m_transform.mapYNoOffset(size.height)};
}

TwipPoint KTPort::viewPtToDocPt(plat::Point point) const
{
    return {m_transform.unmapX(point.x), m_transform.unmapY(point.y)};
}

TwipSize KTPort::viewSizeToDocSize(plat::Size size) const
{
    return {m_transform.unmapXNoOffset(size.width), m_transform.unmapYNoOffset(size.height)};
}

TwipPoint KTPort::limitPoint(TwipPoint point) const
{
    // A coordinate within the range is returned as it came. Mapping it there and back would lose
    // precision: at 96 dpi a unit is 15 twips.
    const plat::Point unit = docPtToViewPt(point);
    return {limited(unit.x) == unit.x ? point.x : m_transform.unmapX(limited(unit.x)),
        limited(unit.y) == unit.y ? point.y : m_transform.unmapY(limited(unit.y))};
}

TwipRect KTPort::limitRect(const TwipRect& rect) const
{
    const TwipPoint first = limitPoint({rect.left, rect.top});
    const TwipPoint last = limitPoint({rect.right, rect.bottom});
    return {first.x, first.y, last.x, last.y};
}

TwipRect KTPort::getVisibleRect() const
{
    const plat::Rect bounds = m_surface->getClipBounds();
    const TwipPoint first = viewPtToDocPt({limited(bounds.left), limited(bounds.top)});
    const TwipPoint last = viewPtToDocPt({limited(bounds.right), limited(bounds.bottom)});
    return {first.x, first.y, last.x, last.y};
}

void KTPort::intersectClipRect(const TwipRect& rect) { m_surface->intersectClip(limited(docRectToViewRect(rect))); }
void KTPort::intersectClipRect(Twips left, Twips top, Twips right, Twips bottom)
{
    intersectClipRect({left, top, right, bottom});
}

void KTPort::fillRect(const TwipRect& rect, const plat::Brush& brush)
{
    m_surface->fillRectangle(limited(docRectToViewRect(rect)), brush);
}

plat::Pen KTPort::selectPen(const plat::Pen& pen)
{
    plat::Pen previous = m_surface->getState().pen;
    m_surface->setPen(pen);
    return previous;
}

void KTPort::moveTo(TwipPoint point) { m_surface->moveTo(limited(docPtToViewPt(point))); }
void KTPort::lineTo(TwipPoint point) { m_surface->lineTo(limited(docPtToViewPt(point))); }

std::int16_t KTPort::selectFont(LogicalFont* font, std::int32_t angle)
{
    // A null font leaves the earlier selection in place.
    if (!font)
        return 0;
    m_font = font;
    // A small font at a small magnification could map to 0 units, so the height is at least 1.
    const std::int32_t height = std::max(1, m_transform.mapYNoOffset(font->getSizeValue()));
    // Threads share fonts, so they would compete for the count of references with each value that they draw.
    if (const auto& deviceFont = font->getDeviceFont(height, angle); deviceFont != m_surface->getState().font)
        m_surface->setFont(deviceFont);
    return 1;
}

void KTPort::drawText(TwipPoint point, std::u16string_view text, const TwipRect* clip, plat::TextAlign align)
{
    if (!m_font)
        return;
    // Each thread reuses its own line, which spares allocations from one call to the next.
    thread_local plat::GlyphLine line;
    m_font->getMeasuringFont().shapeLine(text, line);
    if (!isMeasuringDevice()) {
        // Each glyph goes to the place where it was measured, so that rounding doesn't add up.
        const KTRatio ratio = m_transform.getHorizontalRatio();
        // The first quotient is the twips in a measuring unit, the ratio the device units in a
        // twip. For 720 and 96 dpi that is 2 * 1/15, or about 0.133.
        const double scale = 1440.0 / LogicalFont::measuringDpi * ratio.numerator / ratio.denominator;
        double measured = 0;
        std::int32_t drawn = 0;
        for (std::size_t i = 0; i < line.glyphs.size(); ++i) {
            // The advance is read before it is overwritten below. Three advances of 10 at 96 dpi
            // end at 1.33, 2.67 and 4, rounded 1, 3 and 4, so they become 1, 2 and 1. Rounded
            // singly they would be 1 each, and the line a unit short.
            measured += line.advances[i];
            const std::int32_t end = roundToUnit(measured * scale);
            line.advances[i] = end - drawn;
            drawn = end;
        }
        // Offsets don't accumulate, so each is rounded by itself.
        for (plat::GlyphOffset& offset : line.offsets) {
            offset = {roundToUnit(offset.x * scale), roundToUnit(offset.y * scale)};
        }
    }
    plat::Rect limit;
    if (clip)
        limit = limited(docRectToViewRect(*clip));
    m_surface->setTextAlign(align);
    m_surface->drawGlyphs(limited(docPtToViewPt(point)), line.asRun(text), clip ? &limit : nullptr);
}

std::int16_t KTPort::startDoc(std::u16string_view name, std::u16string_view file)
{
    // The && reduces the outcome to 1 or 0, and without pages nothing is called.
    return m_pages && m_pages->startDocument(name, file);
}
std::int16_t KTPort::startPage() { return m_pages && m_pages->startPage(); }
std::int16_t KTPort::endPage() { return m_pages && m_pages->endPage(); }
std::int16_t KTPort::endDoc(bool abort)
{
    return m_pages && m_pages->endDocument(abort ? plat::Ending::abort : plat::Ending::finish);
}

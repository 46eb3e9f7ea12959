#include "reportdef/text/RDLinePainter.h"

#include "ktlib/drawing/KTPort.h"
#include "reportdef/text/RDTextMeasures.h"

#include <numeric>

std::optional<KTRotation> getTextRotation(const TwipRect& box, std::int32_t angle)
{
    if (angle == 90)
        return KTRotation({box.left, box.bottom}, angle);
    if (angle == 270)
        return KTRotation({box.right, box.top}, angle);
    return {};
}

void RDScriptTextLayout::drawLines(
    KTPort& port, const TwipRect& box, std::int32_t firstLine, std::int32_t lineCount, std::int32_t angle) const
{
    firstLine = std::max(firstLine, 0);
    RDLinePainter(*this, port, box, angle).drawLines(firstLine, getEndLine(firstLine, lineCount));
}

RDLinePainter::RDLinePainter(const Layout& layout, KTPort& port, const TwipRect& box, std::int32_t angle)
    : m_layout(layout)
    , m_port(port)
    , m_rotation(getTextRotation(box, angle))
    , m_angle(m_rotation ? angle : 0)
    , m_box(m_rotation ? m_rotation->invert(box) : box)
    , m_clip(m_rotation ? m_rotation->apply(withRoomForMarks(m_box)) : withRoomForMarks(m_box))
{
}

void RDLinePainter::drawLines(std::int32_t firstLine, std::int32_t endLine)
{
    for (std::int32_t number = firstLine; number < endLine; ++number) {
        const Layout::Line& line = m_layout.getLine(number);
        const Twips top = line.top - m_layout.getLineTop(firstLine);
        if (top >= m_box.height())
            break;
        const bool isExact = m_layout.m_paragraphs[line.paragraph].format.lineSpacing.type == vxExactSpacing;
        const Twips baseline = top + (isExact ? line.height - line.descent : line.ascent);
        for (const Layout::Segment& segment : m_layout.getSegments(line))
            drawSegment(line, segment, baseline);
        drawTabs(line, baseline);
    }
}

// Underlined tabs are lines, such as one to sign on. The last one before a text ends where that begins.
void RDLinePainter::drawTabs(const Layout::Line& line, Twips baseline)
{
    const Layout::Paragraph& paragraph = m_layout.m_paragraphs[line.paragraph];
    const std::span<const Layout::Segment> segments = m_layout.getSegments(line);
    const std::span<const Layout::Run> runs = m_layout.getRuns(line.firstRun, line.endRun);
    auto isTab = [&](const Layout::Run& run) { return m_layout.isTab(run); };
    if (paragraph.isRightToLeft() || std::ranges::none_of(runs, isTab))
        return;
    const Twips offset = m_layout.getLineOffset(line, limitLength(m_box.width()));
    Twips start = line.startX;
    auto next = segments.begin();
    for (std::int32_t i = line.firstRun; i < line.endRun; ++i) {
        if (next != segments.end() && i == next->firstRun) {
            start = next->textStart + next->totalWidth;
            i = next->endRun - 1;
            ++next;
            continue;
        }
        const Layout::Run& tab = runs[i - line.firstRun];
        const std::optional<RDTabStop> stop = paragraph.format.getNextTabStop(start, paragraph.lineEnd);
        const bool endsAtText = next != segments.end() && i + 1 == next->firstRun;
        const Twips end = endsAtText ? next->textStart : stop ? stop->position : start;
        const std::uint32_t style = m_layout.m_styles[tab.style].fontColour.font->getFontDesc().style;
        if ((style & KTFontDesc::underline) != 0 && end > start)
            drawRun(tab, {offset + start, baseline}, std::array {LogicalFont::toMeasured(end - start)});
        start = end;
    }
}

void RDLinePainter::drawSegment(const Layout::Line& line, const Layout::Segment& segment, Twips baseline)
{
    const Layout::Paragraph& paragraph = m_layout.m_paragraphs[line.paragraph];
    const std::span<const Layout::Run> runs = m_layout.getRuns(segment.firstRun, segment.endRun);
    const Twips boxWidth = limitLength(m_box.width());

    const bool isJustified = m_layout.isJustified(line) && segment.endRun == line.endRun;
    const Twips spare = isJustified ? paragraph.lineEnd - segment.spaceStart - segment.textWidth : 0;
    const Stretch stretch = spare > 0 ? findStretch(runs, spare) : Stretch();
    const Twips extra = stretch.empty() ? 0 : spare;
    const Twips start =
        stretch.empty() ? segment.textStart + m_layout.getLineOffset(line, boxWidth) : segment.spaceStart;
    const Twips left = paragraph.isRightToLeft() ? boxWidth - start - segment.totalWidth - extra : start;

    std::int64_t measured = 0;
    auto draw = [&](std::size_t index) {
        const Layout::Run& run = runs[index];
        const std::span<const std::int32_t> added = stretch.empty() ? std::span<const std::int32_t>() : stretch[index];
        drawRun(withoutLineBelowBreak(line, run), {left + measuredToTwips(measured), baseline}, added);
        measured += m_layout.m_positions[run.end] - m_layout.m_positions[run.start];
        measured += std::accumulate(added.begin(), added.end(), 0);
    };
    if (runs.front().isPlain) {
        for (std::size_t index = 0; index < runs.size(); ++index)
            draw(index);
    } else {
        std::ranges::for_each(Layout::getVisualOrder(runs), draw);
    }
}

// Returns the run without the white space at which the text was broken, if it is underlined or struck out.
RDScriptTextLayout::Run RDLinePainter::withoutLineBelowBreak(const Layout::Line& line, Layout::Run run) const
{
    constexpr std::uint32_t lines = KTFontDesc::underline | KTFontDesc::strikeOut;
    const bool isBroken = &line != &m_layout.getLine(m_layout.m_paragraphs[line.paragraph].endLine - 1);
    const std::uint32_t style = m_layout.m_styles[run.style].fontColour.font->getFontDesc().style;
    if (isBroken && (style & lines) != 0 && !run.analysis.rightToLeft
        && run.end == m_layout.getRuns(line.endRun - 1, line.endRun).front().end)
        run.end = m_layout.findTextEnd(run.start, run.end);
    return run;
}

// The width is shared out over the glyphs of all runs together, leaving out the white space at the end. A single word
// isn't stretched.
RDLinePainter::Stretch RDLinePainter::findStretch(std::span<const Layout::Run> runs, Twips extra) const
{
    const std::int32_t textEnd = m_layout.findTextEnd(runs.front().start, runs.back().end);
    Stretch stretch;
    std::vector<plat::GlyphAttributes> glyphs;
    plat::ShapedText shaped;
    for (const Layout::Run& run : runs) {
        m_layout.shape(run, shaped);
        stretch.emplace_back(shaped.glyphs.size());
        const std::size_t count =
            run.end <= textEnd ? shaped.glyphs.size() : shaped.clusters[std::max(textEnd - run.start, 0)];
        glyphs.insert(glyphs.end(), shaped.attributes.begin(), shaped.attributes.begin() + std::ptrdiff_t(count));
    }

    const std::vector<std::int32_t> shares =
        plat::justify(glyphs, std::vector<std::int32_t>(glyphs.size()), LogicalFont::toMeasured(extra));
    if (std::ranges::count(shares, 0) == std::ssize(shares))
        return {};
    auto share = shares.begin();
    for (std::vector<std::int32_t>& run : stretch) {
        for (std::int32_t& glyph : run)
            glyph = share == shares.end() ? 0 : *share++;
    }
    return stretch;
}

void RDLinePainter::drawRun(const Layout::Run& run, TwipPoint leftOfBaseline, std::span<const std::int32_t> stretch)
{
    const RDTextStyle& style = m_layout.m_styles[run.style];
    const bool isPlain = run.isPlain && style.characterSpacing == 0 && stretch.empty();
    thread_local plat::ShapedText shaped; // keeps its capacity
    if (!isPlain)
        leftOfBaseline.x += shape(run, shaped);
    TwipPoint corner {limitLength(std::int64_t {m_box.left} + leftOfBaseline.x),
        limitLength(std::int64_t {m_box.top} + leftOfBaseline.y - style.fontColour.font->getAscent())};
    if (m_rotation)
        corner = m_rotation->apply(corner);

    m_port.setTextColor(style.fontColour.colour);
    m_port.selectFont(style.fontColour.font, m_angle);
    if (isPlain)
        m_port.drawText(corner, m_layout.getText(run.start, run.end), &m_clip);
    else
        drawGlyphs(run, corner, stretch, shaped);
}

// Returns how far the run begins beside its measured place. Where a text is cut, an Arabic letter gets its final form,
// whose other width must not move the letters before it.
Twips RDLinePainter::shape(const Layout::Run& run, plat::ShapedText& shaped) const
{
    if (m_layout.isTab(run)) { // a blank that is stretched
        (void)plat::shape(m_layout.getFont(run).getMeasuringFont(), u" ", {}, shaped);
        std::ranges::fill(shaped.advances, 0);
        return 0;
    }
    m_layout.shape(run, shaped);
    if (const Twips cell = m_layout.m_styles[run.style].characterSpacing)
        placeInCells(shaped, cell, run.analysis.rightToLeft);
    if (!run.analysis.rightToLeft)
        return 0;
    const std::int64_t measured = m_layout.m_positions[run.end] - m_layout.m_positions[run.start];
    return measuredToTwips(
        measured - std::accumulate(shaped.advances.begin(), shaped.advances.end(), std::int64_t {0}));
}

static std::int32_t toDevice(const KTPort& port, std::int64_t measured)
{
    const KTRatio ratio = port.getTransform().getHorizontalRatio();
    const double twips = static_cast<double>(measured) * 1440 / LogicalFont::measuringDpi;
    return limitLength(std::llround(twips * ratio.numerator / ratio.denominator));
}

// Each glyph is put where it was measured, so that rounding errors don't add up.
static void mapAdvances(const KTPort& port, std::span<std::int32_t> advances)
{
    std::int64_t measured = 0;
    std::int32_t drawn = 0;
    for (std::int32_t& advance : advances) {
        measured += advance;
        const std::int32_t end = toDevice(port, measured);
        advance = end - std::exchange(drawn, end);
    }
}

void RDLinePainter::drawGlyphs(
    const Layout::Run& run, TwipPoint corner, std::span<const std::int32_t> stretch, plat::ShapedText& shaped)
{
    thread_local std::vector<std::int32_t> justified;
    stretch = stretch.first(std::min(stretch.size(), shaped.advances.size()));
    justified.assign(stretch.begin(), stretch.end());
    std::transform(justified.begin(), justified.end(), shaped.advances.begin(), justified.begin(), std::plus());
    if (!m_port.isMeasuringDevice()) {
        mapAdvances(m_port, shaped.advances);
        mapAdvances(m_port, justified);
        for (plat::GlyphOffset& offset : shaped.offsets)
            offset = {toDevice(m_port, offset.x), toDevice(m_port, offset.y)};
    }

    const plat::Rect clip = m_port.docRectToViewRect(m_port.limitRect(m_clip));
    plat::Surface& surface = m_port.getSurface();
    surface.setTextAlign(plat::TextAlign::left);
    plat::drawScriptText(surface, m_port.docPtToViewPt(m_port.limitPoint(corner)), &clip, run.analysis,
        {m_layout.getText(run.start, run.end), shaped.clusters, shaped.glyphs, shaped.advances, justified,
            shaped.offsets});
}

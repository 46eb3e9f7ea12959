#pragma once

#include "ktlib/drawing/KTRotation.h"
#include "reportdef/text/RDScriptTextLayout.h"

// Returns the rotation that turns upright text into a box at 90 or 270 degrees, and nothing for other angles.
std::optional<KTRotation> getTextRotation(const TwipRect& box, std::int32_t angle);

// Draws lines of a layout into a box.
class RDLinePainter {
public:
    RDLinePainter(const RDScriptTextLayout&, KTPort&, const TwipRect& box, std::int32_t angle);

    void drawLines(std::int32_t firstLine, std::int32_t endLine);

private:
    using Layout = RDScriptTextLayout;

    // The extra width of a justified segment, in measuring units, for each glyph of each of its runs.
    using Stretch = std::vector<std::vector<std::int32_t>>;

    void drawSegment(const Layout::Line&, const Layout::Segment&, Twips baseline);
    void drawTabs(const Layout::Line&, Twips baseline);
    Layout::Run withoutLineBelowBreak(const Layout::Line&, Layout::Run) const;
    Stretch findStretch(std::span<const Layout::Run>, Twips extra) const;
    void drawRun(const Layout::Run&, TwipPoint leftOfBaseline, std::span<const std::int32_t> stretch);
    Twips shape(const Layout::Run&, plat::ShapedText&) const;
    void drawGlyphs(const Layout::Run&, TwipPoint, std::span<const std::int32_t> stretch, plat::ShapedText&);

    const Layout& m_layout;
    KTPort& m_port;
    const std::optional<KTRotation> m_rotation;
    const std::int32_t m_angle;
    const TwipRect m_box; // before it is rotated
    const TwipRect m_clip;
};

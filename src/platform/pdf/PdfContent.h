#pragma once

#include "platform/drawing/Painting.h"
#include "platform/pdf/PdfFonts.h"

namespace plat {

// The operators of one page. It takes device units with y downwards, remembers the graphics state that a reader has at
// the end of the operators, and writes a setting only when it changes.
class PdfContent {
public:
    explicit PdfContent(const SurfaceInfo&);

    void start();
    std::string_view finish();
    bool usesBlending() const { return m_usesBlending; }

    // Sets the clip for something that is drawn within `bounds`, further limited by `limit` if there is one. A clip is
    // written only when it would cut something off. Returns false when nothing would be visible.
    bool clipFor(const Bounds& bounds, const Region&, const Rect* limit = nullptr);
    void setMix(Mix);

    // Whole coordinates of the transformed paths are the corners of pixels.
    void fill(const Path&, const Transform&, Colour);
    void fillWithPattern(const Path&, const Transform&, PdfObject pattern);
    void stroke(const Path&, const Transform&, const Stroke&, Colour);
    void strokeInside(const Path& outline, const Transform&, const HatchLines&, Colour);
    void drawImage(PdfObject, const Transform& fromUnitSquare);

    struct TextStyle {
        const PdfFont* font;
        double size;
        Colour colour;
        double outlineWidth; // 0: the glyphs are only filled
    };
    // Starts a string at the origin of the transform, whose y axis points upwards as that of glyphs does.
    void startString(const TextStyle&, const Transform& toDevice);
    // Ends the open string and starts one of the same style to the right of its start, which must be whole units away.
    // Does nothing and returns false if the open one is scaled or turned.
    bool startNextString(double distance)
    {
        if (!m_lineStart)
            return false;
        m_text << ")Tj\n" << distance << "0 Td(";
        m_lineStart->x += distance;
        return true;
    }
    void addCodes(std::span<const std::uint16_t> codes)
    {
        char* bytes = m_text.extend(codes.size_bytes());
        for (const std::uint16_t code : codes) {
            *bytes++ = static_cast<char>(code >> 8);
            *bytes++ = static_cast<char>(code);
        }
    }
    void endString() { m_text << ")Tj\n"; }

    // From device units to the page's default space, in points.
    Transform getPageTransform() const { return m_flip.then({m_scale, 0, 0, m_scale}); }

private:
    struct State {
        Colour fillColour = 0;
        Colour strokeColour = 0;
        Stroke stroke;
        Mix mix = Mix::replace;
        const PdfFont* font = nullptr;
        double fontSize = 0;
        bool outlinesText = false;
    };

    void endText();
    void setClip(const Region&);
    void setColour(Colour& current, Colour, std::string_view operation);
    void setStroke(const Stroke&, Colour);
    void addPath(const Path&, const Transform&);

    const Transform m_flip; // from device units to the operators' space, which has y upwards from the sheet's corner
    const double m_scale; // points for a device unit
    PdfText m_text;
    State m_state;
    Region m_clip;
    Region m_limited; // reused by clipFor()
    bool m_isInText = false;
    std::optional<PathPoint> m_lineStart; // of the last string, unless that was scaled or turned
    bool m_usesBlending = false;
};

} // namespace plat

#pragma once

#include "platform/drawing/Geometry.h"
#include "platform/drawing/Path.h"

namespace plat {

inline constexpr std::uint8_t defaultCharacterSet = 1;
inline constexpr std::uint8_t symbolCharacterSet = 2;

// The properties by which a font is requested. The stored form has 92 bytes.
struct FontDescription {
    std::int32_t height = 0; // device units; negative: of the characters, positive: of the cell; 0: 16 units
    std::int32_t width = 0; // average character; 0 is the natural one
    std::int32_t escapement = 0; // rotation in tenths of a degree, counter-clockwise
    std::int32_t orientation = 0;
    std::int32_t weight = 400;
    std::uint8_t italic = 0;
    std::uint8_t underline = 0;
    std::uint8_t strikeOut = 0;
    std::uint8_t characterSet = defaultCharacterSet;
    std::uint8_t outPrecision = 0;
    std::uint8_t clipPrecision = 0;
    std::uint8_t quality = 0;
    std::uint8_t pitchAndFamily = 0; // 1 fixed, 2 variable pitch; family: 0x10 roman, 0x20 swiss, 0x30 modern
    std::u16string face; // up to 31 units are stored; "@" before the name: for vertical text

    bool operator==(const FontDescription&) const = default;

    static constexpr std::size_t storedSize = 92;
    std::array<std::byte, storedSize> toBytes() const;
    static FontDescription fromBytes(const std::array<std::byte, storedSize>& bytes);
};

struct FontMetrics {
    std::int32_t ascent = 0;
    std::int32_t descent = 0;
    std::int32_t externalLeading = 0;
    std::int32_t height = 0; // ascent + descent
    std::int32_t averageWidth = 0;
    std::int32_t overhang = 0;
};

class Typeface;

// The number that a glyph has in its typeface, which may take glyphs from many font files.
using GlyphNumber = std::uint32_t;

struct GlyphOffset {
    std::int32_t x = 0;
    std::int32_t y = 0; // upwards
};

// Glyphs of one font in visual order, from left to right, each with its advance.
struct GlyphRun {
    std::span<const GlyphNumber> glyphs;
    std::span<const std::int32_t> advances;
    std::span<const GlyphOffset> offsets; // empty: none
    bool glyphsAreCharacters = false; // for symbol fonts and when nothing was shaped

    // What the glyphs say, in reading order, so that a document can be searched. Without it each glyph counts as the
    // character that it shows by itself.
    std::u16string_view text;
    // For each glyph, the position in `text` at which its cluster starts. Empty: glyph i shows code unit i.
    std::span<const std::uint32_t> clusters;
};

// The storage behind a GlyphRun. Reusing one line avoids allocations.
struct GlyphLine {
    std::vector<GlyphNumber> glyphs;
    std::vector<std::int32_t> advances;
    std::vector<GlyphOffset> offsets;
    std::vector<std::uint32_t> clusters;

    void clear();
    void reverseFrom(std::size_t first);
    GlyphRun asRun(std::u16string_view text) const { return {glyphs, advances, offsets, false, text, clusters}; }
};

// A font at one size in device units. Every advance is a whole device unit, in measuring and in drawing alike, and
// hinting is off: the same text has the same width on every device of the same resolution.
// Letters of simple scripts are placed at their own advances, without kerning, so that digits keep their columns.
class Font {
public:
    explicit Font(const FontDescription&);

    const FontDescription& getDescription() const { return m_description; } // with the face that was asked for
    const FontMetrics& getMetrics() const { return m_metrics; }

    // Returns the width of one line of plain text, as Surface::drawText draws it.
    std::int32_t getWidth(std::u16string_view text) const;
    // Writes the position at which each code unit of the text ends, counted from the beginning in reading order. The
    // units of a cluster share its width.
    void getExtents(std::u16string_view text, std::span<std::int32_t> ends) const;
    // Returns how many code units fit into the width, without splitting a cluster.
    std::size_t getFittingCount(std::u16string_view text, std::int32_t width) const;
    void shapeLine(std::u16string_view text, GlyphLine& out) const;

    // Glyph numbers are the same in all sizes of a face, but are valid only within this process: stored data must hold
    // the character that the glyph shows by itself (0: there is none) or its outline.
    char32_t getCharacter(GlyphNumber) const;
    // Returns the outline in device units, relative to the start of an unrotated baseline, with y downwards.
    Path getOutline(GlyphNumber) const;
    // Returns the origin of a glyph that is upright in vertical text, relative to the start of the baseline.
    PathPoint getTurnedPlace(GlyphNumber) const;

    // These convert design units to device units, rounding halves away from zero.
    std::int32_t toDeviceWidth(std::int32_t designed) const { return rounded(designed * m_horizontalScale); }
    std::int32_t toDeviceHeight(std::int32_t designed) const { return rounded(designed * m_verticalScale); }
    double getEmWidth() const;
    double getEmHeight() const;
    Typeface& getTypeface() const { return m_typeface; }

private:
    static std::int32_t rounded(double value) { return static_cast<std::int32_t>(value + (value < 0 ? -0.5 : 0.5)); }
    struct SizedCharacter {
        GlyphNumber glyph;
        std::int32_t advance; // device units
    };
    SizedCharacter getSized(char16_t) const; // of a character that stands alone
    SizedCharacter sizeAnew(char16_t) const;
    template <typename Visitor>
    void visitClusters(std::u16string_view text, Visitor) const;

    FontDescription m_description;
    Typeface& m_typeface;
    FontMetrics m_metrics;
    double m_horizontalScale = 1;
    double m_verticalScale = 1;
    // Each is a SizedCharacter, or 0 until needed.
    mutable std::array<std::atomic<std::uint64_t>, 256> m_firstCharacters {};
};

// Returns the same object for the same description while it is in use. It never fails: a missing face is replaced by a
// metric-compatible one, and without any face glyphs are drawn as boxes. Fonts may be used by several threads at once.
std::shared_ptr<Font> findFont(const FontDescription& description);

// A library that another one loads would read its own list of the installed fonts, which takes as long as a short
// export. If both are built together, it can use the other's list, unless it has already asked for a font.
class FontDirectory;
using FontList = const FontDirectory& (*)();
FontList getFontList();
void useFontList(FontList);

// A face that can be requested: it is installed, or has a metric-compatible substitute.
struct FontFace {
    std::u16string name;
    std::uint8_t characterSet = defaultCharacterSet;
    std::uint8_t pitchAndFamily = 0;
    std::uint32_t type = 4; // 1 raster, 2 device, 4 scalable
};
std::vector<FontFace> listFonts();
bool hasFonts(); // whether that list has any

} // namespace plat

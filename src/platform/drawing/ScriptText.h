#pragma once

#include "platform/com/Result.h"
#include "platform/drawing/Surface.h"

// Text of any script in the steps that a line layout needs: itemise, find breaks, shape, break into lines (the
// caller's part), order, justify, draw. All widths are whole device units.
namespace plat {

// Shape again with the script set to 0; that succeeds, if need be with boxes in place of glyphs.
inline constexpr HResult scriptNotInFont {0x80040200};

// Whether the character is drawn the same regardless of its neighbours, from left to right: no marks, no joining.
constexpr bool standsAlone(char16_t c)
{
    return c < 0x0300 || (c >= 0x0370 && c < 0x0483) || (c >= 0x048A && c < 0x0590) || (c >= 0x10A0 && c < 0x1100)
        || (c >= 0x1E00 && c < 0x200B) || (c >= 0x2010 && c < 0x2028) || (c >= 0x202F && c < 0x2060)
        || (c >= 0x2070 && c < 0x20D0) || (c >= 0x2100 && c < 0x2C00) || (c >= 0x2E80 && c < 0x302A)
        || (c >= 0x3030 && c < 0x3099) || (c >= 0x309B && c < 0xA4D0) || (c >= 0xAC00 && c < 0xD7A4)
        || (c >= 0xE000 && c < 0xFB00) || (c >= 0xFE30 && c < 0xFE70) || (c >= 0xFF00 && c < 0xFFF0);
}

// What is known of a run of one script and one direction.
struct ScriptAnalysis {
    std::uint16_t script = 0; // 0: undefined
    std::uint8_t level = 0; // of the bidirectional order; odd is right to left
    bool rightToLeft = false;
    bool noGlyphIndices = false; // the 16-bit codes are characters: nothing is shaped
    char16_t zeroDigit = 0; // digits 0 to 9 are shown as the ten characters from here; 0: as they are
    bool joinsBefore = false; // to the letter before the run, which has another format
    bool joinsAfter = false;

    bool operator==(const ScriptAnalysis&) const = default;
};

// How digits are shown. Most locales leave them as they are.
struct DigitSubstitution {
    enum class Mode : std::uint8_t { none, afterTextOfTheScript, always };
    Mode mode = Mode::none;
    char16_t zero = u'0';
};
const DigitSubstitution& getDigitSubstitution(); // of the user's locale, looked up once

// Writes the digits 0 to 9 of a run as the ten characters from `zero`.
std::u16string withDigitsFrom(char16_t zero, std::u16string_view run);
// Whether these digits stand in the same order as 0 to 9 do. Arabic ones change places around signs and blanks.
bool keepsOrderWithDigitsFrom(char16_t zero, std::u16string_view run);

// Whether the letters beside this place have forms that join them, as Arabic ones do.
bool joinsAt(std::u16string_view text, std::size_t place);

// Returns whether the paragraph's first letter is Hebrew, Arabic or of another script that runs from right to left.
bool isRightToLeft(std::u16string_view paragraph);

// The base level of a line that is drawn by itself: its first letter decides. Blanks at its ends stay on their side,
// since the parts of a value are drawn one beside the other.
inline constexpr std::uint8_t levelOfFirstLetter = 0xFE;

struct ScriptItem {
    std::size_t start = 0; // up to the next item's start
    ScriptAnalysis analysis;
};

// Splits a paragraph where script or direction change. Each tab and control character is an item of its own.
std::vector<ScriptItem> itemise(std::u16string_view paragraph, std::uint8_t baseLevel, const DigitSubstitution&);
void itemise(
    std::u16string_view paragraph, std::uint8_t baseLevel, const DigitSubstitution&, std::vector<ScriptItem>& out);

// China and Japan write some characters differently. A font's character set says which forms it has; for other fonts
// this says whether the current thread draws those of Japan. Otherwise the user's language decides. All are equally
// wide.
inline constexpr std::uint8_t japaneseCharacterSet = 128;
void drawJapaneseForms(bool);
bool drawsJapaneseForms();

// Returns the tag of the language that most letters point to, such as "ar". It is the user's ("de-AT") if that is
// written in the same script. A Japanese text may have no letter that tells it from Chinese, so the caller says if it
// knows.
std::string findLanguage(std::u16string_view text, bool isJapanese);

struct ScriptProperties {
    bool complex = false; // letters join, reorder or stack
    bool numeric = false; // digits only
};
ScriptProperties getScriptProperties(std::uint16_t script);

struct CharacterBreak {
    bool softBreak = false; // a line may end before this character
    bool whiteSpace = false;
    bool characterStop = false; // a cluster begins here
};
// Pass whole paragraphs: a break between two runs depends on both.
std::vector<CharacterBreak> findBreaks(std::u16string_view paragraph);

// What may become wider in a justified line. Letters other than Chinese and Japanese ones only do if nothing else can.
enum class Justification : std::uint8_t { none, character, ideograph, blank, arabicBlank, kashida };

struct GlyphAttributes {
    bool clusterStart = false;
    bool diacritic = false;
    bool zeroWidth = false;
    Justification justification = Justification::none;
};

// Glyphs are in logical order, also for right-to-left text.
struct ShapedText {
    std::vector<GlyphNumber> glyphs; // or characters, see ScriptAnalysis
    std::vector<GlyphAttributes> attributes; // for each glyph, as advances and offsets
    std::vector<std::int32_t> advances;
    std::vector<GlyphOffset> offsets;
    std::vector<std::uint16_t> clusters; // for each character the first glyph of its cluster
    std::int32_t width = 0;
};

inline constexpr std::size_t longestRun = 32768; // characters that are shaped at a time

HResult shape(const Font&, std::u16string_view text, const ScriptAnalysis&, ShapedText& out);

// The width of each character: a cluster's width is shared out among its own.
std::vector<std::int32_t> getLogicalWidths(
    std::span<const std::uint16_t> clusters, std::span<const std::int32_t> advances);

// The left-to-right order on the page of runs with the given bidirectional levels.
struct VisualOrder {
    std::vector<std::int32_t> visualToLogical;
    std::vector<std::int32_t> logicalToVisual;
};
VisualOrder layoutRuns(std::span<const std::uint8_t> levels);
void layoutRuns(std::span<const std::uint8_t> levels, VisualOrder& out);

// Returns advances that are wider by `extra` altogether: at blanks and kashidas, else between the characters of scripts
// without blanks. The letters of a single word stay together.
std::vector<std::int32_t> justify(
    std::span<const GlyphAttributes>, std::span<const std::int32_t> advances, std::int32_t extra);

// Inverts ShapedText::clusters: appends, for each of `glyphCount` glyphs, the position of its cluster's first
// character, counted from `textStart`. The first glyph is the one that clusters[0] names.
void appendClusterStarts(std::span<const std::uint16_t> clusters, std::size_t glyphCount, std::size_t textStart,
    std::vector<std::uint32_t>& out);

// Whole clusters of a ShapedText, in logical order.
struct ScriptRun {
    std::u16string_view text;
    std::span<const std::uint16_t> clusters; // for each character of `text`; clusters[0] names the first of `glyphs`
    std::span<const GlyphNumber> glyphs;
    std::span<const std::int32_t> advances;
    std::span<const std::int32_t> justified; // replace the advances; may be empty
    std::span<const GlyphOffset> offsets; // may be empty
};

// Draws with the surface's font.
void drawScriptText(Surface&, Point, const Rect* clip, const ScriptAnalysis&, const ScriptRun&);

} // namespace plat

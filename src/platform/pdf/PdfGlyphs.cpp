#include "platform/pdf/PdfGlyphs.h"

#include "platform/drawing/Typeface.h"

#include <numeric>
#include <unicode/uchar.h>
#include <unicode/utf16.h>

namespace plat {

namespace {

// The proportions that FreeType uses for the same purpose on bitmaps.
constexpr double syntheticSlant = 0.2126;
constexpr double syntheticBoldness = 1.0 / 24; // of an em

bool isRightToLeft(std::u16string_view cluster)
{
    UChar32 first = 0;
    U16_GET(cluster.data(), 0, 0, static_cast<std::int32_t>(cluster.size()), first);
    const UCharDirection direction = u_charDirection(first);
    return direction == U_RIGHT_TO_LEFT || direction == U_RIGHT_TO_LEFT_ARABIC;
}

class GlyphWriter {
public:
    GlyphWriter(
        PdfContent& content, PdfFonts& fonts, const DrawingState& state, const Transform& frame, const GlyphRun& run)
        : m_content(content)
        , m_fonts(fonts)
        , m_font(*state.font)
        , m_colour(state.textColour)
        , m_frame(frame)
        , m_run(run)
    {
        fonts.select(state.font);
    }

    void write()
    {
        if (m_run.text.empty() || (m_run.glyphsAreCharacters && m_run.clusters.empty()))
            writeWithoutText();
        else if (m_run.clusters.empty())
            writeOneForOne();
        else
            writeClusters();
        endString();
    }

private:
    void writeOneForOne();
    std::size_t continueString(std::size_t first);
    void writeWithoutText();
    void writeClusters();
    void writeLeftToRight(std::size_t first, std::size_t end, std::u16string_view text);
    void writeRightToLeft(std::size_t first, std::size_t end, std::u16string_view text);

    // Shows glyph i of the run, which must be the next one, and advances. A place where a line may break isn't shown:
    // readers would copy it.
    void showNext(std::size_t i, std::u16string_view text, std::int32_t width)
    {
        constexpr std::u16string_view breakingPlace = u"\u200B";
        if (text == breakingPlace) {
            m_x += m_run.advances[i];
            return;
        }
        const GlyphNumber glyph =
            m_run.glyphsAreCharacters ? m_font.getTypeface().getCharacter(m_run.glyphs, i).glyph : m_run.glyphs[i];
        const GlyphOffset offset = m_run.offsets.empty() ? GlyphOffset() : m_run.offsets[i];
        show(glyph, text, width, m_x + offset.x, -offset.y);
        m_x += m_run.advances[i];
    }
    void show(GlyphNumber glyph, std::u16string_view text, std::int32_t width, std::int64_t x, std::int32_t y)
    {
        const PdfCode& code = m_fonts.find(glyph, text, width);
        if (!code.font) [[unlikely]]
            return fillOutline(glyph, x, y);
        if (code.font != m_stringFont || x != m_stringEnd || y != m_stringY || code.isTurned)
            startString(code, glyph, x, y);
        m_content.addCodes({&code.code, 1});
        m_stringEnd += code.width;
        if (code.isTurned) [[unlikely]]
            endString();
    }
    void startString(const PdfCode&, GlyphNumber glyph, std::int64_t x, std::int32_t y);
    void endString()
    {
        if (std::exchange(m_stringFont, nullptr))
            m_content.endString();
    }
    void fillOutline(GlyphNumber glyph, std::int64_t x, std::int32_t y);

    PdfContent& m_content;
    PdfFonts& m_fonts;
    const Font& m_font;
    const Colour m_colour;
    const Transform& m_frame;
    const GlyphRun& m_run;

    std::int64_t m_x = 0; // where the next glyph of the run belongs
    const PdfFont* m_stringFont = nullptr; // of the string that is open
    std::int64_t m_stringStart = 0;
    std::int64_t m_stringEnd = 0; // where a reader would put its next glyph
    std::int32_t m_stringY = 0;
};

void GlyphWriter::writeOneForOne()
{
    assert(m_run.text.size() == m_run.glyphs.size());
    for (std::size_t i = 0; i < m_run.glyphs.size(); i = continueString(i + 1))
        showNext(i, {&m_run.text[i], 1}, m_run.advances[i]);
}

// Adds the glyphs that simply follow each other in the open string, as nearly all do. Returns the first other one.
std::size_t GlyphWriter::continueString(std::size_t first)
{
    if (!m_stringFont || m_x != m_stringEnd || !m_run.offsets.empty())
        return first;
    std::array<std::uint16_t, 64> codes;
    const std::size_t most = std::min(codes.size(), m_run.glyphs.size() - first);
    const std::span<const PdfFonts::Usual> usual = m_fonts.getUsual();
    std::size_t count = 0;
    std::int64_t x = m_x;
    for (std::size_t i = first; count < most && m_run.glyphs[i] < usual.size(); ++count, ++i) {
        const auto& [unit, code] = usual[m_run.glyphs[i]];
        if (unit != m_run.text[i] || code.font != m_stringFont || code.isTurned || code.width != m_run.advances[i])
            break;
        codes[count] = code.code;
        x += code.width;
    }
    m_content.addCodes({codes.data(), count});
    m_x = m_stringEnd = x;
    return first + count;
}

void GlyphWriter::writeWithoutText()
{
    const std::span<const GlyphNumber> glyphs = m_run.glyphs;
    for (std::size_t i = 0; i < glyphs.size(); ++i) {
        auto character = static_cast<UChar32>(glyphs[i]);
        if (!m_run.glyphsAreCharacters)
            character = static_cast<UChar32>(m_font.getCharacter(glyphs[i]));
        else if (U16_IS_LEAD(character) && i + 1 < glyphs.size() && U16_IS_TRAIL(glyphs[i + 1]))
            character = U16_GET_SUPPLEMENTARY(glyphs[i], glyphs[i + 1]);
        char16_t units[2] = {};
        std::size_t length = 0;
        if (character != 0 && !U_IS_SURROGATE(character))
            U16_APPEND_UNSAFE(units, length, character);
        showNext(i, {units, length}, m_run.advances[i]);
    }
}

void GlyphWriter::writeClusters()
{
    // A cluster's text reaches up to the start of another one.
    thread_local std::vector<bool> isStart;
    isStart.assign(m_run.text.size() + 1, false);
    isStart.back() = true;
    for (const std::uint32_t start : m_run.clusters)
        isStart[start] = true;

    for (std::size_t first = 0, end = 0; first < m_run.glyphs.size(); first = end) {
        const std::size_t start = m_run.clusters[first];
        while (end < m_run.glyphs.size() && m_run.clusters[end] == start)
            ++end;
        std::size_t length = 1;
        while (!isStart[start + length])
            ++length;
        const std::u16string_view text = m_run.text.substr(start, length);
        if (end - first == 1 && length == 1)
            showNext(first, text, m_run.advances[first]);
        else if (isRightToLeft(text))
            writeRightToLeft(first, end, text);
        else
            writeLeftToRight(first, end, text);
    }
}

// Glyphs may be reordered within the cluster, so the first one carries all its text and counts as wide as all of them.
void GlyphWriter::writeLeftToRight(std::size_t first, std::size_t end, std::u16string_view text)
{
    if (end - first == 1)
        return showNext(first, text, m_run.advances[first]);
    const std::int32_t width = std::accumulate(&m_run.advances[first], &m_run.advances[end - 1] + 1, 0);
    showNext(first, text, width);
    for (std::size_t i = first + 1; i < end; ++i)
        showNext(i, {}, m_run.advances[i]);
}

// Readers reverse right-to-left text, but differ on whether they also reverse the characters within one glyph. So each
// character gets a glyph of its own here: for a ligature, blanks that share its width carry the other characters. So
// they do for marks above and below a letter, which have no width and would be taken for words of their own.
void GlyphWriter::writeRightToLeft(std::size_t first, std::size_t end, std::u16string_view text)
{
    auto count = static_cast<std::size_t>(std::ranges::count_if(text, [](char16_t c) { return !U16_IS_TRAIL(c); }));
    auto takeLast = [&] {
        const std::size_t length = text.size() > 1 && U16_IS_TRAIL(text.back()) ? 2 : 1;
        const std::u16string_view last = text.substr(text.size() - length);
        text.remove_suffix(length);
        return last;
    };
    std::size_t wide = 0, last = end - 1;
    for (std::size_t i = first; i < end; ++i) {
        if (m_run.advances[i] != 0) {
            ++wide;
            last = i;
        }
    }
    wide = std::max<std::size_t>(wide, 1);
    auto shares = static_cast<std::int32_t>(std::max(count, wide) - wide + 1);
    const std::int32_t share = m_run.advances[last] / shares;
    for (std::size_t i = first; i < end; ++i) {
        if (m_run.advances[i] == 0 && i != last)
            showNext(i, {}, 0);
        else
            showNext(i, wide-- > count ? std::u16string_view() : takeLast(), i == last ? share : m_run.advances[i]);
    }
    for (std::int32_t left = shares - 1; left > 0; --left)
        show(m_font.getTypeface().getCharacter(u' ').glyph, takeLast(), share, m_x - left * share, 0);
}

void GlyphWriter::startString(const PdfCode& code, GlyphNumber glyph, std::int64_t x, std::int32_t y)
{
    // Where glyphs are narrower or wider than the font says, a line has many strings.
    const bool goesOn = m_stringFont == code.font && m_stringY == y && m_frame.xx == 1 && !code.isTurned;
    const std::int64_t distance = x - std::exchange(m_stringStart, x);
    m_stringEnd = x;
    if (goesOn && m_content.startNextString(static_cast<double>(distance)))
        return;
    endString();
    const InstalledFace& face = *code.font->face->installed;
    const FontStyle& style = m_font.getTypeface().getStyle();
    const double size = m_font.getEmHeight();
    const double stretch = code.font->emWidth / size;

    Transform toFrame {stretch, 0, 0, -1, static_cast<double>(x), static_cast<double>(y)};
    if (code.isTurned) {
        const PathPoint place = m_font.getTurnedPlace(glyph);
        toFrame = {0, -1, -stretch, 0, toFrame.dx + place.x, toFrame.dy + place.y};
    }
    if (face.needsSlanting(style))
        toFrame = Transform {.yx = syntheticSlant}.then(toFrame);
    double outline = 0;
    if (face.needsEmboldening(style)) {
        // The glyph grows to the right and upwards, and so stays on the baseline.
        const double growth = size * syntheticBoldness;
        toFrame = Transform {.dx = growth / 2, .dy = growth / 2}.then(toFrame);
        outline = growth * std::hypot(m_frame.xx, m_frame.xy);
    }
    m_content.startString({code.font, size, m_colour, outline}, toFrame.then(m_frame));
    m_stringFont = code.font;
    m_stringY = y;
}

void GlyphWriter::fillOutline(GlyphNumber glyph, std::int64_t x, std::int32_t y)
{
    endString();
    const Transform toFrame {.dx = static_cast<double>(x), .dy = static_cast<double>(y)};
    m_content.fill(m_font.getOutline(glyph), toFrame.then(m_frame), m_colour);
}

} // namespace

void writeGlyphs(
    PdfContent& content, PdfFonts& fonts, const DrawingState& state, const Transform& frame, const GlyphRun& run)
{
    GlyphWriter(content, fonts, state, frame, run).write();
}

} // namespace plat

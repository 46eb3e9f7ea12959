// What waits for a designer of reports: nothing else calls these functions. On pages, RDScriptTextLayout breaks texts.

#include "ktlib/base/KTLineBreaks.h"
#include "ktlib/base/KTText.h"
#include "ktlib/drawing/KTPort.h"
#include "platform/files/Text.h"
#include "values/PFFormattedValue.h"
#include "values/drawing/PFPartsDrawing.h"

#include <ranges>

namespace {

// Bounds the text that breakText keeps without wrapping it: mainText when nothing can be measured,
// and the one run of a low field. Lines from TextBreaker aren't held to it.
constexpr std::size_t longestLine = 32766;

// Non-breaking spaces don't count as white space.
bool isWhiteSpace(char16_t unit)
{
    constexpr char16_t ideographicBlank = 0x3000;
    // The range takes in the typographic spaces and the zero width space U+200B, which therefore
    // allows a break. U+2007 is left out because it is non-breaking, and U+00A0 isn't listed, so
    // both stay inside words.
    return unit == u' ' || unit == u'\t' || unit == u'\v' || unit == u'\f' || unit == ideographicBlank
        || (unit >= 0x2000 && unit <= 0x200B && unit != 0x2007);
}

// Returns the next line break, run of white space or word. Very long words are cut, because they are measured again for
// each line.
std::u16string_view nextTextToken(std::u16string_view text)
{
    if (const std::size_t length = getLineBreakLength(text); length > 0)
        return text.substr(0, length);
    // The first unit decides the kind of token, and the token ends where the kind changes. "ab
    // cd" gives "ab", then two blanks, then "cd".
    bool isBlank = !text.empty() && isWhiteSpace(text.front());
    auto isOther = [&](char16_t unit) { return endsLine(unit) || isWhiteSpace(unit) != isBlank; };
    constexpr std::size_t longestWord = 1024;
    text = KTUTF16SafeLeft(text, longestWord);
    return {text.begin(), std::ranges::find_if(text, isOther)};
}

// Replaces one unit by one, so offsets into the text stay valid. drawSpread looks for u' ' alone,
// so a former tab becomes a gap there too.
std::u16string withBlanksForTabs(std::u16string_view text)
{
    std::u16string result(text);
    std::ranges::replace(result, u'\t', u' ');
    return result;
}

std::u16string_view withoutTrailingBlanks(std::u16string_view text)
{
    while (!text.empty() && isWhiteSpace(text.back()))
        text.remove_suffix(1);
    return text;
}

// Returns at least one character, so that every line makes progress.
std::size_t charactersFittingWidth(const LogicalFont& font, std::u16string_view word, std::int64_t width)
{
    // A surrogate pair counts as one character of two units, so the least that is returned never
    // cuts a pair in half.
    const std::size_t first = word.size() > 1 && plat::isHighSurrogate(word[0]) ? 2 : 1;
    if (width <= 0)
        return first;
    auto limit = static_cast<Twips>(std::min<std::int64_t>(width, INT32_MAX));
    return std::max(font.getMeasuringFont().getFittingCount(word, LogicalFont::toMeasured(limit)), first);
}

// Breaks one text into runs for one page. It goes through the text token by token, adds up the
// width of the current line and appends a run to the value whenever a line ends. It starts at
// layout.continuationOffset and leaves there the offset at which the next page has to go on. An
// object serves for one call of run().
class TextBreaker {
public:
    TextBreaker(PFFormattedValue& value, std::u16string_view text, const RDStringFieldFormatInstance& format,
        const LogicalFont& font, Twips availableHeight, TwipSize size)
        : m_value(value)
        , m_layout(value.layout)
        , m_text(text)
        , m_font(font)
        , m_lineHeight(std::max(font.getHeight() + font.getLineSpacing(), 1))
        , m_mostLines(format.maxNumberOfLines)
        , m_availableHeight(availableHeight)
        , m_size(size)
        , m_position(std::min<std::size_t>(m_layout.continuationOffset, text.size()))
    {
        // On a later page, only the height that earlier pages haven't used counts for this part.
        if (m_position > 0)
            m_size.height -= m_layout.heightBefore;
    }

    TwipSize run()
    {
        startLine(m_layout.getIndent(m_position));
        while (m_position < m_text.size() && takeToken()) { }
        // Stores the last line, which no break has ended. After a final line break, m_position
        // equals m_lineStart, so "a\n" gives one run and not a second, empty one.
        if (m_position > m_lineStart)
            endLine(m_position, true);
        m_layout.continuationOffset = static_cast<std::uint32_t>(m_position);
        // Only a full page leaves text for another one. Text that the line limit or the field's
        // own height cuts off isn't reported as overflow.
        m_layout.hasOverflow = m_isPageFull && m_position < m_text.size();

        const Twips used = getHeight(m_value.runs.size());
        const bool isSmaller = m_layout.hasOverflow && used < m_size.height;
        // A field that may grow takes the height of its lines: three lines of 240 turn 500 into
        // 720. A part that continues shrinks to its lines, so 720 also replaces 2000 if text is
        // left over. Otherwise the height stays.
        if ((m_layout.mayGrow && used > m_size.height) || isSmaller)
            m_size.height = used;
        return m_size;
    }

private:
    Twips getHeight(std::size_t lines) const
    {
        return static_cast<Twips>(std::min<std::size_t>(lines * m_lineHeight, INT32_MAX));
    }

    void startLine(Twips indent)
    {
        m_lineStart = m_position;
        m_lineWidth = indent;
    }

    void endLine(std::size_t end, bool endsParagraph)
    {
        std::u16string_view line = m_text.substr(m_lineStart, end - m_lineStart);
        // Blanks at a wrapped line's end would count as gaps when drawSpread shares the spare
        // width, and would shift right-aligned text. At the end of a paragraph they are kept.
        if (!endsParagraph)
            line = withoutTrailingBlanks(line);
        // The start is an offset into the whole text, not into this page's part, because drawRuns
        // passes it to getIndent.
        m_value.runs.push_back(
            {KTString(withBlanksForTabs(line)), static_cast<std::uint32_t>(m_lineStart), endsParagraph});
    }

    // Returns false when no further line may follow.
    bool nextLine()
    {
        // Lines after a typed line break get the left indent as well. Only the first line of run()
        // asks getIndent.
        startLine(m_layout.leftIndent);
        return !isFull();
    }

    // Called after a line has been stored, so at least one line is placed even if the page has
    // less room than that. This keeps a text from staying at the same offset page after page.
    bool isFull()
    {
        const std::size_t lines = m_value.runs.size();
        // The limit covers all pages: with a limit of 5 and 3 lines before, this page stops after
        // 2. It applies only to fields that may grow.
        if (m_mostLines != 0 && m_layout.mayGrow && m_layout.linesBefore + lines >= m_mostLines)
            return true;
        if (isFieldFull(lines))
            return true;
        // A field that doesn't grow and fits the page never continues on the next page.
        const bool mayGoOn = m_layout.mayGrow || m_size.height > m_availableHeight;
        // Asks whether one more whole line would fit. With lines of 240 and 700 available, the
        // page is full after two, as a third would need 720.
        m_isPageFull = mayGoOn && getHeight(lines + 1) > m_availableHeight;
        return m_isPageFull;
    }

    // In a field that doesn't grow, the last line may be partly visible.
    bool isFieldFull(std::size_t lines) const { return !m_layout.mayGrow && getHeight(lines) >= m_size.height; }

    // Takes the next token into the current line, or ends the line before or within it. Returns
    // false when the text must stop here. The caller makes sure that text is left, so the token
    // has a first character.
    bool takeToken()
    {
        const std::u16string_view token = nextTextToken(m_text.substr(m_position));
        if (getLineBreakLength(token) > 0) {
            // The run ends before the break, and the position then passes it, so the characters of
            // the break are in no run.
            endLine(m_position, true);
            m_position += token.size();
            return nextLine();
        }
        if (isWhiteSpace(token.front())) { // white space may stick out at the end of a line
            m_position += token.size();
            // The width still counts, so after blanks that stick out there is no room and the next
            // word starts a new line.
            m_lineWidth += m_font.getWidth(withBlanksForTabs(token));
            return true;
        }
        const Twips width = m_font.getWidth(token);
        // Computed in 64 bits, as a long run of blanks can make the line far wider than its field.
        // The result may then be negative.
        const std::int64_t room = std::int64_t {m_size.width} - m_layout.rightIndent - m_lineWidth;
        std::size_t taken = token.size();
        if (width > room) { // a word is split when it is too wide for a whole line, or when no other line follows
            // With room 300, a word of 500 in mid-line is left for the next line, where it is
            // measured again. At the start of a line it is split instead, as waiting would never
            // help. The line being filled isn't among the runs yet, hence the + 1.
            const bool isSplit = m_position == m_lineStart || (isFieldFull(m_value.runs.size() + 1) && room > 0);
            taken = isSplit ? charactersFittingWidth(m_font, token, room) : 0;
        }
        m_position += taken;
        m_lineWidth += width;
        if (taken == token.size()) // also a single letter that is wider than the field
            return true;
        endLine(m_position, false);
        return nextLine();
    }

    PFFormattedValue& m_value;
    PFValueLayout& m_layout;
    std::u16string_view m_text;
    const LogicalFont& m_font;
    Twips m_lineHeight;
    std::size_t m_mostLines; // 0: any number
    Twips m_availableHeight;
    TwipSize m_size;
    std::size_t m_position;
    std::size_t m_lineStart = 0;
    std::int64_t m_lineWidth = 0; // with its indent
    // Set only when the height of the page ended the text, which is what run() needs to tell
    // overflow from a cut.
    bool m_isPageFull = false;
};

// Draws a justified line: the spare width is shared among the gaps between its words.
void drawSpread(
    const TurnedField& field, const LogicalFont& font, std::u16string_view line, Twips x, Twips y, std::int64_t room)
{
    // The caller has checked that the line contains a blank, so the division by this number below
    // is valid.
    const std::int64_t blanks = std::ranges::count(line, u' ');
    std::int64_t wordsWidth = 0;
    for (const auto word : std::views::split(line, u' '))
        wordsWidth += font.getWidth(std::u16string_view(word.begin(), word.end()));
    // With room 1000 and words of 300, 200 and 260, 240 is shared among 2 gaps. The words start at
    // 0, 420 and 740, and the last ends exactly at 1000. Multiplying before dividing keeps
    // rounding errors from adding up. Two adjacent blanks enclose an empty word and so get two
    // shares.
    const std::int64_t shared = room - wordsWidth;
    std::int64_t passed = 0; // blanks
    std::int64_t drawn = 0;
    for (const auto part : std::views::split(line, u' ')) {
        const std::u16string_view word(part.begin(), part.end());
        field.draw(
            static_cast<Twips>(x + drawn + shared * passed / blanks), y, word, plat::TextAlign::left, field.getRect());
        drawn += font.getWidth(word);
        ++passed;
    }
}

void drawRuns(const PFFormattedValue& value, const LogicalFont& font, const TurnedField& field)
{
    const PFValueLayout& layout = value.layout;
    const TwipRect& rect = field.getRect();
    const Twips lineHeight = font.getHeight() + font.getLineSpacing();
    // Limits the measuring and drawing of very long lines. A width of 5000 and an average width of
    // 100 allow 100 characters, twice what would fit on average.
    const std::size_t mostCharacters =
        static_cast<std::size_t>(std::int64_t {2} * rect.width() / std::max(font.getAverageWidth(), 1));

    std::int64_t y = rect.top;
    for (const PFTextRun& run : value.runs) {
        if (y >= rect.bottom)
            break;
        const Twips indent = layout.getIndent(run.start);
        const std::u16string_view text = run.text.view().substr(0, mostCharacters);
        const Twips top = static_cast<Twips>(y);
        const std::int64_t room = std::int64_t {rect.width()} - indent - layout.rightIndent;
        y += lineHeight;
        // The last line of a paragraph, a line without blanks and one that already fills the room
        // are drawn from the left instead.
        if (layout.alignment == vxJustified && !run.endsParagraph && font.getWidth(text) < room
            && text.find(u' ') != text.npos) {
            drawSpread(field, font, text, rect.left + indent, top, room);
        } else if (layout.alignment == vxLeftAlign || layout.alignment == vxJustified) {
            field.draw(rect.left + indent, top, text, plat::TextAlign::left, rect);
        } else if (layout.alignment == vxRightAlign) {
            field.draw(rect.right - layout.rightIndent, top, text, plat::TextAlign::right, rect);
        } else {
            // Centred within the whole field, without regard to the indents: a text of 400 in a
            // width of 1000 starts at 300.
            const Twips start = rect.left + (rect.width() - font.getWidth(text)) / 2;
            field.draw(start, top, text, plat::TextAlign::left, rect);
        }
    }
}

} // namespace

void PFFormattedValue::breakText(std::u16string_view text, const RDStringFieldFormatInstance& format,
    const LogicalFont* font, Twips availableHeight, TwipSize& size)
{
    // Empty runs make draw() and getUsedRect() use the parts of the value, so lines of an earlier
    // call must not remain.
    runs.clear();
    layout.hasOverflow = false;
    if (size.width == 0 || (size.height == 0 && !layout.mayGrow) || !font) {
        mainText = KTUTF16SafeLeft(text, longestLine);
        return;
    }
    layout.firstLineIndent = format.firstLineIndent;
    layout.leftIndent = format.leftIndent;
    layout.rightIndent = format.rightIndent;

    const std::int64_t lineHeight = std::int64_t {font->getHeight()} + font->getLineSpacing();
    // A field of at most one and a half line heights gets a single line: up to 360 if a line takes
    // 240. Only the text before the first line break is kept, and it isn't wrapped to the width.
    if (!layout.mayGrow && std::int64_t {size.height} * 2 <= lineHeight * 3) {
        std::u16string_view line = text.substr(0, text.find_first_of(u"\r\n"));
        line = withoutTrailingBlanks(KTUTF16SafeLeft(line, longestLine));
        runs.push_back({KTString(withBlanksForTabs(line))});
        return;
    }
    size = TextBreaker(*this, text, format, *font, availableHeight, size).run();
}

void PFFormattedValue::clipToWidth(const LogicalFont& font, Twips width)
{
    if (layout.mayGrow)
        return;
    auto clip = [&](KTString& text) {
        const std::size_t fitting = font.getMeasuringFont().getFittingCount(text, LogicalFont::toMeasured(width));
        if (fitting >= text.view().size())
            return;
        fittingCount = static_cast<std::uint32_t>(fitting);
        // Keeps a last character that is only partly visible, while fittingCount counts those that
        // fit entirely. If 6 of 10 characters fit and the seventh is cut by the edge, the text
        // keeps 7 and fittingCount is 6.
        PFValueParts visible {.mainText = text};
        visible.clipToWidth(font, width);
        text = KTString(visible.mainText);
    };
    // Several runs have already been broken to the width, so only a single line is clipped.
    if (runs.size() == 1)
        clip(runs.front().text);
    clip(mainText);
}

TwipRect PFFormattedValue::draw(KTPort& port, LogicalFont& font, std::uint32_t colour, const TwipRect& rect) const
{
    if (!layout.isVisible)
        return rect;
    port.save();
    port.getSurface().setBackground(false, port.getSurface().getState().background);
    port.setTextColor(colour);
    port.selectFont(&font, layout.rotation);
    const TurnedField field(&port, rect, layout.rotation);
    // Lines of text report the whole field as used, and parts report only what they cover. toPage
    // turns either back into the coordinates of the page.
    TwipRect used = field.getRect();
    if (runs.empty())
        used = PartsDrawing(getParts(), font, field).draw();
    else
        drawRuns(*this, font, field);
    port.restore();
    return field.toPage(used);
}

TwipRect PFFormattedValue::getUsedRect(const LogicalFont& font, const TwipRect& rect) const
{
    const TurnedField field(nullptr, rect, layout.rotation);
    PFValueParts parts = getParts();
    // The run with the most characters stands for the width of all, so only one line is measured.
    // The height comes from the number of runs and may go beyond the field.
    if (!runs.empty())
        parts.mainText =
            std::ranges::max_element(runs, {}, [](const PFTextRun& run) { return run.text.getCharCount(); })->text;
    TwipRect used = PartsDrawing(parts, font, field).draw();
    if (!runs.empty()) {
        const std::int64_t height = static_cast<std::int64_t>(runs.size()) * (font.getHeight() + font.getLineSpacing());
        used.bottom = static_cast<Twips>(std::min<std::int64_t>(used.top + height, INT32_MAX));
    }
    return field.toPage(used);
}

// Drawing values in their fields.
#include "ktlib/drawing/KTPort.h"
#include "ktlib/drawing/KTRotation.h"
#include "values/PFFormattedValue.h"

#include <ranges>

namespace {

// A field whose text may be rotated. In its coordinates all lines run from left to right. Without a port nothing is
// drawn.
class TurnedField {
public:
    TurnedField(KTPort* port, const TwipRect& rect, std::int32_t rotation)
        : m_port(port)
        , m_rotation(rotation == 90 ? TwipPoint {rect.left, rect.bottom} : TwipPoint {rect.right, rect.top}, rotation)
        , m_rect(m_rotation.invert(rect))
    {
    }

    const TwipRect& getRect() const { return m_rect; }
    TwipRect toPage(const TwipRect& rect) const { return m_rotation.apply(rect); }

    void draw(Twips x, Twips y, std::u16string_view text, plat::TextAlign align, const TwipRect& clip) const
    {
        if (!m_port || text.empty())
            return;
        const TwipRect limit = toPage(clip.intersectionWith(m_rect));
        m_port->drawText(m_rotation.apply(TwipPoint {x, y}), text, &limit, align);
    }
    void drawFrom(Twips x, std::u16string_view text) const { draw(x, m_rect.top, text, plat::TextAlign::left, m_rect); }
    void drawUpTo(Twips x, std::u16string_view text) const
    {
        draw(x, m_rect.top, text, plat::TextAlign::right, m_rect);
    }

private:
    KTPort* m_port;
    KTRotation m_rotation;
    TwipRect m_rect;
};

// Draws the signs, the currency symbol and the digits of a value, each in its place.
class PartsDrawing {
public:
    PartsDrawing(const PFValueParts& value, const LogicalFont& font, const TurnedField& field)
        : m_value(value)
        , m_font(font)
        , m_field(field)
        , m_left(field.getRect().left)
        , m_right(field.getRect().right)
        , m_used(field.getRect())
    {
    }

    TwipRect draw()
    {
        if (drawFixedParts())
            drawFloatingParts();
        return m_used.intersectionWith(m_field.getRect());
    }

private:
    Twips getWidth(std::u16string_view text) const { return text.empty() ? 0 : m_font.getWidth(text); }

    // Returns false when they leave no space for the number.
    bool drawFixedParts()
    {
        if (const PFValueParts::Side& part = m_value.fixedLeading; !part.layout.empty()) {
            const Twips end = m_left + m_font.getWidth(part.layout);
            if (m_value.fixedLeadingIsInsideSign)
                m_field.drawFrom(m_left, part.shown);
            else
                m_field.drawUpTo(end, part.shown); // the space of a sign before the symbol stays free
            m_left = end;
        }
        if (const PFValueParts::Side& part = m_value.fixedTrailing; !part.layout.empty() && m_left < m_right) {
            const Twips start = m_right - m_font.getWidth(part.layout);
            if (m_value.fixedTrailingIsInsideSign)
                m_field.drawUpTo(m_right, part.shown);
            else
                m_field.drawFrom(start, part.shown);
            m_right = start;
        }
        return m_left < m_right;
    }

    void drawFloatingParts()
    {
        const Twips leading = getWidth(m_value.floatingLeading.layout);
        const Twips trailing = getWidth(m_value.floatingTrailing.layout);
        const Twips main = getWidth(m_value.mainText);
        const Twips all = leading + main + trailing;
        // A number without its sign would be misread, so all of it must fit.
        const bool isFilled = !m_value.allowsClipping && all > m_right - m_left;

        Twips start = m_left;
        switch (m_value.alignment) {
        case vxRightAlign:
            start = m_right - all;
            break;
        case vxHorCenterAlign:
            start = m_left + (m_right - m_left - all) / 2;
            break;
        case vxLeftAlign:
        case vxJustified:
            break;
        default:
            return;
        }
        if (m_value.fixedLeading.layout.empty())
            m_used.left = start;
        if (m_value.fixedTrailing.layout.empty())
            m_used.right = start + all;
        if (isFilled)
            return fill();
        m_field.drawFrom(start, m_value.floatingLeading.shown);
        m_field.drawFrom(start + leading, m_value.mainText);
        m_field.drawFrom(start + leading + main, m_value.floatingTrailing.shown);
    }

    // Fills the field with # instead of a number that would lose digits.
    void fill()
    {
        std::u16string signs(40, u'#');
        const Twips room = m_right - m_left;
        const Twips width = m_font.getWidth(signs);
        if (width > 0 && width < room)
            signs.resize(signs.size() * static_cast<std::size_t>(room / width + 1), u'#');
        const TwipRect& rect = m_field.getRect();
        const TwipRect clip {m_left, rect.top, m_right, rect.bottom};
        if (m_value.alignment == vxRightAlign)
            m_field.draw(m_right, rect.top, signs, plat::TextAlign::right, clip);
        else
            m_field.draw(m_left, rect.top, signs, plat::TextAlign::left, clip);
    }

    const PFValueParts& m_value;
    const LogicalFont& m_font;
    const TurnedField& m_field;
    Twips m_left; // the space between the fixed parts
    Twips m_right;
    TwipRect m_used;
};

// Draws a justified line: the spare width is shared among the gaps between its words.
void drawSpread(
    const TurnedField& field, const LogicalFont& font, std::u16string_view line, Twips x, Twips y, std::int64_t room)
{
    const std::int64_t blanks = std::ranges::count(line, u' ');
    std::int64_t wordsWidth = 0;
    for (const auto word : std::views::split(line, u' '))
        wordsWidth += font.getWidth(std::u16string_view(word.begin(), word.end()));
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
        if (layout.alignment == vxJustified && !run.endsParagraph && font.getWidth(text) < room
            && text.find(u' ') != text.npos) {
            drawSpread(field, font, text, rect.left + indent, top, room);
        } else if (layout.alignment == vxLeftAlign || layout.alignment == vxJustified) {
            field.draw(rect.left + indent, top, text, plat::TextAlign::left, rect);
        } else if (layout.alignment == vxRightAlign) {
            field.draw(rect.right - layout.rightIndent, top, text, plat::TextAlign::right, rect);
        } else {
            const Twips start = rect.left + (rect.width() - font.getWidth(text)) / 2;
            field.draw(start, top, text, plat::TextAlign::left, rect);
        }
    }
}

} // namespace

void PFValueParts::draw(
    KTPort& port, LogicalFont& font, std::uint32_t colour, const TwipRect& rect, std::int32_t rotation) const
{
    port.setTextColor(colour);
    port.selectFont(&font, rotation);
    const TurnedField field(&port, rect, rotation);
    const bool isPlain = fixedLeading.layout.empty() && floatingLeading.layout.empty()
        && floatingTrailing.layout.empty() && fixedTrailing.layout.empty();
    if (isPlain && allowsClipping && alignment == vxLeftAlign) // needs no measuring
        field.drawFrom(field.getRect().left, mainText);
    else
        PartsDrawing(*this, font, field).draw();
}

TwipRect PFValueParts::getUsedRect(const LogicalFont& font, const TwipRect& rect, std::int32_t rotation) const
{
    const TurnedField field(nullptr, rect, rotation);
    return field.toPage(PartsDrawing(*this, font, field).draw());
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

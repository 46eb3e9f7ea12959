#pragma once

#include "ktlib/drawing/KTPort.h"
#include "ktlib/drawing/KTRotation.h"
#include "platform/drawing/ScriptText.h"
#include "values/PFFormattedValue.h"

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
        const TwipRect limit = toPage(withRoomForMarks(clip.intersectionWith(m_rect)));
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

// Draws the signs, the currency symbol and the digits of a value, each in its place. A value with an Arabic symbol runs
// from right to left, as it does in a text.
class PartsDrawing {
public:
    PartsDrawing(const PFValueParts& value, const LogicalFont& font, const TurnedField& field)
        : m_value(value)
        , m_isRightToLeft(isRightToLeft(value.mainText) || isRightToLeft(value.fixedLeading.layout)
              || isRightToLeft(value.floatingLeading.layout) || isRightToLeft(value.floatingTrailing.layout)
              || isRightToLeft(value.fixedTrailing.layout))
        , m_font(font)
        , m_field(field)
        , m_left(field.getRect().left)
        , m_right(field.getRect().right)
        , m_used(field.getRect())
    {
        if (m_isRightToLeft) {
            std::swap(m_value.fixedLeading, m_value.fixedTrailing);
            std::swap(m_value.fixedLeadingIsInsideSign, m_value.fixedTrailingIsInsideSign);
            markAsRightToLeft(m_value.fixedLeading.shown, m_markedLeading);
            markAsRightToLeft(m_value.fixedTrailing.shown, m_markedTrailing);
        }
    }

    TwipRect draw()
    {
        if (drawFixedParts())
            drawFloatingParts();
        return m_used.intersectionWith(m_field.getRect());
    }

private:
    // Most values have only one part, so the others are passed over quickly.
    static bool isRightToLeft(std::u16string_view text) { return !text.empty() && plat::isRightToLeft(text); }

    // The symbol is drawn separately. Without the marks, a blank at its edge would appear on the wrong side.
    static void markAsRightToLeft(std::u16string_view& text, std::u16string& marked)
    {
        constexpr char16_t mark = u'\u200F';
        if (!text.empty())
            text = marked.append(1, mark).append(text).append(1, mark);
    }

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
        // A number without its sign and a date without its first digit would be misread, so all of it must fit.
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
        if (all > m_right - m_left && m_isRightToLeft)
            start = m_right - all; // it is cut at its end, not at its beginning
        if (m_value.fixedLeading.layout.empty())
            m_used.left = start;
        if (m_value.fixedTrailing.layout.empty())
            m_used.right = start + all;
        if (isFilled)
            return fill();
        if (m_isRightToLeft)
            return drawLine(start + trailing - getWidth(m_value.floatingTrailing.shown));
        m_field.drawFrom(start, m_value.floatingLeading.shown);
        m_field.drawFrom(start + leading, m_value.mainText);
        m_field.drawFrom(start + leading + main, m_value.floatingTrailing.shown);
    }

    void drawLine(Twips start)
    {
        std::u16string line(m_value.floatingLeading.shown);
        line.append(m_value.mainText).append(m_value.floatingTrailing.shown);
        if (!plat::isRightToLeft(line))
            line.insert(0, 1, u'\u200F'); // its symbol stands at the edge
        m_field.drawFrom(start, line);
    }

    // Fills the field with # instead of a value that would lose characters.
    void fill()
    {
        const Twips width = std::max(m_font.getWidth(u"#"), 1);
        constexpr Twips most = 1000;
        const Twips count = std::min((m_right - m_left + width - 1) / width, most); // The last one may be cut.
        const std::u16string signs(static_cast<std::size_t>(count), u'#');
        const TwipRect& rect = m_field.getRect();
        const TwipRect clip {m_left, rect.top, m_right, rect.bottom};
        if (m_value.alignment == vxRightAlign)
            m_field.draw(m_right, rect.top, signs, plat::TextAlign::right, clip);
        else
            m_field.draw(m_left, rect.top, signs, plat::TextAlign::left, clip);
    }

    PFValueParts m_value;
    std::u16string m_markedLeading; // of a value that runs from right to left
    std::u16string m_markedTrailing;
    bool m_isRightToLeft;
    const LogicalFont& m_font;
    const TurnedField& m_field;
    Twips m_left; // the space between the fixed parts
    Twips m_right;
    TwipRect m_used;
};

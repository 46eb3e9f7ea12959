#include "ktlib/drawing/KTRotation.h"
#include "reportdef/text/RDLinePainter.h"
#include "reportdef/text/RDScriptTextLayout.h"
#include "reportdef/text/RDTextMeasures.h"

// --- The text

KTString RDScriptTextLayout::getPlainText(std::u16string_view paragraphSeparator) const
{
    KTString text;
    auto hyphen = m_shownHyphens.begin();
    for (const Paragraph& paragraph : m_paragraphs) {
        if (&paragraph != &m_paragraphs.front())
            text += paragraphSeparator;
        std::int32_t start = m_runs[paragraph.firstRun].start;
        const std::int32_t end = m_runs[paragraph.endRun - 1].end;
        for (; hyphen != m_shownHyphens.end() && hyphen->position < end; ++hyphen) {
            text += getText(start, hyphen->position);
            text += softHyphen;
            start = hyphen->position + 1;
        }
        text += getText(start, end);
    }
    text.replace(u"\u00A0", u" ");
    return text;
}

std::u16string_view RDScriptTextLayout::getLineText(std::int32_t number) const
{
    const Line& line = getLine(number);
    const std::span<const Run> runs = getRuns(line.firstRun, line.endRun);
    return runs.empty() ? std::u16string_view() : getText(runs.front().start, runs.back().end);
}

static bool isSimpleScript(char16_t c)
{
    return c < 0x0590 || (c >= 0x1100 && c <= 0x11FF) || (c >= 0x1E00 && c <= 0x206F) || (c >= 0x20A0 && c <= 0x20CF)
        || (c >= 0x2100 && c <= 0xD7AF) || (c >= 0xF900 && c <= 0xFAFF) || c >= 0xFE20;
}

bool RDScriptTextLayout::hasSingleFont() const
{
    if (m_text.empty() && m_lines.size() <= 1)
        return true;
    if (m_lines.size() != 1 || m_segments.size() != 1)
        return false;
    const RDParagraphFormat& format = m_paragraphs.front().format;
    auto isLikeFirst = [&](const RDTextStyle& style) {
        return style.characterSpacing == 0 && style.fontColour.isSameFontColour(m_styles.front().fontColour);
    };
    return format.indents.firstLine == 0 && format.readingOrder == 0 && format.lineSpacing == RDLineSpacing()
        && m_segments.front().alignment == KTTextAlignment::left && m_segments.front().x == 0
        && std::ranges::all_of(m_styles, isLikeFirst) && std::ranges::all_of(m_text, isSimpleScript);
}

// From Thai on, many scripts have no spaces, and lines may end at nearly every character.
static bool isWithoutSpaces(char16_t c) { return (c >= 0x0E00 && c < 0x2000) || c >= 0x2E80; }

Twips RDScriptTextLayout::getLongestWordWidth() const
{
    constexpr Twips fullPhrase = 1440; // in a script without spaces, what is wider may be broken
    Twips longest = 0;
    for (const Paragraph& paragraph : m_paragraphs) {
        const std::int32_t start = m_runs[paragraph.firstRun].start;
        const std::int32_t end = m_runs[paragraph.endRun - 1].end;
        const std::vector<plat::CharacterBreak> breaks = plat::findBreaks(getText(start, end));
        for (std::int32_t word = start, next = start + 1; next <= end; ++next) {
            if (next < end && !breaks[next - start].softBreak)
                continue;
            if (next < end && isWithoutSpaces(m_text[next - 1]) && !breaks[next - 1 - start].whiteSpace
                && getWidth(word, next) < fullPhrase)
                continue;
            const bool isHyphenated = next < end && m_text[next - 1] == softHyphen;
            longest = std::max(longest,
                getWidth(word, findTextEnd(word, next))
                    + (isHyphenated ? measuredToTwips(measureHyphen(next - 1)) : 0));
            word = next;
        }
    }
    return longest;
}

// --- Heights

Twips RDScriptTextLayout::getLineTop(std::int32_t line) const { return getLine(line).top; }

Twips RDScriptTextLayout::getLineBottom(std::int32_t line) const { return getLine(line).top + getLine(line).height; }

Twips RDScriptTextLayout::getHeightBetween(std::int32_t firstLine, std::int32_t endLine) const
{
    auto getY = [&](std::int32_t line) { return line < getLineCount() ? getLineTop(line) : getHeight(); };
    return getY(endLine) - getY(firstLine);
}

// Returns whether the height exceeds `used` by so little that no part of a further line is worth showing.
static bool isAlmostUsed(Twips height, Twips used)
{
    constexpr std::int64_t mostTenths = 12;
    return used > 0 && std::int64_t {height} * 10 / used <= mostTenths;
}

bool RDScriptTextLayout::isWithinFirstLine(Twips height) const { return isAlmostUsed(height, getLine(0).height); }

RDScriptTextLayout::FittingLines RDScriptTextLayout::fitLines(
    Twips height, Fit fit, std::int32_t firstLine, std::int32_t maxLines) const
{
    const std::int32_t endLine = getEndLine(0, maxLines);
    firstLine = std::max(firstLine, 0);
    if (firstLine >= endLine)
        return {};
    const Twips top = getLineTop(firstLine);
    const Twips needed = getLineBottom(endLine - 1) - top;
    if (fit == Fit::anyHeight || needed <= height)
        return {endLine - firstLine, needed};

    const auto first = m_lines.begin() + firstLine;
    const auto end = std::partition_point(
        first, m_lines.begin() + endLine, [&](const Line& line) { return line.top + line.height - top <= height; });
    FittingLines result {static_cast<std::int32_t>(end - first), end->top - top};
    if (result.count == 0) {
        const bool isOnlyLine = endLine == 1;
        const bool startsParagraph = m_paragraphs[first->paragraph].firstLine == firstLine;
        result.count = startsParagraph && !(fit == Fit::wholeLines && isOnlyLine) ? 1 : 0;
    }
    if (fit == Fit::fixedHeight && result.height > 0) {
        result.count += isAlmostUsed(height, result.height) ? 0 : 1;
        result.height = height;
    }
    result.showsOneOfSeveral = result.count == 1 && fit != Fit::wholeLines;
    return result;
}

// --- Bounds

Twips RDScriptTextLayout::getWidth() const
{
    Twips width = 0;
    for (const Line& line : m_lines) {
        const Paragraph& paragraph = m_paragraphs[line.paragraph];
        const bool isFirst = &line == &m_lines[paragraph.firstLine];
        width = std::max(width, line.width + getIndentSum(paragraph.format.indents, isFirst));
    }
    return width;
}

TwipRect RDScriptTextLayout::layoutBounds(const TwipRect& box, Tight tight, std::int32_t angle) const
{
    if (m_lines.empty())
        return box;
    const std::optional<KTRotation> rotation = getTextRotation(box, angle);
    if (rotation)
        std::swap(tight.horizontal, tight.vertical);
    const TwipRect upright = rotation ? rotation->invert(box) : box;

    TwipRect bounds = upright;
    if (tight.horizontal) {
        Twips left = INT32_MAX, right = INT32_MIN;
        for (const Line& line : m_lines) {
            const Paragraph& paragraph = m_paragraphs[line.paragraph];
            const Twips indents = getIndentSum(paragraph.format.indents, &line == &m_lines[paragraph.firstLine]);
            const Twips space = limitLength(upright.width());
            const Twips width = isJustified(line) ? space : line.width + indents;
            const Twips offset = getLineOffset(line, space);
            const Twips start = paragraph.isRightToLeft() ? space - offset - width : offset;
            left = std::min(left, start);
            right = std::max(right, start + width);
        }
        bounds = TwipRect {left, bounds.top, right, bounds.bottom}.offsetBy(upright.left, 0);
    }
    if (tight.vertical && getHeight() < bounds.height())
        bounds.bottom = bounds.top + getHeight();
    return rotation ? rotation->apply(bounds) : bounds;
}

bool RDScriptTextLayout::isJustified(const Line& line) const
{
    const Paragraph& paragraph = m_paragraphs[line.paragraph];
    return paragraph.format.alignment == vxJustified && &line != &m_lines[paragraph.endLine - 1];
}

Twips RDScriptTextLayout::getLineOffset(const Line& line, Twips boxWidth) const
{
    const Paragraph& paragraph = m_paragraphs[line.paragraph];
    const Twips indents = getIndentSum(paragraph.format.indents, &line == &m_lines[paragraph.firstLine]);
    Twips spare = limitLength(std::int64_t {boxWidth} - line.width - indents);
    if (paragraph.isRightToLeft())
        spare = std::max(spare, 0); // A line that is too long is cut at its end, not at its beginning.
    const VXAlignment alignment = paragraph.format.alignment;
    return alignment == vxRightAlign ? spare : alignment == vxHorCenterAlign ? spare / 2 : 0;
}

KTString RDScriptTextLayout::dump() const
{
    auto toText = [](Twips length) { return KTString::fromUtf8(std::to_string(length)); };
    KTString out;
    for (const Line& line : m_lines) {
        out += toText(line.top) + u":";
        for (const Segment& segment : getSegments(line)) {
            const std::span<const Run> runs = getRuns(segment.firstRun, segment.endRun);
            out += KTString(u" ") + toText(segment.textStart) + u" \"" + getText(runs.front().start, runs.back().end)
                + u"\"";
        }
        out += u'\n';
    }
    return out;
}

/*
 * Splits one paragraph of a layout into lines of limited width and appends the lines, their runs
 * and their segments to that shared layout. A line is built segment by segment, with tabs between
 * them: the tabs are measured first, then a binary search over the character positions finds how
 * much text fits, a break is chosen, and the segment is aligned to its tab stop. m_position and
 * m_run form one cursor through the paragraph's runs, which takeRuns moves forward while it copies
 * them into the line. The layout must already hold the paragraph's runs and character positions.
 */
#include "reportdef/text/RDLineBreaker.h"

#include "ktlib/drawing/LogicalFont.h"
#include "platform/threads/JobLimit.h"
#include "reportdef/text/RDTextMeasures.h"
#include "values/RDDefaultFieldFormats.h"

// The paragraph needs at least one run, even if it has no text, because the first and last runs
// give its range.
RDLineBreaker::RDLineBreaker(Layout& layout, std::int32_t paragraph, Twips width, RDTextWrap wrap)
    : m_layout(layout)
    , m_paragraph(layout.m_paragraphs[paragraph])
    , m_paragraphIndex(paragraph)
    , m_wrap(wrap)
    , m_start(layout.m_runs[m_paragraph.firstRun].start)
    , m_end(layout.m_runs[m_paragraph.endRun - 1].end)
    , m_position(m_start)
    , m_run(m_paragraph.firstRun)
{
    // A right indent that leaves no room is ignored: with a width of 5000 and an indent of 5000
    // the lines end at 5000, not at 0.
    const Twips indented = limitLength(std::int64_t {width} - m_paragraph.format.indents.right);
    m_paragraph.lineEnd = indented >= 1 ? indented : limitLength(width);
}

// --- Lines

void RDLineBreaker::breakIntoLines()
{
    const RDIndents& indents = m_paragraph.format.indents;
    // An indent at or beyond the line's end would leave no room for text, so such a line starts at
    // 0. The sums are made in 64 bits so that two large indents can't overflow.
    auto toStart = [&](std::int64_t indent) { return indent < m_paragraph.lineEnd ? limitLength(indent) : 0; };

    m_paragraph.firstLine = m_layout.getLineCount();
    // The first line is built unconditionally, so an empty paragraph also gets one.
    buildLine(toStart(std::int64_t {indents.left} + indents.firstLine));
    while (m_position < m_end)
        buildLine(toStart(indents.left));
    m_paragraph.endLine = m_layout.getLineCount();
}

void RDLineBreaker::buildLine(Twips startX)
{
    // Checked once per line, so that a very long paragraph can't outrun the job's time limit.
    plat::JobLimit::throwIfOverdue();
    m_line = {.paragraph = m_paragraphIndex,
        .firstRun = countOf(m_layout.m_lineRuns),
        .firstSegment = countOf(m_layout.m_segments),
        .startX = startX};
    m_lineStart = m_position;
    m_x = startX;
    // An empty paragraph still contributes its run, because finishLine takes the line's height
    // from the fonts of its runs.
    if (m_start == m_end)
        m_layout.m_lineRuns.push_back(m_layout.m_runs[m_run]);
    else
        while (placeNextSegment()) { }
    finishLine();
}

void RDLineBreaker::finishLine()
{
    m_line.endRun = countOf(m_layout.m_lineRuns);
    m_line.endSegment = countOf(m_layout.m_segments);
    for (const Layout::Run& run : m_layout.getRuns(m_line.firstRun, m_line.endRun)) {
        const LogicalFont& font = m_layout.getFont(run);
        m_line.ascent = std::max(m_line.ascent, font.getAscent());
        m_line.descent = std::max(m_line.descent, font.getDescent() + font.getLineSpacing());
    }
    m_line.top = m_layout.getHeight();
    // The height is cut so that the line's bottom never passes longestTextLength.
    m_line.height = std::min(
        getLineHeight(m_paragraph.format.lineSpacing, m_line.ascent + m_line.descent), longestTextLength - m_line.top);
    m_layout.m_lines.push_back(m_line);
}

// Moves the characters up to `end` into the line.
void RDLineBreaker::takeRuns(std::int32_t end)
{
    while (m_position < end) {
        Layout::Run run = m_layout.m_runs[m_run];
        // A run that is cut joins its neighbours only at its original edges. A run 0–10 cut at 6
        // gives 0–6 without joinsAfter and 6–10 without joinsBefore.
        run.analysis.joinsBefore = run.analysis.joinsBefore && run.start == m_position;
        run.analysis.joinsAfter = run.analysis.joinsAfter && run.end <= end;
        // A run that reaches beyond `end` stays current, and the next call continues inside it.
        if (run.end <= end)
            ++m_run;
        run.start = m_position;
        run.end = m_position = std::min(run.end, end);
        m_layout.m_lineRuns.push_back(run);
    }
}

// --- Tabs

static KTTextAlignment toTabAlignment(std::int32_t stored)
{
    using enum KTTextAlignment;
    const auto alignment = static_cast<KTTextAlignment>(stored);
    return alignment == centre || alignment == right || alignment == decimal ? alignment : left;
}

// The tabs are counted but not yet taken into the line, because the last one moves to the next line if no text fits
// after it.
bool RDLineBreaker::advanceOverTabs(Tabs& tabs)
{
    tabs = {.before = m_x, .stop = m_x};
    for (std::int32_t next = m_position; next < m_end; ++next) {
        if (m_layout.m_text[next] != u'\t')
            return true;
        const std::optional<RDTabStop> stop = m_paragraph.format.getNextTabStop(tabs.stop, m_paragraph.lineEnd);
        if (!stop) {
            tabs.count += next == m_lineStart; // Otherwise every further line would begin with it.
            break;
        }
        // Each tab starts where the previous one stopped. Two tabs from 0 with stops at 1000 and
        // 2000 give a count of 2, `before` 1000 and `stop` 2000.
        tabs = {tabs.count + 1, tabs.stop, stop->position, toTabAlignment(stop->alignment)};
    }
    // No text follows on this line, so the tabs are taken without a segment and the line ends.
    takeRuns(m_position + tabs.count);
    if (tabs.count > 0)
        m_line.width = tabs.stop - m_line.startX;
    return false;
}

// The result is kept until the position passes it, so a long text without tabs is searched once
// and not again for every line. Without a tab it is m_end.
std::int32_t RDLineBreaker::findNextTab()
{
    if (m_nextTab < m_position) {
        const std::u16string_view rest = m_layout.getText(m_position, m_end);
        m_nextTab = m_position + static_cast<std::int32_t>(std::min(rest.find(u'\t'), rest.size()));
    }
    return m_nextTab;
}

// --- Breaks

bool RDLineBreaker::placeNextSegment()
{
    Tabs tabs;
    if (!advanceOverTabs(tabs))
        return false;
    const std::int32_t beforeTabs = m_position;
    // The position moves past the tabs only for the search, since the break methods measure from
    // the start of the text. It is put back below, before any runs are taken.
    m_position += tabs.count;

    // Text at a left tab starts at the stop. Otherwise it may also extend back towards the
    // previous text, so the room counts from there.
    const Twips spaceStart = tabs.alignment == KTTextAlignment::left ? tabs.stop : tabs.before;
    const std::int64_t available = LogicalFont::toMeasured(m_paragraph.lineEnd) - LogicalFont::toMeasured(spaceStart);
    const std::int32_t limit = findNextTab();
    const std::int64_t* positions = m_layout.m_positions.data();
    m_room = positions[m_position] + available;
    // Finds the first character edge beyond the room; text that ends exactly at it still fits.
    // With edges 0, 100, 200, 300 and a room of 250, `fitting` is 2, and character 2 is the one
    // that overflows.
    const std::int64_t* overflow = std::upper_bound(positions + m_position + 1, positions + limit + 1, m_room);
    const auto fitting = static_cast<std::int32_t>(overflow - positions) - 1;

    // The first segment must place something, or the line would make no progress. After several
    // tabs that isn't needed, because the line can keep the earlier ones and pass on the last.
    const bool isFirst = m_line.firstSegment == countOf(m_layout.m_segments) && tabs.count <= 1;
    const std::int32_t end = fitting == limit ? limit : findBreak(fitting, limit, isFirst ? Forced::yes : Forced::no);
    // A character that starts before the edge counts as visible, with its whole cluster. One that
    // starts exactly at the edge doesn't.
    const bool isPartlyVisible = fitting < limit && positions[fitting] < positions[m_position] + available;
    const std::int32_t visibleEnd = isPartlyVisible ? findClusterStart(fitting + 1, limit) : fitting;
    const std::int32_t start = std::exchange(m_position, beforeTabs);
    // Nothing fits after the last tab, so it is left for the next line, where it is the only tab
    // and the break is forced.
    if (end == start) {
        takeRuns(start - 1);
        m_line.width = tabs.before - m_line.startX;
        return false;
    }
    // The tabs are taken separately, so that their runs belong to the line but not to the segment.
    takeRuns(start);
    addSegment(tabs, end);
    if (fitting < limit)
        m_line.visibleEnd = visibleEnd;
    // The line goes on only if the text reached a tab without overflowing.
    return fitting == limit && m_position < m_end;
}

const plat::CharacterBreak& RDLineBreaker::getBreak(std::int32_t position)
{
    // The breaks are found on first use and for the whole paragraph, so text that fits never needs
    // them.
    if (m_breaks.empty())
        m_breaks = plat::findBreaks(m_layout.getText(m_start, m_end));
    return m_breaks[position - m_start];
}

// Returns the start of the cluster that holds the position, or the end of the first cluster if that leaves nothing.
std::int32_t RDLineBreaker::findClusterStart(std::int32_t position, std::int32_t limit)
{
    // The limit is tested first because it may be the end of the text, which has no character to
    // look up.
    auto isStart = [&](std::int32_t at) { return at == limit || getBreak(at).characterStop; };
    while (position > m_position && !isStart(position))
        --position;
    // Going forward here guarantees a result after m_position, even if the first cluster is wider
    // than the line.
    if (position == m_position) {
        do
            ++position;
        while (!isStart(position));
    }
    return position;
}

// Returns where the segment ends when its character at `fitting` overflows. That is its start if nothing can be placed.
std::int32_t RDLineBreaker::findBreak(std::int32_t fitting, std::int32_t limit, Forced forced)
{
    // White space may overflow, as it is skipped below anyway. Other breaks must lie after the
    // segment's start and, at a soft hyphen, leave room for the hyphen.
    auto isOpportunity = [&](std::int32_t at) {
        const plat::CharacterBreak& character = getBreak(at);
        return character.whiteSpace
            || (at > m_position && character.characterStop && character.softBreak && hasRoomForHyphen(at));
    };
    std::int32_t end = fitting;
    if (m_wrap == RDTextWrap::characters) {
        // Character wrapping keeps the overflowing cluster in this segment: with single characters
        // and `fitting` 2, the segment ends at 3.
        end = findClusterStart(fitting + 1, limit);
    } else {
        while (end >= m_position && !isOpportunity(end))
            --end;
        if (end < m_position && forced == Forced::no)
            return m_position;
        if (end < m_position) {
            // A word too long for the line is split at the last joint that fits, or else between
            // clusters. With joints at 4 and 9 and `fitting` 7 it ends at 4. The joints must be
            // sorted.
            const auto joint = std::ranges::upper_bound(m_layout.m_joints, fitting);
            const bool hasJoint = joint != m_layout.m_joints.begin() && joint[-1] > m_position;
            end = hasJoint ? joint[-1] : findClusterStart(fitting, limit);
        }
    }
    // White space after the break stays here, even beyond the edge, so that the next line starts
    // with text.
    while (end < limit && getBreak(end).whiteSpace)
        ++end;
    // A soft hyphen becomes visible only where the line breaks after it. This changes the layout's
    // own text, and the hyphen's width is recorded separately.
    if (end < limit && m_layout.m_text[end - 1] == Layout::softHyphen && hasRoomForHyphen(end)) {
        m_layout.m_shownHyphens.push_back({end - 1, m_layout.measureHyphen(end - 1)});
        m_layout.m_text[end - 1] = u'-';
    }
    return end;
}

bool RDLineBreaker::hasRoomForHyphen(std::int32_t end) const
{
    // Both sides are positions in the layout's running scale, not widths. With the end at 940, a
    // hyphen of 80 and m_room at 1000, the break is refused and an earlier one is sought.
    return m_layout.m_text[end - 1] != Layout::softHyphen
        || m_layout.m_positions[end] + m_layout.measureHyphen(end - 1) <= m_room;
}

// --- Segments

// Returns where the first number of the text ends, or else the position of the decimal separator or of the text's end.
static std::int32_t findDecimalPoint(std::u16string_view text)
{
    const RDDefaultFieldFormats& locale = RDDefaultFieldFormats::getInstance();
    const std::u16string_view thousands = locale.getThousandSeparator();
    auto isDigit = [](char16_t c) { return c >= u'0' && c <= u'9'; };

    // With "." and "," as separators, "1,234.50" is cut to "1,234" and gives 5; "USD 12 net" gives
    // 6, and "n/a" gives 3.
    text = text.substr(0, text.find(locale.getDecimalSeparator()));
    std::size_t point = std::ranges::find_if(text, isDigit) - text.begin();
    while (point < text.size()) {
        if (isDigit(text[point]))
            ++point;
        else if (!thousands.empty() && text.substr(point).starts_with(thousands))
            point += thousands.size();
        else
            break;
    }
    return static_cast<std::int32_t>(point);
}

// White space at the end of a segment belongs after its text, even if that text runs against the paragraph's direction.
void RDLineBreaker::separateTrailingSpace(std::int32_t textEnd)
{
    const bool rightToLeft = m_paragraph.isRightToLeft();
    std::vector<Layout::Run>& runs = m_layout.m_lineRuns;
    for (std::size_t i = runs.size(); i-- > 0 && runs[i].end > textEnd;) {
        // A run at the paragraph's own level already has its white space on the right side.
        if (runs[i].analysis.level == rightToLeft)
            continue;
        Layout::Run space = runs[i];
        space.start = std::max(space.start, textEnd);
        space.analysis = {.level = rightToLeft, .rightToLeft = rightToLeft};
        if (space.start == runs[i].start) {
            runs[i] = space;
        } else {
            // In a left-to-right paragraph, a level 1 run 5–12 with its text ending at 10 becomes
            // 5–10 at level 1 and 10–12 at level 0.
            runs[i].end = textEnd;
            runs.insert(runs.begin() + static_cast<std::ptrdiff_t>(i) + 1, space);
        }
    }
}

// Returns the distance from the segment's start to a character's leading edge, in the order in which the runs are
// shown.
Twips RDLineBreaker::getWidthBefore(const Layout::Segment& segment, std::int32_t position) const
{
    const std::span<const Layout::Run> runs = m_layout.getRuns(segment.firstRun, segment.endRun);
    std::vector<std::int32_t> order = Layout::getVisualOrder(runs);
    // The widths are added up from the paragraph's leading side, which is the right one here.
    if (m_paragraph.isRightToLeft())
        std::ranges::reverse(order);

    Twips width = 0;
    for (const std::int32_t index : order) {
        const Layout::Run& run = runs[index];
        // The last run also accepts its own end, which is the position used when the text has no
        // decimal point.
        if (position >= run.start && (position < run.end || &run == &runs.back())) {
            // In a run against the paragraph's direction, the later characters come first. For
            // position 6 in such a run 4–10, the width of 6–10 lies before it.
            const bool isReversed = run.analysis.rightToLeft != m_paragraph.isRightToLeft();
            return width + (isReversed ? m_layout.getWidth(position, run.end) : m_layout.getWidth(run.start, position));
        }
        width = limitLength(width + m_layout.getWidth(run.start, run.end));
    }
    return width;
}

// A text that would overlap the one before the tab follows it directly, and one that would pass the end of the line
// ends there.
void RDLineBreaker::align(Layout::Segment& segment, const Tabs& tabs, Twips beforeDecimalPoint) const
{
    using enum KTTextAlignment;
    const Twips width = segment.textWidth;
    // This is the part of the text that lies before the stop. With a stop at 3000 and a width of
    // 800, right alignment starts the text at 2200 and centring at 2600.
    const Twips before = tabs.alignment == left ? 0
        : tabs.alignment == right               ? width
        : tabs.alignment == centre              ? width / 2
                                                : beforeDecimalPoint;
    auto place = [&](KTTextAlignment alignment, Twips x, Twips textStart) {
        segment.alignment = alignment;
        segment.x = x;
        segment.textStart = textStart;
    };
    segment.spaceStart = tabs.alignment == left ? tabs.stop : tabs.before;
    if (before > tabs.stop - tabs.before)
        place(left, tabs.before, tabs.before);
    else if (tabs.alignment != left && width - before > m_paragraph.lineEnd - tabs.stop)
        place(right, m_paragraph.lineEnd, m_paragraph.lineEnd - width);
    else
        place(tabs.alignment, tabs.stop, tabs.stop - before);
}

void RDLineBreaker::addSegment(const Tabs& tabs, std::int32_t end)
{
    const std::int32_t start = m_position;
    const std::int32_t textEnd = m_layout.findTextEnd(start, end);
    Layout::Segment segment {.firstRun = countOf(m_layout.m_lineRuns)};
    takeRuns(end);
    // This may split runs, so endRun is counted only afterwards.
    separateTrailingSpace(textEnd);
    segment.endRun = countOf(m_layout.m_lineRuns);
    segment.totalWidth = m_layout.getWidth(start, end);
    segment.textWidth = m_layout.getWidth(start, textEnd);

    Twips beforeDecimalPoint = 0;
    if (tabs.alignment == KTTextAlignment::decimal) {
        segment.decimalPoint = start + findDecimalPoint(m_layout.getText(start, end));
        beforeDecimalPoint = getWidthBefore(segment, segment.decimalPoint);
    }
    align(segment, tabs, beforeDecimalPoint);
    // The next tab is measured from after the trailing white space, but the line's width leaves
    // that space out.
    m_x = limitLength(segment.textStart + segment.totalWidth);
    m_line.width = segment.textStart + segment.textWidth - m_line.startX;
    m_layout.m_segments.push_back(segment);
}

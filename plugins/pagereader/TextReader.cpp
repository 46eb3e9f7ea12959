/*
 * Turns the records of laid-out text into a Text, and puts its lines in their places. A line is
 * collected in m_line from its own record to its end record, while m_anchors notes where its
 * segments are anchored. The left edges are worked out only at the end of the line, because they
 * can depend on the runs, which follow the segment's record. placeLines() comes afterwards, since
 * alignment needs the width of the box; it changes the positions in place, so a second call would
 * move them again. setPlainText() goes another way and makes paragraphs without positions.
 */
#include "plugins/pagereader/TextReader.h"

#include "platform/drawing/ScriptText.h"
#include "platform/locale/SymbolFonts.h"

namespace pages {

namespace {

// Captions have the same records as other texts, under other numbers.
PageRecordType toTextRecord(PageRecordType type)
{
    using enum PageRecordType;
    constexpr std::pair<PageRecordType, PageRecordType> pairs[] = {{captionParagraph, paragraph}, {captionLine, line},
        {endOfCaptionLine, endOfLine}, {captionSegment, segment}, {captionTabStop, tabStop}, {captionTextRun, textRun},
        {captionTabRun, tabRun}, {captionLineFont, lineFont}};
    // A type without a pair comes back unchanged, so one switch serves captions and other texts.
    const auto* found = std::ranges::find(pairs, type, &std::pair<PageRecordType, PageRecordType>::first);
    return found != std::end(pairs) ? found->second : type;
}

// Reads a single text: read() moves the result out, so each text needs a reader of its own.
class TextReader {
public:
    TextReader(RecordReader& reader, const SharedTables& tables)
        : m_reader(reader)
        , m_tables(tables)
    {
    }

    KTResult<Text> read(PageRecordType end);

private:
    // What a segment's record says about its place.
    struct Anchor {
        TabStop::Alignment alignment = TabStop::Alignment::left;
        Twips x = 0;
        std::uint16_t decimalRun = 0;
        std::uint32_t decimalOffset = 0;
    };

    KTCode readRecord(PageRecordType);
    KTCode readParagraph();
    KTCode readLine();
    KTCode readSegment();
    KTCode readRun(PageRecordType);
    KTCode finishLine();
    static Twips getWidthBeforeAnchor(const Anchor&, const Segment&, std::span<const Run>);

    RecordReader& m_reader;
    const SharedTables& m_tables;
    Text m_text {.isLaidOut = true};
    std::optional<Line> m_line;
    std::vector<Anchor> m_anchors; // of its segments
};

KTResult<Text> TextReader::read(PageRecordType end)
{
    // The end is compared with the type as it is stored, before captions are mapped. The caller
    // must therefore give the caption's own number where it reads one.
    for (PageRecordType type; (type = TRY(m_reader.next())) != end;)
        TRY(readRecord(toTextRecord(type)));
    return std::move(m_text);
}

KTCode TextReader::readRecord(PageRecordType type)
{
    using enum PageRecordType;
    switch (type) {
    case paragraph:
        return readParagraph();
    case tabStop: {
        TabStop stop;
        TRY(m_reader.read(Compressed(stop.position), stop.alignment));
        // A tab stop belongs to the paragraph begun last. Before the first paragraph the index is
        // -1, which getEntry() reports as damage.
        TRY(getEntry(m_text.paragraphs, static_cast<std::int32_t>(m_text.paragraphs.size()) - 1))
            ->tabStops.push_back(stop);
        return success;
    }
    case line:
        return readLine();
    case segment:
        return m_line ? readSegment() : storeDamageError();
    case textRun:
    case tabRun:
    case lineFont:
        return m_line ? readRun(type) : storeDamageError();
    case endOfLine:
        // finishLine() uses the open line and the last paragraph without asking, so both are
        // checked here.
        return m_line && !m_line->runs.empty() && !m_text.paragraphs.empty() ? finishLine() : storeDamageError();
    default:
        return success;
    }
}

KTCode TextReader::readParagraph()
{
    Paragraph& paragraph = m_text.paragraphs.emplace_back();
    std::uint8_t direction = 0;
    TRY(m_reader.read(paragraph.alignment, UnusedCompressed<Twips>(), Compressed(paragraph.leftIndent),
        Compressed(paragraph.rightIndent), paragraph.lineSpacingType, paragraph.lineSpacing, paragraph.firstLineIndent,
        direction));
    for (Twips* indent : {&paragraph.leftIndent, &paragraph.rightIndent, &paragraph.firstLineIndent})
        *indent = limit(*indent);
    paragraph.isRightToLeft = direction != 0;
    std::uint8_t missingEnds = 0;
    // The record may end before this byte, and then both ends count as present. A value of 3 sets
    // goesOn and also drops the first-line indent, as bit 1 stands for a missing beginning.
    if (m_reader.hasMoreValues())
        TRY(m_reader.read(missingEnds));
    paragraph.goesOn = missingEnds & 1;
    if (missingEnds & 2)
        paragraph.firstLineIndent = 0;
    return success;
}

KTCode TextReader::readLine()
{
    Twips baseline = 0;
    Twips ascent = 0;
    Twips descent = 0;
    TRY(m_reader.read(Compressed(baseline), Compressed(ascent), Compressed(descent)));
    // The top is derived from the baseline: a baseline of 300 with an ascent of 200 gives 100. A
    // line that was still open is replaced, and its anchors must go with it.
    m_line = {.top = limit(baseline) - limit(ascent), .ascent = limit(ascent), .descent = limit(descent)};
    m_anchors.clear();
    return success;
}

KTCode TextReader::readSegment()
{
    Anchor& anchor = m_anchors.emplace_back();
    std::uint16_t runCount = 0;
    Twips width = 0;
    TRY(m_reader.read(anchor.alignment, Compressed(anchor.x), Compressed(anchor.decimalRun),
        Compressed(anchor.decimalOffset), Compressed(runCount)));
    // These values aren't needed, but the width stands behind them, so they must be read one by
    // one.
    for (std::uint16_t i = 0; i < runCount; ++i)
        TRY(m_reader.read(UnusedCompressed<std::uint16_t>())); // the visual order
    TRY(m_reader.read(UnusedCompressed<Twips>(), Compressed(width)));
    // The segment's runs are still to come, so its first run is the next one to be added. Segments
    // and anchors grow together and share their indexes.
    m_line->segments.push_back({.firstRun = m_line->runs.size(), .runCount = runCount, .width = limit(width)});
    return success;
}

KTCode TextReader::readRun(PageRecordType type)
{
    std::int16_t fontIndex = 0;
    TRY(m_reader.read(Compressed(fontIndex)));
    // A negative index, or one past the fonts, is damage. A lineFont record adds a run that has a
    // font but no text, which is enough for an otherwise empty line to be accepted at its end.
    Run run {.font = *TRY(getEntry(m_tables.fonts, fontIndex))};
    if (type == PageRecordType::textRun) {
        std::uint8_t direction = 0;
        TRY(m_reader.read(run.text, Compressed(run.characterSpacing), direction));
        run.isRightToLeft = direction != 0;
        if (run.font->replaced)
            run.text = run.font->replaced->translate(run.text);
    } else if (type == PageRecordType::tabRun) {
        // With three runs in the line, a new segment has firstRun 3. A tab that comes next becomes
        // run 3 and moves firstRun to 4; a tab after the segment's first text no longer moves it.
        run.text = u"\t";
        // The tabs that lead to a segment follow its record.
        if (!m_line->segments.empty() && m_line->segments.back().firstRun == m_line->runs.size())
            ++m_line->segments.back().firstRun;
    }
    m_line->runs.push_back(std::move(run));
    return success;
}

// The place of a decimal point is estimated from the number of characters before it, since digits are equally wide.
Twips TextReader::getWidthBeforeAnchor(const Anchor& anchor, const Segment& segment, std::span<const Run> runs)
{
    using enum TabStop::Alignment;
    if (anchor.alignment != decimal)
        return anchor.alignment == right ? segment.width : anchor.alignment == centre ? segment.width / 2 : 0;
    // For the runs "12" and ".50" with decimalRun 1 and decimalOffset 0, 2 of 5 characters stand
    // before the point, so a width of 600 gives 240. The minimum keeps the result within the
    // segment, and a segment without characters gives 0.
    std::int64_t before = anchor.decimalOffset;
    std::int64_t all = 0;
    for (std::size_t i = 0; i < runs.size(); ++i) {
        before += i < anchor.decimalRun ? runs[i].text.getCharCount() : 0;
        all += runs[i].text.getCharCount();
    }
    return all > 0 ? limit(segment.width * std::min(before, all) / all) : 0;
}

KTCode TextReader::finishLine()
{
    for (std::size_t i = 0; i < m_anchors.size(); ++i) {
        Segment& segment = m_line->segments[i];
        // The run count comes from the file, and subspan() needs a range that lies within the
        // runs.
        if (segment.firstRun + segment.runCount > m_line->runs.size())
            return storeDamageError();
        const auto runs = std::span(m_line->runs).subspan(segment.firstRun, segment.runCount);
        // The anchor is the point that the text is aligned to. At x 1000, a segment 300 wide
        // begins at 700 when right-aligned and at 850 when centred.
        segment.left = limit(limit(m_anchors[i].x) - getWidthBeforeAnchor(m_anchors[i], segment, runs));
    }
    m_text.paragraphs.back().lines.push_back(std::move(*m_line));
    // A moved-from optional still holds a value. Without the reset, a run outside a line would be
    // accepted.
    m_line.reset();
    return success;
}

void alignLine(Line& line, const Paragraph& paragraph, Twips boxWidth)
{
    if (line.segments.empty())
        return;
    // What is left between the end of the last segment and the right indent. In a box of 1000 with
    // an indent of 100, a last segment at 200 that is 300 wide leaves 400: right alignment shifts
    // the line by 400, centring by 200.
    Twips spare = boxWidth - paragraph.rightIndent - line.segments.back().left - line.segments.back().width;
    if (paragraph.isRightToLeft)
        spare = std::max(spare, 0); // as the page is drawn
    const Twips shift = paragraph.alignment == vxRightAlign ? spare
        : paragraph.alignment == vxHorCenterAlign           ? spare / 2
                                                            : 0;
    for (Segment& segment : line.segments) {
        segment.left = limit(segment.left + shift);
        // Positions of right-to-left text count from the right edge, so they are mirrored after
        // the shift: 100 with a width of 300 becomes 600 in a box of 1000.
        if (paragraph.isRightToLeft)
            segment.left = limit(boxWidth - segment.left - segment.width);
    }
}

} // namespace

KTResult<Text> readLines(RecordReader& reader, const SharedTables& tables, PageRecordType end)
{
    return TextReader(reader, tables).read(end);
}

void placeLines(Text& text, std::size_t lineCount, Twips firstLineTop, Twips boxWidth)
{
    for (Paragraph& paragraph : text.paragraphs) {
        // lineCount is what remains for this paragraph and those after it. With 5 lines for
        // paragraphs of 3 and 4, the first stays whole, and the second keeps 2 and is marked as
        // going on. The test must come before the resize, which hides the difference.
        paragraph.goesOn = paragraph.goesOn || paragraph.lines.size() > lineCount;
        paragraph.lines.resize(std::min(paragraph.lines.size(), lineCount));
        lineCount -= paragraph.lines.size();
        for (Line& line : paragraph.lines) {
            line.top = limit(line.top - limit(firstLineTop));
            // With a spacing of 300, an ascent of 150 and a descent of 50, the line moves down by
            // 100.
            if (paragraph.lineSpacingType == vxExactSpacing) // The letters stand at the bottom of it.
                line.top = limit(std::int64_t {line.top} + paragraph.lineSpacing - line.ascent - line.descent);
            alignLine(line, paragraph, limit(boxWidth));
        }
    }
    std::erase_if(text.paragraphs, [](const Paragraph& paragraph) { return paragraph.lines.empty(); });
}

void setPlainText(
    Text& text, std::u16string_view value, const Paragraph& format, const std::shared_ptr<const Font>& font)
{
    text.isLaidOut = false;
    std::size_t count = 0;
    // The comparison includes the size, so an empty value gives one empty paragraph, and "a\n"
    // gives two. Without a further line break, substr() cuts the huge count down to the rest.
    for (std::size_t begin = 0; begin <= value.size();) {
        const std::u16string_view line = value.substr(begin, value.find(u'\n', begin) - begin);
        begin += line.size() + 1;
        // Paragraphs of an earlier call are used again. Each has one line with one run, which the
        // access to the front ones below relies on.
        if (count == text.paragraphs.size())
            text.paragraphs.emplace_back().lines.emplace_back().runs.emplace_back();
        Paragraph& paragraph = text.paragraphs[count++];
        Run& run = paragraph.lines.front().runs.front();
        if (font->replaced)
            run.text = font->replaced->translate(line);
        else
            run.text.assign(line);
        run.font = font;
        run.isRightToLeft = plat::isRightToLeft(line);
        paragraph.isRightToLeft = run.isRightToLeft;
        paragraph.alignment = format.alignment;
        paragraph.alignment = paragraph.getShownAlignment(); // so that it is shown on the same side as before
        paragraph.leftIndent = format.leftIndent;
        paragraph.rightIndent = format.rightIndent;
        paragraph.firstLineIndent = format.firstLineIndent;
    }
    // Drops the paragraphs that remain from a longer earlier value.
    text.paragraphs.resize(count);
}

} // namespace pages

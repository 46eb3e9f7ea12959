#include "ktlib/archive/KTRecordArchive.h"
#include "ktlib/archive/PageRecordType.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "reportdef/text/RDScriptTextLayout.h"
#include "reportdef/text/RDTextMeasures.h"

namespace {

struct LineRecord {
    PageRecordType inText;
    PageRecordType inCaption;
    std::uint16_t level;
};

namespace records {
using enum PageRecordType;
constexpr LineRecord ofParagraph {paragraph, captionParagraph, 2};
constexpr LineRecord afterParagraph {endOfParagraph, endOfCaptionParagraph, 0};
constexpr LineRecord ofLine {line, captionLine, 1};
constexpr LineRecord afterLine {endOfLine, endOfCaptionLine, 0};
constexpr LineRecord ofSegment {segment, captionSegment, 1};
constexpr LineRecord ofTabStop {tabStop, captionTabStop, 1};
constexpr LineRecord ofTextRun {textRun, captionTextRun, 4};
constexpr LineRecord ofTabRun {tabRun, captionTabRun, 1};
constexpr LineRecord ofLineFont {lineFont, captionLineFont, 1};
} // namespace records

} // namespace

// Writes lines of a layout as the records of a formatted page.
class RDLineWriter {
public:
    using Layout = RDScriptTextLayout;

    RDLineWriter(const Layout& layout, KTRecordArchive& archive, Layout::Records kind)
        : m_layout(layout)
        , m_archive(archive)
        , m_fonts(dynamic_cast<RDPageFonts*>(&archive))
        , m_kind(kind)
    {
    }

    KTCode storeLines(std::int32_t firstLine, std::int32_t endLine);

private:
    KTCode storeParagraph(const RDParagraphFormat&, bool isContinued, bool goesOn);
    KTCode storeLine(const Layout::Line&);
    KTCode storeSegment(const Layout::Segment&);
    KTCode storeTextRun(const Layout::Run&, std::int32_t visibleEnd);
    KTCode storeFontRecord(const LineRecord&, const Layout::Run&);
    KTCode storeEmptyRecord(const LineRecord&);

    KTCode start(const LineRecord&);
    KTCode storeFontIndex(const Layout::Run&);
    KTCode storeCompressed(std::initializer_list<std::int32_t>);
    KTCode storeBits(std::size_t count, const std::function<bool(std::size_t)>& isSet);

    const Layout& m_layout;
    KTRecordArchive& m_archive;
    RDPageFonts* m_fonts;
    Layout::Records m_kind;
    plat::ShapedText m_shaped;
};

KTCode RDScriptTextLayout::storeLines(
    KTRecordArchive& archive, std::int32_t firstLine, std::int32_t lineCount, Records kind) const
{
    if (firstLine < 0 || firstLine > getLineCount())
        return KTRStoreError(codes::notSupported);
    return RDLineWriter(*this, archive, kind).storeLines(firstLine, getEndLine(firstLine, lineCount));
}

KTCode RDLineWriter::storeLines(std::int32_t firstLine, std::int32_t endLine)
{
    for (std::int32_t line = firstLine; line < endLine;) {
        const Layout::Paragraph& paragraph = m_layout.m_paragraphs[m_layout.getLine(line).paragraph];
        TRY(storeParagraph(paragraph.format, line > paragraph.firstLine, endLine < paragraph.endLine));
        for (; line < std::min(paragraph.endLine, endLine); ++line)
            TRY(storeLine(m_layout.getLine(line)));
        TRY(storeEmptyRecord(records::afterParagraph));
    }
    return success;
}

// A paragraph of which only a part is shown has one more byte. Its first line may have no indent of its own, and its
// last one may be justified like the others.
KTCode RDLineWriter::storeParagraph(const RDParagraphFormat& format, bool isContinued, bool goesOn)
{
    constexpr std::int32_t reserved = 0;
    TRY(start(records::ofParagraph));
    TRY(m_archive.storeEnum(format.alignment == vxDefaultAlign ? vxLeftAlign : format.alignment));
    TRY(storeCompressed({reserved, format.indents.left, format.indents.right}));
    TRY(m_archive.storeEnum(format.lineSpacing.type));
    TRY(m_archive.store(format.lineSpacing.value));
    TRY(m_archive.store(format.indents.firstLine));
    TRY(m_archive.store(std::uint8_t {format.readingOrder != 0}));
    if (goesOn || isContinued)
        TRY(m_archive.store(static_cast<std::uint8_t>((goesOn ? 1 : 0) | (isContinued ? 2 : 0))));
    TRY(m_archive.endRecord());

    for (const RDTabStop& stop : format.tabStops) {
        TRY(start(records::ofTabStop));
        TRY(m_archive.storeCompressed(stop.position));
        TRY(m_archive.storeEnum(stop.alignment));
        TRY(m_archive.endRecord());
    }
    return success;
}

// A segment's record comes before those of the tabs that lead to it.
KTCode RDLineWriter::storeLine(const Layout::Line& line)
{
    TRY(start(records::ofLine));
    TRY(storeCompressed({line.top + line.ascent, line.ascent, line.descent, line.width}));
    TRY(m_archive.endRecord());

    std::int32_t next = line.firstRun;
    auto storeRuns = [&](std::int32_t endRun) {
        for (const Layout::Run& run : m_layout.getRuns(std::exchange(next, endRun), endRun))
            TRY(m_layout.isTab(run) ? storeFontRecord(records::ofTabRun, run) : storeTextRun(run, line.visibleEnd));
        return success;
    };
    const std::span<const Layout::Segment> segments = m_layout.getSegments(line);
    for (const Layout::Segment& segment : segments) {
        TRY(storeSegment(segment));
        TRY(storeRuns(segment.endRun));
    }
    if (segments.empty())
        TRY(storeFontRecord(records::ofLineFont, m_layout.m_lineRuns[line.firstRun]));
    else
        TRY(storeRuns(line.endRun));
    return storeEmptyRecord(records::afterLine);
}

KTCode RDLineWriter::storeSegment(const Layout::Segment& segment)
{
    const std::span<const Layout::Run> runs = m_layout.getRuns(segment.firstRun, segment.endRun);
    if (runs.size() > UINT16_MAX)
        return KTRStoreError(codes::notSupported);
    std::uint16_t decimalRun = 0;
    while (decimalRun + 1u < runs.size() && runs[decimalRun].end <= segment.decimalPoint)
        ++decimalRun;
    const auto decimalOffset = static_cast<std::uint32_t>(std::max(segment.decimalPoint - runs[decimalRun].start, 0));

    TRY(start(records::ofSegment));
    TRY(m_archive.storeEnum(segment.alignment));
    TRY(m_archive.storeCompressed(segment.x));
    TRY(m_archive.storeCompressed(decimalRun));
    TRY(m_archive.storeCompressed(decimalOffset));
    TRY(m_archive.storeCompressed(static_cast<std::uint16_t>(runs.size())));
    for (const std::int32_t index : Layout::getVisualOrder(runs))
        TRY(m_archive.storeCompressed(static_cast<std::uint16_t>(index)));
    TRY(storeCompressed({segment.totalWidth, segment.textWidth}));
    return m_archive.endRecord();
}

KTCode RDLineWriter::storeTextRun(const Layout::Run& run, std::int32_t visibleEnd)
{
    std::u16string_view text = m_layout.getText(run.start, run.end);
    std::u16string changed;
    if (m_layout.findShownHyphen(run.end - 1)) { // Formats with flowing text need the original.
        changed = text;
        changed.back() = Layout::softHyphen;
        text = changed;
    }
    const char16_t zero = run.analysis.zeroDigit; // Other digits may be wider than the line has room for.
    if (zero != 0 && plat::keepsOrderWithDigitsFrom(zero, text))
        text = changed = plat::withDigitsFrom(zero, text);
    // White space that goes over the edge stays, as formats with flowing text join the lines again.
    const bool isCut = m_fonts && m_fonts->wantsOnlyVisibleCharacters() && visibleEnd > run.start
        && visibleEnd < m_layout.findTextEnd(run.start, run.end);
    TRY(start(records::ofTextRun));
    TRY(storeFontIndex(run));
    TRY(m_archive.store(isCut ? text.substr(0, visibleEnd - run.start) : text));
    TRY(m_archive.storeCompressed(m_layout.m_styles[run.style].characterSpacing));
    TRY(m_archive.store(std::uint8_t {run.analysis.rightToLeft}));
    if (m_fonts && !m_fonts->wantsCharacterFlags())
        return m_archive.endRecord();
    m_layout.shape(run, m_shaped);
    const std::vector<std::uint16_t>& clusters = m_shaped.clusters;
    TRY(m_archive.storeCompressed(static_cast<std::uint16_t>(text.size())));
    TRY(storeBits(text.size(), [&](std::size_t i) { return i == 0 || clusters[i] != clusters[i - 1]; }));
    TRY(storeBits(text.size(), [&](std::size_t i) { return isWhiteSpace(text[i]); }));
    return m_archive.endRecord();
}

KTCode RDLineWriter::storeFontRecord(const LineRecord& record, const Layout::Run& run)
{
    TRY(start(record));
    TRY(storeFontIndex(run));
    return m_archive.endRecord();
}

KTCode RDLineWriter::storeEmptyRecord(const LineRecord& record)
{
    TRY(start(record));
    return m_archive.endRecord();
}

KTCode RDLineWriter::start(const LineRecord& record)
{
    const PageRecordType type = m_kind == Layout::Records::text ? record.inText : record.inCaption;
    return m_archive.startRecord(type, pageFormatVersion, record.level);
}

KTCode RDLineWriter::storeFontIndex(const Layout::Run& run)
{
    constexpr std::int16_t notRegistered = -1;
    return m_archive.storeCompressed(
        m_fonts ? m_fonts->getFontColourIndex(m_layout.m_styles[run.style].fontColour) : notRegistered);
}

KTCode RDLineWriter::storeCompressed(std::initializer_list<std::int32_t> values)
{
    for (const std::int32_t value : values)
        TRY(m_archive.storeCompressed(value));
    return success;
}

// Eight to a byte, starting with the lowest bit.
KTCode RDLineWriter::storeBits(std::size_t count, const std::function<bool(std::size_t)>& isSet)
{
    for (std::size_t first = 0; first < count; first += 8) {
        std::uint8_t byte = 0;
        for (std::size_t i = first; i < std::min(first + 8, count); ++i)
            byte |= static_cast<std::uint8_t>(isSet(i) << (i - first));
        TRY(m_archive.store(byte));
    }
    return success;
}

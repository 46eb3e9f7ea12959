/*
 * Stores, loads and dumps paragraphs and their tab stops by means of layout tables. The numbers of
 * tab stops and elements are fields of the paragraph's record, and their own records follow as its
 * content. Loading therefore hands over from loadCounts() to loadContent() through two counters in
 * the paragraph, and loadNext() tidies the format at the end.
 */
#include "ktlib/archive/RecordType.h"
#include "reportdef/paragraphs/RDParagraph.h"
#include "reportdef/report/RDRecordFields.h"

KTRecordLayout RDTabStop::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&RDTabStop::position>("position"), stored<&RDTabStop::alignment>("alignment")};
    return {.type = RecordType::tabStop, .level = 1, .fields = fields};
}

KTCode RDParagraph::storeCounts(KTRecordArchive& archive) const
{
    // Tags write no record, so counting them would make loadContent() read past the last element.
    // Five elements of which two are tags are stored with a count of 3.
    auto isStored = [](const auto& element) { return !isA<RDTagElement>(*element); };
    TRY(storeCount(archive, format.tabStops.size(), UINT16_MAX));
    return storeCount(archive, static_cast<std::size_t>(std::ranges::count_if(m_elements, isStored)), UINT16_MAX);
}

KTCode RDParagraph::loadCounts(KTRecordArchive& archive)
{
    // The order is that of storeCounts(): tab stops, then elements.
    TRY(archive.loadCountOfRecords(m_tabStopsToLoad));
    return archive.loadCountOfRecords(m_elementsToLoad);
}

KTCode RDParagraph::storeContent(KTRecordArchive& archive) const
{
    // loadContent() relies on all tab stops standing before the first element.
    for (const RDTabStop& stop : format.tabStops)
        TRY(storeRecord(archive, stop));
    for (const std::unique_ptr<RDParagraphElement>& element : m_elements)
        TRY(element->store(archive));
    return success;
}

KTCode RDParagraph::loadContent(KTRecordArchive& archive)
{
    for (; m_tabStopsToLoad > 0; --m_tabStopsToLoad) {
        RDTabStop stop;
        TRY(loadRecord(archive, stop));
        format.addTabStop(stop);
    }
    for (; m_elementsToLoad > 0; --m_elementsToLoad) {
        // Null means a field that is no longer there. It adds no element, but its record was read
        // and so still uses up one of the count.
        if (std::unique_ptr<RDParagraphElement> element = TRY(RDParagraphElement::loadNext(archive)))
            addElement(std::move(element));
    }
    return success;
}

void RDParagraph::dumpContent(KTString& out) const
{
    dumpValue(out, format.tabStops);
    out += u'\n';
    for (const std::unique_ptr<RDParagraphElement>& element : m_elements)
        element->dump(out);
}

KTRecordLayout RDParagraph::layout()
{
    using Paragraph = RDParagraph;
    using Format = RDParagraphFormat;
    // The entries stand in the order of the stored values. The counts lie between the alignment
    // and the line spacing, so moving them would make existing files unreadable.
    static constexpr KTRecordField fields[] = {
        storedInside<&Paragraph::format, &Format::indents, &RDIndents::left>("leftIndent"),
        storedInside<&Paragraph::format, &Format::indents, &RDIndents::right>("rightIndent"),
        storedInside<&Paragraph::format, &Format::indents, &RDIndents::firstLine>("firstLineIndent"),
        storedInside<&Paragraph::format, &Format::alignment>("alignment"),
        byHand<&Paragraph::storeCounts, &Paragraph::loadCounts>("counts"),
        storedInside<&Paragraph::format, &Format::lineSpacing, &RDLineSpacing::type>("lineSpacingType"),
        storedInside<&Paragraph::format, &Format::lineSpacing, &RDLineSpacing::value>("lineSpacing"),
        storedInside<&Paragraph::format, &Format::readingOrder>("readingOrder"),
    };
    static constexpr KTRecordField parts[] = {
        byHand<&Paragraph::storeContent, &Paragraph::loadContent, &Paragraph::dumpContent>("content")};
    return {
        .type = RecordType::paragraph, .level = 1, .fields = fields, .parts = parts, .end = RecordType::endOfParagraph};
}

KTCode RDParagraph::store(KTRecordArchive& archive) { return storeRecord(archive, layout(), this); }

KTResult<std::unique_ptr<RDParagraph>> RDParagraph::loadNext(KTRecordArchive& archive)
{
    auto paragraph = std::make_unique<RDParagraph>();
    TRY(loadRecord(archive, layout(), paragraph.get()));
    RDParagraphFormat& format = paragraph->format;
    // After loading, a paragraph has a definite alignment, so the default never gets past this
    // point.
    if (format.alignment == vxDefaultAlign)
        format.alignment = vxLeftAlign;
    // A multiple of 0 would leave the lines no height, so the spacing falls back to that of a new
    // format.
    if (format.lineSpacing.type == vxMultipleSpacing && format.lineSpacing.value == 0)
        format.lineSpacing = {};
    return paragraph;
}

void RDParagraph::dump(KTString& out) const { dumpRecord(out, layout(), this); }

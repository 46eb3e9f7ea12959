/*
 * Turns one formatted page, or one horizontal part of it, into the bytes of the page format. A
 * PageWriter first walks the spans, sections and objects of the page, which looks up table indexes
 * and collects the pages of in-place subreports in m_reports. It then writes those subreports and
 * after them the pictures, the main head and the shared tables, since these depend on what the
 * walk has gathered. At the end the parts are joined in file order, which differs from the order
 * in which they are made. If a PageSections is passed, section heads go there instead of into the
 * stream.
 */
#include "print/format/encapsulation/PFPageWriter.h"

#include "ktlib/base/KTScope.h"
#include "ktlib/files/KTMemFile.h"
#include "messages/output.h"
#include "platform/drawing/ScriptText.h"
#include "print/datasource/DSDataSourceBase.h"
#include "print/datasource/DSErrors.h"
#include "print/format/PFFormattedPage.h"
#include "print/format/PFInfo.h"
#include "print/format/encapsulation/PFGridWriter.h"
#include "print/format/encapsulation/PFObjectWriter.h"
#include "print/format/grids/PFFormattedGridObject.h"
#include "print/format/objects/PFFormattedFieldObject.h"
#include "print/format/objects/PFFormattedSubReportObject.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/reportobj/RDDrawingObject.h"
#include "reportdef/reportobj/subreports/RDSubreportObject.h"

#include <deque>

namespace {

using Kind = PFReportObjectInfo::Kind;
using Part = PFEncapsulationArchive::Part;
using Properties = PFEncapsulationProperties;

// Pictures, subreports and grids are what takes long to make and to send.
bool canDefer(const PFFormattedReportObject& object)
{
    const Kind kind = object.getInfo().kind;
    // An in-place subreport or a grid counts as slow only on the page where it begins, so a
    // continuation is written in full unless isDeferred is set. Visibility matters for the slow
    // kinds only; isDeferred is enough by itself.
    const bool isSlow = kind == Kind::ole || kind == Kind::blobField || kind == Kind::chart || kind == Kind::map
        || ((kind == Kind::inPlaceSubreport || kind == Kind::grid) && !object.continuedFromPreviousPage);
    return object.isDeferred || (isSlow && object.isVisible());
}

// Looks at the objects in the page's own sections; pages embedded by in-place subreports are not
// searched.
bool anyObjectDeferrable(const PFFormattedPage& page)
{
    return page.holdsDeferredObjects || std::ranges::any_of(page.getSections(), [](const auto& section) {
        return std::ranges::any_of(section->getObjects(), [](const PFObjectPtr& object) { return canDefer(*object); });
    });
}

std::uint8_t getKindFlag(const PFFormattedSection& section)
{
    using Record = PageSectionRecord;
    switch (section.getInfo().kind) {
    case RDAreaPairKind::page:
        return section.isHeader() ? Record::pageHeader : Record::pageFooter;
    case RDAreaPairKind::report:
        return section.isHeader() ? Record::reportHeader : Record::reportFooter;
    case RDAreaPairKind::group:
        return section.isHeader() ? Record::groupHeader : Record::groupFooter;
    default:
        return Record::detail;
    }
}

// Serves one call of write(): the reports, the embedded page count and the last group are not
// reset. It keeps references to the page and the PFInfo, so both must outlive it.
class PageWriter {
public:
    PageWriter(const PFFormattedPage&, std::uint32_t horizontalPage, const PFInfo&, const Properties&, PageSections*);

    KTResult<std::vector<std::byte>> write(const PFPageViewContext*);

private:
    struct EmbeddedPage {
        const PFFormattedPage* page; // null when the subreport shows nothing
        // Runs from 0 across all subreports on the page, in the order in which writeObject() meets
        // them.
        std::int16_t index;
        Twips left; // on the main page
    };
    // In-place subreports that share a definition share one Report and add one embedded page each.
    struct Report : PFEncapsulationArchive::Report {
        std::vector<EmbeddedPage> embeddedPages = {};
    };

    KTResult<std::vector<Part>> writeSubreports();
    KTCode writeEmbeddedPages(Report&);
    KTCode writeReportHead(const Report&, std::uint16_t ordinal);
    KTCode writeMainHead();
    KTCode writeAllPictures();
    PageGeometryRecord describePage() const;

    KTCode writeContent(const PFFormattedPage&, Report&, Twips left);
    KTCode writeSpan(const PFFormattedDrawingSpan&, Report&);
    KTCode writeSectionHead(const PFFormattedSection&, Report&);
    KTCode writeObject(const PFFormattedReportObject&, Report&, Twips sectionLeft);
    bool isWritten(const PFFormattedReportObject&) const;
    bool meetsHorizontalPage(const TwipRect&, Twips offset) const;
    std::int16_t addEmbeddedPage(const PFFormattedReportObject&, Twips sectionLeft);
    KTResult<std::int16_t> addGroupPath(const PFFormattedSection&, std::uint16_t level);

    const PFFormattedPage& m_page;
    const std::uint32_t m_horizontalPage;
    const PFInfo& m_info;
    // While this is false, meetsHorizontalPage() accepts every position.
    const bool m_isSplit;
    const bool m_writesPlaceholders;
    // Must be declared before m_archive, whose constructor takes it: members are initialised in
    // the order of their declaration.
    KTMemFile m_file;
    PFEncapsulationArchive m_archive;
    // A deque keeps references to its elements valid when one is appended. writeContent() holds a
    // reference to the main report while addEmbeddedPage() adds further ones.
    std::deque<Report> m_reports; // the main report comes first
    std::int16_t m_embeddedPageCount = 0;
    // The group whose path was looked up last. Together with its index it spares neighbouring
    // sections of the same group from building path and name again.
    std::optional<DSGroupNodeRef> m_lastGroup;
    std::int16_t m_lastGroupIndex = noPageIndex;
};

PageWriter::PageWriter(const PFFormattedPage& page, std::uint32_t horizontalPage, const PFInfo& info,
    const Properties& properties, PageSections* sections)
    : m_page(page)
    , m_horizontalPage(horizontalPage)
    , m_info(info)
    , m_isSplit(getHorizontalPageCount(page, properties) > 1)
    , m_writesPlaceholders((properties.placeholders & Properties::allowsPlaceholders) && anyObjectDeferrable(page))
    , m_archive(m_file, properties, sections)
{
    // Gives the main report ordinal 0, on which each use of m_reports.front() relies.
    m_reports.push_back({{info.getDocument().getDefinition()}});
}

// --- The file

KTResult<std::vector<std::byte>> PageWriter::write(const PFPageViewContext* view)
{
    // Switches the forms off again on every way out, also when a TRY returns early with an error.
    const KTAtEnd end([] { plat::drawJapaneseForms(false); });
    plat::drawJapaneseForms(m_page.isJapanese);
    // Has to be the first part: the walk fills m_reports with the embedded pages that
    // writeSubreports() writes and counts them for the main head.
    const Part content = TRY(m_archive.writePart([&] {
        TRY(writeContent(m_page, m_reports.front(), 0));
        TRY(storePageMark(m_archive, PageRecordType::endOfPage));
        return storePageMark(m_archive, PageRecordType::endOfMainReport);
    }));
    const std::vector<Part> subreports = TRY(writeSubreports());
    const Part pictures = TRY(m_archive.writePart([&] { return writeAllPictures(); }));
    // Made after the content because describePage() stores the embedded page count and
    // writeReportHead() the number of pictures, neither of which is final before.
    const Part head = TRY(m_archive.writePart([&] { return writeMainHead(); }));
    const Part formats = TRY_AS(codes::pageTablesWriteFailed, m_archive.writePart([&] {
        TRY(m_archive.writeFormats());
        if (view)
            TRY(writeDrillContext(m_archive, *view, PageViewKind::page));
        return storePageMark(m_archive, PageRecordType::endOfSharedTables);
    }));
    // Made last but placed first in the file: its sharedTables mark opens the tables, and the
    // endOfSharedTables mark at the end of the formats part closes them.
    const Part texts = TRY_AS(codes::pageTablesWriteFailed, m_archive.writePart([&] {
        TRY(storePageMark(m_archive, PageRecordType::sharedTables));
        return m_archive.writeOptionsAndTexts(m_reports.front().definition);
    }));

    // With one subreport definition the file holds texts, formats, main head, content, subreport
    // head, subreport pages, pictures. The pictures must stay at the end because their part closes
    // with the endOfFile mark.
    std::vector<Part> parts {texts, formats, head, content};
    parts.insert(parts.end(), subreports.begin(), subreports.end());
    parts.push_back(pictures);
    return m_archive.join(parts);
}

KTResult<std::vector<Part>> PageWriter::writeSubreports()
{
    std::vector<Part> parts;
    // Ordinal 0 is the main report, which write() handles itself. The list does not grow during
    // this loop, since writeObject() embeds pages only from the main report. The ordinal cannot
    // overflow either: each added report brings an embedded page, and there are at most 32767 of
    // those.
    for (std::uint16_t ordinal = 1; ordinal < m_reports.size(); ++ordinal) {
        Report& report = m_reports[ordinal];
        // The pages are made before the head, which stores the report's picture count, but they
        // follow it in the file.
        const Part pages = TRY(m_archive.writePart([&] { return writeEmbeddedPages(report); }));
        parts.push_back(TRY(m_archive.writePart([&] { return writeReportHead(report, ordinal); })));
        parts.push_back(pages);
    }
    return parts;
}

KTCode PageWriter::writeEmbeddedPages(Report& report)
{
    for (const EmbeddedPage& embedded : report.embeddedPages) {
        TRY(m_archive.startRecord(PageRecordType::embeddedPage, pageFormatVersion, 1));
        TRY(m_archive.storeCompressed(embedded.index));
        TRY(m_archive.endRecord());
        // A subreport that shows nothing still gets its start and end marks, so the index stored
        // with its object refers to an existing entry.
        if (embedded.page)
            TRY(writeContent(*embedded.page, report, embedded.left));
        TRY(storePageMark(m_archive, PageRecordType::endOfEmbeddedPage));
    }
    return storePageMark(m_archive, PageRecordType::endOfSubreport);
}

KTCode PageWriter::writeReportHead(const Report& report, std::uint16_t ordinal)
{
    const PageReportRecord record {ordinal, static_cast<std::uint16_t>(report.pictures.size()),
        static_cast<std::uint16_t>(report.definition.getNGroups())};
    TRY(storeRecord(m_archive, ordinal == 0 ? record.mainLayout() : record.subreportLayout(), &record));
    return m_archive.writeDefinitionObjects(report);
}

KTCode PageWriter::writeMainHead()
{
    TRY(writeReportHead(m_reports.front(), 0));
    TRY(m_archive.writeValueLists());
    TRY(m_archive.writeSectionObjects(m_reports.front()));
    return storeRecord(m_archive, describePage());
}

KTCode PageWriter::writeAllPictures()
{
    for (std::uint16_t ordinal = 0; ordinal < m_reports.size(); ++ordinal)
        TRY_AS(codes::pagePictureWriteFailed, m_archive.writePictures(m_reports[ordinal], ordinal));
    return storePageMark(m_archive, PageRecordType::endOfFile);
}

PageGeometryRecord PageWriter::describePage() const
{
    using Record = PageGeometryRecord;
    const RDReportDefinition& definition = m_reports.front().definition;
    const PageMargins margins = definition.page.getMargins();
    const Twips width = m_page.bodySize.width;
    const Twips height = definition.page.getSize().height - margins.top - margins.bottom;
    // Either the formatted page itself knows that it is the last, or its number equals the last
    // page number once that is known.
    const bool isLast =
        m_page.isLastPage || (m_info.isLastPageKnown() && m_info.getLastPageNumber() == m_page.pageNumber);
    const int flags = (isLast ? Record::lastPage : 0) | (m_info.isLastPageKnown() ? Record::pageCountKnown : 0)
        | (m_page.isTotalPageCountMissing ? Record::totalPageCountMissing : 0)
        | (m_writesPlaceholders ? Record::hasPlaceholders : 0);
    // An unsplit page is as wide as all its horizontal pages side by side. With a body width of
    // 12000 and three horizontal pages, width is 36000 unsplit and 12000 split, while
    // printableWidth is 12000 in both cases. The subreport count is that of embedded pages, not of
    // definitions.
    return {.width = m_isSplit ? width : width * static_cast<Twips>(m_page.getHorizontalPageCount()),
        .height = height,
        .leftMargin = margins.left,
        .topMargin = margins.top,
        .rightMargin = margins.right,
        .bottomMargin = margins.bottom,
        .pageNumber = m_page.pageNumber,
        .lastKnownPage = m_info.getLastPageNumber(),
        .flags = static_cast<std::uint8_t>(flags),
        .subreportCount = static_cast<std::uint16_t>(m_embeddedPageCount),
        .printableWidth = width,
        .printableHeight = height,
        .horizontalPage = m_horizontalPage};
}

// --- What lies on a page. `left` is where an embedded page begins on the main one.

// Both edges count, so an object that touches the edge of a horizontal page is written with it.
bool PageWriter::meetsHorizontalPage(const TwipRect& rect, Twips offset) const
{
    const std::int64_t width = m_page.bodySize.width;
    // With a width of 1000, page 1 covers 0 to 1000 and page 2 covers 1001 to 2001. An object from
    // 990 to 1010 is written with both, one that ends at 1000 only with page 1. The 64-bit width
    // keeps the product from overflowing.
    const std::int64_t start = m_horizontalPage > 1 ? (m_horizontalPage - 1) * width + 1 : 0;
    return !m_isSplit || (rect.left + offset <= start + width && rect.right + offset >= start);
}

KTCode PageWriter::writeContent(const PFFormattedPage& page, Report& report, Twips left)
{
    // Lines come before boxes, and both before the sections. Spans are placed relative to the
    // page, so only `left` is added, whereas objects also need the x of their section.
    for (const auto spans : {page.getLineSpans(), page.getBoxSpans()}) {
        for (const PFFormattedDrawingSpan& span : spans) {
            if (span.isVisible() && meetsHorizontalPage(span.rect, left))
                TRY(writeSpan(span, report));
        }
    }
    // Section heads then go to the collector, so this single mark precedes the objects of all
    // sections and no end marks follow them.
    if (m_archive.sections)
        TRY(storePageMark(m_archive, PageRecordType::formattedSection));
    for (const auto& section : page.getSections()) {
        if (section->isEmptyMarker())
            continue;
        TRY(writeSectionHead(*section, report));
        for (const PFObjectPtr& object : section->getObjects()) {
            if (isWritten(*object) && meetsHorizontalPage(object->getRect(), left + section->x))
                TRY(writeObject(*object, report, left + section->x));
        }
        // The end is exclusive, and a section's objects start at the end of the section before. If
        // 3 objects are collected for the first section and 2 for the second, the ends are 3 and
        // 5. back() is the entry that writeSectionHead() has just added.
        if (m_archive.sections)
            m_archive.sections->sections.back().endObject = m_archive.sections->objects.size();
        else
            TRY(storePageMark(m_archive, PageRecordType::endOfFormattedSection));
    }
    // Adds one entry per written page, the main one first, with the number of sections collected
    // so far.
    if (m_archive.sections)
        m_archive.sections->endSections.push_back(m_archive.sections->sections.size());
    return success;
}

KTCode PageWriter::writeSpan(const PFFormattedDrawingSpan& span, Report& report)
{
    using Record = PageSpanRecord;
    // The object is numbered within its report, whereas format and border are looked up without
    // one.
    const Record record {.start = {span.rect.left, span.rect.top},
        .end = {span.rect.right, span.rect.bottom},
        .objectIndex = m_archive.getIndex(report, *span.drawing.object),
        .formatIndex = m_archive.getIndex(*span.drawing.format),
        .borderIndex = m_archive.getIndex(*span.drawing.adornment),
        .flags = static_cast<std::uint8_t>(
            (span.drawsTop() ? Record::hasTop : 0) | (span.drawsBottom() ? Record::hasBottom : 0))};
    return storeRecord(m_archive, span.isBox() ? Record::boxLayout() : Record::lineLayout(), &record);
}

KTCode PageWriter::writeSectionHead(const PFFormattedSection& section, Report& report)
{
    using Record = PageSectionRecord;
    const bool isOnMainPage = &report == &m_reports.front();
    const std::uint16_t level = section.getInfo().level;
    // In an embedded page only detail sections keep their kind flag; headers and footers there
    // start with 0.
    Record record {.x = section.x,
        .y = section.y,
        .width = section.width,
        .height = section.height,
        .background = section.options->backgroundColour,
        .flags = isOnMainPage || section.isDetailSection() ? getKindFlag(section) : std::uint8_t {0},
        .sectionIndex = m_archive.getIndex(report, section.getDefinition()),
        .optionsIndex = m_archive.getIndex(*section.options),
        .level = static_cast<std::int16_t>(level),
        .isRepeated = section.isRepeatedHeader};
    if (section.options->underlaySection)
        record.flags |= Record::underlays;
    // Only sections of the main page get a path. A group section uses its own level, a detail
    // section that of the group around it: detail level 3 leads to a path of level 2, and detail
    // level 1 to none.
    if (isOnMainPage && section.isGroupSection()) {
        record.pathIndex = TRY(addGroupPath(section, level));
    } else if (isOnMainPage && section.isDetailSection() && level > 1) {
        record.pathFlags = Record::withGroupPath;
        record.pathIndex = TRY(addGroupPath(section, level - 1));
    }
    if (!m_archive.sections)
        return storeRecord(m_archive, record);
    // The end of its objects is not known yet; writeContent() sets it after writing them.
    m_archive.sections->sections.push_back({record});
    return success;
}

// In a report without records, all numbers of the path are 0.
KTResult<std::int16_t> PageWriter::addGroupPath(const PFFormattedSection& section, std::uint16_t level)
{
    const std::optional<DSGroupNodeRef> group = TRY(findGroupOfSection(section, level));
    // The path has one number per level, so level 2 gives 0, 0 and no name. The remembered group
    // stays as it is.
    if (!group)
        return m_archive.getIndex(PageGroupPathRecord {.numbers = std::vector<std::uint32_t>(level)});
    // std::exchange() stores the new group and returns the old one for the comparison. If
    // getGroupName() fails, m_lastGroup is already ahead of m_lastGroupIndex, but the error ends
    // the whole write before the index is used.
    if (std::exchange(m_lastGroup, group) != group) {
        const DSGroupPath path = section.getDataSource().getGroupPath(*group);
        const KTString name = TRY(group->getGroupName());
        m_lastGroupIndex = m_archive.getIndex(
            PageGroupPathRecord {.numbers = {path.getNumbers().begin(), path.getNumbers().end()}, .name = name});
    }
    return m_lastGroupIndex;
}

bool PageWriter::isWritten(const PFFormattedReportObject& object) const
{
    // Comes before the check for hidden fields, so an object without extent is dropped in either
    // case.
    if (object.width < 1 || object.height < 1)
        return false;
    return object.isVisible()
        || (m_archive.properties.has(Properties::hiddenFields)
            && dynamic_cast<const PFFormattedOtherFieldObject*>(&object));
}

KTCode PageWriter::writeObject(const PFFormattedReportObject& object, Report& report, Twips sectionLeft)
{
    // Must come first: a deferred subreport then adds no embedded page, and a deferred grid no
    // cells.
    if (m_writesPlaceholders && canDefer(object))
        return storeIdentityRecord(m_archive, object);
    // The grid's outer rectangle may span several horizontal pages, so each of its pieces is
    // tested again by itself.
    if (object.getInfo().kind == Kind::grid) {
        return storeFormattedGrid(m_archive, report, static_cast<const PFFormattedGridObject&>(object),
            [&](const TwipRect& piece) { return meetsHorizontalPage(piece, sectionLeft); });
    }
    // Subreports are embedded one level deep: an in-place subreport inside an embedded page gets
    // noPageIndex.
    const bool embedsPage = object.getInfo().kind == Kind::inPlaceSubreport && &report == &m_reports.front();
    // Indexes are 16 bits wide and signed. The last one given out is 32766, after which the count
    // stands at INT16_MAX and cannot be raised.
    if (embedsPage && m_embeddedPageCount == INT16_MAX)
        return KTRStoreError(codes::notSupported);
    return storeFormattedObject(
        m_archive, report, object, embedsPage ? addEmbeddedPage(object, sectionLeft) : noPageIndex);
}

std::int16_t PageWriter::addEmbeddedPage(const PFFormattedReportObject& object, Twips sectionLeft)
{
    const RDReportDefinition& definition =
        *static_cast<RDSubreportObject&>(object.getReportObject()).getSubreportDefinition();
    // Definitions are compared by address, so two subreports share a Report only if they use the
    // same definition object.
    auto found = std::ranges::find(m_reports, &definition, [](const Report& report) { return &report.definition; });
    Report& report = found != m_reports.end() ? *found : m_reports.emplace_back(Report {{definition}});
    // The position adds up section, object and left inset, all measured on the main page. The cast
    // relies on writeObject() having checked the kind.
    report.embeddedPages.push_back({static_cast<const PFFormattedInPlaceSubReportObject&>(object).getEmbeddedPage(),
        m_embeddedPageCount, sectionLeft + object.left + object.getInfo().insets.left});
    return m_embeddedPageCount++;
}

} // namespace

KTResult<std::optional<DSGroupNodeRef>> findGroupOfSection(const PFFormattedSection& section, std::uint16_t level)
{
    const std::vector<std::int32_t>& positions = section.recordPosition.current.hierarchyPositions;
    // The size check guards positions[level] below. A detail section, or a level other than the
    // section's own, passes -1 instead of a position.
    const bool isOwnLevel = section.isGroupSection() && level == section.getInfo().level && level < positions.size();
    // Behind the last record of a drill-down come those of the next group.
    DSDataSourceBase& source = section.getDataSource();
    if (!source.hasRecords() || section.getRecordNumber() >= source.getNRecordsTotalled())
        return std::nullopt;
    return source.getGroupIterator(level, section.getRecordNumber(), isOwnLevel ? positions[level] : -1);
}

std::uint32_t getHorizontalPageCount(const PFFormattedPage& page, const PFEncapsulationProperties& properties)
{
    return properties.has(Properties::horizontalPages) ? page.getHorizontalPageCount() : 1;
}

KTResult<std::vector<std::byte>> storeToPageArchive(const PFFormattedPage& page, std::uint32_t horizontalPage,
    const PFInfo& info, const PFEncapsulationProperties& properties, const PFPageViewContext* view,
    PageSections* sections)
{
    // Unless the properties ask for horizontal pages, 1 is the only accepted number. The lower
    // bound also matters to meetsHorizontalPage(), which subtracts 1 from this unsigned value.
    if (horizontalPage < 1 || horizontalPage > getHorizontalPageCount(page, properties))
        return KTRStoreError(codes::notSupported);
    return TRY_AS(codes::pageWriteFailed, PageWriter(page, horizontalPage, info, properties, sections).write(view));
}

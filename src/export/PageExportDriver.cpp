/*
 * Exports a report page by page through the functions of an export format. For each page in the
 * span that the format asked for, the driver gets the page from the formatting route and then
 * either lets the format call back to have it drawn, or hands over its rendered bytes. The
 * callbacks read what the driver keeps about the current page, so that state has to be set before
 * the format is called. Errors inside callbacks are kept in members and reach the format only as a
 * status.
 */
#include "export/ExportDriver.h"
#include "export/ExportRouter.h"
#include "export/ExportServices.h"
#include "ktlib/base/KTError.h"
#include "ktlib/base/KTScope.h"
#include "ktlib/drawing/KTPort.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "main/TempFile.h"
#include "messages/ktlib.h"
#include "messages/output.h"
#include "print/format/PFFormattedPage.h"
#include "print/format/encapsulation/PFPageWriter.h"
#include "print/pageformat/PageSections.h"
#include "print/route/PFFormattingRoute.h"
#include "print/totaller/DSGroupTree.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"

namespace {

using Properties = PFEncapsulationProperties;

void logPictures(Properties::Pictures pictures)
{
    const std::u16string_view form = pictures == Properties::Pictures::bitmaps ? u"bitmaps only"
        : pictures == Properties::Pictures::metafiles                          ? u"metafiles only"
                                                                               : u"bitmaps and metafiles";
    DiagnosticLogger log(u"Encapsulation options set");
    for (const char16_t* objects : {u"Charts", u"Maps"})
        log.addInformation(std::u16string(objects).append(u" encapsulated as ").append(form));
}

// A format of an older version has a shorter entry, and gets what its version knew.
Properties getEncapsulationProperties(const QPFFormatEntry& given, std::uint16_t version)
{
    if (version < qpVersion::formatTypes)
        return {};
    // The given entry may have fewer bytes than this type, so its fields have to be read from the
    // copy. A short entry leaves the later fields of the copy as constructed, and a longer one is
    // cut off.
    QPFFormatEntry entry;
    std::memcpy(static_cast<void*>(&entry), &given, std::min<std::size_t>(given.size, sizeof entry));
    auto wants = [&](std::uint8_t options) { return (entry.pageOptions & options) != 0; };
    // A format of exactly the formatTypes version gets neither values nor typed formats, even if
    // those option bits are set.
    const bool knowsValues = version > qpVersion::formatTypes;

    using namespace qpfPageOption;
    Properties properties {.valueFormat = 0,
        .cutsClippedText = entry.clippedText == QPFClippedText::cut,
        .keepsPictureFiles = entry.wantsPictureFiles != 0,
        .includesTypedFormats = knowsValues && wants(fieldFormats)};
    // Asking for field formats alone also turns on the fieldValues flag, so typed formats never
    // come without it.
    for (auto [isWanted, flag] : {std::pair {knowsValues && wants(fieldValues | fieldFormats), Properties::fieldValues},
             {wants(hiddenFields), Properties::hiddenFields}, {wants(laidOutStrings), Properties::laidOutStrings},
             {wants(horizontalPages), Properties::horizontalPages}})
        properties.valueFormat |= isWanted ? flag : 0U;
    // Only the lowest bits count, and a choice is made only if exactly one is set: 1 and 0 give
    // bitmaps, 0 and 1 give metafiles. Two equal bits leave chartPictures at its default.
    if ((entry.wantsBitmaps ^ entry.wantsMetafiles) & 1)
        properties.chartPictures =
            entry.wantsBitmaps & 1 ? Properties::Pictures::bitmaps : Properties::Pictures::metafiles;
    logPictures(properties.chartPictures);
    return properties;
}

// Formats the pages that a format asks for. It draws them on the format's surface, or hands them over in the page
// format: in memory if the format accepts that, and otherwise in a file.
class PageExportDriver final : public ExportDriver {
public:
    PageExportDriver(ExportRouter& router, QPFFormatType type)
        : ExportDriver(router, type)
        , m_library(router.getFormatLibrary())
        , m_route(*router.getDataSource(), router.getReportParameters())
    {
        m_route.setStatusSink(router.getStatusSink());
        m_route.pageOptions = toPageOptions(m_properties);
        // The callbacks capture nothing and find the driver through the context, which therefore
        // has to be this object.
        m_callbacks.getRecordPosition = [](QPContext* context, const QPFPositionRecord** position) {
            return static_cast<PageExportDriver*>(context)->getRecordPosition(position);
        };
        m_callbacks.getTotallerFile = [](QPContext* context, const char16_t** path) {
            return static_cast<PageExportDriver*>(context)->getTotallerFile(path);
        };
    }

    ExportServices* getServices() override;

private:
    KTCode run() override;
    KTResult<plat::PageRange> getPageRange();
    KTResult<bool> isPageNeeded(std::uint32_t number);
    KTCode sendPage(const PFFormattedPage&);
    KTCode drawPage(const PFFormattedPage&);
    QPStatus paint(plat::Surface&);
    KTCode handOver(std::span<const std::byte>, std::uint32_t number, bool isLast);

    QPStatus getRecordPosition(const QPFPositionRecord**);
    QPStatus getTotallerFile(const char16_t** path);

    ExportFormatLibrary& m_library;
    PFFormattingRoute m_route;
    // The initializer uses m_library, so this member must stay declared after it.
    const Properties m_properties = getEncapsulationProperties(
        m_router.getFormatEntry(), m_library.getFormatVersion(m_router.getFormatEntry().index));
    std::optional<QPFPositionRecord> m_position; // of the current page
    PageSections m_sections; // those of the current page, for a format that takes them as values
    TempFile m_pageFile;
    TempFile m_totallerFile;
    // Declared before m_services, which is built on this context, so that the services are
    // destroyed first.
    KTRef<DSDataContext> m_context;
    std::unique_ptr<ExportServices> m_services;

    // What paint() draws.
    const PFFormattedPage* m_page = nullptr;
    std::uint32_t m_sheet = 0;
    KTCode m_paintError;
};

// Several ranges are merged into one; the format is then asked about each page.
KTResult<plat::PageRange> PageExportDriver::getPageRange()
{
    // Starts reversed, so that the first range replaces both ends. Ranges 3 to 5 and 9 to 12
    // become 3 to 12, and pageNeeded has to turn down 6 to 8.
    plat::PageRange merged {UINT32_MAX, 0};
    const std::uint16_t count = m_library.call(qpf::getNPageRanges, m_router.getFormatJob());
    for (std::uint16_t n = 0; n < count; ++n) {
        plat::PageRange range;
        TRY(m_router.checkFormatStatus(
            m_library.call(qpf::getNthPageRange, m_router.getFormatJob(), n, &range.first, &range.last)));
        merged = {std::min(merged.first, range.first), std::max(merged.last, range.last)};
    }
    if (count == 0 || (merged.first == 0 && merged.last == 0))
        return plat::PageRange {1, UINT32_MAX};
    // Pages count from 1, so 0 to 4 becomes 1 to 4. A reversed range such as 7 to 3 stays
    // reversed, and run() reports it as empty.
    return plat::PageRange {std::max(merged.first, 1U), merged.last};
}

KTResult<bool> PageExportDriver::isPageNeeded(std::uint32_t number)
{
    std::uint16_t isNeeded = 1;
    if (m_library.has(qpf::pageNeeded))
        TRY(m_router.checkFormatStatus(m_library.call(qpf::pageNeeded, m_router.getFormatJob(), number, &isNeeded)));
    return isNeeded != 0;
}

KTCode PageExportDriver::run()
{
    auto showCounted = [this] { m_router.progressCount = m_route.getCounts().printed; };
    TRY(recordExportError(m_route.countPagesIfNeeded(showCounted)));
    const plat::PageRange range = TRY(getPageRange());
    bool hasSentPage = false;
    bool isRangeEmpty = range.first > range.last;
    // With an open end of UINT32_MAX the first condition always holds. The second one stops the
    // loop when the increment wraps to 0.
    for (std::uint32_t wanted = range.first; wanted <= range.last && wanted != 0; ++wanted) {
        std::uint32_t reached = wanted;
        KTResult<PFPagePtr> page = m_route.getPage(reached);
        TRY(recordExportError(page.code()));
        // No page and no error means a report without records or a cancelled run. Cancelling is
        // tested as well, because a run stopped early may not have totalled any record yet.
        if (!*page) {
            const bool lacksRecords = m_router.getDataSource()->getNRecordsTotalled() == 0;
            return lacksRecords && !m_route.isCancelled() ? stopWithoutRecords() : codes::userCancelled;
        }
        // Reaching another page than the wanted one ends the loop. The export fails as an empty
        // range only if no page was sent before; otherwise it succeeds.
        if (reached != wanted) {
            isRangeEmpty = true;
            break;
        }
        if (TRY(isPageNeeded(wanted))) {
            TRY(sendPage(**page));
            hasSentPage = true;
        }
        TRY(reportProgress(m_route.getCounts().printed));
        if ((*page)->isLastPage)
            break;
    }
    return hasSentPage ? success : KTRStoreError(isRangeEmpty ? codes::exportRangeEmpty : codes::noPagesExported);
}

KTCode PageExportDriver::sendPage(const PFFormattedPage& page)
{
    // Set before the format is called, because getRecordPosition() hands out this object. A page
    // has no group counts to give.
    m_position = {.groupsStarting = QPFPositionRecord::none, .groupsEnding = QPFPositionRecord::none};
    if (!page.getSections().empty())
        m_position->recordNumber = page.getSections().front()->getRecordNumber();
    if (m_library.has(qpf::drawPage))
        return drawPage(page);

    const std::uint32_t count = getHorizontalPageCount(page, m_properties);
    for (std::uint32_t part = 1; part <= count; ++part) { // a broad grid can have thousands
        TRY(reportProgress(m_route.getCounts().printed));
        m_sections.clear();
        const KTResult<std::vector<std::byte>> bytes = m_route.renderPage(page.pageNumber, part, m_properties, nullptr,
            m_library.has(qpf::processPageSections) ? &m_sections : nullptr);
        TRY(recordExportError(bytes.code()));
        // Only the last part of the last page is marked as last: of 3 parts, the third.
        TRY(handOver(*bytes, page.pageNumber, page.isLastPage && part == count));
    }
    return success;
}

KTCode PageExportDriver::handOver(std::span<const std::byte> bytes, std::uint32_t number, bool isLast)
{
    QPFJob* job = m_router.getFormatJob();
    const auto size = static_cast<std::uint32_t>(bytes.size());
    // The first function that the format has is used: bytes with section values, then bytes alone,
    // then a file.
    if (m_library.has(qpf::processPageSections)) {
        return m_router.checkFormatStatus(
            m_library.call(qpf::processPageSections, job, number, isLast, bytes.data(), size, &m_sections));
    }
    if (m_library.has(qpf::processMemPage)) {
        return m_router.checkFormatStatus(m_library.call(qpf::processMemPage, job, number, isLast, bytes.data(), size));
    }
    auto fill = [&](KTFile& file) -> KTCode {
        if (m_pageFile.getPath().isEmpty())
            TRY(m_pageFile.createInTempFolder(u"epf"));
        // One file is overwritten for each page. Setting the length cuts off what a longer page
        // left behind: after 9000 bytes, a page of 4000 would otherwise end with 5000 old ones.
        TRY(file.seek(0));
        TRY(file.write(bytes.data(), bytes.size()));
        return file.setLength(bytes.size());
    };
    TRY(recordExportError(fill(m_pageFile.getFile())));
    return m_router.checkFormatStatus(
        m_library.call(qpf::processPage, job, number, isLast, m_pageFile.getPath().c_str()));
}

KTCode PageExportDriver::drawPage(const PFFormattedPage& page)
{
    constexpr std::int32_t dpi = LogicalFont::measuringDpi;
    const TwipSize paper = m_router.getDocument().getDefinition().page.getSize();
    // The paper size is in twips, 1440 to the inch, so a width of 12240 gives 8.5 times dpi.
    const plat::Size size {plat::mulDiv(paper.width, dpi, 1440), plat::mulDiv(paper.height, dpi, 1440)};
    const plat::SurfaceInfo sheet {
        .horizontalDpi = dpi, .verticalDpi = dpi, .size = size, .physicalSize = size, .isPrinter = true};
    const QPFPagePainter painter {
        .context = this, .sheet = &sheet, .paint = [](QPContext* context, plat::Surface* surface) {
            return static_cast<PageExportDriver*>(context)->paint(*surface);
        }};
    m_page = &page;
    // The member itself is the loop counter because paint() reads it. It counts from 0, the parts
    // in sendPage() from 1.
    for (m_sheet = 0; m_sheet < page.getHorizontalPageCount(); ++m_sheet) {
        TRY(reportProgress(m_route.getCounts().printed));
        const bool isLast = page.isLastPage && m_sheet + 1 == page.getHorizontalPageCount();
        const QPStatus status =
            m_library.call(qpf::drawPage, m_router.getFormatJob(), page.pageNumber, isLast, &painter);
        // The stored error comes first: it is more exact than the status, and stops the export
        // even if the format ignored the failed paint.
        TRY(recordExportError(m_paintError));
        TRY(m_router.checkFormatStatus(status));
    }
    return success;
}

QPStatus PageExportDriver::paint(plat::Surface& surface)
{
    // The caller is the format's code, so an exception is stored for drawPage() and goes no
    // further.
    try {
        KTPort port(surface);
        m_route.drawSheet(port, *m_page, m_sheet, {});
    } catch (...) {
        m_paintError = KTRStoreException();
    }
    return engineCodeToPluginCode(m_paintError);
}

// --- Services

// Few formats ask, so the services are created on first use. They return the values of the first record.
ExportServices* PageExportDriver::getServices()
try {
    // If moving to the first record fails, the error stays in serviceError and the result is null.
    // As m_services is still empty, the next call tries again.
    if (!m_services && m_route.getDataSource()) {
        m_context = DSDataContext::create(*m_route.getDataSource());
        m_router.serviceError = m_context->moveTo({});
        m_context->setPageNumber(1);
        if (m_router.serviceError.succeeded())
            m_services = std::make_unique<ExportServices>(m_router, m_router.getFormatJob(), *m_context);
    }
    return m_services.get();
} catch (...) {
    m_router.serviceError = KTRStoreException();
    return nullptr;
}

// The format gets a pointer to the driver's own object, whose contents change with the next page.
// Before the first page it gets null and unavailable.
QPStatus PageExportDriver::getRecordPosition(const QPFPositionRecord** position)
{
    if (!position)
        return QPStatus::badArgument;
    *position = m_position ? &*m_position : nullptr;
    return m_position ? QPStatus::ok : QPStatus::unavailable;
}

QPStatus PageExportDriver::getTotallerFile(const char16_t** path)
try {
    if (!path || !m_route.getDataSource())
        return QPStatus::badArgument;
    if (m_totallerFile.getPath().isEmpty()) {
        if (m_totallerFile.createInTempFolder(u"etf").failed())
            return QPStatus::fileError;
        KTCode code;
        {
            // The inner block destroys the archive before the result is checked, and so before the
            // file is removed or its path given out.
            const KTValueScope withTree(m_router.getDocument().getDefinition().options.includesGroupTree, true);
            KTRecordArchive archive(m_totallerFile.getFile(), pageFormatVersion);
            code = m_route.getDataSource()->exportTotaller(archive, {});
        }
        if (code.failed()) {
            m_totallerFile.removeFile();
            return engineCodeToPluginCode(code);
        }
    }
    *path = m_totallerFile.getPath().c_str();
    return QPStatus::ok;
} catch (...) {
    return engineCodeToPluginCode(KTRStoreException());
}

} // namespace

// The driver keeps a reference to the router's format library, which has to outlive it.
std::unique_ptr<ExportDriver> createPageExportDriver(ExportRouter& router, QPFFormatType type)
{
    return std::make_unique<PageExportDriver>(router, type);
}

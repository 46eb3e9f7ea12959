/*
 * Makes formatted pages for a data source and either stores them in the page format or draws them
 * on a port. Each request builds a short-lived PFPageFormatter, while the PFInfo that obtainInfo
 * takes from the document's list carries what is known of the pages from one request to the next.
 * countPages and renderPage go through getPage and must deal with its null page. pageOptions is
 * shared state: renderPage overwrites it, and later calls format with what it left.
 */
#include "print/route/PFFormattingRoute.h"

#include "ktlib/drawing/KTPort.h"
#include "messages/ktlib.h"
#include "messages/output.h"
#include "print/datasource/DSErrors.h"
#include "print/format/PFFormattedPage.h"
#include "print/format/PFPageFormatter.h"
#include "print/format/encapsulation/PFPageWriter.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/containers/document/RDReportDocument.h"

PFPageOptions toPageOptions(const PFEncapsulationProperties& properties)
{
    return {.wantPlaceholders = properties.placeholders != 0,
        .allowPlaceholders = (properties.placeholders & PFEncapsulationProperties::allowsPlaceholders) != 0,
        .includeFieldValues = properties.has(PFEncapsulationProperties::fieldValues)};
}

KTResult<PFInfo*> PFFormattingRoute::obtainInfo()
{
    // Success also proves that the source still exists, so a caller may use m_source right after
    // it.
    if (!m_source)
        return codes::userCancelled;
    return &PFInfoList::of(getDocument()).addPFInfo(*m_source.get(), &getReportParameters());
}

KTResult<PFPagePtr> PFFormattingRoute::getPage(std::uint32_t& pageNumber)
{
    PFPageFormatter formatter(*TRY(obtainInfo()), pageOptions);
    formatter.statusSink = getStatusSink();
    const PFPagePtr page = TRY(formatter.getPage(pageNumber));
    // Once a cancel makes the source go on with the records read so far, its pages would be
    // incomplete, so they are withheld.
    return m_source && m_source->usesPartialData() ? nullptr : page;
}

KTResult<std::uint32_t> PFFormattingRoute::countPages()
{
    // getPage lowers the number to that of the last page: for 7 pages UINT32_MAX comes back as 7,
    // which is the count.
    std::uint32_t last = UINT32_MAX;
    if (TRY(getPage(last)))
        return last;
    // The pages known so far count only after a cancel. If there are none, or the page is null
    // without a cancel, the result is userCancelled.
    const std::uint32_t reached = isCancelled() ? TRY(countPagesBeforeCancel()) : 0;
    if (reached == 0)
        return codes::userCancelled;
    return reached;
}

KTResult<std::uint32_t> PFFormattingRoute::countPagesBeforeCancel()
{
    if (!m_source || !m_source->isDataValid() || m_source->usesPartialData())
        return 0;
    return TRY(obtainInfo())->getKnownPageCount();
}

KTCode PFFormattingRoute::countPagesIfNeeded(const std::function<void()>& onPage)
{
    PFInfo& info = *TRY(obtainInfo());
    if (!m_source->getDefinitionInterface().needsTotalPageCount())
        return success;
    PFPageFormatter formatter(info, pageOptions);
    formatter.statusSink = getStatusSink();
    formatter.pageCallback = onPage;
    if (TRY(formatter.countPages()) && !info.findCachedPage(1))
        info.reset(1); // pages that were formatted earlier lack the count
    return success;
}

KTResult<std::vector<std::byte>> PFFormattingRoute::renderPage(std::uint32_t pageNumber, std::uint32_t horizontalPage,
    const PFEncapsulationProperties& properties, const PFPageViewContext* view, PageSections* sections)
{
    pageOptions = toPageOptions(properties);
    std::uint32_t reached = pageNumber;
    PFPagePtr page = TRY_AS(codes::pageNotAvailable, getPage(reached));
    if (!page && isCancelled())
        return codes::userCancelled;
    isStoppedByHost = !page;
    // Asking for page 9 of 7 gives reached 7, and an empty page of height 0 takes its place.
    // isStoppedByHost stays false then, as it marks only the null page.
    if (!page || reached < pageNumber) {
        const RDReportDefinition& definition = getDocument().getDefinition();
        const PageMargins margins = definition.page.getMargins();
        page = std::make_shared<PFFormattedPage>(
            1, TwipSize {definition.page.getSize().width - margins.left - margins.right, 0});
        page->isLastPage = true;
    }
    return storeToPageArchive(*page, horizontalPage, *TRY(obtainInfo()), properties, view, sections);
}

std::uint32_t PFFormattingRoute::getRecordsPrinted() const
{
    // Looks the info up without adding one. m_source must exist here, which getCounts checks
    // first.
    PFInfo* info = PFInfoList::of(getDocument()).findPFInfo(*m_source.get(), &getReportParameters());
    return info ? info->getLastGenerationValue() : 0;
}

void PFFormattingRoute::drawSheet(
    KTPort& port, const PFFormattedPage& page, std::uint32_t sheet, TwipPoint portOrigin) const
{
    const RDReportDefinition& definition = getDocument().getDefinition();
    const TwipSize paper = definition.page.getSize();
    const PageMargins margins = definition.page.getMargins();
    const TwipSize printable {paper.width - margins.left - margins.right, paper.height - margins.top - margins.bottom};
    const TwipPoint corner {margins.left - portOrigin.x, margins.top - portOrigin.y};

    // Borders may reach into the margins at the top and the left, and objects at the right: an amount would be misread
    // without its last digits.
    const Twips left = sheet == 0 ? -portOrigin.x : corner.x;
    // With paper 12240 wide, margins of 720 and a port origin of 240, corner.x is 480 and
    // printable.width 10800. Sheet 1 then starts the page at 480 - 10800 = -10320, which brings
    // its second strip to the left margin.
    const Twips pageLeft = corner.x - static_cast<Twips>(sheet) * printable.width;
    const std::uint32_t sheetCount = page.getHorizontalPageCount();
    const TwipSize drawn = page.getDrawnSize({static_cast<Twips>(sheetCount) * printable.width, printable.height});
    constexpr Twips hair = 15; // Some viewers hide the pixels of a line that the clip cuts.
    const Twips right = sheet + 1 == sheetCount ? pageLeft + drawn.width + hair
                                                : corner.x + printable.width + PFFormattedSection::sliver;
    // Intersecting can only narrow the clip, so without the restore later drawing on this port
    // would stay confined to this sheet's rectangle.
    port.save();
    port.intersectClipRect(left, -portOrigin.y, right, corner.y + drawn.height);
    page.drawPage(port, {pageLeft, corner.y});
    port.restore();
}

/*
 * Sends formatted pages to a printer or a print file, wrapped in one or more print documents.
 * print splits the copies into documents, printDocument repeats the report, printRanges walks the
 * page ranges and printPage puts one page on its sheets. A failure or a cancel on the way returns
 * through TRY before endDoc is reached, so the current document is given up. m_printSink must be
 * set before the pages are printed, since printDocument and printPage report to it.
 */
#include "print/route/PFPrinterRoute.h"

#include "ktlib/base/KTError.h"
#include "ktlib/drawing/KTPort.h"
#include "ktlib/pictures/Printer.h"
#include "messages/definition.h"
#include "messages/ktlib.h"
#include "messages/output.h"
#include "platform/files/Folder.h"
#include "print/format/PFFormattedPage.h"
#include "print/status/DSStatusSink.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"

static KTCode checkPrinter(bool succeeded) { return succeeded ? success : KTRStoreError(codes::printJobFailed); }

PFPrinterRoute::PFPrinterRoute(DSDataSourceBase& source, DSReportParameters& parameters)
    : PFFormattingRoute(source, parameters)
{
}

PFPrinterRoute::~PFPrinterRoute() = default;

const Printer& PFPrinterRoute::getPrinter() const { return *getDocument().getDefinition().page.getPrinter(); }

KTCode PFPrinterRoute::print(const PFPrintOptions& options, plat::WindowNumber parent)
{
    std::shared_ptr<plat::ProgressWindow> window;
    if (showsProgress)
        window = plat::userInterface().showProgress(parent, plat::ProgressWindow::Kind::printing, [this] { cancel(); });
    // Set before the count, so that the formatter there gets the sink too. The typed reference is
    // kept for showCopy and showPrintingPage.
    m_printSink = KTRef<DSPrintProgressStatusSink>(new DSPrintProgressStatusSink(window));
    setStatusSink(m_printSink.get());
    TRY(countPagesIfNeeded());

    // The printer makes the copies where it can. Collated ones beyond its limit are sent in several documents.
    auto mostCopies = static_cast<std::uint32_t>(getPrinter().getMaxCopies());
    for (std::uint32_t remaining = options.copies; remaining > 0;) {
        std::unique_ptr<plat::Pages> pages = getPrinter().createDC();
        TRY(checkPrinter(pages != nullptr));
        // With a printer limit of 2, 5 collated copies go out as documents of 2, 2 and 1. 5
        // uncollated ones exceed the limit, so a single document repeats each page 5 times.
        std::uint32_t batch = options.collate ? std::min(remaining, mostCopies) : remaining;
        const bool printerCopies = options.printFile.isEmpty() && mostCopies > 1 && batch <= mostCopies
            && pages->setCopies(static_cast<std::int32_t>(batch), options.collate);
        Repeats repeats;
        if (!printerCopies) {
            // The engine now takes over all the remaining copies, so this is the last document.
            // Asking the printer for 1 keeps it from multiplying them again.
            pages->setCopies(1, false);
            (options.collate ? repeats.report : repeats.page) = batch = remaining;
        }
        KTPort port(*pages);
        TRY(printDocument(port, options, repeats));
        remaining -= batch;
    }
    return success;
}

KTCode PFPrinterRoute::printDocument(KTPort& port, const PFPrintOptions& options, Repeats repeats)
{
    TRY(checkPrinter(port.startDoc(KTString(u"Mobelux - ") + getDocument().getDocumentTitle(), options.printFile)));
    for (std::uint32_t remaining = repeats.report; remaining > 0; --remaining) {
        m_printSink->showCopy(remaining);
        TRY(printRanges(port, options, repeats.page)); // a document that isn't ended is discarded
    }
    return checkPrinter(port.endDoc(false));
}

KTCode PFPrinterRoute::printRanges(KTPort& port, const PFPrintOptions& options, std::uint32_t pageRepeats)
{
    bool isFirstPage = true;
    for (const plat::PageRange range : options.ranges) {
        // For a range up to toLastPage the condition holds for every number, so the breaks below
        // must end the loop.
        for (std::uint32_t wanted = range.first; wanted <= range.last; ++wanted) {
            std::uint32_t reached = wanted;
            const PFPagePtr page = TRY(getPage(reached));
            const bool isCancelledNow = pollForCancel();
            // The file of the last run would be taken for one of this run.
            if (!page && !isCancelledNow && getDocument().getDefinition().getSuppressIfNoRecords())
                plat::removeEarlierDocument(options.printFile.view());
            if (!page || isCancelledNow)
                return codes::userCancelled;
            // With 7 pages, a range from 9 to 10 fails if nothing was printed yet. After a range
            // from 2 to 3 it is merely skipped, and the ranges behind it still run.
            if (reached < wanted && isFirstPage)
                return KTRStoreError(codes::startPageBeyondEnd);
            if (reached < wanted)
                break;
            isFirstPage = false;
            for (std::uint32_t copy = 0; copy < pageRepeats; ++copy)
                TRY(printPage(port, *page));
            if (page->isLastPage)
                break;
        }
    }
    return success;
}

KTCode PFPrinterRoute::printPage(KTPort& port, const PFFormattedPage& page)
{
    m_printSink->showPrintingPage(page.pageNumber);
    // The print service may have been silent when the report asked for the unprintable edges.
    const plat::Point offset = port.getSurface().getInfo().printableOffset;
    // The offset is converted to the units of the document, since drawSheet subtracts it from the
    // margins to place the page relative to the paper's corner.
    const TwipSize edges = port.viewSizeToDocSize({offset.x, offset.y});
    for (std::uint32_t sheet = 0; sheet < page.getHorizontalPageCount(); ++sheet) {
        TRY(checkPrinter(port.startPage()));
        drawSheet(port, page, sheet, {edges.width, edges.height});
        TRY(checkPrinter(port.endPage()));
    }
    return isCancelled() ? codes::userCancelled : success;
}

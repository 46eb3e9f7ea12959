/*
 * Keeps a report's printer and margins and works out the page size from them. A subreport reads
 * and sets the printer of its main report, but has margins of its own. A newly chosen printer goes
 * through setPrinter, which adapts the margins if the settings ask for it, remembers which printer
 * is to be saved and announces the change. A printer borrowed by useDefaultPrinterIfNone goes back
 * through giveBackPrinter, which needs the printer and margins that were put aside for it.
 */
#include "reportdef/containers/definition/RDReportPage.h"

#include "ktlib/module/KTAlert.h"
#include "ktlib/pictures/Printer.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/reportobj/RDTwips.h"

// --- The printer

const std::shared_ptr<Printer>& RDReportPage::getPrinter() const { return m_report.getMainReport().page.m_printer; }

// Unlike setPrinter, this neither marks the report as modified nor sends a hint nor touches the
// margins.
void RDReportPage::initPrinter(std::shared_ptr<Printer> printer)
{
    if (printer)
        m_printer = std::move(printer);
}

Printer* RDReportPage::getPrinterToStore() const { return (m_storedPrinter ? m_storedPrinter : m_printer).get(); }

// Text is measured alike for all printers, so fonts and objects need no update.
void RDReportPage::setPrinter(std::shared_ptr<Printer> printer, PrinterUse use)
{
    if (m_report.isSubreport())
        return m_report.getMainReport().page.setPrinter(std::move(printer), use);
    if (printer && printer == m_printer && use == PrinterUse::permanent)
        m_storedPrinter.reset(); // The host has chosen the substitute, so it is now the printer to save.
    if (!printer || printer == m_printer)
        return;
    // The margins must be computed before the exchange below, because getMargins asks the present
    // printer for those that are not set.
    std::optional<PageMargins> adjusted;
    if (m_report.settings.adjustMarginsToPrinter)
        adjusted = computeMarginsForPrinter(*m_printer, *printer, getMargins());

    std::shared_ptr<Printer> old = std::exchange(m_printer, std::move(printer));
    // Only the first job printer puts the old one aside. If A is replaced by B and then by C, both
    // for a job, A stays the printer to be saved.
    if (use == PrinterUse::permanent)
        m_storedPrinter.reset();
    else if (!m_storedPrinter)
        m_storedPrinter = std::move(old);
    if (adjusted)
        setMargins(*adjusted);
    if (use == PrinterUse::permanent)
        m_report.setModified();
    m_report.sendChangeHint(RDChange::printer);
}

void RDReportPage::useDefaultPrinterIfNone()
{
    if (m_report.isSubreport())
        return;
    // The print service may not have responded when the report was opened.
    if (const Printer* missing = m_storedPrinter.get(); missing && !missing->isNoPrinter()) {
        // A stored printer that is no placeholder was replaced for a job. It is looked up once
        // more, and if it is valid now, it becomes the permanent printer again.
        std::shared_ptr<Printer> own =
            Printer::GetPrinter(missing->getDriver(), missing->getName(), missing->getPort(), missing->getSettings());
        if (own->isValid()) {
            m_printer = m_storedPrinter; // The margins are still meant for it.
            return setPrinter(std::move(own));
        }
    }
    if (!m_printer->isNoPrinter())
        return;
    if (std::shared_ptr<Printer> printer = Printer::GetDefaultPrinter(m_printer->getSettings())) {
        // The raw margins are copied, including those not set, and before setPrinter, which may
        // overwrite them with adjusted ones.
        m_marginsBeforeLoan = m_margins;
        setPrinter(std::move(printer), PrinterUse::forJob);
    }
}

void RDReportPage::giveBackPrinter()
{
    // The exchange ends the loan, so a second call does nothing. If a printer was chosen
    // permanently meanwhile, m_storedPrinter is empty and that choice stays. The members are
    // assigned directly, because setPrinter and setMargins would mark the report as modified.
    const std::optional<PageMargins> margins = std::exchange(m_marginsBeforeLoan, {});
    if (!margins || !m_storedPrinter)
        return;
    m_printer = std::move(m_storedPrinter);
    m_margins = *margins;
    m_report.sendChangeHint(RDChange::printer);
}

// A report whose printer is missing here keeps its paper on the default printer, or else on the placeholder.
void RDReportPage::replaceMissingPrinter()
{
    if (m_report.isSubreport() || m_printer->isValid())
        return;
    const std::shared_ptr<Printer> printer = Printer::GetDefaultPrinter(m_printer->getSettings());
    // Being set for a job only, the substitute leaves the missing printer in m_storedPrinter,
    // where useDefaultPrinterIfNone can look for it later.
    setPrinter(printer ? printer : Printer::GetNoPrinter(m_printer->getSettings()), PrinterUse::forJob);
}

// --- The paper and the margins

TwipSize RDReportPage::getSize() const
{
    constexpr std::uint16_t maxHorizontalPages = 9;
    TwipSize size = getPrinter()->getPageSize();
    // Joined pages share one pair of side margins. With paper 12240 wide, margins of 720 and 3
    // pages, the width is (12240 - 1440) * 3 + 1440 = 33840. Counts outside 2 to 9 leave the paper
    // as it is.
    if (m_report.settings.horizontalPageCount > 1 && m_report.settings.horizontalPageCount <= maxHorizontalPages) {
        const PageMargins margins = getMargins();
        const std::int64_t sides = std::int64_t {margins.left} + margins.right;
        size.width = toTwips((size.width - sides) * m_report.settings.horizontalPageCount + sides);
    }
    return size;
}

PageMargins RDReportPage::getPrinterMargins() const
{
    constexpr Twips quarterInch = 360;
    PageMargins margins;
    if (!getPrinter()->getMargins(margins))
        InternalError(u"Report definition", u"Cannot calculate printer margins.");
    for (Twips* margin : {&margins.left, &margins.right, &margins.top, &margins.bottom}) {
        if (*margin == 0 || *margin == notSet)
            *margin = quarterInch;
    }
    return margins;
}

PageMargins RDReportPage::getMargins() const
{
    const PageMargins& own = m_margins;
    // The printer is asked only if at least one margin is not set.
    const bool areComplete = own.left != notSet && own.right != notSet && own.top != notSet && own.bottom != notSet;
    PageMargins margins = areComplete ? own : getPrinterMargins();
    margins.deferTo(own);
    for (Twips* margin : {&margins.left, &margins.right, &margins.top, &margins.bottom})
        *margin = limitReach(*margin); // Files may be damaged.
    return margins;
}

void RDReportPage::setMargins(const PageMargins& margins)
{
    m_margins = margins;
    m_report.setModified();
    m_report.sendChangeHint(RDChange::pageMargins);
}

// Shares the growth of the paper between two opposite margins in their ratio. Returns false when one would be negative.
static bool shareGrowth(Twips& first, Twips& second, std::int64_t growth)
{
    const std::int64_t before = std::int64_t {first} + second;
    const std::int64_t total = toTwips(before + growth);
    // The products are 64 bits wide, and the second margin is the remainder, so rounding loses
    // nothing. Margins of 720 and 360 that grow by 540 become 1080 and 540. Two zero margins have
    // no ratio and get half each.
    first = toTwips(before != 0 ? first * total / before : total / 2);
    second = toTwips(total - first);
    return first >= 0 && second >= 0;
}

std::optional<PageMargins> RDReportPage::computeMarginsForPrinter(
    const Printer& from, const Printer& to, const PageMargins& margins)
{
    if (!from.isValid() || !to.isValid())
        return {};
    PageMargins least;
    if (!to.getMargins(least))
        least = {0, 0, 0, 0};
    const TwipSize oldSize = from.getPageSize();
    const TwipSize newSize = to.getPageSize();
    PageMargins result = margins;
    // Adding the whole change of the paper to the margins keeps the printed width: from 12240 to
    // 11906, margins of 720 become 553, and 10800 remain. If the margins can't absorb the change,
    // the pair is replaced by the printer's own, and the printed area changes.
    if (!shareGrowth(result.left, result.right, newSize.width - oldSize.width))
        std::tie(result.left, result.right) = std::tie(least.left, least.right);
    if (!shareGrowth(result.top, result.bottom, newSize.height - oldSize.height))
        std::tie(result.top, result.bottom) = std::tie(least.top, least.bottom);
    return result;
}

#include "ktlib/module/KTAlert.h"
#include "ktlib/pictures/Printer.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/reportobj/RDTwips.h"

// The printer, the paper and the margins.

const std::shared_ptr<Printer>& RDReportDefinition::getMainReportPrinter() const { return getMainReport().m_printer; }

FontManager& RDReportDefinition::getFontManager()
{
    return m_fontManager ? *m_fontManager : getMainReport().getFontManager();
}

// Text is measured alike for all printers, so fonts and objects need no update.
void RDReportDefinition::setPrinter(std::shared_ptr<Printer> printer, PrinterUse use, Notify notify)
{
    if (isSubreport())
        return getMainReport().setPrinter(std::move(printer), use, notify);
    if (!printer || printer == m_printer)
        return;
    std::optional<PageMargins> adjusted;
    if (settings.adjustMarginsToPrinter)
        adjusted = computeMarginsForPrinter(*m_printer, *printer, getPageMargins());

    std::shared_ptr<Printer> old = std::exchange(m_printer, std::move(printer));
    if (use == PrinterUse::permanent)
        m_storedPrinter.reset();
    else if (!m_storedPrinter)
        m_storedPrinter = std::move(old);
    if (adjusted)
        setPageMargins(*adjusted);
    setModified();
    if (notify == Notify::yes)
        sendChangeHint(RDChange::printer);
}

void RDReportDefinition::useDefaultPrinterIfNone()
{
    if (isSubreport() || !m_printer->isNoPrinter())
        return;
    if (std::shared_ptr<Printer> printer = Printer::GetDefaultPrinter(m_printer->getSettings()))
        setPrinter(std::move(printer), PrinterUse::forJob);
}

// A report whose printer is missing here keeps its paper on the default printer, or else on the placeholder.
void RDReportDefinition::reselectPrinter()
{
    if (isSubreport() || m_printer->isValid())
        return;
    std::shared_ptr<Printer> printer = Printer::GetDefaultPrinter(m_printer->getSettings());
    setPrinter(printer ? printer : Printer::GetNoPrinter(m_printer->getSettings()), PrinterUse::forJob);
}

TwipSize RDReportDefinition::getPageSize() const
{
    constexpr std::uint16_t maxHorizontalPages = 9;
    TwipSize size = getMainReportPrinter()->getPageSize();
    if (settings.horizontalPageCount > 1 && settings.horizontalPageCount <= maxHorizontalPages) {
        PageMargins margins = getPageMargins();
        std::int64_t sides = std::int64_t {margins.left} + margins.right;
        size.width = toTwips((size.width - sides) * settings.horizontalPageCount + sides);
    }
    return size;
}

PageMargins RDReportDefinition::getPrinterMargins() const
{
    constexpr Twips quarterInch = 360;
    PageMargins margins;
    if (!getMainReportPrinter()->getMargins(margins))
        InternalError(u"Report definition", u"Cannot calculate printer margins.");
    for (Twips* margin : {&margins.left, &margins.right, &margins.top, &margins.bottom}) {
        if (*margin == 0 || *margin == notSet)
            *margin = quarterInch;
    }
    return margins;
}

PageMargins RDReportDefinition::getPageMargins() const
{
    const PageMargins& own = m_pageMargins;
    if (own.left != notSet && own.right != notSet && own.top != notSet && own.bottom != notSet)
        return own;
    PageMargins margins = getPrinterMargins();
    margins.deferTo(own);
    return margins;
}

void RDReportDefinition::setPageMargins(const PageMargins& margins)
{
    m_pageMargins = margins;
    setModified();
    sendChangeHint(RDChange::pageMargins);
}

// Shares the growth of the paper between two opposite margins in their ratio. Returns false when one would be negative.
static bool shareGrowth(Twips& first, Twips& second, std::int64_t growth)
{
    std::int64_t before = std::int64_t {first} + second;
    std::int64_t total = toTwips(before + growth);
    first = toTwips(before != 0 ? first * total / before : total / 2);
    second = toTwips(total - first);
    return first >= 0 && second >= 0;
}

std::optional<PageMargins> RDReportDefinition::computeMarginsForPrinter(
    const Printer& from, const Printer& to, const PageMargins& margins)
{
    if (!from.isValid() || !to.isValid())
        return {};
    PageMargins least;
    if (!to.getMargins(least))
        least = {0, 0, 0, 0};
    TwipSize oldSize = from.getPageSize();
    TwipSize newSize = to.getPageSize();
    PageMargins result = margins;
    if (!shareGrowth(result.left, result.right, newSize.width - oldSize.width))
        std::tie(result.left, result.right) = std::tie(least.left, least.right);
    if (!shareGrowth(result.top, result.bottom, newSize.height - oldSize.height))
        std::tie(result.top, result.bottom) = std::tie(least.top, least.bottom);
    return result;
}

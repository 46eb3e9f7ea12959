/*
 * Lets the paper, printer and margins be edited, with the margins kept in twips but shown as text
 * in centimetres or inches. The paper controls write straight into m_mode, while the margins live
 * in the edits until readMargins parses them. update ties these together: it recomputes the edits
 * if automatic adjustment is on, then reads them back to draw the sample page and to decide
 * whether OK is enabled. onOk copies the outcome into the setup.
 */
#include "dialogs/CReportPageSetupDlg.h"

#include "ktlib/pictures/Printer.h"
#include "platform/locale/Locale.h"
#include "reportdef/containers/definition/RDReportDefinition.h"

#include <charconv>

namespace {

// An inch has 1440 twips, so a centimetre has 1440 / 2.54 = 566.93, rounded to 567.
constexpr Twips twipsInCentimetre = 567;
constexpr Twips twipsInInch = 1440;
constexpr double stepsInUnit = 1000; // lengths are cut to thousandths of the unit

// m_margins follows this order too. Sides alternate so that addMargins, taking index % 2, puts
// left and top into the first form and right and bottom into the second.
constexpr struct {
    Twips PageMargins::*margin;
    KTCode label;
} marginEdits[] = {{&PageMargins::left, codes::dialogLeft}, {&PageMargins::right, codes::dialogRight},
    {&PageMargins::top, codes::dialogTop}, {&PageMargins::bottom, codes::dialogBottom}};

// A measure of "1" means inches, and so does a locale item that can't be read.
Twips getTwipsPerUnit()
{
    const auto measure = plat::getLocaleItem(plat::systemDefaultLocale, plat::LocaleItem::measure);
    return measure && measure != u"1" ? twipsInCentimetre : twipsInInch;
}

// Cuts rather than rounds, and %g drops trailing zeros: 1440 twips in inches give "1", and 1000
// give 0.69444, shown as "0.694". Reading "0.694" back gives 999 twips, so a round trip can lose a
// little.
std::u16string writeLength(Twips length, Twips unit)
{
    char text[32];
    std::snprintf(text, sizeof text, "%g", std::trunc(length * stepsInUnit / unit) / stepsInUnit);
    return KTString::fromUtf8(text).string();
}

// Takes a comma or a point as the decimal sign and rounds to whole twips: "2,5" in centimetres is
// 2.5 * 567 = 1417.5, which becomes 1418. Empty text, or text after the number, gives nothing.
std::optional<Twips> readLength(KTString given, Twips unit)
{
    constexpr double longest = 1000;
    given.trim();
    given.replace(u",", u".");
    const std::string text = given.toUtf8();
    double length = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), length);
    // The range test is written as a negation so that it also rejects "nan", which from_chars
    // accepts and which fails every comparison.
    if (error != std::errc() || end != text.data() + text.size() || !(length >= 0 && length <= longest))
        return std::nullopt;
    return static_cast<Twips>(std::lround(length * unit));
}

std::shared_ptr<Printer> makePrinter(const std::u16string& name, const plat::DeviceMode& mode)
{
    return name.empty() ? Printer::GetNoPrinter(mode) : Printer::GetPrinter({}, name, {}, mode);
}

class PrinterListDialog final : public ModalDialog {
public:
    PrinterListDialog(KTScreen& screen, std::u16string_view name)
        : ModalDialog(screen, dialogText(codes::dialogPrinter))
        , m_list(addPrinterList(root.add(Kind::form), name))
    {
        leastWidth = 50;
        addButtons();
    }

    std::u16string getName() const { return m_list.hasSelection() ? m_list.items[m_list.selection] : u""; }

private:
    const KTControl& m_list;
};

} // namespace

// The PrinterListDialog here is built but never run. It only serves to settle the name: the
// setup's printer if it is installed, otherwise the one that addPrinterList preselects.
CReportPageSetupDlg::CReportPageSetupDlg(KTScreen& screen, plat::PageSetup& setup)
    : ModalDialog(screen, dialogText(codes::dialogPageSetup))
    , m_setup(setup)
    , m_givenMargins {setup.left, setup.right, setup.top, setup.bottom}
    , m_twipsPerUnit(getTwipsPerUnit())
    , m_mode(getModeOf(setup.printer))
    , m_printerName(PrinterListDialog(screen, setup.printer.name).getName())
{
    m_sample = &root.add(Kind::pageSample);
    addPaperControls(root, m_mode);
    addMargins();
    addPrinterOptions();
    addButtons(codes::dialogPageSetupHelp);
}

void CReportPageSetupDlg::addMargins()
{
    const KTCode name =
        m_twipsPerUnit == twipsInInch ? codes::dialogMarginsInInches : codes::dialogMarginsInCentimetres;
    KTControl& group = root.add(Kind::group, dialogText(name));
    KTControl& row = group.add(Kind::row);
    KTControl* const forms[] = {&row.add(Kind::form), &row.add(Kind::form)};
    for (std::size_t index = 0; KTControl * &edit : m_margins) {
        edit = &forms[index % 2]->add(
            {.kind = Kind::edit, .label = dialogText(marginEdits[index].label), .isEnabled = m_setup.canChangeMargins});
        // Without this, the next update would overwrite the typed margin with the computed one.
        // m_adjust is assigned further down, which is early enough because the handler reads it
        // when the event comes.
        edit->on(Event::changed, [this] { m_adjust->isChecked = false; });
        ++index;
    }
    m_adjust = &group.add({.kind = Kind::checkBox,
        .text = dialogText(codes::dialogAdjustAutomatically),
        .isChecked = m_setup.adjustMargins,
        .isEnabled = m_setup.canChangeMargins});
    showMargins(m_givenMargins);
}

void CReportPageSetupDlg::addPrinterOptions()
{
    KTControl& row = root.add(Kind::group, dialogText(codes::dialogPrinterOptions)).add(Kind::row);
    // With no printer to choose, the box is checked and can't be cleared, so getPrinterName stays
    // empty.
    m_noPrinter = &row.add({.kind = Kind::checkBox,
        .text = dialogText(codes::dialogNoPrinter),
        .isChecked = m_setup.printer.name.empty() || m_printerName.empty(),
        .isEnabled = !m_printerName.empty()});
    row.add(Kind::gap);
    m_choosePrinter = &row.addButton(dialogText(codes::dialogChoosePrinter), [this] { choosePrinter(); });
}

void CReportPageSetupDlg::choosePrinter()
{
    if (PrinterListDialog dialog(m_screen, m_printerName); dialog.run())
        m_printerName = dialog.getName();
}

void CReportPageSetupDlg::showMargins(const PageMargins& margins)
{
    for (std::size_t index = 0; KTControl * edit : m_margins)
        edit->text = writeLength(margins.*marginEdits[index++].margin, m_twipsPerUnit);
}

std::optional<PageMargins> CReportPageSetupDlg::readMargins() const
{
    PageMargins margins = m_givenMargins;
    for (std::size_t index = 0; const KTControl* edit : m_margins) {
        Twips& margin = margins.*marginEdits[index++].margin;
        // An untouched margin of 1000 twips thus stays 1000 instead of becoming 999.
        if (edit->text == writeLength(margin, m_twipsPerUnit)) // keeps the digits that aren't shown
            continue;
        const std::optional<Twips> length = readLength(edit->text, m_twipsPerUnit);
        if (!length)
            return std::nullopt;
        margin = *length;
    }
    // The page size comes from m_mode, so a change of paper or orientation can make margins
    // invalid that were accepted before. Margins that exactly use up the page are rejected too.
    const plat::Size page = m_mode.getPageSize();
    if (margins.left + margins.right >= page.width || margins.top + margins.bottom >= page.height)
        return std::nullopt;
    return margins;
}

// Starts from the margins the dialog was given, not from the edits, so repeated calls don't add up
// their changes. If no margins can be computed, the edits stay as they are.
void CReportPageSetupDlg::adjustMargins()
{
    const std::shared_ptr<Printer> given = makePrinter(m_setup.printer.name, getModeOf(m_setup.printer));
    const std::shared_ptr<Printer> chosen = makePrinter(getPrinterName(), m_mode);
    std::optional<PageMargins> margins = RDReportPage::computeMarginsForPrinter(*given, *chosen, m_givenMargins);
    if (!margins)
        return;
    // Raises a margin to the least one the printer reports: 300 twips with a least margin of 360
    // become 360.
    if (PageMargins least; chosen->getMargins(least)) {
        for (const auto& [margin, label] : marginEdits)
            (*margins).*margin = std::max((*margins).*margin, least.*margin);
    }
    showMargins(*margins);
}

void CReportPageSetupDlg::update()
{
    // This has to come before readMargins, which reads the edits that adjustMargins fills.
    if (m_adjust->isChecked)
        adjustMargins();
    const std::optional<PageMargins> margins = readMargins();
    const PageMargins shown = margins.value_or(PageMargins {0, 0, 0, 0});
    const plat::Size page = m_mode.getPageSize();
    m_sample->sample = {page.width, page.height, shown.left, shown.top, shown.right, shown.bottom};
    m_choosePrinter->isEnabled = !m_noPrinter->isChecked;
    // Margins the user can't change must not block OK, even if they don't fit the page.
    m_ok->isEnabled = margins || !m_setup.canChangeMargins;
}

void CReportPageSetupDlg::onOk()
{
    m_setup.adjustMargins = m_adjust->isChecked;
    if (const std::optional<PageMargins> margins = readMargins(); margins && !m_setup.adjustMargins) {
        m_setup.left = margins->left;
        m_setup.top = margins->top;
        m_setup.right = margins->right;
        m_setup.bottom = margins->bottom;
    }
    m_setup.paperWidth = m_mode.getPageSize().width;
    m_setup.paperHeight = m_mode.getPageSize().height;
    m_setup.printer = {getPrinterName(), m_mode.toBytes()};
    ModalDialog::onOk();
}

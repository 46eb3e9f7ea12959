/*
 * Lets the host read and change a report's printer, its paper and its margins. A printer isn't
 * edited in place: a changed copy of the settings goes into a new Printer, which applyPrinter
 * checks and gives to the main report's page. Single settings and margins are described by rows
 * that name a member, so one getRow and one setRow serve each group. Margins bypass the printer
 * and go straight to the page of the definition.
 */
#include "ktlib/pictures/Printer.h"
#include "lumo/RDReportDocumentProxy.h"
#include "messages/host.h"
#include "platform/system/UserInterface.h"
#include "reportdef/containers/definition/RDReportDefinition.h"

using Proxy = RDReportDocumentProxy;

// --- The printer

const Printer& Proxy::getPrinter() const { return *getDefinition().page.getPrinter(); }

KTString Proxy::getPrinterName() const { return getPrinter().getName(); }
KTString Proxy::getDriverName() const { return getPrinter().getDriver(); }
KTString Proxy::getPortName() const { return getPrinter().getPort(); }

// The last step of each change of printer. The main report's page gets the printer, even if this
// proxy's document is a subreport.
KTCode Proxy::applyPrinter(std::shared_ptr<Printer> printer)
{
    if (!printer || !printer->isValid())
        return KTRStoreError(codes::invalidPrinter);
    getDefinition().getMainReport().page.setPrinter(std::move(printer));
    return success;
}

KTCode Proxy::selectPrinter(std::u16string_view driver, std::u16string_view name, std::u16string_view port)
{
    // The present settings go along to the new printer, so that choosing another one doesn't by
    // itself give up orientation or paper.
    const std::shared_ptr<Printer> printer = Printer::GetPrinter(driver, name, port, getPrinter().getSettings());
    // The check is made here as well because the error can then carry the name that was asked for.
    return printer && printer->isValid() ? applyPrinter(printer) : KTRStoreErrorAt(name, codes::invalidPrinter);
}

// Shows the page setup dialog and applies the choice. True means that the dialog ended without a
// choice and nothing was changed, false that the printer was applied.
KTResult<bool> Proxy::printerSetupEx(std::int32_t window)
{
    const auto parent = static_cast<plat::WindowNumber>(window);
    // 0 stands for no parent window; any other number must belong to an existing window.
    if (parent != 0 && !plat::userInterface().isWindow(parent))
        return KTRStoreError(codes::invalidParentWindow);

    const Printer& current = getPrinter();
    const TwipSize paper = current.getPageSize();
    plat::PageSetup setup {.paperWidth = paper.width, .paperHeight = paper.height, .canChangeMargins = false};
    // Without a printer the name stays empty. The same sign is read after the dialog: an empty
    // name gives the report no printer, but keeps the chosen settings.
    if (!current.isNoPrinter())
        setup.printer.name = current.getNames().device;
    if (current.getSettings())
        setup.printer.deviceMode = current.getSettings()->toBytes();
    if (!plat::userInterface().choosePageSetup(parent, setup))
        return true;

    const Printer::Settings settings = plat::DeviceMode::fromBytes(setup.printer.deviceMode);
    TRY(applyPrinter(setup.printer.name.empty() ? Printer::GetNoPrinter(settings)
                                                : Printer::GetPrinter({}, setup.printer.name, {}, settings)));
    return false;
}

// --- Its settings

KTCode Proxy::applyPrinterSettings(const plat::DeviceMode& settings)
{
    const Printer& current = getPrinter();
    if (current.getSettings() == settings)
        return success; // Equal settings don't count as the choice of a printer.
    // Looks up the same printer again with the new settings. A report without a printer remains so
    // and just takes the settings.
    return applyPrinter(current.isNoPrinter()
            ? Printer::GetNoPrinter(settings)
            : Printer::GetPrinter(current.getDriver(), current.getName(), current.getPort(), settings));
}

const Proxy::PrinterRow Proxy::paperOrientation {
    &plat::DeviceMode::orientation, plat::modeField::orientation, vxLandscape};
// The last member is the highest value that setRow lets through. The rows below have none, which
// turns off the range check.
const Proxy::PrinterRow Proxy::paperSize {&plat::DeviceMode::paperSize, plat::modeField::paperSize, vxPaperUser};
const Proxy::PrinterRow Proxy::printerDuplex {&plat::DeviceMode::duplex, plat::modeField::duplex};
const Proxy::PrinterRow Proxy::paperSource {&plat::DeviceMode::source, plat::modeField::source};

std::int16_t Proxy::getRow(const PrinterRow& row) const
{
    // Without settings the host gets the value of a default DeviceMode, not a failure.
    return getPrinter().getSettings().value_or(plat::DeviceMode()).*row.value;
}

KTCode Proxy::setRow(const PrinterRow& row, const VCOMValue& value)
{
    // The caller must have converted the value to an integer, since std::get throws on any other
    // alternative.
    const std::int64_t number = std::get<std::int64_t>(value);
    if (row.highest && (number < 0 || number > *row.highest))
        return refusals::invalidArgument;
    plat::DeviceMode settings = getPrinter().getSettings().value_or(plat::DeviceMode {.fields = row.field});
    settings.*row.value = static_cast<std::int16_t>(number);
    return applyPrinterSettings(settings);
}

KTCode Proxy::setUserPaperSize(std::int16_t length, std::int16_t width)
{
    if (length <= 0 || width <= 0)
        return refusals::invalidArgument;
    plat::DeviceMode settings = getPrinter().getSettings().value_or(plat::DeviceMode());
    // The flags mark which members of the settings count. Length and width go with the size
    // vxPaperUser, so all three are flagged together, and flags set earlier are kept.
    settings.fields |= plat::modeField::paperSize | plat::modeField::paperLength | plat::modeField::paperWidth;
    settings.paperSize = vxPaperUser;
    settings.paperLength = length;
    settings.paperWidth = width;
    return applyPrinterSettings(settings);
}

// --- Margins

const Proxy::MarginRow Proxy::leftMargin {&PageMargins::left, &TwipSize::width};
// The third member is the opposite margin, whose width setRow takes off the room that is left.
const Proxy::MarginRow Proxy::rightMargin {&PageMargins::right, &TwipSize::width, &PageMargins::left};
const Proxy::MarginRow Proxy::topMargin {&PageMargins::top, &TwipSize::height};
const Proxy::MarginRow Proxy::bottomMargin {&PageMargins::bottom, &TwipSize::height, &PageMargins::top};

Twips Proxy::getRow(const MarginRow& row) const { return getDefinition().page.getMargins().*row.margin; }

KTCode Proxy::setRow(const MarginRow& row, const VCOMValue& value)
{
    constexpr Twips smallestPrintedExtent = 180;
    RDReportDefinition& definition = getDefinition();
    // Works on a copy, so a refused value leaves the margins as they were.
    PageMargins margins = definition.page.getMargins();
    const auto given = static_cast<Twips>(std::get<std::int64_t>(value));
    // notSet asks for the printer's own margin, which then has to pass the same check as a given
    // one.
    const Twips margin = given == notSet ? definition.page.getPrinterMargins().*row.margin : given;

    // On a page smaller than the extent that must stay printable, the room is 0 and not negative.
    const std::int64_t room = std::max(definition.page.getSize().*row.pageExtent - smallestPrintedExtent, 0);
    // On a page 12240 twips wide the room is 12240 - 180 = 12060. With a left margin of 1440, the
    // right one may be at most 10620.
    if (margin < 0 || margin > room - (row.opposite ? margins.*row.opposite : 0))
        return refusals::invalidArgument;
    margins.*row.margin = margin;
    definition.page.setMargins(margins);
    return success;
}

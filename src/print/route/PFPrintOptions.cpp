/*
 * Translates print options and a printer into the platform's print dialog, and its answer back
 * into them. describe and findPrinter are the two directions for the printer, which travels as a
 * name and the bytes of its settings. A cancelled dialog leaves options and printer as they were.
 */
#include "print/route/PFPrintOptions.h"

#include "ktlib/pictures/Printer.h"

static plat::PrinterChoice describe(const Printer& printer, std::uint32_t copies)
{
    plat::PrinterChoice choice {.name = printer.isNoPrinter() ? u"" : printer.getName().string()};
    if (Printer::Settings settings = printer.getSettings()) {
        // The field is signed and 16 bits wide: 40000 copies become 32767, where a bare cast would
        // give -25536.
        settings->copies = static_cast<std::int16_t>(std::min<std::uint32_t>(copies, INT16_MAX));
        choice.deviceMode = settings->toBytes();
    }
    return choice;
}

static std::shared_ptr<Printer> findPrinter(const plat::PrinterChoice& choice)
{
    const Printer::Settings settings = plat::DeviceMode::fromBytes(choice.deviceMode);
    if (choice.name.empty())
        return Printer::GetNoPrinter(settings);
    std::optional<plat::PrinterNames> names = plat::findPrinter(choice.name);
    // Null for a name that isn't found; showPrintDialog then keeps the printer it had.
    return names ? Printer::GetPrinter(names->driver, names->device, names->port, settings) : nullptr;
}

PFPrintDialogResult showPrintDialog(
    plat::WindowNumber parent, PFPrintOptions& options, std::shared_ptr<Printer>& printer)
{
    const plat::PageRange allPages {1, PFPrintOptions::toLastPage};
    plat::PrintChoice choice {.printer = describe(*printer, options.copies),
        .copies = static_cast<std::uint16_t>(std::min<std::uint32_t>(options.copies, UINT16_MAX)),
        .collate = options.collate};
    // Only a first range other than all pages is passed on. options.ranges must not be empty, as
    // front() needs an element.
    if (options.ranges.front().first != allPages.first || options.ranges.front().last != allPages.last)
        choice.pages = options.ranges;
    if (!plat::userInterface().choosePrint(parent, choice))
        return PFPrintDialogResult::cancelled;

    options.ranges = choice.pages.empty() ? std::vector {allPages} : choice.pages;
    options.copies = choice.copies;
    options.collate = choice.collate;
    if (std::shared_ptr<Printer> chosen = findPrinter(choice.printer))
        printer = std::move(chosen);
    // The larger count wins: 1 from the dialog and 3 from the printer's settings give 3.
    if (const Printer::Settings& settings = printer->getSettings()) {
        options.copies = std::max<std::int32_t>(choice.copies, settings->copies);
        if (settings->fields & plat::modeField::collate)
            options.collate = settings->collate == 1;
    }
    return choice.applyOnly ? PFPrintDialogResult::applyOnly : PFPrintDialogResult::print;
}

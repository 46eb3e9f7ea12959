#pragma once

#include "platform/drawing/Pages.h"
#include "platform/drawing/Surface.h"
#include "platform/printing/DeviceMode.h"
#include "platform/printing/PrintQueues.h"

namespace plat {

// The driver's name of every printer. It is stored and shown, but never compared.
inline constexpr std::u16string_view printerDriver = u"cups";

std::vector<PrinterNames> getPrinters();
std::optional<PrinterNames> getDefaultPrinter();
std::optional<PrinterNames> findPrinter(std::u16string_view device); // without regard to case

// Returns the printer's default settings. Without a device the sheet is the usual one of the user's country.
DeviceMode getDefaultMode(std::u16string_view device);

// Returns the margins with the orientation applied, or nothing when the printer doesn't report them.
std::optional<SheetMargins> getPrinterMargins(std::u16string_view device, const DeviceMode&);
std::int32_t getMostCopies(std::u16string_view device); // at least 1

// Describes the page at `pageUnitsPerInch`, whatever the printer's resolution. The origin is the printable area's
// corner.
SurfaceInfo describePage(const DeviceMode&, const SheetMargins&);

// Creates a document of such pages. Without a device it can only be written to a file.
std::unique_ptr<Pages> createPages(std::u16string_view device, const DeviceMode&);

} // namespace plat

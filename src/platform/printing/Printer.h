#pragma once

#include "platform/drawing/Pages.h"
#include "platform/drawing/Surface.h"
#include "platform/printing/DeviceMode.h"
#include "platform/printing/PrintQueues.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

namespace plat {

// The driver's name of every printer. It is stored and shown, but never compared.
inline constexpr std::u16string_view printerDriver = u"cups";

std::vector<PrinterNames> getPrinters();
std::optional<PrinterNames> getDefaultPrinter();
std::optional<PrinterNames> findPrinter(std::u16string_view device); // without regard to case

// What the printer does when nobody asks for anything else. Without a device: a sheet that is usual in the user's
// country.
DeviceMode getDefaultMode(std::u16string_view device);

// On the sheet as it is read, landscape or not. Nothing when the printer can't tell.
std::optional<SheetMargins> getPrinterMargins(std::u16string_view device, const DeviceMode&);
std::int32_t getMostCopies(std::u16string_view device); // at least 1

// The page at 600 units an inch, whatever the printer can do. Its origin is the corner of the printable area.
SurfaceInfo describePage(const DeviceMode&, const SheetMargins&);

// A document of such pages. Without a device it can only go to a file.
std::unique_ptr<Pages> createPages(std::u16string_view device, const DeviceMode&);

} // namespace plat

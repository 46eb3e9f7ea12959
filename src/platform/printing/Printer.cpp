#include "platform/printing/Printer.h"

#include "platform/drawing/PaperSize.h"
#include "platform/files/Text.h"
#include "platform/locale/Locale.h"

namespace plat {

static PrinterNames namesOf(const PrintQueue& queue)
{
    return {std::u16string(printerDriver), queue.name, queue.address, queue.isDefault};
}

static std::optional<PrintQueue> findQueue(std::u16string_view device)
{
    std::vector<PrintQueue> queues = getPrintQueues()->getQueues();
    auto found =
        std::ranges::find_if(queues, [&](const PrintQueue& queue) { return equalsIgnoreCase(queue.name, device); });
    if (device.empty() || found == queues.end())
        return std::nullopt;
    return std::move(*found);
}

std::vector<PrinterNames> getPrinters()
{
    std::vector<PrinterNames> printers;
    for (const PrintQueue& queue : getPrintQueues()->getQueues())
        printers.push_back(namesOf(queue));
    return printers;
}

std::optional<PrinterNames> getDefaultPrinter()
{
    std::vector<PrinterNames> printers = getPrinters();
    auto found = std::ranges::find(printers, true, &PrinterNames::isDefault);
    if (found == printers.end())
        return std::nullopt;
    return std::move(*found);
}

std::optional<PrinterNames> findPrinter(std::u16string_view device)
{
    if (std::optional<PrintQueue> queue = findQueue(device))
        return namesOf(*queue);
    return std::nullopt;
}

DeviceMode getDefaultMode(std::u16string_view device)
{
    std::optional<Size> sheet;
    if (!device.empty())
        sheet = getPrintQueues()->getDefaultSheet(device);
    if (!sheet) {
        const bool isMetric = getLocaleItem(userDefaultLocale, LocaleItem::measure) != u"1";
        sheet = findPaperSize(isMetric ? a4Paper : letterPaper);
    }
    DeviceMode mode {.fields = modeField::orientation | modeField::paperSize | modeField::copies,
        .orientation = DeviceMode::portrait,
        .paperSize = findPaperNumber(*sheet),
        .copies = 1};
    if (mode.paperSize == userPaper) {
        auto toTenths = [](std::int32_t twips) { return static_cast<std::int16_t>(mulDiv(twips, 254, 1440)); };
        mode.fields |= modeField::paperLength | modeField::paperWidth;
        mode.paperLength = toTenths(sheet->height);
        mode.paperWidth = toTenths(sheet->width);
    }
    std::ranges::copy(device.substr(0, mode.deviceName.size()), mode.deviceName.begin());
    return mode;
}

std::optional<SheetMargins> getPrinterMargins(std::u16string_view device, const DeviceMode& mode)
{
    std::optional<SheetMargins> margins = getPrintQueues()->getMargins(device, mode.getSheetSize());
    // A landscape page is turned a quarter to the left on its sheet.
    if (margins && mode.isLandscape())
        return SheetMargins {margins->bottom, margins->left, margins->top, margins->right};
    return margins;
}

std::int32_t getMostCopies(std::u16string_view device)
{
    std::optional<PrintQueue> queue = findQueue(device);
    return queue ? std::max(queue->mostCopies, 1) : 1;
}

SurfaceInfo describePage(const DeviceMode& mode, const SheetMargins& margins)
{
    auto toUnits = [](std::int32_t twips) { return mulDiv(twips, pageUnitsPerInch, 1440); };
    const Size page = mode.getPageSize();
    return {.horizontalDpi = pageUnitsPerInch,
        .verticalDpi = pageUnitsPerInch,
        .size = {toUnits(page.width - margins.left - margins.right),
            toUnits(page.height - margins.top - margins.bottom)},
        .physicalSize = {toUnits(page.width), toUnits(page.height)},
        .printableOffset = {toUnits(margins.left), toUnits(margins.top)},
        .isPrinter = true};
}

} // namespace plat

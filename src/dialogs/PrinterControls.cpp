/*
 * Builds the printer, paper and orientation controls that several dialogs share. Their handlers
 * write each selection straight into the caller's DeviceMode and set the matching bit in fields,
 * which marks that member as in use. The handlers hold the mode by reference, so it must live as
 * long as the controls. The printer list is different: it only preselects an entry, and the caller
 * reads the selection.
 */
#include "dialogs/PrinterControls.h"

#include "interfaces/Enumerations.h"
#include "platform/drawing/PaperSize.h"
#include "platform/files/Text.h"
#include "platform/printing/Printer.h"

// Stored bytes that don't form a mode are replaced by the named printer's defaults.
plat::DeviceMode getModeOf(const plat::PrinterChoice& choice)
{
    std::optional<plat::DeviceMode> mode = plat::DeviceMode::fromBytes(choice.deviceMode);
    return mode ? *mode : plat::getDefaultMode(choice.name);
}

KTControl& addPrinterList(KTControl& form, std::u16string_view name)
{
    KTControl& list = form.add({.kind = KTControl::Kind::dropDownList, .label = dialogText(codes::dialogPrinterName)});
    bool isFound = false;
    for (const plat::PrinterNames& printer : plat::getPrinters()) {
        const bool isNamed = KTString(printer.device).equalsNoCase(name);
        // The named printer wins, then the default one, then the first. With A, B (default) and C,
        // an unknown name selects 0 and then moves to 1; the name "c" ends at 2. Once the name is
        // found, a later default no longer takes over.
        if (isNamed || (!isFound && (printer.isDefault || list.items.empty())))
            list.selection = static_cast<int>(list.items.size());
        isFound = isFound || isNamed;
        list.items.push_back(printer.device);
    }
    return list;
}

static void addPaperSizes(KTControl& form, plat::DeviceMode& mode)
{
    KTControl& list = form.add({.kind = KTControl::Kind::dropDownList,
        .label = dialogText(codes::dialogPaperSize),
        .items = plat::splitAt(dialogText(codes::dialogPaperNames), u';')}); // from number 1 on
    const int standardCount = static_cast<int>(list.items.size());
    const plat::Size sheet = mode.getSheetSize();
    // The mode's paper number is used only if its dimensions match the actual sheet; otherwise the
    // number is looked up by the dimensions.
    const int number = plat::findPaperSize(mode.paperSize) == sheet ? mode.paperSize : plat::findPaperNumber(sheet);
    // Item n is paper number n + 1. Numbers beyond the named sizes fall on the index after them:
    // with 40 names, number 50 gives index 40, where the user-defined entry is then added.
    list.selection = std::min(number - 1, standardCount);
    if (list.selection == standardCount)
        list.items.push_back(dialogText(codes::dialogUserPaper));

    // given is a copy of the mode from before any selection, so returning to the user-defined
    // entry restores its number, length and width. A standard size clears the length and width
    // along with their bits, as these would otherwise override the paper number.
    list.on(KTControl::Event::selected, [&list, &mode, standardCount, given = mode] {
        constexpr std::uint32_t lengths = plat::modeField::paperLength | plat::modeField::paperWidth;
        const bool isStandard = list.selection < standardCount;
        mode.paperSize = isStandard ? static_cast<std::int16_t>(list.selection + 1) : given.paperSize;
        mode.paperLength = isStandard ? 0 : given.paperLength;
        mode.paperWidth = isStandard ? 0 : given.paperWidth;
        mode.fields = (mode.fields & ~lengths) | plat::modeField::paperSize | (isStandard ? 0 : given.fields & lengths);
    });
}

static void addPaperSources(KTControl& form, plat::DeviceMode& mode)
{
    // In the order of their names.
    static constexpr VXPaperSource sources[] = {vxPRBinAuto, vxPRBinUpper, vxPRBinLower, vxPRBinMiddle, vxPRBinManual,
        vxPRBinEnvFeed, vxPRBinEnvManual, vxPRBinTractor, vxPRBinLargeCapacity, vxPRBinCassette};
    KTControl& list = form.add({.kind = KTControl::Kind::dropDownList,
        .label = dialogText(codes::dialogPaperSource),
        .items = plat::splitAt(dialogText(codes::dialogSourceNames), u';')});
    // Forces one item per source, so that a selected index is valid in sources even if the text
    // has more or fewer names.
    list.items.resize(std::size(sources));
    const VXPaperSource* found = std::ranges::find(sources, mode.source);
    // An unlisted source is shown as the first entry, but the mode keeps its value until the user
    // selects something.
    list.selection = found == std::end(sources) ? 0 : static_cast<int>(found - sources);
    list.on(KTControl::Event::selected, [&list, &mode] {
        mode.source = static_cast<std::int16_t>(sources[list.selection]);
        mode.fields |= plat::modeField::source;
    });
}

void addPaperControls(KTControl& container, plat::DeviceMode& mode)
{
    KTControl& row = container.add(KTControl::Kind::row);
    KTControl& paper = row.add(KTControl::Kind::group, dialogText(codes::dialogPaper));
    addPaperSizes(paper, mode);
    addPaperSources(paper, mode);

    KTControl& group = row.add(KTControl::Kind::group, dialogText(codes::dialogOrientation));
    for (const std::int16_t orientation : {plat::DeviceMode::portrait, plat::DeviceMode::landscape}) {
        const bool isLandscape = orientation == plat::DeviceMode::landscape;
        KTControl& button = group.add({.kind = KTControl::Kind::radioButton,
            .text = dialogText(isLandscape ? codes::dialogLandscape : codes::dialogPortrait),
            .isChecked = isLandscape == mode.isLandscape()});
        // orientation is captured by value because the loop variable ends with each pass.
        button.on(KTControl::Event::clicked, [&mode, orientation] {
            mode.orientation = orientation;
            mode.fields |= plat::modeField::orientation;
        });
    }
}

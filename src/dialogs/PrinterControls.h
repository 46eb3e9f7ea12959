#pragma once

#include "dialogs/ModalDialog.h"
#include "platform/printing/DeviceMode.h"

// Returns the settings of a choice, or the defaults of its printer when it has none.
plat::DeviceMode getModeOf(const plat::PrinterChoice&);

// Adds a list of the installed printers, in which `name` is selected, or else the default printer.
KTControl& addPrinterList(KTControl& form, std::u16string_view name);

// Adds the groups for paper and orientation. They edit the mode, which must outlive them.
void addPaperControls(KTControl& container, plat::DeviceMode&);

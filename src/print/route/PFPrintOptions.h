#pragma once

#include "ktlib/base/KTString.h"
#include "platform/system/UserInterface.h"

class Printer;

// What is printed, and how often.
struct PFPrintOptions {
    static constexpr std::uint32_t toLastPage = UINT32_MAX;

    std::vector<plat::PageRange> ranges {{1, toLastPage}};
    std::uint32_t copies = 1;
    bool collate = true;
    KTString printFile; // receives the document in place of the printer
};

// Lets the user change the options and choose a printer, starting from the given ones.
enum class PFPrintDialogResult { print, applyOnly, cancelled };
PFPrintDialogResult showPrintDialog(plat::WindowNumber parent, PFPrintOptions&, std::shared_ptr<Printer>&);

#pragma once

#include "print/route/PFFormattingRoute.h"
#include "print/route/PFPrintOptions.h"

class DSPrintProgressStatusSink;

// Prints a run on the report's printer, or into a print file.
class PFPrinterRoute final : public PFFormattingRoute {
public:
    PFPrinterRoute(DSDataSourceBase&, DSReportParameters&);
    ~PFPrinterRoute() override;

    KTCode print(const PFPrintOptions&, plat::WindowNumber parent); // fails with userCancelled when it is cancelled

private:
    // How often the engine itself repeats the whole report, and each page, within one print document.
    struct Repeats {
        std::uint32_t report = 1;
        std::uint32_t page = 1;
    };

    KTCode printDocument(KTPort&, const PFPrintOptions&, Repeats);
    KTCode printRanges(KTPort&, const PFPrintOptions&, std::uint32_t pageRepeats);
    KTCode printPage(KTPort&, const PFFormattedPage&);
    const Printer& getPrinter() const;

    KTRef<DSPrintProgressStatusSink> m_printSink;
};

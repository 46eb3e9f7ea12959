#pragma once

#include "ktlib/base/Geometry.h"
#include "ktlib/drawing/PageMargins.h"
#include "reportdef/containers/Forward.h"

class Printer;

// The printer, the paper and the margins of a report. A subreport uses the printer of its main report.
class RDReportPage {
public:
    explicit RDReportPage(RDReportDefinition& report)
        : m_report(report)
    {
    }

    const std::shared_ptr<Printer>& getPrinter() const; // never null
    // With `forJob`, the report is still saved with the printer that it had before.
    enum class PrinterUse : bool { forJob, permanent };
    void setPrinter(std::shared_ptr<Printer>, PrinterUse = PrinterUse::permanent);
    // A report without a printer borrows the default one for a job. Then it is as it was, unless the host has chosen
    // one.
    void useDefaultPrinterIfNone();
    void giveBackPrinter();
    void replaceMissingPrinter();
    TwipSize getSize() const;
    PageMargins getMargins() const; // those in force; all four are set
    const PageMargins& getStoredMargins() const { return m_margins; } // notSet defers to the printer
    void setMargins(const PageMargins&);
    PageMargins getPrinterMargins() const;
    // Returns margins that keep the size of the printed area on another paper, or nothing for an invalid printer.
    static std::optional<PageMargins> computeMarginsForPrinter(
        const Printer& from, const Printer& to, const PageMargins&);

    // --- For creating, loading and storing a report
    void initPrinter(std::shared_ptr<Printer>); // null keeps the present one
    void initMargins(const PageMargins& margins) { m_margins = margins; }
    Printer* getPrinterToStore() const; // null in a subreport

private:
    RDReportDefinition& m_report;
    PageMargins m_margins;
    // Only a main report has these.
    std::shared_ptr<Printer> m_printer;
    std::shared_ptr<Printer> m_storedPrinter; // saved instead while another one is selected for a job
    std::optional<PageMargins> m_marginsBeforeLoan; // set while the printer is borrowed
};

#pragma once

#include "print/format/PFInfo.h"
#include "print/format/encapsulation/PFEncapsulationProperties.h"
#include "print/route/PFReportRoute.h"

class KTPort;
struct PFPageViewContext;
struct PageSections;

PFPageOptions toPageOptions(const PFEncapsulationProperties&);

// A route that makes formatted pages on demand.
class PFFormattingRoute : public PFReportRoute {
public:
    using PFReportRoute::PFReportRoute;

    PFPageOptions pageOptions;

    // A number beyond the end is lowered to that of the last page. The result is null when the run was cancelled.
    KTResult<PFPagePtr> getPage(std::uint32_t& pageNumber);
    // A cancelled count gives the pages so far, and fails if there are none.
    KTResult<std::uint32_t> countPages();
    KTResult<std::uint32_t> countPagesBeforeCancel(); // 0 while the records are read
    // Counts the pages if the report shows their number, so that even the first page has it. Calls a function for each.
    KTCode countPagesIfNeeded(const std::function<void()>& onPage = {});

    // Returns a horizontal page, counted from 1, in the page format. Beyond the end, and when the host stopped a report
    // without records, that is an empty last page.
    KTResult<std::vector<std::byte>> renderPage(std::uint32_t pageNumber, std::uint32_t horizontalPage,
        const PFEncapsulationProperties&, const PFPageViewContext* = nullptr, PageSections* = nullptr);
    bool isStoppedByHost = false; // so that this was the last page

    // Draws one of the sheets over which a wide page is spread, counted from 0, inside the report's margins. The port's
    // origin lies at that offset from the corner of the paper.
    void drawSheet(KTPort&, const PFFormattedPage&, std::uint32_t sheet, TwipPoint portOrigin) const;

protected:
    std::uint32_t getRecordsPrinted() const override;
    KTResult<PFInfo*> obtainInfo();
};

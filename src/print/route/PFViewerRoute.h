#pragma once

#include "print/format/PFFormattedPage.h"
#include "print/route/PFFormattingRoute.h"
#include "print/route/PFViewRequest.h"

// The route of one request of a viewer. Pages are formatted or counted only as far as the answer needs. All operations
// fail with userCancelled when the run is cancelled, and the searches return nothing when there is no match.
class PFViewerRoute final : public PFFormattingRoute {
public:
    using PFFormattingRoute::PFFormattingRoute;

    // --- Pages
    KTResult<std::uint32_t> ensurePage(std::uint32_t pageNumber); // returns the last page's number if that is lower
    KTResult<std::uint32_t> getLastPageNumber();
    KTResult<bool> isMissingTotalPageCount(std::uint32_t pageNumber, const PFEncapsulationProperties&);

    // --- Points of a page
    // Returns the view that opens at the point of a page in the given view: that of a group or of a subreport.
    KTResult<PFPageViewContext> drillOnGraph(const PFPageViewContext&, std::uint32_t pageNumber, TwipPoint);
    KTResult<std::unique_ptr<DSDataSourceRef>> hitTestSubreport(std::uint32_t pageNumber, TwipPoint);

    // --- Searches (PFViewerRouteSearches.cpp)
    using Place = PFPagePlace;
    using Direction = PFFormattedPage::Direction;
    KTResult<std::optional<std::uint32_t>> findPageOfGroup(const DSGroupPath&);
    // Returns the values that variables and running totals have where the group begins. It is null for a report without
    // them, and for a group that is on no page.
    KTResult<PFPageStartInfoList::Start> findStartOfGroup(const DSGroupPath&);
    // Ignores the letters' case. A negative section means the first one in that direction.
    KTResult<std::optional<Place>> findText(std::u16string_view, Place from, Direction);
    // Finds the next section that shows a field of the formula, in a record for which the formula holds.
    KTResult<std::optional<Place>> findRecordByFormula(RDFormulaFieldDefinition&, Place from);

private:
    using Start = PFPageStartInfoList::Start;

    KTResult<PFPagePtr> requirePage(std::uint32_t& pageNumber);
    KTResult<PFPagePtr> getPageToHit(std::uint32_t pageNumber, TwipPoint);
    KTResult<Start> getNextStart(const Start&); // null after the last page
    KTResult<std::optional<PFGroupPlace>> findGroup(const DSGroupPath&); // nothing if it doesn't exist or is left out
    KTResult<Start> findPageOf(PFGroupPlace);
    KTResult<std::uint32_t> checkNeighbours(std::uint32_t pageNumber, PFGroupPlace);
    KTResult<std::vector<std::uint32_t>> findRecordsOfPage(RDFormulaFieldDefinition&, const Start&, const Start& next);
};

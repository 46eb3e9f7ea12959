/*
 * Answers a viewer's questions about pages and about what lies under a point of a page.
 * requirePage turns getPage's null into userCancelled, and getPageToHit adds the checks of the
 * point. drillOnGraph yields the context of a new view, for a group or a subreport, and
 * hitTestSubreport finds a subreport by its page and point. Several methods set pageOptions, which
 * then stays so for later calls.
 */
#include "print/route/PFViewerRoute.h"

#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "messages/output.h"
#include "print/datasource/DSErrors.h"
#include "print/datasource/manager/DSDataSourceRef.h"
#include "print/format/encapsulation/PFPageWriter.h"
#include "print/format/objects/PFFormattedAnalysisObject.h"
#include "print/format/objects/PFFormattedSubReportObject.h"

#include <ranges>

// --- Pages

KTResult<PFPagePtr> PFViewerRoute::requirePage(std::uint32_t& pageNumber)
{
    PFPagePtr page = TRY(getPage(pageNumber));
    if (!page)
        return codes::userCancelled;
    return page;
}

KTResult<std::uint32_t> PFViewerRoute::ensurePage(std::uint32_t pageNumber)
{
    pageOptions.wantPlaceholders = true;
    // A number below the last known page is returned without formatting. From that page on,
    // formatting decides: 9 comes back as 7 if there are only 7 pages.
    if (pageNumber == 0 || pageNumber >= TRY(obtainInfo())->getLastPageNumber())
        TRY(requirePage(pageNumber));
    return pageNumber;
}

KTResult<std::uint32_t> PFViewerRoute::getLastPageNumber()
{
    if (const PFInfo& info = *TRY(obtainInfo()); info.isLastPageKnown())
        return info.getLastPageNumber();
    return countPages();
}

KTResult<bool> PFViewerRoute::isMissingTotalPageCount(
    std::uint32_t pageNumber, const PFEncapsulationProperties& properties)
{
    pageOptions = toPageOptions(properties);
    return TRY(requirePage(pageNumber))->isTotalPageCountMissing;
}

// --- Points of a page

KTResult<PFPagePtr> PFViewerRoute::getPageToHit(std::uint32_t pageNumber, TwipPoint point)
{
    pageOptions.wantPlaceholders = true;
    std::uint32_t reached = pageNumber;
    PFPagePtr page = TRY_AS(codes::pageNotAvailable, requirePage(reached));
    // A lowered number means that the wanted page doesn't exist, so the point must not be looked
    // up on the last page in its place.
    if (reached != pageNumber || point.x < 0 || point.y < 0)
        return KTRStoreError(codes::drillFailed, KTRStoreError(codes::invalidPoint));
    return page;
}

static KTCode storeNothingToDrill()
{
    return KTRStoreError(codes::drillFailed, KTRStoreError(codes::nothingToDrill, KTRStoreError(codes::invalidPoint)));
}

KTResult<PFPageViewContext> PFViewerRoute::drillOnGraph(
    const PFPageViewContext& source, std::uint32_t pageNumber, TwipPoint point)
{
    const PFPagePtr page = TRY(getPageToHit(pageNumber, point));
    const auto [section, object] = page->findObjectAt(point);
    if (!object || !object->hasDrillDownGroup(*section))
        return storeNothingToDrill();

    // A group of a subreport is reached through the same point of the main report as the subreport itself.
    PFPageViewContext target = source;
    if (!source.isSubreportView()) {
        target.containingGroupPath = source.groupPath;
        target.containingGroupName = source.groupName;
    }
    // The copied group belongs to the source view. For a subreport the path stays empty, which
    // gives drillDownLevel 1.
    target.groupPath = {};
    target.groupName = {};
    if (const PFSubreportLink* link = PFSubreportLink::of(*object)) {
        target.reportName = link->getBookmarkName();
        target.containingPageNumber = static_cast<std::int32_t>(pageNumber);
        // The centre stands for the subreport, whatever point was hit: a section at y 1000 with an
        // object at top 200 and height 800 gives a yOffset of 1600.
        target.xOffset = section->x + object->left + object->width / 2;
        target.yOffset = section->y + object->top + object->height / 2;
    } else if (const auto* chart = PFFormattedAnalysisObject::of(*object); chart || section->isGroupSection()) {
        // A chart picks the group by the point, given relative to its section; other objects take
        // the group at their section's level.
        const std::optional<DSGroupNodeRef> group =
            TRY(chart ? chart->getDrillDownGroup(*section, {point.x - section->x, point.y - section->y})
                      : findGroupOfSection(*section, section->getInfo().level));
        if (!group)
            return storeNothingToDrill();
        const DSGroupPath path = m_source->getGroupPath(*group);
        target.groupPath.assign(path.getNumbers().begin(), path.getNumbers().end());
        target.groupName = TRY(group->getGroupName());
    }
    // A path of two groups gives level 3.
    target.drillDownLevel = static_cast<std::int32_t>(target.groupPath.size()) + 1;
    return target;
}

// Other objects don't count, since one of them may cover the centre by which a view names its subreport.
KTResult<std::unique_ptr<DSDataSourceRef>> PFViewerRoute::hitTestSubreport(std::uint32_t pageNumber, TwipPoint point)
{
    const PFPagePtr page = TRY(getPageToHit(pageNumber, point));
    // Goes from last to first, so where two subreports overlap the later one is taken.
    for (const auto& section : std::views::reverse(page->getSections())) {
        for (const PFObjectPtr& object : std::views::reverse(section->getObjects())) {
            const PFSubreportLink* link = PFSubreportLink::of(*object);
            if (link && object->isVisible() && object->getBorderRect().offsetBy(section->x, section->y).contains(point))
                return link->createDataSourceRef(*section);
        }
    }
    return storeNothingToDrill();
}

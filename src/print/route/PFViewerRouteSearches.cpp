/*
 * Answers a viewer's searches for a group, a text or a record by walking over the pages of a
 * report. The walk goes from one page start to the next: getNextStart looks it up in the shared
 * PFInfo and formats a page only if the start isn't there yet. A group is first turned into a
 * record number and a level, which findPageOf compares with the page starts; checkNeighbours then
 * corrects the page by what is shown on it and beside it. The text search needs each page that it
 * passes, while the formula search tests records first and asks for a page only when one holds.
 */
#include "messages/ktlib.h"
#include "print/datasource/context/DSDataContext.h"
#include "print/format/PFPageBuilder.h"
#include "print/format/PFPageFormatter.h"
#include "print/route/PFViewerRoute.h"
#include "print/status/DSStatusSink.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/reportobj/sections/RDSection.h"

using Place = PFViewerRoute::Place;

// findPageStart may return the start of an earlier page than asked for, so the number is compared
// both before and after the formatting. The second lookup relies on advancePage having entered
// what it found in the same info.
KTResult<PFViewerRoute::Start> PFViewerRoute::getNextStart(const Start& start)
{
    PFInfo& info = *TRY(obtainInfo());
    const std::uint32_t wanted = start->pageNumber + 1;
    if (!start->isFinal && info.findPageStart(wanted)->pageNumber != wanted) {
        PFPageFormatter formatter(info, pageOptions);
        formatter.statusSink = getStatusSink();
        TRY(formatter.advancePage(start));
    }
    if (pollForCancel())
        return codes::userCancelled;
    const Start next = info.findPageStart(wanted);
    return next->pageNumber == wanted ? next : Start();
}

// --- Groups

KTResult<std::optional<PFGroupPlace>> PFViewerRoute::findGroup(const DSGroupPath& path)
{
    const std::optional<DSGroupNodeRef> group = TRY(m_source->getGroupIteratorForPath(path));
    if (!group || !TRY(m_source->isGroupShown(*group)))
        return std::nullopt;
    const std::uint32_t offset = m_source->getFirstRecordNumber();
    // The place counts records from the first one of the source: with an offset of 100, a group at
    // 130 gets 30. The maximum gives 0 to a group that starts before the offset, where the
    // unsigned subtraction would wrap around.
    return std::optional<PFGroupPlace>({std::max(group->getFirstRecordNumber(), offset) - offset, group->getLevel()});
}

KTResult<std::optional<std::uint32_t>> PFViewerRoute::findPageOfGroup(const DSGroupPath& path)
{
    const std::optional<PFGroupPlace> group = TRY(findGroup(path));
    if (!group)
        return std::nullopt;
    const std::uint32_t pageNumber = TRY(findPageOf(*group))->pageNumber;
    return std::optional(TRY(checkNeighbours(pageNumber, *group)));
}

KTResult<PFViewerRoute::Start> PFViewerRoute::findStartOfGroup(const DSGroupPath& path)
{
    // Running totals are looked for first, since finding them spares the data context that
    // usesFormulaVariables needs. If the report has neither, the answer is null before any page is
    // looked for.
    const bool hasRunningTotals =
        !m_source->getDefinitionInterface().getFieldManagerInterface().getFields(RDFieldKind::runningTotal).empty();
    const std::optional<PFGroupPlace> group = TRY(findGroup(path));
    if (!group || !(hasRunningTotals || TRY(usesFormulaVariables(*DSDataContext::create(*m_source.get())))))
        return Start();
    const Start page = TRY(findPageOf(*group));
    PFPageFormatter formatter(*TRY(obtainInfo()), pageOptions);
    formatter.statusSink = getStatusSink();
    return TRY(formatter.findGroupStart(page, *group));
}

// Returns whether the group has begun before the page does.
static bool beginsBefore(const PFPageStartInfo& start, PFGroupPlace group)
{
    if (start.getRecordNumber() != group.recordNumber)
        return start.getRecordNumber() > group.recordNumber;
    // Both begin in the same record, so the section at which the page resumes decides. At the
    // report header no group has begun yet, and any area other than a group header counts as
    // behind the group.
    const RDAreaId area = start.resumeSection->getSectionId().area;
    if (area.isHeader && area.kind == RDAreaPairKind::report)
        return false;
    if (!area.isHeader || area.kind != RDAreaPairKind::group)
        return true;
    // Area index 0 stands for level 1. For a group of level 2, a page that resumes at index 2
    // starts behind the group's beginning, and one that resumes at index 0 doesn't. At index 1 it
    // does only if the header is already under way.
    const std::size_t resumedLevel = area.index + 1U;
    return resumedLevel > group.level
        || (resumedLevel == group.level && (start.isInsideSection() || start.areaOptions));
}

// Takes the last page start that isn't behind the group's beginning. One record can spread over
// several pages, so the start found for the record is only where the loop sets out.
KTResult<PFViewerRoute::Start> PFViewerRoute::findPageOf(PFGroupPlace group)
{
    pageOptions.wantPlaceholders = true;
    Start start = TRY(obtainInfo())->getPageStarts().findForRecord(group.recordNumber);
    while (Start next = TRY(getNextStart(start))) {
        if (beginsBefore(*next, group))
            break;
        start = std::move(next);
    }
    return start;
}

// The page starts tell where a group is formatted. If its header prints nothing, it may first be seen on another page.
KTResult<std::uint32_t> PFViewerRoute::checkNeighbours(std::uint32_t pageNumber, PFGroupPlace group)
{
    const std::uint32_t record = group.recordNumber;
    // requirePage may lower the number that it is given, so it gets the lambda's own copy.
    auto checkPage = [&](std::uint32_t number) -> KTResult<PFFormattedPage::RecordOnPage> {
        return TRY(requirePage(number))->checkRecordOnPage(record, group.level, PFFormattedPage::Details::count);
    };
    const PFInfo& info = *TRY(obtainInfo());
    // A lookup is enough, as findPageOf has already tried to reach the next page's start. The
    // group moves to that page only if it begins in the same record and this page shows neither
    // the group nor a later record.
    if (const Start next = info.findPageStart(pageNumber + 1);
        next->pageNumber > pageNumber && next->getRecordNumber() == record) {
        const PFFormattedPage::RecordOnPage found = TRY(checkPage(pageNumber));
        if (!found.isShown && !found.hasLaterRecord)
            return pageNumber + 1;
    }
    if (pageNumber > 1) {
        // The comparisons come first because checkPage needs the formatted page.
        const Start previous = info.findPageStart(pageNumber - 1);
        if (previous->pageNumber == pageNumber - 1 && previous->generationValue > record
            && TRY(checkPage(pageNumber - 1)).isShown)
            return pageNumber - 1;
    }
    return pageNumber;
}

// --- Texts

KTResult<std::optional<Place>> PFViewerRoute::findText(std::u16string_view text, Place from, Direction direction)
{
    constexpr bool wholeWord = false;
    if (DSStatusSink* sink = getStatusSink())
        sink->showSearchingReport();
    const bool isForward = direction == Direction::forward;
    pageOptions.wantPlaceholders = true;
    for (Place place = from;; place = {isForward ? place.pageNumber + 1 : place.pageNumber - 1, -1}) {
        const std::uint32_t wanted = place.pageNumber;
        const PFPagePtr page = TRY(requirePage(place.pageNumber));
        // requirePage lowers the number to that of the last page. In a report of 5 pages, a
        // forward search from page 8 gets page 5 and ends here, while a backward one goes on from
        // page 5.
        if (isForward && place.pageNumber < wanted)
            return std::nullopt;
        const auto lastSection = static_cast<std::int32_t>(page->getSections().size()) - 1;
        // Forward, the -1 that the loop sets becomes section 0. Backward, a section past the end
        // becomes the last one: 9 turns into 3 on a page with 4 sections.
        PFTextPosition position {isForward ? std::max(place.section, 0) : std::min(place.section, lastSection)};
        if (page->searchText(text, position, direction, KTCase::ignore, wholeWord))
            return std::optional<Place>({place.pageNumber, position.section});
        if (isForward ? page->isLastPage : place.pageNumber == 1)
            return std::nullopt;
        if (pollForCancel())
            return codes::userCancelled;
    }
}

// --- Formulas

// The record at which the next page starts counts for both pages.
KTResult<std::vector<std::uint32_t>> PFViewerRoute::findRecordsOfPage(
    RDFormulaFieldDefinition& formula, const Start& start, const Start& next)
{
    // With page starts at records 10 and 14, the records 10 to 14 are tested. Behind the last page
    // start only the end of the data is a limit.
    const std::uint32_t last = next ? next->getRecordNumber() : UINT32_MAX;
    const KTRef<DSDataContext> context = DSDataContext::create(*m_source.get());
    std::vector<std::uint32_t> records;
    // The variables kept with the page start go along, so that the evaluation takes them up from
    // there.
    TRY(context->moveTo(start->recordPosition, start->variables.get()));
    while (!context->isEndOfData() && context->getRecordNumber() <= last) {
        if (context->checkCancel())
            return codes::userCancelled;
        bool holds = false;
        TRY(formula.evaluateBoolean({KTRef<FLRecordContext>(context.get())}, holds));
        if (holds)
            records.push_back(context->getRecordNumber());
        TRY(context->moveToNextRecord());
    }
    return records;
}

KTResult<std::optional<Place>> PFViewerRoute::findRecordByFormula(RDFormulaFieldDefinition& formula, Place from)
{
    const std::vector<RDFieldDefinition*> fields = formula.getReferencedFields();
    const std::uint32_t firstPage = std::max(from.pageNumber, 1U);
    pageOptions.wantPlaceholders = true;
    // The nearest known start may lie before the first page wanted. Such pages only lead on to the
    // next start, and their records aren't tested.
    for (Start start = TRY(obtainInfo())->findPageStart(firstPage), next; start; start = next) {
        next = TRY(getNextStart(start));
        std::uint32_t pageNumber = start->pageNumber;
        if (pageNumber < firstPage)
            continue;
        const std::size_t firstSection = pageNumber == firstPage ? std::max(from.section, 0) : 0;
        for (const std::uint32_t record : TRY(findRecordsOfPage(formula, start, next))) {
            // A record for which the formula holds may still give nothing here, if no section of
            // it on this page shows one of the fields. The search then goes on with the next
            // record or page.
            const auto found = TRY(requirePage(pageNumber))
                                   ->findRecordSection({.recordNumber = record,
                                       .fields = fields,
                                       .startIndex = firstSection,
                                       .countsShownOnly = true});
            if (found && found->showsField)
                return std::optional<Place>({pageNumber, static_cast<std::int32_t>(found->index)});
        }
    }
    return std::nullopt;
}

#include "print/format/PFPageFormatter.h"

#include "ktlib/base/KTError.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "messages/ktlib.h"
#include "messages/pages.h"
#include "print/datasource/DSDataSource.h"
#include "print/datasource/DSErrors.h"
#include "print/format/PFPageBuilder.h"
#include "print/status/DSStatusSink.h"
#include "query/run/QEQueryBurst.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/containers/document/DSPerformanceStatistics.h"
#include "reportdef/grid/RDGridObject.h"
#include "reportdef/reportobj/analysis/RDAnalysisObject.h"
#include "reportdef/reportobj/pictures/RDBlobFieldObject.h"
#include "reportdef/reportobj/pictures/RDOleObject.h"
#include "reportdef/reportobj/sections/RDArea.h"
#include "reportdef/reportobj/sections/RDSection.h"

using Start = PFPageStartInfoList::Start;

PFPageFormatter::PFPageFormatter(PFInfo& info, const PFPageOptions& options)
    : m_info(info)
    , m_dataSource(*info.getDataSource())
    , m_options(options)
{
}

bool PFPageFormatter::isCancelled() const { return m_dataSource.checkForInterruption(); }

KTResult<TwipSize> PFPageFormatter::computePrintableArea() const
{
    const DSReportDefinitionInterface& definition = m_dataSource.getDefinitionInterface();
    const TwipSize paper = definition.getDefinition().page.getSize();
    const PageMargins margins = definition.getDefinition().page.getMargins();
    const std::int64_t width = std::int64_t {paper.width} - margins.left - margins.right;
    std::int64_t height = std::int64_t {paper.height} - margins.top - margins.bottom;
    if (const RDAreaPair* page = definition.getPageAreaPair(); page && !isHiddenForDrillDown(m_dataSource))
        height -= page->getFooterArea().getMaximumHeight();
    constexpr std::int64_t largest = INT32_MAX / 16;
    if (width < 1 || height < 1)
        return KTRStoreError(codes::pageTooSmall);
    return TwipSize {static_cast<Twips>(std::min(width, largest)), static_cast<Twips>(std::min(height, largest))};
}

// --- Pages

KTResult<PFPagePtr> PFPageFormatter::getPage(std::uint32_t& pageNumber)
{
    pageNumber = std::max(pageNumber, 1u);
    if (PFPagePtr cached = m_info.takeCachedPage(pageNumber, m_options))
        return cached;
    if (const KTCode code = formatPage(pageNumber); code.failed())
        return KTRStoreError(codes::pageRequestFailed, code);
    return m_info.findCachedPage(pageNumber);
}

KTCode PFPageFormatter::formatPage(std::uint32_t& pageNumber)
{
    if (!m_options.wantPlaceholders && !m_info.isPageCountSettled && needsTotalPageCount()) {
        const KTResult<bool> counted = countPages();
        if (counted.failed() && counted.code() != codes::userCancelled)
            return counted.code();
    }
    Start start = m_info.findPageStart(pageNumber);
    while (start->pageNumber < pageNumber && !start->isFinal && !isCancelled()) {
        if (statusSink)
            statusSink->showGeneratingPage(start->pageNumber);
        TRY(countNextPage(start));
        Start next = m_info.findPageStart(start->pageNumber + 1);
        if (next->pageNumber <= start->pageNumber)
            break;
        start = std::move(next);
    }
    if (m_info.isLastPageKnown() && !m_info.isPageCountSettled && needsTotalPageCount()) {
        TRY(settlePageCount());
        start = m_info.findPageStart(pageNumber);
    }
    if (start->pageNumber < pageNumber && !start->isFinal)
        return success; // The way there was cancelled, and another page is no answer.
    pageNumber = start->pageNumber;
    if (m_info.takeCachedPage(pageNumber, m_options))
        return success;
    if (statusSink)
        statusSink->showFormattingPage(pageNumber);
    TRY(formatPageFromState(start, Pass::real));
    pageNumber = std::min(pageNumber, m_info.getLastPageNumber());
    return success;
}

bool PFPageFormatter::needsTotalPageCount() const
{
    return m_dataSource.getDefinitionInterface().needsTotalPageCount();
}

// How many subreports, charts and cubes were formatted, in the documents of a report.
static std::vector<std::uint32_t*> findCounts(RDReportDocument& main)
{
    std::vector<std::uint32_t*> counts;
    for (RDReportDocument* document : main.getAllDocuments()) {
        for (const DSPhase phase : {DSPhase::subreport, DSPhase::chart, DSPhase::olapGrid})
            counts.push_back(&DSPerformanceStatistics::of(*document)[phase].count);
    }
    return counts;
}

// Formats page 1 as if it were the only one. If it isn't, this has done no more than count it.
KTCode PFPageFormatter::tryOnlyPage(const Start& start)
{
    const std::vector<std::uint32_t*> counts = findCounts(m_info.getDocument().getMainReport());
    std::vector<std::uint32_t> before;
    for (const std::uint32_t* count : counts)
        before.push_back(*count);
    TRY(formatPageFromState(start, Pass::onlyPage));
    if (start->isFinal)
        return success;
    for (std::size_t i = 0; i < counts.size(); ++i)
        *counts[i] = before[i];
    return success;
}

// Whether an object may be too wide for one sheet, and so bring others beside it.
static bool mayHaveMoreSheets(const RDReportDefinition& report)
{
    return std::ranges::any_of(report.getSections(), [](const RDSection* section) {
        return std::ranges::any_of(section->getObjects(), [=](const auto& object) {
            return isA<RDGridObject>(*object)
                || (object->getRect().right > section->getWidth()
                    && (isA<RDAnalysisObject>(*object) || isA<RDOleObject>(*object)
                        || isA<RDBlobFieldObject>(*object)));
        });
    }) || std::ranges::any_of(report.getSubreportDefinitions(), [](const RDReportDefinition* subreport) {
        return mayHaveMoreSheets(*subreport);
    });
}

KTCode PFPageFormatter::formatPageFromState(const Start& start, Pass pass)
{
    const DSPhase ofPage = start->pageNumber == 1 ? DSPhase::firstPage : DSPhase::laterPage;
    const DSPerformanceTimer timer(m_dataSource.getReportDocument(), pass == Pass::count ? DSPhase::pageStart : ofPage);
    PFPageBuilder::Setup setup {
        m_dataSource, m_info.getReportParameters(), TRY(computePrintableArea()), m_options, statusSink};
    const Start following = m_info.findPageStart(start->pageNumber + 1);
    setup.following = following->pageNumber > start->pageNumber ? following.get() : nullptr;
    constexpr Twips outsideOfPrinters = 360; // at the edge of the sheet
    const RDReportPage& sheet = m_dataSource.getDefinitionInterface().getDefinition().page;
    setup.seenWidth += std::max(sheet.getMargins().right - outsideOfPrinters, 0);
    setup.paperWidth += std::max(sheet.getMargins().right, 0);
    setup.mayHaveMoreSheets = mayHaveMoreSheets(m_info.getDocument().getDefinition());
    setup.isCountOnly = pass == Pass::count;
    setup.isTotalPageCountKnown = m_info.isLastPageKnown();
    if (pass == Pass::onlyPage) {
        start->run->pageCount = start->numberInRun;
        setup.isTotalPageCountKnown = true;
    }

    const QEQueryBurst burst; // of the subreports
    PFPageBuilder builder(setup, *start);
    m_builder = &builder;
    KTResult<PFBuiltPage> built = builder.formatPage();
    m_builder = nullptr;
    if (built.failed())
        return KTRStoreError(codes::pageFormattingFailed, built.code());
    if (built->isStoppedByHost)
        start->isFinal = true;
    if (!built->page)
        return success;
    if (pass == Pass::onlyPage && !built->page->isLastPage)
        pass = Pass::count;
    if (!built->page->holdsDeferredObjects)
        recordPageEnd(*start, *built);

    const bool lacksTotal = !setup.isTotalPageCountKnown && needsTotalPageCount();
    if (start->isFinal && lacksTotal && pass == Pass::real) {
        TRY(settlePageCount());
        return formatPageFromState(m_info.findPageStart(start->pageNumber), pass);
    }
    if (pass != Pass::count) {
        built->page->isTotalPageCountMissing = lacksTotal;
        if (!m_info.isJapanese)
            m_info.isJapanese = TRY(m_dataSource.getReader().isJapanese());
        built->page->isJapanese |= *m_info.isJapanese;
        m_info.addCachedPage(std::move(built->page));
    }
    if (start->isFinal)
        m_dataSource.finishReport();
    return success;
}

void PFPageFormatter::recordPageEnd(PFPageStartInfo& start, PFBuiltPage& built)
{
    PFPageStartInfoList& starts = m_info.getPageStarts();
    const bool findsEnd = built.page->isLastPage && !start.isFinal;
    if (findsEnd && starts.getLastPageNumber() > start.pageNumber)
        starts.removeFromPage(start.pageNumber + 1);
    if (findsEnd && needsTotalPageCount())
        m_info.dropCachedPages(); // they were made without the total
    // A report that has become longer since it was counted keeps its old total, and is not counted again.
    if (built.next)
        built.next->isFinal = start.isFinal;
    start.isFinal = built.page->isLastPage;
    start.resetsNumberingAfter = built.resetsNumberingAfter;
    start.generationValue = built.generationValue;
    if (built.next)
        starts.add(std::move(built.next));
}

// --- Counting

// Whether this holds for any area of the report or its subreports.
static bool hasArea(RDReportDocument& document, bool PFAreaInfo::*property)
{
    PFAreaInfoCache& infos = PFInfoList::of(document).getAreaInfoCache();
    const RDReportDefinition& definition = document.getDefinition();
    return std::ranges::any_of(definition.getSections(),
               [&](RDSection* section) { return (*infos.getAreaInfo(section->getArea())).*property; })
        || std::ranges::any_of(definition.getSubreportDefinitions(),
            [=](RDReportDefinition* subreport) { return hasArea(subreport->getReportDocument(), property); });
}

// Reports that are made in great numbers, such as invoices, mostly have one page. It is formatted only once, unless the
// report does more with the total than to show it, or a host would notice.
bool PFPageFormatter::mayBeOnlyPage(const PFPageStartInfo& start) const
{
    RDReportDocument& document = m_info.getDocument();
    auto hasAlerts = [](const RDReportDefinition* subreport) { // which are known once all pages were counted
        return std::ranges::any_of(subreport->alerts.get(), &FLAlert::isEnabled);
    };
    return start.pageNumber == 1 && !m_options.wantPlaceholders && !m_options.allowPlaceholders && needsTotalPageCount()
        && !document.getMainReport().hasListeners() && !hasArea(document, &PFAreaInfo::dependsOnPageCount)
        && !hasArea(document, &PFAreaInfo::computesWithPageCount)
        && std::ranges::none_of(document.getDefinition().getSubreportDefinitions(), hasAlerts);
}

KTCode PFPageFormatter::countNextPage(const Start& start)
{
    TRY(mayBeOnlyPage(*start) ? tryOnlyPage(start) : formatPageFromState(start, Pass::count));
    if (pageCallback)
        pageCallback();
    return success;
}

KTCode PFPageFormatter::advancePage(const Start& start)
{
    const KTCode code = countNextPage(start);
    return code.failed() ? KTRStoreError(codes::advancePageFailed, code) : success;
}

KTResult<Start> PFPageFormatter::findGroupStart(const Start& page, PFGroupPlace group)
{
    PFPageBuilder::Setup setup {
        m_dataSource, m_info.getReportParameters(), TRY(computePrintableArea()), m_options, statusSink};
    setup.isCountOnly = true;
    setup.isTotalPageCountKnown = m_info.isLastPageKnown();
    setup.wantedGroup = group;
    return TRY_AS(codes::pageFormattingFailed, PFPageBuilder(setup, *page).formatPage()).next;
}

KTResult<bool> PFPageFormatter::countPages(const CountLimits& limits)
{
    const bool needsTotal = needsTotalPageCount();
    if (m_dataSource.hasFailed() || (m_info.isLastPageKnown() && (!needsTotal || m_info.isPageCountSettled)))
        return false;
    const DiagnosticLogger log(u"Determining total page count");
    bool isAnnounced = false;
    for (std::uint32_t counted = 0; !m_info.isLastPageKnown(); ++counted) {
        const Start start = m_info.getLastPageStart();
        if ((limits.maxPageNumber != 0 && start->pageNumber >= limits.maxPageNumber)
            || (limits.maxPages != 0 && (counted >= limits.maxPages || (counted > 0 && limits.stop && *limits.stop))))
            return false;
        if (isCancelled() || m_dataSource.usesPartialData())
            return KTRStoreError(codes::userCancelled);
        if (statusSink && m_dataSource.isFirstPassFinished() && !std::exchange(isAnnounced, true))
            statusSink->showDeterminingPageCount();
        if (const KTCode code = countNextPage(start); code.failed())
            return KTRStoreError(codes::pageCountFailed, code);
    }
    if (needsTotal)
        TRY_AS(codes::pageCountFailed, settlePageCount());
    return true;
}

// --- The total on pages whose ends depend on it

// Returns the page count of each run.
static std::vector<std::uint32_t> listPageCounts(const PFPageStartInfoList& starts)
{
    std::vector<std::uint32_t> counts;
    const PFNumberingRun* last = nullptr;
    for (const Start& start : starts.getEntries()) {
        if (std::exchange(last, start->run.get()) != start->run.get())
            counts.push_back(start->run->pageCount);
    }
    return counts;
}

// "Page 9 of 10" may need a line more than the "Page 9" with which the page was counted first. A run that then takes
// another number of pages moves those behind it, so each is settled before the next.
KTCode PFPageFormatter::settlePageCount()
{
    if (hasArea(m_info.getDocument(), &PFAreaInfo::dependsOnPageCount)) {
        const std::vector<std::uint32_t> counted = listPageCounts(m_info.getPageStarts());
        Start first = m_info.findPageStart(1);
        for (std::size_t run = 0; first; ++run) {
            if (run < counted.size())
                first->run->pageCount = counted[run];
            first = TRY(settleRun(first));
        }
    }
    m_info.isPageCountSettled = true;
    return success;
}

// Returns the page counts of a run and of the subreports on its pages, as each page will show them.
static std::vector<std::uint32_t> readPageCounts(const PFPageStartInfoList& starts, const Start& first)
{
    std::vector<std::uint32_t> counts;
    auto next = std::ranges::lower_bound(
        starts.getEntries(), first->pageNumber, {}, [](const Start& start) { return start->pageNumber; });
    for (; next != starts.getEntries().end() && (*next)->run == first->run; ++next) {
        counts.push_back((*next)->run->pageCount);
        for (const PFFormattedReportObjectState& state : (*next)->continuation.states) {
            if (state.subreportPageStart)
                counts.push_back(state.subreportPageStart->run->pageCount);
        }
    }
    return counts;
}

// Counts the pages of a run until they show the total that they have. Returns the start of the next run, or null.
KTResult<Start> PFPageFormatter::settleRun(const Start& first)
{
    constexpr int maxPasses = 3; // the total may go back and forth between two numbers
    Start next;
    bool isSettled = false;
    for (int pass = 0; !isSettled && pass < maxPasses; ++pass) {
        const std::vector<std::uint32_t> former = readPageCounts(m_info.getPageStarts(), first);
        next = first;
        for (bool isEnd = false; !isEnd;) {
            const Start page = next;
            TRY(formatPageFromState(page, Pass::count));
            if (isCancelled()) // The page may have ended early, also if it was the last one.
                return KTRStoreError(codes::userCancelled);
            next = page->isFinal ? nullptr : m_info.findPageStart(page->pageNumber + 1);
            isEnd = !next || page->resetsNumberingAfter;
        }
        isSettled = readPageCounts(m_info.getPageStarts(), first) == former;
    }
    return next;
}

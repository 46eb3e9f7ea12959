/*
 * Remembers, for each combination of data source and parameters that a document is printed with,
 * how its pages start and some of the finished pages. PFInfoList owns these runs and finds or adds
 * them. When data or starting values change, a run drops its finished pages and page starts from a
 * given page to the end. A run whose data source is gone stays in the list, but it is no longer
 * found and is removed when another is added.
 */
#include "print/format/PFInfo.h"

#include "ktlib/base/KTError.h"
#include "main/OptionGroups.h"
#include "messages/ktlib.h"
#include "print/datasource/DSDataSourceBase.h"
#include "print/datasource/context/DSRowCursor.h"
#include "print/format/PFFormattedPage.h"
#include "print/format/PFPageFormatter.h"
#include "print/graphics/PFObjectInstanceManager.h"
#include "print/parameters/DSReportParameters.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/containers/document/RDReportDocument.h"

// --- The page cache

void PFFormattedPageCache::addPage(PFPagePtr page)
{
    // The first and the last page have places of their own, so up to five pages are kept. A page
    // already in the cache isn't replaced; an outdated one must be discarded first. The only page
    // of a report is stored as the first, not as the last.
    constexpr std::size_t mostRecentPages = 3;
    if (getPage(page->pageNumber))
        return;
    if (page->pageNumber == 1) {
        m_firstPage = std::move(page);
    } else if (page->isLastPage) {
        m_lastPage = std::move(page);
    } else {
        if (m_recentPages.size() == mostRecentPages)
            m_recentPages.pop_back();
        m_recentPages.insert(m_recentPages.begin(), std::move(page));
    }
}

PFPagePtr PFFormattedPageCache::getPage(std::uint32_t pageNumber)
{
    if (pageNumber == 1)
        return m_firstPage;
    if (m_lastPage && m_lastPage->pageNumber == pageNumber)
        return m_lastPage;
    auto found = std::ranges::find(m_recentPages, pageNumber, &PFFormattedPage::pageNumber);
    if (found == m_recentPages.end())
        return nullptr;
    // Moves the page to the front, so that the one at the back is the least recently used. With 9,
    // 8, 7 in the list, asking for 7 gives 7, 9, 8, and the next new page pushes out 8.
    std::rotate(m_recentPages.begin(), found, found + 1);
    return m_recentPages.front();
}

void PFFormattedPageCache::discardFrom(std::uint32_t pageNumber)
{
    auto isDiscarded = [=](const PFPagePtr& page) { return page && page->pageNumber >= pageNumber; };
    std::erase_if(m_recentPages, isDiscarded);
    // Goes through pointers to the two members so that the members themselves are cleared. Either
    // may be null already.
    for (PFPagePtr* page : {&m_firstPage, &m_lastPage}) {
        if (isDiscarded(*page))
            *page = nullptr;
    }
}

// --- One run

PFInfo::PFInfo(RDReportDocument& document, DSDataSourceBase& dataSource, DSReportParameters* parameters)
    : m_document(document)
    , m_pageStarts(getFormatOptionGroup().thinningOutPageStartInfo)
{
    m_dataSource.set(&dataSource);
    m_reportParameters.set(parameters);
    addFirstPageStart();
}

void PFInfo::addFirstPageStart()
{
    // Both allocations come before the old start is removed, so if one fails, page 1 still has its
    // old start.
    auto start = std::make_shared<PFPageStartInfo>();
    start->numberInRun = static_cast<std::uint32_t>(m_document.getShared().firstPageNumber);
    start->run = std::make_shared<PFNumberingRun>();
    m_pageStarts.removeFromPage(1); // Adding one now needs no memory, so there is always one for page 1.
    m_pageStarts.add(std::move(start));
    m_knowsBeginning = false;
}

void PFInfo::beginWith(Variables variables, std::shared_ptr<const DSGroupSummaryValues> runningTotals)
{
    // Page 1 has a start at all times, so the result needs no check. Running totals aren't
    // compared: if there are any, they count as a change. Without them, the pages survive if the
    // variables are equal or absent on both sides.
    const Variables known = findPageStart(1)->variables;
    if (runningTotals || (known && variables ? !known->hasEqualValues(*variables) : known || variables)) {
        dropCachedPages();
        discardPagesFrom(1);
    }
    // Looked up only now, because discardPagesFrom(1) puts a new object in place of the old start.
    // It also clears m_knowsBeginning, which is why that is set last.
    PFPageStartInfo& first = *findPageStart(1);
    first.variables = std::move(variables);
    first.runningTotals = std::move(runningTotals);
    m_knowsBeginning = true;
}

void PFInfo::dependeeChanged(KTObject& sender, const KTChange& change)
{
    const bool isGoingAway = change.code == KTChange::goingAway;
    // Losing the parameters only clears the pointer; the pages stay.
    if (isGoingAway && m_reportParameters.is(sender))
        m_reportParameters.set(nullptr);
    if (!m_dataSource.is(sender) || (!isGoingAway && change.code != KTChange::dataInvalidated))
        return;
    if (isGoingAway)
        m_dataSource.set(nullptr);
    // Invalidated data and a vanished data source both make all pages worthless, finished ones and
    // page starts alike.
    m_pageCache.discardFrom(1);
    discardPagesFrom(1);
}

void PFInfo::discardPagesFrom(std::uint32_t pageNumber)
{
    isPageCountSettled = false;
    isJapanese.reset();
    // For page 1 or 2 all starts are dropped and a fresh one for page 1 is added, so beginWith()
    // has to supply its variables again.
    if (pageNumber > 2)
        return m_pageStarts.removeFromPage(pageNumber);
    try {
        addFirstPageStart();
    } catch (const std::bad_alloc&) {
        m_dataSource.set(nullptr); // The next run gets another object.
    }
}

PFPagePtr PFInfo::takeCachedPage(std::uint32_t pageNumber, const PFPageOptions& options)
{
    PFPagePtr page = m_pageCache.getPage(pageNumber);
    // A cached page is refused if it lacks something that this request insists on: the total page
    // count, its deferred objects or the field values. The pages after it are discarded as well. A
    // page that holds more than requested is accepted.
    if (page
        && ((page->isTotalPageCountMissing && !options.wantPlaceholders)
            || (page->holdsDeferredObjects && !options.allowPlaceholders)
            || (options.includeFieldValues && !page->includesFieldValues))) {
        m_pageCache.discardFrom(pageNumber);
        return nullptr;
    }
    return page;
}

void PFInfo::addCachedPage(PFPagePtr page)
{
    // Has to be determined before the page is moved into the cache. A first page that was already
    // there keeps its picture.
    const bool isNewFirstPage = page->pageNumber == 1 && !m_pageCache.getPage(1);
    m_pageCache.addPage(std::move(page));
    if (isNewFirstPage)
        makePreviewPicture();
}

bool PFInfo::makePreviewPicture()
{
    const PFPagePtr page = m_pageCache.getPage(1);
    // The page is tested first: when the data source goes away, dependeeChanged() empties the
    // cache, so a null source isn't used here.
    if (!page || page->holdsDeferredObjects || m_dataSource->isDrillDown() || m_document.hasFormatListeners())
        return false;
    page->makeThumbnail(m_document);
    return true;
}

// Drops finished pages but keeps the page starts. The print date and time are renewed only when
// page 1 goes too; otherwise the pages that remain would show another time than the new ones.
void PFInfo::reset(std::uint32_t pageNumber)
{
    m_pageCache.discardFrom(pageNumber);
    isJapanese.reset();
    if (pageNumber == 1 && !m_document.isPrintDateTimeFixed()) {
        KTDate date;
        KTTime time;
        GetToday(date, time);
        m_document.setPrintDate(date);
        m_document.setPrintTime(time);
    }
    PFInfoList::of(m_document).clearAreaInfoCaches();
}

// --- The runs of a document

std::unique_ptr<RDPageInfos> PFInfoList::create(RDReportDocument& document)
{
    return std::make_unique<PFInfoList>(document);
}

PFInfoList::PFInfoList(RDReportDocument& document)
    : m_document(document)
{
}

PFInfoList::~PFInfoList() = default;

// The document must already have its page infos, as the pointer is dereferenced unchecked.
PFInfoList& PFInfoList::of(RDReportDocument& document) { return static_cast<PFInfoList&>(*document.getPageInfos()); }

PFInfo* PFInfoList::findPFInfo(const DSDataSourceBase& dataSource, const DSReportParameters* parameters) const
{
    for (const auto& info : m_infos) {
        const DSReportParameters* own = info->getReportParameters();
        // Parameters match if both are the same object, both are null, or their contents are
        // equal. A run that has lost its data source never matches.
        if (info->getDataSource() == &dataSource
            && (own == parameters || (own && parameters && own->isEqual(*parameters))))
            return info.get();
    }
    return nullptr;
}

PFInfo& PFInfoList::addPFInfo(DSDataSourceBase& dataSource, DSReportParameters* parameters)
{
    if (PFInfo* existing = findPFInfo(dataSource, parameters))
        return *existing;
    // Runs without a data source are cleared out here. The others keep their addresses when the
    // list grows, so a returned reference holds until its run is removed.
    std::erase_if(m_infos, [](const auto& info) { return !info->getDataSource(); });
    return *m_infos.emplace_back(std::make_unique<PFInfo>(m_document, dataSource, parameters));
}

void PFInfoList::clearAreaInfoCaches()
{
    m_areaInfos.clear();
    if (PFObjectInstanceManager* graphics = PFObjectInstanceManager::find(m_document))
        graphics->forgetFailures();
    for (std::size_t i = 0; i < m_document.getNChildren(); ++i) { // without a list, for which there may be no memory
        // Continues through nested subreports. Those without page infos are skipped, since of()
        // needs them.
        if (auto* subreport = RDReportDocument::of(m_document.getNthChild(i)); subreport->getPageInfos())
            of(*subreport).clearAreaInfoCaches();
    }
}

void PFInfoList::discard()
{
    // Destroys the runs, so no reference from addPFInfo() may be used afterwards.
    m_infos.clear();
    rowCursor.reset();
    clearAreaInfoCaches();
}

void PFInfoList::reset(Reset extent)
{
    for (const auto& info : m_infos) {
        info->reset(1);
        // Page 2 is enough to drop every page start, because discardPagesFrom() then rebuilds that
        // of page 1 too.
        if (extent == Reset::all)
            info->discardPagesFrom(2);
    }
    // Each run has done this already, but the list may be empty.
    clearAreaInfoCaches();
}

void PFInfoList::makePreviewPicture()
{
    for (const auto& info : m_infos) {
        if (info->makePreviewPicture())
            return;
    }
}

// --- Drill-down

bool isInDrillWindow(const DSDataSourceBase& dataSource, const RDAreaPair& pair)
{
    // At drill level 1, levels 1 and 2 are inside and level 3 is not. Details count as the number
    // of group levels, so with two groups they are inside as well. Drill level 0 means no window.
    const std::uint16_t drillLevel = dataSource.getDrillDownLevel();
    const std::uint16_t level = pair.getKind() == RDAreaPairKind::detail
        ? dataSource.getDefinitionInterface().getNGroupLevels()
        : pair.getGroupLevel();
    return drillLevel > 0 && (level == drillLevel || level == drillLevel + 1);
}

// Ignores the parameters: one finished run with this data source is enough.
bool PFInfoList::areAllPagesKnown(const DSDataSourceBase& source) const
{
    return std::ranges::any_of(
        m_infos, [&](const auto& info) { return info->getDataSource() == &source && info->isLastPageKnown(); });
}

// Counting the pages would pass over subreports that don't affect where a page ends.
KTCode PFInfoList::formatAllPages(DSDataSourceBase& source)
{
    if (areAllPagesKnown(source))
        return success;
    PFInfo& info = addPFInfo(source, nullptr);
    PFPageFormatter formatter(info);
    // The last page may become known before it is formatted. If page 3 reveals that there are 5,
    // the loop still formats 4 and 5. The last page number is read only once it is known.
    for (std::uint32_t number = 1; !info.isLastPageKnown() || number <= info.getLastPageNumber(); ++number) {
        if (!TRY(formatter.getPage(number)))
            return KTRStoreError(codes::userCancelled);
    }
    return success;
}

// The record loop of one page, and the start of the next.
#include "print/format/PFPageBuilder.h"

#include "ktlib/base/KTError.h"
#include "main/OptionGroups.h"
#include "messages/ktlib.h"
#include "messages/pages.h"
#include "print/datasource/DSDataSourceBase.h"
#include "print/datasource/context/DSDataContext.h"
#include "print/format/PFPageBuilderRuns.h"
#include "print/state/DSReportState.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/containers/definition/RDAreaPairs.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/formulas/RDReportFormulaInterface.h"

bool isHiddenForDrillDown(const DSDataSourceBase& source)
{
    return source.isDrillDown() && !source.getDefinitionInterface().getDefinition().getShowAllHeadersOnDrillDown();
}

bool isStoppedByNoData(const DSDataSourceBase& source, PFNoDataSetting setting)
{
    const DSReportDefinitionInterface& definition = source.getDefinitionInterface();
    RDDocumentProxy* host = source.getReportDocument().getProxy();
    const bool isUnwanted = (host && host->fireNoData())
        || (setting == PFNoDataSetting::counts && definition.getDefinition().getSuppressIfNoRecords());
    return isUnwanted && definition.getOlapGrids().empty();
}

KTResult<bool> usesFormulaVariables(DSDataContext& context)
{
    const RDReportDocument& document = context.getDataSource()->getReportDocument();
    return document.getFormulaInterface().getVariableManager().getVariableCount(true) > 0
        || (document.isSubreport() && document.getDefinition().getFieldManager().usesSharedVariables())
        || !TRY(context.createFormulaVariable(FLFormulaVariableValueSet::Kind::printing))->libraryStates.empty();
}

PFPageBuilder::PFPageBuilder(const Setup& setup, const PFPageStartInfo& start)
    : m_setup(setup)
    , m_start(start)
    , m_definition(setup.dataSource.getDefinitionInterface())
    , m_document(m_definition.getReportDocument())
    , m_areaInfos(PFInfoList::of(m_document).getAreaInfoCache())
    , m_pageAreas(isHiddenForDrillDown(setup.dataSource) ? nullptr : m_definition.getPageAreaPair())
    , m_page(std::make_unique<PFFormattedPage>(start.pageNumber, setup.bodySize))
    , m_sections(*m_page,
          PFPageCursor(setup.bodySize, m_definition.getDefinition().getReportKind(),
              m_definition.getDefinition().reportInformation, m_definition.getGroupAreaPairs().size()),
          start.getRecordNumber())
    , m_drillLevel(setup.dataSource.getDrillDownLevel())
    , m_truncatesClippedText(getSavedDataOptionGroup().truncateClippedFieldStrings)
    , m_keepWindow(start.keepWindow)
{
    m_page->isEmbedded = setup.isEmbedded;
    m_page->includesFieldValues = setup.options.includeFieldValues;
}

PFPageBuilder::~PFPageBuilder() = default;

KTResult<PFBuiltPage> PFPageBuilder::formatPage()
{
    TRY_AS(codes::pagePositioningFailed, prepareDataContext());
    if (m_setup.dataSource.isCancelled())
        return PFBuiltPage();
    if (!m_start.resumeSection && m_context->isEndOfData() && isStoppedByNoData(m_setup.dataSource))
        return PFBuiltPage {nullptr, nullptr, false, 0, true};
    const auto pageNumber = static_cast<std::int32_t>(m_start.pageNumber);
    if (RDDocumentProxy* host = m_document.getProxy(); host && m_setup.repeatsGroupHeaders)
        host->fireBeforeFormatPage(pageNumber, m_context.get());
    if (m_context->isLastRecordShown())
        m_context->markGroupBoundaries();
    TRY(continueDrawings());

    if (m_start.resumeSection) {
        m_mustRepeatHeaders = m_setup.repeatsGroupHeaders;
        m_resume = std::shared_ptr<const PFPageStartInfo>(std::shared_ptr<void>(), &m_start); // not owned
    }
    TRY(formatRecords());
    if (m_setup.dataSource.isCancelled())
        return PFBuiltPage();
    PFBuiltPage built;
    if (!m_wantedPlace && areRepeatedHeadersInTheWay()) {
        Setup withoutHeaders = m_setup;
        withoutHeaders.repeatsGroupHeaders = false;
        built = TRY(PFPageBuilder(withoutHeaders, m_start).formatPage());
    } else {
        built = m_setup.wantedGroup ? PFBuiltPage {nullptr, std::move(m_wantedPlace)} : TRY(finishPage());
    }
    if (m_setup.dataSource.isCancelled()) // The page may lack a subreport or a picture.
        return PFBuiltPage();
    if (RDDocumentProxy* host = m_document.getProxy(); host && m_setup.repeatsGroupHeaders)
        host->fireAfterFormatPage(pageNumber, m_context.get());
    return built;
}

KTCode PFPageBuilder::prepareDataContext()
{
    DSDataSourceBase& source = m_setup.dataSource;
    m_context = DSDataContext::create(source);
    if (m_start.runningTotals) {
        m_context->setRecordObserver(std::make_shared<DSRunningTotalObserver>());
        m_context->getRecordObserver()->copyValues(*m_start.runningTotals);
    } else if (!m_start.resumeSection
        && !m_definition.getFieldManagerInterface().getFields(RDFieldKind::runningTotal).empty()) {
        m_context->setRecordObserver(
            std::make_shared<DSRunningTotalObserver>(TRY(source.getReportState()->getRunningTotalInfoList())));
    }
    TRY(m_context->moveTo(m_start.recordPosition, m_start.variables.get(), m_setup.statusSink));

    m_hasVariables = m_start.variables || (!m_start.resumeSection && TRY(usesFormulaVariables(*m_context)));
    if (m_pageAreas)
        m_sectionsKeepRunningTotals = m_areaInfos.getAreaInfo(m_pageAreas->getFooterArea())->usesRunningTotal;
    setPageNumberFields(); // the conditions of running totals may ask for them
    if (m_start.resumeSection || m_start.runningTotals || m_context->isEndOfData())
        return success;
    return m_context->notifyRecordObserver();
}

void PFPageBuilder::setPageNumberFields()
{
    m_context->setPageNumber(m_start.numberInRun);
    m_context->setTotalPageCount(
        m_setup.isTotalPageCountKnown ? std::optional(m_start.run->pageCount) : std::nullopt, m_start.numberInRun);
}

// --- Records

KTCode PFPageBuilder::formatRecords()
{
    while (!m_isFull) {
        // Each step passes on to the next one, unless a new column sends formatting back to an earlier area.
        TRY_AS(codes::groupHeaderFailed, formatGroupHeaders());
        TRY_AS(codes::detailsFailed, formatDetails());
        TRY_AS(codes::groupFooterFailed, formatGroupFooters());
        if (m_context->checkCancel())
            return success;
        if (isInterrupted())
            continue;
        if (m_context->isEndOfData() || m_context->isOnLastRecord()) {
            m_page->isLastPage = true;
            return success;
        }
        m_runningTotals = nullptr;
        TRY(m_context->advanceRecord(m_setup.statusSink));
    }
    moveKeptGroup();
    return success;
}

bool PFPageBuilder::resumesIn(RDAreaSide side) const
{
    const RDArea& area = m_resume->resumeSection->getArea();
    return area.getKind() != RDAreaPairKind::detail && area.getSide() == side;
}

KTCode PFPageBuilder::formatGroupHeaders()
{
    if (m_resume ? !resumesIn(RDAreaSide::header) : !m_context->isGroupStart())
        return success;
    const std::uint16_t firstLevel =
        m_resume ? m_resume->resumeSection->getGroupLevel() : m_context->getGroupStartLevel();
    for (std::uint16_t level = firstLevel; level < m_definition.getNGroupLevels(); ++level) {
        RDAreaPair* pair = m_definition.getAreaPairOfLevel(level);
        if (!pair)
            return KTRStoreError(codes::notSupported);
        if (level == std::max<std::uint16_t>(firstLevel, 1))
            TRY(beginKeptGroup(level));
        // A view may repeat the headers of outer groups. Its own group goes on with the values that it has in the
        // report.
        const Variables ofView = level < m_drillLevel ? TRY(saveVariables()) : Variables();
        TRY(formatArea(pair->getHeaderArea()));
        if (isInterrupted())
            break;
        TRY(restoreVariables(ofView));
    }
    return success;
}

// The headings of the groups around a group that is kept together move with it, and don't stay alone.
KTCode PFPageBuilder::beginKeptGroup(std::uint16_t outermostLevel)
{
    if (m_keptGroup || m_resume || !(m_sections.getFirstOfBody() || m_setup.mayMoveFirstGroup))
        return success;
    const std::span<RDGroupAreaPair* const> begun = m_definition.getGroupAreaPairs().subspan(outermostLevel - 1u);
    const auto kept = std::ranges::find(begun, true, &RDGroupAreaPair::keepGroupTogether);
    RDSection* first = kept == begun.end() ? nullptr : begun.front()->getHeaderArea().getSection(0);
    if (first)
        m_keptGroup = {*kept, m_sections.getCount(), makeStart(*first, TRY(saveVariables()))};
    return success;
}

KTCode PFPageBuilder::formatDetails()
{
    RDDetailArea* details = m_definition.getDetailAreaPair();
    if (!details || m_isFull || (m_resume && m_resume->resumeSection->getKind() != RDAreaPairKind::detail))
        return success;
    const std::uint32_t copies = std::max<std::uint32_t>(details->copiesToPrint, 1);
    m_detailCopy = m_resume ? m_resume->detailCopy : 1;
    do {
        TRY(formatArea(details->getHeaderArea()));
    } while (!isInterrupted() && ++m_detailCopy <= copies);
    m_detailCopy = 1;
    return success;
}

KTCode PFPageBuilder::formatGroupFooters()
{
    if (m_isFull || (m_resume ? !resumesIn(RDAreaSide::footer) : !m_context->isGroupEnd()))
        return success;
    const int innermost = m_resume ? m_resume->resumeSection->getGroupLevel() : m_definition.getNGroupLevels() - 1;
    const int outermost = std::min<int>(m_context->getGroupEndLevel(), m_resume ? innermost : INT_MAX);
    for (int level = innermost; level >= outermost; --level) {
        RDAreaPair* pair = m_definition.getAreaPairOfLevel(static_cast<std::size_t>(level));
        if (!pair)
            return KTRStoreError(codes::notSupported);
        TRY(pair->isHierarchical() ? formatHierarchyFooters(*pair) : formatArea(pair->getFooterArea()));
        if (isInterrupted())
            break;
        if (m_breakStart)
            m_breakStart->endedLevel = std::min(m_breakStart->endedLevel, level);
        if (m_keptGroup && m_keptGroup->pair == pair)
            m_keptGroup.reset();
    }
    return success;
}

// The footer is printed for the record's own group, and for each ancestor in the hierarchy that ends with it.
KTCode PFPageBuilder::formatHierarchyFooters(RDAreaPair& pair)
{
    const std::uint16_t level = pair.getGroupLevel();
    const DSDataContext::HierarchyDepth hierarchy = m_context->getHierarchyDepth(level);
    const std::int32_t passes = hierarchy.closingCount + 1;
    for (m_hierarchyFooterCount = m_resume ? m_resume->hierarchyFooterCount : passes; m_hierarchyFooterCount > 0;
         --m_hierarchyFooterCount) {
        const std::int32_t position = hierarchy.depth - (passes - m_hierarchyFooterCount);
        m_context->setHierarchyPosition(level, position);
        TRY(m_context->selectHierarchyRecord(level, position));
        if (m_resume || !m_context->isHierarchyRecordRejected())
            TRY(formatArea(pair.getFooterArea()));
        if (isInterrupted())
            break;
    }
    m_hierarchyFooterCount = 0;
    if (!isInterrupted())
        m_context->leaveHierarchyRecord(); // Outer footers show the last record again.
    return success;
}

// Where a footer goes on, the groups inside its own have ended.
KTCode PFPageBuilder::repeatGroupHeaders()
{
    const RDSection& resumed = *m_start.resumeSection;
    if (resumed.getKind() == RDAreaPairKind::report)
        return success;
    const std::uint32_t levelInProgress = m_context->groupLevel;
    m_context->isRepeatedHeader = true;
    for (RDGroupAreaPair* group : m_definition.getGroupAreaPairs()) {
        if (group->getGroupLevel() >= m_start.endedLevel)
            break;
        const bool isResumed = &resumed.getAreaPair() == group;
        if (group->repeatGroupHeader && !m_isFull) {
            m_hasRepeatedHeaders = true;
            AreaRun run(m_areaInfos.getAreaInfo(group->getHeaderArea()));
            run.isRepeated = true;
            if (isResumed && resumed.isHeader())
                run.endIndex = resumed.getIndexInArea();
            TRY(formatArea(run));
        }
        if (isResumed)
            break;
    }
    m_context->isRepeatedHeader = false;
    m_context->groupLevel = levelInProgress;
    return success;
}

// Returns whether they leave too little space for what follows them on this page.
bool PFPageBuilder::areRepeatedHeadersInTheWay() const
{
    return m_hasRepeatedHeaders && m_isFull && !m_page->holdsDeferredObjects
        && (m_progress != PFContinuation::Progress::some || !m_sections.getFirstOfBody());
}

void PFPageBuilder::moveKeptGroup()
{
    if (!m_keptGroup || m_keptGroup->index >= m_sections.getCount() || m_page->holdsDeferredObjects)
        return;
    const Twips place = m_setup.wholeHeight - m_setup.bodySize.height + m_sections.getShown()[m_keptGroup->index]->y;
    const bool beginsHighOnFirstPage = m_start.pageNumber == 1 && place <= m_setup.wholeHeight / 2;
    if (beginsHighOnFirstPage && !m_definition.getDefinition().settings.alwaysMoveKeptGroups)
        return;
    // The page header stays, although it may have been formatted only when the group arrived.
    std::size_t index = m_keptGroup->index;
    while (index < m_sections.getCount() && m_sections.getShown()[index]->isPageSection())
        ++index;
    const auto before = m_sections.getShown().first(index);
    if (m_setup.mayMoveFirstGroup && std::ranges::none_of(before, &PFFormattedSection::isBodySection))
        index = 0; // The titles of a subreport move with it.
    m_next = m_keptGroup->start;
    m_sections.truncate(index);
}

// --- The end of the page

KTResult<PFBuiltPage> PFPageBuilder::finishPage()
{
    const PFFormattedSection* first = m_sections.getFirstOfBody();
    const bool isStuck = m_isFull && !m_page->holdsDeferredObjects && (!m_next || m_next->startsAtSamePlace(m_start));
    const bool isSqueezed = m_progress == PFContinuation::Progress::none && first && first->y > 0; // by a page header
    if (m_isFull && !m_setup.isEmbedded && (isStuck || isSqueezed || (!first && !m_page->holdsDeferredObjects)))
        return KTRStoreError(codes::pageTooSmall);
    if (isStuck) { // in a subreport, whose frame may be larger on the next page
        m_sections.truncate(0);
        m_next = std::make_shared<PFPageStartInfo>(m_start);
    }

    if (!m_isFull && !m_isPageHeaderDone)
        TRY(formatPageHeader());
    if (m_isPageFooterAllowed && !m_page->holdsDeferredObjects)
        TRY_AS(codes::pageFooterFailed, formatPageFooter());
    if (m_page->holdsDeferredObjects) {
        m_page->isLastPage = false;
        m_next = nullptr;
    }
    if (m_setup.isEmbedded && m_next) // What didn't fit has changed nothing.
        TRY(restoreVariables(m_next->variables));
    if (!m_setup.isEmbedded && (m_page->isLastPage || m_sections.resetsNumbering()))
        m_start.run->pageCount = m_start.numberInRun;
    if (m_next)
        numberNextPage();
    if (!m_setup.isCountOnly)
        m_page->finish(m_definition);

    const std::uint32_t lastRecord = m_next ? std::min(m_sections.getLastRecordNumber(), m_next->getRecordNumber())
                                            : m_sections.getLastRecordNumber();
    const std::uint32_t generationValue = m_context->isLastRecordShown() ? 0 : lastRecord + 1;
    const bool endsAtRequestedBreak = m_next && m_next == m_breakStart;
    return PFBuiltPage {std::move(m_page), std::move(m_next), m_sections.resetsNumbering(), generationValue, false,
        endsAtRequestedBreak};
}

void PFPageBuilder::numberNextPage()
{
    m_next->pageNumber = m_start.pageNumber + 1;
    m_next->numberInRun = m_sections.resetsNumbering() ? 1 : m_start.numberInRun + 1;
    m_next->run = m_sections.resetsNumbering() ? std::make_shared<PFNumberingRun>() : m_start.run;
    m_next->keepWindow = m_keepWindow;
    m_next->openDrawings = m_openDrawings;
    // Most variables don't change from page to page, so the starts of a long report can share them.
    const Variables& own = m_start.variables;
    if (own && m_next->variables && own->libraryStates.empty() && own->hasEqualValues(*m_next->variables))
        m_next->variables = own;
}

// --- Page starts

KTResult<PFPageBuilder::Variables> PFPageBuilder::saveVariables()
{
    return m_hasVariables ? m_context->createFormulaVariable(FLFormulaVariableValueSet::Kind::printing) : Variables();
}

KTCode PFPageBuilder::restoreVariables(const Variables& variables)
{
    return variables ? m_context->prepareFormulaVariables(variables.get()) : success;
}

const std::shared_ptr<const DSGroupSummaryValues>& PFPageBuilder::saveRunningTotals()
{
    if (!m_runningTotals && m_context->getRecordObserver())
        m_runningTotals = std::make_shared<DSGroupSummaryValues>(m_context->getRecordObserver()->getValues());
    return m_runningTotals;
}

PFPageBuilder::Start PFPageBuilder::makeStart(RDSection& section, Variables variables)
{
    auto start = std::make_shared<PFPageStartInfo>();
    m_context->savePosition(start->recordPosition);
    start->resumeSection = &section;
    start->detailCopy = m_detailCopy;
    start->hierarchyFooterCount = m_hierarchyFooterCount;
    start->variables = std::move(variables);
    start->runningTotals = saveRunningTotals();
    return start;
}

KTCode PFPageBuilder::breakAt(Start start)
{
    if (!start->resumeSection->usesColumnLayout() || !m_sections.cursor.canStartNewColumn()) {
        endPage(std::move(start));
        return success;
    }
    m_sections.cursor.startNewColumn();
    m_resume = std::move(start);
    return restoreVariables(m_resume->variables);
}

void PFPageBuilder::endPage(Start start)
{
    m_isFull = true;
    m_next = std::move(start);
}

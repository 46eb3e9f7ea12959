#include "print/format/objects/PFFormattedSubReportObject.h"

#include "ktlib/base/KTError.h"
#include "ktlib/drawing/KTPort.h"
#include "messages/ktlib.h"
#include "messages/pages.h"
#include "print/datasource/DSDataSource.h"
#include "print/datasource/context/DSDataContext.h"
#include "print/datasource/manager/DSSubreportData.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "print/format/PFPageBuilder.h"
#include "print/parameters/DSDataSourceParameters.h"
#include "reportdef/containers/document/DSPerformanceStatistics.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/reportobj/sections/RDSection.h"
#include "reportdef/reportobj/subreports/RDSubreportObject.h"
#include "reportdef/text/RDScriptTextLayout.h"

using VariablesKind = FLFormulaVariableValueSet::Kind;

// --- What both kinds share

namespace {

// The values of shared variables are part of what identifies a subreport's data. They are handed over through the
// subreport's document for as long as this object lives.
class SharedValuesScope {
public:
    SharedValuesScope(RDSubreportObject& subreport, const KTRef<FLFormulaVariableValueSet>& values)
        : m_document(RDReportDocument::of(*subreport.getSubreportDocument()))
    {
        m_document.setFormulaVariableValueSet(values);
    }
    SharedValuesScope(const SharedValuesScope&) = delete;
    SharedValuesScope& operator=(const SharedValuesScope&) = delete;
    ~SharedValuesScope() { m_document.setFormulaVariableValueSet(nullptr); }

private:
    RDReportDocument& m_document;
};

} // namespace

PFSubreportLink::PFSubreportLink(const PFReportObjectInfo& info)
    : m_subreport(static_cast<RDSubreportObject&>(info.reportObject))
{
}

const PFSubreportLink* PFSubreportLink::of(const PFFormattedReportObject& object)
{
    return dynamic_cast<const PFSubreportLink*>(&object);
}

KTCode PFSubreportLink::prepareLink(DSDataContext& context, const PFFormattedReportObjectState* previous)
{
    RDReportDefinition* definition = m_subreport.getSubreportDefinition();
    if (!definition)
        return KTRStoreError(codes::notSupported);
    m_tabText = TRY(m_subreport.evaluateText({KTRef<FLRecordContext>(&context)}, RDFormattingKind::subreportTabText));
    m_tabText.trim();
    if (previous && previous->sharedValues)
        m_sharedValues = previous->sharedValues;
    else if (const auto shared = definition->getFieldManager().getSharedVariables(); !shared.empty())
        m_sharedValues = TRY(context.createFormulaVariable(VariablesKind::shared, &shared));
    return success;
}

KTResult<std::unique_ptr<DSDataSourceRef>> PFSubreportLink::createDataSourceRef(const PFFormattedSection& section) const
{
    if (!m_subreport.getSubreportDefinition())
        return KTRStoreError(codes::notSupported);
    const KTRef<DSDataContext> context = TRY(section.getDataContext());
    const SharedValuesScope scope(m_subreport, m_sharedValues);
    TRY(getSubreportDataSource(m_subreport, *context, DSMissingSource::create));
    const DSDataSourceParameters parameters = TRY(buildSubreportParameters(m_subreport, *context));
    constexpr bool mayPrompt = false;
    auto reference = TRY(DSDataSourceRef::create(RDReportDocument::of(*m_subreport.getSubreportDocument()), mayPrompt));
    reference->setParameters(parameters);
    return reference;
}

KTString PFSubreportLink::getBookmarkName() const
{
    using std::to_string;
    const RDSectionId section = m_subreport.getSection()->getSectionId();
    const TwipPoint position = m_subreport.getPosition();
    const char kind = "UPRGD"[static_cast<std::size_t>(section.area.kind)];
    return KTString::fromUtf8(std::string("SR_") + kind + "_" + to_string(section.area.index)
        + (section.area.isHeader ? "_H_" : "_F_") + to_string(section.sectionIndex) + "_" + to_string(position.x) + "_"
        + to_string(position.y));
}

// In a report without records, a subreport that is linked to the record has nothing to show.
static bool lacksRecord(const RDSubreportObject& subreport, const DSDataContext& context)
{
    return context.isLastRecordShown() && subreport.hasLinkNeedingRecord();
}

static KTCode storeSubreportError(KTCode cause)
{
    return cause.failed() ? KTRStoreError(codes::subreportFormattingFailed, cause) : success;
}

// --- In place

PFFormattedInPlaceSubReportObject::PFFormattedInPlaceSubReportObject(const PFReportObjectInfo& info, Look look)
    : PFFormattedReportObject(info, std::move(look))
    , PFSubreportLink(info)
{
}

PFFormattedInPlaceSubReportObject::~PFFormattedInPlaceSubReportObject() = default;

KTCode PFFormattedInPlaceSubReportObject::format(PFObjectRequest& request)
{
    const PFFormattedReportObjectState* previous = request.previous.findState(m_subreport);
    m_hasContent = m_hasContent && !lacksRecord(m_subreport, request.context);
    if (!isVisible() || (previous && !previous->hasMoreContent))
        return success;
    TRY(storeSubreportError(prepareLink(request.context, previous)));
    isDeferred = request.mayDefer && !previous;
    if (isDeferred)
        return success;
    m_isCounted = !previous && !request.isCountOnly;
    m_frameWidth = width;
    const DSPerformanceTimer timer(RDReportDocument::of(*m_subreport.getSubreportDocument()), DSPhase::subreport,
        static_cast<DSPerformanceTimer::Counts>(m_isCounted));
    if (m_sharedValues)
        m_variablesBefore = TRY(request.context.createFormulaVariable(VariablesKind::printing));
    return storeSubreportError(formatContent(request));
}

// Returns null when the run was cancelled before the data was read.
KTResult<DSDataSourceBase*> PFFormattedInPlaceSubReportObject::readData(PFObjectRequest& request)
{
    DSDataSourceBase* source = nullptr;
    {
        const SharedValuesScope scope(m_subreport, m_sharedValues);
        source = TRY(getSubreportDataSource(m_subreport, request.context, DSMissingSource::create));
    }
    KTCode code = source->getDataSourceManager().checkForChanges(source, request.reportParameters);
    if (code.succeeded() && request.context.getDataSource()->usesPartialData() && !source->isComplete()) {
        source->invalidateDataSource();
        return nullptr;
    }
    if (code.succeeded())
        code = source->startBackgroundProcessing();
    if (code.failed())
        return KTRStoreError(codes::subreportReadingFailed, code);
    return source->isCancelled() ? nullptr : source;
}

// What goes on takes the shared variables as they are now: a subreport beside it may have changed them since.
static KTResult<std::shared_ptr<const PFPageStartInfo>> takeSharedVariables(
    const std::shared_ptr<const PFPageStartInfo>& rest, DSDataContext& context)
{
    if (!rest->variables)
        return rest;
    const auto shared = TRY(context.createFormulaVariable(VariablesKind::shared));
    auto start = std::make_shared<PFPageStartInfo>(*rest);
    start->variables = FLFormulaVariableValueSet::create(*rest->variables, VariablesKind::printing);
    start->variables->setOwner(nullptr); // so that it holds the shared variables itself
    start->variables->refreshFrom(shared.get());
    return std::shared_ptr<const PFPageStartInfo>(std::move(start));
}

KTResult<std::shared_ptr<const PFPageStartInfo>> PFFormattedInPlaceSubReportObject::findPageStart(
    const PFObjectRequest& request) const
{
    auto start = std::make_shared<PFPageStartInfo>();
    start->run = std::make_shared<PFNumberingRun>();
    if (const PFFormattedReportObjectState* previous = request.previous.findState(m_subreport))
        *start = *TRY(takeSharedVariables(previous->subreportPageStart, request.context));
    // If this page was formatted before, the start of the next one knows how many pages the subreport takes, unless its
    // numbers begin anew in between.
    const PFFormattedReportObjectState* known = request.following ? request.following->findState(m_subreport) : nullptr;
    if (known && known->subreportPageStart
        && known->subreportPageStart->numberInRun == start->numberInRun + request.columnsLeft + 1)
        start->run = known->subreportPageStart->run;
    return std::shared_ptr<const PFPageStartInfo>(std::move(start));
}

// Tries whether the rest of a subreport would fit on a page, below the part that has been formatted.
static KTResult<bool> fitsOnePage(
    PFPageBuilder::Setup setup, const PFPageStartInfo& rest, Twips heightBefore, DSDataContext& context)
{
    setup.bodySize.height = setup.wholeHeight - heightBefore;
    setup.isCountOnly = true;
    setup.repeatsGroupHeaders = false;
    if (setup.bodySize.height < 1)
        return false;
    const auto variables = TRY(context.createFormulaVariable(VariablesKind::printing)); // it may change shared ones
    const PFBuiltPage built = TRY(PFPageBuilder(setup, rest).formatPage());
    TRY(context.prepareFormulaVariables(variables.get()));
    return !built.next;
}

// Formats a page. If its first group is kept together and doesn't fit, the page is empty, so that the subreport begins
// on the next one. A group that fits on no page begins here.
static KTResult<PFBuiltPage> formatFirstPage(
    PFPageBuilder::Setup setup, const PFPageStartInfo& start, DSDataContext& context)
{
    PFBuiltPage built = TRY(PFPageBuilder(setup, start).formatPage());
    if (!setup.mayMoveFirstGroup || !built.page || !built.next || built.page->getContentHeight() > 0)
        return built;
    const auto variables = TRY(context.createFormulaVariable(VariablesKind::printing));
    PFPageBuilder::Setup onOwnPage = setup;
    onOwnPage.bodySize.height = setup.wholeHeight;
    onOwnPage.isCountOnly = true;
    const PFBuiltPage whole = TRY(PFPageBuilder(onOwnPage, start).formatPage());
    TRY(context.prepareFormulaVariables(variables.get()));
    if (!whole.page || whole.page->getContentHeight() > 0)
        return built;
    setup.mayMoveFirstGroup = false;
    return PFPageBuilder(setup, start).formatPage();
}

// Goes on to the first page that shows something, or to the last one.
static KTCode passBlankPages(const PFPageBuilder::Setup& setup, PFBuiltPage& built)
{
    for (std::shared_ptr<const PFPageStartInfo> last; built.next && built.page && built.page->isBlank();) {
        if (last && last->startsAtSamePlace(*built.next))
            break; // Nothing fits the frame.
        last = built.next;
        built = TRY(PFPageBuilder(setup, *last).formatPage());
    }
    return success;
}

KTCode PFFormattedInPlaceSubReportObject::formatContent(PFObjectRequest& request)
{
    width = m_frameWidth;
    const Twips ownHeight = std::max(m_info.rect.height() - m_consumedHeight, 0);
    const Twips space = request.bottomLimit - top - getLook().borderExtents.bottom;
    const bool mayContinue = getObjectFormat().canGrow || ownHeight > space;
    const TwipSize frame {getContentRect().width(), (mayContinue ? space : ownHeight) - getVerticalInsets()};
    height = ownHeight;
    continuesOnNextPage = false;
    m_page = nullptr;
    m_mustMove = mayContinue && frame.height < 1;
    DSDataSourceBase* source = frame.width < 1 || frame.height < 1 ? nullptr : TRY(readData(request));
    if (!source)
        return success;

    const std::shared_ptr<const PFPageStartInfo> start = TRY(findPageStart(request));
    PFPageBuilder::Setup setup {*source, request.reportParameters, frame};
    setup.isEmbedded = true;
    setup.isRestLost = !mayContinue || request.isRestLost;
    setup.left = request.sectionLeft + getContentRect().left;
    if (const Twips onPaper = request.sectionWidth - getContentRect().left; onPaper > 0)
        setup.widthOnPaper = std::min(frame.width, onPaper);
    setup.seenWidth = std::min(frame.width, request.seenWidth - getContentRect().left);
    setup.paperWidth = std::min(frame.width, request.paperWidth - getContentRect().left);
    setup.mayBeAtTop = request.isAtTop;
    setup.mayMoveFirstGroup = !request.isAtTop && mayContinue && !request.isBlankCheck && !continuedFromPreviousPage;
    setup.wholeHeight = request.pageHeight - getVerticalInsets();
    setup.isCountOnly = request.isCountOnly && !request.isLeftOutIfBlank;
    setup.isTotalPageCountKnown = request.isTotalPageCountKnown;
    setup.options.includeFieldValues = request.includesFieldValues;
    const RDReportDocument::DataContextScope scope(
        RDReportDocument::of(*m_subreport.getReport()->getDocument()), &request.context);
    PFBuiltPage built = TRY(formatFirstPage(setup, *start, request.context));
    setup.mayMoveFirstGroup = false;
    if (request.isBlankCheck)
        TRY(passBlankPages(setup, built));
    m_page = std::move(built.page);
    m_lastStart = m_page && (m_page->isLastPage || built.resetsNumberingAfter) ? start : nullptr;
    if (m_page && !request.isCountOnly)
        m_page->isJapanese |= TRY(source->getReader().hasKana());
    if (!built.next)
        source->endReading();
    const bool hasSections = m_page && m_page->getContentHeight() > 0;
    if (m_subreport.isBlankWithoutRecords && !built.next && (source->getNRecordsTotalled() == 0 || !hasSections))
        m_hasContent = false;
    if (!m_page)
        return success;
    width = std::max(width, m_page->getWidthOfGrids() + m_info.insets.left + m_info.insets.right);

    const Twips needed = m_page->getContentHeight() + getVerticalInsets();
    if (!built.next || !mayContinue) {
        if (m_hasContent)
            height = std::max(ownHeight, needed);
        return success;
    }
    const bool isKept = hasSections && staysWhole(request, needed);
    const bool fits = isKept && !built.endsAtRequestedBreak
        && TRY(fitsOnePage(setup, *built.next, m_page->getContentHeight(), request.context));
    m_mustMove = !hasSections || fits;
    request.next.fitsNoPage = request.next.fitsNoPage || (isKept && !fits);
    cut(request, needed, {.hasMoreContent = true, .subreportPageStart = built.next, .sharedValues = m_sharedValues});
    return success;
}

KTResult<bool> PFFormattedInPlaceSubReportObject::fitAtPageBreak(PFObjectRequest& request)
{
    // Another object has moved the end of the page up, so the subreport must break earlier.
    if (m_page && !m_mustMove && m_page->getContentHeight() + getVerticalInsets() > getSpaceBeforeCut(request)) {
        TRY(undoEffects(request));
        TRY(storeSubreportError(formatContent(request)));
    }
    if (m_mustMove)
        return false;
    return continuesOnNextPage && request.next.findState(m_subreport)->hasMoreContent
        ? KTResult<bool>(true)
        : PFFormattedReportObject::fitAtPageBreak(request);
}

KTCode PFFormattedInPlaceSubReportObject::withdraw(PFObjectRequest& request)
{
    if (std::exchange(m_isCounted, false)) {
        RDReportDocument& document = RDReportDocument::of(*m_subreport.getSubreportDocument());
        DSPerformanceStatistics::of(document).uncount(DSPhase::subreport);
    }
    return undoEffects(request);
}

bool PFFormattedInPlaceSubReportObject::isBlank() const
{
    // One that prints nothing without records has no page.
    const bool isUnknown = isDeferred || m_mustMove || continuesOnNextPage;
    return !isVisible() || (!isUnknown && (!m_page || m_page->isBlank()));
}

// On a page that is only counted, sections of fixed size have no objects.
bool PFFormattedInPlaceSubReportObject::takesRoom() const
{
    return !isBlank() || (isVisible() && m_page && m_page->getContentHeight() > 0);
}

// The subreport may have ended in an attempt that was repeated with less space, so its pages are counted only now.
void PFFormattedInPlaceSubReportObject::settle()
{
    if (m_lastStart)
        m_lastStart->run->pageCount = m_lastStart->numberInRun;
}

KTCode PFFormattedInPlaceSubReportObject::runAgain(PFObjectRequest& request)
{
    m_variablesBefore = TRY(request.context.createFormulaVariable(VariablesKind::printing));
    TRY(PFFormattedReportObject::withdraw(request));
    return storeSubreportError(formatContent(request));
}

KTCode PFFormattedInPlaceSubReportObject::undoEffects(PFObjectRequest& request)
{
    if (m_variablesBefore)
        TRY(request.context.prepareFormulaVariables(m_variablesBefore.get()));
    return PFFormattedReportObject::withdraw(request);
}

// The subreport counts as one place in the main report's page.
std::int32_t PFFormattedInPlaceSubReportObject::findText(
    std::u16string_view text, std::int32_t start, KTCase letterCase, bool wholeWord) const
{
    PFTextPosition position;
    const bool isFound = m_page && isVisible() && start == 0
        && m_page->searchText(text, position, PFFormattedPage::Direction::forward, letterCase, wholeWord);
    return isFound ? 0 : KTString::notFound;
}

TwipRect PFFormattedInPlaceSubReportObject::getDrawnRect() const
{
    const TwipRect content = getContentRect();
    const TwipSize area {content.width(), content.height()};
    const TwipSize drawn = m_page ? m_page->getDrawnSize(area) : area;
    return {content.left, content.top, content.left + drawn.width, content.top + drawn.height};
}

void PFFormattedInPlaceSubReportObject::draw(KTPort& port, const TwipRect& content) const
{
    if (!m_page)
        return;
    const TwipRect designed = getContentRect();
    port.save();
    TwipRect clip = getDrawnRect().offsetBy(content.left - designed.left, content.top - designed.top);
    clip.right += PFFormattedSection::halfLine;
    clip.bottom += PFFormattedSection::halfLine;
    port.intersectClipRect(clip);
    m_page->drawPage(port, {content.left, content.top});
    port.restore();
}

void PFFormattedInPlaceSubReportObject::dumpContent(KTString& out, TwipPoint offset, std::size_t depth) const
{
    out += u'\n';
    const TwipRect content = getContentRect().offsetBy(offset.x, offset.y);
    if (m_page)
        m_page->dump(out, {content.left, content.top}, depth + 1);
}

// --- On demand

PFFormattedOnDemandSubReportObject::PFFormattedOnDemandSubReportObject(const PFReportObjectInfo& info, Look look)
    : PFFormattedLinesObject(info, std::move(look))
    , PFSubreportLink(info)
{
}

KTCode PFFormattedOnDemandSubReportObject::format(PFObjectRequest& request)
{
    constexpr std::int32_t noLineLimit = 0;
    m_hasContent = !lacksRecord(m_subreport, request.context);
    if (!isVisible())
        return success;
    TRY(storeSubreportError(prepareLink(request.context, nullptr)));
    if (resumeLines(request, noLineLimit) || !getLook().fontColour->font)
        return success;
    KTResult<KTString> caption = m_subreport.evaluateCaption({KTRef<FLRecordContext>(&request.context)});
    TRY(storeSubreportError(caption.code()));

    RDParagraphFormat paragraph;
    const VXAlignment alignment = getObjectFormat().horizontalAlignment;
    paragraph.alignment = alignment == vxDefaultAlign ? vxHorCenterAlign : alignment;
    auto layout = std::make_shared<RDScriptTextLayout>();
    layout->format(*caption, {*getLook().fontColour}, paragraph, getLineWidth());
    showLines(std::move(layout), noLineLimit);
    return success;
}

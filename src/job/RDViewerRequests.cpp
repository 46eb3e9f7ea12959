/*
 * Answers page viewers: it renders pages and the group tree, searches, and follows drill-downs.
 * Requests share one path, which refuses to start during another job, applies the request's
 * selection and then asks a viewer route inside a page job. The jobs, their state and the binding
 * belong to the RDExportSettings behind m_jobs, so requests on the same object affect each other.
 * A cancelled job may still end in success, which is why several methods check the answer or the
 * cancel flag before they return.
 */
#include "job/RDViewerRequests.h"

#include "job/RDExportSettings.h"
#include "ktlib/base/KTError.h"
#include "ktlib/base/KTScope.h"
#include "ktlib/files/KTMemFile.h"
#include "messages/datasource.h"
#include "messages/ktlib.h"
#include "messages/output.h"
#include "print/route/PFViewerRoute.h"
#include "print/status/DSStatusSink.h"
#include "print/totaller/DSGroupTree.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/definition/RDViewerSelection.h"

using Bytes = RDViewerRequests::Bytes;

template <typename Result, typename Ask>
KTResult<Result> RDViewerRequests::run(const PFViewRequest& request, Ask ask)
{
    TRY(m_jobs.refuseWhileRunning());
    RDViewerSelection::of(m_jobs.m_document).apply(request.selectionFormula);
    // Starts as 0, false, empty or without a value, and stays so when the job ends in success
    // before ask has answered. Callers rely on this to recognise a cancel.
    Result result {};
    TRY(m_jobs.runJob(RDExportSettings::JobKind::pageRequest, [&] {
        return m_jobs.runViewerRoute(request.view, [&](PFViewerRoute& route) -> KTCode {
            result = TRY(ask(route));
            return success;
        });
    }));
    return result;
}

// --- Pages

KTResult<std::uint32_t> RDViewerRequests::ensurePage(const PFViewRequest& request, std::uint32_t pageNumber)
{
    return run<std::uint32_t>(request, [&](PFViewerRoute& route) { return route.ensurePage(pageNumber); });
}

KTResult<std::uint32_t> RDViewerRequests::getLastPageNumber(const PFViewRequest& request)
{
    const std::uint32_t last =
        TRY(run<std::uint32_t>(request, [](PFViewerRoute& route) { return route.getLastPageNumber(); }));
    // The number is still returned after a cancel. The state tells the host that it may not be the
    // last page of the whole report.
    if (m_jobs.m_isCancelled)
        m_jobs.setState(vxPrintingCancelled);
    return last;
}

PFEncapsulationProperties RDViewerRequests::getProperties() const
{
    // Read anew for each request, so changed page options take effect with the next one.
    const RDExportSettings::PageEngineOptions& options = m_jobs.pageEngineOptions;
    return {.imageOptions = options.imageOptions,
        .valueFormat = options.valueFormat.value_or(PFEncapsulationProperties::laidOutStrings),
        .placeholders = options.placeholders};
}

KTResult<bool> RDViewerRequests::isMissingTotalPageCount(const PFViewRequest& request, std::uint32_t pageNumber)
{
    return run<bool>(
        request, [&](PFViewerRoute& route) { return route.isMissingTotalPageCount(pageNumber, getProperties()); });
}

KTResult<Bytes> RDViewerRequests::renderPage(const PFViewRequest& request, std::uint32_t pageNumber, PageReader reader)
{
    PFEncapsulationProperties properties = getProperties();
    properties.cutsClippedText = properties.keepsPictureFiles = reader == PageReader::translator;
    // Any placeholders a translator's host asked for are narrowed to the total page count; 0 stays
    // 0.
    if (reader == PageReader::translator
        && properties.placeholders != 0) // Nobody could ask again for what is left out.
        properties.placeholders = PFEncapsulationProperties::delaysTotalPageCount;
    // These two carry facts about the route out of the job, since the route is gone when render
    // returns.
    bool isStoppedByHost = false;
    std::uint32_t reached = 0;
    // May run twice. It captures properties by reference, so the second run uses the placeholders
    // changed in between.
    auto render = [&](std::uint32_t number) {
        return run<Bytes>(request, [&](PFViewerRoute& route) -> KTResult<Bytes> {
            KTResult<Bytes> page = route.renderPage(number, 1, properties, &request.view);
            isStoppedByHost = route.isStoppedByHost;
            // Kept as a result instead of using TRY, because the route must be asked how far it
            // got before the cancel is passed on.
            if (page.code() == codes::userCancelled)
                reached = TRY(route.countPagesBeforeCancel());
            return page;
        });
    };
    Bytes bytes = TRY(render(pageNumber));
    if (isStoppedByHost)
        m_jobs.discardEmptyData();
    // Only a viewer gets a substitute page, and only if at least one page was finished before the
    // cancel.
    if (bytes.empty() && reached > 0 && reader == PageReader::viewer) {
        properties.placeholders = PFEncapsulationProperties::delaysTotalPageCount; // The rest isn't to be formatted.
        // Never goes past what was reached: page 40 with 12 reached gives 12, while page 5 gives
        // 5.
        bytes = TRY(render(std::min(reached, pageNumber)));
        // Marks the answer as incomplete, although a page is returned.
        m_jobs.setState(vxPrintingFailed);
    }
    if (bytes.empty())
        return KTRStoreError(codes::userCancelled);
    return bytes;
}

KTResult<Bytes> RDViewerRequests::renderTotaller(const PFViewRequest& request, const DSGroupPath& root,
    std::int32_t firstChild, std::int16_t depth, std::span<const std::uint16_t> limits)
{
    // The first child is turned from a number counted from 1 into an index from 0, so 4 becomes 3.
    // Smaller values than 1 and negative depths are raised, as the unsigned casts would turn them
    // into huge numbers.
    DSGroupTreeRequest wanted {.startPath = root,
        .startIndex = static_cast<std::uint32_t>(std::max(firstChild, 1) - 1),
        .extraDepth = static_cast<std::uint16_t>(std::max<std::int16_t>(depth, 0))};
    // Cut to the shorter of the two, so that surplus limits aren't written past the end of the
    // request's array.
    std::ranges::copy(limits.first(std::min(limits.size(), wanted.limits.size())), wanted.limits.begin());

    Bytes bytes = TRY(run<Bytes>(request, [&](PFViewerRoute& route) -> KTResult<Bytes> {
        // A route may have no status sink, in which case the tree is written without a message.
        if (DSStatusSink* sink = route.getStatusSink())
            sink->showGeneratingGroupTree();
        KTMemFile file;
        KTRecordArchive archive(file, pageFormatVersion);
        TRY(route.getDataSource()->exportTotaller(archive, wanted));
        return file.detach();
    }));
    if (m_jobs.m_state == vxPrintingCancelled)
        return KTRStoreError(codes::userCancelled);
    return bytes;
}

// --- Searches and drill-downs

KTResult<std::uint32_t> RDViewerRequests::findPageOfGroup(const PFViewRequest& request, const DSGroupPath& path)
{
    const std::uint32_t page = TRY(run<std::uint32_t>(request, [&](PFViewerRoute& route) -> KTResult<std::uint32_t> {
        auto found = route.findPageOfGroup(path);
        // Only a failed group lookup counts as "no such group". Other errors go to the caller with
        // their own code.
        if (found.code() != codes::groupLookupFailed)
            return TRY(std::move(found)).value_or(0);
        KTRIgnoreError(); // There is no such group.
        return 0;
    }));
    // Must come before the state is set to failed: after a cancel, page 0 doesn't prove that the
    // group is missing.
    if (page == 0 && m_jobs.m_isCancelled)
        return KTRStoreError(codes::userCancelled); // the group may exist
    if (page == 0)
        m_jobs.setState(vxPrintingFailed);
    return page;
}

template <typename Search>
KTResult<PFPagePlace> RDViewerRequests::search(const PFViewRequest& request, KTCode notFound, Search search)
{
    const std::optional<PFPagePlace> found = TRY(run<std::optional<PFPagePlace>>(request, search));
    // A hit is returned even if the job was cancelled meanwhile. Only an empty result needs the
    // cancel flag, to tell "stopped early" from "not there".
    if (found)
        return *found;
    if (m_jobs.m_isCancelled)
        return KTRStoreError(codes::userCancelled);
    m_jobs.setState(vxPrintingFailed);
    return KTRStoreError(notFound);
}

KTResult<PFPagePlace> RDViewerRequests::searchForText(
    const PFViewRequest& request, std::u16string_view text, PFPagePlace from, VXSearchDirection direction)
{
    using Direction = PFViewerRoute::Direction;
    return search(request, codes::textNotFound, [&](PFViewerRoute& route) {
        return route.findText(text, from, direction == vxBackward ? Direction::backward : Direction::forward);
    });
}

KTResult<PFPagePlace> RDViewerRequests::searchForFormula(
    const PFViewRequest& request, const KTString& text, PFPagePlace from)
{
    return search(
        request, codes::formulaSearchNotFound, [&](PFViewerRoute& route) -> KTResult<std::optional<PFPagePlace>> {
            // The text is taken back, so that it is not saved and keeps no field in use.
            RDFormulaFieldDefinition& formula = route.getDocument().getDefinition().getRecordSearchFormula();
            // Set up before the text is assigned, so the text is removed on each way out,
            // including a failed check. The search result is computed first, while the formula
            // still has its text.
            const KTAtEnd end([&] { formula.setFormulaText({}, FLSyntax::vortane); });
            formula.setFormulaText(text, FLSyntax::vortane);
            TRY(formula.check());
            return formula.hasCode() ? route.findRecordByFormula(formula, from) : std::optional<PFPagePlace>();
        });
}

KTResult<PFPageViewContext> RDViewerRequests::drillOnGraph(
    const PFViewRequest& request, std::uint32_t pageNumber, TwipPoint point)
{
    const auto target =
        TRY(run<std::optional<PFPageViewContext>>(request, [&](PFViewerRoute& route) -> KTResult<PFPageViewContext> {
            KTResult<PFPageViewContext> found = route.drillOnGraph(request.view, pageNumber, point);
            // Only a failed drill is reworded for the viewer. Other codes, a cancel among them,
            // keep their meaning.
            return found.code() == codes::drillFailed ? KTRStoreError(codes::noDetailData) : std::move(found);
        }));
    // The job ended in success without reaching an answer, so this is reported as a cancel and not
    // as missing detail data.
    if (!target)
        return KTRStoreError(codes::userCancelled);
    return *target;
}

// What viewers ask of a report.
#include "job/RDExportSettings.h"
#include "ktlib/base/KTError.h"
#include "ktlib/files/KTMemFile.h"
#include "messages/ktlib.h"
#include "messages/output.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "print/route/PFViewerRoute.h"
#include "print/totaller/DSGroupTree.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/definition/RDViewerSelection.h"

using Bytes = RDExportSettings::Bytes;

// --- The data of a view

KTResult<RDExportSettings::Run> RDExportSettings::obtainViewSource(const PFPageViewContext& view)
{
    // Binds the source of a view in up to two steps: first the report or the subreport at the
    // given place, then the group that was drilled into. Each step changes m_binding, so callers
    // must read it afterwards.
    DSDataSourceRefList& references = DataSourceManager::of(m_document).getReferences();
    // The document's list takes over the reference, and the binding points to the one in the list.
    auto enter = [&](std::unique_ptr<DSDataSourceRef> reference) {
        setBinding(&references.addOrReplace(std::move(reference)));
        return prepareBoundSource(FirstPass::read);
    };

    Run run;
    if (view.isSubreportView()) {
        std::unique_ptr<DSDataSourceRef> subreport;
        // The subreport is found by its position on a page of the containing view. This calls back
        // into obtainViewSource with a view that has just the containing group path, and rebinds
        // to that view on the way.
        TRY(runViewerRoute({.groupPath = view.containingGroupPath}, [&](PFViewerRoute& route) -> KTCode {
            const auto pageNumber = static_cast<std::uint32_t>(view.containingPageNumber);
            subreport = TRY(route.hitTestSubreport(pageNumber, {view.xOffset, view.yOffset}));
            return success;
        }));
        // Entered only after the inner route has ended, because that route holds the binding of
        // the containing view while it works.
        run = TRY(enter(std::move(subreport)));
    } else {
        run = TRY(obtainDataSource(FirstPass::read));
    }
    if (view.groupPath.empty())
        return run;
    // The group is looked up from the current binding, so within a subreport its path is relative
    // to the subreport bound above.
    return enter(TRY(m_binding->createForGroupPath(DSGroupPath(view.groupPath))));
}

KTCode RDExportSettings::runViewerRoute(
    const PFPageViewContext& view, const std::function<KTCode(PFViewerRoute&)>& work)
{
    Run run = TRY(obtainViewSource(view));
    // Declared before the route and therefore released after it, so the binding is held for as
    // long as the route exists.
    DSDataSourceRefHold hold(*m_binding);
    PFViewerRoute route(*run.source, *run.parameters);
    return runRoute(route, [&] { return work(route); });
}

// The common path of the requests below. runJob returns only a code, so the answer leaves through
// result. If a job ends in success without an answer, result keeps its initial value: 0, false,
// empty bytes or no value, which callers can take as a cancel.
template <typename Result, typename Ask>
KTResult<Result> RDExportSettings::runRequest(const PFViewRequest& request, Ask ask)
{
    TRY(refuseWhileRunning());
    // Applied before the job starts, so the data is obtained with the selection of this request.
    RDViewerSelection::of(m_document).apply(request.selectionFormula);
    Result result {};
    TRY(runJob(JobKind::pageRequest, [&] {
        return runViewerRoute(request.view, [&](PFViewerRoute& route) -> KTCode {
            result = TRY(ask(route));
            return success;
        });
    }));
    return result;
}

// --- Pages

KTResult<std::uint32_t> RDExportSettings::ensurePage(const PFViewRequest& request, std::uint32_t pageNumber)
{
    return runRequest<std::uint32_t>(request, [&](PFViewerRoute& route) { return route.ensurePage(pageNumber); });
}

KTResult<std::uint32_t> RDExportSettings::getLastPageNumber(const PFViewRequest& request)
{
    return runRequest<std::uint32_t>(request, [](PFViewerRoute& route) { return route.getLastPageNumber(); });
}

PFEncapsulationProperties RDExportSettings::getViewerProperties() const
{
    // Without a value format from the host, values are written as laid-out strings.
    return {.imageOptions = pageEngineOptions.imageOptions,
        .valueFormat = pageEngineOptions.valueFormat.value_or(PFEncapsulationProperties::laidOutStrings),
        .placeholders = pageEngineOptions.placeholders};
}

KTResult<bool> RDExportSettings::isMissingTotalPageCount(const PFViewRequest& request, std::uint32_t pageNumber)
{
    return runRequest<bool>(request,
        [&](PFViewerRoute& route) { return route.isMissingTotalPageCount(pageNumber, getViewerProperties()); });
}

KTResult<Bytes> RDExportSettings::renderPage(const PFViewRequest& request, std::uint32_t pageNumber, PageReader reader)
{
    PFEncapsulationProperties properties = getViewerProperties();
    // Sets both flags from one comparison: on for a translator, off for other readers.
    properties.cutsClippedText = properties.keepsPictureFiles = reader == PageReader::translator;
    Bytes bytes = TRY(runRequest<Bytes>(
        request, [&](PFViewerRoute& route) { return route.renderPage(pageNumber, 1, properties, &request.view); }));
    // A cancel may still leave a page to return. The state then says failed, although the bytes
    // are handed out.
    if (m_isCancelled)
        setState(vxPrintingFailed);
    if (bytes.empty())
        return KTRStoreError(codes::userCancelled);
    return bytes;
}

KTResult<Bytes> RDExportSettings::renderTotaller(const PFViewRequest& request, const DSGroupPath& root,
    std::int32_t firstChild, std::int16_t depth, std::span<const std::uint16_t> limits)
{
    // Children are counted from 1 outside and from 0 in the request: 3 becomes 2, while 1, 0 and
    // negative numbers all become 0. A negative depth becomes 0 too.
    DSGroupTreeRequest wanted {.startPath = root,
        .startIndex = static_cast<std::uint32_t>(std::max(firstChild, 1) - 1),
        .extraDepth = static_cast<std::uint16_t>(std::max<std::int16_t>(depth, 0))};
    // Copies no more limits than the request has room for. Levels without a given limit keep their
    // initial value.
    std::ranges::copy(limits.first(std::min(limits.size(), wanted.limits.size())), wanted.limits.begin());

    Bytes bytes = TRY(runRequest<Bytes>(request, [&](PFViewerRoute& route) -> KTResult<Bytes> {
        KTMemFile file;
        KTRecordArchive archive(file, pageFormatVersion);
        TRY(route.getDataSource()->exportTotaller(archive, wanted));
        return file.detach();
    }));
    // A job can succeed although it was cancelled, so the state decides whether the tree may be
    // returned.
    if (m_state == vxPrintingCancelled)
        return KTRStoreError(codes::userCancelled);
    return bytes;
}

// --- Searches and drill-downs

KTResult<std::uint32_t> RDExportSettings::findPageOfGroup(const PFViewRequest& request, const DSGroupPath& path)
{
    const std::uint32_t page =
        TRY(runRequest<std::uint32_t>(request, [&](PFViewerRoute& route) -> KTResult<std::uint32_t> {
            // A failed lookup and a group without a page both end as 0. The stored error is
            // cleared, since the request itself succeeds.
            const auto found = route.findPageOfGroup(path);
            if (found.succeeded())
                return found->value_or(0);
            KTRIgnoreError();
            return 0;
        }));
    // Page 0 is returned as a success, and only the state shows the host that nothing was found.
    if (page == 0)
        setState(vxPrintingFailed);
    return page;
}

template <typename Search>
KTResult<PFPagePlace> RDExportSettings::search(const PFViewRequest& request, KTCode notFound, Search search)
{
    // An empty optional means that nothing was found, which keeps it apart from a real place on a
    // page.
    const std::optional<PFPagePlace> found = TRY(runRequest<std::optional<PFPagePlace>>(request, search));
    if (found)
        return *found;
    setState(vxPrintingFailed);
    return KTRStoreError(notFound);
}

KTResult<PFPagePlace> RDExportSettings::searchForText(
    const PFViewRequest& request, std::u16string_view text, PFPagePlace from, VXSearchDirection direction)
{
    using Direction = PFViewerRoute::Direction;
    return search(request, codes::textNotFound, [&](PFViewerRoute& route) {
        // Any direction other than backward searches forward.
        return route.findText(text, from, direction == vxBackward ? Direction::backward : Direction::forward);
    });
}

KTResult<PFPagePlace> RDExportSettings::searchForFormula(
    const PFViewRequest& request, const KTString& text, PFPagePlace from)
{
    return search(
        request, codes::formulaSearchNotFound, [&](PFViewerRoute& route) -> KTResult<std::optional<PFPagePlace>> {
            // The text is taken back, so that it is not saved and keeps no field in use.
            RDFormulaFieldDefinition& formula = route.getDocument().getDefinition().getRecordSearchFormula();
            formula.setFormulaText(text, FLSyntax::vortane);
            // Its TRY returns from find alone. Called directly in the outer function, a failed
            // check would skip the line that takes the text back.
            auto find = [&]() -> KTResult<std::optional<PFPagePlace>> {
                TRY(formula.check());
                // A formula without code, such as one from an empty text, finds nothing instead of
                // being run.
                return formula.hasCode() ? route.findRecordByFormula(formula, from) : std::optional<PFPagePlace>();
            };
            auto found = find();
            formula.setFormulaText({}, FLSyntax::vortane);
            return found;
        });
}

KTResult<PFPageViewContext> RDExportSettings::drillOnGraph(
    const PFViewRequest& request, std::uint32_t pageNumber, TwipPoint point)
{
    // The optional tells a job that never got an answer from one that found a context, which a
    // default context couldn't do.
    const auto target = TRY(
        runRequest<std::optional<PFPageViewContext>>(request, [&](PFViewerRoute& route) -> KTResult<PFPageViewContext> {
            KTResult<PFPageViewContext> found = route.drillOnGraph(request.view, pageNumber, point);
            // Whatever the reason for the failure, the viewer is told that there is no detail
            // data.
            return found.failed() ? KTRStoreError(codes::noDetailData) : std::move(found);
        }));
    if (!target)
        return KTRStoreError(codes::userCancelled);
    return *target;
}

#include "lumo/RDReportSource.h"

#include "automation/output/Output.h"
#include "interfaces/IReport.h"
#include "job/RDExportSettings.h"
#include "ktlib/base/KTScope.h"
#include "lumo/RDReportDocumentProxy.h"
#include "lumo/ViewerInterfaces.h"
#include "platform/com/ErrorInfo.h"
#include "platform/com/Listeners.h"
#include "platform/com/SafeArray.h"
#include "reportdef/containers/document/RDReportDocument.h"

#include <ranges>

namespace {

using Events = IVortaneReportSourceEvents;
using Text = std::u16string_view;

KTResult<PFPageViewContext> parseView(Text branch, Text subreport)
{
    PFPageViewContext view {.groupPath = parseGroupPath(branch)};
    if (subreport.empty())
        return view;
    std::vector<Text> fields;
    for (auto field : std::views::split(subreport, u':'))
        fields.emplace_back(field.begin(), field.end());
    if (fields.size() < 4)
        return refusals::invalidArgument;
    const std::size_t pageField = fields.size() == 4 ? 2 : 3;
    const std::vector<std::uint32_t> page = parseGroupPath(fields[pageField]);
    const std::vector<std::uint32_t> offsets = parseGroupPath(fields[pageField + 1]);
    if (page.empty() || offsets.size() < 2 || fields[pageField + 1].ends_with(u'-'))
        return refusals::invalidArgument;
    view.reportName = fields[1];
    if (fields.size() > 4)
        view.containingGroupPath = parseGroupPath(fields[2]);
    view.containingPageNumber = static_cast<std::int32_t>(page[0]);
    view.xOffset = static_cast<Twips>(offsets[0]);
    view.yOffset = static_cast<Twips>(offsets[1]);
    return view;
}

std::uint32_t toPageNumber(std::int32_t given) { return static_cast<std::uint32_t>(std::max(given, 1)); }

class ReportSource final : public RDReportSource,
                           public IVortaneReportSource,
                           public IVortaneReportSourceEx2,
                           public IVortaneReportProperties,
                           public IVortaneReportSourceProperties4,
                           public IVortaneReportPrinterPort,
                           public IVortaneReportPrinterPortEx,
                           public IVortaneReportExport {
public:
    explicit ReportSource(RDReportDocumentProxy& report)
        : m_report(report)
        , m_sourceEvents(report, Events::iid)
        , m_exportEvents(report, IVortaneReportExportEvents::iid)
    {
    }

    void* findInterface(const plat::Guid&) override;
    HResult queryInterface(const plat::Guid& id, void** out) override
    {
        return m_report.externalQueryInterface(id, out);
    }
    std::uint32_t addRef() override { return m_report.externalAddRef(); }
    std::uint32_t release() override { return m_report.externalRelease(); }

    // --- IVortaneReportSource
    HResult getPage(Cookie cookie, Text branch, Text formula, std::int32_t page, std::int16_t) override
    {
        return viewGetPage({plain, cookie, branch, {}, formula}, page);
    }
    HResult getTotaller(
        Cookie cookie, Text branch, Text formula, Text, std::int32_t first, std::int16_t depth, Unused) override
    {
        return viewGetTotaller({plain, cookie, branch, {}, formula}, first, depth);
    }
    HResult getLastPageNumber(Cookie cookie, Text branch, Text formula, std::int16_t) override
    {
        return viewGetLastPageNumber({plain, cookie, branch, {}, formula});
    }
    HResult findGroup(Cookie cookie, Text branch, Text formula, Text groupPath, std::int16_t) override
    {
        return viewFindGroup({plain, cookie, branch, {}, formula}, groupPath);
    }
    HResult findText(Cookie cookie, Text branch, Text formula, std::int32_t page, std::int32_t instance, Text text,
        VXSearchDirection direction, std::int16_t) override
    {
        return viewFindText({plain, cookie, branch, {}, formula}, {toPageNumber(page), instance}, text, direction);
    }
    HResult drillGraph(
        Cookie cookie, Text branch, Text formula, std::int32_t page, Twips x, Twips y, std::int16_t) override
    {
        return viewDrill({plain, cookie, branch, {}, formula}, page, {x, y});
    }
    HResult refresh(Cookie) override;
    HResult cancel(Cookie) override;

    // --- IVortaneReportSourceEx and IVortaneReportSourceEx2
    HResult getPage(
        Cookie cookie, Text branch, Text subreport, Text formula, Unused, std::int32_t page, Unused) override
    {
        if (m_report.check(VCOMGuard::alive).succeeded())
            getJob().pageEngineOptions.valueFormat = vxAllowComplexFieldFormatting;
        return viewGetPage({extended, cookie, branch, subreport, formula}, page);
    }
    HResult getTotaller(Cookie cookie, Text branch, Text subreport, Text formula, Unused, std::int32_t first,
        std::int16_t depth, Unused) override
    {
        return viewGetTotaller({extended, cookie, branch, subreport, formula}, first, depth);
    }
    HResult getLastPageNumber(Cookie cookie, Text branch, Text subreport, Text formula, Unused, Unused) override
    {
        return viewGetLastPageNumber({extended, cookie, branch, subreport, formula});
    }
    HResult findGroup(Cookie cookie, Text branch, Text subreport, Text formula, Unused, Text groupPath, Unused) override
    {
        return viewFindGroup({extended, cookie, branch, subreport, formula}, groupPath);
    }
    HResult findText(Cookie cookie, Text branch, Text subreport, Text formula, Unused, std::int32_t page,
        std::int32_t instance, Text text, VXSearchDirection direction, Unused) override
    {
        return viewFindText(
            {extended, cookie, branch, subreport, formula}, {toPageNumber(page), instance}, text, direction);
    }
    HResult drillGraph(Cookie cookie, Text branch, Text subreport, Text formula, Unused, std::int32_t page, Twips x,
        Twips y, Unused, Unused, Unused) override
    {
        return viewDrill({extended, cookie, branch, subreport, formula}, page, {x, y});
    }
    HResult drillMap(Cookie cookie, Text branch, Text subreport, Text formula, Unused, std::int32_t page, Twips x,
        Twips y, Unused, Unused, Unused) override
    {
        return viewDrill({extended, cookie, branch, subreport, formula}, page, {x, y});
    }
    HResult search(Cookie, Text branch, Text subreport, Text formula, Unused, std::int32_t page, std::int32_t instance,
        Text searchFormula, Unused, Unused) override;
    HResult exportReport(Cookie, Text, Text, Text, Unused, Unused, Unused) override { return refuse(); }
    HResult getExportFormats(Cookie) override { return refuse(); }
    HResult refresh(Cookie cookie, Unused) override { return refresh(cookie); }
    HResult update(Cookie) override;

    // --- Properties
    HResult getTitle(Bstr&) override;
    HResult getImageType(VXImageType&) override;
    HResult supportsSelectionFormula(bool& answer) override { return give(answer, false); }
    HResult supportsExport(bool&) override { return refuse(); }
    HResult supportsSearchExpert(bool&) override { return refuse(); }
    HResult setContainer(IUnknown*) override { return refuse(); }
    HResult supportsExportInDrilldownViews(bool& answer) override { return give(answer, true); }
    HResult supportsExportPageRanges(bool& answer) override { return give(answer, true); }
    HResult requestSmartImageHandling(bool) override { return S_OK; }

    // --- Printing
    HResult print(Text branch, std::int16_t) override { return printView(IVortaneReportPrinterPort::iid, branch, {}); }
    HResult print(Text branch, std::int16_t, Text subreport) override
    {
        return printView(IVortaneReportPrinterPortEx::iid, branch, subreport);
    }
    HResult getPrinterName(Bstr& name) override { return getReport()->get_PrinterName(name); }
    HResult getDriverName(Bstr& name) override { return getReport()->get_DriverName(name); }
    HResult getPortName(Bstr& name) override { return getReport()->get_PortName(name); }
    HResult getPaperOrientation(VXPaperOrientation& value) override { return getReport()->get_PaperOrientation(value); }
    HResult getPaperSize(VXPaperSize& value) override { return getReport()->get_PaperSize(value); }

    // --- IVortaneReportExport
    HResult exportView(std::int32_t window, Text branch, Text subreport, Text, Unused) override;
    HResult setReportSource(IUnknown*) override { return S_OK; }
    HResult getFileName(Bstr& name) override { return clear(name); }
    HResult setFileName(Text) override { return S_OK; }
    HResult getExportType(Variant& format, Variant&) override { return clear(format); }
    HResult setExportType(Unused, Unused) override { return S_OK; }

private:
    static constexpr const plat::Guid& plain = IVortaneReportSource::iid;
    static constexpr const plat::Guid& extended = IVortaneReportSourceEx::iid;

    struct Request {
        const plat::Guid& interfaceId;
        Cookie cookie;
        Text branch = {};
        Text subreport = {};
        Text formula = {};
    };
    struct Answer {
        Events::Description description;
        Variant data;
        Variant parameter = {};
    };
    using Ask = std::function<KTResult<Answer>(const PFViewRequest&)>;

    RDExportSettings& getJob() const { return RDExportSettings::of(m_report.getReportDocument()); }
    Ref<IReport> getReport() { return plat::query<IReport>(static_cast<IVortaneReportSource*>(this)); }
    HResult run(const plat::Guid& interfaceId, const std::function<KTCode()>& work, VCOMGuard = VCOMGuard::alive);
    HResult refuse();
    HResult give(bool& answer, bool value);
    static HResult clear(auto& value)
    {
        value = {};
        return S_OK;
    }

    HResult bind(const Request&, const Ask&);
    HResult callSink(Cookie, const std::function<HResult(Events&)>&) const;
    HResult viewGetPage(const Request&, std::int32_t pageNumber);
    HResult viewGetTotaller(const Request&, std::int32_t firstChild, std::int16_t depth);
    HResult viewGetLastPageNumber(const Request&);
    HResult viewFindGroup(const Request&, Text groupPath);
    HResult viewFindText(const Request&, PFPagePlace from, Text, VXSearchDirection);
    HResult viewDrill(const Request&, std::int32_t pageNumber, TwipPoint);
    HResult printView(const plat::Guid& interfaceId, Text branch, Text subreport);
    HResult fireExportEvent(VXPrintingProgress) const;

    RDReportDocumentProxy& m_report;
    KTConnectionPoint m_sourceEvents;
    KTConnectionPoint m_exportEvents;
};

void* ReportSource::findInterface(const plat::Guid& id)
{
    void* found = nullptr;
    auto find = [&]<typename... Interfaces>(
                    Interfaces*... interfaces) { ((found = id == Interfaces::iid ? interfaces : found), ...); };
    find.operator()<IVortaneReportSource, IVortaneReportSourceEx, IVortaneReportSourceEx2, IVortaneReportProperties>(
        this, this, this, this);
    find.operator()<IVortaneReportSourceProperties4, IVortaneReportPrinterPort, IVortaneReportPrinterPortEx,
        IVortaneReportExport>(this, this, this, this);
    return found;
}

HResult ReportSource::run(const plat::Guid& interfaceId, const std::function<KTCode()>& work, VCOMGuard guard)
try {
    const VCOMCallHold hold(m_report);
    KTCode code = m_report.check(guard);
    if (code.succeeded())
        code = work();
    return code.failed() ? toHostResult(interfaceId, code) : S_OK;
} catch (...) {
    return exceptionToHostResult(interfaceId);
}

HResult ReportSource::refuse()
{
    return run(extended, [] { return refusals::notImplemented; });
}

// --- Requests that are answered through the viewer's sink

HResult ReportSource::callSink(Cookie cookie, const std::function<HResult(Events&)>& call) const
{
    KTConnectionPoint::Walk sinks(m_sourceEvents);
    while (const Ref<IUnknown> sink = sinks.next()) {
        if (sinks.getCookie() == cookie)
            return plat::callListener([&] { return call(static_cast<Events&>(*sink)); });
    }
    return S_OK;
}

Bstr describeFailure(HResult result)
{
    Bstr text;
    if (const Ref<plat::IErrorInfo> info = plat::getErrorInfo())
        (void)info->getDescription(text);
    if (!text.view().empty())
        return text;
    char number[24];
    std::snprintf(number, sizeof number, "Error 0x%08X", static_cast<unsigned>(result));
    return Bstr(KTString::fromUtf8(number).view());
}

HResult ReportSource::bind(const Request& request, const Ask& ask)
{
    auto send = [&](const Answer& answer) {
        return callSink(request.cookie, [&](Events& sink) {
            return sink.onDataAvailable(std::int32_t {answer.description}, answer.data, answer.parameter);
        });
    };
    return run(request.interfaceId, [&]() -> KTCode {
        const PFViewRequest wanted {TRY(parseView(request.branch, request.subreport)), request.formula};
        const KTAtEnd stop(
            [&] { (void)callSink(request.cookie, [](Events& sink) { return sink.onStopBinding(S_OK, {}); }); });
        (void)callSink(request.cookie, [](Events& sink) { return sink.onStartBinding(0); });
        const HResult result = run(request.interfaceId, [&]() -> KTCode { return toCode(send(TRY(ask(wanted)))); });
        if (failed(result))
            (void)send({Events::result, static_cast<std::int32_t>(result), describeFailure(result)});
        return success;
    });
}

Variant toVariant(std::uint32_t pageNumber) { return static_cast<std::int32_t>(pageNumber); }

HResult ReportSource::viewGetPage(const Request& request, std::int32_t pageNumber)
{
    return bind(request, [&](const PFViewRequest& view) -> KTResult<Answer> {
        return Answer {Events::bytes,
            bytesToVariant(
                TRY(getJob().viewer.renderPage(view, toPageNumber(pageNumber), RDViewerRequests::PageReader::viewer)))};
    });
}

HResult ReportSource::viewGetTotaller(const Request& request, std::int32_t firstChild, std::int16_t depth)
{
    return bind(request, [&](const PFViewRequest& view) -> KTResult<Answer> {
        return Answer {
            Events::bytes, bytesToVariant(TRY(getJob().viewer.renderTotaller(view, {}, firstChild, depth, {})))};
    });
}

HResult ReportSource::viewGetLastPageNumber(const Request& request)
{
    return bind(request, [&](const PFViewRequest& view) -> KTResult<Answer> {
        return Answer {Events::pageNumber, toVariant(TRY(getJob().viewer.getLastPageNumber(view)))};
    });
}

HResult ReportSource::viewFindGroup(const Request& request, Text groupPath)
{
    return bind(request, [&](const PFViewRequest& view) -> KTResult<Answer> {
        const DSGroupPath path(parseGroupPath(groupPath));
        return Answer {Events::pageNumber, toVariant(TRY(getJob().viewer.findPageOfGroup(view, path)))};
    });
}

HResult ReportSource::viewFindText(const Request& request, PFPagePlace from, Text text, VXSearchDirection direction)
{
    return bind(request, [&](const PFViewRequest& view) -> KTResult<Answer> {
        return Answer {
            Events::pageNumber, toVariant(TRY(getJob().viewer.searchForText(view, text, from, direction)).pageNumber)};
    });
}

HResult ReportSource::search(Cookie cookie, Text branch, Text subreport, Text formula, Unused, std::int32_t page,
    std::int32_t instance, Text searchFormula, Unused, Unused)
{
    return bind({extended, cookie, branch, subreport, formula}, [&](const PFViewRequest& view) -> KTResult<Answer> {
        const PFPagePlace found =
            TRY(getJob().viewer.searchForFormula(view, searchFormula, {toPageNumber(page), instance}));
        return Answer {Events::foundSection, toVariant(found.pageNumber), found.section};
    });
}

HResult ReportSource::viewDrill(const Request& request, std::int32_t pageNumber, TwipPoint point)
{
    return bind(request, [&](const PFViewRequest& view) -> KTResult<Answer> {
        const PFPageViewContext target = TRY(getJob().viewer.drillOnGraph(view, toPageNumber(pageNumber), point));
        const std::vector<std::int32_t> path(target.groupPath.begin(), target.groupPath.end());
        return Answer {Events::drilledGroup, plat::SafeArray(path), target.groupName.view()};
    });
}

HResult ReportSource::refresh(Cookie cookie)
{
    return bind({plain, cookie}, [&](const PFViewRequest&) -> KTResult<Answer> {
        TRY(getJob().readRecords(RDExportSettings::Discard::yes));
        return Answer {Events::result, std::int32_t {0}, Text(u"")};
    });
}

// --- Other members

HResult ReportSource::cancel(Cookie)
{
    return run(plain, [&] {
        m_report.cancelPrinting();
        return success;
    });
}

HResult ReportSource::update(Cookie)
{
    if (m_report.check(VCOMGuard::alive).failed())
        return S_OK;
    auto discard = [&] {
        m_report.getReportDocument().discardPFInfos(KTDoc::Children::excluded);
        return success;
    };
    return run(IVortaneReportSourceEx2::iid, discard, VCOMGuard::idle);
}

HResult ReportSource::getTitle(Bstr& title)
{
    return run(IVortaneReportProperties::iid, [&] {
        title = m_report.getReportDocument().isSubreport() ? KTString() : m_report.getRow(m_report.reportTitle);
        return success;
    });
}

HResult ReportSource::getImageType(VXImageType& type)
{
    return run(IVortaneReportSourceProperties4::iid, [&] {
        type = VXImageType(getJob().pageEngineOptions.imageOptions & PFEncapsulationProperties::imageTypeMask);
        return success;
    });
}

HResult ReportSource::give(bool& answer, bool value)
{
    return run(IVortaneReportSourceProperties4::iid, [&] {
        answer = value;
        return success;
    });
}

HResult ReportSource::printView(const plat::Guid& interfaceId, Text branch, Text subreport)
{
    auto work = [&]() -> KTCode {
        const PFPageViewContext view = TRY(parseView(branch, subreport));
        TRY(getJob().setDialogParentWindow(plat::userInterface().activeWindow()));
        return getJob().printForViewer(view);
    };
    return run(interfaceId, work, VCOMGuard::idle);
}

HResult ReportSource::fireExportEvent(VXPrintingProgress outcome) const
{
    HResult result = S_OK;
    KTConnectionPoint::Walk sinks(m_exportEvents);
    while (const Ref<IUnknown> next = sinks.next()) {
        auto& sink = static_cast<IVortaneReportExportEvents&>(*next);
        result = plat::callListener([&] {
            return outcome == vxPrintingCompleted ? sink.exportComplete({}, {})
                : outcome == vxPrintingCancelled  ? sink.exportCancelled()
                                                  : sink.exportFailed();
        });
    }
    return result;
}

HResult ReportSource::exportView(std::int32_t window, Text branch, Text subreport, Text, Unused)
{
    auto exportWithParent = [&]() -> KTCode {
        const PFPageViewContext view = TRY(parseView(branch, subreport));
        const plat::WindowNumber parent = getJob().getDialogParent();
        if (window == 0)
            return getJob().exportForViewer(view);
        TRY(getJob().setDialogParentWindow(static_cast<plat::WindowNumber>(window)));
        const KTCode code = getJob().exportForViewer(view);
        (void)getJob().setDialogParentWindow(plat::userInterface().isWindow(parent) ? parent : 0);
        return code;
    };
    auto work = [&]() -> KTCode {
        const KTCode code = exportWithParent();
        const HResult answer = fireExportEvent(code.failed() ? vxPrintingFailed : getJob().getProgress());
        return code.failed() ? code : toCode(answer);
    };
    return run(IVortaneReportExport::iid, work, VCOMGuard::idle);
}

} // namespace

std::unique_ptr<RDReportSource> RDReportSource::create(RDReportDocumentProxy& report)
{
    return std::make_unique<ReportSource>(report);
}

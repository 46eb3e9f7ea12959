/*
 * Works on one view of the report: finds groups and text in it, exports it, and drills down into
 * further views. Each operation passes the stored request to the job's viewer or settings.
 * Drilling doesn't change the generator but creates another one on the same engine, with the view
 * that results. Generators hold their engine by Ref, so the engine and its translator last as long
 * as any generator does.
 */
#include "automation/output/CMPageEngine.h"
#include "automation/output/Output.h"
#include "interfaces/IPageGeneratorFront.h"
#include "ktlib/automation/KTVariant.h"
#include "main/CMMethodTrace.h"
#include "reportdef/containers/document/RDReportDocument.h"

namespace {

class CMPageGenerator : public CMPageViewBase {
public:
    using Generator = KTResult<Ref<KTDualObject>>;

    CMPageGenerator(CMPageEngine& engine, PFPageViewContext view)
        : CMPageViewBase(engine.getReportDocument(), std::move(view))
        , m_engine(&engine)
    {
    }

    Ref<KTDualObject> getParent() const { return m_engine; }
    // Makes a new collection at each call; it refers back to this generator and so to the same
    // view.
    Ref<KTDualObject> getPages() { return createPages(*this); }
    Variant getGroupPath() const { return dwordArrayToVariant(getView().groupPath); }
    KTString getGroupName() const { return getView().groupName; }
    std::int32_t getDrillDownLevel() const { return getView().drillDownLevel; }
    KTString getReportName() const { return getView().reportName; }
    std::int32_t getContainingPageNumber() const { return getView().containingPageNumber; }
    Variant getContainingGroupPath() const { return dwordArrayToVariant(getView().containingGroupPath); }
    KTString getContainingGroupName() const { return getView().containingGroupName; }
    Twips getXOffset() const { return getView().xOffset; }
    Twips getYOffset() const { return getView().yOffset; }

    KTResult<std::uint32_t> getPageNumberForGroup(const Variant& groupPath) const;
    KTCode searchForText(std::u16string_view, VXSearchDirection, std::int32_t& pageNumber) const;
    KTResult<bool> findText(std::u16string_view, VXSearchDirection, Variant& pageNumber);

    // This method and the two after it differ only in the member name they give to the trace;
    // drill does the same work for all three.
    Generator drillOnGraph(std::int32_t pageNumber, Twips x, Twips y) const
    {
        return drill(u"IPageGenerator::DrillOnGraph", pageNumber, {x, y});
    }
    Generator drillOnMap(std::int32_t pageNumber, Twips x, Twips y) const
    {
        return drill(u"IPageGenerator::DrillOnMap", pageNumber, {x, y});
    }
    Generator drillOnSubreport(std::int32_t pageNumber, Twips x, Twips y) const
    {
        return drill(u"IPageGenerator::DrillOnSubreport", pageNumber, {x, y});
    }
    Generator createSubreportPageGenerator(const Variant& groupPath, const Variant& drillDownLevel) const;

    // Hides the base's method to add a trace. The base's method isn't virtual, so a call through a
    // CMPageViewBase reference goes without the trace.
    KTResult<Variant> renderTotallerETF(const auto&... arguments)
    {
        const CMMethodTrace trace(u"IPageGenerator::RenderTotallerETF", &getReportDocument());
        return CMPageViewBase::renderTotallerETF(arguments...);
    }
    KTResult<Variant> renderTotallerHTML(const auto&... arguments)
    {
        const CMMethodTrace trace(u"IPageGenerator::RenderTotallerHTML", &getReportDocument());
        return CMPageViewBase::renderTotallerHTML(arguments...);
    }

    KTResult<Variant> exportReport(VXRenderResultType) const
    {
        const CMMethodTrace trace(u"IPageGenerator::Export", &getReportDocument());
        return bytesToVariant(TRY(getJob().exportToBytes(getView())));
    }

private:
    const PFPageViewContext& getView() const { return getRequest().view; }
    // Makes the base's translateToHTML use the engine's translator, so generators don't need one
    // each.
    PageTranslator& getTranslator() override { return m_engine->getTranslator(); }
    Generator drill(std::u16string_view member, std::int32_t pageNumber, TwipPoint) const;

    Ref<CMPageEngine> m_engine;
};

KTResult<std::uint32_t> CMPageGenerator::getPageNumberForGroup(const Variant& groupPath) const
{
    const CMMethodTrace trace(u"IPageGenerator::GetPageNumberForGroup", &getReportDocument());
    const std::vector<std::uint32_t> path = TRY(readGroupPath(groupPath));
    return getJob().viewer.findPageOfGroup(getRequest(), DSGroupPath(path));
}

KTCode CMPageGenerator::searchForText(std::u16string_view text, VXSearchDirection, std::int32_t& pageNumber) const
{
    const CMMethodTrace trace(u"IPageGenerator::SearchForText", &getReportDocument());
    // Takes the start page and sets the caller's number to 0 in one step, so a search that fails
    // leaves 0 behind. Starts below the first page are raised to it: -3 and 0 both search from
    // page 1, while 5 searches from page 5.
    const PFPagePlace from {static_cast<std::uint32_t>(std::max(std::exchange(pageNumber, 0), 1))};
    pageNumber =
        static_cast<std::int32_t>(TRY(getJob().viewer.searchForText(getRequest(), text, from, vxForward)).pageNumber);
    return success;
}

KTResult<bool> CMPageGenerator::findText(std::u16string_view text, VXSearchDirection direction, Variant& pageNumber)
{
    const VCOMCallHold hold(*this);
    // The variant is both input and output, so its type is noted here and the answer is returned
    // in the same one. Variants of other types are the one case that is refused with an error;
    // later failures give false.
    auto* narrow = pageNumber.getIf<std::int16_t>();
    auto* wide = pageNumber.getIf<std::int32_t>();
    if (!narrow && !wide)
        return refusals::typeMismatch;
    // The search works on this copy, so the host's variant keeps its old number when nothing is
    // found, though searchForText sets its own argument to 0.
    std::int32_t page = wide ? *wide : *narrow;
    // A report that isn't idle gives false here and not an error, and the search isn't started.
    if (check(VCOMGuard::idle).failed())
        return false;
    const CMMethodTrace trace(u"IPageGenerator::FindText", &getReportDocument());
    if (searchForText(text, direction, page).failed())
        return false;
    // A 16-bit variant can't hold every page number, so larger ones are cut to the limit: a match
    // on page 40000 is returned as 32767, not as a negative number.
    pageNumber = wide ? Variant(page) : Variant(static_cast<std::int16_t>(std::min(page, INT16_MAX)));
    return true;
}

CMPageGenerator::Generator CMPageGenerator::drill(
    std::u16string_view member, std::int32_t pageNumber, TwipPoint point) const
{
    const CMMethodTrace trace(member, &getReportDocument());
    // A negative page number becomes 0; without this the conversion to unsigned would make it a
    // huge one.
    const auto page = static_cast<std::uint32_t>(std::max(pageNumber, 0));
    // A failed drill returns its error before a generator is made.
    return createPageGenerator(*m_engine, TRY(getJob().viewer.drillOnGraph(getRequest(), page, point)));
}

CMPageGenerator::Generator CMPageGenerator::createSubreportPageGenerator(
    const Variant& groupPath, const Variant& drillDownLevel) const
{
    const CMMethodTrace trace(u"IPageGenerator::CreateSubreportPageGenerator", &getReportDocument());
    PFPageViewContext view = TRY(readView(groupPath, drillDownLevel));
    // Only the group path and the level come from the host. The report name and the place in the
    // containing report are taken from this generator's view, so the new one stays tied to the
    // same subreport object.
    view.reportName = getView().reportName;
    view.containingPageNumber = getView().containingPageNumber;
    view.containingGroupPath = getView().containingGroupPath;
    view.xOffset = getView().xOffset;
    view.yOffset = getView().yOffset;
    return createPageGenerator(*m_engine, std::move(view));
}

} // namespace

Ref<KTDualObject> createPageGenerator(CMPageEngine& engine, PFPageViewContext view)
{
    return makeAutomationObject<CMPageGenerator, IPageGeneratorFront>(engine, std::move(view));
}

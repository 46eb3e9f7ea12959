/*
 * Lets hosts go through the formatted pages of a view and render them one at a time. The
 * collection asks the viewer to format as far as the wanted page and then makes an object that
 * holds only a number and its generator. Each question put to a page goes to the viewer again with
 * the generator's request, and HTML takes the further step through the generator's
 * translateToHTML.
 */
#include "automation/output/CMPageEngine.h"
#include "automation/output/Output.h"
#include "interfaces/IPageFront.h"
#include "interfaces/IPagesFront.h"
#include "main/CMMethodTrace.h"
#include "messages/ktlib.h"
#include "reportdef/containers/document/RDReportDocument.h"

namespace {

// It keeps only its number; the formatted pages belong to the report.
class CMPage : public VCOMDualWrapper {
public:
    CMPage(CMPageViewBase& generator, std::uint32_t number)
        : VCOMDualWrapper(generator.getReportDocument())
        , m_generator(&generator)
        , m_number(number)
    {
    }

    Ref<KTDualObject> getParent() const { return m_generator; }
    std::uint32_t getPageNumber() const { return m_number; }
    KTResult<bool> getIsLastPage() const
    {
        const CMMethodTrace trace(u"IPage::get_IsLastPage", &getReportDocument());
        const std::uint32_t last = TRY(getJob().viewer.getLastPageNumber(getRequest()));
        // After a cancelled run the last page reached may not be the real last one. If page 5 is
        // asked and 5 was the last reached, the answer is unknown and an error is returned; if 7
        // was reached, page 5 is surely not the last and the answer is false.
        if (last <= m_number && getJob().getProgress() == vxPrintingCancelled)
            return codes::userCancelled; // There may be more.
        return last == m_number;
    }
    KTResult<bool> getIsMissingTotalPageCount() const
    {
        const CMMethodTrace trace(u"IPage::get_IsMissingTotalPageCount", &getReportDocument());
        return getJob().viewer.isMissingTotalPageCount(getRequest(), m_number);
    }

    KTResult<Variant> renderEPF(VXRenderResultType) const;
    KTResult<Variant> renderHTML(bool hasDrillDownLinks, VXHTMLPageStyle, VXHTMLToolbarStyle,
        std::u16string_view baseUrl, VXRenderResultType) const;

private:
    RDExportSettings& getJob() const { return m_generator->getJob(); }
    const PFViewRequest& getRequest() const { return m_generator->getRequest(); }

    // Keeps the generator alive, since the page borrows its request and job.
    Ref<CMPageViewBase> m_generator;
    std::uint32_t m_number;
};

KTResult<Variant> CMPage::renderEPF(VXRenderResultType) const
{
    const CMMethodTrace trace(u"IPage::RenderEPF", &getReportDocument());
    // Writes to the job's shared options, so the setting outlasts this call and is what the
    // engine's getValueFormatOptions then reads.
    getJob().pageEngineOptions.valueFormat = vxAllowComplexFieldFormatting;
    return bytesToVariant(TRY(getJob().viewer.renderPage(getRequest(), m_number, RDViewerRequests::PageReader::host)));
}

KTResult<Variant> CMPage::renderHTML(bool hasDrillDownLinks, VXHTMLPageStyle pageStyle, VXHTMLToolbarStyle toolbarStyle,
    std::u16string_view baseUrl, VXRenderResultType resultType) const
{
    const CMMethodTrace trace(u"IPage::RenderHTML", &getReportDocument());
    const auto toolbar = static_cast<std::uint32_t>(toolbarStyle);
    // Refused before any page is rendered. A toolbar of 0 isn't accepted, and the casts to
    // unsigned make negative values fail the upper limits.
    if (static_cast<std::uint32_t>(pageStyle) > vxToolbarAtBottomPageStyle || toolbar == 0
        || toolbar > (vxToolbarRefreshButton | vxToolbarSearchBox))
        return refusals::invalidArgument;
    const RDExportSettings::Bytes page =
        TRY(getJob().viewer.renderPage(getRequest(), m_number, RDViewerRequests::PageReader::translator));
    const PageTranslator::Request wanted {.groupPath = joinGroupPath(getRequest().view.groupPath),
        .baseUrl = baseUrl,
        .hasDrillDownLinks = hasDrillDownLinks};
    // The lambda may capture by reference because translateToHTML calls it before returning and
    // doesn't keep it.
    return m_generator->translateToHTML(page, wanted, resultType, [&](PageTranslator& translator, const auto& request) {
        return translator.translatePage(request, pageStyle, toolbar);
    });
}

class CMPages : public VCOMCollection {
public:
    explicit CMPages(CMPageViewBase& generator)
        : VCOMCollection(generator.getReportDocument())
        , m_generator(&generator)
    {
    }

    Ref<KTDualObject> getParent() const { return m_generator; }
    KTResult<std::uint32_t> getCount() const
    {
        const CMMethodTrace trace(u"IPages::get_Count", &getReportDocument());
        return m_generator->getJob().viewer.getLastPageNumber(m_generator->getRequest());
    }

    KTResult<Ref<CMPage>> getItem(std::int32_t index) const
    {
        const CMMethodTrace trace(u"IPages::get_Item", &getReportDocument());
        // Pages count from 1. Testing this first also makes the conversion to unsigned below
        // valid.
        if (index < 1)
            return refuse(refusals::badIndex, codes::noSuchItem, KTString::fromInteger(index));
        const auto number = static_cast<std::uint32_t>(index);
        const std::uint32_t reached = TRY(m_generator->getJob().viewer.ensurePage(m_generator->getRequest(), number));
        // No page at all was reached, which is reported as a cancelled run and not as a wrong
        // index.
        if (reached == 0)
            return refuse(refusals::badIndex, codes::userCancelled);
        // Called only for its check of the index against the pages reached; the result is dropped,
        // as the page is made from the number itself.
        TRY(indexOfPosition(index, reached));
        return makeAutomationObject<CMPage, IPageFront>(*m_generator, number);
    }

private:
    Ref<CMPageViewBase> m_generator;
};

} // namespace

Ref<KTDualObject> createPages(CMPageViewBase& generator)
{
    return makeAutomationObject<CMPages, IPagesFront>(generator);
}

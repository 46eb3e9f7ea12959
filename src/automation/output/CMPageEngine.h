/*
 * Declares the page engine and the base it shares with page generators, along with the functions
 * that link engine, generators and pages. The base holds one view request and does the rendering
 * of the group tree; a derived class supplies only the translator. An engine works on the default
 * view, and each generator it creates gets a view of its own.
 */
#pragma once

#include "automation/base/VCOMBases.h"
#include "export/libraries/PageTranslator.h"
#include "job/RDExportSettings.h"

// What the page engine and its generators share: both render the group tree of a view.
class CMPageViewBase : public VCOMDualWrapper {
public:
    KTResult<Variant> renderTotallerETF(const Variant& rootPath, std::int32_t firstChild, std::int16_t depth,
        const Variant& maxNodeCount, VXRenderResultType);
    KTResult<Variant> renderTotallerHTML(const Variant& rootPath, std::int32_t firstChild, std::int16_t depth,
        const Variant& maxNodeCount, const Variant& openPath, bool hasDrillDownLinks, std::u16string_view baseUrl,
        VXRenderResultType);

    RDExportSettings& getJob() const { return RDExportSettings::of(getReportDocument()); }
    // The reference points into this object, so whoever uses it has to keep the object alive, as
    // pages do with a Ref.
    const PFViewRequest& getRequest() const { return m_request; }

    // Hands bytes in the page format to one of the translator's operations, and returns the HTML.
    using Translate = std::function<KTCode(PageTranslator&, const PageTranslator::Request&)>;
    KTResult<Variant> translateToHTML(
        std::span<const std::byte>, PageTranslator::Request, VXRenderResultType, const Translate&);

protected:
    CMPageViewBase(RDReportDocument&, PFPageViewContext);

    // Called by translateToHTML, so a derived class must be able to give a translator whenever
    // HTML is asked for.
    virtual PageTranslator& getTranslator() = 0;

private:
    KTResult<RDExportSettings::Bytes> renderTotaller(std::span<const std::uint32_t> rootPath, std::int32_t firstChild,
        std::int16_t depth, const Variant& maxNodeCount);

    // Const, so that objects working from this request keep seeing the same view; another view
    // needs another generator.
    const PFViewRequest m_request;
};

class CMPageEngine : public CMPageViewBase {
public:
    explicit CMPageEngine(RDReportDocument& document)
        : CMPageViewBase(document, {})
    {
    }

    VXImageType getImageOptions() const;
    KTCode setImageOptions(VXImageType);
    VXPlaceHolderType getPlaceHolderOptions() const;
    KTCode setPlaceHolderOptions(VXPlaceHolderType);
    VXValueFormatType getValueFormatOptions() const;
    KTCode setValueFormatOptions(VXValueFormatType);
    KTResult<Ref<KTDualObject>> createPageGenerator(const Variant& groupPath, const Variant& drillDownLevel);

    PageTranslator& getTranslator() override { return m_translator; }

private:
    // One translator for the engine and its generators, which reach it through the engine they
    // hold.
    PageTranslator m_translator;
};

KTResult<std::vector<std::uint32_t>> readGroupPath(const Variant&);
KTResult<PFPageViewContext> readView(const Variant& groupPath, const Variant& drillDownLevel);

Ref<KTDualObject> createPageGenerator(CMPageEngine&, PFPageViewContext);
Ref<KTDualObject> createPages(CMPageViewBase& generator);

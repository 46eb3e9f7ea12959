/*
 * Renders the group tree of a view, turns page-format bytes into HTML, and keeps the page engine's
 * options. Host arguments are first read from variants into paths and limits; the job's viewer
 * then renders bytes, which go back as an array or pass through the translator by way of two
 * temporary files. The image, placeholder and value format options are kept in the job's settings
 * and not in the engine, so engines of one report share them.
 */
#include "automation/output/CMPageEngine.h"

#include "automation/output/Output.h"
#include "interfaces/IPageEngineFront.h"
#include "ktlib/automation/KTVariant.h"
#include "main/TempFile.h"
#include "platform/com/SafeArray.h"

using Properties = PFEncapsulationProperties;

// --- Arguments and results

KTResult<std::vector<std::uint32_t>> readGroupPath(const Variant& given)
{
    std::vector<std::uint32_t> path;
    if (!isArrayVariant(given))
        return refusals::typeMismatch;
    TRY(toCode(variantToDWordArray(given, path)));
    return path;
}

KTResult<PFPageViewContext> readView(const Variant& groupPath, const Variant& drillDownLevel)
{
    PFPageViewContext view {.groupPath = TRY(readGroupPath(groupPath))};
    // The level may be left out, but a value of another type is refused before it is converted.
    // The group path has no such allowance.
    if (!isIntegerVariant(drillDownLevel, KTMissing::allowed))
        return refusals::typeMismatch;
    view.drillDownLevel = variantToShort(drillDownLevel);
    return view;
}

Variant bytesToVariant(std::span<const std::byte> bytes)
{
    // Copies the bytes, so the result doesn't depend on the caller's buffer. An empty span gives
    // an empty array.
    const auto* first = reinterpret_cast<const std::uint8_t*>(bytes.data());
    return plat::SafeArray(std::vector<std::uint8_t>(first, first + bytes.size()));
}

// --- The group tree, and HTML

CMPageViewBase::CMPageViewBase(RDReportDocument& document, PFPageViewContext view)
    : VCOMDualWrapper(document)
    , m_request {std::move(view)}
{
}

KTResult<RDExportSettings::Bytes> CMPageViewBase::renderTotaller(
    std::span<const std::uint32_t> rootPath, std::int32_t firstChild, std::int16_t depth, const Variant& maxNodeCount)
{
    std::vector<std::uint16_t> limits;
    if (!isArrayVariant(maxNodeCount, KTMissing::allowed))
        return refusals::typeMismatch;
    // A missing argument leaves the limits empty, and the viewer gets the empty list; only an
    // array that was given is converted.
    if (!maxNodeCount.isMissing())
        TRY(toCode(variantToWordArray(maxNodeCount, limits)));
    return getJob().viewer.renderTotaller(m_request, DSGroupPath(rootPath), firstChild, depth, limits);
}

KTResult<Variant> CMPageViewBase::renderTotallerETF(const Variant& rootPath, std::int32_t firstChild,
    std::int16_t depth, const Variant& maxNodeCount, VXRenderResultType)
{
    const std::vector<std::uint32_t> root = TRY(readGroupPath(rootPath));
    return bytesToVariant(TRY(renderTotaller(root, firstChild, depth, maxNodeCount)));
}

KTResult<Variant> CMPageViewBase::renderTotallerHTML(const Variant& rootPath, std::int32_t firstChild,
    std::int16_t depth, const Variant& maxNodeCount, const Variant& openPath, bool hasDrillDownLinks,
    std::u16string_view baseUrl, VXRenderResultType resultType)
{
    // Both paths are read before the tree is rendered, so a wrong argument is refused without that
    // work.
    const KTString open = joinGroupPath(TRY(readGroupPath(openPath)));
    const std::vector<std::uint32_t> root = TRY(readGroupPath(rootPath));
    const RDExportSettings::Bytes tree = TRY(renderTotaller(root, firstChild, depth, maxNodeCount));
    return translateToHTML(tree,
        {.groupPath = joinGroupPath(root), .baseUrl = baseUrl, .hasDrillDownLinks = hasDrillDownLinks}, resultType,
        [&](PageTranslator& translator, const auto& request) { return translator.translateGroupTree(request, open); });
}

// Takes the request by value because it fills in the file names itself; callers set only the other
// fields.
KTResult<Variant> CMPageViewBase::translateToHTML(std::span<const std::byte> bytes, PageTranslator::Request request,
    VXRenderResultType resultType, const Translate& translate)
{
    TempFile input;
    TempFile output;
    TRY(input.createInTempFolder(u"epf"));
    // The input has to be written before the translator runs, as the translator is given only the
    // paths of the two files and not the bytes.
    TRY(input.getFile().write(bytes.data(), bytes.size()));
    TRY(output.createInTempFolder(u"htm"));
    request.inputFile = input.getPath();
    request.outputFile = output.getPath();
    TRY(translate(getTranslator(), request));
    // Tested after the translation, so a failure of the translator is reported ahead of an
    // unsupported result type.
    if (resultType != vxUISafeArrayType)
        return refusals::notImplemented;
    return bytesToVariant(TRY(output.readAll()));
}

// --- The engine

VXImageType CMPageEngine::getImageOptions() const
{
    return static_cast<VXImageType>(getJob().pageEngineOptions.imageOptions & Properties::imageTypeMask);
}

KTCode CMPageEngine::setImageOptions(VXImageType type)
{
    if (type != vxDIBImageType && type != vxJPEGImageType)
        return refusals::invalidArgument;
    std::uint16_t& options = getJob().pageEngineOptions.imageOptions;
    // Replaces only the bits under the mask and keeps the other image options. The arithmetic is
    // done in int, hence the cast back.
    options = static_cast<std::uint16_t>((options & ~Properties::imageTypeMask) | type);
    return success;
}

VXPlaceHolderType CMPageEngine::getPlaceHolderOptions() const
{
    return static_cast<VXPlaceHolderType>(getJob().pageEngineOptions.placeholders);
}

KTCode CMPageEngine::setPlaceHolderOptions(VXPlaceHolderType options)
{
    // The cast to unsigned turns a negative value into a large one, so a single comparison with
    // both flags together refuses it too.
    if (static_cast<std::uint32_t>(options) > (Properties::delaysTotalPageCount | Properties::allowsPlaceholders))
        return refusals::invalidArgument;
    getJob().pageEngineOptions.placeholders = options;
    return success;
}

VXValueFormatType CMPageEngine::getValueFormatOptions() const
{
    // An unset format reads as 0, so a host can't tell it from one that was set to 0.
    return static_cast<VXValueFormatType>(getJob().pageEngineOptions.valueFormat.value_or(0));
}

// Laid-out strings can't be combined with the other flags.
KTCode CMPageEngine::setValueFormatOptions(VXValueFormatType options)
{
    // The laid-out flag joined with any other flag is a larger number than the flag alone, so this
    // comparison refuses the combination.
    if (static_cast<std::uint32_t>(options) > Properties::laidOutStrings)
        return refusals::invalidArgument;
    getJob().pageEngineOptions.valueFormat = options;
    return success;
}

KTResult<Ref<KTDualObject>> CMPageEngine::createPageGenerator(const Variant& groupPath, const Variant& drillDownLevel)
{
    // The leading :: is needed, since the member's own name would otherwise hide the free
    // function.
    return ::createPageGenerator(*this, TRY(readView(groupPath, drillDownLevel)));
}

Ref<KTDualObject> createPageEngine(RDReportDocument& document)
{
    return makeAutomationObject<CMPageEngine, IPageEngineFront>(document);
}

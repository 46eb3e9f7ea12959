/*
 * Connects views to sources or sessions, saves and restores chains of views, and adds properties
 * that a view lacks. A view can rest on a source that rests on another one, and new links are made
 * at the far end of that chain, which resolveView finds. bindViewToCube opens the cube and leaves
 * the linking to bindViewToSession. A chain is saved as one text for each view, in the order in
 * which it can be rebuilt.
 */
#include "reportdef/olap/OlapViews.h"

#include "ktlib/base/KTError.h"
#include "messages/definition.h"
#include "messages/ktlib.h"
#include "messages/olap.h"
#include "reportdef/olap/RDOlapCubeInfo.h"

// --- Links

OlapView& resolveView(OlapView& view)
{
    std::vector<OlapView*> sources = view.getSources();
    return sources.empty() ? view : *sources.back();
}

static KTString makeViewName()
{
    // Atomic, so that threads that name views at the same time get different numbers.
    static std::atomic<std::uint32_t> counter = 0;
    KTString number;
    number.formatInt32u(counter++);
    return u"vxwViewpoint" + number;
}

KTCode linkViewToSource(std::shared_ptr<OlapView> source, OlapView& view)
{
    OlapView& resolved = resolveView(view);
    TRY(resolved.linkToView(std::move(source)));
    // The new name is given only after the link was made, so a failure leaves the former one.
    resolved.name = makeViewName();
    return success;
}

KTCode bindViewToSession(std::shared_ptr<OlapSession> session, OlapView& view)
{
    if (!session || !view.isUnderstood())
        return KTRStoreError(codes::olapCubeUnavailable);
    OlapView& resolved = resolveView(view);
    resolved.linkToSession(std::move(session));
    resolved.name = makeViewName();
    view.addMissingDimensions();
    return success;
}

KTResult<bool> bindViewToCube(RDOlapCubeInfo& cube, OlapView& view)
{
    if (!view.isUnderstood()) // no answer in the connection dialog could help
        return KTRStoreError(codes::olapCubeUnavailable);
    std::shared_ptr<OlapSession> session = TRY(cube.openCube());
    // The user cancelled the dialog, which by itself is no error. If an attempt to open had failed
    // before the dialog, that failure is reported as the cause.
    if (!session) {
        SetKTErrorChain(cube.getOpenFailure());
        return KTRStoreError(codes::olapCubeUnavailable, cube.getOpenFailure().getFirstCode());
    }
    if (session == view.getSession())
        return false;
    TRY(bindViewToSession(std::move(session), view));
    return true;
}

std::vector<KTString> saveViewChain(const OlapView& view)
{
    std::vector<KTString> texts {view.toXml()};
    for (const OlapView* source : view.getSources())
        texts.push_back(source->toXml());
    // For a view A with source B, which has source C, the texts are now C, B, A, so
    // restoreViewChain has each source ready when it reads the view above.
    std::ranges::reverse(texts);
    return texts;
}

KTResult<std::shared_ptr<OlapView>> restoreViewChain(std::span<const KTString> texts)
{
    static constexpr std::size_t maxChainLength = 100; // each view destroys its source, one call deeper
    if (texts.empty())
        return KTRStoreError(codes::notSupported);
    if (texts.size() > maxChainLength)
        return KTRStoreError(codes::olapLoadFailed);
    std::shared_ptr<OlapView> source;
    for (const KTString& text : texts) {
        auto view = std::make_shared<OlapView>();
        TRY(view->readXml(text));
        if (source)
            TRY(linkViewToSource(std::move(source), *view));
        source = std::move(view);
    }
    return source;
}

// --- Properties

static constexpr struct {
    std::u16string_view name;
    std::int32_t type;
} headingProperties[] = {
    {OlapViewProperty::headingSorts, 1},
    {OlapViewProperty::headingFilters, 2},
    {OlapViewProperty::subtotal, 12},
};

void ensureViewProperty(OlapView& view, std::u16string_view name)
{
    // An existing property stays as it is, so repeated calls add nothing.
    if (view.findProperty(name))
        return;
    // A name that isn't in the table keeps the default type.
    OlapViewProperty& added = view.properties.emplace_back(OlapViewProperty {name});
    for (const auto& known : headingProperties) {
        if (known.name == name)
            added.type = known.type;
    }
}

void ensureHeadingProperties(OlapView& view)
{
    for (const auto& property : headingProperties)
        ensureViewProperty(view, property.name);
}

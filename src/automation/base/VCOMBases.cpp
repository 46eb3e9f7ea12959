/*
 * Decides whether a member may run on a report, and makes the host, the modified flag and the
 * pages follow once a member has changed it. Both base classes pass their guards to checkDocument,
 * but a wrapper finds its document through a weak pointer that expires with it. getReportDocument
 * and getDefinition dereference without a test, so a body may use them only after check has
 * succeeded. Enumerators reach their collection only through its dispatch interface.
 */
#include "automation/base/VCOMBases.h"

#include "ktlib/automation/KTVariant.h"
#include "ktlib/base/KTScope.h"
#include "reportdef/containers/RDUpperLayers.h"
#include "reportdef/containers/document/RDReportDocument.h"

KTCode checkDocument(const RDReportDocument* document, VCOMGuard guard)
{
    if (!document || !document->hasDefinition())
        return refusals::objectGone;
    // Only alive lets a busy document pass. Here design and changeable are as strict as idle, and
    // no section is looked at.
    return guard == VCOMGuard::alive || document->isIdle() ? success : refusals::accessDenied;
}

Ref<KTDualObject> getReportObject(RDReportDocument& document)
{
    // A subreport without a proxy of its own gets its Report object from the proxy of the main
    // report. If that has none either, the result is null.
    if (RDDocumentProxy* proxy = document.getProxy())
        return proxy->getReportObject();
    RDDocumentProxy* mainProxy = document.getMainReport().getProxy();
    return mainProxy ? mainProxy->getSubreportObject(document) : nullptr;
}

// --- Changes

static void followChange(RDReportDocument& document, const RDChange::Effects& effects)
{
    // While a job runs, only this flag is set; the modified flag and the pages stay untouched.
    if (!document.isIdle()) {
        document.changedWhileFormatting = true;
        return;
    }
    if (effects.marksReport) {
        document.SetModifiedFlag();
        return;
    }
    document.notifyReportChanged();
    // The pages of the main report must follow a change in a subreport, too. A document without
    // page infos is skipped.
    for (RDReportDocument* affected : {&document, &document.getMainReport()}) {
        if (RDPageInfos* pages = affected->getPageInfos())
            pages->designChanged();
    }
}

void reportChanged(RDReportDocument& document, RDChange::Code code, const RDChange& change)
{
    // The host is told before followChange runs, so its handler sees the report changed but the
    // pages not yet informed.
    const RDChange::Effects effects = RDChange::getEffects(code);
    if (effects.tellsHost) // A lack of memory for that isn't a failure of the call, since the report has changed.
        KTDoIfPossible([&] { document.notify(code, change); });
    followChange(document, effects);
}

// --- Proxies

KTCode VCOMProxy::check(VCOMGuard guard) const { return checkDocument(RDReportDocument::of(getDocument()), guard); }

RDReportDocument& VCOMProxy::getReportDocument() const { return RDReportDocument::of(*getDocument()); }

RDReportDefinition& VCOMProxy::getDefinition() const { return getReportDocument().getDefinition(); }

// --- Wrappers

namespace {

// The document owns this, so weak pointers to it expire with the document.
struct DocumentLife {
    explicit DocumentLife(RDReportDocument& its)
        : document(std::make_shared<RDReportDocument*>(&its))
    {
    }

    // Points to a small cell with the document's address, not to the document, so nobody gains
    // ownership of the document.
    std::shared_ptr<RDReportDocument*> document;
};

} // namespace

VCOMDualWrapper::VCOMDualWrapper(RDReportDocument& document)
    : m_document(document.attachments.get<DocumentLife>(document).document)
{
    // For a subreport without a proxy this holds the Report object of the main report, whereas
    // getReportObject would ask for the subreport's own. With neither proxy, nothing is held.
    if (RDDocumentProxy* proxy = document.getProxy() ? document.getProxy() : document.getMainReport().getProxy())
        m_report = proxy->getReportObject();
}

KTCode VCOMDualWrapper::check(VCOMGuard guard) const
{
    return checkDocument(RDReportDocument::of(VCOMDualWrapper::getDocument()), guard);
}

KTDoc* VCOMDualWrapper::getDocument() const
{
    // The lock protects the cell during this read only. The returned pointer doesn't keep the
    // document alive.
    const std::shared_ptr<RDReportDocument*> document = m_document.lock();
    return document ? *document : nullptr;
}

RDReportDocument& VCOMDualWrapper::getReportDocument() const { return RDReportDocument::of(*getDocument()); }

RDReportDefinition& VCOMDualWrapper::getDefinition() const { return getReportDocument().getDefinition(); }

// --- Collections

namespace {

// Asks its collection at every step, so the list may change during a walk.
class Enumerator final : public KTCollection {
public:
    explicit Enumerator(KTDualObject& collection)
        : m_collection(&collection)
        , m_members(collection.getInterface<IDispatch>())
    {
    }

    const plat::Guid& getDualIID() const override { return m_collection->getDualIID(); }
    std::int32_t getCount() override
    {
        // The collection is asked by number, so it must offer Count under this id. A failed call
        // isn't reported to the walker.
        constexpr std::int32_t countId = 0xA1;
        Variant count;
        (void)callMember(*m_members, countId, plat::CallKind::get, {}, &count);
        return variantToLong(count);
    }
    Ref<IDispatch> getItemDispatch(std::int32_t position) override
    {
        // The position is passed on unchanged, so the collection's own numbering applies.
        const Variant index[] = {position};
        Variant item;
        (void)callMember(*m_members, plat::dispid::value, plat::CallKind::get, index, &item);
        return variantToDispatch(item);
    }
    // This class adds no state besides the collection, so a second enumerator over it is enough.
    Ref<KTCollection> clone() override { return VCOMCollection::enumerate(*m_collection); }

private:
    Ref<KTDualObject> m_collection;
    Ref<IDispatch> m_members;
};

} // namespace

Ref<KTCollection> VCOMCollection::enumerate(KTDualObject& collection)
{
    return plat::makeObject<Enumerator>(collection);
}

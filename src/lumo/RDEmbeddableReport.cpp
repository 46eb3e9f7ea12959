/*
 * Lets containers create, load, save and describe the host's Report object through a storage or a
 * stream. Calls that work on the document go through withDocument, which turns refusals and
 * exceptions into host results. A new object's document has no definition: initNew or load on a
 * storage, or load on a stream, gives it one, and a further attempt is then refused. Writing needs
 * that definition and an idle main report. The stream calls convert to and from an intermediate
 * storage, so both ways share the document's storage code.
 */
#include "lumo/RDEmbeddableReport.h"

#include "data/DBDatabaseDefinition.h"
#include "interfaces/Classes.h"
#include "interfaces/IReportFront.h"
#include "interfaces/Types.h"
#include "job/RDExportSettings.h"
#include "lumo/CMApplication.h"
#include "lumo/RDReportSource.h"
#include "messages/ktlib.h"
#include "platform/com/Persistence.h"
#include "platform/files/Access.h"
#include "platform/storage/Storage.h"
#include "reportdef/containers/document/RDReportDocument.h"

namespace {

// The load and save overloads of the two persistence interfaces would hide the inherited save that
// takes a path, so a using declaration keeps it callable.
class RDEmbeddableReport : public plat::Implements<RDReportDocumentProxy, plat::IPersistStorage,
                               plat::IPersistStreamInit, plat::IOleObject, plat::IProvideDynamicClassInfo> {
public:
    using Implements::Implements;
    using RDReportDocumentProxy::save;

    plat::Guid getClassId() override { return classes::Report; }
    // S_FALSE means unchanged, and is also the answer once the document is destroyed.
    HResult isDirty() override { return getDocument() && getDocument()->IsModified() ? S_OK : S_FALSE; }

    HResult initNew(plat::IStorage*) override;
    HResult load(plat::IStorage*) override;
    HResult save(plat::IStorage*, bool sameAsLoad) override;
    HResult saveCompleted(plat::IStorage*) override;
    HResult handsOffStorage() override;

    // Unlike the overload for a storage, this leaves the document without a definition, so a load
    // may still follow.
    HResult initNew() override { return S_OK; }
    HResult load(plat::IStream*) override;
    HResult save(plat::IStream*, bool clearDirty) override;
    HResult getSizeMax(std::uint64_t& size) override;

    HResult setClientSite(plat::IOleClientSite*) override;
    HResult getClientSite(Ref<plat::IOleClientSite>& out) override;
    plat::Guid getUserClassId() override { return classes::Report; }

    HResult getClassInfo(Ref<plat::ITypeInfo>& out) override { return describeType(types::Report, out); }
    HResult getDynamicClassInfo(Ref<plat::ITypeInfo>* out, std::uint32_t* cookie) override;
    HResult freezeShape() override { return S_OK; }

protected:
    void* findInterface(const plat::Guid&) override;

private:
    // Runs the work unless the document is destroyed, and reports its failure as one of IReport.
    HResult withDocument(const std::function<KTCode(RDReportDocument&)>& work);

    Ref<plat::IOleClientSite> m_clientSite;
    // Created with a reference to this object, and destroyed before the base part it refers to.
    const std::unique_ptr<RDReportSource> m_viewerInterfaces = RDReportSource::create(*this);
};

using ReportObject = VCOMObject<RDEmbeddableReport, IReportFront<RDEmbeddableReport>>;

} // namespace

Ref<RDReportDocumentProxy> createReportObject(CMApplication* application)
{
    return plat::makeObject<ReportObject>(application);
}

std::unique_ptr<RDReportDocumentProxy> createSubreportObject(RDReportDocumentProxy& main, RDReportDocument& subreport)
{
    return std::make_unique<ReportObject>(main, subreport);
}

void* RDEmbeddableReport::findInterface(const plat::Guid& id)
{
    // Both persistence interfaces derive from IPersist, so a direct cast would be ambiguous. Going
    // through IPersistStorage gives the same pointer at each request.
    if (id == plat::IPersist::iid)
        return static_cast<plat::IPersist*>(static_cast<plat::IPersistStorage*>(this));
    if (id == plat::IProvideClassInfo::iid)
        return static_cast<plat::IProvideClassInfo*>(this);
    // The viewers' interfaces are asked first, and the inherited lookup sees only the ids they
    // don't know.
    void* ofViewers = m_viewerInterfaces->findInterface(id);
    return ofViewers ? ofViewers : Implements::findInterface(id);
}

HResult RDEmbeddableReport::withDocument(const std::function<KTCode(RDReportDocument&)>& work)
try {
    // The document is tested before getReportDocument dereferences it, so the work can rely on a
    // live one. A TRY inside the work returns its code to here.
    const KTCode code = getDocument() ? work(getReportDocument()) : refusals::objectGone;
    return code.failed() ? toHostResult(IReport::iid, code) : S_OK;
} catch (...) {
    return exceptionToHostResult(IReport::iid);
}

// An existing definition is reported even when the source is null, because it is tested first.
static KTCode checkLoadable(const RDReportDocument& document, const IUnknown* source)
{
    if (document.hasDefinition())
        return toCode(plat::CO_E_ALREADYINITIALIZED);
    return toCode(source ? S_OK : E_POINTER);
}

// A subreport can't be saved on its own, and a busy document is refused before its saved data is
// completed. The user may cancel that completion, which the container sees as E_ABORT.
static KTCode prepareSave(RDReportDocument& document)
{
    if (!document.hasDefinition())
        return toCode(E_POINTER);
    if (document.isSubreport())
        return KTRStoreError(codes::notSupported);
    if (!document.isIdle())
        return refusals::accessDenied;
    const RDExportSettings::Cancellable cancellable(RDExportSettings::of(document));
    const KTCode code = document.completeSavedData();
    return code == codes::userCancelled ? toCode(plat::E_ABORT) : code;
}

// --- In a storage

HResult RDEmbeddableReport::initNew(plat::IStorage* storage)
{
    return withDocument([&](RDReportDocument& document) {
        TRY(checkLoadable(document, storage));
        // An object created by a container may have no Application yet. It is made after the
        // check, so a refused call creates none.
        ensureApplication();
        return document.createEmpty(storage);
    });
}

HResult RDEmbeddableReport::load(plat::IStorage* storage)
{
    return withDocument([&](RDReportDocument& document) {
        TRY(checkLoadable(document, storage));
        ensureApplication();
        return document.openFromStorage(storage);
    });
}

HResult RDEmbeddableReport::save(plat::IStorage* storage, bool sameAsLoad)
{
    return withDocument([&](RDReportDocument& document) {
        // Nothing needs writing when the container saves to the storage it loaded from and the
        // document is unchanged. This comes before the null test, so such a call succeeds even
        // without a storage.
        if (document.hasDefinition() && sameAsLoad && !document.IsModified())
            return success;
        if (!storage)
            return toCode(E_POINTER);
        TRY(prepareSave(document));
        document.sameAsLoad = document.remember = sameAsLoad;
        return document.saveInto(storage);
    });
}

HResult RDEmbeddableReport::saveCompleted(plat::IStorage* storage)
{
    return withDocument([&](RDReportDocument& document) {
        document.saveCompleted(storage);
        return success;
    });
}

HResult RDEmbeddableReport::handsOffStorage()
{
    return withDocument([&](RDReportDocument& document) {
        document.handsOffStorage();
        return success;
    });
}

// --- In a stream, as the bytes of a report file

HResult RDEmbeddableReport::load(plat::IStream* stream)
{
    return withDocument([&](RDReportDocument& document) {
        TRY(checkLoadable(document, stream));
        constexpr std::size_t blockSize = 32768;
        std::vector<std::byte> bytes;
        // A full block means that more may follow; a shorter one ends the loop. With 70000 bytes
        // the reads give 32768, 32768 and 4464, and the last resize trims the buffer from 98304 to
        // 70000. With exactly 65536 bytes a third read gives 0 and the trim removes the whole
        // extra block.
        for (std::size_t done = blockSize; done == blockSize;) {
            bytes.resize(bytes.size() + blockSize);
            TRY(toCode(stream->read(bytes.data() + bytes.size() - blockSize, blockSize, done)));
            bytes.resize(bytes.size() - blockSize + done);
        }
        Ref<plat::IStorage> storage;
        TRY(toCode(storageFromBytes(bytes, storage)));
        return document.openFromStorage(storage);
    });
}

static KTResult<std::vector<std::byte>> saveCopyAsBytes(RDReportDocument& document)
{
    TRY(prepareSave(document));
    Ref<plat::IStorage> storage;
    TRY(toCode(createStorage({}, plat::access::create | plat::access::readWrite, storage)));
    // The intermediate storage is not the one the document was loaded from and is gone after this
    // function, so the document must not remember it.
    document.sameAsLoad = document.remember = false;
    TRY(document.saveInto(storage));
    std::vector<std::byte> bytes;
    TRY(toCode(storageToBytes(*storage, bytes)));
    return bytes;
}

HResult RDEmbeddableReport::save(plat::IStream* stream, bool clearDirty)
{
    return withDocument([&](RDReportDocument& document) {
        if (!stream)
            return toCode(E_POINTER);
        // The whole copy is made before the first byte is written, so a failed or cancelled save
        // leaves the stream untouched. The modified flag is cleared only after the write has
        // succeeded.
        const std::vector<std::byte> bytes = TRY(saveCopyAsBytes(document));
        TRY(toCode(stream->write(bytes.data(), bytes.size())));
        if (clearDirty)
            document.SetModifiedFlag(false, KTDoc::Children::included);
        return success;
    });
}

HResult RDEmbeddableReport::getSizeMax(std::uint64_t& size)
{
    // The next save holds another time and other stream numbers, so it may compress a little worse.
    constexpr std::uint64_t margin = 16384;
    size = 0;
    return withDocument([&](RDReportDocument& document) {
        // The size is found by really saving a copy, so this costs as much as a save and can fail
        // like one, leaving 0. A copy of 100000 bytes is reported as 116384.
        size = TRY(saveCopyAsBytes(document)).size() + margin;
        return success;
    });
}

// --- For containers and script hosts

HResult RDEmbeddableReport::setClientSite(plat::IOleClientSite* site)
{
    m_clientSite = site;
    return S_OK;
}

HResult RDEmbeddableReport::getClientSite(Ref<plat::IOleClientSite>& out)
{
    out = m_clientSite;
    return S_OK;
}

HResult RDEmbeddableReport::getDynamicClassInfo(Ref<plat::ITypeInfo>* out, std::uint32_t* cookie)
{
    return withDocument([&](RDReportDocument& document) {
        // Either pointer may be null when the caller wants only the other value. The cookie is the
        // main report's, also when a subreport's object is asked.
        if (cookie)
            *cookie = document.getMainReport().getShapeCookie();
        if (out)
            *out = getDynamicType().getClassInfo();
        return success;
    });
}

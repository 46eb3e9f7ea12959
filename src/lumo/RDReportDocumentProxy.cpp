/*
 * Ties the host's Report object to its document: lifetime, reference counts, subreport objects,
 * and section and object names used as members. The object of a main report owns its document,
 * while that of a subreport only points to one and passes its counts on to the main object. The
 * document pointer becomes null when the document is destroyed, so callers must check it before
 * they use a method that dereferences it. Names take two steps: findNamedMember turns a name into
 * an id, and invokeNamedMember finds the object by that id.
 */
#include "lumo/RDReportDocumentProxy.h"

#include "automation/base/VCOMBases.h"
#include "automation/fields/Fields.h"
#include "automation/layout/Layout.h"
#include "automation/output/Output.h"
#include "data/DBDatabaseDefinition.h"
#include "interfaces/IReport.h"
#include "interfaces/IReportEvent.h"
#include "ktlib/automation/KTComError.h"
#include "ktlib/base/KTScope.h"
#include "lumo/CMApplication.h"
#include "lumo/ChangeEvents.h"
#include "lumo/DSPerformanceCategory.h"
#include "lumo/RDEmbeddableReport.h"
#include "messages/automation.h"
#include "messages/host.h"
#include "platform/com/Exceptions.h"
#include "platform/threads/ServerWait.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/report/RDNamedObjectWithProxy.h"

// --- Life

RDReportDocumentProxy::RDReportDocumentProxy(CMApplication* application)
    : m_client(std::in_place)
    , m_application(application)
    , m_ownDocument(std::make_unique<RDReportDocument>())
    , m_document(m_ownDocument.get())
    , m_events(*this, IReportEvent::iid, KTConnectionPoint::Sinks::dispatch)
    , m_changeSinks(*this, IReportChangeSink::iid)
{
    // The document gets the pointer last, when the members it may reach through this object are
    // constructed.
    m_document->setProxy(this);
}

RDReportDocumentProxy::RDReportDocumentProxy(RDReportDocumentProxy& main, RDReportDocument& subreport)
    : m_main(&main)
    , m_document(&subreport)
    , m_events(*this, IReportEvent::iid, KTConnectionPoint::Sinks::dispatch)
    , m_changeSinks(*this, IReportChangeSink::iid)
{
    m_document->setProxy(this);
}

RDReportDocumentProxy::~RDReportDocumentProxy()
{
    // The log reads the document, so it must run before the reset below. A document that never got
    // a definition is not logged.
    if (m_ownDocument && m_ownDocument->hasDefinition())
        KTDoIfPossible([this] { logPerformanceInformation(*m_ownDocument); });
    // Clears the document's pointer to this object before the document goes, so it can't call back
    // into a half-destroyed one. A null document means that documentDestroyed came first.
    if (m_document)
        m_document->setProxy(nullptr);
    // Closing its connections may wait for servers, which nobody can cancel.
    const plat::LazyServerWaitLimit limit(plat::patienceAfterCancel);
    // Reset here and not left to the member's own destruction, which would happen after the limit
    // above has ended.
    m_ownDocument.reset();
}

void RDReportDocumentProxy::documentDestroyed()
{
    // The dynamic type was built on the document, so it must not outlive it.
    m_dynamicType.reset();
    m_document = nullptr;
}

std::uint32_t RDReportDocumentProxy::externalAddRef()
{
    // The main object has a null m_main, so the forwarded call ends in KTDualObject. Releases must
    // take the same path, or the counts of the two would drift apart.
    return m_main ? m_main->externalAddRef() : KTDualObject::externalAddRef();
}

std::uint32_t RDReportDocumentProxy::externalRelease()
{
    return m_main ? m_main->externalRelease() : KTDualObject::externalRelease();
}

KTDoc* RDReportDocumentProxy::getDocument() const { return m_document; }

RDReportDefinition& RDReportDocumentProxy::getDefinition() const { return m_document->getDefinition(); }

KTCode RDReportDocumentProxy::check(VCOMGuard guard) const { return checkDocument(m_document, guard); }

// --- The Application and the subreports

void RDReportDocumentProxy::ensureApplication()
{
    // An Application given at construction is kept.
    if (!m_application)
        m_application = CMApplication::create();
}

KTResult<Ref<CMApplication>> RDReportDocumentProxy::getApplication() const
{
    // A subreport's own m_application is never set, so the main object's is used. It may be null
    // until ensureApplication has run there.
    const Ref<CMApplication>& application = m_main ? m_main->m_application : m_application;
    if (!application)
        return toCode(E_FAIL);
    return application;
}

Ref<KTDualObject> RDReportDocumentProxy::getSubreportObject(RDReportDocument& subreport)
{
    // The constructor of the new object registers itself with setProxy, so getProxy is no longer
    // null below and later calls return the same object. The list only keeps it alive.
    if (!subreport.getProxy())
        m_subreports.push_back(createSubreportObject(*this, subreport));
    return subreport.getProxy()->getReportObject();
}

KTResult<Ref<KTDualObject>> RDReportDocumentProxy::openSubreport(std::u16string_view name)
{
    // Only the failure matters here: without an Application no subreport is opened.
    TRY(getApplication());
    for (RDReportDocument* subreport : m_document->getSubreports()) {
        // The name must match exactly, including case.
        if (subreport->getSubreportName().view() == name)
            return getSubreportObject(*subreport);
    }
    return KTRStoreErrorAt(name, codes::invalidSubreportName);
}

// --- The parts of the report

DBDatabaseDefinition* RDReportDocumentProxy::getDatabase() const { return &DBDatabaseDefinition::of(getDefinition()); }

// Like the factories below, this dereferences the document untested, so it must be alive.
Ref<KTDualObject> RDReportDocumentProxy::getAreas() const { return createAreas(*m_document); }
Ref<KTDualObject> RDReportDocumentProxy::getSections() const { return createSections(*m_document); }
Ref<KTDualObject> RDReportDocumentProxy::getReportAlerts() const { return createReportAlerts(*m_document); }
Ref<KTDualObject> RDReportDocumentProxy::getFormulaFields() const { return createFormulaFields(*m_document); }
Ref<KTDualObject> RDReportDocumentProxy::getParameterFields() const { return createParameterFields(*m_document); }
Ref<KTDualObject> RDReportDocumentProxy::getGroupNameFields() const { return createGroupNameFields(*m_document); }
Ref<KTDualObject> RDReportDocumentProxy::getSummaryFields() const { return createSummaryFields(*m_document); }
Ref<KTDualObject> RDReportDocumentProxy::getRunningTotalFields() const { return createRunningTotalFields(*m_document); }
Ref<KTDualObject> RDReportDocumentProxy::getSQLExpressionFields() const
{
    return createSQLExpressionFields(*m_document);
}
Ref<KTDualObject> RDReportDocumentProxy::getRecordSortFields() const { return createRecordSortFields(*m_document); }
Ref<KTDualObject> RDReportDocumentProxy::getGroupSortFields() const { return createGroupSortFields(*m_document); }
Ref<KTDualObject> RDReportDocumentProxy::getExportOptions() const { return createExportOptions(*m_document); }
Ref<KTDualObject> RDReportDocumentProxy::getPrintingStatus() const { return createPrintingStatus(*m_document); }
Ref<KTDualObject> RDReportDocumentProxy::getPageEngine() const { return createPageEngine(*m_document); }

// --- Sections and objects as members

bool RDReportDocumentProxy::findNamedMember(std::u16string_view name, std::int32_t& id) noexcept
try {
    // A destroyed document simply has no named members, and the id is then left as it was.
    RDNamedObjectWithProxy* object =
        check(VCOMGuard::alive).failed() ? nullptr : findMemberByName(getDefinition(), name);
    if (object)
        id = m_document->assignMemberID(*object);
    return object != nullptr;
} catch (const std::bad_alloc&) {
    // The method is noexcept, so running out of memory has to count as a name that was not found.
    return false;
}

std::optional<HResult> RDReportDocumentProxy::invokeNamedMember(std::int32_t id, Variant* result)
try {
    // Tested before getDefinition is used. A destroyed document instead gives an empty result,
    // which tells the caller that the id belongs to no named object.
    if (m_document && !m_document->hasDefinition())
        return setComErrorFromMessageId(IReport::iid, codes::loadReportFailed);
    RDNamedObjectWithProxy* object = m_document ? findMemberById(getDefinition(), id) : nullptr;
    if (!object)
        return {};
    // The caller may pass null when it doesn't want the object.
    if (result)
        *result = object->getIDispatch();
    return S_OK;
} catch (...) {
    return plat::resultOfException();
}

// Objects of the same document are left to its name manager, which compares the objects themselves.
bool RDReportDocumentProxy::isMemberName(const KTString& name, std::int32_t id)
{
    const RDNamedObjectWithProxy* object = findSubreportMember(getDefinition(), name);
    // With noId any subreport object of that name is a clash. Otherwise an object with the same id
    // is not: for id 7, a match with id 7 is accepted and one with id 9 is a clash.
    return isInterfaceMember(name) || (object && (id == RDNamedObjectWithProxy::noId || object->getId() != id));
}

void RDReportDocumentProxy::updateDynamicType(const RDNamedObjectWithProxy* leaving)
{
    try {
        // If no type was built yet there is nothing to update, as it will be built from the
        // document's state at that time.
        if (m_dynamicType)
            m_dynamicType->update(leaving);
    } catch (const std::bad_alloc&) {
        m_dynamicType.reset(); // It may be incomplete, so it is built anew at the next request.
    }
}

/*
 * Passes what happens in a report document on to the host. Changes go to the connected change
 * sinks and may lead to an update of the dynamic type. Events of a run go through m_events, with
 * arguments passed by reference where a handler may answer. A page event runs its handlers inside
 * the given data context, and a field mapping is read back from the host's array after they
 * return.
 */
#include "automation/database/CMFieldMappingData.h"
#include "interfaces/IReportEvent.h"
#include "ktlib/base/KTScope.h"
#include "lumo/RDChangeData.h"
#include "lumo/RDReportDocumentProxy.h"
#include "platform/com/Listeners.h"
#include "reportdef/containers/RDChangeInProgress.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/reportobj/sections/RDSection.h"
#include "reportdef/reportobj/subreports/RDSubreportObject.h"

using Proxy = RDReportDocumentProxy;

// --- Changes

void Proxy::documentChanged(RDReportDocument& sender, RDChange::Code code, const RDChange& change)
{
    // The host hears of a change before the dynamic type follows it.
    forwardChangeToHost(sender, code, change);

    // Renaming an area leaves the dynamic type as it is; renaming anything else updates it.
    if (code == RDChange::objectDeleted)
        updateDynamicType(change.object);
    else if (code == RDChange::objectInserted || (code == RDChange::renamed && !castTo<RDArea>(change.named)))
        updateDynamicType();
}

void Proxy::forwardChangeToHost(RDReportDocument& sender, RDChange::Code code, const RDChange& change)
{
    RDReportDocument& main = sender.getMainReport();
    // Runs when the function is left, so the sinks are told before the page infos go. Whether the
    // main report is idle is asked at that moment too, not before the sinks are called.
    const KTAtEnd end([&] { // also when there is no memory to tell the host
        if (RDChange::getEffects(code).outdatesPages && main.isIdle())
            main.discardPFInfos(KTDoc::Children::included);
    });
    if (m_changeSinks.hasSinks()) {
        const KTNotification<RDChangeData> data(sender, code, change);
        // A change without a subject reaches the sinks with null.
        const Ref<IUnknown> subject = data->hasSubject() ? data->getIdentity() : nullptr;
        KTConnectionPoint::Walk sinks(m_changeSinks);
        while (const Ref<IUnknown> sink = sinks.next()) {
            auto tell = [&] { return static_cast<IReportChangeSink&>(*sink).onChange(code, subject.get()); };
            // The first answer other than S_OK ends the walk, so the sinks after it aren't told of
            // this change.
            if (plat::callListener(tell) != S_OK)
                break;
        }
    }
}

void Proxy::sectionAdded(RDSection&) { updateDynamicType(); }

void Proxy::sectionRemoved(RDSection&) { updateDynamicType(); }

void Proxy::subreportWasReplaced(RDSubreportObject&) { updateDynamicType(); }

// --- Events of a run

bool Proxy::fireNoData()
{
    // The handlers write into this variable through the reference. Left alone it stays false, and
    // so does the result.
    plat::VariantBool cancels = false;
    const Variant arguments[] = {Variant::reference(cancels)};
    m_events.fire(IReportEvent::NoData, arguments);
    return cancels;
}

// While the handlers run, the values of fields are those of the context's record.
void Proxy::firePageEvent(std::int32_t event, std::int32_t pageNumber, DSDataContext* context)
{
    const Variant arguments[] = {pageNumber};
    const RDReportDocument::DataContextScope scope(*m_document, context);
    m_events.fire(event, arguments);
}

void Proxy::fireBeforeFormatPage(std::int32_t pageNumber, DSDataContext* context)
{
    firePageEvent(IReportEvent::BeforeFormatPage, pageNumber, context);
}

void Proxy::fireAfterFormatPage(std::int32_t pageNumber, DSDataContext* context)
{
    firePageEvent(IReportEvent::AfterFormatPage, pageNumber, context);
}

// Lets the host map the report's fields of a table to those of the database. It may edit the first
// array, or set the last argument to ask for the default mapping, which comes back as nullopt
// without a look at the array.
KTResult<std::optional<std::vector<std::int32_t>>> Proxy::mapFields(const KTString& tableName,
    std::span<const DBDatabaseField> reportFields, std::span<const DBDatabaseField> databaseFields)
{
    Variant reportArray = makeFieldMappingArray(*m_document, tableName, reportFields);
    plat::VariantBool usesDefault = false;
    const Variant arguments[] = {Variant::reference(reportArray),
        makeFieldMappingArray(*m_document, tableName, databaseFields), Variant::reference(usesDefault)};
    // Stays in place until the array has been read back, not just while the handlers run.
    const RDChangeInProgress inProgress(*m_document);
    m_events.fire(IReportEvent::FieldMapping, arguments);
    if (usesDefault)
        return std::nullopt;
    // The handlers may have changed the array, so it is read against the number of report fields,
    // and a failure goes to the caller.
    return TRY(readFieldMappingArray(reportArray, reportFields.size()));
}

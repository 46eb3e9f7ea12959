/*
 * Implements the automation object through which hosts open or create reports and log on to or off
 * from database servers. Opening turns internal failures into the errors that hosts are told,
 * while the logon methods check the call, collect the arguments in a DBServerLogon and pass it to
 * global functions of the same names. A running export blocks the logon methods as well as
 * closing.
 */
#include "lumo/CMApplication.h"

#include "automation/database/DBComHelpers.h"
#include "data/connections/DBLogOn.h"
#include "interfaces/IApplicationFront.h"
#include "job/RDExportSettings.h"
#include "ktlib/files/KTFile.h"
#include "lumo/RDEmbeddableReport.h"
#include "main/CMMethodTrace.h"
#include "messages/database.h"
#include "messages/host.h"
#include "messages/ktlib.h"
#include "platform/files/Access.h"
#include "reportdef/containers/document/RDReportDocument.h"

Ref<CMApplication> CMApplication::create() { return makeAutomationObject<CMApplication, IApplicationFront>(); }

// --- Reports

static KTCode checkReadable(const KTString& path)
{
    KTFile file;
    return file.open(path, plat::access::read | plat::access::denyNone);
}

// Errors of the file system, std::bad_alloc and a refusal by a setting are returned to hosts unchanged. All other
// errors become codes::invalidTaggedRecord.
static KTCode toOpenError(KTCode code)
{
    // The first comparison covers a whole range by number, so a code's position relative to
    // codes::endOfFile decides whether hosts see it.
    const bool isToldAsItIs = code.value() <= codes::endOfFile.value() || code == codes::fileExists
        || code == codes::noMoreFiles || code == codes::memoryFull || code == codes::invalidTaggedRecord
        || code == codes::expandsTooFar;
    if (isToldAsItIs)
        return code;
    // Looks through the causes as well, since a full disk may lie beneath a more general error.
    // The place reported is that of the temporary files, not the path of the report.
    if (GetKTErrorChain(code).contains(codes::diskFull)) // Only temporary files are written.
        return KTRStoreErrorAt(getPlaceOfTemporaryFiles(), codes::diskFull, code);
    return KTRStoreError(codes::invalidTaggedRecord, code);
}

// Keeps the code and changes only what is stored with it: errors of the content get a message
// about the report, others just the path.
static KTCode failToOpen(const KTString& path, KTCode code)
{
    const bool isOfContent =
        code == codes::invalidTaggedRecord || code == codes::invalidFileHandle || code == codes::endOfFile;
    const KTCode reason =
        GetKTErrorChain(code).contains(codes::olderSourceMissing) ? codes::olderSourceMissing : codes::noSoundReport;
    return KTRStoreErrorAt(isOfContent ? KTString::fromMessage(reason, {path}) : path, code, code);
}

KTResult<Ref<RDReportDocumentProxy>> CMApplication::openReport(std::u16string_view fileName, const Variant& openMethod)
{
    const std::int32_t method = TRY(readOptionalInteger(openMethod, 0));
    // Checked before the cast below, so no other number reaches OpenMethod.
    if (method != 0 && method != 1)
        return refusals::invalidArgument;
    Ref<RDReportDocumentProxy> report = createReportObject(this);
    RDReportDocument& document = report->getReportDocument();
    // Declared after the report whose document it points to, so it is destroyed while the report
    // still exists.
    CMMethodTrace trace(u"IApplication::OpenReport", fileName, &document);
    trace.errorCode = document.open(fileName, KTOpenMode::readOnly, static_cast<RDReportDocument::OpenMethod>(method));
    if (trace.errorCode.failed()) {
        // Tried only after a failure. Its error is passed on without toOpenError(); if the file
        // can be read, the error of the document counts.
        const KTCode unreadable = checkReadable(fileName); // a more exact error, if there is one
        return failToOpen(fileName, unreadable.failed() ? unreadable : toOpenError(trace.errorCode));
    }
    document.updateOleLinks();
    return report;
}

KTResult<Ref<RDReportDocumentProxy>> CMApplication::newReport()
{
    Ref<RDReportDocumentProxy> report = createReportObject(this);
    // If this fails, the error is returned and the new report object is given up, so hosts don't
    // receive one that isn't initialised.
    TRY(report->getReportDocument().initNew());
    return report;
}

bool CMApplication::canClose() const { return !RDExportSettings::isAnyRunning(); }

// --- Logging on and off

KTCode CMApplication::checkLogOn(std::initializer_list<std::u16string_view> requiredNames) const
{
    if (!canClose())
        return refusals::accessDenied;
    return std::ranges::all_of(requiredNames, &std::u16string_view::data) ? success : refusals::invalidArgument;
}

KTCode CMApplication::logOnServer(std::u16string_view driver, std::u16string_view server, const Variant& database,
    const Variant& user, const Variant& password)
{
    return logOnServerEx(driver, server, database, user, password, {}, {});
}

KTCode CMApplication::logOnServerEx(std::u16string_view driver, std::u16string_view server, const Variant& database,
    const Variant& user, const Variant& password, const Variant& serverType, const Variant& connectionString)
{
    TRY(checkLogOn({driver, server}));
    DBServerLogon logon = TRY(readLogon(driver, server, serverType, database, user, password));
    logon.connectionString = TRY(readOptionalText(connectionString));
    // Without the "::" the name would find the member function instead of the global one.
    return ::logOnServer(logon);
}

KTCode CMApplication::logOnServerWithPrivateInfo(std::u16string_view driver, const Variant& privateInfo)
{
    TRY(checkLogOn({driver}));
    const std::int32_t* handle = privateInfo.getIf<std::int32_t>();
    // Only a 32-bit integer is accepted as a handle. The cast keeps its bits, so -1 becomes
    // 0xFFFFFFFF.
    return handle ? logOnServerWithHandle(driver, static_cast<std::uint32_t>(*handle)) : refusals::notImplemented;
}

KTCode CMApplication::logOffServer(std::u16string_view driver, std::u16string_view server, const Variant& database,
    const Variant& user, const Variant& password)
{
    TRY(checkLogOn({driver, server}));
    DBServerLogon logon = TRY(readLogon(driver, server, {}, database, user, password));
    // The password is read with the other arguments, so an error from readLogon() still ends the
    // call, but it isn't handed on for logging off.
    logon.password.clear();
    return ::logOffServer(logon);
}

// Nothing is stored in this object. The "::" is essential, as the method would otherwise call
// itself without end.
void CMApplication::setMatchLogOnInfo(bool matches) { ::setMatchLogOnInfo(matches); }

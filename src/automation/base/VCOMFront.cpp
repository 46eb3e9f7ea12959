/*
 * Turns the outcome of a member's body into what a host sees, a result code and an error text.
 * VCOMCallHold brackets the call: it notes the newest error at the start, and toHostResult
 * compares with that to tell the call's own errors from older ones. Exceptions take the same path
 * if their text is worth keeping, and otherwise become a bare result.
 */
#include "automation/base/VCOMFront.h"

#include "automation/base/VCOMRefusals.h"
#include "ktlib/automation/KTComError.h"
#include "ktlib/base/KTScope.h"
#include "platform/com/Exceptions.h"
#include "platform/threads/ServerWait.h"
#include "reportdef/containers/RDChangeInProgress.h"
#include "reportdef/containers/RDUpperLayers.h"
#include "reportdef/containers/document/RDReportDocument.h"

#include <system_error>

// What a plain refusal means, if nobody has said more.
static KTString describeRefusal(KTCode code)
{
    static constexpr std::pair<KTCode, KTCode> texts[] = {{refusals::invalidArgument, codes::argumentRefused},
        {refusals::typeMismatch, codes::argumentTypeRefused}, {refusals::accessDenied, codes::refusedNow},
        {refusals::notImplemented, codes::memberNotSupported}, {refusals::objectGone, codes::objectOrArgumentMissing}};
    // For example, accessDenied gives the text of refusedNow. badIndex has no row, so its text
    // stays empty and toHostResult clears the error info instead.
    auto row = std::ranges::find(texts, code, &std::pair<KTCode, KTCode>::first);
    return row == std::end(texts) ? KTString() : KTString::fromMessage(row->second);
}

// The newest error at the beginning of the host's call.
static thread_local std::shared_ptr<const KTErrorInfo> errorBeforeCall;

HResult toHostResult(const plat::Guid& interfaceId, KTCode code)
{
    const HResult plain {code.value()};
    // A code that isn't a failure when read as a COM result is one of the engine's own and needs a
    // translation.
    if (!failed(plain))
        return setComErrorFromEngineCode(interfaceId, code);
    // The result of a component may have been recorded with a text. Otherwise no older text must stay behind.
    const KTErrorChain chain = GetKTErrorChain();
    KTCode reported;
    KTString text;
    // Both tests are needed: an earlier call may have failed with the same code, and its text
    // would then describe the wrong failure.
    if (chain.getFirstCode() == code && chain.getNewest() != errorBeforeCall)
        chain.findErrorCode(reported, text);
    if (text.isEmpty())
        text = describeRefusal(code);
    plat::setErrorInfo(text.isEmpty() ? nullptr : plat::makeErrorInfo(interfaceId, text));
    return plain;
}

// The plain result code of an exception that names a file wouldn't include the name.
HResult exceptionToHostResult(const plat::Guid& interfaceId)
try {
    try {
        // Rethrows in order to sort by type, so this works only inside a catch block. Whatever the
        // inner handlers don't match, or throw themselves, ends in the outer handler.
        throw;
    } catch (const plat::FileException&) {
        return toHostResult(interfaceId, KTRStoreException());
    } catch (const std::system_error&) {
        return toHostResult(interfaceId, KTRStoreException());
    }
} catch (...) {
    plat::setErrorInfo(nullptr); // the text of an older failure
    return plat::resultOfException();
}

void tellArgumentFault(std::span<const plat::FunctionDescription> functions, std::int32_t id, plat::CallKind kind,
    std::uint32_t badArgument, plat::ExceptionInfo& exception)
{
    auto function = std::ranges::find_if(
        functions, [&](const auto& candidate) { return candidate.id == id && includes(kind, candidate.kind); });
    // An unknown member or a place beyond its parameters leaves the exception info as it was.
    if (function == functions.end() || badArgument >= function->parameters.size())
        return;
    // Set before the text, so the code is there even if memory for the description is lacking.
    exception.code = plat::DISP_E_TYPEMISMATCH;
    KTDoIfPossible([&] {
        exception.description =
            KTString::fromMessage(codes::argumentOfOtherType, {function->name, function->parameters[badArgument].name});
    });
}

bool isChangeInProgress(const KTDualObject& object)
{
    const RDReportDocument* document = RDReportDocument::of(object.getDocument());
    return document && RDChangeInProgress::existsIn(*document);
}

// The exchange makes calls nest: if the host calls again from an event, the inner hold sets its
// own mark and its destructor restores this one.
VCOMCallHold::VCOMCallHold(KTDualObject& object)
    : m_object(&object)
    , m_outerError(std::exchange(errorBeforeCall, GetKTErrorChain().getNewest()))
{
    const RDReportDocument* document = RDReportDocument::of(object.getDocument());
    if (RDDocumentProxy* proxy = document ? document->getMainReport().getProxy() : nullptr)
        m_report = proxy->getReportObject();
    // Called even without a document, because the destructor calls end in every case.
    plat::HostCall::begin(document ? &document->getMainReport() : nullptr);
}

VCOMCallHold::~VCOMCallHold()
{
    // The members are released after this body, so the call has ended before the object or its
    // report can go.
    plat::HostCall::end();
    errorBeforeCall = std::move(m_outerError);
}

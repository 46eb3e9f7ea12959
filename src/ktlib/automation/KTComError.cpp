/*
 * Turns engine codes and message ids into results for hosts. The other two setters end in
 * setComErrorInfo(), which leaves the text for the host and computes the number.
 */
#include "ktlib/automation/KTComError.h"

#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "platform/com/ErrorInfo.h"

plat::HResult setComErrorInfo(const plat::Guid& interfaceId, KTCode code, std::u16string_view text)
{
    plat::setErrorInfo(plat::makeErrorInfo(interfaceId, text));
    // Code 5 gives 0x80040205.
    return plat::HResult {0x80040000 | (code.value() + 0x200)};
}

plat::HResult setComErrorFromEngineCode(const plat::Guid& interfaceId, KTCode code)
{
    if (code == codes::memoryFull || code == codes::notImplemented) {
        plat::setErrorInfo(nullptr); // the text of an older failure
        return code == codes::memoryFull ? plat::E_OUTOFMEMORY : plat::E_NOTIMPL;
    }
    // The chain decides which code is reported, so the result may carry another number than
    // `code`.
    KTCode reported;
    KTString text;
    GetKTErrorChain(code).findErrorCode(reported, text);
    return setComErrorInfo(interfaceId, reported, text);
}

plat::HResult setComErrorFromMessageId(const plat::Guid& interfaceId, KTCode id)
{
    const KTString text = KTString::fromMessage(id, {});
    // Only the low 16 bits enter the result: id 0x12345 gives 0x2345, hence 0x80042545.
    return setComErrorInfo(interfaceId, KTCode(id.value() & 0xFFFF), text);
}

plat::HResult getDocumentation(KTCode textId, plat::Bstr* out)
{
    if (!out)
        return plat::E_INVALIDARG;
    KTString text;
    *out = text.loadString(textId) ? plat::Bstr(text) : plat::Bstr();
    return plat::S_OK;
}

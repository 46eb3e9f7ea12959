#pragma once

#include "ktlib/base/KTError.h"
#include "ktlib/base/KTResult.h"
#include "messages/automation.h"
#include "platform/com/ErrorInfo.h"
#include "platform/com/Result.h"

// The body of a member returns a KTCode or a KTResult, like any other operation of the engine. A failure is either a
// message, `KTRStoreError(codes::invalidName)`, which reaches the host with its text, or one of the plain results
// below, which reaches it unchanged.

// Wraps the result of an interface call, so that TRY passes it on to the host.
constexpr KTCode toCode(plat::HResult result)
{
    return failed(result) ? KTCode(static_cast<std::uint32_t>(result)) : success;
}

namespace refusals {
inline constexpr KTCode objectGone = toCode(plat::E_POINTER);
inline constexpr KTCode accessDenied = toCode(plat::E_ACCESSDENIED);
inline constexpr KTCode invalidArgument = toCode(plat::E_INVALIDARG);
inline constexpr KTCode badIndex = toCode(plat::DISP_E_BADINDEX);
inline constexpr KTCode typeMismatch = toCode(plat::DISP_E_TYPEMISMATCH);
inline constexpr KTCode notImplemented = toCode(plat::E_NOTIMPL);
inline constexpr KTCode outOfMemory = toCode(plat::E_OUTOFMEMORY);
} // namespace refusals

// A refusal that says what was wrong. The host gets the same result, with the message's text.
inline KTCode refuse(KTCode refusal, KTCode message, const KTString& argument = {})
{
    return KTRStoreError(refusal, KTRStoreError(message, {}, argument));
}

// Passes on the failure of another object's member, with its text.
inline KTCode passOn(plat::HResult result)
{
    if (!failed(result))
        return success;
    const KTString text(plat::takeErrorDescription().view());
    return text.isEmpty() ? toCode(result) : KTRStoreErrorText(toCode(result), text);
}

// Returns the index, from 0, for a host's position, which counts from 1.
inline KTResult<std::size_t> indexOfPosition(std::int64_t position, std::size_t count)
{
    if (position < 1 || static_cast<std::uint64_t>(position) > count) {
        const std::string text = std::to_string(position) + " of " + std::to_string(count);
        return refuse(refusals::badIndex, codes::noSuchItem, KTString::fromUtf8(text));
    }
    return static_cast<std::size_t>(position - 1);
}

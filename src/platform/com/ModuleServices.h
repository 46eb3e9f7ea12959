#pragma once

#include "platform/com/ErrorInfo.h"
#include "platform/com/Tokens.h"
#include "platform/com/Variant.h"

namespace plat {

class UserInterface;

// Gives a host access to the module's error information and tokens, since the module exports none of its internal
// symbols. DllGetClassObject returns this single object for its class id.
struct IModuleServices : IUnknown {
    static constexpr Guid iid {"{0E5B9D52-7C3A-4A1E-9F4B-61C8D07E2A95}"};
    static constexpr Guid classId {"{0E5B9D53-7C3A-4A1E-9F4B-61C8D07E2A95}"};

    // Returns and clears the error object of this thread's last failed call, or null if it left none.
    virtual Ref<IErrorInfo> takeErrorInfo() = 0;

    virtual std::uint32_t tokenOf(void* pointer, tokens::Kind kind) = 0;
    virtual void* findToken(std::uint32_t number, tokens::Kind kind) = 0;
    virtual void forgetToken(void* pointer, tokens::Kind kind) = 0;

    virtual HResult changeType(Variant& value, VariantType) = 0; // see Variant.h; it needs the engine's locale data

    // Lets the host answer the engine's questions, for all threads. The object must stay alive until it is replaced.
    // Null restores the engine's own dialogs.
    virtual void setUserInterface(UserInterface*) = 0;

protected:
    ~IModuleServices() = default;
};

IModuleServices& getModuleServices();

} // namespace plat

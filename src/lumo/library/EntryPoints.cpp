// The only symbols that libmobelux.so exports.

#include "ktlib/automation/KTComError.h"
#include "lumo/Server.h"
#include "platform/com/Components.h"
#include "platform/com/TypeInfo.h"

#pragma GCC visibility push(default)
extern "C" {

plat::HResult DllGetClassObject(const plat::Guid& classId, const plat::Guid& interfaceId, void** out)
{
    return getEngineClassObject(classId, interfaceId, out);
}

plat::HResult DllCanUnloadNow() { return plat::canUnloadModule(); }

plat::HResult DllRegisterServer() { return registerEngineServer(); }

plat::HResult DllUnregisterServer() { return unregisterEngineServer(); }

// The help context is the number of a message.
plat::HResult DLLGetDocumentation(
    plat::IUnknown* /*library*/, plat::ITypeInfo*, std::uint32_t /*locale*/, std::uint32_t helpContext, plat::Bstr* out)
{
    return getDocumentation(KTCode(helpContext), out);
}
}
#pragma GCC visibility pop

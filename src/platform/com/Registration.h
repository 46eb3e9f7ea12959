#pragma once

#include "platform/com/Guid.h"
#include "platform/com/Result.h"

#include <span>
#include <string_view>

// The entries by which others find the classes of a module. They stand in the settings, root "classes".
namespace plat {

// "VortaneRuntime.Report.11" names version 11 of a class, "VortaneRuntime.Report" the newest one.
struct ServerClass {
    std::u16string_view prefix;
    std::u16string_view name;
    std::u16string_view version;
    Guid id;
};

// False at the first entry that can't be written; what was written stays. An earlier registration is replaced.
bool registerServerClass(const ServerClass& serverClass, const Guid& typeLibrary);
// A class that another kind of server is registered for too keeps all but this module's entry.
bool unregisterServerClass(const ServerClass& serverClass);

// What the module answers from its entry points DllRegisterServer and DllUnregisterServer.
struct ServerDescription {
    std::span<const ServerClass> classes; // registered in this order
    Guid embeddable; // the class that containers may embed
    Guid typeLibrary;
    std::u16string_view typeLibraryName;
};
HResult registerServer(const ServerDescription& server);
HResult unregisterServer(const ServerDescription& server);

} // namespace plat

#pragma once

#include "platform/com/Guid.h"
#include "platform/com/Result.h"

// The entries through which other programs find a module's classes. They are stored in the settings, under the root
// "classes".
namespace plat {

// "VortaneRuntime.Report.11" names version 11 of a class, "VortaneRuntime.Report" the newest one.
struct ServerClass {
    std::u16string_view prefix;
    std::u16string_view name;
    std::u16string_view version;
    Guid id;
};

// Replaces an earlier registration. Returns false at the first entry that can't be written, and keeps those written so
// far.
bool registerServerClass(const ServerClass& serverClass, const Guid& typeLibrary);
// If another kind of server is also registered for the class, only this module's entry is removed.
bool unregisterServerClass(const ServerClass& serverClass);

// Describes the module for its entry points DllRegisterServer and DllUnregisterServer.
struct ServerDescription {
    std::span<const ServerClass> classes; // registered in this order
    Guid embeddable; // the class that containers may embed
    Guid typeLibrary;
    std::u16string_view typeLibraryName;
};
HResult registerServer(const ServerDescription& server);
HResult unregisterServer(const ServerDescription& server);

} // namespace plat

#pragma once

#include "platform/com/ClassFactory.h"
#include "platform/com/ModuleServices.h"

#include <dlfcn.h>
#include <string>

// The CMake target defines this as the path of the engine. With pkg-config, the host's run path leads there.
#ifndef MOBELUX_LIBRARY
#define MOBELUX_LIBRARY "libmobelux.so"
#endif

namespace mobelux {

// Loads the engine's library into the host. The library stays loaded while any of its objects exist.
class Module {
public:
    explicit Module(const char* path = MOBELUX_LIBRARY)
        : m_library(dlopen(path, RTLD_NOW | RTLD_LOCAL))
    {
        if (!m_library) {
            m_loadError = dlerror();
            return;
        }
        m_getClassObject = reinterpret_cast<GetClassObject>(dlsym(m_library, "DllGetClassObject"));
        using plat::IModuleServices;
        if (m_getClassObject)
            (void)m_getClassObject(IModuleServices::classId, IModuleServices::iid, m_services.outUntyped());
        if (!m_services)
            m_loadError = std::string(path) + " is not a report engine";
    }
    Module(const Module&) = delete;
    Module& operator=(const Module&) = delete;
    ~Module()
    {
        using CanUnloadNow = plat::HResult (*)();
        auto canUnload = m_library ? reinterpret_cast<CanUnloadNow>(dlsym(m_library, "DllCanUnloadNow")) : nullptr;
        m_services = nullptr;
        if (canUnload && canUnload() == plat::S_OK)
            dlclose(m_library);
    }

    bool isLoaded() const { return bool(m_services); }
    const std::string& getLoadError() const { return m_loadError; } // why it isn't

    // Creates an object of the class. Returns null if the engine has no such class.
    template <typename Interface>
    plat::Ref<Interface> create(const plat::Guid& classId) const
    {
        plat::Ref<plat::IClassFactory> factory;
        plat::Ref<Interface> object;
        if (m_getClassObject && !failed(m_getClassObject(classId, plat::IClassFactory::iid, factory.outUntyped())))
            (void)factory->createInstance(nullptr, Interface::iid, object.outUntyped());
        return object;
    }

    // Returns and clears the description of this thread's last failed call. It is empty if the call left none.
    plat::Bstr takeErrorText() const
    {
        plat::Bstr text;
        if (const plat::Ref<plat::IErrorInfo> info = m_services ? m_services->takeErrorInfo() : nullptr)
            (void)info->getDescription(text);
        return text;
    }

    // The services convert pointers to 32-bit numbers, for members that take a window or a sink as a number.
    plat::IModuleServices& getServices() const { return *m_services; }

private:
    using GetClassObject = plat::HResult (*)(const plat::Guid&, const plat::Guid&, void**);

    void* m_library;
    std::string m_loadError;
    GetClassObject m_getClassObject = nullptr;
    plat::Ref<plat::IModuleServices> m_services;
};

} // namespace mobelux

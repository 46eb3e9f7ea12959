#pragma once

#include "ktlib/base/KTString.h"
#include "ktlib/objects/KTObject.h"
#include "platform/system/Library.h"

// A shared library that is loaded on first use. A derived class binds its functions in initializeDLL. It must call
// unloadDLL in its own destructor, because its uninitializeDLL can't be called from the base's.
class KTDLL : public KTObject {
public:
    // The folder is used as given. The file is looked up in it by plat::findLibrary, so "/opt/bin/eqfpdf.dll" works.
    explicit KTDLL(KTString path)
        : m_path(std::move(path))
    {
    }
    KTDLL(const KTDLL&) = delete;
    KTDLL& operator=(const KTDLL&) = delete;

    virtual KTCode loadDLL(); // succeeds immediately if it is already loaded
    virtual void unloadDLL();
    bool isLoaded() const { return m_library.isLoaded(); }

    void* getFunction(const char* name) const { return m_library.symbol(name); } // null when the library lacks it
    KTString getModuleName() const; // the file's name without folder and extension

protected:
    virtual KTCode initializeDLL() { return success; } // a failure unloads the library again
    virtual void uninitializeDLL() { } // called before an initialised library is unloaded

private:
    const KTString m_path;
    plat::Library m_library;
};

#pragma once

#include "ktlib/base/KTString.h"
#include "ktlib/objects/KTObject.h"
#include "platform/system/Library.h"

// A library that is loaded when it is first needed. A derived class binds its functions in initializeDLL, and calls
// unloadDLL in its destructor: later, its uninitializeDLL is out of reach.
class KTDLL : public KTObject {
public:
    // The folder is taken as it is; within it the file is found as stored names are, so "/opt/bin/eqfpdf.dll" is fine.
    explicit KTDLL(KTString path)
        : m_path(std::move(path))
    {
    }
    KTDLL(const KTDLL&) = delete;
    KTDLL& operator=(const KTDLL&) = delete;

    virtual KTCode loadDLL(); // once; a loaded library succeeds at once
    virtual void unloadDLL();
    bool isLoaded() const { return m_library.isLoaded(); }

    void* getFunction(const char* name) const { return m_library.symbol(name); } // null when the library lacks it
    KTString getModuleName() const; // the file's name without folder and extension

protected:
    virtual KTCode initializeDLL() { return success; } // a failure unloads the library again
    virtual void uninitializeDLL() { } // before a library is unloaded that was initialised

private:
    const KTString m_path;
    plat::Library m_library;
};

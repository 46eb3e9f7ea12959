/*
 * Loads a library in two steps, first the file and then the derived class's initialisation, and
 * undoes the first if the second fails. A library that stays loaded has therefore been
 * initialised.
 */
#include "ktlib/module/KTDLL.h"

#include "ktlib/base/KTError.h"
#include "ktlib/base/KTScope.h"
#include "messages/ktlib.h"
#include "platform/files/Path.h"

KTCode KTDLL::loadDLL()
{
    if (isLoaded())
        return success;
    const plat::PathParts parts = plat::splitPath(m_path);
    const std::u16string folder = parts.drive + parts.folder;
    // A path without a folder is not searched for elsewhere; it ends as fileNotFound below.
    const std::u16string path = folder.empty() ? std::u16string() : plat::findLibrary(m_path, {&folder, 1});
    if (path.empty())
        return KTRStoreError(codes::fileNotFound, {}, getModuleName());
    if (!m_library.load(path))
        return KTRStoreError(codes::pluginStartFailed, {}, getModuleName());

    KTCode code = codes::memoryFull; // stays if initializeDLL() throws
    const KTAtEnd end([&] { // also after an exception
        if (code.failed())
            m_library.unload();
    });
    // The assignment comes before the guard runs, so the guard judges the real result.
    return code = initializeDLL();
}

void KTDLL::unloadDLL()
{
    if (!isLoaded())
        return;
    // This comes first so that an override can still call the library's functions.
    uninitializeDLL();
    m_library.unload();
}

KTString KTDLL::getModuleName() const { return plat::splitPath(m_path).name; }

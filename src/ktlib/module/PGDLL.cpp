/*
 * Guards the process's single chart engine with one mutex.
 */
#include "ktlib/module/PGDLL.h"

#include "platform/system/Library.h"

#include <mutex>

static std::mutex engineLock;
static plat::Library engine;

bool PGDLL::loadPGDLL()
{
    std::lock_guard lock(engineLock);
    // A loaded engine isn't searched for again, but a failed attempt is repeated at the next call.
    return engine.isLoaded() || engine.load(plat::findLibrary(u"mobelux-chart.so", plat::libraryFolders()));
}

void PGDLL::unloadPGDLL()
{
    std::lock_guard lock(engineLock);
    engine.unload();
}

void* PGDLL::getFunction(const char* name)
{
    std::lock_guard lock(engineLock);
    // The lock covers only the lookup, so don't use the pointer after unloadPGDLL.
    return engine.symbol(name);
}

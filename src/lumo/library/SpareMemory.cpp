// Opening a report takes thousands of small blocks of memory, and closing it frees them all at once. The library keeps
// such blocks for the next report.
#include "platform/system/SmallBlocks.h"

#include <dlfcn.h>
#include <malloc.h>

// The linker leads the library's calls of the operators new and delete to the functions named "wrap", and calls of
// those named "real" to the operators of the process.
extern "C" {
void* __real__Znwm(std::size_t);
void __real__ZdlPv(void*);
void* __wrap__Znwm(std::size_t);
void __wrap__ZdlPv(void*);
void __wrap__ZdlPvm(void*, std::size_t);
}

using SpareMemory = plat::SmallBlocks<__real__ZdlPv>;

// A host with operators of its own gets all calls. The usual ones take their memory from malloc.
static const bool hasUsualOperators = dlsym(RTLD_DEFAULT, "_Znwm") == dlsym(RTLD_NEXT, "_Znwm");

void* __wrap__Znwm(std::size_t size)
{
    void* block = SpareMemory::take(size);
    return block ? block : __real__Znwm(size);
}

void __wrap__ZdlPv(void* block)
{
    if (block && hasUsualOperators)
        SpareMemory::giveBack(block, malloc_usable_size(block));
    else
        __real__ZdlPv(block);
}

void __wrap__ZdlPvm(void* block, std::size_t) { __wrap__ZdlPv(block); }

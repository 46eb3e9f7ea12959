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

// Whether each small block is also as large as the C library makes it. Tools that look for errors make smaller ones.
static const bool hasUsualSizes = [] {
    if (!hasUsualOperators)
        return false;
    for (std::size_t size = 1; SpareMemory::isSmall(size); size += 8) {
        void* const block = std::malloc(size);
        const bool isUsual = block && malloc_usable_size(block) >= SpareMemory::roundUp(size);
        std::free(block);
        if (!isUsual)
            return false;
    }
    return true;
}();

[[gnu::noinline]] static void* allocate(std::size_t size)
{
    void* block = SpareMemory::takeSlowly(size);
    return block ? block : __real__Znwm(size);
}

void* __wrap__Znwm(std::size_t size)
{
    void* block = SpareMemory::takeAtOnce(size);
    return block ? block : allocate(size);
}

[[gnu::noinline]] static void freeUnsized(void* block)
{
    if (block && hasUsualOperators)
        SpareMemory::giveBack(block, malloc_usable_size(block));
    else
        __real__ZdlPv(block);
}

void __wrap__ZdlPv(void* block) { freeUnsized(block); }

void __wrap__ZdlPvm(void* block, std::size_t size)
{
    if (block && SpareMemory::isSmall(size) && hasUsualSizes) [[likely]] // without a look at the block
        SpareMemory::giveBack(block, SpareMemory::roundUp(size));
    else
        freeUnsized(block);
}

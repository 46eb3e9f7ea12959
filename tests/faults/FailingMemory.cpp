// Takes the place of the operators with which C++ asks for memory, for the engine and its plug-ins alike.
// They are not inlined, so that the return address is the place that asks.
#include "faults/Fault.h"

#include <cstdlib>
#include <new>

static void* notNull(void* memory)
{
    if (!memory)
        throw std::bad_alloc();
    return memory;
}

// Without it, that of the address sanitizer would be called, whose memory only its own operator delete may free.
[[gnu::noinline]] void* operator new(std::size_t size, const std::nothrow_t&) noexcept
{
    const bool isRefused = Fault::strikes(Seam::memory, __builtin_return_address(0));
    return isRefused ? nullptr : std::malloc(std::max<std::size_t>(size, 1));
}

[[gnu::noinline]] void* operator new(std::size_t size)
{
    const bool isRefused = Fault::strikes(Seam::memory, __builtin_return_address(0));
    return notNull(isRefused ? nullptr : std::malloc(std::max<std::size_t>(size, 1)));
}

[[gnu::noinline]] void* operator new(std::size_t size, std::align_val_t alignment)
{
    const auto unit = static_cast<std::size_t>(alignment);
    return notNull(Fault::strikes(Seam::memory, __builtin_return_address(0))
            ? nullptr
            : std::aligned_alloc(unit, (size / unit + 1) * unit));
}

[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, std::align_val_t) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, std::size_t, std::align_val_t) noexcept { std::free(memory); }

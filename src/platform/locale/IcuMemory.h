#pragma once

#include <new>

#include <unicode/utypes.h>

namespace plat {

// When ICU lacks memory, only its status says so, and what it returns looks like an answer. So this comes before the
// answer is used, above all where it is kept for later calls.
inline void requireIcuMemory(UErrorCode status)
{
    if (status == U_MEMORY_ALLOCATION_ERROR)
        throw std::bad_alloc();
}

} // namespace plat

#pragma once

#include "platform/com/Exceptions.h"

namespace plat {

// Calls a listener of the host. It must not throw; if it does, that is its own failure, and what it was told goes on.
template <typename Call>
HResult callListener(const Call& call)
{
    try {
        return call();
    } catch (...) {
        return resultOfException();
    }
}

} // namespace plat

#pragma once

#include "platform/com/Variant.h"

namespace plat {

// Iterates over the items of a collection. Script hosts use it for "for each".
struct IEnumVARIANT : IUnknown {
    static constexpr Guid iid {"{00020404-0000-0000-C000-000000000046}"};

    // Writes up to `count` items and reports their number in `fetched`. Returns S_FALSE if there were fewer.
    virtual HResult next(std::uint32_t count, Variant* items, std::uint32_t* fetched) = 0;
    virtual HResult skip(std::uint32_t count) = 0; // returns S_FALSE if there were fewer
    virtual HResult reset() = 0;
    virtual HResult cloneEnumerator(Ref<IEnumVARIANT>& out) = 0; // the copy is at the same position

protected:
    ~IEnumVARIANT() = default;
};

} // namespace plat

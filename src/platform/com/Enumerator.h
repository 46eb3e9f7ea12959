#pragma once

#include "platform/com/Variant.h"

namespace plat {

// Walks through the items of a collection, as "for each" of script hosts does.
struct IEnumVARIANT : IUnknown {
    static constexpr Guid iid {"{00020404-0000-0000-C000-000000000046}"};

    // Writes up to `count` items and tells how many. S_FALSE when there were fewer.
    virtual HResult next(std::uint32_t count, Variant* items, std::uint32_t* fetched) = 0;
    virtual HResult skip(std::uint32_t count) = 0; // S_FALSE when there were fewer
    virtual HResult reset() = 0;
    virtual HResult cloneEnumerator(Ref<IEnumVARIANT>& out) = 0; // at the same position

protected:
    ~IEnumVARIANT() = default;
};

} // namespace plat

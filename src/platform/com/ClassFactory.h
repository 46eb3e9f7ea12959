#pragma once

#include "platform/com/Unknown.h"

namespace plat {

// Creates objects of one class. DllGetClassObject returns it.
struct IClassFactory : IUnknown {
    static constexpr Guid iid {"{00000001-0000-0000-C000-000000000046}"};

    // An aggregating (outer) object may only ask for IUnknown, through which it owns the inner object.
    virtual HResult createInstance(IUnknown* outer, const Guid& interfaceId, void** out) = 0;
    virtual HResult lockServer(bool lock) = 0;

protected:
    ~IClassFactory() = default;
};

} // namespace plat

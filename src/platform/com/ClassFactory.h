#pragma once

#include "platform/com/Unknown.h"

namespace plat {

// Makes objects of one class. DllGetClassObject gives it.
struct IClassFactory : IUnknown {
    static constexpr Guid iid {"{00000001-0000-0000-C000-000000000046}"};

    // An outer object may ask for IUnknown only, the identity by which it keeps its part.
    virtual HResult createInstance(IUnknown* outer, const Guid& interfaceId, void** out) = 0;
    virtual HResult lockServer(bool lock) = 0;

protected:
    ~IClassFactory() = default;
};

} // namespace plat
